#pragma once
// Nodes that are polygon meshes.
//
// The mesh lies in the node's own space and has no scale: scaling moves its vertices. Edits go through the functions
// for such meshes (mapdoc/mesh/*.h), and the node follows:
//
//     OffsetFacesAlongNormal(node->GetPolyMesh(), faces, 8);

#include "fgdlib/types.h"
#include "mapdoc/buildrecords.h"
#include "mapdoc/mapnode.h"
#include "mapdoc/mesh/meshraytrace.h"
#include "mapdoc/mesh/tolmerpolymesh.h"
#include "movieobjects/polygonmesh.h"
#include "polygonmesh/streamdata.h"

#include <map>

enum DisableShadows_t : int {
    DISABLE_NO_SHADOWS,
    DISABLE_ALL_SHADOWS,
    DISABLE_BAKED_SHADOWS,
    DISABLE_REALTIME_SHADOWS
};

// What is drawn over a mesh: meshoverlays.h.
enum MeshDisplayFlags_t : uint32_t {
    MESHDISPLAY_WIREFRAME = 1,
    MESHDISPLAY_VERTICES = 2,
    MESHDISPLAY_NORMALS = 4,
    MESHDISPLAY_SMOOTHING = 8,
    MESHDISPLAY_HIDDEN_WIRES = 16, // faintly, with the wires that aren't hidden
};

// What one view of a mesh through instances has of its own.
struct MeshInstanceData_t {
    CMeshInstanceStreamData cornerStreams;
    // By the name of the mesh's material that each replaces, since edits and undo give the mesh's materials new
    // numbers.
    std::map<CUtlString, CUtlString> materials;

    const CUtlString& GetMaterial(const CUtlString& ofMesh) const { // what one sees in its place, or itself
        const auto found = materials.find(ofMesh);
        return found == materials.end() ? ofMesh : found->second;
    }
};

extern const ToolAttrHooks g_CastShadowsHooks, g_PhysicsTypeHooks;

class CMapMeshRenderData;
class CStoredMeshLight;

class CMapMeshBase : public CMapNode {
public:
    CMapMeshBase();
    ~CMapMeshBase() override;

    FIELDS(CMapMeshBase)
    FIELD(CDmMemberVar<int>, m_nDisableShadows, 0, .key = "disableShadows", .elementFlags = DMATTRIBUTE_NOTIFY)
    PROP(CUtlString, "Cast Shadows", GetCastShadows, SetCastShadows, .label = "Cast Shadows", .notStored = true,
         .editor = EDIT_CHOICES, .hooks = &g_CastShadowsHooks)
    FIELD(CUtlString, m_CubeMapName, {}, .key = "Lighting Origin", .label = "Lighting Origin",
          .metadata = {{"serialization_name", "cubeMapName"}, {"fgd_type", int(FGD_TARGET_DESTINATION)}})
    FIELD(CUtlString, m_LightGroup, {}, .key = "Light Group", .label = "Light Group",
          .metadata = {{"serialization_name", "lightGroup"}})
    FIELD(float, m_flFadeMinDist, -1, .key = "Start Fade Dist", .label = "Start Fade Dist", // below 0: it never fades
          .metadata = {{"serialization_name", "fademindist"}})
    FIELD(float, m_flFadeMaxDist, 0, .key = "End Fade Dist", .label = "End Fade Dist",
          .metadata = {{"serialization_name", "fademaxdist"}})
    FIELD(bool, m_bVisExclude, false, .key = "Not a Vis Contributor", .label = "Not a Vis Contributor",
          .metadata = {{"serialization_name", "visexclude"}})
    FIELD(bool, m_bDisableMerging, false, .key = "Disable Mesh Merging", .label = "Disable Mesh Merging",
          .metadata = {{"serialization_name", "disablemerging"}})
    FIELD(bool, m_bRenderWithDynamic, false, .key = "Render With Dynamic", .label = "Render With Dynamic",
          .metadata = {{"serialization_name", "renderwithdynamic"}})
    FIELD(bool, m_bDisableHeightDisplacement, false, .key = "Disable Height Displacement",
          .label = "Disable Height Displacement", .metadata = {{"serialization_name", "disableHeightDisplacement"}})
    FIELD(bool, m_bBakeLighting, true, .key = "Bake Lighting", .label = "Bake Lighting", .set = SETTER(SetBakeLighting),
          .metadata = {{"serialization_name", "bakelighting"}})
    FIELD(bool, m_bPrecomputeLightProbes, true, .key = "Precompute Light Probes", .label = "Precompute Light Probes",
          .metadata = {{"serialization_name", "precomputelightprobes"}})
    FIELD(bool, m_bRenderToCubemaps, true, .key = "Render to Cubemaps", .label = "Render to Cubemaps",
          .metadata = {{"serialization_name", "renderToCubemaps"}})
    FIELD(bool, m_bEmissiveLighting, true, .key = "Emissive Lighting", .label = "Emissive Lighting",
          .metadata = {{"serialization_name", "emissiveLightingEnabled"}})
    FIELD(float, m_flEmissiveLightingBoost, 1, .key = "Emissive Lighting Boost", .label = "Emissive Lighting Boost",
          .max = 8, .metadata = {{"serialization_name", "emissiveLightingBoost"}})
    END_FIELDS

