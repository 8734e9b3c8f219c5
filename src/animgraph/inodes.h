#pragma once
// What games and tools reach of the nodes of a running graph (igraphinstance.h), without linking anything of the
// library. Numbers that aren't finite are ignored.
//
//     void* found = guard->FindNodeInstanceInterface(Reflection::TypeID("IChoreoAnimNodeInstance"));
//     const int layer = static_cast<IChoreoAnimNodeInstance*>(found)->AddLayer(wave, 0);

#include "animgraph/ids.h"
#include "animgraph/interface.h"
#include "animgraph/movement/footmotion.h"

class IAnimationResult;
class IMotionMetricInstance;
enum class PoseStreamSpace : int32_t;
struct ActiveBlendItems_t;
struct CMotionGraphConfig;
struct ConfigIndex;
struct IKSolveEntry;
struct MotionIndex;

// Answers are those of the last update.
class IAnimNodeInstance : public Reflection::Object {
public:
    FIELDS(IAnimNodeInstance)
    END_FIELDS
    virtual const CUtlString& GetName() const = 0;
    virtual AnimNodeID GetNodeID() const = 0;
    virtual bool IsActive() const = 0; // the update reached the node
    virtual float GetWeight() const = 0;
    virtual bool IsWaning() const = 0;
    virtual bool WasResetThisUpdate() const = 0;
    virtual int GetChildCount() const = 0;
    virtual AnimNodeID GetChildNodeID(int child) const = 0; // none for a child that doesn't exist, and false below
    virtual bool IsChildActive(int child) const = 0;
    virtual bool IsChildWaning(int child) const = 0;
    virtual CPoseHandle GetPoseHandle() const = 0; // invalid when the node wasn't reached
    virtual PositionAndYaw_t GetMovementDelta() const = 0;
    virtual Vector GetMovementVelocity() const = 0;
    virtual float GetCycle() const = 0;
    virtual float GetDuration() const = 0;
    virtual PositionAndYaw_t GetClipRootMotion() const = 0;      // of a whole cycle
    virtual PositionAndYaw_t GetRemainingRootMotion() const = 0; // until its end
    virtual bool IsFinished() const = 0;
    virtual uint32_t GetLastUpdateID() const = 0;

    // 0 for a foot that the model doesn't have.
    virtual PositionAndYaw_t GetFootMotionToNextStance(int foot) const = 0;
    virtual Vector GetFootNextStancePosition(int foot) const = 0;
    virtual float GetFootNextStanceDirection(int foot) const = 0;
    virtual Vector GetFootStancePosition(int foot) const = 0;
    virtual float GetFootStanceDirection(int foot) const = 0;
    virtual CFootTrajectory GetFootTrajectory(int foot) const = 0;
    virtual float GetFootStrideProgress(int foot) const = 0;
    virtual FootPhase GetFootPhase(int foot) const = 0;
    virtual bool GetFootFlag(int foot) const = 0;
};

// --- Animations -----------------------------------------------------------------------------------------------

class ISequenceAnimNodeInstance {
    ANIM_INTERFACE(ISequenceAnimNodeInstance)
    virtual float GetCycle() const = 0;
};

class IDirectPlaybackAnimNodeInstance {
    ANIM_INTERFACE(IDirectPlaybackAnimNodeInstance)
    // The character arrives there while the animation fades in. It stays where it is when the target isn't finite.
    virtual void PlaySequence(int sequence, const Vector& targetPosition, float targetFacing) = 0;
    virtual void PlaySequence(int sequence) = 0; // -1: back to the graph
    virtual void SetLooping(bool looping) = 0;
    virtual void SetMovementMode(int32_t mode) = 0;
    virtual void SetForcedCycle(float cycle) = 0;
    virtual void SetSequenceCycleZeroTime(float time) = 0;
    virtual float GetSequenceCycleZeroTime() const = 0;
    virtual float GetCycle() const = 0;
    virtual void StopSequence() = 0;
    virtual int GetCurrentSequence() const = 0; // -1: none
};

// The game moves the cycles itself. Layers that aren't active, or don't exist, answer 0 and stay as they are.
class IChoreoAnimNodeInstance {
    ANIM_INTERFACE(IChoreoAnimNodeInstance)
    // Above all layers of the same or a lower priority. -1 when all layers are in use.
    virtual int AddLayer(int sequence, int priority) = 0;
    virtual void KillLayer(int layer, float killTime, float killDelay) = 0; // fades it out
    virtual void RemoveLayer(int layer) = 0;
    virtual bool IsLayerActive(int layer) const = 0;
    virtual void SetLayerPriority(int layer, int priority) = 0;
    virtual float GetLayerWeight(int layer) const = 0;
    virtual void SetLayerWeight(int layer, float weight) = 0;
    virtual bool IsLayerLooping(int layer) const = 0;
    virtual void SetLayerLooping(int layer, bool looping) = 0;
    virtual void SetLayerFlag8(int layer, bool set) = 0;
    virtual float GetLayerCycle(int layer) const = 0;
    virtual void SetLayerCycles(int layer, float cycle, float previousCycle) = 0;
    virtual void SetLayerCycle(int layer, float cycle) = 0; // the previous one stays
};

