/*
 * Bends points with a tile whose corners each have axes and an origin of their own. A point goes
 * into the space of the tile, is carried along by all four corners, and the four results are
 * blended by how near it is to each. The last matrix then takes it to its destination. Boxes are
 * bent as a grid of such points.
 */
#include "mathlib/tiledeform.h"

void DeformPoints(const TileDeformFrame_t& frame, const matrix3x4_t& intoTile, const matrix3x4_t& back,
                  std::span<Vector> points) {
    constexpr Vector2D kCorners[4] = {{-0.5f, -0.5f}, {0.5f, -0.5f}, {0.5f, 0.5f}, {-0.5f, 0.5f}};
    // The edges on which the axes of each corner lie.
    constexpr int kEdgesX[4] = {0, 0, 2, 2}, kEdgesY[4] = {3, 1, 1, 3};
    // Has slope 0 at 0 and 1, so the weights level off at the edges of the tile. 0.25 becomes
    // 0.156.
    const auto ease = [](float t) { return (3 - 2 * t) * t * t; };

    for (Vector& point : points) {
        Vector local = intoTile.TransformVector(point);
        if (frame.isMirrored) local.x = -local.x;
        // From 0 to 1 across the tile, whose size must not be 0 in x or y.
        const float u = local.x / frame.size.x + 0.5f, v = local.y / frame.size.y + 0.5f;
        const bool isInsideX = u >= 0 && u <= 1, isInsideY = v >= 0 && v <= 1; // what sticks out isn't stretched
        const float s = ease(std::clamp(u, 0.0f, 1.0f)), t = ease(std::clamp(v, 0.0f, 1.0f));
        // The weights add up to 1. In the middle each is 0.25, and at a corner that corner alone
        // counts.
        const float weights[4] = {(1 - s) * (1 - t), s * (1 - t), s * t, (1 - s) * t};
        Vector bent(0, 0, 0);
        for (int i = 0; i < 4; ++i) {
            // Edge i runs from corner i to the next, so corner 2 takes its x stretch from edge 2
            // and its y stretch from edge 1.
            const TileDeformFrame_t::Corner_t& corner = frame.corners[i];
            const float scaleX = isInsideX ? frame.corners[kEdgesX[i]].edgeScale : 1;
            const float scaleY = isInsideY ? frame.corners[kEdgesY[i]].edgeScale : 1;
            const float x = local.x - kCorners[i].x * frame.size.x, y = local.y - kCorners[i].y * frame.size.y;
            bent +=
                (corner.x * (x * scaleX) + corner.y * (y * scaleY) + corner.z * local.z + corner.origin) * weights[i];
        }
        point = back.TransformVector(bent);
    }
}

// A box that is bent lies within its points, as far as these are close enough.
AABB_t DeformBox(const TileDeformFrame_t& frame, const matrix3x4_t& intoTile, const matrix3x4_t& back,
                 const AABB_t& box) {
    // Gives 5 * 5 * 2 = 50 points. The inner ones are needed because a bent side can bulge beyond
    // its corners.
    constexpr int kSteps = 4;
    std::vector<Vector> points;
    const Vector size = box.m_vMaxBounds - box.m_vMinBounds;
    for (int x = 0; x <= kSteps; ++x)
        for (int y = 0; y <= kSteps; ++y)
            for (int z = 0; z <= 1; ++z)
                points.push_back(box.m_vMinBounds +
                                 Vector(size.x * float(x) / kSteps, size.y * float(y) / kSteps, size.z * float(z)));
    DeformPoints(frame, intoTile, back, points);
    AABB_t bent;
    for (const Vector& point : points) bent.AddPoint(point);
    return bent;
}
