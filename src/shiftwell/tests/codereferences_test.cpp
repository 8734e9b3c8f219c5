/*
 * Puts a fake process runner behind g_pProcessUtils, so that LoadModuleManifests reads canned text
 * instead of starting the tool. The test first loads good output and looks resources up in it,
 * then loads three kinds of bad output on top of that. The loaded manifests are global state, so
 * the order of the loads matters: each failure is judged by what the loads before it left. The
 * host's runner is put back at the end.
 */
#include "shiftwell/runs/codereferences.h"

#include "iface/globals.h"
#include "iface/processutils.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// Answers instead of the tool.
struct Tallowin : IProcessUtils {
    // Keeps the arguments so that the test can check the command line. A caller may pass no output
    // string, and the exit code is whatever the test has set.
    int Run(const CUtlVector<CUtlString>& arguments, CUtlString* output, int) override {
        lastArguments = arguments;
        if (output) *output = text;
        return exitCode;
    }
    CUtlVector<CUtlString> lastArguments;
    CUtlString text;
    int exitCode = 0;
};

std::string Manifests(const std::string& manifests) {
    // The progress line before the kv3 header belongs to the sample: loading has to find the data
    // behind it. Each Manifest ends with a comma, so several can simply be joined.
    return "Reading modules 1/2\n<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
           "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n{ m_Manifests = [" +
           manifests + "] }";
}

std::string Manifest(const char* file, int line, const char* resources) {
    return CUtlString::CreateFormatted(
        "{ m_Name = \"\" m_Group = \"\" m_Mod = \"\" m_SourceFile = \"%s\" m_nSourceLine = %d m_Resources = [%s] },",
        file,
        line,
        resources);
}

TEST(CodeReferences, ComeFromTheToolBesideTheProgram) {
    const TestWorkspace workspace{{"content/village/materials/a.kmat", ""}};
    IProcessUtils* const host = g_pProcessUtils;
    Tallowin tool;
    g_pProcessUtils = &tool;

    // Three manifests go in and two stay: the second one for cart.cpp:7 is dropped and not merged,
    // which is why c.kmat has no reference below. "Materials\\A.kmat" names the same file as
    // "materials/a.kmat" and must not list cart.cpp:7 twice.
    tool.text =
        Manifests(Manifest("cart.cpp", 7, R"("materials/a.kmat", "Materials\\A.kmat", "materials/b.kmat")") +
                  Manifest("cart.cpp", 7, R"("materials/c.kmat")") + Manifest("cart.cpp", 9, R"("materials/a.kmat")"));
    LoadModuleManifests();
    ASSERT_EQ(tool.lastArguments.Count(), 3);
    EXPECT_TRUE(tool.lastArguments[0].ends_with("/bin/tallowin")) << tool.lastArguments[0];
    EXPECT_EQ(tool.lastArguments[0][0], '/') << "as the machine names it";
    EXPECT_EQ(tool.lastArguments[1], "-game_res_kv3");
    EXPECT_EQ(tool.lastArguments[2], "village");
    EXPECT_EQ(GetModuleManifests().m_Manifests.Count(), 2);
    const std::vector<CUtlString> both{"cart.cpp:7", "cart.cpp:9"}, first{"cart.cpp:7"};
    EXPECT_EQ(FindCodeReferences("materials/a.kmat"), both);
    EXPECT_EQ(FindCodeReferences("materials/b.kmat"), first);
    EXPECT_TRUE(FindCodeReferences("materials/c.kmat").empty());

    CBufferString report;
    EXPECT_EQ(ReportCodeReferences(report, "Renaming", "materials/b.kmat"), 1);
    EXPECT_EQ(report,
              "<br><font color = yellow>WARNING: Renaming materials/b.kmat<br>\n"
              "&nbsp;&nbsp;There is one code reference that will need to be manually fixed:<br>\n"
              "&nbsp;&nbsp;&nbsp;&nbsp;cart.cpp:7<br>\n<br></font>\n");

    // What can't be run or says nothing leaves all as it was; what can't be read empties it. The report tells of all.
    const struct {
        int exitCode;
        std::string text;
        // How many manifests remain. The first two failures keep the 2 from the good load; the
        // lone "{" breaks the array and leaves 0.
        int left;
        const char* problem;
    } failures[] = {
        {-1, "", 2, "The tool 'tallowin' can't be run, so it isn't known"},
        {127, "tallowin: libshiftwell.so: no such file", 2, "The tool 'tallowin' has failed, so it isn't known"},
        {0, Manifests("{"), 0, "can't be read, so it isn't known"},
    };
    for (const auto& failure : failures) {
        tool.exitCode = failure.exitCode;
        tool.text = failure.text;
        LoadModuleManifests();
        EXPECT_EQ(GetModuleManifests().m_Manifests.Count(), failure.left);
        // Even where old manifests are kept, they no longer count as known.
        EXPECT_FALSE(AreCodeReferencesKnown());
        report.clear();
        EXPECT_TRUE(ReportMissingTools(report));
        EXPECT_NE(report.find(failure.problem), report.npos) << report;
    }
    EXPECT_TRUE(FindCodeReferences("materials/a.kmat").empty());
    g_pProcessUtils = host;
}

} // namespace
