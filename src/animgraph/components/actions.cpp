/*
 * Hands the whole action list to ExecuteActions before the nodes run, while the instance class
 * adds nothing to its base.
 */
#include "animgraph/components/actions.h"

#include "animgraph/components/editorinstance.h"

REFLECTED_CLASS(CActionComponentUpdater, CAnimComponentUpdater)
EDITOR_INSTANCE(CActionComponentInstance, "Action Component", COMPONENT_ICON("action"))

CSmartPtr<CAnimComponentInstance> CActionComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CActionComponentInstance(*this, context);
}
void CActionComponentUpdater::PreUpdate(CAnimUpdateContext& context) const {
    // The check covers the list as a whole, not single actions.
    if (ShouldEvaluateLogic(context)) ExecuteActions(m_actions, context);
}
