#pragma once
// The nodes that show a tile at one place: a cell of a tile grid, or a face of a tile mesh.
//
//     set.Init(grid->GetTileWorld(), *grid, cell);
//     set.ShowList({.instances = {{.nodeID = tile->m_nNodeID}}}, tileObject, place);
//     set.Place(cellMatrix, cellMatrix);
//
// Each part of the tile, which are the tile itself and what its proxies have chosen, is an instance of a node in the
// map of a tile object. These are no part of the map and of its undo; they follow from the list.

#include "mapdoc/entitymodels/modelinstance.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/tileinstances/subinstance.h"
#include "mapdoc/tileinstances/tileinstancelist.h"
#include "mapdoc/tiles/tileobject.h"

class CMapTile;

// A mesh of a tile, as one sees it at one place. What it looks like there is CMapMeshBase::FindInstanceData(id).
struct ShownMesh_t {
    CMapMeshBase* mesh;
    CMapMeshBase::InstanceIDs id;
    matrix3x4_t toWorld;
};

struct ShownModel_t {
    IMapModelInstance* model;
    CUtlString view; // as the model calls it
};

class CTileInstanceSet {
public:
    CTileInstanceSet() = default;
    CTileInstanceSet(CTileInstanceSet&& other) noexcept { *this = std::move(other); }
    CTileInstanceSet& operator=(CTileInstanceSet&& other) noexcept;
    ~CTileInstanceSet() { RemoveNodes(); }

    // Where the nodes go, whom they belong to, and which of the owner's sets this is. Without a parent there is only
    // the list.
    void Init(CMapNode* parent, CMapNode& owner, int set);

    // --- What is shown --------------------------------------------------------------------------------------

    const TileInstanceList_t& GetList() const { return m_List; }
    bool IsEmpty() const { return m_Nodes.empty(); }
    CMapNode* GetTileNode() const;                       // in the map of the tile object; null when nothing is shown
    CMapTile* GetTile() const;                           // the same, if it is a tile
    CUtlVector<CMapPrefabSubInstance*> GetNodes() const; // one for each entry of the list

    std::vector<ShownMesh_t> GetMeshes() const;
    std::vector<ShownModel_t> GetModels() const;
    void ForgetLook() const; // what these have of their own here

    // The tile that the list begins with, and what its proxies choose: the same as in the list, where they can. False,
    // and nothing changes: there is no such tile.
    bool ShowList(const TileInstanceList_t& list, CMapTileObject* object, const TilePlace_t& place,
                  CUniformRandomStreamImpl* random = nullptr);
    void SetList(const TileInstanceList_t& list, CMapTileObject* object); // as it is
    void SetSuppressed(bool suppressed, CMapTileObject* object);
    void Clear();
    void RemoveNodes(); // the list stays

    // --- Where and how --------------------------------------------------------------------------------------

    // The tile itself goes to `tile`, and the rest to `place`. With a frame, all that may bend does.
    void Place(const matrix3x4_t& tile, const matrix3x4_t& place, const TileDeformFrame_t* frame = nullptr);
    const AABB_t& GetBounds() const { return m_Bounds; } // in the world, since it was placed

    void SetVisible(bool visible);
    bool IsVisible() const { return m_bVisible; }
    void SetSelectionState(int state);
    int GetSelectionState() const { return m_nSelectionState; }
    void SetTintColor(const Color& color); // beside the owner's
    const Color& GetTintColor() const { return m_TintColor; }
    void ApplyTint(); // after the owner's has changed
    // Highlights an entry of the list with all that belongs to it; 0 is the whole tile, and -1 nothing.
    void SetHighlightedInstance(int instance);

    // Copies of what is shown, as nodes of the map. Null when nothing is.
    CMapNode* CollapseToGroup(CMapNode& parent, CUtlVector<CMapNode*>* parts = nullptr) const;

private:
    void Realize(CMapTileObject* object);
    void ApplyHighlight();

    DmElementHandle_t m_hParent, m_hOwner;
    int m_nSet = -1;
    TileInstanceList_t m_List;
    std::vector<DmElementHandle_t> m_Nodes;
    AABB_t m_Bounds;
    Color m_TintColor{255, 255, 255, 255};
    int m_nSelectionState = 0, m_nHighlighted = -1;
    bool m_bVisible = true;
};

// From which tile set map the group was copied for the build; "" for others.
const char* GetMapOfCopiedTile(const CMapNode& node);

// A world for what is shown, but is no part of the map.
class CTileWorld {
public:
    CTileWorld() = default;
    CTileWorld(const CTileWorld&) = delete;

    void Open(CMapDoc* document);
    void Close();                                                                    // with all that is in it
    CMapWorld* Get() const { return g_pDataModel->GetElement<CMapWorld>(m_hWorld); } // null while it is closed
    // Unless the query wants to know more, hits are hits of the owner.
    void HitTest(CMapNode& owner, CHitTestQuery& query, const matrix3x4_t& transform) const;
    void AddBounds(const CMapNode& owner, AABB_t& world, AABB_t& local) const;
    // For rays through the map, as the owner's own geometry. Null while it is closed.
    RayTracingEnvironment* UpdateRayTraceGeometry(const CMapNode& owner);

private:
    DmElementHandle_t m_hWorld;
    std::unique_ptr<RayTracingEnvironment> m_pRayTrace; // null until somebody asks
};
