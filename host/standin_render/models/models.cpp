/*
 * Gives out models as scene objects, as triangles and for ray tracing. Loaded models are converted
 * when first asked for and cached by the address of their data; models made at run time consist of
 * draws handed in and are known by the address of their binding. The caches are shared by all
 * callers: the public methods that use them take m_Mutex, and the private lookups rely on it being
 * held.
 */
#include "standin_render/models/models.h"

#include "iface/globals.h"
#include "modelload/loadedmodel.h"
#include "raytrace/raytrace.h"
#include "standin_render/models/geometry.h"
#include "standin_render/models/posedobject.h"
#include "toolrender/toolmaterials.h"

#include <map>
#include <mutex>

namespace {

class MeshRayTracing final : public IMeshRayTracing {
public:
    explicit MeshRayTracing(std::span<const MeshGeometry_t> parts) {
        for (size_t drawCall = 0; drawCall < parts.size(); ++drawCall) {
            const MeshGeometry_t& part = parts[drawCall];
            const auto getPlace = [&](size_t index) { return part.vertices[size_t(part.indices[index])].position; };
            // Triangles are numbered from 0 within each draw call, whose own number goes along as
            // the user value; GetDrawCall turns that back. Indices 3, 4 and 5 make triangle 1.
            for (size_t i = 0; i + 2 < part.indices.size(); i += 3)
                m_Environment.AddTriangle(
                    int(i / 3), getPlace(i), getPlace(i + 1), getPlace(i + 2), {1, 1, 1}, 0, drawCall);
        }
        // Only after the last triangle has been added, as the structure is built over all of them.
        m_Environment.SetupAccelerationStructure();
    }
    RayTracingEnvironment& GetEnvironment() override { return m_Environment; }
    int GetDrawCall(uint32_t userValue) const override { return int(userValue); }

private:
    RayTracingEnvironment m_Environment;
};

struct Mesh {
    // Starts out empty rather than null, so a mesh without render data can be asked for its parts
    // like the others.
    std::shared_ptr<const ModelGeometry_t> geometry = std::make_shared<ModelGeometry_t>();
    std::vector<SceneObjectDraw_t> draws;
    std::shared_ptr<MeshRayTracing> rays; // once somebody has asked
};

struct Model {
    // Weak, so the cache doesn't keep a model loaded, and Find can tell when its data has gone.
    std::weak_ptr<const LoadedModel_t> source;
    std::vector<Mesh> meshes;
    AABB_t bounds;
};

RenderBufferPtr MakeBuffer(RenderBufferKind kind, const auto& values, const CUtlString& name) {
    // Without a device a draw simply has no buffers; geometry and bounds are still made.
    if (!g_pRenderDevice) return nullptr;
    const RenderBufferDesc_t desc{
        .kind = kind, .count = int32_t(values.size()), .stride = int32_t(sizeof values[0]), .name = name.Get()};
    return g_pRenderDevice->CreateBuffer(desc, std::as_bytes(std::span(values)));
}

Model MakeModel(const std::shared_ptr<const LoadedModel_t>& loaded) {
    Model model{.source = loaded, .meshes = {}, .bounds = {}};
    const CModel& data = loaded->m_Model;
    for (int i = 0; i < std::min(data.m_Meshes.Count(), loaded->m_Meshes.Count()); ++i) {
        // Added before the check below, so that meshes keep their numbers even if one in between
        // has nothing to render.
        Mesh& mesh = model.meshes.emplace_back();
        const CRenderMesh* renderMesh = data.GetRenderMesh(i);
        if (!renderMesh) continue;
        mesh.geometry = std::make_shared<ModelGeometry_t>(MakeModelGeometry(*loaded->m_Meshes[i], *renderMesh));
        // The same k finds a part and its drawn vertices, which MakeModelGeometry keeps in one
        // order. Each draw also takes over the group and LOD masks of its mesh.
        for (size_t k = 0; k < mesh.geometry->parts.size(); ++k) {
            const MeshGeometry_t& part = mesh.geometry->parts[k];
            for (const MeshGeometryVertex_t& vertex : part.vertices) model.bounds.AddPoint(vertex.position);
            mesh.draws.push_back(
                {.layout = GetColoredVertexLayout(),
                 .vertices = MakeBuffer(RenderBufferKind::Vertices, mesh.geometry->vertices[k], data.m_sName),
                 .indices = MakeBuffer(RenderBufferKind::Indices, part.indices, data.m_sName),
                 .count = int32_t(part.indices.size()),
                 .material = part.material,
                 .groups = data.GetMeshGroupMask(i),
                 .lods = data.m_Meshes[i].m_nLODMask});
        }
    }
    return model;
}

// A model that no file has.
struct MadeModel : ResourceBinding_t {
    // The name of the binding points in here, so this has to live as long as the binding does and
    // must not move.
    std::string text;
    std::vector<RenderModelMesh_t> meshes;
};

} // namespace

