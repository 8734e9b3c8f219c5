/*
 * Tracks changes to a mesh, copies and merges meshes, and moves or turns areas. An operation opens
 * a change scope; the outermost one becomes m_pCurrentScope, gathers what MarkChanged reports and
 * tells the listener at its start and end. Elements name each other by handle, so AppendComponents
 * first makes room in all tables and then translates every link from the source's handles to its
 * own. GetYawQuadrant expresses a turn in the form that SetAreaVertices takes, which stores the
 * corners and leaves sides and connections to RotateAreaSides.
 */
#include "navmesh/editmesh.h"

#include "mathlib/angles.h"
#include "morv0/logging.h"

#include <algorithm>

// --- Changes --------------------------------------------------------------------------------------------

CNavEditMeshChangeScope::CNavEditMeshChangeScope(CNavEditMesh* mesh, TextView name)
    : m_pMesh(mesh), m_Name(name.substr(0, 63)) {
    // The first scope on a mesh becomes its current one. Scopes opened inside it, as when
    // SetAreaVertices calls RotateAreaSides, stay silent, so the listener gets one beginning and
    // one completion for the whole operation.
    if (!mesh || mesh->m_pCurrentScope) return;
    mesh->m_pCurrentScope = this;
    if (mesh->m_pChangeListener) mesh->m_pChangeListener->OnBeginChange(*this);
}

CNavEditMeshChangeScope::~CNavEditMeshChangeScope() {
    if (!m_pMesh || m_pMesh->m_pCurrentScope != this) return;
    // The listener is told while this scope is still current. Scopes that it opens from there
    // count as nested and don't notify it again.
    if (m_pMesh->m_pChangeListener) m_pMesh->m_pChangeListener->OnChangeComplete(*this);
    m_pMesh->m_pCurrentScope = nullptr;
}

// Flags add up for each area: after 1 and then 4, the entry holds 5. The result is true when the
// area or one of the flags is new, so a second 4 gives false.
bool CNavEditMeshChangeScope::MarkChanged(NavEditAreaHandle_t area, uint32_t flags) {
    Change& change = m_Changes[area.Index()];
    const bool isNews = !change.area || (flags & ~change.flags) != 0;
    change = {area, change.flags | flags};
    return isNews;
}

// One matching flag is enough for an area to be listed; it needn't have all of them.
CUtlVector<NavEditAreaHandle_t> CNavEditMeshChangeScope::GetChangedAreas(uint32_t flags) const {
    CUtlVector<NavEditAreaHandle_t> areas;
    for (const auto& [index, change] : m_Changes)
        if (change.flags & flags) areas.push_back(change.area);
    return areas;
}

void CNavEditMesh::MarkChanged(NavEditAreaHandle_t area, uint32_t flags) {
    if (m_pCurrentScope) m_pCurrentScope->MarkChanged(area, flags);
}

// --- Contents -------------------------------------------------------------------------------------------

CNavEditMesh& CNavEditMesh::operator=(const CNavEditMesh& other) {
    // No scope is opened and no area is marked, so the listener isn't told of an assignment.
    m_nNextUniqueId = other.m_nNextUniqueId;
    m_Areas = other.m_Areas;
    m_Tags = other.m_Tags;
    m_Connections = other.m_Connections;
    m_Properties = other.m_Properties;
    return *this;
}

void CNavEditMesh::RemoveAll() {
    CNavEditMeshChangeScope change(this, "RemoveAll");
    // One by one, so that handles to what was here stay stale.
    const auto removeElements = [](auto& table) {
        for (const auto handle : table.GetAllHandles()) table.RemoveElement(handle);
    };
    removeElements(m_Areas);
    removeElements(m_Tags);
    removeElements(m_Connections);
    m_Properties.clear();
    // ConstructFromArrays relies on this start value, as it only raises the counter past the ids
    // that it reads.
    m_nNextUniqueId = 1;
}

// Gives the index of the pair, which tags store instead of the texts. Entries must therefore keep
// their places in the list.
int CNavEditMesh::FindOrAddProperty(TextView name, TextView value) {
    const auto find = [&](TextView wantedName, TextView wantedValue) {
        return std::ranges::find_if(m_Properties, [&](const auto& property) {
            return !K_stricmp_fast(property.first, wantedName) && !K_stricmp_fast(property.second, wantedValue);
        });
    };
    auto found = find(name, value);
    if (found == m_Properties.end()) {
        found = find("", ""); // one that nobody uses
        // Inserting may move the list to other memory, so the iterator has to be taken from the
        // result.
        if (found == m_Properties.end()) found = m_Properties.emplace(found);
        *found = {name, value};
    }
    return int(found - m_Properties.begin());
}

