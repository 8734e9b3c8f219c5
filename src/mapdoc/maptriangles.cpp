/*
 * Collects triangles that touch a query's box, and bends those of a mesh in a deformed instance
 * first. AddBentTriangles gathers the unbent mesh in world space, has DeformTriangles bend
 * positions and normals, and passes each result to AddTriangle, which moves it to the box's space
 * and tests it there. The box can't be tested earlier, as bending may move a triangle into it or
 * out of it.
 */
#include "mapdoc/maptriangles.h"

#include "mapdoc/instances/instance.h"
#include "mathlib/boxes.h"
#include "mathlib/tiledeform.h"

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
        // A missing normal still gets an entry, so that normals[i] belongs to positions[i].
        if (query.wantsNormals)
            triangles.normals.push_back(normals ? query.toSpace.RotateVector(normals[k]) : Vector());
    }
}

// What was at right angles to the surface is so again: its tangents say where that lies now.
static void DeformTriangles(const TileDeformation_t& bend, MapTriangles_t& triangles) {
    // A tile of 256 by 512 gives steps of 2.
    const float step = std::min(bend.frame.size.x, bend.frame.size.y) / 128;
    std::vector<Vector> tangents; // two for each normal
    for (int i = 0; i < triangles.normals.Count(); ++i) {
        const Vector& normal = triangles.normals[i];
        // The axis must not be nearly parallel to the normal, or their cross product would vanish.
        // The normal (0, 0, 1) gives x = (0, -1, 0) and y = (1, 0, 0), and x cross y is the normal
        // again.
        const Vector x =
            VectorNormalized(CrossProduct(std::abs(normal.x) < 0.7f ? Vector(1, 0, 0) : Vector(0, 1, 0), normal));
        tangents.push_back(triangles.positions[i] + x * step);
        tangents.push_back(triangles.positions[i] + CrossProduct(normal, x) * step);
    }
    for (std::span<Vector> points : {std::span<Vector>(triangles.positions), std::span(tangents)})
        DeformPoints(bend.frame, bend.intoTile, bend.back, points);
    for (int i = 0; i < triangles.normals.Count(); ++i) {
        const Vector x = tangents[size_t(i) * 2] - triangles.positions[i],
                     y = tangents[size_t(i) * 2 + 1] - triangles.positions[i];
        // Mirroring reverses the handedness of the bent tangents, so the factors change places.
        triangles.normals[i] = VectorNormalized(bend.frame.isMirrored ? CrossProduct(y, x) : CrossProduct(x, y));
    }
}

bool AddBentTriangles(const MapTriangleQuery_t& query, CMapNode& node, const CMapInstancePath& path,
                      MapTriangles_t& triangles) {
    if (node.GetMeshNode() != &node || std::ranges::none_of(path, &CMapInstance::GetDeformation)) return false;
    const CMapInstancePathState seen = ComputeInstancePathState(path, node, {});
    if (!seen.m_pDeformation) return false; // an instance in the tile is scaled to nothing
    MapTriangleQuery_t all = query;
    all.ignoreBox = true;
    all.toSpace = node.GetTransformMatrix();
    MapTriangles_t bent;
    node.GetTrianglesInBox(all, bent);
    DeformTriangles(*seen.m_pDeformation, bent);
    const bool isMirrored = seen.m_pDeformation->frame.isMirrored; // else fronts would look inwards
    // Swapping two corners reverses the winding. Normals are read in the same order, to stay with
    // their corners.
    const int order[] = {0, isMirrored ? 2 : 1, isMirrored ? 1 : 2};
    for (int i = 0; i + 2 < bent.positions.Count(); i += 3) {
        Vector corners[3], normals[3];
        for (int k = 0; k < 3; ++k) {
            corners[k] = bent.positions[i + order[k]];
            if (query.wantsNormals) normals[k] = bent.normals[i + order[k]];
        }
        AddTriangle(query, corners, query.wantsNormals ? normals : nullptr, triangles);
    }
    return true;
}
