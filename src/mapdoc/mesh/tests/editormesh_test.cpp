/*
 * Tests the editor's operations on meshes, mostly with a floor of unit squares at height 0 and a
 * cube of size 1. The tests that need a mesh make their own, so nothing carries over from one to
 * the next. Faces of a floor are taken by their index, which runs along x first, and vertices and
 * edges are found by position. Listener writes down notifications where their order counts, and
 * TestMaterials provides materials where their attributes or inputs count.
 */
#include "mapdoc/hittest.h"
#include "mapdoc/mesh/loopselection.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshmerge.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshraytrace.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/mesh/meshtexturing.h"
#include "mathlib/tests/near.h"
#include "polygonmesh/queries.h"
#include "polygonmesh/tests/testmesh.h"
#include "polygonmesh/texcoords.h"
#include "testmaterials.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Looking up, with the material "a".
CTolmerPolyMesh MakeFloor(int columns, int rows) {
    CTolmerPolyMesh mesh;
    mesh = MakeGrid(columns, rows);
    EnsureStandardStreams(mesh);
    AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "a");
    return mesh;
}

CTolmerPolyMesh MakeCube() { // from 0 to 1, looking outwards
    CTolmerPolyMesh mesh;
    EnsureStandardStreams(mesh);
    mesh.Topology().AddVertices(8);
    const auto vertices = mesh.GetAllVertices();
    {
        const MeshStreamWriter<Vector> positions{mesh.m_VertexData, MeshSemantic::Position};
        // The bits of the index are the coordinates, x lowest: vertex 5 is at (1, 0, 1).
        for (int i = 0; i < 8; ++i)
            positions.values[size_t(i)] = Vector(float(i & 1), float(i >> 1 & 1), float(i >> 2));
    }
    // The corners run counter-clockwise as seen from outside. The first face goes (0, 0, 0), (0,
    // 1, 0), (1, 1, 0), (1, 0, 0), so its normal is (0, 0, -1).
    for (const auto& face :
         {std::array{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}})
        mesh.Topology().AddFace(std::array{vertices[face[0]], vertices[face[1]], vertices[face[2]], vertices[face[3]]});
    AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "a");
    return mesh;
}

// Allows about 8 degrees of difference, whose cosine is 0.99. The first face that fits is
// returned, or an empty handle if there is none.
FaceHandle_t FindFaceLooking(const CPolygonMesh& mesh, const Vector& normal) {
    for (const FaceHandle_t face : mesh.GetAllFaces())
        if (DotProduct(ComputeFaceNormal(mesh, face), normal) > 0.99f) return face;
    return {};
}

std::vector<std::string> MaterialNames(const CTolmerPolyMesh& mesh) {
    std::vector<std::string> names;
    for (const auto& slot : mesh.GetMaterialSlots()) names.push_back(slot.name.Get());
    return names;
}

// Writes the events down in the order in which they come. Take empties the text, so each check
// sees what happened since the one before.
struct Listener : ITolmerMeshChangeListener {
    void OnMeshBeginChange(CPolygonMeshChangeScope& change) override { text += "begin " + change.GetName() + "; "; }
    void OnMeshChangeComplete(CPolygonMeshChangeScope&) override { text += "end; "; }
    void OnMeshMaterialsChanged() override { text += "materials; "; }
    std::string Take() { return std::exchange(text, ""); }
    std::string text;
};

// --- Materials ------------------------------------------------------------------------------------------

