// How the active layer of a game's tile grid becomes tiles, props, trees and plants.

#include "basemap.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/tilegrid/grasstile.h"
#include "mapdoc/tilegrid/objectpoints.h"
#include "mapdoc/tiles/tile.h"

static constexpr const char* kObjectSets[] = {"Props", "Trees", "Plants"}; // by TileObjectKind

// Needs an active layer and a valid cell index.
CMapTileSet* CMapTrelTileGrid::FindGround(int cell) const {
    return FindTileSet(GetActiveLayer()->cells[size_t(cell)].tileSet, "Ground");
}

// --- The whole layer ------------------------------------------------------------------------------------

void CMapTrelTileGrid::ShowActiveLayer() {
    if (RefreshAfterUndo()) return; // layers and maps don't belong together yet
    const CDisableUndo disableUndo; // all of this follows from the layer
    // Comes before the active layer is looked up, because reading the first map may add a default
    // layer and make it the active one.
    const TileMapNews_t news = FollowTileSetMaps();
    const TileGridLayer_t* active = GetActiveLayer();
    const int width = active ? active->width : 0, height = active ? active->height : 0;
    // Emptied first, so that after a pass without a layer or a world nothing counts as shown and
    // the next pass marks everything. The old layer lives on in `before` for the comparison.
    std::shared_ptr<const TileGridLayer_t> before = std::exchange(m_pShown, nullptr);
    if (active && (m_Grid.GetWidth() != width || m_Grid.GetHeight() != height)) m_Grid.SetSize(width, height);
    m_NavData.SetDimensions(GetGridWidth() * kNavPerCell, GetGridHeight() * kNavPerCell);
    if (!active) ClearInstances();
    if (active && GetTileWorld()) {
        const bool isSameSize = before && before->width == width && before->height == height;
        LayerChanges_t changes = isSameSize ? CompareLayers(*before, *active) : MarkAll(*active);
        before.reset(); // so that the layer needn't be copied
        CreateTextures();
        ShowChanges(WriteLayer(m_nActiveLayer), changes, news);
        // Taken after ShowChanges, so it includes the tiles and variations that were written into
        // the layer while showing it.
        m_pShown = m_Layers[size_t(m_nActiveLayer)];
        OnNodeChanged(MAPNODE_DATA_CHANGED); // for rays through the map
    }
    // Stores the new index and compares the old one in one step. With 0 shown and 2 active it
    // leaves 2 behind and goes on to the event; the next call finds 2 and returns.
    if (std::exchange(m_nShownLayer, m_nActiveLayer) == m_nActiveLayer) return;
    const EventTileGridActiveLayerChanged_t event{this, m_nActiveLayer};
    if (const CMapDoc* document = GetMapDoc()) document->FireEvent(kTileGridActiveLayerChanged, &event);
}

