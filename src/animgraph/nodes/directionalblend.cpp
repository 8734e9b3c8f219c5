/*
 * Plays eight directional animations on one shared cycle and shows the two nearest to a damped
 * heading. PreUpdate turns the heading into two slots and weights and moves the cycle; the pose,
 * root motion and foot motion then use that stored pair. A reset raises a networked counter, whose
 * arrival makes a client set its cycle and heading anew. At a negative speed the stored cycle runs
 * from 1 to 0, while the parent is still told one that rises from 0 to 1.
 */
#include "animgraph/nodes/directionalblend.h"

#include "animgraph/headings.h"
#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/children.h"
#include "animgraph/poses/blend.h"
#include "animgraph/poses/sampling.h"
#include "modeldata/model.h"

CLASS(HeadingPair_t, void)
CLASS(DirectionalBlendInstanceData, void, .name = "DirectionalBlendNode")
UPDATE_NODE_CLASS(CDirectionalBlendUpdateNode, CLeafUpdateNode)

void CDirectionalBlendUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CLeafUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<DirectionalBlendInstanceData>();
    // The record gets the duration before anything is played, already adjusted for the playback
    // speed.
    builder.Get(m_data).m_cycle.m_flDuration = GetCycleDuration();
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate) return;
    using Data = DirectionalBlendInstanceData;
    builder.AddNetVar(m_data, &Data::m_resetCycleValue, "DirBlend:m_resetCycleValue");
    builder.AddNetVar(
        m_data, &Data::m_resetCount, "DirBlend:m_resetCount", [this](CAnimUpdateContext& context, float count) {
            Data& data = context.Get(m_data);
            context.Set(data.m_resetCount, count);
            // Relies on m_resetCycleValue holding the cycle of this same reset; it is registered
            // ahead of the counter. Setting both cycles leaves no step between the old place and
            // the new one.
            data.m_cycle.m_flCycle = data.m_cycle.m_flPrevCycle = data.m_resetCycleValue;
            data.m_dampedValue = ReadHeading(context);
            // With a locked blend, PreUpdate leaves the pair alone after the node's first update,
            // so it has to be worked out here.
            if (m_bLockBlendOnReset) UpdateBlend(context);
        });
    const auto cycle = PartOf(m_data, &Data::m_cycle);
    builder.AddNetVar(cycle, &CBlendCycle::m_flPlaybackRate, "DirBlend:m_flPlaybackRate");
    builder.AddNetVar(cycle, &CBlendCycle::m_flCycleZeroTime, "DirBlend:m_flCycleZeroTime");
}

// --- The heading ----------------------------------------------------------------------------------------

HeadingPair_t GetHeadingPair(float heading) {
    // The clamp below would let a NaN through, and its conversion to int would be undefined.
    if (std::isnan(heading)) heading = 0;
    const float place = std::clamp((heading + 180) / 45, 0.0f, 8.0f);
    // A heading of 30 is place 4.67, which gives slots 4 and 5 with weights 0.33 and 0.67. A
    // heading of 0 is place 4 exactly and gives slots 3 and 4 with weights 0 and 1. The max keeps
    // -180 from giving slot -1.
    const int before = std::max(int(std::ceil(place)) - 1, 0); // exactly at an animation, it is the second
    // At 180 the place is 8, so slots 7 and 0 get weights 0 and 1: the same animation as at -180.
    const float share = place - float(before);
    return {{before, (before + 1) % 8}, {1 - share, share}};
}

float CDirectionalBlendUpdateNode::ReadHeading(CAnimUpdateContext& context) const {
    return WrapHeading(context.GetFloatValue(m_blendValueSource, m_paramIndex));
}

void CDirectionalBlendUpdateNode::UpdateBlend(CAnimUpdateContext& context) const {
    DirectionalBlendInstanceData& data = context.Get(m_data);
    float target = ReadHeading(context);
    // From 170 to -170 the target becomes 190, so the damping covers 20 degrees and not 340. The
    // result may pass 180 and is wrapped again afterwards.
    if (std::abs(target - data.m_dampedValue) > 180) target += data.m_dampedValue >= 0 ? 360 : -360; // the shorter way
    data.m_dampedValue = WrapHeading(
        m_damping.GetDampedValue(data.m_dampedValue, target, context.GetDeltaTime(), context.GetTimeScale()));
    data.m_blend = GetHeadingPair(data.m_dampedValue);
}

// --- The update -----------------------------------------------------------------------------------------

void CDirectionalBlendUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    DirectionalBlendInstanceData& data = context.Get(m_data);
    const bool decides = ShouldEvaluateLogic(context);
    if (decides && IsNew(context)) Start(context, 0);
    // Taken over undamped, because a locked blend gets no later updates in which it could catch up
    // with the heading.
    if (m_bLockBlendOnReset && IsNew(context)) data.m_dampedValue = ReadHeading(context);
    if (!m_bLockBlendOnReset || IsNew(context)) UpdateBlend(context);
    data.m_cycle.Play(context, m_bLoop, decides && WasResetThisUpdate(context));
    // Clients that don't evaluate logic leave the rate alone; it is among the networked values.
    if (decides) data.m_cycle.SetRate(context, context.GetTimeScale() * m_playbackSpeed, GetDuration(context));
    // Both animations fire their events over the same step, whatever their weights.
    for (int slot : data.m_blend.m_Slots)
        if (m_hSequences[slot] != -1) context.FireSequenceEvents(m_hSequences[slot], data.m_cycle.m_Step, m_bLoop);
}

void CDirectionalBlendUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    const DirectionalBlendInstanceData& data = context.Get(m_data);
    CPoseBlend blend;
    for (int i = 0; i < 2; ++i)
        blend.Add(RecordSequence(context, *this, m_hSequences[data.m_blend.m_Slots[i]], data.m_cycle.m_Step),
                  data.m_blend.m_Weights[i]);
    SetPoseHandle(context, blend.Record(context, *this));
}

void CDirectionalBlendUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (!BeginReset(context)) return;
    DirectionalBlendInstanceData& data = context.Get(m_data);
    // Starting at the target leaves nothing to damp, so the blend fits the new heading at once.
    data.m_dampedValue = ReadHeading(context);
    UpdateBlend(context);
    // A count and not a flag, so that two resets to the same cycle still differ for the clients.
    context.Set(data.m_resetCount, data.m_resetCount + 1);
    Start(context, startCycle);
}

void CDirectionalBlendUpdateNode::Start(CAnimUpdateContext& context, float startCycle) const {
    DirectionalBlendInstanceData& data = context.Get(m_data);
    // From the parent's cycle to that of the animations: backwards, a start at 0.25 is place 0.75,
    // which GetCycle turns into 0.25 again.
    const float cycle = m_playbackSpeed < 0 ? 1 - startCycle : startCycle;
    context.Set(data.m_resetCycleValue, cycle);
    data.m_cycle.SetRate(context, m_playbackSpeed, GetDuration(context));
    data.m_cycle.Start(context, cycle);
}

void CDirectionalBlendUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    DirectionalBlendInstanceData& data = context.Get(m_data);
    // The pair follows from the heading, so it is worked out again from the restored value, which
    // is first brought into the range that GetHeadingPair expects.
    data.m_dampedValue = WrapHeading(data.m_dampedValue);
    data.m_blend = GetHeadingPair(data.m_dampedValue);
    data.m_cycle.Resume(context);
}

// --- Questions of the parent ----------------------------------------------------------------------------

float CDirectionalBlendUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    const float cycle = context.Get(m_data).m_cycle.m_flCycle;
    return m_playbackSpeed < 0 ? 1 - cycle : cycle;
}
float CDirectionalBlendUpdateNode::GetDuration(CAnimUpdateContext&) const { return GetCycleDuration(); }
float CDirectionalBlendUpdateNode::GetCycleDuration() const {
    // A cycle of 2 seconds takes 4 at speed -0.5. At speed 0 it has no end, and the division is
    // avoided.
    return m_playbackSpeed != 0 ? m_duration / std::abs(m_playbackSpeed) : FLT_MAX;
}
bool CDirectionalBlendUpdateNode::IsFinished(CAnimUpdateContext& context) const {
    return !m_bLoop && GetCycle(context) >= 1;
}
float CDirectionalBlendUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    // With 4 seconds a cycle and cycle 0.75, 1 second remains.
    return m_bLoop ? FLT_MAX : GetDuration(context) * (1 - GetCycle(context));
}

const ISequence* CDirectionalBlendUpdateNode::GetSequence(const CAnimUpdateContext& context, int slot) const {
    const CModel* model = context.GetModel();
    return model && m_hSequences[slot] != -1 ? &model->GetSequence(m_hSequences[slot]) : nullptr;
}

// In the direction that is wanted now.
PositionAndYaw_t CDirectionalBlendUpdateNode::GetMotionFrom(CAnimUpdateContext& context, float place) const {
    // Reads the value itself and not the damped heading, so the answer can differ from the blend
    // on screen.
    const HeadingPair_t pair = GetHeadingPair(ReadHeading(context));
    CMotionBlend blend;
    for (int i = 0; i < 2; ++i)
        if (const ISequence* sequence = GetSequence(context, pair.m_Slots[i]))
            blend.Add(sequence->GetMovement(place, m_playbackSpeed < 0 ? 0 : 1), pair.m_Weights[i]);
    return blend.GetMeanOfFullLength().m_deltaTransform;
}
PositionAndYaw_t CDirectionalBlendUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    return GetMotionFrom(context, m_playbackSpeed < 0 ? 1 : 0);
}
PositionAndYaw_t CDirectionalBlendUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    // -1 asks for the way from the current cycle.
    const float cycle = fromCycle == -1 ? GetCycle(context) : fromCycle;
    return GetMotionFrom(context, m_playbackSpeed < 0 ? 1 - cycle : cycle);
}

CRootMotion CDirectionalBlendUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    const DirectionalBlendInstanceData& data = context.Get(m_data);
    CMotionBlend blend;
    // Uses the stored pair, so the motion fits the pose of this update. Slots without an animation
    // add nothing.
    for (int i = 0; i < 2; ++i)
        if (const ISequence* sequence = GetSequence(context, data.m_blend.m_Slots[i]))
            blend.Add(
                GetSequenceRootMotion(*sequence, data.m_cycle.m_Step, data.m_cycle.GetSpeedOf(sequence->GetDuration())),
                data.m_blend.m_Weights[i]);
    return blend.GetMeanOfFullLength();
}

void CDirectionalBlendUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                                CFootMotionArray& feet) const {
    const DirectionalBlendInstanceData& data = context.Get(m_data);
    for (int i = 0; i < 2; ++i) {
        const ISequence* sequence = GetSequence(context, data.m_blend.m_Slots[i]);
        if (!sequence) continue;
        for (int foot = 0; foot < feet.Count(); ++foot) {
            const CFootMotionState sample =
                SampleFootMotion(*sequence, foot, root, data.m_cycle.m_Step, GetDuration(context), m_bLoop);
            // The first animation fills the feet, and the second is mixed in by its own weight, so
            // the order of the slots matters.
            feet[foot] = i == 0 ? sample : BlendFootMotionCyclic(data.m_blend.m_Weights[1], feet[foot], sample);
        }
    }
}
