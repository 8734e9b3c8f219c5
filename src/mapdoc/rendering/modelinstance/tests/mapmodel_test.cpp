/*
 * Checks how the model of a map entity looks and behaves in the editor. The tests write small
 * model files into a workspace, name one in an entity's "model" key and attach a "studio" helper,
 * whose model instance does the work. They then change keys, options or painted vertex data and
 * look at the outcome from outside: scene objects, ray and click hits, resource lists and the
 * records collected for games. Files have to be written before an entity names them, or be
 * announced through NotifyPathChanged. Map renderers show a change after FrameUpdate followed by
 * UpdateRenderables.
 */
#include "fgdlib/parser.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/entitymodels/extravertexdata.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/entitymodels/posedbones.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mesh/materials.h"
#include "mapdoc/rendering/mapdocrenderer.h"
#include "mapdoc/rendering/modelinstance/mapmodel.h"
#include "mapdoc/rendering/modelinstance/modelfactory.h"
#include "mapdoc/resources.h"
#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/worldraytrace.h"
#include "modeldoc/tests/testdocument.h"
#include "modelload/clips.h"
#include "morv0_perproject/schemainstall.h"
#include "movieobjects/movieobjects.h"
#include "smartprops/tests/testprop.h"
#include "standin_render/animation/animation.h"
#include "standin_render/materials.h"
#include "standin_render/models/models.h"
#include "standin_render/renderer.h"
#include "toolrender/rendercontext.h"

extern const ClassList g_ModelLoadClasses;

namespace {

// One triangle on a single bone, with corners (0, 0, 0), (10, 0, 0) and (10, 20, 0). A point lies
// inside it when x < 10 and 0 < y < 2x, which is how the rays below are aimed.
constexpr const char* kTriangle = R"(version 1
nodes
0 "root" -1
end
skeleton
time 0
0 0 0 0 0 0 0
end
triangles
materials/wood.kmat
0 0 0 0 0 0 1 0 0
0 10 0 0 0 0 1 1 0
0 10 20 0 0 0 1 1 1
end
)";

// The given nodes come after the "body" mesh, so that mesh is the first in each of these models.
// Empty text leaves a model of that mesh alone.
std::string ModelWith(const std::string& nodes) {
    return ModelText(R"({ _class = "RenderMeshFile" name = "body" filename = "models/triangle.smd" }, )" + nodes);
}

// Each call fills a new table, so a resource that an earlier state of the node used can't answer
// for the present one.
bool Uses(CMapNode& node, TextView resource, bool withGenerated) {
    CMapResourceRegistrationTable used(withGenerated);
    node.ProcessResources(used);
    return std::ranges::any_of(used.GetResources(), [&](const auto& use) { return use.name.Get() == resource; });
}

// Makes the suite setup of ModelDocTest callable from MapModelTest, which derives from another
// fixture.
struct AllModelNodes : ModelDocTest {
    using ModelDocTest::SetUpTestSuite;
};

