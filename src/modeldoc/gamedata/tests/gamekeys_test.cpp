/*
 * Checks nodes whose keys are declared by the game instead of by code. The suite loads three
 * classes once from a small FGD file: "door" with flags for scaling and display, "note", which is
 * kept out of the model, and "lamp", which has no list name. Each test then gives these classes to
 * nodes in a document of its own and follows the keys through class changes, undo, loading,
 * writing, scaling and renaming of bones.
 */
#include "iface/globals.h"
#include "iface/helpsystem.h"
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/gamedata/gamedata.h"
#include "modeldoc/nameremap.h"
#include "modeldoc/tests/testcompile.h"

namespace {

class ModelGameKeys : public ModelDocTest {
protected:
    // Hides the function of the same name in the base class, which therefore has to be called by
    // hand.
    static void SetUpTestSuite() {
        ModelDocTest::SetUpTestSuite();
        // The workspace object ends with this function, so the classes have to be loaded before it
        // returns.
        const TestWorkspace workspace({{"gameinfo.gi", R"("GameInfo" { "mods" { "village" "" }
            "ModelDoc" { "models_gamedata" "test.fgd" } })"},
                                       {"game/village/test.fgd", R"(
            @ModelGameData game_data_list("doors") = door : "A door."
            [
                angle(float) { report = true scale_world = true } : "Angle" : "90"
                hinge(model_bone) : "Hinge" : ""
                handle(local_point) { scale_bone_relative = true } : "Handle" : "1 2 3"
                size(vector2d) { scale_world = true } : "Size" : "4 5"
                sound(string) : "Sound" : "creak"
            ]
            @ModelGameData suppress_from_model_kv() = note : "For the author." [ sound(string) : "Sound" : "" ]
            @ModelGameData = lamp : "A lamp." [ power(integer) : "Power" : "7" ]
        )"}});
        struct : IHelpSystem {
            void AddGameData(const CFGDGameData& gameData) override { hasLamp = gameData.FindClass("lamp"); }
            bool hasLamp = false;
        } help;
        // Points to a local object, so it is set back to null before that object goes out of
        // scope.
        g_pHelpSystem = &help;
        LoadModelGameData();
        g_pHelpSystem = nullptr;
        EXPECT_TRUE(help.hasLamp);
    }
    CModelDoc m_Document;

    CModelDocGenericGameData& Add(const char* gameClass) {
        auto& node = *m_Document.Create<CModelDocGenericGameData>();
        node.SetGameClass(gameClass);
        return node;
    }
    static std::string Text(CModelDocNode& node, const char* key) {
        // Stands for a key without an attribute, so that it can be told from a key whose value is
        // empty.
        CUtlString text = "none";
        if (IBaseToolAttr* attribute = node.FindAttribute(key))
            attribute->AsValue()->GetValueAsString(node.GetPath(), &text);
        return text;
    }
};

TEST_F(ModelGameKeys, FollowTheClassThatTheGameDeclares) {
    CModelDocGenericGameData& node = Add("door");
    CUtlString text;
    node.GetDisplayText(&text, 0);
    // The number is the value of "angle", the one key declared with report = true.
    EXPECT_EQ(text, "door: 90");
    EXPECT_FALSE(node.GetTableNameAndHelp(node.GetPath(), &text, &text)) << "that of the class says it";
    EXPECT_EQ(Text(node, "sound"), "creak");

    // The changes up to the class change form one undo step, so a single Undo brings back both
    // class and angle.
    m_Document.BeginUndoGroup("Angle");
    EXPECT_TRUE(node.FindAttribute("angle")->AsValue()->SetValueFromString(node.GetPath(), "45"));
    node.SetGameKeyText("unknown", "is not made");
    node.GetGameKeysForEdit().SetMemberInt("extra", 5);
    // Keys still at their default go with the old class, like "sound". The edited angle of 45 and
    // the undeclared "extra" stay, and "power" comes in with the new class's default.
    node.SetGameClass("lamp");
    EXPECT_EQ(Text(node, "power"), "7");
    EXPECT_EQ(Text(node, "sound"), "none") << "it had its default";
    EXPECT_EQ(Text(node, "angle"), "45");
    EXPECT_EQ(Text(node, "extra"), "5");
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(Text(node, "angle"), "90");
    // The node is a door again after the undo, so this changes nothing and must not throw away the
    // redo step.
    node.SetGameClass("door");
    EXPECT_TRUE(m_Document.Redo()) << "nothing has changed";

    ASSERT_TRUE(m_Document.LoadFromText(ModelText(R"({ _class = "GameDataList" children = [
        { _class = "GenericGameData" game_class = "lamp" game_keys = { other = true } },
        { _class = "GenericGameData" game_class = "gone" game_keys = { a = 1 } } ] })")));
    CModelDocNode& list = *m_Document.FindSingletonNode("GameDataList");
    // The text has no "power", so the value comes from the class, while the undeclared "other" is
    // kept as loaded.
    EXPECT_EQ(Text(*list.GetChild(0), "power"), "7");
    EXPECT_EQ(Text(*list.GetChild(0), "other"), "true");
    list.GetChild(1)->GetDisplayText(&text, 0);
    // No loaded class has this name, so there is no value to show behind it.
    EXPECT_EQ(text, "gone");
}

TEST_F(ModelGameKeys, ReachTheModelAsTheClassSays) {
    KeyValues3 model(KV3BasicType::Table);
    for (const char* gameClass : {"door", "note", "door", "lamp", "gone"}) Add(gameClass).WriteModelKeyValues(model);
    auto* command = m_Document.Create<CModelDocBreakCommand>();
    command->SetGameClass("explode");
    command->GetGameKeysForEdit().SetMemberInt("k", 64);
    command->WriteModelKeyValues(model);
    // The list name in the declaration decides the shape: both doors become entries of the "doors"
    // array, the note is left out, and the lamp is a table under its own class name.
    EXPECT_EQ(model.FindMember("doors")->GetArrayElementCount(), 2);
    EXPECT_FALSE(model.FindMember("note"));
    EXPECT_EQ(model.FindMember("lamp")->GetMemberInt("power"), 7);
    const KeyValues3& record = *model.FindMember("break_command_list")->GetArrayElement(0);
    // The class of a break command becomes a value in the record, and its keys stand beside it.
    EXPECT_STREQ(record.GetMemberString("break_command"), "explode");
    EXPECT_EQ(record.GetMemberInt("k"), 64);
}

TEST_F(ModelGameKeys, ChangeWithTheModel) {
    CModelDocGenericGameData& node = Add("door");
    Vector handle;
    EXPECT_TRUE(node.GetVectorGameKey("handle", &handle));
    EXPECT_EQ(handle, Vector(1, 2, 3));
    EXPECT_FALSE(node.SetVectorGameKey("size", handle)); // which has two numbers
    EXPECT_TRUE(node.SetVectorGameKey("handle", {1, 2, 3.5f}));
    EXPECT_EQ(Text(node, "handle"), "1 2 3.5");
    // Back to whole numbers, from which the scaling below starts.
    node.SetVectorGameKey("handle", handle);
    node.ApplyScaleAndMirror({.m_flScale = 2});
    // The flag decides, not the meaning of the key: "angle" is declared with scale_world, so 90
    // becomes 180.
    EXPECT_EQ(Text(node, "angle"), "180");
    EXPECT_EQ(Text(node, "handle"), "2 4 6");
    EXPECT_EQ(Text(node, "size"), "8 10");
    EXPECT_EQ(Text(node, "sound"), "creak");
    node.SetGameKeyText("hinge", "old");
    CModelDocNameRemapTable table;
    // Upper case on purpose, as names of bones match without regard to case. "hinge" takes part
    // because it is declared as a model_bone.
    table.Insert("OLD", "new");
    EXPECT_TRUE(node.RemapReferences(table));
    EXPECT_EQ(Text(node, "hinge"), "new");
    // The key already holds "new", so there is nothing left to rename and no change is reported.
    EXPECT_FALSE(node.RemapReferences(table));
}

} // namespace
