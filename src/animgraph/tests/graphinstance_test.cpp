/*
 * Tests running instances of small graphs. TestGraph collects nodes, parameters and components,
 * Start makes an instance, and Update then drives it through given spans of time. What happened is
 * read from the log that the test nodes share, from callbacks in m_onUpdate, or from the heights
 * that nodes add to the pose. The later tests save an instance into a SavedGame, load it and
 * restore it into a second instance, which has to be started from the same or a similar graph.
 */
#include "testgraph.h"

#include "animgraph/tags/tagtypes.h"
#include "standin/savedgame.h"

#include <cmath>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;

namespace {

CTransform At(float x, float y = 0, float z = 0) { return {{x, y, z}, 1, {}}; }

} // namespace

// --- Updates --------------------------------------------------------------------------------------------

TEST(GraphInstance, NodesAreUpdatedBeforeTheirChildrenAndPosedAfterThem) {
    TestGraph test;
    test.AddNode("shared", {}, 1);
    test.AddNode("left", {0}, 10);
    test.AddNode("right", {0}, 100);
    test.AddNode("root", {1, 2});
    test.AddComponent(true);
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    ASSERT_TRUE(instance);
    EXPECT_FALSE(instance->GetPose({})) << "nothing was updated yet";

    instance->Update({}, 0, 0.1f);
    // "shared" has two parents but appears once, below the first that reaches it. It is posed
    // before "left", which needs its pose, and "right" uses the same result later.
    EXPECT_THAT(CTestNode::s_log,
                ElementsAre("component",
                            "pre root",
                            "update root",
                            "pre left",
                            "update left",
                            "pre shared",
                            "update shared",
                            "post shared",
                            "pose shared",
                            "post left",
                            "pose left",
                            "pre right",
                            "update right",
                            "post right",
                            "pose right",
                            "post root",
                            "pose root"));
    CSmartPtr<CAnimPose> pose = instance->GetPose({});
    ASSERT_TRUE(pose);
    // Each path adds its heights: 1 + 10 through "left" and 1 + 100 through "right", 112 in all.
    // The second bone is 5 above the first, hence 117 in the next line.
    EXPECT_EQ(pose->GetLocalTransforms()[0].position, Vector(1, 0, 1 + 10 + 1 + 100));
    EXPECT_EQ(pose->GetModelSpaceTransform(1).position, Vector(1, 0, 117));
    EXPECT_EQ(instance->GetPose({}), pose) << "one pose for each update";

    CAnimUpdateContext& context = instance->GetContext();
    EXPECT_FLOAT_EQ(context.GetNodeWeight(test.graph->GetNode(1)), 0.75f);
    // Each level passes on 0.75, so "shared" gets 0.75 * 0.75 = 0.5625 twice. The sum of 1.125 is
    // limited to 1.
    EXPECT_FLOAT_EQ(context.GetNodeWeight(test.graph->GetNode(0)), 1) << "0.5625 from each of two parents";
}

TEST(GraphInstance, ChildrenInheritWeightRateAndFlags) {
    TestGraph test;
    CTestNode& leaf = test.AddNode("leaf");
    CTestNode& middle = test.AddNode("middle", {0});
    CTestNode& root = test.AddNode("root");
    root.m_children = {CAnimUpdateNodeRef{}};
    root.m_children[0].m_nodeIndex = 1;
    std::vector<std::string> seen;
    auto look = [&](CAnimUpdateContext& context) {
        char text[64];
        snprintf(text, sizeof text, "%g %d", context.GetTimeScale(), context.IsWaning());
        seen.push_back(text);
    };
    leaf.m_onUpdate = middle.m_onUpdate = look;
    root.m_onUpdate = [&](CAnimUpdateContext& context) {
        look(context);
        // The 3 reaches the child as its time scale and the true as its waning flag. The later
        // request of the node itself must not update the child again, or seen would have more than
        // three entries.
        context.UpdateChild(root.m_children[0], 1, 3, true); // before the node asks for it in the usual way
    };
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    instance->Update({}, 0, 0.1f);
    // The leaf sees 6 because "middle" passes on twice its own rate of 3; the waning flag comes
    // down unchanged.
    EXPECT_THAT(seen, ElementsAre("1 0", "3 1", "6 1"));
    EXPECT_FLOAT_EQ(instance->GetContext().GetTimeScale(), 1) << "after the update";
}

