#pragma once
// The tile grid of a game's maps: artists shape the ground, place props, trees and plants, and paint; the tiles follow.
//
//     grid->ChangeLayer("Raise Ground", [&](TileGridLayer_t& layer) { layer.vertices[vertex].height = 2; });
//
// Each of the grid's layers is a whole landscape. The active one is shown and changed.

#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/selectabletiles.h"
#include "mapdoc/tilegrid/cellmatching.h"
#include "mapdoc/tilegrid/cellpaint.h"
#include "mapdoc/tilegrid/gridnav.h"
#include "mapdoc/tilegrid/layerchanges.h"
#include "mapdoc/tilegrid/tilegrid.h"

#include <map>

class CMapGrassTile;
class IRenderTexture;
class CMapTrelTileGrid;

class CMapTrelTileGrid : public CMapTileGrid, public ISelectableTiles {
public:
    static constexpr int MIN_SIZE = 4, MAX_SIZE = 128, DEFAULT_SIZE = 64;

    CMapTrelTileGrid();
    ~CMapTrelTileGrid() override;

    FIELDS(CMapTrelTileGrid)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_SkyboxMapPath0, {}, .key = "skyboxMapPath0")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_SkyboxMapPath1, {}, .key = "skyboxMapPath1")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_SkyboxMapPath2, {}, .key = "skyboxMapPath2")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_SkyboxMapPath3, {}, .key = "skyboxMapPath3")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_BaseMapPath, {}, .key = "baseMapPath", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<bool>, m_bCompileAsOverride, true, .key = "compileAsOverride")

    PROP(int, "Grid Width", GetShownWidth, SetGridWidth, .label = "Grid Width", .notStored = true)
    PROP(int, "Grid Height", GetShownHeight, SetGridHeight, .label = "Grid Height", .notStored = true)
    PROP(CUtlString, "Tile Set File 0", GetTileSetFile0, SetTileSetFile0, .label = "Tile Set File 0", .notStored = true,
         .editor = EDIT_RESOURCE, .editorArgument = "kmap, *extraFilterString=tileset")
    PROP(CUtlString, "Tile Set File 1", GetTileSetFile1, SetTileSetFile1, .label = "Tile Set File 1", .notStored = true,
         .editor = EDIT_RESOURCE, .editorArgument = "kmap, *extraFilterString=tileset")
    PROP(CUtlString, "Tile Set File 2", GetTileSetFile2, SetTileSetFile2, .label = "Tile Set File 2", .notStored = true,
         .editor = EDIT_RESOURCE, .editorArgument = "kmap, *extraFilterString=tileset")
    PROP(CUtlString, "Tile Set File 3", GetTileSetFile3, SetTileSetFile3, .label = "Tile Set File 3", .notStored = true,
         .editor = EDIT_RESOURCE, .editorArgument = "kmap, *extraFilterString=tileset")
    PROP(CUtlString, "Base Map ", GetBaseMap, SetBaseMap, .label = "Base Map ", .notStored = true,
         .editor = EDIT_RESOURCE, .editorArgument = "kmap")
    PROP(bool, "Compile As Override", GetCompileAsOverride, SetCompileAsOverride, .label = "Compile As Override",
         .notStored = true, .flags = TOOLATTR_DEVELOPER_ONLY)
    PROP(CUtlString, "Skybox Map 0", GetSkyboxMap0, SetSkyboxMap0, .label = "Skybox Map 0", .notStored = true,
         .flags = TOOLATTR_DEVELOPER_ONLY, .editor = EDIT_RESOURCE, .editorArgument = "kmap")
    PROP(CUtlString, "Skybox Map 1", GetSkyboxMap1, SetSkyboxMap1, .label = "Skybox Map 1", .notStored = true,
         .flags = TOOLATTR_DEVELOPER_ONLY, .editor = EDIT_RESOURCE, .editorArgument = "kmap")
    PROP(CUtlString, "Skybox Map 2", GetSkyboxMap2, SetSkyboxMap2, .label = "Skybox Map 2", .notStored = true,
         .flags = TOOLATTR_DEVELOPER_ONLY, .editor = EDIT_RESOURCE, .editorArgument = "kmap")
    PROP(CUtlString, "Skybox Map 3", GetSkyboxMap3, SetSkyboxMap3, .label = "Skybox Map 3", .notStored = true,
         .flags = TOOLATTR_DEVELOPER_ONLY, .editor = EDIT_RESOURCE, .editorArgument = "kmap")
    END_FIELDS

    int GetGridWidth() const { return m_Grid.GetWidth(); }
    int GetGridHeight() const { return m_Grid.GetHeight(); }
    int GetShownWidth() const { return GetHandle() ? GetGridWidth() : DEFAULT_SIZE; } // a new node has the defaults
    int GetShownHeight() const { return GetHandle() ? GetGridHeight() : DEFAULT_SIZE; }
    void SetGridWidth(const int& width) { ResizeGrid(FitSize(width), GetGridHeight()); }
    void SetGridHeight(const int& height) { ResizeGrid(GetGridWidth(), FitSize(height)); }
