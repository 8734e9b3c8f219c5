// Windows on a content of 100,000 assets in 1,000 folders, whose dependency cache is up to date. All of them refer to
// one shared image, and to two others. What is measured is the time until a window can be used.

#include "copyrename/assetscache.h"
#include "copyrename/messagebox.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "shiftwell/deletereplace/deletedialog.h"
#include "shiftwell/referencegraph/referencewindow.h"
#include "shiftwell/usage/moveunuseddialog.h"
#include "standin/testworkspace.h"

#include <benchmark/benchmark.h>
#include <QApplication>
#include <QCheckBox>
#include <QTreeView>

namespace {

constexpr int kAssets = 100'000;

// The last three digits choose the folder, so each of the 1,000 holds 100 assets: asset 12345 is
// data/345/12345.kdata.
CUtlString Name(int asset) { return CUtlString::CreateFormatted("data/%03d/%d.kdata", asset % 1000, asset); }

struct Content : TestWorkspace {
    Content() : TestWorkspace{{"content/village/shared.tga", ""}} {
        // Message boxes are answered at once, so none waits for a click.
        g_MessageBoxAnswer = [](const QString&, const QString&) { return QMessageBox::Ok; };
        for (int i = 0; i < kAssets; ++i) {
            std::string text = "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                               "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n{\n"
                               "a = resource:\"shared.tga\"\n";
            // The assets form a binary tree: 0 refers to 1 and 2, 1 refers to 3 and 4. So asset 0
            // reaches all others, and those from 50,000 on refer only to the image.
            for (int child : {2 * i + 1, 2 * i + 2})
                if (child < kAssets)
                    text += CUtlString::CreateFormatted("r%d = resource:\"%s\"\n", child, Name(child).c_str());
            Write("content/village/" + Name(i), text + "}\n");
        }
        // The workspace is opened again once the files are written, and then the dependency cache
        // is filled, all before anything is timed.
        Reopen();
        GetAssetsCache().UpdateCacheWithUI(nullptr);
    }
};

// The logs go nowhere, and neither do the windows.
bool Silence() {
    LoggingSystem_PushLoggingState();
    qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
    // Has to be set before the application object is made, since Qt chooses its platform there.
    return qputenv("QT_QPA_PLATFORM", "offscreen");
}

const Content& GetContent() {
    // The statics are made in this order on the first call: silence, then the application, then
    // the content, whose cache update may show windows. The argument count is static too, because
    // QApplication keeps a reference to it.
    [[maybe_unused]] static const bool isSilent = Silence();
    static int argumentCount = 0;
    static QApplication application(argumentCount, nullptr);
    static const Content content;
    return content;
}

IAsset* Find(const CUtlString& name) {
    // Makes sure that the content exists before the asset system is asked.
    GetContent();
    return g_pAssetSystem->FindAsset(name.c_str());
}

void Finish(QWidget& window) {
    // The windows passed here are local variables, so Qt mustn't delete them on closing.
    window.setAttribute(Qt::WA_DeleteOnClose, false);
    window.show();
    QApplication::processEvents();
    // Grabbing paints the window, so layout and drawing are part of the time.
    window.grab();
}

void UnusedAssets(benchmark::State& state) {
    IAsset* map = Find(Name(0));
    for (auto _ : state) {
        CQMoveUnusedDialog dialog({map});
        Finish(dialog);
        // The root uses all 100,000 assets and the shared image, so a complete analysis lists more
        // than kAssets entries.
        if (dialog.GetUsage().used->GetEntries().Count() <= kAssets) state.SkipWithError("not analysed");
    }
}
BENCHMARK(UnusedAssets)->Unit(benchmark::kMillisecond);

void FullAssetTree(benchmark::State& state) {
    CQMoveUnusedDialog dialog({Find(Name(0))});
    Finish(dialog);
    auto* check = dialog.findChild<QCheckBox*>();
    for (auto _ : state) {
        check->setChecked(true);
        dialog.grab();
        // Unticking only prepares the next pass, so it isn't timed.
        state.PauseTiming();
        check->setChecked(false);
        state.ResumeTiming();
    }
}
BENCHMARK(FullAssetTree)->Unit(benchmark::kMillisecond);

void ReferenceGraph(benchmark::State& state) {
    IAsset* asset = Find(Name(int(state.range(0))));
    size_t boxes = 0;
    for (auto _ : state) {
        CQCombinedAssetReferenceVisualization window;
        window.ShowAsset(asset);
        Finish(window);
        boxes = window.GetGraph().boxes.size();
    }
    state.counters["boxes"] = double(boxes);
}
// The argument is a place in the tree. Asset 20 has 9, 4, 1 and 0 above it, while 0 has nothing
// above and all the others below.
BENCHMARK(ReferenceGraph)->Arg(1000)->Arg(20)->Arg(0)->Unit(benchmark::kMillisecond);

void DeleteShared(benchmark::State& state) {
    IAsset* asset = Find("shared.tga");
    for (auto _ : state) {
        CQAssetDeleteDialog dialog;
        dialog.SetAssets({asset});
        dialog.setAttribute(Qt::WA_DeleteOnClose, false);
        // The graph isn't there yet when the dialog is shown. Events are processed until it has
        // boxes, and that wait is what is measured.
        dialog.show();
        while (dialog.GetGraph().boxes.empty()) QApplication::processEvents();
        dialog.grab();
    }
}
BENCHMARK(DeleteShared)->Unit(benchmark::kMillisecond)->Iterations(1);

} // namespace
