/*
 * Checks how animation nodes become frame data: read from files, derived from other animations,
 * fitted to a skeleton, and arranged in blends. Most tests build nodes in a document, run one
 * compile step with a TestCompile that maps file names to prepared documents, and look at the
 * nodes and messages it collects. Source frames carry their own number as X position, so that a
 * list of positions tells which frames were taken and in what order. The document lives as long as
 * one test, so the cases of a table share it, while each of them gets a new TestCompile.
 */
#include "meshprocessing/bonelist.h"
#include "modeldoc/animation/animationfiles.h"
#include "modeldoc/animation/blends.h"
#include "modeldoc/animation/derivedanimations.h"
#include "modeldoc/animation/gesturon.h"
#include "modeldoc/animation/materialattributes.h"
#include "modeldoc/constraints/specialbones.h"
#include "modeldoc/folders.h"
#include "modeldoc/tests/testcompile.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Each test gets its own document and error list. AddAnimation puts the animation into the
// document it is given, which keeps it, so the reference is good only while that document lives.
class Animations : public ModelDocTest {
protected:
    CModelDoc m_Document;
    CModelDocErrorList m_Errors;

    // The root moves a unit along X in each frame.
    static CModelDocAnim& AddAnimation(CModelDoc& document, const char* name, int frameCount,
                                       std::initializer_list<const char*> bones = {"root"}) {
        auto& animation = *document.Create<CModelDocAnim>(name);
        for (const char* bone : bones) animation.m_Frames.AddStream(bone, MeshStreamType::Transform);
        animation.m_Frames.SetFrameCount(frameCount);
        // Only the first stream gets positions, so the list of bones must not be empty. Further
        // bones keep the values that the stream was created with.
        for (int i = 0; i < frameCount; ++i)
            animation.m_Frames.GetStream(0).GetValues<CTransform>()[i].position.x = float(i);
        return animation;
    }
};

// Gives an empty list for null or for a node that isn't an animation, so a wrong type shows up as
// a failed comparison instead of a crash. With data from AddAnimation, the values read as source
// frame numbers.
std::vector<float> PositionsOf(const CModelDocNode* node, int stream = 0) {
    std::vector<float> positions;
    if (const auto* animation = dynamic_cast<const CModelDocAnim*>(node))
        for (const CTransform& value : animation->m_Frames.GetStream(stream).GetValues<CTransform>())
            positions.push_back(value.position.x);
    return positions;
}

// Copies the texts in the order of their entries, which lets a test compare all messages at once
// and notice one too many.
std::vector<std::string> TextsOf(const CUtlVector<ModelDocErrorEntry_t>& entries) {
    std::vector<std::string> texts;
    for (const ModelDocErrorEntry_t& entry : entries) texts.push_back(entry.m_Text);
    return texts;
}

// --- Files ----------------------------------------------------------------------------------------------

