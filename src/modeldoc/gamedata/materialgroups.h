#pragma once
// The materials of a model: those it usually has, and alternative ones that a game selects by their group's name.

#include "common/meshmaterials.h"
#include "modeldoc/materialremap.h"
#include "modeldoc/meshmodifier.h"

#include <optional>
#include <span>

// The first remap of a material that has these names, the best first; null when there is none.
const MaterialRemap_t* FindMaterialRemap(std::span<const MaterialRemap_t> remaps, std::span<const std::string> names);

// What the model shows by default for a material that a mesh names, and by which names it may be replaced. The folder
// is that of GetMaterialSearchPath.
MeshMaterial FindShownMaterial(const CModelDoc& document, const char* name, const CUtlString& searchPath);

// What a skin puts in its place: skins go by what the model shows first, and then by the names in the meshes. Or null.
const MaterialRemap_t* FindSkinRemap(std::span<const MaterialRemap_t> remaps, const MeshMaterial& shown);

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
    void Apply(CPolygonMeshData& mesh, CBoneList&, CModelDocErrorList&) override { Replace(mesh, {}); }
    void ApplyTo(const CModelDocNode& source, CPolygonMeshData& mesh, CBoneList& bindPose,
                 CModelDocErrorList& errors) override;

private:
    void Replace(CPolygonMeshData& mesh, const CUtlString& searchPath) const;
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
