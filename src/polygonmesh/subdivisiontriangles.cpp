// How subdivided faces fall into triangles, alone and next to finer ones.

#include "polygonmesh/subdivision.h"

int GetOppositeSubdivisionLevel(const CPolygonMesh& mesh, HalfEdgeHandle_t h, std::span<const uint8_t> levels) {
    const HalfEdgeHandle_t opposite = mesh.GetOppositeHalfEdge(h);
    const auto index = size_t(mesh.GetFaceVertexDataIndex(opposite));
    return mesh.GetHalfEdgeFace(opposite) && index < levels.size() ? levels[index] : 0;
}

int GetSubdivisionTriangleCount(const CPolygonMesh& mesh, FaceHandle_t face, std::span<const uint8_t> levels) {
    const int corners = mesh.GetFaceVertexCount(face), level = mesh.GetFaceSubdivisionLevel(face);
    if (level == 0) return std::max(corners - 2, 0);
    int count = corners * int(GetSubdivisionGridIndices(level).size()) / 3;
    // Every segment that a neighbour has more is one more triangle.
    for (HalfEdgeHandle_t h : mesh.Loop(face))
        count += std::max(0, (1 << GetOppositeSubdivisionLevel(mesh, h, levels)) - (1 << level));
    return count;
}

std::span<const int> GetSubdivisionGridIndices(int level) {
    static const auto kTriangles = [] {
        std::array<CUtlVector<int>, kMaxSubdivisionLevel + 1> all;
        for (int l = 1; l <= kMaxSubdivisionLevel; ++l) {
            const int segments = SubdivisionSegments(l), width = segments + 1;
            for (int i = 0; i < segments; ++i)
                for (int j = 0; j < segments; ++j)
                    for (int point : {0, 1, width + 1, 0, width + 1, width}) all[l].push_back(i * width + j + point);
        }
        return all;
    }();
    return level >= 0 && level <= kMaxSubdivisionLevel ? std::span<const int>(kTriangles[level])
                                                       : std::span<const int>();
}

int GetSubdivisionStitchRatio(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, std::span<const uint8_t> levels) {
    const int beyond = GetOppositeSubdivisionLevel(mesh, mesh.GetNextHalfEdge(corner), levels);
    return 1 << std::max(0, beyond - GetSubdivisionLevel(mesh, corner));
}

CUtlVector<SubdivisionStitchVertex_t> GetSubdivisionStitchIndices(int level, int segmentsAtRow, int segmentsAtColumn) {
    CUtlVector<SubdivisionStitchVertex_t> triangles;
    const int segments = SubdivisionSegments(level), width = segments + 1;
    if (segments == 0 || segmentsAtRow < 1 || segmentsAtColumn < 1) return triangles;

    // Along a side, the points next to it on the inside are joined with those of the neighbour. `along` leads to the
    // next point of the side and `inwards` away from it; which way the triangles turn depends on the side.
    auto stitchSide = [&](int along, int inwards, int neighbourSegments) {
        const bool isRow = along == 1;
        auto add = [&](SubdivisionStitchVertex_t a, SubdivisionStitchVertex_t b, int inner) {
            const SubdivisionStitchVertex_t c{inner, inner, 0};
            for (const SubdivisionStitchVertex_t& v : {a, isRow ? b : c, isRow ? c : b}) triangles.push_back(v);
        };
        for (int k = 0; k < segments; ++k) {
            const int a = k * along, b = a + along;
            auto onSide = [&](int q) { return SubdivisionStitchVertex_t{a, b, float(q) / float(neighbourSegments)}; };
            // The first segment has only one point inside next to it.
            const int half = k == 0 ? 0 : neighbourSegments / 2;
            for (int q = 0; q < neighbourSegments; ++q) add(onSide(q), onSide(q + 1), (q < half ? a : b) + inwards);
            if (k > 0) {
                const SubdivisionStitchVertex_t next{b + inwards, b + inwards, 0};
                add(onSide(half), next, a + inwards);
            }
        }
    };
    stitchSide(1, width, segmentsAtRow);
    stitchSide(width, 1, segmentsAtColumn);
    for (int i = 1; i < segments; ++i)
        for (int j = 1; j < segments; ++j)
            for (int offset : {0, 1, width + 1, 0, width + 1, width}) {
                const int point = i * width + j + offset;
                triangles.push_back({point, point, 0});
            }
    return triangles;
}
