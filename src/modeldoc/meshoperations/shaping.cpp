/*
 * Operations that delete, cut, replace or weld parts of a mesh, or work out its normals again.
 * They edit run.mesh in place and read their input from m_Selection, except for the two slices,
 * which cut the whole mesh by planes built from the operation's position and angle. Handles in the
 * selection must not outlive the parts they name, so an operation that removes parts either takes
 * them out of the selection or selects the whole result at its end. Where normals change, tangents
 * are computed afterwards, as they depend on them.
 */
#include "modeldoc/meshoperations/shaping.h"

#include "mathlib/plane.h"
#include "meshprocessing/adjacency.h"
#include "meshprocessing/cornernormals.h"
#include "meshprocessing/meshhulls.h"
#include "meshprocessing/skinning.h"
#include "meshprocessing/slicemesh.h"
#include "meshprocessing/tangents.h"
#include "meshprocessing/texcoordprojection.h"
#include "meshprocessing/vertexstreams.h"
#include "meshprocessing/weldvertices.h"

#include <algorithm>
#include <array>

ENUM_ROWS(MeshModifierSliceOptionType_t, MESHOP_SLICE_TYPES, .anyCase = true)

MODEL_NODE(Delete_Selection, CModelDocMeshModifier_MeshOpDelete, CModelDocBaseParametricMeshOp,
           .name = "Delete Selection", .icon = "parametric_meshop_delete_selection",
           .description = "Delete selected mesh components.")
MODEL_NODE(Slice, CModelDocMeshModifier_MeshOpSlice, CModelDocBaseParametricMeshOp, .icon = "parametric_meshop_slice",
           .description = "Slice the mesh along a plane and optionally remove one side.")
MODEL_NODE(SliceBox, CModelDocMeshModifier_MeshOpSliceBox, CModelDocBaseParametricMeshOp,
           .icon = "parametric_meshop_slicebox",
           .description = "Slice a cuboid out of the target mesh by cutting away geometry outside of the box.")
MODEL_NODE(Convex_Hull, CModelDocMeshModifier_MeshOpConvexHull, CModelDocBaseParametricMeshOp, .name = "Convex Hull",
           .icon = "parametric_meshop_convex_hull",
           .description = "Replace the target mesh with a convex hull of itself.")
MODEL_NODE(Vertex_Weld, CModelDocMeshModifier_MeshOpVertexWeld, CModelDocBaseParametricMeshOp, .name = "Vertex Weld",
           .icon = "parametric_meshop_vertex_weld", .description = "Welds vertices within a threshold.")
MODEL_NODE(Smooth_Vertex_Normals, CModelDocMeshModifier_MeshOpVertexNormalSmooth, CModelDocBaseParametricMeshOp,
           .name = "Smooth Vertex Normals", .icon = "parametric_meshop_smooth_vertex_normals",
           .description = "Recomputes averaged (smooth) per-vertex normals.")
MODEL_NODE(Reset_Face_Normals, CModelDocMeshModifier_MeshOpResetFaceNormals, CModelDocBaseParametricMeshOp,
           .name = "Reset Face Normals", .icon = "parametric_meshop_smooth_vertex_normals",
           .description = "Resets face normals and optionally averages them.")

// --- Taking parts away ----------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpDelete::ApplyOperation(MeshOpRun_t& run) {
    // std::exchange empties the lists that are deleted, so the selection doesn't go on naming
    // removed parts. A kind that is switched off yields an empty list here and stays selected.
    const MeshOpSelection_t doomed = {
        m_bDeleteVertices ? std::exchange(m_Selection.m_Vertices, {}) : CUtlVector<VertexHandle_t>(),
        m_bDeleteEdges ? std::exchange(m_Selection.m_Edges, {}) : CUtlVector<EdgeHandle_t>(),
        m_bDeleteFaces ? std::exchange(m_Selection.m_Faces, {}) : CUtlVector<FaceHandle_t>()};
    if (doomed.m_Vertices.empty() && doomed.m_Edges.empty() && doomed.m_Faces.empty())
        run.errors.ReportWarning(this, "Selection was empty; no mesh components deleted.");
    // The ends have to be collected while the edges still exist. Removing these vertices is what
    // deletes the edges.
    const CUtlVector<VertexHandle_t> ends = CollectVerticesOfEdges(run.mesh, doomed.m_Edges);
    run.mesh.RemoveVertices(doomed.m_Vertices, false);
    // A vertex may be both selected and the end of a selected edge, so handles that the call above
    // has removed can turn up again here.
    run.mesh.RemoveVertices(ends, false);
    run.mesh.RemoveFaces(doomed.m_Faces, false);
}

