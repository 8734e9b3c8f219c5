/*
 * Reads and writes the integers that faces and edges carry in the mesh's data streams: a face's
 * index into the material table, and flag bits for hiding and smoothing. Handles are first turned
 * into data indices, and those that have none are skipped or read as a default. Writers work under
 * a change guard, and those that take a list of faces or edges then mark the faces concerned as
 * changed. The visibility tests build on the readers: faces are judged by flags and material,
 * edges and vertices by the faces around them.
 */
#include "mapdoc/mesh/meshfaces.h"

#include "polygonmesh/materialfaces.h"
#include "polygonmesh/queries.h"

// --- Materials ------------------------------------------------------------------------------------------

void AssignMaterialToFaces(CTolmerPolyMesh& mesh, std::span<const FaceHandle_t> faces, const char* material) {
    const CPolygonMeshChangeGuard change(mesh, "AssignMaterialToFaces");
    // Faces store an index and not the name, so the name needs its place in the table before the
    // faces can refer to it.
    const int index = mesh.FindOrAddMaterial(material);
    if (const MeshStreamWriter<int> indices{mesh.m_FaceData, MeshSemantic::MaterialIndex})
        for (const FaceHandle_t face : faces)
            if (const int i = mesh.GetFaceDataIndex(face); i >= 0) indices.values[size_t(i)] = index;
    mesh.MarkFacesChanged(faces, MAPFACE_MATERIAL);
    // Comes last, when the faces already hold their new index.
    mesh.UpdateMaterialTable();
}

void BakeWholeMeshOverrideMaterial(CTolmerPolyMesh& mesh, bool force) {
    const CPolygonMeshChangeGuard change(mesh, "BakeWholeMeshOverrideMaterial");
    if (force || *mesh.GetWholeMeshOverrideMaterial())
        AssignMaterialToFaces(mesh, mesh.GetAllFaces(), mesh.GetWholeMeshOverrideMaterial());
}

// The face's value, or the other one without the face or the stream.
static int GetFaceInt(const CPolygonMesh& mesh, MeshSemantic semantic, FaceHandle_t face, int missing) {
    const std::span<const int> values = mesh.m_FaceData.GetValues<int>(semantic);
    const int index = mesh.GetFaceDataIndex(face);
    // Covers both a face without data, whose index is negative, and a mesh without the stream,
    // whose span is empty.
    return index >= 0 && size_t(index) < values.size() ? values[size_t(index)] : missing;
}

int GetFaceMaterialIndex(const CPolygonMesh& mesh, FaceHandle_t face) {
    const int index = GetFaceInt(mesh, MeshSemantic::MaterialIndex, face, -1);
    // Forces the stored number into the table's range or to -1: with 3 materials, 2 stays 2, while
    // 3 and -5 both become -1.
    return index < mesh.GetMaterialCount() ? std::max(index, -1) : -1;
}

const char* GetFaceMaterialName(const CPolygonMesh& mesh, FaceHandle_t face) {
    return mesh.GetMaterialName(GetFaceMaterialIndex(mesh, face));
}

CUtlVector<FaceHandle_t> GetFacesWithMaterial(const CPolygonMesh& mesh, int material) {
    CUtlVector<FaceHandle_t> faces;
    // Compares the corrected index, so that a face whose stored number lies past the table is
    // found under -1.
    for (const FaceHandle_t face : mesh.GetAllFaces())
        if (GetFaceMaterialIndex(mesh, face) == material) faces.push_back(face);
    return faces;
}

// --- Flags ----------------------------------------------------------------------------------------------

static void SetBits(int& value, uint32_t bits, bool set) {
    // Works on unsigned numbers, so that the top bit is a bit like the others. Clearing 4 in 5
    // leaves 1, setting 2 in 5 gives 7.
    value = int(set ? uint32_t(value) | bits : uint32_t(value) & ~bits);
}

void SetFaceFlags(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, uint32_t bits, bool set) {
    if (faces.empty()) return;
    const CPolygonMeshChangeGuard change(mesh, "SetFaceFlags");
    const MeshStreamWriter<int> flags{mesh.m_FaceData, MeshSemantic::Flags};
    // Without flags to write, the faces aren't marked as changed either.
    if (!flags) return;
    for (const FaceHandle_t face : faces)
        if (const int i = mesh.GetFaceDataIndex(face); i >= 0) SetBits(flags.values[size_t(i)], bits, set);
    mesh.MarkFacesChanged(faces, MAPFACE_FLAGS);
}

