// Copies of a document, and parts of it that somebody still holds, go their own ways.

#include "animgraphdoclib/compile.h"
#include "animgraphdoclib/components/actioncomponent.h"
#include "animgraphdoclib/components/dampedvalue.h"
#include "animgraphdoclib/components/movement.h"
#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/logmanager.h"
#include "animgraphdoclib/motionmatching/tests/motiontest.h"
#include "animgraphdoclib/nodes/blend2d.h"
#include "animgraphdoclib/nodes/sequence.h"
#include "animgraphdoclib/statemachine/statemachinenode.h"
#include "animgraphdoclib/subgraphnode.h"
#include "morv0/random.h"
#include "schemalib/testing/all_classes.h"
#include "standin/testworkspace.h"

// A workspace with one sub-graph file, and a document with a part of nearly every kind that can
// hold others. The node pointers belong to the graph. After "*graph = ..." they may point to nodes
// that are gone, so tests that assign to it look nodes up by id; nodes itself stays valid, as the
// manager is a member of the graph.
struct AnimGraphDocCopies : testing::Test {
    // Declared before the graph, which reads the sub-graph file from it.
    TestWorkspace workspace{
        {"content/village/inner.ksubgrph",
         "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
         "format:animgraph27:version{b058fa1e-3b40-478f-b497-e4623b7bfc02} -->\n"
         "{ _class = \"CAnimGraphDoc_SubGraph\" m_nodeManager = { m_nodes = [ { key = { m_id = 1 } value = { "
         "_class = \"CAnimGraphDoc_SequenceNode\" m_nNodeID = { m_id = 1 } } } ] } }"}};
    std::unique_ptr<CAnimGraphDoc_Graph> graph = CreateAnimGraphDoc();
    CAnimGraphDoc_NodeManager& nodes = graph->m_nodeManager;
    AnimParamID speed = graph->GetParameterManager().AddParameter("CFloatAnimParameter")->m_id;
    CAnimGraphDoc_SubGraphNode* subGraph = nodes.CreateNode<CAnimGraphDoc_SubGraphNode>();
    CAnimGraphDoc_StateMachineNode* machine = nodes.CreateNode<CAnimGraphDoc_StateMachineNode>();
    CAnimGraphDoc_Blend2DNode* blend = nodes.CreateNode<CAnimGraphDoc_Blend2DNode>();
    CAnimGraphDoc_MotionMatchingNode* matching = nodes.CreateNode<CAnimGraphDoc_MotionMatchingNode>();
    CAnimGraphDoc_SequenceNode* sequence = nodes.CreateNode<CAnimGraphDoc_SequenceNode>();

