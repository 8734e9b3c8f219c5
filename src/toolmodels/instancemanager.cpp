#include "toolmodels/instancemanager.h"

#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "schemalib/type.h"
#include "toolmodels/modelinstance.h"

#include <unordered_set>

namespace {

struct ModelListener final : IToolsResourceListener {
    void OnResourcesChanged(const ResourceChange_t* changes, int count) override;
    std::unordered_set<CBaseToolsModelInstance*> instances;
} s_Models;

} // namespace

void CModelInstanceManager::Add(CBaseToolsModelInstance& instance) {
    if (s_Models.instances.empty() && g_pResourceSystem) g_pResourceSystem->AddListener(&s_Models);
    s_Models.instances.insert(&instance);
}

void CModelInstanceManager::Remove(CBaseToolsModelInstance& instance) {
    if (s_Models.instances.erase(&instance) && s_Models.instances.empty() && g_pResourceSystem)
        g_pResourceSystem->RemoveListener(&s_Models);
}

void CModelInstanceManager::Reload(ResourceBinding_t* model) {
    // Instances attach others, and let them go, while they are made anew.
    const std::vector<CBaseToolsModelInstance*> before(s_Models.instances.begin(), s_Models.instances.end());
    for (CBaseToolsModelInstance* instance : before)
        if (s_Models.instances.contains(instance) && instance->GetModel().Get() == model) instance->Reload();
}

void ModelListener::OnResourcesChanged(const ResourceChange_t* changes, int count) {
    for (const ResourceChange_t& change : std::span(changes, size_t(count)))
        if (change.kind == RESOURCE_RELOADED && change.type == ResourceTypeCode("kmdl"))
            CModelInstanceManager::Reload(change.resource);
}
