/*
 * Tests the smaller graph components, each in a tiny graph of its own. A test adds components and
 * parameters to the graph first, then reaches the running instance through Game or Update, and at
 * last compares parameters, tags or the instance's answers. Settings that an instance takes in
 * when it is made, such as params, have to be in place before the first of those calls. The script
 * test also puts a host into a global pointer and takes it out again.
 */
#include "animgraph/actions.h"
#include "animgraph/components/actions.h"
#include "animgraph/components/dampedvalue.h"
#include "animgraph/components/demosettings.h"
#include "animgraph/components/lod.h"
#include "animgraph/components/ragdoll.h"
#include "animgraph/components/scripts.h"
#include "animgraph/components/slope.h"
#include "animgraph/components/statemachine.h"
#include "animgraph/debug/debugreplay.h"
#include "animgraph/demo/demomanager.h"
#include "animgraph/look.h"
#include "animgraph/nodes/tests/nodetest.h"
#include "animgraph/vrinput.h"
#include "standin/savedgame.h"

using testing::ElementsAre;

namespace {

// The clip gives the graph a node to play, which the ragdoll test also uses as a child.
struct ComponentTest : NodeTest {
    ComponentTest() { AddClip(0); }
    template <class Component> Component& AddComponent() {
        auto* component = new Component;
        component->m_bStartEnabled = true;
        // The id equals the component's place in the graph: the first gets 0, the second 1. Tests
        // that need equal ids overwrite it afterwards.
        component->m_id = AnimComponentID(graph->m_components.Count());
        // The graph holds the component from here on, so the reference that is returned is good as
        // long as the graph is.
        graph->m_components.push_back(CSmartPtr<CAnimComponentUpdater>(component));
        return *component;
    }
    template <class Instance> Instance& Game(int index = 0) {
        // The cast isn't checked: the index counts components in the order in which they were
        // added, and Instance has to fit the one found there.
        return *static_cast<Instance*>(GetInstance().GetComponentManager().GetComponent(index));
    }
    CAnimParamHandle AddFloat(float value = 0) {
        auto* parameter = new CFloatAnimParameter;
        parameter->m_fDefaultValue = value;
        // The wide range lets negative angles and speeds such as 900 degrees a second through
        // without being cut off.
        parameter->m_fMinValue = -1000, parameter->m_fMaxValue = 1000;
        return AddParameter(parameter);
    }
    float Get(CAnimParamHandle handle) { return Context().GetParameterValue(handle).Get<float>(); }
};

} // namespace

TEST(ActionComponent, RunsItsActionsWhileItIsEnabled) {
    ComponentTest test;
    auto& actions = test.AddComponent<CActionComponentUpdater>();
    // Both get the id 1, so the id alone can't tell them apart and the action needs
    // m_nPlaceAmongSame. They sit at the places 1 and 2 in the graph.
    for (int i = 0; i < 2; ++i) test.AddComponent<CLODComponentUpdater>().m_id = AnimComponentID(1);
    const int tag = test.AddTag();
    auto* emit = new CEmitTagActionUpdater;
    emit->m_nTagIndex = tag;
    auto* disable = new CToggleComponentActionUpdater;
    disable->m_componentID = AnimComponentID(1);
    disable->m_nPlaceAmongSame = 1;
    disable->m_bSetEnabled = false;
    auto* wrong = new CSetParameterActionUpdater;
    wrong->m_hParam = test.AddFloat(3);
    // The action has to leave the parameter at its default of 3 instead of writing NaN into it.
    wrong->m_value = std::nanf("");
    for (CAnimActionUpdater* action : std::initializer_list<CAnimActionUpdater*>{emit, disable, wrong})
        actions.m_actions.push_back(CSmartPtr<CAnimActionUpdater>(action));
    test.Update();
    EXPECT_TRUE(test.IsTagActive(tag));
    EXPECT_TRUE(test.Game<CAnimComponentInstance>(1).IsEnabled());
    EXPECT_FALSE(test.Game<CAnimComponentInstance>(2).IsEnabled()) << "the second with that id";
    EXPECT_EQ(test.Get(wrong->m_hParam), 3) << "no number";
    // Component 0 is the one with the actions. Once it is off, nothing emits the tag again, so the
    // tag ends with the next update.
    test.Game<CAnimComponentInstance>().SetEnabled(false);
    test.Update();
    EXPECT_FALSE(test.IsTagActive(tag));
}

