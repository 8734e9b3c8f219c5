/*
 * Implements the render device and the scene system in plain memory: buffers and textures are byte
 * vectors, and worlds are lists of objects. The constructor of StandInRenderer puts both into the
 * global pointers, through which other code reaches them, and the destructor takes them out again.
 * Callers share ownership of buffers and textures, while a world owns its objects until they are
 * deleted or the world is released. Device and Scenes each guard their lists with a mutex of their
 * own; the memory counts are atomic instead.
 */
#include "standin_render/renderer.h"

#include "bitmap/floatbitmap.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "mathlib/decl_types.h"

#include <cstring>
#include <deque>
#include <mutex>
#include <unordered_map>

namespace {

// Buffers may outlive their device, and take themselves off its list even then.
struct Counts {
    // Atomic, because buffers and textures count themselves in and out without holding the
    // device's mutex.
    std::atomic<int32_t> buffers = 0, textures = 0;
    std::atomic<size_t> bytes = 0;
};

class Buffer final : public IRenderBuffer {
public:
    Buffer(std::shared_ptr<Counts> counts, const RenderBufferDesc_t& desc, std::span<const std::byte> data, size_t size)
        : m_pCounts(std::move(counts)), m_Desc(desc) {
        // Reserving first spares a second allocation when data is shorter than the buffer. The
        // rest becomes zeros. CreateBuffer has made sure that data is not longer than size.
        m_Bytes.reserve(size);
        m_Bytes.assign(data.begin(), data.end());
        m_Bytes.resize(size);
        ++m_pCounts->buffers;
        m_pCounts->bytes += size;
    }
    ~Buffer() override {
        --m_pCounts->buffers;
        // Write never changes the size, so exactly what the constructor added is taken off.
        m_pCounts->bytes -= m_Bytes.size();
    }

    const RenderBufferDesc_t& GetDesc() const override { return m_Desc; }
    std::span<const std::byte> GetBytes() const override { return m_Bytes; }
    bool Write(size_t offset, std::span<const std::byte> bytes) override {
        // Subtracts instead of adding, since offset plus size could overflow. In a buffer of 100
        // bytes, 10 bytes at offset 90 fit and 11 do not; nothing is written then.
        if (offset > m_Bytes.size() || bytes.size() > m_Bytes.size() - offset) return false;
        std::ranges::copy(bytes, m_Bytes.begin() + offset);
        return true;
    }

private:
    std::shared_ptr<Counts> m_pCounts;
    RenderBufferDesc_t m_Desc;
    std::vector<std::byte> m_Bytes;
};

class Texture final : public IRenderTexture {
public:
    Texture(std::shared_ptr<Counts> counts, const RenderTextureDesc_t& desc, size_t size)
        : m_pCounts(std::move(counts)), m_Desc(desc), m_Texels(size) {
        ++m_pCounts->textures;
        m_pCounts->bytes += size;
    }
    ~Texture() override {
        --m_pCounts->textures;
        m_pCounts->bytes -= m_Texels.size();
    }

    const RenderTextureDesc_t& GetDesc() const override { return m_Desc; }
    std::vector<std::byte> Read() const override { return m_Texels; }
    bool Write(std::span<const std::byte> texels) override {
        // Only the whole texture can be replaced, never a part.
        if (texels.size() != m_Texels.size()) return false;
        std::ranges::copy(texels, m_Texels.begin());
        return true;
    }

private:
    std::shared_ptr<Counts> m_pCounts;
    RenderTextureDesc_t m_Desc;
    std::vector<std::byte> m_Texels;
};

// Bytes of one texel. Formats that are not listed count as four bytes, and a texture without a
// format takes no memory.
size_t GetTexelSize(VertexFormat_t format) {
    switch (format) {
    case VERTEX_FORMAT_FLOAT4: return 16;
    case VERTEX_FORMAT_FLOAT3: return 12;
    case VERTEX_FORMAT_HALF4:
    case VERTEX_FORMAT_SHORT4:
    case VERTEX_FORMAT_FLOAT2: return 8;
    case VERTEX_FORMAT_NONE: return 0;
    default: return 4;
    }
}

// Keeps three containers in step: m_Places has the index of each present object in both lists.
// Removing leaves a null at that index in both, so that no other index changes until CloseGaps
// moves everything up and numbers it anew, in the same order.
class World final : public ISceneWorld {
public:
    World(const char* name, SceneWorldKind_t kind) : m_Name(name), m_Kind(kind) {}
    const char* GetName() const override { return m_Name.c_str(); }
    SceneWorldKind_t GetKind() const override { return m_Kind; }
    // The span points into m_Objects and is good only until the next Add or Remove: the first may
    // move the list, the second puts a null into it.
    std::span<CSceneObject* const> GetObjects() const override {
        CloseGaps();
        return m_Objects;
    }

