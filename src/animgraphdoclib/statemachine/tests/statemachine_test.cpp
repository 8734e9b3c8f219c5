/*
 * Checks how a document's state machines are edited, compiled, copied, pasted and saved, both as a
 * component and as a node. Fill builds the same simple machine in either of them, and
 * GetTransitions reads it back as text, so that the tests can compare whole machines by names. The
 * fixture's graph holds both machines from the start, and an empty one gives a message when the
 * graph is compiled. Tests that compare the exact messages of a whole compile therefore fill the
 * node too, even when they are about the component.
 */
#include "animgraph/components/statemachine.h"
#include "animgraphdoclib/components/tests/documenttest.h"
#include "animgraphdoclib/statemachine/statemachinecomponent.h"
#include "animgraphdoclib/statemachine/statemachinenode.h"
#include "morv0/kv3text.h"
#include "schemalib/serialize.h"

struct DocumentStateMachine : DocumentTest {
    CStateMachineComponent& component = *AddComponent<CStateMachineComponent>();
    CAnimGraphDoc_StateMachineNode& node = *graph->m_nodeManager.CreateNode<CAnimGraphDoc_StateMachineNode>();

    // States with the ids 1, 2, …, and transitions between them.
    static void Fill(CAnimGraphDoc_StateMachine& machine, int states, std::vector<std::pair<int, int>> transitions) {
        for (int i = 1; i <= states; ++i) {
            const CSmartPtr<CAnimGraphDoc_State> made = machine.CreateState();
            // The id is set before the state is added, so that the transitions below, and the
            // tests, can name states by number.
            made->m_stateID = AnimStateID(i);
            CAnimGraphDoc_State& state = *machine.AddState(made);
            // State 1 is "A", state 3 is "C". Beyond 26 states the names are no longer letters,
            // which matters only to tests that read them.
            state.m_name = std::string(1, char('A' + i - 1));
            state.m_bIsStartState = i == 1;
        }
        for (auto [from, to] : transitions) {
            // The source must be one of the states made above, since the result is used unchecked.
            // The destination is only an id and may belong to no state, as 9 does in {3, 9}.
            machine.FindState(AnimStateID(from))->AddTransition(AnimStateID(to));
        }
    }
    // The order is that of the states, and within each state that of its transitions, not the
    // order in which Fill was given them.
    static std::vector<std::string> GetTransitions(const CAnimGraphDoc_StateMachine& machine) {
        std::vector<std::string> names;
        for (const auto& state : machine.m_states)
            for (const auto& transition : state->m_transitions) names.push_back(transition->GetDisplayName());
        return names;
    }
};

TEST_F(DocumentStateMachine, NumbersStatesAndTransitions) {
    Fill(component, 3, {{1, 2}, {1, 3}, {3, 1}, {3, 9}});
    EXPECT_THAT(GetTransitions(component), ElementsAre("A -> B", "A -> C", "C -> A", "C -> <Unknown State>"));
    // A disabled transition keeps its place and its number. Only its part of the script becomes
    // false.
    component.m_states[0]->m_transitions[1]->SetEnabled(false);
    component.m_states[2]->m_bIsEndtState = true;
    auto* action = component.m_states[0]->AddAction("CAnimGraphDoc_EmitTagAction");
    action->m_eBehavior = StateActionBehavior::STATETAGBEHAVIOR_FIRE_ON_EXIT;
    component.m_states[0]->AddAction("CAnimGraphDoc_EmitTagAction");
    // For this class AddAction gives null, unlike for the two actions above.
    EXPECT_FALSE(component.m_states[0]->AddAction("CAnimGraphDoc_Action"));

    const auto data = Compile();
    const auto& machine = dynamic_cast<CStateMachineComponentUpdater&>(*data->m_components[0]).m_stateMachine;
    EXPECT_EQ(machine.m_startStateIndex, 0);
    // Transitions are numbered through the whole machine, state after state: A has 0 and 1, B has
    // none, and C goes on with 2 and 3.
    EXPECT_THAT(machine.m_states[0].m_transitionIndices, ElementsAre(0, 1));
    EXPECT_THAT(machine.m_states[2].m_transitionIndices, ElementsAre(2, 3));
    // A state without transitions has nothing to decide, and gets no script.
    EXPECT_FALSE(machine.m_states[1].m_hScript.IsValid());
    EXPECT_TRUE(machine.m_states[2].m_bIsEndState);
    EXPECT_TRUE(machine.m_transitions[1].m_bDisabled);
    EXPECT_EQ(machine.m_transitions[2].m_srcStateIndex, 2);
    EXPECT_EQ(machine.m_transitions[2].m_destStateIndex, 0);
    // The id 9 belongs to no state, so the destination is compiled to 255 instead of an index.
    EXPECT_EQ(machine.m_transitions[3].m_destStateIndex, 255);
    // The script tries the transitions in order and gives the number of the first whose condition
    // holds, or -1 for none. A -> B has no conditions and reads true, and the disabled A -> C
    // reads false.
    EXPECT_EQ(data->m_scriptManager->m_scriptInfo[machine.m_states[0].m_hScript.m_id].m_code,
              "true ? 0 : (false ? 1 : (-1))");
    // An action fired on exit has no duration, while the second action, left at its default
    // behavior, has one.
    auto isPulse = [&](int i) {
        return dynamic_cast<CEmitTagActionUpdater&>(*machine.m_states[0].m_actions[i].m_pAction).m_bIsZeroDuration;
    };
    EXPECT_TRUE(isPulse(0));
    EXPECT_FALSE(isPulse(1));
}

