/*
 * Loads a small .mks sheet from a test workspace, hands a set of moves to RewriteReferences and
 * compares the file with the text that it should hold afterwards. FinishLoading has to come before
 * MoveFiles and RewriteReferences, which work on the loaded context. The first test covers the
 * ways in which a line names images, the second a sheet that moves itself.
 */
#include "list_handler.h"
#include "moves.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

TEST(MakeSheet, OnlyLinesWithMovedImagesChange) {
    // A null after means that the line stays as it is. The byte order mark has to be in the first
    // case, because the cases are joined into one file. A ga_frame is spelled out by channel:
    // stays.tga gives r=0, g=a and b=0, the moved image a=a.
    static constexpr struct {
        const char *before, *after;
    } kCases[] = {
        {"\xef\xbb\xbf"
         "frame moved.tga 1",
         "\xef\xbb\xbf"
         "frame puff.tga 1"},
        {"Sequence 0 // Moved.tga", nullptr},
        {"  Frame Moved.tga 1.0 // the first", "  Frame puff.tga 1.0 // the first"},
        {"frame moved.tga stays.tga moved.tga 1 NoAlphaCrop", "frame puff.tga stays.tga puff.tga 1 NoAlphaCrop"},
        {"frame moved.tga(moved.tga to moved.tga) moved.tga 1", "frame puff.tga(moved.tga to moved.tga) puff.tga 1"},
        {"frame stays.tga{r=0},moved.tga{a=a} 1", "frame stays.tga{r=0},puff.tga{a=a} 1"},
        {"ga_frame stays.tga moved.tga 1", "frame stays.tga{r=0},stays.tga{g=a},stays.tga{b=0},puff.tga{a=a} 1"},
        {"ga_frame stays.tga stays.tga 1", nullptr},
        {"frame layers\\low.tga away.tga 1", "frame layers/high.tga ../art/gone.tga 1"},
        {"frame moved.tga", nullptr},
        {"frame stays.tga moved.tga noalphacrop", nullptr}, // the last word is no image
        {"", nullptr},
    };
    std::string before, after;
    for (const auto& c : kCases) {
        before += std::string(c.before) + "\r\n";
        after += std::string(c.after ? c.after : c.before) + "\r\n";
    }
    // No line break follows, so this also tests a last line without one.
    const std::string longLine = "// " + std::string(5000, 'x');
    const TestWorkspace workspace{{"content/village/fx/smoke.mks", before + longLine},
                                  {"content/village/fx/moved.tga", ""},
                                  {"content/village/fx/stays.tga", ""},
                                  {"content/village/fx/away.tga", ""},
                                  {"content/village/fx/layers/low.tga", ""},
                                  {"content/village/fx/smoke.txt", ""}};
    CCopyRename_LoadContext context("fx/smoke.mks");
    FinishLoading(context);
    // Each image is listed once, in the order of its first mention, after the smoke.txt that lies
    // beside the sheet.
    EXPECT_EQ(Names(context.GetRootHandler()->GetDirectChildren()),
              "fx/smoke.txt fx/moved.tga fx/stays.tga fx/layers/low.tga fx/away.tga ");

    const CopyRenameRequest_t request = MoveFiles(context,
                                                  {{"fx/moved.tga", "fx/puff.tga"},
                                                   {"fx/layers/low.tga", "fx/layers/high.tga"},
                                                   {"fx/away.tga", "art/gone.tga"}});
    EXPECT_TRUE(RewriteReferences(context, "fx/smoke.mks", request).success);
    EXPECT_EQ(workspace.Read("content/village/fx/smoke.mks"), after + longLine);
}

TEST(MakeSheet, FindsItsImagesWhereverItGoes) {
    const std::string text = "frame a.tga layers/b.tga stays.tga 1\n";
    const TestWorkspace workspace{{"content/village/fx/smoke.mks", text},
                                  {"content/village/fx/a.tga", ""},
                                  {"content/village/fx/stays.tga", ""},
                                  {"content/village/fx/layers/b.tga", ""}};
    CCopyRename_LoadContext context("fx/smoke.mks");
    FinishLoading(context);
    const CopyRenameRequest_t request = MoveFiles(
        context,
        {{"fx/smoke.mks", "art/smoke.mks"}, {"fx/a.tga", "art/a.tga"}, {"fx/layers/b.tga", "art/layers/b.tga"}});
    EXPECT_TRUE(RewriteReferences(context, "fx/smoke.mks", request).success);
    // The images that move along keep their relative names. stays.tga remains in fx, which is
    // ../fx as seen from art.
    EXPECT_EQ(workspace.Read("content/village/fx/smoke.mks"), ReplaceText(text, "stays", "../fx/stays"));
}

} // namespace
