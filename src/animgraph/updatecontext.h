#pragma once
// What nodes and components see while a graph runs for one character: the time, the character's data, parameters and
// tags, and what else the update has found out.

#include "animgraph/component.h"
#include "animgraph/cycles.h"
#include "animgraph/debug/visualization.h"
#include "animgraph/igraphinstance.h"
#include "animgraph/posecache.h"
#include "animgraph/poserecipe.h"
#include "animgraph/scripts.h"
#include "animgraph/tags/tags.h"
#include "common/resourcehandle.h"
#include "morv0/random.h"

#include <map>
#include <memory>
#include <optional>

class CAnimDemoManager;
class CModel;
class IVRInputSource;

class CAnimUpdateContext final : public CRefMT {
public:
    CAnimUpdateContext(const AnimGraphInstanceCreateParams_t& params, CSmartPtr<const CAnimUpdateSharedData> graph);
    ~CAnimUpdateContext() override;

    // --- Time --------------------------------------------------------------------------------------------

    float GetTime() const { return m_Settings.m_flNextAnimTime; } // of the graph, in seconds
    float GetPreviousTime() const { return m_Settings.m_flPrevAnimTime; }
    float GetDeltaTime() const;                                      // from 0 to 0.2
    float GetTimeScale() const { return m_flTimeScale; }             // at which the current node plays
    float GetTransitionScale() const { return m_flTransitionScale; } // and goes over from one child to another
    float ToTransitionTime(float seconds) const; // how long a transition gets on while the node plays that much
    uint32_t GetUpdateId() const { return m_Settings.m_updateID; }

    // --- The graph and the character ---------------------------------------------------------------------

    const CAnimUpdateSharedData& GetGraph() const { return *m_pGraph; }
    const CModel* GetModel() const; // may be null
    const AnimModelHandle& GetModelHandle() const { return m_hModel; }
    PerTickSettings_t& GetSettings() { return m_Settings; }
    const PerTickSettings_t& GetSettings() const { return m_Settings; }
    float GetScale() const { return m_Settings.m_startingLocalToWorld.scale; } // of the character, against its model
    // Turns lengths and speeds in the world into those of the model, which animations have.
    float GetInverseScale() const { return 1 / (GetScale() == 0 ? FLT_EPSILON : GetScale()); }

    template <class T> T& Get(CAnimInstanceRecord<T> record) { return m_InstanceData.Get(record); }
    template <class T> std::span<T> Get(CAnimInstanceArray<T> array) { return m_InstanceData.Get(array); }
    template <class T> void Set(CAnimNetVar<T>& variable, const std::type_identity_t<T>& value) {
        if (variable.m_Value == value) return;
        variable.m_Value = value;
        MarkChanged(&variable);
    }
    void MarkChanged(const void* value);          // in the character's data, by who has written there
    uint32_t FindNetVar(const void* value) const; // kNoNetVar for what isn't sent
    CAnimUpdateInstanceData& GetInstanceData() { return m_InstanceData; }

    // The same numbers for the same character and time.
    float RandomFloat(float min, float max) { return m_Random.RandomFloat(min, max); }
    int RandomInt(int min, int max) { return m_Random.RandomInt(min, max); } // both are possible

    // --- Inputs ------------------------------------------------------------------------------------------

    CAnimVariant GetParameterValue(CAnimParamHandle handle) const; // without a type when there is none
    // Does nothing for a parameter that the graph may not write, or a value that it can't have.
    void SetParameterValue(CAnimParamHandle handle, const CAnimVariant& value);
    // The first component that knows the answer gives it; the handle is for the sources that are parameters.
    float GetFloatValue(AnimValueSource source, CAnimParamHandle handle = {});
    Vector GetVectorValue(AnimVectorSource source, CAnimParamHandle handle = {}); // (1, 0, 0) when nobody knows
    CAnimScriptRunner& GetScriptRunner() { return m_Scripts; }

    // --- For Update of a node ----------------------------------------------------------------------------

    // The child is updated after the node, unless another parent was first. `rate` is relative to the node's own. The
    // flags reach all nodes below: they are being blended out, and their tags and events don't count.
    void UpdateChild(const CAnimUpdateNodeRef& child, float weight = 1, float rate = 1, bool blendingOut = false,
                     bool blockTags = false);
    // The rate only keeps the animations below in step with others: transitions take as long as ever.
    void UpdateChildInStep(const CAnimUpdateNodeRef& child, float weight, float rate);
    // For a child that plays only while it blends out. Once that is over, the state machines below it leave their
    // states. Others that a node doesn't update just pause.
    void UpdateOrLeaveChild(const CAnimUpdateNodeRef& child, float weight, bool blockTags = false);
    // For a client that has heard what the node does, but not whether it plays: the next update shows that.
    void LeaveUnlessUpdated(const CAnimUpdateNodeBase& node);
    bool IsWaning() const { return m_bWaning; }           // the current node is being blended out
    float GetNodeWeight(const CAnimUpdateNodeBase* node); // its share in the pose, over all its parents

    // --- For UpdatePose ----------------------------------------------------------------------------------

