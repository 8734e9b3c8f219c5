/*
 * Records poses, tags and events as a demo and checks what comes back, either by playing the bytes
 * in an instance or by decoding them into DemoData_t. DemoTest holds the graph, its demo settings
 * and its tags; Record feeds the demo manager poses computed by RootAt, and Play returns a bone at
 * a given time to compare with the same formula. Tests change the settings before test.Start, and
 * load a recording, or make one in the same instance, before StartPlayback. Compression loses a
 * little, so moving bones are compared within tolerances.
 */
#include "animgraph/components/demosettings.h"
#include "animgraph/demo/demodata.h"
#include "animgraph/demo/demomanager.h"
#include "animgraph/tags/tagtypes.h"
#include "animgraph/tests/testgraph.h"

#include <gtest/gtest.h>

namespace {

constexpr float kTick = 1.0f / 64;

// Records both bones, and the upper one as the place that the lower one reaches for.
struct DemoTest : testing::Test {
    // The skeleton has a root and a head but no tail, so the second entry names a bone that cannot
    // be found. Tag 0 has the ID 70 that a recording refers to, and tag 1 is a plain string tag.
    DemoTest() {
        test.AddNode("root");
        settings->m_settings.m_bones = {{"root"}, {"tail"}, {"head"}};
        settings->m_settings.m_flMaxSplineErrorTranslation = 0.05f;
        test.graph->m_components.push_back(settings);
        footFall->m_tagID = AnimTagID(70);
        test.graph->m_pTagManagerUpdater->m_tags = {CSmartPtr<CAnimTagBase>(footFall),
                                                    CSmartPtr<CAnimTagBase>(new CStringAnimTag)};
    }
    // Covers three kinds of movement at once: x stands still, y grows evenly and z swings, while
    // the bone turns at a steady rate.
    static CTransform RootAt(float time) {
        return {{1, 2 * time, std::sin(3 * time)}, 1, AxisAngleQuaternion(15 * time, {1, 0, 0})};
    }
    // Poses of our own, so that all of them are known.
    std::vector<uint8_t> Record(int ticks) {
        const auto instance = test.Start({.m_nOwnerId = 12});
        Record(*instance, ticks);
        CAnimDemoManager& demo = instance->GetDemoManager();
        EXPECT_EQ(demo.GetEndTick(), ticks - 1);
        // The bytes are copied out because the instance, and its demo manager with it, goes away
        // on return.
        return {demo.GetRecordedData().begin(), demo.GetRecordedData().end()};
    }
    void Record(CAnimationGraphInstance& instance, int ticks) {
        CAnimDemoManager& demo = instance.GetDemoManager();
        EXPECT_TRUE(demo.StartRecording());
        EXPECT_EQ(demo.GetStartTick(), -1);
        CAnimPose pose;
        pose.SetSkeleton(test.graph->GetSkeleton());
        pose.SetToBindPose();
        // The pose is reference counted but lives on the stack; this extra reference keeps the
        // count from reaching zero, and the pose from being deleted, if someone takes a reference
        // and drops it.
        pose.AddRef();
        for (int i = 0; i < ticks; ++i) {
            pose.SetLocalTransform(0, RootAt(i * kTick));
            demo.RecordPose(pose, i * kTick);
            // Processing runs after every second pose, so poses have to wait their turn without
            // getting lost.
            if (i % 2) demo.UpdateProcessing();
        }
        const int size = demo.StopRecording();
        EXPECT_EQ(size, int(demo.GetRecordedData().size()));
    }
    static CTransform Play(CAnimationGraphInstance& instance, float time, int bone) {
        instance.Update({}, time - kTick, time);
        return instance.GetPose({})->GetModelSpaceTransform(bone);
    }

    TestGraph test;
    CSmartPtr<CDemoSettingsComponentUpdater> settings{new CDemoSettingsComponentUpdater};
    CSmartPtr<CFootFallAnimTag> footFall{new CFootFallAnimTag};
};

} // namespace

TEST_F(DemoTest, PlaysWhatWasRecorded) {
    const std::vector<uint8_t> bytes = Record(400);
    // Less than 7.5 bytes for each of the 400 poses.
    EXPECT_LT(bytes.size(), 3000u);
    auto instance = test.Start();
    CAnimDemoManager& demo = instance->GetDemoManager();
    ASSERT_TRUE(demo.LoadRecordedData(bytes));
    EXPECT_EQ(demo.GetStartTick(), 0);
    EXPECT_EQ(demo.GetEndTick(), 399);
    demo.StartPlayback();
    for (int i = 1; i < 400; i += 7) {
        const CTransform bone = Play(*instance, i * kTick, 0), wanted = RootAt(i * kTick);
        EXPECT_LT((bone.position - wanted.position).Length(), 0.3f) << i;
        EXPECT_LT(QuaternionAngleDiff(bone.orientation, wanted.orientation), 6) << i;
        EXPECT_FLOAT_EQ(bone.scale, 1);
    }
    // The recording ends at 399 / 64, a little over 6 seconds, so time 100 lies far beyond it.
    EXPECT_EQ(Play(*instance, 100, 0).position, Vector(1, 0, 0)); // after its end: the bind pose
    demo.StopPlayback();
    EXPECT_FALSE(demo.IsPlayingBack());
}

