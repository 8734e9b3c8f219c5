#pragma once
// What a user can select in a map: a node, a vertex, an edge or a face of a mesh, a tile of a grid or an object on it.
// A list may hold all of them.
//
//     std::vector<MapItem_t> items = GetPartsOfNodes(nodes, MapItemKind::Face);
//     TransformItems(FindAdjacentItems(items), matrix);
//
// Items are plain values. One whose node or part is gone is left out by everything here.

#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/selectabletiles.h"

// Those from FirstHandle on are an editing tool's own: selectionhandles.h.
enum class MapItemKind : uint8_t { Node, Vertex, Edge, Face, Tile, TileObject, FirstHandle };

struct MapItem_t {
    DmElementHandle_t node{};
    MapItemKind kind = MapItemKind::Node;
    // The handle in the mesh, of edges their canonical half-edge; or the number that its grid or tool gives it.
    uint32_t part = 0;

    MapItem_t() = default;
    MapItem_t(const CMapNode& own) : node(own.GetHandle()) {}
    MapItem_t(const CMapMesh& mesh, VertexHandle_t v) : node(mesh.GetHandle()), kind(MapItemKind::Vertex), part(v.id) {}
    MapItem_t(const CMapMesh& mesh, HalfEdgeHandle_t h)
        : node(mesh.GetHandle()), kind(MapItemKind::Edge), part(mesh.GetPolyMesh().GetEdgeOfHalfEdge(h).id) {}
    MapItem_t(const CMapMesh& mesh, FaceHandle_t f) : node(mesh.GetHandle()), kind(MapItemKind::Face), part(f.id) {}
    MapItem_t(const CMapNode& grid, bool isObject, int index)
        : node(grid.GetHandle()), kind(isObject ? MapItemKind::TileObject : MapItemKind::Tile), part(uint32_t(index)) {}
    MapItem_t(const CMapNode& own, MapItemKind handle, uint32_t number)
        : node(own.GetHandle()), kind(handle), part(number) {}
    bool operator==(const MapItem_t&) const = default;

    CMapNode* GetNode() const; // null when it is gone
    CMapMesh* GetMesh() const; // that it is a part of; null for others
    ISelectableTiles* GetTiles() const;
    bool Exists() const; // in a map
    bool IsVisible() const;
};

template <> struct std::hash<MapItem_t> {
    size_t operator()(const MapItem_t& item) const {
        return std::hash<DmElementHandle_t>()(item.node) * 0x9e3779b97f4a7c15 + item.part * 4 + size_t(item.kind);
    }
};

using MapItems_t = std::vector<MapItem_t>;

// The selected parts of one mesh.
struct MeshParts_t {
    CMapMesh* mesh;
    std::vector<VertexHandle_t> vertices;
    std::vector<HalfEdgeHandle_t> edges;
    std::vector<FaceHandle_t> faces;

    // Of all kinds together, each once.
    CUtlVector<VertexHandle_t> GetAllVertices() const;
};
// In the order in which the meshes first appear.
std::vector<MeshParts_t> GroupByMesh(std::span<const MapItem_t> items);
std::vector<CMapNode*> GetNodes(std::span<const MapItem_t> items); // the nodes themselves, not those of parts

// --- Finding others -------------------------------------------------------------------------------------

// Of the meshes among the nodes and below them. Hidden faces aren't among them.
MapItems_t GetPartsOfNodes(std::span<CMapNode* const> nodes, MapItemKind kind);

enum class MapItemConversion {
    Inside = 1,   // what lies between selected parts alone
    Touching = 2, // also what has only a corner there
    Boundary = 3, // of an area of faces
};
// Nothing for what can't be told, such as the faces on a boundary.
std::optional<MapItems_t> ConvertItems(std::span<const MapItem_t> items, MapItemKind kind,
                                       MapItemConversion conversion);

// With the given ones. Nodes have those beside them that CMapNode::GetLinkedNodes names.
MapItems_t FindAdjacentItems(std::span<const MapItem_t> items);
MapItems_t FindConnectedItems(std::span<const MapItem_t> items); // parts of meshes, as far as it goes
// Those at the edge of the selection. None of a mesh, or of the linked nodes, where that would be all of them.
MapItems_t FindBorderItems(std::span<const MapItem_t> items);
// The lines of edges, vertices and faces that the items lie on, or the stretches between them.
MapItems_t FindLoopsOfItems(std::span<const MapItem_t> items);
// As far beyond the newest item as that is from the one before it, along a loop through both.
std::optional<MapItem_t> FindNextItem(const MapItem_t& previous, const MapItem_t& newest);

// --- Measuring ------------------------------------------------------------------------------------------

// Not valid without items. The matrix leads from the world.
AABB_t GetItemBounds(std::span<const MapItem_t> items, const matrix3x4_t& space = g_MatrixIdentity);
// Where handles for moving them are drawn: the origin of the first node, or the frame of the first piece of a mesh.
matrix3x4_t GetItemFrame(std::span<const MapItem_t> items);
// "4 edges (loop)". The kind is that of items that there could be.
CUtlString DescribeItems(std::span<const MapItem_t> items, MapItemKind ofNone = MapItemKind::Node);
