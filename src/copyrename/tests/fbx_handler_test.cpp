/*
 * Loads FBX scenes from a temporary workspace and checks which materials and source files they are
 * found to name, then what their text looks like after files have moved. A test writes the scene,
 * runs FinishLoading on its context before it asks the root handler for anything, makes a request
 * with MoveFiles and passes that to RewriteReferences, which changes the scene in the workspace.
 * Names are relative to content/village, which the scenes themselves see as c:/content/village.
 */
#include "formats/fbx.h"
#include "list_handler.h"
#include "morv0/files.h"
#include "moves.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// A scene with one mesh, 11, and what a test adds to it.
std::string Scene(std::string_view objects, std::string_view connections, std::string_view original = "") {
    // Geometry 10 is connected to model 11, so that is the mesh with faces. Model 12 is a Null and
    // 13 a mesh without geometry, for materials that hang on something that shows no faces. The
    // text in objects lands inside the Objects list and must close its own braces.
    return R"(; FBX 7.4.0 project file
FBXHeaderExtension:  {
	FBXVersion: 7400
	SceneInfo: "SceneInfo::GlobalInfo", "UserData" {
		Properties70:  {
			P: "DocumentUrl", "KString", "Url", "", "d:/ann/last.fbx"
			P: "Original|FileName", "KString", "", "", ")" +
           std::string(original) + R"("
			P: "Original|ApplicationNativeFile", "KString", "", "", "d:/ann/content/village/art/box.ma"
		}
	}
}
Objects:  {
	Geometry: 10, "Geometry::", "Mesh" {
	}
	Model: 11, "Model::box", "Mesh" {
	}
	Model: 12, "Model::helper", "Null" {
	}
	Model: 13, "Model::empty", "Mesh" {
	}
)" + std::string(objects) +
           "}\nConnections:  {\n\tC: \"OO\",10,11\n" + std::string(connections) + "}\n";
}

// Gives one line per material in the order of the list, with the second guess after " or " where
// there is one. The handler must have a material list, as the pointer isn't checked.
std::string DescribeMaterials(const CCopyRename_Base& handler) {
    std::string text;
    for (const SceneMaterial_t& material : *handler.GetMaterialList())
        text += material.name + (material.alternateName.empty() ? "" : " or " + material.alternateName) + '\n';
    return text;
}

