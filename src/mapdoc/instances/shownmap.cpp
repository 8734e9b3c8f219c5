#include "mapdoc/instances/shownmap.h"

#include "mapdoc/mapdoc.h"
#include "mapdoc/missingresources.h"
#include "morv0/logging.h"

CMapDoc* CShownMap::GetHolderDocument() const { return m_Node.GetMapDoc(); }

bool CShownMap::AcceptsReferenceUpdates() const {
    return !m_Owner.IsMapOpen() && IMapFileReference::AcceptsReferenceUpdates();
}

std::string CShownMap::FindWanted() const {
    const CMapDoc* document = m_Node.GetMapDoc();
    return document && !document->HasFlag(MAPDOC_NO_PREFABS) ? m_Owner.GetWantedMap() : "";
}

bool CShownMap::IsWanted() const { return m_LoadedPath == FindWanted(); }

namespace {
// A step of the map around it may show it again, or a copy of it, when it is undone. Nothing of that is the step's
// edit.
struct CShowsInUndo {
    CShowsInUndo() {
        if (g_pDataModel->IsUndoing()) m_NoEdits.emplace();
    }
    std::optional<CNoMapEdits> m_NoEdits;
};
} // namespace

void CShownMap::Load() {
    if (m_pRoot) return;
    const CShowsInUndo showsInUndo;
    m_LoadedPath = FindWanted();
    if (m_LoadedPath.empty()) return;
    const std::string path = m_LoadedPath;
    const CMapDoc* document = m_Node.GetMapDoc();
    const std::string message = "Loading prefab: " + K_UnqualifiedFileName(path);
    document->FireEvent(kMapLoadPushScope, message.c_str());
    const bool isCycle = !m_Owner.CanShowOwnMap() && g_pMapFileManager->IsShownIn(path.c_str(), m_Node);
    if (isCycle) Warning("%s can't be shown inside of itself.\n", path.c_str());
    const bool isLoaded = !isCycle && g_pMapFileManager->OpenMapFile(*this, path.c_str()); // which warns
    if (!isLoaded && !isCycle)
        ShowWhenWritten(path, m_Node, [](CMapNode& node) { dynamic_cast<IShowsMap&>(node).OnMapWritten(); });
    m_bIsErrorMap = !isLoaded && m_Owner.GetErrorMap();
    if (m_bIsErrorMap) g_pMapFileManager->OpenMapFile(*this, m_Owner.GetErrorMap());
    document->FireEvent(kMapLoadPopScope);
}

void CShownMap::Reload() {
    const std::string wanted = FindWanted();
    if (!wanted.empty() && !m_bIsErrorMap && g_pMapFileManager->FollowMovedFile(*this, wanted.c_str()))
        return void(m_LoadedPath = wanted);
    LoadAnew();
}

void CShownMap::LoadAnew() {
    g_pMapFileManager->RemoveReference(*this);
    Load();
}

void CShownMap::TakeNewest() { g_pMapFileManager->UpdateReferences(*this); }
void CShownMap::TakeNewestForEdit() { g_pMapFileManager->UpdateBeforeEdit(*this); }

void CShownMap::SetRootElement(CMapRootElement* root, MapDataReason) {
    if (m_pRoot) m_pRoot->m_World->SetHolder(nullptr); // prefabs in it may come back as well
    const CDisableUndo disableUndo;                    // what is shown is no change of the map
    const CShowsInUndo showsInUndo;
    m_pRoot = root;
    m_Owner.OnMapChanging(root);
    if (root) root->m_World->SetHolder(this);
    m_Owner.OnMapChanged(root);
}

// --- What happens to the node ---------------------------------------------------------------------------

void CShownMap::OnAddedToMapDoc() {
    m_bMayBeOutdated = g_pMapFileManager->ShowReferenceAgain(*this);
    if (!m_bMayBeOutdated)
        Load();
    else if (!g_pDataModel->IsUndoing() && g_pMapFileManager->IsOutdated(*this))
        LoadAnew(); // else it goes on when the step is done
}

void CShownMap::RefreshAfterLoadOrUndo() {
    if (std::exchange(m_bMayBeOutdated, false)) TakeNewest();
}

void CShownMap::OnRemovedFromMapDoc() {
    // Where the node comes back, its own map may be shown.
    if (m_bIsErrorMap) g_pMapFileManager->RemoveReference(*this);
    g_pMapFileManager->HideReference(*this);
}

void CShownMap::OnDestruction() { g_pMapFileManager->RemoveReference(*this); }