// Works in stages, since each can mark work for the next: cells mark their object points and their
// paint, objects mark the paint around them, and paint comes last. `changes` is therefore both
// input and work list.
void CMapTrelTileGrid::ShowChanges(TileGridLayer_t& layer, LayerChanges_t& changes, const TileMapNews_t& news) {
    // The remainder keeps a tile set number beyond the array from reading outside it; such a
    // number takes the news of the slot it wraps to.
    for (size_t cell = 0; cell < layer.cells.size(); ++cell)
        if (news[layer.cells[cell].tileSet % news.size()] != TileMapNews::None) changes.cells[cell] = true;
    for (size_t point = 0; point < layer.objects.size(); ++point)
        if (layer.objects[point].HasType() && news[layer.objects[point].tileSet % news.size()] != TileMapNews::None)
            changes.objects[point] = true;

    // After a mere edit of the same map, without a base map, tiles are matched without asking for
    // the recorded variation. If another map has taken the slot, the recorded number is what links
    // the old choice to the new tiles.
    const auto keepsVariation = [&](uint8_t map) {
        return m_pBaseMap || news[map % news.size()] == TileMapNews::OtherMap;
    };
    for (int cell = 0; cell < int(layer.cells.size()); ++cell) {
        if (!changes.cells[size_t(cell)]) continue;
        UpdateCellTile(layer, cell, keepsVariation(layer.cells[size_t(cell)].tileSet));
        changes.paint[size_t(cell)] = true;
        for (const int point : GetObjectPointsOfCell(layer, cell)) changes.objects[size_t(point)] = true;
    }
    // Holds the state that each object was last updated with. If point 4 was updated with open
    // ground and a later point took that room, the second pass finds the difference and updates 4
    // again; objects whose state stayed the same are left alone.
    std::unordered_map<int, bool> hasOpenGround; // as the objects know it
    const auto update = [&](int point) {
        // Asked before UpdateObject, which can add or erase the entry. A point that was empty and
        // stays empty changes no paint.
        const bool wasThere = m_Objects.contains(point);
        hasOpenGround[point] = GetObjectPointState(layer, point).hasOpenGround;
        UpdateObject(layer, point, keepsVariation(layer.objects[size_t(point)].tileSet));
        if (!wasThere && !m_Objects.contains(point)) return;
        const int cell = GetCellOfObjectPoint(layer, point); // no grass grows below it
        changes.paint[size_t(cell)] = true;
        for (const int neighbor : m_Grid.GetCellNeighbors(cell))
            if (neighbor >= 0) changes.paint[size_t(neighbor)] = true;
    };
    for (int point = 0; point < int(layer.objects.size()); ++point)
        if (changes.objects[size_t(point)]) update(point);
    // Those around them may have room now, or no longer. Which trees are suppressed is known only by now.
    for (const int point : FindObjectsNear(layer, changes.objects)) {
        const auto known = hasOpenGround.find(point);
        if (known == hasOpenGround.end() || known->second != GetObjectPointState(layer, point).hasOpenGround)
            update(point);
    }
    // Waits until the second pass over the objects is done, so that a cell is painted once, with
    // the final objects.
    for (int cell = 0; cell < int(layer.cells.size()); ++cell)
        if (changes.paint[size_t(cell)]) UpdatePaint(cell);
    WriteTextures();
}

void CMapTrelTileGrid::UpdateVisibility() {
    CMapTileGrid::UpdateVisibility();
    // The points come from m_Objects itself, so the lookup in PlaceObject finds each of them and
    // adds nothing to the map during the loop.
    if (const TileGridLayer_t* layer = GetActiveLayer())
        for (const auto& [point, tiles] : m_Objects) PlaceObject(*layer, point);
}

void CMapTrelTileGrid::SetShownObjects(bool props, bool trees, bool plants) {
    // In the order of kObjectSets, because PlaceObject looks the flag up by the object's kind.
    m_ShownObjects = {props, trees, plants};
    UpdateVisibility();
}

// --- Cells ----------------------------------------------------------------------------------------------

static int GetFirstID(const TileInstanceList_t& tiles) {
    // Callers read 0 as "nothing chosen yet".
    return tiles.instances.empty() ? 0 : tiles.instances[0].nodeID;
}

