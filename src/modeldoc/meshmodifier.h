#pragma once
// Nodes that change the meshes of the sources that they stand below, whenever these are loaded.

#include "meshprocessing/bonelist.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/node.h"
#include "polygonmesh/polygonmeshdata.h"

class CModelDocBaseMeshModifier : public CModelDocNode {
public:
    FIELDS(CModelDocBaseMeshModifier)
    END_FIELDS

    // The bind pose came with the mesh. The texts of a skinned mesh name all its bones, also those without weights.
    virtual void Apply(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors) = 0;
    // The same for a node's mesh, when something else below the node matters.
    virtual void ApplyTo(const CModelDocNode& /*source*/, CPolygonMeshData& mesh, CBoneList& bindPose,
                         CModelDocErrorList& errors) {
        Apply(mesh, bindPose, errors);
    }
};

enum class MeshModifierScope_t { OwnAndAbove, Own };

// The modifiers below the source, and then those of the nodes above it, the nearest first. So one below a list is for
// every source of the list.
CUtlVector<CModelDocBaseMeshModifier*> GetMeshModifiers(const CModelDocNode& source, MeshModifierScope_t scope);
void ApplyMeshModifiers(const CModelDocNode& source, CPolygonMeshData& mesh, CBoneList& bindPose,
                        CModelDocErrorList& errors, MeshModifierScope_t scope = MeshModifierScope_t::OwnAndAbove);
