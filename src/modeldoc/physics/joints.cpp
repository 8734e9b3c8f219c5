/*
 * Declares the node types for physics body markup and joints, and gives them editor helpers,
 * display texts and their behaviour under scaling and mirroring. A joint ties a parent body to a
 * child body at an anchor, which is stored relative to the parent's bone. The base class handles
 * the anchor's helper and the display text; joints with more to show call it first and then add a
 * helper of their own. Limits are kept as ranges whose minimum doesn't exceed the maximum, both
 * when mirrored and when set through the wheel's setters.
 */
#include "modeldoc/physics/joints.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/placement.h"

MODEL_NODE(PhysicsBodyMarkup, CModelDocPhysicsBodyMarkup, CModelDocNode, .parents = {"PhysicsBodyMarkupList"},
           .icon = "physics_body_markup", .description = "Physics body markup data", .traits = MODELDOC_TRAIT_6)
MODEL_NODE(BasePhysicsJoint, CModelDocBasePhysicsJoint, CModelDocNode, .kind = MODELDOC_ABSTRACT)

#define IN_JOINT_LIST(image, text)                                                                                     \
    .parents = {"PhysicsJointList"}, .icon = "physics_joint_" image, .description = text,                              \
    .replacements = {"PhysicsJointReplacements"}
PLAIN_MODEL_NODE(PhysicsJointNull, "BasePhysicsJoint", IN_JOINT_LIST("null", "Null physics joint."))
PLAIN_MODEL_NODE(PhysicsJointSpherical, "BasePhysicsJoint", IN_JOINT_LIST("spherical", "Spherical joint."))
MODEL_NODE(PhysicsJointConical, CModelDocPhysicsJoint_Conical, CModelDocBasePhysicsJoint,
           IN_JOINT_LIST("conical", "Conical joint."))
MODEL_NODE(PhysicsJointRevolute, CModelDocPhysicsJoint_Revolute, CModelDocBasePhysicsJoint,
           IN_JOINT_LIST("revolute", "Revolute joint."))
MODEL_NODE(PhysicsJointPrismatic, CModelDocPhysicsJoint_Prismatic, CModelDocBasePhysicsJoint,
           IN_JOINT_LIST("prismatic", "Prismatic joint."))
MODEL_NODE(PhysicsJointWeld, CModelDocPhysicsJoint_Weld, CModelDocBasePhysicsJoint,
           IN_JOINT_LIST("Weld", "Weld joint."))
MODEL_NODE(PhysicsJointWheel, CModelDocPhysicsJoint_Wheel, CModelDocBasePhysicsJoint,
           IN_JOINT_LIST("wheel", "Wheel joint."))

// --- Bodies ---------------------------------------------------------------------------------------------

void CModelDocPhysicsBodyMarkup::CreateHelpers(IModelDocHelperFactory& factory) {
    // The helper is given the names of attributes and not their values, so these strings must
    // match the keys of the node's fields. The last one ties the marker to the switch for the
    // override.
    AddHelper(factory,
              "locator_axis",
              HelperParameters(R"({ transform = { bone_key = "target_body" origin_key = "mass_center_override" }
                  enabled_key = "use_mass_center_override" })"));
}

bool CModelDocPhysicsBodyMarkup::GetDisplayText(CUtlString* text, int) const {
    *text = DescribeOnBone("PhysicsBodyMarkup", m_TargetBody);
    return true;
}

void CModelDocPhysicsBodyMarkup::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // Uses the same key as the helper above, so the picked body is also the one that the marker
    // follows.
    AddAttributePickerWizardStep(steps, "Pick the target body:", "target_body", REFERENCE_PHYSICS_BODY, true);
}

// --- All joints -----------------------------------------------------------------------------------------

#define ANCHOR R"(transform = { bone_key = "parent_body" origin_key = "anchor_origin" angles_key = "anchor_angles" })"

CTransform CModelDocBasePhysicsJoint::GetAnchorTransform() const {
    CTransform bone;
    FindBoneTransform(GetDocument(), m_ParentBody.Get(), &bone);
    // The bone comes first, since the anchor is given in its space. With an unrotated bone at (0,
    // 0, 10), an anchor origin of (1, 0, 0) ends up at (1, 0, 10). The other order would turn the
    // bone about the anchor.
    return ConcatCTransforms(bone, {m_vAnchorOrigin, 1, AngleQuaternion(m_aAnchorAngles)});
}

