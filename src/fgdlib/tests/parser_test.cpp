/*
 * Checks the game-data loaders from text to finished data: a test writes small files into a
 * workspace, loads them and compares what comes out. The fixture's Load hands back the error
 * messages as one text, keeps the loader's result in m_bComplete and leaves the classes in
 * m_pData, where Class looks them up. The tests cover a full file with an include and an override,
 * a table of single mistakes, and items that build on one another. Data stays in m_pData from one
 * Load to the next, so a test that needs a clean start must replace it first.
 */
#include "fgdlib/parser.h"

#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

struct Parser : testing::Test {
    // The errors, a line each.
    std::string Load(std::initializer_list<TestWorkspace::File> files) {
        m_pWorkspace.reset(); // there can be only one
        m_pWorkspace =
            std::make_unique<TestWorkspace>(std::initializer_list<TestWorkspace::File>{{"content/village/a", ""}});
        // Paths in the list are relative to game/village/, so "b/base.fgd" ends up beside "a.fgd"
        // in a folder of its own.
        for (const auto& [path, text] : files) m_pWorkspace->Write("game/village/" + path, text);
        FGDErrors_t errors;
        // Just the first file is given to the loader, so the list can't be empty and the main file
        // must lead it. The others are read through @include or by a later call such as
        // LoadFGDItems.
        const CUtlString path = files.begin()->first;
        m_bComplete = LoadFGDFiles(*m_pData, {&path, 1}, errors);
        std::string text;
        // Drops everything up to 18 characters past the start of ": FGD", which leaves the message
        // itself, so that expectations needn't spell out where an error occurred.
        for (const CUtlString& line : errors.lines) text += line.substr(line.find(": FGD") + 18) + "\n";
        return text;
    }
    const CFGDClass& Class(const char* name) {
        const CFGDClass* found = m_pData->FindClass(name);
        EXPECT_TRUE(found) << name;
        // A missing class is a failed expectation but doesn't end the test, so a reference is
        // still owed. The object is static because that reference must outlive the call.
        static CFGDGameData none;
        return found ? *found : none.CreateClass("");
    }
    std::unique_ptr<TestWorkspace> m_pWorkspace;
    std::unique_ptr<CFGDGameData> m_pData = std::make_unique<CFGDGameData>();
    bool m_bComplete = false;
};

