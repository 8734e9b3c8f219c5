/*
 * Small meshes are built by hand here, and their areas, connections, ladders, grid cells, portals
 * and editor answers are compared with values that can be worked out on paper. Most mesh tests
 * fill a Generated with rectangles, join their sides, and pass it to ConstructFromGeneratedData
 * before they look at or change the result. Polygon indices start at 0, while the areas made from
 * them get IDs from 1. A LogCapture stands before the step whose messages matter, so that its text
 * holds nothing earlier.
 */
#include "common/tests/logcapture.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/keyvalues.h"
#include "navmesh/convars.h"
#include "navmesh/meshholder.h"
#include "navmesh/navmesh.h"
#include "standin/testworkspace.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

extern const std::span<const ConVarRow> g_NavConVars;

namespace {

// A rectangle, corner 0 first and counter-clockwise from above.
std::vector<Vector> Rectangle(float minX, float minY, float maxX, float maxY, float z = 0) {
    // Side i runs from corner i to the next one, so side 0 lies at minY, 1 at maxX, 2 at maxY and
    // 3 at minX. The side numbers in the tests rely on this order.
    return {{minX, minY, z}, {maxX, minY, z}, {maxX, maxY, z}, {minX, maxY, z}};
}

// Polygons as the generator makes them.
struct Generated : NavGeneratedMesh_t {
    Generated() { params.m_bUseProjectDefaults = false; }
    // Each corner gets a vertex of its own, even where two rectangles meet, so neighbours are
    // known only by their connections. The result is the index that Connect expects.
    int Add(const std::vector<Vector>& corners) {
        NavGeneratedPolygon_t& polygon = polygons.emplace_back();
        for (const Vector& corner : corners) polygon.vertices.push_back(vertices.AddToTail(corner));
        return polygons.Count() - 1;
    }
    // Both polygons must have been added already. Connect(0, 1, 1, 3) puts {1, 3} on side 1 of
    // polygon 0 and, through one more call with bothWays off, {0, 1} on side 3 of polygon 1.
    void Connect(int from, uint8_t side, int to, uint8_t toSide, bool bothWays = true) {
        polygons[from].connections[side].push_back({to, toSide});
        if (bothWays) Connect(to, toSide, from, side, false);
    }
};

// --- Surfaces -------------------------------------------------------------------------------------------

TEST(NavPoly, KnowsItsShape) {
    CNavMesh mesh;
    CNavArea area(mesh);
    // An area without a polygon counts as degenerate.
    EXPECT_TRUE(area.IsDegenerate());
    ASSERT_EQ(mesh.AddGeometryPolygon(area, Rectangle(0, 0, 1, 1)), 0);
    EXPECT_EQ(area.m_center, Vector(0.5f, 0.5f, 0));
    EXPECT_EQ(area.m_normal, Vector(0, 0, 1));
    EXPECT_EQ(area.m_maxs, Vector(1, 1, 0));
    EXPECT_EQ(area.GetSurfaceArea(), 1);
    EXPECT_FALSE(area.IsDegenerate());
    // The point 3 above drops onto the surface, and the one outside at x = 2 moves to the nearest
    // edge at x = 1.
    EXPECT_EQ(area.GetClosestPoint({0.5f, 0.5f, 3}), Vector(0.5f, 0.5f, 0));
    EXPECT_EQ(area.GetClosestPoint({2, 0.5f, 0}), Vector(1, 0.5f, 0));
    // Touching is enough: the rectangle begins exactly where the area ends, at x = 1, and a gap of
    // 0.01 already separates them.
    EXPECT_TRUE(area.OverlapsRectXY({1, 0}, {2, 1}));
    EXPECT_FALSE(area.OverlapsRectXY({1.01f, 0}, {2, 1}));
    // Taking the polygon away leaves the old bounds in place, and the area still reports four
    // sides.
    area.SetPolygon(CNavPoly::NO_POLYGON);
    EXPECT_EQ(area.m_maxs, Vector(1, 1, 0));
    EXPECT_EQ(area.GetSideCount(), 4);

    const struct {
        std::vector<Vector> corners;
        // Flat means nearly level, not planar: the two tilted squares are both planar, but a rise
        // of 0.04 over a length of 1 passes and 0.05 does not. The overlap is tested against the
        // real outline: the first triangle ends at x + y = 1, so it misses the square, though its
        // bounding box covers it.
        bool isFlat, isDegenerate, overlaps; // the square from 0.6 to 1
    } cases[] = {
        {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, true, false, false},
        {{{0, 1, 0}, {1, 0, 0}, {0, 0, 0}}, true, false, false}, // seen from below
        {{{0, 0, 0}, {1, 0, 0}, {1, 1, 0.04f}, {0, 1, 0.04f}}, true, false, true},
        {{{0, 0, 0}, {1, 0, 0}, {1, 1, 0.05f}, {0, 1, 0.05f}}, false, false, true},
        {{{0, 0, 0}, {1, 0, 0}, {1, 0, 0}, {0, 1, 0}}, true, true, false},
        {{{0, 0, 0}, {1, 1, 0}, {2, 2, 0}}, true, true, true},
        {{}, true, true, false},
    };
    // One area takes all the shapes in turn, so nothing of the previous shape may linger in its
    // flags or outline.
    for (size_t i = 0; i < std::size(cases); ++i) {
        ASSERT_GE(mesh.AddGeometryPolygon(area, cases[i].corners), 0);
        EXPECT_EQ(area.m_isFlat, cases[i].isFlat) << i;
        EXPECT_EQ(area.IsDegenerate(), cases[i].isDegenerate) << i;
        EXPECT_EQ(area.OverlapsRectXY({0.6f, 0.6f}, {1, 1}), cases[i].overlaps) << i;
    }
    // Four corners are the limit; five are refused with -1, whereas the empty list above is
    // accepted.
    EXPECT_EQ(mesh.AddGeometryPolygon(area, std::vector<Vector>(5)), -1);
}

TEST(NavGeometry, NormalsAreSharedAtCreases) {
    NavGeometryManager geometry;
    LogCapture log;
    // A floor and a wall that meet along the Y axis.
    const CUtlVector<Vector> positions{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 1, 1}, {0, 0, 1}};
    const CUtlVector<NavGeometryManager::Polygon> polygons{{{0, 1, 2, 3}, 4}, {{0, 3, 4, 5}, 4}};
    // Vertices 0 and 3 belong to both polygons, so their normal is the normalized sum of (0, 0, 1)
    // and (1, 0, 0), with 0.7071 in x and z. Vertices 1 and 4 belong to one polygon and keep its
    // normal.
    ASSERT_TRUE(geometry.Build(positions, polygons, true));
    EXPECT_EQ(geometry.GetNormals()[1], Vector(0, 0, 1));
    EXPECT_EQ(geometry.GetNormals()[4], Vector(1, 0, 0));
    EXPECT_NEAR(geometry.GetNormals()[0].x, 0.7071f, 1e-4f);
    EXPECT_NEAR(geometry.GetNormals()[0].z, 0.7071f, 1e-4f);
    // Index 6 is past the six positions. The failed build also drops the polygons and normals of
    // the successful one before it.
    EXPECT_FALSE(geometry.Build(positions, {{{0, 1, 6}, 3}}, true));
    EXPECT_EQ(geometry.GetPolygons().Count() + geometry.GetNormals().Count(), 0);
}

// --- Connections ----------------------------------------------------------------------------------------

TEST(NavMesh, IsMadeFromGeneratedData) {
    Generated generated;
    generated.Add(Rectangle(0, 0, 100, 100));
    generated.Add(Rectangle(100, 0, 1000, 100, 60));
    // One way only, so that the target has to note it in its incoming list.
    generated.Connect(0, 1, 1, 3, false);
    generated.polygons[0].connections[0] = {{0, 0}, {1, 3, true}, {7, 0}}; // itself, disabled, missing
    generated.polygons[1].isSteep = true;
    generated.polygons[1].hull = 2;
    // The seven numbers are polygon indices, with -1 for none. Slot 0 names the high polygon at
    // the top, slot 4 the low one at the foot. The normal points mostly towards -x, which makes
    // the direction 3 in spite of its y part.
    generated.ladders = {{{100, 50, 90}, {100, 50, 0}, {-1, 0.5f, 0}, 16, {1, -1, -1, -1, 0, -1, -1}}};
    generated.links.resize(2);
    generated.links[1].m_bDisabled = true;
    CNavMesh mesh;
    for (int i = 0; i < 2; ++i) { // twice gives the same
        ASSERT_TRUE(mesh.ConstructFromGeneratedData(generated));
        ASSERT_EQ(mesh.GetAreas().Count(), 2);
        CNavArea &low = *mesh.GetNavAreaByID(1), &high = *mesh.GetNavAreaByID(2);
        // None of the three entries on side 0 becomes a connection.
        EXPECT_EQ(low.m_connect[0].Count(), 0);
        EXPECT_EQ(low.m_connect[1].Count(), 1);
        EXPECT_TRUE(HasArea(high.m_incomingConnect[3], low));
        EXPECT_EQ(high.m_attributeFlags, NAV_STEEP);
        ASSERT_EQ(mesh.GetLadders().Count(), 1);
        const CNavLadder& ladder = *mesh.GetLadders()[0];
        EXPECT_EQ(ladder.m_dir, 3);
        EXPECT_EQ(ladder.m_top, Vector(100, 50, 60)); // as high as the area there
        EXPECT_EQ(ladder.GetConnection(0), &high);
        EXPECT_EQ(low.m_ladders[NAV_LADDER_UP].Count(), 1);
        EXPECT_EQ(high.m_ladders[NAV_LADDER_DOWN].Count(), 1);
        // Of the two links, the disabled one gets no record.
        EXPECT_EQ(mesh.GetLinkRecords().Count(), 1);
        // Only the cells that an area touches have it, and only for its hull.
        EXPECT_EQ(mesh.GetGrid().GetWidth(), 4);
        EXPECT_EQ(mesh.GetGrid().GetCell(2, 3, 0).Count(), 1);
        // The high area spans this column too, but it belongs to hull 2, and the first argument
        // here is hull 0.
        EXPECT_EQ(mesh.GetGrid().GetCell(0, 1, 0).Count(), 0);
        // An area that was never added to the mesh is in no cell.
        EXPECT_EQ(mesh.GetGrid().CountCells(CNavArea(mesh)), 0);
    }
    generated.polygons[0].vertices.push_back(0); // a fifth corner
    LogCapture log;
    // Too many corners do not stop the construction: the area still exists with four sides, and
    // the log names the limit.
    EXPECT_TRUE(mesh.ConstructFromGeneratedData(generated));
    EXPECT_EQ(mesh.GetAreas()[0]->GetSideCount(), 4);
    EXPECT_THAT(log.text, HasSubstr("m_nVertsPerPoly"));
    // Empty data is valid as well and leaves a grid without cells.
    EXPECT_TRUE(mesh.ConstructFromGeneratedData({}));
    EXPECT_EQ(mesh.GetGrid().GetWidth(), 0);
}

TEST(NavMesh, DestroyedAreasLeaveNothingBehind) {
    Generated generated;
    for (int i = 0; i < 3; ++i) generated.Add(Rectangle(100.0f * i, 0, 100.0f * (i + 1), 100));
    generated.Connect(0, 1, 1, 3);
    generated.Connect(1, 1, 2, 3, false);
    // The ladder ties polygon 0 to its top and polygon 2 to its foot, so destroying either area or
    // the ladder has something to clean up elsewhere.
    generated.ladders = {{{100, 50, 90}, {}, {1, 0, 0}, 16, {0, -1, -1, -1, 2, -1, -1}}};
    CNavMesh mesh;
    ASSERT_TRUE(mesh.ConstructFromGeneratedData(generated));
    // The mesh owns its areas through unique_ptr, so these references stay good while the list is
    // reordered, until the area itself is destroyed.
    CNavArea &first = *mesh.GetAreas()[0], &last = *mesh.GetAreas()[2];
    first.m_statusFlags |= NAV_KEEP;
    // NAV_KEEP turns the call into nothing; the flag has to be cleared before the area can go.
    mesh.DestroyNavArea(&first);
    EXPECT_EQ(mesh.GetAreas().Count(), 3);
    first.m_statusFlags &= ~NAV_KEEP;
    LogCapture log;
    mesh.DestroyNavArea(&first);
    ASSERT_EQ(mesh.GetAreas().Count(), 2);
    // The last area fills the gap, so indices change when an area is destroyed. IDs do not move
    // along: ID 1 now finds nothing.
    EXPECT_EQ(last.m_index, 0);
    EXPECT_EQ(mesh.GetNavAreaByID(1), nullptr);
    EXPECT_EQ(mesh.GetLadders()[0]->GetConnection(0), nullptr);
    EXPECT_EQ(mesh.GetGrid().GetCell(0, 0, 0).Count(), 2);
    // Index 1 is still the middle area, whose one-way connection was listed as incoming on side 3
    // of the last one.
    mesh.DestroyNavArea(mesh.GetAreas()[1].get());
    EXPECT_EQ(last.m_incomingConnect[3].Count(), 0);
    mesh.DestroyLadder(mesh.GetLadders()[0].get());
    EXPECT_EQ(last.m_ladders[NAV_LADDER_UP].Count(), 0);
    EXPECT_EQ(log.text, "");

    last.m_index = -1; // taken out by its owner
    // An index of -1 marks an area that is no longer in its place in the list. It is found all the
    // same, and DestroyNavArea can still remove it.
    EXPECT_THAT(mesh.CollectDetachedAreas(), testing::ElementsAre(&last));
    mesh.DestroyNavArea(&last);
    EXPECT_TRUE(mesh.GetAreas().IsEmpty());
    mesh.DestroyNavArea(nullptr);
    mesh.DestroyLadder(nullptr);
}

