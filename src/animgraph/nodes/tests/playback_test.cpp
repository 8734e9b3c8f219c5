/*
 * Plays clips under the nodes whose animation is chosen from outside, by a parameter or by calls
 * from the game, and checks the pose, root motion, tags and events that come out. Most tests build
 * a graph, set a value or call the node's instance, advance the time and then read the result.
 * Heights serve as fingerprints: a test sequence puts bone 0 at its own height plus the cycle, so
 * one number tells which animations are seen, how far they have played and how strongly they are
 * blended.
 */
#include "animgraph/actions.h"
#include "animgraph/bonesetup/tests/animatedmodel.h"
#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/choreo.h"
#include "animgraph/nodes/cyclecontrol.h"
#include "animgraph/nodes/cyclecontrolclip.h"
#include "animgraph/nodes/directplayback.h"
#include "animgraph/nodes/footadjustment.h"
#include "animgraph/nodes/sequence.h"
#include "animgraph/nodes/singleframe.h"
#include "nodetest.h"
#include "wire.h"

using testing::ElementsAre;

// The two nodes treat values outside 0 to 1 differently: -0.25 reaches the child unchanged, while
// the clip wraps it to 0.75. A value of exactly 1 stays 1 and shows the end, but 3 becomes 0.
TEST(CycleControlNodes, ShowTheCycleThatAValueGives) {
    struct Case {
        float value, childCycle, clipCycle;
    } cases[] = {{2.25f, 0.25f, 0.25f}, {1, 1, 1}, {3, 0, 0}, {-0.25f, -0.25f, 0.75f}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.value);
        NodeTest test;
        test.AddSequence("clip", 0);
        auto* parameter = new CFloatAnimParameter;
        // The range has to hold all the values above, from -0.25 to 3.
        parameter->m_fMinValue = -5, parameter->m_fMaxValue = 5;
        const CAnimParamHandle handle = test.AddParameter(parameter);
        auto& clip = test.AddClip(0);
        auto& control = test.Add<CCycleControlUpdateNode>();
        control.m_pChildNode = ChildOf(clip);
        auto& shown = test.Add<CCycleControlClipUpdateNode>();
        shown.m_hSequence = 0;
        control.m_paramIndex = shown.m_paramIndex = handle;
        test.SetParameter(handle, c.value);
        test.Update();
        // The last node added is the root, so this is the clip node. Its sequence has height 0,
        // which leaves the cycle itself as the height.
        EXPECT_FLOAT_EQ(test.GetHeight(), c.clipCycle);
        // Makes the other node the root for the second update. The child has not been reset
        // before, so exactly one start cycle is expected.
        test.graph->m_rootNodePath = control.m_nodePath;
        test.Update();
        EXPECT_THAT(clip.resets, ElementsAre(c.childCycle));
        // The child must not advance by itself, since the parameter alone decides its cycle.
        EXPECT_EQ(clip.rate, 0);
    }
}

// The sequence moves 10 per cycle and an update takes 0.1 seconds, so a step from 0.35 to 0.4 is a
// speed of 5. The jump from 0.35 to 0.95 would be 60, but the speed of the step before it remains.
// Two equal steps of 0.4 do count as 40, and falling from 0.8 to 0 gives no speed at all.
TEST(CycleControlClipNode, AValueThatJumpsMakesNobodyFaster) {
    struct Case {
        std::array<float, 3> values;
        float velocity;
    } cases[] = {
        {{0.3f, 0.35f, 0.4f}, 5},
        {{0.1f, 0.5f, 0.9f}, 40}, // the game plays it that fast
        {{0.3f, 0.35f, 0.95f}, 5},
        {{0.3f, 0.3f, 0.9f}, 0},
        {{0.75f, 0.8f, 0}, 0},
    };
    for (const Case& c : cases) {
        NodeTest test;
        test.AddSequence("clip", 0).motion = {10, 0, 0, 0};
        auto& node = test.Add<CCycleControlClipUpdateNode>();
        node.m_hSequence = 0;
        node.m_paramIndex = test.AddParameter(new CFloatAnimParameter);
        for (float value : c.values) {
            test.SetParameter(node.m_paramIndex, value);
            test.Update();
        }
        EXPECT_NEAR(node.GetMovementInfo(test.Context()).m_vVelocityMS.x, c.velocity, 1e-3f) << c.values[2];
    }
}

