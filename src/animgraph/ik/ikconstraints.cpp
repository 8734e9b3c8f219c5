/*
 * Works out where a joint may be when a hinge or a plane limits it. Both ApplyConstraint methods
 * fetch the joint, its parent and its grandparent from the pose, put the limit at the parent's
 * position with the grandparent's orientation, and leave the geometry to the free functions, which
 * know nothing of chains. They return a transform and don't write to the pose; that is up to the
 * caller. The geometry counts on unit normals and axes.
 */
#include "animgraph/convars.h"
#include "animgraph/debug/debugrenderer.h"
#include "animgraph/ik/ikchain.h"
#include "mathlib/ray.h"

#include <algorithm>
#include <cmath>

static constexpr EnumRow kHingeAxes[] = {{0, "Left"}, {1, "Right"}, {2, "Up"}, {3, "Down"}};
constinit const EnumInfo enumInfo_HingeAxis{"HingeAxis", sizeof(HingeAxis), kHingeAxes, {.anyCase = true}};
CLASS(IIKJointConstraintData, void)
CLASS(CIKJointConstraintData_Hinge, IIKJointConstraintData, .missingMembersAreNull = true)
CLASS(CIKJointConstraintData_Plane, IIKJointConstraintData, .load = CALL(CIKJointConstraintData_Plane::NormalizePlane))

namespace {

// The parent's position is the pivot. The limits hang on the grandparent's orientation, so they
// don't turn along with the bone that they limit.
struct JointTransforms {
    CTransform joint, parent, grandparent;
};

// False when the chain has no such joint or it has no parent.
bool GetTransforms(const IKChainData& chain, int joint, const IPoseAccessor& pose, JointTransforms& transforms) {
    if (!chain.m_Joints.IsValidIndex(joint)) return false;
    // For the first joint this asks for -1, the joint above the chain, and the grandparent below
    // is -2, the parent of that joint's bone.
    const int parent = chain.GetJointBoneIndex(pose.GetModel(), joint - 1);
    if (parent < 0) return false;
    const int grandparent = chain.GetJointBoneIndex(pose.GetModel(), joint - 2);
    transforms = {pose.GetWorldSpaceTransform(chain.m_Joints[joint].m_Bone.m_nIndex),
                  pose.GetWorldSpaceTransform(parent),
                  pose.GetWorldSpaceTransform(grandparent)};
    return true;
}

} // namespace

// --- Hinges -------------------------------------------------------------------------------------------------

Vector CIKJointConstraintData_Hinge::GetHingeAxis() const {
    switch (m_HingeAxis) {
    case HingeAxis::Right: return {0, -1, 0};
    case HingeAxis::Up: return {0, 0, 1};
    case HingeAxis::Down: return {0, 0, -1};
    default: return {0, 1, 0};
    }
}

// Takes out the part along the normal, which must have unit length, and stretches the rest to the
// distance.
Vector ProjectPointOntoPlaneAtDistance(const Vector& normal, const Vector& origin, const Vector& point,
                                       float distance) {
    const Vector v = point - origin;
    return origin + VectorNormalized(v - DotProduct(v, normal) * normal) * distance;
}

Vector ConstrainPointToHinge(const Vector& axis, const Vector& pivot, const Vector& zeroDirection, float minDegrees,
                             float maxDegrees, const Vector& point) {
    const float radius = (point - pivot).Length();
    const Vector direction = VectorNormalized(ProjectPointOntoPlaneAtDistance(axis, pivot, point, radius) - pivot);
    float angle = std::acos(std::clamp(DotProduct(direction, zeroDirection), -1.0f, 1.0f)) * kRadiansToDegrees;
    // The arc cosine gives 0 to 180 whichever way the joint turned. The cross product tells the
    // side, so 90 degrees against the axis become 270.
    if (DotProduct(axis, CrossProduct(zeroDirection, direction)) < 0) angle = 360 - angle;

    float beyondMin = std::fmod(angle - minDegrees, 360.0f);
    if (beyondMin < 0) beyondMin += 360;
    const float range = maxDegrees - minDegrees;
    // The gap outside the range is split in the middle. With limits of -90 and 90, an angle of 200
    // is 290 beyond the minimum; the gap runs from 180 to 360 and its middle is 270, so the joint
    // goes to -90. An angle of 120 is 210 beyond it and goes to 90.
    if (beyondMin > range) beyondMin = beyondMin >= range + (360 - range) * 0.5f ? 0 : range;
    return pivot + QuaternionRotate(AxisAngleQuaternion(minDegrees + beyondMin, axis), zeroDirection * radius);
}

