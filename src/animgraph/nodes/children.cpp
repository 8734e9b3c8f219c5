#include "animgraph/nodes/children.h"

#include "animgraph/cycles.h"

CRootMotion CMotionBlend::GetMeanOfFullLength() const {
    CRootMotion mean = m_Sum;
    const Vector position = VectorNormalized(mean.m_deltaTransform.Position()) * m_flLength;
    mean.m_deltaTransform = {position, mean.m_deltaTransform.yaw};
    return mean;
}

void BlendFeet(CFootMotionArray& feet, const CFootMotionArray& others, float weight, FootBlend blend) {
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

float GetBlendProgress(const CAnimUpdateContext& context, float startTime, float duration) {
    const float elapsed = std::max(context.GetTime() - startTime, 0.0f);
    return AdvanceCycle(0, elapsed, context.GetTimeScale(), duration, false).cycle;
}
