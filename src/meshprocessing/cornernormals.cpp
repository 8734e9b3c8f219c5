/*
 * Works on normals that are stored per corner, so that a vertex can have several. New normals are
 * made in two steps: each face gives its own to its corners, then the corners around each vertex
 * are averaged. Grouping only reads the mesh, and lets callers do costly work once for each
 * distinct normal of a vertex.
 */
#include "meshprocessing/cornernormals.h"

#include "mathlib/plane.h"
#include "meshprocessing/adjacency.h"
#include "meshprocessing/vertexstreams.h"

bool SetFlatFaceNormals(CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces) {
    // Checked before the normal stream is added, so a mesh without positions stays as it was.
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    if (positions < 0) return false;
    const int normals = FindOrAddStream(mesh.m_FaceVertices.m_Streams, "normal", MeshStreamType::Normal3D);
    if (normals < 0) return false;
    for (FaceHandle_t face : faces) {
        const CUtlVector<HalfEdgeHandle_t> corners = mesh.GetFaceVertices(face);
        if (corners.IsEmpty()) continue;
        CUtlVector<Vector> points;
        for (HalfEdgeHandle_t corner : corners)
            points.push_back(mesh.m_Vertices.GetValue<Vector>(positions, mesh.GetHalfEdgeVertex(corner)));
        Vector normal;
        float d;
        ComputePolygonPlane(points.data(), points.Count(), normal, d);
        for (HalfEdgeHandle_t corner : corners) mesh.m_FaceVertices.SetValue(normals, corner, normal);
    }
    return true;
}

bool SmoothVertexNormals(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices) {
    const int normals = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Normal3D);
    if (normals < 0) return false;
    for (VertexHandle_t vertex : vertices) {
        const CUtlVector<HalfEdgeHandle_t> corners = mesh.GetOutgoingHalfEdges(vertex);
        // A single corner is its own mean.
        if (corners.Count() < 2) continue;
        // Each corner counts the same, whatever the size of its face: (1, 0, 0) and (0, 1, 0) give
        // (0.707, 0.707, 0).
        Vector sum;
        for (HalfEdgeHandle_t corner : corners) sum += mesh.m_FaceVertices.GetValue<Vector>(normals, corner);
        VectorNormalize(sum);
        for (HalfEdgeHandle_t corner : corners) mesh.m_FaceVertices.SetValue(normals, corner, sum);
    }
    return true;
}

void RecomputeMeshNormals(CPolygonMeshData& mesh) {
    // Has to come first, because the averaging starts from what the stream holds.
    SetFlatFaceNormals(mesh, mesh.m_Faces.GetAllHandles());
    const int normals = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Normal3D);
    if (normals >= 0) AverageFaceVertexStreamAtVertices(mesh, normals);
}

NormalGroups GroupFaceVertexNormals(const CPolygonMeshData& mesh, std::span<const HalfEdgeHandle_t> corners) {
    constexpr float kCosineOfOneDegree = 0.9998477f;
    NormalGroups groups{CUtlVector<int>(corners.size(), -1)};
    const int stream = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Normal3D);
    if (stream < 0) return groups;

    std::unordered_map<HalfEdgeHandle_t, int> places;
    // A corner that is given twice gets its number only at its first place.
    for (int i = 0; i < int(corners.size()); ++i) places.try_emplace(corners[i], i);
    CUtlVector<Vector> normals; // of the vertex's groups
    for (VertexHandle_t vertex : CollectVerticesOfFaceVertices(mesh, corners)) {
        normals.RemoveAll();
        for (HalfEdgeHandle_t corner : mesh.GetOutgoingHalfEdges(vertex)) {
            const auto place = places.find(corner);
            // The vertex may have corners that the caller didn't ask for.
            if (place == places.end()) continue;
            const Vector normal = VectorNormalized(mesh.m_FaceVertices.GetValue<Vector>(stream, corner));
            // Compares with the first normal of each group, so a group can't drift: of normals at
            // 0, 0.8 and 1.6 degrees, the second joins the first and the third starts a new group.
            int group = 0;
            while (group < normals.Count() && !(DotProduct(normals[group], normal) > kCosineOfOneDegree)) ++group;
            if (group == normals.Count()) normals.push_back(normal);
            // Numbers run on from vertex to vertex: after five groups, a vertex with two uses 5
            // and 6.
            groups.groupOfCorner[place->second] = groups.count + group;
        }
        groups.count += normals.Count();
    }
    return groups;
}
