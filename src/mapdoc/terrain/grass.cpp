/*
 * Turns the visible grass elements of a terrain into tiles of 256 units with heights, densities
 * and tints for each sample. GroupTerrainGrass first puts elements with the same height and tint
 * layers together, GetTerrainGrassTileCenters covers the terrain with tile centers, and
 * BuildTerrainGrassTile samples one group at one center. BuildTerrainGrassTiles runs these steps
 * in that order and moves the results from the terrain's space into the world. No tile is kept
 * between calls, so each call reads the layers as they are at that moment.
 */
#include "mapdoc/terrain/grass.h"

#include "mapdoc/terrain/blocks.h"
#include "mapdoc/terrain/layer.h"
#include "mapdoc/terrain/terrain.h"
#include "mapdoc/terrain/worldheightlayer.h"
#include "mathlib/float16.h"

CLASS(CMapTerrainGrass, CMapTerrainFeature, .label = "Grass",
      .metadata = {{"terrain_elemment_graph_category", "Features"}})

static constexpr float kTileSize = 256, kSampleDistance = kTileSize / TerrainGrassTileData_t::kSide;

void CMapTerrainGrass::GetInputs(CUtlVector<CTerrainInput*>& inputs) {
    inputs.insert(inputs.end(), {&m_HeightInput, &m_DensityInput, &m_TintInput});
}

void CMapTerrainGrass::SetVisible(bool visible) {
    const bool isChanged = visible != IsVisible();
    CMapTerrainFeature::SetVisible(visible);
    // Hidden grass is left out when the tiles are grouped, so a real change makes what the terrain
    // draws outdated. Outside of a terrain there is nobody to tell.
    if (CMapTerrain* terrain = isChanged ? GetTerrain() : nullptr) terrain->InvalidateRenderables();
}

