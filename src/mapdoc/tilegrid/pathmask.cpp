/*
 * Draws bands, diamonds and triangles into a mask of path strength. Each shape is a function from
 * a place to a strength, which Draw calls for the points that aren't too steep. Draw also clamps
 * the result and keeps the larger of old and new, so drawing can raise a value but not lower it.
 */
#include "mapdoc/tilegrid/pathmask.h"

#include "mathlib/geometry.h"

// Calls `strength` with each point that is flat enough; it says what the mask gets there, from 0 to 255.
template <class Strength> static void Draw(const PathMaskPoints_t& points, const Strength& strength) {
    constexpr float kFlat = 0.707f; // 45 degrees
    for (size_t i = 0; i < points.mask.size(); ++i) {
        if (points.normals[i].z < kFlat) continue;
        const float value = strength(Vector2D(points.positions[i].x, points.positions[i].y));
        // The fraction is cut off: half opacity gives 127.5 and is stored as 127.
        points.mask[i] = std::max(points.mask[i], uint8_t(std::clamp(value, 0.0f, 255.0f)));
    }
}

void DrawMaskBands(const PathMaskPoints_t& points, std::span<const PathBand_t> bands, const PathBrush_t& brush) {
    const float opacity = std::clamp(brush.opacity, 0.0f, 1.0f), falloff = std::clamp(brush.falloff, 0.0f, 1.0f);
    Draw(points, [&](const Vector2D& point) {
        float soft = 0, inside = 0;
        for (const PathBand_t& band : bands) {
            const float distance = DistanceToLine2D(point, band.start, band.end);
            // Skipping a radius of 0 also keeps it out of the division below.
            if (band.radius <= 0 || distance > band.radius) continue;
            inside = 1;
            soft = std::max(soft, 1 - distance / band.radius);
        }
        // Falloff blends between full strength and a linear slope. At distance 5 of radius 10,
        // falloff 1 gives 0.5, falloff 0.5 gives 0.75 and falloff 0 gives 1, each times the
        // opacity.
        return opacity * (inside + (soft - inside) * falloff) * 255;
    });
}

void DrawMaskDiamond(const PathMaskPoints_t& points, const Vector2D& center, float radius, const PathBrush_t& brush) {
    Draw(points, [&](const Vector2D& point) {
        const bool isInside = std::abs(point.x - center.x) + std::abs(point.y - center.y) <= radius;
        return isInside ? brush.opacity * 255 : 0;
    });
}

void DrawMaskTriangle(const PathMaskPoints_t& points, const Vector2D& a, const Vector2D& b, const Vector2D& c,
                      const PathBrush_t& brush) {
    const auto dot = [](const Vector2D& p, const Vector2D& q) { return p.x * q.x + p.y * q.y; };
    const Vector2D toB = b - a, toC = c - a;
    // Products for the barycentric coordinates u and v of a point along toB and toC.
    const float bb = dot(toB, toB), bc = dot(toB, toC), cc = dot(toC, toC), size = bb * cc - bc * bc;
    if (size == 0) return; // it has no area
    Draw(points, [&](const Vector2D& point) {
        const Vector2D toPoint = point - a;
        const float bp = dot(toB, toPoint), cp = dot(toC, toPoint);
        const float u = (cc * bp - bc * cp) / size, v = (bb * cp - bc * bp) / size;
        // The side between b and c, where u + v is 1, is left out, while the two sides at a belong
        // to the triangle.
        return u >= 0 && v >= 0 && u + v < 1 ? brush.opacity * 255 : 0;
    });
}
