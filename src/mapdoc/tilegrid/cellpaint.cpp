/*
 * Turns the samples painted on one cell into path strokes, flow and fog images, grass data and
 * changes to mesh vertices. GetCellBlend copies a cell's samples out of the layer, and the image,
 * grass and mesh functions work on that copy alone. They all read it in the same way:
 * GetCornersAround picks four samples with their weights, and Mix sums one value over them.
 * GetCellBlend leaves `paths` empty, so the caller has to fill it before MakeGrassRaster or
 * PaintCorners if paths are to thin the ground. DrawCellPaths stands apart, as it works from the
 * grid's edges and vertices instead of samples.
 */
#include "mapdoc/tilegrid/cellpaint.h"

#include "mapdoc/tiles/tileset.h"
#include "morv0/random.h"

#include <set>

using Blend = TileGridBlendSample_t;

// --- Samples --------------------------------------------------------------------------------------------

bool CellBlend_t::HasOverrides() const {
    return std::ranges::any_of(samples, [](const Blend& sample) { return sample.flags != 0; });
}
bool CellBlend_t::HasHeights() const {
    // The height of a default sample is the neutral level, not 0. PaintCorners subtracts the same
    // one.
    return std::ranges::any_of(samples, [](const Blend& sample) { return sample.height != Blend().height; });
}

CellBlend_t GetCellBlend(const TileGridLayer_t& layer, int cell) {
    CellBlend_t blend;
    const auto [x, y] = layer.GetGrid().GetCellCoords(cell);
    // Cells share their border samples: cell column x reads sample columns x * kBlendPerCell up to
    // and including (x + 1) * kBlendPerCell, and the last of these is the first of the next cell.
    // This keeps neighbours without seams.
    for (int j = 0; j < CellBlend_t::WIDTH; ++j)
        for (int i = 0; i < CellBlend_t::WIDTH; ++i)
            blend.samples[size_t(j * CellBlend_t::WIDTH + i)] =
                layer.blend[size_t((y * kBlendPerCell + j) * layer.GetBlendWidth() + x * kBlendPerCell + i)];
    return blend;
}

// The reverse of GetCellBlend: finds the cells whose copy would contain one of the samples.
// Indices outside the layer are skipped, and the result is in ascending order, as it comes from a
// set.
std::vector<int> GetCellsOfBlendSamples(const TileGridLayer_t& layer, std::span<const int> samples) {
    const CTileGridDimensions grid = layer.GetGrid();
    std::set<int> cells;
    for (const int sample : samples) {
        if (sample < 0 || size_t(sample) >= layer.blend.size()) continue;
        const int x = sample % layer.GetBlendWidth(), y = sample / layer.GetBlendWidth();
        // A sample on a border also belongs to the cell to the left or below, and one on a corner
        // to all four around it. Away from borders both passes give the same cell, which the set
        // keeps once.
        for (const int left : {0, x % kBlendPerCell == 0 ? 1 : 0})
            for (const int below : {0, y % kBlendPerCell == 0 ? 1 : 0})
                cells.insert(grid.GetCellIndex(x / kBlendPerCell - left, y / kBlendPerCell - below));
    }
    // At the grid's edge the steps to the left and below leave the grid, as with column -1 for a
    // sample at x 0. Such places count as index -1 and are dropped here.
    cells.erase(-1);
    return {cells.begin(), cells.end()};
}

