// Nobody goes on with an old map, and nothing newer is replaced without a word.

#include "mapdoc/openmaps.h"
#include "mapdoc/usermessages.h"
#include "prefabedits.h"

#include <filesystem>

namespace {

// Opens the same maps in several documents and as prefabs, changes them there or on disk, and
// checks which version each one shows and which one is saved. The x coordinate of a lamp tells the
// versions apart: LampAt reads it from what is open, LampOnDisk from the file, and WriteRoom
// changes the file behind the documents' backs. A document takes over newer versions when it is
// activated; saving over a newer file is refused once with a message, which lands in m_Messages,
// and works when repeated. The later tests move things between a town and its prefabs and go
// through undo and redo, where the active document and its open scope decide whose steps are taken
// back.
struct NewestMapsTest : PrefabEditsTest {
    NewestMapsTest() {
        SetMapMessageHandler([this](const char* text, uint32_t) { m_Messages.push_back(text); });
    }
    // The handler holds a pointer to this fixture, so it has to be removed before m_Messages is
    // destroyed.
    ~NewestMapsTest() override { SetMapMessageHandler(nullptr); }

    // A version of the room that somebody else has made.
    void WriteRoom(float lampAt) {
        CMapDoc other;
        ASSERT_TRUE(other.LoadMapFile("maps/other.kmap"));
        const CDisableUndo disableUndo;
        other.GetWorld()->FindNodeByName("lamp")->SetOrigin({lampAt, 0, 0});
        ASSERT_TRUE(other.SaveMapFile("maps/written.kmap"));
        // The bytes are copied over the room, so the file changes without any document having
        // saved to this path. That is what makes it look like the work of another program.
        m_Workspace.Write("content/village/maps/room.kmap", m_Workspace.Read("content/village/maps/written.kmap"));
    }
    static void MoveOwnLamp(CMapDoc& room, float x) {
        Do([&] { room.GetWorld()->FindNodeByName("lamp")->SetOrigin({x, 0, 0}); });
    }
    std::vector<std::string> m_Messages;
};

TEST_F(NewestMapsTest, WhatIsOpenInPlaceIsTheNewestWhenItsDocumentIsTurnedTo) {
    for (const char* path : {"maps/room.kmap", "maps/hall.kmap"})
        for (const bool isSaved : {false, true}) {
            SCOPED_TRACE(std::string(path) + (isSaved ? ", saved" : ""));
            CMapDoc town(0, &m_Host), room(0, &m_Host);
            ASSERT_TRUE(town.NewMap("maps/town.kmap") && room.LoadMapFile("maps/room.kmap"));
            MoveOwnLamp(room, 1);
            CMapPrefab* prefab = &Place(town, path);
            town.GetEditScopes().SetScopes(FindRoom(*prefab));
            // FindRoom gives the chain of prefabs down to the room, which is longer by way of the
            // hall. The chain has to stay open although the worlds in it are exchanged.
            const size_t depth = town.GetEditScopes().GetScopes().size();
            // Each side has to show what the other did last: the room shows 1 and moves the lamp
            // to 2, the town takes that and moves it to 3, the room shows 3 and moves it to 4, and
            // the town ends at 5.
            for (const float x : {2.0f, 4.0f}) {
                room.Activate();
                EXPECT_EQ(LampAt(room.GetWorld()), x - 1);
                MoveOwnLamp(room, x);
                if (isSaved) {
                    ASSERT_TRUE(room.SaveMapFile());
                }
                town.Activate();
                EXPECT_EQ(town.GetEditScopes().GetScopes().size(), depth);
                EXPECT_EQ(LampAt(town.GetActiveWorld()), x);
                Do([&] { town.GetActiveWorld()->FindNodeByName("lamp")->SetOrigin({x + 1, 0, 0}); });
                if (isSaved) {
                    ASSERT_TRUE(town.SaveMapFile());
                }
            }
            ASSERT_TRUE(town.SaveMapFile());
            EXPECT_EQ(LampOnDisk(), 5);
            // Everything is saved by now, so the 8 in the file can replace the 5 in memory without
            // a question.
            WriteRoom(8);
            town.Activate();
            EXPECT_EQ(LampAt(town.GetActiveWorld()), 8) << "of another program";
            EXPECT_TRUE(m_Messages.empty()) << m_Messages[0];
        }
}

TEST_F(NewestMapsTest, ClosedPrefabsShowWhatOtherProgramsHaveWrittenWhenTheirDocumentIsTurnedTo) {
    for (const char* path : {"maps/room.kmap", "maps/hall.kmap"}) {
        CMapDoc town(0, &m_Host);
        ASSERT_TRUE(town.NewMap("maps/town.kmap"));
        CMapPrefab* prefab = &Place(town, path);
        // The second round starts from a world that was already exchanged once. The prefab belongs
        // to the town and stays the same while its contents are renewed.
        for (const float x : {7.0f, 8.0f}) {
            WriteRoom(x);
            town.Activate();
            EXPECT_EQ(LampAt(*prefab), x) << path;
        }
    }
}

TEST_F(NewestMapsTest, AllPrefabsOfAMapAreUpToDateWhenTheirDocumentIsTurnedTo) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab *first = &Place(town, "maps/room.kmap"), *second = &Place(town, "maps/room.kmap");
    town.GetEditScopes().SetScopes({first});
    Do([&] { town.GetActiveWorld()->FindNodeByName("lamp")->SetOrigin({3, 0, 0}); });
    // The edit was made through the first prefab; activation has to bring the second one up to
    // date, even though the document was active before and nothing was saved.
    town.Activate();
    EXPECT_EQ(LampAt(*second), 3);
}

