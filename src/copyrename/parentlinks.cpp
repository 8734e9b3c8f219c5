// Who refers to the files of a load context.

#include "copyrename/assetscache.h"
#include "copyrename/loadcontext.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "morv0/profile.h"
#include "morv0/text.h"

#include <algorithm>

using namespace std::chrono_literals;

// Also decides by default what happens to each file. The first one to name it counts, from the root on: workers come
// upon a file in another order each time.
void CCopyRename_LoadContext::MarkFindParents() {
    m_bParentsRequested = true;
    m_pRootHandler->m_bFindParents = true;
    std::deque<CCopyRename_Base*> open{m_pRootHandler};
    HandlerVisitSet visited{m_pRootHandler};
    for (; !open.empty(); open.pop_front()) {
        const CCopyRename_Base* parent = open.front();
        for (CCopyRename_Base* child : parent->GetDirectChildren()) {
            if (!visited.insert(child).second) continue;
            open.push_back(child);
            if (child->m_bFindParents.exchange(true)) continue;
            const FileOp action = child->m_nFileAction;
            if (action == FileOp::Copy || action == FileOp::Keep || action == FileOp::Unset)
                child->m_nFileAction = parent->GetDefaultAction(child->m_sFileName);
            if (child->BelongsTo(*parent)) child->m_nReferenceKind = parent->m_nReferenceKind.load();
        }
    }
}

// Files that were only named so far are opened.
static HandlerVisitSet OpenFilesBelow(CCopyRename_Base& root) {
    HandlerVisitSet files;
    std::vector<CCopyRename_Base*> open{&root};
    while (!open.empty()) {
        CCopyRename_Base* file = open.back();
        open.pop_back();
        if (!files.insert(file).second) continue;
        if (file->m_nState == ECopyRenameState::Cached) file->m_Handlers.GetOrCreateHandler(file->m_sFileName);
        for (CCopyRename_Base* child : file->GetDirectChildren()) open.push_back(child);
    }
    return files;
}

void CCopyRename_LoadContext::AddHandlersToRoot(const CUtlVector<CCopyRename_Base*>& handlers) {
    HandlerVisitSet tree = OpenFilesBelow(*m_pRootHandler);
    for (CCopyRename_Base* handler : handlers) {
        if (tree.contains(handler)) continue;
        if (!m_pRootHandler->IsPlaceholder()) { // it would seem to refer to them
            CCopyRename_Base* asset = std::exchange(m_pRootHandler, m_pHandlers->MakePlaceholder("Multiple Assets:"));
            m_pRootHandler->AddChild(asset);
        }
        tree.merge(OpenFilesBelow(*handler));
        m_pRootHandler->AddChild(handler);
        m_pRootHandler->m_nState = ECopyRenameState::Listed;
        m_pRootHandler->m_bFindParents = false;
    }
    m_bParentsRequested = false;
}

// Other programs save files while a window is open. Without `cache`, which copies don't need, the disk is asked.
static bool HasChangedSince(const CCopyRename_Base& file, CAssetsCache* cache, HandlerVisitSet& visited) {
    if (!visited.insert(&file).second) return false;
    const bool wasRead = file.m_nState >= ECopyRenameState::Listed && file.m_nFileTime >= 0 && !file.IsBitmap();
    const CacheFile_t* entry = cache && wasRead ? cache->FindEntryOrNull(file.m_sFileName) : nullptr;
    if (wasRead && (entry ? entry->canRefer : !cache)) {
        const int64_t time =
            entry ? entry->fileTime : g_pFullFileSystem->GetFileTime(file.m_sContentPath.c_str(), nullptr);
        // The run has to say that one which was to go elsewhere has disappeared.
        const FileOp action = file.GetFileAction();
        if (time == 0 && (action == FileOp::Move || action == FileOp::Copy)) return false;
        if (time != file.m_nFileTime || file.m_bListingFailed ||
            (entry && entry->contentChange > file.m_nContentChange))
            return true;
    }
    // Models take over the materials of their scenes and prefabs.
    return (file.IsMaterialOrModel() || file.m_Kind.LendsMaterials()) &&
           std::ranges::any_of(file.GetDirectChildren(), [&](const CCopyRename_Base* child) {
               return child->m_Kind.LendsMaterials() && HasChangedSince(*child, cache, visited);
           });
}

using Files = CUtlVector<CCopyRename_Base*>;

// False when the user has stopped it.
static bool LoadWithProgress(CCopyRename_LoadContext& context, int count,
                             const std::function<CCopyRename_Base*(int)>& begin) {
    int begun = 0;
    CCopyRename_Base* last = nullptr;
    const auto next = [&] { return begun == count ? nullptr : last = begin(begun++); };
    const auto report = [&] {
        context.SetProgressCounts(begun, count);
        if (last) context.SetProgressText(K_UnqualifiedFileName(last->m_sFileName));
    };
    return context.LoadFiles(next, report);
}

