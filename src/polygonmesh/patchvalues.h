#pragma once
// Values of a face's corners, spread over the patches of the subdivided face.

#include "displacement.h"

// Calls visit.operator()<T>() with the type of the stream's values.
template <class Visit> void VisitMeshValueKind(uint8_t kind, Visit visit) {
    switch (MeshValueKind(kind)) {
    case MeshValueKind::Float: return visit.template operator()<float>();
    case MeshValueKind::Vector2D: return visit.template operator()<Vector2D>();
    case MeshValueKind::Vector: return visit.template operator()<Vector>();
    case MeshValueKind::Vector4D: return visit.template operator()<Vector4D>();
    case MeshValueKind::Int: return visit.template operator()<int>();
    case MeshValueKind::Count: break;
    }
}

// What the corner's patch has at its grid points when valueOf(corner) gives the value at a corner of the face. An
// integer is a name rather than a number, and holds for the whole patch.
template <class T, class ValueOf>
SubdivisionGrid<T> SpreadOverPatch(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, ValueOf valueOf) {
    const int level = GetSubdivisionLevel(mesh, corner), segments = SubdivisionSegments(level);
    SubdivisionGrid<T> grid(SubdivisionPointCount(level));
    const T own = valueOf(corner);
    if constexpr (std::is_same_v<T, int>) {
        std::ranges::fill(grid, own);
    } else {
        T sum{};
        int corners = 0;
        for (HalfEdgeHandle_t h : mesh.Cycle(corner)) {
            sum += valueOf(h);
            ++corners;
        }
        const T center = sum / float(corners);
        const T nextMiddle = (own + valueOf(mesh.GetNextHalfEdge(corner))) * 0.5f;
        const T ownMiddle = (own + valueOf(mesh.GetPrevHalfEdge(corner))) * 0.5f;
        for (int point = 0; point < grid.Count(); ++point)
            grid[point] = LerpOverPatch(own,
                                        nextMiddle,
                                        ownMiddle,
                                        center,
                                        float(point / (segments + 1)) / float(segments),
                                        float(point % (segments + 1)) / float(segments));
    }
    return grid;
}
