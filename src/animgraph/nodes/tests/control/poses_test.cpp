// Nodes that change single bones of a pose.

#include "controlnodes.h"

#include "animgraph/nodes/hitreact.h"
#include "animgraph/nodes/inputstream.h"
#include "animgraph/nodes/jigglebone.h"
#include "animgraph/nodes/leanmatrix.h"
#include "animgraph/nodes/lookat.h"
#include "animgraph/nodes/root.h"
#include "animgraph/nodes/stanceoverride.h"
#include "animgraph/nodes/twoboneik.h"
#include "animgraph/nodes/zeropose.h"

namespace {

MATCHER_P(IsNear, expected, "") { return (arg - expected).Length() < 1e-3f; }

// Bones along X, ten units each, and one more behind the last.
template <class Node> struct LimbTest : NodeTest<Node> {
    // Replaces the skeleton of the fixture with a plain chain, bone 0 having parent -1. The model
    // and the skeleton must get the same parents, and the local offsets of 10 have to add up to
    // the model space places of 0, 10, 20.
    explicit LimbTest(int bones = 3) {
        CAnimSkeleton& skeleton = *this->test.graph->m_pSkeleton;
        skeleton = CAnimSkeleton();
        this->test.model.m_Bones.resize(bones);
        for (int i = 0; i < bones; ++i) {
            this->test.model.m_Bones[i].m_nParent = i - 1;
            skeleton.m_parents.push_back(i - 1);
            skeleton.m_boneNames.push_back("bone" + std::to_string(i));
            skeleton.m_children.emplace_back();
            if (i > 0) skeleton.m_children[i - 1].push_back(i);
            skeleton.m_localSpaceTransforms.push_back({{i == 0 ? 0.0f : 10.0f, 0, 0}, 1, {}});
            skeleton.m_modelSpaceTransforms.push_back({{i * 10.0f, 0, 0}, 1, {}});
        }
    }
};

} // namespace

TEST(TwoBoneIK, TheEndReachesTheTarget) {
    // The limb is two bones of ten units, so a target 50 away can only be approached to 20. For a
    // target 10 or 15 away the middle joint has to bend.
    struct Case {
        Vector target, end;
    } cases[] = {
        {{10, 0, 0}, {10, 0, 0}},
        {{0, 15, 0}, {0, 15, 0}},
        {{0, 0, 50}, {0, 0, 20}}, // out of reach: straight towards it
    };
    for (const Case& c : cases) {
        LimbTest<CTwoBoneIKUpdateNode> test;
        TwoBoneIKSettings_t& settings = test.node.m_opFixedData;
        settings.m_nFixedBoneIndex = 0;
        settings.m_nMiddleBoneIndex = 1;
        settings.m_nEndBoneIndex = 2;
        settings.m_targetType = IkTargetType::IkTarget_Parameter_ModelSpace;
        settings.m_hPositionParam = test.template AddParameter<CVectorAnimParameter>();
        settings.m_bMatchTargetOrientation = settings.m_bConstrainTwist = true;
        test.Start();
        test.Set(settings.m_hPositionParam, c.target);
        test.Update();
        const CSmartPtr<CAnimPose> pose = test.Pose();
        EXPECT_THAT(pose->GetModelSpaceTransform(2).position, IsNear(c.end));
        EXPECT_THAT(QuaternionForward(pose->GetModelSpaceTransform(2).orientation), IsNear(Vector(1, 0, 0)));
        EXPECT_NEAR(pose->GetModelSpaceTransform(1).position.Length(), 10, 1e-3f) << "bones keep their length";
    }
}

TEST(TwoBoneIK, LimbsWithoutBonesStayAsTheyAre) {
    LimbTest<CTwoBoneIKUpdateNode> test;
    test.node.m_opFixedData.m_nFixedBoneIndex = 0;
    test.node.m_opFixedData.m_nMiddleBoneIndex = 1;
    // There are only three bones. An index outside the skeleton leaves the limb out, so the last
    // bone stays at 20.
    test.node.m_opFixedData.m_nEndBoneIndex = 77;
    test.Start();
    test.Update();
    EXPECT_THAT(test.Pose()->GetModelSpaceTransform(2).position, IsNear(Vector(20, 0, 0)));
}

