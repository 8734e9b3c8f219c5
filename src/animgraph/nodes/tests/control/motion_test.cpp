// Nodes that change how the character moves, or how fast it plays.

#include "controlnodes.h"

#include "animgraph/nodes/jumphelper.h"
#include "animgraph/nodes/mover.h"
#include "animgraph/nodes/sequence.h"
#include "animgraph/nodes/speedscale.h"
#include "animgraph/nodes/subtract.h"
#include "animgraph/nodes/turnhelper.h"

namespace {

// Moves ten units ahead in a cycle.
class CWalk final : public ISequence {
public:
    // The difference of two places on a line, so it is negative when played backwards. Ten units
    // in a cycle of two seconds have to agree with the velocity of 5 below.
    PositionAndYaw_t GetMovement(float from, float to) const override { return {(to - from) * 10, 0, 0, 0}; }
    Vector GetVelocity(float) const override { return {5, 0, 0}; }
    float GetDuration() const override { return 2; }
};

// Ten units ahead, and 25 up and down again.
class CJump final : public ISequence {
public:
    PositionAndYaw_t GetMovement(float from, float to) const override {
        // Zero at both ends of the cycle and 25 in its middle: a whole cycle has no net rise,
        // which leaves nothing to scale when a jump has to end higher or lower.
        const auto height = [](float t) { return 100 * t * (1 - t); };
        return {(to - from) * 10, 0, height(to) - height(from), 0};
    }
    float GetDuration() const override { return 2; }
};

} // namespace

// --- Mover ----------------------------------------------------------------------------------------------

TEST(Mover, ParametersMoveTheCharacter) {
    NodeTest<CMoverUpdateNode> test;
    test.node.m_hMoveVecParam = test.AddParameter<CVectorAnimParameter>();
    test.node.m_hMoveHeadingParam = test.AddParameter<CFloatAnimParameter>();
    test.clip.m_motion = {{3, 4, 0, 7}, {30, 40, 0}};
    test.clip.m_motionToEnd = {3, 4, 0, 0};
    test.Start();
    test.Set(test.node.m_hMoveVecParam, Vector(100, 0, 0));
    test.Set(test.node.m_hMoveHeadingParam, 90.0f);
    // With apply, the parameter gives the way: 100 units a second for 0.05 seconds are 5. Additive
    // puts this on top of the clip's own, 3 + 5 = 8. At size 2 it is half, 2.5, because motion is
    // counted in the character's own units. With orient, the clip's 5 units are laid along the
    // heading of 90 degrees, while the way to the end, (3, 4), is rotated by it to (-4, 3).
    struct Case {
        bool apply, orient, additive;
        Vector way, velocity, toEnd;
        float size = 1; // of the character
    } cases[] = {
        {false, false, false, {3, 4, 0}, {30, 40, 0}, {3, 4, 0}},
        {true, false, false, {5, 0, 0}, {100, 0, 0}, {5, 0, 0}},
        {true, false, true, {8, 4, 0}, {130, 40, 0}, {8, 4, 0}},
        {true, false, false, {2.5f, 0, 0}, {50, 0, 0}, {2.5f, 0, 0}, 2}, // as fast in the world
        {false, true, false, {0, 5, 0}, {0, 50, 0}, {-4, 3, 0}}, // the rest of the way is turned, not straightened
    };
    for (const Case& c : cases) {
        test.node.m_bApplyMovement = c.apply;
        test.node.m_bOrientMovement = c.orient;
        test.node.m_bAdditive = c.additive;
        test.Update(0.05f, {{}, c.size, {}});
        const CRootMotion motion = test.Movement();
        EXPECT_LT((motion.m_deltaTransform.Position() - c.way).Length(), 1e-3f);
        EXPECT_LT((motion.m_vVelocityMS - c.velocity).Length(), 1e-3f);
        EXPECT_LT((test.node.GetMotionToCycleEnd(test.Context(), -1).Position() - c.toEnd).Length(), 1e-3f);
        EXPECT_FLOAT_EQ(motion.m_deltaTransform.yaw, 7);
    }
}

