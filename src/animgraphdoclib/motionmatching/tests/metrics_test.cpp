/*
 * Checks the numbers that metrics measure, the settings that their evaluators receive, and how
 * metrics of old documents are turned into blocked spans. For the numbers the fixture builds a
 * motion of one sequence by hand, without compiling, and asks a metric for its features at a
 * cycle. The sequences move and turn evenly, so the expected values can be worked out from
 * distance, angle and duration. The later tests go through the node again, with groups and metrics
 * as a document has them.
 */
#include "animgraphdoclib/motionmatching/motionmetrics.h"
#include "animgraphdoclib/motionmatching/motionsample.h"
#include "animgraphdoclib/subgraphnode.h"
#include "motiontest.h"
#include "reflection/attributes.h"
#include "standin/testworkspace.h"

#include <cmath>

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

// One motion at a time.
struct MotionMetrics : MotionTest {
    CMotionGraph graph;
    CMotionGraphConfig config;

    void SetMotion(bool loop, float duration, const PositionAndYaw_t& motion) {
        // Leaves the new sequence as the only one, which makes 0 the right handle below.
        model.m_Sequences.clear();
        AddSequence("motion", duration, motion);
        auto* root = new CMotionNodeSequence;
        root->m_hSequence = 0;
        graph.m_pRootNode = root;
        graph.m_bLoop = loop;
        // The configuration has its own duration, which some tests change afterwards without
        // touching the sequence.
        config.m_flDuration = duration;
    }
    std::vector<float> Compute(const CAnimGraphDoc_MotionMetric& metric, float cycle) {
        // A new context for each call, so that changes made to the graph or the model between two
        // checks are seen.
        CMotionSampleContext sample(model);
        sample.SetMotion(graph, config);
        // Starts with a value that no test expects, so a feature that the metric fails to write is
        // noticed.
        std::vector<float> features(size_t(metric.GetDimensionCount()), 1e9f);
        metric.ComputeFeatures(sample, cycle, features);
        return features;
    }
};

// Pointwise also compares the lengths, so the list must name exactly as many values as the metric
// has dimensions.
#define EXPECT_FEATURES(metric, cycle, ...)                                                                            \
    EXPECT_THAT(Compute(metric, cycle), Pointwise(FloatNear(0.02f), std::vector<float>{__VA_ARGS__}))

TEST_F(MotionMetrics, DistancesFollowTheWay) {
    // One second has 30 samples and so 29 steps of 10 units. The case with a distance of 2 ends
    // within a step and needs interpolation.
    SetMotion(false, 1, {290, 0, 0, 0}); // 10 from sample to sample
    CSequenceDistanceHelper once(graph, config, model);
    graph.m_bLoop = true;
    CSequenceDistanceHelper loop(graph, config, model);
    EXPECT_EQ(once.GetSampleCount(), 30);
    struct Case {
        float cycle, distance;
        float end, endOfLoop;
    } cases[] = {
        {0.5f, 0, 0.5f, 0.5f},
        {0.5f, 29, 0.6f, 0.6f},
        {0.5f, -29, 0.4f, 0.4f},
        {0.5f, 2, 0.5f + 2 / 290.0f, 0.5f + 2 / 290.0f},
        {0.5f, 290, 1, 1.5f},
        {0.5f, -290, 0, -0.5f},
        {1, 29, 1, 1.1f},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.distance);
        // Without a loop the way ends at cycle 0 or 1; in a loop the result counts whole rounds,
        // so 290 from the middle is 1.5.
        EXPECT_NEAR(once.GetCycleAtDistance(c.cycle, c.distance, false), c.end, 1e-4f);
        EXPECT_NEAR(loop.GetCycleAtDistance(c.cycle, c.distance, true), c.endOfLoop, 1e-4f);
        // The inverse must give the distance back, with its sign, also across the end of the loop.
        EXPECT_NEAR(loop.GetDistanceBetweenCycles(c.cycle, c.endOfLoop), c.distance, 0.01f);
        EXPECT_NEAR(loop.GetDistanceBetweenCycles(c.endOfLoop, c.cycle), -c.distance, 0.01f);
    }

    SetMotion(true, 1, {1e-6f, 0, 0, 0}); // would go round for ever
    // 100 units would take 10^8 rounds, so the helper has to give up on the way. Where it stops is
    // left open, as long as it got far.
    EXPECT_GT(CSequenceDistanceHelper(graph, config, model).GetCycleAtDistance(0, 100, true), 50);
    // None of these durations gives samples to measure with: 0.03 is shorter than the 1/30 of a
    // second between two of them. The cycle then stays where it was and the distance is 0.
    for (float duration : {0.0f, 0.03f, -1.0f, NAN, FLT_MAX}) {
        config.m_flDuration = duration;
        CSequenceDistanceHelper none(graph, config, model);
        EXPECT_EQ(none.GetCycleAtDistance(0.3f, 10, true), 0.3f);
        EXPECT_EQ(none.GetDistanceBetweenCycles(0.3f, 0.6f), 0);
    }
}

