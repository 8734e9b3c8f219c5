/*
 * Checks smart prop nodes of a map end to end. A typical test writes a definition as a prop file,
 * makes nodes that use it, lets FrameUpdate evaluate them and compares the resulting models and
 * positions as text. Evaluation waits for that frame, so most edits to a node or a file are
 * followed by one before the result is read. The fixture shares one map and one open undo scope
 * among the steps of a test; a test that undoes something closes that scope first and opens its
 * own, so that a single Undo takes back a known step. Others save the map and load it into a
 * second document, to see what survives.
 */
#include "mapdoc/smartprops/smartprop.h"

#include "mapdoc/buildrecords.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/kv3elements.h"
#include "mapdoc/mapbuild/mapnodeprovider.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/mesh/tests/testmaterials.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/resources.h"
#include "mapdoc/smartprops/parameter.h"
#include "mapdoc/smartprops/smartproplocator.h"
#include "mapdoc/smartprops/surroundings.h"
#include "mapdoc/terrain/ground.h"
#include "mapdoc/terrain/terrain.h"
#include "polygonmesh/tests/testmesh.h"
#include "testsmartprop.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST_F(SmartPropTest, IsEvaluatedAfterChangesThatMatter) {
    Write(Children(Model("a") + Model("b", 2)));
    CMapSmartProp* prop = Make();
    // Making the node evaluates nothing yet. The result stays empty until the first FrameUpdate.
    EXPECT_EQ(Places(*prop), "");
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0 0 0;b 0 0 0;");
    prop->SetOrigin({1, 2, 3});
    // Origin and alpha change together before one frame. Both must reach the models that are
    // already loaded, which is why the load count below is still 2 and not 4.
    prop->SetPropertyValue("alpha", "128");
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 1 2 3;b 1 2 3;");
    EXPECT_EQ(loadedModels, 2) << "models are kept";
    const auto& model = static_cast<const TestModel&>(*prop->GetViews()[0].models[0]);
    EXPECT_EQ(model.tint.a, 128);
    EXPECT_EQ(model.origin, Vector(1, 2, 3));
    // The models reach 1, 1 and 4 beyond their origin, so a prop at 1 2 3 ends at 2 3 7. The
    // bounds have to move along with the models.
    EXPECT_EQ(prop->GetWorldBounds().m_vMaxBounds, Vector(2, 3, 7));

    // A changed file is picked up by the next frame without touching the node, and the new model
    // appears where the prop was moved to.
    Write(Children(Model("c")));
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "c 1 2 3;");
    // With procedural updates off, a frame leaves the last result alone: the prop is moved to the
    // origin but its model is still reported at 1 2 3.
    m_Map.SetProceduralUpdatesEnabled(false);
    prop->SetOrigin({});
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "c 1 2 3;");
}

TEST_F(SmartPropTest, LooksAtItsSurroundingsFromEveryPlace) {
    Write(Children(Element("Model",
                           "m_sModelName = \"a.kmdl\" m_nElementID = 1 m_Modifiers = [" +
                               Modifier("Operation_TraceInDirection", "m_flTraceLength = 100") + "]")));
    // The floor is moved by -50 in x and y so that it lies around the origin at height 0. A trace
    // of 100 from the prop at height 20 reaches it, which puts the model at z 0.
    auto* floor = m_Map.CreateNode<CMapMesh>("floor");
    floor->GetPolyMesh() = MakeGrid(100, 100);
    EnsureStandardStreams(floor->GetPolyMesh());
    AssignMaterialToFaces(floor->GetPolyMesh(), floor->GetPolyMesh().GetAllFaces(), "materials/a.kmat");
    floor->SetOrigin({-50, -50, 0});
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    CMapSmartProp* prop = Make(group);
    prop->SetOrigin({0.5f, 0.25f, 20});
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0.5 0.25 0;");
    // Once instances show the group, there is one view for each of them and none for the group's
    // own place: two instances give two places, separated by a bar. Each view traces from where
    // its instance puts the prop, so the one raised by 5 starts at 25 and still ends on the floor
    // at 0.
    CMapInstance* instances[2] = {m_Map.CreateNode<CMapInstance>("1"), m_Map.CreateNode<CMapInstance>("2")};
    for (CMapInstance* instance : instances) instance->SetTarget(group);
    instances[1]->SetOrigin({10, 0, 5});
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 10.5 0.25 0; | a 0.5 0.25 0;");
    // Local bounds are relative to the prop, so they depend on which instance is open. In the
    // first the prop is 20 above the floor and the model hangs at -20; in the second it is 25
    // above and the model is at -25.
    for (CMapInstance* open : instances) {
        m_Map.GetEditScopes().SetScopes({open});
        m_Map.FrameUpdate();
        EXPECT_EQ(prop->GetLocalBounds().m_vMinBounds.z, -20 - open->GetOrigin().z)
            << "as one sees it where it is open";
    }
    m_Map.GetEditScopes().SetScopes({});
    // This instance puts the prop at 20 - 30 = -10, already under the floor. The trace goes down
    // and finds nothing, so the model stays where the trace began.
    instances[1]->SetOrigin({20, 0, -30});
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 20.5 0.25 -10; | a 0.5 0.25 0;") << "below the floor nothing is hit";
    std::vector<MapEntityRecord_t> records;
    prop->CollectEntityRecords(records);
    EXPECT_EQ(records.size(), 2u);
    // Deleting an instance must also remove its view at the next frame, or the prop would still
    // report a model in a place that is no longer shown.
    m_Map.DeleteNode(instances[1]);
    m_Map.FrameUpdate();
    EXPECT_EQ(prop->GetViews().size(), 1u);

    std::vector<CMapSmartProp*> many; // at once
    // Forty props stand at x from 0.5 to 39.5, all above the floor, and are evaluated in a single
    // frame. Each one has to get its own hit at height 0.
    for (int i = 0; i < 40; ++i) {
        many.push_back(Make());
        many.back()->SetOrigin({float(i) + 0.5f, 7.25f, 20});
    }
    m_Map.FrameUpdate();
    for (const CMapSmartProp* other : many)
        EXPECT_EQ(other->GetViews()[0].result.GetInstances()[0].transform.position.z, 0);
}

TEST_F(SmartPropTest, IsNotEvaluatedForEndlessCopies) {
    const CUndoScope undo("Test");
    CMapNode* last = m_Map.CreateNode<CMapGroup>("group");
    Make(last);
    // Each round makes a group with two instances of the group before it, so the number of ways to
    // reach the prop doubles: after 30 rounds it is 2^30, more than a billion. Saving and loading
    // can only finish if neither of them evaluates the prop for each way.
    for (int i = 0; i < 30; ++i) {
        auto* next = m_Map.CreateNode<CMapGroup>("group");
        for (int twice = 0; twice < 2; ++twice) m_Map.CreateNode<CMapInstance>("copy", next)->SetTarget(last);
        last = next;
    }
    ASSERT_TRUE(m_Map.SaveMapFile("maps/copies.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copies.kmap"));
}

