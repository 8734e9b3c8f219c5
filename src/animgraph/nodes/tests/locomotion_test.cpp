// Walking, stopping and running on: blended animations keep step, and who stands still does.

#include "animgraph/nodes/add.h"
#include "animgraph/nodes/blend.h"
#include "animgraph/nodes/blend2d.h"
#include "animgraph/nodes/sequence.h"
#include "animgraph/nodes/singleframe.h"
#include "animgraph/nodes/speedscale.h"
#include "nodetest.h"

namespace {

// A walk of 10 units a second and a run of 20, each with one footstep a second.
struct WalkTest : NodeTest {
    // The members are initialised in the order of their declaration, so the walk is sequence 0 and
    // the run sequence 1. AddLoop may run this early because it uses nothing but the base class;
    // AddBlend needs the speed parameter, which is only added here.
    WalkTest() : walk(AddLoop("walk", 10)), run(AddLoop("run", 20)) {
        auto* parameter = new CFloatAnimParameter;
        // The range has to hold the speeds that the tests ask for, down to -5 and up to 40, and
        // the -1 that stands for no order to a state machine.
        parameter->m_fMinValue = -100, parameter->m_fMaxValue = 100;
        speed = AddParameter(parameter);
    }
    // The length is what the root covers along X in one cycle of one second, so it is also the
    // speed. A length of 0 gives an animation that stays in place but still has its footstep at
    // 0.8.
    CSequenceUpdateNode& AddLoop(const char* name, float length) {
        CTestSequence& sequence = AddSequence(name, 0, 1, true);
        sequence.motion = {length, 0, 0, 0};
        sequence.events = {{.m_nId = 1, .m_flCycle = 0.8f}};
        auto& node = Add<CSequenceUpdateNode>();
        // The sequence was added last, so its index is the count minus one. Another one added in
        // between would be played instead.
        node.m_hSequence = model.m_Sequences.Count() - 1;
        node.m_duration = 1;
        node.m_bLoop = true;
        return node;
    }
    // The target values are just 0, 1, 2 in the order of connection. With BlendKey_UserValue they
    // are the keys: 0.1 between two children gives the second a tenth of the weight. With speed or
    // distance as key they say nothing about the animations, which must be measured from their
    // motion.
    CBlendUpdateNode& AddBlend(BlendKeyType keys, std::initializer_list<const CAnimUpdateNodeBase*> children) {
        auto& blend = Add<CBlendUpdateNode>();
        for (const CAnimUpdateNodeBase* child : children) {
            blend.m_sortedOrder.push_back(uint8_t(blend.m_children.Count()));
            blend.m_targetValues.push_back(float(blend.m_children.Count()));
            blend.m_children.push_back(ChildOf(*child));
        }
        blend.m_blendKeyType = keys;
        blend.m_bSyncCycles = blend.m_bLoop = true;
        blend.m_paramIndex = speed;
        return blend;
    }
    struct Way {
        float length = 0;
        int footsteps = 0;
    };
    // Sets the parameter and plays on in steps of 0.05 seconds, adding up the root motion and the
    // footsteps. The character isn't reset, so a test can call this again and again to go on from
    // where it was.
    Way Go(float value, float seconds) {
        SetParameter(speed, value);
        Way way;
        // Adding a half rounds to the nearest number of steps, so 0.3 seconds are 6 of them even
        // if the product comes out slightly below.
        for (int i = 0; i < int(seconds * 20 + 0.5f); ++i) {
            // The fired events are cleared before the update and the root motion is fetched after
            // it, so that both belong to this one step and nothing is counted twice.
            Context().m_FiredEvents.clear();
            Update(0.05f);
            way.footsteps += int(Context().m_FiredEvents.size());
            GetInstance().UpdateRootMotion();
            way.length += GetInstance().GetRootMotionDelta().x;
        }
        return way;
    }
    // How far two animations are apart.
    float GetGap(const CAnimUpdateNodeBase& a, const CAnimUpdateNodeBase& b) {
        // Cycles wrap around: 0.95 and 0.05 differ by 0.9, but are only 0.1 apart. The result is
        // thus at most 0.5.
        const float gap = std::abs(a.GetCycle(Context()) - b.GetCycle(Context()));
        return std::min(gap, 1 - gap);
    }

