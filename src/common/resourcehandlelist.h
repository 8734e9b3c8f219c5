#pragma once
// Keeps loaded resources in memory, and tells the host which list does.

#include "iface/resourcesystem.h"

#include <span>
#include <vector>

class CResourceHandleList {
public:
    CResourceHandleList() = default;
    virtual ~CResourceHandleList() { RemoveAll(); }
    CResourceHandleList(const CResourceHandleList&) = delete;
    CResourceHandleList& operator=(const CResourceHandleList&) = delete;

    // Resources that aren't loaded are left out. One that is added twice is held twice.
    void AddResources(std::span<ResourceBinding_t* const> resources);
    void AddResource(ResourceBinding_t* resource) { AddResources({&resource, 1}); }
    void RemoveAll();

    const std::vector<ResourceBinding_t*>& GetResources() const { return m_Resources; }

protected:
    virtual void OnResourcesAdded() {}

private:
    std::vector<ResourceBinding_t*> m_Resources;
};
