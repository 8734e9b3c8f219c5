/*
 * Merges the bones of loose skeletons, render meshes and physics data into one skeleton, and notes
 * for each mesh how its own numbers map to those of the model. AssembleModel runs the steps in a
 * fixed order: SkeletonBuilder collects bones from all sources, then marks the needed ones, and
 * Finish sorts them into the model. Attachments and remaps come after that, since they look bones
 * up by their final index. Bones are matched by name token throughout, and the first source to
 * bring a bone decides its parent, which later sources have to fit.
 */
#include "modeldata/modelassembly.h"

#include "morv0/logging.h"

#include <algorithm>
#include <unordered_map>

static const LoggingChannelID_t LOG_MODELLIB = LoggingSystem_RegisterLoggingChannel("modellib");

namespace {

using BoneFlags = ModelSkeletonData_t::BoneFlags_t;
// Bits 10 to 17 of a bone's flags, one for each level of detail. A mesh with the level mask 5, so
// levels 0 and 2, gives its bones 5 << 10 = 0x1400.
constexpr uint32_t kLODFlags = 0x3fc00;
constexpr int kLODFlagShift = 10, kLODLevels = 8;
// Stands in remaps for what the model lacks. MakeRemap never gives this number to a bone.
constexpr uint16_t kNotInModel = 0xffff;

constexpr uint32_t Flag(BoneFlags flag) { return uint32_t(flag); }
// A bone added with one of these is in use at once. Use() doesn't look at them: it marks a bone
// whatever flags it is given, even 0.
constexpr uint32_t kFlagsInUse =
    Flag(BoneFlags::FLAG_PHYSICS) | Flag(BoneFlags::FLAG_ATTACHMENT) | Flag(BoneFlags::FLAG_HITBOX);

CTransform TransformFromMatrix(const matrix3x4_t& matrix) {
    CTransform transform;
    CTransformFromAxes(transform, matrix.Column(0), matrix.Column(1), matrix.Column(2), matrix.Position());
    return transform;
}

matrix3x4_t Inverse(const matrix3x4_t& matrix) {
    matrix3x4_t inverse;
    MatrixInverseGeneral(matrix, inverse);
    return inverse;
}

// Applies b first, then a. With the inverse of a parent as a, a place in the model becomes one
// relative to that parent.
matrix3x4_t Concat(const matrix3x4_t& a, const matrix3x4_t& b) {
    matrix3x4_t product;
    ConcatTransforms(a, b, product);
    return product;
}

// Hashes count when there is no name.
CUtlStringToken BoneName(const CUtlString& name, uint32_t hash) {
    return name.empty() ? CUtlStringToken(hash) : CUtlStringToken(name);
}

// A bone while it is being collected. It knows its parent by name, because a parent may be added
// after its child and final numbers exist only once Finish has sorted the bones.
struct NewBone {
    CModelSkeleton::Bone_t bone; // its parent's number comes last
    CUtlStringToken parent;      // 0: a root
    bool isInUse = false;        // whatever the level of detail
};

// The bones of all sources, while it isn't known yet which come first.
class SkeletonBuilder {
public:
    // Bones without a name are never found: roots name them as their parents.
    int FindIndex(CUtlStringToken name) const {
        // Nameless bones do have an entry, a single one under token 0. If it were reported, roots
        // would hang on it.
        const auto found = m_Index.find(name);
        return name.m_nHashCode == 0 || found == m_Index.end() ? -1 : found->second;
    }
    // The pointer is good until the next Add, which may move m_Bones.
    NewBone* Find(CUtlStringToken name) {
        const int found = FindIndex(name);
        return found < 0 ? nullptr : &m_Bones[found];
    }
    // Names that no source has added are ignored, so all sources must be in before bones are
    // marked.
    void Use(CUtlStringToken name, uint32_t flags) {
        if (NewBone* bone = Find(name)) bone->bone.m_nFlags |= flags, bone->isInUse = true;
    }

    // Whether the bone may hang on the parent: not below itself.
    bool CanHangOn(CUtlStringToken bone, CUtlStringToken parent) {
        // Climbs from the parent towards its root. With A already below B, B can't hang on A,
        // since A leads back to B. A name that isn't known yet ends the climb; when that bone is
        // added later, its own check climbs through this one. No loop ever gets in, so the climb
        // ends.
        while (parent.m_nHashCode && parent != bone) {
            const NewBone* next = Find(parent);
            parent = next ? next->parent : CUtlStringToken();
        }
        return parent != bone;
    }

