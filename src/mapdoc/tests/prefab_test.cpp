/*
 * Checks prefabs, nodes that show the world of another map file inside of the map they stand in.
 * The fixture writes maps/room.kmap with one lamp, and the tests show that file through prefabs,
 * open it next to them as a document of its own, and edit, save, undo or collapse either side.
 * Much of it is about several trees of one file: which of them gets the edits of another, when a
 * version is kept apart, and what ends up on disk. Saves that would replace somebody else's
 * version are refused once and succeed when repeated, so the order of the save calls matters.
 */
#include "testmap.h"

#include "content/content.h"
#include "iface/assetsystem.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/openmaps.h"

namespace {

// Writes the room before each test: a lamp at x = 1 whose radius is bound to the variable size,
// which is 3 unless a prefab overrides it. The document closes with the constructor, so tests
// begin with the file alone.
struct PrefabTest : MapDocTest {
    PrefabTest() {
        CMapDoc room;
        EXPECT_TRUE(room.NewMap("maps/room.kmap"));
        // The room is only scaffolding, and its edits must not become steps in the scope that
        // m_Undo has opened by now.
        const CDisableUndo disableUndo;
        auto* lamp = room.CreateNode<CMapGameDataNode>("lamp");
        lamp->SetGameClassName("light_lamp");
        lamp->SetOrigin({1, 0, 0});
        lamp->SetKeyValue("targetname", "lamp");
        lamp->BindVariable("radius", "size");
        CMapVariableSet& variables = *room.GetRootElement()->m_Variables;
        variables.AddVariable("size", "float", "3");
        EXPECT_TRUE(room.SaveMapFile());
    }
    CMapPrefab& Make(CMapDoc& map, const char* path) {
        auto* prefab = map.CreateNode<CMapPrefab>("prefab");
        prefab->SetTargetMapPath(path);
        return *prefab;
    }
    // Looks at the first lamp only. Without one it returns a text of its own, so that an empty map
    // can be told from a wrong value.
    static std::string Radius(const CMapNode& parent) {
        const auto lamps = parent.GetAllChildrenOfType<CMapGameDataNode>();
        return lamps.empty() ? "no lamp" : lamps[0]->GetKeyValue("radius");
    }
    // Tests that need separate steps close this scope with PopUndo and open another with PushUndo
    // before they end, so that the destructor finds one to close.
    const CUndoScope m_Undo{"Test"};
};

TEST_F(PrefabTest, ItsMapMayBeWrittenLater) {
    CMapPrefab& prefab = Make(m_Map, "maps/Late.kmap");
    // There is no maps/error.kmap in this workspace, so a map that can't be found gives no world
    // at all.
    EXPECT_FALSE(prefab.GetTargetWorld());
    m_Workspace.Write("content/village/maps/late.kmap", m_Workspace.Read("content/village/maps/room.kmap"));
    // Tells the prefab, which has found nothing so far, to look again. The file's name differs in
    // case from the path that was set.
    g_pAssetSystem->NotifyPathChanged("c:/content/village/maps/late.kmap");
    EXPECT_EQ(prefab.GetTargetWorld() ? Radius(*prefab.GetTargetWorld()) : "nothing", "3");
}

TEST_F(PrefabTest, ShowsAnotherMapWithItsOwnValues) {
    CMapPrefab& prefab = Make(m_Map, "maps\\room.kmap");
    ASSERT_TRUE(prefab.GetTargetWorld());
    EXPECT_STREQ(prefab.GetTargetMapPath(), "maps/room.kmap");
    EXPECT_EQ(prefab.GetTargetWorld()->GetMapDoc(), &m_Map);
    // Variables of the shown map appear as properties of the prefab. Setting one stores an
    // override and reaches the lamp through its binding.
    EXPECT_TRUE(prefab.SetPropertyValue("size", "6"));
    EXPECT_EQ(Radius(*prefab.GetTargetWorld()), "6");
    // Case doesn't matter, and neither does the value 6 that only the first one has for size.
    EXPECT_TRUE(prefab.IsEquivalentTo(Make(m_Map, "MAPS/Room.kmap")));
    EXPECT_FALSE(prefab.IsEquivalentTo(Make(m_Map, "maps/other.kmap")));
    prefab.SetOrigin({0, 10, 0});
    m_Map.GetWorld()->UpdateBounds();
    // The lamp stands at x = 1 in the room and the room at y = 10 in this map, so the box reaches
    // to (1, 10, 0).
    EXPECT_EQ(prefab.GetSeenBounds().m_vMaxBounds, Vector(1, 10, 0));

    // The file names the map and the values, and has none of its nodes.
    const std::string text = SaveText(m_Map);
    EXPECT_NE(text.find("\"targetMapPath\" \"string\" \"maps/room.kmap\""), text.npos);
    EXPECT_NE(text.find("\"variableOverrideValues\""), text.npos);
    EXPECT_EQ(text.find("light_lamp"), text.npos);
    // Leaving the room's nodes out of the file must not unload them from the map that is being
    // saved.
    EXPECT_TRUE(prefab.GetTargetWorld());

    m_Workspace.Write("content/village/maps/copy.kmap", text);
    // The second document has prefabs switched off: it reads the node but doesn't load the map
    // that it names.
    CMapDoc copy, tool(MAPDOC_NO_PREFABS);
    ASSERT_TRUE(copy.LoadMapFile("maps/copy.kmap"));
    EXPECT_TRUE(copy.GetWorld()->GetAllChildrenOfType<CMapPrefab>()[0]->GetTargetWorld());
    // The next document loads the same path, so this one has to let go of it first.
    copy.ReleaseMapFile();
    ASSERT_TRUE(tool.LoadMapFile("maps/copy.kmap"));
    EXPECT_FALSE(tool.GetWorld()->GetAllChildrenOfType<CMapPrefab>()[0]->GetTargetWorld());
}

TEST_F(PrefabTest, TheSampleMapOpensAndKeepsItsAssets) {
    // Brings just the maps into the workspace. The other assets that they name are not copied and
    // must still be kept when the map is saved.
    for (const ContentFile& file : VillageMod())
        if (file.path.ends_with(".kmap")) m_Workspace.Write(file.path, file.data);
    CMapDoc village;
    ASSERT_TRUE(village.LoadMapFile("maps/village.kmap"));
    const auto prefabs = village.GetWorld()->GetAllChildrenOfType<CMapPrefab>();
    ASSERT_EQ(prefabs.Count(), 1);
    EXPECT_EQ(prefabs[0]->GetTargetWorld()->GetChildNodes().Count(), 3);
    const std::string text = SaveText(village, "maps/saved.kmap");
    for (const char* asset : {"maps/prefabs/market_square.kmap", "scripts/delivery_cart.kdata"})
        EXPECT_LT(text.find(asset), text.find("CMapRootElement")) << asset;
    EXPECT_NE(text.find("\"CMapEntity\""), text.npos);
}

// Three trees of one file are alive at once, with 4, 9 and the file's own 3. None may see the
// value of another, although the paths of the two prefabs differ only in case.
TEST_F(PrefabTest, EachHolderHasValuesOfItsOwn) {
    CMapPrefab &small = Make(m_Map, "maps/room.kmap"), &large = Make(m_Map, "MAPS/Room.kmap");
    small.SetVariableOverride("size", "4");
    large.SetVariableOverride("size", "9");
    CMapDoc room;
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    EXPECT_EQ(Radius(*small.GetTargetWorld()), "4");
    EXPECT_EQ(Radius(*large.GetTargetWorld()), "9");
    EXPECT_EQ(Radius(*room.GetWorld()), "3");
    EXPECT_EQ(room.GetWorld()->GetMapDoc(), &room);
    EXPECT_EQ(small.GetTargetWorld()->GetMapDoc(), &m_Map);

    // Whoever saves the room writes the same.
    const auto read = [this] { return m_Workspace.Read("content/village/maps/room.kmap"); };
    ASSERT_TRUE(room.SaveMapFile(nullptr, MapEncoding::Text));
    EXPECT_NE(read().find("\"radius\" \"string\" \"3\""), std::string::npos);
    // Saves the tree that shows 9. The file must still get the room's own 3, and the prefab must
    // still show its 9 afterwards.
    ASSERT_TRUE(g_pMapFileManager->SaveMapFile(*large.GetTargetRoot()->GetHolder(), MapEncoding::Text));
    EXPECT_NE(read().find("\"radius\" \"string\" \"3\""), std::string::npos);
    EXPECT_EQ(Radius(*large.GetTargetWorld()), "9");
    EXPECT_TRUE(large.ResetPropertyToDefault("size"));
    EXPECT_EQ(Radius(*large.GetTargetWorld()), "3");
}

TEST_F(PrefabTest, UndoAlsoTakesBackWhatTheValuesDid) {
    // Ends the fixture's scope, so that making the prefab and changing its value become two steps.
    // Undo then has to go from 8 to 4 and not back to nothing.
    g_pDataModel->PopUndo();
    g_pDataModel->PushUndo("Make");
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    prefab.SetVariableOverride("size", "4");
    g_pDataModel->PopUndo();
    g_pDataModel->PushUndo("Change");
    prefab.SetVariableOverride("size", "8");
    g_pDataModel->PopUndo();
    EXPECT_EQ(Radius(*prefab.GetTargetWorld()), "8");
    g_pDataModel->Undo();
    // Only the override was set by hand. The radius follows from it, and must be taken back along
    // with it.
    EXPECT_EQ(Radius(*prefab.GetTargetWorld()), "4");
    g_pDataModel->Redo();
    EXPECT_EQ(Radius(*prefab.GetTargetWorld()), "8");
    g_pDataModel->PushUndo("Test");
}

// Else who opens it in place would edit the old one.
TEST_F(PrefabTest, ShowsTheMapThatReplacesItsOwn) {
    {
        CMapDoc other;
        ASSERT_TRUE(other.NewMap("maps/other.kmap") && other.SaveMapFile());
    }
    // Once with a map that is loaded and once with one that was never found, as both must be
    // followed to the new path.
    for (const char* replaced : {"maps/room.kmap", "maps/missing.kmap"}) {
        SCOPED_TRACE(replaced);
        CMapPrefab& prefab = Make(m_Map, replaced);
        CMapResourceReplacementTable table;
        table.AddReplacement(replaced, "maps/other.kmap");
        ProcessMapResources(*m_Map.GetRootElement(), table);
        EXPECT_STREQ(prefab.GetTargetMapPath(), "maps/other.kmap");
        ASSERT_TRUE(prefab.CanOpen()) << "not the error map";
        // The new map is empty, so a lamp here would mean that the room is still shown.
        EXPECT_EQ(Radius(*prefab.GetTargetWorld()), "no lamp");
    }
}

// Takes the place of the editor for the documents of a test: it counts their changes and decides
// whether they take over edits that were made to the same map elsewhere.
struct Host : IMapDocHost {
    void OnDocumentModified(CMapDoc&) override { ++changes; }
    bool AcceptsReferenceUpdates(const CMapDoc&) override { return accepts; }
    int changes = 0;
    // Set to false for a while to let two trees of one map drift apart, which the tests about
    // conflicting versions start from.
    bool accepts = true;
};

// Gives the place of the first lamp. The parent must have one, as the list isn't checked. Below an
// open prefab the place is that in the outer map, else that in the room.
Vector LampAt(const CMapNode& parent) { return parent.GetAllChildrenOfType<CMapGameDataNode>()[0]->GetOrigin(); }

// Follows one edit from a prefab that is open in place to a reading tool, to the room's own
// document, to a second prefab and at last to the file.
TEST_F(PrefabTest, WhatIsEditedInPlaceReachesTheFileAndTheOthers) {
    Host host;
    CMapDoc town(0, &host), room(0, &host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab &open = Make(town, "maps/room.kmap"), &other = Make(town, "maps/room.kmap");
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    open.SetOrigin({1000, 0, 0});
    open.SetOpen(true);
    // An open prefab has its nodes at their place in the outer map: 1000 + 1 = 1001. The 1011 set
    // below therefore means 11 in the room.
    EXPECT_EQ(LampAt(*open.GetTargetWorld()), Vector(1001, 0, 0));
    EXPECT_FALSE(g_pMapFileManager->HasUnsavedChanges(*open.GetTargetRoot()->GetHolder())) << "opening it is no edit";
    open.GetTargetWorld()->GetChildNodes()[0]->SetOrigin({1011, 0, 0});
    EXPECT_TRUE(g_pMapFileManager->HasUnsavedChanges(*open.GetTargetRoot()->GetHolder()));

    // Saving the room while it is open doesn't lose the place, or the edit.
    CMapDoc tool(MAPDOC_NOT_INTERACTIVE);
    // Nothing has been saved yet, but the tool already gets the edit, and in the room's own
    // coordinates. The room's document and the other prefab have to wait until the prefab is
    // closed.
    ASSERT_TRUE(tool.LoadMapFile("maps/room.kmap"));
    EXPECT_EQ(LampAt(*tool.GetWorld()), Vector(11, 0, 0));
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(1, 0, 0));
    // Closing brings the nodes back into the room's coordinates and hands the edit on, which also
    // marks the room as changed.
    open.SetOpen(false);
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(11, 0, 0));
    EXPECT_EQ(LampAt(*other.GetTargetWorld()), Vector(11, 0, 0));
    EXPECT_TRUE(room.HasUnsavedChanges());
    ASSERT_TRUE(town.SaveMapFile());
    EXPECT_FALSE(room.HasUnsavedChanges()) << "the town's prefabs are saved with it";
    // All three let go of the room, so that what is loaded next comes from the file and not from a
    // tree in memory.
    room.ReleaseMapFile();
    tool.ReleaseMapFile();
    town.ReleaseMapFile();
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(11, 0, 0));
    // The 1000 belongs to the prefab in the town and must not have been saved as an offset of the
    // room.
    EXPECT_EQ(room.GetWorld()->GetOrigin(), Vector());
}