TEST(EditorMesh, DropsMaterialsThatNoFaceHas) {
    CTolmerPolyMesh mesh = MakeFloor(3, 1);
    const auto faces = mesh.GetAllFaces();
    Listener listener;
    mesh.AddListener(&listener);
    // Added a second time, and still each event is expected once.
    mesh.AddListener(&listener);
    AssignMaterialToFaces(mesh, std::array{faces[1]}, "b");
    EXPECT_EQ(listener.Take(), "begin AssignMaterialToFaces; materials; end; ");
    AssignMaterialToFaces(mesh, std::array{faces[2]}, "B");
    EXPECT_THAT(MaterialNames(mesh), ElementsAre("a", "b", "B"))
        << "names that differ in letter case are two materials";
    // Nothing has "b" any more, so its slot goes and "B" moves from index 2 to 1. The index stored
    // for the third face has to move along, or it would lose its material.
    AssignMaterialToFaces(mesh, std::array{faces[1]}, "a");
    EXPECT_THAT(MaterialNames(mesh), ElementsAre("a", "B"));
    EXPECT_STREQ(GetFaceMaterialName(mesh, faces[2]), "B");
    EXPECT_STREQ(GetFaceMaterialName(mesh, faces[1]), "a");

    // Files may have any number there.
    if (const MeshStreamWriter<int> indices{mesh.m_FaceData, MeshSemantic::MaterialIndex})
        indices.values[0] = 7, indices.values[1] = -3;
    // The table has two slots, so 7 and -3 are both outside of it. Such faces get the first
    // material.
    mesh.UpdateMaterialTable();
    EXPECT_STREQ(GetFaceMaterialName(mesh, faces[0]), "a");
    EXPECT_STREQ(GetFaceMaterialName(mesh, faces[1]), "a");
}

TEST(EditorMesh, AnOverrideShowsInPlaceOfAllMaterials) {
    CTolmerPolyMesh mesh = MakeFloor(2, 1);
    Listener listener;
    mesh.AddListener(&listener);
    mesh.SetWholeMeshOverrideMaterial("trigger");
    // The materials are announced before the change begins here, while AssignMaterialToFaces
    // announces them within it.
    EXPECT_EQ(listener.Take(), "materials; begin SetWholeMeshOverrideMaterial; end; ");
    EXPECT_THAT(MaterialNames(mesh), ElementsAre("trigger"));
    // The faces keep their own material under the override; just the table of slots shows the
    // other one.
    EXPECT_STREQ(GetFaceMaterialName(mesh, mesh.GetAllFaces()[0]), "a");
    // Unlike the names of slots, an override that differs in letter case alone is the same, and
    // nobody is told.
    mesh.SetWholeMeshOverrideMaterial("TRIGGER");
    EXPECT_EQ(listener.Take(), "");
    BakeWholeMeshOverrideMaterial(mesh, false);
    EXPECT_EQ(listener.Take(), "begin BakeWholeMeshOverrideMaterial; end; ") << "one change";
    // With the override gone the faces' own material shows, and baking has made that "trigger".
    mesh.SetWholeMeshOverrideMaterial(nullptr);
    EXPECT_THAT(MaterialNames(mesh), ElementsAre("trigger"));
}

TEST(EditorMesh, HasTheDataThatItsMaterialsRead) {
    TestMaterials host;
    host.materials["materials/a.kmat"] = {};
    // Reads a second set of texture coordinates and a tint, which are the two streams that
    // hasPaint looks for.
    host.materials["materials/painted.kmat"].inputs = {"POSXYZ", "uv1", "vertexpainttintcolor"};
    CTolmerPolyMesh mesh = MakeFloor(2, 1);
    // Both streams must come and go together, so the answer for one holds for the other.
    const auto hasPaint = [&] {
        EXPECT_EQ(mesh.HasTexcoordStream(1), GetExtraAttributeStreamId(mesh, ExtraMeshStream::TintColor).IsValid());
        return mesh.HasTexcoordStream(1);
    };
    const auto assign = [&](const char* material) { AssignMaterialToFaces(mesh, mesh.GetAllFaces(), material); };
    assign("materials/a.kmat");
    EXPECT_FALSE(hasPaint());
    assign("materials/painted.kmat");
    EXPECT_TRUE(hasPaint());
    const auto colors =
        mesh.m_FaceVertexData.GetValues<Vector4D>(GetExtraAttributeStreamId(mesh, ExtraMeshStream::TintColor));
    // A new tint stream starts out white, so that it doesn't change how the faces look.
    EXPECT_EQ(colors[0], Vector4D(1, 1, 1, 1));
    assign("materials/missing.kmat");
    EXPECT_TRUE(hasPaint()) << "nobody knows what this one reads";
    assign("materials/painted.kmat");
    // The faces still have the painted material below the override, so their data must not be
    // dropped.
    mesh.SetWholeMeshOverrideMaterial("materials/a.kmat");
    EXPECT_TRUE(hasPaint()) << "for when the override goes";
    assign("materials/a.kmat");
    EXPECT_FALSE(hasPaint());
    // No material here reads this stream, so the copy has it just because the original does.
    AddExtraAttributeStream(mesh, ExtraMeshStream::TintColor);
    EXPECT_TRUE(GetExtraAttributeStreamId(CTolmerPolyMesh(mesh), ExtraMeshStream::TintColor).IsValid())
        << "copies are complete";
}

