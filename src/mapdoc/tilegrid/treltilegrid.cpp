/*
 * Keeps a tile grid's layers, size and navigation flags, and carries them through edits, undo, map
 * files and the base map that the grid may follow. Layers are held by shared pointers: copies take
 * shares, and WriteLayer makes a layer this grid's own before it is written. An edit calls
 * MarkModified first, then changes layers through WriteLayer and ends with ShowActiveLayer, which
 * brings the display up to date. Current navigation flags are in m_NavData; the first layer gets
 * them for resizing, and its element for saving.
 */
#include "mapdoc/tilegrid/treltilegrid.h"

#include "basemap.h"
#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/resources.h"
#include "mapdoc/tiles/tile.h"
#include "morv0/logging.h"

CLASS(CMapTrelTileGrid, CMapTileGrid, .label = "Tile Grid")

static constexpr float kNavCellSize = kCellSize / kNavPerCell;

CMapTrelTileGrid::CMapTrelTileGrid() { m_NavData.Init(this, kNavCellSize); }
CMapTrelTileGrid::~CMapTrelTileGrid() = default;

// The index isn't checked and must be from 0 to 3, so TILE_SET_MAPS can't exceed the number of
// paths here.
CMapTrelTileGrid::Path CMapTrelTileGrid::GetSkyboxPath(int index) {
    static constexpr Path kPaths[] = {&CMapTrelTileGrid::m_SkyboxMapPath0,
                                      &CMapTrelTileGrid::m_SkyboxMapPath1,
                                      &CMapTrelTileGrid::m_SkyboxMapPath2,
                                      &CMapTrelTileGrid::m_SkyboxMapPath3};
    return kPaths[index];
}

void CMapTrelTileGrid::ProcessResources(IMapResourceReplacementTable& table) {
    CMapTileGrid::ProcessResources(table);
    const auto process = [&](Path path) {
        CUtlString text = (this->*path).Get().String();
        if (!text.IsEmpty() && ProcessResourceText(table, MAPRESOURCE_NEEDED_FIRST, text))
            (this->*path).Set(text.c_str());
    };
    process(&CMapTrelTileGrid::m_BaseMapPath);
    for (int i = 0; i < TILE_SET_MAPS; ++i) process(GetSkyboxPath(i));
}

float CMapTrelTileGrid::GetVertexHeight(int vertex) const {
    const TileGridLayer_t* layer = GetActiveLayer();
    if (!layer || vertex < 0 || size_t(vertex) >= layer->vertices.size()) return 0;
    return float(layer->vertices[size_t(vertex)].GetGroundHeight()) * kHeightStep;
}

// --- Layers ---------------------------------------------------------------------------------------------

const TileGridLayer_t* CMapTrelTileGrid::GetActiveLayer() const {
    return m_nActiveLayer >= 0 && m_nActiveLayer < GetLayerCount() ? m_Layers[size_t(m_nActiveLayer)].get() : nullptr;
}

// Copies the layer first if anybody else holds it, so that undo states and copied grids keep
// theirs as it was. The index must be valid. Don't keep the reference: once the layer is shared
// again, a write through it would reach the other holder too.
TileGridLayer_t& CMapTrelTileGrid::WriteLayer(int index) {
    std::shared_ptr<TileGridLayer_t>& layer = m_Layers[size_t(index)];
    if (layer.use_count() > 1) layer = std::make_shared<TileGridLayer_t>(*layer);
    return *layer;
}

void CMapTrelTileGrid::TellLayerList() const {
    if (const CMapDoc* document = GetMapDoc()) document->FireEvent(kTileGridLayerListChanged, this);
}

static TileGridBlendSample_t GetNewSample() {
    const Color& color = GetEditorGameConfig().m_TileGridBlendDefaultColor;
    return {.opacity = {color.r, color.g, color.b}};
}

// RemoveLayer and ResizeGrid ask this last, so that the warning appears only for a request that
// would have changed something.
bool CMapTrelTileGrid::MayChangeLayout() const {
    if (!FindBaseGrid()) return true;
    Warning("The layers and the size of tile grid \"%s\" are those of its base map %s. Change them there.\n",
            GetName(),
            GetBaseMap().c_str());
    return false;
}

int CMapTrelTileGrid::AddLayer(const char* name, const TileGridLayer_t* source) {
    return MayChangeLayout() ? AppendLayer(name, source) : -1;
}

