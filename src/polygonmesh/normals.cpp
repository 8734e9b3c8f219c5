/*
 * Works out directions from vertex positions on each call and stores none. Face frames and the
 * smoothing test build on the face normal. A vertex normal walks around the vertex, tests each
 * edge for smoothness and averages the faces that no hard edge parts from the starting corner.
 */
#include "polygonmesh/normals.h"

#include "mathlib/plane.h"
#include "polygonmesh/facepolygons.h"

static CUtlVector<Vector> GetFacePositions(const CPolygonMesh& mesh, FaceHandle_t face) {
    return GetHalfEdgeLoopPositions(mesh, mesh.GetFirstHalfEdgeOfFace(face));
}

// Fewer than three points span no plane and leave the normal zero.
static Vector ComputeNormal(const CUtlVector<Vector>& positions) {
    Vector normal;
    float distance;
    if (positions.Count() >= 3) ComputePolygonPlane(positions.data(), positions.Count(), normal, distance);
    return normal;
}

Vector ComputeFaceNormal(const CPolygonMesh& mesh, FaceHandle_t face) {
    return ComputeNormal(GetFacePositions(mesh, face));
}

std::optional<MeshFaceFrame> ComputeFaceFrame(const CPolygonMesh& mesh, FaceHandle_t face) {
    const CUtlVector<Vector> positions = GetFacePositions(mesh, face);
    if (positions.Count() < 3) return {};
    MeshFaceFrame frame;
    for (const Vector& position : positions) frame.center += position;
    frame.center /= float(positions.Count());

    const Vector normal = ComputeNormal(positions);
    // For a square (0,0), (2,0), (2,2), (0,2) with its normal along +Z this is (0,1,0); y becomes
    // (-1,0,0) and x is (0,1,0) again. The cross products drop what lies along the normal when a
    // face is not flat.
    const Vector inwards = frame.center - (positions[0] + positions[1]) * 0.5f;
    const Vector y = VectorNormalized(CrossProduct(normal, inwards));
    const Vector x = VectorNormalized(CrossProduct(y, normal));
    MatrixInitialize(frame.axes, Vector(), x, y, normal);
    return frame;
}

// `normals` makes those of both faces, which not every edge needs.
template <class Normals>
static bool IsSmooth(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, std::span<const uint32_t> edgeSmoothing,
                     Normals normals) {
    const auto [face, otherFace] = mesh.GetFacesOfEdge(edge);
    const float cosine = mesh.GetSmoothingAngleCosine();
    // Tested before the flags, so with a smoothing angle of about zero even MESH_EDGE_SOFT does
    // not make an edge smooth.
    if (!face || !otherFace || cosine > 0.99999f) return false;
    const int index = mesh.GetSharedEdgeDataIndex(edge);
    const uint32_t smoothing = index >= 0 && index < int(edgeSmoothing.size()) ? edgeSmoothing[index] : 0;
    if (smoothing & MESH_EDGE_HARD) return false;
    // From 90 degrees up the cosine is zero or less, and no normals are needed.
    if (smoothing & MESH_EDGE_SOFT || cosine < 1e-05f) return true;
    const auto [normal, otherNormal] = normals(face, otherFace);
    // At 60 degrees the cosine is 0.5: faces that turn by 45 give 0.707 and are smooth.
    return DotProduct(normal, otherNormal) > cosine + 1e-05f;
}

bool IsSmoothEdge(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, std::span<const uint32_t> edgeSmoothing) {
    return IsSmooth(mesh, edge, edgeSmoothing, [&](FaceHandle_t face, FaceHandle_t otherFace) {
        return std::pair(ComputeFaceNormal(mesh, face), ComputeFaceNormal(mesh, otherFace));
    });
}

Vector ComputeVertexNormal(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, std::span<const uint32_t> edgeSmoothing) {
    // Once around the vertex: the normals of its corners in order, and those that lie behind the first and the last
    // hard edge. Each edge leads from the corner before it to its own.
    CUtlVector<Vector> normals;
    Vector before = ComputeFaceNormal(mesh, mesh.GetHalfEdgeFace(corner));
    int afterFirst = 0, afterLast = 0;
    for (HalfEdgeHandle_t edge : mesh.Ring(mesh.GetNextHalfEdge(corner))) {
        const Vector normal = ComputeFaceNormal(mesh, mesh.GetHalfEdgeFace(mesh.GetOppositeHalfEdge(edge)));
        normals.push_back(normal);
        const bool isSmooth =
            IsSmooth(mesh, edge, edgeSmoothing, [&](FaceHandle_t, FaceHandle_t) { return std::pair(before, normal); });
        before = normal;
        if (isSmooth) continue;
        afterLast = normals.Count() - 1;
        if (afterFirst == 0) afterFirst = normals.Count();
    }
    // The corner itself comes last, so that its group runs from behind the last hard edge to the first one.
    Vector sum;
    // afterFirst is an index plus one, so that 0 means no hard edge. With four corners and the
    // second and third edges hard, both numbers are 2: normals 2, 3 and 0 are added, and 1,
    // between the hard edges, is left out.
    const bool isWholeCircle = afterFirst == 0 || afterFirst - 1 == afterLast;
    for (int i = isWholeCircle ? 0 : afterLast; i < normals.Count(); ++i) sum += normals[i];
    for (int i = 0; !isWholeCircle && i < afterFirst - 1; ++i) sum += normals[i];
    return VectorNormalized(sum);
}
