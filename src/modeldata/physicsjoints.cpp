/*
 * Registers the constraint and joint structs and their two flag enums with the schema.
 */
#include "modeldata/physicsjoints.h"

ENUM_ROWS(KPhysXConstraintParams_t_EnumFlags0_t, CONSTRAINT_FLAG_BITS, .name = "KPhysXConstraintParams_t::EnumFlags0_t")
ENUM_ROWS(KPhysXJoint_t_Flags_t, JOINT_FLAGS, .name = "KPhysXJoint_t::Flags_t")
CLASS(KPhysXConstraintParams_t, void)
CLASS(KPhysXConstraint2_t, void)
CLASS(KPhysXRange_t, void)
CLASS(KPhysXJoint_t, void)
