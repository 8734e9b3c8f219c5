/*
 * Checks a map's mesh node from creation to drawing: how it is saved, loaded, undone, moved, owned
 * by an entity, shown per view, hit by rays and turned into render data. Make puts a flat grid of
 * two faces into m_Map; a test then edits it inside undo scopes and reads world positions, texture
 * coordinates or material names back through the fixture's helpers. The data model, its undo
 * records and the editor options are shared by the whole process, so a test that changes an option
 * has to put it back. Materials must outlive the maps and undo records that hold them, which the
 * second fixture's destructor takes care of.
 */
#include "common/tests/logcapture.h"
#include "fgdlib/parser.h"
#include "iface/assetsystem.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/maptriangles.h"
#include "mapdoc/mesh/buildermesh.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshcorners.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshoverlays.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshrendering.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/mesh/meshtexturing.h"
#include "mapdoc/resources.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/worldraytrace.h"
#include "mathlib/kmatrix.h"
#include "movieobjects/meshconversion.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/edits.h"
#include "polygonmesh/queries.h"
#include "polygonmesh/tests/testmesh.h"
#include "polygonmesh/texcoords.h"
#include "standin_render/renderer.h"
#include "testmaterials.h"
#include "toolrender/meshes/samples.h"

namespace {

// Helpers are static where they need only a node. Those which create nodes or write files work on
// m_Map and m_Workspace of the base fixture.
struct MapMeshTest : MapDocTest {
    MapMeshTest() {
        // GoogleTest constructs the fixture anew for each test, but the data model is global. The
        // static makes the registration run once per process, and the comma operator turns it into
        // a value to initialize with.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
    }
    // Takes a plain CMapNode because it also serves as the callback of TestAllMapNodeTypes. A node
    // that is no mesh is left as it is.
    static void Fill(CMapNode& node) {
        auto* meshNode = ElementCast<CMapMeshBase>(&node);
        if (!meshNode) return;
        CTolmerPolyMesh& mesh = meshNode->GetPolyMesh();
        // Opened before the assignment, as the steps from here to the marking of the faces form
        // one change of the mesh.
        const CPolygonMeshChangeGuard change(mesh, "Make");
        // Two quads side by side in the plane z = 0, from x = 0 to 2 and y = 0 to 1. That gives 6
        // vertices and 8 face corners, numbers on which later expectations rest.
        mesh = MakeGrid(2, 1);
        // Has to follow the assignment, which replaces the whole mesh and with it any streams
        // added earlier.
        EnsureStandardStreams(mesh);
        AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/a.kmat");
        // The faces arrived by assignment instead of through an edit, so they are reported as new
        // by hand.
        mesh.MarkAllFacesChanged(MESH_FACE_ADDED);
    }
    // The scope ends with this function, so creation is a step of its own unless the caller
    // already has a scope open. An Undo after a later edit therefore returns to the filled grid
    // and not to an empty map.
    CMapMesh* Make() {
        const CUndoScope undo("Make");
        auto* node = m_Map.CreateNode<CMapMesh>("mesh");
        Fill(*node);
        return node;
    }
    // Entities with a material of their own.
    void DescribeTriggers() {
        // In spite of its name this holds whether the file was loaded. The game data lives in the
        // global editor options, so loading once is enough for later tests too, although the
        // workspace that held the file belongs to the first one. Each caller still checks the
        // stored result.
        static const bool isFirst = [this] {
            m_Workspace.Write("game/village/trigger.fgd", R"(
                @SolidClass metadata { auto_apply_material = "materials/trigger.kmat" } = trigger_once : "Trigger" [ ])");
            FGDErrors_t errors;
            const CUtlString files[] = {"trigger.fgd"};
            return LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors);
        }();
        EXPECT_TRUE(isFirst);
    }
    // Gives one point per vertex, with the node's transform applied, so a change shows up whether
    // it was made to the node or to the vertices.
    static std::vector<Vector> WorldPositions(const CMapMesh& node) {
        CUtlVector<Vector> points;
        node.GetVertexSnapPoints(points);
        return {points.begin(), points.end()};
    }
    // Compares by index, so both lists must have the same order. The size is asserted because the
    // loop would otherwise read past the end of b; a failed assertion leaves this function only,
    // and the calling test goes on. The tolerance allows for rounding in matrices and files.
    static void ExpectSame(const std::vector<Vector>& a, const std::vector<Vector>& b) {
        ASSERT_EQ(a.size(), b.size());
        for (size_t i = 0; i < a.size(); ++i) EXPECT_LT((a[i] - b[i]).Length(), 1e-3f) << i;
    }
    // These are values per face corner, not per vertex: two faces that meet at a vertex can have
    // different coordinates there. Callers compare them exactly, without a tolerance.
    static std::vector<Vector2D> Texcoords(const CMapMesh& node) {
        const auto values = node.GetPolyMesh().m_FaceVertexData.GetValues<Vector2D>(MeshSemantic::Texcoord);
        return {values.begin(), values.end()};
    }
    // Goes from the face to its material slot, from there to the name, and then lets the view's
    // data replace that name. With a view that maps a.kmat to b.kmat, a face with a.kmat gives
    // b.kmat. A view without data gives the mesh's own name.
    static CUtlString MaterialAt(const CMapMesh& node, FaceHandle_t face, const CMapMeshBase::InstanceIDs& view = {}) {
        const CTolmerPolyMesh& mesh = node.GetPolyMesh();
        const CUtlString& name = mesh.GetMaterialSlots()[GetFaceMaterialIndex(mesh, face)].name;
        const MeshInstanceData_t* data = node.FindInstanceData(view);
        return data ? data->GetMaterial(name) : name;
    }
    // Uses EXPECT because GoogleTest's ASSERT can only stand in functions that return void.
    static CMapMesh& OnlyMesh(CMapDoc& map) {
        const auto found = map.GetWorld()->GetAllChildrenOfType<CMapMesh>();
        EXPECT_EQ(found.Count(), 1);
        return *found[0];
    }
};

TEST_F(MapMeshTest, AllTypesOfNodes) { TestAllMapNodeTypes(Fill); }

TEST_F(MapMeshTest, IsSavedAsAPolygonMesh) {
    CMapMesh* node = Make();
    const CUndoScope undo("Edit");
    // A node away from the origin, so that the comparison of world positions covers its transform
    // as well as its vertices.
    node->SetOrigin({10, 0, 0});
    // Sets two bits, 1 and 2. Only the second one survives the file: 3 goes in, and 2 is expected
    // after loading.
    SetFaceFlags(node->GetPolyMesh(), node->GetPolyMesh().GetAllFaces(), 3, true);
    const std::string text = SaveText(m_Map);
    EXPECT_NE(text.find("\"meshData\" \"CDmePolygonMesh\""), std::string::npos);
    // The stored form is made for the file and dropped again. It stays on the node only if the
    // mesh couldn't be read completely, as the tests of damaged files show.
    EXPECT_FALSE(node->m_MeshData);

    CMapDoc loaded;
    ASSERT_TRUE(m_Map.SaveMapFile("maps/copy.kmap"));
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    CMapMesh& same = OnlyMesh(loaded);
    EXPECT_FALSE(same.m_MeshData);
    // Walks through the whole data model and so covers what saving m_Map left behind as well as
    // what loading did. Comparing the start of the type name also catches types whose names merely
    // begin that way.
    g_pDataModel->ForEachElement([](const CDmElement& element) {
        EXPECT_FALSE(std::string_view(element.GetTypeString()).starts_with("CDmePolygonMesh")) << "left in memory";
    });
    EXPECT_STREQ(same.GetDisplayName().Get(), "Mesh (2 faces)");
    ExpectSame(WorldPositions(same), WorldPositions(*node));
    EXPECT_EQ(Texcoords(same), Texcoords(*node));
    EXPECT_STREQ(same.GetPolyMesh().GetMaterialName(0), "materials/a.kmat");
    EXPECT_EQ(GetFaceFlags(same.GetPolyMesh(), same.GetPolyMesh().GetAllFaces()[0]), 2u) << "only this one is kept";
    // Nothing here sets the angle, so 40 degrees is what a new node starts with.
    EXPECT_FLOAT_EQ(same.m_flSmoothingAngle, 40);
    // A second trip through the file, this time starting from a mesh that was itself loaded. The
    // document is released in between, so the positions must come from what was written.
    ASSERT_TRUE(loaded.SaveMapFile("maps/copy.kmap"));
    loaded.ReleaseMapFile();
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    ExpectSame(WorldPositions(OnlyMesh(loaded)), WorldPositions(*node));
}