TEST(GraphInstance, TimesAreLimitedToWhatCanBePlayed) {
    const float nan = std::nanf("");
    // An end before the start gives a step of no length at the end time. From 0 to 1 is too far:
    // the step is cut to its last 0.1 and marked as large. From 0 to 0.75 keeps its start, but the
    // delta is limited to 0.2. The last case expects the values of the one before it, so the order
    // counts.
    struct Case {
        float from, to, previous, time, delta;
        bool large;
    } cases[] = {
        {2, 1, 1, 1, 0, false},
        {0, 1, 0.9f, 1, 0.1f, true},
        {0, 0.75f, 0, 0.75f, 0.2f, false},
        {nan, 5, 0, 0.75f, 0.2f, false}, // ignored
    };
    TestGraph test;
    test.AddNode("root");
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    for (const Case& c : cases) {
        instance->Update({}, c.from, c.to);
        const CAnimUpdateContext& context = instance->GetContext();
        EXPECT_FLOAT_EQ(context.GetPreviousTime(), c.previous);
        EXPECT_FLOAT_EQ(context.GetTime(), c.time);
        EXPECT_NEAR(context.GetDeltaTime(), c.delta, 1e-6f);
        EXPECT_EQ(context.GetSettings().m_bLargeTimeStep, c.large);
    }
    const uint32_t updates = instance->GetContext().GetUpdateId();
    // The times are valid here, so only the place can be the reason that the update is skipped.
    // The id shows that none was begun.
    instance->Update(At(nan), 1, 2);
    EXPECT_EQ(instance->GetContext().GetUpdateId(), updates) << "a place that is no number";
}

TEST(GraphInstance, RandomNumbersDependOnSeedAndTime) {
    TestGraph test;
    test.AddNode("root");
    // Each draw starts an instance of its own, so nothing is carried over from the numbers drawn
    // before.
    auto draw = [&](uint32_t seed, float time) {
        CSmartPtr<CAnimationGraphInstance> instance = test.Start({.m_nRandomSeed = seed});
        instance->Update({}, time - 0.1f, time);
        return instance->GetContext().RandomFloat(0, 1);
    };
    EXPECT_EQ(draw(7, 1), draw(7, 1));
    EXPECT_NE(draw(7, 1), draw(8, 1));
    EXPECT_NE(draw(7, 1), draw(7, 2));
}

TEST(GraphInstance, InstancesNeedALoadedModel) {
    TestGraph test;
    test.AddNode("root");
    EXPECT_FALSE(test.binding.CreateInstance({}));
    // The resource is still there but has no model in it, which must be refused like a missing
    // one.
    test.resource.data = nullptr;
    EXPECT_FALSE(test.Start());
}

TEST(GraphInstance, BrokenGraphsRunAsFarAsTheyCan) {
    TestGraph test;
    // None of these indices belongs to a node: 17 is past the end and the others are negative.
    test.AddNode("lost", {17, -1, -5});
    // Its children are "lost", itself and the root above it, so there are two ways to go round in
    // circles.
    test.AddNode("loop", {0, 1, 2});
    test.AddNode("root", {1}, 3);
    test.graph->m_nodes.push_back(nullptr);
    test.graph->m_components.push_back(nullptr);
    test.graph->m_pSkeleton->m_parents[0] = 1; // a bone above itself
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    ASSERT_TRUE(instance);
    // With bone 0 below bone 1 and bone 1 below bone 0, the skeleton can't be put in order and is
    // not handed out.
    EXPECT_FALSE(test.graph->GetSkeleton());
    EXPECT_FALSE(instance->GetNodeInstance(3));
    EXPECT_FALSE(instance->GetNodeInstance(-1));
    instance->Update({}, 0, 0.1f);
    EXPECT_EQ(CTestNode::s_log.back(), "pose root");
    EXPECT_TRUE(instance->GetNodeInstance(1)->IsActive()) << "only the way back up is cut";

    TestGraph deep;
    deep.AddNode("0");
    // A chain of 1500 nodes, each the only child of the next. Finish has to cut it, so that
    // walking down from the root takes at most 1000 nodes.
    for (int i = 1; i < 1500; ++i) deep.AddNode("n", {i - 1});
    deep.graph->m_pSkeleton = nullptr;
    deep.graph->Finish();
    int depth = 0;
    for (const CAnimUpdateNodeBase* node = deep.graph->GetRootNode(); node; node = node->GetChild(0).Get()) {
        ++depth;
        // The leaf is counted before the loop ends, so depth is the number of nodes and not of
        // links.
        if (node->GetChildCount() == 0) break;
    }
    EXPECT_LE(depth, 1000);
}

