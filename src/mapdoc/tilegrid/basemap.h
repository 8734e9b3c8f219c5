#pragma once
// The map that a map with a tile grid is an override of.

#include "mapdoc/tilegrid/treltilegrid.h"

class CMapTrelTileGrid::CBaseMap final : public IMapFileReference {
public:
    explicit CBaseMap(const char* path) { g_pMapFileManager->OpenMapFile(*this, path); }
    ~CBaseMap() { g_pMapFileManager->RemoveReference(*this); }

    const CMapTrelTileGrid* FindGrid() const { // null: there is none
        if (!m_pRoot || !m_pRoot->m_World) return nullptr;
        const auto grids = m_pRoot->m_World->GetAllChildrenOfType<CMapTrelTileGrid>(MAPWALK_SKIP_WORLDS);
        return grids.empty() ? nullptr : grids[0];
    }

private:
    void SetRootElement(CMapRootElement* root, MapDataReason) override { m_pRoot = root; }
    CMapDoc* GetHolderDocument() const override { return nullptr; } // nobody sees it

    CMapRootElement* m_pRoot = nullptr;
};