// Shows the tile that the layer names and keeps it if it still fits the cell's surroundings;
// otherwise it picks among the matching tiles. What is shown and what the layer stores can differ:
// a replacement goes into the layer only during an edit or if the cell had no choice before.
void CMapTrelTileGrid::UpdateCellTile(TileGridLayer_t& layer, int cell, bool keepVariation) {
    RemovePaint(cell);
    // A copy, so a new orientation can be shown without being stored. The yaw at the end is taken
    // from it for that reason.
    TileGridCell_t record = layer.cells[size_t(cell)]; // as it is shown
    const TileGridCellKey_t key = GetCellKey(layer, cell, m_RampRule);
    if (const CMapTileSet* ground = FindTileSet(record.tileSet, "Ground")) {
        const int chosen = GetFirstID(layer.cellTiles[cell]);
        TileInstanceList_t wanted = layer.cellTiles[cell];
        TilePlace_t place = GetPlaceOfCell(layer, cell);
        CUniformRandomStreamImpl random = MakeTileStream(*this, cell);
        // The tile has to be set before it can be tested, since the layer knows only its node id
        // and GetCellTile gives the tile itself.
        const CMapTile* tile = SetCellTiles(cell, record.tileSet, wanted, place, &random) ? GetCellTile(cell) : nullptr;
        if (!tile || !FitsCell(*tile, *ground, key, keepVariation)) {
            const std::vector<TileMatch_t> matches = FindTilesForCell(*ground, key, keepVariation);
            // If the shown tile isn't among the matches, an empty match is passed on, so there is
            // nothing to keep.
            const auto current = std::ranges::find(matches, static_cast<const CMapNode*>(tile), &TileMatch_t::tile);
            const TileMatch_t match = CMapTileSet::ChooseTileMatch(
                matches, current == matches.end() ? TileMatch_t() : *current, TilePick::KeepOrRandom, &random);
            if (match.tile) {
                // A match for any rotation leaves the orientation of the cell as it was.
                if (match.rotation != TileMatch_t::ANY_ROTATION)
                    place.rotation = record.orientation = uint8_t(match.rotation);
                // If only the rotation changes, the list stays as it is, with whatever else it
                // says about the instances.
                if (match.tile != tile) wanted.instances = {{.nodeID = match.tile->m_nNodeID}};
                SetCellTiles(cell, record.tileSet, wanted, place, &random);
                tile = GetCellTile(cell);
            }
        }
        if (tile) {
            record.variationId = uint8_t(tile->GetVariationId());
            // If the layer names tile 17 but 21 had to be shown without an edit, the layer keeps
            // 17, which can return once it fits again. If it named none, 21 is stored.
            if (m_bIsEdited || !chosen) {
                layer.cells[size_t(cell)] = record;
                layer.cellTiles[cell] = GetCell(cell).instances.GetList();
            } else if (tile->m_nNodeID == chosen) {
                layer.cells[size_t(cell)].variationId = record.variationId; // the tile set may have numbered it anew
            }
        } else {
            RemoveCellTile(cell); // of another layer
        }
    } else {
        RemoveCellTile(cell); // which the layer still knows
    }
    // Also done for a cell that ended up without a tile, so its height and visibility still follow
    // the layer.
    SetCellPlace(cell, float(key.groundHeight) * kHeightStep, GetCellYaw(record), !record.isHidden);
}

// --- Objects --------------------------------------------------------------------------------------------

bool CMapTrelTileGrid::HasTile(bool isObject, int index) const {
    // For a cell a valid index is enough, whether or not it shows a tile.
    return isObject ? GetObjectTiles(index) != nullptr : GetGrid().IsValidCell(index);
}

void CMapTrelTileGrid::SetTileSelected(bool isObject, int index, bool selected) {
    // Also guards the `at` below, which throws for a point without an entry.
    if (!HasTile(isObject, index)) return;
    (isObject ? m_Objects.at(index) : const_cast<Cell_t&>(GetCell(index)).instances).SetSelectionState(selected);
}

const CTileInstanceSet* CMapTrelTileGrid::GetObjectTiles(int point) const {
    const auto found = m_Objects.find(point);
    return found == m_Objects.end() ? nullptr : &found->second;
}

