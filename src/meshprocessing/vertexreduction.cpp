/*
 * Simplifies a convex hull by taking vertices away. A VertexReducer copies the hull into a
 * half-edge mesh, rates what each vertex contributes and goes through them in the order of that
 * cost. A vertex is either kept for good or removed, after which its hole is filled with triangles
 * and its neighbours are rated anew. CreateVertexReducedHull repeats this on a freshly built hull,
 * up to three times, and may straighten groups of faces at the end.
 */
#include "convars.h"
#include "hullislands.h"
#include "hulllimits.h"
#include "indexedheap.h"

#include "mathlib/angles.h"
#include "mathlib/gjk.h"
#include "morv0/mathfn.h"
#include "polygonmesh/halfedgemesh_impl.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <span>

namespace {

constexpr float NO_LENGTH = 0.00012207031f; // shorter vectors have no direction

// What the hull loses with a vertex.
struct VertexCost {
    float bend = 0;   // degrees that the surface turns by at the vertex
    float error = 0;  // how far the surface moves
    float volume = 0; // six times what is cut off
    int version = 3;  // of the comparison: earlier ones took less into account

    // The root of the difference counts, so that large vertices differ as clearly as small ones.
    bool operator<(const VertexCost& other) const {
        // Close to a cube root that keeps its sign. A volume larger by 1000 weighs about 0.61, as
        // much as 0.61 degrees of bend or 1.22 units of error.
        float difference = volume - other.volume;
        float sum = 0.0625f * std::copysign(K_powf(std::abs(difference), 0.33f), difference);
        if (version >= 2) sum += 0.5f * (error - other.error);
        if (version >= 3) sum += bend - other.bend;
        return sum < 0;
    }
    bool operator==(const VertexCost&) const = default;
};

// The angle between the ring and the axis through `center`, at its widest.
float WidestAngle(std::span<const Vector> ring, const Vector& center, const Vector& axis) {
    // The result is 0 where a point lies straight across from a wedge and grows as the two close
    // up: at 90 degrees to one another they give 90 degrees. Without a usable wedge these values
    // stand for half a turn.
    float best = -1, bestSine = 0;
    for (size_t i = 0; i < ring.size(); ++i) {
        const Vector& before = ring[i ? i - 1 : ring.size() - 1];
        // The direction between two neighbours in the ring, which stands for the face they span
        // with the center.
        Vector wedge = VectorNormalized(VectorNormalized(before - center) + VectorNormalized(ring[i] - center));
        float cosine = std::clamp(DotProduct(axis, wedge), -1.0f, 1.0f), sine = std::sqrt(1 - cosine * cosine);
        Vector side = wedge - axis * cosine;
        // A wedge along the axis has no side to measure in. Written this way round, the test also
        // skips NaN.
        if (!(VectorNormalize(side) >= NO_LENGTH)) continue;
        for (const Vector& point : ring) {
            Vector way = point - center;
            float along = DotProduct(way, axis), across = DotProduct(way, side), length = std::hypot(along, across);
            // Cosine of the angle to the opposite of the wedge, within the plane of axis and side.
            // A point that vanishes in that plane counts as straight across.
            float c = length > NO_LENGTH ? -(along * cosine + across * sine) / length : 1;
            if (c > best) best = c, bestSine = length > NO_LENGTH ? (along * sine - across * cosine) / length : 0;
        }
    }
    return K_atan2f(bestSine, best);
}

class VertexReducer {
public:
    VertexReducer(const HullSimplificationParams_t& params, const CQuickHull& hull);
    // Returns the positions that are left.
    std::vector<Vector> Run();

private:
    struct Nothing {};
    using Mesh = CHalfEdgeMesh<int, Nothing, Nothing>; // vertices know their number
    using Ring = std::vector<VertexHandle_t>;

    // The index in m_Vertices is the number that the mesh and the queue use. Entries of removed
    // vertices therefore stay; their handles just stop being valid.
    struct Vertex {
        VertexHandle_t handle;
        Vector position;
        bool isDecided = false;
    };

    bool AddFaces(std::vector<Ring> faces);
    Ring NeighboursOf(const Vertex& vertex) const;
    std::vector<Vector> PositionsOf(const Ring& ring) const;
    const Vector& PositionOf(VertexHandle_t vertex) const {
        return m_Vertices[m_Mesh.m_Vertices[vertex].data].position;
    }
    void Triangulate(std::span<const VertexHandle_t> ring, std::vector<Ring>& triangles) const;
    VertexCost Evaluate(const Vertex& vertex) const;
    void Update(int vertex);
    bool IsNeeded(const VertexCost& cost) const;
    bool Remove(int vertex);

