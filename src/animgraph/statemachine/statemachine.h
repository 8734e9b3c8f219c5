#pragma once
// State machines of a compiled graph: a node with a child for each state has one, and so has the component that only
// runs actions.
//
// The owner keeps the machine as a member, gives it a record per character, and drives it in every update:
//
//     m_stateMachine.AllocateInstanceData(builder, isNetworked);
//     m_stateMachine.Enter(context);
//     m_stateMachine.AdvanceTimeInState(context);
//     m_stateMachine.Update(context);        // takes the transitions that the states' scripts ask for
//     m_stateMachine.UpdateActions(context); // of the state that is current now

#include "animgraph/actions.h"
#include "animgraph/scripts.h"

#include <optional>

#define STATE_ACTION_BEHAVIORS(ROW)                                                                                    \
    ROW(STATETAGBEHAVIOR_ACTIVE_WHILE_CURRENT, 0, "While Current")                                                     \
    ROW(STATETAGBEHAVIOR_FIRE_ON_ENTER, 1, "On Enter")                                                                 \
    ROW(STATETAGBEHAVIOR_FIRE_ON_EXIT, 2, "On Exit")                                                                   \
    ROW(STATETAGBEHAVIOR_FIRE_ON_ENTER_AND_EXIT, 3, "On Enter and Exit")
ENUM(StateActionBehavior, int32_t, STATE_ACTION_BEHAVIORS)

struct CStateActionUpdater {
    FIELDS(CStateActionUpdater)
    FIELD(CSmartPtr<CAnimActionUpdater>, m_pAction)
    FIELD(StateActionBehavior, m_eBehavior)
    END_FIELDS
};

// Flags are 0 or 1 here: files have them as numbers.
struct CStateUpdateData {
    FIELDS(CStateUpdateData)
    FIELD(CUtlString, m_name)
    FIELD(AnimScriptHandle, m_hScript)              // says which way to leave the state; -1: none yet
    FIELD(CUtlVector<int32_t>, m_transitionIndices) // the ways, as the script counts them
    FIELD(CUtlVector<CStateActionUpdater>, m_actions)
    FIELD(AnimStateID, m_stateID)
    FIELD(uint8_t, m_bIsStartState)
    FIELD(uint8_t, m_bIsEndState)
    FIELD(uint8_t, m_bIsPassthrough) // may be left in the update in which it was entered
    END_FIELDS
};

struct CTransitionUpdateData {
    FIELDS(CTransitionUpdateData)
    FIELD(uint8_t, m_srcStateIndex)
    FIELD(uint8_t, m_destStateIndex)
    FIELD(uint8_t, m_bDisabled) // scripts know already
    END_FIELDS
};

struct CStateMachineInstanceData {
    FIELDS(CStateMachineInstanceData)
    FIELD(float, m_flTimeInState) // seconds
    // The last one taken; -1: still in the start state. A transition that clients would take for the same one as before
    // has another number in its upper half.
    FIELD(CAnimNetVar<int32_t>, m_currentTransitionIndex, -1)
    FIELD(int32_t, m_prevStateIndex, -1)
    FIELD(uint32_t, m_nCurrentStateID, AnimStateID().m_id, .key = "CurrentStateID")
    FIELD(uint32_t, m_nPrevStateID, AnimStateID().m_id, .key = "PrevStateID")
    FIELD(int32_t, m_nSentTransition, -1, .notStored = true)   // what clients knew before the latest change
    FIELD(uint32_t, m_nChangeUpdateId, ~0u, .notStored = true) // and the update of that
    FIELD(bool, m_bIsPlaying)                                  // it was updated, and hasn't been left since
    FIELD(bool, m_bWasLeft)
    END_FIELDS
};

class IStateChangeListener {
public:
    // The machine is about to take a transition, the pass-th of this update, and still in the old state.
    virtual void OnStateChanged(CAnimUpdateContext& context, int state, int transition, int pass) const = 0;
    // The server has taken one. The machine knows which state it leaves, but the transition is still the former one.
    virtual void OnStateChangeReceived(CAnimUpdateContext& context, int state, int transition) const = 0;

protected:
    ~IStateChangeListener() = default;
};

class CAnimStateMachineUpdater {
public:
    FIELDS(CAnimStateMachineUpdater)
    FIELD(CUtlVector<CStateUpdateData>, m_states)
    FIELD(CUtlVector<CTransitionUpdateData>, m_transitions)
    FIELD(int32_t, m_startStateIndex, -1)
    END_FIELDS

    // The listener is the owner or a part of it.
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder, bool isNetworked,
                              const IStateChangeListener* listener = nullptr);

    // First in each update. The current state is entered again when the machine has been left.
    void Enter(CAnimUpdateContext& context) const;
    // Nothing plays it any more: the current state's actions for leaving run.
    void Leave(CAnimUpdateContext& context) const;
    // Scripts ask `queries`; without it they only learn the time in the state.
    void Update(CAnimUpdateContext& context, IAnimStateQueries* queries = nullptr) const;
    void UpdateActions(CAnimUpdateContext& context) const;
    void AdvanceTimeInState(CAnimUpdateContext& context) const;
    void Reset(CAnimUpdateContext& context) const; // leaves the state for the start state

    float GetTimeInState(CAnimUpdateContext& context) const;
    int GetCurrentStateIndex(CAnimUpdateContext& context) const; // may be no state's
    const CStateUpdateData* GetCurrentState(CAnimUpdateContext& context) const;
    int GetCurrentTransitionIndex(CAnimUpdateContext& context) const; // -1 in the start state
    int GetPrevStateIndex(CAnimUpdateContext& context) const;
    const CStateUpdateData* GetState(int index) const { // null when there is none
        return m_states.IsValidIndex(index) ? &m_states[index] : nullptr;
    }

    // The way into the current state: the state that it leads out of, and its place among the ways out of that.
    bool GetLastTransition(CAnimUpdateContext& context, int& slot, int& state) const; // false in the start state

    void RestoreInstanceState(CAnimUpdateContext& context) const; // for the owner's function of the same name

private:
    int GetStateAfter(int transition) const;
    int FindState(uint32_t id) const;           // -1 when there is none
    int FindTransition(int from, int to) const; // or another one that leads there; -1 when none does
    void SetCurrentTransition(CAnimUpdateContext& context, int32_t sent) const;
    void SetPrevState(CAnimUpdateContext& context, int state) const;
    void TakeTransition(CAnimUpdateContext& context, int transition) const; // -1: back to the start
    void OnCurrentTransitionChanged(CAnimUpdateContext& context, int32_t sent) const;

    CAnimInstanceRecord<CStateMachineInstanceData> m_data;
    const IStateChangeListener* m_pListener = nullptr; // set anew for each graph that the owner is copied into
};
