/*
 * Checks that the picture of a map follows its edits, and that what hasn't changed is left alone.
 * The fixture ties a map to a CMapDocRenderer whose scene objects end up in m_Renderer. A test
 * edits nodes, calls Update, and then looks at the scene objects of a node with GetObjects or
 * clicks from above with Pick. Edits show only after Update, and some tests look before it on
 * purpose. Editor options and console variables outlive a test, so those that change them put them
 * back.
 */
#include "iface/globals.h"
#include "mapdoc/boxes/imageplane.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/mapconvars.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/rendering/mapdocrenderer.h"
#include "mapdoc/terrain/paintablelayer.h"
#include "mapdoc/terrain/terrain.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/tileinstances/subinstance.h"
#include "mapdoc/tilemesh/tilemesh.h"
#include "mapdoc/tiles/tile.h"
#include "mapdoc/tiles/tileset.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/subdivision.h"
#include "polygonmesh/tests/testmesh.h"
#include "standin_render/materials.h"
#include "standin_render/renderer.h"

extern const std::span<const ConVarRow> g_MapConVars;

namespace {

struct MapDocRendererTest : MapDocTest {
    MapDocRendererTest() {
        // The data model outlives the fixture, so the static makes sure that the classes are added
        // once, by the first test that runs.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
        m_Workspace.Write("content/village/materials/a.kmat", "Layer0 { shader \"village_surface.kfx\" }");
        Update();
    }
    // The order counts: the map first settles its own changes in its frame, and then the renderer
    // takes them over.
    void Update() {
        m_Map.FrameUpdate(0.1f);
        m_Drawn->UpdateRenderables();
    }
    CMapMesh* MakeSquare(const Vector& origin, CMapNode* parent = nullptr) {
        auto* node = m_Map.CreateNode<CMapMesh>("square", parent); // from 0 to 1, looking up
        CTolmerPolyMesh& mesh = node->GetPolyMesh();
        {
            const CPolygonMeshChangeGuard change(mesh, "Make");
            // The assignment replaces the whole mesh, so the streams and the material can only be
            // added after it, and the faces are marked as new by hand. The inner block ends the
            // change before the node is moved.
            mesh = MakeGrid(1, 1);
            EnsureStandardStreams(mesh);
            AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/a.kmat");
            mesh.MarkAllFacesChanged(MESH_FACE_ADDED);
        }
        node->SetOrigin(origin);
        return node;
    }
    // A node that several instances show has objects for each of them, so the count tells how
    // often it is seen. The pointers stay the same as long as the renderer keeps the objects,
    // which tests use to tell a kept object from a new one.
    std::vector<CSceneObject*> GetObjects(const CMapNode* node) const {
        std::vector<CSceneObject*> objects;
        m_Drawn->ForEachNode([&](const CMapNode& drawn, const CToolRenderable& renderable) {
            if (&drawn == node) renderable.CollectObjects(objects);
        });
        return objects;
    }
    // What is hit from above, and through which instances.
    std::vector<void*> Pick(float x, float y, uint32_t flags = 0) const {
        // The ray runs from z 500 down to -500, so something at z 0 is hit at fraction 0.5 and
        // what lies higher has a smaller one.
        CHitTestQuery query(Ray_t{.start = {{x, y, 500}}, .delta = {{0, 0, -1000}}, .startOffset = {}, .extents = {}},
                            flags);
        m_Drawn->HitTest(query);
        const auto nearest = std::ranges::min_element(query.GetResults(), {}, &HitTestResult_t::fraction);
        if (nearest == query.GetResults().end()) return {};
        // The instances come first and the owner last: {instance, square} if instances are
        // entered, and {instance} alone if the click stops at them. An empty list means that
        // nothing was hit.
        std::vector<void*> found = nearest->path;
        found.push_back(nearest->owner);
        return found;
    }

