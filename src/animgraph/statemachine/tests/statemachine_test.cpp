/*
 * Runs a state machine node over three clips and checks which state it is in, how poses and motion
 * blend, and which actions ran. Machine builds the graph, a test changes what it needs, Start
 * makes the instance, and each Update sets the parameter that the scripts answer with and moves
 * the clock on. Results come from the node, the clips' own records and s_actions, a global log
 * that the constructor empties, so a second Machine wipes what the first one wrote.
 */
#include "testclip.h"

#include "animgraph/nodes/selector.h"
#include "animgraph/nodes/speedscale.h"
#include "animgraph/parameters/parameters.h"
#include "animgraph/statemachine/statemachinenode.h"
#include "standin/savedgame.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;
using testing::FloatNear;
using enum StateActionBehavior;

namespace {

// Writes down what a state does.
std::string s_actions;
class CLogAction final : public CAnimActionUpdater {
public:
    FIELDS(CLogAction)
    FIELD(CUtlString, m_text)
    END_FIELDS
    void Execute(CAnimUpdateContext&) const override { s_actions += m_text; }
};

// Three states with a clip each, and a way from each to every state. The parameter "to" says which way to take.
struct Machine {
    TestGraph test;
    std::vector<CTestClip*> clips;
    CStateMachineUpdateNode* node;
    CSmartPtr<CAnimationGraphInstance> instance;
    CAnimParamHandle toParameter;
    float time = 0;

    // The clips are added first, which gives them the indices 0 to 2 and the machine index 3.
    // Tests that put a node above refer to it by that 3.
    Machine() {
        s_actions.clear();
        for (int i = 0; i < 3; ++i) clips.push_back(&AddTestNode<CTestClip>(test));
        node = &AddTestNode<CStateMachineUpdateNode>(test, "Legs");
        CSmartPtr<CFloatAnimParameter> to(new CFloatAnimParameter);
        to->m_name = "to";
        to->m_fDefaultValue = -1;
        to->m_fMinValue = -1;
        to->m_fMaxValue = 10;
        toParameter = test.AddParameter(to.Get());
        test.graph->m_scriptManager = new CAnimScriptManager;
        test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = "to";
        CAnimStateMachineUpdater& machine = node->m_stateMachine;
        machine.m_startStateIndex = 0;
        for (int i = 0; i < 3; ++i) {
            CStateUpdateData& state = machine.m_states.emplace_back();
            state.m_name = std::string(1, char('A' + i));
            state.m_stateID = AnimStateID(100 + i);
            state.m_hScript = AnimScriptHandle(0);
            node->m_stateData.emplace_back().m_pChild.m_nodeIndex = i;
            // State i gets the transitions 3i to 3i+2, in the order of their targets. An answer of
            // t therefore leads to state t, and the transition from B to C is 1 * 3 + 2 = 5.
            for (int target = 0; target < 3; ++target) {
                state.m_transitionIndices.push_back(machine.m_transitions.Count());
                machine.m_transitions.push_back({uint8_t(i), uint8_t(target), 0});
                // Runs parallel to m_transitions, one entry for each, with a blend of one second.
                node->m_transitionData.emplace_back().m_blendDuration.m_constValue = 1;
            }
            const std::pair<StateActionBehavior, char> actions[] = {{STATETAGBEHAVIOR_FIRE_ON_ENTER, '+'},
                                                                    {STATETAGBEHAVIOR_FIRE_ON_EXIT, '-'},
                                                                    {STATETAGBEHAVIOR_FIRE_ON_ENTER_AND_EXIT, '*'}};
            for (auto [behavior, sign] : actions) {
                CSmartPtr<CLogAction> action(new CLogAction);
                // The braces make a string of these two characters, such as "+A"; with parentheses
                // the sign would be taken as a count.
                action->m_text = std::string{sign, char('A' + i)};
                state.m_actions.push_back({action, behavior});
            }
            state.m_actions.emplace_back(); // of a class that isn't known any more
        }
    }

    CStateNodeTransitionData& Way(int from, int to) { return node->m_transitionData[from * 3 + to]; }
    void Start(AnimGraphInstanceCreateParams_t params = {}) {
        instance = test.Start(params);
        ASSERT_TRUE(instance);
    }
    CAnimUpdateContext& Context() { return instance->GetContext(); }
    int State() { return node->m_stateMachine.GetCurrentStateIndex(Context()); }
    // An update in which every state's script answers `to`.
    void Update(float to = -1, float step = 0.1f) {
        // Set before the update, so that the scripts see the answer in this very one. Without an
        // argument it falls back to -1, which ends the request after one update.
        test.graph->m_pParamListUpdater->SetValue(Context(), toParameter, to);
        instance->Update({}, time, time + step);
        time += step;
    }
    auto Weights() {
        auto weights = node->GetStateWeights(Context());
        return std::vector<float>(weights.begin(), weights.end());
    }
};

auto Are(float a, float b, float c) {
    return ElementsAre(FloatNear(a, 1e-4f), FloatNear(b, 1e-4f), FloatNear(c, 1e-4f));
}

} // namespace

