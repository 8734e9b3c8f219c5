/*
 * Writes small text scenes into a test workspace, reads them back with CDmFbxSerializer and checks
 * which material file each one leads to and what was tried in vain before. The cases share one set
 * of material files, so they differ just in the objects and connections of the scene. A second
 * test covers input that gives no scene.
 */
#include "fbxsystem/fbxsystem.h"

#include "standin/testworkspace.h"

#include <gtest/gtest.h>

static constexpr const char* kScene = "content/village/models/box.fbx";

// A text scene with these materials, textures and connections.
static std::string Scene(std::string_view objects, std::string_view connections = "") {
    // The time mode is 11 and not 6, the number reported for a scene without one, so the check
    // below proves that it came from the scene.
    return "; FBX 7.4.0 project file\nFBXHeaderExtension: {\n\tFBXVersion: 7400\n}\nGlobalSettings: {\n"
           "\tProperties70: {\n\t\tP: \"TimeMode\", \"enum\", \"\", \"\",11\n\t}\n}\nObjects: {\n" +
           std::string(objects) + "\n}\nConnections: {\n" + std::string(connections) + "\n}\n";
}

// The id is fixed at 1, which is the parent that the connections name. Textures get their ids from
// the caller because one case needs two of them.
static std::string Material(std::string_view name, std::string_view properties = "") {
    return "\tMaterial: 1, \"Material::" + std::string(name) + "\", \"\" {\n\t\tProperties70: {\n" +
           std::string(properties) + "\n\t\t}\n\t}\n";
}
static std::string Texture(int id, std::string_view file) {
    return "\tTexture: " + std::to_string(id) + ", \"Texture::t\", \"\" {\n\t\tFileName: \"" + std::string(file) +
           "\"\n\t}\n";
}

TEST(FbxSystem, MaterialsAreFoundByPathNameAndTexture) {
    const std::string empty = "P: \"kmatPath\", \"KString\", \"\", \"U\", \"\"\n";
    const std::string number = "P: \"kmatPath\", \"int\", \"\", \"U\",5\n";
    const std::string path = "P: \"FBX_KMATPATH\", \"KString\", \"\", \"U\", \"materials\\any.kmat\"\n";
    // Neither path exists in the workspace, so a match has to come from the part that starts at
    // "materials/". For the first, materials/iron_color.kmat is tried there and in "extra", and
    // then materials/iron.kmat is found.
    const std::string iron = "d:/ann/content/village/materials/iron_color.tga",
                      wood = "d:/ann/game/x/materials/wood.tga";
    const std::string direct = "\tC: \"OP\",2,1, \"DiffuseColor\"\n";
    const struct {
        std::string objects, connections, found, tried;
    } cases[] = {
        {Material("x", path), "", "materials/any.kmat", ""},
        {Material("x", empty + path), "", "materials/any.kmat", "FBXSurfaceMaterial( x ).kmatPath found but empty|"},
        {Material("ann::Materials/Wood", number),
         "",
         "materials/wood.kmat",
         "FBXSurfaceMaterial( ann::Materials/Wood ).kmatPath found but not a string attribute|"},
        {Material("grey"), "", "", "grey.kmat|extra/grey.kmat|"},
        {Material("old"), "", "extra/old.kmat", "old.kmat|"},
        {Material("") + Texture(2, iron),
         direct,
         "materials/iron.kmat",
         "materials/iron_color.kmat|extra/materials/iron_color.kmat|"},
        {Material("") + Texture(2, iron), "\tC: \"OP\",2,1, \"NormalMap\"\n", "", ""},
        // Layers count instead of textures that are connected directly.
        {Material("") + Texture(2, iron) + Texture(3, wood) +
             "\tLayeredTexture: 4, \"LayeredTexture::l\", \"\" {\n\t}\n",
         direct + "\tC: \"OP\",4,1, \"DiffuseColor\"\n\tC: \"OO\",3,4\n",
         "materials/wood.kmat",
         ""},
    };
    for (const auto& [objects, connections, found, expectedTries] : cases) {
        SCOPED_TRACE(objects + connections);
        // The material "old" exists just as a compiled file in the extra folder, yet the expected
        // path ends in .kmat and not in .kmat_c.
        const TestWorkspace workspace{{kScene, Scene(objects, connections)},
                                      {"content/village/materials/wood.kmat", ""},
                                      {"content/village/materials/iron.kmat", ""},
                                      {"game/village/extra/old.kmat_c", ""}};
        workspace.Host().FillGlobals();
        CDmFbxSerializer fbx;
        fbx.m_MaterialFolders = {"extra"};
        int timeMode = 0;
        const auto scene = fbx.ReadFbx("c:/" + std::string(kScene), &timeMode);
        ASSERT_TRUE(scene);
        EXPECT_EQ(timeMode, 11);
        ASSERT_EQ(scene->objects.materials.size(), 1u);
        CUtlString path;
        CUtlVector<CUtlString> tries;
        // An empty `found` stands for failure. The next check then also requires that the path was
        // left empty.
        EXPECT_EQ(fbx.GetMaterialPath(&path, *scene, scene->objects.materials[0], &tries), !found.empty());
        EXPECT_EQ(path, found);
        // Each attempt ends in a bar, so the comparison covers the order and the number of
        // attempts as well as their texts.
        std::string tried;
        for (const CUtlString& text : tries) tried += text + "|";
        EXPECT_EQ(tried, expectedTries);
        // This has to follow the comparison above, because it adds its own message to the same
        // list.
        EXPECT_FALSE(fbx.GetMaterialPath(&path, *scene, nullptr, &tries));
        EXPECT_EQ(tries.back(), "null FbxMaterial");
    }
}

// The first file exists but holds no FBX text, the second doesn't exist. Both must give null.
TEST(FbxSystem, OtherFilesAreNoScenes) {
    const TestWorkspace workspace{{kScene, "solid cube"}};
    workspace.Host().FillGlobals();
    EXPECT_FALSE(CDmFbxSerializer().ReadFbx("c:/" + std::string(kScene)));
    EXPECT_FALSE(CDmFbxSerializer().ReadFbx("c:/none.fbx"));
}
