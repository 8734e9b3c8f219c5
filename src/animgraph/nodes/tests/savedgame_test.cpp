// What comes back from outside: a game that is loaded goes on as if it had never been left, though the clock is another
// one, and damaged recordings do no harm.

#include "animgraph/components/dampedvalue.h"
#include "animgraph/components/pathmotor.h"
#include "animgraph/components/slope.h"
#include "animgraph/debug/debugreplay.h"
#include "animgraph/footlock/footlocknode.h"
#include "animgraph/look.h"
#include "animgraph/movement/movement.h"
#include "animgraph/nodes/aimmatrix.h"
#include "animgraph/nodes/blend.h"
#include "animgraph/nodes/blend2d.h"
#include "animgraph/nodes/choice.h"
#include "animgraph/nodes/choreo.h"
#include "animgraph/nodes/directionalblend.h"
#include "animgraph/nodes/directplayback.h"
#include "animgraph/nodes/followpath.h"
#include "animgraph/nodes/footadjustment.h"
#include "animgraph/nodes/footpinning.h"
#include "animgraph/nodes/hitreact.h"
#include "animgraph/nodes/inputstream.h"
#include "animgraph/nodes/jigglebone.h"
#include "animgraph/nodes/leanmatrix.h"
#include "animgraph/nodes/lookat.h"
#include "animgraph/nodes/mover.h"
#include "animgraph/nodes/selector.h"
#include "animgraph/nodes/sequence.h"
#include "animgraph/nodes/speedscale.h"
#include "animgraph/nodes/stopatgoal.h"
#include "animgraph/nodes/turnhelper.h"
#include "animgraph/nodes/waypointhelper.h"
#include "animgraph/statemachine/statemachinenode.h"
#include "morv0/random.h"
#include "nodetest.h"
#include "standin/savedgame.h"