TEST(FbxHandler, FindsTheFilesOfMaterials) {
    // Each objects text leaves its last object open, and the loop below adds the closing brace.
    // The texture cases show the order of the guesses: iron_color.tga loses "_color" and becomes
    // materials/iron.kmat, while the material's own name, grey.kmat, stays as the alternative.
    static constexpr struct {
        const char *objects, *connections, *materials;
    } kCases[] = {
        // By its name, whether there is such a file or not.
        {R"(Material: 1, "Material::Materials\Wood", "" {)", R"(C: "OO",1,11)", "materials/wood.kmat\n"},
        {R"(Material: 1, "Material::paint", "" {)", R"(C: "OO",1,11)", "paint.kmat\n"},
        // By the path that it holds.
        {R"(Material: 1, "Material::x", "" {
			Properties70: {
				P: "FBX_kmatPath", "KString", "", "U"
				P: "kmatPath", "KString", "", "U", "materials\any.kmat"
			})",
         R"(C: "OO",1,11)",
         "materials/any.kmat\n"},
        // By its texture, also one on another machine.
        {R"(Texture: 2, "Texture::t", "" {
			FileName: "d:/ann/content/village/materials/iron_color.tga"
		}
		Material: 1, "Material::grey", "" {)",
         "C: \"OO\",1,11\nC: \"OP\",2,1, \"DiffuseColor\"",
         "materials/iron.kmat or grey.kmat\n"},
        {R"(Texture: 2, "Texture::t", "" {
			FileName: "/home/ann/content/village/materials/iron_color.tga"
		}
		Material: 1, "Material::grey", "" {)",
         "C: \"OO\",1,11\nC: \"OP\",2,1, \"DiffuseColor\"",
         "materials/iron.kmat or grey.kmat\n"},
        {R"(Texture: 2, "Texture::t", "" {
			FileName: "d:/ann/wood.tga"
			RelativeFilename: "..\materials\wood.tga"
		}
		Material: 1, "Material::grey", "" {)",
         "C: \"OO\",1,11\nC: \"OP\",2,1, \"DiffuseColor\"",
         "materials/wood.kmat or grey.kmat\n"},
        {R"(Texture: 2, "Texture::t", "" {
			FileName: "materials/wood.tga"
		}
		Material: 1, "Material::grey", "" {)",
         "C: \"OO\",1,11\nC: \"OP\",2,1, \"NormalMap\"",
         "grey.kmat\n"},
        // Also when only the second of its objects has faces, or when that has little more than its place.
        {R"(Material: 1, "Material::paint", "" {)", "C: \"OO\",1,13\nC: \"OO\",1,11", "paint.kmat\n"},
        {R"(Model: 14, "Model::lid", "Mesh" {
			Properties70: {
				P: "Lcl Translation", "Lcl Translation", "", "A",0,0,5
			}
		}
		Material: 1, "Material::paint", "" {)",
         "C: \"OO\",10,14\nC: \"OO\",1,14",
         "paint.kmat\n"},
        // Not used by a mesh.
        {R"(Material: 1, "Material::x", "" {)", "", ""},
        {R"(Material: 1, "Material::x", "" {)", R"(C: "OO",1,12)", ""},
        {R"(Material: 1, "Material::x", "" {)", R"(C: "OO",1,13)", ""},
        {R"(Material: "Material::x", "" {)", R"(C: "OO","Material::x",11)", ""},
    };
    for (const auto& [objects, connections, materials] : kCases) {
        // Only wood.kmat and iron.kmat exist here. The cases that expect paint.kmat, grey.kmat or
        // materials/any.kmat therefore show that a name is listed without a file behind it.
        const TestWorkspace workspace{
            {"content/village/models/box.fbx", Scene(std::string(objects) + "\n}\n", std::string(connections) + '\n')},
            {"content/village/materials/wood.kmat", ""},
            {"content/village/materials/iron.kmat", ""}};
        CCopyRename_LoadContext context("models/box.fbx");
        FinishLoading(context);
        EXPECT_EQ(DescribeMaterials(*context.GetRootHandler()), materials) << objects;
    }
}