// Saving the edit must not write rounded numbers for all the rest.
TEST_F(PrefabTest, WhatIsNotEditedInPlaceComesBackExactly) {
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    auto* lamp = static_cast<CMapGameDataNode*>(prefab.GetTargetWorld()->GetChildNodes()[0]);
    lamp->SetOriginAndAngles({0.1f, 7.3f, 0}, {10, 20, 30});
    lamp->SetKeyValue("place", "1000.125 0.123456 3");
    // A place and a turn that floats can't undo exactly. Moving the nodes there and back by
    // arithmetic alone would leave slightly other numbers, and the checks below ask for equal
    // ones.
    prefab.SetOriginAndAngles({10000 / 3.0f, 77.7f, -3}, {0, 33, 0});
    // The second round shows that nothing creeps in when a prefab is opened again after an edit.
    for (int i = 0; i < 2; ++i) {
        prefab.SetOpen(true);
        EXPECT_GT(lamp->GetOrigin().x, 3000);
        // The lamp is edited, but not its place. So even an edited node has to get back exactly
        // what was not touched.
        lamp->Set(&CMapNode::m_vecScales, Vector(2, 2, 2 + float(i)));
        prefab.SetOpen(false);
        EXPECT_EQ(lamp->GetOrigin(), Vector(0.1f, 7.3f, 0));
        EXPECT_EQ(lamp->GetAngles(), QAngle(10, 20, 30));
        EXPECT_STREQ(lamp->GetKeyValue("place"), "1000.125 0.123456 3");
        EXPECT_EQ(lamp->GetScales().z, 2 + float(i));
    }
}

