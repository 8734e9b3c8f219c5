#pragma once
// The materials of a model: those it usually has, and alternative ones that a game selects by their group's name.

#include "modeldoc/materialremap.h"
#include "modeldoc/meshmodifier.h"

#include <optional>
#include <span>

// Of several remaps of a material the first one counts; null when there is none.
const MaterialRemap_t* FindMaterialRemap(std::span<const MaterialRemap_t> remaps, const char* material);

class CModelDocBaseMaterialRemap : public CModelDocNode {
public:
    FIELDS(CModelDocBaseMaterialRemap)
    FIELD(CUtlVector<MaterialRemap_t>, m_Remaps, {}, .key = "remaps")
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("MaterialGroupEditor"); }
};

class CModelDocDefaultMaterialGroup final : public CModelDocBaseMaterialRemap {
public:
    FIELDS(CModelDocDefaultMaterialGroup)
    FIELD(bool, m_bUseGlobalDefault, false, .key = "use_global_default")
    FIELD(CUtlString, m_GlobalDefaultMaterial, {}, .key = "global_default_material")
    END_FIELDS
};

class CModelDocMaterialGroup final : public CModelDocBaseMaterialRemap {
public:
    FIELDS(CModelDocMaterialGroup)
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

class CModelDocMeshModifier_MaterialReplace final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_MaterialReplace)
    FIELD(CUtlVector<MaterialRemap_t>, m_Remaps, {}, .key = "remaps")
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("MaterialGroupEditor"); }
    void Apply(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors) override;
};

// The remaps of a node, whichever type it has: for editors. What they change is recorded for undo.
class CModelDocMaterialRemapList {
public:
    static std::optional<CModelDocMaterialRemapList> Find(CModelDocNode& node); // nothing for one that has none

    int GetCount() const { return m_Remaps.Count(); }
    CUtlString GetRemapFrom(int index) const { return m_Remaps[index].m_From.GetName(); }
    CUtlString GetRemapTo(int index) const { return m_Remaps[index].m_To.GetName(); }
    int FindRemap(const char* material) const; // the first one's index; -1 when there is none

    int AddRemap(const char* from, const char* to); // its index
    void SetRemapFrom(int index, const char* material) { SetName(m_Remaps[index].m_From, material); }
    void SetRemapTo(int index, const char* material) { SetName(m_Remaps[index].m_To, material); }
    void SetCount(int count); // new ones are empty

private:
    CModelDocMaterialRemapList(CModelDocNode& owner, CUtlVector<MaterialRemap_t>& remaps)
        : m_Owner(owner), m_Remaps(remaps) {}
    void SetName(CResourceName& name, const char* material);

    CModelDocNode& m_Owner;
    CUtlVector<MaterialRemap_t>& m_Remaps;
};
