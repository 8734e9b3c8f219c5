/*
 * Runs the physics preview on small maps built in code and compares where props come to rest with
 * heights worked out from the sizes of their shapes. A test fills the map through the fixture,
 * creates the simulation on it, starts it for the whole map or for a list of nodes, and lets time
 * pass through the map's own frame updates, then reads the nodes back. Tests that step back
 * through undo close their undo scope before the simulation starts, so that the building, the
 * edits and the falls are separate steps. The others keep one scope open to the end.
 */
#include "mapdoc/physicspreview/simulation.h"

#include "fgdlib/parser.h"
#include "iface/assetsystem.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/entitymodels/posedbones.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/markers/physicspin.h"
#include "mapdoc/mesh/meshcorners.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/rendering/modelinstance/modelfactory.h"
#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/terrain/detail.h"
#include "mapdoc/terrain/ground.h"
#include "mapdoc/terrain/terrain.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/tilegrid/treltilegrid.h"
#include "mapdoc/tiles/tests/testtileset.h"
#include "mapdoc/tiles/tile.h"
#include "modeldoc/tests/testdocument.h"
#include "morv0_perproject/schemainstall.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"
#include "smartprops/tests/testprop.h"
#include "standin_render/animation/animation.h"
#include "standin_render/materials.h"
#include "standin_render/models/models.h"
#include "standin_render/renderer.h"
#include "toolmodels/modelinstance.h"
#include "toolrender/meshes/samples.h"
#include "toolrender/rendercontext.h"

extern const ClassList g_ModelLoadClasses;

namespace {

struct SimulationTest : MapDocTest {
    SimulationTest() {
        // The element classes and the game data are global, so they are set up once in the
        // process, by the first fixture that is built. The result is kept: if the FGD fails to
        // load, the check below fails in each test and not just in the first.
        static const bool isFirst = [this] {
            g_pDataModel->AddElementClasses(g_MovieObjectClasses);
            // Tests rely on these defaults. A prop_static is solid unless its key says otherwise,
            // a pipe collides and has a radius of 10, and only prop_ragdoll derives from
            // PosableSkeleton, which sets it apart from prop_static.
            m_Workspace.Write("game/village/props.fgd", R"(
                @BaseClass = PosableSkeleton []
                @PointClass studio() metadata { static_prop = 1 } = prop_static : "Prop" [ model(studio) : "Model" solid(integer) : "Solid" : 6 ]
                @PointClass base(PosableSkeleton) studio() = prop_ragdoll : "Ragdoll" [ model(studio) : "Model" ]
                @PointClass = path_node_generic : "Node" [ radius_scale(float) : "Scale" : "1" ]
                @PointClass = pipe : "Pipe" [ radius(float) : "Radius" : "10"  static_collision(boolean) : "Solid" : 1 ])");
            FGDErrors_t errors;
            const CUtlString files[] = {"props.fgd"};
            return LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors);
        }();
        EXPECT_TRUE(isFirst);
        const SchemaLibrary library[] = {{"modelloadlib", &g_ModelLoadClasses}};
        RegisterAllSchemaData(*g_pSchemaSystem, library);
        if (!IsModelDocLibInitialized()) InitModelDocLib();
        m_Workspace.Write("content/village/materials/wood.kmat", "\"Layer0\" { }");
        // The box is 40 on each side and its centre is 20 above the origin, so a crate's origin
        // lies in the middle of its underside. An upright crate therefore has the z of whatever it
        // rests on, and its top is 40 higher. The expected heights below build on this.
        m_Workspace.Write("content/village/models/crate.kmdl", ModelText(R"({ _class = "PhysicsShapeList" children = [
            { _class = "PhysicsShapeBox" dimensions = [ 40.0, 40.0, 40.0 ] origin = [ 0.0, 0.0, 20.0 ] } ] })"));
    }
    ~SimulationTest() override { simulation = nullptr; }

    // Every prop gets the node name "prop", by which tests find it again in a map they have
    // loaded. With several props in a map, a test has to rename the one it looks for. The type has
    // to be a class from the game data above.
    CMapEntity* AddProp(const Vector& place, const char* model = "models/crate.kmdl",
                        const char* type = "prop_static") {
        auto* prop = m_Map.CreateNode<CMapEntity>("prop");
        prop->SetGameClassName(type);
        prop->SetKeyValue("model", model);
        prop->SetOrigin(place);
        return prop;
    }
    CMapMesh* AddFloor(float height = 0) {
        auto* node = m_Map.CreateNode<CMapMesh>("floor");
        CTolmerPolyMesh& mesh = node->GetPolyMesh();
        // Covers the whole rebuilding of the mesh, from the new grid to the marking of its faces,
        // as one change.
        const CPolygonMeshChangeGuard change(mesh, "Make");
        mesh = MakeGrid(1, 1);
        matrix3x4_t size;
        SetScaleMatrix(2000, 2000, 1, size);
        // Set after the scale, so it moves the scaled grid: by half of its 2000 units in X and Y,
        // which puts the middle of the floor at the node's origin.
        size.SetColumn(3, {-1000, -1000, 0});
        TransformGeometry(mesh, size);
        EnsureStandardStreams(mesh);
        AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/wood.kmat");
        // The assignment above replaced the whole mesh, so each face counts as new.
        mesh.MarkAllFacesChanged(MESH_FACE_ADDED);
        // The height is in the node and not in the vertices, which stay at z 0. A test can thus
        // lower the floor by moving its node.
        node->SetOrigin({0, 0, height});
        return node;
    }
    // Of four bones along X. The first may hold it.
    void WriteRope(bool isHeld) {
        // The bones are nested, so each one opens a list of children that stays open, and its
        // closing brackets gather in ends until the last bone is written.
        std::string bones, nodes, springs, ends;
        for (const char* name : {"a", "b", "c", "d"}) {
            // Has to be read before the bone is appended, since the empty string is what marks the
            // first one.
            const bool isFirst = bones.empty();
            // An origin is relative to the parent. Steps of 30 put the bones at 0, 30, 60 and 90
            // along X.
            bones += CUtlString::CreateFormatted(
                R"({ _class = "Bone" name = "%s" origin = [ %g, 0.0, 0.0 ] children = [ )", name, isFirst ? 0.0 : 30.0);
            ends += "] }";
            nodes += CUtlString::CreateFormatted(
                R"({ _class = "ClothNode" name = "node_%s" cloth_node_root_bone = "%s" is_static_node = %s }, )",
                name,
                name,
                isFirst && isHeld ? "true" : "false");
            // Ties each node to the one before it. The names are consecutive letters, so for "c"
            // the character less one gives 'b' and the spring joins node_b to node_c. Names of
            // another kind would break this.
            if (!isFirst)
                springs += CUtlString::CreateFormatted(
                    R"({ _class = "ClothSpring" cloth_node_0 = "node_%c" cloth_node_1 = "node_%s" }, )",
                    *name - 1,
                    name);
        }
        m_Workspace.Write("content/village/models/rope.kmdl",
                          ModelText(R"({ _class = "Skeleton" children = [ )" + bones + ends + R"( ] },
                              { _class = "Softbody" children = [ )" +
                                    nodes + springs + "] }"));
    }
    // Passes time in frames of a sixtieth of a second, cut down to whole frames: 0.1 gives 6 of
    // them, 5 gives 300. The simulation is never stepped directly; it moves on because the map is
    // updated.
    void Run(float seconds) {
        for (int i = 0; i < int(seconds * 60); ++i) m_Map.FrameUpdate(1.0f / 60);
    }

    StandInRenderer renderer;
    StandInMaterials materials;
    StandInModels models;
    CMapModelFactory factory;
    std::unique_ptr<CMapPhysicsSimulation> simulation;
};

