/*
 * Describes two kinds of link between a pair of bodies, both of which name the bodies by 16-bit
 * number. A constraint keeps its settings in one KPhysXConstraintParams_t. A joint has a type, a
 * frame on each body, and switches that tell which of its limits and motors count.
 */
#pragma once
// What holds the bodies of a model's physics together. The values are the physics library's; nobody checks them here.

#include "mathlib/decl_types.h"
#include "schemalib/decl.h"

// --- Constraints ----------------------------------------------------------------------------------------

// Each is the number of a bit in KPhysXConstraintParams_t::m_nFlags.
#define CONSTRAINT_FLAG_BITS(ROW)                                                                                      \
    ROW(FLAG0_SHIFT_INTERPENETRATE, 0)                                                                                 \
    ROW(FLAG0_SHIFT_CONSTRAIN, 1)                                                                                      \
    ROW(FLAG0_SHIFT_BREAKABLE_FORCE, 2)                                                                                \
    ROW(FLAG0_SHIFT_BREAKABLE_TORQUE, 3)
// Shift before testing: FLAG0_SHIFT_BREAKABLE_TORQUE is 3, so its bit is 1 << 3 = 8, and an
// m_nFlags of 12 has both breakable bits, 4 and 8. As m_nFlags is an int8_t, bit 7 would be its
// sign.
ENUM(KPhysXConstraintParams_t_EnumFlags0_t, uint32_t, CONSTRAINT_FLAG_BITS)

struct KPhysXConstraintParams_t {
    using EnumFlags0_t = KPhysXConstraintParams_t_EnumFlags0_t;
    using Axes = std::array<QuaternionStorage, 2>;
    // Axes is an alias because the comma in std::array<QuaternionStorage, 2> would split the
    // macro's arguments; the parentheses around its default guard the commas there. The defaults
    // of m_axes and m_goalOrientation are all zeros, which is not the identity rotation, whose w
    // is 1, so don't take an unset one for no turn. The linear, twist low, twist high, swing 1 and
    // swing 2 limits each have the same four floats: value, restitution, spring and damping.
    FIELDS(KPhysXConstraintParams_t)
    FIELD(int8_t, m_nType)
    FIELD(int8_t, m_nTranslateMotion)
    FIELD(int8_t, m_nRotateMotion)
    FIELD(int8_t, m_nFlags)
    FIELD(Vector[2], m_anchor) // on each of the two bodies
    FIELD(Axes, m_axes, Axes({QuaternionStorage(0, 0, 0, 0), QuaternionStorage(0, 0, 0, 0)}))
    FIELD(float, m_maxForce)
    FIELD(float, m_maxTorque)
    FIELD(float, m_linearLimitValue)
    FIELD(float, m_linearLimitRestitution)
    FIELD(float, m_linearLimitSpring)
    FIELD(float, m_linearLimitDamping)
    FIELD(float, m_twistLowLimitValue)
    FIELD(float, m_twistLowLimitRestitution)
    FIELD(float, m_twistLowLimitSpring)
    FIELD(float, m_twistLowLimitDamping)
    FIELD(float, m_twistHighLimitValue)
    FIELD(float, m_twistHighLimitRestitution)
    FIELD(float, m_twistHighLimitSpring)
    FIELD(float, m_twistHighLimitDamping)
    FIELD(float, m_swing1LimitValue)
    FIELD(float, m_swing1LimitRestitution)
    FIELD(float, m_swing1LimitSpring)
    FIELD(float, m_swing1LimitDamping)
    FIELD(float, m_swing2LimitValue)
    FIELD(float, m_swing2LimitRestitution)
    FIELD(float, m_swing2LimitSpring)
    FIELD(float, m_swing2LimitDamping)
    FIELD(Vector, m_goalPosition)
    FIELD(QuaternionStorage, m_goalOrientation, QuaternionStorage(0, 0, 0, 0))
    FIELD(Vector, m_goalAngularVelocity)
    FIELD(float, m_driveSpringX)
    FIELD(float, m_driveSpringY)
    FIELD(float, m_driveSpringZ)
    FIELD(float, m_driveDampingX)
    FIELD(float, m_driveDampingY)
    FIELD(float, m_driveDampingZ)
    FIELD(float, m_driveSpringTwist)
    FIELD(float, m_driveSpringSwing)
    FIELD(float, m_driveSpringSlerp)
    FIELD(float, m_driveDampingTwist)
    FIELD(float, m_driveDampingSwing)
    FIELD(float, m_driveDampingSlerp)
    FIELD(int32_t, m_solverIterationCount)
    FIELD(float, m_projectionLinearTolerance)
    FIELD(float, m_projectionAngularTolerance)
    END_FIELDS
};