namespace {

// A character with one leg, in slow motion. The switch is thrown shortly before the game is saved.
struct SavedGameTest : NodeTest {
    // Things are found by number later, so their order counts: parameter 1 is change, sequences 0
    // to 7 are loops with heights from 0 to 70, sequence 8 is the gesture, and component 0 is the
    // movement.
    SavedGameTest() {
        // Far from the 10 at which loaded games go on, so a time saved without regard to the clock
        // would be off by almost 1000 seconds.
        time = 1000;
        slow = AddParameter(new CFloatAnimParameter);
        change = AddParameter(new CBoolAnimParameter);
        auto* parameter = new CFloatAnimParameter;
        // Widened so that the 70 the tests set, which serves as an angle, a blend value or a
        // position, is not clamped.
        parameter->m_fMinValue = -1000;
        parameter->m_fMaxValue = 1000;
        value = AddParameter(parameter);
        target = AddParameter(new CVectorAnimParameter);
        for (int i = 0; i < 8; ++i) AddSequence("clip", 10.0f * float(i), 0.7f, true).motion = {10, float(i), 0, 30};
        AddSequence("gesture", 50, 2).fade = 0.4f;

        GrowLeg();
        graph->m_pStaticPoseCache = new CStaticPoseCache;
        // Nine poses for the aim and lean matrices, 9 apart in height, so that a different mix of
        // them shows.
        for (int i = 0; i < 9; ++i)
            graph->m_pStaticPoseCache->m_poses.emplace_back().m_transforms = {CTransform{{0, 0, float(i) * 9}, 1, {}}};

        movement = new CMovementComponentUpdater;
        movement->m_movementModes.emplace_back().m_flSpeed = 10;
        CSmartPtr<CDampedPathAnimMotorUpdater> motor(new CDampedPathAnimMotorUpdater);
        motor->m_bDefault = true;
        movement->m_motors.push_back(motor);
        auto* damped = new CDampedValueComponentUpdater;
        damped->m_items.resize(1);
        damped->m_items[0] = {
            .m_damping = kSlowly, .m_hParamIn = value, .m_hParamOut = AddParameter(new CFloatAnimParameter)};
        // These run under each of the cases, so their state goes through every recording as well.
        // The movement has to come first because SetPath takes component 0.
        for (CAnimComponentUpdater* component : std::initializer_list<CAnimComponentUpdater*>{
                 movement, damped, new CLookComponentUpdater, new CSlopeComponentUpdater}) {
            component->m_bStartEnabled = true;
            component->m_id = AnimComponentID(graph->m_components.Count());
            graph->m_components.push_back(CSmartPtr<CAnimComponentUpdater>(component));
        }
    }
    // The loops and the node above them become nodes 0, 1 and 2. Loops 1 and 7 are far apart in
    // height, so a blend that stands at the wrong point is easy to see.
    template <class Node> Node& AddAboveTwo() {
        auto &first = AddLoop(1), &second = AddLoop(7);
        Node& node = Add<Node>();
        if constexpr (requires { node.m_children; }) node.m_children = {ChildOf(first), ChildOf(second)};
        return node;
    }
    // The loop becomes node 0 and the new node 1, which the foot pinning case relies on when it
    // takes m_nodes[1].
    template <class Node> Node& AddAboveOne() {
        auto& child = AddLoop(1);
        Node& node = Add<Node>();
        node.m_pChildNode = ChildOf(child);
        return node;
    }
    // The path goes straight along x, then turns by a right angle and goes as far along y. It
    // belongs to the running instance and not to the graph, so cases set it when they act, not
    // when they build.
    void SetPath(float length) {
        const PathPoint points[] = {{{length, 0, 0}, 5}, {{length, length, 0}, 5}};
        static_cast<CMovementComponentInstance*>(GetInstance().GetComponentManager().GetComponent(0))
            ->GetPath()
            .SetPath(points);
    }
    // One bone, 3, serves as both ankle and target. The toe lies 3 ahead of it and the heel 1
    // behind, which makes the foot 4 long.
    static FootFixedData_t GetFoot() {
        FootFixedData_t foot;
        foot.m_vToeOffset = {3, 0, -1};
        foot.m_vHeelOffset = {-1, 0, -1};
        foot.m_nTargetBoneIndex = foot.m_nAnkleBoneIndex = 3;
        foot.m_nIKAnchorBoneIndex = 1;
        foot.m_ikChainIndex = foot.m_nFootIndex = 0;
        foot.m_flMaxIKLength = 19.5f;
        return foot;
    }
    // The tested node is the last but one, because Play puts the speed scale above it. While a
    // case is still being built, this would find a different node.
    template <class Instance> Instance& Game() {
        return *static_cast<Instance*>(GetInstance().GetNodeInstance(graph->m_nodes.Count() - 2));
    }

