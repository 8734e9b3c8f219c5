/*
 * Tests the nodes that blend or choose between animations. Most tests build a small graph in a
 * NodeTest, set parameters, update in steps and read the height of the resulting pose. Clips get
 * heights such as 0 and 100, so the height shows how much each one counts: 50 is half of both. An
 * update without an argument takes 0.1 seconds, which many expected numbers rest on.
 */
#include "animgraph/nodes/blend.h"
#include "animgraph/nodes/blend2d.h"
#include "animgraph/nodes/choice.h"
#include "animgraph/nodes/directionalblend.h"
#include "animgraph/nodes/selector.h"
#include "animgraph/nodes/sequence.h"
#include "animgraph/nodes/speedscale.h"
#include "animgraph/poses/sampling.h"
#include "nodetest.h"
#include "standin/savedgame.h"

using testing::ElementsAre;
using testing::Pointwise;

// --- Selector -------------------------------------------------------------------------------------------

TEST(SelectorNode, BlendsFromChildToChild) {
    NodeTest test;
    auto &low = test.AddClip(0), &high = test.AddClip(100);
    auto& selector = test.Add<CSelectorUpdateNode>();
    selector.m_children = {ChildOf(low), ChildOf(high)};
    selector.m_hParameter = test.AddParameter(new CBoolAnimParameter);
    selector.m_flBlendTime.m_constValue = 0.4f;
    // The two flags work together: the new child is reset, and to the cycle of the old one, which
    // is why 0.7 is expected below.
    selector.m_bResetOnChange = selector.m_bSyncCyclesOnChange = true;
    const int tags[] = {test.AddTag(), test.AddTag()};
    selector.m_tags = {int8_t(tags[0]), int8_t(tags[1])};
    selector.m_eTagBehavior = SelectorTagBehavior_t::SelectorTagBehavior_OffBeforeFinished;
    low.cycle = 0.7f;

    test.Update();
    EXPECT_FLOAT_EQ(test.GetHeight(), 0);
    EXPECT_TRUE(test.IsTagActive(tags[0]));
    test.SetParameter(selector.m_hParameter, true);
    test.Update();
    EXPECT_THAT(high.resets, ElementsAre(0.7f)) << "where the other child is";
    // The update that makes the change starts the blend at 0, so this one brings it to 0.2 of 0.4
    // seconds.
    test.Update(0.2f);
    EXPECT_NEAR(test.GetHeight(), 50, 0.01f) << "half of the blend time";
    EXPECT_TRUE(low.isWaning);
    EXPECT_FALSE(high.isWaning);
    // Exactly the blend time. A blend out of this child would have to begin now, so its tag goes
    // off although the child still plays.
    high.remaining = 0.4f;
    test.Update(0.2f);
    EXPECT_NEAR(test.GetHeight(), 100, 0.01f);
    EXPECT_FALSE(test.IsTagActive(tags[1])) << "the child ends before a blend would";

    selector.Reset(test.Context(), 0.5f);
    EXPECT_EQ(high.resets.size(), 1u) << "it was updated already";
}

// --- Blend ----------------------------------------------------------------------------------------------

TEST(BlendNode, BlendsTheChildrenAroundItsValue) {
    struct Case {
        float value, height;
    } cases[] = {{-5, 0}, {0.25f, 25}, {1, 100}, {1.5f, 150}, {9, 1000}}; // of equal keys the first counts
    NodeTest test;
    auto &a = test.AddClip(0), &b = test.AddClip(100), &c = test.AddClip(200), &d = test.AddClip(1000);
    auto& blend = test.Add<CBlendUpdateNode>();
    blend.m_children = {ChildOf(a), ChildOf(d), ChildOf(b), ChildOf(c)};
    // The children are out of order on purpose. Their keys are 0, 2, 1 and 1, and this lists their
    // indices by rising key. A value of 0.25 lies between the keys 0 and 1, so the height is a
    // quarter of 100.
    blend.m_sortedOrder = {0, 2, 3, 1};
    blend.m_targetValues = {0, 2, 1, 1};
    auto* parameter = new CFloatAnimParameter;
    // The range reaches beyond the keys, so that -5 and 9 test what happens outside them: the
    // child at that end plays alone.
    parameter->m_fMinValue = -10, parameter->m_fMaxValue = 10;
    blend.m_paramIndex = test.AddParameter(parameter);
    for (const Case& each : cases) {
        SCOPED_TRACE(each.value);
        test.SetParameter(blend.m_paramIndex, each.value);
        test.Update();
        EXPECT_NEAR(test.GetHeight(), each.height, 0.01f);
    }
}