// The four samples around a place, which is given in samples.
struct Corner {
    int index;
    float weight;
};
// Gives the weights of bilinear interpolation, which sum to 1. For x 0.25 and y 0 they are 0.75,
// 0.25, 0 and 0. Both coordinates must lie between 0 and kWidth - 1, as the cast to int rounds
// towards zero and the weights aren't clamped.
static std::array<Corner, 4> GetCornersAround(float x, float y) {
    constexpr int kWidth = CellBlend_t::WIDTH;
    const int left = std::min(int(x), kWidth - 1), bottom = std::min(int(y), kWidth - 1);
    // On the far border left and right are the same sample. It is then listed twice, but u is 0
    // there, so the second entry adds nothing.
    const int right = std::min(left + 1, kWidth - 1), top = std::min(bottom + 1, kWidth - 1);
    const float u = x - float(left), v = y - float(bottom);
    return {{{bottom * kWidth + left, (1 - u) * (1 - v)},
             {bottom * kWidth + right, u * (1 - v)},
             {top * kWidth + left, (1 - u) * v},
             {top * kWidth + right, u * v}}};
}
static std::array<Corner, 4> GetCornersAroundTexel(int texel) {
    // Texels are sampled at their centres. Texel 17 is column 1 of row 1, so its place is 1.5
    // sixteenths of the cell along both axes.
    constexpr float kSize = float(kBlendPerCell) / kTexelsPerCell;
    return GetCornersAround((float(texel % kTexelsPerCell) + 0.5f) * kSize,
                            (float(texel / kTexelsPerCell) + 0.5f) * kSize);
}
// Calls `value` for all four corners, even those of weight 0, so it has to accept each index it
// may be given.
template <class Value> static float Mix(const std::array<Corner, 4>& corners, const Value& value) {
    float sum = 0;
    for (const auto& [index, weight] : corners) sum += float(value(index)) * weight;
    return sum;
}

// --- Images ---------------------------------------------------------------------------------------------

template <class Make> static CellTexels_t MakeTexels(const Make& make) {
    CellTexels_t texels;
    for (size_t i = 0; i < texels.size(); ++i) texels[i] = make(GetCornersAroundTexel(int(i)));
    return texels;
}

// The member pointer chooses between the two kinds of flow, which are otherwise treated alike.
// Mixed values are cut to whole numbers, not rounded: halfway between 100 and 101 gives 100.
static CellTexels_t MakeFlow(const CellBlend_t& blend, std::array<uint8_t, 3> Blend::*flow) {
    return MakeTexels([&](const std::array<Corner, 4>& corners) {
        Color texel(0, 0, 0, 255);
        for (int i = 0; i < 3; ++i)
            texel[i] =
                uint8_t(Mix(corners, [&](int sample) { return (blend.samples[size_t(sample)].*flow)[size_t(i)]; }));
        return texel;
    });
}
CellTexels_t MakeFlowTexels(const CellBlend_t& blend) { return MakeFlow(blend, &Blend::flow); }
CellTexels_t MakeFogFlowTexels(const CellBlend_t& blend) { return MakeFlow(blend, &Blend::fogFlow); }

CellTexels_t MakeFogOpacityTexels(const CellBlend_t& blend) {
    return MakeTexels([&](const std::array<Corner, 4>& corners) {
        const float opacity = Mix(corners, [&](int sample) { return blend.samples[size_t(sample)].fogOpacity; });
        // Only green carries the opacity; the other channels stay full.
        return Color(255, uint8_t(opacity), 255, 255);
    });
}

// --- Paths ----------------------------------------------------------------------------------------------

