/*
 * Tests the mesh that designers edit: what listeners hear, handles to removed areas, import and
 * export as arrays, turning, connecting, and the queries over the whole mesh. Most tests start
 * from flat rectangles made by Rectangles, either through TestMesh or through Pair, which adds a
 * connection, tags and a property. Areas are then addressed by their index, and after changes to
 * connections IsValid often checks that the mesh still holds together.
 */
#include "mathlib/angles.h"
#include "navmesh/editmesh.h"
#include "raytrace/raytrace.h"

#include <gmock/gmock.h>

#include <limits>

using testing::ElementsAre;

namespace {

using Area = NavEditAreaHandle_t;
using Connection = NavEditConnectionHandle_t;

// A mesh of unconnected rectangles.
NavEditMeshArrays_t Rectangles(const std::vector<std::array<float, 5>>& rectangles) { // x and y from, to; height
    // The corners start at the lowest x and y and run counterclockwise seen from above. Side 0
    // therefore faces -Y, side 1 +X, side 2 +Y and side 3 -X, which the side numbers in all tests
    // below rely on. A -1 stands for no tag and no connection, and the unique ids count from 1.
    NavEditMeshArrays_t arrays;
    for (const auto& [minX, minY, maxX, maxY, z] : rectangles) {
        arrays.areasUniqueId.push_back(arrays.areasUniqueId.Count() + 1);
        arrays.areasTag.push_back(-1);
        arrays.areasConnections.insert(arrays.areasConnections.end(), {-1, -1, -1, -1});
        arrays.areasVertices.insert(arrays.areasVertices.end(),
                                    {{minX, minY, z}, {maxX, minY, z}, {maxX, maxY, z}, {minX, maxY, z}});
    }
    return arrays;
}

struct TestMesh : CNavEditMesh {
    // Uses EXPECT, since ASSERT returns from the function and can't be used in a constructor.
    explicit TestMesh(const std::vector<std::array<float, 5>>& rectangles) {
        EXPECT_TRUE(ConstructFromArrays(Rectangles(rectangles)));
    }
    NavEditAreaHandle_t operator[](int index) const { return GetAreaHandle(index); }
};

// --- Changes --------------------------------------------------------------------------------------------

struct Listener final : INavEditMeshChangeListener {
    void OnBeginChange(const CNavEditMeshChangeScope& change) override { log += "begin " + change.GetName() + "\n"; }
    void OnChangeComplete(const CNavEditMeshChangeScope& change) override {
        // Takes the areas before it connects them, and with that changes the mesh from within the
        // callback. The log of the test shows that this begins no further change.
        moved = change.GetChangedAreas(NAV_EDIT_CHANGE_CREATED | NAV_EDIT_CHANGE_GEOMETRY);
        if (mesh)
            for (Area area : moved) mesh->ConnectAreaToGeometricNeighbors(area, 1);
        // Asked for after the loop, so that it contains the connections that the listener has just
        // made.
        connected = change.GetChangedAreas(NAV_EDIT_CHANGE_CONNECTIONS);
        log += "end\n";
    }
    // While this is null, the listener only records.
    CNavEditMesh* mesh = nullptr;
    std::string log;
    CUtlVector<Area> moved, connected;
};

// All edits within one scope reach the listener as one beginning and one end. Area 0 is moved from
// x = 0 to x = 10, where its right side meets area 2 at x = 20, while area 1 stays far from both.
TEST(NavEditMesh, TellsOnceWhatChanged) {
    TestMesh mesh({{0, 0, 10, 10}, {50, 0, 60, 10}, {20, 0, 30, 10}});
    Listener listener;
    mesh.SetChangeListener(&listener);
    {
        // The name is longer than a scope keeps; the log below has 63 of its 70 characters.
        CNavEditMeshChangeScope change(&mesh, std::string(70, 'x'));
        listener.mesh = &mesh;
        // Gives the area the corners that it already has, which counts as a change of geometry all
        // the same.
        mesh.SetAreaVertices(mesh[1], mesh.GetAreaCorners(mesh[1]), 0);
        mesh.SetAreaVertices(mesh[0], {{{10, 0, 0}, {20, 0, 0}, {20, 10, 0}, {10, 10, 0}}}, 0);
        // False, because moving the area has already marked it with this change.
        EXPECT_FALSE(change.MarkChanged(mesh[0], NAV_EDIT_CHANGE_GEOMETRY));
    }
    EXPECT_EQ(listener.log, "begin " + std::string(63, 'x') + "\nend\n");
    // In the order of the mesh, though area 1 was changed first.
    EXPECT_THAT(listener.moved, ElementsAre(mesh[0], mesh[1]));
    EXPECT_THAT(listener.connected, ElementsAre(mesh[0], mesh[2])); // by the listener itself

    listener.log.clear();
    const TestMesh source({{0, 20, 10, 30}});
    // The copy doesn't take the listener along, so appending to it leaves the log empty.
    CNavEditMesh copy = mesh;
    copy.AppendComponents(source); // has no listener
    EXPECT_EQ(listener.log, "");
    // Assigning another mesh, in turn, doesn't take the listener away from this one: the next
    // change is logged again, under the name that AppendComponents gives it.
    mesh = TestMesh({});
    const CUtlVector<Area> added = mesh.AppendComponents(source);
    EXPECT_EQ(added, listener.moved);
    EXPECT_EQ(listener.log, "begin AppendComponents\nend\n");
}

// A handle must not come to mean a new area that has taken the place of the old one. Reads through
// the old handle give zero vectors, and changes through it do nothing.
TEST(NavEditMesh, HandlesToWhatIsGoneReadAsNothing) {
    TestMesh mesh({{1, 2, 3, 4, 5}});
    const Area area = mesh[0];
    mesh.RemoveAll();
    mesh.AppendComponents(TestMesh({{6, 7, 8, 9, 0}}));
    // The ids start over and the index is the same, so neither of them tells the new area from the
    // old one; the handle has to.
    EXPECT_EQ(mesh.GetAreaUniqueId(mesh[0]), 1u);
    EXPECT_EQ(mesh[0].Index(), area.Index());
    EXPECT_EQ(mesh.GetAreaCorner(area, 0), Vector());
    EXPECT_EQ(mesh.GetAreaNormal(area), Vector());
    EXPECT_FALSE(mesh.ConnectAreas(area, 0, mesh[0], 0, false));
    mesh.SetAreaVertices(area, {}, 1);
    // The new area still has its corner, so the call through the old handle has not reached it.
    EXPECT_EQ(mesh.GetAreaCorner(mesh[0], 0), Vector(6, 7, 0));
    // An index past the last area gives a handle that tests as false.
    EXPECT_FALSE(mesh[1]);

    // A connection handle that was never set can be asked and even removed without effect.
    const Connection none;
    EXPECT_EQ(mesh.GetConnectionSide(none), -1);
    EXPECT_FALSE(mesh.IsConnectionOneWay(none));
    EXPECT_FALSE(mesh.GetConnectionSourceArea(none));
    mesh.RemoveConnection(none);
}

// Key and value are both compared without regard to case. "KIND" with "door" finds entry 0, while
// the other value "Gate" gets an entry of its own.
TEST(NavEditMesh, PropertiesAreSharedInAnyCase) {
    CNavEditMesh mesh;
    EXPECT_EQ(mesh.FindOrAddProperty("Kind", "Door"), 0);
    EXPECT_EQ(mesh.FindOrAddProperty("kind", "Gate"), 1);
    EXPECT_EQ(mesh.FindOrAddProperty("KIND", "door"), 0);
    NavEditMeshArrays_t arrays = mesh.CopyToArrays();
    // Blanks the first of the two entries. The next new property then gets number 0 and not 2, so
    // empty entries are used again.
    arrays.properties[0] = {};
    ASSERT_TRUE(mesh.ConstructFromArrays(arrays));
    EXPECT_EQ(mesh.FindOrAddProperty("a", "b"), 0);
}

// --- Arrays ---------------------------------------------------------------------------------------------

// Two squares side by side, connected, with a tag each.
NavEditMeshArrays_t Pair() {
    // Connection 0 leads from side 1 of the left square to the right one, and connection 1 back
    // from its side 3. Only the first can be walked, which makes the pair one-way.
    NavEditMeshArrays_t arrays = Rectangles({{0, 0, 10, 10}, {10, 0, 20, 10}});
    arrays.connectionsTargetArea = {1, 0};
    arrays.connectionsOpposite = {1, 0};
    arrays.connectionsNext = {-1, -1};
    arrays.connectionsSide = {1, 3};
    arrays.connectionsTraversable = {true, false};
    arrays.areasConnections[1] = 0;
    // Each area has four entries in this list, one per side, so this is side 3 of area 1.
    arrays.areasConnections[4 + 3] = 1;
    arrays.areasUniqueId = {5, 2};
    arrays.areasTag = {0, 1};
    arrays.tagsPropertySet = {0, 0};
    // There are only two tags, so 5 leads to none. The array is accepted nonetheless, and the
    // export test below gets -1 back.
    arrays.tagsNext = {-1, 5};
    arrays.properties = {{"kind", "door"}};
    return arrays;
}

TEST(NavEditMesh, ArraysThatDontFitAreRefused) {
    // Each case spoils one thing in the arrays of Pair, and the first one shows that they are
    // valid when left alone. The target 2 is one past the last area, and the circle is a
    // connection that follows itself. The side 7 that is accepted is the former 3 plus one round
    // of four sides.
    const struct {
        const char* what;
        void (*change)(NavEditMeshArrays_t&);
        bool isValid;
    } cases[] = {
        {"nothing", [](auto&) {}, true},
        {"too few tags", [](auto& a) { a.areasTag = {0}; }, false},
        {"too few corners", [](auto& a) { a.areasVertices.pop_back(); }, false},
        {"no way back", [](auto& a) { a.connectionsOpposite[0] = -1; }, false},
        {"no target", [](auto& a) { a.connectionsTargetArea[1] = 2; }, false},
        {"another side", [](auto& a) { a.connectionsSide[0] = 0; }, false},
        {"a side beyond the last", [](auto& a) { a.connectionsSide[1] = 7; }, true},
        {"somebody else's connection", [](auto& a) { a.areasConnections[1] = 1; }, false},
        {"a circle", [](auto& a) { a.connectionsNext[0] = 0; }, false},
        {"an endless area", [](auto& a) { a.areasVertices[3].y = std::numeric_limits<float>::infinity(); }, false},
    };
    for (const auto& c : cases) {
        // Made anew for each case, so that no change carries over into the next.
        NavEditMeshArrays_t arrays = Pair();
        c.change(arrays);
        CNavEditMesh mesh;
        EXPECT_EQ(mesh.ConstructFromArrays(arrays), c.isValid) << c.what;
        mesh.FindConnection(mesh.GetAreaHandle(0), {}); // comes to an end in any case
    }
}

// The added connection has index 2, and neither an area's first connections nor any next index
// leads to it. It points at the real ones, though, as its opposite and its next.
TEST(NavEditMesh, ConnectionsThatNoAreaHasAreDropped) {
    NavEditMeshArrays_t arrays = Pair();
    const int count = arrays.connectionsNext.Count();
    arrays.connectionsTargetArea.push_back(1);
    arrays.connectionsOpposite.push_back(0);
    arrays.connectionsNext.push_back(1);
    arrays.connectionsSide.push_back(2);
    arrays.connectionsTraversable.push_back(true);
    CNavEditMesh mesh;
    ASSERT_TRUE(mesh.ConstructFromArrays(arrays));
    EXPECT_EQ(mesh.GetAllConnectionHandles().Count(), count);
    // Removes the pair that the dropped connection pointed at; the mesh has to be consistent
    // afterwards.
    mesh.RemoveConnection(mesh.GetFirstAreaConnection(mesh.GetAreaHandle(0), 1));
    EXPECT_TRUE(mesh.IsValid());
}

TEST(NavEditMesh, ArraysAreWrittenAsTheyWereRead) {
    CNavEditMesh mesh;
    ASSERT_TRUE(mesh.ConstructFromArrays(Pair()));
    // Appends the mesh to itself, so the source grows while it is being read. The copies become
    // areas 2 and 3.
    mesh.AppendComponents(mesh);
    const Area left = mesh.GetAreaHandle(0), copy = mesh.GetAreaHandle(2);
    // The highest id so far is 5, so the copies get 6 and 7 and no id occurs twice.
    EXPECT_EQ(mesh.GetAreaUniqueId(copy), 6u);
    // The copy leads to the other copy, not to the original that its source leads to.
    EXPECT_EQ(mesh.GetConnectionTargetArea(mesh.GetFirstAreaConnection(copy, 1)), mesh.GetAreaHandle(3));
    mesh.RemoveConnection(mesh.GetFirstAreaConnection(left, 1)); // the copies move up

    const NavEditMeshArrays_t arrays = mesh.CopyToArrays();
    EXPECT_THAT(arrays.areasUniqueId, ElementsAre(5, 2, 6, 7));
    // Just the pair between the copies is left, still with one direction that can be walked.
    EXPECT_THAT(arrays.connectionsTraversable, testing::UnorderedElementsAre(true, false));
    // The copies have tags of their own, but these share the one property set and the one
    // property.
    EXPECT_THAT(arrays.areasTag, ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(arrays.tagsPropertySet, ElementsAre(0, 0, 0, 0));
    EXPECT_THAT(arrays.tagsNext, ElementsAre(-1, -1, -1, -1));
    EXPECT_EQ(arrays.properties.Count(), 1);
    CNavEditMesh again;
    ASSERT_TRUE(again.ConstructFromArrays(arrays));
    // Reading the result and writing it again must give the same indices, so the export has no
    // gaps or leftovers that a second pass would tidy up.
    EXPECT_EQ(again.CopyToArrays().areasConnections, arrays.areasConnections);
    EXPECT_EQ(again.CopyToArrays().connectionsOpposite, arrays.connectionsOpposite);
}

// --- Moving ---------------------------------------------------------------------------------------------

TEST(NavEditMesh, QuarterTurnsAreRecognised) {
    // Turns are counted counterclockwise, and -90 and 270 degrees are the same three quarters. A
    // turn in between, a tilt and a change of size all give -1.
    const struct {
        QAngle angles;
        float scale;
        int quadrant;
    } cases[] = {{{0, 0, 0}, 1, 0},
                 {{0, 90, 0}, 1, 1},
                 {{0, 180, 0}, 1, 2},
                 {{0, -90, 0}, 1, 3},
                 {{0, 270, 0}, 1, 3},
                 {{0, 45, 0}, 1, -1},
                 {{10, 0, 0}, 1, -1},
                 {{0, 0, 0}, 2, -1}};
    for (const auto& c : cases) {
        matrix3x4_t matrix;
        AngleMatrix(c.angles, matrix);
        MatrixScaleByVector({c.scale, c.scale, c.scale}, matrix);
        // On failure only the yaw is printed, which is 0 for the tilted and the scaled case as
        // well as for the first one.
        EXPECT_EQ(GetYawQuadrant(matrix), c.quadrant) << c.angles.y;
    }
}

TEST(NavEditMesh, TurnedAreasKeepTheirConnections) {
    CNavEditMesh mesh;
    ASSERT_TRUE(mesh.ConstructFromArrays(Pair()));
    const Area area = mesh.GetAreaHandle(0);
    // Side 1 faces +X; after the quarter turn the same edge faces +Y, where side 2 belongs.
    const Connection connection = mesh.GetFirstAreaConnection(area, 1);
    // A quarter turn about the origin; the corner that was at (10, 0) is the high one.
    const CNavEditMesh::Corners turned{{{0, 0, 0}, {0, 10, 5}, {-10, 10, 0}, {-10.5f, 0, 0}}};
    // The 1 says how many quarter turns the corners have made. The area stores them shifted by one
    // place, so that the numbering again starts at the lowest x and y, and its connections move
    // along with their sides.
    mesh.SetAreaVertices(area, turned, 1);
    EXPECT_THAT(mesh.GetSideConnections(area, 2), ElementsAre(connection));
    EXPECT_EQ(mesh.GetConnectionSide(connection), 2);
    // The corners are squared up into a rectangle as well: the one given at x = -10 now lies at
    // -10.5, like its neighbour. The high corner keeps its height of 5.
    EXPECT_THAT(mesh.GetAreaCorners(area),
                ElementsAre(Vector(-10.5f, 0, 0), Vector(0, 0, 0), Vector(0, 10, 5), Vector(-10.5f, 10, 0)));
    // 5 is not a number of quarter turns from 0 to 3 and is ignored. Taken as one turn, it would
    // have moved the connection off side 2.
    mesh.RotateAreaSides(area, 5);
    EXPECT_EQ(mesh.GetConnectionSide(connection), 2);
    // Without a turn the corners are stored just as given, uneven ones included.
    mesh.SetAreaVertices(area, turned, 0);
    EXPECT_EQ(mesh.GetAreaCorners(area), turned);
    EXPECT_TRUE(mesh.IsValid());
}

// --- Connections ----------------------------------------------------------------------------------------

TEST(NavEditMesh, ConnectsAreasOnce) {
    // Areas 1 and 2 lie one above the other along the right side of area 0, and area 3 lies beyond
    // its upper side, shifted to the right.
    TestMesh mesh({{0, 0, 10, 10}, {10, 0, 20, 5}, {10, 5, 20, 9}, {4, 10, 20, 30}});
    const Connection first = mesh.ConnectAreas(mesh[0], 1, mesh[1], 3, true);
    // A one-way connection still has two halves. Only the first can be walked, but both of them
    // say that they are one-way.
    EXPECT_TRUE(mesh.IsConnectionTraversable(first));
    EXPECT_FALSE(mesh.IsConnectionTraversable(mesh.GetOppositeConnection(first)));
    EXPECT_TRUE(mesh.IsConnectionOneWay(first) && mesh.IsConnectionOneWay(mesh.GetOppositeConnection(first)));
    // Refused in turn: a pair of sides that is already connected, an area with itself, and sides
    // outside 0 to 3.
    EXPECT_FALSE(mesh.ConnectAreas(mesh[0], 1, mesh[1], 3, false));
    EXPECT_FALSE(mesh.ConnectAreas(mesh[0], 1, mesh[0], 3, false));
    EXPECT_FALSE(mesh.ConnectAreas(mesh[0], 4, mesh[2], -1, false));
    const Connection second = mesh.ConnectAreas(mesh[0], 1, mesh[2], 3, false);
    // These two sides don't face each other. ConnectAreas accepts them, as it leaves the geometry
    // to the caller.
    const Connection third = mesh.ConnectAreas(mesh[0], 1, mesh[3], 0, false);
    EXPECT_THAT(mesh.GetSideConnections(mesh[0], 1), ElementsAre(first, second, third));
    // Taking one out of the middle keeps the order of the others.
    mesh.RemoveConnection(second);
    EXPECT_THAT(mesh.GetSideConnections(mesh[0], 1), ElementsAre(first, third));
    // Removing either half removes both, so the first connection disappears from area 0 too.
    mesh.RemoveConnection(mesh.GetOppositeConnection(first));
    EXPECT_THAT(mesh.GetSideConnections(mesh[0], 1), ElementsAre(third));
    EXPECT_TRUE(mesh.IsValid());

    // Side 2 of area 0 reaches from x = 0 to 10 and side 0 of area 3 from 4 to 20, which leaves 4
    // to 10 in common. The portal starts at the lower x, against the order of the corners of area
    // 0.
    const CNavEditMesh::Edge portal = mesh.ComputePortal(mesh[0], 2, mesh[3], 0);
    EXPECT_EQ(portal.start, Vector(4, 10, 0));
    EXPECT_EQ(portal.end, Vector(10, 10, 0));
}

// The cases probe the limits of what counts as touching. Gaps of 0.5 and steps of 1 still connect,
// while a gap of 1.5, a step of 1.5 or an overlap of 2 does not. Meeting in a corner isn't enough,
// nor is a shared stretch of only 0.5.
TEST(NavEditMesh, FindsNeighbours) {
    const struct {
        std::array<float, 5> other; // of the square from 0 to 10
        int side;                   // -1 for none
    } cases[] = {
        {{0, 10, 10, 20}, 2},
        {{0, 10.5f, 10, 20}, 2},
        {{0, 11.5f, 10, 20}, -1},
        {{0, 8, 10, 20}, -1},
        {{0, 9.99999f, 10, 20}, 2}, // as after a turn
        {{0, -9, 10, 0}, 0},
        {{10, 0, 20, 10}, 1},
        {{-10, 5, 0, 20}, 3},
        {{10, 10, 20, 20}, -1},
        {{9.5f, 10, 20, 20}, -1},
        {{0, 10, 10, 20, 1}, 2},
        {{0, 10, 10, 20, 1.5f}, -1},
    };
    for (const auto& c : cases) {
        TestMesh mesh({{0, 0, 10, 10}, c.other});
        // The second round must find the connection that the first has made, and add none.
        for (int i = 0; i < 2; ++i) mesh.ConnectAreaToGeometricNeighbors(mesh[0], 1);
        const CUtlVector<Connection> connections = mesh.GetAllConnectionHandles();
        // Both halves are counted, hence 2 for one connection.
        EXPECT_EQ(connections.Count(), c.side < 0 ? 0 : 2) << testing::PrintToString(c.other);
        const Connection connection = mesh.FindConnection(mesh[0], mesh[1]);
        EXPECT_EQ(mesh.GetConnectionSide(connection), c.side) << testing::PrintToString(c.other);
        // Sides that face each other are two apart: 2 meets 0, and 3 meets 1.
        EXPECT_EQ(mesh.GetConnectionSide(mesh.GetOppositeConnection(connection)), c.side < 0 ? -1 : (c.side + 2) % 4);
    }
}

TEST(NavEditMesh, DropsConnectionsThatSkipAnAreaOrNoLongerTouch) {
    // Area 1 is a strip only 0.5 deep, so areas 0 and 2 are near enough to each other to be
    // connected right across it.
    TestMesh mesh({{0, 0, 10, 10}, {0, 10, 10, 10.5f}, {0, 10.5f, 10, 20}, {40, 0, 50, 10}});
    for (int i = 0; i < 3; ++i) mesh.ConnectAreaToGeometricNeighbors(mesh[i], 1);
    EXPECT_TRUE(mesh.FindConnection(mesh[0], mesh[2]));
    mesh.ConnectAreas(mesh[0], 2, mesh[3], 0, false); // whose sides share no stretch
    // Has to drop two connections of area 0 for different reasons: the one to area 2 because the
    // strip lies between, and the one to area 3 because x from 40 to 50 has nothing in common with
    // 0 to 10.
    mesh.ValidateAreaConnections(mesh[0]);
    EXPECT_FALSE(mesh.FindConnection(mesh[0], mesh[2]));
    EXPECT_FALSE(mesh.FindConnection(mesh[0], mesh[3]));
    EXPECT_TRUE(mesh.FindConnection(mesh[0], mesh[1]));
    // The strip keeps its connections on both sides.
    EXPECT_TRUE(mesh.FindConnection(mesh[2], mesh[1]));
    EXPECT_TRUE(mesh.IsValid());
}

// --- The whole mesh -------------------------------------------------------------------------------------

TEST(NavEditMesh, CanBePickedAndMeasured) {
    RayTracingEnvironment scene;
    // An empty mesh has to get through both calls, and its bounds are zero rather than an inverted
    // box.
    CNavEditMesh().BuildRayTracingEnvironment(scene);
    EXPECT_EQ(CNavEditMesh().ComputeBounds({}).maxs, Vector());

    TestMesh mesh({{0, 0, 2, 2, 1}});
    mesh.RemoveAll();
    mesh.AppendComponents(TestMesh({{0, 0, 2, 2, 1}})); // with a handle that has a serial
    mesh.BuildRayTracingEnvironment(scene);
    ASSERT_EQ(scene.m_Triangles.Count(), 2);
    // The rectangle becomes two triangles. Each carries the whole handle and not just the index,
    // so a hit by a ray leads straight back to the area.
    for (const auto& triangle : scene.m_Triangles) EXPECT_EQ(triangle.id, int(mesh[0].id));
    EXPECT_EQ(mesh.GetAreaNormal(mesh[0]), Vector(0, 0, 1));

    matrix3x4_t turn;
    AngleMatrix({0, 45, 0}, turn);
    const CNavEditMesh::Bounds bounds = mesh.ComputeBounds(turn);
    // These bounds ignore the turn, while the world bounds below include it: a square with sides
    // of 2, turned by 45 degrees, is as wide as its diagonal, about 2.83.
    EXPECT_EQ(bounds.mins, Vector(0, 0, 1));
    EXPECT_NEAR(bounds.worldMaxs.x - bounds.worldMins.x, 2 * std::sqrt(2.0f), 1e-5f);
}

} // namespace
