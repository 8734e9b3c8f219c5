/*
 * Registers the nodes that override foot cycles below an animation file, and builds the display
 * texts for the override and for a full cycle.
 */
#include "modeldoc/constraints/footcycles.h"

MODEL_NODE(FootCycle_Override, CModelDocFootCycleOverride, CModelDocAnimMarkupBase, .name = "FootCycle Override",
           .features = FEATURE_ANIMGRAPH, .parents = {"AnimFile"}, .icon = "feet",
           .description = "Allows the user to override the auto-generated footcycle settings with custom settings")
MODEL_NODE(Foot_Cycle, CModelDocFootCycle, CModelDocNode, .name = "Foot Cycle", .features = FEATURE_ANIMGRAPH,
           .parents = {"FootCycle Override"}, .icon = "foot")
MODEL_NODE(Insert_Foot_Cycle, CModelDocInsertFootCycle, CModelDocNode, .name = "Insert Foot Cycle",
           .features = FEATURE_ANIMGRAPH, .parents = {"FootCycle Override"}, .icon = "foot")

bool CModelDocFootCycleOverride::GetDisplayText(CUtlString* text, int) const {
    *text = GetTypeName();
    // Without a foot name the type name stands alone.
    if (!m_footName.empty()) *text += " (" + m_footName + ")";
    return true;
}

bool CModelDocFootCycle::GetDisplayText(CUtlString* text, int) const {
    // The toe's lift comes before the heel's here, unlike the order of the fields in the class, so
    // the arguments must follow the format. Numbers are padded to three places.
    text->Format("%s (CS: %3d, TU: %3d, HU: %3d, HD: %3d, TD: %3d)",
                 GetTypeName(),
                 m_nCycleStartFrame,
                 m_nToeLiftFrame,
                 m_nHeelLiftFrame,
                 m_nHeelLandFrame,
                 m_nToeLandFrame);
    return true;
}
