/*
 * Exercises document nodes through the calls an editor makes on them: what inputs they show, which
 * IDs and sequences they report, how blends turn into motion nodes, and how blend items are added,
 * limited and saved. A node usually comes from the fixture's AddNode, given a class name and
 * member text, and is then either asked directly or compiled, with problems read from the shared
 * message list. A compile context refers to the compiled graph as well as the document, so Compile
 * has to run before one is made.
 */
#include "animgraphdoclib/nodes/tests/movement/nodecompile.h"

#include "animgraph/motionmatching/motiongraph.h"
#include "animgraph/nodes/blend2d.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/factories.h"
#include "animgraphdoclib/motion/motionnodebuilder.h"
#include "animgraphdoclib/nodes/blend2d.h"
#include "animgraphdoclib/nodes/sequenceuser.h"

using testing::ElementsAreArray;

#define SEQUENCE_ITEM "{ _class = 'CAnimGraphDoc_SequenceBlend2DItem' m_sequenceName = 'walk' }"
// The name must be a string literal, because it is joined to its neighbours when the test is
// compiled.
#define NODE_ITEM(name) "{ _class = 'CAnimGraphDoc_NodeBlend2DItem' m_name = '" name "' }"

// Inputs are derived from the settings. AimMatrixNode loses its input when the blend mode is None,
// and a blend child without a name shows as "Unnamed". In the Blend2DNode row, four entries give
// two inputs: the sequence item and the null entry are skipped, so input 1 is the fourth entry.
TEST_F(NodeCompileTest, InputsFollowTheSettings) {
    struct Case {
        const char *className, *members;
        std::vector<CUtlString> inputs;
    } cases[] = {
        {"AddNode", "", {"Base", "Additive"}},
        {"AimMatrixNode", "", {"In"}},
        {"AimMatrixNode", "m_blendMode = 'AimMatrixBlendMode_None'", {}},
        {"BlendNode", "m_children = [ {}, { m_name = 'Run' } ]", {"Unnamed", "Run"}},
        {"ChoiceNode", "m_children = [ { m_name = 'Wave' } ]", {"Wave"}},
        {"Blend2DNode",
         "m_items = [ " SEQUENCE_ITEM ", " NODE_ITEM("Walk") ", null, " NODE_ITEM("Run") " ]",
         {"Walk", "Run"}},
        {"CommentNode", "", {}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.className);
        CAnimGraphDoc_Node& node = AddNode(c.className, c.members);
        std::vector<CUtlString> inputs;
        for (int i = 0; i < node.GetInputCount(); ++i) {
            inputs.push_back(node.GetInputName(i));
            CAnimGraphDoc_NodeConnection connection;
            // A different ID for each input shows mixed-up slots: if inputs 0 and 1 shared
            // storage, reading input 0 back would give 101 instead of 100.
            connection.m_nodeID = AnimNodeID(uint32_t(100 + i));
            node.SetInputConnection(i, connection);
        }
        EXPECT_EQ(inputs, c.inputs);
        for (int i = 0; i < node.GetInputCount(); ++i)
            EXPECT_EQ(node.GetInputConnection(i).m_nodeID, AnimNodeID(uint32_t(100 + i)));
        // An index past the end must be tolerated. This follows the read-back because it can
        // replace a connection that was just checked.
        node.SetInputConnection(99, {}); // for all but lists, the last one
    }
    EXPECT_EQ(AddNode("CommentNode").GetOutputCount(), 0);
}

