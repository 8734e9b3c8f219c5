/*
 * Hands the child's pose and an aim state kept per instance to an operation that aims it. The
 * target is read before the update, on a reset and when a new reset count arrives, and the
 * operation gets a reference to the state and not a copy of the target. A reset sets a flag in
 * that state next to the new target.
 */
#include "animgraph/nodes/aimmatrix.h"

#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/children.h"
#include "modeldata/model.h"

CLASS(AimMatrixInstanceData, void, .name = "AimMatrixNode")
UPDATE_NODE_CLASS(CAimMatrixUpdateNode, CUnaryUpdateNode)

void CAimMatrixUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<AimMatrixInstanceData>();
    const bool aimsAtOnce = m_opFixedSettings.m_damping.m_speedFunction == DampingSpeedFunction::NoDamping;
    // Without damping there is no earlier aim to start over from, so the count of resets isn't
    // sent.
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate || aimsAtOnce) return;
    builder.AddNetVar(m_data,
                      &AimMatrixInstanceData::m_resetCount,
                      "AimMtx:m_resetCount",
                      [this](CAnimUpdateContext& context, uint8_t count) {
                          // Repeats on the receiving side what Reset does to the aim, but leaves
                          // the child alone.
                          AimMatrixInstanceData& data = context.Get(m_data);
                          context.Set(data.m_resetCount, count);
                          data.m_aim.m_bReset = true;
                          FindTarget(context);
                      });
}

void CAimMatrixUpdateNode::FindTarget(CAnimUpdateContext& context) const {
    context.Get(m_data).m_aim.m_vTarget = context.GetVectorValue(m_target, m_paramIndex);
}

void CAimMatrixUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    // With the lock, a node that is fading out keeps its last target; Reset still reads a new one.
    if (!m_bLockWhenWaning || !context.IsWaning()) FindTarget(context);
}

void CAimMatrixUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context,
                  context.AddPoseOperation<CAimMatrixPoseOperation>(*this,
                                                                    GetPoseOf(m_pChildNode, context),
                                                                    PartOf(m_data, &AimMatrixInstanceData::m_aim),
                                                                    m_opFixedSettings,
                                                                    context.GetTimeScale()));
    constexpr int kBlendedPoses = 4;
    // The sequence is entered once for each blended pose, and not at all when the index is -1.
    for (int i = 0; m_hSequence != -1 && i < kBlendedPoses; ++i) context.AddSequenceLayer(m_hSequence, {});
}

void CAimMatrixUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    // When BeginReset declines, neither the child nor the count may change.
    if (!BeginReset(context)) return;
    if (m_pChildNode && m_bResetChild) m_pChildNode->Reset(context, startCycle);
    AimMatrixInstanceData& data = context.Get(m_data);
    // The count wraps from 255 to 0, which is still a change; only a difference matters, not the
    // size.
    context.Set(data.m_resetCount, uint8_t(data.m_resetCount + 1));
    data.m_aim.m_bReset = true;
    FindTarget(context);
}

void CAimMatrixUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                         CFootMotionArray& feet) const {
    const CModel* model = context.GetModel();
    // A blend mode keeps the feet of the child. Without one they come from the aim sequence, or
    // are default states when there is no sequence or model.
    if (m_opFixedSettings.m_eBlendMode != AimMatrixBlendMode::AimMatrixBlendMode_None)
        CUnaryUpdateNode::GetFootMotion(context, root, feet);
    else if (m_hSequence == -1 || !model)
        feet = CFootMotionArray(feet.Count());
    else
        SampleFeet(model->GetSequence(m_hSequence), feet, root, {}, GetDuration(context), false);
}
