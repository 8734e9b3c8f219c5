// Brings the dependency cache up to date. The user-interface thread is blocked meanwhile; the progress window is not.

#include "copyrename/assetscache.h"
#include "copyrename/filekinds.h"
#include "copyrename/loadcontext.h"
#include "copyrename/messagebox.h"
#include "copyrename/names.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "morv0/platform.h"
#include "morv0/profile.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

// Compares the files on disk with the entries in m_Entries, marks what has changed with a file
// time of -1, reads those files again and stores their references. UpdateCacheWithUI leads through
// it: AddContentFile and AddHiddenFiles provide the entries, CheckTimestamps sets the marks, and
// UpdateEntries loads the marked files, lets UpdateFromHandler copy the results, rebuilds the
// parents and saves. Entries are addressed by index, since the vector may grow on the way. A stop
// leaves the marks of unread files in place, so the next run goes on from there. GetFileTimes and
// FindSavedFiles stand apart and compare two moments.
constexpr const char kWhy[] = "<h4>In order to fix references to moved/deleted/replaced files, or visualize content "
                              "dependencies we have to build "
                              "the complete list of all content dependencies. ";
// kWhy opens the h4 element that this text and kMany close, so one of the two has to follow it.
constexpr const char kAll[] =
    "Building the full list will take on the order of 10 minutes, but the results will be saved so you won't have to "
    "build it again.  If you interrupt the process using the stop button on the progress dialog, the partial results "
    "will "
    "be saved.</h4>";
constexpr const char kMany[] =
    "A substantial number of files have changed, and will be examined. The results will be saved.  If you interrupt "
    "the "
    "process using the stop button on the progress dialog, the partial results will be saved.</h4>";

// False when the host has left meanwhile, and this cache with it.
bool Tell(QWidget* parent, const char* title, const QString& text) {
    // Without a window nobody is asked, and the caller goes on as if the box had been closed.
    if (!parent) return true;
    const UsesHost cache;
    parent->setWindowState((parent->windowState() & ~Qt::WindowMinimized) | Qt::WindowActive);
    parent->activateWindow();
    ShowMessageBox(parent, QMessageBox::Question, title, text);
    // Which button was pressed doesn't matter here. After false the caller must return without
    // touching a member.
    return !cache.IsHostGone();
}

} // namespace

// Ends without the closing message if the user stops it, if the host goes, or if there was so
// little to examine that no question was asked.
void CAssetsCache::UpdateCacheWithUI(QWidget* parent) {
    const ToolsStallMonitorScope stallMonitor("UpdateCacheWithUI", 5000ms);
    Msg("ZURE CAssetsCache::UpdateCacheWithUI\n");
    double start = Plat_FloatTime();
    m_OpenReferences.Update();

    CCopyRename_LoadContext context("");
    // The parents must exist before UpdateEntries, which climbs from changed files to those that
    // name them and rebuilds the parents only at its end.
    if (m_State == State::NotLoaded) {
        context.SetProgressTitle("Update Dependencies");
        context.SetProgressText("Loading Dependency Data");
        LoadCacheFile();
        RebuildParents();
        context.SetProgressText("Checking timestamps");
    }
    CUtlVector<IAsset*> assets;
    g_pAssetSystem->GetAllAssets(&assets, false);
    // Assets that are new since the last run need an entry first, because CheckTimestamps goes by
    // the entries alone.
    for (const IAsset* asset : assets) AddContentFile(asset->GetName());
    if (!CheckTimestamps(context, AddHiddenFiles(assets))) return;

    // Files of the content count twice. The limits are made for that.
    int toExamine = 0, unknown = 0, known = 0;
    for (const CacheFile_t& entry : m_Entries) {
        // The wording of the question depends on this: with more unread than read files it speaks
        // of building the full list.
        if (entry.canRefer) ++(entry.IsValid() ? known : unknown);
        // 300 changed files of the content count 600 and bring up the question; 300 others stay
        // below 500 and are read silently. Broken files keep the time -1 and would otherwise add
        // to the sum on every run.
        if (!entry.IsValid() && !entry.isBroken) toExamine += 1 + entry.isContent;
    }
    const bool isSilent = toExamine < 500;
    if (!isSilent) {
        context.EndLoadProgress();
        if (!Tell(parent, "Update Content Dependencies", QString(kWhy) + (unknown > known ? kAll : kMany))) return;
        start = Plat_FloatTime(); // the question may have stood open for long
    }
    if (!UpdateEntries(context) || isSilent) return;
    context.EndLoadProgress();
    // Fractions are cut off: 125.7 seconds become 125 and show as 2:05.
    const int seconds = int(Plat_FloatTime() - start);
    Tell(parent,
         "Dependencies Updated",
         QString::asprintf(
             "<h4>The cache is updated.  All content dependencies have been found. Elapsed time %d:%02d</h4>",
             seconds / 60,
             seconds % 60));
}

