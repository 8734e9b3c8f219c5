/*
 * Checks the two map nodes for navigation, with undo, saving, hit tests and the merging of
 * prefabs, and the previews built from meshes. MakeAreas supplies rows of squares whose
 * coordinates and counts can be worked out by hand, and MakeMesh puts them into a node of the
 * fixture's map. The tests of NavPreview need no map and build their meshes directly. Expected
 * numbers of lines and triangles are numbers of indices, so a line counts as two and a triangle as
 * three.
 */
#include "common/tests/logcapture.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/navigation/navnodes.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/usermessages.h"
#include "movieobjects/movieobjects.h"
#include "navmesh/editmesh.h"
#include "standin_render/renderer.h"

#include <gmock/gmock.h>

namespace {

// Squares in a row, 10 units wide.
CNavEditMesh MakeAreas(int count, float x = 0) {
    // The squares touch but have no connections yet, as each of the four sides gets -1.
    // MakeAreas(1, 20) gives a single square from x = 20 to 30, which continues a row of two.
    NavEditMeshArrays_t arrays;
    for (int i = 0; i < count; ++i) {
        const float left = x + float(i) * 10, right = left + 10;
        arrays.areasUniqueId.push_back(i + 1);
        arrays.areasTag.push_back(-1);
        arrays.areasConnections.insert(arrays.areasConnections.end(), {-1, -1, -1, -1});
        arrays.areasVertices.insert(arrays.areasVertices.end(),
                                    {{left, 0, 0}, {right, 0, 0}, {right, 10, 0}, {left, 10, 0}});
    }
    CNavEditMesh mesh;
    // ASSERT_TRUE can't be used here, because it returns without a value and this function has to
    // return a mesh.
    EXPECT_TRUE(mesh.ConstructFromArrays(arrays));
    return mesh;
}

struct NavigationTest : MapDocTest {
    NavigationTest() {
        // The fixture is constructed anew for each test, but the static variable registers the
        // classes only once per process.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
    }
    CMapNavMesh* MakeMesh(int areas, CMapNode* parent = nullptr) {
        // This scope ends with the function, so a later undo of an edit leaves the mesh made here
        // in place, unless the caller has a scope of its own around it.
        const CUndoScope undo("Make");
        auto* node = m_Map.CreateNode<CMapNavMesh>("nav", parent);
        node->GetMesh().AppendComponents(MakeAreas(areas));
        return node;
    }
};

TEST_F(NavigationTest, EditsConnectNeighborsAndCanBeUndone) {
    CMapNavMesh* node = MakeMesh(2);
    // Two squares share one side, and each direction is a connection of its own.
    EXPECT_EQ(node->GetMesh().GetAllConnectionHandles().Count(), 2);
    {
        const CUndoScope undo("Edit");
        node->GetMesh().AppendComponents(MakeAreas(1, 20));
    }
    // The third square touches only the second one, which adds another pair.
    EXPECT_EQ(node->GetMesh().GetAllConnectionHandles().Count(), 4);
    // Takes back the whole scope, the new square together with its connections.
    g_pDataModel->Undo();
    EXPECT_EQ(node->GetMesh().GetAreaCount(), 2);
    g_pDataModel->Redo();
    EXPECT_EQ(node->GetMesh().GetAreaCount(), 3);
    EXPECT_EQ(node->GetPreview().areas.vertices[0].color, Color(110, 151, 248, 184));

    // The handle is kept over the edit and the undo below, so it must still name the same
    // connection afterwards.
    const NavEditConnectionHandle_t connection = node->GetMesh().GetAllConnectionHandles()[0];
    const int side = node->GetMesh().GetConnectionSide(connection);
    {
        const CUndoScope undo("Turn");
        // Turning every area by one side moves the connection to another side number without
        // moving any corner.
        for (const NavEditAreaHandle_t area : node->GetMesh().GetAllAreaHandles())
            node->GetMesh().RotateAreaSides(area, 1);
    }
    EXPECT_NE(node->GetMesh().GetConnectionSide(connection), side);
    g_pDataModel->Undo();
    EXPECT_EQ(node->GetMesh().GetConnectionSide(connection), side);

    SaveText(m_Map, "maps/copy.kmap");
    // The element for the file exists only while it is written, so it has to be gone after saving.
    EXPECT_EQ(node->m_NavMeshData.Get(), nullptr);
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    auto* same = ElementCast<CMapNavMesh>(loaded.GetWorld()->FindNodeByReferenceID(node->m_nReferenceID));
    ASSERT_TRUE(same);
    EXPECT_EQ(same->GetMesh().GetAreaCount(), 3);
    same->UpdateBounds();
    // Three squares of 10 units, starting at 0.
    EXPECT_EQ(same->GetWorldBounds().m_vMaxBounds.x, 30);
}

TEST_F(NavigationTest, OneClicksThroughItsAreasUnlessItIsEdited) {
    CMapNavMesh* node = MakeMesh(2);
    const StandInRenderer renderer;
    for (const bool isActive : {true, false}) {
        node->SetActive(isActive);
        ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
        // From 100 units above, with a pitch of 90 degrees, the view looks straight down on the
        // mesh.
        const ToolView_t view = ToolView_t::Perspective({0, 0, 100}, {90, 0, 0}, 90, 64, 64);
        CRenderableBinding binding;
        {
            CToolRenderContext context({.world = world, .binding = &binding, .view = &view});
            const ToolObjectScope object(context, GetHitOwner(*node));
            node->Render(context);
        }
        // The node is drawn in both cases; being active only decides whether it can be hit.
        EXPECT_FALSE(world->GetObjects().empty());
        // Goes down from z = 100 to -100 and meets the second square, which spans x = 10 to 20, in
        // its middle.
        CHitTestQuery query(Ray_t{.start = {{15, 5, 100}}, .delta = {{0, 0, -200}}, .startOffset = {}, .extents = {}});
        binding.HitTest(query);
        EXPECT_EQ(!query.GetResults().empty(), isActive);
    }
}

TEST_F(NavigationTest, AMapHasOneMesh) {
    const CUndoScope undo("Test");
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    MakeMesh(2, group);
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    instance->SetTarget(group);
    // Collapses a clone, so the instance itself remains and can be used again with another angle.
    const auto collapse = [&](float yaw) {
        instance->SetOriginAndAngles({100, 0, 0}, {0, yaw, 0});
        auto* copy = ElementCast<CMapInstance>(m_Map.CloneObjects(std::array<CMapNode*, 1>{instance})[0]);
        EXPECT_TRUE(copy->CollapseToGroup());
    };
    collapse(90);
    CMapNavMesh* merged = FindNavMesh(*m_Map.GetWorld());
    ASSERT_TRUE(merged);
    EXPECT_EQ(merged->GetMesh().GetAreaCount(), 2);
    // Turned by 90 degrees, the row of 20 by 10 units spans x = -10 to 0 and y = 0 to 20; the
    // origin then moves x to 90 to 100.
    EXPECT_NEAR(merged->GetMesh().ComputeBounds({}).maxs.y, 20, 1e-3f);
    EXPECT_NEAR(merged->GetMesh().ComputeBounds({}).mins.x, 90, 1e-3f);
    collapse(180);
    // The second prefab is added to the node that is there instead of bringing its own.
    EXPECT_EQ(FindNavMesh(*m_Map.GetWorld()), merged);
    EXPECT_EQ(merged->GetMesh().GetAreaCount(), 4);
    // The areas are stored in the node's space, so what comes in from now on has to be converted
    // to it.
    merged->SetOriginAndAngles({1000, 0, 0}, {0, 90, 0});
    collapse(0); // to x = 100, which is y = 900 there
    EXPECT_NEAR(merged->GetMesh().ComputeBounds({}).maxs.y, 900, 1e-3f);
    // The same edge seen from the world: y = 900 in a node at x = 1000 that is turned by 90
    // degrees lies at 1000 - 900 = 100.
    EXPECT_NEAR(merged->GetMesh().ComputeBounds(merged->GetTransformMatrix()).worldMins.x, 100, 1e-3f);
    // A fresh row of four, so that the count at the end shows that the refused collapses added
    // nothing.
    merged->GetMesh().RemoveAll();
    merged->GetMesh().AppendComponents(MakeAreas(4));
    LogCapture log;
    std::string shown;
    // The flags are put in front of the text, so that one comparison covers both.
    SetMapMessageHandler([&](const char* text, uint32_t flags) { shown = std::to_string(flags) + text; });
    collapse(45);
    // The handler refers to a local variable and must not outlive it. The next collapse runs
    // without any handler.
    SetMapMessageHandler(nullptr);
    collapse(45);
    EXPECT_THAT(log.text, testing::HasSubstr("only 90-degree vertical rotations are allowed"));
    EXPECT_THAT(shown, testing::StartsWith("1025Bad nav mesh:"));
    EXPECT_EQ(merged->GetMesh().GetAreaCount(), 4);
}

TEST_F(NavigationTest, ToolsDontMergeMeshesOfPrefabs) {
    const CUndoScope undo("Test");
    CMapDoc tool(MAPDOC_NOT_INTERACTIVE);
    ASSERT_TRUE(tool.NewMap("maps/tool.kmap"));
    auto* node = tool.CreateNode<CMapNavMesh>("nav");
    node->GetMesh().AppendComponents(MakeAreas(1));
    // Called directly, as if the node had just come out of a prefab. In a document that isn't
    // interactive, the map must not end up with a mesh of its own.
    node->OnInstanceCollapsed();
    EXPECT_EQ(FindNavMesh(*tool.GetWorld()), nullptr);
}

TEST_F(NavigationTest, SettingsOfTheGeneratorAreKept) {
    const CUndoScope undo("Test");
    auto* node = m_Map.CreateNode<CMapNavData>("data");
    CNavGenParams settings;
    settings.m_bUseProjectDefaults = false;
    settings.m_flTileSize = 64;
    settings.m_vecHulls[0].m_flRadius = 20;
    node->SetSettings(settings);
    SaveText(m_Map, "maps/copy.kmap");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    const auto* same = ElementCast<CMapNavData>(loaded.GetWorld()->FindNodeByReferenceID(node->m_nReferenceID));
    ASSERT_TRUE(same);
    // Compares the settings as a whole, including those that were left at their defaults.
    EXPECT_EQ(same->GetSettings(), settings);
    EXPECT_EQ(node->m_NavData.Get(), nullptr);
    EXPECT_TRUE(node->IsShownByDocument(m_Map));
    // This node belongs to the other document, so it isn't directly in the map that is asked.
    EXPECT_FALSE(same->IsShownByDocument(m_Map)) << "as in a prefab";
    // One level further down in the same map is enough to hide it.
    m_Map.CreateNode<CMapNode>("group")->AddChild(node);
    EXPECT_FALSE(node->IsShownByDocument(m_Map));
}

TEST(NavPreview, TellsSharedSidesFromBorders) {
    CNavEditMesh mesh = MakeAreas(2);
    // No node listens to this mesh, so its areas have to be connected explicitly.
    mesh.ConnectAreaToGeometricNeighbors(mesh.GetAreaHandle(0), 1);
    const NavPreview_t preview = BuildNavPreview(mesh, {1, 2, 3, 4});
    // Two squares of two triangles each.
    EXPECT_EQ(preview.areas.triangles.Count(), 12);
    EXPECT_EQ(preview.innerEdges.lines.Count(), 4) << "from both areas";
    // Of eight sides, the two shared ones drop out, which leaves six lines.
    EXPECT_EQ(preview.outerEdges.lines.Count(), 12);
    // One triangle for each of the two connections, both of which can be taken.
    EXPECT_EQ(preview.innerConnections.triangles.Count(), 6);
    EXPECT_TRUE(preview.outerConnections.lines.empty());
}

TEST(NavPreview, DrawsGeneratedAreas) {
    NavGeneratedMesh_t generated;
    generated.vertices = {
        {0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {20, 5, 0}, {20, 20, 0}, {10, 20, 0}, {10, 5, 0}};
    NavGeneratedPolygon_t left, right;
    left.vertices = {0, 1, 2, 3};
    right.vertices = {7, 4, 5, 6};
    // Side 1 of the left area leads to side 3 of polygon 1, and the next line leads back. They
    // share only the stretch from y = 5 to 10.
    left.connections[1] = {{1, 3}};
    right.connections[3] = {{0, 1}};
    right.isMarked = true;
    generated.polygons = {left, right};
    CNavMeshHolder holder;
    ASSERT_TRUE(holder.GetMesh().ConstructFromGeneratedData(generated));
    const NavPreview_t preview = BuildNavPreview(holder);
    // The marked polygon is the last one, so its colour is that of the last vertex.
    EXPECT_EQ(preview.areas.vertices.back().color, (Color{255, 0, 0, 100}));
    EXPECT_EQ(preview.innerEdges.lines.Count(), 4);
    // Six sides are border entirely, and each of the two shared ones leaves one piece.
    EXPECT_EQ(preview.outerEdges.lines.Count(), 2 * 8) << "half of both sides is a border";
    // Two arrows of four lines each, whichever layer they are in.
    EXPECT_EQ(preview.innerConnections.lines.Count() + preview.outerConnections.lines.Count(), 16);

    NavDebugStage_t& stage = *holder.m_debugStages.emplace(holder.m_debugStages.end());
    stage.vertices = generated.vertices;
    // Vertex 99 doesn't exist, so the second polygon keeps two corners and adds no triangle to the
    // two of the square.
    stage.polygons = {{{0, 1, 2, 3}, 1}, {{0, 1, 99}, 0}};
    EXPECT_EQ(BuildNavPreview(holder, 0).areas.triangles.Count(), 6) << "corners that aren't there are left out";
}

TEST_F(NavigationTest, ShowsOneOfTheGeneratorsMeshesAlone) {
    const CUndoScope undo("Test");
    auto result = std::make_unique<CNavMeshHolder>();
    NavDebugMesh_t mesh;
    // Squaring x keeps the three points off a common line and puts the last one at (20, 400),
    // which the bounds are checked against.
    for (const float x : {0.0f, 10.0f, 20.0f}) mesh.vertices.push_back({{x, x * x, 0}, {9, 8, 7, 66}});
    // Two triangles and one index too many, which has to be ignored.
    mesh.indices = {0, 1, 2, 2, 1, 0, 0};
    result->m_debugMeshes.push_back(mesh);
    // The list holds a copy of the first mesh, so this one can be changed. Index 3 is just past
    // its three vertices.
    mesh.indices = {0, 1, 3};
    result->m_debugMeshes.push_back(mesh);
    auto* node = m_Map.CreateNode<CMapNavData>("data");
    node->SetResult(std::move(result));
    node->ShowDebugMesh(0);
    const NavPreviewLayer_t& areas = node->GetPreview().areas;
    EXPECT_EQ(areas.triangles.Count(), 6);
    EXPECT_EQ(areas.vertices[0].color, (Color{9, 8, 7, 66}));
    EXPECT_EQ(areas.bounds.m_vMaxBounds, Vector(20, 400, 0));
    // In turn a mesh whose only triangle lacks a vertex, a number past the last mesh and a
    // negative one.
    for (const int empty : {1, 2, -1}) {
        node->ShowDebugMesh(empty);
        EXPECT_TRUE(node->GetPreview().areas.triangles.empty()) << empty;
    }
}

} // namespace
