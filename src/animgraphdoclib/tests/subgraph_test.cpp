/*
 * Checks how an animation graph document loads, shares, releases and compiles the sub-graph files
 * that its nodes name. Each test starts with a new workspace of four small files and an empty
 * graph: outer contains inner, while loop and loop2 contain each other. Nodes are made with a file
 * name alone, and their content comes with ReloadSubGraph or the manager's LoadNodeSubGraphs.
 * Sub-graphs are shared objects, so what a test changes in one is seen through each node that
 * shows that file.
 */
#include "animgraph/components/actions.h"
#include "animgraphdoclib/compile.h"
#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/graphwalk.h"
#include "animgraphdoclib/subgraphnode.h"
#include "standin/testworkspace.h"
#include "testnodes.h"

#include <gtest/gtest.h>

// A sub-graph file with a parameter of that name and id, and a node for another file.
static std::string SubGraph(const char* parameter, int id, const char* inner = "") {
    // The id goes in twice, as the parameter's own and as the one the mix node refers to, so that
    // the parameter counts as used. SubGraph("Inner", 2) gives a parameter "Inner" with id 2, and
    // node 2 with m_amountParam 2. The arguments must keep the order of the placeholders.
    return CUtlString::CreateFormatted(
               "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
               "format:animgraph27:version{b058fa1e-3b40-478f-b497-e4623b7bfc02} -->\n"
               "{ _class = \"CAnimGraphDoc_SubGraph\" m_nodeManager = { m_nodes = [ "
               "{ key = { m_id = 1 } value = { _class = \"CAnimGraphDoc_SubGraphNode\" m_nNodeID = { m_id = 1 } "
               "m_subGraphFilename = \"%s\" } }, { key = { m_id = 2 } value = { _class = \"CTestMixNode\" "
               "m_nNodeID = { m_id = 2 } m_amountParam = { m_id = %d } } } ] } "
               "m_localParameters = [ { _class = \"CFloatAnimParameter\" m_name = \"%s\" m_id = { m_id = %d } } ] }",
               inner,
               id,
               parameter,
               id)
        .Get();
}

struct AnimGraphDocSubGraphs : testing::Test {
    TestWorkspace workspace{{"content/village/outer.ksubgrph", SubGraph("Outer", 1, "inner.ksubgrph")},
                            {"content/village/inner.ksubgrph", SubGraph("Inner", 2)},
                            {"content/village/loop.ksubgrph", SubGraph("Loop", 3, "loop2.ksubgrph")},
                            {"content/village/loop2.ksubgrph", SubGraph("Loop 2", 4, "loop.ksubgrph")}};
    CUtlVector<CUtlString> errors;
    std::unique_ptr<CAnimGraphDoc_Graph> graph = CreateAnimGraphDoc();
    // A reference into graph, so it has to be declared after it and must not be used once a test
    // has reset graph.
    CAnimGraphDoc_SubGraphManager& manager = graph->GetSubGraphManager();

    AnimGraphDocSubGraphs() { RegisterTestClasses(); }
    CAnimGraphDoc_SubGraphNode* AddNode(const char* file) {
        auto* node = graph->m_nodeManager.CreateNode<CAnimGraphDoc_SubGraphNode>();
        node->SetSubGraphFilename(file);
        return node;
    }
};

TEST_F(AnimGraphDocSubGraphs, AreSharedWhileSomebodyUsesThem) {
    CAnimGraphDoc_SubGraphHandle first = manager.LoadAnimGraphFile("outer.ksubgrph", errors);
    CAnimGraphDoc_SubGraphHandle second = manager.LoadAnimGraphFile("outer.ksubgrph", errors);
    ASSERT_TRUE(first);
    EXPECT_EQ(first.m_pSubGraph, second.m_pSubGraph);
    EXPECT_EQ(manager.GetLoadedSubGraphs().Count(), 2); // with the inner one
    CAnimGraphDoc_SubGraphHandle copy = first;
    // From here copy alone holds the file, which is enough to keep outer and, through outer's node
    // 1, inner.
    first = second = {};
    EXPECT_EQ(manager.GetLoadedSubGraphs().Count(), 2);
    graph.reset(); // the handle keeps what it needs
    EXPECT_EQ(copy.m_pSubGraph->m_nodeManager.GetNodeCount(), 2);
    // This last release comes when graph and its manager are gone, so it has to work without them.
    copy = {};
    EXPECT_TRUE(errors.empty());
}

