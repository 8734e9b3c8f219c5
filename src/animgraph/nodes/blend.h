#pragma once
// Blends the two children between whose keys a value lies.

#include "animgraph/blendcycle.h"
#include "animgraph/inodes.h"
#include "animgraph/movement/damping.h"
#include "animgraph/parameters/variant.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"

#include <array>

// What the key of a child is.
#define BLEND_KEY_TYPES(ROW)                                                                                           \
    ROW(BlendKey_UserValue, 0, "User Defined Values")                                                                  \
    ROW(BlendKey_Velocity, 1, "Velocity") /* how fast and how far the child moves the character */                     \
    ROW(BlendKey_Distance, 2, "Distance")                                                                              \
    ROW(BlendKey_RemainingDistance, 3, "Remaining Distance")
ENUM(BlendKeyType, int32_t, BLEND_KEY_TYPES)

struct BlendNodeInstanceData {
    FIELDS(BlendNodeInstanceData)
    FIELD(float, m_dampedValue)
    FIELD(CBlendCycle, m_cycle)
    FIELD(CAnimNetVar<float>, m_flBlendValue) // a place in the order of the keys
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    END_FIELDS
};

class CBlendUpdateNode : public CAnimUpdateNodeBase, public IAnimVarBindingAdditionalContextLabelHelper {
public:
    FIELDS(CBlendUpdateNode)
    FIELD(CUtlVector<CAnimUpdateNodeRef>, m_children)
    FIELD(CUtlVector<uint8_t>, m_sortedOrder) // the children by the user's keys, or as they were connected
    FIELD(CUtlVector<float>, m_targetValues)  // the user's keys
    FIELD(AnimValueSource, m_blendValueSource, AnimValueSource::Parameter)
    FIELD(CAnimParamHandle, m_paramIndex)
    FIELD(CAnimInputDamping, m_damping)
    FIELD(BlendKeyType, m_blendKeyType)
    FIELD(bool, m_bLockBlendOnReset)
    FIELD(bool, m_bSyncCycles) // a cycle of each child takes as long as one of the node
    FIELD(bool, m_bLoop)
    FIELD(bool, m_bLockWhenWaning)
    END_FIELDS

    int GetChildCount() const override { return m_children.Count(); }
    const CAnimUpdateNodeRef& GetChild(int index) const override { return m_children[index]; }
    bool IsChildActive(CAnimUpdateContext& context, int index) const override;
    bool IsChildOutgoing(CAnimUpdateContext&, int) const override { return false; }
    void PreUpdate(CAnimUpdateContext& context) const override;
    void Update(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    CUtlString GetAdditionalContextLabel(const CAnimUpdateContext&) const override { return m_name; }
    float GetCycle(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    bool IsFinished(CAnimUpdateContext& context) const override;
    float GetTimeRemaining(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;

private:
    struct Share {
        CAnimUpdateNodeRef child;
        float weight = 0;
    };
    struct Pair { // one or two children, or none
        Share shares[2];
        int count = 0;
        const Share* begin() const { return shares; }
        const Share* end() const { return shares + count; }
        bool Has(const CAnimUpdateNodeRef& child) const;
    };
    std::span<const uint8_t> GetOrder(CAnimUpdateContext& context) const;
    // 2.25 is a quarter of the way from the third child in the order to the fourth.
    Pair GetPairAt(CAnimUpdateContext& context, float position) const;
    Pair GetPair(CAnimUpdateContext& context) const;

    bool HasMeasuredKeys() const { return m_blendKeyType != BlendKeyType::BlendKey_UserValue; }
    bool IsDamped() const { return m_damping.m_speedFunction != DampingSpeedFunction::NoDamping; }
    float GetKey(CAnimUpdateContext& context, int child) const;
    using Keys = std::array<float, 256>; // by child
    Keys SortChildren(CAnimUpdateContext& context) const;
    float FindPosition(CAnimUpdateContext& context, const Keys& keys, float value) const;
    void FollowChild(CAnimUpdateContext& context) const;
    void UpdateBlendValue(CAnimUpdateContext& context) const;
    void UpdateDuration(CAnimUpdateContext& context) const;
    template <class Ask> CRootMotion BlendMotion(CAnimUpdateContext& context, Ask ask) const;

    CAnimInstanceRecord<BlendNodeInstanceData> m_data;
    CAnimInstanceArray<uint8_t> m_order; // the children by their measured keys, which clients measure, too
};
