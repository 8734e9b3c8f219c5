/*
 * Moves a character with one leg over ground whose height is a function of x, and checks where the
 * foot lock node puts ankle, toe, hips and tilted plane. Node settings are made before
 * StartOnGround, which hands the ground to the node's context; the clip's foot may change between
 * updates. AnkleAt updates and then asks for the pose, while Update alone leaves the pose unseen.
 * Adding to the test's time makes a gap after which the node starts from the character's new
 * place.
 */
#include "leg.h"

#include "animgraph/components/slope.h"
#include "animgraph/footlock/footlocknode.h"
#include "animgraph/tracequery.h"

namespace {

// Ground whose height depends on x.
struct Ground final : IAnimGraphTraceQuery {
    // Level at zero, unless a test puts in its own.
    std::function<float(float x)> height = [](float) { return 0.0f; };
    Vector normal{0, 0, 1};
    AnimGraphTraceResult_t TraceBox(const Vector&, const Vector&, const Vector& start, const Vector& end) override {
        const float z = height(start.x);
        // A hit needs a sweep that starts at or above the ground and ends at or below it; a start
        // below the ground counts as started inside. Ground at -900 is therefore out of reach of a
        // short sweep.
        return {normal, {start.x, start.y, z}, start.z >= z && end.z <= z, start.z < z, false};
    }
};

struct FootLockTest : LegTest<CFootLockUpdateNode> {
    Ground ground;
    FootLockTest() {
        node.m_opFixedSettings.m_footInfo = {MakeFoot()};
        node.m_footSettings.resize(1);
        node.m_footSettings[0].m_nFootIndex = 0;
        // From the heel at -1 to the toe at 3, as in MakeFoot.
        node.m_footSettings[0].m_flFootBaseLength = 4;
        clip.m_feet = CFootMotionArray(1);
        // The ankle stands at (0, 0, 1), and the toe's offset of (3, 0, -1) leads here.
        clip.m_feet[0].m_vStancePosition = clip.m_feet[0].m_vNextStancePosition = {3, 0, 0}; // of the toe
        clip.m_feet[0].m_nPhase = FootPhase::Stance;
    }
    // Not part of the constructor, so that a test can change the node and the clip first.
    void StartOnGround() { Start({.m_pTraceQuery = &ground}); }
    Vector Toe() { return node.GetShownFoot(Context(), 0).m_footBase.m_vToePosition; }
};

} // namespace

TEST(FootLock, AStandingFootStaysWhereItIs) {
    FootLockTest test;
    test.clip.m_feet[0].m_flStrideProgress = 0; // of a step: else it goes along with what moves the character
    test.StartOnGround();
    EXPECT_THAT(test.AnkleAt(At(0)), IsNear(Vector(0, 0, 1), 0.05f));
    EXPECT_THAT(test.AnkleAt(At(2)), IsNear(Vector(0, 0, 1), 0.05f));
    EXPECT_THAT(test.AnkleAt(At(4)), IsNear(Vector(0, 0, 1), 0.05f));
    // The lock at 0 is forgotten, and the foot is placed below the character at 4.
    test.ResetNode();
    EXPECT_THAT(test.AnkleAt(At(4)), IsNear(Vector(4, 0, 1), 0.05f));
    test.time += 30; // unseen, it goes far
    EXPECT_THAT(test.AnkleAt(At(100)), IsNear(Vector(100, 0, 1), 0.05f));
    // Locked anew at 100, the foot stays behind when the character goes on to 102.
    EXPECT_THAT(test.AnkleAt(At(102)), IsNear(Vector(100, 0, 1), 0.05f));
}

// A fall begins at once in another place, or when the node plays anew.
TEST(FootLock, AFootInTheAirForgetsWhereItStood) {
    for (const bool isTeleported : {true, false}) {
        FootLockTest test;
        test.StartOnGround();
        // The foot must stand at 0 for a while first, or there would be nothing to forget.
        for (int i = 0; i < 5; ++i) test.AnkleAt(At(0));
        test.clip.m_feet[0].m_nPhase = FootPhase::None;
        const float x = isTeleported ? 100 : 4;
        if (isTeleported)
            test.time += 30;
        else
            test.ResetNode();
        // The tolerance is tighter than for standing feet: a remainder of the old place that still
        // fades would show.
        EXPECT_THAT(test.AnkleAt(At(x)), IsNear(Vector(x, 0, 1), 0.01f));
    }
}

