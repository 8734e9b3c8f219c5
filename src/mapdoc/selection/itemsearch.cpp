// Finds other items from those that are selected.

#include "mapdoc/mesh/loopselection.h"
#include "mapdoc/selection/parts.h"
#include "mapdoc/selection/selectionhandles.h"
#include "polygonmesh/edgeloops.h"

// --- All parts ------------------------------------------------------------------------------------------

static void AppendAllParts(MapItems_t& items, const CMapMesh& mesh, MapItemKind kind) {
    const CPolygonMesh& poly = mesh.GetPolyMesh();
    if (kind == MapItemKind::Vertex) AppendItems(items, mesh, poly.GetAllVertices());
    if (kind == MapItemKind::Edge) AppendItems(items, mesh, poly.GetAllEdges());
    // Only faces are tested for visibility here; vertices and edges go in as the mesh lists them.
    if (kind == MapItemKind::Face)
        for (const FaceHandle_t face : poly.GetAllFaces())
            if (IsFaceVisible(poly, face, kHidesParts)) items.emplace_back(mesh, face);
}

// A mesh may be reached twice, by itself and from a selected node above it, so `seen` lets its
// parts in once. Null entries are skipped, and a kind other than vertex, edge or face gives an
// empty list.
MapItems_t GetPartsOfNodes(std::span<CMapNode* const> nodes, MapItemKind kind) {
    MapItems_t items;
    std::unordered_set<const CMapNode*> seen;
    const auto add = [&](CMapNode* node) {
        const auto* mesh = ElementCast<CMapMesh>(node);
        if (mesh && seen.insert(mesh).second) AppendAllParts(items, *mesh, kind);
    };
    for (CMapNode* node : nodes) {
        if (!node) continue;
        add(node);
        for (CMapNode* child : node->GetAllChildren(MAPWALK_SKIP_WORLDS)) add(child);
    }
    return items;
}

// --- Other kinds ----------------------------------------------------------------------------------------

// Keeps the parts for which so many of the given ones count.
template <class Part, class Test>
static void AppendCounted(MapItems_t& items, const CMapMesh& mesh, std::span<const Part> parts,
                          std::span<const int> counts, const Test& isWanted) {
    // The lists run in parallel: counts[i] says how many of the given parts led to parts[i], so
    // both must come from the same Find call.
    for (size_t i = 0; i < parts.size(); ++i)
        if (isWanted(parts[i], counts[i])) items.emplace_back(mesh, parts[i]);
}

// Parts that already are of the wanted kind are kept; the others go through a Find function, which
// also counts how many of them led to each result, and the conversion decides which counts are
// enough. `counts` is filled anew each time, so the AppendCounted that reads it has to come before
// the next Find.
static MapItems_t ConvertParts(const MeshParts_t& parts, MapItemKind kind, MapItemConversion conversion) {
    using enum MapItemConversion;
    const CMapMesh& mesh = *parts.mesh;
    const CPolygonMesh& poly = mesh.GetPolyMesh();
    MapItems_t items;
    CUtlVector<int> counts;
    if (kind == MapItemKind::Vertex) {
        AppendItems(items, mesh, parts.vertices);
        AppendItems(items, mesh, FindVerticesOfEdges(poly, parts.edges));
        const CUtlVector<VertexHandle_t> ofFaces = FindVerticesOfFaces(poly, parts.faces, &counts);
        // For the boundary, a vertex stays if a face around it isn't selected or if it lies at an
        // open edge. An inner vertex of a grid with 2 of its 4 faces selected stays (2 < 4); with
        // all 4 it goes. A vertex at the corner of the grid has 1 of 1, and stays only by the
        // second test.
        AppendCounted<VertexHandle_t>(items, mesh, ofFaces, counts, [&](VertexHandle_t vertex, int count) {
            return conversion != Boundary || count < poly.GetFacesConnectedToVertex(vertex).Count() ||
                   poly.CountOpenOutgoingHalfEdges(vertex) > 0;
        });
    } else if (kind == MapItemKind::Edge) {
        AppendItems(items, mesh, parts.edges);
        const CUtlVector<HalfEdgeHandle_t> ofVertices = FindEdgesOfVertices(poly, parts.vertices, &counts);
        // A count of 2 means that both ends are selected. Without Inside, one end is enough.
        AppendCounted<HalfEdgeHandle_t>(items, mesh, ofVertices, counts, [&](HalfEdgeHandle_t, int count) {
            return conversion != Inside || count == 2;
        });
        const CUtlVector<HalfEdgeHandle_t> ofFaces = FindEdgesOfFaces(poly, parts.faces, &counts);
        // An edge between two selected faces is counted twice and isn't part of the boundary. Two
        // neighbouring quads have 7 edges: the 6 outer ones count 1 and stay, the common one
        // counts 2 and goes.
        AppendCounted<HalfEdgeHandle_t>(items, mesh, ofFaces, counts, [&](HalfEdgeHandle_t, int count) {
            return conversion != Boundary || count == 1;
        });
    } else {
        // Serves for vertices and for edges, as a face has as many of one as of the other. With
        // Inside, a quad with 3 selected corners is left out (3 of 4). Faces that were selected
        // already don't pass through this test.
        const auto isWanted = [&](FaceHandle_t face, int count) {
            return IsFaceVisible(poly, face, kHidesParts) &&
                   (conversion != Inside || count == poly.GetFaceVertexCount(face));
        };
        AppendItems(items, mesh, parts.faces);
        const CUtlVector<FaceHandle_t> ofVertices = FindFacesOfVertices(poly, parts.vertices, &counts);
        AppendCounted<FaceHandle_t>(items, mesh, ofVertices, counts, isWanted);
        const CUtlVector<FaceHandle_t> ofEdges = FindFacesOfEdges(poly, parts.edges, &counts);
        AppendCounted<FaceHandle_t>(items, mesh, ofEdges, counts, isWanted);
    }
    return items;
}

