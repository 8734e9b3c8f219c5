#pragma once
// What the map's build gets of an entity, or of a part of a smart prop, which the game sees as one.

#include "mathlib/angles.h"
#include "mathlib/vector.h"
#include "morv0/keyvalues.h"
#include "morv0/vector.h"

#include <vector>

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
