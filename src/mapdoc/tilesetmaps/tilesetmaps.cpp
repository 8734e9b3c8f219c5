/*
 * Gives all users of a tile set map the one object that loads it, shared by path within a
 * document. Use checks the node, FindOrCreate finds or makes the SharedTileSetMap, and SetMap
 * lists the user before the map is loaded. Users hold shared pointers and the manager only weak
 * ones, so the last user to let go destroys the object. Changes of the target come back through
 * OnChanged to the users' callbacks. Once the document is closed, users get null until they call
 * Use again.
 */
#include "mapdoc/tilesetmaps/tilesetmaps.h"

#include "mapdoc/proxies/proxy.h"
#include "morv0/logging.h"

struct SharedTileSetMap {
    SharedTileSetMap(CMapDoc& document, CMapWorld& world, const char* path)
        : m_Path(path),
          m_OnChanged(document.GetEventDispatcher(), kInstanceTargetChanged,
                      {this, [](void* map, const void* node) {
                           static_cast<SharedTileSetMap*>(map)->OnChanged(static_cast<const CMapNode*>(node));
                       }}) {
        const CDisableUndo disableUndo;
        auto* object = g_pDataModel->CreateElement<CMapTileObject>("", DmFileId_t());
        object->m_bManaged = true;
        m_hTileObject = object->GetHandle();
        world.AddChild(object);
    }
    ~SharedTileSetMap() {
        const CDisableUndo disableUndo;
        // By now no user is listed, so unloading calls nobody back.
        Unload();
        CMapTileObject* object = GetTileObject();
        if (!object) return; // it went with the document's map
        object->GetParent()->RemoveChild(object);
        g_pDataModel->DestroyElement(m_hTileObject);
    }

    CMapTileObject* GetTileObject() const { return g_pDataModel->GetElement<CMapTileObject>(m_hTileObject); }

    // Others in this map may use the same one, or each other's: they find it before it is there.
    void Load() {
        CMapTileObject* object = GetTileObject();
        // A path that is set means that an earlier user has had the map loaded.
        if (!object || *object->GetTargetMapPath()) return;
        const CDisableUndo disableUndo;
        // While this is set OnChanged stays quiet, so users hear only of later changes.
        m_bLoading = true;
        object->SetTargetMapPath(m_Path);
        m_bLoading = false;
    }
    // Maps that are used in it go with it, while the object still has its place beside theirs.
    void Unload() const {
        if (CMapTileObject* object = GetTileObject()) object->SetTargetMapPath("");
    }

    void OnChanged(const CMapNode* node) {
        if (m_bLoading || node != GetTileObject()) return;
        // The loop runs over a copy because callbacks may change the list. With users A and B, if
        // A's callback makes B let go, the count for B is 0 and B is not called.
        for (const CTileSetMapUse* user : std::vector(m_Users)) // who may go on to use another one
            if (std::ranges::count(m_Users, user) && user->m_OnChanged) user->m_OnChanged();
    }

    const CUtlString m_Path;
    DmElementHandle_t m_hTileObject;
    std::vector<const CTileSetMapUse*> m_Users;
    bool m_bLoading = false;
    const CToolEventRegistration m_OnChanged;
};

// --- A node in a tile -----------------------------------------------------------------------------------

// Also where something in the tile shows it.
static bool IsInTile(const CMapNode& node) {
    std::vector<const CMapNode*> open{&node};
    std::unordered_set<const CMapNode*> seen;
    for (size_t i = 0; i < open.size(); ++i) // grows
        for (const CMapNode* level = open[i]; level && !level->IsWorld(); level = level->GetParent()) {
            // A level seen before has had its parents walked already; this also ends circles of
            // instances.
            if (!seen.insert(level).second) break;
            if (dynamic_cast<const ITileOfSet*>(level)) return true;
            const CMapWorld* world = level->GetParentWorld();
            for (const CMapInstance* instance : level->GetReferencingInstances())
                if (instance->GetParentWorld() == world) open.push_back(instance);
            if (world && level->IsGroup())
                for (const CMapGroupProxy* proxy : world->GetAllChildrenOfType<CMapGroupProxy>(MAPWALK_SKIP_WORLDS))
                    if (proxy->GetTargetGroup() == level) open.push_back(proxy);
        }
    return false;
}

