#pragma once
// Which asset refers to which, read from the files when somebody asks. Assets are numbers here.

#include <cstdint>
#include <functional>
#include <mutex>
#include <set>
#include <vector>

enum class LinkKind : uint8_t { Resource, Extra, Weak }; // as in iface/assetsystem.h

struct AssetLink {
    int asset;
    LinkKind kind;
};

class AssetLinks {
public:
    // What a file refers to. Is called on several threads at once.
    using Reader = std::function<std::vector<AssetLink>(int asset)>;
    explicit AssetLinks(Reader reader) : m_Read(std::move(reader)) {}

    // The file is new or changed, and will be read again.
    void MarkChanged(int asset);
    // So will be those that are known to refer to it.
    void MarkReferencersChanged(int asset);
    std::vector<AssetLink> References(int asset);
    // The first call reads all files.
    std::vector<AssetLink> Referencers(int asset);

private:
    void MakeRoomFor(int asset);
    void ReadFiles(const std::vector<int>& assets);

    const Reader m_Read;
    std::mutex m_Mutex;
    std::set<int> m_Unread;
    std::vector<std::vector<AssetLink>> m_References, m_Referencers; // by asset
};
