/*
 * Holds a skeleton as a flat list in which each bone names its parent by index and stores its
 * transform relative to it. Places in the model aren't stored: they are worked out by walking up
 * the parents, and turned back into relative transforms with the inverse of the parent's place.
 * Changes to the whole skeleton therefore fetch all places, change them and write them back
 * together. Walks end only at a parent of -1, so links must never form a loop; AddBone and
 * SetParent see to that.
 */
#include "meshprocessing/bonelist.h"

#include "meshprocessing/scaleandmirror.h"
#include "modeldata/modelskeleton.h"
#include "morv0/hash.h"

#include <algorithm>
#include <set>

// Keeps the model's indices. Parents have to come first in the model, since AddBone turns a bone
// with a later parent into a root.
CBoneList::CBoneList(const CModelSkeleton& model) {
    for (int i = 0; i < model.GetNumBones(); ++i)
        AddBone(model.GetBoneName(i), model.GetBoneParent(i), model.GetBindLocalTransform(i));
}

// Names may repeat, as AddBone doesn't check them; the first match wins.
int CBoneList::FindBone(TextView name) const {
    for (int i = 0; i < Count(); ++i)
        if (K_stricmp_fast(m_Bones[i].name, name) == 0) return i;
    return -1;
}

bool CBoneList::IsDescendantOf(int bone, int ancestor) const {
    if (!m_Bones.IsValidIndex(bone)) return false;
    for (int i = m_Bones[bone].parent; i >= 0; i = m_Bones[i].parent)
        if (i == ancestor) return true;
    return false;
}

// The bone itself needn't be in `bones`, because it doesn't count as its own descendant.
bool CBoneList::HasDescendantOutside(int bone, std::span<const int> bones) const {
    for (int i = 0; i < Count(); ++i)
        if (IsDescendantOf(i, bone) && std::ranges::find(bones, i) == bones.end()) return true;
    return false;
}

CUtlVector<int> CBoneList::GetParentsFirst() const {
    CUtlVector<int> order;
    std::vector<bool> isListed(m_Bones.size());
    for (int i = 0; i < Count(); ++i) {
        const int first = order.Count();
        // Climbs until the root or a bone that is listed already, which yields children before
        // parents; the reversal below turns just this stretch around. With the parents {2, -1, 1},
        // bone 0 collects 0, 2, 1, and the order becomes 1, 2, 0.
        for (int bone = i; bone >= 0 && !isListed[bone]; bone = m_Bones[bone].parent) {
            isListed[bone] = true;
            order.push_back(bone);
        }
        std::reverse(order.begin() + first, order.end());
    }
    return order;
}

uint32_t CBoneList::GetChecksum() const {
    uint32_t state = ~0u;
    for (const Bone_t& bone : m_Bones) {
        // The terminating zero is included, so that the border between a name and what follows
        // counts too. Parents don't enter the sum: two lists that differ only in them have the
        // same checksum.
        if (!bone.name.empty()) CRC32_ProcessBuffer(&state, bone.name.c_str(), bone.name.size() + 1);
        CRC32_ProcessBuffer(&state, &bone.transform.orientation, sizeof bone.transform.orientation);
        CRC32_ProcessBuffer(&state, &bone.transform.position, sizeof bone.transform.position);
        CRC32_ProcessBuffer(&state, &bone.transform.scale, sizeof bone.transform.scale);
    }
    return ~state;
}

CUtlString CBoneList::GetText() const {
    CUtlString text;
    for (const auto& [name, parent, transform] : m_Bones) {
        // These names bind by position, so they must follow the order of the members in
        // CTransform.
        const auto& [position, scale, rotation] = transform;
        text += CUtlString::CreateFormatted("%s: %f %f %f %f %f %f %f;",
                                            name.Get(),
                                            rotation.x,
                                            rotation.y,
                                            rotation.z,
                                            position.x,
                                            position.y,
                                            position.z,
                                            scale);
    }
    return text;
}

int CBoneList::AddBone(TextView name, int parent, const CTransform& transform) {
    // Count() doesn't include the new bone yet, so a bone can't become its own parent.
    const bool hasParent = parent >= 0 && parent < Count();
    return m_Bones.AddToTail({CUtlString(name), hasParent ? parent : -1, transform});
}

void CBoneList::SetTransform(TextView name, const CTransform& transform) {
    const int bone = FindBone(name);
    if (bone < 0)
        AddBone(name, -1, transform);
    else
        m_Bones[bone].transform = transform;
}

void CBoneList::AddBones(const CBoneList& source, const std::function<bool(const CUtlString& name)>& filter) {
    for (const Bone_t& bone : source)
        if (filter(bone.name)) AddBone(bone.name, -1, bone.transform);
}

bool CBoneList::RenameBone(TextView from, TextView to) {
    const int bone = FindBone(from);
    // The search for the old name ignores case but this test doesn't, so "hand" can become "Hand".
    // Renaming a bone to exactly the name it has fails.
    const auto hasNewName = [&](const Bone_t& other) { return other.name == std::string_view(to); };
    if (bone < 0 || std::ranges::any_of(m_Bones, hasNewName)) return false;
    m_Bones[bone].name = CUtlString(to);
    return true;
}

