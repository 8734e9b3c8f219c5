#pragma once
// Which materials a model shows, by its document, its scenes and its prefabs, and how it goes on showing them when
// their files move.

#include "copyrename/visitor.h"
#include "morv0/keyvalues3.h"

#include <functional>

// A material that a model shows only because its mesh says so: nothing in the model's document names it.
struct MeshMaterial_t {
    CUtlString name; // in the mesh
    CUtlString file;
    CUtlString alternateName; // see SceneMaterial_t
    bool isOptional = false;
};

// What a model puts in the place of its materials.
struct MaterialRemapSet {
    std::vector<std::pair<std::string, std::string>> pairs; // from, to
    std::optional<std::string> assignToAll;
    bool partialAssign = false; // some faces get another material, so the mesh's own may be used or not

    void AddRemapPair(const std::string& from, const std::string& to);
    const std::string* Map(TextView material) const; // or null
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

// Calls `visit` once for each of these prefabs and for those that they show. One counts as disabled when it is so
// wherever it is shown.
using VisitPrefabFn = std::function<void(const CCopyRename_Base& prefab, bool isDisabled)>;
void VisitPrefabs(const CCopyRename_HandlerMap& handlers, const CUtlVector<ModelMaterials_t::Prefab_t>& prefabs,
                  const VisitPrefabFn& visit);

// Fills in the materials that only the meshes of the document name, and makes all materials of its meshes children of a
// model. Those of a prefab are for the models that show it. The scenes must be listed, and for a model its prefabs.
void ListFileMeshMaterials(CCopyRename_Base& model, const KeyValues3& document, ModelMaterials_t& out);

// A scene is rewritten itself when a model has it as a break piece and its materials move. What the document puts in
// the place of these materials by their names then holds for the new names, too.
void ReplaceRenamedMaterials(CReferenceVisitor& visit, KeyValues3& document);

// When some of these materials move, gives all of them an entry in the document's default group, still with their old
// files: the document names them from then on, and the meshes can stay as they are.
void NameFileMeshMaterials(CReferenceVisitor& visit, KeyValues3& document, const CUtlVector<MeshMaterial_t>& materials);
