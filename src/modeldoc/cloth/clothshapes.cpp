/*
 * Registers the cloth collision shapes and gives them their editor side: display text, automatic
 * names, a wizard step for the bone, and helpers to handle them in a view. The base class does the
 * common part and asks the derived class for its wording through GetKind. The helpers refer to
 * attributes by key, which ties the texts here to the FIELD entries in the header.
 */
#include "modeldoc/cloth/clothshapes.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/modeldoc.h"

// The base is abstract and only lends its parents and traits a place to be declared; the shapes
// that can be created name it as their base.
MODEL_NODE(ClothShape, CModelDocClothShape, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .parents = {"ClothShapeList", "Softbody", "ClothVertexMap", "ClothBaggy", "ClothCollisionGroup"},
           .traits = MODELDOC_TRAIT_6, .secondParents = {"Softbody"})
MODEL_NODE(ClothShapeCapsule, CModelDocClothShapeCapsule, CModelDocClothShape, .icon = "cloth_capsule",
           .description = "A capsule shape which cloth collides with.", .replacements = {"ClothShapeReplacements"})
MODEL_NODE(ClothShapeSphere, CModelDocClothShapeSphere, CModelDocClothShape, .icon = "cloth_sphere",
           .description = "A sphere shape which cloth collides with.", .replacements = {"ClothShapeReplacements"})
MODEL_NODE(ClothShapeBox, CModelDocClothShapeBox, CModelDocClothShape, .icon = "cloth_box",
           .description = "A box shape which cloth collides with.", .replacements = {"ClothShapeReplacements"})

bool CModelDocClothShape::GetDisplayText(CUtlString* text, int) const {
    *text = DescribeOnBone(GetKind().text, m_ParentBoneName);
    return true;
}

void CModelDocClothShape::ApplyAutomaticName() {
    // A capsule on the bone "spine" is called "spine_clothCapsule". The joined text is made valid
    // before it is used, as a bone's name may not suit a node.
    const CUtlString name = m_ParentBoneName + "_" + GetKind().nameEnding;
    // Without a document the node keeps its name.
    if (GetDocument()) GetDocument()->RenameNode(this, MakeValidModelDocName(name).Get());
}

void CModelDocClothShape::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAttributePickerWizardStep(steps, "Pick the target bone:", "parent_bone", REFERENCE_BONE, true);
}

void CModelDocClothShapeCapsule::CreateHelpers(IModelDocHelperFactory& factory) {
    // Each *_key value has to equal the key of a FIELD of the capsule or its base. A renamed key
    // must be changed here too, and the compiler won't notice if it isn't.
    AddHelper(factory,
              "capsule",
              HelperParameters(R"({ independent_radii = true is_cloth_collider = true radius0_key = "radius0"
                  radius1_key = "radius1" point0_key = "point0" point1_key = "point1"
                  transform = { bone_key = "parent_bone" is_cloth_collider = true } })"));
}

void CModelDocClothShapeSphere::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(
        factory, "sphere", HelperParameters(R"({ is_cloth_collider = true radius_key = "radius" center_key = "center"
                  transform = { bone_key = "parent_bone" is_cloth_collider = true } })"));
}

void CModelDocClothShapeBox::CreateHelpers(IModelDocHelperFactory& factory) {
    // Unlike the capsule and the sphere, the box has angles, so its transform names an origin and
    // angles besides the bone.
    const KeyValues3 parameters = HelperParameters(
        R"({ transform = { bone_key = "parent_bone" origin_key = "origin" angles_key = "angles"
                           is_cloth_collider = true }
             is_cloth_collider = true dimensions_key = "dimensions" draw_surface = true })");
    // Both helpers share the parameters, so the axes are drawn with the same transform as the box.
    AddHelper(factory, "box", parameters);
    AddHelper(factory, "locator_axis", parameters);
}
