/*
 * Crossfades the children of a state machine's states by one weight per state. PreUpdate drives
 * the machine, whose transitions come back through OnStateChanged before the machine has switched;
 * on clients that follow the server, OnStateChangeReceived does that part. Both record which state
 * is the source of the blend and what is left of the old velocity, which the motion code reads
 * later. The weights are then set from the progress of the blend, Update plays the children by
 * them, and UpdatePose mixes the poses with the same weights.
 */
#include "animgraph/statemachine/statemachinenode.h"

#include "animgraph/graph.h"
#include "animgraph/nodes/children.h"
#include "animgraph/poses/blend.h"
#include "reflection/attributes.h"

ENUM_ROWS(ResetCycleOption, RESET_CYCLE_OPTIONS)
CLASS(CStateNodeStateData, void)
CLASS(CStateNodeTransitionData, void)
CLASS(StateNodeInstanceData, void, .name = "StateMachineNode")
static void Reflect(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::ObjectName(&CAnimUpdateNodeBase::GetName));
}
REFLECTED_CLASS(CStateMachineUpdateNode, CAnimUpdateNodeBase,
                .bases = BASES(CStateMachineUpdateNode, CAnimUpdateNodeBase,
                               IAnimVarBindingAdditionalContextLabelHelper),
                .reflect = Reflect)
REFLECTED_CLASS(CStateMachineAnimNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CStateMachineAnimNodeInstance, CAnimNodeInstanceBase, IAnimStateMachineInstance))

void CStateMachineUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimUpdateNodeBase::AllocateInstanceData(builder);
    const bool isNetworked = m_networkMode != AnimNodeNetworkMode::ClientSimulate;
    m_data = builder.Add<StateNodeInstanceData>();
    // Goes with the weights into the saved array, so that each is filed under the ID of its state.
    // The two lists may differ in length: an entry of m_stateData without a state in the machine
    // keeps the default ID.
    std::vector<uint32_t> ids(size_t(m_stateData.Count()), AnimStateID().m_id);
    for (int i = 0; i < std::min(m_stateData.Count(), m_stateMachine.m_states.Count()); ++i)
        ids[i] = m_stateMachine.m_states[i].m_stateID.m_id;
    m_weights = builder.AddSavedArray<float>("m_stateWeights", m_stateData.Count(), 0, std::move(ids));
    // The machine begins in the start state, so the weights have to agree with that before any
    // update or reset has run.
    if (m_stateData.IsValidIndex(m_stateMachine.m_startStateIndex))
        builder.Get(m_weights)[m_stateMachine.m_startStateIndex] = 1;
    if (isNetworked) // before the transition, which the server may have taken after the reset
        builder.AddNetVar(m_data,
                          &StateNodeInstanceData::m_resetCount,
                          "State:m_resetCount",
                          [this](CAnimUpdateContext& context, uint8_t count) {
                              // The client repeats what Reset does to the machine and the weights.
                              // The blend isn't started here, as its start time and speed arrive
                              // as variables of their own.
                              context.Set(context.Get(m_data).m_resetCount, count);
                              m_stateMachine.Reset(context);
                              ShowOnly(context, m_stateMachine.m_startStateIndex);
                              context.LeaveUnlessUpdated(*this);
                          });
    m_stateMachine.AllocateInstanceData(builder, isNetworked, this);
    if (!isNetworked) return;
    // Added after the machine's variables: OnStateChangeReceived still needs the blend of the
    // former transition, to see how much of its velocity is left.
    const auto blend = PartOf(m_data, &StateNodeInstanceData::m_blend);
    builder.AddNetVar(blend, &CAnimProgress::m_flZeroTime, "State:m_currentStateStartTime");
    builder.AddNetVar(blend, &CAnimProgress::m_flSpeed, "State:m_flPlaybackSpeed");
}

// --- The current state ----------------------------------------------------------------------------------

const CAnimUpdateNodeBase* CStateMachineUpdateNode::GetChildOf(int state) const {
    return m_stateData.IsValidIndex(state) ? m_stateData[state].m_pChild.Get() : nullptr;
}
const CAnimUpdateNodeBase* CStateMachineUpdateNode::GetCurrentChild(CAnimUpdateContext& context) const {
    return GetChildOf(m_stateMachine.GetCurrentStateIndex(context));
}
// Null in the start state, where the index is -1. Callers take that as having no blend: the
// current state then counts in full and no velocity is added.
const CStateNodeTransitionData* CStateMachineUpdateNode::GetCurrentTransition(CAnimUpdateContext& context) const {
    const int index = m_stateMachine.GetCurrentTransitionIndex(context);
    return m_transitionData.IsValidIndex(index) ? &m_transitionData[index] : nullptr;
}
// The current state counts even at weight 0, which it can have in the update in which its blend
// starts.
bool CStateMachineUpdateNode::IsChildActive(CAnimUpdateContext& context, int index) const {
    return m_stateData.IsValidIndex(index) &&
           (context.Get(m_weights)[index] > 0 || index == m_stateMachine.GetCurrentStateIndex(context));
}
// Weight plays no part here: a state that has faded out completely is outgoing as well.
bool CStateMachineUpdateNode::IsChildOutgoing(CAnimUpdateContext& context, int index) const {
    return m_stateData.IsValidIndex(index) && index != m_stateMachine.GetCurrentStateIndex(context);
}

