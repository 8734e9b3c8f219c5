#include "testmap.h"

#include "content/content.h"
#include "mapdoc/prefab.h"

namespace {

struct PrefabTest : MapDocTest {
    PrefabTest() {
        CMapDoc room;
        EXPECT_TRUE(room.NewMap("maps/room.kmap"));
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
    static std::string Radius(const CMapNode& parent) {
        const auto lamps = parent.GetAllChildrenOfType<CMapGameDataNode>();
        return lamps.empty() ? "no lamp" : lamps[0]->GetKeyValue("radius");
    }
    const CUndoScope m_Undo{"Test"};
};

TEST_F(PrefabTest, ShowsAnotherMapWithItsOwnValues) {
    CMapPrefab& prefab = Make(m_Map, "maps\\room.kmap");
    ASSERT_TRUE(prefab.GetTargetWorld());
    EXPECT_STREQ(prefab.GetTargetMapPath(), "maps/room.kmap");
    EXPECT_EQ(prefab.GetTargetWorld()->GetMapDoc(), &m_Map);
    EXPECT_TRUE(prefab.SetPropertyValue("size", "6"));
    EXPECT_EQ(Radius(*prefab.GetTargetWorld()), "6");
    prefab.SetOrigin({0, 10, 0});
    m_Map.GetWorld()->UpdateBounds();
    EXPECT_EQ(prefab.GetFullBounds().m_vMaxBounds, Vector(1, 10, 0));

    // The file names the map and the values, and has none of its nodes.
    const std::string text = SaveText(m_Map);
    EXPECT_NE(text.find("\"targetMapPath\" \"string\" \"maps/room.kmap\""), text.npos);
    EXPECT_NE(text.find("\"variableOverrideValues\""), text.npos);
    EXPECT_EQ(text.find("light_lamp"), text.npos);
    EXPECT_TRUE(prefab.GetTargetWorld());

    m_Workspace.Write("content/village/maps/copy.kmap", text);
    CMapDoc copy, tool(MAPDOC_NO_PREFABS);
    ASSERT_TRUE(copy.LoadMapFile("maps/copy.kmap"));
    EXPECT_TRUE(copy.GetWorld()->GetAllChildrenOfType<CMapPrefab>()[0]->GetTargetWorld());
    copy.ReleaseMapFile();
    ASSERT_TRUE(tool.LoadMapFile("maps/copy.kmap"));
    EXPECT_FALSE(tool.GetWorld()->GetAllChildrenOfType<CMapPrefab>()[0]->GetTargetWorld());
}

TEST_F(PrefabTest, TheSampleMapOpensAndKeepsItsAssets) {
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

TEST_F(PrefabTest, OneDocumentEditsAMapThatOthersShow) {
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    CMapDoc room, second;
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    EXPECT_EQ(room.GetWorld(), prefab.GetTargetWorld());
    EXPECT_FALSE(second.LoadMapFile("maps/room.kmap"));
    EXPECT_EQ(room.GetWorld()->GetMapDoc(), &room);
    room.ReleaseMapFile();
    ASSERT_TRUE(prefab.GetTargetWorld());
    EXPECT_EQ(prefab.GetTargetWorld()->GetMapDoc(), &m_Map);
    EXPECT_EQ(Radius(*prefab.GetTargetWorld()), "5");
}

TEST_F(PrefabTest, ADeletedPrefabComesBackWithItsMap) {
    g_pDataModel->PopUndo();
    g_pDataModel->PushUndo("Make");
    const CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    g_pDataModel->PopUndo();
    g_pDataModel->PushUndo("Delete");
    m_Map.DeleteNode(const_cast<CMapPrefab*>(&prefab));
    g_pDataModel->PopUndo();
    EXPECT_FALSE(prefab.GetTargetWorld());
    EXPECT_FALSE(g_pDataModel->FindFileId("maps/room.kmap"));
    g_pDataModel->Undo();
    ASSERT_TRUE(prefab.GetTargetWorld());
    EXPECT_EQ(Radius(*prefab.GetTargetWorld()), "5");
    g_pDataModel->PushUndo("Test");
}

TEST_F(PrefabTest, AMapIsNeverInsideOfItself) { EXPECT_FALSE(Make(m_Map, "maps/test.kmap").GetTargetWorld()); }

TEST_F(PrefabTest, BecomesAGroup) {
    CMapPrefab& prefab = Make(m_Map, "maps/room.kmap");
    prefab.SetVariableOverride("size", "6");
    prefab.SetOrigin({0, 10, 0});
    const CMapNode* group = prefab.CollapseToGroup();
    ASSERT_TRUE(group);
    EXPECT_EQ(m_Map.GetWorld()->GetChildNodes(), (CUtlVector<CMapNode*>{const_cast<CMapNode*>(group)}));
    const auto lamps = group->GetAllChildrenOfType<CMapGameDataNode>();
    ASSERT_EQ(lamps.Count(), 1);
    EXPECT_EQ(lamps[0]->GetOrigin(), Vector(1, 10, 0));
    EXPECT_EQ(Radius(*group), "6");
    EXPECT_STREQ(lamps[0]->GetTargetName(), "2_lamp");
    const std::string text = SaveText(m_Map); // the room's file is closed by now
    EXPECT_NE(text.find("\"CMapGroup\""), text.npos);
    EXPECT_NE(text.find("2_lamp"), text.npos);
}

} // namespace
