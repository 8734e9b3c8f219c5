#pragma once
// A terrain: a box whose elements (terrainelement.h) make up what is in it. It is as large as its scale.

#include "mapdoc/boxes/box.h"
#include "mapdoc/terrain/gridlines.h"
#include "mapdoc/terrain/terrainelement.h"

class CMapTerrainGround;
class CMapTerrainPrefab;

class CMapTerrain : public CMapBox {
public:
    CMapTerrain() { m_vecScales = {1024, 1024, 1024}; }

    FIELDS(CMapTerrain)
    END_FIELDS

    float GetHalfHeight() const { return GetScales().z * 0.5f; } // what a layer's value of 1 means
    // The layer that gives the ground its height. Null when there is none.
    CMapTerrainLayer* FindGroundLayer() const;
    // What a selected terrain shows on its ground.
    std::span<const TerrainGridBlock_t> GetGridLines();

    // The terrain belongs to the map that such an element shows, which then updates it.
    CMapTerrainPrefab* GetPrefab() const;
    void SetPrefab(const CMapTerrainPrefab* prefab);
    bool IsShownByDocument(const CMapDoc& document) const override; // with that element

    void DoTransform(const KMatrix& matrix, bool withChildren = true) override; // what is painted stays in its place
    void OnNodeChanged(MapNodeChange_t change) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnFrameUpdate() override;
    void Render(CToolRenderContext& context) override;
    void CollectGrass(std::vector<TerrainGrassTileData_t>& tiles) const override;

private:
    void TellTransform();
    std::vector<TerrainGridBlock_t> m_Grid;
    Vector2D m_vGridSize;
    const CMapTerrainLayer* m_pGridLayer = nullptr; // that the lines lie on; only compared
    DmElementHandle_t m_hPrefab;
    bool m_bShowsGrid = false; // while something of it is selected
};

// Updates the elements that need it and those that read them, and returns both, sources first. Elements that read
// themselves in a circle are updated as if they didn't.
TerrainUpdateRecords_t UpdateTerrainElements(const CMapTerrain& terrain);

struct EventTerrainElementsUpdated_t {
    const CMapTerrain* terrain;
    const TerrainUpdateRecords_t& records;
};
inline constexpr ToolEventID kTerrainElementsUpdated("EventTerrainElementsUpdated_t");