    // Slow enough to be under way when the game is saved: from 0 to 70 at 20 a second takes 3.5
    // seconds, and Play goes on for 0.625 after the change.
    static constexpr CAnimInputDamping kSlowly{.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 20};
    CMovementComponentUpdater* movement;
    CAnimParamHandle slow, change, value, target;
};

// What one sees of a character.
struct Look {
    std::vector<Vector> bones; // in the model
    CRootMotion motion;
};
// The root motion is brought up to date first, since the settings it is read from would otherwise
// still hold an earlier one. The bones are taken in the model, so an error in a parent shows in
// its children too.
Look LookAt(CAnimationGraphInstance& instance) {
    Look look;
    instance.UpdateRootMotion();
    const CSmartPtr<CAnimPose> pose = instance.GetPose({});
    for (int i = 0; i < pose->GetBoneCount(); ++i) look.bones.push_back(pose->GetModelSpaceTransform(i).position);
    look.motion = instance.GetSettings().m_rootMotion;
    return look;
}

// One kind of node to be tried. build adds it to the graph before the first update and must leave
// it as the last node, because Play puts the speed scale above that one. act does what a change of
// parameters can't, such as starting a gesture or setting a path.
struct Case {
    const char* name;
    void (*build)(SavedGameTest&);
    void (*act)(SavedGameTest&) = [](SavedGameTest&) {}; // when the switch is thrown
};

const Case kCases[] = {
    {"sequence", [](SavedGameTest& test) { test.AddLoop(2); }},
    {"selector",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveTwo<CSelectorUpdateNode>();
         node.m_flBlendTime.m_constValue = 0.5f;
         node.m_hParameter = test.change;
     }},
    {"choice",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveTwo<CChoiceUpdateNode>();
         node.m_weights = {0.5f, 0.5f};
         // Taking the children in turn leaves nothing to chance, so two instances choose alike. A
         // loop of 0.7 seconds takes 2.8 at a quarter of the speed, so a change falls within the
         // 3.125 seconds that are compared.
         node.m_choiceMethod = ChoiceMethod::Iterate;
         node.m_choiceChangeMethod = ChoiceChangeMethod::OnCycleEnd;
         node.m_blendTime = 0.5f;
     }},
    {"blend",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveTwo<CBlendUpdateNode>();
         node.m_sortedOrder = {0, 1};
         node.m_targetValues = {0, 100};
         node.m_paramIndex = test.value;
         node.m_bSyncCycles = node.m_bLoop = true;
         node.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 20};
     }},
    {"2D blend",
     [](SavedGameTest& test) {
         auto& node = test.Add<CBlend2DUpdateNode>();
         for (int i = 0; i < 3; ++i) {
             BlendItem_t item;
             item.m_hSequence = i;
             item.m_flDuration = 0.7f;
             // The items lie at (0, 0), (50, 50) and (100, 0). With the same parameter for x and y
             // the point moves along the diagonal, and at (70, 70) it is outside their triangle.
             item.m_vPos = {float(i) * 50, float(i % 2) * 50};
             node.m_items.push_back(item);
         }
         node.m_paramX = node.m_paramY = test.value;
         node.m_bLoop = true;
         node.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 20};
     }},
    {"directional blend",
     [](SavedGameTest& test) {
         auto& node = test.Add<CDirectionalBlendUpdateNode>();
         // Eight directions are 45 degrees apart, so the 70 that Play sets falls between two of
         // them and more than one sequence takes part.
         for (int i = 0; i < 8; ++i) node.m_hSequences[i] = i;
         node.m_paramIndex = test.value;
         node.m_duration = 0.7f;
         node.m_bLoop = true;
         node.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 20};
     }},
    {"direct playback",
     [](SavedGameTest& test) {
         auto& child = test.AddLoop(0);
         test.Add<CDirectPlaybackUpdateNode>().m_pChildNode = ChildOf(child);
     },
     [](SavedGameTest& test) {
         // Sequence 8 is the gesture. Its fade of 0.4 seconds lasts 1.6 at a quarter of the speed,
         // so the game is saved in the middle of it.
         static_cast<CDirectPlaybackAnimNodeInstance*>(test.GetInstance().GetNodeInstance(1))->PlaySequence(8);
     }},
    {"turn helper",
     [](SavedGameTest& test) {
         auto& child = test.AddLoop(0);
         auto& node = test.Add<CTurnHelperUpdateNode>();
         node.m_pChildNode = ChildOf(child);
         node.m_bMatchChildDuration = false;
         // Shorter than the 0.78 seconds that Play lets pass before the switch, so the turn would
         // be over by then. The Reset below begins it again, and it is under way when the game is
         // saved.
         node.m_turnDuration = 0.6f;
         node.m_bUseManualTurnOffset = true;
         node.m_manualTurnOffset = 90;
     },
     [](SavedGameTest& test) { test.graph->m_nodes[1]->Reset(test.Context(), 0); }},
    {"foot adjustment",
     [](SavedGameTest& test) {
         auto& child = test.AddLoop(0);
         auto& node = test.Add<CFootAdjustmentUpdateNode>();
         node.m_pChildNode = ChildOf(child);
         node.m_facingTarget = test.value;
         // With both limits the same, the turn takes 0.8 seconds whatever its angle is.
         node.m_flTurnTimeMin = node.m_flTurnTimeMax = 0.8f;
     },
     [](SavedGameTest& test) { test.graph->m_nodes[1]->Reset(test.Context(), 0); }},
    {"gestures",
     [](SavedGameTest& test) { test.AddAboveOne<CChoreoUpdateNode>(); },
     [](SavedGameTest& test) {
         auto& game = test.Game<CChoreoAnimNodeInstance>();
         game.AddLayer(8, 0);
         game.SetLayerCycles(0, 0.5f, 0.5f);
         game.AddLayer(3, 1);
         // One layer plays on while the other is being removed, so both kinds are in the
         // recording.
         game.KillLayer(1, 1, 0.5f);
     }},
    {"mover",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveOne<CMoverUpdateNode>();
         node.m_damping = test.kSlowly;
         node.m_facingTarget = AnimValueSource::Parameter;
         node.m_hTurnToFaceParam = test.value;
         node.m_bApplyRotation = node.m_bOrientMovement = true;
     }},
    {"way-point helper",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveOne<CWayPointHelperUpdateNode>();
         node.m_flEndCycle = 1;
         node.m_bPreventUndershoot = true;
     },
     [](SavedGameTest& test) { test.SetPath(40); }},
    {"path",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveOne<CFollowPathUpdateNode>();
         node.m_turnDamping = test.kSlowly;
         node.m_bTurnToFace = node.m_bScaleSpeed = true;
     },
     [](SavedGameTest& test) { test.SetPath(40); }},
    {"stop at goal",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveOne<CStopAtGoalUpdateNode>();
         // With a path of 40 and 40, the goal is 80 away along the path and about 57 in a straight
         // line. Both lie between the two radii, where the speed is being adjusted.
         node.m_flOuterRadius = 100;
         node.m_flInnerRadius = 20;
         node.m_flMinScale = 0.5f;
         node.m_flMaxScale = 2;
         node.m_damping = test.kSlowly;
     },
     [](SavedGameTest& test) { test.SetPath(40); }},
    {"foot lock",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveOne<CFootLockUpdateNode>();
         node.m_opFixedSettings.m_footInfo = {test.GetFoot()};
         node.m_footSettings.resize(1);
         node.m_footSettings[0].m_nFootIndex = 0;
         // From the heel at -1 to the toe at 3, as in GetFoot.
         node.m_footSettings[0].m_flFootBaseLength = 4;
         node.m_flBlendTime = 1;
         node.m_bEnableRootHeightDamping = true;
         node.m_rootHeightDamping = test.kSlowly;
         // Well above the 8 by which the character drops when the case acts, so the limit doesn't
         // cut the damping short.
         node.m_flMaxRootHeightOffset = 50;
     },
     [](SavedGameTest& test) {
         // The character is suddenly elsewhere and lower, which leaves the foot behind and gives
         // the damping of the root's height something to do.
         test.place.position = {3, 2, -8};
     }},
    {"foot pinning",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveOne<CFootPinningUpdateNode>();
         node.m_poseOpFixedData.m_footInfo = {test.GetFoot()};
         node.m_poseOpFixedData.m_flBlendTime = 1;
         node.m_eTimingSource = FootPinningTimingSource::Parameter;
         auto* isPinned = new CBoolAnimParameter;
         // Pinned from the start, so the foot has a place to be released from when the case acts.
         isPinned->m_bDefaultValue = true;
         node.m_params = {test.AddParameter(isPinned)};
     },
     [](SavedGameTest& test) { // the foot follows the character
         test.place.position = {3, 0, 0};
         // The parameter belongs to this node alone, so it is reached through the node, which is
         // number 1 above its loop. The blend back takes a second and is not over when the game is
         // saved.
         test.SetParameter(static_cast<CFootPinningUpdateNode&>(*test.graph->m_nodes[1]).m_params[0], false);
     }},
    {"jiggle bone",
     [](SavedGameTest& test) {
         test.AddAboveOne<CJiggleBoneUpdateNode>().m_opFixedData.m_boneSettings = {
             {1, 3, 0.02f, 0.01f, {9, 9, 9}, {-9, -9, -9}, JiggleBoneSimSpace::SimSpace_World}};
     }},
    {"hit",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveOne<CHitReactUpdateNode>();
         node.m_opFixedSettings.m_nEffectedBoneCount = 2;
         node.m_opFixedSettings.m_flMinImpactForce = 50;
         node.m_opFixedSettings.m_flSpringStrength = 3;
         node.m_opFixedSettings.m_flPropagationScale = 1;
         // The switch itself is the hit. The strength comes from slow, which Play sets to 0.25,
         // far below the minimum force of 50.
         node.m_triggerParam = test.change;
         node.m_flMinDelayBetweenHits = 2;
         node.m_hitBoneParam = test.AddParameter(new CIntAnimParameter);
         // The parameter was added on the line before, so it is the last in the list. A later
         // AddParameter in between would give the default to another one.
         static_cast<CIntAnimParameter&>(*test.graph->m_pParamListUpdater->m_parameters.back()).m_defaultValue = 2;
         node.m_hitOffsetParam = node.m_hitDirectionParam = test.target;
         node.m_hitStrengthParam = test.slow;
     }},
    {"look at",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveOne<CLookAtUpdateNode>();
         node.m_opFixedSettings.m_attachment = CAnimAttachment(2, Vector());
         node.m_opFixedSettings.m_bones = {{1, 1}, {2, 0.5f}};
         node.m_opFixedSettings.m_damping = test.kSlowly;
         node.m_target = AnimVectorSource::VectorParameter;
         node.m_paramIndex = test.target;
     }},
    {"aim matrix",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveOne<CAimMatrixUpdateNode>();
         // The target goes from (1, 0, 0) to (30, 40, 5), which turns the aim by about 53 degrees
         // to the left and some 6 up. The damping spreads that over many updates.
         node.m_paramIndex = test.target;
         node.m_opFixedSettings.m_attachment = CAnimAttachment(CAnimAttachment::kModel, {});
         node.m_opFixedSettings.m_damping = test.kSlowly;
         for (int i = 0; i < 9; ++i)
             node.m_opFixedSettings.m_poseCacheHandles[i] = {uint16_t(i), PoseType_t::POSETYPE_STATIC};
     }},
    {"lean matrix",
     [](SavedGameTest& test) {
         auto& node = test.Add<CLeanMatrixUpdateNode>();
         for (int i = 0; i < 9; ++i) node.m_poses[i] = {uint16_t(i), PoseType_t::POSETYPE_STATIC};
         node.m_paramIndex = test.target;
         node.m_blendSource = AnimVectorSource::VectorParameter;
         node.m_verticalAxis = {1, 0, 0};
         node.m_horizontalAxis = {0, 1, 0};
         // The target of (30, 40, 5) has 30 of these 50 along the vertical axis and 40 along the
         // horizontal one, so the lean goes to 0.6 and 0.8, between the poses.
         node.m_flMaxValue = 50;
         node.m_damping = test.kSlowly;
     }},
    {"state machine",
     [](SavedGameTest& test) {
         auto &first = test.AddLoop(1), &second = test.AddLoop(7);
         auto& node = test.Add<CStateMachineUpdateNode>();
         test.graph->m_scriptManager = new CAnimScriptManager;
         // The script gives the index of the transition to take, or -1 to stay.
         test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = "changed ? 0 : -1";
         // Parameter 1 is change. The script finds it by name, so the name here and the one in the
         // code have to be the same.
         test.graph->m_pParamListUpdater->m_parameters[1]->m_name = "changed";
         node.m_stateMachine.m_startStateIndex = 0;
         node.m_stateMachine.m_transitions = {{0, 1, 0}};
         node.m_stateMachine.m_states.resize(2);
         for (int i = 0; i < 2; ++i) {
             node.m_stateMachine.m_states[i].m_stateID = AnimStateID(100 + i);
             node.m_stateData.emplace_back().m_pChild = ChildOf(i == 0 ? first : second);
         }
         // State 0 alone has a script and a transition, so the machine goes over to state 1 once
         // and stays there. The blend of 0.5 seconds takes 2 at a quarter of the speed and is
         // saved halfway.
         node.m_stateMachine.m_states[0].m_hScript = AnimScriptHandle(0);
         node.m_stateMachine.m_states[0].m_transitionIndices = {0};
         node.m_transitionData.emplace_back().m_blendDuration.m_constValue = 0.5f;
     }},
};