bool CStateMachineUpdateNode::IsFinished(CAnimUpdateContext& context) const {
    const CStateUpdateData* state = m_stateMachine.GetCurrentState(context);
    return state && state->m_bIsEndState && CSwitchUpdateNode::IsFinished(context);
}
// Outside an end state another transition may follow, so the end of the child isn't the end of the
// node, and the time left is reported as endless.
float CStateMachineUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    const CStateUpdateData* state = m_stateMachine.GetCurrentState(context);
    return state && state->m_bIsEndState ? CSwitchUpdateNode::GetTimeRemaining(context) : FLT_MAX;
}

const AnimNodeInstanceKind& CStateMachineUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CStateMachineAnimNodeInstance>;
}
CUtlString CStateMachineUpdateNode::DescribeState(CAnimUpdateContext& context) const {
    const CStateUpdateData* state = m_stateMachine.GetCurrentState(context);
    return std::string(m_name) + ':' + (state ? std::string(state->m_name) : "<Invalid State>");
}

// --- The update -----------------------------------------------------------------------------------------

namespace {

// What the conditions of transitions look at.
struct StateNodeQueries final : IAnimStateQueries {
    StateNodeQueries(const CStateMachineUpdateNode& node, CAnimUpdateContext& context) : node(node), context(context) {}

    float GetTimeInState() override { return node.m_stateMachine.GetTimeInState(context); }
    // Names the base class on purpose. The node's own GetTimeRemaining gives FLT_MAX outside end
    // states, and a condition that waits for the current child to finish would never be met.
    float GetTimeTillFinished() override {
        return context.ToTransitionTime(node.CSwitchUpdateNode::GetTimeRemaining(context));
    }
    float GetCycle() override { return node.GetCycle(context); }
    // Conditions are asked before UpdateStateWeights runs, so they usually see the weights that
    // the previous update left.
    float GetStateWeight(int state) override {
        return node.m_stateData.IsValidIndex(state) ? node.GetStateWeights(context)[state] : 0;
    }
    // How far the character gets in a cycle, in the world.
    float GetTotalTranslation(int transition) override {
        const CAnimStateMachineUpdater& machine = node.m_stateMachine;
        int state = machine.GetCurrentStateIndex(context);
        // The number counts the ways out of the current state, not all transitions; a negative one
        // asks for the current state itself. With ways {4, 7}, 1 means transition 7, and the
        // distance is that of the state it leads to.
        if (transition >= 0) {
            const CUtlVector<int32_t>& ways = machine.m_states[state].m_transitionIndices;
            const int way = ways.IsValidIndex(transition) ? ways[transition] : -1;
            state = machine.m_transitions.IsValidIndex(way) ? machine.m_transitions[way].m_destStateIndex : -1;
        }
        if (!node.m_stateData.IsValidIndex(state) || !node.m_stateData[state].m_pChild) return 0;
        return node.m_stateData[state].m_pChild->GetFullCycleMotion(context).Position().Length() * context.GetScale();
    }

    const CStateMachineUpdateNode& node;
    CAnimUpdateContext& context;
};

} // namespace

// The order matters: time and blend move on first, so that conditions see the present and a
// transition taken now restarts the blend after that step. Weights follow the transitions, so the
// new state has its weight in the same update, and the actions come last, for the state that is
// current by then.
void CStateMachineUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    if (!m_stateData.IsValidIndex(m_stateMachine.GetCurrentStateIndex(context))) return;
    m_stateMachine.Enter(context);
    CAnimProgress& blend = context.Get(m_data).m_blend;
    // Without the logic here, no conditions are asked: the blend just runs on at the speed that
    // the server sent, and transitions arrive from outside.
    if (!ShouldEvaluateLogic(context)) blend.Update(context, false, blend.m_flSpeed);
    if (ShouldEvaluateLogic(context)) {
        // True when the node also took part in the previous update: in update 42, a last one of 41
        // will do, but 39 means a pause. The time in the state doesn't advance in the update that
        // ends a pause.
        if (GetLastUpdateId(context) >= context.GetUpdateId() - 1 || WasResetThisUpdate(context))
            m_stateMachine.AdvanceTimeInState(context);
        else // after a pause, a blend goes on where it was
            blend.Continue(context);
        blend.Update(context, true);
        // A locked node that is blending out still ages its state and finishes its blend; it only
        // stops asking for transitions.
        if (!m_bLockStateWhenWaning || !context.IsWaning()) {
            StateNodeQueries queries(*this, context);
            m_stateMachine.Update(context, &queries);
        }
    }
    // PostUpdate keeps this as the speed of a new transition, and divides the children's
    // velocities by it. Clients that follow the server use the blend's speed, as their own time
    // scale isn't what drives it.
    context.Get(m_data).m_flSpeed = ShouldEvaluateLogic(context) ? context.GetTimeScale() : blend.m_flSpeed.Get();
    UpdateStateWeights(context);
    m_stateMachine.UpdateActions(context);
}

