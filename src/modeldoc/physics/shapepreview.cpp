/*
 * Breaks hulls and polygon meshes down into flat lists of triangles, edges and vertices for
 * drawing. Both methods append, so several pieces can share one preview, and the caller clears it
 * first.
 */
#include "modeldoc/physics/shapepreview.h"

#include "meshprocessing/facetriangles.h"
#include "meshprocessing/quickhull.h"

bool IsTooComplexForRuntime(const CQuickHull& hull) {
    // Exactly 256 is still allowed, since the numbers 0 to 255 fit a byte.
    return hull.m_Vertices.Count() > kMaxHullElements || hull.m_HalfEdges.Count() > kMaxHullElements ||
           hull.m_Faces.Count() > kMaxHullElements;
}

void PhysicsShapePreview_t::AddHull(const CQuickHull& hull) {
    const CUtlVector<Vector> positions = hull.Positions();
    for (const QuickHullFace_t& face : hull.m_Faces) {
        CUtlVector<Vector> corners;
        for (int edge : hull.EdgesOf(face)) corners.push_back(positions[hull.m_HalfEdges[edge].origin]);
        // Edges wrap round to the first corner, while triangles fan out from corner 0. A quad
        // gives four edges and the triangles 0 1 2 and 0 2 3; the first and last corner start
        // none.
        for (int i = 0; i < corners.Count(); ++i) {
            const Vector& next = corners[(i + 1) % corners.Count()];
            m_Edges.insert(m_Edges.end(), {corners[i], next});
            if (i > 0 && i + 1 < corners.Count()) m_Triangles.insert(m_Triangles.end(), {corners[0], corners[i], next});
        }
    }
    m_Vertices.insert(m_Vertices.end(), positions.begin(), positions.end());
    m_bTooComplex = IsTooComplexForRuntime(hull);
}

void PhysicsShapePreview_t::AddMesh(const CPolygonMeshData& mesh) {
    const int stream = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const auto getPosition = [&](VertexHandle_t vertex) { return mesh.m_Vertices.GetValue<Vector>(stream, vertex); };
    const CUtlVector<FaceHandle_t> faces = mesh.m_Faces.GetAllHandles();
    if (const auto triangles = TriangulatePolygonMeshFaces(mesh, faces, stream))
        for (int index : triangles->vertexIndices) m_Triangles.push_back(getPosition(triangles->vertices[index]));
    // An edge between two faces is added twice, once from either side.
    for (FaceHandle_t face : faces)
        for (HalfEdgeHandle_t corner : mesh.GetFaceVertices(face))
            for (HalfEdgeHandle_t end : {corner, mesh.GetNextHalfEdge(corner)})
                m_Edges.push_back(getPosition(mesh.GetHalfEdgeVertex(end)));
    for (VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles()) m_Vertices.push_back(getPosition(vertex));
}
