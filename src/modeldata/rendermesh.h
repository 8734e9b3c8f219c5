#pragma once
// A compiled mesh: what is drawn, its skeleton, and what depends on its bones.

#include "common/resourcehandle.h"
#include "mathlib/aabb.h"
#include "mathlib/decl_types.h"
#include "modeldata/boneconstraints.h"
#include "modeldata/hitboxes.h"
#include "modeldata/morphset.h"
#include "modeldata/renderskeleton.h"
#include "morv0/refcount.h"
#include "morv0/text.h"
#include "schemalib/decl.h"

#include <cfloat>
#include <map>

// --- Draw calls -----------------------------------------------------------------------------------------

// The renderer's own, as the host declares them.
#define RENDER_PRIMITIVE_TYPES(ROW)                                                                                    \
    ROW(POINTS, 0) ROW(LINES, 1) ROW(LINE_STRIP, 2) ROW(TRIANGLES, 5) ROW(TRIANGLE_STRIP, 6)
ENUM(RenderPrimitiveType_t, int32_t, RENDER_PRIMITIVE_TYPES)

// The flags of a draw call as some files spell them. In memory they are DrawFlags_t.
#define STORED_DRAW_FLAGS(ROW)                                                                                         \
    ROW(MESH_DRAW_FLAGS_NONE, 0)                                                                                       \
    ROW(MESH_DRAW_FLAGS_USE_SHADOW_FAST_PATH, 1)                                                                       \
    ROW(MESH_DRAW_FLAGS_USE_COMPRESSED_NORMAL_TANGENT, 2)                                                              \
    ROW(MESH_DRAW_FLAGS_USE_COMPRESSED_NORMAL_TANGENT_V2, 4)                                                           \
    ROW(MESH_DRAW_INPUT_LAYOUT_IS_NOT_MATCHED_TO_MATERIAL, 8)                                                          \
    ROW(MESH_DRAW_FLAGS_USE_COMPRESSED_PER_VERTEX_LIGHTING, 16)                                                        \
    ROW(MESH_DRAW_FLAGS_USE_UNCOMPRESSED_PER_VERTEX_LIGHTING, 32)                                                      \
    ROW(MESH_DRAW_FLAGS_CAN_BATCH_WITH_DYNAMIC_SHADER_CONSTANTS, 64)                                                   \
    ROW(MESH_DRAW_FLAGS_DRAW_LAST, 128)
ENUM(MeshDrawPrimitiveFlags_t, uint32_t, STORED_DRAW_FLAGS)

enum DrawFlags_t : uint16_t {
    DRAW_COMPRESSED_NORMALS = 1,
    DRAW_COMPRESSED_NORMALS_2 = 2, // in the second encoding
    DRAW_SHADOW_FAST_PATH = 4,
    DRAW_LAYOUT_NOT_MATCHED = 8, // to the material
    DRAW_LIGHTING_FROM_VERTICES = 16,
    DRAW_LIGHTING_FROM_LIGHT_MAP = 32,
    DRAW_CAN_BATCH = 64, // with dynamic shader constants
    DRAW_LAST = 128,
};
// What the vertices of a draw call hold, as its input layout was packed.
struct MeshDrawOptions_t {
    uint8_t m_nNormalCompression = 0; // 1 or 2: the encoding
    bool m_bPackedVertexLighting = false;
    bool m_bFloatVertexLighting = false;
    bool m_bLightMap = false;
};
uint16_t GetMeshDrawFlags(const MeshDrawOptions_t& options);
// From the name of a MeshDrawPrimitiveFlags_t or a sum of them; anything else gives no flags.
uint16_t DrawFlagsFromValue(const KeyValues3& value);

struct CRenderBufferBinding {
    FIELDS(CRenderBufferBinding)
    FIELD(uint64_t, m_hBuffer)
    FIELD(uint32_t, m_nBindOffsetBytes)
    END_FIELDS
};

