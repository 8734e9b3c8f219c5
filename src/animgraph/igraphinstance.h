#pragma once
// How games and tools run animation graphs, without linking anything of the library.
//
// The host's schema system makes the first object, and all others come from it:
//
//     const CSchemaClassInfo* info = typeScope->FindClass("CAnimGraphModelBinding");
//     auto* binding = static_cast<IAnimGraphModelBinding*>(
//         info->m_pOperate(*info, SchemaClassOperation::Allocate, nullptr, nullptr));
//     if (!binding->LoadKV3(compiledGraph)) …
//     CSmartPtr<IAnimationGraphInstance> guard = binding->CreateInstance({.m_pszName = "guard", .m_hModel = model});
//     guard->SetParameterValueFromString("stance", "crouch");
//     guard->Update(transform, previousTime, time);
//     guard->GetPose(transform)->GetLocalTransforms();
//
// What belongs to one kind of node, component or tag: inodes.h, icomponents.h, itags.h. One thread at a time uses a
// graph instance and what it hands out.

#include "animgraph/debug/debugrenderer.h"
#include "animgraph/icomponents.h"
#include "animgraph/inodes.h"
#include "animgraph/movement/rootmotion.h"
#include "animgraph/parameters/variant.h"
#include "animgraph/pose.h"
#include "animgraph/tags/itags.h"
#include "iface/saverestore.h"

#include <functional>
#include <optional>

class IAnimGraphTraceQuery;
class IAnimNetVarStore;
class KeyValues3;
enum class AnimParamButton_t : int32_t;
enum class AnimParamNetworkSetting : int32_t;

using AnimModelHandle = CStrongHandle<InfoForResourceTypeCModel>;
using AnimReceipt = std::shared_ptr<void>; // keeps what gave it, and the registration until it goes

// --- Parameters -----------------------------------------------------------------------------------------------

class IAnimParameter : public Reflection::Object {
public:
    FIELDS(IAnimParameter)
    END_FIELDS
    // Values of other types than the parameter's are ignored, or count as 0 where a result is needed.
    virtual const CUtlString& GetName() const = 0;
    virtual void SetName(const CUtlString& name) = 0;
    virtual const CUtlString& GetGroup() const = 0;
    virtual void SetGroup(const CUtlString& group) = 0;
    virtual AnimParamID GetID() const = 0;
    virtual AnimParamType_t GetType() const = 0;
    virtual CAnimVariant GetDefaultValue() const = 0;
    virtual void SetDefaultValue(const CAnimVariant& value) = 0; // not limited to the range
    virtual CAnimVariant GetMinValue() const = 0;
    virtual CAnimVariant GetMaxValue() const = 0;
    virtual AnimParamNetworkSetting GetNetworkSetting() const = 0;
    virtual void SetNetworkSetting(AnimParamNetworkSetting setting) = 0;
    virtual bool HasComponentName() const = 0;
    virtual const CUtlString& GetComponentName() const = 0;
    virtual bool GetInterpolate() const = 0;
    virtual bool GetUseMostRecentValue() const = 0;
    virtual bool GetAutoReset() const = 0;
    virtual bool IsGameWritable() const = 0;
    virtual void SetGameWritable(bool writable) = 0;
    virtual bool IsGraphWritable() const = 0;
    virtual void SetGraphWritable(bool writable) = 0;
    virtual uint32_t GetWritableFlags() const = 0; // 1: by the game, 2: by the graph
    virtual void SetWritableFlags(uint32_t flags) = 0;
    virtual AnimParamButton_t GetPreviewButton() const = 0;
    virtual CAnimVariant ClampValue(const CAnimVariant& value) const = 0;
};

class IEnumAnimParameter {
    ANIM_INTERFACE(IEnumAnimParameter)
    virtual const CUtlVector<CUtlString>& GetEnumOptions() const = 0;
};