// The farther a bone is from its parent, the more a lost part of its turn would move it.
TEST_F(DemoTest, BonesThatOnlyTurnStayInTheirPlace) {
    settings->m_settings.m_flMaxSplineErrorTranslation = 0.5f;
    const Vector hips(0, 0, 40);
    test.graph->m_pSkeleton->m_localSpaceTransforms[0].position = hips;
    const auto instance = test.Start();
    CAnimDemoManager& demo = instance->GetDemoManager();
    ASSERT_TRUE(demo.StartRecording());
    CAnimPose pose;
    pose.SetSkeleton(test.graph->GetSkeleton());
    pose.SetToBindPose();
    pose.AddRef();
    for (int i = 0; i < 150; ++i) {
        pose.SetLocalTransform(0, {hips, 1, AxisAngleQuaternion(3 * std::sin(6 * i * kTick), {1, 0, 0})});
        demo.RecordPose(pose, i * kTick);
    }
    demo.StopRecording();
    // A copy of their own, so that the bytes given to LoadRecordedData do not depend on the
    // manager being loaded. The first pass plays the recording straight from the manager that made
    // it, the second plays these bytes.
    const std::vector<uint8_t> bytes(demo.GetRecordedData().begin(), demo.GetRecordedData().end());
    for (bool isLoaded : {false, true}) {
        if (isLoaded) ASSERT_TRUE(demo.LoadRecordedData(bytes));
        demo.StartPlayback();
        float farthest = 0;
        for (int i = 1; i < 149; ++i)
            farthest = std::max(farthest, (Play(*instance, i * kTick, 0).position - hips).Length());
        // The bone is 40 from the origin, where an error of one degree about the origin would
        // already move it by 0.7.
        EXPECT_LT(farthest, 0.6f) << isLoaded; // what the spline and rounding may lose
        demo.StopPlayback();
    }
}

TEST_F(DemoTest, WhoHasRecordedPlaysAllOfIt) {
    const auto instance = test.Start({.m_flInstanceParam = 1.0f / 30});
    for (float none : {0.0f, -1.0f, NAN, INFINITY}) instance->SetInstanceParam(none); // ignored
    Record(*instance, 640);
    // Poses come 64 times a second, but the ticks follow the instance's parameter of 1 / 30: the
    // last pose, at 639 / 64 = 9.98 seconds, falls on tick 299.5, rounded to 300. Had one of the
    // values above been accepted, this would differ.
    EXPECT_EQ(instance->GetDemoManager().GetEndTick(), 300) << "of 30 a second";
    instance->GetDemoManager().StartPlayback();
    for (float time : {1.0f, 4.0f, 7.0f, 9.5f})
        EXPECT_LT((Play(*instance, time, 0).position - RootAt(time).position).Length(), 0.3f) << time;
}

TEST_F(DemoTest, BlocksShareTheirBoundary) {
    const std::vector<uint8_t> bytes = Record(300);
    DemoData_t data;
    BitBufferReader reader(bytes.data(), int(bytes.size()));
    ASSERT_TRUE(data.Read(reader));
    EXPECT_EQ(data.m_nSourceId, 12);
    EXPECT_EQ(data.m_boneInfos[1].m_name, "tail");
    ASSERT_EQ(data.m_frames.size(), 2u);
    // The first block covers ticks 0 to 191 and the second starts on 191 again, so there is no gap
    // between them in which a time would belong to neither.
    EXPECT_EQ(data.m_frames[0].m_nEndTick, 191u);
    EXPECT_EQ(data.m_frames[1].m_nStartTick, 191u);
    EXPECT_FLOAT_EQ(data.m_frames[1].m_flStartTime, 191 * kTick);
    // The missing bone keeps its empty track, so track indices still match those of the bones in
    // the settings.
    EXPECT_TRUE(data.m_frames[0].m_boneTracks[1].m_rotation.m_keys.empty());  // the model has no such bone
    EXPECT_EQ(data.m_frames[0].m_boneTracks[2].m_rotation.m_keys.size(), 1u); // it never moves
}

