/*
 * Checks that what is edited inside a prefab reaches the file of the map it shows, and that undo,
 * discarding and saving under another name treat it accordingly. The first tests move one lamp
 * from 1 to 2 or 3 and compare memory with disk. The later ones give the room's variables other
 * values through the prefab, so a lamp shows radius 8 while its file must keep 3. They compare
 * whole rooms as text, before and after saving and again after undo. The tests count undo records
 * or know the number of steps, so each edit has to stay one step.
 */
#include "prefabedits.h"

#include "common/tests/logcapture.h"
#include "mapdoc/openmaps.h"
#include "mapdoc/properties.h"

namespace {

// Runs each act on the room alone and on the hall around it, once as it is and once undone. The
// lamp is at 1 on disk and at 2 in memory when the act happens, and saving the town must write the
// 2 even if the town has no prefab left that shows the room.
TEST_F(PrefabEditsTest, AnEditInPlaceIsSavedWhateverBecomesOfThePrefab) {
    using Act = void (*)(CMapDoc & town, CMapPrefab & prefab);
    static constexpr std::pair<const char*, Act> kActs[] = {
        {"nothing", [](CMapDoc&, CMapPrefab&) {}},
        {"another map", [](CMapDoc&, CMapPrefab& prefab) { prefab.SetTargetMapPath("maps/other.kmap"); }},
        {"no map", [](CMapDoc&, CMapPrefab& prefab) { prefab.SetTargetMapPath(""); }},
        {"deleted", [](CMapDoc& town, CMapPrefab& prefab) { town.DeleteNode(&prefab); }},
        {"deleted by a tool",
         [](CMapDoc& town, CMapPrefab& prefab) {
             const CDisableUndo disableUndo;
             town.DeleteNode(&prefab);
         }},
        {"replaced by a copy",
         [](CMapDoc& town, CMapPrefab& prefab) {
             CMapNode* source = &prefab;
             // The copy is made while the original still exists, and has to show the unsaved 2
             // after the original is gone.
             const auto copies = town.CloneObjects({&source, 1});
             town.DeleteNode(&prefab);
             EXPECT_EQ(LampAt(static_cast<CMapPrefab&>(*copies[0])), 2);
         }},
        {"deleted and placed anew",
         [](CMapDoc& town, CMapPrefab& prefab) {
             const CUtlString path = prefab.GetTargetMapPath();
             town.DeleteNode(&prefab);
             EXPECT_EQ(LampAt(Place(town, path.c_str())), 2);
         }},
        {"deleted and opened by itself",
         [](CMapDoc& town, CMapPrefab& prefab) {
             // The room is now opened as a document of its own, which must take up the unsaved map
             // in memory: 2, not the 1 on disk.
             town.DeleteNode(&prefab);
             CMapDoc room;
             ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
             EXPECT_EQ(LampAt(room.GetWorld()), 2);
         }},
        {"the inner one isn't loaded any more",
         [](CMapDoc&, CMapPrefab& prefab) {
             // With the hall this is the prefab inside it. With the room alone, FindRoom returns
             // just the outer prefab, so that one gets the setting.
             CMapNode& inner = FindRoom(prefab).back()->GetScopeNode();
             static_cast<CMapPrefab&>(inner).SetLoadIfNested(false);
         }},
    };
    for (const char* path : {"maps/room.kmap", "maps/hall.kmap"})
        for (const auto& [name, act] : kActs)
            for (const bool isUndone : {false, true}) {
                SCOPED_TRACE(std::string(path) + ": " + name + (isUndone ? ", undone" : ""));
                CMapDoc town(0, &m_Host);
                ASSERT_TRUE(town.NewMap("maps/town.kmap"));
                CMapPrefab* prefab = &Place(town, path);
                // An act may destroy the prefab, so later steps ask for the handle before they use
                // the pointer.
                const DmElementHandle_t handle = prefab->GetHandle();
                MoveLamp(town, *prefab, 2);
                // Counted after the lamp has moved, so the loop below takes back the act but
                // leaves the move: the lamp must still be at 2.
                const int steps = g_pDataModel->GetUndoRecordCount();
                Do([&] { act(town, *prefab); });
                EXPECT_TRUE(town.HasUnsavedChanges());
                EXPECT_EQ(TellUnsavedLamps(), "2 ");
                while (isUndone && g_pDataModel->GetUndoRecordCount() > steps) g_pDataModel->Undo();
                // A deletion made while undo was disabled can't be taken back, and then there is
                // no prefab to look at.
                if (isUndone && g_pDataModel->GetElement(handle)) {
                    EXPECT_EQ(LampAt(*prefab), 2);
                }
                // Saving the town saves the room with it, after which the file manager has no
                // unsaved room to tell of.
                ASSERT_TRUE(town.SaveMapFile());
                EXPECT_EQ(LampOnDisk(), 2);
                EXPECT_EQ(TellUnsavedLamps(), "");
                // Goes on past the act to the move itself, although that has been saved since. The
                // lamp returns to 1, which counts as a new change, so the next save has to write 1
                // over the 2.
                if (isUndone && g_pDataModel->GetElement(handle)) {
                    while (LampAt(*prefab) == 2 && g_pDataModel->HasUndoData()) g_pDataModel->Undo();
                    ASSERT_TRUE(town.SaveMapFile());
                    EXPECT_EQ(LampOnDisk(), 1);
                }
                // The undo history goes first and then the document. After that, the room may have
                // no root left in the data model, or the next pass would start with this one's map
                // instead of the restored file.
                g_pDataModel->WipeUndo();
                town.ReleaseMapFile();
                for (const auto& [file, content] : m_Files) m_Workspace.Write(file, content);
                EXPECT_FALSE(g_pDataModel->GetFileRoot(g_pDataModel->FindFileId("maps/room.kmap")));
            }
}

// Two towns show the same room, and only one of them is closed or loads something else. The edit
// must then vanish from both and stay off the disk.
TEST_F(PrefabEditsTest, EditsThatAreDiscardedAreNowhere) {
    CMapDoc town(0, &m_Host), other(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && other.NewMap("maps/other_town.kmap"));
    CMapPrefab *prefab = nullptr, *otherPrefab = nullptr;
    otherPrefab = &Place(other, "maps/room.kmap");
    for (const char* next : {"maps/room.kmap", "maps/hall.kmap", ""}) { // what the same document opens then
        SCOPED_TRACE(next);
        prefab = &Place(town, "maps/room.kmap");
        MoveLamp(town, *prefab, 2);
        // The lamp was moved through the first town, and the second sees it at once because both
        // show one map in memory.
        EXPECT_EQ(LampAt(*otherPrefab), 2);
        if (*next) {
            ASSERT_TRUE(town.LoadMapFile(next));
            // The room has no prefab, so its lamp is measured directly; the hall's is found
            // through its prefab. Both must come from disk, with the lamp at 1, even though the
            // room was just edited under the same path.
            const auto inner = town.GetWorld()->GetAllChildrenOfType<CMapPrefab>(MAPWALK_SKIP_WORLDS);
            EXPECT_EQ(inner.empty() ? LampAt(town.GetWorld()) : LampAt(*inner[0]), 1);
            EXPECT_FALSE(town.HasUnsavedChanges());
        }
        town.ReleaseMapFile();
        EXPECT_EQ(LampAt(*otherPrefab), 1);
        // The second town still shows the room, so saving it would write the 2 if any of the
        // discarded edit were left.
        ASSERT_TRUE(other.SaveMapFile());
        EXPECT_EQ(LampOnDisk(), 1);
        ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    }
}

TEST_F(PrefabEditsTest, OnlyADocumentThatIsSavedElsewhereLeavesThemUnsaved) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab* prefab = &Place(town, "maps/room.kmap");
    MoveLamp(town, *prefab, 2);
    // The number is the position expected on disk, and also tells the cases apart. Saving as a
    // copy leaves the room's file at 1 and the town with unsaved changes; saving under its own
    // path writes 2 and leaves none.
    for (const auto& [path, saved] : {std::pair("maps/copy.kmap", 1), std::pair("maps/town.kmap", 2)}) {
        ASSERT_TRUE(town.SaveMapFile(path));
        EXPECT_EQ(LampOnDisk(), saved) << path;
        EXPECT_EQ(town.HasUnsavedChanges(), saved == 1) << path;
    }
}

