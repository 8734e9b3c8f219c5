/*
 * Writes small Alembic archives, reads them through ReadAlembicScene and checks the meshes, bones
 * and warnings that come out. An archive is built from the inside out: AddObject and its helpers
 * return a number by which the parent then refers to the child, so children are written before
 * what holds them. ReadScene comes last, as it adds the root object and finishes the archive.
 */
#include "formats/tests/ogawawriter.h"
#include "modelimport/formats.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

constexpr uint32_t kTrueOrFalse = 0, kByte = 1, kInt = 6, kFloat = 10, kDouble = 11;
constexpr char kMesh[] = "AbcGeom_PolyMesh_v1", kPlace[] = "AbcGeom_Xform_v3";

// Its corners are at 0,0,0, 0,1,0 and 1,0,0: they run clockwise, seen from above.
uint64_t AddTriangle(OgawaWriter& archive, std::vector<OgawaWriter::Property> properties = {}) {
    // The caller's properties go into the same compound. Vertex 1 is the last of the three corners
    // below, which tells values by vertex from values by corner.
    properties.push_back(archive.AddNumbers<float>("P", kFloat, {0, 0, 0, 1, 0, 0, 0, 1, 0}));
    properties.push_back(archive.AddNumbers<int32_t>(".faceIndices", kInt, {0, 2, 1}));
    properties.push_back(archive.AddNumbers<int32_t>(".faceCounts", kInt, {3}));
    return archive.AddObject({archive.AddCompound(".geom", properties)});
}

// Moves its children along X.
uint64_t AddPlace(OgawaWriter& archive, double x, const std::vector<OgawaWriter::Child>& children,
                  uint8_t inherits = 1) {
    // The kind of step is in the upper four bits: 1 moves and 0 scales.
    constexpr uint8_t kMove = 1 << 4;
    return archive.AddObject({archive.AddCompound(".xform",
                                                  {archive.AddNumbers<uint8_t>(".inherits", kTrueOrFalse, {inherits}),
                                                   archive.AddNumbers<uint8_t>(".ops", kByte, {kMove}),
                                                   archive.AddNumbers<double>(".vals", kDouble, {x, 0, 0})})},
                             children);
}

Scene ReadScene(OgawaWriter& archive, const std::vector<OgawaWriter::Child>& top) {
    // The workspace goes when this function returns, so the scene has to hold all that the tests
    // look at.
    const TestWorkspace workspace{{"content/village/models/scene.abc", archive.Finish(archive.AddObject({}, top))}};
    Scene scene;
    EXPECT_EQ(ReadAlembicScene("c:/content/village/models/scene.abc", scene), "");
    return scene;
}

} // namespace

TEST(Alembic, MirroredFacesLookOutwards) {
    for (const double scale : {1.0, -1.0}) {
        OgawaWriter archive;
        const uint64_t mesh = AddTriangle(archive);
        const uint64_t place =
            archive.AddObject({archive.AddCompound(".xform",
                                                   {archive.AddNumbers<uint8_t>(".ops", kByte, {0}), // scales
                                                    archive.AddNumbers<double>(".vals", kDouble, {scale, 1, 1})})},
                              {{"mesh", kMesh, mesh}});
        const Scene scene = ReadScene(archive, {{"place", kPlace, place}});
        ASSERT_EQ(scene.meshes.size(), 1);
        const SceneMesh& read = scene.meshes[0];
        ASSERT_EQ(read.corners.size(), 3);
        const auto get = [&](int corner) { return read.positions[read.corners[corner].vertex]; };
        // As the file has them, the corners give a cross product of -1, so at scale 1 the reader
        // has to turn their order around. At -1 the last corner is at -1,0,0 and the product is
        // already 1, so the order has to stay.
        EXPECT_GT(CrossProduct(get(1) - get(0), get(2) - get(0)).z, 0) << scale;
        EXPECT_EQ(get(0).x + get(1).x + get(2).x, float(scale));
    }
}

