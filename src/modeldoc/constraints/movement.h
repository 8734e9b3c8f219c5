#pragma once
// How a character looks at things, and how it moves.

#include "modeldata/modelsettings.h"
#include "modeldoc/gamedata/gamedata.h"

// Bones that turn towards what the character looks at. An element of "LookAtList" in the compiled model.
class CModelDocLookAtChain final : public CModelDocGameData {
public:
    FIELDS(CModelDocLookAtChain)
    FIELD(ModelLookAtChain_t, m_Chain, {}, .key = "lookat_chain")
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("LookAtChainEditor"); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    void WriteModelKeyValues(KeyValues3& keyValues) const override;
    bool RemapReferences(const CModelDocNameRemapTable& table) override;
};

// "MovementSettings" in the compiled model.
class CModelDocMovementSettings final : public CModelDocGameData {
public:
    FIELDS(CModelDocMovementSettings)
    FIELD(ModelMovementSettings_t, m_Settings, {}, .key = "movementsettings")
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override {
        names.emplace_back("MovementSettingsEditor");
    }
    void WriteModelKeyValues(KeyValues3& keyValues) const override;
};
