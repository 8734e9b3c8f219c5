/*
 * Node types with which a model document describes morphs: controls, the expressions that turn
 * them into shapes, shapes that depend on other shapes, and the settings for the stored data of
 * one mesh. The classes hold data and almost no behaviour. They refer to controls and shapes by
 * name, as strings and not by pointer. A control's value reaches a shape through a rule, whose
 * expression reads controls by name and whose target names the shape.
 */
#pragma once
// Morphs: the controls that a game moves, the shapes that follow them, and how the compiler stores these.

#include "modeldoc/node.h"

// With m_bStereo set, a control named smile is compiled into right_smile and left_smile, as the
// help text has it.
class CModelDocMorphControl final : public CModelDocNode {
public:
    // Both limits start at 0, so a new control has no range to move in until one of them gets
    // another value. The usual pair is 0 and 1.
    FIELDS(CModelDocMorphControl)
    FIELD(bool, m_bStereo, false, .key = "stereo", .label = "Stereo",
          .help = "Stereo controls are compiled into right_<name> and left_<name> pairs.")
    FIELD(float, m_flMin, 0, .key = "min_value", .label = "Min Value",
          .help = "The minimum value the controller can have, typically 0")
    FIELD(float, m_flMax, 0, .key = "max_value", .label = "Max Value",
          .help = "The maximum value the controller can have, typically 1")
    FIELD(bool, m_bImplicit, false, .key = "implicit", .label = "Implicit",
          .help = "This value is set when the morph control is created via mesh loading and not explictly created by "
                  "the user",
          .hidden = true)
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// One rule writes one shape: the expression may read several controls, but its result goes to the
// single name in m_target.
class CModelDocMorphRule final : public CModelDocNode {
public:
    FIELDS(CModelDocMorphRule)
    FIELD(CUtlString, m_target, {}, .key = "target", .label = "Target",
          .help = "The named Morph Shape will receive the result of the expression")
    FIELD(CUtlString, m_expression, {}, .key = "expression", .label = "Expression",
          .help = "A mathematical expression which reads from named morph controls and the result is stored in the "
                  "name Target Morph Shape")
    FIELD(bool, m_bImplicit, false, .key = "implicit", .label = "Implicit",
          .help = "This value is set when the morph control is created via mesh loading and not explictly created by "
                  "the user",
          .hidden = true)
    END_FIELDS
};

// --- What follows from other shapes. Each kind has a list of its own among the rules ----------------------

class CModelDocMorphCombinationShape final : public CModelDocNode {
public:
    // One node holds one shape, so a combination of two shapes takes two of these.
    FIELDS(CModelDocMorphCombinationShape)
    FIELD(CUtlString, m_sMorphShape, {}, .key = "shape", .label = "Morph Shape", .editor = EDIT_MORPH_SHAPE)
    END_FIELDS
};

class CModelDocMorphControlPair final : public CModelDocNode {
public:
    // The keys drop a word that the members have: m_sMinMorphShape goes by min_shape. Code that
    // reaches a field by text, as the wizard steps in motion.cpp do, has to use the key.
    FIELDS(CModelDocMorphControlPair)
    FIELD(CUtlString, m_sMinMorphShape, {}, .key = "min_shape", .label = "Min Morph Shape", .editor = EDIT_MORPH_SHAPE)
    FIELD(CUtlString, m_sMaxMorphShape, {}, .key = "max_shape", .label = "Max Morph Shape", .editor = EDIT_MORPH_SHAPE)
    END_FIELDS

