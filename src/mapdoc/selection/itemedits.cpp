/*
 * Carries out edits on a mixed list of items: whole nodes, parts of meshes, and handles that nodes
 * provide. The functions split such a list with GetNodes, GroupByMesh and GroupHandles and treat
 * each group in its own way. Matrices come in world space and are brought into a mesh's space just
 * before its vertices are written. Where both a node and its parts are selected, moving leaves the
 * parts out, and deleting and snapping have rules of their own. Handles mostly do the work
 * themselves through ISelectionHandles.
 */
#include "mapdoc/selection/itemedits.h"

#include "mapdoc/mesh/materials.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/selection/parts.h"
#include "mapdoc/selection/selectionhandles.h"
#include "mapdoc/visibility/visibilitymgr.h"
#include "morv0/logging.h"
#include "polygonmesh/edits.h"
#include "polygonmesh/facepolygons.h"

#include <ranges>

// --- Moving ---------------------------------------------------------------------------------------------

static void TransformNode(CMapNode& node, const matrix3x4_t& matrix) {
    node.DoTransform(KMatrixFrom3x4(matrix));
    node.OnNodeChanged(MAPNODE_TRANSFORMED);
}

static void TransformVertices(CMapMesh& mesh, std::span<const VertexHandle_t> vertices, const matrix3x4_t& matrix) {
    // Vertex positions are stored in the mesh's space, so the world matrix is converted for this
    // mesh first.
    TransformPositions(mesh.GetPolyMesh(), vertices, mesh.WorldToLocalTransform(matrix));
}

static void TransformHandles(const HandlesOfNode_t& group, const matrix3x4_t& matrix) {
    group.handles->Transform(*group.node, group.numbers, matrix);
    group.node->OnNodeChanged(MAPNODE_CHANGED);
}

// Users also select parts of a selected node. These go with it.
static MapItems_t LeaveOutPartsOfNodes(std::span<const MapItem_t> items) {
    const std::vector<CMapNode*> nodes = GetNodes(items);
    const std::unordered_set<const CMapNode*> whole(nodes.begin(), nodes.end());
    MapItems_t moved(items.begin(), items.end());
    // With mesh M and one of its faces selected, only M stays in the list. Otherwise the face
    // would move with M and then once more by itself.
    std::erase_if(
        moved, [&](const MapItem_t& item) { return item.kind != MapItemKind::Node && whole.contains(item.GetNode()); });
    return moved;
}

void TransformItems(std::span<const MapItem_t> items, const matrix3x4_t& matrix) {
    const MapItems_t moved = LeaveOutPartsOfNodes(items);
    for (CMapNode* node : GetNodes(moved)) TransformNode(*node, matrix);
    for (const HandlesOfNode_t& group : GroupHandles(moved)) TransformHandles(group, matrix);
    for (const MeshParts_t& parts : GroupByMesh(moved)) TransformVertices(*parts.mesh, parts.GetAllVertices(), matrix);
}

void TransformEachItem(std::span<const MapItem_t> items, std::span<const matrix3x4_t> matrices) {
    // Items and matrices belong together by index, and a surplus on either side is ignored. Of an
    // item that is listed twice, the first matrix counts, because emplace doesn't replace.
    items = items.first(std::min(items.size(), matrices.size()));
    std::unordered_map<MapItem_t, matrix3x4_t> ofItems;
    for (size_t i = 0; i < items.size(); ++i) ofItems.emplace(items[i], matrices[i]);
    // This looks up the matrix by the item that the node converts to.
    for (CMapNode* node : GetNodes(items)) TransformNode(*node, ofItems.at(*node));
    for (const MeshParts_t& parts : GroupByMesh(LeaveOutPartsOfNodes(items))) {
        std::vector<matrix3x4_t> inMesh;
        // The matrices must be in the order of parts.vertices, as the two lists are applied side
        // by side.
        for (const VertexHandle_t vertex : parts.vertices)
            inMesh.push_back(parts.mesh->WorldToLocalTransform(ofItems.at({*parts.mesh, vertex})));
        if (!inMesh.empty()) ApplyTransformsToVertices(parts.mesh->GetPolyMesh(), parts.vertices, inMesh);
    }
}

