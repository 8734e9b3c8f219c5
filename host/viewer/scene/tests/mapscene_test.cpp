/*
 * Opens the sample village in a workspace of its own for each test and checks what is drawn and
 * what is hit against each other, or against what the document says. Most tests change the
 * document or the editor options, then call Update and GetWorlds, and only then look at
 * renderables, pixels or hits, since changes reach the renderer in those two steps. The editor
 * options are global, so several tests put back what they changed. Where a picture or a count
 * depends on the whole village, tests compare it with an earlier one rather than with fixed
 * numbers.
 */
#include "common/tests/logcapture.h"
#include "content/content.h"
#include "iface/assetsystem.h"
#include "mapdoc/boxes/box.h"
#include "mapdoc/cables/cable.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/mapworld.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/terrain/compositelayer.h"
#include "mapdoc/terrain/grass.h"
#include "mapdoc/terrain/ground.h"
#include "mapdoc/terrain/paintablelayer.h"
#include "mapdoc/terrain/terrain.h"
#include "mapdoc/tilemesh/tilemesh.h"
#include "mapdoc/tiles/tile.h"
#include "mapdoc/worldraytrace.h"
#include "polygonmesh/tests/testmesh.h"
#include "standin/host.h"
#include "standin_render/compositor/compositor.h"
#include "standin_render/painter/painter.h"
#include "viewer/scene/mapscene.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <set>

namespace {

// A written workspace, a host on it and a scene with the village open. The log is captured only
// while the map opens, and it must stay empty: a warning there fails each test.
struct Village : testing::Test {
    Village() {
        EXPECT_EQ(WriteSampleWorkspace(folder), "");
        CUtlString problem;
        host = StandInHost::Open(folder, {}, &problem);
        EXPECT_TRUE(host) << problem;
        host->FillGlobals();
        scene.emplace();
        const LogCapture log;
        EXPECT_TRUE(scene->Open("maps/village.kmap"));
        EXPECT_EQ(log.text, "");
    }
    // Goes backwards: the scene needs the host, and the host has the folder open. The members' own
    // order would be the same, but the folder may be removed only after both.
    ~Village() override {
        scene.reset();
        host.reset();
        std::filesystem::remove_all(folder);
    }

    // The first member, as the constructor needs the folder for everything else. mkdtemp replaces
    // the X's in the string itself, so it gets a buffer that it can write to, and each test a
    // folder that nobody else has.
    const std::string folder = []() -> std::string {
        std::string name = testing::TempDir() + "village-XXXXXX";
        return std::string(mkdtemp(name.data()));
    }();
    std::unique_ptr<StandInHost> host;
    std::optional<MapScene> scene;
};

// How often each node was seen and clicked. Those in `wide` are clicked beside what one sees of them, too.
using Clicks = std::unordered_map<const CMapNode*, int>;
// Paints which object each pixel shows, finds the node that it belongs to, and clicks the same
// pixel. Both must agree, apart from edges and the nodes in `wide`.
Clicks CompareClicks(MapScene& scene, const ToolView_t& camera, const std::set<const CMapNode*>& wide = {}) {
    Clicks clicked;
    std::string error;
    const std::unique_ptr<ScenePainter> painter = ScenePainter::Create(&error);
    EXPECT_TRUE(painter) << error;
    if (!painter) return clicked;
    std::vector<ISceneWorld*> worlds = scene.GetWorlds(camera);
    // Particles are painted, but here they would cover the nodes behind them that a click finds,
    // so they are left out.
    std::erase_if(worlds, [](const ISceneWorld* world) { return world->GetKind() == SCENEWORLD_PARTICLES; });
    const std::vector<const CSceneObject*> seen = painter->FindVisibleObjects(camera, worlds);
    // Where nothing is seen the object is null, which stands for no node. For an object that
    // belongs to no node, at() below throws, so such a one can't go unnoticed.
    std::unordered_map<const CSceneObject*, const CMapNode*> nodes{{nullptr, nullptr}};
    scene.GetRenderer().ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
        std::vector<CSceneObject*> objects;
        renderable.CollectObjects(objects);
        for (const CSceneObject* object : objects) nodes[object] = &node;
    });

    // Every fourth pixel is enough: 640 by 480 makes 160 by 120 clicks. They start at 1 and end
    // before the last pixel, because the neighbours on all sides are looked at too.
    for (int y = 1; y + 1 < camera.height; y += 4)
        for (int x = 1; x + 1 < camera.width; x += 4) {
            const auto nodeAt = [&](int column, int row) {
                return nodes.at(seen[size_t(row * camera.width + column)]);
            };
            const CMapNode* node = nodeAt(x, y);
            bool isAtEdge = false;
            // Goes through the 3 by 3 pixels around this one: 0 is up and to the left, 4 the pixel
            // itself, 5 the one to its right. At an edge the painter and the ray may round to
            // different nodes, so only pixels within one node are compared.
            for (int i = 0; i < 9; ++i) isAtEdge |= nodeAt(x + i % 3 - 1, y + i / 3 - 1) != node;
            if (isAtEdge) continue;
            // The ray goes through the middle of the pixel.
            const Vector2D pixel{float(x) + 0.5f, float(y) + 0.5f};
            const CMapNode* hit = scene.FindNodeAt(camera, pixel, HITTEST_ENTER_INSTANCES);
            EXPECT_TRUE(hit == node || wide.contains(hit))
                << x << ", " << y << ": " << (node ? node->GetDisplayName() : "nothing") << " is seen, and "
                << (hit ? hit->GetDisplayName() : "nothing") << " was clicked";
            // A node that is seen but never hit gets an entry with 0. So the map's size tells how
            // many were seen, and its values how often the click agreed.
            clicked[node] += hit == node;
        }
    return clicked;
}

