/*
 * Checks the nodes that generate several animations from one source file: gestures, postures,
 * turns and grids of poses. Tests set the frame marks on a node, call PrepareCompile, and compare
 * the produced nodes as short text lines, one per part or layer, in order. For gestures and
 * postures the composed animation comes first in the output and the folder with its parts second.
 * The output grows with each call on the same TestCompile, so a second node in a test finds its
 * results further back.
 */
#include "modeldoc/animation/animationfiles.h"
#include "modeldoc/animation/animmodifiers.h"
#include "modeldoc/animation/animsettings.h"
#include "modeldoc/animation/blends.h"
#include "modeldoc/animation/derivedanimations.h"
#include "modeldoc/animation/generators.h"
#include "modeldoc/animation/layers.h"
#include "modeldoc/tests/testcompile.h"

#include <gmock/gmock.h>

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// "take.fbx" points at m_File from the start, but the document is empty until MakeFile is called.
// A test that doesn't call it therefore also shows that the node works without frames to count.
// m_File is declared before m_Compile, so it outlives the pointer to it.
class AnimationGenerators : public ModelDocTest {
protected:
    CModelDoc m_Document, m_File;
    TestCompile m_Compile;

    AnimationGenerators() { m_Compile.files = {{"take.fbx", &m_File}}; }

    // The position is the square of the frame number, so the steps between frames differ: less
    // frame 1, the frames 0, 1 and 4 become -1, 0 and 3. Even steps couldn't show a mistaken frame
    // as clearly.
    void MakeFile(int frameCount) {
        auto* take = m_File.Create<CModelDocAnim>("take");
        take->m_Frames.AddStream("head", MeshStreamType::Transform);
        take->m_Frames.SetFrameCount(frameCount);
        for (int i = 0; i < frameCount; ++i)
            take->m_Frames.GetStream(0).GetValues<CTransform>()[i].position.x = float(i * i);
    }

    // Both loop marks are set here, to 21 and 30, and the expected ranges in the tests follow from
    // them. Other marks keep their defaults unless the test sets them.
    template <class Node> Node* MakeGesture(const char* name) {
        auto* node = m_Document.Create<Node>(name);
        node->m_SourceFilename = "take.fbx";
        node->m_nLoopStartFrame = 21;
        node->m_nLoopEndFrame = 30;
        return node;
    }

    // "name from-to: type of its markup …" for each part.
    static std::vector<std::string> DescribeParts(const CModelDocNode* folder) {
        // Only direct children count. The weight list appears only if there is one, and the markup
        // follows in the order of the children, so a changed order of modifiers fails the test
        // too.
        std::vector<std::string> lines;
        for (const auto* part : folder->GetChildrenOfType<CModelDocAnimFile>(ModelDocDepth::Direct)) {
            std::string& line =
                lines.emplace_back(CUtlString::CreateFormatted("%s %d-%d%s%s",
                                                               part->GetName(),
                                                               part->m_nStartFrame,
                                                               part->m_nEndFrame,
                                                               part->m_sWeightListName.empty() ? "" : " ",
                                                               part->m_sWeightListName.Get()));
            for (const CModelDocNode* markup : part->GetChildren()) line += std::string(" ") + markup->GetTypeName();
        }
        return lines;
    }
    // "name start peak tail end"
    static std::vector<std::string> DescribeLayers(const CModelDocNode* composed) {
        // Keeps the order of the layers among the children, as the tests compare that as well.
        std::vector<std::string> lines;
        for (const auto* layer : composed->GetChildrenOfType<CModelDocAnimBlendLayer>(ModelDocDepth::Direct))
            lines.push_back(CUtlString::CreateFormatted("%s %d %d %d %d",
                                                        layer->m_sAnimName.Get(),
                                                        layer->m_nStartFrame,
                                                        layer->m_nPeakFrame,
                                                        layer->m_nTailFrame,
                                                        layer->m_nEndFrame));
        return lines;
    }
    // Takes the first direct child with raw keys, so the composed animation needs to have one.
    static std::string KeysOf(const CModelDocNode* composed) {
        return composed->GetChildrenOfType<CModelDocRawGameKeys>(ModelDocDepth::Direct).at(0)->m_sKeyValueText;
    }
};

