/*
 * Declares document nodes that mostly hold settings. Their stored values are given in the FIELDS
 * blocks, and most of them name a custom editor that presents them. The little behaviour they have
 * is display text, list buttons, wizard steps and the level of a LOD group, which follows from its
 * position.
 */
#pragma once
// What a model says about its meshes: levels of detail, the order of materials, flags.

#include "modeldoc/gamedata/bodygroups.h"

// --- Levels of detail: a group's place in their list is its level ---------------------------------------

class CModelDocLODGroup final : public CModelDocMeshList {
public:
    // The level is not a field: moving a group among its siblings changes its level, while the
    // threshold travels with the group.
    FIELDS(CModelDocLODGroup)
    FIELD(float, m_flSwitchThreshold, 0, .key = "switch_threshold", .label = "Switch Threshold")
    END_FIELDS

    int GetLODIndex() const; // -1 when it isn't in the list
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("LODGroupEditor"); }
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// Meshes that every level has.
class CModelDocLODGroupAll final : public CModelDocMeshList {
public:
    // It has no threshold, as its meshes don't switch. It derives from the mesh list and not from
    // CModelDocLODGroup, which keeps it out of the count in GetLODIndex.
    FIELDS(CModelDocLODGroupAll)
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("LODGroupEditor"); }
    // The comma operator assigns the text first and then yields true as the result.
    bool GetDisplayText(CUtlString* text, int) const override { return *text = "All LOD Levels", true; }
};

// --- Materials of the mesh above it ---------------------------------------------------------------------

class CModelDocMeshDrawOrder final : public CModelDocNode {
public:
    // An entry's position is its rank: with glass before metal in the list, glass comes first,
    // then metal, then the materials that aren't listed.
    FIELDS(CModelDocMeshDrawOrder)
    FIELD(CUtlVector<CUtlString>, m_drawOrder, {}, .key = "draw_order", .label = "Draw Order",
          .help = "entries will be ordered first, unspecified entries will be added after ordered entries in an "
                  "unspecified order.",
          .editor = EDIT_RESOURCE, .editorArgument = "kmat", .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("MeshDrawOrder"); }
    void GetCustomButtons(CUtlVector<Button_t>& buttons) const override;
    // Returns whether the node dealt with the button itself, which is false for the populate
    // button only.
    bool ExecuteCustomButton(int id) override; // filling the list is for the editor
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// The options of one material, found by its name. This is a plain value inside a node's list and
// not a node. The comparison is defaulted, so a new field takes part in it without further code.
struct MeshSortMaterialOption_t {
    FIELDS(MeshSortMaterialOption_t)
    FIELD(CUtlString, m_MaterialName, {}, .key = "material_name")
    FIELD(bool, m_bInsideOutSort, false, .key = "inside_out_sort")
    FIELD(bool, m_bMakeTwoSided, false, .key = "make_two_sided")
    END_FIELDS
    bool operator==(const MeshSortMaterialOption_t&) const = default;
};

class CModelDocMeshSortOptions final : public CModelDocNode {
public:
    // Both options of a new entry start out false.
    FIELDS(CModelDocMeshSortOptions)
    FIELD(CUtlVector<MeshSortMaterialOption_t>, m_PerMaterialOptions, {}, .key = "per_material_options")
    END_FIELDS
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("MeshSortOptionsEditor"); }
};

// --- The model ------------------------------------------------------------------------------------------

class CModelDocModelDataFlags final : public CModelDocNode {
public:
    // Settings are stored under their keys, so "do_no_cast_shadows" has to keep its spelling,
    // though the field is named differently; otherwise documents that have it would lose the
    // setting.
    FIELDS(CModelDocModelDataFlags)
    FIELD(bool, m_bNoForcedFade, false, .key = "no_forced_fade", .label = "No Forced Fade",
          .help = "Disable global fade for the entity using this model, if the entity supports it.")
    FIELD(bool, m_bDoNotCastShadows, false, .key = "do_no_cast_shadows", .label = "Do Not Cast Shadows",
          .help = "If the entity using this model derives from BaseAnimating will AddEffects( EF_SHADOW ) to the "
                  "entity on spawn")
    END_FIELDS
};
