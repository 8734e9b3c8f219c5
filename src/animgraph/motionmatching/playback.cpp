// What a motion matching node answers about the motion that it plays.

#include "animgraph/cycles.h"
#include "animgraph/motionmatching/matchingnode.h"
#include "animgraph/poses/additive.h"
#include "animgraph/updatecontext.h"
#include "mathlib/angles.h"

#include <algorithm>

MotionGraphSampleContext CMotionMatchingUpdateNode::GetSample(CAnimUpdateContext& context,
                                                              const MotionSelection& selection,
                                                              const MotionClip& clip) const {
    // The clip must have been checked before, since its graph and configuration are dereferenced
    // here.
    return {context.GetModel(), *clip.m_pGraph, *clip.m_pConfig, selection.GetStep(clip)};
}

float CMotionMatchingUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    const MotionSelection& selection = GetData(context).m_currentSelection;
    return selection.GetCycle(GetClip(selection));
}

float CMotionMatchingUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    return GetClip(GetData(context).m_currentSelection).GetDuration();
}

// --- Pose -----------------------------------------------------------------------------------------------

void CMotionMatchingUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    // The early return below then leaves an empty pose instead of that of the last update.
    SetPoseHandle(context, {});
    const MotionMatchingInstanceData& data = GetData(context);
    struct Part {
        CPoseHandle pose;
        float progress = 1;
    };
    // Pairs the pose of a selection with how far its blend has come. Without a clip the part has
    // an empty pose and a progress of 1.
    auto record = [&](const MotionSelection& selection) {
        const MotionClip clip = GetClip(selection);
        if (!clip) return Part();
        return Part{clip.m_pGraph->RecordPoseOperations(GetSample(context, selection, clip), context.GetPoseRecipe()),
                    selection.m_blend.GetShareOf(m_flBlendTime)};
    };
    if (!GetClip(data.m_currentSelection)) return;
    const Part current = record(data.m_currentSelection);
    // The old motion is recorded just while the switch is unseen. In later updates the operation
    // gets an empty previous pose, and has m_boneOffsets to work with.
    const Part previous = data.m_bIsSwitchUnseen ? record(data.m_previousSelection) : Part();
    // Without a motion before it there is nothing to blend from, so the current one counts as
    // fully blended in.
    const bool isBlended = bool(GetClip(data.m_previousSelection));
    SetPoseHandle(context,
                  context.AddPoseOperation<CDifferenceBlendPoseOperation>(
                      *this,
                      current.pose,
                      previous.pose,
                      m_boneOffsets,
                      PartOf(m_data, &MotionMatchingInstanceData::m_bIsSwitchUnseen),
                      isBlended ? current.progress : 1,
                      previous.progress));
}

// --- Root motion ----------------------------------------------------------------------------------------

PositionAndYaw_t CMotionMatchingUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    const MotionClip clip = GetClip(GetData(context).m_currentSelection);
    if (!clip) return {};
    // The step from 0 to 1 covers the whole motion, wherever the character is in it. Neither
    // corrections nor the distance scale are applied.
    return clip.m_pGraph->GetMovement({context.GetModel(), *clip.m_pGraph, *clip.m_pConfig, {0, 1}}).m_deltaTransform;
}

static PositionAndYaw_t WithPosition(const PositionAndYaw_t& motion, const Vector& position) {
    return {position, motion.yaw};
}

PositionAndYaw_t CMotionMatchingUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    const MotionSelection& selection = GetData(context).m_currentSelection;
    const MotionClip clip = GetClip(selection);
    if (!clip) return {};
    // A negative cycle stands for the current one.
    const float from = fromCycle < 0 ? GetCycle(context) : fromCycle;
    const PositionAndYaw_t motion =
        clip.m_pGraph->GetMovement({context.GetModel(), *clip.m_pGraph, *clip.m_pConfig, {from, 1}}).m_deltaTransform;
    Vector way = motion.Position();
    // What is left of the velocity correction also moves the character before the end: the way it
    // still adds from the elapsed blend seconds until the blend is over.
    const Vector correction =
        GetStoppingDisplacement(selection.m_blend.m_flSeconds, m_flBlendTime, selection.m_vecVelocityCorrection);
    // The correction is a velocity in the world, whereas the way is in the frame where the update
    // started.
    way += RotateIntoFrame(context.GetSettings().m_startingLocalToWorld.orientation, correction);
    return WithPosition(motion, selection.ScaleDistance(way));
}

