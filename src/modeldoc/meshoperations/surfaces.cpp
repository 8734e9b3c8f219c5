/*
 * These operations write surface data and leave the shape of the mesh alone: a material for faces,
 * a colour for face corners, and a vector for each corner that holds the centre and relative size
 * of its connected piece. Colours and pivot data go into named streams of the face-vertex table,
 * which are added when the name isn't there yet. What happens with an existing stream differs:
 * colours are changed in it if its type fits, while pivot data is left as it came.
 */
#include "modeldoc/meshoperations/surfaces.h"

#include "meshprocessing/adjacency.h"

#include <algorithm>
#include <bit>
#include <cfloat>

MODEL_NODE(Assign_Material_to_Faces, CModelDocMeshModifier_MeshOpAssignMaterial, CModelDocBaseParametricMeshOp,
           .name = "Assign Material to Faces", .icon = "parametric_meshop_apply_material",
           .description = "Assign a material to faces.")
MODEL_NODE(Assign_Face_Color, CModelDocMeshModifier_MeshOpAssignFaceColor, CModelDocBaseParametricMeshOp,
           .name = "Assign Face Color", .icon = "parametric_meshop_apply_face_color",
           .description = "Assign color values to face vertices.", .traits = MODELDOC_TRAIT_4)
MODEL_NODE(Assign_Vertex_Pivot_Data, CModelDocMeshModifier_MeshOpAssignVertexPivotData, CModelDocBaseParametricMeshOp,
           .name = "Assign Vertex Pivot Data", .icon = "parametric_meshop_bake_data",
           .description = "Assign a secondary vertex data channel with each vertex element origin assigned per vertex.")
MODEL_NODE(QZRT_Sticker_Position, CModelDocMeshModifier_MeshOpQZRTStickerPosition, CModelDocBaseParametricMeshOp,
           .name = "QZRT Sticker Position", .icon = "parametric_meshop_unknown", .description = "QZRT Sticker Position")

void CModelDocMeshModifier_MeshOpAssignMaterial::ApplyOperation(MeshOpRun_t& run) {
    // A material that the mesh already has under this name is used again, so that repeated runs
    // don't add doubles.
    const CUtlVector<int> found = run.mesh.FindMaterialsByName(m_MaterialName);
    const int material = found.empty() ? run.mesh.AddMaterial() : found[0];
    if (found.empty()) run.mesh.SetMaterialName(material, m_MaterialName);
    const CUtlVector<FaceHandle_t> faces = m_bAssignToAllFaces ? run.mesh.m_Faces.GetAllHandles() : m_Selection.m_Faces;
    // Only a warning: the run goes on, and a material added above stays in the mesh.
    if (faces.empty()) run.errors.ReportWarning(this, "Incoming face selection was empty; no materials assigned.");
    run.mesh.SetFacesMaterial(faces, material);
}

void CModelDocMeshModifier_MeshOpAssignFaceColor::ApplyOperation(MeshOpRun_t& run) {
    const bool isAssigned[] = {m_bAssignR, m_bAssignG, m_bAssignB, m_bAssignA};
    // With no channel ticked there is nothing to write, so no stream is added either.
    if (std::ranges::none_of(isAssigned, std::identity())) return;
    auto& table = run.mesh.m_FaceVertices;
    const CUtlVector<HalfEdgeHandle_t> corners =
        m_bAssignToAll ? table.GetAllHandles() : CollectFaceVertices(run.mesh, m_Selection.m_Faces);
    if (corners.empty())
        return run.errors.ReportWarning(this,
                                        "Incoming face vertex selection was empty; no face vertex color assigned.");

    // Replaces the ticked channels and keeps the others: with only R ticked and 200 as its value,
    // (10, 20, 30, 255) becomes (200, 20, 30, 255).
    const auto assign = [&](Color color) {
        for (int i = 0; i < 4; ++i)
            if (isAssigned[i]) color[i] = m_Color[i];
        return color;
    };
    const int stream = table.m_Streams.FindStreamByName(m_strFaceVertexStreamName);
    if (stream < 0) { // new colours are the same everywhere
        const Color color = assign({});
        // The colour is the default of the stream and reaches corners outside the selection as
        // well. Channels that aren't ticked keep the values of an empty Color.
        table.m_Streams.AddStream(m_strFaceVertexStreamName, MeshStreamType::ColorInt, 0, &color);
    } else if (table.m_Streams.GetStream(stream).GetBaseDataType() == MeshValueType::Int) {
        // Each corner is read, changed and written back, since the channels that stay can differ
        // from corner to corner.
        for (const HalfEdgeHandle_t corner : corners)
            table.SetValue(stream, corner, assign(table.GetValue<Color>(stream, corner)));
    }
}

void CModelDocMeshModifier_MeshOpAssignVertexPivotData::ApplyOperation(MeshOpRun_t& run) {
    CPolygonMeshData& mesh = run.mesh;
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    if (positions < 0 || mesh.m_Faces.Count() == 0) return;
    CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
    if (const int existing = streams.FindStreamByName(m_strOutputFaceVertexStreamName); existing >= 0) {
        if (streams.GetStream(existing).GetBaseDataType() != MeshValueType::Vector4D)
            run.errors.ReportWarning(this,
                                     "Output stream %s already exists in an unsupported format.",
                                     m_strOutputFaceVertexStreamName.Get());
        return; // the mesh came with its own
    }
    const int stream = streams.AddStream(m_strOutputFaceVertexStreamName, MeshStreamType::GenericVector4D);

    struct Piece {
        CUtlVector<HalfEdgeHandle_t> corners;
        Vector center;
        float volume;
    };
    std::vector<Piece> pieces;
    float smallest = FLT_MAX, largest = FLT_MIN;
    // The first pass measures each group of connected faces. The shares can't be worked out yet,
    // as they need the smallest and the largest volume of all.
    for (const CUtlVector<FaceHandle_t>& faces : FindAllFaceIslands(mesh)) {
        Piece& piece = pieces.emplace_back(Piece{CollectFaceVertices(mesh, faces), {}, 0});
        // Reversed bounds, so that the first point replaces both.
        Vector mins(FLT_MAX, FLT_MAX, FLT_MAX), maxs = -mins;
        for (const HalfEdgeHandle_t corner : piece.corners) {
            const Vector p = mesh.m_Vertices.GetValue<Vector>(positions, mesh.GetHalfEdgeVertex(corner));
            // The mean is taken over corners, not vertices: a vertex used by four faces of the
            // piece counts four times and draws the centre towards it.
            piece.center += p / float(piece.corners.size());
            mins = VectorMin(mins, p), maxs = VectorMax(maxs, p);
        }
        const Vector size = maxs - mins;
        // The volume of the box around the piece along the mesh's axes, not of the piece itself. A
        // flat piece that lies in an axis plane has 0.
        piece.volume = size.x * size.y * size.z;
        smallest = std::min(smallest, piece.volume), largest = std::max(largest, piece.volume);
    }
    for (const Piece& piece : pieces) {
        // Volumes of 1, 3 and 5 give the shares 0, 0.5 and 1. Equal limits would divide by zero,
        // so the share is then 1.
        const float share =
            smallest == largest ? 1.0f : std::clamp((piece.volume - smallest) / (largest - smallest), 0.0f, 1.0f);
        const Vector4D value{piece.center.x, piece.center.y, piece.center.z, share};
        // All corners of a piece get the same value, with the centre in x, y and z and the share
        // in w.
        for (const HalfEdgeHandle_t corner : piece.corners) mesh.m_FaceVertices.SetValue(stream, corner, value);
    }
}