TEST(EditorMesh, TellsWhichMaterialsBlockTheView) {
    TestMaterials host;
    // Nodraw alone lets the view through, but sky or acceptvis next to it block again. With
    // alphatest not even visblocker helps.
    const struct {
        std::vector<const char*> attributes;
        bool blocks;
    } cases[] = {
        {{}, true},
        {{"translucent"}, false},
        {{"mapbuilder.nodraw"}, false},
        {{"mapbuilder.nodraw", "mapbuilder.sky"}, true},
        {{"mapbuilder.nodraw", "mapbuilder.acceptvis"}, true},
        {{"alphatest", "mapbuilder.visblocker"}, false},
    };
    for (const auto& [attributes, blocks] : cases) {
        TestMaterial material;
        for (const char* attribute : attributes) material.ints[CUtlStringToken(attribute)] = 1;
        // The same name gets other attributes in each round, so loading it must not return what
        // the last round had.
        host.materials["materials/m.kmat"] = material;
        EXPECT_EQ(IsVisBlockingMaterial(LoadMaterial("materials/m.kmat")), blocks)
            << testing::PrintToString(attributes);
    }
    EXPECT_FALSE(IsVisBlockingMaterial({}));
}

// --- Faces ----------------------------------------------------------------------------------------------

TEST(EditorMesh, HidesFacesByFlagsAndMaterials) {
    CTolmerPolyMesh mesh = MakeFloor(2, 1);
    const auto faces = mesh.GetAllFaces();
    // The middle edge lies between both faces; the one at the rim belongs to the first face alone.
    const HalfEdgeHandle_t middle = FindEdgeAt(mesh, {1, 0, 0}, {1, 1, 0}),
                           rim = FindEdgeAt(mesh, {0, 0, 0}, {0, 1, 0});
    // An empty handle among the faces must be passed over.
    SetFaceFlags(mesh, std::array{faces[0], FaceHandle_t()}, MAPFACE_HIDDEN_FOR_BUILD, true);
    // The last argument says which flags hide a face, and 3 leaves out the one set above. Without
    // the argument that flag counts.
    EXPECT_TRUE(IsFaceVisible(mesh, faces[0], 3));
    EXPECT_FALSE(IsFaceVisible(mesh, faces[0]));
    // An edge shows as long as one of its faces does, and the second face is still visible.
    EXPECT_TRUE(IsEdgeVisible(mesh, middle));
    EXPECT_FALSE(IsEdgeVisible(mesh, rim));
    EXPECT_FALSE(IsVertexVisible(mesh, FindVertexAt(mesh, {0, 0, 0})));
    EXPECT_THAT(GetFacesWithFlags(mesh, 7), ElementsAre(faces[0]));
    SetFlagsOnAllFaces(mesh, 7, false);
    // The faces' own flags are cleared by now and the mask is 0, so it is the flags of the
    // material that hide the face.
    mesh.SetMaterialFlags(0, 4);
    EXPECT_FALSE(IsFaceVisible(mesh, faces[0], 0));
}

TEST(EditorMesh, SmoothingModesKeepOtherFlags) {
    CTolmerPolyMesh mesh = MakeFloor(2, 1);
    const HalfEdgeHandle_t edge = FindEdgeAt(mesh, {1, 0, 0}, {1, 1, 0});
    // The mode is in the lowest two bits and 12 sets the two above them. Mode 1 gives 13 and mode
    // 2 gives 14, while 3 isn't stored as a mode and leaves 12, the same as 0.
    if (const MeshStreamWriter<int> flags{mesh.m_EdgeData, MeshSemantic::Flags}) std::ranges::fill(flags.values, 12);
    for (const auto& [mode, expected] : {std::pair{1u, 13u}, {2u, 14u}, {3u, 12u}, {0u, 12u}}) {
        AssignSmoothingModeToEdges(mesh, std::array{edge}, mode);
        EXPECT_EQ(GetEdgeFlags(mesh, edge), expected);
        EXPECT_EQ(GetEdgeSmoothingMode(mesh, edge), expected & 3);
    }
}

