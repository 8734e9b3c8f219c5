/*
 * Registers the mesh types for loading and saving, and adds the steps that their field lists can't
 * express. Draw flags are bits in memory, but files have a bool for each or a single number or
 * name, and one table translates between these forms. Attachments and hit box sets are multimaps
 * in memory and arrays of key and value entries in files. The mesh itself merges the bounds of its
 * scene objects and looks up flex controllers in its morph set resource.
 */
#include "modeldata/rendermesh.h"

#include "modeldata/resourcedata.h"
#include "morv0/keyvalues3.h"
#include "schemalib/hostenum.h"
#include "schemalib/serialize.h"
#include "schemalib/values.h"

#include <algorithm>

ENUM_ROWS(RenderPrimitiveType_t, RENDER_PRIMITIVE_TYPES, IS_HOST_ENUM)
ENUM_ROWS(MeshDrawPrimitiveFlags_t, STORED_DRAW_FLAGS)
CLASS(CRenderBufferBinding, void)
CLASS(CMaterialDrawDescriptor, void, .save = CALL(CMaterialDrawDescriptor::SaveFlags),
      .load = CALL(CMaterialDrawDescriptor::LoadFlags))
CLASS(PackedAABB_t, void)
CLASS(CDrawCullingData, void)
CLASS(CMeshletDescriptor, void)
CLASS(CSceneObjectData, void)
CLASS(CRenderMesh, void, .storesClassName = true)

// --- Draw flags -----------------------------------------------------------------------------------------

namespace {

// The bits in memory differ from the stored ones: the shadow fast path is 4 in memory and 1 in a
// stored number. A row can take several stored bits, or 0 when no stored number can give the flag,
// as with the light map.
struct DrawFlagRow {
    DrawFlags_t flag;
    CKV3MemberName key;   // the bool of a draw call that stands for it
    uint32_t storedFlags; // the MeshDrawPrimitiveFlags_t that do
};

// In the order in which the bools are saved.
constexpr DrawFlagRow kDrawFlags[] = {
    {DRAW_SHADOW_FAST_PATH, "m_bUseShadowFastPath", 1},
    {DRAW_COMPRESSED_NORMALS, "m_bUseCompressedNormalTangent", 2},
    {DRAW_COMPRESSED_NORMALS_2, "m_bCompressedNormalTangent2", 4},
    {DRAW_LAYOUT_NOT_MATCHED, "m_bIsNotMatchedToMaterial", 8},
    {DRAW_LIGHTING_FROM_VERTICES, "m_bHasBakedLightingFromVertexStream", 16 | 32},
    {DRAW_LIGHTING_FROM_LIGHT_MAP, "m_bHasBakedLightingFromLightMap", 0},
    {DRAW_CAN_BATCH, "m_bCanBatchWithDynamicShaderConstants", 64},
    {DRAW_LAST, "m_bDrawLast", 128},
};

// A name has to match a whole row, letter case included, so a string that joins several names
// gives 0.
uint32_t StoredDrawFlags(const KeyValues3& value) {
    if (!value.IsString()) return uint32_t(value.GetInt64());
    for (const EnumRow& row : enumInfo_MeshDrawPrimitiveFlags_t.rows)
        if (std::string_view(row.name) == value.GetString()) return uint32_t(row.value);
    return 0;
}

} // namespace

uint16_t DrawFlagsFromValue(const KeyValues3& value) {
    const uint32_t stored = StoredDrawFlags(value);
    uint16_t flags = 0;
    // One of a row's stored bits is enough. 37, which is 32 + 4 + 1, gives 16 | 2 | 4 = 22:
    // lighting from vertices, the second normal encoding and the shadow fast path.
    for (const DrawFlagRow& row : kDrawFlags)
        if (stored & row.storedFlags) flags |= row.flag;
    return flags;
}

void CMaterialDrawDescriptor::SaveFlags(CKV3TransferSaveContext& context) const {
    // Flags that are clear leave no member behind.
    for (const DrawFlagRow& row : kDrawFlags)
        if (m_nFlags & row.flag) context.CurrentObject()->SetMemberBool(row.key, true);
}

void CMaterialDrawDescriptor::LoadFlags(CKV3TransferLoadContext& context) {
    const KeyValues3& stored = *context.CurrentObject();
    m_nFlags = 0;
    // Needs m_vertexBuffers to be loaded already. Without buffers the flags stay 0, whatever the
    // file says about them.
    if (m_vertexBuffers.IsEmpty()) return; // nothing is drawn
    // Too many buffers don't stop the load: the first four are kept, and the flags are still read.
    if (m_vertexBuffers.Count() > kMaxVertexBuffers) {
        context.ReportFormattedError("A draw call can't have %d vertex buffers", m_vertexBuffers.Count());
        m_vertexBuffers.resize(kMaxVertexBuffers);
    }
    // This member wins over the bools, which aren't looked at once it is there, even if it gives
    // no flags.
    if (const KeyValues3* flags = stored.FindMember("m_nFlags")) {
        m_nFlags = DrawFlagsFromValue(*flags);
        return;
    }
    for (const DrawFlagRow& row : kDrawFlags)
        if (stored.GetMemberBool(row.key)) m_nFlags |= row.flag;
}