TEST_F(MotionMetrics, MovementNow) {
    CAnimGraphDoc_CurrentVelocityMetric velocity;
    CAnimGraphDoc_CurrentRotationVelocityMetric rotation;
    for (bool loop : {false, true}) {
        // In two seconds 100 and 40 units are 50 and 20 a second, and 180 degrees are 90. The
        // height doesn't count.
        SetMotion(loop, 2, {100, 40, 8, 180});
        for (float cycle : {0.0f, 0.5f, 1.0f}) {
            EXPECT_FEATURES(velocity, cycle, 50, 20);
            EXPECT_FEATURES(rotation, cycle, 90); // degrees a second
        }
    }
    // Too short to measure a turn, which must give 0 and not 180 / 0.02 = 9000 degrees a second.
    SetMotion(false, 0.02f, {0, 0, 0, 180});
    EXPECT_FEATURES(rotation, 0.5f, 0);
    SetMotion(true, FLT_MAX, {0, 0, 0, 180}); // stands still
    EXPECT_FEATURES(rotation, 0.5f, 0);
}

TEST_F(MotionMetrics, TheWayAhead) {
    CAnimGraphDoc_PathMetric path;
    // Given out of order, but the features come sorted by time.
    path.m_pathSamples = {1, -0.5f, 0.5f};
    SetMotion(false, 2, {100, 0, 0, 0});
    EXPECT_FEATURES(path, 0.7f, -50, 0, 50, 0, 100, 0); // goes on behind its end
    // The motion makes 50 units a second, less than this minimum, so it isn't continued behind its
    // end. At 0.7 of 100 units 30 are left, and both points ahead stop there.
    path.m_flMinExtrapolationSpeed = 60;
    EXPECT_FEATURES(path, 0.7f, -50, 0, 30, 0, 30, 0);
    SetMotion(true, 2, {100, 0, 0, 0});
    EXPECT_FEATURES(path, 0.7f, -50, 0, 50, 0, 100, 0);

    CAnimGraphDoc_FutureFacingMetric facing;
    SetMotion(false, 2, {200, 0, 0, 180});
    // 180 degrees in two seconds make a quarter turn in one. At the end there is nothing left to
    // turn, so the next line expects straight ahead.
    EXPECT_FEATURES(facing, 0.25f, 0, 1);
    EXPECT_FEATURES(facing, 1, 1, 0);
    SetMotion(false, 2, {0, 0, 0, 180}); // turns in place
    EXPECT_FEATURES(facing, 0, 0, 1);
    // Half a second is left, which is enough for 45 degrees.
    EXPECT_FEATURES(facing, 0.75f, std::sqrt(0.5f), std::sqrt(0.5f));

    CAnimGraphDoc_FutureVelocityMetric velocity;
    SetMotion(true, 2, {200, 0, 0, 180});
    // 100 units a second, seen after a quarter turn, point to the side.
    EXPECT_FEATURES(velocity, 0, 0, 100);
    velocity.m_eMode = VelocityMetricMode::DirectionOnly;
    EXPECT_FEATURES(velocity, 0, 0, 1);
    velocity.m_eMode = VelocityMetricMode::MagnitudeOnly;
    EXPECT_FEATURES(velocity, 0, 100);
}

