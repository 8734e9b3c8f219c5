/*
 * Changes the bones of a mesh and of its bind pose in step. The two number their bones separately,
 * so an index of one is turned into an index of the other through the bone's name. Removing by
 * name goes through RemoveWithHeirs, which decides who takes over the weights, and renaming goes
 * through RenameBone, which keeps both sides alike. The modifiers at the end change only the bind
 * pose, though the last one reads the weights of the mesh to choose its bones.
 */
#include "modeldoc/meshnodes/bonemodifiers.h"

#include "meshprocessing/skinning.h"

#include <algorithm>

MODEL_NODE(BaseBoneListMeshModifier, CModelDocBaseBoneListMeshModifier, CModelDocBaseMeshModifier,
           .kind = MODELDOC_ABSTRACT)
MODEL_NODE(RemoveBoneAndChildren, CModelDocMeshModifier_RemoveBoneAndChildren, CModelDocBaseBoneListMeshModifier,
           .icon = "removeboneandchildren",
           .description = "Removes the named bone and any children from the parent node, any skinning weights are "
                          "reassigned to the parent bone")
MODEL_NODE(RemoveBoneKeepChildren, CModelDocMeshModifier_RemoveBoneKeepChildren, CModelDocBaseBoneListMeshModifier,
           .icon = "removebonekeepchildren",
           .description =
               "Removes the named bone but keeps all children and descendent bones. When the specified bone "
               "has skin weights, the weights will be transferred to the bone's parent.  In the case of skin "
               "weights and no parent bone, the skin weights will be distributed amongst the bone's "
               "children. If there are skin weights and no parent or child bones, then the mesh will have no "
               "bones and no skinning. ")
MODEL_NODE(RemoveUnskinnedBones, CModelDocMeshModifier_RemoveUnskinnedBones, CModelDocBaseMeshModifier,
           .icon = "removeunskinnedbones",
           .description = "Removes all bones from the parent node that do not have any verticies skinned to them")
MODEL_NODE(DiscardSkeleton, CModelDocMeshModifier_DiscardSkeleton, CModelDocBaseMeshModifier, .icon = "discardskeleton",
           .description = "Discards all skeleton information (bones and vertex skinning data) from the parent node")
MODEL_NODE(SkinToSingleBone, CModelDocMeshModifier_SkinToSingleBone, CModelDocBaseMeshModifier,
           .icon = "skin_to_single_bone", .description = "Skin all the geometry in this mesh to a single bone.")
MODEL_NODE(LowercaseBoneNames, CModelDocMeshModifier_LowercaseBoneNames, CModelDocBaseMeshModifier,
           .icon = "lowercasebonenames", .description = "Renames all bone names to lowercase versions of themselves")
MODEL_NODE(RenameBonePrefix, CModelDocMeshModifier_RenameBonePrefix, CModelDocBaseMeshModifier,
           .icon = "renameboneprefix", .description = "Rename bones by replacing a given prefix.")
MODEL_NODE(ReassignBoneParent, CModelDocMeshModifier_ReassignBoneParent, CModelDocBaseMeshModifier,
           .icon = "realignbone", .description = "Reassign the parent index of a given bone")
MODEL_NODE(ForceRealignBone, CModelDocMeshModifier_ForceRealignBone, CModelDocBaseMeshModifier, .icon = "realignbone",
           .description = "Realign the target bone in the bindpose and counteract the transformation later in the "
                          "animation compiler")
MODEL_NODE(ForceUnweightedBindposeBonePositions, CModelDocMeshModifier_ForceUnweightedBindposeBonePositions,
           CModelDocBaseMeshModifier, .icon = "realignbone",
           .description = "Force the worldspace position of unweighted bones.")

// --- Removing -------------------------------------------------------------------------------------------

void CModelDocBaseBoneListMeshModifier::RemoveBone(int index) {
    // Checked before MarkModified, so that a call that does nothing doesn't leave the node marked
    // as changed.
    if (!m_BoneNames.IsValidIndex(index)) return;
    MarkModified();
    m_BoneNames.Remove(index);
}

const char* CModelDocBaseBoneListMeshModifier::GetBoneName(int index) const {
    // The pointer leads into the list's own string, so it is good only until the list changes.
    return m_BoneNames.IsValidIndex(index) ? m_BoneNames[index].Get() : "";
}

void CModelDocBaseBoneListMeshModifier::SetBoneName(int index, const char* name) {
    if (!m_BoneNames.IsValidIndex(index)) return;
    MarkModified();
    m_BoneNames[index] = name;
}