// Updates both instances side by side, each by its own clock: test keeps its time, and loaded goes
// on from the given one. 100 steps of 1/32 second make 0.78 seconds of animation in slow motion,
// more than a loop of 0.7. Both get the same place, so any difference comes from their state.
void ExpectSameFuture(SavedGameTest& test, CAnimationGraphInstance& loaded, float time, float step) {
    Look first = LookAt(test.GetInstance());
    bool hasMoved = false;
    for (int i = 0; i < 100; ++i) {
        SCOPED_TRACE(i);
        test.Update(step);
        loaded.Update(test.place, time, time + step);
        time += step;
        const Look expected = LookAt(test.GetInstance()), found = LookAt(loaded);
        for (size_t bone = 0; bone < expected.bones.size(); ++bone) {
            // A NaN fails here too, since no comparison with it is true.
            ASSERT_LT((found.bones[bone] - expected.bones[bone]).Length(), 0.02f) << "bone " << bone;
            hasMoved = hasMoved || (first.bones[bone] - expected.bones[bone]).Length() > 0.1f;
        }
        ASSERT_NEAR(found.motion.m_deltaTransform.x, expected.motion.m_deltaTransform.x, 0.01f);
        ASSERT_NEAR(found.motion.m_deltaTransform.yaw, expected.motion.m_deltaTransform.yaw, 0.05f);
    }
    // Two characters that both stand still would agree as well. Some bone has to move by more than
    // 0.1, five times the tolerance, or the case proves nothing.
    EXPECT_TRUE(hasMoved) << "something happens";
}