    AnimGraphDocCopies() {
        graph->GetParameterManager().GetParameter(0)->SetName("Speed");
        // Sets the name alone; the file is loaded by ResolveSubGraphs below.
        subGraph->SetSubGraphFilename("inner.ksubgrph");
        CUtlVector<CUtlString> errors;
        graph->ResolveSubGraphs(errors);
        EXPECT_TRUE(errors.IsEmpty());
        // The order matters: walk is m_states[0] and idle is m_states[1], and the tests use the
        // latter for its transition and its action.
        const AnimStateID walk = machine->AddState()->m_stateID;
        CAnimGraphDoc_State* idle = machine->AddState();
        idle->AddTransition(walk)->m_conditionList.AddCondition("CAnimGraphDoc_TimeCondition");
        idle->AddAction("CAnimGraphDoc_ExpressionAction");
        blend->AddItem("CAnimGraphDoc_NodeBlend2DItem");
        blend->SetInputConnection(0, ConnectionTo(7));
        auto* movement = static_cast<CMovementComponent*>(graph->m_componentManager.AddComponent("CMovementComponent"));
        movement->AddMotor("CAnimGraphDoc_PathMotor");
        matching->AddMetric("CAnimGraphDoc_CurrentVelocityMetric");
        CAnimGraphDoc_MotionItemGroup* group = matching->AddGroup();
        static_cast<CAnimGraphDoc_SequenceMotionItem*>(group->AddMotion("CAnimGraphDoc_SequenceMotionItem"))
            ->m_sequenceName = "walk";
        // The group has a condition as well as a motion, so copies are tested on both of its
        // lists.
        group->m_conditions.AddCondition("CAnimGraphDoc_ParameterCondition");
        sequence->AddParamSpan(speed);
    }
    // "around.ksubgrph", whose node 1 shows the inner one.
    void WriteOuterSubGraph() const {
        std::string outer = workspace.Read("content/village/inner.ksubgrph");
        // Replaces the end of the class name together with its closing quote. The prefix stays in
        // place, and the file name follows as a further field of the same node.
        outer.replace(outer.find("SequenceNode\""),
                      strlen("SequenceNode\""),
                      "SubGraphNode\" m_subGraphFilename = \"inner.ksubgrph\"");
        workspace.Write("content/village/around.ksubgrph", outer);
    }
    static CAnimGraphDoc_NodeConnection ConnectionTo(uint32_t node) {
        // One number serves as the id of the node and of its output.
        return {AnimNodeID(node), AnimNodeOutputID(node)};
    }
    static void SaveAs(const char* file, CAnimGraphDoc_SubGraph& document) {
        // The lists of local parameters and tags are refreshed first, so that the file gets those
        // in use now and not those of an earlier refresh.
        document.RefreshLocalParametersAndTags();
        CUtlString error;
        EXPECT_TRUE(SaveAnimGraphFile(&document, std::string("c:/content/village/") + file, &error)) << error;
    }
    // Gives the document as text, so that two states can be compared as strings. It doesn't
    // refresh the local lists; callers do that where it matters.
    static std::string Save(const CAnimGraphDoc_Graph& document) {
        KeyValues3 saved;
        EXPECT_TRUE(SaveAnimGraphToKV3(document, saved));
        return all_classes::Text(saved);
    }
};

TEST_F(AnimGraphDocCopies, HaveNothingInCommonWithTheOriginal) {
    // Refreshed here and again before the last comparison, so that both texts have up-to-date
    // local lists.
    graph->RefreshLocalParametersAndTags();
    const std::string before = Save(*graph);
    auto copy = CreateAnimGraphDoc();
    *copy = *graph;
    EXPECT_EQ(Save(*copy), before);

    // Changes one part of each kind in the copy: a connection, a condition, an action, a metric, a
    // motion, a span, a motor, the settings, a parameter and a node of the sub-graph. Anything
    // that the two documents shared would show up in the original's text.
    auto& otherNodes = copy->m_nodeManager;
    otherNodes.FindNode(blend->m_nNodeID)->SetInputConnection(0, ConnectionTo(99));
    auto& otherMachine = *otherNodes.FindNode<CAnimGraphDoc_StateMachineNode>(machine->m_nNodeID);
    otherMachine.m_states[1]->m_transitions[0]->m_conditionList.m_conditions.clear();
    otherMachine.m_states[1]->m_actions[0].m_pAction = nullptr;
    auto& otherMatching = *otherNodes.FindNode<CAnimGraphDoc_MotionMatchingNode>(matching->m_nNodeID);
    otherMatching.m_metrics[0]->m_flWeight = 7;
    otherMatching.m_groups[0]->m_motions[0]->m_bLoop = true;
    otherNodes.FindNode<CAnimGraphDoc_SequenceNode>(sequence->m_nNodeID)->m_paramSpans[0]->m_flStartCycle = 0.5f;
    dynamic_cast<CMovementComponent&>(*copy->m_componentManager.GetComponent(0)).m_motors[0]->m_name = "Changed";
    copy->m_pSettingsManager->m_settingsGroups.clear();
    copy->GetParameterManager().RemoveParameter(copy->GetParameterManager().GetParameterByID(speed));
    // The copy has a sub-graph object of its own for the same file, so removing its node leaves
    // the original's count at 1.
    auto* otherSubGraph = otherNodes.FindNode<CAnimGraphDoc_SubGraphNode>(subGraph->m_nNodeID)->GetSubGraph();
    ASSERT_TRUE(otherSubGraph);
    otherSubGraph->m_nodeManager.RemoveNode(AnimNodeID(1));
    EXPECT_EQ(subGraph->GetSubGraph()->m_nodeManager.GetNodeCount(), 1);
    EXPECT_TRUE(graph->GetParameterManager().GetParameterByID(speed));
    graph->RefreshLocalParametersAndTags();
    EXPECT_EQ(Save(*graph), before);

    // Whichever goes first, the other one works.
    CModel model;
    // Has the name that the motion item asks for, so that motion matching finds a sequence in the
    // model.
    auto* walk = new CEvenMotion;
    walk->name = "walk";
    model.m_Bones.push_back({.m_Name = CUtlStringToken("root"), .m_sName = "root"});
    model.m_Sequences.push_back(CSmartPtr<ISequence>(walk));
    const std::string changed = Save(*copy);
    // A copy of the copy, which must stand by itself when the document it came from is destroyed.
    auto last = CreateAnimGraphDoc();
    *last = *copy;
    copy.reset();
    EXPECT_TRUE(CompileAnimGraph(*graph, &model)->GetNodeByPath(GetNodePath(*graph, *matching)));
    EXPECT_EQ(Save(*graph), before);
    // Now the first document goes as well, and the last one must still compile and save to the
    // same text.
    graph.reset();
    EXPECT_TRUE(CompileAnimGraph(*last, &model));
    EXPECT_EQ(Save(*last), changed);
}

