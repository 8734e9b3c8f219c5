#pragma once
// The edits of a polygon mesh. Each is one change, named after the function, and tells the mesh's listeners once.
//
// An edit that can't be done returns false or an invalid handle and leaves the mesh as it was. With
// removeIsolatedVertices, vertices go with their last edge.

#include "polygonmesh/polygonmesh.h"

#include "mathlib/plane.h"

// --- Adding ---

// Cuts the face between two of its vertices that no edge joins yet. Returns the new edge.
HalfEdgeHandle_t AddEdgeToFace(CPolygonMesh& mesh, FaceHandle_t face, VertexHandle_t a, VertexHandle_t b);
// Puts a vertex on the edge from a (t = 0) to b (t = 1).
VertexHandle_t AddVertexToEdge(CPolygonMesh& mesh, VertexHandle_t a, VertexHandle_t b, float t);

// The elements that a merge added. The other mesh's element with record index i came out as number i here.
struct MergedMesh {
    CUtlVector<VertexHandle_t> vertices;
    CUtlVector<HalfEdgeHandle_t> halfEdges;
    CUtlVector<FaceHandle_t> faces;
};
// Adds a copy of the other mesh with its data and materials, not joined to anything. Nothing when streams of the same
// name differ. Numbers of materials in the data of faces stay those of the other mesh. Begins no change of its own.
std::optional<MergedMesh> MergeMesh(CPolygonMesh& mesh, const CPolygonMesh& other);

// --- Removing ---

bool RemoveEdge(CPolygonMesh& mesh, HalfEdgeHandle_t edge, bool removeIsolatedVertices); // with its faces
bool RemoveFace(CPolygonMesh& mesh, FaceHandle_t face, bool removeIsolatedVertices);
// Triangles at the vertex go with it, larger faces lose a corner.
bool RemoveVertex(CPolygonMesh& mesh, VertexHandle_t vertex, bool removeIsolatedVertices);
void RemoveIsolatedVertices(CPolygonMesh& mesh);
void RemoveInvalidComponents(CPolygonMesh& mesh);

// --- Merging ---

// Joins the ends of the edge. The vertex that is left has the data between that of its start (t = 0) and its end.
VertexHandle_t CollapseEdge(CPolygonMesh& mesh, HalfEdgeHandle_t edge, float t,
                            CUtlVector<CollapsedHalfEdgePair_t>* replaced = nullptr);
// Edge by edge, as far as it goes. The vertex that is left has the mean data of all.
VertexHandle_t CollapseFace(CPolygonMesh& mesh, FaceHandle_t face);
// Along the edge between the vertices, or across the boundary that both lie on.
VertexHandle_t MergeVertices(CPolygonMesh& mesh, VertexHandle_t a, VertexHandle_t b, float t);

struct MergeDistanceOptions {
    float distance = 0;               // from the first vertex of a group; below 0 all vertices are one group
    bool connectThroughFaces = false; // cut a face to join two of its vertices
    bool mergeToCentroid = false;     // otherwise the group ends where its last vertex was
};
struct MergeDistanceResult {
    int merged = 0;                      // how many vertices took part
    CUtlVector<VertexHandle_t> vertices; // those that are left of the given ones
};
MergeDistanceResult MergeVerticesWithinDistance(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices,
                                                const MergeDistanceOptions& options);

// --- The whole mesh ---

// Displaced surfaces stay where they are. `displaced` is what GetAllDisplacedPositions gave; without it, it is asked.
void FlipAllFaces(CPolygonMesh& mesh, const CUtlVector<CUtlVector<Vector>>* displaced = nullptr);
void MirrorAcrossPlane(CPolygonMesh& mesh, const Plane_t& plane); // faces still look outwards

struct MeshBuildInput {
    const CPolygonMeshStreamTable& vertexData;
    const CPolygonMeshFaceVertexStreamTable& faceVertexData;
    const CPolygonMeshStreamTable& faceData;
    std::span<const int> faceVertexCounts;
    std::span<const int> cornerVertices; // for all faces in order; corners with a vertex out of range are left out
    std::span<const int> cornerData;     // for each of them, the element of faceVertexData
    std::span<const CUtlString> materials;
};
// Replaces the mesh and returns how many faces could be added. Vertices that no face uses are left out.
int BuildFromData(CPolygonMesh& mesh, const MeshBuildInput& input,
                  CUtlVector<PolygonMeshAddFaceResult_t>* faceResults = nullptr);