// No value means that the conversion doesn't apply, which differs from an empty list: Boundary
// needs nothing but faces, and a target other than faces. An empty selection passes the test for
// faces.
std::optional<MapItems_t> ConvertItems(std::span<const MapItem_t> items, MapItemKind kind,
                                       MapItemConversion conversion) {
    MapItems_t converted;
    const std::vector<CMapNode*> nodes = GetNodes(items);
    const bool areFaces =
        std::ranges::all_of(items, [](const MapItem_t& item) { return item.kind == MapItemKind::Face; });
    if (conversion == MapItemConversion::Boundary && (!areFaces || kind == MapItemKind::Face)) return {};
    if (kind == MapItemKind::Node) {
        for (CMapNode* node : nodes) converted.emplace_back(*node);
        // Parts turn into the mesh that holds them, one item for each mesh however many of its
        // parts are selected.
        for (const MeshParts_t& parts : GroupByMesh(items)) converted.emplace_back(*parts.mesh);
        return converted;
    }
    converted = GetPartsOfNodes(nodes, kind);
    for (const MeshParts_t& parts : GroupByMesh(items)) {
        const MapItems_t ofMesh = ConvertParts(parts, kind, conversion);
        converted.insert(converted.end(), ofMesh.begin(), ofMesh.end());
    }
    return converted;
}

// --- Neighbours -----------------------------------------------------------------------------------------

using Vertices = std::span<const VertexHandle_t>;
using Edges = std::span<const HalfEdgeHandle_t>;
using Faces = std::span<const FaceHandle_t>;

// The result may repeat vertices and may hold some of the given ones. Who needs each of them once
// has to filter, as FindConnected does with `seen`.
static CUtlVector<VertexHandle_t> FindAdjacent(const CPolygonMesh& mesh, Vertices vertices) {
    CUtlVector<VertexHandle_t> adjacent;
    for (const VertexHandle_t vertex : vertices)
        for (const HalfEdgeHandle_t h : mesh.Ring(vertex)) adjacent.push_back(mesh.GetHalfEdgeVertex(h));
    return adjacent;
}
static CUtlVector<HalfEdgeHandle_t> FindAdjacent(const CPolygonMesh& mesh, Edges edges) {
    return FindEdgesOfVertices(mesh, FindVerticesOfEdges(mesh, edges));
}
// Here a common corner is enough. FindConnected and IsAtBorder go by common edges for faces and
// don't use this one.
static CUtlVector<FaceHandle_t> FindAdjacent(const CPolygonMesh& mesh, Faces faces) {
    return FindFacesOfVertices(mesh, FindVerticesOfFaces(mesh, faces));
}