TEST_F(NewestMapsTest, WhatIsOpenStaysOpenInTheNewerMapAroundIt) {
    CMapDoc town(0, &m_Host), hall(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && hall.LoadMapFile("maps/hall.kmap"));
    // Skipping worlds keeps the walk out of the contents of prefabs, so this finds the room as it
    // is placed in the active world.
    const auto findRoom = [](CMapDoc& map) {
        return map.GetActiveWorld()->GetAllChildrenOfType<CMapPrefab>(MAPWALK_SKIP_WORLDS)[0];
    };
    Do([&] { findRoom(hall)->SetOrigin({30, 0, 0}); });
    hall.GetEditScopes().SetScopes({findRoom(hall)});
    // The room stands at 30, so 35 in the hall is 35 - 30 = 5 within the room. LampAt and the file
    // have to show this 5 however far the room is moved afterwards.
    Do([&] { hall.GetActiveWorld()->FindNodeByName("lamp")->SetOrigin({35, 0, 0}); });
    CMapPrefab* prefab = &Place(town, "maps/hall.kmap");
    // The hall is opened and closed anew for each move, so the document of the hall falls behind
    // by more than one edit.
    for (const float x : {40.0f, 50.0f}) {
        town.GetEditScopes().SetScopes({prefab});
        Do([&] { findRoom(town)->SetOrigin({x, 0, 0}); });
        town.GetEditScopes().SetScopes({});
    }
    // The hall is replaced by the version in which its room stands at 50, and the scope has to be
    // carried over to the room in that version, together with the lamp at 5.
    hall.Activate();
    ASSERT_EQ(hall.GetEditScopes().GetScopes().size(), 1u);
    EXPECT_EQ(hall.GetActiveWorld()->GetOrigin().x, 50);
    EXPECT_EQ(LampAt(hall.GetActiveWorld()), 5);
    ASSERT_TRUE(hall.SaveMapFile());
    EXPECT_EQ(LampOnDisk(), 5);
    // Another map has nothing to do with the scopes of the last one, so activation must not open
    // them again.
    ASSERT_TRUE(hall.LoadMapFile("maps/other.kmap"));
    hall.Activate();
    EXPECT_TRUE(hall.GetEditScopes().GetScopes().empty());
}

TEST_F(NewestMapsTest, ANewerFileIsReplacedWhenTheUserSavesOnceMore) {
    for (const bool isTown : {false, true}) {
        SCOPED_TRACE(isTown ? "edited in a town" : "edited by itself");
        CMapDoc map(0, &m_Host);
        CMapPrefab* prefab = nullptr;
        if (isTown) {
            ASSERT_TRUE(map.NewMap("maps/town.kmap"));
            prefab = &Place(map, "maps/room.kmap");
            // The edit goes into the room, not into the town, so saving the town has to write the
            // room's file and ask on its behalf.
            MoveLamp(map, *prefab, 2);
        } else {
            ASSERT_TRUE(map.LoadMapFile("maps/room.kmap"));
            MoveOwnLamp(map, 2);
        }
        for (const float x : {7.0f, 8.0f}) { // another version comes after the question
            m_Messages.clear();
            WriteRoom(x);
            // A refusal holds for the version that was found: 7 is refused, then 8 is a new
            // version and is refused as well. A save goes through when no other version has come
            // since the last question.
            EXPECT_FALSE(map.SaveMapFile());
            EXPECT_EQ(LampOnDisk(), x);
            ASSERT_EQ(m_Messages.size(), 1u);
            EXPECT_NE(m_Messages[0].find("maps/room.kmap"), std::string::npos) << m_Messages[0];
            // After a refusal the edit is still waiting, so the user can save again or look at the
            // other version first.
            EXPECT_TRUE(map.HasUnsavedChanges());
        }
        EXPECT_TRUE(map.SaveMapFile());
        EXPECT_EQ(LampOnDisk(), 2);
        EXPECT_FALSE(map.HasUnsavedChanges());

        // A file that is gone isn't newer.
        isTown ? MoveLamp(map, *prefab, 4) : MoveOwnLamp(map, 4);
        // The result of remove also shows that there was a file, so the next save really has to
        // create it.
        ASSERT_TRUE(std::filesystem::remove(m_Workspace.NativePath("content/village/maps/room.kmap")));
        EXPECT_TRUE(map.SaveMapFile());
        EXPECT_EQ(LampOnDisk(), 4);
    }
}

TEST_F(NewestMapsTest, MapsAreSavedAsTheUserWantsThemWhoeverHasWrittenTheFile) {
    // A text file names its encoding in the header at its start. When the word is missing, find
    // gives npos, which is the largest value and so not below 50 either.
    const auto isText = [&] { return m_Workspace.Read("content/village/maps/room.kmap").find("keyvalues2") < 50; };
    const auto rewriteAsText = [&](float lampAt) {
        WriteRoom(lampAt);
        CMapDoc other(MAPDOC_NOT_INTERACTIVE);
        // Without a path the document is saved where it was loaded from, so written.kmap is now
        // the text version that gets copied over the room.
        ASSERT_TRUE(other.LoadMapFile("maps/written.kmap") && other.SaveMapFile(nullptr, MapEncoding::Text));
        m_Workspace.Write("content/village/maps/room.kmap", m_Workspace.Read("content/village/maps/written.kmap"));
    };
    {
        CMapDoc room(0, &m_Host);
        ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
        rewriteAsText(7);
        // The room has no edits of its own, so it takes the 7 from the file instead of asking. The
        // encoding of the other program isn't taken along.
        EXPECT_TRUE(room.SaveMapFile());
        EXPECT_FALSE(isText());
        EXPECT_EQ(LampOnDisk(), 7);
        EXPECT_TRUE(m_Messages.empty());
    }
    CMapDoc town(0, &m_Host); // rooms stay as their files are
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab* prefab = &Place(town, "maps/room.kmap");
    MoveLamp(town, *prefab, 2);
    rewriteAsText(8);
    // Here an edit stands against the foreign 8, so the first save is refused and the second
    // writes the 2, this time as text.
    EXPECT_FALSE(town.SaveMapFile());
    EXPECT_TRUE(town.SaveMapFile());
    EXPECT_TRUE(isText());
    EXPECT_EQ(LampOnDisk(), 2);
}

