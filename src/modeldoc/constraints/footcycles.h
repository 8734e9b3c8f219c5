/*
 * Holds foot cycles set by hand as a small tree of nodes: an override carries the tolerances for
 * one foot, and the nodes below it carry frame numbers.
 */
#pragma once
// When the feet leave the ground in an animation, and come down, where its author knows better than the compiler.

#include "modeldoc/animation/markup.h"

// Other settings for one foot; feet.h has those for all animations.
class CModelDocFootCycleOverride final : public CModelDocAnimMarkupBase {
public:
    // The height tolerance is stored as "verticaltolerance" here but as "heighttolerance" in
    // CModelDocFeet. Sanitizing is off by default here and on there, so even an untouched override
    // differs from the general settings.
    FIELDS(CModelDocFootCycleOverride)
    FIELD(CUtlString, m_footName, {}, .key = "footname", .label = "Foot Name", .editor = EDIT_FOOT)
    FIELD(float, m_flMovementTolerance, 0.6f, .key = "locktolerance", .label = "Movement Tolerance")
    FIELD(float, m_flHeightTolerance, 2, .key = "verticaltolerance", .label = "Height Tolerance")
    FIELD(bool, m_bSanitizeTrajectories, false, .key = "sanitizetrajectories", .label = "Sanitize Trajectories")
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "footcycleoverride"); }
    bool GetDisplayText(CUtlString* text, int column) const override;
};

class CModelDocFootCycle final : public CModelDocNode {
public:
    FIELDS(CModelDocFootCycle)
    FIELD(int32_t, m_nCycleStartFrame, 0, .key = "cyclestart", .label = "Cycle Start Frame")
    FIELD(int32_t, m_nHeelLiftFrame, 0, .key = "heellift", .label = "Heel Lift Frame")
    FIELD(int32_t, m_nToeLiftFrame, 0, .key = "toelift", .label = "Toe Lift Frame")
    FIELD(int32_t, m_nHeelLandFrame, 0, .key = "heelland", .label = "Heel Land Frame")
    FIELD(int32_t, m_nToeLandFrame, 0, .key = "toeland", .label = "Toe Land Frame")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// Has a start frame but none of the four lift and land frames of CModelDocFootCycle.
class CModelDocInsertFootCycle final : public CModelDocNode {
public:
    FIELDS(CModelDocInsertFootCycle)
    FIELD(int32_t, m_nCycleStartFrame, 0, .key = "cyclestart", .label = "Cycle Start Frame")
    END_FIELDS
};
