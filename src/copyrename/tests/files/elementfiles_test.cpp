/*
 * Checks how names of files are found and rewritten in textures, scenes and maps stored as DMX
 * elements. Most tests put one of the sample texts in a workspace and let MoveFiles load it, apply
 * the moves and return references, content and report. Others load a scene through a context to
 * reach its materials, or open and save files through g_pDataModel, which needs InitDataModelTier
 * first and must have its documents removed again.
 */
#include "copyrename/loadcontext.h"
#include "datamodel/element.h"
#include "formatupdaters/datamodeltier.h"
#include "morv0/text.h"
#include "moving.h"

#include <gtest/gtest.h>

namespace {

// Only the first m_fileName is a reference: the second is empty, and the last stands in an element
// that isn't an input texture.
constexpr char kTexture[] = R"(<!-- dmx encoding keyvalues2_noids 4 format ktex 1 -->
"CDmeKtex"
{
	"m_inputTextureArray" "element_array"
	[
		"CDmeInputTexture" { "m_name" "string" "in" "m_fileName" "string" "art/old.tga" },
		"CDmeInputTexture" { "m_fileName" "string" "" }
	]
	"m_other" "CDmeOther" { "m_fileName" "string" "art/other.tga" }
}
)";

// Materials a and b name the same file, once with a backslash, capitals and no extension. The
// element "self" points back to its own model, so a walk through the elements must not run in
// circles. The material "unused" lies outside the skeleton and doesn't count as one of the
// scene's.
constexpr char kScene[] = R"(<!-- dmx encoding keyvalues2_noids 4 format model 22 -->
"DmElement"
{
	"makefile" "DmeMakefile" { "name" "string" "x" "sources" "element_array" [ "DmeSource" { "name" "string" "crate.ma" } ] }
	"skeleton" "DmeModel"
	{
		"id" "elementid" "00000000-0000-0000-0000-000000000001"
		"self" "element" "00000000-0000-0000-0000-000000000001"
		"a" "DmeMaterial" { "mtlName" "string" "Materials\\Wood" }
		"b" "DmeMaterial" { "mtlName" "string" "materials/wood.kmat" }
		"c" "DmeMaterial" { "mtlName" "string" "c:/content/village/materials/iron.kmat" }
		"d" "DmeMaterial" { "mtlName" "string" "c:/art/wood.bmp" }
	}
	"unused" "DmeMaterial" { "mtlName" "string" "materials/unused.kmat" }
}
)";

constexpr char kMap[] = R"(<!-- dmx encoding keyvalues2 4 format kmap 35 -->
"$prefix_element$" { "map_asset_references" "string_array" [ "props/old.kmdl", "props/below.kmdl" ] }
"CMapRootElement"
{
	"a_model" "string" "props/unseen.kmdl"
	"skyname" "string" "sky/day.anything"
	"world" "CMapWorld"
	{
		"children" "element_array"
		[
			"CMapEntity" { "model" "string" "props/old.kmdl" "note" "string" "a.b" "below" "Other" { "x" "string" "props/below.kmdl" } },
			"CMapProxyInstance" { "materials" "string" "props/proxy.kmat" "model" "string" "props/old.kmdl" },
			"CDmeNodeInstanceData" { "materials" "string" "props/instance.kmat" },
			"Other" { "aaa" "string" "props/before.kmat" "m_materials" "string_array" [ "props/after.kmat" ] "z" "string" "props/z.kmat" },
			"CMapVariableSet" { "variableValues" "string_array" [ "ref://props/old.kmdl", "1.5" ] }
		]
	}
}
)";

constexpr char kMapReferences[] = "props/unseen.kmdl sky/day.anything props/old.kmdl props/below.kmdl props/proxy.kmat "
                                  "props/instance.kmat props/before.kmat props/after.kmat props/z.kmat ";

TEST(ElementFiles, OnlyMovedNamesChange) {
    // A scene lists only its source, marked with a plus. Its materials are missing here because no
    // model has listed them.
    const struct {
        const char *name, *content, *references, *from, *to;
    } cases[] = {
        {"a.ktex", kTexture, "art/old.tga ", "art/old.tga", "art/new.tga"},
        {"a.dmx", kScene, "+crate.ma ", "crate.ma", "sources/box.ma"},
        {"a.kmap", kMap, kMapReferences, "props/old.kmdl", "props/new.kmdl"},
        {"a.kmap", kMap, kMapReferences, "sky/day.anything", "sky/night.anything"},
    };
    for (const auto& c : cases) {
        const TestWorkspace workspace{{std::string("content/village/") + c.name, c.content}};
        // Moving nothing still writes the file anew, which settles spaces and line breaks. Later
        // results can then be compared with this text as a whole, so that a change anywhere but in
        // the moved name is noticed.
        const std::string before = MoveFiles(workspace, c.name, {}).content; // in the layout of its encoding
        const MoveResult preview = MoveFiles(workspace, c.name, {{c.from, c.to}}, true);
        EXPECT_EQ(preview.references, c.references) << c.name;
        EXPECT_EQ(preview.content, before);
        EXPECT_NE(preview.report.find("PREVIEW: "), std::string::npos) << preview.report;
        const MoveResult result = MoveFiles(workspace, c.name, {{c.from, c.to}});
        EXPECT_EQ(result.content, ReplaceText(before, c.from, c.to)) << result.report;
    }
}