CUtlVector<NavEditAreaHandle_t> CNavEditMesh::AppendComponents(const CNavEditMesh& source) {
    // A mesh is appended to itself by way of a copy, as its tables would otherwise grow while they
    // are read.
    if (&source == this) return AppendComponents(CNavEditMesh(source));
    CNavEditMeshChangeScope change(this, "AppendComponents");
    // All three tables are checked before the first one grows, so that a refusal leaves the mesh
    // as it was.
    if (!m_Areas.HasRoomFor(source.m_Areas.Count()) || !m_Tags.HasRoomFor(source.m_Tags.Count()) ||
        !m_Connections.HasRoomFor(source.m_Connections.Count())) {
        Warning("The navigation mesh has no room for %d more areas.\n", source.m_Areas.Count());
        return {};
    }
    // What was element i there is element first + i here.
    const auto addElements = [](auto& table, const auto& sourceTable) {
        const int first = table.Count();
        table.AddElements(sourceTable.Count());
        return [&table, &sourceTable, first](auto handle) {
            // A negative index means that the handle names nothing, and has to stay that way. With
            // first = 10, adding would turn -1 into 9, the last element that was here before.
            const int index = sourceTable.GetElementDataIndex(handle);
            return table.GetHandleByDataIndex(index < 0 ? -1 : first + index);
        };
    };
    // Every table gets its new elements before any is filled, since areas, tags and connections
    // refer to one another in both directions.
    const auto areaOf = addElements(m_Areas, source.m_Areas);
    const auto tagOf = addElements(m_Tags, source.m_Tags);
    const auto connectionOf = addElements(m_Connections, source.m_Connections);
    // Maps the source's property numbers to those here. Pairs that both meshes have are shared, so
    // the numbers needn't be consecutive.
    CUtlVector<int> properties;
    for (const auto& [name, value] : source.m_Properties) properties.push_back(FindOrAddProperty(name, value));

    CUtlVector<NavEditAreaHandle_t> newAreas;
    for (const NavEditAreaHandle_t from : source.m_Areas.GetAllHandles()) {
        const NavEditAreaHandle_t to = areaOf(from);
        Area& area = m_Areas[to];
        // The source's id may already be in use here, so the copy gets a fresh one.
        area.uniqueId = m_nNextUniqueId++;
        area.tag = tagOf(source.m_Areas[from].tag);
        std::ranges::transform(source.m_Areas[from].connections, area.connections, connectionOf);
        area.corners = source.m_Areas[from].corners;
        MarkChanged(to, NAV_EDIT_CHANGE_CREATED | NAV_EDIT_CHANGE_GEOMETRY);
        newAreas.push_back(to);
    }
    for (const NavEditTagHandle_t from : source.m_Tags.GetAllHandles()) {
        const Tag& tag = source.m_Tags[from];
        Tag& copy = m_Tags[tagOf(from)];
        copy.property = properties.IsValidIndex(tag.property) ? properties[tag.property] : -1;
        copy.next = tagOf(tag.next);
    }
    for (const NavEditConnectionHandle_t from : source.m_Connections.GetAllHandles()) {
        const Connection& connection = source.m_Connections[from];
        Connection& copy = m_Connections[connectionOf(from)];
        copy.target = areaOf(connection.target);
        copy.opposite = connectionOf(connection.opposite);
        copy.next = connectionOf(connection.next);
        copy.side = connection.side;
        copy.isTraversable = connection.isTraversable;
    }
    return newAreas;
}

// --- Moving areas ---------------------------------------------------------------------------------------

int GetYawQuadrant(const matrix3x4_t& matrix) {
    constexpr float tolerance = 0.001f; // degrees, for what rounding leaves of a quarter turn
    const QAngle angles = MatrixAngles(matrix);
    // A yaw of -90 gives -1 quarters, which the return below wraps to 3; 180 and -180 both end up
    // as 2.
    const float quarters = std::round(angles.y / 90);
    const bool isQuarterTurn = std::abs(angles.y - 90 * quarters) < tolerance;
    if (!isQuarterTurn || std::abs(angles.x) > tolerance || std::abs(angles.z) > tolerance) return -1;
    // The angles alone don't reveal scaling, which this test rules out.
    return MatrixIsOrthonormal(matrix) ? (int(quarters) + 4) % 4 : -1;
}

void CNavEditMesh::SetAreaVertices(NavEditAreaHandle_t area, const Corners& corners, int quadrant) {
    CNavEditMeshChangeScope change(this, "SetAreaVertices");
    if (!m_Areas.IsValid(area)) return;
    m_Areas[area].corners = corners;
    // With 0 the corners stay exactly as given. With -1 nothing is turned, but the area is still
    // made a rectangle again.
    if (quadrant != 0) RotateAreaSides(area, quadrant);
    MarkChanged(area, NAV_EDIT_CHANGE_GEOMETRY);
}

void CNavEditMesh::RotateAreaSides(NavEditAreaHandle_t handle, int quadrant) {
    CNavEditMeshChangeScope change(this, "RotateAreaSides");
    if (!m_Areas.IsValid(handle)) return;
    Area& area = m_Areas[handle];
    if (quadrant >= 1 && quadrant <= 3) {
        // The sides are renumbered before the lists are turned, because GetSideConnections finds
        // them through area.connections at the old side.
        for (int side = 0; side < SIDE_COUNT; ++side)
            for (const NavEditConnectionHandle_t connection : GetSideConnections(handle, side))
                m_Connections[connection].side = (side + quadrant) % SIDE_COUNT;
        // The last `quadrant` entries move to the front. For one quarter, 0 1 2 3 becomes 3 0 1 2:
        // what was corner 0 is now corner 1, just as side 0 became side 1.
        const auto turn = [&](auto& sides) {
            std::rotate(std::begin(sides), std::end(sides) - quadrant, std::end(sides));
        };
        turn(area.corners);
        turn(area.connections);
    }
    const auto [minX, maxX] = std::ranges::minmax(area.corners, {}, &Vector::x);
    const auto [minY, maxY] = std::ranges::minmax(area.corners, {}, &Vector::y);
    // The extents are complete before the loop overwrites the corners. Corners at (0,-7), (7,0),
    // (0,7) and (-7,0) become a square from -7 to 7, each index keeping its height.
    const Vector2D rectangle[] = {{minX.x, minY.y}, {maxX.x, minY.y}, {maxX.x, maxY.y}, {minX.x, maxY.y}};
    for (int i = 0; i < SIDE_COUNT; ++i) area.corners[i] = {rectangle[i].x, rectangle[i].y, area.corners[i].z};
    MarkChanged(handle, NAV_EDIT_CHANGE_GEOMETRY);
}