int CMapTrelTileGrid::AppendLayer(const char* name, const TileGridLayer_t* source) {
    MarkModified();
    auto layer = source ? std::make_shared<TileGridLayer_t>(*source) : std::make_shared<TileGridLayer_t>();
    if (!source) layer->Clear(GetGridWidth(), GetGridHeight(), GetNewSample());
    layer->name = name ? CUtlString(name) : CUtlString::CreateFormatted("layer%i", GetLayerCount());
    m_Layers.push_back(std::move(layer));
    TellLayerList();
    return GetLayerCount() - 1;
}

void CMapTrelTileGrid::RemoveLayer(int index) {
    if (index < 0 || index >= GetLayerCount() || !MayChangeLayout()) return;
    MarkModified();
    const bool wasActive = index == m_nActiveLayer;
    m_Layers.erase(m_Layers.begin() + index);
    // Keeps the same layer active where possible. With three layers and 2 active, removing 0 makes
    // it 1; removing 2 leaves two layers, so the index falls to 1 as well. Removing the only layer
    // gives -1, which means none.
    if (index < m_nActiveLayer || m_nActiveLayer >= GetLayerCount()) --m_nActiveLayer;
    if (wasActive) m_nShownLayer = -2; // the next one may have its number
    TellLayerList();
    ShowActiveLayer();
}

void CMapTrelTileGrid::SetActiveLayer(int index) {
    if (index == m_nActiveLayer || index < 0 || index >= GetLayerCount()) return;
    m_nActiveLayer = index;
    ShowActiveLayer();
}

void CMapTrelTileGrid::ChangeLayer(const char* undoName, const std::function<void(TileGridLayer_t&)>& change) {
    if (!GetActiveLayer()) return;
    const CUndoScope undo(undoName);
    // This comes before WriteLayer: a state taken here holds a share of the layer, which makes
    // WriteLayer copy it instead of changing the one to return to.
    MarkModified();
    change(WriteLayer(m_nActiveLayer));
    // Set for both calls below, since FollowBaseMap shows the layer itself when there is a base
    // grid, and the edit has to count there, too.
    m_bIsEdited = true;
    FollowBaseMap(); // at once, since what belongs to it wouldn't last
    ShowActiveLayer();
    m_bIsEdited = false;
}

void CMapTrelTileGrid::ResizeGrid(int width, int height) {
    if ((width == GetGridWidth() && height == GetGridHeight()) || !MayChangeLayout()) return;
    const CUndoScope undo("Resize Tile Grid");
    MarkModified();
    TileGridLayer_t none; // a grid without layers has navigation flags, too
    if (m_Layers.empty()) none.Clear(GetGridWidth(), GetGridHeight());
    TileGridLayer_t& first = m_Layers.empty() ? none : WriteLayer(0);
    // The first layer's flags may be older than m_NavData, since SetGridNavCells doesn't write to
    // layers. They are brought up to date before Resize works on them. If the number of cells
    // differs, the layer's own flags are used.
    if (m_NavData.GetCells().size() == first.navFlags.size())
        std::ranges::copy(m_NavData.GetCells(), first.navFlags.begin());
    first.Resize(width, height);
    for (int i = 1; i < GetLayerCount(); ++i) WriteLayer(i).Resize(width, height);
    m_Grid.SetSize(width, height);
    m_NavData.SetDimensions(width * kNavPerCell, height * kNavPerCell);
    m_NavData.SetCells(first.navFlags);
    CenterOn({0, 0, kHeightStep});
    m_bIsEdited = true;
    ShowActiveLayer();
    m_bIsEdited = false;
    const CMapDoc* document = GetMapDoc();
    if (!document) return;
    for (CMapGameDataNode* light : document->GetWorld()->FindEntitiesByClass("env_global_light")) {
        const CDisableUndo disableUndo; // its helper covers the grid, and looks at it again
        // The key is set and removed at once, so that the light gets a change to react to but
        // keeps nothing of it.
        light->SetKeyValue("UpdateGlobalLightHelper", "1");
        light->RemoveKey("UpdateGlobalLightHelper");
    }
    document->FireEvent(kTileGridResized, this);
}

void CMapTrelTileGrid::SetGridNavCells(std::span<const uint8_t> cells) {
    const CUndoScope undo("Edit Grid Navigation");
    MarkModified();
    m_NavData.SetCells(cells);
    // The flags went to m_NavData alone. With a base map that has layers, this sets them again
    // from the first layer, so the edit gives way to those.
    FollowBaseMap();
}

// --- Copies and undo ------------------------------------------------------------------------------------

