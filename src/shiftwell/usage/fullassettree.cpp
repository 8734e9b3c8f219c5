/*
 * Sums up number and size of the assets per folder, once for the whole content and once for what
 * the game has opened, and turns these sums into colours and a report. Rebuild fills the tree,
 * which holds folders but no files. HasOpenedFiles and IsFullyOpened sort a folder into unused,
 * fully opened or mixed, and both GetColor and FolderReport rest on that. The report reads the
 * tree as the last Rebuild left it.
 */
#include "shiftwell/usage/fullassettree.h"

#include "common/html.h"
#include "copyrename/progress.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/profile.h"
#include "morv0/threads.h"
#include "shiftwell/usage/assetusage.h"

#include <algorithm>
#include <QColor>
#include <span>

enum { kAll, kOpened }; // the sums of the tree

// Takes the compiled file and falls back to the source when there is no compiled path. A file that
// can't be opened counts as 0 bytes, so it still adds to the number of assets.
static double GetSize(const IAsset& asset) {
    const char* compiledFile = asset.GetFilePath(false);
    const FileHandle_t file = g_pFullFileSystem->Open(*compiledFile ? compiledFile : asset.GetFilePath(true), "rb");
    const double size = file ? double(g_pFullFileSystem->Size(file)) : 0;
    if (file) g_pFullFileSystem->Close(file);
    return size;
}

void CQFullAssetTreeModel::Rebuild(const CUtlVector<CUtlString>& openedAssets,
                                   const std::function<bool(const CUtlString&)>& isExcluded) {
    const ToolsStallMonitorScope stallMonitor("RebuildTree", std::chrono::milliseconds(5000));
    CProgressThread progress("Build asset lists");
    CUtlVector<IAsset*> assets;
    g_pAssetSystem->GetAllAssets(&assets, true);

    struct Row {
        CUtlString name;
        const IAsset* asset;
        int sum;
        double size;
    };
    std::vector<Row> rows;
    progress.SetText("Load global asset list");
    for (const IAsset* asset : assets) {
        const CUtlString path = GetShippedPath(*asset);
        if (path.empty() || K_stristr_fast(path, ".kpk") != std::string::npos || isExcluded(path)) continue;
        rows.push_back({asset->GetName(), asset, kAll, 0});
    }
    progress.SetText("Load references list");
    // An opened asset gets a second row here, which goes into the other sum; its first row still
    // counts for kAll. This list doesn't pass through isExcluded.
    for (const CUtlString& name : openedAssets)
        if (const IAsset* asset = g_pAssetSystem->FindAsset(name.c_str())) rows.push_back({name, asset, kOpened, 0});

    constexpr int kBlock = 4096; // between two looks at the progress
    const int count = int(rows.size());
    AssetTree tree;
    for (int begin = 0; begin < count; begin += kBlock) {
        // Sizes are read in parallel, where each call writes to its own row; the tree is filled
        // afterwards on this thread alone. With 10000 rows the blocks have 4096, 4096 and 1808.
        const std::span<Row> block(&rows[begin], std::min(kBlock, count - begin));
        ParallelFor(int(block.size()), [&](int i) { block[i].size = GetSize(*block[i].asset); });
        for (const Row& row : block) tree.Count(tree.FindOrAddFolder(GetFileFolder(row.name)), row.sum, row.size);
        progress.SetCounts(begin + int(block.size()), count);
    }
    tree.SortFolders(
        [](const AssetTreeNode_t& a, const AssetTreeNode_t& b) { return a.sums[kAll].size > b.sums[kAll].size; });

    // The tree is complete by now, so the views don't see a half-built one. A reset drops what was
    // selected and expanded.
    beginResetModel();
    m_Tree = std::move(tree);
    endResetModel();
}

QString CQFullAssetTreeModel::GetCounts(const AssetTreeNode_t& node) const {
    const auto describe = [&](int sum) {
        return QString("#%1 / %2").arg(node.sums[sum].count).arg(K_PrettifyMem(node.sums[sum].size, 1, false).c_str());
    };
    return describe(kAll) + ", Refs " + describe(kOpened);
}

static bool HasOpenedFiles(const AssetTreeNode_t& folder) { return folder.sums[kOpened].count > 0; }
// Files beside the folders below it make no difference.
static bool IsFullyOpened(const AssetTreeNode_t& folder) {
    // A folder without subfolders passes as soon as one of its files was opened: 1 of 100 is
    // enough. Above that, one subfolder with nothing opened makes all folders over it mixed.
    return HasOpenedFiles(folder) &&
           std::ranges::all_of(folder.children, [](const auto& child) { return IsFullyOpened(*child); });
}