// While a window shows the sub-graph.
TEST_F(AnimGraphDocCopies, BringSubGraphsBackInPlace) {
    CUtlVector<CUtlString> errors;
    // Stands for the window. The handle keeps the sub-graph alive, and undo must change this very
    // object, not put another in its place.
    const CAnimGraphDoc_SubGraphHandle held = graph->GetSubGraphManager().LoadAnimGraphFile("inner.ksubgrph", errors);
    auto before = CreateAnimGraphDoc();
    *before = *graph;
    // The parameter and the node that uses it exist in the second snapshot but not in the first.
    const AnimParamID lean = graph->GetParameterManager().AddParameter("CFloatAnimParameter")->m_id;
    auto* user = held.m_pSubGraph->m_nodeManager.CreateNode<CAnimGraphDoc_SequenceNode>();
    user->AddParamSpan(lean);
    // Ids, because the objects may be replaced by the assignments below.
    const AnimNodeID userID = user->m_nNodeID, subGraphID = subGraph->m_nNodeID;
    auto after = CreateAnimGraphDoc();
    *after = *graph;
    // Done after both snapshots, so either of them has to bring the node back.
    held.m_pSubGraph->m_nodeManager.RemoveNode(AnimNodeID(1));

    // Redo, undo and redo again, each by assignment to the same graph.
    for (const bool isAfter : {true, false, true}) {
        *graph = isAfter ? *after : *before;
        const auto* node = nodes.FindNode<CAnimGraphDoc_SubGraphNode>(subGraphID);
        // Still the object that the window holds, with its content exchanged.
        EXPECT_EQ(node->GetSubGraph(), held.m_pSubGraph);
        // Node 1 is in both snapshots; the new node and its parameter come and go with the second
        // one.
        EXPECT_TRUE(held.m_pSubGraph->m_nodeManager.FindNode(AnimNodeID(1)));
        EXPECT_EQ(held.m_pSubGraph->m_nodeManager.FindNode(userID) != nullptr, isAfter);
        EXPECT_EQ(graph->GetParameterManager().GetParameterByID(lean) != nullptr, isAfter);
    }
    // The file still lacks it.
    graph->RefreshLocalParametersAndTags();
    EXPECT_TRUE(std::ranges::any_of(graph->m_localParameters, [&](const auto& local) { return local->m_id == lean; }));
}