    template <class Operation, class... Arguments>
    CPoseHandle AddPoseOperation(const CAnimUpdateNodeBase& node, Arguments&&... arguments) {
        return m_Recipe.Add<Operation>(node.m_nodePath, std::forward<Arguments>(arguments)...);
    }
    CPoseRecipe& GetPoseRecipe() { return m_Recipe; }

    // --- Tags and events ---------------------------------------------------------------------------------

    // Between two updates, as when a client receives a new state, these count for the next one.
    void ActivateTag(int tag, float time) { SetTag(tag, TagState::Active, time); } // for this update
    void PulseTag(int tag, float time) { SetTag(tag, TagState::Pulsed, time); }    // it began and ended
    TagStatus_t GetPreviousTagStatus(int tag) const;
    // What an animation crosses on its way.
    void ApplyTagSpans(std::span<const TagSpan_t> spans, const CycleStep& step, bool looping);
    void FireSequenceEvents(int sequence, const CycleStep& step, bool looping);
    void AddSequenceLayer(int sequence, const CycleStep& step); // for those who watch the graph
    void SetSequenceFinished() { m_bSequenceFinished = true; }

    // --- Host and tools ----------------------------------------------------------------------------------

    const CUtlString m_sDebugName;
    const uint32_t m_nOwnerId;
    IAnimGraphTraceQuery* const m_pTraceQuery; // finds the ground; may be null
    const CSmartPtr<CAnimationGraphVisualizationManager> m_pVisualization{new CAnimationGraphVisualizationManager};
    std::unique_ptr<CAnimDemoManager> m_pDemoManager;                         // never null
    std::map<const CAnimComponentUpdater*, IVRInputSource*> m_VRInputSources; // as far as the game has attached some
    CPoseCache m_PoseCache;                                                   // the latest poses
    std::vector<AnimFiredEvent_t> m_FiredEvents;                              // of the last second
    std::vector<AnimSequenceLayer_t> m_SequenceLayers;                        // of the last update
    bool m_bSequenceFinished = false;                                         // and listeners haven't heard of it

    // --- For the graph instance --------------------------------------------------------------------------

    void SetTimes(float previousTime, float time); // and starts the random numbers for that time
    void ResetForUpdate();
    // `poseOnly` computes the pose again from the data as it is: nothing is decided.
    void Update(const CAnimUpdateNodeBase* root, bool poseOnly);
    void ExpireFiredEvents();
    void DropEarlyTags() { m_EarlyTags.clear(); } // that were set since the last update
    void SaveState(ISave& save);
    void RestoreState(IRestore& restore);
    void SaveNodeState(const CAnimUpdateNodeBase& node, ISave& save);
    void RestoreNodeState(const CAnimUpdateNodeBase& node, IRestore& restore);
    // After the data came from outside. The clock stands at `time` now, or where the data says.
    void BringIntoOrder(std::optional<float> time = {});

private:
    friend CAnimUpdateNodeBase;

    struct Visit { // of a node that waits for its update, or for its children
        const CAnimUpdateNodeBase* node;
        float weight = 1, timeScale = 1, transitionScale = 1;
        bool waning = false, tagsBlocked = false;
    };
    struct NodeRecord {
        struct Parent {
            const CAnimUpdateNodeBase* node; // null for the root's
            float weight;
        };
        uint32_t pass = 0; // the update that it was written in
        int parentCount = 0;
        Parent parents[8];
        bool isVisited = false;
        float weight = -1; // below 0: not computed yet
        bool hasMovement = false;
        CRootMotion movement;
        int feet = -1; // in m_Feet
    };
    struct EarlyTag {
        int tag;
        TagState state;
        float time;
    };
    void SetTag(int tag, TagState state, float time);
    NodeRecord& RecordOf(const CAnimUpdateNodeBase& node); // of this update
    void Queue(Visit visit);                               // of a child: the numbers are relative to the current node's
    void MoveQueuedToStack();
    void Leave(const CAnimUpdateNodeBase& node);
    template <class Function> void ForEachComponent(Function function) const {
        for (const CSmartPtr<CAnimComponentUpdater>& component : GetComponents())
            if (component) function(*component);
    }
    std::span<const CSmartPtr<CAnimComponentUpdater>> GetComponents() const;

    const CSmartPtr<const CAnimUpdateSharedData> m_pGraph;
    const AnimModelHandle m_hModel;
    CAnimUpdateInstanceData m_InstanceData;
    PerTickSettings_t& m_Settings; // in the instance data
    CUniformRandomStreamImpl m_Random;
    CPoseRecipe m_Recipe;
    CAnimScriptRunner m_Scripts;

    std::vector<EarlyTag> m_EarlyTags;
    std::vector<Visit> m_Stack, m_Queued, m_Left;
    std::vector<NodeRecord> m_Nodes; // by their index in the graph
    std::vector<CFootMotionArray> m_Feet;
    uint32_t m_nPass = 1;
    float m_flWeight = 1, m_flTimeScale = 1, m_flTransitionScale = 1;
    const CAnimUpdateNodeBase* m_pCurrentNode = nullptr;
    bool m_bIsUpdating = false, m_bWaning = false, m_bTagsBlocked = false;
};