static void DiscardSkeleton(CPolygonMeshData& mesh, CBoneList& bindPose) {
    // Both go together, so that no weights are left for bones that the bind pose no longer has.
    RemoveSkinning(mesh);
    bindPose.Clear();
}

// The bones of the bind pose as the mesh numbers them; without those that it doesn't know.
static CUtlVector<int> FindBonesOfMesh(const CPolygonMeshData& mesh, const CBoneList& bindPose,
                                       std::span<const int> bones) {
    CUtlVector<int> found;
    // The order is kept, so the first heir that the mesh knows comes out first. The result may be
    // shorter than the input, or empty.
    for (const int bone : bones)
        if (const int index = mesh.FindString(bindPose[bone].name); index >= 0) found.push_back(index);
    return found;
}

// The last bone that doesn't stand below this one; -1 when there is none.
static int FindOtherBone(const CBoneList& bindPose, int bone) {
    // Searches from the end. With bone 0, its child 1 and a second root 2, the answer for 0 is 2
    // and the answer for 2 is 1. Without bone 2, the answer for 0 is -1, as everything else stands
    // below it.
    int other = bindPose.Count() - 1;
    while (other >= 0 && (other == bone || bindPose.IsDescendantOf(other, bone))) --other;
    return other;
}

// The heirs get the weights of what is removed. Without any, the mesh loses its skinning.
static bool RemoveWithHeirs(CPolygonMeshData& mesh, CBoneList& bindPose, std::span<const int> removed,
                            std::span<const int> heirs, bool keepPlaces) {
    // Counts as success: with nobody to take the weights, the whole skeleton goes.
    if (heirs.empty()) return DiscardSkeleton(mesh, bindPose), true;
    // Both translations read names by their index in the bind pose, so they must be done before
    // its bones are removed and the indices shift.
    const CUtlVector<int> removedOfMesh = FindBonesOfMesh(mesh, bindPose, removed);
    const CUtlVector<int> heirsOfMesh = FindBonesOfMesh(mesh, bindPose, heirs);
    // Returns before anything is changed, so the mesh and the bind pose still match when the
    // caller reports the error.
    if (heirsOfMesh.empty()) return false;
    // RemoveBones takes a single receiver, so weights for several heirs are shared out first.
    if (heirsOfMesh.Count() > 1) RedistributeBoneWeights(mesh, removedOfMesh, heirsOfMesh);
    RemoveBones(mesh, removedOfMesh, heirsOfMesh[0]);
    bindPose.RemoveBones(removed, keepPlaces);
    return true;
}

static constexpr const char* kMismatch = "Internal Error (mismatched mesh and bindpose)";

void CModelDocMeshModifier_RemoveBoneAndChildren::Apply(CPolygonMeshData& mesh, CBoneList& bindPose,
                                                        CModelDocErrorList& errors) {
    // Each name is looked up afresh, since a removal shifts the indices. When the list holds a
    // bone and also one below it, the first removal takes both, and the second name is then passed
    // over.
    for (const CUtlString& name : m_BoneNames) {
        const int bone = bindPose.FindBone(name);
        if (bone < 0 || mesh.FindString(name) < 0) continue;
        CUtlVector<int> removed, heirs;
        // Gathers the bone and everything below it before the removal, while the indices still
        // hold.
        for (int i = 0; i < bindPose.Count(); ++i)
            if (i == bone || bindPose.IsDescendantOf(i, bone)) removed.push_back(i);
        // The parent can't be among the removed bones, and FindOtherBone leaves them out as well.
        // With a chain of bones 0, 1 and 2, removing 1 takes 1 and 2 and gives their weights to 0.
        // Removing 0 takes all three, so there is no heir and the skeleton is discarded.
        const int parent = bindPose[bone].parent, heir = parent >= 0 ? parent : FindOtherBone(bindPose, bone);
        if (heir >= 0) heirs.push_back(heir);
        if (!RemoveWithHeirs(mesh, bindPose, removed, heirs, false)) errors.ReportError(this, kMismatch);
    }
}

