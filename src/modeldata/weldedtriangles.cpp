/*
 * Copies triangles into a mesh with new vertex numbers, leaving out those with an unusable corner.
 */
#include "modeldata/weldedtriangles.h"

#include <algorithm>

WeldedTriangles_t CopyWeldedTriangles(std::span<const Vector> vertices, std::span<const int32_t> indices,
                                      std::span<const int32_t> weld, int uniqueCount) {
    WeldedTriangles_t welded;
    if (weld.empty())
        welded.m_Vertices.assign(vertices.begin(), vertices.end());
    else
        welded.m_Vertices.resize(std::max(uniqueCount, 0));
    // Gives -1 for a vertex without a place. With weld {0, 0, 1} and a uniqueCount of 1, vertex 2
    // maps to 1, which is past the only place.
    const auto newNumber = [&](int32_t vertex) {
        if (vertex < 0 || size_t(vertex) >= vertices.size()) return -1;
        if (weld.empty()) return vertex;
        const int32_t number = size_t(vertex) < weld.size() ? weld[vertex] : -1;
        return welded.m_Vertices.IsValidIndex(number) ? number : -1;
    };
    // One or two leftover indices at the end are ignored.
    for (size_t i = 0; i + 2 < indices.size(); i += 3) {
        const std::span triangle = indices.subspan(i, 3);
        // All corners are checked before any is written, so m_Indices stays in threes.
        if (std::ranges::any_of(triangle, [&](int32_t vertex) { return newNumber(vertex) < 0; })) continue;
        for (const int32_t vertex : triangle) {
            welded.m_Vertices[newNumber(vertex)] = vertices[vertex];
            welded.m_Indices.push_back(newNumber(vertex));
        }
    }
    return welded;
}
