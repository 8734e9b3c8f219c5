/*
 * Decides once per update where each foot is shown, how strongly it is held there, and how the
 * tilt, hips and root height give way to it. PostUpdate predicts the feet from the child, lets a
 * CFootStepper move each foot that is known and not in the air, and derives hip shift and root
 * height from the result. UpdatePose then hands the pose data and foot states to the pose
 * operation. A reset is only noted when it is requested, and the next PostUpdate carries it out.
 * The node stays const in all this: what changes lives in instance data, reached through the
 * context.
 */
#include "animgraph/footlock/footlocknode.h"

#include "animgraph/convars.h"
#include "animgraph/debug/debugrenderer.h"
#include "animgraph/graph.h"
#include "animgraph/nodes/directions.h"
#include "animgraph/nodes/predictedfeet.h"

ENUM_ROWS(FootLockSubVisualization, FOOT_LOCK_SUB_VISUALIZATIONS)
CLASS(TraceSettings_t, void)
CLASS(FootFixedSettings, void)
CLASS(DampedValue, void)
CLASS(FootPlacement, void)
CLASS(FootStep_t, void)
CLASS(FootLockInstanceData, void, .name = "FootLockNode")
UPDATE_NODE_CLASS(CFootLockUpdateNode, CUnaryUpdateNode)
CLASS(IFootLockAnimNodeInstance, void)
REFLECTED_CLASS(CFootLockAnimNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CFootLockAnimNodeInstance, CAnimNodeInstanceBase, IFootLockAnimNodeInstance))

void CFootLockUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_poseData = builder.Add<FootLockPoseData_t>();
    m_feet = builder.AddSavedArray<FootLockFootState_t>("m_feet", GetFootCount());
    m_steps = builder.AddSavedArray<FootStep_t>("m_steps", GetFootCount());
    m_data = builder.Add<FootLockInstanceData>();
    builder.Get(m_data).m_tiltPitch.strength = m_flTiltPlanePitchSpringStrength;
    builder.Get(m_data).m_tiltRoll.strength = m_flTiltPlaneRollSpringStrength;
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate) return;
    // A received count is stored and asks for the same reset as a local one, but leaves the child
    // alone and doesn't count up again. With ClientSimulate, the return above leaves the variable
    // unregistered.
    builder.AddNetVar(m_data,
                      &FootLockInstanceData::m_resetCount,
                      "FootLock:m_resetCount",
                      [this](CAnimUpdateContext& context, uint8_t count) {
                          context.Set(context.Get(m_data).m_resetCount, count);
                          RequestReset(context);
                      });
}

// --- Resets ---------------------------------------------------------------------------------------------

void CFootLockUpdateNode::RequestReset(CAnimUpdateContext& context) const {
    FootLockInstanceData& data = context.Get(m_data);
    data.m_bResetPending = true;
    data.m_vHipShift = {};
    FootLockPoseData_t& pose = context.Get(m_poseData);
    pose.m_bFirstUpdate = true;
    pose.m_flRootHeightOffset = 0;
}

// Counting up is what tells the other side of a reset. The count wraps from 255 to 0, which does
// no harm because nobody here compares its size.
void CFootLockUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (!BeginReset(context)) return;
    if (m_pChildNode && m_bResetChild) m_pChildNode->Reset(context, startCycle);
    FootLockInstanceData& data = context.Get(m_data);
    context.Set(data.m_resetCount, uint8_t(data.m_resetCount + 1));
    RequestReset(context);
}

// --- The update -----------------------------------------------------------------------------------------

// A lift carries who stands on it. What is faster than that is a step.
static bool IsCarried(CAnimUpdateContext& context, const CFootMotionArray& feet, float rise) {
    constexpr float kFastest = 200; // units a second
    // A single foot that walks or is in the air is enough to say no.
    for (int i = 0; i < feet.Count(); ++i)
        if (feet[i].IsValid() || feet[i].m_nPhase == FootPhase::None) return false;
    // With an update of 0.05 seconds, a rise of up to 10 units still counts as carried. Without
    // feet, nothing does.
    return feet.Count() > 0 && std::abs(rise) <= kFastest * context.GetDeltaTime();
}

