/*
 * Lays a grid of square blocks over a terrain centred on its origin, and finds the blocks that
 * changed regions touch, limiting counts and indices before they become integers.
 */
#include "mapdoc/terrain/blocks.h"

#include <cmath>

std::vector<int> TerrainBlocks_t::FindTouched(std::span<const AABB_t> regions, float margin) const {
    std::vector<bool> touched(Count());
    const auto find = [&](float position, float start, int count) {
        const float block = (position - start) / blockSize;
        // Limited as a float, since a huge one has no defined conversion to int. With start -100,
        // blocks of 50 and 4 of them, position 30 gives 2.6 and so 2; 500 gives 3.
        return block > 0 ? int(std::min(block, float(count - 1))) : 0; // also for what is no number
    };
    for (const AABB_t& region : touched.empty() ? std::span<const AABB_t>() : regions) {
        const int lastX = find(region.m_vMaxBounds.x + margin, origin.x, countX);
        const int lastY = find(region.m_vMaxBounds.y + margin, origin.y, countY);
        for (int y = find(region.m_vMinBounds.y - margin, origin.y, countY); y <= lastY; ++y)
            for (int x = find(region.m_vMinBounds.x - margin, origin.x, countX); x <= lastX; ++x)
                touched[size_t(y) * countX + x] = true;
    }
    // The flags yield each block once, however many regions overlap there.
    std::vector<int> found;
    for (int i = 0; i < int(touched.size()); ++i)
        if (touched[i]) found.push_back(i);
    return found;
}

TerrainBlocks_t CoverTerrainWithBlocks(const Vector2D& size, float blockSize) {
    // A size of 1000 with blocks of 300 gives 3.33, so 4 blocks, from -500 to 700.
    return {CountTerrainCells(std::ceil(size.x / blockSize), 1),
            CountTerrainCells(std::ceil(size.y / blockSize), 1),
            {size.x * -0.5f, size.y * -0.5f},
            blockSize};
}

int CountTerrainCells(float size, float cellSize) {
    const float count = size / cellSize;
    return cellSize > 0 && count > 0 ? int(std::min(count, float(kMostTerrainCells))) : 0; // also no numbers give 0
}
