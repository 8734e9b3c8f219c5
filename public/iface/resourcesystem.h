#pragma once
// Loaded resources and the handles that keep them loaded.

#include <atomic>
#include <cstdint>

class CResourceHandleList;
class CResourceName;

inline constexpr uint8_t RESOURCE_REFERENCES_TRACKED = 0x20;
enum ResourceStatus_t : int { RESOURCE_NOT_LOADED = 0, RESOURCE_LOADING = 1, RESOURCE_FAILED = 2, RESOURCE_LOADED = 3 };

// What a handle points to: one object for each resource, for as long as somebody holds a reference.
struct ResourceBinding_t {
    void* data = nullptr;  // as the resource's type has it; null while it isn't loaded
    const char* name = ""; // as IAsset::GetName gives it
    uint8_t flags = 0;
    std::atomic<int32_t> referenceCount = 0;
};

// Is told which list keeps which resource loaded.
class IResourceListTracker {
public:
    virtual void Announce(const CResourceName& name, CResourceHandleList* list) = 0;
    virtual void Withdraw(const CResourceName& name, CResourceHandleList* list) = 0;

protected:
    ~IResourceListTracker() = default;
};

// What a host that reloads changed resources tells of them.
struct ResourceChange_t {
    uint64_t reserved = 0;
    ResourceBinding_t* resource = nullptr;
    uint64_t type = 0; // the extension as a number, its first character lowest
    uint32_t kind = 0;
};
inline constexpr uint32_t RESOURCE_RELOADED = 2;

class IToolsResourceListener {
public:
    virtual void OnResourcesChanged(const ResourceChange_t* changes, int count) = 0;

protected:
    ~IToolsResourceListener() = default;
};

class IResourceSystem {
public:
    static constexpr const char* VERSION = "ResourceSystem013";

    // The resource when it is loaded already; else null. Takes no reference.
    virtual ResourceBinding_t* FindResource(const char* name) = 0;
    // Loads the resource and waits for it; null when that fails. `owner` names the caller in the host's lists. The
    // caller takes a reference before its next call of the resource system.
    virtual ResourceBinding_t* FindOrLoadResource(const char* name, const char* owner) = 0;
    virtual IResourceListTracker* GetResourceListTracker() = 0;
    // What handles to the resource point to, whether it is loaded or not, and without loading it. The name is in its
    // normal form. The caller takes a reference before its next call of the resource system.
    virtual ResourceBinding_t* GetResourceBinding(const char* name) = 0;

    // Of hosts that reload changed resources. Each listener is told until it is removed.
    virtual void AddListener(IToolsResourceListener* /*listener*/) {}
    virtual void RemoveListener(IToolsResourceListener* /*listener*/) {}

protected:
    ~IResourceSystem() = default;
};

class IResourceHandleUtils {
public:
    static constexpr const char* VERSION = "ResourceHandleUtils001";

    virtual ResourceStatus_t GetStatus(const ResourceBinding_t* resource) = 0;
    // The extension as a number, its first character lowest: "kmat", "ktex".
    virtual uint64_t GetResourceType(const ResourceBinding_t* resource) = 0;
    // Only for resources with RESOURCE_REFERENCES_TRACKED, before the count is changed. `kind` 2 is a strong handle.
    virtual void RegisterReference(ResourceBinding_t* resource, int kind = 2) = 0;
    virtual void UnregisterReference(ResourceBinding_t* resource, int kind = 2) = 0;
    // Gives a resource back whose count has become 0.
    virtual void ReleaseResource(ResourceBinding_t* resource) = 0;

protected:
    ~IResourceHandleUtils() = default;
};
