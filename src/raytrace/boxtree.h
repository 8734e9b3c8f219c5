#pragma once
// The tree that finds a ray's triangles: each node has up to eight boxes, which hold further nodes or a few triangles.

#include "raytrace/raytrace.h"

#include <cstdint>
#include <span>
#include <vector>

struct alignas(16) RayTracingBoxNode_t {
    static constexpr int CHILDREN = 8, NODE = 0, NOTHING = -1;

    // Of each child, side by side: where its box begins on each axis, and where it ends. It is a little larger than
    // what is within. Where there is no child, no ray meets the box.
    float sides[2][3][CHILDREN];
    int first[CHILDREN]; // the node, or the first of the triangles
    int count[CHILDREN]; // of triangles, or NODE or NOTHING; what is missing comes last
};

struct RayTracingBoxTree {
    static constexpr int MAX_DEPTH = 28; // nodes above the deepest triangle

    std::vector<RayTracingBoxNode_t> nodes; // the first one is the root
    // Each once, those of a leaf side by side in memory. Their `id` is their index in the environment.
    std::vector<RayTracingTriangle_t> triangles;
    Vector mins, maxs;  // the box around them
    float rounding = 0; // how far a point of a ray may be off in this box
};

// At least one triangle, and three corners for each. A leaf has up to `leafSize` triangles.
RayTracingBoxTree BuildBoxTree(std::span<const RayTracingTriangle_t> triangles, std::span<const Vector> corners,
                               int leafSize);