    // Stays open for the whole test, so the edits in a test's body happen within one undo step.
    const CUndoScope undo{"Test"};
    // Members are built in this order and destroyed in reverse: the renderer and the materials
    // have to be there before m_Drawn and outlast it, and m_View needs the render world of
    // m_Drawn.
    StandInRenderer m_Renderer;
    StandInMaterials m_Materials;
    std::optional<CMapDocRenderer> m_Drawn{m_Map};
    CToolViewWorlds m_View{m_Drawn->GetRenderWorld(), "View"};
};
using Hit = std::vector<void*>;

// Compares object pointers to see what was made anew. A second Update without edits keeps them,
// and moving one square keeps those of the other. The moved one may get a new object but has to
// share the old vertex buffer, as only its transform differs.
TEST_F(MapDocRendererTest, OnlyWhatHasChangedIsDrawnAgain) {
    CMapMesh* squares[] = {MakeSquare({0, 0, 0}), MakeSquare({10, 0, 0})};
    Update();
    const std::vector<CSceneObject*> before[] = {GetObjects(squares[0]), GetObjects(squares[1])};
    ASSERT_EQ(before[0].size(), 1u);
    const RenderBufferPtr vertices = before[0][0]->draws[0].vertices;
    EXPECT_TRUE(vertices);
    Update();
    EXPECT_EQ(GetObjects(squares[0]), before[0]);

    squares[0]->SetOrigin({0, 50, 0});
    Update();
    EXPECT_EQ(GetObjects(squares[1]), before[1]);
    ASSERT_EQ(GetObjects(squares[0]).size(), 1u);
    EXPECT_EQ(GetObjects(squares[0])[0]->transform.Position(), Vector(0, 50, 0));
    EXPECT_EQ(GetObjects(squares[0])[0]->draws[0].vertices, vertices) << "its shape is the same";

    squares[0]->SetVisible(false);
    Update();
    EXPECT_TRUE(GetObjects(squares[0]).empty());
}

// Two nodes get a helper each, and only the second says that it moves by itself. Three frames give
// the counts 0 and 3.
TEST_F(MapDocRendererTest, OnlyHelpersThatMoveByThemselvesHearOfEachFrame) {
    struct Helper : CBaseHelper {
        Helper(int& count, bool moves) : updates(count), movesByItself(moves) {}
        bool MovesByItself() const override { return movesByItself; }
        void UpdateFrame(float) override { ++updates; }
        // The counts live outside of the helpers because the second one is gone, with its node,
        // when they are read.
        int& updates;
        const bool movesByItself;
    };
    int updates[2] = {};
    CMapNode* nodes[2];
    for (int i = 0; i < 2; ++i) {
        nodes[i] = m_Map.CreateNode<CMapNode>("");
        nodes[i]->AttachHelper(std::make_unique<Helper>(updates[i], i == 1));
        nodes[i]->InvalidateRenderables();
    }
    for (int i = 0; i < 3; ++i) Update();
    // The fourth frame comes after the deletion: a renderer that still kept the helper in its list
    // would raise the count to 4 or use freed memory.
    m_Map.DeleteNode(nodes[1]);
    Update();
    EXPECT_EQ(updates[0], 0);
    EXPECT_EQ(updates[1], 3);
}

// The square itself is never edited after its first picture. Naming, moving and deleting the lamp
// each have to reach it through the name alone, or its attribute would be stale.
TEST_F(MapDocRendererTest, LightFollowsTheEntityThatANodeNames) {
    CMapMesh* square = MakeSquare({0, 0, 0});
    square->SetPropertyValue("Lighting Origin", "lamp");
    auto* lamp = m_Map.CreateNode<CMapEntity>("");
    const auto findOrigin = [&]() -> std::optional<Vector4D> {
        Update();
        const auto* origin = GetObjects(square).at(0)->attributes->Find<Vector4D>(RenderAttribute::LIGHTING_ORIGIN);
        return origin ? std::optional(*origin) : std::nullopt;
    };
    // An entity exists but has no name yet, so the square gets no attribute at all rather than one
    // of zeros.
    EXPECT_EQ(findOrigin(), std::nullopt);
    lamp->SetKeyValue("targetname", "lamp");
    EXPECT_EQ(findOrigin(), Vector4D(0, 0, 0, 1));
    lamp->SetOrigin({1, 2, 3});
    EXPECT_EQ(findOrigin(), Vector4D(1, 2, 3, 1));
    m_Map.DeleteNode(lamp);
    EXPECT_EQ(findOrigin(), std::nullopt);
}

// Follows two instances through their life: without a target, with a shared one, moved, hidden,
// deleted and released. A target is drawn once for each visible instance and no longer at its own
// place, until no instance refers to it.
TEST_F(MapDocRendererTest, InstancesShowTheirContentWhereTheyAre) {
    auto* group = m_Map.CreateNode<CMapNode>("group");
    CMapMesh* square = MakeSquare({0, 0, 0}, group);
    CMapInstance* instances[] = {m_Map.CreateNode<CMapInstance>("a"), m_Map.CreateNode<CMapInstance>("b")};
    Update();
    EXPECT_EQ(Pick(0.5f, 0.5f), Hit{instances[0]}) << "the box of one that shows nothing lies above";
    for (CMapInstance* instance : instances) instance->SetTarget(group);
    instances[0]->SetOrigin({100, 0, 0});
    instances[1]->SetOrigin({200, 0, 0});
    Update();
    EXPECT_EQ(GetObjects(square).size(), 2u);
    EXPECT_EQ(Pick(0.5f, 0.5f), Hit{}) << "only instances show it";
    EXPECT_EQ(Pick(100.5f, 0.5f), Hit{instances[0]});
    // The same click with the flag goes on into the instance and returns the square as the owner,
    // with the instance as its path.
    EXPECT_EQ(Pick(200.5f, 0.5f, HITTEST_ENTER_INSTANCES), (Hit{instances[1], square}));

    instances[0]->SetOrigin({150, 0, 0});
    instances[1]->SetVisible(false);
    // No Update has run since the edits, so the click still meets what the last picture showed:
    // the second instance at 200, though it is already hidden.
    EXPECT_EQ(Pick(200.5f, 0.5f), Hit{instances[1]}) << "as long as one sees it there";
    Update();
    EXPECT_EQ(Pick(100.5f, 0.5f), Hit{});
    EXPECT_EQ(Pick(150.5f, 0.5f), Hit{instances[0]});
    EXPECT_EQ(Pick(200.5f, 0.5f), Hit{});

    m_Map.DeleteNode(instances[1]);
    // With the other instance deleted, this was the last one that referred to the group, so the
    // square has to return to its own place at 0.
    instances[0]->SetTarget(nullptr);
    Update();
    EXPECT_EQ(Pick(0.5f, 0.5f), Hit{square}) << "it is free again";
}

// The group is seen only through the instance at x 100, while "free" is drawn where it is. The
// entity starts under "free", so the loop covers staying, moving into the group (0 to 100) and
// moving out again (100 to 0).
TEST_F(MapDocRendererTest, WhatGetsAnotherParentIsSeenWhereThatIs) {
    auto *group = m_Map.CreateNode<CMapNode>("group"), *free = m_Map.CreateNode<CMapNode>("free");
    auto* entity = m_Map.CreateNode<CMapEntity>("", free);
    auto* instance = m_Map.CreateNode<CMapInstance>("");
    instance->SetTarget(group);
    instance->SetOrigin({100, 0, 0});
    for (CMapNode* parent : {free, group, free}) {
        parent->AddChild(entity);
        Update();
        EXPECT_EQ(GetObjects(entity).at(0)->transform.Position().x, parent == group ? 100 : 0);
    }
}

// The square has one object for each of the two instances. Highlighting one must flag just the
// object that belongs to it, so the count goes 0, 1, 0 and never 2.
TEST_F(MapDocRendererTest, HighlightedInstancesShowTheirContentAsSelected) {
    CMapMesh* square = MakeSquare({0, 0, 0});
    CMapInstance* instances[] = {m_Map.CreateNode<CMapInstance>("a"), m_Map.CreateNode<CMapInstance>("b")};
    for (CMapInstance* instance : instances) instance->SetTarget(square);
    const auto countSelected = [&] {
        Update();
        return std::ranges::count_if(GetObjects(square),
                                     [](const CSceneObject* object) { return object->flags & SCENEOBJECT_SELECTED; });
    };
    EXPECT_EQ(countSelected(), 0);
    instances[0]->SetHighlighted(true);
    EXPECT_EQ(countSelected(), 1);
    instances[0]->SetHighlighted(false);
    EXPECT_EQ(countSelected(), 0);
}

// The pairs count the objects of the square in the group, shown by two instances, and of the one
// outside.
TEST_F(MapDocRendererTest, WhatIsOpenCanBeDrawnAlone) {
    auto* group = m_Map.CreateNode<CMapNode>("group");
    CMapMesh *inside = MakeSquare({0, 0, 0}, group), *outside = MakeSquare({50, 0, 0});
    CMapInstance* instances[] = {m_Map.CreateNode<CMapInstance>("a"), m_Map.CreateNode<CMapInstance>("b")};
    for (CMapInstance* instance : instances) instance->SetTarget(group);
    const auto count = [&](bool isAlone) {
        m_Map.SetDisplayed(CMapDoc::ISOLATE_SCOPE, isAlone);
        Update();
        return std::pair(GetObjects(inside).size(), GetObjects(outside).size());
    };
    EXPECT_EQ(count(true), std::pair(size_t(2), size_t(1))) << "nothing is open";
    m_Map.GetEditScopes().SetScopes({instances[0]});
    // With the first instance open, its copy of the inner square is the only thing left: the copy
    // of the second instance and the outer square go. Turning isolation off brings them back
    // though the instance is still open.
    EXPECT_EQ(count(true), std::pair(size_t(1), size_t(0)));
    EXPECT_EQ(count(false), std::pair(size_t(2), size_t(1)));
}

// Opening an instance may be handled by changing the flags of existing objects. This test compares
// that shortcut with a full redraw: it describes all objects after the change, invalidates the
// nodes, updates and describes them again. Both descriptions have to match for each step.
TEST_F(MapDocRendererTest, WhatIsAroundAnOpenInstanceLooksAsIfDrawnAnew) {
    CMapNode *group = m_Map.CreateNode<CMapNode>("group"), *other = m_Map.CreateNode<CMapNode>("other");
    CMapMesh *alone = MakeSquare({0, 0, 0}), *selected = MakeSquare({0, 0, 0}), *wires = MakeSquare({0, 0, 0});
    MakeSquare({0, 0, 0}, group);
    MakeSquare({0, 0, 0}, other);
    CMapInstance *instances[3], *inner = m_Map.CreateNode<CMapInstance>("inner", group);
    for (CMapInstance*& instance : instances) instance = m_Map.CreateNode<CMapInstance>("");
    // The first two show the group and the third shows "other", which is also seen through the
    // instance inside the group. So "other" is drawn at two depths, and opening one of them must
    // not affect its other places.
    for (int i = 0; i < 3; ++i) instances[i]->SetTarget(i < 2 ? group : other);
    inner->SetTarget(other);
    m_Map.CreateNode<CMapEntity>("");
    wires->SetDisplayFlags(MESHDISPLAY_WIREFRAME);
    Update();
    const std::vector<CSceneObject*> before = GetObjects(alone);

    const auto describe = [&] {
        // A multiset, as copies of a node can look alike and their order doesn't matter. Objects
        // without a tint count as -1, which keeps them apart from black.
        std::multiset<std::tuple<const CMapNode*, uint64_t, float, float>> looks;
        m_Drawn->ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
            std::vector<CSceneObject*> objects;
            renderable.CollectObjects(objects);
            for (const CSceneObject* object : objects) {
                const auto* color = object->attributes->Find<Vector4D>(RenderAttribute::TINT);
                looks.emplace(&node, object->flags, object->transform.Position().x, color ? color->x : -1);
            }
        });
        return looks;
    };
    // The steps go from one open instance straight to another, then two levels deep, to none, to a
    // second instance of the same group, and to none again.
    const std::vector<std::vector<IMapEditScope*>> scopes = {
        {instances[0]}, {instances[2]}, {instances[0], inner}, {}, {instances[1]}, {}};
    for (const std::vector<IMapEditScope*>& scope : scopes) {
        m_Map.GetEditScopes().SetScopes(scope);
        // Selection changes together with the scope, so that both kinds of flags have to be right
        // in one update.
        selected->SetSelectionState(scope.size() == 1);
        Update();
        const auto looks = describe();
        EXPECT_EQ(GetObjects(alone), before) << "it only has other flags";
        m_Drawn->ForEachNode([&](const CMapNode& node, const CToolRenderable&) {
            // The node "alone" is left out because its objects are compared by pointer with those
            // from before the loop, and a redraw could replace them.
            if (&node != alone) const_cast<CMapNode&>(node).InvalidateRenderables();
        });
        Update();
        EXPECT_EQ(looks, describe());
        // It lies outside of all instances, so it can be edited only while none is open.
        EXPECT_EQ((GetObjects(alone)[0]->flags & SCENEOBJECT_EDITABLE) != 0, scope.empty());
    }
}