    // Its own name, or one made of both shapes: "left_lipUpAndLipDown".
    CUtlString BuildPairName() const;
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// Names a control, where the classes around it name shapes, hence the different editor for its
// field.
class CModelDocMorphStereoControl final : public CModelDocNode {
public:
    FIELDS(CModelDocMorphStereoControl)
    FIELD(CUtlString, m_sMorphControl, {}, .key = "control", .label = "Morph Control", .editor = EDIT_MORPH_CONTROL)
    END_FIELDS
};

class CModelDocMorphIncrementalShape final : public CModelDocNode {
public:
    // The peak starts at 0, so shapes added one after another share the same peak until it is set
    // for each.
    FIELDS(CModelDocMorphIncrementalShape)
    FIELD(CUtlString, m_sMorphShape, {}, .key = "shape", .label = "Morph Shape", .editor = EDIT_MORPH_SHAPE)
    FIELD(float, m_flPeak, 0, .key = "peak", .label = "Peak")
    END_FIELDS
};

class CModelDocMorphDominator final : public CModelDocNode {
public:
    FIELDS(CModelDocMorphDominator)
    FIELD(CUtlString, m_sMorphShape, {}, .key = "shape", .label = "Morph Shape", .editor = EDIT_MORPH_SHAPE)
    END_FIELDS
};

// Each row gives the enumerator, its number and its label. The list is a macro that takes ROW, so
// ENUM can expand it as often as it needs.
#define MORPH_FALLOFFS(ROW) ROW(normal, 0, "Normal") ROW(delayed, 1, "Delayed") ROW(aggressive, 2, "Aggressive")
ENUM(MorphFalloff_t, int32_t, MORPH_FALLOFFS)

class CModelDocMorphSuppressedShape final : public CModelDocNode {
public:
    // A new node has weight 0 and falloff normal, because {} gives an enum the value 0 and that is
    // the number of the normal row. Renumbering the rows would change this default.
    FIELDS(CModelDocMorphSuppressedShape)
    FIELD(CUtlString, m_sMorphShape, {}, .key = "shape", .label = "Morph Shape", .editor = EDIT_MORPH_SHAPE)
    FIELD(float, m_flWeight, 0, .key = "weight", .label = "Weight")
    FIELD(MorphFalloff_t, m_eFalloff, {}, .key = "falloff", .label = "Falloff")
    END_FIELDS
};

// --- The morphs of one render mesh ------------------------------------------------------------------------

class CModelDocMorphParams final : public CModelDocNode {
public:
    // Speed and wrinkle data are kept unless somebody turns them off, while the slow atlas search
    // has to be turned on. The target size of 64 by 64 is a starting point and no limit, since the
    // texture grows when the data needs more.
    FIELDS(CModelDocMorphParams)
    FIELD(bool, m_bDisableMorph, false, .key = "disable_morph", .label = "Disable Morph",
          .help = "If true, morph data from this mesh is ignored by the compiler and won't be part of the resulting "
                  "compiled model.")
    FIELD(bool, m_bIncludeSpeed, true, .key = "include_speed", .label = "Include Speed",
          .help = "If true, and speed vertex map values exists, include them in the resulting morph data.")
    FIELD(bool, m_bIncludeWrinkle, true, .key = "include_wrinkle", .label = "Include Wrinkle",
          .help = "If true, and wrinkle vertex map values exists, include them in the resulting morph data.")
    FIELD(bool, m_bBestFitAtlas, false, .key = "best_fit_atlas", .label = "Best Fit Atlas",
          .help = "If true, try to pack the morph data into the smallest texture size during compile.  This is a slow "
                  "operation.")
    FIELD(int32_t, m_nWidthTarget, 64, .key = "width_target", .label = "Width Target",
          .help = "Set the target width for the morph texture.  It will automatically grow if necessary.  This is the "
                  "starting size for the best fit atlas algorithm, setting it close to the best atlas size will speed "
                  "up compilation if best fit atlas is true.")
    FIELD(int32_t, m_nHeightTarget, 64, .key = "height_target", .label = "Height Target",
          .help = "Set the target height for the morph texture.  It will automatically grow if necessary.  This is the "
                  "starting size for the best fit atlas algorithm, setting it close to the best atlas size will speed "
                  "up compilation if best fit atlas is true.")
    FIELD(int32_t, m_nCutMin, 32, .key = "cut_min", .label = "Cut Min")
    FIELD(int32_t, m_nCutMax, 512, .key = "cut_max", .label = "Cut Max")
    END_FIELDS
};
