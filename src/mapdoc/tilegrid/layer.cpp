/*
 * Sizes the arrays of a tile grid layer and carries them to and from the elements of map files.
 * Clear is the base of the rest: it sets the size and allocates each raster, and both Resize and
 * LoadFromElement call it before they fill anything in. It leaves the name and the tile set maps
 * alone, so those two see to them on their own. Loading and saving walk the same list of arrays in
 * TransferArrays, each with its own function, so one line there serves both directions. Chosen
 * tiles, tile set maps and navFlags are handled beside it.
 */
#include "mapdoc/tilegrid/layer.h"

CLASS(CDmeTileSetMapInfo, CDmElement)
CLASS(CDmeTrelTileGrid, CDmElement)

// --- Size -----------------------------------------------------------------------------------------------

void TileGridLayer_t::Clear(int newWidth, int newHeight, const TileGridBlendSample_t& sample) {
    const CTileGridDimensions grid(newWidth, newHeight);
    // The size has to be set before `square` is called, since GetRasterWidth reads the members.
    width = newWidth;
    height = newHeight;
    cells.assign(size_t(grid.GetCellCount()), {});
    vertices.assign(size_t(grid.GetVertexCount()), {});
    edges.assign(size_t(grid.GetEdgeCount()), 0);
    // Points lie on both borders, hence one more in each direction: 2 by 3 cells have 9 by 13
    // object points and 17 by 25 blend samples. A grid without cells gets none, because
    // GetRasterWidth is 0 then.
    const auto square = [&](int perCell) { return size_t(GetRasterWidth(perCell)) * size_t(height * perCell + 1); };
    objects.assign(square(kObjectsPerCell), {});
    blend.assign(square(kBlendPerCell), sample);
    // These lie inside the cells, so there is no extra row or column: 8 by 12 for 2 by 3 cells.
    navFlags.assign(size_t(width * kNavPerCell) * size_t(height * kNavPerCell), 0);
    // The keys are indices into the arrays and would mean other places at a new size.
    cellTiles.clear();
    objectTiles.clear();
}

void TileGridLayer_t::Resize(int newWidth, int newHeight) {
    if (newWidth == width && newHeight == height) return;
    const TileGridLayer_t old = std::exchange(*this, {});
    // Clear doesn't touch these two, so they have to be brought over here.
    name = old.name;
    tileSetMaps = old.tileSetMaps;
    Clear(newWidth, newHeight);
    // Without cells on one side there is nothing to copy, and std::clamp below would get an upper
    // bound of -1, which is undefined.
    if (old.cells.empty() || cells.empty()) return;

    // The division drops the remainder, so the odd cell ends up on the far side. From 4 to 7
    // cells, dx is -1: column 0 repeats old column 0, columns 1 to 4 are the old ones, and 5 and 6
    // repeat old column 3.
    const int dx = (old.width - width) / 2, dy = (old.height - height) / 2;
    // `extra` is 1 for rasters with points on both borders.
    const auto copy = [&](auto& to, const auto& from, int perCell, int extra, const auto& also) {
        const int toWidth = width * perCell + extra, toHeight = height * perCell + extra;
        const int fromWidth = old.width * perCell + extra, fromHeight = old.height * perCell + extra;
        for (int y = 0; y < toHeight; ++y)
            for (int x = 0; x < toWidth; ++x) {
                // dx and dy count cells. Multiplied by perCell they shift each raster by the same
                // distance, so that objects and paint stay over their cells.
                const int source = std::clamp(y + dy * perCell, 0, fromHeight - 1) * fromWidth +
                                   std::clamp(x + dx * perCell, 0, fromWidth - 1);
                to[size_t(y * toWidth + x)] = from[size_t(source)];
                also(y * toWidth + x, source);
            }
    };
    // The maps are sparse, so a place gets an entry only if its source has one. Where the border
    // is repeated, its chosen tiles are too.
    const auto copyTiles = [](auto& to, const auto& from) {
        return [&to, &from](int index, int source) {
            if (const auto found = from.find(source); found != from.end()) to.emplace(index, found->second);
        };
    };
    const auto nothing = [](int, int) {};
    copy(cells, old.cells, 1, 0, copyTiles(cellTiles, old.cellTiles));
    copy(vertices, old.vertices, 1, 1, nothing);
    copy(objects, old.objects, kObjectsPerCell, 1, copyTiles(objectTiles, old.objectTiles));
    copy(blend, old.blend, kBlendPerCell, 1, nothing);
    copy(navFlags, old.navFlags, kNavPerCell, 0, nothing);
    // RemapEdge isn't given dx and dy and places the grids by itself. Its result is used as an
    // index without a check.
    const CTileGridDimensions from(old.width, old.height), to(width, height);
    for (int edge = 0; edge < to.GetEdgeCount(); ++edge)
        edges[size_t(edge)] = old.edges[size_t(CTileGridDimensions::RemapEdge(edge, to, from))];
}

// --- In map files ---------------------------------------------------------------------------------------

