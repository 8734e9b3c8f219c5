/*
 * Tests groups, instances and tile sets on a small map, with the undo system running. GroupTest
 * provides the map and a short way to create nodes; TileSetTest adds an open undo step and a tile
 * set to it. The group tests follow positions and texture coordinates while groups are moved,
 * opened through instances, undone and redone. The rest checks group colors, the lookup of tile
 * properties, the replacement of materials and the choice of the next tile.
 */
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/resources.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/visibility/editscopes.h"
#include "mapdoc/world/tileset.h"
#include "mathlib/kmatrix.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

struct GroupTest : MapDocTest {
    GroupTest() {
        // The fixture is constructed anew for each test, but the static runs its initializer once
        // in the process. The comma makes the value true whatever the call returns.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
    }
    template <class Node> Node* Make(const char* name, CMapNode* parent = nullptr) {
        return m_Map.CreateNode<Node>(name, parent);
    }
};

TEST_F(GroupTest, AllTypesOfNodes) {
    TestAllMapNodeTypes([](CMapNode& node) {
        // A group without children isn't valid, as the next test shows, so groups get one here.
        // Meshes get a face for the same kind of general test.
        if (node.IsGroup()) node.GetMapDoc()->CreateNode<CMapNode>("", &node);
        if (auto* mesh = ElementCast<CMapMeshBase>(&node)) mesh->GetPolyMesh() = MakeGrid(1, 1);
    });
}

// Follows one child through a move, a change of the pivot and a bake. Only the first of these may
// change where it is.
TEST_F(GroupTest, GroupsMoveWithTheirChildren) {
    const CUndoScope undo("Edit");
    auto* group = Make<CMapGroup>("group");
    EXPECT_FALSE(group->IsNodeValid());
    auto* child = Make<CMapNode>("child", group);
    child->SetOrigin({2, 0, 0});
    group->SetOriginAndAngles({1, 0, 0}, {0, 90, 0});
    // The turn by 90 degrees takes (2, 0, 0) to (0, 2, 0), and the move adds (1, 0, 0). The
    // tolerance is for the rounding of sine and cosine.
    EXPECT_LT((child->GetOrigin() - Vector(1, 2, 0)).Length(), 1e-4f);
    group->SetPivotPosition({9, 9, 9});
    EXPECT_LT((child->GetOrigin() - Vector(1, 2, 0)).Length(), 1e-4f);
    // Baking sets the group's own transform back to zero, while the child stays where the group
    // had brought it.
    group->BakeTransform();
    EXPECT_EQ(group->GetOrigin(), Vector());
    EXPECT_LT((child->GetOrigin() - Vector(1, 2, 0)).Length(), 1e-4f);
    EXPECT_STREQ(group->GetDisplayName().Get(), "Group (1 objects)");
    EXPECT_TRUE(group->IsNodeValid());
}

// Opening an instance moves its target to the instance, and closing moves it back. These moves
// aren't the user's, so they have to leave texture coordinates alone even if textures aren't
// locked.
TEST_F(GroupTest, WhatTheEditorMovesByItselfKeepsItsTextures) {
    const CUndoScope undo("Edit");
    auto* group = Make<CMapGroup>("group");
    Make<CMapMesh>("mesh", group)->GetPolyMesh() = MakeGrid(1, 1);
    auto* instance = Make<CMapInstance>("instance");
    instance->SetTarget(group);
    instance->SetOrigin({37, 0, 0});
    // Returns a copy of the values, since the mesh they come from is changed before they are
    // compared.
    const auto textures = [](const CMapNode& parent) {
        const auto* mesh = ElementCast<CMapMesh>(parent.GetChildNodes()[0]);
        const auto values = mesh->GetPolyMesh().m_FaceVertexData.GetValues<Vector2D>(MeshSemantic::Texcoord);
        return std::vector<Vector2D>(values.begin(), values.end());
    };
    const std::vector<Vector2D> before = textures(*group);
    // This option is shared by the process. It is set back before the ASSERT below, which would
    // leave the test early.
    GetEditorOptions().m_General.m_bLockingTextures = false;
    instance->SetOpen(true);
    EXPECT_EQ(group->GetOrigin(), instance->GetOrigin());
    EXPECT_EQ(textures(*group), before);
    instance->SetOpen(false);
    EXPECT_EQ(textures(*group), before);
    const CMapNode* collapsed = instance->CollapseToGroup();
    GetEditorOptions().m_General.m_bLockingTextures = true;
    ASSERT_TRUE(collapsed);
    EXPECT_EQ(textures(*collapsed), before);
}

