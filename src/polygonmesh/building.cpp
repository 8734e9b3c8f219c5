/*
 * Fills a mesh from flat arrays in one go. BuildFromData adds the vertices and faces to the
 * topology while its data store is detached, and then writes the data tables itself. AddFaces
 * returns which input face and corner each added one came from, and the setters rely on that order
 * to pair data with elements. Only when tables and elements refer to each other again may the
 * isolated vertices go, since their removal moves table entries.
 */
#include "polygonmesh/edits.h"

namespace {

// False when numbers don't fit together, as they may in a file.
bool IsComplete(const MeshBuildInput& input) {
    // 64 bits, so that huge counts can't overflow the sum and slip through the comparison below.
    int64_t corners = 0;
    for (int count : input.faceVertexCounts) {
        if (count < 0) return false;
        corners += count;
    }
    // Only sizes are compared, which keeps the reads of the corner arrays within bounds. A corner
    // whose vertex isn't found is left to AddFaces.
    return input.vertexData.GetElementCount() <= CMeshElementTable<CPolygonMeshTopology::Vertex>::kMaxCount &&
           input.faceData.GetElementCount() == int(input.faceVertexCounts.size()) &&
           corners <= int64_t(std::min(input.cornerVertices.size(), input.cornerData.size()));
}

// Where the data of the faces that were added comes from, and that of their corners, one after the other.
struct DataSources {
    CUtlVector<int> faces, corners;
};

DataSources AddFaces(CPolygonMeshTopology& topology, const MeshBuildInput& input,
                     CUtlVector<PolygonMeshAddFaceResult_t>* faceResults) {
    struct WaitingFace {
        int index, firstCorner;
    };
    CUtlVector<WaitingFace> waiting;
    // The running sum gives each face its first corner: counts of 4, 3 and 4 start at 0, 4 and 7.
    int cornerCount = 0;
    for (int i = 0; i < int(input.faceVertexCounts.size()); ++i)
        waiting.push_back({i, std::exchange(cornerCount, cornerCount + input.faceVertexCounts[i])});
    if (faceResults) faceResults->assign(waiting.size(), {});
    topology.m_Faces.Reserve(waiting.Count());
    // A closed surface has one half-edge for each corner; an open edge needs one more for its
    // empty side.
    topology.m_HalfEdges.Reserve(cornerCount + cornerCount / 20); // most surfaces have few open edges

    DataSources sources;
    CUtlVector<VertexHandle_t> vertices;
    auto addFace = [&](const WaitingFace& f) {
        // Remembered so that a rejected face can take back the corners it listed.
        const size_t firstSource = sources.corners.size();
        vertices.clear();
        for (int corner = f.firstCorner; corner < f.firstCorner + input.faceVertexCounts[f.index]; ++corner) {
            const VertexHandle_t vertex = topology.m_Vertices.GetHandleByDataIndex(input.cornerVertices[corner]);
            // Unknown and repeated vertices are dropped along with their data: 1, 2, 2, 3 becomes
            // the triangle 1, 2, 3.
            if (!vertex || vertices.HasElement(vertex)) continue;
            vertices.push_back(vertex);
            sources.corners.push_back(input.cornerData[corner]);
        }
        // A face that is tried again overwrites its earlier result, so the caller sees that of the
        // last try.
        if (topology.AddFace(vertices, faceResults ? &(*faceResults)[f.index] : nullptr)) {
            sources.faces.push_back(f.index);
            return true;
        }
        sources.corners.resize(firstSource);
        return false;
    };
    // A face may need neighbours that come later.
    for (int pass = 0; pass < 10; ++pass)
        if (std::erase_if(waiting, addFace) == 0) break;
    // The order is that in which faces were accepted. If face 1 has to wait for face 2, `faces` is
    // 0, 2, 1.
    return sources;
}

void SetVertexData(CPolygonMesh& mesh, const MeshBuildInput& input) {
    // Vertices were added in input order, so the table can be taken over whole and only the links
    // in both directions are set.
    mesh.m_VertexData = input.vertexData;
    for (int i = 0; i < mesh.GetVertexCount(); ++i) {
        const VertexHandle_t vertex = mesh.Topology().m_Vertices.GetHandleByDataIndex(i);
        mesh.Topology().m_Vertices[vertex].data = i;
        mesh.m_VertexData.SetOwner(i, vertex);
    }
}

void SetFaceData(CPolygonMesh& mesh, const MeshBuildInput& input, const CUtlVector<int>& sources) {
    mesh.m_FaceData.SetLayout(input.faceData.GetLayout());
    mesh.m_FaceData.SetElementCount(mesh.GetFaceCount());
    for (int i = 0; i < mesh.GetFaceCount(); ++i) {
        const FaceHandle_t face = mesh.GetFaceByRecordIndex(i);
        mesh.Topology().m_Faces[face].data = i;
        mesh.m_FaceData.SetOwner(i, face);
        // Record i is the face that was accepted as number i, which needn't be input face i.
        mesh.m_FaceData.CopyElementFrom(i, input.faceData, sources[i]);
    }
}

// The corners come first, face by face, and then the open sides of edges.
void SetCornerAndEdgeData(CPolygonMesh& mesh, const MeshBuildInput& input, const CUtlVector<int>& sources) {
    auto& halfEdges = mesh.Topology().m_HalfEdges;
    mesh.m_FaceVertexData.SetLayout(input.faceVertexData.GetLayout(), input.faceVertexData.GetSubdivisionLayout());
    // Open sides have an entry too, so there is one for each half-edge, and one edge entry for
    // each pair.
    mesh.m_FaceVertexData.SetElementCount(mesh.GetHalfEdgeCount());
    mesh.m_EdgeData.SetElementCount(mesh.GetHalfEdgeCount() / 2);
    int corner = 0, edgeData = 0;
    // Advances `corner`, so the data for the current corner must be copied before this is called.
    auto own = [&](HalfEdgeHandle_t h) {
        mesh.m_FaceVertexData.SetOwner(corner, h);
        halfEdges[h].data.faceVertex = corner++;
    };
    for (int i = 0; i < mesh.GetFaceCount(); ++i)
        for (HalfEdgeHandle_t h : mesh.Loop(mesh.GetFaceByRecordIndex(i))) { // begins at the first vertex
            // Faces and their corners are visited in the order in which AddFaces listed them, so
            // `corner` counts through `sources` in step.
            mesh.m_FaceVertexData.CopyElementFrom(corner, input.faceVertexData, sources[corner]);
            own(h);
        }
    for (HalfEdgeHandle_t edge : mesh.GetAllEdges()) {
        for (HalfEdgeHandle_t h : {edge, mesh.GetOppositeHalfEdge(edge)}) {
            // Corners of faces got their entries above. For a single quad those are 0 to 3, its
            // open sides take 4 to 7, and the four edges 0 to 3 in their own table.
            if (!mesh.GetHalfEdgeFace(h)) own(h);
            halfEdges[h].data.edge = edgeData;
        }
        mesh.m_EdgeData.SetOwner(edgeData++, edge);
    }
}

} // namespace