TEST(DampedValueComponent, FollowsItsInputs) {
    ComponentTest test;
    auto& component = test.AddComponent<CDampedValueComponentUpdater>();
    component.m_items.resize(2);
    // A constant speed of 2 a second moves the value by 0.2 in an update of 0.1 seconds. The
    // second item keeps the default damping, and its vector arrives at once.
    component.m_items[0].m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 2};
    component.m_items[0].m_hParamIn = test.AddFloat(5);
    component.m_items[0].m_hParamOut = test.AddFloat();
    component.m_items[1].m_hParamIn = test.AddParameter(new CVectorAnimParameter);
    component.m_items[1].m_hParamOut = test.AddParameter(new CVectorAnimParameter);
    test.SetParameter(component.m_items[0].m_hParamIn, 10.0f);
    test.SetParameter(component.m_items[1].m_hParamIn, Vector(1, 2, 3));
    test.Update(0.1f);
    // The output starts from the input's default, 5, and not from its own default of 0 or from the
    // 10 that was set: 5 + 0.2 = 5.2.
    EXPECT_NEAR(test.Get(component.m_items[0].m_hParamOut), 5.2f, 1e-4f) << "from its default";
    EXPECT_EQ(test.Context().GetParameterValue(component.m_items[1].m_hParamOut).Get<Vector>(), Vector(1, 2, 3));
    SavedGame game;
    test.GetInstance().SaveDebugSnapshot(game);
    // This update takes the value to 5.4, so that the restore has something to undo. Back at 5.2,
    // the next update gives 5.4 again; without the restore it would be 5.6.
    test.Update(0.1f);
    game.Load();
    test.GetInstance().RestoreDebugSnapshot(game);
    test.Update(0.1f);
    EXPECT_NEAR(test.Get(component.m_items[0].m_hParamOut), 5.4f, 1e-3f);
}

TEST(StateMachineComponent, SavedGamesNameTheState) {
    // The saved machine starts in state 1 and the changed one in state 0. Both give their states
    // the ids 10 and 11.
    ComponentTest saved, changed; // which had no way into the state that it began with
    for (ComponentTest* test : {&saved, &changed}) {
        CAnimStateMachineUpdater& machine = test->AddComponent<CStateMachineComponentUpdater>().m_stateMachine;
        machine.m_states.resize(2);
        for (int i = 0; i < 2; ++i) machine.m_states[i].m_stateID = AnimStateID(10 + i);
        machine.m_startStateIndex = test == &saved;
        if (test == &changed) machine.m_transitions = {{0, 1, 0}};
        test->Update();
    }
    SavedGame game;
    saved.GetInstance().SaveDebugSnapshot(game);
    game.Load();
    changed.GetInstance().RestoreDebugSnapshot(game);
    // The changed machine was in state 0 until the snapshot was loaded, so a 1 can come only from
    // the restore.
    EXPECT_EQ(changed.Game<CStateMachineComponentInstance>().GetCurrentStateIndex(), 1);
}

TEST(SlopeComponent, TellsHowTheGroundIsTilted) {
    struct Case {
        Vector normal;
        float yaw; // of the character
        float angle, front, side, heading;
    } cases[] = {{{0, 0, 1}, 0, 0, 0, 0, 0},
                 {{0.6f, 0, 0.8f}, 0, 36.87f, -36.87f, 0, 0},
                 {{0.6f, 0, 0.8f}, 90, 36.87f, 0, -36.87f, -90}};
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        ComponentTest test;
        auto& slope = test.AddComponent<CSlopeComponentUpdater>();
        slope.m_hSlopeAngle = test.AddFloat();
        slope.m_hSlopeAngleFront = test.AddFloat();
        slope.m_hSlopeAngleSide = test.AddFloat();
        slope.m_hSlopeHeading = test.AddFloat();
        test.place.orientation = AxisAngleQuaternion(c.yaw, {0, 0, 1});
        // Twice the length has to make no difference, and the NaN that follows has to leave this
        // normal in place.
        test.Game<CSlopeComponentInstance>().SetSlopeNormal(c.normal * 2);
        test.Game<CSlopeComponentInstance>().SetSlopeNormal({std::nanf(""), 0, 0});
        test.Update();
        // Asks by source and not by handle, so the way through the component's GetFloatValue is
        // tested as well.
        EXPECT_NEAR(test.Context().GetFloatValue(AnimValueSource::SlopeAngle), c.angle, 0.01f);
        EXPECT_NEAR(test.Context().GetFloatValue(AnimValueSource::SlopePitch), c.front, 0.01f);
        EXPECT_NEAR(test.Context().GetFloatValue(AnimValueSource::SlopeYaw), c.side, 0.01f);
        EXPECT_NEAR(test.Context().GetFloatValue(AnimValueSource::SlopeHeading), c.heading, 0.01f);
    }
}

