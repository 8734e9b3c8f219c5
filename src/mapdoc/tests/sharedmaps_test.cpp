#include "testmap.h"

#include "common/tests/logcapture.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "morv0/random.h"

#include <regex>
#include <set>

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
                if (random.RandomInt(0, 1)) scopes.SetScopes({});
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

// Two towns show the same rooms, one of which is open by itself. Somebody edits these in place, gives the prefabs other
// maps and values, deletes and places them, undoes some of it, saves, and closes a map without saving.
struct SharedMapsTest : MapDocTest {
    static constexpr const char* kRooms[] = {"maps/kitchen.kmap", "maps/cellar.kmap", "maps/hall.kmap"};
    static constexpr const char* kOpened[] = {"maps/west.kmap", "maps/east.kmap", kRooms[2]};

    struct Edit_t {
        std::string node, file;
        int document;
        bool isDone = true; // else it was undone
        bool isPut = false; // into a closed prefab
    };

    CMapPrefab* Place(CMapDoc& map, CMapNode* parent, const char* path) {
        auto* prefab = map.CreateNode<CMapPrefab>("prefab", parent);
        prefab->SetTargetMapPath(path);
        return prefab;
    }

    using Names = std::set<std::string>; // of the nodes that were made here

    Names ReadNames(const std::string& path) const {
        static const std::regex name("edit\\d+_\\d+_");
        const std::string text = m_Workspace.Read("content/village/" + path);
        return {std::sregex_token_iterator(text.begin(), text.end(), name), std::sregex_token_iterator()};
    }

    // Each element has one of its own, and the lamp always the same.
    void ExpectIds(const std::string& path, const std::string& lamp) const {
        const std::string text = m_Workspace.Read("content/village/" + path);
        constexpr std::string_view kBegin = "\"id\" \"elementid\" \"";
        std::set<std::string> ids;
        for (size_t at = text.find(kBegin); at != text.npos; at = text.find(kBegin, at + 1)) {
            const std::string id = text.substr(at + kBegin.size(), 36);
            EXPECT_TRUE(ids.insert(id).second) << id << " is twice in " << path;
        }
        EXPECT_TRUE(ids.contains(lamp)) << path;
    }

    // Where nobody has unsaved edits, everybody sees what is on disk.
    void ExpectShownAsSaved(const CMapWorld& world) {
        const std::string path = GetContentPathOfMap(g_pMapFileManager->GetFilePath(*world.GetHolder()));
        Names names;
        for (const CMapNode* node : world.GetChildNodes()) {
            if (TextView(node->GetName()).starts_with("edit")) names.insert(node->GetName());
            const auto* prefab = ElementCast<CMapPrefab>(const_cast<CMapNode*>(node));
            if (prefab && prefab->GetTargetWorld()) ExpectShownAsSaved(*prefab->GetTargetWorld());
        }
        const auto isIt = [&](const auto& unsaved) { return GetContentPathOfMap(unsaved.path) == path; };
        if (std::ranges::none_of(g_pMapFileManager->GetUnsavedMaps(), isIt)) {
            EXPECT_EQ(names, ReadNames(path)) << path;
        }
    }

