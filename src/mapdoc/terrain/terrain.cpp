/*
 * Keeps a terrain's elements in step with the terrain's box and with each other. A change of the
 * box goes to the elements through TellTransform, which marks the ones affected; OnFrameUpdate
 * then updates them, sources before readers, marks the grid blocks that changes of the ground
 * touch, and fires an event. A terrain shown by a prefab leaves this to the terrain around it,
 * whose walk through nested elements reaches them too. GetGridLines builds marked blocks only when
 * the lines are asked for.
 */
#include "mapdoc/terrain/terrain.h"

#include "mapdoc/mapdoc.h"
#include "mapdoc/terrain/ground.h"
#include "mapdoc/terrain/layer.h"
#include "mapdoc/terrain/prefab.h"
#include "mapdoc/terrain/worldheightlayer.h"

CLASS(CMapTerrain, CMapBox, .label = "Terrain")

// --- Its elements ---------------------------------------------------------------------------------------

static CMapTerrainGround* FindGround(const CMapTerrain& terrain) { // the first one that has a layer
    for (CMapTerrainElement* element : GetTerrainElements(&terrain, false))
        if (auto* ground = ElementCast<CMapTerrainGround>(element);
            ground && ground->m_DisplacementInput.FindLayer(*ground))
            return ground;
    return nullptr;
}

CMapTerrainLayer* CMapTerrain::FindGroundLayer() const {
    if (const CMapTerrainGround* ground = FindGround(*this)) return ground->m_DisplacementInput.FindLayer(*ground);
    for (CMapTerrainElement* element : GetTerrainElements(this, false))
        if (auto* layer = ElementCast<CMapTerrainLayerWorldHeight>(element)) return layer;
    return nullptr;
}

CMapTerrainPrefab* CMapTerrain::GetPrefab() const { return g_pDataModel->GetElement<CMapTerrainPrefab>(m_hPrefab); }

void CMapTerrain::SetPrefab(const CMapTerrainPrefab* prefab) {
    m_hPrefab = prefab ? prefab->GetHandle() : DmElementHandle_t();
    // GetTerrain climbs through the prefab, so the same elements may now belong to a terrain with
    // another transform.
    TellTransform();
}

bool CMapTerrain::IsShownByDocument(const CMapDoc& document) const {
    const CMapTerrainPrefab* prefab = GetPrefab();
    return !prefab || document.IsNodeVisible(prefab);
}

void CMapTerrain::TellTransform() {
    // UpdateTerrainTransform reports only real changes, so elements whose terrain stayed put
    // aren't told again.
    for (CMapTerrainElement* element : GetTerrainElements(this, true))
        if (element->UpdateTerrainTransform()) element->OnNodeChanged(MAPNODE_TRANSFORMED);
}

void CMapTerrain::OnNodeChanged(MapNodeChange_t change) {
    CMapBox::OnNodeChanged(change);
    if (!IsLoading()) TellTransform();
}

void CMapTerrain::DoTransform(const KMatrix& matrix, bool withChildren) {
    const TerrainTransform_t before{GetOrigin(), GetAngles(), GetScales()};
    CMapBox::DoTransform(matrix, withChildren);
    // Comes before KeepSamplesInPlace, so that a layer already holds the new transform when it is
    // handed the old one.
    TellTransform();
    // Samples lie relative to the box, so moving or turning it takes them along and only a new
    // size needs more work.
    if (before.size == GetScales()) return;
    // Not in groups: a prefab's are paintings of another map.
    for (CMapTerrainElement* element : GetTerrainElements(this, false))
        if (auto* layer = ElementCast<CMapTerrainLayer>(element)) layer->KeepSamplesInPlace(before);
}

// --- Updates --------------------------------------------------------------------------------------------

void CMapTerrain::OnAddedToMapDoc(CMapDoc* document) {
    CMapBox::OnAddedToMapDoc(document);
    document->AddPerFrameObject(this);
}