// Breaks one array of the stored mesh and expects the load to succeed with a warning, leaving a
// valid node that carries the unread data along through saving and loading.
TEST_F(MapMeshTest, DamagedMeshesStayInTheFile) {
    Make();
    std::string text = SaveText(m_Map);
    const std::string indices = "\"faceDataIndices\" \"int_array\"";
    const size_t place = text.find(indices), begin = text.find('[', place);
    ASSERT_NE(place, std::string::npos);
    // The replaced range stops before the closing bracket, which therefore still ends the array.
    // One entry is left where the mesh has more, so the array no longer fits the others.
    text.replace(begin, text.find(']', begin) - begin, "[ \"0\"");
    m_Workspace.Write("content/village/maps/damaged.kmap", text);
    CMapDoc loaded;
    LogCapture log;
    ASSERT_TRUE(loaded.LoadMapFile("maps/damaged.kmap"));
    EXPECT_NE(log.text.find("Mesh \"mesh\" can't be read; its data is kept."), std::string::npos) << log.text;
    EXPECT_TRUE(OnlyMesh(loaded).IsNodeValid());
    // This is another array of the same stored mesh. Finding it in the new text shows that the
    // unread data was written out again instead of an empty mesh.
    EXPECT_NE(SaveText(loaded, "maps/damaged.kmap").find("\"vertexDataIndices\" \"int_array\""), std::string::npos);
    loaded.ReleaseMapFile();
    // The saved file must still hold the damaged data, so that loading it puts the stored form on
    // the node once more.
    ASSERT_TRUE(loaded.LoadMapFile("maps/damaged.kmap"));
    EXPECT_TRUE(OnlyMesh(loaded).m_MeshData);
}

// Here the mesh is only partly unreadable: one face is shown and the other is lost. Until the
// first edit the file's own data is written back, since saving the live mesh would drop the lost
// face for good.
TEST_F(MapMeshTest, FacesThatCannotBeReadStayInTheFileUntilTheMeshIsEdited) {
    const CTolmerPolyMesh& whole = Make()->GetPolyMesh();
    std::string text = SaveText(m_Map);
    size_t place = text.find('[', text.find("\"edgeNextIndices\" \"int_array\""));
    ASSERT_NE(place, std::string::npos);
    const CUtlVector<HalfEdgeHandle_t> halfEdges = whole.GetAllHalfEdges();
    // Picks a half-edge of the second face, whose position in the list decides how far the loop
    // below walks through the stored array.
    const auto wrong = std::ranges::find(halfEdges, whole.GetFirstHalfEdgeOfFace(whole.GetAllFaces()[1]));
    // Each pass moves from one entry to the opening quote of the next by way of the comma between
    // them.
    for (auto i = halfEdges.begin(); i <= wrong; ++i) place = text.find('"', text.find(',', place + 1));
    // Writes 0 over the entry but leaves its closing quote alone. The link now leads elsewhere, so
    // the loops of half-edges no longer describe two proper faces.
    text.replace(place, text.find('"', place + 1) - place, "\"0");
    m_Workspace.Write("content/village/maps/merged.kmap", text);
    // Cuts out a stretch that begins at one of the mesh's arrays. The whole text can't be
    // compared, because the node is moved between two saves.
    const auto getStored = [](const std::string& map) { return map.substr(map.find("\"vertexEdgeIndices\""), 3000); };

    CMapDoc loaded;
    LogCapture log;
    ASSERT_TRUE(loaded.LoadMapFile("maps/merged.kmap"));
    EXPECT_NE(log.text.find("Mesh \"mesh\" is damaged, and 1 of its faces can't be shown."), log.text.npos) << log.text;
    CMapMesh& mesh = OnlyMesh(loaded);
    EXPECT_EQ(mesh.GetPolyMesh().GetFaceCount(), 1);
    // The work done in a frame must not count as an edit, or the kept data would be given up
    // merely by opening the map.
    loaded.FrameUpdate();
    for (int again = 0; again < 2; ++again) {
        EXPECT_EQ(getStored(SaveText(loaded, "maps/merged.kmap")), getStored(text)) << again;
        mesh.SetOriginAndAngles({100, 0, 0}, {0, 90, 0}); // is no edit of the mesh
    }
    {
        // The first real edit. From here on the live mesh is what counts, and the scope makes that
        // switch a step which can be undone.
        const CUndoScope undo("Edit");
        OffsetFacesAlongNormal(mesh.GetPolyMesh(), mesh.GetPolyMesh().GetAllFaces(), 1);
    }
    // The kept data takes part in undo: going back restores it, and the text matches the file
    // again. Redo drops it once more, so the text differs and m_MeshData is null.
    g_pDataModel->Undo();
    EXPECT_EQ(getStored(SaveText(loaded, "maps/merged.kmap")), getStored(text)) << "undone";
    g_pDataModel->Redo();
    EXPECT_NE(getStored(SaveText(loaded, "maps/merged.kmap")), getStored(text));
    EXPECT_FALSE(mesh.m_MeshData);
}

TEST_F(MapMeshTest, NewMeshesHaveHardEdgesWhereTheirAngleSaysSo) {
    const auto* node = m_Map.CreateNode<CMapMesh>("mesh");
    // The node stores its angle in degrees and the mesh stores the cosine, about 0.766 for 40
    // degrees. The node isn't filled here, so the mesh must have the value from its creation.
    EXPECT_NEAR(node->GetPolyMesh().GetSmoothingAngleCosine(), std::cos(40 * 3.14159265f / 180), 1e-5f);
}

TEST_F(MapMeshTest, FlippedFacesKeepTheirTextureCoordinates) {
    CMapMesh* node = Make();
    const CUndoScope undo("Flip");
    CTolmerPolyMesh& mesh = node->GetPolyMesh();
    {
        const CPolygonMeshChangeGuard change(mesh, "Fit");
        MeshStreamWriter<Vector2D> texcoords(mesh.m_FaceVertexData, MeshSemantic::Texcoord);
        // Gives each corner a value of its own, so that a mix-up can't go unseen: corner 2 gets
        // (4, 1/3) and corner 3 gets (9, 1/4).
        for (size_t i = 0; i < texcoords.values.size(); ++i) texcoords.values[i] = {float(i * i), 1 / float(i + 1)};
    }
    // Flipping reverses the order of the corners, so the values are compared as a sorted set. The
    // projection to a pair supplies the order, by x and then by y.
    const auto sorted = [&] {
        std::vector<Vector2D> values = Texcoords(*node);
        std::ranges::sort(values, {}, [](const Vector2D& v) { return std::pair(v.x, v.y); });
        return values;
    };
    const std::vector<Vector2D> before = sorted();
    FlipAllFaces(mesh);
    EXPECT_EQ(sorted(), before);
}