// The values pass 0.25, then 0.5, then 0.5 again on the way back, and at last 0.25. The counts
// grow by one each time because fired events pile up in the context during this test.
TEST(CycleControlClipNode, FiresEventsInBothDirections) {
    NodeTest test;
    CTestSequence& sequence = test.AddSequence("clip", 0);
    sequence.events = {{.m_nId = 1, .m_flCycle = 0.25f}, {.m_nId = 2, .m_flCycle = 0.5f}};
    sequence.motion = {10, 0, 0, 0};
    auto& node = test.Add<CCycleControlClipUpdateNode>();
    node.m_hSequence = 0;
    node.m_paramIndex = test.AddParameter(new CFloatAnimParameter);
    std::vector<size_t> counts;
    CRootMotion motion;
    for (float value : {0.3f, 0.6f, 0.4f, 0.2f}) {
        test.SetParameter(node.m_paramIndex, value);
        test.Update();
        counts.push_back(test.Context().m_FiredEvents.size());
        motion = node.GetMovementInfo(test.Context());
    }
    EXPECT_THAT(counts, ElementsAre(1, 2, 3, 4));
    // The last step goes from 0.4 to 0.2, and -0.2 of a motion of 10 is -2. Over 0.1 seconds that
    // makes -20.
    EXPECT_NEAR(motion.m_deltaTransform.x, -2, 1e-4f);
    EXPECT_NEAR(motion.m_vVelocityMS.x, -20, 1e-2f);
    // No new value is set before this update, so the step is zero and the speed must drop at once.
    test.Update();
    EXPECT_EQ(node.GetMovementInfo(test.Context()).m_vVelocityMS, Vector()) << "the value stands still";
}

TEST(SingleFrameNode, ShowsAStoredPoseAndRunsItsActions) {
    NodeTest test;
    test.graph->m_pStaticPoseCache = new CStaticPoseCache;
    // Bone 0 at 7 marks the stored pose, which the node finds by index 0 in this cache.
    test.graph->m_pStaticPoseCache->m_poses.emplace_back().m_transforms = {CTransform{{0, 0, 7}, 1, {}}, CTransform()};
    auto& node = test.Add<CSingleFrameUpdateNode>();
    node.m_hPoseCacheHandle = {0, PoseType_t::POSETYPE_STATIC};
    const int tag = test.AddTag();
    const CAnimParamHandle parameter = test.AddParameter(new CFloatAnimParameter);
    auto* emit = new CEmitTagActionUpdater;
    emit->m_nTagIndex = tag;
    auto* set = new CSetParameterActionUpdater;
    set->m_hParam = parameter;
    set->m_value = 0.5f;
    // The empty entry in the middle must be skipped without keeping the action after it from
    // running.
    node.m_actions = {CSmartPtr<CAnimActionUpdater>(emit), {}, CSmartPtr<CAnimActionUpdater>(set)};
    test.Update();
    CSmartPtr<CAnimPose> pose = test.GetInstance().GetPoseForHandle(node.GetPoseHandle(test.Context()));
    EXPECT_FLOAT_EQ(pose->GetLocalTransforms()[0].position.z, 7);
    EXPECT_TRUE(test.IsTagActive(tag));
    EXPECT_FLOAT_EQ(test.Context().GetParameterValue(parameter).Get<float>(), 0.5f);
}

// --- Animations that the game plays ---------------------------------------------------------------------