bool CBoneList::SetParent(int bone, int parent) {
    if (!m_Bones.IsValidIndex(bone) || (parent != -1 && !m_Bones.IsValidIndex(parent))) return false;
    // A parent of -1 is nobody's descendant, so any bone can become a root.
    if (parent == bone || IsDescendantOf(parent, bone)) return false;
    if (parent == m_Bones[bone].parent) return true;
    // Taken before the link changes; afterwards the walk would go through the new parent.
    const CTransform place = GetModelTransform(bone);
    m_Bones[bone].parent = parent;
    SetModelTransform(bone, place);
    return true;
}

void CBoneList::RemoveBones(std::span<const int> bones, bool keepPlaces) {
    // Going from the highest index down keeps the remaining ones valid, as a removal shifts only
    // the bones behind it. The set also drops duplicates.
    std::set<int, std::greater<>> descending(bones.begin(), bones.end());
    std::erase_if(descending, [this](int bone) { return !m_Bones.IsValidIndex(bone); });
    for (const int removed : descending) {
        const Bone_t gone = m_Bones[removed];
        m_Bones.Remove(removed);
        for (Bone_t& bone : m_Bones) {
            // This test has to come before the shift, which could turn another index into
            // `removed`. The shift then also corrects an inherited parent that stood behind the
            // removed bone. When bone 2 with parent 5 goes, its children first get 5 and then 4.
            if (bone.parent == removed) {
                if (keepPlaces) bone.transform = ConcatCTransforms(gone.transform, bone.transform);
                bone.parent = gone.parent;
            }
            if (bone.parent > removed) --bone.parent;
        }
    }
}

CUtlVector<int> CBoneList::RemoveWithDescendants(int bone) {
    CUtlVector<int> removed;
    for (int i = 0; i < Count(); ++i)
        if (i == bone || IsDescendantOf(i, bone)) removed.push_back(i);
    // Places needn't be kept, since no child of a removed bone is left.
    RemoveBones(removed, false);
    return removed;
}

void CBoneList::ScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    if (settings.IsIdentity()) return;
    // The settings apply to places in the model, not to transforms relative to a parent.
    CUtlVector<CTransform> transforms = GetModelTransforms();
    for (CTransform& transform : transforms) transform = settings.TransformCTransform(transform);
    SetModelTransforms(transforms);
}

CTransform CBoneList::GetModelTransform(int bone) const {
    // Callers rely on the identity for -1: it lets SetModelTransform and ChangeParent treat roots
    // and the model like any other parent.
    if (!m_Bones.IsValidIndex(bone)) return {};
    CTransform place = m_Bones[bone].transform;
    for (int i = m_Bones[bone].parent; i >= 0; i = m_Bones[i].parent)
        place = ConcatCTransforms(m_Bones[i].transform, place);
    return place;
}

CUtlVector<CTransform> CBoneList::GetModelTransforms() const {
    CUtlVector<CTransform> transforms;
    for (int i = 0; i < Count(); ++i) transforms.push_back(GetModelTransform(i));
    return transforms;
}

void CBoneList::SetModelTransform(int bone, const CTransform& transform) {
    if (!m_Bones.IsValidIndex(bone)) return;
    const CTransform parent = GetModelTransform(m_Bones[bone].parent);
    m_Bones[bone].transform = ConcatCTransforms(InvertCTransform(parent), transform);
}

void CBoneList::SetModelTransforms(std::span<const CTransform> transforms) {
    // Parents' places come from the argument and not from the list, so the order of the bones
    // doesn't matter.
    for (int i = 0; i < Count(); ++i) {
        const int parent = m_Bones[i].parent;
        m_Bones[i].transform =
            parent < 0 ? transforms[i] : ConcatCTransforms(InvertCTransform(transforms[parent]), transforms[i]);
    }
}

void CBoneList::SetPlaces(const CBoneList& places) {
    CUtlVector<CTransform> transforms(m_Bones.size());
    // A parent's entry in `transforms` must be filled before its children use it, and the list
    // itself may hold children first.
    for (const int i : GetParentsFirst()) {
        Bone_t& bone = m_Bones[i];
        const CTransform parent = bone.parent >= 0 ? transforms[bone.parent] : CTransform();
        const int known = places.FindBone(bone.name);
        // The transforms in `places` are read as places in the model, whatever parents that list
        // has.
        if (known >= 0) bone.transform = ConcatCTransforms(InvertCTransform(parent), places[known].transform);
        transforms[i] = known >= 0 ? places[known].transform : ConcatCTransforms(parent, bone.transform);
    }
}

void CBoneList::MoveRoots(const Vector& offset) {
    for (Bone_t& bone : m_Bones)
        if (bone.parent < 0) bone.transform.position += offset;
}

CTransform CBoneList::ChangeParent(const CTransform& transform, int from, int to) const {
    if (from == to) return transform;
    // Goes from `from` up to the model and from there down into `to`.
    return ConcatCTransforms(InvertCTransform(GetModelTransform(to)),
                             ConcatCTransforms(GetModelTransform(from), transform));
}