TEST_F(AnimGraphDocSubGraphs, GiveTheGraphTheirParameters) {
    CFloatAnimParameter own;
    // The same id as the parameter in outer.ksubgrph, to show which of the two wins.
    own.m_id = AnimParamID(1);
    own.SetName("Own");
    graph->GetParameterManager().AddParameterCopy(own);
    CAnimGraphDoc_SubGraphNode* node = AddNode("outer.ksubgrph");
    EXPECT_EQ(node->GetName(), "outer");
    EXPECT_EQ(node->GetInputName(0), "Unknown");

    // Loading attaches the sub-graph but leaves the graph's parameters alone. ResolveSubGraphs
    // brings them in, so id 1 is still "Own" between the two calls.
    manager.LoadNodeSubGraphs(graph->m_nodeManager, errors);
    ASSERT_TRUE(node->GetSubGraph()) << errors[0];
    EXPECT_EQ(graph->GetParameterManager().GetParameterByID(AnimParamID(1))->GetName(), "Own");
    graph->ResolveSubGraphs(errors);
    EXPECT_EQ(graph->GetParameterManager().GetParameterByID(AnimParamID(1))->GetName(), "Outer");
    // These are "Outer" with id 1 and "Inner" with id 2. "Own" has given way, as its id was taken.
    EXPECT_EQ(graph->GetParameterManager().GetParameterCount(), 2);

    // What the sub-graphs use is in their files.
    own.m_id = AnimParamID(9);
    graph->GetParameterManager().AddParameterCopy(own);
    graph->RefreshLocalParametersAndTags();
    ASSERT_EQ(graph->m_localParameters.Count(), 1);
    EXPECT_EQ(graph->m_localParameters[0]->m_id, AnimParamID(9));
    // The same holds one level down: outer keeps parameter 1, which its mix node uses, and leaves
    // 2 to inner's file.
    node->GetSubGraph()->RefreshLocalParametersAndTags();
    ASSERT_EQ(node->GetSubGraph()->m_localParameters.Count(), 1);
    EXPECT_EQ(node->GetSubGraph()->m_localParameters[0]->GetName(), "Outer");
}

TEST_F(AnimGraphDocSubGraphs, NeverContainThemselves) {
    CAnimGraphDoc_SubGraphNode* node = AddNode("loop.ksubgrph");
    node->ReloadSubGraph();
    ASSERT_TRUE(node->GetSubGraph());
    int count = 0;
    ForEachNode(*graph, [&](const CAnimGraphDoc_Node&, const CAnimNodePath&) { ++count; });
    // The node itself, two nodes in loop and two in loop2 make 1 + 2 + 2 = 5. Node 1 of loop2
    // names loop again and is counted but not entered.
    EXPECT_EQ(count, 5);

    // Not by a change in the editor either.
    auto* inner = node->GetSubGraph()->m_nodeManager.FindNode<CAnimGraphDoc_SubGraphNode>(AnimNodeID(1));
    // This node lies in loop and showed loop2; now it names the very file that it is in.
    inner->SetSubGraphFilename("loop.ksubgrph");
    inner->ReloadSubGraph();
    EXPECT_FALSE(inner->GetSubGraph());
    errors.clear();
    node->GetSubGraph()->ResolveSubGraphs(errors);
    EXPECT_FALSE(inner->GetSubGraph());
    ASSERT_EQ(errors.Count(), 1);
    EXPECT_EQ(errors[0], "Sub-graph contains itself: loop.ksubgrph");
    // The mix node in loop uses parameter 3, so the search from the top graph has to enter the
    // sub-graph to find it.
    AnimGraphDocUsedIDs used;
    graph->CollectUsedIDs(used);
    EXPECT_TRUE(used.m_Parameters.HasElement(AnimParamID(3)));
}

