#pragma once
// Grass on a terrain. Nothing of it is stored: whoever draws it, or builds the map, asks for its tiles.

#include "mapdoc/buildrecords.h"
#include "mapdoc/terrain/samples.h"
#include "mapdoc/terrain/terrainelement.h"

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
    void SetVisible(bool visible) override; // the terrain draws it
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
std::vector<TerrainGrassGroup_t> GroupTerrainGrass(const CMapTerrain& terrain); // of what is visible

std::vector<Vector2D> GetTerrainGrassTileCenters(const Vector2D& terrainSize);
// In the terrain's space. Nothing when no grass grows there: beyond the terrain, and over holes in its heights.
std::optional<TerrainGrassTileData_t> BuildTerrainGrassTile(const TerrainGrassGroup_t& group, const Vector2D& center,
                                                            const Vector2D& terrainSize);
// All grass of the terrain, in the world. Where groups overlap, they stand a little apart.
std::vector<TerrainGrassTileData_t> BuildTerrainGrassTiles(const CMapTerrain& terrain);
