/*
 * Tests how tile meshes choose, bend, show, hit, store, merge and build the tiles on their faces,
 * and how a tile proxy picks from another set. A typical test makes a mesh, names maps/tiles.kmap
 * from the fixture as its tile set, changes something and asks each face for its tile again. Where
 * a test calls Undo, its setup sits in an undo scope that has closed before, so that later steps
 * are taken back one by one. What must last is saved, loaded into a second document and compared
 * there.
 */
#include "testtilemesh.h"

#include "mapdoc/hittest.h"
#include "mapdoc/mapbuild/mapnodeprovider.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/overlays/overlaysurfaces.h"
#include "mapdoc/resources.h"
#include "mapdoc/snapshots/meshsnapshot.h"
#include "mapdoc/tileinstances/tileproxy.h"
#include "mapdoc/worldraytrace.h"
#include "polygonmesh/texcoords.h"

#include <gmock/gmock.h>

// Stands for the helpers of "wirebox", to hear what they are told.
static std::vector<CUtlString> s_HelperParameters;
// Remembers the latest call alone, since assign replaces what was there, and makes no helper. It
// has to stay outside the unnamed namespace below: in there it would have internal linkage, and
// code elsewhere that calls this function couldn't be linked to it.
std::unique_ptr<CBaseHelper> CreateAlignedBoxHelper(const CFGDClassHelper& description, CMapNode&) {
    s_HelperParameters.assign(description.parameters.begin(), description.parameters.end());
    return nullptr;
}