std::vector<TerrainGrassGroup_t> GroupTerrainGrass(const CMapTerrain& terrain) {
    std::vector<TerrainGrassGroup_t> groups;
    for (const CMapTerrainElement* element : GetTerrainElements(&terrain, true)) {
        const auto* grass = ElementCast<CMapTerrainGrass>(const_cast<CMapTerrainElement*>(element));
        if (!grass || !grass->IsVisible()) continue;
        const CMapTerrainLayer *heights = grass->m_HeightInput.FindLayer(*grass),
                               *tints = grass->m_TintInput.FindLayer(*grass);
        // Looks for the first group with the same layers and room for another kind. Four is the
        // limit because a tile has four density slots for each sample. Of five elements with equal
        // layers, four share one group and the fifth opens another. Two missing layers compare
        // equal as well.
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
    // Adding 0.5 to the column and row gives the middle of a tile instead of its corner: with an
    // origin of -512, column 0 has its center at -384 and column 1 at -128.
    for (int i = 0; i < tiles.Count(); ++i)
        centers.push_back({tiles.origin.x + (float(tiles.Column(i)) + 0.5f) * kTileSize,
                           tiles.origin.y + (float(tiles.Row(i)) + 0.5f) * kTileSize});
    return centers;
}

// Clamps to 0..1 and cuts off the fraction, so 0.5 becomes 127. NaN fails the comparison and
// becomes 0, which keeps it out of the conversion to an integer.
static uint8_t ToByte(float value) { return value > 0 ? uint8_t(std::min(value, 1.0f) * 255) : 0; }

static bool HasHeight(const CMapTerrainLayer* layer, const Vector2D& position) {
    // Without a layer, or with one that has no samples, there are no holes.
    if (!layer || layer->GetSamples().values.empty()) return true;
    const TerrainSamples_t& samples = layer->GetSamples();
    // FindNearest counts samples, not floats, hence the multiplication by the channels. The value
    // is read as it is stored, without blending, so that it can be compared exactly with kNothing.
    const float value = samples.values[size_t(samples.FindNearest(position.x, position.y) * samples.channels)];
    return std::isfinite(value) && value != CMapTerrainLayerWorldHeight::kNothing;
}

std::optional<TerrainGrassTileData_t> BuildTerrainGrassTile(const TerrainGrassGroup_t& group, const Vector2D& center,
                                                            const Vector2D& terrainSize) {
    constexpr int kSamples = TerrainGrassTileData_t::kSamples, kSide = TerrainGrassTileData_t::kSide;
    TerrainGrassTileData_t tile;
    std::array<Vector2D, kSamples> positions;
    // Samples run along x first, then y, and lie in the middle of their cells: the outermost are
    // half a sample distance inside the tile's edge, so neighbouring tiles share none.
    for (int i = 0; i < kSamples; ++i)
        positions[i] = {center.x + (float(i % kSide) + 0.5f) * kSampleDistance - kTileSize / 2,
                        center.y + (float(i / kSide) + 0.5f) * kSampleDistance - kTileSize / 2};
    std::array<bool, kSamples> hasGround;
    std::ranges::transform(positions, hasGround.begin(), [&](const Vector2D& position) {
        return std::abs(position.x) <= terrainSize.x / 2 && std::abs(position.y) <= terrainSize.y / 2 &&
               HasHeight(group.heights, position);
    });

    // One buffer for both uses: densities need one float for each sample, the tints further down
    // need three.
    std::vector<float> values(kSamples * 3, 1.0f);
    for (size_t kind = 0; kind < group.kinds.size(); ++kind) {
        tile.materials[kind] = group.kinds[kind].material;
        const CMapTerrainLayer* density = group.kinds[kind].density;
        if (density) density->GetSamples().GetValues(positions, 1, values);
        for (int i = 0; i < kSamples; ++i)
            tile.densities[i * 4 + kind] = !hasGround[i] ? 0 : density ? ToByte(values[i]) : 255;
    }
    // Densities above 0 are only written where there is ground. Past this line at least one sample
    // has ground, and the search for the base height relies on that.
    if (std::ranges::all_of(tile.densities, [](uint8_t density) { return density == 0; })) return {};

    const auto getHeight = [&](const Vector2D& position) {
        return group.heights ? group.heights->GetSamples().GetHeight(position.x, position.y) : 0;
    };
    // Heights are stored relative to the first sample with ground, because 16-bit floats get
    // coarse far from 0: between 4096 and 8192 they are 4 units apart, between 8 and 16 only
    // 1/128. The transform puts the base back as its z. Samples without ground get 0, which
    // doesn't show since their density is 0.
    const float base = getHeight(positions[size_t(std::ranges::find(hasGround, true) - hasGround.begin())]);
    for (int i = 0; i < kSamples; ++i)
        tile.heights[i] = float16::ConvertFloatTo16bits(hasGround[i] ? getHeight(positions[i]) - base : 0);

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
    const Vector2D size(terrain.GetScales().x, terrain.GetScales().y);
    const std::vector<Vector2D> centers = GetTerrainGrassTileCenters(size);
    std::vector<TerrainGrassTileData_t> tiles;
    int index = 0;
    for (const TerrainGrassGroup_t& group : GroupTerrainGrass(terrain)) {
        // The first group stays in place and the next ones move by a quarter unit along x and y:
        // group 1 by (-0.25, 0.25), group 2 by (0.25, -0.25), group 3 by (-0.25, -0.25), group 4
        // by (0.25, 0.25). Group 5 moves like group 1 again.
        const Vector apart = index == 0 ? Vector() : Vector(index & 1 ? -0.25f : 0.25f, index & 2 ? -0.25f : 0.25f, 0);
        for (const Vector2D& center : centers) {
            std::optional<TerrainGrassTileData_t> tile = BuildTerrainGrassTile(group, center, size);
            if (!tile) continue;
            matrix3x4_t moved = tile->transform;
            // A tile comes without rotation, so building the matrix anew from its position loses
            // nothing. The offset is added before toWorld and therefore turns with the terrain.
            MatrixInitialize(moved, moved.Position() + apart, {1, 0, 0}, {0, 1, 0}, {0, 0, 1});
            ConcatTransforms(toWorld, moved, tile->transform);
            tiles.push_back(std::move(*tile));
        }
        // Counts groups that gave no tiles, too, so that a group's offset depends on its place in
        // the order and not on where the others grow.
        ++index;
    }
    return tiles;
}

void CMapTerrain::CollectGrass(std::vector<TerrainGrassTileData_t>& tiles) const {
    if (GetPrefab()) return; // the terrain around it has its grass
    for (TerrainGrassTileData_t& tile : BuildTerrainGrassTiles(*this)) tiles.push_back(std::move(tile));
}