TEST_F(AnimationGenerators, CutGesturesIntoLayers) {
    // With the loop at 21 to 30, the marks are 10, 21, 30, 40 and 50. The file stays empty, as the
    // last frame is given and the parts only note their ranges.
    auto* gesture = MakeGesture<CModelDocAnimGesture>("wave");
    gesture->m_nInFrame = 10;
    gesture->m_nOutFrame = 40;
    gesture->m_nLastFrame = 50;
    gesture->m_bCreateLeft = true;
    CModelDocNode* markup = m_Document.CreateNode("GesturonKeys", "", gesture);
    EXPECT_EQ(gesture->PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_PRODUCED);
    // The gesture for the left side isn't part of this output; it is looked up in the document
    // further down.
    ASSERT_EQ(m_Compile.out.m_Nodes.Count(), 2);
    // The accent wasn't set. 15 is the middle of 10 and 21, rounded down, and the compile writes
    // it back into the node.
    EXPECT_EQ(gesture->m_nAccentFrame, 15);
    // Each stretch between two marks gives a delta, and each of the in, loop and out marks a
    // single frame for the arms and one for the spine. The "zero" part is frame 0, for the
    // subtraction in the spine frames.
    EXPECT_THAT(DescribeParts(m_Compile.out.m_Nodes[1]),
                ElementsAre("wave_zero 0-0 gesture_spine_only",
                            "wave_inDelta_spline_delta 0-10 gesture_fullbody AnimLinearDelta",
                            "wave_inFrameArms 10-10 gesture_arms_only",
                            "wave_InFrameSpine_delta 10-10 gesture_spine_only AnimSubtract",
                            "wave_inLoopDelta_spline_delta 10-21 gesture_fullbody AnimLinearDelta",
                            "wave_loopFrameArms 21-21 gesture_arms_only",
                            "wave_loopFrameSpine_delta 21-21 gesture_spine_only AnimSubtract",
                            "wave_loopDelta_spline_delta 21-30 gesture_fullbody AnimCycleOverride AnimLinearDelta "
                            "AnimSmoothLoop",
                            "wave_outLoopDelta_spline_delta 30-40 gesture_fullbody AnimLinearDelta",
                            "wave_outFrameArms 40-40 gesture_arms_only",
                            "wave_outFrameSpine_delta 40-40 gesture_spine_only AnimSubtract",
                            "wave_outDelta_spline_delta 40-50 gesture_fullbody AnimLinearDelta",
                            "wave_accent_spline_delta 15-21 gesture_fullbody AnimLinearDelta"));
    const CModelDocNode* composed = m_Compile.out.m_Nodes[0];
    // The single frames come first and reach from the mark before to the mark after: the loop
    // frames start at 10, hold from 21 to 30 and end at 40. The deltas follow. "wave_zero" has no
    // layer, so 13 parts make 12 layers.
    EXPECT_THAT(DescribeLayers(composed),
                ElementsAre("wave_inFrameArms 0 10 10 21",
                            "wave_InFrameSpine_delta 0 10 10 21",
                            "wave_loopFrameArms 10 21 30 40",
                            "wave_loopFrameSpine_delta 10 21 30 40",
                            "wave_outFrameArms 30 40 40 50",
                            "wave_outFrameSpine_delta 30 40 40 50",
                            "wave_inDelta_spline_delta 0 0 10 10",
                            "wave_inLoopDelta_spline_delta 10 10 21 21",
                            "wave_loopDelta_spline_delta 10 21 30 40",
                            "wave_outLoopDelta_spline_delta 30 30 40 40",
                            "wave_outDelta_spline_delta 40 40 50 50",
                            "wave_accent_spline_delta 10 10 21 21"));
    EXPECT_EQ(dynamic_cast<const CModelDocEmptyAnim&>(*composed).m_nFrameCount, 50);
    EXPECT_EQ(composed->GetChildrenOfType<CModelDocAnimIkLockLocal>(ModelDocDepth::Direct).Count(), 2);
    EXPECT_THAT(KeysOf(composed), HasSubstr("\"out\""));
    EXPECT_EQ(markup->GetParent(), composed);

    // The copy for the left side is a gesture of its own, still to be compiled. It takes over the
    // accent that was worked out, and its own m_bCreateLeft is off, or it would ask for yet
    // another copy.
    const auto* left = dynamic_cast<CModelDocAnimGesture*>(m_Document.FindNodeByName(NAMES_ANIM, "wave_left"));
    ASSERT_TRUE(left);
    EXPECT_EQ(left->m_nGestureType, AnimGestureType_t::Left);
    EXPECT_EQ(left->m_nAccentFrame, 15);
    EXPECT_FALSE(left->m_bCreateLeft);
    EXPECT_FALSE(m_Document.FindNodeByName(NAMES_ANIM, "wave_right"));
}