// The inner instance is opened and closed between two updates, so the renderer sees the same scope
// as before. The square lies in the outer one but not in the inner one; flags set for the short
// visit and not taken back would leave it not editable.
TEST_F(MapDocRendererTest, WhatIsOpenForLessThanAPictureLeavesNoTrace) {
    CMapNode *group = m_Map.CreateNode<CMapNode>("group"), *other = m_Map.CreateNode<CMapNode>("other");
    const CMapMesh* square = MakeSquare({0, 0, 0}, group);
    CMapInstance *outer = m_Map.CreateNode<CMapInstance>(""), *inner = m_Map.CreateNode<CMapInstance>("", group);
    outer->SetTarget(group);
    inner->SetTarget(other);
    m_Map.GetEditScopes().SetScopes({outer});
    Update();
    m_Map.GetEditScopes().SetScopes({outer, inner});
    m_Map.GetEditScopes().SetScopes({outer});
    Update();
    EXPECT_TRUE(GetObjects(square).at(0)->flags & SCENEOBJECT_EDITABLE);
}

TEST_F(MapDocRendererTest, InstancesCanBendWhatTheyShow) {
    auto* instance = m_Map.CreateNode<CMapPrefabSubInstance>("bent");
    instance->SetTarget(MakeSquare({3, 0, 0}));
    instance->SetOrigin({100, 0, 0});
    auto bend = std::make_shared<TileDeformation_t>();
    // The square spans 3 to 4 in x and 0 to 1 in y; this moves it to -0.5 to 0.5 in both, centred
    // in a tile of size 1. The corners below then stretch it to 10 in x and leave it 1 in y.
    bend->intoTile.SetColumn(3, {-3.5f, -0.5f, 0});
    const Vector corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 1, 0}, {0, 1, 0}};
    for (int i = 0; i < 4; ++i) bend->frame.corners[i].origin = corners[i];
    instance->SetDeformation(bend);
    // Runs for the collision shape and for the normal surface, as both have to be bent. False
    // comes last, which leaves the option off for later tests.
    for (const bool showsCollision : {true, false}) {
        GetEditorOptions().m_bShowCollisionOnly = showsCollision;
        Update();
        // The bent square runs from 97 to 107: the instance is at 100, and the square's own origin
        // of 3 is taken off. So 97.5 and 106.5 hit and 107.5 misses.
        EXPECT_EQ(Pick(97.5f, 0.5f), Hit{instance}) << "its origin is that of the square";
        EXPECT_EQ(Pick(106.5f, 0.5f), Hit{instance});
        EXPECT_EQ(Pick(107.5f, 0.5f), Hit{});
    }
    instance->SetDeformation(nullptr);
    Update();
    // Without the bend the origin of the target no longer counts, and the square covers 100 to
    // 101.
    EXPECT_EQ(Pick(100.5f, 0.5f), Hit{instance});
    EXPECT_EQ(Pick(106.5f, 0.5f), Hit{});
}