struct MapModelTest : MapDocTest {
    static void SetUpTestSuite() { AllModelNodes::SetUpTestSuite(); }
    MapModelTest() {
        // The constructor runs for each test, while the static makes the element classes be added
        // once per process.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
        const SchemaLibrary library[] = {{"modelloadlib", &g_ModelLoadClasses}};
        RegisterAllSchemaData(*g_pSchemaSystem, library);
        m_Workspace.Write("content/village/materials/snow.kmat", "{}");
        m_Workspace.Write("content/village/models/triangle.smd", kTriangle);
        // The material group "winter" swaps the only material of the triangle, so a skin change
        // shows as wood turning into snow.
        m_Workspace.Write("content/village/models/sign.kmdl",
                          ModelWith(R"({ _class = "MaterialGroupList" children = [ { _class = "MaterialGroup"
                              name = "winter" remaps = [
                                  { from = "materials/wood.kmat" to = "materials/snow.kmat" } ] } ] })"));
        // The same triangle twice under two mesh names, which gives this model a mesh of index 1
        // that sign.kmdl lacks.
        m_Workspace.Write(
            "content/village/models/two.kmdl",
            ModelWith(R"({ _class = "RenderMeshFile" name = "other" filename = "models/triangle.smd" })"));
        // The key is set before the helper is attached, so the helper finds a model to show from
        // the start.
        lamp->SetKeyValue("model", "models/sign.kmdl");
        KeyValues3 options(KV3BasicType::Table);
        options.SetMemberBool("extra_vertex_data", true);
        lamp->AttachHelper(CreateMapHelper({"studio", {}, options}, *lamp, MapHelperLevel::ForEditing));
    }

    // Loads the description of prop_doll at the first call in the process and keeps the result.
    // Later calls from other tests check that result without loading again.
    void DescribeProps() {
        static const bool isDescribed = [this] {
            m_Workspace.Write("game/village/prop.fgd", R"(
                @BaseClass = Placed []
                @BaseClass = PosableSkeleton []
                @PointClass base(Placed, PosableSkeleton) studio() = prop_doll : "Doll" [ ])");
            FGDErrors_t errors;
            const CUtlString files[] = {"prop.fgd"};
            return LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors);
        }();
        EXPECT_TRUE(isDescribed);
    }
    // Empties the binding first, so that the world holds the objects of this call alone and the
    // count of one is meaningful. Use the returned reference before the next Draw, which clears
    // the object it refers to.
    const CSceneObject& Draw() {
        drawn.Clear();
        CToolRenderContext context({.world = world, .binding = &drawn});
        lamp->FindHelper<CModelHelper>()->Render(context);
        EXPECT_EQ(world->GetObjects().size(), 1u);
        return *world->GetObjects()[0];
    }
    std::string DrawMaterial() { return Draw().draws.at(0).material.GetName(); }

    // Members are initialized in this order, so the render, material and model systems exist
    // before the world is created through g_pSceneSystem and before the lamp is made.
    StandInRenderer renderer;
    StandInMaterials materials;
    StandInModels models;
    CMapModelFactory factory;
    ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
    CRenderableBinding drawn;
    // Stays open for the whole test and is declared before the lamp, so the creation of the lamp
    // and the edits in the test bodies all happen inside an undo scope.
    CUndoScope undo{"Edit"};
    CMapEntity* lamp = m_Map.CreateNode<CMapEntity>("");
};

} // namespace

TEST_F(MapModelTest, LooksAsTheKeysOfItsEntitySay) {
    ASSERT_TRUE(lamp->FindHelper<CModelHelper>());
    lamp->SetOrigin({100, 0, 0});
    // The triangle spans 10 by 20 units from its origin, so a lamp at x = 100 covers x from 100 to
    // 110.
    EXPECT_EQ(Draw().bounds, AABB_t({100, 0, 0}, {110, 20, 0}));
    EXPECT_EQ(DrawMaterial(), "materials/wood.kmat");
    // Hands the change to the helper directly too, so it has dealt with the key by the next Draw.
    const auto set = [&](const char* key, const char* value) {
        lamp->SetKeyValue(key, value);
        lamp->FindHelper<CModelHelper>()->OnKeyValueChanged(key, value);
    };
    set("skin", "winter");
    EXPECT_EQ(DrawMaterial(), "materials/snow.kmat");
    // The material that the skin brings in has to be listed as well, though the mesh itself names
    // wood.
    EXPECT_TRUE(Uses(*lamp, "materials/snow.kmat", true));
    set("skin", "default");
    set("materialoverride", "materials/snow.kmat");
    // The skin is back at its default here, so snow can come from nothing but the override.
    EXPECT_EQ(DrawMaterial(), "materials/snow.kmat");
    set("materialoverride", "");
    // An empty override means none, and the material of the mesh returns.
    EXPECT_EQ(DrawMaterial(), "materials/wood.kmat");
    set("fademaxdist", "100");
    set("fademindist", "-30");
    // A negative minimum counts back from the maximum: 100 - 30 = 70. The scene object holds the
    // square of the distance, 4900.
    EXPECT_EQ(Draw().fadeStart, 70 * 70);
}

