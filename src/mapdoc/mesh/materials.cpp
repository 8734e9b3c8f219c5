/*
 * Loads materials by name and answers questions about loaded ones. Handles are resolved in
 * FindMaterial, which gives null without a material system or a filled handle, so that queries
 * fall back to zero, empty text or nothing. GetMapMaterialFlags folds integer attributes into one
 * mask through a table, and IsVisBlockingMaterial decides from that mask. GetMaterialMappingSize
 * falls back first on the texture's own size and then on the game configuration's default.
 */
#include "mapdoc/mesh/materials.h"

#include "common/resourcename.h"
#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "mapdoc/gamedata/gameconfig.h"
#include "mathlib/vector.h"

CMaterialHandle LoadMaterial(TextView name) {
    if (!g_pMaterialSystem2 || !g_pResourceSystem || name.empty()) return {};
    CResourceName resource;
    if (!resource.SetWithExtension(name, ResourceType("kmat")) || resource.IsEmpty()) return {};
    return g_pResourceSystem->FindOrLoadResource(resource.Get(), "map mesh");
}

// The names are compared as they stand first, and only when they differ are both brought to the
// form of a "kmat" resource name and compared again.
bool IsSameMaterial(TextView name, TextView other) {
    const auto fix = [](TextView text) { return FixupResourceNameForType(ResourceType("kmat"), text); };
    return K_stricmp_fast(name, other) == 0 || fix(name) == fix(other);
}

static const IMaterial2* FindMaterial(const CMaterialHandle& material) {
    return g_pMaterialSystem2 && material ? g_pMaterialSystem2->GetMaterial(material.Get()) : nullptr;
}

int GetMaterialInt(const CMaterialHandle& material, CUtlStringToken attribute) {
    int32_t value = 0;
    const IMaterial2* found = FindMaterial(material);
    return found && found->GetInt(attribute, &value) ? value : 0;
}

const char* GetMaterialText(const CMaterialHandle& material, CUtlStringToken attribute) {
    const char* text = "";
    const IMaterial2* found = FindMaterial(material);
    return found && found->GetString(attribute, &text) ? text : "";
}

std::optional<float> GetMaterialNumber(const CMaterialHandle& material, CUtlStringToken attribute) {
    const IMaterial2* found = FindMaterial(material);
    float number = 0;
    int32_t integer = 0;
    // The float is asked for first, the integer only when there is none: an integer 3 comes back
    // as 3.0. An attribute that is there and 0 gives 0, one that isn't gives nothing, a difference
    // GetMaterialInt can't show.
    if (found && found->GetFloat(attribute, &number)) return number;
    if (found && found->GetInt(attribute, &integer)) return float(integer);
    return {};
}

// An attribute that isn't 0 adds its row's bits. Rows may share a bit, as the first two do, and
// one row may set several: the one for kMaterialBlocksNothing adds 0x808.
static constexpr struct {
    CUtlStringToken attribute;
    uint16_t flags;
} kFlagAttributes[] = {
    {CUtlStringToken("alphatest"), MAPMATERIAL_SEE_THROUGH},
    {CUtlStringToken("translucent"), MAPMATERIAL_SEE_THROUGH},
    {CUtlStringToken(0x9AAF2527u), 0x2},
    {CUtlStringToken(0x47FE04DBu), 0x4},
    {kMaterialBlocksNothing, 0x8 | MAPMATERIAL_BLOCKS_NOTHING},
    {CUtlStringToken("mapbuilder.visblocker"), MAPMATERIAL_VIS_BLOCKER},
    {CUtlStringToken("mapbuilder.nodraw"), MAPMATERIAL_NO_DRAW},
    {kMaterialHidesForBuild, 0x40},
    {kMaterialIsForTools, 0x100},
    {CUtlStringToken(0xC8F43441u), 0x200},
    {CUtlStringToken("tools.light_volume_boundary"), 0x400},
    {CUtlStringToken("mapbuilder.sky"), MAPMATERIAL_SKY},
};

uint16_t GetMapMaterialFlags(const CMaterialHandle& material) {
    uint16_t flags = 0;
    for (const auto& row : kFlagAttributes)
        if (GetMaterialInt(material, row.attribute) != 0) flags |= row.flags;
    return flags;
}

bool IsVisBlockingMaterial(const CMaterialHandle& material) {
    // Needed because a material that isn't found has no flags, and would pass the tests below as
    // an ordinary opaque one.
    if (!FindMaterial(material)) return false;
    const uint16_t flags = GetMapMaterialFlags(material);
    // These win over the rest: a translucent sky doesn't block.
    if (flags & (MAPMATERIAL_SEE_THROUGH | MAPMATERIAL_BLOCKS_NOTHING)) return false;
    // What is drawn blocks. What isn't drawn blocks only as a vis blocker, as sky, or when it
    // accepts vis by its own attribute.
    return !(flags & MAPMATERIAL_NO_DRAW) || flags & (MAPMATERIAL_VIS_BLOCKER | MAPMATERIAL_SKY) ||
           GetMaterialInt(material, CUtlStringToken("mapbuilder.acceptvis")) != 0;
}

std::optional<std::span<const char* const>> GetMaterialVertexInputs(const CMaterialHandle& material) {
    const IMaterial2* found = FindMaterial(material);
    int32_t count = 0;
    const char* const* names = found ? found->GetVertexInputs(&count) : nullptr;
    if (!names) return {};
    return std::span(names, size_t(count));
}

std::optional<Vector2D> GetMaterialTextureSize(const CMaterialHandle& material) {
    const IMaterial2* found = FindMaterial(material);
    int32_t width = 0, height = 0;
    // A size that is returned is above 0 on both axes.
    if (!found || !found->GetTextureSize(&width, &height) || width <= 0 || height <= 0) return {};
    return Vector2D(float(width), float(height));
}

Vector2D GetMaterialMappingSize(const CMaterialHandle& material) {
    // Whole and at least 1: 0.5 becomes 1, and 64.7 becomes 64.
    const float missing = std::trunc(std::max(GetEditorGameConfig().GetDefaultTextureWorldSize(), 1.0f));
    Vector2D size;
    if (const IMaterial2* found = FindMaterial(material)) found->GetMappingSize(&size.x, &size.y);
    const Vector2D texels = GetMaterialTextureSize(material).value_or(Vector2D(missing, missing));
    // The axes fall back separately: a mapping size of 128 x 0 with a texture of 256 x 512 gives
    // 128 x 512. Written as "not above 0", the test also replaces NaN.
    for (int axis = 0; axis < 2; ++axis)
        if (!(size[axis] > 0)) size[axis] = texels[axis];
    return size;
}
