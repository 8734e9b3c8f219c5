// Cordons and image planes in viewports.

#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "mapdoc/boxes/imageplane.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/rootelement.h"
#include "toolrender/meshcontainer.h"

void CMapCordon::Render(CToolRenderContext& context) {
    const CMapRootElement* root = GetRootElement();
    if (root && !root->m_bCordonsVisible && !IsSelected()) return;
    const ToolTransformScope place(context, GetTransformMatrix());
    const AABB_t box = GetBox();
    const auto draw = [&](int mode, float width) {
        const ToolModeScope edges(context, mode);
        context.SetColor(IsSelected() ? Color(255, 255, 0, 255) : Color(255, 0, 0, 255));
        context.DrawThickWireBox(box.m_vMinBounds, box.m_vMaxBounds, width, true, true);
    };
    draw(TOOLMODE_SHADED, 3);
    draw(TOOLMODE_PICK_ONLY, 8); // easier to click
}

void CImagePlaneNode::Render(CToolRenderContext& context) {
    const Vector marker(8, 8, 8);
    {
        const ToolModeScope shaded(context, TOOLMODE_SHADED);
        context.DrawSolidBoxShaded(GetOrigin() - marker, GetOrigin() + marker, {128, 16, 16, 255});
    }
    if (!g_pRenderDevice || !g_pResourceSystem || GetImagePath().IsEmpty()) return;
    const RenderTexturePtr picture =
        g_pRenderDevice->FindTexture(g_pResourceSystem->GetResourceBinding(GetImagePath().c_str()));
    if (!picture) return;

    const float x = GetScales().x / 2, y = GetScales().y / 2;
    const ToolVertex_t corners[] = {{.position = {-x, -y, 0}, .texcoord = {0, 1, 0}},
                                    {.position = {x, -y, 0}, .texcoord = {1, 1, 0}},
                                    {.position = {x, y, 0}, .texcoord = {1, 0, 0}},
                                    {.position = {-x, y, 0}, .texcoord = {0, 0, 0}}};
    const int32_t order[] = {0, 1, 2, 2, 3, 0, 0, 2, 1, 2, 0, 3}; // from both sides
    MeshSceneObjectDesc_t plane{
        .draw = {.layout = GetColoredVertexLayout(),
                 .vertices =
                     g_pRenderDevice->CreateBuffer({.count = 4, .stride = sizeof(ToolVertex_t), .name = "Image plane"},
                                                   std::as_bytes(std::span(corners))),
                 .indices = g_pRenderDevice->CreateBuffer({.kind = RenderBufferKind::Indices,
                                                           .count = int32_t(std::size(order)),
                                                           .stride = 4,
                                                           .name = "Image plane"},
                                                          std::as_bytes(std::span(order))),
                 .count = int32_t(std::size(order)),
                 .material = g_pResourceSystem->GetResourceBinding("materials/tools/tools_imageplane.kmat")},
        .bounds = {}};
    plane.bounds.Init({-std::abs(x), -std::abs(y), 0}, {std::abs(x), std::abs(y), 0});
    const ToolTransformScope place(context, GetTransformMatrix());
    CMeshSceneObjectContainer* shown = CMeshSceneObjectContainer::Draw(context, plane);
    if (!shown) return;
    shown->SetTintColor({255, 255, 255, 255}, 0);
    const float opacity = m_flOpacityScale;
    shown->SetAttribute(RenderAttribute::IMAGE_TEXTURE, picture);
    shown->SetAttribute(RenderAttribute::IMAGE_OPACITY, Vector4D(opacity, opacity, opacity, opacity));
}
