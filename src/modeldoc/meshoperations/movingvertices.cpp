/*
 * Moves selected vertices in two ways: from the box of one operation to the box of another below
 * it, or to a place after centring them on the origin. Positions are changed first, then the
 * corner normals get the turn, and the morphs follow. The box operation can carry the whole mesh
 * and the skeleton along. Its buttons fit the box to the mesh and selection kept from the last
 * run.
 */
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/tangents.h"
#include "meshprocessing/vertexstreams.h"
#include "modeldoc/meshoperations/shaping.h"
#include "modeldoc/modeldoc.h"

#include <algorithm>

MODEL_NODE(Vertex_Transform, CModelDocMeshModifier_MeshOpVertexTransform, CModelDocBaseParametricMeshOp,
           .name = "Vertex Transform", .icon = "parametric_meshop_vertex_transform",
           .description = "Define a vertex transformation region. You need at least two, one to define the initial "
                          "transform and a child to define the destination transform relative to it.")
MODEL_NODE(Center_Vertices, CModelDocMeshModifier_MeshOpCenterVertices, CModelDocBaseParametricMeshOp,
           .name = "Center Vertices", .icon = "parametric_meshop_vertex_transform",
           .description = "Center vertices relative to the origin using average vertex position. Optionally rotate.")

static int FindPositions(const CPolygonMeshData& mesh) {
    return mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
}

static void TurnNormals(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices, const Quaternion& turn) {
    // No vector part means no turn. Tangents are then left alone as well, so a plain shift or
    // scale costs nothing here.
    if (turn.XYZ() == Vector()) return;
    const int normals = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Normal3D);
    for (const VertexHandle_t vertex : vertices)
        for (const HalfEdgeHandle_t corner : mesh.GetOutgoingHalfEdges(vertex)) {
            const Vector normal = mesh.m_FaceVertices.GetValue<Vector>(normals, corner);
            mesh.m_FaceVertices.SetValue(normals, corner, QuaternionRotate(turn, normal));
        }
    ComputeTangents(mesh);
}

// Growing from the default bounds works because they start with mins above maxs. An empty list
// leaves them that way, which ExecuteCustomButton uses to notice it.
static MeshBounds_t GetPointBounds(std::span<const Vector> points) {
    MeshBounds_t bounds;
    for (const Vector& p : points) bounds = {VectorMin(bounds.mins, p), VectorMax(bounds.maxs, p)};
    return bounds;
}

// --- From box to box ------------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpVertexTransform::ApplyOperation(MeshOpRun_t& run) {
    const auto* source =
        dynamic_cast<CModelDocMeshModifier_MeshOpVertexTransform*>(FindAncestorOfClass("Vertex Transform"));
    const int positions = FindPositions(run.mesh);
    // An operation without another one above it just defines the starting box and leaves the mesh
    // as it is. In a chain, the middle one is the target of the first and the start of the last.
    if (!source || positions < 0) return;
    const CTransform from = source->GetPlace(), to = GetPlace();
    if (from == to && m_vecBoxDimensions == source->m_vecBoxDimensions) return;

    Vector scale;
    // Target size over source size for each axis: a box of 10 under one of 20 on the same axis
    // would give 0.5 or 2, depending on which is the source. The lower limit keeps a flat source
    // box from dividing by zero.
    for (int i = 0; i < 3; ++i) scale[i] = m_vecBoxDimensions[i] / std::max(source->m_vecBoxDimensions[i], 0.001f);
    // The smallest factor is used, so that the content fits the new box on every axis: 2, 1 and 3
    // become 1.
    if (m_bUniformScale) scale.x = scale.y = scale.z = std::min({scale.x, scale.y, scale.z});
    // Read from right to left: into the space of the source box, then scaled, turned and moved to
    // the target. With the source at (10, 0, 0), the target at (0, 0, 5), no turns and a scale of
    // 2, the vertex (11, 0, 0) goes to (2, 0, 5).
    matrix3x4_t fromModel, matrix = QuaternionMatrixScale(to.orientation, to.position, scale);
    MatrixInvertRigid(QuaternionMatrix(from.orientation, from.position), fromModel);
    ConcatTransforms(matrix, fromModel, matrix);
    const Quaternion& fromTurn = from.orientation;
    // The negated vector part undoes the source's turn, which holds for unit quaternions. From 30
    // to 90 degrees around Z, this leaves 60.
    const Quaternion turn = QuaternionMultiply(to.orientation, {-fromTurn.x, -fromTurn.y, -fromTurn.z, fromTurn.w});

    // Without the global option just the directly selected vertices move. Selected edges and faces
    // add none.
    const CUtlVector<VertexHandle_t> vertices =
        m_bGlobalSkeletonTransform ? run.mesh.m_Vertices.GetAllHandles() : m_Selection.m_Vertices;
    for (const VertexHandle_t vertex : vertices) {
        const Vector position = run.mesh.m_Vertices.GetValue<Vector>(positions, vertex);
        run.mesh.m_Vertices.SetValue(positions, vertex, matrix.TransformVector(position));
    }
    TurnNormals(run.mesh, vertices, turn);
    TransformMorphsOfVertices(run.mesh, vertices, matrix);

    if (!m_bGlobalSkeletonTransform) return;
    const Vector lengths = MatrixColumnLengths(matrix);
    // A CTransform has a single scale, so an uneven one is reduced to its largest axis: bones get
    // 2 where the vertices get 2, 1 and 1.
    const CTransform move{matrix.Position(), std::max({lengths.x, lengths.y, lengths.z}), turn};
    CUtlVector<CTransform> bones = run.bindPose.GetModelTransforms();
    // The move goes on the left because the bones are given in model space, like the vertices.
    for (CTransform& bone : bones) bone = ConcatCTransforms(move, bone);
    run.bindPose.SetModelTransforms(bones);
}