// Calls `transfer(array, records, missing value, get, set)` for each array of a file, where `get` makes an entry of a
// record, and `set` puts it back.
template <class File, class Layer, class Transfer>
static void TransferArrays(File& file, Layer& layer, const Transfer& transfer) {
    using Cell = TileGridCell_t;
    using Vertex = TileGridVertex_t;
    using Object = TileGridObject_t;
    using Blend = TileGridBlendSample_t;
    // The file may hold int or bool where the member is a byte or int16_t, so `set` casts to the
    // type that the member has.
    const auto number = [&](auto& array, auto& records, auto member, int missing = 0) {
        transfer(
            array,
            records,
            missing,
            [member](const auto& record) { return record.*member; },
            [member](auto& record, auto value) {
                record.*member = std::remove_cvref_t<decltype(record.*member)>(value);
            });
    };
    // Two arrays share the byte of an edge, so `set` changes nothing but its own bit: adding
    // TILE_EDGE_DESTRUCTION to TILE_EDGE_PATH gives 3, and clearing the path then leaves 2.
    const auto flag = [&](auto& array, auto& records, uint8_t bit) {
        transfer(
            array,
            records,
            0,
            [bit](uint8_t flags) { return (flags & bit) != 0; },
            [bit](uint8_t& flags, bool value) { flags = uint8_t(value ? flags | bit : flags & ~bit); });
    };
    // Three bytes in a row and one more.
    const auto color = [&](auto& array, auto triple, auto fourth, const Color& missing) {
        transfer(
            array,
            layer.blend,
            missing,
            [=](const Blend& sample) {
                const auto& [r, g, b] = sample.*triple;
                // Without a fourth member, alpha is saved as 0 and ignored on loading.
                return Color(r, g, b, fourth ? sample.*fourth : 0);
            },
            [=](Blend& sample, const Color& value) {
                sample.*triple = {value.r, value.g, value.b};
                if (fourth) sample.*fourth = value.a;
            });
    };
    number(file.m_CellsTileSet, layer.cells, &Cell::tileSet);
    number(file.m_CellsHidden, layer.cells, &Cell::isHidden);
    number(file.m_CellsOrientation, layer.cells, &Cell::orientation);
    number(file.m_CellsMaterialSet, layer.cells, &Cell::materialSet);
    number(file.m_CellsCustomPathType, layer.cells, &Cell::customPathType);
    number(file.m_CellsVariationId, layer.cells, &Cell::variationId, kNoVariation);
    number(file.m_VerticesHeight, layer.vertices, &Vertex::height);
    number(file.m_VerticesWater, layer.vertices, &Vertex::hasWater);
    flag(file.m_EdgesPath, layer.edges, TILE_EDGE_PATH);
    flag(file.m_EdgesDestruction, layer.edges, TILE_EDGE_DESTRUCTION);
    number(file.m_ObjectsTileSet, layer.objects, &Object::tileSet);
    number(file.m_ObjectsPropType, layer.objects, &Object::propType);
    number(file.m_ObjectsPlantType, layer.objects, &Object::plantType);
    number(file.m_ObjectsTreeType, layer.objects, &Object::treeType);
    number(file.m_ObjectsTreeSize, layer.objects, &Object::treeSize);
    number(file.m_ObjectsRotation, layer.objects, &Object::rotation);
    number(file.m_ObjectsPitch, layer.objects, &Object::pitch);
    number(file.m_ObjectsVariationId, layer.objects, &Object::variationId, kNoVariation);
    // It needs the type of a member pointer: with a plain nullptr, `sample.*fourth` wouldn't
    // compile.
    constexpr uint8_t Blend::*kNothing = nullptr;
    // Loading sets every record, even past the end of the file's array, so a missing opacity
    // becomes 0, 255, 0 and not the zeros of a new sample.
    color(file.m_BlendOpacity, &Blend::opacity, &Blend::opacityAlpha, {0, 255, 0, 128});
    color(file.m_BlendColor, &Blend::color, &Blend::flags, {255, 255, 255, 0});
    color(file.m_FlowMap, &Blend::flow, kNothing, {10, 20, 0, 0});
    color(file.m_FogFlowMap, &Blend::fogFlow, kNothing, {10, 20, 0, 0});
    transfer(
        file.m_BlendTransitionAndPath,
        layer.blend,
        Color(0, 255, 0, 0),
        [](const Blend& sample) { return Color(sample.transition, sample.path, 0, 0); },
        [](Blend& sample, const Color& value) { sample.transition = value.r, sample.path = value.g; });
    number(file.m_GrassOpacity, layer.blend, &Blend::grassOpacity, 255);
    number(file.m_FogOpacity, layer.blend, &Blend::fogOpacity, 255);
    number(file.m_BlendHeight, layer.blend, &Blend::height, 128);
}

// The position of a run is the index of its cell or object. Either array may yield no runs, and
// the other is read all the same. Places for which nothing was read get no entry.
static void LoadTiles(std::unordered_map<int, TileInstanceList_t>& tiles, std::span<const int> paths,
                      std::span<const int> names, size_t count) {
    const auto pathRuns = SplitRuns(paths, count), nameRuns = SplitRuns(names, count);
    for (size_t i = 0; i < count; ++i) {
        TileInstanceList_t list;
        if (!pathRuns.empty()) list.ReadInstancePaths(pathRuns[i]);
        if (!nameRuns.empty()) list.ReadNameChoices(nameRuns[i]);
        if (!list.instances.empty() || !list.nameChoices.empty()) tiles.emplace(int(i), std::move(list));
    }
}