TEST(LookAt, BonesShareTheTurnTowardsTheTarget) {
    LimbTest<CLookAtUpdateNode> test;
    LookAtOpFixedSettings_t& settings = test.node.m_opFixedSettings;
    settings.m_attachment = CAnimAttachment(2, Vector());
    settings.m_bTargetIsPosition = false;
    settings.m_flYawLimit = 40;
    // The expected angles fit sharing from the last bone back: bone 2 takes half of the 40
    // degrees, and bone 1 all of the 20 that are left. As a child of bone 1, bone 2 ends at 20 +
    // 20 = 40. Bone 99 doesn't exist and has to be passed over.
    settings.m_bones = {{1, 1}, {2, 0.5f}, {99, 0}};
    test.node.m_target = AnimVectorSource::VectorParameter;
    test.node.m_paramIndex = test.AddParameter<CVectorAnimParameter>();
    test.Start();
    test.Set(test.node.m_paramIndex, Vector(0, 1, 0));
    test.Update();
    const CSmartPtr<CAnimPose> pose = test.Pose();
    const auto yaw = [&](int bone) { return QuaternionAngles(pose->GetModelSpaceTransform(bone).orientation).y; };
    EXPECT_NEAR(yaw(1), 20, 0.1f);
    EXPECT_NEAR(yaw(2), 40, 0.1f) << "as far as the limit";
}

TEST(LookAt, ASettledLookStaysUntilTheTargetIsFarAway) {
    LimbTest<CLookAtUpdateNode> test;
    LookAtOpFixedSettings_t& settings = test.node.m_opFixedSettings;
    settings.m_attachment = CAnimAttachment(0, Vector());
    settings.m_bTargetIsPosition = false;
    settings.m_bUseHysteresis = true;
    settings.m_flYawLimit = 90;
    settings.m_bones = {{1, 1}};
    test.node.m_target = AnimVectorSource::VectorParameter;
    test.node.m_paramIndex = test.AddParameter<CVectorAnimParameter>();
    test.Start();
    // Each call goes on from the look the last one left behind, so the order of the checks
    // matters. A change of 10 degrees from 0, or of 5 from 25, is held back; one of 25 is
    // followed.
    const auto lookAt = [&](float yaw) {
        test.Set(test.node.m_paramIndex, PositionAndYaw_t(0, 0, 0, yaw).GetHeading());
        test.Update();
        return QuaternionAngles(test.Pose()->GetModelSpaceTransform(1).orientation).y;
    };
    EXPECT_NEAR(lookAt(0), 0, 0.1f);
    EXPECT_NEAR(lookAt(10), 0, 0.1f);
    EXPECT_NEAR(lookAt(25), 25, 0.1f);
    EXPECT_NEAR(lookAt(30), 25, 0.1f);
}

// Half a second at 64 updates a second.
TEST(LookAt, TakesAsLongHoweverFewPosesAreAskedFor) {
    for (int every : {1, 2, 4}) {
        SCOPED_TRACE(every);
        LimbTest<CLookAtUpdateNode> test;
        LookAtOpFixedSettings_t& settings = test.node.m_opFixedSettings;
        settings.m_attachment = CAnimAttachment(0, Vector());
        settings.m_bTargetIsPosition = false;
        settings.m_flYawLimit = 90;
        settings.m_bones = {{1, 1}};
        settings.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 60};
        test.node.m_target = AnimVectorSource::VectorParameter;
        test.node.m_paramIndex = test.AddParameter<CVectorAnimParameter>();
        test.Start();
        test.Set(test.node.m_paramIndex, Vector(1, 0, 0));
        test.Update(), test.Pose();
        test.Set(test.node.m_paramIndex, Vector(0, 1, 0));
        for (int i = 1; i <= 32; ++i) {
            test.Update(1 / 64.0f);
            // Poses left out must not cost time: at 60 degrees a second, 32 updates of 1/64 second
            // are 30 degrees for each value of every. All three divide 32, so the last pose is
            // asked for twice, and the second request may not turn it further.
            if (i % every == 0) test.Pose();
        }
        EXPECT_NEAR(QuaternionAngles(test.Pose()->GetModelSpaceTransform(1).orientation).y, 30, 0.1f);
    }
}

