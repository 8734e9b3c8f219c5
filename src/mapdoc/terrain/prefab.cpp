/*
 * Lets a terrain in another map act as a group of this graph. m_Map brings in the map and reports
 * through OnMapChanging, which finds the terrain and ties it to this prefab, and OnMapChanged,
 * which renews the inputs and queues an update. The document's events are passed on to m_Map.
 */
#include "mapdoc/terrain/prefab.h"

#include "mapdoc/mapdoc.h"
#include "mapdoc/terrain/terrain.h"

CLASS(CMapTerrainPrefab, CMapTerrainGroupBase, .label = "Prefab Group")

CMapNode* CMapTerrainPrefab::GetContentNode() const { return g_pDataModel->GetElement<CMapTerrain>(m_hTerrain); }

CUtlString CMapTerrainPrefab::GetScopeName() const {
    const CUtlString name = K_UnqualifiedFileName(m_TargetMapPath);
    return name.IsEmpty() ? CUtlString::CreateFormatted("Terrain Prefab: %i", int(m_nNodeID))
                          : CUtlString::CreateFormatted("Terrain Prefab: %s", name.c_str());
}

void CMapTerrainPrefab::SetOpen(bool open) {
    if (m_bOpen == open || (open && !CanOpen())) return;
    // The prefab counts as closed while the map is exchanged, and as open only once the new one
    // was taken.
    m_bOpen = false;
    open ? m_Map.TakeNewestForEdit()
         : m_Map.TakeNewest(); // who opens it goes on with the edits of others, and they with these
    m_bOpen = open;
}

// --- The map --------------------------------------------------------------------------------------------

void CMapTerrainPrefab::OnMapChanging(CMapRootElement* root) {
    // Cleared first, so that a missing map, or one without a terrain, leaves no content node
    // behind.
    m_hTerrain = {};
    if (!root) return;
    const CUtlVector<CMapNode*> nodes = root->m_World->GetChildNodes();
    // Looks only at direct children of the world and takes the first terrain.
    const auto found = std::ranges::find_if(nodes, [](CMapNode* node) { return ElementCast<CMapTerrain>(node); });
    if (found == nodes.end()) return;
    auto* terrain = static_cast<CMapTerrain*>(*found);
    m_hTerrain = terrain->GetHandle();
    terrain->SetPrefab(this);
}

void CMapTerrainPrefab::OnMapChanged(CMapRootElement* root) {
    if (root) {
        SyncInputs();
        QueueUpdate();
    }
    // Goes past this class's own OnNodeChanged, which could reload the map that has just arrived.
    CMapNode::OnNodeChanged(MAPNODE_DATA_CHANGED); // also for rays through the map
}

// --- When it is loaded ----------------------------------------------------------------------------------

void CMapTerrainPrefab::OnDestruction() {
    // The map goes before the base, the reverse of the order when the prefab is added.
    m_Map.OnDestruction();
    CMapTerrainGroupBase::OnDestruction();
}

void CMapTerrainPrefab::OnAddedToMapDoc(CMapDoc* document) {
    CMapTerrainGroupBase::OnAddedToMapDoc(document);
    m_Map.OnAddedToMapDoc();
}

void CMapTerrainPrefab::RefreshAfterLoadOrUndo() {
    CMapTerrainGroupBase::RefreshAfterLoadOrUndo();
    m_Map.RefreshAfterLoadOrUndo();
}

void CMapTerrainPrefab::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapTerrainGroupBase::OnRemovedFromMapDoc(document);
    m_Map.OnRemovedFromMapDoc();
}

void CMapTerrainPrefab::OnNodeChanged(MapNodeChange_t change) {
    if (!IsLoading() && GetMapDoc() && !m_Map.IsWanted()) m_Map.Reload();
    CMapTerrainGroupBase::OnNodeChanged(change);
}

void CMapTerrainPrefab::SetVisible(bool visible) {
    CMapTerrainGroupBase::SetVisible(visible);
    CMapDoc* document = GetContentNode() ? GetMapDoc() : nullptr;
    // The content node belongs to the map that was brought in, so its visibility is refreshed
    // separately.
    if (document) document->QueueVisibilityRefresh(GetContentNode());
}
