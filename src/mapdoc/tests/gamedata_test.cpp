/*
 * Checks how an entity of a map keeps its keys as text and answers for them as numbers, flags,
 * tags and properties, through class changes, renamed targets, moved files, variables and saving.
 * EntityTest holds one undo step open for the whole test and makes a light_lamp before the body
 * runs. Tests that call Undo use the plain MapDocTest instead and open short scopes, since a step
 * must be closed before it can be taken back. Game data and editor options are shared through
 * GetEditorOptions(), so a file read there is seen by entities that exist already.
 */
#include "testmap.h"

#include "fgdlib/parser.h"
#include "mapdoc/openmaps.h"
#include "mapdoc/properties.h"
#include "mapdoc/resources.h"

namespace {

struct EntityTest : MapDocTest {
    // Naming the class also fills in the defaults of its keys, such as radius "5", which the tests
    // below build on.
    CMapGameDataNode& Make(const char* name) {
        auto* node = m_Map.CreateNode<CMapGameDataNode>(name);
        node->SetGameClassName("light_lamp");
        return *node;
    }
    // A missing property gives "none", so that it can't be mistaken for one whose value is "0".
    std::string Property(CMapNode& node, const char* name) {
        CUtlString value;
        return node.GetPropertyValue(name, value) ? std::string(value) : "none";
    }
    // Must stand before m_Lamp: members are initialized in the order of their declaration, and the
    // lamp has to be created inside the undo scope.
    const CUndoScope m_Undo{"Test"};
    CMapGameDataNode& m_Lamp = Make("lamp");
};

TEST_F(EntityTest, KeysAreFoundInAnyLetterCase) {
    m_Lamp.SetKeyValue("RADIUS", "7.5");
    m_Lamp.SetKeyValue("note", "1 2");
    EXPECT_EQ(m_Lamp.GetKeyValueFloat("Radius"), 7.5f);
    // Nine keys include "note". Had "RADIUS" become a key beside "radius", there would be ten.
    EXPECT_EQ(m_Lamp.GetAllKeyValues().size(), 9u);
    // The text "1 2" has two numbers, so z comes from the fallback {7, 8, 9}. For the color on the
    // next line, the missing blue is 0 and the missing alpha 255.
    EXPECT_EQ(m_Lamp.GetKeyValueVector("note", {7, 8, 9}), Vector(1, 2, 9));
    EXPECT_EQ(m_Lamp.GetKeyValueColor("note"), (Color{1, 2, 0, 255}));
    EXPECT_EQ(m_Lamp.GetKeyValueInt("missing", 3), 3);
    m_Lamp.RemoveKey("NOTE");
    EXPECT_EQ(m_Lamp.GetKeyValue("note"), nullptr);
    m_Lamp.SetKeyValue("name", "Anna"); // as the element's own name
    EXPECT_STREQ(m_Lamp.GetKeyValue("name"), "Anna");
}

TEST_F(EntityTest, KeysThatAFileHasAsNumbersCountAsAbsent) {
    // Goes past SetKeyValue and puts a float straight among the entity's attributes, under another
    // spelling of the name. GetKeyValue answers with text alone and so has to treat the key as
    // absent.
    const auto storeNumber = [&] {
        m_Lamp.m_EntityProperties->RemoveKey("radius");
        m_Lamp.m_EntityProperties->SetValue("Radius", 7.0f);
        EXPECT_EQ(m_Lamp.GetKeyValue("radius"), nullptr);
    };
    storeNumber();
    // Setting the class has to put the default "5" in place although a number with this name is
    // there. SetKeyValue further down has to replace such a number too.
    m_Lamp.SetGameClassName("light_lamp", true);
    EXPECT_STREQ(m_Lamp.GetKeyValue("radius"), "5");
    storeNumber();
    m_Lamp.SetKeyValue("radius", "9");
    EXPECT_STREQ(m_Lamp.GetKeyValue("radius"), "9");
}

TEST_F(EntityTest, NestedKeysAreTheSameAfterLoading) {
    // The cases cover strings with and without a resource prefix, arrays that mix both, a marked
    // table, and integers just outside 32 bits: 2147483648 is one above the largest signed value,
    // -2147483649 one below the smallest.
    for (const char* text : {"{ part = { name = resource_name:\"models/sign.kmdl\" } }",
                             "{ part = { name = \"Sign\" } }",
                             "{ icon = resource:\"a.ktex\" sounds = [ soundevent:\"Bell\", \"Horn\" ] }",
                             "{ part = { name = resource:\"a.ktex\" } sign = subclass:{ name = \"Sign\" size = 2 } }",
                             "{ part = { value = 5 flags = 2147483648 } }",
                             "{ part = -2147483649 }"}) {
        KeyValues3& keys = m_Lamp.GetNestedKeysForModify();
        ASSERT_TRUE(LoadKV3Text_NoHeader(&keys, nullptr, text));
        ASSERT_TRUE(m_Map.SaveMapFile("maps/nested.kmap"));
        CMapDoc loaded;
        ASSERT_TRUE(loaded.LoadMapFile("maps/nested.kmap"));
        // The loaded map has elements of its own, so the lamp's counterpart is found by the
        // reference ID, which the file keeps.
        const auto* same =
            ElementCast<CMapGameDataNode>(loaded.GetWorld()->FindNodeByReferenceID(m_Lamp.m_nReferenceID));
        ASSERT_TRUE(same);
        // Comparing the written text also covers prefixes such as resource_name: and subclass:,
        // which a comparison of the bare values would miss.
        std::string before, after;
        SaveKV3Text_NoHeader(m_Lamp.GetNestedKeys(), nullptr, &before);
        SaveKV3Text_NoHeader(same->GetNestedKeys(), nullptr, &after);
        EXPECT_EQ(before, after);
    }
}

TEST_F(EntityTest, FlagsAndTagsArePropertiesOfTheirOwn) {
    // The two answers are joined: "1" for bit 0, which is on by default, and "0" for bit 2, which
    // is off.
    EXPECT_EQ(Property(m_Lamp, "spawnflags#0") + Property(m_Lamp, "spawnflags#2"), "10");
    m_Lamp.SetPropertyValue("spawnflags#2", "1");
    // The number after # is the index of a bit: bit 0 gives 1 and bit 2 gives 4, together 5.
    EXPECT_EQ(m_Lamp.GetKeyFlags(), 5u);
    m_Lamp.SetPropertyValue("labels#OLD", "1");
    m_Lamp.SetPropertyValue("labels#red", "0");
    EXPECT_STREQ(m_Lamp.GetKeyValue("labels"), "OLD");
    MapPropertyInfo_t info;
    ASSERT_TRUE(m_Lamp.GetPropertyInfo("spawnflags#1", info));
    EXPECT_EQ(info.displayName, "Flickers");
    // Each flag is judged by itself: bit 1 still has its default although bit 2 of the same key
    // was changed.
    EXPECT_TRUE(info.isDefault);
    // Cleared so that nothing left from the flag can satisfy the checks for radius.
    info = {};
    ASSERT_TRUE(m_Lamp.GetPropertyInfo("radius", info));
    EXPECT_EQ(info.constraint, MapPropertyInfo_t::RANGE);
    EXPECT_EQ(info.maximum, 9);
    m_Lamp.SetKeyValue("note", "x");
    CUtlVector<CUtlString> names;
    m_Lamp.GetPropertyNames(names);
    // A key that was added to the entity by hand comes after those of its class.
    EXPECT_EQ(names.back(), "note");
    // A key of flags is listed as one property per flag and not once more as a whole.
    EXPECT_EQ(std::ranges::count(names, "spawnflags#1"), 1);
    EXPECT_EQ(std::ranges::count(names, "spawnflags"), 0);
}

TEST_F(EntityTest, AnotherClassKeepsWhatWasEdited) {
    m_Lamp.SetKeyValue("radius", "8");
    // The name differs in letter case alone, so this is the same class and nothing changes.
    EXPECT_FALSE(m_Lamp.ChangeGameClass("Light_Lamp"));
    EXPECT_TRUE(m_Lamp.ChangeGameClass("worldspawn"));
    // The edited "8" survives although it differs from the default "5". The untouched spawnflags
    // go with the old class, and skyname arrives with the new one.
    EXPECT_STREQ(m_Lamp.GetKeyValue("radius"), "8");
    EXPECT_EQ(m_Lamp.GetKeyValue("spawnflags"), nullptr) << "had its default";
    EXPECT_STREQ(m_Lamp.GetKeyValue("skyname"), "sky_day");
}

TEST_F(MapDocTest, TheKeysOfTheFormerClassComeBackInTheirOrder) {
    CMapGameDataNode* lamp = nullptr;
    {
        // The braces close this step before the text is taken, so that the Undo below takes back
        // the change of class and leaves the lamp's creation alone.
        const CUndoScope undo("Create");
        lamp = m_Map.CreateNode<CMapGameDataNode>("lamp");
        lamp->SetGameClassName("light_lamp");
        lamp->SetKeyValue("note", "stays");
        lamp->SetKeyValue("model", "models/lamp.kmdl");
    }
    const std::string text = SaveText(m_Map);
    {
        const CUndoScope undo("Change Class");
        EXPECT_TRUE(lamp->ChangeGameClass("worldspawn"));
    }
    g_pDataModel->Undo();
    // Comparing whole files also checks the order of the keys, which a lookup by name wouldn't
    // notice.
    EXPECT_EQ(SaveText(m_Map), text);
}

TEST_F(EntityTest, FlagsThatTheGamesDataLacksAtTheMomentStay) {
    // 69 is 64 + 4 + 1. Setting the class again must not cut the number down to the bits that the
    // class declares.
    m_Lamp.SetKeyValue("spawnflags", "69");
    m_Lamp.SetGameClassName("light_lamp", true); // as when it is loaded
    EXPECT_STREQ(m_Lamp.GetKeyValue("spawnflags"), "69");
}

TEST_F(EntityTest, TagsOfTheUsersOwnAreOfferedToOthers) {
    m_Workspace.Write("game/village/crowd.fgd", "@PointClass = crowd [ groups(tag_list_dynamic) ]");
    FGDErrors_t errors;
    const CUtlString files[] = {"crowd.fgd"};
    // Adds the class to the data that is already loaded, which the entities made below then find.
    ASSERT_TRUE(LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors));
    CMapGameDataNode &first = Make("first"), &second = Make("second");
    for (CMapGameDataNode* node : {&first, &second}) node->ChangeGameClass("crowd");
    CUtlVector<CUtlString> names;
    second.GetPropertyNames(names);
    EXPECT_EQ(std::ranges::count(names, CUtlString("groups#sailors")), 0);
    // The tag is declared nowhere. The second entity can offer it just because the first one in
    // the same map now uses it.
    first.SetKeyValue("groups", "sailors");
    names.clear();
    second.GetPropertyNames(names);
    EXPECT_EQ(std::ranges::count(names, CUtlString("groups#sailors")), 1);
}