#define MAP_FILES(i)                                                                                                   \
    CUtlString GetTileSetFile##i() const { return GetTileSetMap(i); }                                                  \
    void SetTileSetFile##i(const CUtlString& path) { SetTileSetMap(i, path.c_str()); }                                 \
    CUtlString GetSkyboxMap##i() const { return m_SkyboxMapPath##i->String(); }                                        \
    void SetSkyboxMap##i(const CUtlString& path) { m_SkyboxMapPath##i.Set(path.c_str()); }
    MAP_FILES(0)
    MAP_FILES(1)
    MAP_FILES(2)
    MAP_FILES(3)
#undef MAP_FILES
    CUtlString GetBaseMap() const { return m_BaseMapPath->String(); }
    void SetBaseMap(const CUtlString& path);
    bool GetCompileAsOverride() const { return m_bCompileAsOverride; }
    void SetCompileAsOverride(const bool& compile) { m_bCompileAsOverride = compile; }

    // --- Layers: treltilegrid.cpp ---------------------------------------------------------------------------

    int GetLayerCount() const { return int(m_Layers.size()); }
    const TileGridLayer_t& GetLayer(int index) const { return *m_Layers[size_t(index)]; }
    int GetActiveLayerIndex() const { return m_nActiveLayer; } // -1: none
    const TileGridLayer_t* GetActiveLayer() const;             // null then
    // An empty one, or a copy. Without a name, it gets one by its number. While the grid follows that of a base map,
    // its layers and its size can't be changed: this warns and returns -1, and the others warn and change nothing.
    int AddLayer(const char* name = nullptr, const TileGridLayer_t* source = nullptr);
    void RemoveLayer(int index);
    void SetActiveLayer(int index);
    // Changes the active layer as one step of the user, and brings up to date what depends on it. The size stays.
    void ChangeLayer(const char* undoName, const std::function<void(TileGridLayer_t&)>& change);
    // All layers. The grid's middle gets to the middle of the map.
    void ResizeGrid(int width, int height);

    CTrelGridNavData& GetGridNavData() { return m_NavData; } // of all layers
    void SetGridNavCells(std::span<const uint8_t> cells);    // as one step of the user

    // --- What the layer looks like: gridtiles.cpp, gridpaint.cpp ----------------------------------------------

    const CTileInstanceSet* GetObjectTiles(int point) const; // null when nothing is there
    bool HasTile(bool isObject, int index) const override;
    void SetTileSelected(bool isObject, int index, bool selected) override;
    void SetShownObjects(bool props, bool trees, bool plants);

    // --- For the map's build: gridexport.cpp ------------------------------------------------------------------

    // Puts nodes in place of the grid into the document, which is a copy made for the build.
    void PrepareForCompile() override;

    void SetTileSetMap(int index, const char* path) override;
    float GetVertexHeight(int vertex) const override;
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void OnChildChanged(CMapNode* child, MapNodeChange_t change) override;
    void PreSaveToFile() override;
    void PostSaveToFile() override;
    void PostLoadFromFile() override;
    void PostCloneFixup(CMapNode& clone, const CloneMap& clones) const override;
    void RefreshAfterLoadOrUndo() override;
    void ProcessResources(IMapResourceReplacementTable& table) override;

protected:
    void CopyGridDataFrom(IGridData*, bool) override {} // the layers say it all
    void SetCellCount(int count) override;
    void UpdateVisibility() override;
    void CloseTiles() override;