// Runs three edits on an open instance, each in one undo step that also moves or closes things.
// After undo the member has to be at 107 while open and at 7 once closed, so no offset of the
// instance may be lost or applied twice.
TEST_F(GroupTest, MembersComeBackWhereTheyLayFromStepsThatMoveTheGroup) {
    CMapInstance* instance = nullptr;
    CMapNode *group = nullptr, *member = nullptr;
    // The edits capture the variables by reference, because each round creates new nodes.
    const std::function<void()> edits[] = {
        [&] {
            m_Map.DeleteNode(member);
            m_Map.DeleteNode(group);
        },
        [&] {
            // Moves the open content by another 100 before the member is deleted, so undo has to
            // restore both the member and its earlier place.
            instance->SetOrigin({200, 0, 0});
            m_Map.DeleteNode(member);
        },
        [&] {
            // While open, 108 stands for 8 in the closed group. The step then closes the scope and
            // sets 9 directly, so it holds positions of both kinds.
            member->SetOrigin({108, 0, 0});
            m_Map.GetEditScopes().SetScopes({});
            member->SetOrigin({9, 0, 0});
        },
    };
    for (const auto& edit : edits) {
        SCOPED_TRACE(&edit - edits);
        {
            const CUndoScope undo("Make");
            group = Make<CMapGroup>("group");
            member = Make<CMapNode>("member", group);
            member->SetOrigin({7, 0, 0});
            instance = Make<CMapInstance>("instance");
            ASSERT_TRUE(instance->ShowNode(*group));
            // The instance is moved while closed, so the member stays at 7 until the scope is
            // opened below.
            instance->SetOrigin({100, 0, 0});
        }
        // Opened outside of the undo steps: undoing the edit has to lead back to this open state,
        // in which the member is at 7 + 100.
        m_Map.GetEditScopes().SetScopes({instance});
        {
            const CUndoScope undo("Edit");
            edit();
        }
        // The second round undoes what Redo has made, which has to give the same places as undoing
        // the edit itself.
        for (int i = 0; i < 2; ++i) {
            g_pDataModel->Undo();
            EXPECT_EQ(member->GetOrigin(), Vector(107, 0, 0)) << "it is open again";
            instance->SetOpen(false);
            EXPECT_EQ(member->GetOrigin(), Vector(7, 0, 0));
            // Opened again so that Redo starts from the state in which the edit was made.
            instance->SetOpen(true);
            g_pDataModel->Redo();
        }
        m_Map.GetEditScopes().SetScopes({});
    }
    // The last edit ended with Redo, so its final position for the closed group holds.
    EXPECT_EQ(member->GetOrigin(), Vector(9, 0, 0));
}

TEST_F(GroupTest, GroupColorsAreNeitherGreenNorBlue) {
    // Colors are drawn at random, so many are tried. The largest channel has to be 191, and where
    // that is blue, green may not exceed red.
    for (int i = 0; i < 200; ++i) {
        const Color color = PickRandomGroupColor();
        EXPECT_EQ(std::max({color.r, color.g, color.b}), 191);
        EXPECT_FALSE(color.b == 191 && color.g > color.r) << int(color.r) << " " << int(color.g);
    }
}

// --- Tile sets ------------------------------------------------------------------------------------------

// Fits at the quarter turns whose bits are set.
struct TestTile : CMapNode, ITileOfSet {
    int rotations = 15, variation = NO_VARIATION;
    float probability = 1;

    bool Matches(std::span<const TilePropertyRecord_t> place, int quarterTurns, bool) const override {
        return rotations >> quarterTurns & 1 && (place.empty() || place[0].name == GetPropertyRecords()[0].name);
    }
    bool MatchesFilter(std::span<const TilePropertyPair_t> values) const override {
        return values.empty() || values[0].value == GetPropertyRecords()[0].name;
    }
    std::vector<TilePropertyRecord_t> GetPropertyRecords() const override {
        return {{CUtlString(rotations == 15 ? "round" : "angular"), {}, 1, 1}};
    }
    float GetProbability() const override { return probability; }
    int GetVariationId() const override { return variation; }
    void SetVariationId(int id) override { variation = id; }
    void OnTileSetChanged() override {}
};

// Members are initialized in the order in which they are declared: the undo step has to be open
// before the tile set is created, and it stays open until the test ends.
struct TileSetTest : GroupTest {
    CUndoScope undo{"Edit"};
    CMapTileSet* set = Make<CMapTileSet>("tiles");

    // The property is created in the file of the tile set and then listed there by its handle.
    CTileSetProperty* AddProperty(const char* name, std::initializer_list<const char*> values) {
        auto* property = g_pDataModel->CreateElement<CTileSetProperty>(name, set->GetFileId());
        for (const char* value : values) property->m_Values.AddToTail(g_pDataModel->GetSymbol(value));
        set->m_Properties.AddToTail(property->GetHandle());
        return property;
    }
};

