/*
 * Turns a mesh's connections into arrays of plain numbers and back, and ties the elements to the
 * entries of the data tables. Handles are written out as data indices and looked up again on
 * reading. SetTopologyArrays rebuilds the elements and takes their data numbers as given.
 * SetElementDataTables belongs after it, since it compares the table sizes with the element counts
 * and then settles which element owns which entry.
 */
#include "polygonmesh/polygonmesh.h"

CPolygonMesh::TopologyArrays CPolygonMesh::GetTopologyArrays() const {
    TopologyArrays arrays;
    for (const Vertex& vertex : m_Vertices.Records()) {
        arrays.vertexOutgoing.push_back(m_HalfEdges.GetElementDataIndex(vertex.outgoing));
        arrays.vertexData.push_back(vertex.data);
    }
    for (const HalfEdge& halfEdge : m_HalfEdges.Records()) {
        arrays.halfEdgeVertex.push_back(m_Vertices.GetElementDataIndex(halfEdge.vertex));
        arrays.halfEdgeOpposite.push_back(m_HalfEdges.GetElementDataIndex(halfEdge.opposite));
        arrays.halfEdgeNext.push_back(m_HalfEdges.GetElementDataIndex(halfEdge.next));
        arrays.halfEdgeFace.push_back(m_Faces.GetElementDataIndex(halfEdge.face));
        // Edge data is stored per half-edge, so both halves of an edge write their number here.
        arrays.edgeData.push_back(halfEdge.data.edge);
        arrays.faceVertexData.push_back(halfEdge.data.faceVertex);
    }
    for (const Face& face : m_Faces.Records()) {
        arrays.faceFirstHalfEdge.push_back(m_HalfEdges.GetElementDataIndex(face.firstHalfEdge));
        arrays.faceData.push_back(face.data);
    }
    return arrays;
}

bool CPolygonMesh::SetTopologyArrays(const TopologyArrays& arrays) {
    const size_t vertexCount = arrays.vertexOutgoing.size(), halfEdgeCount = arrays.halfEdgeVertex.size();
    const size_t faceCount = arrays.faceFirstHalfEdge.size();
    // The loops below read all these arrays with one index, so their lengths must agree. Every
    // size check comes before RemoveAll, so a refused call leaves the mesh as it was.
    for (const auto* array : {&arrays.halfEdgeOpposite,
                              &arrays.halfEdgeNext,
                              &arrays.halfEdgeFace,
                              &arrays.edgeData,
                              &arrays.faceVertexData})
        if (array->size() != halfEdgeCount) return false;
    if (arrays.vertexData.size() != vertexCount || arrays.faceData.size() != faceCount) return false;
    if (std::max({vertexCount, halfEdgeCount, faceCount}) > VertexHandle_t::kIndexMask) return false;

    m_Vertices.RemoveAll();
    m_HalfEdges.RemoveAll();
    m_Faces.RemoveAll();
    // All elements must exist before the first is filled in, because vertices, half-edges and
    // faces refer to each other by handles that are looked up by data index.
    m_Vertices.AddElements(int(vertexCount));
    m_HalfEdges.AddElements(int(halfEdgeCount));
    m_Faces.AddElements(int(faceCount));
    for (int i = 0; i < int(vertexCount); ++i) {
        Vertex& vertex = m_Vertices[m_Vertices.GetHandleByDataIndex(i)];
        vertex.outgoing = m_HalfEdges.GetHandleByDataIndex(arrays.vertexOutgoing[i]);
        vertex.data = arrays.vertexData[i];
    }
    for (int i = 0; i < int(halfEdgeCount); ++i) {
        HalfEdge& halfEdge = m_HalfEdges[m_HalfEdges.GetHandleByDataIndex(i)];
        halfEdge.vertex = m_Vertices.GetHandleByDataIndex(arrays.halfEdgeVertex[i]);
        halfEdge.next = m_HalfEdges.GetHandleByDataIndex(arrays.halfEdgeNext[i]);
        halfEdge.face = m_Faces.GetHandleByDataIndex(arrays.halfEdgeFace[i]);
        halfEdge.data = {arrays.edgeData[i], arrays.faceVertexData[i]};
        // Only pairs that name each other are edges. Whatever removes broken ones can rely on that much.
        const int opposite = arrays.halfEdgeOpposite[i];
        // With opposites {1, 0, 0}, half-edges 0 and 1 become a pair. Half-edge 2 names 0, but 0
        // names 1, so 2 gets no opposite. A half-edge that names itself gets none either.
        const bool isPair =
            arrays.halfEdgeOpposite.IsValidIndex(opposite) && opposite != i && arrays.halfEdgeOpposite[opposite] == i;
        if (isPair) halfEdge.opposite = m_HalfEdges.GetHandleByDataIndex(opposite);
    }
    for (int i = 0; i < int(faceCount); ++i) {
        Face& face = m_Faces[m_Faces.GetHandleByDataIndex(i)];
        face.firstHalfEdge = m_HalfEdges.GetHandleByDataIndex(arrays.faceFirstHalfEdge[i]);
        face.data = arrays.faceData[i];
    }
    return true;
}

