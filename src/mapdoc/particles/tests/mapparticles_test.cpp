#include "iface/assetsystem.h"
#include "iface/materialsystem.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/particles/mapparticles.h"
#include "mapdoc/tests/testmap.h"
#include "morv0_perproject/convar.h"
#include "polygonmesh/tests/testmesh.h"
#include "standin_particles/particles.h"

extern const std::span<const ConVarRow> g_ParticleConVars;

namespace {

// Without materials nothing is drawn, and so nothing moves.
struct MaterialsAndVariables final : IMaterialSystem2 {
    // The variables are registered while the fixture's members are built, before the particle
    // system and the view that are declared after this one.
    MaterialsAndVariables() {
        g_pMaterialSystem2 = this;
        RegisterConVars(*g_pCVar, g_ParticleConVars, 0);
    }
    ~MaterialsAndVariables() {
        UnregisterConVars(g_pCVar, g_ParticleConVars);
        g_pMaterialSystem2 = nullptr;
    }
    const IMaterial2* GetMaterial(const ResourceBinding_t*) override { return nullptr; }
};

struct MapParticlesTest : MapDocTest {
    MapParticlesTest() { m_Map.SetView(&view); }
    // The helpers own effects that the view's particles made. The view is a member and dies before
    // the map in the base class, so the effects have to go here, while both still exist.
    ~MapParticlesTest() override {
        for (CMapNode* node : m_Map.GetWorld()->GetAllChildren()) node->DestroyHelpers();
        m_Map.SetView(nullptr);
    }
    // The values become the body of a KV3 text file, below the header that names its encoding and
    // format.
    void WriteParticles(const std::string& values) {
        m_Workspace.Write("content/village/particles/fire.kpcf",
                          "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                          "format:kpcf57:version{4f75132e-4f5d-493c-958e-3bb4328089ba} -->\n{ " +
                              values + " }");
    }
    CMapGameDataNode* MakeFire() {
        auto* fire = m_Map.CreateNode<CMapGameDataNode>("");
        // No parameters are given, so the helper listens to the key "effect_name".
        fire->AttachHelper(CreateMapHelper({"particle", {}, KeyValues3()}, *fire, MapHelperLevel::ForEditing));
        return fire;
    }

    // Members are destroyed from the last to the first: the view with its particles, then the
    // particle system, then the materials and variables.
    MaterialsAndVariables host;
    StandInParticles system;
    struct View final : TestMapView {
        CMapParticles particles{nullptr};
        IMapParticleFactory* GetParticleFactory() override { return &particles; }
    } view;
    CMapParticles& particles = view.particles;
    const CUndoScope undo{"Test"};
};

TEST_F(MapParticlesTest, StandWhereTheirEntityIsSeen) {
    WriteParticles("emitter = { rate = 9.0 }");
    CMapGameDataNode* fire = MakeFire();
    fire->SetKeyValue("effect_name", "particles/fire.kpcf");
    fire->SetKeyValue("data_cp", "5");
    fire->SetKeyValue("data_cp_value", "1 2 3");
    ASSERT_EQ(particles.GetManager().GetEffects().size(), 1u);
    // The reference is used until the definition changes, so the same effect has to survive the
    // move and the restart in between.
    const IParticleCollection& shown = particles.GetManager().GetEffects()[0]->GetParticles();
    fire->SetOrigin({10, 20, 30});
    particles.Update(0.1f);
    EXPECT_EQ(shown.GetControlPointPosition(0), Vector(10, 20, 30));
    EXPECT_EQ(shown.GetControlPointPosition(5), Vector(1, 2, 3));

    auto* mesh = m_Map.CreateNode<CMapMesh>("mesh");
    mesh->GetPolyMesh() = MakeGrid(1, 1);
    fire->SetKeyValueInt("snapshot_mesh", mesh->m_nNodeID);
    for (int i = 0; i < 10; ++i) particles.Update(0.1f);
    // The grid's corners span 0 to 1 in x and y. With the entity at 10, 20, 30 they lie at 10 to
    // 11, 20 to 21 and 30, and a margin of 1 on each side gives these bounds.
    EXPECT_EQ(shown.GetBounds(), AABB_t({9, 19, 29}, {12, 22, 31})) << "they begin at all corners";

    fire->SetKeyValue("effect_name", "particles/missing.kpcf");
    for (int i = 0; i < 3; ++i) particles.Update(0.1f);
    EXPECT_TRUE(particles.GetManager().GetEffects().empty());
}

TEST_F(MapParticlesTest, PlayWhereTheyAreSeen) {
    CMapGameDataNode* fire = MakeFire();
    // The backslash and the capital must not matter: the file is written below as
    // particles/fire.kpcf.
    fire->SetKeyValue("effect_name", "particles\\Fire.kpcf");
    const auto countEffects = [&] {
        // Does what a view does in a frame: the map delivers its changes, the helpers compare
        // their places, and then the particles move.
        m_Map.FrameUpdate();
        for (const auto& helper : fire->GetHelpers()) helper->UpdateFrame(0.1f);
        for (int i = 0; i < 3; ++i) particles.Update(0.1f); // what has ended goes later
        return particles.GetManager().GetEffects().size();
    };
    EXPECT_EQ(countEffects(), 0u);
    WriteParticles("emitter = { rate = 9.0 }");
    // The helper holds a null effect for this place, and its frames see no difference in the
    // paths, so only news of the file can bring the effect.
    g_pAssetSystem->NotifyPathChanged("c:/content/village/particles/fire.kpcf");
    EXPECT_EQ(countEffects(), 1u) << "its file came late";

    auto* group = m_Map.CreateNode<CMapNode>("group");
    group->AddChild(fire);
    CMapInstance* instances[2];
    for (CMapInstance*& instance : instances) {
        instance = m_Map.CreateNode<CMapInstance>("instance");
        instance->SetTarget(group);
    }
    // Two and not three: a group that instances show isn't counted at its own place as well.
    EXPECT_EQ(countEffects(), 2u);
    m_Map.DeleteNode(instances[0]);
    EXPECT_EQ(countEffects(), 1u);
    for (const bool isHidden : {true, false}) {
        CMapNode* node = instances[1];
        m_Map.SetNodesHidden({&node, 1}, isHidden);
        // The entity itself stays visible; only the way to it is hidden and shown again.
        EXPECT_EQ(countEffects(), isHidden ? 0u : 1u);
    }
}

TEST_F(MapParticlesTest, MeetTheMap) {
    // A radius of 0 makes the bounds those of the bare points, and a lifetime of 9 seconds
    // outlasts the 6 seconds that the test plays.
    WriteParticles("emitter = { rate = 90.0 lifetime = [ 9.0, 9.0 ] } motion = { gravity = -100.0 bounce = 0.5 } "
                   "renderer = { radius = [ 0.0, 0.0 ] }");
    auto* floor = m_Map.CreateNode<CMapMesh>("floor");
    floor->GetPolyMesh() = MakeGrid(1, 1);
    CMapGameDataNode* fire = MakeFire();
    fire->SetOrigin({0.5f, 0.5f, 10});
    fire->SetKeyValue("effect_name", "particles/fire.kpcf");
    // Plays 3 seconds. Free fall at 100 takes a particle 0.5 * 100 * 3 * 3 = 450 units down, far
    // past -100, so a result of 0 or more means that the floor held them.
    const auto getLowest = [&] {
        for (int i = 0; i < 30; ++i) particles.Update(0.1f);
        return particles.GetManager().GetEffects().at(0)->GetParticles().GetBounds().m_vMinBounds.z;
    };
    EXPECT_GE(getLowest(), 0);
    floor->SetVisible(false);
    EXPECT_LT(getLowest(), -100) << "nothing is seen there";
}

} // namespace