TEST_F(AnimGraphDocSubGraphs, RefuseCopiesOfTheirOwnNode) {
    CAnimGraphDoc_SubGraphNode* node = AddNode("outer.ksubgrph");
    node->ReloadSubGraph();
    CAnimGraphDoc_SubGraph& outer = *node->GetSubGraph();
    // A node of outer may have the id that graph gave to this one. Removing it first frees the id
    // for the copy.
    outer.m_nodeManager.RemoveNode(node->m_nNodeID); // the ids of both graphs are their own
    auto* copy = static_cast<CAnimGraphDoc_SubGraphNode*>(outer.m_nodeManager.AddNodeCopy(*node));
    ASSERT_TRUE(copy);
    // The copy keeps its file name but shows nothing, since outer would otherwise hold itself.
    EXPECT_FALSE(copy->GetSubGraph());
    outer.RefreshLocalParametersAndTags();
    EXPECT_EQ(node->GetSubGraph(), &outer);

    // Copied out again, here within a group, it shows the file.
    CAnimGraphDoc_GroupNode group;
    group.m_nNodeID = AnimNodeID(7);
    group.m_nodeMgr.AddNodeCopy(*copy);
    // The copy had no sub-graph to bring along, so the one found here must come from its file
    // name, and be the object already loaded.
    const auto* added = static_cast<CAnimGraphDoc_GroupNode*>(graph->m_nodeManager.AddNodeCopy(group));
    EXPECT_EQ(added->m_nodeMgr.FindNode<CAnimGraphDoc_SubGraphNode>(copy->m_nNodeID)->GetSubGraph(), &outer);
}

TEST_F(AnimGraphDocSubGraphs, OnlyCountWhileANodeShowsThem) {
    CAnimGraphDoc_SubGraphNode* node = AddNode("outer.ksubgrph");
    AddNode("outer.ksubgrph")->ReloadSubGraph();
    node->ReloadSubGraph();
    // Two nodes show outer, but each sub-graph is listed once: outer and inner.
    EXPECT_EQ(GetUsedSubGraphs(*graph).Count(), 2); // with the inner one
    const CAnimGraphDoc_SubGraphHandle heldByUndo = manager.LoadAnimGraphFile("outer.ksubgrph", errors);
    for (CAnimGraphDoc_Node* any : graph->m_nodeManager.GetNodes()) graph->m_nodeManager.RemoveNode(any->m_nNodeID);
    EXPECT_TRUE(GetUsedSubGraphs(*graph).empty());
    // The handle still holds outer, and with it inner. Being loaded and being used are thus
    // separate questions.
    EXPECT_EQ(manager.GetLoadedSubGraphs().Count(), 2);
}

TEST_F(AnimGraphDocSubGraphs, AreFedByTheNodeOnThePath) {
    CAnimGraphDoc_SubGraphNode* nodes[] = {AddNode("outer.ksubgrph"), AddNode("outer.ksubgrph")};
    for (CAnimGraphDoc_SubGraphNode* node : nodes) node->ReloadSubGraph();
    // Both nodes share one outer, so this input node exists once and can't tell by itself which of
    // them feeds it.
    auto* input = nodes[0]->GetSubGraph()->m_nodeManager.CreateNode<CAnimGraphDoc_GroupInputNode>();
    input->AddProxyItem("Pose");
    for (CAnimGraphDoc_SubGraphNode* node : nodes) {
        // The input was added after loading, so the nodes need this call to get an input 0 that
        // can be connected.
        node->LinkBoundaryNodes();
        // Each node is connected to itself, so that the id found later tells which of the two was
        // taken.
        node->SetInputConnection(0, {node->m_nNodeID, AnimNodeOutputID(1)});
    }
    for (const CAnimGraphDoc_SubGraphNode* node : nodes) {
        // The call below changes the path: it starts with the one id of the node and comes back
        // empty, as the connection found belongs to the top graph.
        CAnimNodePath path = GetNodePath(*graph, *node);
        EXPECT_EQ(input->GetProxyItemInputConnection(0, path).m_nodeID, node->m_nNodeID);
        EXPECT_TRUE(path.Ids().empty());
    }
}

