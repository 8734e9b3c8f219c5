/*
 * Builds convex hulls, linked up as half-edges, from points or from the planes that enclose a
 * space. Points are centred and, if wanted, welded, then go to CQuickHullBuilder as doubles; its
 * remaining faces are copied into lists of floats that refer to each other by index. Planes take
 * this path twice: first for a hull of their dual points, then for the corners read from its
 * faces. A finished hull can be checked, measured, moved and scaled.
 */
#include "meshprocessing/quickhull.h"

#include "quickhullbuilder.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <unordered_map>

using Imath::V3d;

static V3d ToV3d(const Vector& v) { return {v.x, v.y, v.z}; }
static Vector ToVector(const V3d& v) { return {float(v.x), float(v.y), float(v.z)}; }

// Of points that lie closer than `distance` along each axis, only the first one along X stays.
static void WeldPoints(std::vector<V3d>& points, const V3d& distance) {
    std::sort(points.begin(), points.end(), [](const V3d& a, const V3d& b) { return a.x < b.x; });
    // A box that is flat along one axis gives a distance of zero there, which no gap can undercut
    // and which the cells would divide by. The points are then sorted but not welded.
    if (!(distance.x > 0 && distance.y > 0 && distance.z > 0)) return;
    // Kept points by cells twice as wide as the distance: along each axis, what lies close is in one of two.
    const auto cellAlong = [&](double place, int axis) { return int64_t(std::floor(place / (2 * distance[axis]))); };
    // Different cells may share a key. That does no harm, as the gap itself is measured below.
    const auto key = [](int64_t x, int64_t y, int64_t z) {
        return uint64_t(x) * 0x9e3779b97f4a7c15 ^ uint64_t(y) * 0xc2b2ae3d27d4eb4f ^ uint64_t(z) * 0x165667b19e3779f9;
    };
    std::unordered_multimap<uint64_t, V3d> cells;
    std::vector<V3d> kept;
    for (const V3d& p : points) {
        std::array<int64_t, 3> own, other;
        // With a distance of 1, cells are 2 wide: what lies close to 2.5 is between 1.5 and 3.5,
        // in cells 0 and 1, and what lies close to 3.5 is in cells 1 and 2.
        for (int axis = 0; axis < 3; ++axis) {
            own[axis] = cellAlong(p[axis], axis);
            const int64_t below = cellAlong(p[axis] - distance[axis], axis);
            other[axis] = below < own[axis] ? below : own[axis] + 1;
        }
        bool isDouble = false;
        // The bits of `i` pick one of the two cells along each axis.
        for (int i = 0; i < 8 && !isDouble; ++i) {
            const auto cell = [&](int axis) { return i >> axis & 1 ? other[axis] : own[axis]; };
            const auto [first, last] = cells.equal_range(key(cell(0), cell(1), cell(2)));
            isDouble = std::any_of(first, last, [&](const auto& entry) {
                const V3d gap = p - entry.second;
                return std::abs(gap.x) < distance.x && std::abs(gap.y) < distance.y && std::abs(gap.z) < distance.z;
            });
        }
        // Points are compared with kept ones only, so a row doesn't shrink to one point: of 0, 0.8
        // and 1.6 along X with a distance of 1, 0.8 goes and 1.6 stays.
        if (isDouble) continue;
        kept.push_back(p);
        cells.emplace(key(own[0], own[1], own[2]), p);
    }
    points = std::move(kept);
}

// The second try has a tolerance 25 times smaller and comes only after TooFlat, so other failures
// are final.
bool CQuickHull::Construct(std::span<const Vector> points, float weldRatio, bool acceptThin) {
    if (ConstructWithin(50, points, weldRatio)) return true;
    return acceptThin && m_nError == QuickHullError::TooFlat && ConstructWithin(2, points, weldRatio);
}

