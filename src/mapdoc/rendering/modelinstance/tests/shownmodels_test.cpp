/*
 * Checks the list of models placed in a map and the physics cloth that goes with the models shown
 * there. A small physics system takes the place of g_pPhysics for each test and keeps count of its
 * worlds and cloths, so that leftovers and needless rebuilding can be noticed. Map edits run in
 * short undo scopes of their own, which lets the tests undo them step by step. Changes that
 * concern cloth are followed by a FrameUpdate before the cloth is looked at, except for deletion,
 * which has to act at once.
 */
#include "fgdlib/parser.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "iface/physics.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/entities/modelregistry.h"
#include "mapdoc/rendering/modelinstance/modelfactory.h"
#include "mapdoc/tests/testmap.h"
#include "modeldoc/tests/testdocument.h"
#include "morv0_perproject/schemainstall.h"
#include "movieobjects/movieobjects.h"
#include "standin_render/models/models.h"
#include "standin_render/renderer.h"
#include "toolmodels/modelinstance.h"

extern const ClassList g_ModelLoadClasses;

namespace {

// A rope of two bones, of which the first holds it.
const std::string kFlag = ModelText(R"({ _class = "Skeleton" children = [
    { _class = "Bone" name = "a" children = [ { _class = "Bone" name = "b" origin = [ 10.0, 0.0, 0.0 ] } ] } ] },
    { _class = "Softbody" children = [
        { _class = "ClothNode" name = "node_a" cloth_node_root_bone = "a" is_static_node = true },
        { _class = "ClothNode" name = "node_b" cloth_node_root_bone = "b" is_static_node = false },
        { _class = "ClothSpring" cloth_node_0 = "node_a" cloth_node_1 = "node_b" } ] })");

// Writes down what cloth there is.
struct Cloth final : IPhysicsCloth {
    explicit Cloth(const PhysFeModelDesc_t& data) : model(data) {}
    const PhysFeModelDesc_t& GetModel() const override { return model; }
    void SetDebugName(const char* text) override { name = text; }
    void SetListener(IPhysicsClothListener* other) override { listener = other; }
    float GetScale() const override { return scale; }
    void SetScale(float other) override { scale = other; }
    void Reset() override {}
    void SetPaused(bool paused) override { isPaused = paused; }
    std::span<Vector4D> GetNodePositions() override { return positions; }
    void SetAnimation(std::span<const int16_t>, std::span<const CTransform>) override {}
    std::span<const CTransform> UpdateControlTransforms() override { return {}; }
    void GetBounds(Vector*, Vector*) const override {}

    // Held by reference, so the description in the model has to live as long as the cloth.
    const PhysFeModelDesc_t& model;
    std::string name;
    IPhysicsClothListener* listener = nullptr;
    // Starts paused, so a cloth found running must have been started through SetPaused.
    bool isPaused = true;
    float scale = 1;
    // One position for each of the two cloth nodes in kFlag; index 1 is the free end.
    std::vector<Vector4D> positions = std::vector<Vector4D>(2);
};