uint16_t GetMeshDrawFlags(const MeshDrawOptions_t& options) {
    uint16_t flags = 0;
    // At most one normal encoding is set, while both kinds of vertex lighting share a flag.
    // Encoding 2 with float lighting gives 2 | 16 = 18.
    if (options.m_nNormalCompression == 1) flags |= DRAW_COMPRESSED_NORMALS;
    if (options.m_nNormalCompression == 2) flags |= DRAW_COMPRESSED_NORMALS_2;
    if (options.m_bPackedVertexLighting || options.m_bFloatVertexLighting) flags |= DRAW_LIGHTING_FROM_VERTICES;
    if (options.m_bLightMap) flags |= DRAW_LIGHTING_FROM_LIGHT_MAP;
    return flags;
}

// --- The mesh -------------------------------------------------------------------------------------------

AABB_t CRenderMesh::GetBounds() const {
    // Starting from the inside-out box of an empty object lets the first real corner replace
    // FLT_MAX and -FLT_MAX, and objects that are still empty change nothing.
    const CSceneObjectData empty;
    AABB_t bounds(empty.m_vMinBounds, empty.m_vMaxBounds);
    for (const CSceneObjectData& object : m_sceneObjects) {
        for (int i = 0; i < 3; ++i) {
            bounds.m_vMinBounds[i] = std::min(bounds.m_vMinBounds[i], object.m_vMinBounds[i]);
            bounds.m_vMaxBounds[i] = std::max(bounds.m_vMaxBounds[i], object.m_vMaxBounds[i]);
        }
    }
    return bounds;
}

std::span<const CFlexController> CRenderMesh::GetFlexControllers() const {
    // The span looks into the resource's own data and doesn't keep it alive, so it shouldn't be
    // held for longer than the morph set is loaded.
    const CMorphSetData* morphs = GetResourceData(m_morphSet);
    return morphs ? std::span<const CFlexController>(morphs->m_FlexControllers) : std::span<const CFlexController>();
}

// --- Parts by name --------------------------------------------------------------------------------------

template <class Part> bool CMeshParts<Part>::IsEqual(const CMeshParts& other) const {
    // Parts are compared pair by pair in map order. Those that share a name stand in the order in
    // which they were added, so that order counts too.
    return std::ranges::equal(*this, other, [](const auto& a, const auto& b) {
        return a.first == b.first && ValuesAreEqual(TypeOf<Part>::type, &a.second, &b.second);
    });
}

template <class Part>
static void SaveParts(const CMeshParts<Part>& parts, KeyValues3& stored, CKV3TransferSaveContext& context) {
    // An entry for each part, rather than a member for each name, keeps parts apart that share a
    // name.
    stored.SetToEmptyArray();
    for (const auto& [name, part] : parts) {
        KeyValues3& entry = *stored.ArrayAddToTail();
        entry.SetMemberString("key", name);
        SaveValue(TypeOf<Part>::type, &part, *entry.AddMember("value"), context);
    }
}

template <class Part>
static void LoadParts(CMeshParts<Part>& parts, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    parts.clear();
    for (int i = 0; i < stored.GetArrayElementCount(); ++i) {
        const KeyValues3& entry = *stored.GetArrayElement(i);
        const KeyValues3* value = entry.FindMember("value");
        // An entry without a value is skipped and leaves no empty part under its key.
        if (!value) continue;
        // The part is made inside the map and loaded in place. It goes behind earlier ones of the
        // same name, which keeps the order of the file.
        LoadValue(TypeOf<Part>::type, &parts.emplace(entry.GetMemberString("key"), Part())->second, *value, context);
    }
}

void SaveValue(const CMeshAttachments& parts, KeyValues3& stored, CKV3TransferSaveContext& context) {
    SaveParts(parts, stored, context);
}
void LoadValue(CMeshAttachments& parts, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    LoadParts(parts, stored, context);
}
void SaveValue(const CMeshHitBoxSets& parts, KeyValues3& stored, CKV3TransferSaveContext& context) {
    SaveParts(parts, stored, context);
}
void LoadValue(CMeshHitBoxSets& parts, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    LoadParts(parts, stored, context);
}
