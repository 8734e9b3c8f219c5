#include "testmap.h"

#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "morv0/random.h"

namespace {

struct Host : IMapDocHost {
    void OnDocumentModified(CMapDoc&) override {}
    bool AcceptsReferenceUpdates(const CMapDoc&) override { return true; }
};

// Where the nodes of a map stand in it, wherever it stands itself.
std::string Describe(const CMapWorld& world) {
    std::string text;
    for (const CMapNode* node : world.GetChildNodes()) {
        const Vector place = node->GetOrigin() - world.GetOrigin();
        text += CUtlString::CreateFormatted("%i at %g %g; ", int(node->m_nNodeID), place.x, place.y);
    }
    return text;
}

// A town shows a room twice, the room is open in a tab of its own, and somebody does this and that in both.
TEST_F(MapDocTest, MapsThatShowEachOtherStayTheSameThroughAllEdits) {
    Host host;
    for (int seed = 1; seed <= 10; ++seed) {
        SCOPED_TRACE(seed);
        CUniformRandomStreamImpl random(seed);
        CMapDoc town(0, &host), room(0, &host);
        const std::string townPath = "maps/town" + std::to_string(seed) + ".kmap";
        const std::string roomPath = "maps/room" + std::to_string(seed) + ".kmap";
        ASSERT_TRUE(town.NewMap(townPath.c_str()) && room.NewMap(roomPath.c_str()));
        CMapPrefab* prefabs[2];
        {
            const CDisableUndo disableUndo;
            for (int i = 0; i < 3; ++i) room.CreateNode<CMapNode>("lamp")->SetOrigin({float(i), 0, 0});
            ASSERT_TRUE(room.SaveMapFile());
            for (CMapPrefab*& prefab : prefabs) {
                prefab = town.CreateNode<CMapPrefab>("room");
                prefab->SetTargetMapPath(roomPath.c_str());
                prefab->SetOrigin({float(random.RandomInt(10, 1000)), 7, 0});
            }
        }
        std::map<DmElementHandle_t, std::vector<std::string>> steps; // what each map was after each step of its own
        CMapDoc* active = &town;
        const auto note = [&](bool isUndo) {
            CMapRootElement& root = *active->GetActiveRootElement();
            std::vector<std::string>& states = steps[root.GetHandle()];
            const size_t count = size_t(root.m_History.GetUndoStepCount());
            const std::string now = Describe(*root.m_World);
            if (isUndo && count < states.size()) {
                EXPECT_TRUE(states[count].empty() || now == states[count]) << now << "\ninstead of\n" << states[count];
            }
            states.resize(count);
            states.push_back(now);
        };
        town.Activate();
        for (int i = 0; i < 60; ++i) {
            note(false);
            CEditScopeStack& scopes = active->GetEditScopes();
            const int action = random.RandomInt(0, 9);
            if (action == 0) { // turns to the other map
                scopes.SetScopes({});
                active = active == &town ? &room : &town;
                active->Activate();
            } else if (action <= 2 && active == &town) {
                CMapPrefab* opened = prefabs[random.RandomInt(0, 1)];
                action == 1 ? scopes.SetScopes({opened}) : scopes.SetScopes({});
            } else if (action == 3) {
                EXPECT_TRUE(active->SaveMapFile());
            } else if (action <= 5) {
                g_pDataModel->Undo();
                note(true);
            } else {
                const CUndoScope undo("Edit");
                const CUtlVector<CMapNode*> nodes = scopes.GetEditedContent()->GetChildNodes();
                CMapNode* node = nodes[random.RandomInt(0, nodes.Count() - 1)];
                if (action == 6 && active->GetActiveRootElement() != town.GetRootElement())
                    active->CloneObjects({&node, 1});
                else
                    node->SetOrigin(node->GetOrigin() + Vector(float(random.RandomInt(1, 9)), float(i), 0));
            }
        }
        for (CMapDoc* map : {&town, &room}) {
            map->GetEditScopes().SetScopes({});
            map->Activate();
            EXPECT_TRUE(map->SaveMapFile());
        }
        const std::string wanted = Describe(*room.GetWorld());
        for (const CMapPrefab* prefab : prefabs) EXPECT_EQ(Describe(*prefab->GetTargetWorld()), wanted);
        town.ReleaseMapFile();
        room.ReleaseMapFile();
        ASSERT_TRUE(room.LoadMapFile(roomPath.c_str()));
        EXPECT_EQ(Describe(*room.GetWorld()), wanted);
    }
}

// Two towns show the same rooms, and somebody edits these in place, gives the prefabs other maps and values, deletes
// and places them, undoes some of it, saves, and closes a town without saving.
struct SharedMapsTest : MapDocTest {
    static constexpr const char* kRooms[] = {"maps/kitchen.kmap", "maps/cellar.kmap", "maps/hall.kmap"};
    static constexpr const char* kTowns[] = {"maps/west.kmap", "maps/east.kmap"};

    struct Edit_t {
        std::string node, file;
        int town;
        bool isDone = true; // else it was undone
    };

    CMapPrefab* Place(CMapDoc& map, CMapNode* parent, const char* path) {
        auto* prefab = map.CreateNode<CMapPrefab>("prefab", parent);
        prefab->SetTargetMapPath(path);
        return prefab;
    }

