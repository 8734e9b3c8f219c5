// What goes from one map into another, and back with undo, is in one place.

#include "prefabedits.h"

namespace {

using DraggedNodesTest = PrefabEditsTest;

// Steps of two maps lead there.
TEST_F(DraggedNodesTest, ANodeIsOnceAmongTheChildrenOfItsMap) {
    CMapDoc town(0, &m_Host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    CMapPrefab& room = Place(town, "maps/room.kmap");
    town.Activate();
    town.GetEditScopes().SetScopes({&room});
    CMapNode* lamp = room.GetTargetWorld()->FindNodeByName("lamp");
    Do([&] { ASSERT_TRUE(town.GetWorld()->AddChild(lamp)); });
    town.GetEditScopes().SetScopes({});
    Do([&] { town.CreateNode<CMapNode>("group")->AddChild(lamp); });
    town.GetEditScopes().SetScopes({&room});
    g_pDataModel->Undo();
    g_pDataModel->Redo();
    town.GetEditScopes().SetScopes({});
    g_pDataModel->Undo();
    EXPECT_EQ(town.GetWorld()->GetChildNodes(), (CUtlVector<CMapNode*>{&room, lamp}));
}

} // namespace
