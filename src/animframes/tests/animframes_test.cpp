/*
 * Tests the animation code on a small arm whose values can be worked out by hand. Its "number"
 * stream holds the number of each frame, so reading it back shows which source frames went where;
 * its bones turn and scale, so that a wrong order of transforms shows up. Ranges and crossfades
 * run through tables of cases, while changes of bones are compared with a second, untouched arm or
 * with the same result reached another way.
 */
#include "animframes/bonespaces.h"
#include "animframes/frameranges.h"
#include "meshprocessing/scaleandmirror.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// An arm that turns while it moves, with its bones out of order, and a stream that holds the number of the frame.
struct ArmAnimation : CAnimFrameData {
    // The streams are added in the order of these members, which gives hand 0, arm 1, root 2 and
    // number 3. Each child comes before its parent, so code that relied on the order of the
    // streams would fail.
    int hand = AddStream("hand", MeshStreamType::Transform), arm = AddStream("arm", MeshStreamType::Transform),
        root = AddStream("root", MeshStreamType::Transform), number = AddStream("number", MeshStreamType::GenericFloat);

    explicit ArmAnimation(int frameCount) {
        SetStreamParent(hand, arm);
        SetStreamParent(arm, root);
        // Must come before the loop: until then the streams have no values to write to.
        SetFrameCount(frameCount);
        for (int frame = 0; frame < frameCount; ++frame) {
            const float f = float(frame);
            // The root's scale of 2 and its turning affect the bones below it, so model space
            // differs clearly from local space.
            GetStream(root).GetValues<CTransform>()[frame] = {{f, 0, 0}, 2, AngleQuaternion({0, 10 * f, 0})};
            GetStream(arm).GetValues<CTransform>()[frame] = {{0, 0, 5}, 1, AngleQuaternion({f, 0, 30})};
            GetStream(hand).GetValues<CTransform>()[frame] = {{3, 0, f}, 1, AngleQuaternion({0, -40, f})};
            GetStream(number).GetValues<float>()[frame] = f;
        }
    }
};

std::vector<float> Numbers(const CAnimFrameData& animation) {
    // Without a "number" stream, FindStream gives -1 and GetStream the invalid stream. The list is
    // then empty, which is what cases without a result expect.
    const std::span<const float> values =
        animation.GetStream(animation.FindStream("number", MeshStreamType::GenericFloat)).GetValues<float>();
    return {values.begin(), values.end()};
}

void ExpectSameBones(const CAnimFrameData& a, const CAnimFrameData& b) {
    // Goes over all streams. One that holds no transforms gives the default on both sides, so it
    // adds nothing to the comparison.
    for (int i = 0; i < a.GetStreamCount(); ++i)
        for (int frame = 0; frame < a.GetFrameCount(); ++frame)
            EXPECT_TRUE(CTransformsAlmostEqual(
                a.GetStream(i).GetFrame<CTransform>(frame), b.GetStream(i).GetFrame<CTransform>(frame), 1e-4f, 1e-4f))
                << a.GetStreamName(i) << " at " << frame;
}

} // namespace

TEST(AnimFrames, StreamsAreToldApartByTypeAndName) {
    ArmAnimation animation(3);
    // Names are compared without case, so this is the existing bone. The same name with another
    // type, below, is a new stream.
    EXPECT_EQ(animation.AddStream("HAND", MeshStreamType::Transform), -1);
    const int extra = animation.AddStream("hand", MeshStreamType::GenericFloat);
    EXPECT_EQ(extra, 4);
    EXPECT_EQ(animation.GetStream(extra).GetValueCount(), 3);
    // The new stream holds floats and can't be a parent. The refusal must leave the old parent in
    // place.
    EXPECT_FALSE(animation.SetStreamParent(animation.hand, extra));
    EXPECT_EQ(animation.GetStream(animation.hand).m_nParent, animation.arm);
    EXPECT_STREQ(animation.GetStreamName(9), "InvalidStream");

    // "a" and "A" count as equal, so the first list is refused as a whole and stream 0 is still
    // "hand".
    const CUtlString same[] = {"a", "b", "c", "d", "A"}, names[] = {"a", "b", "c", "d", "e"};
    EXPECT_FALSE(animation.RenameStreams(same));
    EXPECT_STREQ(animation.GetStreamName(0), "hand");
    EXPECT_TRUE(animation.RenameStreams(names));
    EXPECT_THAT(animation.GetStreamNames(), ElementsAreArray(names));
}

