/*
 * Checks that a group node shows the items of its inner boundary nodes as its own inputs and
 * outputs, and that connections can be followed through it. The fixture builds one small graph
 * with a group, and the tests change its boundary, walk its connections, copy and reload it, and
 * sort its items. Connections are pairs of ids, so they are resolved through the graph, with a
 * path that tells which group the walk is in. The last test needs no graph and checks how a node's
 * inputs map to its members.
 */
#include "animgraphdoclib/container.h"
#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/graphwalk.h"
#include "schemalib/serialize.h"
#include "testnodes.h"

#include <gtest/gtest.h>

// For a group the output id is that of an item on its inner output node, so the result changes
// meaning if that item gets another id.
static CAnimGraphDoc_NodeConnection OutputOf(const CAnimGraphDoc_Node& node, int output = 0) {
    CAnimGraphDoc_NodeConnection connection;
    connection.m_nodeID = node.m_nNodeID;
    connection.m_outputID = node.GetOutputID(output);
    return connection;
}

// source → group ( input → inner → output ) → sink
struct AnimGraphDocGroups : testing::Test {
    // The members below are created from this one in order, so it must stay first. They are plain
    // pointers to nodes held by the graph and are of no use after it is reset.
    std::unique_ptr<CAnimGraphDoc_Graph> graph = CreateAnimGraphDoc();
    CTestMixNode* source = graph->m_nodeManager.CreateNode<CTestMixNode>();
    CAnimGraphDoc_GroupNode* group = graph->m_nodeManager.CreateNode<CAnimGraphDoc_GroupNode>();
    CTestMixNode* inner = group->m_nodeMgr.CreateNode<CTestMixNode>();
    // A new group already has both boundary nodes, and finds them by the ids it keeps.
    CAnimGraphDoc_GroupInputNode* input = group->m_nodeMgr.FindNode<CAnimGraphDoc_GroupInputNode>(group->m_inputNodeID);
    CAnimGraphDoc_GroupOutputNode* output =
        group->m_nodeMgr.FindNode<CAnimGraphDoc_GroupOutputNode>(group->m_outputNodeID);

    AnimGraphDocGroups() {
        RegisterTestClasses();
        // Items come before connections: the group has no input 0, and the input node no output 0,
        // until an item exists.
        input->AddProxyItem("Pose");
        output->AddProxyItem("Result");
        group->SetInputConnection(0, OutputOf(*source));
        output->SetInputConnection(0, OutputOf(*inner));
        inner->SetInputConnection(0, OutputOf(*input));
    }
};

TEST_F(AnimGraphDocGroups, HaveTheInputsAndOutputsOfTheirBoundary) {
    // The inner node and the two boundary nodes.
    EXPECT_EQ(group->m_nodeMgr.GetNodeCount(), 3);
    EXPECT_EQ(input->m_vecPosition.x, -200);
    EXPECT_EQ(output->m_vecPosition.x, 200);
    EXPECT_EQ(group->GetInputCount(), 1);
    EXPECT_EQ(group->GetInputName(0), "Pose");
    EXPECT_EQ(group->GetOutputName(0), "Result");
    // The new item has no id until the change is announced, which also moves the group's
    // connections along with their items. Pose goes from place 0 to 1 and takes the link to the
    // source with it.
    input->m_proxyItems.InsertBefore(0, {});
    input->OnProxyItemsChanged();
    EXPECT_TRUE(input->m_proxyItems[0].m_outputID.IsValid());
    EXPECT_EQ(group->GetInputConnection(1), OutputOf(*source)); // it follows its item
    // The group now has two inputs, so index 2 is past the end and gives an empty connection.
    EXPECT_EQ(group->GetInputConnection(2), CAnimGraphDoc_NodeConnection());
}

TEST_F(AnimGraphDocGroups, KnowTheirBoundaryWhenItChanges) {
    // Copied by value, since the node may be gone once it is removed. The copy keeps the id and
    // the items.
    const CAnimGraphDoc_GroupOutputNode removed = *output;
    group->m_nodeMgr.RemoveNode(output->m_nNodeID);
    EXPECT_EQ(group->GetOutputCount(), 0);
    // The group takes the new node as its boundary without being told its id.
    auto* other = group->m_nodeMgr.CreateNode<CAnimGraphDoc_GroupOutputNode>();
    other->AddProxyItem("Other");
    EXPECT_EQ(group->GetOutputName(0), "Other");
    // For a moment there are two output nodes. When the other one is removed, the group must turn
    // to the one that is left.
    group->m_nodeMgr.AddNodeCopy(removed);
    group->m_nodeMgr.RemoveNode(other->m_nNodeID);
    EXPECT_EQ(group->GetOutputName(0), "Result");
}

