#pragma once
// Body groups: alternative selections of a model's meshes, of which a game shows one.

#include "modeldoc/node.h"

// Levels of detail are such lists, too.
class CModelDocMeshList : public CModelDocNode {
public:
    FIELDS(CModelDocMeshList)
    FIELD(CUtlVector<CUtlString>, m_Meshes, {}, .key = "meshes")
    END_FIELDS

    int AddMesh(const char* name); // returns its index
    void Validate(CModelDocErrorList& errors, int pass) const override;
};

// The first one of a body group is its default.
class CModelDocBodyGroupChoice final : public CModelDocMeshList {
public:
    FIELDS(CModelDocBodyGroupChoice)
    END_FIELDS

    int GetChoiceIndex() const; // in its body group; -1 when it isn't directly below one
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("BodyGroupChoiceEditor"); }
    bool GetDisplayText(CUtlString* text, int column) const override;
};

class CModelDocBodyGroup final : public CModelDocNode {
public:
    FIELDS(CModelDocBodyGroup)
    FIELD(bool, m_bHiddenInTools, false, .key = "hidden_in_tools", .label = "Hide in Tools")
    FIELD(bool, m_bNonBodyGroupSingleChoice, false, .key = "non_bodygroup_single_choice",
          .label = "Non-BodyGroup Single Choice",
          .help = "If this bodygroup has a single choice, and this is set, do not suffix the output bodygroup name "
                  "with an _@#, output it as is.  Mainly for import compatibility.")
    END_FIELDS

    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};