TEST_F(PrefabEditsTest, AnotherMapThatIsSavedOverThemStaysUntilTheUserHasBeenTold) {
    CMapDoc town(0, &m_Host), other(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && other.LoadMapFile("maps/other.kmap"));
    CMapPrefab* prefab = &Place(town, "maps/room.kmap");
    MoveLamp(town, *prefab, 2);
    LogCapture log;
    // This map's lamp is at 1 too, so a 1 on disk below means that the town's edit hasn't been
    // written over it.
    ASSERT_TRUE(other.SaveMapFile("maps/room.kmap"));
    EXPECT_NE(log.text.find("maps/town.kmap"), log.text.npos) << "says where they are: " << log.text;
    // The first attempt fails and changes neither side: 2 in memory, 1 on disk. The second one
    // goes through and replaces the file.
    EXPECT_FALSE(town.SaveMapFile());
    EXPECT_EQ(LampAt(*prefab), 2);
    EXPECT_EQ(LampOnDisk(), 1);
    ASSERT_TRUE(town.SaveMapFile());
    EXPECT_EQ(LampOnDisk(), 2);
}

TEST_F(PrefabEditsTest, MapsThatNobodyShowsFollowMovedFiles) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab* prefab = &Place(town, "maps/room.kmap");
    MoveLamp(town, *prefab, 2);
    // No prefab shows the room any more, but its unsaved edit keeps it among the unsaved maps,
    // where the next lines find it.
    Do([&] { town.DeleteNode(prefab); });
    // Kept in a variable because the iterator found below points into it.
    const auto unsaved = g_pMapFileManager->GetUnsavedMaps();
    const auto room =
        std::ranges::find_if(unsaved, [](const auto& map) { return map.path.ends_with("maps/room.kmap"); });
    ASSERT_NE(room, unsaved.end());
    CMapVariableSet& variables = *room->root->m_Variables;
    Do([&] { variables.AddVariable("model", "resource:kmdl", "models/lamp.kmdl"); });
    // The move has to be remembered before open maps are told to follow it. It is forgotten at the
    // end so that it can't affect a later test.
    RememberMovedResource("models/lamp.kmdl", "models/moved.kmdl");
    LetOpenMapsFollowMovedResources();
    EXPECT_STREQ(variables.GetVariableValue("model"), "models/moved.kmdl");
    ForgetMovedResources();
}

