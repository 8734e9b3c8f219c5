/*
 * Loads the files that NavTestFile builds into a CNavMesh and checks the areas, ladders, places
 * and parameters that come out, as well as the result and the log when a file is refused. Most
 * tests use one mesh for several files in a row, so they also need Load to clear what the file
 * before has left. Further tests call the loaders of parameters and single areas directly on a
 * CUtlBuffer, where the test itself must put the reader at the right byte. Place names come from a
 * TestWorkspace, which has to exist before the mesh is loaded.
 */
#include "common/tests/logcapture.h"
#include "navfile.h"
#include "navmesh/navmesh.h"
#include "standin/testworkspace.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

// The bytes are a temporary that is gone after the call, so a mesh that kept a view into them
// would fail the checks that follow.
NavLoadResult_t Load(CNavMesh& mesh, const NavTestFile& file) { return mesh.Load(file.Bytes()); }

TEST(NavMeshFile, EveryVersionLoads) {
    CNavMesh mesh;
    for (uint32_t version = 0; version <= 34; ++version) {
        SCOPED_TRACE(version);
        LogCapture log;
        ASSERT_EQ(Load(mesh, {.version = version}), NAV_LOAD_OK) << log.text;
        EXPECT_TRUE(mesh.IsLoaded());
        EXPECT_EQ(mesh.IsAnalyzed(), version >= 14);
        ASSERT_EQ(mesh.GetAreas().Count(), 2);
        const CNavArea &left = *mesh.GetNavAreaByID(1), &right = *mesh.GetNavAreaByID(2);
        EXPECT_EQ(left.m_center, Vector(50, 50, 0));
        EXPECT_EQ(left.m_attributeFlags, 2u);
        ASSERT_EQ(left.m_connect[1].Count(), 1);
        EXPECT_EQ(left.m_connect[1][0].m_area, &right);
        // Expected of versions before 21 too, though their files don't hold this side.
        EXPECT_EQ(left.m_connect[1][0].m_edge, 3);
        EXPECT_EQ(right.m_connect[3].Count(), 1);

        // The comparison counts as 1 or 0, so older files must leave no ladder.
        EXPECT_EQ(mesh.GetLadders().Count(), version >= 6);
        // Areas list their ladders from version 7 on. Version 26 is left out because its ladder
        // names no areas.
        const bool hasAreas = version >= 7 && version != 26;
        if (version >= 6) {
            const CNavLadder& ladder = *mesh.FindLadderByID(5);
            EXPECT_EQ(ladder.m_normal, Vector(-1, 0, 0));
            EXPECT_EQ(ladder.GetConnection(0), version != 26 ? &left : nullptr);
            EXPECT_EQ(ladder.GetConnection(4), version != 26 ? &right : nullptr);
        }
        if (hasAreas) {
            EXPECT_EQ(left.m_ladders[NAV_LADDER_DOWN].Count(), 1);
            EXPECT_EQ(right.m_ladders[NAV_LADDER_UP].Count(), 1);
        }
        EXPECT_EQ(mesh.GetLinkRecords().Count(), version >= 30); // and not those of the file before
        if (version >= 30) {
            EXPECT_EQ(mesh.GetLinkRecords()[0].m_Data[47], 47);
        }
        // Files before version 25 hold no parameters at all, and still one hull is expected.
        EXPECT_EQ(mesh.GetGenParams().m_vecHulls.Count(), 1);
        EXPECT_EQ(mesh.GetGenParams().m_sAgentHullPreset, version >= 28 ? "preset" : "");
        if (version < 25) {
            EXPECT_EQ(mesh.GetGenParams().m_vecHulls[0].m_flMaxClimb, 20);
        }
        // Destroying an area must also take it out of its neighbours and ladders, or they would
        // point at nothing. From here on left must not be used; right stays valid.
        mesh.DestroyNavArea(mesh.GetNavAreaByID(1));
        EXPECT_EQ(right.m_connect[3].Count(), 0);
        if (version >= 6) {
            EXPECT_EQ(mesh.FindLadderByID(5)->GetConnection(0), nullptr);
        }
    }
}