TEST(FootLock, ABrokenLockHoldsAgainFromTheNextStepOnAlsoWhenNobodySawIt) {
    FootLockTest test;
    test.node.m_opFixedSettings.m_bEnableLockBreaking = true;
    CFootMotionState& foot = test.clip.m_feet[0];
    // The stride and the foot's path advance together, as the lock looks at the progress of a
    // step.
    const auto setStep = [&](float progress) {
        foot.m_flStrideProgress = foot.m_trajectory.m_flProgression = progress;
    };
    setStep(0.9f);
    test.StartOnGround();
    const auto isLocked = [&] { return test.node.GetShownFoot(test.Context(), 0).m_bLocked; };
    test.AnkleAt(At(0));
    EXPECT_TRUE(isLocked());
    // 40 units away, far more than the 19.5 that the leg can reach.
    test.AnkleAt(At(40));
    EXPECT_FALSE(isLocked()) << "out of reach";
    // Back within reach, but still in the same step, so the lock stays broken.
    test.AnkleAt(At(0));
    EXPECT_FALSE(isLocked());
    // Progress that falls from 0.9 to 0.1 means that a new step has begun.
    setStep(0.1f);
    // Nobody asks for a pose after this update, yet it has to notice the new step.
    test.Update(0.1f, At(0));
    test.AnkleAt(At(0));
    EXPECT_TRUE(isLocked());
}

TEST(FootLock, StepsLeadFromOneLockToTheNext) {
    FootLockTest test;
    test.StartOnGround();
    CFootMotionState& foot = test.clip.m_feet[0];
    float seen = 0;
    for (int update = 0; update <= 25; ++update) { // strides of 20 units, in ten updates each
        const float progress = float(update % 10) / 10;
        foot.m_flStrideProgress = foot.m_trajectory.m_flProgression = foot.m_nextTrajectory.m_flProgression = progress;
        // Seen from the character, who moves 2 units an update, the next stance comes nearer by as
        // much. It stays at one place in the world: in update 11 at 22 + 18 = 40, in update 15 at
        // 30 + 10 = 40.
        foot.m_toNextStance = {20 * (1 - progress), 0, 0, 0};
        foot.m_vToStrideStartPos = {-20, 0, 0};
        // The foot stands in the first two updates of each stride and is off the ground in the
        // other eight.
        foot.m_nPhase = progress < 0.2f ? FootPhase::Stance : FootPhase::Off;
        test.Update(0.1f, At(update * 2.0f));
        EXPECT_GE(test.Toe().x, seen - 0.01f) << "never back, in update " << update;
        seen = test.Toe().x;
        // The first stride and the start of the second are left out. In update 15 the toe is
        // half-way from 23 to 43, at 33, and in update 20 it has arrived at 43.
        if (update % 5 == 0 && update > 10) {
            EXPECT_NEAR(seen, 3 + update * 2, 0.5f) << "half-way, or there";
        }
    }
}

TEST(FootLock, FeetAndHipsFollowTheGround) {
    struct Case {
        float ground, ankle;
        bool hipsDrop;
    } cases[] = {{3, 4, false}, {-4, -3, true}};
    // The ankle stands one unit above the ground. For ground at -4 it has to reach -3, some 23
    // units below hips that are 20 high; the leg reaches 19.5, so the hips must come down. On
    // higher ground the leg just bends.
    for (const Case& c : cases) {
        SCOPED_TRACE(c.ground);
        FootLockTest test;
        FootLockPoseOpFixedSettings& settings = test.node.m_opFixedSettings;
        settings.m_nHipBoneIndex = 0;
        settings.m_bApplyHipDrop = true;
        test.ground.height = [&](float) { return c.ground; };
        test.StartOnGround();
        EXPECT_NEAR(test.AnkleAt(At(0)).z, c.ankle, 0.1f);
        EXPECT_EQ(test.Pose()->GetModelSpaceTransform(0).position.z < 19, c.hipsDrop);
    }
}