// `relativeTolerance` counts in steps of a float's precision.
bool CQuickHull::ConstructWithin(double relativeTolerance, std::span<const Vector> points, float weldRatio) {
    *this = {};
    // Set beforehand, so that both early returns below report it.
    m_nError = QuickHullError::TooFlat;
    if (points.size() < 4) return false;

    // Around the origin, coordinates are as exact as can be.
    V3d center(0), mins(DBL_MAX), maxs(-DBL_MAX);
    for (const Vector& p : points) {
        center += ToV3d(p) / double(points.size());
        for (int i = 0; i < 3; ++i)
            mins[i] = std::min<double>(mins[i], p[i]), maxs[i] = std::max<double>(maxs[i], p[i]);
    }
    std::vector<V3d> around;
    for (const Vector& p : points) around.push_back(ToV3d(p) - center);
    // The distance is a share of each side of the box: a ratio of 0.01 and a box of 10 x 4 x 2
    // give 0.1, 0.04 and 0.02.
    if (weldRatio > 0) WeldPoints(around, (maxs - mins) * weldRatio);

    V3d reach(std::max(maxs.x - center.x, center.x - mins.x),
              std::max(maxs.y - center.y, center.y - mins.y),
              std::max(maxs.z - center.z, center.z - mins.z));
    double longest = std::max({reach.x, reach.y, reach.z});
    // The tolerance grows with the coordinates. A reach of 10 along each axis gives 3.03 * 17.32 +
    // 10 = 62.5, and 50 steps of that are about 0.00037. Below a size of 1 it shrinks no further.
    double size = std::max(1.0, 3.03 * std::min(reach.x + reach.y + reach.z, 1.7320508 * longest) + longest);
    CQuickHullBuilder builder(around, size * relativeTolerance * FLT_EPSILON);
    if (!builder.Build()) return false;

    // Takes over what has not been replaced while the hull grew.
    const auto& halfEdges = builder.HalfEdges();
    // From the builder's indices to the new ones, -1 until copied. Points that no remaining face
    // uses never get a number and drop out.
    std::vector<int> newEdges(halfEdges.size(), -1), newVertices(around.size(), -1);
    for (const CQuickHullBuilder::Face& face : builder.Faces()) {
        if (face.isGone) continue;
        Vector normal = ToVector(face.normal);
        // The plane moves back from the centre: with normal (1, 0, 0), d = 2 and a centre at x =
        // 5, the distance is 7. The edge count is the index that the face's first half-edge is
        // about to get.
        m_Faces.push_back({m_HalfEdges.Count(), float(face.area), {normal, float(face.d + face.normal.dot(center))}});
        int edge = face.edge, first = m_HalfEdges.Count();
        do {
            int& vertex = newVertices[halfEdges[edge].origin];
            if (vertex < 0)
                vertex = m_Vertices.AddToTail({ToVector(around[halfEdges[edge].origin] + center), m_HalfEdges.Count()});
            newEdges[edge] = m_HalfEdges.Count();
            // Neighbours in the ring are taken to be the entries before and after; `twin` is still
            // the builder's index.
            m_HalfEdges.push_back(
                {vertex, m_Faces.Count() - 1, m_HalfEdges.Count() + 1, m_HalfEdges.Count() - 1, halfEdges[edge].twin});
            edge = halfEdges[edge].next;
        } while (edge != face.edge);
        // Closes the ring: for a triangle in entries 6 to 8, the next of 8 turns from 9 into 6,
        // and the previous of 6 from 5 into 8.
        m_HalfEdges.back().next = first;
        m_HalfEdges[first].prev = m_HalfEdges.Count() - 1;
    }
    // Has to wait for all faces, as a twin may lie on one that was copied later.
    for (QuickHullHalfEdge_t& edge : m_HalfEdges) edge.twin = newEdges[edge.twin];
    m_vInteriorPoint = ToVector(builder.InteriorPoint() + center);
    m_nError = QuickHullError::None;
    return IsConsistent();
}

