#pragma once
// Plays the child of a state machine's current state, and blends when that changes.
//
// Beside the poses, a transition blends how the character moves: it goes on at the speed that it had, and reaches that
// of the new state when the blend is over.

#include "animgraph/movement/damping.h"
#include "animgraph/nodeinstance.h"
#include "animgraph/nodes/selector.h"
#include "animgraph/progress.h"
#include "animgraph/statemachine/statemachine.h"

// The cycle at which the child of a new state starts.
#define RESET_CYCLE_OPTIONS(ROW)                                                                                       \
    ROW(Beginning, 0)                                                                                                  \
    ROW(SameCycleAsSource, 1)                                                                                          \
    ROW(InverseSourceCycle, 2)                                                                                         \
    ROW(FixedValue, 3)                                                                                                 \
    ROW(SameTimeAsSource, 4)
ENUM(ResetCycleOption, int32_t, RESET_CYCLE_OPTIONS)

// Flags are 0 or 1 here, and the option a number: files have them so.
struct CStateNodeStateData {
    FIELDS(CStateNodeStateData)
    FIELD(CAnimUpdateNodeRef, m_pChild)
    FIELD(uint8_t, m_bExclusiveRootMotion) // entered without the speed of the state before
    END_FIELDS
};

struct CStateNodeTransitionData {
    FIELDS(CStateNodeTransitionData)
    FIELD(CBlendCurve, m_curve) // the new state's weight over the time of the blend
    FIELD(CAnimFloatValue, m_blendDuration)
    FIELD(CAnimFloatValue, m_resetCycleValue)
    FIELD(uint8_t, m_bReset)
    FIELD(uint8_t, m_resetCycleOption)
    END_FIELDS
};

struct StateNodeInstanceData {
    FIELDS(StateNodeInstanceData)
    FIELD(Vector, m_vTransitionVelocityDeltaWS) // that the latest transition would lose
    FIELD(CAnimProgress, m_blend)               // since the latest transition
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    FIELD(Vector, m_vPrevTransitionVelocityDeltaWS) // the same before that transition
    FIELD(int32_t, m_sourceStateIndex, -1)          // that was shown before it
    FIELD(uint32_t, m_transitionStartUpdateId, 0xffffffff)
    FIELD(float, m_flSpeed, 1)           // at which the states play
    FIELD(float, m_flTransitionSpeed, 1) // the same at the latest transition
    END_FIELDS
};

class CStateMachineUpdateNode final : public CSwitchUpdateNode,
                                      public IStateChangeListener,
                                      public IAnimVarBindingAdditionalContextLabelHelper {
public:
    FIELDS(CStateMachineUpdateNode)
    FIELD(CAnimStateMachineUpdater, m_stateMachine)
    FIELD(CUtlVector<CStateNodeStateData>, m_stateData)           // of each state,
    FIELD(CUtlVector<CStateNodeTransitionData>, m_transitionData) // and of each transition
    FIELD(bool, m_bBlockWaningTags)                               // tags of states that are being left don't count
    FIELD(bool, m_bLockStateWhenWaning)                           // no transitions while the node itself blends out
    END_FIELDS

    int GetChildCount() const override { return m_stateData.Count(); }
    const CAnimUpdateNodeRef& GetChild(int index) const override { return m_stateData[index].m_pChild; }
    bool IsChildActive(CAnimUpdateContext& context, int index) const override;
    bool IsChildOutgoing(CAnimUpdateContext& context, int index) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    void Update(CAnimUpdateContext& context) const override;
    void PostUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    void OnLeft(CAnimUpdateContext& context) const override { m_stateMachine.Leave(context); }
    CUtlString GetAdditionalContextLabel(const CAnimUpdateContext&) const override { return m_name; }
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    bool IsFinished(CAnimUpdateContext& context) const override; // in an end state, with its child
    float GetTimeRemaining(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;
    CUtlString DescribeState(CAnimUpdateContext& context) const override; // "Locomotion:Walk"

    void OnStateChanged(CAnimUpdateContext& context, int state, int transition, int pass) const override;
    void OnStateChangeReceived(CAnimUpdateContext& context, int state, int transition) const override;

    std::span<const float> GetStateWeights(CAnimUpdateContext& context) const { return context.Get(m_weights); }

private:
    const CAnimUpdateNodeBase* GetCurrentChild(CAnimUpdateContext& context) const override;
    const CAnimUpdateNodeBase* GetChildOf(int state) const; // null when there is none
    const CStateNodeTransitionData* GetCurrentTransition(CAnimUpdateContext& context) const;
    float GetBlendDuration(CAnimUpdateContext& context) const; // of the current transition; 0 without one
    float GetVelocityProgress(CAnimUpdateContext& context, const CStateNodeTransitionData& transition) const;
    void KeepRestOfVelocity(CAnimUpdateContext& context) const; // of the current transition, for the next one
    void LeaveState(CAnimUpdateContext& context, int state) const;
    bool IsTransitionNew(CAnimUpdateContext& context) const; // it started in this update
    float GetResetCycle(CAnimUpdateContext& context, int state, const CStateNodeTransitionData& transition) const;

    void UpdateStateWeights(CAnimUpdateContext& context) const;
    void ShowOnly(CAnimUpdateContext& context, int state) const;
    bool HasNothingToShow(int state) const; // the start state, when it has no child: nothing is blended out of it

    CAnimInstanceRecord<StateNodeInstanceData> m_data;
    CAnimInstanceArray<float> m_weights; // of each state
};

class CStateMachineAnimNodeInstance final : public CAnimNodeInstanceBase, public IAnimStateMachineInstance {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CStateMachineAnimNodeInstance)
    END_FIELDS

    int GetStateCount() const override { return Machine().m_states.Count(); }
    int GetCurrentStateIndex() const override { return Machine().GetCurrentStateIndex(*m_pContext); }
    bool GetLastTransition(int& slot, int& state) const override {
        return Machine().GetLastTransition(*m_pContext, slot, state);
    }

private:
    const CAnimStateMachineUpdater& Machine() const {
        return static_cast<const CStateMachineUpdateNode&>(m_Node).m_stateMachine;
    }
};