void DrawCellPaths(const PathMaskPoints_t& points, const TileGridLayer_t& layer, int cell,
                   const std::array<bool, 4>& sides, bool waterEndsPaths, const TileGridPathSettings_t& settings,
                   const matrix3x4_t& gridToWorld) {
    const CTileGridDimensions grid = layer.GetGrid();
    // Works on the flat grid and drops the height after the transform, since the mask has only two
    // dimensions.
    const auto getMiddle = [&](int edge) {
        const std::array<int, 2> ends = grid.GetEdgeVertices(edge);
        const Vector2D a = grid.GetVertexPosition(ends[0]), b = grid.GetVertexPosition(ends[1]);
        const Vector middle = gridToWorld.TransformVector({(a.x + b.x) / 2, (a.y + b.y) / 2, 0});
        return Vector2D(middle.x, middle.y);
    };
    const float cornerRadius = kCellSize / 2 - 1;
    // Three paths meet in a triangle, and four in a square.
    const auto fill = [&](std::span<const Vector2D> middles, const Vector2D& center) {
        if (middles.size() == 4) DrawMaskDiamond(points, center, cornerRadius, settings.brush);
        if (middles.size() == 3) DrawMaskTriangle(points, middles[0], middles[1], middles[2], settings.brush);
    };

    std::vector<Vector2D> middles;
    const std::array<int, 4> edges = grid.GetCellEdges(cell);
    for (size_t i = 0; i < 4; ++i)
        if (sides[i]) middles.push_back(getMiddle(edges[i]));
    std::vector<PathBand_t> bands;
    // Each pair of sides with a path is joined by a band: two sides give one, three give three and
    // four give six. Each side also gets a band of no length, wider by the root of 2: about 106 to
    // either side for a width of 150. For a single side that is the only band.
    for (size_t i = 0; i < middles.size(); ++i) {
        for (size_t j = i + 1; j < middles.size(); ++j) bands.push_back({middles[i], middles[j], settings.width / 2});
        bands.push_back({middles[i], middles[i], settings.width / 2 * std::numbers::sqrt2_v<float>});
    }
    DrawMaskBands(points, bands, settings.brush);

    // The corners read path flags from the layer and ignore `sides`. The edges around a corner
    // include those of neighbouring cells, so a path changed next door can change what is drawn
    // for this cell.
    for (const int vertex : grid.GetCellVertices(cell)) {
        if (waterEndsPaths && layer.vertices[size_t(vertex)].hasWater) continue;
        std::vector<Vector2D> around;
        // Negative entries stand for edges that don't exist, as at the border of the grid. Three
        // paths are enough for a triangle, whether or not there is a fourth edge.
        for (const int edge : grid.GetVertexEdges(vertex))
            if (edge >= 0 && layer.edges[size_t(edge)] & TILE_EDGE_PATH) around.push_back(getMiddle(edge));
        const Vector2D place = grid.GetVertexPosition(vertex);
        const Vector corner = gridToWorld.TransformVector({place.x, place.y, 0});
        fill(around, {corner.x, corner.y});
    }
    const Vector2D center = grid.GetCellCenter(cell);
    const Vector middle = gridToWorld.TransformVector({center.x, center.y, 0});
    fill(middles, {middle.x, middle.y});
}

// --- Grass ----------------------------------------------------------------------------------------------

static float Smooth(float t) { return (3 - 2 * t) * t * t; }

// How much of the four kinds of ground there is at a texel. Together they are 1.
static std::array<float, 4> GetGroundShares(const CellBlend_t& blend, const std::array<Corner, 4>& corners,
                                            const TileGridPathSettings_t& settings, bool transitions) {
    // The lower of the two path values counts at each sample, so painting can weaken a path but
    // can't create one. The result runs from 0 to 1.
    const float path =
        blend.paths.empty() ? 0 : Mix(corners, [&](int sample) {
                                      return std::min(blend.paths[size_t(sample)], blend.samples[size_t(sample)].path);
                                  }) / 255;
    float kinds[3];
    for (size_t i = 0; i < 3; ++i) {
        // Samples without either opacity flag count as 0 but keep their weight, so painted ground
        // fades out towards them. One of the two flags is enough to make all three opacities
        // count.
        const float opacity = Mix(corners, [&](int index) {
            const Blend& sample = blend.samples[size_t(index)];
            return sample.flags & (BLEND_OPACITY_R | BLEND_OPACITY_G) ? sample.opacity[i] : 0;
        });
        // With a layer opacity of 1, a path of 0.25 leaves three quarters of this kind.
        kinds[i] = (1 - std::min(1.0f, settings.layerOpacity[i] * path)) * opacity / 255;
    }
    if (transitions) {
        // The second kind is left as it is, and the other two are computed from it in place of
        // what was painted. With 0.25 and a full fade, the first becomes 0.25 and the third 0.75.
        const float fade = Mix(corners, [&](int sample) { return blend.samples[size_t(sample)].transition; }) / 255;
        kinds[0] = kinds[1] * fade;
        kinds[2] = (1 - kinds[1]) * fade;
    }
    // Earlier kinds take precedence, and each later one gets at most what is left. Smoothed values
    // of 0.5, 0.7 and 0.4 become 0.5, 0.5 and 0, with nothing left for the base ground.
    const float first = Smooth(kinds[0]);
    const float second = std::clamp(Smooth(kinds[1]), 0.0f, 1 - first);
    const float third = std::clamp(Smooth(kinds[2]), 0.0f, 1 - first - second);
    return {1 - first - second - third, third, second, first}; // in the order of the grass data
}