TEST(BlendNode, PlaysChildrenAtTheSpeedThatIsWanted) {
    NodeTest test;
    auto &walk = test.AddClip(0), &run = test.AddClip(100);
    // Walk covers 10 units in 1 second and run 20 in half a second, so their speeds are 10 and 40.
    // The motions are at right angles, so that averaging vectors would give about 11.2 where
    // averaging lengths gives 15.
    walk.motion = {10, 0, 0, 0}, walk.duration = 1;
    run.motion = {0, 20, 0, 0}, run.duration = 0.5f;
    auto& blend = test.Add<CBlendUpdateNode>();
    blend.m_children = {ChildOf(walk), ChildOf(run)};
    blend.m_sortedOrder = {0, 1};
    blend.m_blendKeyType = BlendKeyType::BlendKey_Velocity;
    blend.m_bSyncCycles = blend.m_bLoop = true;
    auto* parameter = new CFloatAnimParameter;
    parameter->m_fMaxValue = 100;
    blend.m_paramIndex = test.AddParameter(parameter);
    test.SetParameter(blend.m_paramIndex, 25.0f); // half way from 10 to 40 units a second
    test.Update();
    // Half of each makes 15 units a cycle, and at 25 units a second that takes 0.6 seconds. The
    // average of the two durations would be 0.75 and too slow. Each rate is the clip's own
    // duration over the common 0.6.
    EXPECT_NEAR(blend.GetDuration(test.Context()), 15 / 25.0f, 1e-5f);
    EXPECT_NEAR(walk.rate, 1 / 0.6f, 1e-4f);
    EXPECT_NEAR(run.rate, 0.5f / 0.6f, 1e-4f);
    EXPECT_NEAR(blend.GetFullCycleMotion(test.Context()).Position().Length(), 15, 1e-4f) << "also round a corner";
    const float cycle = blend.GetCycle(test.Context());
    test.Update(0.06f);
    EXPECT_NEAR(blend.GetCycle(test.Context()), cycle + 0.1f, 1e-4f);
    // Run alone now takes 0.5 seconds a cycle, so 0.06 seconds would be 0.12 of it. The expected
    // step is 0.1, that of the 0.6 seconds that held until now.
    test.SetParameter(blend.m_paramIndex, 40.0f);
    test.Update(0.06f);
    test.Update(0);
    EXPECT_NEAR(blend.GetCycle(test.Context()), cycle + 0.2f, 1e-3f) << "another duration makes no jump";
}

// The new clip takes 25 times as long as the others, or a small part of their time.
TEST(BlendNode, KeepsClipsInStepButNoTransitions) {
    // Runs the same change through a selector and through a state machine, as both have
    // transitions that a blend above them could speed up or slow down by mistake.
    for (bool hasStates : {false, true})
        for (float duration : {0.04f, 25.0f}) {
            SCOPED_TRACE(duration);
            NodeTest test;
            auto &before = test.AddClip(0), &after = test.AddClip(100), &other = test.AddClip(0);
            after.duration = duration;
            before.motion = {10, 0, 0, 0}; // so fast, the character comes to rest in the transition
            const CAnimParamHandle choice = test.AddParameter(new CBoolAnimParameter);
            // The condition of the state machine finds the parameter by this name. It is the first
            // one of the graph.
            test.graph->m_pParamListUpdater->m_parameters[0]->m_name = "changes";
            const CAnimUpdateNodeBase* changing = nullptr;
            if (hasStates) {
                changing = &test.AddStateMachine({&before, &after}, "changes ? 1 : -1", 0.5f);
            } else {
                auto& selector = test.Add<CSelectorUpdateNode>();
                selector.m_children = {ChildOf(before), ChildOf(after)};
                selector.m_flBlendTime.m_constValue = 0.5f;
                selector.m_hParameter = choice;
                changing = &selector;
            }
            auto& blend = test.Add<CBlendUpdateNode>();
            blend.m_children = {ChildOf(*changing), ChildOf(other)};
            blend.m_sortedOrder = {0, 1};
            blend.m_targetValues = {-1, 1}; // half of each
            blend.m_bSyncCycles = blend.m_bLoop = true;
            test.Update();
            test.SetParameter(choice, true);
            test.Update(0.05f); // it is chosen now
            // The condition is true only for one update, so the transition has to go on without
            // it.
            if (hasStates) test.SetParameter(choice, false);
            for (int i = 1; i <= 10; ++i) {
                test.Update(0.05f);
                // The other child stays at 0 and counts half, so a finished transition gives 50
                // and not 100. Ten steps of 0.05 seconds make up the blend time of 0.5, whatever
                // the new clip's duration.
                EXPECT_NEAR(test.GetHeight(), 50 * CBlendCurve().GetWeight(float(i) / 10), 0.1f) << "step " << i;
                if (!hasStates) continue;
                // A speed that falls evenly to zero covers half of what it would at full speed.
                // With 0.3 seconds left, that is the present speed times 0.15.
                const float speed = changing->GetMovementInfo(test.Context()).m_vVelocityMS.x, left = 0.5f - 0.05f * i;
                EXPECT_NEAR(changing->GetMotionToCycleEnd(test.Context(), 1).x, speed * left / 2, 0.01f);
            }
        }
}

