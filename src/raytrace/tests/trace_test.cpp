// What rays hit, beside a search through all triangles in double precision.

#include "raytrace/raytrace.h"

#include "morv0/threads.h"

#include <array>
#include <atomic>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace {

using Corners = std::array<Vector, 3>;
struct Segment {
    Vector start, end;
};

// Later than any hit, so std::min prefers a real one.
constexpr double MISS = INFINITY;

// How much of the way to its end a ray goes until it hits the triangle. A positive margin makes the triangle smaller.
double HitTriangle(const Corners& corners, const Segment& ray, double margin) {
    using Vec = std::array<double, 3>;
    // Widened before the subtraction, so that the differences do not carry the rounding of floats.
    auto way = [](const Vector& a, const Vector& b) {
        return Vec{double(b.x) - a.x, double(b.y) - a.y, double(b.z) - a.z};
    };
    auto dot = [](const Vec& a, const Vec& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; };
    auto cross = [](const Vec& a, const Vec& b) {
        return Vec{a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
    };
    // Solves start + t * direction = corner0 + weight1 * e1 + weight2 * e2 by Cramer's rule.
    // `normal` is at right angles to the ray and e2, not to the triangle.
    Vec direction = way(ray.start, ray.end), e1 = way(corners[0], corners[1]), e2 = way(corners[0], corners[2]);
    Vec normal = cross(direction, e2), toStart = way(corners[0], ray.start), side = cross(toStart, e1);
    // Signed, so the divisions work for both sides of the triangle. For a parallel ray it is 0;
    // the quotients become infinite or NaN, and the comparisons below turn that into a miss.
    double area = dot(e1, normal);
    double weight1 = dot(toStart, normal) / area, weight2 = dot(direction, side) / area, t = dot(e2, side) / area;
    bool isHit = t > 0 && t <= 1 && weight1 >= margin && weight2 >= margin && weight1 + weight2 <= 1 - margin;
    return isHit ? t : MISS;
}

// All rays must hit what the search finds. Within the margin around the edges, either answer is right.
void ExpectTrueHits(const std::vector<Corners>& triangles, const std::vector<Segment>& rays, double margin) {
    RayTracingEnvironment scene;
    for (const Corners& t : triangles) scene.AddTriangle(0, t[0], t[1], t[2], {});
    scene.SetupAccelerationStructure();
    // Sized beforehand, because the batch keeps pointers to the elements until the flush.
    std::vector<RayHit> hits(rays.size());
    RayTracingBatch batch;
    for (size_t i = 0; i < rays.size(); ++i) scene.AddRayToBatch(batch, rays[i].start, rays[i].end, &hits[i]);
    scene.FlushRayBatch(batch);

    // Shared by the threads, hence atomic.
    std::atomic<int> wrong = 0, found = 0;
    ParallelFor(int(rays.size()), [&](int i) {
        double earliest = MISS, latest = MISS, length = (rays[i].end - rays[i].start).Length();
        for (const Corners& triangle : triangles) {
            // The enlarged triangles give the earliest acceptable hit and the shrunk ones the
            // latest. With a margin of 1e-4, a ray at weight 0.00005 hits both no shrunk and an
            // enlarged triangle there, so a hit and a miss both pass.
            earliest = std::min(earliest, HitTriangle(triangle, rays[i], -margin));
            latest = std::min(latest, HitTriangle(triangle, rays[i], margin));
        }
        double t = hits[i].IsHit() ? hits[i].distance / length : MISS;
        // If both sides miss, infinity is compared with infinity and neither condition holds. A
        // hit where even the enlarged triangles have none is below `earliest` and counts as wrong.
        if (t < earliest - 1e-5 || t > latest + 1e-5) ++wrong;
        if (hits[i].IsHit()) ++found;
    });
    EXPECT_EQ(wrong, 0);
    // Guards the test itself: it would say little if nearly no ray hit, or if none missed.
    EXPECT_GT(found, int(rays.size()) / 10);
    EXPECT_LT(found, int(rays.size()));
}

TEST(RayTracing, RaysInAllDirectionsHitTheNearestTriangle) {
    // A fixed seed, so that a failure can be repeated.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-1000, 1000), size(-80, 80);
    std::vector<Corners> triangles(4000);
    for (Corners& triangle : triangles) {
        Vector center(place(random), place(random), place(random));
        for (Vector& corner : triangle) corner = center + Vector(size(random), size(random), size(random));
    }
    std::vector<Segment> rays(4000);
    for (Segment& ray : rays)
        ray = {{place(random), place(random), place(random)}, {place(random), place(random), place(random)}};
    ExpectTrueHits(triangles, rays, 1e-4);
}

// Blocks on a grid, as in a map: rays run along their faces, edges and corners, where the tree is split too.
TEST(RayTracing, RaysAlongTheAxesHitGridAlignedBlocks) {
    std::mt19937 random(2);
    std::uniform_int_distribution<int> cell(-8, 8), axis(0, 2);
    auto point = [&] { return Vector(float(cell(random)), float(cell(random)), float(cell(random))) * 16; };
    std::vector<Corners> triangles;
    for (int block = 0; block < 60; ++block) {
        Vector mins = point();
        for (int side = 0; side < 6; ++side) {
            // The two axes in the plane of the side. Side 4 lies across axis 1, so x is 2 and y is
            // 0; sides from 3 on are moved to the far end of the block.
            int x = (side + 1) % 3, y = (side + 2) % 3;
            Vector a = mins;
            if (side >= 3) a[side - 3] += 16;
            Vector b = a, c = a, d = a;
            b[x] += 16, c[x] += 16, c[y] += 16, d[y] += 16;
            triangles.push_back({a, b, c});
            triangles.push_back({a, c, d});
        }
    }
    std::vector<Segment> rays(6000);
    for (Segment& ray : rays) {
        ray.start = ray.end = point();
        int along = axis(random);
        // Blocks reach from -128 to 144, so the rays start and end outside.
        ray.start[along] = -200, ray.end[along] = 200;
        if (random() % 2) std::swap(ray.start, ray.end);
        // Half a cell along one axis takes the ray off the edges there, but it stays in a grid
        // plane of the other axis. The rest run right along edges.
        if (random() % 2) ray.start[(along + 1) % 3] += 8, ray.end[(along + 1) % 3] += 8;
    }
    // No margin is needed: the coordinates are small multiples of 8, which the search computes
    // with exactly.
    ExpectTrueHits(triangles, rays, 0);
}

// Rays from inside a room to the corners and edges of the triangles that its walls are made of.
TEST(RayTracing, NoRaySlipsThroughBetweenTriangles) {
    constexpr int SIZE = 40;
    RayTracingEnvironment room;
    std::vector<Vector> targets;
    for (int side = 0; side < 6; ++side)
        for (int u = 0; u < SIZE; ++u)
            for (int v = 0; v < SIZE; ++v) {
                auto corner = [&](float du, float dv) {
                    Vector p;
                    p[side % 3] = side < 3 ? 0.1f : 0.1f + SIZE * 1.1f;
                    // Neighbouring cells reach a common corner by the same sum, 3 + 1 or 4 + 0, so
                    // it is the same to the last bit and any gap would be the tracer's. The
                    // factors 0.1 and 1.1 make sure that rounding takes place.
                    p[(side + 1) % 3] = 0.1f + (float(u) + du) * 1.1f;
                    p[(side + 2) % 3] = 0.1f + (float(v) + dv) * 1.1f;
                    return p;
                };
                room.AddQuad(0, corner(0, 0), corner(1, 0), corner(1, 1), corner(0, 1), {});
                // A corner, points on two edges, and one on the diagonal from the first corner of
                // the quad to the third.
                targets.insert(targets.end(), {corner(0, 0), corner(0.5f, 0), corner(0.3f, 0.3f), corner(0, 0.7f)});
            }
    room.SetupAccelerationStructure();

    int missed = 0;
    for (int cell : {8, 15, 22, 36}) {
        // Inside the room at whole cells, so that many rays run within the planes of the grid
        // lines.
        Vector start = Vector(0.1f, 0.1f, 0.1f) + Vector(15, float(cell), 1) * 1.1f;
        for (const Vector& target : targets) {
            RayHit hit;
            RayTracingBatch batch;
            // Twice the way, so the wall lies in the middle of the ray. The start is inside a
            // closed box: a ray that slips through meets nothing else and shows up as a miss.
            room.AddRayToBatch(batch, start, start + (target - start) * 2, &hit);
            room.FlushRayBatch(batch);
            if (!hit.IsHit()) ++missed;
        }
    }
    EXPECT_EQ(missed, 0);
}

} // namespace
