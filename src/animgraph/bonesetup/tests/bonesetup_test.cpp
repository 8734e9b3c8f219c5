/*
 * Tests the bone setup from compressed clips to finished transforms, mostly on the leg of
 * AnimatedModel. The usual path is to add clips, change the data if needed, call Finish, open a
 * CBoneSetupHandle, call BeginSetup, record into buckets and Evaluate, after which the result pose
 * can be read. Other tests go through SampleSequence, call the pose operations directly or check
 * that bad data are refused. Expected values are small enough to work out by hand.
 */
#include "animatedmodel.h"

#include "animgraph/bonesetup/operations.h"
#include "morv0/logging.h"

#include <functional>

namespace {

// The transforms are relative to the parents. Morphs are a copy, so a test that wants to see them
// calls SampleSequence itself.
std::vector<CTransform> Sample(const AnimatedModel& test, int sequence, float cycle, std::vector<float> morphs = {}) {
    std::vector<CTransform> pose(BONE_COUNT);
    SampleSequence(test.model, sequence, cycle, pose, morphs);
    return pose;
}

float KneeHeight(const AnimatedModel& test, int sequence, float cycle) {
    // The knee's bind position has z at 0, so another height can only come from a clip.
    return Sample(test, sequence, cycle)[KNEE].position.z;
}

const char* kPositions = "CCompressedFullVector3";

struct CalledSequence final : ISequence { // it calls itself
    void Record(CAnimationBucket& bucket, float cycle, float weight) const override {
        // Sequence 0 has to be this one, so it must be the first that is added to the model.
        bucket.CallSequence(0, cycle, weight);
    }
};

struct CaughtLog final : ILoggingListener {
    CaughtLog() {
        LoggingSystem_PushLoggingState(true, true);
        LoggingSystem_RegisterLoggingListener(this);
    }
    // Popping the state also drops the listener, which must not outlive this object.
    ~CaughtLog() { LoggingSystem_PopLoggingState(); }
    void Log(const LoggingContext_t&, const char* message) override { text += message; }
    std::string text;
};

} // namespace

// --- Sampling -------------------------------------------------------------------------------------------

TEST(BoneSetup, SequencesBlendBetweenCompressedFrames) {
    AnimatedModel test;
    // Sequences are numbered in the order of AddClip, so "lift" is 0, "turn" is 1 and "smile" is
    // 2.
    test.AddClip<Vector>("lift", kPositions, POSITIONS, KNEE + 1, {{10, 0, 0}, {10, 0, 4}, {10, 0, 8}});
    test.AddClip<Quaternion>("turn", "CCompressedAnimQuaternion", ROTATIONS, FOOT + 1, {{}, TurnZ(90)});
    test.AddClip<float>("smile", "CCompressedFullFloat", MORPHS, 1, {0, 1});
    test.Finish();
    EXPECT_FLOAT_EQ(KneeHeight(test, 0, 0.5f), 4);
    // Three frames have two steps: 0.75 * 2 is 1.5, halfway between heights 4 and 8. Below, cycles
    // outside 0 to 1 stop at the ends and don't loop.
    EXPECT_FLOAT_EQ(KneeHeight(test, 0, 0.75f), 6);
    EXPECT_FLOAT_EQ(KneeHeight(test, 0, 7), 8) << "the last frame";
    EXPECT_FLOAT_EQ(KneeHeight(test, 0, -1), 0);
    EXPECT_EQ(Sample(test, 0, 1)[FOOT].position, Vector(10, 0, 0)) << "what isn't animated stays";
    EXPECT_NEAR(QuaternionAngleDiff(Sample(test, 1, 0.5f)[FOOT].orientation, TurnZ(45)), 0, 0.1f);
    // The 7s show that both values are written: the first becomes a quarter of the way from 0 to
    // 1, and the second, which has no controller, is cleared.
    std::vector<float> morphs{7, 7};
    std::vector<CTransform> pose(BONE_COUNT);
    SampleSequence(test.model, 2, 0.25f, pose, morphs);
    EXPECT_EQ(morphs, (std::vector<float>{0.25f, 0}));
}

