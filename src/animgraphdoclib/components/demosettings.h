/*
 * Holds the capture settings that Compile passes on to the updater.
 */
#pragma once
// What of a character's animation is recorded.

#include "animgraph/demo/democapture.h"
#include "animgraphdoclib/component.h"

class CDemoSettingsComponent final : public CAnimGraphDoc_Component {
public:
    // The flag belongs to the base class, so its different default is set here and not in a FIELD
    // line.
    CDemoSettingsComponent() { m_bStartEnabled = false; }
    FIELDS(CDemoSettingsComponent)
    FIELD(CAnimDemoCaptureSettings, m_settings)
    END_FIELDS
    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
