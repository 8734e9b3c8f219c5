/*
 * Compiles small motion matching nodes and checks the data set, the weights and the messages that
 * come out. A test fills the fixture's model with sequences and its node with groups, motions and
 * metrics, calls Compile() and reads the compiled node. The expected messages are those of the
 * latest compilation, so a test can break and mend the same node step by step. One test goes
 * further and plays the compiled graph to see which motion gets selected.
 */
#include "animgraph/graphinstance.h"
#include "animgraphdoclib/motionmatching/motionmetrics.h"
#include "animgraphdoclib/nodes/finalpose.h"
#include "motiontest.h"
#include "schemalib/serialize.h"

using testing::ElementsAre;
using testing::HasSubstr;

// Pins the layout of the columns. Velocity takes two, the bone position three, the foot cycle none
// and the remaining distance one. That makes six, and two columns of weight 0 fill the row up to
// 8.
TEST_F(MotionTest, EveryMetricHasItsColumns) {
    AddSequence("walk", 1);
    AddMotion(AddGroup(), "walk");
    AddMetric<CAnimGraphDoc_CurrentVelocityMetric>().m_flWeight = 1;
    AddMetric<CAnimGraphDoc_BonePositionMetric>().m_flWeight = 2;
    // An empty place in the list is skipped: five entries give four compiled metrics.
    node.m_metrics.push_back(nullptr);
    AddMetric<CAnimGraphDoc_FootCycleMetric>(); // without feet it measures nothing
    AddMetric<CAnimGraphDoc_DistanceRemainingMetric>().m_flWeight = 3;
    const CMotionMatchingUpdateNode* matching = Compile();
    ASSERT_TRUE(matching);
    EXPECT_EQ(matching->m_dataSet.m_nDimensionCount, 8);
    EXPECT_THAT(matching->m_weights, ElementsAre(1, 1, 2, 2, 2, 3, 0, 0));
    std::vector<int> starts;
    for (const auto& metric : matching->m_metrics) starts.push_back(metric->m_nDimensionStartIndex);
    // The foot cycle metric has no columns, so it and the metric after it both start at 5.
    EXPECT_THAT(starts, ElementsAre(0, 2, 5, 5));
    EXPECT_THAT(messages, ElementsAre());
}

TEST_F(MotionTest, MotionsAreSampledForAllValuesOfTheirParameters) {
    // A parameter with n steps gives n + 1 values, so 5 steps from 1 to 2 are six values 0.2
    // apart. The first parameter changes slowest. Zero steps give the minimum alone, one step
    // gives the minimum twice, and a negative number leaves the motion without configurations.
    // Without parameters there is one configuration, with zeros as its values.
    struct Case {
        std::vector<int> steps; // of each parameter
        std::vector<std::array<float, 2>> values;
    } cases[] = {
        {{}, {{0, 0}}},
        {{5}, {{1, 0}, {1.2f, 0}, {1.4f, 0}, {1.6f, 0}, {1.8f, 0}, {2, 0}}},
        {{2, 1}, {{1, 1}, {1, 1}, {1.5f, 1}, {1.5f, 1}, {2, 1}, {2, 1}}},
        {{0, 2}, {{1, 1}, {1, 1.5f}, {1, 2}}},
        {{2, -1}, {}},
    };
    AddSequence("short", 0.05f);
    AddSequence("walk", 0.25f);
    AddMetric<CAnimGraphDoc_CurrentVelocityMetric>();
    CAnimGraphDoc_MotionItemGroup& group = AddGroup();
    AddMotion(group, "short");
    CAnimGraphDoc_MotionItem& motion = AddMotion(group, "walk");
    for (const Case& c : cases) {
        // The motion is used again for each case, so the parameters of the last one have to go.
        motion.m_paramManager.m_params.clear();
        for (int steps : c.steps) {
            CAnimGraphDoc_MotionParameter& parameter = *motion.m_paramManager.AddParameter();
            parameter.m_flMinValue = 1;
            parameter.m_flMaxValue = 2;
            parameter.m_nSamples = steps;
        }
        const CMotionMatchingUpdateNode* matching = Compile();
        ASSERT_TRUE(matching);
        const CMotionGraphGroup& compiledGroup = matching->m_dataSet.m_groups[0];
        std::vector<std::array<float, 2>> values;
        for (const CMotionGraphConfig& config : compiledGroup.m_motionGraphConfigs) {
            const bool isWalk = config.m_nMotionIndex == MotionIndex{0, 1};
            // The sequence of 0.25 seconds is long enough for two samples, the one of 0.05 seconds
            // for one.
            EXPECT_EQ(config.m_nSampleCount, isWalk ? 2 : 1);
            if (isWalk) values.push_back({config.m_paramValues[0], config.m_paramValues[1]});
        }
        EXPECT_EQ(values, c.values);
        // The only configuration of the short motion has index 0, so those of the walk start at 1,
        // even when there are none.
        EXPECT_EQ(compiledGroup.m_motionGraphs[1]->m_nConfigStartIndex, 1);
        EXPECT_EQ(compiledGroup.m_motionGraphs[1]->m_nConfigCount, int(c.values.size()));
        // One entry for each sample: with 5 steps that is 1 + 2 * 6 = 13.
        EXPECT_EQ(compiledGroup.m_sampleToConfig.Count(), 1 + 2 * int(c.values.size()));
        // Even without configurations of the walk the group stays valid, as the short motion
        // remains.
        EXPECT_TRUE(matching->m_dataSet.IsGroupValid(0));
    }
}