class IAnimParameterInstance : public Reflection::Object {
public:
    FIELDS(IAnimParameterInstance)
    END_FIELDS
    virtual CAnimVariant GetValue() const = 0;
    // Limited to the parameter's range. Options may also be given by number or by the token of their text. Does nothing
    // when the game may not write the parameter.
    virtual void SetValue(const CAnimVariant& value) = 0;
    virtual CAnimVariant GetClampedValue(const CAnimVariant& value) const = 0;
    // These are the parameter's.
    virtual const CUtlString& GetName() const = 0;
    virtual const CUtlString& GetGroup() const = 0;
    virtual AnimParamID GetID() const = 0;
    virtual const Reflection::CTypeInfo& GetParameterTypeInfo() const = 0;
    virtual AnimParamType_t GetType() const = 0;
    virtual CAnimVariant GetDefaultValue() const = 0;
    virtual CAnimVariant GetMinValue() const = 0;
    virtual CAnimVariant GetMaxValue() const = 0;
    virtual bool IsNetworked() const = 0;
    virtual bool GetInterpolate() const = 0;
    virtual bool GetUseMostRecentValue() const = 0;
    virtual bool GetAutoReset() const = 0;
    virtual bool IsGameWritable() const = 0;
    virtual bool IsGraphWritable() const = 0;
    virtual AnimParamButton_t GetPreviewButton() const = 0;
    virtual bool IsReferenced() const = 0;
    virtual bool HasComponentName() const = 0;
    virtual const CUtlString& GetComponentName() const = 0;
};

class IEnumAnimParameterInstance {
    ANIM_INTERFACE(IEnumAnimParameterInstance)
    virtual const CUtlVector<CUtlString>& GetEnumOptions() const = 0;
};

class IAnimParameterListInstance : public Reflection::Object {
public:
    FIELDS(IAnimParameterListInstance)
    END_FIELDS
    virtual int GetParameterCount() const = 0;
    // These are null when there is none.
    virtual IAnimParameterInstance* FindParameterByName(CUtlStringToken name) const = 0;
    virtual IAnimParameterInstance* FindParameterByID(AnimParamID id) const = 0;
    virtual IAnimParameterInstance* GetParameter(int index) const = 0;
};

// --- Tags, components and settings ----------------------------------------------------------------------------

class IAnimTagManagerInstance : public Reflection::Object {
public:
    FIELDS(IAnimTagManagerInstance)
    END_FIELDS
    virtual int GetTagCount() const = 0;
    virtual const IAnimTag* FindTag(AnimTagID id) const = 0; // these two are null when there is none
    virtual const IAnimTag* GetTag(int index) const = 0;
    virtual bool IsTagActiveByID(AnimTagID id) const = 0;
    virtual bool IsTagActive(int tag) const = 0;
    virtual int GetTagStatus(int tag) const = 0; // 0 is off, 1 active; 2 began and ended in the last update
    virtual void EndAllTags() = 0;               // and tells the listeners
    // The listener is told of tags of that class or interface; null when there is no such class of tags.
    [[nodiscard]] virtual AnimReceipt RegisterListener(Reflection::TypeID tagClass, IAnimTagListener* listener) = 0;
};

class IAnimComponentManagerInstance : public Reflection::Object {
public:
    FIELDS(IAnimComponentManagerInstance)
    END_FIELDS
    // Null when there is none. By type, the first that is one or derives from it.
    virtual IAnimComponentInstance* FindComponentByType(Reflection::TypeID type) const = 0;
    virtual IAnimComponentInstance* FindComponentById(AnimComponentID id) const = 0;
    virtual IAnimComponentInstance* GetComponent(int index) const = 0;
};

class IAnimGraphSettingsGroup : public Reflection::Object {
public:
    FIELDS(IAnimGraphSettingsGroup)
    END_FIELDS
    virtual const CUtlString& GetName() const = 0;
};

class IAnimGraphSettingsManager {
public:
    virtual int GetSettingsGroupCount() const = 0;
    virtual const IAnimGraphSettingsGroup* GetSettingsGroup(int index) const = 0; // may be null

protected:
    ~IAnimGraphSettingsManager() = default;
};

