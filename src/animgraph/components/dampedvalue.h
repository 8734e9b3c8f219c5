#pragma once
// Parameters that follow others at a limited speed.

#include "animgraph/component.h"
#include "animgraph/movement/damping.h"

struct CDampedValueUpdateItem {
    FIELDS(CDampedValueUpdateItem)
    FIELD(CAnimInputDamping, m_damping)
    FIELD(CAnimParamHandle, m_hParamIn) // a float or a vector
    FIELD(CAnimParamHandle, m_hParamOut)
    END_FIELDS
};

// A float is the x of its vector.
struct DampedValue_t {
    FIELDS(DampedValue_t)
    FIELD(Vector, m_value)
    END_FIELDS
};

class CDampedValueComponentUpdater : public CAnimComponentUpdater {
public:
    FIELDS(CDampedValueComponentUpdater)
    FIELD(CUtlVector<CDampedValueUpdateItem>, m_items)
    END_FIELDS
    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;

private:
    CAnimInstanceArray<DampedValue_t> m_values; // of each item
};
