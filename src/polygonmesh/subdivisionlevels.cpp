// Changes of subdivided faces that leave the mesh's own surface of edges and faces alone.

#include "patchvalues.h"
#include "polygonmesh/queries.h"

// --- Levels ---

// Gives the patches the values of the corners, in all streams that patches refine.
static void SpreadCornerValues(CPolygonMesh& mesh, FaceHandle_t face) {
    const CPolygonMeshStreamLayout& layout = mesh.m_FaceVertexData.GetLayout();
    for (PolygonMeshStreamId_t id : layout.GetUsedStreamIds()) {
        const PolygonMeshStreamId_t patches = layout[id].subdivisionStream;
        // The values are copied over as they are, so a corner stream and its patch stream must
        // hold the same kind.
        if (layout[id].linkKind != 0 || patches.kind != id.kind) continue;
        SubdivisionStreamWriter writer(mesh, patches);
        if (!writer.isOpen) continue;
        VisitMeshValueKind(id.kind, [&]<class T>() {
            const std::span<const T> values = std::as_const(mesh.m_FaceVertexData).GetValues<T>(id);
            for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
                // The callback lets the spreading read whichever corners it asks for, not just the
                // one whose patch is being filled.
                const auto grid = SpreadOverPatch<T>(
                    mesh, corner, [&](HalfEdgeHandle_t h) { return values[mesh.GetFaceVertexDataIndex(h)]; });
                const int index = mesh.GetFaceVertexDataIndex(corner);
                std::ranges::copy(grid, writer.data.GetOrCreatePatch<T>(patches, index).begin());
            }
        });
    }
}

// When even one corner was at level 0, all patches of the face are filled anew from the corner
// values. So going from 0 to 3 fills them, while going from 2 to 3 only passes on the level.
void SetFaceSubdivisionLevel(CPolygonMesh& mesh, FaceHandle_t face, int level) {
    bool wasFlat = false;
    for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
        // The old level has to be read before the next line replaces it.
        wasFlat |= GetSubdivisionLevel(mesh, corner) == 0;
        mesh.m_FaceVertexData.SetSubdivisionLevel(mesh.GetFaceVertexDataIndex(corner), level);
    }
    // This waits until all corners have the new level, because it fills the patches of the whole
    // face.
    if (wasFlat && mesh.GetFaceSubdivisionLevel(face) > 0) SpreadCornerValues(mesh, face);
}

// Hands the level of a face down to its corners. If one of them was still at 0, the patches of
// that face get filled from the corner values.
void ApplyFaceSubdivisionLevels(CPolygonMesh& mesh) {
    for (FaceHandle_t face : mesh.GetAllFaces())
        SetFaceSubdivisionLevel(mesh, face, mesh.GetFaceSubdivisionLevel(face));
}

// --- Vertices on the surface ---

DisplacedSurface::DisplacedSurface(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces)
    : m_Faces(faces.begin(), faces.end()) {
    for (HalfEdgeHandle_t corner : FindHalfEdgesOfFaces(mesh, faces)) {
        const SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner);
        if (points.IsEmpty()) continue;
        // The start is noted before the points are appended: two patches of 25 points start at 0
        // and 25.
        m_Patches.push_back({corner, m_Points.Count(), points.Count()});
        m_Points.insert(m_Points.end(), points.begin(), points.end());
    }
}

// The points are absolute positions and the patches are found by the handles noted earlier, so the
// surface returns to where it was even when the vertices beneath it have moved.
void DisplacedSurface::PutBack(CPolygonMesh& mesh) const {
    for (const auto& [corner, first, count] : m_Patches)
        SetDisplacedPatchPositions(mesh, corner, {m_Points.data() + first, size_t(count)});
    mesh.RecaptureSubdivision(m_Faces);
}

void AdaptFacesToDisplacement(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces) {
    CPolygonMeshChangeGuard change(mesh, "AdaptFacesToDisplacement");
    change.Scope().SetUserMode(1);
    const CUtlVector<VertexHandle_t> vertices = FindVerticesOfFaces(mesh, faces);
    // A moved vertex changes the patches of all faces around it, not just the given ones. Their
    // surface is saved too, and before anything moves.
    const DisplacedSurface surface(mesh, FindFacesOfVertices(mesh, vertices));
    if (surface.IsEmpty()) return;

    CUtlVector<Vector> targets;
    // All targets are worked out before the first write, so none is measured from a mesh that is
    // half moved. A vertex without a displaced position stays where it is.
    for (VertexHandle_t vertex : vertices)
        targets.push_back(GetDisplacedVertexPosition(mesh, vertex).value_or(mesh.GetPosition(vertex)));
    {
        MeshStreamWriter<Vector> positions(mesh.m_VertexData, MeshSemantic::Position);
        if (!positions) return;
        for (int i = 0; i < vertices.Count(); ++i) positions.values[mesh.GetVertexDataIndex(vertices[i])] = targets[i];
    }
    mesh.MarkFacesOfVerticesChanged(vertices, MESH_FACE_MOVED);
    surface.PutBack(mesh);
}

// --- Flipped faces ---

void TransposeSubdivisionData(CPolygonMesh& mesh, const CUtlVector<CUtlVector<Vector>>& displaced) {
    const CPolygonMeshFaceVertexStreamTable& data = mesh.m_FaceVertexData;
    for (PolygonMeshStreamId_t id : data.GetSubdivisionLayout().GetUsedStreamIds()) {
        // Displacements aren't swapped here; the second loop derives them again from the saved
        // positions.
        if (id == GetDisplacementStream(mesh)) continue;
        SubdivisionStreamWriter writer(mesh, id);
        if (!writer.isOpen) continue;
        VisitMeshValueKind(id.kind, [&]<class T>() {
            for (int corner = 0; corner < data.GetElementCount(); ++corner) {
                const std::span<T> patch = writer.data.GetPatch<T>(id, corner);
                const int width = SubdivisionSegments(data.GetSubdivisionLevel(corner)) + 1;
                // Stopping at the diagonal swaps each pair once, as a second swap would undo the
                // first. With width 3, entry 3 trades places with entry 1.
                for (int i = 0; i < width && !patch.empty(); ++i)
                    for (int j = 0; j < i; ++j) std::swap(patch[i * width + j], patch[j * width + i]);
            }
        });
    }
    for (int corner = 0; corner < std::min(data.GetElementCount(), displaced.Count()); ++corner) {
        const CUtlVector<Vector>& old = displaced[corner];
        const int width = SubdivisionSegments(data.GetSubdivisionLevel(corner)) + 1;
        // Passes over corners without saved points, and those whose number of points doesn't fit
        // the present level.
        if (old.Count() != width * width) continue;
        CUtlVector<Vector> transposed;
        // With width 3, point 5 in row 1 and column 2 takes old entry 2 * 3 + 1 = 7, from row 2
        // and column 1.
        for (int point = 0; point < old.Count(); ++point)
            transposed.push_back(old[point % width * width + point / width]);
        SetDisplacedPatchPositions(mesh, data.GetOwner<HalfEdgeHandle_t>(corner), transposed);
    }
}
