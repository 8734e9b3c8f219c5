/*
 * Runs batches of copies on files in a test workspace and checks the report, the counts and what
 * is on disk afterwards. Particles makes the content of a file, File an entry from one name to
 * another, and RunBatch passes the entries to CopyFixupAndCompile and gathers what comes back. One
 * test calls CompileForReport directly, with a compiler of its own that fails.
 */
#include "shiftwell/runs/batch.h"

#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "iface/resourcecompiler.h"
#include "morv0/logging.h"
#include "shiftwell/runs/compile.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// The reference goes in as it stands, so the same function gives both the input and the expected
// output. The comment in the text thereby checks that a fix-up keeps comments.
std::string Particles(const std::string& reference) {
    return "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
           "format:kpcf57:version{4f75132e-4f5d-493c-958e-3bb4328089ba} -->\n"
           "{\n\t// falls slowly\n\tm_hChild = " +
           reference + "\n}\n";
}

CopyRenameFileBase_t File(const std::string& from, const std::string& to) {
    CopyRenameFileBase_t file;
    file.sourceName = from;
    file.destinationName = to;
    file.sourcePath = "c:/content/village/" + from;
    file.destinationPath = "c:/content/village/" + to;
    return file;
}

struct Outcome {
    bool succeeded;
    int fixedUp;
    std::string report;
};
// The batch is a copy, so the caller can use its own again for another run without the entries of
// the last one.
Outcome RunBatch(CopyRenameBatch_t batch, const std::vector<CopyRenameFileBase_t>& files) {
    batch.entries.assign(files.begin(), files.end());
    CBufferString report;
    CopyRenameResult_t result;
    result.report = &report;
    CopyFixupAndCompile(batch, result);
    return {result.bSuccess, result.nFixedUp, report};
}

TEST(CopyFixupAndCompile, NeedsAbsolutePaths) {
    const TestWorkspace workspace{{"content/village/a.kpcf", Particles("1")}};
    CopyRenameBatch_t batch;
    batch.bExecute = true;
    CopyRenameFileBase_t file = File("a.kpcf", "b.kpcf");
    // Only this path is relative. The source is there, so nothing else stands in the way of the
    // copy.
    file.destinationPath = "b.kpcf";
    const Outcome outcome = RunBatch(batch, {file});
    EXPECT_FALSE(outcome.succeeded);
    EXPECT_NE(outcome.report.find("isn't absolute: b.kpcf. Nothing was changed."), std::string::npos) << outcome.report;
}

TEST(CopyFixupAndCompile, ParticleSystemsFollowEachOther) {
    const TestWorkspace workspace{
        {"content/village/particles/leaf.kpcf", Particles("null")},
        {"content/village/particles/tree.kpcf",
         Particles(R"([resource:"particles/leaf.kpcf", soundevent:"particles/leaf.kpcf", resource:"other.kpcf"])")}};
    const CopyRenameFileBase_t leaf = File("particles/leaf.kpcf", "particles/autumn.kpcf");
    const CopyRenameFileBase_t tree = File("particles/tree.kpcf", "particles/oak.kpcf");

    CopyRenameBatch_t batch;
    batch.bCompile = true;
    // bExecute isn't set yet, so this is a preview. It counts the file that would be fixed up, and
    // succeeds although other.kpcf is nowhere in the workspace, as nothing is compiled.
    const Outcome preview = RunBatch(batch, {tree});
    EXPECT_TRUE(preview.succeeded);
    EXPECT_EQ(preview.fixedUp, 1);
    EXPECT_EQ(preview.report,
              "From: particles/tree.kpcf<br>&nbsp;&nbsp;To: particles/oak.kpcf<br><br>\n"
              "<font color = orange>&nbsp;&nbsp;PREVIEW: Non-P4 file copy:<br>"
              "&nbsp;&nbsp;From: c:/content/village/particles/tree.kpcf<br>"
              "&nbsp;&nbsp;&nbsp;&nbsp;To: c:/content/village/particles/oak.kpcf<br></font>\n"
              "<font color = orange>PREVIEW: Fix up references for file:<br>"
              "c:/content/village/particles/oak.kpcf<br></font>\n"
              "Would compile resulting files. [PREVIEW]<br>\n");
    // Read gives an empty string for a file that isn't there, so the preview has written nothing.
    EXPECT_EQ(workspace.Read("content/village/particles/oak.kpcf"), "");

    batch.bExecute = true;
    const Outcome outcome = RunBatch(batch, {leaf, tree});
    // leaf.kpcf has no reference to change and is counted all the same.
    EXPECT_EQ(outcome.fixedUp, 2);
    // Only the resource that is copied in the same run gets its new name. The soundevent keeps the
    // same path, since it isn't a resource, and other.kpcf isn't in the batch. The list is written
    // with one element per line and a comma after the last.
    EXPECT_EQ(workspace.Read("content/village/particles/oak.kpcf"),
              Particles("[\n\t\tresource:\"particles/autumn.kpcf\",\n\t\tsoundevent:\"particles/leaf.kpcf\",\n"
                        "\t\tresource:\"other.kpcf\",\n\t]"));

    // Both files were copied and fixed up, and autumn.kpcf was compiled. The failure is that of
    // oak.kpcf, which the report explains by what it refers to.
    EXPECT_FALSE(outcome.succeeded);
    EXPECT_NE(outcome.report.find("particles/autumn.kpcf: \n<font color=green>SUCCESS</font><br>\n"),
              std::string::npos);
    EXPECT_NE(outcome.report.find("particles/oak.kpcf: refers to "), std::string::npos);
}

