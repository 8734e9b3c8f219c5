#pragma once
// Which materials a model shows, by its document, its scenes and its prefabs.

#include "copyrename/visitor.h"
#include "morv0/keyvalues3.h"

#include <functional>
#include <span>

// A material of a mesh.
struct MeshMaterial_t {
    std::vector<std::string> names; // in the mesh, see common/meshmaterials.h
    CUtlString name;                // the one that led to the file
    CUtlString file;
    CUtlString alternateName; // see SceneMaterial_t
    CUtlString replacement;   // that the model shows by default for the file; "" for none
    bool isOptional = false;
    bool isNamedInDocument = false; // else the model shows it only because the mesh says so
    bool isReplacement = false;     // something below the mesh has put it there
    std::vector<int> meshes;        // that have it, counted through the document; none for those of a prefab
};

// What a model puts in the place of its materials.
struct MaterialRemapSet {
    std::vector<std::pair<std::string, std::string>> pairs; // from, to
    std::optional<std::string> assignToAll;
    bool partialAssign = false; // some faces get another material, so the mesh's own may be used or not

    void AddRemapPair(const std::string& from, const std::string& to);
    void Add(const MaterialRemapSet& others);                         // for what isn't replaced yet
    const std::string* Map(std::span<const std::string> names) const; // of a material, the best first; or null
    const std::string* Map(const std::string& name) const { return Map({&name, 1}); }
    bool IsReplaced(const std::string& name) const; // by another one
};

// What a model has from its own document and its scenes, and a prefab passes on to the models that show it.
struct ModelMaterials_t {
    struct Prefab_t {
        CUtlString file;
        bool isDisabled;
    };
    CUtlVector<Prefab_t> prefabs;
    MaterialRemapSet defaultRemap;
    CUtlVector<MeshMaterial_t> materials;
};

// The prefabs that a document shows.
CUtlVector<ModelMaterials_t::Prefab_t> ListPrefabs(const KeyValues3& document);

// What the document shows by default in the place of materials. Where a skin replaces one of these, too, the name in a
// mesh is meant, and no file.
MaterialRemapSet ListDefaultRemaps(const KeyValues3& document);

// Calls `visit` once for each of these prefabs and for those that they show. One counts as disabled when it is so
// wherever it is shown.
using VisitPrefabFn = std::function<void(const CCopyRename_Base& prefab, bool isDisabled)>;
void VisitPrefabs(const CCopyRename_HandlerMap& handlers, const CUtlVector<ModelMaterials_t::Prefab_t>& prefabs,
                  const VisitPrefabFn& visit);

// Fills in the materials of the document's meshes that aren't replaced by default, and makes all materials of its
// meshes children of a model. Those of a prefab are for the models that show it. The scenes must be listed, and for a
// model its prefabs.
void ListFileMeshMaterials(CCopyRename_Base& model, const KeyValues3& document, ModelMaterials_t& out);
