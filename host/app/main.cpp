// shiftwell-host: a small editor around the asset tool. `shiftwell-host --help` lists its commands.

#include "app/batch.h"
#include "app/command.h"
#include "app/main_window.h"
#include "app/tool_module.h"
#include "content/content.h"
#include "morv0/text.h"
#include "standin/display.h"
#include "standin/host.h"
#include "standin/p4.h"

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <QApplication>
#include <QMessageBox>

// Gives back the exit code, so that callers can report and leave in one statement. The space
// before "z:/" limits the replacement to the start of a word.
static int Fail(const std::string& problem) {
    // Outside the workspace, users know files by the machine's names.
    std::fprintf(stderr, "shiftwell-host: %s\n", ReplaceText(problem, " z:/", " /").c_str());
    return 1;
}

// Exits with 0 when all went well, 1 when the work failed and 2 when the command line is wrong.
int main(int argc, char** argv) {
    // Whoever reads the log may leave in the middle of a move: `… 2>&1 | head`.
    std::signal(SIGPIPE, SIG_IGN);
    const Command command = ParseCommand({argv + 1, argv + argc});
    // Must come before the test for Help: an empty command line has an error and the kind Help,
    // and would otherwise count as a success.
    if (!command.error.empty()) {
        std::fprintf(stderr, "shiftwell-host: %s (see --help)\n", command.error.c_str());
        return 2;
    }
    if (command.kind == Command::Help) return std::fputs(kUsage, stdout), 0;
    if (command.kind == Command::WriteSample) {
        CUtlString problem = WriteSampleWorkspace(command.folder);
        std::error_code ignored; // what went wrong before is told
        // Without its depot the new workspace is removed again, or the next try would be told that
        // it exists already. When writing it failed, the folder stays, as it may have been there
        // before.
        if (problem.empty() && !CreateDepot(command.folder, &problem))
            std::filesystem::remove_all(command.folder, ignored);
        return problem.empty() ? 0 : Fail(problem);
    }

    CUtlString problem;
    StandInOptions options{.readOnlyMods = command.readOnlyMods, .versionControl = command.versionControl};
    // A batch has no window and sets no callback. A message box needs the QApplication made below,
    // so this must not be called earlier.
    if (command.kind == Command::OpenWindow)
        options.tellUser = [](const std::string& text) {
            auto* box = new QMessageBox(
                QMessageBox::Information, "Other Editors", QString::fromStdString(text), QMessageBox::Ok);
            // show() doesn't wait, so the box outlives this function and deletes itself when
            // closed.
            box->setAttribute(Qt::WA_DeleteOnClose);
            box->show();
        };
    // Declared before the application, tool and window, and so destroyed after them; the window
    // keeps a reference to it.
    std::unique_ptr<StandInHost> host = StandInHost::Open(command.folder, options, &problem);
    if (!host) return Fail(problem);
    if (const std::string missing = DescribeMissingContent(host->GetWorkspace()); !missing.empty())
        return Fail(missing);

    std::string error;
    if (command.kind == Command::OpenWindow) {
        // Asked first because QApplication ends the whole process when it can't reach a display.
        if (!HasDisplay()) return Fail("there is no display to open a window on");
        QApplication application(argc, argv);
        SetToolStyle(application);
        std::unique_ptr<ToolModule> tool = ToolModule::Load(&error);
        if (!tool) return Fail(error);
        MainWindow window(*host, tool->System());
        window.show();
        return application.exec();
    }

    // Enough for a batch, and needs no display.
    QCoreApplication application(argc, argv);
    std::unique_ptr<ToolModule> tool = ToolModule::Load(&error);
    if (!tool) return Fail(error);
    if (RunBatch(*host, tool->System(), command, &error)) return 0;
    // An empty error means that the printed report has explained the failure.
    return error.empty() ? 1 : Fail(error);
}
