/*
 * Carries out a graph's actions on the update context: raising tags, setting parameters and
 * switching components. ExecuteActions runs a list in its order and passes over null entries. Both
 * kinds that set a parameter go through SetParameter, which may leave the value to the server.
 */
#include "animgraph/actions.h"

#include "animgraph/graph.h"
#include "animgraph/updatecontext.h"

REFLECTED_CLASS(CAnimActionUpdater, Reflection::Object)
REFLECTED_CLASS(CEmitTagActionUpdater, CAnimActionUpdater)
REFLECTED_CLASS(CSetParameterActionUpdater, CAnimActionUpdater)
REFLECTED_CLASS(CToggleComponentActionUpdater, CAnimActionUpdater)
REFLECTED_CLASS(CExpressionActionUpdater, CAnimActionUpdater)

void ExecuteActions(std::span<const CSmartPtr<CAnimActionUpdater>> actions, CAnimUpdateContext& context) {
    for (const CSmartPtr<CAnimActionUpdater>& action : actions)
        if (action) action->Execute(context);
}

// A client hears from the server what such an action has made of a parameter that is sent.
static void SetParameter(CAnimUpdateContext& context, CAnimParamHandle handle, const CAnimVariant& value) {
    const PerTickSettings_t& settings = context.GetSettings();
    const CAnimParameterManagerUpdater* parameters = context.GetGraph().m_pParamListUpdater.Get();
    // The write is held back only if the settings neither evaluate locally nor override authority,
    // and the parameter is sent. One that isn't sent is set here in any case.
    const bool followsServer = !settings.EvaluatesLocally() && !settings.m_bOverrideAuthority;
    if (!followsServer || !parameters || !parameters->IsSent(context, handle)) context.SetParameterValue(handle, value);
}

void CEmitTagActionUpdater::Execute(CAnimUpdateContext& context) const {
    if (m_bIsZeroDuration)
        context.PulseTag(m_nTagIndex, context.GetTime());
    else
        context.ActivateTag(m_nTagIndex, context.GetTime());
}

void CSetParameterActionUpdater::Execute(CAnimUpdateContext& context) const {
    SetParameter(context, m_hParam, m_value);
}

void CToggleComponentActionUpdater::Execute(CAnimUpdateContext& context) const {
    // Counts down only at components with the right id, since && stops before place-- at the
    // others. With m_nPlaceAmongSame 1, the first match sees 1 and is passed over, and the second
    // sees 0 and is switched.
    int place = m_nPlaceAmongSame;
    for (const CSmartPtr<CAnimComponentUpdater>& component : context.GetGraph().m_components)
        if (component && component->m_id == m_componentID && place-- == 0)
            return component->SetEnabled(context, m_bSetEnabled);
}

void CExpressionActionUpdater::Execute(CAnimUpdateContext& context) const {
    // One that couldn't be compiled would answer 0.
    const CAnimScriptManager* scripts = context.GetGraph().m_scriptManager.Get();
    // Scripts answer with a float, which has to become a variant of the parameter's type first.
    if (scripts && scripts->GetProgram(m_hScript))
        SetParameter(
            context, m_hParam, MakeVariantFromFloat(m_eParamType, context.GetScriptRunner().Evaluate(m_hScript)));
}