// There are three outcomes. Without a kind, both the shown object and the layer's tiles for it are
// dropped. Without a tile set, only the shown object goes. Otherwise the object is suppressed or
// gets a tile by the same keep-or-pick rule as a cell, and is then placed.
void CMapTrelTileGrid::UpdateObject(TileGridLayer_t& layer, int point, bool keepVariation) {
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
    if (!set) return void(m_Objects.erase(point)); // what the layer says about it stays
    CTileInstanceSet& tiles = m_Objects[point];
    // Point 0 becomes -2 and point 5 becomes -7, so no object shares a number with a cell or with
    // -1. The random stream below uses the same number.
    tiles.Init(GetTileWorld(), *this, -2 - point); // beside the cells

    const ObjectPointState_t state = GetObjectPointState(layer, point);
    TilePlace_t place;
    place.properties.push_back({.name = "openGround",
                                .values = {CUtlString(state.hasOpenGround ? "yes" : "no")},
                                .componentTypeFlags = TILE_WHOLE,
                                .targetTypeFlags = TILE_FACE_OF_MESH});
    const int chosen = GetFirstID(layer.objectTiles[point]);
    TileInstanceList_t wanted = layer.objectTiles[point];
    // Uneven ground suppresses objects of each kind, a marked edge only trees. The layer's own
    // list keeps its instances, as only the flag is copied to it at the end.
    if (state.isUneven || (kind == TileObjectKind::Tree && state.isOnMarkedEdge)) {
        wanted.isSuppressed = true; // it comes back with its ground
        tiles.SetList(wanted, map);
    } else {
        const std::vector<CMapNode*> choices =
            FindObjectsForPoint(*set, object, layer.tileSetMaps[object.tileSet], state.isInWater, keepVariation);
        std::vector<float> weights;
        int current = -1;
        for (const CMapNode* choice : choices) {
            // The size before the push is the index of this choice: with ids 10, 30, 50 and 30
            // chosen, it is 1. If the chosen one isn't offered, `current` stays -1.
            if (choice->m_nNodeID == chosen) current = int(weights.size());
            weights.push_back(dynamic_cast<const ITileOfSet*>(choice)->GetProbability());
        }
        CUniformRandomStreamImpl random = MakeTileStream(*this, -2 - point);
        const int index = PickTileIndex(int(choices.size()), current, TilePick::KeepOrRandom, weights, 1, &random);
        // With no choices, or if the current one is kept, the list from the layer is shown
        // unchanged.
        if (index >= 0 && index != current) wanted.instances = {{.nodeID = choices[size_t(index)]->m_nNodeID}};
        // Lifts what an earlier pass may have set, now that the ground allows the object.
        tiles.SetSuppressed(false, map);
        if (!tiles.ShowList(wanted, map, place, &random)) tiles.Clear();
        const CMapTile* tile = tiles.GetTile();
        const bool isNewChoice = m_bIsEdited || !chosen;
        if (isNewChoice) layer.objectTiles[point] = tiles.GetList();
        // The variation is stored only together with the tile it belongs to. A stand-by tile shown
        // in place of the chosen one leaves the recorded number alone.
        if (isNewChoice || (tile && tile->m_nNodeID == chosen))
            object.variationId = tile ? uint8_t(tile->GetVariationId()) : kNoVariation;
    }
    // Stored even if the choice wasn't, because it follows from the ground and not from what was
    // picked.
    layer.objectTiles[point].isSuppressed = tiles.GetList().isSuppressed;
    PlaceObject(layer, point);
}

