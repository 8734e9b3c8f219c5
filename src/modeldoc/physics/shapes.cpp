/*
 * Implements the physics shapes that hold their own geometry, and how they follow bones when the
 * model is edited. Boxes, capsules and spheres keep places relative to the bone, while hulls and
 * meshes have geometry plus an offset that GetFrame turns into a frame in the model. Moving to
 * another bone, translating and scaling all aim to put the shape where it belongs in the model by
 * changing the offset, the geometry or both. Joints find a body by the bone name stored in its
 * shapes.
 */
#include "modeldoc/physics/shapes.h"

#include "meshprocessing/meshtransform.h"
#include "meshprocessing/quickhull.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/physics/joints.h"
#include "modeldoc/placement.h"

#include <algorithm>

MODEL_NODE(BasePhysicsShape, CModelDocBasePhysicsShape, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .names = NAMES_PHYSICS_SHAPE, .parents = {"PhysicsShapeList", "BreakPieceEmbedded"},
           .traits = MODELDOC_TRAIT_6)
MODEL_NODE(BasePhysicsShapeWithTransform, CModelDocBasePhysicsShapeWithTransform, CModelDocBasePhysicsShape,
           .kind = MODELDOC_ABSTRACT)

CLASS(CModelDocPhysicsPrimitive, CModelDocBasePhysicsShape)
MODEL_NODE(PhysicsShapeBox, CModelDocPhysicsShape_Box, CModelDocPhysicsPrimitive, .icon = "physics_shape_box",
           .description = "A phsyics hull which is a box.", .replacements = {"PhysicsShapeReplacements"})
MODEL_NODE(PhysicsShapeCapsule, CModelDocPhysicsShape_Capsule, CModelDocPhysicsPrimitive,
           .icon = "physics_shape_capsule", .description = "A solid capsule.",
           .replacements = {"PhysicsShapeReplacements", "CapsuleReplacements"})
MODEL_NODE(PhysicsShapeSphere, CModelDocPhysicsShape_Sphere, CModelDocPhysicsPrimitive, .icon = "physics_shape_sphere",
           .description = "A solid sphere.", .replacements = {"PhysicsShapeReplacements"})

MODEL_NODE(PhysicsShapeHull, CModelDocPhysicsShape_Hull, CModelDocBasePhysicsShapeWithTransform,
           .icon = "physics_shape_hull", .traits = MODELDOC_TRAIT_2)
MODEL_NODE(PhysicsShapeMesh, CModelDocPhysicsShape_Mesh, CModelDocBasePhysicsShapeWithTransform,
           .icon = "physics_shape_mesh",
           .description = "An arbitrary physics mesh. (NOTE: Only usable on static geometry - doesn't work for a "
                          "dynamic prop or animating character.)",
           .traits = MODELDOC_TRAIT_2)

// --- All shapes -----------------------------------------------------------------------------------------

bool CModelDocBasePhysicsShape::IsReferencedByAny(std::span<CModelDocNode* const> nodes) const {
    // Nodes that aren't joints fail the cast and are skipped. Bone names are compared without
    // regard to case.
    return std::ranges::any_of(nodes, [&](const CModelDocNode* node) {
        const auto* joint = dynamic_cast<const CModelDocBasePhysicsJoint*>(node);
        return joint && (K_stricmp_fast(joint->m_ParentBody, m_ParentBoneName) == 0 ||
                         K_stricmp_fast(joint->m_ChildBody, m_ParentBoneName) == 0);
    });
}

void CModelDocBasePhysicsShape::CopyBodyFrom(const CModelDocBasePhysicsShape& other) {
    // Bone, surface and collision settings travel together, since shapes made from a file belong
    // to the same body as the file's node.
    MarkModified();
    m_ParentBoneName = other.m_ParentBoneName;
    m_SurfaceProp = other.m_SurfaceProp;
    m_CollisionProp = other.m_CollisionProp;
}

// Joints name the body, which has the name of its bone.
const char* CModelDocBasePhysicsShape::GetReferenceName(int kind) const {
    // Both body kinds give the bone name, so several shapes on one bone share a reference name.
    // Other kinds get null, which says that the shape can't be referred to that way.
    if (kind == REFERENCE_PHYSICS_BODY || kind == REFERENCE_PHYSICS_BODY_2) return m_ParentBoneName.Get();
    return kind == REFERENCE_PHYSICS_SHAPE ? GetName() : nullptr;
}

void CModelDocBasePhysicsShape::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAttributePickerWizardStep(steps, "Pick the target bone:", "parent_bone", REFERENCE_BONE, true);
}

// From places relative to one bone to the same ones relative to another; a bone that isn't there is the model's origin.
static std::optional<CTransform> FindChangeOfBone(const CBoneList& bones, TextView from, TextView to) {
    const int fromBone = bones.FindBone(from), toBone = bones.FindBone(to);
    if (fromBone == toBone) return {};
    // Goes from the old bone to the model and from there to the new bone. With unrotated bones at
    // x = 10 and x = 4, a point at 1 is at 11 in the model and becomes 7.
    return ConcatCTransforms(InvertCTransform(bones.GetModelTransform(toBone)), bones.GetModelTransform(fromBone));
}