// As editors do it: first a map is opened, and then there is a window for it.
TEST_F(MapDocRendererTest, TilesFollowTheirMeshInAMapThatWasOpenBefore) {
    {
        CMapDoc tiles;
        ASSERT_TRUE(tiles.NewMap("maps/tiles.kmap"));
        auto* tile = tiles.CreateNode<CMapTile>("tile", tiles.CreateNode<CMapTileSet>("base"));
        tile->SetBaseWidth(1);
        tile->SetBaseHeight(1);
        auto* square = tiles.CreateNode<CMapMesh>("", tile);
        square->GetPolyMesh() = MakeSquare({0, 0, 0})->GetPolyMesh();
        // The tile is 1 by 1 around its origin, so this centres the square in it. The height of 10
        // tells the tile's mesh from the wall, which lies at 0.
        square->SetOrigin({-0.5f, -0.5f, 10});
        ASSERT_TRUE(tiles.SaveMapFile());
    }
    CMapDoc map;
    ASSERT_TRUE(map.NewMap("maps/room.kmap"));
    auto* wall = map.CreateNode<CMapTileMesh>("wall");
    wall->GetPolyMesh() = MakeSquare({0, 0, 0})->GetPolyMesh();
    wall->SetTileSetFile(0, "maps/tiles.kmap");
    ASSERT_TRUE(map.SaveMapFile());
    // Released and loaded again, so that the map comes from its file and is complete before a
    // renderer exists. The pointer "wall" must not be used from here on; the loop asks the world
    // for its first child instead.
    map.ReleaseMapFile();
    CMapDoc town;
    ASSERT_TRUE(map.LoadMapFile("maps/room.kmap") && town.NewMap("maps/town.kmap"));
    auto* prefab = town.CreateNode<CMapPrefab>("");
    prefab->SetTargetMapPath("maps/room.kmap");
    // Runs once with the tile mesh in its own map and once with that map seen through a prefab.
    // The first run moves the wall without saving, yet the prefab is expected at the old place, so
    // it shows what the file holds.
    for (CMapDoc* shown : {&map, &town}) {
        SCOPED_TRACE(shown->GetFileName());
        CMapDocRenderer renderer(*shown);
        CToolViewWorlds view(renderer.GetRenderWorld(), "View");
        const auto getHeight = [&](float x) { // of what is clicked from above; 0: of nothing
            shown->FrameUpdate();
            renderer.UpdateRenderables();
            CHitTestQuery query(
                Ray_t{.start = {{x, 0.3f, 500}}, .delta = {{0, 0, -1000}}, .startOffset = {}, .extents = {}});
            renderer.HitTest(query);
            float height = 0;
            // The highest hit counts, so a hit at or below 0 gives the same result as none.
            for (const HitTestResult_t& hit : query.GetResults()) height = std::max(height, hit.position.z);
            return height;
        };
        CMapNode* const node = shown == &town ? static_cast<CMapNode*>(prefab) : shown->GetWorld()->GetChildNodes()[0];
        EXPECT_NEAR(getHeight(0.6f), 10, 0.01f);
        node->SetOrigin({20, 0, 5});
        EXPECT_EQ(getHeight(0.6f), 0);
        // The node moved by 20 in x and 5 in z, so the tile's 10 becomes 15, and the old place is
        // empty.
        EXPECT_NEAR(getHeight(20.6f), 15, 0.01f);
        shown->SetNodesHidden({&node, 1}, true);
        EXPECT_EQ(getHeight(20.6f), 0);
        shown->SetNodesHidden({&node, 1}, false);
        EXPECT_NEAR(getHeight(20.6f), 15, 0.01f);
    }
}