TEST_F(Village, WhatOneClicksIsWhatOneSees) {
    const Clicks clicked = CompareClicks(*scene, ToolView_t::Perspective({-700, -600, 500}, {0, 0, 50}, 60, 640, 480));
    EXPECT_GT(clicked.size(), 5u) << "nodes, and the sky";
}

TEST_F(Village, ClicksFollowWhatMoves) {
    const CUndoScope undo("Test");
    auto* crate = scene->GetDocument().CreateNode<CMapEntity>("crate");
    crate->SetGameClassName("prop_static");
    crate->SetKeyValue("model", "models/village/crate.kmdl");
    // Looks straight down from 5000 to -5000 at the given x and asks whether the crate is among
    // all hits, not just the nearest, so the village may lie above or below it.
    const auto isAt = [&](float x) {
        CHitTestQuery query(
            Ray_t{.start = {{x, 0, 5000}}, .delta = {{0, 0, -10000}}, .startOffset = {}, .extents = {}});
        scene->GetRenderer().HitTest(query);
        return std::ranges::count(query.GetResults(), static_cast<void*>(crate), &HitTestResult_t::owner) > 0;
    };
    // The first round puts the crate at 0, the second moves it to 3000. Both places are asked each
    // time, so a crate that stays behind where it was would be found as well.
    for (const float x : {0.0f, 3000.0f}) {
        crate->SetOrigin({x, 0, 0});
        scene->Update(0.1f);
        scene->GetWorlds(ToolView_t::Perspective({}, {1, 0, 0}, 60, 64, 64));
        EXPECT_EQ(isAt(0), x == 0);
        EXPECT_EQ(isAt(3000), x == 3000);
    }
}

TEST_F(Village, WhatPropsCollideWithIsClickedAsTheProp) {
    // The option is global and would change the tests that follow, so it is put back as soon as
    // the clicks are compared and before anything is expected of them.
    GetEditorOptions().m_bShowCollisionOnly = true;
    scene->Update(0.1f);
    const Clicks clicked = CompareClicks(*scene, ToolView_t::Perspective({-700, -600, 500}, {0, 0, 50}, 60, 640, 480));
    GetEditorOptions().m_bShowCollisionOnly = false;
    int props = 0;
    // Only the clicks that hit an entity count, and more than 50 are wanted: if nothing were drawn
    // at all, every click would agree with the sky.
    for (const auto& [node, count] : clicked)
        if (ElementCast<CMapEntity>(const_cast<CMapNode*>(node))) props += count;
    EXPECT_GT(props, 50);
}

