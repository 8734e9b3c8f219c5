#pragma once
// The directions that faces and their corners look in, from the positions of the vertices.

#include "polygonmesh/polygonmesh.h"

#include "mathlib/matrix.h"

#include <optional>

// Of length 1; zero for a mesh without positions.
Vector ComputeFaceNormal(const CPolygonMesh& mesh, FaceHandle_t face);

struct MeshFaceFrame {
    matrix3x4_t axes; // Z is the normal, X leads from the first edge towards the centre; no position
    Vector center;    // the mean of the corners
};
std::optional<MeshFaceFrame> ComputeFaceFrame(const CPolygonMesh& mesh, FaceHandle_t face);

// For single edges, by edge data index. Others follow the mesh's smoothing angle.
enum MeshEdgeSmoothing : uint32_t { MESH_EDGE_HARD = 1, MESH_EDGE_SOFT = 2 };

// Open edges are never smooth.
bool IsSmoothEdge(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, std::span<const uint32_t> edgeSmoothing = {});
// The mean of the normals around the corner's vertex, from one hard edge to the next.
Vector ComputeVertexNormal(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                           std::span<const uint32_t> edgeSmoothing = {});
