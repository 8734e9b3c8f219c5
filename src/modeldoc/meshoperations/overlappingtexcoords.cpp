#include "mathlib/vector.h"
#include "meshprocessing/facetriangles.h"
#include "modeldoc/meshoperations/selecting.h"

#include <algorithm>
#include <cfloat>
#include <tuple>

MODEL_NODE(
    Select_Faces_With_Overlapping_UVs, CModelDocMeshModifier_MeshOpSelectFacesWithOverlappingUVs,
    CModelDocMeshSelectionOp, .name = "Select Faces With Overlapping UVs", .icon = "parametric_meshop_uv_overlap",
    .description = "Selects faces whose UVs overlap. Note that neighboring faces are not considered overlapping, "
                   "and there is a minor tolerance to this check.")

namespace {

struct TextureTriangle {
    Vector2D corners[3];
    int face;
    float minX = 0, maxX = 0;
};

// How many triangles lie beside one another along an axis.
float MeasureCrowding(const std::vector<TextureTriangle>& triangles, float Vector2D::*axis) {
    float lowest = FLT_MAX, highest = -FLT_MAX, sum = 0;
    for (const auto& [corners, face, minX, maxX] : triangles) {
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
        const float inside = side(from, to, a.corners[(i + 2) % 3]);
        if (std::ranges::all_of(b.corners, [&](const Vector2D& p) { return side(from, to, p) * inside < 0; }))
            return true;
    }
    return false;
}

} // namespace

void CModelDocMeshModifier_MeshOpSelectFacesWithOverlappingUVs::ApplyOperation(MeshOpRun_t& run) {
    const CPolygonMeshData& mesh = run.mesh;
    const int stream = mesh.m_FaceVertices.m_Streams.FindStreamByName(m_strFaceVertexStreamName);
    if (stream < 0) return run.errors.ReportWarning(this, "Could not find specified face vertex stream.");
    const CUtlVector<FaceHandle_t> faces = mesh.m_Faces.GetAllHandles();
    m_Selection.m_Faces.clear();
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const auto cut = TriangulatePolygonMeshFaces(mesh, faces, positions);
    if (!cut) return;

    std::vector<TextureTriangle> triangles;
    int next = 0;
    for (int face = 0; face < faces.Count(); ++face)
        for (int i = 0; i < cut->trianglesOfFace[face]; ++i) {
            TextureTriangle& triangle = triangles.emplace_back();
            triangle.face = face;
            for (Vector2D& corner : triangle.corners)
                corner = mesh.m_FaceVertices.GetValue<Vector2D>(stream, cut->corners[cut->cornerIndices[next++]]);
            const auto& [a, b, c] = triangle.corners;
            if ((b.x - a.x) * (c.y - a.y) == (b.y - a.y) * (c.x - a.x)) { // covers nothing
                triangles.pop_back();
                continue;
            }
            // A little smaller, so that neighbours don't touch.
            const Vector2D center = (a + b + c) * (1 / 3.0f);
            for (Vector2D& corner : triangle.corners) corner = corner - (corner - center) * 0.01f;
        }
    const bool isColumn = MeasureCrowding(triangles, &Vector2D::y) < MeasureCrowding(triangles, &Vector2D::x);
    for (TextureTriangle& triangle : triangles) {
        if (isColumn)
            for (Vector2D& corner : triangle.corners) std::swap(corner.x, corner.y);
        const auto& [a, b, c] = triangle.corners;
        std::tie(triangle.minX, triangle.maxX) = std::minmax({a.x, b.x, c.x});
    }
    std::ranges::stable_sort(triangles, {}, &TextureTriangle::minX);

    std::vector<bool> overlaps(faces.size());
    for (size_t i = 0; i < triangles.size(); ++i)
        for (size_t j = i + 1; j < triangles.size() && triangles[j].minX <= triangles[i].maxX; ++j) {
            const TextureTriangle &a = triangles[i], &b = triangles[j];
            if ((overlaps[a.face] && overlaps[b.face]) || IsBesides(a, b) || IsBesides(b, a)) continue;
            overlaps[a.face] = overlaps[b.face] = true;
        }
    for (int face = 0; face < faces.Count(); ++face)
        if (overlaps[face]) m_Selection.m_Faces.push_back(faces[face]);
}
