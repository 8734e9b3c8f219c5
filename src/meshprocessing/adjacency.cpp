/*
 * Finds the elements of a mesh that adjoin given ones, reading the mesh without changing it. Most
 * functions hand Collect a small lambda that asks the mesh for the neighbours of one element, and
 * Collect merges the answers without repeats. Corners and materials have loops of their own, and
 * the islands are found by spreading from face to face across shared vertices.
 */
#include "meshprocessing/adjacency.h"

#include "morv0/containers.h"

#include <unordered_set>

// What `neighbours` gives for all elements.
template <class To, class From, class Neighbours>
static CUtlVector<To> Collect(std::span<const From> elements, Neighbours neighbours,
                              CUtlVector<int>* useCounts = nullptr) {
    // Keeps the order of insertion, so an element's place here is also its index in useCounts and
    // in the result.
    CUtlOrderedSet<To> found;
    // Cleared even when there are no elements, so that the counts always match the result in
    // length.
    if (useCounts) useCounts->RemoveAll();
    for (From element : elements)
        for (To neighbour : neighbours(element)) {
            if (!neighbour) continue;
            found.Add(neighbour);
            if (!useCounts) continue;
            const int place = found.Find(neighbour);
            // A neighbour just added has the place right after the last count, so the list grows
            // by one zero. Finding A, B, A leaves the counts 2, 1.
            if (place == useCounts->Count()) useCounts->push_back(0);
            ++(*useCounts)[place];
        }
    return CUtlVector<To>(found.begin(), found.end());
}

// Does not look for repeats: a face listed twice gives its corners twice.
CUtlVector<HalfEdgeHandle_t> CollectFaceVertices(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces) {
    CUtlVector<HalfEdgeHandle_t> corners;
    for (FaceHandle_t face : faces)
        for (HalfEdgeHandle_t corner : mesh.GetFaceVertices(face)) corners.push_back(corner);
    return corners;
}

CUtlVector<VertexHandle_t> CollectVerticesOfFaces(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                                                  CUtlVector<int>* useCounts) {
    return Collect<VertexHandle_t>(
        faces, [&](FaceHandle_t face) { return mesh.GetVerticesOfFace(face); }, useCounts);
}

// With counts, an edge between two of the faces gets 2 and an edge at the rim of the selection
// gets 1.
CUtlVector<EdgeHandle_t> CollectEdgesOfFaces(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                                             CUtlVector<int>* useCounts) {
    return Collect<EdgeHandle_t>(
        faces, [&](FaceHandle_t face) { return mesh.GetEdgesOfFace(face); }, useCounts);
}

// Does not use Collect, which skips whatever tests false and would lose material 0. Stale faces
// are therefore filtered here.
CUtlVector<int> CollectMaterialsOfFaces(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces) {
    CUtlOrderedSet<int> materials;
    for (FaceHandle_t face : faces)
        if (mesh.m_Faces.IsValid(face)) materials.Add(mesh.GetFaceMaterial(face));
    return CUtlVector<int>(materials.begin(), materials.end());
}

CUtlVector<FaceHandle_t> CollectFacesOfEdges(const CPolygonMeshData& mesh, std::span<const EdgeHandle_t> edges) {
    return Collect<FaceHandle_t>(edges, [&](EdgeHandle_t edge) { return mesh.GetFacesOfEdge(edge); });
}

CUtlVector<VertexHandle_t> CollectVerticesOfEdges(const CPolygonMeshData& mesh, std::span<const EdgeHandle_t> edges) {
    return Collect<VertexHandle_t>(edges, [&](EdgeHandle_t edge) {
        return std::array{mesh.GetEdgeVertexA(edge), mesh.GetEdgeVertexB(edge)};
    });
}

CUtlVector<FaceHandle_t> CollectFacesOfVertices(const CPolygonMeshData& mesh,
                                                std::span<const VertexHandle_t> vertices) {
    return Collect<FaceHandle_t>(vertices, [&](VertexHandle_t vertex) { return mesh.GetFacesOfVertex(vertex); });
}

CUtlVector<EdgeHandle_t> CollectEdgesOfVertices(const CPolygonMeshData& mesh,
                                                std::span<const VertexHandle_t> vertices) {
    return Collect<EdgeHandle_t>(vertices, [&](VertexHandle_t vertex) { return mesh.GetEdgesOfVertex(vertex); });
}

// Takes the vertices before and after this one in the loop of each face around it. Using only one
// side would miss a neighbour at an open border; a neighbour reached from two faces is kept once.
CUtlVector<VertexHandle_t> CollectVertexNeighbours(const CPolygonMeshData& mesh, VertexHandle_t vertex) {
    const CUtlVector<HalfEdgeHandle_t> corners = mesh.GetOutgoingHalfEdges(vertex);
    return Collect<VertexHandle_t>(std::span(corners), [&](HalfEdgeHandle_t corner) {
        return std::array{mesh.GetHalfEdgeVertex(mesh.GetPrevHalfEdge(corner)),
                          mesh.GetHalfEdgeVertex(mesh.GetNextHalfEdge(corner))};
    });
}

CUtlVector<VertexHandle_t> CollectVerticesOfFaceVertices(const CPolygonMeshData& mesh,
                                                         std::span<const HalfEdgeHandle_t> corners) {
    // Collect needs something to loop over, hence an array of one.
    return Collect<VertexHandle_t>(corners,
                                   [&](HalfEdgeHandle_t corner) { return std::array{mesh.GetHalfEdgeVertex(corner)}; });
}

CUtlVector<CUtlVector<FaceHandle_t>> FindFaceIslands(const CPolygonMeshData& mesh,
                                                     std::span<const FaceHandle_t> faces) {
    // Faces not yet in an island. Erasing both tests and marks a face, so duplicates in the input
    // are taken once.
    std::unordered_set<FaceHandle_t> remaining(faces.begin(), faces.end());
    // One visit to a vertex claims all remaining faces around it, so later visits can be skipped,
    // even from another island.
    std::unordered_set<VertexHandle_t> crossed;
    CUtlVector<CUtlVector<FaceHandle_t>> islands;
    for (FaceHandle_t seed : faces) {
        if (!remaining.erase(seed) || !mesh.m_Faces.IsValid(seed)) continue;
        CUtlVector<FaceHandle_t>& island = islands.emplace_back(1, seed);
        // The island is its own work queue: faces appended below are reached by this loop, which
        // reads the count anew each time.
        for (int i = 0; i < island.Count(); ++i)
            for (VertexHandle_t vertex : mesh.GetVerticesOfFace(island[i])) {
                if (!crossed.insert(vertex).second) continue;
                // Faces outside the given ones are not in `remaining`, so an island does not
                // spread through them.
                for (FaceHandle_t neighbour : mesh.GetFacesOfVertex(vertex))
                    if (remaining.erase(neighbour)) island.push_back(neighbour);
            }
    }
    return islands;
}

CUtlVector<CUtlVector<FaceHandle_t>> FindAllFaceIslands(const CPolygonMeshData& mesh) {
    return FindFaceIslands(mesh, mesh.m_Faces.GetAllHandles());
}
