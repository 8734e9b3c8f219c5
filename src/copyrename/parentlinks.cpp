// Who refers to the files of a load context.

#include "copyrename/assetscache.h"
#include "copyrename/loadcontext.h"
#include "morv0/logging.h"
#include "morv0/profile.h"
#include "morv0/text.h"

using namespace std::chrono_literals;

// Also decides by default what happens to each file. The first one to name it counts, from the root on: workers come
// upon a file in another order each time.
void CCopyRename_LoadContext::MarkFindParents() {
    m_bParentsRequested = true;
    std::deque<CCopyRename_Base*> open;
    if (!m_pRootHandler->m_bFindParents.exchange(true)) open.push_back(m_pRootHandler);
    for (; !open.empty(); open.pop_front()) {
        const CCopyRename_Base* parent = open.front();
        for (CCopyRename_Base* child : parent->GetDirectChildren()) {
            if (child->m_bFindParents.exchange(true)) continue;
            const FileOp action = child->m_nFileAction;
            if (action == FileOp::Copy || action == FileOp::Keep || action == FileOp::Unset)
                child->m_nFileAction = parent->GetDefaultAction(child->m_sFileName);
            if (child->IsLinked()) child->m_nReferenceKind = parent->m_nReferenceKind.load();
            open.push_back(child);
        }
    }
}

void CCopyRename_LoadContext::AddHandlersToRoot(const CUtlVector<CCopyRename_Base*>& handlers) {
    for (CCopyRename_Base* handler : handlers) {
        if (handler->m_bFindParents) continue;
        if (!m_pRootHandler->IsPlaceholder()) { // it would seem to refer to them
            CCopyRename_Base* asset = std::exchange(m_pRootHandler, m_pHandlers->MakePlaceholder("Multiple Assets:"));
            m_pRootHandler->AddChild(asset);
        }
        m_pHandlers->GetOrCreateHandler(handler->m_sFileName); // one that was only named so far is opened now
        m_pRootHandler->AddChild(handler);
        m_pRootHandler->m_nState = ECopyRenameState::Listed;
        m_pRootHandler->m_bFindParents = false;
    }
    m_bParentsRequested = false;
}

void CCopyRename_LoadContext::UpdateParentLinks() {
    const ToolsStallMonitorScope stallMonitor("UpdateParentLinks", 5000ms);
    m_bAbort = false;
    Msg("ZURE UpdateParentLinks\n");
    SetProgressTitle("Load parent assets");

    // Only what leaves its place has to be followed.
    CUtlOrderedSet<CUtlString> names;
    const auto follow = [&](const CCopyRename_Base& file) {
        const FileOp action = file.GetFileAction();
        if (action == FileOp::Keep || action == FileOp::Copy || action == FileOp::Unset) return;
        for (const CUtlString& name : GetAssetsCache().GetReferrers(file.m_sFileName)) {
            const CCopyRename_Base* known = FindHandler(name);
            if (!known || known->m_nState == ECopyRenameState::Cached) names.Add(name); // others may only have named it
        }
    };
    for (const CCopyRename_Base* handler : GetAllHandlers()) {
        if (!handler->m_bFindParents) continue;
        follow(*handler);
        for (const CCopyRename_Base* file : handler->GetDirectAdditionalFiles()) follow(*file);
    }

    // What else the parents name is of no interest.
    m_pHandlers->SetOpenRule([](const std::string&) { return false; });
    CUtlVector<CCopyRename_Base*> parents;
    const auto next = [&]() -> CCopyRename_Base* {
        if (parents.Count() == names.Count()) return nullptr;
        return parents.emplace_back(m_pHandlers->GetOrCreateHandler(names[parents.Count()]).handler);
    };
    const auto report = [&] {
        SetProgressCounts(parents.Count(), names.Count());
        if (!parents.empty()) SetProgressText(K_UnqualifiedFileName(parents.back()->m_sFileName));
    };
    const bool isLoaded = LoadFiles(next, report);
    m_pHandlers->SetOpenRule(nullptr);
    SetProgressCounts(0, 0);
    if (!isLoaded) return;

    for (CCopyRename_Base* parent : parents) parent->UpdateState();
    for (CCopyRename_Base* parent : GetAllHandlers()) {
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
    CancelLoading();
}
