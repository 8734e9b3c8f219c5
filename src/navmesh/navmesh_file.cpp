// Filling a navigation mesh: from a file, and from what the generator makes.

#include "morv0/logging.h"
#include "navmesh/fileformat.h"
#include "navmesh/navmesh.h"

#include <algorithm>

static constexpr uint32_t MAGIC = 0xFEEDFACE, CURRENT_VERSION = 34;

// Checks the head of the file step by step, then lets ReadFile run through to its end and asks
// only afterwards whether the buffer held out. The areas go into the grid next, and PostLoad comes
// last because it works on the complete mesh.
NavLoadResult_t CNavMesh::Load(std::string_view file) {
    CUtlBuffer buf = CUtlBuffer::Reading(file);
    // Reset leaves the directory alone, so it is cleared here. Files before version 5 have none,
    // and would otherwise keep the one of the file loaded before.
    m_placeDirectory.Reset();
    Reset();
    if (buf.GetUnsignedInt() != MAGIC) {
        Msg("Invalid navigation file '%s'.\n", m_sFileName.Get());
        return NAV_LOAD_INVALID;
    }
    const uint32_t version = buf.GetUnsignedInt();
    // A file that ends right after the magic number is therefore reported as an unknown version,
    // not as an invalid file.
    if (!buf.IsValid() || version > CURRENT_VERSION) {
        Msg("Unknown navigation file version.\n");
        return NAV_LOAD_UNKNOWN_VERSION;
    }
    const uint32_t subVersion = version >= 10 ? buf.GetUnsignedInt() : 0; // a game's own; there are none here
    if (!buf.IsValid()) {
        Msg("Error reading sub-version number.\n");
        return NAV_LOAD_INVALID;
    }
    if (subVersion > 0) {
        Msg("Unknown sub-version number\n");
        return NAV_LOAD_UNKNOWN_VERSION;
    }

    ReadFile(buf, version);
    if (!buf.IsValid() || !AddAreasToGrid()) {
        Msg("Invalid navigation file '%s'.\n", m_sFileName.Get());
        // Directory and parameters may be half read by now, and Reset touches neither.
        m_placeDirectory.Reset();
        m_genParams = {};
        Reset();
        return NAV_LOAD_INVALID;
    }
    PostLoad();
    if (!m_isAnalyzed) Warning("The nav mesh needs a full nav_analyze\n");
    DevMsg("Nav mesh (v%u/%u) loaded with %d nav areas for %d hulls.\n",
           version,
           subVersion,
           m_areas.Count(),
           m_genParams.m_vecHulls.Count());
    return m_areas.IsEmpty() ? NAV_LOAD_INVALID : NAV_LOAD_OK;
}

// Reads the sections in the order in which the file has them. Each version check decides whether a
// section is there at all, so a wrong one shifts everything that is read after it.
void CNavMesh::ReadFile(CUtlBuffer& buf, uint32_t version) {
    // The value isn't used, but it has to be read to get past it.
    if (version >= 4 && version <= 28) buf.GetUnsignedInt();
    if (version < 16 && AreDevelopersWarned())
        Warning("The Navigation Mesh was built with an old server dll - reanalyze the mesh!");
    // Older files don't have this flag: nothing is read for them, and they count as not analyzed.
    m_isAnalyzed = version >= 14 && buf.GetBool();
    if (version >= 5) m_placeDirectory.Load(m_placeNames, buf, version);
    if (version >= 31) m_geometry.Load(buf, version);

    constexpr int MIN_AREA_SIZE = 28, MIN_LADDER_SIZE = 52, LINK_SIZE = 72;
    const int areaCount = ReadCount(buf, MIN_AREA_SIZE);
    m_areas.reserve(areaCount);
    for (int i = 0; i < areaCount && buf.IsValid(); ++i) {
        CNavArea& area = CreateNavArea(CNavPoly::NO_POLYGON);
        NavCorners_t corners;
        area.Load(*this, buf, version, corners);
        // Only an area whose own record brings corners gets a new polygon here.
        if (corners.count > 0) AddGeometryPolygon(area, {corners.begin(), corners.end()});
        // Keeps the next id above all that were read: 3, 7 and 5 leave it at 8.
        m_nextAreaId = std::max(m_nextAreaId, area.m_id + 1);
        // Ladders look for areas. The grid has to wait until the hulls are known, which come last.
        MapId(area);
        area.Refresh(false);
    }
    const int ladderCount = version >= 6 ? ReadCount(buf, MIN_LADDER_SIZE) : 0;
    m_ladders.reserve(ladderCount);
    for (int i = 0; i < ladderCount && buf.IsValid(); ++i) {
        CNavLadder& ladder = *m_ladders.emplace_back(std::make_unique<CNavLadder>(*this));
        ladder.Load(buf, version);
        m_nextLadderId = std::max(m_nextLadderId, ladder.m_id + 1);
    }
    m_linkRecords.resize(version >= 30 ? ReadCount(buf, LINK_SIZE) : 0);
    for (NavLinkRecord_t& link : m_linkRecords) {
        link.m_vecStart = ReadVector(buf);
        link.m_vecEnd = ReadVector(buf);
        buf.Get(link.m_Data, sizeof link.m_Data);
    }
    LoadNavGenParams(m_genParams, version, buf);
    // The clamp gives the smaller of the last hull and the area's own, but at least 0. With two
    // hulls, an area of hull 3 goes to hull 1 and one of hull 0 stays; without hulls, all go to 0.
    if (version >= 28 && version <= 33) // whose areas may name hulls that were left out
        for (const auto& area : m_areas)
            area->m_hullIndex = uint8_t(std::clamp(m_genParams.m_vecHulls.Count() - 1, 0, int(area->m_hullIndex)));
}