TEST_F(TileSetTest, KnowsTheValuesOfItsProperties) {
    AddProperty("Ground", {"grass", "sand"});
    AddProperty("slope", {})->m_bProcedural = true;
    // Names and values are compared without regard to case. A value after ~ has to exist as well,
    // while * accepts anything, but only for a property that the set has.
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
    // A property without values gives an empty string here, not null.
    EXPECT_STREQ(set->FindProperty("slope")->GetFirstValue(), "");
    using enum CMapTileSet::Procedural;
    // Ground and the procedural slope make two. Asking for those that aren't procedural leaves
    // Ground, and neither is a property of corners.
    EXPECT_EQ(set->GetProperties(0, 0, Any).Count(), 2);
    EXPECT_EQ(set->GetProperties(TILE_WHOLE, TILE_OF_GRID, No).Count(), 1);
    EXPECT_EQ(set->GetProperties(TILE_CORNERS, 0, Any).Count(), 0);
    EXPECT_EQ(FindTileSetByName(m_Map, "TILES"), set);
    EXPECT_EQ(FindTileSetByName(m_Map, "stones"), nullptr);
}

TEST_F(TileSetTest, ReplacesItsMaterials) {
    // The same material is used in the list and in the grass parameters, so the test notices if
    // one of the places is missed.
    auto* materials = g_pDataModel->CreateElement<CTileSetMaterialSet>("stone", set->GetFileId());
    materials->m_MaterialNames.AddToTail(g_pDataModel->GetSymbol("materials/a.kmat"));
    materials->m_GrassParams = g_pDataModel->CreateElement<CTileSetGrassParameters>("", set->GetFileId());
    materials->m_GrassParams->m_MaterialName2 = g_pDataModel->GetSymbol("materials/a.kmat");
    set->m_MaterialSets.AddToTail(materials->GetHandle());
    CMapResourceReplacementTable table;
    table.AddReplacement("materials/a.kmat", "materials/b.kmat");
    set->ProcessResources(table);
    EXPECT_STREQ(materials->m_MaterialNames[0].String(), "materials/b.kmat");
    EXPECT_STREQ(materials->m_GrassParams->m_MaterialName2.Get().String(), "materials/b.kmat");
    EXPECT_EQ(materials->m_GrassParams->GetLayerData(4, 0), nullptr);
    EXPECT_EQ(materials->m_GrassParams->GetLayerData(0, 0), nullptr);

    CMapNode* source = set;
    // A span over the one pointer. The clone is made after the replacement, so its own material
    // set has to name the new material.
    const auto clones = m_Map.CloneObjects({&source, 1});
    const auto* copy = ElementCast<CMapTileSet>(clones[0]);
    ASSERT_EQ(copy->m_MaterialSets.Count(), 1);
    EXPECT_NE(copy->m_MaterialSets.GetElement(0), materials) << "a copy has its own";
    EXPECT_STREQ(copy->m_MaterialSets.GetElement(0)->m_MaterialNames[0].String(), "materials/b.kmat");
}

TEST(TilePicking, StepsAndDraws) {
    using enum TilePick;
    // Without tiles there is no index to return.
    EXPECT_EQ(PickTileIndex(0, 0, Next), -1);
    // Steps wrap around: from 2 of 3 forward to 0, and from 0 back to 2. With no current tile,
    // Previous starts at 0.
    EXPECT_EQ(PickTileIndex(3, 2, Next), 0);
    EXPECT_EQ(PickTileIndex(3, 0, Previous), 2);
    EXPECT_EQ(PickTileIndex(3, -1, Previous), 0);
    EXPECT_EQ(PickTileIndex(3, 1, KeepOrRandom), 1);
    // The only tile is drawn even though it is the current one.
    EXPECT_EQ(PickTileIndex(1, 0, Random), 0);
    EXPECT_EQ(PickTileIndex(5, -1, Random, {}, -1), -1);
    // Tiles of weight 0 may not be drawn. The others should get about 250 and 750 of 1000 draws,
    // so the checks below compare the counts and don't expect exact ones.
    const float weights[] = {0, 1, 0, 3};
    int counts[4] = {};
    for (int i = 0; i < 1000; ++i) {
        // With several tiles a random pick avoids the current one, so of two the other is certain.
        EXPECT_EQ(PickTileIndex(2, 1, Random), 0);
        EXPECT_NE(PickTileIndex(4, 2, Random), 2);
        ++counts[PickTileIndex(4, -1, Random, weights)];
    }
    EXPECT_EQ(counts[0] + counts[2], 0);
    EXPECT_GT(counts[3], counts[1]);
}

} // namespace