TEST_F(MotionMetrics, BonesAndFeet) {
    CAnimGraphDoc_BonePositionMetric position;
    CAnimGraphDoc_BoneVelocityMetric velocity;
    SetMotion(false, 2, {});
    EXPECT_FEATURES(position, 0.5f, 0, 0, 0); // of no bone
    EXPECT_FEATURES(velocity, 0.5f, 0, 0, 0);
    position.m_boneName = velocity.m_boneName = "root";
    EXPECT_EQ(position.GetName(), "Bone Position (root)");
    // Half of two seconds is one second, at which the root is 60 high and rises by 60 a second.
    EXPECT_FEATURES(position, 0.5f, 0, 0, 60);
    EXPECT_FEATURES(velocity, 0.5f, 0, 0, 60);

    CFootDefinition foot;
    foot.m_name = "left";
    foot.m_ankleBoneName = "root";
    foot.m_vHeelOffset = {-4, 0, 0};
    foot.m_vBallOffset = {8, 0, 5};
    model.m_Feet = {foot, foot};
    // Only the second foot has its heel above its ball, so the result tells which of the two was
    // used.
    model.m_Feet[1].m_vHeelOffset.z = 9;
    CAnimGraphDoc_FootPositionMetric place;
    place.m_feet = {"left", "third"};
    EXPECT_FEATURES(place, 0, 8, 0, 5, 0, 0, 0); // the last one of that name stands on its toes
    model.m_Feet.pop_back();
    EXPECT_FEATURES(place, 0, 9, 0, 0, 0, 0, 0); // 13 ahead of the heel

    CAnimGraphDoc_FootCycleMetric cycle;
    cycle.m_feet = {"third", "left"};
    // The sequence has no foot motion yet, so a foot that exists gives the same as one that
    // doesn't.
    EXPECT_FEATURES(cycle, 0, 1, 0, 1, 0);
    CFootStride stride;
    stride.m_definition.m_stanceCycle.m_flCycle = 0;
    CFootMotion& motion = static_cast<CEvenMotion&>(*model.m_Sequences[0]).feet.emplace_back();
    motion.m_strides = {stride};
    // A single stride from cycle 0 is a quarter done here, which is 90 degrees on the circle.
    EXPECT_FEATURES(cycle, 0.25f, 1, 0, 0, 1);
}

TEST_F(MotionMetrics, WhatIsLeft) {
    CAnimGraphDoc_DistanceRemainingMetric distance;
    CAnimGraphDoc_TimeRemainingMetric time;
    CAnimGraphDoc_StepsRemainingMetric steps;
    SetMotion(false, 2, {1000, 0, 0, 0});
    EXPECT_FEATURES(distance, 0.75f, 250);
    // 400 units are left, but the metric stops at 300.
    EXPECT_FEATURES(distance, 0.6f, 300);
    EXPECT_FEATURES(time, 0.25f, 1.5f);
    EXPECT_FEATURES(steps, 0.7f, 1);
    EXPECT_FEATURES(steps, 0.8f, 0);
    time.m_bMatchByTimeRemaining = true;
    EXPECT_FEATURES(time, 0.25f, 1);
    // A loop doesn't come to an end, so the values stay at their limits however late the cycle.
    graph.m_bLoop = true;
    EXPECT_FEATURES(distance, 0.75f, 300);
    EXPECT_FEATURES(time, 0.9f, 1);
    EXPECT_FEATURES(steps, 0.9f, 1);
    SetMotion(true, 2, {});
    // A loop that stays in place has no way left, and no steps either.
    EXPECT_FEATURES(distance, 0.75f, 0);
    EXPECT_FEATURES(steps, 0.1f, 0);
}

