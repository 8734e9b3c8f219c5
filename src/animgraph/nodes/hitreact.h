/*
 * Declares a node over one child whose hits are described by parameters for the trigger, bone,
 * offset, direction and strength. The settings belong to the node itself, while what changes as it
 * runs, two networked counters, a count of seen hits and the list of hits, is held per instance
 * and reached through the update context.
 */
#pragma once
// Lets the child's pose react to hits, which parameters describe.

#include "animgraph/parameters/variant.h"
#include "animgraph/poses/hitreact.h"
#include "animgraph/updatecontext.h"

struct HitReactInstanceData {
    FIELDS(HitReactInstanceData)
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    FIELD(CAnimNetVar<uint8_t>, m_hitCount)
    FIELD(uint8_t, m_nSeenHits) // of the server's
    END_FIELDS
};

class CHitReactUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CHitReactUpdateNode)
    FIELD(HitReactFixedSettings_t, m_opFixedSettings)
    FIELD(CAnimParamHandle, m_triggerParam) // true: there is a hit
    FIELD(CAnimParamHandle, m_hitBoneParam)
    FIELD(CAnimParamHandle, m_hitOffsetParam)
    FIELD(CAnimParamHandle, m_hitDirectionParam)
    FIELD(CAnimParamHandle, m_hitStrengthParam)
    FIELD(float, m_flMinDelayBetweenHits) // seconds
    FIELD(bool, m_bResetChild)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

    // A span owns nothing: it must not be used after the instance data of this context is gone.
    std::span<const HitReactHit_t> GetHits(CAnimUpdateContext& context) const { return context.Get(m_hits); }

private:
    bool IsHit(CAnimUpdateContext& context) const;
    void AddHit(CAnimUpdateContext& context) const;
    void ClearHits(CAnimUpdateContext& context) const;

    // The record and the array are handles, which is why const methods can still change an
    // instance's state through the context.
    CAnimInstanceRecord<HitReactInstanceData> m_data;
    CAnimInstanceArray<HitReactHit_t> m_hits;
};
