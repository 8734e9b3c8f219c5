#pragma once
// State machines of an animation-graph document: states, what they do, and the transitions between them.
//
// The state machine node and the state machine component each are one, with states and transitions of their own
// classes. Transitions name states by id; the order of states and transitions is that of the running graph.

#include "animgraph/statemachine.h"
#include "animgraphdoclib/components/actions.h"
#include "animgraphdoclib/statemachine/conditions.h"
#include "mathlib/decl_types.h"

class CAnimGraphDoc_State;
class CAnimGraphDoc_StateMachine;

class CAnimGraphDoc_StateTransition : public CAnimGraphDoc_Object {
public:
    CAnimGraphDoc_StateTransition() = default;
    // A copy has conditions of its own, and belongs to no state.
    CAnimGraphDoc_StateTransition(const CAnimGraphDoc_StateTransition& other) = default;
    CAnimGraphDoc_StateTransition& operator=(const CAnimGraphDoc_StateTransition& other) = default;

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
    const CAnimGraphDoc_StateMachine* GetStateMachine() const;
    const CAnimGraphDoc_State* GetSrcState() const;
    const CAnimGraphDoc_State* GetDestState() const;
    CUtlString GetDisplayName() const; // "Idle -> Walk"

    void SetOwner(CAnimGraphDoc_DocumentContext* owner) override;
    // Parameters and tags of its conditions, and of what else it has.
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { m_conditionList.CollectUsedIDs(used); }

private:
    friend CAnimGraphDoc_State;
    struct StateLink { // isn't copied
        const CAnimGraphDoc_State* state = nullptr;
        StateLink() = default;
        StateLink(const StateLink&) {}
        StateLink& operator=(const StateLink&) { return *this; }
    } m_State;
};

// A copy has an action of its own.
class CStateAction : public Reflection::Object {
public:
    CStateAction() = default;
    CStateAction(const CStateAction& other);
    CStateAction& operator=(const CStateAction& other);

    FIELDS(CStateAction)
    FIELD(CSmartPtr<CAnimGraphDoc_Action>, m_pAction, {}, .published = "Action") // may be null
    FIELD(StateActionBehavior, m_eBehavior, {}, .published = "Behavior")
    END_FIELDS

    CUtlString GetDisplayName() const;
    const char* GetIcon() const;
};

class CAnimGraphDoc_State : public CAnimGraphDoc_Object {
public:
    CAnimGraphDoc_State() = default;
    // A copy has transitions and actions of its own, and belongs to no machine.
    CAnimGraphDoc_State(const CAnimGraphDoc_State& other);
    CAnimGraphDoc_State& operator=(const CAnimGraphDoc_State& other);
    ~CAnimGraphDoc_State() override;

    FIELDS(CAnimGraphDoc_State)
    FIELD(CUtlVector<CSmartPtr<CAnimGraphDoc_StateTransition>>, m_transitions, {},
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

    const CUtlString& GetName() const { return m_name; }
    const CAnimGraphDoc_StateMachine* GetStateMachine() const { return m_pStateMachine; } // may be null

    // Of the class that states of this class have. The caller adds it.
    virtual CSmartPtr<CAnimGraphDoc_StateTransition> CreateTransition() const;
    void RemoveTransition(const CAnimGraphDoc_StateTransition* transition);

    CStateAction* AddAction(const char* className); // null for a class that isn't there
    void RemoveAction(CStateAction* action);
    std::vector<const Reflection::CTypeInfo*> GetActionTypes(bool includeDeprecated) const; // never those

    void SetOwner(CAnimGraphDoc_DocumentContext* owner) override;
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;

    // An expression that gives the place of the transition to take, or -1.
    std::string BuildTransitionExpression(CAnimGraphDoc_CompileContext& context) const;

private:
    friend CAnimGraphDoc_StateMachine;
    const CAnimGraphDoc_StateMachine* m_pStateMachine = nullptr;
};

// The second base of the node or component that the machine belongs to, which is an Object of the document.
class CAnimGraphDoc_StateMachine {
public:
    using States = CUtlVector<CSmartPtr<CAnimGraphDoc_State>>;

    CAnimGraphDoc_StateMachine() = default;
    // A copy has states of its own, with the same ids.
    CAnimGraphDoc_StateMachine(const CAnimGraphDoc_StateMachine& other);
    CAnimGraphDoc_StateMachine& operator=(const CAnimGraphDoc_StateMachine& other);

    FIELDS(CAnimGraphDoc_StateMachine)
    FIELD(States, m_states, {}, .hidden = true) // may hold null
    END_ROOT

    CAnimGraphDoc_State* FindState(AnimStateID id) const;       // the first with that id; null when there is none
    int GetStateIndex(AnimStateID id) const;                    // -1 when there is none
    virtual CSmartPtr<CAnimGraphDoc_State> CreateState() const; // without an id. The caller adds it

    // Adds the states of a text, which a CAnimGraphDoc_StateList was saved as, with new ids. Transitions to states that
    // aren't in the text are left out. False when there are none.
    virtual bool PasteStates(std::string_view text, States& added);

    // The owner passes on what it is asked itself.
    void SetStatesOwner(CAnimGraphDoc_DocumentContext* owner);
    void CollectIDsOfStates(AnimGraphDocUsedIDs& used) const;
    bool FixupData(void* data);
    void Compile(CAnimGraphDoc_CompileContext& context, CAnimStateMachineUpdater& updater) const;

    const CAnimGraphDoc_Object& GetHolder() const; // the node or component

protected:
    ~CAnimGraphDoc_StateMachine();

private:
    CAnimGraphDoc_DocumentContext* m_pStatesOwner = nullptr;
};

// States on the clipboard.
class CAnimGraphDoc_StateList : public Reflection::Object {
public:
    FIELDS(CAnimGraphDoc_StateList)
    FIELD(CAnimGraphDoc_StateMachine::States, m_states)
    END_FIELDS
};