// The prop depends on the ground of a terrain, which is itself produced from other nodes. Whether
// the two are made, cloned, shown in a prefab or prepared for a build, the ground has to be there
// before the prop traces, because there is no second frame to correct the result.
TEST_F(SmartPropTest, StandsOnTerrainFromTheFirstFrame) {
    Write(Children(Element("Model",
                           "m_sModelName = \"a.kmdl\" m_nElementID = 1 m_Modifiers = [" +
                               Modifier("Operation_TraceInDirection", "m_flTraceLength = 100") + "]")));
    {
        CMapDoc room;
        ASSERT_TRUE(room.NewMap("maps/room.kmap"));
        auto* terrain = room.CreateNode<CMapTerrain>("terrain");
        terrain->SetScales({64, 64, 16});
        room.CreateNode<CMapTerrainGround>("ground", terrain);
        auto* prop = room.CreateNode<CMapSmartProp>("prop");
        prop->SetPropertyValue("smartPropFilename", "prop.ksmart");
        prop->SetOrigin({1, 1, 20});
        room.FrameUpdate();
        EXPECT_EQ(Places(*prop), "a 1 1 0;") << "made";
        // The order matters: the clones are taken to come back in the order of this array, so
        // copies[1] below is the prop.
        CMapNode* const both[] = {terrain, prop};
        const auto copies = room.CloneObjects(both);
        // Terrain and prop are moved by the same offset. The copied ground is then at height 7 and
        // the copied prop at 27, so the model must land at 101 1 7 and not on the old ground at 0.
        for (CMapNode* copy : copies) copy->SetOrigin(copy->GetOrigin() + Vector(100, 0, 7));
        room.FrameUpdate();
        EXPECT_EQ(Places(*static_cast<CMapSmartProp*>(copies[1])), "a 101 1 7;") << "copied";
        // The copies have to go before the map is saved, since the prefab and the build below
        // expect exactly one prop in it. The block then ends, so that the room is closed before it
        // is used as a prefab.
        room.DeleteNodes(copies);
        ASSERT_TRUE(room.SaveMapFile());
    }
    auto* prefab = m_Map.CreateNode<CMapPrefab>("prefab");
    prefab->SetTargetMapPath("maps/room.kmap");
    // Joins the places of all smart props in a world, so a prop too many shows up as extra text.
    const auto places = [this](const CMapWorld& world) {
        std::string text;
        for (const CMapSmartProp* prop : world.GetAllChildrenOfType<CMapSmartProp>()) text += Places(*prop);
        return text;
    };
    m_Map.FrameUpdate();
    EXPECT_EQ(places(*prefab->GetTargetWorld()), "a 1 1 0;") << "in a prefab";
    ASSERT_TRUE(m_Map.SaveMapFile());
    // No FrameUpdate follows here. Preparing the map for compiling has to evaluate the prop by
    // itself, after the ground it stands on.
    CMapDoc build(MAPDOC_NOT_INTERACTIVE);
    ASSERT_TRUE(build.LoadMapFile("maps/test.kmap") && PrepareMapForCompile(build));
    EXPECT_EQ(places(*build.GetWorld()), "a 1 1 0;") << "built";
}

TEST_F(SmartPropTest, FollowsItsPath) {
    // With a spacing of 8, a path of length 10 has room for models at 0 and 8, and one of length
    // 20 for models at 0, 8 and 16.
    Write(Children(Element("PlaceOnPath", "m_PathName = \"Road\" m_flSpacing = 8 m_Children = [" + Model("a") + "]")));
    CMapSmartProp* prop = Make();
    auto* road = m_Map.CreateNode<CMapPath>("road");
    road->SetInterpolationType(PathInterpolationType_t::Linear);
    road->AddPathNode()->SetOrigin({0, 0, 7});
    CMapPathNode* end = road->AddPathNode();
    end->SetOrigin({0, 10, 7});
    // Asking for the definition is what makes the prop take in its file before any frame has run.
    // It then has one shape reference for the one path name in the file.
    prop->GetDefinition();
    ASSERT_EQ(prop->m_ShapeReferences.Count(), 1);
    IBaseToolAttr* shapes = prop->FindAttribute("shapeReferences");
    // Sets the reference the way a property editor would: array element 0, its table, the member
    // found by name, then the node id as text. The path must be extended by GetMemberPath first,
    // since the members are addressed through it.
    IBaseToolAttr* shape = shapes->AsArray()->GetElement(prop->GetPath(), 0);
    ToolAttrPath path;
    CUtlVector<IBaseToolAttr*> members;
    shape->AsTable()->GetMemberPath(prop->GetPath(), &path);
    shape->AsTable()->GetAttributes(path, members);
    IBaseToolAttr* source = FindToolAttribute(members, "targetNodeID", false);
    EXPECT_TRUE(source->AsValue()->SetValueFromString(path, std::to_string(road->m_nNodeID).c_str()));
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0 0 7;a 0 8 7;");
    // Only a node of the path moves, the prop itself is not touched. It must still be evaluated
    // again, because its result depends on the path.
    end->SetOrigin({0, 20, 7});
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0 0 7;a 0 8 7;a 0 16 7;");
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    // The path moves into a group that an instance shows, while the prop stays outside. The prop
    // then follows the path where the instance shows it, 100 further along x.
    ASSERT_TRUE(group->AddChild(road) && instance->SetTarget(group));
    m_Map.FrameUpdate();
    instance->SetOrigin({100, 0, 0});
    m_Map.FrameUpdate();
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 100 0 7;a 100 8 7;a 100 16 7;") << "where the path is seen";
    // The path goes back to the world before the instance is deleted, so that it is seen at its
    // own place again and can be deleted alone in the next step.
    ASSERT_TRUE(m_Map.GetWorld()->AddChild(road));
    m_Map.DeleteNode(instance);
    // The fixture's scope is closed and a new one holds nothing but the deletion of the path. The
    // Undo below therefore brings back the path and leaves the earlier steps as they are.
    undo.reset();
    undo.emplace("Delete");
    m_Map.DeleteNode(road);
    undo.reset();
    m_Map.FrameUpdate();
    EXPECT_TRUE(Places(*prop).starts_with("a -100 0 0;")) << "along the definition's own path";
    g_pDataModel->Undo();
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0 0 7;a 0 8 7;a 0 16 7;");

    // A file that can't be read must not clear the reference to the path, as there is no telling
    // whether the name is still in it.
    Write("broken");
    m_Map.FrameUpdate();
    EXPECT_EQ(prop->m_ShapeReferences[0].Find(*prop), road) << "the file may come back";
    // The name now differs in case only and keeps its path. The second name is new, so its
    // reference starts out without a target.
    Write(Children(Element("PlaceOnPath", "m_PathName = \"ROAD\"") + Element("PlaceOnPath", "m_PathName = \"Wall\"")));
    m_Map.FrameUpdate();
    EXPECT_EQ(prop->m_ShapeReferences[0].Find(*prop), road);
    EXPECT_EQ(prop->m_ShapeReferences[1].m_nTargetReferenceID, 0u);
}