GrassRaster_t MakeGrassRaster(int cell, const CellBlend_t& blend, const TileGridPathSettings_t& settings,
                              bool transitions, const CTileSetGrassParameters& parameters, const Vector2D& cellCenter,
                              std::span<const GrassExclusion_t> exclusions) {
    constexpr float kTexelSize = kCellSize / kTexelsPerCell;
    constexpr float kReach = 32; // how far grass leans out of its place
    GrassRaster_t raster;
    for (int texel = 0; texel < GrassRaster_t::COUNT; ++texel) {
        const std::array<Corner, 4> corners = GetCornersAroundTexel(texel);
        const std::array<float, 4> shares = GetGroundShares(blend, corners, settings, transitions);
        // Counts column by column, unlike the texel index: texel 18 of cell 2 is column 2 of row
        // 1, which gives 512 + 32 + 1 = 545. Another order would change the random values of
        // existing maps.
        const uint32_t seed = uint32_t(cell) * GrassRaster_t::COUNT +
                              uint32_t(texel % kTexelsPerCell) * kTexelsPerCell + uint32_t(texel / kTexelsPerCell);
        // The factor 16 leaves room for the 4 by 4 pairs of slot and kind, which get seeds of
        // their own below. Seed 545 becomes 8720 here, and slot 1 with kind 2 gets 8726.
        CUniformRandomStreamImpl random(int(seed * 16));
        const float brightness = random.RandomFloat(0.7f, 1);

        std::array<float, 4> densities{};
        Vector2D skew{};
        float total = 0;
        for (int slot = 0; slot < 4; ++slot)
            for (int kind = 0; kind < 4; ++kind) {
                const CPerLayerGrassData* data = parameters.GetLayerData(slot, kind);
                const float share = shares[size_t(kind)];
                // Passing the weight test also means that no density is negative, so `total` is 0
                // only if nothing grows here.
                if (!data || !data->m_bEnabled || data->m_flWeight <= 0 || share < data->m_flBlendMin ||
                    share > data->m_flBlendMax)
                    continue;
                const float density = data->m_flWeight * share;
                densities[size_t(slot)] += density;
                // Seeding anew for each pair keeps its skew the same whether or not other pairs
                // were skipped before it.
                random.SetSeed(int((seed * 4 + uint32_t(slot)) * 4 + uint32_t(kind)));
                const float degrees = data->m_flSkewAngle + random.RandomFloat(-1, 1) * data->m_flSkewVariance;
                const float angle = degrees * std::numbers::pi_v<float> / 180;
                skew += Vector2D(std::cos(angle), std::sin(angle)) * (density * data->m_flSkewStrength);
                total += density;
            }
        // Makes the sum a mean weighted by density. Without grass the skew stays 0, which is
        // stored as upright.
        if (total > 0) skew = skew * (1 / total);

        const Vector2D place =
            cellCenter + Vector2D((float(texel % kTexelsPerCell) + 0.5f) * kTexelSize - kCellSize / 2,
                                  (float(texel / kTexelsPerCell) + 0.5f) * kTexelSize - kCellSize / 2);
        // Exclusions are tested where the grass leans to, not where it stands. Grass rooted
        // outside a circle goes if its tip is inside, and grass leaning out of one stays.
        const Vector2D tip = place + skew * kReach;
        const bool isExcluded = std::ranges::any_of(exclusions, [&](const GrassExclusion_t& circle) {
            const Vector2D offset = tip - circle.center;
            return offset.x * offset.x + offset.y * offset.y < circle.radiusSquared;
        });
        const float opacity =
            isExcluded ? 0 : Mix(corners, [&](int i) { return blend.samples[size_t(i)].grassOpacity; }) / 255;
        // The limit comes before the opacity, so a density of 1.5 at half opacity gives 0.5 and
        // not 0.75.
        for (float& density : densities) density = std::min(density, 1.0f) * opacity;
        const auto tint = [&](size_t channel) {
            return Mix(corners, [&](int i) { return blend.samples[size_t(i)].color[channel]; }) / 255;
        };
        raster.densities[size_t(texel)] = {densities[0], densities[1], densities[2], densities[3]};
        raster.tints[size_t(texel)] = {tint(0), tint(1), tint(2)};
        // Moves the skew from the range -1 to 1 into 0 to 1, so that -0.5 is stored as 0.25.
        raster.skews[size_t(texel)] = {(skew.x + 1) / 2, (skew.y + 1) / 2, brightness};
    }
    return raster;
}

