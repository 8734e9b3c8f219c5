#pragma once
// Maps with tile sets, from which tile meshes take their tiles. A document has each of them once, however many meshes
// use it, and lets it go with the last one.
//
//     CTileSetMapUse m_TileSetMap{[this] { PlaceTilesAgain(); }};
//     …
//     m_TileSetMap.Use(*GetMapDoc(), "maps/walls.kmap");
//     if (const CMapTileObject* object = m_TileSetMap.GetTileObject()) object->FindTileSet("brick");

#include "mapdoc/mapdoc.h"
#include "mapdoc/tiles/tileobject.h"

#include <functional>

struct SharedTileSetMap;

class CTileSetMapMgr final : public IMapDocService {
public:
    explicit CTileSetMapMgr(CMapDoc& document) : m_Document(document) {}

private:
    friend class CTileSetMapUse;
    std::shared_ptr<SharedTileSetMap> FindOrCreate(const char* path);

    CMapDoc& m_Document;
    std::vector<std::weak_ptr<SharedTileSetMap>> m_Maps; // their users own them
};

class CTileSetMapUse {
public:
    // What is called when the map has been loaded again.
    explicit CTileSetMapUse(std::function<void()> onChanged = {}) : m_OnChanged(std::move(onChanged)) {}
    CTileSetMapUse(const CTileSetMapUse&) = delete;
    ~CTileSetMapUse() { Release(); }

    void Use(CMapDoc& document, const char* path); // in place of another; "" for none
    void Release();
    // In the document's world, and neither saved nor undone. Null when none is used, and once the document is closed.
    CMapTileObject* GetTileObject() const;

private:
    friend struct ::SharedTileSetMap;
    std::shared_ptr<SharedTileSetMap> m_pMap;
    std::function<void()> m_OnChanged;
};
