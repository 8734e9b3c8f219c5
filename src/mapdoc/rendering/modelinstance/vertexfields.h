#pragma once
// Data of a model's vertices that one place of it in a map has of its own: painted, or baked light.

#include "iface/sceneobject.h"
#include "morv0/strings.h"

struct ModelVertexField_t {
    int mesh = 0, drawCall = 0;
    CUtlString name{};              // "color$1" is the second one of that name
    std::vector<Vector4D> values{}; // one for each vertex of the draw call
};

// Hands the fields to the draws of a model; of several for the same data, the first counts. `drawCalls` tells the
// mesh and the draw call that each of the object's draws is.
void ApplyVertexFields(std::span<const ModelVertexField_t> fields, std::span<const std::pair<int, int>> drawCalls,
                       CSceneObject& object);
