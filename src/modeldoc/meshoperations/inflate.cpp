/*
 * Pushes the selected faces out along their normals and can close the gap with side walls and a
 * back. The selected faces are cut out of the mesh into a piece, which is moved, turned inside out
 * if needed and appended again. Walls are prepared before the move, while the old positions are
 * still there, and built after it, so that they affect neither the normals used for moving nor the
 * turning.
 */
#include "meshprocessing/appendmesh.h"
#include "meshprocessing/cornernormals.h"
#include "meshprocessing/selection.h"
#include "meshprocessing/tangents.h"
#include "meshprocessing/weldvertices.h"
#include "modeldoc/meshoperations/shaping.h"

#include <array>

MODEL_NODE(Inflate, CModelDocMeshModifier_MeshOpInflate, CModelDocBaseParametricMeshOp,
           .icon = "parametric_meshop_inflate",
           .description = "Push mesh faces outward along their local normal. Optionally build shell geometry.")

namespace {

// An open edge of the piece, and copies of its ends that stay behind.
struct Side {
    FaceHandle_t face;
    std::array<VertexHandle_t, 4> corners;
    std::array<VertexHandle_t, 4> likeCorners; // of the face: where the data comes from
};

// Call it before the piece moves: the new vertices copy the data of the edge's ends as they are
// now. Each open edge gets its own two copies, which BuildSides later welds.
std::vector<Side> PrepareSides(CPolygonMeshData& piece, bool flip, CUtlVector<VertexHandle_t>& copies) {
    std::vector<Side> sides;
    for (const EdgeHandle_t edge : piece.m_Edges.GetAllHandles()) {
        if (!piece.IsOpenEdge(edge)) continue;
        const VertexHandle_t a = piece.GetEdgeVertexA(edge), b = piece.GetEdgeVertexB(edge);
        const FaceHandle_t face = piece.GetFacesOfEdge(edge)[0];
        const VertexHandle_t a2 = piece.AddVertex(), b2 = piece.AddVertex();
        piece.m_Vertices.CopyElementData(a2, a);
        piece.m_Vertices.CopyElementData(b2, b);
        copies.push_back(a2);
        copies.push_back(b2);
        // Finds out whether the face goes from a to b or from b to a along this edge.
        const HalfEdgeHandle_t corner = piece.GetNextHalfEdge(piece.FindFaceVertex(face, a));
        const bool runsForward = piece.GetHalfEdgeVertex(corner) == b;
        // A wall has to run along the shared edge against its face. A face going a to b gets a
        // wall going b to a, and flip swaps this because the face will be turned by the time the
        // wall is built.
        if (runsForward != flip)
            sides.push_back({face, {a2, b2, b, a}, {a, b, b, a}});
        else
            sides.push_back({face, {a, b, b2, a2}, {a, b, b, a}});
    }
    return sides;
}

void BuildSides(CPolygonMeshData& piece, const std::vector<Side>& sides, const CUtlVector<VertexHandle_t>& copies) {
    for (const Side& side : sides) {
        CUtlVector<HalfEdgeHandle_t> corners;
        const FaceHandle_t face = piece.AddFace(side.corners, piece.GetFaceMaterial(side.face), &corners);
        for (int i = 0; i < corners.Count(); ++i)
            piece.m_FaceVertices.CopyElementData(corners[i], piece.FindFaceVertex(side.face, side.likeCorners[i]));
        // The copied corner data brings the normals of the old face along, so they are replaced by
        // the wall's own.
        SetFlatFaceNormals(piece, {&face, 1});
    }
    WeldVertices(piece, copies, 0.001f); // neighbouring edges have their own
}

// The direction is the normalized sum of the corner normals, so each vertex moves by amount in
// total. At a cube corner with normals along X, Y and Z, an amount of 2 moves about 1.15 on each
// axis.
void MoveAlongNormals(CPolygonMeshData& piece, std::span<const VertexHandle_t> vertices, int positions, int normals,
                      float amount) {
    for (const VertexHandle_t vertex : vertices) {
        Vector normal;
        for (const HalfEdgeHandle_t corner : piece.GetOutgoingHalfEdges(vertex))
            normal += piece.m_FaceVertices.GetValue<Vector>(normals, corner);
        VectorNormalize(normal);
        const Vector position = piece.m_Vertices.GetValue<Vector>(positions, vertex);
        piece.m_Vertices.SetValue(positions, vertex, position + normal * amount);
    }
}

void TurnInsideOut(CPolygonMeshData& piece, int normals) {
    // Winding and normals have to change together, or they would point to opposite sides.
    piece.FlipAllFaces();
    for (Vector& normal : piece.m_FaceVertices.m_Streams.GetStream(normals).GetValues<Vector>()) normal = -normal;
}

} // namespace

void CModelDocMeshModifier_MeshOpInflate::ApplyOperation(MeshOpRun_t& run) {
    CPolygonMeshData& mesh = run.mesh;
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const int normals = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Normal3D);
    if (positions < 0 || normals < 0) return;
    if (m_Selection.m_Faces.empty())
        return run.errors.ReportWarning(this, "Incoming selection was empty; no faces were inflated.");

    CPolygonMeshData piece = mesh;
    // The selection is inverted against the untouched mesh, whose handles the copy shares. So this
    // has to come before the faces leave mesh.
    piece.RemoveFaces(InvertFaceSelection(mesh, m_Selection.m_Faces), false);
    mesh.RemoveFaces(m_Selection.m_Faces, false);
    // An amount of 2 leaves the faces as they are and -2 turns them, since the moved faces then
    // lie on the inner side. m_bInvertNormals swaps both.
    const bool flip = m_bInvertNormals != (m_flInflateAmount <= 0);

    CPolygonMeshData backfaces;
    if (m_bBuildBackfaces) {
        backfaces = piece;
        // Just one of the two layers gets turned, so that they face away from each other. The back
        // stays at the old position.
        if (!flip) TurnInsideOut(backfaces, normals);
    }
    // Taken before PrepareSides adds its copies, which must not move.
    const CUtlVector<VertexHandle_t> moving = piece.m_Vertices.GetAllHandles();
    CUtlVector<VertexHandle_t> copies;
    std::vector<Side> sides;
    if (m_bBuildSides && m_flInflateAmount != 0) sides = PrepareSides(piece, flip, copies);
    MoveAlongNormals(piece, moving, positions, normals, m_flInflateAmount);
    if (flip) TurnInsideOut(piece, normals);
    BuildSides(piece, sides, copies);

    AppendPolygonMeshData(mesh, piece);
    AppendPolygonMeshData(mesh, backfaces);
    // Needs the pieces to be back in the mesh, so that new faces get tangents too.
    ComputeTangents(mesh);
    SelectAll(mesh);
}