void CStateMachineUpdateNode::Update(CAnimUpdateContext& context) const {
    const int current = m_stateMachine.GetCurrentStateIndex(context);
    if (!m_stateData.IsValidIndex(current)) return;
    const std::span<const float> weights = context.Get(m_weights);
    // The current child is updated at any weight, even 0. The setting for waning tags is passed
    // only for the others, as they are the ones being left.
    context.UpdateChild(m_stateData[current].m_pChild, weights[current]);
    for (int i = 0; i < m_stateData.Count(); ++i)
        if (i != current) context.UpdateOrLeaveChild(m_stateData[i].m_pChild, weights[i], m_bBlockWaningTags);
}

// With no valid current state the blend stays empty, but it is still recorded, so the handle from
// an earlier update isn't kept.
void CStateMachineUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    CPoseBlend blend;
    if (m_stateData.IsValidIndex(m_stateMachine.GetCurrentStateIndex(context)))
        for (int i = 0; i < m_stateData.Count(); ++i)
            if (IsChildActive(context, i))
                blend.Add(GetPoseOf(m_stateData[i].m_pChild, context), context.Get(m_weights)[i]);
    SetPoseHandle(context, blend.Record(context, *this));
}

void CStateMachineUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (!BeginReset(context)) return;
    // Comes before GetCurrentChild below, which has to find the start state's child and not that
    // of the state being left.
    m_stateMachine.Reset(context);
    StateNodeInstanceData& data = context.Get(m_data);
    data.m_vTransitionVelocityDeltaWS = {};
    data.m_blend.Start(context);
    data.m_transitionStartUpdateId = context.GetUpdateId();
    // Only the change counts for clients, so the wrap from 255 to 0 does no harm.
    context.Set(data.m_resetCount, uint8_t(data.m_resetCount + 1));
    ShowOnly(context, m_stateMachine.m_startStateIndex);
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    if (child && ShouldEvaluateLogic(context)) child->Reset(context, startCycle);
}

void CStateMachineUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    m_stateMachine.RestoreInstanceState(context);
    context.Get(m_data).m_blend.Continue(context); // it stood still while others played
}

// --- Weights --------------------------------------------------------------------------------------------

void CStateMachineUpdateNode::ShowOnly(CAnimUpdateContext& context, int state) const {
    const std::span<float> weights = context.Get(m_weights);
    std::ranges::fill(weights, 0.0f);
    if (m_stateData.IsValidIndex(state)) weights[state] = 1;
}

void CStateMachineUpdateNode::UpdateStateWeights(CAnimUpdateContext& context) const {
    const int current = m_stateMachine.GetCurrentStateIndex(context);
    if (!m_stateData.IsValidIndex(current)) return;
    const std::span<float> weights = context.Get(m_weights);
    const CStateNodeTransitionData* transition = GetCurrentTransition(context);
    const float share = context.Get(m_data).m_blend.GetShareOf(GetBlendDuration(context));
    CrossFade(weights, current, transition ? transition->m_curve.GetWeight(share) : 1);
}

// Read anew at each call and not kept from the start of the transition, so a duration that varies
// changes a blend that is already running.
float CStateMachineUpdateNode::GetBlendDuration(CAnimUpdateContext& context) const {
    const CStateNodeTransitionData* transition = GetCurrentTransition(context);
    return transition ? transition->m_blendDuration.GetValue(context) : 0;
}

// --- Transitions ----------------------------------------------------------------------------------------

bool CStateMachineUpdateNode::HasNothingToShow(int state) const {
    // GetState rules out -1: a machine without a start state would otherwise match a source that
    // was never set, as both are -1 by default.
    return state == m_stateMachine.m_startStateIndex && m_stateMachine.GetState(state) && !GetChildOf(state);
}

