/*
 * Measures a polygon by cutting it into a fan of triangles, over which area, centre, normal,
 * closest point and overlap are all worked out. UpdateGeometry stores the bounds, centre, normal
 * and flatness, while the other queries fetch the corners anew on each call. After the geometry
 * has changed, the stored values are out of date until UpdateGeometry runs again.
 */
#include "navmesh/navpoly.h"

#include "mathlib/geometry.h"

// The triangles that meet at the first corner, the last one first.
template <class Visit> static void ForEachTriangle(const NavCorners_t& corners, Visit&& visit) {
    // Four corners give the triangles 0, 2, 3 and 0, 1, 2; fewer than three corners give none.
    for (int i = corners.count - 2; i >= 1; --i) visit(corners.points[0], corners.points[i], corners.points[i + 1]);
}

void CNavPoly::SetPolygon(int polygon) {
    m_nPolygon = polygon;
    UpdateGeometry();
}

void CNavPoly::UpdateGeometry() {
    if (m_nPolygon == NO_POLYGON) return;
    const NavCorners_t corners = GetCorners();
    m_mins = {FLT_MAX, FLT_MAX, FLT_MAX};
    m_maxs = -m_mins;
    for (const Vector& corner : corners) m_mins = VectorMin(m_mins, corner), m_maxs = VectorMax(m_maxs, corner);
    m_isFlat = corners.count == 0 || m_maxs.z - m_mins.z < 0.05f;

    float area = 0;
    Vector center, normal;
    ForEachTriangle(corners, [&](const Vector& a, const Vector& b, const Vector& c) {
        Vector up = CrossProduct(b - a, c - a);
        const float triangleArea = up.Length() / 2;
        // The cross product of a sliver is too short to give a direction, so it counts as facing
        // up.
        if (2 * triangleArea > 1e-9f)
            VectorNormalize(up);
        else
            up = {0, 0, 1};
        area += triangleArea;
        // The sum of the corners is three times the triangle's centre, hence the 3 in the division
        // below. A square from 0 to 10 adds up to (1500, 1500), which over 3 * 100 gives (5, 5).
        center += (a + b + c) * triangleArea;
        normal += up * triangleArea;
    });
    const bool hasArea = area > 1e-6f;
    m_center = hasArea ? center / (3 * area) : corners.points[0];
    m_normal = hasArea ? normal / area : Vector(0, 0, 1);
}

CNavPoly::Side CNavPoly::GetSide(int side) const {
    const NavCorners_t corners = GetCorners();
    if (side < 0 || side >= corners.count) return {};
    return {corners.points[side], corners.points[(side + 1) % corners.count]};
}

float CNavPoly::GetSurfaceArea() const {
    float area = 0;
    ForEachTriangle(GetCorners(),
                    [&](const Vector& a, const Vector& b, const Vector& c) { area += TriangleArea(a, b, c); });
    return area;
}

Vector CNavPoly::GetClosestPoint(const Vector& point) const {
    Vector closest;
    float closestDistance = FLT_MAX;
    ForEachTriangle(GetCorners(), [&](const Vector& a, const Vector& b, const Vector& c) {
        const Vector candidate = ClosestPointOnTriangle(point, a, c, b);
        const float distance = (candidate - point).LengthSqr();
        // On a tie, as on the edge that two triangles share, the one visited first wins.
        if (distance < closestDistance) closest = candidate, closestDistance = distance;
    });
    return closest;
}

bool CNavPoly::IsDegenerate() const {
    // Written as a negation so that an area that is not a number counts as degenerate too.
    if (!(GetSurfaceArea() > 0)) return true;
    const NavCorners_t corners = GetCorners();
    for (int i = 0; i < corners.count; ++i)
        for (int j = i + 1; j < corners.count; ++j)
            if ((corners.points[i] - corners.points[j]).LengthSqr() < 1e-10f) return true;
    return false;
}

// Whether the box reaches the inner side of each of the triangle's edges.
static bool TriangleOverlapsRect(const Vector (&triangle)[3], const Vector2D& mins, const Vector2D& maxs) {
    const Vector lowest = VectorMin(VectorMin(triangle[0], triangle[1]), triangle[2]);
    const Vector highest = VectorMax(VectorMax(triangle[0], triangle[1]), triangle[2]);
    if (maxs.x < lowest.x || mins.x > highest.x || maxs.y < lowest.y || mins.y > highest.y) return false;
    // Turns the edges of a clockwise triangle around, so that the inner side is on the left of
    // each edge below.
    const float turn = CrossProduct(triangle[1] - triangle[0], triangle[2] - triangle[0]).z < 0 ? -1 : 1;
    for (int i = 0; i < 3; ++i) {
        const Vector edge = (triangle[(i + 1) % 3] - triangle[i]) * turn;
        const Vector2D inwards{-edge.y, edge.x};
        // The corner of the box that lies farthest inwards. If even this one is outside the edge,
        // the whole box is; a result of exactly 0 is a touch and passes.
        const Vector2D corner{inwards.x >= 0 ? maxs.x : mins.x, inwards.y >= 0 ? maxs.y : mins.y};
        if (DotProduct(corner - Vector2D{triangle[i].x, triangle[i].y}, inwards) < 0) return false;
    }
    return true;
}

bool CNavPoly::OverlapsRectXY(const Vector2D& mins, const Vector2D& maxs) const {
    bool overlaps = false;
    ForEachTriangle(GetCorners(), [&](const Vector& a, const Vector& b, const Vector& c) {
        overlaps = overlaps || TriangleOverlapsRect({a, c, b}, mins, maxs);
    });
    return overlaps;
}