// One object is the surface, and wires, hidden wires and the box add one each. Hidden wires depend
// on the normal ones: the flag adds nothing for an unselected mesh or one that shows just its box,
// but it does once MESHDISPLAY_WIREFRAME turns the wires on without a selection.
TEST_F(MapDocRendererTest, SelectedMeshesShowTheirWiresAndBoxOnRequest) {
    CMapMesh* square = MakeSquare({0, 0, 0});
    const auto countObjects = [&](int state, uint32_t display) {
        square->SetSelectionState(state);
        square->SetDisplayFlags(display);
        Update();
        return GetObjects(square).size();
    };
    EXPECT_EQ(countObjects(MAPSELECTION_SELECTED, 0), 1u);
    EXPECT_EQ(countObjects(MAPSELECTION_SELECTED | MAPSELECTION_SHOWS_WIRES, 0), 2u);
    EXPECT_EQ(countObjects(MAPSELECTION_SELECTED | MAPSELECTION_SHOWS_WIRES, MESHDISPLAY_HIDDEN_WIRES), 3u);
    EXPECT_EQ(countObjects(MAPSELECTION_SELECTED | MAPSELECTION_SHOWS_BOX, MESHDISPLAY_HIDDEN_WIRES), 2u);
    EXPECT_EQ(countObjects(0, MESHDISPLAY_HIDDEN_WIRES), 1u);
    EXPECT_EQ(countObjects(0, MESHDISPLAY_HIDDEN_WIRES | MESHDISPLAY_WIREFRAME), 3u);
}