TEST(AnimFrames, ANegativeFrameRateReversesTheAnimation) {
    ArmAnimation animation(3);
    animation.SetFrameRate(-24);
    EXPECT_EQ(animation.GetFrameRate(), 24);
    EXPECT_THAT(Numbers(animation), ElementsAre(2, 1, 0));
    // The root's x is the number of its frame, so bones have to be reversed along with the
    // numbers.
    EXPECT_EQ(animation.GetStream(animation.root).GetFrame<CTransform>(0).position.x, 2);
}

TEST(AnimFrames, NewFramesHaveDefaultValues) {
    ArmAnimation animation(1);
    EXPECT_EQ(animation.AddFrame(), 1);
    EXPECT_EQ(animation.GetStream(animation.root).GetValues<CTransform>()[1], CTransform());
    // Frame 0 holds its own number, and the added frame the default 0.
    EXPECT_THAT(Numbers(animation), ElementsAre(0, 0));
}

TEST(AnimFrames, CopiesWhatTheFlagsSay) {
    const ArmAnimation source(2);
    CAnimFrameData copy(12);
    // Without flags this does nothing; the next call copies the frames alone, so the rate of 12
    // stays.
    copy.CopyFrom(source, 0);
    copy.CopyFrom(source, CAnimFrameData::COPY_FRAMES);
    EXPECT_EQ(copy.GetFrameRate(), 12);
    EXPECT_EQ(copy.GetStreamCount(), 4);
    // Settings alone still clear the destination, so the streams of the copy before are gone. The
    // rate of 30 is the source's default.
    copy.CopyFrom(source, CAnimFrameData::COPY_SETTINGS);
    EXPECT_EQ(copy.GetFrameRate(), 30);
    EXPECT_EQ(copy.GetStreamCount(), 0);
    EXPECT_EQ(copy.GetFrameCount(), 0);
}

TEST(AnimFrames, ParentsComeFirstInTheHierarchy) {
    ArmAnimation animation(1);
    const CUtlVector<AnimBone_t> bones = animation.BuildBoneHierarchy();
    ASSERT_EQ(bones.Count(), 3);
    const int streams[] = {animation.root, animation.arm, animation.hand};
    // The bones form one line, so each one's parent is the entry before it, its depth is its
    // place, and only the last is a leaf.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(bones[i].stream, streams[i]);
        EXPECT_EQ(bones[i].parent, i - 1);
        EXPECT_EQ(bones[i].depth, i);
        EXPECT_EQ(bones[i].isLeaf, i == 2);
    }
    // SetStreamParent accepts this. The hierarchy must still come to an end and list each bone
    // once.
    animation.SetStreamParent(animation.root, animation.hand); // a circle
    EXPECT_EQ(animation.BuildBoneHierarchy().Count(), 3);
}