TEST(BoneSetup, SequencesMoveTheCharacterAsTheirFramesSay) {
    // Two units ahead, then one more on a curve to the left.
    const CClipSequence turn({.m_flDuration = 2, .m_RootMotion = {{}, {2, 0, 0, 0}, {2, 1, 0, 90}}}, 0);
    struct Case {
        float from, to;
        PositionAndYaw_t movement;
    };
    // For 0.5 to 1.25, the root starts at (2, 0). One loop ends at (2, 1) turned by 90 degrees,
    // and a quarter more adds 1 unit ahead, which now points left, giving (2, 2). The difference
    // is (0, 2) and 90 degrees. Four loops close a square, but their yaw adds up to 360 and isn't
    // wrapped to 0.
    const Case cases[] = {
        {0, 0.25f, {1, 0, 0, 0}},
        {0, 1, {2, 1, 0, 90}},
        {1, 0, {-1, 2, 0, -90}},
        {0.5f, 1, {0, 1, 0, 90}},
        {0.5f, 1.25f, {0, 2, 0, 90}}, // into the next loop, which begins to the left
        {-0.5f, 0, {0, 1, 0, 90}},
        {0, 4, {0, 0, 0, 360}},
        {0, NAN, {}},
    };
    for (const Case& c : cases) {
        const PositionAndYaw_t difference = turn.GetMovement(c.from, c.to) - c.movement;
        // Distance and angle are summed, so one bound covers both.
        EXPECT_NEAR(difference.Position().Length() + std::abs(difference.yaw), 0, 1e-4f) << c.from << " to " << c.to;
    }
    // Cycle 0.25 lies in the first of two steps, which goes 2 units in one of the 2 seconds.
    EXPECT_EQ(turn.GetVelocity(0.25f), Vector(2, 0, 0));
    EXPECT_EQ(CClipSequence({}, 0).GetMovement(0, 1), PositionAndYaw_t()) << "one that stands still";
}

TEST(BoneSetup, LongAnimationsHaveTheirFramesInBlocks) {
    AnimatedModel test;
    // Five frames, two a block; each block also has the next one's first. The last frame lies in a block of its own.
    const std::vector<Vector> frames[] = {
        {{0, 0, 0}, {0, 0, 1}, {0, 0, 2}}, {{0, 0, 2}, {0, 0, 3}, {0, 0, 4}}, {{0, 0, 4}}};
    // AddClip stores the first block as segment 0; the loop appends the other two as segments 1
    // and 2.
    AnimationClip_t& clip = test.AddClip<Vector>("long", kPositions, POSITIONS, KNEE + 1, frames[0]);
    for (int block = 1; block < 3; ++block) {
        const std::vector<uint8_t> values = ToBytes(frames[block]);
        const CompressorInput_t input{0, values};
        test.blocks[0]->m_Segments.push_back(
            {.m_Bytes = *CompressSegment(*FindCompressedForm(kPositions), {&input, 1})});
    }
    // AddClip counted only the three frames it was given, so the clip is corrected to the whole
    // animation before Finish.
    clip.m_nFrameCount = 5;
    clip.m_nFramesPerBlock = 2;
    // One entry for each block, listing its segments. The third has none, and the last frame's
    // segment comes after it.
    clip.m_FrameBlocks = {{0}, {1}, {}, {2}};
    test.Finish();
    // The height equals the frame number, and a step of 1/16 in the cycle is a quarter of a frame.
    // The 17 samples thus meet the five frames, three points between neighbours and the seam
    // between blocks at frame 2.
    for (int quarter = 0; quarter <= 16; ++quarter)
        EXPECT_FLOAT_EQ(KneeHeight(test, 0, float(quarter) / 16), float(quarter) / 4);
}

