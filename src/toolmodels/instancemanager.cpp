/*
 * Keeps the set of living model instances and renews those affected when a model or graph is
 * loaded again or its awaited file appears. The host's resource system reports reloads, and its
 * asset system reports written files, which count only if an instance has noted them as missing.
 * Both lead to the same static methods, which go through the instances and call back into them.
 * Listening starts with the first instance and ends with the last. Nothing here is locked, so
 * calls must come from one thread.
 */
#include "toolmodels/instancemanager.h"

#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "schemalib/type.h"
#include "toolmodels/modelinstance.h"
#include "toolmodels/previews/configmodel.h"

#include <set>
#include <unordered_set>

namespace {

// Of loaded resources, the host tells when it has loaded them anew. Others are only files that come.
struct FileListener final : IToolsResourceListener, IAssetFileListener {
    void OnResourcesChanged(const ResourceChange_t* changes, int count) override;
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override;
    void ListenToHost();
    void LeaveHost();
    std::unordered_set<CBaseToolsModelInstance*> instances;
    // Names that differ only in case are one entry.
    std::set<std::string, NoCaseLess> missing; // files that instances wait for

private:
    IAssetSystem* m_pAssets = nullptr;
    IResourceSystem* m_pResources = nullptr;
} s_Models;

} // namespace

void FileListener::ListenToHost() {
    // The assignment is meant: the system is remembered, so that LeaveHost can tell whether it is
    // still the same one.
    if ((m_pResources = g_pResourceSystem)) m_pResources->AddListener(this);
    if ((m_pAssets = g_pAssetSystem)) m_pAssets->AddAssetFileListener(this);
}

void FileListener::LeaveHost() {
    // If the global has been cleared or replaced meanwhile, the remembered pointer is only
    // compared and not called.
    if (m_pResources && m_pResources == g_pResourceSystem) m_pResources->RemoveListener(this);
    if (m_pAssets && m_pAssets == g_pAssetSystem) m_pAssets->RemoveAssetFileListener(this);
}

void CModelInstanceManager::Add(CBaseToolsModelInstance& instance) {
    if (s_Models.instances.empty()) s_Models.ListenToHost();
    s_Models.instances.insert(&instance);
}

void CModelInstanceManager::Remove(CBaseToolsModelInstance& instance) {
    // Removing an instance that was never added erases nothing, so it can't end the listening.
    if (s_Models.instances.erase(&instance) && s_Models.instances.empty()) s_Models.LeaveHost();
}

// Instances attach others, and let them go, while they are made anew.
template <class Call> static void ForEachInstance(const Call& call) {
    // Calls may change the set, which could invalidate an iterator into it. Instances added
    // meanwhile are not visited, and those that have gone are skipped by comparing pointers,
    // without touching them.
    const std::vector<CBaseToolsModelInstance*> before(s_Models.instances.begin(), s_Models.instances.end());
    for (CBaseToolsModelInstance* instance : before)
        if (s_Models.instances.contains(instance)) call(*instance);
}

void CModelInstanceManager::Reload(ResourceBinding_t* model) {
    ForEachInstance([model](CBaseToolsModelInstance& instance) {
        // Compares the resource itself, not its name.
        if (instance.GetModel().Get() == model) instance.Reload();
    });
}

void CModelInstanceManager::NoteMissing(const char* name) { s_Models.missing.insert(name); }

void CModelInstanceManager::ShowAttachedModel(const char* name) {
    ForEachInstance([name](CBaseToolsModelInstance& instance) {
        if (std::ranges::any_of(instance.m_Children, [name](const auto& child) {
                // Only children still without data count. The parent is reloaded, not the child,
                // since it is the parent that attaches it.
                return !child->GetModelData() && K_stricmp_fast(child->GetModel().GetName(), name) == 0;
            }))
            instance.Reload();
    });
}

void CModelInstanceManager::ReloadAnimGraph(const char* name) {
    ForEachInstance([name](CBaseToolsModelInstance& instance) {
        // A copy of the handle is passed, so the argument stays valid if the member is replaced
        // during the call.
        if (instance.m_hAnimGraph && K_stricmp_fast(instance.m_hAnimGraph.GetName(), name) == 0)
            instance.BeginAnimGraph(CResourceHandle(instance.m_hAnimGraph));
        // Told to all instances, also those whose own graph is another one.
        instance.OnAnimGraphChanged(name);
    });
}

void FileListener::OnResourcesChanged(const ResourceChange_t* changes, int count) {
    for (const ResourceChange_t& change : std::span(changes, size_t(count))) {
        if (change.kind != RESOURCE_RELOADED) continue;
        if (change.type == ResourceTypeCode("kmdl")) CModelInstanceManager::Reload(change.resource);
        if (change.type == ResourceTypeCode("kanmgrph")) CModelInstanceManager::ReloadAnimGraph(change.resource->name);
    }
}

void FileListener::OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) {
    constexpr int kWritten = 1;
    for (const AssetFileChange_t& change : changes) {
        const char* name = change.asset->GetName();
        // The kind is tested first, so another change leaves the name waiting. It is erased before
        // the reload, which may then note it as missing again.
        if (change.kind != kWritten || !missing.erase(name)) continue;
        if (TextView(GetFileExtension(name)) == "kmdl")
            CModelInstanceManager::ShowAttachedModel(name);
        else
            CModelInstanceManager::ReloadAnimGraph(name);
    }
}
