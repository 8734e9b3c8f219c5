/*
 * Checks the parts that a motion matching node is made of. The first half uses motions that are
 * small graphs of their own: the fixture puts one into a group, the tests add nodes and parameters
 * to it, and compiling turns what hangs on its final pose into a tree of motion nodes. The second
 * half covers the parameter list, the animations in use, saving and loading, and the lists of
 * classes on offer. Creating classes by name and setting fields through reflection lets the tests
 * handle node types whose headers they don't include.
 */
#include "animgraph/tags/tagtypes.h"
#include "animgraphdoclib/classes.h"
#include "animgraphdoclib/motionmatching/motionmetrics.h"
#include "animgraphdoclib/nodes/finalpose.h"
#include "animgraphdoclib/nodes/sequence.h"
#include "motiontest.h"
#include "reflection/factory.h"
#include "schemalib/testing/all_classes.h"

using testing::ElementsAre;
using testing::HasSubstr;

// A connection needs both the node and one of its outputs; this takes the first output.
static CAnimGraphDoc_NodeConnection ConnectTo(const CAnimGraphDoc_Node& node) {
    CAnimGraphDoc_NodeConnection connection;
    connection.m_nodeID = node.m_nNodeID;
    connection.m_outputID = node.GetOutputID(0);
    return connection;
}

// The motion is created with new and bound to a reference, and the constructor hands it to a smart
// pointer in the node's group. From then on the group keeps it alive, so both references are dead
// once the groups are cleared. The motion has to be declared before nodes, which refers into it.
struct MotionGraphs : MotionTest {
    CAnimGraphDoc_GraphMotionItem& motion = *new CAnimGraphDoc_GraphMotionItem;
    CAnimGraphDoc_MotionNodeManager& nodes = motion.m_nodeManager;

    MotionGraphs() {
        AddGroup().m_motions.push_back(CSmartPtr<CAnimGraphDoc_MotionItem>(&motion));
        AddMetric<CAnimGraphDoc_CurrentVelocityMetric>();
        AddSequence("walk", 1);
    }
    // Has the child twice.
    CAnimGraphDoc_Node& AddBlend(const CAnimGraphDoc_Node& child, AnimParamID parameter) {
        CAnimGraphDoc_Node* blend = nodes.CreateNode("CAnimGraphDoc_BlendNode");
        // The output gets the same id as the node.
        const std::string item = CUtlString::CreateFormatted(
            "{ m_inputConnection = { m_nodeID = { m_id = %u } m_outputID = { m_id = %u } } }",
            child.m_nNodeID.m_id,
            child.m_nNodeID.m_id);
        KeyValues3 members;
        CUtlString error;
        // The members are loaded from text because the type is known here only by its name. The
        // node's own id is written back with its present value, so the manager still finds the
        // node under it.
        const std::string text = "{ m_children = [ " + item + ", " + item +
                                 " ] m_param = { m_id = " + std::to_string(parameter.m_id) +
                                 " } m_nNodeID = { m_id = " + std::to_string(blend->m_nNodeID.m_id) + " } }";
        EXPECT_TRUE(LoadKV3Text_NoHeader(&members, &error, text) && LoadObject(*blend, members, &error)) << error;
        return *blend;
    }
};

