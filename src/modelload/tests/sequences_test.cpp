/*
 * These tests write small SMD files into a workspace, load a model document that builds sequences
 * from them, and compare sampled bones with numbers worked out by hand. The files have to be in
 * place before the load, so each test creates its workspace first. SampleSequence gives the pose
 * of one sequence, while GetHeight goes through a whole bone setup and so also covers pose
 * parameters, layers and sequences played on top of others. Many cases share kSteps, whose arm
 * heights are unevenly spaced so that a wrong frame or a wrong mix shows up as a wrong number.
 * Where messages matter, the tests collect errors or warnings and compare their text and order.
 */
#include "modelload/sequences.h"

#include "animgraph/bonesetup/bonesetup.h"
#include "animgraph/pose.h"
#include "animgraph/poses/additive.h"
#include "modeldata/animskeleton.h"
#include "modeldata/resourcedata.h"
#include "testmodel.h"

#include <gmock/gmock.h>

using SequencesTest = ModelDocTest;

// Covers the plain path from node to sequence: what is read from the file, what the node sets, and
// which nodes yield a sequence. The hand exists only in the Skeleton node, which lets the end of
// the test check a bone that the file lacks.
TEST_F(SequencesTest, ComeFromFiles) {
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave}};
    CModelDoc document;
    CUtlString error;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "hip" children = [
            { _class = "Bone" name = "arm" origin = [ 0.0, 0.0, 5.0 ] children = [
                { _class = "Bone" name = "hand" origin = [ 0.0, 3.0, 0.0 ] } ] } ] } ] },
        { _class = "AnimationList" children = [
            { _class = "AnimFileReverse" name = "lower" source_filename = "models/wave.smd" hidden = true },
            { _class = "AnimFile" name = "none" source_filename = "models/none.smd" disabled = true },
            { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" looping = true framerate = 10.0
                fade_in_time = 0.5 activity_name = "ACT_WAVE" activity_weight = 3 children = [
                { _class = "ActivityModifier" activity_name = "happy" },
                { _class = "AnimEvent" event_class = "AE_SOUND" event_frame = 1 event_keys = { name = "hello" } } ] },
            { _class = "AnimOrder" anim_order = [ "gone", "WAVE" ] } ] })"),
                                      &error))
        << error;
    CModelDocErrorList errors;
    // Source names in the document are relative to the content folder of the workspace:
    // "models/wave.smd" is found as "content/village/models/wave.smd".
    const auto loaded = LoadModel(document, "models/waving.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    const CModel& model = loaded->m_Model;
    // Four nodes stand before the order is applied at most as two sequences: "none" is disabled
    // and AnimOrder only arranges. A hidden animation still counts, since it is merely kept out of
    // the preview.
    ASSERT_EQ(model.m_Sequences.Count(), 2);

    // AnimOrder puts "wave" first although "lower" precedes it in the list. Its names match
    // without regard to case, and "gone", which names no animation, does no harm.
    const ISequence& wave = model.GetSequence(0);
    EXPECT_STREQ(wave.GetName(), "wave");
    EXPECT_EQ(wave.GetFrameCount(), 3);
    // Three frames have two intervals between them, so at 10 frames a second the sequence lasts 2
    // / 10 = 0.2 seconds and not 0.3.
    EXPECT_FLOAT_EQ(wave.GetDuration(), 0.2f);
    EXPECT_EQ(wave.GetFadeInTime(), 0.5f);
    EXPECT_TRUE(wave.IsLooping());
    // The activity of the node comes first and its modifiers follow in the same list, so the order
    // of the entries tells them apart.
    ASSERT_EQ(wave.GetActivities().size(), 2);
    EXPECT_EQ(wave.GetActivities()[0].m_sName, "ACT_WAVE");
    EXPECT_EQ(wave.GetActivities()[0].m_flWeight, 3);
    EXPECT_EQ(wave.GetActivities()[1].m_sName, "happy");
    ASSERT_EQ(wave.GetEvents().size(), 1);
    EXPECT_EQ(wave.GetEvents()[0].m_sName, "AE_SOUND");
    // Events are stored by cycle, not by frame: frame 1 of a last frame 2 is 1 / 2 = 0.5.
    EXPECT_EQ(wave.GetEvents()[0].m_flCycle, 0.5f);
    EXPECT_STREQ(wave.GetEvents()[0].m_data.GetMemberString("name"), "hello");
    EXPECT_TRUE(model.GetSequence(1).IsHiddenFromPreview());

    std::vector<CTransform> pose(model.GetNumBones());
    // Writes into the shared pose, which keeps the last sample after the call. Heights are those
    // in the space of the parent bone.
    const auto getHeight = [&](int sequence, float cycle, const char* bone) {
        SampleSequence(model, sequence, cycle, pose, {});
        return pose[model.FindBoneIndex(bone)].position.z;
    };
    // Cycle 0.25 of two intervals is frame 0.5, so this also checks that neighbouring frames are
    // mixed.
    EXPECT_NEAR(getHeight(0, 0.25f, "arm"), 6, 0.01f);
    EXPECT_NEAR(getHeight(0, 1, "arm"), 9, 0.01f);
    // The reversed animation begins with the last frame of the file, hence the same 9 that "wave"
    // reaches at cycle 1.
    EXPECT_NEAR(getHeight(1, 0, "arm"), 9, 0.01f);
    // Reads what the previous getHeight call left in the pose. A bone without data in the file
    // takes its place from the Skeleton node.
    EXPECT_EQ(pose[model.FindBoneIndex("hand")].position, Vector(0, 3, 0)); // the file doesn't have it
}

// Their files are read many at a time.
TEST_F(SequencesTest, KeepTheOrderOfTheirNodes) {
    // The two files differ in their number of frames, 3 and 1, so a sequence that received the
    // data of a neighbour is noticed by its count.
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave},
                                  {"content/village/models/stand.smd", kBones + "end\n"}};
    std::string nodes, expectedErrors, expected;
    for (int i = 0; i < 150; ++i) {
        const std::string number = std::to_string(i);
        // Numbers 20, 70 and 120 get a missing file with a name of its own, so the order of the
        // errors can be checked too. Of the rest, multiples of 3 use "stand" and the others
        // "wave".
        const std::string file = "models/" + (i % 50 == 20 ? "gone" + number : i % 3 ? "wave" : "stand") + ".smd";
        nodes += "{ _class = \"AnimFile\" name = \"a" + number + "\" source_filename = \"" + file + "\" },";
        // A missing file costs just its own sequence: the load goes on, and the expected list
        // simply skips that number. That leaves 147 sequences and 3 errors.
        if (i % 50 == 20)
            expectedErrors += file + " can't be imported: there is no such file\n";
        else
            expected += "a" + number + (i % 3 ? " 3\n" : " 1\n");
    }
    CModelDoc document;
    ASSERT_TRUE(
        document.LoadFromText(ModelText(kSkeleton + "{ _class = \"AnimationList\" children = [ " + nodes + " ] }")));
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/waving.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded);
    std::string found, foundErrors;
    // Joined into one string, so that a single comparison covers the number, the text and the
    // order of the errors.
    for (const ModelDocErrorEntry_t& entry : errors.m_Errors) foundErrors += entry.m_Text + '\n';
    for (int i = 0; i < loaded->m_Model.m_Sequences.Count(); ++i) {
        const ISequence& sequence = loaded->m_Model.GetSequence(i);
        // The parentheses matter: they make a string of the space and the number first. Without
        // them the space would be added to the character pointer as an offset of 32.
        found += sequence.GetName() + (' ' + std::to_string(sequence.GetFrameCount())) + '\n';
    }
    EXPECT_EQ(foundErrors, expectedErrors);
    EXPECT_EQ(found, expected);
}

