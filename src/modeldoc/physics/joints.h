/*
 * Declares the nodes that tie two physics bodies together and the markup node that adjusts one
 * body. Each FIELD row binds a member to its default, its key in model files and its look in the
 * editor. Bodies are linked by name, not by pointer, so a joint holds no ownership and its names
 * are looked up when needed. GetPlaces hands out pointers to the positions and angles together
 * with the bone they are relative to, which lets shared code move them without knowing the node
 * type. The joint kinds add limits, friction or springs to the two body names and the anchor of
 * their base class.
 */
#pragma once
// Joints between the bodies of a model, and settings of single bodies. A body has the name of its bone (shapes.h).

#include "mathlib/decl_types.h"
#include "modeldoc/nodefields.h"
#include "modeldoc/placement.h"

class CModelDocPhysicsBodyMarkup final : public CModelDocNode {
public:
    // The accepted ranges are open at the top but not at the bottom: mass and damping start at 0
    // and the inertia scale at 1, so an inertia scale of 0.5 lies outside its range. The center of
    // mass has a switch of its own because a zero vector is a valid position and can't mean "not
    // set".
    FIELDS(CModelDocPhysicsBodyMarkup)
    FIELD(CUtlString, m_TargetBody, {}, .key = "target_body", .label = "Target Body", .editor = EDIT_PHYSICS_BODY)
    FIELD(float, m_flMassOverride, 0, .key = "mass_override", .label = "Mass Override", .accept = LIMITED(0, FLT_MAX))
    FIELD(float, m_flInertiaScale, 1, .key = "inertia_scale", .label = "Inertia Scale", .accept = LIMITED(1, FLT_MAX))
    FIELD(float, m_flLinearDamping, 0, .key = "linear_damping", .label = "Linear Damping",
          .accept = LIMITED(0, FLT_MAX))
    FIELD(float, m_flAngularDamping, 0, .key = "angular_damping", .label = "Angular Damping",
          .accept = LIMITED(0, FLT_MAX))
    FIELD(bool, m_bUseMassCenterOverride, false, .key = "use_mass_center_override", .label = "Override Center Of Mass")
    FIELD(Vector, m_vMassCenterOverride, {}, .key = "mass_center_override", .label = "Center Of Mass")
    END_FIELDS

    ModelDocPlaces_t GetPlaces() override {
        // The mass center is relative to the bone of the target body. The result points into this
        // node, so it must not be used after the node is gone.
        return {ModelDocPlacement::OfBone(*this, m_TargetBody.Get()), {&m_vMassCenterOverride}};
    }
    const char* GetTargetName() const override { return m_TargetBody.Get(); }
    void SetTargetName(const char* name) override { Set(&CModelDocPhysicsBodyMarkup::m_TargetBody, name); }
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    bool GetDisplayText(CUtlString* text, int column) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// The anchor is relative to the bone of the parent body.
class CModelDocBasePhysicsJoint : public CModelDocNode {
public:
    // Both names are compared with the parent bone of shapes, ignoring case, by
    // CModelDocBasePhysicsShape::IsReferencedByAny. A match at either end makes the joint a user
    // of that body.
    FIELDS(CModelDocBasePhysicsJoint)
    FIELD(CUtlString, m_ParentBody, {}, .key = "parent_body", .label = "Parent Body",
          .editor = EDIT_PARENT_PHYSICS_BODY)
    FIELD(CUtlString, m_ChildBody, {}, .key = "child_body", .label = "Child Body", .editor = EDIT_PHYSICS_BODY)
    FIELD(Vector, m_vAnchorOrigin, {}, .key = "anchor_origin", .label = "Anchor Origin")
    FIELD(QAngle, m_aAnchorAngles, {}, .key = "anchor_angles", .label = "Anchor Angles")
    FIELD(bool, m_bCollisionEnabled, false, .key = "collision_enabled", .label = "Collision Enabled")
    END_FIELDS

