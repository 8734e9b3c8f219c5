#pragma once
// The collision shapes and soft bodies of models. Hulls and meshes hold their geometry as blocks of bytes, which only
// the physics library reads.

#include "mathlib/aabb.h"
#include "mathlib/decl_types.h"
#include "schemalib/decl.h"
#include "schemalib/platform_types.h"

// --- Geometry -------------------------------------------------------------------------------------------

struct RnSphere_t {
    FIELDS(RnSphere_t)
    FIELD(Vector, m_vCenter)
    FIELD(float, m_flRadius)
    END_FIELDS
};

struct RnCapsule_t {
    FIELDS(RnCapsule_t)
    FIELD(Vector[2], m_vCenter) // of its ends
    FIELD(float, m_flRadius)
    END_FIELDS
};

struct RnPlane_t {
    FIELDS(RnPlane_t)
    FIELD(Vector, m_vNormal)
    FIELD(float, m_flOffset)
    END_FIELDS
};

struct RnRegionSVM_t {
    FIELDS(RnRegionSVM_t)
    FIELD(CUtlBinaryBlock, m_Planes) // of 16 bytes
    FIELD(CUtlBinaryBlock, m_Nodes)  // of 4 bytes
    END_FIELDS
};

struct RnHull_t {
    FIELDS(RnHull_t)
    FIELD(Vector, m_vCentroid)
    FIELD(float, m_flMaxAngularRadius)
    FIELD(AABB_t, m_Bounds, AABB_t(Vector(), Vector()))
    FIELD(Vector, m_vOrthographicAreas)
    FIELD(float[12], m_MassProperties)
    FIELD(float, m_flVolume)
    FIELD(uint32_t, m_nFlags)
    FIELD(std::unique_ptr<RnRegionSVM_t>, m_pRegionSVM)
    FIELD(CUtlBinaryBlock, m_Vertices) // three floats each
    FIELD(CUtlBinaryBlock, m_Edges)    // of 4 bytes
    FIELD(CUtlBinaryBlock, m_Faces)    // of 1 byte
    FIELD(CUtlBinaryBlock, m_Planes)   // of 16 bytes
    END_FIELDS
};

struct RnMesh_t {
    FIELDS(RnMesh_t)
    FIELD(Vector, m_vMin)
    FIELD(Vector, m_vMax)
    FIELD(CUtlVector<uint8_t>, m_Materials) // of the triangles
    FIELD(Vector, m_vOrthographicAreas)
    FIELD(CUtlBinaryBlock, m_Nodes)     // of 32 bytes
    FIELD(CUtlBinaryBlock, m_Triangles) // of 12 bytes
    FIELD(CUtlBinaryBlock, m_Vertices)  // three floats each
    END_FIELDS
};

// --- Shapes ---------------------------------------------------------------------------------------------

struct RnShapeDesc_t {
    FIELDS(RnShapeDesc_t)
    FIELD(uint32_t, m_nCollisionAttributeIndex)
    FIELD(uint32_t, m_nSurfacePropertyIndex)
    FIELD(CUtlString, m_UserFriendlyName)
    END_FIELDS
};

struct RnSphereDesc_t : RnShapeDesc_t {
    FIELDS(RnSphereDesc_t)
    FIELD(RnSphere_t, m_Sphere)
    END_FIELDS
};

struct RnCapsuleDesc_t : RnShapeDesc_t {
    FIELDS(RnCapsuleDesc_t)
    FIELD(RnCapsule_t, m_Capsule)
    END_FIELDS
};

struct RnHullDesc_t : RnShapeDesc_t {
    FIELDS(RnHullDesc_t)
    FIELD(RnHull_t, m_Hull)
    END_FIELDS
};

struct RnMeshDesc_t : RnShapeDesc_t {
    FIELDS(RnMeshDesc_t)
    FIELD(RnMesh_t, m_Mesh)
    END_FIELDS
};

// --- Soft bodies ----------------------------------------------------------------------------------------

struct RnSoftbodyParticle_t {
    FIELDS(RnSoftbodyParticle_t)
    FIELD(float, m_flMassInv)
    END_FIELDS
};

struct RnSoftbodySpring_t {
    FIELDS(RnSoftbodySpring_t)
    FIELD(uint16_t[2], m_nParticle)
    FIELD(float, m_flLength) // at rest
    END_FIELDS
};

struct RnSoftbodyCapsule_t {
    FIELDS(RnSoftbodyCapsule_t)
    FIELD(Vector[2], m_vCenter) // of its ends
    FIELD(float, m_flRadius)
    FIELD(uint16_t[2], m_nParticle)
    END_FIELDS
};
