#pragma once
// The render meshes of a document, by the names under which others refer to them.

#include "modeldoc/modeldoc.h"

struct ModelDocNamedMesh_t {
    CUtlString m_Name; // "unnamed_1" for a node without a name
    CModelDocNode* m_pNode;
    CUtlVector<CPolygonMeshData*> m_Meshes;
};
// Appends all nodes below the list of render meshes that have any. False when there is no such list.
bool GetNamedMeshes(const CModelDoc& document, CUtlVector<ModelDocNamedMesh_t>& out);
int FindNamedMesh(const CUtlVector<ModelDocNamedMesh_t>& meshes, const char* name); // in any letter case; -1: none