QVariant CQFullAssetTreeModel::GetColor(const AssetTreeNode_t& node) const {
    // Reddish for nothing opened, greenish for fully opened, yellowish for mixed.
    return !HasOpenedFiles(node) ? QColor(196, 128, 128)
           : IsFullyOpened(node) ? QColor(128, 196, 128)
                                 : QColor(196, 196, 128);
}

// --- The folder report ---

namespace {

// Walks the tree twice, first for unused and then for opened folders. The first walk also gathers
// m_Candidates, so it has to run before AddCandidates. These are pointers into the tree, which
// must stay unchanged while the report is written.
class FolderReport {
public:
    explicit FolderReport(std::function<QString(const AssetTreeNode_t&)> getCounts)
        : m_GetCounts(std::move(getCounts)) {}

    CBufferString Write(const AssetTreeNode_t& root) {
        m_Text.Append(FormatHtml("<h2>Folder report for all assets (less pattern Excluded files) %s</h2>"
                                 "<h3>Asset folders with NO referenced assets:</h3>",
                                 Counts(root)));
        AddFolder(root, false, 0, false);
        m_Text.Append("<h3>Candidate Sorted Asset folders with NO referenced assets:</h3>");
        AddCandidates();
        m_Text.Append("<h3>Asset folders with referenced assets:</h3>");
        AddFolder(root, true, 0, false);
        return m_Text;
    }

private:
    std::string Counts(const AssetTreeNode_t& folder) const { return m_GetCounts(folder).toStdString(); }
    static std::string Path(const AssetTreeNode_t& folder) { return folder.parent ? folder.GetPath() : "Root"; }
    void Indent(int depth) {
        while (depth-- > 0) m_Text.Append("&nbsp;&nbsp;");
    }

    // Reports the largest folders that are opened as a whole, or not at all. Answers the size of these.
    double AddFolder(const AssetTreeNode_t& folder, bool isOpened, int depth, bool isMute) {
        const bool isUnused = !HasOpenedFiles(folder), isMixed = !isUnused && !IsFullyOpened(folder);
        // A folder that is wholly of the other kind ends the walk here. A mixed one is entered in
        // both walks, since it may hold folders of either kind.
        if (!isMixed && isUnused == isOpened) return 0;
        double size = folder.sums[kAll].size;
        bool muteChildren = false;
        if (isMixed) {
            // Many small folders side by side are summed up.
            const auto leaves =
                std::ranges::count_if(folder.children, [](auto& child) { return child->children.empty(); });
            // Six subfolders without children beside two with children are muted; beside three
            // they are not.
            muteChildren = leaves >= 5 && std::ssize(folder.children) - leaves <= 2;
            // A mixed folder answers the sum of its matching subfolders. With 30 MB unused and 10
            // MB opened below it, the first walk gets 30 and the second 10; files directly in it
            // are in neither.
            size = 0;
            for (const auto& child : folder.children)
                size += AddFolder(*child, isOpened, depth + 1, isMute || muteChildren);
        } else if (isUnused) {
            // The walk doesn't go below an unused folder, so no candidate lies within another and
            // no size is listed twice. Muted folders are gathered too, as this comes before the
            // test of isMute.
            m_Candidates.push_back(&folder);
        }
        // Muting suppresses the text alone; the size still has to reach the folder above.
        if (isMute) return size;
        if (muteChildren) {
            Indent(depth + 1);
            m_Text.Append(FormatHtml("Mute %s<br>", Path(folder)));
        }
        // The limit of 1 MiB is held against the whole folder, not against the matching part, so a
        // large folder can appear with a small total. Its line follows those of its subfolders,
        // because the total is known only after them.
        if (folder.sums[kAll].size > 1 << 20) {
            Indent(depth);
            m_Text.Append(
                FormatHtml("%s total:%s - %s<br>", Path(folder), K_PrettifyMem(size, 1, false), Counts(folder)));
        }
        return size;
    }

    void AddCandidates() {
        static constexpr double kWorthIt = 50 << 20;
        std::ranges::stable_sort(m_Candidates, std::greater(), [](auto* folder) { return folder->sums[kAll].size; });
        for (const AssetTreeNode_t* folder : m_Candidates) {
            const double size = folder->sums[kAll].size;
            m_Text.Append(FormatHtml("%s : %s %s<br>", Path(*folder), K_PrettifyMem(size, 1, false), Counts(*folder)));
            // Tested after the line is written, so the first folder below 50 MiB still appears: of
            // 200, 60, 40 and 30 MiB the first three are listed.
            if (size < kWorthIt) break;
        }
    }

    const std::function<QString(const AssetTreeNode_t&)> m_GetCounts;
    CBufferString m_Text;
    std::vector<const AssetTreeNode_t*> m_Candidates;
};

} // namespace

CBufferString CQFullAssetTreeModel::WriteFolderReport() const {
    return FolderReport([this](const AssetTreeNode_t& folder) { return GetCounts(folder); }).Write(m_Tree.GetRoot());
}