// Extracted motion leaves the pose and becomes movement that the game applies to the character.
// The test checks both halves separately and then put together, with an offset that turns the
// animation by 90 degrees after the extraction.
TEST_F(SequencesTest, LeaveTheirMotionToTheGame) {
    // The hip goes 8 units along X and up by 1, and turns left.
    const TestWorkspace workspace{{"content/village/models/walk.smd", kBones + R"(time 1
0 5 0 0.5 0 0 0.785398
time 2
0 9 0 1 0 0 1.570796
end
)"}};
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "prop" }, { _class = "Bone" name = "hip" children = [
            { _class = "Bone" name = "arm" origin = [ 0.0, 0.0, 5.0 ] } ] } ] },
        { _class = "BoneMarkupList" primary_root_bone = "hip" },
        { _class = "AnimationList" default_root_bone_name = "hip" children = [
            { _class = "AnimFile" name = "walk" source_filename = "models/walk.smd" framerate = 2.0 children = [
                { _class = "ExtractMotion" extract_rz = true },
                { _class = "AnimOffset" rotation_xyz = [ 0.0, 0.0, 90.0 ] } ] },
            { _class = "AnimFile" name = "delta" source_filename = "models/walk.smd" children = [
                { _class = "AnimSubtract" anim_name = "walk" frame = 1 },
                { _class = "ExtractMotion" extract_rz = true },
                { _class = "AnimOffset" rotation_xyz = [ 0.0, 0.0, 90.0 ] } ] },
 ] })")));
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/walking.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;

    const CModel& model = loaded->m_Model;
    // "prop" is listed before the hip in the Skeleton node, yet primary_root_bone makes the hip
    // bone 0.
    EXPECT_EQ(model.m_Bones[0].m_sName, "hip") << "the author's choice";
    std::vector<CTransform> pose(model.GetNumBones());
    const auto getHip = [&](int sequence, float cycle) {
        SampleSequence(model, sequence, cycle, pose, {});
        return pose[model.FindBoneIndex("hip")];
    };
    const auto expectNear = [](const Vector& a, const Vector& b) { EXPECT_LT((a - b).Length(), 0.01f) << a.x << a.y; };
    for (const float cycle : {0.0f, 0.5f, 1.0f}) {
        SCOPED_TRACE(cycle);
        // The hip starts at X 1, and the offset turns that to Y 1. Across the whole cycle it stays
        // there and faces 90 degrees, because its way and its turn are in the movement.
        const CTransform hip = getHip(0, cycle);
        expectNear(hip.position, {0, 1, cycle}); // the motion upwards stays
        EXPECT_NEAR(QuaternionAngles(hip.orientation).y, 90, 0.1f);
        // With the motion, the hip is where the offset has put it.
        const PositionAndYaw_t moved = model.GetSequence(0).GetMovement(0, cycle);
        // The movement isn't just 8 units along Y, as the hip stands 1 unit off the origin while
        // the character turns. At cycle 1 the yaw of 90 takes (0, 1) to (-1, 0), so the movement
        // has to be at (1, 9) for the hip to come out at (0, 9).
        expectNear(moved.TransformPoint(hip.position), {0, 1 + 8 * cycle, cycle});
        // The file turns the hip by 1.570796 radians, which is 90 degrees, evenly over its two
        // intervals.
        EXPECT_NEAR(moved.yaw, 90 * cycle, 0.1f);
    }
    // "delta" is the walk less its own frame 1, where the hip is 0.5 high. At cycle 0 that leaves
    // 0 - 0.5 = -0.5, and at cycle 0.5, which is frame 1 itself, nothing.
    expectNear(getHip(1, 0).position, {0, 0, -0.5f}); // neither of the two moves on the ground any more
    expectNear(getHip(1, 0.5f).position, {0, 0, 0});
}

namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

// How high a bone is on its parent while the sequences play, one on top of the other.
float GetHeight(const CModel& model, std::initializer_list<const char*> sequences, float cycle,
                const std::vector<float>& poseParameters = {}, const char* bone = "arm", float time = 0) {
    // The calls depend on their order: the setup begins, gets its pose parameters, collects the
    // sequences, and only has a pose to read after Evaluate.
    const CBoneSetupHandle setup(&model);
    setup->BeginSetup(time);
    // Values go by the position of the parameters in the PoseParamList, and run from 0 to 1 across
    // the range of each, whatever its minimum is.
    setup->SetPoseParameters(poseParameters);
    // The order of the names counts, as each sequence is laid at full weight over those before it.
    // A delta has to follow the sequence it is added to.
    for (const char* sequence : sequences)
        EXPECT_TRUE(setup->AccumulateSequence(model.LookupSequence(sequence), cycle, 1)) << sequence;
    setup->Evaluate(0);
    std::vector<CTransform> pose(model.GetNumBones());
    setup->GetResultPose().GetBoneTransforms(pose);
    // The position is relative to the parent bone, so movement or turning of the hip doesn't show
    // in the height of the arm.
    return pose[model.FindBoneIndex(bone)].position.z;
}

// The arm is at 0, 1, 4 and 5.
const std::string kSteps = R"(version 1
nodes
0 "hip" -1
1 "arm" 0
end
skeleton
time 0
0 1 0 0 0 0 0
1 0 0 0 0 0 0
time 1
1 0 0 1 0 0 0
time 2
1 0 0 4 0 0 0
time 3
1 0 0 5 0 0 0
end
)";

} // namespace