void TransformItems(std::span<const MapItem_t> items, const TransformOperation_t& operation) {
    const matrix3x4_t matrix = operation.GetMatrix();
    // One matrix for everything, so the items keep their places relative to one another. A local
    // operation instead works in the frame of each node, or of each connected piece of a mesh.
    if (!operation.isLocal) return TransformItems(items, matrix);
    const MapItems_t moved = LeaveOutPartsOfNodes(items);
    for (CMapNode* node : GetNodes(moved)) TransformNode(*node, TransformInFrame(matrix, node->GetTransformMatrix()));
    for (const HandlesOfNode_t& group : GroupHandles(moved))
        TransformHandles(group, TransformInFrame(matrix, group.node->GetTransformMatrix()));
    for (const MeshParts_t& parts : GroupByMesh(moved)) {
        // Faces that move along their normals have no common matrix. Only the z of the move is
        // used, as the distance.
        if (operation.alongNormals && operation.kind == TransformOperation_t::Move && !parts.faces.empty()) {
            OffsetFacesAlongNormal(parts.mesh->GetPolyMesh(), parts.faces, operation.move.z);
            continue;
        }
        // All pieces are measured before one of them moves.
        std::vector<std::pair<CUtlVector<VertexHandle_t>, matrix3x4_t>> moves;
        ForEachIsland(parts, [&](const auto& island, const matrix3x4_t& frame) {
            moves.emplace_back(FindVerticesOf(parts.mesh->GetPolyMesh(), island), TransformInFrame(matrix, frame));
            return true;
        });
        // What two pieces share moves once: with a face rather than by itself.
        std::unordered_set<VertexHandle_t> done;
        // Backwards, the pieces made of faces come before single vertices. If vertex 5 is selected
        // by itself and also belongs to a selected face, the face's piece enters it in the set
        // first, and the piece of the vertex alone ends up empty.
        for (auto& [vertices, move] : moves | std::views::reverse) {
            std::erase_if(vertices, [&](VertexHandle_t vertex) { return !done.insert(vertex).second; });
            TransformVertices(*parts.mesh, vertices, move);
        }
    }
}

// --- The grid -------------------------------------------------------------------------------------------

namespace {

// The size must be above zero, as Snap divides by it. SnapItemsToGrid checks this and fills in
// fromWorld.
struct Grid {
    float size;
    matrix3x4_t toWorld, fromWorld;

    // Halves go up, so that what is as wide as the grid stays so.
    Vector Snap(const Vector& point) const { // in the grid's space
        // With size 8, an edge from -4 to 4 goes to 0 and 8 and is still 8 wide. Rounding halves
        // away from zero would make it 16.
        const auto snap = [this](float value) { return std::floor(value / size + 0.5f) * size; };
        return {snap(point.x), snap(point.y), snap(point.z)};
    }
    matrix3x4_t MakeMove(const Vector& offset) const { // in the world
        matrix3x4_t move;
        // An offset is a difference between points, so it is only rotated. Transforming it as a
        // point would add the grid's origin.
        move.SetColumn(3, toWorld.RotateVector(offset));
        return move;
    }
};

// The mesh may be the real one or a trial copy. Both matrices hold only as long as the mesh's own
// transform stays the same.
struct MeshOnGrid {
    CPolygonMesh& mesh;
    const Grid& grid;
    matrix3x4_t toGrid, toLocal; // from and to the mesh's space

    Vector GetPosition(VertexHandle_t vertex) const { return toGrid.TransformVector(mesh.GetPosition(vertex)); }
};

} // namespace

static void SnapVertices(const MeshOnGrid& on, const std::vector<VertexHandle_t>& vertices) {
    std::vector<Vector> positions;
    // Positions stay in grid space and in the order of the vertices until toLocal takes them back
    // to the mesh.
    for (const VertexHandle_t vertex : vertices) positions.push_back(on.grid.Snap(on.GetPosition(vertex)));
    SetVertexPositions(on.mesh, vertices, on.toLocal, positions);
}