void CModelDocMeshModifier_RemoveBoneKeepChildren::Apply(CPolygonMeshData& mesh, CBoneList& bindPose,
                                                         CModelDocErrorList& errors) {
    for (const CUtlString& name : m_BoneNames) {
        const int bone = bindPose.FindBone(name);
        if (bone < 0 || mesh.FindString(name) < 0) continue;
        // The heirs are sought in order: the parent, else the children, else some other bone. For
        // a root 0 with the children 1 and 2 they are {1, 2}, and its weights are shared between
        // these.
        CUtlVector<int> heirs;
        if (bindPose[bone].parent >= 0)
            heirs.push_back(bindPose[bone].parent);
        else
            for (int i = 0; i < bindPose.Count(); ++i)
                if (bindPose[i].parent == bone) heirs.push_back(i);
        // Reached with no heirs only by a root without children. Its weights go to a bone of
        // another tree, so the skeleton is discarded only when this was the last bone.
        if (const int other = FindOtherBone(bindPose, bone); heirs.empty() && other >= 0) heirs.push_back(other);
        // The children survive the removal here, so the bind pose is asked to keep their places.
        if (!RemoveWithHeirs(mesh, bindPose, {&bone, 1}, heirs, true)) errors.ReportError(this, kMismatch);
    }
}

void CModelDocMeshModifier_RemoveUnskinnedBones::Apply(CPolygonMeshData& mesh, CBoneList& bindPose,
                                                       CModelDocErrorList&) {
    // Further down, 0 removed bones out of 0 would pass for all of them, and the skinning would be
    // discarded.
    if (bindPose.IsEmpty()) return; // the mesh may be skinned all the same
    const CUtlVector<int> unused = FindUnusedBones(mesh, 0);
    std::vector<bool> isNeeded(bindPose.Count()); // by itself, or by one below it
    // A used bone keeps its whole line of parents: in a chain 0, 1, 2 where only 2 has weights,
    // all three stay. The climb stops at a bone that is already marked, because those above it
    // were marked with it. A bone that the mesh doesn't know isn't in the unused list, so it stays
    // as well.
    for (int bone = 0; bone < bindPose.Count(); ++bone)
        if (!unused.HasElement(mesh.FindString(bindPose[bone].name)))
            for (int i = bone; i >= 0 && !isNeeded[i]; i = bindPose[i].parent) isNeeded[i] = true;
    CUtlVector<int> removed;
    for (int bone = 0; bone < bindPose.Count(); ++bone)
        if (!isNeeded[bone]) removed.push_back(bone);
    // With every bone gone there would be none left to name as receiver below.
    if (removed.Count() == bindPose.Count()) return DiscardSkeleton(mesh, bindPose);
    const CUtlVector<int> removedOfMesh = FindBonesOfMesh(mesh, bindPose, removed);
    // RemoveBones needs a receiver that stays, so this takes the lowest index of the mesh that
    // isn't removed. For {0, 1, 3} that is 2.
    int kept = 0; // gets weights of 0
    while (removedOfMesh.HasElement(kept)) ++kept;
    RemoveBones(mesh, removedOfMesh, kept);
    // No places need keeping: a removed bone has only removed ones below it, or it would have been
    // marked as needed.
    bindPose.RemoveBones(removed, false);
}

void CModelDocMeshModifier_DiscardSkeleton::Apply(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList&) {
    DiscardSkeleton(mesh, bindPose);
}

void CModelDocMeshModifier_SkinToSingleBone::Apply(CPolygonMeshData& mesh, CBoneList&, CModelDocErrorList&) {
    // Only the mesh changes. The bind pose stays as it is, whether or not it has this bone.
    SkinAllVerticesToBone(mesh, m_BoneName);
}

// --- Renaming -------------------------------------------------------------------------------------------

// In the mesh and in its bind pose, or in neither.
static bool RenameBone(const CModelDocNode* node, CPolygonMeshData& mesh, CBoneList& bindPose, const CUtlString& from,
                       const CUtlString& to, CModelDocErrorList& errors) {
    // A bone may be known to the mesh alone, and then only the mesh is renamed.
    const bool isInBindPose = bindPose.FindBone(from) >= 0;
    const char* clash = nullptr;
    // The bind pose goes first because its renaming can be undone. If the mesh then refuses the
    // name, the old one is put back, so the two never disagree about a bone.
    if (isInBindPose && !bindPose.RenameBone(from, to)) {
        clash = "bind pose";
    } else if (!mesh.RenameString(from, to)) {
        clash = "mesh";
        if (isInBindPose) bindPose.RenameBone(to, from);
    }
    if (clash) errors.ReportError(node, "Bone '%s' already existed in the %s", to.Get(), clash);
    // False tells the callers to stop. Bones they renamed before this one keep their new names.
    return !clash;
}

