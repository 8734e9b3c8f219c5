#pragma once
// What the map editor asks of materials: whether one sees through them, whether they are for tools only, and which data
// of a mesh they read. A material that isn't loaded answers like one that says nothing.

#include "common/resourcehandle.h"
#include "morv0/stringtoken.h"

#include <optional>
#include <span>

struct Vector2D;

using CMaterialHandle = CStrongHandle<InfoForResourceTypeIMaterial2>;

// Waits for the material; empty when it can't be loaded, or when the host has no materials.
CMaterialHandle LoadMaterial(TextView name);
bool IsSameMaterial(TextView name, TextView other); // however they are written; neither has to exist

// Attributes of compiled materials that have no name there.
inline constexpr CUtlStringToken kMaterialIsForTools{0xED93BC73u}, kMaterialHidesForBuild{0xAACFCF0Bu},
    kMaterialBlocksNothing{0x0016903Bu}, kMaterialMergesAlone{0xB63029BDu}, kMaterialIsNotTraced{0x3073C054u};
int GetMaterialInt(const CMaterialHandle& material, CUtlStringToken attribute);          // 0 when there is none
const char* GetMaterialText(const CMaterialHandle& material, CUtlStringToken attribute); // "" when there is none
std::optional<float> GetMaterialNumber(const CMaterialHandle& material, CUtlStringToken attribute); // of any kind

enum MapMaterialFlags_t : uint16_t {
    MAPMATERIAL_SEE_THROUGH = 1,
    MAPMATERIAL_VIS_BLOCKER = 0x10,
    MAPMATERIAL_NO_DRAW = 0x20,
    MAPMATERIAL_BLOCKS_NOTHING = 0x800,
    MAPMATERIAL_SKY = 0x1000,
}; // and others that only renderers know
uint16_t GetMapMaterialFlags(const CMaterialHandle& material);
// Whether one can't see through it in the game.
bool IsVisBlockingMaterial(const CMaterialHandle& material);

// Names of vertex data, as the material's shader has them. Nothing: they aren't known.
std::optional<std::span<const char* const>> GetMaterialVertexInputs(const CMaterialHandle& material);
std::optional<Vector2D> GetMaterialTextureSize(const CMaterialHandle& material); // in texels
// How large the texture counts for what is laid along lines: as large as the material says, or as it is.
Vector2D GetMaterialMappingSize(const CMaterialHandle& material);
