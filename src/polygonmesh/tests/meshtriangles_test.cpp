/*
 * Checks how the faces of a polygon mesh become triangles, for display and for baking, and how
 * faces are chosen by material and flags. The first test mixes subdivision levels in one strip and
 * proves the result by triangle counts, total area, paired edges and positions rebuilt from
 * samples. The others cover filtering, export as polygons and faces that can't be triangulated.
 * Each starts from MakeGrid, whose unit quads lie flat at z = 0, so areas and places can be worked
 * out by hand.
 */
#include "polygonmesh/meshtriangles.h"

#include "polygonmesh/facepolygons.h"
#include "polygonmesh/materialfaces.h"
#include "testmesh.h"

#include <gmock/gmock.h>

using testing::ElementsAre, testing::IsEmpty, testing::SizeIs;

namespace {

// The area is signed: a triangle wound the other way counts as negative and lowers the total.
// Using z alone is enough because the mesh lies flat.
float GetArea(const Vector& a, const Vector& b, const Vector& c) { return CrossProduct(b - a, c - a).z / 2; }

} // namespace

TEST(MeshTriangles, CoverAllLevelsWithoutGaps) {
    // Flat, coarse and fine faces in a row, and a flat one again.
    CPolygonMesh mesh = MakeGrid(4, 1);
    const CUtlVector<FaceHandle_t> faces = mesh.GetAllFaces();
    // Level 1 cuts a side into 2 segments and level 3 into 8. Neighbours must take over the finer
    // division along a shared side, or gaps would open there.
    SetFaceSubdivisionLevel(mesh, faces[1], 1);
    SetFaceSubdivisionLevel(mesh, faces[2], 3);

    const MeshTriangles triangles = TriangulateFaces(mesh, faces);
    // The flat ones have 2 and 8 segments on one side. The coarse one has 8 on its side to the fine one.
    EXPECT_EQ(triangles.Count(), 3 + (8 + 6) + 128 + 9);
    EXPECT_THAT(triangles.indices, SizeIs(triangles.Count() * 3));
    EXPECT_THAT(triangles.materials, SizeIs(triangles.Count()));

    // Every edge between triangles has one on each side, and only the outline is open.
    std::map<std::pair<int, int>, int> sides;
    float area = 0;
    for (int i = 0; i < triangles.indices.Count(); i += 3) {
        const int* t = &triangles.indices[i];
        area += GetArea(triangles.positions[t[0]], triangles.positions[t[1]], triangles.positions[t[2]]);
        // The key keeps the direction. Two neighbours with the same winding run along their common
        // edge in opposite directions, so each direction may occur only once.
        for (int k = 0; k < 3; ++k) ++sides[{t[k], t[(k + 1) % 3]}];
    }
    EXPECT_NEAR(area, 4, 1e-4f);
    for (const auto& [side, count] : sides) {
        EXPECT_EQ(count, 1);
        const Vector &a = triangles.positions[side.first], &b = triangles.positions[side.second];
        // An edge is on the outline if both ends lie on the same border of the 4 x 1 strip.
        const bool isOutline = (a.x == b.x && (a.x == 0 || a.x == 4)) || (a.y == b.y && (a.y == 0 || a.y == 1));
        EXPECT_EQ(sides.contains({side.second, side.first}), !isOutline);
    }

    // The corners' texture coordinates are their places, so that samples between them must lead to the positions.
    CUtlVector<Vector> values;
    // Samples index one flat list: corner by corner in data order, with all the points of a
    // corner's patch, or just the vertex position where there is no patch. Building it in another
    // order would make the indices point at the wrong values.
    for (int i = 0; i < mesh.m_FaceVertexData.GetElementCount(); ++i) {
        const auto corner = mesh.m_FaceVertexData.GetOwner<HalfEdgeHandle_t>(i);
        const SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner);
        values.insert(values.end(), points.begin(), points.end());
        if (points.IsEmpty()) values.push_back(mesh.GetPosition(mesh.GetHalfEdgeVertex(corner)));
    }
    for (int i = 0; i < triangles.indices.Count(); ++i) {
        // Samples and corners run parallel to the indices, not to the positions, so a shared
        // position can have a different sample in each triangle. Faces are stored once per
        // triangle, hence i / 3.
        const auto& [a, b, t] = triangles.samples[i];
        EXPECT_LT((VectorLerp(values[a], values[b], t) - triangles.positions[triangles.indices[i]]).Length(), 1e-5f);
        EXPECT_EQ(mesh.GetHalfEdgeFace(triangles.corners[i]), triangles.faces[i / 3]);
    }

    // With true the subdivision is ignored: 4 quads of 2 triangles each.
    EXPECT_EQ(TriangulateFaces(mesh, faces, true).Count(), 8);
    // The handles come from another mesh and find nothing in an empty one, which must give an
    // empty result.
    EXPECT_EQ(TriangulateFaces(CPolygonMesh(), faces).Count(), 0);

    const BakingTriangles baking = TriangulateFacesForBaking(mesh, faces);
    // Baking shares no positions and doesn't fit sides to finer neighbours, so the flat faces keep
    // 2 triangles and the coarse one 8: 140 triangles with 3 positions each.
    EXPECT_THAT(baking.positions, SizeIs(3 * (2 + 8 + 128 + 2)));
    EXPECT_THAT(baking.normals, IsEmpty());
    // Normals are only delivered once the mesh has a stream for them.
    mesh.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Normal, MeshValueKind::Vector);
    for (Vector& normal : MeshStreamWriter<Vector>(mesh.m_FaceVertexData, MeshSemantic::Normal).values)
        normal = Vector(0, 0, 1);
    EXPECT_THAT(TriangulateFacesForBaking(mesh, faces).normals, testing::Each(Vector(0, 0, 1)));
}