TEST_F(MapDocRendererTest, ShowsWhatMeshesCollideWith) {
    CMapMesh* square = MakeSquare({0, 0, 0});
    CEditorOptions& options = GetEditorOptions();
    const auto countObjects = [&](bool withCollision, bool isAlone) {
        options.m_General.m_bShowCollisionModels = withCollision;
        options.m_bShowCollisionOnly = isAlone;
        Update();
        // Checked in all three modes: the drawn collision shape must not take the click away from
        // its mesh, and with the surface gone the mesh can still be clicked.
        EXPECT_EQ(Pick(0.5f, 0.5f), Hit{square});
        return GetObjects(square).size();
    };
    EXPECT_EQ(countObjects(false, false), 1u);
    EXPECT_EQ(countObjects(true, false), 4u) << "the surface, and of its shape the surface, triangles and edges";
    EXPECT_EQ(countObjects(true, true), 1u);
    // Collision is still shown alone here, so a mesh without a shape has no objects at all. That
    // is the case under an entity and, further down, with the physics type "none".
    m_Map.CreateNode<CMapEntity>("")->AddChild(square);
    Update();
    EXPECT_TRUE(GetObjects(square).empty()) << "entities may move";
    m_Map.GetWorld()->AddChild(square);
    Update();
    EXPECT_EQ(GetObjects(square).size(), 1u);
    square->SetPhysicsType("none");
    Update();
    EXPECT_TRUE(GetObjects(square).empty());
    options.m_General.m_bShowCollisionModels = options.m_bShowCollisionOnly = false;
}

