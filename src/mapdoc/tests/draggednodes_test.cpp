// What goes from one map into another, and back with undo, is in one place.

#include "prefabedits.h"

namespace {

struct DraggedNodesTest : PrefabEditsTest {
    // Lists the x of each chair among the direct children, relative to the origin of the world and
    // cut to an integer, each followed by a space. A chair at 105 in a world at 100 gives "5 ",
    // and no chair gives an empty text.
    static std::string FindChairs(const CMapWorld& world) {
        std::string places;
        for (const CMapNode* node : world.GetChildNodes())
            if (TextView(node->GetName()).starts_with("chair"))
                places += std::to_string(int(node->GetOrigin().x - world.GetOrigin().x)) + " ";
        return places;
    }
};

// Steps of two maps lead there.
TEST_F(DraggedNodesTest, ANodeIsOnceAmongTheChildrenOfItsMap) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab& room = Place(town, "maps/room.kmap");
    town.Activate();
    // The scope decides whose steps are undone: the drag below belongs to the room, the grouping
    // after it to the town.
    town.GetEditScopes().SetScopes({&room});
    CMapNode* lamp = room.GetTargetWorld()->FindNodeByName("lamp");
    Do([&] { ASSERT_TRUE(town.GetWorld()->AddChild(lamp)); });
    town.GetEditScopes().SetScopes({});
    Do([&] { town.CreateNode<CMapNode>("group")->AddChild(lamp); });
    town.GetEditScopes().SetScopes({&room});
    g_pDataModel->Undo();
    // This puts the lamp straight into the town's world, though the town's own step still has it
    // in the group. Undoing the grouping then leads to the same place a second time.
    g_pDataModel->Redo();
    town.GetEditScopes().SetScopes({});
    g_pDataModel->Undo();
    // The comparison is exact: the group is gone, and the lamp is there once, after the room.
    EXPECT_EQ(town.GetWorld()->GetChildNodes(), (CUtlVector<CMapNode*>{&room, lamp}));
}

// A step puts a chair into a closed prefab. Before that is done again, the room has become another one.
TEST_F(DraggedNodesTest, RedoPutsThemIntoTheNewestMap) {
    for (const bool isMadeInTheSameStep : {false, true})
        for (const bool isUndoneMeanwhile : {false, true}) {
            SCOPED_TRACE(std::string(isMadeInTheSameStep ? "made in the same step" : "made before") +
                         (isUndoneMeanwhile ? ", undone meanwhile" : ""));
            CMapDoc town(0, &m_Host), room(0, &m_Host);
            // The room is open as a document of its own besides being shown in the town, so it can
            // be edited between the undo and the redo of the town's step.
            ASSERT_TRUE(town.NewMap("maps/town.kmap") && room.LoadMapFile("maps/room.kmap"));
            CMapPrefab& prefab = Place(town, "maps/room.kmap");
            CMapNode* chair = nullptr;
            // Kept as a function, since the chair is made either in a step of its own or in the
            // one that drags it.
            const auto make = [&] { (chair = town.CreateNode<CMapNode>("chair"))->SetOrigin({105, 0, 0}); };
            town.Activate();
            // With the prefab at 100, the chair at 105 has to arrive at 5 in the room, so a
            // missing conversion between the two spaces would show.
            Do([&] { prefab.SetOrigin({100, 0, 0}); });
            if (!isMadeInTheSameStep) Do(make);
            Do([&] {
                if (isMadeInTheSameStep) make();
                ASSERT_TRUE(prefab.AddChild(chair));
            });
            // Each round adds another table to the room, so each redo meets a room that differs
            // from the one before.
            for (int i = 0; i < 3; ++i) {
                if (isUndoneMeanwhile) g_pDataModel->Undo();
                room.Activate();
                Do([&] { room.CreateNode<CMapNode>("table"); });
                // The room's step is the latest one made, so the town has to be active again for
                // the undo to reach the drag.
                town.Activate();
                if (!isUndoneMeanwhile) g_pDataModel->Undo();
                // If the chair was made in the same step, undo takes its creation back too, and
                // the town has none.
                EXPECT_EQ(FindChairs(*town.GetWorld()), isMadeInTheSameStep ? "" : "105 ");
                EXPECT_EQ(FindChairs(*prefab.GetTargetWorld()) + FindChairs(*room.GetWorld()), "");
                g_pDataModel->Redo();
                EXPECT_EQ(FindChairs(*town.GetWorld()), "");
                EXPECT_EQ(FindChairs(*prefab.GetTargetWorld()), "5 ");
                // The open document and the prefab in the town have to agree after the redo.
                EXPECT_EQ(FindChairs(*room.GetWorld()), "5 ");
            }
        }
}

