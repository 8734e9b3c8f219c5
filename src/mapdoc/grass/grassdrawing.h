#pragma once
// Shows the grass of tiles and terrains as the host's renderer grows it.
//
//     std::vector<TerrainGrassTileData_t> tiles;
//     CollectGrass(tiles);
//     DrawGrass(context, *this, tiles);

#include "mapdoc/buildrecords.h"

#include <span>

class CMapNode;
class CToolRenderContext;

// The tiles are in the map. Nothing is drawn in 2D views, and while the user doesn't want to see grass.
void DrawGrass(CToolRenderContext& context, const CMapNode& owner, std::span<const TerrainGrassTileData_t> tiles);