TEST_F(Village, LooksTheSameEachTimeItIsOpened) {
    std::string error;
    const std::unique_ptr<ScenePainter> painter = ScenePainter::Create(&error);
    ASSERT_TRUE(painter) << error;
    const ToolView_t camera = ToolView_t::Perspective({-700, -600, 500}, {0, 0, 50}, 60, 320, 240);
    const auto paint = [&] {
        // Thirty steps make 3 seconds. Both scenes have to go through the same steps, or their
        // smoke would differ.
        for (int i = 0; i < 30; ++i) scene->Update(0.1f); // smoke rises
        return painter->Paint(camera, scene->GetWorlds(camera)).pixels;
    };
    const std::vector<Color> first = paint();
    // Whatever is sorted by address, or drawn in the order of a hashed pointer, would then come in
    // another order and change the picture. The block is held to the end, so that the new scene
    // can't take its place.
    const std::unique_ptr<char[]> elsewhere(new char[12345]); // nodes get other addresses
    scene.reset();
    scene.emplace();
    ASSERT_TRUE(scene->Open("maps/village.kmap"));
    EXPECT_EQ(paint(), first);
}

TEST_F(Village, LooksTheSameWhenItsFilesComeLate) {
    std::string error;
    const std::unique_ptr<ScenePainter> painter = ScenePainter::Create(&error);
    ASSERT_TRUE(painter) << error;
    const ToolView_t camera = ToolView_t::Perspective({-700, -600, 500}, {0, 0, 50}, 60, 320, 240);
    const auto paint = [&] {
        scene->Update(0.1f);
        std::vector<ISceneWorld*> worlds = scene->GetWorlds(camera);
        // The second scene is one update older when the last picture is taken, so its smoke
        // couldn't be the same.
        std::erase_if(worlds, [](const ISceneWorld* world) { return world->GetKind() == SCENEWORLD_PARTICLES; });
        return painter->Paint(camera, worlds).pixels;
    };
    const std::vector<Color> complete = paint();
    // The scene is closed while the files go away, so that the next one is opened without them and
    // can't have them from before.
    scene.reset();
    const std::string content = folder + "/content/village/", elsewhere = folder + "/elsewhere/";
    // Moves both folders whole and then tells the asset system about each file in them, as it
    // would hear of changes on the disk.
    const auto move = [&](const std::string& from, const std::string& to) {
        std::filesystem::create_directories(to);
        for (const char* name : {"materials", "maps/prefabs"}) {
            std::filesystem::create_directories(std::filesystem::path(to + name).parent_path());
            std::filesystem::rename(from + name, to + name);
            // By now the folder has been renamed, so the files are listed where they went. The
            // path that is reported is the one below the content in either case, as that is where
            // they vanish or appear.
            const std::string there = (std::filesystem::exists(elsewhere + name) ? elsewhere : content) + name;
            for (const auto& file : std::filesystem::recursive_directory_iterator(there))
                if (file.is_regular_file())
                    host->Get<IAssetSystem>()->NotifyPathChanged(
                        ("c:/content/village/" + (name + file.path().string().substr(there.size()))).c_str());
        }
    };
    move(content, elsewhere);
    scene.emplace();
    ASSERT_TRUE(scene->Open("maps/village.kmap"));
    // Makes sure that the missing files are seen to be missing. Otherwise the comparison after
    // their return would prove nothing.
    EXPECT_TRUE(paint() != complete);
    move(elsewhere, content);
    EXPECT_TRUE(paint() == complete);
}

TEST_F(Village, ModelsStandAlone) {
    // The model that exists comes last, so that its scene is the one still open for the click
    // below.
    for (const auto& [name, isThere] :
         {std::pair("models/village/none.kmdl", false), {"models/village/well.kmdl", true}}) {
        scene.reset();
        scene.emplace();
        EXPECT_EQ(scene->Open(name), isThere) << name;
    }
    const ToolView_t camera = ToolView_t::Perspective({-200, 10, 20}, {0, 0, 20}, 60, 100, 100);
    scene->GetWorlds(camera);
    // The camera looks at a point 20 above the origin, and (50, 50) is the middle of its picture
    // of 100 by 100.
    EXPECT_TRUE(scene->FindNodeAt(camera, {50, 50}));
}

