/*
 * Builds the volumes that lights fill as points joined by triangles, finds the edges worth drawing
 * and cuts a surface to a box. Balls and cones have a radius of 1, are made at first use and are
 * shared as pointers to const, so callers size and place them with a matrix; spots and window
 * frusta are made to measure. Triangles hold indices into the points, and GetShapeEdges relies on
 * neighbours sharing those indices.
 */
#include "mapdoc/shadowslots/lightshapes.h"

#include "mathlib/kmatrix.h"
#include "mathlib/plane.h"

#include <map>
#include <numbers>

static constexpr float kPi = std::numbers::pi_v<float>;

// --- Balls and cones ------------------------------------------------------------------------------------

LightShapePtr GetSphereShape() {
    static const LightShapePtr sphere = [] {
        constexpr float a = 0.525731086730957f, b = 0.8506507873535156f;
        LightShape_t shape{{{-a, 0, b},
                            {a, 0, b},
                            {-a, 0, -b},
                            {a, 0, -b},
                            {0, b, a},
                            {0, b, -a}, // an icosahedron
                            {0, -b, a},
                            {0, -b, -a},
                            {b, a, 0},
                            {-b, a, 0},
                            {b, -a, 0},
                            {-b, -a, 0}}};
        static constexpr std::array<int, 3> kFaces[] = {{4, 0, 1},  {9, 0, 4},  {5, 9, 4},  {5, 4, 8},  {8, 4, 1},
                                                        {10, 8, 1}, {3, 8, 10}, {3, 5, 8},  {2, 5, 3},  {7, 2, 3},
                                                        {10, 7, 3}, {6, 7, 10}, {11, 7, 6}, {0, 11, 6}, {1, 0, 6},
                                                        {1, 6, 10}, {0, 9, 11}, {11, 9, 2}, {2, 9, 5},  {2, 7, 11}};
        // Keyed by the sorted pair, so whichever way a face runs along an edge, the second face
        // finds the point that the first one made. 12 corners and 30 edges give 42 points, and 20
        // faces give 80 triangles.
        std::map<std::pair<int, int>, int> middles; // of edges
        const auto middle = [&](int p, int q) {
            const auto [entry, isNew] = middles.emplace(std::minmax(p, q), int(shape.points.size()));
            if (isNew) shape.points.push_back(VectorNormalized(shape.points[size_t(p)] + shape.points[size_t(q)]));
            return entry->second;
        };
        for (const auto& [p, q, r] : kFaces) {
            const int pq = middle(p, q), qr = middle(q, r), rp = middle(r, p);
            for (const std::array<int, 3>& triangle : {std::array{p, pq, rp}, {q, qr, pq}, {r, rp, qr}, {pq, qr, rp}})
                shape.triangles.push_back(triangle);
        }
        const auto& [i, j, k] = shape.triangles[0];
        const Vector center = (shape.points[size_t(i)] + shape.points[size_t(j)] + shape.points[size_t(k)]) / 3;
        for (Vector& point : shape.points) point /= center.Length(); // so that no side cuts into the ball
        return std::make_shared<const LightShape_t>(std::move(shape));
    }();
    return sphere;
}

static LightShape_t MakeConeShape(float angle, float radius) {
    constexpr int kSegments = 24;
    constexpr float kWidestStep = 10 * kPi / 180;
    LightShape_t shape{{{radius, 0, 0}}};
    // Rings lie 10 degrees apart, or 0.3 of the angle when that is less: 27 degrees gives four, at
    // 8.1, 16.2, 24.3 and 27. A right angle gets nine, and taking off 0.001 keeps rounding from
    // adding a tenth.
    const int rings = int(std::ceil(angle / std::min(0.3f * angle, kWidestStep) - 0.001f));
    const auto pointAt = [](int ring, int segment) {
        return ring == 0 ? 0 : 1 + (ring - 1) * kSegments + segment % kSegments;
    };
    for (int ring = 1; ring <= rings; ++ring) {
        const float phi = std::min(float(ring) * std::min(0.3f * angle, kWidestStep), angle);
        for (int k = 0; k < kSegments; ++k) {
            const float turn = float(k) * 2 * kPi / kSegments;
            shape.points.push_back(
                Vector(std::cos(phi), std::sin(phi) * std::cos(turn), std::sin(phi) * std::sin(turn)) * radius);
            const int last = pointAt(ring - 1, k), lastNext = pointAt(ring - 1, k + 1);
            const int own = pointAt(ring, k), next = pointAt(ring, k + 1);
            shape.triangles.push_back({last, own, next});
            // Ring 0 is a single point, so there the second triangle would have no area.
            if (last != lastNext) shape.triangles.push_back({last, next, lastNext});
        }
    }
    const int tip = int(shape.points.size());
    shape.points.push_back({});
    for (int k = 0; k < kSegments; ++k) shape.triangles.push_back({tip, pointAt(rings, k + 1), pointAt(rings, k)});
    return shape;
}

