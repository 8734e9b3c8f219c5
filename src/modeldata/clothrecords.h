/*
 * Lays out the parts of a cloth as plain data records without methods. Members stand between
 * FIELDS and END_FIELDS, with an array's bounds written at its type. Records name nodes, controls
 * and other records by number instead of by pointer, so renumbering nodes means changing the
 * records that name them. Where a Simd record has an array [2][4] or [3][4], the first index picks
 * the entry of the plain record's array and the second picks one of the four records.
 */
#pragma once
// What a model's cloth is made of. Most names tell what they mean to the cloth simulation, which is the physics
// library's: nodes are the points that it moves, controls are what they hang on, and "Simd" records hold four plain
// ones side by side.

#include "mathlib/decl_types.h"
#include "modeldata/physicsshapes.h"
#include "schemalib/decl.h"
#include "schemalib/platform_types.h"

// One node, two pairs of others, X and Y, and a rotation. The three dummies fill up the first
// eight bytes, so that qAdjust begins at byte 16, after four more node numbers.
struct FeNodeBase_t {
    FIELDS(FeNodeBase_t)
    FIELD(uint16_t, nNode)
    FIELD(uint16_t[3], nDummy)
    FIELD(uint16_t, nNodeX0)
    FIELD(uint16_t, nNodeX1)
    FIELD(uint16_t, nNodeY0)
    FIELD(uint16_t, nNodeY1)
    FIELD(Quaternion, qAdjust)
    END_FIELDS
};

// The 24 numbers before qAdjust, dummies included, take 48 bytes, which keeps it at a multiple of
// 16. Its 16 floats are the room of four quaternions.
struct FeSimdNodeBase_t {
    FIELDS(FeSimdNodeBase_t)
    FIELD(uint16_t[4], nNode)
    FIELD(uint16_t[4], nNodeX0)
    FIELD(uint16_t[4], nNodeX1)
    FIELD(uint16_t[4], nNodeY0)
    FIELD(uint16_t[4], nNodeY1)
    FIELD(uint16_t[4], nDummy)
    FIELD(float[16], qAdjust)
    END_FIELDS
};

struct FeQuad_t {
    FIELDS(FeQuad_t)
    FIELD(uint16_t[4], nNode)
    FIELD(float, flSlack)
    FIELD(float[4][4], vShape)
    END_FIELDS
};

// Four plain quads have 64 floats of shape. Here vShape has 48, three for each corner, and
// f4Weights has the other 16, so converting takes more than interleaving.
struct FeSimdQuad_t {
    FIELDS(FeSimdQuad_t)
    FIELD(uint16_t[4][4], nNode)
    FIELD(float[4], f4Slack)
    FIELD(float[4][12], vShape)
    FIELD(float[4][4], f4Weights)
    END_FIELDS
};

struct FeSimdVector2D_t {
    FIELDS(FeSimdVector2D_t)
    FIELD(float[4], x)
    FIELD(float[4], y)
    END_FIELDS
};

// Node numbers are 32 bits wide here but 16 in FeTri_t, so they have to be widened one by one and
// can't be copied as a block.
struct FeSimdTri_t {
    FIELDS(FeSimdTri_t)
    FIELD(uint32_t[3][4], nNode)
    FIELD(float[4], w1)
    FIELD(float[4], w2)
    FIELD(float[4], v1x)
    FIELD(FeSimdVector2D_t, v2)
    END_FIELDS
};

// Takes 80 bytes, as four FeRod_t do; the members are only regrouped. nNode[1][2] is the second
// node of the third rod.
struct FeSimdRod_t {
    FIELDS(FeSimdRod_t)
    FIELD(uint16_t[2][4], nNode)
    FIELD(float[4], f4MaxDist)
    FIELD(float[4], f4MinDist)
    FIELD(float[4], f4Weight0)
    FIELD(float[4], f4RelaxationFactor)
    END_FIELDS
};

// Keeps two nodes between a least and a greatest distance. There is one weight for the pair,
// flWeight0, not one for each node.
struct FeRod_t {
    FIELDS(FeRod_t)
    FIELD(uint16_t[2], nNode)
    FIELD(float, flMaxDist)
    FIELD(float, flMinDist)
    FIELD(float, flWeight0)
    FIELD(float, flRelaxationFactor)
    END_FIELDS
};

struct FeTwist_t {
    FIELDS(FeTwist_t)
    FIELD(uint16_t, nNodeOrient)
    FIELD(uint16_t, nNodeEnd)
    FIELD(float, flTwistRelax)
    FIELD(float, flSwingRelax)
    END_FIELDS
};