    void Add(std::shared_ptr<CSceneObject> object) {
        // Gaps count as well, since the object goes to the end of the list with them.
        m_Places[object.get()] = m_Objects.size();
        m_Objects.push_back(object.get());
        m_Owned.push_back(std::move(object));
    }
    // Hands the ownership back, so that the caller decides when the object dies. Null if it is not
    // in this world.
    std::shared_ptr<CSceneObject> Remove(CSceneObject* object) {
        const auto found = m_Places.find(object);
        if (found == m_Places.end()) return nullptr;
        std::shared_ptr<CSceneObject> removed = std::move(m_Owned[found->second]);
        m_Objects[found->second] = nullptr;
        m_Places.erase(found);
        // Of 10 slots, 5 may be empty; when only 4 objects are left, the gaps are closed. The
        // lists thus stay in proportion to what they hold, and the cost is spread over many
        // removals.
        if (m_Places.size() < m_Objects.size() / 2) CloseGaps(); // nobody may ever look
        return removed;
    }

private:
    // Thousands may leave at once, so that the others move up only when somebody looks at them.
    void CloseGaps() const {
        // A removed object loses its place but leaves its slot, so equal sizes mean that there are
        // no gaps.
        if (m_Places.size() == m_Objects.size()) return;
        std::erase(m_Objects, nullptr);
        std::erase(m_Owned, nullptr);
        for (size_t i = 0; i < m_Objects.size(); ++i) m_Places[m_Objects[i]] = i;
    }

    std::string m_Name;
    SceneWorldKind_t m_Kind;
    mutable std::vector<CSceneObject*> m_Objects;               // null where one has left
    mutable std::vector<std::shared_ptr<CSceneObject>> m_Owned; // the same, in the same order
    mutable std::unordered_map<const CSceneObject*, size_t> m_Places;
};

} // namespace

struct StandInRenderer::Device final : IRenderDevice {
    // The average colour of a picture in linear light, without alpha, or a middle grey if there is
    // no picture. Half black and half white give 0.5, where averaging the stored bytes would give
    // about 0.21. It relies on four bytes a texel, as FindTexture makes them.
    Vector GetTextureColor(const ResourceBinding_t* resource) override {
        const RenderTexturePtr texture = FindTexture(resource);
        if (!texture) return {0.5f, 0.5f, 0.5f};
        const std::vector<std::byte> texels = texture->Read();
        Vector sum;
        for (size_t i = 0; i < texels.size(); i += 4)
            for (int channel = 0; channel < 3; ++channel)
                sum[channel] += SrgbGammaToLinear(float(texels[i + size_t(channel)]) / 255);
        return sum / (float(texels.size()) / 4);
    }