// Reads the files again that other programs have saved, and adds them to the list.
static bool ReloadChangedFiles(CCopyRename_LoadContext& context, CAssetsCache* cache, Files& files) {
    for (CCopyRename_Base* handler : context.GetAllHandlers())
        if (HandlerVisitSet visited; HasChangedSince(*handler, cache, visited)) files.push_back(handler);
    // Models wait for prefabs that are begun, and both for scenes.
    std::ranges::stable_sort(files, std::greater(), [](const CCopyRename_Base* file) {
        return file->m_Kind.LendsMaterials() + file->IsDCCFile();
    });
    const bool isLoaded = LoadWithProgress(
        context, files.Count(), [&](int i) { return context.GetHandlers().Reload(files[i]), files[i]; });
    for (const CCopyRename_Base* file : files)
        for (CCopyRename_Base* child : file->GetDirectChildren())
            if (file->m_bFindParents && !child->m_bFindParents) child->m_nFileAction = FileOp::Keep; // nobody was asked
    return isLoaded;
}

// Loads who refers to a file that leaves its place, and adds them to the list. Nobody else has to be followed.
static bool LoadReferrers(CCopyRename_LoadContext& context, Files& files) {
    CUtlOrderedSet<CUtlString> names;
    const auto leavesPlace = [](const CCopyRename_Base* file) {
        const FileOp action = file->GetFileAction();
        return action != FileOp::Keep && action != FileOp::Copy && action != FileOp::Unset;
    };
    const auto addReferrers = [&](const CCopyRename_Base& file) {
        for (const CUtlString& name : GetAssetsCache().GetReferrers(file.m_sFileName)) {
            const CCopyRename_Base* known = context.FindHandler(name);
            if (!known || known->m_nState == ECopyRenameState::Cached) names.Add(name); // others may only have named it
        }
    };
    const auto follow = [&](const CCopyRename_Base& file) {
        if (leavesPlace(&file)) addReferrers(file);
    };
    const auto loadNames = [&] {
        return LoadWithProgress(context, names.Count(), [&](int i) {
            return files.emplace_back(context.GetHandlers().GetOrCreateHandler(names[i]).handler);
        });
    };
    for (const CCopyRename_Base* handler : context.GetAllHandlers()) {
        if (!handler->m_bFindParents) continue;
        follow(*handler);
        for (const CCopyRename_Base* file : handler->GetDirectAdditionalFiles()) follow(*file);
    }
    if (!loadNames()) return false;
    // Scenes may get new names of materials, which those who show them must know.
    names.RemoveAll();
    for (const CCopyRename_Base* handler : context.GetAllHandlers())
        if (handler->m_bMaterialsListed && std::ranges::any_of(handler->GetDirectChildren(), leavesPlace))
            addReferrers(*handler);
    return loadNames();
}

// Tells each file who refers to it.
void CCopyRename_LoadContext::LinkParents() const {
    const Files all = GetAllHandlers();
    for (CCopyRename_Base* parent : all) {
        parent->m_Parents.RemoveAll();
        for (CCopyRename_Base* file : parent->GetDirectAdditionalFiles()) file->m_Parents.RemoveAll();
    }
    for (CCopyRename_Base* parent : all) {
        for (CCopyRename_Base* child : parent->GetDirectChildren()) {
            child->m_Parents.Add(parent);
            if (child->m_nFileAction == FileOp::Unset)
                child->m_nFileAction = parent->GetDefaultAction(child->m_sFileName);
        }
        for (CCopyRename_Base* file : parent->GetDirectAdditionalFiles()) {
            file->m_Parents.Add(parent);
            // One that was chosen by itself has another handler.
            if (CCopyRename_Base* chosen = FindHandler(file->m_sFileName)) chosen->m_Parents.Add(parent);
        }
    }
}

void CCopyRename_LoadContext::UpdateParentLinks() {
    const ToolsStallMonitorScope stallMonitor("UpdateParentLinks", 5000ms);
    m_bAbort = false;
    Msg("ZURE UpdateParentLinks\n");
    SetProgressTitle("Load parent assets");

    // What else the files name that are read here is of no interest.
    m_pHandlers->SetOpenRule([](const std::string&) { return false; });
    Files files;
    const bool isLoaded = ReloadChangedFiles(*this, &GetAssetsCache(), files) && LoadReferrers(*this, files);
    m_pHandlers->SetOpenRule(nullptr);
    SetProgressCounts(0, 0);
    if (!isLoaded) return;

    for (CCopyRename_Base* file : files) file->UpdateState();
    LinkParents();
    CancelLoading();
}

void CCopyRename_LoadContext::ReloadSavedFiles() {
    m_bAbort = false;
    m_pHandlers->SetOpenRule([](const std::string&) { return false; });
    Files files;
    const bool isLoaded = ReloadChangedFiles(*this, nullptr, files);
    m_pHandlers->SetOpenRule(nullptr);
    if (!isLoaded) return;
    for (CCopyRename_Base* file : files) file->UpdateState();
    CancelLoading();
}