    CSequenceUpdateNode &walk, &run;
    CAnimParamHandle speed;
};

} // namespace

TEST(Locomotion, WhoStopsStandsStillAndStaysInStep) {
    for (float between : {0.0f, -5.0f}) { // standing, or stepping back
        SCOPED_TRACE(between);
        WalkTest test;
        test.AddBlend(BlendKeyType::BlendKey_Velocity, {&test.walk, &test.run});
        // This brings the walk to about 0.4 of its cycle. Another 0.3 seconds at its own pace
        // would end at 0.7, just before the footstep at 0.8, so a footstep means that something
        // was hurried.
        test.Go(10, 0.4f);
        const WalkTest::Way way = test.Go(between, 0.3f);
        // One update of walking covers 0.5 units, so 0.6 lets no more than one pass before the
        // character stands. Stepping back may cover what 0.3 seconds of walking do, 3 units.
        EXPECT_LT(way.length, between == 0 ? 0.6f : 3.1f);
        EXPECT_EQ(way.footsteps, 0);
        // At 15 both animations play, halfway between 10 and 20. They have to be in step again,
        // whatever the stop did to either.
        test.Go(15, 1.5f);
        EXPECT_LT(test.GetGap(test.walk, test.run), 0.01f);
    }
}

TEST(Locomotion, AnimationsAreBlendedByTheirSpeedInWhateverOrderTheyWereConnected) {
    // The permutations start from the sorted order, so the loop sees all six before
    // next_permutation reports that none is left.
    int order[] = {0, 1, 2};
    do
        for (const BlendKeyType keys : {BlendKeyType::BlendKey_Velocity, BlendKeyType::BlendKey_Distance}) {
            SCOPED_TRACE(testing::Message() << order[0] << order[1] << order[2] << " by " << int(keys));
            WalkTest test;
            const CAnimUpdateNodeBase* clips[] = {&test.AddLoop("stand", 0), &test.walk, &test.run};
            test.AddBlend(keys, {clips[order[0]], clips[order[1]], clips[order[2]]});
            // The values hit the speeds themselves (0, 10, 20) and points between them, going up,
            // down and in leaps. A tenth of a second lets the blend settle, and the full second
            // after it must cover as many units as the value says: 8 at a value of 8.
            for (const float value : {0, 3, 8, 10, 16, 20, 5, 15, 0}) {
                test.Go(value, 0.1f);
                EXPECT_NEAR(test.Go(value, 1).length, value, 0.01f);
                // A gap is never above 0.5, so the limit of 1 passes for all values but 15. That
                // one follows 5, which lies between standing and walking, so the run has to come
                // back into step.
                EXPECT_LT(test.GetGap(test.walk, test.run), value == 15 ? 0.01f : 1);
            }
        }
    while (std::ranges::next_permutation(order).found);
}

TEST(Locomotion, UpdatesWithoutTimeHoldNobodyBack) {
    WalkTest test;
    auto& together = test.Add<CAddUpdateNode>();
    together.m_pChild1 = ChildOf(test.walk);
    together.m_pChild2 = ChildOf(test.run);
    together.m_timingBehavior = BinaryNodeTiming::SyncChildren;
    // An update of no length comes first, before anything has moved, and then after each step in
    // the loop. Neither may leave a debt of time that the next step pays.
    test.Update(0);
    test.Go(0, 0.1f);
    for (int i = 0; i < 40; ++i) {
        const float before = test.walk.GetCycle(test.Context());
        test.Go(0, 0.05f);
        // The remainder takes care of the wrap: from 0.97 to 0.02 the difference is -0.95, which
        // becomes 0.05.
        EXPECT_NEAR(std::remainder(test.walk.GetCycle(test.Context()) - before, 1.0f), 0.05f, 0.001f);
        test.Update(0);
        EXPECT_LT(test.GetGap(test.walk, test.run), 0.001f);
    }
}

