/*
 * Turns nodes of a model document into those parts of a runtime model that hang on its bones or
 * speak of its meshes. Attachments and hitbox sets go into a CRenderMesh, placed relative to their
 * bones. Body groups and levels of detail become bit masks on the model's meshes, which HasMesh
 * matches to the nodes by name, and flags and bounds go into the model info. The functions share
 * nothing but what they are handed. Too many choices or levels end in an error, while an
 * attachment with too many bones only gets a warning.
 */
#include "modelload/meshparts.h"

#include "meshprocessing/bonelist.h"
#include "meshprocessing/skinning.h"
#include "modeldata/modelstate.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/gamedata/bounds.h"
#include "modeldoc/gamedata/hitboxes.h"
#include "modeldoc/meshnodes/meshoptions.h"
#include "modelload/nodes.h"

#include <algorithm>

// --- Attachments ----------------------------------------------------------------------------------------

void AddAttachments(const CModelDoc& document, CRenderMesh& mesh, CModelDocErrorList& errors) {
    for (const auto* node : GetNodes<CModelDocAttachment>(document)) {
        // The attachment is itself the first influence, and the enabled ones below it add more
        // bones to follow.
        CUtlVector<const CModelDocAttachmentBase*> influences{node};
        for (const auto* more : node->GetChildrenOfType<CModelDocAttachmentBase>(ModelDocDepth::Folders, FIND_ENABLED))
            influences.push_back(more);
        // Heaviest first, so that the cut below drops the lightest. The sort is stable, so among
        // equal weights the attachment's own bone stays ahead of the others.
        std::ranges::stable_sort(influences, std::greater(), &CModelDocAttachmentBase::m_flWeight);
        constexpr int kMost = 3;
        if (influences.Count() > kMost) {
            errors.ReportWarning(node, "Attachment \"%s\" follows its %d heaviest bones only", node->GetName(), kMost);
            influences.resize(kMost);
        }
        // Summed after the cut, so that the weights that are kept add up to 1: of 4, 3, 2 and 1
        // the last one goes, and the others become 4/9, 3/9 and 2/9.
        float total = 0;
        for (const auto* influence : influences) total += influence->m_flWeight;
        // The negated test also catches a total that is NaN. Only the attachment's own bone is
        // left then, and the total of 0 makes its weight 1 below instead of dividing by zero.
        if (!(total > 0)) influences = {node}, total = 0;

        CAttachment attachment;
        attachment.m_name = node->GetName();
        attachment.m_bIgnoreRotation = node->m_bIgnoreRotation;
        for (const auto* influence : influences) {
            const int i = attachment.m_nInfluences++;
            attachment.m_influenceNames[i] = influence->m_ParentBoneName;
            // An influence that names no bone is marked as following the root transform.
            attachment.m_bInfluenceRootTransform[i] = influence->m_ParentBoneName.empty();
            attachment.m_vInfluenceOffsets[i] = influence->m_vRelativeOrigin;
            attachment.m_vInfluenceRotations[i] = AngleQuaternion(influence->m_aRelativeAngles);
            attachment.m_influenceWeights[i] = total > 0 ? influence->m_flWeight / total : 1;
        }
        mesh.m_attachments.emplace(attachment.m_name, attachment);
    }
}

// --- Hitboxes -------------------------------------------------------------------------------------------