// The prop is in a group and the slope is not. Seen through the instance it must trace against the
// world around the instance, not around its own place in the group.
TEST_F(SmartPropTest, InAnInstanceItMeetsWhatIsThere) {
    Write(Children(Element("PlaceOnPath", "m_PathName = \"Road\" m_flSpacing = 8 m_Children = [" + Model("a") + "]") +
                   Element("Model",
                           "m_sModelName = \"b.kmdl\" m_nElementID = 9 m_Modifiers = [" +
                               Modifier("Operation_TraceInDirection", "m_flTraceLength = 100") + "]")));
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    auto* slope = m_Map.CreateNode<CMapMesh>("slope"); // 100 along x, 10 up
    slope->GetPolyMesh() = MakeGrid(1, 1);
    EnsureStandardStreams(slope->GetPolyMesh());
    AssignMaterialToFaces(slope->GetPolyMesh(), slope->GetPolyMesh().GetAllFaces(), "materials/a.kmat");
    matrix3x4_t incline;
    // The columns turn the unit grid into a slope that rises by 10 over 100 along x. The prop at x
    // 10 is shown by the instance at 10 + 50 = 60, where the slope is 6 high, hence "b 60 50 6".
    // At the prop's own place it would be 1 high.
    MatrixInitialize(incline, {}, {100, 0, 10}, {0, 100, 0}, {0, 0, 1});
    ApplyTransform(slope->GetPolyMesh(), incline);
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    instance->SetTarget(group);
    instance->SetOrigin({50, 0, 0});
    // Runs with the path outside the group and then inside it. Outside, the path starts at 0 0 7
    // whatever the instance does; inside, it moves with the instance and starts at 50 0 7. Its
    // length of 4 is less than the spacing of 8, so there is one model only.
    for (const bool isPathInGroup : {false, true}) {
        CMapSmartProp* prop = Make(group);
        prop->Set(&CMapSmartProp::m_bConstrainToPrefab, true);
        prop->SetOrigin({10, 50, 50});
        auto* road = m_Map.CreateNode<CMapPath>("road", isPathInGroup ? group : nullptr);
        road->SetInterpolationType(PathInterpolationType_t::Linear);
        road->AddPathNode()->SetOrigin({0, 0, 7});
        road->AddPathNode()->SetOrigin({0, 4, 7});
        prop->GetDefinition();
        // The references are changed in a copy and handed back through SetShapeReferences, so that
        // the prop learns of the change. GetDefinition must come before this, or there would be no
        // entry to fill in yet.
        CUtlVector<CMapNodeReference> shapes = prop->m_ShapeReferences;
        ASSERT_EQ(shapes.Count(), 1);
        shapes[0].SetTarget(road);
        prop->SetShapeReferences(shapes);
        m_Map.FrameUpdate();
        EXPECT_EQ(Places(*prop), isPathInGroup ? "a 50 0 7;b 60 50 6;" : "a 0 0 7;b 60 50 6;");
    }
}

// As in the game, where the instance's colour becomes that of the whole prop.
TEST_F(SmartPropTest, PartsMayReplaceTheColourOfAnInstance) {
    const std::string replace =
        Modifier("Operation_SetTintColor", R"(m_Mode = "REPLACE" m_ColorChoices = [{ m_Color = [10, 20, 30, 255] }])");
    Write(Children(Model("a") + Model("b", 2, "m_Modifiers = [" + replace + "]")));
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    const CMapSmartProp* prop = Make(group);
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    instance->SetTarget(group);
    // The second colour checks that a changed instance colour arrives as well. Part 0 takes on the
    // colour of the instance each time; part 1 replaces it with its own and stays at 10 20 30.
    for (const Color& color : {Color(128, 255, 0, 128), Color(255, 0, 0, 255)}) {
        instance->Set(&CMapInstance::m_TintColor, color);
        m_Map.FrameUpdate();
        ASSERT_EQ(prop->GetViews().size(), 1u);
        const auto getTint = [&](size_t part) {
            return static_cast<const TestModel&>(*prop->GetViews()[0].models[part]).tint;
        };
        EXPECT_EQ(getTint(0), Color(color.r, color.g, color.b, 255)) << "the alpha is the renderer's business";
        EXPECT_EQ(getTint(1), Color(10, 20, 30, 255));
    }
}

TEST_F(SmartPropTest, KeepsItsPathWhenOtherEditsAreUndone) {
    Write(Children(Element("PlaceOnPath", "m_PathName = \"Road\"")));
    CMapSmartProp *prop = Make(), *other = Make();
    const auto* road = m_Map.CreateNode<CMapPath>("road");
    prop->GetDefinition();
    CUtlVector<CMapNodeReference> shapes = prop->m_ShapeReferences;
    ASSERT_EQ(shapes.Count(), 1);
    shapes[0].SetTarget(road);
    prop->SetShapeReferences(shapes);
    // Ends the step that set the path. The move gets a scope of its own, so Undo and Redo cover
    // the move alone and must leave the reference out of it.
    undo.reset();
    {
        const CUndoScope move("Move");
        prop->SetOrigin({1, 2, 3});
    }
    g_pDataModel->Undo();
    EXPECT_EQ(prop->m_ShapeReferences[0].Find(*prop), road);
    g_pDataModel->Redo();
    EXPECT_EQ(prop->m_ShapeReferences[0].Find(*prop), road);

    undo.emplace("Take Over");
    // Copies the whole array of references from one prop to the other through the attribute. The
    // reference must still lead to the path when it is resolved from the other prop.
    EXPECT_TRUE(prop->FindAttribute("shapeReferences")->CopyValue(prop->GetPath(), other->GetPath()));
    ASSERT_EQ(other->m_ShapeReferences.Count(), 1);
    EXPECT_EQ(other->m_ShapeReferences[0].Find(*other), road);
}

