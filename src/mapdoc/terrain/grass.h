#pragma once
// Grass on a terrain. Nothing of it is stored: whoever draws it, or builds the map, asks for its tiles.

#include "mapdoc/terrain/samples.h"
#include "mapdoc/terrain/terrainelement.h"

#include <array>

class CMapTerrainGrass : public CMapTerrainFeature {
public:
    FIELDS(CMapTerrainGrass)
    FIELD(CUtlString, m_MaterialName, {}, .key = "materialName", .label = "Material",
          .help = "Material to be applied to the grass cards", .editor = EDIT_RESOURCE, .editorArgument = "kmat")
    FIELD(CTerrainInput, m_HeightInput, CTerrainInput("heightInput"), .key = "heightInput", .label = "Height",
          .help = "Layer which specifies the height the grass will be placed at. Grass placement only supports height, "
                  "not displacement.")
    FIELD(CTerrainInput, m_DensityInput, CTerrainInput("densityInput"), .key = "densityInput", .label = "Density Layer",
          .help = "Layer which specified the density at which the grass is to be placed across the terrain.")
    FIELD(CTerrainInput, m_TintInput, CTerrainInput("tintInput"), .key = "tintInput", .label = "Tint Layer",
          .help = "Layer which provides a color tint to be applied to the grass.")
    END_FIELDS

    CUtlString GetDisplayName() const override { return "Grass"; }
    void GetInputs(CUtlVector<CTerrainInput*>& inputs) override;
    void Update(TerrainUpdateRecord_t&) override { InvalidateRenderables(); }
};

// Up to four kinds of grass that grow on the same heights and have the same tint.
struct TerrainGrassGroup_t {
    const CMapTerrainLayer *heights = nullptr, *tints = nullptr; // null: at height 0, and white
    struct Kind {
        CUtlString material;
        const CMapTerrainLayer* density; // null: as much as there can be
    };
    std::vector<Kind> kinds;
};
std::vector<TerrainGrassGroup_t> GroupTerrainGrass(const CMapTerrain& terrain);

// A square of 256 units with 16 x 16 samples, row by row from the least coordinates on.
struct TerrainGrassTile_t {
    static constexpr int kSide = 16, kSamples = kSide * kSide;

    matrix3x4_t transform; // of its centre, at the height of the first sample
    std::array<CUtlString, 4> materials;
    std::array<uint16_t, kSamples> heights{};      // half floats above the centre
    std::array<uint8_t, kSamples * 4> densities{}; // of each material
    std::array<uint8_t, kSamples * 3> skewBrightness{}, tints{};
};

std::vector<Vector2D> GetTerrainGrassTileCenters(const Vector2D& terrainSize);
// In the terrain's space. Nothing when no grass grows there.
std::optional<TerrainGrassTile_t> BuildTerrainGrassTile(const TerrainGrassGroup_t& group, const Vector2D& center);
// All grass of the terrain, in the world. Where groups overlap, they stand a little apart.
std::vector<TerrainGrassTile_t> BuildTerrainGrassTiles(const CMapTerrain& terrain);
