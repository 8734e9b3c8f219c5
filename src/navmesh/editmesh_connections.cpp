/*
 * Links areas through their sides and decides which links make sense. Each side of an area heads a
 * list of connections chained by `next`; ConnectAreas creates a pair and appends each half to its
 * area's list, and RemoveConnection unlinks and deletes both. ConnectAreaToGeometricNeighbors
 * finds nearby areas, picks the sides that face each other, compares heights across their portals
 * and then calls ConnectAreas. ValidateAreaConnections is the counterpart that removes: it drops
 * pairs whose portal has shrunk to nothing or which other connections replace.
 */
#include "mathlib/geometry.h"
#include "morv0/containers.h"
#include "navmesh/editmesh.h"

#include <algorithm>

// The side is checked because it indexes an array of four; other sides read as an empty list.
NavEditConnectionHandle_t CNavEditMesh::GetFirstAreaConnection(NavEditAreaHandle_t area, int side) const {
    return side >= 0 && side < SIDE_COUNT ? m_Areas[area].connections[side] : NavEditConnectionHandle_t();
}

// The result is a separate list in the order of the chain, so callers may renumber, unlink or
// remove connections while they go through it.
CUtlVector<NavEditConnectionHandle_t> CNavEditMesh::GetSideConnections(NavEditAreaHandle_t area, int side) const {
    CUtlVector<NavEditConnectionHandle_t> connections;
    // The limit only matters in a mesh that isn't valid, whose lists may go round in circles.
    for (auto c = GetFirstAreaConnection(area, side);
         m_Connections.IsValid(c) && connections.Count() < m_Connections.Count();
         c = m_Connections[c].next)
        connections.push_back(c);
    return connections;
}

// All four sides are searched, and closed connections count too. ConnectAreas relies on this to
// keep two areas from being connected twice, even by different sides.
NavEditConnectionHandle_t CNavEditMesh::FindConnection(NavEditAreaHandle_t from, NavEditAreaHandle_t to) const {
    for (int side = 0; side < SIDE_COUNT; ++side)
        for (const NavEditConnectionHandle_t connection : GetSideConnections(from, side))
            if (m_Connections[connection].target == to) return connection;
    return {};
}

// True as soon as either way is closed, so also when it is this one, or both.
bool CNavEditMesh::IsConnectionOneWay(NavEditConnectionHandle_t connection) const {
    return m_Connections.IsValid(connection) &&
           !(IsConnectionTraversable(connection) && IsConnectionTraversable(GetOppositeConnection(connection)));
}

// --- Changes --------------------------------------------------------------------------------------------

NavEditConnectionHandle_t CNavEditMesh::ConnectAreas(NavEditAreaHandle_t a, int sideOfA, NavEditAreaHandle_t b,
                                                     int sideOfB, bool oneWay) {
    CNavEditMeshChangeScope change(this, "ConnectAreas");
    const auto isSide = [](int side) { return side >= 0 && side < SIDE_COUNT; };
    if (a == b || !m_Areas.IsValid(a) || !m_Areas.IsValid(b) || !isSide(sideOfA) || !isSide(sideOfB)) return {};
    // Room for both halves is checked at once, so that a pair is never left half made.
    if (FindConnection(a, b) || !m_Connections.HasRoomFor(2)) return {};
    // Both elements are created before either is filled, since each needs the other's handle.
    const NavEditConnectionHandle_t there = m_Connections.AddElement(), back = m_Connections.AddElement();
    const auto fill = [&](NavEditConnectionHandle_t handle,
                          NavEditAreaHandle_t target,
                          NavEditConnectionHandle_t opposite,
                          int side,
                          bool isTraversable) {
        Connection& connection = m_Connections[handle];
        connection.target = target;
        connection.opposite = opposite;
        connection.side = side;
        connection.isTraversable = isTraversable;
    };
    fill(there, b, back, sideOfA, true);
    // One way still means two connections; the way back is only closed. It stands in b's list, so
    // a later ConnectAreas from b to a finds it and returns none.
    fill(back, a, there, sideOfB, !oneWay);
    // The halves have to be filled by now, as AddConnectionToArea reads the side to choose the
    // list.
    AddConnectionToArea(a, there);
    AddConnectionToArea(b, back);
    return there;
}

// Appends at the end, so older connections keep their order. On an empty side the area's own entry
// is set; otherwise it is the `next` of the last one.
void CNavEditMesh::AddConnectionToArea(NavEditAreaHandle_t area, NavEditConnectionHandle_t connection) {
    const int side = m_Connections[connection].side;
    const CUtlVector<NavEditConnectionHandle_t> others = GetSideConnections(area, side);
    (others.IsEmpty() ? m_Areas[area].connections[side] : m_Connections[others.back()].next) = connection;
    MarkChanged(area, NAV_EDIT_CHANGE_CONNECTIONS);
}