void CMapTrelTileGrid::CopyFrom(const CMapNode& source, uint32_t flags) {
    const auto* grid = dynamic_cast<const CMapTrelTileGrid*>(&source);
    if (!grid || grid == this) return CMapTileGrid::CopyFrom(source, flags);
    if (!(flags & MAPCOPY_STATE)) MarkModified();
    m_Layers = grid->m_Layers;
    m_nActiveLayer = grid->m_nActiveLayer;
    CMapTileGrid::CopyFrom(source, flags);
    m_Grid.SetSize(grid->GetGridWidth(), grid->GetGridHeight());
    // Without a handle, the node only keeps the navigation data. One with a handle restores it and
    // has to show the layer again.
    if (!GetHandle()) return m_NavData.CopyFrom(grid->m_NavData); // this is a state
    m_NavData.Restore(grid->m_NavData);
    TellLayerList();
    ShowActiveLayer();
}

// What stands in for missing tiles would be others on the copy.
void CMapTrelTileGrid::PostCloneFixup(CMapNode& clone, const CloneMap& clones) const {
    CMapTileGrid::PostCloneFixup(clone, clones);
    auto* grid = ElementCast<CMapTrelTileGrid>(&clone);
    const TileGridLayer_t* chosen = grid && GetTileWorld() ? GetActiveLayer() : nullptr;
    if (!chosen) return;
    const auto isOther = [](const auto& choices, int place, const CTileInstanceSet& shown) {
        const auto choice = choices.find(place);
        return shown.GetTile() && (choice == choices.end() || !shown.GetList().HasSameChoices(choice->second));
    };
    for (int cell = 0; cell < int(chosen->cells.size()); ++cell) {
        const Cell_t& shown = GetCell(cell);
        if (!isOther(chosen->cellTiles, cell, shown.instances)) continue;
        // A clone made by CopyFrom shares its layers with this grid, so the first write copies the
        // layer there and what chosen points to stays unchanged during the loop. If nothing
        // differs, the layer remains shared.
        TileGridLayer_t& layer = grid->WriteLayer(m_nActiveLayer);
        layer.cellTiles[cell] = shown.instances.GetList();
        // Degrees become a count of quarter turns: 270 / 90 = 3.
        layer.cells[size_t(cell)].orientation = uint8_t(shown.yaw / 90);
        layer.cells[size_t(cell)].variationId = uint8_t(shown.instances.GetTile()->GetVariationId());
    }
    for (const auto& [point, shown] : m_Objects) {
        if (!isOther(chosen->objectTiles, point, shown)) continue;
        TileGridLayer_t& layer = grid->WriteLayer(m_nActiveLayer);
        layer.objectTiles[point] = shown.GetList();
        layer.objects[size_t(point)].variationId = uint8_t(shown.GetTile()->GetVariationId());
    }
    grid->ShowActiveLayer();
}

void CMapTrelTileGrid::SetCellCount(int count) {
    const CDisableUndo disableUndo;
    // Paint is removed before the base class changes the number of cells, while those it belongs
    // to are still there.
    for (size_t cell = 0; cell < m_IsPainted.size(); ++cell) RemovePaint(int(cell));
    m_IsPainted.assign(GetHandle() ? size_t(count) : 0, false);
    while (!m_Grass.empty()) RemoveGrass(m_Grass.begin()->first);
    m_Objects.clear();
    m_pShown = nullptr;
    CMapTileGrid::SetCellCount(count);
}

// --- In the document ------------------------------------------------------------------------------------

void CMapTrelTileGrid::OnAddedToMapDoc(CMapDoc* document) {
    CMapTileGrid::OnAddedToMapDoc(document);
    if (m_nActiveLayer < 0 && !m_Layers.empty()) m_nActiveLayer = 0;
    ShowActiveLayer();
    // OnAttributeChanged ignores a path that is set while the grid has no document, so it is
    // called by hand here to open the base map.
    if (!GetBaseMap().IsEmpty()) OnAttributeChanged(m_BaseMapPath.GetAttribute());
}

void CMapTrelTileGrid::OnRemovedFromMapDoc(CMapDoc* document) {
    m_pBaseMap.reset();
    CMapTileGrid::OnRemovedFromMapDoc(document);
}

void CMapTrelTileGrid::CloseTiles() {
    for (size_t cell = 0; cell < m_IsPainted.size(); ++cell) RemovePaint(int(cell));
    m_Objects.clear();
    m_Grass.clear(); // with the grid's world
    m_pShown = nullptr;
    CMapTileGrid::CloseTiles();
}