    CTolmerPolyMesh& GetPolyMesh() { return m_Mesh; }
    const CTolmerPolyMesh& GetPolyMesh() const { return m_Mesh; }

    CUtlString GetCastShadows() const;
    void SetCastShadows(const CUtlString& name); // other names change nothing
    void SetBakeLighting(const bool& bake);      // without it, what was baked goes
    // What ray tracers have to know of the node: the flags of its environment.
    uint32_t ComputeBuildFlags() const;
    // Hides faces with materials that the user doesn't want to see: those for tools, or what one can see through.
    void RefreshMaterialHideFlags();

    uint32_t GetDisplayFlags() const { return m_nDisplayFlags; }
    void SetDisplayFlags(uint32_t flags);
    const CUtlVector<FaceHandle_t>& GetHighlightedFaces() const { return m_HighlightedFaces; }
    void SetHighlightedFaces(std::span<const FaceHandle_t> faces);
    // Whether something else is seen in place of the faces that are MAPFACE_HIDDEN_FOR_BUILD.
    virtual bool AreCoveredFacesHidden() const { return false; }
    virtual bool CanSelectParts() const { return true; }                     // its vertices, edges and faces
    virtual void OnFaceSelected(FaceHandle_t /*face*/, bool /*selected*/) {} // by the user

    // By the numbers of the instances through which it is seen, the outermost first.
    using InstanceIDs = std::vector<int>;
    const MeshInstanceData_t* FindInstanceData(const InstanceIDs& instances) const; // null: there is none
    MeshInstanceData_t& GetOrCreateInstanceData(const InstanceIDs& instances) { return m_InstanceData[instances]; }
    void RemoveInstanceData(const InstanceIDs& instances) {
        m_InstanceData.erase(instances);
        m_RayTracedViews.erase(instances);
    }
    // Makes that view's data the mesh's own, as when an instance becomes a copy.
    void ApplyInstanceData(const MeshInstanceData_t& data);
    void TakeLookOfView(const CMapNode& source, const InstanceIDs& view, const InstanceIDs& now) override;
    CMapNode* GetMeshNode() override { return this; }
    CUtlString GetLightingOriginName() const override { return m_CubeMapName; }
    CUtlStringToken GetLightGroupToken() const override { return CUtlStringToken(m_LightGroup.Get()); }
    MapBuildInfo_t GetBuildInfo() const override;
    ParticleSnapshot_t GetParticleSnapshot() const override;
    bool UsesScale() const override { return false; }
    bool IsVisOccluder() const override { return !m_bVisExclude; }
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnMemberChanged(const void* member) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void PreRender(CToolRenderContext& context) override;
    void Render(CToolRenderContext& context) override;
    void OnDisplayOptionsChanged() override;
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void GetTrianglesInBox(const MapTriangleQuery_t& query, MapTriangles_t& triangles) const override;
    void GetVertexSnapPoints(CUtlVector<Vector>& points) const override;
    RayTracingEnvironment* UpdateRayTraceGeometry(const CMapInstancePath& view) override;
    void ProcessResources(IMapResourceReplacementTable& table) override;
    void OnAttributeChanged(CDmAttribute* attribute) override;

protected:
    void ForgetMeshState(); // the mesh is about to change

