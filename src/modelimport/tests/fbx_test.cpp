/*
 * Checks what ReadFbxScene makes of scenes that FbxText writes: places, faces, takes, skins,
 * shapes, materials and damage. A test adds objects under numbers of its own and connects them by
 * these, then ReadScene puts the text in a workspace and reads it. GetPlace and GetCorner turn the
 * bones of the result into points of the model. AddTake, AddCurve and AddShape also use the
 * numbers after the one they are given, so the numbers in a test have to leave gaps.
 */
#include "fbxtext.h"
#include "fbxtwin.h"
#include "modelimport/formats.h"

#include "standin/testworkspace.h"

#include <gmock/gmock.h>

namespace {

Scene ReadScene(const std::string& text, const std::string& problem = "") {
    const TestWorkspace workspace{{"content/village/models/scene.fbx", text},
                                  {"content/village/materials/red.kmat", ""}};
    Scene scene;
    EXPECT_THAT(ReadFbxScene("c:/content/village/models/scene.fbx", scene), testing::HasSubstr(problem));
    return scene;
}

// Of a bone in the model.
CTransform GetPlace(const Scene& scene, int bone, const std::vector<CTransform>* frame = nullptr) {
    // A frame has the places of the bones relative to their parents, in the order of scene.bones;
    // without a frame they are at rest. The walk up ends at a parent below 0, so the parents must
    // not run in a circle.
    const CTransform local = frame ? (*frame)[bone] : scene.bones[bone].transform;
    const int parent = scene.bones[bone].parent;
    return parent < 0 ? local : ConcatCTransforms(GetPlace(scene, parent, frame), local);
}

// Where a mesh without skin has its first corner.
Vector GetCorner(const Scene& scene, int mesh, const std::vector<CTransform>* frame = nullptr) {
    const int bone = scene.meshes[mesh].place;
    // Positions are in the model, with the bones at rest, so the rest place is taken off before
    // the frame's place is put on. A corner at 1,2,3 on a bone that rests there is at 0,0,0 on the
    // bone, and goes to 9,2,3 if the frame has the bone there.
    const Vector onBone = InvertCTransform(GetPlace(scene, bone)).TransformPoint(scene.meshes[mesh].positions[0]);
    return GetPlace(scene, bone, frame).TransformPoint(onBone);
}

void ExpectNear(const Vector& value, const Vector& expected) {
    EXPECT_LT((value - expected).Length(), 1e-3f) << value.x << ' ' << value.y << ' ' << value.z;
}

} // namespace