constexpr float kStep = 1 / 32.0f; // exact on both clocks

// Until shortly after the switch was thrown.
void Play(SavedGameTest& test, const Case& c) {
    c.build(test);
    // Taken before the speed scale is added, because that becomes the last node itself.
    const CAnimUpdateNodeRef node = ChildOf(*test.graph->m_nodes.back());
    auto& scale = test.Add<CSpeedScaleUpdateNode>();
    scale.m_pChildNode = node;
    scale.m_paramIndex = test.slow;
    test.SetParameter(test.slow, 0.25f);
    test.SetParameter(test.target, Vector(1, 0, 0));
    // The pose is asked for after each update, so that what is carried from one pose to the next
    // moves on too. The 100 steps are 3.125 seconds, or 0.78 in slow motion.
    for (int i = 0; i < 100; ++i) test.Update(kStep), test.GetHeight();
    test.SetParameter(test.change, true);
    test.SetParameter(test.value, 70.0f);
    test.SetParameter(test.target, Vector(30, 40, 5));
    // Comes after the parameters are set and the speed scale is in place, since Game counts nodes
    // from the end.
    c.act(test);
    for (int i = 0; i < 20; ++i) test.Update(kStep), test.GetHeight();
}

} // namespace

TEST(SavedGame, GoesOnUnderAnotherClock) {
    for (const Case& c : kCases)
        for (float startTime : {10, 0}) { // with the first update, all know what time it is
            SCOPED_TRACE(c.name);
            SavedGameTest test;
            Play(test, c);
            test.params.m_flStartTime = startTime;
            // A new instance of the same graph that has never been updated, so whatever it knows
            // of the past comes out of the recording.
            CSmartPtr<CAnimationGraphInstance> loaded = test.binding.CreateInstance(test.params);
            SavedGame game;
            // The old clock is noted before anything is saved, and Load names the new one before
            // anything is restored. Times that nodes remember can then be moved from about 1003.75
            // to 10.
            game.m_flTime = test.time;
            test.GetInstance().SaveDebugSnapshot(game);
            game.Load(10);
            loaded->RestoreDebugSnapshot(game);
            ExpectSameFuture(test, *loaded, 10, kStep);
        }
}