struct KPhysXConstraint2_t {
    // This m_nFlags is not the one that CONSTRAINT_FLAG_BITS numbers; that is m_params.m_nFlags.
    FIELDS(KPhysXConstraint2_t)
    FIELD(uint32_t, m_nFlags)
    FIELD(uint16_t, m_nParent) // bodies of the aggregate
    FIELD(uint16_t, m_nChild)
    FIELD(KPhysXConstraintParams_t, m_params)
    END_FIELDS
};

// --- Joints ---------------------------------------------------------------------------------------------

// Of KPhysXJoint_t::m_nType.
enum PhysicsJointType_t : uint16_t {
    // The values come from the order, from 0 here to 6 for JOINT_WELD, and m_nType stores the
    // number, so a new type can go only at the end.
    JOINT_NULL, // two bodies that don't collide
    JOINT_SPHERICAL,
    JOINT_CONICAL,
    JOINT_REVOLUTE, // turns about Z
    JOINT_PRISMATIC,
    JOINT_WHEEL,
    JOINT_WELD,
};

// JOINT_FLAGS_NONE is no bit, so compare with it; a test with & is false every time.
#define JOINT_FLAGS(ROW) ROW(JOINT_FLAGS_NONE, 0) ROW(JOINT_FLAGS_BODY1_FIXED, 1)
ENUM(KPhysXJoint_t_Flags_t, uint32_t, JOINT_FLAGS)

struct KPhysXRange_t {
    FIELDS(KPhysXRange_t)
    FIELD(float, m_flMin)
    FIELD(float, m_flMax)
    END_FIELDS
};

struct KPhysXJoint_t {
    using Flags_t = KPhysXJoint_t_Flags_t;
    // Each limit or motor comes after the bool that switches it on, since a range of 0 to 0 or a
    // target velocity of 0 is a setting like any other and can't mean off.
    FIELDS(KPhysXJoint_t)
    FIELD(uint16_t, m_nType)
    FIELD(uint16_t, m_nBody1)
    FIELD(uint16_t, m_nBody2)
    FIELD(uint16_t, m_nFlags)   // of Flags_t
    FIELD(CTransform, m_Frame1) // of the joint on each body
    FIELD(CTransform, m_Frame2)
    FIELD(bool, m_bEnableCollision) // between the two bodies
    FIELD(bool, m_bEnableLinearLimit)
    FIELD(KPhysXRange_t, m_LinearLimit)
    FIELD(bool, m_bEnableLinearMotor)
    FIELD(Vector, m_vLinearTargetVelocity)
    FIELD(float, m_flMaxForce)
    FIELD(bool, m_bEnableSwingLimit)
    FIELD(KPhysXRange_t, m_SwingLimit)
    FIELD(bool, m_bEnableTwistLimit)
    FIELD(KPhysXRange_t, m_TwistLimit)
    FIELD(bool, m_bEnableAngularMotor)
    FIELD(Vector, m_vAngularTargetVelocity)
    FIELD(float, m_flMaxTorque)
    FIELD(float, m_flLinearFrequency)
    FIELD(float, m_flLinearDampingRatio)
    FIELD(float, m_flAngularFrequency)
    FIELD(float, m_flAngularDampingRatio)
    FIELD(float, m_flFriction)
    END_FIELDS
};