TEST(BoneSetup, BonesCanMoveWithAnotherParentForAWhile) {
    AnimatedModel test;
    // Only the hip turns, by 90 degrees over two frames, and the rest of the leg would follow it
    // stiffly.
    AnimationClip_t& clip =
        test.AddClip<Quaternion>("swap", "CCompressedFullQuaternion", ROTATIONS, HIP + 1, {{}, TurnZ(90)});
    clip.m_LocalHierarchy = {{"toe", "", 0, 0, 1, 1}};
    test.Finish();
    // Seen from the model, the toe goes straight from (30, 0) to (0, 30); on the leg it would go round.
    const std::vector<CTransform> pose = Sample(test, 0, 0.5f);
    CTransform toe;
    // Each bone's parent is the one before it, so joining the local transforms in order gives the
    // toe in the model.
    for (const CTransform& bone : pose) toe = ConcatCTransforms(toe, bone);
    // Halfway along the straight line is (15, 15). On the leg, 30 units at 45 degrees would be
    // about (21.2, 21.2).
    EXPECT_NEAR(toe.position.x, 15, 0.01f);
    EXPECT_NEAR(toe.position.y, 15, 0.01f);

    CBoneSetupPose used(&test.model, 0);
    // This makes the morphs present although the clip has none, so the fetch has to drop what the
    // pose held before.
    used.Write(MORPHS);
    PoseOperations::FetchCycle(used, 0, 0.5f);
    EXPECT_FALSE(used.IsPresent(MORPHS)) << "another animation's";
}

// --- Damaged files --------------------------------------------------------------------------------------

TEST(BoneSetup, DamagedSegmentsLeaveTheModelsDefaults) {
    // The damage is done to the bytes of the only segment or to the list of forms. Each row has a
    // piece of the message that the log must contain.
    struct {
        const char* what;
        std::function<void(AnimationDataBlock_t&)> damage;
        const char* message;
    } cases[] = {
        {"form -1",
         [](auto& data) { data.m_Segments[0].m_Bytes[0] = data.m_Segments[0].m_Bytes[1] = 0xff; },
         "out of bounds"},
        {"unknown form", [](auto& data) { data.m_Forms[6] = CUtlString("CCompressedNothing"); }, "CCompressedNothing"},
        {"another type", [](auto& data) { data.m_Segments[0].m_Bytes[0] = 1; }, "damaged segment"},
        {"too many elements", [](auto& data) { data.m_Segments[0].m_Bytes[5] = 0xff; }, ""},
        {"cut off", [](auto& data) { data.m_Segments[0].m_Bytes.resize(20); }, "damaged segment"},
        {"empty", [](auto& data) { data.m_Segments[0].m_Bytes.clear(); }, "damaged segment"},
    };
    for (auto& damaged : cases) {
        AnimatedModel test;
        test.AddClip<Vector>("lift", kPositions, POSITIONS, KNEE + 1, {{10, 0, 9}, {10, 0, 9}});
        // The clip shares this block, so the change reaches it. Finish still succeeds, since this
        // kind of damage is only found when the clip is fetched.
        damaged.damage(*test.blocks[0]);
        test.Finish();
        // Created after Finish, so that it catches just what the sampling says.
        CaughtLog log;
        // An intact clip would give 9 in both frames; 0 is the knee's default position.
        EXPECT_EQ(KneeHeight(test, 0, 0.5f), 0) << damaged.what;
        EXPECT_NE(log.text.find(damaged.message), std::string::npos) << damaged.what << log.text;
    }
}

TEST(BoneSetup, ContradictoryAnimationDataAreRefused) {
    // Each change breaks one rule that other code relies on without checking, such as defaults of
    // the channel's size, at least one level of detail, or rotations that lie in a quaternion
    // channel. Channels have five elements for the bones, so element 5 is the first that doesn't
    // exist.
    const std::function<void(CModelAnimationData&)> cases[] = {
        [](auto& data) { data.m_Channels[POSITIONS].m_nElementCount = -1; },
        [](auto& data) { data.m_Channels[POSITIONS].m_Defaults.pop_back(); },
        [](auto& data) { data.m_Bones[0].m_Rotation.m_nElement = 5; },
        [](auto& data) { data.m_Bones[0].m_Rotation.m_nChannel = POSITIONS; },
        [](auto& data) { data.m_LODs[0].m_Bones[0] = BONE_COUNT; },
        [](auto& data) { data.m_LODs.clear(); },
        [](auto& data) { data.m_WeightLists[0].m_Channels[0].m_LODs[0].m_Elements[0] = 5; },
        [](auto& data) { data.m_WeightLists[0].m_Channels[0].m_LODs[0].m_Weights.pop_back(); },
        [](auto& data) { data.m_Clips[0].m_FrameBlocks[0][0] = 1; },
        [](auto& data) { data.m_Clips[0].m_ChannelMap[0] = CHANNEL_COUNT; },
        [](auto& data) { data.m_Clips[0].m_ChannelMap.clear(); },
    };
    for (const auto& damage : cases) {
        // A fresh model for each case keeps one change from hiding the next.
        AnimatedModel test;
        test.AddClip<Vector>("lift", kPositions, POSITIONS, KNEE + 1, {{10, 0, 9}});
        damage(*test.data);
        CaughtLog log;
        // SetAnimationData is called directly because Finish expects success. The number printed
        // is the index of the case.
        EXPECT_FALSE(test.model.SetAnimationData(test.data)) << &damage - cases;
        // Refused data must not stay attached to the model.
        EXPECT_FALSE(test.model.GetAnimationData());
        EXPECT_NE(log.text, "");
    }
}

