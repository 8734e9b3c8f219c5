/*
 * Turns the joints of a chain one at a time, from the last to the first, until the end is within
 * the tolerance of the target or the iterations run out. Each step reads a joint and its parent in
 * model space and swings the joint so that the end faces the target. Joints after the first are
 * also bent to correct the reach. Hinge limits come last, then the joint is written and the end is
 * read again, because the next joint has to start from the result.
 */
#include "animgraph/convars.h"
#include "animgraph/ik/iksolvers.h"
#include "mathlib/compare.h"

namespace IK {

namespace {

constexpr float kRadiansToDegrees = 57.295776f;

Vector RemoveAlong(const Vector& v, const Vector& axis) { return v - axis * DotProduct(v, axis); }
// Above 1 gives 0; below -1, and for NaN too, gives pi. A distance that can't be met thus ends in
// a straight or a folded joint.
float Acos(float cosine) { return std::acos(cosine >= -1 ? std::min(cosine, 1.0f) : -1); }

void Turn(CTransform& joint, const Vector& axis, float radians) {
    // A zero axis or an angle that isn't finite would spoil the orientation, so the joint stays as
    // it is.
    if (axis == Vector() || !std::isfinite(radians)) return;
    joint.orientation = QuaternionMultiply(AxisAngleQuaternion(radians * kRadiansToDegrees, axis), joint.orientation);
}

// What the joint turns about.
Vector GetAxis(const IKChainData& chain, const IKChainJointData& joint, const CTransform& bone,
               const CTransform& parent, const Vector& toEnd, const Vector& toTarget) {
    if (chain.m_bUseNewPoleVectorForAxis) return chain.GetPoleVectorDirection(bone);
    // Turned by the parent's orientation and not the joint's own, so the axis holds still while
    // the joint turns about it.
    if (joint.HasHingeConstraint()) return QuaternionRotate(parent.orientation, joint.GetHingeAxis());
    return VectorNormalized(CrossProduct(toTarget, toEnd));
}

// Closes or opens the angle between the bone above and the rest of the chain, so that the end gets as far as the
// target.
void Bend(CTransform& joint, const CTransform& parent, const Vector& end, const Vector& target, const Vector& axis,
          float weight) {
    // A turn about the axis can't change what lies along it, so all three lengths are measured
    // across it.
    const Vector above = RemoveAlong(joint.position - parent.position, axis);
    const Vector rest = RemoveAlong(end - joint.position, axis), wanted = RemoveAlong(target - parent.position, axis);
    const float cosine = DotProduct(VectorNormalized(above), VectorNormalized(rest));
    // Bones in line have no cross product to turn about, so the given axis then decides the side
    // of the bend.
    const bool isStraight = AlmostEqual(cosine, 1, 10);
    const float now = isStraight ? 0 : Acos(cosine);
    // The angle is 0 for a straight joint. With 3 above, 4 in the rest and a target 5 away, (25 -
    // 9 - 16) / 24 = 0 gives 90 degrees; from 7 on the joint is straight.
    const float next =
        Acos((wanted.LengthSqr() - above.LengthSqr() - rest.LengthSqr()) / (2 * above.Length() * rest.Length()));
    Turn(joint, VectorNormalized(isStraight ? axis : CrossProduct(above, rest)), (next - now) * weight);
}

void LimitHinge(CTransform& bone, const CTransform& parent, const Vector& bindDirection, const Vector& axis,
                const IKChainJointData& joint) {
    for (const auto& constraint : joint.m_JointConstraintData) {
        const auto* hinge = dynamic_cast<const CIKJointConstraintData_Hinge*>(constraint.Get());
        if (!hinge) continue;
        // Tells how far the bone is turned from its parent about the axis, 0 when both have the
        // same orientation. With limits of 0 and 1.5, an angle of 1.8 gives a correction of -0.3.
        const float angle = SignedAngleAroundAxis(QuaternionRotate(parent.orientation, bindDirection),
                                                  QuaternionRotate(bone.orientation, bindDirection),
                                                  axis);
        const float correction = angle < hinge->m_flMinRadians   ? hinge->m_flMinRadians - angle
                                 : angle > hinge->m_flMaxRadians ? hinge->m_flMaxRadians - angle
                                                                 : 0;
        if (std::abs(correction) > 0.001f) Turn(bone, axis, correction);
        // The first hinge decides, and later ones aren't looked at.
        return;
    }
}

} // namespace

// Without a valid attachment the chain must have at least one joint.
Vector GetChainEnd(const IKChainData& chain, const IPoseAccessor& pose) {
    const CAnimAttachment& attachment = chain.m_EndEffectorFixedOffsetAttachment.m_Attachment;
    return attachment.IsValid() ? attachment.GetModelSpaceTransform(pose).position
                                : pose.GetModelSpaceTransform(chain.m_Joints.back().m_Bone.m_nIndex).position;
}

void SolveCCD(const IKChainData& chain, const Vector& target, IPoseAccessor& pose, const CCDOptions& options) {
    if (chain.m_Joints.IsEmpty()) return;
    // The last joint only turns when something is fixed to it.
    const int count = chain.m_Joints.Count() - !chain.m_EndEffectorFixedOffsetAttachment.m_Attachment.IsValid();
    Vector end = GetChainEnd(chain, pose);
    const int iterations = std::min(options.iterations, 100); // files may have any number
    for (int iteration = 0; iteration < iterations; ++iteration)
        for (int i = count - 1; i >= 0; --i) {
            const IKChainJointData& joint = chain.m_Joints[i];
            // For the first joint this asks for -1, which is the chain's parent joint.
            const int parentBone = chain.GetJointBoneIndex(pose.GetModel(), i - 1);
            if (joint.m_Bone.m_nIndex < 0 || parentBone < 0) continue;
            CTransform bone = pose.GetModelSpaceTransform(joint.m_Bone.m_nIndex);
            const CTransform parent = pose.GetModelSpaceTransform(parentBone);
            const Vector bindDirection = VectorNormalized(ConcatCTransforms(InvertCTransform(parent), bone).position);
            const Vector toEnd = VectorNormalized(end - bone.position);
            const Vector toTarget = VectorNormalized(target - bone.position);
            const Vector axis = GetAxis(chain, joint, bone, parent, toEnd, toTarget);

            // Gentle at first, so that all joints take part.
            const float share = 1.0f / float(count);
            // With 4 joints and 10 iterations, the first pass goes 0.25 + 0.75 * 0.1 = 0.325 of
            // the way and the last goes all of it.
            const float weight = share + (1 - share) * float(iteration + 1) / float(iterations);
            Quaternion swing; // none when the end is in line with the target already
            // The first joint may swing in any direction, the others only about their axis.
            if (i == 0)
                swing = RotationBetweenVectors(toEnd, toTarget);
            else if (axis != Vector())
                swing = AxisAngleQuaternion(SignedAngleAroundAxis(toEnd, toTarget, axis) * kRadiansToDegrees, axis);
            const Quaternion turn = QuaternionScale(swing, weight);
            bone.orientation = QuaternionMultiply(turn, bone.orientation);
            if (i > 0) {
                // The pose doesn't have this swing yet, so the end is carried along here for Bend.
                const Vector newEnd = bone.position + QuaternionRotate(turn, end - bone.position);
                Bend(bone, parent, newEnd, target, axis, weight);
            }
            // After swing and bend, since either can take the joint past its limits.
            if (ik_constraints_enabled.GetOrDefault()) LimitHinge(bone, parent, bindDirection, axis, joint);
            pose.SetModelSpaceTransform(joint.m_Bone.m_nIndex, bone);
            end = GetChainEnd(chain, pose);
            // Tested after each joint that was written, so one joint is worked on even if the end
            // starts at the target.
            if ((end - target).Length() <= options.tolerance) return;
        }
}

} // namespace IK