// What has not played when the game is saved begins in the same update.
TEST(SavedGame, KnowsWhatHasNotPlayedYet) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        SavedGameTest test;
        c.build(test);
        // One update, and no speed scale on top. The act functions are left out here, so Game is
        // not used, and what happens afterwards comes from the parameters.
        test.Update(kStep), test.GetHeight();
        test.params.m_flStartTime = 10;
        CSmartPtr<CAnimationGraphInstance> loaded = test.binding.CreateInstance(test.params);
        SavedGame game;
        game.m_flTime = test.time;
        test.GetInstance().SaveDebugSnapshot(game);
        game.Load(10);
        loaded->RestoreDebugSnapshot(game);
        for (CAnimationGraphInstance* each : {&test.GetInstance(), loaded.Get()}) {
            const CAnimParameterManagerUpdater& parameters = *test.graph->m_pParamListUpdater;
            // Set through each context, because the parameters' values belong to an instance and
            // both have to see the same change before their next update.
            parameters.SetValue(each->GetContext(), test.change, true);
            parameters.SetValue(each->GetContext(), test.value, 70.0f);
            parameters.SetValue(each->GetContext(), test.target, Vector(30, 40, 5));
        }
        ExpectSameFuture(test, *loaded, 10, kStep);
    }
}

namespace {

// Half a minute in which the character doesn't go on by itself, after its last updates were recorded.
struct Break {
    const char* name;
    void (*leave)(SavedGameTest& test, CAnimGraphDebugReplay& replay);
    // The part of the break that counts as played. A single update of 30 seconds takes the
    // character just 0.1 further; the other breaks take it nowhere.
    float played = 0; // of it
};

// 300 updates of 0.1 seconds make up the half minute. The poses are asked for as well, so that a
// replay shows its frames.
void Wait(SavedGameTest& test) {
    for (int i = 0; i < 300; ++i) test.Update(0.1f), test.GetHeight();
}

const Break kBreaks[] = {
    {"nobody updates it", [](SavedGameTest& test, CAnimGraphDebugReplay&) { test.time += 30; }},
    {"one update covers it", [](SavedGameTest& test, CAnimGraphDebugReplay&) { test.Update(30); }, 0.1f},
    {"the clock starts anew", [](SavedGameTest& test, CAnimGraphDebugReplay&) { test.time = 10; }},
    {"a recording plays",
     [](SavedGameTest& test, CAnimGraphDebugReplay&) {
         // While the recording plays, the updates of Wait must leave the character's own state
         // alone, because its twin gets none of them.
         test.GetInstance().GetDemoManager().StartPlayback();
         Wait(test);
         test.GetInstance().GetDemoManager().StopPlayback();
     }},
    {"a replay is taken away while it shows the last frame",
     [](SavedGameTest& test, CAnimGraphDebugReplay& replay) {
         // Paused before it starts, so it keeps showing one frame until it is taken away in the
         // middle of playback.
         replay.SetPaused(true);
         replay.StartPlayback();
         Wait(test);
         test.GetInstance().SetDebugReplay(nullptr);
     }},
    {"a replay ends",
     [](SavedGameTest& test, CAnimGraphDebugReplay& replay) {
         replay.StartPlayback();
         Wait(test);
         replay.StopPlayback();
     }},
    {"all frames are shown at once",
     [](SavedGameTest& test, CAnimGraphDebugReplay& replay) {
         struct : IAnimReplayProgress {
             void OnBegin() override {}
             void OnEnd() override {}
             void OnFrame(int) override {}
         } progress;
         // Given a progress object, the replay goes through its frames within this call. The
         // object just fills the interface and lives no longer than this function.
         test.GetInstance().SetDebugReplay(&replay, &progress);
         test.time += 30;
     }},
    {"a frame is repeated",
     [](SavedGameTest& test, CAnimGraphDebugReplay& replay) {
         replay.RequestFrameResimulation();
         // The update that does the requested frame over again. It must not take the character
         // further, as the twin doesn't get it.
         test.Update(), test.GetHeight();
         test.time += 30;
     }},
};

} // namespace

