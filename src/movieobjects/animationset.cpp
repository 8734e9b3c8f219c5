/*
 * Registers the element classes used by animation sets, presets and control groups, and finds a
 * control of a set by its name.
 */
#include "movieobjects/animationset.h"

#include "morv0/text.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/operator.h"
#include "movieobjects/timeselection.h"

ELEMENT_CLASS(CDmePreset, CDmElement)
ELEMENT_CLASS(CDmePresetGroup, CDmElement)
ELEMENT_CLASS(CDmePresetGroupInfo, CDmElement)
ELEMENT_CLASS(CDmeProceduralPresetSettings, CDmElement)
ELEMENT_CLASS(CDmePhonemeMapping, CDmElement)
ELEMENT_CLASS(CDmeControlGroup, CDmElement)
ELEMENT_CLASS(CDmeAnimationSet, CDmElement)
ELEMENT_CLASS(CDmeTimeSelection, CDmElement)

CDmElement* CDmeAnimationSet::FindControl(TextView name) const {
    // Null entries are skipped. With controls named Jaw and jaw, either spelling returns the one
    // at the lower index.
    for (int i = 0; i < m_Controls.Count(); ++i)
        if (CDmElement* control = m_Controls.GetElement(i); control && K_stricmp_fast(control->GetName(), name) == 0)
            return control;
    return nullptr;
}
