/*
 * Maps the inputs of a state machine node onto its states and compiles the node for the running
 * graph. Input i is the connection kept in state i, so the order of the states is that of the
 * inputs. Compiling lets the machine base do its part first, then adds one data entry for each
 * state and one for each transition slot, in document order, with defaults where the slot is empty
 * or its class doesn't fit.
 */
#include "statemachinenode.h"

#include "animgraphdoclib/compilecontext.h"
#include "reflection/attributes.h"

static void ReflectTransition(Reflection::CTypeInfo& type) {
    // The option decides whether the fixed value below is hidden, so changing it has to refresh
    // the whole object.
    type.FindField("resetCycleOption")->AddAttribute(Attribute::UI::RefreshObjectOnChange());
    type.FindField("flFixedCycleValue")
        ->AddAttribute(Attribute::UI::Hidden(&CAnimGraphDoc_NodeStateTransition::HasNoFixedCycle));
}
REFLECTED_CLASS(CAnimGraphDoc_NodeStateTransition, CAnimGraphDoc_StateTransition, .reflect = ReflectTransition)
REFLECTED_CLASS(CAnimGraphDoc_NodeState, CAnimGraphDoc_State)
REFLECTED_CLASS(CAnimGraphDoc_StateMachineNode, CAnimGraphDoc_Node, .label = "State Machine",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_statemachine.png",
                .bases = BASES(CAnimGraphDoc_StateMachineNode, CAnimGraphDoc_Node, CAnimGraphDoc_StateMachine),
                .metadata = {{"Color", 0x2d3b5bff}})

void CAnimGraphDoc_NodeStateTransition::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    // A parameter chosen earlier may still be stored while the field is hidden. It is not to count
    // as used then.
    if (HasNoFixedCycle()) used.Ignore(m_flFixedCycleValue.m_paramID);
    CAnimGraphDoc_StateTransition::CollectUsedIDs(used);
}

CSmartPtr<CAnimGraphDoc_StateTransition> CAnimGraphDoc_NodeState::CreateTransition() const {
    return new CAnimGraphDoc_NodeStateTransition;
}

// --- Inputs ---------------------------------------------------------------------------------------------

// Files may hold states of other classes, which play nothing.
static CAnimGraphDoc_NodeState* GetNodeState(const CAnimGraphDoc_StateMachine& machine, int index) {
    // An index out of range, an empty slot and a state of another class all give null, so callers
    // need just one check.
    return machine.m_states.IsValidIndex(index) ? dynamic_cast<CAnimGraphDoc_NodeState*>(machine.m_states[index].Get())
                                                : nullptr;
}

CAnimGraphDoc_NodeConnection CAnimGraphDoc_StateMachineNode::GetInputConnection(int input) const {
    const CAnimGraphDoc_NodeState* state = GetNodeState(*this, input);
    return state ? state->m_inputConnection : CAnimGraphDoc_NodeConnection();
}
void CAnimGraphDoc_StateMachineNode::SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection) {
    if (CAnimGraphDoc_NodeState* state = GetNodeState(*this, input)) state->m_inputConnection = connection;
}
CUtlString CAnimGraphDoc_StateMachineNode::GetInputName(int input) const {
    // Names are in the base class, so a state of another class has one here although its
    // connection can't be read or set.
    return m_states.IsValidIndex(input) && m_states[input] ? m_states[input]->m_name : CUtlString();
}

bool CAnimGraphDoc_StateMachineNode::PasteStates(std::string_view text,
                                                 CUtlVector<CSmartPtr<CAnimGraphDoc_State>>& added) {
    // Taken before the paste, since the states from this place on are the new ones. With 3 states
    // before and 2 pasted, inputs 3 and 4 are cleared below and inputs 0 to 2 keep their nodes.
    const int first = m_states.Count();
    const bool success = CAnimGraphDoc_StateMachine::PasteStates(text, added);
    for (int i = first; i < m_states.Count(); ++i) SetInputConnection(i, {});
    return success;
}

// --- Compiling ------------------------------------------------------------------------------------------

static CAnimFloatValue CompileFloat(const CFloatAnimValue& value, CAnimGraphDoc_CompileContext& context,
                                    const CAnimGraphDoc_State& state) {
    const AnimGraphDocFloat_t compiled = context.CompileFloatValue(value, state);
    CAnimFloatValue result;
    result.m_constValue = compiled.m_flConstant;
    result.m_hParam = compiled.m_hParam;
    return result;
}

static CStateNodeTransitionData CompileTransition(const CAnimGraphDoc_NodeStateTransition& transition,
                                                  CAnimGraphDoc_CompileContext& context,
                                                  const CAnimGraphDoc_State& state) {
    CStateNodeTransitionData data;
    data.m_curve = transition.m_blendCurve;
    data.m_blendDuration = CompileFloat(transition.m_blendDuration, context, state);
    data.m_resetCycleValue = CompileFloat(transition.m_flFixedCycleValue, context, state);
    data.m_bReset = transition.m_bReset;
    data.m_resetCycleOption = uint8_t(transition.m_resetCycleOption);
    return data;
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_StateMachineNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CStateMachineUpdateNode> node(new CStateMachineUpdateNode);
    CopySettings(*this, *node);
    CAnimGraphDoc_StateMachine::Compile(context, node->m_stateMachine);
    for (int i = 0; i < m_states.Count(); ++i) {
        // Added for empty slots and other classes too, so that entry i belongs to state i.
        CStateNodeStateData& data = node->m_stateData.emplace_back();
        const CAnimGraphDoc_NodeState* nodeState = GetNodeState(*this, i);
        if (nodeState && nodeState->m_inputConnection.IsValid())
            data.m_pChild.m_nodeIndex = context.CompileChildNode(nodeState->m_inputConnection);
        data.m_bExclusiveRootMotion = nodeState && nodeState->m_bIsRootMotionExclusive;
        // The slot is tested in the loop condition because it may be null; such a state adds no
        // transition entries.
        for (int j = 0; m_states[i] && j < m_states[i]->m_transitions.Count(); ++j) {
            const CAnimGraphDoc_StateTransition* transition = m_states[i]->m_transitions[j].Get();
            auto* nodeTransition = dynamic_cast<const CAnimGraphDoc_NodeStateTransition*>(transition);
            // All states share this one list. With two transitions in state 0 and one in state 1,
            // the entries 0 and 1 belong to the first and entry 2 to the second. A slot that can't
            // be compiled gets a default entry, or those after it would move up.
            node->m_transitionData.push_back(nodeTransition ? CompileTransition(*nodeTransition, context, *m_states[i])
                                                            : CStateNodeTransitionData());
        }
    }
    return node;
}