// Takes the source from m_sourceStateIndex, so LeaveState must have run before. The caller makes
// sure that the state has a child.
float CStateMachineUpdateNode::GetResetCycle(CAnimUpdateContext& context, int state,
                                             const CStateNodeTransitionData& transition) const {
    const CAnimUpdateNodeBase* source = GetChildOf(context.Get(m_data).m_sourceStateIndex);
    switch (ResetCycleOption(transition.m_resetCycleOption)) {
    case ResetCycleOption::Beginning: return 0;
    case ResetCycleOption::SameCycleAsSource: return source ? source->GetCycle(context) : 0;
    case ResetCycleOption::InverseSourceCycle: return source ? 1 - source->GetCycle(context) : 0;
    case ResetCycleOption::FixedValue: return transition.m_resetCycleValue.GetValue(context);
    // Carries over seconds instead of the share of the cycle. A source at 0.5 of 2 s is 1 s in,
    // which is 0.25 of a child of 4 s; at 0.9 of 3 s it is past the end of a child of 1 s, and the
    // result is clamped to 1.
    case ResetCycleOption::SameTimeAsSource: {
        const float duration = GetChildOf(state)->GetDuration(context);
        if (!source || !(duration > 0)) return 0;
        return std::clamp(source->GetCycle(context) * source->GetDuration(context) / duration, 0.0f, 1.0f);
    }
    }
    // The option comes from a file as a plain number; one that matches no case starts at the
    // beginning.
    return 0;
}

void CStateMachineUpdateNode::LeaveState(CAnimUpdateContext& context, int state) const {
    StateNodeInstanceData& data = context.Get(m_data);
    // The weights are still those from before the transition, as UpdateStateWeights comes later.
    const bool wasShown = m_stateData.IsValidIndex(state) && context.Get(m_weights)[state] > 0;
    if (wasShown || !GetChildOf(data.m_sourceStateIndex)) {
        // Needs the former transition and its blend, so the machine and the progress must not have
        // moved to the new one yet. At a progress of 0.25, three quarters of the velocity go on
        // into the next blend.
        KeepRestOfVelocity(context);
        data.m_sourceStateIndex = state;
    } else { // it was entered only in the last update: the transition into it never was
        data.m_vTransitionVelocityDeltaWS = data.m_vPrevTransitionVelocityDeltaWS;
    }
}

void CStateMachineUpdateNode::OnStateChanged(CAnimUpdateContext& context, int state, int transition, int pass) const {
    StateNodeInstanceData& data = context.Get(m_data);
    // Only the first transition of an update leaves a state that could be seen. If A leads to B
    // and B at once to C, the source stays A and the blend goes from A to C. It has to precede the
    // start of the blend, which would wipe out the progress that LeaveState reads.
    if (pass == 1) LeaveState(context, m_stateMachine.GetCurrentStateIndex(context));
    data.m_blend.Start(context);
    data.m_transitionStartUpdateId = context.GetUpdateId();
    // The blend has been started at 0 by now, which is all that a change without transition data
    // needs.
    if (!m_transitionData.IsValidIndex(transition)) return;
    const CStateNodeTransitionData& taken = m_transitionData[transition];
    // The cycle is worked out before the child is reset. When a state leads to itself, source and
    // target are the same child, and its old cycle would be lost otherwise.
    if (const CAnimUpdateNodeBase* child = GetChildOf(state); child && taken.m_bReset)
        child->Reset(context, GetResetCycle(context, state, taken));

    // A state that is still blending out comes back from the weight that it has.
    const float weight = m_stateData.IsValidIndex(state) ? context.Get(m_weights)[state] : 0;
    // Starts the blend at the time at which the curve has this weight: with a straight curve, a
    // weight of 0.25 and 0.4 s, that is 0.1 s in. A negative duration counts as 0.
    data.m_blend.Start(context,
                       taken.m_curve.FindShare(weight) * std::max(taken.m_blendDuration.GetValue(context), 0.0f));
    // Done after the weight was read, or the blend would take the state for one that is already
    // fully shown.
    if (HasNothingToShow(data.m_sourceStateIndex)) ShowOnly(context, state);
}

void CStateMachineUpdateNode::OnStateChangeReceived(CAnimUpdateContext& context, int state, int) const {
    StateNodeInstanceData& data = context.Get(m_data);
    if (context.GetUpdateId() != 0) { // else the client has only just joined
        // Brings the former blend up to the present, since LeaveState takes the rest of the
        // velocity from its progress.
        data.m_blend.Update(context, false, data.m_blend.m_flSpeed);
        data.m_transitionStartUpdateId = context.GetUpdateId() + 1; // the next update shows it
    }
    context.LeaveUnlessUpdated(*this);
    // The machine has already noted the state it leaves as the previous one, while its transition
    // is still the former, which is what LeaveState needs.
    LeaveState(context, m_stateMachine.GetPrevStateIndex(context));
    if (HasNothingToShow(data.m_sourceStateIndex)) ShowOnly(context, state);
}