TEST_F(AnimationGenerators, CutGesturesOfTheHeadWithoutAWayOut) {
    // No last frame is set in this test, so the length has to come from the file: 36 frames.
    MakeFile(36);
    auto* nod = MakeGesture<CModelDocAnimGesture>("nod");
    nod->m_nGestureType = AnimGestureType_t::Head;
    nod->m_nInFrame = 2;
    nod->m_bIgnoreOutro = true;
    EXPECT_EQ(nod->PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_PRODUCED);
    // Without an outro the parts end with the loop. The way in goes from 0 straight to 21 for a
    // head, although m_nInFrame is 2; that mark shows in the accent, which starts at 11, the
    // middle of 2 and 21 rounded down.
    EXPECT_THAT(DescribeParts(m_Compile.out.m_Nodes.at(1)),
                ElementsAre("nod_zero 0-0",
                            "nod_inDelta_spline_delta 0-21 gesture_head AnimLinearDelta",
                            "nod_loopDelta_delta 21-30 gesture_head AnimCycleOverride AnimSubtract",
                            "nod_accent_spline_delta 11-21 AnimLinearDelta"));
    // The last layer ends are taken from the marks: -1 is the last frame that was never set, and
    // the accent starts at the in mark, 2.
    EXPECT_THAT(DescribeLayers(m_Compile.out.m_Nodes[0]),
                ElementsAre("nod_inDelta_spline_delta 0 0 21 21",
                            "nod_loopDelta_delta 0 21 30 -1",
                            "nod_accent_spline_delta 2 2 21 21"));
    // The tab after the closing quote limits the search to the key itself, so a value or a longer
    // key with the same word doesn't count.
    EXPECT_THAT(KeysOf(m_Compile.out.m_Nodes[0]), Not(HasSubstr("\"out\"\t")));
    EXPECT_EQ(dynamic_cast<CModelDocEmptyAnim&>(*m_Compile.out.m_Nodes[0]).m_nFrameCount, 36);

    // Uses the same output again, which already holds two nodes, so the folder of this gesture is
    // at place 3.
    nod = MakeGesture<CModelDocAnimGesture>("shake");
    nod->m_nGestureType = AnimGestureType_t::Head;
    nod->m_nOutFrame = 32;
    EXPECT_EQ(nod->PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_PRODUCED);
    // "32--1" reads as 32 to -1.
    EXPECT_THAT(DescribeParts(m_Compile.out.m_Nodes.at(3)),
                Contains("shake_outDelta_spline_delta 32--1 gesture_head AnimLinearDelta"))
        << "up to the last frame of the file";
    EXPECT_EQ(m_Compile.openFiles, 0);
}

