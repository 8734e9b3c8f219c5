/*
 * Checks what appending one grid to another does to elements, streams, names and morphs. The tests
 * build small grids, append one and compare counts and values with what both held before. New
 * elements are expected behind the existing ones, so the data index of a copy is the old count
 * plus its index in the source. A refusal must leave the target as it was.
 */
#include "meshprocessing/appendmesh.h"

#include "gridmesh.h"
#include "meshprocessing/skinning.h"

#include <gtest/gtest.h>

TEST(AppendMesh, CopiesElementsWithTheirDataAndNames) {
    GridMesh mesh(2, 1), source(1, 1);
    WeightVerticesToBone(mesh, mesh.v, "hip");
    WeightVerticesToBone(source, source.v, "Knee");
    WeightVerticesToBone(source, source.v, "HIP"); // the second bone there, the first one here
    const float red = 0.5f;
    // Only the source has this stream, so the vertices already in the mesh must get its default,
    // 0.5.
    source.m_Vertices.m_Streams.AddStream("red", MeshStreamType::GenericFloat, 0, &red);
    CMeshMorph& morph = source.m_Vertices.m_Morphs[source.m_Vertices.m_Morphs.AddMorph("smile")];
    const int offsets = morph.m_Values.AddStream("position", MeshStreamType::Position3D);
    const Vector up(0, 0, 3);
    // The entry names a vertex by its id in the source, which must become the id of the copy.
    morph.m_Values.GetStream(offsets).SetValue(morph.AddEntry(source.v[2].id), &up);

    ASSERT_TRUE(AppendPolygonMeshData(mesh, source));
    EXPECT_EQ(FindFault(mesh), "");
    EXPECT_EQ(mesh.m_Faces.Count(), 3);
    // Two squares in a row have 7 edges and a single one has 4; nothing is welded.
    EXPECT_EQ(mesh.m_Edges.Count(), 7 + 4);
    EXPECT_EQ(mesh.GetMaterialCount(), 1);
    EXPECT_EQ(mesh.GetFacesWithMaterial(0).Count(), 3);
    EXPECT_EQ(mesh.GetStringCount(), 2);
    const VertexHandle_t copy = mesh.m_Vertices.GetHandleByDataIndex(6 + 2);
    EXPECT_EQ(mesh.At(copy), Vector(0, 1, 0));
    EXPECT_EQ(GetBoneWeights(mesh)[0][8], (BoneWeight_t{0, 1}));
    EXPECT_EQ(mesh.m_Vertices.GetValue<float>(mesh.m_Vertices.m_Streams.FindStreamByName("red"), mesh.v[0]), red);
    const CMeshMorph& copied = mesh.m_Vertices.m_Morphs[0];
    ASSERT_EQ(copied.GetElementIds().size(), 1u);
    EXPECT_EQ(copied.GetElementIds()[0], copy.id);
    EXPECT_EQ(copied.m_Values.GetStream(0).GetValues<Vector>()[0], up);
}

TEST(AppendMesh, PrimitivesJoinTheFirstTextureCoordinatesOfImportedMeshes) {
    for (const bool primitiveFirst : {true, false}) {
        GridMesh primitive(1, 1), imported(1, 1);
        primitive.AddTexcoords();
        imported.m_FaceVertices.m_Streams.RenameStream(imported.AddTexcoords(), "texcoord$0");
        CPolygonMeshData& mesh = primitiveFirst ? primitive : imported;
        ASSERT_TRUE(AppendPolygonMeshData(mesh, primitiveFirst ? imported : primitive));
        CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
        ASSERT_EQ(streams.GetStreamCount(), 1);
        EXPECT_STREQ(streams.GetStreamName(0), "texcoord$0");
        // Each mesh has one corner at (1, 1), so finding two shows that both sets went into the
        // one stream.
        EXPECT_EQ(std::ranges::count(streams.GetStream(0).GetValues<Vector2D>(), Vector2D(1, 1)), 2);
    }
}

TEST(AppendMesh, RefusesStreamsOfOtherTypes) {
    GridMesh mesh(1, 1), source(1, 1);
    // The names differ only in case and count as the same stream, but their types can't be joined.
    mesh.m_Edges.m_Streams.AddStream("crease", MeshStreamType::GenericInt);
    source.m_Edges.m_Streams.AddStream("Crease", MeshStreamType::GenericFloat);
    const uint64_t before = mesh.ComputeChecksum();
    EXPECT_FALSE(AppendPolygonMeshData(mesh, source));
    EXPECT_EQ(mesh.ComputeChecksum(), before);
}

TEST(AppendMesh, AnEmptyMeshBecomesACopyAndAMeshMayBeDoubled) {
    const GridMesh source(2, 2);
    CPolygonMeshData mesh;
    ASSERT_TRUE(AppendPolygonMeshData(mesh, source));
    EXPECT_EQ(mesh.ComputeChecksum(), source.ComputeChecksum());
    // Target and source are one object here, so the growth of the target must not extend what is
    // copied: 4 faces become 8.
    ASSERT_TRUE(AppendPolygonMeshData(mesh, mesh));
    EXPECT_EQ(mesh.m_Faces.Count(), 8);
    EXPECT_EQ(FindFault(mesh), "");
}
