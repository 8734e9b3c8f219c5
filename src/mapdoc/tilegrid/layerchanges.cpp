/*
 * Finds which cells and objects differ between two layers, and renumbers types, materials and
 * paths when the lists they index change. Layers store numbers instead of names, so whoever
 * replaces or shortens a list has to translate the numbers along with it. FollowTileSetNames does
 * this for one tile set map, and HasTileSetNames tells beforehand whether it is needed.
 * FollowBaseLayer does it for objects taken from a base layer, whose lists may have another order,
 * and ends with CompareLayers to learn whether anything came of it.
 */
#include "mapdoc/tilegrid/layerchanges.h"

#include "mapdoc/tilegrid/cellpaint.h"

bool LayerChanges_t::Any() const {
    return std::ranges::count(cells, true) + std::ranges::count(objects, true) + std::ranges::count(paint, true) > 0;
}

LayerChanges_t MarkAll(const TileGridLayer_t& layer) {
    return {std::vector<bool>(layer.cells.size(), true),
            std::vector<bool>(layer.objects.size(), true),
            std::vector<bool>(layer.cells.size(), true)};
}

// The sizes of `to` are used to index `from`, so both must match. navFlags, names and tile set
// maps are not compared: layers that differ only there count as equal.
LayerChanges_t CompareLayers(const TileGridLayer_t& from, const TileGridLayer_t& to) {
    LayerChanges_t changes{
        std::vector<bool>(to.cells.size()), std::vector<bool>(to.objects.size()), std::vector<bool>(to.cells.size())};
    if (&from == &to) return changes;
    const CTileGridDimensions grid = to.GetGrid();
    // A vertex is a corner of up to four cells. Those that would lie outside the grid come as
    // negative numbers.
    const auto markAround = [&](int vertex) {
        for (const int cell : grid.GetVertexCells(vertex))
            if (cell >= 0) changes.cells[size_t(cell)] = true;
    };
    for (size_t i = 0; i < to.cells.size(); ++i) changes.cells[i] = from.cells[i] != to.cells[i];
    for (size_t i = 0; i < to.vertices.size(); ++i)
        if (from.vertices[i] != to.vertices[i]) markAround(int(i));
    // An edge marks the cells around both its ends and not just the two beside it, which makes six
    // inside the grid.
    for (size_t i = 0; i < to.edges.size(); ++i)
        if (from.edges[i] != to.edges[i])
            for (const int vertex : grid.GetEdgeVertices(int(i))) markAround(vertex);
    for (size_t i = 0; i < to.objects.size(); ++i) changes.objects[i] = from.objects[i] != to.objects[i];

    // Which tiles were chosen.
    const auto compareTiles = [](const auto& before, const auto& after, std::vector<bool>& changed) {
        // The first pass finds entries that are gone or different, the reverse one those that are
        // new. An entry on one side only counts as a change, even if its list is empty.
        const auto mark = [&](const auto& tiles, const auto& others) {
            for (const auto& [place, list] : tiles)
                if (const auto other = others.find(place); other == others.end() || !list.HasSameChoices(other->second))
                    changed[size_t(place)] = true;
        };
        mark(before, after);
        mark(after, before);
    };
    compareTiles(from.cellTiles, to.cellTiles, changes.cells);
    compareTiles(from.objectTiles, to.objectTiles, changes.objects);

    std::vector<int> painted;
    to.blend.ForEachDifference(from.blend, [&](size_t sample) { painted.push_back(int(sample)); });
    for (const int cell : GetCellsOfBlendSamples(to, painted)) changes.paint[size_t(cell)] = true;
    return changes;
}

// --- Names of types -------------------------------------------------------------------------------------

static int FindName(std::span<const CUtlString> names, const CUtlString& name) {
    // Ignores case and takes the first match.
    const auto found =
        std::ranges::find_if(names, [&](const CUtlString& other) { return K_stricmp_fast(other, name) == 0; });
    return found == names.end() ? -1 : int(found - names.begin());
}

// Each byte may be passed only once, or its new number would be taken for an old one. With the
// names none, a, b, c and the types 3, 1, 3, b is dropped, c moves to 2, and the types become 2,
// 1, 2.
void CompactTypeList(std::vector<CUtlString>& names, std::span<uint8_t* const> types) {
    // This sets only the first entry, and the others are false. The first name is thus kept even
    // if no type is 0.
    std::array<bool, 256> isUsed{true};
    for (const uint8_t* type : types) isUsed[*type] = true;
    std::array<uint8_t, 256> renumbered;
    renumbered.fill(255); // of no known type, which they stay
    std::vector<CUtlString> kept;
    for (size_t i = 0; i < std::min<size_t>(names.size(), 256); ++i) {
        if (!isUsed[i]) continue;
        renumbered[i] = uint8_t(kept.size());
        kept.push_back(names[i]);
    }
    names = std::move(kept);
    for (uint8_t* type : types) *type = renumbered[*type];
}

void AddTypeNames(std::vector<CUtlString>& names, std::span<const CUtlString> added) {
    // Number 0 has to stay "none", so a real name must not come first.
    if (names.empty()) names.push_back("none");
    // `names` is searched as it grows, so a name that comes twice is added once.
    for (const CUtlString& name : added)
        if (names.size() < 256 && FindName(names, name) < 0) names.push_back(name);
}

// A result of 0 is either the first name or one not found. From grass, sand to sand, rock, 1
// becomes 0 because sand is first now, and 0 stays 0 because grass is gone.
uint8_t RemapByName(uint8_t index, std::span<const CUtlString> from, std::span<const CUtlString> to) {
    return index < from.size() ? uint8_t(std::max(FindName(to, from[index]), 0)) : 0;
}

