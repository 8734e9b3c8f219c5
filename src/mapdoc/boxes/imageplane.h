#pragma once
// A picture that stands in the map for reference. Only editors show it. Its file may be anywhere on the machine.

#include "mapdoc/boxes/box.h"

class CImagePlaneNode : public CMapBox {
public:
    CImagePlaneNode() { m_vecScales = {256, 256, 0}; }

    FIELDS(CImagePlaneNode)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_ImageFileRelativePath, {}, .key = "m_ImageFileRelativePath",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<float>, m_flOpacityScale, 1, .key = "m_flOpacityScale", .elementFlags = DMATTRIBUTE_NOTIFY)
    PROP(CUtlString, "Image", GetImagePath, SetImagePath, .label = "Image", .notStored = true)
    PROP(float, "Opacity", GetOpacity, SetOpacity, .label = "Opacity", .notStored = true, .max = 1)
    END_FIELDS

    CUtlString GetImagePath() const { return m_ImageFileRelativePath->String(); }
    void SetImagePath(const CUtlString& path);
    CUtlString FindImageFile() const; // the full path; "" when there is no such file
    float GetOpacity() const { return m_flOpacityScale; }
    void SetOpacity(const float& opacity) { m_flOpacityScale = opacity; }

    bool IsAlwaysEditorOnly() const override { return true; }
    CUtlString GetDisplayName() const override;
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override; // it is flat, whatever its size says
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override; // a cube in its middle
    void Render(CToolRenderContext& context) override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void ProcessResources(IMapResourceReplacementTable& table) override;

private:
    void LoadPicture();
    std::shared_ptr<class IRenderTexture> m_pPicture; // null: there is none
    CUtlString m_PictureFile;                         // from which it was read, and when that was written
    int64_t m_nPictureTime = 0;
};
