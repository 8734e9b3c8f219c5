#include "mapdoc/terrain/prefab.h"

#include "mapdoc/mapdoc.h"
#include "mapdoc/terrain/terrain.h"
#include "morv0/logging.h"

CLASS(CMapTerrainPrefab, CMapTerrainGroupBase, .label = "Prefab Group")

CMapNode* CMapTerrainPrefab::GetContentNode() const { return g_pDataModel->GetElement<CMapTerrain>(m_hTerrain); }

CUtlString CMapTerrainPrefab::GetScopeName() const {
    const CUtlString name = K_UnqualifiedFileName(m_TargetMapPath);
    return name.IsEmpty() ? CUtlString::CreateFormatted("Terrain Prefab: %i", int(m_nNodeID))
                          : CUtlString::CreateFormatted("Terrain Prefab: %s", name.c_str());
}

void CMapTerrainPrefab::SetOpen(bool open) {
    if (m_bOpen == open || (open && !CanOpen())) return;
    m_bOpen = false;
    g_pMapFileManager->UpdateReferences(*this); // who opens it goes on with the edits of others, and they with these
    m_bOpen = open;
}

// --- The map --------------------------------------------------------------------------------------------

void CMapTerrainPrefab::LoadTarget() {
    const CMapDoc* document = GetMapDoc();
    if (!document || document->HasFlag(MAPDOC_NO_PREFABS)) return;
    m_LoadedPath = m_TargetMapPath;
    if (m_TargetMapPath.IsEmpty()) return;
    if (g_pMapFileManager->IsShownIn(m_TargetMapPath.Get(), *this))
        Warning("%s can't be a terrain inside of itself.\n", m_TargetMapPath.Get());
    else
        g_pMapFileManager->OpenMapFile(*this, m_TargetMapPath.Get()); // which warns
}

void CMapTerrainPrefab::SetRootElement(CMapRootElement* root, MapDataReason) {
    const CDisableUndo disableUndo; // what is shown is no change of the map
    if (m_pTargetRoot) m_pTargetRoot->m_World->SetHolder(nullptr);
    m_pTargetRoot = root;
    m_hTerrain = {};
    if (!root) return CMapNode::OnNodeChanged(MAPNODE_DATA_CHANGED); // for rays through the map
    const CUtlVector<CMapNode*> nodes = root->m_World->GetChildNodes();
    const auto found = std::ranges::find_if(nodes, [](CMapNode* node) { return ElementCast<CMapTerrain>(node); });
    if (found != nodes.end()) {
        auto* terrain = static_cast<CMapTerrain*>(*found);
        m_hTerrain = terrain->GetHandle();
        terrain->SetPrefab(this);
    }
    root->m_World->SetHolder(this);
    SyncInputs();
    QueueUpdate();
    CMapNode::OnNodeChanged(MAPNODE_DATA_CHANGED);
}

// --- When it is loaded ----------------------------------------------------------------------------------

void CMapTerrainPrefab::OnDestruction() {
    g_pMapFileManager->RemoveReference(*this);
    CMapTerrainGroupBase::OnDestruction();
}

void CMapTerrainPrefab::OnAddedToMapDoc(CMapDoc* document) {
    CMapTerrainGroupBase::OnAddedToMapDoc(document);
    m_bMayBeOutdated = g_pMapFileManager->ShowReferenceAgain(*this);
    if (!m_bMayBeOutdated) LoadTarget();
}

void CMapTerrainPrefab::RefreshAfterLoadOrUndo() {
    CMapTerrainGroupBase::RefreshAfterLoadOrUndo();
    if (std::exchange(m_bMayBeOutdated, false)) g_pMapFileManager->UpdateReferences(*this);
}

void CMapTerrainPrefab::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapTerrainGroupBase::OnRemovedFromMapDoc(document);
    g_pMapFileManager->HideReference(*this);
}

void CMapTerrainPrefab::OnNodeChanged(MapNodeChange_t change) {
    if (!IsLoading() && GetMapDoc() && m_TargetMapPath != m_LoadedPath) {
        g_pMapFileManager->RemoveReference(*this);
        LoadTarget();
    }
    CMapTerrainGroupBase::OnNodeChanged(change);
}

void CMapTerrainPrefab::SetVisible(bool visible) {
    CMapTerrainGroupBase::SetVisible(visible);
    CMapDoc* document = GetContentNode() ? GetMapDoc() : nullptr;
    if (document) document->QueueVisibilityRefresh(GetContentNode());
}
