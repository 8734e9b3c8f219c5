#include "polygonmesh/edits.h"
#include "polygonmesh/normals.h"
#include "polygonmesh/streamdata.h"

#include <cmath>

namespace {

// A vertex with an edge that ends inside the face has several corners there. Each reaches from the edge that leaves it
// to the left, so that the target lies in the one whose edge comes first to its right.
HalfEdgeHandle_t FindCornerTowards(const CPolygonMesh& mesh, FaceHandle_t face, VertexHandle_t vertex,
                                   VertexHandle_t target) {
    const Vector position = mesh.GetPosition(vertex), normal = ComputeFaceNormal(mesh, face);
    const Vector direction = mesh.GetPosition(target) - position;
    HalfEdgeHandle_t best;
    float bestAngle = 10; // more than a circle
    for (HalfEdgeHandle_t outgoing : mesh.Ring(vertex)) {
        if (mesh.GetHalfEdgeFace(outgoing) != face) continue;
        const Vector along = mesh.GetPosition(mesh.GetHalfEdgeVertex(outgoing)) - position;
        float angle = std::atan2(DotProduct(normal, CrossProduct(along, direction)), DotProduct(along, direction));
        if (angle < 0) angle += 6.2831853f;
        if (angle >= bestAngle) continue;
        best = mesh.GetPrevHalfEdge(outgoing);
        bestAngle = angle;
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