CRootMotion CMotionMatchingUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    // Written to, not just read: Consume below uses up the rotation correction, so this belongs
    // once in an update.
    MotionMatchingInstanceData& data = Data(context);
    MotionSelection& selection = data.m_currentSelection;
    const MotionClip clip = GetClip(selection);
    if (!clip) return {};
    const float speed = selection.m_playing.m_flSpeed, step = context.GetDeltaTime();
    CRootMotion motion = clip.m_pGraph->GetMovement(GetSample(context, selection, clip));
    // The graph gives the velocity at normal speed. The way needs no such factor, as it covers the
    // cycles that were really passed.
    motion.m_vVelocityMS *= speed;

    Vector way = motion.m_deltaTransform.Position();
    // Measured before the velocity correction and the distance scale, so the rotation is spread
    // over the way of the motion itself.
    const float length = way.Length();
    const float yaw = selection.m_correction.Apply(motion.m_deltaTransform.yaw, length, step);
    // After Apply, which needs the correction as it was before this step.
    selection.m_correction.Consume(length, step);

    // The velocity correction fades out evenly with the progress: at speed 1 and a progress of
    // 0.25, three quarters of it still count.
    if (const float progress = selection.m_blend.GetShareOf(m_flBlendTime); progress < 1) {
        const Vector velocity = selection.m_vecVelocityCorrection * (speed * (1 - progress));
        way += RotateIntoFrame(context.GetSettings().m_startingLocalToWorld.orientation, velocity * step);
        // The velocity is in model space, so it is turned by the character's own transform and not
        // by the one at the start of the update, as the way is.
        motion.m_vVelocityMS += RotateIntoFrame(data.m_transform.orientation, velocity);
    }
    motion.m_deltaTransform = {selection.ScaleDistance(way), yaw};
    return motion;
}

// --- Feet -----------------------------------------------------------------------------------------------

void CMotionMatchingUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                              CFootMotionArray& feet) const {
    const MotionMatchingInstanceData& data = GetData(context);
    const MotionSelection& selection = data.m_currentSelection;
    const MotionClip clip = GetClip(selection);
    if (!clip) return;
    clip.m_pGraph->GetFootMotion(GetSample(context, selection, clip), root, feet);

    const float speed = selection.m_playing.m_flSpeed, elapsed = selection.m_blend.m_flSeconds;
    const bool isBlended = bool(GetClip(data.m_previousSelection));
    for (CFootMotionState& foot : feet.Feet()) {
        // Scaled before the time left is asked for, so that this is in seconds as they pass for
        // the character.
        foot.m_flStrideRate *= speed;
        const float timeLeft = foot.GetTimeToStrideEnd();
        Vector way = foot.m_toNextStance.Position();
        // Adds the way that the fading velocity makes until the foot lands. Blend seconds run at
        // the playback speed, hence the factor, and the blend's end is the limit: with 0.1
        // elapsed, 0.2 left, speed 1 and a blend of 0.25, it counts from 0.1 to 0.25. The result
        // is turned into the frame of the root.
        if (isBlended && elapsed < m_flBlendTime)
            way += VectorYawRotate(GetStoppingDisplacementOver(elapsed,
                                                               std::min(elapsed + timeLeft * speed, m_flBlendTime),
                                                               m_flBlendTime,
                                                               selection.m_vecVelocityCorrection),
                                   -root.yaw);
        if (isBlended && selection.m_blend.HasJustStarted(context)) foot.m_bFlag = true;
        // Looks ahead to the landing without consuming the correction, which GetMovementInfo does
        // as the character moves.
        const float yaw = selection.m_correction.Apply(foot.m_toNextStance.yaw, way.Length(), timeLeft);
        foot.m_toNextStance = {selection.ScaleDistance(way), yaw};
    }
}
