/*
 * Turns the records of many file versions into areas, and areas back into records. Load reads the
 * fields in file order and keeps just the ids of neighbours and ladders, since these may not exist
 * yet. PostLoad then swaps ids for pointers, so the mesh must have its areas and ladders by that
 * time. Save follows those pointers and writes the layout that Load expects from version 31 on.
 * Generated areas skip the ids: InitFromGeneratedPolygon sets the pointers to neighbours at once.
 */
#include "navmesh/fileformat.h"
#include "navmesh/navmesh.h"

#include <algorithm>

// --- Reading --------------------------------------------------------------------------------------------

// What nobody needs any more, field by field, since those of a text have no fixed size.
template <class... Fields> static void SkipRecords(CUtlBuffer& buf, int count) {
    // One record is overwritten again and again. The fold over the comma reads its fields from
    // left to right, and the check of the buffer stops a huge count once the data runs out.
    std::tuple<Fields...> record;
    for (int i = 0; i < count && buf.IsValid(); ++i)
        std::apply([&](auto&... fields) { (buf.TryGet(&fields), ...); }, record);
}

// The width grew with the versions: one byte up to 8, two up to 12, four up to 21, then eight. A
// wrong width would shift everything read afterwards.
static uint32_t ReadAttributes(CUtlBuffer& buf, uint32_t version) {
    if (version <= 8) return buf.GetUnsignedChar();
    if (version <= 12) return buf.GetUnsignedShort();
    const uint64_t flags = version <= 21 ? buf.GetUnsignedInt() : buf.GetUnsignedInt64();
    return uint32_t(flags) & NAV_STORED_FLAGS;
}

static NavCorners_t ReadCorners(CUtlBuffer& buf, uint32_t version) {
    NavCorners_t corners;
    if (version <= 19) { // a rectangle, with a height at each corner
        // Two opposite corners give the other two. From (0, 0, 0) and (10, 20, 4) with the heights
        // 1 and 2 come (10, 0, 1) and (0, 20, 2), in order around the rectangle.
        const Vector first = ReadVector(buf), third = ReadVector(buf);
        const float secondZ = buf.GetFloat(), fourthZ = buf.GetFloat();
        return {{first, {third.x, first.y, secondZ}, third, {first.x, third.y, fourthZ}}, 4};
    }
    const int count = buf.GetInt();
    // Checked before anything is stored, as points has room for MAX_COUNT corners. The caller gets
    // none and finds the buffer damaged.
    if (count < 0 || count > NavCorners_t::MAX_COUNT) return SetDamaged(buf), corners;
    corners.count = count;
    for (int i = 0; i < count; ++i) corners.points[i] = ReadVector(buf);
    return corners;
}

static void SkipPaths(CUtlBuffer& buf) {
    // A path takes at least 11 bytes: 4 + 1 + 4 + 1 for the fixed fields and 1 for the count of
    // the records that follow it.
    const int count = ReadCount(buf, 11);
    for (int i = 0; i < count && buf.IsValid(); ++i) {
        SkipRecords<uint32_t, uint8_t, uint32_t, uint8_t>(buf, 1);
        SkipRecords<uint32_t, uint8_t>(buf, buf.GetUnsignedChar());
    }
}

bool CNavArea::Load(const CNavMesh& mesh, CUtlBuffer& buf, uint32_t version, NavCorners_t& corners) {
    m_id = buf.GetUnsignedInt();
    m_attributeFlags = ReadAttributes(buf, version);
    if (version >= 28) m_hullIndex = buf.GetUnsignedChar();

    corners = {};
    if (version <= 30) corners = ReadCorners(buf, version);
    const int polygon = version >= 31 ? buf.GetInt() : NO_POLYGON;
    // Read only to get past it; Save puts a 0 here.
    if (version >= 24) buf.GetFloat();
    // After a failed read the polygon number means nothing, so it is neither used nor reported.
    if (version >= 31 && buf.IsValid()) {
        if (mesh.GetGeometry().HasPolygon(polygon)) {
            SetPolygon(polygon);
            if (IsDegenerate() && AreDevelopersWarned())
                Warning("Degenerate Navigation Area at ( %0.2f, %0.2f, %0.2f )\n", m_center.x, m_center.y, m_center.z);
        } else if (polygon != -1 && polygon != -2) { // both mean none
            SetDamaged(buf);
        }
    }

    // Older files bring their own corners, and there is one list of connections for each. From
    // version 31 the polygon set above decides, so it has to come before this.
    const int sideCount = corners.count > 0 ? corners.count : GetSideCount();
    for (int side = 0; side < sideCount; ++side) {
        // The second argument is the size of an entry: an id of 4 bytes and, from version 21, an
        // edge of 4 more.
        const int count = ReadCount(buf, version >= 21 ? 8 : 4);
        m_connect[side].reserve(count);
        for (int i = 0; i < count; ++i) {
            const uint32_t id = buf.GetUnsignedInt();
            // The edge is cut to its low byte, so 0xffffffff becomes UNKNOWN_EDGE.
            const uint8_t edge = version >= 21 ? uint8_t(buf.GetUnsignedInt()) : NavConnect_t::UNKNOWN_EDGE;
            // A connection of the area to itself is read but not kept.
            if (id != m_id) m_connect[side].push_back({nullptr, id, edge});
        }
    }
    if (version < 2) return false;
    // Spots, which Save writes as a count of 0. The count is read before the records, as it is an
    // argument.
    SkipRecords<uint32_t, float, float, float, uint8_t>(buf, buf.GetUnsignedChar());
    if (version < 15) SkipRecords<uint32_t, uint32_t, uint8_t, uint32_t, uint8_t>(buf, buf.GetUnsignedChar());
    if (version < 4) return false;
    SkipPaths(buf);
    // Later versions have no place in the record, so SetPlace isn't called for them.
    if (version >= 5 && version <= 22) SetPlace(mesh.GetPlaceDirectory().IndexToPlace(buf.GetUnsignedShort()));
    if (version >= 7) {
        for (auto& ladders : m_ladders) {
            const int count = ReadCount(buf, 4);
            // The order in the file is that of NavLadderDirection_t: first up, then down.
            for (int i = 0; i < count; ++i) ladders.push_back({nullptr, buf.GetUnsignedInt()});
            if (count > 0) m_statusFlags |= NAV_HAS_LADDERS;
        }
    }
    // These blocks exist in some versions only, and each must be passed over for the next record
    // to start at the right byte.
    if (version >= 8 && version <= 17) SkipRecords<float, float>(buf, 1);
    if (version == 16) SkipRecords<float, float, float, float, uint32_t>(buf, 1);
    if (version >= 19 && version <= 22) SkipRecords<float, float, float>(buf, 1);
    return true;
}

