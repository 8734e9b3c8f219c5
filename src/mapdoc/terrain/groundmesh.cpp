/*
 * Builds the ground from a grid and its layers, either as a mesh with all vertex data or as
 * triangles for ray tracing. Both place the points with PlaceGroundPoints and walk the quads with
 * ForEachQuad, and therefore have the same holes. Points in a hole keep their place in the vertex
 * list, so that indices can be computed from column and row, but no triangle uses them.
 */
#include "mapdoc/terrain/groundmesh.h"

#include "raytrace/raytrace.h"

#include <cstring>

// The map's build and materials know the vertices by this.
static constexpr struct {
    const char* name;
    int semanticIndex, offset, floats;
    MeshValueType_t type;
} kVertexLayout[] = {
    {"position", 0, 0, 3, MESH_VALUE_FLOAT3},
    {"normal", 0, 3, 3, MESH_VALUE_FLOAT3},
    {"tangent", 0, 6, 4, MESH_VALUE_FLOAT4},
    {"texcoord", 0, 10, 2, MESH_VALUE_FLOAT2},
    {"VertexPaintBlendParams", 0, 12, 4, MESH_VALUE_FLOAT4},
    {"VertexPaintBlendParams", 1, 16, 4, MESH_VALUE_FLOAT4},
    {"color", 0, 20, 1, MESH_VALUE_FLOAT4},
};
// The last offset plus its length, 20 + 1. The color takes a single float because its four
// channels are one byte each.
static constexpr int kFloatsPerVertex = 21;
static constexpr float kTexturesPerUnit = 1 / 128.0f;

// Row by row, x first: point (x, y) has the index y * (quadsX + 1) + x. With two quads along x,
// point (1, 1) is number 4. Quads, neighbours and blend weights are all found by this order.
static CUtlVector<Vector> PlaceFlatPoints(const TerrainGroundGrid_t& grid) {
    CUtlVector<Vector> points;
    points.reserve(grid.PointCount());
    for (int y = 0; y <= grid.quadsY; ++y)
        for (int x = 0; x <= grid.quadsX; ++x)
            points.push_back({grid.origin.x + float(x) * grid.quadSize, grid.origin.y + float(y) * grid.quadSize, 0});
    return points;
}

CUtlVector<Vector> PlaceGroundPoints(const TerrainGroundGrid_t& grid, const TerrainSamples_t* displacement) {
    CUtlVector<Vector> points = PlaceFlatPoints(grid);
    if (displacement) displacement->Displace(points);
    return points;
}

// Written as a negation because NaN fails every comparison: a plain test for large values would
// let it through.
static bool IsHole(const Vector& point) { return !(std::abs(point.z) < 1e30f); } // or no number

// Calls for each quad without a hole, with its corners' indices: first those with the lesser y.
template <class Call>
static void ForEachQuad(const TerrainGroundGrid_t& grid, std::span<const Vector> points, const Call& call) {
    for (int y = 0; y < grid.quadsY; ++y)
        for (int x = 0; x < grid.quadsX; ++x) {
            // With two quads along x, the second quad of the first row has a = 1, b = 2, c = 4 and
            // d = 5. A single corner in a hole drops the whole quad.
            const int a = y * (grid.quadsX + 1) + x, b = a + 1, c = a + grid.quadsX + 1, d = c + 1;
            if (!IsHole(points[a]) && !IsHole(points[b]) && !IsHole(points[c]) && !IsHole(points[d])) call(a, b, c, d);
        }
}

