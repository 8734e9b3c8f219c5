/*
 * Three operations change a mesh selection by where its parts lie: vertices and edges in a box,
 * the nearest face that a ray meets, and faces turned towards a direction. An ApplyOperation here
 * looks up the position stream, returns early without one, gathers the handles that pass its test
 * and hands them to ChangeSelection together with the operation's mode. The mesh is only read; the
 * outcome is held in m_Selection. A false answer from ChangeSelection is what leads to a warning.
 */
#include "mathlib/geometry.h"
#include "mathlib/plane.h"
#include "mathlib/ray.h"
#include "meshprocessing/facetriangles.h"
#include "modeldoc/meshoperations/selecting.h"
#include "modeldoc/meshoperations/selectionmode.h"

#include <algorithm>

MODEL_NODE(Select_in_Box, CModelDocMeshModifier_MeshOpSelectInBox, CModelDocMeshSelectionOp, .name = "Select in Box",
           .icon = "parametric_meshop_select_in_box",
           .description =
               "Select mesh vertices and/or edges in a box. (Note: to select faces, convert a vertex or edge "
               "selection to faces.)")
MODEL_NODE(Select_Face_by_Trace, CModelDocMeshModifier_MeshOpSelectFaceByTrace, CModelDocMeshSelectionOp,
           .name = "Select Face by Trace", .icon = "parametric_meshop_select_face_by_trace",
           .description = "Select single face by pointing at it.")
MODEL_NODE(Select_Faces_by_Angle, CModelDocMeshModifier_MeshOpSelectFacesByAngle, CModelDocMeshSelectionOp,
           .name = "Select Faces by Angle", .icon = "parametric_meshop_select_by_angle",
           .description = "Select mesh faces by per-face angle. N-gon face angles are determined by average.")

static int FindPositions(const CPolygonMeshData& mesh) {
    // A negative index means that the mesh has no position stream, so callers test for that before
    // they read a vertex.
    return mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
}

// Corners keep the order in which the mesh lists them around the face; ComputePolygonPlane needs
// that order to tell which way the face looks.
static CUtlVector<Vector> GetCorners(const CPolygonMeshData& mesh, int positions, FaceHandle_t face) {
    CUtlVector<Vector> corners;
    for (const VertexHandle_t vertex : mesh.GetVerticesOfFace(face))
        corners.push_back(mesh.m_Vertices.GetValue<Vector>(positions, vertex));
    return corners;
}

// --- In a box -------------------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpSelectInBox::ApplyOperation(MeshOpRun_t& run) {
    const CPolygonMeshData& mesh = run.mesh;
    const int positions = FindPositions(mesh);
    if (positions < 0) return;
    // This drops selected faces as well, and does so before the mode is applied: de-selecting then
    // leaves nothing, and inverting acts like adding.
    if (m_bClearSelection) m_Selection = {};

    // In the space of the operation's place even a turned box is a plain range around zero: a
    // dimension of 4 gives -2 to 2.
    const BoxBounds_t box{m_vecBoxDimensions * -0.5f, m_vecBoxDimensions * 0.5f};
    const CTransform toBox = InvertCTransform(GetPlace());
    const auto getPosition = [&](VertexHandle_t vertex) {
        return toBox.TransformPoint(mesh.m_Vertices.GetValue<Vector>(positions, vertex));
    };
    CUtlVector<VertexHandle_t> vertices;
    if (m_bSelectVertices)
        for (const VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles()) {
            const Vector p = getPosition(vertex);
            // Points exactly on the box's surface count as inside.
            const bool isInside = p.x >= box.mins.x && p.x <= box.maxs.x && p.y >= box.mins.y && p.y <= box.maxs.y &&
                                  p.z >= box.mins.z && p.z <= box.maxs.z;
            const auto isOpen = [&](EdgeHandle_t edge) { return mesh.IsOpenEdge(edge); };
            if (isInside && (!m_bOnlyOpenEdges || std::ranges::any_of(mesh.GetEdgesOfVertex(vertex), isOpen)))
                vertices.push_back(vertex);
        }
    CUtlVector<EdgeHandle_t> edges;
    if (m_bSelectEdges)
        for (const EdgeHandle_t edge : mesh.m_Edges.GetAllHandles()) {
            const Vector a = getPosition(mesh.GetEdgeVertexA(edge)), b = getPosition(mesh.GetEdgeVertexB(edge));
            // The whole segment from a to b is tested, so an edge that crosses the box is found
            // even when both ends lie outside. An edge with no face passes as open too.
            if (IsBoxIntersectingRay(box, a, b - a) && (!m_bOnlyOpenEdges || mesh.GetFacesOfEdge(edge).Count() <= 1))
                edges.push_back(edge);
        }
    // Both calls are made before the results are looked at. Joined in one condition, the second
    // could be skipped and the edges left unchanged.
    const bool anyVertex = ChangeSelection(m_Selection.m_Vertices, vertices, m_nSelectionBehaviorMode);
    const bool anyEdge = ChangeSelection(m_Selection.m_Edges, edges, m_nSelectionBehaviorMode);
    if (!anyVertex && !anyEdge) run.errors.ReportWarning(this, "No mesh components selected by box-selection.");
}