// A window shows the sub-graph, undo goes back to before it was used, and then somebody uses it again. What uses the
// parameter may be in another one inside.
TEST_F(AnimGraphDocCopies, SubGraphsBringTheirParametersBack) {
    WriteOuterSubGraph();
    CUtlVector<CUtlString> errors;
    // Holds the outer file. The file inside, which is the one that uses the parameter, is reached
    // through it alone once the graph is emptied.
    const CAnimGraphDoc_SubGraphHandle held = graph->GetSubGraphManager().LoadAnimGraphFile("around.ksubgrph", errors);
    // Changes the inner file through the graph's own node. The held sub-graph sees it too, since
    // nodes that name the same file share one object.
    subGraph->GetSubGraph()->m_nodeManager.FindNode<CAnimGraphDoc_SequenceNode>(AnimNodeID(1))->AddParamSpan(speed);
    // The first round starts from the fixture's graph, the second from one that has already got
    // the parameter back, so it must work more than once.
    for (int i = 0; i < 2; ++i) {
        *graph = *CreateAnimGraphDoc();
        // The new content knows nothing of the parameter, although the window's sub-graph still
        // uses it.
        EXPECT_FALSE(graph->GetParameterManager().GetParameterByID(speed));
        auto* node = nodes.CreateNode<CAnimGraphDoc_SubGraphNode>();
        node->SetSubGraphFilename("around.ksubgrph");
        // Gives the node the held sub-graph and with it the parameter, under its old id and name.
        node->ReloadSubGraph();
        EXPECT_EQ(node->GetSubGraph(), held.m_pSubGraph);
        const CAnimParameterBase* parameter = graph->GetParameterManager().GetParameterByID(speed);
        ASSERT_TRUE(parameter);
        EXPECT_EQ(parameter->GetName(), "Speed");
    }
    // Takes the parameter away while the sub-graph goes on using it. A snapshot of that state must
    // come back as it was, without the repair that a reload makes.
    graph->GetParameterManager().RemoveParameter(graph->GetParameterManager().GetParameterByID(speed));
    auto without = CreateAnimGraphDoc();
    *without = *graph;
    *graph = *CreateAnimGraphDoc();
    *graph = *without;
    EXPECT_FALSE(graph->GetParameterManager().GetParameterByID(speed)) << "redo is exact";
}

// A sub-graph may have several input nodes, of which one counts.
TEST_F(AnimGraphDocCopies, SubGraphsInsideKeepTheirInputNode) {
    WriteOuterSubGraph();
    subGraph->SetSubGraphFilename("around.ksubgrph");
    subGraph->ReloadSubGraph();
    CUtlVector<CUtlString> errors;
    const CAnimGraphDoc_SubGraphHandle held = graph->GetSubGraphManager().LoadAnimGraphFile("around.ksubgrph", errors);
    // Looked up anew at each use, because an assignment to the graph may replace the nodes inside
    // the held sub-graph.
    auto inner = [&] { return held.m_pSubGraph->m_nodeManager.FindNode<CAnimGraphDoc_SubGraphNode>(AnimNodeID(1)); };
    CAnimGraphDoc_GroupInputNode input;
    // Node 9 is added first and becomes the input node. As it has the higher id, a fresh choice by
    // lowest id would give 5 and show that the old choice was lost.
    for (uint32_t id : {9, 5}) {
        input.m_nNodeID = AnimNodeID(id);
        inner()->GetNodeManager()->AddNodeCopy(input);
    }
    auto copy = CreateAnimGraphDoc();
    *copy = *graph;
    *graph = *copy;
    // The choice has survived a copy to another document and back.
    EXPECT_EQ(inner()->m_inputNodeID, AnimNodeID(9));

    // Also while only a window shows the file around it.
    *graph = *CreateAnimGraphDoc();
    // The graph no longer has a node for the file, so the held sub-graph is all that leads to the
    // inner node. It must still notice the removal and go over to node 5.
    inner()->GetNodeManager()->RemoveNode(AnimNodeID(9));
    EXPECT_EQ(inner()->m_inputNodeID, AnimNodeID(5));
}

