/*
 * Implements the module's IShiftwellSystem: it connects to the host, starts the libraries, opens
 * the dialogs and runs batches. Opening a window, telling a name and running a batch go through
 * PrepareOperation first, which follows the host into another workspace and answers what is
 * missing. If something is, no window opens and a warning is logged, names and paths come back
 * empty, and a batch fails with the reason in its report. Init relies on the interfaces that
 * Connect has fetched. What is cached for a workspace is dropped when another one is opened, and
 * at the last Disconnect.
 */
#include "shiftwell/shiftwellsystem.h"

#include "animgraph/debug/labelleddebughelper.h"
#include "copyrename/assetscache.h"
#include "copyrename/hostconnection.h"
#include "copyrename/shaderdefaults.h"
#include "curvelog/log.h"
#include "formatupdaters/datamodeltier.h"
#include "iface/globals.h"
#include "mapdoc/alltypes/alltypes.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/mapassetclasses.h"
#include "mapdoc/openmaps.h"
#include "mathlib/mathlib.h"
#include "modeldoc/nodetype.h"
#include "morv0/logging.h"
#include "morv0_perproject/interfaces.h"
#include "morv0_perproject/resourcemanifests.h"
#include "movieobjects/movieobjects.h"
#include "shiftwell/deletereplace/deletedialog.h"
#include "shiftwell/deletereplace/replacedialog.h"
#include "shiftwell/ishiftwellsystem.h"
#include "shiftwell/libraries.h"
#include "shiftwell/referencegraph/referencewindow.h"
#include "shiftwell/rename/renamedialog.h"
#include "shiftwell/runs/batch.h"
#include "shiftwell/runs/codereferences.h"
#include "shiftwell/runs/destination.h"
#include "shiftwell/statistics/statsdialog.h"
#include "shiftwell/usage/moveunuseddialog.h"
#include "shiftwell/widgets/imagecache.h"
#include "shiftwell/widgets/openwindows.h"
#include "texturesource/texturesource.h"

#include <QApplication>
#include <QThread>