// --- Recordings -----------------------------------------------------------------------------------------------

class IAnimDemoManager : public Reflection::Object { // see demomanager.h
public:
    FIELDS(IAnimDemoManager)
    END_FIELDS
    virtual bool IsRecording() const = 0;
    virtual bool StartRecording() = 0; // false when the graph names neither bones nor chains of bones
    virtual int StopRecording() = 0;   // returns how many bytes there are
    virtual bool IsPlayingBack() const = 0;
    virtual void StartPlayback() = 0;
    virtual void StopPlayback() = 0;
    virtual int GetStartTick() const = 0; // -1 before there is anything
    virtual int GetEndTick() const = 0;
    virtual std::span<const uint8_t> GetRecordedData() const = 0;
    // False for a damaged recording, of which what lies before the damage is there; and while recording.
    virtual bool LoadRecordedData(std::span<const uint8_t> bytes) = 0;
    virtual bool IsProcessing() const = 0;
    virtual void UpdateProcessing() = 0;
};

class IAnimReplayListener {
public:
    virtual void OnFrameRecorded() = 0;
    virtual void OnPlaybackFrameChanged(int frame) = 0;
    virtual void OnRecordingStarted() = 0;
    virtual void OnRecordingStopped() = 0;
    virtual void OnPlaybackStarted() = 0;
    virtual void OnPlaybackStopped() = 0;

protected:
    ~IAnimReplayListener() = default;
};

class IAnimReplayProgress { // of showing all frames once
public:
    virtual void OnBegin() = 0;
    virtual void OnEnd() = 0;
    virtual void OnFrame(int frame) = 0; // the character is in the state of that frame

protected:
    ~IAnimReplayProgress() = default;
};

// The schema system makes it by the name "CAnimGraphDebugReplay"; see debugreplay.h.
class IAnimGraphDebugReplay : public CRefMT {
public:
    // The latest listener is told first.
    [[nodiscard]] virtual AnimReceipt RegisterListener(IAnimReplayListener* listener) = 0;
    virtual const CUtlString& GetAnimGraphFileName() const = 0; // for tools
    virtual void SetAnimGraphFileName(const CUtlString& name) = 0;
    virtual bool IsRecording() const = 0;
    virtual void StartRecording() = 0;
    virtual void StopRecording() = 0;                   // or the playback, like StopPlayback
    virtual CTransform GetCurrentTransform() const = 0; // that the pose was made for
    virtual void SetCurrentTransform(const CTransform& transform) = 0;
    virtual int GetFrameCapacity() const = 0;
    virtual void SetFrameCapacity(int capacity) = 0; // forgets all frames and stops, without telling anybody
    virtual bool IsPlaying() const = 0;
    virtual void StartPlayback() = 0; // from the current frame on, over and over
    virtual void StopPlayback() = 0;
    virtual bool IsPaused() const = 0;
    virtual void SetPaused(bool paused) = 0;
    virtual void RequestFrameResimulation() = 0;
    virtual int GetFrameCount() const = 0;
    virtual int GetCurrentFrame() const = 0;
    virtual void SetCurrentFrame(int frame) = 0;
    virtual float GetFrameTime(int frame) const = 0; // 0 for a frame that doesn't exist
    virtual float GetDuration() const = 0;
    // The frames, as a document. False, and the log says why, when that is none; mode and current frame stay.
    virtual bool SaveKV3(KeyValues3& value) const = 0;
    virtual bool LoadKV3(const KeyValues3& value) = 0;
};

// --- The graph ------------------------------------------------------------------------------------------------

