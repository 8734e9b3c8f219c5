/*
 * Keeps the states, transitions and actions of a state machine connected while they are edited,
 * and compiles them for the running graph. In the document, transitions name states by ID;
 * compiling replaces the IDs by positions in m_states, which is why null entries keep their
 * places. Each state or transition needs a link back to its machine, which the methods that add
 * them set and LinkStates renews for all. Every state with transitions gets one script, whose
 * result is the position of the transition to take, or -1. Pasted states get new IDs, and the
 * transitions among them are redirected to these.
 */
#include "animgraphdoclib/statemachine/statemachine.h"

#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/factories.h"
#include "animgraphdoclib/loadcontext.h"
#include "animgraphdoclib/unknownclasses.h"
#include "morv0/logging.h"

// --- What editors need ----------------------------------------------------------------------------------

static void ReflectTransition(Reflection::CTypeInfo& type) {
    using Transition = CAnimGraphDoc_StateTransition;
    type.AddAttribute(Attribute::ObjectName(&Transition::GetDisplayName));
    type.AddAttribute(Attribute::IsEnabled({&Transition::IsEnabled, &Transition::SetEnabled}));
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    type.ShowFirst({"disable"});
    type.FindField("disable")->AddAttribute(Attribute::UI::Hidden());
    type.FindField("conditions")->AddAttribute(Attribute::UI::Embed());
}
static void ReflectAction(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::ObjectName(&CStateAction::GetDisplayName));
    type.AddAttribute(Attribute::ObjectIcon(&CStateAction::GetIcon));
    type.AddAttribute(Attribute::UI::AutoExpand());
    type.FindField("Action")->AddAttribute(Attribute::UI::Embed());
}
static void ReflectState(Reflection::CTypeInfo& type) {
    using State = CAnimGraphDoc_State;
    type.AddAttribute(Attribute::FriendlyName("State")); // the label is that of property sheets
    type.AddAttribute(Attribute::ObjectName(&State::GetName));
    type.ShowFirst({"name", "bIsStartState", "bIsEndState", "bIsPassthrough"});
    type.FindField("actions")->AddAttribute(
        Attribute::ArrayOperator({&State::GetActionTypes, &State::AddAction, &State::RemoveAction}));
}

REFLECTED_CLASS(CAnimGraphDoc_StateTransition, Reflection::Object, .label = "Transition",
                .icon = "game:tools/images/animgraph_editor/search_result_transition.png",
                KEEPS_STORED_FORM(CAnimGraphDoc_StateTransition),
                .metadata = {{"MPropertyExtendedEditor", "StateTransitionPropertyEditor"}},
                .reflect = ReflectTransition)
REFLECTED_CLASS(CStateAction, Reflection::Object, .label = "State Action", .storesClassName = true,
                .reflect = ReflectAction)
REFLECTED_CLASS(CAnimGraphDoc_State, Reflection::Object, .label = "Animation State",
                .icon = "game:tools/images/animgraph_editor/search_result_state.png",
                KEEPS_STORED_FORM(CAnimGraphDoc_State),
                .metadata = {{"MPropertyExtendedEditor", "StatePropertyEditor"}}, .reflect = ReflectState)
REFLECTED_CLASS(CAnimGraphDoc_StateMachine, void, .label = "State Machine", .metadata = {{"Color", 0x2d3b5bff}})
REFLECTED_CLASS(CAnimGraphDoc_StateList, Reflection::Object, .storesClassName = true)

class CAnimGraphDoc_UnknownTransition final : public CAnimGraphDoc_StateTransition {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownTransition)
};
class CAnimGraphDoc_UnknownState final : public CAnimGraphDoc_State {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownState)
};
UNKNOWN_CLASS(CAnimGraphDoc_UnknownTransition, CAnimGraphDoc_StateTransition)
UNKNOWN_CLASS(CAnimGraphDoc_UnknownState, CAnimGraphDoc_State)

// --- Transitions ----------------------------------------------------------------------------------------