TEST_F(Village, ModelsThatCannotBeLoadedAreNotSeenAnyMore) {
    const CUndoScope undo("Test");
    std::set<const CMapNode*> props;
    // The props are remembered before their models change, so that both counts are about the same
    // nodes.
    for (auto* prop : scene->GetDocument().GetWorld()->GetAllChildrenOfType<CMapEntity>())
        if (prop->GetKeyValue("model")) props.insert(prop);
    const auto countModels = [&] {
        scene->Update(0.1f);
        scene->GetWorlds(ToolView_t::Perspective({}, {1, 0, 0}, 60, 64, 64));
        std::vector<CSceneObject*> objects;
        scene->GetRenderer().ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
            if (props.contains(&node)) renderable.CollectObjects(objects);
        });
        // An object may stay without anything to draw, so only those with draws count as models
        // that are seen.
        return std::ranges::count_if(objects, [](const CSceneObject* object) { return !object->draws.empty(); });
    };
    EXPECT_GT(countModels(), 0);
    for (auto* prop : scene->GetDocument().GetWorld()->GetAllChildrenOfType<CMapEntity>())
        if (props.contains(prop)) prop->SetKeyValue("model", "models/village/none.kmdl");
    EXPECT_EQ(countModels(), 0);
}

TEST_F(Village, MeshesAndModelsAreLitWhereTheirUserWantsIt) {
    const CUndoScope undo("Test");
    CMapDoc& map = scene->GetDocument();
    // Gives the others something to name: props refer to it by a key and meshes by a property,
    // both with its target name. Its origin has three different numbers, so that mixed up axes
    // would show.
    auto* post = map.CreateNode<CMapEntity>("");
    post->SetKeyValue("targetname", "post");
    post->SetOrigin({1, 2, 3});
    std::set<const CMapNode*> nodes, lit;
    for (CMapNode* node : map.GetWorld()->GetAllChildren()) {
        auto* prop = ElementCast<CMapEntity>(node);
        if (prop && prop->GetKeyValue("model")) prop->SetKeyValue("lightingorigin", "post");
        if (ElementCast<CMapMesh>(node)) node->SetPropertyValue("Lighting Origin", "post");
        // Collects what is expected to be lit from the post, in the same walk that sets it.
        if (ElementCast<CMapMesh>(node) || (prop && prop->GetKeyValue("model"))) nodes.insert(node);
    }
    scene->Update(0.1f);
    scene->GetWorlds(ToolView_t::Perspective({}, {1, 0, 0}, 60, 64, 64));
    scene->GetRenderer().ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
        std::vector<CSceneObject*> objects;
        renderable.CollectObjects(objects);
        for (const CSceneObject* object : objects)
            if (const auto* origin = object->attributes->Find<Vector4D>(RenderAttribute::LIGHTING_ORIGIN))
                if (*origin == Vector4D(1, 2, 3, 1)) lit.insert(&node);
    });
    // Two empty sets would be equal too, so there have to be some nodes. The comparison then says
    // that each of them is lit from the post, and nothing else is.
    EXPECT_GT(nodes.size(), 5u);
    EXPECT_EQ(lit, nodes);
}

TEST_F(Village, ModelsAreBoxesIn2DViewsUnlessTheUserWantsToSeeThem) {
    const ToolView_t camera = ToolView_t::Orthographic({}, {0, 0, -1}, 10, 64, 64);
    std::vector<size_t> drawn;
    // The third round shows that the models come back, and leaves the global option on for the
    // next test.
    for (const bool showsModels : {true, false, true}) {
        GetEditorOptions().m_View2D.m_bDrawModels = showsModels;
        scene->Update(0.1f);
        size_t draws = 0;
        for (const ISceneWorld* world : scene->GetWorlds(camera))
            for (const CSceneObject* object : world->GetObjects()) draws += object->draws.size();
        drawn.push_back(draws);
    }
    EXPECT_LT(drawn[1], drawn[0]);
    EXPECT_EQ(drawn[2], drawn[0]);
}

TEST_F(Village, SelectedThingsAreCoveredAsTheUserLikesIt) {
    std::string error;
    const std::unique_ptr<ScenePainter> painter = ScenePainter::Create(&error);
    ASSERT_TRUE(painter) << error;
    const ToolView_t camera = ToolView_t::Perspective({-700, -600, 500}, {0, 0, 50}, 60, 64, 64);
    // Selects everything or nothing and then reads one pixel of a new picture, always the same
    // one. Only the selection and the option differ from call to call, so a change of colour comes
    // from them.
    const auto paintMiddle = [&](bool isSelected, bool showsIt) {
        for (CMapNode* node : scene->GetDocument().GetWorld()->GetAllChildren()) node->SetSelectionState(isSelected);
        GetEditorOptions().m_View3D.m_bDrawSelectionOverlay = showsIt;
        return painter->Paint(camera, scene->GetWorlds(camera)).At(20, 40);
    };
    const Color plain = paintMiddle(false, true);
    // The overlay has to make the pixel redder. With the option off the selected village must look
    // exactly as it does unselected.
    EXPECT_GT(paintMiddle(true, true).r, plain.r);
    EXPECT_EQ(paintMiddle(true, false), plain);
}

