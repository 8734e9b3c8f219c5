/*
 * Finds the tiles of a tile set that suit a cell of the grid. GetCellKey first reduces the cell to
 * what matters for the choice: corner heights above its lowest corner, water, and masks of the
 * marked sides and corners. FindTilesForCell turns that key into property records and narrows the
 * candidates record by record, fixing rotations on the way, while FitsCell asks the same of a
 * single tile. Masks and records share one numbering, with the corners at 1 to 4 and the sides at
 * 5 to 8, so the bits and the values have to change together.
 */
#include "mapdoc/tilegrid/cellmatching.h"

#include "mapdoc/tiles/tile.h"

// Bit 0 is for the tile as a whole and is never set here. Corners take bits 1 to 4 and sides bits
// 5 to 8, so side 3 is 0x100. The remainder lets callers pass side + 2 or side + 3 without
// wrapping it themselves.
static constexpr uint32_t CornerBit(int corner) { return 2u << corner % 4; }
static constexpr uint32_t SideBit(int side) { return 0x20u << side % 4; }

// --- Keys -----------------------------------------------------------------------------------------------

// Side i is between the corners i and i + 1.
static uint32_t GetEdgeMask(const TileGridLayer_t& layer, const CTileGridDimensions& grid, int cell, uint8_t flag,
                            const std::array<int, 4>& heights, RampRule rule) {
    const auto hasFlag = [&](int edge) { return (layer.edges[size_t(edge)] & flag) != 0; };
    const auto isLevel = [&](int side) { return heights[size_t(side % 4)] == heights[size_t((side + 1) % 4)]; };
    const std::array<int, 4> edges = grid.GetCellEdges(cell), vertices = grid.GetCellVertices(cell);
    uint32_t mask = 0;
    for (int side = 0; side < 4; ++side)
        if (hasFlag(edges[size_t(side)])) mask |= SideBit(side);
    // A marked corner needs all edges around it marked, the cell's own sides among them, so
    // without a marked side there is no corner to look for.
    if (mask == 0) return 0;

    // Three level sides make all four corners equally high, so the fourth needs no check.
    if (isLevel(0) && isLevel(1) && isLevel(2)) { // in its corners, paths of all cells around it may meet
        // A negative edge lies outside the grid and counts as marked, so paths can also meet at
        // the border.
        for (int corner = 0; corner < 4; ++corner)
            if (std::ranges::all_of(grid.GetVertexEdges(vertices[size_t(corner)]),
                                    [&](int edge) { return edge < 0 || hasFlag(edge); }))
                mask |= CornerBit(corner);
        return mask;
    }
    if (rule == RampRule::PerTile) { // a path goes up the whole ramp, or there is none on it
        // With corner heights 0, 0, 1, 1 the sides 1 and 3 slope. If both are marked, the level
        // sides 0 and 2 count as marked too, which gives 0x1E0.
        for (int side = 0; side < 4; ++side)
            if (!isLevel(side) && !(mask & SideBit(side))) return mask;
        return SideBit(0) | SideBit(1) | SideBit(2) | SideBit(3);
    }
    const auto lowEnd = [&](int side) { return std::min(heights[size_t(side % 4)], heights[size_t((side + 1) % 4)]); };
    for (int side = 0; side < 4; ++side) { // at a level side, it has to go on up or down the ramp
        if (!(mask & SideBit(side)) || !isLevel(side)) continue;
        const auto goesOn = [&](int other) { return mask & SideBit(other) && !isLevel(other); };
        // With heights 0, 0, 1, 1 and only side 0 marked, the path leads nowhere and its mark is
        // dropped. It stays if side 1 or 3 is marked, or side 2, which lies one step higher.
        // Sloped sides are never cleared and opposite sides judge each other alike, so the order
        // of the loop doesn't matter.
        const bool isOpposite =
            mask & SideBit(side + 2) && isLevel(side + 2) && std::abs(lowEnd(side) - lowEnd(side + 2)) == 1;
        if (!goesOn(side + 1) && !goesOn(side + 3) && !isOpposite) mask &= ~SideBit(side);
    }
    return mask;
}