struct PlaybackTest : NodeTest {
    // The order matters: the clip becomes node 0 and the playback node 1, which Player relies on,
    // and being last makes it the root. The five sequences stand at 100 to 500, last 2 seconds and
    // fade for 0.2.
    PlaybackTest() {
        clip = &AddClip(0);
        node = &Add<CDirectPlaybackUpdateNode>();
        node->m_pChildNode = ChildOf(*clip);
        for (int i = 0; i < 5; ++i) AddSequence("clip", float(i + 1) * 100, 2).fade = 0.2f;
    }
    CDirectPlaybackAnimNodeInstance& Player() {
        // The cast is unchecked, so node 1 has to remain the playback node.
        return *static_cast<CDirectPlaybackAnimNodeInstance*>(GetInstance().GetNodeInstance(1));
    }
    CTestClip* clip;
    CDirectPlaybackUpdateNode* node;
};

// With a fade of 0.2 seconds, one update of 0.1 is half of it. The child stands at 0 and the
// sequence at 100, so the height reads as the percentage of the fade, apart from the small share
// of the cycle.
TEST(DirectPlaybackNode, FadesAnAnimationInAndOut) {
    PlaybackTest test;
    test.node->m_bResetOnFinish = true;
    test.Update();
    EXPECT_FLOAT_EQ(test.GetHeight(), 0);
    test.Player().PlaySequence(0);
    EXPECT_EQ(test.Player().GetCurrentSequence(), 0);
    test.Update(0.1f);
    EXPECT_EQ(test.GetInstance().GetLayerDescription(true).back(), "- Scripted Sequence: clip");
    EXPECT_NEAR(test.GetHeight(), 50, 0.1f);
    EXPECT_TRUE(test.clip->isWaning);
    test.Update(0.1f);
    EXPECT_NEAR(test.GetHeight(), 100, 0.1f);
    // The sequence doesn't loop, so 1.4 is held at 1: its height of 100 plus a cycle of 1 gives
    // 101.
    test.Player().SetForcedCycle(1.4f);
    test.Update();
    EXPECT_NEAR(test.GetHeight(), 101, 1e-3f) << "at its end";
    EXPECT_TRUE(test.Context().m_bSequenceFinished);

    // The current sequence is gone at once, but its pose still needs 0.2 seconds to fade out,
    // which the next two updates follow.
    test.Player().StopSequence();
    EXPECT_EQ(test.Player().GetCurrentSequence(), -1);
    test.Update(0.1f);
    // The list covers the whole test, so this also shows that starting the animation did not reset
    // the child.
    EXPECT_THAT(test.clip->resets, ElementsAre(0));
    EXPECT_NEAR(test.GetHeight(), 50, 1);
    test.Update(0.1f);
    EXPECT_NEAR(test.GetHeight(), 0, 0.1f);
}

// Also on clients, which follow the server.
TEST(DirectPlaybackNode, ManyAnimationsInARowFadeIntoEachOther) {
    // Both instances use this as their net var store, and so the client can learn what the server
    // plays.
    Wire wire;
    PlaybackTest test;
    test.params.m_pNetVarStore = &wire;
    test.Update();
    // A copy, so that the instance of the test stays the server. That one already exists through
    // the update above.
    AnimGraphInstanceCreateParams_t params = test.params;
    params.m_bIsClient = true;
    const CSmartPtr<CAnimationGraphInstance> client = test.binding.CreateInstance(params);
    float height = 0, seen = 0;
    for (int i = 0; i < 200; ++i) {
        SCOPED_TRACE(i);
        // A new animation starts every 0.04 seconds, long before the fade of 0.2 is over, so
        // several are blended at once. At step 20 the index is 20 / 4 % 5 = 0, and the round
        // begins again.
        if (i < 100 && i % 4 == 0) test.Player().PlaySequence(i / 4 % 5);
        if (i == 100) test.Player().StopSequence();
        test.Update(0.01f);
        // The test has already moved its time on, so the client goes back one step to cover the
        // same interval.
        client->Update(test.place, test.time - 0.01f, test.time);
        const float before = std::exchange(height, test.GetHeight()), seenBefore = seen;
        seen = client->GetPose(test.place)->GetLocalTransforms()[0].position.z;
        // One step is 5 % of a fade, or 25 even for the full height of 500. A hard cut between two
        // animations would be at least 100 and fail.
        EXPECT_LT(std::abs(height - before), 30);
        EXPECT_LT(std::abs(seen - seenBefore), 30);
        EXPECT_NEAR(seen, height, 1);
    }
    // The last 100 steps take a second, far more than the fade, so nothing may be left of the
    // animations.
    EXPECT_EQ(height, 0);
}