// Decals, rays and lists of materials ask for these.
TEST_F(MapModelTest, ItsPartsAreThoseThatItsSpawnConfigurationShows) {
    // The group "head" offers the hat as choice 0 and nothing as choice 1. The spawn configuration
    // takes choice 1 and the winter materials, without any key on the entity asking for them.
    m_Workspace.Write("content/village/models/guard.kmdl", ModelWith(R"(
        { _class = "RenderMeshFile" name = "hat" filename = "models/triangle.smd" },
        { _class = "BodyGroup" name = "head" children = [
            { _class = "BodyGroupChoice" meshes = [ "hat" ] }, { _class = "BodyGroupChoice" } ] },
        { _class = "MaterialGroupList" children = [ { _class = "MaterialGroup" name = "winter" remaps = [
            { from = "materials/wood.kmat" to = "materials/snow.kmat" } ] } ] },
        { _class = "SpawnConfig" children = [
            { _class = "ConfigSetBodygroup" group_name = "head" choice = 1 },
            { _class = "ConfigSetMaterialGroup" material_group = "winter" } ] })"));
    lamp->SetKeyValue("model", "models/guard.kmdl");
    const IMapModelInstance* guard = lamp->FindHelper<CModelHelper>()->GetInstance();
    ASSERT_TRUE(guard);
    std::vector<bool> shown;
    for (const MapModelDrawCall_t& call : guard->GetDrawCalls()) shown.push_back(call.isShown);
    // The hidden hat keeps its draw call, marked as not shown. Whoever goes through the calls has
    // to look at isShown.
    EXPECT_EQ(shown, (std::vector<bool>{true, false}));
    EXPECT_TRUE(Uses(*lamp, "materials/snow.kmat", true));
    // Both meshes name wood in their file, so this holds only if the material group is applied
    // before the resources are listed.
    EXPECT_FALSE(Uses(*lamp, "materials/wood.kmat", true));
}

TEST_F(MapModelTest, MayHaveTheAnimationsOfAnotherModel) {
    const auto* shown = dynamic_cast<const CTolmerModelInstance*>(lamp->FindHelper<CModelHelper>()->GetInstance());
    ASSERT_TRUE(shown && shown->GetModelData());
    auto& model = const_cast<CModel&>(*shown->GetModelData()); // as its host fills it
    // An empty name means that the animations are the model's own, so the instance answers with
    // sign.kmdl. Any other name is passed on as it is.
    for (const char* other : {"", "models/two.kmdl"}) {
        // Each round makes new data instead of renaming what the model already holds.
        auto data = std::make_shared<CModelAnimationData>(MakeAnimationData(model));
        data->m_sModelName = other;
        ASSERT_TRUE(model.SetAnimationData(data));
        EXPECT_EQ(shown->GetAnimatedModelName(), *other ? other : "models/sign.kmdl");
    }
}

TEST_F(MapModelTest, IsMetByRaysAsItIsSeen) {
    auto* prop = m_Map.CreateNode<CMapEntity>("");
    prop->SetKeyValue("model", "models/sign.kmdl");
    prop->AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, *prop, MapHelperLevel::ForEditing));
    prop->SetOrigin({100, 0, 0});
    // Doubled in size, the triangle reaches from x = 100 to 120 and y = 0 to 40.
    prop->SetScales({2, 2, 2});
    const auto traceMaterial = [&](float offset = 0) { // beyond what it would cover at its own size
        // The point (118, 30) is (9, 15) in the model's own space, inside since 15 < 18. At its
        // own size the model would end at x = 110 and be missed. The ray runs from z = 50 to -50
        // and so crosses the model's plane.
        const auto hit = m_Map.GetWorld()->GetRayTracing().TraceLine({118 + offset, 30, 50}, {0, 0, -1}, 100);
        EXPECT_TRUE(hit && hit->node == prop);
        return std::string(
            hit && hit->material ? CMaterialHandle(const_cast<ResourceBinding_t*>(hit->material)).GetName() : "");
    };
    EXPECT_EQ(traceMaterial(), "materials/wood.kmat");
    // No frame update comes between this change and the next trace, so rays have to see the new
    // material at once.
    prop->SetKeyValue("materialoverride", "materials/snow.kmat");
    EXPECT_EQ(traceMaterial(), "materials/snow.kmat");
    KeyValues3 choices(KV3BasicType::Table);
    choices.SetMemberInt("hat", 1);
    EXPECT_TRUE(prop->FindHelper<CModelHelper>()->GetInstance()->SetBodyGroups(choices));
    // The override has to outlast a change of body groups, after which the world's ray tracing
    // can't go on using the triangles it had.
    EXPECT_EQ(traceMaterial(), "materials/snow.kmat") << "its triangles are others now";

    prop->SetKeyValue("materialoverride", "");
    auto* group = m_Map.CreateNode<CMapGroup>("");
    group->AddChild(prop);
    CMapInstance* instances[2];
    for (int i = 0; i < 2; ++i) {
        instances[i] = m_Map.CreateNode<CMapInstance>("");
        instances[i]->SetTarget(group);
        // The first instance lies where the group itself is, the second 1000 units along x. A
        // trace with that offset therefore meets the second one, and still has to report the prop
        // inside the group as the node that was hit.
        instances[i]->SetOrigin({1000.f * float(i), 0, 0});
    }
    EXPECT_EQ(traceMaterial(1000), "materials/wood.kmat");
    // The path through the second instance names one view of the prop. Materials replaced under it
    // must not show at the other places where the same prop is seen.
    const CUtlString view = FormatNodeIDPath({instances[1]}, *prop);
    IMapModelInstance& model = *prop->FindHelper<CModelHelper>()->GetInstance();
    model.SetReplacedMaterials(view.c_str(), {{model.GetDrawCalls()[0].material, LoadMaterial("materials/snow.kmat")}});
    EXPECT_EQ(traceMaterial(1000), "materials/snow.kmat");
    EXPECT_EQ(traceMaterial(), "materials/wood.kmat") << "another view";
    // A replacement in a single view is enough for the material to be listed, even with the table
    // made for non-generated resources.
    EXPECT_TRUE(Uses(*prop, "materials/snow.kmat", false));
    // An empty list takes back what was replaced in this view.
    model.SetReplacedMaterials(view.c_str(), {});
    EXPECT_EQ(traceMaterial(1000), "materials/wood.kmat");
}