// By another program, or by a colleague whose changes were fetched: then the file is a new one.
TEST_F(NewestMapsTest, EditsStayWithAMapWhoseFileWasMoved) {
    const std::string old = m_Workspace.NativePath("content/village/maps/room.kmap");
    for (const bool isWrittenAnew : {false, true})
        for (const bool isReplaced : {false, true}) { // by the user, among all resources
            SCOPED_TRACE(std::string(isWrittenAnew ? "anew" : "the same") + (isReplaced ? ", replaced" : ", typed"));
            m_Messages.clear();
            CMapDoc town(0, &m_Host);
            ASSERT_TRUE(town.NewMap("maps/town.kmap"));
            CMapPrefab* prefab = &Place(town, "maps/room.kmap");
            MoveLamp(town, *prefab, 2);
            std::filesystem::rename(old, m_Workspace.NativePath("content/village/maps/kitchen.kmap"));
            // The content is the original one, but the file was written after the map was read, so
            // for the map in memory it is a version that it doesn't know.
            if (isWrittenAnew) m_Workspace.Write("content/village/maps/kitchen.kmap", m_Files[kMaps[0]]);
            Do([&] {
                CMapResourceReplacementTable table;
                table.AddReplacement("maps/room.kmap", "maps/kitchen.kmap");
                // The table reaches the path through all resources of the town, the other branch
                // sets it on the prefab alone. Both have to take the edit along.
                isReplaced ? ProcessMapResources(*town.GetRootElement(), table)
                           : prefab->SetTargetMapPath("maps/kitchen.kmap");
            });
            EXPECT_EQ(LampAt(*prefab), 2);
            CMapDoc kitchen(0, &m_Host);
            ASSERT_TRUE(kitchen.LoadMapFile("maps/kitchen.kmap"));
            // Another document that opens the moved file also gets the edit, so it belongs to the
            // map and not just to the prefab in the town.
            EXPECT_EQ(LampAt(kitchen.GetWorld()), 2);
            // A file that was merely renamed is still the one that was read and can be saved at
            // once. One that was written anew is refused the first time.
            EXPECT_EQ(town.SaveMapFile(), !isWrittenAnew);
            // The bool counts as 0 or 1, so one message is expected in the case that was refused.
            EXPECT_EQ(m_Messages.size(), isWrittenAnew) << "it may have other changes";
            EXPECT_TRUE(town.SaveMapFile());
            EXPECT_EQ(LampOnDisk("maps/kitchen.kmap"), 2);
            EXPECT_FALSE(std::filesystem::exists(old));
            // The maps are let go before the room is restored, or the next case would start with
            // the edits of this one.
            town.ReleaseMapFile();
            m_Workspace.Write(kMaps[0], m_Files[kMaps[0]]);
        }
}

TEST_F(NewestMapsTest, AMovedFileCanBeOpenedInPlaceOfWhatItWas) {
    for (const bool isEditedInTown : {false, true}) { // these edits stay
        CMapDoc town(0, &m_Host), room(0, &m_Host);
        ASSERT_TRUE(town.NewMap("maps/town.kmap") && room.LoadMapFile("maps/room.kmap"));
        CMapPrefab* prefab = nullptr;
        Do([&] { prefab = &Place(town, "maps/room.kmap"); });
        isEditedInTown ? MoveLamp(town, *prefab, 2) : MoveOwnLamp(room, 3);
        std::filesystem::rename(m_Workspace.NativePath(kMaps[0]),
                                m_Workspace.NativePath("content/village/maps/kitchen.kmap"));
        ASSERT_TRUE(room.LoadMapFile("maps/kitchen.kmap"));
        // The town still has the edited room in its prefab, so the file opens with the 2 and as
        // unsaved. The room's own move to 3 is given up with the map it was made in, and the 1 of
        // the file comes back.
        EXPECT_EQ(LampAt(room.GetWorld()), isEditedInTown ? 2 : 1);
        EXPECT_EQ(room.HasUnsavedChanges(), isEditedInTown);
        town.ReleaseMapFile();
        room.ReleaseMapFile();
        std::filesystem::rename(m_Workspace.NativePath("content/village/maps/kitchen.kmap"),
                                m_Workspace.NativePath(kMaps[0]));
    }
}

// The other version shows the room where it is now.
TEST_F(NewestMapsTest, TheUserKnowsWhichMapsWillBeMissingInWhatHeSaves) {
    CMapDoc hall(0, &m_Host);
    ASSERT_TRUE(hall.LoadMapFile("maps/hall.kmap"));
    // Without an edit the hall would just take the newer file when it is saved, and there would be
    // nothing to ask.
    Do([&] { hall.CreateNode<CMapNode>("chair"); });
    std::filesystem::rename(m_Workspace.NativePath(kMaps[0]),
                            m_Workspace.NativePath("content/village/maps/kitchen.kmap"));
    m_Workspace.Write(kMaps[1], m_Workspace.Read("content/village/maps/other.kmap"));
    EXPECT_FALSE(hall.SaveMapFile());
    ASSERT_EQ(m_Messages.size(), 1u);
    // The hall is what gets saved, but the message has to name the room: the hall in memory refers
    // to it by a path at which there is no file any more.
    EXPECT_NE(m_Messages[0].find("maps/room.kmap"), std::string::npos) << m_Messages[0];
}

TEST_F(NewestMapsTest, AnOpenMapCanBeSavedOverADamagedFile) {
    CMapDoc room(0, &m_Host);
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    m_Workspace.Write("content/village/maps/room.kmap", "damaged");
    // The file is newer but can't be loaded, so activation has to leave the open map alone.
    // Otherwise the lamp at 1 would be lost before it can be saved.
    room.Activate();
    EXPECT_FALSE(room.SaveMapFile());
    EXPECT_EQ(m_Messages.size(), 1u);
    EXPECT_TRUE(room.SaveMapFile());
    EXPECT_EQ(LampOnDisk(), 1);
}