static void AppendAdjacentHandles(MapItems_t& found, const MapItem_t& item) {
    const ISelectionHandles* handles = item.Exists() ? GetSelectionHandles(item) : nullptr;
    const MapItems_t adjacent = handles ? handles->GetAdjacent(item) : MapItems_t();
    found.insert(found.end(), adjacent.begin(), adjacent.end());
}

// Goes one step outwards and keeps the given items at the front. Nodes lead to those linked with
// them, handles to what their ISelectionHandles names, and mesh parts to parts of the same kind in
// the same mesh.
MapItems_t FindAdjacentItems(std::span<const MapItem_t> items) {
    MapItems_t found(items.begin(), items.end());
    for (const CMapNode* node : GetNodes(items))
        for (const CMapNode* linked : node->GetLinkedNodes()) found.emplace_back(*linked);
    for (const MapItem_t& item : items) AppendAdjacentHandles(found, item);
    for (const MeshParts_t& parts : GroupByMesh(items))
        ForEachKind(parts, [&](const auto& ofKind) {
            AppendItems(found, *parts.mesh, FindAdjacent(parts.mesh->GetPolyMesh(), ofKind));
        });
    return found;
}

// Spreads in waves until one adds nothing. `found` is result and queue in one: what lies from
// `begin` on is the newest wave. From the middle of the vertices a-b-c-d-e the waves are {c}, {b,
// d} and {a, e}; then only seen ones turn up, `begin` equals the size and the loop ends.
template <class Part> static std::vector<Part> FindConnected(const CPolygonMesh& mesh, const std::vector<Part>& parts) {
    std::vector<Part> found = parts;
    std::unordered_set<Part> seen(parts.begin(), parts.end());
    for (size_t begin = 0; begin < found.size();) {
        // A copy, since `add` appends to `found` and may move its storage while the wave is being
        // read.
        const std::vector<Part> newest(found.begin() + begin, found.end());
        begin = found.size();
        const auto add = [&](const auto& next) {
            for (const Part part : next)
                if (seen.insert(part).second) found.push_back(part);
        };
        if constexpr (std::is_same_v<Part, FaceHandle_t>)
            add(FindFacesAdjacentToFaces(mesh, newest, false)); // a common corner isn't enough
        else
            add(FindAdjacent(mesh, newest));
    }
    return found;
}

static MapItems_t FindConnectedHandles(std::span<const MapItem_t> items) {
    MapItems_t found(items.begin(), items.end());
    std::erase_if(found, [](const MapItem_t& item) { return !GetSelectionHandles(item); });
    std::unordered_set<MapItem_t> seen(found.begin(), found.end());
    // By index, because push_back may move the items. The list grows while it is walked, so
    // handles found here are asked for their neighbours in turn.
    for (size_t i = 0; i < found.size(); ++i) {
        MapItems_t adjacent;
        AppendAdjacentHandles(adjacent, found[i]);
        for (const MapItem_t& next : adjacent)
            if (seen.insert(next).second) found.push_back(next);
    }
    return found;
}

// The given items come first, in their order; what follows can repeat them, since both searches
// begin with what they started from. Links between nodes aren't followed here, unlike in
// FindAdjacentItems.
MapItems_t FindConnectedItems(std::span<const MapItem_t> items) {
    MapItems_t found = FindConnectedHandles(items);
    found.insert(found.begin(), items.begin(), items.end());
    for (const MeshParts_t& parts : GroupByMesh(items))
        ForEachKind(parts, [&](const auto& ofKind) {
            AppendItems(found, *parts.mesh, FindConnected(parts.mesh->GetPolyMesh(), ofKind));
        });
    return found;
}

// Faces have their own overload so that only edges count: one that touches an unselected face just
// at a corner isn't at the border. At an open edge the other face is an invalid handle, which
// isn't in the selection, so the rim of the mesh is a border too.
static bool IsAtBorder(const CPolygonMesh& mesh, FaceHandle_t face, const std::unordered_set<FaceHandle_t>& selected) {
    return std::ranges::any_of(FindEdgesOfFaces(mesh, std::span(&face, 1)), [&](HalfEdgeHandle_t edge) {
        return !selected.contains(mesh.GetOtherFaceOfEdge(edge, face)); // there may be none
    });
}
template <class Part>
static bool IsAtBorder(const CPolygonMesh& mesh, Part part, const std::unordered_set<Part>& selected) {
    return std::ranges::any_of(FindAdjacent(mesh, std::span<const Part>(&part, 1)),
                               [&](Part other) { return !selected.contains(other); });
}

