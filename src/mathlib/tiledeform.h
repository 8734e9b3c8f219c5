#pragma once
// Bends what stands on a rectangular tile so that it follows the four corners of a face.

#include "mathlib/aabb.h"
#include "mathlib/matrix.h"
#include "mathlib/vector.h"

#include <span>

struct TileDeformFrame_t {
    struct Corner_t {                              // from the tile's bottom left one on
        Vector x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1}; // where the tile's axes lead there
        Vector normal{0, 0, 1};
        Vector origin{0, 0, 0};
        float edgeScale = 0; // of the edge to the next corner, against the tile's
        bool operator==(const Corner_t&) const = default;
    } corners[4];
    Vector2D size{1, 1}; // of the tile, whose middle is its origin
    bool isMirrored = false;
    bool operator==(const TileDeformFrame_t&) const = default;
};

// How something is bent that stands on such a tile: `intoTile` leads from its space to the tile, and `back` from the
// face to where it goes.
struct TileDeformation_t {
    TileDeformFrame_t frame;
    matrix3x4_t intoTile, back;
    bool operator==(const TileDeformation_t&) const = default;
};
void DeformPoints(const TileDeformFrame_t& frame, const matrix3x4_t& intoTile, const matrix3x4_t& back,
                  std::span<Vector> points);
AABB_t DeformBox(const TileDeformFrame_t& frame, const matrix3x4_t& intoTile, const matrix3x4_t& back,
                 const AABB_t& box); // around what was in the box
