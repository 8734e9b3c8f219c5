/*
 * Tests texture coordinate islands, the recentring of points and the lookup of sets on small
 * grids. The island tests shift the coordinates of one square against its neighbour, so that the
 * shared edge becomes a seam or not depending on the shift and the options.
 */
#include "polygonmesh/texcoords.h"

#include "testmesh.h"

#include <gmock/gmock.h>

using testing::ElementsAre, testing::IsEmpty, testing::SizeIs;

namespace {

// Two squares with one texture, of which the right one is moved by `shift`.
CPolygonMesh MakeSeam(const Vector2D& shift) {
    CPolygonMesh mesh = MakeGrid(2, 1);
    // Corner data belongs to half-edges, so moving the right face's four corners leaves the left
    // face's values at the two shared vertices alone.
    const CUtlVector<HalfEdgeHandle_t> corners = mesh.Loop(mesh.GetAllFaces()[1]).ToVector();
    const PolygonMeshStreamId_t id = GetTexcoordStreamId(mesh, 0);
    CUtlVector<Vector2D> values = GetFaceVertexVector2DValues(mesh, id, corners);
    for (Vector2D& value : values) value += shift;
    EXPECT_TRUE(SetFaceVertexVector2DValues(mesh, id, corners, values));
    return mesh;
}

} // namespace

TEST(Texcoords, FormIslandsBetweenSeams) {
    struct Case {
        Vector2D shift;
        bool ignoreWholeUnits;
        int islands;
    };
    // Half a unit stays a seam even when whole units are ignored, because rounding leaves 0.5
    // over. A shift of (-1, 3) rounds away entirely, and (-1, 0.0001) leaves 0.0001, which is
    // within the tolerance.
    for (const auto& [shift, ignoreWholeUnits, islands] : {Case{{0, 0}, false, 1},
                                                           {{0.5f, 0}, false, 2},
                                                           {{0.5f, 0}, true, 2},
                                                           {{-1, 3}, false, 2},
                                                           {{-1, 3}, true, 1},
                                                           {{-1, 0.0001f}, true, 1}}) {
        const CPolygonMesh mesh = MakeSeam(shift);
        const TexcoordIslandOptions options{.ignoreWholeUnits = ignoreWholeUnits};
        EXPECT_THAT(FindTexcoordIslands(mesh, GetTexcoordStreamId(mesh, 0), options), SizeIs(islands)) << shift.x;
    }
    CPolygonMesh mesh = MakeSeam({});
    EXPECT_THAT(FindTexcoordIslands(mesh, GetTexcoordStreamId(mesh, 1)), IsEmpty());

    mesh.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Tangent, MeshValueKind::Vector4D);
    const FaceHandle_t left = mesh.GetAllFaces()[0], right = mesh.GetAllFaces()[1];
    // Only the right face gets a w of -1, so the sign changes at the shared edge. Each writer is a
    // temporary and is gone before the values are read below.
    for (HalfEdgeHandle_t corner : mesh.Loop(right))
        MeshStreamWriter<Vector4D>(mesh.m_FaceVertexData, MeshSemantic::Tangent)
            .values[mesh.GetFaceVertexDataIndex(corner)] = {1, 0, 0, -1};
    // Tangents do not count unless splitMirrored is set.
    EXPECT_THAT(FindTexcoordIslands(mesh, GetTexcoordStreamId(mesh, 0)), SizeIs(1));
    // The right face is listed twice but taken once, and the islands follow the order of the given
    // faces.
    EXPECT_THAT(FindTexcoordIslandsOfFaces(
                    mesh, std::array{right, left, right}, GetTexcoordStreamId(mesh, 0), {.splitMirrored = true}),
                ElementsAre(ElementsAre(right), ElementsAre(left)));
}

TEST(Texcoords, MoveNearTheUnitSquareByWholeUnits) {
    struct Case {
        std::array<Vector2D, 2> before, after;
    };
    // The second pair has its middle at (2.375, 0.375) and moves by (-2, 0). The third has it at x
    // = -2.5, which std::round takes away from zero to -3, so the points move by +3.
    for (const auto& [before, after] : {Case{{{{0, 0}, {1, 1}}}, {{{0, 0}, {1, 1}}}},
                                        {{{{2.25f, 0.25f}, {2.5f, 0.5f}}}, {{{0.25f, 0.25f}, {0.5f, 0.5f}}}},
                                        {{{{-3, 0.25f}, {-2, 0.5f}}}, {{{0, 0.25f}, {1, 0.5f}}}}}) {
        std::array<Vector2D, 2> points = before;
        RecentreTexcoords(points);
        EXPECT_EQ(points, after);
    }
}

TEST(Texcoords, KnowTheirSets) {
    CPolygonMesh mesh = MakeGrid(1, 1);
    EXPECT_THAT(GetTextureCoordinateSets(mesh), ElementsAre(0));
    EXPECT_FALSE(GetTexcoordStreamId(mesh, 1).IsValid());
    // Set 2 does not exist at all, while set 1 above merely has no stream yet.
    EXPECT_FALSE(GetTexcoordStreamId(mesh, 2).IsValid());
    mesh.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Texcoord1, MeshValueKind::Vector2D);
    EXPECT_THAT(GetTextureCoordinateSets(mesh), ElementsAre(0, 1));
    EXPECT_EQ(GetTextureCoordinateSetSemantics(1)[3], MeshSemantic::TextureScale1);
    // Selection 3 means both sets, 32 | 64 = 96; selection 2 has no bits.
    EXPECT_EQ(GetTextureCoordinateSetChangeFlags(3), 96u);
    EXPECT_EQ(GetTextureCoordinateSetChangeFlags(2), 0u);
}
