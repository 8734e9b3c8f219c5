/*
 * Drives a motion matching node over tiny hand-built data and checks what it picks, how it blends
 * and moves the character, and how saved games, clients and tools see it. A motion's number sets
 * both its height and its search features, so the number a test wants decides the choice and the
 * pose height shows it. The wanted number sits in static members, which building a fixture resets;
 * a test therefore sets it after the fixture exists. A group has to be added before its motions,
 * and the updates then let the node search.
 */
#include "animgraph/nodes/tests/nodetest.h"
#include "animgraph/nodes/tests/wire.h"

#include "animgraph/motionmatching/inspector.h"
#include "animgraph/motionmatching/metrics.h"
#include "animgraph/movement/movement.h"
#include "animgraph/nodes/speedscale.h"
#include "schemalib/class_list.h"
#include "schemalib/serialize.h"
#include "standin/savedgame.h"

using testing::Each;
using testing::ElementsAre;

// The test that saves and loads a node registers these classes before it builds objects from the
// stored data.
extern const ClassList g_AnimGraphClasses;

namespace {

// Wants the number that the test says.
class CTestMetric final : public CMotionMetricEvaluator {
public:
    FIELDS(CTestMetric)
    END_FIELDS
    int CountValues() const override { return 1; }
    bool FollowsPath() const override { return true; }
    // Writes the one value that CountValues announces. It ignores the input, so the query changes
    // when the test says so and not with the character.
    bool ComputeQueryValue(const MotionMetricInput&, std::span<float> out) const override {
        out[0] = s_wanted;
        return true;
    }
    // Leaves the upper bound as the caller set it. At -FLT_MAX the lower one excludes nothing.
    void GetValueBounds(CAnimUpdateContext&, std::span<float> lower, std::span<float>) const override {
        lower[0] = s_least;
    }
    // With s_least at 5, a loop numbered 0 may not go on, as its values run from 0 to 1; one
    // numbered 10 may.
    bool MayLoop(CAnimUpdateContext&, FeatureView values) const override { return values[0] >= s_least; }
    // Static, so that a test can change them without a pointer to the metric. They outlive the
    // test, which is why the fixture's constructor sets them back.
    static inline float s_wanted = 0, s_least = -FLT_MAX;
};
REFLECTED_CLASS(CTestMetric, CMotionMetricEvaluator, .label = "Test")

// Every motion takes 1 second, has a sample each 0.1 seconds, and a number of its own that the samples have.
struct MatchingTest : NodeTest {
    // The node gets a single metric with a single value. `node` is initialised before this body
    // runs, so it can be filled here.
    MatchingTest() {
        CTestMetric::s_wanted = 0;
        CTestMetric::s_least = -FLT_MAX;
        CSmartPtr<CMotionMetricEvaluator> metric(new CTestMetric);
        metric->SetUp(1);
        node.m_metrics.push_back(metric);
        // Rows are four numbers wide but the metric fills one. The other three are 0 in the
        // features and have no weight, so they never change a cost.
        node.m_weights = {1, 0, 0, 0};
        node.m_dataSet.m_nDimensionCount = 4;
    }
    // Number 10 gives a pose at a height of about 1000 and samples from 10.0 to 11.0. By default
    // the motion loops and stays on the spot.
    void AddMotion(float number, PositionAndYaw_t motion = {}, bool loop = true) {
        CSmartPtr<CTestSequence> sequence(new CTestSequence("", number * 100, 1, loop));
        sequence->motion = motion;
        CSmartPtr<CMotionNodeSequence> root(new CMotionNodeSequence);
        // Taken before the sequence is added, so the count is the index that it is about to get.
        root->m_hSequence = model.m_Sequences.Count();
        model.m_Sequences.push_back(CSmartPtr<ISequence>(sequence.Get()));
        CSmartPtr<CMotionGraph> motionGraph(new CMotionGraph);
        motionGraph->m_pRootNode = root.Get();
        motionGraph->m_bLoop = loop;

        // Goes into the group added last, so AddGroup has to be called first.
        CMotionGraphGroup& group = node.m_dataSet.m_groups.back();
        const uint16_t index = uint16_t(group.m_motionGraphs.Count());
        // A motion has exactly one config, so both share an index. That is why Playing() can be
        // compared with the order in which a test adds its motions.
        motionGraph->m_nConfigStartIndex = index;
        motionGraph->m_nConfigCount = 1;
        group.m_motionGraphs.push_back(motionGraph);
        CMotionGraphConfig& config = group.m_motionGraphConfigs.emplace_back();
        config.m_flDuration = 1;
        config.m_nMotionIndex = {uint16_t(node.m_dataSet.m_groups.Count() - 1), index};
        // Read before the samples below are appended: the second motion of a group starts at 11.
        config.m_nSampleStart = group.m_sampleToConfig.Count();
        // Samples at 0, 0.1 and so on up to 1.0, both ends included, make 11 and not 10.
        config.m_nSampleCount = 11;
        for (int i = 0; i < 11; ++i) {
            group.m_sampleToConfig.push_back(index);
            features.insert(features.end(), {number + float(i) * 0.1f, 0, 0, 0});
        }
        // The search is built anew from the rows of the whole group, not just the new ones. The
        // flags are one per row, all false: 22 of them after the second motion.
        ASSERT_TRUE(group.m_searchDB.Build(features, 4, std::vector<bool>(features.size() / 4)));
    }
    // The rows are dropped because a group has its own search, whose sample numbers begin at 0
    // again.
    void AddGroup() { node.m_dataSet.m_groups.emplace_back(), features.clear(); }
    const MotionSelection& Selection() { return node.GetData(Context()).m_currentSelection; }
    // An index of 65535 turns into -1 here. The group is left out, so a test with several groups
    // compares the whole ConfigIndex instead.
    int Playing() { return int16_t(Selection().m_nConfigIndex.Get().m_nConfig); } // -1: nothing

