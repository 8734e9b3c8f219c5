#pragma once
// The vertices and polygons of a navigation mesh, which all its areas share.

#include "mathlib/vector.h"
#include "morv0/vector.h"

#include <cstdint>
#include <span>

class CUtlBuffer;

// Side i of a polygon runs from corner i to the next one. Seen from above, the corners go round counter-clockwise.
struct NavCorners_t {
    static constexpr int MAX_COUNT = 4;
    Vector points[MAX_COUNT];
    int count = 0;

    const Vector* begin() const { return points; }
    const Vector* end() const { return points + count; }
};

class NavGeometryManager {
public:
    struct Polygon {
        int32_t vertices[NavCorners_t::MAX_COUNT] = {};
        int32_t count = 0;
    };

    void Clear() { *this = {}; }

    // Adds vertices of its own for the polygon. Returns its index, -1 for more than four corners.
    int AddPolygon(std::span<const Vector> corners);
    // Replaces everything. False, and then empty, when a polygon has a vertex that isn't there.
    bool Build(CUtlVector<Vector> positions, CUtlVector<Polygon> polygons, bool withNormals);
    void ComputeVertexNormals();
    void Load(CUtlBuffer& buf, uint32_t fileVersion);

    bool HasPolygon(int polygon) const { return m_Polygons.IsValidIndex(polygon); }
    NavCorners_t GetCorners(int polygon) const; // none for an index without a polygon

    const CUtlVector<Vector>& GetPositions() const { return m_Positions; }
    const CUtlVector<Polygon>& GetPolygons() const { return m_Polygons; }
    const CUtlVector<Vector>& GetNormals() const { return m_Normals; } // one for each position, or none

private:
    bool IsConsistent() const;

    CUtlVector<Vector> m_Normals, m_Positions;
    CUtlVector<Polygon> m_Polygons;
};
