/*
 * Grows selected edges into the loops they lie on, and cuts edge or face loops down to the stretch
 * that a selection spans. FindEdgeLoops first takes closed loops that are already selected, then
 * looks for a loop through each edge left over, and at last tries the ring around a face. What it
 * finds passes through TrimEdgeLoopToSelection, which keeps a loop whole or hands it to
 * CutToSelection. Two lists collect the results: one of everything found, which also tells later
 * steps what is done, and one of the stretches that were cut.
 */
#include "mapdoc/mesh/loopselection.h"

#include "polygonmesh/edgechains.h"
#include "polygonmesh/edgeloops.h"
#include "polygonmesh/islands.h"
#include "polygonmesh/queries.h"

#include <unordered_set>

namespace {

template <class Handle> using HandleSet = std::unordered_set<Handle>;

// Each edge once, in the order in which they came.
class EdgeList {
public:
    void Add(std::span<const HalfEdgeHandle_t> edges) {
        for (const HalfEdgeHandle_t edge : edges)
            if (m_Set.insert(edge).second) m_Edges.push_back(edge);
    }
    bool Has(HalfEdgeHandle_t edge) const { return m_Set.contains(edge); }
    const CUtlVector<HalfEdgeHandle_t>& Get() const { return m_Edges; }

private:
    HandleSet<HalfEdgeHandle_t> m_Set;
    CUtlVector<HalfEdgeHandle_t> m_Edges;
};

// The result has the order of the selection, not that of the loop. CutToSelection doesn't mind,
// since it looks the handles up by their places in the loop.
template <class Handle>
CUtlVector<Handle> FindSelectedInLoop(std::span<const Handle> loop, std::span<const Handle> selected) {
    const HandleSet<Handle> inLoop(loop.begin(), loop.end());
    CUtlVector<Handle> found;
    for (const Handle handle : selected)
        if (inLoop.contains(handle)) found.push_back(handle);
    return found;
}

// An open line between its first and last selected elements; a closed one without its longest gap.
template <class Handle>
CUtlVector<Handle> CutToSelection(std::span<const Handle> loop, std::span<const Handle> selected, bool isClosed) {
    const HandleSet<Handle> isSelected(selected.begin(), selected.end());
    std::vector<size_t> places;
    for (size_t i = 0; i < loop.size(); ++i)
        if (isSelected.contains(loop[i])) places.push_back(i);
    if (places.empty()) return {};
    // The gap is [gapBegin, gapEnd) and may run past the end of the loop, where places count on
    // from loop.size(). With 8 elements, closed, and 1 and 3 selected, the gaps are [2, 3) and [4,
    // 9). The longer one goes, its place 8 being element 0, and 1, 2, 3 are kept.
    size_t gapBegin = 0, gapEnd = 0; // what lies between two selected elements, and beyond the last one
    const auto tryGap = [&](size_t begin, size_t end) {
        // Of equally long gaps the first one is taken: in a ring of 4 with 0 and 2 selected, 1
        // goes and 0, 2, 3 stay.
        if (end - begin > gapEnd - gapBegin) gapBegin = begin, gapEnd = end;
    };
    if (isClosed) {
        for (size_t i = 0; i + 1 < places.size(); ++i) tryGap(places[i] + 1, places[i + 1]);
        tryGap(places.back() + 1, loop.size() + places.front());
    } else {
        // With 2 and 5 selected of 8, this is [6, 10), which takes away 6 and 7 at the end and 0
        // and 1 at the beginning.
        gapBegin = places.back() + 1, gapEnd = loop.size() + places.front();
    }
    CUtlVector<Handle> kept;
    for (size_t i = 0; i < loop.size(); ++i) {
        const bool isInGap = (i >= gapBegin && i < gapEnd) || i + loop.size() < gapEnd;
        if (!isInGap) kept.push_back(loop[i]);
    }
    return kept;
}

// Selected edges that branch still hang together. The loop itself has to be stricter, as
// TrimEdgeLoopToSelection cuts it by the order of its edges.
bool IsOnePiece(MeshEdgeChain chain) {
    return chain == MeshEdgeChain::Open || chain == MeshEdgeChain::Loop || chain == MeshEdgeChain::Branched;
}

// The ring around the face that an edge without a loop points to.
CUtlVector<HalfEdgeHandle_t> FindFaceRing(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> chain) {
    FaceHandle_t face;
    // A single edge has two faces to choose from, and its own wins when both have as many
    // vertices. Several edges must all lie around one face, or there is no ring.
    if (chain.size() == 1) {
        const auto [own, other] = mesh.GetFacesOfEdge(chain[0]);
        face = mesh.GetFaceVertexCount(other) > mesh.GetFaceVertexCount(own) ? other : own;
    } else {
        face = FindFaceBetweenEdges(mesh, chain[0], chain[1]);
        for (const HalfEdgeHandle_t edge : chain.subspan(2))
            if (FindFaceBetweenEdges(mesh, chain[0], edge) != face) return {};
    }
    CUtlVector<HalfEdgeHandle_t> ring;
    for (const HalfEdgeHandle_t h : mesh.Loop(face)) ring.push_back(mesh.GetEdgeOfHalfEdge(h));
    // Begins the ring at the chain's first edge without changing the order around the face.
    std::ranges::rotate(ring, std::ranges::find(ring, mesh.GetEdgeOfHalfEdge(chain[0])));
    return ring;
}

} // namespace

