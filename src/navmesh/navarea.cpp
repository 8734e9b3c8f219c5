/*
 * Keeps an area's connections and ladders in step with those of its neighbours, and measures the
 * portals between their sides. A connection stands in m_connect of the side it leaves; where there
 * is no way back, the other area notes it in m_incomingConnect. RemoveConnection takes out one
 * direction and moves entries between these lists, so DisconnectAll calls it from both ends. An
 * area's ladder lists and a ladder's own slots are separate records that have to be changed
 * together. ComputePortal works from the sides alone and doesn't ask for a connection.
 */
#include "navmesh/navarea.h"

#include "mathlib/geometry.h"
#include "morv0/buffer.h"
#include "morv0/keyvalues.h"
#include "morv0/logging.h"
#include "navmesh/convars.h"
#include "navmesh/navmesh.h"

#include <algorithm>

CNavArea::CNavArea(CNavMesh& mesh) : CNavPoly(mesh.m_geometry), m_id(mesh.m_nextAreaId++) {}

// With the list {0, -1, 1}, the area at 2 moves to 1, and the one at 1 gets -1, after which
// IsInMesh is false.
void CNavArea::RemapIndex(std::span<const int> newIndices) {
    if (m_index >= 0 && m_index < int(newIndices.size())) m_index = newIndices[m_index];
}

void CNavArea::MergeAttributes(const CNavArea* a, const CNavArea* b) {
    // Without b the area's own flags are joined to those of a. Without a nothing changes, even if
    // b is there.
    if (a) m_attributeFlags = a->m_attributeFlags | (b ? b->m_attributeFlags : m_attributeFlags);
}

void CNavArea::SaveToKeyValues(KeyValues& keys) const {
    // Flags outside the mask stay in memory: 0x18001 is stored as 0x18000.
    keys.SetInt("Attributes", int(m_attributeFlags & NAV_STORED_FLAGS));
}

void CNavArea::LoadFromKeyValues(const KeyValues& keys) {
    m_attributeFlags = uint32_t(keys.GetInt("Attributes")) & NAV_STORED_FLAGS;
}

void CNavArea::Dump(CUtlBuffer& buf) const {
    buf.Printf("\nNAV AREA\n--------\n");
    buf.Printf("Center Position: %f, %f, %f\n", m_center.x, m_center.y, m_center.z);
    const int sideCount = GetSideCount();
    for (int side = 0; side < sideCount; ++side)
        buf.Printf("Edge [ %d / %d ] connection count: %d\n", side, sideCount, m_connect[side].Count());
    buf.Printf("Up Ladder Count: %d\n", m_ladders[NAV_LADDER_UP].Count());
    buf.Printf("Down Ladder Count: %d\n", m_ladders[NAV_LADDER_DOWN].Count());
    buf.Printf("Base Attribute Flags: 0x%08x\n", m_attributeFlags);
    buf.Printf("Dynamic Attribute Flags: 0x%08x\n", m_statusFlags);
}

// --- Connections ----------------------------------------------------------------------------------------

static auto FindArea(CUtlVector<NavConnect_t>& connections, const CNavArea& area) {
    return std::ranges::find(connections, &area, &NavConnect_t::m_area);
}
static bool RemoveArea(CUtlVector<NavConnect_t>& connections, const CNavArea& area) {
    const auto found = FindArea(connections, area);
    if (found == connections.end()) return false;
    connections.erase(found);
    return true;
}

bool HasArea(const CUtlVector<NavConnect_t>& connections, const CNavArea& area) {
    return std::ranges::find(connections, &area, &NavConnect_t::m_area) != connections.end();
}

bool CNavArea::IsConnected(const CNavArea& other, int side) const {
    return &other == this || HasArea(m_connect[side], other);
}

void CNavArea::AddIncomingConnection(CNavArea& from, int side, uint8_t edge) {
    // One entry for each area and side. If the area is already listed, its first edge stays.
    if (!HasArea(m_incomingConnect[side], from)) m_incomingConnect[side].push_back({&from, from.m_id, edge});
}

bool CNavArea::RemoveConnection(CNavArea& other) {
    const auto leadsBack = [&] {
        return std::ranges::any_of(other.m_connect,
                                   [&](const auto& connections) { return HasArea(connections, *this); });
    };
    bool isRemoved = false;
    for (int side = 0; side < SIDE_COUNT; ++side) {
        const auto connection = FindArea(m_connect[side], other);
        if (connection == m_connect[side].end()) continue;
        // Copied before the erase, which invalidates the iterator, because both branches below
        // need it.
        const uint8_t edge = connection->m_edge;
        m_connect[side].erase(connection);
        if (leadsBack()) {
            // The way back now is one without a return. If side 1 led to edge 3 of the other area,
            // that area goes into m_incomingConnect[1] here, with edge 3.
            AddIncomingConnection(other, side, edge);
            isRemoved = true;
        } else if (!isRemoved) {
            // Without a way back, the other area had this one among its incoming connections, and
            // that entry must go too. The range check comes first because UNKNOWN_EDGE would index
            // past the array.
            isRemoved = edge < SIDE_COUNT && RemoveArea(other.m_incomingConnect[edge], *this);
        }
    }
    return isRemoved;
}

