/*
 * Bends one small leg with the inverse kinematics solvers, first directly and then through the
 * animation node that uses them. LegTest builds the skeleton and reads its chain from KV3 text.
 * The solver tests wrap a pose in an accessor, let IK::SolveChain change it and then measure the
 * joints in model space; the node tests go through a graph update or FindIKTarget. Where a result
 * is measured, the pose is put into its bind pose before solving, because the bend that a limb
 * already has can decide which way it goes.
 */
#include "animgraph/ik/iksolvers.h"
#include "animgraph/nodes/solveikchain.h"
#include "morv0/kv3text.h"
#include "nodetest.h"

namespace {

// A hip, and a leg of four joints that bends a little. Bones are 10 long and point along X.
struct LegTest : NodeTest {
    // The parent of bone i is i - 1, which gives the hip -1, so none. The calf turns by 40 degrees
    // and the foot by -50, so the last bone lies at -10 degrees to the first. The chain runs from
    // bone 1 to bone 4: three lengths of 10, a reach of 30 from the thigh at x = 10.
    LegTest() {
        const char* names[] = {"hip", "thigh", "calf", "foot", "toe"};
        model.m_Bones.clear();
        for (int i = 0; i < 5; ++i) {
            const float bend = i == 2 ? 40.0f : i == 3 ? -50.0f : 0.0f;
            const CTransform local{{i == 0 ? 0.0f : 10.0f, 0, 0}, 1, AxisAngleQuaternion(bend, {0, 1, 0})};
            model.m_Bones.push_back({CUtlStringToken(names[i]), i - 1, names[i], local});
        }
        graph->m_pSkeleton = new CAnimSkeleton(model);
        KeyValues3 settings;
        // The joints are listed from the root of the limb to its end. The tests depend on this
        // order when they take joint 0 for the thigh and erase it.
        LoadKV3Text_NoHeader(&settings, nullptr, R"({ ikdata = { m_IKChains = [ {
            m_Name = "leg"
            m_Joints = [ { m_Bone = { m_Name = "thigh" } }, { m_Bone = { m_Name = "calf" } },
                         { m_Bone = { m_Name = "foot" } }, { m_Bone = { m_Name = "toe" } } ]
            m_ParentJoint = { m_Bone = { m_Name = "hip" } } } ] } })");
        EXPECT_TRUE(model.LoadSettings(settings));
    }
};

} // namespace

TEST(IKSolvers, ReachTheTargetWithBonesOfTheSameLength) {
    // From the thigh at x = 10, the target (30, 0, -8) is sqrt(400 + 64), about 21.5, away and
    // within the reach of 30. The one at x = 100 is 90 away, so the leg can only stretch towards
    // it.
    struct Case {
        IKSolverType solver;
        float tolerance;
        Vector target;
        bool reaches = true;
        int iterations = 20; // as files may have them, but a pose is needed at once
    } cases[] = {{IKSolverType::IKSOLVER_TwoBone, 0.01f, {30, 0, -8}},
                 {IKSolverType::IKSOLVER_TwoBone, 0.01f, {100, 0, 0}, false},
                 {IKSolverType::IKSOLVER_Perlin, 0.01f, {32, 0, -5}},
                 {IKSolverType::IKSOLVER_DogLeg3Bone, 0.5f, {32, 0, -8}},
                 {IKSolverType::IKSOLVER_Fabrik, 0.1f, {30, 0, -10}},
                 {IKSolverType::IKSOLVER_CCD, 1.0f, {30, 0, -10}},
                 {IKSolverType::IKSOLVER_CCD, 1.0f, {100, 0, 0}, false, INT_MAX}};
    LegTest test;
    const IKChainData& chain = GetIKChains(test.model)[0];
    for (const Case& c : cases) {
        SCOPED_TRACE(int(c.solver));
        // A new pose for each case keeps one solver from starting with the result of another.
        CSmartPtr<CAnimPose> pose(new CAnimPose);
        pose->SetSkeleton(test.graph->m_pSkeleton);
        pose->SetToBindPose();
        IK::CAnimPoseWrapper accessor(test.model, pose, {});
        // True means that the chain was solved, not that the target was met: the cases at x = 100
        // expect it too. The last of them asks for INT_MAX rounds, so the solver has to give up by
        // itself long before that.
        EXPECT_TRUE(IK::SolveChain(chain, {c.solver, c.iterations}, {c.target, 1, {}}, accessor, nullptr));
        const auto at = [&](int bone) { return pose->GetModelSpaceTransform(bone).position; };
        if (c.reaches)
            EXPECT_NEAR((at(4) - c.target).Length(), 0, c.tolerance);
        else
            EXPECT_NEAR(VectorNormalized(at(4) - at(1)).x, 1, 0.01f) << "it points there";
        // Solving may turn bones but not stretch them. Without this check, a solver could simply
        // put the toe on the target.
        for (int bone = 2; bone < 5; ++bone) EXPECT_NEAR((at(bone) - at(bone - 1)).Length(), 10, 0.02f);
    }
    CSmartPtr<CAnimPose> pose(new CAnimPose);
    pose->SetSkeleton(test.graph->m_pSkeleton);
    IK::CAnimPoseWrapper accessor(test.model, pose, {});
    // The count names no solver, so the call has to refuse instead of leaving the pose alone and
    // reporting success.
    EXPECT_FALSE(IK::SolveChain(chain, {IKSolverType::IKSOLVER_COUNT, 6}, {}, accessor, nullptr));
    EXPECT_FALSE(IK::SolveChain({}, {IKSolverType::IKSOLVER_CCD, 6}, {}, accessor, nullptr)) << "no joints";
}