TEST(Alembic, TextureCoordinatesBelongToWhatTheySay) {
    // By vertex, vertex 1 gets the second pair, 1,0. By corner (fvr) it gets the third, 2,0, as it
    // is the third corner in the file.
    for (const auto& [scope, x] : {std::pair("geoScope=vtx", 1.0f), {"geoScope=var", 1.0f}, {"geoScope=fvr", 2.0f}}) {
        OgawaWriter archive;
        const uint64_t mesh =
            AddTriangle(archive, {archive.AddNumbers<float>("uv", kFloat, {0, 0, 1, 0, 2, 0}, scope)});
        const Scene scene = ReadScene(archive, {{"leaf", kMesh, mesh}});
        const SceneMesh& read = scene.meshes.at(0);
        for (const SceneCorner& corner : read.corners)
            if (corner.vertex == 1) {
                EXPECT_EQ(corner.texCoords[0].x, x) << scope;
            }
    }
}

TEST(Alembic, ClothSettingsArePaintedInParameters) {
    OgawaWriter archive;
    // The bits from 8 on say how many numbers make one element.
    constexpr uint32_t kNumber = kFloat | 1 << 8, kColor = kFloat | 3 << 8;
    const uint64_t mesh = AddTriangle(
        archive,
        {archive.AddCompound(".arbGeomParams",
                             {archive.AddNumbers<float>("cloth_mass", kNumber, {0, 0.25f, 0.5f}, "geoScope=vtx"),
                              archive.AddNumbers<float>("cloth_drag", kColor, {0, 0, 0, 1, 0, 0, 0, 0, 1}),
                              archive.AddNumbers<float>("height", kNumber, {0, 0, 0})})});
    const Scene scene = ReadScene(archive, {{"cape", kMesh, mesh}});
    const SceneMesh& read = scene.meshes.at(0);
    // The height isn't a cloth setting and gets no map.
    ASSERT_EQ(read.paintMaps.size(), 2);
    for (const SceneCorner& corner : read.corners) {
        EXPECT_EQ(read.paintMaps[0].numbers.at(corner.paint), 0.25f * float(corner.vertex));
        // The drag has no scope and counts by corner: vertex 2 is the second corner and gets
        // 1,0,0. By vertex it would be blue.
        if (corner.vertex == 2) {
            EXPECT_EQ(read.paintMaps[1].colors.at(corner.paint), Color(255, 0, 0, 255));
        }
    }
}

TEST(Alembic, ObjectsStandWhereTheirPlacesSay) {
    for (const uint8_t inherits : {0, 1}) {
        OgawaWriter archive;
        const uint64_t body = AddPlace(archive, 2, {{"mesh", kMesh, AddTriangle(archive)}}, inherits);
        const Scene scene = ReadScene(archive, {{"group", kPlace, AddPlace(archive, 10, {{"body", kPlace, body}})}});
        ASSERT_EQ(scene.meshes.size(), 1);
        // The body moves by 2 in a group that moves by 10. Without inheriting, the group doesn't
        // count.
        EXPECT_EQ(scene.meshes[0].positions[0].x, inherits ? 12 : 2);
    }
}

TEST(Alembic, InstancesAndSurfacesAreMeshes) {
    OgawaWriter archive;
    const uint64_t leaf = AddTriangle(archive);
    const auto addInstance = [&](const std::string& path) {
        return archive.AddObject({archive.AddText(".instanceSource", path)});
    };
    const uint64_t twig = AddPlace(archive, 5, {{"leaf", "", addInstance("/leaf")}, {"bud", "", addInstance("/none")}});
    // This instance leads to the place that holds it. Following it without a stop would go on for
    // ever, so it has to end in a warning and without a mesh.
    const uint64_t knot = AddPlace(archive, 1, {{"knot", "", addInstance("/knot")}});
    const Scene scene =
        ReadScene(archive, {{"leaf", "AbcGeom_SubD_v1", leaf}, {"twig", kPlace, twig}, {"knot", kPlace, knot}});
    ASSERT_EQ(scene.meshes.size(), 2);
    EXPECT_TRUE(scene.meshes[0].isRound);
    EXPECT_EQ(scene.meshes[1].positions[0].x, 5);
    EXPECT_EQ(scene.bones.at(size_t(scene.meshes[1].place)).name, "twig");
    EXPECT_EQ(scene.warnings.size(), 3); // about surfaces, what isn't there, and what stands in itself
}
