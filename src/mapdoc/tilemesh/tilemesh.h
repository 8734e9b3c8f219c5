#pragma once
// A mesh whose faces carry tiles.
//
//     mesh->SetTileSetFile(0, "maps/tilesets/walls.kmap");
//     mesh->ChooseTiles(faces, TilePick::Next);
//
// Each face has one of the node's maps with tile sets, and shows a tile of the set "base" there. Faces that change look
// for tiles again and keep theirs where it still fits.

#include "mapdoc/tileinstances/tileinstanceset.h"
#include "mapdoc/tilemesh/tilefaces.h"
#include "mapdoc/tilesetmaps/tilesetmaps.h"

class CMapTileMesh;

// The data of the faces as maps keep it, with an entry in the first four for each face.
class CDmeTileMesh : public CDmElement {
public:
    FIELDS(CDmeTileMesh)
    FIELD(CDmMemberArray<int>, m_FaceIds, {}, .key = "faceIds")
    FIELD(CDmMemberArray<int>, m_TileSetAssignments, {}, .key = "tileSetAssignments")
    FIELD(CDmMemberArray<int>, m_MaterialSetAssignments, {}, .key = "materialSetAssignments")
    FIELD(CDmMemberArray<Color>, m_FaceTintColors, {}, .key = "faceTintColors")
    FIELD(CDmMemberArray<int>, m_TileConfiguration, {}, .key = "tileConfiguration")
    // Pairs of names and values, by their places in the strings. -1 ends those of a face.
    FIELD(CDmMemberArray<int>, m_PropertyNames, {}, .key = "propertyNameIndices")
    FIELD(CDmMemberArray<int>, m_PropertyValues, {}, .key = "propertyValueIndices")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_PropertyStrings, {}, .key = "propertyStrings")
    END_FIELDS
};

struct TileMeshFace_t {
    int tileSet = 0;     // which of the node's maps
    int materialSet = 0; // 0: the tiles' own materials
    Color tint{255, 255, 255, 255};
    std::vector<TilePropertyPair_t> properties{}; // what the user asks of its tile
    TileInstanceList_t tiles{};                   // as they were chosen; others may stand in for what is missing
    int rotation = 0;                             // of the tile, in quarter turns
    bool isMirrored = false;

    const char* GetProperty(const char* name) const;       // null when there is none
    void SetProperty(const char* name, const char* value); // null takes it away
};

// The properties of one face, for property panels:
//
//     CTileMeshFace properties(*mesh, face);
//     CUtlVector<IBaseToolAttr*> attributes;
//     properties.GetAttributes(properties.GetPath(), attributes);
class CTileMeshFace final : public IToolAttr_Table {
public:
    CTileMeshFace() = default;
    CTileMeshFace(CMapTileMesh& mesh, FaceHandle_t face);

    FIELDS(CTileMeshFace)
    PROP(Color, "tintColor", GetTintColor, SetTintColor, .label = "Tint Color", .notStored = true)
    END_ROOT

    ToolAttrPath GetPath();
    Color GetTintColor() const;
    void SetTintColor(const Color& color); // nothing happens when the mesh or the face is gone
    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;

private:
    CMapTileMesh* GetMesh() const;
    DmElementHandle_t m_hMesh;
    FaceHandle_t m_Face;
};

class CMapTileMesh : public CMapMesh, public IMapTileOwner {
public:
#define TILE_SET_FILE(i)                                                                                               \
    PROP(CUtlString,                                                                                                   \
         "Tile Set File " #i,                                                                                          \
         GetTileSetFile##i,                                                                                            \
         SetTileSetFile##i,                                                                                            \
         .label = "Tile Set File " #i,                                                                                 \
         .notStored = true,                                                                                            \
         .editor = EDIT_RESOURCE,                                                                                      \
         .editorArgument = "kmap, *extraFilterString=tileset")
    FIELDS(CMapTileMesh)
    PROP(bool, "Not a Vis Contributor", GetVisExclude, SetVisExclude, .label = "Not a Vis Contributor",
         .notStored = true)
    PROP(Color, "tintColor", GetTintColor, SetTintColor, .label = "Tint Color", .notStored = true)
    FIELD(CDmMemberVar<float>, m_flTileHeightScale, 1, .key = "tileHeightScale", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_TileSetMapNames, {}, .key = "tileSetMapNames",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberElement<CDmeTileMesh>, m_TileMeshData, {}, .key = "tileMeshData",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW) // only while the file is written and read
    PROP(float, "Tile height scale", GetTileHeightScale, SetTileHeightScale, .label = "Tile height scale",
         .notStored = true)
    TILE_SET_FILE(0)
    TILE_SET_FILE(1)
    TILE_SET_FILE(2)
    TILE_SET_FILE(3)
    TILE_SET_FILE(4)
    TILE_SET_FILE(5)
    TILE_SET_FILE(6)
    TILE_SET_FILE(7)
    TILE_SET_FILE(8)
    TILE_SET_FILE(9)
    TILE_SET_FILE(10)
    TILE_SET_FILE(11)
    TILE_SET_FILE(12)
    TILE_SET_FILE(13)
    TILE_SET_FILE(14)
    TILE_SET_FILE(15)
    END_FIELDS
#undef TILE_SET_FILE