TEST(NavMeshFile, NewAreasGetIdsBehindThoseOfTheFile) {
    CNavMesh mesh, other;
    EXPECT_EQ(Load(mesh, {}), NAV_LOAD_OK);
    // Resetting another mesh must not set back the ids of this one, so each mesh has to count for
    // itself.
    other.Reset();
    EXPECT_EQ(mesh.CreateNavArea(CNavPoly::NO_POLYGON).m_id, 3u);
    // The ladder in the file has id 5, and ladders are counted apart from areas.
    EXPECT_EQ(CNavLadder(mesh).m_id, 6u);
    mesh.Reset();
    EXPECT_EQ(mesh.CreateNavArea(CNavPoly::NO_POLYGON).m_id, 1u);
}

TEST(NavMeshFile, WhatIsNoNavigationFileIsRefused) {
    const std::string good = NavTestFile{}.Bytes();
    // Overwrites four bytes in a copy of the good file. The position must leave room for four
    // bytes, but needs no alignment thanks to memcpy.
    const auto with = [&](size_t position, uint32_t value) {
        std::string bytes = good;
        memcpy(bytes.data() + position, &value, 4);
        return bytes;
    };
    // Offsets in a version 34 file without places; a field added to NavTestFile before the areas
    // shifts them. The header takes 8 + 4 + 1 bytes and the places 3, so the count of positions is
    // at 16. Behind it come six positions of 12 bytes, a count, two polygons of 17 bytes and one
    // more number, which puts the count of areas at 134.
    const size_t positions = 8 + 4 + 1 + 3, areas = positions + 4 + 72 + 4 + 34 + 4;
    // The changed indices are the first ones out of range: corner 6 where there are 0 to 5, and
    // polygon 2 where there are 0 and 1. The scale of 1e30 still gives finite floats, so that file
    // must be refused for its size.
    const struct {
        const char* what;
        std::string bytes;
        NavLoadResult_t result;
        const char* message;
    } cases[] = {
        {"nothing", "", NAV_LOAD_INVALID, "Invalid navigation file 'a.nav'.\n"},
        {"another kind", with(0, 1), NAV_LOAD_INVALID, "Invalid navigation file 'a.nav'.\n"},
        {"only the magic", good.substr(0, 4), NAV_LOAD_UNKNOWN_VERSION, "Unknown navigation file version.\n"},
        {"a later version", with(4, 35), NAV_LOAD_UNKNOWN_VERSION, "Unknown navigation file version.\n"},
        {"no sub-version", good.substr(0, 8), NAV_LOAD_INVALID, "Error reading sub-version number.\n"},
        {"a sub-version", with(8, 1), NAV_LOAD_UNKNOWN_VERSION, "Unknown sub-version number\n"},
        {"too many positions", with(positions, 0x7fffffff), NAV_LOAD_INVALID, "Invalid navigation file"},
        {"a corner that isn't there", with(positions + 4 + 72 + 4 + 1, 6), NAV_LOAD_INVALID, "Invalid navigation file"},
        {"too many areas", with(areas, 0xffffffff), NAV_LOAD_INVALID, "Invalid navigation file"},
        {"a polygon that isn't there", with(areas + 4 + 13, 2), NAV_LOAD_INVALID, "Invalid navigation file"},
        {"areas larger than any map", NavTestFile{.scale = 1e30f}.Bytes(), NAV_LOAD_INVALID, "Invalid navigation file"},
    };
    CNavMesh mesh;
    mesh.m_sFileName = "a.nav";
    for (const auto& c : cases) {
        LogCapture log;
        EXPECT_EQ(mesh.Load(c.bytes), c.result) << c.what;
        EXPECT_THAT(log.text, HasSubstr(c.message)) << c.what;
        // Some of these files fail only at their areas, and even then none may stay behind.
        EXPECT_EQ(mesh.GetAreas().Count(), 0) << c.what;
    }
}