// Else what was moved into a room would be in neither file.
TEST_F(PrefabTest, WhatIsPutIntoAClosedPrefabIsSavedInItsMap) {
    Host host;
    CMapDoc town(0, &host), room(0, &host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && room.LoadMapFile("maps/room.kmap"));
    CMapPrefab& prefab = Make(town, "maps/room.kmap");
    prefab.SetOrigin({100, 0, 0});
    auto* chair = town.CreateNode<CMapNode>("chair");
    chair->SetOrigin({105, 0, 0});
    // Adding to the prefab puts the chair into the room's world and turns its place into the
    // room's: 105 - 100 = 5.
    ASSERT_TRUE(prefab.AddChild(chair));
    ASSERT_TRUE(room.GetWorld()->FindNodeByName("chair")) << "the others have it at once";
    // Saving the town also has to write the room, although the prefab was never opened.
    ASSERT_TRUE(town.SaveMapFile());
    room.ReleaseMapFile();
    town.ReleaseMapFile();
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    ASSERT_TRUE(room.GetWorld()->FindNodeByName("chair"));
    EXPECT_EQ(room.GetWorld()->FindNodeByName("chair")->GetOrigin(), Vector(5, 0, 0));
}

// Lets the room's document and a prefab edit the same lamp apart from each other. Neither may
// overwrite the other unasked, neither when the prefab is closed nor when one of them is saved.
TEST_F(PrefabTest, EditsInTwoPlacesAreNotReplaced) {
    Host host;
    CMapDoc town(0, &host), room(0, &host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab& prefab = Make(town, "maps/room.kmap");
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    EXPECT_FALSE(room.HasUnsavedChanges());
    host.changes = 0;
    room.GetWorld()->GetChildNodes()[0]->SetOrigin({5, 0, 0});
    EXPECT_TRUE(room.HasUnsavedChanges());
    EXPECT_GT(host.changes, 0);
    // Only the room's document has the edit. Pushing the prefab's tree would put the lamp back
    // from 5 to 1.
    EXPECT_FALSE(g_pMapFileManager->PushReferenceChanges(*prefab.GetTargetRoot()->GetHolder()))
        << "it has an older tree";
    // While this is false the prefab opens with its older tree instead of taking over the 5, which
    // makes two versions.
    host.accepts = false;
    prefab.SetOpen(true);
    host.accepts = true;
    prefab.GetTargetWorld()->GetChildNodes()[0]->SetOrigin({7, 0, 0});
    prefab.SetOpen(false);
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(5, 0, 0));
    EXPECT_EQ(LampAt(*prefab.GetTargetWorld()), Vector(7, 0, 0));
    EXPECT_TRUE(room.HasUnsavedChanges());
    // Writes the prefab's 7 to the file. The document has unsaved edits of its own and keeps its
    // 5.
    ASSERT_TRUE(town.SaveMapFile());
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(5, 0, 0));
    // The file now holds the 7 of somebody else, so the first attempt is refused. The second
    // counts as the user's consent.
    EXPECT_FALSE(room.SaveMapFile()) << "the user is told that it replaces others";
    ASSERT_TRUE(room.SaveMapFile());
    // The prefab's 7 was saved, so it had nothing left to lose and takes the saved 5.
    EXPECT_EQ(LampAt(*prefab.GetTargetWorld()), Vector(5, 0, 0)) << "all see what is on disk";
}

