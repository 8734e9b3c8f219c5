/*
 * Time is fed to small graphs in chosen steps, and the tests check how far blends, cycles, events
 * and movement have come. The first tests share a fixture whose speed scale sits above the tested
 * node, so time can change its pace in the middle of a blend. The later ones build their own graph
 * around a blend or a single sequence, where loops wrap, stand still or run backwards. State is
 * carried from one update to the next, so the order of updates and parameter changes is part of
 * what is tested.
 */
#include "animgraph/nodes/add.h"
#include "animgraph/nodes/blend.h"
#include "animgraph/nodes/choice.h"
#include "animgraph/nodes/directplayback.h"
#include "animgraph/nodes/selector.h"
#include "animgraph/nodes/sequence.h"
#include "animgraph/nodes/speedscale.h"
#include "nodetest.h"

namespace {

// A node below one that scales its time by a parameter.
struct SlowMotionTest : NodeTest {
    SlowMotionTest() {
        // Nodes 0 and 1 stand at heights 0 and 100, so a height reads as the blend in percent. The
        // sequence lasts a million seconds so that it can't end during a test, and its 99.5 is
        // close enough to 100 for the same bounds.
        for (int i = 0; i < 2; ++i) AddClip(float(i) * 100);
        AddSequence("clip", 99.5f, 1e6f).fade = 0.5f;
        choice = AddParameter(new CBoolAnimParameter);
    }
    // Comes after the tested node has its children and parameters. The update at the end lets the
    // first child play at normal speed before a test changes anything.
    void Finish(const CAnimUpdateNodeBase& node) {
        auto& scale = Add<CSpeedScaleUpdateNode>();
        scale.m_pChildNode = ChildOf(node);
        auto* parameter = new CFloatAnimParameter;
        parameter->m_fMaxValue = 10;
        speed = scale.m_paramIndex = AddParameter(parameter);
        SetParameter(speed, 1.0f);
        Update();
    }
    CAnimParamHandle choice, speed;
};

} // namespace

// The blend takes half a second. After 0.4 of them, time runs at a quarter.
TEST(SlowMotion, MakesABlendLongerWithoutAJump) {
    // The first four updates take 0.4 of the 0.5 seconds and the last four 0.025 each, so the
    // blend ends with the eighth. If the change of pace altered what has already passed, the
    // height would drop or be over too early.
    const auto expectBlend = [](SlowMotionTest& test) {
        float height = 0;
        for (int i = 0; i < 8; ++i) {
            SCOPED_TRACE(i);
            if (i == 4) test.SetParameter(test.speed, 0.25f);
            test.Update(0.1f);
            const float before = std::exchange(height, test.GetHeight());
            EXPECT_GE(height, before);
            // After 0.4 of 0.5 seconds a straight blend would be at 80. The bound of 88 fits an
            // eased one: 3tt - 2ttt gives 0.896 at t = 0.8, and 0.993 at t = 0.95, where i is 6.
            EXPECT_TRUE(i < 3 || i == 7 || (height > 88 && height < 99.9f)) << height << ": it isn't over yet";
        }
        EXPECT_NEAR(height, 100, 0.6f);
    };
    SlowMotionTest selector;
    auto& node = selector.Add<CSelectorUpdateNode>();
    node.m_children = {ChildOf(*selector.graph->m_nodes[0]), ChildOf(*selector.graph->m_nodes[1])};
    node.m_flBlendTime.m_constValue = 0.5f;
    node.m_hParameter = selector.choice;
    selector.Finish(node);
    selector.SetParameter(selector.choice, true);
    // No time passes, but the selector sees the change, so the 0.4 seconds are counted from the
    // next update on.
    selector.Update(0); // it is chosen now
    expectBlend(selector);

    SlowMotionTest playback;
    auto& player = playback.Add<CDirectPlaybackUpdateNode>();
    player.m_pChildNode = ChildOf(*playback.graph->m_nodes[0]);
    playback.Finish(player);
    // Nodes are numbered in the order they were added: the two clips, the player as 2 and the
    // speed scale as 3.
    static_cast<CDirectPlaybackAnimNodeInstance*>(playback.GetInstance().GetNodeInstance(2))->PlaySequence(0);
    expectBlend(playback);
}