// Follows one slot from a.kmat to trigger.kmat and back as the mesh is tied to an entity, the
// entity gets a class, and the mesh returns to the world. The last step shows that the mesh's
// former material is remembered.
TEST_F(MapMeshTest, TheMaterialIsThatOfTheEntity) {
    DescribeTriggers();
    CMapMesh* wall = Make();
    CMapGameDataNode* trigger;
    {
        const CUndoScope undo("Make");
        // Created in a scope of its own, so that undoing a later step takes back that step alone
        // and the entity stays.
        trigger = m_Map.CreateNode<CMapGameDataNode>("trigger");
    }
    const auto expectMaterial = [&](const char* name) {
        EXPECT_STREQ(wall->GetPolyMesh().GetMaterialSlots()[0].name.Get(), name);
    };
    // Ends with Redo, which leaves the document in the state after the edit, where the next step
    // begins.
    const auto undoAndRedo = [&](const char* before, const char* after) {
        expectMaterial(after);
        g_pDataModel->Undo();
        expectMaterial(before);
        g_pDataModel->Redo();
        expectMaterial(after);
    };
    {
        const CUndoScope undo("Tie");
        trigger->AddChild(wall);
    }
    // The entity has no class yet, and so there is no material to take over.
    expectMaterial("materials/a.kmat");
    {
        const CUndoScope undo("Class");
        trigger->ChangeGameClass("trigger_once");
    }
    undoAndRedo("materials/a.kmat", "materials/trigger.kmat");
    {
        const CUndoScope undo("Untie");
        m_Map.GetWorld()->AddChild(wall);
    }
    undoAndRedo("materials/trigger.kmat", "materials/a.kmat");
}

// Marks the axes as out of date, which an edit resolves by working them out from the coordinates.
// Undo has to bring back the mark along with the old axes. Without it the second nudge would trust
// those axes and could arrive at other coordinates than the first.
TEST_F(MapMeshTest, UndoKnowsThatTextureAxesAreOutOfDate) {
    CMapMesh* node = Make();
    node->GetPolyMesh().SetTextureAxesDirty();
    const auto nudge = [&] {
        const CUndoScope undo("Nudge");
        OffsetFacesAlongNormal(node->GetPolyMesh(), node->GetPolyMesh().GetAllFaces(), 1);
    };
    nudge();
    const std::vector<Vector2D> texcoords = Texcoords(*node);
    EXPECT_FALSE(node->GetPolyMesh().AreTextureAxesDirty());
    g_pDataModel->Undo();
    EXPECT_TRUE(node->GetPolyMesh().AreTextureAxesDirty());
    nudge();
    EXPECT_EQ(Texcoords(*node), texcoords);
}

TEST_F(MapMeshTest, EditsAreUndone) {
    CMapMesh* node = Make();
    const auto before = WorldPositions(*node);
    {
        // One scope holds a change of shape and a change of material, so a single Undo must take
        // back both.
        const CUndoScope undo("Push");
        OffsetFacesAlongNormal(node->GetPolyMesh(), node->GetPolyMesh().GetAllFaces(), 8);
        AssignMaterialToFaces(node->GetPolyMesh(), node->GetPolyMesh().GetAllFaces(), "materials/b.kmat");
    }
    const auto after = WorldPositions(*node);
    // The grid lies in z = 0 and faces up, so an offset of 8 along the normal ends at z = 8.
    EXPECT_FLOAT_EQ(after[0].z, 8);
    // Runs twice, since a record has to remain usable after it was undone and redone.
    for (int i = 0; i < 2; ++i) {
        g_pDataModel->Undo();
        ExpectSame(WorldPositions(*node), before);
        EXPECT_STREQ(node->GetPolyMesh().GetMaterialSlots()[0].name.Get(), "materials/a.kmat");
        g_pDataModel->Redo();
        ExpectSame(WorldPositions(*node), after);
        EXPECT_STREQ(node->GetPolyMesh().GetMaterialSlots()[0].name.Get(), "materials/b.kmat");
    }
}

// Works out the expected points from the matrices alone and lets them pile up over the steps, so
// an error in one step also shows in those that follow.
TEST_F(MapMeshTest, VerticesGoWhereTheMatrixPutsThem) {
    CMapMesh* node = Make();
    const CUndoScope undo("Move");
    // The node is moved and turned first. A matrix that was wrongly applied in the node's own
    // space would then give other points.
    node->SetOriginAndAngles({4, 5, 6}, {0, 30, 0});
    std::vector<Vector> expected = WorldPositions(*node);
    // The fourth column is the offset. The last matrix takes (1, 1, 1) to (2, 1, 4), as z becomes
    // 3 * 1 + 1.
    const matrix3x4_t matrices[] = {
        {{{1, 0, 0, 8}, {0, 1, 0, 0}, {0, 0, 1, 0}}},  // moves
        {{{0, -1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}}}, // turns
        {{{2, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 3, 1}}},  // scales
    };
    for (const matrix3x4_t& matrix : matrices) {
        KMatrix full;
        // Copies the three rows that matrix3x4_t has and leaves the fourth as KMatrix sets it up.
        for (int row = 0; row < 3; ++row) std::copy_n(matrix[row], 4, full[row]);
        node->DoTransform(full);
        for (Vector& position : expected) position = matrix.TransformVector(position);
        ExpectSame(WorldPositions(*node), expected);
    }
    // Scaling goes into the vertices, so the node's own scales stay at 1 even after the last
    // matrix.
    EXPECT_EQ(node->GetScales(), Vector(1, 1, 1));
    // Moving the pivot changes the origin and the vertices in opposite ways. Baking then moves the
    // whole transform into the vertices. Neither may shift a point in the world.
    node->CenterPivot();
    ExpectSame(WorldPositions(*node), expected);
    node->BakeTransform();
    EXPECT_EQ(node->GetOrigin(), Vector());
    ExpectSame(WorldPositions(*node), expected);
    // Mirrors at the plane x = 2, so x becomes 2 * 2 - x: a point at 5 goes to -1.
    node->Mirror({1, 0, 0}, 2);
    for (Vector& position : expected) position.x = 4 - position.x;
    ExpectSame(WorldPositions(*node), expected);
}

TEST_F(MapMeshTest, TexturesStayOnFacesOrInTheWorld) {
    GeneralOptions_t& options = GetEditorOptions().m_General;
    CMapMesh* node = Make();
    const CUndoScope undo("Move");
    const auto before = Texcoords(*node);
    node->SetOrigin({3, 0, 0});
    EXPECT_EQ(Texcoords(*node), before);
    // The option is global. Up to the line that restores it there are only EXPECTs, which don't
    // leave the test early.
    options.m_bLockingTextures = false;
    // With the lock off, the texture stays in place in the world while the face slides over it, so
    // the coordinates must change.
    node->SetOrigin({0, 0, 0});
    EXPECT_NE(Texcoords(*node), before);
    const auto inWorld = Texcoords(*node);
    node->SetAngles({0, 90, 0});
    EXPECT_EQ(Texcoords(*node), inWorld) << "what is turned takes its texture along";
    options.m_bLockingTextures = true;
}