TEST(Locomotion, RareUpdatesTakeNobodysTime) {
    WalkTest test;
    auto& blend = test.Add<CBlend2DUpdateNode>();
    blend.m_items.resize(1);
    blend.m_items[0].m_hSequence = test.walk.m_hSequence;
    blend.m_items[0].m_flDuration = 1;
    blend.m_bLoop = true;
    test.Update(0.4f);
    for (int i = 0; i < 5; ++i) {
        test.Update(0.4f);
        // The walk covers 10 units a second, so each update of 0.4 seconds must move it by 4,
        // including those that run over the end of the cycle, as from 0.8 to 1.2.
        EXPECT_NEAR(blend.GetMovementInfo(test.Context()).m_deltaTransform.x, 4, 0.01f);
    }
}

TEST(Locomotion, NothingHurriesBesideSomeoneWhoStands) {
    for (float scale : {1.0f, 0.5f}) {
        SCOPED_TRACE(scale);
        WalkTest test;
        auto& wave = test.AddLoop("wave", 0);
        auto& blend = test.AddBlend(BlendKeyType::BlendKey_Velocity, {&test.walk, &test.run});
        // At 200 units per second squared in effect, the change from 15 to 0 takes 0.075 seconds,
        // so the blend stands after about two updates.
        blend.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 200};
        auto& add = test.Add<CAddUpdateNode>();
        add.m_pChild1 = ChildOf(blend);
        add.m_pChild2 = ChildOf(wave);
        add.m_timingBehavior = BinaryNodeTiming::SyncChildren;
        auto& slow = test.Add<CSpeedScaleUpdateNode>();
        slow.m_pChildNode = ChildOf(add);
        slow.m_paramIndex = test.AddParameter(new CFloatAnimParameter);
        test.SetParameter(slow.m_paramIndex, scale);
        // Dividing by the scale gives the animations the same time of their own: at half speed,
        // 0.8 seconds pass for 0.4. Later 3 / scale seconds cover 15 * 3 = 45 units in both cases.
        test.Go(15, 0.4f / scale);
        // The walk waits short of its footstep while the wave, which stays in place, could play
        // on. Neither may drag the other through the event at 0.8.
        EXPECT_EQ(test.Go(0, 1).footsteps, 0);
        const WalkTest::Way way = test.Go(15, 3 / scale);
        EXPECT_NEAR(way.length, 45, 2) << "it walks on";
        // Walk, run and wave have one event per cycle each. Three seconds of their own time make
        // nine if all of them fire, and one more is allowed for where the cycle began.
        EXPECT_LE(way.footsteps, 10);
        EXPECT_LT(test.GetGap(test.walk, test.run), 0.01f);
        EXPECT_LT(test.GetGap(test.walk, wave), 0.06f);
    }
}

TEST(Locomotion, AGestureThatIsOverHoldsNobodyBack) {
    WalkTest test;
    auto& gesture = test.AddLoop("wave", 0);
    gesture.m_bLoop = false;
    auto& add = test.Add<CAddUpdateNode>();
    add.m_pChild1 = ChildOf(test.walk);
    add.m_pChild2 = ChildOf(gesture);
    add.m_timingBehavior = BinaryNodeTiming::SyncChildren;
    add.m_flTimingBlend = 0.5f;
    // Two seconds are twice the length of the gesture, which doesn't loop, so it has been at its
    // end for a while. Although it has half a say in the timing, the walk must now go on by 0.05
    // of a cycle per update.
    test.Go(0, 2);
    for (int i = 0; i < 40; ++i) {
        const float before = test.walk.GetCycle(test.Context());
        test.Go(0, 0.05f);
        EXPECT_NEAR(std::remainder(test.walk.GetCycle(test.Context()) - before, 1.0f), 0.05f, 0.001f);
    }
}

// Of two animations that are kept together, another parent plays one.
TEST(Locomotion, TheOtherAnimationKeepsStepWithOneThatHasMoved) {
    WalkTest test;
    auto& together = test.Add<CAddUpdateNode>();
    together.m_pChild1 = ChildOf(test.walk);
    together.m_pChild2 = ChildOf(test.run);
    together.m_timingBehavior = BinaryNodeTiming::SyncChildren;
    auto& both = test.Add<CAddUpdateNode>();
    both.m_pChild1 = ChildOf(test.walk);
    both.m_pChild2 = ChildOf(together);
    // The walk is reached twice in an update, directly and through the synchronised pair. The run
    // has to follow where the walk really is, not where it would be after one step of its own.
    for (int i = 0; i < 40; ++i) {
        test.Go(0, 0.05f);
        EXPECT_LT(test.GetGap(test.walk, test.run), 0.001f) << "after " << i << " updates";
    }
}