TEST(DirectPlaybackNode, EachAnimationHasItsOwnTags) {
    PlaybackTest test;
    // This is sequence 5, after the five of the fixture. Its longer fade keeps the previous
    // animation visible while the tags are checked.
    test.AddSequence("wave", 100, 1).fade = 0.4f;
    const int attackTag = test.AddTag(), waveTag = test.AddTag();
    for (auto [name, tag] : {std::pair("clip", attackTag), std::pair("wave", waveTag)}) {
        CDirectPlaybackTagData& data = test.node->m_allTags.emplace_back();
        data.m_sequenceName = name;
        // The tag's range is in cycles, so its length in seconds depends on the sequence it
        // belongs to.
        data.m_tags = {{tag, 0.2f, 0.4f}};
    }
    test.Update();
    test.Player().PlaySequence(0); // 2 seconds: its tag is on from 0.4 to 0.8
    for (int i = 0; i < 5; ++i) test.Update();
    EXPECT_TRUE(test.IsTagActive(attackTag));
    test.Player().PlaySequence(5);
    // The first animation is now at 0.6 seconds, a cycle of 0.3 and inside its range. The new one
    // is at a cycle of 0.1, before its range begins at 0.2.
    test.Update();
    EXPECT_TRUE(test.IsTagActive(attackTag)) << "it is still seen";
    EXPECT_FALSE(test.IsTagActive(waveTag)) << "it has only begun";
}

TEST(DirectPlaybackNode, ReportsTheEndBeforeItFadesOut) {
    PlaybackTest test;
    test.node->m_bFinishEarly = true;
    test.Player().PlaySequence(0);
    float ended = 0;
    // Stops at the first report. If none comes within 3 seconds, ended stays 0 and the check below
    // fails.
    for (float played = 0.1f; ended == 0 && played < 3; played += 0.1f) {
        test.Update(0.1f);
        if (test.Context().m_bSequenceFinished) ended = played;
    }
    EXPECT_NEAR(ended, 1.9f, 0.11f) << "of two seconds, less a fade of 0.2";
}

// Events are dispatched after every update, every second or every seventh. Each end must be heard
// once, neither lost nor repeated, though the next animation only starts when the listener hears
// of the last.
TEST(DirectPlaybackNode, ListenersHearOfEachEndHoweverOftenTheyAsk) {
    for (const int updates : {1, 2, 7}) {
        SCOPED_TRACE(updates);
        PlaybackTest test;
        struct Listener final : IAnimGraphSequenceFinishedListener {
            // Starts the next animation from within the callback. The count doubles as its index,
            // so it runs from 1 to 3 here and stays within the five sequences.
            void OnSequenceFinished() override { player->PlaySequence(++count); }
            CDirectPlaybackAnimNodeInstance* player;
            int count = 0;
        } listener;
        listener.player = &test.Player();
        listener.player->PlaySequence(0); // 2 seconds, as the others
        // Three seconds take the first animation past its end with nobody listening.
        for (int i = 0; i < 30; ++i) test.Update(0.1f);
        const auto receipt = test.GetInstance().RegisterSequenceFinishedListener(&listener); // too late for that one
        listener.player->PlaySequence(0);
        // Seven seconds leave room for three ends but not four. With a dispatch every 0.7 seconds,
        // the ends at about 2, 4.1 and 6.2 are heard at 2.1, 4.2 and 6.3.
        for (int i = 0; i < 70; ++i) {
            test.Update(0.1f);
            if (i % updates == updates - 1) test.GetInstance().DispatchEvents();
        }
        EXPECT_EQ(listener.count, 3);
        EXPECT_EQ(listener.player->GetCurrentSequence(), 3);
    }
}