struct CMaterialDrawDescriptor {
    FIELDS(CMaterialDrawDescriptor)
    FIELD(RenderPrimitiveType_t, m_nPrimitiveType, RenderPrimitiveType_t::TRIANGLES)
    FIELD(int32_t, m_nBaseVertex)
    FIELD(int32_t, m_nVertexCount)
    FIELD(int32_t, m_nStartIndex)
    FIELD(int32_t, m_nIndexCount)
    FIELD(float, m_flUvDensity)
    FIELD(Vector, m_vTintColor, Vector(1, 1, 1))
    FIELD(float, m_flAlpha, 1)
    FIELD(uint32_t, m_nFirstMeshlet) // of the scene object's
    FIELD(uint16_t, m_nNumMeshlets)
    FIELD(CRenderBufferBinding, m_indexBuffer)
    FIELD(CStrongHandle<InfoForResourceTypeIMaterial2>, m_material)
    // At most kMaxVertexBuffers.
    FIELD(CUtlVector<CRenderBufferBinding>, m_vertexBuffers, {}, .metadata = {{"not_in_schema"}})
    // DrawFlags_t; files have a bool for each that is set.
    FIELD(uint16_t, m_nFlags, 0, .notStored = true, .metadata = {{"not_in_schema"}})
    END_FIELDS

    static constexpr int kMaxVertexBuffers = 4;

    void SaveFlags(CKV3TransferSaveContext& context) const;
    void LoadFlags(CKV3TransferLoadContext& context);
};

// --- Meshlets: small parts of a draw call that can be left out by themselves ----------------------------

struct PackedAABB_t {
    FIELDS(PackedAABB_t)
    FIELD(uint32_t, m_nMin)
    FIELD(uint32_t, m_nMax)
    END_FIELDS
};

// A cone from which the meshlet's back is seen.
struct CDrawCullingData {
    FIELDS(CDrawCullingData)
    FIELD(Vector, m_vConeApex)
    FIELD(int8_t[3], m_ConeAxis)
    FIELD(int8_t, m_ConeCutoff)
    END_FIELDS
};

struct CMeshletDescriptor {
    FIELDS(CMeshletDescriptor)
    FIELD(PackedAABB_t, m_PackedAABB)
    FIELD(CDrawCullingData, m_CullingData)
    END_FIELDS
};

// --- The mesh -------------------------------------------------------------------------------------------

// Its box is turned inside out while it is empty.
struct CSceneObjectData {
    FIELDS(CSceneObjectData)
    FIELD(Vector, m_vMinBounds, Vector(FLT_MAX, FLT_MAX, FLT_MAX))
    FIELD(Vector, m_vMaxBounds, Vector(-FLT_MAX, -FLT_MAX, -FLT_MAX))
    FIELD(CUtlVector<CMaterialDrawDescriptor>, m_drawCalls)
    FIELD(CUtlVector<AABB_t>, m_drawBounds)
    FIELD(CUtlVector<CMeshletDescriptor>, m_meshlets)
    FIELD(Vector4D, m_vTintColor, Vector4D(0, 0, 0, 0))
    END_FIELDS
};

// What a mesh has under a name, in any letter case. Two may have the same.
template <class Part> struct CMeshParts : std::multimap<CUtlString, Part, NoCaseLess> {
    bool IsEqual(const CMeshParts& other) const;
};
struct CMeshAttachments : CMeshParts<CAttachment> {};
struct CMeshHitBoxSets : CMeshParts<CHitBoxSet> {};
inline void ChangeValue(CMeshAttachments& parts) { parts.emplace("x", CAttachment()); }
inline void ChangeValue(CMeshHitBoxSets& parts) { parts.emplace("x", CHitBoxSet()); }
CUSTOM_TYPE(CMeshAttachments)
CUSTOM_TYPE(CMeshHitBoxSets)

class CRenderMesh : public CRefMT {
    FIELDS(CRenderMesh)
    FIELD(CUtlVector<CSceneObjectData>, m_sceneObjects)
    FIELD(CUtlVector<std::unique_ptr<CBoneConstraintBase>>, m_constraints)
    FIELD(CRenderSkeleton, m_skeleton)
    FIELD(CMeshAttachments, m_attachments, {}, .metadata = {{"not_in_schema"}})
    FIELD(CMeshHitBoxSets, m_hitboxsets, {}, .metadata = {{"not_in_schema"}})
    FIELD(CStrongHandle<InfoForResourceTypeCMorphSetData>, m_morphSet, {}, .metadata = {{"not_in_schema"}})
    END_ROOT

    CUtlString m_Name; // of its resource

    AABB_t GetBounds() const; // of all scene objects; turned inside out when there is none
    // The controllers of its morphs; none while the morphs aren't loaded.
    std::span<const CFlexController> GetFlexControllers() const;
};