    // Only a reference, so the parameters have to outlive the reducer.
    const HullSimplificationParams_t& m_Params;
    const int m_nVersion = hullivr_version.GetOrDefault();
    Mesh m_Mesh;
    std::vector<Vertex> m_Vertices;
    CIndexedHeap<VertexCost> m_Queue;
};

VertexReducer::VertexReducer(const HullSimplificationParams_t& params, const CQuickHull& hull) : m_Params(params) {
    // All vertices come before the faces, which refer to them by handle.
    for (const QuickHullVertex_t& vertex : hull.m_Vertices) {
        VertexHandle_t handle = m_Mesh.AddVertex();
        m_Mesh.m_Vertices[handle].data = int(m_Vertices.size());
        m_Vertices.push_back({handle, vertex.position});
    }
    std::vector<Ring> faces;
    for (const QuickHullFace_t& face : hull.m_Faces) {
        Ring& ring = faces.emplace_back();
        for (int edge : hull.EdgesOf(face)) ring.push_back(m_Vertices[hull.m_HalfEdges[edge].origin].handle);
    }
    AddFaces(std::move(faces));
}

// Where several gaps meet at a vertex, a face only fits once its neighbours are there. False when some never fit.
bool VertexReducer::AddFaces(std::vector<Ring> faces) {
    size_t before;
    do {
        // Goes round as long as at least one face finds its place. If three of four fit at first,
        // the fourth is tried again; a round without success ends the loop.
        before = faces.size();
        std::erase_if(faces, [this](const Ring& face) { return bool(m_Mesh.AddFace(face)); });
    } while (!faces.empty() && faces.size() < before);
    return faces.empty();
}

VertexReducer::Ring VertexReducer::NeighboursOf(const Vertex& vertex) const {
    Ring ring;
    for (HalfEdgeHandle_t edge : m_Mesh.Ring(vertex.handle)) ring.push_back(m_Mesh.GetHalfEdgeVertex(edge));
    return ring;
}

std::vector<Vector> VertexReducer::PositionsOf(const Ring& ring) const {
    std::vector<Vector> positions;
    for (VertexHandle_t vertex : ring) positions.push_back(PositionOf(vertex));
    return positions;
}

// Covers the hole that a vertex leaves behind, as flat as can be. The ring runs clockwise as seen from outside.
void VertexReducer::Triangulate(std::span<const VertexHandle_t> ring, std::vector<Ring>& triangles) const {
    // A ring of three skips the search below and takes its middle vertex.
    size_t last = ring.size() - 1, apex = 1;
    if (ring.size() < 3) return;
    float lowest = FLT_MAX;
    for (size_t i = 1; i < last && last > 2; ++i) {
        const Vector& corner = PositionOf(ring[i]);
        Vector normal = VectorNormalized(CrossProduct(PositionOf(ring[0]) - corner, PositionOf(ring[last]) - corner));
        // The triangle with the least above it lies closest to the outside, so the filled hole
        // stays as convex as possible.
        float height = -FLT_MAX; // how far the others stand out of this triangle
        for (size_t j = 1; j < last; ++j)
            if (j != i) height = std::max(height, DotProduct(PositionOf(ring[j]) - corner, normal));
        if (height < lowest) lowest = height, apex = i;
    }
    // Against the order of the ring, so that the triangle faces outwards. What is left on either
    // side are smaller rings that share the apex: five vertices split at 2 into 0 to 2 and 2 to 4,
    // three triangles in all.
    triangles.push_back({ring[last], ring[apex], ring[0]});
    Triangulate(ring.first(apex + 1), triangles);
    Triangulate(ring.subspan(apex), triangles);
}

VertexCost VertexReducer::Evaluate(const Vertex& vertex) const {
    Ring ring = NeighboursOf(vertex);
    std::vector<Vector> positions = PositionsOf(ring);
    const Vector& apex = vertex.position;
    VertexCost cost{.version = m_nVersion};

    constexpr int MAX_POINTS = 256;
    GJKResult_t closest;
    // The distance from the vertex to the hull of its neighbours, which is how far the surface
    // draws back without it. Neighbours past the limit are left out here.
    GJKDistance(closest, {}, {1, &apex}, {}, {std::min(int(positions.size()), MAX_POINTS), positions.data()}, 32);
    cost.error = closest.distance;
    // A vertex this close to its neighbours gives no reliable axis, and its bend stays 0.
    if (cost.error > 0.0001f) {
        Vector foot = closest.pointB, axis = VectorNormalized(foot - apex);
        // What the ring already bends by, seen from the foot, is taken off, so that the vertex
        // answers for its own part alone.
        float bend = WidestAngle(positions, apex, axis) - WidestAngle(positions, foot, axis);
        cost.bend = std::max(0.0f, bend) / kDegreesToRadians;
    }
    std::vector<Ring> triangles;
    // The same triangles that Remove would put in, so the volume is the one that would really be
    // lost.
    Triangulate(ring, triangles);
    for (const Ring& t : triangles) {
        Vector a = PositionOf(t[0]) - apex, b = PositionOf(t[1]) - apex, c = PositionOf(t[2]) - apex;
        // Positive when the vertex stands outside of the triangle. One unit above an area of 1.5
        // gives 3, six times the volume of 0.5.
        cost.volume += DotProduct(a, CrossProduct(c, b));
    }
    return cost;
}

void VertexReducer::Update(int vertex) {
    // Vertices that were dealt with must not return to the queue, or the loop in Run might go
    // round for ever.
    if (!m_Vertices[vertex].isDecided) m_Queue.Update(vertex, Evaluate(m_Vertices[vertex]));
}

bool VertexReducer::IsNeeded(const VertexCost& cost) const {
    // Falling short in one of the two is enough to go: with a merge angle of 10 and a tolerance of
    // 1, a bend of 8 goes even with an error of 5. While the hull exceeds its limits, no vertex is
    // needed.
    return cost.bend >= m_Params.m_flMergeAngle && cost.error >= m_Params.m_flDistanceTolerance &&
           !ExceedsLimits(m_Mesh, m_Params);
}

bool VertexReducer::Remove(int index) {
    const Vertex& vertex = m_Vertices[index];
    // Ring and triangles have to be taken while the vertex still has its edges.
    Ring ring = NeighboursOf(vertex);
    std::vector<Ring> triangles;
    Triangulate(ring, triangles);
    if (!m_Mesh.RemoveVertex(vertex.handle, false) || !AddFaces(std::move(triangles))) return false;
    // Waits until the hole is closed, because Evaluate walks around the neighbours.
    for (VertexHandle_t neighbour : ring) Update(m_Mesh.m_Vertices[neighbour].data);
    return true;
}

std::vector<Vector> VertexReducer::Run() {
    for (int i = 0; i < int(m_Vertices.size()); ++i) Update(i);
    // A tetrahedron, with four faces and four vertices, is the least that encloses a volume.
    while (!m_Queue.IsEmpty() && m_Mesh.m_Faces.Count() > 4 && m_Mesh.m_Vertices.Count() > 4) {
        int vertex = m_Queue.Top();
        // A copy, since the entry leaves the queue on the next line.
        VertexCost cost = m_Queue.TopKey();
        m_Queue.Remove(vertex);
        m_Vertices[vertex].isDecided = true;
        // Without a vertex outside of its neighbourhood, the hull would become flat.
        bool isNeighbourOfAll = m_Mesh.m_Vertices.Count() <= m_Mesh.GetVertexEdgeCount(m_Vertices[vertex].handle) + 1;
        // Goes on after a vertex that is kept: the order mixes bend, error and volume, so a later
        // one may still fall short in one of them.
        if (isNeighbourOfAll || IsNeeded(cost)) continue;
        if (!Remove(vertex)) break; // the hull of what is left goes on in the next pass
    }
    std::vector<Vector> positions;
    for (const Vertex& vertex : m_Vertices)
        if (m_Mesh.m_Vertices.IsValid(vertex.handle)) positions.push_back(vertex.position);
    return positions;
}

} // namespace

std::optional<CQuickHull> CreateVertexReducedHull(const HullSimplificationParams_t& params, const CQuickHull& hull) {
    CQuickHull result = hull;
    for (int pass = 0; pass < 3; ++pass) {
        std::vector<Vector> positions = VertexReducer(params, result).Run();
        // Passes only take positions away, so an equal count means that nothing changed and
        // another pass would be in vain.
        if (positions.size() == result.m_Vertices.size()) break;
        // The new hull joins triangles into flat faces again, and the next pass may decide anew
        // about vertices that were kept.
        if (!result.Construct(positions, GetWeldRatio(result, params))) return {};
    }
    float maxDisplacement = hullivr_faceisland_merge_disp.GetOrDefault();
    // A displacement of zero turns this step off.
    if (maxDisplacement > FLT_EPSILON) {
        auto positions = StraightenFaceIslands(result, maxDisplacement, hullivr_faceisland_merge_tan.GetOrDefault());
        if (!result.Construct(positions, GetWeldRatio(result, params))) return {};
    }
    return result;
}
