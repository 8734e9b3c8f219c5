#pragma once
// The map that a map with a tile grid is an override of.

#include "mapdoc/mapfiles.h"
#include "mapdoc/tilegrid/treltilegrid.h"

class CMapTrelTileGrid::CBaseMap final : public IMapFileReference {
public:
    explicit CBaseMap(const char* path) { OpenMapFile(*this, path); }
    ~CBaseMap() { CloseMapFile(*this); }

    const CMapTrelTileGrid* FindGrid() const { // null: there is none
        if (!m_pRoot || !m_pRoot->m_World) return nullptr;
        const auto grids = m_pRoot->m_World->GetAllChildrenOfType<CMapTrelTileGrid>(MAPWALK_SKIP_WORLDS);
        return grids.empty() ? nullptr : grids[0];
    }

private:
    void SetRootElement(CMapRootElement* root) override { m_pRoot = root; }
    void PreSave() override { m_pRoot->PrepareForSave(); }
    void PostSave() override { m_pRoot->CleanUpAfterSave(); }

    CMapRootElement* m_pRoot = nullptr;
};
