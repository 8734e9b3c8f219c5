/*
 * Poses one animation at a cycle read from a value and derives events, tags, root motion and foot
 * motion from how far that cycle moved. PreUpdate or Reset stores the previous and the current
 * cycle, and the later calls work on the step between the two. Clients that don't evaluate logic
 * take both cycles from the network but work out the rates themselves.
 */
#include "animgraph/nodes/cyclecontrolclip.h"

#include "animgraph/cycles.h"
#include "animgraph/movement/sequencemotion.h"
#include "animgraph/poses/sampling.h"
#include "modeldata/model.h"

#include <cmath>

CLASS(CycleClipInstanceData, void, .name = "CycleControlClipNode")
REFLECTED_CLASS(CCycleControlClipUpdateNode, CLeafUpdateNode,
                .bases = BASES(CCycleControlClipUpdateNode, CAnimUpdateNodeBase,
                               IAnimVarBindingAdditionalContextLabelHelper))

void CCycleControlClipUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CLeafUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<CycleClipInstanceData>();
    // Without an animation, or with one of a millisecond or less, the cycles aren't worth sending.
    const bool isStill = m_hSequence == -1 || std::abs(m_duration) <= 0.001f;
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate || isStill) return;
    builder.AddNetVar(m_data, &CycleClipInstanceData::m_flCycle, "Sequence:m_flCycle");
    builder.AddNetVar(m_data, &CycleClipInstanceData::m_flPrevCycle, "Sequence:m_flPrevCycle");
}

float CCycleControlClipUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    return WrapCycle(context.GetFloatValue(m_valueSource, m_paramIndex));
}

void CCycleControlClipUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    CycleClipInstanceData& data = context.Get(m_data);
    if (ShouldEvaluateLogic(context)) {
        // The old cycle has to be kept before the new one replaces it, or the step would be empty.
        context.Set(data.m_flPrevCycle, data.m_flCycle);
        context.Set(data.m_flCycle, GetCycle(context));
    }
    // An update without time keeps both rates and avoids a division by zero. Going from 0.2 to 0.3
    // in 0.05 seconds gives 2 cycles a second.
    if (const float elapsed = context.GetDeltaTime(); elapsed > 0) {
        data.m_flPrevRate = data.m_flRate;
        data.m_flRate = data.GetStep().GetLength() / elapsed;
    }
    context.FireSequenceEvents(m_hSequence, data.GetStep(), false);
    context.ApplyTagSpans(m_tags, data.GetStep(), false);
}

void CCycleControlClipUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    CLeafUpdateNode::Reset(context, startCycle);
    CycleClipInstanceData& data = context.Get(m_data);
    data.m_flRate = data.m_flPrevRate = 0;
    if (!ShouldEvaluateLogic(context)) return;
    context.Set(data.m_flCycle, GetCycle(context));
    // Copied after the new cycle is set, so that the jump to it makes no step with events or
    // motion.
    context.Set(data.m_flPrevCycle, data.m_flCycle);
}

void CCycleControlClipUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    const CycleClipInstanceData& data = context.Get(m_data);
    SetPoseHandle(context, RecordSequence(context, *this, m_hSequence, data.GetStep()));
}

// --- Motion ---------------------------------------------------------------------------------------------

const ISequence* CCycleControlClipUpdateNode::GetSequence(const CAnimUpdateContext& context) const {
    const CModel* model = context.GetModel();
    return model && model->IsValidSequence(m_hSequence) ? &model->GetSequence(m_hSequence) : nullptr;
}

PositionAndYaw_t CCycleControlClipUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    const ISequence* sequence = GetSequence(context);
    return sequence ? sequence->GetMovement(0, 1) : PositionAndYaw_t();
}

PositionAndYaw_t CCycleControlClipUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float) const {
    const ISequence* sequence = GetSequence(context);
    return sequence ? sequence->GetMovement(context.Get(m_data).m_flCycle, 1) : PositionAndYaw_t();
}

float CycleClipInstanceData::GetSteadyRate() const {
    // Zero after a stop, a turn or a reset, until two updates in a row move the same way. Of two
    // such rates the slower counts: 0.5 followed by 20 gives 0.5.
    if (m_flRate * m_flPrevRate <= 0) return 0;
    return std::abs(m_flRate) < std::abs(m_flPrevRate) ? m_flRate : m_flPrevRate;
}

CRootMotion CCycleControlClipUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    const ISequence* sequence = GetSequence(context);
    if (!sequence) return {};
    const CycleClipInstanceData& data = context.Get(m_data);
    // Cycles a second times the seconds of a cycle is the playback speed: 0.5 with 2 seconds gives
    // 1.
    return GetSequenceRootMotion(*sequence, data.GetStep(), data.GetSteadyRate() * sequence->GetDuration());
}

void CCycleControlClipUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                                CFootMotionArray& feet) const {
    const ISequence* sequence = GetSequence(context);
    const CycleClipInstanceData& data = context.Get(m_data);
    // If the model lacks a sequence whose number isn't -1, the feet stay as the caller passed
    // them.
    if (sequence)
        SampleFeet(*sequence, feet, root, data.GetStep(), m_duration, false);
    else if (m_hSequence == -1)
        feet = CFootMotionArray(feet.Count());
}

CUtlString CCycleControlClipUpdateNode::GetAdditionalContextLabel(const CAnimUpdateContext& context) const {
    return GetSequenceLabel(context, m_hSequence);
}