const CAnimGraphDoc_State* CAnimGraphDoc_StateTransition::GetSrcState() const {
    // The machine is known only once LinkParts has run. Until then neither end can be found.
    return GetStateMachine() ? GetStateMachine()->FindState(m_srcState) : nullptr;
}
const CAnimGraphDoc_State* CAnimGraphDoc_StateTransition::GetDestState() const {
    return GetStateMachine() ? GetStateMachine()->FindState(m_destState) : nullptr;
}

CUtlString CAnimGraphDoc_StateTransition::GetDisplayName() const {
    // A destination that was deleted still gives a readable name, such as "Idle -> <Unknown
    // State>".
    auto name = [](const CAnimGraphDoc_State* state) {
        return state ? state->GetName() : CUtlString("<Unknown State>");
    };
    return name(GetSrcState()) + " -> " + name(GetDestState());
}

// --- Actions --------------------------------------------------------------------------------------------

CUtlString CStateAction::GetDisplayName() const {
    // An entry is shown under the name of the action in it. Without one, the name of the entry's
    // own class has to do.
    return m_pAction ? m_pAction->GetTypeInfo().GetFriendlyName() : GetTypeInfo().GetFriendlyName();
}
const char* CStateAction::GetIcon() const {
    return m_pAction ? m_pAction->GetTypeInfo().GetIconAttribute(nullptr)
                     : "game:tools/images/animgraph_editor/animgraph_icon_action.png";
}

// --- States ---------------------------------------------------------------------------------------------

CSmartPtr<CAnimGraphDoc_StateTransition> CAnimGraphDoc_State::CreateTransition() const {
    CSmartPtr<CAnimGraphDoc_StateTransition> transition(new CAnimGraphDoc_StateTransition);
    // Only the source is filled in. The destination stays unset until AddTransition gets one.
    transition->m_srcState = m_stateID;
    return transition;
}
CAnimGraphDoc_StateTransition* CAnimGraphDoc_State::AddTransition(AnimStateID destination,
                                                                  CSmartPtr<CAnimGraphDoc_StateTransition> transition) {
    if (!transition) transition = CreateTransition();
    transition->m_destState = destination;
    m_transitions.push_back(transition);
    // This also overwrites the transition's source with this state's ID, so one that was made for
    // another state starts from here afterwards.
    LinkParts();
    transition->SetOwner(GetOwner());
    return transition.Get();
}
void CAnimGraphDoc_State::RemoveTransition(const CAnimGraphDoc_StateTransition* transition) {
    // The list can hold null entries, and a null argument would take one of them out.
    if (transition) m_transitions.FindAndRemove(transition);
}

CStateAction* CAnimGraphDoc_State::AddAction(const char* className) {
    CAnimGraphDoc_Action* action = g_AnimGraphDocActionFactory.Create(className);
    // The entry is added only after this check, so an unknown class doesn't leave an empty one
    // behind.
    if (!action) return nullptr;
    action->SetOwner(GetOwner());
    CStateAction& place = m_actions.emplace_back();
    place.m_pAction = action;
    // The entries lie in the vector by value, so this pointer holds only until the next action is
    // added or removed.
    return &place;
}
void CAnimGraphDoc_State::RemoveAction(CStateAction* action) {
    // Entries are told apart by address, so the pointer has to come from this very list. Null or a
    // pointer from elsewhere matches nothing. The loop has to end with the removal, which moves
    // the entries behind it.
    for (int i = 0; i < m_actions.Count(); ++i)
        if (&m_actions[i] == action) return m_actions.Remove(i);
}
std::vector<const Reflection::CTypeInfo*> CAnimGraphDoc_State::GetActionTypes(bool) const {
    return g_AnimGraphDocActionFactory.GetRegisteredTypes(false);
}

void CAnimGraphDoc_State::LinkParts() {
    // The source of a transition follows from the state that holds it. After a change of m_stateID
    // this has to run again, or the transitions would still name the old ID.
    for (const auto& transition : m_transitions) {
        if (!transition) continue;
        transition->m_pStateMachine.Set(GetStateMachine());
        transition->m_srcState = m_stateID;
    }
}

// --- State machines -------------------------------------------------------------------------------------

const CAnimGraphDoc_Object& CAnimGraphDoc_StateMachine::GetHolder() const {
    // The machine isn't a document object itself but part of a class that is one too. For a class
    // that isn't, this cast throws std::bad_cast.
    return dynamic_cast<const CAnimGraphDoc_Object&>(*this);
}

