// Cordons and image planes in viewports.

#include "bitmap/floatbitmap.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "mapdoc/boxes/imageplane.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/rootelement.h"
#include "toolrender/meshcontainer.h"

// A selected cordon stays in its scene worlds even while the root has cordons switched off.
// Without a root that switch doesn't count, and the base class answers.
uint32_t CMapCordon::GetSceneWorlds() const {
    const CMapRootElement* root = GetRootElement();
    return root && !root->m_bCordonsVisible && !IsSelected() ? 0 : CMapBox::GetSceneWorlds();
}

void CMapCordon::Render(CToolRenderContext& context) {
    const ToolTransformScope place(context, GetTransformMatrix());
    const AABB_t box = GetBox();
    // The mode lasts for one call, so the wide edges for picking don't show in the shaded pass.
    const auto draw = [&](int mode, float width) {
        const ToolModeScope edges(context, mode);
        context.SetColor(IsSelected() ? Color(255, 255, 0, 255) : Color(255, 0, 0, 255));
        context.DrawThickWireBox(box.m_vMinBounds, box.m_vMaxBounds, width, true, true);
    };
    draw(TOOLMODE_SHADED, 3);
    draw(TOOLMODE_PICK_ONLY, 8); // easier to click
}

// Render calls this at each draw once it knows that there is a render device. The path and the
// file's time decide together whether to read again, so a picture that is overwritten in place is
// reloaded, and an unchanged one costs no decoding.
void CImagePlaneNode::LoadPicture() {
    const CUtlString file = FindImageFile();
    const int64_t time = file.IsEmpty() ? 0 : g_pFullFileSystem->GetFileTime(file.c_str(), nullptr);
    if (file == m_PictureFile && time == m_nPictureTime) return;
    // Both are noted before reading, so a file that can't be read isn't tried again until its path
    // or time changes. The old picture goes now, or it would still be shown after a failure.
    m_PictureFile = file;
    m_nPictureTime = time;
    m_pPicture = nullptr;
    FloatBitMap_t picture;
    if (file.IsEmpty() || !picture.LoadFromFile(file.c_str(), 0)) return; // whoever read it has said why
    const int width = picture.GetColumns(), height = picture.GetRows();
    // The casts come before the product, which could overflow an int. At four bytes a texel, 1024
    // x 512 takes 2097152.
    std::vector<std::byte> texels(size_t(width) * size_t(height) * 4);
    if (picture.WriteToBuffer(texels.data(), texels.size(), IMAGE_FORMAT_RGBA8888, {}))
        m_pPicture = g_pRenderDevice->CreateTexture({.width = width, .height = height, .name = file.Get()}, texels);
}

void CImagePlaneNode::Render(CToolRenderContext& context) {
    const Vector marker(8, 8, 8);
    {
        const ToolModeScope shaded(context, TOOLMODE_SHADED);
        // The marker is drawn in world coordinates, before the node's transform is put in place
        // below, and even when there is no picture.
        context.DrawSolidBoxShaded(GetOrigin() - marker, GetOrigin() + marker, {128, 16, 16, 255});
    }
    if (!g_pRenderDevice || !g_pResourceSystem) return;
    LoadPicture();
    if (!m_pPicture) return;

    // The corners are in the node's space: a scale of 256 x 128 puts them at 128 and 64 to either
    // side. The texture's v is 0 at +y, so the picture's first row is there.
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
    // A negative scale mirrors the corners, but bounds need their minimum below their maximum,
    // hence the absolute values.
    plane.bounds.Init({-std::abs(x), -std::abs(y), 0}, {std::abs(x), std::abs(y), 0});
    plane.flags = GetStateFlags(*this, context);
    const ToolTransformScope place(context, GetTransformMatrix());
    CMeshSceneObjectContainer* shown = CMeshSceneObjectContainer::Draw(context, plane);
    if (!shown) return;
    shown->SetTintColor({255, 255, 255, 255}, 0);
    const float opacity = m_flOpacityScale;
    shown->SetAttribute(RenderAttribute::IMAGE_TEXTURE, m_pPicture);
    shown->SetAttribute(RenderAttribute::IMAGE_OPACITY, Vector4D(opacity, opacity, opacity, opacity));
}
