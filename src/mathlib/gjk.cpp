/*
 * Finds the closest points of two placed convex shapes by growing and shrinking a small set of
 * point pairs. GJKDistance starts from the pairs in the cache, or from the first point of both
 * shapes. In its loop Solve cuts the set down to the part nearest to the origin, SearchDirection
 * looks from there towards the origin, and Support finds the pair farthest that way. The weights
 * come from Solve, so it has to run before ClosestPoint. The best set found gives the result and
 * refills the cache.
 */
#include "mathlib/gjk.h"

#include <limits>
#include <span>

// Gilbert, Johnson and Keerthi: the distance of two shapes is that of the origin from all differences of their points.
// A simplex of up to four such differences moves towards the origin.

namespace {

// A pair of points, one of each shape, in world space. The indices identify it in HasVertex and in
// the cache.
struct Vertex {
    int indexA = 0, indexB = 0;
    Vector a, b;
    Vector w; // b - a
    float weight = 0;
};

struct Simplex {
    int count = 0;
    Vertex vertices[4];

    Vector ClosestPoint() const {
        Vector p;
        for (int i = 0; i < count; ++i) p += vertices[i].weight * vertices[i].w;
        return p;
    }
};

// Holds references only, so it must not outlive the arguments of GJKDistance.
struct Shapes {
    const matrix3x4_t &placementA, &placementB;
    const ConvexPointSet_t &a, &b;

