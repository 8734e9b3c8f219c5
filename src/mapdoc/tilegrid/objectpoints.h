#pragma once
// Where props, trees and plants can stand on a tile grid, and which ones fit there.

#include "mapdoc/tilegrid/layer.h"
#include "mapdoc/tiles/tileset.h"

enum class TileObjectKind : int { None = -1, Prop = 0, Tree = 1, Plant = 2 };
TileObjectKind GetObjectKind(const TileGridObject_t& object);

int GetCellOfObjectPoint(const TileGridLayer_t& layer, int point);
std::vector<int> GetObjectPointsOfCell(const TileGridLayer_t& layer, int cell); // with those on its border
Vector GetObjectPointPosition(const TileGridLayer_t& layer, int point);         // in the grid's own space

struct ObjectPointState_t {
    bool isUneven = false;
    bool isOnMarkedEdge = false; // a path or destruction
    bool isInWater = false;
    bool hasOpenGround = false; // level, and with room beside it that no tree takes
};
ObjectPointState_t GetObjectPointState(const TileGridLayer_t& layer, int point);
// Where objects stand whose open ground depends on one of the marked points.
std::vector<int> FindObjectsNear(const TileGridLayer_t& layer, const std::vector<bool>& points);

// What may stand there, as children of the tile set.
std::vector<CMapNode*> FindObjectsForPoint(const CMapTileSet& tiles, const TileGridObject_t& object,
                                           const TileSetMapInfo_t& types, bool isInWater, bool respectVariation);
