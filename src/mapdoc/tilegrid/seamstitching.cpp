/*
 * Pairs border vertices of two meshes that nearly touch and makes each pair agree in position,
 * normals and tint. StitchMeshes finds the nearest partners with a tree in world space, then
 * passes each pair to the Join functions. These read both sides through their transforms and write
 * the results back in each mesh's own space. A stream that either mesh lacks is skipped, and the
 * others are still joined.
 */
#include "mapdoc/tilegrid/seamstitching.h"

#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "morv0/kdtree.h"

#include <unordered_set>

namespace {

// One mesh with its transforms, copied when stitching starts. The mesh itself is a reference, so
// the node must outlive this.
struct Side {
    explicit Side(CMapMeshBase& node)
        : mesh(node.GetPolyMesh()), toWorld(node.GetTransformMatrix()), toLocal(node.GetInverseTransformMatrix()) {}
    Vector GetWorldPosition(VertexHandle_t v) const { return toWorld.TransformVector(mesh.GetPosition(v)); }

    CTolmerPolyMesh& mesh;
    const matrix3x4_t toWorld, toLocal;
};

// Both ends of an open edge are on the border, and neighbouring edges share one, so the set keeps
// each vertex to a single entry.
std::vector<VertexHandle_t> GetBorderVertices(const CPolygonMesh& mesh) {
    std::vector<VertexHandle_t> vertices;
    std::unordered_set<VertexHandle_t> seen;
    for (const HalfEdgeHandle_t edge : mesh.GetOpenEdges())
        for (const VertexHandle_t vertex : {mesh.GetHalfEdgeStart(edge), mesh.GetHalfEdgeVertex(edge)})
            if (seen.insert(vertex).second) vertices.push_back(vertex);
    return vertices;
}

// Moves both vertices halfway. With x at 10 and 10.5 in the world, both end at 10.25.
void JoinPositions(const Side& a, VertexHandle_t va, const Side& b, VertexHandle_t vb) {
    const Vector middle = (a.GetWorldPosition(va) + b.GetWorldPosition(vb)) * 0.5f;
    const MeshStreamWriter<Vector> positionsA(a.mesh.m_VertexData, MeshSemantic::Position);
    const MeshStreamWriter<Vector> positionsB(b.mesh.m_VertexData, MeshSemantic::Position);
    if (!positionsA || !positionsB) return;
    positionsA.values[size_t(a.mesh.GetVertexDataIndex(va))] = a.toLocal.TransformVector(middle);
    positionsB.values[size_t(b.mesh.GetVertexDataIndex(vb))] = b.toLocal.TransformVector(middle);
}

// Whether light flows over the edge from one mesh to the other.
bool IsSmooth(const Side& a, HalfEdgeHandle_t edgeA, FaceHandle_t faceA, const Side& b, HalfEdgeHandle_t edgeB,
              FaceHandle_t faceB) {
    const uint32_t modeA = GetEdgeSmoothingMode(a.mesh, edgeA), modeB = GetEdgeSmoothingMode(b.mesh, edgeB);
    // Hard on either side wins, while soft has to be set on both. Otherwise the angle between the
    // faces decides.
    if ((modeA | modeB) & MESH_EDGE_HARD) return false;
    if (modeA & modeB & MESH_EDGE_SOFT) return true;
    const float turn = DotProduct(a.toWorld.RotateVector(ComputeFaceNormal(a.mesh, faceA)),
                                  b.toWorld.RotateVector(ComputeFaceNormal(b.mesh, faceB)));
    // The stricter mesh decides: with cosines 0.8 and 0.5, the faces' normals must have a dot
    // product above 0.8.
    return turn > std::max(a.mesh.GetSmoothingAngleCosine(), b.mesh.GetSmoothingAngleCosine()) + 0.00001f;
}

// A border edge has a face on one side at most, so the other half-edge is asked when this one has
// none.
FaceHandle_t GetFaceBeside(const CPolygonMesh& mesh, HalfEdgeHandle_t edge) {
    const FaceHandle_t face = mesh.GetHalfEdgeFace(edge);
    return face ? face : mesh.GetHalfEdgeFace(mesh.GetOppositeHalfEdge(edge));
}

void JoinNormals(const Side& a, VertexHandle_t va, const Side& b, VertexHandle_t vb, float tolerance) {
    const MeshStreamWriter<Vector> normalsA(a.mesh.m_FaceVertexData, MeshSemantic::Normal);
    const MeshStreamWriter<Vector> normalsB(b.mesh.m_FaceVertexData, MeshSemantic::Normal);
    if (!normalsA || !normalsB) return;
    for (const HalfEdgeHandle_t edgeA : a.mesh.Ring(va)) {
        const Vector endA = a.GetWorldPosition(a.mesh.GetHalfEdgeVertex(edgeA));
        for (const HalfEdgeHandle_t edgeB : b.mesh.Ring(vb)) {
            const Vector endB = b.GetWorldPosition(b.mesh.GetHalfEdgeVertex(edgeB));
            // Two edges belong together when their far ends also meet, as their near ends are the
            // pair itself.
            if ((endA - endB).LengthSqr() > tolerance * tolerance) continue;
            const FaceHandle_t faceA = GetFaceBeside(a.mesh, edgeA), faceB = GetFaceBeside(b.mesh, edgeB);
            if (!faceA || !faceB || !IsSmooth(a, edgeA, faceA, b, edgeB, faceB)) break;
            const int cornerA = a.mesh.GetFaceVertexDataIndex(a.mesh.FindHalfEdgeOfFaceAtVertex(va, faceA));
            const int cornerB = b.mesh.GetFaceVertexDataIndex(b.mesh.FindHalfEdgeOfFaceAtVertex(vb, faceB));
            if (cornerA < 0 || cornerB < 0) break;
            Vector &normalA = normalsA.values[size_t(cornerA)], &normalB = normalsB.values[size_t(cornerB)];
            // Normals are added in world space, since the meshes can be turned differently, and
            // each side gets the sum back in its own space.
            const Vector normal = VectorNormalized(a.toWorld.RotateVector(normalA) + b.toWorld.RotateVector(normalB));
            normalA = a.toLocal.RotateVector(normal);
            normalB = b.toLocal.RotateVector(normal);
            break;
        }
    }
}

// Gives all corners around both vertices one average tint, so differences between corners of the
// same mesh vanish there as well.
void JoinTints(const Side& a, VertexHandle_t va, const Side& b, VertexHandle_t vb) {
    const MeshStreamWriter<Vector4D> tintsA(a.mesh.m_FaceVertexData,
                                            GetExtraAttributeStreamId(a.mesh, ExtraMeshStream::TintColor));
    const MeshStreamWriter<Vector4D> tintsB(b.mesh.m_FaceVertexData,
                                            GetExtraAttributeStreamId(b.mesh, ExtraMeshStream::TintColor));
    if (!tintsA || !tintsB) return;
    std::vector<Vector4D*> tints;
    const auto collect = [&](const CPolygonMesh& mesh, VertexHandle_t vertex, std::span<Vector4D> values) {
        for (const HalfEdgeHandle_t edge : mesh.Ring(vertex)) {
            const HalfEdgeHandle_t corner = mesh.GetOppositeHalfEdge(edge); // which ends at the vertex
            // A half-edge without a face has no corner to colour, so it must not enter the
            // average.
            const int index = mesh.GetHalfEdgeFace(corner) ? mesh.GetFaceVertexDataIndex(corner) : -1;
            if (index >= 0) tints.push_back(&values[size_t(index)]);
        }
    };
    collect(a.mesh, va, tintsA.values);
    collect(b.mesh, vb, tintsB.values);
    Vector4D sum(0, 0, 0, 0);
    for (const Vector4D* tint : tints) sum += *tint;
    // The division is inside the loop, so it isn't reached when there are no tints.
    for (Vector4D* tint : tints) *tint = sum * (1 / float(tints.size()));
}

} // namespace

