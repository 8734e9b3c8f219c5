#pragma once
// Joins vertices that lie close to each other.

#include "polygonmesh/polygonmeshdata.h"

// Merges each vertex into an earlier one of the list that is nearer than the tolerance. Distances are those from before
// the first merge, so chains of close vertices don't collapse into one. Returns how many vertices went; the flags are
// MeshMergeFlags.
int WeldVertices(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices, float tolerance,
                 uint32_t mergeFlags = 0);