TEST_F(Village, LightsShowWhichOfThemGetInTheirWay) {
    const CUndoScope undo("Test");
    CMapDoc& map = scene->GetDocument();
    std::vector<CMapEntity*> lamps;
    // With a range of 100 the first two, 50 apart, reach into each other, and the third at 2000 is
    // far from both.
    for (const float x : {0.0f, 50.0f, 2000.0f}) {
        CMapEntity* lamp = lamps.emplace_back(map.CreateNode<CMapEntity>(""));
        lamp->SetGameClassName("light_omni");
        lamp->SetOrigin({x, 0, 500});
        for (const auto& [key, value] : {std::pair("directlight", "3"), {"castshadows", "1"}, {"range", "100"}})
            lamp->SetKeyValue(key, value);
    }
    // Counts all objects of the worlds, the village's too, so only the differences between calls
    // mean something. The three updates make 0.9 seconds.
    const auto countObjects = [&] {
        for (int i = 0; i < 3; ++i) scene->Update(0.3f); // it waits until nothing changes
        size_t count = 0;
        for (const ISceneWorld* world : scene->GetWorlds(ToolView_t::Perspective({}, {1, 0, 0}, 60, 64, 64)))
            count += world->GetObjects().size();
        return count;
    };
    // Selected before the first count, so that what selection adds is in both counts and only the
    // option makes the difference.
    lamps[0]->SetSelectionState(1);
    const size_t others = countObjects();
    GetEditorOptions().m_bShowLightOverlaps = true;
    const size_t withLights = countObjects();
    EXPECT_GT(withLights, others);
    // Without its neighbour and no longer selected, the first lamp has nothing to show for
    // overlaps. The count falls below the first one, as a lamp and the look of the selection are
    // gone.
    map.DeleteNode(lamps[1]);
    lamps[0]->SetSelectionState(0);
    EXPECT_LT(countObjects(), others) << "all have found a slot";
    GetEditorOptions().m_bShowLightOverlaps = false;
}