// False when the areas cover far more ground than a map has, which only a damaged file says.
bool CNavMesh::AddAreasToGrid() {
    Vector mins{FLT_MAX, FLT_MAX, FLT_MAX}, maxs = -mins;
    for (const auto& area : m_areas) mins = VectorMin(mins, area->m_mins), maxs = VectorMax(maxs, area->m_maxs);
    m_grid.SetExtents(mins, maxs);
    int64_t cellCount = 0;
    for (const auto& area : m_areas) cellCount += m_grid.CountCells(*area);
    // Allows 262144 cells, and 16 more for each area, so 1000 areas may cover 278144. The sum is
    // made before the first area is added, so a mesh that is refused never fills the grid.
    if (cellCount > 0x40000 + 16 * int64_t(m_areas.size())) return false;
    for (const auto& area : m_areas) AddNavArea(*area);
    m_grid.SetHullCount(m_genParams.m_vecHulls.Count());
    return true;
}

// Fills the lists of incoming connections: one that the target doesn't return through the same
// edge is entered there, with the area that it comes from.
void CNavMesh::PostLoad() {
    for (const auto& area : m_areas) area->PostLoad(*this);

    struct OneWay {
        CNavArea* from;
        CNavArea* to;
        int side;
        uint8_t edge;
    };
    CUtlVector<OneWay> connections;
    for (const auto& area : m_areas)
        for (int side = 0; side < area->GetSideCount(); ++side)
            for (const NavConnect_t& connection : area->m_connect[side])
                if (!connection.m_area->IsConnected(*area, connection.m_edge))
                    connections.push_back({area.get(), connection.m_area, side, connection.m_edge});
    // Groups the entries by target and by the target's edge. As the sort is stable, sources keep
    // the order of the area list: if areas 0 and 2 lead into the same edge of area 1, it lists 0
    // before 2.
    std::ranges::stable_sort(connections, {}, [](const OneWay& c) { return std::pair(c.to->m_index, c.edge); });
    for (const OneWay& c : connections) c.to->AddIncomingConnection(*c.from, c.edge, uint8_t(c.side));

    // Needs the incoming lists from above, or it would report each one-way connection as missing
    // there. It also runs before overlaps are resolved, and so sees the connections as they came.
    ValidateConnections();
    m_isLoaded = true;
    ResolveOverlappingPortals();
}

bool CNavMesh::ConstructFromGeneratedData(const NavGeneratedMesh_t& generated) {
    // May come before Reset, which keeps the parameters.
    m_genParams = GetEffectiveGenParams(generated.params);
    Reset();
    CUtlVector<NavGeometryManager::Polygon> polygons;
    polygons.reserve(generated.polygons.size());
    // A polygon with too many corners keeps its first ones, and one warning serves for the whole
    // mesh.
    bool hasTooMany = false;
    for (const NavGeneratedPolygon_t& source : generated.polygons) {
        NavGeometryManager::Polygon& polygon = polygons.emplace_back();
        polygon.count = std::min(source.vertices.Count(), NavCorners_t::MAX_COUNT);
        std::copy_n(source.vertices.begin(), polygon.count, polygon.vertices);
        hasTooMany |= source.vertices.Count() > polygon.count;
    }
    if (hasTooMany)
        Warning("Some areas of the navigation mesh have lost corners: they can have %d. Lower m_nVertsPerPoly.\n",
                NavCorners_t::MAX_COUNT);
    if (!m_geometry.Build(generated.vertices, std::move(polygons), m_genParams.m_bVertexNormals)) return false;

    m_areas.reserve(generated.polygons.size());
    // Area i gets polygon i, so the index of an area also finds its source in the next line. All
    // areas are in the list before the first one is filled in.
    for (int i = 0; i < generated.polygons.Count(); ++i) CreateNavArea(i);
    for (const auto& area : m_areas) area->InitFromGeneratedPolygon(generated.polygons[area->m_index], *this);
    // The comma expression empties the mesh and then returns false.
    if (!AddAreasToGrid()) return Reset(), false;
    PostLoad();
    // A ladder names its areas by their index in the list, so it is placed when the list is
    // complete.
    for (const NavGeneratedLadder_t& source : generated.ladders)
        m_ladders.emplace_back(std::make_unique<CNavLadder>(*this))
            ->Place(source.top, source.bottom, source.width, source.normal, source.areas);
    std::ranges::copy_if(
        generated.links, std::back_inserter(m_linkRecords), [](const auto& link) { return !link.m_bDisabled; });
    return true;
}