    bool GetVisExclude() const { return m_bVisExclude; }
    void SetVisExclude(const bool& exclude) { Set(&CMapMesh::m_bVisExclude, exclude); }
    Color GetTintColor() const { return m_TintColor; }
    void SetTintColor(const Color& color) { Set(&CMapMesh::m_TintColor, color); }
    float GetTileHeightScale() const { return m_flTileHeightScale; }
    void SetTileHeightScale(const float& scale) { m_flTileHeightScale = scale; }
    const char* GetTileSetFile(int index) const; // "" when there is none
    void SetTileSetFile(int index, const char* path);
#define TILE_SET_FILE(i)                                                                                               \
    CUtlString GetTileSetFile##i() const { return GetTileSetFile(i); }                                                 \
    void SetTileSetFile##i(const CUtlString& path) { SetTileSetFile(i, path.c_str()); }
    // clang-format off
    TILE_SET_FILE(0) TILE_SET_FILE(1) TILE_SET_FILE(2) TILE_SET_FILE(3) TILE_SET_FILE(4) TILE_SET_FILE(5)
    TILE_SET_FILE(6) TILE_SET_FILE(7) TILE_SET_FILE(8) TILE_SET_FILE(9) TILE_SET_FILE(10) TILE_SET_FILE(11)
    TILE_SET_FILE(12) TILE_SET_FILE(13) TILE_SET_FILE(14) TILE_SET_FILE(15)
    // clang-format on
#undef TILE_SET_FILE

        // --- Faces ------------------------------------------------------------------------------------------------

        const TileMeshFace_t& GetFace(FaceHandle_t face) const; // as a new one when nothing is known of it
    const CTileInstanceSet* GetTiles(FaceHandle_t face) const;  // null when it shows none
    // Changes what the faces are asked for, as one step of the user. Another tile set brings its own materials.
    void ChangeFaces(std::span<const FaceHandle_t> faces, const std::function<void(TileMeshFace_t&)>& change);
    void ChooseTiles(std::span<const FaceHandle_t> faces, TilePick how);
    // A part of the face's tile with all that belongs to it; 0 is the whole tile, and -1 nothing.
    void HighlightTile(FaceHandle_t face, int part);

    std::optional<CMapInstance*> FindTilePart(std::span<const int> placeAndProxies, int shown) const override;
    std::vector<int> GetTilePartIDs(int set, int item) const override; // the place is the face's record

    // As older maps have them beside the mesh.
    void LoadFaces(const CDmeTileMesh& element);

    bool MergeMesh(const CMapMesh& other, bool weld) override;
    void OnFaceSelected(FaceHandle_t face, bool selected) override;
    CUtlString GetDisplayName() const override { return "Tile Mesh"; }
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void PostCloneFixup(CMapNode& clone, const CloneMap& clones) const override;
    void RefreshAfterLoadOrUndo() override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnInstancePathsChanged() override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void InvalidateRenderables() override;
    bool AreCoveredFacesHidden() const override; // while tiles are shown
    CMapWorld* GetTileWorld() const override { return m_TileWorld.Get(); }
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    RayTracingEnvironment* UpdateRayTraceGeometry(const CMapInstancePath& view) override;
    void PreSaveToFile() override;
    void PostSaveToFile() override;
    void PostLoadFromFile() override;
    void ProcessResources(IMapResourceReplacementTable& table) override;
    void PrepareForCompile() override; // puts copies beside the mesh in place of the tiles

private:
    void OnMeshBeginChange(CPolygonMeshChangeScope& change) override;
    void OnMeshChangeComplete(CPolygonMeshChangeScope& change) override;
    CMapTileObject* GetTileObject(int index) const;
    CMapTileSet* GetTileSet(int index) const;
    // Shows what was chosen, as far as the tile set has it now. Edits choose anew where they have to.
    void UpdateFaces(std::span<const FaceHandle_t> faces, std::optional<TilePick> edit = {});
    void UpdateFace(FaceHandle_t face, std::optional<TilePick> edit);
    const TileInstanceList_t& GetShownTiles(FaceHandle_t face) const; // as they were chosen, while there are none
    bool AreTilesVisible(FaceHandle_t face) const;
    int GetTileSelectionState(FaceHandle_t face) const {
        return m_SelectedFaces.contains(face) ? 1 : GetSelectionState();
    }
    void PlaceFace(FaceHandle_t face);
    void UpdateTileWorld(); // it is moved, hidden, coloured and selected with the mesh
    void CloseTiles();      // and what they come from
    void ApplyMaterialSet(const TileMeshFace_t& face, const CTileInstanceSet& tiles) const;
    void SaveFaces(CDmeTileMesh& element) const;
    void RenameStoredPlaces(std::span<const FaceHandle_t> before) const;

    std::unordered_map<FaceHandle_t, TileMeshFace_t> m_Faces;
    std::unordered_map<FaceHandle_t, CTileInstanceSet> m_Tiles;
    std::unordered_set<FaceHandle_t> m_SelectedFaces;
    std::vector<std::unique_ptr<CTileSetMapUse>> m_TileSetMaps; // while it is in a document
    CTileWorld m_TileWorld;
    matrix3x4_t m_PlacedAt;                 // where the node was when its tiles were placed
    bool m_bIsInTile = false;               // itself, which decides about the maps that it can use
    CUtlVector<FaceHandle_t> m_FacesBefore; // the change that is under way
};

// Of older maps: meshes with the data of their faces beside them. They become tile meshes when an editor opens the map.
class CMapTileMeshGroup : public CMapGroup {
public:
    FIELDS(CMapTileMeshGroup)
    FIELD(CDmMemberElementArray<CDmeTileMesh>, m_TileMeshData, {}, .key = "tileMeshData",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW) // each names its mesh in "meshNodeId"
    END_FIELDS

    void OnAddedToMapDoc(CMapDoc* document) override;
    void CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) override;
};
