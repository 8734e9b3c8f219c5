/*
 * Checks both halves of the snapshots: vertices of painted models and baked light. The first test
 * follows one snapshot from its creation through a saved and loaded copy, a changed model and a
 * rebuild to a lookup by its old short name. The second sends light through bytes and back.
 */
#include "mapdoc/snapshots/meshsnapshot.h"
#include "mapdoc/tests/testmap.h"

namespace {

TEST_F(MapDocTest, SnapshotsTellThatAModelHasChanged) {
    const CUndoScope undo("Test");
    CMapRootElement& root = *m_Map.GetRootElement();
    MeshDrawCallVertices_t wall{{{1, 2, 3}}, {{0, 0, 1}}, {{4, 5}}, "materials/a.kmat", "old"};
    EXPECT_FALSE(FindMeshSnapshot(root, "wall.kmdl", "wall.kmesh"));
    CDmeReferencedMeshSnapshot* snapshot = FindOrCreateMeshSnapshot(root, "wall.kmdl", "wall.kmesh");
    // The new snapshot has no draw calls, so this fills it and still answers Current.
    EXPECT_EQ(snapshot->Update({&wall, 1}), MeshSnapshotState::Current);
    EXPECT_EQ(snapshot->m_DrawCalls.GetElement(0)->m_Positions[0], Vector(1, 2, 3));

    SaveText(m_Map, "maps/copy.kmap");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    snapshot = FindMeshSnapshot(*loaded.GetRootElement(), "wall.kmdl", "wall.kmesh");
    ASSERT_TRUE(snapshot);
    // Equal bytes must give the hash that was read from the file.
    EXPECT_EQ(snapshot->Update({&wall, 1}), MeshSnapshotState::Current);
    // Only the bytes decide whether it is outdated; the new position shows which vertices are
    // stored.
    wall.bytes = "new";
    wall.positions = {{7, 8, 9}};
    const int painter = 0, drawCall = 0;
    EXPECT_TRUE(snapshot->SetUser(&painter, {&drawCall, 1}));
    EXPECT_FALSE(snapshot->SetUser(&painter, {&drawCall, 1})) << "it is known";
    EXPECT_EQ(snapshot->Update({&wall, 1}), MeshSnapshotState::Outdated);
    EXPECT_EQ(snapshot->GetUsers()[0].state, MeshSnapshotState::Outdated);
    EXPECT_EQ(snapshot->m_DrawCalls.GetElement(0)->m_Positions[0], Vector(1, 2, 3)) << "the paint needs the old ones";
    snapshot->Rebuild({&wall, 1});
    EXPECT_EQ(snapshot->GetUsers()[0].state, MeshSnapshotState::Current);
    EXPECT_EQ(snapshot->Update({&wall, 1}), MeshSnapshotState::Current);
    EXPECT_EQ(snapshot->m_DrawCalls.GetElement(0)->m_Positions[0], Vector(7, 8, 9));

    // The full key now finds nothing, so the search by mesh name has to find it and write the full
    // name back.
    snapshot->m_MeshResourceName = "wall.kmesh"; // as in older files
    EXPECT_EQ(FindOrCreateMeshSnapshot(*loaded.GetRootElement(), "wall.kmdl", "wall.kmesh"), snapshot);
    EXPECT_STREQ(snapshot->m_MeshResourceName->String(), "wall.kmdl:wall.kmesh");
}

TEST_F(MapDocTest, VertexLightIsStoredAsColors) {
    const CUndoScope undo("Test");
    auto* data = g_pDataModel->CreateElement<CDmeNodeInstanceData>("12.4.57", m_Map.GetRootElement()->GetFileId());
    // One colour with one position but two normals. 0.5 * 255 = 127.5 and 0.999 * 255 = 254.745
    // lose their fractions.
    data->SetLighting({{{1, 0.5f, 0, 0.999f}}, {{1, 2, 3}}, {{0, 0, 1}, {0, 0, 1}}});
    EXPECT_EQ(data->m_Colors[0], (Color{255, 127, 0, 254}));
    const VertexLighting_t lighting = data->GetLighting();
    // This is 127 / 255, not the 0.5 that went in.
    EXPECT_FLOAT_EQ(lighting.colors[0].y, 0.49803925f);
    EXPECT_EQ(lighting.positions.Count(), 1);
    EXPECT_TRUE(lighting.normals.empty()) << "they don't fit";
}

} // namespace
