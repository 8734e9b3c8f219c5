#pragma once
// The triangles of a mesh with vertices that are shared.

#include "mathlib/vector.h"
#include "morv0/vector.h"

#include <span>

struct WeldedTriangles_t {
    CUtlVector<Vector> m_Vertices;
    CUtlVector<int32_t> m_Indices; // three for each triangle
};

// `weld` has the new number of each vertex, below `uniqueCount`; where several have one number, the last that is used
// stays. Without it nothing is welded. Triangles that name no vertex are left out.
WeldedTriangles_t CopyWeldedTriangles(std::span<const Vector> vertices, std::span<const int32_t> indices,
                                      std::span<const int32_t> weld = {}, int uniqueCount = 0);