TEST(NavMesh, AreasOfGamesCanBeConnectedInAnyWayAndGo) {
    struct GameMesh : CNavMesh {
        // Areas made during construction come through this method as well, so a derived mesh can
        // supply its own type. An area passed in by the caller is kept; only a missing one is
        // replaced by a GameArea.
        CNavArea& CreateNavArea(int polygon, std::unique_ptr<CNavArea> area) override {
            struct GameArea : CNavArea {
                using CNavArea::CNavArea;
                // Writes to a field that the test can read, which shows that the override was
                // reached.
                void SetPlace(uint32_t place) override { m_attributeFlags = place; }
            };
            return CNavMesh::CreateNavArea(polygon, area ? std::move(area) : std::make_unique<GameArea>(*this));
        }
    };
    Generated generated;
    for (int i = 0; i < 3; ++i) generated.Add(Rectangle(100.0f * i, 0, 100.0f * (i + 1), 100));
    // The same connection twice: destroying an area has to remove both entries, not just the
    // first.
    for (int i = 0; i < 2; ++i) generated.Connect(0, 1, 1, 3, false); // twice
    // This leads from side 0 to side 2, not from side 3 to side 1, so the way back cannot be found
    // by mirroring the sides of the first connection.
    generated.Connect(1, 0, 0, 2, false);                             // the way back is elsewhere
    generated.Connect(2, 3, 1, 1, false);
    for (int destroyed = 0; destroyed < 3; ++destroyed) {
        // A new mesh for each round, since every destruction changes the list and its connections.
        GameMesh mesh;
        ASSERT_TRUE(mesh.ConstructFromGeneratedData(generated));
        mesh.GetAreas()[0]->SetPlace(7);
        EXPECT_EQ(mesh.GetAreas()[0]->m_attributeFlags, 7u);
        LogCapture log;
        mesh.DestroyNavArea(mesh.GetAreas()[destroyed].get());
        // No connection of a remaining area may lead to one that is gone. The pointers are only
        // compared with those in the list and never followed, so a stale one fails the test
        // without being read.
        for (const auto& area : mesh.GetAreas())
            for (const auto* sides : {area->m_connect, area->m_incomingConnect})
                for (int side = 0; side < CNavArea::SIDE_COUNT; ++side)
                    for (const NavConnect_t& connection : sides[side])
                        EXPECT_TRUE(
                            std::ranges::count(mesh.GetAreas(), connection.m_area, &std::unique_ptr<CNavArea>::get));
    }
}