// Three graphs are refused with the same message: one without a final pose, one whose final pose
// has no input, and one that leads to a node without motion. Only a connected sequence gets
// through.
TEST_F(MotionGraphs, BeginWithWhatIsConnectedToTheFinalPose) {
    const char* const invalid = "Invalid Motion Graph New Graph.  Motion graphs must have a Final Pose node and at "
                                "least one other node attached to it";
    EXPECT_FALSE(Compile());
    EXPECT_THAT(messages, ElementsAre(HasSubstr(invalid)));
    auto* root = nodes.CreateNode<CAnimGraphDoc_RootNode>();
    EXPECT_FALSE(Compile());
    EXPECT_THAT(messages, ElementsAre(HasSubstr(invalid)));
    CAnimGraphDoc_Node* other = nodes.CreateNode("CAnimGraphDoc_BindPoseNode");
    ASSERT_TRUE(other);
    root->m_inputConnection = ConnectTo(*other);
    EXPECT_FALSE(Compile()); // such a node has no motion
    EXPECT_THAT(messages, ElementsAre(HasSubstr(invalid)));

    auto* sequence = nodes.CreateNode<CAnimGraphDoc_SequenceNode>();
    sequence->SetSequenceName("walk");
    root->m_inputConnection = ConnectTo(*sequence);
    // Four parameters are the most that a motion may have. With 0 samples each has a single value,
    // so they don't multiply the configurations.
    for (int i = 0; i < 4; ++i) motion.m_paramManager.AddParameter()->m_nSamples = 0;
    const CMotionMatchingUpdateNode* matching = Compile();
    ASSERT_TRUE(matching);
    EXPECT_THAT(messages, ElementsAre());
    const CMotionGraph& graph = *matching->m_dataSet.m_groups[0].m_motionGraphs[0];
    EXPECT_EQ(graph.m_nParameterCount, 4);
    // A lone sequence becomes the root itself, without a blend around it.
    EXPECT_TRUE(dynamic_cast<const CMotionNodeSequence*>(graph.m_pRootNode.Get()));

    motion.m_paramManager.AddParameter();
    EXPECT_FALSE(Compile());
    EXPECT_THAT(messages, ElementsAre(HasSubstr("Motion Graph New Graph has more than 4 parameters")));
}

// Each blend has the next one twice, so that every further one doubles the motions.
TEST_F(MotionGraphs, DoNotGrowWithoutLimit) {
    const AnimParamID parameter = motion.m_paramManager.AddParameter()->m_id;
    // Held by the base type, since from the first round on it points to a blend.
    auto* next = static_cast<CAnimGraphDoc_Node*>(nodes.CreateNode<CAnimGraphDoc_SequenceNode>());
    dynamic_cast<CAnimGraphDoc_SequenceNode&>(*next).SetSequenceName("walk");
    auto* root = nodes.CreateNode<CAnimGraphDoc_RootNode>();
    for (int i = 0; i < 40; ++i) {
        next = &AddBlend(*next, parameter);
        root->m_inputConnection = ConnectTo(*next);
        // Four blends have 2^4 = 16 sequences at their ends, well within the limit.
        if (i == 3) {
            EXPECT_TRUE(Compile());
        }
    }
    // Forty blends would have 2^40, about 10^12, so this ends in reasonable time only if the limit
    // stops the growth early, not if the motions are counted after they are made.
    EXPECT_FALSE(Compile());
    EXPECT_THAT(messages, ElementsAre(HasSubstr("Motion Graph New Graph becomes more than 1000 motions")));
}

// A missing animation doesn't stop the compilation, but it must leave no sample that could be
// selected.
TEST_F(MotionGraphs, AreNeverChosenWithoutTheirAnimation) {
    auto* sequence = nodes.CreateNode<CAnimGraphDoc_SequenceNode>();
    CAnimGraphDoc_Node& blend = AddBlend(*sequence, motion.m_paramManager.AddParameter()->m_id);
    nodes.CreateNode<CAnimGraphDoc_RootNode>()->m_inputConnection = ConnectTo(blend);
    for (const char* name : {"walk", "wakl", "none"}) {
        sequence->SetSequenceName(name);
        // Must be the last round, as the children aren't put back. Reflection knows the field as
        // "children", while the text in AddBlend calls it "m_children".
        if (std::string_view(name) == "none")
            Reflection::CArrayRef(blend.GetTypeInfo().FindField("children")->Get(Reflection::CValueRef::To(blend)))
                .SetCount(0);
        const CMotionMatchingUpdateNode* matching = Compile();
        ASSERT_TRUE(matching);
        int selectable = 0;
        // Adds up the counts in the root of the search tree, so 0 means that a search has nothing
        // to find.
        for (int count : matching->m_dataSet.m_groups[0].m_searchDB.m_rootNode.m_selectableSamples) selectable += count;
        EXPECT_EQ(selectable > 0, std::string_view(name) == "walk");
    }
}

