/*
 * Keeps what belongs to one character apart from what all characters with the same graph share. A
 * binding holds the shared compiled data and makes instances from it; an instance owns the
 * context, parameters, tags, components and node instances that change while it plays. Most
 * accessors only forward to the context or its settings, so the nodes and the game see the same
 * values. Networking, debug replays and demos are optional.
 */
#pragma once
// An animation graph that runs for one character, and what makes it.
//
//     CSmartPtr<CAnimationGraphInstance> instance = binding->CreateInstance({.m_pszName = "guard", .m_hModel = model});
//     instance->Update(transform, previousTime, time); // each tick
//     CSmartPtr<CAnimPose> pose = instance->GetPose(transform);
//     instance->DispatchEvents();
//
// One thread at a time uses an instance.

#include "animgraph/characterclock.h"
#include "animgraph/debug/debugreplay.h"
#include "animgraph/demo/demomanager.h"
#include "animgraph/graph.h"
#include "animgraph/nodeinstance.h"
#include "animgraph/updatecontext.h"

// Holds the components' instances.
class CAnimComponentManagerInstance : public IAnimComponentManagerInstance {
public:
    explicit CAnimComponentManagerInstance(CAnimUpdateContext& context);
    FIELDS(CAnimComponentManagerInstance)
    FIELD(CUtlVector<CSmartPtr<CAnimComponentInstance>>, m_components, {}, .published = "components")
    END_FIELDS

    CAnimComponentInstance* FindComponentByType(Reflection::TypeID type) const override;
    CAnimComponentInstance* FindComponentById(AnimComponentID id) const override;
    // The index is that of the graph's own component list. Null means that it is out of range or
    // that the entry there is empty.
    CAnimComponentInstance* GetComponent(int index) const override {
        return m_components.IsValidIndex(index) ? m_components[index].Get() : nullptr;
    }
};

// Most of the state lies in the context, where nodes and components reach it as well. What is kept
// here decides when to run, pose and report.
class CAnimationGraphInstance final : public IAnimationGraphInstance {
public:
    // The graph must have gone through Finish already, as it is const here and can't be completed
    // any more. CreateInstance takes care of that.
    CAnimationGraphInstance(const AnimGraphInstanceCreateParams_t& params,
                            CSmartPtr<const CAnimUpdateSharedData> graph);
    ~CAnimationGraphInstance() override;
    FIELDS(CAnimationGraphInstance)
    END_FIELDS

    CAnimUpdateContext& GetContext() const { return *m_pContext; }
    // The settings stay writable through a const instance, so const methods and their callers can
    // still change how the next update runs.
    PerTickSettings_t& GetSettings() const { return m_pContext->GetSettings(); }
    const CAnimUpdateSharedData& GetGraph() const { return m_pContext->GetGraph(); }
    CAnimNetVarBinding* GetNetVarBinding() const { return m_pNetVars.get(); } // null: there is none

    // --- Each tick ---------------------------------------------------------------------------------------

    void Update(const CTransform& transform, float previousTime, float time) override;
    // Continues from the time the last update ended. At 4.0, a relative 0.1 and an absolute 4.1
    // both give an update from 4.0 to 4.1.
    void AdvanceTime(const CTransform& transform, float time, bool absolute) override {
        Update(transform, GetTime(), absolute ? time : GetTime() + time);
    }
    float GetDeltaTime() const override { return m_pContext->GetDeltaTime(); }
    float GetTime() const override { return m_pContext->GetTime(); }
    void SetTime(float time) override;
    // Update doesn't call this. The delta and velocity below stay those of the last call, so it
    // has to follow each update whose motion is wanted.
    void UpdateRootMotion() override;
    PositionAndYaw_t GetRootMotionDelta() const override { return GetSettings().m_rootMotion.m_deltaTransform; }
    Vector GetRootMotionVelocity() const override { return GetSettings().m_rootMotion.m_vVelocityMS; }
    // Update turns the starting transform into the previous one and stores its own argument as the
    // new one. The final transform is set by GetPose, and only when it really makes a new pose.
    const CTransform& GetStartingLocalToWorld() const override { return GetSettings().m_startingLocalToWorld; }
    const CTransform& GetFinalLocalToWorld() const override { return GetSettings().m_finalLocalToWorld; }
    const CTransform& GetPrevLocalToWorld() const override { return GetSettings().m_prevLocalToWorld; }
    float GetInstanceParam() const override { return GetSettings().m_flInstanceParam; }
    void SetInstanceParam(float value) override { GetSettings().SetInstanceParam(value); }
    int GetLOD() const override { return GetSettings().m_nLOD; }
    void SetLOD(int level) override { GetSettings().m_nLOD = level; }

    // --- Poses -------------------------------------------------------------------------------------------