TEST_F(MapModelTest, RaysCanLeaveItOut) {
    lamp->SetOrigin({100, 0, 0});
    // Goes down from z = 9 to -11 through (9, 10) of the model, well inside the triangle. The
    // flags name the kinds of objects that the ray passes through.
    const auto isHit = [&](uint32_t excludeFlags) {
        return m_Map.GetWorld()->GetRayTracing().TraceLine({109, 10, 9}, {0, 0, -1}, 20, excludeFlags).has_value();
    };
    // Excluding every kind except 0x8000000 still hits, so that flag is the only one that applies
    // to an entity with just a model.
    EXPECT_TRUE(isHit(~0x8000000u)) << "a model alone";
    EXPECT_FALSE(isHit(0x8000000));
    lamp->ChangeGameClass("light_lamp");
    lamp->AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, *lamp, MapHelperLevel::ForEditing));
    // With a game class the entity falls under 0x4000.
    EXPECT_FALSE(isHit(0x4000)) << "the game knows it";
    // Each row gives a key value and the flag that it brings. The value matters as well as the
    // key: disableshadows is 0x8000 for "1" but 0x2000 for "2".
    const struct {
        const char *key, *value;
        uint32_t flag;
    } rows[] = {{"disableshadows", "1", 0x8000},
                {"disableshadows", "2", 0x2000},
                {"disableinlowquality", "1", 0x80},
                {"bakelightdoublesided", "1", 0x2}};
    for (const auto& [key, value, flag] : rows) {
        // Hit before the key is set, which shows that the flag comes from the key and not from the
        // class or a former row.
        EXPECT_TRUE(isHit(flag)) << key;
        lamp->SetKeyValue(key, value);
        EXPECT_FALSE(isHit(flag)) << key;
        // Puts the key back so that the next row starts from a plain entity.
        lamp->SetKeyValue(key, "0");
    }
    // Hiding brings a flag of its own, independent of the keys above.
    lamp->SetVisible(false);
    EXPECT_FALSE(isHit(0x20));
}

TEST_F(MapModelTest, GamesAreToldWhichMeshesAStateShows) {
    m_Workspace.Write("content/village/models/hats.kmdl", ModelWith(R"({ _class = "BodyGroupList" children = [
        { _class = "BodyGroup" name = "hat" children = [
            { _class = "BodyGroupChoice" meshes = [ "body" ] }, { _class = "BodyGroupChoice" } ] } ] })"));
    auto* prop = m_Map.CreateNode<CMapEntity>("");
    prop->SetGameClassName("light_lamp");
    prop->SetKeyValue("model", "models/hats.kmdl");
    // Leaves no helper from the class or the key change, so the one attached next is the only one.
    prop->DestroyHelpers();
    prop->AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, *prop, MapHelperLevel::ForEditing));
    // Returns all bits set if no record was collected. Both states would then be equal and the
    // empty one not zero, so the checks below fail instead of passing by chance.
    const auto getGroups = [&](const char* state) {
        prop->SetKeyValue("model_state", state);
        std::vector<MapEntityRecord_t> records;
        prop->CollectEntityRecords(records);
        return records.empty() ? ~0ull : records[0].modelState;
    };
    // Choice 0 shows the body and choice 1 shows nothing. Even the latter must differ from zero,
    // because zero stands for an entity without a state.
    const uint64_t with = getGroups("{ body_groups = { hat = 0 } }"),
                   without = getGroups("{ body_groups = { hat = 1 } }");
    EXPECT_TRUE(with != 0 && without != 0 && with != without) << with << " " << without;
    EXPECT_EQ(getGroups(""), 0u);
}