TEST(DirectPlaybackNode, BringsTheCharacterToItsTarget) {
    PlaybackTest test;
    // The character faces along y, so a target 8 further in y lies straight ahead, on x in its own
    // space.
    test.place = {{10, 0, 0}, 1, AxisAngleQuaternion(90, {0, 0, 1})};
    test.Update();
    test.Player().PlaySequence(0, {10, 8, 0}, -170);
    test.Update(0.1f);
    // The way is covered during the fade of 0.2, so half of it is due after 0.1. From 90 to -170
    // is -260 or +100 degrees, and half of the shorter turn is 50.
    const CRootMotion motion = test.node->GetMovementInfo(test.Context());
    EXPECT_NEAR(motion.m_deltaTransform.x, 4, 1e-3f) << "half way, straight ahead";
    EXPECT_NEAR(motion.m_deltaTransform.y, 0, 1e-3f);
    EXPECT_NEAR(motion.m_deltaTransform.yaw, 50, 1e-2f) << "the shorter way";
}

TEST(DirectPlaybackNode, IgnoresNumbersThatArent) {
    for (float none : {NAN, INFINITY, -INFINITY}) {
        PlaybackTest test;
        test.Update();
        test.Player().PlaySequence(0, {none, 0, 0}, 0);
        test.Player().SetForcedCycle(0.5f);
        // Must leave the valid cycle of 0.5 from the line before in place.
        test.Player().SetForcedCycle(none);
        test.Player().SetSequenceCycleZeroTime(none);
        test.Update(0.1f);
        EXPECT_EQ(test.node->GetMovementInfo(test.Context()).m_deltaTransform.x, 0);
        // Half of the sequence's 100 plus its cycle of 0.5, over a child at 0.
        EXPECT_NEAR(test.GetHeight(), 50.25f, 0.1f) << "half faded in";
    }
}

