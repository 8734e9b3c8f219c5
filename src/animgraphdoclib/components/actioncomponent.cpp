/*
 * Lets editors change a component's list of actions and compiles that list for the running graph.
 * The type information routes edits to AddAction and RemoveAction, and Compile later asks the
 * actions one by one for their running form.
 */
#include "actioncomponent.h"

#include "animgraph/components/actions.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/factories.h"

static void Reflect(Reflection::CTypeInfo& type) {
    using Component = CActionComponent;
    type.AddAttribute(Attribute::ObjectName({&Component::GetName, &Component::SetName}));
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    type.ShowFirst({"name"});
    type.FindField("actions")->AddAttribute(
        Attribute::ArrayOperator({&Component::GetActionTypes, &Component::AddAction, &Component::RemoveAction}));
}
REFLECTED_CLASS(CActionComponent, CAnimGraphDoc_Component, .label = "Action Component",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_action.png", .reflect = Reflect)

CAnimGraphDoc_Action* CActionComponent::AddAction(const char* className) {
    return AddPart(m_actions, g_AnimGraphDocActionFactory.Create(className), GetOwner());
}
void CActionComponent::RemoveAction(CAnimGraphDoc_Action* action) {
    // The list may hold null entries, and a search for null could remove one of them.
    if (action) m_actions.FindAndRemove(action);
}
std::vector<const Reflection::CTypeInfo*> CActionComponent::GetActionTypes(bool) const {
    return g_AnimGraphDocActionFactory.GetRegisteredTypes(false);
}

CSmartPtr<CAnimComponentUpdater> CActionComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CActionComponentUpdater> updater(new CActionComponentUpdater);
    updater->m_name = m_sName;
    // Empty entries are kept, so positions stay the same: if the second of three actions is null
    // or compiles to null, the updater gets the first, null and the third.
    for (const CSmartPtr<CAnimGraphDoc_Action>& action : m_actions)
        updater->m_actions.push_back(action ? action->Compile(context, *this) : nullptr);
    return updater;
}