TEST_F(NewestMapsTest, AToolIsToldThatItsChangesAreNotSaved) {
    const CDisableUndo disableUndo;
    CMapDoc tool(MAPDOC_NOT_INTERACTIVE);
    ASSERT_TRUE(tool.LoadMapFile("maps/room.kmap"));
    tool.GetWorld()->FindNodeByName("lamp")->SetOrigin({2, 0, 0});
    WriteRoom(7);
    // A tool gets the refusal as the result of the call, so it has to look at that. Calling once
    // more replaces the 7 with the 2, as it does for a user.
    EXPECT_FALSE(tool.SaveMapFile());
    EXPECT_EQ(LampOnDisk(), 7);
    EXPECT_TRUE(tool.SaveMapFile());
    EXPECT_EQ(LampOnDisk(), 2);
}

// Nor does anybody replace edits that his host hasn't let him take yet.
TEST_F(NewestMapsTest, WhoIsBehindNeverSavesAnOldMap) {
    // Declared before the documents that get its address, so it is destroyed after them.
    Host refusing;
    refusing.accepts = false;
    CMapDoc room(0, &refusing), town(0, &m_Host);
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap") && town.NewMap("maps/town.kmap"));
    CMapPrefab* prefab = &Place(town, "maps/room.kmap");
    // The room isn't allowed to follow and keeps showing 1. In the first round the town has saved
    // its 2, in the second its 3 is still unsaved when the room gets saved.
    for (const bool isSaved : {true, false}) {
        MoveLamp(town, *prefab, isSaved ? 2 : 3);
        if (isSaved) {
            ASSERT_TRUE(town.SaveMapFile());
        }
        EXPECT_EQ(LampAt(room.GetWorld()), 1);
        EXPECT_FALSE(room.HasUnsavedChanges());
        // The room has no edits, so saving it must not write its old 1. It writes the newest
        // version instead, which in the second round also saves the town's edit, 3.
        EXPECT_TRUE(room.SaveMapFile());
        EXPECT_EQ(LampOnDisk(), isSaved ? 2 : 3);
        EXPECT_FALSE(town.HasUnsavedChanges());
    }
    EXPECT_TRUE(m_Messages.empty());
    // Now the old version has an edit of its own. The user is told at once, the first save leaves
    // the 3 on disk, and the second puts the 5 in its place, also in the town's prefab.
    MoveOwnLamp(room, 5);
    EXPECT_EQ(m_Messages.size(), 1u) << "an edit of the old map";
    EXPECT_FALSE(room.SaveMapFile());
    EXPECT_EQ(LampOnDisk(), 3);
    EXPECT_TRUE(room.SaveMapFile());
    EXPECT_EQ(LampAt(*prefab), 5);
}

TEST_F(NewestMapsTest, EditsInPlaceGoOnInTheMapThatWasSavedUnderAnotherName) {
    CMapDoc town(0, &m_Host);
    for (const char* path : {"maps/room.kmap", "maps/hall.kmap"}) {
        SCOPED_TRACE(path);
        ASSERT_TRUE(town.NewMap("maps/town.kmap"));
        CMapPrefab* prefab = &Place(town, path);
        MoveLamp(town, *prefab, 2);
        // Loading makes the nodes of the town anew, so the prefab has to be fetched again each
        // time.
        const auto goOn = [&](const char* name) {
            EXPECT_TRUE(town.LoadMapFile(name));
            return town.GetWorld()->GetAllChildrenOfType<CMapPrefab>(MAPWALK_SKIP_WORLDS)[0];
        };
        // This writes the town under its new name and leaves the room's file alone, which still
        // has the 1 afterwards. The edit has to come along when the new file is opened.
        ASSERT_TRUE(town.SaveMapFile("maps/town2.kmap"));
        prefab = goOn("maps/town2.kmap");
        EXPECT_EQ(LampAt(*prefab), 2);
        EXPECT_EQ(LampOnDisk(), 1);
        EXPECT_TRUE(town.HasUnsavedChanges());
        ASSERT_TRUE(town.SaveMapFile());
        EXPECT_EQ(LampOnDisk(), 2);
        EXPECT_FALSE(town.HasUnsavedChanges());

        MoveLamp(town, *prefab, 3);
        ASSERT_TRUE(town.SaveMapFile("maps/town.kmap"));
        // The town now differs from the file that is loaded next, so this counts as giving up the
        // edits. The room falls back from the unsaved 3 to the 2 on disk.
        Do([&] { prefab->SetOrigin({9, 0, 0}); }); // that isn't in the other file
        EXPECT_EQ(LampAt(*goOn("maps/town.kmap")), 2);
        EXPECT_FALSE(town.HasUnsavedChanges());
        town.ReleaseMapFile();
        for (const auto& [file, content] : m_Files) m_Workspace.Write(file, content);
    }
}

