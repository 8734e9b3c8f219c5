/*
 * Tests tile sets against a small map document: which property values they accept, that they
 * outlast their last tile and a save, how they replace material names, and how a tile is picked
 * from a list. The fixture opens an undo scope and puts one empty tile set in the map, and each of
 * its tests fills that set as needed. Picking works on plain indices, so its test needs no map at
 * all.
 */
#include "mapdoc/tiles/tileset.h"

#include "mapdoc/resources.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/tiles/tests/testtileset.h"

#include <gmock/gmock.h>

namespace {

// Fits at the quarter turns whose bits are set.
struct TestTile : CMapNode, ITileOfSet {
    // 15 has all four low bits set, so by default the tile fits at each of the four quarter turns.
    int rotations = 15, variation = NO_VARIATION;
    float probability = 1;

    bool Matches(std::span<const TilePropertyRecord_t> place, int quarterTurns, bool) const override {
        // With rotations 5 (binary 0101) the tile fits at turns 0 and 2 only. Just the first
        // wanted record is compared, by name, and mirroring makes no difference.
        return rotations >> quarterTurns & 1 && (place.empty() || place[0].name == GetPropertyRecords()[0].name);
    }
    bool MatchesFilter(std::span<const TilePropertyPair_t> values) const override {
        return values.empty() || values[0].value == GetPropertyRecords()[0].name;
    }
    std::vector<TilePropertyRecord_t> GetPropertyRecords() const override {
        // The name follows from the rotations, so tiles that fit at all turns and tiles that don't
        // ask for different places.
        return {{CUtlString(rotations == 15 ? "round" : "angular"), {}, 1, 1}};
    }
    float GetProbability() const override { return probability; }
    int GetVariationId() const override { return variation; }
    void SetVariationId(int id) override { variation = id; }
    void OnTileSetChanged() override {}
};

struct TileSetTest : MapDocTest {
    // Members are built in this order, so the scope is already open when the set below is created,
    // and stays open through the test body.
    CUndoScope undo{"Edit"};
    CMapTileSet* set = m_Map.CreateNode<CMapTileSet>("tiles");
};

TEST_F(TileSetTest, KnowsTheValuesOfItsProperties) {
    AddTileProperty(*set, "Ground", {"grass", "sand"});
    // Has no values and is procedural, which lets the cases below tell it from "Ground".
    AddTileProperty(*set, "slope", {}).m_bProcedural = true;
    const struct {
        const char *property, *value;
        bool isValid;
    } cases[] = {
        {"ground", "SAND", true},
        {"ground", "snow", false},
        {"ground", "~grass", true},
        {"ground", "~snow", false},
        {"ground", "*anything", true},
        {"water", "*", false},
        {"slope", "", false},
    };
    for (const auto& [property, value, isValid] : cases)
        EXPECT_EQ(set->IsValidPropertyValue(property, value), isValid) << property << " " << value;
    EXPECT_STREQ(set->FindProperty("slope")->GetFirstValue(), "");
    using enum CMapTileSet::Procedural;
    // Zero masks demand nothing, so both properties come back. The next call leaves out "slope"
    // because it is procedural, and the one after finds none that covers the corners.
    EXPECT_EQ(set->GetProperties(0, 0, Any).Count(), 2);
    EXPECT_EQ(set->GetProperties(TILE_WHOLE, TILE_OF_GRID, No).Count(), 1);
    EXPECT_EQ(set->GetProperties(TILE_CORNERS, 0, Any).Count(), 0);
    EXPECT_EQ(FindTileSetByName(m_Map, "TILES"), set);
    EXPECT_EQ(FindTileSetByName(m_Map, "stones"), nullptr);
}

TEST_F(TileSetTest, StaysWithoutTiles) {
    AddTileProperty(*set, "Ground", {"grass", "sand"});
    // Adds a child to the set and deletes it again, which leaves the set empty; it must still be
    // found by name, both here and after saving and loading.
    m_Map.DeleteNode(m_Map.CreateNode<CMapNode>("tile", set));
    ASSERT_EQ(FindTileSetByName(m_Map, "tiles"), set);
    ASSERT_TRUE(m_Map.SaveMapFile("maps/saved.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
    const CMapTileSet* same = FindTileSetByName(loaded, "tiles");
    ASSERT_TRUE(same);
    EXPECT_TRUE(same->IsValidPropertyValue("ground", "sand"));
}

TEST_F(TileSetTest, ReplacesItsMaterials) {
    auto* materials = g_pDataModel->CreateElement<CTileSetMaterialSet>("stone", set->GetFileId());
    materials->m_MaterialNames.AddToTail(g_pDataModel->GetSymbol("materials/a.kmat"));
    materials->m_GrassParams = g_pDataModel->CreateElement<CTileSetGrassParameters>("", set->GetFileId());
    // The same name stands in the material list and in a grass slot, because ProcessResources
    // reaches the two by different ways.
    materials->m_GrassParams->m_MaterialName2 = g_pDataModel->GetSymbol("materials/a.kmat");
    set->m_MaterialSets.AddToTail(materials->GetHandle());
    CMapResourceReplacementTable table;
    table.AddReplacement("materials/a.kmat", "materials/b.kmat");
    set->ProcessResources(table);
    EXPECT_STREQ(materials->m_MaterialNames[0].String(), "materials/b.kmat");
    EXPECT_STREQ(materials->m_GrassParams->m_MaterialName2.Get().String(), "materials/b.kmat");
    // Slot 4 is out of range, while slot 0 is in range but was never filled; both must give null.
    EXPECT_EQ(materials->m_GrassParams->GetLayerData(4, 0), nullptr);
    EXPECT_EQ(materials->m_GrassParams->GetLayerData(0, 0), nullptr);

    CMapNode* source = set;
    const auto clones = m_Map.CloneObjects({&source, 1});
    const auto* copy = ElementCast<CMapTileSet>(clones[0]);
    ASSERT_EQ(copy->m_MaterialSets.Count(), 1);
    EXPECT_NE(copy->m_MaterialSets.GetElement(0), materials) << "a copy has its own";
    EXPECT_STREQ(copy->m_MaterialSets.GetElement(0)->m_MaterialNames[0].String(), "materials/b.kmat");
}

TEST(TilePicking, StepsAndDraws) {
    using enum TilePick;
    // An empty list gives -1 however the pick is made.
    EXPECT_EQ(PickTileIndex(0, 0, Next), -1);
    EXPECT_EQ(PickTileIndex(3, 2, Next), 0);
    EXPECT_EQ(PickTileIndex(3, 0, Previous), 2);
    // An index that isn't in the list has no neighbour, so stepping starts at 0 in either
    // direction.
    EXPECT_EQ(PickTileIndex(3, -1, Previous), 0);
    EXPECT_EQ(PickTileIndex(3, 1, KeepOrRandom), 1);
    EXPECT_EQ(PickTileIndex(1, 0, Random), 0);
    // No draw from 0 to 1 can stay within a chance of -1, so nothing is picked.
    EXPECT_EQ(PickTileIndex(5, -1, Random, {}, -1), -1);
    const float weights[] = {0, 1, 0, 3};
    int counts[4] = {};
    for (int i = 0; i < 1000; ++i) {
        // Of two tiles, a random pick must give the one that isn't current, every time.
        EXPECT_EQ(PickTileIndex(2, 1, Random), 0);
        EXPECT_NE(PickTileIndex(4, 2, Random), 2);
        ++counts[PickTileIndex(4, -1, Random, weights)];
    }
    EXPECT_EQ(counts[0] + counts[2], 0);
    // The weights 1 and 3 add up to 4, so about 250 and 750 of the 1000 draws are expected; the
    // check asks only for the order.
    EXPECT_GT(counts[3], counts[1]);
}

} // namespace
