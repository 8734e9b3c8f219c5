#pragma once
// Boxes and spheres that a model makes by itself.

#include "mathlib/decl_types.h"
#include "modeldoc/node.h"
#include "polygonmesh/polygonmeshdata.h"

class CModelDocRenderPrimitive : public CModelDocNode {
public:
    FIELDS(CModelDocRenderPrimitive)
    FIELD(CUtlString, m_ParentBoneName, {}, .key = "parent_bone", .label = "Bone Name", .editor = EDIT_BONE,
          .set = SETTER(SetParentBoneName))
    FIELD(CUtlString, m_MaterialName, "dev/helper/testgrid.kmat", .key = "material_name", .label = "Material",
          .editor = EDIT_RESOURCE, .editorArgument = "kmat", .set = SETTER(SetMaterialName))
    FIELD(Vector, m_vOrigin, {}, .key = "origin", .label = "Origin")
    FIELD(QAngle, m_vAngles, {}, .key = "angles", .label = "Angles")
    FIELD(float, m_flMaxU, 1, .key = "max_u", .label = "Max U", .editor = EDIT_RANGE, .min = 0.01, .max = 16,
          .changed = CHANGED(self.RebuildMesh()))
    FIELD(float, m_flMaxV, 1, .key = "max_v", .label = "Max V", .editor = EDIT_RANGE, .min = 0.01, .max = 16,
          .changed = CHANGED(self.RebuildMesh()))
    END_FIELDS

    void SetParentBoneName(const CUtlString& name) { SetName(m_ParentBoneName, name); }
    void SetMaterialName(const CUtlString& name) { SetName(m_MaterialName, name); }

    const char* GetTargetName() const override { return m_ParentBoneName.Get(); }
    void SetTargetName(const char* name) override { SetParentBoneName(name); }
    const CPolygonMeshData* GetMeshData() const override { return &m_Mesh; } // around the node's own origin
    int GetMeshList(CUtlVector<CPolygonMeshData*>& meshes) override { return meshes.push_back(&m_Mesh), 1; }
    void GetTransform(matrix3x4_t* out) const override;
    void Translate(const Vector& delta) override;
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    void OnAddedToDocument(uint32_t) override { RebuildMesh(); }
    void CopyFrom(const CModelDocNode& source, uint32_t flags) override;
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    bool GetPreviewTitle(CUtlString* title) const override;
    void PickInitialValues(KeyValues3& prompts) const override;

protected:
    int RebuildMesh();         // after a change of its shape; 1 when there is a mesh now
    virtual void LimitShape(); // brings the members to values that a mesh can have
    virtual void ScaleShape(float factor) = 0;
    virtual CPolygonMeshData BuildMesh(const struct RenderPrimitiveLook_t& look) const = 0;

private:
    void SetName(CUtlString& member, const CUtlString& name);
    CPolygonMeshData m_Mesh; // only while it is in a document
};

class CModelDocRenderPrimitiveBox final : public CModelDocRenderPrimitive {
public:
    FIELDS(CModelDocRenderPrimitiveBox)
    FIELD(Vector, m_vDimensions, Vector(10, 10, 10), .key = "dimensions", .label = "Dimensions",
          .changed = CHANGED(self.RebuildMesh()))
    FIELD(int32_t, m_nNumSegmentsX, 1, .key = "segments_x", .label = "Segments X",
          .changed = CHANGED(self.RebuildMesh()))
    FIELD(int32_t, m_nNumSegmentsY, 1, .key = "segments_y", .label = "Segments Y",
          .changed = CHANGED(self.RebuildMesh()))
    FIELD(int32_t, m_nNumSegmentsZ, 1, .key = "segments_z", .label = "Segments Z",
          .changed = CHANGED(self.RebuildMesh()))
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    void PickInitialValues(KeyValues3& prompts) const override;

private:
    void LimitShape() override;
    void ScaleShape(float factor) override { m_vDimensions *= factor; }
    CPolygonMeshData BuildMesh(const RenderPrimitiveLook_t& look) const override;
};

class CModelDocRenderPrimitiveSphere final : public CModelDocRenderPrimitive {
public:
    FIELDS(CModelDocRenderPrimitiveSphere)
    FIELD(float, m_flRadius, 10, .key = "radius", .label = "Radius", .changed = CHANGED(self.RebuildMesh()))
    FIELD(int32_t, m_nNumSegmentsU, 16, .key = "segments_u", .label = "Segments U",
          .changed = CHANGED(self.RebuildMesh()))
    FIELD(int32_t, m_nNumSegmentsV, 16, .key = "segments_v", .label = "Segments V",
          .changed = CHANGED(self.RebuildMesh()))
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    void PickInitialValues(KeyValues3& prompts) const override;

private:
    void LimitShape() override;
    void ScaleShape(float factor) override { m_flRadius *= factor; }
    CPolygonMeshData BuildMesh(const RenderPrimitiveLook_t& look) const override;
};
