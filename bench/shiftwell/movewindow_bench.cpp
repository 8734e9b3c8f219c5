// The move window with hundreds and thousands of files, each naming eight others, and a fifth as many outside that name
// them too. The counters are seconds: until the window is ready, for a key in the filter, for the run, and until its
// result can be scrolled. "still" is the longest time in which the windows took no click once the list was there.

#include "copyrename/assetscache.h"
#include "copyrename/messagebox.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "shiftwell/rename/renamedialog.h"
#include "standin/testworkspace.h"

#include <benchmark/benchmark.h>
#include <QApplication>
#include <QCheckBox>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QScrollBar>
#include <QTextEdit>
#include <QTimer>

namespace {

// The eight names are at distances 1, 4, 9 up to 64 from the first, wrapping at the count. With
// 500 files, file 495 names 496, 499, 4, 11, 20, 31, 44 and 59.
CUtlString DataFile(int first, int count) {
    CUtlString text = "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                      "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n{\n";
    for (int i = 1; i <= 8; ++i)
        text += CUtlString::CreateFormatted("r%d = resource:\"data/%d.kdata\"\n", i, (first + i * i) % count);
    return text + "}\n";
}

double SecondsUntil(const std::function<bool()>& condition) {
    QElapsedTimer timer;
    timer.start();
    while (!condition()) {
        // This sleeps until an event arrives, so something has to keep sending them; in MoveWindow
        // the 1 ms timer does.
        QApplication::processEvents(QEventLoop::WaitForMoreEvents);
        // processEvents leaves deferred deletions alone, so they are sent here. Otherwise a dialog
        // closed with deleteLater would never go, and waiting for its end would never finish.
        QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    return double(timer.nsecsElapsed()) / 1e9;
}

// Returns the first child of the type whose text is exactly this, or null if there is none.
template <class Widget> Widget* Find(QWidget* window, const char* text) {
    for (auto* widget : window->findChildren<Widget*>())
        if (widget->text() == text) return widget;
    return nullptr;
}

void MoveWindow(benchmark::State& state) {
    LoggingSystem_PushLoggingState(); // the log goes nowhere
    qputenv("QT_QPA_PLATFORM", "offscreen");
    int argumentCount = 0;
    QApplication application(argumentCount, nullptr);
    g_MessageBoxAnswer = [](const QString&, const QString&) { return QMessageBox::Ok; };
    const int count = int(state.range(0));
    TestWorkspace workspace{{"content/village/other.txt", ""}};
    for (int i = 0; i < count; ++i)
        workspace.Write(CUtlString::CreateFormatted("content/village/data/%d.kdata", i), DataFile(i, count));
    // The users start at every fifth file, so their references are spread over the whole list:
    // user 3 starts at 15 and names 16, 19, 24 and so on.
    for (int i = 0; i < count / 5; ++i)
        workspace.Write(CUtlString::CreateFormatted("content/village/user/%d.kdata", i), DataFile(i * 5, count));
    workspace.Reopen();
    // The cache is one object for the whole process and would carry entries over from the run with
    // another count. It is destroyed and made again in the same place, so references to it stay
    // usable.
    std::destroy_at(&GetAssetsCache()); // that of the workspace before
    std::construct_at(&GetAssetsCache());
    GetAssetsCache().UpdateCacheWithUI(nullptr);
    CUtlVector<IAsset*> assets;
    for (int i = 0; i < count; ++i)
        assets.push_back(g_pAssetSystem->FindAsset(CUtlString::CreateFormatted("data/%d.kdata", i).c_str()));

    for (auto _ : state) {
        QElapsedTimer sinceTick;
        qint64 longest = 0;
        QTimer ticks;
        // A tick is due each millisecond but comes only when the event loop is free. The longest
        // gap between two ticks is thus the longest time in which a click would have waited.
        QObject::connect(&ticks, &QTimer::timeout, [&] { longest = std::max(longest, sinceTick.restart()); });
        const auto report = [&](const char* name, const std::function<bool()>& condition) {
            longest = 0;
            sinceTick.start();
            state.counters[name] = SecondsUntil(condition);
            // The gap since the last tick counts too, in case the work ended without another one.
            longest = std::max(longest, sinceTick.elapsed());
            // The gaps are in milliseconds and the counters in seconds: 1500 becomes 1.5.
            state.counters[std::string(name) + " still"] = double(longest) / 1000;
        };
        ticks.start(1);
        // The pointer turns null when the dialog is deleted, which is how the end of the run is
        // noticed below.
        const QPointer<CQRenameDialog> dialog = new CQRenameDialog(assets, true);
        dialog->show();
        auto* go = Find<QPushButton>(dialog, "Go!");
        report("ready", [&] { return go->isEnabled(); });

        auto* filter = Find<QLineEdit>(dialog, "");
        // Several fields may be empty, so the filter is told apart by its minimum width of 250.
        for (auto* field : dialog->findChildren<QLineEdit*>())
            if (field->minimumWidth() == 250) filter = field;
        int turns = 0;
        filter->setText("9");
        // True at the eleventh check, so the events are processed ten times after the key, enough
        // for follow-up work to be included.
        report("key", [&] { return ++turns > 10; });
        turns = 0;
        filter->setText("");
        report("no key", [&] { return ++turns > 10; });

        Find<QCheckBox>(dialog, "Compile Resulting Resources?")->setChecked(false);
        go->click();
        report("run", [&] { return !dialog; });
        // The result is a window of its own, so it is looked for among the top-level widgets once
        // the dialog has gone.
        QTextEdit* result = nullptr;
        for (QWidget* window : QApplication::topLevelWidgets())
            if (auto* text = qobject_cast<QTextEdit*>(window)) result = text;
        // Waits until the view has moved away from its top.
        report("scroll", [&] { return result->verticalScrollBar()->value() > 0; });
        if (!result->toPlainText().contains("SUCCESS!")) state.SkipWithError("the run failed");
        turns = 0;
        int last = -1;
        // The comma makes the second part false whatever the scroll range does, so the wait ends
        // only when turns has passed 20.
        report("whole", [&] {
            return turns > 20 ||
                   (std::exchange(last, result->verticalScrollBar()->maximum()) == last ? ++turns : turns = 0, false);
        });
        // Removed before the next pass, whose search for a text window could otherwise find this
        // one.
        delete result;
    }
    LoggingSystem_PopLoggingState();
}
BENCHMARK(MoveWindow)->Arg(500)->Arg(5000)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace
