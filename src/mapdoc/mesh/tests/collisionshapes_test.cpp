/*
 * Tests how surfaces collide and which shapes a mesh gets. The first test gives
 * GetSurfaceCollision made-up materials and entity classes and compares groups and masks. The
 * others build rows of three unit squares with Make, change the node, and look at what
 * BuildCollisionShapes returns for it. Most of their numbers come from a square being two
 * triangles, so that a row of three gives 6.
 */
#include "fgdlib/gamedata.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/mesh/collisionshapes.h"
#include "mapdoc/mesh/meshcorners.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/tests/testmap.h"
#include "modeldata/shapetriangles.h"
#include "polygonmesh/tests/testmesh.h"
#include "testmaterials.h"
#include "toolrender/meshes/samples.h"

namespace {

// The masks repeat constants that are local to surfacecollision.cpp, so a change there has to be
// made here as well.
constexpr uint64_t kMap = 0x40000000, kStatic = 0x400, kSolid = 1, kMoving = 0xC3001;
constexpr uint8_t kNone = 1, kConditional = 3, kDefault = 4, kDebris = 5;

TEST(SurfaceCollision, FollowsTheMaterialAndTheEntity) {
    const TestWorkspace workspace({});
    TestMaterials host;
    const auto mask = [](const char* names) { return g_pPhysics->GetInteractionMask(names); };
    // The masks are without kMap, which the loop adds since there is no entity. Water wins over
    // nonsolid and takes the window from translucent, and nodraw keeps translucent from being a
    // window at all.
    const struct {
        std::vector<const char*> attributes;
        uint8_t group;
        uint64_t interactAs;
    } kCases[] = {
        {{}, kDefault, kSolid | kStatic},
        {{"mapbuilder.nonsolid"}, kNone, 0},
        {{"mapbuilder.ladder"}, kDefault, mask("ladder")},
        {{"mapbuilder.otherclip"}, kConditional, 0},
        {{"mapbuilder.playerclip", "mapbuilder.sky"}, kConditional, mask("playerclip, sky")},
        {{"mapbuilder.nonsolid", "mapbuilder.water"}, kConditional, mask("water")},
        {{"mapbuilder.water", "translucent"}, kConditional, mask("water")},
        {{"translucent"}, kConditional, mask("window")},
        {{"translucent", "mapbuilder.nodraw"}, kDefault, kSolid | kStatic},
    };
    for (const auto& test : kCases) {
        // Starts from an empty material each time, or the attributes of the case before would
        // still be set.
        TestMaterial& material = host.materials["materials/a.kmat"] = {};
        for (const char* attribute : test.attributes) material.ints[CUtlStringToken(attribute)] = 1;
        const CollisionAttributes_t found = GetSurfaceCollision(LoadMaterial("materials/a.kmat"), nullptr).attributes;
        const std::string names = testing::PrintToString(test.attributes);
        EXPECT_EQ(found.group, test.group) << names;
        EXPECT_EQ(found.interactAs, test.interactAs | kMap) << names;
    }
    EXPECT_EQ(GetSurfaceCollision({}, nullptr).attributes.group, kNone);

    host.materials["materials/a.kmat"] = {};
    CFGDGameData data;
    CFGDClass base(data), entity(data);
    base.m_Name = "BasePhysicsSimulated";
    // Reads `entity` by reference, so every call sees what was changed since the last one. No kMap
    // is expected, as the surface belongs to an entity.
    const auto check = [&](uint64_t interactAs, uint64_t interactWith, uint8_t group) {
        const CollisionAttributes_t found = GetSurfaceCollision(LoadMaterial("materials/a.kmat"), &entity).attributes;
        EXPECT_EQ(found.interactAs, interactAs);
        EXPECT_EQ(found.interactWith, interactWith);
        EXPECT_EQ(found.group, group);
    };
    entity.m_nType = FGDCLASS_POINT;
    check(kSolid, kMoving, kDefault);
    entity.m_nType = FGDCLASS_SOLID;
    check(kSolid, 0, kDefault);
    // The class is still a solid one, but now falls through its base, so it meets what moves
    // again.
    entity.m_Bases = {&base};
    entity.m_Metadata.SetMemberString("collision_group", "debris");
    check(kSolid, kMoving, kDebris);
    entity.m_Bases.clear();
    entity.m_nType = FGDCLASS_POINT;
    // A group that the physics doesn't know must leave the one from the material.
    entity.m_Metadata.SetMemberString("collision_group", "unknown");
    entity.m_Metadata.SetMemberBool("static_prop", true);
    // A static prop keeps kStatic, which the classes before it lost, and meets nothing that moves
    // until it is simulated.
    check(kSolid | kStatic, 0, kDefault);

    const CMaterialHandle material = LoadMaterial("materials/a.kmat");
    for (const CFGDClass* owner : {static_cast<const CFGDClass*>(nullptr), static_cast<const CFGDClass*>(&entity)})
        EXPECT_EQ(GetSurfaceCollision(material, owner, true).attributes.interactWith, kMoving)
            << "what is simulated meets it";
}

struct CollisionShapesTest : MapDocTest {
    CollisionShapesTest() {
        for (const char* name : {"materials/a.kmat", "materials/b.kmat", "materials/air.kmat"}) m_Host.materials[name];
        m_Host.materials["materials/air.kmat"].ints[CUtlStringToken("mapbuilder.nonsolid")] = 1;
    }
    // m_Host is destroyed before the base class and its map, so the map has to let go of the
    // materials here.
    ~CollisionShapesTest() override { m_Map.ReleaseMapFile(); } // which holds materials
    // Three squares in each row, each with a material.
    CMapMesh* Make(std::array<const char*, 3> materials, int rows = 1) {
        auto* node = m_Map.CreateNode<CMapMesh>("mesh");
        CTolmerPolyMesh& mesh = node->GetPolyMesh();
        const CPolygonMeshChangeGuard change(mesh, "Make");
        mesh = MakeGrid(3, rows);
        EnsureStandardStreams(mesh);
        // The remainder is the column, so further rows repeat the three materials.
        for (int i = 0; i < mesh.GetFaceCount(); ++i)
            AssignMaterialToFaces(mesh, std::array{mesh.GetAllFaces()[i]}, materials[size_t(i % 3)]);
        mesh.MarkAllFacesChanged(MESH_FACE_ADDED);
        return node;
    }
    const CUndoScope undo{"Test"};
    TestMaterials m_Host;
};

TEST_F(CollisionShapesTest, AreWhatThePhysicsTypeSays) {
    const char *a = "materials/a.kmat", *b = "materials/b.kmat", *air = "materials/air.kmat";
    // A nonsolid square leaves a gap: 4 triangles remain in the mesh, convex_multi makes a hull
    // for each side of the gap, and convex_single spans it with one. If nothing is solid there is
    // no shape at all.
    const struct {
        const char* type;
        std::array<const char*, 3> materials;
        int hulls;
        std::vector<size_t> triangles; // of the meshes
    } kCases[] = {
        {"none", {a, a, a}, 0, {}},
        {"default", {a, b, a}, 0, {6}}, // the materials collide alike
        {"mesh", {a, air, a}, 0, {4}},
        {"convex_single", {a, air, a}, 1, {}},
        {"convex_multi", {a, air, a}, 2, {}},
        {"convex_multi", {a, a, a}, 1, {}},
        {"mesh", {air, air, air}, 0, {}},
    };
    for (const auto& test : kCases) {
        CMapMesh* node = Make(test.materials);
        node->SetPhysicsType(test.type);
        int hulls = 0;
        std::vector<size_t> triangles;
        const CollisionShapes_t collision = BuildCollisionShapes(*node);
        for (const CollisionShape_t& shape : collision.shapes) {
            hulls += shape.hull != nullptr;
            // The triangles are stored as bytes; read as records of three indices, their number is
            // that of the triangles.
            if (shape.mesh) triangles.push_back(ReadRecords<std::array<int, 3>>(shape.mesh->m_Triangles).size());
            EXPECT_TRUE(IsStaticCollision(*node, shape));
        }
        EXPECT_EQ(hulls, test.hulls) << test.type;
        EXPECT_EQ(triangles, test.triangles) << test.type;
        EXPECT_FALSE(collision.areSimplified);
    }
}

// As in the built map: props fall through the opening in a tile.
TEST_F(CollisionShapesTest, LackHiddenFaces) {
    CMapMesh* node = Make({"materials/a.kmat", "materials/a.kmat", "materials/a.kmat"});
    const FaceHandle_t covered = node->GetPolyMesh().GetAllFaces()[1];
    SetFaceFlags(node->GetPolyMesh(), {&covered, 1}, MAPFACE_HIDDEN_FOR_BUILD, true);
    const CollisionShapes_t collision = BuildCollisionShapes(*node);
    ASSERT_EQ(collision.shapes.size(), 1u);
    // The size is in bytes: two squares are left, with 4 triangles of 3 indices.
    EXPECT_EQ(collision.shapes[0].mesh->m_Triangles.size(), 4 * 3 * sizeof(int32_t));
}

TEST_F(CollisionShapesTest, AreWhereAViewShowsTheMesh) {
    CMapMesh* node = Make({"materials/a.kmat", "materials/a.kmat", "materials/a.kmat"});
    const CTolmerPolyMesh& mesh = node->GetPolyMesh();
    // One position for each corner, 12 for three squares, raised by 50 for one view while the mesh
    // itself stays at height 0.
    std::vector<Vector> raised = GetMeshCornerPositions(mesh);
    for (Vector& position : raised) position.z += 50;
    CMeshInstanceStreamData& own = node->GetOrCreateInstanceData({7}).cornerStreams;
    own.SetElementCount(int(raised.size()));
    // The values are passed as 32-bit words, three for each position, which makes 36 here.
    ASSERT_TRUE(own.SetValues(mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position),
                              MESH_INSTANCE_VERTEX_DATA,
                              {reinterpret_cast<const uint32_t*>(raised.data()), raised.size() * 3}));
    // Just the view with the id 7 has positions of its own. No view, and one without data, show
    // the mesh as it is.
    for (const auto& [view, height] : {std::pair(CMapMeshBase::InstanceIDs{7}, 50.0f), {{}, 0.0f}, {{8}, 0.0f}}) {
        const CollisionShapes_t collision = BuildCollisionShapes(*node, false, view);
        ASSERT_EQ(collision.shapes.size(), 1u);
        ShapeTriangles_t triangles;
        AppendTriangles(triangles, *collision.shapes[0].mesh);
        // Three squares of two triangles with three positions each.
        EXPECT_EQ(triangles.positions.size(), 18u);
        for (const Vector& position : triangles.positions) EXPECT_EQ(position.z, height);
    }
}

TEST_F(CollisionShapesTest, CanBeSimplerThanTheMesh) {
    CMapMesh* node = Make({"materials/a.kmat", "materials/a.kmat", "materials/a.kmat"}, 3);
    node->m_bPhysicsSimplificationOverride = true;
    // The override is on in both rounds, and an error of 0 must still leave the mesh whole.
    for (const float error : {0.0f, 4.0f}) {
        node->m_flPhysicsSimplificationError = error;
        const CollisionShapes_t collision = BuildCollisionShapes(*node);
        ASSERT_EQ(collision.shapes.size(), 1u);
        const size_t triangles = collision.shapes[0].mesh->m_Triangles.size() / (3 * sizeof(int32_t));
        // Compares two conditions, triangles < 18 and error > 0. The 3 by 3 squares have 18
        // triangles, and there must be fewer exactly when an error is allowed.
        EXPECT_EQ(triangles<18, error> 0);
        EXPECT_EQ(collision.areSimplified, error > 0);
    }
}

} // namespace