struct Physics final : IPhysics2Interface {
    struct World final : IPhysicsWorld {
        explicit World(Physics& owner) : physics(owner) { ++physics.worlds; }
        ~World() override {
            // Cloths have to be destroyed before their world, and this reports one that wasn't.
            EXPECT_TRUE(physics.cloths.empty()) << "something is left";
            --physics.worlds;
        }
        void SetDebugName(const char* name) override { EXPECT_STREQ(name, "MapDoc Cloth World"); }
        void SetGravity(const Vector&) override {}
        // A step of no length lets the world take over changes without the cloth moving by itself.
        void Step(float seconds) override { EXPECT_EQ(seconds, 0); }
        IPhysicsBody* CreateBody() override { return nullptr; }
        void DestroyBody(IPhysicsBody*) override {}
        IPhysicsAggregate* CreateAggregate(const KPhysXAggregateData_t&, const CTransform&) override { return nullptr; }
        void DestroyAggregate(IPhysicsAggregate*) override {}
        IPhysicsCloth* CreateCloth(const PhysFeModelDesc_t& model) override {
            // Goes up only, unlike the number of cloths, so a cloth that was replaced can be told
            // from one that was kept.
            ++physics.made;
            // The list owns the cloth. Being held by unique_ptr, it keeps its address when the
            // list grows, so the returned pointer stays good until DestroyCloth.
            return physics.cloths.emplace_back(std::make_unique<Cloth>(model)).get();
        }
        void DestroyCloth(IPhysicsCloth* cloth) override {
            std::erase_if(physics.cloths, [cloth](const auto& other) { return other.get() == cloth; });
        }
        IPhysicsJoint* CreateJoint(const PhysicsJointDesc_t&) override { return nullptr; }
        void DestroyJoint(IPhysicsJoint*) override {}
        Physics& physics;
    };
    RnHull_t* CreateHull(int32_t, const Vector*) override { return nullptr; }
    void DestroyHull(RnHull_t*) override {}
    std::unique_ptr<IPhysicsWorld> CreateWorld() override { return std::make_unique<World>(*this); }

    int worlds = 0, made = 0;
    std::vector<std::unique_ptr<Cloth>> cloths;
};

struct ShownModelsTest : MapDocTest {
    ShownModelsTest() {
        // Runs for the first test of the process alone; the game data it loads is then shared by
        // the later ones.
        static const bool isFirst = [this] {
            g_pDataModel->AddElementClasses(g_MovieObjectClasses);
            m_Workspace.Write("game/village/props.fgd", R"(
                @PointClass studio() = prop_dynamic : "Prop" [ model(studio) : "Model" ]
                @PointClass studio() = prop_static : "Prop" [ model(studio) : "Model" ]
                @PointClass studio() = ent_trel_tree : "Tree" [ model(studio) : "Model" ])");
            FGDErrors_t errors;
            const CUtlString files[] = {"props.fgd"};
            return LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors);
        }();
        EXPECT_TRUE(isFirst);
        const SchemaLibrary library[] = {{"modelloadlib", &g_ModelLoadClasses}};
        RegisterAllSchemaData(*g_pSchemaSystem, library);
        if (!IsModelDocLibInitialized()) InitModelDocLib();
        m_Workspace.Write("content/village/models/flag.kmdl", kFlag);
        m_Workspace.Write("content/village/models/crate.kmdl", ModelText(""));
        m_Workspace.Write("content/village/models/lamp.kmdl", ModelText(""));
        g_pPhysics = &physics;
    }
    ~ShownModelsTest() override {
        // The map has to let go of its models first: their cloth and worlds use the physics
        // member, and the count of worlds is checked next.
        m_Map.ReleaseMapFile();
        EXPECT_EQ(physics.worlds, 0);
        g_pPhysics = previousPhysics;
    }

    // Edits the map, so callers hold an undo scope open around it.
    CMapEntity* AddProp(const char* name, const char* model, const Vector& place = {},
                        const char* type = "prop_dynamic") {
        auto* prop = m_Map.CreateNode<CMapEntity>(name);
        prop->SetGameClassName(type);
        prop->SetKeyValue("model", model);
        prop->SetOrigin(place);
        return prop;
    }

    // Initialized before the constructor body puts its own physics in place, so it holds the
    // system to restore.
    IPhysics2Interface* const previousPhysics = g_pPhysics;
    Physics physics;
    StandInRenderer renderer;
    StandInModels models;
    CMapModelFactory factory;
};

} // namespace