TEST_F(DocumentStateMachine, ABadConditionStopsItsOwnTransitionAlone) {
    Fill(component, 3, {{1, 2}, {1, 3}});
    // The node gets a start state, so that the one message expected below can only come from the
    // condition.
    Fill(node, 1, {});
    component.m_states[0]->m_transitions[0]->m_conditionList.AddCondition("CAnimGraphDoc_TimeCondition");
    const auto data = Compile();
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_THAT(messages[0], HasSubstr("The transition A -> B is never taken"));
    // The bad condition makes its own part false, and the script goes on to A -> C. Only A has
    // transitions in this graph, so its script is the first.
    EXPECT_EQ(data->m_scriptManager->m_scriptInfo[0].m_code, "false ? 0 : (true ? 1 : (-1))");
}

TEST_F(DocumentStateMachine, TheFirstTransitionsOfTooManyWork) {
    // All 1000 transitions lead from A to B, so only their number can be a problem.
    Fill(component, 2, std::vector(1000, std::pair{1, 2}));
    Fill(node, 1, {});
    Compile(); // the script, too
    // ElementsAre allows no second message, so compiling the long script must not add one.
    EXPECT_THAT(messages, ElementsAre(HasSubstr("State A has 1000 transitions, of which only the first 400")));
}

TEST_F(DocumentStateMachine, HasOneStartState) {
    Compile();
    EXPECT_THAT(messages,
                ElementsAre("Unnamed: State Machine missing a start state\n",
                            "State Machine: State Machine missing a start state\n"));
    // Only the first state is a start state here, and the transition leads to the last of the 256.
    Fill(component, 256, {{1, 256}});
    Fill(node, 2, {});
    // Fill has made the node's first state a start state already, so this is the second.
    node.m_states[1]->m_bIsStartState = true;
    const auto compiled = CompileComponent<CStateMachineComponentUpdater>();
    EXPECT_THAT(messages,
                ElementsAre(HasSubstr("has 256 states, of which only 255 can be reached"),
                            HasSubstr("State Machine has more than one start state")));
    // The last state has index 255, the same number that stands for an unknown destination. Thus
    // only the 255 states from 0 to 254 can be reached.
    EXPECT_EQ(compiled->m_stateMachine.m_transitions[0].m_destStateIndex, 255);
}