    // One that is known keeps its place, its parent and its name.
    NewBone& Add(CUtlStringToken name, const char* text, CUtlStringToken parent, const CTransform& bindPose,
                 uint32_t flags, float radius = 0) {
        // The size before the push is the index of the new bone. For a known name nothing is
        // inserted, and found leads to the old entry.
        const auto [found, isNew] = m_Index.try_emplace(name, int(m_Bones.size()));
        if (isNew) m_Bones.push_back({{name, -1, text, bindPose}, parent});
        NewBone& added = m_Bones[found->second];
        // Flags add up over all sources and the largest radius stays. The bind pose of a known
        // bone is left alone; AddMesh replaces it where needed.
        added.bone.m_nFlags |= flags;
        added.bone.m_flSphereRadius = std::max(added.bone.m_flSphereRadius, radius);
        added.isInUse |= (flags & kFlagsInUse) != 0;
        return added;
    }

    void AddSkeleton(const CModelSkeleton& skeleton);
    void AddMesh(const CRenderSkeleton& skeleton, uint8_t lodMask);
    void AddPhysics(const KPhysXAggregateData_t& physics);
    void UseBonesOf(const CRenderMesh& mesh);
    void Finish(const CUtlString& rootBone, uint8_t lodMask, CModelSkeleton& skeleton);

private:
    CTransform GetModelTransform(const NewBone& bone) {
        CTransform transform = bone.bone.m_BindPose;
        // Bind poses are relative to the parent, so each ancestor's goes in front. A parent that
        // no source has added ends the chain, just as Finish makes its child a root.
        for (const NewBone* parent = Find(bone.parent); parent; parent = Find(parent->parent))
            transform = ConcatCTransforms(parent->bone.m_BindPose, transform);
        return transform;
    }