// Six nodes but four weights, so the two arrays can't be walked with one index.
struct FeAxialEdge_t {
    FIELDS(FeAxialEdge_t)
    FIELD(float, te)
    FIELD(float, tv)
    FIELD(float, flDist)
    FIELD(float[4], flWeight)
    FIELD(uint16_t[6], nNode)
    END_FIELDS
};

// Both numbers are of controls, not of nodes.
struct FeCtrlOffset_t {
    FIELDS(FeCtrlOffset_t)
    FIELD(Vector, vOffset)
    FIELD(uint16_t, nCtrlParent)
    FIELD(uint16_t, nCtrlChild)
    END_FIELDS
};

struct FeCtrlOsOffset_t {
    FIELDS(FeCtrlOsOffset_t)
    FIELD(uint16_t, nCtrlParent)
    FIELD(uint16_t, nCtrlChild)
    END_FIELDS
};

struct FeFollowNode_t {
    FIELDS(FeFollowNode_t)
    FIELD(uint16_t, nParentNode)
    FIELD(uint16_t, nChildNode)
    FIELD(float, flWeight)
    END_FIELDS
};

// The parent is a control and the child a node, so the two numbers count different things.
struct FeCollisionSphere_t {
    FIELDS(FeCollisionSphere_t)
    FIELD(uint16_t, nCtrlParent)
    FIELD(uint16_t, nChildNode)
    FIELD(float, m_flRFactor)
    FIELD(Vector, m_vOrigin)
    FIELD(float, flStickiness)
    END_FIELDS
};

struct FeCollisionPlane_t {
    FIELDS(FeCollisionPlane_t)
    FIELD(uint16_t, nCtrlParent)
    FIELD(uint16_t, nChildNode)
    FIELD(RnPlane_t, m_Plane)
    FIELD(float, flStickiness)
    FIELD(float, flStrength)
    END_FIELDS
};

// Has no node number, so a record by itself doesn't tell whose values these are.
struct FeNodeIntegrator_t {
    FIELDS(FeNodeIntegrator_t)
    FIELD(float, flPointDamping)
    FIELD(float, flAnimationForceAttraction)
    FIELD(float, flAnimationVertexAttraction)
    FIELD(float, flGravity)
    END_FIELDS
};

struct FeSpringIntegrator_t {
    FIELDS(FeSpringIntegrator_t)
    FIELD(uint16_t[2], nNode)
    FIELD(float, flSpringRestLength)
    FIELD(float, flSpringConstant)
    FIELD(float, flSpringDamping)
    FIELD(float, flNodeWeight0)
    END_FIELDS
};

struct FeSimdSpringIntegrator_t {
    FIELDS(FeSimdSpringIntegrator_t)
    FIELD(uint16_t[2][4], nNode)
    FIELD(float[4], flSpringRestLength)
    FIELD(float[4], flSpringConstant)
    FIELD(float[4], flSpringDamping)
    FIELD(float[4], flNodeWeight0)
    END_FIELDS
};

// The entries that the frictions apply to aren't in the record, only the bounds of their range in
// a list.
struct FeWorldCollisionParams_t {
    FIELDS(FeWorldCollisionParams_t)
    FIELD(float, flWorldFriction)
    FIELD(float, flGroundFriction)
    FIELD(uint16_t, nListBegin)
    FIELD(uint16_t, nListEnd)
    END_FIELDS
};

// Each end is a node with a radius of its own, so the capsule's length changes as the nodes move.
struct FeTaperedCapsuleStretch_t {
    FIELDS(FeTaperedCapsuleStretch_t)
    FIELD(uint16_t[2], nNode)
    FIELD(uint16_t, nCollisionMask)
    FIELD(uint16_t, nDummy)
    FIELD(float[2], flRadius)
    FIELD(float, flStickiness)
    END_FIELDS
};

// One node carries the whole shape, unlike FeTaperedCapsuleStretch_t. The two ends are part of the
// record, with four floats each.
struct FeTaperedCapsuleRigid_t {
    FIELDS(FeTaperedCapsuleRigid_t)
    FIELD(float[2][4], vSphere)
    FIELD(float, flStickiness)
    FIELD(uint16_t, nNode)
    FIELD(uint16_t, nCollisionMask)
    FIELD(uint16_t, nVertexMapIndex)
    FIELD(uint16_t, nFlags)
    END_FIELDS
};