// So a state that is almost finished is left when as much time is left as the transition takes.
TEST(BlendNode, TransitionsBeginInTimeForTheEndOfAClipThatIsKeptInStep) {
    for (const float remaining : {0.7f, 0.9f}) {
        NodeTest test;
        auto &clip = test.AddClip(0), &next = test.AddClip(100), &other = test.AddClip(0);
        // In step with the other clip, this one plays 4 / 2.5 = 1.6 times as fast. Its last 0.7
        // seconds then take 0.44, less than the 0.5 of the condition, while 0.9 take 0.56. The
        // limit is 0.5 * 1.6 = 0.8, which the check at the end uses.
        clip.duration = 4; // with the other one, it takes 2.5
        clip.remaining = remaining;
        auto& states = test.AddStateMachine({&clip, &next}, "GetTimeTillFinished() <= 0.5 ? 1 : -1", 0.5f);
        auto& blend = test.Add<CBlendUpdateNode>();
        blend.m_children = {ChildOf(states), ChildOf(other)};
        blend.m_sortedOrder = {0, 1};
        blend.m_targetValues = {-1, 1}; // half of each
        blend.m_bSyncCycles = blend.m_bLoop = true;
        test.Update();
        test.Update();
        EXPECT_EQ(states.m_stateMachine.GetCurrentStateIndex(test.Context()), remaining < 0.8f) << remaining;
    }
}

// --- Blend2D --------------------------------------------------------------------------------------------