TEST_F(DocumentStateMachine, NodesPlayAChildInEachState) {
    Fill(node, 2, {{1, 2}});
    auto* child = graph->m_nodeManager.CreateNode<CAnimGraphDoc_StateMachineNode>();
    // A node has one input for each state, in the same order, so input 1 belongs to B. A's input
    // stays unconnected.
    node.SetInputConnection(1, {child->m_nNodeID, child->GetOutputID(0)});
    EXPECT_EQ(node.GetInputCount(), 2);
    EXPECT_EQ(node.GetInputName(1), "B");
    auto& transition = dynamic_cast<CAnimGraphDoc_NodeStateTransition&>(*node.m_states[0]->m_transitions[0]);
    // This option takes its time from the source state, so the parameter chosen for the fixed
    // value doesn't count as used.
    transition.m_resetCycleOption = ResetCycleOption::SameTimeAsSource;
    transition.m_flFixedCycleValue.m_eSource = EAnimValueSource::Parameter;
    transition.m_flFixedCycleValue.m_paramID = AddParameter("CFloatAnimParameter", "Start");
    AnimGraphDocUsedIDs used;
    node.CollectUsedIDs(used);
    EXPECT_EQ(used.m_Parameters.Count(), 0); // until the option asks for it

    const auto data = Compile();
    const auto* compiled = dynamic_cast<const CStateMachineUpdateNode*>(data->GetNodeByPath(GetNodePath(*graph, node)));
    ASSERT_TRUE(compiled);
    // A state without a connected child is compiled to -1, and the other to the index of its child
    // among the compiled nodes.
    EXPECT_EQ(compiled->m_stateData[0].m_pChild.m_nodeIndex, -1);
    EXPECT_EQ(compiled->m_stateData[1].m_pChild.m_nodeIndex, data->GetNodeIndex(GetNodePath(*graph, *child)));
    ASSERT_EQ(compiled->m_transitionData.Count(), 1);
    // Nothing above sets the duration, so 0.2 is the default of a new transition.
    EXPECT_EQ(compiled->m_transitionData[0].m_blendDuration.m_constValue, 0.2f);
    // The parameter is compiled along with the transition even though the option doesn't use it.
    EXPECT_TRUE(compiled->m_transitionData[0].m_resetCycleValue.m_hParam.IsValid());
    EXPECT_EQ(compiled->m_transitionData[0].m_resetCycleOption, 4);
}

TEST_F(DocumentStateMachine, CopiesAreIndependent) {
    Fill(node, 2, {{1, 2}});
    // A connection consists of ids alone, and the copy must have the same ones.
    node.SetInputConnection(0, {AnimNodeID(5), AnimNodeOutputID(5)});
    node.m_states[0]->AddAction("CAnimGraphDoc_EmitTagAction");
    const CSmartPtr<CAnimGraphDoc_StateMachineNode> copy(static_cast<CAnimGraphDoc_StateMachineNode*>(
        node.Clone(Reflection::GetTypeID<CAnimGraphDoc_StateMachineNode>())));
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->GetInputConnection(0).m_nodeID, AnimNodeID(5));
    // These changes would show in the copy if it shared states or transitions with the original:
    // its transition would then read "A -> <Unknown State>".
    node.m_states[1]->m_name = "Changed";
    node.m_states[0]->m_transitions[0]->m_destState = {};
    EXPECT_THAT(GetTransitions(*copy), ElementsAre("A -> B"));
    EXPECT_NE(copy->m_states[0]->m_actions[0].m_pAction, node.m_states[0]->m_actions[0].m_pAction);

    // The two pointers keep the state and its transition alive when the node goes. Without a
    // machine around them neither end can be found any more, so both are unknown. The node must
    // not be used after this.
    const CSmartPtr<CAnimGraphDoc_State> held = node.m_states[0];
    const CSmartPtr<CAnimGraphDoc_StateTransition> transition = held->m_transitions[0];
    graph->m_nodeManager.RemoveNode(node.m_nNodeID);
    EXPECT_EQ(transition->GetDisplayName(), "<Unknown State> -> <Unknown State>");
}