// A variable that the file exposes can be read, set, saved and reset like a built-in property of
// the node, and its value feeds the evaluation. Here "Height" is the z component of the model's
// position.
TEST_F(SmartPropTest, ParametersAreAttributes) {
    const std::string exposed = "m_bExposeAsParameter = true m_VariableName = ";
    Write(File("m_Variables = [" +
               Modifier("Variable_Float", exposed + "\"Height\" m_nElementID = 1 m_DefaultValue = 5.0") +
               Modifier("Variable_Color", exposed + "\"Paint\" m_nElementID = 2 m_DefaultValue = [1, 2, 3]") +
               Modifier("Variable_MaterialGroup", exposed + "\"Skin\" m_nElementID = 3 m_sModelName = \"a.kmdl\"") +
               "] m_Children = [" +
               Element("Model",
                       "m_sModelName = \"a.kmdl\" m_nElementID = 9 m_Modifiers = [" +
                           Modifier("Operation_SetPosition",
                                    "m_vPosition = { m_Components = [0, 0, { m_SourceName = \"Height\" }] }") +
                           "]") +
               "]"));
    CMapSmartProp* prop = Make();
    const auto value = [&](const char* name) {
        CUtlString text;
        EXPECT_TRUE(prop->GetPropertyValue(name, text)) << name;
        return text;
    };
    // Names are found regardless of case, and the default 5.0 from the file reads as "5" before
    // anything has been set.
    EXPECT_EQ(value("height"), "5");
    EXPECT_TRUE(prop->SetPropertyValue("Height", "12"));
    EXPECT_TRUE(prop->SetPropertyValue("Paint", "7 8 9"));
    EXPECT_EQ(value("Paint"), "7 8 9");
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0 0 12;");
    CUtlVector<ToolAttrStringChoice_t> choices(1); // of another attribute
    // The choices come from the material groups of the model that the variable names. The list
    // must end up with exactly these two, whatever was in it before, and the first of them is the
    // value while none has been chosen.
    EXPECT_TRUE(prop->FindAttribute("Skin")->AsValue()->GetStringChoices(nullptr, prop->GetPath(), choices));
    ASSERT_EQ(choices.Count(), 2);
    EXPECT_EQ(choices[1].value, "red");
    EXPECT_EQ(value("Skin"), choices[0].value) << "nobody has chosen another";

    SaveText(m_Map, "maps/copy.kmap");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    loaded.FrameUpdate();
    // The loaded map has nodes of its own, so the same prop is looked up by its reference id,
    // which is saved with it. A place at height 12 shows that the value was saved too.
    auto* same = ElementCast<CMapSmartProp>(loaded.GetWorld()->FindNodeByReferenceID(prop->m_nReferenceID));
    ASSERT_TRUE(same);
    EXPECT_EQ(Places(*same), "a 0 0 12;");
    // Resetting drops the chosen 12 and lets the default of the file show through again.
    EXPECT_TRUE(prop->ResetPropertyToDefault("Height"));
    EXPECT_EQ(value("Height"), "5");
}

TEST_F(SmartPropTest, AValueWaitsUntilItsParameterHasItsTypeAgain) {
    // Writes the same parameter, with the same name and number, in another type. The position of
    // the model takes its value from it.
    const auto write = [&](const char* type, const char* defaultValue) {
        Write(
            File("m_Variables = [" +
                 Modifier(std::string("Variable_") + type,
                          std::string(
                              "m_bExposeAsParameter = true m_VariableName = \"P\" m_nElementID = 1 m_DefaultValue = ") +
                              defaultValue) +
                 "] m_Children = [" +
                 Model("a",
                       9,
                       "m_Modifiers = [" + Modifier("Operation_SetPosition", "m_vPosition = { m_SourceName = \"P\" }") +
                           "]") +
                 "]"));
        m_Map.FrameUpdate();
    };
    write("Float", "1.0");
    CMapSmartProp* prop = Make();
    CUtlString value;
    EXPECT_TRUE(prop->SetPropertyValue("P", "7"));
    // The 7 was chosen for a number and is no value for a vector, so the default 1 2 3 is used.
    // The 7 must be kept all the same, because it is expected back once the type is a float again.
    write("Vector3D", "[1, 2, 3]");
    EXPECT_EQ(Places(*prop), "a 1 2 3;");
    EXPECT_TRUE(prop->GetPropertyValue("P", value));
    EXPECT_EQ(value, "1 2 3");
    write("Float", "1.0");
    EXPECT_TRUE(prop->GetPropertyValue("P", value));
    EXPECT_EQ(value, "7");
}

// Parameters that show nothing, with the ids 1, 2 and so on.
std::string Texts(std::initializer_list<const char*> names, const std::string& elements = "") {
    std::string variables;
    int id = 0;
    for (const char* name : names)
        variables +=
            Modifier("Variable_String",
                     "m_bExposeAsParameter = true m_DefaultValue = \"default\" m_nElementID = " + std::to_string(++id) +
                         " m_VariableName = \"" + name + '"');
    return File("m_Variables = [" + variables + "] m_Children = [" + elements + "]");
}
// Puts a space after every value, the last one included, which is why the expected texts end in a
// space. A parameter that doesn't exist fails the test under its name.
std::string GetTexts(CMapNode& prop, std::initializer_list<const char*> names) {
    std::string texts;
    for (const char* name : names) {
        CUtlString value;
        EXPECT_TRUE(prop.GetPropertyValue(name, value)) << name;
        texts += value + ' ';
    }
    return texts;
}

// Values follow a parameter's name when a prop gets another file. In the first file Width is 1 and
// Top is 2; in the sign these numbers belong to Text and Size, which must not inherit "7" and
// "none".
TEST_F(SmartPropTest, AnotherOneInItsPlaceOnlyGetsValuesOfItsOwnNames) {
    Write(Texts({"Width", "Top"}));
    m_Workspace.Write("content/village/sign.ksmart", Texts({"Text", "Size", "Width"}));
    m_Workspace.Write("content/village/flag.ksmart", Texts({"Top"}));
    CMapSmartProp *chosen = Make(), *replaced = Make();
    for (CMapNode* prop : {chosen, replaced}) {
        EXPECT_TRUE(prop->SetPropertyValue("Width", "7"));
        EXPECT_TRUE(prop->SetPropertyValue("Top", "none"));
    }
    // Kept from before any change of file, so that the map text can be edited below as a third way
    // to exchange the file.
    std::string stored = SaveText(m_Map);
    undo.reset();
    {
        const CUndoScope choose("Choose");
        EXPECT_TRUE(chosen->SetPropertyValue("smartPropFilename", "sign.ksmart"));
        EXPECT_EQ(GetTexts(*chosen, {"Text", "Size"}), "default default ");
        // The flag has only Top, with the number 1 that Width had before. It still gets "none",
        // the value of its own name.
        EXPECT_TRUE(chosen->SetPropertyValue("smartPropFilename", "flag.ksmart"));
        EXPECT_EQ(GetTexts(*chosen, {"Top"}), "none ");
        EXPECT_TRUE(chosen->SetPropertyValue("smartPropFilename", "prop.ksmart"));
        EXPECT_EQ(GetTexts(*chosen, {"Width", "Top"}), "7 none ") << "the user has only looked at the others";
        EXPECT_TRUE(chosen->SetPropertyValue("smartPropFilename", "sign.ksmart"));
    }
    const auto replace = [](CMapNode& prop, const char* name) {
        // Without undo the replacement leaves no step behind, so the Undo below still takes back
        // "Choose".
        const CDisableUndo disableUndo;
        CMapResourceReplacementTable table;
        table.AddReplacement("prop.ksmart", name);
        prop.ProcessResources(table);
    };
    replace(*replaced, "sign.ksmart");
    // Overwrites the four letters "prop" with "sign" wherever the file name occurs. The search
    // goes on from the same position, which no longer matches, so the loop gets ahead and ends.
    for (size_t at = 0; (at = stored.find("prop.ksmart", at)) != stored.npos;) stored.replace(at, 4, "sign");
    m_Workspace.Write("content/village/maps/replaced.kmap", stored);
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/replaced.kmap"));
    // Three ways lead to the same file: choosing it as a property, replacing a resource, and
    // loading a map whose text names it. All must keep Width, although its number changes from 1
    // to 3.
    for (CMapNode* prop : {static_cast<CMapNode*>(chosen),
                           static_cast<CMapNode*>(replaced),
                           loaded.GetWorld()->FindNodeByReferenceID(chosen->m_nReferenceID)})
        EXPECT_EQ(GetTexts(*prop, {"Text", "Size", "Width"}), "default default 7 ");
    g_pDataModel->Undo();
    EXPECT_EQ(GetTexts(*chosen, {"Width", "Top"}), "7 none ");

    // Width has the number 1 in both files and keeps its 7. Text has the number 2 that Top had,
    // but not its name, so it must start with the default and not with "none".
    m_Workspace.Write("content/village/post.ksmart", Texts({"Width", "Text"}));
    replace(*chosen, "post.ksmart");
    EXPECT_EQ(GetTexts(*chosen, {"Width", "Text"}), "7 default ") << "one name and its number are the same";
}

