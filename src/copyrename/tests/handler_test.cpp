/*
 * Tests what a single handler knows about its file once a context has loaded it. That covers the
 * files linked to an image and their new names, the additional source files with their paths on
 * disk, the materials of a text scene and the references that can't be found. Each test fills a
 * workspace, loads one or more contexts to the end and then asks the root handler or one found by
 * name. The .kdata files are the lists of list_handler.
 */
#include "copyrename/handler.h"

#include "iface/globals.h"
#include "list_handler.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

TEST(Handler, LinksTheFilesThatBelongToAnImage) {
    // Mips may have gaps, so a_mip3.tga belongs to a.tga without the two before it. Slices have to
    // follow one another: v_z003.tga is missing, so v_z004.tga is no longer part of the volume.
    const TestWorkspace workspace{{"content/village/tex/a.tga", ""},
                                  {"content/village/tex/a.txt", ""},
                                  {"content/village/tex/a_mip0.tga", ""},
                                  {"content/village/tex/a_mip3.tga", ""},
                                  {"content/village/v_z000.tga", ""},
                                  {"content/village/v_z001.tga", ""},
                                  {"content/village/v_z002.tga", ""},
                                  {"content/village/v_z004.tga", ""}};
    CCopyRename_LoadContext image("tex/a.tga"), volume("v_z000.tga");
    FinishLoading(image);
    FinishLoading(volume);
    EXPECT_EQ(Names(image.GetRootHandler()->GetDirectChildren()), "tex/a.txt tex/a_mip0.tga tex/a_mip3.tga ");
    EXPECT_EQ(Names(volume.GetRootHandler()->GetDirectChildren()), "v_z001.tga v_z002.tga ");

    // Asks a linked file for the name that it gets when its owner is renamed to the given one.
    const auto newName = [](const CCopyRename_LoadContext& context, const char* file, const char* owner) {
        return context.FindHandler(file)->GetLinkedFileName(owner);
    };
    // Only the last extension is exchanged, so the dot inside b.2 survives.
    EXPECT_EQ(newName(image, "tex/a.txt", "b.2.tga"), "b.2.txt");
    EXPECT_EQ(newName(image, "tex/a_mip3.tga", "b.tga"), "b_mip3.tga");
    // The linked file takes the folder and stem of the new owner but keeps its own number.
    EXPECT_EQ(newName(volume, "v_z002.tga", "tex/w_z000.tga"), "tex/w_z002.tga");
    // The new name has no slice number. Without the added _z002 each slice would get the name
    // smoke.tga.
    EXPECT_EQ(newName(volume, "v_z002.tga", "smoke.tga"), "smoke_z002.tga") << "the slices must not become one file";
}

TEST(Handler, IsTheSameForAMipImageAndWhoNamesIt) {
    const TestWorkspace workspace{{"content/village/wall.kdata", "a_mip0.tga\na.tga\n"},
                                  {"content/village/a.tga", ""},
                                  {"content/village/a_mip0.tga", ""}};
    CCopyRename_LoadContext context("wall.kdata");
    FinishLoading(context);
    const CCopyRename_Base &wall = *context.GetRootHandler(), &image = *context.FindHandler("a.tga");
    CCopyRename_Base* mip = context.FindHandler("a_mip0.tga");
    // Both the list that names the mip and the image that it is linked to have the same handler as
    // a child. Being a child is therefore not enough to belong to a file: BelongsTo is true only
    // for the image.
    EXPECT_TRUE(wall.GetDirectChildren().HasElement(mip) && image.GetDirectChildren().HasElement(mip));
    EXPECT_TRUE(mip->BelongsTo(image));
    EXPECT_FALSE(mip->BelongsTo(wall));
}

TEST(Handler, CopiesOnlySourceFilesOfTheWorkspace) {
    // The lines cover an absolute path inside the workspace, a name beside the list, a path
    // outside, a file that doesn't exist and an asset.
    const TestWorkspace workspace{{"content/village/scenes/a.kdata",
                                   "+c:/content/village/scenes/house.ma\n+beside.lua\n+z:/etc/passwd\n+x/a.kdata\n"
                                   "+gone.ma\n+wall.kmat\n"},
                                  {"content/village/scenes/house.ma", ""},
                                  {"content/village/scenes/beside.lua", ""},
                                  {"content/village/wall.kmat", ""}};
    CCopyRename_LoadContext context("scenes/a.kdata");
    FinishLoading(context);
    std::string files;
    for (const CCopyRename_Base* file : context.GetRootHandler()->GetDirectAdditionalFiles())
        files += file->m_sFileName + " = " + file->m_sContentPath +
                 (file->GetFileAction() == FileOp::Keep ? " keep\n" : "\n");
    // The absolute path is shortened to the name within the mod, and beside.lua is found in the
    // folder of the list. What is outside or missing stays listed but has an empty path. The
    // material is found yet marked Keep, and x/a.kdata isn't listed at all.
    EXPECT_EQ(files,
              "scenes/house.ma = c:/content/village/scenes/house.ma\n"
              "scenes/beside.lua = c:/content/village/scenes/beside.lua\n"
              "z:/etc/passwd = \n"
              "gone.ma = \n"
              "wall.kmat = c:/content/village/wall.kmat keep\n");
}