    // Resources of the stand-in host that are pictures.
    RenderTexturePtr FindTexture(const ResourceBinding_t* resource) override {
        if (!resource || !g_pFullFileSystem) return nullptr;
        // Held while the file is loaded, too, so that two threads do not load the same picture.
        // CreateTexture below must therefore not take this mutex.
        std::scoped_lock lock(mutex);
        // Makes an empty entry for a new name. The reference stays good, as an unordered_map never
        // moves its elements.
        std::weak_ptr<IRenderTexture>& known = textures[resource->name];
        if (const RenderTexturePtr texture = known.lock()) return texture;
        const int64_t time = g_pFullFileSystem->GetFileTime(resource->name, "CONTENT");
        const auto tried = failed.find(resource->name); // it is asked for in each picture
        // A file that could not be loaded is tried again only once its time has changed.
        if (tried != failed.end() && tried->second == time) return nullptr;
        CBufferString path;
        FloatBitMap_t picture;
        if (!g_pFullFileSystem->RelativePathToFullPath(resource->name, "CONTENT", &path) ||
            !picture.LoadFromFile(path.Get(), 0)) { // as the file has it
            failed[resource->name] = time;
            return nullptr;
        }
        const int width = picture.GetColumns(), height = picture.GetRows();
        std::vector<std::byte> texels(size_t(width) * size_t(height) * 4);
        if (!picture.WriteToBuffer(texels.data(), texels.size(), IMAGE_FORMAT_RGBA8888, {})) return nullptr;
        const RenderTexturePtr texture =
            CreateTexture({.width = width, .height = height, .name = resource->name}, texels);
        // Kept weakly: the texture goes with its last holder, and the next call loads the file
        // again. Whoever wants to keep it must hold the pointer.
        known = texture;
        return texture;
    }

    const RenderInputLayout_t* CreateInputLayout(const char* name,
                                                 std::span<const PackedInputLayoutField_t> fields) override {
        std::scoped_lock lock(mutex);
        // The name alone decides, and the fields are not compared, so one name must stand for the
        // same fields everywhere.
        for (const RenderInputLayout_t& layout : layouts)
            if (layout.name == name) return &layout;
        return &layouts.emplace_back(RenderInputLayout_t{name, {fields.begin(), fields.end()}});
    }

    RenderBufferPtr CreateBuffer(const RenderBufferDesc_t& desc, std::span<const std::byte> data) override {
        if (desc.count < 0 || desc.stride < 0) return nullptr;
        // Widened before multiplying: 70000 elements of 70000 bytes would overflow 32 bits. A
        // count of 0 gives an empty buffer, and data may be shorter than the buffer but not
        // longer.
        const size_t size = size_t(desc.count) * size_t(desc.stride);
        if (data.size() > size) return nullptr;
        return std::make_shared<Buffer>(counts, desc, data, size);
    }

    RenderTexturePtr CreateTexture(const RenderTextureDesc_t& desc, std::span<const std::byte> texels) override {
        constexpr int32_t kMaxSize = 16384;
        if (desc.width < 1 || desc.height < 1 || desc.width > kMaxSize || desc.height > kMaxSize) return nullptr;
        auto texture =
            std::make_shared<Texture>(counts, desc, size_t(desc.width) * desc.height * GetTexelSize(desc.format));
        // Without texels the texture stays zero. Texels of the wrong size give null rather than a
        // half filled texture.
        return texels.empty() || texture->Write(texels) ? texture : nullptr;
    }

    RenderMemory_t GetMemory() const override { return {counts->buffers, counts->textures, counts->bytes}; }

    std::mutex mutex;
    std::deque<RenderInputLayout_t> layouts; // which never move
    std::unordered_map<std::string, std::weak_ptr<IRenderTexture>> textures;
    std::unordered_map<std::string, int64_t> failed; // when the files that are no pictures were written
    std::shared_ptr<Counts> counts = std::make_shared<Counts>();
};

