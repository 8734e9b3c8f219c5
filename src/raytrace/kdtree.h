#pragma once
// The tree that finds a ray's triangles: it splits space by planes across the axes.

#include "mathlib/vector.h"

#include <cstdint>
#include <span>
#include <vector>

struct RayTracingKDNode_t {
    static constexpr uint32_t LEAF = 3;

    uint32_t axis : 2;   // of the split
    uint32_t first : 30; // the child below the split, with the one above it next; the first triangle of a leaf
    union {
        float split;
        int count; // of a leaf's triangles
    };
};

struct RayTracingKDTree {
    static constexpr int MAX_DEPTH = 22; // nodes above the deepest leaf

    std::vector<RayTracingKDNode_t> nodes; // the first one is the root
    std::vector<int> triangles;            // those of each leaf
    Vector mins, maxs;                     // the box around them
    float rounding = 0;                    // how far a point of a ray may be off in this box
};

// Three corners for each triangle, at least one. A leaf may have more than `leafSize` triangles where splitting it
// would not make rays faster.
RayTracingKDTree BuildKDTree(std::span<const Vector> corners, int leafSize);
