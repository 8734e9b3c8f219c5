/*
 * Collects the files that are excluded from the depot although the maps or the game use them, and
 * shows them as a tree of folders. Rebuild makes a new tree beside the shown one from the flags of
 * the given cache. It then uses FindSameNode to translate the persistent indexes of the views and
 * swaps the trees. GetCounts and GetColor read the flags and sums that Rebuild has left in the
 * nodes.
 */
#include "shiftwell/usage/combinedassettree.h"

#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/usage/assetusage.h"

#include <algorithm>
#include <QColor>

enum { kUsedByMaps, kNeededByGame }; // the sums of the tree

static void KeepFolders(const AssetTreeNode_t& folder, AssetTree& tree) {
    for (const auto& child : folder.children) {
        if (child->kind != AssetTreeNode_t::Folder) continue;
        tree.FindOrAddFolder(child->GetPath());
        KeepFolders(*child, tree);
    }
}

void CQCombinedAssetTreeModel::Rebuild(const CAssetsCache& used) {
    AssetTree tree;
    // Folders stay even when no file is left in them, so that the views' indexes to them still
    // find a node.
    KeepFolders(m_Tree.GetRoot(), tree);
    for (const CacheFile_t& entry : used.GetEntries()) {
        const bool isUsedByMap = entry.flags & ASSET_USED_BY_MAP, isNeeded = entry.flags & ASSET_NEEDED_BY_GAME;
        // The two bits are tested together: flags 6 (excluded, used by a map) give 2 and pass,
        // while 7 gives 3 and is skipped because it lies in an asset folder.
        if ((entry.flags & (ASSET_EXCLUDED | ASSET_IN_ASSET_FOLDER)) != ASSET_EXCLUDED || !(isUsedByMap || isNeeded))
            continue;
        const IAsset* asset = g_pAssetSystem->FindAsset(entry.name.c_str());
        if (!asset || GetShippedPath(*asset).empty()) continue;
        AssetTreeNode_t* folder = tree.FindOrAddFolder(asset->GetHierarchyPath(isUsedByMap));
        AssetTreeNode_t* files = tree.AddFile(folder, entry.name, entry.flags);
        if (isUsedByMap) tree.Count(files, kUsedByMaps);
        if (isNeeded) tree.Count(files, kNeededByGame);
    }
    tree.SortFolders(
        [](const AssetTreeNode_t& a, const AssetTreeNode_t& b) { return K_stricmp_fast(a.name, b.name) < 0; });

    emit layoutAboutToBeChanged();
    const QModelIndexList before = persistentIndexList();
    QModelIndexList after;
    // Must come after the sorting, whose rows go into the new indexes, and before the swap, since
    // the old indexes point to nodes of m_Tree.
    for (const QModelIndex& index : before) after += FindSameNode(tree, index);
    std::swap(m_Tree, tree);
    changePersistentIndexList(before, after);
    emit layoutChanged();
}

QModelIndex CQCombinedAssetTreeModel::FindSameNode(const AssetTree& tree, const QModelIndex& old) const {
    std::vector<const AssetTreeNode_t*> path;
    for (const AssetTreeNode_t* node = &GetNode(old); node->parent; node = node->parent) path.push_back(node);
    const AssetTreeNode_t* found = &tree.GetRoot();
    // The path was gathered from the node upwards, so its back is the topmost folder and the walk
    // goes down from there.
    for (; !path.empty(); path.pop_back()) {
        const auto child = std::ranges::find_if(found->children, [&](const auto& other) {
            return other->kind == path.back()->kind && other->name == path.back()->name;
        });
        if (child == found->children.end()) return {};
        found = child->get();
    }
    return createIndex(found->row, old.column(), const_cast<AssetTreeNode_t*>(found));
}

QString CQCombinedAssetTreeModel::GetCounts(const AssetTreeNode_t& node) const {
    if (node.kind == AssetTreeNode_t::File)
        return QString(node.flags & ASSET_USED_BY_MAP ? "[KMAP]" : "") +
               (node.flags & ASSET_NEEDED_BY_GAME ? "[CHAR/WPN]" : "");
    return QString("KMAP %1 Char/Wpn %2").arg(node.sums[kUsedByMaps].count).arg(node.sums[kNeededByGame].count);
}

QVariant CQCombinedAssetTreeModel::GetColor(const AssetTreeNode_t& node) const {
    if (node.kind != AssetTreeNode_t::File) return QColor(196, 196, 255);
    return node.flags & ASSET_NEEDED_BY_GAME ? QColor(255, 96, 96) : QVariant();
}