TEST(LookComponent, TellsWhereTheTargetIs) {
    ComponentTest test;
    auto& look = test.AddComponent<CLookComponentUpdater>();
    look.m_hLookHeading = test.AddFloat();
    look.m_hLookHeadingVelocity = test.AddFloat();
    look.m_hLookPitch = test.AddFloat();
    look.m_hLookDistance = test.AddFloat();
    auto& game = test.Game<CLookComponentInstance>();
    // The character looks along +y. The target is 10 away along -x and 10 higher, which is a
    // heading of 180 in the world, 90 to the character, with a pitch of 45 and a distance of
    // sqrt(100 + 100).
    test.place = {{0, 10, 0}, 1, AxisAngleQuaternion(90, {0, 0, 1})};
    game.SetLookTarget({-10, 10, 10});
    test.Update(0.1f);
    EXPECT_NEAR(test.Get(look.m_hLookHeading), 90, 1e-3f);
    EXPECT_NEAR(test.Get(look.m_hLookPitch), 45, 1e-3f);
    EXPECT_NEAR(test.Get(look.m_hLookDistance), std::sqrt(200.0f), 1e-3f);
    EXPECT_EQ(test.Get(look.m_hLookHeadingVelocity), 0) << "it has looked there all the time";
    // This heading is in the world: -90 less the character's 90 is -180. The pitch stays. As 180
    // and -180 are the same direction, the test below compares the absolute value.
    game.SetLookHeading(-90);
    EXPECT_NEAR(game.GetLookPitch(), 45, 0.01f);
    test.Update(0.1f);
    EXPECT_NEAR(std::abs(test.Get(look.m_hLookHeading)), 180, 0.01f);
    // The heading went from 90 to 180, the shorter way round: 90 degrees in 0.1 seconds are 900 a
    // second.
    EXPECT_NEAR(test.Get(look.m_hLookHeadingVelocity), 900, 1);

    // Nobody knows how the target has moved in a break.
    game.SetLookHeading(90);
    // After the gap the component keeps the last velocity, 900, instead of working one out from
    // the jump. The update after that sees a target at rest and gives 0.
    test.time += 30;
    test.Update(0.1f);
    EXPECT_NEAR(test.Get(look.m_hLookHeadingVelocity), 900, 1);
    test.Update(0.1f);
    EXPECT_NEAR(test.Get(look.m_hLookHeadingVelocity), 0, 1);

    // An update that a replay runs again is as it was.
    const CSmartPtr<CAnimGraphDebugReplay> replay(new CAnimGraphDebugReplay);
    test.GetInstance().SetDebugReplay(replay.Get());
    replay->StartRecording();
    // The three recorded frames have velocities of 0, -450 and -900 degrees a second, as the
    // heading goes from 90 to 45 and on to -45.
    for (float heading : {90, 45, -45}) game.SetLookHeading(heading), test.Update(0.1f);
    replay->StartPlayback();
    // Frames count from 0, so this is the one at 45. Run again, it has to start from the 90 of the
    // frame before: -45 degrees in 0.1 seconds. Starting from the latest heading, -45, would give
    // +900.
    replay->SetCurrentFrame(1);
    replay->RequestFrameResimulation();
    test.Update(0.1f);
    EXPECT_NEAR(test.Get(look.m_hLookHeadingVelocity), -450, 1);
}