    Vertex MakeVertex(int indexA, int indexB) const {
        const Vector pointA = placementA.TransformVector(a.scale * a.points[indexA]);
        const Vector pointB = placementB.TransformVector(b.scale * b.points[indexB]);
        return {indexA, indexB, pointA, pointB, pointB - pointA, 0};
    }
    // As w is b - a, it lies farthest along direction when b does and a lies farthest the opposite
    // way. The points are stored in the frames of their shapes, so the direction is turned into
    // each.
    Vertex Support(const Vector& direction) const {
        return MakeVertex(ConvexPointSetSupport(a, placementA.InverseRotateVector(-direction)),
                          ConvexPointSetSupport(b, placementB.InverseRotateVector(direction)));
    }
};

// Length, area or volume, so that a cached simplex that collapsed or exploded since is noticed.
float SimplexMetric(const Simplex& simplex) {
    const Vertex* v = simplex.vertices;
    if (simplex.count < 2) return 0;
    const Vector e1 = v[1].w - v[0].w, e2 = v[2].w - v[0].w, e3 = v[3].w - v[0].w;
    if (simplex.count == 2) return e1.Length();
    if (simplex.count == 3) return 0.5f * CrossProduct(e1, e2).Length();
    // Six times the volume, with a sign that depends on the order of the vertices.
    return DotProduct(e1, CrossProduct(e2, e3));
}

Simplex InitSimplexFromCache(const Shapes& shapes, const GJKCache_t& cache) {
    Simplex simplex;
    for (int i = 0; i < cache.count; ++i) {
        if (cache.indexA[i] >= shapes.a.count || cache.indexB[i] >= shapes.b.count) break; // other shapes than before
        simplex.vertices[simplex.count++] = shapes.MakeVertex(cache.indexA[i], cache.indexB[i]);
    }
    const float metric = SimplexMetric(simplex);
    // A cached metric of 4 accepts anything from 2 to 8.
    const bool similar =
        metric <= 2 * cache.metric && metric >= 0.5f * cache.metric && metric >= std::numeric_limits<float>::epsilon();
    // A single vertex has the metric 0 and is exempt from the comparison. The weights are left at
    // 0, since Solve computes them.
    if (simplex.count == 0 || simplex.count != cache.count || (simplex.count > 1 && !similar)) {
        simplex.count = 1;
        simplex.vertices[0] = shapes.MakeVertex(0, 0);
    }
    return simplex;
}

struct Edge {
    int a, b;
};
struct Face {
    int vertices[3];
    int opposite; // the fourth vertex, -1 for a triangle
};

// By number of vertices. Of several regions that fit, the first in this order is taken.
constexpr Edge kSegmentEdges[] = {{0, 1}};
constexpr Edge kTriangleEdges[] = {{0, 1}, {1, 2}, {2, 0}};
constexpr Edge kTetrahedronEdges[] = {{0, 1}, {0, 2}, {0, 3}, {1, 2}, {2, 3}, {3, 1}};
constexpr Face kTriangleFaces[] = {{{0, 1, 2}, -1}};
// The order of the three vertices doesn't matter to TriangleBarycentricNumerators: swapping two
// flips both factors of each product.
constexpr Face kTetrahedronFaces[] = {{{0, 2, 1}, 3}, {{0, 1, 3}, 2}, {{0, 3, 2}, 1}, {{1, 2, 3}, 0}};

struct Topology {
    std::span<const Edge> edges;
    std::span<const Face> faces;
};
// Indexed by the number of vertices. A single vertex has no edges or faces, so Solve takes it at
// once.
constexpr Topology kTopologies[] = {
    {}, {}, {kSegmentEdges, {}}, {kTriangleEdges, kTriangleFaces}, {kTetrahedronEdges, kTetrahedronFaces}};

// Barycentric coordinates of the origin, times `total`.
struct Numerators {
    float vertex[4] = {};
    float total = 0;
};

// These describe the origin's projection onto the plane of the triangle. They add up to total, and
// one that is negative puts the projection beyond the edge opposite that vertex. A triangle
// without area has the total 0.
Numerators TriangleBarycentricNumerators(const Vector& a, const Vector& b, const Vector& c) {
    const Vector normal = CrossProduct(b - a, c - a);
    return {{DotProduct(CrossProduct(b, c), normal),
             DotProduct(CrossProduct(c, a), normal),
             DotProduct(CrossProduct(a, b), normal)},
            normal.LengthSqr()};
}

Numerators TetrahedronBarycentricNumerators(const Vector& a, const Vector& b, const Vector& c, const Vector& d) {
    const float total = DotProduct(b - a, CrossProduct(c - a, d - a));
    // With the sign of the volume taken out, a negative numerator means for either winding that
    // the origin lies beyond the face opposite that vertex.
    const float sign = total < 0 ? -1.0f : 1.0f;
    return {{sign * DotProduct(b, CrossProduct(c, d)),
             -sign * DotProduct(a, CrossProduct(c, d)),
             sign * DotProduct(a, CrossProduct(b, d)),
             -sign * DotProduct(a, CrossProduct(b, c))},
            sign * total};
}

// Reduces the simplex to the corner, edge or face nearest to the origin and weighs its vertices. Four remain when the
// origin is inside. False when the simplex is too flat to tell.
bool Solve(Simplex& simplex) {
    // reduce reads from this copy while it overwrites simplex. For the edge {2, 0}, slot 0 is
    // replaced before vertex 0 is fetched.
    const Simplex before = simplex;
    const Vertex* v = before.vertices;
    const Topology& topology = kTopologies[before.count];

    auto reduce = [&](std::initializer_list<int> vertices, std::initializer_list<float> numerators, float total) {
        // Written this way round so that NaN fails too. simplex is unchanged then.
        if (!(total > 0)) return false;
        simplex.count = 0;
        for (int i : vertices) simplex.vertices[simplex.count++] = v[i];
        for (int i = 0; i < simplex.count; ++i) simplex.vertices[i].weight = numerators.begin()[i] / total;
        return true;
    };

    // How far the origin lies along each edge, seen from its ends.
    float fromA[6], fromB[6];
    for (size_t i = 0; i < topology.edges.size(); ++i) {
        const Vector &a = v[topology.edges[i].a].w, &b = v[topology.edges[i].b].w;
        // For a = (-1, 1, 0) and b = (3, 1, 0), fromA is 4 and fromB is 12. Together they are the
        // squared length, 16.
        fromA[i] = -DotProduct(a, b - a);
        fromB[i] = DotProduct(b, b - a);
    }
    for (int vertex = 0; vertex < before.count; ++vertex) {
        // A vertex is nearest when the origin doesn't lie inwards from it along any of its edges.
        bool nearest = true;
        for (size_t i = 0; i < topology.edges.size(); ++i) {
            if (topology.edges[i].a == vertex) nearest &= fromA[i] <= 0;
            if (topology.edges[i].b == vertex) nearest &= fromB[i] <= 0;
        }
        if (nearest) return reduce({vertex}, {1}, 1);
    }

    Numerators faces[4];
    for (size_t i = 0; i < topology.faces.size(); ++i) {
        const int* f = topology.faces[i].vertices;
        faces[i] = TriangleBarycentricNumerators(v[f[0]].w, v[f[1]].w, v[f[2]].w);
    }
    for (size_t i = 0; i < topology.edges.size(); ++i) {
        const auto [a, b] = topology.edges[i];
        bool nearest = fromA[i] > 0 && fromB[i] > 0;
        for (size_t j = 0; j < topology.faces.size(); ++j) {
            const int* f = topology.faces[j].vertices;
            const int opposite = f[0] != a && f[0] != b ? 0 : f[1] != a && f[1] != b ? 1 : 2;
            // A face holds the edge unless it lacks one of its ends. The origin must then lie
            // beyond the edge as seen from the face's third vertex, or the face itself would be
            // nearer.
            const bool holdsEdge = topology.faces[j].opposite != a && topology.faces[j].opposite != b;
            if (holdsEdge) nearest &= faces[j].vertex[opposite] <= 0;
        }
        // The weights are crossed, as a small fromA means that a is near. The 4 and 12 from above
        // give a 12 / 16 = 0.75 and b 0.25, and so the point (0, 1, 0).
        if (nearest) return reduce({a, b}, {fromB[i], fromA[i]}, (v[b].w - v[a].w).LengthSqr());
    }

    Numerators volume;
    if (before.count == 4) volume = TetrahedronBarycentricNumerators(v[0].w, v[1].w, v[2].w, v[3].w);
    for (size_t i = 0; i < topology.faces.size(); ++i) {
        const auto& [f, opposite] = topology.faces[i];
        const float* n = faces[i].vertex;
        // A lone triangle is what remains once its corners and edges are ruled out. A face of a
        // tetrahedron needs the origin on its outer side and the projection within it.
        const bool nearest = opposite < 0 || (volume.vertex[opposite] < 0 && n[0] > 0 && n[1] > 0 && n[2] > 0);
        if (nearest) return reduce({f[0], f[1], f[2]}, {n[0], n[1], n[2]}, faces[i].total);
    }
    const float* n = volume.vertex;
    return reduce({0, 1, 2, 3}, {n[0], n[1], n[2], n[3]}, volume.total);
}

// From the simplex, which has up to three vertices, towards the origin.
Vector SearchDirection(const Simplex& simplex) {
    const Vertex* v = simplex.vertices;
    if (simplex.count == 1) return -v[0].w;
    const Vector edge = v[1].w - v[0].w;
    // Perpendicular to the edge, on the side of the origin: (0, -16, 0) for the edge from (-1, 1,
    // 0) to (3, 1, 0). It is 0 when the origin lies on the edge's line.
    if (simplex.count == 2) return CrossProduct(CrossProduct(edge, -v[0].w), edge);
    const Vector normal = CrossProduct(edge, v[2].w - v[0].w);
    return DotProduct(normal, v[0].w) >= 0 ? -normal : normal;
}

bool HasVertex(const Simplex& simplex, const Vertex& vertex) {
    for (int i = 0; i < simplex.count; ++i)
        if (simplex.vertices[i].indexA == vertex.indexA && simplex.vertices[i].indexB == vertex.indexB) return true;
    return false;
}

} // namespace