// Each edge comes to lie on the line through the grid point that is nearest to its first end, along the axis that it
// runs along most. Edges that share a vertex pull at one another; a few rounds settle that.
static void SnapEdges(const MeshOnGrid& on, const std::vector<HalfEdgeHandle_t>& edges) {
    bool changed = true;
    // There are at most as many rounds as edges, because edges that pull against each other might
    // never come to rest. A round without a change ends it sooner.
    for (size_t round = 0; changed && round < edges.size(); ++round) {
        changed = false;
        for (const HalfEdgeHandle_t edge : edges) {
            const auto [start, end] = GetEdgeEndPositions(on.mesh, edge, on.toGrid);
            const Vector delta = end - start, size{std::abs(delta.x), std::abs(delta.y), std::abs(delta.z)};
            // Z wins only if it is longer than both others, and x only if it is longer than y. A
            // delta of (3, 3, 1) therefore gives y, and (2, 0, 2) gives x.
            const int axis = size.z > std::max(size.x, size.y) ? 2 : size.x > size.y ? 0 : 1;
            // Both ends get the snapped start, then their own coordinate along the axis back. With
            // size 8, an edge from (1, 2, 3) to (20, 3, 3) runs along x and becomes (1, 0, 0) to
            // (20, 0, 0). It is straightened, but its length along the axis isn't snapped.
            Vector positions[2]{on.grid.Snap(start), on.grid.Snap(start)};
            positions[0][axis] = start[axis];
            positions[1][axis] = end[axis];
            // Without this tolerance, rounding errors would count as changes and use up all the
            // rounds.
            if ((positions[0] - start).Length() <= 0.001f && (positions[1] - end).Length() <= 0.001f) continue;
            const auto [a, b] = on.mesh.GetEdgeVertices(edge);
            const VertexHandle_t vertices[]{a, b};
            SetVertexPositions(on.mesh, vertices, on.toLocal, positions);
            changed = true;
        }
    }
}

// The vertices of faces that touch, be it at a corner. If these moved apart, they would be skewed.
static std::vector<CUtlVector<VertexHandle_t>> FindTouchingPieces(const CPolygonMesh& mesh,
                                                                  const std::vector<FaceHandle_t>& faces) {
    std::unordered_map<VertexHandle_t, size_t> pieceOf;
    // Faces that meet only at a corner share no edge, but their edges share a vertex. Islands of
    // edges therefore join what islands of faces would keep apart.
    const CUtlVector<CUtlVector<HalfEdgeHandle_t>> outlines = FindEdgeIslands(mesh, FindEdgesOfFaces(mesh, faces));
    for (size_t i = 0; i < outlines.size(); ++i)
        for (const VertexHandle_t vertex : FindVerticesOfEdges(mesh, outlines[int(i)])) pieceOf[vertex] = i;
    std::vector<CUtlVector<VertexHandle_t>> pieces(outlines.size());
    // A corner between two face islands enters its piece twice. That does no harm in SnapFaces,
    // where both entries start at the same position and get the same offset.
    for (const CUtlVector<FaceHandle_t>& island : FindFaceIslands(mesh, faces))
        for (const VertexHandle_t vertex : FindVerticesOfFaces(mesh, island)) pieces[pieceOf[vertex]].push_back(vertex);
    return pieces;
}