REFLECTED_CLASS(CLogAction, CAnimActionUpdater)

TEST(StateMachine, ScriptsChooseTheWayOutOfAState) {
    // The cases build on each other: each starts in the state that the one before left behind.
    struct Case {
        // Cut towards zero to get the place among the state's ways: 1.9 is way 1 and -0.5 is way
        // 0, while -1 and 3 match none.
        float answer;
        int state;
        const char* actions;
    } cases[] = {
        {-1, 0, ""},
        {1, 1, "-A*A+B*B"},
        {1.9f, 1, "-B*B+B*B"}, // back into the same state, once
        {3, 1, ""},            // there are only three ways
        {-0.5f, 0, "-B*B+A*A"},
    };
    Machine machine;
    machine.Start();
    for (const Case& c : cases) {
        SCOPED_TRACE(c.answer);
        s_actions.clear();
        machine.Update(c.answer);
        EXPECT_EQ(machine.State(), c.state);
        EXPECT_EQ(s_actions, c.actions);
    }
    EXPECT_EQ(machine.node->DescribeState(machine.Context()), "Legs:A");
    // The last change was from B by its way 0, back to A, so the state reported is the one that
    // was left and the slot is the way's place in it.
    int slot = -1, state = -1;
    ASSERT_TRUE(machine.node->m_stateMachine.GetLastTransition(machine.Context(), slot, state));
    EXPECT_EQ(state, 1);
    EXPECT_EQ(slot, 0);
}

TEST(StateMachine, StatesWithoutAWorkingScriptAreNeverLeft) {
    Machine machine;
    machine.test.graph->m_scriptManager->m_scriptInfo[0].m_code = "to +"; // can't be compiled
    machine.Start();
    machine.Update(1);
    EXPECT_EQ(machine.State(), 0);

    Machine damaged;
    damaged.node->m_stateMachine.m_transitions[1].m_destStateIndex = 7;
    damaged.Start();
    damaged.Update(1);
    EXPECT_EQ(damaged.State(), 0) << "there is no state 7";
}

TEST(StateMachine, PassthroughStatesAreLeftInTheSameUpdate) {
    Machine machine;
    machine.test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = "2"; // B always goes on to C
    machine.node->m_stateMachine.m_states[1].m_hScript = AnimScriptHandle(1);
    machine.node->m_stateMachine.m_states[1].m_bIsPassthrough = 1;
    machine.Start();
    machine.Update(1);
    // A to B by the parameter, then B to C by its own script, within one update; B still counts as
    // the previous state.
    EXPECT_EQ(machine.State(), 2);
    EXPECT_EQ(machine.node->m_stateMachine.GetPrevStateIndex(machine.Context()), 1);

    // Two that lead to each other end after a pass for each state.
    Machine loop;
    // A answers 1 and B answers 0, so only a limit on the passes ends the update. With three
    // states it is three, an odd number, which leaves the machine in B.
    loop.test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = "0";
    loop.node->m_stateMachine.m_states[1].m_hScript = AnimScriptHandle(1);
    for (CStateUpdateData& state : loop.node->m_stateMachine.m_states) state.m_bIsPassthrough = 1;
    loop.Start();
    loop.Update(1);
    EXPECT_EQ(loop.State(), 1) << "A to B, to A, to B";
}