TEST_F(AnimGraphDocSubGraphs, GiveAnimationsTheNamesThatAllAroundThemSay) {
    CAnimGraphDoc_SubGraphNode* outer = AddNode("outer.ksubgrph");
    outer->ReloadSubGraph();
    auto* inner = outer->GetSubGraph()->m_nodeManager.FindNode<CAnimGraphDoc_SubGraphNode>(AnimNodeID(1));
    auto rename = [](CAnimGraphDoc_SubGraphNode& node, const CUtlString& from, const CUtlString& to) {
        node.m_animNameMap.Value(node.m_animNameMap.FindOrInsert(from, HashString(from))) = to;
    };
    rename(*outer, "walk", "guard_walk");
    // From the top: the node for outer, the node for inner within it, and the mix node within
    // inner.
    const AnimNodeID path[] = {outer->m_nNodeID, AnimNodeID(1), AnimNodeID(2)};
    // In the first turn only outer renames, so "step" stays as it is. In the second, inner turns
    // "step" into "walk" and outer turns that into "guard_walk": names pass from the innermost
    // node outwards.
    for (const char* step : {"step", "guard_walk"}) {
        CAnimNodePath node;
        for (AnimNodeID id : path) node.Append(id);
        const AnimNameMap names = GetAnimNames(*graph, node);
        EXPECT_EQ(FindAnimName(names, "walk"), "guard_walk");
        EXPECT_EQ(FindAnimName(names, "step"), step);
        rename(*inner, "step", "walk");
    }
}

// One file began as a copy of the other.
TEST_F(AnimGraphDocSubGraphs, HaveActionsForTheirOwnComponents) {
    std::string text = SubGraph("Speed", 1);
    // Both files get these same components, so ids 5 and 6 occur twice in the whole graph and the
    // toggle's target can't be told by id alone.
    text.insert(text.find("m_localParameters"),
                "m_componentManager = { m_components = [ { _class = \"CDampedValueComponent\" m_id = { m_id = 5 } }, "
                "{ _class = \"CActionComponent\" m_id = { m_id = 6 } m_actions = [ "
                "{ _class = \"CAnimGraphDoc_ToggleComponentAction\" m_componentID = { m_id = 5 } } ] } ] } ");
    for (const char* name : {"left.ksubgrph", "right.ksubgrph"}) {
        workspace.Write(std::string("content/village/") + name, text);
        AddNode(name)->ReloadSubGraph();
    }
    std::vector<int> places;
    const CSmartPtr<CAnimUpdateSharedData> compiled = CompileAnimGraph(*graph, nullptr);
    // The components of both sub-graphs end up in this one list. The cast picks the action
    // components and passes over the damped values.
    for (const CSmartPtr<CAnimComponentUpdater>& component : compiled->m_components)
        if (auto* actions = dynamic_cast<const CActionComponentUpdater*>(component.Get()))
            places.push_back(
                dynamic_cast<const CToggleComponentActionUpdater&>(*actions->m_actions[0]).m_nPlaceAmongSame);
    // The toggle from one file means the first component with id 5, and the toggle from the other
    // means the second.
    EXPECT_EQ(places, (std::vector<int>{0, 1}));
}

TEST_F(AnimGraphDocSubGraphs, SayWhatIsWrong) {
    EXPECT_FALSE(manager.LoadAnimGraphFile("", errors));
    EXPECT_TRUE(errors.empty());
    EXPECT_FALSE(manager.LoadAnimGraphFile("none.ksubgrph", errors));
    ASSERT_EQ(errors.Count(), 1);
    EXPECT_EQ(errors[0], "Failed to convert relative path to full path.  Relative path: none.ksubgrph");
    // A file that couldn't be found leaves no entry behind.
    EXPECT_TRUE(manager.GetLoadedSubGraphs().empty());
}

TEST_F(AnimGraphDocSubGraphs, ScriptFilesAreReadOnceWhileInUse) {
    CAnimGraphDoc_ScriptEditManager& scripts = graph->GetScriptEditManager();
    workspace.Write("content/village/walk.as", "one");
    auto text = scripts.GetScriptFile("walk.as", errors);
    workspace.Write("content/village/walk.as", "two");
    // The text is still held, so the same object comes back and the new content "two" isn't read
    // yet.
    EXPECT_EQ(scripts.GetScriptFile("walk.as", errors), text);
    // Drops the last use, so that the next call has to read the file again.
    text = nullptr;
    EXPECT_EQ(*scripts.GetScriptFile("walk.as", errors), "two");
    EXPECT_FALSE(scripts.GetScriptFile("", errors));
    EXPECT_TRUE(errors.empty());
    EXPECT_FALSE(scripts.GetScriptFile("none.as", errors));
    EXPECT_EQ(errors.Count(), 1);
}
