/*
 * Declares a leaf node that shows transforms supplied by the host, and the instance class through
 * which the host supplies them. The instance ties the node to one context, so its callers pass
 * only the bones and their space.
 */
#pragma once
// Shows a pose that the host hands in.

#include "animgraph/nodeinstance.h"

#define POSE_STREAM_SPACES(ROW) ROW(None, -1) ROW(Local, 0) ROW(Model, 1) ROW(World, 2)
ENUM(PoseStreamSpace, int32_t, POSE_STREAM_SPACES)

struct InputStreamInstanceData {
    // The space starts as None, so the bind pose shows until a stream that fits has come in.
    FIELDS(InputStreamInstanceData)
    FIELD(PoseStreamSpace, m_eSpace, PoseStreamSpace::None)
    END_FIELDS
};

class CInputStreamUpdateNode final : public CLeafUpdateNode {
public:
    FIELDS(CInputStreamUpdateNode)
    END_FIELDS

    void UpdatePose(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;

    // Shown from the next update on, until there is another. One with a wrong number of bones shows the bind pose.
    void SetInputStream(CAnimUpdateContext& context, std::span<const CTransform> bones, PoseStreamSpace space) const;
    // The count is set by AllocateInstanceData, so it means something only after that.
    int GetBoneCount() const { return int(m_bones.m_nCount); }

private:
    CAnimInstanceArray<CTransform> m_bones;
    CAnimInstanceRecord<InputStreamInstanceData> m_data;
};

class CInputStreamAnimNodeInstance final : public CAnimNodeInstanceBase, public IInputStreamAnimNodeInstance {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CInputStreamAnimNodeInstance)
    END_FIELDS

    int GetBoneCount() const override { return Node().GetBoneCount(); }
    void SetInputStream(std::span<const CTransform> bones, PoseStreamSpace space) const override {
        Node().SetInputStream(*m_pContext, bones, space);
    }

private:
    // The cast is unchecked: this class may only be made for a CInputStreamUpdateNode, which names
    // it in GetInstanceKind.
    const CInputStreamUpdateNode& Node() const { return static_cast<const CInputStreamUpdateNode&>(m_Node); }
};