// The same conflict with the saves the other way round: the room writes its 5 first, and the
// prefab's 7 waits for the town to be saved.
TEST_F(PrefabTest, OfTwoVersionsTheNewerOneIsSavedAlsoAfterTheOther) {
    Host host;
    CMapDoc town(0, &host), room(0, &host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab& prefab = Make(town, "maps/room.kmap");
    // The town is saved with its prefab in it, so that unsaved changes found later can only come
    // from the room's edit.
    ASSERT_TRUE(town.SaveMapFile() && room.LoadMapFile("maps/room.kmap"));
    room.GetWorld()->GetChildNodes()[0]->SetOrigin({5, 0, 0});
    host.accepts = false;
    prefab.SetOpen(true);
    host.accepts = true;
    prefab.GetTargetWorld()->GetChildNodes()[0]->SetOrigin({7, 0, 0});
    prefab.SetOpen(false);
    ASSERT_TRUE(room.SaveMapFile());
    // The saved 5 must not replace the 7, which is in no file yet.
    EXPECT_EQ(LampAt(*prefab.GetTargetWorld()), Vector(7, 0, 0));
    EXPECT_TRUE(town.HasUnsavedChanges());
    EXPECT_FALSE(town.SaveMapFile()) << "the user is told that it replaces the other";
    ASSERT_TRUE(town.SaveMapFile());
    EXPECT_FALSE(town.HasUnsavedChanges());
    // The document has no unsaved edits after its save, so it follows the file to 7 without being
    // marked as changed.
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(7, 0, 0));
    EXPECT_FALSE(room.HasUnsavedChanges());
    room.ReleaseMapFile();
    town.ReleaseMapFile();
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(7, 0, 0));
}

TEST_F(PrefabTest, AMapThatIsSavedInPlaceOfAnotherReachesWhoShowsThat) {
    Host host;
    CMapDoc town(0, &host), hall(0, &host);
    // Saving under another path writes a copy and leaves the document on its own map. That is why
    // hall.kmap has to be loaded next, which would be refused if it were open here already.
    ASSERT_TRUE(hall.LoadMapFile("maps/room.kmap") && hall.SaveMapFile("maps/hall.kmap"));
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && hall.LoadMapFile("maps/hall.kmap"));
    CMapPrefab& prefab = Make(town, "maps/room.kmap");
    for (const float x : {8.0f, 9.0f}) {
        hall.GetWorld()->GetChildNodes()[0]->SetOrigin({x, 0, 0});
        ASSERT_TRUE(hall.SaveMapFile("maps/room.kmap"));
        // In the first round the prefab takes the 8. Before the second the host stops accepting
        // updates, so the prefab stays at 8 while the file gets 9.
        EXPECT_EQ(LampAt(*prefab.GetTargetWorld()).x, 8);
        CMapDoc room;
        ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
        EXPECT_EQ(LampAt(*room.GetWorld()).x, x);
        host.accepts = false;
    }
}

TEST_F(PrefabTest, AMapThatAnotherProgramHasChangedIsReadAgain) {
    Host host;
    CMapDoc town(0, &host), room(0, &host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && room.LoadMapFile("maps/room.kmap"));
    // Two versions of the room as text, with the lamp at 8 and at 9. They are made before the
    // prefab exists, and the room is released unsaved, so room.kmap itself still has the lamp at
    // 1.
    std::string changed[2];
    for (const int i : {0, 1}) {
        room.GetWorld()->GetChildNodes()[0]->SetOrigin({8.0f + i, 0, 0});
        changed[i] = SaveText(room, "maps/changed.kmap");
    }
    room.ReleaseMapFile();
    CMapPrefab& prefab = Make(town, "maps/room.kmap");
    // Writes the file without a word to the editor, as another program would. The new version has
    // to be noticed when the map is loaded or opened the next time.
    const auto change = [&](int i) { m_Workspace.Write("content/village/maps/room.kmap", changed[i]); };
    change(0);
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    EXPECT_EQ(LampAt(*room.GetWorld()).x, 8);
    // Loading the room has found the newer file, and the prefab that showed the old one must get
    // it too.
    EXPECT_EQ(LampAt(*prefab.GetTargetWorld()).x, 8);
    change(1);
    prefab.SetOpen(true);
    EXPECT_EQ(LampAt(*prefab.GetTargetWorld()).x, 9) << "what is edited is what is there";
    prefab.SetOpen(false);

    room.GetWorld()->GetChildNodes()[0]->SetOrigin({5, 0, 0});
    // Now the file changes while the room has an unsaved 5. Whoever loads the map gets the 5 and
    // not the 8 on disk.
    change(0);
    CMapDoc third(MAPDOC_NOT_INTERACTIVE);
    ASSERT_TRUE(third.LoadMapFile("maps/room.kmap"));
    EXPECT_EQ(LampAt(*third.GetWorld()).x, 5) << "edits in the editor come first";
}

TEST_F(PrefabTest, WhatWasEditedInADeletedPrefabIsSaved) {
    g_pDataModel->PopUndo();
    CMapPrefab* prefab = nullptr;
    {
        const CUndoScope undo("Make");
        prefab = &Make(m_Map, "maps/room.kmap");
    }
    ASSERT_TRUE(m_Map.SaveMapFile());
    // Editing in place goes through the scopes: naming the prefab opens it, and an empty list
    // closes it. Neither alone is a change to save.
    m_Map.GetEditScopes().SetScopes({prefab});
    EXPECT_FALSE(m_Map.HasUnsavedChanges());
    {
        const CUndoScope undo("Move");
        prefab->GetTargetWorld()->GetChildNodes()[0]->SetOrigin({9, 0, 0});
    }
    m_Map.GetEditScopes().SetScopes({});
    // The outer map has no edits itself, but it has to answer for those in the maps of its
    // prefabs.
    EXPECT_TRUE(m_Map.HasUnsavedChanges()) << "else it would be closed without a question";
    {
        const CUndoScope undo("Delete");
        m_Map.DeleteNode(prefab);
    }
    // No prefab in the map shows the room any more. The 9 must have been kept somewhere else to
    // reach the file.
    ASSERT_TRUE(m_Map.SaveMapFile());
    EXPECT_FALSE(m_Map.HasUnsavedChanges());
    CMapDoc room;
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(9, 0, 0));
    g_pDataModel->PushUndo("Test");
}

