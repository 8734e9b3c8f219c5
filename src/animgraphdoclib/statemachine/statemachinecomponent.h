/*
 * Joins a document component with the shared state machine and settles which classes its states
 * and transitions have. CreateState picks the state class, and that class in turn picks the
 * transition class through CreateTransition, so the two overrides have to agree.
 */
#pragma once
// A state machine without animations: its states only run actions.

#include "animgraphdoclib/component.h"
#include "animgraphdoclib/statemachine/statemachine.h"

class CAnimGraphDoc_ComponentStateTransition final : public CAnimGraphDoc_StateTransition {
public:
    FIELDS(CAnimGraphDoc_ComponentStateTransition)
    END_FIELDS
};

class CAnimGraphDoc_ComponentState final : public CAnimGraphDoc_State {
public:
    FIELDS(CAnimGraphDoc_ComponentState)
    END_FIELDS
    CSmartPtr<CAnimGraphDoc_StateTransition> CreateTransition() const override {
        return new CAnimGraphDoc_ComponentStateTransition;
    }
};

class CStateMachineComponent final : public CAnimGraphDoc_Component, public CAnimGraphDoc_StateMachine {
public:
    FIELDS(CStateMachineComponent)
    FIELD_OF_SECOND_BASE(m_states, .hidden = true)
    FIELD(CUtlString, m_sName, "Unnamed", .label = "Name", .metadata = {{"MPropertySortPriority", 100}})
    END_FIELDS
    HOLDS_OBJECTS(CStateMachineComponent)

    const CUtlString& GetName() const { return m_sName; }
    void SetName(const CUtlString& name) { m_sName = name; }
    CSmartPtr<CAnimGraphDoc_State> CreateState() const override { return new CAnimGraphDoc_ComponentState; }

    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
    // The states sit in the second base, whose LinkStates doesn't run by itself when the component
    // is linked, so the call is passed on.
    void LinkParts() override { LinkStates(); }
};