    CMotionMatchingUpdateNode& node = Add<CMotionMatchingUpdateNode>();
    // Rows of the current group, kept between calls because each new motion rebuilds the search
    // from them.
    std::vector<float> features;
};

} // namespace

TEST(MotionMatching, PlaysTheMotionThatIsWanted) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0);
    test.AddMotion(10);
    test.Update();
    EXPECT_EQ(test.Playing(), 0);
    EXPECT_NEAR(test.GetHeight(), 0, 0.01f);
    // Lies in the second motion's range of 10 to 11, exactly at its sample for 0.5 seconds. The
    // best place to enter it is therefore a cycle of 0.5 and not its start.
    CTestMetric::s_wanted = 10.5f;
    test.Update(0.05f); // too early to search
    EXPECT_EQ(test.Playing(), 0);
    // The test doesn't say which of these updates searches, just that one does within 0.3 seconds.
    for (int i = 0; i < 3; ++i) test.Update(0.1f);
    EXPECT_EQ(test.Playing(), 1);
    EXPECT_GT(test.node.GetCycle(test.Context()), 0.45f); // it begins in the middle
    for (int i = 0; i < 5; ++i) test.Update(0.1f);
    EXPECT_GT(test.GetHeight(), 1000); // the blend is over
}

// As an idle does that is nearest to what is wanted, but never gets to the goal.
TEST(MotionMatching, LoopsThatMayNotGoOnAreLeft) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0);
    test.AddMotion(10);
    test.node.m_bSearchEveryTick = true;
    // The wanted number stays 0, so the first motion fits best in both rounds. With a least value
    // of 5 its samples are all too low, and the node has to take the other one although that is
    // off by 10.
    for (float least : {0.0f, 5.0f}) {
        CTestMetric::s_least = least;
        for (int i = 0; i < 5; ++i) test.Update();
        EXPECT_EQ(test.Playing(), least == 0 ? 0 : 1);
    }
}

TEST(MotionMatching, TheNewPoseBeginsAsTheOldOneWas) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0);
    test.AddMotion(10);
    test.node.m_bSearchEveryTick = true;
    test.Update();
    CTestMetric::s_wanted = 10;
    // Asked for its effect and not its value: a blend begins at the motion that was last posed, so
    // there has to be a pose before the switch.
    test.GetHeight();
    std::vector<float> heights;
    for (int i = 0; i < 5; ++i) {
        test.Update(0.1f);
        heights.push_back(test.GetHeight());
    }
    // The way is 1000 high, so less than 10 means that the switch has hardly begun to show. A jump
    // to the new motion would fail here.
    EXPECT_LT(heights[0], 10);
    EXPECT_TRUE(std::ranges::is_sorted(heights));
    // The switch falls in the first update, and a blend of 0.3 seconds is over three updates
    // later.
    EXPECT_GT(heights[3], 999);
}

TEST(MotionMatching, EveryPoseLiesBetweenTheMotionsHoweverFewAreAskedFor) {
    // The number of updates per pose. At 10, a pose is asked for each 0.2 seconds, so the node may
    // switch several times of which no pose tells.
    for (int every : {1, 2, 3, 10}) {
        SCOPED_TRACE(every);
        MatchingTest test;
        test.AddGroup();
        for (float number : {0.0f, 5.0f, 10.0f}) test.AddMotion(number);
        test.node.m_bSearchEveryTick = true;
        test.Update(), test.GetHeight();
        for (int i = 1; i < 300; ++i) {
            // A square leaves 0 or 1 when divided by 3, so the wanted number goes 5, 5, 0 and
            // round again at i = 7, 14, 21. Seven updates are 0.14 seconds, less than a blend
            // takes, so switches also fall into running blends.
            if (i % 7 == 0) CTestMetric::s_wanted = float(i * i % 3) * 5;
            test.Update(0.02f);
            if (i % every != 0) continue;
            const float height = test.GetHeight();
            // The motions stand at 0, 500 and 1000. Anything clearly outside would mean that blend
            // weights don't add up or go beyond 1.
            EXPECT_TRUE(height > -1 && height < 1002) << height << " after " << i;
        }
    }
}