// As programs export it: the skeleton hangs on an object that stands still while the character moves.
TEST_F(SequencesTest, CanBeBlendedWithoutTheirMotionAlsoBelowAnObject) {
    // The text stops after "time 1", and each file adds its own last frame. The rig isn't
    // mentioned there again, so it keeps the place of frame 0: at (10, 0, 2), turned by 90
    // degrees.
    const std::string bones = R"(version 1
nodes
0 "rig" -1
1 "root" 0
end
skeleton
time 0
0 10 0 2 0 0 1.570796
1 3 0 0 0 0 0
time 1
)";
    // One file only walks, 40 units along the rig's X, and the other only turns in place. A blend
    // of them shows whether both were left with the same pose once their motion was taken out.
    const TestWorkspace workspace{{"content/village/models/walk.smd", bones + "1 43 0 0 0 0 0\nend\n"},
                                  {"content/village/models/turn.smd", bones + "1 3 0 0 0 0 1.570796\nend\n"}};
    const auto loaded = LoadTestModel(R"({ _class = "Skeleton" children = [ { _class = "Bone" name = "rig" children = [
            { _class = "Bone" name = "root" } ] } ] },
        { _class = "PoseParamList" children = [ { _class = "PoseParam" name = "share" min = 0.0 max = 1.0 } ] },
        { _class = "AnimationList" default_root_bone_name = "root" children = [
            { _class = "AnimFile" name = "walk" source_filename = "models/walk.smd" children = [
                { _class = "ExtractMotion" extract_rz = true } ] },
            { _class = "AnimFile" name = "turn" source_filename = "models/turn.smd" children = [
                { _class = "ExtractMotion" extract_rz = true } ] },
            { _class = "1DBlend" name = "both" poseParam = "share" blendList = [
                { name = "walk" weight = 0.0 }, { name = "turn" weight = 1.0 } ] } ] })");
    ASSERT_TRUE(loaded);
    const CModel& model = loaded->m_Model;
    // With the motion gone, neither the share nor the cycle may change the pose, so the same place
    // is expected in all nine combinations.
    for (const float share : {0.0f, 0.5f, 1.0f})
        for (const float cycle : {0.0f, 0.5f, 1.0f}) {
            const CBoneSetupHandle setup(&model);
            setup->BeginSetup();
            setup->SetPoseParameters(std::vector{share});
            EXPECT_TRUE(setup->AccumulateSequence(model.LookupSequence("both"), cycle, 1));
            setup->Evaluate(0);
            std::vector<CTransform> pose(model.GetNumBones());
            setup->GetResultPose().GetBoneTransforms(pose);
            // The two bones are joined to get the root in the model. Its own transform would hide
            // an error that arises from the turn of the rig.
            const CTransform root =
                ConcatCTransforms(pose[model.FindBoneIndex("rig")], pose[model.FindBoneIndex("root")]);
            // The root stands 3 units along the rig's X, which the turn of 90 degrees makes Y:
            // (10, 0, 2) + (0, 3, 0) = (10, 3, 2).
            EXPECT_LT((root.position - Vector(10, 3, 2)).Length(), 0.02f) << share << " " << cycle;
            EXPECT_NEAR(QuaternionAngles(root.orientation).y, 90, 0.1f);
        }
    // The file moves the root from 3 to 43 along the X of the rig. Movement is measured in the
    // model, where this is Y.
    EXPECT_NEAR(model.GetSequence(0).GetMovement(0, 1).y, 40, 0.01f);
}

// The wave has frames 0 to 2, so an event on frame 2 is still at its end, while frame 3 is one too
// far. The latter gives a warning and doesn't stop the load.
TEST_F(SequencesTest, TellOfEventsBehindTheirEnd) {
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave}};
    CUtlVector<ModelDocErrorEntry_t> warnings;
    ASSERT_TRUE(LoadTestModel(kSkeleton + R"({ _class = "AnimationList" children = [
        { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" children = [
            { _class = "AnimEvent" event_class = "AE_END" event_frame = 2 },
            { _class = "AnimEvent" event_class = "AE_STEP" event_frame = 3 } ] } ] })",
                              &warnings));
    ASSERT_EQ(warnings.Count(), 1);
    EXPECT_STREQ(warnings[0].m_Text.c_str(), "The event \"AE_STEP\" never happens: \"wave\" has no frame 3");
}

// Each markup changes an animation of its own made from the same file, with heights 0, 1, 4 and 5.
// The animations named "bind", "raised", "steps" and "wave" serve as the other side of those
// markups that need one.
TEST_F(SequencesTest, AreChangedByTheirMarkup) {
    const TestWorkspace workspace{{"content/village/models/steps.smd", kSteps},
                                  {"content/village/models/wave.smd", kWave}};
    // A later start drops the last frame, which stands for the first: from frame 1 the loop runs
    // 1, 4, 0, 1. Smoothing lets both ends meet halfway between 0 and 5, at 2.5. The linear delta
    // takes away the straight line from 0 to 5, so frame 1 becomes 1 - 5 / 3 = -2 / 3.
    const struct {
        // The text is put between the braces of one child node. A case can therefore hold two
        // children by closing the first and opening the second itself, as the one with both forced
        // positions does to show that the later one wins.
        const char* markup;
        // One height for each of the four frames. A range acts with a weight that rises to its
        // peak and falls after its tail: with start 0, peak 2 and end 3, frame 1 has half the
        // weight, so 1 + (8 - 1) / 2 = 4.5, and frame 3 has none and keeps its 5.
        std::vector<float> heights;
        // The alignment is read on the hip, which is what it moves. The arm is 9 high in the last
        // frame of "wave" and 4 in frame 2 of "steps", so the hip rises by 5 in all four frames.
        const char* bone = "arm";
    } cases[] = {
        {R"(_class = "AnimStartLoop" start_loop_frame = 1)", {1, 4, 0, 1}},
        {R"(_class = "AnimSmoothLoop" frames_from_start = 1 frames_from_end = -1)", {2.5f, 1, 4, 2.5f}},
        {R"(_class = "AnimLinearDelta")", {0, -2 / 3.0f, 2 / 3.0f, 0}},
        {R"(_class = "AnimSubtract" anim_name = "steps" frame = 1)", {-1, 0, 3, 4}},
        {R"(_class = "AnimSubtractModelSpace" anim_name = "steps" frame = 1)", {-1, 0, 3, 4}},
        {R"(_class = "AnimSubtract" anim_name = "bind")", {-5, -4, -1, 0}},
        {R"(_class = "AnimSubtract" anim_name = "raised")", {-7, -6, -3, -2}}, // by its own markup
        {R"(_class = "DiscardMotion" discard_tz = true bone_names = [ "ARM" ])", {0, 0, 0, 0}},
        {R"(_class = "AnimForceBonePosition" bone = "arm" translation = [ 0.0, 0.0, 7.0 ])", {7, 7, 7, 7}},
        {R"(_class = "AnimForceBonePositionRange" bone = "arm" translation = [ 0.0, 0.0, 8.0 ]
            start_frame = 0 peak_frame = 2 tail_frame = 2 end_frame = 3)",
         {0, 4.5f, 8, 5}},
        {R"(_class = "AnimForceBonePositionRange" bone = "arm" translation = [ 0.0, 0.0, 8.0 ] end_frame = 3 }, {
            _class = "AnimForceBonePosition" bone = "arm" translation = [ 0.0, 0.0, 7.0 ])",
         {7, 7, 7, 7}},
        {R"(_class = "AnimAlign" align_tz = true align_to_anim = "wave" align_to_frame_type = "LastFrame" bone = "arm"
            frame = 2)",
         {5, 5, 5, 5},
         "hip"},
        {R"(_class = "AnimForceBoneScaleLerp" bone = "hip" end_frame = 3 tail_frame = 3 peak_scale = 2.0)",
         {0, 1, 4, 5}}, // which isn't seen from below
    };
    std::string animations;
    // The number in the name is the index of the case, by which the checks further down find the
    // sequence again.
    for (size_t i = 0; i < std::size(cases); ++i)
        animations += CUtlString::CreateFormatted(R"({ _class = "AnimFile" name = "case%d"
                source_filename = "models/steps.smd" children = [ { %s } ] }, )",
                                                  int(i),
                                                  cases[i].markup);
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "AnimationList" children = [
        { _class = "AnimFile" name = "steps" source_filename = "models/steps.smd" },
        { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" },
        { _class = "AnimBindPose" name = "bind" },
        { _class = "AnimBindPose" name = "raised" children = [
            { _class = "AnimForceBonePosition" bone = "arm" translation = [ 0.0, 0.0, 7.0 ] } ] }, )" +
                                      animations + "] }");
    ASSERT_TRUE(loaded);
    // Makes sure that the bind pose, with its arm at 5, really is raised to 7. The case that
    // subtracts it relies on this: 0 - 7 = -7 in its first frame.
    EXPECT_NEAR(GetHeight(loaded->m_Model, {"raised"}, 0), 7, 0.01f);
    for (size_t i = 0; i < std::size(cases); ++i) {
        SCOPED_TRACE(cases[i].markup);
        const CUtlString name = CUtlString::CreateFormatted("case%d", int(i));
        std::vector<float> heights;
        // Four frames have three intervals, so dividing by 3 hits each frame exactly and no mixing
        // between frames blurs the result.
        for (int frame = 0; frame < 4; ++frame)
            heights.push_back(GetHeight(loaded->m_Model, {name.c_str()}, float(frame) / 3, {}, cases[i].bone));
        EXPECT_THAT(heights, Pointwise(FloatNear(0.01f), cases[i].heights));
    }
}