TEST(NavMesh, ConnectionsGoOneWayAfterTheOther) {
    Generated generated;
    generated.Add(Rectangle(0, 0, 10, 10));
    generated.Add(Rectangle(10, 0, 20, 10));
    generated.Connect(0, 1, 1, 3);
    CNavMesh mesh;
    ASSERT_TRUE(mesh.ConstructFromGeneratedData(generated));
    CNavArea &a = *mesh.GetAreas()[0], &b = *mesh.GetAreas()[1];
    // While both directions exist, neither area lists the other as incoming. Removing a to b
    // leaves b to a as a one-way connection, which therefore moves into the incoming list of a.
    EXPECT_TRUE(a.RemoveConnection(b));
    EXPECT_TRUE(HasArea(a.m_incomingConnect[1], b)); // which still leads here
    EXPECT_TRUE(b.RemoveConnection(a));
    EXPECT_EQ(a.m_incomingConnect[1].Count(), 0);
    // False tells that there was nothing left to remove.
    EXPECT_FALSE(b.RemoveConnection(a));

    LogCapture log;
    a.AddIncomingConnection(b, 1, 3); // though b leads nowhere
    // The incoming entry has no counterpart in b. This is reported once, and the entry is cleared
    // nevertheless.
    a.DisconnectAll();
    EXPECT_EQ(log.text, "incoming connection not found");
    EXPECT_EQ(a.m_incomingConnect[1].Count(), 0);
}

struct CountingArea : CNavArea {
    using CNavArea::CNavArea;
    // Adds 1 only when validation is asked for; other refreshes leave the count alone.
    void Refresh(bool validate) override { validations += validate; }
    int validations = 0;
};

TEST(NavMesh, AreasCheckThemselvesWhenTheConsoleSaysSo) {
    TestWorkspace workspace({});
    RegisterConVars(*g_pCVar, g_NavConVars, 0);
    CNavMesh mesh;
    CountingArea area(mesh);
    for (int level : {1, 2}) {
        // Puts the int straight into the variable's storage, without going through the console.
        // The rows must be registered before this.
        memcpy(nav_validate.m_pData->values, &level, sizeof level);
        area.DisconnectAll();
    }
    EXPECT_EQ(area.validations, 2);
    // The rows outlive this test, so they are taken out while the workspace still exists.
    UnregisterConVars(g_pCVar, g_NavConVars);
}

TEST(NavMesh, AreasOutsideOfAnyExtentsAreFound) {
    CNavMesh mesh;
    LogCapture log;
    for (float x : {0.0f, 1000.0f}) {
        CNavArea& area = mesh.CreateNavArea(CNavPoly::NO_POLYGON);
        // The polygon has to be set before AddNavArea, which sorts the area into the grid by its
        // bounds.
        mesh.AddGeometryPolygon(area, Rectangle(x, x, x + 1, x + 1));
        mesh.AddNavArea(area);
    }
    // Only the first of the two additions is reported. Without extents, both areas land in the
    // single cell 0, although they lie 1000 apart.
    EXPECT_EQ(log.text, "CNavMesh::AddNavArea - Adding nav area to mesh with no grid extents defined.");
    EXPECT_EQ(mesh.GetGrid().GetCell(0, 0, 0).Count(), 2);
}

