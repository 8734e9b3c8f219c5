#include "standin/resourcesystem.h"

#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "modelload/modelinterface.h"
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

// What the data of a resource points to.
struct ResourceData {
    CKeyValues3Context values;             // of KV3 documents …
    std::string bytes;                     // … and of all others,
    std::unique_ptr<IPulseGraphDef> graph; // except for those that are objects of the library
    std::unique_ptr<IModelResource> model;
};

struct LoadedResource : ResourceBinding_t {
    std::unique_ptr<ResourceData> loaded;
    std::vector<std::unique_ptr<ResourceData>> old; // before its file changed: others may still read them
};

// The module that has the class makes the object, of a KV3 document or its text. Null when there is no such module, or
// when the source is damaged.
template <class Object>
std::unique_ptr<Object> MakeObject(ISchemaSystem& schema, const char* className, const char* name,
                                   const auto&... source) {
    CSchemaClassInfo* info = schema.GetTypeScope("")->FindClass(className);
    if (!info) return nullptr;
    void* made = info->m_pOperate(*info, SchemaClassOperation::Allocate, nullptr, nullptr);
    std::unique_ptr<Object> object(static_cast<Object*>(made));
    CUtlString error;
    if (object->Load(source..., &error)) return object;
    Warning("%s: %s\n", name, error.c_str());
    return nullptr;
}

class ResourceSystem final : public IResourceSystem, private IResourceListTracker, private IAssetFileListener {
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
        if (ResourceBinding_t* loaded = FindResource(name)) return loaded;
        const std::string key = NormalName(name);
        auto loaded = std::make_unique<ResourceData>();
        if (!Read(key, &loaded->bytes)) {
            DevMsg("%s: can't load %s\n", owner, key.c_str());
            return nullptr;
        }
        void* data = Load(*loaded, key); // outside the lock, since a model asks for its materials
        if (!data) {
            DevMsg("%s: %s is damaged\n", owner, key.c_str());
            return nullptr;
        }
        std::scoped_lock lock(m_Mutex);
        LoadedResource& resource = GetBinding(key);
        if (!resource.data) { // no other thread was faster
            resource.loaded = std::move(loaded);
            resource.data = data;
        }
        return &resource;
    }

    // Which list keeps which resource loaded is of interest to a host that unloads by itself; this one doesn't.
    IResourceListTracker* GetResourceListTracker() override { return this; }
    void Announce(const CResourceName&, CResourceHandleList*) override {}
    void Withdraw(const CResourceName&, CResourceHandleList*) override {}

    void AddListener(IToolsResourceListener* listener) override {
        std::scoped_lock lock(m_Mutex);
        if (m_Listeners.empty()) m_Host.Get<IAssetSystem>()->AddAssetFileListener(this);
        m_Listeners.push_back(listener);
    }
    void RemoveListener(IToolsResourceListener* listener) override {
        std::scoped_lock lock(m_Mutex);
        if (std::erase(m_Listeners, listener) && m_Listeners.empty())
            m_Host.Get<IAssetSystem>()->RemoveAssetFileListener(this);
    }

    void Release(const ResourceBinding_t* resource) {
        std::map<std::string, LoadedResource>::node_type released; // after the lock: a model releases its materials
        std::scoped_lock lock(m_Mutex);
        if (resource->referenceCount == 0) released = m_Resources.extract(std::string(resource->name));
    }

private:
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override {
        for (const AssetFileChange_t& change : changes) {
            ResourceBinding_t* resource = change.kind == 1 ? FindResource(change.asset->GetName()) : nullptr;
            if (!resource) continue;
            ++resource->referenceCount;
            Reload(static_cast<LoadedResource&>(*resource));
            if (--resource->referenceCount == 0) Release(resource);
        }
    }
    // A file that can't be used leaves the resource as it was.
    void Reload(LoadedResource& resource) {
        auto loaded = std::make_unique<ResourceData>();
        void* data = Read(resource.name, &loaded->bytes) ? Load(*loaded, resource.name) : nullptr;
        if (!data) return;
        std::vector<IToolsResourceListener*> listeners;
        {
            std::scoped_lock lock(m_Mutex);
            resource.old.push_back(std::exchange(resource.loaded, std::move(loaded)));
            resource.data = data;
            listeners = m_Listeners;
        }
        const ResourceChange_t change{.resource = &resource,
                                      .type = ResourceTypeNumber(GetFileExtension(resource.name)),
                                      .kind = RESOURCE_RELOADED};
        for (IToolsResourceListener* listener : listeners) listener->OnResourcesChanged(&change, 1);
    }

    // Null when whoever loads such a resource couldn't use it.
    void* Load(ResourceData& data, const std::string& name) {
        ISchemaSystem& schema = *m_Host.Get<ISchemaSystem>();
        const std::string type = GetFileExtension(name);
        if (type == "kmdl") {
            data.model = MakeObject<IModelResource>(schema, "CModelResource", name.c_str(), data.bytes, name.c_str());
            return data.model ? data.model->GetData() : nullptr;
        }
        const bool isDocument = LoadKV3(&data.values, nullptr, data.bytes);
        if (type == "kpulse") {
            if (isDocument)
                data.graph = MakeObject<IPulseGraphDef>(schema, "CPulseGraphDef", name.c_str(), *data.values.Root());
            return data.graph.get();
        }
        if (isDocument) return &data.values;
        return type == "kdata" ? nullptr : &data.bytes;
    }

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
    std::vector<IToolsResourceListener*> m_Listeners;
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