// The loader subtracts and the animation graph adds, in separate code, and they have to agree on
// what a model space delta is. So "a" plus the difference of "b" and "a" must give "b" again.
TEST_F(SequencesTest, GraphsAddWhatWasSubtractedInTheModel) {
    // Keeps the text of kBones up to the first row of the hip and writes its own rows for both
    // bones. The places are the same in both files, and only the rotations differ.
    const auto makePose = [](const char* hip, const char* arm) {
        return kBones.substr(0, kBones.find("0 1 0")) + "0 1 2 3 " + hip + "\n1 0 4 5 " + arm + "\nend\n";
    };
    // The rotations are about different axes, and such rotations depend on their order. Applying
    // the difference in the wrong space or on the wrong side would not lead back to "b".
    const TestWorkspace workspace{{"content/village/models/a.smd", makePose("0 0 1.2", "0.5 0 0")},
                                  {"content/village/models/b.smd", makePose("0 0.7 0", "0 0.3 0.9")}};
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "AnimationList" children = [
        { _class = "AnimFile" name = "a" source_filename = "models/a.smd" },
        { _class = "AnimFile" name = "b" source_filename = "models/b.smd" },
        { _class = "AnimFile" name = "difference" source_filename = "models/b.smd" children = [
            { _class = "AnimSubtractModelSpace" anim_name = "a" } ] } ] })");
    ASSERT_TRUE(loaded);
    const CSmartPtr<CAnimSkeleton> skeleton(new CAnimSkeleton(loaded->m_Model));
    CAnimPose poses[3];
    // The numbers of the poses are those of the sequences: 0 is "a", 1 is "b" and 2 is the
    // difference. A pose gets its skeleton before its transforms are written.
    for (int i = 0; i < 3; ++i) {
        poses[i].SetSkeleton(skeleton);
        SampleSequence(loaded->m_Model, i, 0, poses[i].WriteLocalTransforms(), {});
    }
    // The sum replaces pose 0, which is then compared with the untouched pose 1, bone by bone in
    // the space of the parents.
    AddPose(poses[0], poses[2], AdditiveMode::ModelSpace, false);
    for (int bone = 0; bone < 2; ++bone)
        EXPECT_TRUE(CTransformsAlmostEqual(
            poses[0].GetLocalTransforms()[bone], poses[1].GetLocalTransforms()[bone], 0.01f, 0.01f));
}

// By their names in the model, which are others in the files. The one of the turn is seen on what is below the bone.
TEST_F(SequencesTest, FollowBonesThatModifiersHaveTurned) {
    // In the turning file the hip stays where it is and reaches 90 degrees in its last frame. That
    // makes a change of place in the result the work of the realigned bone alone.
    const TestWorkspace workspace{
        {"content/village/models/triangle.smd", kTriangle},
        {"content/village/models/wave.smd", kWave},
        {"content/village/models/turn.smd",
         kBones + "time 1\n0 1 0 0 0 0 0\n1 0 0 5 0 0 0\ntime 2\n0 1 0 0 0 0 1.570796\n1 0 0 5 0 0 0\nend\n"}};
    const auto loaded = LoadTestModel(R"({ _class = "RenderMeshFile" filename = "models/triangle.smd" children = [
            { _class = "ForceRealignBone" target_bone = "hip" position = [ 2.0, 0.0, 0.0 ] },
            { _class = "RenameBonePrefix" prefix_to_match = "h" replacement = "w" allow_nonmatching_bones = true } ] },
        { _class = "AnimationList" children = [
            { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" },
            { _class = "AnimTurn" name = "look" source_filename = "models/turn.smd" pose_param_name = "turn" },
            { _class = "AnimRenameBone" bone = "hip" new_name = "wip" } ] })");
    ASSERT_TRUE(loaded);
    const CModel& model = loaded->m_Model;
    std::vector<CTransform> pose(model.GetNumBones());
    // The realigned hip is 2 units further along X than the 1 of the file, so 3. In the turn those
    // 2 units swing from (2, 0) to (0, 2), and as the frame is stored as a difference from the
    // unturned hip, it holds (-2, 2).
    const std::pair<const char*, Vector> cases[] = {{"wave", {3, 0, 0}}, {"@look_lookFrame_2", {-2, 2, 0}}};
    // AnimTurn makes a sequence of each frame, and the name of the turn and the number of the
    // frame form the name by which it is looked up here.
    for (const auto& [sequence, place] : cases) {
        SampleSequence(model, model.LookupSequence(sequence), 0, pose, {});
        const Vector position = pose[model.FindBoneIndex("wip")].position;
        EXPECT_LT((position - place).Length(), 0.01f) << sequence << position.x << ' ' << position.y;
    }
}