TEST_F(DocumentStateMachine, PastedStatesGetNewIds) {
    Fill(component, 3, {{1, 2}, {2, 1}, {2, 2}, {1, 3}});
    CAnimGraphDoc_StateList list;
    // C is left out, so A -> C leads outside of the list. Pasting drops that transition, and keeps
    // the three between A and B.
    list.m_states = {component.m_states[0], component.m_states[1]};
    KeyValues3 value;
    std::string text;
    ASSERT_TRUE(SaveObject(list, value));
    ASSERT_TRUE(SaveKV3(g_KV3Encoding_Text, g_KV3Format_Generic, value, nullptr, &text));
    CUtlVector<CSmartPtr<CAnimGraphDoc_State>> added;
    EXPECT_TRUE(node.PasteStates(text, added));
    EXPECT_TRUE(node.PasteStates(text, added)); // states of the node's own class
    EXPECT_THAT(GetTransitions(node), ElementsAre("A -> B", "B -> A", "B -> B", "A -> B", "B -> A", "B -> B"));
    // State 3 is the B of the second paste. Its transition to itself must lead to its own new id,
    // not to the B pasted before.
    EXPECT_EQ(node.m_states[3]->m_transitions[1]->m_destState, node.m_states[3]->m_stateID);
    // The list isn't emptied between calls, so it holds two states from each paste.
    ASSERT_EQ(added.Count(), 4);
    for (const auto& state : added) {
        // The states were copied from the component, but in the node they and their transitions
        // must be of the node's classes.
        EXPECT_TRUE(dynamic_cast<CAnimGraphDoc_NodeState*>(state.Get()));
        EXPECT_TRUE(dynamic_cast<CAnimGraphDoc_NodeStateTransition*>(state->m_transitions[0].Get()));
        EXPECT_EQ(node.FindState(state->m_stateID), state.Get());
    }
    // Text that isn't KV3, or that holds an object of another class, is refused and leaves the
    // node's four states as they were.
    for (const char* wrong : {"",
                              "no KV3",
                              "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                              "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n"
                              "{ _class = \"CAnimGraphDoc_Graph\" }"})
        EXPECT_FALSE(node.PasteStates(wrong, added));
    EXPECT_EQ(node.m_states.Count(), 4);
}

TEST_F(DocumentStateMachine, FilesKeepWhatThisVersionDoesNotKnow) {
    Fill(node, 1, {{1, 1}});
    KeyValues3 saved;
    std::string text;
    ASSERT_TRUE(SaveAnimGraphToKV3(*graph, saved));
    ASSERT_TRUE(SaveKV3(g_KV3Encoding_Text, g_KV3Format_AnimGraph, saved, nullptr, &text));
    // Only the first place is replaced. The assertion ends just this function and not the test,
    // and needs it to return nothing.
    auto replace = [&](const std::string& from, const std::string& to) {
        ASSERT_NE(text.find(from), text.npos) << text;
        text.replace(text.find(from), from.size(), to);
    };
    // The file now looks as if a later version had written it, with a class and a field that are
    // unknown here. The edit below does the same for an action and for the entry around it.
    replace("\"CAnimGraphDoc_NodeStateTransition\"", "\"CFutureTransition\" m_flFuture = 7.0");
    replace("m_actions = [ ]",
            "m_actions = [ { _class = \"CStateAction\" m_pAction = { _class = \"CFutureAction\" "
            "m_nOption = 3 } m_futureOption = 4 } ]");
    CUtlVector<CUtlString> errors;
    const auto document = LoadAnimGraphFromKV3(text, false, errors);
    ASSERT_TRUE(document) << errors[0];
    // The text is emptied before it is written again, so that the parts looked for can only come
    // from the new save.
    text.clear();
    ASSERT_TRUE(SaveAnimGraphToKV3(*document, saved));
    ASSERT_TRUE(SaveKV3(g_KV3Encoding_Text, g_KV3Format_AnimGraph, saved, nullptr, &text));
    for (const char* part :
         {"CFutureTransition", "m_flFuture = 7", "CFutureAction", "m_nOption = 3", "m_futureOption = 4"})
        EXPECT_THAT(text, HasSubstr(part));

    // An unknown action must also survive being copied out of the loaded document and pasted into
    // another one.
    CAnimGraphDoc_StateList copied;
    copied.m_states = document->m_nodeManager.FindNode<CAnimGraphDoc_StateMachineNode>(node.m_nNodeID)->m_states;
    text.clear();
    ASSERT_TRUE(SaveObject(copied, saved));
    ASSERT_TRUE(SaveKV3(g_KV3Encoding_Text, g_KV3Format_Generic, saved, nullptr, &text));
    CUtlVector<CSmartPtr<CAnimGraphDoc_State>> added;
    ASSERT_TRUE(node.PasteStates(text, added));
    text.clear();
    ASSERT_TRUE(SaveAnimGraphToKV3(*graph, saved));
    ASSERT_TRUE(SaveKV3(g_KV3Encoding_Text, g_KV3Format_AnimGraph, saved, nullptr, &text));
    for (const char* part : {"CFutureAction", "m_nOption = 3"}) EXPECT_THAT(text, HasSubstr(part));
}