// A lamp is dragged out of a room into the hall around it. Before that is done again, this hall is deleted.
TEST_F(DraggedNodesTest, StayInTheirMapWhenTheOneAroundItHasGone) {
    for (const bool isThereAnotherHall : {false, true}) {
        CMapDoc town(0, &m_Host);
        ASSERT_TRUE(town.NewMap("maps/town.kmap"));
        // The hall has a room inside it, and the same room map is also placed in the town
        // directly. That second way in stays when the hall is deleted.
        CMapPrefab &hall = Place(town, "maps/hall.kmap"), &room = Place(town, "maps/room.kmap"), *other = nullptr;
        if (isThereAnotherHall) other = &Place(town, "maps/hall.kmap");
        town.Activate();
        town.GetEditScopes().SetScopes(FindRoom(hall));
        // The active world is that of the room inside the hall, so this moves the lamp one map
        // outwards.
        Do([&] { ASSERT_TRUE(hall.GetTargetWorld()->AddChild(town.GetActiveWorld()->FindNodeByName("lamp"))); });
        g_pDataModel->Undo();
        town.GetEditScopes().SetScopes({});
        Do([&] { town.DeleteNode(&hall); });
        // The step can be reached through this room as well, because both prefabs show the same
        // map.
        town.GetEditScopes().SetScopes({&room});
        for (int i = 0; i < 2; ++i) {
            g_pDataModel->Redo();
            // Redo needs a hall to put the lamp into. With another one it goes there, else it has
            // to stay in the room and not vanish.
            EXPECT_EQ(room.GetTargetWorld()->FindNodeByName("lamp") != nullptr, !isThereAnotherHall);
            EXPECT_EQ(other && other->GetTargetWorld()->FindNodeByName("lamp"), isThereAnotherHall);
            g_pDataModel->Undo();
            EXPECT_TRUE(room.GetTargetWorld()->FindNodeByName("lamp"));
            EXPECT_FALSE(other && other->GetTargetWorld()->FindNodeByName("lamp"));
        }
        // Two rounds of redo and undo must not leave a second lamp behind.
        EXPECT_EQ(room.GetTargetWorld()->GetChildNodes().Count(), 1);
    }
}

// By the time when the drag out of the room is undone, the town doesn't show the hall any more.
TEST_F(DraggedNodesTest, LeaveAMapThatIsNotShownNow) {
    for (const bool isSavedBefore : {false, true}) {
        CMapDoc town(0, &m_Host);
        ASSERT_TRUE(town.NewMap("maps/town.kmap"));
        CMapPrefab &hall = Place(town, "maps/hall.kmap"), &room = Place(town, "maps/room.kmap");
        town.Activate();
        town.GetEditScopes().SetScopes(FindRoom(hall));
        Do([&] { ASSERT_TRUE(hall.GetTargetWorld()->AddChild(town.GetActiveWorld()->FindNodeByName("lamp"))); });
        town.GetEditScopes().SetScopes({});
        Do([&] { town.DeleteNode(&hall); });
        if (isSavedBefore) {
            // Saving the town also writes the hall that it no longer shows, with the lamp in it.
            // The undo below then has to change a file already written.
            ASSERT_TRUE(town.SaveMapFile());
            EXPECT_EQ(LampOnDisk("maps/hall.kmap"), 1);
        }
        town.GetEditScopes().SetScopes({&room});
        g_pDataModel->Undo();
        // The undo changes the hall and the room, not what the town itself holds, yet the town has
        // to know that there is something to save.
        EXPECT_TRUE(town.HasUnsavedChanges());
        ASSERT_TRUE(town.SaveMapFile());
        // Checked on disk, as no prefab shows the hall now. If only the room were written, the
        // lamp would be in both files.
        EXPECT_EQ(LampOnDisk("maps/hall.kmap"), 0);
        EXPECT_EQ(LampOnDisk("maps/room.kmap"), 1);
    }
}

// Else a chair would go from the room, since it was deleted in the town once.
TEST_F(DraggedNodesTest, WhatWasUndoneInTheirOldMapIsOver) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab& room = Place(town, "maps/room.kmap");
    town.Activate();
    CMapNode* chair = nullptr;
    Do([&] { chair = town.CreateNode<CMapNode>("chair"); });
    Do([&] { town.DeleteNode(chair); });
    // This leaves the deletion as a step that the town could do again.
    g_pDataModel->Undo();
    town.GetEditScopes().SetScopes({&room});
    // The chair changes its map here, in a step of the room. The town's redo after it must not
    // touch the chair.
    Do([&] { ASSERT_TRUE(room.GetTargetWorld()->AddChild(chair)); });
    town.GetEditScopes().SetScopes({});
    g_pDataModel->Redo();
    EXPECT_EQ(FindChairs(*room.GetTargetWorld()), "0 ");
}

// The tree into which it was put went with a copy of the prefab, whose creation is undone.
TEST_F(DraggedNodesTest, UndoTakesThemOutOfAllPrefabs) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab &prefab = Place(town, "maps/room.kmap"), *copy = nullptr;
    town.Activate();
    CMapNode* chair = nullptr;
    Do([&] { chair = town.CreateNode<CMapNode>("chair"); });
    Do([&] { ASSERT_TRUE(prefab.AddChild(chair)); });
    // The copy is made after the chair was dragged in, and the table then goes into the room
    // through the copy.
    Do([&] { copy = &Place(town, "maps/room.kmap"); });
    Do([&] { ASSERT_TRUE(copy->AddChild(town.CreateNode<CMapNode>("table"))); });
    for (int i = 0; i < 2; ++i) {
        // Three steps back undo the table, the copy and the drag. The making of the chair stays,
        // so it stands in the town at 0 again.
        for (int step = 0; step < 3; ++step) g_pDataModel->Undo();
        EXPECT_EQ(FindChairs(*town.GetWorld()), "0 ");
        EXPECT_EQ(FindChairs(*prefab.GetTargetWorld()), "");
        for (int step = 0; step < 3; ++step) g_pDataModel->Redo();
        EXPECT_EQ(FindChairs(*town.GetWorld()), "");
        // Both prefabs have to show both nodes, whichever of them was used for the drag.
        for (const CMapPrefab* shown : {&prefab, copy}) {
            EXPECT_EQ(FindChairs(*shown->GetTargetWorld()), "0 ");
            EXPECT_TRUE(shown->GetTargetWorld()->FindNodeByName("table"));
        }
    }
}

} // namespace
