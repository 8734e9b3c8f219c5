// The constraints that weigh their targets, and the one without any.

#include "movieobjects/rigconstraints.h"

#include "movieobjects/elementlinks.h"
#include "movieobjects/rigattributes.h"
#include "movieobjects/rotations.h"

ELEMENT_CLASS(CDmeRigPointConstraintOperator, CDmeRigBaseConstraintOperator)
ELEMENT_CLASS(CDmeRigOrientConstraintOperator, CDmeRigBaseConstraintOperator)
ELEMENT_CLASS(CDmeRigParentConstraintOperator, CDmeRigBaseConstraintOperator)
ELEMENT_CLASS(CDmeRigRotationConstraintOperator, CDmeRigBaseConstraintOperator)
ELEMENT_CLASS(CDmeRigTwistSlave, CDmeConstraintSlave)
ELEMENT_CLASS(CDmeRigTwistConstraintOperator, CDmeRigBaseConstraintOperator)

void CDmeRigPointConstraintOperator::Operate() {
    // Only the position of the blended pose is used, so the node keeps its orientation, in line
    // with the kind, which writes RIG_POSITION alone.
    if (CDmeDag* dag = GetSlaveDag()) dag->SetAbsPosition(BlendWithBasePose(GetWeightedPosition()).position);
}

void CDmeRigOrientConstraintOperator::Operate() {
    if (CDmeDag* dag = GetSlaveDag()) dag->SetAbsOrientation(BlendWithBasePose(GetWeightedOrientation()).orientation);
}

void CDmeRigParentConstraintOperator::Operate() {
    CDmeDag* dag = GetSlaveDag();
    // Checked before the blending, so without a node no pose is worked out.
    if (!dag) return;
    const RigPose_t pose = BlendWithBasePose(GetWeightedTransform());
    dag->SetAbsTransform(QuaternionMatrix(pose.orientation, pose.position));
}

// In the space of the target, where the node stays when the target moves.
RigPose_t CDmeRigParentConstraintOperator::ComputeTargetOffset(const CDmeConstraintTarget& target,
                                                               bool preserveOffset) const {
    const CDmeDag *dag = GetSlaveDag(), *targetDag = target.m_Target;
    // Without both nodes there is no relation to keep, so the result is the same default pose as
    // when nothing is to be preserved.
    if (!preserveOffset || !dag || !targetDag) return {};
    // Starts from the base pose that the slave keeps, not from the node's current transform, which
    // Operate overwrites with the constraint's own result.
    const matrix3x4_t base = QuaternionMatrix(m_Slave->m_Orientation.Get(), m_Slave->m_Position);
    // Target times offset gives the base pose in the world, so the inverse has to stand on the
    // left. With translations only: a target at x = 10 and a base at x = 13 give 3, and once the
    // target is at 20 the node belongs at 23.
    const matrix3x4_t offset = Concat(Inverse(targetDag->GetAbsTransform()), dag->ComputeAbsTransform(base));
    return {offset.Position(), RotationOf(offset)};
}

// --- Rotation -------------------------------------------------------------------------------------------

void CDmeRigRotationConstraintOperator::Operate() {
    // Writes the node's own transform directly, without weights or a blend with the base pose.
    // With no pairs, the default quaternion is written.
    const CDmeDag* dag = GetSlaveDag();
    CDmeTransform* transform = dag ? dag->m_Transform.Get() : nullptr;
    if (!transform) return;
    Quaternion result;
    // The two arrays are separate and may differ in length. Three rotations with two axes make two
    // turns; the third is ignored.
    for (int i = 0; i < std::min(m_Rotations.Count(), m_Axes.Count()); ++i) {
        Quaternion rotation = AxisAngleQuaternion(m_Rotations[i], VectorNormalized(m_Axes[i]));
        QuaternionNormalize(rotation); // an axis without a direction turns nothing
        // Each new rotation goes on the left of the product so far, so two entries give second
        // times first, and reordering them can change the result.
        result = MultiplyAligned(rotation, result);
        QuaternionNormalize(result);
    }
    transform->m_Orientation = result;
}

// Lists just what Operate reads, without calling the base class. Another field used there must be
// added here too.
void CDmeRigRotationConstraintOperator::GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    attributes.push_back(m_Axes.GetAttribute());
    attributes.push_back(m_Rotations.GetAttribute());
}

// --- Twist ----------------------------------------------------------------------------------------------

CUtlVector<CDmeConstraintSlave*> CDmeRigTwistConstraintOperator::GetConstrainedSlaves() const {
    // Empty entries are left out, so callers such as HasSlaveNamed can use each pointer unchecked.
    // Positions here may therefore differ from those in m_TwistJoints.
    CUtlVector<CDmeConstraintSlave*> joints;
    for (int i = 0; i < m_TwistJoints.Count(); ++i)
        if (CDmeRigTwistSlave* joint = m_TwistJoints.GetElement(i)) joints.push_back(joint);
    return joints;
}

bool CDmeRigTwistConstraintOperator::HasSlaveNamed(TextView name) const {
    return std::ranges::any_of(GetConstrainedSlaves(), [&](const CDmeConstraintSlave* joint) {
        return K_stricmp_fast(joint->GetName(), name) == 0;
    });
}

void CDmeRigTwistConstraintOperator::ConvertUpVectorAxis(bool aboutZ) { m_UpVector = TurnUpVector(m_UpVector, aboutZ); }
