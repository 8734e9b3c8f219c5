// The constraints that point their joints at something.

#include "curvelog/rotations.h"
#include "mathlib/aimconstraint.h"
#include "mathlib/splines.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/rigattributes.h"
#include "movieobjects/rigconstraints.h"
#include "movieobjects/rotations.h"
#include "movieobjects/transformcontrol.h"

ELEMENT_CLASS(CDmeRigAimConstraintOperator, CDmeRigBaseConstraintOperator)
ELEMENT_CLASS(CDmeRigIKConstraintOperator, CDmeRigBaseConstraintOperator)
ELEMENT_CLASS(CDmeRigSplineConstraintOperator, CDmeRigBaseConstraintOperator)

// With one scale for all axes.
static CTransform TransformOf(const matrix3x4_t& matrix) {
    // Unequal scales are reduced to the largest: (1, 2, 1) becomes 2.
    const Vector scale = MatrixColumnLengths(matrix);
    return {matrix.Position(), std::max({scale.x, scale.y, scale.z}), RotationOf(matrix)};
}

// --- Aim ------------------------------------------------------------------------------------------------

void CDmeRigAimConstraintOperator::Operate() {
    const CDmeDag* dag = GetSlaveDag();
    CDmeTransform* transform = dag ? dag->m_Transform.Get() : nullptr;
    if (!transform) return;
    const WeightedPose target = GetWeightedPosition();
    const CDmeDag* upObject = m_UpSpaceTarget;
    const CTransform upTransform = upObject ? TransformOf(upObject->GetAbsTransform()) : CTransform();
    // The aim is worked out in the space of the rotation parent, since the orientation it replaces
    // is relative to that. The node's position may belong to another parent, so it is first
    // brought into the same space.
    const Quaternion aim = ComputeAimConstraintRotation(target.position,
                                                        TransformOf(dag->GetRotationParentWorldMatrix()),
                                                        dag->PlaceInRotationParent(transform->m_Position),
                                                        m_UpVector,
                                                        upObject ? &upTransform : nullptr,
                                                        m_nUpType);
    // The blend starts from the pose kept in the slave, not from the node's present orientation.
    // That one holds the result of the last run, and blending from it would creep closer to the
    // target with each evaluation. Without targets the weight is 0, and the slave's orientation is
    // what remains.
    transform->m_Orientation =
        QuaternionFastSlerp(m_Slave->m_Orientation.Get(), MultiplyAligned(aim, m_AimOffset.Get()), target.weight);
}

// GetWeightedPosition adds the position offset of each target, so after this the node aims at the
// targets themselves.
void CDmeRigAimConstraintOperator::ClearTargetOffsets() {
    for (int i = 0; i < m_Targets.Count(); ++i)
        if (CDmeConstraintTarget* target = m_Targets.GetElement(i)) {
            target->m_vecOffset = Vector();
            target->m_oOffset = QuaternionStorage();
        }
}

// About Z, (1, 0, 0) becomes (0, 1, 0). Otherwise the vector is turned about Y first and then
// about X, which moves the axes round in a circle: X to Y, Y to Z and Z to X. In the other order
// the result would differ.
Vector TurnUpVector(const Vector& up, bool aboutZ) {
    if (aboutZ) return QuaternionRotate(AxisAngleQuaternion(90, {0, 0, 1}), up);
    return QuaternionRotate(AxisAngleQuaternion(90, {1, 0, 0}),
                            QuaternionRotate(AxisAngleQuaternion(90, {0, 1, 0}), up));
}

void CDmeRigAimConstraintOperator::ConvertUpVectorAxis(bool aboutZ) { m_UpVector = TurnUpVector(m_UpVector, aboutZ); }

// --- IK -------------------------------------------------------------------------------------------------

CUtlVector<CDmeConstraintSlave*> CDmeRigIKConstraintOperator::GetConstrainedSlaves() const {
    // From the root to the tip, since GetConstrainedDag takes the first as the node of the
    // constraint. Joints that aren't set stand in it as null.
    return {m_StartJoint.Get(), m_MidJoint.Get(), m_EndJoint.Get()};
}