TEST_F(SmartPropTest, WhatIsTakenOutOfItsFileComesBackWithIt) {
    const std::string whole = Texts({"Width", "Top"}, Element("PlaceOnPath", "m_PathName = \"Road\""));
    const std::string part = Texts({"Width"});
    // Each change of the file is followed by a frame, so the prop really meets every state of it
    // and doesn't just see the last one.
    const auto write = [&](const std::string& text) {
        Write(text);
        m_Map.FrameUpdate();
    };
    const auto* road = m_Map.CreateNode<CMapPath>("road");
    write(whole);
    CMapSmartProp* prop = Make();
    m_Map.FrameUpdate();
    // The file loses a parameter and a path, the map is saved, and both come back. Nothing was
    // chosen for them, so their return is no edit and must not mark the map as changed.
    write(part);
    SaveText(m_Map);
    write(whole);
    EXPECT_FALSE(m_Map.HasUnsavedChanges()) << "nobody has chosen anything";
    EXPECT_TRUE(prop->SetPropertyValue("Top", "none"));
    CUtlVector<CMapNodeReference> shapes = prop->m_ShapeReferences;
    ASSERT_EQ(shapes.Count(), 1);
    shapes[0].SetTarget(road);
    prop->SetShapeReferences(shapes);
    // Checks that the chosen value and the path are back. The path is resolved from the given prop
    // and only has to exist, since in a loaded copy it is another object than the one made above.
    const auto expectAll = [&](CMapSmartProp& of, const char* when) {
        EXPECT_EQ(GetTexts(of, {"Width", "Top"}), "default none ") << when;
        ASSERT_EQ(of.m_ShapeReferences.Count(), 1) << when;
        EXPECT_TRUE(of.m_ShapeReferences[0].Find(of)) << when;
    };
    SaveText(m_Map);
    write(part);
    // While the file lacks the parameter, the prop has no such attribute. The value is kept aside
    // and not shown.
    EXPECT_FALSE(prop->FindAttribute("Top"));
    write(whole);
    expectAll(*prop, "at once");
    EXPECT_FALSE(m_Map.HasUnsavedChanges());

    // The map is saved while the parameter and the path are out of the file. What waits for them
    // has to be written too, or a map loaded later could not restore it.
    write(part);
    SaveText(m_Map, "maps/part.kmap");
    write(whole);
    expectAll(*prop, "after the map was saved without it");
    EXPECT_FALSE(m_Map.HasUnsavedChanges());
    {
        CMapDoc loaded;
        ASSERT_TRUE(loaded.LoadMapFile("maps/part.kmap"));
        expectAll(*loaded.GetWorld()->GetAllChildrenOfType<CMapSmartProp>()[0], "on another day");
    }

    // Two changes in a row: the parameter is gone first, then the file can't be read at all. The
    // second must not discard what has been waiting since the first.
    write(part);
    write("broken");
    SaveText(m_Map, "maps/copy.kmap");
    write(whole);
    expectAll(*prop, "after the file was broken");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    loaded.FrameUpdate();
    expectAll(*loaded.GetWorld()->GetAllChildrenOfType<CMapSmartProp>()[0], "in a map that was saved meanwhile");

    write(part);
    CMapDoc town;
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    auto* room = town.CreateNode<CMapPrefab>("room");
    room->SetTargetMapPath("maps/test.kmap");
    town.FrameUpdate();
    write(whole);
    // The town is a document of its own, and write only runs a frame of m_Map, so it needs its own
    // frame after each change.
    town.FrameUpdate();
    expectAll(*prop, "after others got a copy of the map");
    expectAll(*room->GetTargetRoot()->m_World->GetAllChildrenOfType<CMapSmartProp>()[0], "in the copy");
}

// The old file is unreadable when the new name is put in, and the moved file has no Top at first.
// The value "none" must survive both and show up once the moved file has Top.
TEST_F(SmartPropTest, WhatWaitsComesAlongWhenItsFileIsMoved) {
    const auto write = [&](const char* file, const std::string& text) {
        m_Workspace.Write(std::string("content/village/") + file, text);
        // The asset system has to be told of the change, otherwise the prop would go on with the
        // contents it knows.
        g_pAssetSystem->NotifyPathChanged((std::string("c:/content/village/") + file).c_str());
        m_Map.FrameUpdate();
    };
    write("prop.ksmart", Texts({"Width", "Top"}));
    CMapSmartProp* prop = Make();
    EXPECT_TRUE(prop->SetPropertyValue("Top", "none"));
    write("prop.ksmart", "broken"); // or it is gone already
    write("moved.ksmart", Texts({"Width"}));
    CMapResourceReplacementTable table;
    table.AddReplacement("prop.ksmart", "moved.ksmart");
    prop->ProcessResources(table);
    m_Map.FrameUpdate();
    write("moved.ksmart", Texts({"Width", "Top"}));
    EXPECT_EQ(GetTexts(*prop, {"Width", "Top"}), "default none ");
}