void CModelDocBasePhysicsJoint::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "locator_axis", HelperParameters("{" ANCHOR "}"));
}

bool CModelDocBasePhysicsJoint::GetDisplayText(CUtlString* text, int) const {
    // The parent stands before the child: bodies "arm" and "hand" read as "arm:hand".
    text->Format("%s - %s:%s", GetTypeName(), m_ParentBody.Get(), m_ChildBody.Get());
    return true;
}

// --- Kinds ----------------------------------------------------------------------------------------------

// In a mirror, things turn the other way round.
static void MirrorRange(const CScaleAndMirrorSettings& settings, float& min, float& max) {
    // Both ends change sign and trade places, so -10 to 30 becomes -30 to 10. std::exchange()
    // stores the negated old minimum in `max` and returns the old maximum, so neither value is
    // lost.
    if (settings.FlipsWinding()) min = -std::exchange(max, -min);
    // Also puts a range in order that was entered backwards, even if nothing is mirrored: 30 to
    // -10 becomes -10 to 30.
    if (min > max) std::swap(min, max);
}

void CModelDocPhysicsJoint_Conical::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    // Taken before the base class applies the settings, because the swing offset is relative to
    // the anchor as it was until now. Read after that call, the anchor could already have changed.
    const CTransform anchor = GetAnchorTransform();
    CModelDocBasePhysicsJoint::ApplyScaleAndMirror(settings);
    m_SwingOffsetAngle = settings.TransformQAngleRelativeToParent(anchor, m_SwingOffsetAngle, false);
    // Only the twist has two ends to exchange. The swing limit is a single angle and stays as it
    // is.
    MirrorRange(settings, m_flMinTwistAngle, m_flMaxTwistAngle);
}

void CModelDocPhysicsJoint_Conical::CreateHelpers(IModelDocHelperFactory& factory) {
    // Keeps the axis marker of the base class. The cone is added at the same place, as both use
    // ANCHOR.
    CModelDocBasePhysicsJoint::CreateHelpers(factory);
    AddHelper(factory,
              "physicsjoint_cone",
              HelperParameters("{" ANCHOR R"(enable_swing_limit = "enable_swing_limit" swing_limit = "swing_limit"
                  swing_offset_angle = "swing_offset_angle" enable_twist_limit = "enable_twist_limit"
                  min_twist_angle = "min_twist_angle" max_twist_angle = "max_twist_angle" })"));
}

void CModelDocPhysicsJoint_Revolute::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    CModelDocBasePhysicsJoint::ApplyScaleAndMirror(settings);
    // The hinge has no angles besides its range, so unlike the conical joint it doesn't need the
    // old anchor.
    MirrorRange(settings, m_flMinAngle, m_flMaxAngle);
}

void CModelDocPhysicsJoint_Revolute::CreateHelpers(IModelDocHelperFactory& factory) {
    CModelDocBasePhysicsJoint::CreateHelpers(factory);
    AddHelper(factory,
              "physicsjoint_hinge",
              HelperParameters("{" ANCHOR R"(enable_limit = "enable_limit" min_angle = "min_angle"
                  max_angle = "max_angle" })"));
}

// Raises the maximum if necessary, so that the range never turns round: with 0 to 5, a minimum of
// 8 gives 8 to 8.
void CModelDocPhysicsJoint_Wheel::SetMinSuspensionOffset(float offset) {
    MarkModified();
    m_flMinSuspensionOffset = offset;
    m_flMaxSuspensionOffset = std::max(m_flMaxSuspensionOffset, offset);
}

// The counterpart, which lowers the minimum: with 0 to 5, a maximum of -2 gives -2 to -2. A valid
// pair can be set in either order; if the two contradict each other, the later call decides both
// ends.
void CModelDocPhysicsJoint_Wheel::SetMaxSuspensionOffset(float offset) {
    MarkModified();
    m_flMaxSuspensionOffset = offset;
    m_flMinSuspensionOffset = std::min(m_flMinSuspensionOffset, offset);
}
