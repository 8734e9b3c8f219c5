/*
 * Replaces the child's root motion, or adds to it, by a velocity, a heading and a turn from
 * parameters. PreUpdate works these out into the instance data, and GetMovementInfo and
 * GetMotionToCycleEnd combine them with the child's motion, so they rely on PreUpdate having run.
 * GetFootMotion instead reads velocity and facing anew, as it looks ahead by a different time for
 * each foot.
 */
#include "animgraph/nodes/mover.h"

#include "animgraph/graph.h"
#include "animgraph/headings.h"
#include "animgraph/movement/movement.h"
#include "animgraph/nodes/directions.h"

CLASS(MoverInstanceData, void, .name = "MoverNode")
UPDATE_NODE_CLASS(CMoverUpdateNode, CUnaryUpdateNode)

void CMoverUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<MoverInstanceData>();
}

// Of the model.
Vector CMoverUpdateNode::GetWantedVelocity(CAnimUpdateContext& context) const {
    // At a scale of 2, a velocity of 100 becomes 50 in the model's own units.
    return context.GetParameterValue(m_hMoveVecParam).Get<Vector>() * context.GetInverseScale();
}

float CMoverUpdateNode::GetFacingInput(CAnimUpdateContext& context) const {
    return context.GetFloatValue(m_facingTarget, m_hTurnToFaceParam);
}
float CMoverUpdateNode::GetFacing(CAnimUpdateContext& context) const {
    // An input of 170 with an offset of 30 makes 200, which wraps to -160.
    return WrapHeading(GetFacingInput(context) + m_flTurnToFaceOffset);
}

void CMoverUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    // When the logic is skipped, the values of the last evaluation stay in force.
    if (!ShouldEvaluateLogic(context)) return;
    MoverInstanceData& data = context.Get(m_data);
    const float step = context.GetDeltaTime();
    if (m_bApplyMovement) {
        data.m_vVelocity = GetWantedVelocity(context);
        data.m_vMovement = data.m_vVelocity * step;
    }
    data.m_targetOrientation = context.GetParameterValue(m_hMoveHeadingParam).Get<float>();
    if (!m_bApplyRotation) return;
    // Has to be saved before the new facing is written, since LimitTurn compares the two.
    data.m_flPrevFacing = data.m_flFacing;
    data.m_flFacing = GetFacing(context);
    data.m_rotation = 0;
    // The rotation stays 0 here, so any turn by this node then comes from LimitTurn alone.
    if (m_bLimitOnly) return;
    // The facing is seen from the character, so damping starts at 0 and its result is the turn
    // itself, not a new heading.
    data.m_dampedValue = m_damping.GetDampedValue(0, data.m_flFacing, step, context.GetTimeScale());
    data.m_rotation = std::clamp(data.m_dampedValue, -180.0f, 180.0f);
}

void CMoverUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    CUnaryUpdateNode::Reset(context, startCycle);
    MoverInstanceData& data = context.Get(m_data);
    data.m_dampedValue = GetFacingInput(context);
    // Both are set alike, so a facing from before the reset cannot look like a target that changed
    // sides.
    if (m_bApplyRotation) data.m_flFacing = data.m_flPrevFacing = GetFacing(context);
}

// --- Motion ---------------------------------------------------------------------------------------------

// Far enough that the target is within the limit, on the side where it was.
float CMoverUpdateNode::LimitTurn(MoverInstanceData& data, float turn) const {
    if (m_flTurnToFaceLimit >= 180 || std::abs(data.m_flFacing - turn) <= m_flTurnToFaceLimit) return turn;
    // If the facing goes from 170 to -170, it is rewritten as 190. With a limit of 90 the turn is
    // then 100, onward the same way, where -170 would have given -80.
    if ((data.m_flFacing >= 0) != (data.m_flPrevFacing >= 0)) // it went round behind the character
        data.m_flFacing = YawNearReference(data.m_flFacing, data.m_flPrevFacing);
    return data.m_flFacing - (data.m_flFacing >= 0 ? m_flTurnToFaceLimit : -m_flTurnToFaceLimit);
}

