/*
 * Builds box and sphere meshes out of node members and keeps them in step with those members. Each
 * change gathers what the mesh depends on into a Source_t, and the mesh is built again only if
 * that differs from the last one. Scaling and mirroring goes another way: it changes the members
 * and the finished mesh together, then records the new source so that the mirrored mesh isn't
 * replaced. The mesh stays around the node's own origin, and its place comes from the parent bone,
 * the origin and the angles.
 */
#include "modeldoc/meshnodes/renderprimitives.h"

#include "meshprocessing/meshtransform.h"
#include "meshprocessing/renderprimitives.h"
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/members.h"
#include "modeldoc/placement.h"

#include <algorithm>
#include <cmath>

MODEL_NODE(Primitive, CModelDocRenderPrimitive, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .reference = REFERENCE_RENDER_MESH, .parents = {"RenderMeshList", "BreakPieceEmbedded"},
           .traits = MODELDOC_TRAIT_6)
MODEL_NODE(RenderPrimitiveBox, CModelDocRenderPrimitiveBox, CModelDocRenderPrimitive, .names = NAMES_RENDER_MESH,
           .icon = "primitive_box",
           .description = "A node which generates a box mesh based on the specified parameters.",
           .traits = MODELDOC_TRAIT_7)
MODEL_NODE(RenderPrimitiveSphere, CModelDocRenderPrimitiveSphere, CModelDocRenderPrimitive, .names = NAMES_RENDER_MESH,
           .icon = "primitive_sphere",
           .description = "A node which generates a sphere mesh based on the specified parameters.",
           .traits = MODELDOC_TRAIT_7)

// --- The mesh -------------------------------------------------------------------------------------------

CModelDocRenderPrimitive::Source_t CModelDocRenderPrimitive::GetSource() const {
    // Origin and angles are left out, so moving the node doesn't rebuild its mesh. A default box
    // gives 10, 10, 10, 1, 1, 1 and then 1, 1 for the largest U and V.
    std::vector<float> shape = GetShape();
    shape.push_back(m_flMaxU);
    shape.push_back(m_flMaxV);
    return {shape,
            m_MaterialName.empty() ? "materials/tools/modeldoc_default_mesh.kmat" : m_MaterialName,
            m_ParentBoneName};
}

void CModelDocRenderPrimitive::RebuildMesh() {
    const Source_t source = GetSource();
    // Before the node is in a document nothing is built or recorded, so the first call after it is
    // added does the work.
    if (!GetDocument() || source == m_MeshSource) return;
    m_MeshSource = source;
    m_Mesh = BuildMesh({.maxU = m_flMaxU, .maxV = m_flMaxV, .material = source.material, .bone = source.bone});
}

void CModelDocRenderPrimitive::OnMembersChanged(bool byUndo) {
    // An empty source never equals a real one, whose shape holds at least U and V, so this forces
    // a rebuild.
    if (byUndo) m_MeshSource = {}; // what is undone may have mirrored the mesh alone
    RebuildMesh();
}

CPolygonMeshData CModelDocRenderPrimitiveBox::BuildMesh(const RenderPrimitiveLook_t& look) const {
    return BuildBoxRenderPrimitive({}, m_vDimensions, m_nNumSegmentsX, m_nNumSegmentsY, m_nNumSegmentsZ, look);
}

CPolygonMeshData CModelDocRenderPrimitiveSphere::BuildMesh(const RenderPrimitiveLook_t& look) const {
    return BuildSphereRenderPrimitive({}, m_flRadius, m_nNumSegmentsU, m_nNumSegmentsV, look);
}

// --- Its place ------------------------------------------------------------------------------------------

static matrix3x4_t GetMatrix(const CTransform& transform) {
    return QuaternionMatrixUniformScale(transform.orientation, transform.position, transform.scale);
}

void CModelDocRenderPrimitive::GetTransform(matrix3x4_t* out) const {
    *out = {};
    // Without a document the result stays all zeros, which is not an identity matrix.
    if (!GetDocument()) return;
    CTransform bone;
    FindBoneTransform(GetDocument(), m_ParentBoneName.Get(), &bone);
    *out = GetMatrix(ConcatCTransforms(bone, {m_vOrigin, 1, AngleQuaternion(m_vAngles)}));
}

