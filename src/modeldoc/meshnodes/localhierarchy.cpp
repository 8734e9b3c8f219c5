/*
 * Registers the node for frame ranges in which a bone gets another parent, and supplies its wizard
 * step and its line of text in the editor.
 */
#include "modeldoc/meshnodes/localhierarchy.h"

#include "modeldoc/editorsupport.h"

MODEL_NODE(LocalHierarchy, CModelDocLocalHierarchy, CModelDocAnimMarkupBase, .icon = "localhierarchy",
           .description = "A frame range where a bone is encoded using a different parent (To preserve precision when "
                          "animating an object switching hands, being dropped, etc.)")

void CModelDocLocalHierarchy::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddFrameRangeWizardStep(steps, "Specify the local hierarchy frame range:")
        .SetMemberBool("prefer_full_timeline_default", true);
}

// An empty bone name shows as NONE, an empty parent as WORLD, so a bone "weapon" without a new
// parent reads "weapon -> WORLD" after the type name.
bool CModelDocLocalHierarchy::GetDisplayText(CUtlString* text, int) const {
    text->Format("%s %s -> %s",
                 GetTypeName(),
                 m_BoneName.empty() ? "NONE" : m_BoneName.Get(),
                 m_NewParentBoneName.empty() ? "WORLD" : m_NewParentBoneName.Get());
    return true;
}