// Moves each piece as a whole, by the smallest offset that brings one of its vertices onto the
// grid. With size 8 and vertices at x = 1 and x = 6, the offsets are -1 and 2, so the piece goes
// to 0 and 5 and keeps its shape.
static void SnapFaces(const MeshOnGrid& on, const std::vector<FaceHandle_t>& faces) {
    for (const CUtlVector<VertexHandle_t>& vertices : FindTouchingPieces(on.mesh, faces)) {
        std::vector<Vector> positions;
        std::optional<Vector> shortest;
        for (const VertexHandle_t vertex : vertices) {
            const Vector position = positions.emplace_back(on.GetPosition(vertex));
            const Vector offset = on.grid.Snap(position) - position;
            if (!shortest || offset.Length() < shortest->Length()) shortest = offset;
        }
        // A piece with a vertex on the grid already has a zero offset and stays where it is.
        if (!shortest || *shortest == Vector()) continue;
        for (Vector& position : positions) position += *shortest;
        SetVertexPositions(on.mesh, vertices, on.toLocal, positions);
    }
}

// Returns the vertices that are left.
static CUtlVector<VertexHandle_t> SnapParts(const MeshOnGrid& on, const MeshParts_t& parts) {
    // Gathered before anything moves, so that the merge at the end considers the vertices of all
    // these parts, whichever step has moved them.
    const CUtlVector<VertexHandle_t> vertices = parts.GetAllVertices();
    if (!parts.vertices.empty()) SnapVertices(on, parts.vertices);
    if (!parts.edges.empty()) SnapEdges(on, parts.edges);
    if (!parts.faces.empty()) SnapFaces(on, parts.faces);
    // Snapping can put several vertices on one grid point, and these become one here.
    return MergeVerticesWithinDistance(on.mesh, vertices, {.distance = 0.001f}).vertices;
}

static bool CanBeSeen(const CPolygonMesh& mesh) {
    return std::ranges::any_of(mesh.GetAllFaces(), [&](FaceHandle_t face) {
        const CUtlVector<Vector> corners = GetFaceVertexPositions(mesh, face);
        Vector area;
        // Adds up the cross products of a fan around the first corner. The length of the sum is
        // twice the area, so a unit square gives 1 + 1 = 2. One face above the limit is enough for
        // the mesh to count as visible.
        for (int i = 2; i < corners.Count(); ++i)
            area += CrossProduct(corners[i - 1] - corners[0], corners[i] - corners[0]);
        return area.Length() > 0.001f;
    });
}

MapItems_t SnapItemsToGrid(std::span<const MapItem_t> items, float gridSize, const matrix3x4_t& gridToWorld) {
    MapItems_t left(items.begin(), items.end());
    Grid grid{gridSize, gridToWorld, {}};
    // Written as a negation so that NaN is refused too. Without a usable size or an invertible
    // matrix, nothing moves and the items come back unchanged.
    if (!(gridSize > 0) || !MatrixInverseGeneral(gridToWorld, grid.fromWorld)) return left;
    if (const std::vector<CMapNode*> nodes = GetNodes(items); !nodes.empty()) {
        // The first node decides the move for all, which keeps the distances between them. With
        // size 8 and origins at x = 5 and x = 9, both move by 3, to 8 and 12.
        const Vector origin = grid.fromWorld.TransformVector(nodes[0]->GetOrigin());
        const matrix3x4_t move = grid.MakeMove(grid.Snap(origin) - origin);
        for (CMapNode* node : nodes) TransformNode(*node, move);
    }
    for (const MeshParts_t& parts : GroupByMesh(items)) {
        // These are worked out after the nodes have moved, so that a mesh among them is measured
        // in its new place.
        matrix3x4_t toGrid, toLocal;
        // Reads from right to left: from the mesh to the world, then from the world to the grid.
        // The other matrix goes the opposite way.
        ConcatTransforms(grid.fromWorld, parts.mesh->GetTransformMatrix(), toGrid);
        ConcatTransforms(parts.mesh->GetInverseTransformMatrix(), grid.toWorld, toLocal);
        // Snapping may flatten a small mesh completely, so it is tried on a copy first. The real
        // mesh is touched only if the copy still has a face with some area.
        CPolygonMesh trial = parts.mesh->GetPolyMesh(); // its parts have the same handles
        SnapParts({trial, grid, toGrid, toLocal}, parts);
        if (!CanBeSeen(trial)) {
            Warning("Mesh \"%s\" is too small for this grid and stays as it is.\n", parts.mesh->GetName());
            continue;
        }
        const CUtlVector<VertexHandle_t> vertices =
            SnapParts({parts.mesh->GetPolyMesh(), grid, toGrid, toLocal}, parts);
        // Only where nothing but vertices was selected are the items replaced by the vertices that
        // the merge has left. Selected edges and faces keep their items, as far as these still
        // exist at the end.
        if (!parts.edges.empty() || !parts.faces.empty()) continue;
        // Of vertices that have become one, that may be a new one.
        std::erase_if(left, [&](const MapItem_t& item) { return item.GetMesh() == parts.mesh; });
        AppendItems(left, *parts.mesh, vertices);
    }
    // Snapping and merging may have removed parts, and their items must not be handed back.
    std::erase_if(left, [](const MapItem_t& item) { return !item.Exists(); });
    return left;
}

