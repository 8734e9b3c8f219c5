#pragma once
// Decals: meshes that aren't shown themselves, but lie on the surfaces behind them.
//
// An overlay is projected anew, in the next frame, when it or something near it has changed.

#include "mapdoc/instances/instance.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/overlays/overlaysurfaces.h"
#include "polygonmesh/staticoverlay.h"

#define OVERLAY_PROJECTION_MODES(ROW)                                                                                  \
    ROW(All, 0, "All")                                                                                                 \
    ROW(WorldGeometry, 1, "Only world geometry")                                                                       \
    ROW(Models, 2, "Only models")                                                                                      \
    ROW(Targets, 3, "Target Objects")
ENUM(StaticOverlayProjectionMode_t, int32_t, OVERLAY_PROJECTION_MODES)

class CMapStaticOverlay : public CMapMesh, private IBoundingBoxChangeListener {
public:
    FIELDS(CMapStaticOverlay)
    PROP(Color, "rendercolor", GetTintColor, SetTintColor, .label = "Color", .notStored = true,
         .metadata = {{"allow_linking"}})
    PROP(int, "renderAmt", GetRenderAmt, SetRenderAmt, .label = "Alpha", .notStored = true, .min = 1, .max = 255)
    FIELD(int, m_nRenderOrder, 0, .key = "renderOrder", .label = "Render Order", .accept = LIMITED(0, INT_MAX))
    FIELD(bool, m_bDisabledInLowQuality, false, .key = "disabledInLowQuality", .label = "Disable In Low Quality Mode")
    PROP(CUtlString, "lightingOriginName", GetLightingOriginName, SetLightingOriginName, .label = "Lighting Origin",
         .notStored = true, .metadata = {{"fgd_type", int(FGD_TARGET_DESTINATION)}})
    FIELD(float, m_flProjectionFar, 128, .key = "projectionFar", .label = "Projection Distance", // 0: without an end
          .min = 1, .max = 1000, .accept = LIMITED(0, FLT_MAX))
    FIELD(bool, m_bProjectOnBackfaces, false, .key = "projectOnBackFaces", .label = "Project On Backfacing",
          .flags = TOOLATTR_REBUILD_EDITOR)
    FIELD(float, m_flBackfacingAngle, 90, .key = "backFacingAngle", .label = "Maximum projection angle",
          .help = "Specifies the maximum angle difference between the overlay and triangles the overlay will project "
                  "onto. Value can be between 0 and 180, where 0 means the overlay will only project onto surfaces "
                  "facing the exact same direction as the overlay, and 180 will allow the overlay to project onto "
                  "surfaces facing completely the opposite direction.",
          .max = 180, .accept = LIMITED(0, 180), .state = STATE(self.m_bProjectOnBackfaces ? ReadOnly : Editable))
    FIELD(StaticOverlayProjectionMode_t, m_nProjectionMode, StaticOverlayProjectionMode_t::All, .key = "projectionMode",
          .label = "Projection Mode", .editor = EDIT_CHOICES)
    FIELD(CDmMemberArray<int>, m_ProjectionTargets, {}, .key = "projectionTargets",
          .elementFlags = DMATTRIBUTE_NOTIFY) // ids of nodes of the same map
    PROP(CUtlString, "Projection Targets", GetTargetsText, SetTargetsText, .label = "Projection Targets",
         .notStored = true, .metadata = {{"fgd_type", int(FGD_NODE_ID_LIST)}})
    PROP(CUtlString, "Material", GetMaterialName, SetMaterialName, .label = "Material", .notStored = true,
         .editor = EDIT_RESOURCE, .editorArgument = "kmat, *filterProcedural:overlay=1",
         .state = STATE(self.GetPolyMesh().GetMaterialCount() == 1 ? Editable : Hidden))
    PROP(CUtlVector<CUtlString>, "Materials", GetMaterialNames, SetMaterialNames, .label = "Materials",
         .notStored = true, .editor = EDIT_RESOURCE, .editorArgument = "kmat, *filterProcedural:overlay=1",
         .state = STATE(self.GetPolyMesh().GetMaterialCount() > 1 ? Editable : Hidden),
         .metadata = {{"auto_expand", 1}, {"fixed_length", 1}, {"element_name", "Material"}})
    END_FIELDS