    void EditAtRandom(int seed, int count) {
        CUniformRandomStreamImpl random(seed);
        const auto pick = [&random](const auto& list) {
            return list[size_t(random.RandomInt(0, int(std::size(list)) - 1))];
        };
        std::vector<Edit_t> edits;
        std::map<std::pair<DmElementHandle_t, int>, size_t> steps; // of a map's history, which are such edits
        CMapDoc towns[2]{CMapDoc(0, &m_Host), CMapDoc(0, &m_Host)};
        {
            const CDisableUndo disableUndo;
            for (const char* path : kRooms) {
                CMapDoc room;
                ASSERT_TRUE(room.NewMap(path));
                if (path == kRooms[2]) Place(room, nullptr, kRooms[0]);
                auto* lamp = room.CreateNode<CMapGameDataNode>("lamp");
                lamp->SetGameClassName("light_lamp");
                for (const char* key : {"targetname", "radius"}) {
                    room.GetRootElement()->m_Variables->AddVariable(key, "string", "own");
                    lamp->BindVariable(key, key);
                }
                ASSERT_TRUE(room.SaveMapFile(nullptr, MapEncoding::Text));
            }
            for (int i : {0, 1}) {
                ASSERT_TRUE(towns[i].NewMap(kTowns[i]));
                for (const char* path : kRooms) Place(towns[i], nullptr, path);
                ASSERT_TRUE(towns[i].SaveMapFile(nullptr, MapEncoding::Text));
            }
        }
        int active = 0;
        const auto save = [&](int town) {
            EXPECT_TRUE(towns[town].SaveMapFile(nullptr, MapEncoding::Text));
            EXPECT_FALSE(towns[town].HasUnsavedChanges());
            for (const char* path : kRooms)
                EXPECT_EQ(m_Workspace.Read(std::string("content/village/") + path).find("shown"), std::string::npos);
            for (const Edit_t& edit : edits)
                if (edit.town == town) {
                    const std::string text = m_Workspace.Read("content/village/" + edit.file);
                    EXPECT_EQ(text.find('"' + edit.node + '"') != text.npos, edit.isDone)
                        << edit.node << " in " << edit.file;
                }
        };
        towns[active].Activate();
        for (int i = 0; i < count; ++i) {
            SCOPED_TRACE(i);
            CMapDoc& town = towns[active];
            CEditScopeStack& scopes = town.GetEditScopes();
            CMapRootElement* root = town.GetActiveRootElement();
            const int step = root->m_History.GetUndoStepCount();
            const auto prefabs = scopes.GetEditedContent()->GetAllChildrenOfType<CMapPrefab>(MAPWALK_SKIP_WORLDS);
            const int action = random.RandomInt(0, 15);
            if (action == 0) { // goes to the other town
                scopes.SetScopes({});
                active = 1 - active;
                towns[active].Activate();
            } else if (action == 1) {
                save(active);
            } else if (action == 2 && random.RandomInt(0, 3) == 0) {
                town.ReleaseMapFile();
                ASSERT_TRUE(town.LoadMapFile(kTowns[active]));
                town.Activate();
                for (Edit_t& edit : edits)
                    if (edit.town == active) edit.town = -1; // they may be gone
            } else if (action <= 4) {
                scopes.SetScopes({});
            } else if (action <= 7 && !prefabs.empty()) {
                std::vector<IMapEditScope*> path = scopes.GetScopes();
                path.push_back(pick(prefabs));
                if (path.back()->CanOpen() && path.back()->GetScopeContent()) scopes.SetScopes(path);
            } else if (action <= 9) {
                const bool isUndo = random.RandomInt(0, 2) > 0;
                isUndo ? g_pDataModel->Undo() : g_pDataModel->Redo();
                const auto edit = steps.find({root->GetHandle(), isUndo ? step : step + 1});
                if (edit != steps.end() && root->m_History.GetUndoStepCount() != step)
                    edits[edit->second].isDone = !isUndo;
            } else {
                const CUndoScope undo("Edit");
                const bool isRoom = root != town.GetRootElement(); // which must not come to show itself
                CMapPrefab* prefab = prefabs.empty() ? nullptr : pick(prefabs);
                const char* room = kRooms[random.RandomInt(0, isRoom ? 1 : 2)];
                if (action == 10 && prefab) {
                    prefab->SetTargetMapPath(random.RandomInt(0, 3) ? room : "");
                } else if (action == 11 && prefab) {
                    town.DeleteNode(prefab);
                } else if (action == 12 && !isRoom) {
                    Place(town, nullptr, room);
                } else if (CMapNode* lamp = root->m_World->FindNodeByName("lamp"); action == 12 && lamp) {
                    const char* key = pick(std::array{"targetname", "radius"});
                    switch (random.RandomInt(0, 2)) {
                    case 0: root->m_Variables->SetVariableValue(key, ("own" + std::to_string(i)).c_str()); break;
                    case 1: lamp->RemoveVariableBinding(key); break;
                    case 2: lamp->BindVariable(key, key); break;
                    }
                } else if (action == 13 && !isRoom && prefab) {
                    prefab->SetVariableOverride(pick(std::array{"targetname", "radius"}),
                                                ("shown" + std::to_string(i)).c_str());
                } else {
                    edits.push_back({"edit" + std::to_string(edits.size()) + "_" + std::to_string(i) + "_",
                                     GetContentPathOfMap(g_pMapFileManager->GetFilePath(*root->GetHolder())),
                                     active});
                    town.CreateNode<CMapNode>(edits.back().node.c_str());
                    steps[{root->GetHandle(), step + 1}] = edits.size() - 1;
                    continue;
                }
                if (g_pDataModel->HasItemsInCurrentGroup()) steps.erase({root->GetHandle(), step + 1});
            }
        }
        for (const int town : {0, 1}) {
            towns[town].GetEditScopes().SetScopes({});
            save(town);
        }
        save(0);
    }
    Host m_Host;
};

TEST_F(SharedMapsTest, EditsInPlaceAreSavedWithTheirDocument) {
    for (int seed = 1; seed <= 10 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        EditAtRandom(seed, 60);
    }
}

} // namespace
