/*
 * Writes a room with a lamp at x = 1, another map like it and a hall that places the room, then
 * gives tests the steps to edit the room where a town shows it. A test places a prefab, enters it
 * through the edit scopes and moves the lamp. It can then compare the map shown in memory, the
 * unsaved maps of the file manager and the file on disk, because the lamp's position tells which
 * state each of them has.
 */
#pragma once
// For tests of maps that are edited where a prefab shows them.

#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "testmap.h"

// A town with a prefab: of a room with a lamp, or of a hall in which that room is a prefab.
struct PrefabEditsTest : MapDocTest {
    struct Host : IMapDocHost {
        void OnDocumentModified(CMapDoc&) override {}
        bool AcceptsReferenceUpdates(const CMapDoc&) override { return accepts; }
        bool accepts = true;
    };
    PrefabEditsTest() {
        const CDisableUndo disableUndo;
        // The room has to be on disk before the hall is made, since the hall's prefab points to
        // it.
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
        const CUndoScope undo("Place");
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
        // Measured from the world's own origin, so only the offset within the map counts. A
        // missing world or lamp gives 0, which no test expects.
        return lamp ? lamp->GetOrigin().x - world->GetOrigin().x : 0;
    }
    static float LampAt(CMapPrefab& prefab) {
        return LampAt(static_cast<CMapPrefab&>(FindRoom(prefab).back()->GetScopeNode()).GetTargetWorld());
    }
    static void MoveLamp(CMapDoc& town, CMapPrefab& prefab, float x) {
        town.GetEditScopes().SetScopes(FindRoom(prefab));
        // The scopes run from the outer prefab to the inner one, so the edited content is the
        // room, whose first child is the lamp.
        Do([&] { town.GetEditScopes().GetEditedContent()->GetChildNodes()[0]->SetOrigin({x, 0, 0}); });
        town.GetEditScopes().SetScopes({});
    }
    // Of the rooms with edits that aren't on disk.
    static std::string TellUnsavedLamps() {
        std::string text;
        for (const auto& [path, root] : g_pMapFileManager->GetUnsavedMaps())
            if (path.ends_with("maps/room.kmap")) text += std::to_string(int(LampAt(root->m_World))) + " ";
        return text;
    }
    float LampOnDisk(const std::string& path = "maps/room.kmap") {
        // Loading the room by its own path can give the unsaved map in memory, so the file is
        // copied to another name and read there.
        m_Workspace.Write("content/village/maps/read.kmap", m_Workspace.Read("content/village/" + path));
        CMapDoc room(MAPDOC_NOT_INTERACTIVE);
        return room.LoadMapFile("maps/read.kmap") ? LampAt(room.GetWorld()) : 0;
    }
    Host m_Host;
    static constexpr const char* kMaps[] = {"content/village/maps/room.kmap", "content/village/maps/hall.kmap"};
    std::map<std::string, std::string> m_Files; // as they were at first
};
