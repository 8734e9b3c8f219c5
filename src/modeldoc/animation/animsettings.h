/*
 * Declares five kinds of node that consist mostly of fields, along with the enum for compression
 * levels. Each FIELD row holds a member's type, name and default together with the key it is
 * stored under and its looks in the editor, so a setting is described in one place. The overrides
 * add only what depends on the values, such as labels and checks. References to animations and
 * activities are held as names, not as pointers to nodes.
 */
#pragma once
// Small settings of animations and of the list of them.

#include "modeldoc/animation/markup.h"
#include "modeldoc/gamedata/gamedata.h"

// Another name under which an animation's activity is chosen.
class CModelDocActivityModifier final : public CModelDocAnimMarkupBase {
public:
    // A new modifier has weight 1 and no activity name. GetDisplayText shows the name but not the
    // weight.
    FIELDS(CModelDocActivityModifier)
    FIELD(CUtlString, m_sActivityName, {}, .key = "activity_name", .label = "Activity Name", .editor = EDIT_ACTIVITY)
    FIELD(int32_t, m_nActivityWeight, 1, .key = "activity_weight", .label = "Activity Weight")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// Holds a value for timing under an identifier. The switch and the value are separate fields, so
// turning the override off doesn't lose the number.
class CModelDocAnimGameplayTiming final : public CModelDocNode {
public:
    FIELDS(CModelDocAnimGameplayTiming)
    FIELD(CUtlString, m_strGameplayIdentifier, {}, .key = "gameplay_identifier", .label = "Gameplay Identifier")
    FIELD(bool, m_bOverrideTiming, false, .key = "b_override_timing", .label = "Override Timing")
    FIELD(float, m_flOverrideTimingValue, 0, .key = "fl_override_timing_value", .label = "Override Value")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// The order of the animations in the compiled model. Those that aren't named come after the others.
class CModelDocAnimOrder final : public CModelDocNode {
public:
    // The position in the vector is the position wanted. With "run" and "walk" listed and "idle"
    // left out, the result is run, walk, idle.
    FIELDS(CModelDocAnimOrder)
    FIELD(CUtlVector<CUtlString>, m_animOrder, {}, .key = "anim_order", .label = "Animation Order",
          .help =
              "Order of animation sequences in compiled model.  Specified entries will be ordered first, unspecified "
              "entries will be added after ordered entries in an unspecified order.",
          .editor = EDIT_ANIMATION, .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("AnimOrder"); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    void GetCustomButtons(CUtlVector<Button_t>& buttons) const override;
    bool ExecuteCustomButton(int id) override;
};

// The rows are a macro so that the enum below and its table in the source file grow from one list.
// A new level needs only a row here. The number is the enum's value, so renumbering a row changes
// what existing numbers mean.
#define ACL_COMPRESSION_LEVELS(ROW)                                                                                    \
    ROW(lowest, 0, "Lowest")                                                                                           \
    ROW(low, 1, "Low") ROW(medium, 2, "Medium") ROW(high, 3, "High") ROW(highest, 4, "Highest")
ENUM(AclCompressionLevel_t, int32_t, ACL_COMPRESSION_LEVELS)

// How animations are compressed: below the list for all of them, below an animation for that one.
class CModelDocAclParameters final : public CModelDocNode {
public:
    // Declared without sizes, which the definitions in the source file supply. Where only this
    // header is seen the arrays can be passed on as pointers, but sizeof doesn't work on them.
    static const char kLevelHelp[], kDistanceHelp[], kErrorHelp[], kPrecisionHelp[];

    // Lengths are in game units, that is inches: a vertex distance of 1 is 2.54 cm. By their help
    // texts, the level, the vertex distance and the error threshold act on skeletal animation, and
    // the two fields for tracks on morphs.
    FIELDS(CModelDocAclParameters)
    FIELD(AclCompressionLevel_t, m_eCompressionLevel, AclCompressionLevel_t::medium, .key = "compression_level",
          .label = "Compression Level", .help = kLevelHelp)
    FIELD(float, m_flVirtualVertexDistance, 1, .key = "virtual_vertex_distance", .label = "Virtual Vertex Distance",
          .help = kDistanceHelp)
    FIELD(float, m_flTranslationConstantThreshold, 0.0004f, .key = "translation_constant_threshold",
          .label = "Translation Constant Threshold",
          .help = "Threshold value to use when detecting if translation tracks are constant or default. In game units, "
                  "i.e. inches")
    FIELD(float, m_flErrorThreshold, 0.004f, .key = "error_threshold", .label = "Error Threshold", .help = kErrorHelp)
    FIELD(float, m_flTracksPrecision, 0.001f, .key = "tracks_precision", .label = "Tracks Precision",
          .help = kPrecisionHelp)
    FIELD(float, m_flTracksConstantThreshold, 0.01f, .key = "tracks_constant_threshold",
          .label = "Tracks Constant Threshold", .help = kPrecisionHelp)
    END_FIELDS
};

// A block of keys that the author writes, for the game to read from the compiled model.
class CModelDocRawGameKeys final : public CModelDocGameData {
public:
    // The text is stored as it was typed, so text that doesn't parse is kept and can be corrected.
    FIELDS(CModelDocRawGameKeys)
    FIELD(CUtlString, m_sKeyValueText, {}, .key = "key_value_text")
    FIELD(CUtlString, m_ModelSubkey, {}, .key = "model_subkey", .label = "Model SubKey") // where it stands there
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override {
        names.emplace_back("GenericKeyValuesEditor");
    }
    void Validate(CModelDocErrorList& errors, int pass) const override;
    // Adds at most one member to keyValues, named by m_ModelSubkey. It adds none when either field
    // is empty or the text doesn't parse.
    void WriteModelKeyValues(KeyValues3& keyValues) const override;
    bool GetDisplayText(CUtlString* text, int column) const override;
};