int CAnimGraphDoc_StateMachine::GetStateIndex(AnimStateID id) const {
    // Null entries are skipped but counted: in a list of null and A, A has index 1. An invalid ID
    // finds nothing, even if a state without an ID is in the list. If two states shared an ID, the
    // first would be found.
    for (int i = 0; i < m_states.Count(); ++i)
        if (id.IsValid() && m_states[i] && m_states[i]->m_stateID == id) return i;
    return -1;
}
CAnimGraphDoc_State* CAnimGraphDoc_StateMachine::FindState(AnimStateID id) const {
    const int index = GetStateIndex(id);
    return index < 0 ? nullptr : m_states[index].Get();
}
CSmartPtr<CAnimGraphDoc_State> CAnimGraphDoc_StateMachine::CreateState() const { return new CAnimGraphDoc_State; }

CAnimGraphDoc_State* CAnimGraphDoc_StateMachine::AddState(CSmartPtr<CAnimGraphDoc_State> state) {
    if (!state) state = CreateState();
    // This has to come before the state is in the list, where it would find itself and lose a
    // valid ID. A state keeps its ID if no other state here has it.
    if (!state->m_stateID.IsValid() || FindState(state->m_stateID))
        state->m_stateID = NewAnimID<AnimStateID>([this](AnimStateID id) { return FindState(id); });
    m_states.push_back(state);
    // The ID has to be final by now, since linking copies it into the state's transitions.
    LinkStates();
    state->SetOwner(GetHolder().GetOwner());
    return state.Get();
}
void CAnimGraphDoc_StateMachine::RemoveState(const CAnimGraphDoc_State* state) {
    // Transitions to the state remain in the other states and lead nowhere from then on. The
    // states behind it move up by one index.
    if (state) m_states.FindAndRemove(state);
}

void CAnimGraphDoc_StateMachine::LinkStates() {
    for (const auto& state : m_states) {
        if (!state) continue;
        // The machine comes first, because LinkParts hands it on from the state to its
        // transitions.
        state->m_pStateMachine.Set(this);
        state->LinkParts();
    }
}

// --- The clipboard --------------------------------------------------------------------------------------

// The state as one of this machine's class.
static CSmartPtr<CAnimGraphDoc_State> ConvertState(const CAnimGraphDoc_State& source,
                                                   CSmartPtr<CAnimGraphDoc_State> state) {
    // Within the same class a clone keeps everything, including what only that class has.
    if (&state->GetClassInfo() == &source.GetClassInfo()) return CloneAs(source);
    *state = source; // what all states have
    for (auto& transition : state->m_transitions) {
        CSmartPtr<CAnimGraphDoc_StateTransition> converted = state->CreateTransition();
        // Transitions follow the same rule as states: one that already has the class that this
        // state creates is kept, another is replaced by a new one that takes over the common part.
        // Null entries stay null.
        if (!transition || &transition->GetClassInfo() == &converted->GetClassInfo()) continue;
        *converted = *transition;
        transition = converted;
    }
    return state;
}