// An editor makes a place first, and then chooses what comes there.
TEST_F(AnimGraphDocCopies, PublishedListsMayHaveEmptyPlaces) {
    graph->m_referencedTagGroups.push_back("Feet");
    // Adds an empty element through reflection, by the published name of the list, as a property
    // editor would. A negative index would mean that it failed.
    const auto addPlace = [](Reflection::Object& manager, const char* field) {
        const auto list = manager.GetTypeInfo().FindField(field)->Get(Reflection::CValueRef::To(manager));
        EXPECT_GE(Reflection::CArrayRef(list).AddElement(), 0);
    };
    addPlace(graph->GetTagManager(), "tags");
    addPlace(graph->GetParameterManager(), "parameters");
    SaveAs("saved.kanmgrph", *graph);
    // The manager counts the empty place, but the local list leaves it out, hence one less.
    EXPECT_EQ(graph->m_localParameters.Count(), graph->GetParameterManager().GetParameterCount() - 1);
    // The one tag place is empty, so nothing of it reaches the compiled data.
    EXPECT_TRUE(CompileAnimGraph(*graph, nullptr)->m_pTagManagerUpdater->m_tags.IsEmpty());
}

// "=" between objects of two documents.
TEST_F(AnimGraphDocCopies, StayInTheirOwnDocument) {
    // The targets are made in the other document, so they have its owner before anything is
    // assigned to them.
    auto other = CreateAnimGraphDoc();
    auto* state = other->m_nodeManager.CreateNode<CAnimGraphDoc_StateMachineNode>()->AddState();
    auto* clip = other->m_nodeManager.CreateNode<CAnimGraphDoc_SequenceNode>();
    auto* match = other->m_nodeManager.CreateNode<CAnimGraphDoc_MotionMatchingNode>();
    *state = *machine->m_states[1];
    *clip = *sequence;
    *match = *matching;
    // Takes one part from each level, down to the conditions of a transition and of a motion
    // group. Each must belong to the document it was assigned into, not to the one it was copied
    // from.
    for (const CAnimGraphDoc_Object* part : std::initializer_list<const CAnimGraphDoc_Object*>{
             state->m_transitions[0].Get(),
             state->m_transitions[0]->m_conditionList.m_conditions[0].Get(),
             state->m_actions[0].m_pAction.Get(),
             clip->m_paramSpans[0].Get(),
             match->m_metrics[0].Get(),
             match->m_groups[0]->m_motions[0].Get(),
             match->m_groups[0]->m_conditions.m_conditions[0].Get()})
        EXPECT_EQ(part->GetGraph(), other.get()) << part->GetClassInfo().Name();
}

// Undo steps hold single parts by smart pointer. After the document is gone, these must answer as
// parts without a graph and not reach into freed memory.
TEST_F(AnimGraphDocCopies, WhatAnUndoListHoldsOutlivesTheDocument) {
    auto* group = nodes.CreateNode<CAnimGraphDoc_GroupNode>();
    const CSmartPtr<CAnimGraphDoc_GroupInputNode> input(
        group->m_nodeMgr.FindNode<CAnimGraphDoc_GroupInputNode>(group->m_inputNodeID));
    input->AddProxyItem("Pose");
    const CSmartPtr<CAnimGraphDoc_StateTransition> transition = machine->m_states[1]->m_transitions[0];
    const CSmartPtr<CAnimGraphDoc_State> state = machine->m_states[1];
    // A clone that is in no list. While the document lives, its transition still finds the names
    // of the states.
    const CSmartPtr<CAnimGraphDoc_State> clone = CloneAs(*state);
    const CSmartPtr<CAnimGraphDoc_ParamSpan> span = sequence->m_paramSpans[0];
    // A sub-graph is held through its handle in the same way.
    const CAnimGraphDoc_SubGraphHandle file = [&] {
        CUtlVector<CUtlString> errors;
        return graph->GetSubGraphManager().LoadAnimGraphFile("inner.ksubgrph", errors);
    }();
    // Two states without names. The same calls are repeated after the reset, where the names can't
    // be looked up any more.
    EXPECT_EQ(transition->GetDisplayName(), "Unnamed -> Unnamed");
    EXPECT_EQ(clone->m_transitions[0]->GetDisplayName(), "Unnamed -> Unnamed");
    EXPECT_EQ(span->GetName(), "Set Speed");
    graph.reset();

    // Both the state that was in the document and the clone that never was.
    for (const auto& held : {state, clone})
        EXPECT_EQ(held->m_transitions[0]->GetDisplayName(), "<Unknown State> -> <Unknown State>");
    EXPECT_EQ(span->GetName(), "Set Invalid Parameter");
    CAnimNodePath path;
    EXPECT_FALSE(input->GetProxyItemInputConnection(0, path).IsValid());
    // There is no result to compare; the call has to come back although the graph around the
    // sub-graph is gone.
    file.m_pSubGraph->RefreshLocalParametersAndTags();
}