TEST(FbxHandler, FollowsItsSourceFiles) {
    // As Windows and Linux name them.
    for (const char* folder : {"d:/ann", "/home/ann"}) {
        // ReplaceText turns the folder of the paths in the scene into the one under test, so the
        // Linux round has no drive letter left to go by. What follows "content/village/" is the
        // same in both rounds.
        const std::string scene = Scene("", "", "d:/ann/content/village/art/high.fbx");
        const TestWorkspace workspace{{"content/village/models/box.fbx", ReplaceText(scene, "d:/ann", folder)},
                                      {"content/village/art/high.fbx", ""},
                                      {"content/village/art/box.ma", ""}};
        CCopyRename_LoadContext context("models/box.fbx");
        FinishLoading(context);
        // Original|FileName comes before the native file, as in the scene. The DocumentUrl,
        // d:/ann/last.fbx, isn't a source and must not turn up here.
        EXPECT_EQ(Names(context.GetRootHandler()->GetDirectAdditionalFiles()), "art/high.fbx art/box.ma ");

        const CopyRenameRequest_t request =
            MoveFiles(context, {{"art/high.fbx", "art/b/high.fbx"}, {"art/box.ma", "art/b/box.ma"}});
        EXPECT_TRUE(RewriteReferences(context, "models/box.fbx", request).success);
        const std::string text = workspace.Read("content/village/models/box.fbx");
        // Whichever folder the scene came with, a followed path is written back as a full path in
        // this workspace, so neither d:/ann nor /home/ann may remain in front of it.
        EXPECT_NE(text.find(R"("Original|FileName", "KString", "", "", "c:/content/village/art/b/high.fbx")"),
                  text.npos);
        EXPECT_NE(text.find(R"(NativeFile", "KString", "", "", "c:/content/village/art/b/box.ma")"), text.npos) << text;
    }
}

TEST(FbxHandler, KnowsItsOwnPathAgain) {
    // The original name differs from models/box.fbx in folder and case, but its file name is the
    // same. That is enough for it to count as the scene itself and not as a source.
    const TestWorkspace workspace{{"content/village/models/box.fbx", Scene("", "", "d:/ann/BOX.fbx")}};
    CCopyRename_LoadContext context("models/box.fbx");
    FinishLoading(context);
    // The request moves nothing, so any change comes from the scene's own path being brought up to
    // date.
    const std::string report = RewriteReferences(context, "models/box.fbx", MoveFiles(context, {})).report;
    EXPECT_NE(report.find("Fixing Original_Filename: d:/ann/BOX.fbx<br>"), report.npos) << report;
    // Both the original name and the DocumentUrl become the scene's present path. The native file,
    // art/box.ma, isn't in this workspace, and its old path has to stay as it was.
    EXPECT_EQ(
        workspace.Read("content/village/models/box.fbx"),
        ReplaceText(ReplaceText(Scene("", "", "d:/ann/BOX.fbx"), "d:/ann/BOX.fbx", "c:/content/village/models/box.fbx"),
                    "d:/ann/last.fbx",
                    "c:/content/village/models/box.fbx"));
    // A second run over the corrected scene must find nothing to do, or each operation would write
    // the file again.
    const std::string again = RewriteReferences(context, "models/box.fbx", MoveFiles(context, {})).report;
    EXPECT_NE(again.find("Info - no fixup changes, file unmodified"), again.npos) << again;
}

TEST(FbxHandler, RenamesAMaterialAndNothingElse) {
    const std::string crate = ReadWholeFile(FromNativePath("../../../platform/formats/tests/crate.fbx")).value_or("");
    const TestWorkspace workspace{{"content/village/models/box.fbx", crate},
                                  {"content/village/materials/crate/iron.kmat", ""},
                                  {"content/village/materials/crate/wood.kmat", ""}};
    CCopyRename_LoadContext context("models/box.fbx");
    FinishLoading(context);
    CCopyRename_Base* scene = context.GetRootHandler();
    EXPECT_EQ(DescribeMaterials(*scene), "materials/crate/wood.kmat\nmaterials/crate/iron.kmat\n");

    // Only a model that took over the materials has them follow.
    const CopyRenameRequest_t request = MoveFiles(context, {{"materials/crate/wood.kmat", "materials/oak.kmat"}});
    // Without m_bMaterialsListed the request leaves the scene alone, byte for byte, although it
    // moves a material that the scene uses.
    RewriteReferences(context, "models/box.fbx", request);
    EXPECT_EQ(workspace.Read("content/village/models/box.fbx"), crate);

    // Does by hand what a model does when it takes over the materials: it sets the flag and adds
    // each name as a child reference. The same request then has an effect.
    scene->m_bMaterialsListed = true;
    for (const SceneMaterial_t& material : *scene->GetMaterialList()) scene->AddChildReference(material.name);
    RewriteReferences(context, "models/box.fbx", request);
    const std::string result = workspace.Read("content/village/models/box.fbx");
    // Guards the comparison below, which would also hold if neither the rewriting nor the loop
    // found a material to change.
    EXPECT_NE(result, crate);

    // The expected file is made from the original by changing two values in its parsed tree and
    // writing it again. Any other difference in the result, such as a changed iron material, fails
    // the test.
    std::optional<FbxFile> expected = ReadFbxFile(crate);
    for (CFbxParseNode& list : expected->root.children)
        for (CFbxParseNode& object : list.children) {
            // The name is checked first because other objects may have fewer than two values. The
            // material's name is written without its extension, as "materials/oak", while
            // kmatPath, whose path is the fifth value, keeps ".kmat".
            if (object.name != "Material" || object.values[1].text != "wood") continue;
            object.values[1].text = "materials/oak";
            for (CFbxParseNode& properties : object.children)
                for (CFbxParseNode& property : properties.children)
                    if (!property.values.empty() && property.values[0].text == "kmatPath")
                        property.values[4].text = "materials/oak.kmat";
        }
    EXPECT_TRUE(WriteFbxFile(*expected) == result);
}

TEST(FbxHandler, RenamesMaterialsWhereverOldFilesNameThem) {
    // Objects have no numbers in this version, so connections refer to them by name. A renamed
    // material must change in its own record and in the connection alike, or the two come apart.
    // The mesh is also called wood, to show that "Model::wood" is left alone.
    const std::string scene = R"(; FBX 6.1.0 project file
FBXHeaderExtension:  {
	FBXVersion: 6100
}
Objects:  {
	Model: "Model::wood", "Mesh" {
	}
	Material: "Material::wood", "" {
	}
	Material: "Material::unused", "" {
	}
}
Connections:  {
	Connect: "OO", "Model::wood", "Model::Scene"
	Connect: "OO", "Material::wood", "Model::wood"
}
)";
    const TestWorkspace workspace{{"content/village/old.fbx", scene}, {"content/village/wood.kmat", ""}};
    CCopyRename_LoadContext context("old.fbx");
    FinishLoading(context);
    CCopyRename_Base* handler = context.GetRootHandler();
    // Material::unused has no connection and isn't listed.
    EXPECT_EQ(DescribeMaterials(*handler), "wood.kmat\n");
    handler->m_bMaterialsListed = true;
    handler->AddChildReference("wood.kmat");
    EXPECT_TRUE(RewriteReferences(context, "old.fbx", MoveFiles(context, {{"wood.kmat", "oak.kmat"}})).success);
    EXPECT_EQ(workspace.Read("content/village/old.fbx"), ReplaceText(scene, "Material::wood", "Material::oak"));
}

