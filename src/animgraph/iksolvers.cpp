/*
 * Solves a chain towards a target in the world, by the solver that SolveChain picks. The two-bone
 * and dog-leg solvers come down to SolveLimb, which lays three joints out as a triangle, while the
 * Perlin one leaves that to BendLimb; all three reach the pose through Joints, whose copies share
 * it. A FABRIKSolver instead moves the joints in the pose itself, pass after pass, and needs the
 * lengths and places that its constructor records before anything moves. Only a closed solution
 * that succeeds goes on to the drawn limits and the final aim.
 */
#include "animgraph/iksolvers.h"

#include "animgraph/convars.h"
#include "mathlib/compare.h"

// Solvers work on copies of the joints in the world, and write them back at the end.

namespace IK {

namespace {

constexpr float kRadiansToDegrees = 57.295776f;

float AcosDegrees(float cosine) { // of a triangle that can't exist: that of a flat one
    // A cosine of 1.2 gives 0 degrees and one of -1.9 gives 180. A NaN fails the comparison and
    // gives 180 too.
    return std::acos(cosine >= -1 ? std::min(cosine, 1.0f) : -1) * kRadiansToDegrees;
}

struct Limb { // three joints one after the other
    CTransform root, middle, end;
};

// In a way that the limb can bend about it while it reaches along the direction.
Vector MakePerpendicular(const Vector& axis, const Vector& direction) {
    // Y and Z stand in when the axis runs along the direction. A unit direction can't run along
    // both, so one candidate keeps a part across it.
    for (const Vector& candidate : {axis, Vector(0, 1, 0), Vector(0, 0, 1)}) {
        const Vector across = candidate - direction * DotProduct(candidate, direction);
        if (across.LengthSqr() > 1e-6f) return VectorNormalized(across);
    }
    return axis;
}

// Bends the limb in its own plane, by the law of cosines; a straight one bends about the axis.
void SolveLimb(Limb& limb, const Vector& target, const Vector& straightAxis, bool positiveX) {
    const Vector upper = limb.middle.position - limb.root.position, lower = limb.end.position - limb.middle.position;
    const Vector way = target - limb.root.position, direction = VectorNormalized(way);
    const float a = upper.Length(), b = lower.Length(), c = way.Length();
    // Bones of 3 and 4 with a target at 5 give 53.13 degrees at the root and 90 in the middle.
    // With two bones of 5 and a target at 12 the cosines are 1.2 and -1.88, so the angles become 0
    // and 180, and the limb points straight at the target and ends 2 short.
    const float atRoot = AcosDegrees((a * a + c * c - b * b) / (2 * a * c));
    const float atMiddle = AcosDegrees((a * a + b * b - c * c) / (2 * a * b));

    const Vector upperDirection = VectorNormalized(upper), lowerDirection = VectorNormalized(lower);
    // The absolute value counts a limb folded back on itself as straight, since its cross product
    // tells no plane either.
    const bool isStraight = AlmostEqual(std::abs(DotProduct(upperDirection, lowerDirection)), 1, 10);
    // Lower before upper gives the sign with which a positive angle turns the upper bone to the
    // side it is on now. Swapped, the middle joint would jump to the other side.
    const Vector across = VectorNormalized(CrossProduct(lower, upper));
    const Vector now = VectorNormalized(limb.end.position - limb.root.position);
    // The plane was found for the old line from root to end, so its normal is swung along with
    // that line to the new one.
    const Vector axis = MakePerpendicular(
        isStraight ? straightAxis : QuaternionRotate(RotationBetweenVectors(now, direction), across), direction);

    const auto along = [&](float degrees) { return QuaternionRotate(AxisAngleQuaternion(degrees, axis), direction); };
    // The angle in the middle is measured from the bone that leads back to the root, hence the
    // 180. With bones of 3 and 4 and a target at 5, the lower bone points at 323.13 degrees, which
    // is -36.87, and the end lands at 5 on the direction.
    const Vector newUpper = along(atRoot) * a, newLower = along(atRoot + atMiddle + 180) * b;
    limb.middle.position = limb.root.position + newUpper;
    limb.end.position = limb.middle.position + newLower;
    AimBoneAlongDirection(limb.root, newUpper, positiveX);
    AimBoneAlongDirection(limb.middle, newLower, positiveX);
}

// The joints of a chain, counted from its end: 1 is the last.
class Joints {
public:
    Joints(const IKChainData& chain, IPoseAccessor& pose) : m_Chain(chain), m_Pose(pose) {}
    // A chain may have more joints than a solver takes: of five, 3 is index 2. The index isn't
    // checked here; the least counts in SolveChain keep it from going below 0.
    const IKChainJointData& operator[](int fromEnd) const {
        return m_Chain.m_Joints[m_Chain.m_Joints.Count() - fromEnd];
    }
    CTransform Read(int fromEnd) const { return m_Pose.GetWorldSpaceTransform((*this)[fromEnd].m_Bone.m_nIndex); }
    void Write(int fromEnd, const CTransform& joint) {
        m_Pose.SetWorldSpaceTransform((*this)[fromEnd].m_Bone.m_nIndex, joint);
    }

private:
    const IKChainData& m_Chain;
    IPoseAccessor& m_Pose;
};

// The direction is given in the root's space, and the root's orientation turns it to the world, so
// both transforms have to be those from before the solve.
Vector GetPoleVector(const IKChainData& chain, const CTransform& root, const CTransform& middle) {
    const CTransform relative = ConcatCTransforms(middle, InvertCTransform(root));
    return QuaternionRotate(root.orientation, chain.GetPoleVectorDirection(relative));
}

// --- Three joints ---------------------------------------------------------------------------------------

bool SolveTwoBone(const IKChainData& chain, const CTransform& target, Joints joints) {
    Limb limb{joints.Read(3), joints.Read(2), joints.Read(1)};
    // Matters only for a straight limb, since SolveLimb finds the plane of a bent one itself.
    const Vector hinge = QuaternionRotate(limb.middle.orientation, joints[2].GetHingeAxis());
    SolveLimb(limb,
              target.position,
              chain.m_bUseNewPoleVectorForAxis ? GetPoleVector(chain, limb.root, limb.middle) : hinge,
              chain.m_bDoBonesOrientAlongPositiveX);
    limb.end.orientation = target.orientation;
    // Root first: writing a joint carries those after it, which then get their own final places.
    joints.Write(3, limb.root);
    joints.Write(2, limb.middle);
    joints.Write(1, limb.end);
    return true;
}

// Bends towards where the middle joint points now.
bool SolvePerlin(const IKChainData& chain, const CTransform& target, Joints joints) {
    Limb limb{joints.Read(3), joints.Read(2), joints.Read(1)};
    // BendLimb drops the part of this that runs towards the target. A straight limb with the
    // target on its own line leaves nothing, and the solver gives up before it writes.
    const Vector knee = VectorNormalized(limb.middle.position - limb.root.position);
    if (!BendLimb(limb.root, limb.middle, limb.end, target.position, knee, chain.m_bDoBonesOrientAlongPositiveX))
        return false;
    joints.Write(3, limb.root);
    joints.Write(2, limb.middle);
    joints.Write(1, {limb.end.position, 1, target.orientation});
    return true;
}

// --- Four joints: a leg that stands on its toes ---------------------------------------------------------

Vector Flatten(const Vector& from, const Vector& to, const Vector& fromFlat, const Vector& normal) {
    // The distance is that of the original bone, so flattening turns a bone without shortening it,
    // as a plain projection would.
    return ProjectPointOntoPlaneAtDistance(normal, fromFlat, to, (to - from).Length());
}

// The foot's line goes on to a joint that isn't there. With it, the leg is a limb of two bones, and the ankle then lies
// on the line from its end.
bool SolveDogLeg(const IKChainData& chain, const CTransform& target, Joints joints) {
    const bool positiveX = chain.m_bDoBonesOrientAlongPositiveX;
    CTransform hip = joints.Read(4), knee = joints.Read(3), ankle = joints.Read(2), toe = joints.Read(1);
    const Vector start = hip.position;
    const float thigh = (knee.position - start).Length(), foot = (toe.position - ankle.position).Length();
    // With a thigh of 20 and a foot of 10, this point lies 30 from the toe and 20 past the ankle,
    // as far from the ankle as the knee is from the hip.
    const Vector extended = toe.position + VectorNormalized(ankle.position - toe.position) * (thigh + foot);

    const Vector toToe = VectorNormalized(toe.position - start), toExtended = VectorNormalized(extended - start);
    // Above a cosine of 0.999, an angle of about 2.6 degrees, hip, toe and extended point form too
    // thin a triangle for a steady normal, and the knee's hinge axis takes over.
    const Vector normal = chain.m_bUseNewPoleVectorForAxis ? GetPoleVector(chain, hip, knee)
                          : DotProduct(toToe, toExtended) > 0.999f
                              ? QuaternionRotate(knee.orientation, joints[3].GetHingeAxis())
                              : VectorNormalized(CrossProduct(start - extended, toe.position - extended));

    // Into one plane, and there towards the target.
    const Vector flatKnee = Flatten(start, knee.position, start, normal);
    // Starts from the flattened knee but measures from the original one; otherwise the bones would
    // come apart or change length.
    const Vector flatAnkle = Flatten(knee.position, ankle.position, flatKnee, normal);
    const Vector flatToe = Flatten(ankle.position, toe.position, flatAnkle, normal);
    const Quaternion swing =
        RotationBetweenVectors(VectorNormalized(flatToe - start), VectorNormalized(target.position - start));
    const auto swung = [&](const Vector& point) { return start + QuaternionRotate(swing, point - start); };
    knee.position = swung(flatKnee);
    ankle.position = swung(flatAnkle);
    toe.position = swung(flatToe);
    Limb limb{hip, {swung(Flatten(start, extended, start, normal)), 1, {}}, toe};
    AimBoneAtPoint(hip, knee.position, positiveX);
    AimBoneAtPoint(knee, ankle.position, positiveX);

    const Vector hinge = VectorNormalized(CrossProduct(toe.position - start, limb.middle.position - start));
    // The limb's copy of the hip dates from before AimBoneAtPoint turned it.
    limb.root = hip;
    SolveLimb(limb, target.position, hinge, positiveX);
    toe.position = limb.end.position;
    Limb upper{limb.root, knee, ankle};
    // The second bend takes hip, knee and ankle. The ankle's goal is one foot length from the toe
    // towards the extended point, so the toe stays where the first bend put it.
    SolveLimb(upper, toe.position + VectorNormalized(limb.middle.position - toe.position) * foot, hinge, positiveX);
    // SolveLimb aims only the first two joints, so the ankle still has to be turned to the toe.
    AimBoneAtPoint(upper.end, toe.position, positiveX);
    joints.Write(4, upper.root);
    joints.Write(3, upper.middle);
    joints.Write(2, upper.end);
    joints.Write(1, {toe.position, 1, target.orientation});
    return true;
}

// --- Any number of joints -------------------------------------------------------------------------------

// Keeps the roll that the bone had before.
Quaternion FaceWithOldRoll(const Vector& forward, const Quaternion& before) {
    const Quaternion turn = RotationBetweenVectors(QuaternionForward(before), forward);
    return QuaternionFromForwardUp(forward, QuaternionRotate(turn, QuaternionUp(before)));
}

// Pulls the chain to the target from its end, and back to where its root is, until both hold.
class FABRIKSolver {
public:
    FABRIKSolver(const IKChainData& chain, const CTransform& target, IPoseAccessor& pose,
                 IAnimationDebugRenderer* renderer)
        : m_Chain(chain), m_Target(target), m_Pose(pose), m_pRenderer(renderer), m_nLast(chain.m_Joints.Count() - 1) {
        for (int i = 0; i <= m_nLast; ++i) {
            m_Before.push_back(Read(i));
            m_Lengths.push_back(i > 0 ? (m_Before[i].position - m_Before[i - 1].position).Length() : 0);
            m_flLength += m_Lengths.back();
        }
    }

