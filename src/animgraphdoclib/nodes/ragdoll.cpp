/*
 * Describes the ragdoll node to the editor and turns the document node into its runtime
 * counterpart. The combo box offers weight lists by name, gathered from the ragdoll components of
 * the document's sub-graphs. Compile swaps the stored name for an index into the ragdoll component
 * that the context finds.
 */
#include "animgraphdoclib/nodes/ragdoll.h"

#include "animgraph/components/ragdoll.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/components/ragdoll.h"
#include "nodehelpers.h"

static void Reflect(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    // FindField takes the published name and its result is used unchecked, so the strings here
    // must match the header's.
    Reflection::CField& weightList = *type.FindField("weightListName");
    weightList.AddAttribute(Attribute::FriendlyName("Weight List"));
    weightList.AddAttribute(Attribute::UI::EditComboBox(&CAnimGraphDoc_RagdollNode::GetWeightListChoices));
    type.FindField("poseControlMethod")->AddAttribute(Attribute::FriendlyName("Pose Control Method"));
}
REFLECTED_CLASS(CAnimGraphDoc_RagdollNode, CAnimGraphDoc_Node, .label = "Ragdoll", .metadata = {{"Color", 0x8f8803ff}},
                .reflect = Reflect)

CUtlVector<Attribute::UI::Choice_t> CAnimGraphDoc_RagdollNode::GetWeightListChoices() const {
    CUtlVector<Attribute::UI::Choice_t> choices{{"", "<Invalid>"}};
    if (!GetGraph()) return choices;
    ForEachSubGraph(*GetGraph(), [&](const CAnimGraphDoc_SubGraph& subGraph) {
        for (const CSmartPtr<CAnimGraphDoc_Component>& component : subGraph.m_componentManager.m_components)
            if (auto* ragdoll = dynamic_cast<const CRagdollComponent*>(component.Get()))
                for (const CAnimGraphDoc_RigidBodyWeightList& list : ragdoll->m_weightLists)
                    choices.push_back({list.m_name, list.m_name});
    });
    return choices;
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_RagdollNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CRagdollUpdateNode> node(new CRagdollUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    const auto* component = context.FindComponentOfClass<CRagdollComponentUpdater>();
    // Without a ragdoll component the node keeps its child and its default settings, and no error
    // is raised here; the weight list is looked up only when there is a component to search.
    if (!component) return node;
    CopySettings(*this, *node);
    node->m_nWeightListIndex = component->FindWeightListIndex(m_weightListName);
    if (node->m_nWeightListIndex < 0) context.Error(this, "Invalid weightlist name %s", m_weightListName.Get());
    return node;
}