// From flStickiness on, the members and their order are those of FeTaperedCapsuleRigid_t.
struct FeSphereRigid_t {
    FIELDS(FeSphereRigid_t)
    FIELD(float[4], vSphere)
    FIELD(float, flStickiness)
    FIELD(uint16_t, nNode)
    FIELD(uint16_t, nCollisionMask)
    FIELD(uint16_t, nVertexMapIndex)
    FIELD(uint16_t, nFlags)
    END_FIELDS
};

struct FeTreeChildren_t {
    FIELDS(FeTreeChildren_t)
    FIELD(uint16_t[2], nChild)
    END_FIELDS
};

// There is an nEnd and an nBeginDynamic but no plain beginning, so a record alone doesn't tell
// where its range starts.
struct FeFitMatrix_t {
    FIELDS(FeFitMatrix_t)
    FIELD(CTransform, bone)
    FIELD(Vector, vCenter)
    FIELD(uint16_t, nEnd)
    FIELD(uint16_t, nNode)
    FIELD(uint16_t, nBeginDynamic)
    END_FIELDS
};

// nDummy fills the record up to eight bytes.
struct FeFitWeight_t {
    FIELDS(FeFitWeight_t)
    FIELD(float, flWeight)
    FIELD(uint16_t, nNode)
    FIELD(uint16_t, nDummy)
    END_FIELDS
};

// Leads from a control to a node, where FeCtrlOffset_t joins two controls.
struct FeReverseOffset_t {
    FIELDS(FeReverseOffset_t)
    FIELD(Vector, vOffset)
    FIELD(uint16_t, nBoneCtrl)
    FIELD(uint16_t, nTargetNode)
    END_FIELDS
};

struct FeAnimStrayRadius_t {
    FIELDS(FeAnimStrayRadius_t)
    FIELD(uint16_t[2], nNode)
    FIELD(float, flMaxDist)
    FIELD(float, flRelaxationFactor)
    END_FIELDS
};

struct FeSimdAnimStrayRadius_t {
    FIELDS(FeSimdAnimStrayRadius_t)
    FIELD(uint16_t[2][4], nNode)
    FIELD(float[4], flMaxDist)
    FIELD(float[4], flRelaxationFactor)
    END_FIELDS
};

struct FeKelagerBend_t {
    FIELDS(FeKelagerBend_t)
    FIELD(float[3], flWeight)
    FIELD(float, flHeight0)
    FIELD(uint16_t[3], nNode)
    FIELD(uint16_t, nReserved)
    END_FIELDS
};

// Has what FeCtrlOffset_t has, and flAlpha, but the numbers come before the vector, so one can't
// be read as the other.
struct FeCtrlSoftOffset_t {
    FIELDS(FeCtrlSoftOffset_t)
    FIELD(uint16_t, nCtrlParent)
    FIELD(uint16_t, nCtrlChild)
    FIELD(Vector, vOffset)
    FIELD(float, flAlpha)
    END_FIELDS
};

struct FeJiggleBoneParams_t {
    FIELDS(FeJiggleBoneParams_t)
    FIELD(uint32_t, m_nFlags)
    FIELD(float, m_flLength)
    FIELD(float, m_flTipMass)
    FIELD(float, m_flYawStiffness)
    FIELD(float, m_flYawDamping)
    FIELD(float, m_flPitchStiffness)
    FIELD(float, m_flPitchDamping)
    FIELD(float, m_flAlongStiffness)
    FIELD(float, m_flAlongDamping)
    FIELD(float, m_flAngleLimit)
    FIELD(float, m_flMinYaw)
    FIELD(float, m_flMaxYaw)
    FIELD(float, m_flYawFriction)
    FIELD(float, m_flYawBounce)
    FIELD(float, m_flMinPitch)
    FIELD(float, m_flMaxPitch)
    FIELD(float, m_flPitchFriction)
    FIELD(float, m_flPitchBounce)
    FIELD(float, m_flBaseMass)
    FIELD(float, m_flBaseStiffness)
    FIELD(float, m_flBaseDamping)
    FIELD(float, m_flBaseMinLeft)
    FIELD(float, m_flBaseMaxLeft)
    FIELD(float, m_flBaseLeftFriction)
    FIELD(float, m_flBaseMinUp)
    FIELD(float, m_flBaseMaxUp)
    FIELD(float, m_flBaseUpFriction)
    FIELD(float, m_flBaseMinForward)
    FIELD(float, m_flBaseMaxForward)
    FIELD(float, m_flBaseForwardFriction)
    FIELD(float, m_flRadius0)
    FIELD(float, m_flRadius1)
    FIELD(Vector, m_vPoint0)
    FIELD(Vector, m_vPoint1)
    FIELD(uint16_t, m_nCollisionMask)
    END_FIELDS
};

