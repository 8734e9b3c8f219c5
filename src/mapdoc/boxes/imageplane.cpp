/*
 * Keeps the path of a reference picture, finds its file, and gives the plane its bounds and hit
 * test. SetImagePath shortens a path where it can, and FindImageFile turns it back into a full one
 * for the drawing code. A changed attribute makes the node be drawn anew, which is also when the
 * picture is looked up again.
 */
#include "mapdoc/boxes/imageplane.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/hittest.h"
#include "mapdoc/resources.h"
#include "mathlib/matrix.h"
#include "morv0/strings.h"
#include "morv0/text.h"

CLASS(CImagePlaneNode, CMapBox, .label = "Image Plane")

void CImagePlaneNode::SetImagePath(const CUtlString& path) {
    CBufferString relative;
    // CONTENT is tried before GAME, as in FindImageFile. A path outside both, or one set without a
    // file system, is kept as given.
    const bool isInMod = !path.IsEmpty() && g_pFullFileSystem &&
                         (g_pFullFileSystem->FullPathToRelativePath(path.Get(), "CONTENT", &relative) ||
                          g_pFullFileSystem->FullPathToRelativePath(path.Get(), "GAME", &relative));
    m_ImageFileRelativePath.Set(isInMod ? relative.Get() : path.Get());
}

CUtlString CImagePlaneNode::FindImageFile() const {
    const CUtlString path = GetImagePath();
    if (path.IsEmpty() || !g_pFullFileSystem) return "";
    // An absolute path is checked here, while a relative one is looked for in the two folders in
    // turn.
    if (K_IsAbsolutePath(path.Get())) return g_pFullFileSystem->FileExists(path.Get()) ? path : "";
    for (const char* folders : {"CONTENT", "GAME"})
        if (CBufferString full; g_pFullFileSystem->RelativePathToFullPath(path.Get(), folders, &full))
            return full.Get();
    return "";
}

CUtlString CImagePlaneNode::GetDisplayName() const {
    const std::string file(K_UnqualifiedFileName(GetImagePath().Get()));
    return file.empty() ? "ImagePlane" : "ImagePlane (" + file + ")";
}

void CImagePlaneNode::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    AABB_t box, placed;
    // The absolute values keep the box valid for mirrored scales, and z is 0 whatever the scale
    // says: -256 x 128 gives 128, 64, 0.
    const Vector half(std::abs(GetScales().x) / 2, std::abs(GetScales().y) / 2, 0);
    box.Init(-half, half);
    TransformAABB(GetTransformMatrix(), -half, half, placed.m_vMinBounds, placed.m_vMaxBounds);
    local.AddBox(box);
    world.AddBox(placed);
}

void CImagePlaneNode::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    // This must match the marker of 8 units to each side that Render draws; the picture itself
    // isn't tested here.
    const Vector half(8, 8, 8);
    AABB_t box;
    box.Init(GetOrigin() - half, GetOrigin() + half);
    HitTestBox(query, box, this, transform);
}

void CImagePlaneNode::ProcessResources(IMapResourceReplacementTable& table) {
    CMapBox::ProcessResources(table);
    if (CUtlString path = GetImagePath(); ProcessTextOfAnyKind(table, MAPRESOURCE_NOT_NEEDED, path))
        m_ImageFileRelativePath = path.c_str();
}

void CImagePlaneNode::OnAttributeChanged(CDmAttribute* attribute) {
    CMapBox::OnAttributeChanged(attribute);
    InvalidateRenderables();
}