    CSmartPtr<CAnimPose> GetPose(const CTransform& finalTransform) override;
    CSmartPtr<CAnimPose> GetPoseForHandle(CPoseHandle handle) override;
    // The pose comes from those that GetPose and AddPoseToCache have cached, so a time between two
    // of them works without running the graph.
    AnimPoseAtTime_t GetPoseAtTime(float time) override;
    // An update that starts before this pose's time drops it again.
    void AddPoseToCache(const CSmartPtr<CAnimPose>& pose, const CTransform& transform, float time) override;

    // --- Parts -------------------------------------------------------------------------------------------

    const CUtlString& GetName() const override { return m_pContext->m_sDebugName; }
    // This is the skeleton that Finish found usable, or null; the binding's GetSkeleton gives the
    // one in the file.
    const CSmartPtr<CAnimSkeleton>& GetSkeleton() const override { return GetGraph().GetSkeleton(); }
    const AnimModelHandle& GetModel() const override { return m_pContext->GetModelHandle(); }
    const CAnimGraphSettingsManager& GetSettingsManager() const override { return GetGraph().m_settings; }
    CAnimParameterListInstance& GetParameterList() const override { return *m_pParameters; }
    CAnimTagManagerInstance& GetTagManager() const override { return *m_pTagManager; }
    const CAnimComponentManagerInstance& GetComponentManager() const override { return m_Components; }
    CAnimationGraphVisualizationManager& GetVisualizationManager() const override {
        return *m_pContext->m_pVisualization;
    }

    // Node instances are made when they are first asked for.
    int GetNodeCount() const override { return GetGraph().m_nodes.Count(); }
    // An instance is made once and kept until the character goes, so repeated calls return the
    // same pointer, which the caller doesn't own.
    CAnimNodeInstanceBase* GetNodeInstance(int index) override;
    // An unknown path has the index -1, which leads to null.
    CAnimNodeInstanceBase* GetNodeInstance(const CAnimNodePath& path) override {
        return GetNodeInstance(GetGraph().GetNodeIndex(path));
    }
    CAnimNodeInstanceBase* GetRootNodeInstance() override { return GetNodeInstance(GetRootNodePath()); }
    const CAnimNodePath& GetRootNodePath() const override { return GetGraph().m_rootNodePath; }
    void* FindNodeInstanceInterface(Reflection::TypeID type) override;
    // Reaches all nodes of the graph, whether or not they play or have an instance yet.
    void NotifyNodes(uint64_t value) override;

    // --- Events ------------------------------------------------------------------------------------------

    bool DispatchEvents() override;
    // The span looks into the context's own list, so it must not be kept across an update or
    // ClearFiredEvents.
    std::span<const AnimFiredEvent_t> GetFiredEvents() const override { return m_pContext->m_FiredEvents; }
    void ClearFiredEvents() override { m_pContext->m_FiredEvents.clear(); }
    std::span<const AnimSequenceLayer_t> GetSequenceLayers() const override { return m_pContext->m_SequenceLayers; }
    // The listener isn't owned. The receipt carries its removal and keeps the character alive, so
    // a listener that stores the receipt of a character that owns it forms a cycle.
    [[nodiscard]] AnimReceipt RegisterSequenceFinishedListener(IAnimGraphSequenceFinishedListener* listener) override;

    // --- Consoles and editors ----------------------------------------------------------------------------

    CUtlVector<CUtlString> GetParameterValueNames(const char* parameter) const override;
    bool SetParameterValueFromString(const char* parameter, const char* value) override;
    CUtlVector<CUtlString> GetLayerDescription(bool includeStates) const override;

    // --- State and recordings ----------------------------------------------------------------------------

    void SaveDebugSnapshot(ISave& save) override;
    void RestoreDebugSnapshot(IRestore& restore) override;
    std::vector<std::byte> SaveInstanceData() const override;
    bool RestoreInstanceData(std::span<const std::byte> data, std::optional<float> time = {}) override;
    CAnimDemoManager& GetDemoManager() const override { return *m_pContext->m_pDemoManager; }
    CAnimGraphDebugReplay* GetDebugReplay() const override { return m_pDebugReplay.Get(); }
    void SetDebugReplay(IAnimGraphDebugReplay* replay, IAnimReplayProgress* progress = nullptr) override;

    // --- Networking --------------------------------------------------------------------------------------

