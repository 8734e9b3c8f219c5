#pragma once
// The surface of a navigation area: a polygon of the mesh's geometry, and what has to be known of it quickly.

#include "navmesh/geometry.h"

#include <cfloat>

class CNavPoly {
public:
    static constexpr int NO_POLYGON = -1;

    explicit CNavPoly(const NavGeometryManager& geometry) : m_pGeometry(&geometry) {}

    void SetPolygon(int polygon); // NO_POLYGON leaves the cached values below alone
    void UpdateGeometry();        // after the polygon has changed
    int GetPolygon() const { return m_nPolygon; }

    NavCorners_t GetCorners() const { return m_pGeometry->GetCorners(m_nPolygon); }
    // An area without a polygon has four sides too, at the origin.
    int GetSideCount() const { return m_pGeometry->HasPolygon(m_nPolygon) ? GetCorners().count : 4; }
    struct Side {
        Vector start, end;
    };
    Side GetSide(int side) const; // at the origin where there is none

    float GetSurfaceArea() const;
    Vector GetClosestPoint(const Vector& point) const;
    // Without a surface, or with two corners in one place.
    bool IsDegenerate() const;
    // Seen from above. Touching is enough.
    bool OverlapsRectXY(const Vector2D& mins, const Vector2D& maxs) const;

    Vector m_center;
    Vector m_normal; // its length is 1 for a plane surface, and a little less for a bent one
    Vector m_mins{FLT_MAX, FLT_MAX, FLT_MAX}, m_maxs{-FLT_MAX, -FLT_MAX, -FLT_MAX};
    bool m_isFlat = false; // level, within 0.05

private:
    const NavGeometryManager* m_pGeometry;
    int m_nPolygon = NO_POLYGON;
};