TEST_F(SimulationTest, PropsFallOntoTheFloorAndUndoPutsThemBack) {
    std::vector<CMapEntity*> crates;
    CMapEntity *locked, *ghost;
    {
        const CUndoScope undo("Make");
        AddFloor();
        // The crates start at 10, 60, 110 and 160. Each is 40 high, which leaves gaps of 10, and
        // once these have closed the stack stands at 0, 40, 80 and 120.
        for (int i = 0; i < 4; ++i) crates.push_back(AddProp({10, 20, 10 + 50.0f * float(i)}));
        // Gives the top crate a name of its own, as the other props here are all called "prop".
        crates[3]->RenameNode("top");
        (locked = AddProp({300, 0, 100}))->SetTransformLocked(true);
        (ghost = AddProp({-300, 0, 100}))->SetKeyValue("solid", "0");
        // A prop without a model. Nothing is checked about it; the run only has to get through
        // with it in the map.
        AddProp({-600, 0, 0})->SetKeyValue("model", "");
    }
    simulation = CMapPhysicsSimulation::Create(m_Map);
    ASSERT_TRUE(simulation);
    Run(0.5f);
    EXPECT_EQ(crates[0]->GetOrigin(), Vector(10, 20, 10)) << "nothing falls by itself";
    // Counted before the start, so that what the fall adds can be told apart from what building
    // the map added.
    const int steps = g_pDataModel->GetUndoRecordCount();
    simulation->Start();
    Run(5);
    simulation->Stop();
    // Kept to the last bit: the loaded map and the redo below have to give exactly this place, not
    // one close to it.
    const Vector top = crates[3]->GetOrigin();
    for (size_t i = 0; i < crates.size(); ++i)
        EXPECT_LT((crates[i]->GetOrigin() - Vector(10, 20, 40 * float(i))).Length(), 3) << i;
    EXPECT_EQ(locked->GetOrigin(), Vector(300, 0, 100));
    EXPECT_EQ(ghost->GetOrigin(), Vector(-300, 0, 100));
    // Five seconds are 300 frames. If each of them added a record, the count would go far beyond
    // these 20.
    EXPECT_LT(g_pDataModel->GetUndoRecordCount(), steps + 20) << "the states are kept once, not in each frame";

    ASSERT_TRUE(m_Map.SaveMapFile("maps/fallen.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/fallen.kmap"));
    EXPECT_EQ(loaded.GetWorld()->FindNodeByName("top")->GetOrigin(), top);
    // One step takes back the whole fall of all four crates, to their exact starting places.
    g_pDataModel->Undo();
    for (size_t i = 0; i < crates.size(); ++i) EXPECT_EQ(crates[i]->GetOrigin(), Vector(10, 20, 10 + 50.0f * float(i)));
    g_pDataModel->Redo();
    EXPECT_EQ(crates[3]->GetOrigin(), top);
}

// Goes through edits made while the simulation runs. It is started once and goes on through all of
// them, until the first undo.
TEST_F(SimulationTest, UserEditsMeanwhileCount) {
    CMapEntity *a, *b;
    CMapMesh* floor;
    {
        const CUndoScope undo("Make");
        floor = AddFloor();
        a = AddProp({0, 0, 50});
        b = AddProp({200, 0, 50});
    }
    simulation = CMapPhysicsSimulation::Create(m_Map);
    // Only the listed crate falls. The other one hangs at 50 and is still solid, which the next
    // edit makes use of.
    simulation->Start(std::array<CMapNode*, 1>{a});
    Run(2);
    EXPECT_NEAR(a->GetOrigin().z, 0, 0.5f);
    EXPECT_EQ(b->GetOrigin().z, 50);
    {
        const CUndoScope undo("Move");
        // Puts the crate straight above the other, whose top is at 50 + 40 = 90.
        a->SetOrigin({200, 0, 300});
    }
    Run(3);
    EXPECT_NEAR(a->GetOrigin().z, 90, 0.5f) << "it lies on the other";
    // A second passes while the transform is open, and the crate has to come out of it where it
    // lay.
    a->BeginTransform(1); // the user holds it
    Run(1);
    a->EndTransform();
    EXPECT_NEAR(a->GetOrigin().z, 90, 0.5f);
    {
        const CUndoScope undo("Delete");
        // Takes away what the crate lies on. A crate at rest has to notice this and fall on to the
        // floor.
        m_Map.DeleteNode(b);
    }
    Run(3);
    EXPECT_NEAR(a->GetOrigin().z, 0, 0.5f);
    {
        const CUndoScope undo("Lower");
        floor->SetOrigin({0, 0, -100});
    }
    Run(3);
    EXPECT_NEAR(a->GetOrigin().z, -100, 0.5f);
    // Done twice, so that the second press meets a crate that has already been pushed out once. At
    // -112 its underside is 12 below the floor, but its middle, 20 higher at -92, is still above
    // it, and the crate comes up again.
    for (int i = 0; i < 2; ++i) {
        {
            const CUndoScope undo("Press");
            a->SetOrigin({200, 0, -112});
        }
        Run(1);
        EXPECT_NEAR(a->GetOrigin().z, -100, 0.5f) << "the floor holds it";
    }

    // The floor comes back after what fell, and so on.
    const float heights[] = {-112, -100, -112, -100, 0, 0, 90, 90, 300, 0, 50};
    // Each edit and the fall after it are steps of their own, undone in turn. The second press is
    // undone from -100 to -112 and then to -100, the first one likewise. Undoing the last fall
    // before them gives 0, with the floor still lowered, and raising the floor leaves 0. Then come
    // 90 and 90 for the deleted crate, 300 and 0 for the move, and 50 for the first fall.
    for (const float height : heights) {
        g_pDataModel->Undo();
        EXPECT_NEAR(a->GetOrigin().z, height, 0.5f);
        // Gives a simulation that was still running the time to move the crate. After the fifth
        // undo, for example, the crate hangs 100 above the lowered floor and has to stay there.
        Run(0.5f);
        EXPECT_NEAR(a->GetOrigin().z, height, 0.5f) << "undo has ended the simulation";
    }
    EXPECT_FALSE(simulation->IsRunning());
    EXPECT_EQ(a->GetOrigin(), Vector(0, 0, 50));
}

