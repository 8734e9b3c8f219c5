/*
 * KPhysXAggregateData_t holds the bodies, constraints, joints and collision attributes by value
 * and owns the cloth through a pointer. Each body in m_parts carries its own shapes. Constraints
 * and joints name their bodies by 16-bit number, so m_parts can't be reordered without renumbering
 * both. PhysSoftbodyDesc_t stands apart: no field of the aggregate holds one.
 */
#pragma once
// The physics of a compiled model: its rigid bodies, what joins them, its cloth, and how all that collides.

#include "mathlib/decl_types.h"
#include "modeldata/clothmodel.h"
#include "modeldata/physicsjoints.h"
#include "modeldata/physicsshapes.h"
#include "schemalib/decl.h"

// A body can mix the four kinds of shape and have several of each. Each shape also brings its own
// collision attribute and surface property index, through RnShapeDesc_t.
struct KPhysics2ShapeDef_t {
    FIELDS(KPhysics2ShapeDef_t)
    FIELD(CUtlVector<RnSphereDesc_t>, m_spheres)
    FIELD(CUtlVector<RnCapsuleDesc_t>, m_capsules)
    FIELD(CUtlVector<RnHullDesc_t>, m_hulls)
    FIELD(CUtlVector<RnMeshDesc_t>, m_meshes)
    FIELD(CUtlVector<uint16_t>, m_CollisionAttributeIndices)
    END_FIELDS
};

// Single bits written in decimal, so they can be combined: FLAG_STATIC with FLAG_MASS is 1 + 8 =
// 9.
#define BODY_PART_FLAGS(ROW)                                                                                           \
    ROW(FLAG_STATIC, 1)                                                                                                \
    ROW(FLAG_KINEMATIC, 2)                                                                                             \
    ROW(FLAG_JOINT, 4)                                                                                                 \
    ROW(FLAG_MASS, 8)                                                                                                  \
    ROW(FLAG_ALWAYS_DYNAMIC_ON_CLIENT, 16)
ENUM(KPhysXBodyPart_t_KPhysXFlagEnum_t, uint32_t, BODY_PART_FLAGS)

struct KPhysXBodyPart_t {
    using KPhysXFlagEnum_t = KPhysXBodyPart_t_KPhysXFlagEnum_t;
    // A zero m_vMassCenterOverride is a point like any other, so it takes m_bOverrideMassCenter to
    // say whether it counts.
    FIELDS(KPhysXBodyPart_t)
    FIELD(uint32_t, m_nFlags) // of KPhysXFlagEnum_t
    FIELD(float, m_flMass)
    FIELD(KPhysics2ShapeDef_t, m_rnShape)
    FIELD(uint16_t, m_nCollisionAttributeIndex)
    FIELD(uint16_t, m_nReserved)
    FIELD(float, m_flInertiaScale)
    FIELD(float, m_flLinearDamping)
    FIELD(float, m_flAngularDamping)
    FIELD(bool, m_bOverrideMassCenter)
    FIELD(Vector, m_vMassCenterOverride)
    END_FIELDS
};

// Groups by number and by name; neither is made from the other here.
struct KPhysXCollisionAttributes_t {
    // Three lists come in both forms, such as m_InteractAs and m_InteractAsStrings, so an edit to
    // one form has to be made in the other too.
    FIELDS(KPhysXCollisionAttributes_t)
    FIELD(uint32_t, m_CollisionGroup)
    FIELD(CUtlVector<uint32_t>, m_InteractAs)
    FIELD(CUtlVector<uint32_t>, m_InteractWith)
    FIELD(CUtlVector<uint32_t>, m_InteractExclude)
    FIELD(CUtlString, m_CollisionGroupString)
    FIELD(CUtlVector<CUtlString>, m_InteractAsStrings)
    FIELD(CUtlVector<CUtlString>, m_InteractWithStrings)
    FIELD(CUtlVector<CUtlString>, m_InteractExcludeStrings)
    END_FIELDS
};

// Springs and capsules name their two particles by 16-bit number, so taking one out of m_Particles
// means renumbering them, and no particle above 65535 can be named.
struct PhysSoftbodyDesc_t {
    FIELDS(PhysSoftbodyDesc_t)
    FIELD(CUtlVector<uint32_t>, m_ParticleBoneHash)
    FIELD(CUtlVector<RnSoftbodyParticle_t>, m_Particles)
    FIELD(CUtlVector<RnSoftbodySpring_t>, m_Springs)
    FIELD(CUtlVector<RnSoftbodyCapsule_t>, m_Capsules)
    FIELD(CUtlVector<CTransform>, m_InitPose)
    FIELD(CUtlVector<CUtlString>, m_ParticleBoneName)
    END_FIELDS
};

#define AGGREGATE_FLAGS(ROW)                                                                                           \
    ROW(FLAG_IS_POLYSOUP_GEOMETRY, 1)                                                                                  \
    ROW(FLAG_LEVEL_COLLISION, 16)                                                                                      \
    ROW(FLAG_IGNORE_SCALE_OBSOLETE_DO_NOT_USE, 32)
// The enum has 32 bits but KPhysXAggregateData_t::m_nFlags only 16, so a new flag has to stay
// below 0x10000.
ENUM(KPhysXAggregateData_t_KPhysXFlagEnum_t, uint32_t, AGGREGATE_FLAGS)

struct KPhysXAggregateData_t {
    using KPhysXFlagEnum_t = KPhysXAggregateData_t_KPhysXFlagEnum_t;
    // m_pFeModel is null for a model without cloth and is freed with the aggregate. m_boneParents
    // is unsigned, so unlike m_nParent of ModelSkeletonData_t it can't hold a negative number.
    FIELDS(KPhysXAggregateData_t)
    FIELD(uint16_t, m_nFlags) // of KPhysXFlagEnum_t
    FIELD(uint16_t, m_nRefCounter)
    FIELD(CUtlVector<uint32_t>, m_bonesHash)
    FIELD(CUtlVector<CUtlString>, m_boneNames)
    FIELD(CUtlVector<uint16_t>, m_indexNames)
    FIELD(CUtlVector<uint16_t>, m_indexHash)
    FIELD(CUtlVector<matrix3x4_t>, m_bindPose)
    FIELD(CUtlVector<KPhysXBodyPart_t>, m_parts)
    FIELD(CUtlVector<KPhysXConstraint2_t>, m_constraints2)
    FIELD(CUtlVector<KPhysXJoint_t>, m_joints)
    FIELD(std::unique_ptr<PhysFeModelDesc_t>, m_pFeModel) // its cloth
    FIELD(CUtlVector<uint16_t>, m_boneParents)
    FIELD(CUtlVector<uint32_t>, m_surfacePropertyHashes)
    FIELD(CUtlVector<KPhysXCollisionAttributes_t>, m_collisionAttributes)
    FIELD(CUtlVector<CUtlString>, m_debugPartNames)
    FIELD(CUtlString, m_embeddedKeyvalues)
    END_FIELDS
};
