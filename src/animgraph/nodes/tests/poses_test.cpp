/*
 * Poses are computed here from hand-made inputs and compared with heights and transforms worked
 * out by hand. The first test calls the pose arithmetic directly, the second records a blend, and
 * the others put a node above clips of known height, update the graph and read what comes out.
 * NodeTest holds the graph, its parameters and the running instance, so tests that change a node's
 * setting or a parameter update again before they read the pose.
 */
#include "animgraph/nodes/add.h"
#include "animgraph/nodes/aimmatrix.h"
#include "animgraph/nodes/bindpose.h"
#include "animgraph/nodes/bonemask.h"
#include "animgraph/nodes/followattachment.h"
#include "animgraph/poses/additive.h"
#include "animgraph/poses/blend.h"
#include "nodetest.h"

// Bone 0 is the root and bone 1 the head. Both transforms are local, so the head moves along in
// the model when the root turns.
static CSmartPtr<CAnimPose> MakePose(NodeTest& test, const CTransform& root, const CTransform& head) {
    CSmartPtr<CAnimPose> pose(new CAnimPose);
    pose->SetSkeleton(test.graph->m_pSkeleton);
    pose->SetLocalTransform(0, root);
    pose->SetLocalTransform(1, head);
    return pose;
}

TEST(AdditivePoses, AddingADifferenceGivesThePoseAgain) {
    NodeTest test;
    const auto turn = [](float degrees, const Vector& axis) { return AxisAngleQuaternion(degrees, axis); };
    const CTransform root{{1, 2, 3}, 1, turn(70, {0, 0, 1})}, head{{0, 4, 5}, 1, turn(30, {1, 0, 0})};
    // The poses turn about different axes, so a wrong order of multiplication shows. Turns about
    // one and the same axis would commute and hide it.
    const CTransform otherRoot{{7, 0, 1}, 1, turn(-20, {0, 1, 0})}, otherHead{{0, 1, 5}, 1, turn(50, {0, 0, 1})};
    for (AdditiveMode mode :
         {AdditiveMode::WholeTransforms, AdditiveMode::SeparateChannels, AdditiveMode::ModelSpace}) {
        SCOPED_TRACE(int(mode));
        // Made anew for each mode, because both calls work in place: difference becomes pose minus
        // base, and base then becomes base plus difference, which must be the pose again.
        CSmartPtr<CAnimPose> difference = MakePose(test, root, head);
        CSmartPtr<CAnimPose> base = MakePose(test, otherRoot, otherHead);
        SubtractPose(*difference, *base, mode, false);
        AddPose(*base, *difference, mode, false);
        EXPECT_TRUE(CTransformsAlmostEqual(base->GetLocalTransforms()[0], root, 1e-4f, 1e-3f));
        EXPECT_TRUE(CTransformsAlmostEqual(base->GetLocalTransforms()[1], head, 1e-4f, 1e-3f));
    }
}

TEST(PoseBlend, KeepsTheHeaviestPoses) {
    NodeTest test;
    auto& bind = test.Add<CBindPoseUpdateNode>();
    test.Update();
    EXPECT_FLOAT_EQ(test.GetHeight(), 0);
    CPoseBlend none;
    EXPECT_FALSE(none.Record(test.Context(), bind).IsValid());
    none.Add({3, PoseType_t::POSETYPE_STATIC}, 0.5f);
    // A single pose comes back as it is even at a weight of 0.5, since there is nothing to mix it
    // with.
    EXPECT_EQ(none.Record(test.Context(), bind).m_nIndex, 3) << "needs no operation";
}

TEST(AddNode, AddsPosesMotionAndFeet) {
    NodeTest test;
    test.model.m_Feet.resize(1);
    auto &base = test.AddClip(10), &difference = test.AddClip(5);
    base.motion = {1, 0, 0, 90};
    difference.motion = {2, 0, 0, 0};
    difference.cycle = 0.4f;
    auto& add = test.Add<CAddUpdateNode>();
    add.m_pChild1 = ChildOf(base);
    add.m_pChild2 = ChildOf(difference);
    test.Update();
    EXPECT_FLOAT_EQ(test.GetHeight(), 15);
    const PositionAndYaw_t motion = add.GetFullCycleMotion(test.Context());
    EXPECT_NEAR(motion.x, 1, 1e-5f);
    // The base goes 1 along x and turns by 90 degrees, so the 2 along x of the difference point
    // along y: (1, 0) + (0, 2).
    EXPECT_NEAR(motion.y, 2, 1e-5f) << "after the turn";

    CFootMotionArray feet(1);
    add.GetFootMotion(test.Context(), {}, feet);
    // Heights add up as they do in the pose, 10 + 5. Progress can't be added, so it comes from one
    // child: first the base with its 0, then, with Child2, the difference with its 0.4.
    EXPECT_FLOAT_EQ(feet[0].m_vStancePosition.z, 15);
    EXPECT_FLOAT_EQ(feet[0].m_flStrideProgress, 0);
    add.m_footMotionTiming = BinaryNodeChildOption::Child2;
    add.GetFootMotion(test.Context(), {}, feet);
    EXPECT_FLOAT_EQ(feet[0].m_flStrideProgress, 0.4f);
}

