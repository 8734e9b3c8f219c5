/*
 * Checks how an animation graph instance records its updates into a debug replay, and how
 * playback, resimulation and saving bring them back. ReplayTest supplies a graph with one node and
 * one float parameter, and its Record derives the inputs from the number of the update, so a
 * position, a parameter value or an update count tells which frame is being shown. Frame indices
 * start at 0 while Record counts from 1: frame 3 holds the fourth update.
 */
#include "animgraph/debug/debugreplay.h"
#include "animgraph/tags/tagtypes.h"
#include "animgraph/tests/testgraph.h"
#include "schemalib/serialize.h"

#include <gmock/gmock.h>

extern const ClassList g_AnimGraphClasses;
using testing::ElementsAre;

namespace {

struct Listener : IAnimReplayListener {
    void OnFrameRecorded() override { log.push_back("frame recorded"); }
    void OnPlaybackFrameChanged(int frame) override { log.push_back("frame " + std::to_string(frame)); }
    void OnRecordingStarted() override { log.push_back("recording"); }
    void OnRecordingStopped() override { log.push_back("recorded"); }
    void OnPlaybackStarted() override { log.push_back("playing"); }
    void OnPlaybackStopped() override { log.push_back("played"); }
    std::vector<std::string> log;
};

// A node that counts its updates, and a parameter that the game sets.
struct ReplayTest : testing::Test {
    ReplayTest() {
        node = &test.AddNode("root");
        parameter = test.AddParameter(new CFloatAnimParameter);
        node->m_onUpdate = [this](CAnimUpdateContext& context) {
            seen.push_back(context.GetParameterValue(parameter).Get<float>());
        };
        instance = test.Start();
        instance->SetDebugReplay(replay.Get());
    }
    // Update i ends at i / 8 seconds, at x = i and with the parameter at i / 10, so i = 4 gives
    // 0.5, (4, 0, 0) and 0.4. The pose is asked for at y = i, which keeps its transform apart from
    // that of the update. Nothing here stops the recording.
    void Record(int frames) {
        replay->StartRecording();
        for (int i = 1; i <= frames; ++i) {
            instance->GetParameterList().GetParameter(0)->SetValue(float(i) / 10);
            instance->Update({{float(i), 0, 0}, 1, {}}, float(i - 1) / 8, float(i) / 8);
            instance->GetPose({{0, float(i), 0}, 1, {}});
        }
    }
    // Reads the count from the node's data in the instance's context, so it goes back when a
    // recorded frame is restored, unlike seen, which belongs to the fixture.
    int Updates() { return instance->GetContext().Get(node->m_data).m_nUpdates; }

    TestGraph test;
    CTestNode* node;
    CAnimParamHandle parameter;
    std::vector<float> seen;
    CSmartPtr<CAnimationGraphInstance> instance;
    CSmartPtr<CAnimGraphDebugReplay> replay{new CAnimGraphDebugReplay};
};

} // namespace

TEST_F(ReplayTest, ShowsFramesAndThenGoesOnWhereTheyEnded) {
    Record(6);
    ASSERT_EQ(replay->GetFrameCount(), 6);
    EXPECT_EQ(replay->GetCurrentTransform().position, Vector(0, 6, 0));
    replay->SetCurrentFrame(1);
    replay->StartPlayback();
    // Frames are 0.125 seconds apart, so these 0.01 seconds leave frame 1 current, while the 0.14
    // of the next update cross one gap and reach frame 2.
    instance->Update({}, 9, 9.01f);
    EXPECT_EQ(Updates(), 3); // 2, and the pose that was computed again
    EXPECT_EQ(instance->GetSettings().m_startingLocalToWorld.position, Vector(2, 0, 0));
    instance->Update({}, 9.01f, 9.14f);
    EXPECT_EQ(replay->GetCurrentFrame(), 2);

    replay->StopPlayback();
    // The instance goes on from its state after the sixth update, not from the frame last shown,
    // so this is update 7 and its previous place is x = 6.
    instance->Update({{7, 0, 0}, 1, {}}, 0.75f, 0.8f);
    EXPECT_EQ(Updates(), 7);
    EXPECT_EQ(instance->GetSettings().m_prevLocalToWorld.position, Vector(6, 0, 0));
}

