#pragma once
// What a game's tile grid consists of: the shape of the ground, with what stands on it and how it is painted. A grid
// has several such layers, one of which is edited at a time.
//
// Besides cells, vertices and edges (griddimensions.h), there are two finer rasters: four object points and eight blend
// samples for each side of a cell. All are stored row by row.

#include "datamodel/element.h"
#include "mapdoc/tilegrid/griddimensions.h"
#include "mapdoc/tilegrid/sharedarray.h"
#include "mapdoc/tileinstances/tileinstancelist.h"

#include <unordered_map>

inline constexpr int kObjectsPerCell = 4, kBlendPerCell = 8, kNavPerCell = 4;
inline constexpr float kCellSize = 256, kHeightStep = 128;
inline constexpr uint8_t kNoVariation = 255;

struct TileGridCell_t {
    uint8_t tileSet = 0; // which of the grid's four maps with tile sets
    uint8_t isHidden = 0;
    uint8_t orientation = 0; // quarter turns
    uint8_t materialSet = 0;
    uint8_t customPathType = 0; // 0: none
    uint8_t variationId = kNoVariation;
    bool operator==(const TileGridCell_t&) const = default;
};

struct TileGridVertex_t {
    int16_t height = 0;   // in steps
    uint8_t hasWater = 0; // the ground is one step below it
    int GetGroundHeight() const { return height - (hasWater ? 1 : 0); }
    bool operator==(const TileGridVertex_t&) const = default;
};

enum TileGridEdgeFlags_t : uint8_t { TILE_EDGE_PATH = 1, TILE_EDGE_DESTRUCTION = 2 };

struct TileGridObject_t { // one that isn't 0 of prop, tree and plant, in this order
    uint8_t tileSet = 0;
    uint8_t propType = 0, plantType = 0, treeType = 0; // entries of the tile set map's lists
    uint8_t treeSize = 0;
    uint8_t rotation = 0, pitch = 0; // 2.5 and 0.625 degrees
    uint8_t variationId = kNoVariation;
    bool HasType() const { return propType || treeType || plantType; }
    bool operator==(const TileGridObject_t&) const = default;
};

enum TileGridBlendFlags_t : uint8_t { // which of them take the place of what the tile's mesh has
    BLEND_OPACITY_R = 1,
    BLEND_OPACITY_G = 2,
    BLEND_OPACITY_B = 4,
    BLEND_ALPHA = 8,
    BLEND_COLOR = 16,
    BLEND_TRANSITION = 32,
};

struct TileGridBlendSample_t {
    std::array<uint8_t, 3> opacity{};
    std::array<uint8_t, 3> color{255, 255, 255};
    std::array<uint8_t, 3> flow{10, 20, 0}, fogFlow{10, 20, 0};
    uint8_t flags = 0;
    uint8_t opacityAlpha = 128, transition = 0, path = 255;
    uint8_t grassOpacity = 255, fogOpacity = 255;
    uint8_t height = 128; // 128 is level
    bool operator==(const TileGridBlendSample_t&) const = default;
};

// What cells and objects refer to by number in a tile set map. The first type of objects in each list is "none".
struct TileSetMapInfo_t {
    std::vector<CUtlString> propTypes{"none"}, treeTypes{"none"}, plantTypes{"none"};
    // Map files don't have these. Empty: as the tile set has them now.
    std::vector<CUtlString> materialSets{}, pathTypes{};
    bool operator==(const TileSetMapInfo_t&) const = default;
};

class CDmeTrelTileGrid;

struct TileGridLayer_t {
    CUtlString name;
    int width = 0, height = 0; // in cells
    std::array<TileSetMapInfo_t, 4> tileSetMaps;
    std::vector<TileGridCell_t> cells;
    std::vector<TileGridVertex_t> vertices;
    std::vector<uint8_t> edges; // TileGridEdgeFlags_t
    std::vector<TileGridObject_t> objects;
    CSharedArray<TileGridBlendSample_t> blend; // by far the largest
    std::vector<uint8_t> navFlags;
    std::unordered_map<int, TileInstanceList_t> cellTiles, objectTiles; // what was chosen for them

    CTileGridDimensions GetGrid() const { return {width, height, {kCellSize, kCellSize}}; }
    int GetObjectWidth() const { return GetRasterWidth(kObjectsPerCell); }
    int GetBlendWidth() const { return GetRasterWidth(kBlendPerCell); }

    // Makes it empty and level, with new samples like that one.
    void Clear(int width, int height, const TileGridBlendSample_t& sample = {});
    // What is there stays in the middle. A layer that grows repeats its border.
    void Resize(int width, int height);

