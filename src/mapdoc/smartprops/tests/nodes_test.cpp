// Nodes that are little more than their members, and all types together.

#include "common/tests/logcapture.h"
#include "mapdoc/groups/groups.h"
#include "mapdoc/locators/locator.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/tests/testmap.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

namespace {

struct SpecialNodesTest : MapDocTest {
    SpecialNodesTest() {
        // The fixture is made anew for each test, but the classes are to be added once in the
        // process. The comma yields true after the call, which gives the static something to hold.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
    }
    template <class Node> Node* Make(const char* name, CMapNode* parent = nullptr) {
        return m_Map.CreateNode<Node>(name, parent);
    }
};

TEST_F(SpecialNodesTest, AllTypesOfNodes) {
    // The callback fills nodes before they are tested: groups get a child and meshes a small grid,
    // so that these types are not tested empty.
    TestAllMapNodeTypes([](CMapNode& node) {
        if (node.IsGroup()) node.GetMapDoc()->CreateNode<CMapNode>("", &node);
        if (auto* mesh = ElementCast<CMapMeshBase>(&node)) mesh->GetPolyMesh() = MakeGrid(1, 1);
    });
}

TEST_F(SpecialNodesTest, MapsOfOtherEditorsAreImportedFirst) {
    LogCapture log;
    // The ending is in capitals, so this also shows that its case doesn't matter.
    EXPECT_FALSE(CMapDoc().LoadMapFile("maps/old.KMF"));
    EXPECT_EQ(log.text, "Do not load kmf files in tolmer, import to a kmap first!\n");
}

TEST_F(SpecialNodesTest, OlderMapsHaveWholeWeights) {
    const CUndoScope undo("Test");
    auto* group = Make<CMapWeightedGroup>("group");
    Make<CMapNode>("content", group);
    // Writes the older attribute by hand, as an integer. Loading must move its 3 into
    // m_flProbability and drop the attribute itself.
    group->SetValue("selectionWeight", 3);
    SaveText(m_Map, "maps/old.kmap");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/old.kmap"));
    const auto* same = ElementCast<CMapWeightedGroup>(loaded.GetWorld()->FindNodeByReferenceID(group->m_nReferenceID));
    ASSERT_TRUE(same);
    EXPECT_EQ(same->m_flProbability, 3);
    EXPECT_FALSE(same->HasAttribute("selectionWeight"));
    // Negative weights are raised to 0.
    group->SetSelectionWeight(-5);
    EXPECT_EQ(group->m_flProbability, 0);
}

TEST_F(SpecialNodesTest, LayersAreShownByTheirEntity) {
    const CUndoScope undo("Test");
    EXPECT_STREQ(Make<CMapSpawnGroup>("abc")->GetBuildInfo().layerName.Get(), "map_sg_abc");
    auto* lamp = Make<CMapGameDataNode>("");
    // The entity says "Winter" and the layer below "winter", and they must still find each other.
    lamp->SetKeyValue("layerName", "Winter");
    lamp->SetKeyValue("spawnflags", "0");
    auto* layer = Make<CMapWorldLayer>("layer");
    EXPECT_STREQ(layer->GetDisplayName().Get(), "World Layer <unnamed>");
    layer->SetOwnLayerName("winter");
    EXPECT_STREQ(layer->GetBuildInfo().layerName.Get(), "world_layer_winter");
    EXPECT_TRUE(layer->ExcludedFromHitTest());
    // Called by hand so that the layer looks for its entity again. With spawnflags of 0 it stays
    // excluded from hit tests, and with 1, after the second call, it no longer is.
    layer->OnAddedToMapDoc(&m_Map);
    EXPECT_TRUE(layer->ExcludedFromHitTest());
    lamp->SetKeyValue("spawnflags", "1");
    layer->OnAddedToMapDoc(&m_Map);
    EXPECT_FALSE(layer->ExcludedFromHitTest());
}

TEST_F(SpecialNodesTest, TransformsCarryOnlyOthers) {
    const CUndoScope undo("Test");
    auto* parent = Make<CMapTransform>("parent");
    auto* locator = Make<CMapLocator>("locator", parent);
    auto* other = Make<CMapNode>("other", parent);
    locator->SetOrigin({2, 0, 0});
    other->SetOrigin({2, 0, 0});
    // A turn of 90 degrees takes (2, 0, 0) to (0, 2, 0), and the move by 1 makes it (1, 2, 0). The
    // locator follows and turns too, while the plain node stays where it was.
    parent->SetOriginAndAngles({1, 0, 0}, {0, 90, 0});
    EXPECT_LT((locator->GetOrigin() - Vector(1, 2, 0)).Length(), 1e-4f);
    EXPECT_NEAR(locator->GetAngles().y, 90, 1e-3f);
    EXPECT_EQ(other->GetOrigin(), Vector(2, 0, 0));
    // A transform node doesn't take scales, so they remain at 1.
    parent->SetScales({2, 3, 4});
    EXPECT_EQ(parent->GetScales(), Vector(1, 1, 1));
    EXPECT_EQ(SaveText(m_Map).find("\"CMapLocator\""), std::string::npos);
}

} // namespace
