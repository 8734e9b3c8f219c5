#include "mapdoc/terrain/grass.h"

#include "mapdoc/terrain/blocks.h"
#include "mapdoc/terrain/layer.h"
#include "mapdoc/terrain/terrain.h"
#include "mathlib/float16.h"

CLASS(CMapTerrainGrass, CMapTerrainFeature, .label = "Grass",
      .metadata = {{"terrain_elemment_graph_category", "Features"}})

static constexpr float kTileSize = 256, kSampleDistance = kTileSize / TerrainGrassTileData_t::kSide;

void CMapTerrainGrass::GetInputs(CUtlVector<CTerrainInput*>& inputs) {
    inputs.insert(inputs.end(), {&m_HeightInput, &m_DensityInput, &m_TintInput});
}

std::vector<TerrainGrassGroup_t> GroupTerrainGrass(const CMapTerrain& terrain) {
    std::vector<TerrainGrassGroup_t> groups;
    for (const CMapTerrainElement* element : GetTerrainElements(&terrain, true)) {
        const auto* grass = ElementCast<CMapTerrainGrass>(const_cast<CMapTerrainElement*>(element));
        if (!grass) continue;
        const CMapTerrainLayer *heights = grass->m_HeightInput.FindLayer(*grass),
                               *tints = grass->m_TintInput.FindLayer(*grass);
        auto group = std::ranges::find_if(groups, [&](const TerrainGrassGroup_t& other) {
            return other.kinds.size() < 4 && other.heights == heights && other.tints == tints;
        });
        if (group == groups.end()) group = groups.insert(group, {.heights = heights, .tints = tints, .kinds = {}});
        group->kinds.push_back({grass->m_MaterialName, grass->m_DensityInput.FindLayer(*grass)});
    }
    return groups;
}

std::vector<Vector2D> GetTerrainGrassTileCenters(const Vector2D& size) {
    const TerrainBlocks_t tiles = CoverTerrainWithBlocks(size, kTileSize);
    std::vector<Vector2D> centers;
    for (int i = 0; i < tiles.Count(); ++i)
        centers.push_back({tiles.origin.x + (float(tiles.Column(i)) + 0.5f) * kTileSize,
                           tiles.origin.y + (float(tiles.Row(i)) + 0.5f) * kTileSize});
    return centers;
}

static uint8_t ToByte(float value) { return value > 0 ? uint8_t(std::min(value, 1.0f) * 255) : 0; }

std::optional<TerrainGrassTileData_t> BuildTerrainGrassTile(const TerrainGrassGroup_t& group, const Vector2D& center) {
    constexpr int kSamples = TerrainGrassTileData_t::kSamples, kSide = TerrainGrassTileData_t::kSide;
    TerrainGrassTileData_t tile;
    std::array<Vector2D, kSamples> positions;
    for (int i = 0; i < kSamples; ++i)
        positions[i] = {center.x + (float(i % kSide) + 0.5f) * kSampleDistance - kTileSize / 2,
                        center.y + (float(i / kSide) + 0.5f) * kSampleDistance - kTileSize / 2};

    std::vector<float> values(kSamples * 3, 1.0f);
    for (size_t kind = 0; kind < group.kinds.size(); ++kind) {
        tile.materials[kind] = group.kinds[kind].material;
        const CMapTerrainLayer* density = group.kinds[kind].density;
        if (density) density->GetSamples().GetValues(positions, 1, values);
        for (int i = 0; i < kSamples; ++i) tile.densities[i * 4 + kind] = density ? ToByte(values[i]) : 255;
    }
    if (std::ranges::all_of(tile.densities, [](uint8_t density) { return density == 0; })) return {};

    const auto getHeight = [&](const Vector2D& position) {
        return group.heights ? group.heights->GetSamples().GetHeight(position.x, position.y) : 0;
    };
    const float base = getHeight(positions[0]);
    for (int i = 0; i < kSamples; ++i) tile.heights[i] = float16::ConvertFloatTo16bits(getHeight(positions[i]) - base);

    if (group.tints) group.tints->GetSamples().GetValues(positions, 3, values);
    for (int i = 0; i < kSamples * 3; ++i) {
        tile.tints[i] = group.tints ? ToByte(values[i]) : 255;
        tile.skewBrightness[i] = i % 3 < 2 ? 127 : 255; // upright, and as bright as it is
    }
    MatrixInitialize(tile.transform, {center.x, center.y, base}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1});
    return tile;
}

std::vector<TerrainGrassTileData_t> BuildTerrainGrassTiles(const CMapTerrain& terrain) {
    const matrix3x4_t toWorld = terrain.GetTransformMatrix();
    const std::vector<Vector2D> centers = GetTerrainGrassTileCenters({terrain.GetScales().x, terrain.GetScales().y});
    std::vector<TerrainGrassTileData_t> tiles;
    int index = 0;
    for (const TerrainGrassGroup_t& group : GroupTerrainGrass(terrain)) {
        const Vector apart = index == 0 ? Vector() : Vector(index & 1 ? -0.25f : 0.25f, index & 2 ? -0.25f : 0.25f, 0);
        for (const Vector2D& center : centers) {
            std::optional<TerrainGrassTileData_t> tile = BuildTerrainGrassTile(group, center);
            if (!tile) continue;
            matrix3x4_t moved = tile->transform;
            MatrixInitialize(moved, moved.Position() + apart, {1, 0, 0}, {0, 1, 0}, {0, 0, 1});
            ConcatTransforms(toWorld, moved, tile->transform);
            tiles.push_back(std::move(*tile));
        }
        ++index;
    }
    return tiles;
}

void CMapTerrain::CollectGrass(std::vector<TerrainGrassTileData_t>& tiles) const {
    if (GetPrefab()) return; // the terrain around it has its grass
    for (TerrainGrassTileData_t& tile : BuildTerrainGrassTiles(*this)) tiles.push_back(std::move(tile));
}
