/*
 * Turns the character on the spot to a world heading over a set duration. A reset records the
 * headings and picks the duration along with either a clip or an order of feet. PreUpdate then
 * advances the time and lets the target follow its parameter for the first part of the turn. The
 * questions of the parent, the pose and the feet are all answered from that one record, by the
 * previous and the current cycle, so they need PreUpdate to have run before them in the same
 * update.
 */
#include "animgraph/nodes/footadjustment.h"

#include "animgraph/cycles.h"
#include "animgraph/headings.h"
#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/children.h"
#include "animgraph/poses/additive.h"
#include "animgraph/poses/sampling.h"
#include "mathlib/splines.h"
#include "modeldata/model.h"

CLASS(FootAdjustmentInstanceData, void, .name = "FootAdjustmentNode")
UPDATE_NODE_CLASS(CFootAdjustmentUpdateNode, CUnaryUpdateNode)

void CFootAdjustmentUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<FootAdjustmentInstanceData>();
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate) return;
    using Data = FootAdjustmentInstanceData;
    builder.AddNetVar(m_data, &Data::m_flTargetHeadingWS, "FootAdjust:m_flTargetHeadingWS");
    // The moment the turn began is sent, not the seconds that have passed, so the value changes
    // with a new turn and not with each update.
    builder.AddNetVar(PartOf(m_data, &Data::m_turn), &CAnimProgress::m_flZeroTime, "FootAdjust:m_flStartTime");
    builder.AddNetVar(m_data, &Data::m_flDuration, "FootAdjust:m_flDuration");
    builder.AddNetVar(m_data, &Data::m_nClipIndex, "FootAdjust:m_nClipIndex");
    builder.AddNetVar(m_data, &Data::m_bReverseOrder, "FootAdjust:m_bReverseOrder");
}

void CFootAdjustmentUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    context.Get(m_data).m_turn.Resume(context);
}

// This is the heading before the turn of the current update is applied. GetTurn depends on that,
// because it measures what is left from here and then takes this update's share of it.
static float GetHeading(const CAnimUpdateContext& context) {
    return TransformToPositionYaw(context.GetSettings().m_startingLocalToWorld).yaw;
}

// --- The turn -------------------------------------------------------------------------------------------

float CFootAdjustmentUpdateNode::GetTargetHeading(CAnimUpdateContext& context) const {
    // The parameter is relative to where the character faces now, so the sum turns it into a world
    // heading: facing 170 with a parameter of 30 gives 200, which is the same heading as -160.
    return WrapHeading(GetHeading(context) + context.GetParameterValue(m_facingTarget).Get<float>());
}

void CFootAdjustmentUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    CAnimUpdateNodeBase::Reset(context, startCycle);
    if (m_pChildNode && m_bResetChild) m_pChildNode->Reset(context, startCycle);
    // Comes last, and reads the heading and the parameter at once, so the turn begins from how the
    // character stands at the reset.
    Start(context);
}

void CFootAdjustmentUpdateNode::Start(CAnimUpdateContext& context) const {
    FootAdjustmentInstanceData& data = context.Get(m_data);
    data.m_flStartHeadingWS = GetHeading(context);
    data.m_turn.Start(context);
    context.Set(data.m_flTargetHeadingWS, GetTargetHeading(context));
    // ChooseClip writes the index only when it finds a candidate. Without this line, a turn that
    // finds none would go on with the clip of the turn before.
    context.Set(data.m_nClipIndex, -1);
    // The signed shorter way round: from 170 to -160 it is 30, not -330. The sign later decides
    // the order of the feet or favours clips that turn to the same side.
    const float turn = AngleDiff(data.m_flTargetHeadingWS, data.m_flStartHeadingWS);
    if (m_bAnimationDriven) {
        ChooseClip(context, turn);
        return;
    }
    // The duration grows with the angle up to half a turn. With times of 0.2 and 0.6 seconds, a
    // turn of 90 degrees has a share of 0.5 and takes 0.4 seconds.
    const float share = std::min(std::abs(turn) / 180, 1.0f);
    context.Set(data.m_flDuration, m_flTurnTimeMin + (m_flTurnTimeMax - m_flTurnTimeMin) * share);
    context.Set(data.m_bReverseOrder, turn < 0);
    // Steps made here have no strike times to go by, so the target may move during the first half
    // and then stands.
    data.m_flTrackingEndCycle = 0.5f;
}

// When the first foot has done its last step.
static float GetLastStrike(const ISequence& sequence) {
    // The end of the clip remains the answer when no foot makes a step.
    float first = 1;
    for (const CFootMotion& foot : sequence.GetFootMotions())
        for (int i = foot.m_strides.Count(); i-- > 0;) {
            // The strides are searched from the last one back, and the search stops at the first
            // that has a lift, so a foot contributes at most one strike. If one foot comes down
            // for the last time at 0.6 and the other at 0.9, the result is 0.6: from then on a
            // foot stands for good, and a new target would turn it on the ground.
            const CFootCycleDefinition& stride = foot.m_strides[i].m_definition;
            if (stride.m_footLiftCycle.m_flCycle == -1) continue; // no step
            first = std::min(first, StrideFractionToCycle(foot.m_strides, i, stride.m_footStrikeCycle.m_flCycle));
            break;
        }
    return first;
}

