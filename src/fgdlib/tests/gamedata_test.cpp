/*
 * Checks how type names are read, and how a class gathers keys, merges lists of choices and finds
 * the base that declares a key. The GameData fixture makes variables and classes in one
 * CFGDGameData, and the tests add them to "prop_cart" in the order that matters to them.
 */
#include "fgdlib/gamedata.h"

#include <gtest/gtest.h>

namespace {

TEST(FGDTypes, AreReadFromText) {
    const struct {
        const char* text;
        CFGDVariableType type;
    } cases[] = {
        {"Integer", {FGD_INTEGER, {}, {}}},
        {"bool", {FGD_BOOLEAN, {}, {}}},
        {"resource:kmdl", {FGD_RESOURCE, {}, "kmdl"}},
        {"array : struct : Wheel", {FGD_ARRAY, {FGD_STRUCT}, "Wheel"}},
        {"stringmap:array:string", {FGD_STRINGMAP, {FGD_ARRAY, FGD_STRING}, {}}},
        // Neither names a type.
        {"", {}},
        {"wheel", {}},
        {"array", {}},
        {"struct", {}},
        {"string:string", {}},
    };
    // A case that expects FGD_NONE also expects Parse to fail and to leave the type at its
    // default. Containers without an element and plain types with one are refused.
    for (const auto& c : cases) {
        CFGDVariableType type;
        EXPECT_EQ(type.Parse(c.text), c.type.type != FGD_NONE) << c.text;
        EXPECT_EQ(type, c.type) << c.text;
    }
    EXPECT_STREQ(GetFGDTypeName(FGD_NPC_ABILITY_NAME), "npc_ability_name");
    EXPECT_STREQ(GetFGDTypeName(FGD_NONE), "");
}

struct GameData : testing::Test {
    // Only creates the variable; the test adds it to a class itself. Without choices m_pChoices
    // stays null.
    CFGDVariable& Make(const char* name, FGDType type, std::initializer_list<CFGDChoice> choices = {}) {
        CFGDVariable& variable = m_Data.CreateVariable();
        variable.m_Name = name;
        variable.m_Type.type = type;
        if (choices.size()) variable.m_pChoices = std::make_unique<CFGDChoiceList>(CFGDChoiceList{type, choices});
        return variable;
    }
    CFGDGameData m_Data;
    // Has to stand after m_Data, since members are initialized in the order of their declaration.
    CFGDClass& m_Class = m_Data.CreateClass("prop_cart");
};

// Names are compared without case. "speed" takes the place of "Speed" before "color" instead of
// going to the end, and FGD_REMOVE_KEY takes the key out without being added itself.
TEST_F(GameData, AKeyReplacesOneOfTheSameName) {
    CFGDVariable &old = Make("Speed", FGD_FLOAT), &other = Make("color", FGD_COLOR255),
                 &speed = Make("speed", FGD_STRING);
    EXPECT_TRUE(m_Class.AddVariable(old));
    EXPECT_TRUE(m_Class.AddVariable(other));
    EXPECT_TRUE(m_Class.AddVariable(speed));
    EXPECT_EQ(m_Class.m_Variables, (std::vector{&speed, &other}));
    EXPECT_FALSE(m_Class.AddVariable(Make("SPEED", FGD_REMOVE_KEY)));
    EXPECT_EQ(m_Class.FindVariable("speed"), nullptr);
    EXPECT_EQ(m_Class.FindVariable("COLOR"), &other);
}

// The newer list goes first and the older one adds what it lacks: "RED", "old", then "fast", while
// "red" counts as already there. The merge goes into a copy, as a variable may belong to several
// classes, so "more" keeps its two choices.
TEST_F(GameData, ListsOfChoicesAddUp) {
    CFGDVariable& tags = Make("tags", FGD_TAG_LIST, {{.text = "fast"}, {.text = "red"}});
    CFGDVariable& more = Make("tags", FGD_TAG_LIST, {{.text = "RED"}, {.text = "old"}});
    m_Class.AddVariable(tags);
    EXPECT_FALSE(m_Class.AddVariable(more)) << "a merged copy takes its place";
    const std::vector<CFGDChoice>& choices = m_Class.FindVariable("tags")->m_pChoices->choices;
    ASSERT_EQ(choices.size(), 3u);
    EXPECT_EQ(choices[0].text, "RED");
    EXPECT_EQ(choices[2].text, "fast");
    EXPECT_EQ(more.m_pChoices->choices.size(), 2u);
}

// Both the class and its base B have "speed", and B is the owner, as a base goes before the class
// itself.
TEST_F(GameData, TheFirstBaseDeclaresAKey) {
    CFGDClass &a = m_Data.CreateClass("A"), &b = m_Data.CreateClass("B");
    m_Class.m_Bases = {&a, &b};
    CFGDVariable& speed = Make("speed", FGD_FLOAT);
    for (CFGDClass* fgdClass : {&m_Class, &b}) fgdClass->AddVariable(speed);
    EXPECT_EQ(m_Class.FindVariableOwner("Speed"), &b);
    EXPECT_EQ(m_Class.FindVariableOwner("height"), nullptr);
    // Passes only if the search doesn't visit a class again for each way that leads to it.
    for (int i = 0; i < 60; ++i) { // each has both of the last two, so that there are 2^60 ways to the first
        CFGDClass &left = m_Data.CreateClass("left"), &right = m_Data.CreateClass("right");
        left.m_Bases = right.m_Bases = m_Class.m_Bases;
        m_Class.m_Bases = {&left, &right};
    }
    EXPECT_EQ(m_Class.FindVariableOwner("speed"), &b);
    EXPECT_EQ(m_Class.FindVariableOwner("height"), nullptr);
    EXPECT_EQ(m_Data.FindClass("prop_cart"), &m_Class);
    // Class names are compared with case, unlike the names of keys.
    EXPECT_EQ(m_Data.FindClass("Prop_Cart"), nullptr);
}

} // namespace