// The arm hangs on the model, not on the hip as in the file, and stands higher than there.
TEST_F(SequencesTest, MoveBonesOfAnotherSkeletonAsTheFileDoes) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle},
                                  {"content/village/models/wave.smd", kWave}};
    // Both settings of affect_animation are tried, since the realignment by 2 units should reach
    // the animation in just one of them.
    for (const bool counteracts : {true, false}) {
        const auto loaded = LoadTestModel(R"({ _class = "RenderMeshFile" filename = "models/triangle.smd" children = [
                { _class = "ReassignBoneParent" target_bone = "arm" new_parent_bone = "root" },
                { _class = "ForceRealignBone" target_bone = "arm" position = [ 0.0, 0.0, 2.0 ] affect_animation = )" +
                                          std::string(counteracts ? "true" : "false") + R"( } ] },
            { _class = "Skeleton" children = [ { _class = "Bone" name = "hip" origin = [ 1.0, 0.0, 0.0 ] },
                { _class = "Bone" name = "arm" origin = [ 1.0, 0.0, 7.0 ] } ] },
            { _class = "AnimationList" children = [
                { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" } ] })");
        ASSERT_TRUE(loaded);
        const CModel& model = loaded->m_Model;
        std::vector<CTransform> pose(model.GetNumBones());
        SampleSequence(model, 0, 0, pose, {});
        // In the file the arm is 5 above a hip at X 1, which is (1, 0, 5) in the model. The arm
        // has no parent here, so that place is stored directly, plus the 2 units when the
        // realignment affects animations: 7.
        EXPECT_LT((pose[model.FindBoneIndex("arm")].position - Vector(1, 0, counteracts ? 7 : 5)).Length(), 0.01f);
    }
}

// A bone below a pinned one has to stay on it. Keeping the arm at its place in the model, as for a
// changed parent, would push it some hundred units away from the hip here.
TEST_F(SequencesTest, LeaveBonesOnTheirParents) {
    // Cuts the list of nodes before the arm, which gives a file that knows just the hip.
    const std::string bone = kSteps.substr(0, kSteps.find("1 \"arm\"")) + "end\nskeleton\n";
    const TestWorkspace workspace{
        {"content/village/models/walk.smd", kBones + "time 1\n0 100 0 0 0 0 0\nend\n"},
        {"content/village/models/turn.smd",
         bone + "time 0\n0 0 0 0 0 0 1\ntime 1\n0 0 0 0 0 0 0\ntime 2\n0 0 0 0 0 0 -1\nend\n"}};
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "BoneMarkupList" children = [
            { _class = "BoneMarkup" target_bone = "hip" ignore_Translation = true } ] },
        { _class = "AnimationList" children = [
            { _class = "AnimFile" name = "walk" source_filename = "models/walk.smd" },
            { _class = "AnimTurn" name = "look" source_filename = "models/turn.smd" pose_param_name = "turn" } ] })");
    ASSERT_TRUE(loaded);
    const CModel& model = loaded->m_Model;
    std::vector<CTransform> pose(model.GetNumBones());
    // The hip is pinned to its place; the other file doesn't know the arm, and adds nothing to it.
    for (const auto& [sequence, height] : {std::pair("walk", 5.0f), {"@look_lookFrame_0", 0.0f}}) {
        // Cycle 1 is the frame in which the file has the hip at 100, so this is where the pinning
        // makes a difference.
        SampleSequence(model, model.LookupSequence(sequence), 1, pose, {});
        EXPECT_LT((pose[model.FindBoneIndex("arm")].position - Vector(0, 0, height)).Length(), 0.01f) << sequence;
    }
}

// Also with names that only files have.
TEST_F(SequencesTest, AreMadeOfEachOtherInAnyOrder) {
    // The nodes are listed nearly backwards: "of fade" needs "outer fade", which needs "fade",
    // which needs "third", which needs "steps" at the very end. No order of the list may be
    // assumed when frames are taken from another animation.
    const TestWorkspace workspace{{"content/village/models/steps.smd", kSteps}};
    CUtlVector<ModelDocErrorEntry_t> warnings;
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "AnimationList" children = [
        { _class = "AnimFrame" name = "of frame" src_anim_name = "third" },
        { _class = "AnimFrame" name = "of fade" src_anim_name = "outer fade" frame_type = "LastFrame" },
        { _class = "AnimFrame" name = "none" src_anim_name = "steps" frame_type = "Number" frame = 4 },
        { _class = "AnimCrossfade" name = "outer fade" anim_a = "steps" anim_b = "fade" frames_from_start_of_b = 2 },
        { _class = "AnimCrossfade" name = "fade" anim_a = "steps" anim_b = "third" frames_from_start_of_b = 2 },
        { _class = "AnimFrame" name = "third" src_anim_name = "steps" frame_type = "Number" frame = 2 },
        { _class = "AnimFile" name = "steps" source_filename = "models/steps.smd" } ] })",
                                      &warnings);
    ASSERT_TRUE(loaded);
    EXPECT_NEAR(GetHeight(loaded->m_Model, {"of frame"}, 0), 4, 0.01f);
    // "third" has one frame, so the inner fade is a single frame halfway between the 5 at the end
    // of "steps" and 4, which is 4.5. The outer one lies halfway between 5 and 4.5, hence 4.75.
    EXPECT_NEAR(GetHeight(loaded->m_Model, {"of fade"}, 0), 4.75f, 0.01f);
    EXPECT_NEAR(GetHeight(loaded->m_Model, {"outer fade"}, 0), 4.75f, 0.01f);
    // "steps" ends with frame 3. Asking for frame 4 gives a warning and an empty animation, and
    // the load still succeeds.
    ASSERT_EQ(warnings.Count(), 1);
    EXPECT_STREQ(warnings[0].m_Text.c_str(), "\"none\" is empty: \"steps\" has no frame 4");
}

// Two limbs 120 degrees apart have a middle point just half as far from the joint. Mixing places
// in the model would therefore shorten the arm, while mixing them in the space of the parent keeps
// its length.
TEST_F(SequencesTest, FadeWithoutShrinkingLimbs) {
    // One file knows no arm, which then is as in the bind pose. The hip turns by 120 degrees between the two.
    const TestWorkspace workspace{{"content/village/models/turned.smd", R"(version 1
nodes
0 "hip" -1
end
skeleton
time 0
0 1 0 0 2.0944 0 0
end
)"},
                                  {"content/village/models/wave.smd", kWave}};
    CUtlVector<ModelDocErrorEntry_t> warnings;
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "AnimationList" children = [
        { _class = "AnimFile" name = "turned" source_filename = "models/turned.smd" },
        { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" },
        { _class = "AnimCrossfade" name = "fade" anim_a = "turned" anim_b = "wave" frames_from_start_of_b = 3 },
        { _class = "AnimFrame" name = "end" src_anim_name = "fade" frame_type = "LastFrame" },
        { _class = "EmptyAnim" name = "empty" children = [ { _class = "AnimOffset" } ] } ] })",
                                      &warnings);
    ASSERT_TRUE(loaded);
    // The middle frame is half of each side: the arm is at 5 in the bind pose and at 7 in the
    // wave, which gives 6. By the last frame just the wave is left, with its 9.
    EXPECT_NEAR(GetHeight(loaded->m_Model, {"fade"}, 0.5f), 6, 0.01f);
    EXPECT_NEAR(GetHeight(loaded->m_Model, {"end"}, 0), 9, 0.01f);
    // An animation without frames can't be changed by markup that works on frames, so the node is
    // reported instead of being dropped silently.
    ASSERT_EQ(warnings.Count(), 1);
    EXPECT_STREQ(warnings[0].m_Text.c_str(), "AnimOffset does nothing below \"empty\", which has no frames of its own");
}