// The order matters. The tilt plane comes first because the steppers scale their arcs by its
// normal, and the hip shift needs the feet they have just placed. The pending reset is cleared
// last, since feet, hips and root height all ask for it.
void CFootLockUpdateNode::PostUpdate(CAnimUpdateContext& context) const {
    FootLockInstanceData& data = context.Get(m_data);
    const PositionAndYaw_t root = GetRootAfterMovement(context, m_pChildNode.Get());
    const CFootMotionArray feet = PredictFeet(context, m_pChildNode);
    UpdateTiltPlane(context, root);
    for (int i = 0; i < GetFootCount(); ++i) {
        const FootFixedSettings& foot = m_footSettings[i];
        const bool isKnown = foot.m_nFootIndex >= 0 && foot.m_nFootIndex < feet.Count();
        const bool isInAir = isKnown && feet[foot.m_nFootIndex].m_nPhase == FootPhase::None;
        // Of the last update: in this one, other branches haven't had their say.
        const bool isReleased =
            isInAir || (foot.m_nDisableTagIndex != -1 &&
                        context.GetPreviousTagStatus(foot.m_nDisableTagIndex).m_eState != TagState::Off);
        float& weight = GetShownFoot(context, i).m_flLockWeight;
        // Has to be read before the weight grows again below. A foot that was let go completely
        // starts afresh at the animation's place instead of fading from its old lock.
        const bool returns = !isReleased && weight == 0;
        // A full change takes 0.2 seconds. A fall of 0.1 seconds takes the weight from 1 to 0.5,
        // so the foot isn't snapped when it comes back.
        const float blend = 5 * context.GetDeltaTime();
        weight = std::clamp(weight + (isReleased ? -blend : blend), 0.0f, 1.0f);
        // What it was held by belongs to another place.
        if (isInAir && (data.m_bResetPending || context.GetSettings().m_bTeleported)) weight = 0;
        // The stepper is skipped in the air, so the phase is noted here. On the next update with
        // ground contact it makes the stepper land the foot, unless that one snaps.
        if (isInAir) GetStep(context, i).m_nPhase = FootPhase::None;
        if (!isKnown || isInAir) continue;
        const bool snap = returns || context.GetSettings().m_bTeleported;
        CFootStepper(*this, context, i).Update(root, feet[foot.m_nFootIndex], snap, data.m_bResetPending);
        if (IsLeftAbove(context, i, root.z)) GetShownFoot(context, i).m_bLocked = false;
    }
    UpdateHipShift(context, root, feet);
    // The stored height is last update's root plus its offset, so this leaves just the character's
    // own rise. With a root of 100 and an offset of -4, 96 is stored; at 103 the rise is 103 - 4 -
    // 96 = 3. Adding it gives 99, which keeps the offset at -4 before damping. It has to happen
    // before UpdateRootHeight replaces both values.
    const float rise = root.z + GetPoseData(context).m_flRootHeightOffset - data.m_flRootHeight;
    if (IsCarried(context, feet, rise)) data.m_flRootHeight += rise;
    UpdateRootHeight(context, root.z);
    data.m_bResetPending = false;
}

// Where nobody looks for the ground, it isn't so far above a character: he goes down with a lift.
bool CFootLockUpdateNode::IsLeftAbove(CAnimUpdateContext& context, int foot, float rootHeight) const {
    const FootStep_t& step = GetStep(context, foot);
    const CUtlVector<FootFixedData_t>& legs = m_opFixedSettings.m_footInfo;
    const bool stands = step.m_bPlanted || step.m_bHold;
    if (!stands || m_footSettings[foot].FindsGround(context) || !legs.IsValidIndex(foot)) return false;
    // With a leg of 40 units at scale 1, the foot is let go when its toe is more than 24 above the
    // root.
    const float height = GetShownFoot(context, foot).m_footBase.m_vToePosition.z - rootHeight;
    return height > 0.6f * legs[foot].m_flMaxIKLength * context.GetScale();
}

Vector CFootLockUpdateNode::GetTiltUpDirection(CAnimUpdateContext& context) const {
    const FootLockInstanceData& data = context.Get(m_data);
    return DirectionToWorld(context, QuaternionUp(AngleQuaternion({data.m_tiltPitch.value, 0, data.m_tiltRoll.value})));
}

void CFootLockUpdateNode::UpdateTiltPlane(CAnimUpdateContext& context, const PositionAndYaw_t& root) const {
    if (!animgraph_footlock_calculate_tilt.GetOrDefault()) return;
    FootLockInstanceData& data = context.Get(m_data);
    FootLockPoseData_t& pose = context.Get(m_poseData);
    const Vector normal = GetSlopeNormal(context);
    // Pitch and roll are damped in the model's space, so a character who merely turns on a slope
    // gets new targets too. The yaw of this rotation is dropped.
    const QAngle tilt = QuaternionAngles(RotationBetweenVectors({0, 0, 1}, DirectionToModel(context, normal)));
    const auto follow = [&](DampedValue& angle, float target) {
        if (pose.m_bFirstUpdate) angle.Snap(target);
        angle.target = target;
        angle.Update(context.GetDeltaTime());
    };
    follow(data.m_tiltPitch, tilt.x);
    follow(data.m_tiltRoll, tilt.z);
    pose.m_vTiltPlaneNormal = GetTiltUpDirection(context);
    // Puts the plane through the root.
    pose.m_flTiltPlaneDistance = DotProduct(root.Position(), pose.m_vTiltPlaneNormal);

    constexpr int kTilt = 16;
    const Vector at = context.GetSettings().m_startingLocalToWorld.position;
    if (animgraph_footlock_debug_type.GetOrDefault() & kTilt)
        context.m_pVisualization->DrawLine(at, at + pose.m_vTiltPlaneNormal * 20.0f, Color(128, 0, 128, 255), "Tilt");
}

