#pragma once
// Shows a pose that the host hands in.

#include "animgraph/nodeinstance.h"

enum class PoseStreamSpace : int32_t { None = -1, Local, Model, World };

class CInputStreamUpdateNode final : public CLeafUpdateNode {
public:
    FIELDS(CInputStreamUpdateNode)
    END_FIELDS

    void UpdatePose(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;

    // Shown from the next update on, until there is another. One with a wrong number of bones shows the bind pose.
    void SetInputStream(CAnimUpdateContext& context, std::span<const CTransform> bones, PoseStreamSpace space) const;
    int GetBoneCount() const { return int(m_bones.m_nCount); }

private:
    CAnimInstanceArray<CTransform> m_bones;
    CAnimInstanceRecord<PoseStreamSpace> m_space;
};

class CInputStreamAnimNodeInstance final : public CAnimNodeInstanceBase {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CInputStreamAnimNodeInstance)
    END_FIELDS

    int GetBoneCount() const { return Node().GetBoneCount(); }
    void SetInputStream(std::span<const CTransform> bones, PoseStreamSpace space) const {
        Node().SetInputStream(*m_pContext, bones, space);
    }

private:
    const CInputStreamUpdateNode& Node() const { return static_cast<const CInputStreamUpdateNode&>(m_Node); }
};
