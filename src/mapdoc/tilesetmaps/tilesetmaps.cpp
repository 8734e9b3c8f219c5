#include "mapdoc/tilesetmaps/tilesetmaps.h"

#include "mapdoc/mapdoc.h"

// One for each map and document; its users own it together.
struct SharedTileSetMap {
    SharedTileSetMap(CMapDoc& document, const char* path)
        : m_pDocument(&document), m_Path(path),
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

    const CMapDoc* const m_pDocument; // for comparing: it may be gone
    const CUtlString m_Path;
    DmElementHandle_t m_hTileObject;
    std::vector<const CTileSetMapUse*> m_Users;
    const CToolEventRegistration m_OnChanged;
};

static std::vector<std::weak_ptr<SharedTileSetMap>> s_Maps;

static std::shared_ptr<SharedTileSetMap> FindOrCreateMap(CMapDoc& document, const char* path) {
    std::erase_if(s_Maps, [](const auto& map) { return map.expired(); });
    for (const auto& weak : s_Maps) {
        const std::shared_ptr<SharedTileSetMap> map = weak.lock();
        const CMapTileObject* object = map ? map->GetTileObject() : nullptr;
        // A tile object that is out of its document belongs to a map that was closed.
        const bool isOpen = object && object->GetMapDoc() == &document;
        if (isOpen && map->m_pDocument == &document && !K_stricmp_fast(map->m_Path, path)) return map;
    }
    auto map = std::make_shared<SharedTileSetMap>(document, path);
    s_Maps.push_back(map);
    return map;
}

void CTileSetMapUse::Use(CMapDoc& document, const char* path) {
    // The new one is there before the old one goes, which may be the same.
    const std::shared_ptr<SharedTileSetMap> map =
        *path && document.GetWorld() ? FindOrCreateMap(document, path) : nullptr;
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