TEST_F(MapModelTest, HasThePaintOfItsEntityUntilItIsAnotherModel) {
    EXPECT_FALSE(Draw().draws[0].moreVertices);
    // One color for each of the three vertices of the triangle.
    const std::vector<Vector4D> colors(3, Vector4D(1, 0, 0, 1));
    ASSERT_TRUE(SetExtraVertexField(*lamp, 0, 0, "paint$1", colors));
    const SceneObjectDraw_t& draw = Draw().draws[0];
    ASSERT_TRUE(draw.moreVertices);
    // With a single field the added data is just the colors in a row, 3 times 16 bytes.
    EXPECT_EQ(std::memcmp(draw.moreVertices->GetBytes().data(), colors.data(), sizeof(Vector4D) * 3), 0);
    EXPECT_STREQ(draw.layout->fields.back().semanticName, "paint");
    // The number after the dollar sign becomes the semantic index, and what is before it the name:
    // "paint$1" gives "paint" and 1.
    EXPECT_EQ(draw.layout->fields.back().semanticIndex, 1);

    // Changes the stored stream itself, past SetExtraVertexField, so the next Draw has to notice
    // the new field without being told.
    CDmeVertexData& vertices = *GetExtraVertexData(*lamp)->FindStream(0, 0)->m_VertexData;
    vertices.SetField<Vector>(vertices.CreateField("bend", DmAttributeType_t::Vector3Array),
                              std::array{Vector(1, 2, 3), Vector(), Vector()},
                              std::array{0, 1, 2});
    const SceneObjectDraw_t& bent = Draw().draws[0];
    EXPECT_STREQ(bent.layout->fields.back().semanticName, "bend");
    // The three numbers are widened to four with w = 1. The color takes bytes 0 to 15 of the first
    // vertex, so its "bend" starts at byte 16.
    const Vector4D first(1, 2, 3, 1); // after the paint of the same vertex
    EXPECT_EQ(std::memcmp(bent.moreVertices->GetBytes().data() + sizeof first, &first, sizeof first), 0);

    ASSERT_TRUE(SetExtraVertexField(*lamp, 1, 0, "paint", colors)); // of a mesh that the model doesn't have
    // Both models have a mesh 0 with three vertices, so its paint stays through both changes. Mesh
    // 1 exists in two.kmdl but not in sign.kmdl, and its paint is gone once the entity has
    // returned to the latter.
    lamp->SetKeyValue("model", "models/two.kmdl");
    EXPECT_TRUE(GetExtraVertexField(*lamp, 0, 0, "paint$1"));
    lamp->SetKeyValue("model", "models/sign.kmdl");
    EXPECT_TRUE(GetExtraVertexField(*lamp, 0, 0, "paint$1"));
    EXPECT_FALSE(GetExtraVertexField(*lamp, 1, 0, "paint"));
}

TEST_F(MapModelTest, IsBuiltWithTheIntactDataOfItsVertices) {
    auto* prop = m_Map.CreateNode<CMapEntity>("");
    prop->SetGameClassName("light_lamp");
    prop->SetKeyValue("model", "models/sign.kmdl");
    prop->DestroyHelpers();
    KeyValues3 options(KV3BasicType::Table);
    options.SetMemberBool("extra_vertex_data", true);
    prop->AttachHelper(CreateMapHelper({"studio", {}, options}, *prop, MapHelperLevel::ForEditing));
    // Two values for a mesh of three vertices: too short, but each value is usable.
    SetExtraVertexField(*prop, 0, 0, "paint", std::vector<Vector4D>(2, Vector4D(1, 2, 3, 4)));
    SetExtraVertexField(*prop, 0, 0, "damaged", std::vector<Vector4D>(3));
    CDmeVertexData& vertices = *GetExtraVertexData(*prop)->FindStream(0, 0)->m_VertexData;
    // Removes the first index, which leaves two for three vertices. The field no longer says which
    // value belongs to which vertex.
    vertices.GetFieldIndices(vertices.FindField("damaged")).RemoveMultiple(0, 1);
    std::vector<MapEntityRecord_t> records;
    prop->CollectEntityRecords(records);
    ASSERT_TRUE(records.size() == 1 && records[0].vertexData.size() == 1 &&
                records[0].vertexData[0].streams.size() == 1);
    const auto& [name, values] = records[0].vertexData[0].streams[0];
    EXPECT_EQ(name, "paint");
    // The short field is filled up with zeros to three values, while the one with too few indices
    // is left out altogether.
    EXPECT_TRUE(std::ranges::equal(values, std::array{Vector4D(1, 2, 3, 4), Vector4D(1, 2, 3, 4), Vector4D()}));

    // The damaged field is still on the entity, but alone it yields no vertex data at all, not
    // even an empty entry.
    RemoveExtraVertexField(*prop, 0, 0, "paint");
    // Emptied so that at(0) can't be the record of the first collection.
    records.clear();
    prop->CollectEntityRecords(records);
    EXPECT_TRUE(records.at(0).vertexData.empty());
}

