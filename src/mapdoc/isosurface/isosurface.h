#pragma once
// One closed surface around all meshes below a node.

#include "mapdoc/mapnode.h"
#include "meshutils/isosurface.h"
#include "toolrender/meshes/plainmesh.h"

// The surface with all that a renderer wants: tangents, and the vertices of triangles and lines.
struct IsosurfaceGeometry_t {
    CUtlVector<IsosurfaceVertex_t> vertices;
    CUtlVector<int> triangles, lines;
    AABB_t bounds;
};
IsosurfaceGeometry_t MakeIsosurfaceGeometry(IsosurfaceMesh mesh);

class CMapIsoSurface : public CMapNode {
public:
    FIELDS(CMapIsoSurface)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Material, "materials/dev/gray_50.kmat", .key = "material",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<int>, m_nResolution, 32, .key = "resolution",
          .elementFlags = DMATTRIBUTE_NOTIFY) // cells along each side of the box
    FIELD(CDmMemberVar<float>, m_flSmoothingAngle, 90, .key = "smoothingAngle")
    PROP(CUtlString, "Material", GetMaterialName, SetMaterial, .label = "Material", .notStored = true,
         .editor = EDIT_RESOURCE, .editorArgument = "kmat")
    PROP(int, "Resolution", GetResolution, SetResolution, .label = "Resolution", .notStored = true)
    // What editors show of it.
    FIELD(bool, m_bHideSurface, false, .key = "Hide surface", .label = "Hide surface", .group = "Debug",
          .notStored = true)
    FIELD(bool, m_bDrawWireframe, true, .key = "Draw wireframe", .label = "Draw wireframe", .group = "Debug",
          .notStored = true)
    FIELD(bool, m_bBlocky, false, .key = "Display as voxels", .label = "Display as voxels", .group = "Debug",
          .notStored = true)
    FIELD(bool, m_bDrawPoints, false, .key = "Draw grid points", .label = "Draw grid points", .group = "Debug",
          .notStored = true)
    FIELD(bool, m_bDrawCells, false, .key = "Draw cells", .label = "Draw cells", .group = "Debug", .notStored = true)
    FIELD(bool, m_bDrawRaysX, false, .key = "Draw ray segments X", .label = "Draw ray segments X", .group = "Debug",
          .notStored = true)
    FIELD(bool, m_bDrawRaysY, false, .key = "Draw ray segments Y", .label = "Draw ray segments Y", .group = "Debug",
          .notStored = true)
    FIELD(bool, m_bDrawRaysZ, false, .key = "Draw ray segments Z", .label = "Draw ray segments Z", .group = "Debug",
          .notStored = true)
    END_FIELDS

    CUtlString GetMaterialName() const { return m_Material->String(); }
    void SetMaterial(const CUtlString& name);
    int GetResolution() const { return m_nResolution; }
    void SetResolution(const int& resolution);

    // In the node's own space, since the last frame. The rest is there as long as it is to be drawn.
    struct Result_t {
        IsosurfaceGeometry_t surface;
        CUtlVector<Vector> pointsInside, pointsOutside;
        CUtlVector<CIsosurfaceBuilder::Line> cells, rays[3];
    };
    const Result_t& GetResult() const { return m_Result; }

    CUtlString GetDisplayName() const override;
    bool AcceptsChild(const CMapNode& child) const override; // meshes only
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnNodeChanged(MapNodeChange_t change) override;
    void OnChildChanged(CMapNode* child, MapNodeChange_t change) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void ProcessResources(IMapResourceReplacementTable& table) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void Render(CToolRenderContext& context) override;
    void CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) override;

private:
    friend class CIsoSurfaceJob;
    void HitTestSurface(CHitTestQuery& query);
    Result_t m_Result;
    std::optional<MeshSceneObjectDesc_t> m_Drawn; // its surface, since it was first drawn like that
};