void CNavArea::DisconnectAll() {
    const bool validate = nav_validate.Get() >= 2;
    if (validate) Refresh(true);
    for (auto& connections : m_connect) {
        while (!connections.IsEmpty()) {
            // For a two-way connection, the first call turns the way back into an incoming entry
            // here, and the second removes that entry again. For a one-way connection the first
            // call does all the work. Either way the first call erases connections[0], so the loop
            // ends.
            CNavArea& other = *connections[0].m_area;
            RemoveConnection(other);
            other.RemoveConnection(*this);
        }
    }
    for (auto& connections : m_incomingConnect) {
        while (!connections.IsEmpty()) {
            // No outgoing connections are left by now, so the neighbour finds no way back and
            // removes its entry from the incoming list here. If it doesn't know of the connection,
            // the entry is dropped by hand, or the loop would never end.
            if (connections[0].m_area->RemoveConnection(*this)) continue;
            Warning("incoming connection not found");
            connections.Remove(0);
        }
    }
    for (auto& ladders : m_ladders) {
        // Empties the ladder's slots first, so that it keeps no pointer to this area.
        // NAV_HAS_LADDERS stays set.
        for (const Ladder& entry : ladders)
            if (entry.m_ladder) std::ranges::replace(entry.m_ladder->m_connections, this, nullptr);
        ladders.clear();
    }
    if (validate) Refresh(true);
}

void CNavArea::RemoveInvalidConnections() {
    for (auto* sides : {m_connect, m_incomingConnect}) {
        for (int side = 0; side < SIDE_COUNT; ++side) {
            CUtlVector<NavConnect_t>& connections = sides[side];
            // FastRemove fills the gap with the last entry. Going backwards, that one has already
            // been checked.
            for (int i = connections.Count() - 1; i >= 0; --i)
                if (!connections[i].m_area || !connections[i].m_area->IsInMesh()) connections.FastRemove(i);
        }
    }
}

// --- Ladders --------------------------------------------------------------------------------------------

void CNavArea::AddLadder(CNavLadder* ladder, NavLadderDirection_t direction) {
    // Removing it first also keeps a repeated call from listing the ladder twice.
    RemoveLadder(ladder);
    m_ladders[direction].push_back({ladder, ladder->m_id});
    m_statusFlags |= NAV_HAS_LADDERS;
}

// Changes the lists of this area only; the ladder's slots still point here until the caller clears
// them.
void CNavArea::RemoveLadder(const CNavLadder* ladder) {
    for (auto& ladders : m_ladders)
        std::erase_if(ladders, [&](const Ladder& entry) { return entry.m_ladder == ladder; });
}

// --- Portals --------------------------------------------------------------------------------------------

NavSegmentOverlap_t ComputeSegmentOverlap2D(const Vector& p0, const Vector& p1, const Vector& q0, const Vector& q1) {
    const Vector2D along{p1.x - p0.x, p1.y - p0.y};
    const float length = along.Length();
    // Written so that NaN fails as well. The empty result makes a portal of width 0 at the start
    // of the side.
    if (!(length > FLT_EPSILON)) return {};
    const auto fraction = [&](const Vector& q) {
        return std::clamp(DotProduct(Vector2D{q.x - p0.x, q.y - p0.y}, along / length), 0.0f, length) / length;
    };
    // The braces matter: for a list, minmax returns values, not references to temporaries. Sorting
    // makes the direction of q irrelevant.
    const auto [min, max] = std::minmax({fraction(q0), fraction(q1)});
    return {min, max};
}

NavSegmentOverlap_t ComputeSegmentOverlap(const Vector& p0, const Vector& p1, const Vector& q0, const Vector& q1,
                                          const Vector& normal) {
    Vector x, y;
    BasisFromUnitNormal(normal, x, y);
    const auto project = [&](const Vector& p) { return Vector(DotProduct(p - p0, x), DotProduct(p - p0, y), 0); };
    // Flattens all points into the plane across the normal, with p0 as the origin, so that the
    // flat version measures lengths along the slope.
    return ComputeSegmentOverlap2D({}, project(p1), project(q0), project(q1));
}

NavPortal_t CNavArea::ComputePortal(const CNavArea& other, int side, int otherSide) const {
    const auto [p0, p1] = GetSide(side);
    const auto [q0, q1] = other.GetSide(otherSide);
    const bool isSteep = (m_attributeFlags | other.m_attributeFlags) & NAV_STEEP;
    Vector normal = VectorNormalized((m_normal + other.m_normal) / 2);
    // Normals that cancel out leave no direction, and the projection needs a unit vector.
    if (normal == Vector()) normal = {0, 0, 1};
    const auto [min, max] =
        isSteep ? ComputeSegmentOverlap(p0, p1, q0, q1, normal) : ComputeSegmentOverlap2D(p0, p1, q0, q1);
    // If the side runs from x = 0 to 100 and the other from 150 to 40, the fractions are 0.4 and
    // 1. The portal then goes from 100 to 40 and is 60 wide.
    NavPortal_t portal{VectorLerp(p0, p1, max), VectorLerp(p0, p1, min)};
    const Vector across = portal.first - portal.second;
    portal.width = isSteep ? across.Length() : Vector2D{across.x, across.y}.Length();
    return portal;
}