TEST_F(SequencesTest, BlendAlongPoseParametersAndPlayInLayers) {
    const TestWorkspace workspace{{"content/village/models/steps.smd", kSteps}};
    // Cuts a single frame out of the file by giving the same start and end, so the height doesn't
    // depend on the cycle: frame 0 is 0 and frame 2 is 4. The last argument adds further keys or
    // children to the node.
    const auto frame = [](const char* name, int number, const char* more = "") {
        return CUtlString::CreateFormatted(R"({ _class = "AnimFile" name = "%s" start_frame = %d end_frame = %d
            source_filename = "models/steps.smd" %s }, )",
                                           name,
                                           number,
                                           number,
                                           more);
    };
    // The difference between frame 2 and "low" is 4, and the weight list lets half of it through
    // wherever the sequence is played.
    const char* lift = R"(delta = true weight_list_name = "half" children = [
        { _class = "AnimSubtract" anim_name = "low" } ])";
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "PoseParamList" children = [
            { _class = "PoseParam" name = "turn" poseparam_min = -1.0 }, { _class = "PoseParam" name = "lean" } ] },
        { _class = "WeightListList" children = [ { _class = "WeightList" name = "half" default_weight = 0.5 } ] },
        { _class = "AnimationList" children = [ )" +
                                      frame("low", 0) + frame("high", 2) + frame("lift", 2, lift) + R"(
            { _class = "AnimBindPose" name = "bind" },
            { _class = "1DBlend" name = "line" poseParam = "TURN" blendList = [
                { name = "high" weight = 1.0 }, { name = "low" weight = -1.0 } ] },
            { _class = "2DBlend" name = "grid" row_pose_param_name = "lean" col_pose_param_name = "turn"
                row_weight_list = [ 0.0, 1.0 ] col_weight_list = [ -1.0, 1.0 ]
                blend_anim_list = [ [ "low", "high" ], [ "high", "low" ] ] },
            { _class = "AnimIncludeModel" model = "models/other.kmdl" },
            { _class = "EmptyAnim" name = "layered" frame_count = 11 children = [
                { _class = "AnimAddLayer" anim_name = "low" },
                { _class = "AnimBlendLayer" anim_name = "high" start_frame = 0 peak_frame = 4 tail_frame = 6
                    end_frame = 10 } ] },
            { _class = "EmptyAnim" name = "at once" frame_count = 11 children = [
                { _class = "AnimBlendLayer" anim_name = "high" start_frame = 4 end_frame = 6 } ] },
            { _class = "AnimFile" name = "driven" source_filename = "models/steps.smd" children = [
                { _class = "AnimCycleOverride" pose_param_name = "lean" } ] },
            { _class = "AnimFile" name = "automatic" source_filename = "models/steps.smd" framerate = 1.0 children = [
                { _class = "AnimCycleOverride" cycle_type = "Auto Cycle" } ] } ] })");
    ASSERT_TRUE(loaded);
    const CModel& model = loaded->m_Model;
    const auto expectNear = [](float height, float expected) { EXPECT_NEAR(height, expected, 0.01f); };
    // An included model becomes a reference in the data of the model.
    ASSERT_EQ(loaded->m_Data.m_refAnimIncludeModels.Count(), 1);
    EXPECT_STREQ(loaded->m_Data.m_refAnimIncludeModels[0].GetName(), "models/other.kmdl");
    expectNear(GetHeight(model, {"bind"}, 0), 5);
    expectNear(GetHeight(model, {"low", "lift"}, 0), 2); // half of 4
    // The share 0.25 of the range from -1 to 1 is -0.5, a quarter of the way from "low" to "high":
    // 4 / 4 = 1. The list has "high" first and writes the parameter in capitals, so neither the
    // order nor the case of the names may matter.
    expectNear(GetHeight(model, {"line"}, 0, {0.25f, 0}), 1);
    // Columns follow "turn" and rows follow "lean". At the far column, the first row has "high"
    // and the second has "low", so moving "lean" to 0.75 leaves a quarter of 4.
    expectNear(GetHeight(model, {"grid"}, 0, {1, 0}), 4);
    expectNear(GetHeight(model, {"grid"}, 0, {1, 0.75f}), 1);
    // Eleven frames have ten intervals, so cycle 0.2 is frame 2, halfway up to the peak at frame
    // 4, and half of "high" is 2. Frame 5 lies on the plateau, and at frame 10 the layer is gone.
    expectNear(GetHeight(model, {"layered"}, 0.2f), 2);
    expectNear(GetHeight(model, {"layered"}, 0.5f), 4);
    expectNear(GetHeight(model, {"layered"}, 1), 0);
    // Without a peak and a tail the layer is fully there from frame 4 to 6 and absent elsewhere.
    // The cycles stay off the borders themselves, where rounding could decide either way.
    for (const auto& [cycle, height] : {std::pair(0.3f, 0.0f), {0.41f, 4.0f}, {0.59f, 4.0f}, {0.7f, 0.0f}})
        expectNear(GetHeight(model, {"low", "at once"}, cycle), height);
    // The cycle passed in is 0, yet the pose parameter "lean" at 1 takes the sequence to its last
    // frame, with height 5.
    expectNear(GetHeight(model, {"driven"}, 0, {0, 1}), 5);
    // Here the time drives the cycle. Four frames at 1 a second last 3 seconds, so second 5 is
    // second 2 of the next loop, which is frame 2 with height 4.
    expectNear(GetHeight(model, {"automatic"}, 0, {}, "arm", 5), 4); // after one loop of 3 seconds
}

