/*
 * Holds a reference to each listed resource and announces it to the host's tracker under its
 * normalized name. RemoveAll undoes both, once for each time a resource was added.
 */
#include "common/resourcehandlelist.h"

#include "common/resourcename.h"
#include "iface/globals.h"

#include <ranges>

static CResourceName NameOf(const ResourceBinding_t& resource) {
    CResourceName name;
    name.Set(resource.name);
    return name;
}

void CResourceHandleList::AddResources(std::span<ResourceBinding_t* const> resources) {
    for (ResourceBinding_t* resource : resources) {
        // Skipped resources take no reference, so RemoveAll must not meet them; they stay off the
        // list.
        if (g_pResourceHandleUtils->GetStatus(resource) != RESOURCE_LOADED) continue;
        g_pResourceSystem->GetResourceListTracker()->Announce(NameOf(*resource), this);
        if (resource->flags & RESOURCE_REFERENCES_TRACKED) g_pResourceHandleUtils->RegisterReference(resource);
        ++resource->referenceCount;
        m_Resources.push_back(resource);
    }
    // Runs once per call, even if nothing was added.
    OnResourcesAdded();
}

void CResourceHandleList::RemoveAll() {
    // Lists of static objects outlive the host and its resources.
    if (!g_pResourceSystem || !g_pResourceHandleUtils) return m_Resources.clear();
    // Withdrawing needs the resources' names, so it is finished for the whole list before the
    // second loop can release a resource.
    for (const ResourceBinding_t* resource : m_Resources)
        g_pResourceSystem->GetResourceListTracker()->Withdraw(NameOf(*resource), this);
    for (ResourceBinding_t* resource : m_Resources | std::views::reverse) {
        if (resource->flags & RESOURCE_REFERENCES_TRACKED) g_pResourceHandleUtils->UnregisterReference(resource);
        if (--resource->referenceCount == 0) g_pResourceHandleUtils->ReleaseResource(resource);
    }
    m_Resources.clear();
}
