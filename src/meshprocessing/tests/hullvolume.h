/*
 * Adds up the volume of a hull from signed tetrahedra between its interior point and a fan of
 * triangles on each face.
 */
#pragma once

#include "meshprocessing/quickhull.h"

inline double Volume(const CQuickHull& hull) {
    double volume = 0;
    for (const QuickHullFace_t& face : hull.m_Faces) {
        CUtlVector<int> edges = hull.EdgesOf(face);
        auto corner = [&](int i) {
            return hull.m_Vertices[hull.m_HalfEdges[edges[i]].origin].position - hull.m_vInteriorPoint;
        };
        /* The fan starts at corner 0, so a face with n corners gives n - 2 triangles. */
        for (int i = 2; i < edges.Count(); ++i)
            volume += DotProduct(corner(0), CrossProduct(corner(i - 1), corner(i))) / 6;
    }
    return volume;
}