// Whatever element it stands in, and whatever stands around it.
TEST(ElementFiles, MapsNameFilesInManyForms) {
    static constexpr struct {
        const char *attribute, *text, *from, *to, *result;
    } kCases[] = {
        {"x", "Props\\\\Old.kmdl", "props/old.kmdl", "props/new.kmdl", "props/new.kmdl"},
        {"x", "ref://props/old.kmdl", "props/old.kmdl", "props/new.kmdl", "ref://props/new.kmdl"},
        {"model", "props/old.kmdl_c", "props/old.kmdl", "props/new.kmdl", "props/new.kmdl_c"},
        {"m_MeshResourceName",
         "props/old.kmdl:old_body.kmesh",
         "props/old.kmdl",
         "props/new.kmdl",
         "props/new.kmdl:old_body.kmesh"},
        {"x", "c:/content/village/props/old.kmdl", "props/old.kmdl", "props/new.kmdl", "props/new.kmdl"},
        {"pulse", "graphs/door.kpulse", "graphs/door.kpulse", "graphs/gate.kpulse", "graphs/gate.kpulse"},
        {"skyname", "sky/day.anything", "sky/day.anything", "sky/night.anything", "sky/night.anything"},
        {"x", "sky/day.anything", "sky/day.anything", "sky/night.anything", "sky/day.anything"}, // no such file
        {"x", "1.5", "1.5", "2.5", "1.5"},
    };
    for (const auto& c : kCases)
        for (const char* element : {"EditGameClassProps", "CMapGroupProxy", "CMapSomethingNew"}) {
            // Builds the same small map around any text, so that the input and the expected map
            // differ in nothing else.
            const auto map = [&](const char* text) {
                return std::string("<!-- dmx encoding keyvalues2_noids 4 format kmap 35 -->\n\"CMapRootElement\"\n{\n"
                                   "\t\"world\" \"") +
                       element + "\"\n\t{\n\t\t\"" + c.attribute + "\" \"string\" \"" + text + "\"\n\t}\n}\n";
            };
            const TestWorkspace workspace{{"content/village/a.kmap", map(c.text)},
                                          {"content/village/b.kmap", map(c.result)},
                                          {"content/village/graphs/door.kpulse", ""}};
            const MoveResult moved = MoveFiles(workspace, "a.kmap", {{c.from, c.to}});
            // The expected map also goes through MoveFiles, with no moves, to get the same layout
            // as the moved one.
            EXPECT_EQ(moved.content, MoveFiles(workspace, "b.kmap", {}).content) << moved.report;
        }
}

// The light reader refuses some files that the data model can read.
TEST(ElementFiles, FollowInEveryEncoding) {
    const struct {
        const char *name, *content, *reference;
    } cases[] = {
        {"a.ktex", kTexture, "art/old.tga"}, {"a.dmx", kScene, "crate.ma"}, {"a.kmap", kMap, "props/old.kmdl"}};
    InitDataModelTier();
    for (const auto& c : cases)
        for (const char* encoding : {"keyvalues2", "keyvalues2_flat", "keyvalues2_noids", "binary", "binary_seqids"}) {
            // The data model is given the full path, while MoveFiles takes the name relative to
            // the content folder.
            const std::string path = std::string("c:/content/village/") + c.name;
            const TestWorkspace workspace{{std::string("content/village/") + c.name, c.content}};
            CDmElement* root = nullptr;
            const DmFileId_t file =
                g_pDataModel->RestoreFromFile(path.c_str(), nullptr, "", &root, DmIdConflictPolicy_t::NewId);
            // Writes the document over its own text in the encoding under test and keeps its
            // format. The check of root comes first, so nothing is saved if reading failed.
            ASSERT_TRUE(root && g_pDataModel->SaveToFile(
                                    path.c_str(), nullptr, encoding, g_pDataModel->GetFileFormat(file), root));
            // The document must be closed before the move, because a file that is still open is
            // refused.
            g_pDataModel->RemoveFileId(file);
            const MoveResult result = MoveFiles(workspace, c.name, {{c.reference, "moved.file"}});
            // Some of these encodings are binary, so the test looks for the names instead of
            // comparing whole texts.
            EXPECT_NE(result.content.find("moved.file"), std::string::npos) << encoding << result.report;
            EXPECT_EQ(result.content.find(c.reference), std::string::npos) << encoding << result.report;
        }
    // Renaming m_name gives the first input texture two m_fileName attributes, "in" and then
    // "art/old.tga". Only the later one is expected as a reference.
    const TestWorkspace workspace{{"content/village/a.ktex", ReplaceText(kTexture, "\"m_name\"", "\"m_fileName\"")}};
    EXPECT_EQ(MoveFiles(workspace, "a.ktex", {}).references, "art/old.tga ") << "an attribute twice";
}

