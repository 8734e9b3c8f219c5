/*
 * Loads animation files on several threads ahead of time and hands each result over when a node
 * asks for that path. Read fills the waiting list, Load takes entries out of it or passes the
 * request on to the wrapped loader, and ReleaseAll gives back the handles that nobody took.
 */
#include "modelload/readahead.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modeldoc/compile.h"
#include "modeldoc/node.h"
#include "modelimport/modelimport.h"
#include "morv0/threads.h"

static int64_t GetFileSize(const CUtlString& path) {
    const FileHandle_t file = g_pFullFileSystem->Open(path.c_str(), "rb", 0, "CONTENT");
    if (!file) return 0;
    const int64_t size = g_pFullFileSystem->Size(file);
    g_pFullFileSystem->Close(file);
    return size;
}

size_t ReadAheadLoader::Read(std::span<CModelDocNode* const> nodes) {
    ReleaseAll();
    if (&m_Files != &GetOwnMeshFileLoader()) return nodes.size();
    size_t count = 0;
    for (int64_t bytes = 0; count < nodes.size() && m_Read.size() < kMostFiles; ++count) {
        File file;
        if (!nodes[count]->GetSourceReference(&file.path) || file.path.empty() || nodes[count]->IsDisabledInHierarchy())
            continue;
        bytes += GetFileSize(file.path);
        // Leaves this node out of the count, so the caller can begin the next batch with it.
        if (bytes > kMostBytes && !m_Read.empty()) break;
        m_Read.push_back(std::move(file));
    }
    // The list has its final size by now, and each task writes to its own entry.
    ParallelFor(int(m_Read.size()), [this](int i) {
        File& file = m_Read[size_t(i)];
        file.handle = m_Files.Load(file.path.c_str(), MODELDOC_LOAD_ANIMATIONS, &file.messages);
    });
    return count;
}

int ReadAheadLoader::Load(const char* path, uint32_t flags, IModelDocErrorHandler* errors, int reserved) {
    const auto file = std::ranges::find_if(m_Read, [path](const File& read) { return read.path == path; });
    if (file == m_Read.end() || flags != MODELDOC_LOAD_ANIMATIONS || !errors)
        return m_Files.Load(path, flags, errors, reserved);
    for (const ModelDocErrorEntry_t& entry : file->messages.m_Errors) errors->AddError(nullptr, entry.m_Text.c_str());
    for (const ModelDocErrorEntry_t& entry : file->messages.m_Warnings)
        errors->AddWarning(nullptr, entry.m_Text.c_str());
    const int handle = file->handle;
    // The caller holds the handle now; an entry left here would have it released twice.
    m_Read.erase(file);
    return handle;
}

void ReadAheadLoader::ReleaseAll() {
    for (const File& file : m_Read) m_Files.Release(file.handle);
    m_Read.clear();
}
