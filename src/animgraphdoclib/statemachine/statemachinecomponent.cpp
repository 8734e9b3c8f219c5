/*
 * Registers the component, its state and its transition for reflection, and turns a component into
 * its runtime updater. Compiling copies the name and leaves the machine itself to the shared state
 * machine base.
 */
#include "statemachinecomponent.h"

#include "animgraph/components/statemachine.h"
#include "animgraphdoclib/compilecontext.h"

static void Reflect(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::ObjectName({&CStateMachineComponent::GetName, &CStateMachineComponent::SetName}));
}
REFLECTED_CLASS(CAnimGraphDoc_ComponentStateTransition, CAnimGraphDoc_StateTransition)
REFLECTED_CLASS(CAnimGraphDoc_ComponentState, CAnimGraphDoc_State)
REFLECTED_CLASS(CStateMachineComponent, CAnimGraphDoc_Component, .label = "State Machine Component",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_statemachine.png",
                .bases = BASES(CStateMachineComponent, CAnimGraphDoc_Component, CAnimGraphDoc_StateMachine),
                .reflect = Reflect)

CSmartPtr<CAnimComponentUpdater> CStateMachineComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CStateMachineComponentUpdater> updater(new CStateMachineComponentUpdater);
    updater->m_name = m_sName;
    // Qualified because the Compile of this class hides the base's one; it fills the machine
    // inside the updater in place.
    CAnimGraphDoc_StateMachine::Compile(context, updater->m_stateMachine);
    return updater;
}
