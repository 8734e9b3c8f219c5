/*
 * Finds faces that overlap in the texture by cutting them into triangles and sweeping over these.
 * The triangles are sorted by where they begin along one axis, so that each is compared with the
 * followers that begin before it ends. Pairs whose bounds meet get an exact test, and those that
 * pass it go to the caller by face. A pair comes up once for each two of its triangles that
 * overlap, in either order of the two faces.
 */
#include "meshprocessing/texcoordoverlaps.h"

#include "meshprocessing/facetriangles.h"

#include <algorithm>
#include <cfloat>

namespace {

// The bounds are filled in late, after the axes may have been swapped. MeasureCrowding unpacks the
// fields by their order.
struct TextureTriangle {
    Vector2D corners[3];
    int face;
    Vector2D mins = {}, maxs = {};
};

// Those that cover nothing are left out.
std::vector<TextureTriangle> CutIntoTriangles(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                                              int texcoordStream) {
    std::vector<TextureTriangle> triangles;
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const auto cut = TriangulatePolygonMeshFaces(mesh, faces, positions);
    if (!cut) return triangles;
    // Runs on through the indices of all faces, so a triangle that is skipped has to be read
    // first.
    int next = 0;
    for (int face = 0; face < int(faces.size()); ++face)
        for (int i = 0; i < cut->trianglesOfFace[face]; ++i) {
            TextureTriangle triangle{.corners = {}, .face = face};
            for (Vector2D& corner : triangle.corners)
                corner =
                    mesh.m_FaceVertices.GetValue<Vector2D>(texcoordStream, cut->corners[cut->cornerIndices[next++]]);
            const auto& [a, b, c] = triangle.corners;
            // Without an area, no side would have an inside, and IsBesides could never tell the
            // triangle apart from others.
            if ((b.x - a.x) * (c.y - a.y) == (b.y - a.y) * (c.x - a.x)) continue;
            // A little smaller, so that neighbours don't touch.
            const Vector2D center = (a + b + c) * (1 / 3.0f);
            for (Vector2D& corner : triangle.corners) corner = corner - (corner - center) * 0.01f;
            triangles.push_back(triangle);
        }
    return triangles;
}

// How many triangles lie beside one another along an axis.
float MeasureCrowding(const std::vector<TextureTriangle>& triangles, float Vector2D::*axis) {
    // The sum of the extents over the whole range: ten triangles that are each 0.2 wide within a
    // range of 1 give 2.
    float lowest = FLT_MAX, highest = -FLT_MAX, sum = 0;
    for (const auto& [corners, face, mins, maxs] : triangles) {
        const auto [min, max] = std::minmax({corners[0].*axis, corners[1].*axis, corners[2].*axis});
        lowest = std::min(lowest, min), highest = std::max(highest, max), sum += max - min;
    }
    return sum / (highest - lowest);
}

// Whether one side of `a` has all of `b` beyond it.
bool IsBesides(const TextureTriangle& a, const TextureTriangle& b) {
    const auto side = [](const Vector2D& from, const Vector2D& to, const Vector2D& p) {
        return (to.x - from.x) * (p.y - from.y) - (to.y - from.y) * (p.x - from.x);
    };
    for (int i = 0; i < 3; ++i) {
        const Vector2D &from = a.corners[i], &to = a.corners[(i + 1) % 3];
        // The third corner tells which sign is inside, so the triangle may run either way round,
        // mirrored ones included.
        const float inside = side(from, to, a.corners[(i + 2) % 3]);
        if (std::ranges::all_of(b.corners, [&](const Vector2D& p) { return side(from, to, p) * inside < 0; }))
            return true;
    }
    return false;
}

} // namespace

void FindTexcoordOverlaps(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces, int texcoordStream,
                          const std::function<bool(int, int)>& isWanted, const std::function<bool(int, int)>& visit) {
    std::vector<TextureTriangle> triangles = CutIntoTriangles(mesh, faces, texcoordStream);
    // The sweep runs along the less crowded axis, where fewer triangles share a place and have to
    // be compared. Swapping x and y lets the rest work on x alone.
    const bool isColumn = MeasureCrowding(triangles, &Vector2D::y) < MeasureCrowding(triangles, &Vector2D::x);
    for (auto& [corners, face, mins, maxs] : triangles) {
        if (isColumn)
            for (Vector2D& corner : corners) std::swap(corner.x, corner.y);
        std::tie(mins.x, maxs.x) = std::minmax({corners[0].x, corners[1].x, corners[2].x});
        std::tie(mins.y, maxs.y) = std::minmax({corners[0].y, corners[1].y, corners[2].y});
    }
    // Triangles that begin at the same place keep their order, so that the visits do too.
    std::ranges::stable_sort(triangles, {}, [](const TextureTriangle& triangle) { return triangle.mins.x; });

    for (size_t i = 0; i < triangles.size(); ++i)
        for (size_t j = i + 1; j < triangles.size() && triangles[j].mins.x <= triangles[i].maxs.x; ++j) {
            const TextureTriangle &a = triangles[i], &b = triangles[j];
            // The bounds come first, as they cost less than the caller's function.
            if (a.maxs.y < b.mins.y || b.maxs.y < a.mins.y || !isWanted(a.face, b.face)) continue;
            // Two triangles are apart if a side of either one separates them, so both have to be
            // asked.
            if (!IsBesides(a, b) && !IsBesides(b, a) && !visit(a.face, b.face)) return;
        }
}
