#pragma once
// How the samples that are painted on a tile grid get onto one of its cells: as colours of its meshes' vertices, as
// grass, and as the images of fog and flow.

#include "mapdoc/tilegrid/layer.h"
#include "mapdoc/tilegrid/pathmask.h"
#include "mathlib/color.h"
#include "mathlib/matrix.h"

class CTileSetGrassParameters;

// The samples of a cell, with those on its border.
struct CellBlend_t {
    static constexpr int WIDTH = kBlendPerCell + 1;

    std::array<TileGridBlendSample_t, WIDTH * WIDTH> samples;
    std::vector<uint8_t> paths; // for each sample, how much of a path there is; empty: none at all

    bool HasOverrides() const; // it changes what the tiles' meshes have
    bool HasHeights() const;
};
CellBlend_t GetCellBlend(const TileGridLayer_t& layer, int cell);
std::vector<int> GetCellsOfBlendSamples(const TileGridLayer_t& layer, std::span<const int> samples); // each once

// --- Paths ----------------------------------------------------------------------------------------------

struct TileGridPathSettings_t {
    PathBrush_t brush;
    float width = 150;
    std::array<float, 3> layerSharpness{0.5f, 0.5f, 0.5f}, layerOpacity{1, 1, 1}; // for the three kinds of ground
};

// `sides` are the cell's sides with a path. Around a corner whose edges all have one, the path fills the corner.
void DrawCellPaths(const PathMaskPoints_t& points, const TileGridLayer_t& layer, int cell,
                   const std::array<bool, 4>& sides, bool waterEndsPaths, const TileGridPathSettings_t& settings,
                   const matrix3x4_t& gridToWorld);

// --- Images ---------------------------------------------------------------------------------------------

inline constexpr int kTexelsPerCell = 16;
using CellTexels_t = std::array<Color, kTexelsPerCell * kTexelsPerCell>; // row by row

CellTexels_t MakeFlowTexels(const CellBlend_t& blend);
CellTexels_t MakeFogFlowTexels(const CellBlend_t& blend);
CellTexels_t MakeFogOpacityTexels(const CellBlend_t& blend);

// --- Grass ----------------------------------------------------------------------------------------------

struct GrassRaster_t {
    static constexpr int COUNT = kTexelsPerCell * kTexelsPerCell;

    std::array<Vector4D, COUNT> densities; // of the four materials
    std::array<Vector, COUNT> tints;
    std::array<Vector, COUNT> skews; // to X and Y, where 0.5 is upright, and the brightness
};
struct GrassExclusion_t { // no grass grows in it
    Vector2D center;
    float radiusSquared;
};
// Always the same for the same cell. With `transitions`, the second kind of ground fades into the other two.
GrassRaster_t MakeGrassRaster(int cell, const CellBlend_t& blend, const TileGridPathSettings_t& settings,
                              bool transitions, const CTileSetGrassParameters& parameters, const Vector2D& cellCenter,
                              std::span<const GrassExclusion_t> exclusions);

// --- Meshes ---------------------------------------------------------------------------------------------

// Of the corners of a mesh's faces, in its own space. What the mesh doesn't have is empty.
struct PaintedCorners_t {
    std::vector<Vector> positions{};
    std::vector<Vector4D> tints{}, blendParams{}, blendParams1{};
};
struct CellCorners_t {
    Vector origin, right, up; // where the cell's first corner is, and those beside it
};
void PaintCorners(PaintedCorners_t& corners, const matrix3x4_t& meshToWorld, const CellCorners_t& cell,
                  const CellBlend_t& blend, const TileGridPathSettings_t& settings, bool transitions,
                  bool isOrderReversed);