// Out of sight, it went from one motion through another to a third.
TEST(MotionMatching, ABlendBeginsAtTheMotionThatWasShownLast) {
    MatchingTest test;
    test.AddGroup();
    for (float number : {0.0f, 10.0f, 2.0f}) test.AddMotion(number);
    test.node.m_bSearchEveryTick = true;
    test.Update(), test.GetHeight();
    // Switches twice without asking for a pose in between, so the motion at 1000 is selected but
    // never shown.
    for (float wanted : {10.0f, 2.0f}) {
        CTestMetric::s_wanted = wanted;
        test.Update(0.01f);
    }
    EXPECT_EQ(test.Playing(), 2);
    // The blend to 200 has just begun, and it begins at 0. Starting from the skipped motion would
    // give nearly 1000.
    EXPECT_NEAR(test.GetHeight(), 0, 2);
    test.Update(0.15f);
    // Half of the 0.3 seconds: midway between 0 and 200. From the skipped motion it would be about
    // 600.
    EXPECT_NEAR(test.GetHeight(), 100, 10);
}

TEST(MotionMatching, SwitchesOnlyToWhatIsBetterEnough) {
    // The new motion fits exactly and the playing one is off by nearly 10, so a threshold of 9
    // lets the switch happen and 11 prevents it. This compares distances; a squared one, near 100,
    // would pass both. Without a sample rate nothing plays.
    struct Case {
        float threshold, sampleRate;
        int playing;
    } cases[] = {{9, 0.1f, 1}, {11, 0.1f, 0}, {0, 0, -1}};
    for (const Case& c : cases) {
        MatchingTest test;
        test.AddGroup();
        test.AddMotion(0);
        test.AddMotion(10);
        test.node.m_bSearchEveryTick = true;
        test.node.m_flSelectionThreshold = c.threshold;
        test.node.m_flSampleRate = c.sampleRate;
        test.Update();
        CTestMetric::s_wanted = 10;
        test.Update(0.05f);
        EXPECT_EQ(test.Playing(), c.playing) << c.threshold;
    }
}

TEST(MotionMatching, AfterItsEndAMotionIsLeftUnlessTheCharacterStandsWellThere) {
    // The first motion ends at 1, just what is wanted, while the others miss by 0.5, 0.3 and 9.
    // The end of a motion that was moving is left for a worse fit, and so is a standing one when
    // something close exists. Only the far one isn't worth leaving for.
    struct Case {
        float speed, other;
        bool stands;
    } cases[] = {
        {100, 1.5f, false},
        {0, 1.3f, false}, // an idle, say
        {0, 10, true},    // there is none
    };
    for (const Case& c : cases) {
        MatchingTest test;
        test.AddGroup();
        test.AddMotion(0, {c.speed, 0, 0, 0}, false);
        test.AddMotion(c.other);
        test.node.m_bSearchEveryTick = true;
        CTestMetric::s_wanted = 1; // as the end of the first motion
        for (int i = 0; i < 20; ++i) test.Update();
        EXPECT_EQ(test.Playing(), c.stands ? 0 : 1) << c.other;
        // The first choice counts as a change too. One change in all means that the motion was
        // neither left nor started again.
        EXPECT_EQ(test.node.GetData(test.Context()).m_nSelectionChangeCount == 1, c.stands) << c.other;
    }
}

// What fits best goes on as he does.
TEST(MotionMatching, WhoHasArrivedComesToRest) {
    for (const bool loops : {false, true}) {
        MatchingTest test;
        CSmartPtr<CMovementComponentUpdater> movement(new CMovementComponentUpdater);
        // The character can move but gets no path, so there is nowhere left to go.
        movement->m_bStartEnabled = true;
        test.graph->m_components.push_back(movement);
        test.AddGroup();
        test.AddMotion(0, {100, 0, 0, 0}, loops);
        // A twin of the first, so that leaving one moving motion at its end for the other would
        // show up as a wrong index.
        test.AddMotion(0, {100, 0, 0, 0}, loops);
        test.AddMotion(1.5f, {}, loops); // an idle
        test.node.m_bSearchEveryTick = true;
        // Both moving motions fit exactly at their ends and the idle misses by 0.5, so the idle
        // can't win by its cost alone.
        CTestMetric::s_wanted = 1; // as the ends of both others
        for (int i = 0; i < 3; ++i) test.Update();
        EXPECT_EQ(test.Playing(), 2) << loops;
        for (int i = 0; i < 10; ++i) test.Update();
        // An idle stuck on its last pose would be at 1. This has to hold for the idle that loops
        // and for the one that ends.
        EXPECT_LT(test.node.GetCycle(test.Context()), 0.9f) << "it goes on";
    }
}