// Takes the clip whose whole yaw is nearest to the wanted turn, sign included. For a turn of 80
// and clips of 45, 90 and -90 degrees, the distances are 35, 10 and 170, so the second wins.
// GetTurn later makes up for the 10 degrees.
void CFootAdjustmentUpdateNode::ChooseClip(CAnimUpdateContext& context, float turn) const {
    FootAdjustmentInstanceData& data = context.Get(m_data);
    const CModel* model = context.GetModel();
    float closest = FLT_MAX;
    for (int i = 0; model && i < m_clips.Count(); ++i) {
        const ISequence& clip = model->GetSequence(m_clips[i]);
        const float distance = std::abs(clip.GetMovement(0, 1).yaw - turn);
        // Of two clips that are equally near, the earlier one in the list stays.
        if (distance >= closest) continue;
        closest = distance;
        context.Set(data.m_nClipIndex, i);
        context.Set(data.m_flDuration, clip.GetDuration());
    }
    const ISequence* clip = GetClip(context);
    data.m_flTrackingEndCycle = clip ? GetLastStrike(*clip) : 1;
}

// The index may be -1 or come from the network, and the model may be absent, so both are checked
// on each call. Callers must expect null.
const ISequence* CFootAdjustmentUpdateNode::GetClip(CAnimUpdateContext& context) const {
    const int clip = context.Get(m_data).m_nClipIndex;
    const CModel* model = context.GetModel();
    return model && m_clips.IsValidIndex(clip) ? &model->GetSequence(m_clips[clip]) : nullptr;
}

void CFootAdjustmentUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    FootAdjustmentInstanceData& data = context.Get(m_data);
    // The time has to advance first, because GetCycle in the next condition reads it.
    data.m_turn.Update(context, ShouldEvaluateLogic(context), context.GetTimeScale());
    // Only the side that decides follows the parameter; others get the heading as a net var. The
    // duration isn't adapted to a moved target, so the turn gets faster or slower instead.
    if (m_facingTarget.IsValid() && ShouldEvaluateLogic(context) && GetCycle(context) < data.m_flTrackingEndCycle)
        context.Set(data.m_flTargetHeadingWS, GetTargetHeading(context));
}

// A share of what is left, so that the character arrives in time even when the target has moved.
float CFootAdjustmentUpdateNode::GetTurn(CAnimUpdateContext& context) const {
    const FootAdjustmentInstanceData& data = context.Get(m_data);
    const float from = GetPreviousCycle(context), to = GetCycle(context);
    // A turn that had ended before this update adds nothing more. This also keeps 1 - from above
    // zero for the divisions below.
    if (from >= 1 || data.m_flDuration <= 0) return 0;
    const float left = AngleDiff(data.m_flTargetHeadingWS, GetHeading(context));
    if (!m_bAnimationDriven) {
        // Gain eases the turn in and out. If the eased progress goes from 0.5 to 0.6 with 40
        // degrees left, this update turns by 40 * 0.1 / 0.5 = 8. At a cycle of 1 the whole rest is
        // returned. The check of done covers easing that reaches 1 early.
        const float done = Gain(from, 0.8f);
        return done < 1 ? left * (Gain(to, 0.8f) - done) / (1 - done) : left;
    }
    const ISequence* clip = GetClip(context);
    if (!clip) return 0;
    // The clip sets the rhythm, and the angle left sets the amount. If the clip still has 60
    // degrees to go and does 15 of them now, while 40 are left to the target, the result is 40 *
    // 15 / 60 = 10. A clip with no yaw left can't be divided by, so the rest is spread evenly over
    // the time.
    const float leftOfClip = clip->GetMovement(from, 1).yaw;
    return left * (leftOfClip == 0 ? (to - from) / (1 - from) : clip->GetMovement(from, to).yaw / leftOfClip);
}

// --- Questions of the parent ----------------------------------------------------------------------------

float CFootAdjustmentUpdateNode::GetPreviousCycle(CAnimUpdateContext& context) const {
    const FootAdjustmentInstanceData& data = context.Get(m_data);
    return data.m_turn.GetPreviousShareOf(data.m_flDuration);
}
float CFootAdjustmentUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    const FootAdjustmentInstanceData& data = context.Get(m_data);
    return data.m_turn.GetShareOf(data.m_flDuration);
}
float CFootAdjustmentUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    return context.Get(m_data).m_flDuration;
}
bool CFootAdjustmentUpdateNode::IsFinished(CAnimUpdateContext& context) const { return GetTimeRemaining(context) <= 0; }
float CFootAdjustmentUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    const FootAdjustmentInstanceData& data = context.Get(m_data);
    // Not clamped here, which is why IsFinished accepts values below zero as well.
    return data.m_flDuration - data.m_turn.m_flSeconds;
}
PositionAndYaw_t CFootAdjustmentUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    const FootAdjustmentInstanceData& data = context.Get(m_data);
    // Measured from the heading at the start, so its size stays the same while the character
    // turns. MakeSteps needs that for a steady step height.
    return {0, 0, 0, AngleDiff(data.m_flTargetHeadingWS, data.m_flStartHeadingWS)};
}
PositionAndYaw_t CFootAdjustmentUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float) const {
    return {0, 0, 0, AngleDiff(context.Get(m_data).m_flTargetHeadingWS, GetHeading(context))};
}
CRootMotion CFootAdjustmentUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    // There is yaw and no translation, and the child isn't asked for its movement.
    return {{0, 0, 0, GetTurn(context)}, {}};
}

