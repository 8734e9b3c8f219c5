#pragma once
// A model that tools show: of an entity, of a smart prop, or attached to another one.
//
//     class CPropModel final : public CBaseToolsModelInstance { … };  // answers where it stands
//     model.Init(MODELINSTANCE_SHOWS_COLLISION, "idle");
//     model.SetModel(handle);
//     model.Render(context);                     // from the render callbacks of its owner
//     model.HitTest(query, owner, toWorld);

#include "iface/animationhelper.h"
#include "iface/sceneobject.h"
#include "modeldata/modelstate.h"
#include "toolrender/callbacks.h"
#include "toolrender/hittest.h"

#include <functional>
#include <mutex>

class CBoneConstraintBase;
class CModelAttachedPreviews;
class CModelInstanceCloth;
class CModelRayTracing;
class CToolModelInstance_ConfigNode;
class IPhysicsWorld;
struct DrawnModelInstance_t;
struct ModelConfigAffectedState_t;

enum ModelInstanceFlags_t : uint32_t {
    MODELINSTANCE_CASTS_SHADOWS = 0x1,
    MODELINSTANCE_OF_GAME = 0x2, // without it, only the editor shows the model
    MODELINSTANCE_NO_ANIMATION = 0x4,
    MODELINSTANCE_EXTERNAL_POSE = 0x10, // GetExternalPose answers
    MODELINSTANCE_SHOWS_COLLISION = 0x20,
    MODELINSTANCE_NO_PREVIEWS = 0x40, // of models that its configuration attaches
    MODELINSTANCE_NO_SPAWN_PREVIEW = 0x80,
    MODELINSTANCE_AFTER_OCCLUSION = 0x100,
};

// Where some bones are in the model, by their names.
struct BonePlaces_t {
    std::vector<std::pair<CUtlStringToken, CTransform>> bones{};
    bool operator==(const BonePlaces_t&) const = default;
};
// Fills the model's pose with them. Bones that aren't named stay as they are, seen from their parents. Returns which
// ones are named.
std::vector<bool> PlaceBones(const CModel& model, const BonePlaces_t& places, std::span<CTransform> pose);

// For one way of showing the instance; what is left out is as the instance has it.
struct ModelInstanceRenderParams {
    std::optional<Vector> lightingOrigin{};
    uint32_t lightGroup = 0;
    std::optional<Color> tint{}, overlay{};
    std::optional<CUtlString> materialGroup{};
    uint32_t hitId = 0; // of hits on what is drawn
    bool hasSceneFlag50 = false;
    bool withoutCollision = false;
    std::optional<float> fadeMin{}, fadeMax{}; // distances; 0 at most: it never fades
    std::optional<int> shadowMode{};
    // Takes the place of what the instance answers itself.
    const class IModelInstanceRenderContext* hooks = nullptr;
};

class IModelInstanceRenderContext {
public:
    virtual CResourceHandle RemapMaterial(CToolRenderContext& /*context*/, const CResourceHandle& material) const {
        return material;
    }
    virtual void PrepareSceneObject(CToolRenderContext& /*context*/, CSceneObject& /*object*/) const {}

protected:
    ~IModelInstanceRenderContext() = default;
};

class CBaseToolsModelInstance : public IModelInstanceRenderContext {
public:
    using ModelHandle = CStrongHandle<InfoForResourceTypeCModel>;

    CBaseToolsModelInstance();
    CBaseToolsModelInstance(const CBaseToolsModelInstance&) = delete;
    virtual ~CBaseToolsModelInstance();

    void Init(uint32_t flags, const char* defaultSequence = ""); // once, and first
    void SetModel(const ModelHandle& model);
    const ModelHandle& GetModel() const { return m_hModel; }
    const CModel* GetModelData() const;                              // null while it isn't loaded
    bool HasFlags(uint32_t flags) const { return m_nFlags & flags; } // any of them

    // --- How it looks. Each returns what has changed, a sum of ModelStateChange_t ---------------------------