// The speeds are 50 and 150, so the mean is 100 and the deviation 50, and the groups become -1 and
// 1. Normalising each group by itself would hide the difference between them. Nothing moves
// sideways, and that column with its deviation of 0 must come out as 0.
TEST_F(MotionTest, FeaturesAreNormalisedOverAllGroups) {
    AddSequence("slow", 1, {50, 0, 0, 0});
    AddSequence("fast", 1, {150, 0, 0, 0});
    CAnimGraphDoc_MotionItemGroup& slow = AddGroup();
    // Blocks the cycles from 0.2 to 0.5.
    AddMotion(slow, "slow").AddBlockSpan(0.2f, 0.3f);
    AddMotion(AddGroup(), "fast");
    AddMetric<CAnimGraphDoc_CurrentVelocityMetric>();
    // Gives eleven samples of the one second, a tenth of a cycle apart.
    node.m_flSampleRate = 1 / 11.0f;
    const CMotionMatchingUpdateNode* matching = Compile();
    ASSERT_TRUE(matching);
    EXPECT_THAT(matching->m_metrics[0]->m_means, ElementsAre(100, 0));
    EXPECT_THAT(matching->m_metrics[0]->m_standardDeviations, ElementsAre(50, 0));

    const auto& groups = matching->m_dataSet.m_groups;
    float features[4];
    groups[0].m_searchDB.DecodeSample(3, features);
    EXPECT_THAT(features, ElementsAre(-1, 0, 0, 0));
    groups[1].m_searchDB.DecodeSample(3, features);
    EXPECT_THAT(features, ElementsAre(1, 0, 0, 0));

    int selectable = 0; // all but samples 2 to 5, and the last two
    for (int count : groups[0].m_searchDB.m_rootNode.m_selectableSamples) selectable += count;
    // Of eleven samples four are blocked and two are at the end, which leaves 0, 1, 6, 7 and 8.
    // The blocked ones keep their place in the database.
    EXPECT_EQ(selectable, 5);
    EXPECT_EQ(groups[0].m_searchDB.m_codeIndices.Count(), 11);
}

TEST_F(MotionTest, TheSameDocumentGivesTheSameDatabase) {
    AddSequence("walk", 20, {900, 300, 0, 720});
    AddMotion(AddGroup(), "walk");
    AddMetric<CAnimGraphDoc_PathMetric>().m_pathSamples = {0.5f, 1};
    AddMetric<CAnimGraphDoc_DistanceRemainingMetric>();
    auto save = [&] {
        KeyValues3 saved;
        CUtlString error;
        const CMotionMatchingUpdateNode* matching = Compile();
        EXPECT_TRUE(matching && SaveObject(matching->m_dataSet, saved, &error)) << error;
        return saved;
    };
    const KeyValues3 first = save();
    // Moves the shared random generator on between the two compilations, so a database that
    // depended on its state would differ. The second draw shows that compiling doesn't set the
    // generator back either.
    const int drawn = RandomInt(0, 0x7fffffff);
    EXPECT_TRUE(first.IsEqual(save()));
    EXPECT_NE(RandomInt(0, 0x7fffffff), drawn); // new ids don't repeat after a compile
}

