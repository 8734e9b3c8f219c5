#pragma once
// Decides when the feet of the child's pose are pinned to where they stand.

#include "animgraph/nodeinstance.h"
#include "animgraph/parameters/variant.h"
#include "animgraph/poses/footpinning.h"

#define FOOT_PINNING_TIMING_SOURCES(ROW)                                                                               \
    ROW(FootMotion, 0) /* while the child's animation has the foot on the ground */                                    \
    ROW(Tag, 1)        /* while the foot's tag is active */                                                            \
    ROW(Parameter, 2)  /* while the foot's parameter is true */
ENUM(FootPinningTimingSource, int32_t, FOOT_PINNING_TIMING_SOURCES)

struct FootPinningInstanceData {
    FIELDS(FootPinningInstanceData)
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    FIELD(PositionAndYaw_t, m_root) // of the character after the last update,
    FIELD(bool, m_bHasRoot)         // unless the game was saved before that was kept
    END_FIELDS
};

class CFootPinningUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CFootPinningUpdateNode)
    FIELD(FootPinningPoseOpFixedData_t, m_poseOpFixedData)
    FIELD(FootPinningTimingSource, m_eTimingSource)
    FIELD(CUtlVector<CAnimParamHandle>, m_params) // of each foot
    FIELD(bool, m_bResetChild)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void PostUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;

    std::span<const FootPinningFootState_t> GetFeet(CAnimUpdateContext& context) const;

private:
    void ReleaseFeet(CAnimUpdateContext& context) const;
    void CarryStandingFeet(CAnimUpdateContext& context, const CFootMotionArray& feet) const;

    CAnimInstanceRecord<FootPinningInstanceData> m_data;
    CAnimInstanceArray<FootPinningFootState_t> m_feet;
};

// Feet count as in the node's settings.
class CFootPinningAnimNodeInstance final : public CAnimNodeInstanceBase, public IFootPinningAnimNodeInstance {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CFootPinningAnimNodeInstance)
    END_FIELDS

    int GetFootCount() const override { return int(Node().GetFeet(*m_pContext).size()); }
    Vector GetPinnedToePosition(int foot) const override { return Foot(foot).m_pinnedFootBase.m_vToePosition; }
    Vector GetPinnedHeelToToe(int foot) const override { return Foot(foot).m_pinnedFootBase.m_vHeelToToe; }
    Vector GetPinnedGroundNormal(int foot) const override { return Foot(foot).m_pinnedFootBase.m_vGroundNormal; }
    int GetFootPinState(int foot) const override;

private:
    const CFootPinningUpdateNode& Node() const { return static_cast<const CFootPinningUpdateNode&>(m_Node); }
    const FootPinningFootState_t& Foot(int foot) const { return Node().GetFeet(*m_pContext)[foot]; }
};