TEST(MotionMatching, ALoopThatFitsIsNotChosenAnew) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0);
    test.node.m_bSearchEveryTick = true;
    for (int i = 0; i < 200; ++i) {
        // Follows the motion's own samples and wraps with it: 0.99 at i = 33, then 0.02. The
        // search must see that the loop itself gets there, and not jump to its start as a new
        // choice.
        CTestMetric::s_wanted = std::fmod(float(i) * 0.03f, 1.0f); // as the motion goes
        test.Update(0.03f);
    }
    EXPECT_EQ(test.node.GetData(test.Context()).m_nSelectionChangeCount, 1) << "in six loops";
}

TEST(MotionMatching, ScriptsSwitchGroupsOff) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0);
    test.AddGroup();
    test.AddMotion(0);
    test.node.m_dataSet.m_groups[0].m_hIsActiveScript = AnimScriptHandle(7); // there is none: it says 0
    test.Update();
    // Both groups hold the same motion, so the cost can't tell them apart and the script alone
    // decides.
    EXPECT_EQ(test.Selection().m_nConfigIndex.Get(), (ConfigIndex{1, 0}));
    EXPECT_FALSE(test.node.IsGroupActive(test.Context(), 0));
    EXPECT_TRUE(test.node.IsGroupActive(test.Context(), 1));
    // There are just two groups; an index past the end is answered with no and doesn't read the
    // list.
    EXPECT_FALSE(test.node.IsGroupActive(test.Context(), 2));
}

TEST(MotionMatching, ALoadedNodePlays) {
    RegisterClasses(g_AnimGraphClasses);
    MatchingTest saved, loaded;
    saved.AddGroup();
    saved.AddMotion(0);
    saved.AddMotion(10);
    // Takes the place of the test metric in the node to be saved. The loaded fixture starts with a
    // test metric, so finding this name there later proves that the metric came from the stored
    // data.
    auto* time = new CTimeRemainingMetricEvaluator;
    time->m_flMaxTimeRemaining = 10;
    time->m_flMinTimeRemaining = -1;
    time->SetUp(1);
    saved.node.m_metrics[0] = time;
    KeyValues3 stored;
    ASSERT_TRUE(SaveObject(saved.node, stored));
    ASSERT_TRUE(LoadObject(loaded.node, stored));
    // Sequences belong to the model and are not stored with the node. The whole list is copied in
    // order, so the indices in the motions still fit.
    loaded.model.m_Sequences = saved.model.m_Sequences;
    loaded.Update();
    EXPECT_EQ(loaded.Playing(), 1);
    EXPECT_EQ(loaded.node.m_metrics[0]->GetName(), "Time Remaining");
    // One update is enough, since the first motion has nothing to blend out of.
    EXPECT_GT(loaded.GetHeight(), 999);
}

TEST(MotionMatching, DamagedDataIsNeverPlayed) {
    // Each case breaks one thing: a missing object, a list of the wrong length, or an index out of
    // range. The 65536 is there beside the 77 because cut to 16 bits it would become 0, a valid
    // config, so it has to be checked at full width.
    const std::function<void(CMotionMatchingUpdateNode&)> damages[] = {
        [](auto& node) { node.m_metrics.push_back(nullptr); },
        [](auto& node) { node.m_metrics[0]->m_means.clear(); },
        [](auto& node) { node.m_weights.clear(); },
        [](auto& node) { node.m_dataSet.m_nDimensionCount = 400; },
        [](auto& node) { node.m_dataSet.m_groups[0].m_motionGraphs[0] = nullptr; },
        [](auto& node) { node.m_dataSet.m_groups[0].m_sampleToConfig[3] = 77; },
        [](auto& node) { node.m_dataSet.m_groups[0].m_sampleToConfig[3] = 65536; },
        [](auto& node) { node.m_dataSet.m_groups[0].m_searchDB.m_codeIndices[3].m_nIndex = ~0u; },
    };
    for (const auto& damage : damages) {
        MatchingTest test;
        test.AddGroup();
        test.AddMotion(0);
        damage(test.node);
        test.Update();
        test.Update();
        // `damage` refers into the array, so the difference of the addresses is the number of the
        // failing case.
        EXPECT_EQ(test.Playing(), -1) << &damage - damages;
    }
}