void SetFlagsOnAllFaces(CPolygonMesh& mesh, uint32_t bits, bool set) {
    const CPolygonMeshChangeGuard change(mesh, "SetFlagsOnAllFaces");
    if (const MeshStreamWriter<int> flags{mesh.m_FaceData, MeshSemantic::Flags})
        for (int& value : flags.values) SetBits(value, bits, set);
}

uint32_t GetFaceFlags(const CPolygonMesh& mesh, FaceHandle_t face) {
    return uint32_t(GetFaceInt(mesh, MeshSemantic::Flags, face, 0));
}

CUtlVector<FaceHandle_t> GetFacesWithFlags(const CPolygonMesh& mesh, uint32_t bits) {
    CUtlVector<FaceHandle_t> faces;
    // Goes through the values and asks for the owner of those that match, which saves a lookup for
    // each face. Without the stream the span is empty, and so is the result.
    const std::span<const int> flags = mesh.m_FaceData.GetValues<int>(MeshSemantic::Flags);
    for (int i = 0; i < int(flags.size()); ++i)
        if (uint32_t(flags[size_t(i)]) & bits) faces.push_back(mesh.m_FaceData.GetOwner<FaceHandle_t>(i));
    return faces;
}

uint32_t GetEdgeFlags(const CPolygonMesh& mesh, HalfEdgeHandle_t edge) {
    const std::span<const int> flags = mesh.m_EdgeData.GetValues<int>(MeshSemantic::Flags);
    const int index = mesh.GetSharedEdgeDataIndex(edge);
    return index >= 0 && size_t(index) < flags.size() ? uint32_t(flags[size_t(index)]) : 0;
}

uint32_t GetEdgeSmoothingMode(const CPolygonMesh& mesh, HalfEdgeHandle_t edge) {
    const uint32_t flags = GetEdgeFlags(mesh, edge);
    // Hard wins where both bits are set.
    return flags & MESH_EDGE_HARD ? MESH_EDGE_HARD : flags & MESH_EDGE_SOFT;
}

void AssignSmoothingModeToEdges(CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges, uint32_t mode) {
    const CPolygonMeshChangeGuard change(mesh, "AssignSmoothingModeToEdges");
    // Anything above MESH_EDGE_SOFT, such as both bits together, means no mode of its own. This
    // relies on MESH_EDGE_HARD being the smaller of the two.
    if (mode > MESH_EDGE_SOFT) mode = 0;
    if (const MeshStreamWriter<int> flags{mesh.m_EdgeData, MeshSemantic::Flags})
        for (const HalfEdgeHandle_t edge : edges)
            if (const int i = mesh.GetSharedEdgeDataIndex(edge); i >= 0) {
                // Both bits go first, so that the new mode replaces the old one. With mode 0 the
                // edge is left with neither, and its other flags stay.
                SetBits(flags.values[size_t(i)], MESH_EDGE_HARD | MESH_EDGE_SOFT, false);
                SetBits(flags.values[size_t(i)], mode, true);
            }
    // Smoothing changes the normals around the ends of an edge, so the faces at its vertices are
    // marked and not just the two beside it.
    mesh.MarkFacesOfVerticesChanged(FindVerticesOfEdges(mesh, edges), MESH_FACE_SMOOTHING);
}

// --- Visibility -----------------------------------------------------------------------------------------

bool IsFaceVisible(const CPolygonMesh& mesh, FaceHandle_t face, uint32_t hideBits) {
    // Validity has to be tested first: a missing face reads as flags 0, which by themselves would
    // let it pass as not hidden.
    return mesh.IsValid(face) && !(GetFaceFlags(mesh, face) & hideBits) &&
           IsMaterialVisible(mesh, GetFaceMaterialIndex(mesh, face));
}

bool IsEdgeVisible(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, uint32_t hideBits) {
    // At an open edge one of the two is no face. It counts as not visible, and the other decides
    // alone.
    const auto [a, b] = mesh.GetFacesOfEdge(edge);
    return IsFaceVisible(mesh, a, hideBits) || IsFaceVisible(mesh, b, hideBits);
}

bool IsVertexVisible(const CPolygonMesh& mesh, VertexHandle_t vertex, uint32_t hideBits) {
    // One visible face is enough. A vertex without faces isn't visible.
    for (const HalfEdgeHandle_t h : mesh.Ring(vertex))
        if (IsFaceVisible(mesh, mesh.GetHalfEdgeFace(h), hideBits)) return true;
    return false;
}