struct AnimGraphInstanceCreateParams_t {
    const char* m_pszName = "";                 // for tools
    uint32_t m_nOwnerId = 0;                    // of the host
    CTransform m_transform = {};                // where the character is
    IAnimNetVarStore* m_pNetVarStore = nullptr; // lives as long as the instance; null without networking
    IAnimGraphTraceQuery* m_pTraceQuery = nullptr;
    AnimModelHandle m_hModel = {};
    float m_flStartTime = 0;
    float m_flInstanceParam = 1.0f / 64; // seconds between two updates, by which recordings number their ticks
    uint32_t m_nRandomSeed = 0;
    bool m_bIsClient = false;
    bool m_bIsPredicted = false;
    bool m_bOverrideAuthority = false;
};

class IAnimGraphSequenceFinishedListener {
public:
    virtual void OnSequenceFinished() = 0;

protected:
    ~IAnimGraphSequenceFinishedListener() = default;
};

struct AnimFiredEvent_t {
    uint32_t id = 0;
    float time = 0;
    const KeyValues3* data = nullptr; // of the sequence
    uint32_t flags = 0;
};
struct AnimSequenceLayer_t {
    int sequence;
    float cycle, previousCycle, weight;
};
struct AnimPoseAtTime_t {
    CSmartPtr<CAnimPose> pose;
    CTransform transform;
};

class IAnimationGraphInstance : public Reflection::Object, public CRefMT {
public:
    FIELDS(IAnimationGraphInstance)
    END_FIELDS
    virtual const CUtlString& GetName() const = 0;
    virtual int GetNodeCount() const = 0;
    // Null for a node that doesn't exist.
    virtual IAnimNodeInstance* GetNodeInstance(const CAnimNodePath& path) = 0;
    virtual IAnimNodeInstance* GetNodeInstance(int index) = 0;
    virtual const CSmartPtr<CAnimSkeleton>& GetSkeleton() const = 0;
    virtual const AnimModelHandle& GetModel() const = 0;
    virtual int GetLOD() const = 0;
    virtual void SetLOD(int level) = 0; // -1: level of detail is off
    virtual IAnimNodeInstance* GetRootNodeInstance() = 0;
    virtual const CAnimNodePath& GetRootNodePath() const = 0;
    virtual const CTransform& GetStartingLocalToWorld() const = 0; // of the last update,
    virtual const CTransform& GetFinalLocalToWorld() const = 0;    // its pose
    virtual const CTransform& GetPrevLocalToWorld() const = 0;     // and the update before
    // Seconds between two updates of the game. A recording that has begun goes on with those that it began with; what
    // isn't a number above 0 is ignored.
    virtual float GetInstanceParam() const = 0;
    virtual void SetInstanceParam(float seconds) = 0;

    // A step of a second or more covers only its last tenth: after such a break the character goes on from where it
    // was. So it does when the clock goes back to before it began, as that of a new level. Within the time that it has
    // played, previews go back as they like, and show the same again. Does nothing for places and times that are no
    // numbers.
    virtual void Update(const CTransform& transform, float previousTime, float time) = 0;
    virtual void AdvanceTime(const CTransform& transform, float time, bool absolute) = 0; // by that, or until then
    virtual void UpdateRootMotion() = 0;
    // The pose of the last update, for a character that has arrived there. Null before the first update.
    virtual CSmartPtr<CAnimPose> GetPose(const CTransform& finalTransform) = 0;
    virtual CSmartPtr<CAnimPose> GetPoseForHandle(CPoseHandle handle) = 0;
    virtual CUtlVector<CUtlString> GetParameterValueNames(const char* parameter) const = 0; // of bools and options
    // An empty value is the default. False for a parameter or an option that doesn't exist.
    virtual bool SetParameterValueFromString(const char* parameter, const char* value) = 0;
    virtual AnimPoseAtTime_t GetPoseAtTime(float time) = 0; // between the latest poses
    virtual void AddPoseToCache(const CSmartPtr<CAnimPose>& pose, const CTransform& transform, float time) = 0;
    virtual float GetDeltaTime() const = 0;
    virtual float GetTime() const = 0;
    virtual PositionAndYaw_t GetRootMotionDelta() const = 0; // found by UpdateRootMotion
    virtual Vector GetRootMotionVelocity() const = 0;
    virtual void SetTime(float time) = 0; // without running the graph

