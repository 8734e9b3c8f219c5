/*
 * Lays the model out as one tree with PermModelData_t at its root. Info, skeleton, material groups
 * and flex drivers lie in it by value, while meshes, materials, physics and animation are separate
 * resources reached through strong handles. Flags are written once, as macro lists of rows that
 * ENUM here and ENUM_ROWS in permmodeldata.cpp both expand. Entries are often joined by index
 * alone, so moving or removing one can break others.
 */
#pragma once
// The main data of a compiled model: its meshes, materials, skeleton and configurations, and what else belongs to it.

#include "common/resourcehandle.h"
#include "mathlib/decl_types.h"
#include "modeldata/modelconfig.h"
#include "schemalib/decl.h"

// Each row is a single bit with its value written out, so the order of rows means nothing: 0x800
// stands before 0x400. FLAG_TRANSLUCENT with FLAG_TRANSLUCENT_TWO_PASS is 0x1 | 0x2 = 0x3. Don't
// put a // comment inside the list: the backslash joins the lines first, so it would swallow the
// rows after it.
#define MODEL_FLAGS(ROW)                                                                                               \
    ROW(FLAG_TRANSLUCENT, 0x1)                                                                                         \
    ROW(FLAG_TRANSLUCENT_TWO_PASS, 0x2)                                                                                \
    ROW(FLAG_MODEL_IS_RUNTIME_COMBINED, 0x4)                                                                           \
    ROW(FLAG_ZEPHRA1_IMPORT, 0x8)                                                                                      \
    ROW(FLAG_MODEL_PART_CHILD, 0x10)                                                                                   \
    ROW(FLAG_NAV_GEN_NONE, 0x20)                                                                                       \
    ROW(FLAG_NAV_GEN_HULL, 0x40)                                                                                       \
    ROW(FLAG_NO_FORCED_FADE, 0x800)                                                                                    \
    ROW(FLAG_HAS_SKINNED_MESHES, 0x400)                                                                                \
    ROW(FLAG_DO_NOT_CAST_SHADOWS, 0x20000)                                                                             \
    ROW(FLAG_FORCE_PHONEME_CROSSFADE, 0x1000)                                                                          \
    ROW(FLAG_NO_ANIM_EVENTS, 0x100000)                                                                                 \
    ROW(FLAG_ANIMATION_DRIVEN_FLEXES, 0x200000)                                                                        \
    ROW(FLAG_IMPLICIT_BIND_POSE_SEQUENCE, 0x400000)                                                                    \
    ROW(FLAG_MODEL_DOC, 0x800000)
ENUM(PermModelInfo_t_FlagEnum, uint32_t, MODEL_FLAGS)

struct PermModelInfo_t {
    using FlagEnum = PermModelInfo_t_FlagEnum;
    // m_nFlags is a plain uint32_t because several flags together make a number that no single
    // enumerator has.
    FIELDS(PermModelInfo_t)
    FIELD(uint32_t, m_nFlags) // of FlagEnum
    FIELD(Vector, m_vHullMin)
    FIELD(Vector, m_vHullMax)
    FIELD(Vector, m_vViewMin)
    FIELD(Vector, m_vViewMax)
    FIELD(float, m_flMass)
    FIELD(Vector, m_vEyePosition)
    FIELD(float, m_flMaxEyeDeflection)
    FIELD(CUtlString, m_sSurfaceProperty)
    FIELD(CUtlString, m_keyValueText)
    END_FIELDS
};

// The part is itself a model resource, held by a strong handle, with its own name and transform.
// m_nParent is signed, so it can hold a negative number.
struct PermModelExtPart_t {
    FIELDS(PermModelExtPart_t)
    FIELD(CTransform, m_Transform)
    FIELD(CUtlString, m_Name)
    FIELD(int32_t, m_nParent)
    FIELD(CStrongHandle<InfoForResourceTypeCModel>, m_refModel)
    END_FIELDS
};

struct MaterialGroup_t {
    FIELDS(MaterialGroup_t)
    FIELD(CUtlString, m_name)
    FIELD(CUtlVector<CStrongHandle<InfoForResourceTypeIMaterial2>>, m_materials)
    END_FIELDS
};

// --- Skeleton -------------------------------------------------------------------------------------------

