// How the active layer of a game's tile grid becomes tiles, props, trees and plants.

#include "basemap.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/tilegrid/grasstile.h"
#include "mapdoc/tilegrid/objectpoints.h"
#include "mapdoc/tiles/tile.h"

static constexpr const char* kGround = "Ground";
static constexpr const char* kObjectSets[] = {"Props", "Trees", "Plants"}; // by TileObjectKind
static constexpr std::vector<CUtlString> TileSetMapInfo_t::*kTypeLists[] = {
    &TileSetMapInfo_t::propTypes, &TileSetMapInfo_t::treeTypes, &TileSetMapInfo_t::plantTypes};

CMapTileSet* CMapTrelTileGrid::FindGround(int cell) const {
    return FindTileSet(GetActiveLayer()->cells[size_t(cell)].tileSet, kGround);
}

// --- The whole layer ------------------------------------------------------------------------------------

void CMapTrelTileGrid::ShowActiveLayer(const TileGridLayer_t* before) {
    const CDisableUndo disableUndo; // all of this follows from the layer
    const TileGridLayer_t* active = GetActiveLayer();
    const int width = active ? active->width : 0, height = active ? active->height : 0;
    const bool isSameSize = before && active && before->width == width && before->height == height &&
                            m_Grid.GetWidth() == width && m_Grid.GetHeight() == height &&
                            m_IsPainted.size() == active->cells.size();
    if (!isSameSize) {
        for (size_t cell = 0; cell < m_IsPainted.size(); ++cell) RemovePaint(int(cell));
        m_Objects.clear();
        if (active) m_Grid.SetSize(width, height);
        m_NavData.SetDimensions(GetGridWidth() * kNavPerCell, GetGridHeight() * kNavPerCell);
    }
    if (!active) ClearInstances();
    if (!active || !GetTileWorld()) return;
    LayerChanges_t changes = isSameSize ? CompareLayers(*before, *active) : MarkAll(*active);
    m_IsPainted.resize(active->cells.size());
    TileGridLayer_t& layer = WriteLayer(m_nActiveLayer);
    for (int cell = 0; cell < int(layer.cells.size()); ++cell) {
        if (!changes.cells[size_t(cell)]) continue;
        UpdateCellTile(layer, cell);
        for (const int point : GetObjectPointsOfCell(layer, cell)) changes.objects[size_t(point)] = true;
    }
    for (int point = 0; point < int(layer.objects.size()); ++point)
        if (changes.objects[size_t(point)]) UpdateObject(layer, point);
    for (int cell = 0; cell < int(layer.cells.size()); ++cell)
        if (changes.cells[size_t(cell)] || changes.paint[size_t(cell)]) UpdatePaint(cell);
    OnNodeChanged(MAPNODE_DATA_CHANGED); // for rays through the map
}

void CMapTrelTileGrid::UpdateVisibility() {
    CMapTileGrid::UpdateVisibility();
    if (const TileGridLayer_t* layer = GetActiveLayer())
        for (const auto& [point, tiles] : m_Objects) PlaceObject(*layer, point);
}

void CMapTrelTileGrid::SetShownObjects(bool props, bool trees, bool plants) {
    m_ShownObjects = {props, trees, plants};
    UpdateVisibility();
}

// --- Cells ----------------------------------------------------------------------------------------------