static constexpr struct {
    std::vector<CUtlString> TileSetMapInfo_t::*names;
    uint8_t TileGridObject_t::*number;
} kObjectTypes[] = {
    {&TileSetMapInfo_t::propTypes, &TileGridObject_t::propType},
    {&TileSetMapInfo_t::treeTypes, &TileGridObject_t::treeType},
    {&TileSetMapInfo_t::plantTypes, &TileGridObject_t::plantType},
};
static constexpr struct {
    std::vector<CUtlString> TileSetMapInfo_t::*names;
    uint8_t TileGridCell_t::*number;
} kCellNumbers[] = {
    {&TileSetMapInfo_t::materialSets, &TileGridCell_t::materialSet},
    {&TileSetMapInfo_t::pathTypes, &TileGridCell_t::customPathType},
};

// A full list counts as complete, since nothing more fits. Otherwise HasTileSetNames could stay
// false after every attempt to follow.
static bool HasAllNames(const std::vector<CUtlString>& list, const std::vector<CUtlString>& names) {
    return list.size() >= 256 ||
           std::ranges::all_of(names, [&](const CUtlString& name) { return FindName(list, name) >= 0; });
}

// The lists for cells are replaced whole and so must match in order too. Those for objects need
// only contain the names.
bool HasTileSetNames(const TileGridLayer_t& layer, int tileSetMap, const TileSetMapInfo_t& names) {
    const TileSetMapInfo_t& own = layer.tileSetMaps[size_t(tileSetMap)];
    return std::ranges::all_of(
               kCellNumbers,
               [&](const auto& row) { return (names.*row.names).empty() || own.*row.names == names.*row.names; }) &&
           std::ranges::all_of(kObjectTypes,
                               [&](const auto& row) { return HasAllNames(own.*row.names, names.*row.names); });
}

void FollowTileSetNames(TileGridLayer_t& layer, int tileSetMap, const TileSetMapInfo_t& names) {
    TileSetMapInfo_t& own = layer.tileSetMaps[size_t(tileSetMap)];
    for (const auto& [list, number] : kCellNumbers) {
        const std::vector<CUtlString>& now = names.*list;
        if (now.empty()) continue;
        // The old list is still needed to translate the numbers. If it was empty, there are no
        // names to go by, and they stay.
        const std::vector<CUtlString> before = std::exchange(own.*list, now);
        for (TileGridCell_t& cell : layer.cells)
            if (!before.empty() && cell.tileSet == tileSetMap) cell.*number = RemapByName(cell.*number, before, now);
    }
    for (const auto& [list, number] : kObjectTypes) {
        if (HasAllNames(own.*list, names.*list)) continue;
        std::vector<uint8_t*> types;
        // Objects of other maps index other lists. The pointers lead into layer.objects, which
        // must not be resized while they are in use.
        for (TileGridObject_t& object : layer.objects)
            if (object.tileSet == tileSetMap) types.push_back(&(object.*number));
        // From none, oak, pine with only pine in use, none and pine remain, and type 2 becomes 1.
        // A new birch is then added as 2.
        CompactTypeList(own.*list, types); // which makes room
        AddTypeNames(own.*list, names.*list);
    }
}

// --- Layers of override maps ----------------------------------------------------------------------------

bool FollowBaseLayer(TileGridLayer_t& layer, const TileGridLayer_t& base) {
    // Has to be found out before Resize makes the sizes equal.
    const bool isOtherSize = layer.width != base.width || layer.height != base.height;
    layer.Resize(base.width, base.height);
    layer.name = base.name;
    const TileGridLayer_t old = isOtherSize ? TileGridLayer_t() : layer;

    for (size_t i = 0; i < layer.cells.size(); ++i) {
        TileGridCell_t& cell = layer.cells[i];
        const uint8_t materialSet = cell.materialSet, customPathType = cell.customPathType;
        cell = base.cells[i];
        cell.materialSet = materialSet;
        cell.customPathType = customPathType;
    }
    layer.vertices = base.vertices;
    layer.edges = base.edges;
    layer.navFlags = base.navFlags;
    layer.objects = base.objects;
    for (TileGridObject_t& object : layer.objects) {
        if (object.tileSet >= base.tileSetMaps.size()) continue;
        const TileSetMapInfo_t &from = base.tileSetMaps[object.tileSet], &to = layer.tileSetMaps[object.tileSet];
        // RemapByName would give 0 for a lost name, and with it HasType could turn false and the
        // object vanish. Type 0 is looked up as well, so it stays 0 only if both lists begin with
        // the same name.
        const auto remap = [](uint8_t type, const auto& baseNames, const auto& names) {
            const int found = type < baseNames.size() ? FindName(names, baseNames[type]) : -1;
            return uint8_t(found < 0 ? 255 : found); // of no known type, but still there
        };
        object.propType = remap(object.propType, from.propTypes, to.propTypes);
        object.plantType = remap(object.plantType, from.plantTypes, to.plantTypes);
        object.treeType = remap(object.treeType, from.treeTypes, to.treeTypes);
    }
    // The names of what the base map has chosen hold here as well; the ids may be others.
    const auto followChoices = [](auto& tiles, const auto& baseTiles) {
        // Cleared first, so that places without a choice in the base layer lose theirs. The
        // instances stay.
        for (auto& [place, list] : tiles) list.nameChoices.clear();
        for (const auto& [place, list] : baseTiles) tiles[place].nameChoices = list.nameChoices;
    };
    followChoices(layer.cellTiles, base.cellTiles);
    followChoices(layer.objectTiles, base.objectTiles);
    // After a change of size `old` is empty, and comparing it would read past its arrays, so
    // isOtherSize has to be tested first.
    return isOtherSize || CompareLayers(old, layer).Any();
}
