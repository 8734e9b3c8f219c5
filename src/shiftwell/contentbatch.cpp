// Builds the same request as the copy and move dialogs, from a plain list of assets.

#include "copyrename/assetscache.h"
#include "copyrename/loadcontext.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/batch.h"
#include "shiftwell/codereferences.h"
#include "shiftwell/loadstep.h"
#include "shiftwell/renamerun.h"

#include <algorithm>

namespace {

// The files of the batch, and those that belong to them, such as the mip images of a picture.
void AddFiles(CopyRenameRequest_t& request, const CopyRenameBatch_t& batch, CCopyRename_LoadContext& context) {
    // Starting from Keep everywhere means that afterwards just the batch's files and their linked
    // children carry Move or Copy. AddReferrers depends on that to tell moved parents from staying
    // ones.
    for (CCopyRename_Base* handler : context.GetAllHandlers()) handler->m_nFileAction = FileOp::Keep;
    for (const CopyRenameFileBase_t& file : batch.entries) {
        CopyRenameFileEntry_t entry{file};
        // The context was made from the assets of this same batch, which is why a handler is
        // expected for each source name.
        entry.handler = context.FindHandler(file.sourceName);
        entry.handler->m_nFileAction = file.bMove ? FileOp::Move : FileOp::Copy;
        request.entries.push_back(entry);
        for (CCopyRename_Base* child : entry.handler->GetDirectChildren()) {
            // Children that are merely referred to stay where they are; linked ones travel along,
            // provided that they have a content file.
            if (!child->IsLinked() || child->IsContentFileMissing()) continue;
            // Copying the parent's entry passes on bMove and whatever else the batch set for it.
            // Names, paths and handler are then replaced, with the destination derived from the
            // parent's new name.
            CopyRenameFileEntry_t linked = entry;
            linked.sourceName = child->m_sFileName;
            linked.sourcePath = child->m_sContentPath;
            linked.destinationName = child->GetLinkedFileName(file.destinationName.c_str());
            linked.destinationPath = child->GetLinkedFileName(file.destinationPath.c_str());
            linked.handler = child;
            child->m_nFileAction = entry.handler->GetFileAction();
            request.entries.push_back(linked);
        }
    }
}

// All other files that refer to a moved one. They get handlers of their own in `referrers`, since a file that is copied
// may be among them: then its original changes too.
void AddReferrers(CopyRenameRequest_t& request, CCopyRename_LoadContext& referrers) {
    // The parents are gathered before any entry is appended, because growing request.entries
    // inside a loop over it would invalidate that loop. The handlers list takes in copied files
    // too, while parents are looked up for moved ones alone.
    CUtlVector<CCopyRename_Base*> handlers;
    HandlerList parents;
    for (const CopyRenameFileEntry_t& entry : request.entries) {
        handlers.push_back(entry.handler);
        if (!entry.bMove) continue;
        // A parent that moves has its own entry from AddFiles already, and a placeholder is no
        // file that could be edited. A copied parent passes, since its original still names the
        // old place.
        for (CCopyRename_Base* parent : entry.handler->m_Parents)
            if (parent->GetFileAction() != FileOp::Move && !parent->IsPlaceholder()) parents.Add(parent);
    }
    for (const CCopyRename_Base* parent : parents) {
        CopyRenameFileEntry_t entry;
        entry.handler = referrers.CloneHandler(*parent);
        entry.handler->PruneToMovedChildren(handlers);
        // Source and destination are the same, as the file stays in place and just its references
        // are edited.
        entry.sourceName = entry.destinationName = parent->m_sFileName;
        entry.sourcePath = entry.destinationPath = parent->m_sContentPath;
        entry.bEditOnly = true;
        request.entries.push_back(entry);
    }
}

} // namespace

void CopyOrMoveAssets(const CopyRenameBatch_t& batch, CopyRenameResult_t& result) {
    // Set before anything can go wrong, so that each early return leaves a failure with nothing
    // fixed up. The caller must have set result.report, because fail and the end of the function
    // append to it.
    result.bSuccess = false;
    result.nFixedUp = 0;
    const auto fail = [&](const std::string& problem) {
        result.report->Append("<font color=red>ERROR: " + problem + " Nothing was changed.</font><br>\n");
    };
    CUtlVector<IAsset*> assets;
    for (const CopyRenameFileBase_t& entry : batch.entries) {
        assets.push_back(g_pAssetSystem->FindAsset(entry.sourceName.c_str()));
        // All names are looked up before loading begins, so a single unknown asset refuses the
        // whole batch.
        if (!assets.back()) return fail("There is no asset " + entry.sourceName + ".");
    }
    const bool moves = std::ranges::any_of(batch.entries, &CopyRenameFileBase_t::bMove);

    // Entries made by AddReferrers point to handlers cloned through referrers, so it has to live
    // until the run is over, just like context.
    CCopyRename_LoadContext context(assets), referrers("");
    LoadStep step;
    while ((step = ContinueLoading(context)) == LoadStep::Loading) {
    }
    CopyRenameRequest_t request{batch, {}, {}};
    if (step == LoadStep::Ready) AddFiles(request, batch, context);
    if (step == LoadStep::Ready && moves) {
        // A copy leaves existing references valid, so this is for moves alone. The order matters:
        // the cache is brought up to date, then the parent links are refreshed, and then
        // AddReferrers reads them. With a stale cache a referrer could be missed and go on naming
        // the old place.
        GetModuleManifests();
        GetAssetsCache().UpdateCacheWithUI(nullptr);
        if (!GetAssetsCache().IsUpToDate()) return fail("It is not known which files refer to the assets.");
        context.UpdateParentLinks();
        AddReferrers(request, referrers);
    }
    if (!context.GetRootHandler()) return fail("Loading was stopped.");

    CAssetRun run(moves ? AssetRunKind::Move : AssetRunKind::Copy, request, nullptr);
    ProcessRenameRequest(run, request);
    run.Finish();
    result.report->Append(run.m_Report);
    result.bSuccess = run.IsOk();
    result.nFixedUp = run.GetDoneCount();
}