namespace {

using testing::ElementsAre;

// --- Faces ----------------------------------------------------------------------------------------------

TEST(TileFaces, HaveFourCorners) {
    CPolygonMesh mesh = MakeGrid(2, 1); // its texture lies as the mesh does
    const FaceHandle_t face = mesh.GetAllFaces()[0];
    const auto quad = GetTileFaceQuad(mesh, face);
    ASSERT_TRUE(quad);
    EXPECT_EQ(quad->normal, Vector(0, 0, 1));
    // GetCorner translates a corner number into an index of `corners`, so the test doesn't depend
    // on the vertex the face begins with. Corner 0 is at (0, 0, 0), and corner 2 lies opposite, at
    // (1, 1, 0).
    EXPECT_EQ(quad->corners[size_t(quad->GetCorner(0))], Vector(0, 0, 0));
    EXPECT_EQ(quad->corners[size_t(quad->GetCorner(2))], Vector(1, 1, 0));
    // The handle comes from a second grid made in the same way, so it fits the first one too. Such
    // a face yields no quad, and callers have to be ready for that.
    EXPECT_FALSE(GetTileFaceQuad(MakeGrid(1, 1, true), MakeGrid(1, 1, true).GetAllFaces()[0]));

    // A vertex in the middle of an edge is no corner.
    AddVertexToEdge(mesh, FindVertexAt(mesh, {0, 0, 0}), FindVertexAt(mesh, {1, 0, 0}), 0.5f);
    // The face has five vertices now, with the new one at (0.5, 0, 0), and the handle from before
    // the change still names it. The quad must be made of the other four.
    const auto same = GetTileFaceQuad(mesh, face);
    ASSERT_TRUE(same);
    for (const Vector& corner : same->corners) EXPECT_NE(corner, Vector(0.5f, 0, 0));
}

TEST(TileFaces, BendTilesToTheirShape) {
    CPolygonMesh mesh = MakeGrid(1, 1);
    const auto quad = GetTileFaceQuad(mesh, mesh.GetAllFaces()[0]);
    for (const int rotation : {0, 1}) {
        const TileFacePlace_t place = PlaceTileOnFace(mesh, *quad, {nullptr, rotation}, {4, 4}, 2);
        // A tile of 4 by 4 reaches from -2 to 2 around its middle, and is fitted to a face of 1 by
        // 1 with its heights doubled. So (-2, -2, 0) lands on (0, 0, 0) and (2, 2, 1) on (1, 1,
        // 2). With rotation 1, a quarter turn, they land on (1, 0, 0) and (0, 1, 2).
        Vector points[] = {{-2, -2, 0}, {2, 2, 1}};
        DeformPoints(place.frame, g_MatrixIdentity, place.matrix, points);
        EXPECT_LT((points[0] - Vector(float(rotation), 0, 0)).Length(), 0.001f);
        EXPECT_LT((points[1] - Vector(float(1 - rotation), 1, 2)).Length(), 0.001f);
    }
}

// --- Tile meshes ----------------------------------------------------------------------------------------

TEST_F(TileMeshTest, AllTypesOfNodes) {
    TestAllMapNodeTypes([](CMapNode& node) {
        if (node.IsGroup()) node.GetMapDoc()->CreateNode<CMapNode>("", &node);
        if (auto* mesh = ElementCast<CMapMeshBase>(&node)) mesh->GetPolyMesh() = MakeGrid(1, 1);
        if (auto* object = ElementCast<CMapTileObject>(&node)) object->m_nTileSetMapIndex = 0;
    });
}

TEST_F(TileMeshTest, WhatIsStoredForPlacesInTilesFollowsTheirFaces) {
    // An optional scope can be closed and opened again by hand. The test needs this to make
    // "Create", "Delete" and "Collapse" separate steps while its variables stay in reach.
    std::optional<CUndoScope> undo(std::in_place, "Create");
    CMapTileMesh* mesh = MakeMesh(m_Map, 3);
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    CMapRootElement& root = *m_Map.GetRootElement();
    std::vector<CDmElement*> stored;
    for (const FaceHandle_t face : mesh->GetPolyMesh().GetAllFaces()) {
        CMapPrefabSubInstance* tile = mesh->GetTiles(face)->GetNodes()[0];
        const SeenNode_t stone{tile->GetTarget()->GetChildNodes()[0], {tile}};
        const std::string name = FormatFullIDPath(stone);
        // The path starts with the id of the mesh, the number of the face, -1 and the id of the
        // tile. As one entry is stored per face, stored.size() is 0, 1 and 2 in turn and serves as
        // the face number.
        EXPECT_TRUE(name.starts_with(CUtlString::CreateFormatted(
            "%d.%d.-1.%d.", int(mesh->m_nNodeID), int(stored.size()), int(tile->GetTarget()->m_nNodeID))))
            << name;
        // The way back: the text must lead to the same node, and through the same tile, since
        // three faces may show the same stone.
        const SeenNode_t found = FindNodeByFullIDPath(*m_Map.GetWorld(), name);
        EXPECT_EQ(found.node, stone.node);
        EXPECT_EQ(found.path, stone.path);
        stored.push_back(g_pDataModel->CreateElement<CDmElement>(name, root.GetFileId()));
        root.m_NodeInstanceData.AddToTail(stored.back()->GetHandle());
    }
    // A plain child of the mesh isn't seen through a tile, so its entry must outlive changes to
    // the faces. It is the fourth entry counted below.
    CMapNode* lamp = m_Map.CreateNode<CMapNode>("lamp", mesh);
    stored.push_back(g_pDataModel->CreateElement<CDmElement>(FormatFullIDPath({lamp}), root.GetFileId()));
    root.m_NodeInstanceData.AddToTail(stored.back()->GetHandle());
    undo.reset();
    const auto countSaved = [&] {
        // Counts what the file holds rather than what is in memory: 4 entries at first, and 3 once
        // a face with its tile is gone.
        CMapDoc loaded(MAPDOC_NO_PREFABS);
        EXPECT_TRUE(m_Map.SaveMapFile("maps/saved.kmap") && loaded.LoadMapFile("maps/saved.kmap"));
        return loaded.GetRootElement()->m_NodeInstanceData.Count();
    };
    EXPECT_EQ(countSaved(), 4);

    // Copies of the text, because the elements can be renamed by the edit. When face 0 goes, the
    // third face moves from number 2 to 1, and a path that kept the old number would lead nowhere.
    // Undo must restore both names to the letter.
    const std::string first = stored[0]->GetName(), last = stored[2]->GetName();
    undo.emplace("Delete");
    RemoveFace(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces()[0], true);
    undo.reset();
    EXPECT_EQ(countSaved(), 3);
    // The element of the removed face can still be read, but its path is reported as gone. The
    // entries of the third face and of the lamp still lead to their nodes.
    EXPECT_TRUE(FindNodeByFullIDPath(*m_Map.GetWorld(), stored[0]->GetName()).isGone);
    EXPECT_TRUE(FindNodeByFullIDPath(*m_Map.GetWorld(), stored[2]->GetName()).node);
    EXPECT_EQ(FindNodeByFullIDPath(*m_Map.GetWorld(), stored[3]->GetName()).node, lamp);
    g_pDataModel->Undo();
    EXPECT_EQ(stored[0]->GetName(), first);
    EXPECT_EQ(stored[2]->GetName(), last);

    undo.emplace("Collapse");
    auto* room = m_Map.CreateNode<CMapGroup>("room");
    room->AddChild(mesh);
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    instance->SetTarget(room);
    CMapPrefabSubInstance* tile = mesh->GetTiles(mesh->GetPolyMesh().GetAllFaces()[1])->GetNodes()[0];
    CMapNode* stone = tile->GetTarget()->GetChildNodes()[0];
    // The stone of the middle face as seen through the instance, so the path has two steps: the
    // instance, then the tile. This is the place that collapsing has to carry over.
    stored[1]->SetName(FormatFullIDPath({stone, {instance, tile}}).c_str());
    CMapNode* group = instance->CollapseToGroup();
    ASSERT_TRUE(group);
    // Collapsing appends an entry for the copied place, hence the last one is read. The stone is
    // the same node as before, as it belongs to the map of the tile, but the path has only the
    // tile left: the instance has turned into a group, and the tile's parent is below it.
    const CDmElement* copy = root.m_NodeInstanceData.GetElement(root.m_NodeInstanceData.Count() - 1);
    const SeenNode_t seen = FindNodeByFullIDPath(*m_Map.GetWorld(), copy->GetName());
    EXPECT_EQ(seen.node, stone);
    ASSERT_EQ(seen.path.size(), 1u);
    EXPECT_TRUE(seen.path[0]->GetSeenParent()->HasAncestor(group));
}

TEST_F(TileMeshTest, PlacesInTilesAreFoundBelowAnotherTileMesh) {
    const CUndoScope undo("Create");
    CMapTileMesh* outer = MakeMesh(m_Map, 3);
    CMapTileMesh* mesh = MakeMesh(m_Map, 1);
    for (CMapTileMesh* tiled : {outer, mesh}) tiled->SetTileSetFile(0, "maps/tiles.kmap");
    // The search for the path now comes by a mesh with three tiles of its own before it reaches
    // the inner one. It must go on to the child, and not mistake the numbers in the path for a
    // face of the outer mesh.
    ASSERT_TRUE(outer->AddChild(mesh));
    CMapPrefabSubInstance* tile = mesh->GetTiles(mesh->GetPolyMesh().GetAllFaces()[0])->GetNodes()[0];
    CMapNode* stone = tile->GetTarget()->GetChildNodes()[0];
    EXPECT_EQ(FindNodeByFullIDPath(*m_Map.GetWorld(), FormatFullIDPath({stone, {tile}})).node, stone);
}

TEST_F(TileMeshTest, TilesShowTheLightThatIsStoredForThem) {
    const CUndoScope undo("Create");
    CMapTileMesh* mesh = MakeMesh(m_Map, 1);
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    CMapPrefabSubInstance* tile = mesh->GetTiles(mesh->GetPolyMesh().GetAllFaces()[0])->GetNodes()[0];
    CMapNode* stone = tile->GetTarget()->GetAllChildrenOfType<CMapMesh>()[0];
    CMapRootElement& root = *m_Map.GetRootElement();
    auto* stored =
        g_pDataModel->CreateElement<CDmeNodeInstanceData>(FormatFullIDPath({stone, {tile}}), root.GetFileId());
    // Four values, one for each corner of the single face.
    stored->SetLighting({std::vector<Vector4D>(4, Vector4D(1, 0, 0, 1)), {}, {}});
    root.m_NodeInstanceData.AddToTail(stored->GetHandle());

    CMapDoc loaded;
    ASSERT_TRUE(m_Map.SaveMapFile("maps/lit.kmap") && loaded.LoadMapFile("maps/lit.kmap"));
    auto* same = loaded.GetWorld()->GetAllChildrenOfType<CMapTileMesh>(MAPWALK_SKIP_WORLDS)[0];
    // Asks for the shown mesh and its look anew at each call, since both may have been replaced
    // after a change to the face. One stream with key 0 is the light that was stored.
    const auto isLit = [&] {
        const ShownMesh_t shown = same->GetTiles(same->GetPolyMesh().GetAllFaces()[0])->GetMeshes()[0];
        const MeshInstanceData_t* look = shown.mesh->FindInstanceData(shown.id);
        return look && look->cornerStreams.GetStreamsOfKey(0).Count() == 1;
    };
    EXPECT_TRUE(isLit());
    // Changing the tint alters how the tile looks here, and the stored light must still be there
    // after the next frame, not only straight after loading.
    same->ChangeFaces(same->GetPolyMesh().GetAllFaces(), [](TileMeshFace_t& face) { face.tint = {1, 2, 3, 255}; });
    loaded.FrameUpdate();
    EXPECT_TRUE(isLit());
}

TEST_F(TileMeshTest, FacesKeepTheirTiles) {
    CMapTileMesh* mesh;
    {
        const CUndoScope undo("Create");
        mesh = MakeMesh(m_Map, 2);
        // Set 1 rather than 0, and the faces are told to use it. This shows that the number in the
        // face is what selects the file.
        mesh->SetTileSetFile(1, "maps/tiles.kmap");
        mesh->ChangeFaces(mesh->GetPolyMesh().GetAllFaces(), [](TileMeshFace_t& face) { face.tileSet = 1; });
    }
    const FaceHandle_t face = mesh->GetPolyMesh().GetAllFaces()[0];
    const std::string first = GetTileName(*mesh, 0);
    // A face that asks for nothing wants "brick", the first value of "style". That leaves wall and
    // arch, but never the wooden fence.
    EXPECT_TRUE(first == "wall" || first == "arch") << first;
    EXPECT_TRUE(GetFaceFlags(mesh->GetPolyMesh(), face) & MAPFACE_HIDDEN_FOR_BUILD);
    // The first face spans 0 to 1 in both directions, so its tile stands in the middle, at (0.5,
    // 0.5, 0). After the mesh has moved by 10, it is expected at 10.5.
    EXPECT_LT((mesh->GetTiles(face)->GetNodes()[0]->GetOrigin() - Vector(0.5f, 0.5f, 0)).Length(), 0.001f);

    mesh->ChooseTiles({&face, 1}, TilePick::Next);
    const std::string second = GetTileName(*mesh, 0);
    EXPECT_NE(second, first);
    // The property is found although it is called "style" in the tile set, so case doesn't matter.
    // ChooseTiles and ChangeFaces each leave a step to undo: the first Undo leads from the fence
    // back to `second`, and the next one to `first`.
    mesh->ChangeFaces({&face, 1}, [](TileMeshFace_t& data) { data.SetProperty("STYLE", "wood"); });
    EXPECT_EQ(GetTileName(*mesh, 0), "fence");
    g_pDataModel->Undo();
    EXPECT_EQ(GetTileName(*mesh, 0), second);
    g_pDataModel->Undo();
    EXPECT_EQ(GetTileName(*mesh, 0), first);

    {
        const CUndoScope undo("Move");
        mesh->SetOrigin({10, 0, 0});
    }
    EXPECT_EQ(GetTileName(*mesh, 0), first);
    EXPECT_LT((mesh->GetTiles(face)->GetNodes()[0]->GetOrigin() - Vector(10.5f, 0.5f, 0)).Length(), 0.001f);

    ASSERT_TRUE(m_Map.SaveMapFile("maps/saved.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
    const auto meshes = loaded.GetWorld()->GetAllChildrenOfType<CMapTileMesh>(MAPWALK_SKIP_WORLDS);
    ASSERT_EQ(meshes.Count(), 1);
    EXPECT_EQ(GetTileName(*meshes[0], 0), first);
    EXPECT_EQ(GetTileName(*meshes[0], 1), GetTileName(*mesh, 1));
    // The stored form of the faces is gone after loading; the faces themselves hold the data from
    // then on.
    EXPECT_FALSE(meshes[0]->m_TileMeshData);

    const CUndoScope undo("Copy");
    CMapNode* node = mesh;
    // A clone must take over the choice instead of choosing again, and its faces must stay hidden
    // for the build as well, or they would be built beneath their tiles.
    const auto* copy = ElementCast<CMapTileMesh>(m_Map.CloneObjects({&node, 1})[0]);
    EXPECT_EQ(GetTileName(*copy, 0), first);
    EXPECT_TRUE(GetFaceFlags(copy->GetPolyMesh(), copy->GetPolyMesh().GetAllFaces()[0]) & MAPFACE_HIDDEN_FOR_BUILD);
}

TEST_F(TileMeshTest, RaysMeetItsTilesAsTheyAreSeen) {
    const CUndoScope undo("Create");
    CMapTileMesh* mesh = MakeMesh(m_Map, 1);
    const FaceHandle_t face = mesh->GetPolyMesh().GetAllFaces()[0];
    mesh->SetOrigin({10, 0, 0});
    // Looks straight down at the point (x, x - 10). With the mesh at x = 10 that is a point on the
    // diagonal of its face: 10.5 meets the middle at (0.5, 0.5), while 12.5 means (2.5, 2.5),
    // which is outside until the corner moves to (3, 3, 0).
    const auto trace = [&](float x) -> CMapNode* {
        const auto hit = m_Map.GetWorld()->GetRayTracing().TraceLine({x, x - 10, 9}, {0, 0, -1}, 20);
        return hit ? hit->node : nullptr;
    };
    EXPECT_EQ(trace(10.5f), mesh);
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    // Looks up the tile at each call, because choosing another one replaces the mesh that a ray
    // should meet. If nothing is shown, at(0) throws instead of reading past the end.
    const auto getTile = [&]() -> CMapNode* { return mesh->GetTiles(face)->GetMeshes().at(0).mesh; };
    EXPECT_EQ(trace(10.5f), getTile());
    mesh->ChooseTiles({&face, 1}, TilePick::Next);
    EXPECT_EQ(trace(10.5f), getTile()) << "another tile";
    EXPECT_EQ(trace(12.5f), nullptr);
    const VertexHandle_t corner = FindVertexAt(mesh->GetPolyMesh(), {1, 1, 0});
    const Vector away(3, 3, 0);
    SetVertexPositions(mesh->GetPolyMesh(), {&corner, 1}, g_MatrixIdentity, {&away, 1});
    EXPECT_EQ(trace(12.5f), getTile()) << "it is bent to its face";
    // With tiles switched off, rays meet the mesh itself again, once a frame has passed. The
    // options are shared by all tests, so the value must be set back; the check in between is an
    // EXPECT, as a failing ASSERT would return before that.
    GetEditorOptions().m_View3D.m_bShowMeshTiles = false;
    m_Map.FrameUpdate();
    EXPECT_EQ(trace(12.5f), mesh);
    GetEditorOptions().m_View3D.m_bShowMeshTiles = true;
    m_Map.FrameUpdate();
    EXPECT_EQ(trace(12.5f), getTile());
}

TEST_F(TileMeshTest, AClickOnATileMeansItsFace) {
    const CUndoScope undo("Create");
    CMapTileMesh* mesh = MakeMesh(m_Map, 3);
    const CUtlVector<FaceHandle_t> faces = mesh->GetPolyMesh().GetAllFaces();
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    for (int i = 0; i < faces.Count(); ++i) {
        // One ray for each face, at x = 0.75, 1.75 and 2.75, falling from z = 9 to -11.
        CHitTestQuery query(
            Ray_t{.start = {{float(i) + 0.75f, 0.25f, 9}}, .delta = {{0, 0, -20}}, .startOffset = {}, .extents = {}});
        HitTestTree(*m_Map.GetWorld(), query);
        EXPECT_EQ(query.GetResults().size(), 1u) << "the tile, not the face that it covers";
        for (const HitTestResult_t& hit : query.GetResults()) {
            // Though the ray meets a mesh in the map of the tile, the hit names the tile mesh as
            // owner and the face id as part. That is what a selection of faces needs.
            EXPECT_EQ(hit.owner, mesh);
            EXPECT_EQ(hit.part, faces[i].id);
        }
    }
}

// Smart props follow when they are seen elsewhere.
TEST_F(TileMeshTest, WhatIsInTilesHearsOfOtherPlaces) {
    struct Listener final : CBaseHelper {
        explicit Listener(std::shared_ptr<int> count) : m_pCount(std::move(count)) {}
        void OnInstancePathsChanged() override { ++*m_pCount; }
        const std::shared_ptr<int> m_pCount; // maps also tell when they close
    };
    const CUndoScope undo("Create");
    auto* group = m_Map.CreateNode<CMapNode>("group");
    CMapTileMesh* mesh = MakeMesh(m_Map, 1);
    group->AddChild(mesh);
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    const auto count = std::make_shared<int>();
    const std::vector<ShownMesh_t> walls = mesh->GetTiles(mesh->GetPolyMesh().GetAllFaces()[0])->GetMeshes();
    ASSERT_FALSE(walls.empty());
    // The listener hangs on a mesh in the map of the tile. News of other places has to travel from
    // the instance through the group and the tile mesh into that map.
    walls[0].mesh->AttachHelper(std::make_unique<Listener>(count));
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    // Sets the count back to 0 while reading it, so each check speaks of the one step before it.
    // How often the listener was told doesn't matter.
    const auto hears = [&] { return std::exchange(*count, 0) > 0; };
    instance->SetTarget(group);
    EXPECT_TRUE(hears());
    instance->SetOrigin({9, 0, 0});
    EXPECT_TRUE(hears());
    // Takes the mesh out of the group, so the instance no longer shows it. Losing a place must be
    // told just like gaining or moving one.
    m_Map.GetWorld()->AddChild(mesh);
    EXPECT_TRUE(hears());
}

TEST_F(TileMeshTest, TilesAreAsHighAsTheyAreScaled) {
    const CUndoScope undo("Create");
    {
        CMapDoc roofs;
        ASSERT_TRUE(roofs.NewMap("maps/roofs.kmap"));
        auto* tile = roofs.CreateNode<CMapTile>("roof", roofs.CreateNode<CMapTileSet>("base"));
        tile->SetBaseWidth(1);
        tile->SetBaseHeight(1);
        auto* roof = roofs.CreateNode<CMapMesh>("", tile);
        {
            const CPolygonMeshChangeGuard change(roof->GetPolyMesh(), "Make"); // which computes its normals
            roof->GetPolyMesh() = MakeMesh(roofs, 1)->GetPolyMesh();
            roof->GetPolyMesh().MarkAllFacesChanged(MESH_FACE_ADDED);
        }
        // A tile has its origin in the middle, while the grid starts at its corner; half a unit
        // back centers it. The height of 10 is what the scales below multiply.
        roof->SetOrigin({-0.5f, -0.5f, 10});
        ASSERT_TRUE(roofs.SaveMapFile());
    }
    CMapTileMesh* mesh = MakeMesh(m_Map, 1);
    mesh->SetTileSetFile(0, "maps/roofs.kmap");
    m_Map.FrameUpdate();
    CMapWorld& world = *m_Map.GetWorld();
    // Goes up and down again, to heights of 10, 300 and 20, so that bounds or ray geometry left
    // from the higher tile would show. The rays start at 900 and reach down to -50, past the
    // highest roof and past the face at 0.
    for (const float scale : {1.0f, 30.0f, 2.0f}) {
        mesh->SetTileHeightScale(scale);
        // The ray and the click are tested before FrameUpdate, so both must see the new height at
        // once. The bounds are read only after it.
        const auto hit = world.GetRayTracing().TraceLine({0.7f, 0.2f, 900}, {0, 0, -1}, 950);
        ASSERT_TRUE(hit);
        EXPECT_NEAR(hit->position.z, 10 * scale, 0.01f);
        CHitTestQuery click(
            Ray_t{.start = {{0.7f, 0.2f, 900}}, .delta = {{0, 0, -950}}, .startOffset = {}, .extents = {}});
        HitTestTree(world, click);
        ASSERT_EQ(click.GetResults().size(), 1u) << "the tile, not the face that it covers";
        EXPECT_NEAR(click.GetResults()[0].position.z, 10 * scale, 0.01f);
        m_Map.FrameUpdate();
        EXPECT_NEAR(mesh->GetWorldBounds().m_vMaxBounds.z, 10 * scale, 0.1f);
        MapTriangles_t triangles;
        GatherTriangles(world, {.ignoreBox = true, .wantsNormals = true}, GatheredNodes::Meshes, triangles);
        // Six positions are two triangles, which is the one square of the roof. With the covered
        // face among them there would be twelve.
        ASSERT_EQ(triangles.positions.Count(), 6) << "decals lie on the tile alone";
        EXPECT_NEAR(triangles.positions[0].z, 10 * scale, 0.01f);
        // Stretching the height by 30 must leave the normal at unit length and upright.
        EXPECT_NEAR(triangles.normals[0].z, 1, 0.001f);
    }
}

// A tile is squeezed with its face, but not the prop on it.
TEST_F(TileMeshTest, BoxesHaveRoomForPropsThatStickOut) {
    struct Prop final : CBaseHelper {
        void AddBounds(AABB_t& seen, AABB_t& world, AABB_t&, AABB_t&) const override {
            // Reports a box 7 high as what is seen and as the bounds in the world, and leaves the
            // other two boxes alone.
            for (AABB_t* box : {&seen, &world}) box->AddBox({0, 0, 0}, {0.25f, 0.25f, 7});
        }
    };
    const CUndoScope undo("Create");
    CMapTileMesh* mesh = MakeMesh(m_Map, 1);
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    const FaceHandle_t face = mesh->GetPolyMesh().GetAllFaces()[0];
    const CMapNode* tile = mesh->GetTiles(face)->GetTileNode();
    tile->GetAllChildrenOfType<CMapGameDataNode>()[0]->AttachHelper(std::make_unique<Prop>());
    // If the prop were squeezed like the tile, it would end at 7 * 0.01 = 0.07. The bounds must
    // leave room for all 7.
    mesh->SetTileHeightScale(0.01f);
    m_Map.FrameUpdate();
    EXPECT_NEAR(mesh->GetWorldBounds().m_vMaxBounds.z, 7, 0.01f);
}

TEST_F(TileMeshTest, TilesLieTheSameWayAfterAnEditAndAfterLoading) {
    // Describes how the tiles lie by the corners of their frames in the world. A tile that is
    // turned on its face gives the same corners in another order, so comparing them one by one
    // notices it.
    const auto describe = [](const CMapDoc& map) {
        const auto* mesh = map.GetWorld()->GetAllChildrenOfType<CMapTileMesh>(MAPWALK_SKIP_WORLDS)[0];
        std::vector<Vector> corners;
        for (const FaceHandle_t face : mesh->GetPolyMesh().GetAllFaces()) {
            const CMapPrefabSubInstance* tile = mesh->GetTiles(face)->GetNodes()[0];
            for (const auto& corner : tile->GetDeformation()->frame.corners)
                corners.push_back(tile->GetTransformMatrix().TransformVector(corner.origin));
        }
        return corners;
    };
    {
        const CUndoScope undo("Create");
        CMapDoc tiles;
        ASSERT_TRUE(tiles.LoadMapFile("maps/tiles.kmap"));
        // These tiles turn to an axis of the world, so the way they lie follows from the shape,
        // texture and angles of the mesh, which are what the edits below change.
        for (auto* tile : tiles.GetWorld()->GetAllChildrenOfType<CMapTile>()) tile->m_nAlignToAxis = TILE_ALIGN_X;
        ASSERT_TRUE(tiles.SaveMapFile());
        MakeMesh(m_Map, 2)->SetTileSetFile(0, "maps/tiles.kmap");
    }
    CMapDoc loaded, again;
    ASSERT_TRUE(m_Map.SaveMapFile("maps/room.kmap") && loaded.LoadMapFile("maps/room.kmap"));
    CMapTileMesh& node = *loaded.GetWorld()->GetAllChildrenOfType<CMapTileMesh>()[0];
    CTolmerPolyMesh& mesh = node.GetPolyMesh();
    const VertexHandle_t corner = FindVertexAt(mesh, {1, 1, 0});
    const auto bend = [&](const Vector& place) { // the faces are textured anew
        SetVertexPositions(mesh, {&corner, 1}, g_MatrixIdentity, {&place, 1});
    };
    // The edits build on each other: each one starts from the mesh that the last has left.
    const std::function<void()> edits[] = {
        [&] {
            bend({1.3f, 1.2f, 0.9f});
        },
        [&] {
            bend({1, 2, -1});
        },
        [&] {
            // The writer lives until the end of the if statement, so it is gone before the
            // material is assigned. Each coordinate is turned by a quarter: (1, 0) becomes (0,
            // -1).
            if (MeshStreamWriter<Vector2D> uvs{mesh.m_FaceVertexData, GetTexcoordStreamId(mesh, 0)})
                for (Vector2D& uv : uvs.values) uv = {uv.y, -uv.x}; // by hand
            AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/arch.kmat");
        },
        [&] {
            node.SetAngles({0, 90, 0});
        }, // the tiles look along an axis of the world
    };
    for (const auto& edit : edits) {
        SCOPED_TRACE(&edit - edits);
        const CUndoScope undo("Edit");
        edit();
        // Compares the edited mesh with one that is built from the file alone. A difference means
        // that the tiles depend on something that only the edit knew, or that was not saved.
        ASSERT_TRUE(loaded.SaveMapFile("maps/saved.kmap") && again.LoadMapFile("maps/saved.kmap"));
        const std::vector<Vector> now = describe(loaded), then = describe(again);
        for (size_t i = 0; i < now.size(); ++i) EXPECT_LT((now[i] - then[i]).Length(), 0.001f) << i;
        // The same document loads the next round's file, so it has to let go of this one first.
        again.ReleaseMapFile();
    }
}

TEST_F(TileMeshTest, UsesWhatItsTilesUseButChangesNothingThere) {
    const CUndoScope undo("Create");
    CMapTileMesh* mesh = MakeMesh(m_Map, 1);
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    mesh->ChangeFaces(mesh->GetPolyMesh().GetAllFaces(),
                      [](TileMeshFace_t& face) { face.SetProperty("style", "wood"); });
    ASSERT_EQ(GetTileName(*mesh, 0), "fence");
    // Asks to rename a material that only the tile set map uses. The second pass still finds
    // fence.kmat, so the mesh reports what its tiles need, but leaves the other map as it is.
    CMapResourceReplacementTable moved;
    moved.AddReplacement("materials/fence.kmat", "materials/hedge.kmat");
    mesh->ProcessResources(moved);
    CMapResourceRegistrationTable used;
    mesh->ProcessResources(used);
    std::vector<std::string> names;
    for (const auto& resource : used.GetResources()) names.push_back(resource.name.Get());
    EXPECT_THAT(names, testing::IsSupersetOf({"materials/fence.kmat", "maps/tiles.kmap"}));
}

TEST_F(TileMeshTest, AFaceHasPropertiesAndIsSelectedWithItsTile) {
    CMapTileMesh* mesh;
    {
        const CUndoScope undo("Create");
        mesh = MakeMesh(m_Map, 2);
        mesh->SetTileSetFile(0, "maps/tiles.kmap");
    }
    const FaceHandle_t face = mesh->GetPolyMesh().GetAllFaces()[1];
    // Reads the node anew each time, since a change to the face may have replaced it.
    const auto getTint = [&] { return mesh->GetTiles(face)->GetNodes()[0]->m_TintColor; };
    CTileMeshFace properties(*mesh, face);
    CUtlVector<IBaseToolAttr*> attributes;
    properties.GetAttributes(properties.GetPath(), attributes);
    ASSERT_EQ(attributes.Count(), 1);
    {
        const CUndoScope undo("Edit");
        // The only attribute that the face offers is its tint. Three numbers are enough: the alpha
        // becomes 255. The tile must show the color at once, and white again after Undo.
        EXPECT_TRUE(attributes[0]->AsValue()->SetValueFromString(properties.GetPath(), "10 20 30"));
    }
    EXPECT_EQ(getTint(), Color(10, 20, 30, 255));
    g_pDataModel->Undo();
    EXPECT_EQ(getTint(), Color(255, 255, 255, 255));

    mesh->OnFaceSelected(face, true);
    // The tile is exchanged while its face is selected. The selection belongs to the face, so the
    // new node must be selected too, and the one next to it must not.
    mesh->ChooseTiles({&face, 1}, TilePick::Next);
    mesh->InvalidateRenderables();
    EXPECT_TRUE(mesh->GetTiles(face)->GetNodes()[0]->IsSelected());
    EXPECT_FALSE(mesh->GetTiles(mesh->GetPolyMesh().GetAllFaces()[0])->GetNodes()[0]->IsSelected());
    mesh->OnFaceSelected(face, false);
    EXPECT_FALSE(mesh->GetTiles(face)->GetNodes()[0]->IsSelected());
}

TEST_F(TileMeshTest, KeepsItsTilesWhenAnotherMapIsTakenBack) {
    CMapTileMesh* mesh;
    {
        const CUndoScope undo("Create");
        // Eight faces, each with a wall or an arch, make up to 256 arrangements. Choosing anew
        // would hardly give the same one by chance, so equal text means that the tiles were kept.
        mesh = MakeMesh(m_Map, 8);
        mesh->SetTileSetFile(0, "maps/tiles.kmap");
    }
    const auto describe = [&] {
        std::string text;
        for (int face = 0; face < 8; ++face) text += GetTileName(*mesh, face) + " ";
        return text;
    };
    const std::string before = describe();
    // That map yields no tiles. The eight spaces expected below are eight empty names, each
    // followed by its separator.
    mesh->SetTileSetFile(0, "maps/test.kmap");
    for (int i = 0; i < 2; ++i) {
        g_pDataModel->Undo();
        EXPECT_EQ(describe(), before);
        g_pDataModel->Redo();
        EXPECT_EQ(describe(), "        ");
    }
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    // The faces had no tiles just before, so this may be another arrangement than `before`. Redo
    // must bring back exactly this one, and not choose again.
    const std::string chosen = describe();
    g_pDataModel->Undo();
    g_pDataModel->Redo();
    EXPECT_EQ(describe(), chosen);
}

TEST_F(TileMeshTest, FollowsItsTileSetsWhenTheyAreEdited) {
    // Lets the house follow changes to the maps it refers to. Without such a host, the test
    // couldn't count on an update when the tile set map is saved.
    struct Host final : IMapDocHost {
        void OnDocumentModified(CMapDoc&) override {}
        bool AcceptsReferenceUpdates(const CMapDoc&) override { return true; }
    } host;
    CMapDoc house(0, &host), tiles;
    ASSERT_TRUE(house.NewMap("maps/house.kmap"));
    const CUndoScope undo("Test");
    CMapTileMesh* mesh = MakeMesh(house, 8);
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    // Kept for the message alone: it tells whether a failing face had to exchange its arch or
    // should have kept its wall.
    std::vector<std::string> before;
    for (int face = 0; face < 8; ++face) before.push_back(GetTileName(*mesh, face));
    ASSERT_TRUE(tiles.LoadMapFile("maps/tiles.kmap"));
    tiles.DeleteNode(tiles.GetWorld()->FindNodeByName("arch"));
    // Nothing is called on the house after this, so saving the tile set map must be enough to
    // update it. The wall is then the only brick tile left, and every face that had an arch has to
    // take it.
    ASSERT_TRUE(tiles.SaveMapFile());
    for (int face = 0; face < 8; ++face)
        EXPECT_EQ(GetTileName(*mesh, face), "wall") << "before: " << before[size_t(face)];
}

TEST_F(TileMeshTest, FacesKeepTheirTilesWhenOthersVanishInAMerge) {
    const CUndoScope undo("Test");
    CMapTileMesh *mesh = MakeMesh(m_Map, 1), *other = MakeMesh(m_Map, 2);
    CTolmerPolyMesh& poly = other->GetPolyMesh();
    const CUtlVector<VertexHandle_t> vertices = poly.GetAllVertices();
    std::vector<Vector> positions;
    float end = 0;
    for (const VertexHandle_t vertex : vertices) end = std::max(end, poly.GetPosition(vertex).x);
    for (const VertexHandle_t vertex : vertices) { // the second face is as good as nothing
        positions.push_back(poly.GetPosition(vertex));
        // The grid ends at x = 2, so the vertices at 2 are pulled back to 1.0005. The second face
        // is then only 0.0005 wide, and the merge drops it.
        positions.back().x = std::min(positions.back().x, end / 2 + 0.0005f);
    }
    SetVertexPositions(poly, vertices, g_MatrixIdentity, positions);
    other->SetTileSetFile(0, "maps/tiles.kmap");
    const FaceHandle_t theirs = poly.GetAllFaces()[0];
    // Only the face that survives asks for wood, so a merge that mixes up the data of the two
    // faces gives it a brick tile.
    other->ChangeFaces({&theirs, 1}, [](TileMeshFace_t& data) { data.SetProperty("style", "wood"); });
    other->SetOrigin({5 * end, 0, 0});
    ASSERT_TRUE(mesh->MergeMesh(*other, true));
    // One face of its own and one of the other's two. Face data that is carried over by counting
    // must not be put off by the one that vanished.
    ASSERT_EQ(mesh->GetPolyMesh().GetFaceCount(), 2);
    EXPECT_EQ(GetTileName(*mesh, 1), "fence");
}

TEST_F(TileMeshTest, FacesWithoutTilesGetNoneInAMerge) {
    const CUndoScope undo("Test");
    CMapTileMesh *mesh = MakeMesh(m_Map, 3), *bare = MakeMesh(m_Map, 1);
    // The first round only prepares `mesh` itself. The second gives another mesh of three the same
    // treatment and merges it, and the third merges `bare`, which has no tile set at all.
    for (CMapTileMesh* other : {mesh, MakeMesh(m_Map, 3), bare}) {
        if (other != bare) {
            other->SetTileSetFile(1, "maps/tiles.kmap");
            const FaceHandle_t face = other->GetPolyMesh().GetAllFaces()[0];
            other->ChangeFaces({&face, 1}, [](TileMeshFace_t& data) { data.tileSet = 1; });
        }
        if (other != mesh) {
            EXPECT_TRUE(mesh->MergeMesh(*other, false));
        }
    }
    std::string covered;
    for (int face = 0; face < mesh->GetPolyMesh().GetFaceCount(); ++face)
        covered += GetTileName(*mesh, face).empty() ? '-' : 'x';
    // 3 + 3 + 1 faces. Those marked x use set 1, which has a file. The others, with those of
    // `bare`, refer to set 0, which has none, and the merge must not lend them one.
    EXPECT_EQ(covered, "x--x---");
    // The names for sets 0 and 1. The merged mesh uses the same file, so its set is mapped to the
    // existing one instead of adding a third.
    EXPECT_EQ(mesh->m_TileSetMapNames.Count(), 2) << "both name the same map";
}

TEST_F(TileMeshTest, FollowsItsMesh) {
    const CUndoScope undo("Test");
    CMapTileMesh* mesh = MakeMesh(m_Map, 1);
    // Whatever way the path is written, it is stored relative to the content, with forward slashes
    // and in lower case. Merging relies on equal names to see that two sets are the same.
    mesh->SetTileSetFile(0, "c:\\content\\village\\maps\\tiles.kmap");
    EXPECT_STREQ(mesh->GetTileSetFile(0), "maps/tiles.kmap");
    mesh->SetTileSetFile(1, "MAPS/Tiles.kmap");
    EXPECT_STREQ(mesh->GetTileSetFile(1), "maps/tiles.kmap");
    const FaceHandle_t face = mesh->GetPolyMesh().GetAllFaces()[0];
    mesh->ChangeFaces({&face, 1},
                      [](TileMeshFace_t& data) { data.SetProperty("style", "wood"), data.materialSet = 1; });

    CMapTileMesh* other = MakeMesh(m_Map, 1);
    other->SetOrigin({5, 0, 0});
    EXPECT_TRUE(mesh->MergeMesh(*other, false));
    ASSERT_EQ(mesh->GetPolyMesh().GetFaceCount(), 2);
    // The merged mesh had no tiles, and the face that was here before must keep its own.
    EXPECT_EQ(GetTileName(*mesh, 0), "fence");
    other->SetTileSetFile(0, "maps/tiles.kmap");
    const FaceHandle_t theirs = other->GetPolyMesh().GetAllFaces()[0];
    other->ChangeFaces({&theirs, 1}, [](TileMeshFace_t& data) { data.SetProperty("style", "wood"); });
    EXPECT_TRUE(mesh->MergeMesh(*other, false));
    // The mesh had two faces, so the newly merged one is number 2. It brings its wish for wood
    // with it.
    EXPECT_EQ(GetTileName(*mesh, 2), "fence");

    {
        CTolmerPolyMesh& poly = other->GetPolyMesh();
        // The guard must end before the checks below, because it brackets the change; hence the
        // block around it.
        const CPolygonMeshChangeGuard change(poly, "Cut in two, and drop one half");
        const HalfEdgeHandle_t first = poly.GetFirstHalfEdgeOfFace(theirs), second = poly.GetNextHalfEdge(first);
        const VertexHandle_t a = poly.GetHalfEdgeStart(first), b = poly.GetHalfEdgeVertex(second);
        // From the start of one edge to the end of the next, so `a` and `b` are opposite corners
        // and the new edge is a diagonal. Removing the old face leaves the half that was just
        // made, which must have inherited the properties.
        AddEdgeToFace(poly, theirs, a, b);
        RemoveFace(poly, theirs, true);
    }
    ASSERT_EQ(other->GetPolyMesh().GetFaceCount(), 1);
    EXPECT_STREQ(other->GetFace(other->GetPolyMesh().GetAllFaces()[0]).GetProperty("style"), "wood");

    SetFaceFlags(mesh->GetPolyMesh(), {&face, 1}, MAPFACE_HIDDEN, true);
    // Hiding a face hides its tile but keeps it, while removing the face also removes the tile.
    EXPECT_FALSE(mesh->GetTiles(face)->IsVisible());
    RemoveFace(mesh->GetPolyMesh(), face, true);
    EXPECT_EQ(mesh->GetTiles(face), nullptr);

    EXPECT_TRUE(mesh->SetPropertyValue("tintColor", "255 0 0"));
    EXPECT_EQ(mesh->GetRenderColor(), Color(255, 0, 0, 255));
    EXPECT_FALSE(mesh->HasProperty("Smoothing Angle")) << "tiles have their own";
    CMapResourceReplacementTable table;
    // The name of the tile set map belongs to this mesh, so here a replacement does take effect,
    // unlike one for a material inside that map.
    table.AddReplacement("maps/tiles.kmap", "maps/others.kmap");
    mesh->ProcessResources(table);
    EXPECT_STREQ(mesh->GetTileSetFile(0), "maps/others.kmap");
}

TEST_F(TileMeshTest, TilesAreBuiltAsTheyAreDrawn) {
    {
        const CUndoScope undo("Test");
        CMapTileMesh* mesh = MakeMesh(m_Map, 2);
        mesh->SetTileSetFile(0, "maps/tiles.kmap");
        const FaceHandle_t first = mesh->GetPolyMesh().GetAllFaces()[0];
        mesh->ChangeFaces({&first, 1}, [](TileMeshFace_t& face) { face.tint = {255, 0, 0, 255}; });
        const VertexHandle_t corner = FindVertexAt(mesh->GetPolyMesh(), {0, 0, 0});
        // Pulls one corner out and up, so the first tile is bent and the second keeps its shape.
        // The turn and the shift of the mesh below make errors in the order of the transforms
        // visible.
        SetVertexPositions(mesh->GetPolyMesh(), {&corner, 1}, g_MatrixIdentity, std::array{Vector(-3, 0, 2)});
        mesh->SetOriginAndAngles({100, 0, 0}, {0, 90, 0});
        CMapPrefabSubInstance* tile = mesh->GetTiles(first)->GetNodes()[0];
        CMapNode* wall = tile->GetTarget()->GetAllChildrenOfType<CMapMesh>()[0];
        CMapRootElement& root = *m_Map.GetRootElement(); // has its light
        // Stands for baked light of the first tile only. The build must pass it on to the copy of
        // that wall.
        auto* light = g_pDataModel->CreateElement<CDmElement>(FormatFullIDPath({wall, {tile}}), root.GetFileId());
        root.m_NodeInstanceData.AddToTail(light->GetHandle());
        SaveText(m_Map);
    }
    CEditorOptions& options = GetEditorOptions();
    for (const bool buildsTiles : {true, false}) {
        SCOPED_TRACE(buildsTiles);
        CMapDoc built(MAPDOC_NOT_INTERACTIVE);
        options.m_View3D.m_bShowMeshTiles = options.m_General.m_bLockingTextures = false; // nobody looks at it
        options.m_BuildMap.m_bBuildOnlyBaseTileGometry = !buildsTiles;
        ASSERT_TRUE(built.LoadMapFile("maps/test.kmap"));
        auto* mesh = ElementCast<CMapTileMesh>(built.GetWorld()->GetAllChildrenOfType<CMapTileMesh>()[0]);
        const CUtlVector<FaceHandle_t> faces = mesh->GetPolyMesh().GetAllFaces();
        struct Drawn_t {
            CUtlString material;
            std::vector<Vector> corners;
        };
        std::vector<Drawn_t> drawn;
        // What is drawn has to be written down before PrepareForCompile, which turns the tiles
        // into meshes of the map.
        for (const FaceHandle_t face : faces) {
            const CMapPrefabSubInstance* tile = mesh->GetTiles(face)->GetNodes()[0];
            const CPolygonMesh& shown = mesh->GetTiles(face)->GetMeshes()[0].mesh->GetPolyMesh();
            std::vector<Vector> corners(shown.GetPositions().begin(), shown.GetPositions().end());
            // The one beside the moved corner isn't bent, and lies where the face is.
            const TileDeformation_t& bend = *tile->GetDeformation();
            // Bends the points as the tile does: into the space of the tile, through the frame and
            // back. The content transform then takes them to the world, where they can be compared
            // with the built meshes.
            DeformPoints(bend.frame, bend.intoTile, bend.back, corners);
            for (Vector& corner : corners) corner = tile->GetContentTransform().TransformVector(corner);
            drawn.push_back({shown.GetMaterialName(0), std::move(corners)});
        }
        EXPECT_EQ(CountLamps(built), 2u);
        mesh->PrepareForCompile();
        // There is one lamp per tile. Built tiles bring their lamps along, so there must still be
        // two and not four; with the base geometry alone there are none.
        EXPECT_EQ(CountLamps(built), buildsTiles ? 2u : 0u);
        // Sets the shared options back before the next ASSERT, which would leave the test on
        // failure.
        options.m_View3D.m_bShowMeshTiles = options.m_General.m_bLockingTextures = true;
        options.m_BuildMap.m_bBuildOnlyBaseTileGometry = false;

        const auto meshes = built.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS);
        for (const FaceHandle_t face : faces) EXPECT_EQ(IsFaceVisible(mesh->GetPolyMesh(), face), !buildsTiles);
        // The tile mesh itself counts as a mesh too, and comes first. With its two copies that
        // makes three, and the copies are found at i + 1.
        ASSERT_EQ(meshes.Count(), buildsTiles ? 3 : 1);
        if (!buildsTiles) continue;
        for (int i = 0; i < 2; ++i) {
            const CMapMesh& copy = *meshes[i + 1];
            EXPECT_STREQ(copy.GetPolyMesh().GetMaterialName(0), drawn[size_t(i)].material.c_str());
            EXPECT_EQ(copy.GetRenderColor(), i == 0 ? Color(255, 0, 0, 255) : Color(255, 255, 255, 255));
            const std::string place = FormatFullIDPath({meshes[i + 1], {}});
            const auto& stored = built.GetRootElement()->m_NodeInstanceData;
            // The last stored entry must name the copy of the first wall and not that of the
            // second, which had no light.
            EXPECT_EQ(place == stored.GetElement(stored.Count() - 1)->GetName(), i == 0);
            for (size_t point = 0; point < drawn[size_t(i)].corners.size(); ++point) {
                const Vector position =
                    copy.GetTransformMatrix().TransformVector(copy.GetPolyMesh().GetPositions()[point]);
                EXPECT_LT((position - drawn[size_t(i)].corners[point]).Length(), 0.001f) << i << " " << point;
            }
        }
    }
}

// A tile repeats a tent, whose camp is hidden in the tile's map.
TEST_F(TileMeshTest, WhatIsHiddenInTheMapOfATileIsNotBuilt) {
    for (const bool isHidden : {false, true}) {
        const CUndoScope undo("Test");
        // Each round has file names of its own, ending in 0 or 1, so the second can't meet a map
        // of the first.
        const std::string tentsPath = "maps/tents" + std::to_string(isHidden) + ".kmap";
        CMapDoc tents;
        ASSERT_TRUE(tents.NewMap(tentsPath.c_str()));
        auto* tile = tents.CreateNode<CMapTile>("tent", tents.CreateNode<CMapTileSet>("base"));
        tile->SetBaseWidth(1);
        tile->SetBaseHeight(1);
        CMapNode *camp = tents.CreateNode<CMapNode>("camp"), *tent = tents.CreateNode<CMapNode>("tent", camp);
        tents.CreateNode<CMapGameDataNode>("", tent)->SetGameClassName("light_lamp");
        // The tile doesn't contain the tent but shows it through an instance, while only the camp
        // above the tent gets hidden. The build must look at the parents of what an instance
        // shows, too.
        tents.CreateNode<CMapInstance>("", tile)->SetTarget(tent);
        tents.SetNodesHidden({&camp, 1}, isHidden);
        ASSERT_TRUE(tents.SaveMapFile());
        tents.ReleaseMapFile();
        const std::string path = "maps/level" + std::to_string(isHidden) + ".kmap";
        ASSERT_TRUE(m_Map.NewMap(path.c_str()));
        MakeMesh(m_Map, 1)->SetTileSetFile(0, tentsPath.c_str());
        ASSERT_TRUE(m_Map.SaveMapFile());
        CMapDoc built(MAPDOC_NOT_INTERACTIVE);
        ASSERT_TRUE(built.LoadMapFile(path.c_str()) && PrepareMapForCompile(built));
        const auto lamps = built.GetWorld()->FindEntitiesByClass("light_lamp");
        // Counts the lamps that were really placed and leaves out those that merely serve as the
        // source of an instance. The bool is compared as a number: 1 lamp when the camp is
        // visible, 0 when it is hidden.
        EXPECT_EQ(std::ranges::count_if(lamps, [](const CMapNode* lamp) { return !lamp->IsInsideInstanceTarget(); }),
                  !isHidden);
    }
}

TEST_F(TileMeshTest, TilesInPrefabsOfPrefabsAreBuiltOnce) {
    {
        const CUndoScope undo("Test");
        CMapTileMesh* mesh = MakeMesh(m_Map, 2);
        mesh->SetTileSetFile(0, "maps/tiles.kmap");
        SaveText(m_Map, "maps/wall.kmap");
        // The village holds the house, and the house holds the wall, so the wall is reached
        // through two prefabs. Each map is saved before the next one refers to it. Tiles built
        // once per level would give five meshes instead of three.
        for (const auto& [outer, inner] :
             {std::pair("maps/house.kmap", "maps/wall.kmap"), std::pair("maps/village.kmap", "maps/house.kmap")}) {
            CMapDoc map;
            ASSERT_TRUE(map.NewMap(outer));
            map.CreateNode<CMapPrefab>("")->SetTargetMapPath(inner);
            ASSERT_TRUE(map.SaveMapFile());
        }
    }
    CMapDoc built(MAPDOC_NOT_INTERACTIVE);
    ASSERT_TRUE(built.LoadMapFile("maps/village.kmap"));
    ASSERT_TRUE(PrepareMapForCompile(built));
    EXPECT_EQ(built.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS).Count(), 3)
        << "the mesh itself, which has only hidden faces, and two tiles";
}

TEST_F(TileMeshTest, ReadsDamagedFaces) {
    const CUndoScope undo("Test");
    CMapTileMesh* mesh = MakeMesh(m_Map, 2);
    auto* data = g_pDataModel->CreateElement<CDmeTileMesh>("", mesh->GetFileId());
    // The mesh has two faces, so 77 and -3 fit none, and the other lists are too short or hold
    // numbers out of range: there is one string, so name 9 doesn't exist. Loading must keep what
    // still makes sense, which for face 1 is set 4 and one property, and drop the rest.
    data->m_FaceIds.CopyArray(std::vector{1, 77, -3});
    data->m_TileSetAssignments.CopyArray(std::vector{4});
    data->m_TileConfiguration.CopyArray(std::vector{1000000, 1, 2});
    data->m_PropertyNames.CopyArray(std::vector{0, 9, -1, 0, -1, -1, -1, -1});
    data->m_PropertyValues.CopyArray(std::vector{0, 0, -1, 0, -1});
    data->m_PropertyStrings.AddToTail(g_pDataModel->GetSymbol("style"));
    mesh->LoadFaces(*data);
    const TileMeshFace_t& face = mesh->GetFace(mesh->GetPolyMesh().GetFaceByRecordIndex(1));
    EXPECT_EQ(face.tileSet, 4);
    EXPECT_EQ(face.properties.size(), 1u);
    EXPECT_TRUE(face.tiles.instances.empty());
}

TEST_F(TileMeshTest, OlderMapsHaveGroups) {
    int id = 0;
    {
        const CUndoScope undo("Create");
        auto* group = m_Map.CreateNode<CMapTileMeshGroup>("group");
        auto* object = m_Map.CreateNode<CMapTileObject>("", group);
        // The index must become the number of the set in the converted mesh, so the file is
        // expected in slot 2, the same that the face refers to below.
        object->m_nTileSetMapIndex = 2;
        object->SetTargetMapPath("maps/tiles.kmap");
        auto* mesh = m_Map.CreateNode<CMapMesh>("", group);
        mesh->GetPolyMesh() = MakeGrid(1, 1);
        mesh->Set(&CMapMesh::m_TintColor, Color(10, 20, 30, 255));
        m_Map.CreateNode<CMapNode>("child", mesh);
        m_Map.CreateNode<CMapInstance>("instance")->SetTarget(mesh);
        m_Map.SetNodesHidden(std::array<CMapNode*, 1>{mesh}, true);
        // The old node is replaced during the conversion, so its id is copied now. The new mesh
        // must take it over, or whatever refers to it by id would lose it.
        id = mesh->m_nNodeID;
        auto* data = g_pDataModel->CreateElement<CDmeTileMesh>("", group->GetFileId());
        data->m_FaceIds.AddToTail(0);
        data->m_TileSetAssignments.AddToTail(2);
        // Links the face data to its mesh by node id, since the data is stored in the group and
        // not in the mesh.
        data->SetValue("meshNodeId", int(mesh->m_nNodeID));
        group->m_TileMeshData.AddToTail(data->GetHandle());
        group->RequestProceduralUpdate();
    }
    // The first round converts the group. The second shows that a further update finds nothing to
    // convert and doesn't make another mesh.
    for (int i = 0; i < 2; ++i) {
        m_Map.UpdateDirtyProceduralObjects();
        const auto meshes = m_Map.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS);
        ASSERT_EQ(meshes.Count(), 1) << "once and for all";
        const auto* mesh = ElementCast<CMapTileMesh>(meshes[0]);
        ASSERT_TRUE(mesh);
        EXPECT_STREQ(mesh->GetTileSetFile(2), "maps/tiles.kmap");
        EXPECT_NE(GetTileName(*mesh, 0), "");
        // All else is as it was, also for those that refer to it.
        EXPECT_EQ(mesh->GetTintColor(), Color(10, 20, 30, 255));
        EXPECT_EQ(mesh->m_nNodeID, id);
        EXPECT_EQ(mesh->GetChildNodes().Count(), 1);
        EXPECT_EQ(mesh->GetInstanceReferenceCount(), 1);
        EXPECT_FALSE(mesh->IsVisible());
    }
}

