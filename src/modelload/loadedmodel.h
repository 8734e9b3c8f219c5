#pragma once
// Model documents become models that graphs, previews and physics can use.
//
//     CModelDocErrorList errors;
//     const auto loaded = LoadModel(document, "models/crate.kmdl", GetMeshFileLoader(), errors);
//     if (!loaded) … // the errors say why
//     graph.Play(loaded->m_Model);
//
// So far a model has its meshes with body groups and levels of detail, bones, materials, attachments, hitboxes, bounds,
// the animations of files with their motion extracted, weight lists, configurations and the settings for the game.
// Blends, morphs, constraints, physics and cloth are left out.
//
// Models that others name will come from the host's resource system, which loads each once: FindLoadedModel.

#include "modeldata/model.h"
#include "modeldata/physicsaggregate.h"
#include "polygonmesh/polygonmeshdata.h"

class CModelDoc;
class CModelDocErrorList;
class IModelDocMeshFileLoader;

struct LoadedModel_t {
    CModel m_Model;
    PermModelData_t m_Data;                                       // flags, bounds, configurations, key values
    CUtlVector<std::shared_ptr<const CPolygonMeshData>> m_Meshes; // of m_Model.m_Meshes, in their order
    KPhysXAggregateData_t m_Physics;                              // what m_Model.m_hPhysicsData leads to
    CUtlVector<CUtlString> m_Dependencies;                        // files that it was made of
};

// Null, and an error, when a node can't be compiled. The document stays as it is.
std::shared_ptr<const LoadedModel_t> LoadModel(const CModelDoc& document, const char* path,
                                               IModelDocMeshFileLoader& files, CModelDocErrorList& errors);

// What a loaded resource was made with. Null when there is no such model, or the host loads models by itself: which
// it is always, as long as no host makes models by this function.
std::shared_ptr<const LoadedModel_t> FindLoadedModel(const CStrongHandle<InfoForResourceTypeCModel>& model);