// --- Boxes, capsules and spheres ------------------------------------------------------------------------

bool CModelDocPhysicsPrimitive::ReparentToBone(const char* boneName, const CBoneList& bones) {
    // The change has to be found before the name is replaced, as it depends on the old bone. When
    // both names lead to the same bone, nothing is changed, not even the stored name.
    const std::optional<CTransform> change = FindChangeOfBone(bones, m_ParentBoneName, boneName);
    if (!change) return false;
    MarkModified();
    m_ParentBoneName = boneName;
    GetPlaces().Move(*change);
    return true;
}

bool CModelDocPhysicsPrimitive::GetDisplayText(CUtlString* text, int) const {
    *text = DescribeOnBone(GetKind(), m_ParentBoneName);
    return true;
}

void CModelDocPhysicsShape_Box::CreateHelpers(IModelDocHelperFactory& factory) {
    // The helper finds its values by attribute key, so a key that is renamed in the fields has to
    // be renamed in this text, too. The same goes for the capsule and the sphere.
    AddHelper(factory,
              "box",
              HelperParameters(R"({ transform = { bone_key = "parent_bone" origin_key = "origin" angles_key = "angles" }
                  dimensions_key = "dimensions" transform_gizmo = true })"));
}

void CModelDocPhysicsShape_Capsule::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(
        factory, "capsule", HelperParameters(R"({ radius_key = "radius" point0_key = "point0" point1_key = "point1"
                  transform = { bone_key = "parent_bone" } })"));
}

void CModelDocPhysicsShape_Sphere::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "sphere", HelperParameters(R"({ radius_key = "radius" center_key = "center"
                  transform = { bone_key = "parent_bone" } })"));
}

// --- Shapes with an offset ------------------------------------------------------------------------------

void CModelDocBasePhysicsShapeWithTransform::SetOffset(const CTransform& offset) {
    // The scale of the transform is dropped, as an offset has room for position and angles alone.
    // ApplyScaleAndMirror puts the scale into the geometry instead.
    m_vOffsetOrigin = offset.position;
    m_aOffsetAngles = QuaternionAngles(offset.orientation);
}

void CModelDocBasePhysicsShapeWithTransform::CopyPlacementFrom(const CModelDocBasePhysicsShapeWithTransform& other) {
    MarkModified();
    // The flag has to go with the offset, because GetFrame reads the same numbers differently with
    // and without it.
    m_bRecenterOnParentBone = other.m_bRecenterOnParentBone;
    m_vOffsetOrigin = other.m_vOffsetOrigin;
    m_aOffsetAngles = other.m_aOffsetAngles;
}

bool CModelDocBasePhysicsShapeWithTransform::ReparentToBone(const char* boneName, const CBoneList& bones) {
    const int from = bones.FindBone(m_ParentBoneName), to = bones.FindBone(boneName);
    if (from == to) return false;
    // Keeps the frame in the model and solves for the offset that gives it under the new bone, so
    // the geometry isn't touched. With recentering, a bone at x = 10 and an offset of 2 give 12;
    // under a bone at 4 the offset becomes 8.
    const CTransform frame = GetFrame(bones.GetModelTransform(from)), bone = bones.GetModelTransform(to);
    const CTransform offset = ConcatCTransforms(InvertCTransform(bone), frame);
    MarkModified();
    m_ParentBoneName = boneName;
    // Without recentering, GetFrame multiplies by the inverse of the bone at the end. Multiplying
    // by the bone here cancels that.
    SetOffset(m_bRecenterOnParentBone ? offset : ConcatCTransforms(offset, bone));
    return true;
}

// The bone takes the frame of the shape along. Without recentering, the geometry's own place counts, too.
void CModelDocBasePhysicsShapeWithTransform::Translate(const Vector& delta) {
    // Null is passed because it matters only whether the bone exists.
    const bool hasBone = FindBoneTransform(GetDocument(), m_ParentBoneName.Get(), nullptr);
    if (hasBone && m_bRecenterOnParentBone) return;
    MarkModified();
    // Without recentering and with no offset, the frame is the same wherever the bone goes, so
    // moving the bone wouldn't take the shape along. The vertices are moved instead. A shape
    // without a bone moves by its offset.
    if (hasBone)
        TransformGeometry(TransformMatrix(Quaternion(), VectorAligned(delta)), false);
    else
        m_vOffsetOrigin += delta;
}

// Without recentering, geometry stays where its file has it as long as there is no offset.
CTransform CModelDocBasePhysicsShapeWithTransform::GetFrame(const CTransform& bone) const {
    // With recentering, the geometry is relative to the bone. Otherwise the inverse takes the bone
    // out again: an offset of zero leaves bone times inverse bone, which is no change at all.
    const CTransform frame = ConcatCTransforms(bone, GetOffset());
    return m_bRecenterOnParentBone ? frame : ConcatCTransforms(frame, InvertCTransform(bone));
}