// --- Operations -----------------------------------------------------------------------------------------

namespace {
struct OperationTest {
    AnimatedModel test;
    OperationTest() {
        // List 0 has full weights. List 1 is a copy with weights of one half, whose flag for
        // weights of 1 has to be cleared as well.
        test.data->m_WeightLists.push_back(test.data->m_WeightLists[0]);
        test.data->m_WeightLists[1].m_sName = "half";
        for (auto& channel : test.data->m_WeightLists[1].m_Channels) {
            channel.m_LODs[0].m_bAllWeightsAreOne = false;
            for (float& weight : channel.m_LODs[0].m_Weights) weight = 0.5f;
        }
        // These clips have a single frame and animate one channel each, so an operation meets a
        // pose in which the others are absent.
        test.AddClip<Vector>("lift", kPositions, POSITIONS, KNEE + 1, {{10, 0, 4}});
        test.AddClip<Quaternion>("turn", "CCompressedFullQuaternion", ROTATIONS, KNEE + 1, {TurnZ(60)});
        test.AddClip<float>("grow", "CCompressedFullFloat", SCALES, KNEE + 1, {3});
        test.AddClip<Quaternion>("kick", "CCompressedFullQuaternion", ROTATIONS, HIP + 1, {TurnZ(60)});
        test.Finish();
    }
    // Of the knee, after the three animations "lift", "turn" and "grow" were put together by the operation.
    CTransform Knee(const std::function<void(CAnimationBucket& pose, const CAnimationBucket& other)>& record) {
        CBoneSetupHandle setup(&test.model);
        setup->BeginSetup();
        // The operation is applied three times, once for each clip, so a row's result gathers
        // position, rotation and scale. "kick" is clip 3 and is left out.
        for (int clip = 0; clip < 3; ++clip) {
            // This bucket is given back at the end of each round, before Evaluate runs what was
            // recorded.
            CAnimationBucket other(*setup.operator->());
            other.FetchFrame(clip, 0);
            record(setup->GetRootBucket(), other);
        }
        setup->Evaluate(0);
        return setup->GetResultPose().GetBoneTransform(KNEE);
    }
};
} // namespace

