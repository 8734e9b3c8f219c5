// Brings the dependency cache up to date. The user-interface thread is blocked meanwhile; the progress window is not.

#include "copyrename/assetscache.h"
#include "copyrename/loadcontext.h"
#include "copyrename/names.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "morv0/platform.h"
#include "morv0/profile.h"
#include "shiftwell/messagebox.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

constexpr const char kWhy[] = "<h4>In order to fix references to moved/deleted/replaced files, or visualize content "
                              "dependencies we have to build "
                              "the complete list of all content dependencies. ";
constexpr const char kAll[] =
    "Building the full list will take on the order of 10 minutes, but the results will be saved so you won't have to "
    "build it again.  If you interrupt the process using the stop button on the progress dialog, the partial results "
    "will "
    "be saved.</h4>";
constexpr const char kMany[] =
    "A substantial number of files have changed, and will be examined. The results will be saved.  If you interrupt "
    "the "
    "process using the stop button on the progress dialog, the partial results will be saved.</h4>";

void Tell(QWidget* parent, const char* title, const QString& text) {
    if (!parent) return;
    parent->setWindowState((parent->windowState() & ~Qt::WindowMinimized) | Qt::WindowActive);
    parent->activateWindow();
    ShowMessageBox(parent, QMessageBox::Question, title, text);
}

} // namespace

void CAssetsCache::UpdateCacheWithUI(QWidget* parent, bool force) {
    if (IsUpToDate() && !force) return;
    const ToolsStallMonitorScope stallMonitor("UpdateCacheWithUI", 5000ms);
    Msg("ZURE CAssetsCache::UpdateCacheWithUI\n");
    const double start = Plat_FloatTime();

    CCopyRename_LoadContext context("");
    context.SetProgressTitle("Update Dependencies");
    if (m_State == State::NotLoaded) {
        context.SetProgressText("Loading Dependency Data");
        LoadCacheFile();
    }
    CUtlVector<IAsset*> assets;
    g_pAssetSystem->GetAllAssets(&assets, false);
    for (const IAsset* asset : assets) AddContentFile(asset->GetName());
    if (m_State == State::Loaded && !CheckTimestamps(context)) return;

    // Files of the content count twice. The limits are made for that.
    int toExamine = 0;
    for (const CacheFile_t& entry : m_Entries)
        if (!entry.IsValid()) toExamine += 1 + entry.isContent;
    const bool isSilent = toExamine < 500;
    if (!isSilent) {
        context.EndLoadProgress();
        Tell(parent, "Update Content Dependencies", QString(kWhy) + (toExamine > assets.Count() / 2 ? kAll : kMany));
        context.SetProgressTitle("Update Dependencies");
    }
    if (!UpdateEntries(context) || isSilent) return;
    context.EndLoadProgress();
    const int seconds = int(Plat_FloatTime() - start);
    Tell(parent,
         "Dependencies Updated",
         QString::asprintf(
             "<h4>The cache is updated.  All content dependencies have been found. Elapsed time %d:%02d</h4>",
             seconds / 60,
             seconds % 60));
}

bool CAssetsCache::CheckTimestamps(CCopyRename_LoadContext& context) {
    context.SetProgressText("Checking timestamps");
    constexpr int kBlock = 4096;
    std::vector<int64_t> times(kBlock);
    for (int begin = 0; begin < m_Entries.Count(); begin += kBlock) {
        if (context.IsAborted()) return false;
        context.SetProgressCounts(begin, m_Entries.Count());
        const int count = std::min(kBlock, m_Entries.Count() - begin);
        ParallelFor(count, [&](int i) {
            const CacheFile_t& entry = m_Entries[begin + i];
            if (entry.IsValid()) times[i] = g_pFullFileSystem->GetFileTime(entry.name.c_str(), "CONTENT");
        });
        for (int i = 0; i < count; ++i) {
            CacheFile_t& entry = m_Entries[begin + i];
            if (std::exchange(entry.isChecked, true) || !entry.IsValid() || entry.fileTime == times[i]) continue;
            m_bDirty = true;
            // What belongs to an image doesn't depend on its content.
            const bool isExamined = entry.canRefer && times[i] != 0 && !IsBitmapExtension(GetFileExtension(entry.name));
            entry.fileTime = isExamined ? -1 : times[i];
            if (times[i] == 0) entry.children.clear();
        }
    }
    context.SetProgressCounts(0, 0);
    RebuildParents();
    m_State = State::NeedsUpdate;
    if (!std::exchange(m_bListening, true)) g_pAssetSystem->AddAssetFileListener(this);
    return true;
}