TEST_F(AnimationGenerators, CutPosturesIntoLayers) {
    auto* sit = MakeGesture<CModelDocAnimPosture>("sit");
    // Without a last frame the frames must be counted, and an empty file has none. The same node
    // is compiled again below, so the failure must leave it usable.
    sit->m_nLastFrame = -1;
    EXPECT_EQ(sit->PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_FAILED) << "the file is empty";
    // From here on the file needn't have frames, as the last one is given.
    sit->m_nLastFrame = 40;
    sit->m_bWithHands = false;
    sit->m_bAdditive = true;
    sit->m_bLockLeftFoot = true;
    EXPECT_EQ(sit->PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_PRODUCED);
    // The subtraction has to come before the modifiers that close the loop. Only the transitions
    // get the weight list without hands, and the zero frame is a part without a layer.
    EXPECT_THAT(DescribeParts(m_Compile.out.m_Nodes.at(1)),
                ElementsAre("@sit_in_spline_delta 0-21 posture_nohands AnimLinearDelta",
                            "@sit_loop 21-30 AnimSubtract AnimCycleOverride AnimSmoothLoop",
                            "@@sit_loop_zero 0-0",
                            "@sit_out_spline_delta 30-40 posture_nohands AnimLinearDelta"));
    // The loop comes first and ramps over the whole length, the transitions lie on top of it
    // without ramps of their own.
    EXPECT_THAT(
        DescribeLayers(m_Compile.out.m_Nodes[0]),
        ElementsAre("@sit_loop 0 21 30 40", "@sit_in_spline_delta 0 0 21 21", "@sit_out_spline_delta 30 30 40 40"));
    EXPECT_THAT(KeysOf(m_Compile.out.m_Nodes[0]), HasSubstr("\"posture\""));
}

TEST_F(AnimationGenerators, LoopPosturesToTheEndWithoutAMark) {
    MakeFile(36);
    auto* sit = MakeGesture<CModelDocAnimPosture>("sit");
    // The loop should now end with the file, at 36 - 1 = 35. The part after it starts there and
    // keeps -1 as its open end.
    sit->m_nLoopEndFrame = -1;
    EXPECT_EQ(sit->PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_PRODUCED);
    EXPECT_THAT(DescribeParts(m_Compile.out.m_Nodes.at(1)),
                ElementsAre("@sit_in_spline_delta 0-21 AnimLinearDelta",
                            "@sit_loop 21-35 AnimCycleOverride AnimSmoothLoop",
                            "@sit_out_spline_delta 35--1 AnimLinearDelta"));
}

TEST_F(AnimationGenerators, BlendThreePosesIntoATurn) {
    const TestWorkspace workspace({});
    // A turn needs exactly three frames: left, middle and right.
    MakeFile(3);
    auto* turn = m_Document.Create<CModelDocAnimTurn>("look");
    turn->m_SourceFilename = "take.fbx";
    turn->m_sPoseParamName = "turn";
    EXPECT_STREQ(turn->GetReferenceName(REFERENCE_POSE_PARAMETER), "turn");
    EXPECT_STREQ(turn->GetReferenceName(REFERENCE_ANIMATION), "look");
    // Differs from "turn" in case only and still counts as the same parameter. Its default range
    // starts at 0 where a turn needs -1, which makes the first compile fail.
    auto* parameter = m_Document.Create<CModelDocPoseParam>("TURN");
    EXPECT_EQ(turn->PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_FAILED);
    EXPECT_EQ(m_Compile.FirstError(),
              "PoseParam( turn ) node already defined but expected [ min, max ] == [ -1, 1 ], got [ 0, 1 ]");
    // Only the minimum has to change, as the maximum is 1 already.
    parameter->m_flMin = -1;
    // Modifiers of the document have to reach the generated poses as well, so their stream is
    // expected to be called "neck".
    auto* rename = m_Document.Create<CModelDocAnimModifier_RenameBone>();
    rename->m_sBoneName = "head";
    rename->m_sNewBoneName = "neck";
    EXPECT_EQ(turn->PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_PRODUCED);

    ASSERT_EQ(m_Compile.out.m_Nodes.Count(), 4);
    const auto& blend = dynamic_cast<CModelDoc1DBlend&>(*m_Compile.out.m_Nodes[0]);
    // The blend takes the spelling of the parameter node, not the one in the turn.
    EXPECT_EQ(blend.m_sPoseParamName, "TURN");
    EXPECT_TRUE(blend.m_bDelta);
    // The weights are the ends and the middle of the range. The positions are 0, 1 and 4 less that
    // of frame 1, the middle pose, which therefore becomes 0.
    const struct {
        const char* name;
        float weight, position;
    } poses[] = {{"@look_lookFrame_0", -1, -1}, {"@look_lookFrame_1", 0, 0}, {"@look_lookFrame_2", 1, 3}};
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(blend.m_BlendList.at(i), (ModelDocBlendItem_t{poses[i].name, poses[i].weight}));
        // The poses follow the blend in the output, hence i + 1.
        const auto& pose = dynamic_cast<CModelDocAnim&>(*m_Compile.out.m_Nodes[i + 1]);
        EXPECT_STREQ(pose.GetName(), poses[i].name);
        EXPECT_EQ(pose.m_Frames.GetFrameCount(), 1);
        EXPECT_EQ(pose.m_Frames.GetStream(0).GetFrame<CTransform>(0).position.x, poses[i].position);
        EXPECT_STREQ(pose.m_Frames.GetStreamName(0), "neck");
    }
    EXPECT_STREQ(m_Compile.out.m_Nodes[1]->GetNote(),
                 "Left pose, i.e. frame 0 from the 3 frame turn animation file with frame 1 subtracted :: take.fbx");
    EXPECT_EQ(m_Compile.openFiles, 0);
}

