// Which parts of its sides an area shares with its neighbours, and whether its connections fit those of the others.

#include "mathlib/geometry.h"
#include "morv0/logging.h"
#include "navmesh/navmesh.h"

#include <algorithm>

// Connected sides that are farther apart than this get no portal.
static constexpr float MAX_EDGE_DISTANCE = 18;

// As portals are measured: against the order of the corners.
static CNavPoly::Side GetEdge(const CNavArea& area, int side) {
    const auto [start, end] = area.GetSide(side);
    return {end, start};
}

static float DistanceBetween(const CNavPoly::Side& a, const CNavPoly::Side& b) {
    const SegmentClosestPoints_t closest = ClosestPointsBetweenSegments(a.start, a.end, b.start, b.end);
    return (closest.pointA - closest.pointB).Length();
}

// For each connection, has the area compute the shared stretch and projects its two ends onto the
// side. On a side of length 10, a stretch from 4 to 10 becomes 0.4 to 1.
CUtlVector<NavSidePortal_t> CNavMesh::ComputePortals(const CNavArea& area, int side) const {
    CUtlVector<NavSidePortal_t> portals;
    const CNavPoly::Side edge = GetEdge(area, side);
    const CUtlVector<NavConnect_t>& connections = area.m_connect[side];
    for (int i = 0; i < connections.Count(); ++i) {
        CNavArea& neighbour = *connections[i].m_area;
        const int neighbourSide = connections[i].m_edge;
        if (!neighbour.IsConnected(area, neighbourSide)) continue;
        // The exclusive or leaves the bit set when just one of the two is steep; two steep areas
        // can share a portal.
        if ((area.m_attributeFlags ^ neighbour.m_attributeFlags) & NAV_STEEP) continue;
        if (DistanceBetween(edge, GetEdge(neighbour, neighbourSide)) > MAX_EDGE_DISTANCE) continue;
        const NavPortal_t portal = area.ComputePortal(neighbour, side, neighbourSide);
        if (portal.width < FLT_EPSILON) continue;

        Vector closest;
        float start, end;
        ClosestPointOnSegment(portal.first, edge.start, edge.end, closest, &start);
        ClosestPointOnSegment(portal.second, edge.start, edge.end, closest, &end);
        // The portal is kept all the same. After the swap start is not above end, which the search
        // for overlaps relies on.
        if (start >= end) {
            Warning("Navmesh poly %d connected to %d with zero-width portal\n", int(area.m_id), int(neighbour.m_id));
            std::swap(start, end);
        }
        const CUtlVector<NavConnect_t>& back = neighbour.m_connect[neighbourSide];
        // Searches from the end, so of several entries for the area the last one is taken.
        int reverse = back.Count() - 1;
        while (reverse >= 0 && back[reverse].m_area != &area) --reverse;
        portals.push_back({start, end, i, reverse, &neighbour, side, neighbourSide});
    }
    // ResolveOverlaps compares only portals that follow each other, and so needs them in this
    // order.
    std::ranges::stable_sort(portals, {}, &NavSidePortal_t::start);
    return portals;
}

// Both ways, unless the lists have changed since the portals were computed.
static bool RemovePortalConnections(CNavArea& area, const NavSidePortal_t& portal) {
    CUtlVector<NavConnect_t>& there = area.m_connect[portal.side];
    CUtlVector<NavConnect_t>& back = portal.neighbour->m_connect[portal.neighbourSide];
    // Both indices are checked before either list is touched, so a portal that is out of date
    // removes nothing, rather than one half of a pair.
    if (!there.IsValidIndex(portal.connection) || there[portal.connection].m_area != portal.neighbour) return false;
    if (!back.IsValidIndex(portal.reverse) || back[portal.reverse].m_area != &area) return false;
    there.Remove(portal.connection);
    back.Remove(portal.reverse);
    return true;
}