TEST_F(Village, TilesShowModelsInTheMaterialsOfTheirFace) {
    const CUndoScope undo("Test");
    constexpr const char *kRoof = "materials/village/roof_tiles.kmat", *kCloth = "materials/village/cloth_red.kmat";
    {
        // A document of its own makes the tile set and is gone after the block, so the scene gets
        // it from the saved file alone.
        CMapDoc tiles;
        ASSERT_TRUE(tiles.NewMap("maps/tiles.kmap"));
        auto* set = tiles.CreateNode<CMapTileSet>("base");
        // The order matters: the roof becomes material set 0 and the cloth set 1, which are the
        // numbers that faces choose by below.
        for (const char* material : {kRoof, kCloth}) {
            // Created in the file of the tile set, so that it is saved along with it.
            auto* materials = g_pDataModel->CreateElement<CTileSetMaterialSet>("", set->GetFileId());
            materials->m_MaterialNames.AddToTail(g_pDataModel->GetSymbol(material));
            set->m_MaterialSets.AddToTail(materials->GetHandle());
        }
        auto* tile = tiles.CreateNode<CMapTile>("house", set);
        auto* house = tiles.CreateNode<CMapEntity>("", tile);
        house->SetGameClassName("prop_static");
        house->SetKeyValue("model", "models/village/house_small.kmdl");
        ASSERT_TRUE(tiles.SaveMapFile());
    }
    auto* mesh = scene->GetDocument().CreateNode<CMapTileMesh>("mesh");
    mesh->GetPolyMesh() = MakeGrid(1, 1);
    EnsureStandardStreams(mesh->GetPolyMesh());
    // The mesh's one face has the roof's material itself, and keeps it whichever set it chooses
    // for its tile.
    AssignMaterialToFaces(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces(), kRoof);
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    // Sets the material set on all faces and returns how often the material is drawn in the whole
    // scene. The village uses these materials too, so the numbers are compared only with each
    // other.
    const auto count = [&](int materialSet, const char* material) {
        mesh->ChangeFaces(mesh->GetPolyMesh().GetAllFaces(),
                          [&](TileMeshFace_t& face) { face.materialSet = materialSet; });
        scene->Update(0.1f);
        int found = 0;
        for (const ISceneWorld* world : scene->GetWorlds(ToolView_t::Perspective({}, {1, 0, 0}, 60, 64, 64)))
            for (const CSceneObject* object : world->GetObjects())
                found += int(std::ranges::count_if(object->draws, [&](const SceneObjectDraw_t& draw) {
                    return TextView(draw.material.GetName()) == material;
                }));
        return found;
    };
    const int roofs = count(0, kRoof), cloths = count(0, kCloth);
    // With set 1 the roof of the house on the tile turns to cloth: one roof less and one cloth
    // more. The face itself still has a draw with its own material, or it would be two roofs less.
    EXPECT_EQ(count(1, kRoof), roofs - 1) << "the face is still there, to cast shadows";
    EXPECT_EQ(count(1, kCloth), cloths + 1);
    EXPECT_EQ(count(0, kRoof), roofs);

    mesh->SetOrigin({0, 0, 1000}); // above everything else
    scene->Update(0.1f);
    scene->GetWorlds(ToolView_t::Perspective({}, {1, 0, 0}, 60, 64, 64));
    // Straight down from 5000 to -5000 through the middle of the face, so it meets the house on
    // the tile before the face.
    CHitTestQuery query(
        Ray_t{.start = {{0.5f, 0.5f, 5000}}, .delta = {{0, 0, -10000}}, .startOffset = {}, .extents = {}});
    scene->GetRenderer().HitTest(query);
    const auto clicked = std::ranges::min_element(query.GetResults(), {}, &HitTestResult_t::fraction);
    ASSERT_NE(clicked, query.GetResults().end());
    EXPECT_EQ(clicked->owner, mesh);
    // The house belongs to the tile set's file, not to this map. A click on it has to lead to the
    // mesh and to the face that the tile stands on.
    EXPECT_EQ(clicked->part, mesh->GetPolyMesh().GetAllFaces()[0].id);
    EXPECT_GT(clicked->position.z, 1010) << "on the house's roof";

    GetEditorOptions().m_View3D.m_bShowMeshTiles = false;
    // One less than at first, as the house's roof is gone with the tile and the face's own draw
    // remains.
    EXPECT_EQ(count(0, kRoof), roofs - 1) << "the face alone";
    GetEditorOptions().m_View3D.m_bShowMeshTiles = true;
}

TEST_F(Village, SmartPropsShowTheirModels) {
    const CUndoScope undo("Test");
    auto* prop = scene->GetDocument().CreateNode<CMapSmartProp>("market");
    CSmartPropResourceName file;
    file.Set("smartprops/village/market.ksmart");
    prop->SetSmartPropFilename(file);
    scene->Update(0.1f);
    scene->GetWorlds(ToolView_t::Perspective({}, {1, 0, 0}, 60, 64, 64));
    std::vector<CSceneObject*> models;
    scene->GetRenderer().ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
        if (&node == prop) renderable.CollectObjects(models);
    });
    // The smart prop has no look of its own to set here, so more than three objects with draws
    // under its node must come from the file it names.
    EXPECT_GT(std::ranges::count_if(models, [](const CSceneObject* object) { return !object->draws.empty(); }), 3);
}

TEST_F(Village, GrassGrowsWhereTheUserWantsToSeeIt) {
    const CUndoScope undo("Test");
    CMapDoc& map = scene->GetDocument();
    auto* terrain = map.CreateNode<CMapTerrain>("terrain");
    terrain->SetScales({500, 500, 100});
    map.CreateNode<CMapTerrainGrass>("grass", terrain)->m_MaterialName = "materials/village/grass.kmat";
    const ToolView_t camera = ToolView_t::Perspective({-700, -600, 500}, {0, 0, 50}, 60, 64, 64);
    // Switched off and on again, to see that the tiles go away and come back. The last round
    // leaves the global option on.
    for (const bool isShown : {true, false, true}) {
        GetEditorOptions().m_General.m_bShowGrass = isShown;
        scene->Update(0.1f);
        scene->GetWorlds(camera);
        std::vector<CSceneObject*> tiles;
        // The grass is a child of the terrain, but its objects are collected under the terrain's
        // node. That has no ground here, so 0 is expected once the grass is hidden.
        scene->GetRenderer().ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
            if (&node == terrain) renderable.CollectObjects(tiles);
        });
        EXPECT_EQ(tiles.size(), isShown ? 4u : 0u);
    }
}