TEST(MeshFaces, AreFilteredByMaterialAndFlags) {
    CPolygonMesh mesh = MakeGrid(4, 1);
    const CUtlVector<FaceHandle_t> f = mesh.GetAllFaces();
    mesh.m_FaceData.FindOrCreateStream(MeshSemantic::Flags, MeshValueKind::Int);
    EXPECT_THAT(GetFilteredFaces(mesh, MeshFaceFilter::Visible), SizeIs(4));

    EXPECT_EQ(mesh.FindOrAddMaterial("brick"), 0);
    EXPECT_EQ(mesh.FindOrAddMaterial("Nodraw"), 1);
    mesh.SetMaterialFlags(1, 4);
    EXPECT_EQ(FindMaterialIndex(mesh, "NODRAW"), 1);
    EXPECT_EQ(FindMaterialIndex(mesh, "stone"), -1);
    EXPECT_THAT(GetMaterialNames(mesh), ElementsAre("brick", "Nodraw"));
    EXPECT_FALSE(IsMaterialVisible(mesh, 1));

    // The faces are now brick, Nodraw, no material, and brick with a flag of its own set below.
    // The -1 keeps f[2] out of all three filters, and the flag 2 leaves f[3] only in All.
    std::ranges::copy(std::array{0, 1, -1, 0},
                      MeshStreamWriter<int>(mesh.m_FaceData, MeshSemantic::MaterialIndex).values.begin());
    MeshStreamWriter<int>(mesh.m_FaceData, MeshSemantic::Flags).values[3] = 2;
    EXPECT_THAT(GetFilteredFaces(mesh, MeshFaceFilter::Visible), ElementsAre(f[0]));
    EXPECT_THAT(GetFilteredFaces(mesh, MeshFaceFilter::NotHidden), ElementsAre(f[0], f[1]));
    EXPECT_THAT(GetFilteredFaces(mesh, MeshFaceFilter::All), ElementsAre(f[0], f[1], f[3]));
    // The array has one entry per material: 0 drops the brick faces, 1 keeps the Nodraw face.
    EXPECT_THAT(GetFilteredFaces(mesh, MeshFaceFilter::All, std::array<uint8_t, 2>{0, 1}), ElementsAre(f[1]));

    // Without options there is no filter, so even the face without a material is exported, unlike
    // with MeshFaceFilter::All.
    EXPECT_THAT(GetFacePolygons(mesh), SizeIs(4));
    EXPECT_THAT(GetFacePolygons(mesh, {.visibleOnly = true}), SizeIs(1));
    FacePolygonOptions options{.material = 1};
    // Column 3 is the translation. It lifts the positions to z = 5, while the texture coordinates
    // stay as they are.
    options.transform.SetColumn(3, {0, 0, 5});
    const CUtlVector<CMeshFacePolygon> polygons = GetFacePolygons(mesh, options);
    ASSERT_THAT(polygons, SizeIs(1));
    EXPECT_EQ(polygons[0].GetPositions(), GetFaceVertexPositions(mesh, f[1], options.transform));
    EXPECT_EQ(polygons[0].GetPositions()[0], Vector(1, 0, 5));
    EXPECT_THAT(polygons[0].GetTexCoords(),
                ElementsAre(Vector2D(1, 0), Vector2D(2, 0), Vector2D(2, 1), Vector2D(1, 1)));
    EXPECT_THAT(polygons[0].GetFirstAttribute(), IsEmpty());
}

TEST(MeshFaces, ThatCrossThemselvesHaveNoTriangles) {
    CPolygonMesh mesh = MakeGrid(1, 1);
    const FaceHandle_t face = mesh.GetAllFaces()[0];
    EXPECT_TRUE(CanTriangulateFace(mesh, face));
    EXPECT_THAT(GetHalfEdgeLoopPositions(mesh, mesh.GetFirstHalfEdgeOfFace(face)), SizeIs(4));
    // With x at 0 the square collapses onto a line. It still has four corners but no area left to
    // cover.
    for (Vector& p : MeshStreamWriter<Vector>(mesh.m_VertexData, MeshSemantic::Position).values) p.x = 0;
    EXPECT_FALSE(CanTriangulateFace(mesh, face));
    EXPECT_FALSE(CanTriangulateFace(mesh, {}));
}