static CHitBox MakeHitBox(const CModelDocHitboxBase& node) {
    CHitBox hitbox;
    hitbox.m_name = node.GetName();
    hitbox.m_sSurfaceProperty = node.m_SurfaceProperty;
    hitbox.m_sBoneName = node.m_ParentBoneName;
    hitbox.m_nBoneNameHash = CUtlStringToken(node.m_ParentBoneName).m_nHashCode;
    hitbox.m_nGroupId = node.m_nGroupId;
    hitbox.m_bTranslationOnly = node.m_bTranslationOnly;
    // Sets all four fields at once, so a box has to pass its radius of 0. A node of none of the
    // classes below keeps the shape of a new CHitBox.
    const auto setShape = [&](HitBoxShape_t shape, const Vector& min, const Vector& max, float radius) {
        hitbox.m_nShapeType = shape;
        hitbox.m_vMinBounds = min;
        hitbox.m_vMaxBounds = max;
        hitbox.m_flShapeRadius = radius;
    };
    if (const auto* box = dynamic_cast<const CModelDocHitbox*>(&node))
        setShape(HITBOX_BOX, box->m_vMins, box->m_vMaxs, 0);
    else if (const auto* sphere = dynamic_cast<const CModelDocHitboxSphere*>(&node))
        setShape(HITBOX_SPHERE, sphere->m_vCenter, sphere->m_vCenter, sphere->m_flRadius);
    else if (const auto* capsule = dynamic_cast<const CModelDocHitboxCapsule*>(&node))
        setShape(HITBOX_CAPSULE, capsule->m_vPoint0, capsule->m_vPoint1, capsule->m_flRadius);
    return hitbox;
}

// What hangs on each bone more than on any other, as that bone sees it.
static std::vector<AABB_t> GetBoundsOfBones(const CBoneList& bones,
                                            std::span<const std::shared_ptr<const CPolygonMeshData>> meshes) {
    // By index of the bone. A bone that is the heaviest for no vertex keeps bounds that aren't
    // valid, by which AddHitBoxSets knows to leave it out.
    std::vector<AABB_t> bounds(bones.Count());
    std::vector<CTransform> toBones;
    // The inverse takes points from the model's space into the bone's: for an unrotated bone at x
    // = 10, a vertex at x = 12 lies at x = 2.
    for (int bone = 0; bone < bones.Count(); ++bone) toBones.push_back(InvertCTransform(bones.GetModelTransform(bone)));
    for (const auto& mesh : meshes) {
        const CMeshStreamSet& streams = mesh->m_Vertices.m_Streams;
        const int positions = streams.FindStreamByType(MeshStreamType::Position3D);
        const CUtlVector<std::span<const BoneWeight_t>> weights = GetBoneWeights(*mesh);
        // Weights refer to bones by their place in the mesh's own list of strings, so each string
        // is looked up once here instead of once for each vertex.
        std::vector<int> boneOfString;
        for (const CUtlString& name : mesh->GetStringList()) boneOfString.push_back(bones.FindBone(name));
        for (const VertexHandle_t vertex : mesh->m_Vertices.GetAllHandles()) {
            const int index = mesh->m_Vertices.GetElementDataIndex(vertex);
            // Starting from 0 with a strict comparison, a weight of zero can't win, and the
            // earlier slot wins a tie. Of 0.5, 0.3 and 0.2, only the bone with 0.5 gets the
            // vertex.
            BoneWeight_t heaviest{-1, 0};
            for (const std::span<const BoneWeight_t>& slot : weights)
                if (slot[index].weight > heaviest.weight) heaviest = slot[index];
            // A vertex without weights still has bone -1 here, and an index past the strings would
            // read beyond the vector. Such vertices count for no bone, like those whose string
            // isn't a bone of the model.
            const bool isKnown = heaviest.bone >= 0 && heaviest.bone < int(boneOfString.size());
            const int bone = isKnown ? boneOfString[heaviest.bone] : -1;
            if (bone >= 0)
                bounds[bone].AddPoint(
                    toBones[bone].TransformPoint(mesh->m_Vertices.GetValue<Vector>(positions, vertex)));
        }
    }
    return bounds;
}