TEST(VRInputComponent, WritesWhatTheHandDoes) {
    struct Hand final : IVRInputSource {
        float GetFingerCurl(int finger) override { return float(finger) / 10; }
        float GetFingerSplay(int gap) override { return 0.5f + float(gap) / 10; }
    } hand;
    // Declared after the hand, so it is destroyed first, and the component never holds a pointer
    // to a hand that is gone.
    ComponentTest test;
    auto& component = test.AddComponent<CVRInputComponentUpdater>();
    component.m_FingerCurl_Ring = test.AddFloat();
    component.m_FingerSplay_Ring_Pinky = test.AddFloat();
    test.Game<CVRInputComponentInstance>().SetVRInputSource(&hand);
    test.Update();
    // The ring finger has the index 3, so its curl is 3 / 10. The gap between ring finger and
    // pinky is also number 3: 0.5 + 0.3 = 0.8.
    EXPECT_FLOAT_EQ(test.Context().GetFloatValue(AnimValueSource::FingerCurl_Ring), 0.3f);
    EXPECT_FLOAT_EQ(test.Context().GetFloatValue(AnimValueSource::FingerSplay_Ring_Pinky), 0.8f);
    float value = 1;
    // The thumb's source belongs to this component but its handle was never set, while the other
    // source isn't the component's at all. Both have to be answered with false.
    EXPECT_FALSE(component.GetFloatValue(test.Context(), AnimValueSource::FingerCurl_Thumb, value));
    EXPECT_FALSE(component.GetFloatValue(test.Context(), AnimValueSource::MaxMoveSpeed, value));
}

TEST(RagdollComponent, AddsUpWhatItsNodesWant) {
    ComponentTest test;
    auto& node = test.Add<CRagdollUpdateNode>();
    node.m_pChildNode = ChildOf(*test.graph->m_nodes[0]);
    node.m_nWeightListIndex = 1;
    node.m_poseControlMethod = RagdollPoseControl::Relative;
    auto& component = test.AddComponent<CRagdollComponentUpdater>();
    // The same node counts twice, and the empty path adds nothing.
    component.m_ragdollNodePaths = {node.m_nodePath, node.m_nodePath, {}};
    component.m_boneIndices = {0, 1, 1};
    component.m_boneNames = {"root", "head", "hand"};
    component.m_weightLists.resize(2);
    component.m_weightLists[1].m_weights = {0.25f, 0.75f, -1};
    test.Update();
    auto& game = test.Game<CRagdollComponentInstance>();
    // The weights of the two equal paths are added and kept between 0 and 1: 0.25 twice is 0.5,
    // 0.75 twice is cut to 1, and the -1 ends as 0.
    EXPECT_THAT(std::vector(game.GetWeights().begin(), game.GetWeights().end()), ElementsAre(0.5f, 1, 0));
    EXPECT_EQ(game.GetPoseControl(), RagdollPoseControl::Relative);

    // Asking for a pose puts one into the cache, which the simulated pose can then replace.
    CSmartPtr<CAnimPose> pose = test.GetInstance().GetPose(test.place);
    CAnimPose simulated;
    simulated.SetSkeleton(test.graph->m_pSkeleton);
    simulated.SetLocalTransform(0, {{1, 2, 3}, 1, {}});
    // Half a millisecond away still counts as the moment of the cached pose, half a second
    // doesn't. The refused call mustn't touch the cache.
    EXPECT_TRUE(game.UpdatePoseHistory(test.time + 0.0005f, simulated, {}));
    EXPECT_FALSE(game.UpdatePoseHistory(test.time + 0.5f, simulated, {}));
    EXPECT_EQ(test.Context().m_PoseCache.GetNewest().m_pPose->GetLocalTransforms()[0].position, Vector(1, 2, 3));
}

TEST(StateMachineComponent, RunsTheActionsOfItsState) {
    ComponentTest test;
    auto& component = test.AddComponent<CStateMachineComponentUpdater>();
    const int tag = test.AddTag();
    auto* emit = new CEmitTagActionUpdater;
    emit->m_nTagIndex = tag;
    component.m_stateMachine.m_states.resize(1);
    component.m_stateMachine.m_states[0].m_actions.emplace_back().m_pAction = emit;
    component.m_stateMachine.m_startStateIndex = 0;
    test.Update();
    EXPECT_TRUE(test.IsTagActive(tag));
    EXPECT_EQ(test.Game<CStateMachineComponentInstance>().GetCurrentStateIndex(), 0);
}

