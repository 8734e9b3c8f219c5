#pragma once
// A rectangle of cells, each of which shows a tile out of up to four maps with tile sets.
//
// The tiles are in a world of their own, which the grid carries along. It is no part of the map.

#include "mapdoc/tilegrid/griddimensions.h"
#include "mapdoc/tileinstances/tileinstanceset.h"

class CMapTileGrid : public CMapNode, protected IGridData {
public:
    static constexpr int TILE_SET_MAPS = 4;

    CMapTileGrid();
    ~CMapTileGrid() override;

    FIELDS(CMapTileGrid)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_TargetMapPath0, {}, .key = "targetMapPath")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_TargetMapPath1, {}, .key = "targetMapPath1")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_TargetMapPath2, {}, .key = "targetMapPath2")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_TargetMapPath3, {}, .key = "targetMapPath3")
    END_FIELDS

    const CTileGridDimensions& GetGrid() const { return m_Grid; }
    void SetGridSize(int width, int height) { m_Grid.SetSize(width, height); }
    void CenterOn(const Vector& point);

    // --- Maps with tile sets --------------------------------------------------------------------------------

    const char* GetTileSetMap(int index) const; // ""
    virtual void SetTileSetMap(int index, const char* path);
    CMapTileObject* GetTileObject(int index) const; // null when that map isn't set
    CMapTileSet* FindTileSet(int index, const char* name) const;

    // --- In the world: -1 is at 0 0 0 -------------------------------------------------------------------------

    virtual float GetVertexHeight(int /*vertex*/) const { return 0; }
    std::vector<Vector> GetVertexPositions(std::span<const int> vertices, bool withHeights = false) const;
    std::vector<Vector> GetEdgeMidpoints(std::span<const int> edges, bool withHeights = false) const;

    // --- Cells ------------------------------------------------------------------------------------------------

    struct Cell_t {
        CTileInstanceSet instances;
        float height = 0; // along the grid's Z
        float yaw = 0;    // degrees
        int tileSetMap = 0;
        bool isVisible = true;
    };
    const Cell_t& GetCell(int cell) const { return m_Cells[size_t(cell)]; }
    CMapTile* GetCellTile(int cell) const;
    bool SetCellTiles(int cell, int tileSetMap, const TileInstanceList_t& tiles, const TilePlace_t& place,
                      CUniformRandomStreamImpl* random = nullptr);
    void RemoveCellTile(int cell);                                        // it shows nothing until it gets another one
    void SetCellPlace(int cell, float height, float yaw, bool isVisible); // and moves its tile there
    void UpdateCellTransform(int cell);

    // In place of the grid's tiles, a group with copies of them. Null outside of documents.
    CMapNode* CollapseToGroup();

    CUtlString GetDisplayName() const override { return "Tile Grid"; }
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override; // it isn't scaled
    bool UsesScale() const override { return false; }
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    CMapWorld* GetTileWorld() const override { return m_TileWorld.Get(); } // null outside of documents
    void OnDestruction() override;
    void OnAddedToWorld(CMapWorld* world) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    RayTracingEnvironment* UpdateRayTraceGeometry(const CMapInstancePath&) override {
        return m_TileWorld.UpdateRayTraceGeometry(*this);
    }
    void InvalidateRenderables() override;
    void ProcessResources(IMapResourceReplacementTable& table) override;

protected:
    void ClearInstances() override;
    void SetCellCount(int count) override;
    void SetVertexCount(int) override {}
    void SetEdgeCount(int) override {}
    void SetDimensions(int, int) override {}
    void CopyGridDataFrom(IGridData* source, bool isOtherSize) override;
    virtual void UpdateVisibility(); // of what is in the grid's world
    virtual void CloseTiles();       // with that world

    CTileGridDimensions m_Grid;

private:
    void UpdateTileWorld();           // it stands where the grid does, and is hidden and selected with it
    void InitCells(CMapNode* parent); // of what they show

    std::vector<Cell_t> m_Cells;
    CTileWorld m_TileWorld;
};

struct EventTileGridTileSetMapChanged_t {
    CMapTileGrid* grid;
    int index;
};
inline constexpr ToolEventID kTileGridTileSetMapChanged("EventTileGridTileSetMapChanged_t");
inline constexpr ToolEventID kTileGridDataCopied("EventTileGridDataCopied_t"); // the CMapTileGrid