TEST(Locomotion, AStillPoseDoesntHurryTheWalk) {
    for (float weight : {0.5f, 0.1f, 0.02f}) { // of the walk
        SCOPED_TRACE(weight);
        WalkTest test;
        auto& pose = test.Add<CSingleFrameUpdateNode>();
        test.AddBlend(BlendKeyType::BlendKey_UserValue, {&pose, &test.walk});
        // A short start moves the cycle off 0, so the three seconds counted next hold exactly the
        // footsteps at 0.8, 1.8 and 2.8 and don't begin or end near one.
        test.Go(weight, 0.1f);
        const WalkTest::Way way = test.Go(weight, 3);
        EXPECT_EQ(way.footsteps, 3);
        // The pose adds no motion, so the way shrinks with the weight of the walk: 30 * 0.02 is
        // 0.6 units. The number of footsteps must not shrink or grow with it.
        EXPECT_NEAR(way.length, 30 * weight, 0.1f);

        WalkTest onPlane;
        auto& still = onPlane.Add<CSingleFrameUpdateNode>();
        auto& blend = onPlane.Add<CBlend2DUpdateNode>();
        blend.m_items.resize(2);
        blend.m_items[0].m_pChild = ChildOf(still);
        blend.m_items[1].m_pChild = ChildOf(onPlane.walk);
        blend.m_items[1].m_vPos = {1, 0};
        // These items play child nodes instead of sequences, and this list says which items do.
        // The items lie at x = 0 and x = 1, so the parameter is the weight of the walk here as
        // well.
        blend.m_nodeItemIndices = {0, 1};
        blend.m_paramX = onPlane.speed;
        blend.m_bLoop = true;
        onPlane.Go(weight, 0.1f);
        EXPECT_EQ(onPlane.Go(weight, 3).footsteps, 3);
    }
    WalkTest test;
    auto& pose = test.Add<CSingleFrameUpdateNode>();
    auto& add = test.Add<CAddUpdateNode>();
    add.m_pChild1 = ChildOf(test.walk);
    add.m_pChild2 = ChildOf(pose);
    add.m_timingBehavior = BinaryNodeTiming::SyncChildren;
    test.Go(0, 0.1f);
    EXPECT_EQ(test.Go(0, 3).footsteps, 3);
}

TEST(Locomotion, ABlendThatStandsStillMovesNoChild) {
    WalkTest test;
    auto& blend = test.Add<CBlend2DUpdateNode>();
    blend.m_items.resize(1);
    blend.m_items[0].m_pChild = ChildOf(test.walk);
    blend.m_nodeItemIndices = {0};
    blend.m_bLoop = true;
    blend.m_playbackSpeed = 0;
    const WalkTest::Way way = test.Go(0, 1);
    // A second of walking would cover 10 units and pass a footstep. With a playback speed of 0, at
    // most about one update's 0.5 units may show.
    EXPECT_LT(way.length, 0.6f);
    EXPECT_EQ(way.footsteps, 0);
}

// Three states in which the character walks, and a way from each to every one.
TEST(Locomotion, TransitionsBetweenEquallyFastStatesDontSlowItDown) {
    for (bool resets : {false, true}) {
        SCOPED_TRACE(resets);
        WalkTest test;
        auto& node =
            test.AddStateMachine({&test.walk, &test.AddLoop("walk", 10), &test.AddLoop("walk", 10)}, "to", 0.3f);
        for (CStateNodeTransitionData& transition : node.m_transitionData) transition.m_bReset = resets;
        // The expression of the state machine reads its parameter by name, so the speed parameter,
        // the first that was added, takes the name "to".
        test.graph->m_pParamListUpdater->m_parameters[0]->m_name = "to";
        CUniformRandomStreamImpl random;
        random.SetSeed(1);
        test.Go(-1, 0.1f);
        for (int i = 0; i < 1000; ++i) {
            // Four of the seven numbers, -4 to -1, become -1 and ask for no state; 0 to 2 name
            // one. An order comes in about three of seven updates, while a transition lasts six,
            // so most are broken off by another one.
            const int to = random.RandomInt(-4, 2);
            // All three states walk at 10 units a second, so whatever mixture of them plays, 0.05
            // seconds have to give 0.5.
            EXPECT_NEAR(test.Go(float(std::max(to, -1)), 0.05f).length, 0.5f, 0.01f) << "after " << i << " updates";
        }
    }
}