int ConvexPointSetSupport(const ConvexPointSet_t& shape, const Vector& direction) {
    int best = 0;
    float farthest = DotProduct(shape.points[0], direction);
    for (int i = 1; i < shape.count; ++i) {
        const float distance = DotProduct(shape.points[i], direction);
        if (!(distance > farthest)) continue;
        farthest = distance;
        best = i;
    }
    return best;
}

void GJKDistance(GJKResult_t& result, const matrix3x4_t& placementA, const ConvexPointSet_t& shapeA,
                 const matrix3x4_t& placementB, const ConvexPointSet_t& shapeB, GJKCache_t& cache, int maxIterations) {
    const Shapes shapes{placementA, placementB, shapeA, shapeB};
    Simplex simplex = InitSimplexFromCache(shapes, cache);
    Simplex best;
    best.count = 1;
    // Stands as the result if the loop stops before it has stored a better one.
    best.vertices[0] = simplex.vertices[0];
    best.vertices[0].weight = 1;

    float distanceSqr = std::numeric_limits<float>::max();
    for (int iteration = 1;; ++iteration) {
        // Taken before Solve drops vertices, so that HasVertex also recognises a pair that was
        // only just dropped.
        const Simplex tried = simplex;
        if (!Solve(simplex)) break;
        if (simplex.count == 4) {
            best = simplex; // the origin is inside: the shapes overlap
            break;
        }
        const float newDistanceSqr = simplex.ClosestPoint().LengthSqr();
        // Without progress, which rounding can cause, best keeps the previous set.
        if (!(newDistanceSqr < distanceSqr)) break;
        distanceSqr = newDistanceSqr;
        best = simplex;
        // Tested after best is stored, so one pass counts even when maxIterations is 0.
        if (iteration >= maxIterations) break;

        const Vector direction = SearchDirection(simplex);
        // The direction vanishes when the origin lies on the simplex, which means that the shapes
        // touch.
        if (direction.LengthSqr() < 1000 * std::numeric_limits<float>::min()) break;
        const Vertex next = shapes.Support(direction);
        if (HasVertex(tried, next)) break;
        // Four vertices have left the loop above, so at most three remain and the new one fits.
        simplex.vertices[simplex.count++] = next;
    }

    result = {};
    const bool overlap = best.count == 4;
    for (int i = 0; i < best.count; ++i) {
        result.pointA += best.vertices[i].weight * best.vertices[i].a;
        // Around the origin both sums give the same point up to rounding. Using a for both makes
        // the distance exactly 0.
        result.pointB += best.vertices[i].weight * (overlap ? best.vertices[i].a : best.vertices[i].b);
    }
    result.distance = (result.pointA - result.pointB).Length();

    cache = {SimplexMetric(best), best.count};
    for (int i = 0; i < best.count; ++i) {
        cache.indexA[i] = uint16_t(best.vertices[i].indexA);
        cache.indexB[i] = uint16_t(best.vertices[i].indexB);
        cache.weights[i] = best.vertices[i].weight;
    }
}

void GJKDistance(GJKResult_t& result, const matrix3x4_t& placementA, const ConvexPointSet_t& shapeA,
                 const matrix3x4_t& placementB, const ConvexPointSet_t& shapeB, int maxIterations) {
    // Its count of 0 makes the search start from the first point of each shape.
    GJKCache_t cache;
    GJKDistance(result, placementA, shapeA, placementB, shapeB, cache, maxIterations);
}