TEST(StateMachine, TheNewStateFadesInAlongItsCurve) {
    Machine machine;
    machine.Start();
    machine.Update();
    EXPECT_THAT(machine.Weights(), Are(1, 0, 0));
    EXPECT_EQ(machine.node->GetPoseHandle(machine.Context()), machine.clips[0]->GetPoseHandle(machine.Context()))
        << "one pose isn't blended";
    // The update that starts a transition adds no time to it, so the new state begins at weight 0.
    machine.Update(1);
    EXPECT_THAT(machine.Weights(), Are(1, 0, 0));
    machine.Update(-1, 0.15f);
    machine.Update(-1, 0.1f);
    // The curve is 3t² - 2t³: at t = 0.25 that is 0.1875 - 0.03125 = 0.15625.
    const float quarter = 3 * 0.0625f - 2 * 0.015625f; // a quarter of a second, of one
    EXPECT_THAT(machine.Weights(), Are(1 - quarter, quarter, 0));
    EXPECT_EQ(machine.node->GetPoseHandle(machine.Context()).m_eType, PoseType_t::POSETYPE_DYNAMIC);

    // Back into the state that is still blending out: nothing jumps.
    machine.Update(0, 0);
    // With a step of 0 the weights show the moment of the change itself. A is now the target, yet
    // its share carries on from 0.84375 instead of starting at 0.
    EXPECT_THAT(machine.Weights(), Are(1 - quarter, quarter, 0));
    // A third state takes its share from both.
    machine.Update(2, 0);
    machine.Update(-1, 0.1f);
    // At t = 0.1 the curve gives 0.028. A and B share the other 0.972 in their old ratio: 0.820125
    // and 0.151875.
    const float tenth = 3 * 0.01f - 2 * 0.001f;
    EXPECT_THAT(machine.Weights(), Are((1 - quarter) * (1 - tenth), quarter * (1 - tenth), tenth));
    for (int i = 0; i < 10; ++i) machine.Update();
    EXPECT_THAT(machine.Weights(), Are(0, 0, 1));
}

// Also in a game that was saved and loaded meanwhile.
TEST(StateMachine, BlendsStandStillWhileItDoesNotPlay) {
    for (const bool isLoaded : {false, true}) {
        SCOPED_TRACE(isLoaded);
        Machine machine;
        auto& above = AddTestNode<CSelectorUpdateNode>(machine.test);
        for (int node : {3, 0}) above.m_children.emplace_back().m_nodeIndex = node;
        above.m_hParameter = machine.test.AddParameter(new CBoolAnimParameter);
        machine.Start();
        const auto play = [&](bool isOther) {
            machine.test.graph->m_pParamListUpdater->SetValue(machine.Context(), above.m_hParameter, isOther);
            machine.Update();
        };
        machine.Update(1);
        // Five steps of 0.1 bring the blend to its middle, where the curve gives 3 * 0.25 - 2 *
        // 0.125 = 0.5.
        for (int i = 0; i < 5; ++i) play(false);
        EXPECT_THAT(machine.Weights(), Are(0.5f, 0.5f, 0));
        for (int i = 0; i < 10; ++i) play(true);
        if (isLoaded) machine.instance->RestoreInstanceData(machine.instance->SaveInstanceData());
        // The first update after the break adds no time either; otherwise the weights would have
        // moved past the middle.
        play(false);
        EXPECT_THAT(machine.Weights(), Are(0.5f, 0.5f, 0));
    }
}