TEST(FootLock, FeetStandOnStepsAndLieOnSlopes) {
    struct Case {
        const char* name;
        std::function<float(float)> height;
        Vector normal, position, expectedNormal;
    } cases[] = {
        {"flat", [](float) { return 1.0f; }, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}},
        {"toe on a step", [](float x) { return x > -1 ? 6.0f : 0.0f; }, {0, 0, 1}, {0, 0, 6}, {0, 0, 1}},
        {"heel on a step", [](float x) { return x > -1 ? 0.0f : 6.0f; }, {0, 0, 1}, {0, 0, 6}, {0, 0, 1}},
        {"slope", [](float x) { return x; }, {-0.7071f, 0, 0.7071f}, {0, 0, 0}, {-0.7071f, 0, 0.7071f}},
        {"nothing", [](float) { return -900.0f; }, {0, 0, 1}, {0, 0, 5}, {0, 0, 1}},
    };
    // The toe is at x = 0 and the heel at -4, so a step at -1 runs between them and the foot takes
    // the higher side. On the slope the hits are only 5.66 apart, less than the 9.46 of a ledge,
    // and the normals aren't flat, so the foot lies on both. Where nothing is found, the placement
    // keeps its height of 5.
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        FootLockTest test;
        test.ground.height = c.height;
        test.ground.normal = c.normal;
        test.StartOnGround();
        FootPlacement placement;
        placement.position = {0, 0, 5};
        TraceGround(test.Context(), test.node.m_footSettings[0], placement, false, false);
        EXPECT_THAT(placement.position, IsNear(c.position, 1e-3f));
        EXPECT_THAT(placement.normal, IsNear(c.expectedNormal, 1e-3f));
    }
}

TEST(FootLock, FeetTurnOnlySoFarFromTheCharacter) {
    struct Case {
        float animated, shown;
    } cases[] = {{120, 30}, {20, 20}, {-120, -45}};
    // Positive yaw is to the left, where the limit is 30, and negative to the right, where it is
    // 45. An angle of 20 is within both and stays.
    for (const Case& c : cases) {
        FootLockTest test;
        test.node.m_bApplyFootRotationLimits = true;
        test.node.m_footSettings[0].m_flMaxRotationLeft = 30;
        test.node.m_footSettings[0].m_flMaxRotationRight = 45;
        test.clip.m_feet[0].m_flStanceDirection = test.clip.m_feet[0].m_flNextStanceDirection = c.animated;
        test.StartOnGround();
        test.Update();
        const Vector heelToToe = test.node.GetShownFoot(test.Context(), 0).m_footBase.m_vHeelToToe;
        // The vector has the length of the foot, 4, and points along the limited yaw.
        EXPECT_THAT(heelToToe, IsNear(PositionAndYaw_t(0, 0, 0, c.shown).GetHeading() * 4.0f, 1e-3f));
    }
}

TEST(FootLock, TheBodyFollowsAStepInHeightSlowly) {
    FootLockTest test;
    test.node.m_bEnableRootHeightDamping = true;
    test.node.m_rootHeightDamping.m_speedFunction = DampingSpeedFunction::Constant;
    // With constant speed the body makes up 10 units a second, which is one in each update of 0.1.
    test.node.m_rootHeightDamping.m_fSpeedScale = 10;
    test.node.m_flMinRootHeightOffset = -3;
    test.StartOnGround();
    test.Update(0.1f, At(0));
    const auto offset = [&](float height) {
        test.Update(0.1f, At(0, 0, height));
        return test.node.GetPoseData(test.Context()).m_flRootHeightOffset;
    };
    // The character jumps up by 25, and the body would lag 24 or so behind. The minimum offset
    // cuts that to -3, and the next update takes one unit off it.
    EXPECT_NEAR(offset(25), -3, 1e-3f) << "one unit a tenth of a second would be too slow";
    EXPECT_NEAR(offset(25), -2, 1e-3f);
    test.time += 30;
    EXPECT_EQ(offset(100), 0) << "the body arrives with the character";
}

// Also while it turns, however far away from the middle of the world.
TEST(FootLock, TheTiltedPlaneLiesBelowTheCharacter) {
    FootLockTest test;
    CSmartPtr<CSlopeComponentUpdater> slope(new CSlopeComponentUpdater);
    test.test.graph->m_components.push_back(slope);
    test.StartOnGround();
    // Level ground first, so that the plane has a normal from which it must turn.
    test.AnkleAt(At(10000));
    slope->GetSlopeNormal(test.Context()) = {0.6f, 0, 0.8f};
    test.AnkleAt(At(10000));
    const FootLockPoseData_t& data = test.node.GetPoseData(test.Context());
    EXPECT_LT(data.m_vTiltPlaneNormal.x, 0.59f) << "it isn't there yet";
    // The plane goes through the character if its distance is the normal's dot product with the
    // character's position. At 10000 units, a normal that is off by 0.001 against the distance
    // would already miss by 10.
    EXPECT_NEAR(DotProduct(data.m_vTiltPlaneNormal, {10000, 0, 0}), data.m_flTiltPlaneDistance, 0.1f);
}
