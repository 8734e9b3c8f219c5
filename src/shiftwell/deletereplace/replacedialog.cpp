/*
 * Leads the references to some chosen assets to another one, as the user marks it in a graph.
 * SetAssets starts the loading; after it, OnLoaded marks the files that may follow, draws the
 * graph and asks for the replacement. The state is kept in two places: the targets in m_Marks, and
 * the decision about each referrer in its own m_nFileAction. RebuildGraph draws from both and Run
 * passes them to RunReplace, while the menu of the graph view changes them through the dialog.
 */
#include "shiftwell/deletereplace/replacedialog.h"

#include "copyrename/messagebox.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/deletereplace/deletemarks.h"
#include "shiftwell/deletereplace/replacerun.h"
#include "shiftwell/runs/namesakes.h"

#include <algorithm>
#include <QMenu>

static constexpr AssetGraphTexts_t kTexts{"tools/images/assetbrowser/reference_visualization.png",
                                          "  Loading Progress: assets loading...   ",
                                          "  Replace Complete.   "};

// The view is created before the base class of the dialog is constructed, so its constructor may
// keep the pointer but must not call the dialog yet.
CQAssetReplaceDialog::CQAssetReplaceDialog() : CQAssetGraphDialog(kTexts, new CQReplaceGraphView(this)) {}

// Takes effect only until a load context exists; later calls, and empty lists, change nothing. The
// list is a copy, so the caller's own keeps the assets that are removed here.
void CQAssetReplaceDialog::SetAssets(CUtlVector<IAsset*> assets) {
    if (assets.empty() || m_pLoadContext) return;
    const AssetType_t* type = assets.front()->GetAssetType();
    // The first asset decides: of a material, a model and another material, the model is removed
    // and both materials stay. The message appears once, however many were removed.
    if (std::erase_if(assets, [&](const IAsset* asset) { return asset->GetAssetType() != type; }))
        ShowMessageBox(this,
                       QMessageBox::Information,
                       tr("Mismatched Assets"),
                       tr("<h3>You can only replace multiple assets of the same type.  Different types "
                          "removed...<br></h3>"));
    // The host may go while the message is open, and then nothing is loaded.
    if (IsHostGone()) return;
    Load(assets, FileOp::Replace);
    setWindowTitle(tr("Replace Asset: %1").arg(GetRootName().c_str()));
}

// The marks come before the graph so that its first drawing already shows them. At least one
// replaced asset must be there, as its front is used without a check.
void CQAssetReplaceDialog::OnLoaded() {
    MarkNewReferrers();
    RebuildGraph();
    OpenRemapDialog(GetReplaced().front()); // what everybody wants first
}

// Reads the load context on each call, so it may be called only once that exists.
CUtlVector<CCopyRename_Base*> CQAssetReplaceDialog::GetReplaced() const { return GetChosenHandlers(*m_pLoadContext); }

// One choice serves every replaced asset whose extension has the same asset type as the new name,
// not only the handler for which the dialog was opened. After a cancel newName is null, and no
// target is set here.
void CQAssetReplaceDialog::OnRemapChosen(CCopyRename_Base* handler, const char* newName) {
    CQAssetGraphDialog::OnRemapChosen(handler, newName);
    const auto getType = [](const char* name) {
        return g_pAssetSystem->GetAssetTypeForExtension(GetFileExtension(name).c_str());
    };
    if (newName)
        for (CCopyRename_Base* replaced : GetReplaced())
            if (getType(newName) == getType(replaced->m_sFileName.c_str())) m_Marks.remapTargets[replaced] = newName;
    PostRebuildGraph();
}

void CQAssetReplaceDialog::RebuildGraph() {
    const CUtlVector<CCopyRename_Base*> replaced = GetReplaced();
    const CCopyRename_Base& first = *replaced.front();
    const CUtlString target = m_Marks.GetRemapTarget(first);
    ShowGraph(MakeReplaceGraph(replaced, m_Marks), FileOp::Replace);
    if (IsHostGone()) return;
    // A single asset without parents is said to have no instances, even when it has a target.
    // Otherwise the target of the first asset is named, if there is one. The note about a missing
    // content file is added to either text or stands alone; with none of them there is no caption.
    QString message;
    if (replaced.size() == 1 && first.m_Parents.IsEmpty())
        message = tr("There are NO instances of this asset.");
    else if (!target.empty())
        message = tr("Replace with: %1").arg(target.c_str());
    if (replaced.size() == 1 && first.IsContentFileMissing()) message += tr(" (Asset has NO content file.)");
    if (!message.isEmpty()) m_pView->AddCaption(message, 30);
}

// Referrers that have turned up since the last look are marked first, so that they take part in
// this run by the same rule as the others. The message about maps comes after the run and doesn't
// alter its result.
bool CQAssetReplaceDialog::Run(CopyRenameRequest_t& request) {
    MarkNewReferrers();
    const bool isOk = RunReplace(GetReplaced(), m_Marks, request, this).isOk;
    // Only a real run that has processed at least one referring map brings the message; a preview
    // doesn't, nor do maps that were not reached.
    if (request.bExecute && std::ranges::any_of(request.entries, [](const CopyRenameFileEntry_t& entry) {
            return entry.bEditOnly && entry.bProcessed && HasExtension("kmap", GetFileExtension(entry.sourceName));
        }))
        ShowMessageBox(this,
                       QMessageBox::Information,
                       tr("Maps Delayed Update"),
                       tr("<h3>Note: Maps were updated with references to (%1).  The asset browser will still show the "
                          "old references until the maps are compiled.<br>\n  </h3> ")
                           .arg(QString(GetRootName().c_str()).toHtmlEscaped()));
    return isOk;
}