namespace {

// An asset that was deleted since the user chose it may come as null.
CUtlVector<IAsset*> WithoutNulls(CUtlVector<IAsset*> assets) {
    // The parameter is a copy, so the caller's list keeps its nulls.
    std::erase(assets, nullptr);
    return assets;
}

// What no operation can do without; "" when the host has offered all of it.
CUtlString FindWhatIsMissing() {
    if (!g_pFullFileSystem) return "The host offers no file system (KFileSystem017).";
    if (!g_pAssetSystem) return "The host offers no asset system (AssetSystem001).";
    return "";
}

// The next workspace may have files of the same names.
void ForgetWorkspace() {
    CloseAllWindows();
    ForgetAssetsCache();
    ForgetMovedResources();
    ForgetModuleManifests();
    ForgetShaderDefaults();
    ForgetMapAssetClasses();
    GetImageCache().Flush();
}

// Which entities maps can have, and what their keys refer to.
bool s_bHasGameData = false;
// The flag tells FollowHost to do this again for another workspace. Shutdown clears it, after
// which a change of workspace loads nothing here.
void LoadGameData() {
    GetEditorOptions().Init();
    GetEditorOptions().SetShowGameObjectsOnly(true); // there is no editor whose own objects one would look for
    s_bHasGameData = true;
}

// That of the windows, or any without a QApplication.
bool IsInMainThread() {
    const QCoreApplication* application = QCoreApplication::instance();
    return !application || application->thread() == QThread::currentThread();
}

// The host may have opened another workspace since the last operation, or its first one. In another thread, the windows
// of the old one have to close first: moves are cancelled until then.
void FollowHost() {
    // Returning only puts the change off: the next operation asks again, and makes the change once
    // it runs in the main thread or no window is open.
    if (!HasHostChangedWorkspace() || (HasOpenWindows() && !IsInMainThread())) return;
    OpenHostWorkspace();
    ForgetWorkspace();
    // Last, when the new workspace is open and the caches of the old one are empty. Before Init
    // there is nothing to load again.
    if (s_bHasGameData) LoadGameData();
}

// For the begin of every operation. Answers what is missing.
CUtlString PrepareOperation() {
    FollowHost();
    return FindWhatIsMissing();
}

bool CanOpenWindows() {
    const bool hasApplication = qobject_cast<QApplication*>(QCoreApplication::instance());
    // The order matters: PrepareOperation may close windows, so it is only reached when there is a
    // QApplication and this is its thread. A plain QCoreApplication fails the cast, and so does
    // null.
    const CUtlString problem = !hasApplication ? "Windows need a QApplication, and the host has none."
                               : !IsInMainThread()
                                   ? "Windows can only be opened in the thread of the host's QApplication."
                                   : PrepareOperation();
    if (!problem.empty()) Warning("No window was opened. %s\n", problem.c_str());
    return problem.empty();
}

template <class Dialog> void OpenGraphDialog(const CUtlVector<IAsset*>& assets) {
    if (!CanOpenWindows()) return;
    // The window comes up even if no asset is left, unlike in OpenAssetDialog.
    auto* dialog = new Dialog;
    OpenWindow(dialog);
    dialog->SetAssets(WithoutNulls(assets)); // which may have something to say
}

// Opens the window unless there are no assets.
template <class Dialog> void OpenAssetDialog(const CUtlVector<IAsset*>& handles, auto... arguments) {
    // Nulls go first, so a list of nothing but nulls counts as empty. It then ends here without a
    // warning, as CanOpenWindows isn't asked.
    const CUtlVector<IAsset*> assets = WithoutNulls(handles);
    if (!assets.empty() && CanOpenWindows()) OpenWindow(new Dialog(assets, arguments...));
}

// Whether names and paths can be told. They are empty otherwise.
bool CanTell(auto*... answers) {
    // No warning is given here, unlike in CanOpenWindows: the caller sees only the empty strings.
    if (PrepareOperation().empty()) return true;
    (answers->clear(), ...);
    return false;
}

// Runs a batch, also for those who don't want its report.
void RunBatch(void (*run)(const CopyRenameBatch_t& batch, CopyRenameResult_t& result), const CopyRenameBatch_t& batch,
              CopyRenameResult_t& result) {
    CBufferString unread;
    // A batch gets a report to write to in any case: the caller's own or, without one, a buffer
    // that is dropped at the end. With the file system missing, FailBatch gets "The host offers no
    // file system (KFileSystem017). Nothing was changed."
    CopyRenameResult_t reported{.report = result.report ? result.report : &unread};
    if (const CUtlString problem = PrepareOperation(); problem.empty())
        run(batch, reported);
    else
        FailBatch(reported, problem + " Nothing was changed.");
    // The text needs no copying, as reported points to the caller's own buffer. Only these two are
    // separate.
    result.bSuccess = reported.bSuccess;
    result.nFixedUp = reported.nFixedUp;
}

class CShiftwellSystem final : public IShiftwellSystem {
public:
    // The constinit object below needs a constexpr constructor.
    constexpr CShiftwellSystem() = default;

    bool Connect(CreateInterfaceFn factory) override {
        ConnectInterfaceSingletons({&factory, 1});
        // The depth is read after connecting here and before disconnecting in Disconnect, so 1
        // means the first Connect and the last Disconnect. Later ones only follow a host that has
        // changed its workspace.
        if (GetConnectDepth() == 1)
            OpenHostWorkspace();
        else
            FollowHost();
        ConnectResourceManifests();
        ConnectDataModelTier(factory);
        g_pDataModel->AddElementClasses(g_MovieObjectClasses);
        g_pDataModel->AddElementClasses(g_CurveLogClasses);
        g_pDataModel->AddElementClasses(g_TextureSourceClasses);
        return true;
    }
    void Disconnect() override {
        if (GetConnectDepth() == 1) {
            // The workspace is closed while the interfaces are still connected. The calls after
            // this block undo those of Connect in reverse order.
            ForgetWorkspace();
            CloseHostWorkspace();
            WithdrawSharedDebugRenderer();
        }
        DisconnectDataModelTier();
        DisconnectResourceManifests();
        DisconnectInterfaceSingletons();
    }
    void* QueryInterface(const char*) override { return nullptr; }
    // Returns 1 when all has started, 0 when an interface is missing, and otherwise the result of
    // InitDataModelTier.
    int Init() override {
        if (const CUtlString problem = PrepareOperation(); !problem.empty()) {
            Warning("Shiftwell can't start. %s\n", problem.c_str());
            return 0;
        }
        ConVar_Register(0, GetConVarTables());
        if (const int result = InitDataModelTier(); result != 1) return result;
        MathLib_Init();
        if (!IsModelDocLibInitialized()) InitModelDocLib(); // a process has one game
        InitMapDocLib(GetAllMapTypes());
        LoadGameData();
        return 1;
    }
    void Shutdown() override {
        s_bHasGameData = false;
        ShutdownDataModelTier();
        ConVar_Unregister();
    }
    void PreShutdown() override {}
    const AppSystemDependency_t* GetDependencies() override {
        // Static, so that the returned pointer stays valid. The pair of nulls ends the list.
        static constexpr AppSystemDependency_t dependencies[] = {
            {"assetsystem", "AssetSystem001"},
            {"filesystem", "KFileSystem017"},
            {"modeldocutils", "ModelDocUtils001"},
            {nullptr, nullptr},
        };
        return dependencies;
    }
    int GetTier() override { return 3; }
    void Reconnect(CreateInterfaceFn factory, const char* versionName) override {
        ReconnectInterfaceSingletons(factory, versionName);
        FollowHost();
        ConnectResourceManifests();
    }
    bool IsSingleton() override { return true; }
    int GetBuildType() override { return 2; }