TEST(MotionMatching, TheCharacterMovesAsTheMotionDoes) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0, {100, 0, 0, 0});
    test.AddMotion(10, {300, 0, 0, 0});
    test.node.m_bSearchEveryTick = true;
    test.Update();
    // The movement of the latest update alone, in units. 100 units in a motion of 1 second make 10
    // in 0.1 seconds.
    auto motion = [&] { return test.node.GetCachedMovementInfo(test.Context()).m_deltaTransform.x; };
    test.Update(0.1f);
    EXPECT_NEAR(motion(), 10, 0.01f);
    CTestMetric::s_wanted = 10;
    test.Update(0.1f); // finds the other motion
    std::vector<float> ways;
    for (int i = 0; i < 4; ++i) test.Update(0.1f), ways.push_back(motion());
    // The way per update grows evenly from 10 to 30. Of the difference of 20, two thirds are still
    // missing here and one third in the next update: 16.7, then 23.3, then 30.
    EXPECT_NEAR(ways[0], 30 - 20 * 2 / 3.0f, 0.1f); // speeds up in 0.3 seconds
    EXPECT_NEAR(ways[1], 30 - 20 * 1 / 3.0f, 0.1f);
    EXPECT_NEAR(ways[3], 30, 0.1f);
    // The chosen motion's own way, without any blending of speeds.
    EXPECT_NEAR(test.node.GetFullCycleMotion(test.Context()).x, 300, 0.01f);
}

TEST(MotionMatching, SlowMotionIsSearchedAsOften) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0);
    test.AddMotion(10);
    auto& slow = test.Add<CSpeedScaleUpdateNode>();
    slow.m_pChildNode = ChildOf(test.node);
    slow.m_paramIndex = test.AddParameter(new CFloatAnimParameter);
    test.SetParameter(slow.m_paramIndex, 0.25f);
    test.Update();
    CTestMetric::s_wanted = 10;
    // These are 0.4 seconds for the world but 0.1 for the slowed node. Counted on the node's
    // clock, the search would come later.
    for (int i = 0; i < 4; ++i) test.Update(0.1f);
    EXPECT_EQ(test.Playing(), 1);
}

TEST(MotionMatching, APausedMotionGoesOnWhereItWas) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0);
    test.node.m_flSearchInterval = 0;
    auto& speed = test.Add<CSpeedScaleUpdateNode>();
    speed.m_pChildNode = ChildOf(test.node);
    speed.m_paramIndex = test.AddParameter(new CFloatAnimParameter);
    // Plays for `seconds` at `scale` and returns where the motion is then. As a motion takes 1
    // second, half speed for 0.1 seconds adds 0.05 to the cycle.
    auto cycleAfter = [&](float scale, float seconds) {
        test.SetParameter(speed.m_paramIndex, scale);
        test.Update(seconds);
        return test.node.GetCycle(test.Context());
    };
    test.Update(0.1f);
    cycleAfter(1, 0.1f);
    const float cycle = cycleAfter(1, 0.1f);
    EXPECT_NEAR(cycleAfter(0, 0.1f), cycle, 0.001f);
    EXPECT_NEAR(cycleAfter(0, 0.2f), cycle, 0.001f);
    // Goes on from the cycle before the pause. If the 0.3 paused seconds counted, they would show
    // up here as a jump.
    EXPECT_NEAR(cycleAfter(0.5f, 0.1f), cycle + 0.05f, 0.001f);
    EXPECT_NEAR(cycleAfter(0.5f, 0.1f), cycle + 0.1f, 0.001f);
}

TEST(MotionMatching, ALoadedGameGoesOnInTheMiddleOfABlend) {
    MatchingTest test;
    test.time = 1000;
    test.AddGroup();
    test.AddMotion(0, {100, 0, 0, 0});
    test.AddMotion(10, {300, 0, 0, 0});
    test.node.m_flBlendTime = 1;
    auto& slow = test.Add<CSpeedScaleUpdateNode>();
    slow.m_pChildNode = ChildOf(test.node);
    slow.m_paramIndex = test.AddParameter(new CFloatAnimParameter);
    test.SetParameter(slow.m_paramIndex, 0.25f);
    constexpr float kStep = 1 / 32.0f; // exact on both clocks
    for (int i = 0; i < 40; ++i) test.Update(kStep), test.GetHeight();
    CTestMetric::s_wanted = 10;
    while (test.Playing() != 1) test.Update(kStep), test.GetHeight();
    // Ten steps are 0.31 seconds, less than the blend time of 1, so the snapshot falls into the
    // blend.
    for (int i = 0; i < 10; ++i) test.Update(kStep), test.GetHeight();

    // The second instance lives on a clock that starts at 10 while the first is past 1000. Times
    // in the snapshot have to be moved to the new clock, or the blend would seem long over or not
    // yet begun.
    test.params.m_flStartTime = 10;
    CSmartPtr<CAnimationGraphInstance> loaded = test.binding.CreateInstance(test.params);
    SavedGame game;
    test.GetInstance().SaveDebugSnapshot(game);
    game.Load(10);
    loaded->RestoreDebugSnapshot(game);
    for (int i = 0; i < 100; ++i) {
        SCOPED_TRACE(i);
        test.Update(kStep);
        loaded->Update(test.place, 10 + float(i) * kStep, 10 + float(i + 1) * kStep);
        ASSERT_NEAR(loaded->GetPose({})->GetLocalTransforms()[0].position.z, test.GetHeight(), 0.1f);
        // Root motion is compared below, so both instances have to work it out first, also the one
        // whose speed is still blending.
        for (CAnimationGraphInstance* each : {&test.GetInstance(), loaded.Get()}) each->UpdateRootMotion();
        ASSERT_NEAR(loaded->GetSettings().m_rootMotion.m_deltaTransform.x,
                    test.GetInstance().GetSettings().m_rootMotion.m_deltaTransform.x,
                    0.01f);
    }
}