TEST_F(MapModelTest, AsABoxItIsAsLargeAsItsChildrenAreNow) {
    CMapNode* child = m_Map.CreateNode<CMapNode>("child", lamp);
    CMapDocRenderer mapRenderer(m_Map);
    CToolViewWorlds view(mapRenderer.GetRenderWorld(), "Test");
    view.camera = ToolView_t::Orthographic({}, {0, 0, -1}, 10, 64, 64);
    // The options are shared by the whole process, so the test sets this back at its end.
    GetEditorOptions().m_View2D.m_bDrawModels = false;
    // The second round shows that the box follows a child that moves after the box was first
    // built.
    for (const float x : {500.0f, 1000.0f}) {
        child->SetOrigin({x, 0, 0});
        m_Map.FrameUpdate();
        mapRenderer.UpdateRenderables();
        std::vector<CSceneObject*> objects;
        mapRenderer.ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
            if (&node == lamp) renderable.CollectObjects(objects);
        });
        AABB_t box;
        // Objects that exist just for picking are left out, since they aren't part of what is
        // seen.
        for (const CSceneObject* object : objects)
            if (!(object->flags & SCENEOBJECT_PICK_ONLY)) box.AddBox(object->bounds);
        EXPECT_EQ(box.m_vMaxBounds.x, x);
        // Falls straight onto the middle of the box's edge at the largest x, as the triangle gives
        // the box y from 0 to 20.
        CHitTestQuery edge(
            Ray_t{.start = {Vector(x, 10, 50)}, .delta = {Vector(0, 0, -100)}, .startOffset = {}, .extents = {}});
        mapRenderer.HitTest(edge);
        EXPECT_FALSE(edge.GetResults().empty()) << "its lines can be clicked";
    }
    GetEditorOptions().m_View2D.m_bDrawModels = true;
}

TEST_F(MapModelTest, PartsOfSmartPropsAreSeenAndHitAtEveryPlace) {
    static const bool isFirst = (RegisterClasses(g_SmartPropClasses), true);
    (void)isFirst;
    // Two elements use the same model, so each place of the prop should give two objects and two
    // hits.
    m_Workspace.Write("content/village/signs.ksmart", SmartPropText(Model("models/sign") + Model("models/sign", 2)));
    // Announces the file by hand, before the prop names it.
    g_pAssetSystem->NotifyPathChanged("c:/content/village/signs.ksmart");
    auto* group = m_Map.CreateNode<CMapNode>("group");
    auto* prop = m_Map.CreateNode<CMapSmartProp>("prop", group);
    prop->SetPropertyValue("smartPropFilename", "signs.ksmart");
    prop->SetOrigin({100, 0, 0});
    for (const float y : {0.0f, 1000.0f}) {
        auto* instance = m_Map.CreateNode<CMapInstance>("instance");
        instance->SetTarget(group);
        instance->SetOrigin({0, y, 0});
        // Tints the second instance alone, so half of the objects have to turn red.
        if (y > 0) instance->SetPropertyValue("tintColor", "255 0 0");
    }
    // Hides the fixture's member of the same name, which is why the scene objects are reached
    // through this->renderer below.
    CMapDocRenderer renderer(m_Map);
    CToolViewWorlds view(renderer.GetRenderWorld(), "Test");
    m_Map.FrameUpdate();
    renderer.UpdateRenderables();

    // The distances change after the objects have been made once, so the update has to reach
    // existing ones too.
    prop->Set(&CMapSmartProp::m_flCullDistance, 500);
    prop->Set(&CMapSmartProp::m_flFadeStartDistance, 300);
    m_Map.FrameUpdate();
    renderer.UpdateRenderables();
    const auto glowsAndIsReflected = [](const CSceneObject* object) {
        // Both bits are required, hence the comparison with the whole mask instead of a test for
        // nonzero.
        constexpr uint64_t kBoth = 1ull << 45 | 1 << 24;
        return (object->flags & kBoth) == kBoth;
    };
    EXPECT_EQ(std::ranges::count_if(this->renderer.GetObjects(SCENEWORLD_TOOLS), glowsAndIsReflected), 4);
    const auto fades = [](const CSceneObject* object) {
        // Distances are held squared here as well: 90000 and 250000.
        return object->fadeStart == 300 * 300 && object->fadeEnd == 500 * 500;
    };
    EXPECT_EQ(std::ranges::count_if(this->renderer.GetObjects(SCENEWORLD_TOOLS), fades), 4);
    const auto isRed = [](const CSceneObject* object) { return object->tint == Color(255, 0, 0, 255); };
    EXPECT_EQ(std::ranges::count_if(this->renderer.GetObjects(SCENEWORLD_TOOLS), isRed), 2) << "as its instance is";

    // One unit into each place. With the prop at x = 100 the ray meets (8, 1) of the model, which
    // is inside the triangle.
    for (const float y : {1.0f, 1001.0f}) {
        CHitTestQuery query(
            Ray_t{.start = {Vector(108, y, 50)}, .delta = {Vector(0, 0, -100)}, .startOffset = {}, .extents = {}},
            HITTEST_ENTER_INSTANCES);
        renderer.HitTest(query);
        ASSERT_EQ(query.GetResults().size(), 2u) << y;
        // With HITTEST_ENTER_INSTANCES the hit belongs to the prop and not to the instance around
        // it. The ids tell the two parts apart, and GetMaterialAtHit gets such a hit back to find
        // the material.
        EXPECT_EQ(query.GetResults()[0].owner, prop);
        EXPECT_NE(query.GetResults()[0].id, query.GetResults()[1].id);
        EXPECT_STREQ(prop->GetMaterialAtHit(query.GetResults()[1]).GetName(), "materials/wood.kmat");
    }
}

