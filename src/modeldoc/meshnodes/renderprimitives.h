/*
 * Declares nodes whose mesh is computed from their members instead of being loaded. The base class
 * owns the mesh, its place and the decision when to build it, while the box and the sphere supply
 * the numbers, the scaling and the building. Adding the node to a document builds the mesh first,
 * and later member changes go through the same check.
 */
#pragma once
// Boxes and spheres that a model makes by itself.

#include "mathlib/decl_types.h"
#include "modeldoc/nodefields.h"
#include "modeldoc/placement.h"
#include "polygonmesh/polygonmeshdata.h"

// A new kind of primitive has to supply GetShape, ScaleShape and BuildMesh, and needs no rebuild
// logic of its own.
class CModelDocRenderPrimitive : public CModelDocNode {
public:
    FIELDS(CModelDocRenderPrimitive)
    FIELD(CUtlString, m_ParentBoneName, {}, .key = "parent_bone", .label = "Bone Name", .editor = EDIT_BONE,
          .accept = ANY_CASE(m_ParentBoneName))
    FIELD(CUtlString, m_MaterialName, "dev/helper/testgrid.kmat", .key = "material_name", .label = "Material",
          .editor = EDIT_RESOURCE, .editorArgument = "kmat", .accept = ANY_CASE(m_MaterialName))
    FIELD(Vector, m_vOrigin, {}, .key = "origin", .label = "Origin")
    FIELD(QAngle, m_vAngles, {}, .key = "angles", .label = "Angles")
    FIELD(float, m_flMaxU, 1, .key = "max_u", .label = "Max U", .editor = EDIT_RANGE, .min = 0.01, .max = 16,
          .accept = LIMITED(0.01f, FLT_MAX))
    FIELD(float, m_flMaxV, 1, .key = "max_v", .label = "Max V", .editor = EDIT_RANGE, .min = 0.01, .max = 16,
          .accept = LIMITED(0.01f, FLT_MAX))
    END_FIELDS

    const char* GetTargetName() const override { return m_ParentBoneName.Get(); }
    void SetTargetName(const char* name) override { Set(&CModelDocRenderPrimitive::m_ParentBoneName, name); }
    const CPolygonMeshData* GetMeshData() const override { return &m_Mesh; } // around the node's own origin
    // Hands out the node's own mesh for changing, so the pointer is good only as long as the node.
    // Changes made through it don't touch m_MeshSource and last until the next rebuild.
    int GetMeshList(CUtlVector<CPolygonMeshData*>& meshes) override { return meshes.push_back(&m_Mesh), 1; }
    void GetTransform(matrix3x4_t* out) const override;
    // Points at the origin and angles themselves, so whoever gets the places can move the node
    // through them.
    ModelDocPlaces_t GetPlaces() override {
        return {ModelDocPlacement::OfBone(*this, m_ParentBoneName.Get()), {&m_vOrigin}, &m_vAngles};
    }
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    void OnAddedToDocument(uint32_t) override { RebuildMesh(); }
    void OnMembersChanged(bool byUndo) override;
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    bool GetPreviewTitle(CUtlString* title) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

protected:
    // Must list every member that BuildMesh reads apart from U, V, material and bone. A change to
    // one that is missing here would leave the old mesh in place.
    virtual std::vector<float> GetShape() const = 0;
    // Gets a factor without a sign and should change lengths only. The caller applies the limits
    // and scales the mesh itself.
    virtual void ScaleShape(float factor) = 0;
    virtual CPolygonMeshData BuildMesh(const struct RenderPrimitiveLook_t& look) const = 0;

private:
    struct Source_t {
        std::vector<float> shape;
        CUtlString material, bone;
        // Compares the floats exactly, so even the smallest change of a size counts as a new
        // source.
        bool operator==(const Source_t&) const = default;
    };
    Source_t GetSource() const;
    void RebuildMesh();

    CPolygonMeshData m_Mesh; // only while it is in a document
    Source_t m_MeshSource;   // that it was built of: the compile changes meshes, and other members don't undo that
};

class CModelDocRenderPrimitiveBox final : public CModelDocRenderPrimitive {
public:
    // Negative dimensions become 0, so a flat box is allowed: (10, -5, 10) is stored as (10, 0,
    // 10).
    FIELDS(CModelDocRenderPrimitiveBox)
    FIELD(Vector, m_vDimensions, Vector(10, 10, 10), .key = "dimensions", .label = "Dimensions",
          .accept = ACCEPT(value = VectorMax(value, Vector())))
    FIELD(int32_t, m_nNumSegmentsX, 1, .key = "segments_x", .label = "Segments X", .accept = LIMITED(1, 128))
    FIELD(int32_t, m_nNumSegmentsY, 1, .key = "segments_y", .label = "Segments Y", .accept = LIMITED(1, 128))
    FIELD(int32_t, m_nNumSegmentsZ, 1, .key = "segments_z", .label = "Segments Z", .accept = LIMITED(1, 128))
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

private:
    std::vector<float> GetShape() const override {
        // Segment counts go up to 128, which a float holds exactly, so no two counts look the
        // same.
        return {m_vDimensions.x,
                m_vDimensions.y,
                m_vDimensions.z,
                float(m_nNumSegmentsX),
                float(m_nNumSegmentsY),
                float(m_nNumSegmentsZ)};
    }
    // The segments stay as they are, which fits a mesh that is scaled and not built again.
    void ScaleShape(float factor) override { m_vDimensions *= factor; }
    CPolygonMeshData BuildMesh(const RenderPrimitiveLook_t& look) const override;
};

class CModelDocRenderPrimitiveSphere final : public CModelDocRenderPrimitive {
public:
    // Unlike a box, a sphere can't shrink to nothing: its radius stays at 0.001 or more.
    FIELDS(CModelDocRenderPrimitiveSphere)
    FIELD(float, m_flRadius, 10, .key = "radius", .label = "Radius", .accept = LIMITED(0.001f, FLT_MAX))
    FIELD(int32_t, m_nNumSegmentsU, 16, .key = "segments_u", .label = "Segments U", .accept = LIMITED(4, 128))
    FIELD(int32_t, m_nNumSegmentsV, 16, .key = "segments_v", .label = "Segments V", .accept = LIMITED(4, 128))
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

private:
    std::vector<float> GetShape() const override {
        return {m_flRadius, float(m_nNumSegmentsU), float(m_nNumSegmentsV)};
    }
    void ScaleShape(float factor) override { m_flRadius *= factor; }
    CPolygonMeshData BuildMesh(const RenderPrimitiveLook_t& look) const override;
};