TEST_F(MapDocRendererTest, ShowsWhatRaysCanHit) {
    // Has to come first, as the test writes straight into the data of the variables. They are
    // unregistered at the end.
    RegisterConVars(*g_pCVar, g_MapConVars, 0);
    CMapMesh* square = MakeSquare({0, 0, 0});
    const auto countObjects = [&](int shown) {
        memcpy(tolmer_raytrace_debug_draw.m_pData->values, &shown, sizeof shown);
        Update();
        // Counts the whole tool world and not one node, as the debug drawing belongs to no node.
        return m_Renderer.GetObjects(SCENEWORLD_TOOLS).size();
    };
    const size_t nodes = countObjects(0), boxes = countObjects(1);
    EXPECT_GT(boxes, nodes);
    EXPECT_GT(countObjects(2), boxes);
    EXPECT_EQ(Pick(0.5f, 0.5f), Hit{square}) << "one clicks through them";
    m_Map.DeleteNode(square);
    // Without the square there are no triangles, so the bounds are empty and not even a box is
    // drawn in mode 2.
    EXPECT_EQ(countObjects(2), 0u);
    EXPECT_EQ(countObjects(0), 0u);

    tolmer_draw_dirty_bounds.m_pData->values[0] = 1;
    Update();
    square = MakeSquare({0, 0, 0});
    EXPECT_EQ(countObjects(0), 2u) << "the square, and where it has come";
    tolmer_draw_dirty_bounds.m_pData->values[0] = 0;
    EXPECT_EQ(countObjects(0), 1u);
    UnregisterConVars(g_pCVar, g_MapConVars);
}