// --- Portals --------------------------------------------------------------------------------------------

TEST(NavPortals, AreWhatTwoSidesShare) {
    const auto overlap = ComputeSegmentOverlap2D({}, {10, 0, 0}, {4, 0, 0}, {20, 0, 0});
    // The result is in fractions of the first segment: the second starts at 4 of 10, and its end
    // at 20 is cut to 1.
    EXPECT_FLOAT_EQ(overlap.min, 0.4f);
    EXPECT_EQ(overlap.max, 1);
    // Seen from above, the first segment has no length, so nothing overlaps.
    EXPECT_EQ(ComputeSegmentOverlap2D({}, {0, 0, 9}, {4, 0, 0}, {20, 0, 0}).max, 0);
    // Along a wall, the height is what counts.
    const auto onWall = ComputeSegmentOverlap({}, {0, 0, 10}, {0, 0, 2}, {0, 5, 6}, {1, 0, 0});
    // Heights 2 to 6 on a segment from 0 to 10 give 0.2 to 0.6; the 5 along y has no influence.
    EXPECT_FLOAT_EQ(onWall.min, 0.2f);
    EXPECT_FLOAT_EQ(onWall.max, 0.6f);

    CNavMesh mesh;
    CNavArea a(mesh), b(mesh);
    EXPECT_EQ(a.ComputePortal(b, 1, 3).width, 0); // neither has a surface
    mesh.AddGeometryPolygon(a, Rectangle(0, 0, 10, 10));
    mesh.AddGeometryPolygon(b, Rectangle(10, 4, 20, 30));
    // Side 1 of a covers y from 0 to 10 and side 3 of b from 4 to 30, which leaves 4 to 10. The
    // portal starts at the larger y.
    const NavPortal_t portal = a.ComputePortal(b, 1, 3);
    EXPECT_EQ(portal.first, Vector(10, 10, 0));
    EXPECT_EQ(portal.second, Vector(10, 4, 0));
    EXPECT_FLOAT_EQ(portal.width, 6);
}

TEST(NavPortals, TheFartherOfTwoOverlappingNeighboursGoes) {
    Generated generated;
    generated.Add(Rectangle(0, 0, 100, 100));
    generated.Add(Rectangle(0, 110, 60, 200));   // 10 away, and above the next one
    generated.Add(Rectangle(40, 100, 100, 200)); // touches
    generated.Add(Rectangle(0, 130, 10, 200));   // too far for a portal
    // Polygons 1 and 2 compete for x from 40 to 60 on the same side. The one that touches wins,
    // and the other loses its connection in both directions.
    for (int other : {1, 2, 3}) generated.Connect(0, 2, other, 0);
    CNavMesh mesh;
    ASSERT_TRUE(mesh.ConstructFromGeneratedData(generated));
    const CNavArea& area = *mesh.GetAreas()[0];
    // The neighbour 30 away keeps its connection, though it gets no portal below.
    ASSERT_EQ(area.m_connect[2].Count(), 2);
    EXPECT_FALSE(area.IsConnected(*mesh.GetAreas()[1], 2));
    EXPECT_EQ(mesh.GetAreas()[1]->m_connect[0].Count(), 0);
    const auto portals = mesh.ComputePortals(area, 2);
    ASSERT_EQ(portals.Count(), 1);
    // The side itself runs from x = 100 to x = 0, but the fractions count from x = 0: the
    // neighbour from 40 to 100 gives 0.4 to 1.
    EXPECT_FLOAT_EQ(portals[0].start, 0.4f); // from the side's end, at x = 0
    EXPECT_EQ(portals[0].end, 1);
}