TEST_F(Parser, ReadsClassesWithWhatTheirBasesHave) {
    // The include starts with a UTF-8 byte order mark, and the map size is given with the larger
    // number first. Neither may cause an error, and the minimum must still come out as -16384.
    EXPECT_EQ(Load({{"a.fgd", R"(
        // A comment
        @include "b/base.fgd"
        @mapsize(16384, -16384)
        @GridNav(64, 32, 32, 8192)
        @EntityGroup "Lights" { start_expanded = true }
        @VisGroupFilter { filter_type = "entityTag" group = "Lamps" tag = "lamp" }
        @PointClass base(Named) size(16 16 32) color(0 300 5) tags(Lamp, old) sphere(radius, 1 2) halfgridsnap
            metadata { static_prop = true } = light_lamp : "A " + "lamp"
        [
            radius(*float) [ group="Size", min="1", hidden ] : "Radius" : "5" : "How far"
            style(choices) : "Style" : "Candle" = [ "0" : "Normal" "1" : "Candle" ]
            count(integer) : : "7"
            input(string)
            name(remove_key)
            input TurnOn(void) : "Turns on"
            output OnHurt(ehandle)
        ]
        @OverrideClass color(9 9 9) = light_lamp [ radius(integer) : "Range" : "6" ]
        )"},
                    {"b/base.fgd",
                     "\xef\xbb\xbf"
                     R"(@BaseClass color(1 2 3) = Named
                        [ name(string) health(float) : "Health" : "9" input Kill(void) flags(flags) =
                        [ 1 : "A" : 1  4 : "B" : 1  8 : "C" : 0 ] ])"}}),
              "");
    EXPECT_TRUE(m_bComplete);
    EXPECT_EQ(m_pData->m_nMapMin, -16384);
    EXPECT_EQ(m_pData->m_GridNav->pickHeight, 8192);
    EXPECT_TRUE(m_pData->m_EntityGroups.at(0).startExpanded);
    EXPECT_EQ(m_pData->m_VisGroupFilters.at(0).type, CFGDVisGroupFilter::ENTITY_TAG);

    const CFGDClass& lamp = Class("light_lamp");
    EXPECT_EQ(lamp.m_Description, "A lamp");
    EXPECT_EQ(lamp.m_ContextName, "village/a_fgd");
    // Three numbers in size() are a full extent around the origin: 16 16 32 is halved to mins of
    // -8 -8 -16.
    EXPECT_EQ(lamp.m_Bounds->mins, Vector(-8, -8, -16));
    // The colour of @OverrideClass replaces 0 300 5 from the class itself, which in turn stood
    // before the base's 1 2 3.
    EXPECT_EQ(*lamp.m_Color, (Color{9, 9, 9, 255}));
    EXPECT_TRUE(lamp.HasTag("point") && lamp.HasTag("lamp") && lamp.m_bHalfGridSnap);
    EXPECT_EQ(lamp.m_Helpers.at(0).parameters, (std::vector<CUtlString>{"radius", "1", "2"}));
    EXPECT_TRUE(lamp.m_Metadata.GetMemberBool("static_prop"));
    EXPECT_TRUE(lamp.DerivesFrom(Class("Named")));

    std::string keys;
    for (const CFGDVariable* key : lamp.m_Variables) keys += key->m_Name + "=" + key->GetDefaultValueText() + " ";
    // Inherited keys come first, without "name", which remove_key took out. Flags add up the bits
    // that are on: 1 + 4 = 5, with 8 off. The override turns radius from 5 into 6 but leaves its
    // place, style turns the caption "Candle" into its value 1, and "input(string)" is a key that
    // happens to be called input.
    EXPECT_EQ(keys, "health=9 flags=5 radius=6 style=1 count=7 input= ");
    EXPECT_EQ(lamp.FindVariable("style")->m_pChoices->choices.size(), 2u);
    // Stops the test here on a wrong count, since the next line indexes the list. The two are
    // TurnOn and the inherited Kill, with the class's own input first.
    ASSERT_EQ(lamp.m_Inputs.size(), 2u);
    EXPECT_EQ(lamp.m_Inputs[0].description, "Turns on");
    EXPECT_EQ(lamp.m_Outputs.at(0).type, FGD_IO_TARGET);
}

TEST_F(Parser, AMistakeCostsOneClass) {
    const struct {
        const char *text, *error;
        // False marks mistakes that end the whole load. After the others, reading resumes at the
        // next section.
        bool complete = true;
    } cases[] = {
        {"@PointClass = A [ x(nothing) ]", "'nothing' is not a valid variable type"},
        {"@PointClass base(B) = A [ ]", "Undefined base class 'B'"},
        {"@PointClass size(1 2) = A [ ]", "Expecting numbers 'min_x' 'min_y' 'min_z'"},
        {"@PointClass = A [ x(choices) ]", "No choices specified. Expected '=' '[' <choices> ']'"},
        {"@PointClass = A [ x(flags) : \"X\" ]", "Flag sets do not have long names"},
        {"@PointClass = A [ input Go(somewhere) ]", "Bad input/output type 'somewhere'"},
        {"@PointClass = A [ x(string) [ shiny ] ]", "Unrecognized meta key: shiny"},
        {"@Sunshine 1 2 3", "Unrecognized section name Sunshine"},
        {"@mapsize(wide)", "Expecting '(' <min> ',' <max> ')'"},
        {"@include \"missing.fgd\"", "Unable to read the file", false},
        {"@include \"a.fgd\"", "The file includes itself", false},
        {"@exclude Nobody", "Unknown class 'Nobody' specified by @exclude", false},
        {"@PointClass = Last [ ] ", "duplicate class 'Last'", false},
        {"@OverrideClass = New [ ] ", "class 'New' has not been previously defined", false},
    };
    for (const auto& c : cases) {
        // Without fresh data, "Last" from the previous case would be a duplicate in this one.
        m_pData = std::make_unique<CFGDGameData>();
        const std::string text = "@PointClass = Last [ ] " + std::string(c.text) + " @PointClass = After [ ]";
        const std::string errors = Load({{"a.fgd", text}});
        EXPECT_NE(errors.find(c.error), errors.npos) << c.text << ": " << errors;
        EXPECT_EQ(m_bComplete, c.complete) << c.text;
        // "After" follows the mistake, so it exists exactly when the load went on, while "Last"
        // precedes it and must survive every case.
        EXPECT_EQ(m_pData->FindClass("After") != nullptr, c.complete) << c.text;
        EXPECT_TRUE(m_pData->FindClass("Last")) << c.text;
    }
}

TEST_F(Parser, ItemsTakeOverWhatTheirBasesHave) {
    // The bases stand below the items that use them, so the order in the file mustn't matter. The
    // empty a.fgd is there because Load parses the first file.
    EXPECT_EQ(Load({{"a.fgd", ""}, {"items/all.txt", R"("Items" { "Version" "1"
                        "sword" { "BaseItem" "blade" "name" "Sword" }
                        "blade" { "BaseItem" "tool" "name" "Blade" "cut" { "depth" "2" } }
                        "tool" { "weight" "3" "cut" { "width" "1" } } })"}}),
              "");
    EXPECT_TRUE(LoadFGDItems(*m_pData, "items"));
    // Sword, blade and tool count as items, but "Version" doesn't.
    EXPECT_EQ(m_pData->m_Items.SubKeys().size(), 3u);
    EXPECT_STREQ(m_pData->m_Items.GetString("sword/name"), "Sword");
    EXPECT_EQ(m_pData->m_Items.GetInt("sword/weight"), 3);
    // The width comes from tool through blade, whose own "cut" has just a depth: blocks of the
    // same name are merged, not replaced.
    EXPECT_EQ(m_pData->m_Items.GetInt("sword/cut/width"), 1);
    EXPECT_FALSE(LoadFGDUnits(*m_pData, "units"));
}

} // namespace