    std::vector<NewBone> m_Bones;
    // From names to positions in m_Bones, which stay right because bones are only appended.
    std::unordered_map<CUtlStringToken, int> m_Index;
};

// --- Sources of bones -----------------------------------------------------------------------------------

void SkeletonBuilder::AddSkeleton(const CModelSkeleton& skeleton) {
    for (int i = 0; i < skeleton.GetNumBones(); ++i) {
        const CModelSkeleton::Bone_t& bone = skeleton.m_Bones[i];
        const int parent = skeleton.GetBoneParent(i);
        CUtlStringToken parentName = parent < 0 ? CUtlStringToken() : skeleton.m_Bones[parent].m_Name;
        // A parent that would close a loop is dropped. This matters for new bones only, as Add
        // ignores the parent given for known ones.
        if (!CanHangOn(bone.m_Name, parentName)) parentName = {};
        const uint32_t flags = bone.m_nFlags;
        Add(bone.m_Name, bone.m_sName.Get(), parentName, bone.m_BindPose, flags).bone.m_nFlags |=
            Flag(BoneFlags::FLAG_ANIMATION);
    }
}

void SkeletonBuilder::AddMesh(const CRenderSkeleton& skeleton, uint8_t lodMask) {
    const uint32_t flags = Flag(BoneFlags::FLAG_MESH) | uint32_t(lodMask) << kLODFlagShift;
    std::unordered_map<CUtlStringToken, const RenderSkeletonBone_t*> bones; // the first of each name
    for (const RenderSkeletonBone_t& bone : skeleton.m_bones)
        bones.try_emplace(CUtlStringToken(bone.m_boneName), &bone);
    // This also replaces a nameless bone of the mesh, so an empty parent name can't lead to one.
    bones[{}] = nullptr; // the parent of roots
    const auto findInMesh = [&](CUtlStringToken name) {
        const auto found = bones.find(name);
        return found == bones.end() ? nullptr : found->second;
    };

    for (const RenderSkeletonBone_t& bone : skeleton.m_bones) {
        // The mesh stores inverted places in the model. The parent's inverse in front makes a
        // place relative to it: without rotation, a bone at x = 15 below a parent at x = 10 gets x
        // = 5.
        const matrix3x4_t place = Inverse(bone.m_invBindPose);
        const auto placeBelow = [&](const RenderSkeletonBone_t* parent) {
            return TransformFromMatrix(parent ? Concat(parent->m_invBindPose, place) : place);
        };
        const CUtlStringToken name(bone.m_boneName);
        const NewBone* known = Find(name);
        CUtlStringToken parentName(bone.m_parentName);
        const RenderSkeletonBone_t* parent = findInMesh(parentName);
        // With no parent in this mesh, or one that closes a loop, the bone counts as a root and
        // its pose is relative to the model. Known bones skip the loop check, since they keep
        // their stored parent.
        if (!parent || (!known && !CanHangOn(name, parentName))) parent = nullptr, parentName = {};
        CTransform bindPose = placeBelow(parent);
        // An earlier source has hung the bone elsewhere, so the pose must be made relative to that
        // parent, or the bone would end up in the wrong place. The mesh's own data for that parent
        // comes first, then the place computed from the bones collected so far. If neither has it,
        // the pose stays relative to the model.
        if (known && known->parent != parentName) {
            parent = findInMesh(known->parent);
            bindPose = placeBelow(parent);
            if (const NewBone* other = parent ? nullptr : Find(known->parent))
                bindPose = ConcatCTransforms(InvertCTransform(GetModelTransform(*other)), bindPose);
        }

        NewBone& added = Add(name, bone.m_boneName.Get(), parentName, bindPose, flags, bone.m_flSphereRadius);
        if (lodMask & 1) added.bone.m_BindPose = bindPose; // the finest mesh knows best
    }
}

void SkeletonBuilder::AddPhysics(const KPhysXAggregateData_t& physics) {
    // Hashes and poses belong together by index, so a bone needs both. The lists of names and
    // parents may be shorter: the name is then empty and the bone a root.
    const size_t count = std::min(physics.m_bonesHash.size(), physics.m_bindPose.size());
    for (size_t i = 0; i < count; ++i) {
        const CUtlStringToken name(physics.m_bonesHash[i]);
        if (!name.m_nHashCode) continue;
        const size_t parent = i < physics.m_boneParents.size() ? physics.m_boneParents[i] : i; // its own: a root
        CUtlStringToken parentName(parent != i && parent < count ? physics.m_bonesHash[parent] : 0);
        if (!CanHangOn(name, parentName)) parentName = {};
        const matrix3x4_t& place = physics.m_bindPose[i];
        // Physics poses are relative to the model and are converted here. The test is on
        // parentName, not on the parent's number, because the loop check may have cleared it.
        Add(name,
            i < physics.m_boneNames.size() ? physics.m_boneNames[i].Get() : "",
            parentName,
            TransformFromMatrix(parentName.m_nHashCode ? Concat(Inverse(physics.m_bindPose[parent]), place) : place),
            Flag(BoneFlags::FLAG_PHYSICS));
    }
    if (!physics.m_pFeModel) return;
    const PhysFeModelDesc_t& cloth = *physics.m_pFeModel;
    // Cloth adds no bones, it only flags known ones. Nodes from m_nStaticNodes on are procedural
    // too: with 10 nodes and 4 static ones, those are nodes 4 to 9.
    for (int i = 0; i < std::min<int>(cloth.m_nNodeCount, cloth.m_CtrlHash.Count()); ++i) {
        NewBone* bone = Find(CUtlStringToken(cloth.m_CtrlHash[i]));
        if (!bone) continue;
        bone->bone.m_nFlags |= Flag(BoneFlags::FLAG_CLOTH);
        if (i >= cloth.m_nStaticNodes) bone->bone.m_nFlags |= Flag(BoneFlags::FLAG_PROCEDURAL);
    }
}

void SkeletonBuilder::UseBonesOf(const CRenderMesh& mesh) {
    for (const auto& [name, attachment] : mesh.m_attachments)
        for (int i = 0; i < std::min<int>(attachment.m_nInfluences, 3); ++i)
            if (!attachment.m_bInfluenceRootTransform[i])
                Use(CUtlStringToken(attachment.m_influenceNames[i]), Flag(BoneFlags::FLAG_ATTACHMENT));
    for (const auto& [name, set] : mesh.m_hitboxsets)
        for (const CHitBox& hitbox : set.m_HitBoxes)
            Use(BoneName(hitbox.m_sBoneName, hitbox.m_nBoneNameHash), Flag(BoneFlags::FLAG_HITBOX));
    for (const auto& constraint : mesh.m_constraints) {
        if (!constraint) continue;
        // Targets get no flag but are marked as in use, so that they are among the first bones and
        // count in each level. A target that is an attachment names no bone.
        for (const CConstraintTarget& target : constraint->GetTargets())
            if (!target.m_bIsAttachment) Use(BoneName(target.m_sName, target.m_nBoneHash), 0);
        for (const CConstraintSlave& slave : constraint->GetSlaves())
            Use(BoneName(slave.m_sName, slave.m_nBoneHash), Flag(BoneFlags::FLAG_PROCEDURAL));
    }
}

// --- The order of the bones -----------------------------------------------------------------------------

void SkeletonBuilder::Finish(const CUtlString& rootBone, uint8_t lodMask, CModelSkeleton& skeleton) {
    const int count = int(m_Bones.size());
    const auto parentOf = [&](int bone) { return FindIndex(m_Bones[bone].parent); };

    std::vector<int> parentsFirst, above;
    std::vector<bool> isVisited(count);
    const auto visit = [&](int bone) {
        // Climbs to a root or to a bone already listed, then appends the way in reverse. If bone 0
        // hangs on root 2, above holds 0, 2 and the list gets 2, 0. So each bone stands behind its
        // parent.
        for (; bone >= 0 && !isVisited[bone]; bone = parentOf(bone)) above.push_back(bone), isVisited[bone] = true;
        parentsFirst.insert(parentsFirst.end(), above.rbegin(), above.rend());
        above.clear();
    };
    const int root = FindIndex(CUtlStringToken(rootBone));
    // A bone with a parent can't be first, as its parent has to precede it.
    const bool hasRoot = root >= 0 && parentOf(root) < 0;
    if (hasRoot) visit(root);
    for (int i = 0; i < count; ++i) visit(i);

    // What a bone is needed for, its parent is needed for. Bones in use belong to the most levels of all.
    uint32_t mostLevels = 0;
    // Masks are compared as numbers: of 0x400 (level 0) and 0x1c00 (levels 0 to 2), the latter is
    // taken.
    for (const NewBone& bone : m_Bones) mostLevels = std::max(mostLevels, bone.bone.m_nFlags & kLODFlags);
    // Backwards, children come before their parents, so a single pass carries use and levels up to
    // the roots.
    for (auto i = parentsFirst.rbegin(); i != parentsFirst.rend(); ++i) {
        NewBone& bone = m_Bones[*i];
        if (const int parent = parentOf(*i); parent >= 0) {
            m_Bones[parent].isInUse |= bone.isInUse;
            m_Bones[parent].bone.m_nFlags |= bone.bone.m_nFlags & kLODFlags;
        }
        if (bone.isInUse) bone.bone.m_nFlags |= mostLevels;
    }

    std::vector<int> order, newIndex(count, -1);
    // Appends the bones that meet the condition and have no place yet. Parents stay in front:
    // within a pass by the order of parentsFirst, and between passes because a parent has the use
    // and the levels of its children.
    const auto place = [&](auto condition) {
        for (const int bone : parentsFirst) {
            if (newIndex[bone] >= 0 || !condition(m_Bones[bone])) continue;
            newIndex[bone] = int(order.size());
            order.push_back(bone);
        }
    };
    if (hasRoot) place([&](const NewBone& bone) { return &bone == &m_Bones[root]; });
    place([](const NewBone& bone) { return bone.isInUse; });
    // Goes from the coarsest level to the finest, and each count covers all bones placed so far.
    // With 3 bones in use, 2 more at level 1 and 5 only at level 0, level 1 counts 5 and level 0
    // counts 10. Levels that no mesh has get no count.
    for (int level = kLODLevels - 1; level >= 0; --level) {
        place([&](const NewBone& bone) { return bone.bone.m_nFlags >> (kLODFlagShift + level) & 1; });
        if (lodMask >> level & 1) skeleton.m_LODBoneCounts[level] = uint16_t(std::min<size_t>(order.size(), 0xffff));
    }
    // Bones without a level that nothing uses, for instance from a skeleton alone, end up behind
    // all counts.
    place([](const NewBone&) { return true; });

    for (const int bone : order) {
        const int parent = parentOf(bone);
        skeleton.m_Bones.push_back(m_Bones[bone].bone);
        skeleton.m_Bones.back().m_nParent = parent < 0 ? -1 : newIndex[parent];
    }
}

// --- What else the model has of its meshes --------------------------------------------------------------

void AddAttachments(const CRenderMesh& mesh, CModel& model) {
    // When several meshes have an attachment of one name, the first mesh wins.
    for (const auto& [key, attachment] : mesh.m_attachments) {
        const CUtlStringToken name(key);
        if (model.FindAttachment(name)) continue;
        CModel::Attachment_t added{name, attachment};
        for (int i = 0; i < 3; ++i)
            added.m_InfluenceBones[i] = attachment.m_bInfluenceRootTransform[i]
                                            ? CModel::kRootTransform
                                            : model.FindBoneIndex(attachment.m_influenceNames[i]);
        model.m_Attachments.push_back(added);
    }
}

// The numbers of the mesh's bones, flex controllers and hitbox bones in the model.
CUtlVector<uint16_t> MakeRemap(const CRenderMesh& mesh, const CModel& model) {
    // One list with three parts in a row and no marks between them. For a mesh with 40 bones, 2
    // flex controllers and 3 hitboxes, the first hitbox is entry 42.
    CUtlVector<uint16_t> remap;
    std::unordered_map<CUtlStringToken, int> bones;
    // Stops before index 0xffff, which means that there is no such bone.
    for (int i = 0; i < std::min<int>(model.GetNumBones(), kNotInModel); ++i) bones.emplace(model.m_Bones[i].m_Name, i);
    const auto addBone = [&](CUtlStringToken name) {
        const auto found = bones.find(name);
        remap.push_back(found == bones.end() ? kNotInModel : uint16_t(found->second));
    };

    for (const RenderSkeletonBone_t& bone : mesh.m_skeleton.m_bones) addBone(CUtlStringToken(bone.m_boneName));
    for (const CFlexController& controller : mesh.GetFlexControllers())
        remap.push_back(uint16_t(model.FindMorphIndex(controller.m_szName)));

    // Hitboxes count through all sets, which are in the order of their first one.
    std::vector<const CMeshHitBoxSets::value_type*> sets;
    // Empty sets are left out, because the sort reads the first hitbox of each.
    for (const auto& set : mesh.m_hitboxsets)
        if (!set.second.m_HitBoxes.empty()) sets.push_back(&set);
    std::ranges::stable_sort(sets, {}, [](const auto* set) { return set->second.m_HitBoxes[0].m_nHitBoxIndex; });
    int expected = 0;
    for (const auto* set : sets) {
        for (const CHitBox& hitbox : set->second.m_HitBoxes) {
            // The hitbox still gets the next entry. Since expected goes up each time, indices 0,
            // 2, 3 give two warnings, for 2 and for 3.
            if (hitbox.m_nHitBoxIndex != expected++)
                LoggingSystem_Log(LOG_MODELLIB,
                                  LogSeverity::Warning,
                                  "Hitbox indexing is incorrect for set %s, hitbox %s. Hitboxes will not be setup "
                                  "properly.\n",
                                  set->first.Get(),
                                  hitbox.m_name.Get());
            addBone(BoneName(hitbox.m_sBoneName, hitbox.m_nBoneNameHash));
        }
    }
    return remap;
}

} // namespace