#define BONE_FLAGS(ROW)                                                                                                \
    ROW(FLAG_NO_BONE_FLAGS, 0)                                                                                         \
    ROW(FLAG_BONEFLEXDRIVER, 0x4)                                                                                      \
    ROW(FLAG_CLOTH, 0x8)                                                                                               \
    ROW(FLAG_PHYSICS, 0x10)                                                                                            \
    ROW(FLAG_ATTACHMENT, 0x20)                                                                                         \
    ROW(FLAG_ANIMATION, 0x40)                                                                                          \
    ROW(FLAG_MESH, 0x80)                                                                                               \
    ROW(FLAG_HITBOX, 0x100)                                                                                            \
    ROW(FLAG_BONE_USED_BY_VERTEX_LOD0, 0x400)                                                                          \
    ROW(FLAG_BONE_USED_BY_VERTEX_LOD1, 0x800)                                                                          \
    ROW(FLAG_BONE_USED_BY_VERTEX_LOD2, 0x1000)                                                                         \
    ROW(FLAG_BONE_USED_BY_VERTEX_LOD3, 0x2000)                                                                         \
    ROW(FLAG_BONE_USED_BY_VERTEX_LOD4, 0x4000)                                                                         \
    ROW(FLAG_BONE_USED_BY_VERTEX_LOD5, 0x8000)                                                                         \
    ROW(FLAG_BONE_USED_BY_VERTEX_LOD6, 0x10000)                                                                        \
    ROW(FLAG_BONE_USED_BY_VERTEX_LOD7, 0x20000)                                                                        \
    ROW(FLAG_BONE_MERGE_READ, 0x40000)                                                                                 \
    ROW(FLAG_BONE_MERGE_WRITE, 0x80000)                                                                                \
    ROW(FLAG_ALL_BONE_FLAGS, 0xFFFFF)                                                                                  \
    ROW(BLEND_PREALIGNED, 0x100000)                                                                                    \
    ROW(FLAG_RIGIDLENGTH, 0x200000)                                                                                    \
    ROW(FLAG_PROCEDURAL, 0x400000)
// The LOD flags are consecutive bits, 0x400 << n for level n: level 3 is 0x400 << 3 = 0x2000.
// FLAG_ALL_BONE_FLAGS is a mask over bits 0 to 19, so BLEND_PREALIGNED, FLAG_RIGIDLENGTH and
// FLAG_PROCEDURAL, at bits 20 to 22, fall outside it. FLAG_NO_BONE_FLAGS is 0, which a test with &
// can't find; compare with it instead.
ENUM(ModelSkeletonData_t_BoneFlags_t, uint32_t, BONE_FLAGS)

// Each array has an entry for each bone.
struct ModelSkeletonData_t {
    using BoneFlags_t = ModelSkeletonData_t_BoneFlags_t;
    // The bone's index joins the seven arrays: bone 5 has its name in m_boneName[5] and its parent
    // in m_nParent[5]. Adding, removing or reordering a bone must be done in all of them, and the
    // numbers in m_nParent must follow. These are signed 16-bit numbers, so the highest bone they
    // can name is 32767.
    FIELDS(ModelSkeletonData_t)
    FIELD(CUtlVector<CUtlString>, m_boneName)
    FIELD(CUtlVector<int16_t>, m_nParent)
    FIELD(CUtlVector<float>, m_boneSphere)
    FIELD(CUtlVector<uint32_t>, m_nFlag) // of BoneFlags_t
    FIELD(CUtlVector<Vector>, m_bonePosParent)
    FIELD(CUtlVector<QuaternionStorage>, m_boneRotParent)
    FIELD(CUtlVector<float>, m_boneScaleParent)
    END_FIELDS
};

// --- Bones that drive flex controllers ------------------------------------------------------------------

#define BONE_FLEX_COMPONENTS(ROW)                                                                                      \
    ROW(MODEL_BONE_FLEX_INVALID, -1)                                                                                   \
    ROW(MODEL_BONE_FLEX_TX, 0)                                                                                         \
    ROW(MODEL_BONE_FLEX_TY, 1)                                                                                         \
    ROW(MODEL_BONE_FLEX_TZ, 2)
// The valid values run from 0 to 2, one each for X, Y and Z; the -1 of MODEL_BONE_FLEX_INVALID
// needs the signed type.
ENUM(ModelBoneFlexComponent_t, int32_t, BONE_FLEX_COMPONENTS)