// --- Pose and feet --------------------------------------------------------------------------------------

void CFootAdjustmentUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    CUnaryUpdateNode::UpdatePose(context);
    // The steps need no pose of their own, and a clip can't be added without a base pose to take
    // the difference from.
    if (!m_bAnimationDriven || !GetClip(context) || !m_hBasePoseCacheHandle.IsValid()) return;
    const CPoseHandle clip = RecordSequence(
        context, *this, m_clips[context.Get(m_data).m_nClipIndex], {GetPreviousCycle(context), GetCycle(context)});
    // Only what the clip changes against the base pose is added, so the child's own animation goes
    // on underneath.
    const CPoseHandle difference = context.AddPoseOperation<CSubtractPoseOperation>(
        *this, clip, m_hBasePoseCacheHandle, AdditiveMode::WholeTransforms);
    SetPoseHandle(context,
                  context.AddPoseOperation<CAddPoseOperation>(
                      *this, GetPoseOf(m_pChildNode, context), difference, AdditiveMode::WholeTransforms));
}

// One foot after the other lifts, and comes down in the new direction.
void CFootAdjustmentUpdateNode::MakeSteps(CAnimUpdateContext& context, CFootMotionArray& feet) const {
    const float cycle = GetCycle(context), duration = GetDuration(context);
    // The stride rate below divides by the duration.
    if (duration <= 0) return;
    const float turn = std::abs(GetFullCycleMotion(context).yaw);
    // Small turns lift the feet less: with a height of 8 that is reached at 90 degrees, a turn of
    // 45 lifts them by 4. An angle of 0 gives the full height to any turn.
    const float height =
        m_flStepHeightMax * (m_flStepHeightMaxAngle == 0 ? 1 : std::clamp(turn / m_flStepHeightMaxAngle, 0.0f, 1.0f));
    const int count = feet.Count();
    for (int i = 0; i < count; ++i) {
        CFootMotionState& foot = feet[context.Get(m_data).m_bReverseOrder ? count - 1 - i : i];
        // The feet share the cycle equally and step in sequence. With two feet at a cycle of 0.75,
        // the first has finished (1.5 is clamped to 1) and the second is halfway, at 0.5.
        const float step = std::clamp(cycle * float(count) - float(i), 0.0f, 1.0f);
        // The curve is 0 at both ends and flat on top: a quarter into the step the foot is already
        // at 0.94 of the height, and halfway at all of it.
        const float lift = height * (1 - std::pow(2 * step - 1, 4.0f));
        foot.m_toNextStance = GetMotionToCycleEnd(context, cycle);
        foot.m_trajectory.m_vOffset = {0, 0, lift};
        foot.m_trajectory.m_flProgression = Gain(step, 0.75f);
        foot.m_nextTrajectory = foot.m_trajectory; // that of the child stands
        foot.m_flStrideRate = 1 / duration;
        foot.m_flStrideProgress = cycle;
        // A foot that waits or has finished has no lift and so counts as standing, as do all feet
        // when the height is 0.
        foot.m_nPhase = std::abs(lift) > 0.001f ? FootPhase::Off : FootPhase::Stance;
    }
}

void CFootAdjustmentUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                              CFootMotionArray& feet) const {
    if (!m_bAnimationDriven) {
        if (!m_pChildNode) return;
        // The child must fill in the feet first, since MakeSteps replaces only part of each state
        // and keeps the rest.
        CUnaryUpdateNode::GetFootMotion(context, root, feet);
        MakeSteps(context, feet);
        return;
    }
    const ISequence* clip = GetClip(context);
    // Feet are matched by index, so a clip with another number of them can't be used, and the
    // array stays as it came.
    if (!clip || int(clip->GetFootMotions().size()) != feet.Count()) return;
    SampleFeet(*clip, feet, root, {GetPreviousCycle(context), GetCycle(context)}, GetDuration(context), false);
    // The clip turns only about as far as needed. The next stance is therefore taken from the real
    // target, or the feet would land in the clip's direction. The -1 has no effect, as that
    // argument goes unused.
    for (int i = 0; i < feet.Count(); ++i)
        if (!clip->GetFootMotions()[i].m_bAdditive) feet[i].m_toNextStance = GetMotionToCycleEnd(context, -1);
}
