/*
 * Builds a tree in which the files of a folder stand in one group node, next to its subfolders.
 * Folders are made on demand from their paths and remembered in a map, then files are added to
 * them and counted from a node up to the root. Sorting comes last, as it gives the children their
 * final rows.
 */
#include "shiftwell/widgets/assettree.h"

#include <algorithm>

AssetTreeNode_t* AssetTreeNode_t::AddChild(Kind childKind, std::string_view childName) {
    auto child = std::make_unique<AssetTreeNode_t>();
    child->kind = childKind;
    child->name = childName;
    child->parent = this;
    child->row = int(children.size());
    return children.emplace_back(std::move(child)).get();
}

std::string AssetTreeNode_t::GetPath() const {
    std::string path = name;
    // The root has no parent and ends the walk, so its name never becomes part of a path.
    for (const AssetTreeNode_t* folder = parent; folder && folder->parent; folder = folder->parent)
        path.insert(0, folder->name + '/');
    return path;
}

AssetTreeNode_t* AssetTree::FindOrAddFolder(std::string_view path) {
    if (path.ends_with('/')) path.remove_suffix(1);
    if (path.empty()) return m_pRoot.get();
    if (auto known = m_Folders.find(std::string(path)); known != m_Folders.end()) return known->second;
    const size_t slash = path.rfind('/');
    // Missing parents are made first by recursion: "a/b/c" leads to "a/b", then "a", then the
    // root.
    AssetTreeNode_t* parent = FindOrAddFolder(slash == path.npos ? std::string_view() : path.substr(0, slash));
    const std::string_view name = slash == path.npos ? path : path.substr(slash + 1);
    return m_Folders[std::string(path)] = parent->AddChild(AssetTreeNode_t::Folder, name);
}

AssetTreeNode_t* AssetTree::AddFile(AssetTreeNode_t* folder, std::string_view name, uint32_t flags) {
    auto isGroup = [](const auto& child) { return child->kind == AssetTreeNode_t::FileGroup; };
    const auto group = std::ranges::find_if(folder->children, isGroup);
    AssetTreeNode_t* files =
        group != folder->children.end()
            ? group->get()
            : folder->AddChild(AssetTreeNode_t::FileGroup, folder->parent ? "Files:" : "Root Files:");
    files->AddChild(AssetTreeNode_t::File, name)->flags = flags;
    return files;
}

void AssetTree::Count(AssetTreeNode_t* node, int sum, double size) {
    for (; node; node = node->parent) {
        ++node->sums[sum].count;
        node->sums[sum].size += size;
    }
}

void AssetTree::SortFolders(Order order) {
    std::vector<AssetTreeNode_t*> open{m_pRoot.get()};
    while (!open.empty()) {
        AssetTreeNode_t& folder = *open.back();
        open.pop_back();
        std::ranges::stable_sort(folder.children, [&](const auto& a, const auto& b) {
            // A file group (1) is put before the folders (0); the given order decides only between
            // nodes of one kind.
            return a->kind != b->kind ? a->kind > b->kind : order(*a, *b);
        });
        for (int row = 0; row < int(folder.children.size()); ++row) {
            // The model builds its indexes from these rows, so they have to match the new
            // positions.
            folder.children[row]->row = row;
            if (folder.children[row]->kind == AssetTreeNode_t::Folder) open.push_back(folder.children[row].get());
        }
    }
}
