#pragma once
// Faces as plain polygons: the positions of their corners, and what an overlay draws at them.

#include "polygonmesh/facepolygon.h"
#include "polygonmesh/polygonmesh.h"

#include "mathlib/matrix.h"

// The corners' positions in loop order. Nothing without the face, or without positions in the mesh.
CUtlVector<Vector> GetFaceVertexPositions(const CPolygonMesh& mesh, FaceHandle_t face,
                                          const matrix3x4_t& transform = g_MatrixIdentity);
// The same for the vertices that the half-edge and those after it end at: around a face, or around a hole.
CUtlVector<Vector> GetHalfEdgeLoopPositions(const CPolygonMesh& mesh, HalfEdgeHandle_t start);
// By vertex data index. Positions of two dimensions are put into `scratch`, with z = 0.
std::span<const Vector> GetPositionArray(const CPolygonMesh& mesh, CUtlVector<Vector>& scratch);

// False for faces that cross themselves or have no area.
bool CanTriangulateFace(const CPolygonMesh& mesh, FaceHandle_t face);

struct FacePolygonOptions {
    bool visibleOnly = false; // no hidden faces and materials
    int material = -1;        // only faces with this one
    matrix3x4_t transform{};
    PolygonMeshStreamId_t firstAttribute{}, secondAttribute{}; // of the corners; invalid for their colour, and for none
};
// One polygon for each face, with the data that the corners have.
CUtlVector<CMeshFacePolygon> GetFacePolygons(const CPolygonMesh& mesh, const FacePolygonOptions& options = {});