// --- Root motion, poses ---------------------------------------------------------------------------------

TEST(GraphInstance, ComponentsAnswerQuestionsAndChangeTheMotion) {
    TestGraph test;
    test.AddNode("root");
    const CAnimParamHandle speed = test.AddParameter(new CFloatAnimParameter);
    const CAnimParamHandle count = test.AddParameter(new CIntAnimParameter);
    test.AddComponent(false);
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    instance->Update({}, 0, 0.1f);
    EXPECT_EQ(CTestNode::s_log.front(), "pre root") << "the component isn't enabled";

    CAnimUpdateContext& context = instance->GetContext();
    context.SetParameterValue(speed, 0.5f);
    // The parameter was set to 0.5, so the 7 comes from elsewhere: a component answers even while
    // it isn't enabled.
    EXPECT_EQ(context.GetFloatValue(AnimValueSource::MoveSpeed), 7);
    EXPECT_EQ(context.GetFloatValue(AnimValueSource::Parameter, speed), 0.5f);
    EXPECT_EQ(context.GetFloatValue(AnimValueSource::Parameter, count), 0);
    EXPECT_EQ(context.GetFloatValue(AnimValueSource::LookPitch, speed), 0);
    // A float parameter has no vector to give, and the answer is the forward direction instead.
    EXPECT_EQ(context.GetVectorValue(AnimVectorSource::VectorParameter, speed), Vector(1, 0, 0));

    instance->UpdateRootMotion();
    // The motion is written to the settings of the instance by UpdateRootMotion, not by Update.
    EXPECT_EQ(instance->GetSettings().m_rootMotion, (CRootMotion{{-1, 0, 0, -90}, {-10, 0, 0}}));
    CAnimComponentInstance* component = instance->GetComponentManager().GetComponent(0);
    ASSERT_TRUE(component);
    EXPECT_EQ(instance->GetComponentManager().FindComponentById(AnimComponentID(5)), component);
    EXPECT_EQ(instance->GetComponentManager().FindComponentByType(Reflection::TypeID("CAnimComponentInstance")),
              component);
    component->SetEnabled(true);
    // The log still has the lines of the first update, and front would return the oldest of them.
    CTestNode::s_log.clear();
    instance->Update({}, 0.1f, 0.2f);
    EXPECT_EQ(CTestNode::s_log.front(), "component");
}

TEST(GraphInstance, PosesBetweenTwoUpdatesAreBlended) {
    TestGraph test;
    CTestNode& root = test.AddNode("root", {}, 10);
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    EXPECT_EQ(instance->GetPoseAtTime(1).pose->GetLocalTransforms()[1].position, Vector(0, 0, 5)) << "the bind pose";
    instance->Update({}, 0.9f, 1);
    // Asking for the pose also stores it with this place and the time of the update, which is what
    // GetPoseAtTime looks for later.
    instance->GetPose(At(10));
    root.m_flHeight = 20;
    instance->Update({}, 1.5f, 2);
    instance->GetPose(At(30));
    // Poses are stored for time 1 (height 10, x = 10) and time 2 (height 20, x = 30). At 1.75
    // three quarters of the way give 17.5 and 25. Times before the first or after the last pose
    // get that pose unchanged.
    struct Case {
        float time, height, x;
    } cases[] = {{0, 10, 10}, {1.000005f, 10, 10}, {1.5f, 15, 20}, {1.75f, 17.5f, 25}, {3, 20, 30}};
    for (const Case& c : cases) {
        const AnimPoseAtTime_t found = instance->GetPoseAtTime(c.time);
        EXPECT_NEAR(found.pose->GetLocalTransforms()[0].position.z, c.height, 1e-3f) << c.time;
        EXPECT_NEAR(found.transform.position.x, c.x, 1e-3f) << c.time;
    }
    // This update goes back to 1.2, so the pose from time 2 is dropped and the one from time 1
    // remains.
    instance->Update({}, 1.2f, 1.4f);
    EXPECT_EQ(instance->GetContext().m_PoseCache.Count(), 1) << "poses after the start of an update are gone";

    CSmartPtr<CAnimPose> foreign(new CAnimPose);
    CSmartPtr<CAnimSkeleton> skeleton(new CAnimSkeleton);
    // Four bones, where the graph has two. Blending such a pose with the others would have no
    // bones to match.
    skeleton->m_parents = {-1, 0, 1, 2};
    foreign->SetSkeleton(skeleton);
    instance->AddPoseToCache(foreign, {}, 1.1f);
    EXPECT_EQ(instance->GetPoseAtTime(1.1f).pose->GetBoneCount(), 2) << "poses of other skeletons are ignored";
}