// AddLayer takes a sequence and a priority and returns the slot. Slots stay put while the order
// changes, and the orders read here are indexed by slot: 0 is the lowest in the stack. Sequence i
// stands at i * 100, so the height tells which layers are seen.
TEST(ChoreoNode, StacksLayersByPriority) {
    NodeTest test;
    auto& clip = test.AddClip(0);
    auto& node = test.Add<CChoreoUpdateNode>();
    node.m_pChildNode = ChildOf(clip);
    for (int i = 0; i < 4; ++i) test.AddSequence("layer", float(i) * 100);
    auto& player = *static_cast<CChoreoAnimNodeInstance*>(test.GetInstance().GetNodeInstance(1));
    const auto orders = [&] {
        std::vector<int> orders;
        for (int i = 0; i < 3; ++i) orders.push_back(node.GetLayers(test.Context())[i].m_nOrder);
        return orders;
    };
    EXPECT_EQ(player.AddLayer(1, 5), 0);
    EXPECT_EQ(player.AddLayer(2, 1), 1);
    EXPECT_EQ(player.AddLayer(3, 5), 2);
    // Slots 0 and 2 share priority 5 and keep the order in which they were added, above slot 1
    // with its priority of 1.
    EXPECT_THAT(orders(), ElementsAre(1, 0, 2));
    player.SetLayerPriority(1, 9);
    EXPECT_THAT(orders(), ElementsAre(0, 2, 1));
    test.Update();
    // Slot 1 is on top with full weight and hides the others. It plays sequence 2, and the cycle
    // of a layer does not advance by itself.
    EXPECT_FLOAT_EQ(test.GetHeight(), 200);
    player.SetLayerWeight(1, 0.5f);
    test.Update();
    // Half of sequence 2 over slot 2 with sequence 3: 0.5 * 200 + 0.5 * 300.
    EXPECT_FLOAT_EQ(test.GetHeight(), 250);
    player.RemoveLayer(0);
    // The removed slot reads 12, and the remaining layers close the gap below them.
    EXPECT_THAT(orders(), ElementsAre(12, 1, 0));

    player.SetLayerCycle(2, 1.5f);
    EXPECT_EQ(player.GetLayerCycle(2), 1);
    player.KillLayer(1, 0.1f, 0);
    test.Update(0.1f);
    EXPECT_TRUE(player.IsLayerActive(1));
    // The killed layer has no weight left, though it is active for one more update. What shows is
    // sequence 3 at 300, plus the cycle of 1 that was clamped above.
    EXPECT_FLOAT_EQ(test.GetHeight(), 301);
    test.Update();
    EXPECT_FALSE(player.IsLayerActive(1));
    EXPECT_EQ(player.GetLayerWeight(1), 0);
    // The condition does the work: it fills slots until AddLayer returns a negative number because
    // none is free.
    while (player.AddLayer(0, 0) >= 0) {
    }
    EXPECT_FALSE(player.IsLayerActive(1)) << "it can be used again after the next update";
    test.Update();
    // Slot 1 is the only one that the loop left free, so it has to be the one returned.
    EXPECT_EQ(player.AddLayer(0, 0), 1);
}

TEST(ChoreoNode, LoopingLayersTakeAnyNumberAndAllIgnoreWhatIsNone) {
    NodeTest test;
    auto& clip = test.AddClip(0);
    auto& node = test.Add<CChoreoUpdateNode>();
    node.m_pChildNode = ChildOf(clip);
    test.AddSequence("wave", 100, 1, true);
    auto& player = *static_cast<CChoreoAnimNodeInstance*>(test.GetInstance().GetNodeInstance(1));
    player.AddLayer(0, 0);
    // All three show the same moment of the loop, a cycle of 0.25, but the getter gives back the
    // number as it was set, not wrapped.
    for (float cycle : {0.25f, 1.25f, -0.75f}) {
        player.SetLayerCycle(0, cycle);
        test.Update();
        EXPECT_FLOAT_EQ(test.GetHeight(), 100.25f);
        EXPECT_EQ(player.GetLayerCycle(0), cycle);
    }
    for (bool isLooping : {true, false}) {
        player.SetLayerLooping(0, isLooping);
        player.SetLayerCycle(0, 0.25f);
        for (float none : {NAN, INFINITY, -INFINITY}) {
            player.SetLayerCycle(0, none);
            player.SetLayerCycles(0, none, none);
            player.SetLayerWeight(0, none);
            player.KillLayer(0, none, 0);
            player.KillLayer(0, 0, none);
            test.Update();
            // A killed layer may still be active after the first update, so the second one makes
            // sure that no kill has slipped through.
            test.Update();
            EXPECT_FLOAT_EQ(test.GetHeight(), 100.25f);
        }
    }
}

