#pragma once
// Lays decals onto the world: cuts out the surface below them and gives it their texture.
//
//   ProjectedOverlay decal = ProjectOverlayOntoTriangles(polygons, worldTriangles, {.depth = 64});

#include "polygonmesh/facepolygon.h"

#include <cstdint>

struct OverlayProjection {
    float depth = 0; // how far the projection reaches; 0: without an end, and also above the overlay
    bool projectOnBackfaces = false;
    // Without backfaces: how much a triangle may be turned away from the overlay, from 0 to 180.
    float maxAngleDegrees = 90;
};

// Three points for each triangle on the surface, and as many entries in each of the other lists. An attribute that no
// overlay polygon has stays empty.
struct ProjectedOverlay {
    struct Source {
        uint32_t triangle; // of those projected on
        Vector weights;    // of its corners
    };
    CUtlVector<Vector> positions;
    CUtlVector<Source> sources;
    CUtlVector<Vector2D> texCoords;
    CUtlVector<Vector4D> firstAttribute, secondAttribute;
};

// The overlay's polygons are projected against their mean normal, and each gives its part of the result in turn. The
// surface has three points for each triangle.
ProjectedOverlay ProjectOverlayOntoTriangles(std::span<const CMeshFacePolygon> overlay, std::span<const Vector> surface,
                                             const OverlayProjection& projection);