// The turn is the smallest that brings the character within the limit: 100 - 30 = 70. In the last
// case -175 follows 170 and so counts as 185, on the same side as before, which gives 185 - 30 =
// 155; the shorter way would be -145.
TEST(Mover, TheCharacterNeverFacesFartherFromItsTargetThanTheLimit) {
    struct Case {
        float before, facing, limit, turn;
    } cases[] = {
        {190, 190, 180, 0},   // no limit
        {90, 100, 30, 70},    // far enough to be within it
        {10, 20, 30, 0},      // already is
        {170, -175, 30, 155}, // round behind the character: still to the left
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.facing);
        NodeTest<CMoverUpdateNode> test;
        test.node.m_hTurnToFaceParam = test.AddParameter<CFloatAnimParameter>();
        test.node.m_facingTarget = AnimValueSource::Parameter;
        test.node.m_bApplyRotation = test.node.m_bLimitOnly = true;
        test.node.m_flTurnToFaceLimit = c.limit;
        test.Start();
        test.Set(test.node.m_hTurnToFaceParam, c.before);
        // Tells the node on which side the target was; only the turn of the second update is
        // checked.
        test.Update();
        test.Set(test.node.m_hTurnToFaceParam, c.facing);
        test.Update();
        EXPECT_NEAR(test.Movement().m_deltaTransform.yaw, c.turn, 1e-3f);
    }
}

// --- Turn helper ----------------------------------------------------------------------------------------

TEST(TurnHelper, AddsWhatTheAnimationLacks) {
    NodeTest<CTurnHelperUpdateNode> test;
    test.node.m_bMatchChildDuration = false;
    test.node.m_facingTarget = AnimValueSource::MoveSpeed; // the component of tests answers 7
    test.test.AddComponent(true);
    test.clip.m_fullMotion = {0, 0, 0, -23};
    test.Start();
    test.Update(); // gives the window its length
    // Starts the turn afresh now that its length is known. The clip turns by -23 and the target is
    // 7, so 30 degrees are missing, of which the next update adds 3 and leaves 27.
    test.ResetNode();
    test.Update();
    EXPECT_NEAR(test.Movement().m_deltaTransform.yaw, 3, 1e-3f) << "a tenth of 30 degrees in a tenth of a second";
    EXPECT_NEAR(test.node.GetFullCycleMotion(test.Context()).yaw, 7, 1e-3f);
    EXPECT_NEAR(test.node.GetMotionToCycleEnd(test.Context(), -1).yaw, 27, 1e-3f);
    for (int i = 0; i < 12; ++i) test.Update();
    EXPECT_FLOAT_EQ(test.Movement().m_deltaTransform.yaw, 0) << "it is over";
}

TEST(TurnHelper, TurnsTheShorterWay) {
    NodeTest<CTurnHelperUpdateNode> test;
    test.node.m_facingTarget = AnimValueSource::MoveSpeed; // 7
    test.test.AddComponent(true);
    // 7 + 178 is 185, more than half a circle, so the node adds 185 - 360 = -175 instead. The
    // total of -353 is the same facing as 7.
    test.clip.m_fullMotion = {0, 0, 0, -178};
    test.Start();
    test.ResetNode();
    EXPECT_NEAR(test.node.GetFullCycleMotion(test.Context()).yaw, -353, 1e-3f) << "175 degrees more to the right";
}

// --- Speed scale ----------------------------------------------------------------------------------------

TEST(SpeedScale, TimesAreThoseOfTheScaledChild) {
    // The child has one second left of two, and both are divided by the scale. A negative scale
    // keeps the duration positive but not the time remaining, and the child is held at rate 0
    // instead of running backwards. At scale 0, FLT_MAX takes the place of a division by zero.
    struct Case {
        float scale, duration, remaining, rate;
    } cases[] = {{2, 1, 0.5f, 2}, {-2, 1, -0.5f, 0}, {0, FLT_MAX, FLT_MAX, 0}};
    NodeTest<CSpeedScaleUpdateNode> test;
    test.node.m_paramIndex = test.AddParameter<CFloatAnimParameter>();
    test.Start();
    for (const Case& c : cases) {
        test.Set(test.node.m_paramIndex, c.scale);
        test.Update();
        EXPECT_FLOAT_EQ(test.node.GetDuration(test.Context()), c.duration);
        EXPECT_FLOAT_EQ(test.node.GetTimeRemaining(test.Context()), c.remaining);
        EXPECT_FLOAT_EQ(test.clip.Seen(*test.instance).timeScale, c.rate);
    }
    // No parameter is bound here, and the node then offers no pose at all instead of playing its
    // child at normal speed.
    NodeTest<CSpeedScaleUpdateNode> without;
    without.Start();
    without.Update();
    EXPECT_FALSE(without.node.GetPoseHandle(without.Context()).IsValid());
}

// --- Animations -----------------------------------------------------------------------------------------

