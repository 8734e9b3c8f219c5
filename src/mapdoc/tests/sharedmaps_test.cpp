#include "testmap.h"

#include "mapdoc/instances/prefab.h"
#include "mapdoc/visibility/editscopes.h"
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

} // namespace
