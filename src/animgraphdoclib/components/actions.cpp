/*
 * Describes the actions of a document to the editor and compiles them into their running form. An
 * action doesn't know where it sits, so Compile is given the holder, a component or a node, for
 * messages and scripts and to find the graph around it. References to parameters and tags become
 * handles and indices through the compile context, while a component stays an ID plus a place
 * among components with equal IDs. Problems are logged; depending on the action, the result is
 * then null or an action with an invalid reference.
 */
#include "animgraphdoclib/components/actions.h"

#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/embeddedfields.h"
#include "animgraphdoclib/subgraphnode.h"
#include "animgraphdoclib/unknownclasses.h"

// Joins adjacent string literals, so the name has to be a literal itself: "tag_icon" gives
// "game:tools/images/animgraph_editor/animgraph_tag_icon.png".
#define ACTION_ICON(name) "game:tools/images/animgraph_editor/animgraph_" name ".png"
// Names Reflect<Class>, whose general form is deleted. A new action without a specialization of
// its own therefore fails to build, and the specialization has to stand above the use of this
// macro.
#define ACTION_CLASS(Class, label_, icon_)                                                                             \
    REFLECTED_CLASS(Class, CAnimGraphDoc_Action, .label = label_, .icon = ACTION_ICON(icon_), .reflect = Reflect<Class>)

// --- What editors need ----------------------------------------------------------------------------------

template <class Action> static void Reflect(Reflection::CTypeInfo& type) = delete;

template <> void Reflect<CAnimGraphDoc_SetParameterAction>(Reflection::CTypeInfo& type) {
    EmbedFields(type);
    type.FindField("paramID")->AddAttribute(Attribute::UI::AnimGraph::EditParameter({.filterFlags = 3}));
    // The value's editor depends on which parameter is chosen, so the object has to be shown anew
    // after a change.
    type.FindField("paramID")->AddAttribute(Attribute::UI::RefreshObjectOnChange());
    type.FindField("value")->AddAttribute(
        Attribute::UI::AnimGraph::EditParameterValue(&CAnimGraphDoc_SetParameterAction::GetParameter));
}
template <> void Reflect<CAnimGraphDoc_EmitTagAction>(Reflection::CTypeInfo& type) {
    EmbedFields(type);
    type.FindField("Tag")->AddAttribute(Attribute::UI::EditComboBox(&CAnimGraphDoc_EmitTagAction::GetTagChoices));
}
template <> void Reflect<CAnimGraphDoc_ToggleComponentAction>(Reflection::CTypeInfo& type) {
    EmbedFields(type);
    type.FindField("componentID")
        ->AddAttribute(Attribute::UI::EditComboBox(&CAnimGraphDoc_ToggleComponentAction::GetComponentChoices));
}
template <> void Reflect<CAnimGraphDoc_ExpressionAction>(Reflection::CTypeInfo& type) {
    type.FindField("parameter")->AddAttribute(Attribute::UI::AnimGraph::EditParameter({.filterFlags = 6}));
    type.FindField("Expression")->AddAttribute(Attribute::UI::AnimGraph::EditExpression({.wholeExpression = true}));
}

REFLECTED_CLASS(CAnimGraphDoc_Action, Reflection::Object, .icon = ACTION_ICON("icon_action"),
                KEEPS_STORED_FORM(CAnimGraphDoc_Action))
ACTION_CLASS(CAnimGraphDoc_SetParameterAction, "Set Parameter", "icon_parameter")
ACTION_CLASS(CAnimGraphDoc_EmitTagAction, "Emit Tag", "tag_icon")
ACTION_CLASS(CAnimGraphDoc_ToggleComponentAction, "Toggle Component", "icon_component")
ACTION_CLASS(CAnimGraphDoc_ExpressionAction, "Expression", "icon_expression")

class CAnimGraphDoc_UnknownAction final : public CAnimGraphDoc_Action {
public:
    // Stands in for an action whose class isn't known.
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownAction)
    CSmartPtr<CAnimActionUpdater> Compile(CAnimGraphDoc_CompileContext& context,
                                          const Reflection::Object& holder) const override {
        // The comma logs the error first and then yields null as the result.
        return context.Error(&holder, "This version doesn't know the type of an action, so that it is left out"),
               nullptr;
    }
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { CollectUnknownIDs(*this, used); }
};
UNKNOWN_CLASS(CAnimGraphDoc_UnknownAction, CAnimGraphDoc_Action)

const CAnimParameterBase* CAnimGraphDoc_SetParameterAction::GetParameter() const {
    // Asks the document's parameters, for the editor. Compile asks the context instead, which has
    // those of the running graph.
    return GetGraph() ? GetGraph()->GetParameterManager().GetParameterByID(m_param) : nullptr;
}
CUtlVector<Attribute::UI::Choice_t> CAnimGraphDoc_EmitTagAction::GetTagChoices() const {
    // The leading :: is needed, since the member of the same name hides the free function here.
    return ::GetTagChoices(GetGraph());
}
CUtlVector<Attribute::UI::Choice_t> CAnimGraphDoc_ToggleComponentAction::GetComponentChoices() const {
    return ::GetComponentChoices(GetGraph());
}

// An expression refers to parameters by name within its text, so the IDs behind those names have
// to be collected in addition to what the base class finds.
void CAnimGraphDoc_ExpressionAction::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    CAnimGraphDoc_Action::CollectUsedIDs(used);
    CollectIDsNamedInText(m_expression, GetGraph(), used);
}

// --- Compiling ------------------------------------------------------------------------------------------