namespace {

// Holds a node that plays a sequence of the model itself. Fields and parameters are set after
// construction, and the first Update starts the graph with them, so Context is only usable after
// that.
template <class Node> struct SequenceTest {
    TestGraph test;
    Node& node;
    CSmartPtr<CAnimationGraphInstance> instance;
    float time = 0;

    explicit SequenceTest(ISequence* sequence = new CWalk) : node(AddTestNode<Node>(test, "walk")) {
        test.model.m_Sequences.push_back(CSmartPtr<ISequence>(sequence));
        node.m_hSequence = 0;
        node.m_duration = 2;
    }
    CAnimUpdateContext& Context() { return instance->GetContext(); }
    void Update(float step = 0.2f, const CTransform& place = {}) {
        if (!instance) instance = test.Start();
        instance->Update(place, time, time + step);
        time += step;
    }
};

} // namespace

TEST(Sequence, PlaysToItsEndOrInALoop) {
    // An update of 0.2 seconds at speed 1 is a tenth of the cycle and leaves 9 units and 1.8
    // seconds. Speed 10 gets exactly to the end. Speed 15 makes one and a half cycles, which a
    // loop wraps to 0.5. A loop has FLT_MAX as its time remaining and isn't finished even after
    // passing its end.
    struct Case {
        float speed;
        bool loop;
        float cycle, wayToEnd, remaining;
        bool isFinished;
    } cases[] = {
        {1, false, 0.1f, 9, 1.8f, false},
        {1, true, 0.1f, 9, FLT_MAX, false},
        {10, false, 1, 0, 0, true},
        {15, true, 0.5f, 5, FLT_MAX, false},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.speed);
        SequenceTest<CSequenceUpdateNode> test;
        test.node.m_playbackSpeed = c.speed;
        test.node.m_bLoop = c.loop;
        test.Update(0); // the speed counts from the next update on
        test.Update();
        EXPECT_NEAR(test.node.GetCycle(test.Context()), c.cycle, 1e-4f);
        EXPECT_NEAR(test.node.GetMotionToCycleEnd(test.Context(), -1).x, c.wayToEnd, 1e-3f);
        if (c.loop)
            EXPECT_EQ(test.node.GetTimeRemaining(test.Context()), FLT_MAX);
        else
            EXPECT_NEAR(test.node.GetTimeRemaining(test.Context()), c.remaining, 1e-3f);
        EXPECT_EQ(test.node.IsFinished(test.Context()), c.isFinished);
    }
}

TEST(Sequence, KnowsWhatIsLeftInBothDirections) {
    for (float speed : {1.0f, -1.0f}) {
        SequenceTest<CSequenceUpdateNode> test;
        test.node.m_playbackSpeed = speed;
        test.Update(0);
        test.Update();
        EXPECT_NEAR(test.node.GetMotionToCycleEnd(test.Context(), -1).x, speed * 9, 1e-3f);
        // Asks from a given cycle, where -1 above means the present one. Played backwards, it
        // counts from where playing begins, so 0.25 leaves three quarters of the way in both
        // directions.
        EXPECT_NEAR(test.node.GetMotionToCycleEnd(test.Context(), 0.25f).x, speed * 7.5f, 1e-3f);
        EXPECT_EQ(test.node.GetCachedMovementInfo(test.Context()).m_vVelocityMS.x, speed * 5);
    }
}

TEST(JumpHelper, TheJumpEndsAtTheTarget) {
    // The animation goes 10 units and the target is 20 away, so the first tenth has to cover 2:
    // scaled, 1 * 20 / 10, or with a tenth of the missing ten units added, 1 + 1.
    struct Case {
        JumpCorrectionMethod method;
        float speed, target, firstStep;
    } cases[] = {{JumpCorrectionMethod::ScaleMotion, 1, 20, 2},
                 {JumpCorrectionMethod::AddCorrectionDelta, 1, 20, 2},
                 {JumpCorrectionMethod::ScaleMotion, -1, -20, -2}, // backwards
                 {JumpCorrectionMethod::AddCorrectionDelta, -1, -20, -2}};
    for (const Case& c : cases) {
        SequenceTest<CJumpHelperUpdateNode> test;
        CSmartPtr<CVectorAnimParameter> target(new CVectorAnimParameter);
        target->m_defaultValue = Vector(c.target, 0, 0);
        test.node.m_playbackSpeed = c.speed;
        test.node.m_hTargetParam = test.test.AddParameter(target.Get());
        test.node.m_flJumpEndCycle = 1;
        test.node.m_bTranslationAxis[0] = true;
        test.node.m_eCorrectionMethod = c.method;
        test.Update(0);
        test.Update();
        EXPECT_NEAR(test.node.GetCachedMovementInfo(test.Context()).m_deltaTransform.x, c.firstStep, 1e-3f)
            << "a tenth of the jump, which is twice as far as the animated one";
        // Set only now so that the step above was taken without it. Twice the way then takes twice
        // the two seconds.
        test.node.m_bScaleSpeed = true;
        EXPECT_NEAR(test.node.GetDuration(test.Context()), 4, 1e-3f);
    }
}

