/*
 * Adds, reparents, turns and moves bindpose bones and ties vertices to them, as operations working
 * on one shared MeshOpRun_t. Bones are looked up by name in run.bindPose, where a negative index
 * means that there is none. The operations that turn or move existing bones take the model
 * transforms of the whole skeleton, change that copy and write it back at once, so bones left out
 * of the change keep their place in the model. Vertex weights number bones by the mesh's string
 * table and not by the skeleton's order, so the name is the link between the two.
 */
#include "modeldoc/meshoperations/bones.h"

#include "meshprocessing/meshtransform.h"
#include "meshprocessing/skinning.h"
#include "meshprocessing/tangents.h"
#include "meshprocessing/vertexstreams.h"
#include "modeldoc/modeldoc.h"

#include <algorithm>

ENUM_ROWS(ParametricMeshOpBoneOrientationMode_t, MESHOP_BONE_DIRECTIONS, .anyCase = true)

MODEL_NODE(Bindpose_Bone, CModelDocMeshModifier_MeshOpAddBone, CModelDocBaseParametricMeshOp, .name = "Bindpose Bone",
           .icon = "parametric_meshop_add_bindpose_bone", .description = "Add a bone to the bindpose skeleton")
MODEL_NODE(Assign_Bone_Parent, CModelDocMeshModifier_MeshOpAssignBoneParent, CModelDocBaseParametricMeshOp,
           .name = "Assign Bone Parent", .icon = "parametric_meshop_assign_bone_parent",
           .description = "Reassign the parent bone index of an existing bone")
MODEL_NODE(Rigid_Weight_to_Bone, CModelDocMeshModifier_MeshOpRigidWeightToBone, CModelDocBaseParametricMeshOp,
           .name = "Rigid Weight to Bone", .icon = "parametric_meshop_rigid_weight",
           .description = "Assigns all vertex weights to the specified bone.")
MODEL_NODE(Point_Bones_At_Parent_or_Child, CModelDocMeshModifier_MeshOpPointBonesAtParentOrChild,
           CModelDocBaseParametricMeshOp, .name = "Point Bones At Parent or Child",
           .icon = "parametric_meshop_transform_bindpose_bone",
           .description = "Point bone's X axis at their parent or children")
MODEL_NODE(Transform_Bindpose_Bone, CModelDocMeshModifier_MeshOpTransformBindposeBone, CModelDocBaseParametricMeshOp,
           .name = "Transform Bindpose Bone", .icon = "parametric_meshop_transform_bindpose_bone",
           .description = "Apply a local transformation to a bindpose bone.")

static constexpr const char* kNothingWeighted = "Incoming selection was empty; no vertex weights changed.";

// --- Making and parenting -------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpAddBone::ApplyOperation(MeshOpRun_t& run) {
    // Names are the key for every lookup here, so a second bone of the same name is refused before
    // anything has changed, and the selection isn't bound either.
    if (run.bindPose.FindBone(m_strBoneName) >= 0)
        return run.errors.ReportWarning(this, "Cannot add bone named '%s', one already exists.", m_strBoneName.Get());
    // Stays -1, which makes a root bone, when there is no such operation above or when the bone of
    // that operation isn't in the skeleton. Neither case gives a warning, unlike a wrong name
    // typed in by hand.
    int parent = -1;
    if (m_bIsChildOfParentNode) {
        if (const auto* above =
                dynamic_cast<CModelDocMeshModifier_MeshOpAddBone*>(FindAncestorOfClass("Bindpose Bone")))
            parent = run.bindPose.FindBone(above->m_strBoneName);
    } else if (!m_strParentBoneName.empty()) {
        parent = run.bindPose.FindBone(m_strParentBoneName);
        if (parent < 0) return run.errors.ReportWarning(this, "Unknown parent bone '%s'.", m_strParentBoneName.Get());
    }
    // The bone is made first with an empty transform and then placed in model space, so the
    // operation's place means the same with or without a parent.
    run.bindPose.SetModelTransform(run.bindPose.AddBone(m_strBoneName, parent, {}), GetPlace());
    // The mesh needs the name in its own string table, since weights refer to bones through it.
    // This happens even if nothing is bound now.
    run.mesh.AddString(m_strBoneName);
    if (!m_bBindCurrentSelection) return;
    const CUtlVector<VertexHandle_t> vertices = m_Selection.GetAllVertices(run.mesh);
    // The bone has been added by now and stays, although nothing is weighted to it.
    if (vertices.empty()) return run.errors.ReportWarning(this, kNothingWeighted);
    WeightVerticesToBone(run.mesh, vertices, m_strBoneName);
}

void CModelDocMeshModifier_MeshOpAddBone::GetCustomButtons(CUtlVector<Button_t>& buttons) const {
    buttons = {{"Set bone position to selection center",
                "Move the bone to the center of the current vertex selection.",
                "tools/images/modeldoc_editor/button_icon_parametric_meshop_vertex_transform_fit.png",
                0}};
}