bool CModelDocMeshModifier_MeshOpSelectInBox::GetDisplayText(CUtlString* text, int) const {
    static constexpr const char* kModes[] = {"Box Select ", "Box De-Select ", "Box Select Invert "};
    // A negative mode turns into a huge number here, so one test against the array's size covers
    // both ends; an unknown mode gets no prefix.
    const size_t mode = size_t(m_nSelectionBehaviorMode);
    *text =
        DescribeMeshElements(mode < std::size(kModes) ? kModes[mode] : "", m_bSelectVertices, m_bSelectEdges, false);
    return true;
}

// --- By a ray -------------------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpSelectFaceByTrace::ApplyOperation(MeshOpRun_t& run) {
    const int positions = FindPositions(run.mesh);
    if (positions < 0) return;
    // The trace reaches 1000 units from the operation's position; faces beyond that are not hit.
    const Vector delta = AngleVectors(m_angAngle) * 1000.0f, end = m_vecPosition + delta;
    const Ray_t ray{VectorAligned(m_vecPosition), VectorAligned(delta), {}, {}};

    // Fractions are parts of delta, so 0.25 is a hit 250 units away. Starting at 1 limits hits to
    // the length of the ray.
    float nearest = 1;
    FaceHandle_t hit;
    CUtlVector<Vector> points;
    CUtlVector<int> indices;
    for (const FaceHandle_t face : run.mesh.m_Faces.GetAllHandles()) {
        const CUtlVector<Vector> corners = GetCorners(run.mesh, positions, face);
        // Too few corners to enclose an area; this also makes corners[0] below valid.
        if (corners.Count() < 3) continue;
        Vector mins = corners[0], maxs = corners[0];
        for (const Vector& p : corners) mins = VectorMin(mins, p), maxs = VectorMax(maxs, p);
        const Vector size = maxs - mins;
        // A cheap test before the triangles are built. It loses no hit, because a box's corners
        // are at most about 0.87 times its longest side from its middle: for a 2 by 2 by 2 box
        // that is 1.73, below the limit of 2.
        if (DistanceToSegment((mins + maxs) * 0.5f, m_vecPosition, end) > std::max({size.x, size.y, size.z})) continue;

        // Emptied for each face, since triangles left from an earlier one would be credited to
        // this face.
        points.clear(), indices.clear();
        if (!AppendFaceTrianglesFromStream(run.mesh, {&face, 1}, positions, points, indices)) continue;
        for (int i = 0; i + 2 < indices.Count(); i += 3) {
            const float fraction = IntersectRayWithTriangle(
                ray, points[indices[i]], points[indices[i + 1]], points[indices[i + 2]], false);
            // A negative fraction is a miss. On equal fractions the face that came first is kept.
            if (fraction >= 0 && fraction < nearest) nearest = fraction, hit = face;
        }
    }
    if (hit && !ChangeSelection(m_Selection.m_Faces, {hit}, m_nSelectionBehaviorMode))
        run.errors.ReportWarning(this, "No faces selected.");
}

// --- By angle -------------------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpSelectFacesByAngle::ApplyOperation(MeshOpRun_t& run) {
    const int positions = FindPositions(run.mesh);
    if (positions < 0) return;
    const Vector forward = AngleVectors(m_angAngle);
    CUtlVector<FaceHandle_t> found;
    for (const FaceHandle_t face : run.mesh.m_Faces.GetAllHandles()) {
        const CUtlVector<Vector> corners = GetCorners(run.mesh, positions, face);
        if (corners.Count() < 3) continue;
        Vector normal;
        float distance;
        ComputePolygonPlane(corners.data(), corners.Count(), normal, distance);
        // With unit vectors this compares a cosine: at a limit of 0.7, a face turned 40 degrees
        // away (0.77) is taken and one at 50 degrees (0.64) is not.
        if (DotProduct(normal, forward) > m_flAngleDotProduct) found.push_back(face);
    }
    if (!ChangeSelection(m_Selection.m_Faces, found, m_nSelectionBehaviorMode))
        run.errors.ReportWarning(this, "No faces selected by facing angle.");
}