// Searches outwards from the node, map by map, through whatever shows its world. A mesh in a tile
// of maps/walls.kmap that asks for that same path is found at once, one in a map shown by such a
// tile in a later round.
bool CTileSetMapMgr::IsInTilesOf(const CMapNode& node, const char* path) const {
    const std::string wanted = GetContentPathOfMap(path);
    std::vector<const CMapNode*> open{&node}; // one in each map on the way out
    std::unordered_set<const CMapNode*> seen;
    for (size_t i = 0; i < open.size(); ++i) { // grows
        // A node that was seen gets no world and is passed over, which ends circles between maps.
        const CMapWorld* world = seen.insert(open[i]).second ? open[i]->GetOwningWorld() : nullptr;
        const char* file = world && world->GetHolder() ? g_pMapFileManager->GetFilePath(*world->GetHolder()) : nullptr;
        if (file && !K_stricmp_fast(GetContentPathOfMap(file), wanted) && IsInTile(*open[i])) return true;
        if (!world) continue;
        for (const CMapNode* level = open[i]; level; level = level->GetParent()) // the build would go on for ever
            if (!K_stricmp_fast(GetMapOfCopiedTile(*level), wanted)) return true;
        for (CMapInstance* instance : world->GetReferencingInstances()) {
            const auto* object = ElementCast<CMapTileObject>(instance);
            if (!object) {
                // A plain instance is followed whether or not the node is in a tile, which a tile
                // object requires.
                open.push_back(instance);
            } else if (IsInTile(*open[i])) {
                if (!object->m_bManaged) open.push_back(object->GetParent()); // a tile grid
                // A managed object stands in the manager's world, so the way out leads through its
                // users instead of its parent.
                for (const auto& map : GetMaps())
                    for (const CTileSetMapUse* use : map->m_Users)
                        if (const auto* user = g_pDataModel->GetElement<CMapNode>(use->m_hUser);
                            user && map->GetTileObject() == object)
                            open.push_back(user);
            }
        }
    }
    return false;
}

// --- The maps of a document -----------------------------------------------------------------------------

CTileSetMapMgr& CMapDoc::GetTileSetMaps() const { return *GetService<CTileSetMapMgr>(MapDocService::TileSetMaps); }

std::unique_ptr<IMapDocService> CreateTileSetMapMgr(CMapDoc& document) {
    return std::make_unique<CTileSetMapMgr>(document);
}

CTileSetMapMgr::CTileSetMapMgr(CMapDoc& document)
    : m_Document(document),
      m_OnUnloaded(document.GetEventDispatcher(), kDocumentUnloaded,
                   {this, [](void* manager, const void*) { static_cast<CTileSetMapMgr*>(manager)->Close(); }}) {}

void CTileSetMapMgr::Close() {
    const CDisableUndo disableUndo;
    // GetMaps holds the maps until the loop is done, even if unloading one makes another lose its
    // last user.
    for (const auto& map : GetMaps()) map->Unload();
    // Users may still hold their old maps. With the list empty, the next Use makes a new object
    // instead of finding one of these.
    m_Maps.clear();
    m_World.Close();
}

std::vector<std::shared_ptr<SharedTileSetMap>> CTileSetMapMgr::GetMaps() const {
    std::vector<std::shared_ptr<SharedTileSetMap>> maps;
    for (const auto& weak : m_Maps)
        if (auto map = weak.lock()) maps.push_back(std::move(map));
    return maps;
}

std::shared_ptr<SharedTileSetMap> CTileSetMapMgr::FindOrCreate(const char* path) {
    std::erase_if(m_Maps, [](const auto& map) { return map.expired(); });
    // Case makes no difference: MAPS/walls.kmap finds the map of maps/walls.kmap.
    for (const auto& map : GetMaps())
        if (!K_stricmp_fast(map->m_Path, path)) return map;
    if (!m_World.Get()) m_World.Open(&m_Document);
    auto map = std::make_shared<SharedTileSetMap>(m_Document, *m_World.Get(), path);
    m_Maps.push_back(map);
    return map;
}

// --- Who uses one ---------------------------------------------------------------------------------------

void CTileSetMapUse::Use(const CMapNode& user, const char* path) {
    const CMapDoc* document = *path ? user.GetMapDoc() : nullptr;
    if (!document || !document->GetWorld()) return Release();
    CTileSetMapMgr& maps = document->GetTileSetMaps();
    // Set before the map loads, because IsInTilesOf follows this handle when nodes of the loading
    // map ask for maps of their own.
    m_hUser = user.GetHandle();
    if (maps.IsInTilesOf(user, path)) {
        Warning("%s can't give tiles to what is in its own tiles.\n", path);
        return Release();
    }
    SetMap(maps.FindOrCreate(path));
}

// The new one is there before the old one goes, which may be the same.
void CTileSetMapUse::SetMap(std::shared_ptr<SharedTileSetMap> map) {
    if (map == m_pMap) return;
    const std::shared_ptr<SharedTileSetMap> old = std::exchange(m_pMap, std::move(map));
    // Off the old list first, so that unloading the old map at the end does not call this user.
    if (old) std::erase(old->m_Users, this);
    if (!m_pMap) return;
    m_pMap->m_Users.push_back(this);
    const std::shared_ptr<SharedTileSetMap> loaded = m_pMap; // which may let go of this one
    loaded->Load();
}

CMapTileObject* CTileSetMapUse::GetTileObject() const {
    CMapTileObject* object = m_pMap ? m_pMap->GetTileObject() : nullptr;
    return object && object->GetMapDoc() ? object : nullptr;
}
