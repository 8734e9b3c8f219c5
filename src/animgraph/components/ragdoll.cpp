/*
 * Blends the weights of the graph's ragdoll nodes into one weight per body and offers them to the
 * game. PostUpdate refills the array; the instance reads the same memory, both for the game and
 * for the previews in the editor. In the other direction, UpdatePoseHistory writes a simulated
 * pose back over a remembered one.
 */
#include "animgraph/components/ragdoll.h"

#include "animgraph/components/editorinstance.h"
#include "animgraph/graph.h"

CLASS(WeightList, void)
CLASS(RagdollInstanceData, void, .name = "RagdollData")
REFLECTED_CLASS(CRagdollComponentUpdater, CAnimComponentUpdater)

static void ReflectPreview(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::ObjectName(&CWeightPreview::GetName));
    type.FindField("weight")->AddAttribute(Attribute::UI::Embed());
    type.FindField("weight")->AddAttribute(Attribute::UI::AutoRefresh());
}
REFLECTED_CLASS(CWeightPreview, Reflection::Object, .reflect = ReflectPreview)

static void ReflectInstance(Reflection::CTypeInfo& type) {
    UseReflectionEditor(type);
    type.FindField("frequencyMin")->AddAttribute(Attribute::UI::EditLabel());
    type.FindField("frequencyMax")->AddAttribute(Attribute::UI::EditLabel());
    // Looks up the published name, not m_weightPreviews. The result is dereferenced, so the names
    // here must match those in the class.
    Reflection::CField& weights = *type.FindField("Weights");
    weights.AddAttribute(Attribute::UI::AutoExpand());
    weights.AddAttribute(Attribute::UI::ReadOnly());
    weights.AddAttribute(Attribute::UI::HideAddRemoveButtons());
}
CLASS(IRagdollComponentInstance, void)
REFLECTED_CLASS(CRagdollComponentInstance, CAnimComponentInstance, .label = "Ragdoll Component",
                .icon = COMPONENT_ICON("ragdoll_sm"),
                .bases = BASES(CRagdollComponentInstance, CAnimComponentInstance, IRagdollComponentInstance),
                .reflect = ReflectInstance)

CSmartPtr<CAnimComponentInstance> CRagdollComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CRagdollComponentInstance(*this, context);
}
void CRagdollComponentUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimComponentUpdater::AllocateInstanceData(builder);
    // One weight per entry of m_boneIndices, so both can be indexed by body.
    m_weights = builder.AddSavedArray<float>("m_weights", m_boneIndices.Count());
    m_data = builder.Add<RagdollInstanceData>();
}
int CRagdollComponentUpdater::FindWeightListIndex(const CUtlString& name) const {
    // Of equal names the first counts.
    const auto found = std::ranges::find(m_weightLists, name, &WeightList::m_name);
    return found != m_weightLists.end() ? int(found - m_weightLists.begin()) : -1;
}
std::span<float> CRagdollComponentUpdater::GetWeights(CAnimUpdateContext& context) const {
    return context.Get(m_weights);
}
RagdollPoseControl CRagdollComponentUpdater::GetPoseControl(CAnimUpdateContext& context) const {
    return context.Get(m_data).m_ePoseControl;
}

void CRagdollComponentUpdater::PostUpdate(CAnimUpdateContext& context) const {
    const std::span<float> weights = GetWeights(context);
    // The nodes add up from 0, so nothing lingers from the last update. Two nodes at 0.5 with 1
    // and 0.6 for a body give 0.8.
    std::ranges::fill(weights, 0.0f);
    for (const CAnimNodePath& path : m_ragdollNodePaths) {
        const auto* node = dynamic_cast<const CRagdollUpdateNode*>(context.GetGraph().GetNodeByPath(path));
        // A path that leads to no ragdoll node counts as 0.
        const float share = node ? context.GetNodeWeight(node) : 0;
        if (!(share > 0)) continue;
        // Without a list the node adds no weight but may still choose the pose control.
        if (m_weightLists.IsValidIndex(node->m_nWeightListIndex)) {
            const CUtlVector<float>& list = m_weightLists[node->m_nWeightListIndex].m_weights;
            for (size_t i = 0; i < std::min(weights.size(), list.size()); ++i)
                weights[i] = std::clamp(weights[i] + share * list[i], 0.0f, 1.0f);
        }
        // The last node that plays and isn't blending out decides. When there is none, the earlier
        // choice stays, unlike the weights.
        if (!node->IsBlendingOut(context)) context.Get(m_data).m_ePoseControl = node->m_poseControlMethod;
    }
}

// --- For the game ---------------------------------------------------------------------------------------

CRagdollComponentInstance::CRagdollComponentInstance(const CRagdollComponentUpdater& updater,
                                                     CAnimUpdateContext& context)
    : CAnimComponentInstance(updater, context) {
    // The previews keep pointers into this array, so the instance data must be allocated before
    // and stay in place as long as they are used.
    const std::span<const float> weights = GetWeights();
    for (size_t i = 0; i < std::min(weights.size(), updater.m_boneNames.size()); ++i) {
        CWeightPreview& preview = m_weightPreviews.emplace_back();
        preview.m_name = updater.m_boneNames[i];
        preview.m_pWeight = &weights[i];
    }
}

bool CRagdollComponentInstance::UpdatePoseHistory(float time, const CAnimPose& pose, const CTransform& transform) {
    CPoseCache& cache = m_pContext->m_PoseCache;
    // Searches from the end and changes only the first entry whose time is within 0.001.
    for (int i = cache.Count(); i-- > 0;) {
        if (std::abs(cache[i].m_flTime - time) > 0.001f) continue;
        const std::span<CTransform> bones = cache[i].m_pPose->WriteLocalTransforms();
        const std::span<const CTransform> simulated = pose.GetLocalTransforms();
        // Bones beyond the shorter of the two poses keep what they had.
        std::copy_n(simulated.begin(), std::min(bones.size(), simulated.size()), bones.begin());
        cache.SetTransform(i, transform);
        return true;
    }
    return false;
}
