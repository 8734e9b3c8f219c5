/*
 * Describes one jiggle bone as a node of the model document: the root bone, the type, switches for
 * constraints and springs, and the numbers that belong to them. The list between FIELDS and
 * END_FIELDS ties members to their keys and labels, with defaults and conditions for showing them.
 * The name of the root bone links the methods: the target name is that field, and GetPlaces looks
 * up the placement by it at each call. Scaling and mirroring is split in two, as the points are
 * handed out through GetPlaces while ApplyScaleAndMirror deals with the limits.
 */
#pragma once
// A bone that swings and springs by itself while the model moves. Games do that with cloth.

#include "mathlib/decl_types.h"
#include "modeldoc/placement.h"

// Angles are in degrees, the points in the space of the bone.
class CModelDocJiggleBone final : public CModelDocNode {
public:
    // Hooks for the field "jiggle_type", which itself is a plain number that starts at 0. They are
    // static, so one set serves all nodes of this class.
    static const ToolAttrHooks kTypes;

    // The keys don't always follow the member names, for example m_flBaseMinLeft goes with
    // "base_left_min", so renaming a member must leave its key alone. The four cloth layers are
    // shown only while m_bHasCollision is set, which is why that field carries a dirty flag for
    // the shown attributes. Hiding a layer doesn't change its value: all four start as true, so
    // turning collision on for a new node begins with all layers on. The second point starts 10
    // units along X from the bone, and both radii start at 1.
    FIELDS(CModelDocJiggleBone)
    FIELD(CUtlString, m_jiggleRootBone, {}, .key = "jiggle_root_bone", .label = "Jiggle Root Bone", .editor = EDIT_BONE)
    FIELD(int32_t, m_nJiggleType, 0, .key = "jiggle_type", .label = "Jiggle Type", .editor = EDIT_CHOICES,
          .hooks = &kTypes)
    FIELD(bool, m_bHasYawConstraint, false, .key = "has_yaw_constraint", .label = "Has Yaw Constraint")
    FIELD(bool, m_bHasPitchConstraint, false, .key = "has_pitch_constraint", .label = "Has Pitch Constraint")
    FIELD(bool, m_bHasAngleConstraint, false, .key = "has_angle_constraint", .label = "Has Angle Constraint")
    FIELD(bool, m_bHasBaseSpring, false, .key = "has_base_spring", .label = "Has Base Spring")
    FIELD(bool, m_bAllowFlexLength, false, .key = "allow_flex_length", .label = "Allow Flex Length")
    FIELD(bool, m_bInvertAxes, false, .key = "invert_axes", .label = "Invert Axes")
    FIELD(bool, m_bHasCollision, false, .key = "has_collision", .label = "Has Collision",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(bool, m_bClothCollisionLayer0, true, .key = "cloth_collision_layer0", .label = "Cloth Collision Layer 0",
          .state = STATE(self.m_bHasCollision ? Editable : Hidden))
    FIELD(bool, m_bClothCollisionLayer1, true, .key = "cloth_collision_layer1", .label = "Cloth Collision Layer 1",
          .state = STATE(self.m_bHasCollision ? Editable : Hidden))
    FIELD(bool, m_bClothCollisionLayer2, true, .key = "cloth_collision_layer2", .label = "Cloth Collision Layer 2",
          .state = STATE(self.m_bHasCollision ? Editable : Hidden))
    FIELD(bool, m_bClothCollisionLayer3, true, .key = "cloth_collision_layer3", .label = "Cloth Collision Layer 3",
          .state = STATE(self.m_bHasCollision ? Editable : Hidden))
    FIELD(float, m_flLength, 5, .key = "length", .label = "Length")
    FIELD(float, m_flTipMass, 0, .key = "tip_mass", .label = "Tip Mass")
    FIELD(float, m_flAngleLimit, 0, .key = "angle_limit", .label = "Angle Limit")
    FIELD(float, m_flMinYaw, 0, .key = "min_yaw", .label = "Min Yaw")
    FIELD(float, m_flMaxYaw, 0, .key = "max_yaw", .label = "Max Yaw")
    FIELD(float, m_flYawFriction, 0, .key = "yaw_friction", .label = "Yaw Friction")
    FIELD(float, m_flYawBounce, 0, .key = "yaw_bounce", .label = "Yaw Bounce")
    FIELD(float, m_flMinPitch, 0, .key = "min_pitch", .label = "Min Pitch")
    FIELD(float, m_flMaxPitch, 0, .key = "max_pitch", .label = "Max Pitch")
    FIELD(float, m_flPitchFriction, 0, .key = "pitch_friction", .label = "Pitch Friction")
    FIELD(float, m_flPitchBounce, 0, .key = "pitch_bounce", .label = "Pitch Bounce")
    FIELD(float, m_flBaseMass, 0, .key = "base_mass", .label = "Base Mass")
    FIELD(float, m_flBaseStiffness, 0, .key = "base_stiffness", .label = "Base Stiffness")
    FIELD(float, m_flBaseDamping, 0, .key = "base_damping", .label = "Base Damping")
    FIELD(float, m_flBaseMinLeft, 0, .key = "base_left_min", .label = "Base Left Minimum")
    FIELD(float, m_flBaseMaxLeft, 0, .key = "base_left_max", .label = "Base Left Maximum")
    FIELD(float, m_flBaseLeftFriction, 0, .key = "base_left_friction", .label = "Base Left Friction")
    FIELD(float, m_flBaseMinUp, 0, .key = "base_up_min", .label = "Base Up Minimum")
    FIELD(float, m_flBaseMaxUp, 0, .key = "base_up_max", .label = "Base Up Maximum")
    FIELD(float, m_flBaseUpFriction, 0, .key = "base_up_friction", .label = "Base Up Friction")
    FIELD(float, m_flBaseMinForward, 0, .key = "base_forward_min", .label = "Base Forward Minimum")
    FIELD(float, m_flBaseMaxForward, 0, .key = "base_forward_max", .label = "Base Forward Maximum")
    FIELD(float, m_flBaseForwardFriction, 0, .key = "base_forward_friction", .label = "Base Forward Friction")
    FIELD(float, m_flYawStiffness, 0, .key = "yaw_stiffness", .label = "Flex Yaw Stiffness")
    FIELD(float, m_flYawDamping, 0, .key = "yaw_damping", .label = "Flex Yaw Damping")
    FIELD(float, m_flPitchStiffness, 0, .key = "pitch_stiffness", .label = "Flex Pitch Stiffness")
    FIELD(float, m_flPitchDamping, 0, .key = "pitch_damping", .label = "Flex Pitch Damping")
    FIELD(float, m_flAlongStiffness, 0, .key = "along_stiffness", .label = "Flex Along Stiffness")
    FIELD(float, m_flAlongDamping, 0, .key = "along_damping", .label = "Flex Along Damping")
    FIELD(float, m_flRadius0, 1, .key = "radius0", .label = "Radius0")
    FIELD(float, m_flRadius1, 1, .key = "radius1", .label = "Radius1")
    FIELD(Vector, m_vPoint0, {}, .key = "point0", .label = "Point 0")
    FIELD(Vector, m_vPoint1, Vector(10, 0, 0), .key = "point1", .label = "Point 1")
    END_FIELDS

    const char* GetTargetName() const override { return m_jiggleRootBone.Get(); }
    // Changes the same field that GetTargetName returns, but through Set with a pointer to the
    // member instead of a plain assignment. Keep it that way, so that the change takes the same
    // path as other changes made with Set.
    void SetTargetName(const char* name) override { Set(&CModelDocJiggleBone::m_jiggleRootBone, name); }
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    // Hands out pointers to the points of this node, not copies, so whoever gets them can change
    // the points in place. They hold only as long as the node does.
    ModelDocPlaces_t GetPlaces() override {
        // The placement is that of the root bone as it is named now. After SetTargetName the same
        // points belong to the space of another bone, and their numbers stay as they were.
        return {ModelDocPlacement::OfBone(*this, m_jiggleRootBone.Get()), {&m_vPoint0, &m_vPoint1}};
    }
    // The two points are left to the places from GetPlaces. Converting them here too would apply
    // the scale twice.
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override; // only its limits
};
