#pragma once
// Points, lines or triangles of one state as a scene object. Renderers get the vertices of all such objects that share
// their state in a few large batches, and rays hit the triangles.

#include "toolrender/rendercontext.h"

struct VertexListParams_t {
    RenderPrimitive_t primitive = RENDER_TRIANGLES;
    ToolRenderState_t state;
    CUtlStringToken layer;
    uint64_t flags = 0;
    float depthBias = 0;
    bool isPickOnly = false; // can be hit, and isn't drawn
};

class CVertexListSceneObject final : public CSceneObject {
public:
    static constexpr size_t MAX_BATCH_BYTES = 65535;

    // In the world already; it belongs to the container that MakeContainer gives. Null without a scene system.
    static CVertexListSceneObject* Create(const VertexListParams_t& params, ISceneWorld* world);
    std::unique_ptr<IToolSceneObjectContainer> MakeContainer();

    void AddVertices(std::span<const ToolVertex_t> vertices);
    void TransformVertices(const matrix3x4_t& matrix);   // those that it has; the last call of who fills it
    void BeginHitTestRange(const ToolHitOwner_t& owner); // whose triangles come now
    const std::vector<ToolVertex_t>& GetVertices() const { return m_Vertices; }
    const VertexListParams_t& GetParams() const { return m_Params; }
    AABB_t GetHitBox(); // not valid: rays pass it
    void HitTest(CHitTestQuery& query);

    const ISceneObjectDesc* GetDesc() const override;
    void UpdateBounds() override;

private:
    struct Range_t {
        ToolHitOwner_t owner;
        size_t firstPrimitive;
    };
    VertexListParams_t m_Params;
    std::vector<ToolVertex_t> m_Vertices;
    std::vector<Range_t> m_Ranges;
};

size_t GetVerticesPerPrimitive(RenderPrimitive_t primitive);