TEST_F(PrefabTest, WhoOpensAMapInPlaceGoesOnWithTheEditsOfOthers) {
    Host host;
    CMapDoc town(0, &host), room(0, &host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && room.LoadMapFile("maps/room.kmap"));
    // Gives the room an instance, so that the path of scopes can lead through the prefab to
    // something inside of its map.
    room.CreateNode<CMapInstance>("inner")->ShowNode(*room.CreateNode<CMapNode>("shown"));
    CMapPrefab& prefab = Make(town, "maps/room.kmap");
    room.GetWorld()->GetChildNodes()[0]->SetOrigin({5, 0, 0});
    // The instance is looked up in the tree that the prefab has before it opens. Opening takes
    // over the newer tree with the 5, so the second scope must be found again in there.
    town.GetEditScopes().SetScopes({&prefab, prefab.GetTargetWorld()->GetAllChildrenOfType<CMapInstance>()[0]});
    EXPECT_EQ(town.GetEditScopes().GetActivePath().size(), 2u) << "also what is inside of the newer map";
    town.GetEditScopes().SetScopes({&prefab});
    // Has to be fetched after the prefab is open, as opening may have replaced the tree.
    CMapNode* lamp = prefab.GetTargetWorld()->GetChildNodes()[0];
    EXPECT_EQ(lamp->GetOrigin(), Vector(5, 0, 0));
    lamp->SetAngles({0, 90, 0});
    town.GetEditScopes().SetScopes({});
    EXPECT_EQ(room.GetWorld()->GetChildNodes()[0]->GetAngles(), QAngle(0, 90, 0));
    // The turn was made on top of the room's unsaved edit, so both are there in the end.
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(5, 0, 0));

    // Refuses updates through the whole edit, so the room misses the 6 when the prefab closes. It
    // catches up when it is activated, once the host accepts again.
    host.accepts = false;
    prefab.SetOpen(true);
    prefab.GetTargetWorld()->GetChildNodes()[0]->SetOrigin({6, 0, 0});
    prefab.SetOpen(false);
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(5, 0, 0));
    host.accepts = true;
    room.Activate();
    EXPECT_EQ(LampAt(*room.GetWorld()), Vector(6, 0, 0));
}

// A second interactive document is turned away from an open map, while one that isn't interactive
// may load it as well.
TEST_F(PrefabTest, OnlyOneEditorHasAMapButToolsMayReadIt) {
    CMapDoc room, second, tool(MAPDOC_NOT_INTERACTIVE);
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    EXPECT_FALSE(second.LoadMapFile("maps/room.kmap"));
    EXPECT_TRUE(tool.LoadMapFile("maps/room.kmap"));
    // What can't be opened leaves the open map alone, and so does the open map itself.
    const CMapWorld* world = room.GetWorld();
    for (const char* path : {"maps/missing.kmap", "maps/readme.txt", "maps/room.kmap"}) {
        EXPECT_FALSE(room.LoadMapFile(path)) << path;
        // The same pointer means that the tree wasn't even loaded again, so pointers into it stay
        // good after a failed load.
        EXPECT_EQ(room.GetWorld(), world) << path;
    }
}

// They would change its file, and the next save would bring the old one back.
TEST_F(PrefabTest, ToolsKnowThatAMapIsOpenAsLongAsAPrefabShowsIt) {
    // Asks the data model by file and not by document, since a prefab keeps a file loaded without
    // any document for it.
    const auto isOpen = [] { return g_pDataModel->IsFileLoaded(g_pDataModel->FindFileId("maps/room.kmap")); };
    CMapDoc room;
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    room.ReleaseMapFile();
    EXPECT_TRUE(isOpen());
    // Going through load, save and release once more shows that the document doesn't take the file
    // away from the prefab when it leaves.
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    EXPECT_TRUE(room.SaveMapFile());
    room.ReleaseMapFile();
    EXPECT_TRUE(isOpen());
    prefab.SetTargetMapPath("");
    // The prefab was the last one to show the room, so the file has to be given up with it.
    EXPECT_FALSE(isOpen());
}

TEST_F(PrefabTest, ADeletedPrefabComesBackAsItWas) {
    g_pDataModel->PopUndo();
    g_pDataModel->PushUndo("Make");
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    prefab.SetOpen(true);
    // This edit is never saved, so the file can't bring it back. It has to survive the deletion in
    // memory.
    prefab.GetTargetWorld()->GetChildNodes()[0]->SetOrigin({2, 0, 0});
    prefab.SetOpen(false);
    g_pDataModel->PopUndo();
    g_pDataModel->PushUndo("Delete");
    m_Map.DeleteNode(&prefab);
    g_pDataModel->PopUndo();
    // A deleted prefab has no world, though the object itself lives on for the undo.
    EXPECT_FALSE(prefab.GetTargetWorld());
    g_pDataModel->Undo();
    ASSERT_TRUE(prefab.GetTargetWorld());
    EXPECT_EQ(LampAt(*prefab.GetTargetWorld()), Vector(2, 0, 0));
    g_pDataModel->PushUndo("Test");
}

// Else the next edit in place would begin with the old map, and be saved over the newer one.
TEST_F(PrefabTest, ADeletedPrefabComesBackWithTheNewestMap) {
    g_pDataModel->PopUndo();
    Host host;
    CMapDoc town(0, &host), room(0, &host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && room.LoadMapFile("maps/room.kmap"));
    CMapPrefab* prefab = nullptr;
    {
        const CUndoScope undo("Make");
        prefab = &Make(town, "maps/room.kmap");
    }
    {
        const CUndoScope undo("Delete");
        town.DeleteNode(prefab);
    }
    {
        // Keeps the room's edit out of the history, so that the Undo below takes back the
        // deletion. Without a step the change has to be marked by hand.
        const CDisableUndo disableUndo;
        room.GetWorld()->GetChildNodes()[0]->SetOrigin({5, 0, 0});
        room.GetRootElement()->MarkDocumentModified();
    }
    ASSERT_TRUE(room.SaveMapFile());
    // The prefab was deleted when the lamp stood at 1. It must return with the 5 that has been
    // saved since.
    g_pDataModel->Undo();
    ASSERT_TRUE(prefab->GetTargetWorld());
    EXPECT_EQ(LampAt(*prefab->GetTargetWorld()), Vector(5, 0, 0));
    g_pDataModel->PushUndo("Test");
}

