#pragma once
// The same shape with fewer triangles.

#include "mathlib/vector.h"
#include "morv0/vector.h"

#include <climits>
#include <span>

struct QuadricMesh_t {
    CUtlVector<Vector> positions;
    CUtlVector<int> indices; // three for each triangle
};

// What the error of a change is: the mean square of the distance that surfaces move by, or the sum of these squares
// times the areas, which is what the settings of physics shapes mean.
enum class QuadricMeasure { Mean, Sum };

// Joins neighbouring vertices, those first that change the shape least, until only worse changes than `maxError` are
// left. Thin triangles and crowded vertices count as a little worse. Changes go on whatever they do while the mesh has
// more vertices or triangles than it may have. Open borders stay where they are, and vertices and triangles keep their
// order. Triangles with a vertex that is missing or comes twice are dropped.
QuadricMesh_t SimplifyTriangles(std::span<const Vector> positions, std::span<const int> indices, double maxError,
                                int maxVertices = INT_MAX, int maxTriangles = INT_MAX,
                                QuadricMeasure measure = QuadricMeasure::Mean);