    CTolmerPolyMesh m_Mesh;
    CMeshRayTraceCache m_RayTrace;

private:
    void HitTestFaces(CHitTestQuery& query); // in the mesh's own space
    void DrawSurface(CToolRenderContext& context);
    void DrawWires(CToolRenderContext& context, const Color& color, int mode);
    void DrawCollision(CToolRenderContext& context, bool isAlone);
    void Bend(class CMeshSceneObjectContainer& mesh, const struct TileDeformation_t& bend) const;

    std::map<InstanceIDs, MeshInstanceData_t> m_InstanceData;
    struct RayTracedView_t {
        std::vector<CMaterialHandle> materials; // which rays report
        RayTracingEnvironment shape;            // unless it is that of the mesh
        RayTracingEnvironment mesh;
    };
    std::map<InstanceIDs, RayTracedView_t> m_RayTracedViews; // those that don't show the mesh as it is
    std::unique_ptr<CMapMeshRenderData> m_pRenderData;       // null until the node is drawn
    CUtlVector<FaceHandle_t> m_HighlightedFaces;
    uint32_t m_nDisplayFlags = 0;
    // The mesh as undo keeps it. Several states may share one, which gets its copy when the mesh changes.
    using MeshState_t = std::unique_ptr<CTolmerPolyMesh>;
    mutable std::shared_ptr<MeshState_t> m_pMeshState;
};

class CMapMesh : public CMapMeshBase, private ITolmerMeshChangeListener {
public:
    CMapMesh();
    ~CMapMesh() override;

    FIELDS(CMapMesh)
    PROP(CUtlString, "Name", GetNodeName, SetNodeName, .label = "Name", .notStored = true,
         .metadata = {{"sort_priority", 200}})
    FIELD(float, m_flSmoothingAngle, 40, .key = "Smoothing Angle", .label = "Smoothing Angle",
          .set = SETTER(SetSmoothingAngle), .metadata = {{"serialization_name", "smoothingAngle"}})
    FIELD(int, m_nRenderAmt, 255, .key = "Alpha", .label = "Alpha", .accept = LIMITED(0, 255),
          .metadata = {{"serialization_name", "renderAmt"}, {"fgd_type", int(FGD_FLOAT)}})
    FIELD(Color, m_TintColor, Color(255, 255, 255, 255), .key = "rendercolor", .label = "Color",
          .metadata = {{"serialization_name", "tintColor"}})
    FIELD(CUtlString, m_PhysicsType, "default", .key = "Physics Type", .label = "Physics Type", .editor = EDIT_CHOICES,
          .set = SETTER(SetPhysicsType), .hooks = &g_PhysicsTypeHooks,
          .metadata = {{"serialization_name", "physicsType"}})
    FIELD(CUtlString, m_PhysicsGroup, {}, .key = "Physics Collision Group", .label = "Physics Collision Group",
          .metadata = {{"serialization_name", "physicsGroup"}})
    FIELD(CUtlString, m_PhysicsInteractsAs, {}, .key = "Physics Interacts As", .label = "Physics Interacts As",
          .metadata = {{"serialization_name", "physicsInteractsAs"}})
    FIELD(CUtlString, m_PhysicsInteractsWith, {}, .key = "Physics Interacts With", .label = "Physics Interacts With",
          .metadata = {{"serialization_name", "physicsInteractsWith"}})
    FIELD(CUtlString, m_PhysicsInteractsExclude, {}, .key = "Physics Interacts Exclude",
          .label = "Physics Interacts Exclude", .metadata = {{"serialization_name", "physicsInteractsExclude"}})
    FIELD(bool, m_bPhysicsSimplificationOverride, false, .key = "Physics Simplification Override",
          .label = "Physics Simplification Override",
          .metadata = {{"serialization_name", "physicsSimplificationOverride"}})
    FIELD(float, m_flPhysicsSimplificationError, 0, .key = "Physics Simplification Error",
          .label = "Physics Simplification Error", .max = 4,
          .metadata = {{"serialization_name", "physicsSimplificationError"}})
    FIELD(CDmMemberElement<CDmePolygonMesh>, m_MeshData, {}, .key = "meshData",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW) // only while the file is written and read
    END_FIELDS

