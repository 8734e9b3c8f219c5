/*
 * Builds what an editor draws of a navigation mesh, as coloured lines and triangles sorted into
 * the layers of a NavPreview_t. There is an overload of BuildNavPreview for generated meshes or
 * one of their stages, one for the generator's debug meshes and one for edited meshes. Each fills
 * a new preview and returns it by value, so nothing is kept between calls. The two kinds of mesh
 * share AddSide, which needs the two-way portals of a side collected first and draws the rest of
 * that side as border. Ways between areas go to the inner layer when they lead both ways and are
 * short, else to the outer one.
 */
#include "mapdoc/navigation/navpreview.h"

#include "mathlib/geometry.h"
#include "navmesh/editmesh.h"
#include "navmesh/meshholder.h"

static constexpr Color kEdge{255, 255, 255, 255}, kTwoWay{190, 225, 130, 255}, kOneWay{170, 130, 230, 255},
    kArea{40, 80, 240, 100}, kMarkedArea{255, 0, 0, 100};
// Both versions of AddConnection compare so that a distance of exactly 6 counts as far and goes to
// the outer layer.
static constexpr float kNear = 6; // between the middles of two sides that belong together

// Vertices are not shared between lines: each call adds two, so that every line can have its own
// colour.
void NavPreviewLayer_t::AddLine(const Vector& from, const Vector& to, const Color& color) {
    for (const Vector& end : {from, to}) {
        // The count before the push is the index of the vertex that comes next, so the index has
        // to be added first.
        lines.push_back(vertices.Count());
        vertices.push_back({end, color});
        bounds.AddPoint(end);
    }
}

// Indices are relative to the whole layer, hence the offset by the number of vertices that were
// there before.
void NavPreviewLayer_t::AddPolygon(std::span<const Vector> corners, const Color& color) {
    const int first = vertices.Count();
    for (const Vector& corner : corners) {
        vertices.push_back({corner, color});
        bounds.AddPoint(corner);
    }
    // A fan around the first corner, which is why the polygon has to be convex. Four corners give
    // the triangles 0 1 2 and 0 2 3; with fewer than three there are vertices but no triangle.
    for (int i = 2; i < int(corners.size()); ++i)
        for (const int vertex : {first, first + i - 1, first + i}) triangles.push_back(vertex);
}

// --- Sides ----------------------------------------------------------------------------------------------

struct Segment {
    Vector start, end;
};

// What lies between the shared parts is the border.
static void AddSide(NavPreview_t& preview, const Segment& side, std::span<const Segment> shared) {
    std::vector<std::pair<float, float>> parts; // along the side
    // Each shared part is drawn where its portal lies and also noted as a pair of fractions of the
    // side, which the sweep below needs to find the gaps.
    for (const Segment& part : shared) {
        preview.innerEdges.AddLine(part.start, part.end, kEdge);
        Vector closest;
        float from, to;
        ClosestPointOnSegment(part.start, side.start, side.end, closest, &from);
        ClosestPointOnSegment(part.end, side.start, side.end, closest, &to);
        // A portal may run against the direction of the side, so the smaller fraction is put
        // first.
        parts.emplace_back(std::min(from, to), std::max(from, to));
    }
    // In order of their starts, the parts can be swept once from the start of the side to its end.
    std::ranges::sort(parts);
    // An empty part at the very end makes the loop draw what is left after the last real one.
    // Without shared parts it yields the whole side as border.
    parts.emplace_back(1.0f, 1.0f);
    float reached = 0;
    for (const auto& [from, to] : parts) {
        const Vector start = VectorLerp(side.start, side.end, reached), end = VectorLerp(side.start, side.end, from);
        // With the parts 0.2 to 0.5 and 0.4 to 0.6, this draws 0 to 0.2 and 0.6 to 1. Gaps of no
        // more than 0.001 units, as rounding leaves them, are dropped.
        if (from > reached && (end - start).Length() > 0.001f) preview.outerEdges.AddLine(start, end, kEdge);
        // A part may lie within an earlier one. After 0 to 0.8, a part from 0.2 to 0.4 must not
        // move the position back, or shared ground would be drawn as border.
        reached = std::max(reached, to);
    }
}

// --- Generated meshes -----------------------------------------------------------------------------------

static void AddArrow(NavPreviewLayer_t& layer, const Vector& start, const Vector& end, const Vector& side,
                     const Vector& head, const Color& color) {
    // The tip is two head lengths beyond the end, and the barbs run back from it to one head
    // length beyond the end, one on either side. That makes four lines for an arrow.
    const Vector tip = end + head * 2;
    layer.AddLine(start, end, color);
    layer.AddLine(end, tip, color);
    layer.AddLine(tip, end + head + side, color);
    layer.AddLine(tip, end + head - side, color);
}

// Both the area and the side have to match: a way back that arrives at another side of the area
// doesn't count. The connection must have an area and a valid edge, which AddArea checks
// beforehand.
static bool LeadsBack(const CNavArea& area, int side, const NavConnect_t& connection) {
    return std::ranges::any_of(connection.m_area->m_connect[connection.m_edge],
                               [&](const NavConnect_t& back) { return back.m_area == &area && back.m_edge == side; });
}