// Whatever is cut off or changed, nothing is read beyond the end and nothing large is made.
TEST(NavMeshFile, DamagedFilesDoNoHarm) {
    LogCapture log;
    CNavMesh mesh;
    // Between them these versions cover the three ways to store a shape, areas with and without
    // places, and parameters that are missing, old and new.
    for (uint32_t version : {3, 8, 16, 22, 27, 30, 34}) {
        const std::string good = NavTestFile{.version = version, .places = {"a"}}.Bytes();
        // Stops one byte short of the whole file, so the loader has to notice even when only the
        // last byte is gone.
        for (size_t size = 0; size < good.size(); ++size)
            EXPECT_NE(mesh.Load(std::string_view(good).substr(0, size)), NAV_LOAD_OK) << version << " " << size;
        // The magic and the version stay as they are, as a change there would mostly end the load
        // before the rest is read.
        for (size_t i = 8; i < good.size(); ++i) {
            // As the highest byte of a count, the first makes it huge and the second makes it
            // negative if it is signed.
            for (char value : {'\x7f', '\xff'}) {
                std::string bytes = good;
                bytes[i] = value;
                mesh.Load(bytes);
                // A changed file may load or be refused, and both are fine. What matters is that a
                // mesh that did load can still be used.
                if (mesh.GetAreas().Count() < 2) continue;
                mesh.DestroyNavArea(mesh.GetAreas()[i % 2].get());
                CUtlBuffer buf;
                for (const auto& area : mesh.GetAreas()) area->Save(buf); // also what it is connected with
            }
        }
    }
}

TEST(NavMeshFile, AreasKeepTheirHullWithinThoseOfTheFile) {
    // In version 30, hull 5 of 3 becomes the last one, 2, and with no hulls at all it becomes 0.
    // Version 34 keeps 5 as it is, and version 27 stores no hull, which gives 0. The hulls come
    // behind the areas in the file, so their count isn't known yet while an area is read.
    const struct {
        uint32_t version;
        int hullCount;
        uint8_t hull;
        int expected;
    } cases[] = {{30, 3, 1, 1}, {30, 3, 5, 2}, {30, 0, 5, 0}, {34, 3, 5, 5}, {27, 3, 5, 0}};
    CNavMesh mesh;
    for (const auto& c : cases) {
        ASSERT_EQ(Load(mesh, {.version = c.version, .hullCount = c.hullCount, .hull = c.hull}), NAV_LOAD_OK);
        EXPECT_EQ(mesh.GetAreas()[0]->m_hullIndex, c.expected) << c.version;
        // The grid is split by hull, so both areas must be filed under the hull they ended up
        // with.
        EXPECT_EQ(mesh.GetGrid().GetCell(c.expected, 0, 0).Count(), 2) << c.version;
    }
}

TEST(NavMeshFile, OneWayConnectionsAreKnownAtTheirEnd) {
    CNavMesh mesh;
    LogCapture log;
    ASSERT_EQ(Load(mesh, {.leadsBack = false}), NAV_LOAD_OK);
    const CNavArea &left = *mesh.GetAreas()[0], &right = *mesh.GetAreas()[1];
    EXPECT_EQ(left.m_connect[1].Count(), 1);
    // Looked up at side 3 of the right area, the side that the connection from the left one names.
    EXPECT_TRUE(HasArea(right.m_incomingConnect[3], left));
    EXPECT_EQ(log.text, "");
}

TEST(NavMeshFile, WarnsWhenTheDefaultsHaveChanged) {
    CNavMesh mesh;
    for (int hullCount : {1, 2}) {
        LogCapture log;
        EXPECT_EQ(Load(mesh, {.hullCount = hullCount, .useDefaults = true}), NAV_LOAD_OK);
        // One hull equals the defaults and gives no warning; the second one makes the difference.
        EXPECT_EQ(log.text.find("Please re-export the map.") != std::string::npos, hullCount == 2);
    }
}

