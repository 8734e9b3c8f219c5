/*
 * Resolves items to live nodes and mesh parts, and measures and describes sets of them. An item
 * holds a handle that is looked up anew at each access, so it may outlast what it refers to, and
 * Exists has to be asked before its node or part is used. GetNodes and GroupByMesh do so and drop
 * what is gone; bounds and frames are built on these two lists, with handles grouped separately.
 */
#include "mapdoc/selection/mapitem.h"

#include "mapdoc/selection/parts.h"
#include "mapdoc/selection/selectionhandles.h"
#include "polygonmesh/edgechains.h"

CMapNode* MapItem_t::GetNode() const { return g_pDataModel->GetElement<CMapNode>(node); }
// Null for a selected node even if that is a mesh, so this also tells mesh parts from other items.
CMapMesh* MapItem_t::GetMesh() const {
    const bool isPart = kind == MapItemKind::Vertex || kind == MapItemKind::Edge || kind == MapItemKind::Face;
    return isPart ? g_pDataModel->GetElement<CMapMesh>(node) : nullptr;
}
ISelectableTiles* MapItem_t::GetTiles() const {
    const bool isTile = kind == MapItemKind::Tile || kind == MapItemKind::TileObject;
    return isTile ? dynamic_cast<ISelectableTiles*>(GetNode()) : nullptr;
}

bool MapItem_t::Exists() const {
    const CMapNode* own = GetNode();
    // A node can still be found by its handle while it is in no document; it doesn't count as
    // existing then.
    if (!own || !own->GetMapDoc()) return false;
    if (kind == MapItemKind::Node) return true;
    if (const ISelectionHandles* handles = GetSelectionHandles(*this)) return handles->Exists(*own, part);
    if (const ISelectableTiles* tiles = GetTiles()) return tiles->HasTile(kind == MapItemKind::TileObject, int(part));
    const CMapMesh* mesh = GetMesh();
    if (!mesh) return false;
    const CPolygonMesh& poly = mesh->GetPolyMesh();
    // GetMesh has let only the three kinds of parts through, so what is neither vertex nor edge is
    // a face.
    return kind == MapItemKind::Vertex ? poly.IsValid(VertexHandle_t{part})
           : kind == MapItemKind::Edge ? poly.IsValid(HalfEdgeHandle_t{part})
                                       : poly.IsValid(FaceHandle_t{part});
}

bool MapItem_t::IsVisible() const {
    if (!Exists() || !GetNode()->IsVisible()) return false;
    if (const ISelectionHandles* handles = GetSelectionHandles(*this)) return handles->IsVisible(*GetNode(), part);
    const CMapMesh* mesh = GetMesh();
    // Without a mesh it is a node or a tile, for which the visibility of the node decides.
    if (!mesh) return true;
    const CPolygonMesh& poly = mesh->GetPolyMesh();
    return kind == MapItemKind::Vertex ? IsVertexVisible(poly, VertexHandle_t{part}, kHidesParts)
           : kind == MapItemKind::Edge ? IsEdgeVisible(poly, HalfEdgeHandle_t{part}, kHidesParts)
                                       : IsFaceVisible(poly, FaceHandle_t{part}, kHidesParts);
}

std::vector<MeshParts_t> GroupByMesh(std::span<const MapItem_t> items) {
    std::vector<MeshParts_t> meshes;
    std::unordered_map<DmElementHandle_t, size_t> indexes;
    for (const MapItem_t& item : items) {
        if (!item.GetMesh() || !item.Exists()) continue;
        // The index is the place that a new group would get; for a mesh already known, emplace
        // keeps the old one. Items of meshes A, B, A get 0, 1, 0, so groups stand in the order in
        // which their meshes first appear.
        const auto [found, isNew] = indexes.emplace(item.node, meshes.size());
        if (isNew) meshes.push_back({item.GetMesh(), {}, {}, {}});
        MeshParts_t& parts = meshes[found->second];
        switch (item.kind) {
        case MapItemKind::Vertex: parts.vertices.push_back({item.part}); break;
        case MapItemKind::Edge: parts.edges.push_back({item.part}); break;
        default: parts.faces.push_back({item.part});
        }
    }
    return meshes;
}

// Each vertex comes once, even if it is selected itself and also belongs to selected edges or
// faces. Moving by this list therefore moves none twice.
CUtlVector<VertexHandle_t> MeshParts_t::GetAllVertices() const {
    const CPolygonMesh& poly = mesh->GetPolyMesh();
    CUtlVector<VertexHandle_t> all;
    std::unordered_set<VertexHandle_t> seen;
    const auto add = [&](const auto& list) {
        for (const VertexHandle_t vertex : list)
            if (seen.insert(vertex).second) all.push_back(vertex);
    };
    add(vertices);
    add(FindVerticesOfEdges(poly, edges));
    add(FindVerticesOfFaces(poly, faces));
    return all;
}