static void AddConnection(NavPreview_t& preview, const CNavArea& area, int side, const NavConnect_t& connection) {
    const CNavArea& other = *connection.m_area;
    // The portal is computed once from each area, since the two sides needn't touch. The arrow
    // runs between the middles of the two results.
    const NavPortal_t here = area.ComputePortal(other, side, connection.m_edge),
                      there = other.ComputePortal(area, connection.m_edge, side);
    const auto direction = [](const CNavPoly::Side& edge) { return VectorNormalized(edge.end - edge.start); };
    const Vector along = direction(area.GetSide(side)), otherAlong = direction(other.GetSide(connection.m_edge));
    const Vector start = (here.first + here.second) * 0.5f, end = (there.first + there.second) * 0.5f;
    const bool isTwoWay = LeadsBack(area, side, connection);
    const bool isInner = isTwoWay && (end - start).LengthSqr() < kNear * kNear;
    AddArrow(isInner ? preview.innerConnections : preview.outerConnections,
             start,
             end,
             DotProduct(along, otherAlong) < 0 ? -otherAlong : otherAlong,
             CrossProduct(other.m_normal, otherAlong),
             isTwoWay ? kTwoWay : kOneWay);
}

// To the side of the area that faces the ladder most.
static void AddLadder(NavPreviewLayer_t& layer, const CNavMeshHolder& holder, int ladder) {
    // Indexed by the slot of the connection, so the order has to follow that of the slots.
    static constexpr Color kSlots[CNavLadder::SLOT_COUNT] = {{0, 255, 0, 255},
                                                             {255, 0, 0, 255},
                                                             {0, 0, 255, 255},
                                                             {64, 64, 64, 255},
                                                             {0, 255, 0, 255},
                                                             {255, 0, 0, 255},
                                                             {0, 0, 255, 255}};
    for (NavLadderConnectionIterator i(holder, ladder); !i.IsDone(); i.Next()) {
        const int area = i.GetAreaIndex();
        const bool isTop = i.GetSlot() < CNavLadder::TOP_SLOT_COUNT;
        const Vector point = isTop ? holder.GetLadderTop(ladder) : holder.GetLadderBottom(ladder);
        // Starting at zero admits only sides that face the ladder's end. For a square from 0 to 10
        // and an end at (15, 5), the right side scores about 0.71 and the other three are
        // negative.
        float best = 0;
        Vector middle, along, outward;
        for (int side = 0; side < holder.GetAreaCornerCount(area); ++side) {
            const CNavPoly::Side edge = holder.GetAreaEdge(area, side);
            const Vector faces = VectorNormalized(CrossProduct(edge.end - edge.start, holder.GetAreaNormal(area)));
            const float score = DotProduct(VectorNormalized(point - edge.start), faces);
            if (score <= best) continue;
            best = score;
            middle = (edge.start + edge.end) * 0.5f;
            along = VectorNormalized(edge.end - edge.start);
            outward = faces;
        }
        // When no side faces the ladder, the vectors above were never set, so there is no arrow.
        if (best > 0) AddArrow(layer, point, middle, along, -outward, kSlots[i.GetSlot()]);
    }
}

static void AddArea(NavPreview_t& preview, const CNavMeshHolder& holder, int index) {
    const CNavArea& area = *holder.GetMesh().GetAreas()[index];
    std::vector<Vector> corners;
    for (int side = 0; side < holder.GetAreaCornerCount(index); ++side) {
        const CNavPoly::Side edge = holder.GetAreaEdge(index, side);
        corners.push_back(edge.start);
        std::vector<Segment> shared;
        if (const CUtlVector<NavConnect_t>* connections = holder.GetAreaSideConnections(index, side))
            for (const NavConnect_t& connection : *connections) {
                // This has to come before AddConnection and LeadsBack, which follow the pointer
                // and use the edge as an index without checking.
                if (!connection.m_area || connection.m_edge >= connection.m_area->GetSideCount()) continue;
                AddConnection(preview, area, side, connection);
                // A one-way connection has its arrow by now, but its part of the side stays
                // border.
                if (!LeadsBack(area, side, connection)) continue;
                const NavPortal_t portal = area.ComputePortal(*connection.m_area, side, connection.m_edge);
                shared.push_back({portal.first, portal.second});
            }
        AddSide(preview, {edge.start, edge.end}, shared);
    }
    preview.areas.AddPolygon(corners, holder.GetAreaAttributes(index) & NAV_MARKED ? kMarkedArea : kArea);
}

static void AddStage(NavPreview_t& preview, const CNavMeshHolder& holder, int stage) {
    for (int polygon = 0; polygon < holder.GetDebugStagePolygonCount(stage); ++polygon) {
        std::vector<Vector> corners;
        // Vertices that can't be found are left out and the polygon is made of the others, so it
        // may end up with too few corners for a triangle.
        for (int i = 0; i < holder.GetDebugPolygonVertexCount(stage, polygon); ++i)
            if (const Vector* corner = holder.GetDebugPolygonVertex(stage, polygon, i)) corners.push_back(*corner);
        preview.areas.AddPolygon(corners, holder.GetDebugPolygonTag(stage, polygon) ? kMarkedArea : kArea);
        for (size_t i = 0; i < corners.size(); ++i)
            preview.outerEdges.AddLine(corners[i], corners[(i + 1) % corners.size()], kEdge);
    }
}