// --- Deleting and copying -------------------------------------------------------------------------------

// Below the heir, or the nearest node above it that takes the child.
static void MoveBelow(CMapNode& child, CMapNode* heir) {
    while (heir && !heir->AddChild(&child) && !heir->IsWorld()) heir = heir->GetParent();
}

// What the user has put below a mesh that goes stays.
static void LeaveChildren(const CMapMesh& gone, CMapNode* heir) {
    for (CMapNode* child : gone.GetChildNodes()) MoveBelow(*child, heir);
}

void DeleteItems(CMapDoc& document, std::span<const MapItem_t> items) {
    // Both lists are taken before any part is removed, while the items still describe what is
    // there.
    const std::vector<MeshParts_t> meshes = GroupByMesh(items);
    const std::vector<CMapNode*> nodes = GetNodes(items);
    std::vector<CMapNode*> gone = nodes;
    for (const MeshParts_t& parts : meshes) {
        CPolygonMesh& mesh = parts.mesh->GetPolyMesh();
        {
            // The guard lives only in this block, so it has ended before the face count is read
            // and before nodes are deleted.
            const CPolygonMeshChangeGuard change(mesh, "DeleteItems");
            for (const FaceHandle_t face : parts.faces) RemoveFace(mesh, face, true);
            for (const HalfEdgeHandle_t edge : parts.edges) RemoveEdge(mesh, edge, true);
            for (const VertexHandle_t vertex : parts.vertices) RemoveVertex(mesh, vertex, true);
        }
        // A mesh that still has faces stays. One that is itself selected is in the list already,
        // and its children aren't moved out.
        if (mesh.GetFaceCount() > 0 || std::ranges::count(nodes, parts.mesh)) continue;
        LeaveChildren(*parts.mesh, parts.mesh->GetParent());
        gone.push_back(parts.mesh);
    }
    // A node goes as well if its handles report so after the deletion.
    for (const HandlesOfNode_t& group : GroupHandles(items))
        if (group.handles->Delete(*group.node, group.numbers)) gone.push_back(group.node);
    document.DeleteNodes(gone);
}

CUtlVector<CMapNode*> CopyItems(CMapDoc& document, std::span<const MapItem_t> items, CMapNode* parent,
                                const Vector& displacement) {
    CUtlVector<CMapNode*> copies = document.CloneObjects(GetNodes(items), parent, 0, nullptr, displacement);
    for (const MeshParts_t& parts : GroupByMesh(items)) {
        // Only faces can be copied out of a mesh. Selected edges or vertices alone yield no copy.
        if (parts.faces.empty()) continue;
        // The whole mesh is cloned and then cut down to the selected faces, so the copy starts
        // with everything else that the clone takes over.
        CMapNode* const source[] = {parts.mesh};
        const CUtlVector<CMapNode*> copy = document.CloneObjects(source, parent);
        auto* mesh = copy.empty() ? nullptr : ElementCast<CMapMesh>(copy[0]);
        if (!mesh) continue;
        // The user has selected faces, not what hangs below the mesh, so the cloned children go.
        document.DeleteNodes(mesh->GetChildNodes());
        // Handles name the same faces in a copy.
        const std::unordered_set<FaceHandle_t> kept(parts.faces.begin(), parts.faces.end());
        const CPolygonMeshChangeGuard change(mesh->GetPolyMesh(), "CopyItems");
        for (const FaceHandle_t face : mesh->GetPolyMesh().GetAllFaces())
            if (!kept.contains(face)) RemoveFace(mesh->GetPolyMesh(), face, true);
        copies.push_back(mesh);
    }
    // A kind of handle that returns no copy adds nothing to the result.
    for (const HandlesOfNode_t& group : GroupHandles(items))
        if (CMapNode* copy = group.handles->Copy(document, *group.node, group.numbers, parent)) copies.push_back(copy);
    return copies;
}

