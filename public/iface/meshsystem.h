#pragma once
// Models and meshes as the renderer has them.

#include "iface/sceneobject.h"
#include "iface/scenesystem.h"

class RayTracingEnvironment;

struct MeshGeometryVertex_t {
    Vector position, normal;
    int32_t bones[4] = {}; // of the mesh; unused ones have the weight 0
    float weights[4] = {};
    Vector2D texcoord{};
};

// What one draw call shows.
struct MeshGeometry_t {
    std::vector<MeshGeometryVertex_t> vertices;
    std::vector<int32_t> indices; // three for each triangle
    CResourceHandle material;
};

class IMeshRayTracing {
public:
    virtual ~IMeshRayTracing() = default;
    virtual RayTracingEnvironment& GetEnvironment() = 0;   // in the model's space, in its bind pose
    virtual int GetDrawCall(uint32_t userValue) const = 0; // that of a hit triangle
};

struct RenderModelMesh_t {
    std::string name;
    std::vector<SceneObjectDraw_t> draws;
    AABB_t bounds;
};

class IMeshSystem {
public:
    static constexpr const char* VERSION = "MeshSystem001";

    // In the world's list already, with the draws of all meshes; null for a model that isn't loaded. One that can be
    // posed has the bones of the model's bind pose.
    virtual CSceneObject* CreateModelObject(const CResourceHandle& model, const matrix3x4_t& transform, uint64_t flags,
                                            bool canBePosed, ISceneWorld* world) = 0;
    // A model that no file has, for as long as somebody holds it.
    virtual CResourceHandle CreateModel(const char* name, std::vector<RenderModelMesh_t> meshes) = 0;

    // By draw calls, for as long as the model is loaded; empty for a mesh that it doesn't have.
    virtual std::span<const MeshGeometry_t> GetGeometry(const CResourceHandle& model, int mesh) = 0;
    virtual std::shared_ptr<IMeshRayTracing> GetRayTracing(const CResourceHandle& model, int mesh) = 0;

    // Materials with the same number may be drawn together.
    virtual uint16_t GetSortId(const CResourceHandle& material) = 0;
    // The flags among `mask` that objects with such a material have.
    virtual uint64_t GetDefaultFlags(uint16_t sortId, uint64_t mask) = 0;

protected:
    ~IMeshSystem() = default;
};