// Gives the mesh two reasons to be hidden, one by its material and one by its exclusion from
// visibility. Both must work in a document for editing and neither in one opened for a build.
TEST_F(MapMeshTest, OptionsOfTheEditorHideNothingInABuild) {
    TestMaterials materials;
    materials.materials["materials/a.kmat"].ints[kMaterialIsForTools] = 1;
    CEditorOptions& options = GetEditorOptions();
    options.m_General.m_bShowNoDrawBrushes = false;
    options.m_bShowVisBlockersOnly = true;
    for (const bool isBuilt : {false, true}) {
        // Declared before the map and so destroyed after it, which keeps undo off for the whole
        // life of this short-lived document.
        const CDisableUndo disableUndo;
        CMapDoc map(isBuilt ? uint32_t(MAPDOC_NOT_INTERACTIVE) : 0);
        ASSERT_TRUE(map.NewMap("maps/options.kmap"));
        auto* mesh = map.CreateNode<CMapMesh>("mesh");
        Fill(*mesh);
        mesh->Set(&CMapMesh::m_bVisExclude, true);
        // The options take effect on nodes and faces during the frame's update, so visibility can
        // only be checked after it.
        map.FrameUpdate();
        EXPECT_EQ(mesh->IsVisible(), isBuilt);
        EXPECT_EQ(IsFaceVisible(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces()[0]), isBuilt);
    }
    options.m_General.m_bShowNoDrawBrushes = true;
    options.m_bShowVisBlockersOnly = false;
}

TEST_F(MapMeshTest, BelongsToItsEntity) {
    // The lambda closes its undo scope before Make opens another, which keeps the two creations
    // apart.
    auto* entity = [&] {
        const CUndoScope undo("Make");
        return m_Map.CreateNode<CMapGameDataNode>("entity");
    }();
    CMapMesh* node = Make();
    EXPECT_EQ(node->GetEffectivePhysicsType(), MapPhysicsType_t::Mesh);
    const CUndoScope undo("Attach");
    entity->AddChild(node);
    // Nobody set a physics type on the node. It follows from the parent: a mesh directly in the
    // world is a Mesh, and one under an entity is ConvexMulti.
    EXPECT_EQ(node->GetEffectivePhysicsType(), MapPhysicsType_t::ConvexMulti);
    EXPECT_EQ(node->ComputeBuildFlags(), 0x4000u);
    entity->SetKeyValue("krad_brush_cast_shadows", "0");
    // Shadows switched off on the entity add 0xA000 to the 0x4000 that the mesh has for belonging
    // to one: 0x4000 + 0xA000 = 0xE000.
    EXPECT_EQ(node->ComputeBuildFlags(), 0xE000u);
}

TEST_F(MapMeshTest, RaysCanLeaveOutWhatTheUserDrags) {
    CMapMesh* node = Make();
    const auto isHit = [&] {
        // Starts 100 above the first face and runs 200 down, so it passes through z = 0. The last
        // argument names the flags of meshes to leave out; a mesh has this one just while it is
        // being dragged.
        return m_Map.GetWorld()->GetRayTracing().TraceLine({0.5f, 0.5f, 100}, {0, 0, -1}, 200, 0x2000000).has_value();
    };
    EXPECT_TRUE(isHit());
    node->BeginTransform(1);
    EXPECT_FALSE(isHit());
    node->EndTransform();
    EXPECT_TRUE(isHit());
    // A setting of the world reaches the meshes in it. No entity is involved, so this flag stands
    // alone.
    m_Map.GetWorld()->SetHasTileObjects(true);
    EXPECT_EQ(node->ComputeBuildFlags(), 0x1000000u);
}

TEST_F(MapMeshTest, HasPropertiesOfItsOwn) {
    CMapMesh* node = Make();
    const CUndoScope undo("Edit");
    // The rows run in order on one node, and the order matters: an unknown shadow mode keeps the
    // previous value, here the one from the row before. An unknown physics type becomes none
    // instead. Alpha drops its fraction and is limited to 0 to 255. SetPropertyValue reports
    // success even for such values.
    const struct {
        const char *name, *value, *expected;
    } cases[] = {
        {"Physics Type", "Convex_Multi", "convex_multi"},
        {"Physics Type", "sponge", "none"},
        {"Cast Shadows", "kDisableShadows_All", "kDisableShadows_All"},
        {"Cast Shadows", "sometimes", "kDisableShadows_All"},
        {"Alpha", "127.9", "127"},
        {"Alpha", "300", "255"},
        {"Alpha", "-5", "0"},
        {"Name", "wall", "wall"},
        {"Smoothing Angle", "60", "60"},
    };
    for (const auto& [name, value, expected] : cases) {
        EXPECT_TRUE(node->SetPropertyValue(name, value)) << name;
        CUtlString text;
        EXPECT_TRUE(node->GetPropertyValue(name, text));
        EXPECT_STREQ(text.Get(), expected) << name;
    }
    // Reads the field behind the property, to see that the text was turned into the value that the
    // code works with.
    EXPECT_EQ(node->m_nDisableShadows, int(DISABLE_ALL_SHADOWS));
    CUtlVector<ToolAttrStringChoice_t> choices;
    EXPECT_TRUE(node->GetPropertyChoices("Physics Type", choices));
    EXPECT_EQ(choices.Count(), 5);
}

TEST_F(MapMeshTest, MaterialsAreListedAndReplaced) {
    CMapMesh* node = Make();
    const CUndoScope undo("Rename");
    // Now each face has a material of its own, which allows one to be replaced while the other
    // must stay.
    AssignMaterialToFaces(node->GetPolyMesh(), std::array{node->GetPolyMesh().GetAllFaces()[1]}, "materials/b.kmat");
    CMapResourceRegistrationTable used;
    // ProcessResources visits the same names for both tables: the first one only collects them,
    // the second one answers with replacements. A name without a replacement, such as b.kmat, is
    // kept.
    node->ProcessResources(used);
    ASSERT_EQ(used.GetResources().size(), 2u);
    CMapResourceReplacementTable table;
    table.AddReplacement("materials/a.kmat", "materials/c.kmat");
    node->ProcessResources(table);
    const CTolmerPolyMesh& mesh = node->GetPolyMesh();
    EXPECT_STREQ(GetFaceMaterialName(mesh, mesh.GetAllFaces()[0]), "materials/c.kmat");
    EXPECT_STREQ(GetFaceMaterialName(mesh, mesh.GetAllFaces()[1]), "materials/b.kmat");
}

// The mesh exists before its material does. When the file appears, the mesh must load it and add
// the streams that it reads, without a step in the undo history.
TEST_F(MapMeshTest, MaterialsMayBeWrittenLater) {
    TestMaterials host;
    CMapMesh* node = Make();
    const CTolmerPolyMesh& mesh = node->GetPolyMesh();
    {
        const CUndoScope undo("Move");
        node->SetOrigin({0, 0, 8});
    }
    const int steps = g_pDataModel->GetUndoRecordCount();
    EXPECT_FALSE(mesh.GetMaterialResource(0));
    // Set before the notification, because the mesh looks at the inputs when the material is
    // loaded.
    host.materials["materials/a.kmat"].inputs = {"VertexPaintBlendParams"};
    m_Workspace.Write("content/village/materials/a.kmat", "");
    g_pAssetSystem->NotifyPathChanged("c:/content/village/materials/a.kmat");
    EXPECT_TRUE(mesh.GetMaterialResource(0));
    const auto hasData = [&] { return GetExtraAttributeStreamId(mesh, ExtraMeshStream::BlendParams).IsValid(); };
    EXPECT_TRUE(hasData()) << "which it reads";
    EXPECT_EQ(g_pDataModel->GetUndoRecordCount(), steps);
    // Returns to a state recorded before the material existed. The stream has to be there as well,
    // or the material would lack data that it reads.
    g_pDataModel->Undo();
    EXPECT_TRUE(hasData()) << "also as it was before";
    g_pDataModel->Redo();
    EXPECT_TRUE(hasData());
    m_Map.ReleaseMapFile(); // before the materials go
    // Undo records can hold materials too. They are wiped here because the material table is local
    // to this test and ends before the fixture does.
    g_pDataModel->WipeUndo();
}