// The prefab's map has steps of its own, which are taken back wherever the prefab stands by then.
TEST_F(PrefabTest, UndoOfTheOuterMapLeavesTheRoomAsItWasSaved) {
    g_pDataModel->PopUndo();
    // Steps go to the history of the active document, so this one has to be active before the
    // first step.
    m_Map.Activate();
    CMapPrefab* prefab = nullptr;
    const auto moveTo = [](CMapNode& node, float x) {
        const CUndoScope undo("Move");
        node.SetOrigin({x, 0, 0});
    };
    {
        const CUndoScope undo("Make");
        prefab = &Make(m_Map, "maps/room.kmap");
    }
    CEditScopeStack& scopes = m_Map.GetEditScopes();
    CMapNode* lamp = prefab->GetTargetWorld()->GetChildNodes()[0];
    moveTo(*prefab, 100);
    // From here to the empty scopes the prefab is edited in place. The lamp's 111 is 11 in the
    // room and is recorded with the room's steps, not with those of the outer map.
    scopes.SetScopes({prefab});
    moveTo(*lamp, 111);
    scopes.SetScopes({});
    moveTo(*prefab, 200);
    ASSERT_TRUE(m_Map.SaveMapFile());
    // With no scope open this takes back the outer map's last move, from 200 to 100. The room
    // keeps its 11, which is also what its file has.
    g_pDataModel->Undo();
    EXPECT_EQ(prefab->GetOrigin(), Vector(100, 0, 0));
    EXPECT_EQ(lamp->GetOrigin(), Vector(11, 0, 0));
    EXPECT_FALSE(g_pMapFileManager->HasUnsavedChanges(*prefab->GetTargetRoot()->GetHolder()));
    g_pDataModel->Redo();

    scopes.SetScopes({prefab});
    // The lamp's 11 now shows at 200 + 11, as the prefab has moved since the edit.
    EXPECT_EQ(lamp->GetOrigin(), Vector(211, 0, 0));
    g_pDataModel->Undo();
    // The step was recorded with the prefab at 100. Taken back at 200, it must give 200 + 1 = 201
    // and not the 101 of that time.
    EXPECT_EQ(lamp->GetOrigin(), Vector(201, 0, 0));
    g_pDataModel->Redo();
    EXPECT_EQ(lamp->GetOrigin(), Vector(211, 0, 0));
    g_pDataModel->Undo();
    scopes.SetScopes({});
    EXPECT_EQ(lamp->GetOrigin(), Vector(1, 0, 0));
    EXPECT_EQ(prefab->GetOrigin(), Vector(200, 0, 0));
    // The file was saved with 11 and the lamp is at 1 again, so the room differs from its file.
    EXPECT_TRUE(g_pMapFileManager->HasUnsavedChanges(*prefab->GetTargetRoot()->GetHolder()));
    g_pDataModel->PushUndo("Test");
}

TEST_F(PrefabTest, AMapIsNeverInsideOfItself) {
    // m_Map is maps/test.kmap itself. Without an error map yet there is nothing to show instead.
    EXPECT_FALSE(Make(m_Map, "maps/test.kmap").GetTargetWorld());
    {
        // From here on there is an empty map to show in place of a forbidden one, so "no lamp"
        // below means that the circle was noticed.
        CMapDoc error;
        ASSERT_TRUE(error.NewMap("maps/error.kmap") && error.SaveMapFile());
    }
    CMapPrefab &room = Make(m_Map, "maps/room.kmap"), &moved = Make(m_Map, "maps/room.kmap");
    EXPECT_FALSE(room.AddChild(&moved));
    EXPECT_EQ(Radius(*moved.GetTargetWorld()), "3");
    // Made directly in the room's world, the prefab gets around the check in AddChild, so the
    // circle has to be found when its path is set.
    auto* inner = m_Map.CreateNode<CMapPrefab>("inner", room.GetTargetWorld());
    inner->SetTargetMapPath("maps/room.kmap");
    EXPECT_EQ(Radius(*inner->GetTargetWorld()), "no lamp") << "the error map";
    // Outside of the room the same path is no circle any more, and the real map has to be shown
    // again.
    ASSERT_TRUE(m_Map.GetWorld()->AddChild(inner));
    EXPECT_EQ(Radius(*inner->GetTargetWorld()), "3");

    CMapDoc house, hall;
    ASSERT_TRUE(house.NewMap("maps/house.kmap"));
    Make(house, "maps/room.kmap");
    ASSERT_TRUE(house.SaveMapFile());
    // The house has the room only as a prefab in its file, so the check has to look through the
    // maps that a map shows.
    EXPECT_FALSE(room.AddChild(&Make(m_Map, "maps/house.kmap"))) << "which shows the room";
    ASSERT_TRUE(hall.NewMap("maps/hall.kmap"));
    Make(hall, "maps/hall.kmap");
    ASSERT_TRUE(hall.SaveMapFile());
    // The hall's file holds a prefab of the hall. Collapsing drops it, as each further collapse
    // would otherwise bring up the next one.
    const CMapNode* group = Make(m_Map, "maps/hall.kmap").CollapseToGroup();
    ASSERT_TRUE(group);
    EXPECT_EQ(group->GetChildNodes().Count(), 0) << "else it could be collapsed for ever";
}

// Prepares a room with relays, a hidden lamp and a selection set, then collapses it. As the prefab
// is gone after that, connections that went through it must be rewired to their real ends, with
// the delays along the way added up.
TEST_F(PrefabTest, ItsInputsReachWhatIsInside) {
    {
        CMapDoc room;
        ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
        const CDisableUndo disableUndo;
        // The plug makes "open" an input and an output of the room at once: whatever fires it goes
        // on along the connections of that name.
        room.GetWorld()->AddRelayPlug("open");
        room.GetWorld()->AddConnection({.outputName = "open", .targetName = "lamp", .inputName = "TurnOn", .delay = 1});
        room.GetWorld()->SetKeyValue("targetname", "room");
        // The lamp fires the room that it stands in, which shows that connections from inside are
        // followed outwards as well.
        static_cast<CMapGameDataNode*>(room.GetWorld()->GetChildNodes()[0])
            ->AddConnection({.outputName = "OnTurnedOn", .targetName = "room", .inputName = "open"});
        room.SetNodesHidden(room.GetWorld()->GetChildNodes(), true);
        room.GetRootElement()->m_RootSelectionSet->CreateSet("lights")->SelectNodes(room.GetWorld()->GetChildNodes(),
                                                                                    SELECT_ADD);
        ASSERT_TRUE(room.SaveMapFile());
    }
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    prefab.SetTargetName("room1");
    prefab.m_bVisExclude = true;
    prefab.Set(&CMapPrefab::m_TintColor, {255, 128, 255, 255});
    // What the room gives out on "open" also reaches the bell, so one signal ends at two targets.
    prefab.AddConnection({.outputName = "open", .targetName = "bell", .inputName = "Ring"});
    EXPECT_TRUE(prefab.GetInputType("OPEN"));
    EXPECT_FALSE(prefab.GetInputType("close"));
    auto* button = m_Map.CreateNode<CMapGameDataNode>("button");
    button->AddConnection({.outputName = "OnPressed", .targetName = "room1", .inputName = "open", .delay = 2});
    // Has the same input name but another target, so it must come through the collapse unchanged.
    button->AddConnection({.outputName = "OnPressed", .targetName = "door", .inputName = "open"});

    const CMapNode* group = prefab.CollapseToGroup();
    ASSERT_TRUE(group);
    EXPECT_STREQ(group->GetAllChildrenOfType<CMapGameDataNode>()[0]->GetKeyValue("rendercolor"), "255 128 255");
    // The door's connection, and two in place of the one to the room.
    ASSERT_EQ(button->GetConnections().Count(), 3);
    EXPECT_TRUE(button->FindConnection({.outputName = "OnPressed", .targetName = "door", .inputName = "open"}));
    EXPECT_TRUE(
        button->FindConnection({.outputName = "OnPressed", .targetName = "bell", .inputName = "Ring", .delay = 2}));
    // 2 from the button to the room and 1 from there to the lamp make 3. The lamp's name has got a
    // prefix, and the connection has to follow it.
    EXPECT_TRUE(
        button->FindConnection({.outputName = "OnPressed", .targetName = "2_lamp", .inputName = "TurnOn", .delay = 3}));
    const CMapNode* lamp = group->GetChildNodes()[0];
    EXPECT_FALSE(lamp->IsVisible()) << "it was hidden in the room";
    const auto* switches = static_cast<const CMapGameDataNode*>(lamp);
    // The lamp's signal to the room has become one to the bell, with no delay as none was on the
    // way, and one more, which by the room's own connection is back to the lamp.
    EXPECT_EQ(switches->GetConnections().Count(), 2);
    EXPECT_TRUE(
        switches->FindConnection({.outputName = "OnTurnedOn", .targetName = "bell", .inputName = "Ring", .delay = 0}));
    // Sets that the room has for itself must move to the outer map and name the nodes that are in
    // the group now.
    const CMapSelectionSet* lights = m_Map.GetRootElement()->m_RootSelectionSet->FindSet("lights");
    ASSERT_TRUE(lights);
    EXPECT_EQ(lights->GetNodes()[0], lamp);
    // The prefab was excluded from visibility. With it gone, the lamp has to carry that itself.
    EXPECT_STREQ(static_cast<const CMapGameDataNode*>(lamp)->GetKeyValue("visoccluder"), "0");
}