void CModelDocRenderPrimitive::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    // Needs the bone as it was before the skeleton is converted, since the new bone is worked out
    // here from the old one. The world place is also taken before any member changes.
    CTransform bone;
    const bool hasBone = FindBoneTransform(GetDocument(), m_ParentBoneName.Get(), &bone);
    const CTransform world = ConcatCTransforms(bone, {m_vOrigin, 1, AngleQuaternion(m_vAngles)});
    MarkModified();
    // Sizes can't be negative, so only the amount of the scale goes into the shape; mirroring is
    // left to the mesh below.
    ScaleShape(std::abs(settings.m_flScale));
    // Scaling may push a size below its limit, such as a radius under 0.001. The source is taken
    // after this, so that it matches the members as they stay.
    LimitModelNodeMembers(*this);
    m_MeshSource = GetSource();
    const CTransform newBone = hasBone ? settings.TransformCTransform(bone) : CTransform();
    const CTransform newWorld = settings.TransformCTransform(world, false);
    // Undoing the new bone's transform turns the new world place back into an origin and angles
    // relative to that bone.
    const CTransform local = ConcatCTransforms(InvertCTransform(newBone), newWorld);
    m_vOrigin = local.position;
    m_vAngles = QuaternionAngles(local.orientation);

    // Only the mesh can be mirrored: its texture is.
    matrix3x4_t matrix, toLocal = GetMatrix(InvertCTransform(newWorld));
    // Read from the right, a vertex goes from the old local space to the world, is scaled and
    // mirrored there, and comes back into the new local space.
    ConcatTransforms(settings.GetScaleMatrix(), GetMatrix(world), matrix);
    ConcatTransforms(toLocal, matrix, matrix);
    TransformPolygonMeshData(m_Mesh, matrix);
    // Mirroring along one axis reverses the order of the vertices, which would leave the faces
    // inside out.
    if (settings.FlipsWinding()) m_Mesh.FlipAllFaces();
}

// --- For the editor -------------------------------------------------------------------------------------

#define PLACE "transform = { bone_key = \"parent_bone\" origin_key = \"origin\" angles_key = \"angles\" }"

void CModelDocRenderPrimitive::CreateHelpers(IModelDocHelperFactory& factory) {
    // The keys in PLACE have to match the field keys in the header, or the helper won't follow the
    // node.
    AddHelper(factory, "mesh", HelperParameters("{ " PLACE " }"));
    AddHelper(factory, "locator_axis", HelperParameters("{ " PLACE " }"));
}

bool CModelDocRenderPrimitive::GetPreviewTitle(CUtlString* title) const {
    title->Format("Viewing RenderPrimitive: %s", GetTypeName());
    return true;
}

void CModelDocRenderPrimitive::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAttributePickerWizardStep(steps, "Pick the parent bone:", "parent_bone", REFERENCE_BONE, true);
}

void CModelDocRenderPrimitiveBox::CreateHelpers(IModelDocHelperFactory& factory) {
    CModelDocRenderPrimitive::CreateHelpers(factory);
    AddHelper(factory, "box", HelperParameters("{ " PLACE " dimensions_key = \"dimensions\" draw_surface = false }"));
}

void CModelDocRenderPrimitiveBox::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // Steps are appended, so the name is asked for before the base class adds the bone.
    AddWizardStep(steps, "New box mesh name:", "name_prompt");
    CModelDocRenderPrimitive::GetCreationWizardSteps(steps);
}

void CModelDocRenderPrimitiveSphere::CreateHelpers(IModelDocHelperFactory& factory) {
    CModelDocRenderPrimitive::CreateHelpers(factory);
    AddHelper(factory, "sphere", HelperParameters("{ " PLACE " radius_key = \"radius\" draw_surface = false }"));
}

void CModelDocRenderPrimitiveSphere::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New sphere mesh name:", "name_prompt");
    CModelDocRenderPrimitive::GetCreationWizardSteps(steps);
}
