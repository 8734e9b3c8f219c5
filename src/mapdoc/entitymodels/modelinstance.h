#pragma once
// The model that a viewport shows for an entity. Whoever draws maps makes it, and map nodes tell it what to look like.

#include "mapdoc/hittest.h"
#include "mapdoc/mesh/materials.h"
#include "mathlib/angles.h"
#include "mathlib/color.h"
#include "morv0/keyvalues3.h"

class CMapNode;
class CToolRenderContext;

enum MapModelFlags_t : uint32_t {
    MAPMODEL_CASTS_SHADOWS = 0x1,
    MAPMODEL_DEFAULT = 0x2, // both, unless it is only for the editor
    MAPMODEL_STATIC = 0x4,
    MAPMODEL_TINTED_BY_LIGHT = 0x8,
    MAPMODEL_POSABLE = 0x10,
    MAPMODEL_OF_GAME = 0x20,
    MAPMODEL_POST_OCCLUSION_QUERY = 0x100,
    MAPMODEL_EXTRA_VERTEX_DATA = 0x200,
    MAPMODEL_OF_SMART_PROP = 0x400, // without keys of its own, it is drawn as models are that have no keys
};

struct MapModelDrawCall_t {
    int mesh = 0, drawCall = 0, vertexCount = 0;
    CMaterialHandle material;
    bool isShown = true;         // with the body groups that are chosen
    bool isSeenNear = true;      // at the best level of detail
    bool hasOwnLighting = false; // in the model's file; then nothing else lights its mesh
};

using MapReplacedMaterials_t =
    std::vector<std::pair<CMaterialHandle, CMaterialHandle>>; // the model's, and what is seen

struct MapModelVertices_t { // in the model's own space
    CUtlVector<Vector> positions, normals;
    CUtlVector<int> indices; // three for each triangle
    CUtlVector<Vector2D> texcoords;
    std::string_view bytes; // all that the renderer has of the vertices, while the model is loaded
};

// How its node shows it, where that isn't said by the node's keys.
struct MapModelDrawing_t {
    uint32_t hitId = 0; // what is drawn is hit as the node, with this id
    bool isHighlighted = false, isNonSolid = false;
    bool isTintedByInstances = false;            // already, but for their alpha
    std::optional<float> fadeStart{}, fadeEnd{}; // distances
    std::optional<int> shadowMode{};             // DisableShadows_t
};

class IMapModelInstance {
public:
    virtual ~IMapModelInstance() = default;

    virtual const char* GetModelName() const = 0;
    virtual AABB_t GetBounds() const = 0; // in its own space, without the scale
    virtual std::vector<MapModelDrawCall_t> GetDrawCalls() const = 0;
    virtual std::vector<CUtlString> GetAttachmentNames() const = 0;
    virtual std::vector<CUtlString> GetMaterialGroupNames() const = 0;
    // What the chosen material group shows in place of the material.
    virtual CMaterialHandle GetMaterialOfGroup(const CMaterialHandle& material) const = 0;

    virtual void SetTransform(const Vector& origin, const QAngle& angles, const Vector& scales) = 0;
    virtual void SetTint(const Color& color) = 0;
    virtual void SetLOD(int level) = 0; // the model's highest one at most
    // These return whether anything has changed.
    virtual bool SetMaterialGroup(const char* name) = 0;
    virtual bool SetBodyGroups(const KeyValues3& choices) = 0; // numbers by the groups' names
    virtual bool SetModelState(const KeyValues3& state) = 0;

    // Of the model whose animations it has; "": it has none.
    virtual CUtlString GetAnimatedModelName() const { return GetModelName(); }
    virtual std::vector<CUtlString> GetSequenceNames() const { return {}; } // and those of activities, for users
    virtual void SetDefaultSequence(const char* name) = 0;
    virtual bool HasAnimGraph() const = 0;
    virtual bool PlayAnimGraph(const char* asset) = 0; // "": that of the model. False when it can't run
    virtual void SetAnimGraphParameter(const char* name, const char* value) = 0;
    // Of the running graph. Nothing: none is running.
    virtual std::optional<std::vector<CUtlString>> GetAnimGraphParameterValues(const char* name) const = 0;

    // As its node does, where the node is.
    virtual void Render(CToolRenderContext& /*context*/, const MapModelDrawing_t& /*drawing*/ = {}) {}
    virtual void HitTest(CHitTestQuery& query, void* owner) = 0;
    virtual void UpdateCloth() {} // brings it to where the model is; there may be cloth or not, by the node's keys

    // The groups of meshes, a bit each, that are seen with this model state of an entity.
    virtual uint64_t GetMeshGroupsOfState(const char* /*modelState*/) const { return 0; }

    // For light baking.
    virtual bool WantsBakedLighting() const { return true; } // what the model's game data say
    virtual MapModelVertices_t GetVertices(int /*mesh*/, int /*drawCall*/) const { return {}; }
    virtual CUtlString GetMeshName(int /*mesh*/) const { return ""; } // of its resource
    // What one view of the model has in place of its own vertex data: its numbers are those of FormatNodeIDPath.
    // Without values, it has its own again; without a name, too, everywhere.
    virtual void SetVertexField(const char* /*view*/, int /*mesh*/, int /*drawCall*/, const char* /*name*/,
                                std::span<const Vector4D> /*values*/) {}
    // Which materials one view shows in place of the model's own; an empty list: none.
    virtual void SetReplacedMaterials(const char* /*view*/, const MapReplacedMaterials_t& /*materials*/) {}
    virtual std::vector<CMaterialHandle> GetMaterialsOfViews() const { return {}; } // all that these show instead
    // Its triangles as the view shows them, for rays through the map; null: they pass it.
    virtual RayTracingEnvironment* GetRayTraceGeometry(const char* /*view*/) { return nullptr; }
};

class IMapModelFactory {
public:
    // Null when the model can't be loaded.
    virtual std::unique_ptr<IMapModelInstance> CreateModel(const char* name, CMapNode& owner, uint32_t flags,
                                                           const char* defaultAnimation) = 0;

protected:
    ~IMapModelFactory() = default;
};
inline IMapModelFactory* g_pMapModelFactory = nullptr; // null: nobody draws maps, and entities show no models
