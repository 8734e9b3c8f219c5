/*
 * Builds flat grids for tests, finds their elements by position and checks a mesh for broken
 * links. MakeGrid creates the data streams first, then the topology, and last fills the corners'
 * values from the vertex positions. FindEdgeAt rests on FindVertexAt. FindFault walks half-edges,
 * then vertices, then faces, and returns the first fault it meets, so its later checks can lean on
 * the earlier ones.
 */
#include "testmesh.h"

#include <map>

// Vertices lie row by row, so the one at (x, y) has the number y * (columns + 1) + x. With two
// columns and one row, vertex 4 is at (1, 1).
CPolygonMesh MakeGrid(int columns, int rows, bool triangles) {
    CPolygonMesh mesh;
    const auto positions = mesh.m_VertexData.FindOrCreateStream(MeshSemantic::Position, MeshValueKind::Vector);
    const auto flags = mesh.m_VertexData.FindOrCreateStream(MeshSemantic::Flags, MeshValueKind::Int);
    const auto texcoords = mesh.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Texcoord, MeshValueKind::Vector2D);
    mesh.m_EdgeData.FindOrCreateStream(MeshSemantic::Flags, MeshValueKind::Int);
    mesh.m_FaceData.FindOrCreateStream(MeshSemantic::MaterialIndex, MeshValueKind::Int);

    const int width = columns + 1;
    CPolygonMeshTopology& topology = mesh.Topology();
    topology.AddVertices(width * (rows + 1));
    const CUtlVector<VertexHandle_t> vertices = mesh.GetAllVertices();
    // Values are written by plain index, which relies on a fresh mesh keeping its vertex data in
    // the order of GetAllVertices.
    MeshStreamWriter<Vector> position(mesh.m_VertexData, positions);
    MeshStreamWriter<int> flag(mesh.m_VertexData, flags);
    for (int i = 0; i < vertices.Count(); ++i) {
        position.values[i] = Vector(float(i % width), float(i / width), 0);
        flag.values[i] = i;
    }
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x) {
            auto corner = [&](int dx, int dy) { return vertices[(y + dy) * width + x + dx]; };
            if (triangles) {
                // Both triangles share the diagonal from (0, 0) to (1, 1) and run
                // counter-clockwise seen from +Z, as the square does.
                topology.AddFace(std::array{corner(0, 0), corner(1, 0), corner(1, 1)});
                topology.AddFace(std::array{corner(0, 0), corner(1, 1), corner(0, 1)});
            } else {
                topology.AddFace(std::array{corner(0, 0), corner(1, 0), corner(1, 1), corner(0, 1)});
            }
        }
    // Opened only now, since corner data comes into being with the half-edges that the faces
    // bring.
    MeshStreamWriter<Vector2D> texcoord(mesh.m_FaceVertexData, texcoords);
    for (HalfEdgeHandle_t h : mesh.GetAllHalfEdges()) {
        // A half-edge's corner is the one at its end. Neighbouring faces get equal coordinates
        // along their common edge, so a new grid has no seams.
        const Vector& at = position.values[mesh.GetVertexDataIndex(mesh.GetHalfEdgeVertex(h))];
        texcoord.values[mesh.GetFaceVertexDataIndex(h)] = {at.x, at.y};
    }
    return mesh;
}

// Searches linearly and adds no tolerance; without a match the handle is empty.
VertexHandle_t FindVertexAt(const CPolygonMesh& mesh, const Vector& position) {
    for (VertexHandle_t vertex : mesh.GetAllVertices())
        if (mesh.GetPosition(vertex) == position) return vertex;
    return {};
}

HalfEdgeHandle_t FindEdgeAt(const CPolygonMesh& mesh, const Vector& from, const Vector& to) {
    return mesh.FindHalfEdgeBetweenVertices(FindVertexAt(mesh, from), FindVertexAt(mesh, to));
}

