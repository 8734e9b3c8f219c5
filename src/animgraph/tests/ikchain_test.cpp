/*
 * Checks inverse kinematics on a straight leg of four bones: how chains are read from a model's
 * settings, how hinges and planes limit points, and how solvers then move the bones. The tests
 * that need a skeleton build a fresh Leg, because solving changes its pose; they write through its
 * accessor and read the result back with At. World space lies 100 above model space, so the hip
 * starts at (0, 0, 100) and the foot at (30, 0, 100). The console test also sets variables shared
 * by the process, and reads what was drawn from a recording renderer.
 */
#include "animgraph/ik/iksolvers.h"

#include "animgraph/convars.h"
#include "iface/globals.h"
#include "modeldata/model.h"
#include "morv0/kv3text.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

// Declared outside the unnamed namespace, as it would otherwise get internal linkage and not refer
// to the table defined elsewhere.
extern const std::span<const ConVarRow> g_AnimGraphConVars;

namespace {

// Hip, thigh, calf and foot, one below the other along X, each 10 from the next.
struct Leg {
    Leg() {
        const char* names[] = {"hip", "thigh", "calf", "foot"};
        const int parents[] = {-1, 0, 1, 2};
        for (int i = 0; i < 4; ++i)
            model.m_Bones.push_back(
                {CUtlStringToken(names[i]), parents[i], names[i], {{i > 0 ? 10.0f : 0.0f, 0, 0}, 1, {}}});
        // The hip is left out of the chain. The text holds cases that the tests look at later: a
        // null constraint, a plane whose normal has length 2, and a hinge without a minimum.
        KeyValues3 settings;
        LoadKV3Text_NoHeader(&settings, nullptr, R"({ ikdata = { m_IKChains = [ {
            m_Name = "left_leg"
            m_Joints = [
                { m_Bone = { m_Name = "thigh" } m_JointConstraintData = [ null ] }
                { m_Bone = { m_Name = "calf" } m_JointConstraintData = [
                    { _class = "CIKJointConstraintData_Plane" m_Plane = [ 0.0, 0.0, 2.0, -30.0 ] }
                    { _class = "CIKJointConstraintData_Hinge" m_flMaxRadians = 0.5 m_HingeAxis = "up" } ] }
                { m_Bone = { m_Name = "foot" } }
            ]
            m_DefaultSolverSettings = { m_SolverType = "IKSOLVER_CCD" }
            m_DefaultTargetSettings = { m_TargetSource = "Bone" m_Bone = { m_Name = "foot" }
                                        m_TargetCoordSystem = "model space" }
            m_PoleVectorForAxis = "IKChainDataPoleVectorForAxis::Z"
        } ] } })");
        EXPECT_TRUE(model.LoadSettings(settings));
        // The skeleton is made from the model's bones, so they must be filled in first, and the
        // bind pose needs the skeleton.
        pose->SetSkeleton(new CAnimSkeleton(model));
        pose->SetToBindPose();
    }
    Vector At(int bone) const { return accessor.GetWorldSpaceTransform(bone).position; }

    CModel model;
    const CSmartPtr<CAnimPose> pose{new CAnimPose};
    // Declared last because it is initialised from the model and the pose. Its transform lifts the
    // leg by 100.
    IK::CAnimPoseWrapper accessor{model, pose, {{0, 0, 100}, 1, {}}};
};