// What a graph and a sub-graph both use is in both files.
TEST_F(AnimGraphDocCopies, FilesHaveTheParametersThatTheyUseThemselves) {
    // This parameter will be used in the sub-graph alone, while Speed is used there and by the
    // fixture's sequence node in the graph.
    const AnimParamID inner = graph->GetParameterManager().AddParameter("CFloatAnimParameter")->m_id;
    auto* clip = subGraph->GetSubGraph()->m_nodeManager.FindNode<CAnimGraphDoc_SequenceNode>(AnimNodeID(1));
    clip->AddParamSpan(speed);
    // The name has a space, and the expression below writes it with an underscore. That text is
    // the only use of the parameter, so it must be found by name and not by id.
    graph->GetParameterManager().GetParameterByID(inner)->SetName("Walk Speed");
    auto* actions = subGraph->GetSubGraph()->m_nodeManager.CreateNode<CAnimGraphDoc_StateMachineNode>()->AddState();
    auto& action =
        dynamic_cast<CAnimGraphDoc_ExpressionAction&>(*actions->AddAction("CAnimGraphDoc_ExpressionAction")->m_pAction);
    action.m_expression = "Walk_Speed * 2"; // as expressions call it
    auto has = [](const CAnimGraphDoc_SubGraph& document, AnimParamID id) {
        return std::ranges::any_of(document.m_localParameters, [id](const auto& local) { return local->m_id == id; });
    };
    SaveAs("saved.kanmgrph", *graph);
    EXPECT_TRUE(has(*graph, inner)); // until the other file has it
    // Now the sub-graph's file has the parameter, so the next save of the graph may leave it out.
    SaveAs("inner.ksubgrph", *subGraph->GetSubGraph());
    SaveAs("saved.kanmgrph", *graph);
    // The graph's own sequence node uses Speed, so that one stays in both files.
    EXPECT_TRUE(has(*graph, speed));
    EXPECT_FALSE(has(*graph, inner));
    // The sub-graph's file has what its span uses and what its expression mentions.
    EXPECT_TRUE(has(*subGraph->GetSubGraph(), speed) && has(*subGraph->GetSubGraph(), inner));
}