private:
    using Path = CDmMemberVar<CUtlSymbolLarge> CMapTrelTileGrid::*;
    static Path GetSkyboxPath(int index);
    static int FitSize(int size) { return std::clamp(size / 2 * 2, MIN_SIZE, MAX_SIZE); }
    void TellLayerList() const;

    // Layers are shared with the states that undo keeps, until one of them changes.
    TileGridLayer_t& WriteLayer(int index);
    // After any change of the layers or the maps with tile sets. Undo puts it off until the whole step is taken back.
    void ShowActiveLayer();
    enum class TileMapNews { None, Edited, OtherMap }; // another map's tiles are chosen by their variations
    using TileMapNews_t = std::array<TileMapNews, TILE_SET_MAPS>;
    TileMapNews_t FollowTileSetMaps();
    void ShowChanges(TileGridLayer_t& layer, LayerChanges_t& changes, const TileMapNews_t& news);
    void AddDefaultLayer(int tileSetMap);
    void UpdateCellTile(TileGridLayer_t& layer, int cell, bool keepVariation);
    void UpdateObject(TileGridLayer_t& layer, int point, bool keepVariation);
    void PlaceObject(const TileGridLayer_t& layer, int point);

    void UpdatePaint(int cell);
    void TellOfPaint(int cell, std::span<const ShownMesh_t> meshes); // after it has changed
    // The tiles there and around it, without what stands on them.
    std::unique_ptr<RayTracingEnvironment> MakeGround(int cell) const;
    void RemovePaint(int cell);
    void RemoveGrass(int cell);
    void UpdateGrass(int cell, const CellBlend_t& blend, const TileGridPathSettings_t& settings, bool transitions);
    CMapTileSet* FindGround(int cell) const;
    void CreateTextures();
    void UpdateTexels(int cell, const CellBlend_t& blend);
    void WriteTextures(); // those that have changed
    std::vector<GrassExclusion_t> GetGrassExclusions(int cell) const;

    void ExportLayer(int index);
    void ExportGlobalMaps(const CMapNode& parent) const;
    void PlaceSkyboxMaps();
    bool MayChangeLayout() const; // warns when not
    int AppendLayer(const char* name, const TileGridLayer_t* source = nullptr);
    std::vector<CUtlString> GetLayerNames() const;
    const CMapTrelTileGrid* FindBaseGrid() const; // null: it follows none
    void FollowBaseMap();

    std::vector<std::shared_ptr<TileGridLayer_t>> m_Layers;
    // Those that the base map has lost while this one was open, with what is painted on them: it may get them back.
    std::map<CUtlString, std::shared_ptr<TileGridLayer_t>> m_LeftLayers;
    int m_nActiveLayer = -1;
    std::shared_ptr<const TileGridLayer_t> m_pShown; // the layer that is on display, as it was then; null: none
    int m_nShownLayer = -1; // that everybody has heard of; -2: none, so that the next one is told
    // An edit is under way, and what is shown of changed cells and objects becomes their choice. Else, others may only
    // stand in for tiles that the tile set lacks now.
    bool m_bIsEdited = false;
    CTrelGridNavData m_NavData;

    // What follows from the active layer.
    std::unordered_map<int, CTileInstanceSet> m_Objects;
    std::unordered_map<int, DmElementHandle_t> m_Grass; // by cell
    std::vector<bool> m_IsPainted;                      // for each cell: its meshes have data of their own
    // What the materials of tiles read beside the meshes: pictures of the whole grid, as large as its longer side.
    struct Texture_t {
        std::shared_ptr<IRenderTexture> texture{}; // null while nobody draws; other grids have some of the same name
        std::vector<Color> texels{};               // none until something is painted
        bool isOutdated = false;
    };
    std::array<Texture_t, 3> m_Textures;
    std::array<bool, 3> m_ShownObjects{true, true, true};
    struct TileMap_t { // what the grid has read of it
        CUtlString path{};
        TileSetMapInfo_t names{};
        bool hasGround = false, hasRampsPerEdge = false;
        bool isOutdated = true;
    };
    static TileMap_t ReadTileMap(const CMapTileObject& object);
    std::array<TileMap_t, TILE_SET_MAPS> m_TileMaps;
    RampRule m_RampRule = RampRule::PerTile;

    class CBaseMap; // the map that this one is an override of
    std::unique_ptr<CBaseMap> m_pBaseMap;
};

inline constexpr ToolEventID kTileGridLayerListChanged("EventTileGridLayerListChanged_t"); // the CMapTrelTileGrid
inline constexpr ToolEventID kTileGridResized("EventTileGridResized_t");                   // the same
struct EventTileGridActiveLayerChanged_t {
    const CMapTrelTileGrid* grid;
    int layer;
};
inline constexpr ToolEventID kTileGridActiveLayerChanged("EventTileGridActiveLayerChanged_t");