CMesh BuildGroundMesh(const TerrainGroundGrid_t& grid, const TerrainGroundSources_t& sources,
                      const matrix3x4_t& transform) {
    const CUtlVector<Vector> flat = PlaceFlatPoints(grid);
    CUtlVector<Vector> points = PlaceGroundPoints(grid, sources.displacement);
    // Points in holes stay as they are, since a rotation could spread their z into x and y and
    // IsHole would no longer be reliable.
    for (Vector& point : points)
        if (!IsHole(point)) point = transform.TransformVector(point);

    CUtlVector<int> indices;
    ForEachQuad(grid, points, [&](int a, int b, int c, int d) {
        // With quads of 16 and only corner a raised by 16, b to c measures 512 squared and a to d
        // 768, so the split runs from b to c. Equal diagonals split from a to d. Both ways, the
        // triangles run counterclockwise seen from above.
        const bool splitsOther = (points[b] - points[c]).LengthSqr() < (points[a] - points[d]).LengthSqr();
        if (splitsOther)
            indices.insert(indices.end(), {a, b, c, b, d, c});
        else
            indices.insert(indices.end(), {a, b, d, a, d, c});
    });
    CMesh mesh;
    std::vector<MeshVertexAttribute_t> attributes;
    for (const auto& row : kVertexLayout)
        attributes.push_back({row.name, {}, row.semanticIndex, row.offset, row.floats, false, false, row.type});
    mesh.AllocateMesh(grid.PointCount(), indices.Count(), kFloatsPerVertex, attributes);
    mesh.m_Indices = indices;

    std::vector<Vector2D> places;
    for (const Vector& point : flat) places.push_back({point.x, point.y});
    std::vector<float> blends[3];
    for (int i = 0; i < 3; ++i) {
        // Starts out as zeros, which remain where there is no layer.
        blends[i].resize(places.size());
        if (sources.blends[i]) sources.blends[i]->GetValues(places, 1, blends[i]);
    }
    const int columns = grid.quadsX + 1;
    const auto at = [&](int x, int y, const Vector& otherwise) { // the neighbour, if there is one
        // At the grid's edge the clamp returns the point itself, so the slope there is taken from
        // one side only. A neighbour in a hole is replaced by the point itself in the same way.
        const Vector& point = points[std::clamp(y, 0, grid.quadsY) * columns + std::clamp(x, 0, grid.quadsX)];
        return IsHole(point) ? otherwise : point;
    };
    for (int i = 0; i < grid.PointCount(); ++i) {
        const int x = i % columns, y = i / columns;
        // Vertices in a hole are not drawn, but still get finite numbers from their flat place.
        const Vector position = IsHole(points[i]) ? transform.TransformVector(flat[i]) : points[i];
        const Vector tangent = VectorNormalized(at(x + 1, y, position) - at(x - 1, y, position));
        // Along x crossed with along y points up: flat ground gives (0, 0, 1).
        const Vector normal = VectorNormalized(CrossProduct(tangent, at(x, y + 1, position) - at(x, y - 1, position)));
        float* next = mesh.Vertex(i).data();
        const auto write = [&](std::initializer_list<float> values) { next = std::ranges::copy(values, next).out; };
        write({position.x, position.y, position.z});
        write({normal.x, normal.y, normal.z});
        // The second texture coordinate falls as y grows, so the cross product of normal and
        // tangent points against it; the -1 turns it round.
        write({tangent.x, tangent.y, tangent.z, -1});
        // Counted from the corner of this grid: with quads of 16, x = 8 gives 1, one full repeat.
        write({float(x) * grid.quadSize * kTexturesPerUnit, float(y) * grid.quadSize * -kTexturesPerUnit});
        write({blends[0][i], blends[1][i], blends[2][i], 0});
        write({0, 0, 0, 0});
        // Four bytes of 0xff are NaN when read as a float, so they are set as bytes and not
        // written as a number.
        std::memset(next, 0xff, sizeof(*next)); // white
    }
    return mesh;
}

void BuildGroundRayTracing(const TerrainGroundGrid_t& grid, const TerrainSamples_t* displacement,
                           RayTracingEnvironment& environment) {
    environment.ClearTriangles();
    const CUtlVector<Vector> points = PlaceGroundPoints(grid, displacement);
    int id = 0;
    ForEachQuad(grid, points, [&](int a, int b, int c, int d) {
        // The corners go round the quad, hence d before c. Each quad takes two ids and a skipped
        // one takes none, so an id doesn't tell the place in the grid.
        environment.AddQuad(id, points[a], points[b], points[d], points[c], {1, 1, 1});
        id += 2;
    });
    environment.SetupAccelerationStructure();
}
