#include "mapdoc/maptriangles.h"

#include "mathlib/boxes.h"

void AddTriangle(const MapTriangleQuery_t& query, const Vector (&corners)[3], const Vector* normals,
                 MapTriangles_t& triangles) {
    Vector seen[3];
    for (int k = 0; k < 3; ++k) seen[k] = query.toSpace.TransformVector(corners[k]);
    const Vector center = (query.box.m_vMinBounds + query.box.m_vMaxBounds) * 0.5f;
    if (!query.ignoreBox &&
        !TriangleIntersectsAABB(center, query.box.m_vMaxBounds - center, seen[0], seen[1], seen[2], 0))
        return;
    for (int k = 0; k < 3; ++k) {
        triangles.positions.push_back(seen[k]);
        if (query.wantsNormals)
            triangles.normals.push_back(normals ? query.toSpace.RotateVector(normals[k]) : Vector());
    }
}
