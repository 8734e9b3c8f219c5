#pragma once
// The lines that a selected terrain shows on its ground: an outline every 1024 units, and lines every 256 units
// between.

#include "mapdoc/terrain/blocks.h"

class CMapTerrainLayer;

struct TerrainLines_t {
    std::vector<Vector> points; // in the terrain's space
    std::vector<int> indices;   // two for each piece of a line
};

struct TerrainGridBlock_t {
    Vector2D min, size;
    bool isLastColumn = false, isLastRow = false; // these draw the terrain's far edge, too
    bool isDirty = true;
    TerrainLines_t outline, inner;
};

std::vector<TerrainGridBlock_t> LayOutTerrainGrid(const Vector2D& terrainSize);
// Follows the heights of the layer; null: at height 0.
void BuildGridLines(TerrainGridBlock_t& block, const CMapTerrainLayer* heights);