    bool Solve(int iterations) {
        const Vector way = m_Target.position - m_Before[0].position;
        if (way.Length() > m_flLength && !ik_constraints_enabled.GetOrDefault()) {
            StretchAlong(VectorNormalized(way));
        } else {
            constexpr int kMaxIterations = 20;
            // The cap applies to the console variable's count too: 50 gives 20 rounds. Zero or
            // less goes straight to Orient.
            for (int i = 0; i < std::min(iterations, kMaxIterations); ++i) {
                if (ik_fabrik_forwards_enabled.GetOrDefault()) {
                    if (ik_debug_fabrik_forwards_enabled.GetOrDefault()) PullEndToTarget();
                    if (ik_debug_fabrik_forwards_iterations.GetOrDefault() >> i & 1) Draw(kDebugColors[0]);
                }
                if (ik_fabrik_backwards_enabled.GetOrDefault()) {
                    if (ik_debug_fabrik_backwards_enabled.GetOrDefault()) PullRootBack();
                    if (ik_debug_fabrik_backwards_iterations.GetOrDefault() >> i & 1) Draw(kDebugColors[3]);
                }
                if (ik_fabrik_align_chain.GetOrDefault()) AimChainRootAtTarget(m_Chain, m_Pose, m_Target, nullptr);
                if ((Read(m_nLast).position - m_Target.position).LengthSqr() < 0.001f) break;
            }
        }
        Orient();
        return true;
    }

private:
    int Bone(int joint) const { return m_Chain.m_Joints[joint].m_Bone.m_nIndex; }
    CTransform Read(int joint) const { return m_Pose.GetWorldSpaceTransform(Bone(joint)); }
    void Draw(Color color) const { DrawChainDebug(m_pRenderer, m_Chain, m_Pose, color); }
    void Write(int joint, const CTransform& transform) { m_Pose.SetWorldSpaceTransform(Bone(joint), transform); }
    CTransform Constrain(int joint, const CTransform& proposed) {
        return ApplyJointConstraints(m_Chain, joint, proposed, m_Pose, true, nullptr);
    }
    static Vector PlaceAt(const Vector& from, const Vector& towards, float distance) {
        return from + VectorNormalized(towards - from) * distance;
    }

