/*
 * Joins vertices of a polygon mesh along an edge, around a face, in pairs or by nearness, and
 * gives the vertex that remains blended data. The basic operations share one order: blend into a
 * record while the old elements still exist, change the topology, then write the record to the
 * merged vertex. MergeVerticesWithinDistance builds on them in passes: it groups vertices around
 * seeds, merges each group into its seed one vertex at a time, and hands what would not merge to
 * the next pass. A map from vertex to group lets FindSeam treat separate neighbours as one before
 * they are merged.
 */
#include "polygonmesh/edits.h"
#include "polygonmesh/queries.h"
#include "polygonmesh/streamdata.h"

#include "morv0/kdtree.h"

#include <unordered_map>

VertexHandle_t CollapseEdge(CPolygonMesh& mesh, HalfEdgeHandle_t edge, float t,
                            CUtlVector<CollapsedHalfEdgePair_t>* replaced) {
    CPolygonMeshChangeGuard change(mesh, "CollapseEdge");
    // The data at both ends is blended while there are two.
    const HalfEdgeHandle_t opposite = mesh.GetOppositeHalfEdge(edge);
    const auto [start, end] = mesh.GetEdgeVertices(edge);
    // Read now, since the edge is gone by the time the two corners are written.
    const auto [face, otherFace] = mesh.GetFacesOfEdge(edge);
    CPolygonMeshRecordBuffer vertexData, cornerData, otherCornerData;
    InterpolateVertexDataToRecord(vertexData, mesh, start, end, t);
    // A half-edge's corner lies at the vertex it leads to. Here the previous half-edge stands for
    // start and the edge for end; on the other side, opposite stands for start and its predecessor
    // for end. Both blends therefore run from start to end, and t means the same in each.
    InterpolateFaceVertexDataToRecord(cornerData, mesh, mesh.GetPrevHalfEdge(edge), edge, t);
    InterpolateFaceVertexDataToRecord(otherCornerData, mesh, opposite, mesh.GetPrevHalfEdge(opposite), t);

    const VertexHandle_t merged = mesh.Topology().CollapseEdge(edge, replaced);
    if (!merged) return {};
    auto setCorner = [&](FaceHandle_t f, const CPolygonMeshRecordBuffer& data) {
        // Looked up anew from the face and the merged vertex, because half-edges from before the
        // collapse may no longer exist.
        const HalfEdgeHandle_t corner = mesh.FindHalfEdgeOfFaceAtVertex(merged, f);
        mesh.m_FaceVertexData.SetElementData(data, mesh.GetFaceVertexDataIndex(corner));
    };
    mesh.m_VertexData.SetElementData(vertexData, mesh.GetVertexDataIndex(merged));
    setCorner(face, cornerData);
    setCorner(otherFace, otherCornerData);
    return merged;
}

VertexHandle_t CollapseFace(CPolygonMesh& mesh, FaceHandle_t face) {
    CPolygonMeshChangeGuard change(mesh, "CollapseFace");
    CUtlVector<VertexHandle_t> vertices;
    for (HalfEdgeHandle_t corner : mesh.Loop(face)) vertices.push_back(mesh.GetHalfEdgeVertex(corner));
    CPolygonMeshRecordBuffer mean;
    // The mean needs all the face's vertices, so it has to be taken before the collapse.
    ComputeAverageVertexData(mean, mesh, vertices);
    const VertexHandle_t merged = mesh.Topology().CollapseFace(face);
    mesh.m_VertexData.SetElementData(mean, mesh.GetVertexDataIndex(merged));
    return merged;
}

namespace {
// The open half-edges that begin at two vertices and lie side by side once these are one. Invalid for vertices that
// have a single gap, or none.
struct Seam {
    HalfEdgeHandle_t a, b;
};
} // namespace

static VertexHandle_t MergeAtSeam(CPolygonMesh& mesh, VertexHandle_t a, VertexHandle_t b, float t, const Seam& seam) {
    CPolygonMeshChangeGuard change(mesh, "MergeVertices");
    // With an edge between the two, the seam isn't needed: collapsing the edge joins its ends and
    // blends the corner data as well.
    if (HalfEdgeHandle_t edge = mesh.FindHalfEdgeBetweenVertices(a, b)) return CollapseEdge(mesh, edge, t);
    CPolygonMeshRecordBuffer data;
    InterpolateVertexDataToRecord(data, mesh, a, b, t);
    const VertexHandle_t merged = mesh.Topology().MergeVertices(a, b, seam.a, seam.b);
    mesh.m_VertexData.SetElementData(data, mesh.GetVertexDataIndex(merged));
    return merged;
}

VertexHandle_t MergeVertices(CPolygonMesh& mesh, VertexHandle_t a, VertexHandle_t b, float t) {
    return MergeAtSeam(mesh, a, b, t, {});
}

