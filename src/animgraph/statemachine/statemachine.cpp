/*
 * Moves a character through the states of a state machine and runs the actions of those states.
 * What changes is kept in an instance record found through m_data, so AllocateInstanceData has to
 * come first. The record tells the current state by the transition that led to it, and no
 * transition means the start state. Update asks the current state's script for a way out and takes
 * it, while OnCurrentTransitionChanged applies a transition that came over the network; both tell
 * the listener before the record gets its new transition.
 */
#include "animgraph/statemachine/statemachine.h"

#include "animgraph/graph.h"
#include "animgraph/updatecontext.h"

#include <algorithm>
#include <utility>

ENUM_ROWS(StateActionBehavior, STATE_ACTION_BEHAVIORS)
CLASS(CStateActionUpdater, void)
CLASS(CStateUpdateData, void)
CLASS(CTransitionUpdateData, void)
CLASS(CStateMachineInstanceData, void, .name = "StateMachine")
CLASS(CAnimStateMachineUpdater, void, .storesClassName = true)

void CAnimStateMachineUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder, bool isNetworked,
                                                    const IStateChangeListener* listener) {
    m_pListener = listener;
    m_data = builder.Add<CStateMachineInstanceData>();
    // A record that has taken no transition is in the start state, and its id has to say so too.
    if (const CStateUpdateData* start = GetState(m_startStateIndex))
        builder.Get(m_data).m_nCurrentStateID = start->m_stateID.m_id;
    if (isNetworked)
        builder.AddNetVar(
            m_data,
            &CStateMachineInstanceData::m_currentTransitionIndex,
            "State:m_currentTransitionIndex",
            [this](CAnimUpdateContext& context, int32_t sent) { OnCurrentTransitionChanged(context, sent); });
}

// --- Questions ------------------------------------------------------------------------------------------

// The upper half only tells one time from another.
static int GetTransition(int32_t sent) {
    // 0x10003 means transition 3, the same as plain 3. -1 has 0xffff in its lower half and comes
    // back as -1, so transition numbers have to stay below 65535.
    const int transition = sent & 0xffff;
    return transition == 0xffff ? -1 : transition;
}

int CAnimStateMachineUpdater::GetStateAfter(int transition) const {
    return m_transitions.IsValidIndex(transition) ? m_transitions[transition].m_destStateIndex : m_startStateIndex;
}
float CAnimStateMachineUpdater::GetTimeInState(CAnimUpdateContext& context) const {
    return context.Get(m_data).m_flTimeInState;
}
int CAnimStateMachineUpdater::GetCurrentStateIndex(CAnimUpdateContext& context) const {
    return GetStateAfter(GetCurrentTransitionIndex(context));
}
const CStateUpdateData* CAnimStateMachineUpdater::GetCurrentState(CAnimUpdateContext& context) const {
    return GetState(GetCurrentStateIndex(context));
}
int CAnimStateMachineUpdater::GetCurrentTransitionIndex(CAnimUpdateContext& context) const {
    return GetTransition(context.Get(m_data).m_currentTransitionIndex);
}
int CAnimStateMachineUpdater::GetPrevStateIndex(CAnimUpdateContext& context) const {
    return context.Get(m_data).m_prevStateIndex;
}

// Looks for the state that lists the current transition among its ways out, and gives the place in
// that list. Before any transition, or when no state lists it, slot and state stay untouched.
bool CAnimStateMachineUpdater::GetLastTransition(CAnimUpdateContext& context, int& slot, int& state) const {
    const int transition = GetCurrentTransitionIndex(context);
    for (int i = 0; transition != -1 && i < m_states.Count(); ++i) {
        const CUtlVector<int32_t>& ways = m_states[i].m_transitionIndices;
        const auto found = std::ranges::find(ways, transition);
        if (found == ways.end()) continue;
        slot = int(found - ways.begin());
        state = i;
        return true;
    }
    return false;
}

// --- Actions --------------------------------------------------------------------------------------------

static void RunActions(CAnimUpdateContext& context, const CStateUpdateData* state,
                       std::initializer_list<StateActionBehavior> behaviors) {
    if (!state) return;
    for (const CStateActionUpdater& action : state->m_actions)
        if (action.m_pAction && std::ranges::find(behaviors, action.m_eBehavior) != behaviors.end())
            action.m_pAction->Execute(context);
}
static void RunExitActions(CAnimUpdateContext& context, const CStateUpdateData* state) {
    using enum StateActionBehavior;
    RunActions(context, state, {STATETAGBEHAVIOR_FIRE_ON_EXIT, STATETAGBEHAVIOR_FIRE_ON_ENTER_AND_EXIT});
}
static void RunEnterActions(CAnimUpdateContext& context, const CStateUpdateData* state) {
    using enum StateActionBehavior;
    RunActions(context, state, {STATETAGBEHAVIOR_FIRE_ON_ENTER, STATETAGBEHAVIOR_FIRE_ON_ENTER_AND_EXIT});
}
void CAnimStateMachineUpdater::UpdateActions(CAnimUpdateContext& context) const {
    RunActions(context, GetCurrentState(context), {StateActionBehavior::STATETAGBEHAVIOR_ACTIVE_WHILE_CURRENT});
}

