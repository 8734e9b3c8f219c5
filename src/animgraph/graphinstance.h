#pragma once
// An animation graph that runs for one character.
//
//     CSmartPtr<CAnimationGraphInstance> instance = binding->CreateInstance({.m_pszName = "guard", .m_hModel = model});
//     instance->Update(transform, previousTime, time); // each tick
//     CSmartPtr<CAnimPose> pose = instance->GetPose(transform);
//     instance->DispatchEvents();
//
// One thread at a time uses an instance.

#include "animgraph/graph.h"
#include "animgraph/nodeinstance.h"
#include "animgraph/updatecontext.h"

class CAnimDemoManager;
class CAnimGraphDebugReplay;

struct AnimGraphInstanceCreateParams_t {
    const char* m_pszName = "";                 // for tools
    uint32_t m_nOwnerId = 0;                    // of the host
    CTransform m_transform = {};                // where the character is
    IAnimNetVarStore* m_pNetVarStore = nullptr; // lives as long as the instance; null without networking
    IAnimGraphTraceQuery* m_pTraceQuery = nullptr;
    AnimModelHandle m_hModel = {};
    float m_flStartTime = 0;
    float m_flInstanceParam = 0;
    uint32_t m_nRandomSeed = 0;
    bool m_bIsClient = false;
    bool m_bIsPredicted = false;
    bool m_bOverrideAuthority = false;
    float m_flTickInterval = 1.0f / 64; // seconds between two updates
};

class IAnimGraphSequenceFinishedListener {
public:
    virtual void OnSequenceFinished() = 0;

protected:
    ~IAnimGraphSequenceFinishedListener() = default;
};

// Holds the components' instances.
class CAnimComponentManagerInstance : public Reflection::Object {
public:
    explicit CAnimComponentManagerInstance(CAnimUpdateContext& context);
    FIELDS(CAnimComponentManagerInstance)
    FIELD(CUtlVector<CSmartPtr<CAnimComponentInstance>>, m_components, {}, .published = "components")
    END_FIELDS

    // Null when there is none. By type, the first that is one or derives from it.
    CAnimComponentInstance* FindComponentByType(Reflection::TypeID type) const;
    CAnimComponentInstance* FindComponentById(AnimComponentID id) const;
    CAnimComponentInstance* GetComponent(int index) const {
        return m_components.IsValidIndex(index) ? m_components[index].Get() : nullptr;
    }
};

class CAnimationGraphInstance : public CRefMT {
public:
    CAnimationGraphInstance(const AnimGraphInstanceCreateParams_t& params,
                            CSmartPtr<const CAnimUpdateSharedData> graph);
    ~CAnimationGraphInstance() override;

    // --- Each tick ---------------------------------------------------------------------------------------

    // A step of a second or more covers only its last tenth. Does nothing for places and times that are no numbers.
    void Update(const CTransform& transform, float previousTime, float time);
    void SetTime(float time); // without running the graph
    // The pose of the last update, for a character that has arrived there. Null before the first update.
    CSmartPtr<CAnimPose> GetPose(const CTransform& finalTransform);
    void UpdateRootMotion(); // into GetSettings().m_rootMotion
    // Tells the listeners what has happened. False when nothing was waiting.
    bool DispatchEvents();

    // --- Other poses -------------------------------------------------------------------------------------

    CSmartPtr<CAnimPose> GetPoseForHandle(CPoseHandle handle);
    struct PoseAtTime {
        CSmartPtr<CAnimPose> pose;
        CTransform transform;
    };
    PoseAtTime GetPoseAtTime(float time); // between the latest poses

    // --- Parts -------------------------------------------------------------------------------------------

    CAnimUpdateContext& GetContext() const { return *m_pContext; }
    PerTickSettings_t& GetSettings() const { return m_pContext->GetSettings(); }
    const CAnimUpdateSharedData& GetGraph() const { return m_pContext->GetGraph(); }
    CAnimParameterListInstance& GetParameterList() const { return *m_pParameters; }
    CAnimTagManagerInstance& GetTagManager() const { return *m_pTagManager; }
    const CAnimComponentManagerInstance& GetComponentManager() const { return m_Components; }

