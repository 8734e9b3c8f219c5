#pragma once
// The map that a map with a tile grid is an override of.

#include "mapdoc/tilegrid/treltilegrid.h"

class CMapTrelTileGrid::CBaseMap final : public IMapFileReference {
public:
    CBaseMap(CMapTrelTileGrid& grid, const char* path) : m_Grid(grid) { g_pMapFileManager->OpenMapFile(*this, path); }
    ~CBaseMap() { g_pMapFileManager->RemoveReference(*this); }

    const CMapTrelTileGrid* FindGrid() const { // null: there is none
        if (!m_pRoot || !m_pRoot->m_World) return nullptr;
        const auto grids = m_pRoot->m_World->GetAllChildrenOfType<CMapTrelTileGrid>(MAPWALK_SKIP_WORLDS);
        return grids.empty() ? nullptr : grids[0];
    }

private:
    void SetRootElement(CMapRootElement* root, MapDataReason reason) override {
        m_pRoot = root;
        if (reason != MapDataReason::Updated) return;
        m_Grid.FollowBaseMap();
        if (CMapRootElement* own = m_Grid.GetRootElement()) own->MarkDocumentModified(); // it has to be saved, too
    }
    CMapDoc* GetHolderDocument() const override { return m_Grid.GetMapDoc(); } // where nobody sees it

    CMapTrelTileGrid& m_Grid;
    CMapRootElement* m_pRoot = nullptr;
};
