/*
 * Adds components to a document's list and removes them, together with the output parameters that
 * they write. The ID of such a parameter is derived from its name and the component's class, so
 * components of one class arrive at the same parameter without knowing of each other. AddComponent
 * sets ID and owner before it asks for the parameters; RemoveComponent has them dropped while the
 * component is still listed.
 */
#include "animgraphdoclib/component.h"

#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/factories.h"
#include "animgraphdoclib/graph.h"
#include "animgraphdoclib/graphwalk.h"

static void Reflect(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::Icon({"game:tools/images/animgraph_editor/animgraph_icon_component.png"}));
    type.AddAttribute(Attribute::ObjectGroup({&CAnimGraphDoc_Component::GetGroup, &CAnimGraphDoc_Component::SetGroup}));
}
REFLECTED_CLASS(CAnimGraphDoc_Component, Reflection::Object, KEEPS_STORED_FORM(CAnimGraphDoc_Component),
                .reflect = Reflect)

static void ReflectManager(Reflection::CTypeInfo& type) {
    using Manager = CAnimGraphDoc_ComponentManager;
    // Editing goes through these methods because a bare insertion would leave a component without
    // owner, checked ID and output parameters.
    type.FindField("components")
        ->AddAttribute(Attribute::ArrayOperator(
            {&Manager::GetCreatableComponentTypes, &Manager::AddComponent, &Manager::RemoveComponent}));
}
REFLECTED_CLASS(CAnimGraphDoc_ComponentManager, Reflection::Object, .storesClassName = true, .reflect = ReflectManager)

// --- Output parameters ----------------------------------------------------------------------------------

AnimParamID MakeOutputParamID(std::string_view name, const Reflection::CTypeInfo& componentClass) {
    // Hashes both names joined: "Speed" of a class CFoo gives the token of "SpeedCFoo". Renaming
    // the class therefore changes the ID, while a new label doesn't.
    return AnimParamID(CUtlStringToken(std::string(name) + componentClass.GetName()).m_nHashCode);
}

AnimParamID CAnimGraphDoc_Component::AddOutputParameter(const char* name, AnimParamType_t type, const char* subGroup) {
    if (!GetGraph()) return {};
    CAnimGraphDoc_ParameterManager& parameters = GetGraph()->GetParameterManager();
    const AnimParamID id = MakeOutputParamID(name, GetTypeInfo());
    // An existing parameter is returned as it is. Type, name and group apply just to a new one, so
    // a later rename by the user survives.
    CAnimParameterBase* parameter = parameters.GetParameterByID(id);
    if (!parameter) {
        parameter = parameters.AddParameterOfType(type, id);
        if (!parameter) return {};
        parameter->SetName(name);
        CUtlString group = GetTypeInfo().GetFriendlyName();
        // A class labelled "Movement" with the subgroup "Speed" gives "Movement/Speed". The
        // subgroup may be empty but not null.
        if (*subGroup) group = group + "/" + subGroup;
        parameter->SetGroup(group);
        parameter->m_componentName = GetTypeInfo().GetName();
    }
    return id;
}

void CAnimGraphDoc_Component::RemoveOutputParameter(AnimParamID id) {
    if (!GetGraph()) return;
    // Compares the exact class, as the ID depends on it. The component must skip itself, since it
    // is still in the list during RemoveComponent.
    auto hasOtherWriter = [this](const CAnimGraphDoc_SubGraph& subGraph) {
        return std::ranges::any_of(subGraph.m_componentManager.m_components, [this](const auto& other) {
            return other && other != this && &other->GetClassInfo() == &GetClassInfo();
        });
    };
    if (hasOtherWriter(*GetGraph())) return;
    for (const CAnimGraphDoc_SubGraph* subGraph : GetUsedSubGraphs(*GetGraph()))
        if (hasOtherWriter(*subGraph)) return;
    CAnimGraphDoc_ParameterManager& parameters = GetGraph()->GetParameterManager();
    parameters.RemoveParameter(parameters.GetParameterByID(id));
}

// --- The components of a graph --------------------------------------------------------------------------

CAnimGraphDoc_Component* CAnimGraphDoc_ComponentManager::AddComponent(const char* className) {
    const ClassInfo* info = Reflection::FindCreatableClass(g_AnimGraphDocComponentClasses, className, true);
    if (!info) return nullptr;
    auto isOfClass = [&](const auto& component) { return component && &component->GetClassInfo() == info; };
    // The limit counts within this list alone, not across sub-graphs.
    if (Reflection::GetTypeInfo(*info).HasAttribute<Attribute::AnimGraph::LimitOne>() &&
        std::ranges::any_of(m_components, isOfClass))
        return nullptr;

    CSmartPtr<CAnimGraphDoc_Component> component(g_AnimGraphDocComponentFactory.Create(className));
    // Unique within this list; another sub-graph may hold the same ID.
    component->m_id = NewAnimID<AnimComponentID>([&](AnimComponentID id) {
        return std::ranges::any_of(m_components, [&](const auto& other) { return other && other->m_id == id; });
    });
    // Has to precede CreateOutputParameters, since AddOutputParameter does nothing for a component
    // outside of a graph.
    component->SetOwner(GetOwner());
    m_components.push_back(component);
    component->CreateOutputParameters();
    return component.Get();
}

void CAnimGraphDoc_ComponentManager::RemoveComponent(CAnimGraphDoc_Component* component) {
    if (!component) return;
    // Keeps the component alive until the end, even if the list held the last reference.
    const CSmartPtr<CAnimGraphDoc_Component> keep(component);
    component->RemoveOutputParameters();
    m_components.FindAndRemove(component);
}

std::vector<const Reflection::CTypeInfo*>
CAnimGraphDoc_ComponentManager::GetCreatableComponentTypes(bool includeDeprecated) const {
    return g_AnimGraphDocComponentFactory.GetRegisteredTypes(includeDeprecated);
}
