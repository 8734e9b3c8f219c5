/*
 * Bends a chain towards a target with whichever solver the settings name. SolveChain is the way
 * in: it turns down unknown solvers and chains that are too short, then hands the pose to a closed
 * solution, to SolveCCD or to a FABRIKSolver that lives for one call. The FABRIKSolver keeps the
 * joints' current places in the pose itself, so its passes, the constraints and the aiming of the
 * root build on each other. It stores only the start pose and the bone lengths, and Orient has to
 * run after the last pass, because it faces the bones along the places found.
 */
#include "animgraph/ik/iksolvers.h"

#include "animgraph/convars.h"

namespace IK {

namespace {

// Keeps the roll that the bone had before.
Quaternion FaceWithOldRoll(const Vector& forward, const Quaternion& before) {
    // The old up takes the same turn as the old forward, so it stays square to the new one. With
    // forward X and up Z before, a new forward of Z brings the up to -X; the old up itself would
    // lie along the forward and give no roll.
    const Quaternion turn = RotationBetweenVectors(QuaternionForward(before), forward);
    return QuaternionFromForwardUp(forward, QuaternionRotate(turn, QuaternionUp(before)));
}

// A leg or an arm has to reach its target, and bends in the plane of its hinge. In a tail or a spine, where each joint
// has one, it counts how far they turn.
bool IsLimbWithHinge(const IKChainData& chain) {
    // Three joints with two hinges pass, and so do five joints with one; five joints with three
    // hinges don't.
    const auto hinges = std::ranges::count_if(chain.m_Joints, &IKChainJointData::HasHingeConstraint);
    return hinges == 1 || (hinges > 0 && chain.m_Joints.Count() == 3);
}

// Pulls the chain to the target from its end, and back to where its root is, until both hold.
class FABRIKSolver {
public:
    // The order matters: the bend and the aim change the pose, and what is read after them becomes
    // the start that Solve anchors the root to and Orient takes the roll from. Chain, target and
    // pose are held by reference and have to outlive the solver.
    FABRIKSolver(const IKChainData& chain, const CTransform& target, IPoseAccessor& pose,
                 IAnimationDebugRenderer* renderer)
        : m_Chain(chain), m_Target(target), m_Pose(pose), m_pRenderer(renderer), m_nLast(chain.m_Joints.Count() - 1),
          m_bIsHingedLimb(IsLimbWithHinge(chain)) {
        // What points at the target already only has to bend, and does so in the plane of its hinge.
        if (m_bIsHingedLimb) {
            for (int i = 1; i < m_nLast; ++i) BendStraightHinge(i);
            AimChainRootAtTarget(chain, pose, target, nullptr);
        }
        for (int i = 0; i <= m_nLast; ++i) {
            m_Before.push_back(Read(i));
            // Entry 0 is zero, so that index i is the bone that ends in joint i. Joints at 0, 4
            // and 7 on a line give 0, 4 and 3, and a total of 7.
            m_Lengths.push_back(i > 0 ? (m_Before[i].position - m_Before[i - 1].position).Length() : 0);
            m_flLength += m_Lengths.back();
        }
    }

    bool Solve(int iterations) {
        const Vector way = m_Target.position - m_Before[0].position;
        // Out of reach, no search gets nearer than a straight line, but that line ignores the
        // joints' limits. With constraints enabled, the passes run for a far target too.
        if (way.Length() > m_flLength && !ik_constraints_enabled.GetOrDefault()) {
            StretchAlong(VectorNormalized(way));
        } else {
            constexpr int kMaxIterations = 20;
            for (int i = 0; i < std::min(iterations, kMaxIterations); ++i) {
                if (ik_fabrik_forwards_enabled.GetOrDefault()) {
                    if (ik_debug_fabrik_forwards_enabled.GetOrDefault()) PullEndToTarget();
                    // One bit for each round, from the lowest: a value of 5 draws after rounds 0
                    // and 2.
                    if (ik_debug_fabrik_forwards_iterations.GetOrDefault() >> i & 1) Draw(kDebugColors[0]);
                }
                if (ik_fabrik_backwards_enabled.GetOrDefault()) {
                    if (ik_debug_fabrik_backwards_enabled.GetOrDefault()) PullRootBack();
                    if (ik_debug_fabrik_backwards_iterations.GetOrDefault() >> i & 1) Draw(kDebugColors[3]);
                }
                if (ik_fabrik_align_chain.GetOrDefault()) AimChainRootAtTarget(m_Chain, m_Pose, m_Target, nullptr);
                // This is a squared distance, so the end may stop about 0.03 units off.
                if ((Read(m_nLast).position - m_Target.position).LengthSqr() < 0.001f) break;
            }
        }
        Orient();
        for (int i = 0; m_bIsHingedLimb && m_pRenderer && i <= m_nLast; ++i) // the passes have drawn no hinges
            ApplyJointConstraints(m_Chain, i, Read(i), m_Pose, false, m_pRenderer);
        return true;
    }

private:
    int Bone(int joint) const { return m_Chain.m_Joints[joint].m_Bone.m_nIndex; }
    CTransform Read(int joint) const { return m_Pose.GetWorldSpaceTransform(Bone(joint)); }
    void Draw(Color color) const { DrawChainDebug(m_pRenderer, m_Chain, m_Pose, color); }
    void Write(int joint, const CTransform& transform) { m_Pose.SetWorldSpaceTransform(Bone(joint), transform); }
    CTransform Constrain(int joint, const CTransform& proposed, IAnimationDebugRenderer* renderer = nullptr) {
        return ApplyJointConstraints(m_Chain, joint, proposed, m_Pose, true, renderer, !m_bIsHingedLimb);
    }
    static Vector PlaceAt(const Vector& from, const Vector& towards, float distance) {
        return from + VectorNormalized(towards - from) * distance;
    }