// Takes just the position from the proposed place; scale and orientation are those that the joint
// has in the pose. Without a parent the proposal comes back unchanged.
CTransform CIKJointConstraintData_Hinge::ApplyConstraint(const IKChainData& chain, const CTransform& proposed,
                                                         int joint, const IPoseAccessor& pose,
                                                         IAnimationDebugRenderer* renderer, int debugLevel) const {
    JointTransforms now;
    if (!GetTransforms(chain, joint, pose, now)) return proposed;
    const int onlyBone = ik_hinge_debug_bone_index.GetOrDefault();
    if (debugLevel <= 0 || (onlyBone != -1 && onlyBone != chain.m_Joints[joint].m_Bone.m_nIndex)) renderer = nullptr;

    const Vector pivot = now.parent.position;
    const Vector zero = VectorNormalized(pivot - now.grandparent.position);
    const Vector axis = VectorNormalized(QuaternionRotate(now.grandparent.orientation, GetHingeAxis()));
    const Vector constrained = ConstrainPointToHinge(
        axis, pivot, zero, m_flMinRadians * kRadiansToDegrees, m_flMaxRadians * kRadiansToDegrees, proposed.position);

    if (renderer) {
        const auto [green, yellow, orange, cyan, purple, white] = kDebugColors;
        renderer->DrawSphere(pivot, 1.25f, green, "Parent");
        renderer->DrawSphere(now.joint.position, 1.25f, yellow, "to constrain");
        renderer->DrawLine(pivot, pivot + 100 * zero, cyan, "zero dir");
        renderer->DrawLine(pivot, now.joint.position, green, "");
        renderer->DrawLine(pivot, pivot + 100 * axis, yellow, "");
        renderer->DrawArc(pivot,
                          QuaternionRotate(AxisAngleQuaternion(m_flMinRadians * kRadiansToDegrees, axis), zero),
                          axis,
                          m_flMaxRadians - m_flMinRadians,
                          (pivot - now.joint.position).Length(),
                          white,
                          "");
        renderer->DrawLine(pivot, constrained, purple, "parent to constrained");
    }
    return {constrained, now.joint.scale, now.joint.orientation};
}

// --- Planes -------------------------------------------------------------------------------------------------

void CIKJointConstraintData_Plane::NormalizePlane(CKV3TransferLoadContext&) {
    Vector normal = m_Plane.XYZ();
    // Catches NaN as well as zero. The distance isn't scaled with the normal: (0, 0, 2, 4) becomes
    // (0, 0, 1, 4).
    if (!(VectorNormalize(normal) > 0)) normal = {0, 0, 1};
    m_Plane = {normal.x, normal.y, normal.z, m_Plane.w};
}

// Swings the point about the pivot into the plane, at its old distance from the pivot. `out` has
// to be written last, because ApplyConstraint passes the same vector as point and as out.
bool ConstrainPointToPlane(const Vector& pivot, const Vector& point, const Vector4D& plane,
                           const Vector& fallbackDirection, Vector& out) {
    const Vector normal = plane.XYZ(), reference = normal * plane.w;
    const float cosine = DotProduct(normal, VectorNormalized(point - reference));
    if (cosine >= 0) return false;

    // Where the way from the pivot to the point goes through the plane.
    const float pivotDistance = DotProduct(normal, pivot) - plane.w;
    const float pointDistance = DotProduct(normal, point) - plane.w;
    Vector crossing = pivot;
    if (std::abs(pivotDistance - pointDistance) >= 0.001f) {
        const float t = pivotDistance / (pivotDistance - pointDistance);
        // With the pivot 2 in front and the point 2 behind, t is 0.5. A pivot that is itself
        // behind the plane gives a t outside 0 to 1, and the point is left where it is.
        if (!(t >= 0 && t <= 1)) return false;
        crossing = VectorLerp(pivot, point, t);
    } else if (std::abs(pivotDistance) >= 0.001f) {
        return false;
    }

    const Vector onPlane = point - normal * DotProduct(normal, point - reference);
    const Vector direction = cosine >= -0.999f ? VectorNormalized(onPlane - crossing) : fallbackDirection;
    float t1, t2;
    if (!IntersectRayWithSphere(crossing, direction, pivot, (pivot - point).Length(), t1, t2)) return false;
    // Unless the fallback is used, the smaller step leads to the point's side. For the plane z =
    // 0, a pivot at (0, 0, 2) and a point at (3, 0, -2), the crossing is (1.5, 0, 0) and the
    // radius 5. The steps are about -6.08 and 3.08, so the point goes to about (4.58, 0, 0).
    out = crossing + direction * (std::abs(t1) < std::abs(t2) ? t1 : t2);
    return true;
}

CTransform CIKJointConstraintData_Plane::ApplyConstraint(const IKChainData& chain, const CTransform& proposed,
                                                         int joint, const IPoseAccessor& pose, IAnimationDebugRenderer*,
                                                         int) const {
    JointTransforms now;
    if (!GetTransforms(chain, joint, pose, now)) return proposed;
    Vector4D plane;
    CTransformPlane(plane, {now.parent.position, 1, now.grandparent.orientation}, m_Plane);
    // The result can be ignored: on false the joint keeps its place from the pose.
    ConstrainPointToPlane(now.parent.position, now.joint.position, plane, {1, 0, 0}, now.joint.position);
    return now.joint;
}
