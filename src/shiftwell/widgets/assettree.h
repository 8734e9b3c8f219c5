#pragma once
// Assets in their folders. Every folder knows how many files lie below it, and how many of these are in use.

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

struct AssetTreeNode_t {
    enum Kind { Folder, FileGroup, File }; // the files of a folder stand in a group of their own
    struct Sum {
        int count = 0;
        double size = 0; // in bytes
    };

    Kind kind = Folder;
    std::string name; // of a folder, or the full name of an asset
    AssetTreeNode_t* parent = nullptr;
    int row = 0; // among the children of the parent
    std::vector<std::unique_ptr<AssetTreeNode_t>> children;
    uint32_t flags = 0; // of a file
    // What is counted depends on the tree. A file may count in both.
    Sum sums[2];

    AssetTreeNode_t* AddChild(Kind childKind, std::string_view childName);
    std::string GetPath() const; // the folder with those above it
};

class AssetTree {
public:
    AssetTree() : m_pRoot(std::make_unique<AssetTreeNode_t>()) {}

    const AssetTreeNode_t& GetRoot() const { return *m_pRoot; }
    AssetTreeNode_t* FindOrAddFolder(std::string_view path); // "" is the root
    // Answers the group in which the file stands.
    AssetTreeNode_t* AddFile(AssetTreeNode_t* folder, std::string_view name, uint32_t flags);
    // Counts a file for the node and all above it.
    static void Count(AssetTreeNode_t* node, int sum, double size = 0);

    // Has to be called at the end. The files come first, in the order in which they were added.
    using Order = bool (*)(const AssetTreeNode_t& a, const AssetTreeNode_t& b);
    void SortFolders(Order order);

private:
    std::unique_ptr<AssetTreeNode_t> m_pRoot;
    std::unordered_map<std::string, AssetTreeNode_t*> m_Folders; // by path
};
