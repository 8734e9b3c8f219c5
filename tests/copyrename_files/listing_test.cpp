// Files that can be listed while their libraries are missing.

#include "copyrename/loadcontext.h"
#include "moving.h"

#include <gtest/gtest.h>

namespace {

constexpr char kMap[] = R"(<!-- dmx encoding keyvalues2 4 format kmap 1 -->
"CMapRootElement"
{
	"a_model" "string" "props/unseen.kmdl"
	"skyname" "string" "sky/day.anything"
	"world" "CMapWorld"
	{
		"children" "element_array"
		[
			"CMapEntity" { "model" "string" "props/old.kmdl" "note" "string" "a.b" "below" "Other" { "x" "string" "props/below.kmdl" } },
			"CMapProxyInstance" { "materials" "string" "props/proxy.kmat" },
			"CDmeNodeInstanceData" { "materials" "string" "props/instance.kmat" },
			"Other" { "aaa" "string" "props/before.kmat" "m_materials" "string_array" [ "props/after.kmat" ] "z" "string" "props/z.kmat" }
		]
	}
}
)";

constexpr char kGraph[] =
    R"(<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} format:animgraph27:version{b058fa1e-3b40-478f-b497-e4623b7bfc02} -->
{
	m_modelName = "props/old.kmdl"
	m_nodes = [ { m_file = "graphs/walk.ksubgrph" }, { m_note = "a.txt" } ]
}
)";

TEST(Listing, FindsReferencesAndRefusesToChangeThem) {
    const struct {
        const char *name, *content, *references, *moved;
    } cases[] = {
        {"a.kmap",
         kMap,
         "sky/day.anything props/old.kmdl props/below.kmdl props/after.kmat props/z.kmat ",
         "props/old.kmdl"},
        {"a.kanmgrph", kGraph, "props/old.kmdl graphs/walk.ksubgrph ", "props/old.kmdl"},
    };
    for (const auto& c : cases) {
        const TestWorkspace workspace{{std::string("content/village/") + c.name, c.content}};
        const MoveResult harmless = MoveFiles(workspace, c.name, {{"x.kmdl", "y.kmdl"}});
        EXPECT_EQ(harmless.references, c.references) << c.name;
        EXPECT_TRUE(harmless.success) << harmless.report;
        const MoveResult refused = MoveFiles(workspace, c.name, {{c.moved, "new.tga"}});
        EXPECT_FALSE(refused.success) << c.name;
        EXPECT_NE(refused.report.find(c.name), std::string::npos) << refused.report;
        EXPECT_EQ(refused.content, c.content);
    }
}

TEST(Listing, GraphsBringTheirModelsAndSubGraphsAlong) {
    const std::string header = std::string(kGraph).substr(0, std::string_view(kGraph).find('\n'));
    const TestWorkspace workspace{
        {"content/village/a.kanmgrph", header + "\n{ a = \"b.ksubgrph\" }"},
        {"content/village/b.ksubgrph", header + "\n{ a = \"a.kanmgrph\" b = \"b.ksubgrph\" c = \"c.kmdl\" }"}};
    CCopyRename_LoadContext context("a.kanmgrph");
    while (!context.IsLoadingDone()) context.ProcessLoadingMainThread();
    std::string names;
    for (const CCopyRename_Base* child : context.GetRootHandler()->GetChildren()) names += child->m_sFileName + ' ';
    EXPECT_EQ(names, "a.kanmgrph c.kmdl b.ksubgrph ");
}

} // namespace