void CMapTrelTileGrid::UpdateCellTile(TileGridLayer_t& layer, int cell) {
    RemovePaint(cell);
    TileGridCell_t& record = layer.cells[size_t(cell)];
    const TileGridCellKey_t key = GetCellKey(layer, cell, m_RampRule);
    const CMapTileSet* ground = FindTileSet(record.tileSet, kGround);
    const bool respectVariation = m_pBaseMap != nullptr;
    if (ground) {
        TileInstanceList_t wanted = layer.cellTiles[cell];
        const CMapTile* tile =
            SetCellTiles(cell, record.tileSet, wanted, GetPlaceOfCell(layer, cell)) ? GetCellTile(cell) : nullptr;
        if (!tile || !FitsCell(*tile, *ground, key, respectVariation)) {
            const std::vector<TileMatch_t> matches = FindTilesForCell(*ground, key, respectVariation);
            const auto current = std::ranges::find(matches, static_cast<const CMapNode*>(tile), &TileMatch_t::tile);
            const TileMatch_t match = CMapTileSet::ChooseTileMatch(
                matches, current == matches.end() ? TileMatch_t() : *current, TilePick::KeepOrRandom);
            if (match.tile) {
                if (match.rotation != TileMatch_t::ANY_ROTATION) record.orientation = uint8_t(match.rotation);
                wanted.instances = {{.nodeID = match.tile->m_nNodeID}};
                SetCellTiles(cell, record.tileSet, wanted, GetPlaceOfCell(layer, cell));
                tile = GetCellTile(cell);
            }
        }
        if (tile) {
            record.variationId = uint8_t(tile->GetVariationId());
            layer.cellTiles[cell] = GetCell(cell).instances.GetList();
        }
    }
    SetCellPlace(cell, float(key.groundHeight) * kHeightStep, GetCellYaw(record), !record.isHidden);
}

// --- Objects --------------------------------------------------------------------------------------------

const CTileInstanceSet* CMapTrelTileGrid::GetObjectTiles(int point) const {
    const auto found = m_Objects.find(point);
    return found == m_Objects.end() ? nullptr : &found->second;
}

void CMapTrelTileGrid::UpdateObject(TileGridLayer_t& layer, int point) {
    TileGridObject_t& object = layer.objects[size_t(point)];
    const TileObjectKind kind = GetObjectKind(object);
    if (kind == TileObjectKind::None) {
        m_Objects.erase(point);
        layer.objectTiles.erase(point);
        object.variationId = kNoVariation;
        return;
    }
    CMapTileObject* map = GetTileObject(object.tileSet);
    const CMapTileSet* set = map ? map->FindTileSet(kObjectSets[int(kind)]) : nullptr;
    if (!set) return; // what the layer says about it stays
    CTileInstanceSet& tiles = m_Objects[point];
    tiles.Init(GetTileWorld(), *this);

    const ObjectPointState_t state = GetObjectPointState(layer, point);
    TilePlace_t place;
    place.properties.push_back({.name = "openGround",
                                .values = {CUtlString(state.hasOpenGround ? "yes" : "no")},
                                .componentTypeFlags = TILE_WHOLE,
                                .targetTypeFlags = TILE_FACE_OF_MESH});
    TileInstanceList_t wanted = layer.objectTiles[point];
    if (state.isUneven || (kind == TileObjectKind::Tree && state.isOnMarkedEdge)) {
        wanted.isSuppressed = true; // it comes back with its ground
        tiles.SetList(wanted, map);
    } else {
        const std::vector<CMapNode*> choices = FindObjectsForPoint(
            *set, object, layer.tileSetMaps[object.tileSet], state.isInWater, m_pBaseMap != nullptr);
        std::vector<float> weights;
        int current = -1;
        for (const CMapNode* choice : choices) {
            if (!wanted.instances.empty() && choice->m_nNodeID == wanted.instances[0].nodeID)
                current = int(weights.size());
            weights.push_back(dynamic_cast<const ITileOfSet*>(choice)->GetProbability());
        }
        const int index = PickTileIndex(int(choices.size()), current, TilePick::KeepOrRandom, weights);
        if (index >= 0 && index != current) wanted.instances = {{.nodeID = choices[size_t(index)]->m_nNodeID}};
        tiles.SetSuppressed(false, map);
        if (!tiles.ShowList(wanted, map, place)) tiles.Clear();
        const CMapTile* tile = tiles.GetTile();
        object.variationId = tile ? uint8_t(tile->GetVariationId()) : kNoVariation;
    }
    layer.objectTiles[point] = tiles.GetList();
    PlaceObject(layer, point);
}