// Textures are those of the model there, and paths stand one place earlier.
TEST(FbxHandler, FindsTheFilesOfMaterialsInOldFiles) {
    // The texture is connected to Model::gate and not to Material::grey, yet grey gets
    // materials/iron.kmat from it, by way of the model they share. Material::x is connected to
    // Model::Scene only and is listed by the path in its fourth value.
    const std::string scene = R"(; FBX 6.1.0 project file
FBXHeaderExtension:  {
	FBXVersion: 6100
}
Objects:  {
	Model: "Model::gate", "Mesh" {
	}
	Material: "Material::grey", "" {
	}
	Material: "Material::x", "" {
		Properties60:  {
			Property: "kmatPath", "KString", "", "materials\any.kmat"
		}
	}
	Texture: "Texture::t", "TextureVideoClip" {
		FileName: "d:/ann/content/village/materials/iron_color.tga"
	}
}
Connections:  {
	Connect: "OO", "Model::gate", "Model::Scene"
	Connect: "OO", "Material::grey", "Model::gate"
	Connect: "OO", "Material::x", "Model::Scene"
	Connect: "OO", "Texture::t", "Model::gate"
}
)";
    const TestWorkspace workspace{{"content/village/old.fbx", scene}, {"content/village/materials/iron.kmat", ""}};
    CCopyRename_LoadContext context("old.fbx");
    FinishLoading(context);
    EXPECT_EQ(DescribeMaterials(*context.GetRootHandler()), "materials/iron.kmat or grey.kmat\nmaterials/any.kmat\n");
}

} // namespace