TEST_F(ShownModelsTest, AreListedWithEachPlaceAsItIsNow) {
    CMapEntity *crates[3], *lamp;
    {
        const CUndoScope undo("Make");
        for (int i = 0; i < 3; ++i) crates[i] = AddProp("crate", "models/crate.kmdl", {float(i), 0, 0});
        lamp = AddProp("lamp", "models/lamp.kmdl", {9, 0, 0});
        lamp->m_vecHitNormal = Vector(1, 0, 0);
    }
    // Builds a registry at each call, so the text shows the map as it is at that moment. Each line
    // is a model followed by the x of its places.
    const auto list = [&] {
        std::string text;
        for (const auto& [model, instances] : CMapWorldModelRegistry(*m_Map.GetWorld())) {
            text += model.Get();
            for (const auto& instance : instances) text += CUtlString::CreateFormatted(" %g", instance.origin.x).Get();
            text += "\n";
        }
        return text;
    };
    const std::string all = "models/crate.kmdl 0 1 2\nmodels/lamp.kmdl 9\n";
    EXPECT_EQ(list(), all);
    const CMapWorldModelRegistry registry(*m_Map.GetWorld());
    // The second entry is the lamp model, whose place carries the normal along with its position.
    EXPECT_EQ(std::next(registry.begin())->instances[0].hitNormal, Vector(1, 0, 0));
    // Taken before the deletion, because it is needed to ask for the node afterwards.
    const int id = crates[0]->GetEffectiveNodeID();
    EXPECT_TRUE(registry.HasNode(id));
    {
        const CUndoScope undo("Delete");
        m_Map.DeleteNode(crates[0]);
    }
    EXPECT_EQ(list(), "models/crate.kmdl 1 2\nmodels/lamp.kmdl 9\n");
    EXPECT_FALSE(CMapWorldModelRegistry(*m_Map.GetWorld()).HasNode(id));
    {
        const CUndoScope undo("Change");
        crates[1]->SetKeyValue("model", "models/lamp.kmdl");
    }
    // Models aren't ordered by name: lamp.kmdl, with two places now, comes before crate.kmdl with
    // one.
    EXPECT_EQ(list(), "models/lamp.kmdl 1 9\nmodels/crate.kmdl 2\n");
    {
        const CUndoScope undo("Move");
        lamp->SetOrigin({5, 0, 0});
    }
    EXPECT_EQ(list(), "models/lamp.kmdl 1 5\nmodels/crate.kmdl 2\n");
    // Takes back the move, the change and the deletion, but not the making of the props.
    for (int i = 0; i < 3; ++i) g_pDataModel->Undo();
    EXPECT_EQ(list(), all);
}

TEST_F(ShownModelsTest, PhysicsKnowsTheClothOfPropsThatMoveInTheGame) {
    // Whether there is cloth depends on the class, and for the tree also on its "cloth" key: none
    // without it, one with "1".
    const struct {
        const char *type, *key;
        size_t cloths;
    } cases[] = {{"prop_static", "", 0}, {"ent_trel_tree", "", 0}, {"ent_trel_tree", "1", 1}, {"prop_dynamic", "", 1}};
    for (const auto& [type, key, cloths] : cases) {
        CMapEntity* prop;
        {
            const CUndoScope undo("Make");
            prop = AddProp("flag", "models/flag.kmdl", {}, type);
        }
        // Updates once before the key is set, so the tree has been shown without cloth and has to
        // gain it later.
        m_Map.FrameUpdate();
        if (*key) {
            const CUndoScope undo("Change");
            prop->SetKeyValue("cloth", key);
        }
        m_Map.FrameUpdate();
        EXPECT_EQ(physics.cloths.size(), cloths) << type << key;
        // This scope is still open at the check below, so the cloth has to go with the deletion
        // itself and not when the scope ends.
        const CUndoScope undo("Delete");
        m_Map.DeleteNode(prop);
        EXPECT_TRUE(physics.cloths.empty()) << type << key;
    }
}