// Locking or deleting a falling crate ends its fall. Undo makes it free to fall again, and the
// simulation must not take that as a reason to go on.
TEST_F(SimulationTest, UndoOfAnEditEndsTheFallThatTheEditHadEnded) {
    CMapEntity* crate;
    {
        const CUndoScope undo("Make");
        // There is no floor here, so a crate that was still simulated would show it by its height.
        crate = AddProp({0, 0, 900});
    }
    simulation = CMapPhysicsSimulation::Create(m_Map);
    // The second round starts from the height at which the first one ended, so height is read anew
    // each time.
    for (const bool isDeleted : {false, true}) {
        simulation->Start();
        Run(0.2f);
        const float height = crate->GetOrigin().z;
        {
            const CUndoScope undo("Edit");
            isDeleted ? m_Map.DeleteNode(crate) : crate->SetTransformLocked(true);
        }
        Run(0.2f);
        g_pDataModel->Undo();
        Run(0.2f);
        EXPECT_EQ(crate->GetOrigin().z, height) << isDeleted;
        // Any movement after the undo would be a new change to the document, and a new change
        // discards what could be redone.
        EXPECT_TRUE(g_pDataModel->HasRedoData()) << isDeleted;
    }
}

TEST_F(SimulationTest, NothingFallsInTheNextMap) {
    {
        const CUndoScope undo("Make");
        AddProp({0, 0, 900});
    }
    // Saved before the fall, so the file has the crate at 900 and the same file can serve as the
    // next map.
    ASSERT_TRUE(m_Map.SaveMapFile("maps/high.kmap"));
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(0.2f);
    EXPECT_TRUE(m_Map.HasUnsavedChanges());
    // Loads into the document that the simulation was created on, while it is running.
    ASSERT_TRUE(m_Map.LoadMapFile("maps/high.kmap"));
    Run(0.2f);
    // Looks the node up again, since loading has replaced the nodes of the map.
    EXPECT_EQ(m_Map.GetWorld()->FindNodeByName("prop")->GetOrigin().z, 900);
    EXPECT_FALSE(m_Map.HasUnsavedChanges());
}

// The crate hangs in the air with no floor below, so nothing but the pin can keep it up.
TEST_F(SimulationTest, PinsHoldTheirBody) {
    const CUndoScope undo("Test");
    CMapEntity* crate = AddProp({0, 0, 500});
    auto* pin = m_Map.CreateNode<CMapPhysicsPin>("pin", crate);
    // A top corner of the crate, in the crate's own space. With the crate at z 500 this corner is
    // at (20, 20, 540), just where the pin is put, so the pin has nothing to pull at first.
    pin->SetTargetOffset({20, 20, 40});
    pin->SetOrigin({20, 20, 540});
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    // Asks for the matrix at each call, as the crate moves and turns between the checks.
    const auto getCorner = [&] { return crate->GetTransformMatrix().TransformVector({20, 20, 40}); };
    for (const bool isRigid : {false, true}) {
        pin->SetRigidConstraint(isRigid);
        Run(4);
        EXPECT_LT((getCorner() - Vector(20, 20, 540)).Length(), 1) << isRigid;
        EXPECT_EQ(pin->GetOrigin(), Vector(20, 20, 540)) << "it doesn't move along";
    }
    // The middle of the crate starts at 520. It is about 34.6 from any corner, the root of three
    // times 20 squared, so once it hangs straight below the pin it is near 540 - 34.6 = 505.
    EXPECT_LT(crate->GetTransformMatrix().TransformVector({0, 0, 20}).z, 510) << "the crate hangs from its corner";
    const IMapDocSimulation& bodies = *m_Map.GetSimulation();
    const std::optional<Vector> held = bodies.FindBodyPoint(*crate, {}, "", {20, 20, 40});
    ASSERT_TRUE(held);
    EXPECT_LT((*held - getCorner()).Length(), 0.1f);
    // The crate has no body of this name, which gives an empty result and not a point.
    EXPECT_FALSE(bodies.FindBodyPoint(*crate, {}, "arm", {}));

    // A new scene world has no objects, so whatever is in it after the flush was drawn by the pin.
    ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
    CRenderableBinding drawn;
    CToolRenderContext context({.world = world, .binding = &drawn});
    pin->Render(context);
    context.Flush();
    EXPECT_FALSE(world->GetObjects().empty()) << "the way from the body to the pin";

    // Moves the pin 80 along X while the simulation runs. The crate has to be drawn after it by
    // its corner.
    pin->SetOrigin({100, 20, 540});
    Run(4);
    EXPECT_LT((getCorner() - Vector(100, 20, 540)).Length(), 1);
    m_Map.DeleteNode(pin);
    Run(1);
    EXPECT_LT(crate->GetOrigin().z, 300);
}