// For its file, or for another value, a map gets its own values for a moment, and a prefab in it would show another
// map.
TEST_F(PrefabEditsTest, TheMapThatAVariableChoosesStaysWhileTheOneAroundItIsSavedOrCopied) {
    CMapDoc town(0, &m_Host);
    {
        const CDisableUndo disableUndo;
        CMapDoc hall;
        ASSERT_TRUE(hall.LoadMapFile("maps/hall.kmap") && town.NewMap("maps/town.kmap"));
        hall.GetRootElement()->m_Variables->AddVariable("size", "float", "3");
        hall.GetRootElement()->m_Variables->AddVariable("which", "resource", "maps/room.kmap");
        // By itself the hall shows the room, as its variable says. The town's prefab overrides
        // that variable below, so there the same inner prefab shows the other map.
        hall.GetWorld()->GetChildNodes()[0]->BindVariable("Map File", "which");
        ASSERT_TRUE(hall.SaveMapFile());
    }
    CMapPrefab* hall = nullptr;
    Do([&] {
        hall = &Place(town, "maps/hall.kmap");
        hall->SetVariableOverride("size", "8");
        hall->SetVariableOverride("which", "maps/other.kmap");
    });
    town.GetEditScopes().SetScopes(FindRoom(*hall));
    // Compared by address later on: a map that was swapped for a moment and loaded again would be
    // a different world, even with the same content.
    const CMapWorld* shown = town.GetActiveWorld();
    const LogCapture log;
    for (const float x : {2.0f, 3.0f}) {
        Do([&] { town.GetActiveWorld()->FindNodeByName("lamp")->SetOrigin({x, 0, 0}); });
        // Loads the hall with its own values while the town shows it with others. Here the inner
        // prefab must lead to the room, with its lamp at 1, and the town's active world must not
        // change.
        CMapDoc tool(MAPDOC_NOT_INTERACTIVE);
        ASSERT_TRUE(tool.LoadMapFile("maps/hall.kmap"));
        EXPECT_EQ(LampAt(*tool.GetWorld()->GetAllChildrenOfType<CMapPrefab>()[0]), 1);
        EXPECT_EQ(town.GetActiveWorld(), shown);
        // Changes the hall itself, so that saving the town has to write the hall too, and not just
        // the map inside it.
        Do([&] { hall->GetTargetWorld()->GetChildNodes()[0]->SetOrigin({0, 0, x}); });
        ASSERT_TRUE(town.SaveMapFile());
        EXPECT_EQ(town.GetActiveWorld(), shown);
        // The edit belongs in the map that the override chose. The room, which the hall's own
        // value names, stays at 1.
        EXPECT_EQ(LampOnDisk("maps/other.kmap"), x);
        EXPECT_EQ(LampOnDisk(), 1);
    }
    Do([&] { hall->RemoveVariableOverride("size"); });
    // Five steps: the removed override, and two edits in each of the two passes. That puts the
    // lamp back at 1, in the same world as before.
    for (int i = 0; i < 5; ++i) g_pDataModel->Undo();
    EXPECT_EQ(town.GetActiveWorld(), shown);
    EXPECT_EQ(LampAt(shown), 1);
    EXPECT_EQ(log.text, "");
}

