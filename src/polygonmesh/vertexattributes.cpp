/*
 * Looks up component counts by kind or source, and finds where wanted vertex attributes lie among
 * the available ones.
 */
#include "polygonmesh/vertexattributes.h"

#include <algorithm>

// The count is the array's entry at that number; numbers outside the array give 0.
template <size_t N> static int CountAt(const int (&counts)[N], int index) {
    return index >= 0 && index < int(N) ? counts[index] : 0;
}

int StreamDataTypeFloatCount(int kind) { return CountAt({1, 2, 3, 4, 0}, kind); }
int StandardSourceComponentCount(int source) { return CountAt({0, 3, 3, 4}, source); }

std::optional<CUtlVector<int>> MatchVertexAttributes(std::span<const VertexAttribute_t> available,
                                                     std::span<const VertexAttribute_t> wanted) {
    CUtlVector<int> components;
    for (const VertexAttribute_t& attribute : wanted) {
        auto found = std::ranges::find_if(available, [&](const VertexAttribute_t& other) {
            return other.kind == attribute.kind && other.index == attribute.index && other.key == attribute.key;
        });
        if (found == available.end()) return {};
        // Nothing marks the gap, so the result is then shorter than the wanted components.
        if (found->componentCount != attribute.componentCount) continue;
        // An attribute of 3 components that starts at 4 adds 4, 5, 6.
        for (int i = 0; i < found->componentCount; ++i) components.push_back(found->firstComponent + i);
    }
    return components;
}
