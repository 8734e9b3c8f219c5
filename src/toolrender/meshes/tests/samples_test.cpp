/*
 * Reads streams of a cube as samples, first flat and then with the upper face subdivided. The
 * values that the test meshes store make the results easy to foretell: each corner holds its own
 * index, and texture coordinates repeat x and y.
 */
#include "toolrender/meshes/samples.h"

#include "testmeshes.h"

#include <gmock/gmock.h>

#include <bit>

using testing::Each, testing::ElementsAreArray, testing::Optional, testing::SizeIs;

TEST(StreamSamples, HoldEachCornersOwnDataAndThatOfItsGrid) {
    CPolygonMesh mesh = MakeCube(4);
    const auto& layout = mesh.m_FaceVertexData.GetLayout();
    const PolygonMeshStreamId_t numbers = layout.GetStreamBySemantic(MeshSemantic::Flags);
    const PolygonMeshStreamId_t texcoords = layout.GetStreamBySemantic(MeshSemantic::Texcoord);
    const PolygonMeshStreamId_t positions = mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position);
    const auto ofVertices = SubdivisionPatchData::OfVertices, ofCorners = SubdivisionPatchData::OfCorners;

    // Flat meshes give what is stored.
    const auto stored = mesh.m_FaceVertexData.GetValues<int>(numbers);
    EXPECT_THAT(GetStreamSamples(mesh, ofCorners, numbers), Optional(ElementsAreArray(stored)));
    // An empty stream id, and one for a kind of value that the mesh has no stream of, both give
    // nothing instead of an empty list.
    EXPECT_FALSE(GetStreamSamples(mesh, ofCorners, {}));
    EXPECT_FALSE(GetStreamSamples(mesh, ofCorners, {uint8_t(MeshValueKind::Vector4D), 0}));

    const FaceHandle_t face = mesh.GetAllFaces()[1]; // the upper one
    SetFaceSubdivisionLevel(mesh, face, 1);
    // Of the 24 corners, 20 keep one sample and the 4 of the upper face have 2 * 2 each.
    EXPECT_THAT(GetStreamSamples(mesh, ofCorners, numbers), Optional(SizeIs(20 + 16)));
    EXPECT_THAT(GetStreamSamples(mesh, ofVertices, positions), Optional(SizeIs(3 * (20 + 16))));

    SetFaceSubdivisionLevel(mesh, face, 2);
    const HalfEdgeHandle_t corner = mesh.GetFirstHalfEdgeOfFace(face);
    // At level 2 a corner has 3 * 3 samples. Integers are repeated over them and not blended with
    // those of other corners.
    EXPECT_THAT(*GetStreamSamples(mesh, ofCorners, numbers, {&corner, 1}),
                testing::AllOf(SizeIs(9), Each(uint32_t(mesh.GetFaceVertexDataIndex(corner)))));
    // The corners' texture coordinates are their places.
    const CUtlVector<uint32_t> uv = GetStreamSamples(mesh, ofCorners, texcoords, {&corner, 1}).value();
    const SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner);
    ASSERT_THAT(uv, SizeIs(2 * 9));
    for (int i = 0; i < 9; ++i) {
        EXPECT_EQ(std::bit_cast<float>(uv[2 * i]), points[i].x);
        EXPECT_EQ(std::bit_cast<float>(uv[2 * i + 1]), points[i].y);
    }
}
