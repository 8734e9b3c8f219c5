#pragma once
// What the editor sees of this module: asset operations that keep every reference in the content valid.
//
//   auto system = static_cast<IShiftwellSystem*>(CreateInterface(SHIFTWELLSYSTEM_INTERFACE_VERSION, nullptr));
//
// All operations run on the thread of the user interface. Init answers 0 when the host lacks a file system
// (KFileSystem017) or an asset system (AssetSystem001); whatever is called all the same then refuses.

#include "iface/appsystem.h"
#include "morv0/strings.h"
#include "morv0/vector.h"
#include "shiftwell/copyrename.h"

#define SHIFTWELLSYSTEM_INTERFACE_VERSION "ShiftwellSystem_001"

class IAsset;

class IShiftwellSystem : public IAppSystem {
public:
    // Each opens a window that lives until the user closes it or the host disconnects. The first three and the graph
    // need an asset. All need a QApplication in the host, and do nothing without it but warn.
    virtual void OpenMoveDialog(const CUtlVector<IAsset*>& assets) = 0;
    virtual void OpenMoveUnusedDialog(const CUtlVector<IAsset*>& assets) = 0;
    virtual void OpenCopyDialog(const CUtlVector<IAsset*>& assets) = 0;
    virtual void OpenDeleteDialog(const CUtlVector<IAsset*>& assets) = 0;
    virtual void OpenReplaceDialog(const CUtlVector<IAsset*>& assets) = 0;
    virtual void OpenStatsDialog(const CUtlVector<IAsset*>& assets) = 0;
    virtual void OpenReferenceGraph(const CUtlVector<IAsset*>& assets) = 0; // of the first asset

    // The active mod, and its content folder.
    virtual void GetModName(CUtlString* out) = 0;
    virtual void GetFirstContentSearchPath(CUtlString* out) = 0;

    // Where `sourceName` goes when it is called `destinationName`. A source that isn't in the content has no
    // destination path: outDestinationPath is empty then.
    virtual void ComposeDestinationPaths(const CopyRenameRules_t& rules, const char* destinationName,
                                         const char* sourceName, CUtlString* outName, CUtlString* outSourcePath,
                                         CUtlString* outDestinationPath) = 0;
    // The same for the name that the rules make; `nameSuffix` follows a generated base name.
    virtual void ComposeDestinationName(const CopyRenameRules_t& rules, const char* sourceName, const char* nameSuffix,
                                        CUtlString* outName, CUtlString* outSourcePath,
                                        CUtlString* outDestinationPath) = 0;
    virtual void Reserved() = 0; // keeps the place of an operation that no caller uses

    // Copies or moves the files, rewrites the references inside them and compiles them, without a window. This only
    // knows particle systems; a batch with other files fails, though they are copied.
    virtual void CopyFixupAndCompile(CopyRenameBatch_t* batch, CopyRenameResult_t* result) = 0;

    virtual ~IShiftwellSystem() = default;

    // What the copy and move dialogs do, without a window: assets of any kind, and every file that refers to a moved
    // one is rewritten.
    virtual void CopyOrMoveAssets(CopyRenameBatch_t* batch, CopyRenameResult_t* result) = 0;
};