TEST(MotionMatching, TheMotionEndsAtTheGoal) {
    // The motion covers 100. A goal at 60 scales it by 0.6; one at 30 would need 0.3 but is held
    // at the least scale, 0.5. At 150, halfway between the radii, half of the scale 1.5 counts:
    // 1.25. Beyond the outer radius it stays 1.
    struct Case {
        float goal, left;
    } cases[] = {{60, 60}, {30, 50}, {150, 125}, {300, 100}}; // it fits, too near, half the weight, too far
    for (const Case& c : cases) {
        MatchingTest test;
        auto* movement = new CMovementComponentUpdater;
        movement->m_bStartEnabled = true;
        test.graph->m_components.push_back(CSmartPtr<CAnimComponentUpdater>(movement));
        test.AddGroup();
        test.AddMotion(0, {100, 0, 0, 0}, false);
        test.node.m_bEnableDistanceScaling = true;
        test.node.m_flDistanceScale_InnerRadius = 100;
        test.node.m_flDistanceScale_OuterRadius = 200;
        test.node.m_flDistanceScale_MinScale = 0.5f;
        test.node.m_flDistanceScale_MaxScale = 2;
        const PathPoint goal[] = {{{c.goal, 0, 0}, 5}};
        // The path is set before the first update, so that the first choice already knows the
        // goal. Component 0 is the one added above.
        static_cast<CMovementComponentInstance*>(test.GetInstance().GetComponentManager().GetComponent(0))
            ->GetPath()
            .SetPath(goal);
        test.Update();
        EXPECT_NEAR(test.node.GetMotionToCycleEnd(test.Context(), 0).x, c.left, 0.01f);
    }
}

TEST(MotionMatching, ClientsShowTheSwitchOfTheServer) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0);
    test.Update();
    CAnimUpdateContext& context = test.Context();
    const auto vars = test.graph->GetInstanceLayout()->m_NetVars.GetVars();
    std::vector<std::string> names;
    for (const AnimNetVarInfo& var : vars) names.push_back(var.m_name);
    // The order matters as well as the names: the callbacks are picked by index here and in the
    // test of the client's speed.
    EXPECT_THAT(names,
                ElementsAre("MotionMatching:SelectionChangeCount",
                            "MotionMatching:clipIndex.index",
                            "MotionMatching:cycleZeroTime",
                            "MotionMatching:playbackRate",
                            "MotionMatching:startTime"));
    // Anything but the count that the node has now tells it of a new choice; it then keeps the
    // current selection as the previous one.
    const uint8_t count = 255;
    vars[0].m_callback(context, &count);
    EXPECT_EQ(test.node.GetData(context).m_previousSelection.m_nConfigIndex.Get(), (ConfigIndex{0, 0}));
    const float start = 12;
    vars[4].m_callback(context, &start);
    EXPECT_EQ(test.Selection().m_blend.m_flZeroTime, 12);
    // The selection arrives between two updates and belongs to the next one.
    EXPECT_EQ(test.node.GetData(context).m_nSelectionUpdateId, context.GetUpdateId() + 1);
}