LightShapePtr GetConeShape(float cosine) {
    constexpr int kSteps = 60; // of three degrees
    static const std::vector<LightShapePtr> cones = [] {
        std::vector<LightShapePtr> made;
        for (int i = 1; i <= kSteps; ++i)
            made.push_back(std::make_shared<const LightShape_t>(MakeConeShape(float(i) * kPi / kSteps, 1)));
        return made;
    }();
    // Negated so that NaN gets the whole ball too. Below, the first cone whose cosine is no
    // greater than the one asked for is the narrowest that is wide enough: 0.9 is 25.8 degrees, 24
    // is too narrow, so it gets 27. Exactly -1 matches no step and gets the last cone, at 180
    // degrees.
    if (!(cosine >= -1)) return GetSphereShape();
    for (int i = 1; i < kSteps; ++i)
        if (std::cos(float(i) * kPi / kSteps) <= cosine) return cones[size_t(i - 1)];
    return cones.back();
}

LightShape_t MakeSpotShape(float angle, float range) {
    angle = std::min(angle, kPi / 2);
    // Rounds up to steps of 3 degrees, so 20 becomes 21, while the 0.001 keeps 15 from becoming
    // 18.
    if (angle >= 15 * kPi / 180) {
        const float step = 3 * kPi / 180;
        return MakeConeShape(std::ceil(angle / step - 0.001f) * step, range * 1.01f);
    }
    constexpr int kSides = 32;
    const float radius = std::tan(angle) * range / std::cos(kPi / kSides); // the circle lies within the sides
    // Point 0 is the tip, 1 the middle of the flat end, and the corners around it start at 2. The
    // end stands at x = range, which nothing within the range can pass.
    LightShape_t shape{{{}, {range, 0, 0}}};
    for (int k = 0; k < kSides; ++k) {
        const float turn = float(k) * 2 * kPi / kSides;
        shape.points.push_back({range, radius * std::cos(turn), radius * std::sin(turn)});
        const int own = 2 + k, next = 2 + (k + 1) % kSides;
        shape.triangles.push_back({0, next, own});
        shape.triangles.push_back({1, own, next});
    }
    return shape;
}

// --- Windows --------------------------------------------------------------------------------------------