TEST(HitReact, BonesBendAwayAndSwingBack) {
    LimbTest<CHitReactUpdateNode> test;
    HitReactFixedSettings_t& settings = test.node.m_opFixedSettings;
    settings.m_nEffectedBoneCount = 2;
    settings.m_flMaxImpactForce = 10;
    settings.m_flSpringStrength = 10;
    settings.m_flPropagationScale = 1;
    test.node.m_triggerParam = test.AddParameter<CBoolAnimParameter>();
    test.node.m_hitBoneParam = test.AddParameter<CIntAnimParameter>();
    test.node.m_hitOffsetParam = test.AddParameter<CVectorAnimParameter>();
    test.node.m_hitDirectionParam = test.AddParameter<CVectorAnimParameter>();
    test.node.m_hitStrengthParam = test.AddParameter<CFloatAnimParameter>();
    test.Start();
    test.Set(test.node.m_triggerParam, true);
    test.Set(test.node.m_hitBoneParam, 1);
    test.Set(test.node.m_hitOffsetParam, Vector(5, 0, 0));
    test.Set(test.node.m_hitDirectionParam, Vector(0, 3, 0));
    test.Set(test.node.m_hitStrengthParam, 1.0f);
    test.Update();
    const auto side = [&] { return test.Pose()->GetModelSpaceTransform(1).position.y; };
    EXPECT_NEAR(side(), 0, 1e-3f) << "just hit";
    // A trigger that stays set brings further hits, as OldHitsMakeRoom shows, and the swing would
    // start again.
    test.Set(test.node.m_triggerParam, false);
    test.Update();
    const float bent = side();
    EXPECT_GT(bent, 1);
    for (int i = 0; i < 10; ++i) test.Update();
    EXPECT_LT(std::abs(side()), bent / 10);
    // The square of this offset is too large for a float. An infinity that got into the rotations
    // would leave the bone at no place at all.
    test.Set(test.node.m_hitOffsetParam, Vector(1e20f, 0, 0));
    test.Set(test.node.m_triggerParam, true);
    // Two updates, because a hit bends nothing yet in the one that records it.
    for (int i = 0; i < 2; ++i) test.Update();
    EXPECT_TRUE(IsFinite(test.Pose()->GetModelSpaceTransform(1))) << "nobody can be hit so far away";
}

TEST(HitReact, NobodyWasHitBeforeABreak) {
    NodeTest<CHitReactUpdateNode> test;
    for (CAnimParamHandle* parameter : {&test.node.m_triggerParam,
                                        &test.node.m_hitBoneParam,
                                        &test.node.m_hitOffsetParam,
                                        &test.node.m_hitDirectionParam,
                                        &test.node.m_hitStrengthParam})
        *parameter = test.AddParameter<CBoolAnimParameter>();
    test.Start();
    test.Update();
    // Leaves a gap in the clock, as when the character wasn't updated for a while. The -1 marks a
    // place without a hit, and must not be taken for one that happened at that time.
    test.time += 2;
    test.Update();
    for (const HitReactHit_t& hit : test.node.GetHits(test.Context())) EXPECT_EQ(hit.m_flHitTime, -1);
}