// A blend has to play what its parts bring along, such as layers, cycles driven by parameters, and
// further blends. It also has to cope with parts that lead back to the blend itself.
TEST_F(SequencesTest, BlendWhatBelongsToOthers) {
    const TestWorkspace workspace{{"content/village/models/steps.smd", kSteps}};
    // Blends from the first name at speed 0 to the second at speed 1. The pieces all use one
    // parameter, so nested blends and driven cycles move together.
    const auto blend = [](const char* name, const char* first, const char* second, const char* more = "") {
        return CUtlString::CreateFormatted(R"({ _class = "1DBlend" name = "%s" poseParam = "speed" blendList = [
            { name = "%s" weight = 0.0 }, { name = "%s" weight = 1.0 } ] %s }, )",
                                           name,
                                           first,
                                           second,
                                           more);
    };
    const char* lean = R"(children = [ { _class = "AnimAddLayer" anim_name = "lean" } ])";
    CUtlVector<ModelDocErrorEntry_t> warnings;
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "PoseParamList" children = [
            { _class = "PoseParam" name = "speed" } ] },
        { _class = "AnimationList" children = [ )" +
                                          blend("outer", "inner", "walk") + blend("inner", "walk", "layers") +
                                          blend("circle", "walk", "in circle") + blend("in circle", "circle", "walk") +
                                          blend("again", "calls", "calls") +
                                          blend("added", "unmarked", "unmarked", "delta = true") + R"(
            { _class = "AnimFile" name = "unmarked" source_filename = "models/steps.smd" children = [
                { _class = "AnimSubtract" anim_name = "plain" }, { _class = "AnimAddLayer" anim_name = "lean" } ] },
            { _class = "AnimFile" name = "plain" source_filename = "models/steps.smd" },
            { _class = "AnimFile" name = "walk" source_filename = "models/steps.smd" )" +
                                          lean + R"( },
            { _class = "AnimFile" name = "driven" source_filename = "models/steps.smd" children = [
                { _class = "AnimCycleOverride" pose_param_name = "speed" } ] },
            { _class = "EmptyAnim" name = "layers" frame_count = 4 )" +
                                          lean + R"( },
            { _class = "EmptyAnim" name = "calls" children = [ { _class = "AnimAddLayer" anim_name = "again" },
                { _class = "AnimAddLayer" anim_name = "again" } ] },
            { _class = "AnimFile" name = "lean" source_filename = "models/steps.smd" delta = true children = [
                { _class = "AnimSubtract" anim_name = "plain" } ] }, )" +
                                          blend("mixed", "driven", "plain") + "] }",
                                      &warnings);
    ASSERT_TRUE(loaded);
    const CModel& model = loaded->m_Model;
    // Each row names a blend and its two parts, which are played on their own for comparison: a
    // part with layers, a part that is itself a blend, and one whose cycle comes from the
    // parameter.
    const struct {
        const char *name, *first, *second;
    } cases[] = {{"inner", "walk", "layers"}, {"outer", "inner", "walk"}, {"mixed", "driven", "plain"}};
    for (const auto& c : cases)
        for (const float cycle : {0.2f, 1.0f})
            for (const float speed : {0.0f, 0.25f, 1.0f}) {
                // The parts are played at the same speed as the blend, as their own height can
                // depend on it. For "mixed" at speed 0.25 and cycle 1, "driven" is at frame 0.75
                // with height 0.75 and "plain" at 5, so 0.75 + 0.25 * 4.25 = 1.8125 is expected.
                const float first = GetHeight(model, {c.first}, cycle, {speed});
                const float second = GetHeight(model, {c.second}, cycle, {speed});
                EXPECT_NEAR(GetHeight(model, {c.name}, cycle, {speed}), first + speed * (second - first), 0.01f)
                    << c.name << speed;
            }
    // The steps end at 5 and the "lean" layer adds another 5. Fixed numbers are needed here as
    // well, because the comparison above would also hold if the layers were missing on both sides.
    EXPECT_NEAR(GetHeight(model, {"walk"}, 1), 10, 0.01f);
    // "layers" has no frames of its own, so its layer is added to the bind pose: 5 + 5 = 10.
    EXPECT_NEAR(GetHeight(model, {"inner"}, 1, {1}), 10, 0.01f);
    // "unmarked" is a difference of 5 with a layer of another 5, though its node doesn't say
    // delta. The blend does, so its 10 goes on top of the 5 of "plain".
    EXPECT_NEAR(GetHeight(model, {"plain", "added"}, 1, {0.5f}), 15, 0.01f);
    ASSERT_EQ(warnings.Count(), 2);
    EXPECT_STREQ(warnings[0].m_Text.c_str(), "\"circle\" has no frames for \"in circle\" to blend");
    // "again" plays "calls", which plays "again" twice, so without a limit the calls would never
    // return. The height is of no interest, just that the call does return.
    GetHeight(model, {"again"}, 0); // comes to an end
}

// Whoever brings two walks into phase wants to hear the steps when the feet touch the ground.
TEST_F(SequencesTest, TakeAllAlongWhenTheirLoopStartsLater) {
    const TestWorkspace workspace{{"content/village/models/steps.smd", kSteps},
                                  {"content/village/models/turn.smd", kBones + R"(time 1
0 1 0 0 1 0 0
time 2
0 1 0 0 2 0 0
1 0 0 9 0 0 0
time 3
0 1 0 0 0.5 0 0
time 4
0 1 0 0 0 0 0
1 0 0 5 0 0 0
end
)"}};
    // Two animations that differ by the added markup alone. The bone on another parent, the layer
    // and the event are given in frames of the file and must move with the frames when the loop
    // starts later.
    const auto animation = [](const char* name, const char* more) {
        return CUtlString::CreateFormatted(R"({ _class = "AnimFile" name = "%s" source_filename = "models/turn.smd"
            looping = true children = [ %s
                { _class = "LocalHierarchy" bone_name = "arm" start_frame = 1 peak_frame = 1 tail_frame = 3 end_frame = 3 },
                { _class = "AnimBlendLayer" anim_name = "steps" start_frame = 2 peak_frame = 3 tail_frame = 3 end_frame = 4 },
                { _class = "AnimEvent" event_class = "AE_SOUND" event_frame = 1 } ] }, )",
                                           name,
                                           more);
    };
    const auto loaded = LoadTestModel(
        kSkeleton + R"({ _class = "AnimationList" children = [
            { _class = "AnimFile" name = "steps" source_filename = "models/steps.smd" }, )" +
        animation("before", "") + animation("after", R"({ _class = "AnimStartLoop" start_loop_frame = 2 }, )") + "] }");
    ASSERT_TRUE(loaded);
    const CModel& model = loaded->m_Model;
    // Starting at frame 2 of a loop of 4, frame 3.5 of "after" is 5.5, so 1.5 of "before". Frames
    // 1 and 3 are left out, since there the changed parent switches on or off at once.
    for (const float frame : {0.0f, 0.5f, 1.25f, 1.5f, 2.0f, 2.5f, 3.5f})
        EXPECT_NEAR(
            GetHeight(model, {"after"}, frame / 4), GetHeight(model, {"before"}, std::fmod(frame + 2, 4.0f) / 4), 0.01f)
            << frame;
    // The event on frame 1 is now three frames after the start: (1 - 2 + 4) / 4 = 0.75.
    EXPECT_EQ(model.GetSequence(model.LookupSequence("after")).GetEvents()[0].m_flCycle, 0.75f);
}

// An auto layer is added to other sequences without being named by them. When one sequence plays
// another as a layer, it must still be added just once.
TEST_F(SequencesTest, SomePlayOnAllOthers) {
    const TestWorkspace workspace{{"content/village/models/steps.smd", kSteps}};
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "AnimationList" children = [
        { _class = "AnimFile" name = "steps" source_filename = "models/steps.smd" },
        { _class = "EmptyAnim" name = "outer" children = [ { _class = "AnimAddLayer" anim_name = "steps" } ] },
        { _class = "AnimFile" name = "lift" source_filename = "models/steps.smd" start_frame = 2 end_frame = 2
            delta = true children = [ { _class = "AnimAutoLayer" },
                { _class = "AnimSubtract" anim_name = "steps" frame = 1 } ] } ] })");
    ASSERT_TRUE(loaded);
    // "lift" is frame 2 less frame 1, 4 - 1 = 3, on top of the 0 with which the steps begin. For
    // "outer", adding it for the layer as well would give 6.
    EXPECT_NEAR(GetHeight(loaded->m_Model, {"steps"}, 0), 3, 0.01f);
    EXPECT_NEAR(GetHeight(loaded->m_Model, {"outer"}, 0), 3, 0.01f); // once
}

