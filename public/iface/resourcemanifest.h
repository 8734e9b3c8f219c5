#pragma once
// Lists of the resources that code names. Modules hand theirs over while they are connected.

#include <cstddef>
#include <cstdint>

struct ResourceManifestEntry_t {
    const char* name;
    uint64_t reserved0;
    void** handle; // the module's variable that is reserved for the resource
    uint64_t reserved1[2];
};

struct ResourceManifestList_t {
    const ResourceManifestEntry_t* first;
    const ResourceManifestEntry_t* end;
};

struct ResourceManifest_t {
    const char* name; // may be null
    const char* group;
    const ResourceManifestList_t** listReference; // points to `list` below
    const char* sourceFile;
    int32_t sourceLine;
    bool registered;
    bool suppressed; // is never registered
    const ResourceManifestList_t* list;
    const ResourceManifestEntry_t* entries;
};
static_assert(sizeof(void*) != 8 ||
              (offsetof(ResourceManifest_t, registered) == 36 && offsetof(ResourceManifest_t, list) == 40));

// What the registry keeps of a module. The object is the module's own and outlives its registration.
struct ResourceManifestModule_t {
    const char* fileName;
};

class IResourceManifestRegistry {
public:
    static constexpr const char* VERSION = "ResourceManifestRegistry001";

    virtual void AddModule(ResourceManifestModule_t* module) = 0;
    virtual void RemoveModule(ResourceManifestModule_t* module) = 0;
    virtual void RegisterManifest(ResourceManifest_t* manifest) = 0;
    virtual void UnregisterManifest(ResourceManifest_t* manifest) = 0;

protected:
    ~IResourceManifestRegistry() = default;
};