    void StretchAlong(const Vector& direction) {
        float distance = 0;
        for (int i = 1; i <= m_nLast; ++i) {
            CTransform joint = Read(i);
            // Lengths of 4 and 3 put the joints at 4 and 7 from the root, so a target at 10 leaves
            // the end 3 short.
            joint.position = m_Before[0].position + direction * (distance += m_Lengths[i]);
            Write(i, joint);
        }
    }
    void PullEndToTarget() {
        Vector place = m_Target.position;
        for (int i = m_nLast; i >= 0; --i) {
            CTransform joint = Read(i);
            joint.position = i == m_nLast ? place : PlaceAt(place, joint.position, m_Lengths[i + 1]);
            joint = Constrain(i, joint);
            Write(i, joint);
            // Taken after the constraint, which may have moved the joint; the next bone has to
            // start from where this one ended up.
            place = joint.position;
        }
    }
    void PullRootBack() {
        CTransform joint = Constrain(0, Read(0));
        joint.position = m_Before[0].position;
        Write(0, joint);
        for (int i = 1; i <= m_nLast; ++i) {
            const Vector place = joint.position;
            joint = Read(i);
            joint.position = PlaceAt(place, joint.position, m_Lengths[i]);
            joint = Constrain(i, joint);
        }
    }
    void Orient() {
        // Bones that run along negative X face away from their child: a child in the direction (1,
        // 0, 0) gives a forward of (-1, 0, 0).
        const float side = m_Chain.m_bDoBonesOrientAlongPositiveX ? 1 : -1;
        for (int i = 0; i < m_nLast; ++i) {
            const CTransform next = Read(i + 1);
            CTransform joint = Read(i);
            const Vector forward = VectorNormalized(next.position - joint.position) * side;
            if (forward != Vector()) joint.orientation = FaceWithOldRoll(forward, m_Before[i].orientation);
            Write(i, joint);
            Write(i + 1, next); // it was turned along
        }
        CTransform end = Read(m_nLast);
        end.orientation = FaceWithOldRoll(QuaternionForward(m_Target.orientation), m_Before[m_nLast].orientation);
        Write(m_nLast, end);
    }