// A misspelt animation stands still in the bind pose, and nobody can say whether a group fits whose condition is gone.
TEST_F(MotionTest, OnlyMotionsThatExistAndMayPlayAreChosen) {
    AddSequence("idle", 1, {});
    AddSequence("walk", 1);
    AddMetric<CAnimGraphDoc_CurrentVelocityMetric>();
    CAnimGraphDoc_MotionItemGroup& crouched = AddGroup();
    AddMotion(crouched, "walk");
    crouched.m_conditions.AddCondition("CAnimGraphDoc_ParameterCondition"); // of a parameter that was deleted
    crouched.m_conditions.AddCondition("CAnimGraphDoc_OrCondition");        // which holds
    CAnimGraphDoc_MotionItemGroup& group = AddGroup();
    for (const char* name : {"idel", "idle"}) AddMotion(group, name);
    auto* root = document->m_nodeManager.CreateNode<CAnimGraphDoc_RootNode>();
    // The graph is played below, so the node must be what the final pose shows.
    root->m_inputConnection = {node.m_nNodeID, node.GetOutputID(0)};
    node.SetOwner(document->GetOwner());

    ResourceBinding_t resource{.data = &model, .referenceCount = 1};
    CAnimGraphModelBinding binding;
    binding.m_pSharedData = CompileAnimGraph(*document, &model);
    EXPECT_THAT(messages,
                testing::UnorderedElementsAre(HasSubstr("Parameter missing from Parameter condition"),
                                              HasSubstr("The motions of group Unnamed Group never play"),
                                              HasSubstr("Cannot find sequence \"idel\"")));
    const CSmartPtr<CAnimationGraphInstance> instance(binding.CreateInstance({.m_hModel = AnimModelHandle(&resource)}));
    const auto* matching = dynamic_cast<const CMotionMatchingUpdateNode*>(
        binding.m_pSharedData->GetNodeByPath(GetNodePath(*document, node)));
    ASSERT_TRUE(instance && matching);
    // Two seconds in steps of a tenth, twice the length of the animation, so the choice has to
    // last beyond its end. Group 1 holds "idel" as configuration 0 and "idle" as configuration 1.
    for (int i = 0; i < 20; ++i) {
        instance->Update({}, float(i) / 10, float(i + 1) / 10);
        const MotionSelection& selection = matching->GetData(instance->GetContext()).m_currentSelection;
        EXPECT_EQ(selection.m_nConfigIndex.Get(), (ConfigIndex{1, 1})) << i;
    }
}

TEST_F(MotionTest, WhatCannotBeCompiledIsReported) {
    AddSequence("walk", 1);
    CAnimGraphDoc_MotionItemGroup& group = AddGroup();
    EXPECT_FALSE(Compile());
    EXPECT_THAT(messages, ElementsAre(HasSubstr("Motion Matching node requires at least one metric to work")));

    auto& path = AddMetric<CAnimGraphDoc_PathMetric>();
    EXPECT_FALSE(Compile()); // it has no points
    EXPECT_THAT(messages, ElementsAre(HasSubstr("requires at least one metric")));
    // Each point has two values, so 33 points make 66, while 32 would just fit.
    path.m_pathSamples.SetCount(33);
    EXPECT_FALSE(Compile());
    EXPECT_THAT(messages, ElementsAre(HasSubstr("more than 64 values")));
    path.m_pathSamples.SetCount(1);
    EXPECT_TRUE(Compile()); // without motions

    CAnimGraphDoc_SequenceMotionItem& motion = AddMotion(group, "walk");
    // No tag has this id. It is reported, but the node still compiles.
    motion.AddTagSpan(AnimTagID(5));
    EXPECT_TRUE(Compile());
    EXPECT_THAT(messages, ElementsAre("Motion Item walk has invalid tag span"));
    motion.m_tagSpans.clear();
    motion.m_sequenceName = "fly";
    const CMotionMatchingUpdateNode* matching = Compile();
    ASSERT_TRUE(matching);
    EXPECT_THAT(messages, ElementsAre(HasSubstr("Cannot find sequence \"fly\"")));
    // A sequence that the model lacks is no reason to fail either: its node stays, with -1 as the
    // sequence.
    const auto& root = matching->m_dataSet.m_groups[0].m_motionGraphs[0]->m_pRootNode;
    EXPECT_EQ(dynamic_cast<const CMotionNodeSequence&>(*root).m_hSequence, -1);

    motion.m_sequenceName = "walk";
    // 1001 values for each of four parameters are about 10^12 configurations, more than 32 bits
    // can count, so the limit has to hold before they are made.
    for (int i = 0; i < 4; ++i) motion.m_paramManager.AddParameter()->m_nSamples = 1000;
    EXPECT_FALSE(Compile());
    EXPECT_THAT(messages, ElementsAre(HasSubstr("Group Unnamed Group has too much motion")));
}