// Handles are compared as they are, so loop and selection must name an edge by the same one of its
// halves.
TrimmedEdgeLoop TrimEdgeLoopToSelection(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> loop,
                                        std::span<const HalfEdgeHandle_t> selected) {
    const CUtlVector<HalfEdgeHandle_t> inLoop = FindSelectedInLoop(loop, selected);
    if (IsOnePiece(OrderEdgesIntoChain(mesh, inLoop))) return {{loop.begin(), loop.end()}, true};
    const MeshEdgeChain shape = OrderEdgesIntoChain(mesh, loop);
    // A loop that branches has no order to cut it by. The empty result leaves its edges to the
    // later steps of FindEdgeLoops.
    if (shape != MeshEdgeChain::Open && shape != MeshEdgeChain::Loop) return {{}, false};
    return {CutToSelection<HalfEdgeHandle_t>(loop, inLoop, shape == MeshEdgeChain::Loop), false};
}

TrimmedFaceLoop TrimFaceLoopToSelection(const CPolygonMesh& mesh, std::span<const FaceHandle_t> loop,
                                        std::span<const FaceHandle_t> selected) {
    const CUtlVector<FaceHandle_t> inLoop = FindSelectedInLoop(loop, selected);
    if (loop.size() < 2 || FindFaceIslands(mesh, inLoop).Count() == 1) return {{loop.begin(), loop.end()}, true};
    // The loop is closed when its last face shares an edge with its first.
    const bool isClosed = bool(mesh.FindEdgeBetweenFaces(loop.front(), loop.back()));
    return {CutToSelection<FaceHandle_t>(loop, inLoop, isClosed), false};
}

CUtlVector<HalfEdgeHandle_t> FindEdgeLoops(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> selected) {
    CUtlVector<HalfEdgeHandle_t> edges;
    // Both halves of an edge become one handle; otherwise the sets would take them for two edges.
    for (const HalfEdgeHandle_t edge : selected)
        if (mesh.IsValid(edge)) edges.push_back(mesh.GetEdgeOfHalfEdge(edge));
    EdgeList found, cut;
    const auto take = [&](std::span<const HalfEdgeHandle_t> loop) {
        const TrimmedEdgeLoop trimmed = TrimEdgeLoopToSelection(mesh, loop, edges);
        if (!trimmed.isWhole) cut.Add(trimmed.edges);
        found.Add(trimmed.edges);
    };
    // Loops that are complete stay as they are.
    for (const CUtlVector<HalfEdgeHandle_t>& chain : GroupEdgesIntoChains(mesh, edges))
        if (OrderEdgesIntoChain(mesh, chain) == MeshEdgeChain::Loop) found.Add(chain);

    for (const HalfEdgeHandle_t edge : edges) {
        // Covered by a loop taken before, whole or cut, since a cut keeps all selected edges of
        // its loop.
        if (found.Has(edge)) continue;
        const CUtlVector<HalfEdgeHandle_t> loop =
            IsOpenEdge(mesh, edge) ? FindOpenEdgeLoop(mesh, edge).value_or(CUtlVector<HalfEdgeHandle_t>())
                                   : FindEdgeLoop(mesh, edge);
        // A loop of one edge adds nothing, so that edge is left for the ring around its face.
        if (loop.Count() > 1) take(loop);
    }

    // The rest goes around its face, unless it touches a loop.
    CUtlVector<HalfEdgeHandle_t> all;
    for (const HalfEdgeHandle_t edge : edges)
        if (!found.Has(edge)) all.push_back(edge);
    if (!all.empty()) {
        // What was found is grouped along with the rest, so that an edge touching a loop ends up
        // in one chain with it and is passed over. Rings found on the way count too: the opposite
        // edge of a face is done once the first one's ring has been cut to both.
        all.insert(all.end(), found.Get().begin(), found.Get().end());
        for (const CUtlVector<HalfEdgeHandle_t>& chain : GroupEdgesIntoChains(mesh, all)) {
            if (std::ranges::any_of(chain, [&](HalfEdgeHandle_t edge) { return found.Has(edge); })) continue;
            if (const CUtlVector<HalfEdgeHandle_t> ring = FindFaceRing(mesh, chain); !ring.empty()) take(ring);
        }
    }
    // As soon as one loop was cut, the stretches alone are the result, and loops found whole are
    // dropped.
    return cut.Get().empty() ? found.Get() : cut.Get();
}
