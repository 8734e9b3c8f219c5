/*
 * Runs a state machine in each update for the sake of its states' actions. PreUpdate enters first,
 * then moves time and transitions on, and runs the actions last, so they belong to the state that
 * the update ends in. Without a current state it does nothing.
 */
#include "animgraph/components/statemachine.h"

#include "animgraph/components/editorinstance.h"

REFLECTED_CLASS(CStateMachineComponentUpdater, CAnimComponentUpdater)
CLASS(IAnimStateMachineInstance, void)
REFLECTED_CLASS(CStateMachineComponentInstance, CAnimComponentInstance, .label = "State Machine Component",
                .icon = COMPONENT_ICON("statemachine"),
                .bases = BASES(CStateMachineComponentInstance, CAnimComponentInstance, IAnimStateMachineInstance),
                .reflect = UseReflectionEditor)

CSmartPtr<CAnimComponentInstance> CStateMachineComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CStateMachineComponentInstance(*this, context);
}
void CStateMachineComponentUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimComponentUpdater::AllocateInstanceData(builder);
    m_stateMachine.AllocateInstanceData(builder, m_networkMode != AnimNodeNetworkMode::ClientSimulate);
}

void CStateMachineComponentUpdater::PreUpdate(CAnimUpdateContext& context) const {
    if (!m_stateMachine.GetCurrentState(context)) return;
    m_stateMachine.Enter(context);
    // Where logic isn't evaluated, time and transitions stand still here, but the actions below
    // run all the same.
    if (ShouldEvaluateLogic(context)) {
        m_stateMachine.AdvanceTimeInState(context);
        m_stateMachine.Update(context);
    }
    m_stateMachine.UpdateActions(context);
}