// The rest position of the control that moves the joint; zero without one.
static Vector GetRestPosition(const CDmeDag& joint) {
    const CDmeTransformControl* control = joint.FindTransformControl();
    return control ? control->GetDefaultPosition() : Vector();
}

// Where the joint stands within its parent, at rest if that is known.
static Vector GetBone(const CDmeDag& joint) {
    // Zero stands for "not known", so a control whose rest position is exactly zero counts as
    // none, and the joint's present position is taken.
    const Vector rest = GetRestPosition(joint);
    return rest == Vector() ? joint.GetLocalTransform().Position() : rest;
}

void CDmeRigIKConstraintOperator::Operate() {
    const CDmeConstraintSlave* slaves[] = {m_StartJoint, m_MidJoint, m_EndJoint};
    CDmeDag* joints[3];
    for (int i = 0; i < 3; ++i) {
        joints[i] = slaves[i] ? slaves[i]->m_Target.Get() : nullptr;
        // The whole chain is checked before anything is written, so an incomplete one is left as
        // it is.
        if (!joints[i] || !joints[i]->m_Transform) return;
    }
    const auto& [start, mid, end] = joints;
    const WeightedPose target = GetWeightedPosition();
    // Everything up to the elbow is worked out in the space of the start joint's rotation parent,
    // which its orientation is relative to.
    const matrix3x4_t toParent = Inverse(start->GetRotationParentWorldMatrix());
    const Vector root = start->PlaceInRotationParent(GetBone(*start));
    Vector direction = toParent.TransformVector(target.position) - root;
    const float upperLength = GetBone(*mid).Length(), lowerLength = GetBone(*end).Length();
    // VectorNormalize shortens the direction to length 1 and returns the length it had. A target
    // out of reach is moved in to the full length of the chain: with bones of 3 and 4 and a target
    // 10 away, reach is 7 and the chain is stretched straight.
    const float reach = std::min(VectorNormalize(direction), upperLength + lowerLength);
    if (reach > 0) { // else the chain has no direction to go
        const CDmeDag* poleTarget = m_PvTarget;
        // A pole target is a place, so the root is subtracted from it; the fixed pole vector is
        // just a direction and is only turned.
        const Vector pole = poleTarget ? toParent.TransformVector(poleTarget->GetAbsPosition()) - root
                                       : toParent.RotateVector(m_PoleVector);
        // Without its part along the way to the target, the pole stands at a right angle to it and
        // tells the side to which the elbow bends.
        const Vector side = VectorNormalized(pole - direction * DotProduct(direction, pole));
        // The triangle of both bones and the way to the target.
        const float along = (upperLength * upperLength - lowerLength * lowerLength + reach * reach) / (2 * reach);
        // The difference is negative when the target is too near for the bones to meet, or through
        // rounding. Bones of 5 and 1 with a reach of 2 give along = 7 and 25 - 49, which has no
        // root.
        const float height = std::sqrt(std::max(upperLength * upperLength - along * along, 0.0f));
        const Vector elbow = side * height + direction * along;
        const Quaternion upper = MultiplyAligned(QuaternionFromForwardUp(elbow, side), m_StartOffset.Get());
        const Quaternion lower = QuaternionFromForwardUp(direction * reach - elbow, side);
        // The middle joint is stored relative to the upper one, so the upper rotation is taken out
        // again. That one already includes the start offset, as the joint itself will have it.
        const Quaternion lowerInUpper =
            MultiplyAligned(MultiplyAligned(InvertRotation(upper), lower), m_MidOffset.Get());
        start->m_Transform->m_Orientation =
            QuaternionFastSlerp(m_StartJoint->m_Orientation.Get(), upper, target.weight);
        mid->m_Transform->m_Orientation =
            QuaternionFastSlerp(m_MidJoint->m_Orientation.Get(), lowerInUpper, target.weight);
    }
    // A single target also gives the end joint its orientation, in full whatever its weight. This
    // has to follow the joints above: a world orientation is turned into a local one by what the
    // parents have at that moment.
    if (m_Targets.Count() == 1)
        if (const CDmeConstraintTarget* only = m_Targets.GetElement(0))
            if (const CDmeDag* dag = only->m_Target) end->SetAbsOrientation(dag->GetAbsOrientation());
    // Both go back to their rest positions, so that the bones have the lengths the triangle was
    // computed with.
    for (const CDmeDag* joint : {mid, end})
        if (const Vector rest = GetRestPosition(*joint); rest != Vector()) joint->m_Transform->m_Position = rest;
}