TEST(LODComponent, SetsTheLevelOnServersOnly) {
    for (bool client : {false, true}) {
        ComponentTest test;
        test.AddComponent<CLODComponentUpdater>().m_nServerLOD = 2;
        // The instance learns this when it is made, so it has to be set before the first call of
        // Game.
        test.params.m_bIsClient = client;
        EXPECT_EQ(test.Game<CLODComponentInstance>().GetCurrentLOD(), client ? 0 : 2);
        EXPECT_EQ(test.Game<CLODComponentInstance>().GetLODChoices().Count(), 1);
    }
}

// --- The game's scripts ---------------------------------------------------------------------------------

namespace {

struct DoubleScript final : ICPPScript {
    void Run(ICPPScriptContext& context) override {
        context.SetParameterValue(parameter, context.GetParameterValue(parameter).Get<float>() * 2);
        yaw = context.GetWorldYaw();
        seesTag = context.IsTagActive("step");
    }
    // Only counts, since the script is a member of the host and mustn't be deleted.
    void Release() override { ++released; }
    CAnimParamHandle parameter;
    int released = 0;
    float yaw = 0;
    bool seesTag = false;
};

struct ScriptHost final : IZephra2Host {
    int GetCPPScriptCount() override { return 1; }
    const char* GetCPPScriptName(int) override { return "double"; }
    ICPPScript* CreateCPPScript(CGlobalSymbol name, ICPPScriptPostLoadContext& context) override {
        script.parameter = context.GetParameterHandle(MakeGlobalSymbol("speed"));
        // Null tells the component that the host has no such script, and it then goes on to the
        // next name.
        return name == MakeGlobalSymbol("double") ? &script : nullptr;
    }
    DoubleScript script;
};

} // namespace

TEST(CPPScriptComponent, RunsWhatTheHostKnows) {
    ScriptHost host;
    // The host is a local variable, so the pointer has to be cleared before the test ends.
    g_pZephra2Host = &host;
    {
        // The inner block destroys the graph and its instance while the host still lives, so the
        // releases can be counted after it.
        ComponentTest test;
        const CAnimParamHandle speed = test.AddFloat(3);
        test.graph->m_pParamListUpdater->m_parameters[0]->SetName("speed");
        test.AddComponent<CCPPScriptComponentUpdater>().m_scriptsToRun = {MakeGlobalSymbol("unknown"),
                                                                          MakeGlobalSymbol("double")};
        auto* emit = new CEmitTagActionUpdater;
        emit->m_nTagIndex = test.AddTag();
        test.graph->m_pTagManagerUpdater->m_tags[0]->SetName("step");
        test.AddComponent<CActionComponentUpdater>().m_actions.push_back(CSmartPtr<CAnimActionUpdater>(emit));
        // The angles are pitch, yaw and roll. The script has to get the 40 in the middle, whatever
        // the other two do.
        test.place.orientation = AngleQuaternion({60, 40, 50});
        test.Update();
        // The unknown name before it doesn't keep the second script from running, and it runs
        // once: 3 * 2 = 6.
        EXPECT_EQ(test.Get(speed), 6);
        EXPECT_NEAR(host.script.yaw, 40, 1e-3f) << "however it is tilted";
        EXPECT_FALSE(host.script.seesTag);
        // The tag was emitted in the first update, after the script had looked, so the script sees
        // it one update later.
        test.Update();
        EXPECT_TRUE(host.script.seesTag) << "which begins after scripts have run";
    }
    EXPECT_EQ(host.script.released, 1);
    g_pZephra2Host = nullptr;
}

TEST(DemoSettingsComponent, RecordsAndPlaysFromTheEditor) {
    ComponentTest test;
    test.AddComponent<CDemoSettingsComponentUpdater>().m_settings.m_bones.push_back({"root"});
    auto& demo = test.Game<CDemoSettingsComponentInstance>();
    EXPECT_EQ(demo.GetDataSize(), 0);
    // Recording and playing are switched in turn. Data appears only through the frames in between,
    // and stopping the recording has to leave it there for playing.
    demo.SetRecording(true);
    EXPECT_TRUE(demo.IsRecording());
    for (int i = 0; i < 3; ++i) {
        test.Update();
        test.GetHeight();
    }
    demo.SetRecording(false);
    EXPECT_FALSE(demo.IsRecording());
    EXPECT_GT(demo.GetDataSize(), 0);
    demo.SetPlaying(true);
    EXPECT_TRUE(demo.IsPlaying());
    demo.SetPlaying(false);
    EXPECT_FALSE(demo.IsPlaying() || demo.IsRecording());
}
