/*
 * Redirects the movement of a child animation along the path of the graph's movement component.
 * PreUpdate works out the turn and notes when there was last a path, and PostUpdate eases a speed
 * scale towards what the child's coming steps allow. Both results stay in the instance data, where
 * GetMovementInfo uses them to steer the root and GetFootMotion to place the next stances. Path
 * and distances are in world units, the child's motion in model units, so the scale is applied on
 * the way in and undone on the way out.
 */
#include "animgraph/nodes/followpath.h"

#include "animgraph/cycles.h"
#include "animgraph/graph.h"
#include "animgraph/headings.h"
#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/children.h"
#include "modeldata/model.h"

CLASS(FollowPathInstanceData, void, .name = "MoverNode")
UPDATE_NODE_CLASS(CFollowPathUpdateNode, CUnaryUpdateNode)

void CFollowPathUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<FollowPathInstanceData>();
    // One entry for each foot, as GetFootMotion uses the foot's index here.
    m_lastSteps = builder.AddSavedArray<PositionAndYaw_t>("m_lastSteps", CFootMotionArray::kMaxFeet);
    if (m_networkMode != AnimNodeNetworkMode::ClientSimulate)
        builder.AddNetVar(m_data,
                          &FollowPathInstanceData::m_flPredictionScale,
                          "CFollowPathUpdateNode::flPredictionScale",
                          {},
                          {.readOption1 = true});
}

static const CMovementComponentUpdater* FindMovement(const CAnimUpdateContext& context) {
    return context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
}
static PositionAndYaw_t GetRoot(const CAnimUpdateContext& context) {
    return TransformToPositionYaw(context.GetSettings().m_startingLocalToWorld);
}

// --- The update -----------------------------------------------------------------------------------------

void CFollowPathUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    CUnaryUpdateNode::Reset(context, startCycle);
    FollowPathInstanceData& data = context.Get(m_data);
    data.m_dampedTurnValue = data.m_flTurnAmount = 0;
    context.Set(data.m_flPredictionScale, 1);
}

void CFollowPathUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    const CMovementComponentUpdater* movement = FindMovement(context);
    if (!movement) return;
    FollowPathInstanceData& data = context.Get(m_data);
    const bool hasPath = !movement->GetPath(context).IsEmpty();
    if (m_bTurnToFace && ShouldEvaluateLogic(context)) {
        // Cleared first, so that no turn is left over from an earlier update once the path has
        // ended.
        data.m_flTurnAmount = 0;
        if (hasPath) {
            // The target is relative to the present facing, which is why the damping starts from 0
            // and its result is the turn for this update.
            const float target = WrapHeading(context.GetFloatValue(m_facingTarget, m_hParam) + m_flTurnToFaceOffset);
            data.m_dampedTurnValue = data.m_flTurnAmount =
                m_turnDamping.GetDampedValue(0, target, context.GetDeltaTime(), context.GetTimeScale());
        }
    }
    // Noted even when logic isn't evaluated, since GetFootMotion measures its blend-out from this
    // time.
    if (hasPath) data.m_flLastPathTime = context.GetTime();
}

void CFollowPathUpdateNode::PostUpdate(CAnimUpdateContext& context) const {
    const CMovementComponentUpdater* movement = FindMovement(context);
    // A blending time of 0 or less leaves the scale alone, which also keeps it out of the division
    // below.
    if (!movement || !m_pChildNode || !m_bScaleSpeed || m_flSpeedScaleBlending <= 0 || !ShouldEvaluateLogic(context))
        return;
    CAnimNetVar<float>& scale = context.Get(m_data).m_flPredictionScale;
    const float target = movement->GetPath(context).IsEmpty() ? 1 : GetScaleForSteps(context, *movement);
    // The blending time is what a change from 0 to 1 takes. With 0.5 and an update of 0.05, the
    // scale moves by at most 0.1, so going from 1 to 0.6 takes four updates.
    const float step = context.GetDeltaTime() / m_flSpeedScaleBlending;
    context.Set(scale, std::clamp(scale + std::clamp(target - scale, -step, step), 0.0f, 1.0f));
}

// --- Speed ----------------------------------------------------------------------------------------------

float CFollowPathUpdateNode::GetScaleForAngle(float angle) const {
    // Equal angles make a hard switch, as the ramp below would divide by zero.
    if (m_flMinAngle == m_flMaxAngle) return angle < m_flMaxAngle ? 1 : m_flScale;
    // With angles 30 and 90 and a scale of 0.5, an angle of 60 is halfway and gives 0.75; from 90
    // on it stays at 0.5.
    return 1 + (m_flScale - 1) * std::clamp((angle - m_flMinAngle) / (m_flMaxAngle - m_flMinAngle), 0.0f, 1.0f);
}