bool CAssetsCache::UpdateEntries(CCopyRename_LoadContext& context) {
    // Images come last: most of them are named by other files, which bring them along.
    std::vector<std::tuple<bool, std::string, int>> files;
    for (int i = 0; i < m_Entries.Count(); ++i)
        if (const std::string name = K_UnqualifiedFileName(m_Entries[i].name); !m_Entries[i].IsValid())
            files.emplace_back(IsBitmapExtension(GetFileExtension(name)), name, i);
    std::ranges::sort(files);

    // Workers ask this. The entries don't change before all are done.
    context.GetHandlers().SetOpenRule([this](const std::string& name) {
        const int index = FindIndex(name);
        return index < 0 || !m_Entries[index].IsValid();
    });
    size_t begun = 0;
    const auto next = [&]() -> CCopyRename_Base* {
        if (begun == files.size()) return nullptr;
        const int index = std::get<int>(files[begun++]);
        CCopyRename_Base* handler = context.GetHandlers().GetOrCreateHandler(m_Entries[index].name).handler;
        handler->m_nCacheIndex = index;
        return handler;
    };
    const auto report = [&] {
        context.SetProgressCounts(int(begun), int(files.size()));
        if (begun > 0) context.SetProgressText(std::get<std::string>(files[begun - 1]));
    };
    const bool isFinished = context.LoadFiles(next, report);

    const CUtlVector<CCopyRename_Base*> handlers = context.GetAllHandlers();
    for (CCopyRename_Base* handler : handlers)
        if (handler->m_nCacheIndex < 0 && !handler->m_sFileName.empty())
            handler->m_nCacheIndex = FindOrAddEntry(handler->m_sFileName);
    for (const CCopyRename_Base* handler : handlers) UpdateFromHandler(*handler);
    RebuildParents();
    if (isFinished && std::ranges::all_of(m_Entries, &CacheFile_t::IsValid)) m_State = State::UpToDate;
    if (m_bDirty) m_bDirty = !SaveCacheFile();
    return IsUpToDate();
}

void CAssetsCache::UpdateFromHandler(const CCopyRename_Base& handler) {
    const bool isListed = handler.m_nState >= ECopyRenameState::Listed && !handler.m_bMainThreadLoadPending;
    if (!isListed || handler.m_nCacheIndex < 0) return;

    CUtlVector<int> children;
    // A handler that lost its name to a linked file has no index.
    for (const CCopyRename_Base* child : handler.GetDirectChildren())
        children.push_back(child->m_nCacheIndex >= 0 ? child->m_nCacheIndex : FindOrAddEntry(child->m_sFileName));
    for (const CCopyRename_Base* file : handler.GetDirectAdditionalFiles()) {
        const int known = m_Entries.Count(), index = FindOrAddEntry(file->m_sFileName);
        if (index == known) // the asset system doesn't list it, so nobody else asks for its time
            m_Entries[index].fileTime = g_pFullFileSystem->GetFileTime(file->m_sFileName.c_str(), "CONTENT");
        children.push_back(index);
    }
    CacheFile_t& entry = m_Entries[handler.m_nCacheIndex];
    if (handler.m_bListingFailed) // it still refers to what it did
        children.insert(children.end(), entry.children.begin(), entry.children.end());
    std::ranges::sort(children);
    const auto [doubles, end] = std::ranges::unique(children);
    children.erase(doubles, end);

    const int64_t fileTime = handler.m_nFileTime >= 0
                                 ? handler.m_nFileTime
                                 : g_pFullFileSystem->GetFileTime(handler.m_sFileName.c_str(), "CONTENT");
    const bool isPartial = !handler.IsListingFinal();
    if (entry.fileTime == fileTime && entry.children == children && entry.isLinked == handler.IsLinked() &&
        entry.isPartial == isPartial)
        return;
    entry.fileTime = fileTime;
    entry.children = std::move(children);
    entry.isLinked = handler.IsLinked();
    entry.isPartial = isPartial;
    m_bDirty = true;
}
