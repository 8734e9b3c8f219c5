#pragma once
// How much path there is at each point of the ground: 0 to 255. Shapes are drawn into the mask in any order, and where
// they overlap the strongest counts. Steep ground stays free.

#include "mathlib/vector.h"

#include <cstdint>
#include <span>

struct PathMaskPoints_t {
    std::span<const Vector> positions; // only X and Y count
    std::span<const Vector> normals;   // one for each
    std::span<uint8_t> mask;           // the same
};

struct PathBrush_t {
    float falloff = 1; // how early a band gets weaker towards its edge; 0: not at all
    float opacity = 0;
};

struct PathBand_t { // along the line through both points, which it doesn't end at
    Vector2D start, end;
    float radius;
};

void DrawMaskBands(const PathMaskPoints_t& points, std::span<const PathBand_t> bands, const PathBrush_t& brush);
void DrawMaskDiamond(const PathMaskPoints_t& points, const Vector2D& center, float radius, const PathBrush_t& brush);
void DrawMaskTriangle(const PathMaskPoints_t& points, const Vector2D& a, const Vector2D& b, const Vector2D& c,
                      const PathBrush_t& brush);