    void OpenMoveDialog(const CUtlVector<IAsset*>& assets) override { OpenAssetDialog<CQRenameDialog>(assets, true); }
    void OpenMoveUnusedDialog(const CUtlVector<IAsset*>& assets) override {
        OpenAssetDialog<CQMoveUnusedDialog>(assets);
    }
    void OpenCopyDialog(const CUtlVector<IAsset*>& assets) override { OpenAssetDialog<CQRenameDialog>(assets, false); }
    void OpenDeleteDialog(const CUtlVector<IAsset*>& assets) override { OpenGraphDialog<CQAssetDeleteDialog>(assets); }
    void OpenReplaceDialog(const CUtlVector<IAsset*>& assets) override {
        OpenGraphDialog<CQAssetReplaceDialog>(assets);
    }
    void OpenStatsDialog(const CUtlVector<IAsset*>& assets) override {
        // Opens even without assets, unlike the dialogs of OpenAssetDialog.
        if (CanOpenWindows()) OpenWindow(new CQAssetStatsDialog(WithoutNulls(assets)));
    }
    void OpenReferenceGraph(const CUtlVector<IAsset*>& handles) override {
        const CUtlVector<IAsset*> assets = WithoutNulls(handles);
        if (assets.empty() || !CanOpenWindows()) return;
        auto* window = new CQCombinedAssetReferenceVisualization;
        // The window is given one asset, the first that isn't null; the others are ignored.
        window->ShowAsset(assets.front());
        OpenWindow(window);
    }

    void GetModName(CUtlString* out) override {
        if (CanTell(out)) GetContentModName(out);
    }
    void GetFirstContentSearchPath(CUtlString* out) override {
        // Without the "::", the method would call itself without end.
        if (CanTell(out)) ::GetFirstContentSearchPath(out);
    }
    void ComposeDestinationPaths(const CopyRenameRules_t& rules, const char* destinationName, const char* sourceName,
                                 CUtlString* outName, CUtlString* outSourcePath,
                                 CUtlString* outDestinationPath) override {
        if (CanTell(outName, outSourcePath, outDestinationPath))
            ::ComposeDestinationPaths(rules, destinationName, sourceName, outName, outSourcePath, outDestinationPath);
    }
    void ComposeDestinationName(const CopyRenameRules_t& rules, const char* sourceName, const char* nameSuffix,
                                CUtlString* outName, CUtlString* outSourcePath,
                                CUtlString* outDestinationPath) override {
        if (CanTell(outName, outSourcePath, outDestinationPath))
            ::ComposeDestinationName(rules, sourceName, nameSuffix, outName, outSourcePath, outDestinationPath);
    }
    void Reserved() override {}

    void CopyFixupAndCompile(CopyRenameBatch_t* batch, CopyRenameResult_t* result) override {
        RunBatch(&::CopyFixupAndCompile, *batch, *result);
    }
    void CopyOrMoveAssets(CopyRenameBatch_t* batch, CopyRenameResult_t* result) override {
        RunBatch(&::CopyOrMoveAssets, *batch, *result);
    }
};

// Exists before any code runs, and until the module is unloaded.
constinit CShiftwellSystem s_ShiftwellSystem;

} // namespace

// The cast fixes which address becomes the void*: callers have to turn it back into an
// IShiftwellSystem*, and no other type.
void* GetShiftwellSystemInstance() { return static_cast<IShiftwellSystem*>(&s_ShiftwellSystem); }
