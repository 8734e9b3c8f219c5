#pragma once
// Maps with tile sets, from which tile meshes take their tiles. A document has each of them once, however many meshes
// use it, and lets it go with the last one. That is no edit: they are in a world beside the map's.
//
//     CTileSetMapUse m_TileSetMap{[this] { PlaceTilesAgain(); }};
//     …
//     m_TileSetMap.Use(*this, "maps/walls.kmap");
//     if (const CMapTileObject* object = m_TileSetMap.GetTileObject()) object->FindTileSet("brick");

#include "mapdoc/mapdoc.h"
#include "mapdoc/tileinstances/tileinstanceset.h"

#include <functional>

struct SharedTileSetMap;

class CTileSetMapMgr final : public IMapDocService {
public:
    explicit CTileSetMapMgr(CMapDoc& document);
    CMapWorld* GetOwnWorld() const override { return m_World.Get(); }

private:
    friend class CTileSetMapUse;
    std::vector<std::shared_ptr<SharedTileSetMap>> GetMaps() const;
    std::shared_ptr<SharedTileSetMap> FindOrCreate(const char* path);
    bool IsInTilesOf(const CMapNode& node, const char* path) const; // also through other maps' tiles
    void Close();

    CMapDoc& m_Document;
    CTileWorld m_World;                                  // with a tile object for each map
    std::vector<std::weak_ptr<SharedTileSetMap>> m_Maps; // their users own them
    const CToolEventRegistration m_OnUnloaded;
};

class CTileSetMapUse {
public:
    // What is called when the map has been loaded again. Meanwhile the map stays in use.
    explicit CTileSetMapUse(std::function<void()> onChanged = {}) : m_OnChanged(std::move(onChanged)) {}
    CTileSetMapUse(const CTileSetMapUse&) = delete;
    ~CTileSetMapUse() { Release(); }

    // In place of another; "" for none. A node that is in a tile gets none of the tile's own map, after a warning: it
    // would show itself.
    void Use(const CMapNode& user, const char* path);
    void Release() { SetMap(nullptr); }
    // In no file and no step of undo. Null when none is used, and once the document is closed.
    CMapTileObject* GetTileObject() const;

private:
    friend class CTileSetMapMgr;
    friend struct ::SharedTileSetMap;
    void SetMap(std::shared_ptr<SharedTileSetMap> map);

    DmElementHandle_t m_hUser;
    std::shared_ptr<SharedTileSetMap> m_pMap;
    std::function<void()> m_OnChanged;
};