// Whatever users do, and whichever file they save after it. An editor may also refresh one that it then can't write.
TEST_F(AnimGraphDocCopies, FilesLoseNoParameterAndNoTag) {
    const AnimTagID step = graph->GetTagManager().AddTag("CStringAnimTag")->m_tagID;
    graph->GetTagManager().GetTag(0)->m_name = "Step";
    // Takes away the graph's own use of Speed. From here on nothing but the sub-graph uses the
    // parameter or the tag, and the risk is that each file leaves them to the other.
    sequence->m_paramSpans.clear();
    // Puts a file on disk before the first random step, which may not be a save.
    SaveAs("saved.kanmgrph", *graph);
    auto before = CreateAnimGraphDoc();
    *before = *graph;
    // The id, because undo replaces the node; inside() finds the current one each time.
    const AnimNodeID subGraphID = subGraph->m_nNodeID;
    auto inside = [&]() -> CAnimGraphDoc_SubGraph& {
        return *nodes.FindNode<CAnimGraphDoc_SubGraphNode>(subGraphID)->GetSubGraph();
    };
    auto use = [&](bool isUsed) {
        auto* clip = inside().m_nodeManager.FindNode<CAnimGraphDoc_SequenceNode>(AnimNodeID(1));
        // Cleared in both cases, so that repeated use leaves one span of each kind.
        clip->m_paramSpans.clear();
        clip->m_tagSpans.clear();
        if (isUsed) clip->AddParamSpan(speed), clip->AddTagSpan(step);
    };
    // Saving one file and not the other makes them disagree with each other and with memory. The
    // last step refreshes the lists without writing them, so the document's list is then ahead of
    // its file.
    const std::pair<const char*, std::function<void()>> kSteps[] = {
        {"use", [&] { use(true); }},
        {"use no more", [&] { use(false); }},
        {"undo all", [&] { *graph = *before; }},
        {"save the graph", [&] { SaveAs("saved.kanmgrph", *graph); }},
        {"save the sub-graph", [&] { SaveAs("inner.ksubgrph", inside()); }},
        {"fail to save the sub-graph", [&] { inside().RefreshLocalParametersAndTags(); }},
    };
    // A fixed seed, so that a failure comes back with the same steps.
    CUniformRandomStreamImpl random(1);
    std::string done;
    for (int i = 0; i < 300; ++i) {
        const auto& [name, run] = kSteps[random.RandomInt(0, int(std::size(kSteps)) - 1)];
        run();
        // Collects the names of the steps so far, which a failure prints as the way to repeat it.
        done = done + name + ", ";
        CUtlVector<CUtlString> errors;
        // Loads from disk after each step, saved or not. Whatever order led here, the graph's file
        // together with its sub-graph must give both the parameter and the tag.
        const auto loaded = LoadAnimGraphByName("c:/content/village/saved.kanmgrph", true, errors);
        const CAnimGraphDoc_Graph& saved = loaded->GetOwner()->m_Graph;
        ASSERT_TRUE(saved.GetParameterManager().GetParameterByID(speed) && saved.GetTagManager().GetTagByID(step))
            << done;
    }
}