// An invalid cell gives a default key. One corner with water is enough for the whole cell to have
// it.
TileGridCellKey_t GetCellKey(const TileGridLayer_t& layer, int cell, RampRule rule) {
    const CTileGridDimensions grid = layer.GetGrid();
    TileGridCellKey_t key;
    if (!grid.IsValidCell(cell)) return key;
    key.cell = layer.cells[size_t(cell)];
    const std::array<int, 4> vertices = grid.GetCellVertices(cell);
    for (size_t i = 0; i < 4; ++i) {
        const TileGridVertex_t& vertex = layer.vertices[size_t(vertices[i])];
        key.cornerHeights[i] = vertex.GetGroundHeight();
        key.hasWater |= vertex.hasWater != 0;
    }
    // Corners at 3, 3, 4, 4 become a ground height of 3 and the shape 0, 0, 1, 1, so the same
    // slope finds the same tiles at any height. The lowest corner has to be known before any of
    // them is lowered.
    key.groundHeight = std::ranges::min(key.cornerHeights);
    for (int& height : key.cornerHeights) height -= key.groundHeight;
    key.paths = GetEdgeMask(layer, grid, cell, TILE_EDGE_PATH, key.cornerHeights, rule);
    key.destruction = GetEdgeMask(layer, grid, cell, TILE_EDGE_DESTRUCTION, key.cornerHeights, rule);
    return key;
}

TilePlace_t GetPlaceOfCell(const TileGridLayer_t& layer, int cell) {
    const CTileGridDimensions grid = layer.GetGrid();
    TilePlace_t place;
    if (!grid.IsValidCell(cell)) return place;
    TilePropertyRecord_t water{
        .name = "water", .componentTypeFlags = TILE_CORNERS, .targetTypeFlags = TILE_FACE_OF_MESH};
    const std::array<int, 4> vertices = grid.GetCellVertices(cell);
    for (size_t i = 0; i < 4; ++i) water.values[1 + i] = layer.vertices[size_t(vertices[i])].hasWater ? "yes" : "no";
    place.properties.push_back(std::move(water));
    // Only 0 to 3 are quarter turns; an orientation of 4 or more stands for none in particular and
    // becomes 0.
    place.rotation = layer.cells[size_t(cell)].orientation < 4 ? layer.cells[size_t(cell)].orientation : 0;
    return place;
}

// --- What a fitting tile says ---------------------------------------------------------------------------

static TilePropertyRecord_t MakeHeights(const TileGridCellKey_t& key) {
    static constexpr const char* kHeights[] = {"0", "128", "256", "384", "512", "640", "768"};
    TilePropertyRecord_t record{.name = "height", .componentTypeFlags = TILE_CORNERS, .targetTypeFlags = TILE_OF_GRID};
    for (size_t i = 0; i < 4; ++i) {
        // The key's heights count from the lowest corner, so they aren't negative: 0, 0, 1, 1 is
        // written as 0, 0, 128, 128. The check against the size keeps the index inside the table.
        const size_t height = size_t(key.cornerHeights[i]);
        record.values[1 + i] = kHeights[height < std::size(kHeights) ? height : 0];
    }
    return record;
}

static TilePropertyRecord_t MakeEdges(const char* name, uint32_t mask) {
    TilePropertyRecord_t record{
        .name = name, .componentTypeFlags = TILE_CORNERS | TILE_EDGES, .targetTypeFlags = TILE_OF_GRID};
    // Value i is bit i of the mask, which is why the bits are numbered like the values of a
    // record.
    for (size_t i = 0; i < record.values.size(); ++i) record.values[i] = mask >> i & 1 ? "yes" : "no";
    return record;
}

// What the second kind of marks means to a tile set; null: nothing.
static const char* GetDestructionName(const CMapTileSet& tiles) {
    // The order decides if a tile set has both properties: "destruction" wins.
    for (const char* name : {"destruction", "customPath"})
        if (tiles.FindProperty(name)) return name;
    return nullptr;
}

// Asks only for properties that the tile set declares. The path type is an index into the set's
// own list of values, so it is checked against that list, and it matters only where the cell has
// marks of the second kind.
static std::vector<TilePropertyPair_t> GetWholeTileValues(const CMapTileSet& tiles, const TileGridCellKey_t& key) {
    std::vector<TilePropertyPair_t> values;
    const CTileSetProperty* water = tiles.FindProperty("water");
    if (water && water->m_nTargetTypeFlags & TILE_OF_GRID && water->m_nComponentTypeFlags & TILE_WHOLE)
        values.push_back({"water", key.hasWater ? "yes" : "no"});
    const CTileSetProperty* path = key.destruction ? tiles.FindProperty("customPathType") : nullptr;
    if (path && key.cell.customPathType < path->m_Values.Count())
        values.push_back({"customPathType", path->m_Values[key.cell.customPathType].String()});
    return values;
}

// --- Finding tiles --------------------------------------------------------------------------------------

