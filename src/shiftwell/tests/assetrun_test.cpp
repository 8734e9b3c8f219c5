/*
 * Drives CAssetRun over three files under a QApplication and compares the whole report after a
 * success, an error and a cancel. RunFiles does one run and returns its report. The test calls it
 * three times, notes which message boxes come up, and at the end collects the report windows that
 * the runs have left open.
 */
#include "shiftwell/runs/assetrun.h"

#include "copyrename/messagebox.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>
#include <QApplication>
#include <QProgressDialog>
#include <QTextEdit>
#include <QTimer>

namespace {

enum class Event { None, Error, Cancel };

// Runs over three files that need no work, with an event at the second.
std::string RunFiles(AssetRunKind kind, Event event, QWidget* parent) {
    CopyRenameRequest_t request;
    request.bExecute = true;
    for (const char* name : {"materials/a.kmat", "materials/b.kmat", "materials/c.kmat"})
        request.entries.emplace_back().sourceName = name;
    CAssetRun run(kind, request, parent);
    EXPECT_TRUE(CAssetRun::IsActive());
    for (CopyRenameFileEntry_t& entry : request.entries) {
        if (!run.BeginFile(entry)) break;
        // After its error b.kmat skips CountDone, hence "1 / 3" in the report. BeginFile then
        // refuses c.kmat, which ends the loop.
        if (entry.sourceName == "materials/b.kmat" && event == Event::Error && !run.Check(false)) continue;
        // The timer fires when the run lets Qt process events. b.kmat is still counted, hence "2 /
        // 3", and c.kmat isn't begun. The progress dialog has to be a child of parent to be found.
        if (entry.sourceName == "materials/b.kmat" && event == Event::Cancel)
            QTimer::singleShot(0, [parent] { parent->findChild<QProgressDialog*>()->cancel(); });
        run.CountDone();
    }
    // Each run has one warning, but only the report of the successful one is expected to mention
    // it.
    run.CountWarning();
    run.Finish();
    EXPECT_EQ(run.IsOk(), event == Event::None);
    return run.m_Report;
}

TEST(AssetRun, EndsAtTheFirstErrorOrWhenTheUserCancels) {
    // QApplication refers to the count and the arguments as long as it lives, so they are declared
    // before it.
    int count = 1;
    char name[] = "test", *arguments[] = {name, nullptr};
    const QApplication application(count, arguments);
    const TestWorkspace workspace{{"content/village/materials/a.kmat", ""}};
    QWidget dialog;
    dialog.show();
    QString boxes;
    // Notes the title and answers OK, so that no box waits for a click.
    g_MessageBoxAnswer = [&](const QString& title, const QString&) { return boxes += title, QMessageBox::Ok; };

    const std::string begin = "<tt><br>==>a.kmat<br><br>==>b.kmat<br>", end = "<br>\n</tt>\n";
    const std::string errors = "<h2><font color=red>ERRORS REPORTED!</font></h2>\n" + end;
    EXPECT_EQ(RunFiles(AssetRunKind::Delete, Event::None, &dialog),
              begin +
                  "<br>==>c.kmat<br><hr><h3>3 / 3 files processed.</h3><br>\n"
                  "<h2><font color = yellow>WARNING: 1 warnings reported, see above.</font></h2>\n"
                  "<h2><font color=green>SUCCESS!</font></h2>\n" +
                  end);
    EXPECT_EQ(RunFiles(AssetRunKind::Replace, Event::Error, &dialog),
              begin +
                  "<br><font color = red>NOTE: Stopping processing due to errors.<br></font>\n"
                  "<hr><h3>1 / 3 files processed.</h3><br>\n" +
                  errors);
    // The error was told in the report alone. The first box is the one about the cancel below.
    EXPECT_EQ(boxes, "");
    EXPECT_EQ(RunFiles(AssetRunKind::Move, Event::Cancel, &dialog),
              begin +
                  "<br><font color = red>ERROR: Operation Cancelled<br></font>\n"
                  "<h3>2 / 3 files processed.</h3>\n" +
                  errors);
    EXPECT_EQ(boxes, "Processing Aborted");
    EXPECT_FALSE(CAssetRun::IsActive());
    g_MessageBoxAnswer = nullptr;

    QStringList titles;
    // topLevelWidgets returns a list of its own, so windows can be deleted in the loop. Its order
    // isn't defined, hence the sort below.
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* report = qobject_cast<QTextEdit*>(window)) {
            titles << report->windowTitle();
            EXPECT_TRUE(report->toPlainText().contains("==>a.kmat"));
            delete report;
        }
    titles.sort();
    EXPECT_EQ(titles, QStringList({"Delete Result", "Move Result", "Replace Result"}));
}

} // namespace
