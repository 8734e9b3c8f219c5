#include "polygonmesh/normals.h"

#include "mathlib/plane.h"
#include "polygonmesh/facepolygons.h"

static CUtlVector<Vector> GetFacePositions(const CPolygonMesh& mesh, FaceHandle_t face) {
    return GetHalfEdgeLoopPositions(mesh, mesh.GetFirstHalfEdgeOfFace(face));
}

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
    const Vector inwards = frame.center - (positions[0] + positions[1]) * 0.5f;
    const Vector y = VectorNormalized(CrossProduct(normal, inwards));
    const Vector x = VectorNormalized(CrossProduct(y, normal));
    MatrixInitialize(frame.axes, Vector(), x, y, normal);
    return frame;
}

bool IsSmoothEdge(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, std::span<const uint32_t> edgeSmoothing) {
    const auto [face, otherFace] = mesh.GetFacesOfEdge(edge);
    const float cosine = mesh.GetSmoothingAngleCosine();
    if (!face || !otherFace || cosine > 0.99999f) return false;
    const int index = mesh.GetSharedEdgeDataIndex(edge);
    const uint32_t smoothing = index >= 0 && index < int(edgeSmoothing.size()) ? edgeSmoothing[index] : 0;
    if (smoothing & MESH_EDGE_HARD) return false;
    if (smoothing & MESH_EDGE_SOFT) return true;
    return cosine < 1e-05f ||
           DotProduct(ComputeFaceNormal(mesh, face), ComputeFaceNormal(mesh, otherFace)) > cosine + 1e-05f;
}

Vector ComputeVertexNormal(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, std::span<const uint32_t> edgeSmoothing) {
    // Once around the vertex: the corners in order, and those that lie behind the first and the last hard edge.
    CUtlVector<HalfEdgeHandle_t> corners;
    int afterFirst = 0, afterLast = 0;
    for (HalfEdgeHandle_t edge : mesh.Ring(mesh.GetNextHalfEdge(corner))) {
        corners.push_back(mesh.GetOppositeHalfEdge(edge));
        if (IsSmoothEdge(mesh, edge, edgeSmoothing)) continue;
        afterLast = corners.Count() - 1;
        if (afterFirst == 0) afterFirst = corners.Count();
    }
    // The corner itself comes last, so that its group runs from behind the last hard edge to the first one.
    Vector sum;
    auto add = [&](int i) { sum += ComputeFaceNormal(mesh, mesh.GetHalfEdgeFace(corners[i])); };
    const bool isWholeCircle = afterFirst == 0 || afterFirst - 1 == afterLast;
    for (int i = isWholeCircle ? 0 : afterLast; i < corners.Count(); ++i) add(i);
    for (int i = 0; !isWholeCircle && i < afterFirst - 1; ++i) add(i);
    return VectorNormalized(sum);
}