// --- Positions ------------------------------------------------------------------------------------------

TEST(EditorMesh, OffsetFacesStayOnTheirPlanes) {
    CTolmerPolyMesh mesh = MakeCube();
    const FaceHandle_t top = FindFaceLooking(mesh, {0, 0, 1}), side = FindFaceLooking(mesh, {1, 0, 0});
    // The top moves from z = 1 to 9 and the side from x = 1 to 9. A vertex on both must move by 8
    // in each direction, not by 8 along some direction in between, or the two faces would leave
    // their planes.
    OffsetFacesAlongNormal(mesh, std::array{top, side}, 8);
    EXPECT_TRUE(FindVertexAt(mesh, {9, 0, 9})) << "their shared edge";
    EXPECT_TRUE(FindVertexAt(mesh, {0, 0, 9}));
    EXPECT_TRUE(FindVertexAt(mesh, {9, 1, 0}));
    EXPECT_TRUE(FindVertexAt(mesh, {0, 1, 0}));
    const PlacedMeshBounds_t bounds = GetMeshBounds(mesh);
    // A distance of 0 must leave the positions exactly as they are.
    OffsetFacesAlongNormal(mesh, std::array{top}, 0);
    EXPECT_EQ(GetMeshBounds(mesh).local, bounds.local);
}