TEST(IKChains, ComeWithTheModel) {
    const Leg leg;
    const CUtlVector<IKChainData>& chains = GetIKChains(leg.model);
    ASSERT_EQ(chains.Count(), 1);
    // A second call gives the same vector, so the chains are kept and not built anew for each
    // caller.
    EXPECT_EQ(&GetIKChains(leg.model), &chains);
    const IKChainData& chain = chains[0];
    // Joints 0 to 2 are bones 1 to 3. Joint -1 is the parent of the first joint's bone, here the
    // hip; going further up, or past the last joint, gives -1.
    for (const auto& [joint, bone] : {std::pair{2, 3}, {0, 1}, {-1, 0}, {-2, -1}, {-3, -1}, {3, -1}})
        EXPECT_EQ(chain.GetJointBoneIndex(leg.model, joint), bone) << joint;
    EXPECT_EQ(chain.m_DefaultSolverSettings.m_SolverType, IKSolverType::IKSOLVER_CCD);
    // The settings don't name a number of iterations, so this is the default.
    EXPECT_EQ(chain.m_DefaultSolverSettings.m_nNumIterations, 6);
    EXPECT_EQ(chain.m_DefaultTargetSettings.m_TargetCoordSystem,
              IKTargetCoordinateSystem::IKTARGETCOORDINATESYSTEM_ModelSpace);
    // The target is the foot's bone, and its position comes out in world space: x is 30 and the
    // lift of 100 is included.
    EXPECT_EQ(chain.m_DefaultTargetSettings.GetTargetTransform(leg.accessor, nullptr).position, Vector(30, 0, 100));
    EXPECT_EQ(chain.GetPoleVectorAxis(), Vector(0, 0, 1));
    EXPECT_FALSE(chain.m_Joints[0].HasHingeConstraint());
    // A joint without a hinge still answers with an axis.
    EXPECT_EQ(chain.m_Joints[0].GetHingeAxis(), Vector(0, 1, 0));
    EXPECT_EQ(chain.m_Joints[1].GetHingeAxis(), Vector(0, 0, 1));

    const auto& constraints = chain.m_Joints[1].m_JointConstraintData;
    ASSERT_EQ(constraints.Count(), 2);
    // The normal is scaled to length 1, but the distance stays at -30 and is not divided by 2. The
    // unchecked casts here rely on the constraints keeping the order of the text.
    EXPECT_EQ(static_cast<const CIKJointConstraintData_Plane&>(*constraints[0]).m_Plane, Vector4D(0, 0, 1, -30));
    const auto& hinge = static_cast<const CIKJointConstraintData_Hinge&>(*constraints[1]);
    EXPECT_EQ(hinge.m_flMinRadians, 0) << "a limit that isn't there is none of the defaults";
    EXPECT_EQ(hinge.m_flMaxRadians, 0.5f);
}

// The point is flattened onto the plane across the axis, its angle is clamped to the nearer limit,
// and its distance from the pivot is kept. So (1, 0, 5) becomes (5.09902, 0, 0), the root of 26
// along X. At 180 degrees both limits are equally near and -90 wins, while a y of 0.01 is enough
// to tip the point to +90.
TEST(IKChains, HingesKeepPointsOnACircleAndWithinARange) {
    struct Case {
        Vector point, expected;
    };
    for (const Case& c : {Case{{0, -1, 0}, {0, -1, 0}},
                          {{-1, 0, 0}, {0, -1, 0}}, // half-way outside
                          {{-1, 0.01f, 0}, {0, 1.00005f, 0}},
                          {{1, 0, 5}, {5.09902f, 0, 0}},
                          {{0.6f, 0.8f, 0}, {0.6f, 0.8f, 0}}})
        EXPECT_LT((ConstrainPointToHinge({0, 0, 1}, {}, {1, 0, 0}, -90, 90, c.point) - c.expected).Length(), 1e-4f)
            << c.point.x << " " << c.point.y << " " << c.point.z;
}

// A point behind the plane is laid onto it at its old distance from the pivot: (1, 0, -1) becomes
// (1.41421, 0, 0). Straight behind, no direction is left, so the fallback (1, 0, 0) gives it. The
// plane goes through the pivot: in the last case the point is 2 above a pivot at z -3, and so in
// front.
TEST(IKChains, PlanesKeepPointsInFrontOfThem) {
    struct Case {
        Vector pivot, point;
        bool moves;
        Vector expected;
    };
    for (const Case& c : {Case{{}, {1, 0, -1}, true, {1.41421f, 0, 0}},
                          {{}, {0, 0, -1}, true, {1, 0, 0}},
                          {{}, {1, 0, 1}, false, {}},
                          {{0, 0, -3}, {1, 0, -1}, false, {}}}) {
        Vector out;
        EXPECT_EQ(ConstrainPointToPlane(c.pivot, c.point, {0, 0, 1, 0}, {1, 0, 0}, out), c.moves);
        EXPECT_LT((out - c.expected).Length(), 1e-4f);
    }
}