TEST_F(DemoTest, CutAndDamagedRecordingsKeepTheirFirstBlocks) {
    std::vector<uint8_t> bytes = Record(700);
    auto instance = test.Start();
    CAnimDemoManager& demo = instance->GetDemoManager();
    // As each block starts on the last tick of the one before, blocks end at 191, 382, 573 and
    // finally 699. The cut spoils the last one, so loading reports failure but keeps the three
    // before it, up to 573.
    EXPECT_FALSE(demo.LoadRecordedData(std::span(bytes).first(bytes.size() - 40)));
    EXPECT_EQ(demo.GetEndTick(), 573);
    demo.StartPlayback();
    for (size_t i = 0; i < bytes.size(); i += 3) { // whatever is in there, nothing breaks
        std::vector<uint8_t> damaged = bytes;
        damaged[i] ^= 0xff;
        // The result is ignored here, since a changed byte may or may not make loading fail;
        // playback is already on and has to cope with either.
        demo.LoadRecordedData(damaged);
        Play(*instance, 1, 1);
    }
    EXPECT_FALSE(demo.LoadRecordedData({}));
    EXPECT_EQ(demo.GetEndTick(), 0);
}

TEST_F(DemoTest, EndsOfBonesReachTheirRecordedPlace) {
    for (IKChannelMode mode : {IKChannelMode::OneBone, IKChannelMode::OneBone_Translate}) {
        settings->m_settings.m_bones.clear();
        // With the bone list empty, only the chain from root to head can move anything. Both modes
        // are recorded and played by instances started after this change.
        settings->m_settings.m_ikChains = {{"", mode, "", "root", "head"}};
        const std::vector<uint8_t> bytes = Record(100);
        auto instance = test.Start();
        ASSERT_TRUE(instance->GetDemoManager().LoadRecordedData(bytes));
        instance->GetDemoManager().StartPlayback();
        const CTransform head = ConcatCTransforms(RootAt(1), {{0, 0, 5}, 1, {}});
        const CTransform played = Play(*instance, 1, 1);
        EXPECT_LT(QuaternionAngleDiff(played.orientation, head.orientation), 6);
        if (mode == IKChannelMode::OneBone_Translate) {
            EXPECT_LT((played.position - head.position).Length(), 0.6f);
        } else {
            const Vector root(1, 0, 0); // stays where it is, and only turns
            EXPECT_NEAR((played.position - root).Length(), 5, 0.01f);
            // The root stays at its bind position, so the head cannot reach a target that has
            // moved away with the recorded root. It can only point there, and 0.98 allows an angle
            // of about 11 degrees.
            EXPECT_GT(DotProduct(VectorNormalized(played.position - root), VectorNormalized(head.position - root)),
                      0.98f);
        }
    }
}

TEST_F(DemoTest, LimbsBendToReachTheirRecordedPlace) {
    // A third bone makes a leg of them, which is straight but for a little.
    CAnimSkeleton& skeleton = *test.graph->m_pSkeleton;
    // The new bone needs an entry in each of these arrays, and its two transforms must agree: (1,
    // 0, 0) + (0, 0, 5) + (1, 0, 5) gives (2, 0, 10) in model space.
    skeleton.m_parents.push_back(1);
    skeleton.m_boneNames.push_back("foot");
    skeleton.m_children = {{1}, {2}, {}};
    skeleton.m_localSpaceTransforms.push_back({{1, 0, 5}, 1, {}});
    skeleton.m_modelSpaceTransforms.push_back({{2, 0, 10}, 1, {}});
    // This is 7 away from the root at (1, 0, 0), while the two limbs are 5 and about 5.1 long, so
    // the leg can reach it but has to bend to do so.
    const CTransform place{{4, 2, 6}, 1, AxisAngleQuaternion(40, {0, 0, 1})};

    DemoData_t data;
    data.m_flTickInterval = kTick;
    data.m_ikChainInfos.push_back({{0, 1, 0}, {""}, {"root"}, {"head"}, {"foot"}, IKChannelMode::TwoBone});
    DemoFrame_t frame;
    frame.m_nEndTick = 64;
    frame.m_ikTracks.emplace_back();
    // One key for each track holds the target still for the whole block, so the time at which the
    // foot is checked does not matter.
    frame.m_ikTracks[0].m_rotation.m_keys = {{place.orientation}};
    frame.m_ikTracks[0].m_translation.m_keys = {{place.position}};
    std::vector<uint8_t> bytes(400);
    BitBufferWriter writer(bytes.data(), int(bytes.size()));
    data.WriteHeader(writer);
    frame.Write(writer, {});
    // Rounds up to whole bytes, so that 13 bits would take 2, and drops the unused rest of the
    // buffer.
    bytes.resize((writer.GetNumBitsWritten() + 7) / 8);

    auto instance = test.Start();
    ASSERT_TRUE(instance->GetDemoManager().LoadRecordedData(bytes));
    instance->GetDemoManager().StartPlayback();
    const CTransform foot = Play(*instance, 0.5f, 2);
    EXPECT_LT((foot.position - place.position).Length(), 0.2f);
    EXPECT_LT(QuaternionAngleDiff(foot.orientation, place.orientation), 2);
}