TEST(SelectorNode, ComesBackFromWhereTheBlendIs) {
    SlowMotionTest test;
    auto& node = test.Add<CSelectorUpdateNode>();
    node.m_children = {ChildOf(*test.graph->m_nodes[0]), ChildOf(*test.graph->m_nodes[1])};
    node.m_flBlendTime.m_constValue = 0.5f;
    node.m_hParameter = test.choice;
    test.Finish(node);
    test.SetParameter(test.choice, true);
    test.Update(0.1f);
    test.Update(0.1f);
    const float height = test.GetHeight();
    EXPECT_GT(height, 1);
    test.SetParameter(test.choice, false);
    // With no time passed, the way back has to begin at the height reached so far, not at 100 or
    // 0.
    test.Update(0);
    EXPECT_NEAR(test.GetHeight(), height, 0.1f);
    // 0.6 seconds in small steps, longer than a whole blend, so nothing of the other child may be
    // left and the height is exactly 0.
    for (int i = 0; i < 600; ++i) test.Update(0.001f);
    EXPECT_EQ(test.GetHeight(), 0);
}

// Also in a game that was saved and loaded meanwhile.
TEST(SelectorNode, BlendsToTheEndWhileItDoesNotPlay) {
    for (const bool isLoaded : {false, true}) {
        SCOPED_TRACE(isLoaded);
        SlowMotionTest test;
        auto &node = test.Add<CSelectorUpdateNode>(), &above = test.Add<CSelectorUpdateNode>();
        node.m_children = {ChildOf(*test.graph->m_nodes[0]), ChildOf(*test.graph->m_nodes[1])};
        node.m_flBlendTime.m_constValue = 0.5f;
        node.m_hParameter = test.choice;
        above.m_children = {ChildOf(node), ChildOf(*test.graph->m_nodes[0])};
        above.m_hParameter = test.AddParameter(new CBoolAnimParameter);
        test.Finish(above);
        test.SetParameter(test.choice, true);
        test.Update();
        // From here on, above plays clip 0 and node is not reached, with its own blend just begun.
        test.SetParameter(above.m_hParameter, true);
        for (int i = 0; i < 10; ++i) test.Update();
        if (isLoaded) test.GetInstance().RestoreInstanceData(test.GetInstance().SaveInstanceData());
        test.SetParameter(above.m_hParameter, false);
        test.Update();
        // Exactly 100 in the first update: node neither goes on from where it was left nor begins
        // its blend anew.
        EXPECT_EQ(test.GetHeight(), 100);
    }
}

// Walk, stand, walk on: while the blend stands still it has no duration, and others can't keep step with it.
TEST(BlendNode, GoesOnAfterStandingStill) {
    for (float scale : {1.0f, 0.25f}) {
        SCOPED_TRACE(scale);
        NodeTest test;
        for (int i = 0; i < 2; ++i) test.AddSequence("walk", 0, 1, true).motion = {100 + 100.0f * float(i), 0, 0, 0};
        std::vector<CSequenceUpdateNode*> clips;
        for (int i = 0; i < 3; ++i) {
            auto& clip = test.Add<CSequenceUpdateNode>();
            // Clips 0 and 1 go 100 and 200 in a cycle and make up the blend. Clip 2 plays sequence
            // 0 again, as the partner that has to keep step.
            clip.m_hSequence = i % 2;
            clip.m_duration = 1;
            clip.m_bLoop = true;
            clips.push_back(&clip);
        }
        auto* parameter = new CFloatAnimParameter;
        parameter->m_fMaxValue = 1000;
        auto& blend = test.Add<CBlendUpdateNode>();
        blend.m_children = {ChildOf(*clips[0]), ChildOf(*clips[1])};
        blend.m_sortedOrder = {0, 1};
        blend.m_blendKeyType = BlendKeyType::BlendKey_Velocity;
        blend.m_bSyncCycles = blend.m_bLoop = true;
        blend.m_paramIndex = test.AddParameter(parameter);
        auto& add = test.Add<CAddUpdateNode>();
        add.m_pChild1 = ChildOf(blend);
        add.m_pChild2 = ChildOf(*clips[2]);
        add.m_timingBehavior = BinaryNodeTiming::SyncChildren;
        auto& slow = test.Add<CSpeedScaleUpdateNode>();
        slow.m_pChildNode = ChildOf(add);
        slow.m_paramIndex = test.AddParameter(new CFloatAnimParameter);
        test.SetParameter(slow.m_paramIndex, scale);

        // Gives the blend's cycle after the updates. The heights are checked on the way because a
        // division by a missing duration would bring infinity or NaN into the pose.
        const auto walk = [&](float speed, int updates) {
            test.SetParameter(blend.m_paramIndex, speed);
            for (int i = 0; i < updates; ++i) {
                test.Update(0.05f);
                EXPECT_TRUE(std::isfinite(test.GetHeight()));
            }
            return blend.GetCycle(test.Context());
        };
        walk(150, 7);
        // The character walks for 12 updates in all, 0.6 seconds at most, and a cycle takes one.
        // So the cycle doesn't wrap and can be compared as a plain number.
        const float stopped = walk(0, 1);
        EXPECT_NEAR(walk(0, 10), stopped, 1e-3f);
        // One update adds 0.05 of a cycle at full speed. Five of them add 0.0625 at a quarter, so
        // the last check holds for both scales.
        EXPECT_NEAR(walk(150, 1), stopped, 0.06f) << "from where it was";
        EXPECT_GT(walk(150, 4), stopped + 0.02f);
    }
}