TEST_F(MotionMetrics, EvaluatorsGetTheSettings) {
    AddSequence("walk", 1, {90, 0, 0, 0});
    AddSequence("run", 1, {300, 0, 0, 0});
    CAnimGraphDoc_MotionItemGroup& group = AddGroup();
    // The group doesn't use "run", so its speed must not count for the target speed. The other two
    // names have no usable speed: one sequence is missing, the other has absurd values.
    for (const char* name : {"walk", "missing", "endless"}) AddMotion(group, name);
    AddSequence("endless", 1e30f, {1e33f, 0, 0, 0}); // as a damaged model may have it
    model.m_Feet.push_back({.m_name = "left"});
    model.m_Feet.push_back({.m_name = "left"});
    CAnimGraphDoc_CompileContext context(*document, *CompileAnimGraph(*document, &model), &model);
    auto make = [&]<class Evaluator>(const CAnimGraphDoc_MotionMetric& metric, CSmartPtr<Evaluator>& result) {
        result = dynamic_cast<Evaluator*>(metric.CreateEvaluator({context, node}).Get());
        ASSERT_TRUE(result);
        // The evaluator and the metric must agree on the number of columns, or the features of the
        // metrics behind it would be read from the wrong place.
        EXPECT_EQ(result->GetDimensionCount(), metric.GetDimensionCount());
    };

    CAnimGraphDoc_FutureVelocityMetric velocity;
    CSmartPtr<CFutureVelocityMetricEvaluator> velocityEvaluator;
    make(velocity, velocityEvaluator);
    // The speed of "walk" alone. With the automatic speed off, the setting of 150 is used as it
    // stands.
    EXPECT_NEAR(velocityEvaluator->m_flTargetSpeed, 90, 0.1f);
    velocity.m_bAutoTargetSpeed = false;
    velocity.m_flWeight = 4;
    make(velocity, velocityEvaluator);
    EXPECT_EQ(velocityEvaluator->m_flTargetSpeed, 150);
    EXPECT_EQ(velocityEvaluator->m_flWeight, 4);

    CAnimGraphDoc_DistanceRemainingMetric distance;
    CSmartPtr<CDistanceRemainingMetricEvaluator> distanceEvaluator;
    distance.m_flMaxGoalOvershootScale = 0.5f;
    make(distance, distanceEvaluator);
    // A scale below 1 is raised to 1.
    EXPECT_EQ(distanceEvaluator->m_flMaxGoalOvershootScale, 1);

    CAnimGraphDoc_StepsRemainingMetric steps;
    CSmartPtr<CStepsRemainingMetricEvaluator> stepsEvaluator;
    steps.m_feet = {"right", "left"};
    steps.m_flWeight = 4;
    make(steps, stepsEvaluator);
    // The foot that is missing keeps its place as -1, and of two with the same name the last is
    // taken. The foot cycle metric below takes the first.
    EXPECT_THAT(stepsEvaluator->m_footIndices, ElementsAre(-1, 1));
    EXPECT_EQ(stepsEvaluator->m_flWeight, 0);

    CAnimGraphDoc_FootCycleMetric cycle;
    CSmartPtr<CFootCycleMetricEvaluator> cycleEvaluator;
    cycle.m_feet = {"left"};
    make(cycle, cycleEvaluator);
    EXPECT_THAT(cycleEvaluator->m_footIndices, ElementsAre(0));
}

// --- Old files ------------------------------------------------------------------------------------------