// Walks through the sorted portals in pairs and, where two overlap, removes the one whose
// neighbour is farther from the middle of the later stretch. It works on its own copy of the list,
// from which removed portals are dropped as well.
static void ResolveOverlaps(CNavArea& area, int side, CUtlVector<NavSidePortal_t> portals) {
    const CNavPoly::Side edge = GetEdge(area, side);
    for (int i = 0; i + 1 < portals.Count();) {
        const NavSidePortal_t &current = portals[i], &next = portals[i + 1];
        int victim = -1;
        // The tolerance lets portals that merely touch, such as 0 to 0.5 and 0.5 to 1, both stay.
        if (next.start + FLT_EPSILON < current.end) {
            // For portals from 0 to 0.6 and from 0.4 to 1, this is the point at 0.7 of the side.
            const Vector point = VectorLerp(edge.start, edge.end, (std::max(current.start, next.start) + next.end) / 2);
            const auto distance = [&](const NavSidePortal_t& portal) {
                const auto [start, end] = GetEdge(*portal.neighbour, portal.neighbourSide);
                return DistanceToSegment(point, start, end);
            };
            // If both are equally far away, the next one goes.
            victim = distance(next) < distance(current) ? i : i + 1;
        }
        // Moves on only when nothing was removed. After a removal another portal has come to this
        // position or the one after it, and the pair has to be compared again.
        if (victim < 0 || !RemovePortalConnections(area, portals[victim])) {
            ++i;
            continue;
        }
        const int removed = portals[victim].connection;
        portals.Remove(victim);
        // The comparison counts as 1 or 0: when connection 1 is gone, 3 becomes 2 and 0 stays.
        // Without this, later removals on this side would find the wrong entry and be refused.
        for (NavSidePortal_t& portal : portals) portal.connection -= portal.connection > removed;
    }
}

// The portals are computed anew for each side, because a removal also shortens the list of a
// neighbour whose turn may come later.
void CNavMesh::ResolveOverlappingPortals() {
    for (const auto& area : m_areas)
        for (int side = 0; side < area->GetSideCount(); ++side)
            ResolveOverlaps(*area, side, ComputePortals(*area, side));
}

// Only reports, and changes nothing. The rule is that a two-way connection is in the outgoing
// lists of both areas, and a one-way one in the outgoing list of its source and the incoming list
// of its target.
void CNavMesh::ValidateConnections() const {
    for (const auto& area : m_areas) {
        for (int side = 0; side < area->GetSideCount(); ++side) {
            // Passes the two ids and the side to each format, in this order; formats that don't
            // mention the side leave the last one unused.
            const auto report = [&](const char* format, const CNavArea& other) {
                Msg(format, int(area->m_id), int(other.m_id), side);
            };
            const CUtlVector<NavConnect_t>&outgoing = area->m_connect[side], &incoming = area->m_incomingConnect[side];
            const auto reportDuplicates = [&](const CUtlVector<NavConnect_t>& connections, int i, const char* format) {
                // Starts behind i, so that each pair is reported once. Three connections to the
                // same area give three reports.
                for (int j = i + 1; j < connections.Count(); ++j)
                    if (connections[j].m_area == connections[i].m_area) report(format, *connections[i].m_area);
            };
            for (int i = 0; i < outgoing.Count(); ++i) {
                const CNavArea& other = *outgoing[i].m_area;
                const int edge = outgoing[i].m_edge;
                if (HasArea(incoming, other))
                    report("Area %d has area %d on both 2-way and incoming list, should only be on one\n", other);
                reportDuplicates(outgoing, i, "Area %d has multiple outgoing connections to area %d in direction %d\n");
                // A connection that isn't returned has to be in the target's incoming list, on the
                // very edge that it leads to.
                if (!other.IsConnected(*area, edge) && !HasArea(other.m_incomingConnect[edge], *area))
                    report("Area %d has one-way connect to area %d but does not appear on the latter's incoming list\n",
                           other);
            }
            for (int i = 0; i < incoming.Count(); ++i) {
                const CNavArea& other = *incoming[i].m_area;
                reportDuplicates(incoming, i, "Area %d has multiple incoming connections to area %d in direction %d\n");
                // The same check from the other end: the source must still have the connection,
                // through the edge noted here.
                if (!other.IsConnected(*area, incoming[i].m_edge))
                    report("Area %d has incoming connection from area %d but does not appear on latter's outgoing "
                           "connection list\n",
                           other);
            }
        }
    }
}