TEST_F(TileMeshTest, TheLightOfOlderMeshesStaysWithThem) {
    const CUndoScope undo("Create");
    auto* group = m_Map.CreateNode<CMapTileMeshGroup>("group");
    auto* mesh = m_Map.CreateNode<CMapMesh>("mesh", group);
    mesh->GetPolyMesh() = MakeGrid(1, 1);
    auto* child = m_Map.CreateNode<CMapNode>("child", mesh);
    auto& stored = m_Map.GetRootElement()->m_NodeInstanceData;
    // One entry for the mesh that gets replaced and one for its child. The paths are written
    // before the conversion and must lead to the right nodes after it.
    for (CMapNode* lit : {static_cast<CMapNode*>(mesh), child})
        stored.AddToTail(
            g_pDataModel->CreateElement<CDmElement>(FormatFullIDPath({lit}), group->GetFileId())->GetHandle());
    group->RequestProceduralUpdate();
    m_Map.UpdateDirtyProceduralObjects();
    const auto find = [&](int i) {
        return FindNodeByFullIDPath(*m_Map.GetWorld(), stored.GetElement(i)->GetName()).node;
    };
    // The same entry now leads to a tile mesh, where it led to a plain mesh before. The child
    // isn't converted, so it must be the very same node.
    EXPECT_TRUE(ElementCast<CMapTileMesh>(find(0)));
    EXPECT_EQ(find(1), child);
}

