/*
 * Fills in the bones of a pose that are not known yet, by hanging them as the model's cloth would.
 * Each bone is first stored relative to its parent. The bones then go through
 * ReconstructClothControls as cloth controls, and what comes back for the moving nodes is written
 * to bones not yet posed. What is still open after that is rebuilt from its parent, and `posed`
 * carries through these steps which bones are settled.
 */
#include "modeldata/bonepose.h"

#include "modeldata/clothcontrols.h"
#include "modeldata/physicsaggregate.h"

static const PhysFeModelDesc_t* GetCloth(const CModel& model) {
    const ResourceBinding_t* resource = model.m_hPhysicsData.Get();
    const auto* physics = resource ? static_cast<const KPhysXAggregateData_t*>(resource->data) : nullptr;
    const PhysFeModelDesc_t* cloth = physics ? physics->m_pFeModel.get() : nullptr;
    return cloth && !cloth->m_CtrlHash.empty() ? cloth : nullptr;
}

bool CompleteBonePose(const CModel& model, const CTransform& root, std::span<CTransform> bones,
                      std::vector<bool>* isPosed) {
    const PhysFeModelDesc_t* cloth = GetCloth(model);
    if (!cloth) return false;
    std::vector<bool> nothing;
    std::vector<bool>& posed = isPosed ? *isPosed : nothing;
    posed.resize(bones.size());
    const auto parentOf = [&](size_t bone) -> const CTransform& {
        const int parent = model.GetBoneParent(int(bone));
        // Relies on parents standing before their children: an index not below the bone's own
        // yields the root.
        return size_t(parent) < bone ? bones[parent] : root; // -1 for a root
    };

    for (CTransform& bone : bones) QuaternionNormalize(bone.orientation);
    std::vector<CTransform> local(bones.size());
    // Taken before any bone moves, since the last loop needs the old places below the parents.
    for (size_t i = 0; i < bones.size(); ++i) local[i] = ConcatCTransforms(InvertCTransform(parentOf(i)), bones[i]);

    // Each control of the cloth starts at the bone that follows it, or else as it was built.
    std::vector<CTransform> controls(cloth->m_InitPose.begin(), cloth->m_InitPose.end());
    std::vector<int> boneOfControl(controls.size(), -1);
    for (size_t i = 0; i < std::min(controls.size(), cloth->m_CtrlHash.size()); ++i) {
        const int bone = model.FindBoneIndexByToken(CUtlStringToken(cloth->m_CtrlHash[i]));
        if (size_t(bone) >= bones.size()) continue;
        boneOfControl[i] = bone;
        controls[i] = {bones[bone].position, 1, bones[bone].orientation};
    }
    std::vector<CTransform> hanging = controls;
    ReconstructClothControls(*cloth, 1, controls, hanging);

    for (size_t i = cloth->m_nStaticNodes; i < hanging.size(); ++i) {
        const int bone = boneOfControl[i];
        // When two controls share a bone, the first one wins.
        if (bone < 0 || posed[bone]) continue;
        bones[bone].position = hanging[i].position;
        bones[bone].orientation = hanging[i].orientation;
        posed[bone] = true;
    }
    // In rising order, so that a parent is final before its children read it.
    for (size_t i = 0; i < bones.size(); ++i)
        if (!posed[i]) bones[i] = ConcatCTransforms(parentOf(i), local[i]);
    posed.assign(bones.size(), true);
    return true;
}