    uint32_t SetModelState(const CModelState& state);
    uint32_t SetBodyGroupSettings(const BodyGroupChoices_t& choices);
    uint32_t SetMaterialGroup(const char* name);
    uint32_t SetRenderColor(Color color);
    const CModelState& GetModelState() const { return m_RequestedState; }
    CModelState GetAppliedModelState() const; // with what the model's configurations do to it
    void SetForcedLOD(int lod);               // -1: as the distance has it
    // In place of what the model would have by itself, until nothing is set. Weights of morphs: missing ones are 0.
    void SetForcedFlexWeights(std::optional<std::vector<float>> weights);
    void SetForcedMeshGroups(std::optional<uint64_t> groups); // a mask, whatever the body groups choose
    void SetForcedLayer(CUtlStringToken layer);               // toolrender/layers.h; {}: none
    uint64_t GetMeshGroupMask() const;
    const std::shared_ptr<CRenderAttributes>& GetRenderAttributes() const { return m_pAttributes; }
    // What the model's configuration `name` attaches and changes, with these choices of the user. "@spawn" is always
    // shown, and has those of the model state.
    void ShowConfigPreview(const char* name, bool isShown, const KeyValues3* choices = nullptr);
    // What these decide, so that an editor can say which choices of the user's won't be seen.
    ModelConfigAffectedState_t GetConfigAffectedState() const;

    // --- Geometry, in its own space --------------------------------------------------------------------------

    // Of its meshes in their bind pose, its bones, what it has attached, and the origin.
    const AABB_t& GetBounds() const { return m_Bounds; }
    std::optional<CTransform> GetAttachmentTransform(const CTransform& base, const char* name); // or that of a bone
    // Its triangles in their bind pose, for rays; null while there are none. See CModelRayTracing::GetEnvironment.
    RayTracingEnvironment*
    GetRayTraceGeometry(const std::function<CResourceHandle(const CResourceHandle& material)>& getSeen,
                        const std::string& view = "") const;
    void ForgetRayTraceGeometry(); // then scenes ask for it again

    // --- Animation: animation.cpp -----------------------------------------------------------------------------

    void SetSequence(const char* name); // or an activity; the default one when there is none
    void ResetSequence();
    // "": that of the model. False when it can't run, or does already; then nothing has changed.
    bool SetAnimGraph(const char* name);
    bool PlaysAnimGraph(const char* name) const; // the same names
    bool HasAnimGraph() const { return m_pAnimation && m_pAnimation->HasAnimGraph(); }
    // Who never calls Update sees the graph begin anew with the value.
    void SetAnimGraphParameter(const char* name, const char* value);
    std::vector<std::string> GetAnimGraphParameterValues(const char* name) const;
    void Update(float seconds);
    std::span<const CTransform> GetBoneTransforms(); // where the bones are now; empty without any
    std::span<const float> GetFlexWeights();
    // Its cloth, and that of attached models, in the physics world: brings it to where they are. Update does so, too.
    void UpdateCloth(bool isPlaying = false);
    bool HasCloth() const; // in the files of these models

    // --- Drawing and picking: rendering.cpp -------------------------------------------------------------------

    void Render(CToolRenderContext& context, const ModelInstanceRenderParams& params = {});
    // In the space in which the instance stands, which `parent` leads out of.
    void HitTest(CHitTestQuery& query, void* owner, const matrix3x4_t& parent = g_MatrixIdentity);
    // Without the models that it has attached.
    void HitTestMeshes(CHitTestQuery& query, void* owner, const matrix3x4_t& toWorld);

    // --- What the owner answers -----------------------------------------------------------------------------

    virtual matrix3x4_t GetWorldTransform() const { return g_MatrixIdentity; }
    virtual bool IsVisible() const { return true; }
    virtual void* GetHitOwner() const { return nullptr; } // whom a ray hits that meets what was drawn; null: nobody

    virtual int GetForcedLOD() const { return m_nForcedLOD; }
    virtual bool IsEditorModel() const { return false; } // it never fades
    virtual float GetFadeMinDistance() const { return -1; }
    virtual float GetFadeMaxDistance() const { return -1; }
    virtual int GetShadowMode() const { return 0; }
    virtual bool RenderToCubemaps() const { return true; }
    virtual bool RenderWithDynamic() const { return false; }
    virtual bool DisableInLowQuality() const { return false; }
    virtual bool IsEmissiveLightingEnabled() const { return true; }
    virtual float GetEmissiveLightingBoost() const { return 1; }
    virtual uint64_t GetRenderSelectionFlags(CToolRenderContext& /*context*/) const { return 0; }
    virtual std::optional<Color> GetTagVisualizationColor(CToolRenderContext& /*context*/) const { return {}; }
    virtual bool Draw2D(CToolRenderContext& /*context*/) { return false; } // true: it drew something else instead

    virtual bool IsNonSolid() const { return false; }
    virtual bool IsStaticProp() const { return false; }
    virtual bool ShowsCollision() const { return false; }
    virtual bool ShowsCollisionOnly() const { return false; }
    virtual bool ShouldDrawSkeleton() const { return false; }
    virtual bool ShouldDrawRaytraceData() const { return false; }