TEST_F(MapMeshTest, CopiesAreComplete) {
    CMapMesh* node = Make();
    const CUndoScope undo("Copy");
    node->m_flFadeMinDist = 100;
    // A copy must not take this stream along, yet it still counts as equivalent below, so the
    // comparison doesn't depend on baked light.
    AddExtraAttributeStream(node->GetPolyMesh(), ExtraMeshStream::PerVertexLighting);
    CMapNode* source = node;
    const auto clones = m_Map.CloneObjects({&source, 1});
    ASSERT_EQ(clones.Count(), 1);
    auto* clone = ElementCast<CMapMesh>(clones[0]);
    ExpectSame(WorldPositions(*clone), WorldPositions(*node));
    EXPECT_FLOAT_EQ(clone->m_flFadeMinDist, 100);
    EXPECT_FALSE(GetExtraAttributeStreamId(clone->GetPolyMesh(), ExtraMeshStream::PerVertexLighting).IsValid())
        << "light was baked for another place";
    EXPECT_TRUE(clone->IsEquivalentTo(*node));
    OffsetFacesAlongNormal(clone->GetPolyMesh(), clone->GetPolyMesh().GetAllFaces(), 1);
    EXPECT_FALSE(clone->IsEquivalentTo(*node));
}

// A view is named by a list of node ids whose order matters: {3, 7} isn't {7, 3} and finds no
// data. Applying a view's data writes its materials into the mesh, after which the plain view
// shows them too.
TEST_F(MapMeshTest, EachViewMayHaveMaterialsOfItsOwn) {
    CMapMesh* node = Make();
    const CUndoScope undo("Edit");
    const FaceHandle_t face = node->GetPolyMesh().GetAllFaces()[0];
    node->GetOrCreateInstanceData({7, 3}).materials = {{"materials/a.kmat", "materials/b.kmat"}};
    EXPECT_EQ(MaterialAt(*node, face), "materials/a.kmat");
    EXPECT_EQ(MaterialAt(*node, face, {7, 3}), "materials/b.kmat");
    EXPECT_EQ(MaterialAt(*node, face, {3, 7}), "materials/a.kmat");
    node->ApplyInstanceData(*node->FindInstanceData({7, 3}));
    EXPECT_EQ(MaterialAt(*node, face), "materials/b.kmat");
}

// The data of a view is stored under the path of ids that leads to the mesh. Moving an instance
// into a prefab makes that path longer, from {instance} to {prefab, instance}, and the data has to
// move with it.
TEST_F(MapMeshTest, AViewKeepsItsMaterialsWhenTheInstanceGoesIntoAnotherMap) {
    const CUndoScope undo("Edit");
    CMapDoc room;
    // The room is written to disk because the prefab refers to it by path.
    ASSERT_TRUE(room.NewMap("maps/room.kmap") && room.SaveMapFile());
    auto* prefab = m_Map.CreateNode<CMapPrefab>("");
    prefab->SetTargetMapPath("maps/room.kmap");
    CMapMesh* mesh = Make();
    CMapInstance* instances[2];
    for (CMapInstance*& instance : instances) {
        instance = m_Map.CreateNode<CMapInstance>("");
        instance->SetTarget(mesh);
        mesh->GetOrCreateInstanceData({instance->m_nNodeID}).materials = {{"materials/a.kmat", "materials/b.kmat"}};
    }
    for (CMapInstance* instance : instances) { // the first one leaves the mesh to the other, and takes a copy
        ASSERT_TRUE(prefab->AddChild(instance));
        // Asks the instance for its target again, as it may now be a copy in the other map and no
        // longer the mesh made above.
        const auto* shown = static_cast<const CMapMesh*>(instance->GetTarget());
        EXPECT_TRUE(shown->FindInstanceData({prefab->m_nNodeID, instance->m_nNodeID}));
    }
}

// Views replace materials by name and not by slot number. Slots are renumbered when a material
// drops out, and a view that relied on numbers would then show the wrong one.
TEST_F(MapMeshTest, MaterialsOfAViewFollowThoseOfTheMesh) {
    CMapMesh* node = Make();
    CTolmerPolyMesh& mesh = node->GetPolyMesh();
    const CUtlVector<FaceHandle_t> faces = mesh.GetAllFaces();
    const auto seen = [&](int face) { return MaterialAt(*node, faces[face], {7}); };
    {
        const CUndoScope undo("Assign");
        AssignMaterialToFaces(mesh, std::array{faces[1]}, "materials/b.kmat");
    }
    // Stands outside the undo scopes, so the Undo below takes back the assignment but leaves this
    // entry in place.
    node->GetOrCreateInstanceData({7}).materials = {{"materials/b.kmat", "materials/own.kmat"}};
    {
        const CUndoScope undo("Assign"); // the first material goes, and the other one gets its number
        AssignMaterialToFaces(mesh, faces, "materials/b.kmat");
    }
    EXPECT_EQ(seen(0), "materials/own.kmat");
    g_pDataModel->Undo();
    EXPECT_EQ(seen(0), "materials/a.kmat");
    EXPECT_EQ(seen(1), "materials/own.kmat");
    {
        const CUndoScope undo("Replace");
        CMapResourceReplacementTable table;
        // Changes both sides of the view's entry: b.kmat to own.kmat becomes c.kmat to new.kmat.
        // If only the mesh were renamed, the entry would no longer match and face 1 would show
        // c.kmat.
        table.AddReplacement("materials/b.kmat", "materials/c.kmat");
        table.AddReplacement("materials/own.kmat", "materials/new.kmat");
        node->ProcessResources(table);
    }
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(seen(1), "materials/new.kmat");
        g_pDataModel->Undo();
        EXPECT_EQ(seen(1), "materials/own.kmat");
        g_pDataModel->Redo();
    }
}