    bool IsGraphNetworked() const override { return GetSettings().m_bGraphNetworked; }
    void DisableNetworking() override;
    // Without networking there is no layout that could differ.
    bool IsNetworkLayoutCompatible() const override { return !m_pNetVars || m_pNetVars->IsLayoutCompatible(); }
    // Update receives only on clients that don't predict, so a predicted character gets its values
    // through this call.
    void ReceiveNetworkChanges() override {
        if (m_pNetVars) m_pNetVars->ReceiveChanges(IsPredicted());
    }
    // Works for a predicted character too, for which Update sends nothing.
    void SendNetworkChanges() override {
        if (m_pNetVars) m_pNetVars->SendChanges(true);
    }
    // The constructor has already done this once; this is for doing it again later.
    void RegisterNetworkVariables() override {
        if (m_pNetVars) m_pNetVars->RegisterWithStore();
    }
    bool IsPredicted() const override { return GetSettings().m_bIsPredicted; }
    void SetIsPredicted(bool predicted) override { GetSettings().m_bIsPredicted = predicted; }
    // Returns false and leaves name as it was when the graph isn't networked.
    bool GetNetworkVarName(const char* typeName, int index, CUtlString& name) const override {
        return m_pNetVars && m_pNetVars->GetVarNameByTypeName(typeName, index, name);
    }

private:
    // None is live play. NextFrame and SameFrame show recorded state, and the latter reports no
    // events because the frame was already shown. Resimulation runs the nodes in full, but from
    // recorded state and inputs.
    enum class ReplayStep { None, NextFrame, SameFrame, Resimulation };
    ReplayStep TakeReplayStep(float& previousTime, float& time);
    void GoOnAt(float time, const CTransform& transform);
    void ShowAllFrames(IAnimReplayProgress& progress);
    void RunGraph(const CAnimUpdateNodeBase* root, ReplayStep replay);

    // The order of these members matters. The context comes first because the ones below are
    // constructed from it, and it is destroyed last because they may still refer to it.
    const CSmartPtr<CAnimUpdateContext> m_pContext;
    const CSmartPtr<CAnimParameterListInstance> m_pParameters;
    const CSmartPtr<CAnimTagManagerInstance> m_pTagManager;
    CAnimComponentManagerInstance m_Components;
    // Holds plain pointers to the graph, the settings and the context, all of which the context
    // above keeps alive.
    CPoseUpdateResources m_PoseResources;
    // Not owned. The binding below works on it, so the store has to live until the character goes
    // or DisableNetworking is called.
    IAnimNetVarStore* m_pNetVarStore = nullptr;
    std::unique_ptr<CAnimNetVarBinding> m_pNetVars;
    // One slot for each node of the graph, with the same index. The size is fixed in the
    // constructor, and a slot is empty until GetNodeInstance fills it.
    std::vector<CSmartPtr<CAnimNodeInstanceBase>> m_NodeInstances;
    // In order of registration, possibly with duplicates.
    std::vector<IAnimGraphSequenceFinishedListener*> m_SequenceFinishedListeners;
    CSmartPtr<CAnimPose> m_pPose;
    CSmartPtr<CAnimGraphDebugReplay> m_pDebugReplay;
    std::optional<int> m_nShownFrame; // of the replay, when the last update showed one
    bool m_bPoseDirty = false;        // there was an update since the last pose
    bool m_bTagDispatchDirty = false; // and since the last DispatchEvents
    float m_flEventTime = -FLT_MAX;   // when the last update ended that told of events
    CCharacterClock m_Clock;          // in a recording, the graph's goes on without it
};

// A compiled graph that belongs to a model.
class CAnimGraphModelBinding final : public IAnimGraphModelBinding, public CRefMT {
public:
    FIELDS(CAnimGraphModelBinding)
    FIELD(CUtlString, m_modelName)
    FIELD(CSmartPtr<CAnimUpdateSharedData>, m_pSharedData)
    END_ROOT

    CAnimationGraphInstance* CreateInstance(const AnimGraphInstanceCreateParams_t& params) const override;
    const CUtlString& GetModelName() const override { return m_modelName; }
    // Comes straight from the loaded data, so it is there before any instance exists, but Finish
    // may still find it unusable.
    const CAnimSkeleton* GetSkeleton() const override {
        return m_pSharedData ? m_pSharedData->m_pSkeleton.Get() : nullptr;
    }
    bool IsNetworkingEnabled() const override {
        return m_pSharedData && m_pSharedData->m_settings.IsNetworkingEnabled();
    }
    int GetParameterCount() const override { return Parameters() ? Parameters()->GetCount() : 0; }
    const CAnimParameterBase* GetParameter(int index) const override {
        return Parameters() ? Parameters()->GetParameter(index) : nullptr;
    }
    // An index without a parameter counts as not referenced.
    bool IsParameterReferenced(int index) const override {
        return GetParameter(index) && GetParameter(index)->m_bIsReferenced;
    }
    int GetTagCount() const override { return Tags() ? Tags()->GetCount() : 0; }
    const CAnimTagBase* GetTag(int index) const override { return Tags() ? Tags()->GetTag(index) : nullptr; }
    bool LoadKV3(const KeyValues3& compiled) override;

private:
    // Null both when nothing is loaded and when the graph has no parameter list. The accessors
    // above turn that into a count of 0 or a null parameter, so a binding can be queried before it
    // is loaded.
    const CAnimParameterManagerUpdater* Parameters() const {
        return m_pSharedData ? m_pSharedData->m_pParamListUpdater.Get() : nullptr;
    }
    const CAnimTagManagerUpdater* Tags() const {
        return m_pSharedData ? m_pSharedData->m_pTagManagerUpdater.Get() : nullptr;
    }
};