// A plane n·p = d around the origin corresponds to the point n/d: the hull of these points has a face for each corner
// of the space between the planes, and the point that corresponds to the face is that corner.
bool CQuickHull::ConstructFromPlanes(std::span<const Plane_t> planes, float weldRatio, const Vector& interiorPoint) {
    *this = {};
    std::vector<Vector> points;
    for (const Plane_t& plane : planes) {
        // Normals point outwards, so the inner point must lie strictly behind each plane.
        float distance = -plane.DistanceTo(interiorPoint);
        if (!(distance > 0)) {
            m_nError = QuickHullError::PointNotInside;
            return false;
        }
        // Seen from the inner point, a plane 4 away becomes a point 0.25 away; a dual face at 0.25
        // leads back to a corner whose distance along that face's normal is 4.
        points.push_back(plane.normal / distance);
    }
    CQuickHull dual;
    if (!dual.ConstructWithin(1, points, 0)) {
        m_nError = dual.m_nError;
        return false;
    }
    float reach = 0;
    for (const QuickHullVertex_t& vertex : dual.m_Vertices) reach = std::max(reach, vertex.position.Length());
    points.clear();
    for (const QuickHullFace_t& face : dual.m_Faces) {
        // Measured against the nearest plane: if that is 0.5 away, `reach` is 2 and a corner
        // beyond about 500,000 counts as infinite. Zero or less means that the planes leave the
        // space open.
        if (!(face.plane.distance > reach * 1e-6f)) { // this corner is infinitely far away
            m_nError = QuickHullError::TooFlat;
            return false;
        }
        points.push_back(face.plane.normal / face.plane.distance + interiorPoint);
    }
    return Construct(points, weldRatio);
}

bool CQuickHull::IsConsistent() const {
    int faceCount = m_Faces.Count();
    // Euler's formula, with two half-edges to an edge. A cube has 6 - 24 / 2 + 8 = 2; an empty
    // hull fails here.
    if (faceCount - m_HalfEdges.Count() / 2 + m_Vertices.Count() != 2) return false;
    bool isConvex = std::ranges::all_of(
        m_Faces, [this](const QuickHullFace_t& face) { return face.plane.DistanceTo(m_vInteriorPoint) <= 0; });
    return isConvex && std::ranges::all_of(m_HalfEdges, [&](const QuickHullHalfEdge_t& edge) {
               if (edge.twin < 0) return false;
               const QuickHullHalfEdge_t &twin = m_HalfEdges[edge.twin], &next = m_HalfEdges[edge.next];
               // Compares addresses, so `edge` must be a reference into the list and not a copy.
               return &m_HalfEdges[twin.twin] == &edge && &m_HalfEdges[next.prev] == &edge && twin.face != edge.face &&
                      next.face == edge.face && next.origin == twin.origin &&
                      m_Vertices[edge.origin].position != m_Vertices[twin.origin].position;
           });
}

// The depth of the hull behind each face, and the least of these: 2 for a box of 10 x 4 x 2. Only
// the directions of face normals are tried. Without faces it is FLT_MAX.
float CQuickHull::ComputeMinimumWidth() const {
    float width = FLT_MAX;
    for (const QuickHullFace_t& face : m_Faces) {
        float depth = 0;
        for (const QuickHullVertex_t& vertex : m_Vertices)
            depth = std::max(depth, -face.plane.DistanceTo(vertex.position));
        width = std::min(width, depth);
    }
    return width;
}

// Scales around the origin, not the hull's middle. The factor should be positive, as normals and
// the order of edges stay. Doubling turns a distance of 3 into 6 and an area of 5 into 20.
void CQuickHull::Scale(float factor) {
    for (QuickHullVertex_t& vertex : m_Vertices) vertex.position *= factor;
    for (QuickHullFace_t& face : m_Faces) face.plane.distance *= factor, face.area *= factor * factor;
    m_vInteriorPoint *= factor;
}

void CQuickHull::Translate(const Vector& offset) {
    for (QuickHullVertex_t& vertex : m_Vertices) vertex.position += offset;
    // Only the part of the offset along the normal counts: (5, 0, 2) moves a plane facing up Z by
    // 2.
    for (QuickHullFace_t& face : m_Faces) face.plane.distance += DotProduct(face.plane.normal, offset);
    m_vInteriorPoint += offset;
}

CUtlVector<int> CQuickHull::EdgesOf(const QuickHullFace_t& face) const {
    CUtlVector<int> edges;
    int edge = face.edge;
    // Ends only if the `next` links lead back to the face's first edge.
    do edges.push_back(edge);
    while ((edge = m_HalfEdges[edge].next) != face.edge);
    return edges;
}

// In the order of m_Vertices, so a half-edge's `origin` is an index into this list too.
CUtlVector<Vector> CQuickHull::Positions() const {
    CUtlVector<Vector> positions;
    for (const QuickHullVertex_t& vertex : m_Vertices) positions.push_back(vertex.position);
    return positions;
}
