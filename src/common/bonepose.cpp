/*
 * Completes a pose in three steps: it notes where each bone stands below its parent, lets the
 * cloth move its bones, and rebuilds the rest from their parents.
 */
#include "common/bonepose.h"

bool CompleteBonePose(const ClothPose_t* cloth, std::span<const int> parents, const CTransform& root,
                      std::span<CTransform> bones, std::vector<bool>* isPosed) {
    if (!cloth) return false;
    std::vector<bool> nothing;
    std::vector<bool>& posed = isPosed ? *isPosed : nothing;
    posed.resize(bones.size());
    const auto parentOf = [&](size_t bone) -> const CTransform& {
        return parents[bone] < 0 ? root : bones[parents[bone]];
    };

    for (CTransform& bone : bones) QuaternionNormalize(bone.orientation);
    std::vector<CTransform> local(bones.size());
    // Has to come before the cloth moves anything, as these places are relative to the parents'
    // old transforms.
    for (size_t i = 0; i < bones.size(); ++i) local[i] = ConcatCTransforms(InvertCTransform(parentOf(i)), bones[i]);

    std::vector<CTransform> nodes(cloth->m_Defaults.begin(), cloth->m_Defaults.end());
    for (size_t i = 0; i < nodes.size(); ++i)
        if (const int bone = cloth->m_Bones[i]; bone >= 0)
            nodes[i] = {bones[bone].position, 1, bones[bone].orientation};
    std::vector<CTransform> hanging = nodes;
    cloth->m_Evaluate(nodes, hanging);

    for (size_t i = cloth->m_nFirstDriving; i < hanging.size(); ++i) {
        const int bone = cloth->m_Bones[i];
        // A known bone keeps its transform, and of several nodes with the same bone the first one
        // counts.
        if (bone < 0 || posed[bone]) continue;
        bones[bone].position = hanging[i].position;
        bones[bone].orientation = hanging[i].orientation;
        posed[bone] = true;
    }
    // Goes upward, so a parent is finished before its children use it.
    for (size_t i = 0; i < bones.size(); ++i)
        if (!posed[i]) bones[i] = ConcatCTransforms(parentOf(i), local[i]);
    posed.assign(bones.size(), true);
    return true;
}