TEST_F(MotionGraphs, NodesChooseFromTheMotionsParameters) {
    // Creating the node through the base class must still tie it to the motion's parameters.
    CAnimGraphDoc_NodeManager& manager = nodes; // as views have it
    auto* sequence = dynamic_cast<CAnimGraphDoc_SequenceNode*>(manager.CreateNode("CAnimGraphDoc_SequenceNode"));
    ASSERT_TRUE(sequence);
    EXPECT_EQ(sequence->GetParameterProvider(), &motion.m_paramManager);
    EXPECT_EQ(manager.GetCreatableNodeTypes(false).size(), 3u);

    const CAnimGraphDoc_GraphMotionItem copy(motion);
    const AnimNodeID id = sequence->m_nNodeID;
    // A copied motion has parameters of its own, and its nodes must offer those. If they kept
    // pointing to the original's, they would outlive them when the original is deleted.
    EXPECT_EQ(copy.m_nodeManager.FindNode<CAnimGraphDoc_SequenceNode>(id)->GetParameterProvider(),
              &copy.m_paramManager);

    // Outside of the motion there are the graph's.
    auto* taken = dynamic_cast<CAnimGraphDoc_SequenceNode*>(document->m_nodeManager.AddNodeCopy(*sequence));
    EXPECT_EQ(taken->GetParameterProvider(), nullptr);
    // Keeps the sequence alive when clearing the groups destroys the motion around it. Its
    // provider was a part of that motion, so it must be null afterwards and not a pointer to freed
    // memory.
    const CSmartPtr<CAnimGraphDoc_Node> held(sequence);
    node.m_groups.clear();
    EXPECT_EQ(sequence->GetParameterProvider(), nullptr);
}

TEST_F(MotionGraphs, TagsOfTheirNodesAreUsed) {
    const AnimTagID tag = document->GetTagManager().AddTag("CStringAnimTag")->m_tagID;
    nodes.CreateNode<CAnimGraphDoc_SequenceNode>()->AddTagSpan(tag);
    AnimGraphDocUsedIDs used;
    node.CollectUsedIDs(used);
    // The tag is used only inside the motion, so the outer node has to pass the search on to the
    // inner ones. Otherwise the tag would count as unused.
    EXPECT_TRUE(used.m_Tags.HasElement(tag));
    EXPECT_TRUE(used.m_Parameters.IsEmpty());
}

// --- Parts of the node ----------------------------------------------------------------------------------

TEST_F(MotionTest, ParametersHaveIdsOfTheirOwn) {
    CAnimGraphDoc_MotionParameterManager parameters;
    // An id that isn't in the list gives -1.
    EXPECT_EQ(parameters.GetParameterIndex(AnimParamID(1)), -1);
    CAnimGraphDoc_MotionParameter* a = parameters.AddParameter();
    CAnimGraphDoc_MotionParameter* b = parameters.AddParameter();
    EXPECT_NE(a->m_id, b->m_id);
    EXPECT_EQ(parameters.GetParameterIndex(b->m_id), 1);
    EXPECT_EQ(parameters.GetParameterType(1), AnimParamType_t::ANIMPARAM_FLOAT);
    CAnimGraphDoc_MotionParameterManager other;
    CAnimGraphDoc_MotionParameter* foreign = other.AddParameter();
    // Belongs to another list, so removing it here must change nothing.
    parameters.RemoveParameter(foreign);
    parameters.RemoveParameter(a);
    ASSERT_EQ(parameters.m_params.Count(), 1);
    // What follows a removed parameter moves up, so indices change where ids do not.
    EXPECT_EQ(parameters.m_params[0], b);
}

