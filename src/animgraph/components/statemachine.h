/*
 * Ties a state machine to the component interface and shows its progress to the game. The updater
 * owns the machine's definition, while the current state is looked up through the context. The
 * instance therefore keeps no copy of either and asks the machine anew in each call.
 */
#pragma once
// A state machine without animations: its states only run actions.

#include "animgraph/component.h"
#include "animgraph/statemachine/statemachine.h"

class CStateMachineComponentUpdater : public CAnimComponentUpdater {
public:
    CStateMachineComponentUpdater() { m_name = "State Machine"; }
    FIELDS(CStateMachineComponentUpdater)
    FIELD(CAnimStateMachineUpdater, m_stateMachine)
    END_FIELDS
    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    // Passes the restore on to the machine, which would otherwise not hear that a snapshot was
    // loaded.
    void RestoreInstanceState(CAnimUpdateContext& context) const override {
        m_stateMachine.RestoreInstanceState(context);
    }
};

class CStateMachineComponentInstance final : public CAnimComponentInstance, public IAnimStateMachineInstance {
public:
    CStateMachineComponentInstance(const CStateMachineComponentUpdater& updater, CAnimUpdateContext& context)
        : CAnimComponentInstance(updater, context), m_StateMachine(updater.m_stateMachine) {}
    FIELDS(CStateMachineComponentInstance)
    END_FIELDS

    int GetStateCount() const override { return m_StateMachine.m_states.Count(); }
    int GetCurrentStateIndex() const override { return m_StateMachine.GetCurrentStateIndex(*m_pContext); } // -1: none
    bool GetLastTransition(int& slot, int& state) const override {
        return m_StateMachine.GetLastTransition(*m_pContext, slot, state);
    }

private:
    // Refers to the updater's own member, so the updater has to outlive this instance.
    const CAnimStateMachineUpdater& m_StateMachine;
};