void CMapTrelTileGrid::OnAttributeChanged(CDmAttribute* attribute) {
    CMapTileGrid::OnAttributeChanged(attribute);
    const CMapDoc* document = attribute == m_BaseMapPath.GetAttribute() ? GetMapDoc() : nullptr;
    if (!document || document->HasFlag(MAPDOC_NO_PREFABS)) return;
    m_pBaseMap.reset();
    // These were set aside for the previous base map; a new one with a layer of the same name
    // mustn't get them.
    m_LeftLayers.clear();
    if (GetBaseMap().IsEmpty()) return;
    m_pBaseMap = std::make_unique<CBaseMap>(*this, GetBaseMap().c_str());
    FollowBaseMap();
}

void CMapTrelTileGrid::SetBaseMap(const CUtlString& path) {
    if (path == GetBaseMap()) return;
    const CUndoScope undo("Choose Base Map");
    MarkModified(); // the layers become those of the base map
    // This notifies OnAttributeChanged, which may replace the layers with undo disabled. Without
    // the MarkModified before it, undo couldn't bring the old layers back.
    m_BaseMapPath.Set(path.c_str());
}

const CMapTrelTileGrid* CMapTrelTileGrid::FindBaseGrid() const {
    const CMapTrelTileGrid* base = m_pBaseMap && GetMapDoc() ? m_pBaseMap->FindGrid() : nullptr;
    return base == this ? nullptr : base;
}

// Which of the own layers follows each one of the base map: that of its name, which has been painted for it. One that
// got another name there has kept its number. -1: it is new.
static std::vector<int> FindFollowers(std::span<const CUtlString> own, std::span<const CUtlString> base) {
    std::vector<int> followers(base.size(), -1);
    // No own layer may follow two, so those of the same name are handed out in turn: own {a, a}
    // and base {a, a} give {0, 1}.
    const auto isFree = [&](size_t layer) { return !std::ranges::count(followers, int(layer)); };
    for (size_t i = 0; i < base.size(); ++i)
        for (size_t layer = 0; layer < own.size() && followers[i] < 0; ++layer)
            if (own[layer] == base[i] && isFree(layer)) followers[i] = int(layer);
    // Numbers count only after all names are matched, so they can't take a layer that a later name
    // needs. Own {a, b} and base {a, c} give {0, 1}: b is now called c. Own {a, b} and base {x, a}
    // give {-1, 0}: x is new, and b is left over.
    for (size_t i = 0; i < std::min(base.size(), own.size()); ++i)
        if (followers[i] < 0 && isFree(i)) followers[i] = int(i);
    return followers;
}

std::vector<CUtlString> CMapTrelTileGrid::GetLayerNames() const {
    std::vector<CUtlString> names;
    for (const auto& layer : m_Layers) names.push_back(layer->name);
    return names;
}

void CMapTrelTileGrid::FollowBaseMap() {
    const CMapTrelTileGrid* base = FindBaseGrid();
    if (!base) return;
    const CDisableUndo disableUndo; // it follows what somebody has changed elsewhere
    const std::vector<CUtlString> oldNames = GetLayerNames(), names = base->GetLayerNames();
    const std::vector<int> followers = FindFollowers(oldNames, names);
    // The old names are read before this, since it empties m_Layers. A layer that is reused gets
    // moved out of old and leaves null there, which tells it from those left over at the end.
    auto old = std::exchange(m_Layers, {});
    for (size_t i = 0; i < followers.size(); ++i) {
        const TileGridLayer_t& layer = base->GetLayer(int(i));
        // A layer without a follower may be one that the base map had lost earlier, and is then
        // taken back out of m_LeftLayers. A name that isn't there gives null, and the base's layer
        // is copied instead.
        auto own =
            followers[i] < 0 ? std::exchange(m_LeftLayers[layer.name], {}) : std::move(old[size_t(followers[i])]);
        const bool isNew = !own;
        m_Layers.push_back(isNew ? std::make_shared<TileGridLayer_t>(layer) : std::move(own));
        if (!isNew) FollowBaseLayer(WriteLayer(int(i)), layer);
    }
    for (auto& left : old)
        if (left) m_LeftLayers[left->name] = std::move(left);
    // The active layer stays the same one at its new place: with followers {1, 0} and 0 active, 0
    // is found at position 1, which becomes the index. -1 mustn't be searched for, since it marks
    // new layers in this list.
    const auto active = m_nActiveLayer < 0 ? followers.end() : std::ranges::find(followers, m_nActiveLayer);
    if (active != followers.end()) {
        m_nActiveLayer = int(active - followers.begin());
    } else {
        if (m_nActiveLayer >= 0) m_nShownLayer = -2; // another one may have its number
        m_nActiveLayer = m_Layers.empty() ? -1 : 0;
    }
    if (names != oldNames) TellLayerList();
    if (GetOrigin() != base->GetOrigin()) SetOrigin(base->GetOrigin());
    ShowActiveLayer();
    if (!m_Layers.empty()) m_NavData.SetCells(m_Layers[0]->navFlags);
}