// However far the limb has to turn for that. A straight one bends about the axis.
TEST(IKSolvers, ALimbWithAHingeBendsToOneSideAndReachesItsTarget) {
    // The side is the sign of the bend about the calf's Y axis. A limb that is already bent by -50
    // keeps its side whichever axis the hinge names; only for a straight one does the axis decide,
    // Left giving -1 and Right giving 1.
    struct Case {
        float bend;
        HingeAxis axis;
        float side;
    } cases[] = {
        {-50, HingeAxis::Left, -1}, {-50, HingeAxis::Right, -1}, {0, HingeAxis::Left, -1}, {0, HingeAxis::Right, 1}};
    LegTest test;
    for (IKSolverType solver : {IKSolverType::IKSOLVER_Perlin, IKSolverType::IKSOLVER_Fabrik})
        for (const Case& c : cases) {
            SCOPED_TRACE(int(solver) * 1000 + int(c.bend));
            // This has to be a copy, as the joints are changed below and the model's own chain
            // serves the next case again. The thigh becomes the parent before it is erased, or the
            // calf would be taken for it.
            IKChainData chain = GetIKChains(test.model)[0];
            chain.m_ParentJoint = chain.m_Joints[0];
            chain.m_Joints.erase(chain.m_Joints.begin()); // calf, foot and toe are left
            CSmartPtr<CIKJointConstraintData_Hinge> hinge(new CIKJointConstraintData_Hinge);
            hinge->m_HingeAxis = c.axis;
            // Joint 1 is the foot now, the only joint between the two remaining bones and thus the
            // one that bends.
            chain.m_Joints[1].m_JointConstraintData = {CSmartPtr<IIKJointConstraintData>(hinge)};
            for (int i = 0; i < 100; ++i) {
                CSmartPtr<CAnimPose> pose(new CAnimPose);
                pose->SetSkeleton(test.graph->m_pSkeleton);
                pose->SetToBindPose();
                pose->SetLocalTransform(3, {{10, 0, 0}, 1, AxisAngleQuaternion(c.bend, {0, 1, 0})});
                IK::CAnimPoseWrapper accessor(test.model, pose, {});
                const auto at = [&](int bone) { return pose->GetModelSpaceTransform(bone).position; };
                const Vector direction(std::sin(i * 0.7f), std::cos(i * 0.7f), float(i % 10) / 5 - 0.9f);
                // The distance runs from 8 to 8 + 6 * 1.8 = 18.8, while two bones of 10 reach 20.
                // The limb therefore never has to be straight, and the cross product below has a
                // direction.
                const Vector target = at(2) + VectorNormalized(direction) * (8.0f + float(i % 7) * 1.8f);
                EXPECT_TRUE(IK::SolveChain(chain, {solver, 6}, {target, 1, {}}, accessor, nullptr));
                EXPECT_LT((at(4) - target).Length(), 0.5f);
                // The axis is taken from the calf after solving, since the whole limb may have
                // turned. A product above 0.99 leaves about 8 degrees between the axis and the
                // normal of the bend.
                const Vector axis = QuaternionRotate(pose->GetModelSpaceTransform(2).orientation, {0, 1, 0});
                const Vector across = VectorNormalized(CrossProduct(at(3) - at(2), at(4) - at(3)));
                EXPECT_GT(DotProduct(across, axis) * c.side, 0.99f);
            }
        }
}