void CMapTrelTileGrid::PlaceObject(const TileGridLayer_t& layer, int point) {
    CTileInstanceSet& tiles = m_Objects[point];
    const TileGridObject_t& object = layer.objects[size_t(point)];
    float yaw = float(object.rotation) * 2.5f;
    const CMapTile* tile = tiles.GetTile();
    if (const int snapping = tile ? tile->GetRotationSnapping() : 0; snapping > 0)
        yaw = std::trunc(yaw / float(snapping)) * float(snapping);
    const Vector position = GetObjectPointPosition(layer, point);
    const matrix3x4_t grid = GetTransformMatrix();
    matrix3x4_t leaning, upright;
    AngleMatrixWithPosition({float(object.pitch) * 0.625f, yaw, 0}, position, leaning);
    AngleMatrixWithPosition({0, yaw, 0}, position, upright);
    ConcatTransforms(grid, leaning, leaning);
    ConcatTransforms(grid, upright, upright);

    const AABB_t oldBounds = tiles.GetBounds();
    tiles.Place(leaning, upright);
    const int kind = int(GetObjectKind(object));
    const bool isHidden = layer.cells[size_t(GetCellOfObjectPoint(layer, point))].isHidden;
    tiles.SetVisible(IsVisible() && !isHidden && kind >= 0 && m_ShownObjects[size_t(kind)]);
    if (CMapDoc* document = GetMapDoc())
        for (const AABB_t& box : {oldBounds, tiles.GetBounds()})
            if (box.IsValid()) document->AddDirtyRegion(box);
    InvalidateBounds();
}

// --- Maps with tile sets --------------------------------------------------------------------------------

void CMapTrelTileGrid::OnChildChanged(CMapNode* child, MapNodeChange_t change) {
    CMapTileGrid::OnChildChanged(child, change);
    const auto* object = change == MAPNODE_CHANGED ? ElementCast<CMapTileObject>(child) : nullptr;
    if (object && object->GetTargetWorld() && GetTileWorld()) RefreshTileSetMap(object->m_nTileSetMapIndex);
}

void CMapTrelTileGrid::SetTileSetMap(int index, const char* path) {
    if (K_stricmp_fast(GetTileSetMap(index), path) == 0) return;
    const CUndoScope undo("Choose Tile Set Map");
    MarkModified(); // the cells take tiles and numbers of the other map
    CMapTileGrid::SetTileSetMap(index, path);
    if (GetTileWorld()) RefreshTileSetMap(index);
}

void CMapTrelTileGrid::RefreshTileSetMap(int index) {
    const CMapTileObject* map = GetTileObject(index);
    if (!map || !map->GetTargetWorld()) return;
    m_bShowsOtherTiles = g_pDataModel->IsUndoing(); // the step brings back the layers that belong to the map
    if (m_bShowsOtherTiles) return;
    const CDisableUndo disableUndo;
    if (m_Layers.empty()) { // a new grid gets its first tiles
        m_nActiveLayer = AddLayer("defaultLayer");
        TileGridLayer_t& layer = WriteLayer(m_nActiveLayer);
        const CMapTileSet* ground = map->FindTileSet(kGround);
        const auto matches = ground ? FindTilesForCell(*ground, {}, false) : std::vector<TileMatch_t>();
        TileInstanceList_t first;
        if (!matches.empty()) first.instances = {{.nodeID = matches[0].tile->m_nNodeID}};
        for (int cell = 0; cell < int(layer.cells.size()); ++cell) {
            layer.cells[size_t(cell)].tileSet = uint8_t(index);
            layer.cellTiles[cell] = first;
        }
        m_IsPainted.resize(layer.cells.size());
    }
    if (!GetActiveLayer()) return;
    UpdateTileSetNames(index);
    TileGridLayer_t& layer = WriteLayer(m_nActiveLayer);
    if (m_IsPainted.size() != layer.cells.size()) return ShowActiveLayer(nullptr);
    for (int cell = 0; cell < int(layer.cells.size()); ++cell)
        if (layer.cells[size_t(cell)].tileSet == index) UpdateCellTile(layer, cell);
    for (int point = 0; point < int(layer.objects.size()); ++point)
        if (layer.objects[size_t(point)].tileSet == index && layer.objects[size_t(point)].HasType())
            UpdateObject(layer, point);
    for (int cell = 0; cell < int(layer.cells.size()); ++cell)
        if (layer.cells[size_t(cell)].tileSet == index) UpdatePaint(cell);
    OnNodeChanged(MAPNODE_DATA_CHANGED);
}