TEST_F(Village, GroundCanBeABlendOfPaintedLayers) {
    std::string error;
    const std::unique_ptr<StandInCompositor> compositor = StandInCompositor::Create(&error);
    ASSERT_TRUE(compositor) << error;
    std::vector<std::string> modes;
    for (const ToolAttrStringChoice_t& mode : FindCompositeModes()) modes.push_back(mode.value);
    EXPECT_EQ(modes, (std::vector<std::string>{"Blend", "Multiply"}));

    std::optional<CUndoScope> undo("Make");
    CMapDoc& map = scene->GetDocument();
    auto* terrain = map.CreateNode<CMapTerrain>("terrain");
    terrain->SetScales({512, 512, 100});
    terrain->SetOrigin({0, 0, 5000});
    auto* blend = map.CreateNode<CMapTerrainLayerComposite>("blend", terrain);
    blend->FindAttribute("Amount"); // which asks the material
    // An ASSERT, as the loop below connects the first two inputs by index.
    ASSERT_EQ(blend->m_TextureInputs.Count(), 3);
    for (int i = 0; i < 2; ++i) {
        auto* layer = map.CreateNode<CMapTerrainLayerPaintable>("layer", terrain);
        // The first layer is 0 everywhere and the second 1, so the ground's height tells how much
        // of each is blended in, wherever it is measured.
        EXPECT_TRUE(layer->SetValues(std::vector(layer->GetPainting().GetValueCount(), float(i))));
        blend->m_TextureInputs[i].Connect(*layer);
    }
    auto* ground = map.CreateNode<CMapTerrainGround>("ground", terrain);
    ground->m_DisplacementInput.Connect(*blend);
    // Ends the undo step before anything is measured. The amount is then changed in a step of its
    // own, so that Undo takes back the amount but not the terrain.
    undo.reset();
    // Updates the document first, since the ground is built from its layers there. The ray goes
    // down from 5500 to 4500, and the terrain's origin at 5000 is taken off, so the result is the
    // height above it; -1 means that nothing was hit.
    const auto getHeight = [](CMapDoc& seen) {
        seen.FrameUpdate();
        const auto hit = seen.GetWorld()->GetRayTracing().TraceLine({10, 10, 5500}, {0, 0, -1}, 1000);
        return hit ? hit->position.z - 5000 : -1;
    };
    EXPECT_NEAR(getHeight(map), 25, 0.01f);
    undo.emplace("Edit");
    EXPECT_TRUE(blend->SetPropertyValue("Amount", "0.2"));
    undo.reset();
    EXPECT_NEAR(getHeight(map), 10, 0.01f);
    g_pDataModel->Undo();
    EXPECT_NEAR(getHeight(map), 25, 0.01f);
    g_pDataModel->Redo();
    EXPECT_NEAR(getHeight(map), 10, 0.01f);
    ASSERT_TRUE(map.SaveMapFile("maps/blended.kmap"));
    // The saved map is loaded once more as a document that isn't interactive, and has to come to
    // the same height as the edited one.
    CMapDoc built(MAPDOC_NOT_INTERACTIVE);
    ASSERT_TRUE(built.LoadMapFile("maps/blended.kmap"));
    EXPECT_NEAR(getHeight(built), 10, 0.01f);
}