TEST_F(EntityTest, TagsOfTheUsersOwnAreListed) {
    // Tags are separated by commas, and each becomes a property of its own.
    m_Lamp.SetKeyValue("labels", "red,blue");
    CUtlVector<CUtlString> names;
    m_Lamp.GetPropertyNames(names);
    EXPECT_EQ(std::ranges::count(names, CUtlString("labels#blue")), 1);
    EXPECT_EQ(std::ranges::count(names, CUtlString("labels#red")), 1);
    MapPropertyInfo_t info;
    ASSERT_TRUE(m_Lamp.GetPropertyInfo("labels#blue", info));
    // The tag's own text serves as the name that is displayed.
    EXPECT_EQ(info.displayName, "blue");
    // Either name will do. The || stops at the first that is found, so info describes that one.
    ASSERT_TRUE(m_Lamp.GetPropertyInfo("Scale", info) || m_Lamp.GetPropertyInfo("scales", info));
    EXPECT_EQ(info.defaultText, "1 1 1");
}

TEST_F(EntityTest, TheGamesDataCanBeReadAgain) {
    constexpr const char* kMoreSettings = "game/village/scripts/tolmerinfo.txt";
    m_Workspace.Write(kMoreSettings, R"("TolmerInfo" { "fgd_files" { "new.fgd" "" } })");
    m_Workspace.Write("game/village/new.fgd", R"(@PointClass = light_new : "New" [ glow(float) : "Glow" : "2" ])");
    // Init reads the settings and the game data again, now with new.fgd.
    EXPECT_TRUE(GetEditorOptions().Init());
    ASSERT_TRUE(m_Lamp.GetGameClass());
    // The lamp has to find its class in the data now in use, not hold on to one from before.
    EXPECT_EQ(&m_Lamp.GetGameClass()->m_Owner, &GetEditorOptions().GetGameData());
    EXPECT_TRUE(m_Lamp.ChangeGameClass("light_new"));
    EXPECT_STREQ(m_Lamp.GetKeyValue("glow"), "2");
    m_Workspace.Write(kMoreSettings, R"("TolmerInfo" { })");
    EXPECT_TRUE(GetEditorOptions().Init());
    // The settings no longer name new.fgd, so light_new is unknown and the lamp is left without a
    // class.
    EXPECT_FALSE(m_Lamp.GetGameClass());
}

