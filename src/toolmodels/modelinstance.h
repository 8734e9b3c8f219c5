#pragma once
// A model that tools show: of an entity, of a smart prop, or attached to another one.
//
//     class CPropModel final : public CBaseToolsModelInstance { … };  // answers where it stands
//     model.Init(MODELINSTANCE_SHOWS_COLLISION, "idle");
//     model.SetModel(handle);
//     model.Render(context);                     // from the render callbacks of its owner
//     model.HitTest(query, owner, toWorld);

#include "iface/animationhelper.h"
#include "iface/physics.h"
#include "iface/sceneobject.h"
#include "modeldata/modelstate.h"
#include "toolrender/callbacks.h"
#include "toolrender/hittest.h"

#include <mutex>

class CModelAttachedPreviews;
class CModelInstanceSceneObjectContainer;
class CModelRayTracing;
class CToolRenderable;

enum ModelInstanceFlags_t : uint32_t {
    MODELINSTANCE_CASTS_SHADOWS = 0x1,
    MODELINSTANCE_ONLY_IN_EDITOR = 0x2,
    MODELINSTANCE_NO_ANIMATION = 0x4,
    MODELINSTANCE_EXTERNAL_POSE = 0x10, // GetExternalPose answers
    MODELINSTANCE_SHOWS_COLLISION = 0x20,
    MODELINSTANCE_NO_PREVIEWS = 0x40, // of models that its configuration attaches
    MODELINSTANCE_NO_SPAWN_PREVIEW = 0x80,
    MODELINSTANCE_AFTER_OCCLUSION = 0x100,
};

// For one way of showing the instance; what is left out is as the instance has it.
struct ModelInstanceRenderParams {
    std::optional<Vector> lightingOrigin;
    uint32_t lightGroup = 0;
    std::optional<Color> tint;
    std::optional<CUtlString> materialGroup;
    bool hasSceneFlag50 = false;
    bool withoutCollision = false;
    std::optional<float> fadeMin, fadeMax; // distances; 0 at most: it never fades
    std::optional<int> shadowMode;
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
    bool HasFlags(uint32_t flags) const { return m_nFlags & flags; } // any of them

    // --- How it looks. Each returns what has changed, a sum of ModelStateChange_t ---------------------------

    uint32_t SetModelState(const CModelState& state);
    uint32_t SetBodyGroupSettings(const BodyGroupChoices_t& choices);
    uint32_t SetMaterialGroup(const char* name);
    uint32_t SetRenderColor(Color color);
    const CModelState& GetModelState() const { return m_RequestedState; }
    const CModelState& GetAppliedModelState(); // with what attached models and configurations do to it
    void SetForcedLOD(int lod);                // -1: as the distance has it
    uint64_t GetMeshGroupMask();
    const std::shared_ptr<CRenderAttributes>& GetRenderAttributes() const { return m_pAttributes; }

    // --- Geometry, in its own space unless said otherwise ----------------------------------------------------

    const AABB_t& GetBounds() const { return m_Bounds; }                   // with the origin
    std::optional<AABB_t> GetAnimatedBounds(const matrix3x4_t& transform); // of its bones, transformed
    std::optional<CTransform> GetAttachmentTransform(const CTransform& base, const char* name); // or that of a bone
    std::optional<CTransform> GetAttachmentTransform(int index);
    // Of models that aren't animated. A box that isn't valid takes all.
    void GetTrianglesInBox(const AABB_t& box, const matrix3x4_t& transform, std::vector<Vector>& positions,
                           std::vector<Vector>* normals = nullptr);

    // --- Animation ------------------------------------------------------------------------------------------

    void SetSequence(const char* name); // or an activity; the default one when there is none
    void ResetSequence();
    bool SetAnimGraph(const char* name); // "": that of the model. False: nothing has changed
    void SetAnimGraphParameter(const char* name, const char* value, bool updates = true);
    void Update(float seconds);
    std::span<const CTransform> GetBoneTransforms(); // where the bones are now; empty without any
    std::span<const float> GetFlexWeights();

    // --- Drawing and picking --------------------------------------------------------------------------------

