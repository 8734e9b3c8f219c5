#pragma once
// How far two convex shapes are apart, and where they are closest.
//
// A shape is the hull of up to 65536 points. Shapes that overlap have the distance 0.

#include "mathlib/matrix.h"
#include "mathlib/vector.h"

#include <cstdint>

struct ConvexPointSet_t {
    int count = 0; // at least 1
    const Vector* points = nullptr;
    float scale = 1; // applied before the placement
};

struct GJKResult_t {
    Vector pointA, pointB; // in the world
    float distance = 0;
};

// Keep one for each pair of shapes that move little between queries: the next one then starts where this one ended.
struct GJKCache_t {
    float metric = 0;
    int count = 0;
    uint16_t indexA[4] = {}, indexB[4] = {};
    float weights[4] = {};
};

void GJKDistance(GJKResult_t& result, const matrix3x4_t& placementA, const ConvexPointSet_t& shapeA,
                 const matrix3x4_t& placementB, const ConvexPointSet_t& shapeB, GJKCache_t& cache, int maxIterations);
void GJKDistance(GJKResult_t& result, const matrix3x4_t& placementA, const ConvexPointSet_t& shapeA,
                 const matrix3x4_t& placementB, const ConvexPointSet_t& shapeB, int maxIterations);

// The point that lies farthest in a direction of the shape's own frame; the first of several.
int ConvexPointSetSupport(const ConvexPointSet_t& shape, const Vector& direction);