// Others name these animations, whatever the take in the file is called.
TEST_F(AnimationGenerators, GiveTheirNamesToWhatTheyMake) {
    MakeFile(36);
    // The take now has the name of the posture, which must not confuse the search for the composed
    // animation.
    m_File.FindNodeByName(NAMES_ANIM, "take")->SetName("sit");
    auto* sit = MakeGesture<CModelDocAnimPosture>("sit");
    auto* walk = m_Document.Create<CModelDocAnimFile>("walk");
    auto* pose = m_Document.Create<CModelDocAnimFrame>("pose");
    CModelDocNode* proxy = m_Document.CreateNode("AnimProxy", "walk");
    CModelDocNode* markup = m_Document.CreateNode("AnimEvent", "", proxy);
    walk->m_SourceFilename = "take.fbx";
    // This animation doesn't exist yet; the posture makes it when it is compiled. The pose can
    // therefore be generated only after that.
    pose->m_sSrcAnimName = "@sit_loop";

    // As the host has it: a copy, whose original may be closed.
    const std::unique_ptr<CModelDoc> original = m_Document.Clone(MODELDOC_NO_UNDO);
    for (bool isOpen : {true, false}) {
        // Both rounds start from the same untouched state, since compiling changes the copy. In
        // the second round the document it was copied from is gone before the compile begins.
        auto source = original->Clone(MODELDOC_NO_UNDO);
        const std::unique_ptr<CModelDoc> copy = source->Clone(MODELDOC_NO_UNDO | MODELDOC_TRACKS_SOURCES);
        if (!isOpen) source.reset();
        TestCompile compile;
        compile.files = m_Compile.files;
        // The count is read anew in each round, so the parts that a posture adds as AnimFile nodes
        // get their turn in the same loop.
        for (int i = 0; i < copy->GetNodeCount(); ++i) { // and those that they make
            CModelDocNode* node = copy->GetNode(i);
            if (!node->IsA("AnimPosture") && !node->IsA("AnimFile")) continue;
            EXPECT_EQ(node->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED) << node->GetTypeName();
        }
        EXPECT_EQ(compile.FirstError(), "");
        // The name that belonged to the posture now leads to the empty animation with the layers.
        const CModelDocNode* composed = copy->FindNodeByName(NAMES_ANIM, "sit");
        ASSERT_TRUE(composed && composed->IsA("EmptyAnim"));
        // Layers refer to the parts by name, so each name has to lead to an animation that was
        // really made.
        for (const auto* layer : composed->GetChildrenOfType<CModelDocAnimBlendLayer>(ModelDocDepth::Direct))
            EXPECT_TRUE(FindAnimation(copy.get(), layer->m_sAnimName.Get())) << layer->m_sAnimName;
        CModelDocNode* copiedPose = copy->FindNodeByName(NAMES_ANIM, "pose");
        EXPECT_EQ(copiedPose->GenerateData(compile, compile.out), MODELDOC_COMPILE_PRODUCED) << compile.FirstError();
        const CModelDocAnim* frame = FindAnimation(copy.get(), "pose");
        ASSERT_TRUE(frame);
        // The loop starts at frame 21 of the file, so its first frame has the position 21 * 21 =
        // 441.
        EXPECT_EQ(frame->m_Frames.GetStream(0).GetFrame<CTransform>(0).position.x, 21 * 21);
        // Proxies have names of their own kind, so "walk" can be a proxy and an animation at once.
        // The single child expected below is the event that the proxy had.
        EXPECT_EQ(copy->FindNodeByName(NAMES_ANIM_PROXY, "walk")->GenerateData(compile, compile.out),
                  MODELDOC_COMPILE_PRODUCED);
        EXPECT_EQ(FindAnimation(copy.get(), "walk")->GetChildCount(), 1);
    }
    EXPECT_TRUE(sit && markup);
}