TEST(BoneSetup, OperationsWorkOnEachTypeInItsWay) {
    OperationTest test;
    using Bucket = CAnimationBucket;
    // The knee starts at (10, 0, 0) with no turn and scale 1, and the clips hold (10, 0, 4), 60
    // degrees and 3. Half a slerp gives height 2, 30 degrees and scale 2. Adding sums positions to
    // (20, 0, 4) but multiplies scales, and subtracting divides, hence 1/3. Three copies keep all
    // three values, as a copy leaves alone what the other pose doesn't have.
    struct {
        const char* what;
        std::function<void(Bucket&, const Bucket&)> record;
        Vector position;
        float degrees, scale;
    } cases[] = {
        {"copy", [](Bucket& a, const Bucket& b) { a.Copy(b); }, {10, 0, 4}, 60, 3},
        {"slerp", [](Bucket& a, const Bucket& b) { a.Slerp(b, 0, 0.5f); }, {10, 0, 2}, 30, 2},
        {"slerp by weights", [](Bucket& a, const Bucket& b) { a.Slerp(b, 1, 1); }, {10, 0, 2}, 30, 2},
        {"slerp of nothing", [](Bucket& a, const Bucket& b) { a.Slerp(b, 0, NAN); }, {10, 0, 0}, 0, 1},
        {"blend", [](Bucket& a, const Bucket& b) { a.Blend(b, 0.5f); }, {10, 0, 2}, 30, 2},
        {"add", [](Bucket& a, const Bucket& b) { a.Add(b, 0, 1); }, {20, 0, 4}, 60, 3},
        {"add by weights", [](Bucket& a, const Bucket& b) { a.Add(b, 1, 1); }, {15, 0, 2}, 30, 2},
        {"subtract", [](Bucket& a, const Bucket& b) { a.Subtract(b, 0); }, {0, 0, -4}, -60, 1 / 3.0f},
        {"a weight list that isn't there", [](Bucket& a, const Bucket& b) { a.Add(b, 9, 1); }, {10, 0, 0}, 0, 1},
    };
    for (auto& row : cases) {
        const CTransform knee = test.Knee(row.record);
        EXPECT_LT((knee.position - row.position).Length(), 0.001f) << row.what;
        EXPECT_NEAR(QuaternionAngleDiff(knee.orientation, TurnZ(row.degrees)), 0, 0.2f) << row.what;
        // Rotations get a wider tolerance than positions and scales.
        EXPECT_NEAR(knee.scale, row.scale, 0.001f) << row.what;
    }
    // Scaling by 1 after each copy must leave the rotation as it was.
    const CTransform scaled = test.Knee([](Bucket& a, const Bucket& b) {
        a.Copy(b);
        a.Scale(1);
    });
    EXPECT_NEAR(QuaternionAngleDiff(scaled.orientation, TurnZ(60)), 0, 0.1f);
}

TEST(BoneSetup, WorldspaceKeepsHowUnweightedBonesAreTurnedInTheModel) {
    OperationTest test;
    // The model already has its data, so a changed copy is given to it instead of altering them in
    // place.
    auto data = std::make_shared<CModelAnimationData>(*test.test.data);
    // Only the hip has a weight. The knee below it is the bone that needs a counter-turn.
    data->m_WeightLists[1].m_BoneWeights = {1, 0, 0, 0};
    ASSERT_TRUE(test.test.model.SetAnimationData(data));
    CBoneSetupHandle setup(&test.test.model);
    setup->BeginSetup();
    {
        CAnimationBucket kick(*setup.operator->()), moved(*setup.operator->());
        // Worldspace skips bones whose position is absent in the other pose. The clip has only a
        // rotation, so without this step the hip wouldn't turn.
        kick.Slerp(setup->GetRootBucket(), 0, 1); // all channels
        CAnimationBucket fetched(*setup.operator->());
        fetched.FetchFrame(3, 0);
        kick.Slerp(fetched, 0, 1);
        setup->GetRootBucket().Worldspace(kick, 1, 1);
        // The pose is both source and target here, which Transform has to bear.
        setup->GetRootBucket().Transform(setup->GetRootBucket(), {0, 0, 7}, {});
    }
    setup->Evaluate(0);
    const CBoneSetupPose& pose = setup->GetResultPose();
    EXPECT_NEAR(QuaternionAngleDiff(pose.GetBoneTransform(HIP).orientation, TurnZ(60)), 0, 0.1f);
    // The hip turned by 60 degrees and the knee faced straight ahead in the model before, so it
    // needs -60 on its parent to stay so.
    EXPECT_NEAR(QuaternionAngleDiff(pose.GetBoneTransform(KNEE).orientation, TurnZ(-60)), 0, 0.1f);
    EXPECT_EQ(pose.GetBoneTransform(KNEE).position, Vector(10, 0, 0));
    EXPECT_EQ(pose.GetBoneTransform(HIP).position, Vector(0, 0, 7));
}

