#include "actioncomponent.h"

#include "animgraph/components/actions.h"
#include "animgraphdoclib/attributes.h"

static void Reflect(Reflection::CTypeInfo& type) {
    using Component = CActionComponent;
    type.AddAttribute(Attribute::ObjectName({&Component::GetName, &Component::SetName}));
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    type.FindField("actions")->AddAttribute(
        Attribute::ArrayOperator({&Component::GetActionTypes, &Component::AddAction, &Component::RemoveAction}));
}
REFLECTED_CLASS(CActionComponent, CAnimGraphDoc_Component, .label = "Action Component",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_action.png", .reflect = Reflect)

CAnimGraphDoc_Action* CActionComponent::AddAction(const char* className) {
    CAnimGraphDoc_Action* action = CreateAnimGraphDocAction(className, GetOwner());
    if (action) m_actions.push_back(action);
    return action;
}
void CActionComponent::RemoveAction(CAnimGraphDoc_Action* action) {
    if (action) m_actions.FindAndRemove(action);
}
std::vector<const Reflection::CTypeInfo*> CActionComponent::GetActionTypes(bool) const {
    return GetAnimGraphDocActionTypes();
}

void CActionComponent::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    CAnimGraphDoc_Component::SetOwner(owner);
    for (const CSmartPtr<CAnimGraphDoc_Action>& action : m_actions)
        if (action) action->SetOwner(owner);
}
void CActionComponent::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    for (const CSmartPtr<CAnimGraphDoc_Action>& action : m_actions)
        if (action) action->CollectUsedIDs(used);
}

CSmartPtr<CAnimComponentUpdater> CActionComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CActionComponentUpdater> updater(new CActionComponentUpdater);
    updater->m_name = m_sName;
    for (const CSmartPtr<CAnimGraphDoc_Action>& action : m_actions)
        updater->m_actions.push_back(action ? action->Compile(context, *this) : nullptr);
    return updater;
}