    CTransform GetAnchorTransform() const; // in the model
    ModelDocPlaces_t GetPlaces() override {
        // Just the parent body sets the frame; the child plays no part in it. The same numbers
        // therefore mean another place under another parent: an anchor at x = 1 is at 11 in the
        // model below an unrotated bone at 10, and at 21 below one at 20.
        return {ModelDocPlacement::OfBone(*this, m_ParentBody.Get()), {&m_vAnchorOrigin}, &m_aAnchorAngles};
    }
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// --- Kinds. Those without settings of their own are rows of joints.cpp ------------------------------------

class CModelDocPhysicsJoint_Conical final : public CModelDocBasePhysicsJoint {
public:
    // Swing and twist have separate switches, so a limit of 0 can be told from no limit. For the
    // swing, .min and .max differ from the accepted range: 120 is above the .max of 90 but still
    // within the accepted 0 to 180. The twist angles lie on either side of 0 and have no accepted
    // range of their own.
    FIELDS(CModelDocPhysicsJoint_Conical)
    FIELD(float, m_flFriction, 0, .key = "friction", .label = "Friction")
    FIELD(bool, m_bEnableSwingLimit, false, .key = "enable_swing_limit", .label = "Enable Swing Limit")
    FIELD(float, m_flSwingLimit, 0, .key = "swing_limit", .label = "Swing Limit", .min = 0, .max = 90,
          .accept = LIMITED(0, 180))
    FIELD(QAngle, m_SwingOffsetAngle, {}, .key = "swing_offset_angle", .label = "Swing Offset Angle")
    FIELD(bool, m_bEnableTwistLimit, false, .key = "enable_twist_limit", .label = "Enable Twist Limit")
    FIELD(float, m_flMinTwistAngle, 0, .key = "min_twist_angle", .label = "Min Twist Angle", .min = -90, .max = 0)
    FIELD(float, m_flMaxTwistAngle, 0, .key = "max_twist_angle", .label = "Max Twist Angle", .min = 0, .max = 90)
    END_FIELDS

    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    void CreateHelpers(IModelDocHelperFactory& factory) override;
};

// Turns about the Z axis of the anchor.
class CModelDocPhysicsJoint_Revolute final : public CModelDocBasePhysicsJoint {
public:
    // The angles are signed, with the minimum at or below 0 and the maximum at or above it, so a
    // range kept to these bounds contains the anchor's own angle.
    FIELDS(CModelDocPhysicsJoint_Revolute)
    FIELD(float, m_flFriction, 0, .key = "friction", .label = "Friction", .min = 0, .max = 10)
    FIELD(bool, m_bEnableLimit, false, .key = "enable_limit", .label = "Enable Limit")
    FIELD(float, m_flMinAngle, 0, .key = "min_angle", .label = "Min Angle", .min = -180, .max = 0)
    FIELD(float, m_flMaxAngle, 0, .key = "max_angle", .label = "Max Angle", .min = 0, .max = 180)
    END_FIELDS

    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    void CreateHelpers(IModelDocHelperFactory& factory) override;
};

class CModelDocPhysicsJoint_Prismatic final : public CModelDocBasePhysicsJoint {
public:
    // The limits are distances, not angles: -256 to 0 on one side and 0 to 256 on the other.
    FIELDS(CModelDocPhysicsJoint_Prismatic)
    FIELD(float, m_flFriction, 0, .key = "friction", .label = "Friction", .min = 0, .max = 10)
    FIELD(bool, m_bEnableLimit, false, .key = "enable_limit", .label = "Enable Limit")
    FIELD(float, m_flMinOffset, 0, .key = "min_offset", .label = "Min Offset", .min = -256, .max = 0)
    FIELD(float, m_flMaxOffset, 0, .key = "max_offset", .label = "Max Offset", .min = 0, .max = 256)
    END_FIELDS
};

class CModelDocPhysicsJoint_Weld final : public CModelDocBasePhysicsJoint {
public:
    // The key of the linear frequency has to keep its spelling, or values in existing files would
    // no longer be found. The wheel joint spells its key differently, so the two rows can't be
    // merged into a shared one.
    FIELDS(CModelDocPhysicsJoint_Weld)
    FIELD(float, m_flLinearFrequency, 0, .key = "linear_freqeuncy", .label = "Linear Frequency", // as files have it
          .min = 0, .max = 30)
    FIELD(float, m_flLinearDampingRatio, 0, .key = "linear_damping_ratio", .label = "Linear Damping Ratio", .min = 0,
          .max = 2)
    FIELD(float, m_flMaxForce, 0, .key = "max_force", .label = "Max Force")
    FIELD(float, m_flAngularFrequency, 0, .key = "angular_frequency", .label = "Angular Frequency", .min = 0, .max = 30)
    FIELD(float, m_flAngularDampingRatio, 0, .key = "angular_damping_ratio", .label = "Angular Damping Ratio", .min = 0,
          .max = 2)
    FIELD(float, m_flMaxTorque, 0, .key = "max_torque", .label = "Max Torque")
    END_FIELDS
};

class CModelDocPhysicsJoint_Wheel final : public CModelDocBasePhysicsJoint {
public:
    // The suspension offsets are PROP rows with a getter and a setter because each depends on the
    // other. The steering angles can do with plain fields: their accepted ranges, -90 to 0 and 0
    // to 90, meet at 0 and can't cross.
    FIELDS(CModelDocPhysicsJoint_Wheel)
    FIELD(float, m_flLinearFrequency, 0, .key = "linear_frequency", .label = "Linear Frequency", .min = 0, .max = 30)
    FIELD(float, m_flLinearDampingRatio, 0, .key = "linear_damping_ratio", .label = "Linear Damping Ratio", .min = 0,
          .max = 2)
    FIELD(bool, m_bEnableSuspensionLimit, false, .key = "enable_suspension_limit", .label = "Enable Suspension Limit")
    PROP(float, "min_suspension_offset", GetMinSuspensionOffset, SetMinSuspensionOffset,
         .label = "Min Suspension Offset", .min = -100, .max = 0)
    PROP(float, "max_suspension_offset", GetMaxSuspensionOffset, SetMaxSuspensionOffset,
         .label = "Max Suspension Offset", .min = 0, .max = 100)
    FIELD(bool, m_bEnableSteeringLimit, false, .key = "enable_steering_limit", .label = "Enable Steering Limit")
    FIELD(float, m_flMinSteeringAngle, 0, .key = "min_steering_angle", .label = "Min Steering Angle", .min = -90,
          .max = 0, .accept = LIMITED(-90, 0))
    FIELD(float, m_flMaxSteeringAngle, 0, .key = "max_steering_angle", .label = "Max Steering Angle", .min = 0,
          .max = 90, .accept = LIMITED(0, 90))
    FIELD(float, m_flSpinAxisFriction, 0, .key = "spin_axis_friction", .label = "Spin Axis Friction",
          .help = "Friction that resists motion about the spin axis. Ignored by drivable vehicles.", .min = 0,
          .max = 10, .accept = LIMITED(0, FLT_MAX))
    END_FIELDS

    // Setting one moves the other where they would cross.
    float GetMinSuspensionOffset() const { return m_flMinSuspensionOffset; }
    float GetMaxSuspensionOffset() const { return m_flMaxSuspensionOffset; }
    void SetMinSuspensionOffset(float offset);
    void SetMaxSuspensionOffset(float offset);

private:
    // Private, unlike the other settings, so that code outside has to use the setters that keep
    // the minimum from passing the maximum. Both start at 0, which meets that rule.
    float m_flMinSuspensionOffset = 0, m_flMaxSuspensionOffset = 0;
};