TEST(HitReact, OldHitsMakeRoom) {
    NodeTest<CHitReactUpdateNode> test;
    for (CAnimParamHandle* parameter : {&test.node.m_triggerParam,
                                        &test.node.m_hitBoneParam,
                                        &test.node.m_hitOffsetParam,
                                        &test.node.m_hitDirectionParam,
                                        &test.node.m_hitStrengthParam})
        *parameter = test.AddParameter<CBoolAnimParameter>();
    // The trigger stays set, so hits come as often as the delay lets them: at 0.1, 0.3, 0.5 and
    // 0.7 seconds, since 0.2 is only 0.1 after the first. There is room for three, and the one at
    // 0.7 takes the place of the oldest, which is why it stands first.
    test.node.m_flMinDelayBetweenHits = 0.15f;
    test.Start();
    test.Set(test.node.m_triggerParam, true);
    for (int i = 0; i < 7; ++i) test.Update();
    std::vector<float> times;
    for (const HitReactHit_t& hit : test.node.GetHits(test.Context())) times.push_back(hit.m_flHitTime);
    using testing::FloatNear;
    EXPECT_THAT(times, testing::ElementsAre(FloatNear(0.7f, 1e-3f), FloatNear(0.3f, 1e-3f), FloatNear(0.5f, 1e-3f)));
    test.ResetNode();
    for (const HitReactHit_t& hit : test.node.GetHits(test.Context())) EXPECT_EQ(hit.m_flHitTime, -1);
    // Taken as a real time, the -1 of the empty places would be less than ten seconds ago and
    // would hold back the first hit.
    test.node.m_flMinDelayBetweenHits = 10; // longer than the game has run
    test.Update();
    EXPECT_GT(test.node.GetHits(test.Context())[0].m_flHitTime, 0) << "the first hit waits for none";
}

TEST(JiggleBone, BonesLagBehindTheCharacter) {
    struct Case {
        JiggleBoneSimSpace space;
        float offset;
    } cases[] = {{JiggleBoneSimSpace::SimSpace_World, -2}, {JiggleBoneSimSpace::SimSpace_Model, 0}};
    for (const Case& c : cases) {
        LimbTest<CJiggleBoneUpdateNode> test;
        // The bounds let the bone go 1 unit ahead and 2 back from its rest at 10. Seen in the
        // world it is left behind when the character jumps 100 units ahead, and stops at -2; in
        // model space nothing has moved. Bone 50 doesn't exist and has to be skipped.
        test.node.m_opFixedData.m_boneSettings = {{1, 0, 0.02f, 1, {1, 1, 1}, {-2, -2, -2}, c.space},
                                                  {50, 1, 1, 0, {}, {}, c.space}};
        test.Start();
        test.Update();
        EXPECT_THAT(test.Pose()->GetLocalTransforms()[1].position, IsNear(Vector(10, 0, 0))) << "at rest";
        const CTransform ahead{{100, 0, 0}, 1, {}};
        test.Update(0.1f, ahead);
        EXPECT_THAT(test.Pose(ahead)->GetLocalTransforms()[1].position, IsNear(Vector(10 + c.offset, 0, 0)))
            << "as far as it may";
        test.time += 30; // unseen
        const CTransform elsewhere{{900, 0, 0}, 1, {}};
        // After so long a pause the simulation starts again at rest. Carried on, it would see a
        // jump of 800 units and leave the bone at its bound.
        test.Update(0.1f, elsewhere);
        EXPECT_THAT(test.Pose(elsewhere)->GetLocalTransforms()[1].position, IsNear(Vector(10, 0, 0)));
    }
}

TEST(JiggleBone, BonesSwingAsFarHoweverFewPosesAreAskedFor) {
    const auto swing = [](int every) { // a quarter of a second after the character has started to run
        LimbTest<CJiggleBoneUpdateNode> test;
        // The bounds are far wider than the 32 units the character covers, so that they don't cut
        // the swings short and make unequal ones look alike.
        test.node.m_opFixedData.m_boneSettings = {
            {1, 50, 0.001f, 0.01f, {99, 99, 99}, {-99, -99, -99}, JiggleBoneSimSpace::SimSpace_World}};
        test.Start();
        test.Update(), test.Pose();
        CTransform place;
        for (int i = 1; i <= 16; ++i) {
            place.position.x = 2 * float(i);
            test.Update(1 / 64.0f, place);
            if (i % every == 0) test.Pose(place);
        }
        return test.Pose(place)->GetLocalTransforms()[1].position.x - 10;
    };
    const float expected = swing(1);
    // Makes sure that there is a lag to compare; if the bone didn't swing at all, the check below
    // would pass with 0 against 0.
    EXPECT_LT(expected, -5);
    for (int every : {2, 4}) EXPECT_NEAR(swing(every), expected, std::abs(expected) * 0.5f) << every;
}