// Beyond the goal, the way goes straight on.
static Vector ExtendPastGoal(CAnimUpdateContext& context, const PositionAndYaw_t& onPath, float distance) {
    // With 30 left to the goal and a distance of 50, this adds 20 along the heading of the sampled
    // point.
    const float toGoal = context.GetFloatValue(AnimValueSource::GoalDistance);
    return toGoal < distance ? onPath.GetHeading() * (distance - toGoal) : Vector();
}

// For each foot, compares the direction of the child's next step with the direction to the path
// point equally far along, and averages the scales for those angles by weight.
float CFollowPathUpdateNode::GetScaleForSteps(CAnimUpdateContext& context,
                                              const CMovementComponentUpdater& movement) const {
    const CModel* model = context.GetModel();
    const PositionAndYaw_t root = GetRootAfterMovement(context, m_pChildNode.Get());
    CFootMotionArray feet = GetFeetOf(m_pChildNode, context, root, model ? model->GetFootCount() : 0);
    // Without feet there is nothing to average, and the child keeps its full speed.
    if (feet.Count() == 0) return 1;
    float sum = 0, weights = 0;
    for (const CFootMotionState& foot : feet.Feet()) {
        const Vector way = foot.m_toNextStance.Position() * context.GetScale(); // in the world
        const PositionAndYaw_t onPath = movement.GetPath(context).Sample(root.Position(), root.yaw, way.Length(), true);
        Vector target = onPath.Position();
        const Vector stance = root.TransformPoint(way);
        if (!m_bStopFeetAtGoal)
            target += ExtendPastGoal(context, onPath, (stance - GetRoot(context).Position()).Length());
        const Vector step = VectorNormalized(stance - root.Position());
        const float cosine = DotProduct(step, VectorNormalized(target - root.Position()));
        // Rounding can push the cosine slightly past 1, where acos has no result. The angle is in
        // degrees, and so are the limits it is compared with.
        const float angle = std::acos(std::clamp(cosine, -1.0f, 1.0f)) * 57.295776f;
        // A foot in the middle of its step counts most.
        const float weight = std::max((1 - std::cos(3.14159265f * std::max(foot.m_flStrideProgress, 0.0f))) / 2, 0.1f);
        sum += weight * GetScaleForAngle(angle);
        weights += weight;
    }
    // There is at least one foot and each weight is at least 0.1, so the divisor can't be zero.
    return sum / weights;
}

CRootMotion CFollowPathUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    CRootMotion motion = CUnaryUpdateNode::GetMovementInfo(context) * context.Get(m_data).m_flPredictionScale;
    const CMovementComponentUpdater* movement = FindMovement(context);
    if (!movement) return motion;
    const MovementPath_t& path = movement->GetPath(context);
    if (path.IsEmpty()) {
        // Only the child's turn remains; its translation and velocity are dropped.
        if (m_bBlockNonPathMovement) motion = {{0, 0, 0, motion.m_deltaTransform.yaw}, {}};
        return motion;
    }
    const PositionAndYaw_t root = GetRoot(context);
    const float distance = (motion.m_deltaTransform.Position() * context.GetScale()).Length(); // in the world
    const Vector toNext = path.m_ahead.First() - root.Position();
    Vector direction = VectorNormalized(toNext), way = direction * distance;
    constexpr float kAround = 0.5f; // a corner isn't cut for less
    // With the next point 10 away, a move of 10.4 goes straight on in its direction, while one of
    // 10.6 is sampled along the path and so follows the corner.
    if (distance > toNext.Length() + kAround) {
        const PositionAndYaw_t onPath = path.Sample(root.Position(), root.yaw, distance);
        way = onPath.Position() - root.Position();
        direction = onPath.GetHeading();
    }
    // The turn from PreUpdate replaces the child's own and isn't added to it.
    const float yaw = m_bTurnToFace ? context.Get(m_data).m_flTurnAmount : motion.m_deltaTransform.yaw;
    // The velocity keeps the child's speed and changes only its direction.
    return {{root.InverseRotateVector(way) * context.GetInverseScale(), yaw},
            root.InverseRotateVector(direction) * motion.m_vVelocityMS.Length()};
}

// --- Feet -----------------------------------------------------------------------------------------------