// Turns on one kind of overlay at a time and counts what is drawn for it.
TEST_F(MapMeshTest, ShowsWhatTheUserWantsToSee) {
    CMapMesh* node = Make();
    const CUndoScope undo("Edit");
    CTolmerPolyMesh& mesh = node->GetPolyMesh();
    node->SetOrigin({10, 0, 0});
    EXPECT_TRUE(BuildMeshOverlays(*node).lines.empty());
    // Adds an invalid handle, which must be skipped: 4 lines are the edges of the one real face.
    node->SetHighlightedFaces(std::array{mesh.GetAllFaces()[0], FaceHandle_t()});
    EXPECT_EQ(BuildMeshOverlays(*node).lines.Count(), 4);
    EXPECT_EQ(BuildMeshOverlays(*node).lines[0].fromColor, Color(255, 0, 0, 255));
    // The highlight has to go first, or its lines would be counted with those of the display
    // flags.
    node->SetHighlightedFaces({});
    node->SetDisplayFlags(MESHDISPLAY_VERTICES | MESHDISPLAY_SMOOTHING);
    // One hard edge accounts for the single line, and the 6 points are the vertices of the grid.
    AssignSmoothingModeToEdges(mesh, std::array{mesh.GetAllEdges()[0]}, MESH_EDGE_HARD);
    EXPECT_EQ(BuildMeshOverlays(*node).points.Count(), 6);
    EXPECT_EQ(BuildMeshOverlays(*node).lines.Count(), 1);
    node->SetDisplayFlags(MESHDISPLAY_NORMALS);
    const MeshOverlays_t normals = BuildMeshOverlays(*node);
    ASSERT_EQ(normals.lines.Count(), 16);
    // Lines of normals are 8 units long and point up from the flat grid. Subtracting the ends
    // leaves the node's position out of it.
    EXPECT_LT((normals.lines[0].to - normals.lines[0].from - Vector(0, 0, 8)).Length(), 1e-4f);
    EXPECT_EQ(CollectSnapshotPoints(mesh).positions.Count(), 6);
    EXPECT_EQ(CollectSnapshotPoints(mesh).normals.Count(), 6);
}

// Converts the node for the builder in both spaces and reads the result back as a mesh. Hidden
// faces are left out, so 1 of 2 remains, while the node itself keeps both.
TEST_F(MapMeshTest, IsBuiltAsItIsSeen) {
    CMapMesh* node = Make();
    const CUndoScope undo("Edit");
    CTolmerPolyMesh& mesh = node->GetPolyMesh();
    node->SetOrigin({0, 0, 64});
    node->m_bPhysicsSimplificationOverride = true;
    node->m_flPhysicsSimplificationError = 0.5f;
    SetFaceFlags(mesh, std::array{mesh.GetAllFaces()[0]}, MAPFACE_HIDDEN_FOR_BUILD, true);
    for (const bool inNodeSpace : {false, true}) {
        std::optional<BuilderMeshRecord_t> record = ConvertMeshForBuilder(*node, {.inNodeSpace = inNodeSpace});
        ASSERT_TRUE(record);
        EXPECT_FLOAT_EQ(record->simplificationError, 0.25f);
        DmElementHandle_t root;
        ASSERT_TRUE(
            g_pDataModel->Unserialize(record->mesh, "binary", "dmx", "built", DmIdConflictPolicy_t::NewId, &root));
        auto* built = g_pDataModel->GetElement<CDmeMesh>(root);
        ASSERT_TRUE(built);
        EXPECT_FLOAT_EQ(built->GetValue<float>("physicsSimplificationError"), 0.25f);
        CPolygonMesh result;
        EXPECT_TRUE(ConvertDmeMeshToPolygonMesh(result, *built));
        EXPECT_EQ(result.GetFaceCount(), 1);
        // The node stands at z = 64 over a grid at z = 0. In the node's own space that height is
        // left out, in the world's space it is added to the vertices.
        EXPECT_FLOAT_EQ(result.GetPositions()[0].z, inNodeSpace ? 0.0f : 64.0f);
    }
    EXPECT_EQ(mesh.GetFaceCount(), 2) << "the node stays as it is";
}

// Puts a CDmeMesh on the node beside its own mesh. Loading turns it into the node's mesh and
// removes the attribute; it replaces the other mesh, hence 6 vertices and not 12.
TEST_F(MapMeshTest, ReadsMeshesOfModellingPackages) {
    CMapMesh* node = Make();
    {
        const CDisableUndo disableUndo;
        // Created with the node's file id, so that it belongs to the same file and is saved with
        // it.
        auto* mesh = g_pDataModel->CreateElement<CDmeMesh>("", node->GetFileId());
        // A copy, so the shift by 100 doesn't touch the node's own mesh.
        CPolygonMesh moved = node->GetPolyMesh();
        TransformGeometry(moved, {{{1, 0, 0, 100}, {0, 1, 0, 0}, {0, 0, 1, 0}}});
        ConvertPolygonMeshToDmeMesh(*mesh, moved);
        node->SetValue("dmemesh", mesh->GetHandle());
    }
    ASSERT_TRUE(m_Map.SaveMapFile("maps/old.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/old.kmap"));
    CMapMesh& same = OnlyMesh(loaded);
    EXPECT_FALSE(same.GetAttribute("dmemesh"));
    // The vertices span x from 100 to 102 and y from 0 to 1. Their middle, (101, 0.5, 0), becomes
    // the origin, while the points stay where they were in the world.
    EXPECT_LT((same.GetOrigin() - Vector(101, 0.5f, 0)).Length(), 1e-4f) << "the middle";
    EXPECT_EQ(WorldPositions(same).size(), 6u);
    EXPECT_NEAR(same.GetWorldBounds().m_vMaxBounds.x, 102, 1e-3f);
}

TEST_F(MapMeshTest, IsHitAndMeasuredWhereItStands) {
    CMapMesh* node = Make();
    const CUndoScope undo("Move");
    node->SetOrigin({100, 0, 50});
    m_Map.FrameUpdate();
    EXPECT_NEAR(node->GetWorldBounds().m_vMaxBounds.x, 102, 1e-3f);
    // The grid is flat, yet its bounds are 0.001 high, so that they have some extent along each
    // axis.
    EXPECT_NEAR(node->GetWorldBounds().m_vMaxBounds.z - node->GetWorldBounds().m_vMinBounds.z, 0.001f, 1e-4f);

    Ray_t ray;
    ray.start = VectorAligned{Vector(100.5f, 0.5f, 60)};
    // Goes from z = 60 to 40 and meets the mesh halfway, at z = 50.
    ray.delta = VectorAligned{Vector(0, 0, -20)};
    CHitTestQuery query(ray);
    node->HitTestOwnContent(query, g_MatrixIdentity);
    ASSERT_EQ(query.GetResults().size(), 1u);
    EXPECT_EQ(query.GetResults()[0].owner, node);
    EXPECT_LT((query.GetResults()[0].position - Vector(100.5f, 0.5f, 50)).Length(), 1e-3f);

    // The node's matrix brings its triangles into the world, and the box is given in the same
    // space. It touches a small part of one quad, so one or both of its triangles may be returned:
    // 3 to 6 positions, in whole triangles.
    MapTriangleQuery_t box{.toSpace = node->GetTransformMatrix(), .wantsNormals = true};
    box.box.Init({100.1f, 0.1f, 49}, {100.2f, 0.2f, 51});
    MapTriangles_t triangles;
    node->GetTrianglesInBox(box, triangles);
    EXPECT_EQ(triangles.positions.Count() % 3, 0);
    EXPECT_GE(triangles.positions.Count(), 3);
    EXPECT_LE(triangles.positions.Count(), 6);
    EXPECT_EQ(triangles.normals.Count(), triangles.positions.Count());
}

} // namespace

// --- Buffers --------------------------------------------------------------------------------------------

struct MapMeshRenderingTest : MapMeshTest {
    // This body runs before the members are destroyed, and m_Map, a member of the base, would only
    // go after them. Without the release, map and undo records would outlive the materials they
    // refer to.
    ~MapMeshRenderingTest() override {
        m_Map.ReleaseMapFile(); // which holds materials
        g_pDataModel->WipeUndo();
    }
    TestMaterials m_Materials;
    StandInRenderer m_Renderer;
};