TEST(IKChains, PutJointsWhereTheirConstraintsLetThem) {
    Leg leg;
    // A copy, because the test edits the chain and GetIKChains gives a const reference.
    IKChainData chain = GetIKChains(leg.model)[0];
    const auto apply = [&](int joint, const Vector& wanted, bool write) {
        return IK::ApplyJointConstraints(chain, joint, {wanted, 1, {}}, leg.accessor, write, nullptr).position;
    };
    EXPECT_EQ(apply(0, {10, 5, 100}, false), Vector(10, 5, 100)) << "nothing limits it";
    // Without write the result is only returned, and the bone stays where it was.
    EXPECT_EQ(leg.At(1), Vector(10, 0, 100));

    // The hinge lets the calf turn to the left only; the plane would leave it where it is, which is farther away.
    chain.m_Joints[1].m_JointConstraintData[0] = nullptr;
    // The wish lies at -90 degrees around the thigh and the hinge allows 0 to 0.5 radians, so the
    // angle is clamped to 0 and the calf stays 10 ahead, at (20, 0, 100).
    EXPECT_LT((apply(1, {10, -10, 100}, false) - Vector(20, 0, 100)).Length(), 1e-3f);

    // The foot has no constraints, and the wish is 10 below the calf, which is exactly the bone's
    // length. Writing it turns the calf, the foot's parent.
    EXPECT_EQ(apply(2, {20, 0, 90}, true), Vector(20, 0, 90));
    EXPECT_LT((leg.At(3) - Vector(20, 0, 90)).Length(), 1e-3f);
    const Vector forward = QuaternionForward(leg.accessor.GetWorldSpaceTransform(2).orientation);
    EXPECT_LT((forward - Vector(0, 0, -1)).Length(), 1e-3f) << "the calf turned towards the foot";

    // Joint 0 could reach the wish only if its parent turned, and that is the hip, which is not
    // part of the chain. With this flag off it is left alone.
    chain.m_bParentJointRequiresAlignment = false;
    apply(0, {0, 10, 100}, true);
    EXPECT_EQ(leg.At(1), Vector(10, 0, 100)) << "the hip must not turn";
}

TEST(IKChains, PointAtTheirTargets) {
    Leg leg;
    IK::AimChainRootAtTarget(GetIKChains(leg.model)[0], leg.accessor, {{10, 50, 100}, 1, {}}, nullptr);
    EXPECT_LT((leg.At(1) - Vector(10, 0, 100)).Length(), 1e-3f);
    // The thigh stays and the straight leg swings around it towards +Y. The foot ends 20 away, the
    // length of thigh and calf, and not at the target 50 away.
    EXPECT_LT((leg.At(3) - Vector(10, 20, 100)).Length(), 1e-3f);
}

TEST(IKChains, FeetStandOnSlopes) {
    Leg leg;
    // The bones are 0 to 3, so these two lie just outside on either side and give no tilt.
    for (const int bone : {-1, 4})
        EXPECT_EQ(IK::ComputePlaneTilt(leg.accessor, {1, 0, 0}, bone, nullptr), Quaternion());
    EXPECT_EQ(IK::ComputePlaneTilt(leg.accessor, {0, 0, 1}, 3, nullptr), Quaternion());
    EXPECT_LT((leg.At(3) - Vector(30, 0, 100)).Length(), 1e-4f);

    IK::ComputePlaneTilt(leg.accessor, {1, 0, 0}, 3, nullptr); // up is forward now, and forward is down
    // The foot hangs 10 below the calf at (20, 0, 100), so the tilt turned the calf and carried
    // the foot along instead of turning the foot in place.
    EXPECT_LT((leg.At(3) - Vector(20, 0, 90)).Length(), 1e-3f);
    EXPECT_LT((QuaternionUp(leg.accessor.GetWorldSpaceTransform(3).orientation) - Vector(1, 0, 0)).Length(), 1e-3f);
}

TEST(IKChains, LegsThatStandOnTheirToesKeepTheirLength) {
    for (float distance : {25.0f, 33.0f, 39.0f, 90.0f}) { // the leg is 30 long
        SCOPED_TRACE(distance);
        Leg leg;
        IKChainData chain = GetIKChains(leg.model)[0];
        // This solver gets four joints, so the hip goes in front of the three from the settings.
        // It is given by index, as no name is looked up for it here.
        chain.m_Joints.insert(chain.m_Joints.begin(), IKChainJointData());
        chain.m_Joints[0].m_Bone.m_nIndex = 0;
        // A target out of reach still counts as solved: at 90 the leg can't get there, but its
        // bones must not stretch.
        EXPECT_TRUE(IK::SolveDogLeg(chain, {{3, 0, 100 - distance}, 1, {}}, leg.accessor, nullptr));
        for (int bone = 1; bone < 4; ++bone) EXPECT_NEAR((leg.At(bone) - leg.At(bone - 1)).Length(), 10, 0.01f);
    }
}

// Remembers the labels.
struct Renderer final : IAnimationDebugRenderer {
    void DrawLine(const Vector&, const Vector&, Color, const CUtlString& label) override { Note(label); }
    void DrawSphere(const Vector&, float, Color, const CUtlString& label) override { Note(label); }
    void DrawAxis(const CTransform&, float, const CUtlString& label) override { Note(label); }
    void DrawBox(const Vector&, const Quaternion&, const Vector&, Color, const CUtlString& label) override {
        Note(label);
    }
    void DrawArc(const Vector&, const Vector&, const Vector&, float, float, Color, const CUtlString& label) override {
        Note(label);
    }
    void PushTransform(const CTransform&) override {}
    void PopTransform() override {}
    // Counts shapes without a label too, but stores only the labels that aren't empty, in the
    // order they were drawn.
    void Note(const CUtlString& label) {
        ++shapes;
        if (!label.IsEmpty()) labels.push_back(label);
    }
    std::vector<std::string> labels;
    int shapes = 0;
};

