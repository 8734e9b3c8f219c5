/*
 * Builds the geometry of single faces and checks it by counting and by measuring. A cross of five
 * faces shows how the levels of neighbours add points to the sides of the middle one. A cube with
 * a different level on each face shows that the triangles of separate builds still close into one
 * surface. A cube shrunk to a point shows what is left when a face has no area.
 */
#include "toolrender/meshes/facegeometry.h"

#include "testmeshes.h"

#include <gmock/gmock.h>

#include <cstring>
#include <map>

using testing::Each;

TEST(MeshFaceBuilder, HasTheCountsOfEachLevel) {
    // A finer neighbour adds its points to the shared side, and each adds a vertex, a triangle and
    // a piece of wire. In the last case level 1 has 2 pieces a side, while levels 5 and 3 have 32
    // and 8: 30 + 6 = 36 more points, so 16 + 36 = 52 vertices, (8 + 36) * 3 = 132 and (8 + 36) *
    // 2 = 88 indices. Coarser neighbours change nothing.
    const struct {
        int level;
        std::vector<int> neighbours;
        std::array<int, 4> counts; // vertices, indices of triangles, of wires and of lines inside
    } kCases[] = {
        {0, {0, 0, 0, 0}, {4, 6, 8, 0}},
        {0, {2, 0, 0, 0}, {7, 15, 14, 0}},
        {1, {1, 1, 1, 1}, {16, 24, 16, 16}},
        {2, {3, 2, 2, 2}, {40, 108, 40, 64}},
        {1, {0, 5, 0, 3}, {52, 132, 88, 16}},
    };
    for (const auto& c : kCases) {
        CPolygonMesh mesh = MakeCross(c.level, c.neighbours);
        const FaceHandle_t face = mesh.GetAllFaces()[0];
        CMeshFaceBuilder builder(mesh);
        const MeshFaceGeometry& built = builder.Build(face);
        EXPECT_TRUE(built.hasTriangles);
        EXPECT_EQ((std::array{built.sources.Count(), built.triangles.Count(), built.wire.Count(), built.grid.Count()}),
                  c.counts);
        EXPECT_EQ(built.records.Count(), built.sources.Count() * builder.GetRecordWords());
        for (const auto* indices : {&built.triangles, &built.wire, &built.grid})
            EXPECT_THAT(*indices, Each(testing::AllOf(testing::Ge(0), testing::Lt(built.sources.Count()))));
    }
}

TEST(MeshFaceBuilder, LeavesNoCracksBetweenLevels) {
    CPolygonMesh mesh = MakeCube(64);
    const CUtlVector<FaceHandle_t> faces = mesh.GetAllFaces();
    ASSERT_EQ(faces.Count(), 6);
    for (int level = 0; level <= 5; ++level) SetFaceSubdivisionLevel(mesh, faces[level], level);

    CMeshFaceBuilder builder(mesh);
    const int position = builder.GetRecordWord(
        SubdivisionPatchData::OfVertices, mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position));
    using Point = std::array<float, 3>;
    // Points are compared bit for bit as floats, so neighbours must arrive at exactly the same
    // places. Sides keep their direction.
    std::map<std::pair<Point, Point>, int> sides, wires;
    float area = 0;
    for (FaceHandle_t face : faces) {
        const MeshFaceGeometry& built = builder.Build(face);
        auto at = [&](int vertex) {
            Point point;
            std::memcpy(point.data(), &built.records[vertex * builder.GetRecordWords() + position], sizeof point);
            return point;
        };
        for (int i = 0; i < built.triangles.Count(); i += 3) {
            const Point t[] = {at(built.triangles[i]), at(built.triangles[i + 1]), at(built.triangles[i + 2])};
            const auto vector = [](const Point& p) { return Vector(p[0], p[1], p[2]); };
            const Vector twice = CrossProduct(vector(t[1]) - vector(t[0]), vector(t[2]) - vector(t[0]));
            area += twice.Length() / 2;
            // The cube is centred on the origin, so a normal that looks outwards has a positive
            // product with any corner of its triangle.
            EXPECT_GT(DotProduct(twice, vector(t[0])), 0); // all look out of the cube
            for (int k = 0; k < 3; ++k) ++sides[{t[k], t[(k + 1) % 3]}];
        }
        for (int i = 0; i < built.wire.Count(); i += 2) ++wires[{at(built.wire[i]), at(built.wire[i + 1])}];
    }
    EXPECT_FLOAT_EQ(area, 6 * 64 * 64);
    // In a closed surface each directed side occurs once, and the triangle across it runs the
    // other way. A gap or a T-junction leaves a side without its reverse.
    for (const auto& [side, count] : sides) {
        EXPECT_EQ(count, 1);
        EXPECT_TRUE(sides.contains({side.second, side.first}));
    }
    for (const auto& [wire, count] : wires) EXPECT_TRUE(sides.contains(wire));
}

TEST(MeshFaceBuilder, GivesNoTrianglesForFacesThatCrossThemselves) {
    CPolygonMesh mesh = MakeCube(2);
    for (Vector& p : MeshStreamWriter<Vector>(mesh.m_VertexData, MeshSemantic::Position).values) p = {};
    CMeshFaceBuilder builder(mesh);
    const MeshFaceGeometry& built = builder.Build(mesh.GetAllFaces()[0]);
    EXPECT_FALSE(built.hasTriangles);
    // The six indices of a flat face are still there, but all name vertex 0 and so cover nothing.
    EXPECT_THAT(built.triangles, testing::ElementsAre(0, 0, 0, 0, 0, 0));
}
