#include "polygonmesh/edits.h"
#include "polygonmesh/normals.h"
#include "polygonmesh/streamdata.h"

#include <limits>

namespace {

// A vertex with an edge that ends inside the face has several corners there. The one that lies towards the target is
// the one from which it can be seen best, looking inwards from the edge that leads to the corner.
HalfEdgeHandle_t FindCornerTowards(const CPolygonMesh& mesh, FaceHandle_t face, VertexHandle_t vertex,
                                   VertexHandle_t target) {
    const Vector position = mesh.GetPosition(vertex), normal = ComputeFaceNormal(mesh, face);
    const Vector direction = VectorNormalized(mesh.GetPosition(target) - position);
    HalfEdgeHandle_t best;
    float bestScore = std::numeric_limits<float>::lowest();
    for (HalfEdgeHandle_t outgoing : mesh.Ring(vertex)) {
        const HalfEdgeHandle_t corner = mesh.GetOppositeHalfEdge(outgoing);
        if (mesh.GetHalfEdgeFace(corner) != face) continue;
        const Vector along = VectorNormalized(position - mesh.GetPosition(mesh.GetHalfEdgeStart(corner)));
        const float score = DotProduct(direction, CrossProduct(normal, along));
        if (score > bestScore) {
            best = corner;
            bestScore = score;
        }
    }
    return best;
}

} // namespace

HalfEdgeHandle_t AddEdgeToFace(CPolygonMesh& mesh, FaceHandle_t face, VertexHandle_t a, VertexHandle_t b) {
    CPolygonMeshChangeGuard change(mesh, "AddEdgeToFace", true);
    if (!mesh.IsValid(a) || !mesh.IsValid(b) || a == b) return {};
    HalfEdgeHandle_t cornerA = mesh.FindHalfEdgeOfFaceAtVertex(a, face);
    HalfEdgeHandle_t cornerB = mesh.FindHalfEdgeOfFaceAtVertex(b, face);
    const bool severalAtA = mesh.HasEdgeInsideFaceAtVertex(a, face);
    const bool severalAtB = mesh.HasEdgeInsideFaceAtVertex(b, face);
    if (severalAtA && severalAtB) return {};
    if (severalAtA || severalAtB) {
        if (mesh.GetPositions().empty()) return {};
        if (severalAtA)
            cornerA = FindCornerTowards(mesh, face, a, b);
        else
            cornerB = FindCornerTowards(mesh, face, b, a);
    }
    return mesh.Topology().SplitFace(cornerA, cornerB);
}

VertexHandle_t AddVertexToEdge(CPolygonMesh& mesh, VertexHandle_t a, VertexHandle_t b, float t) {
    CPolygonMeshChangeGuard change(mesh, "AddVertexToEdge");
    const HalfEdgeHandle_t edge = mesh.FindHalfEdgeBetweenVertices(a, b), opposite = mesh.GetOppositeHalfEdge(edge);
    const HalfEdgeHandle_t cornerAtA = mesh.GetPrevHalfEdge(edge);
    HalfEdgeHandle_t otherCornerAtB = mesh.GetPrevHalfEdge(opposite);
    const VertexHandle_t vertex = mesh.Topology().SplitEdge(edge);
    if (!vertex) return {};
    if (otherCornerAtB == edge) otherCornerAtB = mesh.GetNextHalfEdge(edge); // the edge ended inside a face
    InterpolateVertexData(mesh, vertex, a, b, t);
    // On each side, the new corner lies between those at the ends of the old edge.
    InterpolateFaceVertexData(mesh, edge, cornerAtA, mesh.GetNextHalfEdge(edge), t);
    InterpolateFaceVertexData(mesh, mesh.FindHalfEdgeBetweenVertices(b, vertex), opposite, otherCornerAtB, t);
    return vertex;
}