// Covers both sides of instances: what they show is an obstacle wherever it is shown, but it falls
// only when its instance is open for editing.
TEST_F(SimulationTest, WhatInstancesShowIsSolidAtEachPlaceAndFallsOnlyWhileItIsOpen) {
    const CUndoScope undo("Test");
    AddFloor();
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    // Both instances show this crate, at x 0 and at x 300, from z 10 to z 50. Crates that land on
    // it come to rest at 50.
    CMapEntity* shown = AddProp({0, 0, 10});
    group->AddChild(shown);
    CMapInstance* instances[2];
    for (int i = 0; i < 2; ++i) {
        instances[i] = m_Map.CreateNode<CMapInstance>("instance");
        instances[i]->SetTarget(group);
        instances[i]->SetOrigin({300.0f * float(i), 0, 0});
    }
    CMapEntity* falling[] = {AddProp({0, 0, 100}), AddProp({300, 0, 100})};
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(2);
    for (const CMapEntity* crate : falling) EXPECT_NEAR(crate->GetOrigin().z, 50, 0.5f);
    EXPECT_EQ(shown->GetOrigin().z, 10);
    // The shown crate now reaches from 110 to 150, so the one that lies on it is lifted from 50 to
    // 150.
    instances[1]->SetOrigin({300, 0, 100}); // with the crate that lies on it
    m_Map.DeleteNode(instances[0], false);
    Run(2);
    // This crate reaches the floor although the shown one still has its origin at z 10 there.
    // Members of the group are solid only where an instance shows them.
    EXPECT_NEAR(falling[0]->GetOrigin().z, 0, 0.5f);
    EXPECT_NEAR(falling[1]->GetOrigin().z, 150, 0.5f);

    simulation->Stop();
    // In an open instance a node's origin is given where the instance shows it: 300 + 0 in X and
    // 100 + 10 in Z.
    m_Map.GetEditScopes().SetScopes({instances[1]});
    Run(0.1f);
    EXPECT_EQ(shown->GetOrigin(), Vector(300, 0, 110));
    simulation->Start(std::array<CMapNode*, 1>{shown});
    Run(3);
    EXPECT_NEAR(shown->GetOrigin().z, 0, 0.5f);
    // Once the instance is closed, the origin counts in the group's space again. The crate lies at
    // 0 in the map under an instance at 100, which makes it -100.
    m_Map.GetEditScopes().SetScopes({});
    EXPECT_NEAR(shown->GetOrigin().z, -100, 0.5f);
}

// An instance of a mesh can have vertex positions of its own. The crate has to land on these and
// to follow when they change.
TEST_F(SimulationTest, PropsLieOnTheShapeThatAnInstanceGivesAMesh) {
    const CUndoScope undo("Test");
    CMapMesh* floor = AddFloor();
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    instance->SetTarget(floor);
    const CMapEntity* crate = AddProp({0, 0, 100});
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    const CTolmerPolyMesh& mesh = floor->GetPolyMesh();
    for (const float height : {60.0f, 20.0f}) {
        // Read from the shared mesh in each round. Its positions stay as they are, since only the
        // instance's stream is written.
        std::vector<Vector> positions = GetMeshCornerPositions(mesh);
        for (Vector& position : positions) position.z = height;
        CMeshInstanceStreamData& own = floor->GetOrCreateInstanceData({instance->m_nNodeID}).cornerStreams;
        // The stream needs its size before it takes values, one element for each corner. The
        // values then go in as raw 32-bit words, three for each position.
        own.SetElementCount(int(positions.size()));
        ASSERT_TRUE(own.SetValues(mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position),
                                  MESH_INSTANCE_VERTEX_DATA,
                                  {reinterpret_cast<const uint32_t*>(positions.data()), positions.size() * 3}));
        // The stream was written directly, so the test itself tells the simulation that the mesh
        // is another one.
        m_Map.GetSimulation()->OnNodeChanged(*floor);
        Run(2);
        EXPECT_NEAR(crate->GetOrigin().z, height, 1);
    }
}

TEST_F(SimulationTest, BonesOfModelsThatCanBePosedFollowTheirBodies) {
    // Hip and head have a ball each and are joined. The jaw has no body, so it can only go along
    // with the head.
    m_Workspace.Write("content/village/models/doll.kmdl", ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "hip" origin = [ 0.0, 0.0, 20.0 ] children = [
            { _class = "Bone" name = "head" origin = [ 0.0, 0.0, 60.0 ] children = [
                { _class = "Bone" name = "jaw" } ] } ] } ] },
        { _class = "PhysicsShapeList" children = [
            { _class = "PhysicsShapeSphere" parent_bone = "hip" radius = 10.0 },
            { _class = "PhysicsShapeSphere" parent_bone = "head" radius = 10.0 } ] },
        { _class = "PhysicsJointList" children = [
            { _class = "PhysicsJointSpherical" parent_body = "hip" child_body = "head" anchor_origin = [ 0.0, 0.0, 10.0 ] } ] })"));
    CMapEntity* doll;
    {
        const CUndoScope undo("Make");
        AddFloor();
        doll = AddProp({0, 0, 50}, "models/doll.kmdl", "prop_ragdoll");
        // Tilts the doll a little, so that it tips over and doesn't stay balanced with one ball
        // above the other.
        doll->SetAngles({5, 0, 0});
        doll->SetScales({2, 2, 2});
    }
    const auto getHeights = [](CMapEntity& entity) {
        std::vector<float> heights;
        auto* model = dynamic_cast<CBaseToolsModelInstance*>(entity.FindHelper<CModelHelper>()->GetInstance());
        // Bones are given in the model's space, so the matrix with the scale is needed to get
        // their heights in the map.
        for (const CTransform& bone : model->GetBoneTransforms())
            heights.push_back(entity.GetScaledTransformMatrix().TransformVector(bone.position).z);
        return heights;
    };
    const std::vector<float> before = getHeights(*doll);
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(5);
    simulation->Stop();
    const std::vector<float> lying = getHeights(*doll);
    // The balls have a radius of 10 and the doll is scaled by 2, so their centres lie 20 above the
    // floor. The jaw sits at the head's origin and has the same height.
    for (const float height : lying) EXPECT_NEAR(height, 20, 0.5f) << "as high as its balls are large";
    ASSERT_TRUE(m_Map.SaveMapFile("maps/doll.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/doll.kmap"));
    // The pose is saved along with the place: the loaded doll has to give the very same heights.
    EXPECT_EQ(getHeights(*static_cast<CMapEntity*>(loaded.GetWorld()->FindNodeByName("prop"))), lying);
    g_pDataModel->Undo();
    EXPECT_EQ(getHeights(*doll), before);
    g_pDataModel->Redo();
    EXPECT_EQ(getHeights(*doll), lying);

    Run(0.1f);
    std::vector<MapBone_t> bones = GetPosedBones(*doll);
    matrix3x4_t toDoll;
    ASSERT_TRUE(MatrixInverseGeneral(doll->GetScaledTransformMatrix(), toDoll));
    // Moves the head up by 100 in the map, whichever way the doll lies. Taking off the matrix's
    // own position leaves just the direction, turned and scaled into the doll's space, where 100
    // become 50 in length.
    bones[1].transform.position += toDoll.TransformVector({0, 0, 100}) - toDoll.Position();
    // Opens the jaw by 40 degrees relative to the head. The list takes bones in the doll's space,
    // so the turn is joined to the head's transform, after the head has been raised.
    const CTransform open{{}, 1, AngleQuaternion({40, 0, 0})};
    bones.push_back({"jaw", ConcatCTransforms(bones[1].transform, open)});
    {
        const CUndoScope undo("Raise Head");
        SetPosedBones(*doll, bones);
    }
    simulation->Start();
    Run(0.1f);
    EXPECT_GT(getHeights(*doll)[1], lying[1] + 80) << "it falls from where the user has put it";
    Run(3);
    for (const float height : getHeights(*doll)) EXPECT_NEAR(height, 20, 0.5f);
    bones = GetPosedBones(*doll);
    ASSERT_EQ(bones.size(), 3);
    // Takes the jaw back into the head's space, where it must be as open as before. Comparing
    // where a point away from the bone's origin ends up covers the place and the turn at once.
    const CTransform jaw = ConcatCTransforms(InvertCTransform(bones[1].transform), bones[2].transform);
    EXPECT_LT((jaw.TransformPoint({1, 0, 0}) - open.TransformPoint({1, 0, 0})).Length(), 0.01f) << "no body moves it";
}