// The asset system lists one file of each name. The others refer to files, too, and come to light when that one goes.
// Images name nobody.
std::unordered_set<std::string> CAssetsCache::AddHiddenFiles(const CUtlVector<IAsset*>& assets) {
    const auto canRefer = [](TextView name) {
        const std::string extension = GetFileExtension(name);
        return IsHandledExtension(extension) && !IsAdditionalExtension(extension) && !IsBitmapExtension(extension);
    };
    std::unordered_set<std::string> names; // of folders below the mods
    // A hidden file lies in the same relative folder as the listed one of its name, so these
    // folders are enough to search.
    for (const IAsset* asset : assets)
        if (canRefer(asset->GetName())) names.insert(GetFileFolder(asset->GetName()));
    const std::vector<std::string> folders(names.begin(), names.end());
    // Each worker fills the slot of its own folder, so no lock is needed.
    std::vector<std::vector<std::string>> hidden(folders.size());
    const CUtlVector<CUtlString> mods = GetSearchPathList("CONTENT");
    ParallelFor(int(folders.size()), [&](int i) {
        const auto hasFolder = [&](const CUtlString& mod) {
            return g_pFullFileSystem->IsDirectory(ComposeFileName(mod, folders[i]).c_str());
        };
        // With fewer than two such folders no name can occur twice, and the listing is saved.
        if (std::ranges::count_if(mods, hasFolder) < 2) return;
        std::unordered_set<std::string> found;
        for (const CUtlString& mod : mods) {
            const std::string folder = ComposeFileName(mod, folders[i]);
            CUtlVector<CUtlString> files;
            g_pFullFileSystem->ListFolder(folder.c_str(), nullptr, &files);
            // The first mod that has a name keeps it. If the first and the third have a file of
            // one name, the path in the third is noted as hidden, even if upper and lower case
            // differ.
            for (const CUtlString& file : files)
                if (canRefer(file) && !found.insert(LowerText(file)).second)
                    hidden[i].push_back(NormalizeFileName(ComposeFileName(folder, file)));
        }
    });
    std::unordered_set<std::string> all;
    for (const std::vector<std::string>& paths : hidden) all.insert(paths.begin(), paths.end());
    // This changes m_Entries, so it happens here on one thread and not in the workers.
    for (const std::string& path : all) FindOrAddEntry(path);
    return all;
}

// The position in the result is the index of the entry. FindSavedFiles relies on that, and on new
// entries being added at the end.
std::vector<int64_t> CAssetsCache::GetFileTimes() const {
    std::vector<int64_t> times;
    for (const CacheFile_t& entry : m_Entries) times.push_back(entry.fileTime);
    return times;
}

// Leaves the stored times of known entries alone, so a later CheckTimestamps still notices the
// same changes.
CUtlVector<std::pair<CUtlString, int64_t>> CAssetsCache::FindSavedFiles(std::span<const int64_t> before) {
    if (m_State == State::NotLoaded) return {};
    CUtlVector<IAsset*> assets;
    g_pAssetSystem->GetAllAssets(&assets, false);
    for (const IAsset* asset : assets) AddContentFile(asset->GetName());
    std::vector<int64_t> times(m_Entries.size()); // 0 for those that don't count
    ParallelFor(m_Entries.Count(), [&](int i) {
        const CacheFile_t& entry = m_Entries[i];
        if (entry.canRefer && !entry.isBroken && !IsBitmapExtension(GetFileExtension(entry.name)))
            times[i] = g_pFullFileSystem->GetFileTime(entry.name.c_str(), "CONTENT");
    });
    CUtlVector<std::pair<CUtlString, int64_t>> files;
    // With 100 and 200 before and 100, 250 and 300 now, the second and third files are returned. A
    // file that was still marked -1 before is returned too, as its time differs.
    for (int i = 0; i < m_Entries.Count(); ++i)
        if (times[i] != 0 && (i >= int(before.size()) || times[i] != before[i]))
            files.emplace_back(m_Entries[i].name, times[i]);
    return files;
}