// Here "open" and "light" fire each other, so following them without a memory would never end. The
// lamp hangs on "light" and is reached from the button after 1 + 1 = 2.
TEST_F(PrefabTest, InputsThatFireOthersAreFollowedToTheirEnd) {
    {
        CMapDoc room;
        ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
        const CDisableUndo disableUndo;
        CMapWorld& world = *room.GetWorld();
        world.SetKeyValue("targetname", "room");
        for (const char* input : {"open", "light"}) ASSERT_TRUE(world.AddRelayPlug(input));
        world.AddConnection({.outputName = "open", .targetName = "room", .inputName = "light", .delay = 1});
        world.AddConnection({.outputName = "light", .targetName = "lamp", .inputName = "TurnOn", .delay = 1});
        world.AddConnection({.outputName = "light", .targetName = "room", .inputName = "open", .delay = 1});
        ASSERT_TRUE(room.SaveMapFile());
    }
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    prefab.SetTargetName("room1");
    auto* button = m_Map.CreateNode<CMapGameDataNode>("button");
    button->AddConnection({.outputName = "OnPressed", .targetName = "room1", .inputName = "open"});
    ASSERT_TRUE(prefab.CollapseToGroup());
    EXPECT_EQ(button->GetConnections().Count(), 1) << "the circle ends";
    EXPECT_TRUE(
        button->FindConnection({.outputName = "OnPressed", .targetName = "2_lamp", .inputName = "TurnOn", .delay = 2}));
}

// Else the room's file would name nodes of the outer map, and nobody would find them again.
TEST_F(PrefabTest, OnlyNewOnesGetAColor) {
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    const Color own = prefab.m_DisplayColor;
    // White stands for having no colour, so a new prefab must get another. A copy counts as new
    // and differs from its source.
    EXPECT_NE(own, Color(255, 255, 255, 255));
    CMapNode* source = &prefab;
    CMapNode* copy = m_Map.CloneObjects({&source, 1})[0];
    EXPECT_NE(static_cast<CMapPrefab*>(copy)->m_DisplayColor, own);
    EXPECT_EQ(prefab.m_DisplayColor, own);
    // With one prefab left the text has a single display colour, and the search below can't hit
    // that of the copy.
    m_Map.DeleteNode(copy);
    std::string text = SaveText(m_Map);
    const size_t color = text.find("\"displayColor\"");
    ASSERT_NE(color, std::string::npos);
    // Cuts the entry up to the end of its line, which gives a file as it was before the colour
    // existed. Loading must then leave white and not pick a new one.
    m_Workspace.Write("content/village/maps/old.kmap", text.erase(color, text.find('\n', color) - color));
    CMapDoc old;
    ASSERT_TRUE(old.LoadMapFile("maps/old.kmap"));
    EXPECT_EQ(old.GetWorld()->GetAllChildrenOfType<CMapPrefab>()[0]->m_DisplayColor, Color(255, 255, 255, 255));
}

TEST_F(PrefabTest, RelaysReachIntoPrefabs) {
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    auto* relay = m_Map.CreateNode<CMapGameDataNode>("relay");
    relay->SetKeyValue("targetname", "relay");
    relay->AddRelayPlug("go");
    relay->AddConnection({.outputName = "go", .targetName = "lamp", .inputName = "TurnOn"});
    auto* button = m_Map.CreateNode<CMapGameDataNode>("button");
    button->AddConnection({.outputName = "OnPressed", .targetName = "relay", .inputName = "go"});
    CollapseRelayConnections(*button);
    // The button goes straight to the end of the relay, though the lamp is found only inside of
    // the prefab.
    EXPECT_TRUE(button->FindConnection({.outputName = "OnPressed", .targetName = "lamp", .inputName = "TurnOn"}));

    const CMapWorld& world = *m_Map.GetWorld();
    EXPECT_EQ(world.FindEntitiesByClass("light_*").Count(), 0);
    // The search stays in the outer map unless it is told to go into prefabs. With the visible
    // flag added, hiding the prefab is enough to lose the lamp in it.
    EXPECT_EQ(world.FindEntitiesByClass("light_*", CMapWorld::FIND_IN_PREFABS).Count(), 1);
    prefab.SetForceHidden(true);
    EXPECT_EQ(world.FindEntitiesByClass("light_*", CMapWorld::FIND_IN_PREFABS | CMapWorld::FIND_VISIBLE).Count(), 0);
}

