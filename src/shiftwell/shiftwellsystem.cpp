#include "shiftwell/shiftwellsystem.h"

#include "curvelog/log.h"
#include "formatupdaters/datamodeltier.h"
#include "mathlib/mathlib.h"
#include "modeldoc/nodetype.h"
#include "morv0/logging.h"
#include "morv0_perproject/interfaces.h"
#include "morv0_perproject/resourcemanifests.h"
#include "movieobjects/movieobjects.h"
#include "shiftwell/batch.h"
#include "shiftwell/deletedialog.h"
#include "shiftwell/destination.h"
#include "shiftwell/ishiftwellsystem.h"
#include "shiftwell/libraries.h"
#include "shiftwell/moveunuseddialog.h"
#include "shiftwell/referencewindow.h"
#include "shiftwell/renamedialog.h"
#include "shiftwell/replacedialog.h"
#include "shiftwell/statsdialog.h"

namespace {

void OpenRenameDialog(const CUtlVector<IAsset*>& assets, bool isMove) {
    if (assets.empty()) return;
    auto* dialog = new CQRenameDialog(assets, isMove); // deletes itself
    dialog->raise();
    dialog->show();
}

template <class Dialog> void OpenGraphDialog(const CUtlVector<IAsset*>& assets) {
    auto* dialog = new Dialog; // deletes itself
    dialog->SetAssets(assets);
    dialog->raise();
    dialog->show();
}

class CShiftwellSystem final : public IShiftwellSystem {
public:
    constexpr CShiftwellSystem() = default;

    bool Connect(CreateInterfaceFn factory) override {
        ConnectInterfaceSingletons({&factory, 1});
        ConnectResourceManifests();
        ConnectDataModelTier(factory);
        g_pDataModel->AddElementClasses(g_MovieObjectClasses);
        g_pDataModel->AddElementClasses(g_CurveLogClasses);
        return true;
    }
    void Disconnect() override {
        DisconnectDataModelTier();
        DisconnectResourceManifests();
        DisconnectInterfaceSingletons();
    }
    void* QueryInterface(const char*) override { return nullptr; }
    int Init() override {
        ConVar_Register(0, GetConVarTables());
        if (const int result = InitDataModelTier(); result != 1) return result;
        MathLib_Init();
        if (!IsModelDocLibInitialized()) InitModelDocLib(); // a process has one game
        return 1;
    }
    void Shutdown() override {
        ShutdownDataModelTier();
        ConVar_Unregister();
    }
    void PreShutdown() override {}
    const AppSystemDependency_t* GetDependencies() override {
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
        ConnectResourceManifests();
    }
    bool IsSingleton() override { return true; }
    int GetBuildType() override { return 2; }

    void OpenMoveDialog(const CUtlVector<IAsset*>& assets) override { OpenRenameDialog(assets, true); }
    void OpenMoveUnusedDialog(const CUtlVector<IAsset*>& assets) override {
        if (assets.empty()) return;
        auto* dialog = new CQMoveUnusedDialog(assets); // deletes itself
        dialog->raise();
        dialog->show();
    }
    void OpenCopyDialog(const CUtlVector<IAsset*>& assets) override { OpenRenameDialog(assets, false); }
    void OpenDeleteDialog(const CUtlVector<IAsset*>& assets) override { OpenGraphDialog<CQAssetDeleteDialog>(assets); }
    void OpenReplaceDialog(const CUtlVector<IAsset*>& assets) override {
        OpenGraphDialog<CQAssetReplaceDialog>(assets);
    }
    void OpenStatsDialog(const CUtlVector<IAsset*>& assets) override {
        if (assets.empty()) return;
        auto* dialog = new CQAssetStatsDialog(assets); // deletes itself
        dialog->raise();
        dialog->show();
    }
    void OpenReferenceGraph(const CUtlVector<IAsset*>& assets) override {
        if (assets.empty()) return;
        auto* window = new CQCombinedAssetReferenceVisualization; // deletes itself
        window->ShowAsset(assets.front());
        window->raise();
        window->show();
    }

    void GetModName(CUtlString* out) override { GetContentModName(out); }
    void GetFirstContentSearchPath(CUtlString* out) override { ::GetFirstContentSearchPath(out); }
    void ComposeDestinationPaths(const CopyRenameRules_t& rules, const char* destinationName, const char* sourceName,
                                 CUtlString* outName, CUtlString* outSourcePath,
                                 CUtlString* outDestinationPath) override {
        ::ComposeDestinationPaths(rules, destinationName, sourceName, outName, outSourcePath, outDestinationPath);
    }
    void ComposeDestinationName(const CopyRenameRules_t& rules, const char* sourceName, const char* nameSuffix,
                                CUtlString* outName, CUtlString* outSourcePath,
                                CUtlString* outDestinationPath) override {
        ::ComposeDestinationName(rules, sourceName, nameSuffix, outName, outSourcePath, outDestinationPath);
    }
    void Reserved() override {}

    void CopyFixupAndCompile(CopyRenameBatch_t* batch, CopyRenameResult_t* result) override {
        ::CopyFixupAndCompile(*batch, *result);
    }
    void CopyOrMoveAssets(CopyRenameBatch_t* batch, CopyRenameResult_t* result) override {
        ::CopyOrMoveAssets(*batch, *result);
    }
};

// Exists before any code runs, and until the module is unloaded.
constinit CShiftwellSystem s_ShiftwellSystem;

} // namespace

void* GetShiftwellSystemInstance() { return static_cast<IShiftwellSystem*>(&s_ShiftwellSystem); }
