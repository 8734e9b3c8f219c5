/*
 * Does the arithmetic for nodes that mix their children: mean motions, foot states and lists of
 * weights.
 */
#include "animgraph/nodes/children.h"

CRootMotion CMotionBlend::GetMeanOfFullLength() const {
    CRootMotion mean = m_Sum;
    // The sum gives only the direction. 10 units forwards and 10 to the side, at 0.5 each, add up
    // to about 7.07, which is stretched to the mean length of 10.
    const Vector position = VectorNormalized(mean.m_deltaTransform.Position()) * m_flLength;
    mean.m_deltaTransform = {position, mean.m_deltaTransform.yaw};
    return mean;
}

void BlendFeet(CFootMotionArray& feet, const CFootMotionArray& others, float weight, FootBlend blend) {
    // Both arrays go by the same foot index, so `others` needs at least as many feet.
    for (int i = 0; i < feet.Count(); ++i)
        feet[i] = blend == FootBlend::Cyclic ? BlendFootMotionCyclic(weight, feet[i], others[i])
                                             : BlendFootMotion(weight, feet[i], others[i]);
}

void CopyFootTiming(CFootMotionState& to, const CFootMotionState& from) {
    to.m_rootAtNextStance = from.m_rootAtNextStance;
    to.m_rootAtStrideStart = from.m_rootAtStrideStart;
    to.m_trajectory.m_flProgression = from.m_trajectory.m_flProgression;
    to.m_nextTrajectory.m_flProgression = from.m_nextTrajectory.m_flProgression;
    to.m_flStrideRate = from.m_flStrideRate;
    to.m_flStrideProgress = from.m_flStrideProgress;
    to.m_nPhase = from.m_nPhase;
    to.m_bFlag = from.m_bFlag;
}

void CrossFade(std::span<float> weights, int current, float weight) {
    float others = 0; // added up: as the difference of two sums, little of it would be right
    for (int i = 0; i < int(weights.size()); ++i)
        if (i != current) others += weights[i];
    // Also keeps the division below from meeting a sum of 0.
    const bool isAlone = !(others > 0) || weight == 1;
    // With weights 0.5, 0.3, 0.2 and 0.8 for the first, the others are scaled by 0.2 / 0.5 to 0.12
    // and 0.08, so the total stays 1.
    for (float& other : weights) other = isAlone ? 0 : other * ((1 - weight) / others);
    if (current >= 0 && current < int(weights.size())) weights[current] = isAlone ? 1 : weight;
}
