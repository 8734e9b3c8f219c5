#pragma once
// Commands that a running graph gives itself: from states, single frames, and a component that repeats them.

#include "animgraph/component.h"

// Remembers nothing: one object serves all characters.
class CAnimActionUpdater : public Reflection::Object, public CRefMT {
public:
    FIELDS(CAnimActionUpdater)
    END_FIELDS
    // Does nothing when what it is for doesn't exist.
    virtual void Execute(CAnimUpdateContext& context) const = 0;
};
void ExecuteActions(std::span<const CSmartPtr<CAnimActionUpdater>> actions, CAnimUpdateContext& context);

// In effect for this update.
class CEmitTagActionUpdater : public CAnimActionUpdater {
public:
    FIELDS(CEmitTagActionUpdater)
    FIELD(int32_t, m_nTagIndex, -1)
    FIELD(bool, m_bIsZeroDuration) // the tag begins and ends at once
    END_FIELDS
    void Execute(CAnimUpdateContext& context) const override;
};

class CSetParameterActionUpdater : public CAnimActionUpdater {
public:
    FIELDS(CSetParameterActionUpdater)
    FIELD(CAnimParamHandle, m_hParam)
    FIELD(CAnimVariant, m_value)
    END_FIELDS
    void Execute(CAnimUpdateContext& context) const override;
};

class CToggleComponentActionUpdater : public CAnimActionUpdater {
public:
    FIELDS(CToggleComponentActionUpdater)
    FIELD(AnimComponentID, m_componentID)
    FIELD(int32_t, m_nPlaceAmongSame) // which of the components with that id: sub-graphs may each have one
    FIELD(bool, m_bSetEnabled, true)
    END_FIELDS
    void Execute(CAnimUpdateContext& context) const override;
};

// Sets a parameter to what a script says.
class CExpressionActionUpdater : public CAnimActionUpdater {
public:
    FIELDS(CExpressionActionUpdater)
    FIELD(CAnimParamHandle, m_hParam)
    FIELD(AnimParamType_t, m_eParamType)
    FIELD(AnimScriptHandle, m_hScript)
    END_FIELDS
    void Execute(CAnimUpdateContext& context) const override;
};
