#pragma once

#include "meshprocessing/hullsimplification.h"

#include <algorithm>

// A limit as people set it.
inline int HullLimit(int value) { return value >= 4 && value <= 255 ? value : 256; }

inline bool ExceedsLimits(const CQuickHull& hull, const HullSimplificationParams_t& params) {
    return hull.m_Faces.Count() > HullLimit(params.m_nMaxFaces) ||
           hull.m_Vertices.Count() > HullLimit(params.m_nMaxVertices) ||
           hull.m_HalfEdges.Count() > HullLimit(params.m_nMaxHalfEdges);
}

inline Vector CenterOf(const CQuickHull& hull) {
    Vector sum;
    for (const QuickHullVertex_t& vertex : hull.m_Vertices) sum += vertex.position;
    return hull.m_Vertices.IsEmpty() ? sum : sum / float(hull.m_Vertices.Count());
}

// The tolerance as CQuickHull takes it.
inline float WeldRatio(const CQuickHull& hull, const HullSimplificationParams_t& params) {
    Vector mins = hull.m_vInteriorPoint, maxs = mins;
    for (const QuickHullVertex_t& vertex : hull.m_Vertices)
        mins = VectorMin(mins, vertex.position), maxs = VectorMax(maxs, vertex.position);
    Vector size = maxs - mins;
    return params.m_flDistanceTolerance / std::max({size.x, size.y, size.z, params.m_flDistanceTolerance});
}