TEST_F(Animations, ComeFromFiles) {
    CModelDoc imported;
    CModelDocAnim& take = AddAnimation(imported, "take", 4);
    take.m_Frames.SetFrameRate(24);
    // A scale in the file must not reach the result. The first and the last case are the ones that
    // begin with this frame, and they expect a scale of 1 there.
    take.m_Frames.GetStream(0).GetValues<CTransform>()[0].scale = 3;
    // -1 leaves a side open, and the end frame is included: 1 to 2 gives two frames.
    // AnimFileReverse turns the flag round, so that setting it there plays the frames forwards
    // again.
    const struct {
        const char* type;
        int start, end;
        bool isReversed;
        std::vector<float> frames;
    } cases[] = {
        {"AnimFile", -1, -1, false, {0, 1, 2, 3}},
        {"AnimFile", 1, -1, false, {1, 2, 3}},
        {"AnimFile", 1, 2, true, {2, 1}},
        {"AnimFileReverse", 1, 2, false, {2, 1}},
        {"AnimFileReverse", -1, -1, true, {0, 1, 2, 3}},
    };
    for (const auto& test : cases) {
        TestCompile compile;
        compile.files = {{"walk.fbx", &imported}};
        auto* file = dynamic_cast<CModelDocAnimFile*>(m_Document.CreateNode(test.type, "walk"));
        ASSERT_TRUE(file);
        file->m_SourceFilename = "walk.fbx";
        file->m_nStartFrame = test.start;
        file->m_nEndFrame = test.end;
        file->m_bReverse = test.isReversed;
        file->m_bLooping = true;
        EXPECT_EQ(file->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
        // Stops the test here if nothing was produced, since the lines below index the list.
        ASSERT_EQ(compile.out.m_Nodes.Count(), 1);
        EXPECT_EQ(PositionsOf(compile.out.m_Nodes[0]), test.frames) << test.type;
        const auto& animation = dynamic_cast<CModelDocAnim&>(*compile.out.m_Nodes[0]);
        EXPECT_TRUE(animation.m_bLooping);
        EXPECT_EQ(animation.m_Frames.GetFrameRate(), 24);
        EXPECT_EQ(animation.m_Frames.GetStream(0).GetFrame<CTransform>(0).scale, 1);
        // Whatever the compile opened has to be closed again by now, in each case.
        EXPECT_EQ(compile.openFiles, 0);
    }
}

TEST_F(Animations, TakeOverMarkupAndHoldFrames) {
    CModelDoc imported;
    AddAnimation(imported, "take", 3, {"Bip01 Head", "Bip01_Neck", "BraskBiped_Spine"});
    TestCompile compile;
    compile.files = {{"walk.fbx", &imported}};
    // The folder has to be in the animation list, and its name is expected below as markup of the
    // animation.
    auto* folder = m_Document.Create<CModelDocFolder>("walks", m_Document.FindSingletonNode("AnimationList"));
    auto* file = m_Document.Create<CModelDocAnimFile>("walk", folder);
    CModelDocNode* markup = m_Document.CreateNode("AnimOffset", "", file);
    file->m_SourceFilename = "walk.fbx";
    // Each entry is a frame and how often to repeat it. The two entries for frame 1 add up, 0
    // repeats add nothing, and frame 9 is beyond the last one: 0, 1, 2 becomes 0, 1, 1, 1, 2.
    file->m_AnimHoldList = {{1, 1}, {0, 0}, {1, 1}, {9, 1}};
    EXPECT_EQ(file->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    const CModelDocNode* animation = compile.out.m_Nodes.at(0);
    EXPECT_THAT(PositionsOf(animation), ElementsAre(0, 1, 1, 1, 2));
    // A hold out of range is only a warning; the animation is still produced with the other holds.
    EXPECT_THAT(TextsOf(compile.errors.m_Warnings), ElementsAre("Hold Frame 9 Out Of Range, Valid Range: [ 0, 2 ]"));
    // The blank in "Bip01 Head" becomes an underscore and the prefix "BraskBiped_" goes away,
    // while a name that fits already stays.
    EXPECT_THAT(dynamic_cast<const CModelDocAnim&>(*animation).m_Frames.GetStreamNames(),
                ElementsAre("Bip01_Head", "Bip01_Neck", "Spine"));
    // The markup is moved, not copied: the same node now belongs to the animation.
    EXPECT_EQ(markup->GetParent(), animation);
    const auto folders = animation->GetChildrenOfType<CModelDocGesturonMarkupFolder>(ModelDocDepth::Direct);
    ASSERT_EQ(folders.Count(), 1);
    EXPECT_EQ(folders[0]->m_sFolderName, "walks");
}

TEST_F(Animations, SayWhyAFileHasNone) {
    // In the last document the two bone names differ only in a blank and an underscore, so they
    // become the same name once the blank is replaced.
    CModelDoc empty, several, clash;
    AddAnimation(several, "a", 1);
    AddAnimation(several, "b", 1);
    AddAnimation(clash, "c", 1, {"Bip01 Head", "Bip01_Head"});
    const struct {
        const char *file, *message;
        bool isProduced;
    } cases[] = {
        {"gone.fbx", "", false},
        {"empty.fbx", "No animation data found in source file", false},
        {"several.fbx", "Multi-take source animations not supported", false},
        {"clash.fbx",
         "Couldn't rename animation streams to be ModelDoc compliant, duplicate stream names resulted",
         true},
    };
    for (const auto& test : cases) {
        TestCompile compile;
        // "gone.fbx" is left out on purpose, as the file that can't be opened.
        compile.files = {{"empty.fbx", &empty}, {"several.fbx", &several}, {"clash.fbx", &clash}};
        auto* file = m_Document.Create<CModelDocAnimFile>("walk");
        file->m_SourceFilename = test.file;
        // Counted after the file node was created. A failure must leave no node behind, and a
        // success adds exactly one, as isProduced counts as 0 or 1.
        const int nodeCount = m_Document.GetNodeCount();
        EXPECT_EQ(file->PrepareCompile(compile, compile.out),
                  test.isProduced ? MODELDOC_COMPILE_PRODUCED : MODELDOC_COMPILE_FAILED);
        EXPECT_EQ(m_Document.GetNodeCount(), nodeCount + test.isProduced);
        EXPECT_EQ(compile.openFiles, 0);
        // Errors and warnings are joined, so the table needn't say which of them a message is, but
        // a second message would break the comparison.
        std::string text;
        for (const auto* entries : {&compile.errors.m_Errors, &compile.errors.m_Warnings})
            for (const std::string& line : TextsOf(*entries)) text += line;
        EXPECT_EQ(text, test.message);
    }
}

TEST_F(Animations, EndBeforeTheyFillTheMemory) {
    CModelDoc source;
    AddAnimation(source, "walk", 3);
    // One case asks for far more frames than the file has, the other for too many repeats. 3 + 2 *
    // 2147483647 is 4294967297, which would wrap to 1 in 32 bits and look harmless, so the sum
    // needs a wider type or a check before each addition.
    const struct {
        int endFrame;
        CUtlVector<AnimHoldFrame_t> holds;
    } cases[] = {{INT32_MAX, {}}, {-1, {{1, INT32_MAX}, {1, INT32_MAX}}}};
    for (const auto& test : cases) {
        TestCompile compile;
        compile.files = {{"walk.fbx", &source}};
        auto* file = m_Document.Create<CModelDocAnimFile>("walk");
        file->m_SourceFilename = "walk.fbx";
        file->m_nEndFrame = test.endFrame;
        file->m_AnimHoldList = test.holds;
        EXPECT_EQ(file->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_FAILED);
        ASSERT_EQ(compile.errors.m_Errors.Count(), 1);
        // The error names the node, so that a user can find the file that caused it.
        EXPECT_EQ(compile.errors.m_Errors[0].m_pNode, file);
    }
}

// --- Derived animations ---------------------------------------------------------------------------------

TEST_F(Animations, ConsistOfOneFrame) {
    AddAnimation(m_Document, "walk", 30);
    using enum ModelDocFrameReference_t;
    // The frame number counts only for the type Number; the first and last frame ignore the 5. A
    // number out of range still produces an animation, but one without frames.
    const struct {
        ModelDocFrameReference_t type;
        int frame;
        std::vector<float> frames;
    } cases[] = {{FirstFrame, 5, {0}}, {LastFrame, 5, {29}}, {Number, 5, {5}}, {Number, 1000, {}}, {Number, -1, {}}};
    for (const auto& test : cases) {
        TestCompile compile;
        auto* frame = m_Document.Create<CModelDocAnimFrame>("pose");
        frame->m_eFrameType = test.type;
        frame->m_nFrame = test.frame;
        // The first call has to fail without spoiling the node, as the same node is used again
        // below. "WALK" then finds "walk", since case doesn't matter in these names.
        frame->m_sSrcAnimName = "run";
        EXPECT_EQ(frame->GenerateData(compile, compile.out), MODELDOC_COMPILE_FAILED);
        EXPECT_EQ(compile.FirstError(), "Cannot find source animation :: run");
        frame->m_sSrcAnimName = "WALK";
        CModelDocNode* markup = m_Document.CreateNode("AnimOffset", "", frame);
        EXPECT_EQ(frame->GenerateData(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
        // The failed call added nothing to the output, so the animation is at place 0.
        EXPECT_EQ(PositionsOf(compile.out.m_Nodes.at(0)), test.frames) << test.frame;
        EXPECT_EQ(markup->GetParent(), compile.out.m_Nodes[0]);
    }
}

TEST_F(Animations, RunIntoOneAnother) {
    auto* fade = m_Document.Create<CModelDocAnimCrossfade>("fade");
    fade->m_sAnimA = "a";
    fade->m_sAnimB = "b";
    fade->m_nFramesFromEndOfA = 10;
    fade->m_nFramesFromStartOfB = 5;
    CModelDoc target;
    // The sevens show whether a failed call touches the counts: they have to stay.
    AnimStreamCounts_t counts{7, 7, 7};
    EXPECT_FALSE(fade->CreateFilteredAnim("fade", nullptr, target, m_Errors, &counts));
    EXPECT_THAT(TextsOf(m_Errors.m_Errors), ElementsAre("Couldn't find referenced animations"));
    EXPECT_EQ(counts.bones, 7);

    target.CreateNode("AnimProxy", "a"); // has nothing to do with it
    // The crossfade asks for "a" and must find "A", not the proxy of that name. Both animations
    // have the same two streams, which are merged into one bone and one morph.
    AddAnimation(target, "A", 30).m_Frames.AddStream("smile", MeshStreamType::Morph);
    AddAnimation(target, "b", 20).m_Frames.AddStream("smile", MeshStreamType::Morph);
    CModelDocAnim* filtered = fade->CreateFilteredAnim("fade", nullptr, target, m_Errors, &counts);
    ASSERT_TRUE(filtered);
    EXPECT_EQ(counts.bones, 1);
    EXPECT_EQ(counts.morphs, 1);
    EXPECT_EQ(counts.userAnimations, 0);
    // The frames are filled in by pass 1 only; pass 0 leaves the animation empty.
    filtered->FinishFilteredAnim(0);
    EXPECT_EQ(filtered->m_Frames.GetFrameCount(), 0);
    filtered->FinishFilteredAnim(1);
    EXPECT_EQ(filtered->m_Frames.GetFrameCount(), 10);
    // The fade starts 10 frames before the end of A, at 30 - 10 = 20, and ends with the fifth
    // frame of B, which is number 4.
    EXPECT_EQ(PositionsOf(filtered).front(), 20);
    EXPECT_EQ(PositionsOf(filtered).back(), 4);
    filtered->Set(&CModelDocAnimCrossfade::m_bFull, true);
    filtered->FinishFilteredAnim(1);
    // In full length, the 20 frames of A before the fade and the 15 of B after its first five are
    // added to the 10 of the fade, 45 in all.
    EXPECT_EQ(filtered->m_Frames.GetFrameCount(), 20 + 10 + 15);
}

TEST_F(Animations, GetTheMarkupOfTheirProxy) {
    auto* proxy = m_Document.Create<CModelDocAnimProxy>("Walk");
    CModelDocNode* markup = m_Document.CreateNode("AnimOffset", "", proxy);
    TestCompile compile;
    EXPECT_EQ(proxy->GenerateData(compile, compile.out), MODELDOC_COMPILE_FAILED);
    EXPECT_EQ(compile.FirstError(), "AnimProxy never found sequence matching 'Walk'");
    // Without a match the markup stays with the proxy, so that a later call can still hand it
    // over.
    EXPECT_EQ(markup->GetParent(), proxy);
    const CModelDocAnim& animation = AddAnimation(m_Document, "walk", 1);
    EXPECT_EQ(proxy->GenerateData(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    EXPECT_EQ(markup->GetParent(), &animation);
}

TEST_F(Animations, TellTheCompilerWhatToMake) {
    KeyValues3 table(KV3BasicType::Table);
    // A key that was there before must survive, so the nodes have to add to this table and not
    // replace it.
    table.FindOrCreateMember("keyvalues")->SetMemberInt("other", 1);
    auto* empty = m_Document.Create<CModelDocEmptyAnim>("empty");
    empty->m_nFrameCount = 48;
    empty->WriteSourceKeyValues(table);
    m_Document.Create<CModelDocAnimBindPose>("bind")->WriteSourceKeyValues(table);
    const KeyValues3& keyValues = *table.FindMember("keyvalues");
    EXPECT_EQ(keyValues.GetMemberInt("numframes"), 48);
    EXPECT_EQ(keyValues.GetMemberFloat("fps"), 30);
    EXPECT_EQ(keyValues.GetMemberInt("other"), 1);
    EXPECT_TRUE(table.GetMemberBool("bind_pose"));
}

// --- For the skeleton of the model ----------------------------------------------------------------------

TEST_F(Animations, GetTheStreamsOfTheModel) {
    // A move and a quarter turn together, so that a result that loses one of them, or combines
    // parent and child in the wrong order, differs from the expected one.
    const CTransform offset{{0, 0, 5}, 1, AngleQuaternion({0, 90, 0})};
    CBoneList skeleton;
    // The numbers are the places of the parents in the order of adding: arm and tail hang on root
    // (0), hand on arm (1).
    skeleton.AddBone("root", -1, {{1, 0, 0}, 1, {}});
    skeleton.AddBone("arm", 0, offset);
    skeleton.AddBone("hand", 1, offset);
    skeleton.AddBone("tail", 0, offset);
    // The tail gets no bone node. That is reported as an error further down, yet its stream is
    // still made.
    for (const char* bone : {"root", "arm", "hand"}) m_Document.Create<CModelDocBone>(bone);
    auto* markup = m_Document.Create<CModelDocBoneMarkup>();
    // The arm keeps the rotation of the skeleton, whatever the animation says, while its position
    // is still animated.
    markup->m_TargetBone = "ARM";
    markup->m_bIgnoreRotation = true;
    for (const char* morph : {"smile", "frown"}) m_Document.CreateNode("MorphControl", morph);

    // "lost" isn't in the skeleton and has to vanish from the result. Root, hand and tail have no
    // stream here and take their pose from the skeleton.
    CModelDocAnim& walk = AddAnimation(m_Document, "walk", 2, {"arm", "lost"});
    walk.m_Frames.GetStream(walk.m_Frames.AddStream("SMILE", MeshStreamType::Morph)).GetValues<float>()[1] = 0.5f;
    auto* glow = m_Document.Create<CModelDocAnimatedMaterialAttributeValue>("", &walk);
    glow->m_MaterialAttributeName = "$glow";
    // The same attribute in another animation, spelled differently, must not lead to a second
    // stream.
    auto* otherGlow =
        m_Document.Create<CModelDocAnimatedMaterialAttributeValue>("", &AddAnimation(m_Document, "run", 1));
    otherGlow->m_MaterialAttributeName = "$Glow";

    CModelDoc target;
    AnimStreamCounts_t counts;
    const CModelDocAnim* filtered = walk.CreateFilteredAnim("walk", &skeleton, target, m_Errors, &counts);
    ASSERT_TRUE(filtered);
    // The order is fixed: bones as in the skeleton, morphs as in the document, then material
    // attributes. The numbers of the streams below depend on it, so 4 is "smile" and 6 the
    // attribute.
    EXPECT_THAT(filtered->m_Frames.GetStreamNames(),
                ElementsAre("root", "arm", "hand", "tail", "smile", "frown", "MATERIAL_ATTRIBUTE:$glow_0"));
    EXPECT_EQ(counts.bones, 4);
    EXPECT_EQ(counts.morphs, 2);
    EXPECT_EQ(counts.userAnimations, 1);
    EXPECT_THAT(TextsOf(m_Errors.m_Errors), ElementsAre("No bone named :: tail in modeldoc, CSkeletonpose mismatch?"));
    const CAnimFrameData& frames = filtered->m_Frames;
    EXPECT_THAT(PositionsOf(filtered, 0), ElementsAre(1, 1));
    EXPECT_THAT(PositionsOf(filtered, 1), ElementsAre(0, 1));
    EXPECT_EQ(frames.GetStream(1).GetFrame<CTransform>(1).orientation, offset.orientation);
    EXPECT_EQ(frames.GetStream(2).GetFrame<CTransform>(0), offset) << "relative to its parent";
    EXPECT_EQ(frames.GetStream(2).m_nParent, 1);
    EXPECT_EQ(frames.GetStream(4).GetFrame<float>(1), 0.5f);
    EXPECT_EQ(frames.GetStream(6).GetFrame<float>(0), 1);

    // Bones that are placed in the model follow their parents there.
    walk.m_Frames.m_bModelSpace = true;
    // The hand isn't animated, so its place in the model has to be worked out from the arm in the
    // same frame. The counts are optional, hence the null.
    filtered = walk.CreateFilteredAnim("walk", &skeleton, target, m_Errors, nullptr);
    const CTransform arm = filtered->m_Frames.GetStream(1).GetFrame<CTransform>(1);
    EXPECT_TRUE(CTransformsAlmostEqual(
        filtered->m_Frames.GetStream(2).GetFrame<CTransform>(1), ConcatCTransforms(arm, offset), 1e-4f, 1e-4f));
}

// --- Blends ---------------------------------------------------------------------------------------------

TEST_F(Animations, BlendAlongAParameter) {
    auto* blend = m_Document.Create<CModelDoc1DBlend>("lean");
    // Pass 2 also sets both exclusive flags, and the other passes clear them, so the message about
    // them can come up in pass 2 only. Warnings that start with "ModelDoc" are left out of the
    // comparison.
    const auto validate = [&](int pass) {
        CModelDocErrorList errors;
        blend->m_bDelta = blend->m_bWorldSpace = pass == 2;
        blend->Validate(errors, pass);
        std::vector<std::string> texts = TextsOf(errors.m_Errors);
        for (const std::string& text : TextsOf(errors.m_Warnings))
            if (!text.starts_with("ModelDoc")) texts.push_back(text);
        return texts;
    };
    EXPECT_THAT(validate(1), ElementsAre("1D Blend Has No Referenced Animations"));
    EXPECT_EQ(blend->AddBlendItem("left", -1), 0);
    // Differs from the name of the blend only in case, so it counts as a reference to itself.
    EXPECT_EQ(blend->AddBlendItem("LEAN", 1), 1);
    // The missing animation "left" is reported in pass 1 but in neither of the others.
    EXPECT_THAT(validate(0), ElementsAre("Animation references itself as blend target"));
    EXPECT_THAT(
        validate(1),
        ElementsAre("Animation references itself as blend target", "Invalid or Disabled Referenced Animation:: left"));
    EXPECT_THAT(validate(2),
                ElementsAre("Delta & WorldSpace are mutually exclusive, only check one of them",
                            "Animation references itself as blend target"));
}

TEST_F(Animations, KeepTheGridOfABlendInOrder) {
    auto* blend = m_Document.Create<CModelDoc2DBlend>("aim");
    blend->AddRow(0);
    EXPECT_TRUE(blend->m_BlendAnims[0].empty());
    for (const float weight : {0.0f, 1.0f, 2.0f, 3.0f}) blend->AddColumn(weight);
    // Each cell is named after its first column, which shows later where it went.
    for (int i = 0; i < 4; ++i) blend->SetBlendAnim(0, i, CUtlString::CreateFormatted("%d", i).Get());
    // Weights are kept sorted and the cells move along: 0, 1, 2, 3 becomes 1, 2, 2.5, 3, and cell
    // "0" goes to the third place.
    blend->SetColumnWeight(0, 2.5f);
    EXPECT_THAT(blend->m_ColumnWeights, ElementsAre(1, 2, 2.5f, 3));
    EXPECT_THAT(blend->m_BlendAnims[0], ElementsAre("1", "2", "0", "3"));
    // The result is the number of columns before the call, not the place of the new one, which is
    // sorted in as the second with an empty cell.
    EXPECT_EQ(blend->AddColumn(1.5f), 4);
    EXPECT_THAT(blend->m_BlendAnims[0], ElementsAre("1", "", "2", "0", "3"));
    blend->SetColumnWeight(2, 1.5f);
    EXPECT_THAT(blend->m_BlendAnims[0], ElementsAre("1", "", "2", "0", "3")) << "equal weights don't change places";
    EXPECT_EQ(blend->AddRow(-1), 1);
    EXPECT_THAT(blend->m_RowWeights, ElementsAre(-1, 0));
    EXPECT_EQ(blend->m_BlendAnims[1][0], "1");
    // Both places are one past the end, with two rows and five columns. The calls have to return
    // without writing; the grid is replaced right after.
    blend->SetBlendAnim(2, 0, "nowhere");
    blend->SetBlendAnim(0, 5, "nowhere");

    blend->m_BlendAnims = {{"a"}}; // as a file may have it
    // Two rows and five columns of weights now face a single cell. Sorting the weights must not
    // reach for cells that aren't there.
    blend->SetColumnWeight(0, 9);
    blend->SetRowWeight(1, -9);
    EXPECT_THAT(blend->m_BlendAnims, ElementsAre(ElementsAre("a")));
    // A negative count acts like zero.
    blend->SetColumnCount(-3);
    EXPECT_TRUE(blend->m_ColumnWeights.empty());
    EXPECT_TRUE(blend->m_BlendAnims[0].empty());
}

} // namespace
