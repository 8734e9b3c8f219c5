#include "content/content.h"
#include "mapdoc/mapworld.h"
#include "standin/host.h"
#include "standin_render/painter/painter.h"
#include "viewer/scene/mapscene.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

struct Village : testing::Test {
    Village() {
        EXPECT_EQ(WriteSampleWorkspace(folder), "");
        CUtlString problem;
        host = StandInHost::Open(folder, {}, &problem);
        EXPECT_TRUE(host) << problem;
        host->FillGlobals();
        scene.emplace();
        EXPECT_TRUE(scene->Open("maps/village.kmap"));
    }
    ~Village() override {
        scene.reset();
        host.reset();
        std::filesystem::remove_all(folder);
    }

    const std::string folder = [] {
        std::string name = testing::TempDir() + "village-XXXXXX";
        return mkdtemp(name.data());
    }();
    std::unique_ptr<StandInHost> host;
    std::optional<MapScene> scene;
};

TEST_F(Village, WhatOneClicksIsWhatOneSees) {
    std::string error;
    const std::unique_ptr<ScenePainter> painter = ScenePainter::Create(&error);
    ASSERT_TRUE(painter) << error;
    const ToolView_t camera = ToolView_t::Perspective({-700, -600, 500}, {0, 0, 50}, 60, 640, 480);
    std::vector<ISceneWorld*> worlds = scene->GetWorlds(camera);
    std::erase_if(worlds, [](const ISceneWorld* world) { return world->GetKind() == SCENEWORLD_PARTICLES; });
    const std::vector<const CSceneObject*> seen = painter->FindVisibleObjects(camera, worlds);
    std::unordered_map<const CSceneObject*, const CMapNode*> nodes{{nullptr, nullptr}};
    scene->GetRenderer().ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
        std::vector<CSceneObject*> objects;
        renderable.CollectObjects(objects);
        for (const CSceneObject* object : objects) nodes[object] = &node;
    });

    std::unordered_map<const CMapNode*, int> clicked;
    for (int y = 1; y + 1 < camera.height; y += 4)
        for (int x = 1; x + 1 < camera.width; x += 4) {
            const auto nodeAt = [&](int column, int row) {
                return nodes.at(seen[size_t(row * camera.width + column)]);
            };
            const CMapNode* node = nodeAt(x, y);
            bool isAtEdge = false;
            for (int i = 0; i < 9; ++i) isAtEdge |= nodeAt(x + i % 3 - 1, y + i / 3 - 1) != node;
            if (isAtEdge) continue;
            const Vector2D pixel{float(x) + 0.5f, float(y) + 0.5f};
            ASSERT_EQ(scene->FindNodeAt(camera, pixel, HITTEST_ENTER_INSTANCES), node) << x << ", " << y;
            ++clicked[node];
        }
    EXPECT_GT(clicked.size(), 5u) << "nodes, and the sky";
}

} // namespace