bool CAnimGraphDoc_StateMachine::PasteStates(std::string_view text, CUtlVector<CSmartPtr<CAnimGraphDoc_State>>& added) {
    auto file = std::make_shared<CKeyValues3Context>();
    // Text that isn't KV3 is turned down without a message, while KV3 that doesn't hold a list of
    // states gets the warning below.
    if (!LoadKV3(file.get(), nullptr, text)) return false;
    AnimGraphDocReader reader(file);
    const auto list = LoadNewObject<CAnimGraphDoc_StateList>(*file->Root(), reader.m_Context);
    if (!list) return Warning("The states can't be pasted: %s\n", reader.m_Context.m_ErrorText.Get()), false;

    std::map<AnimStateID, CAnimGraphDoc_State*> pasted; // by their former ids
    // The caller's list may already hold states. Only those from here on belong to this paste.
    const int first = added.Count();
    for (const auto& source : list->m_states) {
        if (!source) continue;
        const CSmartPtr<CAnimGraphDoc_State> state = ConvertState(*source, CreateState());
        // Clearing the ID makes AddState give out a new one every time, even if the former one is
        // free in this machine.
        const AnimStateID formerID = std::exchange(state->m_stateID, {});
        // AddState runs even if the former ID is already in the map, so every state is added. Of
        // several with the same former ID, the first stays the destination of the transitions.
        pasted.try_emplace(formerID, AddState(state));
        added.push_back(state);
    }
    // This needs a second pass, because a transition may lead to a state that comes later in the
    // list and had no new ID during the first.
    for (int i = first; i < added.Count(); ++i)
        std::erase_if(added[i]->m_transitions, [&](const auto& transition) {
            const auto destination = transition ? pasted.find(transition->m_destState) : pasted.end();
            // Transitions to states outside the pasted ones are dropped, even if this machine
            // happens to have a state with that ID. States without an ID are in the map under the
            // invalid one, so a transition without a destination would otherwise be led to one of
            // them.
            if (destination == pasted.end() || !destination->first.IsValid()) return true;
            // If a state had ID 7 and got 21, transitions to 7 now lead to 21.
            transition->m_destState = destination->second->m_stateID;
            return false;
        });
    return added.Count() > first;
}

// --- Compiling ------------------------------------------------------------------------------------------

static constexpr int kNoState = 255; // running graphs count states in a byte

std::string CAnimGraphDoc_State::BuildTransitionExpression(CAnimGraphDoc_CompileContext& context) const {
    const CAnimGraphDoc_StateMachine* machine = GetStateMachine();
    const Reflection::Object* holder = machine ? &machine->GetHolder() : nullptr;
    std::vector<std::string> conditions; // in their order, which is that of the messages
    for (const CSmartPtr<CAnimGraphDoc_StateTransition>& transition : m_transitions) {
        // Null and disabled transitions get an entry too, so that positions here match those in
        // m_transitionIndices. The reference is good only until the next entry is added, which is
        // in the next round.
        std::string& text = conditions.emplace_back("false");
        if (!transition || !transition->IsEnabled()) continue;
        // One that leads nowhere would keep those after it from being taken.
        const int destination = machine ? machine->GetStateIndex(transition->m_destState) : -1;
        if (destination < 0)
            context.Warning(holder,
                            "The transition %s is never taken, since the state that it leads to doesn't exist",
                            transition->GetDisplayName().Get());
        // The last state that can be reached has index 254, as 255 means none. Compile reports a
        // machine with too many states, so there is no message here.
        if (destination < 0 || destination >= kNoState) continue;
        text = transition->m_conditionList.BuildExpression(context, transition.Get());
        // All transitions of the state are one script, which has to be valid for the others' sake.
        CGenericExprProgram program;
        // The compiled program is thrown away; what counts is whether the text compiles on its
        // own.
        std::string error;
        if (context.GetScriptCompiler().Compile(text, &program, &error)) continue;
        context.Error(holder,
                      "The transition %s is never taken, since its conditions can't be compiled: %s",
                      transition->GetDisplayName().Get(),
                      error.c_str());
        // The transition keeps its position, so the numbers of those after it don't change.
        text = "false";
    }
    // Each lies in the parentheses of those before it, and expressions can't nest deeper than 500.
    constexpr size_t kMaxTransitions = 400;
    if (conditions.size() > kMaxTransitions) {
        context.Error(holder,
                      "State %s has %i transitions, of which only the first %i can be taken",
                      m_name.Get(),
                      int(conditions.size()),
                      int(kMaxTransitions));
        // The first ones stay, as they are tested first. Of 450 transitions, those from 0 to 399
        // remain in the script.
        conditions.resize(kMaxTransitions);
    }
    std::string text = "-1";
    // Working from the last to the first puts the first transition outermost, so the earliest one
    // that holds wins. The conditions "a", "false" and "c" give "a ? 0 : (false ? 1 : (c ? 2 :
    // (-1)))", and -1 is the result when none holds. The conditions need no parentheses, since &&
    // binds more strongly than the choice.
    for (size_t i = conditions.size(); i-- > 0;) text = conditions[i] + " ? " + std::to_string(i) + " : (" + text + ")";
    return text;
}