TEST_F(MapDocRendererTest, NothingStaysOfWhatHasGone) {
    CMapMesh* square = MakeSquare({0, 0, 0});
    Update();
    EXPECT_GT(m_Renderer.GetMemory().buffers, 0);
    m_Map.DeleteNode(square);
    // Clicks must not reach a deleted node, even though its buffers are freed only by the Update
    // that follows.
    EXPECT_EQ(Pick(0.5f, 0.5f), Hit{}) << "also before the next picture";
    Update();
    EXPECT_EQ(m_Renderer.GetMemory().buffers, 0);
    EXPECT_TRUE(m_Renderer.GetObjects(SCENEWORLD_TOOLS).empty());

    MakeSquare({0, 0, 0});
    auto* lamp = m_Map.CreateNode<CMapEntity>("");
    lamp->SetOrigin({50, 0, 0});
    Update();
    EXPECT_EQ(Pick(50, 0), Hit{lamp});
    m_Drawn.reset(); // the map stays open
    EXPECT_TRUE(m_Renderer.GetObjects(SCENEWORLD_TOOLS).empty());
    m_Drawn.emplace(m_Map);
    // m_View was made for the render world of the first renderer, so the new one needs a view of
    // its own.
    const CToolViewWorlds view(m_Drawn->GetRenderWorld(), "View");
    Update();
    EXPECT_EQ(Pick(50, 0), Hit{lamp}) << "a map can be open before somebody shows it";
}

TEST_F(MapDocRendererTest, TilesAndPaintAreDrawnOnRequest) {
    auto* tile = m_Map.CreateNode<CMapTile>("", m_Map.CreateNode<CMapTileSet>("Ground"));
    auto* layer = m_Map.CreateNode<CMapTerrainLayerPaintable>("", m_Map.CreateNode<CMapTerrain>(""));
    layer->SetForm(2, 2, 1);
    layer->SetValues({{0, 1, 0, 0.5f}});
    Update();
    EXPECT_FALSE(GetObjects(tile).empty()) << "one sees where tiles lie";
    GetEditorOptions().m_General.m_bShowHelpers = false;
    Update();
    // Put back before the checks; they look at objects of the last Update, which this doesn't
    // change.
    GetEditorOptions().m_General.m_bShowHelpers = true;
    EXPECT_TRUE(GetObjects(tile).empty());
    EXPECT_TRUE(GetObjects(layer).empty());
    // Helpers were off in the last picture, but they are on again for the next, so this asks for
    // the layer with both conditions met.
    EXPECT_TRUE(layer->SetPropertyValue("drawValues", "1"));
    Update();
    EXPECT_FALSE(GetObjects(layer).empty());
}

TEST_F(MapDocRendererTest, ReferencePicturesMayLieAnywhere) {
    const char picture[] = {0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0, 1, 0, 24, 32, 1, 2, 3, 4, 5, 6}; // 2 by 1
    m_Workspace.Write("drawings/plan.tga", {picture, sizeof picture});
    auto* plane = m_Map.CreateNode<CImagePlaneNode>("");
    // An absolute path, not one below the map's content like the material of the squares.
    plane->SetImagePath("c:/drawings/plan.tga");
    Update();
    RenderTexturePtr shown;
    // The plane may have objects without a picture, so the loop looks for the attribute instead of
    // relying on the first object. The width of 2 then shows that the file itself was read.
    for (const CSceneObject* object : GetObjects(plane))
        if (const auto* texture = object->attributes->Find<RenderTexturePtr>(RenderAttribute::IMAGE_TEXTURE))
            shown = *texture;
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->GetDesc().width, 2);
}

TEST_F(MapDocRendererTest, SubdivisionIsDrawnOnRequest) {
    CMapMesh* square = MakeSquare({0, 0, 0});
    {
        // The level and the streams are set within one change, so the mesh is never drawn with one
        // and not the other.
        const CPolygonMeshChangeGuard change(square->GetPolyMesh(), "Subdivide");
        SetFaceSubdivisionLevel(square->GetPolyMesh(), square->GetPolyMesh().GetAllFaces()[0], 2);
        EnsureSubdivisionStreams(square->GetPolyMesh());
    }
    const auto countVertices = [&] {
        Update();
        return GetObjects(square).at(0)->draws.at(0).vertices->GetDesc().count;
    };
    const int all = countVertices();
    // Nothing in the mesh changes here, so the option alone has to cause the redraw. Fewer
    // vertices are left without subdivision, and turning it on again has to give the same number
    // as at first.
    GetEditorOptions().m_View3D.m_bShowDisplacementMapping = false;
    EXPECT_LT(countVertices(), all);
    GetEditorOptions().m_View3D.m_bShowDisplacementMapping = true;
    EXPECT_EQ(countVertices(), all);
}

} // namespace
