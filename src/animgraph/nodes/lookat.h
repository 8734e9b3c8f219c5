#pragma once
// Lets the child's pose look at a target.

#include "animgraph/parameters/variant.h"
#include "animgraph/poses/lookat.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"

struct LookAtInstanceData {
    FIELDS(LookAtInstanceData)
    FIELD(AimState_t, m_look)
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    END_FIELDS
};

class CLookAtUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CLookAtUpdateNode)
    FIELD(LookAtOpFixedSettings_t, m_opFixedSettings)
    FIELD(AnimVectorSource, m_target)
    FIELD(CAnimParamHandle, m_paramIndex)
    FIELD(CAnimParamHandle, m_weightParamIndex) // looks there fully without one
    FIELD(bool, m_bResetChild)
    FIELD(bool, m_bLockWhenWaning) // the target is kept while the node blends out
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

private:
    void FindTarget(CAnimUpdateContext& context) const;

    CAnimInstanceRecord<LookAtInstanceData> m_data;
};