TEST_F(SmartPropTest, ABoundParameterComesBackWithWhatTheMapsVariableHasBecome) {
    const auto write = [&](std::initializer_list<const char*> names) {
        Write(Texts(names));
        m_Map.FrameUpdate();
    };
    write({"Width", "Top"});
    CMapSmartProp* prop = Make();
    CMapVariableSet& variables = *m_Map.GetRootElement()->m_Variables;
    variables.AddVariable("roof", "string", "tiles");
    prop->BindVariable("Top", "roof");
    // The prefab reads the map from disk, so it has to be saved with the variable and the binding
    // in it before the town refers to it.
    ASSERT_TRUE(m_Map.SaveMapFile());
    CMapDoc town;
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    auto* room = town.CreateNode<CMapPrefab>("room");
    room->SetTargetMapPath("maps/test.kmap");
    EXPECT_TRUE(room->SetPropertyValue("roof", "straw"));
    // Looks the prop up anew at every call, so no pointer is held while the world of the prefab
    // may change.
    const auto inTown = [&]() -> CMapSmartProp& {
        return *room->GetTargetRoot()->m_World->GetAllChildrenOfType<CMapSmartProp>()[0];
    };
    EXPECT_EQ(GetTexts(*prop, {"Top"}), "tiles ");
    EXPECT_EQ(GetTexts(inTown(), {"Top"}), "straw ");

    // The variable changes in both documents while the parameter bound to it is out of the file.
    // When it returns it must show "slate" and "reed", so what waits is the binding and not the
    // last value, "tiles" or "straw".
    write({"Width"});
    town.FrameUpdate();
    variables.SetVariableValue("roof", "slate");
    EXPECT_TRUE(room->SetPropertyValue("roof", "reed"));
    write({"Width", "Top"});
    EXPECT_EQ(GetTexts(*prop, {"Top"}), "slate ");
    EXPECT_EQ(GetTexts(inTown(), {"Top"}), "reed ");
}

TEST_F(SmartPropTest, UndoKeepsToTheNewestDefinition) {
    const auto write = [&](const char* lastParameter) {
        std::string variables, elements;
        // Counts in characters from '1' up to the given digit: write("3") gives P1 to P3 and Path1
        // to Path3, with the numbers 1 to 3. This works for a single digit only.
        for (int i = '1'; i <= *lastParameter; ++i) {
            const std::string number(1, char(i));
            variables +=
                Modifier("Variable_Float",
                         "m_bExposeAsParameter = true m_VariableName = \"P" + number + "\" m_nElementID = " + number);
            elements += Element("PlaceOnPath", "m_PathName = \"Path" + number + "\"");
        }
        Write(File("m_Variables = [" + variables + "] m_Children = [" + elements + "]"));
    };
    write("1");
    CMapSmartProp* prop = Make();
    m_Map.FrameUpdate();
    undo.reset();
    {
        const CUndoScope set("Set");
        EXPECT_TRUE(prop->SetPropertyValue("P1", "5"));
    }
    // The step to be undone was recorded when the file had one path and one parameter. Undoing it
    // must not bring back that shape: the prop has to keep two references, and P2 has to accept a
    // value.
    write("2");
    m_Map.FrameUpdate();
    g_pDataModel->Undo();
    EXPECT_EQ(prop->m_ShapeReferences.Count(), 2);
    undo.emplace("Set");
    EXPECT_TRUE(prop->SetPropertyValue("P2", "7"));
    undo.reset();
    {
        const CUndoScope remove("Delete");
        m_Map.DeleteNode(prop);
    }
    // The file changes while the prop is deleted, so the prop isn't there to notice. When Undo
    // brings it back it must catch up with the third parameter, without a frame in between.
    write("3");
    g_pDataModel->Undo();
    undo.emplace("Set");
    EXPECT_TRUE(prop->SetPropertyValue("P3", "7")) << "it was deleted when the file changed";
}

TEST_F(SmartPropTest, KeepsWhatWasChosenForAFileThatIsMissing) {
    // Changes only the inner file. The outer one, which includes it as element 3, stays the same
    // throughout.
    const auto writeInner = [&](const std::string& text) {
        m_Workspace.Write("content/village/inner.ksmart", text);
        g_pAssetSystem->NotifyPathChanged("c:/content/village/inner.ksmart");
    };
    const std::string inner =
        Children(Element("Model",
                         "m_sModelName = \"a.kmdl\" m_nElementID = 1 m_Modifiers = [" +
                             Modifier("Operation_CreateLocator", "m_LocatorName = \"Handle\"") + "]"));
    writeInner(inner);
    Write(Children(Element("SmartProp", "m_nElementID = 3 m_sSmartProp = \"inner.ksmart\"")));
    CMapSmartProp* prop = Make();
    m_Map.FrameUpdate();
    prop->GetAllChildrenOfType<CMapSmartPropLocator>()[0]->SetOrigin({70, 0, 0});
    // An element is addressed by the numbers on the way to it: element 3 of the outer file, then
    // element 1 of the inner one. Such paths lead nowhere while the inner file is unreadable, and
    // that is when the data has to be kept.
    prop->m_ElementVertexData = {{{3, 1}, {{"a.kmdl", {}}}}};
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 70 0 0;");

    writeInner("broken");
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "");
    // Saved while nothing can be shown. Both the vertex data and the moved locator must still go
    // into the map, so that the model is at 70 again when the copy is loaded with a readable file.
    EXPECT_THAT(SaveText(m_Map, "maps/copy.kmap"), HasSubstr("a.kmdl"));
    writeInner(inner);
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    loaded.FrameUpdate();
    EXPECT_EQ(Places(*loaded.GetWorld()->GetAllChildrenOfType<CMapSmartProp>()[0]), "a 70 0 0;");
}

TEST_F(SmartPropTest, NodesAreMarkedWithValues) {
    Write(File("m_Variables = [" +
               Modifier("Variable_Float", "m_VariableName = \"Height\" m_nElementID = 1 m_DefaultValue = 5.0") +
               "] m_Children = [" +
               Element("Model",
                       "m_sModelName = \"a.kmdl\" m_nElementID = 9 m_Modifiers = [" +
                           Modifier("Operation_SetPosition",
                                    "m_vPosition = { m_Components = [0, 0, { m_SourceName = \"Height\" }] }") +
                           "]") +
               "]"));
    auto* group = m_Map.CreateNode<CMapNode>("group");
    // Stores the markup in the node's data as it would be found in a map file. PostLoadFromFile
    // then lets the group take it in, as after loading.
    StoreKV3ToAttribute(ParseKV3("{ markupAttributes = { m_Attributes = [{ m_Name = \"Height\" m_DataType = \"FLOAT\" "
                                 "m_Data = 3.0 }] } }"),
                        "nodeData",
                        *group);
    group->PostLoadFromFile();
    CMapSmartProp *outside = Make(), *inside = Make(group);
    // Runs a frame before reading, so each expectation below also checks that the change before it
    // led to a new evaluation.
    const auto places = [&] {
        m_Map.FrameUpdate();
        return Places(*outside) + Places(*inside);
    };
    EXPECT_EQ(places(), "a 0 0 5;a 0 0 3;");
    // The attributes are changed in a copy and set again as a whole. The value of the group wins
    // over the default 5 for the prop inside it and has no effect on the one outside.
    CMarkupAttributes marks = GetMarkupAttributes(*group);
    KeyValues3 height;
    height.SetDouble(4);
    marks.SetAttribute("Height", SmartPropDataType_t::FLOAT, height);
    SetMarkupAttributes(*group, marks);
    EXPECT_EQ(places(), "a 0 0 5;a 0 0 4;");
    // Moving a prop into the group is enough for it to pick up the 4. When the marks are cleared,
    // both return to the default of the file.
    group->AddChild(outside);
    EXPECT_EQ(places(), "a 0 0 4;a 0 0 4;");
    SetMarkupAttributes(*group, {});
    EXPECT_EQ(places(), "a 0 0 5;a 0 0 5;");
}