// --- Writing --------------------------------------------------------------------------------------------

void CNavArea::Save(CUtlBuffer& buf) const {
    // Any field added here needs its counterpart in Load at the same position, and endField behind
    // it.
    const auto endField = [&] { // in text, numbers need something between them
        if (buf.IsText()) buf.PutChar(' ');
    };
    const auto put = [&](uint32_t value) { buf.PutUnsignedInt(value), endField(); };
    put(m_id);
    buf.PutUnsignedInt64(m_attributeFlags & NAV_STORED_FLAGS), endField();
    buf.PutUnsignedChar(m_hullIndex), endField();
    buf.PutInt(GetPolygon()), endField();
    buf.PutFloat(0), endField();
    for (int side = 0; side < GetSideCount(); ++side) {
        put(m_connect[side].Count());
        // The edge is widened with its sign, so UNKNOWN_EDGE is written as 0xffffffff, and Load
        // gets 0xff back. The area pointer must not be null.
        for (const NavConnect_t& connection : m_connect[side])
            put(connection.m_area->m_id), put(uint32_t(int8_t(connection.m_edge)));
    }
    buf.PutUnsignedChar(0), endField(); // spots
    put(0);                             // paths
    for (const auto& ladders : m_ladders) {
        put(ladders.Count());
        for (const Ladder& entry : ladders) put(entry.m_ladder->m_id);
    }
}

// --- After reading --------------------------------------------------------------------------------------

void CNavArea::InitFromGeneratedPolygon(const NavGeneratedPolygon_t& polygon, const CNavMesh& mesh) {
    // Replaces all attributes, including those the area had before.
    m_attributeFlags = (polygon.isSteep ? NAV_STEEP : 0u) | (polygon.isMarked ? NAV_MARKED : 0u);
    m_hullIndex = polygon.hull;
    for (int side = 0; side < SIDE_COUNT; ++side) {
        for (const NavGeneratedConnection_t& source : polygon.connections[side]) {
            // Polygon numbers serve as indices into the mesh's list of areas. This area must have
            // its own m_index already, or a connection to itself would get through.
            if (source.disabled || source.polygon == m_index || !mesh.GetAreas().IsValidIndex(source.polygon)) continue;
            CNavArea* area = mesh.GetAreas()[source.polygon].get();
            m_connect[side].push_back({area, area->m_id, source.side});
        }
    }
}

bool CNavArea::PostLoad(const CNavMesh& mesh) {
    // Each message once, however many entries are wrong.
    bool laddersExist = true, areasExist = true;
    for (auto& ladders : m_ladders) {
        CUtlVector<Ladder> found;
        for (Ladder entry : ladders) {
            // Entries that already have a pointer are kept without a search.
            if (!entry.m_ladder) entry.m_ladder = mesh.FindLadderByID(entry.m_id);
            if (entry.m_ladder) {
                // A ladder listed twice in one direction is kept once.
                if (std::ranges::find(found, entry.m_ladder, &Ladder::m_ladder) == found.end()) found.push_back(entry);
            } else if (entry.m_id != 0) {
                // An id of 0 stands for no ladder and is dropped without a complaint.
                laddersExist = false;
            }
        }
        ladders = std::move(found);
    }
    for (int side = 0; side < SIDE_COUNT; ++side) {
        std::erase_if(m_connect[side], [&](NavConnect_t& connection) {
            if (!connection.m_area) connection.m_area = mesh.GetNavAreaByID(connection.m_id);
            // Has to come before the check of the range, since UNKNOWN_EDGE is only a marker.
            if (connection.m_edge == NavConnect_t::UNKNOWN_EDGE) connection.m_edge = uint8_t((side + 2) % SIDE_COUNT);
            const bool exists = connection.m_area && connection.m_edge < SIDE_COUNT;
            // An area that exists but has an edge out of range counts as missing too, so the
            // connection is dropped and the result is false.
            if (!exists && connection.m_id != 0) areasExist = false;
            return !exists;
        });
    }
    if (!laddersExist) Msg("CNavArea::PostLoad: Corrupt navigation ladder data. Cannot connect Navigation Areas.\n");
    if (!areasExist) Msg("CNavArea::PostLoad: Corrupt navigation data. Cannot connect Navigation Areas.\n");
    return laddersExist && areasExist;
}
