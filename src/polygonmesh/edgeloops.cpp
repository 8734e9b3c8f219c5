/*
 * Follows lines of edges through a mesh from half-edge to half-edge. For loops and rings, a lambda
 * gives the step that tells the two apart, WalkAlong repeats it, and FindLine joins the walks in
 * both directions. Boundaries need no such step: half-edges without a face are linked to each
 * other, so the next one is still on the boundary.
 */
#include "polygonmesh/edgeloops.h"

#include "remaining.h"

// --- Loops and rings ---

namespace {

struct Walk {
    CUtlVector<HalfEdgeHandle_t> halfEdges; // from the first on
    bool isClosed = false;                  // it came back to the first
};

// The step returns an invalid handle where the line ends. The limit on the count also stops a walk
// that is caught in a cycle without the first half-edge.
template <class Step> Walk WalkAlong(const CPolygonMesh& mesh, HalfEdgeHandle_t first, Step step) {
    Walk walk;
    if (!mesh.IsValid(first)) return walk;
    // No line passes an edge more than once in each direction.
    HalfEdgeHandle_t h = first;
    do {
        walk.halfEdges.push_back(h);
        h = step(h);
    } while (h && h != first && walk.halfEdges.Count() < mesh.GetHalfEdgeCount());
    walk.isClosed = h == first && walk.halfEdges.Count() >= 2;
    return walk;
}

// A closed line begins at the start and follows its direction. An open one runs from its far end behind the start,
// through the start, to the other end.
template <class Step>
CUtlVector<HalfEdgeHandle_t> FindLine(const CPolygonMesh& mesh, HalfEdgeHandle_t start, Step step) {
    const Walk ahead = WalkAlong(mesh, start, step);
    CUtlVector<HalfEdgeHandle_t> line;
    if (!ahead.isClosed) {
        // This walk leaves from the other half of the same edge, so its number 0 is the start
        // again and is skipped. Behind = o, x, y and ahead = s, a, b give y, x, s, a, b.
        const Walk behind = WalkAlong(mesh, mesh.GetOppositeHalfEdge(start), step);
        for (int i = behind.halfEdges.Count(); --i >= 1;) line.push_back(mesh.GetEdgeOfHalfEdge(behind.halfEdges[i]));
    }
    for (HalfEdgeHandle_t h : ahead.halfEdges) line.push_back(mesh.GetEdgeOfHalfEdge(h));
    return line;
}

} // namespace

CUtlVector<HalfEdgeHandle_t> FindEdgeLoop(const CPolygonMesh& mesh, HalfEdgeHandle_t start, int maxValence) {
    return FindLine(mesh, start, [&](HalfEdgeHandle_t h) -> HalfEdgeHandle_t {
        const int edges = mesh.GetVertexEdgeCount(mesh.GetHalfEdgeVertex(h));
        if (edges < 2 || edges % 2 != 0 || (maxValence > 0 && edges > maxValence)) return {};
        HalfEdgeHandle_t across = mesh.GetNextHalfEdge(h);
        // The next half-edge is the first edge after h around the vertex, and straight across is
        // number edges / 2. So 4 edges take one turn, 6 take two, and 2 take none.
        for (int i = 1; i < edges / 2; ++i) across = mesh.GetNextOutgoingHalfEdge(across);
        const auto [own, other] = mesh.GetFacesOfEdge(across);
        return own && other && across != h ? across : HalfEdgeHandle_t{};
    });
}

CUtlVector<HalfEdgeHandle_t> FindEdgeRing(const CPolygonMesh& mesh, HalfEdgeHandle_t start) {
    return FindLine(mesh, start, [&](HalfEdgeHandle_t h) -> HalfEdgeHandle_t {
        if (!mesh.GetHalfEdgeFace(h)) return {};
        // The opposite lies in the neighbouring face. Without it, the next step would cross the
        // same face back.
        return mesh.GetOppositeHalfEdge(mesh.GetHalfEdgeAcrossFace(h));
    });
}

// --- Boundaries ---

// The edge's half without a face, if the other half has one.
static HalfEdgeHandle_t FindOpenHalfEdge(const CPolygonMesh& mesh, HalfEdgeHandle_t edge) {
    const auto [own, across] = mesh.GetFacesOfEdge(edge);
    if (!own && across) return edge;
    return own && !across ? mesh.GetOppositeHalfEdge(edge) : HalfEdgeHandle_t{};
}

std::optional<CUtlVector<HalfEdgeHandle_t>> FindOpenEdgeLoop(const CPolygonMesh& mesh, HalfEdgeHandle_t edge) {
    const HalfEdgeHandle_t start = mesh.GetHalfEdgeFace(edge) ? mesh.GetOppositeHalfEdge(edge) : edge;
    if (!mesh.IsValid(start) || mesh.GetHalfEdgeFace(start)) return {};
    CUtlVector<HalfEdgeHandle_t> loop;
    for (HalfEdgeHandle_t h : mesh.Cycle(start)) loop.push_back(mesh.GetEdgeOfHalfEdge(h));
    return loop;
}

CUtlVector<CUtlVector<HalfEdgeHandle_t>> FindOpenEdgeLoops(const CPolygonMesh& mesh,
                                                           std::span<const HalfEdgeHandle_t> edges,
                                                           CUtlVector<CUtlVector<HalfEdgeHandle_t>>* halfEdgeLoops) {
    CUtlVector<HalfEdgeHandle_t> open;
    for (HalfEdgeHandle_t edge : edges)
        if (HalfEdgeHandle_t h = FindOpenHalfEdge(mesh, edge)) open.push_back(h);

    CUtlVector<CUtlVector<HalfEdgeHandle_t>> loops;
    if (halfEdgeLoops) halfEdgeLoops->clear();
    RemainingElements<HalfEdgeHandle_t> remaining(open);
    auto takeRun = [&](HalfEdgeHandle_t first) {
        CUtlVector<HalfEdgeHandle_t> run, runOfEdges;
        // Take fails at the first half-edge that isn't selected and, after a full round, at the
        // run's own start.
        for (HalfEdgeHandle_t h = first; remaining.Take(h); h = mesh.GetNextHalfEdge(h)) {
            run.push_back(h);
            runOfEdges.push_back(mesh.GetEdgeOfHalfEdge(h));
        }
        if (halfEdgeLoops) halfEdgeLoops->push_back(std::move(run));
        loops.push_back(std::move(runOfEdges));
    };
    while (!remaining.IsEmpty()) {
        // Once around the boundary: a run begins behind each gap.
        const HalfEdgeHandle_t first = remaining.First();
        // The round ends with first, so a run that lies across it stays whole. With 0, 1, 3 and 4
        // selected of a boundary 0 to 5 and first = 0, number 1 is passed over as no gap came yet,
        // 3 takes 3 and 4, and 0 takes 0 and 1.
        bool isBehindGap = false;
        for (HalfEdgeHandle_t h : mesh.Cycle(mesh.GetNextHalfEdge(first))) {
            const bool isSelected = remaining.HasElement(h);
            if (isSelected && isBehindGap) takeRun(h);
            isBehindGap = !isSelected;
        }
        if (remaining.HasElement(first)) takeRun(first); // there is no gap
    }
    return loops;
}