void AddHitBoxSets(const CModelDoc& document, const CBoneList& bones,
                   std::span<const std::shared_ptr<const CPolygonMeshData>> meshes, CRenderMesh& mesh) {
    int count = 0; // models number the hitboxes of all sets
    for (const auto* node : GetNodes<CModelDocHitboxSet>(document)) {
        CHitBoxSet set;
        set.m_name = node->GetName();
        set.m_nNameHash = CUtlStringToken(set.m_name).m_nHashCode;
        for (const auto* hitbox : node->GetChildrenOfType<CModelDocHitboxBase>(ModelDocDepth::All, FIND_ENABLED))
            set.m_HitBoxes.push_back(MakeHitBox(*hitbox));
        if (node->IsExactClass("HitboxSet_Auto")) {
            // These boxes come after the hitboxes that the set itself contains. Each goes through
            // a temporary node, so that MakeHitBox fills in shape and hash as it does for the
            // others.
            const std::vector<AABB_t> bounds = GetBoundsOfBones(bones, meshes);
            for (int bone = 0; bone < bones.Count(); ++bone) {
                if (!bounds[bone].IsValid()) continue;
                CModelDocHitbox box;
                box.m_ParentBoneName = bones[bone].name;
                box.m_vMins = bounds[bone].m_vMinBounds;
                box.m_vMaxs = bounds[bone].m_vMaxBounds;
                set.m_HitBoxes.push_back(MakeHitBox(box));
                // The temporary node was given no name, so the hitbox takes that of its bone.
                set.m_HitBoxes.back().m_name = bones[bone].name;
            }
        }
        // Done when the set is complete, so that automatic boxes are numbered too. If the first
        // set has 3 hitboxes, the second starts at 3.
        for (CHitBox& hitbox : set.m_HitBoxes) hitbox.m_nHitBoxIndex = uint16_t(count++);
        mesh.m_hitboxsets.emplace(set.m_name, set);
    }
}

// --- Groups of meshes -----------------------------------------------------------------------------------

static bool HasMesh(const CModelDocMeshList& list, const CModel::Mesh_t& mesh) {
    // Upper and lower case don't matter here.
    return std::ranges::any_of(list.m_Meshes, [&](const CUtlString& name) {
        return K_stricmp_fast(name.c_str(), mesh.m_pMesh->m_Name.c_str()) == 0;
    });
}

bool AddBodyGroups(const CModelDoc& document, CModel& model, PermModelData_t& data, CModelDocErrorList& errors) {
    constexpr int kMost = 63; // the last bit stays for meshes that are always there
    // The bits of all choices that show a mesh, by index of the mesh. They are collected apart
    // from the model, so that a mesh that no choice names keeps the m_nGroupMask it came with.
    std::vector<uint64_t> masks(model.m_Meshes.size());
    for (const auto* node : GetNodes<CModelDocBodyGroup>(document)) {
        const auto choices = node->GetChildrenOfType<CModelDocBodyGroupChoice>(ModelDocDepth::All, FIND_ENABLED);
        // Tested before the group gets any bit, so the shift below never exceeds 62. On failure,
        // model and data keep what earlier groups have added.
        if (data.m_meshGroups.Count() + choices.Count() > kMost)
            return errors.ReportError(node, "The body groups have more than %d choices", kMost), false;
        // A single choice may be marked as no body group. It still takes a bit and a name in
        // m_meshGroups, but gets no suffix and no entry in m_BodyGroups.
        const bool isBodyGroup = choices.Count() != 1 || !node->m_bNonBodyGroupSingleChoice;
        CModel::BodyGroup_t group{node->GetName()};
        for (const auto* choice : choices) {
            choice->Validate(errors, 0);
            // The number of names so far is the next free bit, so each bit needs exactly one name.
            // A first group "hat" with two choices gives "hat_@0" with mask 1 and "hat_@1" with
            // mask 2, and a mesh in both gets mask 3.
            const uint64_t bit = 1ull << data.m_meshGroups.Count();
            const std::string suffix = isBodyGroup ? "_@" + std::to_string(group.m_ChoiceMasks.Count()) : "";
            data.m_meshGroups.push_back(group.m_sName + suffix);
            group.m_ChoiceMasks.push_back(bit);
            for (size_t i = 0; i < masks.size(); ++i)
                if (HasMesh(*choice, model.m_Meshes[i])) masks[i] |= bit;
        }
        if (isBodyGroup) model.m_BodyGroups.push_back(group);
        if (node->m_bHiddenInTools) data.m_BodyGroupsHiddenInTools.push_back(group.m_sName);
    }
    for (size_t i = 0; i < masks.size(); ++i)
        if (masks[i]) model.m_Meshes[i].m_nGroupMask = masks[i];
    // Computed from the model with no choices given, so the groups and masks must be in place
    // before.
    model.m_nDefaultMeshGroupMask = data.m_nDefaultMeshGroupMask = ComputeMeshGroupMask(&model, {});
    return true;
}