// Those with the fewest links inside the selection.
static MapItems_t FindBorderNodes(const std::vector<CMapNode*>& nodes) {
    std::unordered_map<const CMapNode*, int> links; // of those that have any
    const std::unordered_set<const CMapNode*> selected(nodes.begin(), nodes.end());
    for (const CMapNode* node : nodes)
        for (const CMapNode* linked : node->GetLinkedNodes()) {
            // Enters the node at 0, so that one to which no selected node links has the lowest
            // count. Nodes without links in either direction never get in.
            links.try_emplace(node);
            if (selected.contains(linked)) ++links[linked];
        }
    int fewest = INT_MAX;
    for (const auto& [node, count] : links) fewest = std::min(fewest, count);
    MapItems_t border;
    for (const CMapNode* node : nodes)
        if (const auto found = links.find(node); found != links.end() && found->second == fewest)
            border.emplace_back(*node);
    // If all have the same count, there is no border. Mutual links in a row A-B-C give 1, 2, 1, so
    // A and C are returned; in a ring each has 2, and nothing is.
    return border.size() < links.size() ? border : MapItems_t();
}

static MapItems_t FindBorderHandles(std::span<const MapItem_t> items) {
    const std::unordered_set<MapItem_t> selected(items.begin(), items.end());
    MapItems_t border;
    size_t count = 0;
    for (const MapItem_t& item : items) {
        MapItems_t adjacent;
        AppendAdjacentHandles(adjacent, item);
        // Only items with handles count in the comparison at the end, so that other items in the
        // selection don't make it look as if some handle lay inside.
        count += GetSelectionHandles(item) != nullptr;
        if (std::ranges::any_of(adjacent, [&](const MapItem_t& next) { return !selected.contains(next); }))
            border.push_back(item);
    }
    return border.size() < count ? border : MapItems_t();
}

MapItems_t FindBorderItems(std::span<const MapItem_t> items) {
    MapItems_t border = FindBorderNodes(GetNodes(items));
    for (const MapItem_t& handle : FindBorderHandles(items)) border.push_back(handle);
    for (const MeshParts_t& parts : GroupByMesh(items))
        ForEachKind(parts, [&]<class Part>(const std::vector<Part>& ofKind) {
            const std::unordered_set<Part> selected(ofKind.begin(), ofKind.end());
            std::vector<Part> found;
            for (const Part part : ofKind)
                if (IsAtBorder(parts.mesh->GetPolyMesh(), part, selected)) found.push_back(part);
            // A kind of which every part is at the border adds nothing. Inside a large grid, 3 x 3
            // selected faces give the outer 8, while of 2 x 2 all 4 are at the border and none is
            // given.
            if (found.size() < ofKind.size()) AppendItems(border, *parts.mesh, found);
        });
    return border;
}

// --- Loops ----------------------------------------------------------------------------------------------

template <class Part> struct Sequence {
    // In the order of the walk. When closed, the last one is followed by the first, which isn't
    // repeated at the end.
    std::vector<Part> parts;
    bool isClosed = false;
};

// Runs across the edge to the next face, and on from its opposite side.
static Sequence<FaceHandle_t> FindFaceStrip(const CPolygonMesh& mesh, FaceHandle_t start, HalfEdgeHandle_t across) {
    // Ends at an open edge, where there is no edge to go on from, or at a face seen before.
    // `start` isn't in `seen` at first, so a walk that comes round has `start` as its last face,
    // by which the code below knows that the strip is closed.
    const auto walk = [&](HalfEdgeHandle_t edge) {
        std::vector<FaceHandle_t> faces;
        std::unordered_set<FaceHandle_t> seen;
        for (FaceHandle_t face = start; edge;) {
            face = mesh.GetOtherFaceOfEdge(edge, face);
            if (!mesh.IsValid(face) || !seen.insert(face).second) break;
            faces.push_back(face);
            if (face == start) break;
            edge = mesh.GetEdgeAcrossFace(face, edge);
        }
        return faces;
    };
    std::vector<FaceHandle_t> forward = walk(across);
    if (!forward.empty() && forward.back() == start) {
        // Brings `start` to the front: b, c, d, start becomes start, b, c, d.
        std::ranges::rotate(forward, forward.end() - 1);
        return {forward, true};
    }
    // An open strip is walked to the other side as well. That part runs away from `start`, so it
    // is reversed: y, x and b, c give x, y, start, b, c.
    std::vector<FaceHandle_t> strip = walk(mesh.GetEdgeAcrossFace(start, across));
    std::ranges::reverse(strip);
    strip.push_back(start);
    strip.insert(strip.end(), forward.begin(), forward.end());
    return {strip, false};
}