// Builds two transforms, one with the object's pitch and one without, and hands both to the
// instance set.
void CMapTrelTileGrid::PlaceObject(const TileGridLayer_t& layer, int point) {
    CTileInstanceSet& tiles = m_Objects[point];
    const TileGridObject_t& object = layer.objects[size_t(point)];
    // A step is 2.5 degrees, so 144 steps make a full turn; a step of pitch is 0.625 degrees, so 8
    // steps lean by 5.
    float yaw = float(object.rotation) * 2.5f;
    const CMapTile* tile = tiles.GetTile();
    // Cuts down to a multiple and doesn't round: rotation 53 is 132.5 degrees, and with a snapping
    // of 45 it becomes 90, not 135.
    if (const int snapping = tile ? tile->GetRotationSnapping() : 0; snapping > 0)
        yaw = std::trunc(yaw / float(snapping)) * float(snapping);
    const Vector position = GetObjectPointPosition(layer, point);
    const matrix3x4_t grid = GetTransformMatrix();
    matrix3x4_t leaning, upright;
    AngleMatrixWithPosition({float(object.pitch) * 0.625f, yaw, 0}, position, leaning);
    AngleMatrixWithPosition({0, yaw, 0}, position, upright);
    // Up to here both are in the space of the grid; this carries them along with the grid's own
    // transform.
    ConcatTransforms(grid, leaning, leaning);
    ConcatTransforms(grid, upright, upright);

    // Read before the move, since the area that the object leaves has to be marked dirty as well
    // as the one it enters.
    const AABB_t oldBounds = tiles.GetBounds();
    tiles.Place(leaning, upright);
    const int kind = int(GetObjectKind(object));
    const bool isHidden = layer.cells[size_t(GetCellOfObjectPoint(layer, point))].isHidden;
    // The test of `kind` comes before the lookup, so a negative kind doesn't index the array.
    tiles.SetVisible(IsVisible() && !isHidden && kind >= 0 && m_ShownObjects[size_t(kind)]);
    if (CMapDoc* document = GetMapDoc())
        for (const AABB_t& box : {oldBounds, tiles.GetBounds()})
            if (box.IsValid()) document->AddDirtyBox(box);
    InvalidateBounds();
}

// --- Maps with tile sets --------------------------------------------------------------------------------

void CMapTrelTileGrid::OnChildChanged(CMapNode* child, MapNodeChange_t change) {
    CMapTileGrid::OnChildChanged(child, change);
    const auto* object = change == MAPNODE_CHANGED ? ElementCast<CMapTileObject>(child) : nullptr;
    if (!object || object->m_nTileSetMapIndex < 0 || object->m_nTileSetMapIndex >= TILE_SET_MAPS) return;
    // Set before the check for the worlds, so that a map whose world comes later is still read by
    // the next FollowTileSetMaps.
    m_TileMaps[size_t(object->m_nTileSetMapIndex)].isOutdated = true;
    if (!GetTileWorld() || !object->GetTargetWorld()) return; // which may be about to come
    ShowActiveLayer();                                        // which learns the names of the map's types
    FollowBaseMap();                                          // whose objects have them
}

void CMapTrelTileGrid::SetTileSetMap(int index, const char* path) {
    // Letter case doesn't matter, and choosing the same map again makes no undo step.
    if (K_stricmp_fast(GetTileSetMap(index), path) == 0) return;
    const CUndoScope undo("Choose Tile Set Map");
    MarkModified(); // the cells take tiles and numbers of the other map
    // While this is set, UpdateCellTile and UpdateObject write their picks into the layer even
    // where it already had a choice.
    m_bIsEdited = true;
    CMapTileGrid::SetTileSetMap(index, path);
    // OnChildChanged returns early for an object without a target world, so the layer is refreshed
    // from here in that case.
    if (const CMapTileObject* object = GetTileObject(index); object && !object->GetTargetWorld()) ShowActiveLayer();
    m_bIsEdited = false;
}

void CMapTrelTileGrid::RefreshAfterLoadOrUndo() {
    CMapTileGrid::RefreshAfterLoadOrUndo();
    if (!GetTileWorld()) return;
    FollowBaseMap(); // if there is one
    ShowActiveLayer();
}