// --- Loops and directions -------------------------------------------------------------------------------

TEST(SequenceNode, FiresWhatLiesAtTheStartOfEachLoop) {
    for (int rate : {20, 30, 60}) {
        SCOPED_TRACE(rate);
        NodeTest test;
        test.AddSequence("walk", 0, 1, true).events = {{.m_nId = 1, .m_flCycle = 0.01f}};
        const int tag = test.AddTag();
        auto& clip = test.Add<CSequenceUpdateNode>();
        clip.m_hSequence = 0;
        clip.m_duration = 1;
        clip.m_bLoop = true;
        clip.m_tags.push_back({tag, 0, 0.02f});
        size_t events = 0, tags = 0;
        // 10.5 seconds begin 11 loops, with the event at 0.01, 1.01 and so on up to 10.01. At 20
        // updates a second a step is 0.05, longer than the tag's 0.02, so the span between two
        // updates has to be searched, across the wrap too.
        for (int i = 0; i < 10 * rate + rate / 2; ++i) {
            test.Context().m_FiredEvents.clear();
            test.Update(1 / float(rate));
            events += test.Context().m_FiredEvents.size();
            tags += test.IsTagActive(tag);
        }
        EXPECT_EQ(events, 11);
        // At 60 updates a second a step is shorter than the tag, which may then be active in two
        // updates of one loop.
        EXPECT_GE(tags, 11);
    }
}

TEST(SequenceNode, PlaysBackwards) {
    for (bool looping : {false, true}) {
        SCOPED_TRACE(looping);
        NodeTest test;
        test.AddSequence("walk", 0, 2, looping).motion = {10, 0, 0, 0};
        auto& clip = test.Add<CSequenceUpdateNode>();
        clip.m_hSequence = 0;
        clip.m_duration = 2;
        clip.m_playbackSpeed = -1;
        clip.m_bLoop = looping;
        // The loop below reads the movement before it updates, so its first read needs an update
        // that came before.
        test.Update(0.1f);
        float way = 0;
        for (int i = 0; i < 30; ++i) {
            way += clip.GetMovementInfo(test.Context()).m_deltaTransform.x;
            // At i = 17 the clip has played 1.8 of its 2 seconds at most, so it can't be finished
            // yet.
            EXPECT_TRUE(i > 17 || !clip.IsFinished(test.Context()));
            test.Update(0.1f);
        }
        EXPECT_EQ(clip.IsFinished(test.Context()), !looping);
        // An update goes back 0.1 of 2 seconds, half a unit of the 10. Looping, 29 such steps make
        // -14.5; otherwise the clip stops after one pass of -10.
        EXPECT_NEAR(way, looping ? -14.5f : -10, 0.6f);
    }
}