static matrix3x4_t ToMatrix(const CTransform& transform) {
    // Scale goes in last, so it acts on a point before rotation and position do. One number serves
    // all three axes.
    matrix3x4_t matrix = TransformMatrix(transform.orientation, VectorAligned(transform.position));
    MatrixScaleByVector({transform.scale, transform.scale, transform.scale}, matrix);
    return matrix;
}

// The offset follows the bone, and the geometry takes what is left: scale, and mirroring, which no frame can hold.
void CModelDocBasePhysicsShapeWithTransform::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    MarkModified();
    CTransform bone;
    const bool hasBone = FindBoneTransform(GetDocument(), m_ParentBoneName.Get(), &bone);
    const CTransform newBone = hasBone ? settings.TransformCTransform(bone) : CTransform();

    // Has to be taken before SetOffset, since GetFrame reads the offset and this is the old frame.
    // The matrix back from the model needs the new one.
    const matrix3x4_t toModel = ToMatrix(GetFrame(bone));
    const CTransform offsetInModel = ConcatCTransforms(bone, GetOffset());
    // The offset is carried into the model, transformed there, and expressed relative to the
    // bone's new place.
    SetOffset(ConcatCTransforms(InvertCTransform(newBone), settings.TransformCTransform(offsetInModel, false)));
    const matrix3x4_t fromModel = ToMatrix(InvertCTransform(GetFrame(newBone)));

    matrix3x4_t change;
    // A vertex goes to the model by the old frame, is scaled there, and comes back by the new
    // frame. With recentering and no offset, a vertex at 1 on a bone at x = 10 is at 11; a scale
    // of 2 makes that 22, and with the bone now at 20 the vertex ends up at 2.
    ConcatTransforms(settings.GetScaleMatrix(), toModel, change);
    ConcatTransforms(fromModel, change, change);
    TransformGeometry(change, settings.FlipsWinding());
}

// --- Hulls ----------------------------------------------------------------------------------------------

bool CModelDocPhysicsShape_Hull::BuildCollisionMesh(IModelDocMeshFileLoader&, CHullTriangleList& out) {
    CQuickHull hull;
    // Fewer than 4 points can't enclose a volume. On failure, out keeps what it had.
    if (m_HullVertices.Count() < 4 || !hull.Construct(m_HullVertices)) return false;
    out.Clear();
    out.AddHull(hull);
    return true;
}

void CModelDocPhysicsShape_Hull::TransformGeometry(const matrix3x4_t& matrix, bool) {
    // Mirroring needs no extra step: just points are stored, and the faces are built anew from
    // them each time.
    for (Vector& vertex : m_HullVertices) vertex = matrix.TransformVector(vertex);
}

// --- Meshes ---------------------------------------------------------------------------------------------

CPolygonMeshData* CModelDocPhysicsShape_Mesh::GetMeshDataForModify() {
    MarkModified(); // the history now shares the mesh
    // The order matters: before MarkModified, the count could still be 1, and the edit would then
    // change the mesh that the history keeps. Copying when it is shared leaves the other owners
    // with the old mesh. The pointer is good for one edit; ask again for the next.
    if (m_pMesh.use_count() != 1) m_pMesh = std::make_shared<CPolygonMeshData>(*m_pMesh);
    return m_pMesh.get();
}

void CModelDocPhysicsShape_Mesh::CopyFrom(const CModelDocNode& source, uint32_t flags) {
    CModelDocBasePhysicsShapeWithTransform::CopyFrom(source, flags);
    // Shares the mesh instead of copying it, which is cheap for large ones. The first edit of
    // either node separates them in GetMeshDataForModify. A source of another kind leaves the mesh
    // as it is.
    if (const auto* other = dynamic_cast<const CModelDocPhysicsShape_Mesh*>(&source)) m_pMesh = other->m_pMesh;
}

bool CModelDocPhysicsShape_Mesh::BuildCollisionMesh(IModelDocMeshFileLoader&, CHullTriangleList& out) {
    // An empty mesh is a valid result here and gives an empty preview, where a hull without enough
    // points fails.
    out.Clear();
    out.AddMesh(*m_pMesh);
    return true;
}

void CModelDocPhysicsShape_Mesh::TransformGeometry(const matrix3x4_t& matrix, bool isMirrored) {
    CPolygonMeshData& mesh = *GetMeshDataForModify();
    TransformPolygonMeshData(mesh, matrix);
    // A mirrored face runs the other way round and would point inwards, so the order of its
    // corners is reversed.
    if (isMirrored) mesh.FlipAllFaces();
}

// The numbers are written out, so rows can be moved without changing the values; a new row needs a
// number that isn't taken. Hull files start with QEM.
#define HULL_SIMPLIFICATION_ALGORITHMS(ROW)                                                                            \
    ROW(QEM, 0, "Quadric Error Metric")                                                                                \
    ROW(IVR, 1, "Incremental Vertex Reduction")                                                                        \
    ROW(Exact, 2, "Exact Hull")                                                                                        \
    ROW(IFR, 3, "Incremental Face Reduction")
// Names are matched without regard to case, as with the import modes of hull files.
ENUM_ROWS(HullSimplificationAlgorithm_t, HULL_SIMPLIFICATION_ALGORITHMS, .anyCase = true)
