/*
 * Keeps loaded textures in a map by their fixed-up name and drops an entry when the asset system
 * reports its file as changed, so that the next GetTexture loads it again. The mutex guards the
 * map.
 */
#include "toolrender/texturecache.h"

#include "common/resourcename.h"
#include "iface/globals.h"

CToolTextureCache::CToolTextureCache() {
    if (g_pAssetSystem) g_pAssetSystem->AddAssetFileListener(this);
}

CToolTextureCache::~CToolTextureCache() {
    if (g_pAssetSystem) g_pAssetSystem->RemoveAssetFileListener(this);
}

CResourceHandle CToolTextureCache::GetTexture(const char* name) {
    const std::optional<std::string> key = FixupResourceName(name);
    if (!key || !g_pResourceSystem) return {};
    {
        std::scoped_lock lock(m_Mutex);
        if (const auto known = m_Textures.find(*key); known != m_Textures.end()) return known->second;
    }
    // Not under the lock, since loading may tell of files that have changed.
    const CResourceHandle texture = g_pResourceSystem->FindOrLoadResource(key->c_str(), "CToolTextureCache");
    std::scoped_lock lock(m_Mutex);
    // Two threads may both miss and load the same name. The first entry stays and both get it. An
    // empty handle is stored too, which keeps a failed load from being repeated.
    return m_Textures.try_emplace(*key, texture).first->second;
}

void CToolTextureCache::OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) {
    std::scoped_lock lock(m_Mutex);
    for (const AssetFileChange_t& change : changes) m_Textures.erase(change.asset->GetName());
}