TEST_F(EntityTest, ReferencesFollowWhatTheyNameChange) {
    m_Lamp.SetKeyValue("parent", "door");
    m_Lamp.SetKeyValue("place", "1 2 3");
    // The pair is the old name and the new one. "DOOR" matches "door", as names are compared
    // without regard to letter case.
    m_Lamp.ReplaceTargetName({"DOOR", "gate"});
    EXPECT_STREQ(m_Lamp.GetKeyValue("parent"), "gate");
    m_Lamp.SetKeyValue("parent", "light_lamp"); // of an entity with the name of a class
    m_Lamp.ReplaceTargetName({"light_lamp", "gate"});
    EXPECT_STREQ(m_Lamp.GetKeyValue("parent"), "gate");
    m_Lamp.SetKeyValue("targetname", "!player");
    m_Lamp.AddNamePrefix("5_");
    // References get the prefix as names do, so that they still match. A name that starts with "!"
    // stays as it is.
    EXPECT_STREQ(m_Lamp.GetKeyValue("parent"), "5_gate");
    EXPECT_STREQ(m_Lamp.GetTargetName(), "!player");
    matrix3x4_t matrix;
    // Element [0][3] is the shift along x, so "1 2 3" becomes 1 + 10 = "11 2 3".
    matrix[0][3] = 10;
    m_Lamp.TransformPositionKeys(matrix);
    EXPECT_STREQ(m_Lamp.GetKeyValue("place"), "11 2 3");

    m_Lamp.SetKeyValue("model", "models/lamp.kmdl");
    CMapResourceReplacementTable table;
    table.AddReplacement("models/lamp.kmdl", "models/old/lamp.kmdl");
    m_Lamp.ProcessResources(table);
    EXPECT_STREQ(m_Lamp.GetKeyValue("model"), "models/old/lamp.kmdl");
    CMapResourceRegistrationTable list;
    m_Lamp.ProcessResources(list);
    // The second pass must not list the model again, which is why one resource is expected.
    m_Lamp.ProcessResources(list);
    ASSERT_EQ(list.GetResources().size(), 1u);
    EXPECT_STREQ(list.GetResources()[0].name.Get(), "models/old/lamp.kmdl");
}

