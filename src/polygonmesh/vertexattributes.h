#pragma once
// What a vertex buffer holds of a mesh's streams, and how one buffer is filled from another.

#include "polygonmesh/streamlayout.h"

#include <optional>

// How many of a stream value's components are floats. 0 for kinds that don't exist.
int StreamDataTypeFloatCount(int kind);
// What render data takes from the mesh itself and not from a stream: nothing, position, normal, tangent.
int StandardSourceComponentCount(int source);

struct VertexAttribute_t {
    uint8_t kind, index;
    uint64_t key; // these three tell attributes apart
    int firstComponent, componentCount;
};
// For each component that is wanted, where it is in a vertex of the available ones. An attribute that has another
// number of components there is left out; nothing when one is missing.
std::optional<CUtlVector<int>> MatchVertexAttributes(std::span<const VertexAttribute_t> available,
                                                     std::span<const VertexAttribute_t> wanted);