TEST(ElementFiles, SourcesMayLieBesideTheirScene) {
    const TestWorkspace workspace{{"content/village/art/a.dmx", kScene}, {"content/village/art/crate.ma", ""}};
    // The scene says just "crate.ma", which is found in its own folder as art/crate.ma. After the
    // move the name is written relative to the content folder, not to the scene.
    const MoveResult result = MoveFiles(workspace, "art/a.dmx", {{"art/crate.ma", "sources/box.ma"}});
    EXPECT_EQ(result.references, "+art/crate.ma ");
    EXPECT_NE(result.content.find("\"sources/box.ma\""), std::string::npos) << result.content;
}

TEST(ElementFiles, ScenesLeadToMovedMaterialsOnceAModelHasListedThem) {
    const TestWorkspace workspace{{"content/village/a.dmx", kScene}};
    CCopyRename_LoadContext context("a.dmx");
    while (!context.IsLoadingDone()) context.ProcessLoadingMainThread();
    CCopyRename_Base& scene = *context.GetRootHandler();
    // Stands in for a model that has listed this material: the reference is added before loading
    // finishes and the flag is set after it.
    scene.AddChildReference("materials/wood.kmat");
    context.FinishLoading();
    scene.m_bMaterialsListed = true;

    // As for a scene that isn't part of the operation itself.
    CCopyRename_LoadContext copies("");
    // The rewriting sees only the clone, so this also shows that the flag and the added reference
    // are carried over.
    copies.CloneHandler(scene);
    const RewriteResult result =
        RewriteReferences(copies, "a.dmx", MoveFiles(copies, {{"materials/wood.kmat", "materials/oak.kmat"}}));
    ASSERT_TRUE(result.success) << result.report;
    const std::string content = workspace.Read("content/village/a.dmx");
    EXPECT_EQ(K_stristr_fast(content, "wood.kmat"), std::string::npos) << content;
    EXPECT_NE(content.find("iron.kmat"), std::string::npos);
    // The search above can't notice material a, whose name had no extension. The count does: a and
    // b are the two instances, while iron.kmat has to stay.
    EXPECT_NE(result.report.find("2 Instances:"), std::string::npos) << result.report;
}

TEST(ElementFiles, ScenesNameTheirMaterialsOnce) {
    const TestWorkspace workspace{{"content/village/a.dmx", kScene}};
    CCopyRename_LoadContext context("a.dmx");
    while (!context.IsLoadingDone()) context.ProcessLoadingMainThread();
    std::string names;
    for (const SceneMaterial_t& material : *context.GetRootHandler()->GetMaterialList()) names += material.name + ' ';
    // Materials a and b fall together as materials/wood.kmat, the full path of c is cut down to
    // the content folder, and the bitmap of d gives materials/error.kmat.
    EXPECT_EQ(names, "materials/wood.kmat materials/iron.kmat materials/error.kmat ");
}

TEST(ElementFiles, WhatCantBeReadStaysAsItIs) {
    for (const char* name : {"a.ktex", "a.dmx"}) {
        const TestWorkspace workspace{{std::string("content/village/") + name, "no elements"}};
        // Even without any moves, a file that can't be read counts as a failure, and its content
        // must not be replaced.
        const MoveResult result = MoveFiles(workspace, name, {});
        EXPECT_FALSE(result.success) << name;
        EXPECT_NE(result.report.find("Unable to determine DMX encoding"), std::string::npos) << result.report;
        EXPECT_EQ(result.content, "no elements");
    }
}

TEST(ElementFiles, DocumentsThatAreOpenStayOpenAndUnchanged) {
    const TestWorkspace workspace{{"content/village/a.ktex", kTexture}};
    InitDataModelTier();
    CDmElement* root = nullptr;
    // The path is spelled with capitals, so the open document is recognised only if case is
    // ignored when it is compared with a.ktex.
    const DmFileId_t file =
        g_pDataModel->RestoreFromFile("C:/Content/Village/A.ktex", nullptr, "", &root, DmIdConflictPolicy_t::NewId);
    ASSERT_TRUE(root);
    const MoveResult result = MoveFiles(workspace, "a.ktex", {{"art/old.tga", "art/new.tga"}});
    EXPECT_FALSE(result.success);
    EXPECT_NE(result.report.find("The file is open in an editor."), std::string::npos) << result.report;
    EXPECT_EQ(result.content, kTexture);
    // The refused move must not close the document or give it another root, since whoever has it
    // open still holds its elements.
    EXPECT_EQ(g_pDataModel->GetFileRoot(file), root->GetHandle());
    // The data model is shared by the whole program, and a document left open here would make
    // later tests that move a.ktex fail.
    g_pDataModel->RemoveFileId(file);
}

} // namespace
