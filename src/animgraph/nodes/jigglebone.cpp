/*
 * Records an operation that works on the child's pose with bone states kept from one update to the
 * next. One flag, m_bReset, asks for a fresh start: Reset, a teleport and a count from the network
 * raise it, and UpdatePose hands it on with the states.
 */
#include "animgraph/nodes/jigglebone.h"

#include "animgraph/nodes/children.h"

CLASS(JiggleBoneInstanceData, void, .name = "JiggleBoneNode")
UPDATE_NODE_CLASS(CJiggleBoneUpdateNode, CUnaryUpdateNode)

void CJiggleBoneUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_bones = builder.AddSavedArray<JiggleBoneState_t>("m_bones", m_opFixedData.m_boneSettings.Count());
    m_data = builder.Add<JiggleBoneInstanceData>();
    // In this mode the count is not networked, so only Reset and teleports raise the flag after
    // the start.
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate) return;
    builder.AddNetVar(m_data,
                      &JiggleBoneInstanceData::m_resetCount,
                      "JiggleBone:m_resetCount",
                      [this](CAnimUpdateContext& context, uint8_t count) {
                          context.Set(context.Get(m_data).m_resetCount, count);
                          context.Get(m_data).m_bReset = true;
                      });
}

void CJiggleBoneUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    if (context.GetSettings().m_bTeleported) context.Get(m_data).m_bReset = true;
    SetPoseHandle(
        context,
        context.AddPoseOperation<CJiggleBonePoseOperation>(*this,
                                                           GetPoseOf(m_pChildNode, context),
                                                           m_opFixedData,
                                                           m_bones,
                                                           PartOf(m_data, &JiggleBoneInstanceData::m_bReset)));
}

void CJiggleBoneUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    // Stops a further reset in the same update, or one after the node has updated, from raising
    // the count again.
    if (WasResetThisUpdate(context) || GetLastUpdateId(context) == context.GetUpdateId()) return;
    CUnaryUpdateNode::Reset(context, startCycle);
    JiggleBoneInstanceData& data = context.Get(m_data);
    // The count is one byte and goes from 255 to 0, which still differs from the value before.
    context.Set(data.m_resetCount, uint8_t(data.m_resetCount + 1));
    data.m_bReset = true;
}