TEST_F(Village, OtherNodesAreSeenAndClickedAsWell) {
    const CUndoScope undo("Test");
    CMapDoc& map = scene->GetDocument();
    auto* terrain = map.CreateNode<CMapTerrain>("terrain");
    terrain->SetScales({2000, 2000, 100});
    terrain->SetOrigin({0, 0, -40});
    const CMapNode* ground = map.CreateNode<CMapTerrainGround>("ground", terrain);
    auto* cable = map.CreateNode<CMapCable>("cable");
    cable->Set(&CMapCable::m_flRadius, 12);
    // The path's nodes and the cordon may be hit where something else is seen. The ground and the
    // cable aren't among them, so their clicks have to agree with the picture exactly.
    std::set<const CMapNode*> wide;
    for (const Vector& place : {Vector(-300, -100, 100), {0, 0, 200}, {300, -100, 100}}) {
        CMapPathNode* node = cable->AddPathNode();
        node->SetOrigin(place);
        wide.insert(node);
    }
    auto* cordon = map.CreateNode<CMapCordon>("cordon");
    cordon->SetScales({900, 900, 300});
    cordon->SetSelectionState(1);
    wide.insert(cordon);
    for (int i = 0; i < 3; ++i) scene->Update(0.1f);
    const Clicks clicked =
        CompareClicks(*scene, ToolView_t::Perspective({-700, -600, 500}, {0, 0, 50}, 60, 640, 480), wide);
    for (const CMapNode* node : {ground, static_cast<const CMapNode*>(cable)})
        EXPECT_GT(clicked.contains(node) ? clicked.at(node) : 0, 10) << node->GetDisplayName();
}

TEST_F(Village, WhatHasNoLookOfItsOwnHasAMarker) {
    const CUndoScope undo("Test");
    const LogCapture log;
    // Each type only has to be created without a warning. The log is captured from before the
    // first, so one look at the end covers them all.
    for (const char* type : {"CMapTileProxy", "CMapPhysicsPin", "CMapLocator", "CMapCordon", "CMapNavLink"})
        EXPECT_TRUE(scene->GetDocument().CreateNodeOfType(type, "")) << type;
    EXPECT_EQ(log.text, "");
}

TEST_F(Village, CablesEndAtTheirLastNode) {
    std::optional<CUndoScope> undo("Make");
    CMapDoc& map = scene->GetDocument();
    auto* cable = map.CreateNode<CMapCable>("cable");
    CMapPathNode* last = nullptr;
    for (const float x : {0, 100, 2000}) {
        last = cable->AddPathNode();
        last->SetOrigin({x, 0, 0});
    }
    undo.reset();
    // Updates without letting time pass and takes the largest x that the cable's objects reach.
    // The comparisons allow 10 more or less, since a cable is thicker than the line through its
    // nodes.
    const auto findEnd = [&] {
        scene->Update(0);
        scene->GetWorlds(ToolView_t::Perspective({}, {1, 0, 0}, 60, 64, 64));
        std::vector<CSceneObject*> objects;
        scene->GetRenderer().ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
            if (&node == cable) renderable.CollectObjects(objects);
        });
        AABB_t box;
        for (const CSceneObject* object : objects) box.AddBox(object->localBounds);
        return box.m_vMaxBounds.x;
    };
    EXPECT_NEAR(findEnd(), 2000, 10);
    // A step of its own, so that Undo brings back just the last node and not the time before the
    // cable was made.
    undo.emplace("Delete");
    map.DeleteNode(last);
    undo.reset();
    EXPECT_NEAR(findEnd(), 100, 10);
    g_pDataModel->Undo();
    EXPECT_NEAR(findEnd(), 2000, 10);
}

TEST_F(Village, LoosePropsFallAndHousesStand) {
    std::map<const CMapEntity*, Vector> before;
    for (const auto* prop : scene->GetDocument().GetWorld()->GetAllChildrenOfType<CMapEntity>())
        before[prop] = prop->GetOrigin();
    scene->LetPropsFall(true);
    // The scene divides the 4 seconds into steps of a thirtieth at most, so one call is enough for
    // the props to fall.
    scene->Update(4);
    scene->LetPropsFall(false);
    int moved = 0;
    for (const auto& [prop, place] : before) {
        // The key may be missing, and a string_view can't be made from null, so such entities
        // count as having an empty model.
        const std::string_view model = prop->GetKeyValue("model") ? prop->GetKeyValue("model") : "";
        const bool isLoose = model.ends_with("crate.kmdl") || model.ends_with("barrel.kmdl");
        // Works in both directions: a loose prop must have moved, and everything else must be
        // exactly where it was.
        EXPECT_EQ(prop->GetOrigin() != place, isLoose) << prop->GetDisplayName();
        // Nothing may fall through the ground and go on.
        EXPECT_GT(prop->GetOrigin().z, -20) << prop->GetDisplayName();
        moved += isLoose;
    }
    // The number of loose props in the village. If their names no longer matched, none would count
    // as loose and this would tell.
    EXPECT_EQ(moved, 3);
}

} // namespace