// Corners around the window's outline, from -1 to 1 across it.
static std::vector<Vector2D> MakeWindowOutline(float shape) {
    if (shape <= 0.05f) return {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    // With an exponent of 1 this is a circle of radius 1.01, and smaller ones push it towards the
    // square. The sign is set apart because pow gives NaN for a negative base with a fractional
    // exponent.
    const auto pointAt = [shape](float angle) {
        const auto part = [shape](float x) { return std::copysign(std::pow(std::abs(x), shape), x); };
        return Vector2D(part(std::sin(angle)), part(std::cos(angle))) * 1.01f;
    };
    // The lines that touch the outline at a dozen points, and where they meet.
    constexpr int kSides = 12;
    std::vector<Vector2D> corners;
    for (int k = 0; k < kSides; ++k) {
        const float angles[] = {float(k - 1) * 2 * kPi / kSides, float(k) * 2 * kPi / kSides};
        Vector2D points[2], tangents[2];
        for (int i = 0; i < 2; ++i) {
            points[i] = pointAt(angles[i]);
            tangents[i] = pointAt(angles[i] + 0.01f) - pointAt(angles[i] - 0.01f);
        }
        // Crossing points[0] + tangents[0] * along = points[1] + tangents[1] * s with tangents[1]
        // removes s. For a circle the corners land at 1.01 / cos(15 degrees), about 1.046.
        // Parallel lines never meet, so they get the midpoint instead of a division by zero.
        const float cross = tangents[0].x * tangents[1].y - tangents[0].y * tangents[1].x;
        const Vector2D gap = points[1] - points[0];
        const float along = cross == 0 ? 0.5f : (gap.x * tangents[1].y - gap.y * tangents[1].x) / cross;
        corners.push_back(cross == 0 ? (points[0] + points[1]) * 0.5f : points[0] + tangents[0] * along);
    }
    return corners;
}

LightShape_t MakeFrustumShape(const BarnLightDesc_t& light) {
    const std::vector<Vector2D> outline = MakeWindowOutline(light.m_flShape);
    const int count = int(outline.size());
    LightShape_t shape;
    // Corner k is point k at depth 0 and point k + count at depth 1. The square window gives 8
    // points and 12 triangles, a rounded one 24 and 44.
    for (const float depth : {0.0f, 1.0f})
        for (const Vector2D& corner : outline)
            shape.points.push_back(
                KMatrixTransformPointProjective(light.m_mFromClipSpace, Vector(corner.x, corner.y, depth)));
    for (int k = 0; k < count; ++k) {
        const int last = (k + count - 1) % count;
        shape.triangles.push_back({last, k, k + count});
        shape.triangles.push_back({k + count, last + count, last});
        // Each end is a fan around its first corner. The two wind in opposite directions, as the
        // ends face away from each other.
        if (k < 2) continue; // both ends
        shape.triangles.push_back({0, k, k - 1});
        shape.triangles.push_back({count, count + k - 1, count + k});
    }
    return shape;
}

// --- For drawing ----------------------------------------------------------------------------------------

std::vector<std::array<int, 2>> GetShapeEdges(const LightShape_t& shape) {
    std::map<std::pair<int, int>, std::vector<Vector>> normals; // of the sides at each edge
    for (const std::array<int, 3>& triangle : shape.triangles) {
        const Vector corners[] = {
            shape.points[size_t(triangle[0])], shape.points[size_t(triangle[1])], shape.points[size_t(triangle[2])]};
        const Vector normal = VectorNormalized(CrossProduct(corners[1] - corners[0], corners[2] - corners[0]));
        for (int i = 0; i < 3; ++i)
            normals[std::minmax(triangle[size_t(i)], triangle[size_t((i + 1) % 3)])].push_back(normal);
    }
    std::vector<std::array<int, 2>> edges;
    // Leaves out an edge where exactly two triangles meet with normals less than about 0.8 degrees
    // apart, such as the diagonals across a frustum's flat sides: the square one keeps 12 of 18
    // edges. An edge with a single triangle, as clipping leaves behind, is kept.
    for (const auto& [edge, sides] : normals)
        if (sides.size() != 2 || DotProduct(sides[0], sides[1]) < 0.9999f) edges.push_back({edge.first, edge.second});
    return edges;
}

LightShapePtr ClipShape(const LightShape_t& shape, const matrix3x4_t& toWorld, const OrientedBox_t& box) {
    const Vector axes[] = {
        QuaternionForward(box.orientation), QuaternionLeft(box.orientation), QuaternionUp(box.orientation)};
    matrix3x4_t toShape;
    // The cutting is done in the world and the result taken back, so toWorld still applies to it.
    // Just the surface is cut: no new sides close the holes, and a box wholly inside the shape
    // gives null, as no triangle reaches into it.
    if (!MatrixInverseGeneral(toWorld, toShape)) return nullptr;
    LightShape_t clipped;
    const auto addPoint = [&](const Vector& point) {
        const auto found = std::ranges::find(clipped.points, point);
        if (found != clipped.points.end()) return int(found - clipped.points.begin());
        clipped.points.push_back(point);
        return int(clipped.points.size()) - 1;
    };
    for (const std::array<int, 3>& triangle : shape.triangles) {
        std::vector<Vector> polygon;
        for (const int i : triangle) polygon.push_back(toWorld.TransformVector(shape.points[size_t(i)]));
        for (int side = 0; side < 6 && !polygon.empty(); ++side) {
            // Sides 0 to 2 face against the axes, 3 to 5 along them. With the centre at 7 and a
            // half extent of 2 along x, side 0 keeps -x >= -9 and side 3 keeps x >= 5.
            const Vector inwards = side < 3 ? -axes[side] : axes[side - 3];
            const float distance = DotProduct(inwards, box.center) - std::abs(box.halfExtents[side % 3]);
            // A plane adds at most one corner to a convex polygon.
            std::vector<Vector> kept(polygon.size() + 1);
            const int count =
                ClipPolyToPlane(polygon.data(), int(polygon.size()), kept.data(), inwards, distance, 0.01f);
            kept.resize(size_t(count));
            polygon = std::move(kept);
        }
        for (size_t i = 2; i < polygon.size(); ++i)
            clipped.triangles.push_back({addPoint(polygon[0]), addPoint(polygon[i - 1]), addPoint(polygon[i])});
    }
    if (clipped.triangles.empty()) return nullptr;
    for (Vector& point : clipped.points) point = toShape.TransformVector(point);
    return std::make_shared<const LightShape_t>(std::move(clipped));
}