// A hammer that lies on its side stays where it is, however its scale mirrors it.
TEST_F(SimulationTest, MirroredModelsFallAsTheyAreShown) {
    // Both boxes reach from -5 to 5 in the model's Z, as the head's box is 10 below a bone that is
    // 10 up. The hammer thus lies flat with its origin at 5, and does so when Z is mirrored too.
    m_Workspace.Write("content/village/models/hammer.kmdl", ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "grip" children = [
            { _class = "Bone" name = "head" origin = [ 50.0, 20.0, 10.0 ] } ] } ] },
        { _class = "PhysicsShapeList" children = [
            { _class = "PhysicsShapeBox" parent_bone = "grip" dimensions = [ 40.0, 10.0, 10.0 ] origin = [ 20.0, 0.0, 0.0 ] },
            { _class = "PhysicsShapeBox" parent_bone = "head" dimensions = [ 20.0, 60.0, 10.0 ] origin = [ 0.0, 0.0, -10.0 ] } ] },
        { _class = "PhysicsJointList" children = [
            { _class = "PhysicsJointWeld" parent_body = "grip" child_body = "head" } ] })"));
    const CUndoScope undo("Test");
    AddFloor();
    std::vector<CMapEntity*> hammers;
    for (int i = 0; i < 8; ++i) {
        hammers.push_back(AddProp({250 * float(i) - 900, 0, 5}, "models/hammer.kmdl", "prop_ragdoll"));
        // The three lowest bits of the index mirror X, Y and Z, which gives all eight
        // combinations. Hammer 5, for example, is mirrored in X and Z.
        hammers.back()->SetScales({i & 1 ? -1.0f : 1, i & 2 ? -1.0f : 1, i & 4 ? -1.0f : 1});
    }
    const auto getHead = [](CMapEntity& hammer) {
        auto* model = dynamic_cast<CBaseToolsModelInstance*>(hammer.FindHelper<CModelHelper>()->GetInstance());
        return hammer.GetScaledTransformMatrix().TransformVector(model->GetBoneTransforms()[1].position);
    };
    std::vector<Vector> before;
    for (CMapEntity* hammer : hammers) before.push_back(getHead(*hammer));
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(2);
    for (size_t i = 0; i < hammers.size(); ++i) {
        EXPECT_LT((hammers[i]->GetOrigin() - Vector(250 * float(i) - 900, 0, 5)).Length(), 0.5f) << i;
        // The origin alone wouldn't show a head that went to the wrong side. With Z mirrored its
        // bone is at -5, below the floor, which doesn't matter as the bone itself isn't solid.
        EXPECT_LT((getHead(*hammers[i]) - before[i]).Length(), 0.5f) << i;
    }
}

// The truck has a bed between two walls, each a body of its own, and none that could be posed.
TEST_F(SimulationTest, PropsLieInOthersOfSeveralBodies) {
    m_Workspace.Write("content/village/models/truck.kmdl", ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "bed" }, { _class = "Bone" name = "back" } ] },
        { _class = "PhysicsShapeList" children = [
            { _class = "PhysicsShapeBox" parent_bone = "bed" dimensions = [ 200.0, 100.0, 10.0 ] origin = [ 0.0, 0.0, 55.0 ] },
            { _class = "PhysicsShapeBox" parent_bone = "back" dimensions = [ 10.0, 100.0, 40.0 ] origin = [ 95.0, 0.0, 80.0 ] } ] })"));
    const CUndoScope undo("Test");
    AddFloor();
    CMapEntity* truck = AddProp({0, 0, 10}, "models/truck.kmdl");
    CMapEntity* crate = AddProp({0, 0, 150});
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(4);
    // The bed reaches from 50 to 60 in the model, and the truck stands at 10, so the top of the
    // bed is at 70.
    EXPECT_NEAR(crate->GetOrigin().z, 70, 1);
    EXPECT_EQ(truck->GetOrigin(), Vector(0, 0, 10)) << "its bodies would fall apart";
}

TEST_F(SimulationTest, PropsStandUpThatAreHeavyAtTheirFeet) {
    // The ball's centre is at 20 but its centre of mass is at 5. When it leans, its weight pulls
    // it upright again, and the damping makes the rocking die down within the ten seconds.
    m_Workspace.Write("content/village/models/buoy.kmdl", ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "body" } ] },
        { _class = "PhysicsShapeList" children = [
            { _class = "PhysicsShapeSphere" parent_bone = "body" radius = 20.0 center = [ 0.0, 0.0, 20.0 ] } ] },
        { _class = "PhysicsBodyMarkupList" children = [
            { _class = "PhysicsBodyMarkup" target_body = "body" use_mass_center_override = true
                mass_center_override = [ 0.0, 0.0, 5.0 ] angular_damping = 0.9 } ] })"));
    const CUndoScope undo("Test");
    AddFloor();
    CMapEntity* buoy = AddProp({0, 0, 30}, "models/buoy.kmdl");
    buoy->SetAngles({50, 0, 0});
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(10);
    // This is the Z part of the prop's up axis. A value above 0.95 means that it leans by less
    // than about 18 degrees.
    EXPECT_GT(buoy->GetTransformMatrix().Column(2).z, 0.95f);
    EXPECT_NEAR(buoy->GetOrigin().z, 0, 1);
}