// --- Values that a prefab gives to variables --------------------------------------------------------------

// The lamps "a" and "b", and a button that switches "b" on. The prefab makes "a" larger, and calls it by the other's
// name in the game.
struct PrefabValuesTest : PrefabEditsTest {
    PrefabValuesTest() {
        {
            const CDisableUndo disableUndo;
            CMapDoc room;
            EXPECT_TRUE(room.LoadMapFile("maps/room.kmap"));
            CMapVariableSet& variables = *room.GetRootElement()->m_Variables;
            variables.AddVariable("name", "target_source", "a");
            variables.AddVariable("size", "float", "3");
            // These join the plain "lamp" node, which stays the room's first child and isn't part
            // of the descriptions.
            for (const char* name : {"a", "b", "button"}) MakeLamp(room, name)->SetTargetName(name);
            FindLamp(*room.GetWorld(), "a")->BindVariable("targetname", "name");
            FindLamp(*room.GetWorld(), "a")->BindVariable("radius", "size");
            FindLamp(*room.GetWorld(), "button")
                ->AddConnection({.outputName = "OnTurnedOn", .targetName = "b", .inputName = "TurnOn"});
            EXPECT_TRUE(room.SaveMapFile());
        }
        EXPECT_TRUE(m_Town.NewMap("maps/town.kmap"));
        Do([&] {
            m_pPrefab = &Place(m_Town, "maps/room.kmap");
            // In the editor the lamp is still called "a"; the given name shows only once the
            // prefab is collapsed. The size shows at once, as radius 8.
            m_pPrefab->SetVariableOverride("name", "b");
            m_pPrefab->SetVariableOverride("size", "8");
        });
    }
    static CMapGameDataNode* MakeLamp(CMapDoc& map, const char* name) {
        auto* lamp = map.CreateNode<CMapGameDataNode>(name);
        lamp->SetGameClassName("light_lamp");
        lamp->SetKeyValue("radius", "1");
        return lamp;
    }
    static CMapGameDataNode* FindLamp(const CMapWorld& world, const char* name) {
        return static_cast<CMapGameDataNode*>(world.FindNodeByName(name));
    }
    static std::string Describe(const CMapWorld& world) {
        std::string text;
        // Gives, for example, "a 3; b 1; button 1 -> b; ": name, radius and the targets of
        // connections. A lamp without a target name begins with the space alone.
        for (const CMapGameDataNode* lamp : world.GetAllChildrenOfType<CMapGameDataNode>()) {
            text += std::string(lamp->GetTargetName()) + " " + lamp->GetKeyValue("radius");
            for (const CDmeConnectionData* connection : lamp->GetConnections())
                text += std::string(" -> ") + connection->m_TargetName.Get().String();
            text += "; ";
        }
        return text;
    }
    std::string ReadRoom() {
        CMapDoc room(MAPDOC_NOT_INTERACTIVE);
        // Read under another name for the same reason as in LampOnDisk. No prefab is around it
        // there, so the variables have the room's own values.
        m_Workspace.Write("content/village/maps/read.kmap", m_Workspace.Read("content/village/maps/room.kmap"));
        return room.LoadMapFile("maps/read.kmap") ? Describe(*room.GetWorld()) : "";
    }
    CMapDoc m_Town{0, &m_Host};
    CMapPrefab* m_pPrefab = nullptr;
};

