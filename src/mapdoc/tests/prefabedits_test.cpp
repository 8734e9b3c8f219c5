#include "testmap.h"

#include "mapdoc/instances/prefab.h"
#include "mapdoc/visibility/editscopes.h"

namespace {

struct Host : IMapDocHost {
    void OnDocumentModified(CMapDoc&) override {}
    bool AcceptsReferenceUpdates(const CMapDoc&) override { return true; }
};

// A town with a prefab: of a room with a lamp, or of a hall in which that room is a prefab.
struct PrefabEditsTest : MapDocTest {
    PrefabEditsTest() {
        const CDisableUndo disableUndo;
        for (const char* path : {"maps/room.kmap", "maps/other.kmap", "maps/hall.kmap"}) {
            CMapDoc map;
            EXPECT_TRUE(map.NewMap(path));
            if (path == std::string("maps/hall.kmap"))
                Place(map, "maps/room.kmap");
            else
                map.CreateNode<CMapNode>("lamp")->SetOrigin({1, 0, 0});
            EXPECT_TRUE(map.SaveMapFile());
        }
        for (const char* path : kMaps) m_Files[path] = m_Workspace.Read(path);
    }
    static CMapPrefab& Place(CMapDoc& map, const char* path) {
        auto* prefab = map.CreateNode<CMapPrefab>("prefab");
        prefab->SetTargetMapPath(path);
        return *prefab;
    }
    static void Do(const std::function<void()>& edit) {
        const CUndoScope undo("Edit");
        edit();
    }
    // The prefabs that lead to the lamp.
    static std::vector<IMapEditScope*> FindRoom(CMapPrefab& prefab) {
        std::vector<IMapEditScope*> scopes{&prefab};
        if (prefab.GetTargetWorld())
            for (CMapPrefab* inner : prefab.GetTargetWorld()->GetAllChildrenOfType<CMapPrefab>())
                scopes.push_back(inner);
        return scopes;
    }
    static float LampAt(const CMapWorld* world) {
        const CMapNode* lamp = world ? world->FindNodeByName("lamp") : nullptr;
        return lamp ? lamp->GetOrigin().x - world->GetOrigin().x : 0;
    }
    static float LampAt(CMapPrefab& prefab) {
        return LampAt(static_cast<CMapPrefab&>(FindRoom(prefab).back()->GetScopeNode()).GetTargetWorld());
    }
    static void MoveLamp(CMapDoc& town, CMapPrefab& prefab, float x) {
        town.GetEditScopes().SetScopes(FindRoom(prefab));
        Do([&] { town.GetEditScopes().GetEditedContent()->GetChildNodes()[0]->SetOrigin({x, 0, 0}); });
        town.GetEditScopes().SetScopes({});
    }
    float LampOnDisk(const std::string& path = "maps/room.kmap") {
        m_Workspace.Write("content/village/maps/read.kmap", m_Workspace.Read("content/village/" + path));
        CMapDoc room(MAPDOC_NOT_INTERACTIVE);
        return room.LoadMapFile("maps/read.kmap") ? LampAt(room.GetWorld()) : 0;
    }
    Host m_Host;
    static constexpr const char* kMaps[] = {"content/village/maps/room.kmap", "content/village/maps/hall.kmap"};
    std::map<std::string, std::string> m_Files; // as they were at first
};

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
             town.DeleteNode(&prefab);
             CMapDoc room;
             ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
             EXPECT_EQ(LampAt(room.GetWorld()), 2);
         }},
        {"the inner one isn't loaded any more",
         [](CMapDoc&, CMapPrefab& prefab) {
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
                CMapPrefab* prefab = nullptr;
                Do([&] { prefab = &Place(town, path); });
                const DmElementHandle_t handle = prefab->GetHandle();
                MoveLamp(town, *prefab, 2);
                const int steps = g_pDataModel->GetUndoRecordCount();
                Do([&] { act(town, *prefab); });
                EXPECT_TRUE(town.HasUnsavedChanges());
                while (isUndone && g_pDataModel->GetUndoRecordCount() > steps) g_pDataModel->Undo();
                if (isUndone && g_pDataModel->GetElement(handle)) {
                    EXPECT_EQ(LampAt(*prefab), 2);
                }
                ASSERT_TRUE(town.SaveMapFile());
                EXPECT_EQ(LampOnDisk(), 2);
                if (isUndone && g_pDataModel->GetElement(handle)) {
                    while (LampAt(*prefab) == 2 && g_pDataModel->HasUndoData()) g_pDataModel->Undo();
                    ASSERT_TRUE(town.SaveMapFile());
                    EXPECT_EQ(LampOnDisk(), 1);
                }
                g_pDataModel->WipeUndo();
                town.ReleaseMapFile();
                for (const auto& [file, content] : m_Files) m_Workspace.Write(file, content);
                EXPECT_FALSE(g_pDataModel->GetFileRoot(g_pDataModel->FindFileId("maps/room.kmap")));
            }
}

// For its file, a map gets its own values for a moment, and a prefab in it would show another map.
TEST_F(PrefabEditsTest, TheMapThatAVariableChoosesStaysWhileTheOneAroundItIsSavedOrCopied) {
    CMapDoc town(0, &m_Host);
    {
        const CDisableUndo disableUndo;
        CMapDoc hall;
        ASSERT_TRUE(hall.LoadMapFile("maps/hall.kmap") && town.NewMap("maps/town.kmap"));
        hall.GetRootElement()->m_Variables->AddVariable("which", "resource", "maps/room.kmap");
        hall.GetWorld()->GetChildNodes()[0]->BindVariable("Map File", "which");
        ASSERT_TRUE(hall.SaveMapFile());
    }
    const CUndoScope undo("Test");
    CMapPrefab& hall = Place(town, "maps/hall.kmap");
    hall.SetVariableOverride("which", "maps/other.kmap");
    town.GetEditScopes().SetScopes(FindRoom(hall));
    const CMapWorld* shown = town.GetActiveWorld();
    for (const float x : {2.0f, 3.0f}) {
        town.GetActiveWorld()->FindNodeByName("lamp")->SetOrigin({x, 0, 0});
        CMapDoc tool(MAPDOC_NOT_INTERACTIVE);
        ASSERT_TRUE(tool.LoadMapFile("maps/hall.kmap"));
        EXPECT_EQ(LampAt(*tool.GetWorld()->GetAllChildrenOfType<CMapPrefab>()[0]), 1);
        EXPECT_EQ(town.GetActiveWorld(), shown);
        hall.GetTargetWorld()->GetChildNodes()[0]->SetOrigin({0, 0, x});
        ASSERT_TRUE(town.SaveMapFile());
        EXPECT_EQ(town.GetActiveWorld(), shown);
        EXPECT_EQ(LampOnDisk("maps/other.kmap"), x);
        EXPECT_EQ(LampOnDisk(), 1);
    }
}

} // namespace