// --- Hiding ---------------------------------------------------------------------------------------------

static constexpr struct {
    // Rows are found by the number of the HideReason and must stay in the order of that enum.
    int ofNode;
    uint32_t ofFace;
} kHideFlags[] = {{CVisibilityMgr::HIDDEN_BY_USER, MAPFACE_HIDDEN_TOO}, {4, MAPFACE_HIDDEN}};

static void SetNodeHidden(CMapNode& node, bool hidden, int bits) {
    const CMapRootElement* root = node.GetRootElement();
    CVisibilityMgr* visibility = root ? root->m_VisibilityMgr.Get() : nullptr;
    if (!visibility) return;
    // Changes just the given bits, so a node that is hidden for another reason as well stays
    // hidden. Flags of 5 become 1 when bit 4 is taken away. Without a root or its visibility
    // manager, nothing happens.
    const int flags = visibility->GetHiddenFlags(&node);
    visibility->SetHiddenFlags(&node, hidden ? flags | bits : flags & ~bits);
}

bool CanHideItem(const MapItem_t& item) {
    // Handles decide for themselves. Of the rest, nodes and faces can be hidden, while edges and
    // vertices can't.
    const ISelectionHandles* handles = GetSelectionHandles(item);
    return handles ? handles->CanHide() : item.kind == MapItemKind::Node || item.kind == MapItemKind::Face;
}

void SetItemsHidden(std::span<const MapItem_t> items, bool hidden, HideReason reason) {
    for (CMapNode* node : GetNodes(items)) SetNodeHidden(*node, hidden, kHideFlags[int(reason)].ofNode);
    for (const MeshParts_t& parts : GroupByMesh(items))
        SetFaceFlags(parts.mesh->GetPolyMesh(), parts.faces, kHideFlags[int(reason)].ofFace, hidden);
    for (const HandlesOfNode_t& group : GroupHandles(items))
        group.handles->SetHidden(*group.node, group.numbers, hidden, reason);
}

void ShowAllItems(CMapWorld& world, HideReason reason) {
    ForEachSelectionHandles([&](ISelectionHandles& handles) { handles.ShowAll(world, reason); });
    const auto [nodeBits, faceBits] = kHideFlags[int(reason)];
    // Worlds shown inside this one are skipped, so what is hidden in them stays hidden.
    for (CMapNode* node : world.GetAllChildren(MAPWALK_SKIP_WORLDS)) {
        SetNodeHidden(*node, false, nodeBits);
        if (auto* mesh = ElementCast<CMapMesh>(node))
            if (const auto faces = GetFacesWithFlags(mesh->GetPolyMesh(), faceBits); !faces.empty())
                SetFaceFlags(mesh->GetPolyMesh(), faces, faceBits, false);
    }
}

// --- Meshes ---------------------------------------------------------------------------------------------

static std::optional<std::string> ReplaceName(std::string_view name, const MaterialReplacement_t& replacement) {
    const std::string_view search = replacement.search;
    // The comparison returns zero when the names are equal, so a nonzero result means no
    // replacement.
    if (replacement.match == MaterialReplacement_t::WholeName)
        return K_stricmp_fast(name, search) ? std::nullopt : std::optional<std::string>(replacement.replacement);
    // An empty search text must find nothing, or every material would be replaced.
    const size_t found = search.empty() ? std::string_view::npos : K_stristr_fast(name, search);
    if (found == std::string_view::npos) return {};
    // Here a partial match replaces the whole name. With "walls/brick_red", search "brick" and
    // replacement "stone", this gives "stone", while the last line gives "walls/stone_red".
    if (replacement.match == MaterialReplacement_t::PartOfName) return replacement.replacement;
    return std::string(name).replace(found, search.size(), replacement.replacement);
}

