/*
 * Checks what animation nodes make of loaded values, renamed bones, edited attributes and button
 * presses. Each test has its own document, creates or loads a few nodes in it, and looks at
 * members, saved text or display text. There is no shared state, so the tests can run in any
 * order. Loading is tested by saving again, which shows the cleaned values as a file would hold
 * them.
 */
#include "modeldoc/animation/animationfiles.h"
#include "modeldoc/animation/animsettings.h"
#include "modeldoc/animation/morphs.h"
#include "modeldoc/animation/motion.h"
#include "modeldoc/animation/weightlist.h"
#include "modeldoc/members.h"
#include "modeldoc/nameremap.h"
#include "modeldoc/tests/testdocument.h"

#include <gmock/gmock.h>

namespace {

using AnimationNodes = ModelDocTest;

TEST_F(AnimationNodes, MakeSenseOfWhatFilesSay) {
    // Each row is a node as stored and a part of its text after loading. Names of choices match in
    // any case and get their proper spelling, and numbers outside the choices fall back to one of
    // them, such as 9 to "Both". Negative counts and frames are raised to the least allowed.
    // Samples are cut to integers, sorted and made unique, so "5" becomes 5 and true becomes 1,
    // while motion type 7 is kept. Of "head" and "HEAD" the first counts, a weight without a bone
    // is dropped, and a missing one is 0.
    const struct {
        const char *node, *saved;
    } cases[] = {
        {R"(_class = "AnimCycleOverride" cycle_type = "AUTO CYCLE")", R"(cycle_type = "Auto Cycle")"},
        {R"(_class = "AnimCycleOverride" cycle_type = 5)", R"(cycle_type = "Auto Cycle")"},
        {R"(_class = "AnimGesture" gesture_type = "right")", R"(gesture_type = "Right")"},
        {R"(_class = "AnimGesture" gesture_type = 9)", R"(gesture_type = "Both")"},
        {R"(_class = "EmptyAnim" frame_count = -5 frame_rate = 24)", "frame_count = 1\nframe_rate = 24"},
        {R"(_class = "AnimFile" anim_hold_list = [ { frame = -3 } ])",
         "anim_hold_list = [\n{\nframe = 0\nframe_count = 0\n},\n]"},
        {R"(_class = "ExtractMotion" motion_type = 7 motion_samples = [ 12, 3, 12, 7.9, "5", true ])",
         "motion_type = 7\nmotion_samples = [ 1, 3, 5, 7, 12 ]"},
        {R"(_class = "WeightList" weights = [ { bone = "head" weight = 0.5 }, { bone = "Neck" },
            { bone = "HEAD" weight = 1.0 }, { weight = 2.0 } ])",
         "weights = [\n{\nbone = \"Neck\"\nweight = 0.0\n},\n{\nbone = \"head\"\nweight = 0.5\n},\n]\n"
         "master_morph_weight = 0.0"},
    };
    for (const auto& test : cases) {
        CModelDoc document;
        CUtlString error;
        ASSERT_TRUE(document.LoadFromText(
            ModelText(CUtlString::CreateFormatted(R"({ _class = "ScratchArea" children = [ { %s } ] })", test.node)),
            &error))
            << error;
        // ScratchArea takes nodes of any of these types, so the rows need no parents of their own.
        const CModelDocNode& node = *document.FindSingletonNode("ScratchArea")->GetChild(0);
        // Tabs depend on how deep the member is nested, so they are removed before comparing.
        const std::string text = ReplaceText(GetModelNodeMembersText(node), "\t", "");
        EXPECT_THAT(text, testing::HasSubstr(test.saved)) << test.node;
    }
}

TEST_F(AnimationNodes, FollowBonesToTheirNewNames) {
    CModelDoc document;
    auto* weights = document.Create<CModelDocWeightList>("upper_body");
    weights->m_BoneWeights.m_Weights = {{"Spine", 1}, {"head", 0.5f}};
    weights->m_MorphWeights.m_Weights = {{"head", 0.25f}};
    auto* animation = document.Create<CModelDocAnim>("walk");
    // The same name as bone and as morph, since only the first may follow a bone's new name.
    for (const MeshStreamType type : {MeshStreamType::Transform, MeshStreamType::Morph})
        animation->m_Frames.AddStream("Head", type);
    auto* discard = document.Create<CModelDocAnimDiscardMotion>("", animation);
    discard->m_sBoneNames = {"root", "head"};

    CModelDocNameRemapTable table;
    table.Insert("HEAD", "skull");
    // A table is applied node by node; nothing passes it on from the document.
    for (int i = 0; i < document.GetNodeCount(); ++i) document.GetNode(i)->RemapReferences(table);
    // "HEAD" matches "head", and the weight of 0.5 moves along to the new name.
    EXPECT_THAT(weights->m_BoneWeights.m_Weights,
                testing::UnorderedElementsAre(testing::Pair("Spine", 1), testing::Pair("skull", 0.5f)));
    // Morph weights, like the morph stream below, keep the name even though it equals the bone's.
    EXPECT_TRUE(weights->m_MorphWeights.m_Weights.contains("head"));
    EXPECT_THAT(animation->m_Frames.GetStreamNames(), testing::ElementsAre("skull", "Head"));
    EXPECT_THAT(discard->m_sBoneNames, testing::ElementsAre("root", "skull"));
}

