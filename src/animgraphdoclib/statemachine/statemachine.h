#pragma once
// State machines of an animation-graph document: states, what they do, and the transitions between them.
//
// The state machine node and the state machine component each are one, with states and transitions of their own
// classes. Transitions name states by id; the order of states and transitions is that of the running graph.

#include "animgraph/statemachine/statemachine.h"
#include "animgraphdoclib/components/actions.h"
#include "animgraphdoclib/statemachine/conditions.h"
#include "mathlib/decl_types.h"

class CAnimGraphDoc_State;
class CAnimGraphDoc_StateMachine;

class CAnimGraphDoc_StateTransition : public CAnimGraphDoc_Object {
public:
    FIELDS(CAnimGraphDoc_StateTransition)
    FIELD(CAnimGraphDoc_ConditionContainer, m_conditionList, {}, .label = "Conditions", .published = "conditions",
          .metadata = {{"MPropertySuppressField"}})
    FIELD(AnimStateID, m_srcState, {}, .hidden = true) // that of the state which has the transition
    FIELD(AnimStateID, m_destState, {}, .hidden = true)
    FIELD(bool, m_bDisabled, false, .label = "Disable", .published = "disable")
    END_FIELDS

    bool IsEnabled() const { return !m_bDisabled; }
    void SetEnabled(bool enabled) { m_bDisabled = !enabled; }
    // Null when there is none.
    const CAnimGraphDoc_StateMachine* GetStateMachine() const { return m_pStateMachine.Get(); }
    const CAnimGraphDoc_State* GetSrcState() const;
    const CAnimGraphDoc_State* GetDestState() const;
    CUtlString GetDisplayName() const; // "Idle -> Walk"

private:
    friend CAnimGraphDoc_State;
    AnimGraphDocPointerUp<const CAnimGraphDoc_StateMachine> m_pStateMachine;
};

class CStateAction : public Reflection::Object {
public:
    FIELDS(CStateAction)
    FIELD(COwnedPtr<CAnimGraphDoc_Action>, m_pAction, {}, .published = "Action") // may be null
    FIELD(StateActionBehavior, m_eBehavior, {}, .published = "Behavior")
    END_FIELDS

    CUtlString GetDisplayName() const;
    const char* GetIcon() const;
};

class CAnimGraphDoc_State : public CAnimGraphDoc_Object {
public:
    FIELDS(CAnimGraphDoc_State)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_StateTransition>>, m_transitions, {},
          .metadata = {{"MPropertySuppressField"}}) // the first whose conditions hold is taken; may hold null
    FIELD(CUtlVector<CStateAction>, m_actions, {}, .published = "actions", .metadata = {{"MPropertyHideField"}})
    FIELD(CUtlString, m_name, "Unnamed", .label = "Name", .published = "name",
          .metadata = {{"MPropertySortPriority", 100}})
    FIELD(AnimStateID, m_stateID, {}, .hidden = true)
    FIELD(Vector2D, m_position, {}, .hidden = true) // in the editor
    FIELD(bool, m_bIsStartState, false, .label = "Start State", .published = "bIsStartState")
    FIELD(bool, m_bIsEndtState, false, .label = "End State", .published = "bIsEndState") // spelled as files have it
    FIELD(bool, m_bIsPassthrough, false, .label = "Passthrough", .published = "bIsPassthrough")
    END_FIELDS
    AnimGraphDocPointerUp<const CAnimGraphDoc_StateMachine> m_pStateMachine; // set by the machine
    HOLDS_OBJECTS(CAnimGraphDoc_State)

    const CUtlString& GetName() const { return m_name; }
    const CAnimGraphDoc_StateMachine* GetStateMachine() const { return m_pStateMachine.Get(); } // may be null

    // Of the class that states of this class have, and not in the list yet.
    virtual CSmartPtr<CAnimGraphDoc_StateTransition> CreateTransition() const;
    // The last to be taken. Without a transition it adds a new one.
    CAnimGraphDoc_StateTransition* AddTransition(AnimStateID destination,
                                                 CSmartPtr<CAnimGraphDoc_StateTransition> transition = nullptr);
    void RemoveTransition(const CAnimGraphDoc_StateTransition* transition);

    CStateAction* AddAction(const char* className); // null for a class that isn't there
    void RemoveAction(CStateAction* action);
    std::vector<const Reflection::CTypeInfo*> GetActionTypes(bool includeDeprecated) const; // never those

    void LinkParts() override;

    // An expression that gives the place of the transition to take, or -1.
    std::string BuildTransitionExpression(CAnimGraphDoc_CompileContext& context) const;
};

// The second base of the node or component that the machine belongs to, which is an Object of the document.
class CAnimGraphDoc_StateMachine : public AnimGraphDocTarget {
public:
    using States = CUtlVector<COwnedPtr<CAnimGraphDoc_State>>;

    FIELDS(CAnimGraphDoc_StateMachine)
    FIELD(States, m_states, {}, .hidden = true) // may hold null
    END_ROOT

    CAnimGraphDoc_State* FindState(AnimStateID id) const;       // the first with that id; null when there is none
    int GetStateIndex(AnimStateID id) const;                    // -1 when there is none
    virtual CSmartPtr<CAnimGraphDoc_State> CreateState() const; // without an id, and not in the list yet
    // Without a state it adds a new one. A state without an id gets one, and so does one whose id is taken.
    CAnimGraphDoc_State* AddState(CSmartPtr<CAnimGraphDoc_State> state = nullptr);
    void RemoveState(const CAnimGraphDoc_State* state); // transitions to it stay

    // Adds the states of a text, which a CAnimGraphDoc_StateList was saved as, with new ids. Transitions to states that
    // aren't in the text are left out. False when there are none.
    virtual bool PasteStates(std::string_view text, CUtlVector<CSmartPtr<CAnimGraphDoc_State>>& added);

    void LinkStates(); // for the holder's LinkParts
    void Compile(CAnimGraphDoc_CompileContext& context, CAnimStateMachineUpdater& updater) const;

    const CAnimGraphDoc_Object& GetHolder() const; // the node or component

protected:
    ~CAnimGraphDoc_StateMachine() = default;
};

// States on the clipboard.
class CAnimGraphDoc_StateList : public Reflection::Object {
public:
    FIELDS(CAnimGraphDoc_StateList)
    FIELD(CAnimGraphDoc_StateMachine::States, m_states)
    END_FIELDS
};
