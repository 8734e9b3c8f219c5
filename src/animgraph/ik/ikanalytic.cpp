/*
 * Moves the joints of three- and four-joint chains so that the end reaches for a target. Each
 * solver reads copies of its joints, moves and turns them, and writes them back from the root to
 * the end, where the last joint takes the target's orientation. SolveTwoBone hands its limb to
 * SolveLimb and SolvePerlin leaves the bend to BendLimb. SolveDogLeg runs SolveLimb twice, first
 * with an added middle joint and then on the hip, knee and ankle. SolveLimb turns only the first
 * two joints, so the third one's orientation is up to its caller.
 */
#include "animgraph/convars.h"
#include "animgraph/ik/iksolvers.h"
#include "mathlib/compare.h"

// The solvers work on copies of the joints in the world, and write them back at the end.

namespace IK {

namespace {

constexpr float kRadiansToDegrees = 57.295776f;

// A ratio of 0 / 0, which a bone without length can give, fails the comparison and counts as -1,
// so the result is 180 degrees and not NaN.
float AcosDegrees(float cosine) { // of a triangle that can't exist: that of a flat one
    return std::acos(cosine >= -1 ? std::min(cosine, 1.0f) : -1) * kRadiansToDegrees;
}

// From point to point; the last way has the label.
void DrawWay(IAnimationDebugRenderer& renderer, std::initializer_list<Vector> points, Color color, const char* label) {
    for (auto to = points.begin() + 1; to != points.end(); ++to)
        renderer.DrawLine(to[-1], *to, color, to + 1 == points.end() ? label : "");
}

struct Limb { // three joints one after the other
    CTransform root, middle, end;
};

// Turns the whole limb about its root as one rigid piece. Bone lengths and bend stay as they are,
// and the end comes to lie on the line from the root to the target, as far out as before.
void AimLimb(Limb& limb, const Vector& target) {
    const Vector start = limb.root.position;
    const Quaternion swing =
        RotationBetweenVectors(VectorNormalized(limb.end.position - start), VectorNormalized(target - start));
    for (CTransform* joint : {&limb.root, &limb.middle, &limb.end}) {
        joint->position = start + QuaternionRotate(swing, joint->position - start);
        joint->orientation = QuaternionMultiply(swing, joint->orientation);
    }
}

// In a way that the limb can bend about it while it reaches along the direction.
Vector MakePerpendicular(const Vector& axis, const Vector& direction) {
    // Takes away the part of the candidate that lies along the direction and keeps the rest,
    // unless almost nothing is left. With both axis and direction (0, 1, 0), the first two
    // candidates leave zero and Z is taken.
    for (const Vector& candidate : {axis, Vector(0, 1, 0), Vector(0, 0, 1)}) {
        const Vector across = candidate - direction * DotProduct(candidate, direction);
        if (across.LengthSqr() > 1e-6f) return VectorNormalized(across);
    }
    // Y and Z can't both be parallel to one direction, so only values that aren't finite get here.
    return axis;
}

// Bends the limb in its own plane, by the law of cosines; a straight one bends about the axis.
void SolveLimb(Limb& limb, const Vector& target, const Vector& straightAxis, bool positiveX,
               IAnimationDebugRenderer* renderer) {
    const auto [green, yellow, orange, cyan, purple, white] = kDebugColors;
    if (renderer) {
        DrawWay(*renderer, {limb.root.position, limb.middle.position, limb.end.position}, yellow, "Original");
        renderer->DrawSphere(target, 0.25f, purple, "Target");
    }
    const Vector upper = limb.middle.position - limb.root.position, lower = limb.end.position - limb.middle.position;
    const Vector way = target - limb.root.position, direction = VectorNormalized(way);
    const float a = upper.Length(), b = lower.Length(), c = way.Length();
    // For bones of 3 and 4 and a target 5 away, the angle at the root is acos(18 / 30), about 53.1
    // degrees, and the one at the middle joint is 90. A target 8 away gives cosines above 1 and
    // below -1, hence 0 and 180: the limb is stretched out towards the target and stops short of
    // it.
    const float atRoot = AcosDegrees((a * a + c * c - b * b) / (2 * a * c));
    const float atMiddle = AcosDegrees((a * a + b * b - c * c) / (2 * a * b));

    const Vector upperDirection = VectorNormalized(upper), lowerDirection = VectorNormalized(lower);
    // The absolute value also catches a limb that is folded back on itself. In both cases the
    // cross product of the bones has no usable direction.
    const bool isStraight = AlmostEqual(std::abs(DotProduct(upperDirection, lowerDirection)), 1, 10);
    // In this order the product is the axis about which a positive turn leads from the line
    // between root and end to the upper bone. That keeps the bend on its present side; the other
    // order would flip it.
    const Vector across = VectorNormalized(CrossProduct(lower, upper));
    const Vector now = VectorNormalized(limb.end.position - limb.root.position);
    // The axis belongs to the old line from root to end, so it swings with that line to the new
    // direction. It must be perpendicular to that direction, or the turns below would leave the
    // plane and miss the target.
    const Vector axis = MakePerpendicular(
        isStraight ? straightAxis : QuaternionRotate(RotationBetweenVectors(now, direction), across), direction);

    const auto along = [&](float degrees) { return QuaternionRotate(AxisAngleQuaternion(degrees, axis), direction); };
    // The lower bone turns back from the upper one by 180 degrees less the middle angle. With 53.1
    // and 90 the sum is 323.1, the same as -36.9, and the bones reach 3 * 0.6 + 4 * 0.8 = 5 along
    // the direction.
    const Vector newUpper = along(atRoot) * a, newLower = along(atRoot + atMiddle + 180) * b;
    limb.middle.position = limb.root.position + newUpper;
    limb.end.position = limb.middle.position + newLower;
    AimBoneAlongDirection(limb.root, newUpper, positiveX);
    AimBoneAlongDirection(limb.middle, newLower, positiveX);
    if (!renderer) return;
    renderer->DrawLine(limb.root.position, limb.root.position + axis * 40.0f, cyan, "Plane normal");
    DrawWay(*renderer, {limb.root.position, limb.middle.position, limb.end.position}, green, "End Effector Post Solve");
    for (const CTransform& joint : {limb.root, limb.middle, limb.end})
        renderer->DrawSphere(joint.position, 0.25f, green, "");
}

// The joints of a chain, counted from its end: 1 is the last.
class Joints {
public:
    Joints(const IKChainData& chain, IPoseAccessor& pose) : m_Chain(chain), m_Pose(pose) {}
    // In a chain of three joints, 3 gives index 0 and 1 gives index 2. The chain must have at
    // least fromEnd joints; of a longer one the solvers use the last joints.
    const IKChainJointData& operator[](int fromEnd) const {
        return m_Chain.m_Joints[m_Chain.m_Joints.Count() - fromEnd];
    }
    CTransform Read(int fromEnd) const { return m_Pose.GetWorldSpaceTransform((*this)[fromEnd].m_Bone.m_nIndex); }
    void Write(int fromEnd, const CTransform& joint) {
        m_Pose.SetWorldSpaceTransform((*this)[fromEnd].m_Bone.m_nIndex, joint);
    }

private:
    // Both are references, so this object must not outlive the chain or the pose.
    const IKChainData& m_Chain;
    IPoseAccessor& m_Pose;
};

Vector GetPoleVector(const IKChainData& chain, const CTransform& root, const CTransform& middle) {
    const CTransform relative = ConcatCTransforms(middle, InvertCTransform(root));
    return QuaternionRotate(root.orientation, chain.GetPoleVectorDirection(relative));
}

// Puts the far end of a bone into the plane through fromFlat. The distance comes from the points
// before flattening, so the bone keeps its length.
Vector Flatten(const Vector& from, const Vector& to, const Vector& fromFlat, const Vector& normal) {
    return ProjectPointOntoPlaneAtDistance(normal, fromFlat, to, (to - from).Length());
}

} // namespace

// --- Three joints ---------------------------------------------------------------------------------------

bool SolveTwoBone(const IKChainData& chain, const CTransform& target, IPoseAccessor& pose,
                  IAnimationDebugRenderer* renderer) {
    Joints joints(chain, pose);
    Limb limb{joints.Read(3), joints.Read(2), joints.Read(1)};
    // Taken before SolveLimb changes the middle joint's orientation. It matters only for a
    // straight limb, since a bent one has a plane of its own.
    const Vector hinge = QuaternionRotate(limb.middle.orientation, joints[2].GetHingeAxis());
    SolveLimb(limb,
              target.position,
              chain.m_bUseNewPoleVectorForAxis ? GetPoleVector(chain, limb.root, limb.middle) : hinge,
              chain.m_bDoBonesOrientAlongPositiveX,
              animgraph_ik_debug.GetOrDefault() && chain.PassesDebugChainFilter() ? renderer : nullptr);
    limb.end.orientation = target.orientation;
    joints.Write(3, limb.root);
    joints.Write(2, limb.middle);
    joints.Write(1, limb.end);
    return true;
}

// Bends towards where the middle joint points now.
bool SolvePerlin(const IKChainData& chain, const CTransform& target, IPoseAccessor& pose) {
    Joints joints(chain, pose);
    Limb limb{joints.Read(3), joints.Read(2), joints.Read(1)};
    const bool hasHinge = joints[2].HasHingeConstraint();
    if (hasHinge) AimLimb(limb, target.position); // so that it bends to the side that it does now
    Vector knee = VectorNormalized(limb.middle.position - limb.root.position);
    // The knee direction of a straight limb lies along the limb and favours no side. A small part
    // at right angles to both hinge and bone picks one, and at a thousandth it hardly alters a
    // limb that is already bent.
    if (hasHinge) // for a straight limb
        knee += CrossProduct(QuaternionRotate(limb.middle.orientation, joints[2].GetHingeAxis()), knee) * 0.001f;
    // The pose hasn't been written yet, so a failed solve leaves it as it was.
    if (!BendLimb(limb.root, limb.middle, limb.end, target.position, knee, chain.m_bDoBonesOrientAlongPositiveX))
        return false;
    joints.Write(3, limb.root);
    joints.Write(2, limb.middle);
    joints.Write(1, {limb.end.position, limb.end.scale, target.orientation});
    return true;
}

// --- Four joints ----------------------------------------------------------------------------------------

// The foot's line goes on to a joint that isn't there. With it, the leg is a limb of two bones, and the ankle then lies
// on the line from its end.
bool SolveDogLeg(const IKChainData& chain, const CTransform& target, IPoseAccessor& pose,
                 IAnimationDebugRenderer* renderer) {
    const auto [green, yellow, orange, cyan, purple, white] = kDebugColors;
    // Each bit turns on one group of drawings: 5 shows groups 0 and 2. Without a renderer the
    // value is 0, so isShown also guards the uses of the pointer.
    const int shown = renderer && chain.PassesDebugChainFilter() ? ik_debug_dogleg3bone.GetOrDefault() : 0;
    const auto isShown = [&](int group) { return (shown >> group & 1) != 0; };

    Joints joints(chain, pose);
    const bool positiveX = chain.m_bDoBonesOrientAlongPositiveX;
    CTransform hip = joints.Read(4), knee = joints.Read(3), ankle = joints.Read(2), toe = joints.Read(1);
    const Vector start = hip.position;
    const float thigh = (knee.position - start).Length(), foot = (toe.position - ankle.position).Length();
    // From the toe through the ankle and on by the length of the thigh. With a thigh of 20 and a
    // foot of 5, the added joint is 25 from the toe and 20 past the ankle.
    const Vector extended = toe.position + VectorNormalized(ankle.position - toe.position) * (thigh + foot);
    if (isShown(0)) DrawWay(*renderer, {start, knee.position, ankle.position, toe.position}, cyan, "Original Joint");
    if (isShown(1)) {
        const Vector toAnkle = VectorNormalized(ankle.position - extended), toHip = VectorNormalized(start - extended);
        const float degrees = AcosDegrees(DotProduct(toAnkle, toHip));
        renderer->DrawLine(
            start, extended, purple, CUtlString::CreateFormatted("Virtual Joint: %.2f degrees", degrees));
        renderer->DrawLine(extended, toe.position, purple, "");
    }

    const Vector toToe = VectorNormalized(toe.position - start), toExtended = VectorNormalized(extended - start);
    // Normally the plane goes through the hip, the added joint and the toe. When the last two are
    // within about 2.6 degrees of each other as seen from the hip, their cross product is too
    // small to rely on, and the knee's hinge axis is used.
    const Vector normal = chain.m_bUseNewPoleVectorForAxis ? GetPoleVector(chain, hip, knee)
                          : DotProduct(toToe, toExtended) > 0.999f
                              ? QuaternionRotate(knee.orientation, joints[3].GetHingeAxis())
                              : VectorNormalized(CrossProduct(start - extended, toe.position - extended));

    // Into one plane, and there towards the target.
    const Vector flatKnee = Flatten(start, knee.position, start, normal);
    // Each bone starts at the flattened end of the one before, so these must run in order from hip
    // to toe.
    const Vector flatAnkle = Flatten(knee.position, ankle.position, flatKnee, normal);
    const Vector flatToe = Flatten(ankle.position, toe.position, flatAnkle, normal);
    // Only the distance to the hip is kept here. The one to the toe may change, and SolveLimb
    // measures it anew.
    const Vector flatExtended = Flatten(start, extended, start, normal);
    const Quaternion swing =
        RotationBetweenVectors(VectorNormalized(flatToe - start), VectorNormalized(target.position - start));
    const auto swung = [&](const Vector& point) { return start + QuaternionRotate(swing, point - start); };
    knee.position = swung(flatKnee);
    ankle.position = swung(flatAnkle);
    toe.position = swung(flatToe);
    // The added joint has no bone, so it gets a scale of 1 and a default orientation. Only its
    // position is read after the solve.
    Limb limb{hip, {swung(flatExtended), 1, {}}, toe};
    if (isShown(2)) {
        renderer->DrawLine(start, flatKnee, white, "vJOnPlane2");
        renderer->DrawLine(flatKnee, flatAnkle, white, "vJOnPlane3");
        renderer->DrawLine(flatAnkle, flatToe, white, "vJOnPlane4");
        renderer->DrawLine(start, flatExtended, white, "vVOnPlane1");
    }
    AimBoneAtPoint(limb.root, knee.position, positiveX);
    AimBoneAtPoint(knee, ankle.position, positiveX);
    AimBoneAtPoint(ankle, toe.position, positiveX);
    if (isShown(3)) DrawWay(*renderer, {start, knee.position, ankle.position, toe.position}, yellow, "Solved joint");

    // Hip to toe times hip to middle points the same way as lower times upper in SolveLimb, so
    // both agree on the side of the bend. Both solves use it when their limb is straight.
    const Vector hinge = VectorNormalized(CrossProduct(toe.position - start, limb.middle.position - start));
    SolveLimb(limb, target.position, hinge, positiveX, isShown(4) ? renderer : nullptr);
    toe.position = limb.end.position;
    if (isShown(5)) {
        renderer->DrawLine(start, start + hinge * 40.0f, white, "Fallback hinge");
        DrawWay(*renderer, {start, limb.middle.position, toe.position}, white, "Virtual 2-bone");
        renderer->DrawSphere(target.position, 0.5f, purple, "Target");
    }

    // Kept apart because SolveLimb changes its limb in place.
    const Limb flat{limb.root, knee, ankle};
    Limb leg = flat;
    // The ankle's goal is on the line from the toe to the added joint, at the foot's length from
    // the toe. Thigh and shin bend to get it there.
    SolveLimb(leg,
              toe.position + VectorNormalized(limb.middle.position - toe.position) * foot,
              hinge,
              positiveX,
              isShown(6) ? renderer : nullptr);
    // If the ankle got to its goal, this leaves the toe where it is. If thigh and shin are too
    // short, the toe moves in towards the ankle, so that the foot keeps its length and doesn't
    // stretch.
    toe.position = leg.end.position + VectorNormalized(toe.position - leg.end.position) * foot; // out of reach, too
    AimBoneAtPoint(leg.end, toe.position, positiveX);
    if (!ik_debug_dogleg3bone_enabled.GetOrDefault()) leg = flat;
    if (isShown(7)) DrawWay(*renderer, {start, leg.middle.position, leg.end.position, toe.position}, green, "Solved");
    joints.Write(4, leg.root);
    joints.Write(3, leg.middle);
    joints.Write(2, leg.end);
    joints.Write(1, {toe.position, toe.scale, target.orientation});
    return true;
}

} // namespace IK