int BuildFromData(CPolygonMesh& mesh, const MeshBuildInput& input,
                  CUtlVector<PolygonMeshAddFaceResult_t>* faceResults) {
    mesh.Clear();
    mesh.SetMaterialCount(int(input.materials.size()));
    for (int i = 0; i < mesh.GetMaterialCount(); ++i) mesh.SetMaterialName(i, input.materials[i].Get());
    // Input that doesn't fit together leaves a mesh with materials but no elements, and
    // `faceResults` untouched.
    if (!IsComplete(input)) return 0;

    // The data comes all at once, not element by element.
    ITopologicalDataStore* dataStore = std::exchange(mesh.Topology().m_pDataStore, nullptr);
    mesh.Topology().AddVertices(input.vertexData.GetElementCount());
    const DataSources sources = AddFaces(mesh.Topology(), input, faceResults);
    // Has to be back before RemoveIsolatedVertices, which needs it to keep the vertex table in
    // step.
    mesh.Topology().m_pDataStore = dataStore;
    SetVertexData(mesh, input);
    SetFaceData(mesh, input, sources.faces);
    SetCornerAndEdgeData(mesh, input, sources.corners);

    // The faces that were accepted, which may be fewer than the input has.
    const int faceCount = mesh.GetFaceCount();
    RemoveIsolatedVertices(mesh);
    return faceCount;
}
