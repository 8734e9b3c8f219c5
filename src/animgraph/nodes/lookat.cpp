/*
 * Records an operation that aims the child's pose at a target, with the aim's state kept in the
 * instance data. FindTarget is the one place that writes the target into that state, normally from
 * PreUpdate, before UpdatePose passes the state on. Resets, whether made here or received, raise
 * m_bReset and fetch the target again, so the aim does not restart toward an old one.
 */
#include "animgraph/nodes/lookat.h"

#include "animgraph/nodes/children.h"

CLASS(LookAtInstanceData, void, .name = "LookAtNode")
UPDATE_NODE_CLASS(CLookAtUpdateNode, CUnaryUpdateNode)

void CLookAtUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<LookAtInstanceData>();
    // A new instance has no earlier aim to go on from, so it begins as if reset.
    builder.Get(m_data).m_look.m_bReset = true;
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate) return;
    builder.AddNetVar(m_data,
                      &LookAtInstanceData::m_resetCount,
                      "LookAt:m_resetCount",
                      [this](CAnimUpdateContext& context, uint8_t count) {
                          LookAtInstanceData& data = context.Get(m_data);
                          // The count is taken as received, not raised, and the child is not reset
                          // from here.
                          context.Set(data.m_resetCount, count);
                          data.m_look.m_bReset = true;
                          FindTarget(context);
                      });
}

void CLookAtUpdateNode::FindTarget(CAnimUpdateContext& context) const {
    context.Get(m_data).m_look.m_vTarget = context.GetVectorValue(m_target, m_paramIndex);
}

void CLookAtUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    // With the lock, the last target found stays while the node wanes. Reset and the network
    // callback still replace it.
    if (!m_bLockWhenWaning || !context.IsWaning()) FindTarget(context);
}

void CLookAtUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    const float weight = m_weightParamIndex.IsValid() ? context.GetParameterValue(m_weightParamIndex).Get<float>() : 1;
    SetPoseHandle(context,
                  context.AddPoseOperation<CLookAtPoseOperation>(*this,
                                                                 GetPoseOf(m_pChildNode, context),
                                                                 weight,
                                                                 PartOf(m_data, &LookAtInstanceData::m_look),
                                                                 m_opFixedSettings,
                                                                 context.GetTimeScale()));
}

void CLookAtUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    // When BeginReset refuses, the child, the count and the aim are all left alone.
    if (!BeginReset(context)) return;
    if (m_pChildNode && m_bResetChild) m_pChildNode->Reset(context, startCycle);
    LookAtInstanceData& data = context.Get(m_data);
    // Wraps from 255 to 0, which still counts as a change.
    context.Set(data.m_resetCount, uint8_t(data.m_resetCount + 1));
    data.m_look.m_bReset = true;
    FindTarget(context);
}