CRootMotion CMoverUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    MoverInstanceData& data = context.Get(m_data);
    const CRootMotion child = CUnaryUpdateNode::GetMovementInfo(context);
    Vector way = child.m_deltaTransform.Position(), velocity = child.m_vVelocityMS;
    float yaw = child.m_deltaTransform.yaw;
    if (m_bOrientMovement) {
        // Only the length of the child's motion is kept: 10 units sideways become 10 units along
        // the heading.
        const Vector heading = HeadingToDirection(data.m_targetOrientation);
        way = heading * way.Length();
        velocity = heading * velocity.Length();
    }
    // Comes after the orientation, so without m_bAdditive the child's oriented motion is dropped
    // as well.
    if (m_bApplyMovement) {
        way = data.m_vMovement + (m_bAdditive ? way : Vector());
        velocity = data.m_vVelocity + (m_bAdditive ? velocity : Vector());
    }
    // The limit is applied to the sum, so the child's own turn counts toward it.
    if (m_bApplyRotation) yaw = LimitTurn(data, data.m_rotation + (m_bAdditive ? yaw : 0));
    return {{way, yaw}, velocity};
}

PositionAndYaw_t CMoverUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    const MoverInstanceData& data = context.Get(m_data);
    const PositionAndYaw_t child = CUnaryUpdateNode::GetMotionToCycleEnd(context, fromCycle);
    Vector way = child.Position();
    float yaw = child.yaw;
    // Unlike GetMovementInfo, this rotates the child's way by the heading, so a sideways part
    // stays sideways to it.
    if (m_bOrientMovement) way = VectorYawRotate(way, data.m_targetOrientation);
    if (m_bApplyMovement) way = data.m_vMovement + (m_bAdditive ? way : Vector());
    if (m_bApplyRotation) yaw = data.m_rotation + (m_bAdditive ? yaw : 0);
    return {way, yaw};
}

// Where a way leads whose walker turns evenly meanwhile.
static Vector BendWay(const Vector& way, float degrees) {
    const float angle = degrees / 57.29578f;
    // For tiny angles the divisions below would approach zero by zero, and the way is as good as
    // straight.
    if (std::abs(angle) < 0.001f) return way;
    // These are the averages of cosine and sine over the turn. A way of 10 ahead during a turn of
    // 90 degrees ends about 6.4 ahead and 6.4 to the left.
    const float ahead = std::sin(angle) / angle, left = (1 - std::cos(angle)) / angle;
    return {way.x * ahead - way.y * left, way.y * ahead + way.x * left, way.z};
}

// What the movement component says leads along its path, wherever the character faces.
static bool IsOfPath(const CAnimUpdateContext& context, CAnimParamHandle parameter) {
    // Without a movement component no parameter counts as one of the path.
    const auto* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    return movement && std::ranges::find(movement->m_paramHandles, parameter) != std::end(movement->m_paramHandles);
}

void CMoverUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                     CFootMotionArray& feet) const {
    if (!m_pChildNode) return;
    // The child fills in the feet first, and the loop below then changes its predictions in place.
    m_pChildNode->GetCachedFootMotion(context, root, feet);
    // A velocity along the path does not swing round with the character, so its way must not be
    // bent by the turn.
    const bool isStraight = m_bApplyMovement && IsOfPath(context, m_hMoveVecParam);
    for (CFootMotionState& foot : feet.Feet()) {
        const float time = foot.GetTimeToStrideEnd();
        PositionAndYaw_t& motion = foot.m_toNextStance;
        if (m_bApplyMovement) motion = {GetWantedVelocity(context) * time, motion.yaw};
        if (!m_bApplyRotation) continue;
        // Damps as PreUpdate does, but over the whole time to the end of the stride, so a foot
        // with longer to go gets its own, later turn.
        const float turn = m_damping.GetDampedValue(0, GetFacing(context), time, context.GetTimeScale());
        const Vector way = isStraight ? motion.Position() : BendWay(motion.Position(), turn);
        motion = {way, motion.yaw + turn};
    }
}