static bool IsSameAllAround(const TilePropertyRecord_t& wanted) {
    // Value 0 is for the whole tile and is left out. With edges, the corners and sides must all
    // agree, as for a mask of 0 or 0x1FE.
    const size_t end = wanted.componentTypeFlags & TILE_EDGES ? 9 : 5;
    return std::all_of(wanted.values.begin() + 1, wanted.values.begin() + ptrdiff_t(end), [&](const CUtlString& value) {
        return K_stricmp_fast(value, wanted.values[1]) == 0;
    });
}

// A tile that may be turned in any way stays so only if the place looks the same from all sides.
static std::vector<TileMatch_t> KeepMatching(const std::vector<TileMatch_t>& matches,
                                             const TilePropertyRecord_t& wanted) {
    const bool isSymmetric = IsSameAllAround(wanted);
    std::vector<TileMatch_t> kept;
    for (const TileMatch_t& match : matches) {
        const auto fits = [&](int rotation) {
            return static_cast<CMapTile*>(match.tile)->Matches({&wanted, 1}, rotation, match.mirrored);
        };
        // A rotation fixed by an earlier record is only tested, never changed, so all records hold
        // for the same turn of the tile.
        if (match.rotation != TileMatch_t::ANY_ROTATION) {
            if (fits(match.rotation)) kept.push_back(match);
        } else if (isSymmetric) {
            // If the wanted values are the same all around, one rotation speaks for all four and
            // the choice stays open.
            if (fits(0)) kept.push_back(match);
        } else {
            // Here a tile may become up to four matches, one for each turn that fits.
            for (int rotation = 0; rotation < 4; ++rotation)
                if (fits(rotation)) kept.push_back({match.tile, rotation, match.mirrored});
        }
    }
    return kept;
}

// Without a tile for these marks, one for none does.
static std::vector<TileMatch_t> KeepMatchingEdges(const std::vector<TileMatch_t>& matches, const char* name,
                                                  uint32_t mask) {
    // With a mask of 0 a second search would be the same one, so the result may stay empty.
    std::vector<TileMatch_t> kept = KeepMatching(matches, MakeEdges(name, mask));
    return kept.empty() && mask ? KeepMatching(matches, MakeEdges(name, 0)) : kept;
}

std::vector<TileMatch_t> FindTilesForCell(const CMapTileSet& tiles, const TileGridCellKey_t& key,
                                          bool respectVariation) {
    std::vector<TileMatch_t> matches;
    // The tile set may hand out other nodes too. Only tiles get in, which the casts further on
    // rely on.
    for (CMapNode* tile : tiles.GetTiles(GetWholeTileValues(tiles, key)))
        if (ElementCast<CMapTile>(tile)) matches.push_back({tile, TileMatch_t::ANY_ROTATION});
    // Each step works on what the one before has left, with its rotations. The cell's own
    // orientation isn't looked at here; FitsCell does that.
    matches = KeepMatching(matches, MakeHeights(key));
    matches = KeepMatchingEdges(matches, "path", key.paths);
    if (const char* name = GetDestructionName(tiles)) matches = KeepMatchingEdges(matches, name, key.destruction);

    const auto isOther = [&](const TileMatch_t& match) {
        return static_cast<CMapTile*>(match.tile)->GetVariationId() != key.cell.variationId;
    };
    // The variation is a wish: if no match has it, all of them stay rather than none.
    if (respectVariation && key.cell.variationId != kNoVariation && !std::ranges::all_of(matches, isOther))
        std::erase_if(matches, isOther);
    return matches;
}

// Stricter than FindTilesForCell: another variation is refused, and marks must match as they are,
// without falling back to a tile for none.
bool FitsCell(const CMapTile& tile, const CMapTileSet& tiles, const TileGridCellKey_t& key, bool respectVariation) {
    if (tile.GetParentTileSet() != &tiles || !tile.MatchesFilter(GetWholeTileValues(tiles, key))) return false;
    if (respectVariation && key.cell.variationId != kNoVariation && tile.GetVariationId() != key.cell.variationId)
        return false;
    std::vector<TilePropertyRecord_t> wanted{MakeHeights(key), MakeEdges("path", key.paths)};
    if (const char* name = GetDestructionName(tiles)) wanted.push_back(MakeEdges(name, key.destruction));
    // A cell with a fixed orientation is tested in that one only, otherwise any of the four will
    // do. All records have to fit in the same rotation.
    for (int rotation = 0; rotation < 4; ++rotation)
        if ((key.cell.orientation == rotation || key.cell.orientation == TileMatch_t::ANY_ROTATION) &&
            tile.Matches(wanted, rotation, false))
            return true;
    return false;
}
