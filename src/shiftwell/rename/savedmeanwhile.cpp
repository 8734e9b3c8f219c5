#include "shiftwell/rename/savedmeanwhile.h"

#include "copyrename/assetscache.h"
#include "copyrename/loadcontext.h"
#include "copyrename/names.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "shiftwell/runs/namesakes.h"

#include <algorithm>
#include <thread>

SavedMeanwhile::SavedMeanwhile(CopyRenameRequest_t& request) : m_Request(request) {
    for (const CopyRenameFileEntry_t& entry : request.entries)
        if (entry.bMove && !IsSameAssetName(entry.sourceName, entry.destinationName))
            m_Renamed.emplace(entry.sourceName, entry.handler);
}

void SavedMeanwhile::NoteOwn(const CopyRenameFileEntry_t& entry) {
    m_OwnTimes[entry.destinationName] = g_pFullFileSystem->GetFileTime(entry.destinationPath.c_str());
}

// Some programs write into the file itself, which takes a moment. Until they are done, nobody can say what it names.
static void WaitForWriters(const CUtlVector<CUtlString>& names) {
    constexpr int kTurns = 50; // five seconds: somebody may write for ever
    std::vector<int64_t> times;
    for (int turn = 0; turn < kTurns; ++turn) {
        std::vector<int64_t> now;
        for (const CUtlString& name : names) now.push_back(g_pFullFileSystem->GetFileTime(name.c_str(), "CONTENT"));
        if (now == times) return;
        times = std::move(now);
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
}

CUtlVector<CCopyRename_Base*> SavedMeanwhile::FindFollowers() {
    if (m_Renamed.empty()) return {};
    CUtlVector<CUtlString> names;
    for (const auto& [name, time] : GetAssetsCache().FindSavedFiles()) {
        // What an old name leads to now was hidden until then, and is known by its path.
        const auto own = m_OwnTimes.find(name);
        if (!m_Renamed.contains(name) && (own == m_OwnTimes.end() || own->second != time)) names.push_back(name);
    }
    if (names.empty()) return {};
    WaitForWriters(names);

    const auto files = std::make_shared<CCopyRename_LoadContext>("");
    m_Request.lateFiles.push_back(files);
    files->GetHandlers().SetOpenRule([](const std::string&) { return false; });
    std::unordered_set<std::string> left;
    for (const auto& [name, handler] : m_Renamed) left.insert(name);
    files->GetHandlers().SetLeftFiles(std::move(left));
    int begun = 0;
    const auto next = [&]() -> CCopyRename_Base* {
        return begun < names.Count() ? files->GetHandlers().GetOrCreateHandler(names[begun++]).handler : nullptr;
    };
    files->LoadFiles(next, [] {});

    std::unordered_map<const CCopyRename_Base*, CUtlVector<CCopyRename_Base*>> referrers; // by what they refer to
    for (const CUtlString& name : names) {
        CCopyRename_Base* file = files->FindHandler(name);
        const auto note = [&](const CCopyRename_Base* child) {
            if (const auto moved = m_Renamed.find(child->m_sFileName); moved != m_Renamed.end())
                referrers[moved->second].push_back(file);
        };
        std::ranges::for_each(file->GetDirectChildren(), note);
        std::ranges::for_each(file->GetDirectAdditionalFiles(), note);
    }
    HandlerVisitSet followers;
    for (const auto& [moved, all] : referrers)
        for (const CCopyRename_Base* follower : GetFollowers(*moved, all)) followers.insert(follower);
    CUtlVector<CCopyRename_Base*> ordered;
    for (const CUtlString& name : names)
        if (CCopyRename_Base* file = files->FindHandler(name); followers.contains(file)) ordered.push_back(file);
    return ordered;
}