TEST_F(MapModelTest, PartsOfSmartPropsShowWhatIsPaintedOnThem) {
    static const bool isFirst = (RegisterClasses(g_SmartPropClasses), true);
    (void)isFirst;
    m_Workspace.Write("content/village/sign.ksmart", SmartPropText(Model("models/sign")));
    g_pAssetSystem->NotifyPathChanged("c:/content/village/sign.ksmart");
    auto* prop = m_Map.CreateNode<CMapSmartProp>("prop");
    prop->SetPropertyValue("smartPropFilename", "sign.ksmart");
    CMapDocRenderer renderer(m_Map);
    CToolViewWorlds view(renderer.GetRenderWorld(), "Test");
    const auto isPainted = [&] {
        // The painted data is assigned straight to the member, so moving the prop is what brings
        // about a new evaluation.
        prop->SetOrigin(prop->GetOrigin() + Vector(1, 0, 0)); // so that it is evaluated
        m_Map.FrameUpdate();
        renderer.UpdateRenderables();
        std::vector<CSceneObject*> objects;
        renderer.ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
            if (&node == prop) renderable.CollectObjects(objects);
        });
        return objects.at(0)->draws.at(0).moreVertices != nullptr;
    };
    // Also evaluates the prop for the first time, which gives it the view and the element path
    // that the assignment below reads.
    EXPECT_FALSE(isPainted());
    const SmartPropVertexStream_t stream{"paint", 0, 0, {Vector4D(1, 0, 0, 1), Vector4D(), Vector4D()}};
    // Paint is kept by element path and then by model name, so it applies to one element of the
    // prop and to this model on it.
    prop->m_ElementVertexData = {
        {prop->GetViews()[0].result.GetInstances()[0].elementPath, {{"models/sign.kmdl", {{stream}}}}}};
    EXPECT_TRUE(isPainted());
    prop->m_ElementVertexData.clear();
    EXPECT_FALSE(isPainted());
}

TEST_F(MapModelTest, AppearsWhenItsFileIsWritten) {
    DescribeProps();
    auto* prop = m_Map.CreateNode<CMapEntity>("");
    prop->ChangeGameClass("prop_doll");
    // Written with a backslash and a capital, unlike the file below, so the two names have to be
    // matched despite slashes and case.
    prop->SetKeyValue("model", "models\\Late.kmdl");
    prop->RebuildHelpers();
    EXPECT_FALSE(prop->FindHelper<CModelHelper>());
    m_Workspace.Write("content/village/models/late.kmdl", ModelWith(""));
    g_pAssetSystem->NotifyPathChanged("c:/content/village/models/late.kmdl");
    // Nothing was called on the prop since the failed attempt: the notice about the file alone
    // makes it build its helper.
    EXPECT_TRUE(prop->FindHelper<CModelHelper>());
}

