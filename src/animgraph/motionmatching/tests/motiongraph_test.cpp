/*
 * Checks motion graphs made of sequences and one-dimensional blends: which children a parameter
 * picks, how long the result lasts, how far it moves and which tags it fires. MakeSequence and
 * MakeBlend build the trees, with a sequence's number telling the children apart. Some tests call
 * the graph directly with a span of cycles; others put it in a node and set values and cycle
 * through the preview instance, after which an update is needed before the pose shows them.
 */
#include "animgraph/nodes/tests/nodetest.h"

#include "animgraph/motionmatching/motiongraphnode.h"

using testing::ElementsAre;

namespace {

CSmartPtr<CMotionNodeSequence> MakeSequence(int sequence, float speed = 1) {
    CSmartPtr<CMotionNodeSequence> node(new CMotionNodeSequence);
    node->m_hSequence = sequence;
    node->m_flPlaybackSpeed = speed;
    return node;
}

CSmartPtr<CMotionNodeBlend1D> MakeBlend(const std::vector<float>& keys) { // item i plays sequence i
    CSmartPtr<CMotionNodeBlend1D> blend(new CMotionNodeBlend1D);
    blend->m_nParamIndex = 0;
    // The count is read before the item is added, so it is the item's own index.
    for (float key : keys) blend->m_blendItems.push_back({MakeSequence(blend->m_blendItems.Count()), key});
    return blend;
}

} // namespace

TEST(MotionBlend, TheParameterChoosesOneOrTwoChildren) {
    struct Case {
        std::vector<float> keys;
        float value;
        std::vector<std::pair<int, float>> plays; // a child and its weight
    } cases[] = {
        {{0, 1}, 0.25f, {{0, 0.75f}, {1, 0.25f}}},
        {{0, 1}, -1, {{0, 1}}},
        {{0, 1}, 2, {{1, 1}}},
        {{0, 1}, 1, {{1, 1}}},
        {{0, 5, 5}, 9, {{1, 1}}}, // the first of equal ones
        {{1, std::nextafter(std::nextafter(1.0f, 2.0f), 2.0f)}, std::nextafter(1.0f, 2.0f), {{0, 1}}},
        {{}, 1, {}},
    };
    // Between two keys the weights are linear: 0.25 gives 0.75 and 0.25. Beyond the ends, or right
    // on a key, one child has the full weight. The keys that are only two float steps apart count
    // as equal, so the value between them goes to the first and isn't split.
    for (const Case& c : cases) {
        SCOPED_TRACE(c.value);
        const CSmartPtr<CMotionNodeBlend1D> blend = MakeBlend(c.keys);
        const float parameters[4] = {c.value};
        std::vector<std::pair<int, float>> plays;
        // An entry that isn't needed has no child and is skipped. An empty blend has none at all.
        for (const auto& share : blend->FindBlendPair(parameters))
            if (share.child)
                plays.emplace_back(static_cast<const CMotionNodeSequence*>(share.child)->m_hSequence, share.weight);
        EXPECT_EQ(plays, c.plays);
        // Without a parameter no child is chosen, however many there are.
        blend->m_nParamIndex = -1;
        EXPECT_EQ(blend->FindBlendPair(parameters)[0].child, nullptr);
    }
}

TEST(MotionGraph, MovementAndDurationAreThoseOfTheBlend) {
    NodeTest test;
    test.AddSequence("walk", 0, 2).motion = {100, 0, 0, 0};
    test.AddSequence("run", 0, 1).motion = {300, 0, 0, 40};
    CMotionGraph graph;
    CMotionGraphConfig config;
    config.m_paramValues[0] = 0.5f;
    const MotionGraphSampleContext sample{&test.model, graph, config, {0.1f, 0.6f}};
    // A graph without a root reports -1 and doesn't move.
    EXPECT_EQ(graph.GetDuration(&test.model, config.m_paramValues), -1);
    EXPECT_EQ(graph.GetMovement(sample), CRootMotion());

    graph.m_pRootNode = MakeBlend({0, 1}).Get();
    // Half of 2 seconds and half of 1. The cycles 0.1 to 0.6 cover half of the blended motion, 200
    // along x and a yaw of 20, which makes 100 and 10.
    EXPECT_FLOAT_EQ(graph.GetDuration(&test.model, config.m_paramValues), 1.5f);
    const PositionAndYaw_t motion = graph.GetMovement(sample).m_deltaTransform;
    EXPECT_FLOAT_EQ(motion.x, 100);
    EXPECT_FLOAT_EQ(motion.yaw, 10);

    // The sign of the speed doesn't matter for the duration: 2 / 4 = 0.5. At speed 0, or without a
    // model, the sequence never ends.
    EXPECT_EQ(MakeSequence(0, -4)->GetDuration(&test.model, config.m_paramValues), 0.5f);
    EXPECT_EQ(MakeSequence(0, 0)->GetDuration(&test.model, config.m_paramValues), FLT_MAX);
    EXPECT_EQ(MakeSequence(0)->GetDuration(nullptr, config.m_paramValues), FLT_MAX);
}

