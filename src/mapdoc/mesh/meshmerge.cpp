/*
 * Joins another mesh into a map mesh, and tidies meshes by merging close vertices and removing
 * faces that can't be triangulated. In MergeMesh the data is added first; the new vertices and
 * faces that this reports are then moved into place and given materials of the receiving mesh.
 */
#include "mapdoc/mesh/meshmerge.h"

#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshpositions.h"
#include "polygonmesh/facepolygons.h"

bool MergeMesh(CTolmerPolyMesh& mesh, const CPolygonMesh& other, const matrix3x4_t& transform) {
    CPolygonMeshChangeGuard change(mesh, "MergeMesh");
    change.Scope().SetUserMode(MAPMESH_WHOLE_EDIT);
    const std::optional<MergedMesh> added = MergeMesh(mesh, other);
    if (!added) return false;
    TransformPositions(mesh, added->vertices, transform);
    if (const MeshStreamWriter<int> indices{mesh.m_FaceData, MeshSemantic::MaterialIndex})
        for (const FaceHandle_t face : added->faces) {
            // The added face still holds an index into the other mesh's table. It is translated by
            // name: 2 there may be 7 here. Left as it was, it would point to an unrelated
            // material.
            int& index = indices.values[size_t(mesh.GetFaceDataIndex(face))];
            const char* name = other.GetMaterialName(index);
            // A face without a material stays without one.
            index = name ? mesh.FindOrAddMaterial(name) : -1;
        }
    SetFaceFlags(mesh, added->faces, MAPFACE_HIDDEN_FOR_BUILD, false); // their tiles stay behind
    mesh.UpdateMaterialTable();
    return true;
}

int MergeAllVerticesWithinDistance(CPolygonMesh& mesh, float distance) {
    return MergeVerticesWithinDistance(mesh, mesh.GetAllVertices(), {.distance = distance, .mergeToCentroid = true})
        .merged;
}

void RemoveBadFaces(CPolygonMesh& mesh) {
    const CPolygonMeshChangeGuard change(mesh, "RemoveBadFaces");
    for (const FaceHandle_t face : mesh.GetAllFaces())
        if (!CanTriangulateFace(mesh, face)) RemoveFace(mesh, face, true);
}
