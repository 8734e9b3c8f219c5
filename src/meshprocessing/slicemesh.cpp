#include "meshprocessing/slicemesh.h"

#include "mathlib/ray.h"
#include "meshprocessing/skinning.h"
#include "polygonmesh/triangulation.h"

#include <unordered_set>

static constexpr float kOnPlane = 0.01f;
static constexpr float kNearEnd = 0.001f; // of an edge's length

namespace {

struct MeshSlice {
    CPolygonMeshData& mesh;
    int positions;
    Plane_t plane; // what lies in front of it goes
    std::unordered_set<VertexHandle_t> removed;
    std::unordered_set<VertexHandle_t> nearPlane; // these stay as they are, if they can

    Vector At(VertexHandle_t vertex) const { return mesh.m_Vertices.GetValue<Vector>(positions, vertex); }
    void CutEdge(EdgeHandle_t edge, float onPlane);
    bool LeavesPolygon(FaceHandle_t face) const;
    void CutCrossedFacesExactly();
};

void MeshSlice::CutEdge(EdgeHandle_t edge, float onPlane) {
    const VertexHandle_t a = mesh.GetEdgeVertexA(edge), b = mesh.GetEdgeVertexB(edge);
    if (!mesh.m_Vertices.IsValid(a) || !mesh.m_Vertices.IsValid(b)) return;
    const Vector atA = At(a), atB = At(b);
    const float fromA = plane.DistanceTo(atA), fromB = plane.DistanceTo(atB);
    if (!(fromA * fromB < 0) || std::abs(fromA) < onPlane || std::abs(fromB) < onPlane) return;
    const float t = fromA / (fromA - fromB);
    if (t <= kNearEnd || t >= 1 - kNearEnd) {
        // Too near for a vertex of its own: the end moves there. Without it, large triangles would go as a whole.
        const VertexHandle_t end = t < 0.5f ? a : b;
        if (removed.erase(end) || onPlane == 0) mesh.m_Vertices.SetValue(positions, end, VectorLerp(atA, atB, t));
        return;
    }

    const VertexHandle_t middle = mesh.SplitEdge(edge);
    if (!middle) return;
    mesh.m_Vertices.InterpolateElementData(middle, a, b, t);
    BlendBoneWeights(mesh, middle, a, b, t);
    for (HalfEdgeHandle_t corner : mesh.GetOutgoingHalfEdges(middle)) {
        const HalfEdgeHandle_t previous = mesh.GetPrevHalfEdge(corner), next = mesh.GetNextHalfEdge(corner);
        const bool comesFromA = mesh.GetHalfEdgeVertex(previous) == a;
        mesh.m_FaceVertices.InterpolateElementData(corner, previous, next, comesFromA ? t : 1 - t);
    }
}

// Whether the corners that stay can be drawn as one polygon, or have no area to lose.
bool MeshSlice::LeavesPolygon(FaceHandle_t face) const {
    const CUtlVector<VertexHandle_t> vertices = mesh.GetVerticesOfFace(face);
    CUtlVector<Vector> points;
    bool hasArea = false;
    for (VertexHandle_t vertex : vertices) {
        if (removed.contains(vertex)) continue;
        points.push_back(At(vertex));
        hasArea |= plane.DistanceTo(points.back()) < -kOnPlane;
    }
    if (!hasArea || points.Count() < 5 || points.Count() == vertices.Count()) return true;
    CUtlVector<int> corners;
    corners.SetCount(MaxTriangulationSize(points.size()));
    return TriangulatePolygonWithOwnNormal(points, corners) > 0;
}

// Several tips of a face stay one polygon, joined by edges along the plane. A vertex a little off the plane can make it
// cross itself, and then none of it would be drawn. Around such faces the plane cuts exactly.
void MeshSlice::CutCrossedFacesExactly() {
    CUtlVector<VertexHandle_t> suspects = mesh.m_Vertices.GetAllHandles();
    std::erase_if(suspects, [&](VertexHandle_t vertex) { return !nearPlane.contains(vertex); });
    for (int i = 0; i < suspects.Count(); ++i)
        for (FaceHandle_t face : mesh.GetFacesOfVertex(suspects[i])) {
            if (LeavesPolygon(face)) continue;
            for (VertexHandle_t vertex : mesh.GetVerticesOfFace(face)) {
                if (!nearPlane.erase(vertex)) continue;
                if (plane.DistanceTo(At(vertex)) > 0) removed.insert(vertex);
                for (EdgeHandle_t edge : mesh.GetEdgesOfVertex(vertex)) CutEdge(edge, 0);
                suspects.push_back(vertex); // its other faces have changed
            }
        }
}

} // namespace

bool SliceMeshByPlane(CPolygonMeshData& mesh, const Plane_t& plane, bool removeFront) {
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    if (positions < 0) return false;
    MeshSlice slice{mesh, positions, removeFront ? plane : Plane_t{-plane.normal, -plane.distance}};
    for (VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles()) {
        const float distance = slice.plane.DistanceTo(slice.At(vertex));
        if (distance > kOnPlane)
            slice.removed.insert(vertex);
        else if (distance >= -kOnPlane)
            slice.nearPlane.insert(vertex);
    }
    if (slice.removed.empty()) return true;
    for (EdgeHandle_t edge : mesh.m_Edges.GetAllHandles()) slice.CutEdge(edge, kOnPlane);
    slice.CutCrossedFacesExactly();
    CUtlVector<VertexHandle_t> beyond = mesh.m_Vertices.GetAllHandles();
    std::erase_if(beyond, [&](VertexHandle_t vertex) { return !slice.removed.contains(vertex); });
    mesh.RemoveVertices(beyond, false);
    return true;
}