TerrainUpdateRecords_t UpdateTerrainElements(const CMapTerrain& terrain) {
    TerrainUpdateRecords_t records;
    std::unordered_map<const CMapTerrainElement*, TerrainUpdateRecord_t*> seen; // null: nothing changes there
    const auto update = [&](auto& self, CMapTerrainElement* element) -> TerrainUpdateRecord_t* {
        // The null entry is made before the sources are visited; a circle comes back to it and
        // ends there instead of recursing forever.
        const auto [place, isNew] = seen.try_emplace(element, nullptr);
        if (!isNew) return place->second;
        auto record = std::make_unique<TerrainUpdateRecord_t>();
        record->element = element;
        CUtlVector<CMapTerrainLayer*> layers;
        element->GetSourceLayers(layers);
        std::vector<DmElementHandle_t> sources;
        for (CMapTerrainLayer* layer : layers) {
            // An input without a layer keeps its slot as an empty handle, so connecting or
            // disconnecting it makes the lists differ.
            sources.push_back(layer ? layer->GetHandle() : DmElementHandle_t());
            if (const TerrainUpdateRecord_t* changed = layer ? self(self, layer) : nullptr)
                record->sources.push_back(changed);
        }
        record->changedItself = element->m_bNeedsUpdate;
        record->readsOtherLayers = sources != element->m_KnownSources;
        // An element that isn't marked is still updated when a source was: if only layer A is
        // marked, layer B reading A and a ground reading B follow it in that order.
        if (!record->changedItself && !record->readsOtherLayers && record->sources.empty()) return nullptr;
        element->m_KnownSources = std::move(sources);
        element->m_bNeedsUpdate = false; // unless it asks for another one
        element->Update(*record);
        records.push_back(std::move(record));
        // Looked up afresh, since the visits above may have added entries and invalidated place.
        // The record is owned by pointer and keeps its address as the list grows.
        return seen[element] = records.back().get();
    };
    for (CMapTerrainElement* element : GetTerrainElements(&terrain, true)) update(update, element);
    return records;
}

static bool IsAnySelected(const CMapNode& node) {
    return node.IsSelected() ||
           std::ranges::any_of(node.GetChildNodes(), [](const CMapNode* child) { return IsAnySelected(*child); });
}

void CMapTerrain::OnFrameUpdate() {
    CMapDoc* document = GetMapDoc();
    if (GetPrefab() || !document) return;
    const bool isSelected = IsAnySelected(*this);
    if (std::exchange(m_bShowsGrid, isSelected) != isSelected) InvalidateRenderables();
    const TerrainUpdateRecords_t records = UpdateTerrainElements(*this);
    if (records.empty()) return;

    const CMapTerrainElement *layer = FindGroundLayer(), *ground = FindGround(*this);
    // Uses the size the grid was laid out for, not the current scale, so that the block numbers
    // match m_Grid.
    const TerrainBlocks_t blocks = CoverTerrainWithBlocks(m_vGridSize, 1024);
    for (const auto& record : records)
        if (!m_Grid.empty() && (record->element == layer || record->element == ground))
            for (const int block : blocks.FindTouched(record->dirtyRegions, 1)) m_Grid[block].isDirty = true;
    InvalidateRenderables();
    // The event refers to this function's own records, so a listener can't keep it beyond the
    // call.
    const EventTerrainElementsUpdated_t event{this, records};
    document->FireEvent(kTerrainElementsUpdated, &event);
}

std::span<const TerrainGridBlock_t> CMapTerrain::GetGridLines() {
    const Vector2D size(GetScales().x, GetScales().y);
    const CMapTerrainLayer* heights = FindGroundLayer();
    if (m_vGridSize != size || m_pGridLayer != heights) m_Grid = LayOutTerrainGrid(size);
    m_vGridSize = size;
    m_pGridLayer = heights;
    for (TerrainGridBlock_t& block : m_Grid)
        if (block.isDirty) BuildGridLines(block, heights);
    return m_Grid;
}