// Makes the table's entries and the elements name each other. Elements whose number is wrong, or taken by another one,
// get the entries that are left.
template <class Handle, class GetIndex>
static void SetOwners(CPolygonMeshStreamTable& table, const CUtlVector<Handle>& elements, GetIndex indexOf) {
    // Owners are cleared first, so that an entry nobody claims doesn't keep a handle that came
    // with the copied table.
    const int count = table.GetElementCount();
    for (int i = 0; i < count; ++i) table.SetOwner(i, Handle());
    CUtlVector<bool> isTaken(count);
    CUtlVector<Handle> homeless;
    for (Handle element : elements) {
        // indexOf returns a reference to the number inside the element, which is how the second
        // loop can change it. Elements A, B, C with numbers 1, 1, 7 and a table of 3: A keeps 1, B
        // gets 0 and C gets 2.
        const int index = indexOf(element);
        if (table.IsElement(index) && !std::exchange(isTaken[index].value, true))
            table.SetOwner(index, element);
        else
            homeless.push_back(element);
    }
    int free = 0;
    for (Handle element : homeless) {
        while (free < count && isTaken[free]) ++free;
        // Entries given out here needn't be marked as taken, since the search only moves forward.
        // Once the table is full, the remaining elements get -1.
        if (free < count) table.SetOwner(free, element);
        indexOf(element) = free < count ? free++ : -1;
    }
}

bool CPolygonMesh::SetElementDataTables(const CPolygonMeshStreamTable& vertices,
                                        const CPolygonMeshFaceVertexStreamTable& faceVertices,
                                        const CPolygonMeshStreamTable& edges, const CPolygonMeshStreamTable& faces) {
    if (vertices.GetElementCount() != GetVertexCount() || faceVertices.GetElementCount() != GetHalfEdgeCount() ||
        edges.GetElementCount() != GetHalfEdgeCount() / 2 || faces.GetElementCount() != GetFaceCount())
        return false;
    // The tables are copied before SetOwners runs, because it writes the owners into the mesh's
    // own copies.
    m_VertexData = vertices;
    m_FaceVertexData = faceVertices;
    m_EdgeData = edges;
    m_FaceData = faces;
    SetOwners(m_VertexData, GetAllVertices(), [this](VertexHandle_t v) -> int& { return m_Vertices[v].data; });
    SetOwners(m_FaceVertexData, GetAllHalfEdges(), [this](HalfEdgeHandle_t h) -> int& {
        return m_HalfEdges[h].data.faceVertex;
    });
    // Half-edges without an opposite, which only broken meshes have, come last: two of them have one entry.
    CUtlVector<HalfEdgeHandle_t> allEdges = GetAllEdges();
    const auto unpaired = std::ranges::stable_partition(
        allEdges, [this](HalfEdgeHandle_t h) { return m_HalfEdges.IsValid(GetOppositeHalfEdge(h)); });
    // With -1 they can't claim an entry that a real pair wants, and they are served after the
    // pairs that lost theirs.
    for (HalfEdgeHandle_t h : unpaired) m_HalfEdges[h].data.edge = -1;
    SetOwners(m_EdgeData, allEdges, [this](HalfEdgeHandle_t h) -> int& { return m_HalfEdges[h].data.edge; });
    // SetOwners numbers just the half-edge that stands for the edge, so its opposite must be
    // brought in line afterwards.
    for (HalfEdgeHandle_t h : allEdges) m_HalfEdges[GetOppositeHalfEdge(h)].data.edge = GetSharedEdgeDataIndex(h);
    SetOwners(m_FaceData, GetAllFaces(), [this](FaceHandle_t f) -> int& { return m_Faces[f].data; });
    return true;
}