// --- Tile proxies ---------------------------------------------------------------------------------------

TEST_F(TileMeshTest, TileProxiesOfferTilesOfAnotherSet) {
    const CUndoScope undo("Test");
    auto* set = m_Map.CreateNode<CMapTileSet>("Edges");
    AddTileProperty(*set, "side", {"left", "right"}).m_HelperName = g_pDataModel->GetSymbol("wirebox");
    auto* left = m_Map.CreateNode<CMapTile>("left", set);
    // Sets no value, so it has the first one of "side", which is "left". A new proxy wants the
    // same, which is why it finds this tile before anything is asked for.
    auto* right = m_Map.CreateNode<CMapTile>("right", set);
    right->GetPropertyValues().SetValue("side", 0, "right");

    auto* proxy = m_Map.CreateNode<CMapTileProxy>("proxy");
    EXPECT_STREQ(proxy->GetTileSetName().Get(), "No Tile Set");
    EXPECT_EQ(proxy->GetCandidates().nodes.Count(), 0);
    // The name is matched without regard to case. Storing the id also rebuilds the helpers, which
    // is how the parameters checked next are filled in.
    EXPECT_TRUE(proxy->SetPropertyValue("tileSetName", "edges"));
    // The leading "1" is the number that CreateHelpers passes on for the wanted values, so an edit
    // in the view reaches those of the proxy.
    EXPECT_THAT(s_HelperParameters, ElementsAre("1", "side", "tile", testing::_, testing::_));
    EXPECT_THAT(proxy->GetCandidates().nodes, ElementsAre(left));
    EXPECT_TRUE(proxy->SetPropertyValue("side#tile", "right"));
    EXPECT_THAT(proxy->GetCandidates().nodes, ElementsAre(right));

    CMapNode* const sources[] = {set, proxy};
    const auto clones = m_Map.CloneObjects(sources);
    // The set and the proxy were cloned together, so the new proxy must point to the new set and
    // not to the original.
    EXPECT_EQ(static_cast<CMapTileProxy*>(clones[1])->GetTargetTileSet(), clones[0]);
    // An empty map of clones holds no replacement for the set, and true says to drop such
    // references, so the proxy ends without a target.
    proxy->RemapReferences({}, true);
    EXPECT_EQ(proxy->GetTargetTileSet(), nullptr);
}

} // namespace
