/*
 * Declares the jiggle node, whose settings are shared while the bone states and the reset flag
 * belong to each instance.
 */
#pragma once
// Lets bones of the child's pose jiggle.

#include "animgraph/poses/jigglebone.h"
#include "animgraph/updatenode.h"

struct JiggleBoneInstanceData {
    // The flag starts as true, so the first operation does not build on bone states that were
    // never filled.
    FIELDS(JiggleBoneInstanceData)
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    FIELD(bool, m_bReset, true)
    END_FIELDS
};

class CJiggleBoneUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CJiggleBoneUpdateNode)
    FIELD(JiggleBoneSettingsList_t, m_opFixedData)
    END_FIELDS

    void UpdatePose(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

private:
    CAnimInstanceRecord<JiggleBoneInstanceData> m_data;
    // Has one state for each entry of the bone settings, counted at allocation.
    CAnimInstanceArray<JiggleBoneState_t> m_bones;
};
