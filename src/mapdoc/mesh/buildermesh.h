#pragma once
// Meshes as the map builder takes them: plain faces in the map's space, without what isn't seen, and how they are lit,
// drawn and collided with.

#include "mapdoc/mesh/mapmesh.h"
#include "morv0/buffer.h"

struct BuilderMeshRecord_t {
    CUtlBuffer mesh; // a document with a CDmeMesh
    Color renderColor{255, 255, 255, 255};
    float fadeMinDist = 0, fadeMaxDist = 0;
    int disableShadows = 0; // DisableShadows_t
    bool precomputeLightProbes = true, visExclude = false, disableMerging = false, renderWithDynamic = false;
    bool renderToCubemaps = true, emissiveLighting = true, bakeLighting = true;
    float emissiveLightingBoost = 1;
    MapPhysicsType_t collisionType = MapPhysicsType_t::None;
    float simplificationErrorSq = 0;
    CUtlString collisionGroup, interactsAs, interactsWith;
};

struct BuilderMeshOptions {
    bool forceOverrideMaterial = false; // even when the node has none
    bool inNodeSpace = false;
};
// The node stays as it is. Nothing when the document can't be made.
std::optional<BuilderMeshRecord_t> ConvertMeshForBuilder(const CMapMesh& node, const BuilderMeshOptions& options = {});
