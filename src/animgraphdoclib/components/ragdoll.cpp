/*
 * Turns the document's ragdoll component into the one that the running graph uses. Compile asks
 * the physics for the model's bodies, and their order ties everything together: weights, bone
 * indices and bone names are matched by position. What doesn't fit is reported to the context, but
 * an updater comes back all the same. The reflection functions set up how the editor shows the
 * component and its lists.
 */
#include "animgraphdoclib/components/ragdoll.h"

#include "animgraph/component.h"
#include "animgraph/components/ragdoll.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/nodes/ragdoll.h"
#include "iface/globals.h"
#include "iface/physics.h"
#include "modeldata/model.h"
#include "modeldata/physicsaggregate.h"
#include "modeldata/resourcedata.h"

static void ReflectWeight(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::ObjectName(&CRigidBodyWeight::GetName));
    type.AddAttribute(Attribute::UI::Edit());
    // FindField wants the published name, not m_flWeight, so the two must be renamed together.
    type.FindField("weight")->AddAttribute(Attribute::UI::Embed());
}
static void ReflectWeightList(Reflection::CTypeInfo& type) {
    using List = CAnimGraphDoc_RigidBodyWeightList;
    type.AddAttribute(Attribute::ObjectName({&List::GetName, &List::SetName}));
    type.AddAttribute(Attribute::UI::AnimGraph::EditRigidBodyWeightList());
    // The number of weights has to be that of the model's bodies, or Compile leaves the list out.
    type.FindField("weights")->AddAttribute(Attribute::UI::HideAddRemoveButtons());
}
static void ReflectComponent(Reflection::CTypeInfo& type) {
    type.ShowFirst({"frequencyMin", "frequencyMax"});
    type.AddAttribute(Attribute::AnimGraph::LimitOne());
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
}
CLASS(CRigidBodyWeight, void, .label = "Rigid Body Weight", .reflect = ReflectWeight)
REFLECTED_CLASS(CAnimGraphDoc_RigidBodyWeightList, Reflection::Object, .storesClassName = true,
                .reflect = ReflectWeightList)
REFLECTED_CLASS(CRagdollComponent, CAnimGraphDoc_Component, .label = "Ragdoll Component",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_ragdoll_sm.png", .reflect = ReflectComponent)

// The names of the bodies that the model falls down with, which are those of bones.
static std::vector<const char*> GetRagdollBodies(const CModel* model) {
    const KPhysXAggregateData_t* physics = model ? GetResourceData(model->m_hPhysicsData) : nullptr;
    // Bodies without joints count as no ragdoll. A missing model gives an empty result, too, so a
    // name in it means that there is a model.
    if (!g_pPhysics || !physics || physics->m_parts.IsEmpty() || physics->m_joints.IsEmpty()) return {};
    return g_pPhysics->GetRagdollBodies(*physics);
}

CSmartPtr<CAnimComponentUpdater> CRagdollComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    const CModel* model = context.GetModel();
    const std::vector<const char*> bodies = GetRagdollBodies(model);
    if (bodies.empty())
        context.Error(this, "Model %s is missing a physics container", model ? model->m_sName.Get() : "");

    CSmartPtr<CRagdollComponentUpdater> updater(new CRagdollComponentUpdater);
    updater->m_name = "Ragdoll Component";
    CopySettings(*this, *updater);
    for (const CAnimGraphDoc_RigidBodyWeightList& list : m_weightLists) {
        // For the bodies hip and tail, a list with one weight is reported and skipped, and a next
        // list with two becomes entry 0. Without bodies, just empty lists pass.
        if (list.m_weights.size() != bodies.size()) {
            context.Error(this,
                          "The number of weights in list %s does not match the model.  Model has %i, weightlist has %i",
                          list.m_name.Get(),
                          int(bodies.size()),
                          list.m_weights.Count());
            continue;
        }
        WeightList& compiled = updater->m_weightLists.emplace_back();
        compiled.m_name = list.m_name;
        for (const CRigidBodyWeight& weight : list.m_weights) compiled.m_weights.push_back(weight.m_flWeight);
    }
    for (const char* body : bodies) {
        // The model can't be null here, as there would be no bodies. A body without a bone gets -1
        // and keeps its place beside the name.
        updater->m_boneIndices.push_back(model->FindBoneIndex(body));
        updater->m_boneNames.push_back(body);
    }
    ForEachNode(context.GetGraph(), [&](const CAnimGraphDoc_Node& node, CAnimNodePath path) {
        // The path is this call's own copy, so appending to it doesn't disturb the walk. If that
        // fails, the node is left out.
        if (dynamic_cast<const CAnimGraphDoc_RagdollNode*>(&node) && path.Append(node.m_nNodeID))
            updater->m_ragdollNodePaths.push_back(path);
    });
    return updater;
}