TEST(MotionMatching, ClientsFollowABlendWhoseSpeedChanges) {
    MatchingTest test;
    Wire wire;
    // Both instances share this store, the server's and the client's, so it is set before either
    // is created.
    test.params.m_pNetVarStore = &wire;
    test.AddGroup();
    test.AddMotion(0);
    test.AddMotion(10);
    test.node.m_flBlendTime = 1;
    auto& slow = test.Add<CSpeedScaleUpdateNode>();
    slow.m_pChildNode = ChildOf(test.node);
    slow.m_paramIndex = test.AddParameter(new CFloatAnimParameter);
    test.SetParameter(slow.m_paramIndex, 1.0f);
    test.Update();
    AnimGraphInstanceCreateParams_t params = test.params;
    params.m_bIsClient = true;
    params.m_flStartTime = test.time;
    const CSmartPtr<CAnimationGraphInstance> client = test.binding.CreateInstance(params);
    for (int i = 0; i < 25; ++i) {
        if (i == 5) CTestMetric::s_wanted = 10;
        // Begins while the blend of 1 second runs: the speed drops from 1 to 0.73 at i = 9 and
        // then by 0.03 each time. A client that assumed one speed for the whole blend would drift
        // away.
        if (i > 8) test.SetParameter(slow.m_paramIndex, 1 - 0.03f * float(i));
        test.Update(0.1f);
        // The server goes first, so that its values are in the store. test.time has already moved
        // on, hence the 0.1 taken off for the start.
        client->Update(test.place, test.time - 0.1f, test.time);
        const float height = client->GetPose(test.place)->GetLocalTransforms()[0].position.z;
        EXPECT_NEAR(height, test.GetHeight(), 10) << "after " << i << " updates";
    }
    // Makes sure that there was a blend to follow; two instances resting at 0 would agree as well.
    EXPECT_GT(test.GetHeight(), 500);
}

namespace {

// A state with a clip, and one that searches. The script's answer leads to one of them.
struct StateTest : MatchingTest {
    StateTest() {
        auto* state = new CFloatAnimParameter;
        state->m_name = "state";
        // -1 leads to no state. The least value is lowered with it so that it lies within the
        // parameter's range.
        state->m_fMinValue = state->m_fDefaultValue = -1;
        parameter = AddParameter(state);
        AddGroup();
    }
    // `resets` goes to the transitions in both directions. State 0 is the clip and state 1 the
    // searching node, in the order of the list below.
    void Begin(float speed, bool resets = true) { // of the clip
        AddSequence("clip", 0, 1, true).motion = {speed, 0, 0, 0};
        CSequenceUpdateNode& clip = AddLoop(model.m_Sequences.Count() - 1);
        clip.m_duration = 1;
        for (auto& transition : AddStateMachine({&clip, &node}, "state", 0.4f).m_transitionData)
            transition.m_bReset = resets;
    }
    // Asks for the state during a single update and then takes the request back, so that it starts
    // one transition. It uses up 0.05 seconds.
    void Enter(int state) {
        SetParameter(parameter, float(state));
        Update(0.05f);
        SetParameter(parameter, -1.0f);
    }
    CAnimParamHandle parameter;
};

} // namespace

TEST(MotionMatching, ACharacterSpeedsUpWhileItsStateBegins) {
    for (const float speedOfClip : {0.0f, 40.0f}) {
        StateTest test;
        test.AddMotion(0, {100, 0, 0, 0});
        test.Begin(speedOfClip);
        test.Update();
        test.Enter(1);
        float before = speedOfClip;
        for (int i = 0; i < 12; ++i) {
            test.Update(0.05f);
            test.GetInstance().UpdateRootMotion();
            const float speed = test.GetInstance().GetRootMotionDelta().x / 0.05f;
            // Allows a gain between -0.5 and 26.5 per update: hardly ever slower, and no jump.
            // Spread over 0.4 seconds, a gain of 100 is 12.5 per update.
            EXPECT_NEAR(speed - before, 13, 13.5f) << speedOfClip << " after " << i << " updates";
            before = speed;
        }
        EXPECT_NEAR(before, 100, 0.1f);
    }
}

TEST(MotionMatching, NobodyBlendsOutOfWhatPlayedLongAgo) {
    for (const bool resets : {true, false}) {
        Wire wire;
        StateTest test;
        test.params.m_pNetVarStore = &wire;
        test.AddMotion(0);
        test.AddMotion(10);
        test.node.m_bSearchEveryTick = true;
        test.Begin(0, resets);
        test.Update();
        AnimGraphInstanceCreateParams_t params = test.params;
        params.m_bIsClient = true;
        params.m_flStartTime = test.time;
        const CSmartPtr<CAnimationGraphInstance> client = test.binding.CreateInstance(params);
        float height = 0; // as clients see it
        // Brings the client up to the server's time and compares. It has to follow each update of
        // the server, also the one inside Enter, or the client misses 0.05 seconds.
        const auto compare = [&] {
            client->Update(test.place, test.time - 0.05f, test.time);
            height = client->GetPose(test.place)->GetLocalTransforms()[0].position.z;
            EXPECT_NEAR(height, test.GetHeight(), 10) << resets << " " << test.time;
        };
        // The node plays the motion at 1000, rests for a second while the clip plays, and comes
        // back wanting the motion at 0.
        for (const auto& [state, wanted] : {std::pair{1, 10.0f}, {0, 10.0f}, {1, 0.0f}}) {
            CTestMetric::s_wanted = wanted;
            test.Enter(state);
            compare();
            for (int i = 0; i < 20; ++i) {
                test.Update(0.05f), compare();
                // The clip and the wanted motion are both near 0, so any height must come from the
                // motion that played before the rest.
                if (wanted == 0) EXPECT_LT(height, 10) << resets << " " << test.time;
            }
        }
    }
}