// Nobody has saved the map since it names the model, so that no file on disk could follow the move.
TEST_F(MapDocTest, OpenMapsFollowFilesThatMove) {
    CMapGameDataNode* lamp = nullptr;
    // Each choice is an undo step of its own, so one Undo takes back one choice. The first also
    // holds the creation of the lamp.
    const auto choose = [&](const char* model) {
        const CUndoScope undo("Choose Model");
        if (!lamp) lamp = m_Map.CreateNode<CMapGameDataNode>("lamp");
        lamp->SetGameClassName("light_lamp");
        lamp->SetKeyValue("model", model);
    };
    const auto model = [&] { return std::string(lamp->GetKeyValue("model")); };
    // A file that still exists under its old name. A map that chooses this name after the move
    // keeps it.
    m_Workspace.Write("content/village/models/kept.kmdl", "");
    RememberMovedResource("models/lamp.kmdl", "models/old/lamp.kmdl");
    // Moves form a chain: models/lamp.kmdl leads through models/old to models/older, and maps have
    // to follow it to the end.
    RememberMovedResource("models/old/lamp.kmdl", "models/older/lamp.kmdl");
    RememberMovedResource("models/kept.kmdl", "models/copy.kmdl");
    choose("models/lamp.kmdl");
    LetOpenMapsFollowMovedResources();
    EXPECT_EQ(model(), "models/older/lamp.kmdl");

    choose("models/kept.kmdl");
    choose("models/old/lamp.kmdl");
    // Saving follows the moves as well, without a call to LetOpenMapsFollowMovedResources.
    EXPECT_NE(SaveText(m_Map).find("models/older/lamp.kmdl"), std::string::npos);
    // Takes back the choice of models/old/lamp.kmdl. Were the rename a step of its own, it would
    // be undone here instead.
    g_pDataModel->Undo();
    SaveText(m_Map);
    EXPECT_EQ(model(), "models/kept.kmdl") << "there still is such a file, and the new name is no step of undo";
    g_pDataModel->Undo();
    SaveText(m_Map);
    EXPECT_EQ(model(), "models/older/lamp.kmdl");

    // Closes the chain to a circle. From models/old/lamp.kmdl the way leads through models/older
    // to models/lamp.kmdl and has to end there.
    RememberMovedResource("models/older/lamp.kmdl", "models/lamp.kmdl");
    choose("models/old/lamp.kmdl");
    LetOpenMapsFollowMovedResources();
    EXPECT_EQ(model(), "models/lamp.kmdl") << "it is back";

    // It had hidden the engine's file of this name.
    choose("models/kept.kmdl");
    // This time the move comes after the choice, so the lamp follows to the copy. The choice made
    // after the move, below, stays.
    RememberMovedResource("models/kept.kmdl", "models/copy.kmdl");
    LetOpenMapsFollowMovedResources();
    EXPECT_EQ(model(), "models/copy.kmdl");
    choose("models/kept.kmdl");
    SaveText(m_Map);
    EXPECT_EQ(model(), "models/kept.kmdl") << "now it is the engine's that was chosen";
    // The moves are remembered outside of the map and would otherwise reach the tests that run
    // later.
    ForgetMovedResources();
}

