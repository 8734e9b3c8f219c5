/*
 * Declares the stored data of an animation set, along with one lookup of controls by name. A set
 * has its controls in a flat array, while a tree of control groups, starting at the set's root
 * group, has arrays of controls of its own. Preset groups hold presets, and a preset holds the
 * values. These classes are data only: nothing here keeps the flat array and the tree in step, so
 * code that changes one has to see to the other.
 */
#pragma once
// What animators work with: the controls of a character, in groups, and presets of their values.

#include "common/dmetime.h"
#include "datamodel/element.h"

class CDmeOperator;

// The values of some controls: an element for each.
class CDmePreset : public CDmElement {
    FIELDS(CDmePreset)
    FIELD(CDmMemberElementArray<>, m_ControlValues, {}, .key = "controlValues")
    END_FIELDS
};

class CDmePresetGroup : public CDmElement {
    FIELDS(CDmePresetGroup)
    FIELD(CDmMemberElementArray<CDmePreset>, m_Presets, {}, .key = "presets")
    FIELD(CDmMemberVar<bool>, m_bVisible, true, .key = "visible")
    FIELD(CDmMemberVar<bool>, m_bReadOnly, false, .key = "readonly")
    END_FIELDS
};

class CDmePresetGroupInfo : public CDmElement {
    FIELDS(CDmePresetGroupInfo)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_FilenameBase, {}, .key = "filenameBase")
    FIELD(CDmMemberElementArray<CDmePresetGroup>, m_PresetGroups, {}, .key = "presetGroups")
    END_FIELDS
};

class CDmeProceduralPresetSettings : public CDmElement {
    // The stagger interval counts time units, of which a second has 10000: 10000 / 12 is 833.3,
    // stored as 833.
    FIELDS(CDmeProceduralPresetSettings)
    FIELD(CDmMemberVar<float>, m_flJitterScale, 1, .key = "jitterscale")
    FIELD(CDmMemberVar<float>, m_flSmoothScale, 1, .key = "smoothscale")
    FIELD(CDmMemberVar<float>, m_flJitterScaleVector, 2.5f, .key = "jitterscale_vector")
    FIELD(CDmMemberVar<float>, m_flSmoothScaleVector, 2.5f, .key = "smoothscale_vector")
    FIELD(CDmMemberVar<int32_t>, m_nJitterIterations, 5, .key = "jitteriterations")
    FIELD(CDmMemberVar<int32_t>, m_nSmoothIterations, 5, .key = "smoothiterations")
    FIELD(CDmMemberVar<DmeTime_t>, m_StaggerInterval, DmeTime_t{833}, .key = "staggerinterval") // 1/12 s
    END_FIELDS
};

class CDmePhonemeMapping : public CDmElement {
    // The preset is kept as a symbol and not as a reference to an element, so a mapping doesn't
    // follow a preset that gets another name.
    FIELDS(CDmePhonemeMapping)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Preset, {}, .key = "preset") // its name
    FIELD(CDmMemberVar<float>, m_flWeight, 1, .key = "weight")
    END_FIELDS
};

class CDmeControlGroup : public CDmElement {
    // Groups nest through their children. Both colors start as the same opaque light grey, and a
    // new group can be seen, selected and snapped to until a flag is cleared.
    FIELDS(CDmeControlGroup)
    FIELD(CDmMemberElementArray<CDmeControlGroup>, m_Children, {}, .key = "children")
    FIELD(CDmMemberElementArray<>, m_Controls, {}, .key = "controls")
    FIELD(CDmMemberVar<Color>, m_GroupColor, Color(200, 200, 200, 255), .key = "groupColor")
    FIELD(CDmMemberVar<Color>, m_ControlColor, Color(200, 200, 200, 255), .key = "controlColor")
    FIELD(CDmMemberVar<bool>, m_bVisible, true, .key = "visible")
    FIELD(CDmMemberVar<bool>, m_bSelectable, true, .key = "selectable")
    FIELD(CDmMemberVar<bool>, m_bSnappable, true, .key = "snappable")
    END_FIELDS
};

class CDmeAnimationSet : public CDmElement {
    // The root group is created along with the set, by DMMEMBER_NEW_ELEMENT, while the arrays
    // start empty.
    FIELDS(CDmeAnimationSet)
    FIELD(CDmMemberElementArray<>, m_Controls, {}, .key = "controls", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberElementArray<CDmePresetGroup>, m_PresetGroups, {}, .key = "presetGroups")
    FIELD(CDmMemberElementArray<CDmePhonemeMapping>, m_PhonemeMap, {}, .key = "phonememap")
    FIELD(CDmMemberElementArray<CDmeOperator>, m_Operators, {}, .key = "operators")
    FIELD(CDmMemberElement<CDmeControlGroup>, m_RootControlGroup, {}, .key = "rootControlGroup",
          .flags = DMMEMBER_NEW_ELEMENT, .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    END_FIELDS

    CDmElement* FindControl(TextView name) const; // the first of that name, in any case; null when there is none
};