// --- Merging what lies close together ---

namespace {

struct Cluster {
    VertexHandle_t vertex; // what has become of those merged so far
    int merged = 1;
    // Starts as the seed's position and gains that of each vertex merged, so that dividing by
    // merged gives the mean.
    Vector positionSum;
    // Vertices leave this list once they are merged or gone; those that stay go into the next
    // pass.
    CUtlVector<VertexHandle_t> waiting;
};

// Groups each vertex with the first one that it is close to.
CUtlVector<Cluster> FindClusters(const CPolygonMesh& mesh, const CUtlVector<VertexHandle_t>& vertices, float distance) {
    CUtlVector<Vector> positions;
    for (VertexHandle_t vertex : vertices) positions.push_back(mesh.GetPosition(vertex));
    CVertexKDTree tree;
    // There must be at least one vertex, as the address of the first position is taken. A negative
    // distance needs no tree.
    if (distance >= 0) tree.BuildMidpoint(&positions[0].x, positions.Count());

    CUtlVector<Cluster> clusters;
    CUtlVector<bool> isGrouped(vertices.size());
    for (int seed = 0; seed < vertices.Count(); ++seed) {
        // Closeness is measured from the seed alone, so groups don't chain: for vertices at 0, 0.8
        // and 1.6 and a distance of 1, the first takes the second, and the third starts its own
        // group.
        if (std::exchange(isGrouped[seed].value, true)) continue;
        Cluster cluster{vertices[seed], 1, positions[seed], {}};
        auto add = [&](int i) {
            if (!std::exchange(isGrouped[i].value, true)) cluster.waiting.push_back(vertices[i]);
        };
        // A negative distance puts all the vertices in one group, wherever they are.
        if (distance < 0) {
            for (int i = seed + 1; i < vertices.Count(); ++i) add(i);
        } else {
            const Vector reach(distance, distance, distance);
            const Vector mins = positions[seed] - reach, maxs = positions[seed] + reach;
            // The box only narrows the search, since its corners reach further than the distance.
            // At distance 1 an offset of (0.8, 0.8, 0) is inside the box, but its squared length
            // of 1.28 is not below 1.
            for (int i : tree.FindVertsInBox(&mins.x, &maxs.x))
                if ((positions[i] - positions[seed]).LengthSqr() < distance * distance) add(i);
        }
        clusters.push_back(std::move(cluster));
    }
    return clusters;
}

using ClusterOfVertex = std::unordered_map<VertexHandle_t, int>;

// Where the surface goes on from one vertex to the other: open edges at both lead to what is one vertex, or will be.
Seam FindSeam(const CPolygonMesh& mesh, const ClusterOfVertex& clusterOf, VertexHandle_t a, VertexHandle_t b) {
    // Vertices of the same group count as one ahead of time, so a seam is found whichever of its
    // ends is merged first.
    const auto becomeOne = [&](VertexHandle_t first, VertexHandle_t second) {
        const auto cluster = clusterOf.find(first), other = clusterOf.find(second);
        return first == second ||
               (cluster != clusterOf.end() && other != clusterOf.end() && cluster->second == other->second);
    };
    for (HalfEdgeHandle_t fromA : mesh.Ring(a))
        for (HalfEdgeHandle_t fromB : mesh.Ring(b)) {
            if (!becomeOne(mesh.GetHalfEdgeVertex(fromA), mesh.GetHalfEdgeVertex(fromB))) continue;
            const HalfEdgeHandle_t toA = mesh.GetOppositeHalfEdge(fromA), toB = mesh.GetOppositeHalfEdge(fromB);
            // fromA runs from a to the shared vertex and toB from there to b, both without a face,
            // so they border the same gap. The half-edge after toB begins at b, which is what Seam
            // asks for. The next line is the mirror image, where the gap runs from b to a.
            if (!mesh.GetHalfEdgeFace(fromA) && !mesh.GetHalfEdgeFace(toB)) return {fromA, mesh.GetNextHalfEdge(toB)};
            if (!mesh.GetHalfEdgeFace(toA) && !mesh.GetHalfEdgeFace(fromB)) return {mesh.GetNextHalfEdge(toA), fromB};
        }
    return {};
}

bool MergeIntoCluster(CPolygonMesh& mesh, Cluster& cluster, VertexHandle_t vertex, const Seam& seam,
                      const MergeDistanceOptions& options) {
    // Read before the merge, after which the vertex may be gone.
    const Vector position = mesh.GetPosition(vertex);
    if (options.connectThroughFaces)
        if (FaceHandle_t face = FindFaceBetweenVertices(mesh, cluster.vertex, vertex))
            AddEdgeToFace(mesh, face, cluster.vertex, vertex);
    // Repeated halves are no mean: positions 0, 1 and 2 give 0.5 and then 1.25 instead of 1.
    // MoveToCentroids corrects the position afterwards, while other vertex data keeps these
    // weights. At 1 the data of the vertex that joins last wins.
    const VertexHandle_t merged =
        MergeAtSeam(mesh, cluster.vertex, vertex, options.mergeToCentroid ? 0.5f : 1.0f, seam);
    // No vertex came back though the old one still exists, so the merge was refused and the
    // cluster keeps its state. If the vertex is gone too, the merge did take place and left
    // nothing.
    if (!merged && mesh.IsValid(vertex)) return false;
    cluster.vertex = merged; // invalid when their last faces went
    cluster.positionSum += position;
    ++cluster.merged;
    return true;
}

// Groups of one are skipped, so vertices that merged with nothing keep their exact position.
void MoveToCentroids(CPolygonMesh& mesh, const CUtlVector<Cluster>& clusters) {
    MeshStreamWriter<Vector> positions(mesh.m_VertexData, MeshSemantic::Position);
    for (const Cluster& cluster : clusters)
        if (positions && cluster.merged > 1 && mesh.IsValid(cluster.vertex))
            positions.values[mesh.GetVertexDataIndex(cluster.vertex)] = cluster.positionSum / float(cluster.merged);
}

} // namespace