// Whatever mentions a parameter or a tag: texts, motors, components.
TEST_F(AnimGraphDocCopies, SubGraphFilesWorkInOtherGraphs) {
    // Ignores the severity, so even a warning makes the test fail.
    struct Log : IAnimGraphLogListener {
        void OnLogMessage(AnimGraphLogSeverity, const CAnimNodePath&, const CUtlString& text) override {
            messages.push_back(text);
        }
        std::vector<std::string> messages;
    } log;
    auto addParameter = [&](const char* name) {
        CAnimParameterBase* parameter = graph->GetParameterManager().AddParameter("CFloatAnimParameter");
        parameter->SetName(name);
        // Set for all of them, as some are written by the action and the components below.
        parameter->m_bGraphWritable = true;
        return parameter->m_id;
    };
    // The expression mentions this tag as TAG_FOOT_DOWN: with a prefix, in capitals and with an
    // underscore for the space.
    graph->GetTagManager().AddTag("CStringAnimTag")->m_name = "Foot Down";
    // The id is dropped on purpose. The expression is the only thing that mentions this parameter.
    addParameter("Move Speed");
    CAnimGraphDoc_SubGraph& file = *subGraph->GetSubGraph();
    // Without the sequence node, what the file mentions is in its components alone.
    file.m_nodeManager.RemoveNode(AnimNodeID(1));
    auto& actions = dynamic_cast<CActionComponent&>(*file.m_componentManager.AddComponent("CActionComponent"));
    auto& action = dynamic_cast<CAnimGraphDoc_ExpressionAction&>(*actions.AddAction("CAnimGraphDoc_ExpressionAction"));
    action.m_param = addParameter("Result");
    // Has no ids in it, so saving has to work out the parameter and the tag from the text.
    action.m_expression = "Move_Speed * 2 + TAG_FOOT_DOWN";
    auto& movement = dynamic_cast<CMovementComponent&>(*file.m_componentManager.AddComponent("CMovementComponent"));
    dynamic_cast<CAnimGraphDoc_DampedPathMotor&>(*movement.AddMotor("CAnimGraphDoc_DampedPathMotor"))
        .m_anticipationHeadingParam = addParameter("Anticipation");
    auto& damped = dynamic_cast<CDampedValueComponent&>(*file.m_componentManager.AddComponent("CDampedValueComponent"));
    // Refers to one parameter as its input and to another as its output; both must go into the
    // file.
    damped.m_items.emplace_back().m_floatParamIn = addParameter("Wanted");
    damped.m_items[0].m_floatParamOut = addParameter("Damped");
    SaveAs("saved.ksubgrph", file);

    // Starts without these parameters and tags, so whatever the checks below find has come from
    // the file. It is declared after the log, which therefore outlives it as a listener.
    const auto other = CreateAnimGraphDoc();
    auto* node = other->m_nodeManager.CreateNode<CAnimGraphDoc_SubGraphNode>();
    node->SetSubGraphFilename("saved.ksubgrph");
    // A graph without a final pose gives a message, and the log has to stay empty.
    other->m_nodeManager.CreateNode("CAnimGraphDoc_RootNode");
    other->GetLogManager().AddListener(&log);
    CUtlVector<CUtlString> errors;
    other->ResolveSubGraphs(errors);
    ASSERT_TRUE(node->GetSubGraph() && errors.IsEmpty());
    const auto compiled = CompileAnimGraph(*other, nullptr);
    EXPECT_EQ(log.messages, std::vector<std::string>());
    // Each name must be in the compiled index; a negative result would mean that it isn't.
    for (const char* name : {"Move Speed", "Result", "Anticipation", "Wanted", "Damped"})
        EXPECT_GE(compiled->m_pParamListUpdater->m_nameToIndexMap.Find(name, HashString(name)), 0) << name;
    // One tag, so it was neither lost nor brought in twice.
    EXPECT_EQ(compiled->m_pTagManagerUpdater->m_tags.Count(), 1);
}

TEST_F(AnimGraphDocCopies, OldConditionsAndMetricsAreBroughtUpToDate) {
    // Added with the class name in small letters.
    auto* condition = static_cast<CAnimGraphDoc_Condition*>(
        machine->m_states[1]->m_transitions[0]->m_conditionList.AddCondition("canimgraphdoc_cyclecondition"));
    ASSERT_TRUE(condition); // names compare without regard to case
    // An old kind of metric, which must be gone after the document is loaded and saved.
    matching->AddMetric("CAnimGraphDoc_BlockSelectionMetric");
    std::string text = Save(*graph);
    const std::string value = "m_comparisonValue = 0.0";
    // The search for the value begins at the condition's class name, so that the same field of
    // another object isn't changed instead. With 0.75 the converted value can be told from a
    // default.
    text.replace(text.find(value, text.find("CAnimGraphDoc_CycleCondition")), value.size(), "m_comparisonValue = 0.75");
    CUtlVector<CUtlString> errors;
    // Save gives the text without a header, so one is put in front of it for the loader.
    const auto loaded = LoadAnimGraphFromKV3("<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                                             "format:animgraph27:version{b058fa1e-3b40-478f-b497-e4623b7bfc02} -->\n" +
                                                 text,
                                             false,
                                             errors);
    ASSERT_TRUE(loaded) << errors[0];
    // Saved once more to see what loading made of it: the number 0.75 is now the string "0.75",
    // and the old metric has left no trace.
    const std::string saved = Save(dynamic_cast<CAnimGraphDoc_Graph&>(*loaded));
    EXPECT_NE(saved.find("m_comparisonString = \"0.75\""), saved.npos);
    EXPECT_EQ(saved.find("BlockSelection"), saved.npos);
}