// The map shows the bell swung aside. What falls is the prop, which stands where its node is.
TEST_F(SimulationTest, PropsOfOnePieceFallFromTheirPlaceWhileTheirModelMoves) {
    // The box is centred on the bone, so without the animation the prop rests with its origin at
    // 20. The animation shows the bone 70 to the side and 50 higher, and neither offset may enter
    // into the result.
    m_Workspace.Write("content/village/models/bell.kmdl", ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "body" } ] },
        { _class = "AnimationList" children = [ { _class = "AnimBindPose" name = "idle" children = [
            { _class = "AnimForceBonePosition" bone = "body" translation = [ 70.0, 0.0, 50.0 ] } ] } ] },
        { _class = "PhysicsShapeList" children = [
            { _class = "PhysicsShapeBox" parent_bone = "body" dimensions = [ 40.0, 40.0, 40.0 ] } ] },
        { _class = "PhysicsBodyMarkupList" children = [
            { _class = "PhysicsBodyMarkup" target_body = "body" mass_override = 50.0 } ] })"));
    const StandInAnimation animation;
    const CUndoScope undo("Test");
    AddFloor();
    CMapEntity* bell = AddProp({10, 0, 100}, "models/bell.kmdl");
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(3);
    EXPECT_LT((bell->GetOrigin() - Vector(10, 0, 20)).Length(), 1);
}

// The first node of this rope is static, so the prop stays where the user puts it and only the
// other bones move.
TEST_F(SimulationTest, RopesHangFromTheBonesThatHoldThem) {
    WriteRope(true);
    CMapEntity* rope;
    {
        const CUndoScope undo("Make");
        AddFloor();
        rope = AddProp({0, 0, 200}, "models/rope.kmdl", "prop_ragdoll");
    }
    const auto getBones = [&] {
        std::vector<Vector> places;
        auto* model = dynamic_cast<CBaseToolsModelInstance*>(rope->FindHelper<CModelHelper>()->GetInstance());
        for (const CTransform& bone : model->GetBoneTransforms())
            places.push_back(rope->GetScaledTransformMatrix().TransformVector(bone.position));
        return places;
    };
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(10);
    // The rope was built lying along X. When it hangs, its bones are at 200, 170, 140 and 110, all
    // of them above the floor.
    for (size_t i = 0; i < 4; ++i) EXPECT_LT((getBones()[i] - Vector(0, 0, 200 - 30 * float(i))).Length(), 5) << i;
    EXPECT_EQ(rope->GetOrigin(), Vector(0, 0, 200));
    {
        const CUndoScope undo("Lower");
        // Moved while the simulation runs. From 50 the second bone can hang at 20, but the third
        // would be at -10 and so has to lie on the floor.
        rope->SetOrigin({100, 0, 50});
    }
    Run(4);
    EXPECT_EQ(getBones()[0], Vector(100, 0, 50));
    EXPECT_NEAR(getBones()[2].z, 0, 1) << "the rest lies on the floor";
    EXPECT_NEAR(getBones()[3].z, 0, 1);
    {
        const CUndoScope undo("Mirror");
        rope->SetScales({-1, 1, 1});
    }
    Run(1);
    for (const Vector& bone : getBones()) EXPECT_TRUE(bone.IsValid());
    // Takes back the last fall, the mirroring, the second fall, the lowering and the first fall,
    // and leaves only the making of the rope. Its last bone is then 3 * 30 = 90 along X again.
    for (int i = 0; i < 5; ++i) g_pDataModel->Undo();
    EXPECT_EQ(getBones()[3], Vector(90, 0, 200));
}

TEST_F(SimulationTest, ClothOfMirroredAndTurnedModelsFallsLikeThatOfOthers) {
    WriteRope(true);
    const CUndoScope undo("Test");
    std::vector<CMapEntity*> ropes;
    // Three bits of the index mirror the axes and the fourth turns the rope around. The ropes are
    // 90 long and 300 apart, so even two that point at each other don't touch.
    for (int i = 0; i < 16; ++i) {
        ropes.push_back(AddProp({300 * float(i), 0, 200}, "models/rope.kmdl", "prop_ragdoll"));
        ropes.back()->SetScales({i & 1 ? -1.0f : 1, i & 2 ? -1.0f : 1, i & 4 ? -1.0f : 1});
        ropes.back()->SetAngles({0, i & 8 ? 180.0f : 0, 0});
    }
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(5);
    const std::vector<MapBone_t> expected = GetPosedBones(*ropes[0]);
    // Three and not four: the bone that holds the rope isn't posed. Index 0 is thus the second
    // bone, which hangs at 200 - 30 = 170.
    ASSERT_EQ(expected.size(), 3u);
    for (size_t rope = 0; rope < ropes.size(); ++rope)
        for (size_t i = 0; i < 3; ++i) {
            const CTransform bone = GetPosedBones(*ropes[rope])[i].transform;
            const Vector inMap = ropes[rope]->GetScaledTransformMatrix().TransformVector(bone.position);
            EXPECT_LT((inMap - Vector(300 * float(rope), 0, 170 - 30 * float(i))).Length(), 5) << rope << " " << i;
            if (ropes[rope]->GetScales().z < 0) continue; // it hangs the other way
            // In their own space the ropes must agree whatever their mirroring and turn. Two
            // points on different axes show the turn of a bone as well as its place.
            for (const Vector& point : {Vector(10, 0, 0), Vector(0, 10, 0)})
                EXPECT_LT((bone.TransformPoint(point) - expected[i].transform.TransformPoint(point)).Length(), 1)
                    << rope << " " << i;
        }
}

