#pragma once
// What the map's build gets of nodes.

#include "mathlib/angles.h"
#include "mathlib/color.h"
#include "mathlib/vector.h"
#include "morv0/buffer.h"
#include "morv0/keyvalues.h"
#include "morv0/vector.h"

#include <vector>

// Of an entity, or of a part of a smart prop, which the game sees as one.
struct MapEntityRecord_t {
    CUtlString className, model;
    Vector origin;
    QAngle angles;
    Vector scales;
    KeyValues keyValues{"entity"};

    struct VertexStream {
        CUtlString name;
        CUtlVector<Vector4D> values; // one for each vertex
    };
    struct DrawCall {
        int mesh = 0, drawCall = 0;
        CUtlString material;
        std::vector<VertexStream> streams{};
    };
    std::vector<DrawCall> vertexData{};        // what was painted
    std::vector<DrawCall> materialOverrides{}; // where another material than the model's is seen
};

enum class MapPhysicsType_t : int { None, Default, ConvexSingle, ConvexMulti, Mesh };

// Of a mesh: how it is lit, drawn and collided with.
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