bool SetLevelsOfDetail(const CModelDoc& document, std::span<CModel::Mesh_t> meshes, PermModelData_t& data,
                       CModelDocErrorList& errors) {
    // One bit for each level in the uint8_t that a mesh has for them.
    constexpr int kMost = 8;
    const auto levels = GetNodes<CModelDocLODGroup>(document);
    // Without levels the masks of the meshes stay as they are, even when a node for all levels
    // exists.
    if (levels.empty()) return true;
    if (levels.Count() > kMost)
        return errors.ReportError(levels[kMost], "A model can't have more than %d levels of detail", kMost), false;
    // Entry i belongs to bit i of the masks below, so both must follow the order of the nodes.
    for (const auto* level : levels) data.m_lodGroupSwitchDistances.push_back(level->m_flSwitchThreshold);
    const auto everywhere = GetNodes<CModelDocLODGroupAll>(document);
    for (const auto* level : levels) level->Validate(errors, 0);
    for (const auto* level : everywhere) level->Validate(errors, 0);
    for (CModel::Mesh_t& mesh : meshes) {
        // With three levels, a mesh in the first and third gets 1 | 4 = 5. One that is in none, or
        // in a node for all levels, gets (1 << 3) - 1 = 7.
        uint8_t mask = 0;
        for (int i = 0; i < levels.Count(); ++i) mask |= uint8_t(HasMesh(*levels[i], mesh) << i);
        // Nobody wants to lose a mesh that no group names.
        if (!mask || std::ranges::any_of(everywhere, [&](const auto* all) { return HasMesh(*all, mesh); }))
            mask = uint8_t((1 << levels.Count()) - 1);
        mesh.m_nLODMask = mask;
    }
    return true;
}

// --- The whole model ------------------------------------------------------------------------------------

void AddModelInfo(const CModelDoc& document, const CModel& model, PermModelInfo_t& info) {
    using enum PermModelInfo_t_FlagEnum;
    // Sets bits but doesn't clear them, so one mesh or node that asks for a flag is enough,
    // whatever the others say.
    const auto setFlag = [&](PermModelInfo_t_FlagEnum flag, bool isSet) {
        if (isSet) info.m_nFlags |= uint32_t(flag);
    };
    AABB_t bounds;
    for (const CModel::Mesh_t& mesh : model.m_Meshes) {
        // Meshes whose first scene object draws nothing have no say in the bounds.
        if (!mesh.m_pMesh->m_sceneObjects[0].m_drawCalls.empty()) bounds.AddBox(mesh.m_pMesh->GetBounds());
        setFlag(FLAG_HAS_SKINNED_MESHES, !mesh.m_pMesh->m_skeleton.m_bones.empty());
    }
    // A model that draws nothing gets a box of no size at the origin.
    if (!bounds.IsValid()) bounds.Init({}, {});
    info.m_vHullMin = info.m_vViewMin = bounds.m_vMinBounds;
    info.m_vHullMax = info.m_vViewMax = bounds.m_vMaxBounds;
    // Given bounds replace those of the meshes rather than extend them, and the last node of a
    // kind wins. What isn't exactly of the hull's class sets the view bounds.
    for (const auto* given : GetNodes<CModelDocBounds>(document)) {
        const bool isHull = given->IsExactClass("Bounds Hull");
        (isHull ? info.m_vHullMin : info.m_vViewMin) = given->m_vMinBounds;
        (isHull ? info.m_vHullMax : info.m_vViewMax) = given->m_vMaxBounds;
    }
    setFlag(FLAG_MODEL_DOC, true);
    for (const auto* flags : GetNodes<CModelDocModelDataFlags>(document)) {
        setFlag(FLAG_NO_FORCED_FADE, flags->m_bNoForcedFade);
        setFlag(FLAG_DO_NOT_CAST_SHADOWS, flags->m_bDoNotCastShadows);
    }
}