// A mesh takes flags for rays from its entity, from the material in use and from the shadow
// setting. Each trace names flags to leave out, and an empty name means that nothing was hit. The
// results must be current even while the undo scope is open and without a frame's update.
TEST_F(MapMeshRenderingTest, RaysKnowWhatEntitiesMakeOfTheirMeshes) {
    DescribeTriggers();
    // Indexing alone creates the entry, so the material exists with default values.
    m_Materials.materials["materials/a.kmat"];
    m_Materials.materials["materials/trigger.kmat"].ints[kMaterialIsForTools] = 1;
    CMapMesh* node = Make();
    const auto trace = [&](uint32_t excludeFlags) {
        const auto hit = m_Map.GetWorld()->GetRayTracing().TraceLine({0.5f, 0.5f, 9}, {0, 0, -1}, 20, excludeFlags);
        return std::string(hit ? hit->material->name : "");
    };
    EXPECT_EQ(trace(0x4100), "materials/a.kmat");
    const CUndoScope undo("Tie");
    auto* entity = m_Map.CreateNode<CMapGameDataNode>("entity");
    entity->AddChild(node);
    EXPECT_EQ(trace(0x4000), "") << "it belongs to an entity";
    EXPECT_EQ(trace(0x100), "materials/a.kmat");
    entity->ChangeGameClass("trigger_once");
    EXPECT_EQ(trace(0), "materials/trigger.kmat");
    EXPECT_EQ(trace(0x100), "") << "a material for tools";
    entity->SetKeyValue("krad_brush_cast_shadows", "0");
    EXPECT_EQ(trace(0x8000), "");
    m_Map.GetWorld()->AddChild(node);
    // Back in the world the mesh loses what the entity gave it. Excluding 0x4000, 0x8000 and 0x100
    // together, which is 0xC100, no longer stops the ray.
    EXPECT_EQ(trace(0xC100), "materials/a.kmat");
}

TEST_F(MapMeshRenderingTest, MaterialsMaySayHowLargeTheirTextureCounts) {
    m_Materials.materials["materials/a.kmat"].width = 1024, m_Materials.materials["materials/a.kmat"].height = 256;
    m_Materials.materials["materials/b.kmat"].mapping = {100, 30};
    // A material's own mapping comes before the size of its texture, and without a material the
    // size is 512 by 512.
    EXPECT_EQ(GetMaterialMappingSize(LoadMaterial("materials/a.kmat")), Vector2D(1024, 256));
    EXPECT_EQ(GetMaterialMappingSize(LoadMaterial("materials/b.kmat")), Vector2D(100, 30));
    EXPECT_EQ(GetMaterialMappingSize({}), Vector2D(512, 512));
}

// As with palettes and gradients.
TEST_F(MapMeshRenderingTest, FacesKeepTheColourThatTheyShow) {
    // One texture is four times as large as the other. Coordinates that depended on the size would
    // change visibly when the materials are swapped.
    for (const auto& [name, size] : {std::pair("materials/a.kmat", 256), std::pair("materials/b.kmat", 1024)})
        m_Materials.materials[name].width = m_Materials.materials[name].height = size;
    // With steps of 0 or nearly 0, a face shows a single colour and its coordinates hardly change
    // over its surface, so they barely tell how the axes should run. The step of 0.1 is an
    // ordinary mapping for comparison.
    for (const float step : {0.0f, 0.0001f, 0.1f}) { // of the second coordinate along y
        const auto colour = [&](const Vector& position) { return Vector2D(0.3f, 0.7f + step * position.y); };
        CMapMesh* node = Make();
        const CUndoScope undo("Paint");
        CTolmerPolyMesh& mesh = node->GetPolyMesh();
        // Hands over each corner's stored value and the one expected at its present position. The
        // writer is made anew for each call, since cutting an edge adds corners.
        const auto forEachCorner = [&](auto&& use) {
            const MeshStreamWriter<Vector2D> texcoords{mesh.m_FaceVertexData, GetTexcoordStreamId(mesh, 0)};
            for (const HalfEdgeHandle_t corner : FindHalfEdgesOfFaces(mesh, mesh.GetAllFaces()))
                use(texcoords.values[size_t(mesh.GetFaceVertexDataIndex(corner))],
                    colour(mesh.GetPosition(mesh.GetHalfEdgeVertex(corner))));
        };
        forEachCorner([](Vector2D& texcoord, const Vector2D& expected) { texcoord = expected; });
        // The coordinates were written directly, so the axes no longer agree with them. Without
        // the mark the next edit would calculate from the old axes and lose the colour.
        mesh.SetTextureAxesDirty();
        const auto expectColours = [&](const char* edit) {
            forEachCorner([&](const Vector2D& texcoord, const Vector2D& expected) {
                EXPECT_LT((texcoord - expected).Length(), 0.003f) << edit << " " << step;
            });
        };
        {
            const CPolygonMeshChangeGuard change(mesh, "Move");
            matrix3x4_t move;
            move.SetColumn(3, {30, 20, 0});
            // Moves one vertex by (30, 20). At a step of 0.1 its second coordinate must grow by 20
            // * 0.1 = 2, and at 0 it must not change.
            TransformPositions(mesh, std::array{mesh.GetAllVertices()[0]}, move);
        }
        expectColours("moved");
        {
            const CPolygonMeshChangeGuard change(mesh, "Cut");
            const auto [a, b] = mesh.GetEdgeVertices(FindEdgesOfFaces(mesh, mesh.GetAllFaces())[0]);
            // The new vertex has no coordinates to keep. It must get those that belong to the
            // middle of the edge.
            AddVertexToEdge(mesh, a, b, 0.5f);
        }
        expectColours("cut");
        if (step == 0.1f) continue; // it is as long on any texture
        AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/b.kmat");
        expectColours("another material");
        {
            const CPolygonMeshChangeGuard change(mesh, "Shift");
            const MeshStreamWriter<Vector4D> axes{mesh.m_FaceData, MeshSemantic::TextureAxisU};
            for (Vector4D& axis : axes.values) axis.w += 1024; // a quarter of the texture in the world
            // Only the axes were changed. The mark has the coordinates worked out from them, and a
            // shift by a quarter takes x from 0.3 to 0.55. So even faces of one colour have axes
            // that can be used.
            mesh.MarkAllFacesChanged(int32_t(GetTextureCoordinateSetChangeFlags(0)));
        }
        forEachCorner([](const Vector2D& texcoord, const Vector2D&) { EXPECT_NEAR(texcoord.x, 0.55f, 1e-4f); });
    }
}