TEST(NavPortals, InconsistentConnectionsAreReported) {
    Generated generated;
    for (int i = 0; i < 2; ++i) generated.Add(Rectangle(10.0f * i, 0, 10.0f * (i + 1), 10));
    generated.Connect(0, 1, 1, 3);
    CNavMesh mesh;
    ASSERT_TRUE(mesh.ConstructFromGeneratedData(generated));
    CNavArea &a = *mesh.GetAreas()[0], &b = *mesh.GetAreas()[1];
    // Edits the lists directly, since the methods would keep both areas in step. The three changes
    // are a doubled way out, a lost way back that b does not list as one-way, and an incoming
    // entry that b knows nothing of.
    a.m_connect[1].push_back(a.m_connect[1][0]);
    b.m_connect[3].clear();
    a.AddIncomingConnection(b, 1, 3);
    LogCapture log;
    mesh.ValidateConnections();
    // Looks for each message by itself, so their order and further messages do not matter.
    for (const char* line : {"Area 1 has area 2 on both 2-way and incoming list, should only be on one\n",
                             "Area 1 has multiple outgoing connections to area 2 in direction 1\n",
                             "Area 1 has one-way connect to area 2 but does not appear on the latter's incoming list\n",
                             "Area 1 has incoming connection from area 2 but does not appear on latter's outgoing "
                             "connection list\n"})
        EXPECT_THAT(log.text, HasSubstr(line));
}

// --- Attributes -----------------------------------------------------------------------------------------

TEST(NavArea, AttributesAreKeptMergedAndDumped) {
    CNavMesh mesh;
    CNavArea a(mesh), b(mesh);
    a.m_attributeFlags = 0xffffffff;
    KeyValues keys("area");
    a.SaveToKeyValues(keys);
    // Only some flags are saved: of all 32 bits, those in 0x1F002 remain.
    EXPECT_EQ(keys.GetInt("Attributes"), 126978);
    // Keys without attributes reset the flags to 0 rather than leaving them as they were.
    a.LoadFromKeyValues(KeyValues("none"));
    EXPECT_EQ(a.m_attributeFlags, 0u);
    a.m_attributeFlags = 1, b.m_attributeFlags = 2;
    // With nothing as the first area, the second is not looked at either. Otherwise the flags are
    // joined: 1 and 2 give 3.
    a.MergeAttributes(nullptr, &b);
    EXPECT_EQ(a.m_attributeFlags, 1u);
    a.MergeAttributes(&b, nullptr);
    EXPECT_EQ(a.m_attributeFlags, 3u);

    CNavLadder ladder(mesh);
    // An area holds a ladder once, under the direction given last, so the dump counts none up and
    // one down.
    for (auto direction : {NAV_LADDER_UP, NAV_LADDER_UP, NAV_LADDER_DOWN}) a.AddLadder(&ladder, direction);
    CUtlBuffer text(CUtlBuffer::TEXT_BUFFER);
    a.Dump(text);
    EXPECT_EQ(text.View(),
              "\nNAV AREA\n--------\nCenter Position: 0.000000, 0.000000, 0.000000\n"
              "Edge [ 0 / 4 ] connection count: 0\nEdge [ 1 / 4 ] connection count: 0\n"
              "Edge [ 2 / 4 ] connection count: 0\nEdge [ 3 / 4 ] connection count: 0\n"
              "Up Ladder Count: 0\nDown Ladder Count: 1\n"
              "Base Attribute Flags: 0x00000003\nDynamic Attribute Flags: 0x00001000\n");
}

// --- What editors ask -----------------------------------------------------------------------------------