static CStateActionUpdater CompileAction(const CStateAction& action, CAnimGraphDoc_CompileContext& context,
                                         const Reflection::Object& holder) {
    CStateActionUpdater compiled;
    compiled.m_eBehavior = action.m_eBehavior;
    // An entry without an action still compiles, to one with a behaviour and no action. The cast
    // below then gives null as well.
    if (action.m_pAction) compiled.m_pAction = action.m_pAction->Compile(context, holder);
    auto* tag = dynamic_cast<CEmitTagActionUpdater*>(compiled.m_pAction.Get());
    // Whether a tag lasts depends on the behaviour of the entry, which the action inside doesn't
    // hold, so it is set here after the action is compiled. Only tags that are active while the
    // state is current have a duration.
    if (tag) tag->m_bIsZeroDuration = action.m_eBehavior != StateActionBehavior::STATETAGBEHAVIOR_ACTIVE_WHILE_CURRENT;
    return compiled;
}

void CAnimGraphDoc_StateMachine::Compile(CAnimGraphDoc_CompileContext& context,
                                         CAnimStateMachineUpdater& updater) const {
    const Reflection::Object& holder = GetHolder();
    const auto startStates =
        std::ranges::count_if(m_states, [](const auto& state) { return state && state->m_bIsStartState; });
    // None of these errors stops the work, so the rest of the machine is still compiled and its
    // own errors are reported too.
    if (startStates == 0) context.Error(&holder, "State Machine missing a start state");
    if (startStates > 1) context.Error(&holder, "State Machine has more than one start state");
    if (m_states.Count() > kNoState)
        context.Error(
            &holder, "State Machine has %i states, of which only %i can be reached", m_states.Count(), kNoState);

    for (int i = 0; i < m_states.Count(); ++i) {
        // A null state gets an empty entry, as the indices that transitions and scripts use count
        // it. Leaving it out would shift every state behind it.
        CStateUpdateData& compiled = updater.m_states.emplace_back();
        if (!m_states[i]) continue;
        const CAnimGraphDoc_State& state = *m_states[i];
        compiled.m_name = state.m_name;
        compiled.m_stateID = state.m_stateID;
        compiled.m_bIsStartState = state.m_bIsStartState;
        compiled.m_bIsEndState = state.m_bIsEndtState;
        compiled.m_bIsPassthrough = state.m_bIsPassthrough;
        // The first start state wins. This relies on the updater coming in with a negative index,
        // which remains if there is no start state.
        if (state.m_bIsStartState && updater.m_startStateIndex < 0) updater.m_startStateIndex = i;
        for (const CStateAction& action : state.m_actions)
            compiled.m_actions.push_back(CompileAction(action, context, holder));
        for (const CSmartPtr<CAnimGraphDoc_StateTransition>& transition : state.m_transitions) {
            const int destination = transition ? GetStateIndex(transition->m_destState) : -1;
            // The transitions of all states share one array, and the index is taken just before
            // the entry is added. If the first state has two transitions and the second three, the
            // second gets 2, 3 and 4.
            compiled.m_transitionIndices.push_back(updater.m_transitions.Count());
            CTransitionUpdateData& data = updater.m_transitions.emplace_back();
            // Indices are capped before they are cut to a byte. State 300 becomes 255, which is no
            // state, where a plain cast would make it 44, a different state.
            data.m_srcStateIndex = uint8_t(std::min(i, kNoState));
            // A destination that doesn't exist gets the same 255 as one that is out of reach.
            data.m_destStateIndex = uint8_t(destination < 0 ? kNoState : std::min(destination, kNoState));
            // A null transition takes up an entry as well, marked as disabled, to keep the
            // positions in step with the script.
            data.m_bDisabled = !transition || transition->m_bDisabled;
        }
        // The script's result counts within this state's m_transitionIndices, not in the shared
        // array. A state without transitions has nothing to choose from and gets no script.
        if (!state.m_transitions.IsEmpty())
            compiled.m_hScript = context.AddScriptCode(
                holder, AnimScriptType::ANIMSCRIPT_FUSE_STATEMACHINE, state.BuildTransitionExpression(context));
    }
}