CModel AssembleModel(const ModelBuildData_t& data) {
    CModel model;
    model.m_sName = data.m_sName;
    model.m_Meshes = data.m_Meshes;

    SkeletonBuilder builder;
    uint8_t lodMask = 0;
    // Skeletons go first, so their parents hold against those of meshes and physics.
    for (const CModelSkeleton& skeleton : data.m_Skeletons) builder.AddSkeleton(skeleton);
    for (const CModel::Mesh_t& mesh : model.m_Meshes) {
        // A missing mesh stays in the list, which keeps the indices of the others, but adds
        // nothing and gets no remap.
        if (!mesh.m_pMesh) {
            LoggingSystem_Log(LOG_MODELLIB, LogSeverity::Warning, "unable to load mesh \"%s\"\n", "");
            continue;
        }
        lodMask |= mesh.m_nLODMask;
        builder.AddMesh(mesh.m_pMesh->m_skeleton, mesh.m_nLODMask);
        // A controller that several meshes have is stored once, as the first of them has it.
        // MakeRemap relies on all of them being there.
        for (const CFlexController& controller : mesh.m_pMesh->GetFlexControllers())
            if (model.FindMorphIndex(controller.m_szName) < 0) model.m_Morphs.push_back(controller);
    }
    if (data.m_pPhysics) builder.AddPhysics(*data.m_pPhysics);
    for (const CModel::Mesh_t& mesh : model.m_Meshes)
        if (mesh.m_pMesh) builder.UseBonesOf(*mesh.m_pMesh);
    builder.Finish(data.m_sRootBone, lodMask, model);

    for (CModel::Mesh_t& mesh : model.m_Meshes) {
        if (!mesh.m_pMesh) continue;
        AddAttachments(*mesh.m_pMesh, model);
        mesh.m_Remap = MakeRemap(*mesh.m_pMesh, model);
    }
    return model;
}
