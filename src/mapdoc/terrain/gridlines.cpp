/*
 * Lays out the lines of a terrain's grid in blocks of 1024 units. LayOutTerrainGrid only sets the
 * bounds of the blocks and leaves them dirty; BuildGridLines then fills one block at a time, first
 * flat at height 0, then lifted onto the layer. Each block draws its edges at the lesser x and y,
 * so a border between two blocks is drawn once.
 */
#include "mapdoc/terrain/gridlines.h"

#include "mapdoc/terrain/layer.h"

static constexpr float kBlockSize = 1024, kInnerDistance = 256, kStep = 16;

std::vector<TerrainGridBlock_t> LayOutTerrainGrid(const Vector2D& size) {
    const TerrainBlocks_t blocks = CoverTerrainWithBlocks(size, kBlockSize);
    std::vector<TerrainGridBlock_t> grid(blocks.Count());
    for (int i = 0; i < blocks.Count(); ++i) {
        const float x = float(blocks.Column(i)) * kBlockSize, y = float(blocks.Row(i)) * kBlockSize;
        grid[i].min = {blocks.origin.x + x, blocks.origin.y + y};
        // Blocks at the far edges are cut to the terrain: at a width of 2500, column 2 starts at
        // 2048 and is 452 wide.
        grid[i].size = {std::min(kBlockSize, size.x - x), std::min(kBlockSize, size.y - y)};
        grid[i].isLastColumn = blocks.Column(i) == blocks.countX - 1;
        grid[i].isLastRow = blocks.Row(i) == blocks.countY - 1;
    }
    return grid;
}

static void AddLine(TerrainLines_t& lines, Vector2D start, int axis, float length) {
    // Short pieces let the line bend with the ground. A length of 40 gives three pieces with
    // points at 0, 16, 32 and 40, the last one shorter. Several lines share the lists, so indices
    // count from the points that are already there.
    const int pieces = int(std::ceil(length / kStep)), first = int(lines.points.size());
    for (int i = 0; i <= pieces; ++i) {
        Vector point(start.x, start.y, 0);
        point[axis] += std::min(float(i) * kStep, length);
        lines.points.push_back(point);
        if (i > 0) lines.indices.insert(lines.indices.end(), {first + i - 1, first + i});
    }
}

void BuildGridLines(TerrainGridBlock_t& block, const CMapTerrainLayer* heights) {
    const auto [min, size] = std::pair(block.min, block.size);
    block.outline = block.inner = {};
    AddLine(block.outline, min, 0, size.x);
    if (block.isLastRow) AddLine(block.outline, {min.x, min.y + size.y}, 0, size.x);
    AddLine(block.outline, min, 1, size.y);
    if (block.isLastColumn) AddLine(block.outline, {min.x + size.x, min.y}, 1, size.y);
    // None of them right beside the block's far edge.
    for (float y = kInnerDistance; y < size.y - 1; y += kInnerDistance)
        AddLine(block.inner, {min.x, min.y + y}, 0, size.x);
    // A width of 1024 gives lines at 256, 512 and 768.
    for (float x = kInnerDistance; x < size.x - 1; x += kInnerDistance)
        AddLine(block.inner, {min.x + x, min.y}, 1, size.y);
    if (heights)
        for (TerrainLines_t* lines : {&block.outline, &block.inner}) heights->PlaceOnSurface(lines->points);
    block.isDirty = false;
}
