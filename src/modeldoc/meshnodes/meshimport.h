#pragma once
// Takes the meshes that are wanted out of an imported file.

#include "modeldoc/meshnodes/meshsource.h"
#include "modeldoc/modeldoc.h"
#include "polygonmesh/polygonmeshdata.h"

class CModelDocMesh;

// In the document's order. Meshes that the importer had to rename can be named either way; where that decides about
// several of one name, there is a warning about the node.
CUtlVector<CModelDocMesh*> SelectImportedMeshes(const ModelDocImportFilter_t& filter, const CModelDoc& imported,
                                                const CModelDocNode* node = nullptr,
                                                CModelDocErrorList* errors = nullptr);

struct ModelDocImportSettings_t {
    const ModelDocImportFilter_t& m_Filter;
    float m_flScale = 1;
    bool m_bSkinParentedTransforms = false; // unskinned meshes are skinned to what they were attached to
};
// Adds the selected meshes to one, and returns how many there were.
int AppendImportedMeshes(CPolygonMeshData& mesh, const CModelDoc& imported, const ModelDocImportSettings_t& settings,
                         const CModelDocNode* node, CModelDocErrorList& errors);
