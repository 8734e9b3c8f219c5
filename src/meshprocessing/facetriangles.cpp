/*
 * Cuts polygon faces into triangles and gives them out as mesh handles with indices, or as plain
 * positions with indices. TriangulatePolygonMeshFaces does the cutting; the Append functions
 * choose the stream and the faces, then shift its indices past the positions the caller already
 * has. Failure is settled before anything is appended.
 */
#include "meshprocessing/facetriangles.h"

#include "morv0/containers.h"
#include "polygonmesh/triangulation.h"

static bool HasPositions(const CPolygonMeshData& mesh, int stream) {
    return mesh.m_Vertices.m_Streams.GetStream(stream).GetBaseDataType() == MeshValueType::Vector;
}

std::optional<FaceTriangles_t> TriangulatePolygonMeshFaces(const CPolygonMeshData& mesh,
                                                           std::span<const FaceHandle_t> faces, int positionStream) {
    if (!HasPositions(mesh, positionStream)) return {};
    FaceTriangles_t result;
    result.trianglesOfFace.reserve(faces.size());
    CUtlOrderedSet<VertexHandle_t> vertices;
    CUtlVector<Vector> points;
    CUtlVector<int> triangles; // as corners of the face
    for (FaceHandle_t face : faces) {
        const CUtlVector<HalfEdgeHandle_t> corners = mesh.GetFaceVertices(face);
        if (corners.Count() == 3) { // also when it has no area
            triangles = {0, 1, 2};
        } else {
            points.RemoveAll();
            for (HalfEdgeHandle_t corner : corners)
                points.push_back(mesh.m_Vertices.GetValue<Vector>(positionStream, mesh.GetHalfEdgeVertex(corner)));
            // Makes room for the largest possible output, then cuts the array to the number of
            // indices written. Zero leaves the face without triangles.
            triangles.SetCount(MaxTriangulationSize(points.size()));
            if (!triangles.IsEmpty()) triangles.SetCount(TriangulatePolygonWithOwnNormal(points, triangles));
        }
        // Comes before the skip below, so that the counts stay in step with `faces`.
        result.trianglesOfFace.push_back(triangles.Count() / 3);
        if (triangles.IsEmpty()) continue;

        const int firstCorner = result.corners.Count(); // no two faces share one
        result.corners.insert(result.corners.end(), corners.begin(), corners.end());
        CUtlVector<int> vertexOfCorner;
        for (HalfEdgeHandle_t corner : corners) {
            const VertexHandle_t vertex = mesh.GetHalfEdgeVertex(corner);
            vertices.Add(vertex);
            // The set is copied out in its own order at the end, so adding a vertex must not shift
            // the earlier ones.
            vertexOfCorner.push_back(vertices.Find(vertex));
        }
        // Triangles name corners by their place in the face. After a triangle and a quad,
        // firstCorner is 7, so corner 2 becomes 9.
        for (int corner : triangles) {
            result.vertexIndices.push_back(vertexOfCorner[corner]);
            result.cornerIndices.push_back(firstCorner + corner);
        }
    }
    result.vertices.assign(vertices.begin(), vertices.end());
    return result;
}

bool AppendFaceTrianglesFromStream(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                                   int positionStream, CUtlVector<Vector>& positions, CUtlVector<int>& indices) {
    // No faces means success here, whatever the stream holds.
    if (faces.empty()) return true;
    const auto triangles = TriangulatePolygonMeshFaces(mesh, faces, positionStream);
    if (!triangles) return false;
    // Read before the array grows: with 10 positions there already, index 2 becomes 12.
    const int first = positions.Count();
    for (VertexHandle_t vertex : triangles->vertices)
        positions.push_back(mesh.m_Vertices.GetValue<Vector>(positionStream, vertex));
    for (int index : triangles->vertexIndices) indices.push_back(first + index);
    return true;
}

bool AppendFaceTriangles(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                         CUtlVector<Vector>& positions, CUtlVector<int>& indices) {
    const CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    const int stream = streams.FindStreamByType(MeshStreamType::Position3D);
    // A second stream of positions leaves the choice open, so it counts as failure. Looking only
    // behind the found one needs that to be the first.
    for (int i = stream + 1; i < streams.GetStreamCount(); ++i)
        if (streams.GetStreamType(i) == MeshStreamType::Position3D) return false;
    return stream >= 0 && AppendFaceTrianglesFromStream(mesh, faces, stream, positions, indices);
}

bool AppendMeshTriangles(const CPolygonMeshData& mesh, CUtlVector<Vector>& positions, CUtlVector<int>& indices) {
    return AppendFaceTriangles(mesh, mesh.m_Faces.GetAllHandles(), positions, indices);
}