// An animation raises the hand. The cape hangs on a node beside the body.
TEST_F(SimulationTest, CapesFallWithTheirModelWhichKeepsItsPose) {
    // The collar is static but belongs to the body, so it falls along with it, and the cape hangs
    // from it by springs. The hand has neither a shape nor a cloth node and has to keep the pose
    // of the animation.
    m_Workspace.Write("content/village/models/hero.kmdl", ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "body" children = [
            { _class = "Bone" name = "hand" origin = [ 0.0, 12.0, 0.0 ] },
            { _class = "Bone" name = "cape" origin = [ -12.0, 0.0, 0.0 ] children = [
                { _class = "Bone" name = "hem" origin = [ 0.0, 0.0, -20.0 ] } ] } ] } ] },
        { _class = "AnimationList" children = [ { _class = "AnimBindPose" name = "idle" children = [
            { _class = "AnimForceBonePosition" bone = "hand" translation = [ 0.0, 8.0, 9.0 ] } ] } ] },
        { _class = "Softbody" children = [
            { _class = "ClothNode" name = "collar" cloth_node_root_bone = "body" origin = [ -10.0, 0.0, 8.0 ]
                is_static_node = true },
            { _class = "ClothNode" name = "top" cloth_node_root_bone = "cape" },
            { _class = "ClothNode" name = "end" cloth_node_root_bone = "hem" },
            { _class = "ClothSpring" cloth_node_0 = "collar" cloth_node_1 = "top" },
            { _class = "ClothSpring" cloth_node_0 = "top" cloth_node_1 = "end" } ] },
        { _class = "PhysicsShapeList" children = [
            { _class = "PhysicsShapeBox" parent_bone = "body" dimensions = [ 16.0, 16.0, 16.0 ] } ] })"));
    const StandInAnimation animation;
    CMapEntity* hero;
    {
        const CUndoScope undo("Make");
        AddFloor();
        hero = AddProp({500, 0, 200}, "models/hero.kmdl", "prop_ragdoll");
    }
    const auto getBones = [](CMapEntity& entity) {
        std::vector<Vector> places;
        auto* model = dynamic_cast<CBaseToolsModelInstance*>(entity.FindHelper<CModelHelper>()->GetInstance());
        // Stays in the model's space, unlike the helpers above, so that the poses can be compared
        // however the hero has fallen.
        for (const CTransform& bone : model->GetBoneTransforms()) places.push_back(bone.position);
        return places;
    };
    const std::vector<Vector> before = getBones(*hero);
    // Makes sure that the animation is at work. Without it the hand would be at (0, 12, 0), and
    // the later check of its pose would say little.
    EXPECT_EQ(before[1], Vector(0, 8, 9));
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(10);
    const std::vector<Vector> fallen = getBones(*hero);
    Run(1);
    // Compared exactly: once at rest, the cape mustn't tremble on, not even slightly.
    EXPECT_EQ(getBones(*hero), fallen) << "it is at rest";
    simulation->Stop();
    // The box has a half height of 8, and its centre is the origin of the hero.
    EXPECT_LT((hero->GetOrigin() - Vector(500, 0, 8)).Length(), 1);
    for (const Vector& bone : fallen) EXPECT_GT(hero->GetTransformMatrix().TransformVector(bone).z, 0);
    EXPECT_LT((fallen[1] - before[1]).Length(), 0.1f);
    EXPECT_LT((fallen[2] - Vector(-10, 0, 8)).Length(), 10) << "it hangs on the collar";
    // The hem is 20 below the cape's bone in the skeleton, and the spring may stretch by just a
    // little.
    EXPECT_LT((fallen[3] - fallen[2]).Length(), 22);
    ASSERT_TRUE(m_Map.SaveMapFile("maps/hero.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/hero.kmap"));
    EXPECT_EQ(getBones(*static_cast<CMapEntity*>(loaded.GetWorld()->FindNodeByName("prop"))), fallen);
    g_pDataModel->Undo();
    EXPECT_EQ(getBones(*hero), before);
}

// Nothing in this rope is static, so the prop itself moves with it, where a held rope would leave
// its origin in place.
TEST_F(SimulationTest, RopesThatNothingHoldsFallFromWhereTheUserPutsThem) {
    WriteRope(false);
    const CUndoScope undo("Test");
    AddFloor();
    CMapEntity* rope = AddProp({0, 0, 200}, "models/rope.kmdl", "prop_ragdoll"); // above where triangles meet
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(5);
    EXPECT_NEAR(rope->GetOrigin().z, 0, 1);
    // Moves the prop while it is simulated. Shortly after, it has to be near its new place and
    // just beginning to fall, not drawn back to where it lay.
    rope->SetOrigin({200, 0, 300});
    Run(0.1f);
    EXPECT_LT((rope->GetOrigin() - Vector(200, 0, 295)).Length(), 10);
    Run(3);
    EXPECT_NEAR(rope->GetOrigin().z, 0, 1);
}

TEST_F(SimulationTest, PropsLieOnEverythingSolid) {
    // Registers the classes once in the process, as the static is set only by the first run.
    static const bool isFirst = (RegisterClasses(g_SmartPropClasses), true);
    (void)isFirst;
    const CUndoScope undo("Test");
    // This map has no floor. Five things stand 200 apart along X, and each has to carry a crate of
    // its own.
    CMapEntity* tall = AddProp({});
    tall->SetScales({1, 1, 2});
    CMapEntity* large = AddProp({200, 0, 0});
    large->SetScales({1.5f, 1.5f, 1.5f});

    m_Workspace.Write("content/village/pile.ksmart", SmartPropText(Model("models/crate")));
    g_pAssetSystem->NotifyPathChanged("c:/content/village/pile.ksmart");
    auto* smart = m_Map.CreateNode<CMapSmartProp>("pile");
    smart->SetPropertyValue("smartPropFilename", "pile.ksmart");
    smart->SetOrigin({400, 0, 10});

    // Two pipes side by side make a steady rest. Their tops are at x 585 and 615, below a crate
    // that reaches from 580 to 620, which lies flat on them at the height of their radius, 20.
    for (const float x : {585.0f, 615.0f}) {
        auto* pipe = m_Map.CreateNode<CMapPath>("pipe");
        pipe->SetGameClassName("pipe");
        pipe->SetKeyValue("radius", "20");
        for (const float y : {-100.0f, 100.0f}) pipe->AddPathNode()->SetOrigin({x, y, 0});
    }

    auto* terrain = m_Map.CreateNode<CMapTerrain>("terrain");
    terrain->SetScales({64, 64, 1});
    terrain->SetOrigin({800, 0, 10});
    auto* detail = m_Map.CreateNode<CMapTerrainDetail>("piles", terrain);
    detail->SetRandomAmount(0);
    detail->Set(&CMapTerrainDetail::m_ModelName, "pile.ksmart");

    simulation = CMapPhysicsSimulation::Create(m_Map);
    m_Map.FrameUpdate();
    std::vector<CMapNode*> crates;
    // These are added after the simulation was created, so it has to take in nodes that come
    // later.
    for (int i = 0; i < 5; ++i) crates.push_back(AddProp({200 * float(i), 0, 100}));
    // Only the new crates are started. The props below them would fall as well if everything were,
    // as nothing holds them.
    simulation->Start(crates);
    Run(3);
    // The sum for each: 40 * 2 for the tall crate, 40 * 1.5 for the large one, 10 + 40 for the
    // pile, 20 for the pipes, and 10 + 40 for the pile on the terrain.
    const float heights[] = {80, 60, 50, 20, 50};
    for (size_t i = 0; i < crates.size(); ++i) EXPECT_NEAR(crates[i]->GetOrigin().z, heights[i], 1) << i;
    smart->SetOrigin({400, 0, 0});
    Run(2);
    EXPECT_NEAR(crates[2]->GetOrigin().z, 40, 1);
}

