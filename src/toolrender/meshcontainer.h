#pragma once
// The scene objects of one mesh that an object of a tool draws, with what they have in common.
//
//     MeshSceneObjectDesc_t desc{.draw = {.layout = layout, .vertices = vertices, .indices = indices, .count = 36},
//                                .bounds = box};
//     if (auto* mesh = CMeshSceneObjectContainer::Draw(context, desc)) mesh->SetFadeDistances(500, 1000);

#include "toolrender/rendercontext.h"

#include <functional>

class CTagVisualization;
struct TileDeformation_t;

struct MeshSceneObjectDesc_t {
    SceneObjectDraw_t draw; // without a material: in the context's
    AABB_t bounds;
    uint64_t flags = 0; // with those that the context gives
};

class CMeshSceneObjectContainer final : public IToolSceneObjectContainer {
public:
    // Both stand below the context's transform, and have its colour and depth bias. They return null when there is
    // nothing to draw, or nowhere; else the container, which lasts until its owner draws itself again.
    static CMeshSceneObjectContainer* Draw(CToolRenderContext& context, const MeshSceneObjectDesc_t& desc);
    // Takes objects that are in the context's world already; null ones are skipped. With `isInContextMaterial`, the
    // values of the context's material hold for them, too.
    static CMeshSceneObjectContainer* Add(CToolRenderContext& context, std::span<CSceneObject* const> objects,
                                          bool isInContextMaterial = false);
    ~CMeshSceneObjectContainer() override;

    void SetTransform(const matrix3x4_t& transform) override;
    void CollectObjects(std::vector<CSceneObject*>& objects) const override;
    AABB_t GetHitBox() const override;
    void HitTest(CHitTestQuery& query) override;
    // Adds what the rays hit, which come in the mesh's own space. Without it, they pass the mesh. Its owner may have
    // gone by then.
    void SetHitTest(std::function<void(CHitTestQuery&)> test) { m_HitTest = std::move(test); }

    void SetObjectFlags(uint64_t flagsToSet, uint64_t flagsToClear);
    void SetTintColor(const Color& color, float weight, uint8_t alpha = 255); // weight 0: no tint
    // An end of 0 or less: they never fade. A negative start counts from the end.
    void SetFadeDistances(float start, float end);
    void SetLightGroup(CUtlStringToken group);
    void SetRenderOrder(int order);
    void SetLightingOrigin(const std::optional<Vector>& origin); // in the world; nothing: where the mesh is
    // `intoTile` leads from the mesh, and `back` to where the tool's object stands. Renderers move the vertices.
    void SetControlFrames(const TileDeformation_t& deformation);
    void SetAttribute(CUtlStringToken name, CRenderAttributes::Value value); // of all, for their shaders
    void SetLineWidth(float width);                                          // 0: thin lines
    // Objects of a single material get the colour of its tags. Null, or a disabled one: nothing happens.
    void ApplyTagVisualizationColors(CTagVisualization* tags);

private:
    CMeshSceneObjectContainer(std::span<CSceneObject* const> objects, const matrix3x4_t& local);
    void AttributesChanged();

    std::vector<CSceneObject*> m_Objects;
    std::shared_ptr<CRenderAttributes> m_pAttributes = std::make_shared<CRenderAttributes>(); // the parent of theirs
    matrix3x4_t m_Local, m_World;
    std::function<void(CHitTestQuery&)> m_HitTest;
};
