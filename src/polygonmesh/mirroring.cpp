#include "polygonmesh/edits.h"
#include "polygonmesh/subdivision.h"

void FlipAllFaces(CPolygonMesh& mesh, const CUtlVector<CUtlVector<Vector>>* displaced) {
    CPolygonMeshChangeGuard change(mesh, "FlipAllFaces");
    CUtlVector<CUtlVector<Vector>> captured;
    if (!displaced && mesh.HasSubdivisionLevels()) {
        captured = GetAllDisplacedPositions(mesh);
        displaced = &captured;
    }
    // Faces that have changed before are not kept for the end of an outer change, which would put old patches back.
    mesh.MarkAllFacesChanged(MESH_FACE_RESHAPED | MESH_FACE_MIRRORED);
    CPolygonMeshTopology& topology = mesh.Topology();
    topology.FlipAllFaces();

    // The data of a corner belongs to the half-edge that ends there, and that is another one now.
    const CUtlVector<HalfEdgeHandle_t> halfEdges = mesh.GetAllHalfEdges();
    CUtlVector<int> corners;
    for (HalfEdgeHandle_t h : halfEdges) corners.push_back(mesh.GetFaceVertexDataIndex(mesh.GetNextHalfEdge(h)));
    for (int i = 0; i < halfEdges.Count(); ++i) {
        topology.m_HalfEdges[halfEdges[i]].data.faceVertex = corners[i];
        if (mesh.m_FaceVertexData.IsElement(corners[i])) mesh.m_FaceVertexData.SetOwner(corners[i], halfEdges[i]);
    }
    if (mesh.HasSubdivisionLevels()) TransposeSubdivisionData(mesh, *displaced);
}

void MirrorAcrossPlane(CPolygonMesh& mesh, const Plane_t& plane) {
    CPolygonMeshChangeGuard change(mesh, "MirrorAcrossPlane");
    auto reflect = [&plane](Vector& point) { point -= plane.normal * (2 * plane.DistanceTo(point)); };
    CUtlVector<CUtlVector<Vector>> displaced;
    if (mesh.HasSubdivisionLevels()) displaced = GetAllDisplacedPositions(mesh);
    for (CUtlVector<Vector>& patch : displaced) std::ranges::for_each(patch, reflect);

    MeshStreamWriter<Vector> positions(mesh.m_VertexData, MeshSemantic::Position);
    std::ranges::for_each(positions.values, reflect);
    FlipAllFaces(mesh, &displaced);
    mesh.MarkAllFacesChanged(MESH_FACE_MIRRORED);
}