bool CModelDocMeshModifier_MeshOpDelete::GetDisplayText(CUtlString* text, int) const {
    return *text = DescribeMeshElements("Delete Selected ", m_bDeleteVertices, m_bDeleteEdges, m_bDeleteFaces), true;
}

void CModelDocMeshModifier_MeshOpSlice::ApplyOperation(MeshOpRun_t& run) {
    const Vector normal = AngleVectors(m_angAngle);
    // The plane is given by its normal and its distance from the origin along it: normal (1, 0, 0)
    // and position (5, 0, 0) give distance 5, the plane x = 5.
    SliceMeshByPlane(run.mesh,
                     {normal, DotProduct(normal, m_vecPosition)},
                     m_sliceType == MeshModifierSliceOptionType_t::remove_front);
    // The cut changes which components there are, so the old selection is replaced by the whole
    // result.
    SelectAll(run.mesh);
}

void CModelDocMeshModifier_MeshOpSliceBox::ApplyOperation(MeshOpRun_t& run) {
    Vector axes[3];
    AngleBasisVectors(m_angAngle, &axes[0], &axes[1], &axes[2]);
    for (int i = 0; i < 3; ++i) {
        // The lower limit keeps opposite planes apart when a dimension is zero or negative.
        const float half = std::max(m_vecBoxDimensions[i] / 2, 0.01f);
        // Both directions of an axis are cut, with the outer side removed. For a width of 2 around
        // x = 5, normal (1, 0, 0) gets distance 6 and normal (-1, 0, 0) gets -4, which leaves x
        // from 4 to 6. When a cut returns false, the remaining cuts and the new selection are
        // skipped.
        for (const Vector& normal : {axes[i], -axes[i]})
            if (!SliceMeshByPlane(run.mesh, {normal, DotProduct(normal, m_vecPosition) + half}, true)) return;
    }
    SelectAll(run.mesh);
}

// --- The convex hull ------------------------------------------------------------------------------------

static CPolygonMeshData BuildHullMesh(const CQuickHull& hull, const char* material, const CBoneList& bindPose) {
    CPolygonMeshData mesh;
    mesh.SetMaterialName(mesh.AddMaterial(), material);
    // Bone names are added in the order of the bind pose, so that a bone index in the weights
    // matches its string.
    for (const CBoneList::Bone_t& bone : bindPose) mesh.AddString(bone.name);

    const int positions = mesh.m_Vertices.m_Streams.AddStream("position", MeshStreamType::Position3D);
    // Index 0 with full weight, given as the default of the stream: the hull moves rigidly with
    // the first bone, and the skinning of the source mesh is not carried over.
    constexpr BoneWeight_t firstBone{0, 1};
    mesh.m_Vertices.m_Streams.AddStream("boneIndicesAndWeights", MeshStreamType::BoneIndexAndWeight, 0, &firstBone);

    // Handle i belongs to hull vertex i. The faces below rely on this to turn a half-edge's origin
    // into a mesh vertex.
    const CUtlVector<VertexHandle_t> vertices = mesh.AddVertices(hull.m_Vertices.Count());
    for (int i = 0; i < vertices.Count(); ++i)
        mesh.m_Vertices.SetValue(positions, vertices[i], hull.m_Vertices[i].position);
    for (const QuickHullFace_t& face : hull.m_Faces) {
        CUtlVector<VertexHandle_t> corners;
        for (const int edge : hull.EdgesOf(face)) corners.push_back(vertices[hull.m_HalfEdges[edge].origin]);
        // A fan from the first corner, which is enough because hull faces are convex: five corners
        // give the triangles 0 1 2, 0 2 3 and 0 3 4.
        for (int i = 2; i < corners.Count(); ++i) mesh.AddFace(std::array{corners[0], corners[i - 1], corners[i]}, 0);
    }
    WeldVertices(mesh, vertices, 0.001f);
    mesh.m_FaceVertices.m_Streams.AddStream("texcoord$0", MeshStreamType::Texcoord2D); // as other operations name it
    // Texture coordinates and normals come first because the tangents are derived from both.
    ProjectPlanarTexcoords(mesh, {0, 1, 0}, {0, 0, 1});
    RecomputeMeshNormals(mesh);
    ComputeTangents(mesh);
    return mesh;
}