TEST(Fbx, ObjectsStandWhereTheirPropertiesSay) {
    // The corner starts at 0,0,0 of the wheel's mesh. From the rotation pivot that is -2,0,0,
    // which turns to 0,-2,0 and ends at 2,-2,0. With the scaling pivot, (0 - 2) * 3 + 2 is -4. A
    // post-rotation turns backwards, from 1,0,0 to 0,-1,0. In the last two, X turns first by
    // default and brings 0,1,0 to 0,0,1, which Z leaves alone; order 5 turns Z first, to -1,0,0,
    // which X leaves alone.
    const struct {
        FbxText::Properties parent, own;
        Vector corner; // of the object's mesh
    } cases[] = {
        {{{"Lcl Translation", "1,0,0"}}, {{"Lcl Translation", "0,2,0"}}, {1, 2, 0}},
        // Only the mesh of the parent itself has its offset.
        {{{"GeometricTranslation", "5,5,5"}}, {{"Lcl Translation", "7,8,9"}}, {7, 8, 9}},
        {{}, {{"GeometricTranslation", "5,0,0"}, {"Lcl Rotation", "0,0,90"}}, {0, 5, 0}},
        {{}, {{"RotationPivot", "2,0,0"}, {"Lcl Rotation", "0,0,90"}}, {2, -2, 0}},
        {{}, {{"ScalingPivot", "2,0,0"}, {"Lcl Scaling", "3,1,1"}}, {-4, 0, 0}},
        // These three count together with their switch.
        {{{"PreRotation", "0,0,90"}}, {{"Lcl Translation", "1,0,0"}}, {1, 0, 0}},
        {{{"PreRotation", "0,0,90"}, {"RotationActive", "1"}}, {{"Lcl Translation", "1,0,0"}}, {0, 1, 0}},
        {{{"PostRotation", "0,0,90"}, {"RotationActive", "1"}}, {{"Lcl Translation", "1,0,0"}}, {0, -1, 0}},
        {{{"Lcl Rotation", "90,0,90"}}, {{"Lcl Translation", "0,1,0"}}, {0, 0, 1}},
        {{{"Lcl Rotation", "90,0,90"}, {"RotationOrder", "5"}, {"RotationActive", "1"}},
         {{"Lcl Translation", "0,1,0"}},
         {-1, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        FbxText text;
        text.AddObject(1, 0, "cart", c.parent);
        text.AddObject(2, 1, "wheel", c.own);
        text.AddTriangle(3, 2);
        const Scene scene = ReadScene(text.GetText());
        ASSERT_EQ(scene.meshes.size(), 1);
        ExpectNear(GetCorner(scene, 0), c.corner);
    }

    FbxText text; // what objects lack is in the file's template
    text.sections = "Definitions: {\nObjectType: \"Model\" {\nPropertyTemplate: \"FbxNode\" {\n" +
                    FbxText::GetProperties({{"Lcl Translation", "0,0,5"}, {"Lcl Scaling", "2,2,2"}}) + "}\n}\n}\n";
    // The cart has its own scale, or the template's would count twice for the wheel. The wheel's
    // offset of 1 doubles to 2, and both objects take the move of 5, which makes 10.
    text.AddObject(1, 0, "cart", {{"Lcl Scaling", "1,1,1"}});
    text.AddObject(2, 1, "wheel", {{"GeometricTranslation", "1,0,0"}});
    text.AddTriangle(3, 2);
    ExpectNear(GetCorner(ReadScene(text.GetText()), 0), {2, 0, 10});
}

TEST(Fbx, MirroredFacesLookOutwards) {
    // An odd number of mirrored axes turns faces inside out, so the reader has to reverse their
    // corners; two make a half turn and need nothing. In the last case Z is mirrored too: the side
    // that looked up now looks down, and so must the normal.
    for (const char* scaling : {"1,1,1", "-1,1,1", "-1,-1,1", "-1,-2,-1"}) {
        FbxText text;
        text.AddObject(1, 0, "box", {{"Lcl Scaling", scaling}});
        text.AddTriangle(2, 1);
        const Scene scene = ReadScene(text.GetText());
        const SceneMesh& mesh = scene.meshes.at(0);
        const auto get = [&](int corner) { return mesh.positions[mesh.corners.at(corner).vertex]; };
        const Vector normal = CrossProduct(get(1) - get(0), get(2) - get(0));
        EXPECT_EQ(normal.z > 0, std::string(scaling) != "-1,-2,-1") << scaling;
    }
}

TEST(Fbx, WhatIsUpInTheFileIsUpInTheModel) {
    const struct {
        const char *axis, *sign;
        Vector up;
    } cases[] = {{"0", "1", {1, 0, 0}},
                 {"0", "-1", {-1, 0, 0}},
                 {"1", "1", {0, 1, 0}},
                 {"1", "-1", {0, -1, 0}},
                 {"2", "1", {0, 0, 1}},
                 {"2", "-1", {0, 0, -1}}};
    for (const auto& c : cases) {
        FbxText text;
        // GetText writes the up axis as 2 but no sign, so the sign can come from the settings
        // while the axis has to be replaced in the finished text.
        text.settings = std::string("P: \"UpAxisSign\", \"\", \"\", \"\",") + c.sign + "\n";
        text.AddObject(1, 0, "box");
        text.AddTriangle(2, 1);
        EXPECT_EQ(ReadScene(ReplaceText(text.GetText(),
                                        "\"UpAxis\", \"\", \"\", \"\",2",
                                        std::string("\"UpAxis\", \"\", \"\", \"\",") + c.axis))
                      .up,
                  c.up);
    }
}

TEST(Fbx, TakesMoveObjectsAsTheirCurvesSay) {
    const struct {
        const char* name;
        FbxText::Properties object;
        const char *property, *axis;
        std::vector<std::pair<int, double>> keys;
        // With the flags 4 a value moves evenly between its keys, with 2 it stays until the next
        // one. From 0 at frame -10 to 40 at frame 30, frame 5 is 15 of 40 frames on and gives 15.
        // The switch still has 1 at frame 4 and gets 2 at frame 5.
        int flags, frame;
        Vector corner;
    } cases[] = {
        {"a door about its hinge",
         {{"RotationPivot", "2,0,0"}},
         "Lcl Rotation",
         "Z",
         {{0, 0}, {10, 90}},
         4,
         10,
         {2, -2, 0}},
        {"half a turn is even",
         {{"Lcl Translation", "0,0,0"}, {"GeometricTranslation", "1,0,0"}},
         "Lcl Rotation",
         "Z",
         {{0, 0}, {10, 180}},
         4,
         5,
         {0, 1, 0}},
        {"between keys outside of the take", {}, "Lcl Translation", "X", {{-10, 0}, {30, 40}}, 4, 5, {15, 0, 0}},
        {"a switch", {}, "Lcl Translation", "X", {{0, 1}, {5, 2}}, 2, 4, {1, 0, 0}},
        {"a switch that is on", {}, "Lcl Translation", "X", {{0, 1}, {5, 2}}, 2, 5, {2, 0, 0}},
        {"the other axes stay", {{"Lcl Translation", "1,2,3"}}, "Lcl Translation", "X", {{0, 9}}, 4, 3, {9, 2, 3}},
        {"a mirrored one",
         {{"Lcl Scaling", "-1,1,1"}, {"GeometricTranslation", "1,0,0"}},
         "Lcl Translation",
         "Y",
         {{0, 7}},
         4,
         0,
         {-1, 7, 0}},
        {"one hidden at rest",
         {{"Lcl Scaling", "0,1,1"}, {"GeometricTranslation", "1,0,0"}},
         "Lcl Scaling",
         "X",
         {{0, 0}, {5, 1}},
         4,
         5,
         {1, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        FbxText text;
        text.AddObject(1, 0, "door", c.object);
        text.AddTriangle(2, 1);
        const std::string end = std::to_string(FbxText::GetTicks(10));
        text.AddTake(10, "open", {{"LocalStart", "0"}, {"LocalStop", end}});
        text.AddCurve(20, 10, 1, c.property, c.axis, c.keys, c.flags);
        text.AddTake(30, "empty");
        const Scene scene = ReadScene(text.GetText());
        // The take without curves is left out. In the other one the first and the last frame both
        // count, so 0 to 10 are 11 frames.
        ASSERT_EQ(scene.takes.size(), 1);
        ASSERT_EQ(scene.takes[0].frames.size(), 11);
        // The object hidden at rest has a scale of 0 there. If the reader flattened its mesh by
        // that, no frame could bring back the corner's X of 1.
        ExpectNear(GetCorner(scene, 0, &scene.takes[0].frames[c.frame]), c.corner);
    }
}

TEST(Fbx, TakesLastAsLongAsTheyMove) {
    FbxText text;
    text.AddObject(1, 0, "lift");
    text.AddObject(2, 0, "door");
    text.AddTake(10, "up");
    text.AddCurve(20, 10, 1, "Lcl Translation", "Z", {{5, 0}, {15, 10}});
    text.AddTake(
        30,
        "open",
        {{"LocalStart", std::to_string(FbxText::GetTicks(2))}, {"LocalStop", std::to_string(FbxText::GetTicks(4))}});
    text.AddCurve(40, 30, 2, "Lcl Translation", "X", {{50, 1}, {60, 2}});
    // This take has a start but no stop, so its length comes from its keys, as it does for the
    // first take, which has no times at all.
    text.AddTake(50, "ends before it begins", {{"LocalStart", std::to_string(FbxText::GetTicks(5))}});
    text.AddCurve(60, 50, 1, "Lcl Translation", "Z", {{5, 0}, {15, 10}});
    // The keys run from frame 5 to 15 at 30 a second, which is a third of a second. At 24 that is
    // 8 steps and so 9 frames; at 59.94 it is 19.98 steps, rounded to 20, and so 21 frames.
    const struct {
        const char* mode;
        float rate;
        size_t frames;
    } cases[] = {{"", 30, 11}, {"11", 24, 9}, {"14", 12, 5}, {"17", 59.94f, 21}, {"18", 119.88f, 41}};
    for (const auto& c : cases) {
        // The custom rate is in all of these files but counts just with mode 14. Without a mode
        // the rate is 30.
        text.settings = "P: \"CustomFrameRate\", \"\", \"\", \"\",12\n";
        if (*c.mode) text.settings += std::string("P: \"TimeMode\", \"\", \"\", \"\",") + c.mode + '\n';
        const Scene scene = ReadScene(text.GetText());
        ASSERT_EQ(scene.takes.size(), 3);
        EXPECT_NEAR(scene.takes[0].frameRate, c.rate, 0.001f);
        EXPECT_EQ(scene.takes[0].frames.size(), c.frames) << c.mode;
        EXPECT_EQ(scene.takes[2].frames.size(), c.frames) << c.mode;
        EXPECT_EQ(scene.takes[1].frames[0][1].position.x, 1); // as its first key, which comes later
    }
}

// A character that was skinned standing at 0, and saved with its head at 0,0,5. It wears a hat.
static FbxText MakeCharacter() {
    FbxText text;
    text.AddObject(1, 0, "body");
    text.AddTriangle(2, 1);
    text.AddObject(3, 0, "head", {{"Lcl Translation", "0,0,5"}});
    text.AddObject(4, 3, "hat", {{"Lcl Translation", "0,0,1"}});
    text.AddTriangle(5, 4);
    text.Add("Deformer", 6, "Deformer::", "Skin", "");
    text.Connect(6, 2);
    // Both clusters give the head a weight of 1 on the same vertices, so the reader has to join
    // them and bring the sum of 2 back to 1.
    for (const int cluster : {7, 8}) text.AddCluster(cluster, 6, 3, "0,1,2");
    return text;
}

TEST(Fbx, WhatACharacterWearsStaysWithItsBones) {
    FbxText text = MakeCharacter();
    text.AddTake(10, "jump");
    text.AddCurve(20, 10, 3, "Lcl Translation", "Z", {{0, 5}, {1, 9}});
    const Scene scene = ReadScene(text.GetText());
    const int head = scene.FindBone("head");
    ASSERT_GE(head, 0);
    ASSERT_EQ(scene.meshes.size(), 2);
    EXPECT_EQ(scene.meshes[0].weights[0], (std::vector<SceneWeight>{{head, 1}})); // though the skin names it twice
    // The rest place comes from the skin, where the head is at 0, and not from the head's own
    // 0,0,5. The hat rests 1 above that, and at frame 1, with the head at 9, it is at 10.
    ExpectNear(GetPlace(scene, head).position, {0, 0, 0});
    ExpectNear(GetCorner(scene, 1), {0, 0, 1});
    ExpectNear(GetCorner(scene, 1, &scene.takes.at(0).frames[1]), {0, 0, 10});
}

TEST(Fbx, ClothesFitABodyThatWasSkinnedInAnotherPose) {
    FbxText text;
    text.AddObject(1, 0, "head");
    text.AddObject(2, 0, "hand");
    for (const int body : {10, 20}) {
        text.AddObject(body, 0, "mesh");
        text.AddTriangle(body + 1, body);
        text.Add("Deformer", body + 2, "Deformer::", "Skin", "");
        text.Connect(body + 2, body + 1);
        text.AddCluster(body + 3, body + 2, 1, "0");
        // The second mesh stood at X 5 when it was skinned to the hand. To fit the pose of the
        // first, its vertices 1 and 2 have to move by 5, to 6,0,0 and 5,1,0, while vertex 0 stays
        // with the head.
        text.AddCluster(body + 4, body + 2, 2, "1,2", body == 10 ? 0 : 5);
    }
    const Scene scene = ReadScene(text.GetText());
    ASSERT_EQ(scene.meshes.size(), 2);
    const Vector expected[][3] = {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 0, 0}, {6, 0, 0}, {5, 1, 0}}};
    for (int mesh = 0; mesh < 2; ++mesh)
        for (int i = 0; i < 3; ++i) ExpectNear(scene.meshes[mesh].positions[i], expected[mesh][i]);
}

TEST(Fbx, ShapesMoveInTakes) {
    for (const bool hasTwoMaterials : {false, true}) {
        FbxText text;
        text.AddObject(1, 0, "face");
        // A negative index ends a polygon and means the vertex -n - 1, so 0,1,-3 is the triangle
        // 0,1,2. With two materials the triangles differ, but the shape must still make a single
        // control.
        text.Add(
            "Geometry",
            2,
            "Geometry::",
            "Mesh",
            "Vertices: *12 { a: 0,0,0,1,0,0,1,1,0,0,1,0 }\nPolygonVertexIndex: *6 { a: 0,1,-3,0,2,-4 }\n" +
                FbxText::GetLayers(
                    {{"Material", "", hasTwoMaterials ? "Materials: *2 { a: 0,1 }\n" : "Materials: *2 { a: 0,0 }\n"}}));
        text.Connect(2, 1);
        text.AddShape(3, 2, "smile", "0", "0,0,2");
        text.AddTake(10, "happy");
        // Number 4 is the shape's channel, one after the shape. Percents become weights from 0 to
        // 1, so 100 over 4 frames is 0.25 a frame.
        text.AddCurve(20, 10, 4, "DeformPercent", "DeformPercent", {{0, 0}, {4, 100}});
        const Scene scene = ReadScene(text.GetText());
        ASSERT_EQ(scene.morphControls.size(), 1);
        const std::vector<float> weights{0, 0.25f, 0.5f, 0.75f, 1};
        EXPECT_EQ(scene.takes.at(0).morphs,
                  (std::map<std::string, std::vector<float>>{{scene.morphControls[0].name, weights}}));
    }
}

TEST(Fbx, ShapesOfOtherAlphabetsStayApart) {
    FbxText text;
    for (const int face : {100, 200}) {
        text.AddObject(face, 0, "face");
        text.AddTriangle(face + 1, face);
        text.AddShape(face + 10, face + 1, "あ", "0", "0,0,1");
        text.AddShape(face + 20, face + 1, "い", "0", "0,0,2");
    }
    text.AddTake(10, "happy");
    text.AddCurve(20, 10, 121, "DeformPercent", "DeformPercent", {{0, 0}, {1, 100}});
    const Scene scene = ReadScene(text.GetText());
    // Both faces have the same two shapes, so they share two controls instead of having four.
    ASSERT_EQ(scene.morphControls.size(), 2);
    const std::string first = scene.morphControls[0].name, second = scene.morphControls[1].name;
    EXPECT_STRCASENE(first.c_str(), second.c_str());
    ASSERT_EQ(scene.meshes.size(), 2);
    for (const SceneMesh& mesh : scene.meshes) {
        ASSERT_EQ(mesh.morphs.size(), 2);
        EXPECT_EQ(mesh.morphs[0].name, first);
        EXPECT_EQ(mesh.morphs[1].name, second);
    }
    // Number 121 is the channel of the second shape on the first face. The first shape has no
    // curve and so no entry.
    EXPECT_EQ(scene.takes.at(0).morphs, (std::map<std::string, std::vector<float>>{{second, {0, 1}}}));
}

// A square of two triangles with all that modelling programs write of a mesh.
static FbxText MakeFlag() {
    FbxText text;
    text.AddObject(1, 0, "flag");
    text.Add("Geometry",
             2,
             "Geometry::",
             "Mesh",
             "Vertices: *12 { a: 0.5,0,0,1,0,0,1,1,0,0,1,0 }\nPolygonVertexIndex: *6 { a: 0,1,-3,0,2,-4 }\n" +
                 FbxText::GetLayers(
                     {{"Normal", "", "Normals: *6 { a: 0,0,1,0,1,0 }\nNormalsIndex: *6 { a: 0,0,1,0,1,1 }\n"},
                      {"Color", "paint", "Colors: *8 { a: 1,0,0,1,0,0,1,1 }\nColorIndex: *6 { a: 0,1,0,1,0,1 }\n"},
                      {"UV", "map1", "UV: *4 { a: 0,0.25,1,1 }\nUVIndex: *6 { a: 0,1,1,0,1,0 }\n"},
                      {"UV", "map2", "UV: *4 { a: 0.5,0,1,0 }\nUVIndex: *6 { a: 1,0,1,0,1,0 }\n"},
                      {"Material", "", "Materials: *2 { a: 0,1 }\n"}}));
    text.Connect(2, 1);
    text.AddShape(3, 2, "wind", "2", "0,0,2");
    for (const int material : {6, 7}) {
        text.Add("Material", material, material == 6 ? "Material::cloth" : "Material::gold", "", "");
        text.Connect(material, 1);
    }
    text.AddTake(10, "blow");
    text.AddCurve(20, 10, 1, "Lcl Translation", "X", {{0, 0}, {4, 2}});
    return text;
}

TEST(Fbx, TextsGiveTheSameSceneAsBinaryFiles) {
    const std::string text = MakeFlag().GetText();
    for (const std::string& bytes : {text, FbxTwin(text).GetBytes()}) {
        SCOPED_TRACE(bytes.substr(0, 20));
        const Scene scene = ReadScene(bytes);
        ASSERT_EQ(scene.meshes.size(), 1);
        const SceneMesh& mesh = scene.meshes[0];
        EXPECT_THAT(mesh.materials, testing::ElementsAre("cloth", "gold"));
        EXPECT_EQ(mesh.texCoordSets, 2);
        ASSERT_EQ(mesh.corners.size(), 6);
        // Corner 2 is the -3 of the index list, so vertex 2. Its normal index 1 gives 0,1,0 and
        // its color index 0 gives red. In map1 its index 1 gives 1,1, and as V is turned around, 1
        // - 1, it reads 1,0. In the same way corner 1 goes from 0.5,0 to 0.5,1 in map2.
        const SceneCorner& corner = mesh.corners[2];
        EXPECT_EQ(mesh.positions[corner.vertex], Vector(1, 1, 0));
        EXPECT_EQ(corner.normal, Vector(0, 1, 0));
        EXPECT_EQ(corner.texCoords[0], Vector2D(1, 0));
        EXPECT_EQ(mesh.corners[1].texCoords[1], Vector2D(0.5f, 1));
        EXPECT_EQ(corner.color, Color(255, 0, 0, 255));
        ASSERT_EQ(mesh.morphs.size(), 1);
        EXPECT_THAT(mesh.morphs[0].moves, testing::ElementsAre(std::pair(corner.vertex, Vector(0, 0, 2))));
        ASSERT_EQ(scene.takes.size(), 1);
        EXPECT_EQ(scene.takes[0].frames.at(2)[0].position, Vector(1, 0, 0));
    }
}

TEST(Fbx, ObjectsThatShareAMeshHaveTheirOwnMaterials) {
    FbxText text;
    text.AddObject(1, 0, "one");
    text.AddObject(2, 0, "two");
    text.AddObject(3, 0, "three");
    text.AddTriangle(4, 1);
    // One geometry below three objects has to become three meshes, as their materials differ. The
    // third object has none and gets the default.
    text.Connect(4, 2);
    text.Connect(4, 3);
    text.Add("Material", 5, "Material::materials/red", "", "");
    text.Add("Material", 6, "Material::blue", "", "");
    text.Connect(5, 1);
    text.Connect(6, 2);
    const Scene scene = ReadScene(text.GetText());
    ASSERT_EQ(scene.meshes.size(), 3);
    const char* const expected[] = {"materials/red", "blue", "DefaultMaterial"};
    for (int i = 0; i < 3; ++i) EXPECT_EQ(scene.meshes[i].materials, std::vector<std::string>{expected[i]});
}

TEST(Fbx, DamagedScenesAreRefusedOrReadInPart) {
    FbxText deep;
    // Each link hangs below the one before. A reader that called itself for every level could run
    // out of stack here, so it has to refuse the scene.
    for (int i = 1; i < 60000; ++i) deep.AddObject(i, i - 1, "link");
    ReadScene(deep.GetText(), "more than a thousand deep");
    FbxText circle;
    circle.AddObject(1, 2, "egg");
    circle.AddObject(2, 1, "hen");
    ReadScene(circle.GetText(), "below themselves");
    const std::string character = MakeCharacter().GetText();
    // Without this section nothing hangs below 0, where the walk through the objects begins.
    ReadScene(ReplaceText(character, "\nConnections: {", "\nC: {"), "it has no objects");
    ReadScene("", "no FBX scene");
    ReadScene(ReplaceText(character, "7400", "6100"), "FBX 2011");

    FbxText picture = MakeCharacter();
    picture.Add("Video", 99, "Video::", "Clip", "Content: , \n\"iVBO}w=K\",\n\"====\"\n");
    // Damage to a picture's data or to a layer's number must not cost any meshes.
    EXPECT_EQ(ReadScene(picture.GetText()).meshes.size(), 2);
    EXPECT_EQ(ReadScene(ReplaceText(character, "Layer: 0", "Layer: ")).meshes.size(), 2);
    // The triangles have 3 vertices, so index 9 leads to none. Both meshes are dropped with a
    // warning each, but the scene is still returned; the hat's warning comes second, as its object
    // does.
    const Scene scene = ReadScene(ReplaceText(character, "0,1,-3", "0,9,-3"));
    EXPECT_TRUE(scene.meshes.empty());
    ASSERT_EQ(scene.warnings.size(), 2);
    EXPECT_THAT(scene.warnings[1], testing::HasSubstr("hat"));
}
