#pragma once
// Runs actions in every update.

#include "animgraph/actions.h"

class CActionComponentUpdater : public CAnimComponentUpdater {
public:
    FIELDS(CActionComponentUpdater)
    FIELD(CUtlVector<CSmartPtr<CAnimActionUpdater>>, m_actions) // may hold null
    END_FIELDS
    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
};