TEST(Blend2DNode, WeighsItemsByTheirPlace) {
    // The first weights aren't barycentric, which would be 0.5, 0.25 and 0.25. They fit gradient
    // bands: each item gets the least of what it has left towards any other item, here 0.75, 0.25
    // and 0.25, and dividing by the sum of 1.25 gives 0.6, 0.2 and 0.2. The last case has a mode
    // that doesn't exist and finds nothing.
    struct Case {
        Blend2DMode mode;
        std::vector<Vector2D> items;
        Vector2D point;
        std::vector<int> active;
        std::vector<float> weights;
    } cases[] = {
        {Blend2DMode::Blend2DMode_General, {{0, 0}, {1, 0}, {0, 1}}, {0.25f, 0.25f}, {0, 1, 2}, {0.6f, 0.2f, 0.2f}},
        {Blend2DMode::Blend2DMode_General, {{0, 0}, {1, 0}, {0, 1}}, {1, 0}, {1}, {1}},
        {Blend2DMode::Blend2DMode_General, {{2, 2}, {2, 2}}, {0, 0}, {0, 1}, {0.5f, 0.5f}}, // in the same place
        {Blend2DMode::Blend2DMode_Directional, {{1, 0}, {0, 1}}, {1, 0}, {0}, {1}},
        {Blend2DMode::Blend2DMode_Directional, {{10, 0}, {20, 0}}, {15, 0}, {0, 1}, {0.5f, 0.5f}},
        {Blend2DMode::Blend2DMode_Directional, {{0, 0}, {10, 0}, {0, 10}}, {1, 0}, {0, 1}, {0.9f, 0.1f}}, // stopping
        {Blend2DMode::Blend2DMode_Directional, {{0, 0}, {10, 0}, {0, 10}}, {0, 0}, {0}, {1}},
        {Blend2DMode(7), {{0, 0}, {1, 0}}, {0, 0}, {}, {}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        // Needs no graph, since FindItems is given the point and works on the mode and the items
        // alone.
        CBlend2DUpdateNode node;
        node.m_eBlendMode = c.mode;
        for (const Vector2D& place : c.items) node.m_items.emplace_back().m_vPos = place;
        const ActiveBlendItems_t found = node.FindItems(c.point);
        EXPECT_THAT(std::vector(found.Items().begin(), found.Items().end()), testing::ElementsAreArray(c.active));
        // Only the first m_nCount weights are compared; the array may have room for more.
        EXPECT_THAT(std::vector(found.m_Weights, found.m_Weights + found.m_nCount),
                    Pointwise(testing::FloatNear(1e-5f), c.weights));
    }
}

TEST(Blend2DNode, PlaysAnimationsAndChildrenInOneCycle) {
    NodeTest test;
    CTestSequence& sequence = test.AddSequence("walk", 0);
    sequence.events.push_back({.m_nId = 5, .m_flCycle = 0.15f});
    auto& clip = test.AddClip(100);
    // Halfway between durations of 1 and 3 the common cycle takes 2 seconds, so the clip has to
    // play at 3 / 2 = 1.5.
    clip.duration = 3;
    auto& node = test.Add<CBlend2DUpdateNode>();
    node.m_items.resize(2);
    node.m_items[0].m_hSequence = 0;
    node.m_items[0].m_flDuration = 1;
    node.m_items[1].m_pChild = ChildOf(clip);
    node.m_items[1].m_vPos = {1, 0};
    // Lists the items that have a child node. Child 0 is therefore item 1, which the check of
    // IsChildActive relies on.
    node.m_nodeItemIndices = {1};
    node.m_bLoop = true;
    node.m_paramX = test.AddParameter(new CFloatAnimParameter);
    test.SetParameter(node.m_paramX, 0.5f);
    test.Update();
    EXPECT_FLOAT_EQ(node.GetDuration(test.Context()), 2);
    EXPECT_FLOAT_EQ(clip.rate, 1.5f);
    EXPECT_TRUE(node.IsChildActive(test.Context(), 0));
    test.Update(0.2f);
    test.Update(0.1f);
    const float cycle = node.GetCycle(test.Context());
    EXPECT_NEAR(cycle, 0.25f, 0.051f);
    // The height of a test sequence rises with its cycle, so half of it is added to half of the
    // clip's 100. This shows that the sequence is sampled at the cycle that the node reports.
    EXPECT_NEAR(test.GetHeight(), (100 + cycle) / 2, 0.01f);
    ASSERT_EQ(test.Context().m_FiredEvents.size(), 1u);
    EXPECT_EQ(test.Context().m_FiredEvents[0].id, 5u);

    // The clip was added first and is node 0, so the blend is node 1. The cast holds only as long
    // as that order does.
    auto* tool = static_cast<CBlend2DAnimNodeInstance*>(test.GetInstance().GetNodeInstance(1));
    tool->SetManualControl(true);
    tool->SetTargetBlendValue({1, 0});
    tool->SetPlaybackRate(0);
    // Numbers that aren't finite have to be ignored: the target stays at (1, 0), which gives the
    // height of 100 below, and the speed stays 0, which holds the cycle.
    for (float none : {NAN, INFINITY}) {
        tool->SetTargetBlendValue({none, 0});
        tool->SetPlaybackRate(none);
        tool->SetCycle(none);
    }
    test.Update();
    test.Update();
    EXPECT_NEAR(test.GetHeight(), 100, 0.01f);
    EXPECT_NEAR(node.GetCycle(test.Context()), cycle, 0.1f);
}

TEST(Blend2DNode, WritesDownWhatItsPoseIsMadeOf) {
    NodeTest test;
    auto& node = test.Add<CBlend2DUpdateNode>();
    for (int i = 0; i < 2; ++i) {
        test.AddSequence("clip", 0);
        BlendItem_t& item = node.m_items.emplace_back();
        item.m_hSequence = i;
        item.m_flDuration = 1;
        item.m_vPos = {float(i), 0};
    }
    node.m_paramX = test.AddParameter(new CFloatAnimParameter);
    test.SetParameter(node.m_paramX, 0.5f);
    test.Update(0.1f);
    test.Update(0.1f);
    std::vector<std::string> steps;
    for (const CPoseRecipe::Step& step : test.Context().GetPoseRecipe().GetSteps()) {
        const Reflection::CTypeInfo& type = step.operation->GetTypeInfo();
        EXPECT_TRUE(type.IsA(Reflection::TypeID("CPoseOperation")));
        steps.push_back(type.GetName());
        // Operations are told apart by their fields. The cast below is right only while fetching
        // operations are the only ones here with a field of this name.
        if (!type.FindField("cycle")) continue;
        EXPECT_FLOAT_EQ(static_cast<const CFetchCyclePoseOperation*>(step.operation)->m_flCycle,
                        node.GetCycle(test.Context()));
    }
    // Both animations count half, so each is fetched once before the one blend that uses them.
    EXPECT_THAT(steps, ElementsAre("CFetchCyclePoseOperation", "CFetchCyclePoseOperation", "CBlendPoseOperation"));
}

TEST(Blend2DNode, PlaysBackwardsFromItsFirstUpdateOn) {
    for (float speed : {1.0f, -1.0f}) {
        NodeTest test;
        // 10 units in a cycle of 1 second make 1 unit in each update of 0.1 seconds, and the first
        // update has to move as well.
        test.AddSequence("walk", 0).motion = {10, 0, 0, 0};
        auto& node = test.Add<CBlend2DUpdateNode>();
        node.m_items.resize(1);
        node.m_items[0].m_hSequence = 0;
        node.m_items[0].m_flDuration = 1;
        node.m_bLoop = true;
        node.m_playbackSpeed = speed;
        for (int i = 0; i < 2; ++i) {
            test.Update();
            EXPECT_NEAR(node.GetMovementInfo(test.Context()).m_deltaTransform.x, speed, 1e-4f);
        }
        // -1 stands for the current cycle. Two updates have played a fifth of the animation, so 8
        // of its 10 units are left in either direction.
        EXPECT_NEAR(node.GetMotionToCycleEnd(test.Context(), -1).x, speed * 8, 1e-4f);
        // A cycle that is given counts as the part already played, also backwards: three quarters
        // are left, so 7.5 units and not 2.5.
        EXPECT_NEAR(node.GetMotionToCycleEnd(test.Context(), 0.25f).x, speed * 7.5f, 1e-4f);
    }
}

// Walk, stand in a still pose, walk on.
TEST(Blend2DNode, MovesByOneStepAfterAPoseWithoutADuration) {
    NodeTest test;
    // At 100 units a second, an update of 0.1 seconds moves by 10, which is the limit below.
    test.AddSequence("walk", 0).motion = {100, 0, 0, 0};
    auto& still = test.AddClip(0);
    still.duration = 0;
    auto& node = test.Add<CBlend2DUpdateNode>();
    node.m_items.resize(2);
    node.m_items[0].m_pChild = ChildOf(still);
    node.m_nodeItemIndices = {0};
    node.m_items[1].m_hSequence = 0;
    node.m_items[1].m_flDuration = 1;
    node.m_items[1].m_vPos = {1, 0};
    node.m_bLoop = true;
    node.m_paramX = test.AddParameter(new CFloatAnimParameter);
    // Goes from walking to the still pose and back, with stays of different lengths. A node that
    // made up for the time spent in the pose would move by more than one step.
    for (const float speed : {1, 1, 1, 0, 0, 1, 1, 0, 1}) {
        test.SetParameter(node.m_paramX, speed);
        test.Update(0.1f);
        test.GetInstance().UpdateRootMotion();
        EXPECT_LT(std::abs(test.GetInstance().GetRootMotionDelta().x), 10.01f);
    }
}

TEST(Blend2DNode, FiresTheEventsOfAPoseWithoutADurationOnce) {
    NodeTest test;
    test.AddSequence("still", 0).events.push_back({.m_nId = 5, .m_flCycle = 0.5f});
    auto& node = test.Add<CBlend2DUpdateNode>();
    node.m_items.resize(1);
    // No duration is set, so time can't carry the cycle past 0.5. The event has to come all the
    // same, and further updates mustn't repeat it.
    node.m_items[0].m_hSequence = 0;
    for (int i = 0; i < 4; ++i) test.Update();
    ASSERT_EQ(test.Context().m_FiredEvents.size(), 1u);
    EXPECT_EQ(test.Context().m_FiredEvents[0].id, 5u);
}

TEST(Blend2DNode, StartsItsChildrenAlsoInALoadedGame) {
    NodeTest test;
    auto &first = test.AddClip(0), &child = test.AddClip(0);
    // Differs from 0, so that the reset of the inner child shows where its cycle came from: from
    // the first clip, through the selector and the blend.
    first.cycle = 0.5f;
    auto& blend = test.Add<CBlend2DUpdateNode>();
    blend.m_items.resize(1);
    blend.m_items[0].m_pChild = ChildOf(child);
    blend.m_nodeItemIndices = {0};
    auto& selector = test.Add<CSelectorUpdateNode>();
    selector.m_children = {ChildOf(first), ChildOf(blend)};
    selector.m_hParameter = test.AddParameter(new CBoolAnimParameter);
    selector.m_bResetOnChange = selector.m_bSyncCyclesOnChange = true;
    test.Update();
    // Saves and loads before the blend has ever played. What it remembers about its children must
    // not make it skip the reset when its turn comes.
    test.GetInstance().RestoreInstanceData(test.GetInstance().SaveInstanceData());
    test.SetParameter(selector.m_hParameter, true);
    test.Update();
    EXPECT_THAT(child.resets, ElementsAre(0.5f));
}

// --- Directions -----------------------------------------------------------------------------------------

TEST(DirectionalBlendNode, FindsTheAnimationsAroundAHeading) {
    struct Case {
        float heading;
        int slots[2];
        // The weight of the second slot; the first one gets the rest.
        float second;
    } cases[] = {{-180, {0, 1}, 0}, {0, {3, 4}, 1}, {22.5f, {4, 5}, 0.5f}, {135, {6, 7}, 1}, {157.5f, {7, 0}, 0.5f}};
    // The slots are 45 degrees apart and begin at -180. A heading of 22.5 is (22.5 + 180) / 45 =
    // 4.5 slots on, halfway between 4 and 5, and 157.5 is 7.5, which wraps round to slot 0.
    // Headings that hit a slot exactly, such as 0, make it the second of the pair with all the
    // weight; only -180 makes it the first.
    for (const Case& c : cases) {
        SCOPED_TRACE(c.heading);
        const HeadingPair_t pair = GetHeadingPair(c.heading);
        EXPECT_THAT(pair.m_Slots, testing::ElementsAreArray(c.slots));
        EXPECT_FLOAT_EQ(pair.m_Weights[1], c.second);
        EXPECT_FLOAT_EQ(pair.m_Weights[0], 1 - c.second);
    }
}

TEST(DirectionalBlendNode, TurnsTheShorterWayAndPlaysInBothDirections) {
    NodeTest test;
    // Heights of 0 to 700 show which slot plays, as a cycle adds far less than 100.
    for (int i = 0; i < 8; ++i) test.AddSequence("turn", float(i) * 100).motion = {8, 0, 0, 0};
    auto& node = test.Add<CDirectionalBlendUpdateNode>();
    for (int i = 0; i < 8; ++i) node.m_hSequences[i] = i;
    node.m_duration = 2;
    node.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 100};
    auto* parameter = new CFloatAnimParameter;
    parameter->m_fMinValue = -360, parameter->m_fMaxValue = 360;
    node.m_paramIndex = test.AddParameter(parameter);
    test.SetParameter(node.m_paramIndex, 170.0f);
    // Starts the damping at 170, so the next value is a turn to follow and not a place to begin.
    node.Reset(test.Context(), 0);
    test.SetParameter(node.m_paramIndex, -170.0f);
    test.Update(0.1f); // 10 degrees on, to 180
    // At 180 degrees slot 0 plays alone, and its height is just the cycle. The long way round, by
    // 0, would show some of the higher slots.
    EXPECT_NEAR(test.GetHeight(), node.GetCycle(test.Context()), 0.01f);
    EXPECT_NEAR(node.GetCycle(test.Context()), 0.05f, 1e-4f);
    test.SetParameter(node.m_paramIndex, 200.0f); // the same as -160
    EXPECT_NEAR(node.GetFullCycleMotion(test.Context()).x, 8, 1e-4f);

    node.m_playbackSpeed = -1;
    const float cycle = node.GetCycle(test.Context());
    test.Update();
    test.Update(0.2f);
    EXPECT_NEAR(node.GetCycle(test.Context()), cycle - 0.05f + 0.1f, 1e-3f) << "from where it was";
}