TEST(JiggleBone, StiffSpringsComeToRest) {
    for (float picturesPerSecond : {30.0f, 60.0f, 144.0f}) {
        LimbTest<CJiggleBoneUpdateNode> test;
        test.node.m_opFixedData.m_boneSettings = {
            {1, 300, 1 / 90.0f, 0.01f, {10, 10, 10}, {-10, -10, -10}, JiggleBoneSimSpace::SimSpace_World}};
        test.Start();
        test.Update(), test.Pose();
        const CTransform place{{1, 0, 0}, 1, {}};
        float farthest = 0;
        for (float seconds = 0; seconds < 20; seconds += 1 / picturesPerSecond) {
            test.Update(1 / picturesPerSecond, place);
            const float offset = std::abs(test.Pose(place)->GetLocalTransforms()[1].position.x - 10);
            // Only the last second counts. The spring may swing after the character's move of one
            // unit, but with steps too long for its stiffness it would go on or grow until the
            // bounds of 10 hold it.
            if (seconds > 19) farthest = std::max(farthest, offset);
        }
        EXPECT_LT(farthest, 0.01f) << picturesPerSecond;
    }
}

TEST(JiggleBone, BonesStaySomewhereWhateverTheSettings) {
    LimbTest<CJiggleBoneUpdateNode> test;
    test.node.m_opFixedData.m_boneSettings = {
        {1, 1, 0.02f, 1e30f, {9, 9, 9}, {-9, -9, -9}, JiggleBoneSimSpace::SimSpace_World}};
    test.Start();
    for (int i = 0; i < 5; ++i) {
        const CTransform ahead{{float(10 * i), 0, 0}, 1, {}};
        test.Update(0.1f, ahead);
        // With bounds of 9 around a rest of 10 the bone can't be farther than about 23 from its
        // parent. The comparison also fails for NaN, so that is ruled out too.
        EXPECT_LT(test.Pose(ahead)->GetLocalTransforms()[1].position.Length(), 100) << i;
    }
}

TEST(InputStream, ShowsWhatTheHostHandsIn) {
    const CTransform place{{100, 0, 0}, 1, {}};
    // The host's bones are at 101 and 202 and the character at 100. Local places add up to 303,
    // those in the model stay at 202, and those in the world lose the character's 100. Where a 1
    // is expected, the stream isn't used and the second bone is in the bind pose.
    struct Case {
        PoseStreamSpace space;
        int count;
        float second; // where the second bone is in the model
    } cases[] = {
        {PoseStreamSpace::None, 2, 1},
        {PoseStreamSpace::Local, 2, 303},
        {PoseStreamSpace::Model, 2, 202},
        {PoseStreamSpace::World, 2, 102},
        {PoseStreamSpace::Model, 1, 1}, // has too few bones
    };
    TestGraph test;
    AddTestNode<CInputStreamUpdateNode>(test);
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    const CTransform bones[] = {{{101, 0, 0}, 1, {}}, {{202, 0, 0}, 1, {}}};
    float time = 0;
    for (const Case& c : cases) {
        SCOPED_TRACE(int(c.space));
        static_cast<CInputStreamAnimNodeInstance*>(instance->GetNodeInstance(0))
            ->SetInputStream(std::span(bones, c.count), c.space);
        instance->Update(place, time, time + 0.1f);
        time += 0.1f;
        EXPECT_NEAR(instance->GetPose(place)->GetModelSpaceTransform(1).position.x, c.second, 1e-3f);
    }
    // The second bone is valid and would be at 0, so a 1 shows that one bad bone throws out the
    // whole stream.
    const CTransform broken[] = {{{NAN, 0, 0}, 1, {}}, {}};
    static_cast<CInputStreamAnimNodeInstance*>(instance->GetNodeInstance(0))
        ->SetInputStream(broken, PoseStreamSpace::Model);
    instance->Update(place, time, time + 0.1f);
    EXPECT_NEAR(instance->GetPose(place)->GetModelSpaceTransform(1).position.x, 1, 1e-3f) << "ignored";
}