TEST_F(EntityTest, VariablesDriveBoundKeys) {
    CMapVariableSet& variables = *m_Map.GetRootElement()->m_Variables;
    // A key may be bound before its variable exists. It takes the value once the variable is
    // added.
    m_Lamp.BindVariable("height", "size");
    variables.AddVariable("size", "float", "3");
    EXPECT_STREQ(m_Lamp.GetKeyValue("height"), "3");
    m_Lamp.BindVariable("radius", "Size");
    EXPECT_STREQ(m_Lamp.GetKeyValue("radius"), "3");
    variables.SetVariableValue("SIZE", "4");
    EXPECT_STREQ(m_Lamp.GetKeyValue("radius"), "4");
    // The variable is found in any letter case, but the binding keeps the spelling it was made
    // with.
    EXPECT_STREQ(m_Lamp.GetBoundVariable("RADIUS"), "Size");
    CMapWorld& world = *m_Map.GetWorld();
    world.BindVariable("skyname", "size");
    variables.SetVariableValue("size", "5");
    EXPECT_STREQ(world.GetKeyValue("skyname"), "5") << "of the map itself";
    m_Lamp.SetKeyValue("radius", "5");
    EXPECT_TRUE(m_Map.SaveMapFile());
    EXPECT_STREQ(m_Lamp.GetKeyValue("radius"), "5") << "saving changes nothing";
    variables.RemoveVariable("size", true);
    // Removing the variable with true also releases the keys bound to it, in entities and in the
    // world, so that no binding names a variable that is gone.
    EXPECT_EQ(m_Lamp.GetBoundVariable("radius"), nullptr);
    EXPECT_EQ(world.GetBoundVariable("skyname"), nullptr);
    EXPECT_EQ(variables.GetVariableValue("size"), nullptr);
}