    // To the side that it is for; others show theirs.
    void BendStraightHinge(int joint) {
        CTransform bone = Read(joint);
        const Vector above = VectorNormalized(bone.position - Read(joint - 1).position);
        const Vector below = VectorNormalized(Read(joint + 1).position - bone.position);
        // A cosine below 0.9999 is a bend of more than about 0.8 degrees, which already tells the
        // side and is kept.
        if (!m_Chain.m_Joints[joint].HasHingeConstraint() || DotProduct(above, below) < 0.9999f) return;
        const Vector axis = QuaternionRotate(bone.orientation, m_Chain.m_Joints[joint].GetHingeAxis());
        bone.orientation = QuaternionMultiply(AxisAngleQuaternion(-20, axis), bone.orientation);
        Write(joint, bone);
    }
    void StretchAlong(const Vector& direction) {
        float distance = 0;
        for (int i = 1; i <= m_nLast; ++i) {
            CTransform joint = Read(i);
            joint.position = m_Before[0].position + direction * (distance += m_Lengths[i]);
            Write(i, joint);
        }
    }
    // The end goes on the target, then each joint goes one bone length from the one placed just
    // before it. This drags the root off its place, which PullRootBack undoes.
    void PullEndToTarget() {
        Vector place = m_Target.position;
        for (int i = m_nLast; i >= 0; --i) {
            CTransform joint = Read(i);
            joint.position = i == m_nLast ? place : PlaceAt(place, joint.position, m_Lengths[i + 1]);
            joint = Constrain(i, joint);
            Write(i, joint);
            place = joint.position;
        }
    }
    void PullRootBack() {
        CTransform joint = Constrain(0, Read(0));
        // Set after the constraint, so that the root ends where the chain began whatever place the
        // constraint returned.
        joint.position = m_Before[0].position;
        Write(0, joint);
        for (int i = 1; i <= m_nLast; ++i) {
            const Vector place = joint.position;
            joint = Read(i);
            joint.position = PlaceAt(place, joint.position, m_Lengths[i]);
            joint = Constrain(i, joint, m_pRenderer);
        }
    }
    // Goes outwards from the root, as turning a joint carries the ones after it. The child is
    // therefore read before its parent is written and put back afterwards, or the places that the
    // passes found would be lost.
    void Orient() {
        const float side = m_Chain.m_bDoBonesOrientAlongPositiveX ? 1 : -1;
        for (int i = 0; i < m_nLast; ++i) {
            const CTransform next = Read(i + 1);
            CTransform joint = Read(i);
            const Vector forward = VectorNormalized(next.position - joint.position) * side;
            // Two joints in one place give no direction, and the joint keeps the orientation it
            // has. The roll comes from the start pose, so it can't drift with the number of
            // rounds.
            if (forward != Vector()) joint.orientation = FaceWithOldRoll(forward, m_Before[i].orientation);
            Write(i, joint);
            Write(i + 1, next); // it was turned along
        }
        CTransform end = Read(m_nLast);
        // No bone follows the end, so it faces the way the target does. The target's roll isn't
        // used.
        end.orientation = FaceWithOldRoll(QuaternionForward(m_Target.orientation), m_Before[m_nLast].orientation);
        Write(m_nLast, end);
    }