class StandInModels::System final : public IMeshSystem {
public:
    CSceneObject* CreateModelObject(const CResourceHandle& resource, const matrix3x4_t& transform, uint64_t flags,
                                    bool canBePosed, ISceneWorld* world) override {
        std::shared_ptr<CSceneObject> object;
        {
            // Held while the caches are read and copied from, and released before the scene system
            // is called.
            std::scoped_lock lock(m_Mutex);
            // Made models come first. They have no skeleton here, so canBePosed makes no
            // difference to them.
            if (const MadeModel* made = FindMade(resource)) {
                object = std::make_shared<CSceneObject>();
                for (const RenderModelMesh_t& mesh : made->meshes) {
                    object->draws.insert(object->draws.end(), mesh.draws.begin(), mesh.draws.end());
                    if (mesh.bounds.IsValid()) object->localBounds.AddBox(mesh.bounds);
                }
            } else if (const Model* model = Find(resource)) {
                const std::shared_ptr<const LoadedModel_t> source = model->source.lock();
                // Posing needs bones or shapes to act on; a model with neither becomes a plain
                // object even if it may be posed.
                if (canBePosed && (source->m_Model.GetNumBones() > 0 || !source->m_Model.m_Morphs.empty())) {
                    PosedModelObject::Meshes meshes;
                    for (const Mesh& mesh : model->meshes) meshes.push_back(mesh.geometry);
                    object = std::make_shared<PosedModelObject>(source, std::move(meshes));
                    // Room for every bone comes first, then the bind pose is written into it,
                    // placed by the transform, so the object has a valid pose before anybody sets
                    // one.
                    object->bones.resize(size_t(source->m_Model.GetNumBones()));
                    source->m_Model.ComputeBindPoseMatrices(transform, 0, object->bones);
                } else {
                    object = std::make_shared<CSceneObject>();
                }
                for (const Mesh& mesh : model->meshes)
                    object->draws.insert(object->draws.end(), mesh.draws.begin(), mesh.draws.end());
                object->localBounds = model->bounds;
            }
        }
        if (!object || !g_pSceneSystem) return nullptr;
        object->transform = transform;
        object->flags = flags;
        return g_pSceneSystem->AddObject(std::move(object), world);
    }

    CResourceHandle CreateModel(const char* name, std::vector<RenderModelMesh_t> meshes) override {
        std::scoped_lock lock(m_Mutex);
        // Made models that no handle refers to any more are cleared away here, when the next one
        // is made, rather than when their last handle goes.
        std::erase_if(m_Made, [](const auto& made) { return made->referenceCount == 0; });
        // Held by pointer, because handles and FindMade go by the address, which must stay the
        // same when the vector grows.
        MadeModel& made = *m_Made.emplace_back(std::make_unique<MadeModel>());
        made.text = name;
        made.name = made.text.c_str();
        made.meshes = std::move(meshes);
        // The handle is built before the lock is released, so no other call can clear the new
        // entry away in between.
        return &made;
    }

    // The span points into the cache and owns nothing: it holds for as long as the loaded model
    // does. A model or mesh number that isn't known gives an empty one.
    std::span<const MeshGeometry_t> GetGeometry(const CResourceHandle& resource, int mesh) override {
        std::scoped_lock lock(m_Mutex);
        const Mesh* found = FindMesh(resource, mesh);
        return found ? std::span<const MeshGeometry_t>(found->geometry->parts) : std::span<const MeshGeometry_t>();
    }

    std::shared_ptr<IMeshRayTracing> GetRayTracing(const CResourceHandle& resource, int number) override {
        std::scoped_lock lock(m_Mutex);
        Mesh* mesh = FindMesh(resource, number);
        if (!mesh || mesh->geometry->parts.empty()) return nullptr;
        // Built under the lock and then kept, so callers who ask at the same time share one
        // structure. The shared pointer lets them hold it even after the cache has dropped the
        // model.
        if (!mesh->rays) mesh->rays = std::make_shared<MeshRayTracing>(mesh->geometry->parts);
        return mesh->rays;
    }

    uint16_t GetSortId(const CResourceHandle&) override { return 0; }
    uint64_t GetDefaultFlags(uint16_t, uint64_t mask) override { return mask; }

private:
    const MadeModel* FindMade(const CResourceHandle& resource) const {
        const auto found = std::ranges::find(m_Made, resource.Get(), &std::unique_ptr<MadeModel>::get);
        return found == m_Made.end() ? nullptr : found->get();
    }

    // Made when somebody first asks, and again when the file was loaded again. Null for what is no loaded model.
    Model* Find(const CResourceHandle& resource) {
        const std::shared_ptr<const LoadedModel_t> loaded = FindLoadedModel(resource.Get());
        if (!loaded) return nullptr;
        const auto known = m_Models.find(loaded.get());
        // The address alone isn't enough: new data may lie where a model that has gone used to be.
        // Comparing the source as well keeps its old geometry from being handed out.
        if (known != m_Models.end() && known->second.source.lock() == loaded) return &known->second;
        // Entries whose model has gone are dropped only when a new one has to be made, so the
        // usual lookup stays short.
        std::erase_if(m_Models, [](const auto& entry) { return entry.second.source.expired(); });
        return &(m_Models[loaded.get()] = MakeModel(loaded));
    }
    Mesh* FindMesh(const CResourceHandle& resource, int mesh) {
        // The pointer leads into the cache, so callers use it only while they hold the lock.
        Model* model = Find(resource);
        return model && mesh >= 0 && size_t(mesh) < model->meshes.size() ? &model->meshes[size_t(mesh)] : nullptr;
    }

    std::mutex m_Mutex;
    std::map<const LoadedModel_t*, Model> m_Models;
    std::vector<std::unique_ptr<MadeModel>> m_Made;
};

StandInModels::StandInModels() : m_pSystem(std::make_unique<System>()) { g_pMeshSystem = m_pSystem.get(); }
// Runs before the members are destroyed, so the global pointer is cleared while the system still
// exists.
StandInModels::~StandInModels() { g_pMeshSystem = nullptr; }