// In a state that isn't reset, for example.
// As with a game that slows down time by a tenth in each update.
TEST(DirectionalBlendNode, GoesOnAfterItsSpeedHasFadedAway) {
    NodeTest test;
    auto& blend = test.Add<CDirectionalBlendUpdateNode>();
    for (int i = 0; i < 8; ++i) {
        test.AddSequence("walk", 0, 1, true);
        blend.m_hSequences[i] = i;
    }
    blend.m_duration = 1;
    blend.m_bLoop = true;
    auto& slow = test.Add<CSpeedScaleUpdateNode>();
    slow.m_pChildNode = ChildOf(blend);
    slow.m_paramIndex = test.AddParameter(new CFloatAnimParameter);
    float speed = 1, stopped = 0;
    for (int i = 0; i < 1200; ++i) {
        // Tiny speeds matter here: after about 830 updates the value is below the smallest normal
        // float, and dividing by it can overflow.
        test.SetParameter(slow.m_paramIndex, speed *= 0.9f);
        test.Update(0.01f);
        // The speed is about 1e-14 by now, so the height must stay the same from here on, through
        // all the updates that follow.
        if (i == 300) stopped = test.GetHeight();
    }
    EXPECT_NEAR(test.GetHeight(), stopped, 0.01f);
    test.SetParameter(slow.m_paramIndex, 1.0f);
    // Eleven steps of 0.01 are 0.11 of a cycle. The tolerance allows for the first of them to be
    // lost when the speed comes back, but not for a standstill or a jump.
    for (int i = 0; i < 11; ++i) test.Update(0.01f);
    EXPECT_NEAR(test.GetHeight(), stopped + 0.1f, 0.011f);
}