MergeDistanceResult MergeVerticesWithinDistance(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices,
                                                const MergeDistanceOptions& options) {
    CPolygonMeshChangeGuard change(mesh, "MergeVerticesWithinDistance");
    MergeDistanceResult result;
    CUtlVector<VertexHandle_t> left(vertices.begin(), vertices.end());
    auto removeGone = [&] { std::erase_if(left, [&](VertexHandle_t vertex) { return !mesh.IsValid(vertex); }); };
    removeGone();

    // Without positions nothing is close to anything.
    const int passes = options.distance >= 0 && mesh.GetPositions().empty() ? 0 : 10;
    // Vertices that could not be merged are grouped anew, since those around them have changed.
    for (int pass = 0; pass < passes && left.Count() >= 2; ++pass) {
        CUtlVector<Cluster> clusters = FindClusters(mesh, left, options.distance);
        ClusterOfVertex clusterOf;
        for (int i = 0; i < clusters.Count(); ++i) {
            clusterOf[clusters[i].vertex] = i;
            for (VertexHandle_t vertex : clusters[i].waiting) clusterOf[vertex] = i;
        }
        // Returns whether the vertex can leave the waiting list, being merged or no longer there.
        // It runs inside erase_if on that same list, so nothing called from here may change it.
        const auto merge = [&](int index, VertexHandle_t vertex, bool onlyNeighbours) {
            if (!mesh.IsValid(vertex)) return true;
            Cluster& cluster = clusters[index];
            const Seam seam = FindSeam(mesh, clusterOf, cluster.vertex, vertex);
            if (onlyNeighbours && !seam.a && !mesh.FindHalfEdgeBetweenVertices(cluster.vertex, vertex)) return false;
            if (!MergeIntoCluster(mesh, cluster, vertex, seam, options)) return false;
            // The merged vertex may have a new handle, and FindSeam must find that in this group
            // too.
            clusterOf[cluster.vertex] = index;
            return true;
        };
        // Faces that touch at a corner alone wait for those between them, which would find no way in.
        for (const bool onlyNeighbours : {true, false})
            for (bool hasMerged = true; hasMerged;) {
                // A merge can turn further vertices into neighbours, so rounds go on until one
                // removes nothing. Every other round shortens a list, so the loop ends.
                hasMerged = false;
                for (int i = 0; i < clusters.Count(); ++i)
                    hasMerged |= std::erase_if(clusters[i].waiting, [&](VertexHandle_t vertex) {
                                     return merge(i, vertex, onlyNeighbours);
                                 }) > 0;
            }

        if (options.mergeToCentroid) MoveToCentroids(mesh, clusters);

        left.clear();
        for (const Cluster& cluster : clusters) {
            // The seed counts as well: three vertices that become one add 3.
            if (cluster.merged > 1) result.merged += cluster.merged;
            // Only these go into the next pass; a cluster's own vertex goes to the result instead.
            left.insert(left.end(), cluster.waiting.begin(), cluster.waiting.end());
            if (mesh.IsValid(cluster.vertex)) result.vertices.push_back(cluster.vertex);
        }
        removeGone();
    }
    result.vertices.insert(result.vertices.end(), left.begin(), left.end());
    std::erase_if(result.vertices, [&](VertexHandle_t vertex) { return !mesh.IsValid(vertex); }); // merged later
    return result;
}