// Lets a tool take the blend over. What it sets counts while it has manual control.
class IBlend2DAnimNodeInstance {
    ANIM_INTERFACE(IBlend2DAnimNodeInstance)
    virtual bool IsManualControl() const = 0;
    virtual void SetManualControl(bool manual) = 0;
    virtual Vector2D GetTargetBlendValue() const = 0;
    virtual void SetTargetBlendValue(const Vector2D& value) = 0;
    virtual Vector2D GetCurrentBlendValue() const = 0;
    virtual void SetCycle(float cycle) = 0;
    virtual void SetPlaybackRate(float rate) = 0;
    virtual const ActiveBlendItems_t& GetActiveItems() const = 0;
};

class IInputStreamAnimNodeInstance {
    ANIM_INTERFACE(IInputStreamAnimNodeInstance)
    virtual int GetBoneCount() const = 0;
    // Shown from the next update on, until there is another. One with a wrong number of bones shows the bind pose.
    virtual void SetInputStream(std::span<const CTransform> bones, PoseStreamSpace space) const = 0;
};

// --- Feet and limbs. Feet count as in the node's settings ---------------------------------------------------------

class IFootLockAnimNodeInstance {
    ANIM_INTERFACE(IFootLockAnimNodeInstance)
    virtual int GetFootCount() const = 0;
    virtual Vector GetFootBaseToePosition(int foot) const = 0; // places are in the world
    virtual Vector GetFootBaseHeelToToe(int foot) const = 0;
    virtual Vector GetFootBaseGroundNormal(int foot) const = 0;
    virtual Vector GetNextStepToePosition(int foot) const = 0;
    virtual Vector GetNextStepHeelToToe(int foot) const = 0;
    virtual Vector GetNextStepGroundNormal(int foot) const = 0;
    virtual Vector GetPreviousStepToePosition(int foot) const = 0;
    virtual Vector GetPreviousStepHeelToToe(int foot) const = 0;
    virtual Vector GetPreviousStepGroundNormal(int foot) const = 0;
    virtual Vector GetFootWorldPosition(int foot) const = 0; // in the middle of the animated stride
    virtual float GetFootCycle(int foot) const = 0;          // from the previous step to the next
    virtual FootPhase GetFootStepState(int foot) const = 0;
    virtual int GetFootLockStatus(int foot) const = 0; // 0 steps, 1 is planted, 2 is held
    virtual Vector GetTiltUpDirection() const = 0;
};

class IFootPinningAnimNodeInstance {
    ANIM_INTERFACE(IFootPinningAnimNodeInstance)
    virtual int GetFootCount() const = 0;
    virtual Vector GetPinnedToePosition(int foot) const = 0;
    virtual Vector GetPinnedHeelToToe(int foot) const = 0;
    virtual Vector GetPinnedGroundNormal(int foot) const = 0;
    virtual int GetFootPinState(int foot) const = 0; // 0 is free, 1 is being pinned, 2 is pinned
};

class ISolveIKChainAnimNodeInstance {
    ANIM_INTERFACE(ISolveIKChainAnimNodeInstance)
    // The chains that the node would solve in that pose, and where to.
    virtual std::vector<IKSolveEntry> GetIKSolveEntries(const class CAnimPose& pose) const = 0;
};

// --- Motion matching. What doesn't exist has no samples and no features ---------------------------------------------

class IMotionMetricInstance : public Reflection::Object {
public:
    FIELDS(IMotionMetricInstance)
    END_FIELDS
    virtual const CUtlString& GetName() const = 0;
    virtual int GetDimensionCount() const = 0;
    virtual float GetWeight() const = 0;
    virtual float GetMean(int dimension) const = 0;
    virtual float GetStandardDeviation(int dimension) const = 0;
};

class IMotionMatchingAnimNodeInstance {
    ANIM_INTERFACE(IMotionMatchingAnimNodeInstance)
    virtual int GetGroupCount() const = 0;
    virtual int GetConfigCount(int group) const = 0;
    virtual const CMotionGraphConfig* GetConfig(ConfigIndex config) const = 0;
    virtual ConfigIndex GetCurrentSelection() const = 0;
    virtual int GetCurrentSampleIndex() const = 0; // that the motion has got to,
    virtual int GetSelectedSample() const = 0;     // and that was found
    virtual float GetSelectedSampleCycle() const = 0;
    virtual ConfigIndex GetMotionFirstConfig(MotionIndex motion) const = 0;
    virtual int GetMotionConfigCount(MotionIndex motion) const = 0;
    virtual bool IsGroupActive(int group) const = 0;
    virtual int GetMetricCount() const = 0;
    virtual IMotionMetricInstance* GetMetricInstance(int metric) const = 0;
    virtual float GetSampleCost(ConfigIndex config, int sample) const = 0;
    virtual CUtlVector<float> GetQueryFeatures(int metric, bool normalized) const = 0; // what is wanted
    virtual CUtlVector<float> GetCurrentFeatures(int metric, bool normalized) const = 0;
    virtual CUtlVector<float> GetSampleFeatures(int metric, ConfigIndex config, int sample, bool normalized) const = 0;
};

class IMotionGraphPreviewNodeInstance {
    ANIM_INTERFACE(IMotionGraphPreviewNodeInstance)
    virtual void SetPreviewValues(std::span<const float> parameters, float cycle) = 0;
};

// --- For lists of network variables -----------------------------------------------------------------------------

// What a node plays, where its own name says little.
class IAnimVarBindingAdditionalContextLabelHelper {
    ANIM_INTERFACE(IAnimVarBindingAdditionalContextLabelHelper)
    virtual CUtlString GetAdditionalContextLabel(const class CAnimUpdateContext& context) const = 0;
};