TEST_F(DemoTest, TagsAndEventsAreRecordedWithTheUpdates) {
    KeyValues3 payload;
    payload.SetString("left");
    static_cast<CTestNode&>(*test.graph->m_nodes[0]).m_onUpdate = [&](CAnimUpdateContext& context) {
        const int tick = int(context.GetTime() / kTick + 0.5f);
        // Active on ticks 10 to 19, which is recorded as a span from 10 to 20: it ends at the
        // first tick without the tag.
        if (tick >= 10 && tick < 20) context.ActivateTag(0, context.GetTime());
        context.ActivateTag(1, context.GetTime()); // only the game's code needs it
        if (tick == 15) context.m_FiredEvents.push_back({5, context.GetTime(), &payload, 16});
        if (tick == 16) context.m_FiredEvents.push_back({6, context.GetTime(), &payload, 0}); // isn't for recordings
    };
    auto instance = test.Start();
    CAnimDemoManager& demo = instance->GetDemoManager();
    demo.StartRecording();
    for (int i = 1; i < 30; ++i) instance->Update({}, (i - 1) * kTick, i * kTick), instance->GetPose({});
    demo.StopRecording();

    DemoData_t data;
    BitBufferReader reader(demo.GetRecordedData().data(), int(demo.GetRecordedData().size()));
    ASSERT_TRUE(data.Read(reader));
    ASSERT_EQ(data.m_frames.size(), 1u);
    ASSERT_EQ(data.m_frames[0].m_tagSpans.size(), 1u);
    EXPECT_EQ(data.m_frames[0].m_tagSpans[0].m_nTagId, 70u);
    ASSERT_EQ(data.m_frames[0].m_tagSpans[0].m_spans.size(), 1u);
    EXPECT_FLOAT_EQ(data.m_frames[0].m_tagSpans[0].m_spans[0].m_flStart, 10 * kTick);
    EXPECT_FLOAT_EQ(data.m_frames[0].m_tagSpans[0].m_spans[0].m_flEnd, 20 * kTick);

    const std::vector<uint8_t> bytes(demo.GetRecordedData().begin(), demo.GetRecordedData().end());
    auto other = test.Start();
    ASSERT_TRUE(other->GetDemoManager().LoadRecordedData(bytes));
    other->GetDemoManager().StartPlayback();
    // A reference, so it shows the list as it stands after each call below.
    const auto& events = other->GetContext().m_FiredEvents;
    other->Update({}, 0, 0.1f);
    EXPECT_TRUE(events.empty());
    // Event 5 was fired at 15 / 64 = 0.23 seconds, so it belongs to this step and not to the one
    // before. Event 6, at 0.25, would fall in here too, and the count of one shows that it was
    // left out. The step ends on tick 19, where the node's own callback fires nothing.
    other->Update({}, 0.1f, 0.3f);
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].id, 5u);
    EXPECT_STREQ(events[0].data->GetString(), "left");
    other->GetDemoManager().LoadRecordedData({}); // the event's data has gone
    EXPECT_TRUE(events.empty());
}

TEST_F(DemoTest, ACopyPlaysTheSame) {
    auto instance = test.Start(), other = test.Start();
    // The recorded bytes are a temporary that is gone before the copy is made, so the managers
    // cannot lean on them.
    ASSERT_TRUE(instance->GetDemoManager().LoadRecordedData(Record(100)));
    other->GetDemoManager() = instance->GetDemoManager();
    other->GetDemoManager().StartPlayback();
    EXPECT_EQ(other->GetDemoManager().GetEndTick(), 99);
    EXPECT_LT((Play(*other, 50 * kTick, 0).position - RootAt(50 * kTick).position).Length(), 0.3f);
}

TEST_F(DemoTest, NothingIsRecordedWithoutSettings) {
    settings->m_settings.m_bones.clear();
    auto instance = test.Start();
    // With no bones to record, starting is refused and the manager stays idle.
    EXPECT_FALSE(instance->GetDemoManager().StartRecording());
    EXPECT_FALSE(instance->GetDemoManager().IsRecording());
}
