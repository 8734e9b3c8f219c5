/*
 * Replaces the face selection with the faces whose coordinates in the named face vertex stream
 * overlap those of another face; FindTexcoordOverlaps works on pairs of indices into one list of
 * handles.
 */
#include "meshprocessing/texcoordoverlaps.h"
#include "modeldoc/meshoperations/selecting.h"

MODEL_NODE(
    Select_Faces_With_Overlapping_UVs, CModelDocMeshModifier_MeshOpSelectFacesWithOverlappingUVs,
    CModelDocMeshSelectionOp, .name = "Select Faces With Overlapping UVs", .icon = "parametric_meshop_uv_overlap",
    .description = "Selects faces whose UVs overlap. Note that neighboring faces are not considered overlapping, "
                   "and there is a minor tolerance to this check.")

void CModelDocMeshModifier_MeshOpSelectFacesWithOverlappingUVs::ApplyOperation(MeshOpRun_t& run) {
    const CPolygonMeshData& mesh = run.mesh;
    const int stream = mesh.m_FaceVertices.m_Streams.FindStreamByName(m_strFaceVertexStreamName);
    if (stream < 0) return run.errors.ReportWarning(this, "Could not find specified face vertex stream.");
    const CUtlVector<FaceHandle_t> faces = mesh.m_Faces.GetAllHandles();
    // Comes after the stream check, so that an unknown name leaves the faces from above selected.
    // Vertices and edges stay as they are.
    m_Selection.m_Faces.clear();
    // One mark for each index, so that a face in several overlapping pairs is selected once. The
    // first callback is false only when both faces are marked already.
    std::vector<bool> overlaps(faces.size());
    FindTexcoordOverlaps(
        mesh,
        faces,
        stream,
        [&](int a, int b) { return !overlaps[a] || !overlaps[b]; },
        [&](int a, int b) { return overlaps[a] = overlaps[b] = true; });
    for (int face = 0; face < faces.Count(); ++face)
        if (overlaps[face]) m_Selection.m_Faces.push_back(faces[face]);
}