TEST_F(SmartPropTest, ComesBackWithAGroupThatAnInstanceShows) {
    Write(Children(Model("a")));
    CMapSmartProp* prop = Make();
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    group->AddChild(prop);
    m_Map.CreateNode<CMapInstance>("instance")->SetTarget(group);
    m_Map.FrameUpdate();
    const std::string places = Places(*prop);
    undo.reset();
    {
        const CUndoScope remove("Delete");
        m_Map.DeleteNode(group);
    }
    // This frame runs while the group is deleted, so the map has dealt with its absence before
    // Undo brings it back. The prop must then be shown through the instance just as before.
    m_Map.FrameUpdate();
    g_pDataModel->Undo();
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), places);
}

TEST_F(SmartPropTest, CommandsChooseOtherParts) {
    const auto choice = [](const char* name, int id) { return Model(name, id); };
    Write(Children(Element("PickOne",
                           "m_nElementID = 9 m_SelectionMode = \"FIRST\" m_Children = [" + choice("a", 2) +
                               choice("b", 3) + "]")));
    CMapSmartProp* prop = Make();
    m_Map.FrameUpdate();
    EXPECT_THAT(Places(*prop), HasSubstr("a 0 0 0;"));
    prop->SetSelectionState(1);
    // A ray along x at height 1, from -50 to 150, passes through the model at the origin. The hit
    // tells which element is meant, and its assets are listed from the model to the prop's file.
    CHitTestQuery query({.start = {{-50, 0, 1}}, .delta = {{200, 0, 0}}, .startOffset = {}, .extents = {}});
    HitTestTree(*m_Map.GetWorld(), query);
    ASSERT_FALSE(query.GetResults().empty());
    EXPECT_EQ(query.GetResults()[0].owner, prop);
    EXPECT_THAT(prop->GetAssetNamesAtHit(query.GetResults()[0]), ElementsAre("a.kmdl", "prop.ksmart"));
    // Commands act on the hovered element, so it has to be set before Next. With the mode FIRST
    // the choice starts at "a", and Next moves it on to "b".
    prop->SetHoveredElement(query.GetResults()[0]);
    prop->ExecuteCommand(SmartPropCommand_t::Next);
    m_Map.FrameUpdate();
    EXPECT_THAT(Places(*prop), HasSubstr("b 0 0 0;"));

    undo.reset();
    {
        const CUndoScope next("Next");
        prop->ExecuteCommand(SmartPropCommand_t::Next);
    }
    // The second Next is taken back before any frame has evaluated it. The frame after that must
    // show the choice from before, "b".
    g_pDataModel->Undo(); // before the next frame
    m_Map.FrameUpdate();
    EXPECT_THAT(Places(*prop), HasSubstr("b 0 0 0;"));
    undo.emplace("Reset");
    // An empty path stands for no single element, and Reset then clears the choices made in the
    // prop, which brings back "a".
    prop->SetHoveredElement(SmartPropElementPath_t());
    prop->ExecuteCommand(SmartPropCommand_t::Reset);
    m_Map.FrameUpdate();
    EXPECT_THAT(Places(*prop), HasSubstr("a 0 0 0;"));
}

TEST_F(SmartPropTest, CopiesDifferAndCanBeRerolled) {
    Write(Children(Element(
        "Model",
        "m_sModelName = \"a.kmdl\" m_nElementID = 1 m_Modifiers = [" +
            Modifier("Operation_RandomOffset", "m_vRandomPositionMin = [0, 0, 0] m_vRandomPositionMax = [1000, 0, 0]") +
            "]")));
    std::set<std::string> looks;
    CMapSmartProp* prop = nullptr;
    // All ten have the same file and the same origin. Ten different places therefore mean that
    // each prop draws its own random offset. The pointer keeps the last one made.
    for (int i = 0; i < 10; ++i) prop = Make();
    m_Map.FrameUpdate();
    for (const auto* copy : m_Map.GetWorld()->GetAllChildrenOfType<CMapSmartProp>()) looks.insert(Places(*copy));
    EXPECT_EQ(looks.size(), 10u);

    undo.reset();
    const std::string first = Places(*prop);
    std::vector<std::string> rolls{first};
    // Each reroll is an undo step of its own. With the first look, rolls holds six entries, so
    // after five rerolls Undo leads to rolls[4] and Redo to rolls[5].
    for (int i = 0; i < 5; ++i) {
        {
            const CUndoScope reroll("Reroll");
            prop->ExecuteCommand(SmartPropCommand_t::Reroll);
        }
        m_Map.FrameUpdate();
        rolls.push_back(Places(*prop));
    }
    EXPECT_EQ(std::set(rolls.begin(), rolls.end()).size(), 6u);
    g_pDataModel->Undo();
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), rolls[4]);
    g_pDataModel->Redo();
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), rolls[5]);
    undo.emplace("Test");
    // Reset leads back to the look the prop had before any reroll, not to a new random one.
    prop->ExecuteCommand(SmartPropCommand_t::Reset);
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), first);
}