TEST(BoneSetup, LockedFeetStayWhereTheyWere) {
    OperationTest test;
    // Bends the knee by 60 degrees, locks the foot, moves the skeleton by (2, 1, 0) and restores.
    // The result is the foot's transform in the model.
    const auto footAfter = [&](float weight, float rotationWeight) {
        CBoneSetupHandle setup(&test.test.model);
        setup->BeginSetup();
        CAnimationBucket& root = setup->GetRootBucket();
        {
            CAnimationBucket bent(*setup.operator->());
            bent.FetchFrame(1, 0);
            root.Slerp(bent, 0, 1);
        }
        // The knee's grandparent would lie above the root, so this call has to leave no lock
        // behind.
        root.IKLockInPlace(KNEE, 1, 1, true); // it has no limb
        root.IKLockInPlace(FOOT, weight, rotationWeight, true);
        root.Transform(root, {2, 1, 0}, {});
        root.IKRestoreAll();
        setup->Evaluate(0);
        const CBoneSetupPose& pose = setup->GetResultPose();
        CTransform foot;
        // The locals are joined from the root down, in the order of the chain.
        for (int bone : {HIP, KNEE, FOOT}) foot = ConcatCTransforms(foot, pose.GetBoneTransform(bone));
        return foot;
    };
    // The knee lies at (10, 0, 0), and the foot 10 units further at 60 degrees, which makes about
    // (15, 8.66, 0).
    const Vector before = Vector(10, 0, 0) + QuaternionRotate(TurnZ(60), Vector(10, 0, 0));
    EXPECT_LT((footAfter(1, 1).position - before).Length(), 0.01f);
    // Half the weight aims halfway between the moved and the locked place, so half of the shift by
    // (2, 1, 0) remains. With weight 0 all of it does.
    EXPECT_LT((footAfter(0.5f, 0).position - before - Vector(1, 0.5f, 0)).Length(), 0.01f);
    EXPECT_LT((footAfter(0, 0).position - before - Vector(2, 1, 0)).Length(), 0.01f);
    EXPECT_NEAR(QuaternionAngleDiff(footAfter(1, 1).orientation, TurnZ(60)), 0, 0.1f);
}

// --- Recording ------------------------------------------------------------------------------------------

TEST(BoneSetup, RecordingHasLimits) {
    AnimatedModel test;
    // The model's only sequence, so it has index 0 and calls itself.
    test.model.m_Sequences.push_back(CSmartPtr<ISequence>(new CalledSequence));
    test.Finish();
    CBoneSetupHandle setup(&test.model);
    setup->BeginSetup();
    // There is no sequence 1, so nothing may be recorded for it.
    EXPECT_FALSE(setup->AccumulateSequence(1, 0, 1));
    EXPECT_TRUE(setup->AccumulateSequence(0, 0, 1));
    // The first call has depth 0, and 64 nested ones follow before the recursion is cut off, which
    // makes 65.
    EXPECT_EQ(setup->GetOperations().size(), 65u);
    EXPECT_EQ(setup->GetOperations().back().m_nDepth, 64);
    // Far more than fit: the list stops at 513 operations. After the 65 calls there is room for
    // 448 fetches, numbered 0 to 447, and later ones are dropped.
    for (int i = 0; i < 1000; ++i) setup->GetRootBucket().FetchCycle(i, 0);
    EXPECT_EQ(setup->GetOperations().size(), 513u);
    EXPECT_EQ(setup->GetOperations().back().m_nSequence, 513 - 65 - 1);
    // The model has no clips, so the recorded fetches name none that exist. Evaluate has to get
    // through them and empty the list.
    setup->Evaluate(0);
    EXPECT_TRUE(setup->GetOperations().empty());
}

TEST(BoneSetup, BucketsAreUsedAgain) {
    // Buckets can be handed out without a model.
    CBoneSetupHandle setup(nullptr);
    // Held by pointer so that it can be released while the second one is still in use.
    auto first = std::make_unique<CAnimationBucket>(*setup.operator->());
    const CAnimationBucket second(*setup.operator->());
    EXPECT_EQ(first->GetIndex(), 1);
    EXPECT_EQ(second.GetIndex(), 2);
    first.reset();
    // The lowest free index is given out again, although 2 is still taken.
    EXPECT_EQ(CAnimationBucket(*setup.operator->()).GetIndex(), 1);
}

