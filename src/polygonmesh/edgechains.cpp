#include "polygonmesh/edgechains.h"

#include <unordered_set>

namespace {

// A selection of edges with both half-edges of each. From a half-edge, the walk goes on with the next selected one
// around the vertex where it ends; at the end of a chain that is its own opposite.
class EdgeWalk {
public:
    EdgeWalk(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges) : m_Mesh(mesh) {
        for (HalfEdgeHandle_t edge : edges)
            for (HalfEdgeHandle_t h : {edge, mesh.GetOppositeHalfEdge(edge)})
                if (mesh.IsValid(h)) m_Selected.insert(h);
    }
    HalfEdgeHandle_t Next(HalfEdgeHandle_t h) const {
        for (HalfEdgeHandle_t outgoing : m_Mesh.Ring(m_Mesh.GetNextHalfEdge(h)))
            if (m_Selected.contains(outgoing)) return outgoing;
        return {};
    }

private:
    const CPolygonMesh& m_Mesh;
    std::unordered_set<HalfEdgeHandle_t> m_Selected;
};

int CountDistinctFaces(const CPolygonMesh& mesh, const CUtlVector<HalfEdgeHandle_t>& halfEdges) {
    std::unordered_set<FaceHandle_t> faces;
    for (HalfEdgeHandle_t h : halfEdges) faces.insert(mesh.GetHalfEdgeFace(h));
    return int(faces.size());
}

struct Chain {
    MeshEdgeChain kind = MeshEdgeChain::NotConnected;
    HalfEdgeHandle_t start;
};

// Follows the first edge that leads to another one, until the walk is back where it began.
Chain Classify(const CPolygonMesh& mesh, const EdgeWalk& walk, std::span<const HalfEdgeHandle_t> edges) {
    auto opposite = [&mesh](HalfEdgeHandle_t h) { return mesh.GetOppositeHalfEdge(h); };
    const int count = int(edges.size());
    const HalfEdgeHandle_t firstEdge = edges[0];
    if (count == 1) return {MeshEdgeChain::Open, firstEdge};

    bool wasAlone = false;
    for (HalfEdgeHandle_t first : edges) {
        int steps = 0;
        bool cameBack = false, isBranched = false;
        HalfEdgeHandle_t start, current = first;
        do {
            ++steps;
            cameBack |= current == opposite(first);
            const HalfEdgeHandle_t next = walk.Next(current);
            if (next == opposite(current)) {
                // Of the two ends, the one that the first edge given lies at is preferred.
                if (!start || (start != firstEdge && start != opposite(firstEdge))) start = next;
            } else {
                isBranched |= walk.Next(opposite(next)) != opposite(current);
            }
            current = next;
        } while (current && current != first && steps <= 2 * count);

        if (steps <= 2) {
            wasAlone = true;
            continue;
        }
        if (wasAlone) return {MeshEdgeChain::NoChain, {}};
        if (!cameBack && steps == count) return {MeshEdgeChain::Loop, firstEdge};
        if (steps != 2 * count) return {MeshEdgeChain::NoChain, {}};
        return {isBranched ? MeshEdgeChain::Branched : MeshEdgeChain::Open, start};
    }
    return {};
}

} // namespace

MeshEdgeChain OrderEdgesIntoChain(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges,
                                  CUtlVector<HalfEdgeHandle_t>* ordered) {
    if (ordered) ordered->clear();
    if (edges.empty()) return MeshEdgeChain::NotConnected;
    const EdgeWalk walk(mesh, edges);
    const auto [kind, start] = Classify(mesh, walk, edges);
    if (!ordered || (kind != MeshEdgeChain::Open && kind != MeshEdgeChain::Loop)) return kind;

    CUtlVector<HalfEdgeHandle_t> chain, otherSide;
    for (HalfEdgeHandle_t current = start; current;) {
        chain.push_back(current);
        otherSide.push_back(mesh.GetOppositeHalfEdge(current));
        const HalfEdgeHandle_t next = walk.Next(current);
        if (next == otherSide.back() || next == start) break;
        current = next;
    }
    if (kind == MeshEdgeChain::Loop && CountDistinctFaces(mesh, otherSide) < CountDistinctFaces(mesh, chain))
        chain.assign(otherSide.rbegin(), otherSide.rend());
    for (HalfEdgeHandle_t h : chain) ordered->push_back(mesh.GetEdgeOfHalfEdge(h));
    return kind;
}