TEST(IKChains, TheConsoleShowsHowALegIsSolved) {
    const TestWorkspace workspace({});
    RegisterConVars(*g_pCVar, g_AnimGraphConVars, 0);
    const auto solve = [](int shownGroup) {
        // The argument is the number of a bit and is turned into the mask in place: group 4
        // becomes 16. An assignment yields an lvalue, so its address can be taken in the same
        // expression.
        memcpy(ik_debug_dogleg3bone.m_pData->values, &(shownGroup = 1 << shownGroup), sizeof shownGroup);
        Leg leg;
        IKChainData chain = GetIKChains(leg.model)[0];
        chain.m_Joints.insert(chain.m_Joints.begin(), IKChainJointData());
        chain.m_Joints[0].m_Bone.m_nIndex = 0;
        IKSolverSettings_t solver;
        solver.m_SolverType = IKSolverType::IKSOLVER_DogLeg3Bone;
        Renderer renderer;
        EXPECT_TRUE(IK::SolveChain(chain, solver, {{15, 0, 85}, 1, {}}, leg.accessor, &renderer));
        EXPECT_LT((leg.At(3) - Vector(15, 0, 85)).Length(), 0.01f);
        return std::pair(renderer.labels, leg.At(2));
    };
    const std::pair<int, std::vector<std::string>> groups[] = {
        {0, {"Original Joint"}},
        {1, {"Virtual Joint: 180.00 degrees"}},
        {2, {"vJOnPlane2", "vJOnPlane3", "vJOnPlane4", "vVOnPlane1"}},
        {4, {"Original", "Target", "Plane normal", "End Effector Post Solve"}},
        {7, {"Solved"}},
    };
    // Whole lists are compared, so a label from another group, or a changed order, fails as well.
    for (const auto& [group, labels] : groups) EXPECT_EQ(solve(group).first, labels) << group;

    const Vector solved = solve(0).second;
    const bool isEnabled = false;
    memcpy(ik_debug_dogleg3bone_enabled.m_pData->values, &isEnabled, sizeof isEnabled);
    // With the variable off the foot still reaches the target, which the lambda checks, but the
    // calf ends more than 1 away from before, so the leg is bent in another way.
    EXPECT_GT((solve(0).second - solved).Length(), 1);

    const int before = 1;
    memcpy(ik_debug_ccd.m_pData->values, &before, sizeof before);
    Leg leg;
    Renderer renderer;
    IK::SolveChain(
        GetIKChains(leg.model)[0], {.m_SolverType = IKSolverType::IKSOLVER_CCD}, {}, leg.accessor, &renderer);
    // Makes 13 shapes. They are counted instead of compared by label, so unlabelled ones are
    // included.
    EXPECT_EQ(renderer.shapes, 2 + 2 + 3 * 3) << "two bones, the target and the way there, and three joints";
    UnregisterConVars(g_pCVar, g_AnimGraphConVars);
}

TEST(CAnimAttachment, FollowsItsBones) {
    const Leg leg;
    // Without influences the result is the origin.
    EXPECT_EQ(CAnimAttachment().GetModelSpaceTransform(*leg.pose).position, Vector());
    CAnimAttachment attachment(3, {0, 0, 2});
    // Model space leaves out the accessor's lift of 100, so only the offset of 2 shows in z.
    EXPECT_LT((attachment.GetModelSpaceTransform(*leg.pose).position - Vector(30, 0, 2)).Length(), 1e-4f);

    attachment.m_numInfluences = 3;
    const std::pair<int, float> bones[] = {{1, 0.5f}, {3, 0.25f}, {CAnimAttachment::kModel, 0.25f}};
    for (int i = 0; i < 3; ++i) std::tie(attachment.m_influenceIndices[i], attachment.m_influenceWeights[i]) = bones[i];
    // The x is 0.5 * 10 + 0.25 * 30 + 0.25 * 0 = 12.5, with kModel standing for the model's
    // origin. The offset belongs to the first influence alone, so z is 0.5 * 2 = 1.
    EXPECT_LT((attachment.GetModelSpaceTransform(leg.accessor).position - Vector(12.5f, 0, 1)).Length(), 1e-4f);
    attachment.m_influenceIndices[0] = 99;
    // An index past the bones counts as the origin but keeps its weight and offset: x loses the 5
    // from bone 1 and z stays 1.
    EXPECT_LT((attachment.GetModelSpaceTransform(*leg.pose).position - Vector(7.5f, 0, 1)).Length(), 1e-4f);
}

} // namespace