TEST(DebugReplay, TellsOfAFramesTagsOnceWhileItIsPaused) {
    TestGraph test;
    const CSmartPtr<CAnimGraphDebugReplay> replay(new CAnimGraphDebugReplay);
    test.graph->m_pTagManagerUpdater->m_tags = {new CStringAnimTag};
    test.AddNode("root").m_onUpdate = [&](CAnimUpdateContext& context) {
        // Pulses during recording only, so the tag events counted in playback have to come from
        // the stored frames.
        if (replay->IsRecording()) context.PulseTag(0, context.GetTime());
    };
    const CSmartPtr<CAnimationGraphInstance> instance = test.Start();
    struct : IAnimTagListener {
        void OnTagEvent(const IAnimTag&, const AnimTagEvent_t&) override { ++count; }
        int count = 0;
    } footfalls;
    const AnimReceipt receipt =
        instance->GetTagManager().RegisterListener(Reflection::GetTypeID<CStringAnimTag>(), &footfalls);
    instance->SetDebugReplay(replay.Get());
    replay->StartRecording();
    for (int i = 0; i < 3; ++i) instance->Update({}, float(i) / 8, float(i + 1) / 8), instance->DispatchEvents();
    EXPECT_EQ(footfalls.count, 3);
    replay->SetPaused(true);
    replay->StartPlayback();
    // Each choice of a frame yields one event however many of the ten updates follow, and going
    // back to frame 1 counts anew, hence three more.
    for (int frame : {1, 2, 1}) {
        replay->SetCurrentFrame(frame);
        for (int i = 0; i < 10; ++i) instance->Update({}, 9, 9.1f), instance->DispatchEvents();
    }
    EXPECT_EQ(footfalls.count, 3 + 3);
}

TEST(DebugReplay, LeavesTheCharacterItsRole) {
    TestGraph test;
    test.AddNode("root");
    const CSmartPtr<CAnimationGraphInstance> game = test.Start(), editors = test.Start({.m_bIsClient = true,
                                                                                        .m_bIsPredicted = true,
                                                                                        .m_bOverrideAuthority = true});
    editors->SetInstanceParam(0.5f);
    // The state comes from an instance started without naming these settings; restoring it must
    // leave the receiver its own flags and parameter.
    ASSERT_TRUE(editors->RestoreInstanceData(game->SaveInstanceData()));
    const PerTickSettings_t& settings = editors->GetSettings();
    EXPECT_TRUE(settings.m_bIsClient && settings.m_bIsPredicted && settings.m_bOverrideAuthority);
    EXPECT_EQ(settings.m_flInstanceParam, 0.5f);
}

TEST_F(ReplayTest, RunsAFrameAgainWithWhatItHadThen) {
    Record(6);
    replay->StartPlayback();
    replay->SetCurrentFrame(0);
    replay->RequestFrameResimulation();
    EXPECT_FALSE(replay->IsFrameResimulationRequested()); // there is nothing before the first frame
    replay->SetCurrentFrame(3);
    replay->RequestFrameResimulation();
    seen.clear();
    // The times given here yield to the recorded ones. Frame 3 runs from the state after frame 2,
    // so the count goes from 3 to 4, the time ends at 4 / 8, and the previous place is that of the
    // third update. The request is used up.
    instance->Update({}, 20, 20.1f);
    EXPECT_THAT(seen, ElementsAre(0.4f));
    EXPECT_EQ(Updates(), 4);
    EXPECT_EQ(instance->GetContext().GetTime(), 0.5f);
    EXPECT_EQ(instance->GetSettings().m_startingLocalToWorld.position, Vector(4, 0, 0));
    EXPECT_EQ(instance->GetSettings().m_prevLocalToWorld.position, Vector(3, 0, 0));
    EXPECT_FALSE(replay->IsFrameResimulationRequested());
}

TEST_F(ReplayTest, FramesOfAnEarlierGraphAreNotShown) {
    Record(3);
    TestGraph changed;
    changed.AddNode("root");
    // The recorded graph has one parameter and this one has two. Frame 2 holds the value 0.3, so
    // the 0 read below shows that nothing of it was applied.
    for (int i = 0; i < 2; ++i) changed.AddParameter(new CFloatAnimParameter);
    CSmartPtr<CAnimationGraphInstance> other = changed.Start();
    other->SetDebugReplay(replay.Get());
    replay->SetCurrentFrame(2);
    replay->StartPlayback();
    replay->RequestFrameResimulation();
    other->Update({}, 1, 1.1f);
    EXPECT_EQ(other->GetContext().GetParameterValue(parameter).Get<float>(), 0);
    EXPECT_FALSE(replay->ApplyInputs(*other));
}

