#include "modelload/readahead.h"

#include "modeldoc/compile.h"
#include "modeldoc/node.h"
#include "modelimport/modelimport.h"
#include "morv0/threads.h"

void ReadAheadLoader::Read(std::span<CModelDocNode* const> nodes) {
    ReleaseAll();
    if (&m_Files != &GetOwnMeshFileLoader()) return;
    for (const CModelDocNode* node : nodes.first(std::min(nodes.size(), kMost))) {
        File file;
        if (node->GetSourceReference(&file.path) && !file.path.empty() && !node->IsDisabledInHierarchy())
            m_Read.push_back(std::move(file));
    }
    ParallelFor(int(m_Read.size()), [this](int i) {
        File& file = m_Read[size_t(i)];
        file.handle = m_Files.Load(file.path.c_str(), MODELDOC_LOAD_ANIMATIONS, &file.messages);
    });
}

int ReadAheadLoader::Load(const char* path, uint32_t flags, IModelDocErrorHandler* errors, int reserved) {
    const auto file = std::ranges::find_if(m_Read, [path](const File& read) { return read.path == path; });
    if (file == m_Read.end() || flags != MODELDOC_LOAD_ANIMATIONS || !errors)
        return m_Files.Load(path, flags, errors, reserved);
    for (const ModelDocErrorEntry_t& entry : file->messages.m_Errors) errors->AddError(nullptr, entry.m_Text.c_str());
    for (const ModelDocErrorEntry_t& entry : file->messages.m_Warnings)
        errors->AddWarning(nullptr, entry.m_Text.c_str());
    const int handle = file->handle;
    m_Read.erase(file);
    return handle;
}

void ReadAheadLoader::ReleaseAll() {
    for (const File& file : m_Read) m_Files.Release(file.handle);
    m_Read.clear();
}
