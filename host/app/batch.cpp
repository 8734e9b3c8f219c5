/*
 * Turns a copy or move command into one batch for the asset tool and prints the report of what was
 * done. All names are looked up and all paths composed before the batch is started, so a wrong
 * name late in the list can't leave the earlier ones moved. Until then problems go to the caller's
 * error text; afterwards the report on stdout tells them, with the log's warnings and errors on
 * stderr.
 */
#include "app/batch.h"

#include "iface/assetsystem.h"
#include "morv0/logging.h"
#include "morv0/text.h"
#include "shiftwell/ishiftwellsystem.h"
#include "standin/host.h"

#include <algorithm>
#include <cstdio>

// The report tells how the operation goes; of the log only problems matter here.
struct ProblemLog final : ILoggingListener {
    // The listener is registered after the push, so that the one pop in the destructor takes it
    // out again before this object is gone.
    ProblemLog() {
        LoggingSystem_PushLoggingState();
        LoggingSystem_RegisterLoggingListener(this);
    }
    ~ProblemLog() override { LoggingSystem_PopLoggingState(); }
    void Log(const LoggingContext_t& context, const char* message) override {
        if (context.severity >= LogSeverity::Warning) std::fputs(message, stderr);
    }
};

bool RunBatch(const StandInHost& host, IShiftwellSystem& system, const Command& command, std::string* error) {
    // The comma stores the text and then yields false, so a caller can report and return in one
    // statement.
    auto fail = [&](const std::string& problem) { return *error = problem, false; };

    std::string destination = command.destination;
    // K_RemoveDotSlashes changes the copy in place, which is why the message quotes the command's
    // own text. "../outside" and "/outside" are both refused here.
    if (K_IsAbsolutePath(destination) || IsPathSeparator(destination[0]) || !K_RemoveDotSlashes(destination))
        return fail("the destination " + command.destination + " is no folder below the content");
    // A single asset with the destination "smartprops/load.ksmart" gets that name;
    // "smartprops/new" has no extension and is a folder. With several assets it is a folder in
    // either case.
    const bool isName = command.names.size() == 1 && !GetFileExtension(destination).empty();

    CopyRenameBatch_t batch;
    // A preview takes the same way through CopyOrMoveAssets and also prints a report.
    batch.bExecute = !command.preview;
    batch.bOverwrite = command.overwrite;
    batch.bUsePerforce = command.versionControl;
    batch.bCompile = true;

    CopyRenameRules_t rules;
    rules.bDestinationFolder = !isName;
    rules.sDestinationFolder = destination;
    for (const std::string& name : command.names) {
        const IAsset* asset = host.FindAsset(name);
        if (!asset) return fail("there is no asset " + name + ". Names begin below the mod's folder, such as maps/");
        CopyRenameFileBase_t entry;
        // The asset's own name, not the text typed, since FindAsset also takes the path of a file.
        entry.sourceName = asset->GetName();
        entry.bMove = command.kind == Command::Move;
        // These point into entry and are filled below, before the entry is moved into the batch.
        CUtlString *newName = &entry.destinationName, *from = &entry.sourcePath, *to = &entry.destinationPath;
        const char* source = entry.sourceName.c_str();
        if (isName)
            system.ComposeDestinationPaths(rules, destination.c_str(), source, newName, from, to);
        else
            system.ComposeDestinationName(rules, source, "", newName, from, to);
        if (to->empty()) return fail(name + " has no source file in the content");
        batch.entries.push_back(std::move(entry));
    }

    const ProblemLog log;
    CBufferString report;
    CopyRenameResult_t result;
    result.report = &report;
    system.CopyOrMoveAssets(&batch, &result);
    std::fputs(PlainText(report).c_str(), stdout);
    // False leaves error untouched: the printed report has told what failed.
    return result.bSuccess;
}

std::string PlainText(std::string_view html) {
    // The first match wins, so a longer text must stand before its own beginning: "&nbsp;" after
    // "&nbsp" would leave a semicolon behind.
    static constexpr struct {
        std::string_view html, text;
    } kReplacements[] = {{"<br>\n", "\n"},
                         {"<br>", "\n"},
                         {"<hr>", "\n----\n"},
                         {"&nbsp;", " "},
                         {"&nbsp", " "},
                         {"&lt;", "<"},
                         {"&gt;", ">"},
                         {"&quot;", "\""},
                         {"&amp;", "&"}};
    // What was replaced is not looked at again, so "&amp;lt;" becomes "&lt;" and not "<".
    std::string text;
    while (!html.empty()) {
        const auto* row = std::ranges::find_if(kReplacements, [&](const auto& r) { return html.starts_with(r.html); });
        if (row != std::end(kReplacements)) {
            text += row->text;
            html.remove_prefix(row->html.size());
        } else if (const size_t end = html.find('>'); html[0] == '<' && end != html.npos) {
            // Other tags vanish and their content stays: "<b>done</b>" gives "done". A "<" that no
            // ">" follows is kept as text.
            html.remove_prefix(end + 1);
        } else {
            text += html[0];
            html.remove_prefix(1);
        }
    }
    return text;
}
