#pragma once
// Moves the vertices of a map's mesh, and tells where its elements are. Matrices lead from the mesh's own space to the
// one that is asked for.

#include "mapdoc/mesh/tolmerpolymesh.h"
#include "mathlib/matrix.h"
#include "mathlib/plane.h"

// --- Moving. Each is one change. ------------------------------------------------------------------------

void ApplyTransform(CPolygonMesh& mesh, const matrix3x4_t& transform); // all of it, displaced surfaces included
// The same for what is no matrix. It is called several times, each time with some of the points.
void Reshape(CPolygonMesh& mesh, const std::function<void(std::span<Vector> points)>& move);
void TransformPositions(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices, const matrix3x4_t& transform);
// Each vertex by its own matrix; those beyond the shorter list stay.
void ApplyTransformsToVertices(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices,
                               std::span<const matrix3x4_t> transforms);
// Positions in another space, from which the matrix leads here.
void SetVertexPositions(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices, const matrix3x4_t& transform,
                        std::span<const Vector> positions);
// Pushes the faces out. Where several meet, vertices stay on the planes of all of them as far as that is possible.
void OffsetFacesAlongNormal(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, float distance);

// With normals and tangents. No change, for meshes that nobody looks at yet.
void TransformGeometry(CPolygonMesh& mesh, const matrix3x4_t& transform);

// --- Measuring ------------------------------------------------------------------------------------------

struct PlacedMeshBounds_t {
    AABB_t local, transformed; // both are points at 0 for a mesh without vertices
};
PlacedMeshBounds_t GetMeshBounds(const CTolmerPolyMesh& mesh, const matrix3x4_t& transform = g_MatrixIdentity);

std::optional<Vector> ComputeFaceCenter(const CPolygonMesh& mesh, FaceHandle_t face,
                                        const matrix3x4_t& transform = g_MatrixIdentity); // the corners' mean
Plane_t ComputeFacePlane(const CPolygonMesh& mesh, FaceHandle_t face,
                         const matrix3x4_t& transform = g_MatrixIdentity); // all 0 without the face
struct EdgeEndPositions_t {
    Vector start, end;
};
EdgeEndPositions_t GetEdgeEndPositions(const CPolygonMesh& mesh, HalfEdgeHandle_t edge,
                                       const matrix3x4_t& transform = g_MatrixIdentity);

// Where an editor puts the handles for moving a selection: the Z axis points away from it. The identity without one.
matrix3x4_t ComputeEdgesFrame(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges,
                              const matrix3x4_t& transform);
matrix3x4_t ComputeFacesFrame(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                              const matrix3x4_t& transform);
matrix3x4_t ComputeVerticesFrame(const CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices,
                                 const matrix3x4_t& transform);