ReplacedMaterials_t ReplaceMaterials(std::span<const MapItem_t> items, const MaterialReplacement_t& replacement) {
    ReplacedMaterials_t replaced;
    const auto replace = [&](CMapMesh& mesh, const std::unordered_set<FaceHandle_t>* selected) {
        // Meshes outside the active edit scope are left alone even if they are among the items or
        // below them. Hidden ones take part only on request.
        if (!mesh.IsInActiveEditScope() || (!mesh.IsVisible() && !replacement.hiddenMeshesToo)) return;
        // Taken first: new names change the list of materials.
        std::vector<std::pair<CUtlVector<FaceHandle_t>, std::string>> changes;
        const CPolygonMesh& poly = mesh.GetPolyMesh();
        for (int i = 0; i < poly.GetMaterialCount(); ++i) {
            const std::optional<std::string> name = ReplaceName(poly.GetMaterialName(i), replacement);
            CUtlVector<FaceHandle_t> faces = name ? GetFacesWithMaterial(poly, i) : CUtlVector<FaceHandle_t>();
            if (selected) std::erase_if(faces, [&](FaceHandle_t face) { return !selected->contains(face); });
            if (!faces.empty()) changes.emplace_back(std::move(faces), *name);
        }
        // As the faces were collected beforehand, each list gets its new name once in this pass.
        // When "brick" becomes "brick2", the new name contains the search text again, but isn't
        // looked at.
        for (const auto& [faces, name] : changes) {
            AssignMaterialToFaces(mesh.GetPolyMesh(), faces, name.c_str());
            replaced.faces += faces.Count();
        }
        // Adds one for a mesh with at least one change, however many materials changed in it.
        replaced.meshes += !changes.empty();
    };
    for (const MeshParts_t& parts : GroupByMesh(items)) {
        // An empty set isn't the same as null. A mesh of which only edges or vertices are selected
        // gets an empty set and keeps its materials, while null takes all faces.
        const std::unordered_set<FaceHandle_t> selected(parts.faces.begin(), parts.faces.end());
        replace(*parts.mesh, &selected);
    }
    for (CMapNode* node : GetNodes(items)) {
        if (auto* mesh = ElementCast<CMapMesh>(node)) replace(*mesh, nullptr);
        for (CMapMesh* mesh : node->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS)) replace(*mesh, nullptr);
    }
    return replaced;
}

// Each mesh takes in those after it that it can merge with, and a null marks one that is used up.
// If A can't merge with B but can with C, then A takes C, and A and B are left.
std::vector<CMapMesh*> MergeMeshNodes(CMapDoc& document, std::span<CMapMesh* const> meshes) {
    std::vector<CMapMesh*> open(meshes.begin(), meshes.end()), left;
    for (size_t i = 0; i < open.size(); ++i) {
        if (!open[i]) continue;
        for (size_t j = i + 1; j < open.size(); ++j) {
            if (!open[j] || open[j] == open[i] || !open[i]->MergeMesh(*open[j], false)) continue;
            // If the mesh that stays lies below the one that goes, it must get out first.
            // Otherwise it would be deleted along with it, or LeaveChildren would try to put it
            // below itself.
            if (open[i]->HasAncestor(open[j])) MoveBelow(*open[i], open[j]->GetParent());
            LeaveChildren(*open[j], open[i]);
            // The slot is emptied as the node is deleted, so that neither loop uses the pointer
            // again.
            document.DeleteNode(std::exchange(open[j], nullptr));
        }
        left.push_back(open[i]);
    }
    return left;
}