// Works on the mesh and the selection that the last run left in this node, so it has no effect
// before a run has selected something. The center is the middle of the bounding box and not the
// average: points at x = 0, 0 and 10 give 5.
bool CModelDocMeshModifier_MeshOpAddBone::ExecuteCustomButton(int) {
    const CPolygonMeshData& mesh = GetResultMesh();
    const CUtlVector<Vector> points = ReadVertexPositions(mesh, m_Selection.GetAllVertices(mesh));
    if (points.empty()) return false;
    // Starting from the first point, and not from zero, keeps the origin out of the box. It needs
    // the check for an empty list above.
    Vector mins = points[0], maxs = points[0];
    for (const Vector& p : points) mins = VectorMin(mins, p), maxs = VectorMax(maxs, p);
    if (GetDocument()) GetDocument()->BeginUndoGroup("Fit Vertex Transform Bounds to Selection");
    Set(&CModelDocMeshModifier_MeshOpAddBone::m_vecPosition, (mins + maxs) * 0.5f);
    return true;
}

void CModelDocMeshModifier_MeshOpAssignBoneParent::ApplyOperation(MeshOpRun_t& run) {
    if (m_strBoneName.empty()) return run.errors.ReportWarning(this, "Need to specify a bone name.");
    const int bone = run.bindPose.FindBone(m_strBoneName);
    if (bone < 0) return run.errors.ReportWarning(this, "Can't fine bone named '%s'.", m_strBoneName.Get());
    // An empty name and an unknown one both end up as -1. The first is a wish for a root bone, so
    // the next check has to look at the name again to tell them apart.
    const int parent = m_strParentBoneName.empty() ? -1 : run.bindPose.FindBone(m_strParentBoneName);
    if (parent < 0 && !m_strParentBoneName.empty())
        return run.errors.ReportWarning(this, "Unknown parent bone '%s'.", m_strParentBoneName.Get());
    // SetParent refuses a parent that stands below the bone, since that would close a loop in the
    // skeleton.
    if (!run.bindPose.SetParent(bone, parent))
        run.errors.ReportWarning(this,
                                 "Bone '%s' can't be the parent of '%s', which it stands below.",
                                 m_strParentBoneName.Get(),
                                 m_strBoneName.Get());
}

void CModelDocMeshModifier_MeshOpRigidWeightToBone::ApplyOperation(MeshOpRun_t& run) {
    // Takes in the vertices of selected edges and faces too, so a selection made of faces alone
    // works.
    const CUtlVector<VertexHandle_t> vertices = m_Selection.GetAllVertices(run.mesh);
    if (vertices.empty()) return run.errors.ReportWarning(this, kNothingWeighted);
    WeightVerticesToBone(run.mesh, vertices, m_strBoneName);
}

// --- Turning --------------------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpPointBonesAtParentOrChild::ApplyOperation(MeshOpRun_t& run) {
    using enum ParametricMeshOpBoneOrientationMode_t;
    // Checked before the search below, which would treat any value other than bone_point_at_parent
    // as a search for a child.
    if (m_nBoneOrientationMode != bone_point_at_parent && m_nBoneOrientationMode != bone_point_at_child)
        return run.errors.ReportError(this, "Unknown Option!");
    const CBoneList& bones = run.bindPose;
    // Gives the index of the bone to point at, or -1 for a root without a parent or a leaf without
    // a child. With several children the first in list order wins: of children 3 and 7 it is 3.
    const auto findTarget = [&](int bone) {
        if (m_nBoneOrientationMode == bone_point_at_parent) return bones[bone].parent;
        const auto child = std::ranges::find(bones, bone, &CBoneList::Bone_t::parent);
        return child == bones.end() ? -1 : int(child - bones.begin());
    };
    // Brings model positions into the space of the box, so that a turned box can be tested axis by
    // axis against its half sizes. A side of 10 takes in bones from -5 to 5, both ends included.
    const CTransform toBox = InvertCTransform(GetPlace());
    const Vector half = m_vecBoxDimensions * 0.5f;
    // A copy in model space. The loop changes orientations and leaves positions alone, so every
    // direction comes from the original positions and the order of the bones doesn't matter.
    CUtlVector<CTransform> places = bones.GetModelTransforms();
    for (int i = 0; i < places.Count(); ++i) {
        const Vector p = toBox.TransformPoint(places[i].position);
        const int target = findTarget(i);
        if (target < 0 || !(std::abs(p.x) <= half.x && std::abs(p.y) <= half.y && std::abs(p.z) <= half.z)) continue;
        Vector direction = VectorNormalized(places[target].position - places[i].position);
        if (m_bFlipDirection) direction = -direction;
        Quaternion& turn = places[i].orientation;
        // A bone that lies exactly on its target yields no direction. It keeps its turn, or loses
        // it if the turn is absolute, and never reaches RotationBetweenVectors with a zero vector.
        if (direction == Vector()) // there is no way to point there
            turn = m_bRotateAbsolute ? Quaternion() : turn;
        else
            turn = m_bRotateAbsolute
                       ? RotationBetweenVectors({1, 0, 0}, direction)
                       : QuaternionMultiply(RotationBetweenVectors(QuaternionForward(turn), direction), turn);
    }
    run.bindPose.SetModelTransforms(places);
}