// A node reports what its settings make it use, not every ID it stores. FootPinningNode lists tag
// 7 only when timing comes from tags, and Blend2DNode drops parameter 2 because its Y axis reads
// MoveSpeed. Tags inside the spans of blend items count too.
TEST_F(NodeCompileTest, NodesTellWhatTheyUse) {
#define ID(number) "{ m_id = " number " }"
    struct Case {
        const char *className, *members;
        std::vector<uint32_t> parameters, tags = {};
        std::vector<std::pair<const char*, int>> sequences = {};
    } cases[] = {
        {"LookAtNode", "m_param = " ID("2") " m_weightParam = " ID("1"), {2, 1}},
        {"FootLockNode",
         "m_items = [ { m_disableTagID = " ID("7") " }, { m_footstepLandedTag = " ID("8") " } ]",
         {},
         {7, 8}},
        {"FootStepTriggerNode", "m_items = [ { m_tags = [ " ID("7") ", " ID("8") " ] } ]", {}, {7, 8}},
        {"FootPinningNode", "m_items = [ { m_tag = " ID("7") " m_param = " ID("4") " } ]", {}},
        {"FootPinningNode",
         "m_eTimingSource = 'Tag' m_items = [ { m_tag = " ID("7") " m_param = " ID("4") " } ]",
         {},
         {7}},
        {"JumpHelperNode", "m_targetParamID = " ID("2") " m_sequenceName = 'walk'", {2}, {}, {{"stroll", 1}}},
        {"Blend2DNode",
         "m_paramX = " ID("1") " m_paramY = " ID("2") " m_blendSourceY = 'MoveSpeed' m_items = [ " SEQUENCE_ITEM
                                                      ", " SEQUENCE_ITEM
                                                      ", { _class = 'CAnimGraphDoc_SequenceBlend2DItem' m_tagSpans = [ "
                                                      "{ _class = 'CAnimGraphDoc_TagSpan' m_id = " ID("7") " } ] } ]",
         {1},
         {7},
         {{"stroll", 2}, {"<Invalid Clip>", 1}}},
        {"DirectionalBlendNode", "m_animNamePrefix = 'run'", {}, {}, {{"run_s", 1}, {"run_nw", 1}}},
        {"DirectionalBlendNode", "", {}, {}, {{"_s", 0}}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(std::string(c.className) + " " + c.members);
        const CAnimGraphDoc_Node& node = AddNode(c.className, c.members);
        AnimGraphDocUsedIDs used, wanted;
        node.CollectUsedIDs(used);
        for (uint32_t id : c.parameters) wanted.Add(AnimParamID(id));
        for (uint32_t id : c.tags) wanted.Add(AnimTagID(id));
        // Compared in iteration order, with the expected IDs put in through the same Add as the
        // node's own.
        EXPECT_TRUE(std::ranges::equal(used.m_Parameters, wanted.m_Parameters));
        EXPECT_TRUE(std::ranges::equal(used.m_Tags, wanted.m_Tags));

        auto* user = dynamic_cast<const IAnimGraphDoc_SequenceUser*>(&node);
        // A row that expects sequences needs a node with the sequence interface; other nodes may
        // lack it and are done at this point.
        ASSERT_TRUE(user || c.sequences.empty());
        if (!user) continue;
        AnimGraphDocSequenceUses uses;
        // Names are counted after replacement, so two items playing 'walk' appear as "stroll" with
        // a count of 2. An item with no sequence name is counted as "<Invalid Clip>".
        uses.m_AnimNameMap.Value(uses.m_AnimNameMap.FindOrInsert("walk", HashString("walk"))) = "stroll";
        user->CollectSequences(uses);
        for (const auto& [name, count] : c.sequences) {
            const int slot = uses.m_Counts.Find(name, HashString(name));
            // A name that was not found counts as 0, which lets a row state absence:
            // DirectionalBlendNode without a prefix must not report a bare "_s".
            EXPECT_EQ(slot < 0 ? 0 : uses.m_Counts.Value(slot), count) << name;
        }
    }
}

TEST_F(NodeCompileTest, BlendsBecomeMotions) {
    CAnimGraphDoc_NodeManager& nodes = graph->m_nodeManager;
    auto& walk = dynamic_cast<IAnimGraphDoc_SequenceNode&>(*nodes.CreateNode("CAnimGraphDoc_SequenceNode"));
    walk.SetSequenceName("walk");
    CAnimGraphDoc_Node& node =
        AddNode("BlendNode", "m_param = { m_id = 2 } m_children = [ { m_blendValue = 2.0 }, { m_blendValue = 1.0 } ]");
    CAnimGraphDoc_NodeConnection connection;
    // The node manager chose this ID, so it is read from the node instead of being written as a
    // number.
    connection.m_nodeID = dynamic_cast<const CAnimGraphDoc_Node&>(walk).m_nNodeID;
    node.SetInputConnection(0, connection);

    Compile();
    CAnimGraphDoc_CompileContext context(*graph, *compiled, &model);
    auto& builder = dynamic_cast<CAnimGraphDoc_MotionNodeBuilder&>(node);
    // Clearing first means that each check sees the messages of its own build alone.
    auto build = [&] {
        messages.clear();
        return builder.BuildMotionNode(context, nodes);
    };
    // The parameter ID is valid, but the builder cannot resolve it until it has a parameter
    // provider, so the first build yields nothing.
    EXPECT_FALSE(build());
    EXPECT_THAT(messages, ElementsAreArray({"2 Blend 1D: Blend Node set to invalid parameter"}));

    builder.SetParamProvider(&graph->GetParameterManager());
    const CSmartPtr<CMotionNode> motion = build();
    const auto* blend = dynamic_cast<const CMotionNodeBlend1D*>(motion.Get());
    ASSERT_TRUE(blend);
    // This index is 1 for parameter ID 2, while the typed handle of that parameter in the mover's
    // compile test has index 0 among the vectors. The two kinds of index are not interchangeable.
    EXPECT_EQ(blend->m_nParamIndex, 1);
    ASSERT_EQ(blend->m_blendItems.Count(), 2);
    // Items come out sorted by blend value, not in child order: the unconnected child with 1.0
    // moves to the front, and the sequence with 2.0 goes last. An unconnected child keeps its
    // place with a null pointer.
    EXPECT_FALSE(blend->m_blendItems[0].m_pChild);
    EXPECT_TRUE(dynamic_cast<const CMotionNodeSequence*>(blend->m_blendItems[1].m_pChild.Get()));
    EXPECT_EQ(blend->m_blendItems[1].m_flKeyValue, 2);

    // A node connected to itself would recurse without end if it were followed. The build has to
    // report the loop and still return a motion.
    connection.m_nodeID = node.m_nNodeID;
    node.SetInputConnection(1, connection);
    EXPECT_TRUE(build());
    EXPECT_THAT(messages, ElementsAreArray({"2 Blend 1D: Blend Node is its own child"}));
}

TEST_F(NodeCompileTest, EditorsAddBlendItemsOfEachType) {
    auto& node = dynamic_cast<CAnimGraphDoc_Blend2DNode&>(
        AddNode("Blend2DNode", "m_blendSourceX = 'MoveSpeed' m_blendSourceY = 'MoveHeading'"));
    std::vector<std::string> types;
    // Types are taken from the factory, so registering another item type makes the name check
    // below fail until this test covers it.
    for (const Reflection::CTypeInfo* type : g_AnimGraphDocBlend2DItemFactory.GetRegisteredTypes(false)) {
        types.emplace_back(type->GetFriendlyName());
        CAnimGraphDoc_Blend2DItem* item = node.AddItem(type->GetName());
        if (auto* clip = dynamic_cast<CAnimGraphDoc_SequenceBlend2DItem*>(item)) clip->m_sequenceName = "walk";
    }
    EXPECT_THAT(types, testing::UnorderedElementsAre("Node Item", "Anim Clip Item"));
    // Input 0 belongs to the node item wherever it sits in the list, since clip items have no
    // input.
    node.SetInputConnection(0, {AnimNodeID(7), AnimNodeOutputID(7)});
    const auto* blend = dynamic_cast<const CBlend2DUpdateNode*>(Compile());
    ASSERT_TRUE(blend && blend->m_items.Count() == 2);
    EXPECT_THAT(messages, testing::IsEmpty());
    // The factory's order is not assumed. With two items, 1 - input is the other one: if the node
    // item is at 1, the clip is at 0.
    const int input = blend->m_nodeItemIndices[0];
    EXPECT_EQ(blend->m_items[input].m_pChild.m_nodeIndex, 1);
    EXPECT_EQ(blend->m_items[1 - input].m_hSequence, 0);
}

TEST_F(NodeCompileTest, BlendsSayWhichItemsTheyCannotPlay) {
    std::string children;
    // One more than the 256 items that can be played.
    for (int i = 0; i < 257; ++i) children += "{ }, ";
    AddNode("BlendNode", "m_param = { m_id = 1 } m_children = [ " + children + "]");
    Compile();
    EXPECT_THAT(messages, testing::Contains(testing::HasSubstr("257 items, of which only 256 can be played")));
}

// As what a sub-graph uses is listed.
TEST_F(NodeCompileTest, BlendItemsWithoutAnAnimationCanGetOneFromOutside) {
    Compile();
    CAnimGraphDoc_CompileContext context(*graph, *compiled, &model);
    AnimNameMap names;
    // An item without a sequence is looked up under this placeholder name, the same one that
    // CollectSequences counts, so mapping it supplies an animation from outside.
    names.Value(names.FindOrInsert("<Invalid Clip>", HashString("<Invalid Clip>"))) = "pose";
    context.SetAnimNameMap(names);
    BlendItem_t item;
    CAnimGraphDoc_SequenceBlend2DItem().Compile(context, item);
    EXPECT_EQ(item.m_hSequence, model.LookupSequence("pose"));
}

TEST_F(NodeCompileTest, BlendItemsOfUnknownTypesAreKept) {
    CUtlVector<CUtlString> errors;
    const auto document = LoadAnimGraphFromKV3(
        R"(<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} format:animgraph27:version{b058fa1e-3b40-478f-b497-e4623b7bfc02} -->
        { _class = "CAnimGraphDoc_Graph" m_nodeManager = { m_nodes = [ { key = { m_id = 3 } value = {
            _class = "CAnimGraphDoc_Blend2DNode" m_nNodeID = { m_id = 3 }
            m_items = [ { _class = "CFutureItem" m_nFuture = 5 } ] } } ] } })",
        false,
        errors);
    // The error text is read only when loading failed, as the streamed part of an assertion is not
    // evaluated otherwise.
    ASSERT_TRUE(document) << errors[0];
    KeyValues3 saved;
    std::string text;
    // Both the class name and the member of the unregistered item must survive loading and saving,
    // or opening and saving a document would lose data.
    EXPECT_TRUE(SaveAnimGraphToKV3(*document, saved) && SaveKV3Text_NoHeader(saved, nullptr, &text));
    EXPECT_THAT(text, testing::HasSubstr("CFutureItem"));
    EXPECT_THAT(text, testing::HasSubstr("m_nFuture = 5"));
}
