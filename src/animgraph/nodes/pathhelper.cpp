/*
 * Takes the child's root motion, lengthens it near the goal if it is too short, turns it toward
 * the movement component's direction and cuts it off at the goal. The cut comes last, so that
 * neither the added length nor the turn can carry the character past the end of the path. The
 * child's yaw is passed on as it was.
 */
#include "animgraph/nodes/pathhelper.h"

#include "animgraph/graph.h"
#include "animgraph/headings.h"
#include "animgraph/movement/movement.h"
#include "animgraph/nodes/directions.h"
#include "animgraph/updatecontext.h"

UPDATE_NODE_CLASS(CPathHelperUpdateNode, CUnaryUpdateNode)

CRootMotion CPathHelperUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    CRootMotion motion = CUnaryUpdateNode::GetMovementInfo(context);
    const CMovementComponentUpdater* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    if (!movement) return motion;
    Vector way = motion.m_deltaTransform.Position();

    const float goalDistance = movement->GetGoalDistanceInModel(context);
    const float step = context.GetDeltaTime();
    if (goalDistance >= 0 && goalDistance <= m_flStoppingRadius && step > 0) {
        // The least way for this update: 10 units left, a scale of 4 and 0.1 seconds give 4 units.
        // A longer step of the child is kept.
        const float wanted = goalDistance * m_flStoppingSpeedScale * step;
        if (way.Length() < wanted) way = (way == Vector() ? Vector(1, 0, 0) : VectorNormalized(way)) * wanted;
    }

    const Vector direction = DirectionToModel(context, movement->GetData(context).m_vMoveDir);
    const Vector before = way != Vector() ? way : motion.m_vVelocityMS; // who has just begun hasn't moved yet
    if (before != Vector() && direction != Vector()) {
        const float turn = GetHeading(direction) - GetHeading(before);
        if (std::abs(turn) > 0.001f) {
            way = VectorYawRotate(way, turn);
            motion.m_vVelocityMS = VectorYawRotate(motion.m_vVelocityMS, turn);
        }
    }

    if (const MovementPath_t& path = movement->GetPath(context); !path.IsEmpty()) { // not past the goal
        const CTransform toModel = InvertCTransform(context.GetSettings().m_startingLocalToWorld);
        const Vector goal = toModel.TransformPoint(path.GetGoal());
        // Only lengths are compared, so a step that is long enough ends on the goal whatever its
        // direction.
        if (way.LengthSqr() >= goal.LengthSqr()) way = goal;
    }
    motion.m_deltaTransform = {way, motion.m_deltaTransform.yaw};
    return motion;
}