TEST_F(AnimationNodes, NamePairsOfMorphsAfterBoth) {
    // A side that both names share, in any case, is dropped from the second, whose first letter is
    // then raised: "LEFT_lipDown" adds "LipDown". A digit stays as it is, different sides keep the
    // whole second name, and empty names leave just "And".
    const struct {
        const char *min, *max, *name;
    } cases[] = {{"left_lipUp", "LEFT_lipDown", "left_lipUpAndLipDown"},
                 {"right_brow", "right_4way", "right_browAnd4way"},
                 {"left_a", "right_b", "left_aAndright_b"},
                 {"left_x", "left_", "left_xAnd"},
                 {"", "", "And"}};
    CModelDoc document;
    auto* pair = document.Create<CModelDocMorphControlPair>("", document.FindSingletonNode("MorphRuleList"));
    CUtlString text;
    for (const auto& test : cases) {
        pair->m_sMinMorphShape = test.min;
        pair->m_sMaxMorphShape = test.max;
        EXPECT_TRUE(pair->GetDisplayText(&text, 0));
        EXPECT_EQ(text, CUtlString("MorphControlPair ") + test.name);
    }
    document.RenameNode(pair, "lips");
    EXPECT_EQ(pair->BuildPairName(), "lips");
    // A name given by hand replaces the built one, and false tells the caller that there is no
    // special text to show.
    EXPECT_FALSE(pair->GetDisplayText(&text, 0));
}

TEST_F(AnimationNodes, EditTheFilesOfTheirKind) {
    CModelDoc document;
    auto* file = document.Create<CModelDocGeoCacheAnimFile>("flag");
    CUtlVector<IBaseToolAttr*> attributes;
    file->GetAttributes(file->GetPath(), attributes);
    const auto isFile = [](IBaseToolAttr* attribute) { return attribute->GetName() == CUtlString("source_filename"); };
    // The node offers its own attribute for the file in place of the general one. Both at once
    // would show the same member twice.
    EXPECT_EQ(std::ranges::count_if(attributes, isFile), 1);
    EXPECT_EQ(attributes.back()->GetEditKind(), EDIT_GEOMETRY_CACHE_FILE);
    EXPECT_TRUE(attributes.back()->AsValue()->SetValueFromString(file->GetPath(), "models/flag.abc"));
    CUtlString text;
    EXPECT_TRUE(file->GetDisplayText(&text, 0));
    // The text is the file name without its folder.
    EXPECT_EQ(text, "flag.abc");

    IBaseToolAttr& scales = *file->FindAttribute("import_bone_scales");
    // Only these two formats can have scales to import. The extension counts in any case, and
    // without a file the option is hidden as well.
    for (const auto& [name, isHidden] : {std::pair("a.FBX", false), {"b.dmx", false}, {"c.smd", true}, {"", true}}) {
        file->m_SourceFilename = name;
        EXPECT_EQ(file->IsAttributeHiddenByNode(scales), isHidden) << name;
    }
}

TEST_F(AnimationNodes, GiveTheGameWhatTheAuthorWrote) {
    CModelDoc document;
    auto* keys = document.Create<CModelDocRawGameKeys>();
    KeyValues3 model(KV3BasicType::Table);
    keys->m_sKeyValueText = "{ speed = 5 }";
    keys->WriteModelKeyValues(model);
    EXPECT_EQ(model.GetMemberCount(), 0) << "nobody knows where it belongs";
    keys->m_ModelSubkey = "walking";
    keys->WriteModelKeyValues(model);
    ASSERT_TRUE(model.FindMember("walking"));
    EXPECT_EQ(model.FindMember("walking")->GetMemberInt("speed"), 5);

    keys->m_sKeyValueText = "\"walking\" { \"speed\" \"7\" }";
    keys->WriteModelKeyValues(model);
    // Text that already has the subkey around it, in the form without equals signs, doesn't
    // replace the 5 with its 7. The author gets one warning instead.
    EXPECT_EQ(model.FindMember("walking")->GetMemberInt("speed"), 5);
    CModelDocErrorList errors;
    keys->Validate(errors, 0);
    EXPECT_EQ(errors.m_Warnings.Count(), 1);
    CUtlString text;
    EXPECT_TRUE(keys->GetDisplayText(&text, 0));
    EXPECT_EQ(text, "walking");
    keys->m_sKeyValueText = "\"walking {";
    keys->GetDisplayText(&text, 0);
    // Text that can't be parsed still gives a display text, so the broken node stands out in the
    // tree.
    EXPECT_EQ(text, "{error}");
}

TEST_F(AnimationNodes, ClearTheOrderOfAnimations) {
    CModelDoc document;
    auto* order = document.Create<CModelDocAnimOrder>();
    order->m_animOrder = {"walk", "run"};
    CUtlVector<CModelDocNode::Button_t> buttons;
    order->GetCustomButtons(buttons);
    ASSERT_EQ(buttons.Count(), 2);
    // The second button is left to the editor: the node returns false and changes nothing.
    EXPECT_FALSE(order->ExecuteCustomButton(buttons[1].id)) << "the editor knows what there is";
    EXPECT_EQ(order->m_animOrder.Count(), 2);
    // The press needs an open group, so that one undo brings back both names.
    document.BeginUndoGroup("Clear");
    EXPECT_TRUE(order->ExecuteCustomButton(buttons[0].id));
    EXPECT_TRUE(order->m_animOrder.empty());
    EXPECT_TRUE(document.Undo());
    EXPECT_EQ(order->m_animOrder.Count(), 2);
}

} // namespace