TEST(BoneMaskNode, BlendsOnlyTheBonesOfItsMask) {
    // The height is 10 + weight * scale * (50 - 10), with the weight of bone 0. Mask 0 has 0.5
    // there, which gives 30 at full scale and 20 at half; mask 1 has 0. Neither -1 nor 9 names a
    // list, and the base stays as it is.
    struct Case {
        int mask;
        float scale;
        float height;
    } cases[] = {{-1, 1, 10}, {0, 1, 30}, {0, 0.5f, 20}, {1, 1, 10}, {9, 1, 10}};
    NodeTest test;
    const auto data = std::make_shared<CModelAnimationData>();
    data->m_LODs.resize(1);
    data->m_Channels = {{PoseChannelType_t::Float, 2}};
    data->m_FloatControllers = {{1, 0}};
    data->m_WeightLists = {{"half", {0.5f, 0}, {{0, {{false, {1}, {0.25f}}}}}}, {"head", {0, 1}}};
    ASSERT_TRUE(test.model.SetAnimationData(data));
    auto &base = test.AddClip(10), &masked = test.AddClip(50);
    auto& node = test.Add<CBoneMaskUpdateNode>();
    node.m_pChild1 = ChildOf(base);
    node.m_pChild2 = ChildOf(masked);
    node.m_bUseBlendScale = true;
    node.m_hBlendParameter = test.AddParameter(new CFloatAnimParameter);
    for (const Case& c : cases)
        for (auto space : {BoneMaskBlendSpace::BlendSpace_Parent, BoneMaskBlendSpace::BlendSpace_Model}) {
            SCOPED_TRACE(&c - cases);
            node.m_nWeightListIndex = c.mask;
            node.m_blendSpace = space;
            test.SetParameter(node.m_hBlendParameter, c.scale);
            test.Update();
            EXPECT_NEAR(test.GetHeight(), c.height, 1e-3f);
        }
}

TEST(FollowAttachmentNode, PutsABoneWhereTheAttachmentIs) {
    NodeTest test;
    auto& clip = test.AddClip(10);
    auto& node = test.Add<CFollowAttachmentUpdateNode>();
    node.m_pChildNode = ChildOf(clip);
    // The attachment is 1 above bone 0, which the clip puts at 10. Bone 1 stands at 15 by itself
    // and comes down to 11 once its translation is matched.
    node.m_opFixedData.m_attachment = CAnimAttachment(0, {0, 0, 1});
    node.m_opFixedData.m_boneIndex = 1;
    test.Update();
    EXPECT_NEAR(test.GetInstance().GetPose({})->GetModelSpaceTransform(1).position.z, 15, 1e-4f) << "nothing to match";
    node.m_opFixedData.m_bMatchTranslation = true;
    test.Update();
    EXPECT_NEAR(test.GetInstance().GetPose({})->GetModelSpaceTransform(1).position.z, 11, 1e-4f);
}

TEST(AimMatrixNode, BlendsThePosesAroundItsTarget) {
    // The character looks along x with y to its left: (1, -1, 0) is 45 degrees to the right and
    // already reaches the outer column, 100 + 20. A target of zero has no direction and gives the
    // middle, 110.
    struct Case {
        Vector target;
        float height; // 100 for each step up, 10 for each to the right
    } cases[] = {{{1, 0, 0}, 110}, {{0, 1, 0}, 100}, {{1, -1, 0}, 120}, {{1, 0, 1}, 210}, {{0, 0, -1}, 10}, {{}, 110}};
    NodeTest test;
    auto& clip = test.AddClip(5);
    auto& node = test.Add<CAimMatrixUpdateNode>();
    node.m_pChildNode = ChildOf(clip);
    node.m_paramIndex = test.AddParameter(new CVectorAnimParameter);
    node.m_opFixedSettings.m_attachment = CAnimAttachment(CAnimAttachment::kModel, {});
    node.m_opFixedSettings.m_bTargetIsPosition = false;
    test.graph->m_pStaticPoseCache = new CStaticPoseCache;
    // Three rows from down to up, with three columns from left to right: pose 5 has row 5 / 3 = 1
    // and column 5 % 3 = 2, so its height is 120.
    for (int i = 0; i < 9; ++i) { // and none as number 9
        const CTransform bone{{0, 0, float(i / 3) * 100 + float(i % 3) * 10}, 1, {}};
        test.graph->m_pStaticPoseCache->m_poses.emplace_back().m_transforms = {bone, CTransform()};
        node.m_opFixedSettings.m_poseCacheHandles[i] = {uint16_t(i), PoseType_t::POSETYPE_STATIC};
    }
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        test.SetParameter(node.m_paramIndex, c.target);
        test.Update();
        EXPECT_NEAR(test.GetHeight(), c.height, 0.1f);
    }
    // The target is still the zero vector of the last case, so the 110 of the middle pose is now
    // added to the clip's 5, which didn't count before.
    node.m_opFixedSettings.m_eBlendMode = AimMatrixBlendMode::AimMatrixBlendMode_Additive;
    test.Update();
    EXPECT_NEAR(test.GetHeight(), 115, 0.1f);
}