TEST(GraphInstance, PosesOutliveTheirInstance) {
    TestGraph test;
    test.AddNode("root", {}, 10);
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    instance->Update({}, 0, 0.1f);
    CSmartPtr<CAnimPose> pose = instance->GetPose({});
    // Drops the instance while the pose is still held; the pose must not need it to be read.
    instance = nullptr;
    EXPECT_EQ(pose->GetLocalTransforms()[0].position.z, 10);
}

TEST(GraphInstance, StaticPosesComeFromTheGraph) {
    TestGraph test;
    test.AddNode("root");
    test.graph->m_pStaticPoseCache = new CStaticPoseCache;
    test.graph->m_pStaticPoseCache->m_poses.emplace_back().m_transforms = {At(3)}; // of fewer bones than there are
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    // Index 0 is the stored pose, with a transform for the first bone only. Index 1 is past the
    // end of the list and falls back to the bind pose.
    auto rootOf = [&](uint16_t index) {
        return instance->GetPoseForHandle({index, PoseType_t::POSETYPE_STATIC})->GetLocalTransforms()[0].position;
    };
    EXPECT_EQ(rootOf(0), Vector(3, 0, 0));
    EXPECT_EQ(rootOf(1), Vector(1, 0, 0)) << "the bind pose";
}

// --- Parameters -----------------------------------------------------------------------------------------

TEST(GraphInstance, ParametersAreSetByName) {
    TestGraph test;
    test.AddNode("root");
    auto* style = new CEnumAnimParameter;
    style->m_name = "Style";
    style->m_enumOptions = {"Walk", "Run"};
    auto* crouch = new CBoolAnimParameter;
    crouch->m_name = "Crouch";
    auto* speed = new CFloatAnimParameter;
    speed->m_name = "Speed";
    speed->m_bGameWritable = false;
    const CAnimParamHandle styleValue = test.AddParameter(style), crouchValue = test.AddParameter(crouch),
                           speedValue = test.AddParameter(speed);
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    CAnimUpdateContext& context = instance->GetContext();

    EXPECT_THAT(instance->GetParameterValueNames("style"), ElementsAre("Walk", "Run"));
    EXPECT_THAT(instance->GetParameterValueNames("Crouch"), ElementsAre("false", "true"));
    EXPECT_THAT(instance->GetParameterValueNames("nothing"), ElementsAre());
    // The cases run on one instance, and after is compared even when setting fails. "swim" is no
    // option, so the 1 that "run" left must remain. For a bool the text is searched for "true" in
    // any case: "yes" is accepted but means false.
    struct Case {
        const char *name, *value;
        bool success;
        CAnimParamHandle handle;
        CAnimVariant after;
    } cases[] = {
        {"Style", "run", true, styleValue, uint8_t(1)},
        {"Style", "swim", false, styleValue, uint8_t(1)},
        {"Style", "", true, styleValue, uint8_t(0)},
        {"Crouch", "it is TRUE", true, crouchValue, true},
        {"Crouch", "yes", true, crouchValue, false},
        {"Speed", "1", false, speedValue, 0.0f},
        {"nothing", "1", false, speedValue, 0.0f},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(instance->SetParameterValueFromString(c.name, c.value), c.success) << c.name << " " << c.value;
        EXPECT_EQ(context.GetParameterValue(c.handle), c.after) << c.name << " " << c.value;
    }

    CAnimParameterInstance* parameter = instance->GetParameterList().FindParameterByID(style->m_id);
    ASSERT_TRUE(parameter);
    parameter->SetValue(1);
    EXPECT_EQ(parameter->GetValue(), uint8_t(1)) << "an option by its number";
    parameter->SetValue(CUtlStringToken("WALK"));
    EXPECT_EQ(parameter->GetValue(), uint8_t(0)) << "and by the token of its text";
    parameter = instance->GetParameterList().FindParameterByID(speed->m_id);
    parameter->SetValue(0.5f);
    EXPECT_EQ(parameter->GetValue(), 0.0f) << "only the graph may write it";
    // Lets this instance write what is reserved to the graph. The value now arrives, but 2.5 is
    // cut to 1, the upper end of the range.
    instance->GetSettings().m_bOverrideAuthority = true;
    parameter->SetValue(2.5f);
    EXPECT_EQ(parameter->GetValue(), 1.0f) << "limited to its range";
}