// Goes by index, as the map has no order, and appends an empty run where there is no entry.
// Leaving it out would shift the tiles of the places after it.
static void SaveTiles(const std::unordered_map<int, TileInstanceList_t>& tiles, CDmMemberArray<int>& paths,
                      CDmMemberArray<int>& names, size_t count) {
    std::vector<int> pathRuns, nameRuns;
    for (size_t i = 0; i < count; ++i) {
        const auto found = tiles.find(int(i));
        const bool isThere = found != tiles.end();
        AppendRun(pathRuns, isThere ? found->second.WriteInstancePaths() : std::vector<int>());
        AppendRun(nameRuns, isThere ? found->second.WriteNameChoices() : std::vector<int>());
    }
    paths.CopyArray(pathRuns);
    names.CopyArray(nameRuns);
}

// Loading and saving share these pairs. materialSets and pathTypes are not among them, so loading
// leaves those as they were.
static constexpr struct {
    CDmMemberArray<CUtlSymbolLarge> CDmeTileSetMapInfo::*array;
    std::vector<CUtlString> TileSetMapInfo_t::*names;
} kTypeLists[] = {
    {&CDmeTileSetMapInfo::m_PropTypes, &TileSetMapInfo_t::propTypes},
    {&CDmeTileSetMapInfo::m_TreeTypes, &TileSetMapInfo_t::treeTypes},
    {&CDmeTileSetMapInfo::m_PlantTypes, &TileSetMapInfo_t::plantTypes},
};

void TileGridLayer_t::LoadFromElement(const CDmeTrelTileGrid& element) {
    name = element.GetName();
    constexpr int kMaxSize = CTileGridDimensions::MAX_SIZE;
    // Clear has to come first, because it makes the records that the loops below run over. A
    // negative size could turn into a huge size_t there, hence the clamping.
    Clear(std::clamp(int(element.m_nGridWidth), 0, kMaxSize), std::clamp(int(element.m_nGridHeight), 0, kMaxSize));
    // With 6 cells and 4 entries, cells 4 and 5 get the missing value. Entries beyond the records
    // are ignored.
    TransferArrays(element, *this, [](auto& array, auto& records, const auto& missing, const auto&, const auto& set) {
        for (size_t i = 0; i < records.size(); ++i)
            if (int(i) < array.Count())
                set(records[i], array[int(i)]);
            else
                set(records[i], missing);
    });
    for (int i = 0; i < std::min(int(tileSetMaps.size()), element.m_TileSetMapInfo.Count()); ++i)
        if (const CDmeTileSetMapInfo* info = element.m_TileSetMapInfo.GetElement(i))
            for (const auto& [array, names] : kTypeLists) {
                std::vector<CUtlString>& list = tileSetMaps[size_t(i)].*names;
                // A new list already holds "none", and so does a saved one. Without this it would
                // be there twice, and the numbers would be off by one.
                list.clear();
                for (const CUtlSymbolLarge type : info->*array) list.push_back(type.String());
            }
    LoadTiles(cellTiles, element.m_CellConfiguration, element.m_CellConfigurationByName, cells.size());
    LoadTiles(objectTiles, element.m_ObjectConfiguration, element.m_ObjectConfigurationByName, objects.size());
    // Where the file's array is shorter, the zeros from Clear remain.
    std::copy_n(element.m_GridNavFlags.begin(),
                std::min(navFlags.size(), size_t(element.m_GridNavFlags.Count())),
                navFlags.begin());
}

void TileGridLayer_t::SaveToElement(CDmeTrelTileGrid& element) const {
    element.m_nGridWidth = width;
    element.m_nGridHeight = height;
    TransferArrays(element, *this, [](auto& array, auto& records, const auto&, const auto& get, const auto&) {
        std::vector<typename std::remove_reference_t<decltype(array)>::Value> values;
        values.reserve(records.size());
        for (const auto& record : records) values.push_back(get(record));
        array.CopyArray(values);
    });
    for (const TileSetMapInfo_t& map : tileSetMaps) {
        auto* info = g_pDataModel->CreateElement<CDmeTileSetMapInfo>("", element.GetFileId());
        for (const auto& [array, names] : kTypeLists)
            for (const CUtlString& type : map.*names) (info->*array).AddToTail(g_pDataModel->GetSymbol(type));
        // This appends, so the element should come without tile set maps: loading reads no more
        // than the first four.
        element.m_TileSetMapInfo.AddToTail(info->GetHandle());
    }
    SaveTiles(cellTiles, element.m_CellConfiguration, element.m_CellConfigurationByName, cells.size());
    SaveTiles(objectTiles, element.m_ObjectConfiguration, element.m_ObjectConfigurationByName, objects.size());
    element.m_GridNavFlags.CopyArray(navFlags);
}
