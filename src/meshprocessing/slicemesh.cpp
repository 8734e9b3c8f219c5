#include "meshprocessing/slicemesh.h"

#include "mathlib/ray.h"
#include "meshprocessing/skinning.h"

static constexpr float kOnPlane = 0.01f;

static void CutEdge(CPolygonMeshData& mesh, int positions, EdgeHandle_t edge, const Plane_t& plane) {
    const VertexHandle_t a = mesh.GetEdgeVertexA(edge), b = mesh.GetEdgeVertexB(edge);
    if (!mesh.m_Vertices.IsValid(a) || !mesh.m_Vertices.IsValid(b)) return;
    const Vector atA = mesh.m_Vertices.GetValue<Vector>(positions, a);
    const Vector atB = mesh.m_Vertices.GetValue<Vector>(positions, b);
    const float t = IntersectRayWithPlane(atA, atB - atA, plane.normal, plane.distance);
    if (!(t > 0.001f && t < 0.999f) || std::abs(plane.DistanceTo(atA)) < kOnPlane ||
        std::abs(plane.DistanceTo(atB)) < kOnPlane)
        return;

    const VertexHandle_t middle = mesh.SplitEdge(edge);
    if (!middle) return;
    mesh.m_Vertices.SetValue(positions, middle, VectorLerp(atA, atB, t));
    CopyBoneWeights(mesh, a, middle);
    for (HalfEdgeHandle_t corner : mesh.GetOutgoingHalfEdges(middle)) {
        const HalfEdgeHandle_t previous = mesh.GetPrevHalfEdge(corner), next = mesh.GetNextHalfEdge(corner);
        const bool comesFromA = mesh.GetHalfEdgeVertex(previous) == a;
        mesh.m_FaceVertices.InterpolateElementData(corner, previous, next, comesFromA ? t : 1 - t);
    }
}

bool SliceMeshByPlane(CPolygonMeshData& mesh, const Plane_t& plane, bool removeFront) {
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    if (positions < 0) return false;
    CUtlVector<VertexHandle_t> removed;
    for (VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles()) {
        const float distance = plane.DistanceTo(mesh.m_Vertices.GetValue<Vector>(positions, vertex));
        if (removeFront ? distance > kOnPlane : distance < -kOnPlane) removed.push_back(vertex);
    }
    if (removed.IsEmpty()) return true;
    for (EdgeHandle_t edge : mesh.m_Edges.GetAllHandles()) CutEdge(mesh, positions, edge, plane);
    mesh.RemoveVertices(removed, false);
    return true;
}