// As in a tail, where each joint has one.
TEST(IKSolvers, ManyHingesBendNoFartherThanTheirRange) {
    LegTest test;
    IKChainData chain = GetIKChains(test.model)[0];
    CSmartPtr<CIKJointConstraintData_Hinge> hinge(new CIKJointConstraintData_Hinge);
    hinge->m_HingeAxis = HingeAxis::Left;
    hinge->m_flMinRadians = -0.35f, hinge->m_flMaxRadians = 0.35f; // 20 degrees
    // The three joints share one hinge object, so they have the same axis and range.
    for (int i = 1; i < 4; ++i) chain.m_Joints[i].m_JointConstraintData = {CSmartPtr<IIKJointConstraintData>(hinge)};
    CSmartPtr<CAnimPose> pose(new CAnimPose);
    pose->SetSkeleton(test.graph->m_pSkeleton);
    pose->SetToBindPose();
    IK::CAnimPoseWrapper accessor(test.model, pose, {});
    // The bind pose starts outside of the range, with bends of 40 and -50 degrees. The target is
    // only about 11 from the thigh, and a chain that bends 20 degrees at most can't fold up that
    // far. So the toe isn't checked, just the bends.
    EXPECT_TRUE(IK::SolveChain(chain, {IKSolverType::IKSOLVER_Fabrik, 6}, {{20, 0, -5}, 1, {}}, accessor, nullptr));
    const auto getBone = [&](int bone) {
        return VectorNormalized(pose->GetModelSpaceTransform(bone + 1).position -
                                pose->GetModelSpaceTransform(bone).position);
    };
    // The cosine of 0.35 is about 0.939, so 0.93 lets a bend be some 21.6 degrees, a little over
    // the limit.
    for (int bone = 1; bone < 3; ++bone) EXPECT_GT(DotProduct(getBone(bone), getBone(bone + 1)), 0.93f);
}

TEST(SolveIKChainNode, ReachesForWhatItsParametersSay) {
    LegTest test;
    auto& clip = test.AddClip(0);
    auto& node = test.Add<CSolveIKChainUpdateNode>();
    node.m_pChildNode = ChildOf(clip);
    // Handles and chain settings belong together by index, so both lists get two entries.
    node.m_targetHandles.resize(2);
    node.m_targetHandles[0].m_positionHandle = test.AddParameter(new CVectorAnimParameter);
    node.m_opFixedData.m_ChainsToSolveData.resize(2);
    ChainToSolveData_t& settings = node.m_opFixedData.m_ChainsToSolveData[0];
    settings.m_nChainIndex = 0; // the other one names none
    settings.m_TargetSettings.m_TargetSource = IKTargetSource::IKTARGETSOURCE_AnimgraphParameter;
    settings.m_TargetSettings.m_TargetCoordSystem = IKTargetCoordinateSystem::IKTARGETCOORDINATESYSTEM_ModelSpace;
    test.SetParameter(node.m_targetHandles[0].m_positionHandle, Vector(30, 0, -8));
    // The character stands far from the origin, but its target is given in model space. The toe
    // must still be at (30, 0, -8) relative to the character; a target mistaken for a world
    // position would be off by 100.
    test.place.position = {100, 0, 0};
    test.Update();
    const Vector toe = test.GetInstance().GetPose(test.place)->GetModelSpaceTransform(4).position;
    EXPECT_NEAR((toe - Vector(30, 0, -8)).Length(), 0, 0.05f);
}

TEST(SolveIKChainNode, MovesDebugTargetsInCircles) {
    LegTest test;
    CSmartPtr<CAnimPose> pose(new CAnimPose);
    pose->SetSkeleton(test.graph->m_pSkeleton);
    pose->SetToBindPose();
    IK::CAnimPoseWrapper accessor(test.model, pose, {});
    ChainToSolveData_t settings;
    settings.m_nChainIndex = 0;
    settings.m_DebugSetting = SolveIKChainAnimNodeDebugSetting::SOLVEIKCHAINANIMNODEDEBUGSETTING_X_Axis_Circle;
    settings.m_flDebugNormalizedValue = 0.5f;
    // Half of the leg's 30 units is 15. The circle lies around X, so the height goes from 15 to
    // -15 when half a turn has passed, as it has after 4.5 seconds.
    EXPECT_NEAR(FindIKTarget(settings, accessor, {}, 0).position.z, 15, 1e-3f);
    EXPECT_NEAR(FindIKTarget(settings, accessor, {}, 4.5f).position.z, -15, 1e-3f);
}