TEST(ChoreoNode, GesturesChangeOnlyWhatTheyMove) {
    struct Walk final : ISequence { // raises everything by 5, as whole poses do
        bool Sample(const CModel& model, float, std::span<CTransform> bones, std::span<float>) const override {
            for (int i = 0; i < int(bones.size()); ++i)
                bones[i].position = model.GetBindLocalTransform(i).position + Vector(0, 0, 5);
            return true;
        }
    };
    struct Gesture final : ISequence { // adds the first animation to what is there
        // Fetches the first animation into a bucket of its own, then adds it by weight to what the
        // layers below have left in the other.
        void Record(CAnimationBucket& bucket, float cycle, float weight) const override {
            CAnimationBucket fetched(bucket.GetOwner());
            fetched.FetchCycle(0, cycle);
            bucket.Add(fetched, 0, weight);
        }
    };
    AnimatedModel animated;
    animated.AddClip<Vector>("wave", "CCompressedFullVector3", POSITIONS, FOOT + 1, {{0, 7, 0}}).m_bStartsFromIdentity =
        true;
    animated.AddClip<float>("smile", "CCompressedFullFloat", MORPHS, 1, {0.75f});
    animated.Finish();
    // Only after Finish, when the model has its sequences. The gesture takes the place of the
    // first, and the walk appended next gets index 2.
    animated.model.m_Sequences[0] = CSmartPtr<ISequence>(new Gesture);
    animated.model.m_Sequences.push_back(CSmartPtr<ISequence>(new Walk));

    // Declared after the model it points to, so it is destroyed first.
    NodeTest test;
    test.resource.data = &animated.model;
    animated.model.m_Morphs.emplace_back().m_szName = "smile";
    test.graph->m_pSkeleton = new CAnimSkeleton(animated.model);
    test.params.m_bIsClient = test.params.m_bIsPredicted = true;
    auto& walk = test.Add<CSequenceUpdateNode>();
    auto& choreo = test.Add<CChoreoUpdateNode>();
    choreo.m_pChildNode = ChildOf(walk);
    // Runs an update before it reads the pose, so a change of sequence made just before the call
    // is included. The smile below does not, and has to be read after it.
    const auto places = [&] {
        test.Update();
        std::vector<Vector> places;
        for (const CTransform& bone : test.GetInstance().GetPose({})->GetLocalTransforms())
            places.push_back(bone.position);
        return places;
    };
    const auto smile = [&] { return test.GetInstance().GetPose({})->GetMorphWeights()[0]; };

    walk.m_hSequence = 0;
    // With nothing beneath it, the gesture adds its 7 to the bind pose.
    EXPECT_THAT(places(), ElementsAre(Vector(), Vector(10, 0, 0), Vector(10, 7, 0), Vector(10, 0, 0))) << "alone";
    walk.m_hSequence = 2;
    auto& player = *static_cast<CChoreoAnimNodeInstance*>(test.GetInstance().GetNodeInstance(1));
    player.AddLayer(1, 0);
    player.AddLayer(0, 1);
    // The walk's 5 remains on all bones, and only the third gets the gesture's 7 in y. The smile
    // in the lower layer survives the gesture above it.
    EXPECT_THAT(places(), ElementsAre(Vector(0, 0, 5), Vector(10, 0, 5), Vector(10, 7, 5), Vector(10, 0, 5)));
    EXPECT_EQ(smile(), 0.75f);
}

// --- Turning on the spot --------------------------------------------------------------------------------