// --- Meshes ---------------------------------------------------------------------------------------------

void PaintCorners(PaintedCorners_t& corners, const matrix3x4_t& meshToWorld, const CellCorners_t& cell,
                  const CellBlend_t& blend, const TileGridPathSettings_t& settings, bool transitions,
                  bool isOrderReversed) {
    // Arrays in `corners` that aren't empty must be as long as `positions`, since one index serves
    // them all. The cell's sides must have a length, as `along` divides by it.
    const Vector right = cell.right - cell.origin, up = cell.up - cell.origin;
    // Swaps the first and third component and leaves the second in place.
    const auto channelOf = [&](size_t component) { return isOrderReversed ? 2 - component : component; };
    for (size_t i = 0; i < corners.positions.size(); ++i) {
        const Vector offset = meshToWorld.TransformVector(corners.positions[i]) - cell.origin;
        const auto along = [&](const Vector& side) {
            // The projection onto a side as a fraction of it: 64 units along a side of 256 give
            // 0.25. Vertices that stick out of the cell are clamped and take the samples on its
            // border.
            return std::clamp(DotProduct(offset, side) / side.LengthSqr(), 0.0f, 1.0f) * kBlendPerCell;
        };
        const std::array<Corner, 4> around = GetCornersAround(along(right), along(up));
        const auto mix = [&](const auto& value) {
            return Mix(around, [&](int index) { return value(blend.samples[size_t(index)]); });
        };
        uint8_t flags = 0; // of all samples that count here
        float path = 0;
        for (const auto& [index, weight] : around) {
            // A vertex that lies exactly on a sample must not take over flags from neighbours that
            // have no weight there.
            if (weight <= 0) continue;
            const Blend& sample = blend.samples[size_t(index)];
            flags |= sample.flags;
            if (!blend.paths.empty())
                path += std::min(float(blend.paths[size_t(index)]) * weight, float(sample.path)) / 255;
        }
        const bool forcesAll = transitions && flags & BLEND_TRANSITION;

        if (!corners.blendParams.empty()) {
            Vector4D& params = corners.blendParams[i];
            for (size_t component = 0; component < 3; ++component) {
                const size_t channel = channelOf(component);
                float& value = params[int(component)];
                // The flag bits 0 to 2 stand for the three channels. Without its flag a channel
                // keeps the mesh's own value, but the path below thins it all the same.
                if (forcesAll || flags >> channel & 1)
                    value = mix([&](const Blend& sample) { return sample.opacity[channel]; }) / 255;
                value *= 1 - std::min(1.0f, path * settings.layerOpacity[channel]);
            }
            if (transitions) {
                // Comes after the overrides and the path, because x and z are derived from the
                // final y.
                const float fade = mix([](const Blend& sample) { return sample.transition; }) / 255;
                params.x = params.y * fade;
                params.z = (1 - params.y) * fade;
            }
        }
        if (!corners.blendParams1.empty()) {
            Vector4D& params = corners.blendParams1[i];
            if (forcesAll || flags & BLEND_ALPHA) {
                const float alpha = mix([](const Blend& sample) { return sample.opacityAlpha; }) / 255;
                params = {alpha, alpha, alpha, alpha};
            }
            // A path replaces the alpha set above. The value is the reverse of the sharpness, so a
            // sharpness of 1 gives 0.
            if (path > 0) {
                for (size_t component = 0; component < 3; ++component)
                    params[int(component)] = 1 - std::clamp(settings.layerSharpness[channelOf(component)], 0.0f, 1.0f);
                params.w = 1;
            }
        }
        // Multiplies the mesh's own tint instead of replacing it, so painting can only darken it.
        if (!corners.tints.empty() && flags & BLEND_COLOR)
            for (size_t channel = 0; channel < 3; ++channel)
                corners.tints[i][int(channel)] *= mix([&](const Blend& sample) { return sample.color[channel]; }) / 255;
        // Has to come last, as the position was needed unmoved to find the samples. The shift is
        // along the mesh's own Z axis, one unit for each step of height.
        corners.positions[i].z += mix([](const Blend& sample) { return int(sample.height) - int(Blend().height); });
    }
}
