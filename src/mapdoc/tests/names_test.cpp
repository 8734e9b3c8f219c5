// What refers to an entity by its name finds it also under another one.

#include "testmap.h"

#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/properties.h"

#include <set>

namespace {

// Renames entities and changes map variables, then checks that what refers to an entity by name
// has followed: key values, connections, variables, their choices and the overrides of prefabs.
// MakeRoom saves a map with such references as maps/room.kmap, and Place puts a prefab of that
// file into m_Map, so a test that places a room has to make it first. From there the tests go
// through the name inside the map, through the overrides around it, and through collapsing, where
// both have to be written out as plain names.
struct NamesTest : MapDocTest {
    static CMapGameDataNode* MakeLamp(CMapDoc& map, const char* name, const char* parent = "") {
        auto* lamp = map.CreateNode<CMapGameDataNode>(name);
        lamp->SetGameClassName("light_lamp");
        lamp->SetTargetName(name);
        lamp->SetKeyValue("parent", parent);
        return lamp;
    }
    // Goes by the name of the node, not by its target name, so a lamp is still found after its
    // entity was renamed. Case doesn't matter, the first match wins, and without one the result is
    // null.
    static CMapGameDataNode* FindLamp(const CMapNode& top, const char* name) {
        for (auto* lamp : top.GetAllChildrenOfType<CMapGameDataNode>())
            if (!K_stricmp_fast(lamp->GetName(), name)) return lamp;
        return nullptr;
    }
    // A room in which "handle" hangs on "door". Variables of the map give the door its name and say what "lamp" hangs
    // on; a choice lets that hang on the door.
    static void MakeRoom(CMapDoc& room) {
        // Making the room leaves no undo steps, so a test that undoes later takes back its own
        // edits.
        const CDisableUndo disableUndo;
        // A failed ASSERT leaves just this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE
        // to stop as well.
        ASSERT_TRUE(room.NewMap("maps/room.kmap"));
        CMapVariableSet& variables = *room.GetRootElement()->m_Variables;
        variables.AddVariable("title", "target_source", "door");
        variables.AddVariable("hangs", "target_destination", "gate");
        variables.AddVariable("size", "float", "3");
        MakeLamp(room, "door")->BindVariable("targetname", "title");
        MakeLamp(room, "handle", "door")->BindVariable("radius", "size");
        // The lamp is created without a parent and gets "gate" from the variable, unless a prefab
        // of the room overrides "hangs".
        MakeLamp(room, "lamp")->BindVariable("parent", "hangs");
        MakeLamp(room, "gate");
        const auto symbol = [](const char* text) { return g_pDataModel->GetSymbol(text); };
        // Values of a choice run parallel to the variables of its group: value 0 of "inside" is
        // "door" and belongs to variable 0, "hangs".
        auto* way = g_pDataModel->CreateElement<CMapVariableChoiceGroup>("way", variables.GetFileId());
        auto* choice = g_pDataModel->CreateElement<CMapVariableChoice>("inside", variables.GetFileId());
        way->m_ChoiceVariables.AddToTail(symbol("hangs"));
        choice->m_ChoiceValues.AddToTail(symbol("door"));
        way->m_Choices.AddToTail(choice->GetHandle());
        variables.m_ChoiceGroups.AddToTail(way->GetHandle());
        ASSERT_TRUE(room.SaveMapFile());
    }
    // Two prefabs may be placed under one name; the tests need that to see what happens to a
    // connection which means both. "hangs" is a name in the map around the prefab, handed into the
    // room by the override.
    CMapPrefab& Place(const char* name, const char* hangs) {
        auto* prefab = m_Map.CreateNode<CMapPrefab>(name);
        prefab->SetTargetMapPath("maps/room.kmap");
        prefab->SetTargetName(name);
        prefab->SetVariableOverride("hangs", hangs);
        return *prefab;
    }
};

// Starts within the room, where names stand in variables and in a choice, and goes on in the map
// around two prefabs of it, where they stand in overrides and connections.
TEST_F(NamesTest, FollowTheirEntityWhereverTheyStand) {
    {
        CMapDoc room;
        ASSERT_NO_FATAL_FAILURE(MakeRoom(room));
        CMapVariableSet& variables = *room.GetRootElement()->m_Variables;
        const CUndoScope undo("Rename");
        // The lamp's parent is bound to "hangs", so the new name has to go into the variable.
        // Written to the key alone, it would give way to "gate" again.
        EXPECT_TRUE(room.GetWorld()->RenameEntity(*FindLamp(*room.GetWorld(), "gate"), "portal"));
        EXPECT_STREQ(variables.GetVariableValue("hangs"), "portal");
        EXPECT_TRUE(room.GetWorld()->RenameEntity(*FindLamp(*room.GetWorld(), "door"), "hatch"));
        EXPECT_STREQ(variables.GetVariableValue("title"), "hatch") << "else it would be called so no longer than this";
        EXPECT_STREQ(FindLamp(*room.GetWorld(), "handle")->GetKeyValue("parent"), "hatch");
        // By now "hangs" is "portal", so this choice isn't the current one, yet the name stored in
        // it has to follow too.
        EXPECT_STREQ(variables.FindChoiceGroup("way")->FindChoice("inside")->m_ChoiceValues[0].String(), "hatch");
        ASSERT_TRUE(room.SaveMapFile());
    }
    const CUndoScope undo("Test");
    CMapGameDataNode *gate = MakeLamp(m_Map, "gate"), *button = MakeLamp(m_Map, "button");
    CMapPrefab &first = Place("hall", "gate"), &second = Place("hall", "gate");
    button->AddConnection({.outputName = "OnTurnedOn", .targetName = "hall", .inputName = "TurnOn"});
    const auto target = [&] { return std::string(button->GetConnections()[0]->m_TargetName.Get().String()); };
    EXPECT_TRUE(m_Map.GetWorld()->RenameEntity(*gate, "portal"));
    EXPECT_STREQ(first.GetVariableOverride("hangs"), "portal");
    // Both prefabs answer to "hall", so the connection may move on only when the last of them
    // gives up that name.
    EXPECT_TRUE(m_Map.GetWorld()->RenameEntity(first, "cellar"));
    EXPECT_EQ(target(), "hall") << "the other one is still called so";
    EXPECT_TRUE(m_Map.GetWorld()->RenameEntity(second, "attic"));
    EXPECT_EQ(target(), "attic");

    // Inside of a prefab, things are called by its name, or as its values say.
    second.m_bUseTargetNameAsPrefix = true;
    // With the prefix, the lamp inside the prefab "attic" is called "attic_lamp" from outside.
    // Renaming the prefab exchanges the front part and keeps "_lamp".
    button->GetConnections()[0]->m_TargetName = "attic_lamp";
    EXPECT_TRUE(m_Map.GetWorld()->RenameEntity(second, "loft"));
    EXPECT_EQ(target(), "loft_lamp");
    // The door in the room takes its name from "title", so a new value of the override is a rename
    // as well. Such a name is expected without the prefix, although that is still on.
    second.SetVariableOverride("title", "trapdoor");
    button->GetConnections()[0]->m_TargetName = "trapdoor";
    second.SetVariableOverride("title", "skylight");
    EXPECT_EQ(target(), "skylight");
}

// "lamp_*" means both lamps at first. It stays while one of them still matches and is rewritten
// when the last one goes.
TEST_F(NamesTest, PatternsStayWhileTheyMeanOthers) {
    const CUndoScope undo("Test");
    CMapGameDataNode* lamps[] = {MakeLamp(m_Map, "lamp_1"), MakeLamp(m_Map, "lamp_2")};
    CMapGameDataNode* button = MakeLamp(m_Map, "button", "lamp_*");
    button->AddConnection({.outputName = "OnTurnedOn", .targetName = "lamp_*", .inputName = "TurnOn"});
    const auto describe = [&] {
        return button->GetKeyValue("parent") + std::string(" ") +
               button->GetConnections()[0]->m_TargetName.Get().String();
    };
    m_Map.GetWorld()->RenameEntity(*lamps[0], "torch");
    EXPECT_EQ(describe(), "lamp_* lamp_*");
    // The star keeps its place: five characters stand before it in "lamp_*", so the first five of
    // "candle" give "candl*".
    m_Map.GetWorld()->RenameEntity(*lamps[1], "candle");
    EXPECT_EQ(describe(), "candl* candl*");
    m_Map.GetWorld()->RenameEntity(*lamps[1], "");
    EXPECT_EQ(describe(), "candl* candl*") << "nobody else is meant from now on";
}

// The overrides turn "room_1" and "room_2" into "north" and "south", which no longer have a
// beginning in common. One connection to "room_*" therefore has to become two.
TEST_F(NamesTest, PatternsInAPrefabReachAllThatItRenames) {
    {
        CMapDoc hall;
        const CDisableUndo disableUndo;
        ASSERT_TRUE(hall.NewMap("maps/hall.kmap"));
        for (const char* name : {"room_1", "room_2"}) {
            hall.GetRootElement()->m_Variables->AddVariable(name, "target_source", name);
            // These inner prefabs have no map of their own; their names, which come from the
            // variables, are what the test needs.
            hall.CreateNode<CMapPrefab>(name)->BindVariable("targetName", name);
        }
        // The relay takes the input "light" that the prefab gets from outside and passes it on to
        // "room_*" inside.
        hall.GetWorld()->AddRelayPlug("light");
        hall.GetWorld()->AddConnection({.outputName = "light", .targetName = "room_*", .inputName = "TurnOn"});
        MakeLamp(hall, "switch")
            ->AddConnection({.outputName = "OnTurnedOn", .targetName = "room_*", .inputName = "TurnOn"});
        ASSERT_TRUE(hall.SaveMapFile());
    }
    const CUndoScope undo("Test");
    CMapGameDataNode* button = MakeLamp(m_Map, "button");
    button->AddConnection({.outputName = "OnTurnedOn", .targetName = "hall", .inputName = "light"});
    auto* prefab = m_Map.CreateNode<CMapPrefab>("hall");
    prefab->SetTargetMapPath("maps/hall.kmap");
    prefab->SetTargetName("hall");
    prefab->SetVariableOverride("room_1", "north");
    prefab->SetVariableOverride("room_2", "south");
    const CMapNode* group = prefab->CollapseToGroup();
    ASSERT_TRUE(group);
    // The button reaches the rooms from outside by the relay, the switch in the group from inside,
    // and both have to end at the same two names.
    for (const CMapGameDataNode* sender : {button, group->GetAllChildrenOfType<CMapGameDataNode>()[0]}) {
        std::set<std::string> targets;
        for (const CDmeConnectionData* connection : sender->GetConnections())
            targets.insert(connection->m_TargetName.Get().String());
        EXPECT_EQ(targets, (std::set<std::string>{"north", "south"})) << sender->GetTargetName();
    }
}

// A property that is bound takes its variable's value again each time.
TEST_F(NamesTest, WhatIsTypedOverAVariableChangesThat) {
    CMapDoc room;
    ASSERT_NO_FATAL_FAILURE(MakeRoom(room));
    CMapVariableSet& variables = *room.GetRootElement()->m_Variables;
    CMapNode* handle = FindLamp(*room.GetWorld(), "handle");
    {
        const CUndoScope undo("Type");
        // SetPropertyValue and, further down, SetKeyValueInt are two ways to write a bound key.
        // Both have to end in the variable.
        EXPECT_TRUE(handle->SetPropertyValue("radius", "9"));
    }
    EXPECT_STREQ(variables.GetVariableValue("size"), "9");
    // One step takes back the variable and also the key that is computed from it.
    g_pDataModel->Undo();
    EXPECT_STREQ(variables.GetVariableValue("size"), "3");
    EXPECT_STREQ(static_cast<CMapGameDataNode*>(handle)->GetKeyValue("radius"), "3");
    {
        const CUndoScope undo("Edit");
        static_cast<CMapGameDataNode*>(handle)->SetKeyValueInt("radius", 8);
    }
    EXPECT_STREQ(variables.GetVariableValue("size"), "8");
    g_pDataModel->Undo();

    const CUndoScope undo("Test");
    CMapPrefab& prefab = Place("hall", "gate");
    m_Map.GetEditScopes().SetScopes({&prefab});
    const auto type = [&](const char* name, const char* key, const char* value) {
        CMapNode* node = FindLamp(*prefab.GetTargetWorld(), name);
        MapPropertyInfo_t info;
        EXPECT_TRUE(node->GetPropertyInfo(key, info));
        // What was reported as read-only before has to be just what is refused now, or an editor
        // would offer a field that takes nothing.
        const bool isTaken = node->SetPropertyValue(key, value);
        EXPECT_EQ(info.isReadOnly, !isTaken);
        return isTaken;
    };
    // "size" has no override, so the 7 can go into the room's own variable. "hangs" has one, which
    // would hide a change of the room's value, so the parent is refused.
    EXPECT_TRUE(type("handle", "radius", "7"));
    EXPECT_FALSE(type("lamp", "parent", "door")) << "the prefab says what it is";
    m_Map.GetEditScopes().SetScopes({});
    EXPECT_STREQ(FindLamp(*prefab.GetTargetWorld(), "handle")->GetKeyValue("radius"), "7");
    EXPECT_STREQ(FindLamp(*prefab.GetTargetWorld(), "lamp")->GetKeyValue("parent"), "gate");
}

TEST_F(NamesTest, AnInputReachesAllPrefabsOfTheName) {
    {
        CMapDoc room;
        ASSERT_NO_FATAL_FAILURE(MakeRoom(room));
        const CDisableUndo disableUndo;
        room.GetWorld()->AddRelayPlug("light");
        room.GetWorld()->AddConnection({.outputName = "light", .targetName = "lamp", .inputName = "TurnOn"});
        // The entity keeps its node name and gets another target name; connections have to end at
        // the latter, "whole".
        MakeLamp(room, "_prefab_interface")->SetTargetName("whole");
        ASSERT_TRUE(room.SaveMapFile());
    }
    const CUndoScope undo("Test");
    CMapGameDataNode* button = MakeLamp(m_Map, "button");
    for (const char* input : {"light", "Kill"})
        button->AddConnection({.outputName = "OnTurnedOn", .targetName = "hall", .inputName = input});
    // The list is complete before the loop starts, so the second prefab stands while the first is
    // collapsed. The connections to "hall" have to outlast that, or "4_lamp" and "4_whole" would
    // be missing.
    for (CMapPrefab* prefab : {&Place("hall", "gate"), &Place("hall", "gate")}) ASSERT_TRUE(prefab->CollapseToGroup());
    std::set<std::string> targets;
    for (const CDmeConnectionData* connection : button->GetConnections())
        targets.insert(connection->m_TargetName.Get().String());
    // Two inputs times two prefabs make four targets: "light" goes through the relay to the lamp,
    // "Kill" to the interface entity. "hall" itself must be gone.
    EXPECT_EQ(targets, (std::set<std::string>{"3_lamp", "4_lamp", "3_whole", "4_whole"}));
}

} // namespace
