/*
 * Stores a polygon mesh in element attributes and rebuilds it. The topology goes through one table
 * that pairs each stored array with its array in the mesh, so both directions stay in step. Data
 * streams lie in child elements, made when first needed. Reading takes the topology first, because
 * its counts decide whether the streams fit; then it removes invalid components and reports how
 * many faces that cost.
 */
#include "movieobjects/polygonmesh.h"

#include "movieobjects/elementlinks.h"
#include "polygonmesh/edits.h"

CLASS(CDmePolygonMesh, CDmElement)

// Where each array of the mesh is stored.
static constexpr struct {
    // Pointers to members let one loop copy all arrays in either direction; a further topology
    // array needs a row here to be stored and read.
    CDmMemberArray<int32_t> CDmePolygonMesh::*stored;
    CUtlVector<int> CPolygonMesh::TopologyArrays::*array;
} kTopologyArrays[] = {
    {&CDmePolygonMesh::m_VertexEdgeIndices, &CPolygonMesh::TopologyArrays::vertexOutgoing},
    {&CDmePolygonMesh::m_VertexDataIndices, &CPolygonMesh::TopologyArrays::vertexData},
    {&CDmePolygonMesh::m_EdgeVertexIndices, &CPolygonMesh::TopologyArrays::halfEdgeVertex},
    {&CDmePolygonMesh::m_EdgeOppositeIndices, &CPolygonMesh::TopologyArrays::halfEdgeOpposite},
    {&CDmePolygonMesh::m_EdgeNextIndices, &CPolygonMesh::TopologyArrays::halfEdgeNext},
    {&CDmePolygonMesh::m_EdgeFaceIndices, &CPolygonMesh::TopologyArrays::halfEdgeFace},
    {&CDmePolygonMesh::m_EdgeDataIndices, &CPolygonMesh::TopologyArrays::edgeData},
    {&CDmePolygonMesh::m_EdgeVertexDataIndices, &CPolygonMesh::TopologyArrays::faceVertexData},
    {&CDmePolygonMesh::m_FaceEdgeIndices, &CPolygonMesh::TopologyArrays::faceFirstHalfEdge},
    {&CDmePolygonMesh::m_FaceDataIndices, &CPolygonMesh::TopologyArrays::faceData},
};

// A document may lack some of the mesh's parts.
template <class Class> static Class& GetOrCreatePart(CDmMemberElement<Class>& member, DmFileId_t file) {
    // An existing part is kept and filled again by the caller; a new one goes into the file that
    // the caller names.
    if (!member) member = g_pDataModel->CreateElement<Class>("", file);
    return *member;
}

void CDmePolygonMesh::SetPolygonMesh(const CPolygonMesh& mesh) {
    const CPolygonMesh::TopologyArrays arrays = mesh.GetTopologyArrays();
    for (const auto& [stored, array] : kTopologyArrays) (this->*stored).CopyArray(arrays.*array);

    CUtlVector<CUtlSymbolLarge> materials;
    for (int i = 0; i < mesh.GetMaterialCount(); ++i)
        materials.push_back(g_pDataModel->GetSymbol(mesh.GetMaterialName(i)));
    m_Materials.CopyArray(materials);

    GetOrCreatePart(m_VertexData, GetFileId()).SetFromStreamTable(mesh.m_VertexData);
    GetOrCreatePart(m_FaceVertexData, GetFileId()).SetFromStreamTable(mesh.m_FaceVertexData);
    GetOrCreatePart(m_EdgeData, GetFileId()).SetFromStreamTable(mesh.m_EdgeData);
    GetOrCreatePart(m_FaceData, GetFileId()).SetFromStreamTable(mesh.m_FaceData);
    // Takes the face vertex table a second time: GetPolygonMesh adds the streams of both parts to
    // one such table.
    GetOrCreatePart(m_SubdivisionData, GetFileId()).SetFromStreamTable(mesh.m_FaceVertexData);
}

// Null when the data isn't that of `count` elements: nothing is made for what doesn't fit.
template <class Table> static bool ReadTable(const CDmePolygonMeshDataArray* data, int count, Table& table) {
    if (!data || data->m_nSize != count) return false;
    table.SetElementCount(count);
    data->AddStreamsTo(table);
    return true;
}

// Without those that have two edges, which are nothing but an edge.
static int CountRealFaces(const CPolygonMesh& mesh) {
    // Two steps from the first half-edge lead back to it in a face of two edges, but to the third
    // one in a triangle.
    return int(std::ranges::count_if(mesh.GetAllFaces(), [&](FaceHandle_t face) {
        const HalfEdgeHandle_t first = mesh.GetFirstHalfEdgeOfFace(face);
        return mesh.GetNextHalfEdge(mesh.GetNextHalfEdge(first)) != first;
    }));
}

int CDmePolygonMesh::GetPolygonMesh(CPolygonMesh& mesh) const {
    mesh.Clear();
    int lostFaces = 0;
    CPolygonMesh::TopologyArrays arrays;
    for (const auto& [stored, array] : kTopologyArrays) arrays.*array = (this->*stored).Get();
    if (mesh.SetTopologyArrays(arrays)) {
        // Filled apart from the mesh, which is given them only when all four fit.
        CPolygonMeshStreamTable vertices, edges, faces;
        CPolygonMeshFaceVertexStreamTable faceVertices;
        // Two half-edges make an edge: a cube has 24 half-edges, so it needs 24 face vertex
        // entries but 12 edge entries.
        const bool isComplete = ReadTable(m_VertexData.Get(), mesh.GetVertexCount(), vertices) &&
                                ReadTable(m_FaceVertexData.Get(), mesh.GetHalfEdgeCount(), faceVertices) &&
                                ReadTable(m_EdgeData.Get(), mesh.GetHalfEdgeCount() / 2, edges) &&
                                ReadTable(m_FaceData.Get(), mesh.GetFaceCount(), faces);
        // Optional, unlike the four above: without it the mesh is still read.
        if (const CDmePolygonMeshSubdivisionData* subdivision = m_SubdivisionData; subdivision && isComplete)
            subdivision->AddStreamsTo(faceVertices);
        if (isComplete && mesh.SetElementDataTables(vertices, faceVertices, edges, faces)) {
            // Counted before and after the removal: 10 faces before and 8 after give 2.
            lostFaces = CountRealFaces(mesh);
            RemoveInvalidComponents(mesh);
            lostFaces -= CountRealFaces(mesh);
        } else {
            // Topology without fitting data is dropped as a whole, and the result stays 0.
            mesh.Clear();
        }
    }
    mesh.SetMaterialCount(m_Materials.Count()); // by number: equal names stay apart, since faces refer to the numbers
    for (int i = 0; i < m_Materials.Count(); ++i) mesh.SetMaterialName(i, m_Materials[i].String());
    return lostFaces;
}

void CDmePolygonMesh::OnDestruction() {
    // The parts are elements of their own, so they are destroyed along with the mesh; a part added
    // to the class belongs in this list too.
    DestroyOwnedElements({m_VertexData.GetAttribute(),
                          m_FaceVertexData.GetAttribute(),
                          m_EdgeData.GetAttribute(),
                          m_FaceData.GetAttribute(),
                          m_SubdivisionData.GetAttribute()});
}