void CMapTrelTileGrid::RefreshAfterLoadOrUndo() {
    CMapTileGrid::RefreshAfterLoadOrUndo();
    if (!std::exchange(m_bShowsOtherTiles, false) || !GetActiveLayer()) return;
    m_TileSetNames = {}; // the layers have the right numbers
    for (int i = 0; i < TILE_SET_MAPS; ++i) UpdateTileSetNames(i);
    ShowActiveLayer(nullptr);
}

// Cells and objects refer to names of the tile set map by number. When the map has changed, the numbers follow.
void CMapTrelTileGrid::UpdateTileSetNames(int index) {
    const CMapTileSet* ground = FindTileSet(index, kGround);
    TileSetNames_t names;
    if (ground) {
        for (int i = 0; i < ground->m_MaterialSets.Count(); ++i) {
            const CTileSetMaterialSet* set = ground->m_MaterialSets.GetElement(i);
            names.materialSets.push_back(set ? set->GetName() : "");
        }
        if (const CTileSetProperty* paths = ground->FindProperty("customPathType"))
            for (const CUtlSymbolLarge value : paths->m_Values) names.pathTypes.push_back(value.String());
        const TileSetNames_t old = std::exchange(m_TileSetNames[size_t(index)], names);
        const auto follow = [&](const auto& from, const auto& to, uint8_t TileGridCell_t::*number) {
            if (from.empty() || from == to) return;
            for (int i = 0; i < GetLayerCount(); ++i)
                for (TileGridCell_t& cell : WriteLayer(i).cells)
                    if (cell.tileSet == index) cell.*number = RemapByName(cell.*number, from, to);
        };
        follow(old.materialSets, names.materialSets, &TileGridCell_t::materialSet);
        follow(old.pathTypes, names.pathTypes, &TileGridCell_t::customPathType);
    }

    TileGridLayer_t& layer = WriteLayer(m_nActiveLayer);
    constexpr uint8_t TileGridObject_t::*kTypes[] = {
        &TileGridObject_t::propType, &TileGridObject_t::treeType, &TileGridObject_t::plantType};
    for (size_t kind = 0; kind < 3; ++kind) {
        std::vector<uint8_t*> types;
        for (TileGridObject_t& object : layer.objects)
            if (object.tileSet == index) types.push_back(&(object.*kTypes[kind]));
        std::vector<CUtlString>& list = layer.tileSetMaps[size_t(index)].*kTypeLists[kind];
        CompactTypeList(list, types);
        const CMapTileSet* set = FindTileSet(index, kObjectSets[kind]);
        const CTileSetProperty* declared = set ? set->FindProperty("type") : nullptr;
        std::vector<CUtlString> values;
        for (int i = 0; declared && i < declared->m_Values.Count(); ++i)
            values.push_back(declared->m_Values[i].String());
        AddTypeNames(list, values);
    }

    int sets = 0, perEdge = 0; // edges count only if all tile sets want it so
    for (int i = 0; i < TILE_SET_MAPS; ++i)
        if (const CMapTileSet* set = FindTileSet(i, kGround)) ++sets, perEdge += set->GetRampRuleSet() == 1;
    m_RampRule = sets > 0 && perEdge == sets ? RampRule::PerEdge : RampRule::PerTile;
}