TEST(Break, CharactersGoOnFromWhereTheyWere) {
    for (const Break& pause : kBreaks)
        for (const Case& c : kCases) {
            SCOPED_TRACE(std::string(pause.name) + ": " + c.name);
            SavedGameTest test;
            Play(test, c);
            const CSmartPtr<CAnimGraphDebugReplay> replay(new CAnimGraphDebugReplay);
            test.GetInstance().SetDebugReplay(replay.Get());
            replay->StartRecording();
            // Three frames for the replay to show. They are recorded before the twin is made, so
            // it starts from the state after the last of them.
            for (int i = 0; i < 3; ++i) test.Update(kStep), test.GetHeight();
            replay->StopRecording();
            // Kept before the break, which may move test.time by 30 seconds or back to 10. The
            // twin stays on the old clock and shows how the character would have gone on.
            float time = test.time;
            const CSmartPtr<CAnimationGraphInstance> twin = test.binding.CreateInstance(test.params);
            ASSERT_TRUE(twin->RestoreInstanceData(test.GetInstance().SaveInstanceData()));
            pause.leave(test, *replay);
            // The order is the same for both: first the part that counts as played, then the
            // hundredth. For test, the first step was already done by leave.
            if (pause.played > 0) { // and a little more, or loops would end right at a step
                twin->Update(test.place, time, time + pause.played);
                time += pause.played;
                test.Update(0.01f);
                twin->Update(test.place, time, time + 0.01f);
                time += 0.01f;
            }
            ExpectSameFuture(test, *twin, time, kStep);
        }
}

