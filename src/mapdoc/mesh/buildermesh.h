#pragma once
// Meshes as the map builder takes them: plain faces in the map's space, without what isn't seen, and how they are lit,
// drawn and collided with.

#include "mapdoc/buildrecords.h"
#include "mapdoc/mesh/mapmesh.h"

struct BuilderMeshOptions {
    bool forceOverrideMaterial = false; // even when the node has none
    bool inNodeSpace = false;
};
// The node stays as it is. Nothing when the document can't be made.
std::optional<BuilderMeshRecord_t> ConvertMeshForBuilder(const CMapMesh& node, const BuilderMeshOptions& options = {});
