#include "mapdoc/terrain/prefab.h"

#include "mapdoc/mapfiles.h"
#include "mapdoc/terrain/terrain.h"
#include "morv0/logging.h"

CLASS(CMapTerrainPrefab, CMapTerrainGroupBase, .label = "Prefab Group")

CMapNode* CMapTerrainPrefab::GetContentNode() const { return g_pDataModel->GetElement<CMapTerrain>(m_hTerrain); }

CUtlString CMapTerrainPrefab::GetScopeName() const {
    const CUtlString name = K_UnqualifiedFileName(m_TargetMapPath);
    return name.IsEmpty() ? CUtlString::CreateFormatted("Terrain Prefab: %i", int(m_nNodeID))
                          : CUtlString::CreateFormatted("Terrain Prefab: %s", name.c_str());
}

// --- The map --------------------------------------------------------------------------------------------

void CMapTerrainPrefab::LoadTarget() {
    const CMapDoc* document = GetMapDoc();
    if (!document || document->HasFlag(MAPDOC_NO_PREFABS)) return;
    m_LoadedPath = m_TargetMapPath;
    if (!m_TargetMapPath.IsEmpty()) OpenMapFile(*this, m_TargetMapPath.Get()); // which warns
}

void CMapTerrainPrefab::ReleaseTarget() {
    CloseMapFile(*this);
    m_LoadedPath = {};
}

// Others may show the same map. Its terrain is in the place of the first of them, and reads what comes in there.
void CMapTerrainPrefab::PassTerrainOn() {
    const DmElementHandle_t handle = std::exchange(m_hTerrain, {});
    auto* terrain = g_pDataModel->GetElement<CMapTerrain>(handle);
    if (!terrain || terrain->GetPrefab() != this) return;
    terrain->SetPrefab(nullptr);
    const CMapDoc* document = GetMapDoc();
    if (!document || !document->GetWorld()) return;
    for (CMapTerrainPrefab* other : document->GetWorld()->GetAllChildrenOfType<CMapTerrainPrefab>())
        if (other->m_hTerrain == handle) return terrain->SetPrefab(other);
}

void CMapTerrainPrefab::SetRootElement(CMapRootElement* root) {
    const CDisableUndo disableUndo; // what is shown is no change of the map
    PassTerrainOn();
    m_pTargetRoot = root;
    CMapWorld* world = root ? root->m_World.Get() : nullptr;
    if (!world) return;
    const CUtlVector<CMapNode*> nodes = world->GetChildNodes();
    const auto found = std::ranges::find_if(nodes, [](CMapNode* node) { return ElementCast<CMapTerrain>(node); });
    auto* terrain = found == nodes.end() ? nullptr : static_cast<CMapTerrain*>(*found);
    for (const CMapNode* node = this; node && terrain; node = GetNodeAroundInTerrain(*node))
        if (node == terrain) return Warning("%s can't be a terrain inside of itself.\n", m_TargetMapPath.Get());
    if (terrain) {
        m_hTerrain = terrain->GetHandle();
        if (!terrain->GetPrefab()) terrain->SetPrefab(this);
    }
    if (!world->GetMapDoc()) world->ShowInDocument(GetMapDoc());
    SyncInputs();
    QueueUpdate();
}

void CMapTerrainPrefab::PreSave() { m_pTargetRoot->PrepareForSave(); }
void CMapTerrainPrefab::PostSave() { m_pTargetRoot->CleanUpAfterSave(); }

// --- When it is loaded ----------------------------------------------------------------------------------

void CMapTerrainPrefab::OnDestruction() {
    ReleaseTarget();
    CMapTerrainGroupBase::OnDestruction();
}

void CMapTerrainPrefab::OnAddedToMapDoc(CMapDoc* document) {
    CMapTerrainGroupBase::OnAddedToMapDoc(document);
    LoadTarget();
}

void CMapTerrainPrefab::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapTerrainGroupBase::OnRemovedFromMapDoc(document);
    ReleaseTarget();
}

void CMapTerrainPrefab::OnNodeChanged(MapNodeChange_t change) {
    if (!IsLoading() && GetMapDoc() && m_TargetMapPath != m_LoadedPath) {
        ReleaseTarget();
        LoadTarget();
    }
    CMapTerrainGroupBase::OnNodeChanged(change);
}