// --- Spline ---------------------------------------------------------------------------------------------

CUtlVector<CDmeConstraintSlave*> CDmeRigSplineConstraintOperator::GetConstrainedSlaves() const {
    CUtlVector<CDmeConstraintSlave*> slaves;
    for (int i = 0; i < m_Slaves.Count(); ++i) slaves.push_back(m_Slaves.GetElement(i)); // null keeps its place
    return slaves;
}

void CDmeRigSplineConstraintOperator::Operate() {
    // The targets are the four control points of a Bezier curve: it starts at the first and ends
    // at the last, and the two between pull on it. Three times the way to the neighbouring point
    // is the tangent that a Hermite spline needs for the same curve. The targets' weights play no
    // part.
    if (m_Targets.Count() != 4) return;
    matrix3x4_t points[4];
    for (int i = 0; i < 4; ++i) {
        const CDmeConstraintTarget* target = m_Targets.GetElement(i);
        const CDmeDag* dag = target ? target->m_Target.Get() : nullptr;
        if (!dag) return;
        points[i] = dag->GetAbsTransform();
    }
    const Vector from = points[0].Position(), to = points[3].Position();
    const Vector fromTangent = 3 * (points[1].Position() - from), toTangent = 3 * (to - points[2].Position());
    const Vector fromUp = points[0].RotateVector(m_StartUp), toUp = points[3].RotateVector(m_EndUp);

    const int last = m_Slaves.Count() - 1;
    // From the root to the tip, since each joint is aimed in the space of its parent, which may be
    // the joint written just before.
    for (int i = 0; i <= last; ++i) {
        const CDmeConstraintSlave* slave = m_Slaves.GetElement(i);
        CDmeDag* dag = slave ? slave->m_Target.Get() : nullptr;
        CDmeTransform* transform = dag ? dag->m_Transform.Get() : nullptr;
        // The code below uses one parent matrix for both position and orientation, so joints with
        // two different parents are passed over.
        if (!transform || dag->GetPositionParent() != dag->GetRotationParent()) continue;
        // Only the first joint is moved. The others keep their local positions, and so the lengths
        // of their bones.
        if (i == 0) dag->SetAbsPosition(from);
        // The last joint has nothing further to aim at and takes the orientation of the last
        // target, unless it is the only one. Leaving here also keeps the divisions by last below
        // from dividing by 0.
        if (i == last) {
            if (i > 0) dag->SetAbsOrientation(RotationOf(points[3]));
            break;
        }
        Vector next; // the joints are spread evenly over the curve's parameter, whatever their bones' lengths
        // With four joints last is 3: the first three aim at 1/3, 2/3 and 1 of the curve, with up
        // vectors blended by 0, 1/3 and 2/3.
        HermiteSpline(from, to, fromTangent, toTangent, float(i + 1) / last, next);
        const Quaternion aim = ComputeAimConstraintRotation(next,
                                                            TransformOf(dag->GetParentWorldMatrix()),
                                                            transform->m_Position,
                                                            VectorNormalized(VectorLerp(fromUp, toUp, float(i) / last)),
                                                            nullptr,
                                                            AIM_UP_VECTOR);
        // Joints past the end of the offsets are aimed without one.
        const Quaternion offset = i < m_SlaveOffsets.Count() ? Quaternion(m_SlaveOffsets[i]) : Quaternion();
        transform->m_Orientation = MultiplyAligned(aim, offset);
    }
}