    // Files may lack anything, and may have more than fits.
    void LoadFromElement(const CDmeTrelTileGrid& element);
    void SaveToElement(CDmeTrelTileGrid& element) const;

private:
    int GetRasterWidth(int perCell) const { return width > 0 && height > 0 ? width * perCell + 1 : 0; }
};

// --- In map files ---------------------------------------------------------------------------------------

class CDmeTileSetMapInfo : public CDmElement {
public:
    FIELDS(CDmeTileSetMapInfo)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_PropTypes, {}, .key = "propTypes")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_TreeTypes, {}, .key = "treeTypes")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_PlantTypes, {}, .key = "plantTypes")
    END_FIELDS
};

class CDmeTrelTileGrid : public CDmElement { // one layer
public:
    FIELDS(CDmeTrelTileGrid)
    FIELD(CDmMemberVar<int>, m_nGridWidth, 0, .key = "gridWidth")
    FIELD(CDmMemberVar<int>, m_nGridHeight, 0, .key = "gridHeight")
    FIELD(CDmMemberElementArray<CDmeTileSetMapInfo>, m_TileSetMapInfo, {}, .key = "tileSetMapInfo",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberArray<int>, m_CellConfiguration, {}, .key = "cellConfiguration")
    FIELD(CDmMemberArray<int>, m_CellConfigurationByName, {}, .key = "cellConfigurationByName")
    FIELD(CDmMemberArray<int>, m_CellsTileSet, {}, .key = "cellsTileSet")
    FIELD(CDmMemberArray<bool>, m_CellsHidden, {}, .key = "cellsHidden")
    FIELD(CDmMemberArray<int>, m_CellsOrientation, {}, .key = "cellsOrientation")
    FIELD(CDmMemberArray<int>, m_CellsMaterialSet, {}, .key = "cellsMaterialSet")
    FIELD(CDmMemberArray<uint8_t>, m_CellsCustomPathType, {}, .key = "cellsCustomPathType")
    FIELD(CDmMemberArray<uint8_t>, m_CellsVariationId, {}, .key = "cellsVariationId")
    FIELD(CDmMemberArray<int>, m_VerticesHeight, {}, .key = "verticesHeight")
    FIELD(CDmMemberArray<bool>, m_VerticesWater, {}, .key = "verticesWater")
    FIELD(CDmMemberArray<bool>, m_EdgesPath, {}, .key = "edgesPath")
    FIELD(CDmMemberArray<bool>, m_EdgesDestruction, {}, .key = "edgesDestruction")
    FIELD(CDmMemberArray<int>, m_ObjectConfiguration, {}, .key = "objectConfiguration")
    FIELD(CDmMemberArray<int>, m_ObjectConfigurationByName, {}, .key = "objectConfigurationByName")
    FIELD(CDmMemberArray<int>, m_ObjectsTileSet, {}, .key = "objectsTileSet")
    FIELD(CDmMemberArray<int>, m_ObjectsPropType, {}, .key = "objectsPropType")
    FIELD(CDmMemberArray<int>, m_ObjectsPlantType, {}, .key = "objectsPlantType")
    FIELD(CDmMemberArray<int>, m_ObjectsTreeType, {}, .key = "objectsTreeType")
    FIELD(CDmMemberArray<int>, m_ObjectsTreeSize, {}, .key = "objectsTreeSize")
    FIELD(CDmMemberArray<int>, m_ObjectsRotation, {}, .key = "objectsRotation")
    FIELD(CDmMemberArray<int>, m_ObjectsPitch, {}, .key = "objectsPitch")
    FIELD(CDmMemberArray<uint8_t>, m_ObjectsVariationId, {}, .key = "objectsVariationId")
    FIELD(CDmMemberArray<Color>, m_BlendOpacity, {}, .key = "blendOpacity")
    FIELD(CDmMemberArray<Color>, m_BlendColor, {}, .key = "blendColor")
    FIELD(CDmMemberArray<Color>, m_BlendTransitionAndPath, {}, .key = "blendTransitionAndPath")
    FIELD(CDmMemberArray<uint8_t>, m_GridNavFlags, {}, .key = "gridnavFlags")
    FIELD(CDmMemberArray<uint8_t>, m_GrassOpacity, {}, .key = "grassOpacity")
    FIELD(CDmMemberArray<uint8_t>, m_FogOpacity, {}, .key = "fogOpacity")
    FIELD(CDmMemberArray<Color>, m_FlowMap, {}, .key = "flowMap")
    FIELD(CDmMemberArray<Color>, m_FogFlowMap, {}, .key = "fogFlowMap")
    FIELD(CDmMemberArray<uint8_t>, m_BlendHeight, {}, .key = "blendHeight")
    END_FIELDS
};