    virtual bool NeedsAnimationHelper() const { return false; }
    virtual bool PreviewMotionExtraction() const { return false; }
    virtual std::optional<BonePlaces_t> GetExternalPose() const { return {}; } // where its bones are, whatever it plays
    virtual CBaseToolsModelInstance* GetFollowedInstance() const { return nullptr; } // its bones lead those here
    virtual bool FollowsFlexWeights() const { return false; }
    // Where the host finds its cloth, by the name of whom it belongs to. Null: nowhere.
    virtual std::shared_ptr<IPhysicsWorld> GetPhysicsWorld() const { return nullptr; }
    virtual bool WantsSoftBody() const { return true; }
    virtual CUtlString GetDebugName() const { return ""; }

    virtual void OnModelChanged() {}                          // its file was read again
    virtual void OnAnimGraphChanged(const char* /*graph*/) {} // the same for a graph; it is told of all
    virtual void OnInstanceChanged() {}                       // it looks different: draw it again
    virtual void OnBoundsChanged() {}                         // the pose is a new one

private:
    friend class CModelAttachedPreviews;
    friend class CModelInstanceManager;
    friend class CToolModelInstance_ConfigNode;

    void ModelChanged();
    void Reload();
    void StateChanged(bool isOtherConfig);
    void UpdateAppliedState() const;
    void UpdateGeometry();
    void UpdateBounds();

    void InvalidatePose();
    void SetupAnimation();
    CResourceHandle FindAnimGraph(const char* name) const;
    bool BeginAnimGraph(const CResourceHandle& graph); // with all parameters that were set; false when it can't run
    void Advance(float seconds);
    void Animate(float seconds);
    void PlaySequence(int sequence);
    void UpdatePose();
    void SolveConstraints(const CModel& model, const std::vector<bool>& isPlaced);
    std::optional<BonePlaces_t> GetLeadingPose() const;
    bool IsAnimatable() const; // its bones may be anywhere
    void SetMaterialAttributes(const IAnimationHelper::MaterialAttributes& attributes);
    void PlaceDrawn(bool hasMoved);

    CSceneObject* CreateSceneObject(CToolRenderContext& context, const ModelInstanceRenderParams& params);
    void ApplyMaterials(CToolRenderContext& context, const ModelInstanceRenderParams& params, CSceneObject& object);
    void DrawCollision(CToolRenderContext& context, bool isAlone, uint32_t hitId);
    void DrawSkeleton(CToolRenderContext& context);
    void DrawTriangles(CToolRenderContext& context);

    uint32_t m_nFlags = 0;
    ModelHandle m_hModel;
    AABB_t m_Bounds{{}, {}};
    std::unique_ptr<CModelRayTracing> m_pRayTracing;
    std::shared_ptr<DrawnModelInstance_t> m_pDrawn; // what shows the model; another one after a change of it
    std::unique_ptr<CModelAttachedPreviews> m_pPreviews;
    std::vector<std::unique_ptr<CToolModelInstance_ConfigNode>> m_Children; // models that it has attached
    int m_nForcedLOD = -1;
    std::optional<std::vector<float>> m_ForcedFlexWeights;
    std::optional<uint64_t> m_ForcedMeshGroups;
    CUtlStringToken m_ForcedLayer;
    std::shared_ptr<CRenderAttributes> m_pAttributes = std::make_shared<CRenderAttributes>();

    CModelState m_RequestedState;
    mutable std::recursive_mutex m_StateMutex;
    mutable CModelState m_AppliedState; // follows from that when somebody asks
    mutable bool m_bStateDirty = true;

    std::recursive_mutex m_PoseMutex;
    std::unique_ptr<IAnimationHelper> m_pAnimation;
    CUtlString m_DefaultSequence, m_Sequence;
    CResourceHandle m_hAnimGraph;
    std::vector<std::pair<CUtlString, CUtlString>> m_GraphParameters;
    bool m_bTimePasses = false; // its owner calls Update
    CTransform m_RootMotion;    // of the last update
    IAnimationHelper::MaterialAttributes m_MaterialAttributes;
    BonePlaces_t m_LeadingPose; // from which m_Pose was made
    std::vector<CTransform> m_Pose;
    std::vector<float> m_FlexWeights;
    bool m_bPoseDirty = true;
    // Copies of the model's, since each keeps what it has seen of the pose.
    std::vector<std::unique_ptr<CBoneConstraintBase>> m_Constraints;
    const CModel* m_pConstrainedModel = nullptr;
    std::unique_ptr<CModelInstanceCloth> m_pCloth; // null: the model has none
};

// Whether the mesh is shown with these groups, at a level of detail.
bool IsMeshShown(const CModel& model, int mesh, uint64_t groups, int lod = 0);