    // Tells the listeners what has happened. False when nothing was waiting.
    virtual bool DispatchEvents() = 0;
    virtual std::span<const AnimFiredEvent_t> GetFiredEvents() const = 0; // of the last second
    virtual void ClearFiredEvents() = 0;
    virtual std::span<const AnimSequenceLayer_t> GetSequenceLayers() const = 0; // that the last update played

    virtual const IAnimGraphSettingsManager& GetSettingsManager() const = 0;
    virtual IAnimParameterListInstance& GetParameterList() const = 0;
    virtual IAnimTagManagerInstance& GetTagManager() const = 0;
    virtual const IAnimComponentManagerInstance& GetComponentManager() const = 0;
    virtual IAnimationGraphVisualizationManager& GetVisualizationManager() const = 0;
    virtual IAnimDemoManager& GetDemoManager() const = 0;
    [[nodiscard]] virtual AnimReceipt
    RegisterSequenceFinishedListener(IAnimGraphSequenceFinishedListener* listener) = 0;

    virtual CUtlVector<CUtlString> GetLayerDescription(bool includeStates) const = 0; // lines that say what is playing
    virtual IAnimGraphDebugReplay* GetDebugReplay() const = 0;                        // null: there is none
    // With `progress`, the character goes through all frames at once.
    virtual void SetDebugReplay(IAnimGraphDebugReplay* replay, IAnimReplayProgress* progress = nullptr) = 0;

    // For saved games: what is in them survives changes of the graph as long as its nodes are there.
    virtual void SaveDebugSnapshot(ISave& save) = 0;
    virtual void RestoreDebugSnapshot(IRestore& restore) = 0;
    virtual std::vector<std::byte> SaveInstanceData() const = 0; // for this graph alone
    // False when the data is of another graph. The clock stands at `time` now, or where it was when they were saved.
    virtual bool RestoreInstanceData(std::span<const std::byte> data, std::optional<float> time = {}) = 0;

    virtual bool IsGraphNetworked() const = 0;
    virtual void DisableNetworking() = 0;
    virtual bool IsNetworkLayoutCompatible() const = 0; // does the store have as many variables of each type?
    virtual void ReceiveNetworkChanges() = 0;           // these three do nothing without networking
    virtual void SendNetworkChanges() = 0;
    virtual void RegisterNetworkVariables() = 0;
    virtual void NotifyNodes(uint64_t value) = 0;
    virtual bool IsPredicted() const = 0;
    virtual void SetIsPredicted(bool predicted) = 0;
    // False when the store has no such type. The name is empty for an index that doesn't exist.
    virtual bool GetNetworkVarName(const char* typeName, int index, CUtlString& name) const = 0;
    // The first node that has the interface, as a pointer to it; null when there is none.
    virtual void* FindNodeInstanceInterface(Reflection::TypeID type) = 0;
};

// The host deletes the binding when it needs no further characters.
class IAnimGraphModelBinding {
public:
    virtual ~IAnimGraphModelBinding() = default;
    // Null without a graph, and for a model that isn't loaded. Belongs to the smart pointers that take it.
    [[nodiscard]] virtual IAnimationGraphInstance*
    CreateInstance(const AnimGraphInstanceCreateParams_t& params) const = 0;
    virtual const CUtlString& GetModelName() const = 0;
    virtual const CAnimSkeleton* GetSkeleton() const = 0; // may be null
    virtual bool IsNetworkingEnabled() const = 0;
    virtual int GetParameterCount() const = 0;
    virtual const IAnimParameter* GetParameter(int index) const = 0; // these may be null
    virtual bool IsParameterReferenced(int index) const = 0;
    virtual int GetTagCount() const = 0;
    virtual const IAnimTag* GetTag(int index) const = 0;
    virtual bool LoadKV3(const KeyValues3& compiled) = 0; // false, and the log says why, when that is no graph
};
