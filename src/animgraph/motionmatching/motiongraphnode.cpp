/*
 * Shows a motion graph at parameters and a cycle that are kept for each instance in
 * MotionGraphInstanceData_t. The preview instance writes that record, and the node reads it
 * whenever UpdatePose or GetDuration runs. Nothing here advances the cycle, so the same pose is
 * recorded until a tool sets other values.
 */
#include "animgraph/motionmatching/motiongraphnode.h"

#include <algorithm>
#include <cmath>

CLASS(MotionGraphInstanceData_t, void, .name = "MotionGraphNode")
UPDATE_NODE_CLASS(CMotionGraphUpdateNode, CLeafUpdateNode)
CLASS(IMotionGraphPreviewNodeInstance, void)
REFLECTED_CLASS(CMotionGraphPreviewNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CMotionGraphPreviewNodeInstance, CAnimNodeInstanceBase, IMotionGraphPreviewNodeInstance))

void CMotionGraphUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CLeafUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<MotionGraphInstanceData_t>();
}

void CMotionGraphUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    // Cleared first, so that without a graph no pose of an earlier update is left behind.
    SetPoseHandle(context, {});
    if (!m_pMotionGraph) return;
    const MotionGraphInstanceData_t& data = GetData(context);
    CMotionGraphConfig config;
    std::ranges::copy(data.m_Parameters, config.m_paramValues);
    // Both ends of the step are the same cycle: at 0.4 the graph is asked for 0.4 to 0.4, which
    // covers no way.
    SetPoseHandle(
        context,
        m_pMotionGraph->RecordPoseOperations(
            {context.GetModel(), *m_pMotionGraph, config, data.m_flCycle, data.m_flCycle}, context.GetPoseRecipe()));
}

float CMotionGraphUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    return m_pMotionGraph ? m_pMotionGraph->GetDuration(context.GetModel(), GetData(context).m_Parameters) : 0;
}

const AnimNodeInstanceKind& CMotionGraphUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CMotionGraphPreviewNodeInstance>;
}

void CMotionGraphPreviewNodeInstance::SetPreviewValues(std::span<const float> parameters, float cycle) {
    const auto& node = static_cast<const CMotionGraphUpdateNode&>(m_Node);
    const auto isFinite = [](float value) { return std::isfinite(value); };
    // One value that isn't finite refuses the whole call before anything is written, so the record
    // keeps its last complete set.
    if (!node.m_pMotionGraph || !std::ranges::all_of(parameters, isFinite) || !isFinite(cycle)) return;
    MotionGraphInstanceData_t& data = node.GetData(*m_pContext);
    std::ranges::copy(parameters.first(std::min<size_t>(parameters.size(), kMaxMotionParameters)), data.m_Parameters);
    data.m_flCycle = cycle;
}