TEST_F(NewestMapsTest, WhatWasPutIntoTwoPrefabsOfOneMapIsInOnePlaceAfterUndo) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab* prefabs[2];
    CMapNode* nodes[2];
    Do([&] {
        for (CMapPrefab*& prefab : prefabs) prefab = &Place(town, "maps/room.kmap");
        nodes[0] = town.CreateNode<CMapNode>("chair");
        nodes[1] = town.CreateNode<CMapNode>("table");
    });
    // Lists what is in the town, in the first prefab and in the second, parted by bars. A search
    // in the town doesn't enter its prefabs, so a node that appears twice in the town and a room
    // would show up here.
    const auto describe = [&] {
        std::string text;
        for (const CMapWorld* world : {town.GetWorld(), prefabs[0]->GetTargetWorld(), prefabs[1]->GetTargetWorld()}) {
            for (const char* name : {"chair", "table"})
                if (world->FindNodeByName(name)) text += name + std::string(" ");
            text += "| ";
        }
        return text;
    };
    // The states after zero, one and two moves. Both prefabs show the same map, so what is put
    // into one of them has to appear in the other too.
    const std::string wanted[] = {"chair table | | | ", "table | chair | chair | ", "| chair table | chair table | "};
    for (int i : {0, 1}) Do([&] { ASSERT_TRUE(prefabs[i]->AddChild(nodes[i])); });
    EXPECT_EQ(describe(), wanted[2]);
    for (int i = 0; i < 2; ++i) { // and once more
        for (const int step : {1, 0}) {
            g_pDataModel->Undo();
            EXPECT_EQ(describe(), wanted[step]);
        }
        for (const int step : {1, 2}) {
            g_pDataModel->Redo();
            EXPECT_EQ(describe(), wanted[step]);
        }
    }
    // Takes back the move of the table, so the file of the town has to contain the table, and the
    // chair has to be in the room alone.
    g_pDataModel->Undo();
    ASSERT_TRUE(town.SaveMapFile());
    town.ReleaseMapFile();
    ASSERT_TRUE(town.LoadMapFile("maps/town.kmap"));
    EXPECT_FALSE(town.GetWorld()->FindNodeByName("chair"));
    EXPECT_TRUE(town.GetWorld()->FindNodeByName("table"));
}

TEST_F(NewestMapsTest, UndoOfATownIsNoEditOfWhatItsRoomsAreInElsewhere) {
    CMapDoc room(0, &m_Host), town(0, &m_Host);
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap") && town.NewMap("maps/town.kmap"));
    CMapPrefab& prefab = Place(town, "maps/room.kmap");
    town.Activate();
    Do([&] {
        CMapNode* copied = &prefab;
        town.CloneObjects({&copied, 1});
    });
    Do([&] { ASSERT_TRUE(prefab.AddChild(town.CreateNode<CMapNode>("chair"))); });
    // Takes back the chair and then the copy of the prefab, and repeats both in the order in which
    // they were made. The document of the room has to follow without counting this as edits of its
    // own.
    for (const bool isUndo : {true, true, false, false}) isUndo ? g_pDataModel->Undo() : g_pDataModel->Redo();
    // Saving the town also writes the room, so afterwards the document of the room shows the chair
    // and has nothing left to save.
    ASSERT_TRUE(town.SaveMapFile());
    EXPECT_FALSE(room.HasUnsavedChanges());
    EXPECT_TRUE(room.GetWorld()->FindNodeByName("chair"));
    EXPECT_TRUE(m_Messages.empty()) << m_Messages[0];
}

TEST_F(NewestMapsTest, WhatWasPutIntoAPrefabComesBackAlsoOutOfANewerMap) {
    CMapDoc town(0, &m_Host), other(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && other.NewMap("maps/other_town.kmap"));
    CMapPrefab *prefab = nullptr, *otherPrefab = nullptr;
    CMapNode* chair = nullptr;
    other.Activate();
    otherPrefab = &Place(other, "maps/room.kmap");
    town.Activate();
    Do([&] {
        prefab = &Place(town, "maps/room.kmap");
        prefab->SetOrigin({100, 0, 0});
        chair = town.CreateNode<CMapNode>("chair");
        // The prefab stands at 100, so the chair at 105 has to arrive at 105 - 100 = 5 within the
        // room, and to return to 105 when that is undone.
        chair->SetOrigin({105, 0, 0});
    });
    Do([&] { ASSERT_TRUE(prefab->AddChild(chair)); });
    other.Activate();
    // This makes a newer version of the room after the chair has gone in, so undo in the town has
    // to find the chair in a map other than the one it was put into.
    MoveLamp(other, *otherPrefab, 3);
    town.Activate();
    for (int i = 0; i < 2; ++i) {
        for (const bool isInside : {false, true}) {
            isInside ? g_pDataModel->Redo() : g_pDataModel->Undo();
            const CMapNode *inside = prefab->GetTargetWorld()->FindNodeByName("chair"),
                           *outside = town.GetWorld()->FindNodeByName("chair");
            ASSERT_EQ(inside != nullptr, isInside);
            ASSERT_EQ(outside != nullptr, !isInside);
            EXPECT_EQ((inside ? inside : outside)->GetOrigin().x, isInside ? 5 : 105);
            EXPECT_EQ(otherPrefab->GetTargetWorld()->FindNodeByName("chair") != nullptr, isInside);
            // Undo goes by the document that is active, here the town. The lamp was moved in the
            // other one and has to stay at 3.
            EXPECT_EQ(LampAt(*prefab), 3);
        }
    }
}

TEST_F(NewestMapsTest, WhatComesBackOutOfANewerMapGoesWithItsCreation) {
    CMapDoc town(0, &m_Host), room(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && room.LoadMapFile("maps/room.kmap"));
    CMapPrefab* prefab = nullptr;
    CMapNode* chair = nullptr;
    town.Activate();
    prefab = &Place(town, "maps/room.kmap");
    Do([&] { chair = town.CreateNode<CMapNode>("chair"); });
    Do([&] { ASSERT_TRUE(prefab->AddChild(chair)); });
    // Looks at the beginning of the name, so a second chair under a changed name would be counted
    // too.
    const auto count = [](const CMapWorld& world) {
        return std::ranges::count_if(
            world.GetChildNodes(), [](const CMapNode* node) { return TextView(node->GetName()).starts_with("chair"); });
    };
    for (int i = 0; i < 3; ++i) {
        // The room becomes newer in each round, so the steps of the town are tried on three
        // successive versions.
        room.Activate();
        MoveOwnLamp(room, float(i + 2));
        town.Activate();
        const std::pair<int, int> wanted[] = {{0, 0}, {1, 0}, {0, 1}}; // in the town, in the room
        // The states are a walk along the town's steps: 0 is before the chair was created, 1 has
        // it in the town, 2 in the room. The walk ends at 2, where the next round starts.
        for (const int state : {1, 0, 1, 2, 1, 0, 1, 2}) {
            static int s_nState = 2;
            // std::exchange stores the new state and gives back the last one, so a lower number
            // means undo and a higher one redo. From 2 to 1 is an undo, from 0 to 1 a redo.
            std::exchange(s_nState, state) > state ? g_pDataModel->Undo() : g_pDataModel->Redo();
            EXPECT_EQ(std::pair(int(count(*town.GetWorld())), int(count(*prefab->GetTargetWorld()))), wanted[state]);
        }
    }
}