TEST_F(ShownModelsTest, ClothIsWhereItsModelIs) {
    CMapEntity* flag;
    {
        const CUndoScope undo("Make");
        flag = AddProp("flag", "models/flag.kmdl", {100, 0, 0});
    }
    // Gives 0 unless there is exactly one cloth, so a missing one fails the comparison instead of
    // being read.
    const auto getEnd = [&] {
        m_Map.FrameUpdate();
        EXPECT_EQ(physics.cloths.size(), 1u);
        return physics.cloths.size() == 1 ? physics.cloths[0]->positions[1].x : 0;
    };
    // The second bone is 10 units from the first: 100 + 10 = 110.
    EXPECT_EQ(getEnd(), 110);
    ASSERT_EQ(physics.cloths.size(), 1u);
    EXPECT_FALSE(physics.cloths[0]->isPaused);
    EXPECT_EQ(
        physics.cloths[0]->name,
        CUtlString::CreateFormatted("{Tolmer node %d} flag : models/flag.kmdl", flag->GetEffectiveNodeID()).Get());
    {
        const CUndoScope undo("Move");
        flag->SetOrigin({200, 0, 0});
        flag->SetScales({2, 2, 2});
    }
    // Scale counts for the distance between the bones as well: 200 + 2 * 10 = 220.
    EXPECT_EQ(getEnd(), 220);
    {
        const CUndoScope undo("Delete");
        m_Map.DeleteNode(flag);
    }
    EXPECT_TRUE(physics.cloths.empty());
    // Bringing the node back must bring its cloth too, at the place it had when deleted.
    g_pDataModel->Undo();
    EXPECT_EQ(getEnd(), 220);

    int made = physics.made;
    // Tells the model that its cloth is no longer valid. One new cloth is expected at the next
    // update, not one per call.
    physics.cloths[0]->listener->OnClothInvalidated();
    EXPECT_EQ(getEnd(), 220);
    EXPECT_EQ(physics.made, ++made);
    // The added line break changes the file without changing the model, so the position stays
    // while the cloth is made anew from the reloaded data.
    m_Workspace.Write("content/village/models/flag.kmdl", kFlag + "\n");
    g_pAssetSystem->NotifyPathChanged("c:/content/village/models/flag.kmdl");
    EXPECT_EQ(getEnd(), 220);
    EXPECT_GT(physics.made, made);
}

TEST_F(ShownModelsTest, ClothIsLeftAloneOnceItsWorldHasGone) {
    // Supplies world and place itself, so the world can be taken away while the model is still
    // there.
    struct Flag final : CBaseToolsModelInstance {
        std::shared_ptr<IPhysicsWorld> GetPhysicsWorld() const override { return world; }
        matrix3x4_t GetWorldTransform() const override { return place; }
        std::shared_ptr<IPhysicsWorld> world;
        matrix3x4_t place = g_MatrixIdentity;
    } flag;
    flag.Init(0);
    flag.SetModel(g_pResourceSystem->FindOrLoadResource("models/flag.kmdl", "test"));
    flag.world = physics.CreateWorld();
    flag.UpdateCloth();
    ASSERT_EQ(physics.cloths.size(), 1u);
    // Taken out of the list, the cloth survives to be looked at, and the world finds no cloth left
    // when it is destroyed.
    const std::unique_ptr<Cloth> lost = std::move(physics.cloths[0]);
    physics.cloths.clear();
    // Lets go of the test's hold on the world. The model may not keep the world alive or go on
    // using it.
    flag.world.reset();
    // A mark: the place has a scale of 1, so a model that still updated this cloth would overwrite
    // the 0.
    lost->scale = 0;
    // Moves the model so that the next update has a change to pass on.
    flag.place.SetColumn(3, {1, 0, 0});
    const int made = physics.made;
    flag.UpdateCloth();
    EXPECT_EQ(lost->scale, 0);
    // Without a world no new cloth is made either. At the end lost is destroyed before flag, which
    // then has to go without touching the cloth.
    EXPECT_EQ(physics.made, made);
}