TEST(GraphInstance, AutoResetParametersKeepTheirValueForOneUpdate) {
    TestGraph test;
    std::vector<bool> seen;
    // Declared before the node because the callback refers to it; the handle is filled in below,
    // before the first update.
    CAnimParamHandle jump;
    test.AddNode("root").m_onUpdate = [&](CAnimUpdateContext& context) {
        seen.push_back(context.GetParameterValue(jump).Get<bool>());
    };
    jump = test.AddParameter(new CBoolAnimParameter);
    // A pair of the parameter and the value that it goes back to after an update.
    test.graph->m_pParamListUpdater->m_autoResetParams.push_back({jump, false});
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    instance->GetContext().SetParameterValue(jump, true);
    // The first update sees the value set before it, the second the reset one.
    for (int i = 0; i < 2; ++i) instance->Update({}, i * 0.1f, (i + 1) * 0.1f);
    instance->GetContext().SetParameterValue(jump, true);
    instance->Update({}, 0.2f, 0.3f);
    EXPECT_THAT(seen, ElementsAre(true, false, true));

    // The value was set again and seen by the third update, so the saved state must hold the reset
    // one. Otherwise the jump would happen a second time after loading.
    SavedGame game;
    instance->SaveDebugSnapshot(game);
    game.Load(0.3f);
    instance = test.Start({.m_flStartTime = 0.3f});
    instance->RestoreDebugSnapshot(game);
    instance->Update({}, 0.3f, 0.4f);
    EXPECT_FALSE(seen.back()) << "the update before saving has seen it";
}

TEST(GraphInstance, ParametersThatWereNoneBecomeNoneAgain) {
    TestGraph test;
    test.AddNode("root");
    const CAnimParamHandle option = test.AddParameter(new CEnumAnimParameter);
    // 255 stands for no option. SetParameterValue refuses it, as ImpossibleValuesAreIgnored shows,
    // so the reset has to get it in by another way, and so does restoring below.
    test.graph->m_pParamListUpdater->m_autoResetParams.push_back({option, uint8_t(255)});
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    instance->GetContext().SetParameterValue(option, uint8_t(1));
    for (int i = 0; i < 2; ++i) instance->Update({}, i * 0.1f, (i + 1) * 0.1f);
    EXPECT_EQ(instance->GetContext().GetParameterValue(option), uint8_t(255));

    SavedGame game;
    instance->SaveDebugSnapshot(game);
    game.Load(0);
    CSmartPtr<CAnimationGraphInstance> loaded = test.Start();
    // A different value is set first, so that the 255 afterwards can only come from the saved
    // game.
    loaded->GetContext().SetParameterValue(option, uint8_t(1));
    loaded->RestoreDebugSnapshot(game);
    EXPECT_EQ(loaded->GetContext().GetParameterValue(option), uint8_t(255));
}

TEST(GraphInstance, ImpossibleValuesAreIgnored) {
    TestGraph test;
    test.AddNode("root");
    const CAnimParamHandle number = test.AddParameter(new CFloatAnimParameter);
    const CAnimParamHandle option = test.AddParameter(new CEnumAnimParameter);
    const CAnimParamHandle place = test.AddParameter(new CVectorAnimParameter);
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    CAnimUpdateContext& context = instance->GetContext();
    context.SetParameterValue(number, 0.25f);
    context.SetParameterValue(number, INFINITY);
    // An int is not taken for a float parameter here, so 0.25 outlives this as well as the
    // infinity before it.
    context.SetParameterValue(number, 3);
    EXPECT_EQ(context.GetParameterValue(number), 0.25f);
    context.SetParameterValue(option, uint8_t(254));
    // 254 is the last number that an option can have; 255 is left out and changes nothing.
    context.SetParameterValue(option, uint8_t(255));
    EXPECT_EQ(context.GetParameterValue(option), uint8_t(254));
    context.SetParameterValue(place, Vector(1, std::nanf(""), 0));
    // One component that is no number is enough to reject the whole vector.
    EXPECT_EQ(context.GetParameterValue(place), Vector());
    EXPECT_EQ(context.GetParameterValue({AnimParamType_t::ANIMPARAM_FLOAT, 9}), CAnimVariant());
    EXPECT_EQ(context.GetParameterValue({AnimParamType_t(200), 0}), CAnimVariant());
}

