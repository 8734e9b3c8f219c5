/*
 * Counts a handle's reference for as long as the handle holds its resource, and releases the
 * resource with the last one. Resources flagged as tracked are also registered with the host.
 */
#include "common/resourcehandle.h"

#include "iface/globals.h"
#include "morv0/strings.h"

CResourceHandle::CResourceHandle(ResourceBinding_t* resource) : m_pResource(resource) {
    if (!resource) return;
    if (g_pResourceHandleUtils && resource->flags & RESOURCE_REFERENCES_TRACKED)
        g_pResourceHandleUtils->RegisterReference(resource);
    ++resource->referenceCount;
}

CResourceHandle::~CResourceHandle() {
    if (!m_pResource || !g_pResourceHandleUtils) return; // static objects outlive the host and its resources
    // Unregistering comes first, since the resource may be gone after its release.
    if (m_pResource->flags & RESOURCE_REFERENCES_TRACKED) g_pResourceHandleUtils->UnregisterReference(m_pResource);
    if (--m_pResource->referenceCount == 0) g_pResourceHandleUtils->ReleaseResource(m_pResource);
}

void GetResourceName(const CResourceHandle& handle, CUtlString& name) { name = handle.GetName(); }