TEST_F(MotionTest, CountsTheAnimationsThatItUses) {
    CAnimGraphDoc_MotionItemGroup& group = *node.AddGroup();
    AddMotion(group, "walk");
    AddMotion(group, "walk");
    AddMotion(group, "");
    AnimGraphDocSequenceUses uses;
    node.CollectSequences(uses);
    // Three motions but two names: "walk" counts twice, and the one without a name is listed under
    // a placeholder.
    EXPECT_EQ(uses.m_Counts.Count(), 2);
    // Only for names that are in the table, as the result of Find is used unchecked.
    auto count = [&](const char* name) { return uses.m_Counts.Value(uses.m_Counts.Find(name, HashString(name))); };
    EXPECT_EQ(count("walk"), 2);
    EXPECT_EQ(count("<Invalid Clip>"), 1);
}

extern const ClassList g_AnimGraphDocClasses;

// Without motion graphs, which drop the empty places that this test would make in them.
TEST(MotionClasses, TheNodeIsSavedWithItsParts) {
    std::vector<ClassListRow> rows;
    // Picks the rows by their full class names, so that only these four are tested.
    for (const ClassListRow& row : g_AnimGraphDocClasses.classes)
        for (const char* name : {"MotionMatchingNode", "MotionItemGroup", "SequenceMotionItem", "PathMetric"})
            if (row.name == std::string("CAnimGraphDoc_") + name) rows.push_back(row);
    TestAllClasses({rows, {}}, "../../tests/classes.kv3", {"m_nRandomSeed"});
}

// A document may hold motions and metrics of classes that this build doesn't know. Loading must
// accept them, and saving must write them out again with their members, or opening and saving such
// a document would lose them.
TEST(MotionClasses, UnknownOnesAreKept) {
    CUtlVector<CUtlString> errors;
    const std::unique_ptr<CAnimGraphDoc_SubGraph> document = LoadAnimGraphFromKV3(
        R"(<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} format:animgraph27:version{b058fa1e-3b40-478f-b497-e4623b7bfc02} -->
{ _class = "CAnimGraphDoc_Graph" m_nodeManager = { m_nodes = [ { key = { m_id = 3 } value = {
    _class = "CAnimGraphDoc_MotionMatchingNode" m_nNodeID = { m_id = 3 }
    m_groups = [ { _class = "CAnimGraphDoc_MotionItemGroup" m_motions = [ { _class = "CNewMotion" m_speed = 2 } ] } ]
    m_metrics = [ { _class = "CNewMetric" m_flWeight = 2.0 m_size = 3 } ] } } ] } })",
        false,
        errors);
    // The list can be empty even though loading failed, so its first entry is read only if there
    // is one.
    ASSERT_TRUE(document) << (errors.IsEmpty() ? "" : errors[0]);
    KeyValues3 saved;
    ASSERT_TRUE(SaveAnimGraphToKV3(*document, saved));
    const std::string text = all_classes::Text(saved);
    for (const char* kept : {"CNewMotion", "m_speed = 2", "CNewMetric", "m_size = 3"})
        EXPECT_THAT(text, testing::HasSubstr(kept));
}

TEST(MotionClasses, AreOfferedInOrder) {
    auto names = [](const ClassList& classes, bool includeDeprecated) {
        std::vector<std::string> result;
        for (const auto* type : Reflection::GetRegisteredTypes(classes, includeDeprecated))
            result.emplace_back(type->GetFriendlyName());
        return result;
    };
    // Thirteen are registered and ten offered: the three deprecated ones must stay registered but
    // out of the list.
    EXPECT_EQ(names(g_AnimGraphDocMotionMetricClasses, true).size(), 13u);
    const std::vector<std::string> metrics = names(g_AnimGraphDocMotionMetricClasses, false);
    // Has to stop the test, since front and back of an empty vector are undefined.
    ASSERT_EQ(metrics.size(), 10u);
    // The order isn't alphabetical, or a bone metric would come first.
    EXPECT_EQ(metrics.front(), "Foot Cycle Metric");
    EXPECT_EQ(metrics.back(), "Foot Position Metric");
    EXPECT_THAT(names(g_AnimGraphDocMotionItemClasses, false), ElementsAre("Sequence", "Motion Graph"));
}