TEST(MotionMatching, ClientsAreAsFastAsBeforeWhenTheMotionChanges) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0, {100, 0, 0, 0});
    test.AddMotion(10, {300, 0, 0, 0});
    test.params.m_bIsClient = true;
    CAnimUpdateContext& context = test.Context();
    context.GetSettings().m_bGraphNetworked = true;
    uint8_t changes = 0;
    // Plays the network's part. The count comes first, so that the old selection is kept before
    // its bytes are overwritten, and the start time last, when the index and the cycle's zero time
    // are in place.
    const auto receiveMotion = [&](uint32_t motion) {
        const auto vars = test.graph->GetInstanceLayout()->m_NetVars.GetVars();
        const std::span<std::byte> data = context.GetInstanceData().GetBytes();
        vars[0].m_callback(context, &++changes);
        std::memcpy(&data[vars[1].m_nDataOffset], &motion, sizeof motion);
        std::memcpy(&data[vars[2].m_nDataOffset], &test.time, sizeof test.time);
        vars[4].m_callback(context, &test.time);
    };
    receiveMotion(0);
    for (int i = 0; i < 5; ++i) test.Update();
    receiveMotion(1);
    // The old speed less the new one. Added to the new motion's 300, it lets the client start at
    // the 100 it had.
    EXPECT_NEAR(test.Selection().m_vecVelocityCorrection.x, 100 - 300, 0.1f);
}

TEST(RotationCorrection, IsUsedUpOnTheWay) {
    // 30 degrees over a way of 2 make 15 for a way of 1. The motion's own turn of 7 has the factor
    // 0 and doesn't count until the correction is used up.
    RotationCorrection_t correction{30, 0, 2, -1};
    for (float expected : {15, 15, 7}) { // the third way has the motion's own turn
        EXPECT_FLOAT_EQ(correction.Apply(7, 1, 0), expected);
        correction.Consume(1, 0);
    }
    // Here time is the measure. The 1 that is left is half of the step of 2, so half of the turn
    // of 4 counts, doubled, and the whole 10 is added: 14.
    EXPECT_FLOAT_EQ((RotationCorrection_t{10, 2, -1, 1}.Apply(4, 0, 2)), 0.5f * 2 * 4 + 10);
    EXPECT_FLOAT_EQ(RotationCorrection_t().Apply(4, 1, 1), 4);
}

TEST(MotionMatching, ToolsSeeWhyAMotionWasChosen) {
    MatchingTest test;
    test.AddGroup();
    test.AddMotion(0);
    test.AddMotion(10);
    // Features are stored with the mean taken off. A stored 10 therefore stands for 110, and a
    // wanted 0 is searched as -100.
    test.node.m_metrics[0]->m_means = {100};
    CTestMetric::s_wanted = 0;
    test.Update();
    const CMotionMatchingAnimNodeInstance inspector(test.node, test.Context());
    EXPECT_EQ(inspector.GetConfigCount(0), 2);
    EXPECT_EQ(inspector.GetConfigCount(-1), 0);
    EXPECT_EQ(inspector.GetMotionFirstConfig({0, 1}), (ConfigIndex{0, 1}));
    EXPECT_EQ(inspector.GetCurrentSelection(), (ConfigIndex{0, 0}));
    EXPECT_NEAR(inspector.GetSampleFeatures(0, {0, 1}, 0, true)[0], 10, 0.1f);
    EXPECT_NEAR(inspector.GetSampleFeatures(0, {0, 1}, 0, false)[0], 110, 0.1f);
    EXPECT_THAT(inspector.GetQueryFeatures(0, false), ElementsAre(0));
    EXPECT_THAT(inspector.GetQueryFeatures(1, false), ElementsAre());
    // The query at -100 and the sample at 10 are 110 apart. For the first motion it is 100, which
    // is why that one was chosen.
    EXPECT_NEAR(inspector.GetSampleCost({0, 1}, 0), 110 * 110, 50);
    const IMotionMetricInstance* metric = inspector.GetMetricInstance(0);
    EXPECT_EQ(metric->GetMean(0), 100);
    EXPECT_EQ(metric->GetMean(1), 0) << "it has one number";
}
