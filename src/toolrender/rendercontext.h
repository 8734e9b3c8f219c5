#pragma once
// The surface on which objects of tools draw themselves.
//
//     void CMapLamp::Render(CToolRenderContext& context) {
//         ToolObjectScope object(context, {GetHandle().value, &FindNode}); // what is drawn is hit as this lamp
//         ToolModeScope mode(context, TOOLMODE_WIRE);
//         ToolTransformScope transform(context, GetTransformMatrix());
//         context.SetColor({255, 200, 0, 255});
//         context.DrawWireBox({-8, -8, -8}, {8, 8, 8});
//     }
//
// Everything drawn in one state becomes one scene object. One thread uses a context at a time.

#include "iface/scenesystem.h"
#include "toolrender/callbacks.h"
#include "toolrender/container.h"
#include "toolrender/toolmaterials.h"
#include "toolrender/toolview.h"

#include <map>

class CTagVisualization;
class CVertexListSceneObject;

enum ToolRenderMode_t : int {
    TOOLMODE_FILL = 0,
    TOOLMODE_KEEP = 2, // that which holds already
    TOOLMODE_WIRE = 3, // to 10
    TOOLMODE_WIRE_ON_TOP = 4,
    TOOLMODE_WIRE_THICK = 5,
    TOOLMODE_WIRE_TRANSLUCENT = 6,
    TOOLMODE_WIRE_TRANSLUCENT_ON_TOP = 7,
    TOOLMODE_WIRE_TRANSLUCENT_THICK = 8,
    TOOLMODE_SHADED = 11, // solid shapes get darker where they face downwards
    TOOLMODE_SHADED_ON_TOP = 12,
    TOOLMODE_ON_TOP = 16,
    TOOLMODE_COLLISION_ALONE = 18,
    TOOLMODE_TRANSLUCENT = 19,
    TOOLMODE_TRANSLUCENT_ON_TOP = 20,
    TOOLMODE_COLLISION = 26,
    TOOLMODE_SELECTION = 28,
    TOOLMODE_SELECTION_TWO_SIDED = 29,
    TOOLMODE_PICK_ONLY = 31, // can be hit, and isn't seen
    TOOLMODE_COUNT = 32,
};

// What the renderer draws a picture for.
class IToolRenderPass {
public:
    virtual bool IsSelectionPass() const { return false; } // it asks what is where
    virtual bool ShowsObject(uint64_t /*object*/, uint64_t /*part*/, uint64_t /*value*/) const { return true; }
    virtual CTagVisualization* GetTagVisualization() const { return nullptr; } // null: things have their own colours

protected:
    ~IToolRenderPass() = default;
};

// Whom a ray hits. The object is asked for only then, since it may be gone.
struct ToolHitOwner_t {
    uint64_t handle = 0;
    void* (*find)(uint64_t handle) = nullptr; // null for one that is gone; no function: nobody is hit
    uint64_t part = 0;                        // what of the object is drawn
};

struct ToolHandle_t {
    float size = 5; // in pixels
    ToolHandleShape shape = ToolHandleShape::Square;
    Color color{255, 255, 255, 255};
    Vector position{};
    bool isOnTop = false, hasBorder = false, isTranslucent = false;
    Vector2D screenOffset{};      // in pixels, y upwards
    CResourceHandle texture{};    // shown instead of the shape
    Vector4D tangent{0, 0, 0, 0}; // for what the shaders of a host do with it
};

class CToolRenderContext {
public:
    static constexpr int MAX_DEPTH = 8; // of transforms, and of modes

    struct Target_t {
        ISceneWorld* world = nullptr; // null: nothing is drawn
        CRenderableBinding* binding = nullptr;
        SceneWorldKind_t kind = SCENEWORLD_TOOLS;
        const ToolView_t* view = nullptr;               // null: in perspective, and nothing depends on the view
        const IToolRenderPass* pass = nullptr;          // may be null
        const ToolRenderInstance_t* instance = nullptr; // null: the object itself
        int mode = TOOLMODE_FILL;
        matrix3x4_t transform{};
        uint64_t flagsToSet = 0, flagsToClear = 0; // of scene objects
    };
    explicit CToolRenderContext(const Target_t& target);
    ~CToolRenderContext(); // flushes

