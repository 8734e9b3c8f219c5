/*
 * Places bones in model space: a bone's local transform is concatenated onto that of its parent
 * bone, recursively up to a bone without one. The world matrix is made from that result. Nothing
 * is cached, so a world query climbs the chain again.
 */
#include "modeldoc/bone.h"

#include "mathlib/quaternion.h"
#include "modeldoc/editorsupport.h"

#include <cmath>

MODEL_NODE(Transform, CModelDocTransform, CModelDocNode, .kind = MODELDOC_ABSTRACT)
PLAIN_MODEL_NODE(AbsoluteTransform, "Transform", .kind = MODELDOC_ABSTRACT)
MODEL_NODE(Bone, CModelDocBone, CModelDocTransform, .names = NAMES_BONE, .reference = REFERENCE_BONE,
           .parents = {"Skeleton", "Bone"}, .icon = "bone", .description = "Skeleton component.",
           .traits = MODELDOC_TRAIT_1, .replacements = {"BoneReplacements"})

CTransform CModelDocTransform::GetLocalTransform() const { return {m_vOrigin, m_flScale, AngleQuaternion(m_vAngles)}; }

CModelDocBone* CModelDocBone::GetParentBone() const {
    return dynamic_cast<CModelDocBone*>(FindAncestorOfClass("Bone"));
}

CTransform CModelDocBone::GetParentWorldTransform() const {
    const CModelDocBone* parent = GetParentBone();
    return parent ? parent->GetWorldTransform() : CTransform();
}

// GetParentWorldTransform calls this method on the parent, so the recursion ends at a bone without
// a parent bone, whose local transform is its world transform.
CTransform CModelDocBone::GetWorldTransform() const {
    return GetParentBone() ? ConcatCTransforms(GetParentWorldTransform(), GetLocalTransform()) : GetLocalTransform();
}

matrix3x4_t CModelDocBone::GetWorldMatrix() const {
    const CTransform world = GetWorldTransform();
    matrix3x4_t matrix = TransformMatrix(world.orientation, VectorAligned(world.position));
    // Only columns 0 to 2 are scaled. Column 3 holds the position: with a scale of 2 the axes
    // double in length and the bone stays where it is.
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) matrix[row][column] *= world.scale;
    return matrix;
}

// A bone below another follows when that one moves. Adding the delta here too would move it twice.
void CModelDocBone::Translate(const Vector& delta) {
    if (!GetParentBone()) SetOrigin(m_vOrigin + delta);
}

void CModelDocBone::CreateHelpers(IModelDocHelperFactory& factory) {
    KeyValues3 parameters(KV3BasicType::Table);
    parameters.SetMemberBool("is_bone_node", true);
    AddHelper(factory, "bone", parameters);
}

void CModelDocBone::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New bone name:", "name_prompt");
}

// Columns count from 0. For others the text is left untouched.
bool CModelDocBone::GetDisplayText(CUtlString* text, int column) const {
    if (column != 1) return false;
    *text = m_DisplayNote;
    return true;
}