TEST(BoneSetup, TheLevelOfDetailFitsTheBones) {
    AnimatedModel test;
    // The masks have one bit for each bone: 8 is the toe, and 12 is the toe and the foot.
    test.data->m_LODs = {{.m_nFlags = 0, .m_MissingBones = {0}, .m_bUsageA = true},
                         {.m_nFlags = 0x10, .m_MissingBones = {8}, .m_bUsageA = true, .m_bUsageB = true},
                         {.m_nFlags = 0x10, .m_MissingBones = {12}}};
    // Each channel of a weight list needs a list of elements for each level of detail, so the two
    // new levels get empty ones.
    for (auto& channel : test.data->m_WeightLists[0].m_Channels) channel.m_LODs.resize(3);
    test.Finish();
    CBoneSetupHandle setup(&test.model);
    const uint32_t toe = 8, hip = 1;
    EXPECT_EQ(setup->ChooseLOD({&toe, 1}, 0), 0);
    EXPECT_EQ(setup->ChooseLOD({&toe, 1}, 2), 2) << "none fits";
    EXPECT_EQ(setup->ChooseLOD({&hip, 1}, 2), 1);
    // There are three levels, so asking for 3 ends at the last, 2.
    EXPECT_EQ(setup->ChooseLOD({}, 3), 2);
    EXPECT_EQ(setup->ChooseLOD({}, 1), 1);
}

TEST(BoneSetup, SamplesHaveWhatOnlyTheLastLevelOfDetailHas) {
    AnimatedModel test;
    // The clip has its data only at the second level, which the next statement creates.
    test.AddClip<Vector>("lift", "CCompressedFullVector3", POSITIONS, FOOT + 1, {{0, 7, 0}}).m_LODMasks = {0, 1};
    // The new first level knows just the hip and pushes the full one to index 1. The weight lists
    // get an empty entry at the same place, so that both stay in step.
    test.data->m_LODs.insert(test.data->m_LODs.begin(), {.m_AnimatedBones = {1}, .m_Bones = {HIP}});
    for (auto& channel : test.data->m_WeightLists[0].m_Channels)
        channel.m_LODs.insert(channel.m_LODs.begin(), CModelAnimationData::ElementList_t{true});
    test.Finish();
    // The morph keeps its weight of 1 although the list of the first level is empty.
    EXPECT_EQ(test.data->GetControllerWeights(test.data->m_WeightLists[0]), std::vector<float>{1});

    std::vector<CTransform> bones(BONE_COUNT);
    SampleSequence(test.model, 0, 0, bones, {});
    EXPECT_EQ(bones[FOOT].position.y, 7);
    CBoneSetupHandle setup(&test.model);
    setup->BeginSetup(0, bones, {});
    // With weight 0 the sequence adds nothing, so the height of 7 can only come from the bones
    // passed to BeginSetup.
    setup->AccumulateSequence(0, 0, 0);
    setup->Evaluate({}, 3);
    EXPECT_EQ(setup->GetResultPose().GetBoneTransform(FOOT).position.y, 7) << "of the pose that it was given";
}

TEST(BoneSetup, ItTellsWhatItDid) {
    OperationTest test;
    CBoneSetupHandle setup(&test.test.model);
    BoneSetupDebugRecord_t record;
    // Attached before BeginSetup, so that the record sees the whole setup.
    setup->SetDebugRecord(&record);
    setup->BeginSetup();
    setup->AccumulateSequence(0, 0.5f, 1);
    // Sequence -1 is passed over without a message, while 99 is reported, so three calls leave two
    // messages.
    setup->AccumulateSequence(-1, 0, 1);
    setup->AccumulateSequence(99, 0, 1);
    setup->GetRootBucket().IKRestoreAll();
    setup->Evaluate(0);
    EXPECT_EQ(record.m_Messages,
              (std::vector<CUtlString>{"Sequence( lift, 0.500 ) : 1.000", "Sequence out of range: 99"}));
    // The number in front is the bucket. The call writes to the root, 0, and CClipSequence::Record
    // fetches into a temporary bucket, 1, before it blends that into the root. The restore is
    // listed even though nothing was locked.
    EXPECT_EQ(record.m_Operations,
              (std::vector<CUtlString>{"0.CallSequence( lift, 0.50, 1.00 )",
                                       "1.FetchCycle( lift, 0.50 )",
                                       "0.Slerp( , 1, 1.00 )",
                                       "0.IKRestoreAll( )"}));
    EXPECT_EQ(record.m_Fetched, (std::vector<CUtlString>{"lift (0.50)"}));
}
