#pragma once
// Model documents become models that graphs, previews and physics can use.
//
//     CModelDocErrorList errors;
//     const auto loaded = LoadModel(document, "models/crate.kmdl", GetMeshFileLoader(), errors);
//     if (!loaded) … // the last error says why
//     graph.Play(loaded->m_Model);
//
// What the model's animations are made of stands in composedsequence.h, its bodies in physics.h and its cloth in
// cloth.h. Break pieces and particle snapshots are files of their own, which the host's compiler writes.
//
// Models that others name come from the host's resource system, which loads each once (modelload/modelinterface.h).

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

// Null when a node can't be compiled: the last error says why. Other errors tell what the model lacks. The document
// stays as it is.
std::shared_ptr<const LoadedModel_t> LoadModel(const CModelDoc& document, const char* path,
                                               IModelDocMeshFileLoader& files, CModelDocErrorList& errors);

// What a loaded resource was made with. Null when it isn't loaded, or when the host makes models in a way of its own.
std::shared_ptr<const LoadedModel_t> FindLoadedModel(const CStrongHandle<InfoForResourceTypeCModel>& model);