TEST(GraphInstance, ScriptsReadAndWriteParameters) {
    TestGraph test;
    test.AddNode("root");
    auto* speed = new CFloatAnimParameter;
    // Scripts know it as move_speed: the blank becomes an underscore and the mark at the end is
    // dropped.
    speed->m_name = "move speed!";
    const CAnimParamHandle handle = test.AddParameter(speed);
    auto* stance = new CEnumAnimParameter;
    stance->m_name = "Stance";
    stance->m_enumOptions = {"Stand", "Crouch"};
    test.AddParameter(stance);
    auto* tag = new CStringAnimTag;
    tag->m_name = "Foot Down";
    test.graph->m_pTagManagerUpdater->m_tags = {tag};
    test.graph->m_scriptManager = new CAnimScriptManager;
    for (const char* code :
         {"move_speed * 4 + ENUM_STANCE_CROUCH", "GetTimeInState() > 1 ? 5 : -1", "1 +", "IsTagActive(TAG_FOOT_DOWN)"})
        test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = code;
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    CAnimScriptRunner& scripts = instance->GetContext().GetScriptRunner();
    instance->GetContext().SetParameterValue(handle, 0.5f);
    // 0.5 * 4 is 2, and "Crouch" is option number 1, which makes 3.
    EXPECT_EQ(scripts.Evaluate(AnimScriptHandle(0)), 3);

    struct Machine : IAnimStateQueries {
        float GetTimeInState() override { return 2; }
    } machine;
    EXPECT_EQ(scripts.Evaluate(AnimScriptHandle(1), &machine), 5);
    // Without a machine the time in the state counts as too short for the condition, so the other
    // branch is taken.
    EXPECT_EQ(scripts.Evaluate(AnimScriptHandle(1)), -1) << "no machine";
    EXPECT_EQ(scripts.Evaluate(AnimScriptHandle(2)), 0) << "not a valid script";
    EXPECT_EQ(scripts.Evaluate(AnimScriptHandle(3)), 0);
    EXPECT_EQ(scripts.Evaluate(AnimScriptHandle()), 0);
}

TEST(GraphInstance, ScriptsTakeAnyName) {
    struct Case {
        // The names hold what would end a name in most languages: blanks, dots, a number sign, a
        // digit in front or letters outside ASCII. "Max" is also the name of a function, and
        // "Speed" is written in lower case in its script.
        const char *name, *script;
    } cases[] = {{"Höhe", "Höhe > 2.5"},
                 {"2D Speed", "2D_Speed*2 > 5"},
                 {"Speed 1.5", "Speed_1.5 > (2.5)"},
                 {"Speed#2", "max(Speed#2, 1) > 2.5"},
                 {"Speed", "speed > 2.5 ? 1 : 0"},
                 {"Max", "max(Max, 1.5) > 2.5"}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        TestGraph test;
        test.AddNode("root");
        auto* parameter = new CFloatAnimParameter;
        parameter->m_name = c.name;
        const CAnimParamHandle handle = test.AddParameter(parameter);
        auto* tag = new CStringAnimTag;
        tag->m_name = "Fuß";
        test.graph->m_pTagManagerUpdater->m_tags = {tag};
        test.graph->m_scriptManager = new CAnimScriptManager;
        for (const char* code : {c.script, "IsTagActive(TAG_FUß) + 1"})
            test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = code;
        CSmartPtr<CAnimationGraphInstance> instance = test.Start();
        CAnimScriptRunner& scripts = instance->GetContext().GetScriptRunner();
        // All scripts turn true at 2.5, so 2 must give 0 and 3 must give 1. For "2D Speed" that is
        // 4 > 5 and 6 > 5.
        for (float value : {2.0f, 3.0f}) {
            instance->GetContext().SetParameterValue(handle, value);
            EXPECT_EQ(scripts.Evaluate(AnimScriptHandle(0)), value > 2.5f);
        }
        // The tag is not active, so the call gives 0. Adding 1 tells this apart from a script that
        // failed, which would also return 0.
        EXPECT_EQ(scripts.Evaluate(AnimScriptHandle(1)), 1);
    }
}

// Each transition's conditions mean the state that it leads to.
TEST(GraphInstance, ScriptsAskForTheTargetOfTheirTransition) {
    TestGraph test;
    test.AddNode("root");
    test.graph->m_scriptManager = new CAnimScriptManager;
    // The two calls look alike but must ask for transition 0 and transition 1, in the order in
    // which they occur. With far = 1 the first gets 1 and the second 10, so the result is 1; if
    // both asked for the same one, -1 or 0 would come out.
    test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code =
        "(GetTotalTranslation_TargetState() > 5) ? 0 : ((GetTotalTranslation_TargetState() > 5) ? 1 : (-1))";
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    struct Machine : IAnimStateQueries {
        float GetTimeInState() override { return 0; }
        float GetTotalTranslation(int transition) override { return transition == far ? 10 : 1; }
        int far = 0;
    } machine;
    for (machine.far = 0; machine.far < 2; ++machine.far)
        EXPECT_EQ(instance->GetContext().GetScriptRunner().Evaluate(AnimScriptHandle(0), &machine), machine.far);
}