// Each row edits the room while the prefab's values are applied to it, and says what its file must
// then hold: the room's own values, never the 8 or the second "b".
TEST_F(PrefabValuesTest, StayOutOfTheMap) {
    struct Row_t {
        const char *name, *wanted;
        void (*act)(CMapWorld& room, CMapPrefab& prefab);
    };
    static constexpr Row_t kRows[] = {
        {"deleted",
         "a 3; b 1; button 1 -> b; ",
         [](CMapWorld&, CMapPrefab& prefab) { prefab.GetMapDoc()->DeleteNode(&prefab); }},
        {"collapsed",
         "a 3; b 1; button 1 -> b; ",
         [](CMapWorld&, CMapPrefab& prefab) {
             // Collapsing is where the prefab's values become real: "a" turns into "b" with radius
             // 8. The room's own names get a prefix, which keeps its "b" apart, and the button's
             // connection follows to "2_b".
             EXPECT_EQ(Describe(*prefab.CollapseToGroup()->GetOwningWorld()), "b 8; 2_b 1; 2_button 1 -> 2_b; ");
         }},
        {"renamed",
         "a 3; z 1; button 1 -> z; ",
         [](CMapWorld& room, CMapPrefab&) { room.RenameEntity(*FindLamp(room, "b"), "z"); }},
        {"copied",
         "a 3; b 1; button 1 -> b; button 1 -> b; ",
         [](CMapWorld& room, CMapPrefab&) {
             CMapNode* button = FindLamp(room, "button");
             room.GetMapDoc()->CloneObjects({&button, 1});
         }},
        {"another value",
         "c 4; b 1; button 1 -> b; ",
         [](CMapWorld& room, CMapPrefab&) {
             // Changes the room's own values under the prefab's. The file gets "c 4", although the
             // prefab still gives "b" and 8.
             room.GetRootElement()->m_Variables->SetVariableValue("name", "c");
             room.GetRootElement()->m_Variables->SetVariableValue("size", "4");
         }},
        {"variables removed",
         "a 3; b 1; button 1 -> b; ",
         [](CMapWorld& room, CMapPrefab&) {
             // Without variable or binding, the lamp has to keep the room's last values, "a" and
             // 3, and not those that the prefab gave it. The next row checks the same for
             // bindings.
             room.GetRootElement()->m_Variables->RemoveVariable("name", true);
             room.GetRootElement()->m_Variables->RemoveVariable("size", false);
         }},
        {"bindings removed",
         "a 3; b 1; button 1 -> b; ",
         [](CMapWorld& room, CMapPrefab&) {
             for (const char* variable : {"name", "size"}) FindLamp(room, "a")->RemoveVariableBinding(variable);
         }},
        {"a further variable",
         "a 3; b 7; button 1 -> b; ",
         [](CMapWorld& room, CMapPrefab&) {
             // Bound before the variable exists. When it is added, the prefab's kept 9 applies to
             // it, but the file must get the room's 7.
             FindLamp(room, "b")->BindVariable("radius", "other");
             room.GetRootElement()->m_Variables->AddVariable("other", "float", "7");
         }},
    };
    m_pPrefab->GetTargetRoot()->m_Variables->AddVariable("other", "float", "1"); // a value for it is kept
    Do([&] { m_pPrefab->SetVariableOverride("other", "9"); });
    m_pPrefab->GetTargetRoot()->m_Variables->RemoveVariable("other", false);
    for (const bool isOpen : {true, false})
        for (const auto& [name, wanted, act] : kRows) {
            if (!isOpen && name == std::string("copied")) continue; // as it is seen
            SCOPED_TRACE(std::string(name) + (isOpen ? "" : " while it is closed"));
            const std::string before = Describe(*m_pPrefab->GetTargetWorld());
            EXPECT_EQ(before, "a 8; b 1; button 1 -> b; ");
            if (isOpen) m_Town.GetEditScopes().SetScopes({m_pPrefab});
            const int steps = g_pDataModel->GetUndoRecordCount();
            Do([&] {
                // Deleting or collapsing the prefab doesn't edit the room, so this move gives it
                // something to save in every row.
                m_pPrefab->GetTargetWorld()->GetChildNodes()[0]->SetOrigin({5, 0, 0});
                act(*m_pPrefab->GetTargetWorld(), *m_pPrefab);
            });
            // A prefab that was deleted or collapsed belongs to no document at this point, so the
            // scopes are cleared only if it is still there.
            if (m_pPrefab->GetMapDoc()) m_Town.GetEditScopes().SetScopes({});
            ASSERT_TRUE(m_Town.SaveMapFile());
            EXPECT_EQ(ReadRoom(), wanted);
            while (g_pDataModel->GetUndoRecordCount() > steps) g_pDataModel->Undo();
            m_Town.GetEditScopes().SetScopes({});
            // Undo must restore both sides: the prefab's values where the room is shown, and after
            // another save the room's own values in the file.
            EXPECT_EQ(Describe(*m_pPrefab->GetTargetWorld()), before) << "undone";
            ASSERT_TRUE(m_Town.SaveMapFile());
            EXPECT_EQ(ReadRoom(), "a 3; b 1; button 1 -> b; ") << "undone";
        }
}