void CModelDocMeshModifier_LowercaseBoneNames::Apply(CPolygonMeshData& mesh, CBoneList& bindPose,
                                                     CModelDocErrorList& errors) {
    // A copy, as the mesh's own list changes during the loop. Bones that only the bind pose knows
    // aren't visited.
    const CUtlVector<CUtlString> names = mesh.GetStringList();
    for (const CUtlString& name : names) {
        // "Spine" becomes "spine", and a name that is already lowercase is passed over, since it
        // would clash with itself. If the mesh has both "Spine" and "spine", the renaming of the
        // first is refused and the loop ends.
        const CUtlString newName = LowerText(name);
        if (newName != name && !RenameBone(this, mesh, bindPose, name, newName, errors)) return;
    }
}

void CModelDocMeshModifier_RenameBonePrefix::Apply(CPolygonMeshData& mesh, CBoneList& bindPose,
                                                   CModelDocErrorList& errors) {
    const char* prefix = m_PrefixToMatch.Get();
    // With no prefix to look for, nothing is renamed, even if there is a replacement.
    if (!*prefix) return;
    const CUtlVector<CUtlString> names = mesh.GetStringList();
    for (const CUtlString& name : names) {
        // No value means that the prefix doesn't match, while an empty text means that the name is
        // just the prefix. With "old_" to be replaced by "new_", "old_arm" leaves "arm" and
        // becomes "new_arm".
        const std::optional<std::string> rest = K_StringAfterPrefix(name, prefix);
        if (!rest && m_bAllowNonMatchingBones) continue;
        if (!rest) return errors.ReportError(this, "Bone '%s' doesn't match required prefix '%s'", name.Get(), prefix);
        const CUtlString newName = m_Replacement + *rest;
        // Happens when the name is just the prefix and the replacement is empty. Like the other
        // errors here it ends the loop, with the earlier bones already renamed.
        if (newName.empty())
            return errors.ReportError(
                this, "Bone '%s' cannot remove prefix '%s' - no name remaining!", name.Get(), prefix);
        if (newName != name && !RenameBone(this, mesh, bindPose, name, newName, errors)) return;
    }
}

// --- The bind pose --------------------------------------------------------------------------------------

void CModelDocMeshModifier_ReassignBoneParent::Apply(CPolygonMeshData&, CBoneList& bindPose,
                                                     CModelDocErrorList& errors) {
    // If either bone is missing, nothing happens and nothing is reported. SetParent refuses a
    // parent from below the bone, as that would close a loop.
    const int bone = bindPose.FindBone(m_strTargetBone), parent = bindPose.FindBone(m_strNewParentBone);
    if (bone >= 0 && parent >= 0 && !bindPose.SetParent(bone, parent))
        errors.ReportWarning(this,
                             "Bone '%s' can't be the parent of '%s', which it stands below.",
                             m_strNewParentBone.Get(),
                             m_strTargetBone.Get());
}

void CModelDocMeshModifier_ForceRealignBone::Apply(CPolygonMeshData&, CBoneList& bindPose, CModelDocErrorList&) {
    const int bone = bindPose.FindBone(m_strTargetBone);
    if (bone < 0) return;
    // Taken before the bone moves, because its children need their old places afterwards.
    const CUtlVector<CTransform> places = bindPose.GetModelTransforms();
    // The offset is applied in the bone's own space. For an unrotated bone at x = 10 and an offset
    // of 2 along x, it ends at 12, and a child at 15 is put back to 15 below.
    bindPose.SetModelTransform(bone, ConcatCTransforms(places[bone], GetOffset()));
    for (int i = 0; i < bindPose.Count(); ++i)
        if (bindPose[i].parent == bone) bindPose.SetModelTransform(i, places[i]);
}

void CModelDocMeshModifier_ForceUnweightedBindposeBonePositions::Apply(CPolygonMeshData& mesh, CBoneList& bindPose,
                                                                       CModelDocErrorList&) {
    // In a mesh without weights, every bone would count as unweighted and land on the same spot.
    if (GetBoneWeights(mesh).empty()) return;
    const CUtlVector<int> unused = FindUnusedBones(mesh, 0);
    CUtlVector<CTransform> places = bindPose.GetModelTransforms();
    for (int i = 0; i < bindPose.Count(); ++i) {
        const int boneOfMesh = mesh.FindString(bindPose[i].name);
        // Bones that the mesh doesn't name can't have weights either. All the chosen bones get the
        // same place in the space of the model, not relative to their parents.
        if (boneOfMesh < 0 || unused.HasElement(boneOfMesh))
            places[i] = {m_vecPosition, 1, AngleQuaternion(m_angAngle)};
    }
    // Sets all places at once, including the unchanged ones, so that a weighted bone stays put
    // even when its parent was moved.
    bindPose.SetModelTransforms(places);
}