// --- State ----------------------------------------------------------------------------------------------

TEST(GraphInstance, StateSurvivesChangesOfTheGraph) {
    TestGraph test, changed;
    // Both graphs get the same nodes and parameter, but only the second has a tag, so their data
    // isn't laid out alike.
    for (TestGraph* each : {&test, &changed}) {
        if (each == &changed) each->graph->m_pTagManagerUpdater->m_tags = {new CStringAnimTag};
        each->AddNode("child");
        each->AddNode("root", {0});
        each->AddParameter(new CFloatAnimParameter);
    }
    CSmartPtr<CAnimationGraphInstance> instance = test.Start(), other = changed.Start({.m_flStartTime = 20}),
                                       same = test.Start();
    const CAnimParamHandle speed{AnimParamType_t::ANIMPARAM_FLOAT, 0};
    for (int i = 0; i < 3; ++i) instance->Update(At(5), i * 0.1f, (i + 1) * 0.1f);
    instance->GetContext().SetParameterValue(speed, 0.75f);

    SavedGame game;
    instance->SaveDebugSnapshot(game);
    game.Load(20);
    // Gives the other instance a pose and an event of its own first, to show that restoring
    // removes them.
    other->AddPoseToCache(instance->GetPose({}), {}, 19);
    other->GetContext().m_FiredEvents.push_back({.time = 1000});
    other->RestoreDebugSnapshot(game);
    EXPECT_TRUE(other->GetContext().m_PoseCache.IsEmpty()) << "what it did before is over";
    EXPECT_TRUE(other->GetFiredEvents().empty());
    EXPECT_EQ(other->GetContext().GetTime(), 20) << "the clock is the new one's";
    // The clock stays at 20, and the last step of 0.1 is measured back from there.
    EXPECT_NEAR(other->GetContext().GetPreviousTime(), 19.9f, 1e-4f);
    EXPECT_EQ(other->GetContext().GetParameterValue(speed), 0.75f);
    EXPECT_EQ(other->GetSettings().m_startingLocalToWorld.position, Vector(5, 0, 0));
    for (int i : {0, 1}) {
        auto& node = static_cast<const CTestNode&>(*changed.graph->GetNode(i));
        // The three updates of the saved instance must arrive at the right node, though the graph
        // has changed.
        EXPECT_EQ(other->GetContext().Get(node.m_data).m_nUpdates, 3);
    }
    // Events can be dispatched once after restoring; the second call finds nothing left to do.
    EXPECT_TRUE(other->DispatchEvents());
    EXPECT_FALSE(other->DispatchEvents());

    // The plain bytes are for an instance of the same graph. Saving again after restoring must
    // give equal bytes, and data that was cut off is refused.
    const std::vector<std::byte> data = instance->SaveInstanceData();
    EXPECT_TRUE(same->RestoreInstanceData(data));
    EXPECT_EQ(same->SaveInstanceData(), data);
    EXPECT_FALSE(same->RestoreInstanceData(std::span(data).first(8)));
    instance->GetSettings().m_flNextAnimTime = NAN; // damaged
    // The time to continue from is given as well, so the NAN in the saved settings doesn't reach
    // the clock.
    EXPECT_TRUE(same->RestoreInstanceData(instance->SaveInstanceData(), 5));
    EXPECT_EQ(same->GetTime(), 5);

    // Another graph may take as many bytes.
    TestGraph stranger;
    stranger.AddNode("child");
    stranger.AddNode("root", {0});
    stranger.AddParameter(new CIntAnimParameter);
    EXPECT_FALSE(stranger.Start()->RestoreInstanceData(data));
}

// Copies of one sub-graph have components with the same id.
TEST(GraphInstance, EachComponentGetsItsOwnStateBack) {
    TestGraph test;
    test.AddNode("root");
    for (int i = 0; i < 3; ++i) test.AddComponent(true);
    const CSmartPtr<CAnimationGraphInstance> instance = test.Start(), loaded = test.Start();
    // Only the middle one is turned off. If components were looked up by their id alone, the state
    // would end up at the wrong one.
    instance->GetComponentManager().GetComponent(1)->SetEnabled(false);
    SavedGame game;
    instance->SaveDebugSnapshot(game);
    game.Load();
    loaded->RestoreDebugSnapshot(game);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(loaded->GetComponentManager().GetComponent(i)->IsEnabled(), i != 1) << i;
}