TEST(FootAdjustmentNode, ArrivesAtItsTarget) {
    // Runs once with the node's own turn times and once driven by the turn clips, which last 0.5
    // seconds. Both must end at the same yaw, although no clip turns by exactly 60.
    for (bool animated : {false, true}) {
        SCOPED_TRACE(animated);
        NodeTest test;
        for (float yaw : {-90.0f, 45.0f, 90.0f}) test.AddSequence("turn", 0, 0.5f).motion = {0, 0, 0, yaw};
        auto& clip = test.AddClip(0);
        auto& node = test.Add<CFootAdjustmentUpdateNode>();
        node.m_pChildNode = ChildOf(clip);
        node.m_clips = {0, 1, 2};
        node.m_bAnimationDriven = animated;
        node.m_flTurnTimeMin = 0.2f;
        node.m_flTurnTimeMax = 0.6f;
        node.m_flStepHeightMax = 10;
        auto* parameter = new CFloatAnimParameter;
        parameter->m_fMinValue = -180, parameter->m_fMaxValue = 180;
        const CAnimParamHandle target = test.AddParameter(parameter);
        node.m_facingTarget = target;
        test.SetParameter(target, 60.0f);
        float yaw = 150;
        test.place.orientation = AxisAngleQuaternion(yaw, {0, 0, 1});
        // An update of no length lets the node see the place and the target before the reset,
        // without using up any time.
        test.GetInstance().Update(test.place, test.time, test.time);
        node.Reset(test.Context(), 0);
        // Without clips the time grows with the angle: 60 of 180 degrees is a third of the way
        // from 0.2 to 0.6, about 0.333 seconds.
        EXPECT_NEAR(node.GetDuration(test.Context()), animated ? 0.5f : 0.2f + 0.4f / 3, 1e-4f);
        // The target is 150 + 60 = 210 degrees, the same direction as -150, and a plain difference
        // from there would give -300.
        EXPECT_NEAR(node.GetFullCycleMotion(test.Context()).yaw, 60, 1e-3f) << "not -300";
        for (int i = 0; i < 12; ++i) {
            // The parameter is relative to the character, so it has to shrink from 60 towards 0 as
            // the yaw approaches 210.
            test.SetParameter(target, 210 - yaw); // it stays where it is
            test.Update(0.05f);
            // Moves the character by the node's own root motion, as a game would. The 12 steps
            // make 0.6 seconds, longer than either turn.
            yaw += node.GetMovementInfo(test.Context()).m_deltaTransform.yaw;
            test.place.orientation = AxisAngleQuaternion(yaw, {0, 0, 1});
        }
        EXPECT_NEAR(yaw, 210, 0.1f);
        EXPECT_TRUE(node.IsFinished(test.Context()));
    }
}

// --- Feet -----------------------------------------------------------------------------------------------

TEST(SequenceMotion, SaysWhereAFootStepsNext) {
    // The walk covers 100 per cycle of 2 seconds, and the foot stands at cycles 0.25 and 0.75, so
    // each stride is half a cycle.
    CTestSequence sequence("walk", 0, 2, true);
    sequence.motion = {100, 0, 0, 0};
    CFootMotion& foot = sequence.feet.emplace_back();
    for (float stance : {0.25f, 0.75f}) {
        CFootStride& stride = foot.m_strides.emplace_back();
        stride.m_definition.m_stanceCycle.m_flCycle = stance;
        stride.m_definition.m_vStancePositionMS = {stance, 0, 0};
    }
    // At 0.5 the foot is half way between its stances, 0.25 of a cycle or 25 units from both. The
    // root faces along y, which is why these distances appear there.
    const CFootMotionState state = SampleFootMotion(sequence, 0, {10, 0, 0, 90}, {0.45f, 0.5f}, 2, true);
    EXPECT_NEAR(state.m_toNextStance.x, 25, 1e-3f);
    EXPECT_NEAR(state.m_rootAtNextStance.y, 25, 1e-3f);
    EXPECT_NEAR(state.m_rootAtStrideStart.y, -25, 1e-3f);
    EXPECT_NEAR(state.m_flStrideProgress, 0.5f, 1e-5f);
    EXPECT_NEAR(state.m_flStrideRate, 1, 1e-5f) << "half of two seconds";
    // There is only foot 0, and asking for another yields an invalid state instead of reading past
    // the end.
    EXPECT_FALSE(SampleFootMotion(sequence, 1, {}, {0.45f, 0.5f}, 2, true).IsValid());

    // The stride goes from the origin to 10 in y, so half way is 5. The offset of 1 on x is
    // measured along that way, which turns it into y and makes 6.
    const Vector ahead = GetPointOfStride({}, {{1, 0, 0}, 0, 0.5f}, {0, 0, 0, 0}, {0, 10, 0, 0}).Position();
    EXPECT_NEAR(ahead.y, 6, 1e-4f) << "half way, and one along the way";
}
