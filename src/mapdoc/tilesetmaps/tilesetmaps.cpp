#include "mapdoc/tilesetmaps/tilesetmaps.h"

struct SharedTileSetMap {
    SharedTileSetMap(CMapDoc& document, const char* path)
        : m_Path(path),
          m_OnChanged(document.GetEventDispatcher(), kInstanceTargetChanged,
                      {this, [](void* map, const void* node) {
                           static_cast<SharedTileSetMap*>(map)->OnChanged(static_cast<const CMapNode*>(node));
                       }}) {
        const CDisableUndo disableUndo;
        auto* object = g_pDataModel->CreateElement<CMapTileObject>("", document.GetWorld()->GetFileId());
        object->m_bManaged = true;
        object->SetTargetMapPath(path);
        m_hTileObject = object->GetHandle();
        if (!document.AddNode(object, document.GetWorld())) g_pDataModel->DestroyElement(m_hTileObject);
    }
    ~SharedTileSetMap() {
        const CDisableUndo disableUndo;
        CMapTileObject* object = GetTileObject();
        if (object && object->GetMapDoc()) object->GetMapDoc()->DeleteNode(object, false);
    }

    CMapTileObject* GetTileObject() const { return g_pDataModel->GetElement<CMapTileObject>(m_hTileObject); }

    void OnChanged(const CMapNode* node) {
        if (node != GetTileObject()) return;
        for (const CTileSetMapUse* user : std::vector(m_Users)) // who may go on to use another one
            if (std::ranges::count(m_Users, user) && user->m_OnChanged) user->m_OnChanged();
    }

    const CUtlString m_Path;
    DmElementHandle_t m_hTileObject;
    std::vector<const CTileSetMapUse*> m_Users;
    const CToolEventRegistration m_OnChanged;
};

CTileSetMapMgr& CMapDoc::GetTileSetMaps() const { return *GetService<CTileSetMapMgr>(MapDocService::TileSetMaps); }

std::unique_ptr<IMapDocService> CreateTileSetMapMgr(CMapDoc& document) {
    return std::make_unique<CTileSetMapMgr>(document);
}

std::shared_ptr<SharedTileSetMap> CTileSetMapMgr::FindOrCreate(const char* path) {
    std::erase_if(m_Maps, [](const auto& map) { return map.expired(); });
    for (const auto& weak : m_Maps) {
        const std::shared_ptr<SharedTileSetMap> map = weak.lock();
        const CMapTileObject* object = map ? map->GetTileObject() : nullptr;
        // A tile object that is out of the document belongs to a map that was closed.
        if (object && object->GetMapDoc() && !K_stricmp_fast(map->m_Path, path)) return map;
    }
    auto map = std::make_shared<SharedTileSetMap>(m_Document, path);
    m_Maps.push_back(map);
    return map;
}

void CTileSetMapUse::Use(CMapDoc& document, const char* path) {
    // The new one is there before the old one goes, which may be the same.
    const std::shared_ptr<SharedTileSetMap> map =
        *path && document.GetWorld() ? document.GetTileSetMaps().FindOrCreate(path) : nullptr;
    if (map == m_pMap) return;
    Release();
    m_pMap = map;
    if (m_pMap) m_pMap->m_Users.push_back(this);
}

void CTileSetMapUse::Release() {
    if (!m_pMap) return;
    std::erase(m_pMap->m_Users, this);
    m_pMap.reset();
}

CMapTileObject* CTileSetMapUse::GetTileObject() const {
    CMapTileObject* object = m_pMap ? m_pMap->GetTileObject() : nullptr;
    return object && object->GetMapDoc() ? object : nullptr;
}
