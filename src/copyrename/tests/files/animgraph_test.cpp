/*
 * Checks that animation graphs and sub graphs, which are KV3 texts, have the files they name
 * found, rewritten and loaded along with them. Graph wraps a body in a valid header, and the tests
 * then either move files with MoveFiles or load the graph and look at its children.
 */
#include "morv0/kv3text.h"
#include "moving.h"

#include <gtest/gtest.h>

namespace {

// The identifiers come from the library's own constants, so the header fits what the reader
// expects. The body goes between the outermost braces.
std::string Graph(std::string_view body) {
    std::string text = "<!-- kv3 encoding:text:version{";
    text.append(g_KV3Encoding_Text.identifier).append("} format:animgraph27:version{");
    return text.append(g_KV3Format_AnimGraph.identifier).append("} -->\n{\n").append(body).append("}\n");
}

TEST(AnimGraph, TextsThatNameFilesFollowThem) {
    // Holds a plain string, one with the "resource:" flag, and a.txt, which is moved too but must
    // neither be listed nor changed.
    constexpr char kBody[] = "\tm_modelName = \"props/old.kmdl\"\n\tm_nodes = [\n\t\t{\n\t\t\tm_file = "
                             "resource:\"graphs/walk.ksubgrph\"\n\t\t\tm_note = \"a.txt\"\n\t\t},\n\t]\n";
    static constexpr struct {
        const char *name, *saved;
    } kCases[] = {{"a.kanmgrph", "Animgraph File saved: "}, {"a.ksubgrph", "Sub Graph File saved: "}};
    for (const auto& [name, saved] : kCases) {
        const TestWorkspace workspace{{std::string("content/village/") + name, Graph(kBody)}};
        const auto move = [&](bool isPreview) {
            return MoveFiles(workspace,
                             name,
                             {{"props/old.kmdl", "new.kmdl"}, {"graphs/walk.ksubgrph", "run.ksubgrph"}, {"a.txt", "b"}},
                             isPreview);
        };
        // The preview has to run first, since both work on the same file and the preview is
        // expected to leave it unchanged.
        const MoveResult preview = move(true), result = move(false);
        EXPECT_EQ(preview.references, "props/old.kmdl graphs/walk.ksubgrph ");
        EXPECT_EQ(preview.content, Graph(kBody));
        EXPECT_NE(preview.report.find(std::string("PREVIEW: ") + saved), std::string::npos) << preview.report;
        EXPECT_EQ(result.content,
                  Graph(ReplaceText(
                      ReplaceText(kBody, "props/old.kmdl", "new.kmdl"), "graphs/walk.ksubgrph", "run.ksubgrph")));
        EXPECT_TRUE(result.report.find(saved) != std::string::npos) << result.report;
    }
}

TEST(AnimGraph, BringsItsModelsAndSubGraphsAlong) {
    // The graphs name each other and b.ksubgrph also names itself, so loading has to end in spite
    // of the circle.
    const TestWorkspace workspace{
        {"content/village/a.kanmgrph", Graph("a = \"b.ksubgrph\"")},
        {"content/village/b.ksubgrph", Graph("a = \"a.kanmgrph\" b = \"b.ksubgrph\" c = \"c.kmdl\"")}};
    CCopyRename_LoadContext context("a.kanmgrph");
    while (!context.IsLoadingDone()) context.ProcessLoadingMainThread();
    std::string names;
    for (const CCopyRename_Base* child : context.GetRootHandler()->GetChildren()) names += child->m_sFileName + ' ';
    // Each file appears once, and what b.ksubgrph names comes before b.ksubgrph itself. The
    // missing c.kmdl is listed all the same.
    EXPECT_EQ(names, "a.kanmgrph c.kmdl b.ksubgrph ");
}

} // namespace