TEST_F(AnimationGenerators, RefuseTurnsOfOtherLengths) {
    MakeFile(4);
    auto* turn = m_Document.Create<CModelDocAnimTurn>("look");
    turn->m_SourceFilename = "take.fbx";
    // Taken after the turn was created. The refused turn must not leave poses or a blend in the
    // document.
    const int nodeCount = m_Document.GetNodeCount();
    EXPECT_EQ(turn->PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_FAILED);
    EXPECT_EQ(m_Compile.FirstError(),
              "Invalid turn animation file specified, must contain exactly 3 frames, found 4 frames");
    EXPECT_EQ(m_Document.GetNodeCount(), nodeCount);
}

TEST_F(AnimationGenerators, BlendAGridOfPoses) {
    // The range has to be -1 to 1, and the default minimum isn't -1.
    for (const char* name : {"pitch", "yaw"}) m_Document.Create<CModelDocPoseParam>(name)->m_flMin = -1;
    // Each string is a row from the lowest weight up, with one letter per column. Without an up
    // frame, nine poses fill three rows, and the last three are in the lowest. With it, one more
    // row of a single pose comes first, and four rows divide the range into steps of 2/3: -1,
    // -1/3, 1/3, 1.
    const struct {
        bool hasUpFrame, isRightToLeft;
        std::vector<float> rows;
        std::vector<std::string> names;
    } cases[] = {
        {false, false, {-1, 0, 1}, {"876", "543", "210"}},
        {false, true, {-1, 0, 1}, {"678", "345", "012"}},
        {true, false, {-1, -1 / 3.0f, 1 / 3.0f, 1}, {"ppp", "876", "543", "210"}},
    };
    for (const auto& test : cases) {
        // No source file is set, so this checks the layout of the grid alone and not the frames.
        auto* node = m_Document.Create<CModelDoc2DBlendFromAnimation>("aim");
        node->m_sVerticalParameter = "pitch";
        node->m_sHorizontalParameter = "yaw";
        node->m_bHasUpFrame = test.hasUpFrame;
        node->m_bRightToLeft = test.isRightToLeft;
        node->m_bAutoLayer = true;
        TestCompile compile;
        EXPECT_EQ(node->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
        ASSERT_EQ(compile.out.m_Nodes.Count(), 2);
        const auto& blend = dynamic_cast<CModelDoc2DBlend&>(*compile.out.m_Nodes[0]);
        EXPECT_THAT(blend.m_RowWeights, testing::Pointwise(testing::FloatEq(), test.rows));
        EXPECT_THAT(blend.m_ColumnWeights, ElementsAre(-1, 0, 1));
        std::vector<std::string> names; // the last letters
        // The last letter is enough to tell the poses apart: a digit, or "p" for the one of the up
        // frame.
        for (const auto& row : blend.m_BlendAnims) {
            std::string& line = names.emplace_back();
            for (const CUtlString& name : row) line += name.back();
        }
        EXPECT_EQ(names, test.names);
        EXPECT_TRUE(blend.GetChild(0)->IsA("AnimAutoLayer"));
        // The next case creates another "aim" in the same document, so the node and the second
        // result are removed first.
        ASSERT_TRUE(m_Document.DeleteNode(node));
        ASSERT_TRUE(m_Document.DeleteNode(compile.out.m_Nodes[1]));
    }
}

} // namespace
