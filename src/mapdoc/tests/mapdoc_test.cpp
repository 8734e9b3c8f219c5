/*
 * Checks what saving and loading do to a map: members written as attributes, data of unknown types
 * kept, very deep nesting, stable IDs, and damaged input. MapFileTest writes map texts into the
 * workspace, often by putting nodes into a freshly saved map, loads them into a document and
 * inspects its nodes or the text it saves. Much is compared as text, since that also shows what
 * has no member in the classes.
 */
#include "testmap.h"

namespace {

TEST_F(MapDocTest, EveryTypeKeepsItsMembers) { TestAllMapNodeTypes(); }

struct MapFileTest : MapDocTest {
    // A map with this in its world's list of children.
    std::string MapText(const std::string& children) {
        // Inserts right behind the bracket that opens the first list called "children". Text that
        // is put there has to bring its own commas between nodes.
        std::string text = SaveText(m_Map);
        return text.insert(text.find('[', text.find("\"children\"")) + 1, children);
    }
};

TEST_F(MapFileTest, MembersAreAttributesInTheFileOnly) {
    const CUndoScope undo("Build");
    auto* lamp = m_Map.CreateNode<CMapGameDataNode>("lamp");
    lamp->SetGameClassName("light_lamp");
    lamp->SetOrigin({1, 2, 3});
    auto* child = m_Map.CreateNode<CMapNode>("child", lamp);
    child->SetAngles({0, -90, 0});
    const std::string text = SaveText(m_Map);
    EXPECT_NE(text.find("\"origin\" \"vector3\" \"1 2 3\""), text.npos);
    EXPECT_NE(text.find("\"editorversion\" \"int\" \"400\""), text.npos);
    // Saving writes the origin from the member and must leave no attribute behind on the node. The
    // second save, with the same text, confirms it.
    EXPECT_FALSE(lamp->HasAttribute("origin"));
    EXPECT_EQ(SaveText(m_Map), text);

    CMapDoc copy;
    m_Workspace.Write("content/village/maps/copy.kmap", text);
    ASSERT_TRUE(copy.LoadMapFile("maps/copy.kmap"));
    const auto* loaded = ElementCast<CMapGameDataNode>(copy.GetWorld()->FindNodeByReferenceID(lamp->m_nReferenceID));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->GetOrigin(), Vector(1, 2, 3));
    EXPECT_STREQ(loaded->GetKeyValue("radius"), "5");
    ASSERT_EQ(loaded->GetChildNodes().Count(), 1);
    // Angles are brought into the range from 0 to 360, so -90 comes back as 270.
    EXPECT_EQ(loaded->GetChildNodes()[0]->GetAngles(), (QAngle{0, 270, 0}));
    // Nodes further down have to belong to the loaded document too, not just those directly in its
    // world.
    EXPECT_EQ(loaded->GetChildNodes()[0]->GetMapDoc(), &copy);
}

// Types of later versions, and what they know of types that are there.
TEST_F(MapFileTest, WhatNobodyKnowsIsKept) {
    const std::string children = R"(
        "CMapMesh"
        {
            "id" "elementid" "00000000-0000-0000-0000-000000000001"
            "nodeID" "int" "7"
            "referenceID" "uint64" "0x5"
            "origin" "vector3" "4 5 6"
            "smoothing" "float" "0.25"
            "meshData" "CDmePolygonMesh"
            {
                "id" "elementid" "00000000-0000-0000-0000-000000000002"
                "materials" "string_array" [ "materials/brick.kmat" ]
            }
            "nodeData" "DmElement"
            {
                "id" "elementid" "00000000-0000-0000-0000-000000000003"
                "later" "int" "8"
            }
        },
        "MapNode"
        {
            "id" "elementid" "00000000-0000-0000-0000-000000000004"
            "referenceID" "uint64" "0x6"
            "nodeData" "DmElement"
            {
                "id" "elementid" "00000000-0000-0000-0000-000000000005"
                "later" "float_array" [ "0.25", "0.5" ]
            }
        },
        "CMapFromTheFuture"
        {
            "id" "elementid" "00000000-0000-0000-0000-000000000006"
            "secret" "int" "9"
        }
    )";
    m_Workspace.Write("content/village/maps/later.kmap", MapText(children));
    CMapDoc map;
    ASSERT_TRUE(map.LoadMapFile("maps/later.kmap"));
    const CUtlVector<CMapNode*> nodes = map.GetWorld()->GetChildNodes();
    // The element of unknown type is no node and isn't counted, but has to be in the saved text
    // below.
    ASSERT_EQ(nodes.Count(), 2);
    EXPECT_EQ(nodes[0]->GetOrigin(), Vector(4, 5, 6));
    // The file gives this node no nodeID. As 7 is taken by the mesh, it gets 8.
    EXPECT_EQ(nodes[1]->m_nNodeID, 8);

    const std::string saved = SaveText(map, "maps/again.kmap");
    for (const char* part : {"\"CMapMesh\"",
                             "\"origin\" \"vector3\" \"4 5 6\"",
                             "\"smoothing\" \"float\" \"0.25\"",
                             "\"later\" \"int\" \"8\"",
                             "\"later\" \"float_array\"",
                             "\"CMapFromTheFuture\"",
                             "\"secret\" \"int\" \"9\""})
        EXPECT_NE(saved.find(part), saved.npos) << part;
    const size_t references = saved.find("map_asset_references");
    // The material has to stand between the start of the references and the root element. Were it
    // missing, find would give npos, the largest value, and the check would fail.
    EXPECT_LT(saved.find("materials/brick.kmat", references), saved.find("CMapRootElement")) << "in the list of assets";
}