bool CAssetsCache::CheckTimestamps(CCopyRename_LoadContext& context,
                                   const std::unordered_set<std::string>& hiddenFiles) {
    // Stopping and progress are handled between blocks. 10000 entries make two full blocks and one
    // of 1808.
    constexpr int kBlock = 4096;
    std::vector<int64_t> times(kBlock);
    for (int begin = 0; begin < m_Entries.Count(); begin += kBlock) {
        if (context.IsAborted()) return false;
        context.SetProgressCounts(begin, m_Entries.Count());
        const int count = std::min(kBlock, m_Entries.Count() - begin);
        ParallelFor(count, [&](int i) {
            const CUtlString& name = m_Entries[begin + i].name;
            const bool wasHidden = IsNameOfHiddenFile(name) && !hiddenFiles.contains(name); // it has a name by now
            times[i] = wasHidden ? 0 : g_pFullFileSystem->GetFileTime(name.c_str(), "CONTENT");
        });
        for (int i = 0; i < count; ++i) {
            CacheFile_t& entry = m_Entries[begin + i];
            // Nothing to do if the time is the same, or if the file is already marked and still
            // exists. A marked file that has gone must pass, to get the time 0.
            if (entry.fileTime == times[i] || (!entry.IsValid() && times[i] != 0)) continue;
            m_bDirty = true;
            // The time 0 stands for a file that wasn't there at the last check, so one that comes
            // back counts as new.
            const bool isNew = entry.fileTime == 0;
            if (isNew) NoteNewFile(begin + i);
            // What belongs to an image doesn't depend on its content.
            const bool isExamined = isNew || !IsBitmapExtension(GetFileExtension(entry.name));
            // A material that goes from 100 to 200 gets -1 and is read again. An image that does
            // so just takes 200, but a new image gets -1 as well.
            entry.fileTime = entry.canRefer && times[i] != 0 && isExamined ? -1 : times[i];
            if (times[i] != 0) continue;
            m_GoneFiles.push_back(begin + i);
            entry.children.clear();
            entry.missedFiles.clear();
            entry.isBroken = false;
        }
    }
    context.SetProgressCounts(0, 0);
    InvalidateWhoMayMeanOthers();
    // Registers once, after the first check that ran to its end.
    if (!std::exchange(m_bListening, true)) g_pAssetSystem->AddAssetFileListener(this);
    return true;
}

// Returns whether the cache is up to date afterwards. After a stop it still stores and saves what
// was read.
bool CAssetsCache::UpdateEntries(CCopyRename_LoadContext& context) {
    // Models take over the materials of their scenes and prefabs.
    std::vector<int> lenders;
    for (int i = 0; i < m_Entries.Count(); ++i)
        if (!m_Entries[i].IsValid() && FindFileKind(m_Entries[i].name)->LendsMaterials()) lenders.push_back(i);
    while (!lenders.empty()) {
        const int lender = lenders.back();
        lenders.pop_back();
        // A parent is pushed only when it gets its mark here, so files that name each other in a
        // circle don't keep the loop going.
        for (int parent : m_Entries[lender].parents)
            if (std::exchange(m_Entries[parent].fileTime, -1) != -1 &&
                FindFileKind(m_Entries[parent].name)->LendsMaterials())
                lenders.push_back(parent);
    }

    // Images come last: most of them are named by other files, which bring them along.
    std::vector<std::tuple<bool, std::string, int>> files;
    // Sorts by the flag first, then by name without folder; the index comes along to find the
    // entry again.
    for (int i = 0; i < m_Entries.Count(); ++i)
        if (const std::string name = K_UnqualifiedFileName(m_Entries[i].name); !m_Entries[i].IsValid())
            files.emplace_back(IsBitmapExtension(GetFileExtension(name)), name, i);
    // With nothing to read but unsaved changes, such as files that have gone, the parents still
    // have to be rebuilt and the cache saved.
    if (files.empty() && !m_bDirty) return m_State = State::UpToDate, true;
    std::ranges::sort(files);

    // Workers ask this. The entries don't change before all are done.
    context.GetHandlers().SetOpenRule([this](const std::string& name) {
        const int index = FindIndex(name);
        return index < 0 || !m_Entries[index].IsValid();
    });
    size_t begun = 0;
    const auto next = [&]() -> CCopyRename_Base* {
        if (begun == files.size()) return nullptr;
        return context.GetHandlers().GetOrCreateHandler(m_Entries[std::get<int>(files[begun++])].name).handler;
    };
    const double start = Plat_FloatTime();
    const auto report = [&] {
        // For a few files a window would only flicker.
        if (begun == 0 || (files.size() < 10 && Plat_FloatTime() < start + 0.5)) return;
        context.SetProgressTitle("Update Dependencies");
        context.SetProgressCounts(int(begun), int(files.size()));
        context.SetProgressText(std::get<std::string>(files[begun - 1]));
    };
    const bool isFinished = files.empty() || context.LoadFiles(next, report);

    // Every handler gets its index before the first one is evaluated. The list is sorted by
    // pointer, for the binary search in UpdateFromHandler.
    HandlerIndices indices;
    for (const CCopyRename_Base* handler : context.GetAllHandlers())
        if (!handler->m_sFileName.empty()) indices.emplace_back(handler, FindOrAddEntry(handler->m_sFileName));
    std::ranges::sort(indices);
    for (const auto& [handler, index] : indices) UpdateFromHandler(*handler, index, indices);
    RebuildParents();
    m_State = isFinished ? State::UpToDate : State::NeedsUpdate;
    // If saving fails the cache stays dirty, and the next update tries again even if no file has
    // changed.
    if (m_bDirty) m_bDirty = !SaveCacheFile();
    return IsUpToDate();
}

