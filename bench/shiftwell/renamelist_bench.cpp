// The file list of the move window with 5,000 files: what a keystroke in one of its fields costs, and a new list.

#include "copyrename/assetscache.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "shiftwell/rename/renamecheck.h"
#include "standin/testworkspace.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int kFiles = 5000;

// A file that names all others, to be moved together with them.
struct Content : TestWorkspace {
    // Runs after the TestWorkspace base has been set up with one small file, which all.kdata
    // doesn't name.
    Content() : TestWorkspace{{"content/village/other.tga", ""}} {
        LoggingSystem_PushLoggingState(); // the log goes nowhere
        std::string text = "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                           "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n{\n";
        // Starts at 1, so 4,999 files are written here; all.kdata itself is the 5,000th that
        // NewList counts.
        for (int i = 1; i < kFiles; ++i) {
            // The remainder spreads them over 100 folders: 100 becomes props/00/100.tga, 4999
            // becomes props/99/4999.tga.
            const CUtlString name = CUtlString::CreateFormatted("props/%02d/%d.tga", i % 100, i);
            Write("content/village/" + name, "");
            text += CUtlString::CreateFormatted("r%d = resource:\"%s\"\n", i, name.c_str());
        }
        Write("content/village/all.kdata", text + "}\n");
        Reopen();
        context = std::make_unique<CCopyRename_LoadContext>("all.kdata");
        while (!context->IsLoadingDone()) context->ProcessLoadingMainThread();
        for (CCopyRename_Base* file : context->GetAllHandlers()) file->m_nFileAction = FileOp::Move;
    }

    RenameList List() const { return ListFilesToRename(*context->GetRootHandler(), {.filter = filter}, {}); }

    // As a member it is destroyed before the TestWorkspace base, whose files it was loaded from.
    std::unique_ptr<CCopyRename_LoadContext> context;
    NameFilter filter;
};

// Writing and loading the files happens before the loop and isn't timed; each pass makes the whole
// list anew.
void NewList(benchmark::State& state) {
    const Content content;
    for (auto _ : state)
        if (content.List().lines.Count() != kFiles) state.SkipWithError("files are missing");
}

void Keystroke(benchmark::State& state) {
    const Content content;
    RenameList list = content.List();
    CopyRenameRules_t rules{.bReplace = true, .sReplaceFrom = "props"};
    for (auto _ : state) {
        // The text starts empty, so the passes set "tree", "trees", "tree" and so on. Each differs
        // from the one before, as after a real keystroke, and no pass can be answered with the
        // last one's result.
        rules.sReplaceTo = rules.sReplaceTo == "tree" ? "trees" : "tree";
        CheckRenameList(list, {.rules = rules});
    }
}

BENCHMARK(NewList)->Unit(benchmark::kMillisecond);
BENCHMARK(Keystroke)->Unit(benchmark::kMillisecond);

} // namespace