TEST(GraphInstance, EventsOfAnotherRoundAreForgotten) {
    TestGraph test;
    test.AddNode("root").m_onUpdate = [](CAnimUpdateContext& context) {
        context.m_FiredEvents.push_back({.time = context.GetTime()});
    };
    const CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    // Each round starts at 10 again, after the last ended at 11.5. Thirty events are fired in all,
    // and only the three of the last round may remain.
    for (int round = 0; round < 10; ++round)
        for (int i = 0; i < 3; ++i) instance->Update({}, 10 + 0.5f * float(i), 10.5f + 0.5f * float(i));
    EXPECT_EQ(instance->GetFiredEvents().size(), 3u);
}

TEST(GraphInstance, DamagedPathsOfNodesAreSavedAsFarAsTheyGo) {
    TestGraph test;
    CTestNode& node = test.AddNode("root");
    // Append fails when the path is full, which ends the loop.
    while (node.m_nodePath.Append(AnimNodeID(7))) {
    }
    // The count now says more than the path can hold, so whoever saves it must stop at the real
    // end.
    node.m_nodePath.m_nCount = 100;
    auto& indices = test.graph->m_nodeIndexMap;
    // Nodes are found by their path, so the altered one has to be entered for restoring to find
    // this node again.
    indices.Value(indices.FindOrInsert(node.m_nodePath, HashKey(node.m_nodePath))) = 0;
    CSmartPtr<CAnimationGraphInstance> instance = test.Start(), loaded = test.Start();
    instance->Update({}, 0, 0.1f);
    SavedGame game;
    instance->SaveDebugSnapshot(game);
    game.Load(0.1f);
    loaded->RestoreDebugSnapshot(game);
    EXPECT_EQ(loaded->GetContext().Get(node.m_data).m_nUpdates, 1);
}

// A list without elements takes no place, and what stands there is something else.
TEST(GraphInstance, EmptyListsAreNoPartOfASavedGame) {
    TestGraph test, changed; // without tags
    // With this id the saved record has no node in the other graph, so nothing of it may arrive
    // there.
    test.AddNode("removed").m_nodePath.m_path[0] = AnimNodeID(99);
    const CTestNode& added = changed.AddNode("added");
    CSmartPtr<CAnimationGraphInstance> instance = test.Start(), other = changed.Start();
    instance->Update({}, 0, 0.1f);
    SavedGame game;
    instance->SaveDebugSnapshot(game);
    game.Load(0.1f);
    other->RestoreDebugSnapshot(game);
    // The value of a node that was never updated.
    EXPECT_EQ(added.GetInstanceRecord(other->GetContext()).m_nLastUpdateId, 0xffffffff);
}

TEST(GraphInstance, EditorsCanCopyItsParts) {
    TestGraph test;
    test.AddNode("root");
    test.AddComponent(true);
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    const CAnimComponentInstance* part = instance->GetComponentManager().GetComponent(0);
    // Clone returns a new object of the requested type, which the smart pointer then owns. For a
    // type that the component is not, the last line expects nothing.
    const CSmartPtr copy(
        static_cast<CAnimComponentInstance*>(part->Clone(Reflection::TypeID("CAnimComponentInstance"))));
    ASSERT_TRUE(copy);
    EXPECT_NE(copy.Get(), part);
    EXPECT_EQ(copy->GetName(), part->GetName());
    EXPECT_FALSE(part->Clone(Reflection::TypeID("CAnimMotorInstance")));
}

TEST(GraphInstance, LayersAreListed) {
    TestGraph test;
    test.AddNode("root").m_onUpdate = [](CAnimUpdateContext& context) { context.AddSequenceLayer(0, {0.25f, 0.5f}); };
    CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    // Before the first update there are no layers, only the heading.
    EXPECT_THAT(instance->GetLayerDescription(false),
                ElementsAre("Sequence                                     Weight      Cycle"));
    instance->Update({}, 0, 0.1f);
    // The layer went from 0.25 to 0.5 in this update, and the list shows where it ended.
    EXPECT_THAT(instance->GetLayerDescription(true),
                ElementsAre("Sequence                                     Weight      Cycle",
                            "                                               1.00       0.50",
                            ""));
}