TEST_F(PrefabValuesTest, WhatComesFromAnotherMapTakesThemUntilThatIsUndone) {
    CMapGameDataNode* lamp = nullptr;
    Do([&] {
        lamp = MakeLamp(m_Town, "lamp2");
        lamp->SetKeyValue("radius", "6");
        // The town has no such variable, so the lamp keeps its 6 until it gets into the room.
        lamp->BindVariable("radius", "size");
    });
    Do([&] { ASSERT_TRUE(m_pPrefab->AddChild(lamp)); });
    EXPECT_STREQ(lamp->GetKeyValue("radius"), "8");
    ASSERT_TRUE(m_Town.SaveMapFile());
    // The new lamp has no target name, hence the two spaces before its 3. The file gets the room's
    // value, neither the 8 shown nor the 6 it came with.
    EXPECT_EQ(ReadRoom(), "a 3; b 1; button 1 -> b;  3; ");
    g_pDataModel->Undo();
    EXPECT_STREQ(lamp->GetKeyValue("radius"), "6");

    // So do copies.
    CMapNode* source = lamp;
    CMapDoc room(0, &m_Host);
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    m_Town.GetEditScopes().SetScopes({m_pPrefab});
    for (const auto& [map, radius] : {std::pair(&room, "3"), std::pair(&m_Town, "8")}) {
        CMapNode* copy = nullptr;
        map->Activate();
        // The active world is the room in both cases: opened by itself, where size is 3, or inside
        // the town's prefab, where it is 8. The file is the same either way.
        Do([&] { copy = map->CloneObjects({&source, 1}, map->GetActiveWorld())[0]; });
        EXPECT_STREQ(static_cast<CMapGameDataNode*>(copy)->GetKeyValue("radius"), radius);
        ASSERT_TRUE(map->SaveMapFile());
        EXPECT_EQ(ReadRoom(), "a 3; b 1; button 1 -> b;  3; ");
        // Undone and saved again, so the second pass starts from a room without the copy.
        g_pDataModel->Undo();
        ASSERT_TRUE(map->SaveMapFile());
    }
    m_Town.GetEditScopes().SetScopes({});

    // The other way, too.
    Do([&] { ASSERT_TRUE(m_Town.GetWorld()->AddChild(FindLamp(*m_pPrefab->GetTargetWorld(), "a"))); });
    EXPECT_STREQ(FindLamp(*m_Town.GetWorld(), "a")->GetKeyValue("radius"), "8");
    g_pDataModel->Undo();
    g_pDataModel->Redo();
    EXPECT_STREQ(FindLamp(*m_Town.GetWorld(), "a")->GetKeyValue("radius"), "8");
    ASSERT_TRUE(m_Town.SaveMapFile());
    EXPECT_EQ(ReadRoom(), "b 1; button 1 -> b; ");
    g_pDataModel->Undo();
    ASSERT_TRUE(m_Town.SaveMapFile());
    EXPECT_EQ(ReadRoom(), "a 3; b 1; button 1 -> b; ");
}