// Who sets out from idle reaches the speed at which the walk plays: on his own, in slow motion, and beside an animation
// that he has to come into step with.
TEST(Locomotion, NobodySetsOutBackwardsOrLeaps) {
    for (float speed : {0.5f, 1.0f, 2.0f})
        for (const char* above : {"", "slow motion", "step"}) {
            SCOPED_TRACE(std::string(above) + std::to_string(speed));
            WalkTest test;
            // The empty string ends at its first character, and the && keeps the second one from
            // being read. Of the other two, the second letter tells them apart.
            const bool isSlow = above[0] == 's' && above[1] == 'l', isInStep = above[0] == 's' && !isSlow;
            if (!isSlow) test.walk.m_playbackSpeed = speed;
            auto& idle = test.AddLoop("idle", 0);
            auto& machine = test.AddStateMachine({&idle, &test.walk}, "to", 0.5f);
            machine.m_transitionData[1].m_bReset = true;
            test.graph->m_pParamListUpdater->m_parameters[0]->m_name = "to";
            if (isSlow) {
                auto& scale = test.Add<CSpeedScaleUpdateNode>();
                scale.m_pChildNode = ChildOf(machine);
                scale.m_paramIndex = test.AddParameter(new CFloatAnimParameter);
                // The scale was added second, after the speed parameter, hence index 1. Its range
                // must include 2, the largest speed that is tried.
                static_cast<CFloatAnimParameter&>(*test.graph->m_pParamListUpdater->m_parameters[1]).m_fMaxValue = 2;
                test.SetParameter(scale.m_paramIndex, speed);
            } else if (isInStep) {
                auto& add = test.Add<CAddUpdateNode>();
                add.m_pChild1 = ChildOf(machine);
                add.m_pChild2 = ChildOf(test.AddLoop("wave", 0));
                add.m_timingBehavior = BinaryNodeTiming::SyncChildren;
            }
            test.Go(-1, 0.4f);
            float fastest = 0;
            for (int i = 0; i < 60; ++i) {
                // The order is given for one update only. After that, -1 leaves the character to
                // finish the transition of half a second, or ten updates, and to walk on.
                const float way = test.Go(i == 0 ? 1 : -1, 0.05f).length;
                EXPECT_GE(way, -0.001f) << "after " << i << " updates";
                fastest = std::max(fastest, way);
            }
            // At speed 1 the walk makes 0.5 units per update, and nothing may exceed that by more
            // than a hundredth. When it has to catch up with the wave, it may go about twice as
            // fast.
            EXPECT_LT(fastest, 0.5f * speed * (isInStep ? 2.1f : 1.01f));
        }
}

TEST(Locomotion, LargeAndSmallCharactersGoAsFastAsTheyAreAsked) {
    for (const float size : {0.5f, 2.0f})
        for (const BlendKeyType keys : {BlendKeyType::BlendKey_Velocity, BlendKeyType::BlendKey_Distance}) {
            WalkTest test;
            test.place.scale = size;
            test.AddBlend(keys, {&test.walk, &test.run});
            // The animations move 10 to 20 units before scaling, so these are the speeds a
            // character of this size can reach: 5 to 10 for the small one, 20 to 40 for the large
            // one.
            for (const float speed : {10 * size, 15 * size, 20 * size}) {
                test.Go(speed, 0.1f);
                // The root motion comes out in units of the model and is scaled back here. Asked
                // for 30 at size 2, the blend has to choose 15, which makes 15 * 2 = 30 in the
                // world.
                EXPECT_NEAR(test.Go(speed, 1).length * size, speed, 0.01f) << size << " by " << int(keys);
            }
        }
}
