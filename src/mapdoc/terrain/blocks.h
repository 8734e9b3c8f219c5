#pragma once
// Terrain is cut into square blocks, so that a change builds only those again that it touches. Blocks lie row by row,
// from the corner with the least coordinates on.

#include "mathlib/aabb.h"

#include <span>
#include <vector>

struct TerrainBlocks_t {
    int countX = 0, countY = 0;
    Vector2D origin; // of the first block, in the terrain's space
    float blockSize = 0;

    bool operator==(const TerrainBlocks_t&) const = default;
    int Count() const { return countX * countY; }
    int Column(int block) const { return block % countX; }
    int Row(int block) const { return block / countX; }
    // Those that a region touches, or comes as near as `margin`, in ascending order. Regions beyond the border touch
    // the blocks there.
    std::vector<int> FindTouched(std::span<const AABB_t> regions, float margin) const;
};

// Blocks that cover the terrain; the last ones may reach beyond it.
TerrainBlocks_t CoverTerrainWithBlocks(const Vector2D& terrainSize, float blockSize);

// How many cells fit into the size. Files may ask for any number: more than the limit aren't made.
int CountTerrainCells(float size, float cellSize);
inline constexpr int kMostTerrainCells = 4096; // along one side
