#pragma once
// Reads files of animations side by side, before the nodes ask for them one after another.

#include "modeldoc/errorlist.h"

#include "iface/modeldocutils.h"

#include <memory>
#include <span>

class ReadAheadLoader final : public IModelDocMeshFileLoader {
public:
    explicit ReadAheadLoader(IModelDocMeshFileLoader& files) : m_Files(files) {}
    ~ReadAheadLoader() { ReleaseAll(); }
    ReadAheadLoader(const ReadAheadLoader&) = delete;

    // What waits at most, though always one file.
    static constexpr size_t kMostFiles = 64;
    static constexpr int64_t kMostBytes = 256 << 20;
    // Reads what the first of these nodes will ask for, and returns how many nodes these are. A host's loader may not
    // stand several threads: its files are left to the nodes. What nobody has asked for since the last time is
    // forgotten.
    size_t Read(std::span<CModelDocNode* const> nodes);

    int Load(const char* path, uint32_t flags, IModelDocErrorHandler* errors, int reserved) override;
    const CModelDoc* GetDocument(int handle) override { return m_Files.GetDocument(handle); }
    void Release(int handle) override { m_Files.Release(handle); }

private:
    struct File {
        CUtlString path;
        CModelDocErrorList messages = {};
        int handle = -1;
    };
    void ReleaseAll();

    IModelDocMeshFileLoader& m_Files;
    std::vector<File> m_Read; // in the order of the nodes
};