TEST(DirectionalBlendNode, MovesByOneStepWhenItPlaysAgain) {
    NodeTest test;
    auto &node = test.Add<CDirectionalBlendUpdateNode>(), &other = test.Add<CDirectionalBlendUpdateNode>();
    for (int i = 0; i < 8; ++i) {
        // At 100 units a second each update moves by 10, whichever of the two nodes plays.
        test.AddSequence("walk", 0).motion = {100, 0, 0, 0};
        node.m_hSequences[i] = other.m_hSequences[i] = i;
    }
    node.m_duration = other.m_duration = 1;
    node.m_bLoop = other.m_bLoop = true;
    auto& selector = test.Add<CSelectorUpdateNode>();
    selector.m_children = {ChildOf(node), ChildOf(other)};
    selector.m_hParameter = test.AddParameter(new CBoolAnimParameter);
    test.Update();
    // Each node sits out four updates at a time. If it counted that time when its turn comes
    // again, it would move by several steps at once.
    for (const bool isOther : {true, false, true, false}) {
        test.SetParameter(selector.m_hParameter, isOther);
        for (int i = 0; i < 4; ++i) {
            test.Update();
            test.GetInstance().UpdateRootMotion();
            // Only the very first update of the other node stands still, as it has no earlier time
            // to move on from. Later returns have to give the full step.
            const bool isFirst = test.time < 10.25f; // of the other one
            EXPECT_NEAR(test.GetInstance().GetRootMotionDelta().x, isFirst ? 0 : 10, 0.01f) << test.time;
        }
    }
}

