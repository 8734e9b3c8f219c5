/*
 * Appends all elements of one mesh to another and returns the handles of the copies. Everything
 * that could refuse the merge is tested first, then the data streams and the element tables grow,
 * and only then are links and data indices translated. Copies keep the order of their source, so a
 * single offset for each table leads from an old element to its new one.
 */
#include "polygonmesh/edits.h"

namespace {

// The elements of one kind that came from the other mesh, found by the handles that they had there.
template <class Table> struct Copies {
    Table& table;
    const Table& other;
    // Set before the constructor body adds elements, so this is the old count and the index of the
    // first copy.
    int first = table.Count();

    Copies(Table& table, const Table& other) : table(table), other(other) { table.AddElements(other.Count()); }
    // With 8 elements in the table before, index 3 of the other mesh becomes 11. A null handle
    // stays null, as for the face of an open half-edge.
    typename Table::Handle operator[](typename Table::Handle handle) const {
        const int index = other.GetElementDataIndex(handle);
        return index >= 0 ? table.GetHandleByDataIndex(first + index) : typename Table::Handle();
    }
    CUtlVector<typename Table::Handle> ToVector() const {
        CUtlVector<typename Table::Handle> handles;
        for (int i = first; i < table.Count(); ++i) handles.push_back(table.GetHandleByDataIndex(i));
        return handles;
    }
};

} // namespace

std::optional<MergedMesh> MergeMesh(CPolygonMesh& mesh, const CPolygonMesh& other) {
    // Merging a mesh into itself needs a copy, or the source would grow while it is read.
    if (&mesh == &other) return MergeMesh(mesh, CPolygonMesh(other));
    CPolygonMeshTopology& to = mesh.Topology();
    const CPolygonMeshTopology& from = other.Topology();
    // All tests come before the first change, so a refused merge leaves the mesh as it was.
    if (mesh.m_VertexData.GetLayout().ConflictsWith(other.m_VertexData.GetLayout()) ||
        mesh.m_FaceVertexData.ConflictsWith(other.m_FaceVertexData) ||
        mesh.m_EdgeData.GetLayout().ConflictsWith(other.m_EdgeData.GetLayout()) ||
        mesh.m_FaceData.GetLayout().ConflictsWith(other.m_FaceData.GetLayout()) ||
        !to.m_Vertices.HasRoomFor(from.m_Vertices.Count()) || !to.m_HalfEdges.HasRoomFor(from.m_HalfEdges.Count()) ||
        !to.m_Faces.HasRoomFor(from.m_Faces.Count()))
        return {};

    // The counts must be taken before Append, as they are the offsets of the appended data.
    const int firstVertexData = mesh.m_VertexData.GetElementCount(), firstFaceData = mesh.m_FaceData.GetElementCount();
    const EdgeDataPair_t firstEdgeData{mesh.m_EdgeData.GetElementCount(), mesh.m_FaceVertexData.GetElementCount()};
    mesh.m_VertexData.Append(other.m_VertexData);
    mesh.m_FaceVertexData.Append(other.m_FaceVertexData);
    mesh.m_EdgeData.Append(other.m_EdgeData);
    mesh.m_FaceData.Append(other.m_FaceData);

    // All three tables grow before any link is set, because vertices, half-edges and faces refer
    // to each other.
    const Copies vertices(to.m_Vertices, from.m_Vertices);
    const Copies halfEdges(to.m_HalfEdges, from.m_HalfEdges);
    const Copies faces(to.m_Faces, from.m_Faces);
    MergedMesh merged{vertices.ToVector(), halfEdges.ToVector(), faces.ToVector()};
    for (int i = 0; i < merged.vertices.Count(); ++i) {
        // Records and merged handles are both in data order, so i means the same element in both.
        const auto& source = from.m_Vertices.Records()[i];
        auto& vertex = to.m_Vertices[merged.vertices[i]];
        vertex.outgoing = halfEdges[source.outgoing];
        // If the mesh had 8 vertex data elements, source element 2 is now element 10.
        vertex.data = firstVertexData + source.data;
        mesh.m_VertexData.SetOwner(vertex.data, merged.vertices[i]);
    }
    for (int i = 0; i < merged.halfEdges.Count(); ++i) {
        const auto& source = from.m_HalfEdges.Records()[i];
        auto& halfEdge = to.m_HalfEdges[merged.halfEdges[i]];
        halfEdge.vertex = vertices[source.vertex];
        halfEdge.opposite = halfEdges[source.opposite];
        halfEdge.next = halfEdges[source.next];
        halfEdge.face = faces[source.face];
        halfEdge.data = {firstEdgeData.edge + source.data.edge, firstEdgeData.faceVertex + source.data.faceVertex};
        mesh.m_FaceVertexData.SetOwner(halfEdge.data.faceVertex, merged.halfEdges[i]);
    }
    // The owner of edge data is the half that names the edge. Finding it compares a half-edge with
    // its opposite, so this waits until the links are set.
    for (HalfEdgeHandle_t h : merged.halfEdges)
        mesh.m_EdgeData.SetOwner(mesh.GetSharedEdgeDataIndex(h), mesh.GetEdgeOfHalfEdge(h));
    for (int i = 0; i < merged.faces.Count(); ++i) {
        const auto& source = from.m_Faces.Records()[i];
        auto& face = to.m_Faces[merged.faces[i]];
        face.firstHalfEdge = halfEdges[source.firstHalfEdge];
        face.data = firstFaceData + source.data;
        mesh.m_FaceData.SetOwner(face.data, merged.faces[i]);
    }
    for (int i = 0; i < other.GetMaterialCount(); ++i) mesh.FindOrAddMaterial(other.GetMaterialName(i));
    return merged;
}