struct StandInRenderer::Scenes final : ISceneSystem {
    const ResourceBinding_t* GetLightCookieTexture(int32_t cookie) override {
        std::scoped_lock lock(mutex);
        return cookie >= 0 && size_t(cookie) < cookies.size() ? cookies[size_t(cookie)].Get() : nullptr;
    }
    // The number is an index into cookies, which only grows, so it stays valid, and the same
    // texture gets the same number again. -1 when there is no such picture.
    int32_t FindOrAddLightCookie(const char* name) override {
        const CResourceHandle texture = g_pResourceSystem ? g_pResourceSystem->GetResourceBinding(name) : nullptr;
        // Done before locking, so that loading a file does not hold up the scene system.
        if (!texture || !g_pRenderDevice->FindTexture(texture.Get())) return -1;
        std::scoped_lock lock(mutex);
        const auto cookie = std::ranges::find(cookies, texture) - cookies.begin();
        if (size_t(cookie) == cookies.size()) cookies.push_back(texture);
        return int32_t(cookie);
    }

    ISceneWorld* CreateSceneWorld(const char* name, SceneWorldKind_t kind) override {
        std::scoped_lock lock(mutex);
        return worlds.emplace_back(std::make_unique<World>(name, kind)).get();
    }
    void ReleaseSceneWorld(ISceneWorld* world) override {
        // Declared before the lock and so destroyed after it: the world's objects die when the
        // mutex is free again. A world that is not in the list is ignored.
        std::unique_ptr<World> released;
        std::scoped_lock lock(mutex);
        const auto at = std::ranges::find(worlds, world, &std::unique_ptr<World>::get);
        if (at == worlds.end()) return;
        released = std::move(*at);
        worlds.erase(at);
    }
    CSceneObject* AddObject(std::shared_ptr<CSceneObject> object, ISceneWorld* world) override {
        std::scoped_lock lock(mutex);
        const auto at = std::ranges::find(worlds, world, &std::unique_ptr<World>::get);
        if (!object || at == worlds.end()) return nullptr;
        // DeleteObject finds the world through this. It is set, and the bounds are computed,
        // before the object can be seen in the world.
        object->world = world;
        object->UpdateBounds();
        // Taken before the move, which leaves object empty.
        CSceneObject* const added = object.get();
        (*at)->Add(std::move(object));
        return added;
    }
    void DeleteObject(CSceneObject* object) override {
        std::shared_ptr<CSceneObject> removed; // goes after the lock, since it may hold the last of others
        std::scoped_lock lock(mutex);
        if (object && object->world) removed = static_cast<World*>(object->world)->Remove(object);
    }
    void ObjectChanged(CSceneObject& object, SceneObjectChange what) override {
        // The bounds follow from the transform and the vertices, so other changes need no work
        // here.
        if (what == SceneObjectChange::Transform || what == SceneObjectChange::Vertices) object.UpdateBounds();
    }

    std::mutex mutex;
    std::vector<std::unique_ptr<World>> worlds;
    std::vector<CResourceHandle> cookies;
};

// The globals hold one device and one scene system, so only one renderer should live at a time.
StandInRenderer::StandInRenderer() : m_pDevice(std::make_unique<Device>()), m_pScenes(std::make_unique<Scenes>()) {
    g_pRenderDevice = m_pDevice.get();
    g_pSceneSystem = m_pScenes.get();
}

StandInRenderer::~StandInRenderer() {
    // The objects go while both globals are still set, in case their destruction reaches for them.
    m_pScenes->worlds.clear();
    g_pSceneSystem = nullptr;
    g_pRenderDevice = nullptr;
}

std::vector<ISceneWorld*> StandInRenderer::GetWorlds() const {
    std::vector<ISceneWorld*> worlds;
    for (const auto& world : m_pScenes->worlds) worlds.push_back(world.get());
    return worlds;
}

// Joins the objects of all worlds of one kind, in the order in which the worlds were created. The
// pointers own nothing and last only as long as the objects stay in their worlds.
std::vector<CSceneObject*> StandInRenderer::GetObjects(SceneWorldKind_t kind) const {
    std::vector<CSceneObject*> objects;
    for (const ISceneWorld* world : GetWorlds())
        if (world->GetKind() == kind)
            objects.insert(objects.end(), world->GetObjects().begin(), world->GetObjects().end());
    return objects;
}

RenderMemory_t StandInRenderer::GetMemory() const { return m_pDevice->GetMemory(); }