TEST_F(MapFileTest, ThousandsOfGroupsMayStandInEachOther) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    constexpr int kGroups = 2000; // sanitizers need much more of the stack
#else
    constexpr int kGroups = 20000;
#endif
    // Keeps thousands of edits from being recorded for undo.
    const CDisableUndo disableUndo;
    CMapNode* top = nullptr;
    // Builds from the innermost group outwards, and the whole chain joins the world at the end.
    // Code that calls itself once per level must get by with the stack at this depth when saving,
    // releasing, loading and updating.
    for (int i = 0; i < kGroups; ++i) {
        auto* group = g_pDataModel->CreateElement<CMapNode>("group", m_Map.GetWorld()->GetFileId());
        if (top) group->AddChild(top);
        top = group;
    }
    m_Map.GetWorld()->AddChild(top);
    m_Map.FrameUpdate();
    ASSERT_TRUE(m_Map.SaveMapFile());
    m_Map.ReleaseMapFile();
    ASSERT_TRUE(m_Map.LoadMapFile("maps/test.kmap"));
    m_Map.FrameUpdate();
    EXPECT_EQ(m_Map.GetWorld()->GetAllChildren().Count(), kGroups);
}

// Else there would be nothing that a merge of their edits could leave as it is.
TEST_F(MapFileTest, AMapWithoutIdsGetsTheSameOnesWhoeverSavesIt) {
    // The encoding has no IDs, so loading has to make them up. The two nodes are alike, and yet
    // the result must be the same each time.
    m_Workspace.Write("content/village/maps/old.kmap", R"(<!-- dmx encoding keyvalues2_noids 4 format kmap 35 -->
        "CMapRootElement" { "world" "CMapWorld" { "children" "element_array" [ "MapNode" { }, "MapNode" { } ] } })");
    std::string texts[2];
    for (std::string& text : texts) {
        CMapDoc map;
        // The first round uses one spelling of the path, the second another with capitals and a
        // backslash. The IDs must not depend on that.
        ASSERT_TRUE(map.LoadMapFile(&text == texts ? "maps/old.kmap" : "Maps\\Old.kmap"));
        text = SaveText(map, "maps/new.kmap");
    }
    EXPECT_EQ(texts[0], texts[1]);
}

TEST_F(MapFileTest, DamagedFilesAreRefusedOrMended) {
    // One document serves for all cases, so a refused file must not keep it from loading the next.
    CMapDoc map;
    EXPECT_FALSE(map.LoadMapFile("maps/missing.kmap"));
    m_Workspace.Write("content/village/maps/nothing.kmap", "no map");
    EXPECT_FALSE(map.LoadMapFile("maps/nothing.kmap"));
    // After a refused file there is no map, and saving must fail rather than write an empty one.
    EXPECT_FALSE(map.SaveMapFile());
    EXPECT_EQ(map.GetWorld(), nullptr);

    // Data inside of itself.
    m_Workspace.Write("content/village/maps/endless.kmap", MapText(R"(
        "MapNode"
        {
            "id" "elementid" "00000000-0000-0000-0000-000000000001"
            "nodeData" "DmElement"
            {
                "id" "elementid" "00000000-0000-0000-0000-000000000002"
                "later" "element" "00000000-0000-0000-0000-000000000002"
                "size" "int" "6"
            }
        }
    )"));
    ASSERT_TRUE(map.LoadMapFile("maps/endless.kmap"));
    // Loading and saving have to come to an end although the element refers to itself, and its
    // other values must survive.
    EXPECT_NE(SaveText(map, "maps/again.kmap").find(R"("size" "int" "6")"), std::string::npos);

    // A node inside of itself, and one that is named twice.
    m_Workspace.Write("content/village/maps/circle.kmap", MapText(R"(
        "MapNode"
        {
            "id" "elementid" "00000000-0000-0000-0000-000000000001"
            "children" "element_array" [ "element" "00000000-0000-0000-0000-000000000001" ]
        },
        "element" "00000000-0000-0000-0000-000000000001"
    )"));
    ASSERT_TRUE(map.LoadMapFile("maps/circle.kmap"));
    // The node names itself as its child and stands in the world's list twice, but may be in the
    // tree once.
    EXPECT_EQ(map.GetWorld()->GetAllChildren().Count(), 1);
}

} // namespace