bool CModelDocMeshModifier_MeshOpVertexTransform::GetDisplayText(CUtlString* text, int) const {
    *text = m_bGlobalSkeletonTransform ? "Vertex + Bindpose Skeleton Transform" : "Vertex Transform";
    return true;
}

enum FitButton_t : int { BUTTON_FIT_MODEL, BUTTON_FIT_SELECTION };

void CModelDocMeshModifier_MeshOpVertexTransform::GetCustomButtons(CUtlVector<Button_t>& buttons) const {
    const char* icon = "tools/images/modeldoc_editor/button_icon_parametric_meshop_vertex_transform_fit.png";
    buttons = {{"Fit Transform to Model",
                "Align the transform box to the vertex extents of the current mesh, or match the parent transform node "
                "bounds.",
                icon,
                BUTTON_FIT_MODEL},
               {"Fit Transform to Vertex Selection",
                "Align the transform box to the vertex extents of the current selection, or match the parent transform "
                "node bounds.",
                icon,
                BUTTON_FIT_SELECTION}};
}

// The group comes before the three changes, so that one undo takes back the whole box. Without a
// document the fields are still set.
void CModelDocMeshModifier_MeshOpVertexTransform::SetBox(const char* undoName, const Vector& position,
                                                         const QAngle& angle, const Vector& size) {
    if (GetDocument()) GetDocument()->BeginUndoGroup("%s", undoName);
    Set(&CModelDocMeshModifier_MeshOpVertexTransform::m_angAngle, angle);
    Set(&CModelDocMeshModifier_MeshOpVertexTransform::m_vecPosition, position);
    Set(&CModelDocMeshModifier_MeshOpVertexTransform::m_vecBoxDimensions, size);
}

bool CModelDocMeshModifier_MeshOpVertexTransform::ExecuteCustomButton(int id) {
    if (id != BUTTON_FIT_MODEL && id != BUTTON_FIT_SELECTION) return false;
    // With an operation above, both buttons copy its box. Source and target are then equal, and
    // ApplyOperation returns early until the user changes one of them.
    if (const auto* source =
            dynamic_cast<CModelDocMeshModifier_MeshOpVertexTransform*>(FindAncestorOfClass("Vertex Transform"))) {
        SetBox("Fit Vertex Transform Bounds to Parent",
               source->m_vecPosition,
               source->m_angAngle,
               source->m_vecBoxDimensions);
        return true;
    }
    const bool fitsModel = id == BUTTON_FIT_MODEL;
    MeshBounds_t bounds = fitsModel ? ComputePositionBounds(GetResultMesh())
                                    : GetPointBounds(ReadVertexPositions(GetResultMesh(), m_Selection.m_Vertices));
    // True just for bounds that no point has widened, so an empty mesh or selection leaves the box
    // as it was.
    if (bounds.mins.x > bounds.maxs.x) return false;
    // The margin gives a flat selection some thickness: a size of 0 becomes 0.02, and 10 becomes
    // 10.02.
    if (!fitsModel) bounds = {bounds.mins - Vector(0.01f, 0.01f, 0.01f), bounds.maxs + Vector(0.01f, 0.01f, 0.01f)};
    // The bounds are measured along the model's axes, so the angle has to be reset for the size to
    // fit.
    SetBox(fitsModel ? "Fit Vertex Transform Bounds to Model" : "Fit Vertex Transform Bounds to Selection",
           (bounds.mins + bounds.maxs) * 0.5f,
           {},
           bounds.maxs - bounds.mins);
    return true;
}

// --- Centring -------------------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpCenterVertices::ApplyOperation(MeshOpRun_t& run) {
    const int stream = FindPositions(run.mesh);
    const CUtlVector<VertexHandle_t>& vertices = m_Selection.m_Vertices;
    if (stream < 0 || vertices.empty()) return;
    CUtlVector<Vector> points = ReadVertexPositions(run.mesh, vertices);
    const MeshBounds_t bounds = GetPointBounds(points);
    // The middle of the bounding box and not the mean of the points: x values of 0, 0 and 9 give
    // 4.5.
    const Vector center = (bounds.mins + bounds.maxs) * 0.5f;
    const CTransform place = GetPlace();
    // Subtracting the center first makes the place turn the vertices around their own middle
    // instead of the model's origin.
    for (Vector& p : points) p = place.TransformPoint(p - center);
    // Measured after the turn, which can change the lowest point. Heights from 3 to 8 become 0 to
    // 5, so the height of the place has no effect with this option.
    const float floor = m_bPlaceOnFloor ? GetPointBounds(points).mins.z : 0;
    for (int i = 0; i < vertices.Count(); ++i)
        run.mesh.m_Vertices.SetValue(stream, vertices[i], points[i] - Vector(0, 0, floor));
    TurnNormals(run.mesh, vertices, place.orientation);
    TransformMorphsOfVertices(run.mesh, vertices, QuaternionMatrix(place.orientation, {}));
}