// Makes whatever pointed to the connection point to its successor: in the list 5, 8, 9, removing 8
// sets the `next` of 5 to 9. The element itself stays, so its fields can still be read.
void CNavEditMesh::RemoveConnectionFromArea(NavEditAreaHandle_t area, NavEditConnectionHandle_t connection) {
    const Connection& removed = m_Connections[connection];
    const CUtlVector<NavEditConnectionHandle_t> all = GetSideConnections(area, removed.side);
    const int index = all.Find(connection);
    if (index < 0) return;
    (index == 0 ? m_Areas[area].connections[removed.side] : m_Connections[all[index - 1]].next) = removed.next;
    MarkChanged(area, NAV_EDIT_CHANGE_CONNECTIONS);
}

void CNavEditMesh::RemoveConnection(NavEditConnectionHandle_t connection) {
    CNavEditMeshChangeScope change(this, "RemoveConnection");
    const NavEditConnectionHandle_t opposite = GetOppositeConnection(connection);
    if (!m_Connections.IsValid(opposite)) return; // nobody knows whose connection it is
    // A connection doesn't store its source; that is the target of its opposite. Both are
    // therefore unlinked before either element is removed.
    RemoveConnectionFromArea(GetConnectionTargetArea(opposite), connection);
    RemoveConnectionFromArea(GetConnectionTargetArea(connection), opposite);
    m_Connections.RemoveElement(connection);
    m_Connections.RemoveElement(opposite);
}

// --- Portals --------------------------------------------------------------------------------------------

CNavEditMesh::Edge CNavEditMesh::ComputePortal(NavEditAreaHandle_t a, int sideOfA, NavEditAreaHandle_t b,
                                               int sideOfB) const {
    const Edge edge = GetAreaSideEdge(a, sideOfA), other = GetAreaSideEdge(b, sideOfB);
    // Finds the nearest point from above, but takes the height from a's side at the same fraction.
    // If a's side runs from y = 0 to 10 and climbs from 0 to 5, and b's runs from y = 12 to 4, the
    // portal goes from y = 10 at height 5 to y = 4 at height 2.
    const auto pointNear = [&](const Vector& p) {
        Vector2D closest;
        float t;
        ClosestPointOnSegment2D({p.x, p.y}, {edge.start.x, edge.start.y}, {edge.end.x, edge.end.y}, closest, &t);
        return VectorLerp(edge.start, edge.end, t);
    };
    // Start and end follow the direction of b's side, not a's. Sides that don't overlap give the
    // same point twice, which IsConnectionValid recognizes by the length.
    return {pointNear(other.start), pointNear(other.end)};
}

CNavEditMesh::Edge CNavEditMesh::GetConnectionPortal(NavEditConnectionHandle_t connection) const {
    const NavEditConnectionHandle_t opposite = GetOppositeConnection(connection);
    if (!m_Connections.IsValid(opposite)) return {};
    return ComputePortal(GetConnectionTargetArea(opposite),
                         GetConnectionSide(connection),
                         GetConnectionTargetArea(connection),
                         GetConnectionSide(opposite));
}

// --- Neighbours -----------------------------------------------------------------------------------------

namespace {

constexpr float kTouching = 0.01f; // so far, areas that touch may lie inside one another once they were turned

// The sides with which two areas face each other, and how far these lie apart.
struct Facing {
    // -1 means that the areas don't face each other. A negative gap is the depth by which they
    // overlap.
    int side = -1, otherSide = -1;
    float gap = 0;
};

// `low` and `high` are the sides that face down and up an axis.
Facing FaceAlong(float min, float max, float otherMin, float otherMax, int low, int high) {
    // The smaller distance tells on which side the other area lies. For 0 to 10 against 10 to 20,
    // below is -20 and above is 0, so the high side faces the other's low one with a gap of 0.
    // Against 8 to 20 the gap is -2.
    const float below = min - otherMax, above = otherMin - max;
    if (std::abs(above) > std::abs(below)) return {low, high, std::max(below, above)};
    return {high, low, std::max(below, above)};
}

Facing FindFacingSides(const CNavEditMesh::Corners& area, const CNavEditMesh::Corners& other) {
    // Relies on areas being rectangles with corner 0 at the smallest x and y, and corner 2 at the
    // largest.
    const Vector &min = area[0], &max = area[2], &otherMin = other[0], &otherMax = other[2];
    const float overlapX = std::max(0.0f, std::min(max.x, otherMax.x) - std::max(min.x, otherMin.x));
    const float overlapY = std::max(0.0f, std::min(max.y, otherMax.y) - std::max(min.y, otherMin.y));
    // Areas face each other across the axis on which they overlap less, and have to share at least
    // 1 unit of the other. With x from 0 to 10 against 10 to 20, and y from 0 to 10 against 5 to
    // 15, the overlaps are 0 and 5, so sides 1 and 3 meet. Areas that only touch at a corner share
    // nothing.
    if (overlapX > overlapY && overlapX >= 1) return FaceAlong(min.y, max.y, otherMin.y, otherMax.y, 0, 2);
    if (overlapY >= 1) return FaceAlong(min.x, max.x, otherMin.x, otherMax.x, 3, 1);
    return {};
}

} // namespace