TEST(NavMeshHolder, AnswersByIndex) {
    CNavMeshHolder holder;
    // An empty holder still answers with a tiny box around the origin.
    EXPECT_EQ(holder.ComputeBounds().mins, Vector(-0.0005f, -0.0005f, -0.0005f));
    EXPECT_EQ(holder.ComputeBounds().maxs, Vector(0.0005f, 0.0005f, 0.0005f));

    Generated generated;
    for (int i = 0; i < 2; ++i) generated.Add(Rectangle(10.0f * i, 0, 10.0f * (i + 1), 10));
    generated.Connect(0, 1, 1, 3);
    generated.ladders = {{{1, 1, 9}, {1, 1, 0}, {}, 1, {-1, 1, -1, -1, -1, -1, 0}}, {}};
    ASSERT_TRUE(holder.GetMesh().ConstructFromGeneratedData(generated));
    // A third area without a surface, to show what the questions about index 2 answer then.
    holder.GetMesh().CreateNavArea(CNavPoly::NO_POLYGON);
    holder.m_debugStages = {{"voxels", {{0, 0, 50}, {1, 0, 0}, {0, 1, 0}}, {{{0, 1, 2}, 7}}}};

    EXPECT_EQ(holder.GetAreaCount(), 3);
    EXPECT_EQ(holder.GetAreaNormal(0), Vector(0, 0, 1));
    // The last side wraps around, from corner 3 back to corner 0.
    EXPECT_EQ(holder.GetAreaEdge(1, 3).start, Vector(10, 10, 0));
    EXPECT_EQ(holder.GetAreaEdge(1, 3).end, Vector(10, 0, 0));
    EXPECT_EQ(holder.GetAreaConnectionCount(0), 1);
    EXPECT_EQ(holder.GetAreaSideConnectionCount(0, 1), 1);
    // A side without connections gives null, not an empty list.
    EXPECT_EQ(holder.GetAreaSideConnections(0, 0), nullptr);
    EXPECT_EQ(holder.GetAreaCornerCount(2), 4);
    EXPECT_EQ(holder.GetAreaCorner(2, 1), Vector());
    // Index 3 is past the end and answers with zeros.
    EXPECT_EQ(holder.GetAreaCornerCount(3) + holder.GetAreaConnectionCount(3), 0);

    EXPECT_EQ(holder.GetLadderConnectionCount(0), 2);
    // The iterator stops only at slots that hold an area, here 1 and 6 of the seven.
    NavLadderConnectionIterator i(holder, 0);
    EXPECT_EQ(i.GetSlot(), 1);
    EXPECT_EQ(i.GetAreaIndex(), 1);
    i.Next();
    EXPECT_EQ(i.GetSlot(), 6);
    EXPECT_EQ(i.GetAreaIndex(), 0);
    i.Next();
    // Running out, a ladder without areas and a ladder index past the end all give the same end
    // state.
    for (const auto& end : {i, NavLadderConnectionIterator(holder, 1), NavLadderConnectionIterator(holder, 2)}) {
        EXPECT_TRUE(end.IsDone());
        EXPECT_EQ(end.GetSlot(), 7);
        EXPECT_EQ(end.GetAreaIndex(), -1);
    }

    EXPECT_EQ(holder.GetDebugStagePolygonCount(0), 1);
    EXPECT_EQ(holder.GetDebugPolygonVertexCount(0, 0), 3);
    EXPECT_EQ(*holder.GetDebugPolygonVertex(0, 0, 0), Vector(0, 0, 50));
    EXPECT_FALSE(holder.GetDebugPolygonVertex(0, 0, 3));
    EXPECT_EQ(holder.GetDebugPolygonTag(0, 0), 7);
    EXPECT_EQ(holder.GetDebugPolygonTag(0, 1) + holder.GetDebugStagePolygonCount(1), 0);
    // The areas give 20 and 10, and the debug vertex at height 50 gives the rest, so debug stages
    // count for the bounds.
    EXPECT_EQ(holder.ComputeBounds().maxs, Vector(20, 10, 50));
}

} // namespace