    MapPhysicsType_t GetEffectivePhysicsType() const override { return MapPhysicsType_t::None; }
    // Of a mesh, it has these alone.
    Color GetTintColor() const { return m_TintColor; }
    void SetTintColor(const Color& color) { Set(&CMapMesh::m_TintColor, color); }
    int GetRenderAmt() const { return m_nRenderAmt; }
    void SetRenderAmt(const int& alpha) { Set(&CMapMesh::m_nRenderAmt, alpha); }
    void SetLightingOriginName(const CUtlString& name) { Set(&CMapMeshBase::m_CubeMapName, name); }

    void SetProjectionTargets(std::span<const int> nodeIDs);
    CUtlString GetTargetsText() const;
    void SetTargetsText(const CUtlString& nodeIDs); // from now on it lies on these
    CUtlString GetMaterialName() const { return GetPolyMesh().GetMaterialName(0); }
    void SetMaterialName(const CUtlString& name) { SetMaterialNames({name}); }
    CUtlVector<CUtlString> GetMaterialNames() const; // each material of the mesh
    void SetMaterialNames(const CUtlVector<CUtlString>& names);

    // --- What is seen of it -------------------------------------------------------------------------------

    // Once for each way through instances that leads to it.
    struct View_t {
        CMapInstancePath path;
        bool isDirty = true;
        matrix3x4_t fromMap; // where these instances stood when it was projected
        std::vector<OverlaySurface_t> surfaces;
        CUtlVector<Vector4D> bakedLighting; // at the positions: applied after each projection
        CUtlVector<Vector> bakedPositions;
        CUtlVector<Vector> gatheredTriangles; // on which it was projected; only while one looks at them
    };
    const std::vector<std::unique_ptr<View_t>>& GetViews() const { return m_Views; }
    View_t* FindView(const CMapInstancePath& path); // null: it isn't seen that way
    void SetBakedLighting(View_t& view, std::span<const Vector4D> lighting, std::span<const Vector> positions);
    void RequestProjection();

    // For the map's build, one for each material. Nothing for overlays that are seen in several places, or in none.
    std::vector<StaticOverlayInstance_t> GetStaticOverlays() override;
    std::optional<BuilderMeshRecord_t> GetBuilderMesh(MapMeshPart part, bool inNodeSpace) const override;

    CUtlString GetDisplayName() const override { return "Static Overlay"; }
    bool CanSelectParts() const override;                                                // while one sees them
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;                  // with all that it may reach
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override; // also its marker
    void PreRender(CToolRenderContext& context) override;
    void Render(CToolRenderContext& context) override;
    void GetTrianglesInBox(const MapTriangleQuery_t&, MapTriangles_t&) const override {} // none lies on another
    RayTracingEnvironment* UpdateRayTraceGeometry(const CMapInstancePath&) override { return nullptr; }
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void RemapReferences(const CloneMap& clones, bool dropOthers) override;
    void RefreshAfterLoadOrUndo() override;
    void OnMemberChanged(const void* member) override;
    void OnNodeItDependsOnChanged(CMapNode* node, MapNodeChange_t change) override;
    void OnInstancePathsChanged() override { RequestProceduralUpdate(); }
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    bool IsEquivalentTo(const CMapNode& other) const override;
    bool IsVisOccluder() const override { return false; }
    bool NotifiesBoundsListeners() const override { return false; } // so that none wakes another
    void CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) override;

private:
    void GetRegionsOfInterest(std::vector<AABB_t>& regions) override;
    void OnRegionTouched(size_t index) override;
    AABB_t GetRegion(const View_t& view) const;
    void DrawSurfaces(CToolRenderContext& context, View_t& view, const matrix3x4_t& seenAt);
    void DrawReach(CToolRenderContext& context) const;
    bool HasMarker() const;
    void SyncViews();
    void FollowTargets();
    void ReplaceTargets(const CUtlVector<int>& nodeIDs);
    CUtlVector<CMapNode*> GetTargetNodes() const;
    void OnMeshChangeComplete(CPolygonMeshChangeScope& change) override;

    std::vector<std::unique_ptr<View_t>> m_Views;
};