    CUtlString GetNodeName() const { return GetName(); }
    void SetNodeName(const CUtlString& name) { RenameNode(name.Get()); }
    void SetSmoothingAngle(const float& degrees);
    void SetPhysicsType(const CUtlString& name); // unknown ones are "none"
    MapPhysicsType_t GetPhysicsType() const;
    virtual MapPhysicsType_t
    GetEffectivePhysicsType() const; // for "default", as the entity that it belongs to wants it
    float GetEffectivePhysicsSimplificationErrorSq() const;

    // --- The whole mesh -----------------------------------------------------------------------------------

    void CenterPivot();
    // Takes in the other node's mesh, which stays as it is. False when their materials don't go together.
    virtual bool MergeMesh(const CMapMesh& other, bool weld);
    // Leads from the node's own space to itself, for what the matrix does in the world.
    matrix3x4_t WorldToLocalTransform(const matrix3x4_t& world) const;

    void SetOrigin(const Vector& origin) override;
    void SetAngles(const QAngle& angles) override;
    void SetOriginAndAngles(const Vector& origin, const QAngle& angles) override;
    void SetScales(const Vector& scales) override;
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override;
    void Mirror(const Vector& planeNormal, float planeDistance) override;
    bool CanSetPivot() const override { return true; }
    void SetPivotPosition(const Vector& position) override;
    bool CanBakeTransform() const override { return true; }
    void BakeTransform() override;
    bool IsNodeValid() const override;
    bool IsEquivalentTo(const CMapNode& other) const override;
    std::optional<BuilderMeshRecord_t> GetBuilderMesh(MapMeshPart part, bool inNodeSpace) const override;
    CUtlString GetDisplayName() const override;
    Color GetRenderColor() const override {
        return {m_TintColor.r, m_TintColor.g, m_TintColor.b, uint8_t(m_nRenderAmt)};
    }
    void PreSaveToFile() override;
    void PostSaveToFile() override;
    void PostLoadFromFile() override;
    void PostCloneFixup(CMapNode& clone, const CloneMap& clones) const override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnParentChanged() override;
    void RefreshAfterLoadOrUndo() override;

protected:
    void OnMeshBeginChange(CPolygonMeshChangeScope& change) override;
    void OnMeshChangeComplete(CPolygonMeshChangeScope& change) override;

private:
    void OnMeshMaterialsChanged() override;

    bool HasUnreadableMesh() const;
    bool KeepsStoredMesh() const;
    void ApplyMaterialOfEntity(); // and none below anything else
    bool ImportDmeMesh();
    void FinishLoadedMesh();
    void DestroyMeshData();
    void UpdateTextures(const CPolygonMeshChangeScope& change);
    template <class Move> void MoveNode(bool keepTextures, const Move& move);

    std::unique_ptr<const CStoredMeshLight> m_pStoredLight; // while the mesh is changed; else null
    enum class NodeMove : uint8_t { None, TexturesStayOnFaces, TexturesStayInWorld } m_Move = NodeMove::None;
};