// Where undo has brought it, it stays, whatever is undone there later.
TEST_F(NewestMapsTest, WhatUndoHasTakenOutOfAPrefabStays) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab* prefab = nullptr;
    Do([&] {
        prefab = &Place(town, "maps/room.kmap");
        for (const char* name : {"chair", "tree"}) town.CreateNode<CMapNode>(name);
    });
    // Puts the chair on a shelf beside it, in whichever world is active, so the same edit can be
    // made in the room and in the town.
    const auto groupChair = [&] {
        CMapNode* chair = town.GetActiveWorld()->FindNodeByName("chair");
        ASSERT_TRUE(chair);
        Do([&] { town.CreateNode<CMapNode>("shelf", chair->GetParent())->AddChild(chair); });
    };
    town.Activate();
    Do([&] { ASSERT_TRUE(prefab->AddChild(town.GetWorld()->FindNodeByName("chair"))); });
    town.GetEditScopes().SetScopes({prefab});
    groupChair();
    town.GetEditScopes().SetScopes({});
    // The prefab is closed, so this takes back the town's last step, the move into the prefab,
    // although the chair stands on a shelf in there by now.
    g_pDataModel->Undo();
    groupChair();
    Do([&] { town.DeleteNode(town.GetWorld()->FindNodeByName("tree")); });
    // Brings back the tree and nothing else. The chair, which is on its new shelf in the town,
    // must not vanish back into the room with it.
    g_pDataModel->Undo();
    EXPECT_TRUE(town.GetWorld()->FindNodeByName("tree"));
    EXPECT_TRUE(town.GetWorld()->FindNodeByName("chair"));
}

// Undo there names it in the prefab once more while it doesn't exist.
TEST_F(NewestMapsTest, WhatWasGroupedInAPrefabIsCreatedAgainWhereItWas) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    town.Activate();
    CMapPrefab& prefab = Place(town, "maps/room.kmap");
    CMapNode* chair = nullptr;
    Do([&] { chair = town.CreateNode<CMapNode>("chair"); });
    Do([&] { ASSERT_TRUE(prefab.AddChild(chair)); });
    town.GetEditScopes().SetScopes({&prefab});
    Do([&] { town.CreateNode<CMapNode>("shelf", chair->GetParent())->AddChild(chair); });
    town.GetEditScopes().SetScopes({});
    // The town has two steps, the creation of the chair and its move into the prefab. After both
    // are undone there is no chair anywhere.
    for (int i = 0; i < 2; ++i) g_pDataModel->Undo();
    town.GetEditScopes().SetScopes({&prefab});
    // The prefab is open, so this undoes the grouping in the room, in which the chair itself is
    // missing at this time.
    g_pDataModel->Undo();
    town.GetEditScopes().SetScopes({});
    // The first redo creates the chair in the town, the second moves it into the prefab. It must
    // not be in there any earlier because the room has named it.
    for (const bool isInside : {false, true}) {
        g_pDataModel->Redo();
        EXPECT_EQ(town.GetWorld()->FindNodeByName("chair") != nullptr, !isInside);
        EXPECT_EQ(prefab.GetTargetWorld()->FindNodeByName("chair") != nullptr, isInside);
    }
}

TEST_F(NewestMapsTest, WhatWasDraggedIntoAnOpenPrefabIsCreatedAgainThere) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    town.Activate();
    CMapPrefab &prefab = Place(town, "maps/room.kmap"), &other = Place(town, "maps/room.kmap");
    CMapNode* chair = nullptr;
    Do([&] { chair = town.CreateNode<CMapNode>("chair"); });
    Do([&] { chair->SetOrigin({7, 0, 0}); });
    town.GetEditScopes().SetScopes({&prefab});
    // The prefab is open, so this step belongs to the room. The town keeps two steps, the creation
    // of the chair and its move to 7.
    Do([&] { ASSERT_TRUE(town.GetActiveWorld()->AddChild(chair)); });
    town.GetEditScopes().SetScopes({});
    for (const bool isThere : {false, true}) {
        ASSERT_TRUE(town.SaveMapFile());
        // Undoing the two steps of the town removes the chair itself, also from the room. Redoing
        // them has to bring it back where it was dragged and not where it was created.
        for (int i = 0; i < 2; ++i) isThere ? g_pDataModel->Redo() : g_pDataModel->Undo();
        EXPECT_FALSE(town.GetWorld()->FindNodeByName("chair"));
        for (const CMapPrefab* one : {&prefab, &other}) { // an edit of their map
            const CMapNode* shown = one->GetTargetWorld()->FindNodeByName("chair");
            ASSERT_EQ(shown != nullptr, isThere);
            if (shown) {
                EXPECT_EQ(shown->GetOrigin().x, 7);
            }
        }
    }
}