TEST_F(MotionMetrics, OldMetricsBecomeBlockedSpans) {
    // A minimum time t blocks the last t / duration of the cycle: 0.3 of 1.2 seconds is 0.25,
    // starting at 0.75, and a shorter animation is blocked as a whole. The feet step at 0.1, 0.35,
    // 0.6 and 0.85, so requiring one step blocks from 0.85 on and requiring two from 0.6 on. More
    // steps than there are, or a negative number, block nothing.
    struct Case {
        float duration;
        float time, steps; // that have to be left; 0: there is no such metric
        std::vector<std::pair<float, float>> spans;
    } cases[] = {
        {1.2f, 0.3f, 0, {{0.75f, 0.25f}}},
        {0.2f, 0.3f, 0, {{0, 1}}},
        {1, 0, 1, {{0.85f, 0.15f}}},
        {1, 0, 2, {{0.6f, 0.4f}}},
        {1, 0, 5, {}},
        {1, 0, -1, {}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.steps);
        model.m_Sequences.clear();
        model.m_Feet = {{.m_name = "left"}, {.m_name = "right"}};
        CEvenMotion& sequence = AddSequence("walk", c.duration);
        for (const std::vector<float>& cycles : {std::vector{0.1f, 0.6f}, std::vector{0.35f, 0.85f}}) {
            CFootMotion& foot = sequence.feet.emplace_back();
            for (float cycle : cycles) foot.m_strides.emplace_back().m_definition.m_stanceCycle.m_flCycle = cycle;
        }
        node.m_groups.clear();
        node.m_metrics.clear();
        CAnimGraphDoc_MotionItemGroup& group = AddGroup();
        const CAnimGraphDoc_MotionItem& motion = AddMotion(group, "walk");
        CAnimGraphDoc_MotionItem& loop = AddMotion(group, "walk");
        loop.m_bLoop = true;
        // Without this animation the old metric can't be converted for the whole node, so it has
        // to wait, and the motions that are found must not get their spans early.
        CAnimGraphDoc_SequenceMotionItem& other = AddMotion(group, "missing");

        AddMetric<CAnimGraphDoc_BlockSelectionMetric>();
        const auto& kept = AddMetric<CAnimGraphDoc_CurrentVelocityMetric>();
        if (c.time != 0) AddMetric<CAnimGraphDoc_TimeRemainingMetric>().m_flMinTimeRemaining = c.time;
        if (c.steps != 0) {
            auto& steps = AddMetric<CAnimGraphDoc_StepsRemainingMetric>();
            steps.m_feet = {"left", "right"};
            steps.m_flMinStepsRemaining = c.steps;
        }
        EXPECT_TRUE(node.UpgradeData(&model)); // the block metric
        EXPECT_EQ(node.m_metrics.Count(), 2);  // the length of an animation isn't known yet
        EXPECT_TRUE(motion.m_blockSpans.IsEmpty());
        other.m_sequenceName = "walk";
        EXPECT_TRUE(node.UpgradeData(&model));
        // A second upgrade finds nothing to do, so spans aren't added twice.
        EXPECT_FALSE(node.UpgradeData(&model));
        EXPECT_THAT(node.m_metrics, ElementsAre(&kept));
        ASSERT_EQ(motion.m_blockSpans.size(), c.spans.size());
        for (size_t i = 0; i < c.spans.size(); ++i) {
            EXPECT_NEAR(motion.m_blockSpans[i]->m_fStartCycle, c.spans[i].first, 1e-5f);
            EXPECT_NEAR(motion.m_blockSpans[i]->m_fDuration, c.spans[i].second, 1e-5f);
        }
        // A loop has no end to keep away from.
        EXPECT_TRUE(loop.m_blockSpans.IsEmpty());
    }
}

TEST_F(MotionMetrics, OldMetricsOfSubGraphsKnowWhatTheirAnimationsAreCalledHere) {
    TestWorkspace workspace{{"content/village/moves.ksubgrph",
                             "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                             "format:animgraph27:version{b058fa1e-3b40-478f-b497-e4623b7bfc02} -->\n{ _class = "
                             "\"CAnimGraphDoc_SubGraph\" }"}};
    auto* moves = document->m_nodeManager.CreateNode<CAnimGraphDoc_SubGraphNode>();
    moves->SetSubGraphFilename("moves.ksubgrph");
    moves->ReloadSubGraph();
    ASSERT_TRUE(moves->GetSubGraph());
    // Inside the subgraph the animation is called "walk", in the graph around it "guard_walk", and
    // the model knows only the second name.
    moves->m_animNameMap.Value(moves->m_animNameMap.FindOrInsert("walk", HashString("walk"))) = "guard_walk";

    AddSequence("guard_walk", 1.2f);
    AddMotion(AddGroup(), "walk");
    AddMetric<CAnimGraphDoc_TimeRemainingMetric>();
    // The copy has the same group and metric as the graph's own node, so only the place where it
    // stands can make the results differ.
    const auto* inside =
        dynamic_cast<CAnimGraphDoc_MotionMatchingNode*>(moves->GetSubGraph()->m_nodeManager.AddNodeCopy(node));
    // Has to reach the nodes inside the subgraph and take its map of names along, or the length of
    // "walk" would remain unknown there.
    document->UpgradeData(&model);
    EXPECT_TRUE(inside->m_metrics.IsEmpty());
    EXPECT_EQ(inside->m_groups[0]->m_motions[0]->m_blockSpans.Count(), 1);
    EXPECT_EQ(node.m_metrics.Count(), 1); // the graph's own has no "walk"
}