TEST_F(MapModelTest, PlaysWhatItsEntityWantsOnceItsFileHasIt) {
    const StandInAnimation animation;
    DescribeProps();
    // A pose without triangles that lifts the root bone to z = 7, which makes the playing clip
    // readable as a height.
    m_Workspace.Write("content/village/models/raised.smd",
                      "version 1\nnodes\n0 \"root\" -1\nend\nskeleton\ntime 0\n0 0 0 7 0 0 0\nend\n");
    // Writes the model anew with just these clips and announces it, as an export would.
    const auto exportClips = [&](const std::string& clips) {
        m_Workspace.Write("content/village/models/doll.kmdl",
                          ModelWith("{ _class = \"AnimationList\" children = [ " + clips + " ] }"));
        g_pAssetSystem->NotifyPathChanged("c:/content/village/models/doll.kmdl");
    };
    const std::string lying = R"({ _class = "AnimFile" name = "lying" source_filename = "models/triangle.smd" }, )",
                      raised = R"({ _class = "AnimFile" name = "raised" source_filename = "models/raised.smd" })";
    exportClips(lying);
    auto* prop = m_Map.CreateNode<CMapEntity>("");
    prop->ChangeGameClass("prop_doll");
    prop->SetKeyValue("defaultanim", "raised");
    prop->SetKeyValue("model", "models/doll.kmdl");
    prop->RebuildHelpers();
    // Asks for the instance at each call instead of keeping it, as the model is reloaded between
    // the calls.
    const auto getHeight = [&] {
        auto* model = dynamic_cast<CBaseToolsModelInstance*>(prop->FindHelper<CModelHelper>()->GetInstance());
        return model->GetAttachmentTransform({}, "root")->position.z;
    };
    // The wanted clip isn't in the model yet, so the bone stays at its height of 0.
    EXPECT_EQ(getHeight(), 0);
    exportClips(lying + raised);
    // The key wasn't touched again; the reload has to look for the wanted clip once more.
    EXPECT_EQ(getHeight(), 7);
}

TEST_F(MapModelTest, WhatItCollidesWithIsWhereItsBonesAreAndIsClicked) {
    DescribeProps();
    m_Workspace.Write("content/village/models/ball.kmdl", ModelWith(R"({ _class = "PhysicsShapeList" children = [
        { _class = "PhysicsShapeSphere" parent_bone = "root" radius = 3.0 } ] })"));
    auto* prop = m_Map.CreateNode<CMapEntity>("");
    const auto draw = [&](const char* gameClass) {
        prop->ChangeGameClass(gameClass);
        prop->SetKeyValue("model", "models/ball.kmdl");
        // The loaded description covers prop_doll but not prop_static, so a class that brings no
        // helper gets one here.
        if (!prop->FindHelper<CModelHelper>())
            prop->AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, *prop, MapHelperLevel::ForEditing));
        drawn.Clear();
        CToolRenderContext context({.world = world, .binding = &drawn});
        prop->FindHelper<CModelHelper>()->Render(context);
    };
    // Options count while the objects are drawn, so they are set back right after.
    GetEditorOptions().m_bShowCollisionOnly = true;
    draw("prop_static");
    GetEditorOptions().m_bShowCollisionOnly = false;
    // At x = -2 the ray misses the triangle, which starts at x = 0, but passes through the sphere
    // of radius 3 around the root.
    CHitTestQuery click(
        Ray_t{.start = {Vector(-2, 0, 50)}, .delta = {Vector(0, 0, -100)}, .startOffset = {}, .extents = {}});
    drawn.HitTest(click); // beside its surface
    ASSERT_FALSE(click.GetResults().empty());
    EXPECT_EQ(click.GetResults()[0].owner, static_cast<CMapNode*>(prop));

    GetEditorOptions().m_General.m_bShowCollisionModels = true;
    // The pose is set once the entity is of the class whose description has the PosableSkeleton
    // base.
    prop->ChangeGameClass("prop_doll");
    const MapBone_t posed{"root", {{100, 0, 0}, 1, {}}};
    SetPosedBones(*prop, {&posed, 1});
    draw("prop_doll");
    GetEditorOptions().m_General.m_bShowCollisionModels = false;
    const auto isBall = [](const CSceneObject* object) {
        // With the root moved to x = 100, a sphere of radius 3 starts at 100 - 3 = 97. Half a unit
        // is allowed for the shape that is drawn.
        return (object->bounds.m_vMinBounds - Vector(97, -3, -3)).Length() < 0.5f;
    };
    // The visible surface may be drawn along with the shape, so one matching object is enough.
    EXPECT_TRUE(std::ranges::any_of(world->GetObjects(), isBall));
}
