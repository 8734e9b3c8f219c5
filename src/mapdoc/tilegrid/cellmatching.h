#pragma once
// Which tiles fit a cell of the ground: by the heights of its corners, its water, and the paths along its sides.

#include "mapdoc/tilegrid/layer.h"
#include "mapdoc/tiles/tileset.h"

class CMapTile;

// How tiles of slopes are told from one another, as tile sets want it.
enum class RampRule : int { PerTile = 0, PerEdge = 1 };

struct TileGridCellKey_t {
    TileGridCell_t cell;
    // Bit i is component i of a tile's properties (tileproperties.h): where there is a path, or destruction.
    uint32_t paths = 0, destruction = 0;
    bool hasWater = false;
    int groundHeight = 0;               // of the lowest corner, in steps
    std::array<int, 4> cornerHeights{}; // above that one
};
TileGridCellKey_t GetCellKey(const TileGridLayer_t& layer, int cell, RampRule rule);

// A tile's angle at its place: quarter turns beyond the third mean none.
inline float GetCellYaw(const TileGridCell_t& cell) { return cell.orientation < 4 ? float(cell.orientation) * 90 : 0; }

// With `respectVariation`, the cell's tile is the one that the map names, as far as there is one.
std::vector<TileMatch_t> FindTilesForCell(const CMapTileSet& tiles, const TileGridCellKey_t& key,
                                          bool respectVariation);
bool FitsCell(const CMapTile& tile, const CMapTileSet& tiles, const TileGridCellKey_t& key, bool respectVariation);

// What the proxies in a cell's tile are told about water.
TilePlace_t GetPlaceOfCell(const TileGridLayer_t& layer, int cell);