TEST(Handler, FindsTheSourceFileOfASceneInItsOwnMod) {
    const TestWorkspace workspace{
        {"content/village/a.kdata", ""}, {"content/village/art/house.ma", ""}, {"content/town/art/inn.ma", ""}};
    CCopyRename_LoadContext context("a.kdata");
    FinishLoading(context);
    CopyRenameRequest_t request;
    // No file of this name is in the workspace. It stands for a source file that the same request
    // moves, and the last case finds it through this entry alone.
    request.entries.emplace_back().sourcePath = "c:/content/village/art/moved.ma";
    // The first path lies in the mod and is only shortened, whether the file exists or not. The
    // others come from another drive and are matched by their end: town has no house.ma, so the
    // one in village is taken, while inn.ma is found in town itself.
    static constexpr struct {
        const char *reference, *found;
    } kCases[] = {{"C:\\content\\village\\art\\x.ma", "art/x.ma"},
                  {"d:/ann/content/town/art/house.ma", "c:/content/village/art/house.ma"},
                  {"d:\\ann\\content\\town\\art\\inn.ma", "c:/content/town/art/inn.ma"},
                  {"d:/ann/content/town/art/moved.ma", "c:/content/village/art/moved.ma"}};
    CBufferString report;
    for (const auto& [reference, found] : kCases)
        EXPECT_EQ(context.GetRootHandler()->ResolveDCCFilePath(reference, report, &request), found);
    EXPECT_EQ(report, "");
    // Without a request only the disk counts. The failure is added to the report, which had to
    // stay empty until here.
    context.GetRootHandler()->ResolveDCCFilePath("d:/ann/house.ma", report, nullptr);
    EXPECT_NE(report.find("Missing DCC File d:/ann/house.ma"), std::string::npos);
}

TEST(Handler, ListsTheMaterialsOfATextScene) {
    // Each triangle is a line with the material and three lines of vertices. The numbers right
    // after "triangles" must not be taken for a name.
    const TestWorkspace workspace{
        {"content/village/a.smd",
         "version 1\nnodes\n0 \"root\" -1\nend\ntriangles\n0 0 0 0 0 0 1\nSkin\n0 0 0 0 0 0 1 0 0\n0 1 0 0 "
         "0 0 1 0 0\n0 0 1 0 0 0 1 0 0\n"
         "\"skin\"\n0 0 0 0 0 0 1 0 0\n0 1 0 0 0 0 1 0 0\n0 0 1 0 0 0 1 0 0\n"
         "materials\\skin\n0 0 0 0 0 0 1 0 0\n0 1 0 0 0 0 1 0 0\n0 0 1 0 0 0 1 0 0\nend\n"}};
    CCopyRename_LoadContext context("a.smd");
    FinishLoading(context);
    std::string names;
    for (const SceneMaterial_t& material : *context.GetRootHandler()->GetMaterialList()) names += material.name + ' ';
    // Skin and "skin" are the same material once quotes and case are gone, so it is listed once. A
    // name with a folder remains a different one.
    EXPECT_EQ(names, "skin.kmat materials/skin.kmat ");
}

TEST(Handler, ReportsReferencesThatItDoesNotKnow) {
    // The asset system finds names in any file; the list takes what follows "+" for source files.
    const TestWorkspace workspace{{"content/village/a.kdata", "x 1.kmat 2.kmat 3.kmat 4.kmat 5.kmat 6.kmat\n"},
                                  {"content/village/b.kdata", "gone.kmap\n"},
                                  {"content/village/1.kmat", ""},
                                  {"content/village/2.kmat", ""},
                                  {"content/village/3.kmat", ""},
                                  {"content/village/4.kmat", ""},
                                  {"content/village/5.kmat", ""},
                                  {"content/village/6.kmat", ""}};
    // Both contexts append to the same text, so it also shows that each report ends with an empty
    // line.
    CUtlString text;
    for (const char* name : {"a.kdata", "b.kdata"}) {
        CCopyRename_LoadContext context(name);
        FinishLoading(context);
        context.GetRootHandler()->AppendBrokenReferences(text);
    }
    // At most five names are listed, and the sixth is replaced by the line about additional
    // references. A missing map is reported as a broken prefab instead.
    EXPECT_EQ(text,
              "a.kdata\nREF NOT FOUND: 1.kmat\nREF NOT FOUND: 2.kmat\nREF NOT FOUND: 3.kmat\n"
              "REF NOT FOUND: 4.kmat\nREF NOT FOUND: 5.kmat\nPLUS ADDITIONAL REFERENCES NOT LISTED HERE\n\n"
              "b.kdata HAS BROKEN PREFAB REFERENCES: gone.kmap\n\n");
}

} // namespace
