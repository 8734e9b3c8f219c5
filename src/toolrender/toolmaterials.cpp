/*
 * Builds the states that tool geometry is drawn in: a material, a layer and a set of shader
 * values. States compare attributes by address, so equal requests must get the same object back,
 * or their geometry could not share a batch. Modes and plain handles take theirs from tables built
 * once on first use; textured handles look theirs up in a list of those still in use.
 */
#include "toolrender/toolmaterials.h"

#include "iface/globals.h"
#include "iface/resourcesystem.h"

#include <array>
#include <mutex>

namespace {

// The handle binds to the file's name; the host loads the file as one of the module's resources.
CResourceHandle FindToolMaterial(const char* name) {
    return g_pResourceSystem ? CResourceHandle(g_pResourceSystem->GetResourceBinding(name)) : CResourceHandle();
}

using SharedAttributes = std::shared_ptr<const CRenderAttributes>;

// What each flag of a state sets.
constexpr struct {
    uint32_t flag;
    CUtlStringToken token;
} kModeValues[] = {
    {0x4, RenderAttribute::IS_SHADED},
    {0x8, CUtlStringToken{0x8D5CC9CCu}},
    {TOOLSTATE_ON_TOP, RenderAttribute::NO_DEPTH_TEST},
    {TOOLSTATE_THICK, RenderAttribute::THICK_LINES},
    {TOOLSTATE_2D_VIEW, RenderAttribute::IS_2D_VIEW},
    {TOOLSTATE_DEPTH_BIAS, CUtlStringToken{0x01E92082u}},
};
// Kept apart from the table above because its value is a vector of four equal numbers instead of
// an integer.
constexpr uint32_t kVectorFlag = 0x80;
constexpr CUtlStringToken kVectorToken{0x5F24B748u};
// One more than the highest combination of flags, 0x1FF, as the highest flag is 0x100. A larger
// flag needs a larger table.
constexpr uint32_t kFlagCount = 0x200;

SharedAttributes MakeModeAttributes(uint32_t flags) {
    auto attributes = std::make_shared<CRenderAttributes>();
    // ToolVertex_t carries its normals as three plain floats.
    attributes->Set(RenderAttribute::COMPRESSED_NORMALS, 0);
    // A flag that isn't set writes an explicit 0. With 0x30, NO_DEPTH_TEST and THICK_LINES become
    // 1 and the other entries 0.
    for (const auto& [flag, token] : kModeValues) attributes->Set(token, int32_t((flags & flag) != 0));
    const float value = flags & kVectorFlag ? 1 : 0;
    attributes->Set(kVectorToken, Vector4D(value, value, value, value));
    return attributes;
}

// Material and wires don't tell apart what shaders get.
const SharedAttributes& GetModeAttributes(uint32_t flags) {
    // Initialized once, even when several threads come here first. Entries with a wire or
    // translucent bit stay null, which leaves 512 / 4 = 128 that are filled.
    static const auto table = [] {
        std::array<SharedAttributes, kFlagCount> made;
        for (uint32_t i = 0; i < kFlagCount; ++i)
            made[i] = i & (TOOLSTATE_WIRE | TOOLSTATE_TRANSLUCENT) ? nullptr : MakeModeAttributes(i);
        return made;
    }();
    // Masks out bits beyond the table and the two that choose the material, so the null entries
    // are not reached. For example, 0x33 and 0x30 both give entry 0x30.
    return table[flags & (kFlagCount - 1) & ~(TOOLSTATE_WIRE | TOOLSTATE_TRANSLUCENT)];
}

const SharedAttributes& GetHandleAttributes(bool isOnTop, bool hasBorder) {
    static const auto table = [] {
        std::array<SharedAttributes, 4> made;
        for (int i = 0; i < 4; ++i) {
            auto attributes = std::make_shared<CRenderAttributes>();
            attributes->Set(RenderAttribute::COMPRESSED_NORMALS, 0);
            // The index is read as two bits: the upper is the depth test, the lower the border.
            // Entry 3 is on top with a border, matching the sum used for the lookup.
            attributes->Set(RenderAttribute::NO_DEPTH_TEST, i / 2);
            attributes->Set(CUtlStringToken("D_BORDER"), i % 2);
            made[i] = std::move(attributes);
        }
        return made;
    }();
    return table[isOnTop * 2 + hasBorder];
}

int GetLayer(bool isOnTop, bool isTranslucent) {
    if (isOnTop) return isTranslucent ? TOOLLAYER_TRANSLUCENT_ON_TOP : TOOLLAYER_OPAQUE_ON_TOP;
    return isTranslucent ? TOOLLAYER_TRANSLUCENT : TOOLLAYER_OPAQUE;
}

// Follows the order of ToolHandleShape, with null for None. The last entry, 9, has no value in
// that enum and is used for handles with a texture.
constexpr const char* kHandleShapes[] = {
    nullptr, "square", "circle", "cross", "ring", "square_ring", "edged_circle", "diamond", "edged_diamond", "generic"};
constexpr int kGenericHandle = 9;

CResourceHandle FindHandleMaterial(int shape, bool isTranslucent) {
    // An empty handle means that nothing is drawn. Shape 4, translucent, gives
    // "materials/tools/handle_ring_translucent.kmat".
    if (shape <= 0 || shape > kGenericHandle) return {};
    const std::string name = std::string("materials/tools/handle_") + kHandleShapes[shape];
    return FindToolMaterial((name + (isTranslucent ? "_translucent.kmat" : ".kmat")).c_str());
}

} // namespace