CSmartPtr<CAnimActionUpdater> CAnimGraphDoc_SetParameterAction::Compile(CAnimGraphDoc_CompileContext& context,
                                                                        const Reflection::Object& holder) const {
    // The checks form one chain, so at most one error is logged, and the null test protects those
    // after it. None of them returns: the action is made in any case, with an invalid handle if
    // the parameter is missing.
    const CAnimParameterBase* parameter = context.FindParameter(m_param);
    if (!parameter)
        context.Error(&holder, "Set Parameter Action does not have a valid parameter");
    else if (!parameter->m_bGraphWritable)
        context.Error(&holder,
                      "Set Parameter Action cannot use parameter that is not Graph-Writable %s",
                      parameter->GetName().Get());
    else if (m_value.GetType() != parameter->GetType())
        context.Error(&holder,
                      "Set Parameter Action does nothing, since its value has another type than parameter %s",
                      parameter->GetName().Get());
    CSmartPtr<CSetParameterActionUpdater> action(new CSetParameterActionUpdater);
    action->m_hParam = context.GetParamHandle(m_param);
    action->m_value = m_value;
    return action;
}

CSmartPtr<CAnimActionUpdater> CAnimGraphDoc_EmitTagAction::Compile(CAnimGraphDoc_CompileContext& context,
                                                                   const Reflection::Object& holder) const {
    CSmartPtr<CEmitTagActionUpdater> action(new CEmitTagActionUpdater);
    action->m_nTagIndex = context.GetTagIndex(m_tag);
    // The action is kept with the index -1.
    if (action->m_nTagIndex < 0) context.Error(&holder, "Emit Tag Action does not have a valid tag");
    return action;
}

// Sub-graph files that began as copies of one another have components with the same ids. An action means that of its
// own file, where there is one, else the first. This is its place among them.
static int FindPlaceAmongSame(AnimComponentID id, const Reflection::Object& holder,
                              const CAnimGraphDoc_CompileContext& context) {
    // A holder that is a component is searched for directly in the lists below. For a node, its
    // graph has to be found through the path.
    const auto* component = dynamic_cast<const CAnimGraphDoc_Component*>(&holder);
    const CAnimGraphDoc_NodeManager* nodes = nullptr; // around the node that holds the action
    // Goes outwards from the innermost container, dropping the last ID of a copied path in each
    // step, until a sub-graph node with a node manager turns up. For a node of the main graph
    // nothing does, and nodes stays null.
    for (CAnimNodePath path = context.GetCurrentPath(); !component && !nodes && path.m_nCount > 0; --path.m_nCount)
        if (auto* node = dynamic_cast<CAnimGraphDoc_SubGraphNode*>(FindNodeByPath(path, context.GetGraph())))
            nodes = node->GetNodeManager();
    int place = 0;
    // Counts graphs that have the ID but not the action, and tells whether this one has both. If
    // the main graph and sub-graphs A and B share the ID and the action is in B, the main graph
    // raises the place to 1, A raises it to 2, and B ends the search with 2.
    const auto isOwn = [&](const CAnimGraphDoc_SubGraph& subGraph) {
        bool hasComponent = false, hasAction = &subGraph.m_nodeManager == nodes;
        for (const CSmartPtr<CAnimGraphDoc_Component>& each : subGraph.m_componentManager.m_components) {
            hasComponent |= each && each->m_id == id;
            // Without the test of component, a null entry in the list would equal the null
            // component of an action held by a node.
            hasAction |= component && each == component;
        }
        place += hasComponent && !hasAction;
        return hasComponent && hasAction;
    };
    if (isOwn(context.GetGraph())) return 0;
    for (const CAnimGraphDoc_SubGraph* subGraph : GetUsedSubGraphs(context.GetGraph()))
        if (isOwn(*subGraph)) return place;
    // The action's own graph has no such component, so the count is dropped and the first one is
    // meant.
    return 0;
}

CSmartPtr<CAnimActionUpdater> CAnimGraphDoc_ToggleComponentAction::Compile(CAnimGraphDoc_CompileContext& context,
                                                                           const Reflection::Object& holder) const {
    // Tests the document, since the component itself may not have been compiled yet. For the same
    // reason the action stores an ID and a place instead of a pointer.
    if (!context.HasComponent(m_componentID))
        context.Error(this, "Toggle Component Action does not have a valid component");
    CSmartPtr<CToggleComponentActionUpdater> action(new CToggleComponentActionUpdater);
    action->m_componentID = m_componentID;
    action->m_nPlaceAmongSame = FindPlaceAmongSame(m_componentID, holder, context);
    action->m_bSetEnabled = m_bSetEnabled;
    return action;
}

CSmartPtr<CAnimActionUpdater> CAnimGraphDoc_ExpressionAction::Compile(CAnimGraphDoc_CompileContext& context,
                                                                      const Reflection::Object& holder) const {
    const CAnimParameterBase* parameter = context.FindParameter(m_param);
    // Returns here, unlike the set-parameter action, because the type and the name are read from
    // the parameter below.
    if (!parameter)
        return context.Error(&holder, "Expression Action trying to set an invalid or missing parameter"), nullptr;
    if (!parameter->m_bGraphWritable) {
        context.Error(&holder,
                      "Expression Action trying to set parameter \"%s\" which is not writable by the graph",
                      parameter->GetName().Get());
        return nullptr;
    }
    // Comes after the checks, so that an action that is left out doesn't warn about its names as
    // well.
    context.CheckTypedNames(&holder, m_expression);
    CSmartPtr<CExpressionActionUpdater> action(new CExpressionActionUpdater);
    action->m_hParam = context.GetParamHandle(m_param);
    action->m_eParamType = parameter->GetType();
    // Adds the text to the context's list and stores its handle. An empty expression gives an
    // invalid handle, and the action is still made.
    action->m_hScript = context.AddScriptCode(holder, AnimScriptType::ANIMSCRIPT_FUSE_GENERAL, m_expression);
    return action;
}
