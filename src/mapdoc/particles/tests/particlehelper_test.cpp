/*
 * Tests the helper alone, without a particle library: the fixture is at once the map's view and
 * the factory, and its effects only count how many run and how often they restart. Tests set keys
 * either on the entity or on the helper directly, then compare the counters and the control
 * points. Some changes arrive at once, others only after the map's FrameUpdate or the helper's
 * UpdateFrame, and the tests call these where they are needed.
 */
#include "mapdoc/helperfactory.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/particles/particlehelper.h"
#include "mapdoc/tests/testmap.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

namespace {

struct ParticleHelperTest : MapDocTest, TestMapView, IMapParticleFactory {
    struct Effect final : IMapParticleEffect {
        Effect(ParticleHelperTest& test, const char* name) : test(test) { ++test.running, test.started = name; }
        ~Effect() override { --test.running; }
        void Restart() override { ++test.restarts; }
        ParticleHelperTest& test;
    };
    ParticleHelperTest() {
        // A fixture is built for each test, but the static runs its initializer once, so the
        // classes are added a single time.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
        m_Map.SetView(this);
        fire->AttachHelper(CreateMapHelper({"particle", {}, KeyValues3()}, *fire, MapHelperLevel::ForEditing));
        helper = fire->FindHelper<CParticleHelper>();
    }
    ~ParticleHelperTest() override {
        // Destroying an effect lowers the fixture's counter, so the helpers go while the fixture
        // is still whole.
        fire->DestroyHelpers();
        m_Map.SetView(nullptr);
    }
    IMapParticleFactory* GetParticleFactory() override { return this; }
    std::unique_ptr<IMapParticleEffect> CreateEffect(const char* definition, CParticleHelper&,
                                                     const CMapInstancePath&) override {
        return std::make_unique<Effect>(*this, definition);
    }
    // (-1, -1, -1) stands for a control point that nobody has set; no test places anything there.
    Vector Place(int index) {
        const auto matrix = helper->GetControlPoint({}, index);
        return matrix ? matrix->Position() : Vector(-1, -1, -1);
    }

    int running = 0, restarts = 0;
    std::string started;
    // Comes before the nodes, so that the undo scope is open when they are created; the group in
    // turn must exist before the entity that is put in it.
    const CUndoScope undo{"Test"};
    CMapNode* group = m_Map.CreateNode<CMapNode>("group");
    CMapGameDataNode* fire = m_Map.CreateNode<CMapGameDataNode>("", group);
    CParticleHelper* helper;
};

TEST_F(ParticleHelperTest, PlaysWhereverTheEntityIsSeen) {
    ASSERT_TRUE(helper);
    helper->OnKeyValueChanged("effect_name", "particles/fire.kpcf");
    EXPECT_EQ(started, "particles/fire.kpcf");
    EXPECT_EQ(running, 1);
    CMapInstance* instances[2] = {m_Map.CreateNode<CMapInstance>("1"), m_Map.CreateNode<CMapInstance>("2")};
    for (CMapInstance* instance : instances) instance->SetTarget(group);
    // No frame is needed here: the helper hears of new instance paths and syncs at once.
    EXPECT_EQ(running, 2);
    instances[1]->SetOrigin({100, 0, 0});
    fire->SetOrigin({1, 0, 0});
    // 1 from the entity in its group and 100 from the instance.
    EXPECT_EQ(helper->GetControlPoint({instances[1]}, 0)->Position(), Vector(101, 0, 0));
    // A file that isn't a particle system empties the definition and stops both effects.
    helper->OnKeyValueChanged("effect_name", "models/crate.kmdl");
    EXPECT_EQ(running, 0);
    helper->OnKeyValueChanged("effect_name", "particles/fire.kpcf");
    fire->SetVisible(false);
    EXPECT_EQ(running, 0);
}

TEST_F(ParticleHelperTest, ControlPointsFollowTheKeys) {
    helper->OnKeyValueChanged("effect_name", "particles/fire.kpcf");
    auto* target = m_Map.CreateNode<CMapGameDataNode>("");
    target->SetKeyValue("targetname", "post");
    target->SetOrigin({5, 6, 7});
    const std::pair<const char*, const char*> keys[] = {{"cpoint3", "post"},
                                                        {"data_cp", "5"},
                                                        {"data_cp_value", "1 2 3"},
                                                        {"tint_cp", "5"},
                                                        {"tint_cp_color", "255 0 0"}};
    for (const auto& [key, value] : keys) fire->SetKeyValue(key, value);
    EXPECT_GT(restarts, 0);
    EXPECT_EQ(Place(3), Vector(5, 6, 7));
    // Both keys name point 5, and the tint is asked first.
    EXPECT_EQ(Place(5), Vector(255, 0, 0));
    // With -1 the tint belongs to no point, and the data value shows through.
    fire->SetKeyValue("tint_cp", "-1");
    EXPECT_EQ(Place(5), Vector(1, 2, 3));
    EXPECT_EQ(Place(4), Vector(-1, -1, -1));
    // The valid indices are 0 to 63.
    EXPECT_EQ(Place(64), Vector(-1, -1, -1));
    restarts = 0;
    target->SetOrigin({});
    // The move reaches the nodes that depend on the target here, and as one restart.
    m_Map.FrameUpdate();
    EXPECT_EQ(restarts, 1);
    m_Map.DeleteNode(target);
    // The remembered handle no longer leads to a node in a map, so the name is searched again and
    // found nowhere.
    EXPECT_EQ(Place(3), Vector(-1, -1, -1));
    auto* other = m_Map.CreateNode<CMapGameDataNode>("");
    other->SetOrigin({8, 0, 0});
    other->SetKeyValue("targetname", "post");
    // The failed search is remembered, so the new entity of that name is noticed only when a frame
    // compares the targets.
    helper->UpdateFrame(0);
    EXPECT_EQ(Place(3), Vector(8, 0, 0));
    other->SetKeyValue("targetname", "gate");
    // A renamed entity is still alive behind its handle; only the search by name tells that it no
    // longer fits.
    helper->UpdateFrame(0);
    EXPECT_EQ(Place(3), Vector(-1, -1, -1));
}

TEST_F(ParticleHelperTest, ParticlesCanBeginOnAMesh) {
    auto* mesh = m_Map.CreateNode<CMapMesh>("mesh");
    mesh->GetPolyMesh() = MakeGrid(2, 1);
    EXPECT_TRUE(helper->GetSnapshotPoints().positions.empty());
    fire->SetKeyValueInt("snapshot_mesh", mesh->m_nNodeID);
    // Two by one squares have 3 * 2 = 6 corners.
    EXPECT_EQ(helper->GetSnapshotPoints().positions.Count(), 6);
    fire->SetKeyValue("snapshot_file", "particles/shape.ksnap");
    EXPECT_STREQ(helper->GetSnapshotFile(), "particles/shape.ksnap");
}

} // namespace
