/*
 * Removes edges, faces, vertices and leftovers by handing the work to the mesh's topology. Each
 * function declares its change guard before the first edit, so the guard lives until the function
 * returns and spans the whole operation.
 */
#include "polygonmesh/edits.h"

bool RemoveEdge(CPolygonMesh& mesh, HalfEdgeHandle_t edge, bool removeIsolatedVertices) {
    CPolygonMeshChangeGuard change(mesh, "RemoveEdge");
    return mesh.Topology().RemoveEdge(edge, removeIsolatedVertices);
}

bool RemoveFace(CPolygonMesh& mesh, FaceHandle_t face, bool removeIsolatedVertices) {
    CPolygonMeshChangeGuard change(mesh, "RemoveFace");
    return mesh.Topology().RemoveFace(face, removeIsolatedVertices);
}

bool RemoveVertex(CPolygonMesh& mesh, VertexHandle_t vertex, bool removeIsolatedVertices) {
    CPolygonMeshChangeGuard change(mesh, "RemoveVertex");
    return mesh.Topology().RemoveVertex(vertex, removeIsolatedVertices);
}

void RemoveIsolatedVertices(CPolygonMesh& mesh) {
    // One guard covers the loop, so all the removals fall within a single change.
    CPolygonMeshChangeGuard change(mesh, "RemoveIsolatedVertices");
    for (VertexHandle_t vertex : mesh.GetAllVertices())
        if (!mesh.IsValid(mesh.GetOutgoingHalfEdgeOfVertex(vertex))) mesh.Topology().RemoveVertex(vertex, true);
}

void RemoveInvalidComponents(CPolygonMesh& mesh) {
    CPolygonMeshChangeGuard change(mesh, "RemoveInvalidComponents");
    mesh.Topology().RemoveInvalidComponents();
}
