#include "standin/resourcesystem.h"

#include "iface/filesystem.h"
#include "morv0/buffer.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "morv0/text.h"
#include "pulse/graphinterface.h"
#include "schemalib/classinfo.h"
#include "standin/assettypes.h"
#include "standin/host.h"
#include "standin/resourcefile.h"

#include <map>
#include <mutex>

namespace {

struct LoadedResource : ResourceBinding_t {
    CKeyValues3Context values;             // what `data` points to for resources that are KV3 documents …
    std::string bytes;                     // … and for all others
    std::unique_ptr<IPulseGraphDef> graph; // … except for Pulse graphs
};

// The module that has the class makes the graph. Null when there is none, or when the document is damaged.
std::unique_ptr<IPulseGraphDef> LoadGraph(ISchemaSystem& schema, const KeyValues3& document, const char* name) {
    CSchemaClassInfo* info = schema.GetTypeScope("")->FindClass("CPulseGraphDef");
    if (!info) return nullptr;
    void* object = info->m_pOperate(*info, SchemaClassOperation::Allocate, nullptr, nullptr);
    std::unique_ptr<IPulseGraphDef> graph(static_cast<IPulseGraphDef*>(object));
    CUtlString error;
    if (graph->Load(document, &error)) return graph;
    Warning("%s: %s\n", name, error.c_str());
    return nullptr;
}

class ResourceSystem final : public IResourceSystem, private IResourceListTracker {
public:
    explicit ResourceSystem(StandInHost& host) : m_Host(host) {}

    ResourceBinding_t* FindResource(const char* name) override {
        std::scoped_lock lock(m_Mutex);
        auto found = m_Resources.find(NormalName(name));
        return found != m_Resources.end() && found->second.data ? &found->second : nullptr;
    }

    ResourceBinding_t* GetResourceBinding(const char* name) override {
        std::scoped_lock lock(m_Mutex);
        return &GetBinding(NormalName(name));
    }

    ResourceBinding_t* FindOrLoadResource(const char* name, const char* owner) override {
        std::scoped_lock lock(m_Mutex);
        const std::string key = NormalName(name);
        if (auto found = m_Resources.find(key); found != m_Resources.end() && found->second.data) return &found->second;
        std::string bytes;
        if (!Read(key, &bytes)) {
            DevMsg("%s: can't load %s\n", owner, key.c_str());
            return nullptr;
        }
        LoadedResource& resource = GetBinding(key);
        resource.bytes = std::move(bytes);
        const bool isDocument = LoadKV3(&resource.values, nullptr, resource.bytes);
        const bool isGraph = EndsWithNoCase(key, ".kpulse");
        if (isDocument && isGraph)
            resource.graph = LoadGraph(*m_Host.Get<ISchemaSystem>(), *resource.values.Root(), resource.name);
        // Whoever loads data files counts on a document, and whoever loads graphs on a graph.
        if (isGraph ? !resource.graph : !isDocument && EndsWithNoCase(key, ".kdata")) {
            DevMsg("%s: %s is damaged\n", owner, key.c_str());
            if (resource.referenceCount == 0) m_Resources.erase(key);
            return nullptr;
        }
        resource.data = isGraph      ? static_cast<void*>(resource.graph.get())
                        : isDocument ? static_cast<void*>(&resource.values)
                                     : &resource.bytes;
        return &resource;
    }

    // Which list keeps which resource loaded is of interest to a host that unloads by itself; this one doesn't.
    IResourceListTracker* GetResourceListTracker() override { return this; }
    void Announce(const CResourceName&, CResourceHandleList*) override {}
    void Withdraw(const CResourceName&, CResourceHandleList*) override {}

    void Release(const ResourceBinding_t* resource) {
        std::scoped_lock lock(m_Mutex);
        if (resource->referenceCount == 0) m_Resources.erase(std::string(resource->name));
    }

private:
    LoadedResource& GetBinding(const std::string& key) {
        auto [place, isNew] = m_Resources.try_emplace(key);
        place->second.name = place->first.c_str();
        return place->second;
    }

    static std::string NormalName(TextView name) {
        std::string normal = LowerText(name);
        FixupPathName(normal, '/');
        return normal;
    }

    // The compiled file's data. What nobody has compiled yet is taken from its source, so that a new workspace works.
    bool Read(const std::string& name, std::string* out) {
        auto* files = m_Host.Get<IFileSystem>();
        CUtlBuffer file;
        if (files->ReadFile((name + "_c").c_str(), "GAME", file))
            *out = FindBlock(file.View(), RESOURCE_DATA);
        else if (files->ReadFile(name.c_str(), "CONTENT", file))
            *out = file.View();
        else
            return false;
        return true;
    }

    StandInHost& m_Host;
    std::mutex m_Mutex;
    std::map<std::string, LoadedResource> m_Resources; // never moved, since handles point to them
};

class ResourceHandleUtils final : public IResourceHandleUtils {
public:
    explicit ResourceHandleUtils(StandInHost& host) : m_Host(host) {}

    ResourceStatus_t GetStatus(const ResourceBinding_t* resource) override {
        return resource && resource->data ? RESOURCE_LOADED : RESOURCE_NOT_LOADED;
    }
    uint64_t GetResourceType(const ResourceBinding_t* resource) override {
        return ResourceTypeNumber(GetFileExtension(resource->name));
    }
    // No resource here has its references tracked.
    void RegisterReference(ResourceBinding_t*, int) override {}
    void UnregisterReference(ResourceBinding_t*, int) override {}
    void ReleaseResource(ResourceBinding_t* resource) override {
        static_cast<ResourceSystem*>(m_Host.Get<IResourceSystem>())->Release(resource);
    }

private:
    StandInHost& m_Host;
};

} // namespace

std::shared_ptr<IResourceSystem> MakeResourceSystem(StandInHost& host) {
    return std::make_shared<ResourceSystem>(host);
}
std::shared_ptr<IResourceHandleUtils> MakeResourceHandleUtils(StandInHost& host) {
    return std::make_shared<ResourceHandleUtils>(host);
}
