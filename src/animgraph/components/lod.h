/*
 * Declares an updater with the configured level and an instance that exposes the live one as a
 * published property. The two share no member and meet in the per-tick settings.
 */
#pragma once
// Sets the level of detail that characters have on the server.

#include "animgraph/component.h"
#include "reflection/attributes.h"

class CLODComponentUpdater : public CAnimComponentUpdater {
public:
    FIELDS(CLODComponentUpdater)
    FIELD(int32_t, m_nServerLOD, -1) // -1: all bones
    END_FIELDS
    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void OnGraphInstanceCreated(CAnimUpdateContext& context) const override;
};

class CLODComponentInstance final : public CAnimComponentInstance {
public:
    using CAnimComponentInstance::CAnimComponentInstance;
    FIELDS(CLODComponentInstance)
    PROP(int32_t, "Current LOD", GetCurrentLOD, SetCurrentLOD, .published = "Current LOD")
    END_FIELDS
    int32_t GetCurrentLOD() const;
    void SetCurrentLOD(int32_t level);
    // Each choice's value is the level as text, ready for the property.
    CUtlVector<Attribute::UI::Choice_t> GetLODChoices() const;
};