void CAnimStateMachineUpdater::Enter(CAnimUpdateContext& context) const {
    CStateMachineInstanceData& data = context.Get(m_data);
    data.m_bIsPlaying = true;
    // Enter actions run here just for a return after Leave, into the state that was left; Update
    // and Reset run them for their own changes.
    if (std::exchange(data.m_bWasLeft, false)) RunEnterActions(context, GetCurrentState(context));
}

void CAnimStateMachineUpdater::Leave(CAnimUpdateContext& context) const {
    CStateMachineInstanceData& data = context.Get(m_data);
    // A second Leave in a row does nothing, so the exit actions aren't repeated.
    if (!std::exchange(data.m_bIsPlaying, false)) return;
    data.m_bWasLeft = true;
    RunExitActions(context, GetCurrentState(context));
}

// --- Transitions ----------------------------------------------------------------------------------------

namespace {

struct TimeInStateOnly final : IAnimStateQueries {
    explicit TimeInStateOnly(const float& time) : time(time) {}
    float GetTimeInState() override { return time; }
    const float& time; // in the record: it changes between the scripts of an update
};

} // namespace

// The transition that the state's script wants to take, or -1.
static int ChooseTransition(CAnimUpdateContext& context, const CStateUpdateData& state, IAnimStateQueries& queries) {
    // A script that couldn't be compiled answers 0, which would be the first way out.
    const CAnimScriptManager* scripts = context.GetGraph().m_scriptManager.Get();
    if (!scripts || !scripts->GetProgram(state.m_hScript)) return -1;
    const float choice = context.GetScriptRunner().Evaluate(state.m_hScript, &queries);
    // With 3 ways out, 2.9 gives the last, and 3 or -1 gives none. The cast cuts towards zero, so
    // -0.5 still means the first. NaN fails both comparisons.
    const bool isIndex = choice > -1 && choice < float(state.m_transitionIndices.Count());
    return isIndex ? state.m_transitionIndices[int(choice)] : -1;
}

void CAnimStateMachineUpdater::Update(CAnimUpdateContext& context, IAnimStateQueries* queries) const {
    CStateMachineInstanceData& data = context.Get(m_data);
    TimeInStateOnly timeOnly(data.m_flTimeInState);
    // Passthrough states may lead back to each other: one pass for each state is enough.
    for (int pass = 1; pass <= m_states.Count(); ++pass) {
        const int source = GetCurrentStateIndex(context);
        if (!GetState(source)) return;
        const int transition = ChooseTransition(context, m_states[source], queries ? *queries : timeOnly);
        if (!m_transitions.IsValidIndex(transition)) return;
        const int destination = m_transitions[transition].m_destStateIndex;
        if (!GetState(destination)) return; // a damaged graph
        // Told first, while the record still has the source as its current state; the actions
        // below run before the change as well.
        if (m_pListener) m_pListener->OnStateChanged(context, destination, transition, pass);
        RunExitActions(context, GetState(source));
        RunEnterActions(context, GetState(destination));
        SetPrevState(context, source);
        TakeTransition(context, transition);
        data.m_flTimeInState = 0;
        const CStateUpdateData* entered = GetState(destination);
        // Going from a state to itself ends the update, as does arriving in an ordinary state.
        // From a passthrough state the next pass goes on at once, if its script finds a way.
        if (destination == source || !entered || !entered->m_bIsPassthrough) return;
    }
}

void CAnimStateMachineUpdater::AdvanceTimeInState(CAnimUpdateContext& context) const {
    context.Get(m_data).m_flTimeInState += context.GetDeltaTime();
}

static uint32_t GetIdOf(const CStateUpdateData* state) { return (state ? state->m_stateID : AnimStateID()).m_id; }

void CAnimStateMachineUpdater::SetCurrentTransition(CAnimUpdateContext& context, int32_t sent) const {
    CStateMachineInstanceData& data = context.Get(m_data);
    context.Set(data.m_currentTransitionIndex, sent);
    // Read after the transition is set, since the current state follows from it.
    data.m_nCurrentStateID = GetIdOf(GetCurrentState(context));
}
void CAnimStateMachineUpdater::SetPrevState(CAnimUpdateContext& context, int state) const {
    CStateMachineInstanceData& data = context.Get(m_data);
    data.m_prevStateIndex = state;
    data.m_nPrevStateID = GetIdOf(GetState(state));
}

