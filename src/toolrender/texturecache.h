#pragma once
// The textures that tools draw, each loaded once until its file changes.

#include "common/resourcehandle.h"
#include "iface/assetsystem.h"

#include <mutex>
#include <string>
#include <unordered_map>

class CToolTextureCache final : IAssetFileListener {
public:
    CToolTextureCache();
    ~CToolTextureCache();
    CToolTextureCache(const CToolTextureCache&) = delete;

    // Waits while a texture is loaded for the first time. Empty when that fails; then it is tried again once the file
    // changes.
    CResourceHandle GetTexture(const char* name);

private:
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override;

    std::mutex m_Mutex;                                          // files change on any thread
    std::unordered_map<std::string, CResourceHandle> m_Textures; // by the name that FixupResourceName gives
};