TEST(LeanMatrix, AVectorPicksThePosesAroundIt) {
    TestGraph test;
    CLeanMatrixUpdateNode& node = AddTestNode<CLeanMatrixUpdateNode>(test);
    CSmartPtr<CStaticPoseCache> cache(new CStaticPoseCache);
    for (int i = 0; i < 9; ++i) {
        CCachedPose& pose = cache->m_poses.emplace_back();
        // Pose i has its first bone at i, so that the blended place tells which poses were mixed.
        pose.m_transforms = {CTransform{{float(i), 0, 0}, 1, {}}, CTransform()};
        node.m_poses[i] = {uint16_t(i), PoseType_t::POSETYPE_STATIC};
    }
    test.graph->m_pStaticPoseCache = cache;
    CSmartPtr<CVectorAnimParameter> lean(new CVectorAnimParameter);
    node.m_paramIndex = test.AddParameter(lean.Get());
    node.m_blendSource = AnimVectorSource::VectorParameter;
    node.m_verticalAxis = {1, 0, 0};
    node.m_horizontalAxis = {0, 1, 0};
    node.m_flMaxValue = 10;
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    // The poses form three rows of three with 4 in the middle. The lean is cut off at 10 on each
    // axis; a full one along the vertical axis adds 3, along the horizontal axis it takes away 1.
    // So (-99, -99) gives 4 - 3 + 1 = 2, and half a lean gives 4 - 0.5 = 3.5.
    struct Case {
        Vector lean;
        float pose;
    } cases[] = {{{0, 0, 0}, 4}, {{99, 0, 0}, 7}, {{-99, -99, 0}, 2}, {{0, 5, 0}, 3.5f}};
    float time = 0;
    for (const Case& c : cases) {
        test.graph->m_pParamListUpdater->SetValue(instance->GetContext(), node.m_paramIndex, c.lean);
        instance->Update({}, time, time + 0.1f);
        time += 0.1f;
        EXPECT_NEAR(instance->GetPose({})->GetLocalTransforms()[0].position.x, c.pose, 1e-3f);
    }
}

TEST(Root, APoseOfTheFileBecomesTheCharactersPose) {
    NodeTest<CRootUpdateNode> test; // the clip has such a pose
    test.Start();
    test.Update();
    // The pose of the file has to be copied, which is the one step. The zero pose below already is
    // a step of its own and must not get a second.
    EXPECT_EQ(test.Context().GetPoseRecipe().GetSteps().size(), 1u);

    TestGraph zero;
    AddTestNode<CZeroPoseUpdateNode>(zero);
    CRootUpdateNode& root = AddTestNode<CRootUpdateNode>(zero);
    root.m_pChildNode.m_nodeIndex = 0;
    CSmartPtr<CAnimationGraphInstance> instance = zero.Start();
    instance->Update({}, 0, 0.1f);
    EXPECT_EQ(instance->GetContext().GetPoseRecipe().GetSteps().size(), 1u) << "nothing to copy";
    EXPECT_EQ(instance->GetPose({})->GetModelSpaceTransform(1), CTransform());
}

TEST(Root, PosesThatOnlyFeetAreWantedOfDontShow) {
    TestGraph test;
    AddTestNode<CZeroPoseUpdateNode>(test);
    AddTestNode<CInputStreamUpdateNode>(test); // has the bind pose
    CStanceOverrideUpdateNode& stance = AddTestNode<CStanceOverrideUpdateNode>(test);
    stance.m_eMode = StanceOverrideMode::Node;
    // Node 0 gives the pose and node 1 only the stance. The input stream was handed nothing and so
    // has its bind pose; if that got into the result, bone 1 would be at 1 instead of at the
    // origin.
    stance.m_pChildNode.m_nodeIndex = 0;
    stance.m_pStanceSourceNode.m_nodeIndex = 1;
    AddTestNode<CRootUpdateNode>(test).m_pChildNode.m_nodeIndex = 2;
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    instance->Update({}, 0, 0.1f);
    EXPECT_EQ(instance->GetPose({})->GetModelSpaceTransform(1), CTransform());
}