    const IKChainData& m_Chain;
    const CTransform& m_Target;
    IPoseAccessor& m_Pose;
    IAnimationDebugRenderer* const m_pRenderer;
    const int m_nLast;
    const bool m_bIsHingedLimb;
    std::vector<CTransform> m_Before;
    std::vector<float> m_Lengths; // of the bone before each joint
    float m_flLength = 0;
};

void DrawJoints(IAnimationDebugRenderer& renderer, const IKChainData& chain, const IPoseAccessor& pose, Color color) {
    for (int i = 1; i < chain.m_Joints.Count(); ++i)
        renderer.DrawLine(pose.GetWorldSpaceTransform(chain.m_Joints[i - 1].m_Bone.m_nIndex).position,
                          pose.GetWorldSpaceTransform(chain.m_Joints[i].m_Bone.m_nIndex).position,
                          color,
                          "");
}

// What turns, and the way that is left.
void DrawCCDStart(IAnimationDebugRenderer& renderer, const IKChainData& chain, const IPoseAccessor& pose,
                  const Vector& target) {
    const auto [green, yellow, orange, cyan, purple, white] = kDebugColors;
    // GetChainEnd answers in the space of the model, while everything here is drawn in the world.
    const Vector end = pose.GetRootTransform().TransformPoint(GetChainEnd(chain, pose));
    DrawJoints(renderer, chain, pose, cyan);
    renderer.DrawSphere(target, 0.1f, purple, "Target");
    renderer.DrawLine(target, end, purple, "");
    for (int i = 0; i < chain.m_Joints.Count(); ++i) {
        const CTransform joint = pose.GetWorldSpaceTransform(chain.m_Joints[i].m_Bone.m_nIndex);
        renderer.DrawAxis(joint, 1, "");
        renderer.DrawSphere(joint.position, 0.1f, green, "");
        if (i + 1 < chain.m_Joints.Count())
            renderer.DrawLine(joint.position,
                              pose.GetWorldSpaceTransform(chain.m_Joints[i + 1].m_Bone.m_nIndex).position,
                              yellow,
                              "");
        else
            renderer.DrawLine(joint.position, end, cyan, "");
    }
}

} // namespace

// --- The choice -----------------------------------------------------------------------------------------

bool SolveChain(const IKChainData& chain, const IKSolverSettings_t& settings, const CTransform& target,
                IPoseAccessor& pose, IAnimationDebugRenderer* renderer) {
    // Indexed by the number of the solver type, so the order has to follow that enum, and a new
    // solver needs an entry here besides its case.
    constexpr int kFewestJoints[] = {3, 3, 1, 4, 1}; // of each solver
    const int solver = int(settings.m_SolverType);
    // The range is checked before the table is read. As no entry is below 1, an empty chain stops
    // here, and FABRIKSolver can count on a first joint.
    if (!ik_enable.GetOrDefault() || solver < 0 || solver >= int(std::size(kFewestJoints)) ||
        chain.m_Joints.Count() < kFewestJoints[solver])
        return false;
    if (renderer && ik_debug_targets.GetOrDefault() && chain.PassesDebugChainFilter())
        renderer->DrawSphere(
            target.position, 0.25f, kDebugColors[0], ("IK Target: " + std::string(chain.m_Name)).c_str());

    bool solved = false;
    switch (settings.m_SolverType) {
    case IKSolverType::IKSOLVER_Perlin: solved = SolvePerlin(chain, target, pose); break;
    case IKSolverType::IKSOLVER_TwoBone: solved = SolveTwoBone(chain, target, pose, renderer); break;
    case IKSolverType::IKSOLVER_DogLeg3Bone: solved = SolveDogLeg(chain, target, pose, renderer); break;
    case IKSolverType::IKSOLVER_Fabrik: {
        // Zero counts as an override and means no rounds; a negative value leaves the count to the
        // settings.
        const int override = ik_fabrik_override_num_iterations.GetOrDefault();
        return FABRIKSolver(chain, target, pose, renderer).Solve(override >= 0 ? override : settings.m_nNumIterations);
    }
    case IKSolverType::IKSOLVER_CCD: {
        // 1: before, 2: after
        const int shown = renderer && chain.PassesDebugChainFilter() ? ik_debug_ccd.GetOrDefault() : 0;
        // Without a renderer shown is 0, which the dereferences here and below rely on.
        if (shown & 1) DrawCCDStart(*renderer, chain, pose, target.position);
        SolveCCD(chain,
                 InvertCTransform(pose.GetRootTransform()).TransformPoint(target.position),
                 pose,
                 {.iterations = settings.m_nNumIterations});
        if (shown & 2) DrawJoints(*renderer, chain, pose, kDebugColors[0]);
        return true;
    }
    default: return false;
    }
    if (!solved) return false;
    const bool showsLimits = renderer && ik_debug_constraints.GetOrDefault() > 0;
    for (int i = 0; showsLimits && i < chain.m_Joints.Count(); ++i)
        ApplyJointConstraints(
            chain, i, pose.GetWorldSpaceTransform(chain.m_Joints[i].m_Bone.m_nIndex), pose, false, renderer);
    if (ik_final_fixup_enable.GetOrDefault()) AimChainRootAtTarget(chain, pose, target, renderer);
    return true;
}

} // namespace IK
