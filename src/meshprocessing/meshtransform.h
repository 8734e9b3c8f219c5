#pragma once
// Moves, turns and scales a mesh with all its data: positions, normals, tangents, and the differences in its morphs.

#include "mathlib/matrix.h"
#include "polygonmesh/polygonmeshdata.h"

void TransformPolygonMeshData(CPolygonMeshData& mesh, const matrix3x4_t& matrix);
// Flips the faces when that mirrors the mesh, so that they go on looking outwards.
void ScalePolygonMeshData(CPolygonMeshData& mesh, const Vector& scale);

// What the morphs do to these vertices alone. For those who move some vertices by themselves.
void TransformMorphsOfVertices(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices,
                               const matrix3x4_t& matrix);

struct MeshBounds_t {
    Vector mins{3.4028235e38f, 3.4028235e38f, 3.4028235e38f}; // above the maximum: the box is empty
    Vector maxs{-3.4028235e38f, -3.4028235e38f, -3.4028235e38f};
};
MeshBounds_t ComputePositionBounds(const CPolygonMeshData& mesh);
