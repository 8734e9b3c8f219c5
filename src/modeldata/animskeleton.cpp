/*
 * Copies out of a model what describes its skeleton: the bind pose, names, parents and children of
 * the bones, the feet, the morphs and the bone counts of the levels of detail. The constructor
 * does it in a single run, filling the bone arrays side by side so that one number finds a bone in
 * each.
 */
#include "modeldata/animskeleton.h"

#include "modeldata/model.h"

#include <algorithm>

CLASS(CAnimFoot, void)
CLASS(CAnimSkeleton, void, .storesClassName = true)

CAnimSkeleton::CAnimSkeleton(const CModel& model) {
    const int count = model.GetNumBones();
    m_modelSpaceTransforms.resize(count);
    model.ComputeBindPoseTransforms({}, m_modelSpaceTransforms);
    m_children.resize(count);
    for (int i = 0; i < count; ++i) {
        const int parent = model.GetBoneParent(i);
        m_localSpaceTransforms.push_back(model.GetBindLocalTransform(i));
        m_boneNames.emplace_back(model.GetBoneName(i));
        m_parents.push_back(parent);
        if (parent >= 0) m_children[parent].push_back(i);
    }
    for (const CFlexController& morph : model.m_Morphs) m_morphNames.push_back(morph.m_szName);
    for (const CFootDefinition& foot : model.m_Feet)
        m_feet.push_back({foot.m_name,
                          foot.m_vBallOffset,
                          foot.m_vHeelOffset,
                          model.FindBoneIndex(foot.m_ankleBoneName),
                          model.FindBoneIndex(foot.m_toeBoneName)});

    // Levels that all use the same bones are none.
    const std::span<const uint16_t> counts = model.m_LODBoneCounts;
    // A list without counts also ends here, before counts[0] is read.
    if (std::ranges::all_of(counts, [&](uint16_t bones) { return bones == counts[0]; })) return;
    // Levels with 0 bones are left out: 80, 40, 0, 0 gives two.
    const int levels = int(std::ranges::count_if(counts, std::identity()));
    for (int level = 0; level < levels; ++level) m_lodBoneCounts.push_back(model.GetNumBonesForLOD(level));
}