bool CModelDocMeshModifier_MeshOpPointBonesAtParentOrChild::GetDisplayText(CUtlString* text, int) const {
    using enum ParametricMeshOpBoneOrientationMode_t;
    *text = "Point Bones at ";
    if (m_nBoneOrientationMode == bone_point_at_parent) *text += "Parent";
    if (m_nBoneOrientationMode == bone_point_at_child) *text += "Child";
    return true;
}

// --- Moving ---------------------------------------------------------------------------------------------

static void MoveWithBones(CPolygonMeshData& mesh, const CBoneList& bindPose, std::span<const int> bones,
                          const CTransform& move) {
    // Moves the vertices weighted to the given bones along with them, in proportion to their
    // weight. The bones are indices into bindPose, and move is the change in model space from the
    // old place to the new one. The bindpose serves here just for names, so it may already hold
    // the new places.
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const int normals = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Normal3D);
    const auto weights = GetBoneWeights(std::as_const(mesh));
    if (positions < 0 || weights.empty()) return;
    // One flag for each string of the mesh. A bone whose name the mesh doesn't know can't have
    // weights and is passed over.
    std::vector<bool> isMoved(mesh.GetStringCount()); // as the mesh numbers the bones
    for (const int bone : bones)
        if (const int i = mesh.FindString(bindPose[bone].name); i >= 0) isMoved[i] = true;

    for (const VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles()) {
        // Sums what all weight streams give to moved bones. With 0.5 on the bone, 0.25 on a moved
        // child and 0.25 elsewhere, the vertex follows by 0.75.
        float weight = 0;
        for (const std::span<const BoneWeight_t>& stream : weights) {
            const BoneWeight_t& pair = stream[mesh.m_Vertices.GetElementDataIndex(vertex)];
            // The range check has to come before the lookup, since an unused pair may hold a
            // negative bone.
            if (pair.bone >= 0 && size_t(pair.bone) < isMoved.size() && isMoved[pair.bone]) weight += pair.weight;
        }
        if (weight <= 0) continue;
        // Sums above 1 would carry the vertex past the place where the bones go.
        weight = std::min(weight, 1.0f);
        const Vector p = mesh.m_Vertices.GetValue<Vector>(positions, vertex);
        // Blends between the old and the fully moved position: a move of 8 units up with weight
        // 0.25 lifts the vertex by 2.
        mesh.m_Vertices.SetValue(positions, vertex, p + (move.TransformPoint(p) - p) * weight);
        const Quaternion turn = QuaternionNlerp({}, move.orientation, weight);
        // Normals belong to the face corners, so one vertex can have several, and each gets the
        // same partial turn.
        for (const HalfEdgeHandle_t corner : mesh.GetOutgoingHalfEdges(vertex)) {
            const Vector normal = mesh.m_FaceVertices.GetValue<Vector>(normals, corner);
            mesh.m_FaceVertices.SetValue(normals, corner, QuaternionRotate(turn, normal));
        }
        TransformMorphsOfVertices(mesh, {&vertex, 1}, QuaternionMatrix(turn, {}));
    }
    // Tangents depend on the positions and normals just changed, so they are made once, after the
    // loop.
    ComputeTangents(mesh);
}

void CModelDocMeshModifier_MeshOpTransformBindposeBone::ApplyOperation(MeshOpRun_t& run) {
    const int bone = run.bindPose.FindBone(m_strBoneName);
    if (bone < 0) return;
    CUtlVector<CTransform> places = run.bindPose.GetModelTransforms();
    // Undoes the old place of the bone and applies the new one, so it can be used on anything
    // given in model space: the bones below as well as the vertices. It must be taken before
    // places[bone] is overwritten.
    const CTransform move = ConcatCTransforms(GetPlace(), InvertCTransform(places[bone]));
    // Bones that aren't in this list are written back unchanged in model space. So without
    // m_bAffectChildren the children stay put, and so do the vertices weighted to them.
    CUtlVector<int> moved{bone};
    for (int i = 0; m_bAffectChildren && i < places.Count(); ++i)
        if (run.bindPose.IsDescendantOf(i, bone)) moved.push_back(i);
    // The bone itself gets the exact place instead of going through move, which would add
    // rounding.
    for (const int i : moved) places[i] = i == bone ? GetPlace() : ConcatCTransforms(move, places[i]);
    run.bindPose.SetModelTransforms(places);
    if (m_bTransformVertices) MoveWithBones(run.mesh, run.bindPose, moved, move);
}