int StitchMeshes(CMapMeshBase& nodeA, CMapMeshBase& nodeB, float tolerance) {
    if (&nodeA == &nodeB) return 0;
    const Side a(nodeA), b(nodeB);
    const std::vector<VertexHandle_t> borderA = GetBorderVertices(a.mesh), borderB = GetBorderVertices(b.mesh);
    std::vector<Vector> places;
    for (const VertexHandle_t vertex : borderB) places.push_back(b.GetWorldPosition(vertex));
    if (places.empty()) return 0;
    CVertexKDTree tree;
    // The tree takes plain floats, so the stride is given in floats and not in bytes.
    tree.BuildMidpoint(&places[0].x, int(places.size()), sizeof(Vector) / sizeof(float));

    std::vector<std::pair<VertexHandle_t, VertexHandle_t>> pairs;
    for (const VertexHandle_t vertex : borderA) {
        const Vector place = a.GetWorldPosition(vertex);
        const Vector reach(tolerance, tolerance, tolerance), mins = place - reach, maxs = place + reach;
        int nearest = -1;
        // The box also holds points in its corners that are too far away, so the real distance is
        // compared. It has to be smaller than the tolerance, so a tolerance of 0 pairs nothing.
        float distance = tolerance * tolerance;
        for (const int other : tree.FindVertsInBox(&mins.x, &maxs.x))
            if (const float d = (places[size_t(other)] - place).LengthSqr(); d < distance)
                nearest = other, distance = d;
        // A vertex of the first mesh gets one partner at most, but one of the second can be the
        // partner of several.
        if (nearest >= 0) pairs.emplace_back(vertex, borderB[size_t(nearest)]);
    }
    if (pairs.empty()) return 0;
    // Reached just when there is something to join, so meshes that don't touch aren't marked as
    // modified.
    nodeA.MarkModified();
    nodeB.MarkModified();
    const CPolygonMeshChangeGuard changeA(a.mesh, "StitchMeshes"), changeB(b.mesh, "StitchMeshes");
    for (const auto& [va, vb] : pairs) {
        JoinPositions(a, va, b, vb);
        JoinNormals(a, va, b, vb, tolerance);
        JoinTints(a, va, b, vb);
    }
    return int(pairs.size());
}
