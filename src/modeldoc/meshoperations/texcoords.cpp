/*
 * Operations that write texture coordinates to the corners of faces: projections, a copy of a
 * stream and an offset. The projections and the copy create the target stream if it is missing,
 * while the offset needs one that exists. The custom projection and the offset keep to selected
 * faces; the others write to the whole mesh. Problems are reported to the run and don't stop it
 * here.
 */
#include "meshprocessing/adjacency.h"
#include "meshprocessing/selection.h"
#include "meshprocessing/texcoordprojection.h"
#include "modeldoc/meshoperations/surfaces.h"

MODEL_NODE(UV_Map_Planar, CModelDocMeshModifier_MeshOpUVMapPlanar, CModelDocBaseParametricMeshOp,
           .name = "UV Map Planar", .icon = "parametric_meshop_uvmap_planar",
           .description = "Apply UV mapping coordinates according to a planar projection.")
MODEL_NODE(UV_Map_Planar_Custom, CModelDocMeshModifier_MeshOpUVMapPlanarCustom, CModelDocBaseParametricMeshOp,
           .name = "UV Map Planar Custom", .icon = "parametric_meshop_uvmap_planar",
           .description = "Apply UV mapping coordinates according to a custom planar projection.")
MODEL_NODE(UV_Map_Cylinder, CModelDocMeshModifier_MeshOpUVMapCylinder, CModelDocBaseParametricMeshOp,
           .name = "UV Map Cylinder", .icon = "parametric_meshop_uvmap_cylinder",
           .description = "Apply UV mapping coordinates according to a cylindrical projection.")
MODEL_NODE(UV_Map_Duplicate, CModelDocMeshModifier_MeshOpUVMapDuplicate, CModelDocBaseParametricMeshOp,
           .name = "UV Map Duplicate", .icon = "parametric_meshop_uv_duplicate",
           .description = "Duplicate a UV Map texcoord channel")
MODEL_NODE(Offset_Face_UVs, CModelDocMeshModifier_MeshOpOffsetFaceUVs, CModelDocBaseParametricMeshOp,
           .name = "Offset Face UVs", .icon = "parametric_meshop_uv_offset",
           .description = "Offset selected face UV coordinates.")

static int FindOrAddTexcoords(CPolygonMeshData& mesh, const CUtlString& name) {
    CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
    // A stream of that name is taken whatever its type; a new one has two floats per corner.
    const int found = streams.FindStreamByName(name);
    return found >= 0 ? found : streams.AddStream(name, MeshStreamType::Texcoord2D);
}

void CModelDocMeshModifier_MeshOpUVMapPlanar::ApplyOperation(MeshOpRun_t& run) {
    const int stream = FindOrAddTexcoords(run.mesh, m_strFaceVertexStreamName);
    // The selection isn't handed over, so faces outside it get coordinates as well.
    if (!ProjectPlanarTexcoords(run.mesh, AngleVectors(m_angAngle), {0, 0, 1}, stream))
        run.errors.ReportError(this, "Failed to apply UVMap Planar");
}

void CModelDocMeshModifier_MeshOpUVMapCylinder::ApplyOperation(MeshOpRun_t& run) {
    const int stream = FindOrAddTexcoords(run.mesh, m_strFaceVertexStreamName);
    if (!ProjectCylindricalTexcoords(run.mesh, m_vecPosition, m_angAngle, m_vecScale, stream))
        run.errors.ReportError(this, "Failed to apply UVMap Cylinder");
}

void CModelDocMeshModifier_MeshOpUVMapPlanarCustom::ApplyOperation(MeshOpRun_t& run) {
    CPolygonMeshData& mesh = run.mesh;
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    // Leaves before the stream is added, so a mesh without positions stays as it was.
    if (positions < 0) return;
    const int stream = FindOrAddTexcoords(mesh, m_strFaceVertexStreamName);
    // The inverse takes points of the mesh into the space of the box, where its middle is the
    // origin and its sides lie along the axes.
    const CTransform toBox = InvertCTransform(GetPlace());
    // Maps -size / 2 to 0 and size / 2 to 1: with size 2, a value of 0 gives (0 + 1) / 2 = 0.5.
    // Values outside the box go below 0 or above 1. A size of 0 can't be divided by, and gives 0
    // for negative values and 1 from zero on.
    const auto getFraction = [](float value, float size) {
        return size == 0 ? float(value >= 0) : (value + size / 2) / size;
    };
    // Goes by corners and not by vertices: a vertex shared with an unselected face has a corner of
    // its own there, which keeps its value.
    for (const HalfEdgeHandle_t corner : CollectFaceVertices(mesh, m_Selection.m_Faces)) {
        const VertexHandle_t vertex = mesh.GetHalfEdgeVertex(corner);
        const Vector p = toBox.TransformPoint(mesh.m_Vertices.GetValue<Vector>(positions, vertex));
        // Depth along x plays no part. The height is turned over, so the top of the box has 0 and
        // its bottom 1.
        const Vector2D coordinate{getFraction(p.y, m_vecBoxDimensions.y), 1 - getFraction(p.z, m_vecBoxDimensions.z)};
        mesh.m_FaceVertices.SetValue(stream, corner, coordinate);
    }
    // Without this setting an existing stream keeps its old values on the other faces.
    if (m_bZeroUnselected)
        for (const HalfEdgeHandle_t corner : CollectFaceVertices(mesh, InvertFaceSelection(mesh, m_Selection.m_Faces)))
            mesh.m_FaceVertices.SetValue(stream, corner, Vector2D());
}

static constexpr const char* kNoStream = "Could not find specified face vertex stream.";

void CModelDocMeshModifier_MeshOpUVMapDuplicate::ApplyOperation(MeshOpRun_t& run) {
    CMeshStreamSet& streams = run.mesh.m_FaceVertices.m_Streams;
    const int from = streams.FindStreamByName(m_strFaceVertexStreamNameFrom);
    if (from < 0) return run.errors.ReportWarning(this, kNoStream);
    const int to = FindOrAddTexcoords(run.mesh, m_strFaceVertexStreamNameTo);
    // Both are fetched after the target may have been added, by number. The constant view is for
    // reading, the other for writing.
    const auto values = std::as_const(streams).GetStream(from).GetValues<Vector2D>();
    const auto copies = streams.GetStream(to).GetValues<Vector2D>();
    // Streams of different length leave the target as it is, without a message.
    if (values.size() == copies.size()) std::copy(values.begin(), values.end(), copies.begin());
}

void CModelDocMeshModifier_MeshOpOffsetFaceUVs::ApplyOperation(MeshOpRun_t& run) {
    // Comes before the checks, so an offset of zero doesn't warn about a missing stream or an
    // empty selection.
    if (m_vecOffset == Vector2D()) return;
    const int stream = run.mesh.m_FaceVertices.m_Streams.FindStreamByName(m_strFaceVertexStreamName);
    if (stream < 0) return run.errors.ReportWarning(this, kNoStream);
    if (m_Selection.m_Faces.empty()) return run.errors.ReportWarning(this, "Incoming face vertex selection was empty.");
    auto& corners = run.mesh.m_FaceVertices;
    // Added to what is there: (1, 1) with an offset of (0.5, 2) becomes (1.5, 3).
    for (const HalfEdgeHandle_t corner : CollectFaceVertices(run.mesh, m_Selection.m_Faces))
        corners.SetValue(stream, corner, corners.GetValue<Vector2D>(stream, corner) + m_vecOffset);
}
