#pragma once
// Cells of a tile grid that belong together.

#include "mapdoc/tilegrid/layer.h"

// The cells around each connected body of water. Pools at different heights are bodies of their own.
std::vector<std::vector<int>> FindWaterBodies(const TileGridLayer_t& layer);

struct GridFadeGroup_t {
    int id;
    std::vector<int> cells;
};
// What fades together: cells with the same id that touch, also at a corner. `ids` has the ids of each cell.
std::vector<GridFadeGroup_t> FindFadeGroups(const CTileGridDimensions& grid, std::span<const std::vector<int>> ids);