std::optional<float> CFollowPathUpdateNode::FindFacing(CAnimUpdateContext& context,
                                                       const CMovementComponentUpdater& movement,
                                                       const PositionAndYaw_t& root, const PositionAndYaw_t& onPath,
                                                       const PositionAndYaw_t& step) const {
    // The result is a heading relative to the root, like the others returned here. Sources not
    // listed below return nothing, and FindStep then keeps the yaw of the animation.
    const auto headingTo = [&](const Vector& from) { // of the look target
        return GetHeading(
            root.InverseRotateVector(context.GetVectorValue(AnimVectorSource::LookTarget_WorldSpace) - from));
    };
    switch (m_facingTarget) {
    case AnimValueSource::MoveHeading: return WrapHeading(step.yaw);
    case AnimValueSource::LookHeading:
        return WrapHeading(headingTo(root.TransformPoint(step.Position())) + m_flTurnToFaceOffset);
    case AnimValueSource::FacingHeading:
        switch (movement.GetData(context).m_eFacingMode) {
        case FacingMode::FacingMode_Path: return WrapHeading(onPath.yaw - root.yaw);
        case FacingMode::FacingMode_LookTarget: return headingTo(onPath.Position());
        default: return context.GetFloatValue(AnimValueSource::ManualFacingHeading);
        }
    default: return {};
    }
}

PositionAndYaw_t CFollowPathUpdateNode::FindStep(CAnimUpdateContext& context, const CMovementComponentUpdater& movement,
                                                 const PositionAndYaw_t& root, const CFootMotionState& foot) const {
    const MovementPath_t& path = movement.GetPath(context);
    const float distance = (foot.m_toNextStance.Position() * context.GetScale()).Length(); // in the world
    const PositionAndYaw_t onPath = path.Sample(root.Position(), root.yaw, distance);
    PositionAndYaw_t step = ConcatPositionYaw(root.Inverse(), onPath);
    // At the goal the path's heading is dropped, so with MoveHeading the foot aims for the
    // character's present facing.
    if ((onPath.Position() - path.GetGoal()).Length() <= 0.001f) step.yaw = 0;
    Vector place = step.Position();
    // The extension is a direction in the world, so it is only rotated into the root's space, not
    // moved.
    if (!m_bStopFeetAtGoal) place += root.InverseRotateVector(ExtendPastGoal(context, onPath, distance));

    float yaw = foot.m_toNextStance.yaw;
    // Damped over the time left in the stride, so the foot gets the turn expected at its landing
    // rather than the whole turn to the target.
    if (m_bTurnToFace)
        if (const std::optional<float> facing = FindFacing(context, movement, root, onPath, {place, step.yaw}))
            yaw = m_turnDamping.GetDampedValue(0, *facing, foot.GetTimeToStrideEnd(), context.GetTimeScale());
    return {place * context.GetInverseScale(), yaw};
}

void CFollowPathUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                          CFootMotionArray& feet) const {
    CUnaryUpdateNode::GetFootMotion(context, root, feet);
    const CMovementComponentUpdater* movement = FindMovement(context);
    if (!movement) return;
    const FollowPathInstanceData& data = context.Get(m_data);
    const std::span<PositionAndYaw_t> lastSteps = context.Get(m_lastSteps);
    const bool hasPath = !movement->GetPath(context).IsEmpty();
    const float blendOut = CalcCycleFromTime(data.m_flLastPathTime, context.GetTime(), 1, m_flBlendOutTime, false);
    for (int i = 0; i < feet.Count(); ++i) {
        CFootMotionState& foot = feet[i];
        // The remembered steps aren't touched here, and the foot's root positions stay as the
        // child gave them.
        if (!hasPath && m_bBlockNonPathMovement) {
            foot.m_toNextStance = {};
            continue;
        }
        const float scale = data.m_flPredictionScale;
        // Has to come before FindStep, which takes the distance along the path from the length of
        // this step.
        foot.m_toNextStance *= scale;
        // Scaled about the root: a stance root 20 ahead is 10 ahead at a scale of 0.5.
        foot.m_rootAtNextStance = root + (foot.m_rootAtNextStance - root) * scale;
        foot.m_rootAtStrideStart = root + (foot.m_rootAtStrideStart - root) * scale;
        // The last step on the path is kept to fade out from. At a blendOut of 0.25 the foot still
        // gets three quarters of it; from 1 on, the child's scaled step is used.
        if (hasPath)
            foot.m_toNextStance = lastSteps[i] = FindStep(context, *movement, root, foot);
        else if (blendOut < 1)
            foot.m_toNextStance = lastSteps[i] * (1 - blendOut);
    }
}