    const IKChainData& m_Chain;
    const CTransform& m_Target;
    IPoseAccessor& m_Pose;
    IAnimationDebugRenderer* const m_pRenderer;
    const int m_nLast;
    std::vector<CTransform> m_Before;
    std::vector<float> m_Lengths; // of the bone before each joint
    float m_flLength = 0;
};

} // namespace

// --- The choice -----------------------------------------------------------------------------------------

bool SolveChain(const IKChainData& chain, const IKSolverSettings_t& settings, const CTransform& target,
                IPoseAccessor& pose, IAnimationDebugRenderer* renderer) {
    constexpr int kFewestJoints[] = {3, 3, 1, 4, 1}; // of each solver
    const int solver = int(settings.m_SolverType);
    if (!ik_enable.GetOrDefault() || solver < 0 || solver >= int(std::size(kFewestJoints)) ||
        chain.m_Joints.Count() < kFewestJoints[solver])
        return false;
    if (renderer && ik_debug_targets.GetOrDefault() && chain.PassesDebugChainFilter())
        renderer->DrawSphere(
            target.position, 0.25f, kDebugColors[0], ("IK Target: " + std::string(chain.m_Name)).c_str());

    // The solvers take this by value, so the const binds only this object; their copies can write,
    // and to the same pose.
    const Joints joints(chain, pose);
    bool solved = false;
    switch (settings.m_SolverType) {
    case IKSolverType::IKSOLVER_Perlin: solved = SolvePerlin(chain, target, joints); break;
    case IKSolverType::IKSOLVER_TwoBone: solved = SolveTwoBone(chain, target, joints); break;
    case IKSolverType::IKSOLVER_DogLeg3Bone: solved = SolveDogLeg(chain, target, joints); break;
    case IKSolverType::IKSOLVER_Fabrik: {
        const int override = ik_fabrik_override_num_iterations.GetOrDefault();
        return FABRIKSolver(chain, target, pose, renderer).Solve(override >= 0 ? override : settings.m_nNumIterations);
    }
    case IKSolverType::IKSOLVER_CCD: {
        const int shown = ik_debug_ccd.GetOrDefault(); // 1: before, 2: after
        if (shown & 1) DrawChainDebug(renderer, chain, pose, kDebugColors[3]);
        // SolveCCD works in the model's space: with an unturned, unscaled root at (100, 0, 0), a
        // target at (110, 0, 0) becomes (10, 0, 0).
        SolveCCD(chain,
                 InvertCTransform(pose.GetRootTransform()).TransformPoint(target.position),
                 pose,
                 {.iterations = settings.m_nNumIterations});
        if (shown & 2) DrawChainDebug(renderer, chain, pose, kDebugColors[0]);
        return true;
    }
    default: return false;
    }
    // Fabrik and CCD have returned by now, and so get neither the limits drawn here nor the final
    // aim.
    if (!solved) return false;
    const bool showsLimits = renderer && ik_debug_constraints.GetOrDefault() > 0;
    for (int i = 0; showsLimits && i < chain.m_Joints.Count(); ++i)
        ApplyJointConstraints(
            chain, i, pose.GetWorldSpaceTransform(chain.m_Joints[i].m_Bone.m_nIndex), pose, false, renderer);
    if (ik_final_fixup_enable.GetOrDefault()) AimChainRootAtTarget(chain, pose, target, renderer);
    return true;
}

} // namespace IK
