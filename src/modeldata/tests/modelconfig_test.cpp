/*
 * Checks what comes of applying a model configuration: its elements set groups, colours and
 * attached models, and its picks lead on to other configurations of the same list. A pick takes
 * its choice from a state table, and ApplyModelConfig writes the choices it used to a new state
 * that can be passed in again. Picks without a name are stored under their position, as "#3", and
 * several tests deal with picks that would share such a key. The others cover circles, the report
 * of what a configuration may change, and the options offered to users.
 */
#include "modeldata/modelconfigapply.h"

#include "testmodel.h"

namespace {

// In the files of models: one element a line.
constexpr const char* kConfigs = R"({ m_Configs = [
    { m_ConfigName = "Guard" m_Elements = [
        { _class = "CModelConfigElement_SetMaterialGroup" m_MaterialGroupName = "blue" }
        { _class = "CModelConfigElement_AttachedModel" m_ElementName = "hat" m_bUserSpecifiedColor = true
          m_NestedElements = [
            { _class = "CModelConfigElement_SetMaterialGroup" m_MaterialGroupName = "felt" }
            { _class = "CModelConfigElement_AttachedModel" m_ElementName = "feather" } ] }
        { _class = "CModelConfigElement_UserPick" m_ElementName = "weapon" m_Choices = [ "sword", "bow" ] }
        { _class = "CModelConfigElement_RandomPick" m_Choices = [ "plain", "scarred", "masked" ] }
        { _class = "CModelConfigElement_SetBodygroup" m_GroupName = "Boots" m_nChoice = 1 }
        { _class = "CModelConfigElement_SetBodygroup" m_GroupName = "boots" m_nChoice = 2 }
        { _class = "CModelConfigElement_Command" m_Command = "salute" m_Args = { times = 2 } } ] }
    { m_ConfigName = "Sword" m_Elements = [
        { _class = "CModelConfigElement_SetBodygroupOnAttachedModels" m_GroupName = "hands" m_nChoice = 1 } ] }
    { m_ConfigName = "Bow" m_Elements = [
        { _class = "CModelConfigElement_SetRenderColor" m_Color = [ 1, 2, 3 ] } ] }
    { m_ConfigName = "Scarred" m_Elements = [
        { _class = "CModelConfigElement_SetBodygroup" m_GroupName = "head" m_nChoice = 7 } ] }
    { m_ConfigName = "Plain" }
    { m_ConfigName = "Masked" m_Elements = [
        { _class = "CModelConfigElement_SetBodygroup" m_GroupName = "head" m_nChoice = 8 }
        { _class = "CModelConfigElement_SetMaterialGroup" m_MaterialGroupName = "black" } ] }
    { m_ConfigName = "Circle" m_Elements = [
        { _class = "CModelConfigElement_SetMaterialGroupOnAttachedModels" m_MaterialGroupName = "round" }
        { _class = "CModelConfigElement_UserPick" m_Choices = [ "circle" ] } ] }
] })";

// EXPECT_TRUE and not ASSERT_TRUE, because the latter returns without a value and can't be used in
// a function that returns one. After bad text the test is marked as failed and goes on.
KeyValues3 Table(const char* text) {
    KeyValues3 table;
    EXPECT_TRUE(LoadKV3Text_NoHeader(&table, nullptr, text));
    return table;
}

// Tells the random choices of kConfigs apart: 7 is scarred, 8 is masked, and 0, for no choice of a
// head, is plain.
int HeadOf(const ModelConfigResult_t& result) {
    for (auto& choice : result.m_Model.m_Bodygroups)
        if (choice.m_GroupName == "head") return choice.m_nChoice;
    return 0;
}

} // namespace