    // The rooms, of which the last has the first one inside, and two maps that show all of them. The third document
    // opens a room itself.
    void MakeMaps(std::span<CMapDoc> documents) {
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
            m_Lamps[path] = UniqueIdToString(lamp->GetId());
        }
        for (int i : {0, 1}) {
            ASSERT_TRUE(documents[i].NewMap(kOpened[i]));
            for (const char* path : kRooms) Place(documents[i], nullptr, path);
            ASSERT_TRUE(documents[i].SaveMapFile(nullptr, MapEncoding::Text));
        }
        ASSERT_TRUE(documents[2].LoadMapFile(kOpened[2]));
    }

    void EditAtRandom(int seed, int count) {
        CUniformRandomStreamImpl random(seed);
        const auto pick = [&random](const auto& list) {
            return list[size_t(random.RandomInt(0, int(std::size(list)) - 1))];
        };
        std::vector<Edit_t> edits;
        std::map<std::pair<DmElementHandle_t, int>, size_t> steps; // of a map's history, which are such edits
        CMapDoc documents[3]{CMapDoc(0, &m_Host), CMapDoc(0, &m_Host), CMapDoc(0, &m_Host)};
        ASSERT_NO_FATAL_FAILURE(MakeMaps(documents));
        int active = 0;
        Names torn; // files
        LogCapture log;
        const auto save = [&](int saved) {
            EXPECT_TRUE(documents[saved].SaveMapFile(pick(std::array{(const char*)nullptr, kOpened[saved]}),
                                                     MapEncoding::Text));
            EXPECT_FALSE(documents[saved].HasUnsavedChanges());
            for (const char* path : kRooms) {
                EXPECT_EQ(m_Workspace.Read(std::string("content/village/") + path).find("shown"), std::string::npos);
                ExpectIds(path, m_Lamps[path]);
            }
            for (const Edit_t& edit : edits)
                if (edit.document == saved && !torn.contains(edit.file)) {
                    EXPECT_EQ(ReadNames(edit.file).contains(edit.node), edit.isDone)
                        << edit.node << " in " << edit.file;
                }
        };
        documents[active].Activate();
        for (int i = 0; i < count; ++i) {
            SCOPED_TRACE(i);
            EXPECT_TRUE(!torn.empty() || log.text.find("was edited in") == log.text.npos) << log.text;
            CMapDoc& document = documents[active];
            CEditScopeStack& scopes = document.GetEditScopes();
            CMapRootElement* root = document.GetActiveRootElement();
            const int step = root->m_History.GetUndoStepCount();
            const auto prefabs = scopes.GetEditedContent()->GetAllChildrenOfType<CMapPrefab>(MAPWALK_SKIP_WORLDS);
            const int action = random.RandomInt(0, 18);
            if (action == 0) { // goes to another map
                if (random.RandomInt(0, 1)) scopes.SetScopes({});
                active = random.RandomInt(0, 2);
                documents[active].Activate();
                for (const CMapDoc& open : documents) // what is open in others is updated when these are turned to
                    if (&open == &documents[active] || open.GetEditScopes().GetScopes().empty())
                        ExpectShownAsSaved(*open.GetWorld());
            } else if (action == 1) {
                save(active);
            } else if (action == 2 && random.RandomInt(0, 3) == 0) {
                random.RandomInt(0, 1) ? document.ReleaseMapFile() : void(document.LoadMapFile(kRooms[1]));
                ASSERT_TRUE(document.LoadMapFile(kOpened[active]));
                document.Activate();
                for (Edit_t& edit : edits)
                    if (edit.document == active) edit.document = -1; // they may be gone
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
                if (edit != steps.end() && root->m_History.GetUndoStepCount() != step) {
                    Edit_t& undone = edits[edit->second];
                    undone.isDone = !isUndo;
                }
                for (const char* path : kRooms) // then the user is told that the edits of one are lost
                    if (log.text.find(path + std::string(" was edited in another place")) != log.text.npos)
                        torn.insert(path);
                log.text = "";
            } else {
                const CUndoScope undo("Edit");
                const bool isRoom = root != documents[0].GetRootElement() && root != documents[1].GetRootElement();
                CMapPrefab* prefab = prefabs.empty() ? nullptr : pick(prefabs);
                const char* room = kRooms[random.RandomInt(0, isRoom ? 1 : 2)]; // none comes to show itself
                if (action == 10 && prefab) {
                    prefab->SetTargetMapPath(random.RandomInt(0, 3) ? room : "");
                } else if (action == 11 && prefab) {
                    document.DeleteNode(prefab);
                } else if (action == 12 && !isRoom) {
                    Place(document, nullptr, room);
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
                } else if (action == 16 && prefab) { // cut and pasted
                    CMapNode* cut = prefab;
                    document.CloneObjects({&cut, 1});
                    document.DeleteNode(prefab);
                } else if (action == 17 && prefab && isRoom) {
                    prefab->SetLoadIfNested(!prefab->m_bLoadIfNested);
                } else if (action == 18 && prefab && prefab->GetTargetWorld()) {
                    edits.push_back({"edit" + std::to_string(edits.size()) + "_" + std::to_string(i) + "_",
                                     prefab->GetTargetMapPath(),
                                     active});
                    EXPECT_TRUE(prefab->AddChild(document.CreateNode<CMapNode>(edits.back().node.c_str())));
                    steps[{root->GetHandle(), step + 1}] = edits.size() - 1;
                    edits.back().isPut = true;
                    continue;
                } else {
                    edits.push_back({"edit" + std::to_string(edits.size()) + "_" + std::to_string(i) + "_",
                                     GetContentPathOfMap(g_pMapFileManager->GetFilePath(*root->GetHolder())),
                                     active});
                    document.CreateNode<CMapNode>(edits.back().node.c_str());
                    steps[{root->GetHandle(), step + 1}] = edits.size() - 1;
                    continue;
                }
                if (g_pDataModel->HasItemsInCurrentGroup()) steps.erase({root->GetHandle(), step + 1});
            }
        }
        for (int i = 0; i < 3; ++i) {
            documents[i].GetEditScopes().SetScopes({});
            save(i);
        }
        for (int i = 0; i < 3; ++i) {
            save(i);
            ExpectShownAsSaved(*documents[i].GetWorld());
        }
    }
    Host m_Host;
    std::map<std::string, std::string> m_Lamps; // their ids, by the rooms
};

TEST_F(SharedMapsTest, EditsInPlaceAreSavedWithTheirDocument) {
    for (int seed = 1; seed <= 10 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        EditAtRandom(seed, 60);
    }
}

} // namespace