    ISceneWorld* GetSceneWorld() const { return m_Target.world; }
    SceneWorldKind_t GetKind() const { return m_Target.kind; }
    // Null: in perspective, and nothing depends on the view. Who asks is drawn again when the camera moves.
    const ToolView_t* GetView() const { return m_bUsesView = true, m_Target.view; }
    bool UsesView() const { return m_bUsesView; }
    const ToolRenderInstance_t* GetInstance() const { return m_Target.instance; }
    bool Is2DView() const { return m_Target.view && m_Target.view->is2D; }
    bool IsSelectionPass() const { return m_Target.pass && m_Target.pass->IsSelectionPass(); }
    bool ShowsObject(uint64_t object, uint64_t part = 0, uint64_t value = 0) const {
        return !m_Target.pass || m_Target.pass->ShowsObject(object, part, value);
    }
    CTagVisualization* GetTagVisualization() const {
        return m_Target.pass ? m_Target.pass->GetTagVisualization() : nullptr;
    }
    // For scene objects that callers make themselves. False when nothing is drawn here: then the container has gone.
    bool AddContainer(std::unique_ptr<IToolSceneObjectContainer> container);

    // --- State. Scopes below undo what they begin -----------------------------------------------------------

    void BeginObject(const ToolHitOwner_t& owner); // of nested ones, the outermost is hit
    void EndObject();
    bool PushRenderMode(int mode); // ToolRenderMode_t; false when there are too many
    void PopRenderMode();
    // What the game collides with is drawn once in each of these: see-through with its edges, or opaque when it is
    // shown instead of what one sees.
    std::span<const ToolRenderMode_t> GetCollisionModes(bool isAlone = false) const;
    int GetRenderMode() const { return m_Modes.back(); }
    bool PushTransform(const matrix3x4_t& transform);             // instead of the one that holds
    bool PushConcatenatedTransform(const matrix3x4_t& transform); // below the one that holds
    void PopTransform();
    const matrix3x4_t& GetTransform() const { return m_Transforms.back(); }

    void SetColor(const Color& color) { m_Color = color; }
    const Color& GetColor() const { return m_Color; }
    void SetDepthBias(float bias); // 0; 2 or 3 bring lines in front of the surface on which they lie
    float GetDepthBias() const { return m_flDepthBias; }
    void SetLayer(int layer) { m_nLayer = layer; } // ToolLayer_t; 0: as the mode has it
    void SetLayerToken(CUtlStringToken token) { m_LayerToken = token; }
    void ClearLayerToken() { m_LayerToken = {}; }
    void SetRenderFlags(uint64_t flags) { m_Target.flagsToSet = flags; }
    uint64_t GetRenderFlags() const { return m_Target.flagsToSet; }
    void SetHandleColor(uint8_t r, uint8_t g, uint8_t b) { m_HandleColor = {r, g, b, 255}; }
    void SetHandleStyle(int size, ToolHandleShape shape) { m_nHandleSize = size, m_HandleShape = shape; }

    static bool IsWireRenderMode(int mode) { return mode >= 3 && mode < 11; }
    static float GetShadingFactor(const Vector& normal); // from 0.3 to 1

    struct ObjectState_t {
        uint64_t flags;
        CUtlStringToken layer;
        uint16_t sortId;
    };
    ObjectState_t GetSceneObjectState() const; // what scene objects get in the mode that holds
    const ToolRenderState_t& GetMaterialState() const;
    // Gives everything drawn so far its place in the world.
    void Flush();

    // How long something is that covers so many pixels there; as many units without a view.
    float GetWorldSizeOfPixels(const Vector& point, float pixels) const;

    // --- Points and handles, which have the same size on the screen everywhere --------------------------------

    void DrawHandle(const ToolHandle_t& handle);
    void DrawHandle(const Vector& position, bool isOnTop = false, bool hasBorder = false, bool isTranslucent = false);
    void DrawSimplePoint(const Vector& position, const Color& color);

    // --- Lines, in the context's colour unless another one is given -------------------------------------------

    void DrawLine(const Vector& start, const Vector& end) { DrawLine(start, end, m_Color, m_Color); }
    void DrawLine(const Vector& start, const Vector& end, const Color& color) { DrawLine(start, end, color, color); }
    void DrawLine(const Vector& start, const Vector& end, const Color& startColor, const Color& endColor);
    void DrawWireQuad(const Vector (&corners)[4], const Color& color);
    void DrawPolyLine(std::span<const Vector> points, bool isClosed = false, const Vector* normal = nullptr);
    void DrawWireBox(const Vector& mins, const Vector& maxs);
    void DrawWireSphere(const Vector& center, float radius, int segments, int rings, const Color* color = nullptr);
    // Between two angles from the pole, in radians.
    void DrawWireSpherePart(const Vector& center, float radius, int segments, int rings, float firstAngle,
                            float lastAngle, const Color* color = nullptr);

    // --- Surfaces ---------------------------------------------------------------------------------------------