TEST(NavMeshFile, HullsOfOldParameters) {
    // Shared by the calls below, so each load must replace the hulls of the one before, also when
    // it has fewer.
    CNavGenParams params;
    // Writes parameters of an old version, with the number of further hulls placed before the
    // float at furtherAt. An index past the end, such as 99, leaves that number out.
    const auto load = [&](uint32_t version, std::initializer_list<float> sizes, int further, size_t furtherAt) {
        CUtlBuffer buf;
        buf.PutUnsignedInt(version);
        if (version >= 3) buf.PutInt(0);
        WriteZeros(buf, 12);
        if (version >= 5) WriteZeros(buf, 32);
        size_t i = 0;
        for (float size : sizes) {
            if (i++ == furtherAt) buf.PutInt(further);
            buf.PutFloat(size);
        }
        buf.PutFloat(18);
        buf.PutInt(45);
        for (float distance : {200.0f, 60.0f}) buf.PutFloat(distance);
        if (version >= 2) buf.PutFloat(7);
        if (version <= 4) WriteZeros(buf, 28);
        LoadNavGenParams(params, 28, buf);
        EXPECT_TRUE(buf.IsValid());
        // Bytes left over would mean that a field was skipped or read with the wrong width.
        EXPECT_EQ(buf.GetBytesRemaining(), 0);
        std::string hulls;
        for (const CNavGenHullParams& hull : params.m_vecHulls) {
            EXPECT_EQ(hull.m_nMaxSlope, 45);
            EXPECT_EQ(hull.m_flMaxJumpUpDist, version >= 2 ? 7 : 0);
            hulls += std::to_string(int(hull.m_flRadius)) + "x" + std::to_string(int(hull.m_flHeight)) + " ";
        }
        return hulls;
    };
    // Version 5 holds three radii and then three heights.
    EXPECT_EQ(load(5, {1, 2, 3, 10, 20, 30}, 0, 99), "1x10 2x20 3x30 ");
    // Version 4 starts with the number of further hulls, then has all heights before the radii; 1
    // further hull makes two.
    EXPECT_EQ(load(4, {10, 20, 1, 2}, 1, 0), "1x10 2x20 ");
    // Here the height of 10 is stored once and serves both hulls, and the number stands between
    // their radii.
    EXPECT_EQ(load(3, {10, 1, 2}, 1, 2), "1x10 2x10 ");
    // The second radius is in the file even when there are no further hulls, so it must be read
    // and dropped.
    EXPECT_EQ(load(1, {10, 1, 2}, 0, 2), "1x10 ");
    EXPECT_EQ(load(0, {10, 1}, 0, 99), "1x10 ");
}

TEST(NavMeshFile, AnAreaIsWrittenAsItIsRead) {
    CNavMesh mesh;
    ASSERT_EQ(Load(mesh, {.hull = 3, .flags = 0xffffffff}), NAV_LOAD_OK);
    const CNavArea& area = *mesh.GetAreas()[0];
    // Of the 32 bits set in the file, loading keeps only bit 1 and bits 12 to 16.
    EXPECT_EQ(area.m_attributeFlags, 0x1f002u);
    for (int flags : {0, int(CUtlBuffer::TEXT_BUFFER)}) {
        CUtlBuffer buf(flags);
        area.Save(buf);
        if (flags == 0) {
            // 21 bytes for id, flags, hull, polygon and a float, four connection counts, one
            // connection of 8 bytes, 5 bytes where the test file has 43, two ladder counts and one
            // ladder id. The area's connection to itself is gone. Text has no such fixed size.
            EXPECT_EQ(buf.Size(), 21 + 4 * 4 + 8 + 5 + 8 + 4);
        }
        CNavArea copy(mesh);
        NavCorners_t corners;
        EXPECT_TRUE(copy.Load(mesh, buf, 34, corners));
        EXPECT_TRUE(buf.IsValid());
        // Pointers are checked only after this step. An area can name one that comes later in the
        // file, as 1 names 2, so ids can't all be resolved while reading.
        EXPECT_TRUE(copy.PostLoad(mesh));
        EXPECT_EQ(copy.m_id, area.m_id);
        EXPECT_EQ(copy.m_hullIndex, 3);
        EXPECT_EQ(copy.m_attributeFlags, area.m_attributeFlags);
        EXPECT_EQ(copy.GetPolygon(), area.GetPolygon());
        ASSERT_EQ(copy.m_connect[1].Count(), 1);
        EXPECT_EQ(copy.m_connect[1][0].m_area, mesh.GetAreas()[1].get());
        EXPECT_EQ(copy.m_ladders[NAV_LADDER_DOWN].Count(), 1);
    }
}

