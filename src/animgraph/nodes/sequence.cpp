/*
 * Moves a cycle through an animation and derives the rest from it: events, tags, parameters, pose,
 * root motion and feet. PreUpdate advances the cycle and has to come first, since the pose, the
 * motion and the feet use the step that it made. The stored cycle is a place in the animation and
 * falls when the speed is negative, while GetCycle, Reset and the remaining time count in the
 * direction of play.
 */
#include "animgraph/nodes/sequence.h"

#include "animgraph/cycles.h"
#include "animgraph/movement/sequencemotion.h"
#include "animgraph/poses/sampling.h"
#include "modeldata/model.h"

REFLECTED_CLASS(CSequenceUpdateNode, CLeafUpdateNode,
                .bases = BASES(CSequenceUpdateNode, CAnimUpdateNodeBase, IAnimVarBindingAdditionalContextLabelHelper))
CLASS(ISequenceAnimNodeInstance, void)
REFLECTED_CLASS(CSequenceAnimNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CSequenceAnimNodeInstance, CAnimNodeInstanceBase, ISequenceAnimNodeInstance))

const ISequence* FindSequence(const CAnimUpdateContext& context, int sequence) {
    const CModel* model = context.GetModel();
    return model && model->IsValidSequence(sequence) ? &model->GetSequence(sequence) : nullptr;
}

CNetworkedCycle& CSequenceUpdateNode::Cycle(CAnimUpdateContext& context) const { return context.Get(m_cycle); }

void CSequenceUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CLeafUpdateNode::AllocateInstanceData(builder);
    m_cycle = builder.Add<CNetworkedCycle>();
    builder.Get(m_cycle).m_bLooping = m_bLoop;
    if (m_playbackSpeed < 0) builder.Get(m_cycle).SetCycles(1, 1); // it begins at the end
    // No variables are added for a cycle that the client simulates, or for an animation of almost
    // no length.
    if (m_networkMode != AnimNodeNetworkMode::ClientSimulate && std::abs(m_duration) > 0.001f)
        CNetworkedCycle::AddNetVars(builder, m_cycle, m_name);
}

void CSequenceUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const { Cycle(context).Resume(context); }

const AnimNodeInstanceKind& CSequenceUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CSequenceAnimNodeInstance>;
}

// --- Playing --------------------------------------------------------------------------------------------

void CSequenceUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    CNetworkedCycle& data = Cycle(context);
    // The sign of the speed is kept, so that backward play makes the cycle fall.
    const float rate = context.GetTimeScale() * m_playbackSpeed;
    data.Update(context, CalcCycleRate(rate, m_duration), ShouldEvaluateLogic(context));
    // Taken after the update; before it, events and tags would get the previous step again.
    const CycleStep step = data.GetStep();
    context.FireSequenceEvents(m_hSequence, step, m_bLoop);
    context.ApplyTagSpans(m_tags, step, m_bLoop);
    // Unlike the events and tag spans above, parameters are left alone where logic isn't
    // evaluated.
    if (ShouldEvaluateLogic(context)) m_paramSpans.Update(context, step);
}

void CSequenceUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context, RecordSequence(context, *this, m_hSequence, Cycle(context).GetStep()));
}

void CSequenceUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (!BeginReset(context)) return;
    // Backwards, a start of 0.25 is stored as 0.75. Both cycles are set to it, so that no step is
    // left from the old place to the new one.
    const float cycle = m_playbackSpeed < 0 ? 1 - startCycle : startCycle;
    Cycle(context).Reset(context, cycle, cycle);
}

float CSequenceUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    const float cycle = Cycle(context).GetCycle();
    return m_playbackSpeed < 0 ? 1 - cycle : cycle;
}
float CSequenceUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    const float speed = GetPlaybackSpeed(context);
    // 2 seconds at speed -0.5 last 4 seconds. Speed 0 never reaches the end, and would divide by
    // 0.
    return speed == 0 ? FLT_MAX : m_duration / std::abs(speed);
}
// Backwards, this is when the stored cycle has come down to 0.
bool CSequenceUpdateNode::IsFinished(CAnimUpdateContext& context) const { return !m_bLoop && GetCycle(context) >= 1; }
float CSequenceUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    // A duration of 4 seconds at cycle 0.25 leaves 3 seconds.
    return m_bLoop ? FLT_MAX : GetDuration(context) * (1 - GetCycle(context));
}

// --- Motion ---------------------------------------------------------------------------------------------

PositionAndYaw_t CSequenceUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    const ISequence* sequence = FindSequence(context, m_hSequence);
    return sequence ? sequence->GetMovement(0, 1) : PositionAndYaw_t();
}

PositionAndYaw_t CSequenceUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    const ISequence* sequence = FindSequence(context, m_hSequence);
    const float from = fromCycle == -1 ? GetCycle(context) : fromCycle;
    if (!sequence) return {};
    // Backwards from 0.25, what is left of the animation runs from 0.75 down to 0.
    return m_playbackSpeed < 0 ? sequence->GetMovement(1 - from, 0) : sequence->GetMovement(from, 1);
}

CRootMotion CSequenceUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    const ISequence* sequence = FindSequence(context, m_hSequence);
    if (!sequence) return {};
    const CNetworkedCycle& cycle = Cycle(context);
    // Cycles a second times the animation's own length in seconds gives its speed: 0.5 times 2 is
    // 1, its normal pace.
    return GetSequenceRootMotion(*sequence, cycle.GetStep(), cycle.m_flCyclesPerSecond * sequence->GetDuration());
}

void CSequenceUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                        CFootMotionArray& feet) const {
    // With no animation set (-1), the feet are replaced by a new array of the same size. A number
    // that the model lacks leaves them as they came.
    if (const ISequence* sequence = FindSequence(context, m_hSequence))
        SampleFeet(*sequence, feet, root, Cycle(context).GetStep(), GetDuration(context), m_bLoop);
    else if (m_hSequence == -1)
        feet = CFootMotionArray(feet.Count());
}

CUtlString CSequenceUpdateNode::GetAdditionalContextLabel(const CAnimUpdateContext& context) const {
    return GetSequenceLabel(context, m_hSequence);
}