// The strips through pairs of selected faces. A single face runs in no direction.
static std::vector<FaceHandle_t> FindLoops(const CPolygonMesh& mesh, const std::vector<FaceHandle_t>& faces) {
    std::vector<FaceHandle_t> whole, cut;
    std::unordered_set<FaceHandle_t> done;
    for (const FaceHandle_t face : faces) {
        // With an odd number of sides no edge has an opposite one. Faces covered by an earlier
        // strip are skipped, so that it isn't added again.
        if (done.contains(face) || mesh.GetFaceVertexCount(face) % 2 != 0) continue;
        for (const HalfEdgeHandle_t edge : FindEdgesOfFaces(mesh, std::span(&face, 1))) {
            const std::vector<FaceHandle_t> strip = FindFaceStrip(mesh, face, edge).parts;
            const auto isOther = [&](FaceHandle_t other) { return other != face && std::ranges::count(faces, other); };
            // The first edge whose strip meets another selected face sets the direction, and the
            // break below leaves it at that one strip for this face.
            if (std::ranges::none_of(strip, isOther)) continue;
            const TrimmedFaceLoop trimmed = TrimFaceLoopToSelection(mesh, strip, faces);
            std::vector<FaceHandle_t>& list = trimmed.isWhole ? whole : cut;
            list.insert(list.end(), trimmed.faces.begin(), trimmed.faces.end());
            done.insert(trimmed.faces.begin(), trimmed.faces.end());
            break;
        }
    }
    // One cut strip is enough to leave out all the whole ones.
    return cut.empty() ? whole : cut;
}

static CUtlVector<HalfEdgeHandle_t> FindLoops(const CPolygonMesh& mesh, const std::vector<HalfEdgeHandle_t>& edges) {
    return FindEdgeLoops(mesh, edges);
}
// Vertices take the way over the edges between them, so a single vertex gives nothing.
static CUtlVector<VertexHandle_t> FindLoops(const CPolygonMesh& mesh, const std::vector<VertexHandle_t>& vertices) {
    return FindVerticesOfEdges(mesh, FindEdgeLoops(mesh, FindEdgesBetweenVertices(mesh, vertices)));
}

MapItems_t FindLoopsOfItems(std::span<const MapItem_t> items) {
    MapItems_t found;
    for (const MeshParts_t& parts : GroupByMesh(items))
        ForEachKind(parts, [&](const auto& ofKind) {
            AppendItems(found, *parts.mesh, FindLoops(parts.mesh->GetPolyMesh(), ofKind));
        });
    return found;
}

// --- The next one ---------------------------------------------------------------------------------------

static std::vector<Sequence<FaceHandle_t>> FindSequences(const CPolygonMesh& mesh, FaceHandle_t face) {
    // Opposite edges of a quad give the same strip in both directions. FindNext can use either, as
    // it counts from the previous part to the newest.
    std::vector<Sequence<FaceHandle_t>> sequences;
    for (const HalfEdgeHandle_t edge : FindEdgesOfFaces(mesh, std::span(&face, 1)))
        sequences.push_back(FindFaceStrip(mesh, face, edge));
    return sequences;
}