TEST(CompileForReport, ShowsTheLogAsText) {
    struct Compiler : IResourceCompilerSystem {
        bool CompileFile(const char* path, const ResourceCompileOptions_t& options) override {
            // The characters < > & would be taken for markup in the report, so they are expected
            // there as &lt; &gt; &amp;. The text "Move" shows that the description reaches the
            // compiler.
            Warning("%s: <m_Name> & %s\n", path, options.changelistDescription);
            return false;
        }
    } compiler;
    g_pResourceCompilerSystem = &compiler;
    CBufferString report;
    EXPECT_FALSE(CompileForReport("c:/a.kmat", "Move", &report));
    // The compiler lives in this test alone, so the global pointer mustn't outlast it.
    g_pResourceCompilerSystem = nullptr;
    EXPECT_EQ(report,
              "<font color=red>FAILED!<br>\n---- Compile Output ----<font size=-1><pre>\n"
              "c:/a.kmat: &lt;m_Name&gt; &amp; Move\n</pre></font>--------<br></font>\n");
}

TEST(CopyFixupAndCompile, OneBadFileStopsOnlyTheCompile) {
    // The columns a, b and c are the references that the files hold at the end, and "" means no
    // file. In the first three cases the first entry fails but a.kpcf still gets to c.kpcf. In the
    // fourth both go to c.kpcf and the first one wins, so it holds 1. In the last a and b would
    // swap, and both stay as they are.
    const struct {
        std::vector<CopyRenameFileBase_t> files;
        const char* report; // a part of it
        std::string a, b, c;
    } cases[] = {
        {{File("p.kmat", "q.kmat"), File("a.kpcf", "c.kpcf")}, "unhandled extension 'kmat'", "1", "2", "1"},
        {{File("broken.kpcf", "d.kpcf"), File("a.kpcf", "c.kpcf")}, "ERROR: Failed to load kv3: ", "1", "2", "1"},
        {{File("gone.kpcf", "d.kpcf"), File("a.kpcf", "c.kpcf")}, "ERROR: Failed to non-p4 copy", "1", "2", "1"},
        // Whatever may be overwritten, no content is lost.
        {{File("a.kpcf", "c.kpcf"), File("b.kpcf", "c.kpcf")}, "exists - skipping", "1", "2", "1"},
        {{File("a.kpcf", "b.kpcf"), File("b.kpcf", "a.kpcf")}, "same run, which has to move first", "1", "2", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.files[0].sourceName + " " + c.files[1].sourceName);
        // Each case changes files, so each gets a new workspace.
        const TestWorkspace workspace{{"content/village/a.kpcf", Particles("1")},
                                      {"content/village/b.kpcf", Particles("2")},
                                      {"content/village/broken.kpcf", "{"},
                                      {"content/village/p.kmat", ""}};
        CopyRenameBatch_t batch;
        // Overwriting is allowed in all cases, so the two about lost content can't pass merely
        // because it is forbidden.
        batch.bExecute = batch.bCompile = batch.bOverwrite = true;
        const Outcome outcome = RunBatch(batch, c.files);
        EXPECT_FALSE(outcome.succeeded);
        EXPECT_NE(outcome.report.find(c.report), std::string::npos) << outcome.report;
        EXPECT_NE(outcome.report.find("Skipping compile due to earlier failures"), std::string::npos);
        const std::pair<const char*, std::string> files[] = {{"a", c.a}, {"b", c.b}, {"c", c.c}};
        // a.kpcf and b.kpcf are checked as well, since a copy has to leave its source alone.
        for (const auto& [name, content] : files)
            EXPECT_EQ(workspace.Read(std::string("content/village/") + name + ".kpcf"),
                      content.empty() ? "" : Particles(content));
    }
}

} // namespace