TEST_F(PrefabTest, WhatInstancesShowComesAlongIntoAnotherMap) {
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    CMapWorld *outer = m_Map.GetWorld(), *room = prefab.GetTargetWorld();
    auto* shown = m_Map.CreateNode<CMapNode>("shown");
    CMapInstance* instances[2];
    for (CMapInstance*& instance : instances) {
        instance = m_Map.CreateNode<CMapInstance>("instance");
        instance->SetTarget(shown);
    }
    // Both instances are cloned in one call, so their target has to be copied into the room once
    // and be shared by the two copies.
    const CUtlVector<CMapNode*> copies = m_Map.CloneObjects(std::array<CMapNode*, 2>{instances[0], instances[1]}, room);
    const auto shownBy = [](CMapNode* node) { return static_cast<CMapInstance*>(node)->GetTarget(); };
    ASSERT_TRUE(shownBy(copies[0]));
    EXPECT_EQ(shownBy(copies[0]), shownBy(copies[1]));
    EXPECT_EQ(shownBy(copies[0])->GetParent(), room);

    // The second instance still shows the node in the outer map, so the moved one gets a copy of
    // it in the room.
    ASSERT_TRUE(room->AddChild(instances[0]));
    EXPECT_EQ(shownBy(instances[0])->GetParent(), room);
    EXPECT_EQ(shown->GetParent(), outer) << "the other instance shows it still";
    // Now nobody outside shows the node any more, and it moves along itself instead of being
    // copied.
    ASSERT_TRUE(room->AddChild(instances[1]));
    EXPECT_EQ(shown->GetParent(), room);
    EXPECT_EQ(instances[1]->GetTarget(), shown);
}

// Else other maps would show it there, and this one wouldn't.
TEST_F(PrefabTest, WhatAnInstanceHasShownIsSeenInThePrefabThatItIsPutInto) {
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    auto *chair = m_Map.CreateNode<CMapNode>("chair"), *group = m_Map.CreateNode<CMapNode>("group");
    ASSERT_TRUE(group->AddChild(chair));
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    ASSERT_TRUE(instance->SetTarget(group) && prefab.AddChild(group));
    // The one path leads through the prefab. As the target of an instance, the chair would be seen
    // only through that instance.
    EXPECT_EQ(chair->GetInstancePaths(), std::vector<CMapInstancePath>{{&prefab}});
    // The instance in the outer map must not lose its target to the room. It shows a group in its
    // own world again, with a chair in it.
    ASSERT_TRUE(instance->GetTarget());
    EXPECT_EQ(instance->GetTarget()->GetParent(), m_Map.GetWorld());
    EXPECT_EQ(instance->GetTarget()->GetChildNodes().Count(), 1);
}

// Else it would go with the room's nodes, and wouldn't be saved.
TEST_F(PrefabTest, WhatUndoTakesOutOfAPrefabBelongsToTheMapAgain) {
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    auto* chair = m_Map.CreateNode<CMapNode>("chair");
    g_pDataModel->PopUndo();
    g_pDataModel->PushUndo("Move");
    ASSERT_TRUE(prefab.AddChild(chair));
    g_pDataModel->PopUndo();
    g_pDataModel->Undo();
    g_pDataModel->PushUndo("Test");
    // Moving into the prefab made the chair part of the room's file. The undo must turn back this
    // ownership too, not just the parent.
    EXPECT_EQ(chair->GetFileId(), m_Map.GetWorld()->GetFileId());
    const DmElementHandle_t handle = chair->GetHandle();
    EXPECT_NE(SaveText(m_Map).find("chair"), std::string::npos);
    // Leaves the room, whose nodes go with its file. The handle shows that the chair isn't among
    // them.
    prefab.SetTargetMapPath("maps/other.kmap");
    EXPECT_TRUE(g_pDataModel->GetElement(handle));
}

TEST_F(PrefabTest, BecomesAGroup) {
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    // Binds the lamp's place to a variable, so that the group must get overridden values as well
    // as the prefab's own place.
    prefab.GetTargetRoot()->m_Variables->AddVariable("spot", "vector", "1 0 0");
    prefab.GetTargetWorld()->GetChildNodes()[0]->BindVariable("origin", "spot");
    prefab.SetVariableOverride("spot", "5 0 0");
    prefab.SetVariableOverride("size", "6");
    prefab.SetOrigin({0, 10, 0});
    prefab.RenameNode("stand0");
    const CMapNode* group = prefab.CollapseToGroup();
    ASSERT_TRUE(group);
    EXPECT_STREQ(group->GetName(), "stand0");
    // The group stands in place of the prefab, so nothing else may be left in the world.
    EXPECT_EQ(m_Map.GetWorld()->GetChildNodes(), (CUtlVector<CMapNode*>{const_cast<CMapNode*>(group)}));
    const auto lamps = group->GetAllChildrenOfType<CMapGameDataNode>();
    ASSERT_EQ(lamps.Count(), 1);
    // The override puts the lamp at x = 5 in the room, and the prefab adds y = 10.
    EXPECT_EQ(lamps[0]->GetOrigin(), Vector(5, 10, 0));
    EXPECT_EQ(Radius(*group), "6");
    EXPECT_STREQ(lamps[0]->GetTargetName(), "2_lamp");
    const std::string text = SaveText(m_Map); // the room's file is closed by now
    EXPECT_NE(text.find("\"CMapGroup\""), text.npos);
    EXPECT_NE(text.find("2_lamp"), text.npos);
}

TEST_F(PrefabTest, OnlyWhatThePrefabHasShownIsInTheGroup) {
    {
        CMapDoc house;
        ASSERT_TRUE(house.NewMap("maps/house.kmap"));
        CMapPrefab &room = Make(house, "maps/room.kmap"), &left = Make(house, "maps/room.kmap");
        // Inside of another prefab this one isn't loaded, so nobody has seen it through the house
        // and it must not turn up in the group.
        left.SetLoadIfNested(false);
        room.SetTargetName("room");
        ASSERT_TRUE(house.SaveMapFile());
    }
    CMapPrefab& prefab = Make(m_Map, "maps/house.kmap");
    prefab.m_bVisExclude = true;
    const CMapNode* group = prefab.CollapseToGroup();
    // Looks for prefabs in the group without entering their worlds. Just the one that was shown is
    // left, as a prefab and not collapsed itself.
    const auto prefabs = group->GetAllChildrenOfType<CMapPrefab>(MAPWALK_SKIP_WORLDS);
    ASSERT_EQ(prefabs.Count(), 1);
    EXPECT_STREQ(prefabs[0]->GetTargetName(), "2_room");
    // The outer prefab's exclusion passes to the inner one, which was covered by it until now.
    EXPECT_TRUE(prefabs[0]->m_bVisExclude);
    // The prefix of names inside of the room has a part for each of the two levels. It must
    // survive the loss of the outer one, or connections by name would miss.
    EXPECT_EQ(prefabs[0]->GetEntityNamePrefix(), "2_2_") << "as before";
}

} // namespace