// --- Locked blends --------------------------------------------------------------------------------------

// Nobody resets a node at the top of a graph.
TEST(LockedBlends, ReadTheirInputsWhenTheyStart) {
    const std::function<void(NodeTest&, CAnimParamHandle input)> cases[] = {
        [](NodeTest& test, CAnimParamHandle input) {
            auto& node = test.Add<CBlendUpdateNode>();
            node.m_children = {ChildOf(*test.graph->m_nodes[0]), ChildOf(*test.graph->m_nodes[1])};
            node.m_sortedOrder = {0, 1};
            node.m_targetValues = {0, 1};
            node.m_paramIndex = input;
            node.m_bLockBlendOnReset = node.m_bSyncCycles = true;
        },
        [](NodeTest& test, CAnimParamHandle input) {
            auto& node = test.Add<CBlend2DUpdateNode>();
            node.m_items.resize(2);
            for (int i = 0; i < 2; ++i) node.m_items[i].m_pChild = ChildOf(*test.graph->m_nodes[i]);
            node.m_items[1].m_vPos = {1, 0};
            node.m_nodeItemIndices = {0, 1};
            node.m_paramX = input;
            node.m_bLockBlendOnReset = true;
        },
        [](NodeTest& test, CAnimParamHandle input) {
            auto& node = test.Add<CDirectionalBlendUpdateNode>();
            // Only slot 4, for a heading of 0, has the sequence with height 100.
            for (int i = 0; i < 8; ++i) node.m_hSequences[i] = i == 4;
            node.m_paramIndex = input;
            node.m_bLockBlendOnReset = true;
        },
    };
    for (const auto& build : cases) {
        SCOPED_TRACE(&build - cases);
        NodeTest test;
        // Has to come before `build`, which takes the clips as nodes 0 and 1 and the sequences by
        // the same numbers.
        for (float height : {0.0f, 100.0f}) {
            test.AddClip(height).duration = 1 + height / 100;
            test.AddSequence("turn", height);
        }
        const CAnimParamHandle input = test.AddParameter(new CFloatAnimParameter);
        build(test, input);
        test.SetParameter(input, 1.0f);
        test.Update();
        // A blend that didn't read its input at the start would stay at 0. The tolerance is for
        // the directional blend: a heading of 1 gives 1 / 45 to the next slot, which costs about
        // 2.2.
        EXPECT_NEAR(test.GetHeight(), 100, 3);
        // The blend is locked now, so the new value mustn't change the height.
        test.SetParameter(input, 0.0f);
        test.Update();
        EXPECT_NEAR(test.GetHeight(), 100, 3);
    }
}

// --- Choice ---------------------------------------------------------------------------------------------

struct ChoiceTest : NodeTest {
    explicit ChoiceTest(ChoiceMethod method) {
        // A clip's height is 100 times its index, which is how Next finds out who plays.
        for (int i = 0; i < 3; ++i) clips.push_back(&AddClip(float(i) * 100));
        choice = &Add<CChoiceUpdateNode>();
        for (CTestClip* clip : clips) choice->m_children.push_back(ChildOf(*clip));
        choice->m_weights = {0.3f, 0.3f, 0.4f};
        choice->m_choiceMethod = method;
        choice->m_choiceChangeMethod = ChoiceChangeMethod::OnCycleEnd;
    }
    int Next() { // the child that plays after the current one has ended
        // All clips are put at their end, so it doesn't matter which of them is the current one.
        // The result is an index only without a blend time: halfway from 0 to 100 it would be 0.
        for (CTestClip* clip : clips) clip->cycle = 1;
        Update();
        return int(GetHeight() / 100);
    }
    std::vector<CTestClip*> clips;
    CChoiceUpdateNode* choice;
};

TEST(ChoiceNode, ChoosesWhenAnAnimationHasEnded) {
    ChoiceTest iterate(ChoiceMethod::Iterate);
    // Braces make the calls run from left to right, which the arguments of a function wouldn't.
    // The first call chooses child 0, as nothing has played before.
    EXPECT_THAT((std::vector{iterate.Next(), iterate.Next(), iterate.Next(), iterate.Next()}), ElementsAre(0, 1, 2, 0));
    // Away from the end there is no reason to choose again, so two updates must show the same
    // clip.
    for (CTestClip* clip : iterate.clips) clip->cycle = 0.5f;
    iterate.Update();
    const int before = int(iterate.GetHeight());
    iterate.Update();
    EXPECT_EQ(int(iterate.GetHeight()), before) << "it goes on playing";

    ChoiceTest shuffle(ChoiceMethod::IterateRandom);
    int last = -1;
    for (int round = 0; round < 10; ++round) {
        std::vector drawn{shuffle.Next(), shuffle.Next(), shuffle.Next()};
        // Each round has every child once, so a repeat could only happen where two rounds meet.
        EXPECT_NE(drawn[0], last);
        last = drawn[2];
        EXPECT_THAT(drawn, testing::UnorderedElementsAre(0, 1, 2));
    }
}