std::string FindFault(const CPolygonMesh& mesh) {
    // Counted by handle id in the first loop and compared with the mesh's own counts later. A
    // missing id reads as 0, which suits a vertex without edges.
    std::map<uint32_t, int> beginningAt, ofFace, leadingTo;
    const CUtlVector<HalfEdgeHandle_t> halfEdges = mesh.GetAllHalfEdges();
    for (HalfEdgeHandle_t h : halfEdges) {
        const HalfEdgeHandle_t opposite = mesh.GetOppositeHalfEdge(h), next = mesh.GetNextHalfEdge(h);
        if (!mesh.IsValid(opposite) || mesh.GetOppositeHalfEdge(opposite) != h) return "opposite half-edges differ";
        if (!mesh.IsValid(mesh.GetHalfEdgeVertex(h))) return "a half-edge ends nowhere";
        // If every half-edge has a valid next one and none is next twice, following them must lead
        // back to the start.
        if (!mesh.IsValid(next) || ++leadingTo[next.id] > 1) return "a loop does not close";
        if (mesh.GetHalfEdgeStart(next) != mesh.GetHalfEdgeVertex(h)) return "a half-edge leads elsewhere";
        if (mesh.GetHalfEdgeFace(next) != mesh.GetHalfEdgeFace(h)) return "a loop changes its face";
        if (mesh.Topology().FindParallelHalfEdge(h)) return "two edges join the same vertices";
        ++beginningAt[mesh.GetHalfEdgeStart(h).id];
        // Half-edges on the border have no face and are left out of the count.
        if (FaceHandle_t face = mesh.GetHalfEdgeFace(h)) ++ofFace[face.id];

        const int edge = mesh.GetSharedEdgeDataIndex(h), corner = mesh.GetFaceVertexDataIndex(h);
        // The two halves of an edge share one data element, whereas each half has a corner element
        // of its own.
        if (edge != mesh.GetSharedEdgeDataIndex(opposite)) return "an edge has data twice";
        if (!mesh.m_EdgeData.IsElement(edge) ||
            mesh.m_EdgeData.GetOwner<HalfEdgeHandle_t>(edge) != mesh.GetEdgeOfHalfEdge(h))
            return "an edge lost its data";
        if (!mesh.m_FaceVertexData.IsElement(corner) || mesh.m_FaceVertexData.GetOwner<HalfEdgeHandle_t>(corner) != h)
            return "a corner lost its data";
    }
    for (VertexHandle_t v : mesh.GetAllVertices()) {
        // Fails where the edges around a vertex fall into groups that are not linked with each
        // other.
        if (mesh.GetVertexEdgeCount(v) != beginningAt[v.id]) return "a vertex does not reach all its edges";
        for (HalfEdgeHandle_t h : mesh.Ring(v))
            if (mesh.GetHalfEdgeStart(h) != v) return "a vertex has another one's edges";
        const int data = mesh.GetVertexDataIndex(v);
        if (!mesh.m_VertexData.IsElement(data) || mesh.m_VertexData.GetOwner<VertexHandle_t>(data) != v)
            return "a vertex lost its data";
    }
    for (FaceHandle_t f : mesh.GetAllFaces()) {
        if (!mesh.Topology().IsFaceValid(f)) return "a face is broken";
        // More half-edges naming the face than its own loop holds means that a second loop claims
        // it.
        if (mesh.GetFaceVertexCount(f) != ofFace[f.id]) return "a face has several loops";
        if (mesh.GetFaceVertexCount(f) < 3) return "a face has fewer than three corners";
        const int data = mesh.GetFaceDataIndex(f);
        if (!mesh.m_FaceData.IsElement(data) || mesh.m_FaceData.GetOwner<FaceHandle_t>(data) != f)
            return "a face lost its data";
    }
    // The loops above showed that each element has data pointing back to it, so equal counts rule
    // out leftovers. Edge data counts double: a single square has 8 half-edges and 4 edges.
    if (mesh.m_VertexData.GetElementCount() != mesh.GetVertexCount() ||
        mesh.m_FaceVertexData.GetElementCount() != mesh.GetHalfEdgeCount() ||
        mesh.m_EdgeData.GetElementCount() * 2 != mesh.GetHalfEdgeCount() ||
        mesh.m_FaceData.GetElementCount() != mesh.GetFaceCount())
        return "there is data without elements";
    return {};
}