// One posture node cuts a file into the part before the loop, the loop and the part after it, and
// makes several sequences of them. The two nodes differ just in last_frame.
TEST_F(SequencesTest, AreMadeOfPartsOfOneFile) {
    const TestWorkspace workspace{{"content/village/models/steps.smd", kSteps}};
    CUtlVector<ModelDocErrorEntry_t> warnings; // of weight lists and legs that this model doesn't have
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "AnimationList" children = [
        { _class = "AnimPosture" name = "sit" source_filename = "models/steps.smd" loop_start_frame = 1
            loop_end_frame = 2 last_frame = 3 auto_cycle = false },
        { _class = "AnimPosture" name = "sit to the end" source_filename = "models/steps.smd" loop_start_frame = 1
            loop_end_frame = 2 auto_cycle = false } ] })",
                                      &warnings);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->m_Model.m_Sequences.Count(), 8);
    // The first one has 3 frames, since its last one is that number, and the other one has 4.
    for (const float frame : {0.0f, 0.5f, 1.0f, 1.5f, 2.0f})
        EXPECT_NEAR(GetHeight(loaded->m_Model, {"sit"}, frame / 2),
                    GetHeight(loaded->m_Model, {"sit to the end"}, frame / 3),
                    0.01f)
            << frame;
    // The loop rises from 1 to 4, so a third of it is 1 + 3 / 3 = 2.
    EXPECT_NEAR(GetHeight(loaded->m_Model, {"sit"}, 0.5f), 2, 0.01f); // a third of the loop
}

TEST_F(SequencesTest, KnowTheStepsOfFeet) {
    // The arm is a foot, which stands while the hip goes on, and then swings forward.
    constexpr int kPlaces[][2] = {{0, 0}, {0, 0}, {0, 0}, {0, 0}, {4, 4}, {8, 6}, {12, 4}, {16, 0}, {16, 0}};
    // Keeps the nodes and the start of the skeleton section, and replaces the frames.
    std::string walk = kSteps.substr(0, kSteps.find("time 0"));
    // The hip advances 2 units a frame, and the arm is written relative to it. In frame 5 that is
    // 8 - 10 = -2, while in the last frame it is 16 - 16 = 0, as in the first, so the loop closes.
    for (int i = 0; i < int(std::size(kPlaces)); ++i)
        walk += CUtlString::CreateFormatted(
            "time %d\n0 %d 0 0 0 0 0\n1 %d 0 %d 0 0 0\n", i, 2 * i, kPlaces[i][0] - 2 * i, kPlaces[i][1]);
    const TestWorkspace workspace{{"content/village/models/walk.smd", walk + "end\n"}};
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "AnimationList" children = [
            { _class = "AnimFile" name = "walk" source_filename = "models/walk.smd" looping = true children = [
                { _class = "ExtractMotion" } ] } ] },
        { _class = "GameDataList" children = [ { _class = "Feet" children = [
            { _class = "Foot" name = "only" anklebone = "arm" heeloffset = [ -1.0, 0.0, 0.0 ] } ] } ] })");
    ASSERT_TRUE(loaded);
    const std::span<const CFootMotion> feet = loaded->m_Model.GetSequence(0).GetFootMotions();
    ASSERT_EQ(feet.size(), 1u);
    ASSERT_EQ(feet[0].m_strides.Count(), 1);
    const CFootStride& stride = feet[0].m_strides[0];
    // The start of the stride is given as seen from its end: the foot left 16 units behind the
    // place where it lands.
    EXPECT_EQ(stride.m_definition.m_vToStrideStartPos, Vector(-16, 0, 0));
    const float phases[] = {stride.m_definition.m_footLiftCycle.m_flCycle,
                            stride.m_definition.m_footOffCycle.m_flCycle,
                            stride.m_definition.m_footStrikeCycle.m_flCycle,
                            stride.m_definition.m_footLandCycle.m_flCycle};
    // Lifting, leaving the ground, striking and landing must follow each other. The test checks
    // their order and not the exact cycles.
    EXPECT_TRUE(std::ranges::is_sorted(phases)) << phases[0] << phases[1] << phases[2] << phases[3];
    const auto& way = stride.m_trajectories.m_trajectories;
    // The way keeps the highest point of the swing, 6 in frame 5, and its last point must complete
    // the stride.
    EXPECT_EQ(std::ranges::max(way, {}, [](const CFootTrajectory& point) { return point.m_vOffset.z; }).m_vOffset.z, 6);
    EXPECT_EQ(way.back().m_flProgression, 1);
}

// Controls become morphs of the model, and rules become small programs in the morph data of the
// mesh. The test looks at both.
TEST_F(SequencesTest, MoveMorphsWhichShapesFollow) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    const auto loaded = LoadTestModel(R"(
        { _class = "RenderMeshFile" name = "body" filename = "models/triangle.smd" },
        { _class = "MorphControlList" children = [
            { _class = "MorphControl" name = "smile" max_value = 1.0 },
            { _class = "MorphControl" name = "blink" max_value = 1.0 stereo = true } ] },
        { _class = "MorphRuleList" children = [
            { _class = "MorphRule" target = "grin" expression = "max(0, -smile) * 2" } ] })");
    ASSERT_TRUE(loaded);
    const CModel& model = loaded->m_Model;
    // A stereo control stands for two morphs, one for each side, so "smile" and "blink" make
    // three.
    ASSERT_EQ(model.m_Morphs.Count(), 3);
    EXPECT_EQ(model.m_Morphs[1].m_szName, "right_blink");
    const CMorphSetData* morphs = GetResourceData(model.GetRenderMesh(0)->m_morphSet);
    ASSERT_TRUE(morphs);
    ASSERT_EQ(morphs->m_FlexRules.Count(), 1);
    // Takes just the kinds of the operations. The numbers 0 and 2 and the control that is fetched
    // aren't compared.
    std::vector<FlexOpCode_t> codes;
    for (const CFlexOp& operation : morphs->m_FlexRules[0].m_FlexOps) codes.push_back(operation.m_OpCode);
    using enum FlexOpCode_t;
    // Operands come before their operator, as on a stack: 0, then smile, negated, then the larger
    // of the two, then 2, then the product. For a smile of -0.5 that is max(0, 0.5) * 2 = 1.
    EXPECT_THAT(codes,
                ElementsAre(FLEX_OP_CONST, FLEX_OP_FETCH1, FLEX_OP_NEG, FLEX_OP_MAX, FLEX_OP_CONST, FLEX_OP_MUL));
}