TEST(EditorMesh, MirrorImagesLookOutwards) {
    CTolmerPolyMesh mesh = MakeCube();
    // Scaling x by -2 puts the cube between -2 and 0, with its centre at (-1, 0.5, 0.5). Mirroring
    // turns the corners of a face around, so without reversing them the faces would look inwards.
    ApplyTransform(mesh, {{{-2, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}});
    for (const Vector& side : {Vector(1, 0, 0), Vector(-1, 0, 0), Vector(0, 0, 1)}) {
        const FaceHandle_t face = FindFaceLooking(mesh, side);
        ASSERT_TRUE(face);
        // The way from the centre of the cube to that of the face must go along the normal.
        EXPECT_GT(DotProduct(*ComputeFaceCenter(mesh, face) - Vector(-1, 0.5f, 0.5f), side), 0);
    }
}

TEST(EditorMesh, PutsHandlesOnTheSelection) {
    CTolmerPolyMesh mesh = MakeFloor(3, 3);
    // Face 4 is the middle one of nine. Without it the four edges around the hole, from 1 to 2 in
    // x and y, are a rim with its centre at 1.5.
    RemoveFace(mesh, mesh.GetAllFaces()[4], false);
    const auto rim = FindEdgesBetweenVertices(mesh,
                                              std::array{FindVertexAt(mesh, {1, 1, 0}),
                                                         FindVertexAt(mesh, {2, 1, 0}),
                                                         FindVertexAt(mesh, {2, 2, 0}),
                                                         FindVertexAt(mesh, {1, 2, 0})});
    matrix3x4_t frame = ComputeEdgesFrame(mesh, rim, g_MatrixIdentity);
    EXPECT_EQ(frame.Position(), Vector(1.5f, 1.5f, 0));
    // Either direction of the normal will do, as long as it is upright.
    EXPECT_NEAR(std::abs(frame.Column(2).z), 1, 1e-5f);
    frame = ComputeVerticesFrame(mesh, std::array{FindVertexAt(mesh, {3, 3, 0})}, g_MatrixIdentity);
    EXPECT_EQ(frame.Position(), Vector(3, 3, 0));
    frame = ComputeFacesFrame(mesh, std::array{mesh.GetAllFaces()[0]}, g_MatrixIdentity);
    EXPECT_EQ(frame.Position(), Vector(0.5f, 0.5f, 0));
    EXPECT_TRUE(MatrixIsOrthonormal(frame));
    // Without edges there is nothing to place the frame on, and a default matrix comes back.
    EXPECT_EQ(ComputeEdgesFrame(mesh, {}, g_MatrixIdentity), matrix3x4_t());

    const CTolmerPolyMesh cube = MakeCube(); // whose textures have no direction
    for (const Vector& side : {Vector(1, 0, 0), Vector(0, 1, 0)}) {
        const FaceHandle_t faces[] = {FindFaceLooking(cube, side), FindFaceLooking(cube, {0, 0, 1})};
        frame = ComputeFacesFrame(cube, faces, g_MatrixIdentity);
        EXPECT_TRUE(MatrixIsOrthonormal(frame));
        // The sum of two perpendicular unit vectors is the square root of 2 long, so the product
        // reaches that value when the third axis points halfway between them.
        EXPECT_NEAR(DotProduct(frame.Column(2), side + Vector(0, 0, 1)), std::sqrt(2.0f), 1e-4f) << "between the two";
    }
}

// --- Textures -------------------------------------------------------------------------------------------

TEST(EditorMesh, TextureAxesAndCoordinatesFitEachOther) {
    CTolmerPolyMesh mesh = MakeFloor(2, 1);
    const auto texcoords = [&] {
        const auto values = mesh.m_FaceVertexData.GetValues<Vector2D>(MeshSemantic::Texcoord);
        return std::vector(values.begin(), values.end());
    };
    const auto before = texcoords();
    const Vector2D size(512, 256);
    const MeshTexturePlacement placement{{}, {&size, 1}, 0.25f};
    // Goes there and back: the axes are computed from the coordinates, then the coordinates from
    // the axes.
    RefitTextureAxes(mesh, mesh.GetAllFaces(), placement);
    ProjectTextureCoordinates(mesh, mesh.GetAllFaces(), kAllTexcoordSets, placement);
    for (size_t i = 0; i < before.size(); ++i) {
        const Vector2D difference = texcoords()[i] - before[i];
        EXPECT_NEAR(difference.x, std::round(difference.x), 1e-4f); // whole repeats don't show
        EXPECT_NEAR(difference.y, std::round(difference.y), 1e-4f);
    }
    // Neither 0 nor infinity can be a scale. With the default of 0.25 a repeat covers 512 * 0.25 =
    // 128 units, so a floor of 2 units stays well within the range, while dividing by 0 would not.
    if (const MeshStreamWriter<Vector2D> scales{mesh.m_FaceData, MeshSemantic::TextureScale})
        std::ranges::fill(scales.values, Vector2D(0, INFINITY));
    ProjectTextureCoordinates(mesh, mesh.GetAllFaces(), 0, placement);
    EXPECT_FALSE(HasTexcoordsOutsideRange(mesh, -10, 10)) << "faces without a scale have the default";

    // Coordinates that grow by 1/4096 per unit differ by about 0.00024 across a square. That is
    // little, but must not be taken for a coordinate without direction. For a texture of 4096
    // units it means a scale of 1.
    if (const MeshStreamWriter<Vector2D> uvs{mesh.m_FaceVertexData, MeshSemantic::Texcoord})
        for (const HalfEdgeHandle_t corner : FindHalfEdgesOfFaces(mesh, mesh.GetAllFaces())) {
            const Vector p = mesh.GetPosition(mesh.GetHalfEdgeVertex(corner));
            uvs.values[size_t(mesh.GetFaceVertexDataIndex(corner))] = Vector2D(0.5f + p.x / 4096, 0.5f + p.y / 4096);
        }
    const Vector2D large(4096, 4096);
    RefitTextureAxes(mesh, mesh.GetAllFaces(), {{}, {&large, 1}});
    const auto axes = GetFaceTextureAxes(mesh, mesh.GetAllFaces()[0], 0);
    EXPECT_NEAR(axes->u.x, 1, 1e-2f) << "a tiny face shows little of its texture, but not one colour";
    EXPECT_NEAR(axes->scale.x, 1, 1e-2f);
}

// As in damaged maps.
TEST(EditorMesh, StreamsOfAnotherTypeStayAsTheyAre) {
    // Replaces one stream after another by one of single floats with the same semantic, then runs
    // what writes normals, tangents, axes and coordinates. Code that trusted the semantic alone
    // would write vectors over the floats.
    int tried = 0;
    for (const bool isFaces : {false, true})
        for (int semantic = 0; semantic < int(MeshSemantic::Count); ++semantic) {
            CTolmerPolyMesh mesh = MakeFloor(2, 1);
            CPolygonMeshStreamTable& data = isFaces ? mesh.m_FaceData : mesh.m_FaceVertexData;
            const PolygonMeshStreamId_t id = data.GetLayout().GetStreamBySemantic(MeshSemantic(semantic));
            // Semantics whose stream has fewer than two components are left out; the test is about
            // vectors that are replaced by single numbers.
            if (StreamDataTypeComponentCount(id.kind) < 2) continue;
            data.RemoveStream(id);
            PolygonMeshStreamDesc_t desc;
            desc.name = "numbers";
            const PolygonMeshStreamId_t numbers = data.CreateStream(MeshValueKind::Float, desc, semantic);
            RecomputeNormals(mesh, mesh.GetAllVertices());
            RecomputeTangents(mesh, mesh.GetAllVertices());
            const Vector2D size(512, 256);
            const MeshTexturePlacement placement{{}, {&size, 1}, 0.25f};
            RefitTextureAxes(mesh, mesh.GetAllFaces(), placement);
            ProjectTextureCoordinates(mesh, mesh.GetAllFaces(), kAllTexcoordSets, placement);
            // The new stream starts with zeros, so another number means that something was
            // written.
            for (const float number : data.GetValues<float>(numbers)) EXPECT_EQ(number, 0) << semantic;
            ++tried;
        }
    // Makes sure that the loop didn't pass over nearly everything and succeed for that reason.
    EXPECT_GT(tried, 5);
}

TEST(EditorMesh, TangentsFollowTheTexture) {
    CTolmerPolyMesh mesh = MakeFloor(2, 1);
    // The tangents are tested on valid normals, so these are computed first.
    RecomputeNormals(mesh, mesh.GetAllVertices());
    for (const float sign : {1.0f, -1.0f}) {
        // Taking the absolute value first makes the result independent of the round before. With
        // -1 the texture is mirrored along x.
        if (const MeshStreamWriter<Vector2D> texcoords{mesh.m_FaceVertexData, MeshSemantic::Texcoord})
            for (Vector2D& uv : texcoords.values) uv.x = std::abs(uv.x) * sign;
        RecomputeTangentsOfFaces(mesh, mesh.GetAllFaces());
        for (const HalfEdgeHandle_t corner : FindHalfEdgesOfFaces(mesh, mesh.GetAllFaces())) {
            const Vector4D tangent = mesh.m_FaceVertexData.GetValues<Vector4D>(
                MeshSemantic::Tangent)[size_t(mesh.GetFaceVertexDataIndex(corner))];
            // The tangent points to where the first coordinate grows, so it turns around with the
            // mirrored texture. Its w holds the handedness, which changes sign as well.
            EXPECT_NEAR(tangent.x, sign, 1e-5f);
            EXPECT_EQ(tangent.w, sign);
        }
    }
}

// --- Merging --------------------------------------------------------------------------------------------

TEST(EditorMesh, MergesMeshesWithTheirMaterials) {
    // The two meshes number their materials differently, and "b" is in both. Merging has to go by
    // name, since the indices of the second mesh mean other slots in the first.
    CTolmerPolyMesh mesh = MakeFloor(2, 1), other = MakeFloor(2, 1);
    AssignMaterialToFaces(mesh, std::array{mesh.GetAllFaces()[0]}, "b");
    AssignMaterialToFaces(mesh, std::array{mesh.GetAllFaces()[1]}, "c");
    AssignMaterialToFaces(other, std::array{other.GetAllFaces()[1]}, "b");
    SetFlagsOnAllFaces(other, MAPFACE_HIDDEN | MAPFACE_HIDDEN_FOR_BUILD, true);
    matrix3x4_t beside;
    // Moves the second floor by 2 along x, right next to the first one, so the merged bounds end
    // at x = 4.
    beside.SetColumn(3, {2, 0, 0});
    ASSERT_TRUE(MergeMesh(mesh, other, beside));
    EXPECT_EQ(GetFaceFlags(mesh, mesh.GetAllFaces().back()), MAPFACE_HIDDEN) << "no longer under a tile";
    std::vector<std::string> names;
    for (const FaceHandle_t face : mesh.GetAllFaces()) names.push_back(GetFaceMaterialName(mesh, face));
    EXPECT_THAT(names, ElementsAre("b", "c", "a", "b"));
    EXPECT_EQ(GetMeshBounds(mesh).local.m_vMaxBounds, Vector(4, 1, 0));
    // Each floor has 3 * 2 = 6 vertices, and merging the meshes alone joins none of them. Where
    // they meet at x = 2 there are two pairs at the same place, so 10 are left once those are
    // merged.
    EXPECT_EQ(mesh.GetVertexCount(), 12);
    EXPECT_GT(MergeAllVerticesWithinDistance(mesh, 0.001f), 0);
    EXPECT_EQ(mesh.GetVertexCount(), 10);
    EXPECT_EQ(FindFault(mesh), "");
}

TEST(EditorMesh, RemovesFacesWithoutArea) {
    CTolmerPolyMesh mesh = MakeFloor(2, 1);
    // Puts the upper corners of the first square on its lower edge, at x = 0 and 1/3, so it has no
    // area left. The second square shares one of them but keeps its corner at (2, 1, 0), so it
    // still has some and must stay.
    for (const float x : {0.0f, 1.0f})
        SetVertexPositions(
            mesh, std::array{FindVertexAt(mesh, {x, 1, 0})}, g_MatrixIdentity, std::array{Vector(x / 3, 0, 0)});
    RemoveBadFaces(mesh);
    EXPECT_EQ(mesh.GetFaceCount(), 1);
}

// --- Loops ----------------------------------------------------------------------------------------------

TEST(EditorMesh, SelectsLoops) {
    const CTolmerPolyMesh mesh = MakeFloor(6, 4);
    const auto edge = [&](float x) {
        return mesh.GetEdgeOfHalfEdge(FindEdgeAt(mesh, {x, 2, 0}, {x + 1, 2, 0}));
    }; // of the line in the middle
    EXPECT_TRUE(FindEdgeLoops(mesh, {}).empty());
    // One edge selects the whole line across the floor, which is 6 edges long, and so do two
    // adjacent ones.
    EXPECT_EQ(FindEdgeLoops(mesh, std::array{edge(2)}).Count(), 6);
    EXPECT_EQ(FindEdgeLoops(mesh, std::array{edge(2), edge(3)}).Count(), 6);
    // Edges with a gap between them select the part from one to the other, with both ends, and not
    // the rest of the line.
    EXPECT_THAT(FindEdgeLoops(mesh, std::array{edge(4), edge(1)}),
                testing::UnorderedElementsAre(edge(1), edge(2), edge(3), edge(4)));
    // The floor is 6 by 4, so its boundary has 2 * (6 + 4) = 20 edges. It runs on around the
    // corners.
    EXPECT_EQ(FindEdgeLoops(mesh, std::array{FindEdgeAt(mesh, {0, 0, 0}, {1, 0, 0})}).Count(), 20) << "the boundary";

    // Of the closed boundary, all but the longer way around.
    const auto rim = [&](float x) { return mesh.GetEdgeOfHalfEdge(FindEdgeAt(mesh, {x, 0, 0}, {x + 1, 0, 0})); };
    // Between the two lie 2 edges on one side and 16 on the other.
    EXPECT_THAT(FindEdgeLoops(mesh, std::array{rim(4), rim(1)}),
                testing::UnorderedElementsAre(rim(1), rim(2), rim(3), rim(4)));

    const auto faces = mesh.GetAllFaces();
    // The first six faces are the row at the bottom of the floor.
    const std::span<const FaceHandle_t> row(faces.data(), 6);
    // For faces the rule is the same as for edges: a gap means the part in between, and two
    // neighbours mean the whole loop.
    EXPECT_THAT(TrimFaceLoopToSelection(mesh, row, std::array{row[1], row[3]}).faces,
                ElementsAre(row[1], row[2], row[3]));
    EXPECT_TRUE(TrimFaceLoopToSelection(mesh, row, std::array{row[1], row[2]}).isWhole);
}

// --- Rays -----------------------------------------------------------------------------------------------

TEST(EditorMesh, RaysHitVisibleFaces) {
    CTolmerPolyMesh mesh = MakeFloor(2, 1);
    const auto faces = mesh.GetAllFaces();
    CMeshRayTraceCache cache;
    // Shoots straight down from z = 4 to -4 at the given x, so a floor at 0 is hit halfway.
    // Returns the face that was hit, or an empty handle.
    const auto hit = [&](float x, uint32_t flags = 0) {
        Ray_t ray;
        ray.start = VectorAligned{Vector(x, 0.5f, 4)};
        ray.delta = VectorAligned{Vector(0, 0, -8)};
        CHitTestQuery query(ray, flags);
        cache.TraceRays(mesh, query, &mesh);
        if (query.GetResults().empty()) return FaceHandle_t();
        EXPECT_FLOAT_EQ(query.GetResults()[0].fraction, 0.5f);
        EXPECT_EQ(query.GetResults()[0].normal, Vector(0, 0, 1));
        return FaceHandle_t{uint32_t(query.GetResults()[0].part)};
    };
    // True means that the cache was built anew; a second call without a change in between has
    // nothing to do.
    EXPECT_TRUE(cache.Update(mesh));
    EXPECT_FALSE(cache.Update(mesh));
    EXPECT_EQ(hit(0.5f), faces[0]);
    EXPECT_EQ(hit(1.5f), faces[1]);
    EXPECT_EQ(hit(2.5f), FaceHandle_t());
    // Update isn't called after this. Hiding a face must take effect in the next trace all the
    // same.
    SetFaceFlags(mesh, std::array{faces[0]}, MAPFACE_HIDDEN, true);
    EXPECT_EQ(hit(0.5f), FaceHandle_t());
    // Now the material hides the second face, whose own flags are still clear. The query can ask
    // for such faces with HITTEST_HIDDEN_MATERIALS.
    mesh.SetMaterialFlags(0, 1);
    EXPECT_EQ(hit(1.5f), FaceHandle_t());
    EXPECT_EQ(hit(1.5f, HITTEST_HIDDEN_MATERIALS), faces[1]);

    // Two floors, one at height 0 and one at -1, so a ray that goes through everything meets both.
    CTolmerPolyMesh storeys = MakeFloor(1, 1);
    matrix3x4_t below;
    below.SetColumn(3, {0, 0, -1});
    MergeMesh(storeys, MakeFloor(1, 1), below);
    Ray_t ray;
    // Passes beside (0.5, 0.5), where both diagonals of the square run, so it meets one triangle
    // on each floor and the number of hits is clear.
    ray.start = VectorAligned{Vector(0.5f, 0.25f, 4)};
    ray.delta = VectorAligned{Vector(0, 0, -8)};
    CHitTestQuery through(ray, HITTEST_THROUGH | HITTEST_SINGLE);
    CMeshRayTraceCache().TraceRays(storeys, through, &storeys);
    EXPECT_EQ(through.GetResults().size(), 2u);
}

TEST(EditorMesh, BoxesTouchFaces) {
    const CTolmerPolyMesh mesh = MakeFloor(1, 1);
    const auto touches = [&](const Vector& mins, const Vector& maxs) {
        AABB_t box;
        box.Init(mins, maxs);
        return !CollectFacesTouchingBox(mesh, box, g_MatrixIdentity, mesh.GetAllFaces()).empty();
    };
    // No vertex or edge of the square lies in this box, so the inside of the face has to be tested
    // too.
    EXPECT_TRUE(touches({0.4f, 0.4f, -1}, {0.6f, 0.6f, 1})) << "in the middle";
    // The box and the square share the single point (1, 1, 0), and that is enough.
    EXPECT_TRUE(touches({1, 1, 0}, {2, 2, 1})) << "at a corner";
    // The box meets the square along a part of its side x = 1 where no vertex lies, and this
    // doesn't count as touching.
    EXPECT_FALSE(touches({1, 0.4f, -1}, {2, 0.6f, 1})) << "only its side";
}

} // namespace