static std::vector<Sequence<HalfEdgeHandle_t>> FindSequences(const CPolygonMesh& mesh, HalfEdgeHandle_t edge) {
    const CUtlVector<HalfEdgeHandle_t> ring = FindEdgeRing(mesh, edge), loop = FindEdgeLoops(mesh, std::span(&edge, 1));
    std::vector<Sequence<HalfEdgeHandle_t>> sequences;
    if (ring.Count() > 1) {
        // The ring is closed if the face between its ends leads from the first edge straight to
        // the last. Two edges on either side of one quad would pass this too, hence the count
        // above 2.
        const FaceHandle_t between = FindFaceBetweenEdges(mesh, ring.front(), ring.back());
        const HalfEdgeHandle_t opposite = mesh.GetEdgeAcrossFace(between, ring.front());
        sequences.push_back({{ring.begin(), ring.end()}, ring.Count() > 2 && opposite == ring.back()});
    }
    // Two edges in a row have a common vertex anyway; only from 3 on does one between the first
    // and the last mean that the loop is closed.
    if (loop.Count() > 1)
        sequences.push_back({{loop.begin(), loop.end()},
                             loop.Count() > 2 && bool(mesh.FindVertexSharedByEdges(loop.front(), loop.back()))});
    return sequences;
}

static std::vector<Sequence<VertexHandle_t>> FindSequences(const CPolygonMesh& mesh, VertexHandle_t vertex) {
    std::vector<Sequence<VertexHandle_t>> sequences;
    for (const HalfEdgeHandle_t edge : FindEdgesOfVertices(mesh, std::span(&vertex, 1))) {
        const CUtlVector<HalfEdgeHandle_t> loop = FindEdgeLoops(mesh, std::span(&edge, 1));
        if (loop.empty()) continue;
        std::vector<VertexHandle_t> vertices;
        const auto [a, b] = mesh.GetEdgeVertices(loop[0]);
        // The walk has to begin at the end of the first edge that the second one doesn't share.
        // For the edges (1,2), (3,2), (3,4) the shared vertex is 2, so it begins at 1, and each
        // edge then adds its other end: 1, 2, 3, 4. A closed loop comes back to its first vertex,
        // which is taken off again below.
        const VertexHandle_t shared = loop.Count() > 1 ? mesh.FindVertexSharedByEdges(loop[0], loop[1]) : b;
        vertices.push_back(shared == a ? b : a);
        for (const HalfEdgeHandle_t next : loop) {
            const auto [start, end] = mesh.GetEdgeVertices(next);
            vertices.push_back(vertices.back() == start ? end : start);
        }
        const bool isClosed = vertices.front() == vertices.back();
        if (isClosed) vertices.pop_back();
        sequences.push_back({vertices, isClosed});
    }
    return sequences;
}

template <class Part> static std::optional<MapItem_t> FindNext(const CMapMesh& mesh, Part previous, Part newest) {
    for (const Sequence<Part>& sequence : FindSequences(mesh.GetPolyMesh(), previous)) {
        const std::vector<Part>& parts = sequence.parts;
        const auto a = std::ranges::find(parts, previous), b = std::ranges::find(parts, newest);
        if (a == parts.end() || b == parts.end()) continue;
        // As far beyond the newest as that is from the previous: places 2 and 4 lead to 6. Signed,
        // since going backwards can pass below 0.
        const int64_t count = int64_t(parts.size()), next = 2 * (b - parts.begin()) - (a - parts.begin());
        // The first sequence that holds both decides; past its open end no other one is tried.
        if (!sequence.isClosed && (next < 0 || next >= count)) return {};
        // Wraps around a closed sequence, also from below 0. With 8 parts, places 1 and 0 give -1,
        // which becomes 7; places 0 and 7, a step back across the seam, give 14, which becomes 6.
        const MapItem_t item(mesh, parts[size_t((next % count + count) % count)]);
        return item.IsVisible() ? std::optional(item) : std::nullopt;
    }
    return {};
}

// GetMesh is null for all but vertices, edges and faces, so the default below can only be a face.
// Both must be of one mesh, as part numbers mean nothing across meshes.
std::optional<MapItem_t> FindNextItem(const MapItem_t& previous, const MapItem_t& newest) {
    const bool areOfOneMesh = previous.node == newest.node && previous.kind == newest.kind;
    if (!areOfOneMesh || !previous.GetMesh() || !previous.Exists() || !newest.Exists()) return {};
    const CMapMesh& mesh = *newest.GetMesh();
    switch (newest.kind) {
    case MapItemKind::Vertex: return FindNext<VertexHandle_t>(mesh, {previous.part}, {newest.part});
    case MapItemKind::Edge: return FindNext<HalfEdgeHandle_t>(mesh, {previous.part}, {newest.part});
    default: return FindNext<FaceHandle_t>(mesh, {previous.part}, {newest.part});
    }
}