TEST_F(PrefabValuesTest, ReachANestedPrefabWhoseMapIsNotLoaded) {
    {
        const CDisableUndo disableUndo;
        CMapDoc hall;
        ASSERT_TRUE(hall.LoadMapFile("maps/hall.kmap"));
        hall.GetRootElement()->m_Variables->AddVariable("size", "float", "3");
        // Passes the value on: the town's prefab gives the hall 8, and the hall gives it to the
        // room inside. By itself the hall would give 3.
        hall.GetWorld()->GetChildNodes()[0]->BindVariable("size", "size");
        ASSERT_TRUE(hall.SaveMapFile());
    }
    Do([&] { m_pPrefab->SetTargetMapPath("maps/hall.kmap"); });
    auto& inner = static_cast<CMapPrefab&>(FindRoom(*m_pPrefab).back()->GetScopeNode());
    EXPECT_EQ(Describe(*inner.GetTargetWorld()), "a 8; b 1; button 1 -> b; ");
    // While the inner map isn't loaded, the value exists only as an override on the inner prefab.
    // It must still be 8 in memory and 3 in the hall's file, and reach the lamp once the map is
    // loaded again.
    for (const bool isLoaded : {false, true}) {
        Do([&] { inner.SetLoadIfNested(isLoaded); });
        ASSERT_TRUE(m_Town.SaveMapFile());
        m_Workspace.Write("content/village/maps/read.kmap", m_Workspace.Read("content/village/maps/hall.kmap"));
        // Opened without prefabs, since only the override stored in the hall's file matters here.
        CMapDoc hall(MAPDOC_NO_PREFABS);
        ASSERT_TRUE(hall.LoadMapFile("maps/read.kmap"));
        EXPECT_STREQ(hall.GetWorld()->GetAllChildrenOfType<CMapPrefab>()[0]->GetVariableOverride("size"), "3");
        EXPECT_STREQ(inner.GetVariableOverride("size"), "8");
    }
    EXPECT_EQ(Describe(*inner.GetTargetWorld()), "a 8; b 1; button 1 -> b; ");
}

TEST_F(PrefabValuesTest, ChoicesCountMoreThanSingleValues) {
    const CUndoScope undo("Test");
    CMapVariableSet& variables = *m_pPrefab->GetTargetRoot()->m_Variables;
    const auto symbol = [](const char* text) { return g_pDataModel->GetSymbol(text); };
    auto* group = g_pDataModel->CreateElement<CMapVariableChoiceGroup>("look", variables.GetFileId());
    // The group sets one variable, so each choice below has one value for it.
    group->m_ChoiceVariables.AddToTail(symbol("size"));
    for (const char* size : {"4", "9"}) {
        auto* choice = g_pDataModel->CreateElement<CMapVariableChoice>(size, variables.GetFileId());
        choice->m_ChoiceValues.AddToTail(symbol(size));
        group->m_Choices.AddToTail(choice->GetHandle());
    }
    variables.m_ChoiceGroups.AddToTail(group->GetHandle());
    // A variable of this type without a group of its name has nothing to choose from, so its
    // property must not be limited to choices.
    variables.AddVariable("unused", "choices", "");
    m_pPrefab->RemoveVariableOverride("size");
    // The single value is set last and still loses: the choice gives 9, so the radius isn't 5.
    for (const auto& [name, value] : {std::pair("look", "9"), std::pair("size", "5")})
        EXPECT_TRUE(m_pPrefab->SetPropertyValue(name, value));
    EXPECT_STREQ(FindLamp(*m_pPrefab->GetTargetWorld(), "a")->GetKeyValue("radius"), "9");
    for (const auto& [name, count] : {std::pair("look", 2), std::pair("unused", 0)}) {
        MapPropertyInfo_t info;
        EXPECT_TRUE(m_pPrefab->GetPropertyInfo(name, info));
        EXPECT_EQ(info.choiceCount, count);
        EXPECT_EQ(info.constraint == MapPropertyInfo_t::CHOICES, count > 0);
    }

    // What no variable has any longer, no prefab can choose.
    variables.RemoveVariable("size", false);
    EXPECT_TRUE(m_pPrefab->SetPropertyValue("look", "4"));
    CMapGameDataNode* lamp = FindLamp(*m_pPrefab->GetTargetWorld(), "a");
    EXPECT_STREQ(lamp->GetKeyValue("radius"), "3");
    EXPECT_TRUE(m_Town.GetWorld()->AddChild(lamp));
    EXPECT_STREQ(lamp->GetKeyValue("radius"), "3");
}

} // namespace