void CModelDocMeshModifier_MeshOpConvexHull::ApplyOperation(MeshOpRun_t& run) {
    if (run.mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D) < 0) return;
    // The percentage is taken of the whole mesh, even if only a part is selected. 200 vertices at
    // 10 percent allow 20; 30 vertices would allow 3, which is raised to 4. Zero percent gives 0,
    // and the upper bound keeps the conversion within int32_t.
    const double budget = double(run.mesh.m_Vertices.Count()) * m_flVertexCountPercent * 0.01;
    constexpr double kLeast = 4; // that a hull has; a smaller limit would be none
    const HullSimplificationParams_t settings{.m_flMergeAngle = m_flPrecisionDegrees,
                                              .m_nMaxVertices =
                                                  budget > 0 ? int32_t(std::clamp(budget, kLeast, 1e9)) : 0,
                                              .m_nAlgorithm = HullSimplificationAlgorithm_t::IVR,
                                              .m_bIsForPhysics = false};
    const std::optional<CQuickHull> hull =
        BuildHullFromPoints(ReadVertexPositions(run.mesh, m_Selection.GetAllVertices(run.mesh)), settings);
    // Points that yield no hull leave the mesh and the selection as they were.
    if (!hull) return;
    // The new mesh is complete before the old one is overwritten, so the material name read from
    // the old mesh can be used while building. Only material 0 is carried over.
    run.mesh = BuildHullMesh(*hull, run.mesh.GetFullMaterialName(0), run.bindPose);
    SelectAll(run.mesh);
}

// --- Welding --------------------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpVertexWeld::ApplyOperation(MeshOpRun_t& run) {
    if (m_Selection.m_Vertices.empty()) run.errors.ReportWarning(this, "Selection was empty; no vertices welded.");
    // The list is handed over and left empty, since welding can remove vertices that it names.
    WeldVertices(run.mesh, std::exchange(m_Selection.m_Vertices, {}), m_flWeldThreshold);
}

// --- Normals --------------------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpVertexNormalSmooth::ApplyOperation(MeshOpRun_t& run) {
    const CUtlVector<VertexHandle_t> vertices = m_Selection.GetAllVertices(run.mesh);
    if (vertices.empty())
        return run.errors.ReportWarning(this, "Incoming selection was empty; no vertex normals changed.");
    SmoothVertexNormals(run.mesh, vertices);
    ComputeTangents(run.mesh);
}

void CModelDocMeshModifier_MeshOpResetFaceNormals::ApplyOperation(MeshOpRun_t& run) {
    if (m_Selection.m_Faces.empty()) return run.errors.ReportWarning(this, "Incoming face selection was empty.");
    // Flat normals come first: they are written over the faces, and would undo smoothing done
    // earlier.
    SetFlatFaceNormals(run.mesh, m_Selection.m_Faces);
    if (m_bAutoSmooth) SmoothVertexNormals(run.mesh, CollectVerticesOfFaces(run.mesh, m_Selection.m_Faces));
    ComputeTangents(run.mesh);
}
