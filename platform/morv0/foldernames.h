#pragma once
// Finds names on disk whatever their letter case.

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

// Reads a folder once, and from then on is told of its changes: else every new file would cost a look at all that
// stand beside it. Any thread may ask.
class FolderNames {
public:
    FolderNames();
    ~FolderNames();
    FolderNames(const FolderNames&) = delete;

    // The spelling on disk, or an empty text. Where names differ in case only, it is always the same one.
    std::string Find(const std::string& folder, std::string_view name);

private:
    struct Listing {
        std::map<std::string, std::set<std::string>> names; // all spellings, by the name in lower case
        int64_t folderTime = -1;                            // when the names were looked at
    };
    void ApplyChanges();

    const int m_nChanges; // where the system tells of them
    std::mutex m_Mutex;
    std::map<int, Listing> m_Listings; // by what the system calls the folder in its changes
};
