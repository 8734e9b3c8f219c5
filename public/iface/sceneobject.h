#pragma once
// What stands in a scene world: a plain record that tools fill and renderers read.
//
//     auto object = std::make_unique<CSceneObject>();
//     object->draws = {{.layout = layout, .vertices = vertices, .count = 36, .material = crate}};
//     object->localBounds = box;
//     g_pSceneSystem->AddObject(std::move(object), world);
//
// Who changes an object later tells the scene system with ObjectChanged.

#include "iface/renderattributes.h"
#include "iface/renderdevice.h"
#include "mathlib/aabb.h"
#include "mathlib/color.h"
#include "mathlib/matrix.h"

#include <array>
#include <limits>

class CSceneObject;
class ISceneWorld;

// Vertices that are made anew in each frame.
struct RenderBatch_t {
    RenderPrimitive_t primitive = RENDER_TRIANGLES;
    const RenderInputLayout_t* layout = nullptr;
    int32_t stride = 0;
    std::span<const std::byte> vertices; // in the world, for this call alone
    CResourceHandle material;
    const CSceneObject* state = nullptr; // its attributes, layer and flags hold for all
};

class IRenderContext {
public:
    virtual void Draw(const RenderBatch_t& batch) = 0;

protected:
    ~IRenderContext() = default;
};

// Draws all objects of a type that a view shows in one layer. One lasts as long as the program.
class ISceneObjectDesc {
public:
    virtual void RenderObjects(IRenderContext& context, std::span<const CSceneObject* const> objects) const = 0;

protected:
    ~ISceneObjectDesc() = default;
};

struct SceneObjectDraw_t {
    RenderPrimitive_t primitive = RENDER_TRIANGLES;
    const RenderInputLayout_t* layout = nullptr;
    RenderBufferPtr vertices;
    RenderBufferPtr moreVertices{}; // what the layout has in slot 1
    RenderBufferPtr indices{};      // null: the vertices in their order
    int32_t first = 0, count = 0;   // indices, or vertices
    CResourceHandle material;
    uint64_t groups = ~0ull;          // of the model's meshes; drawn when the object has one of them
    uint8_t lods = 0;                 // a bit for each level of detail; 0: all
    RenderRayTracingPtr rayTracing{}; // of these triangles; null: nobody traces them on the graphics card
};

// Bits that tools and renderers both know. The others are the game's, and are handed on.
enum SceneObjectFlags_t : uint64_t {
    // An object with only the second of these isn't seen itself.
    SCENEOBJECT_IN_VIEWS = 0x1,
    SCENEOBJECT_CASTS_SHADOWS = 0x40000000000,
    // Of meshes and models in an editor. With none of them, something else is edited in place.
    SCENEOBJECT_SELECTED_OUTSIDE = 0x200000, // of what is edited, or as part of an instance
    SCENEOBJECT_SELECTED = 0x400000,
    SCENEOBJECT_EDITABLE = 0x800000,
    SCENEOBJECT_HAS_VERTICES = 1ull << 59,
    SCENEOBJECT_PICK_ONLY = 1ull << 60, // can be hit, and isn't seen
    SCENEOBJECT_OF_TOOLS = 1ull << 61,
};

class CSceneObject {
public:
    static constexpr float NO_FADE = std::numeric_limits<float>::max();

    virtual ~CSceneObject() = default;
    virtual const ISceneObjectDesc* GetDesc() const { return nullptr; } // null: renderers draw `draws`
    // The scene system calls it when the object comes, and when its place or what is drawn has changed.
    virtual void UpdateBounds() {
        bounds.Clear();
        if (localBounds.IsValid())
            TransformAABB(transform,
                          localBounds.m_vMinBounds,
                          localBounds.m_vMaxBounds,
                          bounds.m_vMinBounds,
                          bounds.m_vMaxBounds);
    }

    ISceneWorld* world = nullptr; // set by the scene system
    matrix3x4_t transform;
    AABB_t localBounds;             // of what is drawn, before the transform
    AABB_t bounds;                  // in the world; while it isn't valid, the object is drawn wherever one looks
    uint64_t flags = 0;             // SceneObjectFlags_t and others
    CUtlStringToken layer;          // see toolrender/layers.h
    Color tint{255, 255, 255, 255}; // alpha: how opaque it is
    float fadeStart = NO_FADE, fadeEnd = NO_FADE; // squares of distances to the camera
    uint64_t groups = ~0ull;                      // of SceneObjectDraw_t
    int32_t lod = -1;                             // -1: as the distance has it
    std::shared_ptr<CRenderAttributes> attributes = std::make_shared<CRenderAttributes>();
    std::vector<matrix3x4_t> bones;  // of the model, in the world; empty: `transform` holds
    std::vector<float> morphWeights; // of the model's morph targets
    std::vector<SceneObjectDraw_t> draws;
};

// A line of text that faces the viewer.
class CTextSceneObject final : public CSceneObject {
public:
    std::string text;
    Vector position;       // before the transform
    Vector2D screenOffset; // in pixels, y downwards
    Color color{255, 255, 255, 255};
    float size = 12; // in pixels
};

enum class SceneLightKind : int32_t { Ambient, Directional, Point, Spot, Rectangle, Orthographic };

// A preview of a light; it stands in worlds for light and draws nothing itself.
class CLightSceneObject final : public CSceneObject {
public:
    SceneLightKind kind = SceneLightKind::Point;
    Vector color;                          // linear, with the brightness
    Vector attenuation{1, 0, 0};           // constant, linear and quadratic: the colour is divided by their sum
    float range = 0;                       // 0: without end
    float innerAngle = 0, outerAngle = 90; // degrees from the middle; all but points shine along the transform's x axis
    float width = 0, height = 0;           // of what an orthographic light lights, along the transform's y and z axes
    float length = 0;                      // of a point that is a line, from there along the z axis
    RenderTexturePtr cookie;
    bool castsShadows = false;
    int32_t shadowWidth = 0, shadowHeight = 0; // of the shadow's texture, in texels; 0: as the renderer likes
    struct Cascades {                          // shadows in several textures, the nearest first
        int32_t count = 0;
        std::array<float, 4> distances{}, resolutions{}; // 0: as the renderer likes
        float crossfade = 0, distanceFade = 0;           // parts of the distance
        int32_t rendersStaticObjects = -1;               // as the game's light entities say it
    } cascades;
    bool isDiffuse = true, isSpecular = true, isTransmissive = true; // what it does on surfaces
    int fogLighting = 0; // the way in which it lights fog, as the game's light entities say it; 0: it doesn't
    float shadowFadeStart = NO_FADE, shadowFadeEnd = NO_FADE; // as fadeStart
};