// --- In map files ---------------------------------------------------------------------------------------
// Layers are elements that the node has only while its file is written and read.

static constexpr const char *kLayers = "layerData", *kOldLayer = "tileGridData"; // older files have a single one

static void RemoveLayerElements(CDmElement& node) {
    for (const char* name : {kLayers, kOldLayer}) {
        CDmAttribute* attribute = node.GetAttribute(name);
        if (!attribute) continue;
        // Goes through a copy of the handles, since destroying elements may change the array that
        // lists them.
        for (const DmElementHandle_t handle :
             std::vector(attribute->GetReferences().begin(), attribute->GetReferences().end()))
            if (auto* layer = g_pDataModel->GetElement<CDmeTrelTileGrid>(handle)) {
                // The parts are reached through the layer, so they go before it, and from the end,
                // so that a shrinking array skips none.
                for (int i = layer->m_TileSetMapInfo.Count() - 1; i >= 0; --i)
                    g_pDataModel->DestroyElement(layer->m_TileSetMapInfo[i]);
                g_pDataModel->DestroyElement(handle);
            }
        node.RemoveAttribute(name);
    }
}

// A grid without layers is saved with an element that has nothing but its size.
static bool HasOnlySize(const CDmeTrelTileGrid& element) {
    return !*element.GetName() && element.m_CellsTileSet.IsEmpty() && element.m_VerticesHeight.IsEmpty();
}

void CMapTrelTileGrid::PreSaveToFile() {
    CMapTileGrid::PreSaveToFile();
    CDmArrayRef<DmElementHandle_t> elements(this, kLayers, true);
    // PostLoadFromFile takes the size and the navigation flags from the first element, so a grid
    // without layers would lose both without this one.
    if (m_Layers.empty() && (GetGridWidth() > 0 || GetGridHeight() > 0)) {
        auto* size = g_pDataModel->CreateElement<CDmeTrelTileGrid>("", GetFileId());
        size->m_nGridWidth = GetGridWidth();
        size->m_nGridHeight = GetGridHeight();
        size->m_GridNavFlags.CopyArray(m_NavData.GetCells());
        elements.AddToTail(size->GetHandle());
    }
    for (const auto& layer : m_Layers) {
        auto* element = g_pDataModel->CreateElement<CDmeTrelTileGrid>(layer->name.c_str(), GetFileId());
        layer->SaveToElement(*element);
        // m_NavData may be newer than the layer's flags and replaces them in the element, but only
        // if the number of cells is the same.
        if (layer == m_Layers[0] && m_NavData.GetCells().size() == layer->navFlags.size()) // the one that is read
            element->m_GridNavFlags.CopyArray(m_NavData.GetCells());
        elements.AddToTail(element->GetHandle());
    }
}

void CMapTrelTileGrid::PostSaveToFile() {
    CMapTileGrid::PostSaveToFile();
    RemoveLayerElements(*this);
}

void CMapTrelTileGrid::PostLoadFromFile() {
    CMapTileGrid::PostLoadFromFile();
    m_Layers.clear();
    const CDmAttribute* attribute = GetAttribute(kLayers);
    if (!attribute) attribute = GetAttribute(kOldLayer);
    std::shared_ptr<const TileGridLayer_t> first; // which has the size of all
    if (attribute)
        for (const DmElementHandle_t handle : attribute->GetReferences()) {
            auto layer = std::make_shared<TileGridLayer_t>();
            const auto* element = g_pDataModel->GetElement<CDmeTrelTileGrid>(handle);
            if (element) layer->LoadFromElement(*element);
            if (!first) first = layer;
            // An element with only a size has served as first and isn't a layer. A handle without
            // an element still gives one, so that those after it keep their numbers.
            if (!element || !HasOnlySize(*element)) m_Layers.push_back(std::move(layer));
        }
    RemoveLayerElements(*this);
    m_nActiveLayer = m_Layers.empty() ? -1 : 0;
    if (!first) return;
    m_Grid.SetSize(first->width, first->height);
    m_NavData.SetDimensions(GetGridWidth() * kNavPerCell, GetGridHeight() * kNavPerCell);
    m_NavData.SetCells(first->navFlags);
}