    void DrawTriangle(const Vector& a, const Vector& b, const Vector& c, const Color& color);
    void DrawTriangleVertices(const ToolVertex_t& a, const ToolVertex_t& b, const ToolVertex_t& c,
                              bool isTwoSided = false);
    void DrawQuad(const Vector (&corners)[4], const Color& color, bool isTwoSided = false);
    void DrawQuadVertices(const ToolVertex_t (&corners)[4]);
    void DrawFilledRect(const Vector2D& a, const Vector2D& b, const Color& color); // at z = 0
    void DrawVertexBatch(std::span<const ToolVertex_t> vertices);                  // three for each triangle
    void DrawSolidBox(const Vector& mins, const Vector& maxs, bool isTwoSided = false);
    // Leaves the context's colour at that of its last face.
    void DrawSolidBoxShaded(const Vector& mins, const Vector& maxs, const Color& color);

    struct Disc_t {
        Vector center{}, axisX{1, 0, 0}, axisY{0, 1, 0};
        float radius = 1;
        int segments = 12;
        float startAngle = 0, endAngle = 360; // in degrees
        bool isOutline = false;               // with the two radii at its ends
        bool isTwoSided = false;
    };
    void DrawDisc(const Disc_t& disc, const Color& color);
    void DrawSolidCone(const Vector& base, const Vector& apex, float radius, int segments, const Color& baseColor,
                       const Color& apexColor, bool hasCap = true, bool isTwoSided = false);
    void DrawSolidSphere(const Vector& center, float radius, int segments, int rings, const Color& color);
    void DrawSolidTube(std::span<const Vector> points, float startRadius, float endRadius, int sides,
                       const Color* color = nullptr);
    // Turned to the camera, with round ends. The width is in units or in pixels.
    void DrawThickLine(const Vector& start, const Vector& end, float width, bool isInPixels, const Color& color,
                       bool isTwoSided = false);
    void DrawThickWireBox(const Vector& mins, const Vector& maxs, float width, bool isInPixels,
                          bool isTwoSided = false);

    // The offset is in pixels, y downwards.
    void DrawText(const char* text, const Vector& position, const Vector2D& screenOffset = {},
                  const Color& color = {255, 255, 255, 255});

private:
    struct BatchKey_t {
        RenderPrimitive_t primitive;
        ToolRenderState_t state;
        CUtlStringToken layer;
        uint64_t flags;
        bool isPickOnly;
        float depthBias;
        auto operator<=>(const BatchKey_t&) const = default;
    };
    CVertexListSceneObject* GetBatch(RenderPrimitive_t primitive) { return GetBatch(primitive, GetMaterialState()); }
    CVertexListSceneObject* GetBatch(RenderPrimitive_t primitive, const ToolRenderState_t& state);
    ObjectState_t GetSceneObjectState(const ToolRenderState_t& state) const;
    void AddVertices(RenderPrimitive_t primitive, std::span<const ToolVertex_t> vertices);
    void FlushLines();

    Target_t m_Target;
    mutable bool m_bUsesView = false;
    std::vector<int> m_Modes;
    std::vector<matrix3x4_t> m_Transforms;
    mutable std::optional<ToolRenderState_t> m_State;        // nothing: nobody has asked since the mode changed
    std::map<BatchKey_t, CVertexListSceneObject*> m_Batches; // those that still grow
    ToolHitOwner_t m_Object;
    int m_nObjectDepth = 0;

    float m_flDepthBias = 0;
    int m_nLayer = 0;
    CUtlStringToken m_LayerToken;
    Color m_Color{255, 255, 255, 255}, m_HandleColor{255, 255, 255, 255};
    int m_nHandleSize = 5;
    ToolHandleShape m_HandleShape = ToolHandleShape::Square;
};

// --- Scopes ---------------------------------------------------------------------------------------------------

struct ToolObjectScope {
    ToolObjectScope(CToolRenderContext& context, const ToolHitOwner_t& owner) : m_Context(context) {
        context.BeginObject(owner);
    }
    ~ToolObjectScope() { m_Context.EndObject(); }
    ToolObjectScope(const ToolObjectScope&) = delete;

private:
    CToolRenderContext& m_Context;
};

struct ToolModeScope {
    ToolModeScope(CToolRenderContext& context, int mode)
        : m_Context(context), m_bPushed(context.PushRenderMode(mode)) {}
    ~ToolModeScope() {
        if (m_bPushed) m_Context.PopRenderMode();
    }
    ToolModeScope(const ToolModeScope&) = delete;

private:
    CToolRenderContext& m_Context;
    bool m_bPushed;
};

struct ToolTransformScope { // below the transform that holds
    ToolTransformScope(CToolRenderContext& context, const matrix3x4_t& transform)
        : m_Context(context), m_bPushed(context.PushConcatenatedTransform(transform)) {}
    ~ToolTransformScope() {
        if (m_bPushed) m_Context.PopTransform();
    }
    ToolTransformScope(const ToolTransformScope&) = delete;

private:
    CToolRenderContext& m_Context;
    bool m_bPushed;
};
