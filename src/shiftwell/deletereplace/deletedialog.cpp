/*
 * Adds the rules of deletion to the loading and running of CQAssetGraphDialog. Chosen files wait
 * in m_NewlyMarked until their referrers are loaded; OnLoaded then lets MarkOrphans spread the
 * deletion from them and draws the graph. MarkForDelete sends further files through the same
 * cycle, while Keep and a chosen remap target change marks and queue a rebuild. Run checks the
 * marks once more against the current references before it passes them to RunDelete.
 */
#include "shiftwell/deletereplace/deletedialog.h"

#include "copyrename/nestedloop.h"
#include "shiftwell/deletereplace/deletemarks.h"
#include "shiftwell/deletereplace/deleterun.h"
#include "shiftwell/deletereplace/deleteview.h"
#include "shiftwell/runs/loadstep.h"

static constexpr AssetGraphTexts_t kTexts{
    "tools/images/common/delete.png", "  Loading Progress: 1 asset loading...   ", "  Delete Complete.   "};
static constexpr int kNameTop = 8, kMessageTop = 87;

CQAssetDeleteDialog::CQAssetDeleteDialog() : CQAssetGraphDialog(kTexts, new CQDeleteGraphView(this)) {}

void CQAssetDeleteDialog::SetAssets(const CUtlVector<IAsset*>& assets) {
    if (assets.empty()) return;
    Load(assets, FileOp::Delete);
    setWindowTitle(tr("Delete Asset: %1").arg(GetRootName().c_str()));
    // Still in time for OnLoaded, which needs this list: Load merely queues its first step, so
    // nothing has been loaded when it returns.
    m_NewlyMarked = GetChosenHandlers(*m_pLoadContext);
}

void CQAssetDeleteDialog::OnLoaded() {
    MarkOrphans(m_NewlyMarked, m_Marks);
    m_NewlyMarked.clear();
    RebuildGraph();
}

void CQAssetDeleteDialog::MarkForDelete(const CUtlVector<CCopyRename_Base*>& handlers) {
    for (CCopyRename_Base* handler : handlers) {
        handler->m_nFileAction = FileOp::Delete;
        // From now on this is the user's own mark, so KeepNeededOrphans won't take it back when a
        // referrer turns up.
        m_Marks.autoMarked.erase(handler);
    }
    // Appended rather than assigned, because files marked earlier may still be waiting for
    // OnLoaded.
    m_NewlyMarked.insert(m_NewlyMarked.end(), handlers.begin(), handlers.end());
    m_pLoadContext->AddHandlersToRoot(handlers);
    ContinueLoad();
}

void CQAssetDeleteDialog::Keep(CCopyRename_Base* handler) {
    KeepWithChildren(handler, m_Marks);
    PostRebuildGraph();
}

void CQAssetDeleteDialog::OnRemapChosen(CCopyRename_Base* handler, const char* newName) {
    CQAssetGraphDialog::OnRemapChosen(handler, newName);
    // Null means that no name was chosen. The base class has put the dialog away by then, and the
    // marks stay as they are.
    if (!newName) return;
    m_Marks.remapTargets[handler] = newName;
    // References are about to lead to this file, so a mark that MarkOrphans gave it is undone. One
    // set by the user remains.
    if (CCopyRename_Base* target = m_pLoadContext->FindHandler(newName)) KeepOrphan(target, m_Marks);
    PostRebuildGraph();
}

void CQAssetDeleteDialog::RebuildGraph() {
    const CCopyRename_Base& root = *m_pLoadContext->GetRootHandler();
    setWindowTitle(tr("Delete Asset Tree: %1").arg(GetRootName().c_str()));
    ShowGraph(MakeDeleteGraph(GetChosenHandlers(*m_pLoadContext), m_Marks), FileOp::Delete);
    // ShowGraph may have shown a message box, and the host may have gone while it was open. This
    // is asked before root is used again.
    if (IsHostGone()) return;
    m_pView->AddCaption(root.m_sFileName.c_str(), kNameTop);
    // A placeholder stands above several chosen files, so remarks about a single asset don't apply
    // to it.
    if (root.IsPlaceholder()) return;
    QString message;
    if (root.m_Parents.IsEmpty()) message += tr("There are NO instances of this asset.");
    if (root.IsContentFileMissing()) message += tr(" (Asset has NO content file.)");
    if (!message.isEmpty()) m_pView->AddCaption(message, kMessageTop);
}

bool CQAssetDeleteDialog::Run(CopyRenameRequest_t& request) {
    // What was marked stays in sight when the files above it have been saved without naming it any more.
    const size_t chosen = GetChosenHandlers(*m_pLoadContext).size();
    CUtlVector<CCopyRename_Base*> marked;
    for (CCopyRename_Base* handler : m_pLoadContext->GetAllHandlers())
        if (handler->GetFileAction() == FileOp::Delete) marked.push_back(handler);
    m_pLoadContext->AddHandlersToRoot(marked);
    if (!WaitForLoading(*m_pLoadContext)) return false;
    // KeepNeededOrphans comes first because it changes marks and must run in any case; behind the
    // comparison it could be skipped. Either condition means that the graph on screen no longer
    // matches what will be deleted.
    if (KeepNeededOrphans(*m_pLoadContext, m_Marks) || GetChosenHandlers(*m_pLoadContext).size() != chosen)
        PostRebuildGraph();
    return RunDelete(GetChosenHandlers(*m_pLoadContext), m_Marks, request, this).isOk;
}