    // Made when they are first asked for; null for a node that doesn't exist.
    CAnimNodeInstanceBase* GetNodeInstance(int index);
    CAnimNodeInstanceBase* GetNodeInstance(const CAnimNodePath& path) {
        return GetNodeInstance(GetGraph().GetNodeIndex(path));
    }
    CAnimNodeInstanceBase* FindNodeInstance(Reflection::TypeID type); // the first that is one
    void NotifyNodes(uint64_t value);

    using Receipt = std::shared_ptr<void>; // keeps the instance, and the registration until it goes
    [[nodiscard]] Receipt RegisterSequenceFinishedListener(IAnimGraphSequenceFinishedListener* listener);

    // --- Consoles and editors ----------------------------------------------------------------------------

    CUtlVector<CUtlString> GetParameterValueNames(const char* parameter) const; // of bools and options
    // An empty value is the default. False for a parameter or an option that doesn't exist.
    bool SetParameterValueFromString(const char* parameter, const char* value);
    CUtlVector<CUtlString> GetLayerDescription(bool includeStates) const; // lines that say what is playing

    // --- State -------------------------------------------------------------------------------------------

    // For saved games: what is in them survives changes of the graph as long as its nodes are there.
    void SaveDebugSnapshot(ISave& save);
    void RestoreDebugSnapshot(IRestore& restore);
    std::vector<std::byte> SaveInstanceData() const; // for this graph alone
    // False when the data is of another graph. The clock stands at `time` now, or where it was when they were saved.
    bool RestoreInstanceData(std::span<const std::byte> data, std::optional<float> time = {});

    // --- Recordings --------------------------------------------------------------------------------------

    CAnimDemoManager& GetDemoManager() const { return *m_pContext->m_pDemoManager; } // animgraph/demomanager.h

    // animgraph/debugreplay.h; null: there is none.
    CAnimGraphDebugReplay* GetDebugReplay() const { return m_pDebugReplay.Get(); }
    void SetDebugReplay(CSmartPtr<CAnimGraphDebugReplay> replay);
    // Puts the character into the state of each recorded frame in turn, and shows it to the visitor.
    void VisitReplayFrames(const std::function<void(int frame)>& visitor);

    // --- Networking --------------------------------------------------------------------------------------

    CAnimNetVarBinding* GetNetVarBinding() const { return m_pNetVars.get(); } // null: there is none
    void DisableNetworking();

private:
    enum class ReplayStep { None, Playback, Resimulation };
    ReplayStep TakeReplayStep(float& previousTime, float& time);
    void RunGraph(const CAnimUpdateNodeBase* root, bool poseOnly);

    const CSmartPtr<CAnimUpdateContext> m_pContext;
    const CSmartPtr<CAnimParameterListInstance> m_pParameters;
    const CSmartPtr<CAnimTagManagerInstance> m_pTagManager;
    CAnimComponentManagerInstance m_Components;
    CPoseUpdateResources m_PoseResources;
    IAnimNetVarStore* m_pNetVarStore = nullptr;
    std::unique_ptr<CAnimNetVarBinding> m_pNetVars;
    std::vector<CSmartPtr<CAnimNodeInstanceBase>> m_NodeInstances;
    std::vector<IAnimGraphSequenceFinishedListener*> m_SequenceFinishedListeners;
    CSmartPtr<CAnimPose> m_pPose;
    CSmartPtr<CAnimGraphDebugReplay> m_pDebugReplay;
    bool m_bWasReplaying = false;     // the last update showed a recorded frame
    bool m_bPoseDirty = false;        // there was an update since the last pose
    bool m_bTagDispatchDirty = false; // and since the last DispatchEvents
};