ToolRenderState_t GetModeRenderState(uint32_t flags) {
    constexpr const char* kMaterials[] = {"materials/tools/fill_vertex_color.kmat",
                                          "materials/tools/wireframe_vertex_color.kmat",
                                          "materials/tools/vertex_color_translucent.kmat",
                                          "materials/tools/wireframe_vertex_color_translucent.kmat"};
    // The two lowest bits are the index: 0 is filled, 1 wire, 2 translucent and 3 both. The list
    // above must keep this order.
    return {FindToolMaterial(kMaterials[flags & (TOOLSTATE_WIRE | TOOLSTATE_TRANSLUCENT)]),
            GetLayer(flags & TOOLSTATE_ON_TOP, flags & TOOLSTATE_TRANSLUCENT),
            GetModeAttributes(flags)};
}

ToolRenderState_t GetSelectionOverlayState(bool isTwoSided) {
    return {FindToolMaterial(isTwoSided ? "materials/tools/selection_overlay_nocull.kmat"
                                        : "materials/tools/selection_overlay.kmat"),
            TOOLLAYER_SELECTION,
            nullptr};
}

ToolRenderState_t GetHandleRenderState(ToolHandleShape shape, bool isOnTop, bool hasBorder, bool isTranslucent) {
    // A value outside the enum becomes 0 and so gets no material. This also keeps a cast 9 from
    // choosing the generic handle, which needs a texture.
    const bool isKnown = shape > ToolHandleShape::None && shape <= ToolHandleShape::EdgedDiamond;
    return {FindHandleMaterial(isKnown ? int(shape) : 0, isTranslucent),
            GetLayer(isOnTop, isTranslucent),
            GetHandleAttributes(isOnTop, hasBorder)};
}

ToolRenderState_t GetTexturedHandleRenderState(const CResourceHandle& texture, bool isOnTop, bool isTranslucent) {
    // Handles with the same picture are drawn together. A state lasts as long as something is drawn with it, and so
    // holds no texture of a host that has gone.
    static std::mutex mutex;
    // Holds weak references, so the list itself keeps no attributes or textures alive.
    static std::vector<std::weak_ptr<const CRenderAttributes>> known;
    std::scoped_lock lock(mutex);
    std::erase_if(known, [](const auto& entry) { return entry.expired(); });
    SharedAttributes found;
    for (const auto& entry : known) {
        // An entry can still expire after the cleanup above, when another thread drops its last
        // state. Locking it keeps it alive for the comparison.
        const SharedAttributes attributes = entry.lock();
        // The result of Find can be dereferenced because each entry in the list was given a
        // texture below before it was added. Translucency isn't compared, since it affects just
        // the material and the layer.
        if (attributes && *attributes->Find<CResourceHandle>(RenderAttribute::HANDLE_TEXTURE) == texture &&
            attributes->GetInt(RenderAttribute::NO_DEPTH_TEST) == isOnTop)
            found = attributes;
    }
    if (!found) {
        auto attributes = std::make_shared<CRenderAttributes>();
        attributes->Set(RenderAttribute::HANDLE_TEXTURE, texture);
        attributes->Set(RenderAttribute::NO_DEPTH_TEST, int32_t(isOnTop));
        // The strong reference goes to found first; the list alone would let the attributes expire
        // at once.
        known.push_back(found = std::move(attributes));
    }
    return {FindHandleMaterial(kGenericHandle, isTranslucent), GetLayer(isOnTop, isTranslucent), std::move(found)};
}

const RenderInputLayout_t* GetColoredVertexLayout() {
    // The offsets are taken from ToolVertex_t, so they follow when its members move, but a new
    // member needs a row of its own here.
    static constexpr PackedInputLayoutField_t kFields[] = {
        {"position", 0, VERTEX_FORMAT_FLOAT3, offsetof(ToolVertex_t, position)},
        {"normal", 0, VERTEX_FORMAT_FLOAT3, offsetof(ToolVertex_t, normal)},
        {"texcoord", 0, VERTEX_FORMAT_FLOAT3, offsetof(ToolVertex_t, texcoord)},
        {"tangent", 0, VERTEX_FORMAT_FLOAT4, offsetof(ToolVertex_t, tangent)},
        {"color", 0, VERTEX_FORMAT_UNORM8X4, offsetof(ToolVertex_t, color)},
        {"texcoord", 13, VERTEX_FORMAT_UINT1, 0, 1, 1, 1},
    };
    return g_pRenderDevice ? g_pRenderDevice->CreateInputLayout("ColoredVertexLayout", kFields) : nullptr;
}
