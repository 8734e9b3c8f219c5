#pragma once
// What people ask of a simplified hull, as hulls are compared with it.

#include "meshprocessing/hullsimplification.h"

#include <algorithm>
#include <climits>

// A limit as people set it.
inline int HullLimit(int value) { return value >= 4 && value <= 255 ? value : 256; }

// Whether a hull or a mesh has more than it may.
inline bool ExceedsLimits(const auto& hull, const HullSimplificationParams_t& params) {
    const auto limit = [&](int value) {
        if (params.m_bIsForPhysics) return HullLimit(value);
        return value >= 4 ? value : INT_MAX;
    };
    return hull.m_Faces.Count() > limit(params.m_nMaxFaces) || hull.m_Vertices.Count() > limit(params.m_nMaxVertices) ||
           hull.m_HalfEdges.Count() > limit(params.m_nMaxHalfEdges);
}

inline Vector CenterOf(const CQuickHull& hull) {
    Vector sum;
    for (const QuickHullVertex_t& vertex : hull.m_Vertices) sum += vertex.position;
    return hull.m_Vertices.IsEmpty() ? sum : sum / float(hull.m_Vertices.Count());
}

// The tolerance as CQuickHull takes it.
inline float GetWeldRatio(std::span<const Vector> points, float tolerance) {
    Vector mins = points[0], maxs = points[0];
    for (const Vector& p : points) mins = VectorMin(mins, p), maxs = VectorMax(maxs, p);
    const Vector size = maxs - mins;
    tolerance = std::max(tolerance, 1.1920929e-5f);
    return tolerance / std::max({size.x, size.y, size.z, tolerance});
}
inline float GetWeldRatio(const CQuickHull& hull, const HullSimplificationParams_t& params) {
    CUtlVector<Vector> points{hull.m_vInteriorPoint};
    for (const QuickHullVertex_t& vertex : hull.m_Vertices) points.push_back(vertex.position);
    return GetWeldRatio(points, params.m_flDistanceTolerance);
}

// Where two sides of a thin shape meet at an acute angle, tilting one a little moves their edge far out.
inline bool ReachesFarBeyond(const CQuickHull& result, const CQuickHull& hull) {
    const auto boxOf = [](const CQuickHull& around) {
        std::pair box{around.m_Vertices[0].position, around.m_Vertices[0].position};
        for (const QuickHullVertex_t& vertex : around.m_Vertices)
            box = {VectorMin(box.first, vertex.position), VectorMax(box.second, vertex.position)};
        return box;
    };
    const auto [mins, maxs] = boxOf(hull);
    const auto [newMins, newMaxs] = boxOf(result);
    const Vector size = maxs - mins, beyond = VectorMax(mins - newMins, newMaxs - maxs);
    return std::max({beyond.x, beyond.y, beyond.z}) > std::max({size.x, size.y, size.z}) / 4;
}