TEST_F(ReplayTest, KeepsTheLatestFrames) {
    EXPECT_EQ(replay->GetFrameCapacity(), 6000);
    replay->SetFrameCapacity(3);
    Record(4);
    EXPECT_EQ(replay->GetFrameCount(), 3);
    // With three slots the fourth update overwrites slot 0, so the oldest frame and the next write
    // are both at slot 1. Frame 0 is now the second update, at 2 / 8, and the duration is 4 / 8 -
    // 2 / 8.
    EXPECT_EQ(replay->m_startIndex, 1);
    EXPECT_EQ(replay->m_writeIndex, 1);
    EXPECT_EQ(replay->GetFrameTime(0), 0.25f);
    EXPECT_EQ(replay->GetDuration(), 0.25f);
    struct : IAnimReplayProgress {
        void OnBegin() override { frames.push_back(-1); }
        void OnEnd() override { frames.push_back(-2); }
        void OnFrame(int frame) override { frames.push_back(frame); }
        std::vector<int> frames;
    } shown;
    instance->SetDebugReplay(replay.Get(), &shown);
    EXPECT_THAT(shown.frames, ElementsAre(-1, 0, 1, 2, -2));
    replay->SetFrameCapacity(0);
    Record(1);
    EXPECT_EQ(replay->GetFrameCount(), 0);
}

TEST(DebugReplay, PlaysInALoopThatAlwaysEnds) {
    // A frame of -1 accepts any result, as long as AdvancePlayback returns. With times 1, 2, 3 an
    // elapsed 1.5 spends 1 on the step to frame 1 and stays there, while 2.5 also takes the step
    // to frame 2 and wraps round to frame 0 with what is left.
    struct Case {
        std::vector<float> times;
        float elapsed;
        int frame;
    } cases[] = {
        {{1, 2, 3}, 2.5f, 0}, // past both others, and the first once more
        {{1, 2, 3}, 0.5f, 0},
        {{1, 2, 3}, 1.5f, 1},
        {{1, 2, 3}, 1e9f, -1}, // anywhere
        {{1}, 5, 0},
        {{1, 1, 1}, 5, 2},
        {{3, 9, 1}, 5, -1},
        {{1, 2, 3}, NAN, 0},
    };
    for (const Case& c : cases) {
        CSmartPtr<CAnimGraphDebugReplay> replay(new CAnimGraphDebugReplay);
        replay->SetFrameCapacity(int(c.times.size()));
        for (int i = 0; i < replay->GetFrameCapacity(); ++i)
            (replay->m_frameList[i] = new CAnimReplayFrame)->m_timeStamp = c.times[i];
        replay->m_frameCount = replay->GetFrameCapacity();
        replay->StartPlayback();
        replay->SetPaused(true);
        replay->AdvancePlayback(c.elapsed);
        EXPECT_EQ(replay->GetCurrentFrame(), 0);
        replay->SetPaused(false);
        replay->AdvancePlayback(c.elapsed);
        EXPECT_TRUE(c.frame < 0 || replay->GetCurrentFrame() == c.frame) << c.elapsed;
    }
}

TEST_F(ReplayTest, TellsItsListeners) {
    Listener listener;
    AnimReceipt receipt = replay->RegisterListener(&listener);
    Record(1);
    replay->StartPlayback();
    replay->StartRecording();
    replay->StopPlayback();
    replay->StopPlayback();
    receipt.reset();
    replay->StartPlayback();
    // Going from recording to playback adds no "recorded" entry, and the two StopPlayback calls
    // leave a single one at the end. The last StartPlayback is missing because the receipt was
    // reset before it.
    EXPECT_THAT(listener.log, ElementsAre("recording", "frame recorded", "playing", "played", "recording", "recorded"));
}

TEST_F(ReplayTest, IsSavedWithItsFrames) {
    RegisterClasses(g_AnimGraphClasses);
    replay->SetFrameCapacity(4);
    Record(2);
    KeyValues3 value;
    ASSERT_TRUE(replay->SaveKV3(value));
    // The unused slots are saved too: two frames, but four elements.
    EXPECT_EQ(value.FindMember("m_frameList")->GetArrayElementCount(), 4);

    CSmartPtr<CAnimGraphDebugReplay> loaded(new CAnimGraphDebugReplay);
    ASSERT_TRUE(loaded->LoadKV3(value));
    EXPECT_TRUE(ObjectsAreEqual(*replay, *loaded));
    instance->SetDebugReplay(loaded.Get());
    loaded->SetCurrentFrame(0);
    loaded->ApplyInstanceData(*instance);
    EXPECT_EQ(Updates(), 1);

    // Negative positions and counts must not be used as they are: loading drops the frames, and
    // recording works again afterwards.
    for (const char* number : {"m_startIndex", "m_writeIndex", "m_frameCount"}) value.FindMember(number)->SetInt(-77);
    ASSERT_TRUE(loaded->LoadKV3(value)); // a damaged file is as good as an empty one
    EXPECT_EQ(loaded->GetFrameCount(), 0);
    loaded->StartRecording();
    instance->Update({}, 5, 5.1f);
    EXPECT_EQ(loaded->GetFrameCount(), 1);
    value.SetString("no replay");
    EXPECT_FALSE(loaded->LoadKV3(value));
}
