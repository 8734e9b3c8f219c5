/*
 * Keeps pointers to the registered modules and manifests, without owning them, and reports the
 * files that a newly registered manifest names but that don't exist. Removing a pointer that isn't
 * registered does nothing.
 */
#include "standin/resourcemanifest.h"

#include "iface/filesystem.h"
#include "morv0/logging.h"
#include "standin/host.h"

#include <set>

namespace {

class ResourceManifestRegistry final : public IResourceManifestRegistry {
public:
    explicit ResourceManifestRegistry(StandInHost& host) : m_Host(host) {}

    void AddModule(ResourceManifestModule_t* module) override { m_Modules.insert(module); }
    void RemoveModule(ResourceManifestModule_t* module) override { m_Modules.erase(module); }
    void UnregisterManifest(ResourceManifest_t* manifest) override { m_Manifests.erase(manifest); }

    void RegisterManifest(ResourceManifest_t* manifest) override {
        // A manifest that is already registered isn't checked again, so its messages don't repeat.
        if (!m_Manifests.insert(manifest).second) return;
        auto* files = m_Host.Get<IFileSystem>();
        // Runs up to end, which is not an entry itself. A missing file only causes a message; the
        // manifest stays registered.
        for (const auto* entry = manifest->list->first; entry != manifest->list->end; ++entry)
            if (!files->FileExists(entry->name, "CONTENT"))
                DevMsg("The manifest %s names %s, which doesn't exist.\n", manifest->group, entry->name);
    }

private:
    StandInHost& m_Host;
    std::set<ResourceManifestModule_t*> m_Modules;
    std::set<ResourceManifest_t*> m_Manifests;
};

} // namespace

std::shared_ptr<IResourceManifestRegistry> MakeResourceManifestRegistry(StandInHost& host) {
    return std::make_shared<ResourceManifestRegistry>(host);
}