TEST_F(NewestMapsTest, WhatIsUngroupedByUndoLeavesThePrefabIntoWhichItsGroupWasDragged) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    town.Activate();
    CMapPrefab &prefab = Place(town, "maps/room.kmap"), &other = Place(town, "maps/room.kmap");
    CMapNode *chair = nullptr, *group = nullptr;
    Do([&] { chair = town.CreateNode<CMapNode>("chair"); });
    Do([&] { group = town.CreateNode<CMapNode>("group"); });
    Do([&] { ASSERT_TRUE(group->AddChild(chair)); });
    town.GetEditScopes().SetScopes({&prefab});
    Do([&] { ASSERT_TRUE(town.GetActiveWorld()->AddChild(group)); });
    town.GetEditScopes().SetScopes({});
    for (const bool isInside : {false, true}) {
        ASSERT_TRUE(town.SaveMapFile());
        // The last step of the town put the chair into the group; the drag belongs to the room.
        // Undo therefore takes the chair out of a group that is in the room by now and puts it
        // back into the town.
        isInside ? g_pDataModel->Redo() : g_pDataModel->Undo();
        EXPECT_EQ(town.GetWorld()->FindNodeByName("chair") != nullptr, !isInside);
        for (const CMapPrefab* one : {&prefab, &other})
            EXPECT_EQ(one->GetTargetWorld()->FindNodeByName("chair") != nullptr, isInside);
        // All was saved just before, so these two were changed by this one step: one map loses the
        // chair and the other gets it.
        EXPECT_EQ(g_pMapFileManager->GetUnsavedMaps().size(), 2u); // this one and the room
    }
}

TEST_F(NewestMapsTest, WhatUndoShowsAgainIsNotEdited) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    town.Activate();
    CMapPrefab& hall = Place(town, "maps/hall.kmap");
    town.GetEditScopes().SetScopes({&hall});
    Do([&] { FindRoom(hall)[1]->GetScopeNode().SetOrigin({30, 0, 0}); });
    town.GetEditScopes().SetScopes({});
    CMapPrefab& second = Place(town, "maps/hall.kmap");
    Do([&] { town.DeleteNode(&second); });
    for (const bool isUndo : {true, true, false}) { // it is there, was never made, and is there with a copy of the map
        // Saved before each step, so whatever is unsaved afterwards was marked by that step alone.
        ASSERT_TRUE(town.SaveMapFile());
        isUndo ? g_pDataModel->Undo() : g_pDataModel->Redo();
        // The steps change which prefabs the town has. The hall in them is as it was saved, so it
        // must not count as edited merely because it is shown again.
        for (const auto& [path, root] : g_pMapFileManager->GetUnsavedMaps())
            EXPECT_TRUE(path.ends_with("/town.kmap")) << path;
    }
    Do([&] { town.DeleteNode(&hall); });
    ASSERT_TRUE(town.SaveMapFile());
    g_pDataModel->Undo();
    EXPECT_EQ(g_pMapFileManager->GetUnsavedMaps().size(), 1u);
}

TEST_F(NewestMapsTest, WhatWasPutIntoAPrefabBeforeItsGroupGoesBackIntoIt) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    town.Activate();
    CMapPrefab &first = Place(town, "maps/room.kmap"), &second = Place(town, "maps/room.kmap");
    CMapNode *chair = nullptr, *group = nullptr;
    Do([&] {
        group = town.CreateNode<CMapNode>("group");
        chair = town.CreateNode<CMapNode>("chair", group);
    });
    Do([&] { ASSERT_TRUE(first.AddChild(chair)); });
    town.GetEditScopes().SetScopes({&second});
    // The chair went into the room by a step of the town, its group follows by a step of the room,
    // so now they are in the same map without belonging together.
    Do([&] { ASSERT_TRUE(town.GetActiveWorld()->AddChild(group)); });
    town.GetEditScopes().SetScopes({});
    // The expected parent also gives the direction. Undo of the town's last step returns the chair
    // to its group, which is in the room, so the chair stays in that map; redo takes it out of the
    // group again.
    for (const char* parent : {"group", ""}) {
        *parent ? g_pDataModel->Undo() : g_pDataModel->Redo();
        for (const CMapPrefab* prefab : {&first, &second}) {
            const CMapNode* shown = prefab->GetTargetWorld()->FindNodeByName("chair");
            ASSERT_TRUE(shown) << parent;
            EXPECT_STREQ(shown->GetParent()->GetName(), parent);
        }
    }
}

TEST_F(NewestMapsTest, WhatWasPutIntoAPrefabBeforeItsGroupIsThereAgainAlsoInANewerMap) {
    CMapDoc town(0, &m_Host), room(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && room.LoadMapFile("maps/room.kmap"));
    town.Activate();
    // A further prefab of the same map, so the room is shown twice while the steps are undone and
    // redone.
    Place(town, "maps/room.kmap");
    CMapPrefab& prefab = Place(town, "maps/room.kmap");
    CMapNode *chair = nullptr, *group = nullptr;
    Do([&] { chair = town.CreateNode<CMapNode>("chair"); });
    Do([&] { (group = town.CreateNode<CMapNode>("group"))->AddChild(chair); });
    Do([&] { ASSERT_TRUE(prefab.AddChild(chair)); });
    room.Activate();
    // The room gets a newer version between the move of the chair and that of its group, so the
    // two are put into different versions of it.
    MoveOwnLamp(room, 5);
    town.Activate();
    town.GetEditScopes().SetScopes({&prefab});
    Do([&] { ASSERT_TRUE(town.GetActiveWorld()->AddChild(group)); });
    town.GetEditScopes().SetScopes({});
    // Goes back over the move into the prefab, the grouping and the creation of the chair, and
    // then forward again. The last redo puts the chair straight into the room, so that is where
    // the file must have it.
    for (const bool isUndo : {true, true, true, false, false, false})
        isUndo ? g_pDataModel->Undo() : g_pDataModel->Redo();
    ASSERT_TRUE(town.SaveMapFile());
    // Both documents let go of their maps, so the room is read from the file and not taken from
    // memory.
    town.ReleaseMapFile();
    room.ReleaseMapFile();
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    const CMapNode* saved = room.GetWorld()->FindNodeByName("chair");
    ASSERT_TRUE(saved);
    EXPECT_EQ(saved->GetParent(), room.GetWorld());
}