// Whatever the numbers are, the character goes on, and has a pose again as soon as it starts anew.
TEST(Replay, SurvivesDamage) {
    // With a fixed seed the same numbers are hit in each run, so a failure can be repeated.
    CUniformRandomStreamImpl random;
    random.SetSeed(1);
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        SavedGameTest test;
        Play(test, c);
        CAnimationGraphInstance& instance = test.GetInstance();
        const std::vector<std::byte> sound = instance.SaveInstanceData();
        for (int recording = 0; recording < 60; ++recording) {
            // A fresh copy each time, so a recording has four damaged places at most. The instance
            // is not renewed, and what an earlier recording did to it may still be there when the
            // next one is restored.
            std::vector<std::byte> damaged = sound;
            for (int i = 0; i < 4; ++i) {
                // Numbers that are none, infinite ones, some so large that squaring them
                // overflows, and harmless ones that look like real data but don't fit the rest.
                const float numbers[] = {NAN, INFINITY, -INFINITY, 3e38f, -1e30f, 1e9f, 0, random.RandomFloat(-9, 9)};
                // Places are whole multiples of four bytes, so a value is replaced entirely. The
                // last one is the size divided by four, minus one, and still lies inside the data.
                const int place = random.RandomInt(0, int(damaged.size() / sizeof(float)) - 1);
                std::memcpy(&damaged[size_t(place) * sizeof(float)], &numbers[random.RandomInt(0, 7)], sizeof(float));
            }
            instance.RestoreInstanceData(damaged, test.time); // false where the graph's mark was hit
            // Nothing is compared here. The updates and poses just have to come to an end, even if
            // the numbers in them make no sense.
            for (int i = 0; i < 3; ++i) test.Update(kStep), LookAt(instance);
        }
        // The undamaged recording has to clear away everything that is left of the 60 damaged
        // ones.
        ASSERT_TRUE(instance.RestoreInstanceData(sound, test.time));
        test.Update(kStep);
        // The squared length is finite only if x, y and z all are. The Look lives on until the
        // loop ends, because the loop refers to one of its members directly.
        for (const Vector& bone : LookAt(instance).bones) EXPECT_TRUE(std::isfinite(bone.LengthSqr()));
    }
}