TEST(ChoiceNode, DrawsAmongTheOthersByTheirWeight) {
    ChoiceTest test(ChoiceMethod::WeightedRandomNoRepeat);
    // If the next child is drawn by weight among the other two, long runs give shares of about
    // 0.44, 0.39 and 0.17: each in proportion to its weight times one minus it. That keeps the
    // order of the weights and leaves the limit of 50 far below the 170 or so expected.
    test.choice->m_weights = {0.6f, 0.3f, 0.1f};
    int counts[3] = {}, last = test.Next();
    for (int i = 0; i < 1000; ++i) {
        const int next = test.Next();
        ASSERT_NE(next, last) << "after " << i << " updates";
        // Counts the draw and remembers it for the next comparison.
        ++counts[last = next];
    }
    EXPECT_GT(counts[0], counts[1]);
    EXPECT_GT(counts[1], counts[2]);
    EXPECT_GT(counts[2], 50);
}

TEST(ChoiceNode, CrossFadesBetweenClipsThatAreShorterThanTheBlend) {
    // Most of the clips are about as long as the blend of 0.3 seconds or shorter, so the next
    // change can be due before the last one is done. The clip of 2 seconds is the ordinary case.
    for (float duration : {0.16f, 0.25f, 0.3f, 0.4f, 2.0f}) {
        SCOPED_TRACE(duration);
        NodeTest test;
        for (int i = 0; i < 3; ++i) {
            test.AddSequence("clip", float(i) * 100, duration);
            auto& clip = test.Add<CSequenceUpdateNode>();
            clip.m_hSequence = i;
            clip.m_duration = duration;
        }
        auto& choice = test.Add<CChoiceUpdateNode>();
        for (int i = 0; i < 3; ++i) choice.m_children.push_back(ChildOf(*test.graph->m_nodes[i]));
        choice.m_choiceMethod = ChoiceMethod::Iterate;
        choice.m_choiceChangeMethod = ChoiceChangeMethod::OnCycleEnd;
        choice.m_blendTime = 0.3f;
        choice.m_bCrossFade = choice.m_bResetChosen = true;
        test.Update(0.03f);
        float height = test.GetHeight(), highest = 0;
        for (int i = 0; i < 300; ++i) {
            test.Update(0.03f);
            const float before = std::exchange(height, test.GetHeight());
            // The heights are up to 200 apart, and an update is a tenth of the blend. An even
            // blend changes by 20, and the limit leaves room for a curve that is steeper in the
            // middle, but not for a cut.
            EXPECT_LT(std::abs(height - before), 31) << "after " << i << " updates";
            highest = std::max(highest, height);
        }
        // The first two clips alone can't get above about 101, so this needs the third.
        EXPECT_GT(highest, 120) << "all have their turn";
    }
}

TEST(ChoiceNode, FeetHearOfEachChangeAlsoToAClipThatStillBlendsOut) {
    ChoiceTest test(ChoiceMethod::Iterate);
    // Longer than all five changes take together, so the fourth one returns to clip 0 while that
    // is still blending out.
    test.choice->m_blendTime = 0.8f;
    const auto hasChanged = [&] {
        CFootMotionArray feet(1);
        test.choice->GetFootMotion(test.Context(), {}, feet);
        return feet[0].m_bFlag;
    };
    for (int i = 0; i < 5; ++i) {
        test.Next();
        EXPECT_TRUE(hasChanged()) << i;
    }
    // Without another change the flag has to go away again, even though the blend is still
    // running.
    for (CTestClip* clip : test.clips) clip->cycle = 0.5f;
    for (int i = 0; i < 2; ++i) test.Update();
    EXPECT_FALSE(hasChanged());
}

TEST(ChoiceNode, BlendsIntoTheNextChildAndRemembersIt) {
    ChoiceTest test(ChoiceMethod::Iterate);
    test.choice->m_blendTime = 0.4f;
    test.choice->m_bResetChosen = true;
    test.Next();
    // The second choice is clip 1, whose blend begins here. Half of 0.4 seconds later the height
    // is 50.
    test.Next();
    EXPECT_THAT(test.clips[1]->resets, ElementsAre(0));
    test.clips[1]->cycle = 1.5f; // not at its end
    test.Update(0.2f);
    EXPECT_NEAR(test.GetHeight(), 50, 0.01f);
    EXPECT_TRUE(test.clips[0]->isWaning);

    // Built by the same constructor, so that child 1 of the snapshot is also child 1 here. It
    // hasn't been updated, so what it knows of the choice comes from the snapshot.
    ChoiceTest restored(ChoiceMethod::Iterate);
    SavedGame game;
    test.GetInstance().SaveDebugSnapshot(game);
    game.Load();
    restored.GetInstance().RestoreDebugSnapshot(game);
    EXPECT_TRUE(restored.choice->IsChildActive(restored.Context(), 1));
}