TEST(AnimFrames, RangesAndHeldFrames) {
    // The source has frames 0 to 9, and `frames` lists the numbers expected in the result. With
    // holds on 20 and 21 only the first is told. The count of 4294967295 is a range of 2147483648
    // frames plus 2147483647 held ones, more than 32-bit signed arithmetic could hold.
    const struct {
        int start, end;
        AnimHoldFrames holds;
        std::vector<float> frames;
        const char* error;
    } cases[] = {
        {2, -1, {}, {2, 3, 4, 5, 6, 7, 8, 9}, ""},
        {8, 11, {}, {8, 9, 9, 9}, ""},
        {-3, 0, {}, {0}, ""},
        {0, 5, {{3, 2}}, {0, 1, 2, 3, 3, 3, 4, 5}, ""},
        {12, -1, {}, {}, "Start frame :: 12 > End frame :: 9, will result in an empty animation"},
        {0, 1, {{20, 1}, {21, 1}}, {0, 1}, "Hold Frame 20 Out Of Range, Valid Range: [ 0, 1 ]"},
        {0, 1, {{1, 0}}, {0, 1}, "Ignoring Empty Hold Frame :: 1, Count :: 0, Count Must Be > 0"},
        {INT32_MAX, 0, {}, {}, ""},
        {0, INT32_MAX, {{1, INT32_MAX}}, {}, "The animation would have 4294967295 frames, the limit is 1000000"},
        {7,
         11,
         {{9, 1}, {11, 1}},
         {7, 8, 9, 9, 9, 9, 9},
         "Hold Frame 11 Remapped To Last Frame Of Source Anim, Valid Range: [ 7, 9 ]"},
    };
    const ArmAnimation source(10);
    for (const auto& test : cases) {
        // A rate other than the source's 30, to show that the destination keeps its own.
        CAnimFrameData result(15);
        CBufferString error;
        ExtractFrameRangeWithHolds(result, source, test.start, test.end, test.holds, &error);
        EXPECT_THAT(Numbers(result), ElementsAreArray(test.frames)) << test.start;
        EXPECT_STREQ(error.Get(), test.error);
        EXPECT_EQ(result.GetFrameRate(), 15);
        // An empty result has no streams, so this index leads to the invalid stream, whose parent
        // is -1.
        EXPECT_EQ(result.GetStream(source.hand).m_nParent, test.frames.empty() ? -1 : source.arm);
    }
}

TEST(AnimFrames, CrossfadesRunFromOneIntoTheOther) {
    // Both sides count 0, 1, 2, 3. Where A gives no frames but B gives two, A stands still on 3
    // and the weights 0 and 1 give 3, 1. Where A gives all four and B none, B stands on 0 and the
    // weights 0, 7/27, 20/27 and 1 leave 0, 20/27, 14/27, 0. A single blended frame is halfway
    // between 3 and 0.
    const struct {
        int fromA, fromB;
        bool full;
        std::vector<float> frames;
    } cases[] = {
        {3, 3, false, {1, 1.5f, 2}}, // 1, 2, 3 into 0, 1, 2
        {3, 3, true, {0, 1, 1.5f, 2, 3}},
        {0, 2, false, {3, 1}},
        {9, 0, false, {0, 20 / 27.0f, 14 / 27.0f, 0}},
        {0, 0, true, {0, 1, 2, 3, 0, 1, 2, 3}},
        {1, 1, false, {1.5f}},
    };
    const ArmAnimation a(4);
    for (const auto& test : cases) {
        CAnimFrameData result = a;
        // The destination is also B, so its frames must not be replaced before they have been
        // read.
        Crossfade(result, a, test.fromA, result, test.fromB, test.full);
        EXPECT_THAT(Numbers(result), testing::Pointwise(testing::FloatNear(1e-5f), test.frames)) << test.fromA;
    }
}

TEST(AnimFrames, CrossfadesNeedTheSameStreams) {
    const ArmAnimation a(4);
    ArmAnimation other(4);
    // One stream more on either side is enough to refuse, and the result stays as empty as it was.
    other.AddStream("more", MeshStreamType::GenericInt);
    CAnimFrameData result;
    Crossfade(result, a, 2, other, 2, true);
    EXPECT_EQ(result.GetStreamCount(), 0);
    ArmAnimation inModel(4);
    ConvertToModelSpace(inModel);
    // The streams match this time; only the space of the bones differs.
    Crossfade(result, a, 2, inModel, 2, true);
    EXPECT_EQ(result.GetStreamCount(), 0);
}