NavPreview_t BuildNavPreview(const CNavMeshHolder& holder, int stage) {
    NavPreview_t preview;
    // The default of -1 is no valid index, so it leads to the mesh itself, as does any other
    // number without a stage.
    if (holder.m_debugStages.IsValidIndex(stage)) {
        AddStage(preview, holder, stage);
        return preview;
    }
    for (int area = 0; area < holder.GetAreaCount(); ++area) AddArea(preview, holder, area);
    for (int ladder = 0; ladder < holder.GetLadderCount(); ++ladder)
        AddLadder(preview.outerConnections, holder, ladder);
    return preview;
}

NavPreview_t BuildNavPreview(const NavDebugMesh_t& mesh) {
    NavPreview_t preview;
    for (const auto& [position, color] : mesh.vertices) {
        // Copied in order into an empty layer, so the indices of the mesh hold here without an
        // offset.
        preview.areas.vertices.push_back({position, color});
        preview.areas.bounds.AddPoint(position);
    }
    // One or two indices left over at the end don't make a triangle and are ignored.
    for (int i = 0; i + 2 < mesh.indices.Count(); i += 3) {
        const std::span<const int32_t> triangle(&mesh.indices[i], 3);
        if (std::ranges::all_of(triangle, [&](int vertex) { return mesh.vertices.IsValidIndex(vertex); }))
            preview.areas.triangles.insert(preview.areas.triangles.end(), triangle.begin(), triangle.end());
    }
    return preview;
}

// --- Edited meshes --------------------------------------------------------------------------------------

// Above the middle of the way, with the directions along the side and out of the area.
struct Gate {
    Vector point, along, outward;
};
static Gate GetGate(const CNavEditMesh& mesh, NavEditConnectionHandle_t connection) {
    const NavEditAreaHandle_t area = mesh.GetConnectionSourceArea(connection);
    const CNavEditMesh::Edge portal = mesh.GetConnectionPortal(connection),
                             side = mesh.GetAreaSideEdge(area, mesh.GetConnectionSide(connection));
    // The direction comes from the whole side, while the point is the middle of the portal only,
    // raised by the area's normal.
    const Vector normal = mesh.GetAreaNormal(area), along = VectorNormalized(side.end - side.start);
    return {(portal.start + portal.end) * 0.5f + normal, along, CrossProduct(normal, along)};
}

static void AddConnection(NavPreview_t& preview, const CNavEditMesh& mesh, NavEditConnectionHandle_t connection) {
    const Gate from = GetGate(mesh, connection), to = GetGate(mesh, mesh.GetOppositeConnection(connection));
    const bool isOneWay = mesh.IsConnectionOneWay(connection);
    const bool isOuter = isOneWay || (from.point - to.point).Length() >= kNear;
    const Color& color = isOneWay ? kOneWay : kTwoWay;
    NavPreviewLayer_t& layer = isOuter ? preview.outerConnections : preview.innerConnections;
    const Vector back = from.point + from.outward * 10, middle = from.point + from.outward * 5;
    layer.AddLine(back, from.point, color);
    // Only half of the way is drawn, as the opposite connection draws the other half from its own
    // gate.
    layer.AddLine(from.point, (from.point + to.point) * 0.5f, color);
    // A triangle with its point 10 units from the gate and its base, 10 units wide, halfway there.
    // Without it, only the lines show a way that can't be taken.
    if (mesh.IsConnectionTraversable(connection))
        layer.AddPolygon(std::array{back, middle - from.along * 5, middle + from.along * 5}, color);
}

NavPreview_t BuildNavPreview(const CNavEditMesh& mesh, const Color& areaColor) {
    NavPreview_t preview;
    for (const NavEditAreaHandle_t area : mesh.GetAllAreaHandles()) {
        // Areas with this flag get neither a polygon nor sides.
        if (mesh.GetAreaFlags(area) & 1) continue;
        preview.areas.AddPolygon(mesh.GetAreaCorners(area), areaColor);
        for (int side = 0; side < CNavEditMesh::SIDE_COUNT; ++side) {
            std::vector<Segment> shared;
            for (const NavEditConnectionHandle_t connection : mesh.GetSideConnections(area, side)) {
                const CNavEditMesh::Edge portal = mesh.GetConnectionPortal(connection);
                // Only two-way connections count as shared, as with generated meshes.
                if (!mesh.IsConnectionOneWay(connection)) shared.push_back({portal.start, portal.end});
            }
            const CNavEditMesh::Edge edge = mesh.GetAreaSideEdge(area, side);
            AddSide(preview, {edge.start, edge.end}, shared);
        }
    }
    for (const NavEditConnectionHandle_t connection : mesh.GetAllConnectionHandles())
        AddConnection(preview, mesh, connection);
    return preview;
}