TEST_F(SimulationTest, WhatFallsInAnOpenPrefabIsSavedInItsMap) {
    {
        // The room is built, saved and closed in a block of its own, so that the prefab below
        // reads it from the file.
        CMapDoc room;
        ASSERT_TRUE(room.NewMap("maps/room.kmap"));
        const CUndoScope undo("Make");
        auto* crate = room.CreateNode<CMapEntity>("crate");
        crate->SetGameClassName("prop_static");
        crate->SetKeyValue("model", "models/crate.kmdl");
        crate->SetOrigin({10, 0, 30});
        ASSERT_TRUE(room.SaveMapFile());
    }
    m_Map.Activate();
    CMapPrefab* prefab;
    {
        const CUndoScope undo("Make");
        AddFloor();
        prefab = m_Map.CreateNode<CMapPrefab>("prefab");
        prefab->SetTargetMapPath("maps/room.kmap");
        prefab->SetOrigin({300, 0, 100});
    }
    // Finds the crate anew at each call and doesn't hold on to a node of the prefab's world.
    const auto getHeight = [&] { return prefab->GetTargetWorld()->FindNodeByName("crate")->GetOrigin().z; };
    m_Map.GetEditScopes().SetScopes({prefab});
    Run(0.1f);
    // With the prefab open, the height counts in the outer map: 30 in the room plus 100 for the
    // prefab.
    ASSERT_EQ(getHeight(), 130);
    simulation = CMapPhysicsSimulation::Create(m_Map);
    simulation->Start();
    Run(3);
    simulation->Stop();
    EXPECT_NEAR(getHeight(), 0, 0.5f);
    g_pDataModel->Undo();
    EXPECT_EQ(getHeight(), 130);
    g_pDataModel->Redo();
    m_Map.GetEditScopes().SetScopes({});
    // Saving the outer map also has to write the room, whose crate has changed. In the room's own
    // space it lies at 0 - 100 = -100.
    ASSERT_TRUE(m_Map.SaveMapFile());
    CMapDoc room;
    ASSERT_TRUE(room.LoadMapFile("maps/room.kmap"));
    EXPECT_NEAR(room.GetWorld()->FindNodeByName("crate")->GetOrigin().z, -100, 0.5f);
}

TEST_F(SimulationTest, PropsRestOnTerrainAndTiles) {
    // An optional, so that the scope can be closed halfway through the test without a block around
    // all the nodes.
    std::optional<CUndoScope> undo{std::in_place, "Make"};
    auto* terrain = m_Map.CreateNode<CMapTerrain>("terrain");
    terrain->SetScales({1024, 512, 100});
    terrain->SetOrigin({0, 0, 50});
    m_Map.CreateNode<CMapTerrainGround>("ground", terrain);
    {
        CMapDoc tiles;
        ASSERT_TRUE(tiles.NewMap("maps/tiles.kmap"));
        auto* set = tiles.CreateNode<CMapTileSet>("Ground");
        AddTileProperty(*set, "height", {"0"}, TILE_CORNERS | TILE_EDGES);
        AddTileProperty(*set, "path", {"no"}, TILE_CORNERS | TILE_EDGES);
        auto* tile = tiles.CreateNode<CMapTile>("flat", set);
        auto* mesh = tiles.CreateNode<CMapMesh>("", tile);
        // The floor is made only to lend its mesh to the tile, where it is shrunk from 2000 to 256
        // units. It is deleted from the map further down, so that it can't catch anything.
        mesh->GetPolyMesh() = AddFloor()->GetPolyMesh();
        matrix3x4_t size;
        SetScaleMatrix(256 / 2000.0f, 256 / 2000.0f, 1, size);
        TransformGeometry(mesh->GetPolyMesh(), size);
        ASSERT_TRUE(tiles.SaveMapFile());
    }
    m_Map.DeleteNode(m_Map.GetWorld()->FindNodeByName("floor"));
    auto* grid = m_Map.CreateNode<CMapTrelTileGrid>("grid");
    grid->ResizeGrid(4, 4);
    grid->SetActiveLayer(grid->AddLayer("ground"));
    grid->SetTileSetMap(0, "maps/tiles.kmap");
    grid->SetOrigin({2000, 0, 0});
    CMapEntity* onTerrain = AddProp({100, 100, 80});
    const CMapEntity* onTiles = AddProp({2100, 100, 30});
    CMapEntity* later = AddProp({2600, 600, 200});
    // Ends the building as a step of its own before the simulation starts. The edits below open
    // their own scopes.
    undo.reset();
    simulation = CMapPhysicsSimulation::Create(m_Map);
    m_Map.FrameUpdate();
    simulation->Start();
    Run(3);
    EXPECT_NEAR(onTerrain->GetOrigin().z, 50, 1);
    EXPECT_NEAR(onTiles->GetOrigin().z, 0, 1);
    EXPECT_NEAR(later->GetOrigin().z, 0, 1);
    simulation->Stop();
    {
        // These edits are made while the simulation is stopped, so the next start has to work with
        // the new ground and not with the one it knew.
        const CUndoScope raise("Raise");
        terrain->SetOrigin({0, 0, 90});
        grid->ChangeLayer("Raise", [](TileGridLayer_t& layer) {
            // Raising the vertices by one step lifts the ground by 128, which is where the crate
            // is expected below.
            for (auto& vertex : layer.vertices) vertex.height = 1;
        });
        // The crates are put above the raised ground again, since where they came to rest before
        // is now below it.
        later->SetOrigin({2600, 600, 200});
        onTerrain->SetOrigin({-200, 100, 130});
    }
    // The crate on the tiles isn't started. It was left at 0, under the ground that has been
    // raised.
    simulation->Start(std::array<CMapNode*, 2>{later, onTerrain});
    Run(3);
    EXPECT_NEAR(later->GetOrigin().z, 128, 1);
    EXPECT_NEAR(onTerrain->GetOrigin().z, 90, 1);
    simulation->Stop();
    {
        const CUndoScope paint("Paint");
        grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) {
            // The painted height of 138 is 10 above what the raised vertices give. The crate has
            // to land on the painted one.
            for (TileGridBlendSample_t& sample : layer.blend) sample.height = 138, sample.flags = BLEND_COLOR;
        });
        later->SetOrigin({2600, 600, 200});
    }
    simulation->Start(std::array<CMapNode*, 1>{later});
    Run(3);
    EXPECT_NEAR(later->GetOrigin().z, 138, 1);
}

} // namespace
