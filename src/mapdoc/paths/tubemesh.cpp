/*
 * Builds a triangle tube around a line of points and writes such a tube into a mesh element.
 * BuildTubeMesh takes a normal and a tangent for each point from ComputePathFrames, lays a ring of
 * vertices around the point and joins neighbouring rings with triangles. StoreTubeMesh turns these
 * lists into faces and vertex fields that share one index per vertex.
 */
#include "mapdoc/paths/tubemesh.h"

#include "mathlib/bezierpath.h"
#include "movieobjects/mesh.h"

#include <numbers>
#include <numeric>

// The x, y and z of a texture tangent follow the way in which the texture's x grows; w says where its y does.
static Vector4D TextureTangent(const Vector& along, const Vector& outward, const TubeOptions_t& options) {
    // Flipping turns the tangent itself only while x runs along the tube; with textureAround it
    // changes just w. A negative aroundScale turns w, and with textureAround the tangent, too:
    // unflipped, both direction and sign become -1.
    float direction = 1, other = options.flipTangents ? -1 : 1, sign = other;
    if (options.textureAround)
        other = -1;
    else
        direction = other;
    if (options.aroundScale < 0) {
        sign = -sign;
        direction = other;
    }
    // At the first vertex of a ring outward is the path's normal, so this product equals side in
    // BuildTubeMesh: the way in which j grows.
    const Vector tangent = (options.textureAround ? CrossProduct(outward, along) : along) * direction;
    return {tangent.x, tangent.y, tangent.z, sign};
}

TubeMesh_t BuildTubeMesh(std::span<const Vector> points, std::span<const float> radii, const TubeOptions_t& options) {
    TubeMesh_t tube;
    const int count = int(points.size()), sides = options.sides, ring = sides + 1;
    // Each ring reads its own radius, so fewer radii than points give nothing; further ones are
    // ignored. At least 2 points also keep the division by count - 1 away from zero.
    if (count < 2 || sides < 3 || radii.size() < points.size()) return tube;

    std::vector<Vector> normals(points.size()), tangents(points.size());
    ComputePathFrames({0, 0, 1}, points, normals.data(), tangents.data());
    for (auto* list : {&tube.positions, &tube.normals, &tube.colors}) list->reserve(size_t(count) * ring);
    tube.tangents.reserve(size_t(count) * ring);
    tube.texcoords.reserve(size_t(count) * ring);
    tube.indices.reserve(size_t(count - 1) * sides * 6);
    for (int i = 0; i < count; ++i) {
        const Vector side = CrossProduct(normals[i], tangents[i]);
        const float along =
            (i < int(options.textureParameters.size()) ? options.textureParameters[i] : float(i) / float(count - 1)) +
            options.alongOffset;
        for (int j = 0; j <= sides; ++j) {
            // j % sides gives the last vertex the very angle of the first, so that rounding leaves
            // no gap at the seam. Only the texture differs there: with 6 sides, j = 6 lies at
            // angle 0 but has 1 instead of 0 before scale and offset.
            const float angle = float(2 * std::numbers::pi * (j % sides) / sides);
            const Vector outward = side * std::sin(angle) + normals[i] * std::cos(angle);
            const float around = float(j) / float(sides) * options.aroundScale + options.aroundOffset;
            tube.positions.push_back(points[i] + outward * radii[i]);
            tube.normals.push_back(outward);
            tube.tangents.push_back(TextureTangent(tangents[i], outward, options));
            tube.texcoords.push_back(options.textureAround ? Vector2D{around, along} : Vector2D{along, around});
            tube.colors.push_back(i < int(options.colors.size()) ? options.colors[i] : Vector(1, 1, 1));
        }
    }
    for (int i = 0; i + 1 < count; ++i)
        for (int j = 0; j < sides; ++j) {
            // With 6 sides a ring has 7 vertices: i = 1 and j = 2 give first = 9 and next = 16, so
            // the triangles are 9 16 10 and 10 16 17.
            const int first = i * ring + j, next = first + ring;
            for (const int index : {first, next, first + 1, first + 1, next, next + 1}) tube.indices.push_back(index);
        }
    return tube;
}

void StoreTubeMesh(const TubeMesh_t& tube, TextView material, CDmeMesh& mesh) {
    if (tube.indices.Count() < 3) return;
    const DmFileId_t file = mesh.GetFileId();
    auto* faces = g_pDataModel->CreateElement<CDmeFaceSet>("faceSet", file);
    mesh.m_FaceSets.AddToTail(faces->GetHandle());
    CUtlVector<int32_t> polygons;
    // A -1 ends each polygon: 9 16 10 is stored as 9 16 10 -1.
    for (int i = 0; i + 2 < tube.indices.Count(); i += 3)
        for (const int vertex : {tube.indices[i], tube.indices[i + 1], tube.indices[i + 2], -1})
            polygons.push_back(vertex);
    faces->m_Faces.CopyArray(polygons);
    if (!material.empty()) {
        auto* element = g_pDataModel->CreateElement<CDmeMaterial>("material", file);
        element->m_MaterialName = g_pDataModel->GetSymbol(material);
        faces->m_Material = element;
    }

    CDmeVertexData* vertices = mesh.FindOrCreateBaseState("bind");
    mesh.SetCurrentBaseState("bind");
    vertices->AddVertices(tube.positions.Count());
    std::vector<int32_t> indices(tube.positions.size());
    std::iota(indices.begin(), indices.end(), 0);
    const auto store = [&]<class T>(DmeVertexField field, const CUtlVector<T>& values) {
        // A list of another length, such as an empty one, gets no field, since the shared indices
        // would reach past its end.
        if (values.size() == indices.size()) vertices->SetField<T>(vertices->CreateField(field), values, indices);
    };
    store(DmeVertexField::Position, tube.positions);
    store(DmeVertexField::Normal, tube.normals);
    store(DmeVertexField::Tangent, tube.tangents);
    store(DmeVertexField::Texcoord, tube.texcoords);
    CUtlVector<Color> colors;
    // The fraction is cut off: 1 becomes 255, and 0.5 becomes 127.
    for (const Vector& color : tube.colors)
        colors.push_back({uint8_t(color.x * 255), uint8_t(color.y * 255), uint8_t(color.z * 255), 255});
    store(DmeVertexField::Color, colors);
}