TEST_F(SmartPropTest, StandsInTheGameWhereThePrefabOfAPrefabShowsIt) {
    Write(Children(Element(
        "Model",
        "m_sModelName = \"a.kmdl\" m_nElementID = 1 m_Modifiers = [" +
            Modifier("Operation_RandomOffset", "m_vRandomPositionMin = [0, 0, 0] m_vRandomPositionMax = [1000, 0, 0]") +
            "]")));
    Make();
    Make();
    const char* const paths[] = {"maps/room.kmap", "maps/house.kmap", "maps/town.kmap"};
    ASSERT_TRUE(m_Map.SaveMapFile(paths[0]));
    for (int i = 1; i < 3; ++i) {
        CMapDoc map;
        ASSERT_TRUE(map.NewMap(paths[i]));
        // Two props in the room, two rooms in a house and two houses in the town make 2 * 2 * 2 =
        // 8 props, each with a random offset.
        for (int count = 0; count < 2; ++count) map.CreateNode<CMapPrefab>("prefab")->SetTargetMapPath(paths[i - 1]);
        ASSERT_TRUE(map.SaveMapFile());
    }
    // One set for the map as it is edited and one for the build, indexed by isBuilt. Being
    // multisets they also count equal looks, so a prop that is missing or doubled makes them
    // differ.
    std::multiset<std::string> looks[2];
    for (const bool isBuilt : {false, true}) {
        CMapDoc town(MAPDOC_NOT_INTERACTIVE);
        ASSERT_TRUE(town.LoadMapFile(paths[2]));
        if (isBuilt) {
            ASSERT_TRUE(PrepareMapForCompile(town));
        }
        town.FrameUpdate();
        // Goes through every world and skips the worlds nested in it. Otherwise a prop in an inner
        // prefab would be counted again for each world around it.
        for (const CMapWorld* world : town.GetAllWorlds())
            for (const auto* prop : world->GetAllChildrenOfType<CMapSmartProp>(MAPWALK_SKIP_WORLDS))
                looks[isBuilt].insert(Places(*prop));
    }
    EXPECT_EQ(looks[0].size(), 8u);
    EXPECT_EQ(looks[0], looks[1]);
}

TEST_F(SmartPropTest, SurfacesCanBeAllowed) {
    TestMaterials host;
    host.materials["materials/a.kmat"].texts[CUtlStringToken("PhysicsSurfaceProperties")] = "wood";
    auto* floor = m_Map.CreateNode<CMapMesh>("floor");
    floor->GetPolyMesh() = MakeGrid(100, 100);
    EnsureStandardStreams(floor->GetPolyMesh());
    AssignMaterialToFaces(floor->GetPolyMesh(), floor->GetPolyMesh().GetAllFaces(), "materials/a.kmat");
    floor->SetOrigin({-50, -50, 0});
    const auto onlyOn = [](const char* name, const char* surface, int id) {
        return Element("Model",
                       std::string("m_sModelName = \"") + name + ".kmdl\" m_nElementID = " + std::to_string(id) +
                           " m_Modifiers = [" +
                           Modifier("Filter_SurfaceProperties",
                                    std::string("m_AllowedSurfaceProperties = [\"") + surface + "\"]") +
                           "]");
    };
    // Both models stand at the same place above a floor of wood, so only the one that allows wood
    // remains. Its height is still 20, as the filter decides whether it appears but doesn't move
    // it.
    Write(Children(onlyOn("a", "wood", 1) + onlyOn("b", "metal", 2)));
    CMapSmartProp* prop = Make();
    prop->SetOrigin({0.5f, 0.25f, 20});
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0.5 0.25 20;");

    // The materials are a local of this test and are destroyed before the fixture's map. The undo
    // history may still hold nodes that use them, so it is wiped as well, and a new map takes the
    // place of the old one.
    undo.reset(); // the host's materials go before the map does
    g_pDataModel->WipeUndo();
    EXPECT_TRUE(m_Map.NewMap("maps/empty.kmap"));
}

TEST_F(SmartPropTest, TheBuildGetsStaticProps) {
    Write(Children(Model("a", 1) + Model("b", 2)));
    CMapSmartProp* prop = Make();
    prop->m_nRenderAlpha = 128;
    prop->m_nPropCollisionMode = SmartPropCollision_t::NotSolid;
    SmartPropVertexStream_t stream;
    stream.m_Name = "Paint";
    stream.m_Data = {{1, 2, 3, 4}};
    SmartPropModelVertexData_t a{"a.kmdl", {{stream}}}, gone{"gone.kmdl", {{stream}}};
    // Element 1 has data for a model it uses and for one it doesn't; element 7 isn't in the file.
    // Before the first evaluation all of it is saved, afterwards the data for the unused model is
    // left out.
    prop->m_ElementVertexData = {{{1}, {a, gone}}, {{7}, {a}}};
    EXPECT_THAT(SaveText(m_Map), HasSubstr("gone.kmdl")) << "nothing is known yet of what is used";
    m_Map.FrameUpdate();
    std::vector<MapEntityRecord_t> records;
    prop->CollectEntityRecords(records);
    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(records[0].className, "prop_static");
    EXPECT_EQ(records[0].model, "a.kmdl");
    EXPECT_STREQ(records[0].keyValues.GetMemberString("rendercolor"), "255 255 255");
    EXPECT_EQ(records[0].keyValues.GetMemberInt("renderamt"), 128);
    // The default of -1 tells a missing key from the 0 that is expected for a prop that isn't
    // solid.
    EXPECT_EQ(records[0].keyValues.GetMemberInt("solid", -1), 0);
    EXPECT_EQ(records[0].keyValues.FindMember("visoccluder")->GetType(), KV3BasicType::Bool);
    EXPECT_FALSE(records[0].keyValues.FindMember("fademaxdist"));
    // Only the stream for element 1 with the model "a.kmdl" reaches the build. Element 2 has no
    // vertex data, so its record comes without any.
    ASSERT_EQ(records[0].vertexData.size(), 1u);
    EXPECT_EQ(records[0].vertexData[0].streams[0].values[0].w, 4);
    EXPECT_TRUE(records[1].vertexData.empty());
    const std::string saved = SaveText(m_Map);
    EXPECT_THAT(saved, HasSubstr("Paint"));
    EXPECT_THAT(saved, testing::Not(HasSubstr("gone.kmdl")));
}

TEST_F(SmartPropTest, ResourcesCanMove) {
    Write(Children(Model("a")));
    CMapSmartProp* prop = Make();
    prop->m_ElementVertexData = {{{1}, {{"a.kmdl", {}}}}};
    CMapResourceRegistrationTable used;
    // Only the file of the prop is registered here, even though the vertex data already names a
    // model. The second table, made with true and used after a frame, gets the model as well.
    prop->ProcessResources(used);
    ASSERT_EQ(used.GetResources().size(), 1u);
    EXPECT_STREQ(used.GetResources()[0].name.Get(), "prop.ksmart");
    m_Map.FrameUpdate();
    CMapResourceRegistrationTable all(true);
    prop->ProcessResources(all);
    ASSERT_EQ(all.GetResources().size(), 2u);
    EXPECT_STREQ(all.GetResources()[1].name.Get(), "a.kmdl");
    CMapResourceReplacementTable moved;
    // Both the file and the model are renamed in one pass. The vertex data is tied to the model by
    // name, so it has to be renamed too, or it would no longer match the model it belongs to.
    moved.AddReplacement("prop.ksmart", "props/lamp.ksmart");
    moved.AddReplacement("a.kmdl", "props/a.kmdl");
    prop->ProcessResources(moved);
    EXPECT_STREQ(prop->m_SmartPropFilename.Get(), "props/lamp.ksmart");
    EXPECT_EQ(prop->m_ElementVertexData[0].m_Models[0].m_ModelName, "props/a.kmdl") << "what was painted stays";
}

} // namespace