// Both numbers are 32 bits wide, unlike the node numbers of FeRod_t or FeTwist_t.
struct FeJiggleBone_t {
    FIELDS(FeJiggleBone_t)
    FIELD(uint32_t, m_nNode)
    FIELD(uint32_t, m_nJiggleParent)
    FIELD(FeJiggleBoneParams_t, m_jiggleBone)
    END_FIELDS
};

// Three 16-bit numbers end at byte 6 and a float has to begin at a multiple of four, so two bytes
// of padding come before w1.
struct FeTri_t {
    FIELDS(FeTri_t)
    FIELD(uint16_t[3], nNode)
    FIELD(float, w1)
    FIELD(float, w2)
    FIELD(float, v1x)
    FIELD(float[2], v2)
    END_FIELDS
};

// The members that end the other rigid shapes are split here, with vSize between nCollisionMask
// and flStickiness, so code can't treat the three as having a common tail.
struct FeBoxRigid_t {
    FIELDS(FeBoxRigid_t)
    FIELD(CTransform, tmFrame2)
    FIELD(uint16_t, nNode)
    FIELD(uint16_t, nCollisionMask)
    FIELD(Vector, vSize)
    FIELD(float, flStickiness)
    FIELD(uint16_t, nVertexMapIndex)
    FIELD(uint16_t, nFlags)
    FIELD(float[2], flReserved)
    END_FIELDS
};

// There is room for two collision spheres but for only one of each other kind.
struct FeRigidColliderPriority_t {
    FIELDS(FeRigidColliderPriority_t)
    FIELD(uint16_t, m_nTaperedCapsuleRigidIndex)
    FIELD(uint16_t, m_nSphereRigidIndex)
    FIELD(uint16_t, m_nBoxRigidIndex)
    FIELD(uint16_t[2], m_nCollisionSphereIndex)
    FIELD(uint16_t, m_nCollisionPlaneIndex)
    END_FIELDS
};

// Nothing in the record makes the lengths of its five vectors agree. Check a vector's own length
// before indexing it by a place in m_Nodes.
struct FeMorphLayer_t {
    FIELDS(FeMorphLayer_t)
    FIELD(CUtlString, m_Name)
    FIELD(uint32_t, m_nNameHash)
    FIELD(CUtlVector<uint16_t>, m_Nodes)
    FIELD(CUtlVector<Vector>, m_InitPos)
    FIELD(CUtlVector<float>, m_Gravity)
    FIELD(CUtlVector<float>, m_GoalStrength)
    FIELD(CUtlVector<float>, m_GoalDamping)
    FIELD(uint32_t, m_nFlags)
    END_FIELDS
};

// nScaleSourceNode is signed, unlike the node numbers of other records, so it can be negative and
// ends at 32767.
struct FeVertexMap_t {
    FIELDS(FeVertexMap_t)
    FIELD(CUtlString, sName)
    FIELD(uint32_t, nNameHash)
    FIELD(uint32_t, nColor)
    FIELD(uint32_t, nFlags)
    FIELD(uint16_t, nVertexBase)
    FIELD(uint16_t, nVertexCount)
    FIELD(uint32_t, nMapOffset)
    FIELD(uint32_t, nNodeListOffset)
    FIELD(Vector, vCenterOfMass)
    FIELD(float, flVolumetricSolveStrength)
    FIELD(int16_t, nScaleSourceNode)
    FIELD(uint16_t, nNodeListCount)
    END_FIELDS
};

// The parameters stay a KeyValues3 tree, so the record doesn't fix which keys an nType has.
struct FeEffect_t {
    FIELDS(FeEffect_t)
    FIELD(CUtlString, sName)
    FIELD(uint32_t, nNameHash)
    FIELD(int32_t, nType)
    FIELD(KeyValues3, m_Params)
    END_FIELDS
};

// The same two pairs as in FeNodeBase_t, but without the node that they are for.
struct FeDynNodeWindBase_t {
    FIELDS(FeDynNodeWindBase_t)
    FIELD(uint16_t, nNodeX0)
    FIELD(uint16_t, nNodeX1)
    FIELD(uint16_t, nNodeY0)
    FIELD(uint16_t, nNodeY1)
    END_FIELDS
};