// --- Places ---------------------------------------------------------------------------------------------

struct PlacedArea : CNavArea {
    using CNavArea::CNavArea;
    void SetPlace(uint32_t newPlace) override { place = newPlace; }
    // 99 shows that SetPlace was never called, which 0 couldn't, as it is also what an unknown
    // place gives.
    uint32_t place = 99;
};

// Gives the workspace a content folder for the mod where the other files lie under game only.
const TestWorkspace::File kMod{"content/village/readme.txt", ""};

TEST(NavMeshFile, PlaceNamesComeFromTheGame) {
    const TestWorkspace::File population{"game/village/scripts/population.txt",
                                         "population { default { a 1 } Alpha { } Beta { } }"};
    const TestWorkspace::File lines{"game/village/navplace.db", "Gamma\r\n\n\r\nDelta"};
    {
        // The block ends this workspace before the next one, without the population file, is set
        // up. While that file is there its names win over navplace.db, and its default block is no
        // place.
        TestWorkspace workspace{kMod, population, lines};
        EXPECT_THAT(LoadNavPlaceNames(), testing::ElementsAre("Alpha", "Beta"));
    }
    TestWorkspace workspace{kMod, lines};
    // Of the two blank lines between the names, only one yields an empty name. It matters because
    // places are numbered by their position in this list.
    EXPECT_THAT(LoadNavPlaceNames(), testing::ElementsAre("Gamma", "", "Delta"));
}

TEST(NavMeshFile, AnUnknownPlaceLeavesTheOthersAsTheyAre) {
    TestWorkspace workspace{kMod, {"game/village/navplace.db", "Market\nMill\n"}};
    CNavMesh mesh;
    LogCapture log;
    ASSERT_EQ(Load(mesh, {.version = 11, .places = {"Gone", "Mill"}}), NAV_LOAD_OK);
    EXPECT_THAT(log.text, HasSubstr("Warning: NavMesh place Gone is undefined?\n"));
    EXPECT_TRUE(mesh.GetPlaceDirectory().HasUnnamedAreas());
    // Gone keeps its index 1 and maps to 0, so Mill stays at index 2 and maps to 2, its position
    // in navplace.db. Index 3 lies past the end and gives 0.
    for (const auto& [index, place] : {std::pair(0, 0u), {1, 0u}, {2, 2u}, {3, 0u}})
        EXPECT_EQ(mesh.GetPlaceDirectory().IndexToPlace(uint16_t(index)), place) << index;

    PlacedArea area(mesh);
    CUtlBuffer file = CUtlBuffer::Reading({});
    // Kept in a variable because the buffer is given only a view of it.
    const std::string bytes = NavTestFile{.version = 11, .place = 2}.Bytes();
    // Skips magic, version, sub-version, one more number, the empty place list and the count of
    // areas, 22 bytes in all. The place index is then looked up in the directory of the mesh
    // loaded above.
    file = CUtlBuffer::Reading(std::string_view(bytes).substr(4 + 4 + 4 + 4 + 2 + 4)); // its first area
    NavCorners_t corners;
    EXPECT_TRUE(area.Load(mesh, file, 11, corners));
    EXPECT_EQ(area.place, 2u);
    // Version 11 stores only two opposite corners, and Load makes four of them.
    EXPECT_EQ(corners.count, 4);
}

} // namespace
