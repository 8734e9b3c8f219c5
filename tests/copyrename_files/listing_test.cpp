// Files that can be listed while their libraries are missing.

#include "copyrename/loadcontext.h"
#include "moving.h"

#include <gtest/gtest.h>

namespace {

constexpr char kGraph[] =
    R"(<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} format:animgraph27:version{b058fa1e-3b40-478f-b497-e4623b7bfc02} -->
{
	m_modelName = "props/old.kmdl"
	m_nodes = [ { m_file = "graphs/walk.ksubgrph" }, { m_note = "a.txt" } ]
}
)";

TEST(Listing, FindsReferencesAndRefusesToChangeThem) {
    const TestWorkspace workspace{{"content/village/a.kanmgrph", kGraph}};
    // The graph doesn't name x.kmdl, so nothing has to be rewritten and the call succeeds. The
    // list also shows that a.txt in m_note isn't taken for a reference.
    const MoveResult harmless = MoveFiles(workspace, "a.kanmgrph", {{"x.kmdl", "y.kmdl"}});
    EXPECT_EQ(harmless.references, "props/old.kmdl graphs/walk.ksubgrph ");
    EXPECT_TRUE(harmless.success) << harmless.report;
    const MoveResult refused = MoveFiles(workspace, "a.kanmgrph", {{"props/old.kmdl", "new.kmdl"}});
    EXPECT_FALSE(refused.success);
    EXPECT_NE(refused.report.find("a.kanmgrph"), std::string::npos) << refused.report;
    EXPECT_EQ(refused.content, kGraph);
}

TEST(Listing, GraphsBringTheirModelsAndSubGraphsAlong) {
    // The raw string starts right with the header, so cutting at the first line break gives a
    // header that both files can use.
    const std::string header = std::string(kGraph).substr(0, std::string_view(kGraph).find('\n'));
    // The two graphs refer to each other, and b also to itself, so loading has to end in spite of
    // the cycles.
    const TestWorkspace workspace{
        {"content/village/a.kanmgrph", header + "\n{ a = \"b.ksubgrph\" }"},
        {"content/village/b.ksubgrph", header + "\n{ a = \"a.kanmgrph\" b = \"b.ksubgrph\" c = \"c.kmdl\" }"}};
    CCopyRename_LoadContext context("a.kanmgrph");
    while (!context.IsLoadingDone()) context.ProcessLoadingMainThread();
    std::string names;
    for (const CCopyRename_Base* child : context.GetRootHandler()->GetChildren()) names += child->m_sFileName + ' ';
    // Each file appears once, the root included, and c.kmdl is there through b alone, without
    // existing in the workspace.
    EXPECT_EQ(names, "a.kanmgrph c.kmdl b.ksubgrph ");
}

} // namespace