    void Render(CToolRenderContext& context, const ModelInstanceRenderParams& params = {});
    void HitTest(CHitTestQuery& query, void* owner, const matrix3x4_t& parent = g_MatrixIdentity);

    // --- What the owner answers -----------------------------------------------------------------------------

    virtual matrix3x4_t GetWorldTransform() const { return g_MatrixIdentity; }
    virtual bool IsVisible() const { return true; }
    virtual CToolRenderable* GetToolRenderable() const { return nullptr; } // that draws it
    virtual IPhysicsWorld* GetPhysicsWorld() const { return nullptr; }     // for its cloth
    virtual void GetDebugName(CUtlString& /*name*/) const {}

    virtual int GetForcedLOD() const { return m_nForcedLOD; }
    virtual bool IsEditorModel() const { return false; } // it never fades
    virtual float GetFadeMinDistance() const { return -1; }
    virtual float GetFadeMaxDistance() const { return -1; }
    virtual uint8_t GetShadowMode() const { return 0; }
    virtual bool RenderToCubemaps() const { return true; }
    virtual bool RenderWithDynamic() const { return false; }
    virtual bool DisableInLowQuality() const { return false; }
    virtual bool IsEmissiveLightingEnabled() const { return true; }
    virtual float GetEmissiveLightingBoost() const { return 1; }
    virtual uint8_t GetSceneObjectFieldBits() const { return 0; }
    virtual uint64_t GetRenderSelectionFlags(CToolRenderContext& /*context*/) const { return 0; }
    virtual std::optional<Color> GetTagVisualizationColor(CToolRenderContext& /*context*/) const { return {}; }
    virtual bool Draw2D(CToolRenderContext& /*context*/) { return false; } // true: it drew something else instead

    virtual bool IsNonSolid() const { return false; }
    virtual bool IsStaticProp() const { return false; }
    virtual bool ShowsCollision() const { return false; }
    virtual bool ShowsCollisionOnly() const { return false; }
    virtual bool ShouldSimulateCloth() const { return true; }
    virtual bool ShouldDrawSkeleton() const { return false; }
    virtual bool ShouldDrawRaytraceData() const { return false; }

    virtual bool NeedsAnimationHelper() const { return false; }
    virtual bool PreviewMotionExtraction() const { return false; }
    // By the bones' names, in the model's space; the version tells when it has changed.
    virtual const class CBoneList* GetExternalPose() const { return nullptr; }
    virtual int GetExternalPoseVersion() const { return 0; }
    virtual CBaseToolsModelInstance* GetFollowedInstance() const { return nullptr; } // its bones lead those here
    virtual bool FollowsFlexWeights() const { return false; }

    virtual void OnModelChanged() {}    // its file was read again
    virtual void OnInstanceChanged() {} // it looks different: draw it again
    virtual void OnBoundsChanged() {}   // the pose is a new one
    virtual void OnAnimationStarted() {}
    virtual void OnAnimationStopped() {}

private:
    friend class CModelInstanceManager;

    uint32_t m_nSerial, m_nGeneration = 0; // containers that were made before a change of the model don't match
    uint32_t m_nFlags = 0;
    ModelHandle m_hModel;
    AABB_t m_Bounds;
    std::unique_ptr<CModelRayTracing> m_pRayTracing;
    std::unique_ptr<CModelAttachedPreviews> m_pPreviews;
    std::vector<std::unique_ptr<CBaseToolsModelInstance>> m_Children; // models that it has attached
    int m_nForcedLOD = -1;
    std::shared_ptr<CRenderAttributes> m_pAttributes = std::make_shared<CRenderAttributes>();

    std::recursive_mutex m_StateMutex;
    CModelState m_RequestedState, m_AppliedState;
    bool m_bStateDirty = true;

    std::recursive_mutex m_PoseMutex;
    std::unique_ptr<IAnimationHelper> m_pAnimation;
    CUtlString m_DefaultSequence, m_Sequence;
    CResourceHandle m_hAnimGraph;
    std::vector<std::pair<CUtlString, CUtlString>> m_GraphParameters;
    std::vector<CTransform> m_Pose;
    std::vector<float> m_FlexWeights;
    bool m_bPoseDirty = true, m_bFlexWeightsDirty = true;
    IPhysicsCloth* m_pCloth = nullptr;
};
