/*
 * Checks how markup nodes below animations turn what they store into frames, warnings, display
 * texts and changed animation data. The tests build small documents by hand, put a node below an
 * animation, set its frames or keys and compare what comes back. Tests of events rely on the two
 * event classes that the fixture loads once for the whole suite. The document is new for each
 * test, since gtest makes a new fixture object each time, but the game data and g_pModelDocUtils
 * are global and outlast a test.
 */
#include "fgdlib/parser.h"
#include "iface/globals.h"
#include "iface/modeldocutils.h"
#include "modeldoc/animation/animationfiles.h"
#include "modeldoc/animation/animevents.h"
#include "modeldoc/animation/animmodifiers.h"
#include "modeldoc/animation/derivedanimations.h"
#include "modeldoc/animation/forcedbones.h"
#include "modeldoc/animation/layers.h"
#include "modeldoc/animation/materialattributes.h"
#include "modeldoc/folders.h"
#include "modeldoc/lists.h"
#include "modeldoc/tests/testcompile.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

class AnimationMarkup : public ModelDocTest {
protected:
    // Runs once, before the first test, and the base has to go first. The loaded classes stay in
    // GetModelGameData(), so the workspace with the file is needed only during the load. "step"
    // has a key that shows in its text; "glow" names the keys that hold its length and the speeds
    // of its two fades.
    static void SetUpTestSuite() {
        ModelDocTest::SetUpTestSuite();
        const TestWorkspace workspace({{"content/village/a", ""}, {"game/village/test.fgd", R"(
            @ModelAnimEvent = step : "A step." [ foot(string) { report = true } : "Foot" : "left" ]
            @ModelAnimEvent duration_info{ LengthSeconds = "length" SpeedIn = "in" SpeedOut = "out" } = glow : "Glows."
            [ length(float) : "Length" : "1" in(float) : "In" : "4" out(float) : "Out" : "2" ]
        )"}});
        FGDErrors_t errors;
        const CUtlString path = "test.fgd";
        EXPECT_TRUE(LoadFGDFiles(GetModelGameData(), {&path, 1}, errors));
        // Every line from the parser becomes a failure of its own, so a broken definition shows
        // here and not just as a wrong frame later.
        for (const CUtlString& line : errors.lines) ADD_FAILURE() << line;
    }

    CModelDoc m_Document;
};

// The returned count says how many of the four frames mean something. The others are left out of
// the vector, as the array starts uninitialized.
std::vector<int> FramesOf(CModelDocAnimMarkupBase& markup) {
    int frames[4];
    const int count = markup.GetMarkupFrames(&frames[0], &frames[1], &frames[2], &frames[3]);
    return {frames, frames + count};
}

TEST_F(AnimationMarkup, CoversFramesOfTheAnimation) {
    // The four frames are the start, the end of the fade in, the start of the fade out and the
    // end. Markup for a single moment gives just the first, and some types give none even after
    // frames were set.
    const struct {
        const char* type;
        std::vector<int> frames;
    } cases[] = {
        {"AnimSubtract", {}},
        {"AnimForceBonePosition", {}},
        {"AnimForceBoneScale", {10}},
        {"AnimForceBoneSpin", {10, 20, 30, 40}},
        {"AnimForceBonePositionRange", {10, 20, 30, 40}},
        {"AnimForceBoneScaleSet", {10, 20, 30, 40}},
        {"AnimatedMaterialAttributeColor", {10, 20, 30, 40}},
    };
    CModelDocNode* animation = m_Document.Create<CModelDocAnimFile>("walk");
    for (const auto& test : cases) {
        // A cast to a reference throws if the node isn't markup, so a wrong type ends the test
        // instead of going on with null.
        auto& markup = dynamic_cast<CModelDocAnimMarkupBase&>(*m_Document.CreateNode(test.type, "", animation));
        markup.SetMarkupFrames(10, 20, 30, 40);
        EXPECT_EQ(FramesOf(markup), test.frames) << test.type;
        // Null is allowed for each frame, for callers that want only the count.
        EXPECT_EQ(markup.GetMarkupFrames(nullptr, nullptr, nullptr, nullptr), int(test.frames.size()));
    }
}

TEST_F(AnimationMarkup, IsModifiedByOtherFramesOnly) {
    for (const char* type : {"AnimForceBoneScale", "AnimForceBoneSpin", "AnimEvent"}) {
        CModelDoc made, loaded;
        made.CreateNode(type, "", made.Create<CModelDocAnimFile>("walk"));
        // The node goes through text into a second document, so the check starts from the state
        // after loading and not from the one after creating.
        ASSERT_TRUE(loaded.LoadFromText(SaveModelText(made)));
        CUtlVector<CModelDocNode*> nodes;
        loaded.FindNodesOfClass(type, &nodes);
        auto& markup = dynamic_cast<CModelDocAnimMarkupBase&>(*nodes.at(0));
        // Zeroed because markup with one frame may leave the other three alone, and they are all
        // passed back below.
        int frames[4]{};
        markup.GetMarkupFrames(&frames[0], &frames[1], &frames[2], &frames[3]);
        markup.SetMarkupFrames(frames[0], frames[1], frames[2], frames[3]);
        EXPECT_FALSE(loaded.IsModified()) << type;
        // Moving the first frame is enough for all three types, including the one that has no
        // other.
        markup.SetMarkupFrames(frames[0] + 1, frames[1], frames[2], frames[3]);
        EXPECT_TRUE(loaded.IsModified()) << type;
    }
}

TEST_F(AnimationMarkup, HasTheFrameRateOfItsAnimation) {
    auto* animation = m_Document.Create<CModelDocAnim>("walk");
    auto* file = m_Document.Create<CModelDocAnimFile>("run", animation);
    auto* markup = m_Document.Create<CModelDocAnimEvent>("", file);
    animation->m_Frames.SetFrameRate(24);
    // The file has no rate of its own yet, so the one of the animation above it counts, not the 30
    // passed in as fallback.
    EXPECT_EQ(markup->GetFrameRate(30), 24);
    file->m_flFrameRate = 15;
    // The nearest rate wins: 15 of the file hides 24 of the animation.
    EXPECT_EQ(markup->GetFrameRate(30), 15);
    // Nothing above this event has a rate, which leaves the fallback.
    EXPECT_EQ(m_Document.Create<CModelDocAnimEvent>("", m_Document.GetRootNode())->GetFrameRate(30), 30);
}

TEST_F(AnimationMarkup, WarnsWhereAnAnimationGraphReplacesIt) {
    struct : IModelDocUtils {
        bool GetArchetypeAttribute(const char* archetype, const char*) override { return !strcmp(archetype, "prop"); }
        IModelDocMeshFileLoader* GetMeshFileLoader() override { return nullptr; }
    } utils;
    // The global points to a local object, so it has to be null again before the test returns. The
    // checks in between are EXPECT and not ASSERT, because a failed ASSERT would leave early and
    // skip that.
    g_pModelDocUtils = &utils;
    auto* pose = m_Document.Create<CModelDocEmptyAnim>("pose");
    auto* layer = m_Document.Create<CModelDocAnimBlendLayer>("in", pose);
    auto* spin = m_Document.Create<CModelDocAnimForceBoneSpin>("", pose);
    const auto getWarnings = [&](const CModelDocNode* node) {
        CModelDocErrorList errors;
        node->Validate(errors, 0);
        std::vector<std::string> texts;
        for (const ModelDocErrorEntry_t& entry : errors.m_Warnings) texts.push_back(entry.m_Text);
        return texts;
    };
    // A layer reports its parent first and then itself. This happens although the root names no
    // graph yet.
    EXPECT_THAT(
        getWarnings(layer),
        ElementsAre("ModelDoc \"EmptyAnim\" node \"pose\" incompatible with AnimGraph due to child markup nodes",
                    "ModelDoc \"AnimBlendLayer\" node \"in\" incompatible with AnimGraph"));
    EXPECT_THAT(getWarnings(pose),
                ElementsAre("ModelDoc \"EmptyAnim\" node incompatible with AnimGraph, use \"Zero Pose\" node in "
                            "AnimGraph instead"));
    // Not all markup is replaced: a forced bone below the same animation stays silent.
    EXPECT_THAT(getWarnings(spin), ElementsAre());

    auto& root = dynamic_cast<CModelDocRoot&>(*m_Document.GetRootNode());
    root.SetAnimGraphName("walking.kanmgrph");
    auto* walk = m_Document.Create<CModelDocAnim>("walk");
    EXPECT_THAT(getWarnings(walk), ElementsAre());
    // Two members change, but only the weight is warned about; looping brings no warning.
    walk->m_nActivityWeight = 2;
    walk->m_bLooping = true;
    EXPECT_THAT(getWarnings(walk),
                ElementsAre("\"Activity Weight\" attribute should not be used when using AnimGraph, reset value to "
                            "default if possible."));
    // The utilities report the attribute for this archetype, which takes the model out of the
    // graph's rules. That silences the layer too, which had warned even without a graph.
    root.m_ModelArchetype = "prop";
    for (const CModelDocNode* node : {static_cast<CModelDocNode*>(walk), static_cast<CModelDocNode*>(layer)})
        EXPECT_THAT(getWarnings(node), ElementsAre());
    g_pModelDocUtils = nullptr;
}

// --- Events ---------------------------------------------------------------------------------------------

TEST_F(AnimationMarkup, EventsLastAsLongAsTheirKeysSay) {
    auto* event = m_Document.Create<CModelDocAnimEvent>("", m_Document.Create<CModelDocAnimFile>("walk"));
    event->m_nFrame = 10;
    EXPECT_THAT(FramesOf(*event), ElementsAre(10));
    event->SetEventClass("glow");
    // At 30 frames a second, a length of 1 ends the hold at 10 + 30 = 40. Fades are speeds, so in
    // = 4 takes 1/4 second or 7.5 frames, rounded to 18, and out = 2 takes 15 frames after the
    // hold, up to 55.
    EXPECT_THAT(FramesOf(*event), ElementsAre(10, 18, 40, 55));
    event->SetEventKeyText("in", "0.5");
    // A speed of 0.5 would take 60 frames, up to 70, and is cut off at 40.
    EXPECT_THAT(FramesOf(*event), ElementsAre(10, 40, 40, 55)) << "it fades in no longer than it lasts";
    event->SetMarkupFrames(20, 20, 50, 50);
    EXPECT_THAT(FramesOf(*event), ElementsAre(20, 20, 50, 50));
    // Frames are turned back into keys: (50 - 20) / 30 is a length of 1. A fade without frames is
    // stored as speed 0, which has to be read as "at once" and not divided by.
    EXPECT_EQ(event->m_EventKeys.GetMemberFloat("length"), 1);
    EXPECT_EQ(event->m_EventKeys.GetMemberFloat("in"), 0);
    // The distance between these frames doesn't fit in an int. After it, a huge length has to stop
    // at the largest frame instead of wrapping round.
    event->SetMarkupFrames(INT32_MAX, INT32_MIN, INT32_MAX, INT32_MAX);
    event->m_EventKeys.SetMemberFloat("length", 1e30f);
    EXPECT_EQ(FramesOf(*event).at(3), INT32_MAX);
}

TEST_F(AnimationMarkup, EventsAreNamedByTheirKeys) {
    auto* event = m_Document.Create<CModelDocAnimEvent>("", m_Document.Create<CModelDocAnimFile>("walk"));
    CUtlString text;
    EXPECT_TRUE(event->GetDisplayText(&text, 0));
    EXPECT_EQ(text, "");
    event->SetEventClass("step");
    event->SetEventKeyText("foot", "right");
    // The class has no such key, so the value is dropped and can't be read back below.
    event->SetEventKeyText("shoe", "is not made");
    m_Document.ClearModified();
    // Setting the class it already has must not count as a change, nor reset the keys: "right" is
    // still there afterwards.
    event->SetEventClass("step");
    EXPECT_FALSE(m_Document.IsModified());
    event->GetDisplayText(&text, 0);
    EXPECT_EQ(text, "step: right");
    EXPECT_FALSE(event->GetEventKeyText("shoe", &text));
    ASSERT_TRUE(event->FindAttribute("foot"));
    // Without the key the text is the bare class; the default "left" doesn't step in.
    EXPECT_TRUE(event->RemoveDynamicAttribute(event->FindAttribute("foot")));
    event->GetDisplayText(&text, 0);
    EXPECT_EQ(text, "step");
}

TEST_F(AnimationMarkup, EventsStandBelowFilesAndCrossfades) {
    // An event needs a node with frames of its own kind above it, so the general animation types
    // refuse it.
    for (const auto& [parent, isAllowed] : {std::pair("AnimFile", true),
                                            {"AnimFileReverse", true},
                                            {"AnimCrossfade", true},
                                            {"Anim", false},
                                            {"EmptyAnim", false}})
        EXPECT_EQ(IsAllowedParent(*FindModelDocNodeType(parent), *FindModelDocNodeType("AnimEvent")), isAllowed)
            << parent;
}

// --- What changes frames --------------------------------------------------------------------------------

TEST_F(AnimationMarkup, FadesValuesOfMaterials) {
    auto* animation = m_Document.Create<CModelDocAnim>("glow");
    auto* markup = m_Document.Create<CModelDocAnimatedMaterialAttributeValue>("", animation);
    CAnimFrameStream stream("glow", MeshStreamType::UserAnimationFloat);
    stream.SetValueCount(50);
    markup->SetMarkupFrames(10, 20, 30, 40);
    // A plain value has one channel, so 0 is the only index it accepts.
    EXPECT_FALSE(markup->ApplyUserAnimation(1, stream));
    EXPECT_TRUE(markup->ApplyUserAnimation(0, stream));
    // The value rises from 10 to 20, holds until 30 and falls until 40, so 15 and 35 are both
    // halfway. Frames past the end get 0.
    for (const auto& [frame, value] : {std::pair(10, 0.0f), {15, 0.5f}, {20, 1.0f}, {30, 1.0f}, {35, 0.5f}, {41, 0.0f}})
        EXPECT_FLOAT_EQ(stream.GetFrame<float>(frame), value) << frame;
    // Fades as wide as the whole int range; only the success is checked, not the values.
    markup->SetMarkupFrames(INT32_MIN, INT32_MAX, 0, INT32_MAX);
    EXPECT_TRUE(markup->ApplyUserAnimation(0, stream));

    auto* color = m_Document.Create<CModelDocAnimatedMaterialAttributeColor>("", animation);
    CUtlVector<CUtlString> names;
    color->GetUserAnimationChannelNames(names);
    // Without the name of an attribute there is nothing to drive, so there are no channels.
    EXPECT_TRUE(names.empty());
    color->m_MaterialAttributeName = "$tint";
    color->GetUserAnimationChannelNames(names);
    EXPECT_THAT(names,
                ElementsAre("MATERIAL_ATTRIBUTE:$tint_0",
                            "MATERIAL_ATTRIBUTE:$tint_1",
                            "MATERIAL_ATTRIBUTE:$tint_2",
                            "MATERIAL_ATTRIBUTE:$tint_3"));
    color->m_TargetColor = {255, 128, 0, 255};
    CAnimFrameStream green("green", MeshStreamType::UserAnimationFloat);
    green.SetValueCount(1);
    EXPECT_TRUE(color->ApplyUserAnimation(1, green));
    // Channel 1 is green: 128 / 255 = 0.502 is taken as sRGB and becomes 0.2159 in linear space.
    EXPECT_NEAR(green.GetFrame<float>(0), 0.2159f, 1e-4f) << "linear";
}

TEST_F(AnimationMarkup, RenamesBonesOfAllAnimationsBelowItsList) {
    CModelDocNode* list = m_Document.FindSingletonNode("AnimationList");
    auto* folder = m_Document.Create<CModelDocFolder>("renames", list);
    auto* animation = m_Document.Create<CModelDocAnim>("walk", m_Document.Create<CModelDocFolder>("walks", list));
    // The new name isn't checked here; conflicts show only when the modifiers are applied.
    const auto rename = [&](const char* from, const char* to, CModelDocNode* parent) {
        auto* modifier = m_Document.Create<CModelDocAnimModifier_RenameBone>("", parent);
        modifier->m_sBoneName = from;
        modifier->m_sNewBoneName = to;
        return modifier;
    };
    CAnimFrameData& frames = animation->m_Frames;
    for (const char* bone : {"hip", "neck", "hand"}) frames.AddStream(bone, MeshStreamType::Transform);
    // A morph with the name of a bone, to show that renaming leaves it alone.
    frames.AddStream("hip", MeshStreamType::Morph);
    // Created first but applied last: only after "HIP" became "pelvis" is there a "pelvis" to turn
    // into "root". In order of creation it would find nothing and add a second warning. It also
    // works from a folder beside the one that holds the animation.
    rename("pelvis", "root", folder); // after the animation's own
    rename("HIP", "pelvis", animation);
    rename("neck", "Hand", animation); // there is one
    rename("neck", "NECK", animation); // it is its name
    rename("tail", "rope", animation); // there is none
    rename("neck", "off", folder)->SetDisabled(true);

    CModelDocErrorList errors;
    ApplyAnimModifiers(*animation, frames, errors);
    // Names match in any case, and "neck" keeps its spelling because a rename to itself does
    // nothing. The disabled modifier leaves no trace.
    EXPECT_THAT(frames.GetStreamNames(), ElementsAre("root", "neck", "hand", "hip"));
    ASSERT_EQ(errors.m_Errors.Count(), 1);
    EXPECT_EQ(errors.m_Errors[0].m_Text,
              "Cannot rename bone from 'neck' to 'Hand', because animation for the new bone name already exists");
    ASSERT_EQ(errors.m_Warnings.Count(), 1);
    EXPECT_EQ(errors.m_Warnings[0].m_Text, "Could not find animation bone named 'tail' for rename.");
}

TEST_F(AnimationMarkup, MissesScaleSetsOfItsModel) {
    auto* markup = m_Document.Create<CModelDocAnimForceBoneScaleSet>("", m_Document.Create<CModelDocAnimFile>("walk"));
    const auto countErrors = [&](int pass) {
        CModelDocErrorList errors;
        markup->Validate(errors, pass);
        // Puts both counts in one number: 11 is one error and one warning, 1 is one error alone.
        return errors.m_Errors.Count() + 10 * errors.m_Warnings.Count();
    };
    EXPECT_EQ(countErrors(0), 0);
    // The lookup waits for the second pass. An empty name gives a warning on top of the error; a
    // name that isn't found gives the error only.
    EXPECT_EQ(countErrors(1), 11);
    markup->m_sScaleSetName = "GIANT";
    EXPECT_EQ(countErrors(1), 1);
    m_Document.CreateNode(
        "ScaleSet", "giant", m_Document.Create<CModelDocFolder>("sets", m_Document.FindSingletonNode("ScaleSetList")));
    // The set is found in any case and inside a folder of the list.
    EXPECT_EQ(countErrors(1), 0);
}

} // namespace
