/*
 * Answers questions about a node by passing the held context to the node, which keeps no state of
 * the instance here. A node counts as active when its last update has the ID of the context's
 * current one, and only then is its pose handle given out.
 */
#include "animgraph/nodeinstance.h"

#include "animgraph/updatecontext.h"
#include "modeldata/model.h"

CLASS(IAnimNodeInstance, Reflection::Object)
CLASS(IAnimVarBindingAdditionalContextLabelHelper, void)
REFLECTED_CLASS(CAnimNodeInstanceBase, IAnimNodeInstance)

CAnimNodeInstanceBase::CAnimNodeInstanceBase(const CAnimUpdateNodeBase& node, CAnimUpdateContext& context)
    : m_Node(node), m_pContext(&context) {}
CAnimNodeInstanceBase::~CAnimNodeInstanceBase() = default;

bool CAnimNodeInstanceBase::IsActive() const {
    return m_Node.GetLastUpdateId(*m_pContext) == m_pContext->GetUpdateId();
}
float CAnimNodeInstanceBase::GetWeight() const { return m_pContext->GetNodeWeight(&m_Node); }
AnimNodeID CAnimNodeInstanceBase::GetChildNodeID(int child) const {
    // The range is checked before the child is fetched, and an empty slot gives the default ID
    // too.
    const CAnimUpdateNodeBase* found = HasChild(child) ? m_Node.GetChild(child).Get() : nullptr;
    return found ? found->GetNodeID() : AnimNodeID();
}
CPoseHandle CAnimNodeInstanceBase::GetPoseHandle() const {
    return IsActive() ? m_Node.GetPoseHandle(*m_pContext) : CPoseHandle();
}

CFootMotionState CAnimNodeInstanceBase::GetFoot(int foot) const {
    const CModel* model = m_pContext->GetModel();
    // Without a model the array is empty, so the check below turns every index away before the
    // node is asked.
    CFootMotionArray feet(model ? model->GetFootCount() : 0);
    if (foot < 0 || foot >= feet.Count()) return {};
    const PositionAndYaw_t root = TransformToPositionYaw(m_pContext->GetSettings().m_startingLocalToWorld);
    m_Node.GetCachedFootMotion(*m_pContext, root, feet);
    return feet[foot];
}
