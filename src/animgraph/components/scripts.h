#pragma once
// Components that run a script in every update: one of the graph's, or the game's own.

#include "animgraph/component.h"
#include "iface/zephra2host.h"
#include "schemalib/platform_types.h"

class CAnimScriptComponentUpdater : public CAnimComponentUpdater {
public:
    FIELDS(CAnimScriptComponentUpdater)
    FIELD(AnimScriptHandle, m_hScript) // works by the parameters that it sets
    END_FIELDS
    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
};

class CCPPScriptComponentUpdater : public CAnimComponentUpdater {
public:
    FIELDS(CCPPScriptComponentUpdater)
    FIELD(CUtlVector<CGlobalSymbol>, m_scriptsToRun, {}, .label = "Scripts", .published = "scriptsToRun")
    END_FIELDS
    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;

private:
    std::vector<std::shared_ptr<ICPPScript>> m_Scripts; // those that the host knows
};
