#pragma once
// What was done to the workspace's files, in order: by the file system (write, copy, remove) and by version control
// (add, edit, delete, revert, integrate, branch).

#include <mutex>
#include <string>
#include <vector>

struct JournalEntry {
    std::string operation;
    std::string path;       // "c:/content/village/materials/plaster.kmat"
    std::string source;     // of copy, integrate and branch
    std::string changelist; // of version control's operations; "" is the default one
};

class Journal {
public:
    void Add(JournalEntry entry);
    std::vector<JournalEntry> Entries() const;
    // A line an entry: "branch c:/… from c:/… in Move props".
    std::string Text() const;
    void Clear();

private:
    mutable std::mutex m_Mutex;
    std::vector<JournalEntry> m_Entries;
};
