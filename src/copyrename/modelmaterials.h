#pragma once

#include "copyrename/visitor.h"
#include "morv0/keyvalues3.h"

// A material that a model shows only because its mesh says so: nothing in the model's document names it.
struct MeshMaterial_t {
    CUtlString name; // in the mesh
    CUtlString file;
    CUtlString alternateName; // see SceneMaterial_t
};

// Makes the materials of a model's meshes children of the model, and returns those that only the meshes name. The scene
// files must be loaded.
CUtlVector<MeshMaterial_t> ListFileMeshMaterials(CCopyRename_Base& model, const KeyValues3& document);

// When some of these materials move, gives all of them an entry in the document's default group, still with their old
// files: the document names them from then on, and the meshes can stay as they are.
void NameFileMeshMaterials(CReferenceVisitor& visit, KeyValues3& document, const CUtlVector<MeshMaterial_t>& materials);