// In every layer, since they are saved with the numbers that the map has now.
CMapTrelTileGrid::TileMapNews_t CMapTrelTileGrid::FollowTileSetMaps() {
    TileMapNews_t news{};
    int sets = 0, perEdge = 0; // edges count only if all tile sets want it so
    for (int i = 0; i < TILE_SET_MAPS; ++i) {
        const CMapTileObject* object = GetTileWorld() ? GetTileObject(i) : nullptr;
        if (!object) continue;
        TileMap_t& map = m_TileMaps[size_t(i)];
        if (!object->GetTargetWorld()) { // nobody has chosen one, or it is missing: the layers keep what was chosen
            // A path means that a map was read before, so its loss is news. Clearing the entry
            // afterwards keeps the next call from reporting it again.
            if (!map.path.IsEmpty()) news[size_t(i)] = TileMapNews::OtherMap;
            map = {};
            continue;
        }
        if (map.isOutdated) {
            // Must come before ReadTileMap, which replaces the path that is compared here.
            const bool isSame = K_stricmp_fast(map.path, object->GetTargetMapPath()) == 0;
            news[size_t(i)] = isSame ? TileMapNews::Edited : TileMapNews::OtherMap;
            map = ReadTileMap(*object);
            // Done before the loop over the layers below, so that the new layer gets the map's
            // names too.
            if (m_Layers.empty()) AddDefaultLayer(i);
        }
        if (map.hasGround) ++sets, perEdge += map.hasRampsPerEdge;
        // Only layers whose names differ are opened for writing.
        for (int layer = 0; layer < GetLayerCount(); ++layer)
            if (!HasTileSetNames(GetLayer(layer), i, map.names)) FollowTileSetNames(WriteLayer(layer), i, map.names);
    }
    // With three ground sets of which two want edges, 2 is not 3 and the rule is PerTile; so it is
    // with no ground set at all.
    m_RampRule = sets > 0 && perEdge == sets ? RampRule::PerEdge : RampRule::PerTile;
    return news;
}

CMapTrelTileGrid::TileMap_t CMapTrelTileGrid::ReadTileMap(const CMapTileObject& object) {
    TileMap_t map{.path = object.GetTargetMapPath(), .isOutdated = false};
    // A set or property that isn't there gives an empty list, so the callers needn't check.
    const auto readValues = [](const CMapTileSet* set, const char* name) {
        std::vector<CUtlString> values;
        if (const CTileSetProperty* property = set ? set->FindProperty(name) : nullptr)
            for (const CUtlSymbolLarge value : property->m_Values) values.push_back(value.String());
        return values;
    };
    if (const CMapTileSet* ground = object.FindTileSet("Ground")) {
        map.hasGround = true;
        map.hasRampsPerEdge = ground->GetRampRuleSet() == 1;
        for (int i = 0; i < ground->m_MaterialSets.Count(); ++i) {
            const CTileSetMaterialSet* set = ground->m_MaterialSets.GetElement(i);
            // An empty name holds the place of a null entry, so the names after it keep their
            // index.
            map.names.materialSets.push_back(set ? set->GetName() : "");
        }
        map.names.pathTypes = readValues(ground, "customPathType");
    }
    map.names.propTypes = readValues(object.FindTileSet("Props"), "type");
    map.names.treeTypes = readValues(object.FindTileSet("Trees"), "type");
    map.names.plantTypes = readValues(object.FindTileSet("Plants"), "type");
    return map;
}

// A new grid has tiles as soon as it has a map with some.
void CMapTrelTileGrid::AddDefaultLayer(int tileSetMap) {
    m_nActiveLayer = AppendLayer("defaultLayer");
    TileGridLayer_t& layer = WriteLayer(m_nActiveLayer);
    const CMapTileSet* ground = FindTileSet(tileSetMap, "Ground");
    // Asks for tiles that fit a default key. The first match goes into each cell, so
    // UpdateCellTile later finds a choice to test; without a match the lists stay empty and it
    // picks one itself.
    const auto matches = ground ? FindTilesForCell(*ground, {}, false) : std::vector<TileMatch_t>();
    TileInstanceList_t first;
    if (!matches.empty()) first.instances = {{.nodeID = matches[0].tile->m_nNodeID}};
    for (int cell = 0; cell < int(layer.cells.size()); ++cell) {
        layer.cells[size_t(cell)].tileSet = uint8_t(tileSetMap);
        layer.cellTiles[cell] = first;
    }
}