void CNavEditMesh::ConnectAreaToGeometricNeighbors(NavEditAreaHandle_t area, float tolerance) {
    CNavEditMeshChangeScope change(this, "ConnectAreaToGeometricNeighbors");
    if (!m_Areas.IsValid(area)) return;
    Vector mins = GetAreaCorner(area, 0), maxs = mins;
    // Corners have different heights, so the box needs all four and not just two opposite ones.
    for (const Vector& corner : GetAreaCorners(area)) mins = VectorMin(mins, corner), maxs = VectorMax(maxs, corner);
    const Vector margin{tolerance, tolerance, tolerance};
    for (const NavEditAreaHandle_t other : GetAreasInBox(mins - margin, maxs + margin)) {
        if (other == area) continue;
        const Facing facing = FindFacingSides(GetAreaCorners(area), GetAreaCorners(other));
        // With a tolerance of 5, a gap of 3 passes, but an overlap of 2 doesn't.
        if (facing.side < 0 || facing.gap < -kTouching || facing.gap > tolerance) continue;

        // The two sides have to be about as high at both ends of what they share.
        const Edge here = ComputePortal(area, facing.side, other, facing.otherSide);
        Edge there = ComputePortal(other, facing.otherSide, area, facing.side);
        // Each portal runs in the direction of the other area's side, and facing sides run
        // opposite ways. Without the swap, the start of one would be compared with the end of the
        // other.
        if (DotProduct(there.end - there.start, here.end - here.start) < 0) std::swap(there.start, there.end);
        if (std::abs(here.start.z - there.start.z) > tolerance || std::abs(here.end.z - there.end.z) > tolerance)
            continue;
        // Pairs that are already connected are refused there, so this can be repeated without
        // making duplicates.
        ConnectAreas(area, facing.side, other, facing.otherSide, false);
    }
}

void CNavEditMesh::ValidateAreaConnections(NavEditAreaHandle_t area) {
    // Collects both ways, as each has its own portal and its own possible detours. If either fails
    // its test, the pair goes.
    CUtlOrderedSet<NavEditConnectionHandle_t> connections;
    for (int side = 0; side < SIDE_COUNT; ++side) {
        for (const NavEditConnectionHandle_t connection : GetSideConnections(area, side)) {
            connections.Add(connection);
            connections.Add(GetOppositeConnection(connection));
        }
    }
    // Removing one connection also removes its opposite, which may still be in the set; the first
    // test skips it then. Each check sees the mesh as earlier removals left it.
    for (const NavEditConnectionHandle_t connection : connections)
        if (m_Connections.IsValid(connection) && !IsConnectionValid(connection)) RemoveConnection(connection);
}

bool CNavEditMesh::IsConnectionValid(NavEditConnectionHandle_t connection) const {
    const Edge portal = GetConnectionPortal(connection);
    // The length is squared, so a portal has to be about 0.03 long. Heights count towards it.
    return !HasAlternativeRoute(connection) && (portal.end - portal.start).LengthSqr() >= 0.001f;
}

// Searches outward from the source, following only connections on the same side as this one. If A
// leads to B and B to C, all on side 1, a direct connection from A to C on side 1 has an
// alternative. Closed connections count as well.
bool CNavEditMesh::HasAlternativeRoute(NavEditConnectionHandle_t connection) const {
    const NavEditAreaHandle_t source = GetConnectionSourceArea(connection),
                              target = GetConnectionTargetArea(connection);
    if (!m_Areas.IsValid(source)) return false;
    CUtlOrderedSet<NavEditAreaHandle_t> reached;
    reached.Add(source);
    // The set is also the queue: it grows while the loop runs. An area that was already reached
    // isn't added again, so the search ends even if connections lead round in a circle.
    for (int i = 0; i < reached.Count(); ++i) {
        for (const auto next : GetSideConnections(reached[i], GetConnectionSide(connection))) {
            // The connection itself leads to the target, so without this it would always count as
            // its own alternative.
            if (next == connection) continue;
            if (m_Connections[next].target == target) return true;
            reached.Add(m_Connections[next].target);
        }
    }
    return false;
}