TEST(AnimFrames, BonesGoToModelSpaceAndBack) {
    const ArmAnimation local(4);
    ArmAnimation animation(4);
    ConvertToModelSpace(animation);
    // Worked out by hand from the root down, for the bone that is deepest and comes first among
    // the streams.
    const CTransform inModel = ConcatCTransforms(ConcatCTransforms(local.GetStream(local.root).GetFrame<CTransform>(3),
                                                                   local.GetStream(local.arm).GetFrame<CTransform>(3)),
                                                 local.GetStream(local.hand).GetFrame<CTransform>(3));
    EXPECT_TRUE(
        CTransformsAlmostEqual(animation.GetStream(animation.hand).GetFrame<CTransform>(3), inModel, 1e-4f, 1e-4f));
    // Converting again would apply the parents twice, and the way back would no longer meet the
    // original.
    ConvertToModelSpace(animation); // no second time
    ConvertToLocalSpace(animation);
    ExpectSameBones(animation, local);
}

TEST(AnimFrames, SubtractingAFrameLeavesNothingThere) {
    ArmAnimation animation(4);
    const ArmAnimation reference(4);
    // Frame 9 of four is taken as frame 3, so the numbers 0 to 3 become -3 to 0, and the bones at
    // frame 3 have nothing left.
    ASSERT_TRUE(SubtractFrame(animation, reference, 9)); // the last one
    EXPECT_THAT(Numbers(animation), ElementsAre(-3, -2, -1, 0));
    for (int stream : {animation.root, animation.arm, animation.hand})
        EXPECT_TRUE(
            CTransformsAlmostEqual(animation.GetStream(stream).GetFrame<CTransform>(3), CTransform(), 1e-4f, 1e-4f));
    // Only the flag is set and no values are converted, which is enough for the refusal.
    animation.m_bModelSpace = true;
    EXPECT_FALSE(SubtractFrame(animation, reference, 0));
}

TEST(AnimFrames, WholeAnimationsMoveWithTheirRoots) {
    ArmAnimation animation(2);
    const ArmAnimation before(2);
    const CTransform up{{0, 0, 7}, 1, {}};
    TransformRootBones(animation, up);
    // The root at frame 1 goes from (1, 0, 0) to (1, 0, 7). The hand is relative to the arm, so
    // its own value stays.
    EXPECT_EQ(animation.GetStream(animation.root).GetFrame<CTransform>(1).position, Vector(1, 0, 7));
    EXPECT_EQ(animation.GetStream(animation.hand).GetFrame<CTransform>(1).position, Vector(3, 0, 1));

    // Now the root stays out of both calls: its z remains 7 instead of 14, and it is neither
    // scaled nor mirrored. The hand isn't left out, so its offset doubles.
    animation.GetStream(animation.root).m_nAnimFlags = CAnimFrameStream::SKIP_IN_WHOLE_TRANSFORMS;
    TransformRootBones(animation, up);
    TransformBones(animation, {.m_flScale = 2, .m_bMirrorX = true});
    EXPECT_EQ(animation.GetStream(animation.root).GetFrame<CTransform>(1).position, Vector(1, 0, 7));
    EXPECT_EQ(animation.GetStream(animation.hand).GetFrame<CTransform>(1).position, Vector(6, 0, 2));
}

TEST(AnimFrames, ScaledAndMirroredBonesStayTogether) {
    // The cases mirror one, two and three axes, with and without turning the bones around, as
    // children are converted differently from roots.
    for (const CScaleAndMirrorSettings settings : {CScaleAndMirrorSettings{.m_flScale = 2, .m_bMirrorX = true},
                                                   {.m_bMirrorY = true},
                                                   {.m_bMirrorX = true, .m_bMirrorZ = true, .m_bFlipBoneForward = true},
                                                   {.m_bMirrorX = true, .m_bMirrorY = true, .m_bMirrorZ = true}}) {
        ArmAnimation animation(3), inModel(3);
        TransformBones(animation, settings);
        ConvertToModelSpace(animation);
        ConvertToModelSpace(inModel);
        // Here each bone takes the full settings in the model, while above the children took their
        // own in local space. Both ways must place the bones alike.
        TransformBones(inModel, settings);
        ExpectSameBones(animation, inModel);
    }
}