void CAssetsCache::UpdateFromHandler(const CCopyRename_Base& handler, int index, const HandlerIndices& indices) {
    // The entry keeps its mark, so a file that a stop has cut off is read next time.
    if (handler.m_nState < ECopyRenameState::Listed || handler.m_bMainThreadLoadPending) return;

    CUtlVector<int> children;
    for (const CCopyRename_Base* child : handler.GetDirectChildren()) {
        const auto found = std::ranges::lower_bound(indices, child, {}, &HandlerIndices::value_type::first);
        const bool isKnown = found != indices.end() && found->first == child;
        children.push_back(isKnown ? found->second : FindOrAddEntry(child->m_sFileName));
    }
    for (const CCopyRename_Base* file : handler.GetDirectAdditionalFiles()) {
        // A new entry gets the old count as its index. Left at the time 0, it would look new at
        // the next check.
        const int known = m_Entries.Count(), child = FindOrAddEntry(file->m_sFileName);
        if (child == known) // the asset system doesn't list it, so nobody else asks for its time
            m_Entries[child].fileTime = g_pFullFileSystem->GetFileTime(file->m_sFileName.c_str(), "CONTENT");
        children.push_back(child);
    }
    // Taken only now, because the calls of FindOrAddEntry above may grow m_Entries and move its
    // elements.
    CacheFile_t& entry = m_Entries[index];
    entry.isBroken = handler.m_bListingFailed;
    if (entry.isBroken) // it still refers to what it did
        children.insert(children.end(), entry.children.begin(), entry.children.end());
    // Sorted and without doubles, the list can be compared with the stored one. A broken file that
    // lists 7 and 3 and had 3 and 9 ends with 3, 7 and 9.
    std::ranges::sort(children);
    const auto [doubles, end] = std::ranges::unique(children);
    children.erase(doubles, end);

    int64_t fileTime = handler.m_nFileTime;
    if (entry.isBroken)
        fileTime = -1; // so that it is read again
    else if (fileTime < 0)
        fileTime = g_pFullFileSystem->GetFileTime(handler.m_sFileName.c_str(), "CONTENT");
    CUtlVector<uint32_t> missedFiles(handler.m_MissedFiles.begin(), handler.m_MissedFiles.end());
    std::ranges::sort(missedFiles);
    // A broken file that fails again in the same way ends here, and causes no new save.
    if (entry.fileTime == fileTime && entry.children == children && entry.missedFiles == missedFiles &&
        entry.isLinked == handler.IsLinked())
        return;
    entry.fileTime = fileTime;
    entry.children = std::move(children);
    entry.missedFiles = std::move(missedFiles);
    entry.isLinked = handler.IsLinked();
    m_bDirty = true;
}
