#include "meshprocessing/slicemesh.h"

#include "mathlib/ray.h"
#include "meshprocessing/skinning.h"

#include <unordered_set>

static constexpr float kOnPlane = 0.01f;
static constexpr float kNearEnd = 0.001f; // of an edge's length

static void CutEdge(CPolygonMeshData& mesh, int positions, EdgeHandle_t edge, const Plane_t& plane,
                    std::unordered_set<VertexHandle_t>& removed) {
    const VertexHandle_t a = mesh.GetEdgeVertexA(edge), b = mesh.GetEdgeVertexB(edge);
    if (!mesh.m_Vertices.IsValid(a) || !mesh.m_Vertices.IsValid(b)) return;
    const Vector atA = mesh.m_Vertices.GetValue<Vector>(positions, a);
    const Vector atB = mesh.m_Vertices.GetValue<Vector>(positions, b);
    const float fromA = plane.DistanceTo(atA), fromB = plane.DistanceTo(atB);
    if (!(fromA * fromB < 0) || std::abs(fromA) < kOnPlane || std::abs(fromB) < kOnPlane) return;
    const float t = fromA / (fromA - fromB);
    if (t <= kNearEnd || t >= 1 - kNearEnd) {
        // Too near for a vertex of its own: the end moves there. Without it, large triangles would go as a whole.
        const VertexHandle_t end = t < 0.5f ? a : b;
        if (removed.erase(end)) mesh.m_Vertices.SetValue(positions, end, VectorLerp(atA, atB, t));
        return;
    }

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
    std::unordered_set<VertexHandle_t> removed;
    for (VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles()) {
        const float distance = plane.DistanceTo(mesh.m_Vertices.GetValue<Vector>(positions, vertex));
        if (removeFront ? distance > kOnPlane : distance < -kOnPlane) removed.insert(vertex);
    }
    if (removed.empty()) return true;
    for (EdgeHandle_t edge : mesh.m_Edges.GetAllHandles()) CutEdge(mesh, positions, edge, plane, removed);
    CUtlVector<VertexHandle_t> beyond = mesh.m_Vertices.GetAllHandles();
    std::erase_if(beyond, [&](VertexHandle_t vertex) { return !removed.contains(vertex); });
    mesh.RemoveVertices(beyond, false);
    return true;
}