// --- Marks ---

void CQAssetReplaceDialog::MarkReferrer(CCopyRename_Base* referrer, bool isMarked) {
    // The file action is the mark itself: GetChangingReferrers in the run takes only parents with
    // RemapReferences.
    referrer->m_nFileAction = isMarked ? FileOp::RemapReferences : FileOp::Keep;
    PostRebuildGraph();
}

// A parent that is itself being replaced keeps its action. Marking all also sets files of the core
// mod or of a read-only mod to Keep, even one that the user has marked singly before.
void CQAssetReplaceDialog::MarkAllReferrers(bool areMarked) {
    for (const CCopyRename_Base* replaced : GetReplaced())
        for (CCopyRename_Base* parent : replaced->m_Parents)
            if (parent->GetFileAction() != FileOp::Replace)
                MarkReferrer(parent, areMarked && !IsInCoreMod(*parent) && !IsInReadOnlyMod(*parent));
}

// Each referrer gets its default mark only once, when insert finds it new. One that the user has
// unmarked after loading therefore stays unmarked when Run calls this again. By default those are
// marked that GetFollowers names and that lie outside the core mod and read-only mods.
void CQAssetReplaceDialog::MarkNewReferrers() {
    for (const CCopyRename_Base* replaced : GetReplaced()) {
        const CUtlVector<CCopyRename_Base*> followers = GetFollowers(*replaced);
        const HandlerVisitSet mayFollow(followers.begin(), followers.end());
        for (CCopyRename_Base* parent : replaced->m_Parents)
            if (m_KnownReferrers.insert(parent).second && parent->GetFileAction() != FileOp::Replace)
                MarkReferrer(parent, mayFollow.contains(parent) && !IsInCoreMod(*parent) && !IsInReadOnlyMod(*parent));
    }
}

// --- The menu ---

CQReplaceGraphView::CQReplaceGraphView(CQAssetReplaceDialog* dialog)
    : CQMarkGraphView({18, 16, 14, 12, 10, 8}, 250), m_pReplaceDialog(dialog) {
    SetDialog(dialog);
}

void CQReplaceGraphView::FillMenu(QMenu* menu, CCopyRename_Base* handler) {
    AddNote(menu, K_UnqualifiedFileName(handler->m_sFileName).c_str(), "document_sm");
    menu->addSeparator();
    // These are box numbers, which index the handlers of the same graph. A box among them gets the
    // menu for choosing a replacement; other boxes get the one for marking a referrer.
    const std::vector<int>& chosen = m_pDialog->GetGraph().chosen;
    const bool isReplaced =
        std::ranges::any_of(chosen, [&](int box) { return m_pDialog->GetGraph().handlers[box] == handler; });
    if (isReplaced) {
        const CUtlString target = m_pDialog->GetMarks().GetRemapTarget(*handler);
        const bool hasTarget = !target.empty();
        const auto count = std::ranges::count_if(handler->m_Parents, [](const CCopyRename_Base* parent) {
            return parent->GetFileAction() == FileOp::RemapReferences;
        });
        AddNote(menu,
                hasTarget ? tr("Note: %1 parent assets will have references replaced with %2.")
                                .arg(count)
                                .arg(K_UnqualifiedFileName(target).c_str())
                          : tr("WARNING: No replacement asset set up."));
        menu->addSeparator();
        AddAction(menu,
                  hasTarget ? tr("Update replacement asset...") : tr("Select replacement asset..."),
                  "browse_sm",
                  [=, this] { m_pDialog->OpenRemapDialog(handler); });
        return;
    }

    // A single file can be marked even in a read-only mod, unlike with Select All, so the menu
    // shows an error for a marked one and only a warning for an unmarked one.
    const bool isMarked = handler->GetFileAction() == FileOp::RemapReferences;
    const QString oldName = m_pReplaceDialog->GetRootName().c_str();
    if (IsInReadOnlyMod(*handler))
        AddNote(menu,
                isMarked ? tr("Error: Read only asset - cannot replace references.") : tr("Warning: Read only asset."),
                isMarked ? "icon_error_sm" : "icon_warning_sm");
    AddNote(menu,
            isMarked ? tr("Note: References to %1 will be replaced.").arg(oldName)
                     : tr("Asset will not be modified, will continue to reference original asset."));
    menu->addSeparator();
    // The action runs after this function has returned, so it holds copies of the handler and of
    // the state that the menu showed, and sets the opposite.
    AddAction(menu,
              isMarked ? tr("Undo replacement") : tr("Replace References to %1.").arg(oldName),
              isMarked ? "undo_sm" : "arrow_right",
              [=, this] { m_pReplaceDialog->MarkReferrer(handler, !isMarked); });
    menu->addSeparator();
    AddAction(menu, tr("Select All"), "arrow_right", [this] { m_pReplaceDialog->MarkAllReferrers(true); });
    AddAction(menu, tr("Select None"), "undo_sm", [this] { m_pReplaceDialog->MarkAllReferrers(false); });
}