TEST(JumpHelper, AJumpToAnotherHeightIsOneBow) {
    for (float target : {40.0f, -40.0f}) {
        SCOPED_TRACE(target);
        SequenceTest<CJumpHelperUpdateNode> test(new CJump);
        CSmartPtr<CVectorAnimParameter> place(new CVectorAnimParameter);
        place->m_defaultValue = Vector(20, 0, target);
        test.node.m_hTargetParam = test.test.AddParameter(place.Get());
        test.node.m_flJumpEndCycle = 1;
        test.node.m_bTranslationAxis[0] = test.node.m_bTranslationAxis[2] = true;
        test.node.m_eCorrectionMethod = JumpCorrectionMethod::ScaleMotion;
        test.Update(0);
        CTransform character;
        float climb = FLT_MAX;
        for (int i = 0; i < 10; ++i) {
            test.Update(0.2f, character);
            const Vector way = test.node.GetCachedMovementInfo(test.Context()).m_deltaTransform.Position();
            // A rise that isn't smaller than the last would mean a second hump. For the target at
            // 40, adding 4 to each animated rise of 9, 7, 5 and so on would do: 13, 11, 9 down to
            // -5, in all 40.
            EXPECT_LT(way.z, climb) << "in update " << i;
            climb = way.z;
            character.position += way;
        }
        EXPECT_LT((character.position - Vector(20, 0, target)).Length(), 0.01f);
    }
}

TEST(JumpHelper, FastLoopsDontLeadPastTheTarget) {
    SequenceTest<CJumpHelperUpdateNode> test;
    CSmartPtr<CVectorAnimParameter> target(new CVectorAnimParameter);
    target->m_defaultValue = Vector(20, 0, 0);
    test.node.m_bLoop = true;
    // At this speed an update covers 0.85 of the cycle, or 8.5 animated units, so the loop wraps
    // round again and again. Uncorrected, the character would end hundreds of units away.
    test.node.m_playbackSpeed = 100;
    test.node.m_hTargetParam = test.test.AddParameter(target.Get());
    test.node.m_flJumpEndCycle = 1;
    test.node.m_bTranslationAxis[0] = true;
    CTransform character;
    for (int i = 0; i < 60; ++i) {
        test.Update(0.017f, character);
        character.position += test.node.GetCachedMovementInfo(test.Context()).m_deltaTransform.Position();
        ASSERT_NEAR(character.position.x, 10, 10.1f) << "in update " << i;
    }
}

// --- Subtract -------------------------------------------------------------------------------------------

TEST(Subtract, MotionIsTheDifference) {
    TestGraph test;
    CTestClip &first = AddTestNode<CTestClip>(test), &second = AddTestNode<CTestClip>(test);
    CSubtractUpdateNode& node = AddTestNode<CSubtractUpdateNode>(test);
    node.m_pChild1.m_nodeIndex = 0;
    node.m_pChild2.m_nodeIndex = 1;
    first.m_motion = {{5, 0, 0, 30}, {50, 0, 0}};
    second.m_motion = {{1, 2, 0, 10}, {10, 0, 0}};
    first.m_feet = second.m_feet = CFootMotionArray(1);
    // The strides point in different directions so that the two ways to subtract can be told
    // apart: the lengths give 5 - 3 = 2, the vectors would give a length of about 5.8.
    first.m_feet[0].m_vToStrideStartPos = {0, 5, 0};
    second.m_feet[0].m_vToStrideStartPos = {3, 0, 0};
    first.m_feet[0].m_flStrideRate = 1;
    second.m_feet[0].m_flStrideRate = 2;
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    instance->Update({}, 0, 0.1f);
    CAnimUpdateContext& context = instance->GetContext();
    EXPECT_EQ(node.GetCachedMovementInfo(context), (CRootMotion{{4, -2, 0, 20}, {40, 0, 0}}));
    CFootMotionArray feet(1);
    node.m_footMotionTiming = BinaryNodeChildOption::Child2;
    node.GetFootMotion(context, {}, feet);
    EXPECT_NEAR(feet[0].m_vToStrideStartPos.Length(), 2, 1e-4f) << "the difference of the lengths";
    EXPECT_EQ(feet[0].m_flStrideRate, 2);
    // Now the feet are those of the second child, which m_footMotionTiming still names. The array
    // is used again, so the old result has to be overwritten, not added to.
    node.m_bApplyToFootMotion = false;
    node.GetFootMotion(context, {}, feet);
    EXPECT_EQ(feet[0].m_vToStrideStartPos, Vector(3, 0, 0));
}
