#pragma once
// A layer that a material computes out of others: blends, erosion and so on.

#include "mapdoc/terrain/compositor.h"
#include "mapdoc/terrain/layer.h"
#include "schemalib/platform_types.h"

class CCompositeAttribute;
extern const ToolAttrHooks g_CompositeModeChoices;

#define TERRAIN_OUTPUT_FORMATS(ROW) ROW(Grayscale, 1) ROW(Color, 3) ROW(ColorAlpha, 4, "Color + Alpha")
ENUM(TerrainOutputFormat_t, int32_t, TERRAIN_OUTPUT_FORMATS) // how many values a sample has

class CMapTerrainLayerComposite : public CMapTerrainLayer {
public:
    FIELDS(CMapTerrainLayerComposite)
    FIELD(float, m_flSampleSpacing, 16, .key = "sampleSpacing", .label = "Sample Spacing")
    FIELD(TerrainOutputFormat_t, m_OutputFormat, TerrainOutputFormat_t::Grayscale, .key = "outputFormat",
          .label = "Output Format", .editor = EDIT_CHOICES)
    FIELD(CUtlString, m_CompositeMode, "Blend", .key = "compositeMode", .label = "Composite Mode",
          .flags = TOOLATTR_REBUILD_EDITOR, .editor = EDIT_CHOICES, .hooks = &g_CompositeModeChoices)
    // The material's parameters, in the file as "shaderAttributes". Those of other modes are kept.
    FIELD(KeyValues3, m_ShaderValues, KeyValues3(KV3BasicType::Table), .notStored = true)
    FIELD(CUtlVector<CTerrainInput>, m_TextureInputs, {}, .notStored = true)
    END_FIELDS

    CMapTerrainLayerComposite();
    ~CMapTerrainLayerComposite() override;

    CUtlString GetMaterialName() const; // empty without a mode
    CompositeRequest_t MakeRequest();

    CUtlString GetGraphName() const override;
    void SetCreateParameter(const char* mode) override { Set(&CMapTerrainLayerComposite::m_CompositeMode, mode); }
    void GetInputs(CUtlVector<CTerrainInput*>& inputs) override;
    void GetStoredInputs(CUtlVector<CTerrainInput*>& inputs) override; // also those of other modes
    void Update(TerrainUpdateRecord_t& record) override;
    void OnMemberChanged(const void* member) override;
    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;
    void GetPropertyNames(CUtlVector<CUtlString>& names) override;
    IBaseToolAttr* FindAttribute(const char* name) override;
    void PreSaveToFile() override;
    void PostSaveToFile() override;
    void PostLoadFromFile() override;

private:
    friend class CCompositeAttribute;
    // Those of the material, and those that others have left.
    std::vector<CCompositeAttribute*> GetShaderAttributes();
    CTerrainInput* FindTextureInput(const CUtlString& name);

    std::vector<std::unique_ptr<CCompositeAttribute>> m_Attributes;
    CUtlString m_AttributesOf; // the material
};

// What the content has: "Blend" for "materials/tools/terrain/composite_blend.kmat" and so on.
CUtlVector<ToolAttrStringChoice_t> FindCompositeModes();