TEST_F(NewestMapsTest, WhatWasPutIntoTwoPrefabsInTurnIsNotLostByUndo) {
    CMapDoc town(0, &m_Host), room(0, &m_Host), other(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && room.LoadMapFile("maps/room.kmap") &&
                other.LoadMapFile("maps/other.kmap"));
    town.Activate();
    CMapPrefab* prefabs[2];
    Do([&] {
        prefabs[0] = &Place(town, "maps/room.kmap"), prefabs[1] = &Place(town, "maps/other.kmap");
        town.CreateNode<CMapNode>("tree");
    });
    Do([&] { town.CreateNode<CMapNode>("chair"); });
    const auto putAndTakeBack = [&](int into) {
        Do([&] { ASSERT_TRUE(prefabs[into]->AddChild(town.GetWorld()->FindNodeByName("chair"))); });
        // The map that has just got the chair becomes newer through its own document before the
        // town takes the chair out again.
        CMapDoc& tab = into == 0 ? room : other;
        tab.Activate();
        MoveOwnLamp(tab, 5);
        town.Activate();
        Do([&] { town.DeleteNode(town.GetWorld()->FindNodeByName("tree")); });
        // The first undo brings back the tree, the second fetches the chair from the map. Both are
        // in the town again when the next call needs them.
        for (int i = 0; i < 2; ++i) g_pDataModel->Undo();
        EXPECT_TRUE(town.GetWorld()->FindNodeByName("chair"));
    };
    // The second call moves the chair that the first has brought back, so the same one passes
    // through two maps.
    for (const int into : {0, 1}) putAndTakeBack(into);
    // Both moves are undone by now, so the next step back is the creation of the chair.
    for (const bool isThere : {false, true}) { // with its creation
        isThere ? g_pDataModel->Redo() : g_pDataModel->Undo();
        EXPECT_EQ(town.GetWorld()->FindNodeByName("chair") != nullptr, isThere);
    }
}

TEST_F(NewestMapsTest, NothingIsDraggedFromOnePrefabIntoAnotherOfTheSameMap) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab* prefabs[2];
    Do([&] {
        for (CMapPrefab*& prefab : prefabs) prefab = &Place(town, "maps/room.kmap");
    });
    town.GetEditScopes().SetScopes({prefabs[0]});
    CMapNode* lamp = prefabs[0]->GetTargetWorld()->FindNodeByName("lamp");
    Do([&] { lamp->SetOrigin({7, 0, 0}); });
    // Both prefabs show the same map, so the lamp is already in there. The second way is tried
    // because the first gives false, and after both the lamp must still be there with its move to
    // 7.
    Do([&] { EXPECT_FALSE(prefabs[1]->AddChild(lamp) || prefabs[1]->GetTargetWorld()->AddChild(lamp)); });
    town.GetEditScopes().SetScopes({});
    ASSERT_TRUE(town.SaveMapFile());
    EXPECT_EQ(LampOnDisk(), 7);
    EXPECT_TRUE(m_Messages.empty());
}

TEST_F(NewestMapsTest, WhatWasDraggedOnIntoAnotherMapIsInThatOneAlone) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab *room = nullptr, *hall = nullptr;
    Do([&] { room = &Place(town, "maps/room.kmap"), hall = &Place(town, "maps/hall.kmap"); });
    town.Activate();
    town.GetEditScopes().SetScopes({room});
    CMapNode* lamp = room->GetTargetWorld()->FindNodeByName("lamp");
    // The room is open, so taking the lamp out of it is a step of the room. Putting it into the
    // hall, after the room was closed, is one of the town.
    Do([&] { ASSERT_TRUE(town.GetWorld()->AddChild(lamp)); });
    town.GetEditScopes().SetScopes({});
    Do([&] { ASSERT_TRUE(hall->AddChild(lamp)); });
    town.GetEditScopes().SetScopes({room});
    // By itself this would return the lamp to the room, but it has gone on to the hall since. It
    // has to stay there, or it would be in both maps.
    g_pDataModel->Undo(); // the room's last step
    town.GetEditScopes().SetScopes({});
    ASSERT_TRUE(town.SaveMapFile());
    town.ReleaseMapFile();
    CMapDoc saved;
    ASSERT_TRUE(saved.LoadMapFile("maps/room.kmap"));
    EXPECT_EQ(saved.GetWorld()->m_Children.Count(), 0);
    ASSERT_TRUE(saved.LoadMapFile("maps/hall.kmap"));
    EXPECT_TRUE(saved.GetWorld()->FindNodeByName("lamp"));
}

TEST_F(NewestMapsTest, NothingIsPutInPlaceOfAMissingMap) {
    {
        CMapDoc error;
        // A prefab whose map is missing still has a world to show, so this map is made to see that
        // edits don't end up in its file.
        ASSERT_TRUE(error.NewMap("maps/error.kmap") && error.SaveMapFile());
    }
    const std::string before = m_Workspace.Read("content/village/maps/error.kmap");
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    const CUndoScope undo("Test");
    CMapPrefab& prefab = Place(town, "maps/missing.kmap");
    ASSERT_TRUE(prefab.GetTargetWorld());
    CMapNode* chair = town.CreateNode<CMapNode>("chair");
    // The second part runs because the first is false, so both are checked: the prefab can't be
    // opened, and it takes no children.
    EXPECT_FALSE(prefab.CanOpen() || prefab.AddChild(chair));
    // The scope of such a prefab is refused, so the town stays the active world and new nodes go
    // there.
    town.GetEditScopes().SetScopes({&prefab});
    EXPECT_EQ(town.GetActiveWorld(), town.GetWorld());
    EXPECT_EQ(chair->GetParent(), town.GetWorld());
    ASSERT_TRUE(town.SaveMapFile());
    // Saving the town must not write the map that is shown in place of the missing one.
    EXPECT_EQ(m_Workspace.Read("content/village/maps/error.kmap"), before);
}

} // namespace