TEST(MotionGraph, AnimationsPlayBackwardsBelowSpeed0) {
    NodeTest test;
    test.AddSequence("walk", 100).motion = {100, 0, 0, 0};
    auto& node = test.Add<CMotionGraphUpdateNode>();
    node.m_pMotionGraph = new CMotionGraph;
    node.m_pMotionGraph->m_pRootNode = MakeSequence(0, -1).Get();
    CMotionGraphPreviewNodeInstance(node, test.Context()).SetPreviewValues({}, 0.2f);
    test.Update();
    // The height is the sequence's 100 plus the cycle that is shown. Backwards, 0.2 into the graph
    // is 0.8 of the sequence.
    EXPECT_FLOAT_EQ(test.GetHeight(), 100.8f);
    const CMotionGraphConfig config;
    const CRootMotion motion =
        node.m_pMotionGraph->GetMovement({&test.model, *node.m_pMotionGraph, config, {0.1f, 0.6f}});
    // Half the cycle of a motion of 100, the other way.
    EXPECT_FLOAT_EQ(motion.m_deltaTransform.x, -50);
    EXPECT_FLOAT_EQ(motion.m_vVelocityMS.x, -100);
}

TEST(MotionGraph, TagsAreFiredOnTheWayThatWasPlayed) {
    struct Case {
        bool loop;
        float previous, cycle;
        bool graphTag, sequenceTag;
    } cases[] = {
        {true, 0.2f, 0.4f, false, false},
        {true, 0.2f, 0.6f, true, true},
        {true, 0.9f, 1.1f, false, false},
        {false, 0.9f, 0.1f, true, true}, // backwards
    };
    // Both tags span 0.5 to 0.52, so a step from 0.2 to 0.6 passes them although it ends beyond.
    // From 0.9 to 1.1 in a loop it plays 0.9 to 1 and 0 to 0.1 and misses them.
    for (const Case& c : cases) {
        NodeTest test;
        test.AddSequence("walk", 0);
        test.AddClip(0);
        const int graphTag = test.AddTag(), sequenceTag = test.AddTag();
        CMotionGraph graph;
        graph.m_bLoop = c.loop;
        graph.m_tags.push_back({graphTag, 0.5f, 0.52f});
        CSmartPtr<CMotionNodeSequence> sequence = MakeSequence(0);
        sequence->m_tags.push_back({sequenceTag, 0.5f, 0.52f});
        graph.m_pRootNode = sequence.Get();
        const CMotionGraphConfig config;
        test.Update();
        CAnimUpdateContext& context = test.Context();
        // Takes away what the clip node added, so that the count below is that of the graph alone.
        context.m_SequenceLayers.clear();
        graph.Update({&test.model, graph, config, {c.previous, c.cycle}}, context);
        EXPECT_EQ(context.m_SequenceLayers.size(), 1u);
        // The status of the fired tags is read after one more update.
        test.Update();
        const auto& tags = *test.graph->m_pTagManagerUpdater;
        EXPECT_EQ(tags.GetStatus(context, graphTag).m_eState != TagState{}, c.graphTag) << c.cycle;
        EXPECT_EQ(tags.GetStatus(context, sequenceTag).m_eState != TagState{}, c.sequenceTag) << c.cycle;
    }
}

TEST(MotionGraphNode, ShowsWhatTheToolSets) {
    NodeTest test;
    test.AddSequence("low", 100);
    test.AddSequence("high", 200);
    auto& node = test.Add<CMotionGraphUpdateNode>();
    test.Update();
    // Without a motion graph the node still answers, with 0.
    EXPECT_EQ(node.GetDuration(test.Context()), 0);

    node.m_pMotionGraph = new CMotionGraph;
    node.m_pMotionGraph->m_pRootNode = MakeBlend({0, 1}).Get();
    CMotionGraphPreviewNodeInstance preview(node, test.Context());
    const std::vector<float> values = {0.25f, 1, 2, 3, 4, 5}; // more than there can be
    preview.SetPreviewValues(values, 0.5f);
    test.Update();
    // The first value, 0.25, blends the heights: 0.75 * 100 + 0.25 * 200 = 125, and the cycle adds
    // 0.5.
    EXPECT_FLOAT_EQ(test.GetHeight(), 125.5f);
    // An empty list keeps the parameters set before, so the height stays at 125 and only the cycle
    // goes back to 0.
    preview.SetPreviewValues({}, 0);
    test.Update();
    EXPECT_FLOAT_EQ(test.GetHeight(), 125);
    EXPECT_EQ(node.GetCycle(test.Context()), 0);
}