TEST_F(AnimGraphDocGroups, ConnectionsLeadThroughThem) {
    CAnimNodePath path;
    // The path is read and updated: it starts empty at the top level and ends inside the group,
    // where inner stands.
    EXPECT_EQ(FindNodeByConnection(OutputOf(*group), path, *graph), inner);
    EXPECT_EQ(path.GetNodeID(), group->m_nNodeID);
    // Goes on from the path of the call before, because the ids in inner's connection belong to
    // the group's level. The walk leaves through the input node, so the path is empty again.
    EXPECT_EQ(FindNodeByConnection(inner->m_baseInput, path, *graph), source);
    EXPECT_EQ(path.m_nCount, 0);

    // A way that ends at the boundary ends at its node, and one that leads in a circle nowhere.
    output->m_proxyItems[0].m_outputID = AnimNodeOutputID(1);
    // The item now has id 1 and the connection asks for 2, so the walk enters the group and stops
    // at its output node.
    CAnimGraphDoc_NodeConnection lost = OutputOf(*group);
    lost.m_outputID = AnimNodeOutputID(2);
    EXPECT_EQ(FindNodeByConnection(lost, path, *graph), output);
    // The last walk ended inside the group, and the next one starts at the top level.
    path = {};
    output->SetInputConnection(0, OutputOf(*input));
    // The group now feeds itself: its output leads to its input node, and that back to its output.
    // The walk has to notice this and give null instead of going round for ever.
    group->SetInputConnection(0, OutputOf(*group));
    EXPECT_FALSE(FindNodeByConnection(OutputOf(*group), path, *graph));
}

TEST_F(AnimGraphDocGroups, SurviveCopiesAndFiles) {
    inner->m_amountParam = AnimParamID(4);
    CAnimGraphDoc_Graph copy;
    copy = *graph;
    KeyValues3 saved;
    ASSERT_TRUE(SaveAnimGraphToKV3(*graph, saved));
    CAnimGraphDoc_Graph loaded;
    CUtlString error;
    ASSERT_TRUE(LoadObject(loaded, saved, &error)) << error;
    // The copy and the loaded graph must stand alone. From here on the fixture's node pointers
    // must not be used.
    graph.reset();
    for (CAnimGraphDoc_Graph* other : {&copy, &loaded}) {
        ASSERT_EQ(other->m_nodeManager.GetContainerNodes().Count(), 1);
        const auto& otherGroup = *other->m_nodeManager.GetContainerNodes()[0];
        EXPECT_EQ(otherGroup.GetInputName(0), "Pose");
        CAnimNodePath path;
        const CAnimGraphDoc_Node* node = FindNodeByConnection(OutputOf(otherGroup), path, *other);
        ASSERT_TRUE(node);
        // A node inside a group must lead up to its new graph, not to the one it was copied from.
        EXPECT_EQ(node->GetGraph(), other);
        ASSERT_TRUE(FindNodeByConnection(node->GetInputConnection(0), path, *other));
        // Parameter 4 is used by the node inside the group, so the collection has to go down into
        // groups.
        AnimGraphDocUsedIDs used;
        other->CollectUsedIDs(used);
        EXPECT_TRUE(used.m_Parameters.HasElement(AnimParamID(4)));
    }
}

TEST_F(AnimGraphDocGroups, FindTheirBoundaryAgain) {
    // Makes the stored id wrong, so that linking has to find the input node in some other way and
    // correct the id.
    group->m_inputNodeID = AnimNodeID(1);
    group->LinkBoundaryNodes();
    EXPECT_EQ(group->m_inputNodeID, input->m_nNodeID);
    // Keeps the input node alive after its group is removed, so that its link to the container can
    // still be read. That link must be empty by then.
    const CSmartPtr<CAnimGraphDoc_Node> keep(input);
    graph->m_nodeManager.RemoveNode(group->m_nNodeID);
    EXPECT_FALSE(input->m_pContainer.Get());
}

TEST_F(AnimGraphDocGroups, SortItemsByTheHeightOfTheirNodes) {
    output->AddProxyItem("Lost");
    output->AddProxyItem("High");
    auto* high = group->m_nodeMgr.CreateNode<CTestMixNode>();
    high->m_vecPosition = {0, -10};
    inner->m_vecPosition = {0, 50};
    output->SetInputConnection(2, OutputOf(*high));
    // Before this the items are Result at height 50, Lost with no connection, and High at -10.
    // They are sorted by ascending y, and an item without a node goes last.
    group->SortProxyItems(GetNodePath(*graph, *group));
    EXPECT_EQ(output->GetInputName(0), "High");
    EXPECT_EQ(output->GetInputName(1), "Result");
    EXPECT_EQ(output->GetInputName(2), "Lost");
}

TEST(AnimGraphDocNode, InputsAreItsMembers) {
    CTestMixNode node;
    EXPECT_EQ(node.GetName(), "Mix");
    node.m_sName = "unnamed";
    EXPECT_EQ(node.GetName(), "unnamed");
    EXPECT_EQ(node.GetInputCount(), 2);
    EXPECT_EQ(node.GetInputName(0), "Base");
    // The node counts two inputs, but 5 here and 7 below both lead to the added one, so an index
    // past the end isn't refused.
    EXPECT_EQ(node.GetInputName(5), "Added");
    CAnimGraphDoc_NodeConnection connection;
    connection.m_nodeID = AnimNodeID(3);
    node.SetInputConnection(7, connection);
    EXPECT_EQ(node.m_addedInput, connection);
    EXPECT_EQ(node.GetInputConnection(0), CAnimGraphDoc_NodeConnection());
}