TEST(ModelConfig, ElementsActOnTheirModel) {
    CModelConfigList list;
    Read(list, kConfigs);
    // The random pick is the fourth element and has no name, so its key is "#3"; 0 is its first
    // choice, "plain", which changes nothing. The state doesn't mention the weapon, so the first
    // choice, "sword", is used.
    const auto result = ApplyModelConfig(list, "guard", Table(R"({ hat_color = [ 9, 8, 7 ], "#3" = 0 })"));
    ASSERT_TRUE(result);
    EXPECT_EQ(result->m_Model.m_MaterialGroup, "blue");
    // Bow alone sets the colour of the model, and the hat's colour must not end up here.
    EXPECT_EQ(result->m_Model.m_RenderColor, std::nullopt);
    // "Boots" and "boots" are one group, and the later element wins.
    ASSERT_EQ(result->m_Model.m_Bodygroups.size(), 1u);
    EXPECT_EQ(result->m_Model.m_Bodygroups[0].m_nChoice, 2);
    ASSERT_EQ(result->m_Model.m_Commands.size(), 1u);
    EXPECT_EQ(result->m_Model.m_Commands[0]->m_Args.GetMemberInt("times"), 2);

    // Nested models are in the same flat list, after the one they hang on; m_nParent is an index
    // into that list, and -1 stands for the model itself.
    ASSERT_EQ(result->m_AttachedModels.size(), 2u);
    const ModelConfigAttachedModel_t &hat = result->m_AttachedModels[0], &feather = result->m_AttachedModels[1];
    EXPECT_EQ(hat.m_nParent, -1);
    // The state gives three numbers, so the alpha is filled in as 255.
    EXPECT_EQ(hat.m_State.m_RenderColor, Color(9, 8, 7, 255));
    // A nested element acts on the hat, which is why the model above is still "blue".
    EXPECT_EQ(hat.m_State.m_MaterialGroup, "felt");
    EXPECT_EQ(feather.m_pElement->m_ElementName, "feather");
    EXPECT_EQ(feather.m_nParent, 0);
    EXPECT_FALSE(ApplyModelConfig(list, "thief", KeyValues3()));
}

TEST(ModelConfig, PicksFollowTheStateAndAreKept) {
    CModelConfigList list;
    Read(list, kConfigs);
    KeyValues3 newState;
    // Choice 1 of the random pick is "scarred", whose head is 7. A user's pick is stored by name,
    // a random one by number.
    auto result = ApplyModelConfig(list, "guard", Table(R"({ weapon = "bow", "#3" = 1 })"), &newState);
    EXPECT_EQ(result->m_Model.m_RenderColor, Color(1, 2, 3, 255));
    EXPECT_EQ(HeadOf(*result), 7);
    // True even though the state settled the pick and nothing had to be drawn.
    EXPECT_TRUE(result->m_bUsesRandom);
    // Choices that can be used come back as they were, with no further keys.
    EXPECT_TRUE(newState.IsEqual(Table(R"({ weapon = "bow", "#3" = 1 })")));

    // What the state doesn't tell is the first choice, or drawn.
    newState.SetToNull();
    // Neither can be used: there is no "axe", and the random choices end at 2. The sword takes the
    // place of the first, and a new draw that of the second.
    result = ApplyModelConfig(list, "guard", Table(R"({ weapon = "axe", "#3" = 3 })"), &newState);
    EXPECT_EQ(result->m_Model.m_BodygroupsOnAttachedModels.size(), 1u);
    EXPECT_STREQ(newState.GetMemberString("weapon"), "sword");
    // The -1 makes the check below fail if the draw wasn't stored.
    const int drawn = newState.GetMemberInt("#3", -1);
    EXPECT_TRUE(drawn >= 0 && drawn < 3);
    // Repeated because a pick drawn anew could match by luck; with three choices, twenty matches
    // in a row are next to impossible.
    for (int i = 0; i < 20; ++i) EXPECT_EQ(HeadOf(*ApplyModelConfig(list, "guard", newState)), HeadOf(*result));
}

TEST(ModelConfig, PicksKeepTheirChoicesThoughOneLeadsToAnother) {
    CModelConfigList list;
    // The picks in "drawn", "chosen", "small" and "old" are all first in their configurations, so
    // one that leads to another would share "#0" with it. Their choices have to be told apart in
    // the new state.
    Read(list, R"({ m_Configs = [
        { m_ConfigName = "drawn" m_Elements = [
            { _class = "CModelConfigElement_RandomPick" m_Choices = [ "tall", "small", "old" ] } ] }
        { m_ConfigName = "chosen" m_Elements = [
            { _class = "CModelConfigElement_UserPick" m_Choices = [ "tall", "small", "old" ] } ] }
        { m_ConfigName = "tall" }
        { m_ConfigName = "small" m_Elements = [
            { _class = "CModelConfigElement_RandomPick" m_Choices = [ "plain", "scarred", "masked" ] }
            { _class = "CModelConfigElement_SetBodygroup" m_GroupName = "size" m_nChoice = 1 } ] }
        { m_ConfigName = "old" m_Elements = [
            { _class = "CModelConfigElement_UserPick" m_Choices = [ "masked", "plain" ] }
            { _class = "CModelConfigElement_SetBodygroup" m_GroupName = "size" m_nChoice = 2 } ] }
        { m_ConfigName = "plain" }
        { m_ConfigName = "scarred" m_Elements = [
            { _class = "CModelConfigElement_SetBodygroup" m_GroupName = "head" m_nChoice = 7 } ] }
        { m_ConfigName = "masked" m_Elements = [
            { _class = "CModelConfigElement_SetBodygroup" m_GroupName = "head" m_nChoice = 8 } ] } ] })");
    // With 1 for both picks, the outer one takes "small" and the inner one "scarred": head 7, then
    // size 1. With 2 the outer one takes "old", whose own pick has no such choice and falls back
    // to "masked", head 8. The name "old" leads there in the same way, while "small" leaves the
    // inner pick to be drawn.
    const struct {
        const char *config, *state;
        const char* look; // null: any, but always the same
    } cases[] = {
        {"drawn", "{}", nullptr},
        {"drawn", R"({ "#0" = 1 })", "head 7 size 1 "}, // an older state, with one choice for both picks
        {"drawn", R"({ "#0" = 2 })", "head 8 size 2 "},
        {"chosen", R"({ "#0" = "small" })", nullptr},
        {"chosen", R"({ "#0" = "old" })", "head 8 size 2 "},
    };
    for (const auto& test : cases)
        for (int i = 0; i < 20; ++i) {
            KeyValues3 state = Table(test.state);
            std::string look = test.look ? test.look : "";
            // The first round may still have to draw or to read an older state; the later ones get
            // what the round before wrote, and must look the same.
            for (int again = 0; again < 5; ++again) {
                KeyValues3 newState = state;
                const auto result = ApplyModelConfig(list, test.config, state, &newState);
                std::string seen;
                for (const auto& [group, choice] : result->m_Model.m_Bodygroups)
                    seen += group + ' ' + std::to_string(choice) + ' ';
                // Where the look isn't given, the first round decides it for the other four.
                if (again == 0 && !test.look) look = seen;
                EXPECT_EQ(seen, look) << test.config << ' ' << test.state;
                state = newState;
            }
        }
}

TEST(ModelConfig, ARandomPickStaysWhenAnotherPickLeadsElsewhere) {
    CModelConfigList list;
    // The random picks of "guard" and of "soldier" are both second in their configurations, so
    // they compete for "#1" once the soldier is chosen.
    Read(list, R"({ m_Configs = [
        { m_ConfigName = "guard" m_Elements = [
            { _class = "CModelConfigElement_UserPick" m_Choices = [ "soldier", "farmer" ] }
            { _class = "CModelConfigElement_RandomPick" m_Choices = [ "young", "old" ] } ] }
        { m_ConfigName = "soldier" m_Elements = [
            { _class = "CModelConfigElement_SetBodygroup" m_GroupName = "armour" m_nChoice = 1 }
            { _class = "CModelConfigElement_RandomPick" m_Choices = [ "helmet", "hat" ] } ] }
        { m_ConfigName = "farmer" }
        { m_ConfigName = "young" }
        { m_ConfigName = "old" m_Elements = [
            { _class = "CModelConfigElement_SetBodygroup" m_GroupName = "head" m_nChoice = 7 } ] } ] })");
    for (int i = 0; i < 20; ++i) {
        KeyValues3 state;
        // Starts from an empty state, so the head is drawn here and kept in state.
        const int head = HeadOf(*ApplyModelConfig(list, "guard", {}, &state));
        // Going to the soldier brings in the other random pick, and going back removes it; the
        // head drawn at first must survive both.
        for (const char* clothes : {"farmer", "soldier", "farmer"}) {
            state.SetMemberString("#0", clothes);
            // The state is copied for the input because the same object receives the output.
            EXPECT_EQ(HeadOf(*ApplyModelConfig(list, "guard", KeyValues3(state), &state)), head) << clothes;
        }
    }
}

TEST(ModelConfig, CirclesEnd) {
    CModelConfigList list;
    Read(list, kConfigs);
    // The configuration picks itself, yet its first element may count just once.
    EXPECT_EQ(ApplyModelConfig(list, "circle", KeyValues3())->m_Model.m_MaterialGroupsOnAttachedModels.size(), 1u);
    // Its pick is offered once as well, though following it leads back to it.
    EXPECT_EQ(GetModelConfigUserOptions(list, "circle", KeyValues3(), {}).size(), 1u);

    // Each picks the next one ten times over, and itself.
    CModelConfigList many;
    // Not going round in circles isn't enough here: ten ways on from each of 40 configurations
    // make 10 to the power of 39 paths from "0" to "39". Work has to be bounded by other means for
    // the calls below to return at all.
    for (int i = 0; i < 40; ++i) {
        auto& config = *many.m_Configs.emplace_back(std::make_unique<CModelConfig>());
        config.m_ConfigName = std::to_string(i);
        for (int k = 0; k < 20; ++k) {
            auto pick = std::make_unique<CModelConfigElement_UserPick>();
            // The last configuration asks for "40", which isn't in the list.
            pick->m_Choices = {std::to_string(k < 10 ? i + 1 : i)};
            config.m_Elements.push_back(std::move(pick));
        }
    }
    EXPECT_TRUE(ApplyModelConfig(many, "0", KeyValues3()));
    ModelConfigAffectedState_t affected;
    GetModelConfigAffectedState(many, "0", KeyValues3(), affected);
}

TEST(ModelConfig, TellsWhatItChanges) {
    using enum ModelConfigAffects_t;
    CModelConfigList list;
    Read(list, kConfigs);
    ModelConfigAffectedState_t affected;
    // The bow is fixed by the state, so its colour is certain. The random pick isn't followed to
    // one choice: two of its three choices set the head, hence Sometimes.
    GetModelConfigAffectedState(list, "Guard", Table(R"({ weapon = "bow" })"), affected);
    EXPECT_EQ(affected.m_MaterialGroup, Always); // not the hat's
    EXPECT_EQ(affected.m_RenderColor, Always);
    EXPECT_EQ(affected.m_Bodygroups["BOOTS"], Always);
    EXPECT_EQ(affected.m_Bodygroups["head"], Sometimes);

    // The order of random choices doesn't matter.
    struct Case {
        const char* choices;
        ModelConfigAffects_t head, materialGroup;
    };
    // Always needs each choice that exists to set the thing: both "scarred" and "masked" set the
    // head, but only "masked" the material. "unknown" has no configuration and doesn't weaken the
    // answer.
    const Case cases[] = {
        {R"("scarred", "masked")", Always, Sometimes},
        {R"("masked", "scarred", "plain")", Sometimes, Sometimes},
        {R"("plain", "scarred")", Sometimes, Never},
        {R"("unknown", "masked")", Always, Always},
    };
    for (const Case& c : cases) {
        auto config = std::make_unique<CModelConfig>();
        config->m_ConfigName = "face";
        config->m_Elements.push_back(std::make_unique<CModelConfigElement_RandomPick>());
        // Fills the element from text, so c.choices has to be a list of quoted names.
        Read(*config->m_Elements[0], std::string("{ m_Choices = [ ") + c.choices + " ] }");
        list.m_Configs.push_back(std::move(config));
        ModelConfigAffectedState_t face;
        GetModelConfigAffectedState(list, "face", KeyValues3(), face);
        EXPECT_EQ(face.m_Bodygroups["head"], c.head) << c.choices;
        EXPECT_EQ(face.m_MaterialGroup, c.materialGroup) << c.choices;
        // Taken out again, so that the next case finds its own "face" and not this one.
        list.m_Configs.pop_back();
    }
}

TEST(ModelConfig, ListsWhatUsersChoose) {
    CModelConfigList list;
    Read(list, R"({ m_Configs = [ { m_ConfigName = "all" m_Elements = [
        { _class = "CModelConfigElement_AttachedModel" m_ElementName = "hat"
          m_bUserSpecifiedColor = true m_bUserSpecifiedMaterialGroup = true }
        { _class = "CModelConfigElement_AttachedModel" m_ElementName = "hat" m_bUserSpecifiedColor = true
          m_NestedElements = [ { _class = "CModelConfigElement_UserPick" m_Choices = [ "a" ] } ] } ] } ] })");
    ResourceBinding_t resource;
    // The cast relies on the first element in the text above being an AttachedModel.
    auto* hat = static_cast<CModelConfigElement_AttachedModel*>(list.m_Configs[0]->m_Elements[0].get());
    hat->m_hModel = &resource;

    // Returns the keys in the order they are offered. The groups passed in are the answer to every
    // question about material groups, whichever model is asked about.
    auto optionsWith = [&](CUtlVector<CUtlString> groups) {
        std::string keys;
        const KeyValues3 state = Table(R"({ hat_color = [ 1, 2, 3 ], hat_matgrp = "red" })");
        for (auto& option : GetModelConfigUserOptions(list, "all", state, [&](auto&) { return groups; })) {
            keys += option.m_Key + " ";
            // Options carry what the state holds now. Were one of them absent, these checks would
            // be skipped, but the keys compared below would then differ.
            if (option.m_Key == "hat_color") {
                EXPECT_EQ(option.m_Color, Color(1, 2, 3, 255));
            }
            if (option.m_Key == "hat_matgrp") {
                EXPECT_EQ(option.m_Text, "red");
            }
        }
        return keys;
    };
    // Both hats ask for a colour under the same key, which is offered once. The pick nested in the
    // second hat has no name, so its key is its position behind the hat's name.
    EXPECT_EQ(optionsWith({"red", "blue"}), "hat_color hat_matgrp hat.#0 ");
    // With a single material group there is nothing to choose, and hat_matgrp isn't offered.
    EXPECT_EQ(optionsWith({"red"}), "hat_color hat.#0 ");
}