// A mesh drops streams that its material doesn't read. The trigger's material reads none, so tying
// the wall discards tint and second coordinates, and undo must restore the values and not just
// empty streams.
TEST_F(MapMeshRenderingTest, UndoBringsBackWhatTheMaterialOfTheEntityDoesNotRead) {
    DescribeTriggers();
    m_Materials.materials["materials/trigger.kmat"] = {};
    m_Materials.materials["materials/a.kmat"].inputs = {"uv1", "VertexPaintTintColor"};
    CMapMesh* wall = Make();
    CTolmerPolyMesh& mesh = wall->GetPolyMesh();
    CMapGameDataNode* trigger;
    {
        const CUndoScope undo("Paint");
        trigger = m_Map.CreateNode<CMapGameDataNode>("trigger");
        // The class is set before the wall is tied, so that tying alone swaps the material in the
        // first case.
        trigger->SetGameClassName("trigger_once");
        const CPolygonMeshChangeGuard change(mesh, "Paint");
        const std::vector colors(size_t(mesh.m_FaceVertexData.GetElementCount()), Vector4D(1, 0, 0, 1));
        SetFaceVertexStreamData(
            mesh, GetExtraAttributeStreamId(mesh, ExtraMeshStream::TintColor), int(colors.size()), colors.data());
        const MeshStreamWriter<Vector2D> lightmap{mesh.m_FaceVertexData, GetTexcoordStreamId(mesh, 1)};
        ASSERT_TRUE(lightmap);
        std::ranges::fill(lightmap.values, Vector2D(3, 4));
    }
    // Both streams must come and go together. The check for emptiness comes first, as there is no
    // element 0 to compare in an empty stream.
    const auto isPainted = [&] {
        const auto colors =
            mesh.m_FaceVertexData.GetValues<Vector4D>(GetExtraAttributeStreamId(mesh, ExtraMeshStream::TintColor));
        const auto lightmap = mesh.m_FaceVertexData.GetValues<Vector2D>(GetTexcoordStreamId(mesh, 1));
        EXPECT_EQ(colors.empty(), lightmap.empty());
        return !colors.empty() && colors[0] == Vector4D(1, 0, 0, 1) && lightmap[0] == Vector2D(3, 4);
    };
    // Leaves the edit undone at the end, unlike a plain redo loop, so that the wall is painted
    // again when the next case starts.
    const auto expectUndone = [&](const char* name, const auto& edit) {
        EXPECT_TRUE(isPainted()) << name;
        {
            const CUndoScope undo(name);
            edit();
        }
        for (int i = 0; i < 2; ++i) {
            EXPECT_FALSE(isPainted()) << name;
            g_pDataModel->Undo();
            EXPECT_TRUE(isPainted()) << name;
            g_pDataModel->Redo();
        }
        g_pDataModel->Undo();
    };
    expectUndone("Tie", [&] { trigger->AddChild(wall); });
    {
        const CUndoScope undo("Tie");
        // Without a class the entity has no material to give, so the wall keeps its streams when
        // tied. The change of class afterwards is then what discards them.
        trigger->SetGameClassName("");
        trigger->AddChild(wall);
    }
    expectUndone("Class", [&] { trigger->ChangeGameClass("trigger_once"); });
}

TEST_F(MapMeshRenderingTest, LoadedTriggersKeepTheirTextureCoordinates) {
    DescribeTriggers();
    m_Materials.materials["materials/trigger.kmat"] = {};
    CMapMesh* wall = Make();
    {
        const CUndoScope undo("Distort");
        auto* trigger = m_Map.CreateNode<CMapGameDataNode>("trigger");
        trigger->SetGameClassName("trigger_once");
        trigger->AddChild(wall);
        CTolmerPolyMesh& mesh = wall->GetPolyMesh();
        const CPolygonMeshChangeGuard change(mesh, "Distort");
        const MeshStreamWriter<Vector2D> texcoords{mesh.m_FaceVertexData, GetTexcoordStreamId(mesh, 0)};
        // Values such as (9, 3) for corner 3 don't come from the texture axes. If loading applied
        // the entity's material again and recalculated, they would be lost.
        for (size_t i = 0; i < texcoords.values.size(); ++i) texcoords.values[i] = {float(i * i), float(i)};
        mesh.MarkAllFacesChanged(int32_t(GetTextureCoordinateSetChangeFlags(0)));
    }
    ASSERT_TRUE(m_Map.SaveMapFile("maps/copy.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    EXPECT_EQ(Texcoords(OnlyMesh(loaded)), Texcoords(*wall));
}

TEST_F(MapMeshRenderingTest, GivesEachViewItsOwnDataAndMaterials) {
    for (const char* name : {"materials/a.kmat", "materials/b.kmat"}) m_Materials.materials[name] = {};
    CMapMesh* node = Make();
    const CTolmerPolyMesh& mesh = node->GetPolyMesh();
    CMapMeshRenderData data;
    ASSERT_TRUE(data.Update(*node));
    // Both faces share a material and therefore one batch.
    ASSERT_EQ(data.GetRenderData().GetBatches().Count(), 1);
    EXPECT_EQ(data.GetRenderData().GetBatches()[0].faceCount, 2);

    const CMapMeshBase::InstanceIDs view = {7};
    // A view without data has no render data of its own and gives null.
    EXPECT_FALSE(data.UpdateInstance(*node, view));
    MeshInstanceData_t& own = node->GetOrCreateInstanceData(view);
    own.materials["materials/a.kmat"] = "materials/b.kmat";
    const PolygonMeshStreamId_t positions = mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position);
    const CUtlVector<uint32_t> words = GetStreamSamples(mesh, SubdivisionPatchData::OfVertices, positions).value();
    // The streams need their size before values are set. They hold one element per corner position
    // of the mesh, and the samples copied here come from the mesh's own positions.
    own.cornerStreams.SetElementCount(int(GetMeshCornerPositions(mesh).size()));
    ASSERT_TRUE(own.cornerStreams.SetValues(positions, MESH_INSTANCE_VERTEX_DATA, words));
    const CPolygonMeshInstanceRenderData* instance = data.UpdateInstance(*node, view);
    ASSERT_TRUE(instance);
    EXPECT_STREQ(instance->GetMaterialOverride(0).GetName(), "materials/b.kmat");
    // As the view has positions of its own, it also gets a vertex buffer, besides the replaced
    // material.
    EXPECT_TRUE(instance->GetVertices(data.GetRenderData(), 0, 0));

    node->RemoveInstanceData(view);
    EXPECT_FALSE(data.UpdateInstance(*node, view));
    node->GetPolyMesh().SetMaterialFlags(0, 1); // hidden
    // With its only material hidden, nothing is left to draw, and Update says so.
    EXPECT_FALSE(data.Update(*node));
}

// Shows that changing the options is enough: nodes pick them up at the next frame's update without
// being edited. One mesh has a tool material and the other a translucent one, so each option hides
// a different mesh.
TEST_F(MapMeshRenderingTest, HidesMaterialsAsSoonAsTheOptionsSaySo) {
    m_Materials.materials["materials/a.kmat"].ints[kMaterialIsForTools] = 1;
    m_Materials.materials["materials/b.kmat"].ints[CUtlStringToken("translucent")] = 1;
    const CMapMesh *tools = Make(), *glass = Make();
    const_cast<CMapMesh*>(glass)->GetPolyMesh().SetWholeMeshOverrideMaterial("materials/b.kmat");
    CEditorOptions& options = GetEditorOptions();
    // The third row hides just the translucent mesh, as it blocks no visibility. The last row
    // equals the first: it checks that hidden materials come back, and it leaves the global
    // options as other tests expect them.
    const struct {
        bool showsTools, showsBlockersOnly, hidesTools, hidesGlass;
    } cases[] = {{true, false, false, false},
                 {false, false, true, false},
                 {true, true, false, true},
                 {true, false, false, false}};
    for (const auto& row : cases) {
        options.m_General.m_bShowNoDrawBrushes = row.showsTools;
        options.m_bShowVisBlockersOnly = row.showsBlockersOnly;
        m_Map.FrameUpdate();
        const auto isHidden = [](const CMapMesh& node) { return (node.GetPolyMesh().GetMaterialFlags(0) & 1) != 0; };
        EXPECT_EQ(isHidden(*tools), row.hidesTools) << &row - cases;
        EXPECT_EQ(isHidden(*glass), row.hidesGlass) << &row - cases;
    }
}