void CAnimStateMachineUpdater::TakeTransition(CAnimUpdateContext& context, int transition) const {
    CStateMachineInstanceData& data = context.Get(m_data);
    // On the first change of an update, keeps the value from before it, which is taken as the one
    // last sent. Later passes of the same update leave it alone.
    if (std::exchange(data.m_nChangeUpdateId, context.GetUpdateId()) != context.GetUpdateId())
        data.m_nSentTransition = data.m_currentTransitionIndex;
    // Taking the same transition again would leave the number as it was, with no change to be seen
    // on the other side. So 3 becomes 0x10003, and 0x20003 if it is taken again in the next
    // update. Going 3, 5, 3 within one update is caught as well. Adding as unsigned lets the upper
    // half wrap round instead of overflowing.
    const bool looksTheSame = transition != -1 && GetTransition(data.m_nSentTransition) == transition;
    SetCurrentTransition(context, looksTheSame ? int32_t(uint32_t(data.m_nSentTransition) + 0x10000) : transition);
}

void CAnimStateMachineUpdater::OnCurrentTransitionChanged(CAnimUpdateContext& context, int32_t sent) const {
    CStateMachineInstanceData& data = context.Get(m_data);
    // Worked out before SetCurrentTransition below, after which the state before could no longer
    // be told from the record.
    const int transition = GetTransition(sent), state = GetStateAfter(transition),
              before = GetCurrentStateIndex(context);
    SetPrevState(context, before);
    if (m_pListener) m_pListener->OnStateChangeReceived(context, state, transition);
    SetCurrentTransition(context, sent);
    const bool wasLeft = std::exchange(data.m_bWasLeft, false);
    data.m_bIsPlaying = true;
    // If the machine was left, Leave has already run the exit actions of this state.
    if (!wasLeft) RunExitActions(context, GetState(before));
    if (m_transitions.IsValidIndex(transition)) {
        // Suppose the server went from A through B to C in one update: just the transition from B
        // to C arrives. A is left, B entered and left, and C entered, so B's actions still run.
        const int source = m_transitions[transition].m_srcStateIndex;
        if (wasLeft || source != before) { // the server has been there meanwhile
            RunEnterActions(context, GetState(source));
            RunExitActions(context, GetState(source));
        }
    }
    RunEnterActions(context, GetState(state));
}

void CAnimStateMachineUpdater::Reset(CAnimUpdateContext& context) const {
    Leave(context);
    CStateMachineInstanceData& data = context.Get(m_data);
    // Transition -1 leads to the start state. Leave comes before it, while the current state is
    // still the old one.
    TakeTransition(context, -1);
    data.m_flTimeInState = 0;
    data.m_bIsPlaying = true;
    // Leave may have set this; if it stayed, the next Enter would run the enter actions a second
    // time.
    data.m_bWasLeft = false;
    RunEnterActions(context, GetState(m_startStateIndex));
}

// --- Saved games ----------------------------------------------------------------------------------------

int CAnimStateMachineUpdater::FindState(uint32_t id) const {
    const auto found = std::ranges::find(m_states, AnimStateID(id), &CStateUpdateData::m_stateID);
    return found == m_states.end() ? -1 : int(found - m_states.begin());
}

int CAnimStateMachineUpdater::FindTransition(int from, int to) const {
    // An exact match of both states wins; failing that, the first transition that ends in the
    // right state. It stays -1 when none does or when the state is gone.
    int best = -1;
    for (int i = 0; i < m_transitions.Count() && to != -1; ++i) {
        if (m_transitions[i].m_destStateIndex != to) continue;
        if (m_transitions[i].m_srcStateIndex == from) return i;
        if (best == -1) best = i;
    }
    return best;
}

// The graph may have changed since: the states count, not the number of the transition between them.
void CAnimStateMachineUpdater::RestoreInstanceState(CAnimUpdateContext& context) const {
    CStateMachineInstanceData& data = context.Get(m_data);
    // Indices may have moved, so the saved id decides. The previous state is settled first because
    // FindTransition below uses it.
    if (AnimStateID(data.m_nPrevStateID).IsValid() && GetIdOf(GetState(data.m_prevStateIndex)) != data.m_nPrevStateID)
        data.m_prevStateIndex = FindState(data.m_nPrevStateID);
    if (!GetState(data.m_prevStateIndex)) data.m_prevStateIndex = -1;
    const CStateUpdateData* current = GetCurrentState(context);
    if (current && current->m_stateID.m_id == data.m_nCurrentStateID) return;
    // When no transition leads to the saved state, this falls back to the start state, and the
    // stored id is set to match.
    SetCurrentTransition(context, FindTransition(data.m_prevStateIndex, FindState(data.m_nCurrentStateID)));
}
