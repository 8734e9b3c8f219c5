/*
 * Reads or places ladders and ties them to areas. Load takes the areas of the slots by id, so the
 * mesh must have its areas first, and it leaves their ladder lists alone. Place goes through
 * ConnectFromIndices, which fills both the slots and the lists of the areas. DisconnectAll clears
 * both again.
 */
#include "navmesh/navladder.h"

#include "morv0/logging.h"
#include "navmesh/fileformat.h"
#include "navmesh/navmesh.h"

#include <algorithm>

CNavLadder::CNavLadder(CNavMesh& mesh) : m_id(mesh.m_nextLadderId++), m_Mesh(mesh) {}

void CNavLadder::SetDir(int dir) {
    static constexpr Vector normals[] = {{0, -1, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}};
    m_dir = dir;
    // Any other direction is kept in m_dir but has a zero normal.
    m_normal = dir >= 0 && dir < 4 ? normals[dir] : Vector();
}

void CNavLadder::Load(CUtlBuffer& buf, uint32_t version) {
    m_id = buf.GetUnsignedInt();
    m_width = buf.GetFloat();
    m_top = ReadVector(buf);
    m_bottom = ReadVector(buf);
    m_length = buf.GetFloat();
    SetDir(buf.GetInt());
    if (version == 6) buf.GetUnsignedChar();
    if (version == 26) { // which has no areas
        ReadVector(buf);
        return;
    }
    // Before version 33 there was a single slot for the bottom. Reading more would eat into the
    // next record.
    const int slotCount = version >= 33 ? SLOT_COUNT : TOP_SLOT_COUNT + 1;
    for (int slot = 0; slot < slotCount; ++slot) m_connections[slot] = m_Mesh.GetNavAreaByID(buf.GetUnsignedInt());
    // After a failed read the slots say nothing about the ladder, so no warnings are given.
    if (!buf.IsValid()) return;

    const auto isOpen = [&](int first, int end) {
        return std::none_of(m_connections + first, m_connections + end, [](const CNavArea* area) { return area; });
    };
    const auto warn = [&](const char* end, const Vector& point) {
        DevMsg("ERROR: Unconnected ladder #%u %s at ( %g, %g, %g )\n", m_id, end, point.x, point.y, point.z);
        if (AreDevelopersWarned()) Warning("nav_unmark; nav_mark ladder %u; nav_warp_to_mark\n", m_id);
    };
    // What lies behind the top of a ladder doesn't count.
    if (isOpen(TOP_SLOT_COUNT, SLOT_COUNT))
        warn("bottom", m_bottom);
    else if (isOpen(0, TOP_SLOT_COUNT - 1))
        warn("top", m_top);
}

void CNavLadder::Place(const Vector& top, const Vector& bottom, float width, const Vector& normal,
                       std::span<const int32_t, SLOT_COUNT> areas) {
    m_top = top;
    m_bottom = bottom;
    m_width = width;
    m_length = (top - bottom).Length();
    // Takes the axis with the larger share, and y when they are equal: (0.6, -0.8, 0) gives
    // direction 0. SetDir then replaces the normal by that axis.
    if (std::abs(normal.x) <= std::abs(normal.y))
        SetDir(normal.y > 0 ? 2 : 0);
    else
        SetDir(normal.x > 0 ? 1 : 3);
    ConnectFromIndices(0, areas);
}

void CNavLadder::ConnectFromIndices(float maxHeightAboveTop, std::span<const int32_t, SLOT_COUNT> areas) {
    // An index that isn't valid leaves its slot as it was.
    for (int slot = 0; slot < SLOT_COUNT; ++slot)
        if (m_Mesh.GetAreas().IsValidIndex(areas[slot])) m_connections[slot] = m_Mesh.GetAreas()[areas[slot]].get();

    // The top moves only if an area there lies more than 5 above the bottom, so a ladder can't
    // collapse.
    const float lowest = m_bottom.z + 5;
    float highest = lowest;
    for (int slot = SLOT_COUNT - 1; slot >= 0; --slot) { // an area at both ends counts as one at the top
        CNavArea* area = m_connections[slot];
        if (!area) continue;
        const bool isTop = slot < TOP_SLOT_COUNT;
        // Slots at the top come last, and AddLadder removes the earlier entry, so down wins over
        // up.
        area->AddLadder(this, isTop ? NAV_LADDER_DOWN : NAV_LADDER_UP);
        if (isTop) highest = std::max(highest, area->GetClosestPoint(m_top).z);
    }
    // With the highest area at 100 and the top at 120, a limit of 0 puts the top at 100, 10 puts
    // it at 110, and 30 leaves it at 120. A positive limit never raises it.
    if (highest > lowest) m_top.z = maxHeightAboveTop > 0 ? std::min(highest + maxHeightAboveTop, m_top.z) : highest;
}

void CNavLadder::DisconnectAll() {
    // Asks all areas, not just those in the slots, since an area can list the ladder without being
    // in one.
    for (const auto& area : m_Mesh.GetAreas()) area->RemoveLadder(this);
    std::ranges::fill(m_connections, nullptr);
}