// Towards where the feet are, seen from where the animation has them.
void CFootLockUpdateNode::UpdateHipShift(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                         const CFootMotionArray& feet) const {
    if (!m_bApplyHipShift) return;
    FootLockInstanceData& data = context.Get(m_data);
    Vector sum;
    int count = 0;
    for (int i = 0; i < GetFootCount(); ++i) {
        const int index = m_footSettings[i].m_nFootIndex;
        const FootStep_t& step = GetStep(context, i);
        if (index < 0 || index >= feet.Count() || step.m_bHold) continue;
        const CFootMotionState& animated = feet[index];
        if (animated.m_nPhase == FootPhase::None) continue;
        FootPlacement from = step.m_previous, to = step.m_lock;
        to.position = animated.m_rootAtNextStance.TransformPoint(animated.m_vNextStancePosition);
        if (!data.m_bResetPending)
            from.position = animated.m_rootAtStrideStart.TransformPoint(animated.m_vStancePosition);
        // Both positions contain the same fading offset of the last lock change, so it cancels
        // out. What remains is how far the locks are from the animated places at the same point of
        // the step.
        sum += GetShownFoot(context, i).m_footBase.m_vToePosition -
               CFootStepper(*this, context, i).GetPosition(step.m_step, root, from, to);
        ++count;
    }
    // The mean over the feet that counted, so held feet don't dilute it. Two feet that are off by
    // 6 and 2 units give 2 at a scale of 0.5. Without any, the hips go back to the middle.
    Vector target = count > 0 ? sum * (m_flHipShiftScale / float(count)) : Vector();
    target.z = 0;
    data.m_vHipShift =
        m_hipShiftDamping.GetDampedValue(data.m_vHipShift, target, context.GetDeltaTime(), context.GetTimeScale());
    context.Get(m_poseData).m_vHipShift = data.m_vHipShift;
}

void CFootLockUpdateNode::UpdateRootHeight(CAnimUpdateContext& context, float height) const {
    FootLockInstanceData& data = context.Get(m_data);
    float offset = 0;
    if (m_bEnableRootHeightDamping) {
        if (data.m_bResetPending || context.GetSettings().m_bTeleported)
            data.m_flRootHeight = height; // wherever the character appears
        const float damped = m_rootHeightDamping.GetDampedValue(
            data.m_flRootHeight, height, context.GetDeltaTime(), context.GetTimeScale());
        const float scale = context.GetScale();
        offset = std::max(std::min(damped - height, m_flMaxRootHeightOffset * scale), m_flMinRootHeightOffset * scale);
        // Stores the limited height, not the damped one, so that the lag never builds up beyond
        // the limits. If the root is at 100, damping gives 85 and the minimum is -10, the offset
        // is -10 and the next update starts from 90.
        data.m_flRootHeight = height + offset;
    }
    context.Get(m_poseData).m_flRootHeightOffset = offset;
}

void CFootLockUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    if (animgraph_footlock_draw_footbase.GetOrDefault())
        for (int i = 0; i < GetFootCount(); ++i) CFootStepper(*this, context, i).DrawFootBases();
    SetPoseHandle(
        context,
        context.AddPoseOperation<CFootLockPoseOperation>(
            *this, GetPoseOf(m_pChildNode, context), m_opFixedSettings, m_poseData, m_feet, context.GetTimeScale()));
}

// --- For tools ------------------------------------------------------------------------------------------

const AnimNodeInstanceKind& CFootLockUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CFootLockAnimNodeInstance>;
}

// Gives the midpoint of the stride last copied by the stepper, brought from the character's space
// into the world. It doesn't follow the foot along its step; the shown toe comes from
// GetFootBaseToePosition.
Vector CFootLockAnimNodeInstance::GetFootWorldPosition(int foot) const {
    return m_pContext->GetSettings().m_startingLocalToWorld.TransformPoint(Step(foot).m_vMidpoint);
}
