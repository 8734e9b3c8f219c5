/*
 * Joins two sides in one object: IMapModelInstance, with which a node sets up and asks its model,
 * and CBaseToolsModelInstance, which draws it and asks back what the node wants. Where both have a
 * function of the same name, the override here passes the call on or converts its values. Only the
 * place, the data of single views and the cloth flag are kept here; the remaining settings go to
 * the base class.
 */
#pragma once
// A model as the map shows it for a node.

#include "mapdoc/entitymodels/modelinstance.h"
#include "mapdoc/rendering/modelinstance/vertexfields.h"
#include "toolmodels/modelinstance.h"

class CModelHelper;

class CTolmerModelInstance final : public CBaseToolsModelInstance, public IMapModelInstance {
public:
    // The owner is kept by reference, so the node must live longer than the instance.
    explicit CTolmerModelInstance(CMapNode& owner) : m_Owner(owner) {}

    // --- What the node tells it -------------------------------------------------------------------------------

    const char* GetModelName() const override { return GetModel().GetName(); }
    // The qualified name makes this reach the base class; without it the function would call
    // itself without end. The same holds for the other functions that pass on to their namesakes.
    AABB_t GetBounds() const override { return CBaseToolsModelInstance::GetBounds(); }
    std::vector<MapModelDrawCall_t> GetDrawCalls() const override;
    std::vector<CUtlString> GetAttachmentNames() const override;
    std::vector<CUtlString> GetMaterialGroupNames() const override;
    CMaterialHandle GetMaterialOfGroup(const CMaterialHandle& material) const override;

    void SetTransform(const Vector& origin, const QAngle& angles, const Vector& scales) override;
    void SetTint(const Color& color) override { SetRenderColor(color); }
    void SetLOD(int level) override;
    bool SetMaterialGroup(const char* name) override { return CBaseToolsModelInstance::SetMaterialGroup(name) != 0; }
    bool SetBodyGroups(const KeyValues3& choices) override;
    bool SetModelState(const KeyValues3& state) override;

    uint64_t GetMeshGroupsOfState(const char* modelState) const override;

    CUtlString GetAnimatedModelName() const override;
    std::vector<CUtlString> GetSequenceNames() const override;
    void SetDefaultSequence(const char* name) override { SetSequence(name); }
    bool HasAnimGraph() const override;
    // SetAnimGraph can return false for a graph that is already playing. The second question makes
    // that count as success, so false means that the graph isn't played.
    bool PlayAnimGraph(const char* asset) override { return SetAnimGraph(asset) || PlaysAnimGraph(asset); }
    void SetAnimGraphParameter(const char* name, const char* value) override {
        CBaseToolsModelInstance::SetAnimGraphParameter(name, value);
    }
    std::optional<std::vector<CUtlString>> GetAnimGraphParameterValues(const char* name) const override;

    void Render(CToolRenderContext& context, const MapModelDrawing_t& drawing) override;
    void HitTest(CHitTestQuery& query, void* owner) override { CBaseToolsModelInstance::HitTest(query, owner); }
    void UpdateCloth() override { CBaseToolsModelInstance::UpdateCloth(); }
    // Takes the mesh and draw call numbers that GetDrawCalls gives.
    MapModelVertices_t GetVertices(int mesh, int drawCall) const override;
    CUtlString GetMeshName(int mesh) const override;
    void SetVertexField(const char* view, int mesh, int drawCall, const char* name,
                        std::span<const Vector4D> values) override;
    void SetReplacedMaterials(const char* view, const MapReplacedMaterials_t& materials) override;
    std::vector<CMaterialHandle> GetMaterialsOfViews() const override;
    RayTracingEnvironment* GetRayTraceGeometry(const char* view) override;

    // --- What drawing asks it -----------------------------------------------------------------------------------

    matrix3x4_t GetWorldTransform() const override { return m_Place; }
    // Goes out as a CMapNode pointer without a type, so whoever reads a hit must cast it back to
    // exactly that type.
    void* GetHitOwner() const override { return &m_Owner; }

    bool IsEditorModel() const override;
    float GetFadeMinDistance() const override;
    float GetFadeMaxDistance() const override;
    int GetShadowMode() const override;
    bool RenderToCubemaps() const override;
    bool RenderWithDynamic() const override;
    bool DisableInLowQuality() const override;
    bool IsEmissiveLightingEnabled() const override;
    float GetEmissiveLightingBoost() const override;
    uint64_t GetRenderSelectionFlags(CToolRenderContext& context) const override;
    std::optional<Color> GetTagVisualizationColor(CToolRenderContext& context) const override;
    // Returns true if the model itself needn't be drawn in this view.
    bool Draw2D(CToolRenderContext& context) override;

    bool IsNonSolid() const override;
    bool IsStaticProp() const override;
    bool ShowsCollision() const override;
    bool ShowsCollisionOnly() const override;
    bool ShouldDrawSkeleton() const override;
    bool ShouldDrawRaytraceData() const override;
    bool PreviewMotionExtraction() const override;
    std::optional<BonePlaces_t> GetExternalPose() const override;
    std::shared_ptr<IPhysicsWorld> GetPhysicsWorld() const override;
    bool WantsSoftBody() const override;
    CUtlString GetDebugName() const override;

    void OnModelChanged() override;
    void OnAnimGraphChanged(const char* graph) override;
    void OnInstanceChanged() override;
    void OnBoundsChanged() override;

    CResourceHandle RemapMaterial(CToolRenderContext& context, const CResourceHandle& material) const override;
    void PrepareSceneObject(CToolRenderContext& context, CSceneObject& object) const override;

private:
    // Looked up at each call rather than kept, because a node can rebuild its helpers while the
    // instance exists.
    const CModelHelper* GetHelper() const; // of an entity that shows this; null for other nodes
    // By the entity's override and what the view replaces, before the material group.
    CResourceHandle ReplaceMaterial(const CUtlString& view, const CResourceHandle& material) const;

    // Not owned; callbacks report changes to it.
    CMapNode& m_Owner;
    // Written by SetTransform alone, and only when the place differs.
    matrix3x4_t m_Place;
    // Set once the owner has been entered with the document, so that this happens a single time.
    bool m_bFollowsCloth = false; // its entity calls UpdateCloth in each frame
    // Of single views, by FormatNodeIDPath.
    std::map<CUtlString, std::vector<ModelVertexField_t>> m_VertexFields;
    // An entry is never empty: clearing a view's materials erases it. Whether a view is in here
    // therefore tells whether it replaces anything.
    std::map<CUtlString, MapReplacedMaterials_t> m_ReplacedMaterials;
};