TEST_F(EntityTest, OldPropertiesBecomeTheModelsState) {
    m_Lamp.SetKeyValue("skin", "blue");
    m_Lamp.SetKeyValue("bodygroups", "{ hat = 1 }");
    const uint64_t id = m_Lamp.m_nReferenceID;
    // Compared as text, so tabs and line breaks have to be just what the conversion writes.
    const char* const old = "{\n\tmaterial_group = \"blue\"\n\tbody_groups = { hat = 1 }\n}";
    const char* const chosen = "{ material_group = \"red\" }";
    // The first case builds the state from skin and bodygroups. In the second a state was chosen
    // already and wins over them. The old keys go either way.
    for (const auto& [present, state] : {std::pair("", old), {chosen, chosen}}) {
        m_Lamp.SetKeyValue("model_state", present);
        SaveText(m_Map, "maps/old.kmap");
        // A second document is needed because the conversion happens on loading, not in the map
        // that is open.
        CMapDoc map;
        ASSERT_TRUE(map.LoadMapFile("maps/old.kmap"));
        const auto* lamp = ElementCast<CMapGameDataNode>(map.GetWorld()->FindNodeByReferenceID(id));
        EXPECT_STREQ(lamp->GetKeyValue("model_state"), state);
        EXPECT_EQ(lamp->GetKeyValue("skin"), nullptr);
    }
}

TEST(EditorOptions, MissingOnesHaveTheirDefaults) {
    CEditorOptions options;
    KeyValues3 table(KV3BasicType::Table);
    // An empty table is valid input and leaves each option at its default.
    options.ApplyOptions(table);
    EXPECT_EQ(options.m_General.m_nMaxCameras, 100);
    EXPECT_EQ(options.m_Colors.Background, (Color{0, 0, 0, 255}));
    table.AddMember("2D Views")->SetMemberBool("WhiteOnBlack", false);
    table.AddMember("Export")->SetMemberInt("ExportDefaultFormat", 7);
    KeyValues3& colors = *table.AddMember("Custom2DColors");
    colors.SetMemberString("Grid", "10 20");
    options.ApplyOptions(table);
    // The 7 is no format that the option accepts, and 2 is what remains.
    EXPECT_EQ(options.m_Export.m_nExportDefaultFormat, 2);
    // Custom colors have no effect until UseCustom is set.
    EXPECT_EQ(options.m_Colors.Grid, (Color{50, 50, 50, 255}));
    colors.SetMemberBool("UseCustom", true);
    options.ApplyOptions(table);
    // "10 20" gives red and green, while blue stays at the default 50.
    EXPECT_EQ(options.m_Colors.Grid, (Color{10, 20, 50, 255}));
}

} // namespace