// Keeps the order of the items, on which GetItemFrame relies for the first node.
std::vector<CMapNode*> GetNodes(std::span<const MapItem_t> items) {
    std::vector<CMapNode*> nodes;
    for (const MapItem_t& item : items)
        if (item.kind == MapItemKind::Node && item.Exists()) nodes.push_back(item.GetNode());
    return nodes;
}

// --- Measuring ------------------------------------------------------------------------------------------

AABB_t GetItemBounds(std::span<const MapItem_t> items, const matrix3x4_t& space) {
    AABB_t bounds;
    for (CMapNode* node : GetNodes(items)) {
        // Must come before the box is read, which could otherwise be out of date.
        node->UpdateBounds();
        const AABB_t& box = node->GetWorldBounds();
        AABB_t moved;
        // The box is moved, not the shape in it, so in a turned space the result can be larger
        // than the node. Mesh parts below are measured by their vertices instead.
        TransformAABB(space, box.m_vMinBounds, box.m_vMaxBounds, moved.m_vMinBounds, moved.m_vMaxBounds);
        bounds.AddBox(moved);
    }
    for (const HandlesOfNode_t& group : GroupHandles(items))
        for (const uint32_t number : group.numbers) bounds.AddBox(group.handles->GetBounds(*group.node, number, space));
    for (const MeshParts_t& parts : GroupByMesh(items)) {
        matrix3x4_t toSpace;
        // The mesh's own transform applies first, then `space`, since vertex positions are
        // relative to the mesh.
        ConcatTransforms(space, parts.mesh->GetTransformMatrix(), toSpace);
        for (const VertexHandle_t vertex : parts.GetAllVertices())
            bounds.AddPoint(toSpace.TransformVector(parts.mesh->GetPolyMesh().GetPosition(vertex)));
    }
    return bounds;
}

matrix3x4_t GetItemFrame(std::span<const MapItem_t> items) {
    // The first node wins over any parts; without nodes, the first island of the first mesh gives
    // the frame.
    if (const std::vector<CMapNode*> nodes = GetNodes(items); !nodes.empty()) return nodes[0]->GetTransformMatrix();
    matrix3x4_t frame;
    const std::vector<MeshParts_t> meshes = GroupByMesh(items);
    if (!meshes.empty())
        ForEachIsland(meshes[0], [&](const auto&, const matrix3x4_t& ofIsland) {
            frame = ofIsland;
            return false; // the first one is enough
        });
    return frame;
}

CUtlString DescribeItems(std::span<const MapItem_t> items, MapItemKind ofNone) {
    // Indexed by MapItemKind, so the rows must follow its order up to FirstHandle. Higher kinds
    // are all handles and share the last row.
    static constexpr const char* kNames[][2] = {{"object", "objects"},
                                                {"vertex", "vertices"},
                                                {"edge", "edges"},
                                                {"face", "faces"},
                                                {"tile", "tiles"},
                                                {"tile", "tiles"},
                                                {"component", "components"}};
    const int count = int(items.size());
    const MapItemKind kind = items.empty() ? ofNone : items[0].kind;
    if (std::ranges::any_of(items, [kind](const MapItem_t& item) { return item.kind != kind; }))
        return CUtlString::CreateFormatted("%d components", count);
    if (count == 1 && kind == MapItemKind::Node && items[0].Exists()) return items[0].GetNode()->GetDisplayName();
    // The second index picks the plural for all counts but 1, so none gives "0 objects".
    CUtlString text = CUtlString::CreateFormatted(
        "%d %s", count, kNames[std::min(int(kind), int(MapItemKind::FirstHandle))][count != 1]);
    if (kind != MapItemKind::Edge || count < 2) return text;
    // The shape is named only for edges of a single mesh, as a chain can't run from one mesh to
    // another.
    const std::vector<MeshParts_t> meshes = GroupByMesh(items);
    if (meshes.size() != 1) return text;
    switch (OrderEdgesIntoChain(meshes[0].mesh->GetPolyMesh(), meshes[0].edges)) {
    case MeshEdgeChain::Open: return text + " (list)";
    case MeshEdgeChain::Loop: return text + " (loop)";
    case MeshEdgeChain::Branched: return text + " (tree)";
    default: return text;
    }
}
