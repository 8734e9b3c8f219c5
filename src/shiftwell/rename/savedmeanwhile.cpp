/*
 * Finds files that other programs save during a move and that refer to a file under its old name.
 * It compares the dependency cache with the times taken at the start, leaves out what the run
 * wrote itself, waits until the writers rest, and hands each referrer to a callback. The noted
 * times link the rounds: NoteOwn and each round renew them, so a file comes up again only when its
 * time has changed once more.
 */
#include "shiftwell/rename/savedmeanwhile.h"

#include "copyrename/assetscache.h"
#include "copyrename/loadcontext.h"
#include "copyrename/names.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "shiftwell/runs/namesakes.h"

#include <algorithm>
#include <thread>

// Has to be made before the run writes its first file, as the times taken here are what later
// saves are measured against. Copies and unchanged names aren't listed, since their old names stay
// valid.
SavedMeanwhile::SavedMeanwhile(CopyRenameRequest_t& request)
    : m_Request(request), m_TimesBefore(GetAssetsCache().GetFileTimes()) {
    for (const CopyRenameFileEntry_t& entry : request.entries)
        if (entry.bMove && !IsSameAssetName(entry.sourceName, entry.destinationName))
            m_Renamed.emplace(entry.sourceName, entry.handler);
}

void SavedMeanwhile::NoteOwn(const CopyRenameFileEntry_t& entry) {
    m_KnownTimes[entry.destinationName] = g_pFullFileSystem->GetFileTime(entry.destinationPath.c_str());
}

SavedMeanwhile::SavedFiles SavedMeanwhile::FindSavedFiles() const {
    SavedFiles saved;
    if (IsHostGone()) return saved;
    for (const auto& [name, time] : GetAssetsCache().FindSavedFiles(m_TimesBefore)) {
        // What an old name leads to now was hidden until then, and is known by its path.
        const auto known = m_KnownTimes.find(name);
        // A noted file counts only if its time differs from the noted one.
        if (!m_Renamed.contains(name) && (known == m_KnownTimes.end() || known->second != time)) saved[name] = time;
    }
    return saved;
}

static CUtlVector<CUtlString> GetNames(const std::map<std::string, int64_t>& files) {
    CUtlVector<CUtlString> names;
    for (const auto& [name, time] : files) names.push_back(name);
    return names;
}

// Some programs write into the file itself, which takes a moment, or save one file after the other. Until they are
// done, nobody can say what the files name.
SavedMeanwhile::SavedFiles SavedMeanwhile::WaitForWriters(SavedFiles saved, int& turns) const {
    // The turns are shared by all rounds of ForEachFollower. Two looks in a row that agree in
    // names and times end the waiting.
    while (turns > 0) {
        --turns;
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        SavedFiles now = FindSavedFiles();
        if (now == saved) break;
        saved = std::move(now);
    }
    return saved;
}

CUtlVector<CUtlString> SavedMeanwhile::ForEachFollower(const std::function<void(CCopyRename_Base*)>& follow) {
    if (m_Renamed.empty()) return {};
    int turns = 50; // five seconds: somebody may write for ever
    SavedFiles saved = FindSavedFiles();
    while (!saved.empty() && turns > 0) {
        saved = WaitForWriters(std::move(saved), turns);
        // Noted before the files are read, so that a save during the reading shows up as a new
        // time. Files that turn out to be no followers are thereby done with as well.
        for (const auto& [name, time] : saved) m_KnownTimes[name] = time;
        for (CCopyRename_Base* file : FindFollowers(saved))
            if (!IsHostGone()) follow(file);
        // Catches what was saved while the followers were being changed. Each round uses at least
        // one turn, so the loop ends, and what is left then is returned as still being saved.
        saved = FindSavedFiles();
    }
    return GetNames(saved);
}

bool SavedMeanwhile::WasSavedAgain(const CopyRenameFileEntry_t& entry) const {
    const auto known = m_KnownTimes.find(entry.destinationName);
    return known != m_KnownTimes.end() &&
           known->second != g_pFullFileSystem->GetFileTime(entry.destinationPath.c_str());
}

CUtlVector<CCopyRename_Base*> SavedMeanwhile::FindFollowers(const SavedFiles& saved) {
    const CUtlVector<CUtlString> names = GetNames(saved);
    if (names.empty()) return {};

    const auto files = std::make_shared<CCopyRename_LoadContext>("");
    // The request shares ownership, so the handlers outlive this call along with the entries made
    // for them.
    m_Request.lateFiles.push_back(files);
    files->GetHandlers().SetOpenRule([](const std::string&) { return false; });
    std::unordered_set<std::string> left;
    for (const auto& [name, handler] : m_Renamed) left.insert(name);
    files->GetHandlers().SetLeftFiles(std::move(left));
    int begun = 0;
    const auto next = [&]() -> CCopyRename_Base* {
        // Null tells the loader that the names are used up.
        return begun < names.Count() ? files->GetHandlers().GetOrCreateHandler(names[begun++]).handler : nullptr;
    };
    files->LoadFiles(next, [] {});

    std::unordered_map<const CCopyRename_Base*, CUtlVector<CCopyRename_Base*>> referrers; // by what they refer to
    for (const CUtlString& name : names) {
        CCopyRename_Base* file = files->FindHandler(name);
        const auto note = [&](const CCopyRename_Base* child) {
            // The fresh handlers aren't those of the move, so the two are matched by the old name.
            if (const auto moved = m_Renamed.find(child->m_sFileName); moved != m_Renamed.end())
                referrers[moved->second].push_back(file);
        };
        std::ranges::for_each(file->GetDirectChildren(), note);
        std::ranges::for_each(file->GetDirectAdditionalFiles(), note);
    }
    HandlerVisitSet followers;
    for (const auto& [moved, all] : referrers)
        for (const CCopyRename_Base* follower : GetFollowers(*moved, all)) followers.insert(follower);
    // Goes by the sorted names, so each follower comes once, even if it refers to several moved
    // files.
    CUtlVector<CCopyRename_Base*> ordered;
    for (const CUtlString& name : names)
        if (CCopyRename_Base* file = files->FindHandler(name); followers.contains(file)) ordered.push_back(file);
    return ordered;
}