struct ModelBoneFlexDriverControl_t {
    // Ties one component of the bone to one flex controller. The controller is stored as a string
    // and as a 32-bit token; nothing here makes one from the other, so a change of controller has
    // to set both.
    FIELDS(ModelBoneFlexDriverControl_t)
    FIELD(ModelBoneFlexComponent_t, m_nBoneComponent)
    FIELD(CUtlString, m_flexController)
    FIELD(uint32_t, m_flexControllerToken)
    FIELD(float, m_flMin)
    FIELD(float, m_flMax)
    END_FIELDS
};

// One bone can drive several flex controllers, with an entry in m_controls for each. Its name and
// token are also separate fields to be kept in step.
struct ModelBoneFlexDriver_t {
    FIELDS(ModelBoneFlexDriver_t)
    FIELD(CUtlString, m_boneName)
    FIELD(uint32_t, m_boneNameToken)
    FIELD(CUtlVector<ModelBoneFlexDriverControl_t>, m_controls)
    END_FIELDS
};

// --- The model ------------------------------------------------------------------------------------------

struct PermModelDataAnimatedMaterialAttribute_t {
    FIELDS(PermModelDataAnimatedMaterialAttribute_t)
    FIELD(CUtlString, m_AttributeName)
    FIELD(int32_t, m_nNumChannels)
    END_FIELDS
};

// An attachment's place in the model, counted from 1; 0 is none.
struct AttachmentHandle_t {
    // One byte can tell 255 attachments apart: 1 is the one at index 0, 255 the one at index 254.
    // Turn down 0 before subtracting 1 to get an index.
    FIELDS(AttachmentHandle_t)
    FIELD(uint8_t, m_Value)
    END_FIELDS
};

struct PermModelData_t {
    // The types of the masks limit the number of groups: 64 for the mesh and physics masks, 8 for
    // m_refLODGroupMasks, as many as the levels in the bone flags. A mask of 0x5 has bits 0 and 2
    // set. m_pModelConfigList is owned by the model data alone and may be null; as a unique_ptr it
    // also rules out an implicit copy of the whole struct.
    FIELDS(PermModelData_t)
    FIELD(CUtlString, m_name)
    FIELD(PermModelInfo_t, m_modelInfo)
    FIELD(CUtlVector<PermModelExtPart_t>, m_ExtParts)
    FIELD(CUtlVector<CStrongHandle<InfoForResourceTypeCRenderMesh>>, m_refMeshes)
    FIELD(CUtlVector<uint64_t>, m_refMeshGroupMasks)
    FIELD(CUtlVector<uint64_t>, m_refPhysGroupMasks)
    FIELD(CUtlVector<uint8_t>, m_refLODGroupMasks)
    FIELD(CUtlVector<float>, m_lodGroupSwitchDistances)
    FIELD(CUtlVector<CStrongHandle<InfoForResourceTypeCPhysAggregateData>>, m_refPhysicsData)
    FIELD(CUtlVector<CStrongHandle<InfoForResourceTypeCPhysAggregateData>>, m_refPhysicsHitboxData)
    FIELD(CUtlVector<CStrongHandle<InfoForResourceTypeCAnimationGroup>>, m_refAnimGroups)
    FIELD(CUtlVector<CStrongHandle<InfoForResourceTypeCSequenceGroupData>>, m_refSequenceGroups)
    FIELD(CUtlVector<CUtlString>, m_meshGroups)
    FIELD(CUtlVector<MaterialGroup_t>, m_materialGroups)
    FIELD(uint64_t, m_nDefaultMeshGroupMask)
    FIELD(ModelSkeletonData_t, m_modelSkeleton)
    FIELD(CUtlVector<int16_t>, m_remappingTable)
    FIELD(CUtlVector<uint16_t>, m_remappingTableStarts)
    FIELD(CUtlVector<ModelBoneFlexDriver_t>, m_boneFlexDrivers)
    FIELD(std::unique_ptr<CModelConfigList>, m_pModelConfigList)
    FIELD(CUtlVector<CUtlString>, m_BodyGroupsHiddenInTools)
    FIELD(CUtlVector<CStrongHandle<InfoForResourceTypeCModel>>, m_refAnimIncludeModels)
    FIELD(CUtlVector<PermModelDataAnimatedMaterialAttribute_t>, m_AnimatedMaterialAttributes)
    END_FIELDS
};