TEST(StateMachine, TheNewChildStartsWhereTheTransitionSays) {
    struct Case {
        ResetCycleOption option;
        float cycle;
    } cases[] = {
        {ResetCycleOption::Beginning, 0},
        {ResetCycleOption::SameCycleAsSource, 0.4f},
        {ResetCycleOption::InverseSourceCycle, 0.6f},
        {ResetCycleOption::FixedValue, 0.7f},
        {ResetCycleOption::SameTimeAsSource, 0.2f}, // the new clip takes twice as long
        {ResetCycleOption(7), 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(int(c.option));
        Machine machine;
        // A's clip takes 2 seconds and stands at 0.4, which is 0.8 seconds in; of 4 seconds that
        // is a cycle of 0.2.
        machine.clips[1]->m_duration = 4;
        CStateNodeTransitionData& way = machine.Way(0, 1);
        way.m_bReset = 1;
        way.m_resetCycleOption = uint8_t(c.option);
        way.m_resetCycleValue.m_constValue = 0.7f;
        machine.Start();
        machine.clips[0]->Reset(machine.Context(), 0.4f);
        machine.clips[1]->Reset(machine.Context(), 0.9f);
        machine.Update(1);
        EXPECT_FLOAT_EQ(machine.clips[1]->Seen(*machine.instance).cycle, c.cycle);
    }
}

TEST(StateMachine, CharactersKeepTheirSpeedThroughATransition) {
    Machine machine;
    machine.clips[0]->m_motion = {{10, 0, 0, 0}, {100, 0, 0}};
    machine.clips[1]->m_motion = {{0, 0, 0, 5}, {}};
    machine.clips[1]->m_feet = CFootMotionArray(1);
    machine.Start();
    auto speed = [&] { return machine.node->GetCachedMovementInfo(machine.Context()).m_vVelocityMS.x; };
    machine.Update(1);
    EXPECT_FLOAT_EQ(speed(), 100) << "that of the old state";
    machine.Update(-1, 0.1f);
    // The old speed fades in a straight line, not along the curve of the poses: 100 * (1 - 0.1) =
    // 90, and a step of 90 * 0.1 = 9. The turn comes from the new state at once.
    EXPECT_NEAR(speed(), 90, 1e-3f);
    EXPECT_NEAR(machine.node->GetCachedMovementInfo(machine.Context()).m_deltaTransform.x, 9, 1e-3f);
    EXPECT_FLOAT_EQ(machine.node->GetCachedMovementInfo(machine.Context()).m_deltaTransform.yaw, 5);
    // 90 units a second that fall to 0 in the 0.9 seconds that are left.
    EXPECT_NEAR(machine.node->GetMotionToCycleEnd(machine.Context(), -1).x, 0.5f * 90 * 0.9f, 1e-2f);

    Machine exclusive;
    exclusive.clips[0]->m_motion = machine.clips[0]->m_motion;
    // An exclusive state lets nothing of the old speed in: where the machine above still has 90,
    // this one stands.
    exclusive.node->m_stateData[1].m_bExclusiveRootMotion = 1;
    exclusive.Start();
    exclusive.Update(1);
    exclusive.Update();
    EXPECT_EQ(exclusive.node->GetCachedMovementInfo(exclusive.Context()).m_vVelocityMS, Vector());
}

// What the game moves is as fast in slow motion.
TEST(StateMachine, CharactersAreNotFasterWhenSlowMotionEndsInATransition) {
    Machine machine;
    machine.clips[0]->m_motion = {{10, 0, 0, 0}, {100, 0, 0}};
    auto& slow = AddTestNode<CSpeedScaleUpdateNode>(machine.test);
    slow.m_pChildNode.m_nodeIndex = 3;
    slow.m_paramIndex = machine.test.AddParameter(new CFloatAnimParameter);
    machine.Start();
    for (int i = 0; i < 10; ++i) {
        machine.test.graph->m_pParamListUpdater->SetValue(machine.Context(), slow.m_paramIndex, i < 5 ? 0.05f : 1.0f);
        machine.Update(i == 2 ? 1 : -1);
        const float speed = machine.node->GetCachedMovementInfo(machine.Context()).m_vVelocityMS.x;
        // The clip answers a step of 10 at any scale; divided by the slowed time, 0.1 * 0.05
        // seconds, that would come out as 2000. At most 0.7 of the blend's second has passed at
        // the end, so the speed must still be above 0.
        EXPECT_TRUE(speed > 0 && speed < 100.01f) << speed << " after " << i << " updates";
    }
}

// Nobody has seen the state in between.
TEST(StateMachine, CharactersKeepTheirSpeedThroughPassthroughStates) {
    for (bool hasChild : {false, true}) {
        SCOPED_TRACE(hasChild);
        Machine machine;
        machine.test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = "2"; // B always goes on to C
        machine.node->m_stateMachine.m_states[1].m_hScript = AnimScriptHandle(1);
        machine.node->m_stateMachine.m_states[1].m_bIsPassthrough = 1;
        if (!hasChild) machine.node->m_stateData[1].m_pChild = {};
        // A and C move alike, so a blend between the two keeps the motion as it is, and a gap or
        // jump shows.
        machine.clips[0]->m_motion = machine.clips[2]->m_motion = {{10, 0, 0, 0}, {100, 0, 0}};
        CStateNodeTransitionData& way = machine.Way(1, 2);
        way.m_bReset = 1;
        // The source is B, which was never played, so the cycle has to come from A.
        way.m_resetCycleOption = uint8_t(ResetCycleOption::SameCycleAsSource);
        machine.Start();
        machine.clips[0]->Reset(machine.Context(), 0.4f);
        machine.Update(1);
        EXPECT_EQ(machine.State(), 2);
        EXPECT_FLOAT_EQ(machine.clips[2]->Seen(*machine.instance).cycle, 0.4f);
        for (int i = 0; i < 5; ++i) {
            const CRootMotion motion = machine.node->GetCachedMovementInfo(machine.Context());
            EXPECT_EQ(motion, machine.clips[0]->m_motion) << "after " << i << " updates";
            machine.Update();
        }
    }
}

TEST(StateMachine, NothingIsBlendedOutOfAnEmptyStartState) {
    Machine machine;
    machine.node->m_stateData[0].m_pChild = {};
    machine.clips[1]->m_motion = {{10, 0, 0, 0}, {100, 0, 0}};
    machine.Start();
    for (int i = 0; i < 3; ++i) {
        // With no pose to blend from, B has its full weight from the update that enters it.
        machine.Update(i == 0 ? 1 : -1);
        EXPECT_THAT(machine.Weights(), Are(0, 1, 0));
        EXPECT_EQ(machine.node->GetCachedMovementInfo(machine.Context()), machine.clips[1]->m_motion);
    }
}

TEST(StateMachine, ResetsLeadBackToTheStartState) {
    Machine machine;
    machine.Start();
    machine.Update(1);
    machine.Update();
    machine.Context().SetTimes(machine.time, machine.time);
    s_actions.clear();
    // This update has been through the node, so the reset is ignored. The new ID below stands for
    // the next update; there the first reset counts and the second, with 0.6, changes nothing.
    machine.node->Reset(machine.Context(), 0.5f);
    EXPECT_EQ(machine.State(), 1) << "the update has already been there";
    ++machine.Context().GetSettings().m_updateID;
    machine.node->Reset(machine.Context(), 0.5f);
    machine.node->Reset(machine.Context(), 0.6f);
    EXPECT_EQ(machine.State(), 0);
    EXPECT_THAT(machine.Weights(), Are(1, 0, 0));
    EXPECT_EQ(s_actions, "-B*B+A*A");
    EXPECT_FLOAT_EQ(machine.clips[0]->Seen(*machine.instance).cycle, 0.5f);
}

// A selector plays something else instead.
TEST(StateMachine, LeavesItsStateOnceItHasFadedOut) {
    Machine machine;
    auto& above = AddTestNode<CSelectorUpdateNode>(machine.test);
    for (int node : {3, 0}) above.m_children.emplace_back().m_nodeIndex = node;
    above.m_hParameter = machine.test.AddParameter(new CBoolAnimParameter);
    // B is left in the fourth update of the other child: the first starts the fade and three more
    // make 0.3 seconds, past 0.25.
    above.m_flBlendTime.m_constValue = 0.25f;
    machine.Start();
    std::string heard;
    const auto play = [&](bool isOther) {
        s_actions.clear();
        machine.test.graph->m_pParamListUpdater->SetValue(machine.Context(), above.m_hParameter, isOther);
        machine.Update();
        heard += s_actions + '|';
    };
    play(false);
    machine.Update(1);
    for (bool isOther : {true, true, true, true, true, false, false}) play(isOther);
    // Each bar ends one call of play. B is left in the fifth call and entered again in the
    // seventh, so the machine comes back to B and not to the start state.
    EXPECT_EQ(heard, "||||-B*B||+B*B||");
}

TEST(StateMachine, SavedGamesNameTheState) {
    Machine machine;
    machine.Start();
    machine.Update(2);
    for (int i = 0; i < 5; ++i) machine.Update();
    SavedGame saved;
    machine.instance->SaveDebugSnapshot(saved);

    Machine changed; // the ways have other numbers now
    // C was saved with the ID 102, which state 1 has here. The restored machine is therefore in
    // state 1, with its blend at the same middle.
    std::swap(changed.node->m_stateMachine.m_states[1].m_stateID, changed.node->m_stateMachine.m_states[2].m_stateID);
    changed.Start();
    saved.Load();
    changed.instance->RestoreDebugSnapshot(saved);
    EXPECT_EQ(changed.State(), 1);
    EXPECT_THAT(changed.Weights(), Are(0.5f, 0.5f, 0));

    Machine without;
    without.node->m_stateMachine.m_states[2].m_stateID = AnimStateID(7);
    without.Start();
    saved.Load();
    without.instance->RestoreDebugSnapshot(saved);
    EXPECT_EQ(without.State(), 0);
}

TEST(StateMachine, ClientsFollowTheServer) {
    Machine machine;
    machine.Start({.m_bIsClient = true});
    machine.Context().GetSettings().m_bGraphNetworked = true;
    machine.Update(1);
    EXPECT_EQ(machine.State(), 0) << "only the server decides";
    const auto& vars = machine.test.graph->GetInstanceLayout()->m_NetVars;
    // A's way to C. The callback gets the value as it would come from the server, and the change
    // runs the actions of both states.
    const int32_t transition = 2;
    for (const AnimNetVarInfo& var : vars.GetVars())
        if (var.m_name == "State:m_currentTransitionIndex") var.m_callback(machine.Context(), &transition);
    EXPECT_EQ(machine.State(), 2);
    EXPECT_EQ(s_actions, "-A*A+C*C");
}
