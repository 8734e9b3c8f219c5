/*
 * Converts the mesh to and from flat arrays in which elements name each other by number.
 * ConstructFromArrays empties the mesh, compares the array sizes, creates all elements and then
 * turns the numbers into handles. RemoveLeftoverConnections then drops what no area leads to, and
 * IsValid judges the rest; its answer is the result of loading. CopyToArrays goes the other way,
 * writing each handle as the position of its element in the table.
 */
#include "navmesh/editmesh.h"

#include <algorithm>

bool CNavEditMesh::ConstructFromArrays(const NavEditMeshArrays_t& arrays) {
    CNavEditMeshChangeScope change(this, "ConstructFromArrays");
    // The old contents go first, so a refusal because of sizes or room leaves an empty mesh, not
    // the previous one.
    RemoveAll();
    const size_t connectionCount = arrays.connectionsTargetArea.size(), areaCount = arrays.areasUniqueId.size();
    const size_t tagCount = arrays.tagsPropertySet.size();
    // The loops below index every array by these three counts alone, so the sizes have to agree
    // beforehand. Corners and first connections take four entries for each area: 3 areas need 12
    // of each.
    if (arrays.connectionsOpposite.size() != connectionCount || arrays.connectionsNext.size() != connectionCount ||
        arrays.connectionsSide.size() != connectionCount || arrays.connectionsTraversable.size() != connectionCount ||
        arrays.areasTag.size() != areaCount || arrays.areasConnections.size() != SIDE_COUNT * areaCount ||
        arrays.areasVertices.size() != SIDE_COUNT * areaCount || arrays.tagsNext.size() != tagCount)
        return false;
    // Handles are the numbers in the arrays, so that those from before a change fit again when it is undone.
    const auto addElements = [](auto& table, size_t count) {
        table.RemoveAll();
        return table.HasRoomFor(int64_t(count)) && table.AddElements(int(count));
    };
    // All elements exist before any is filled, as a connection may name an area or connection that
    // comes later. If one table has no room, those already enlarged are emptied again.
    if (!addElements(m_Connections, connectionCount) || !addElements(m_Areas, areaCount) ||
        !addElements(m_Tags, tagCount))
        return RemoveAll(), false;

    const auto connectionAt = [&](int index) { return m_Connections.GetHandleByDataIndex(index); };
    for (int i = 0; i < int(connectionCount); ++i) {
        Connection& connection = m_Connections[connectionAt(i)];
        connection.target = m_Areas.GetHandleByDataIndex(arrays.connectionsTargetArea[i]);
        connection.opposite = connectionAt(arrays.connectionsOpposite[i]);
        connection.next = connectionAt(arrays.connectionsNext[i]);
        // Keeps the side usable as an index into an area's four lists: -1 becomes 0, and 7 becomes
        // 3. If that puts a connection into the wrong list, IsValid notices.
        connection.side = std::clamp(arrays.connectionsSide[i], 0, SIDE_COUNT - 1);
        connection.isTraversable = arrays.connectionsTraversable[i];
    }
    for (int i = 0; i < int(areaCount); ++i) {
        Area& area = m_Areas[GetAreaHandle(i)];
        area.uniqueId = uint32_t(arrays.areasUniqueId[i]);
        // Ends up one above the highest id: 3, 8 and 5 give 9. The comparison is signed, so an id
        // stored as -1 leaves the counter alone, since max(1, 0) is 1.
        m_nNextUniqueId = uint32_t(std::max(int32_t(m_nNextUniqueId), int32_t(area.uniqueId + 1)));
        area.tag = m_Tags.GetHandleByDataIndex(arrays.areasTag[i]);
        for (int side = 0; side < SIDE_COUNT; ++side) {
            area.connections[side] = connectionAt(arrays.areasConnections[SIDE_COUNT * i + side]);
            area.corners[side] = arrays.areasVertices[SIDE_COUNT * i + side];
        }
    }
    for (int i = 0; i < int(tagCount); ++i) {
        Tag& tag = m_Tags[m_Tags.GetHandleByDataIndex(i)];
        tag.property = arrays.tagsPropertySet[i];
        tag.next = m_Tags.GetHandleByDataIndex(arrays.tagsNext[i]);
    }
    m_Properties = arrays.properties;
    // Has to come before IsValid, which looks at every connection in the table and would refuse
    // the mesh over one that no area uses.
    RemoveLeftoverConnections();
    return IsValid();
}

// Files may hold connections that no area has. They would go on naming others that are removed.
void CNavEditMesh::RemoveLeftoverConnections() {
    // Positions in this list have to match the data indexes that `keep` marks. The list is taken
    // and all marks are set before the first removal, so removing elements doesn't upset the
    // match.
    const CUtlVector<NavEditConnectionHandle_t> all = m_Connections.GetAllHandles();
    std::vector<bool> isNeeded(all.size() + 1); // the last stands for what isn't there
    const auto keep = [&](NavEditConnectionHandle_t connection) {
        const int index = m_Connections.GetElementDataIndex(connection);
        isNeeded[index < 0 ? all.size() : size_t(index)] = true;
    };
    for (const Area& area : m_Areas.Records())
        for (NavEditConnectionHandle_t c : area.connections)
            for (int length = 0; m_Connections.IsValid(c) && length < all.Count(); ++length) { // it may go in a circle
                // Both ways of a pair are kept, even if the way back is in no list, because a
                // connection without its opposite would make the mesh invalid.
                keep(c);
                keep(m_Connections[c].opposite);
                c = m_Connections[c].next;
            }
    for (size_t i = 0; i < all.size(); ++i)
        if (!isNeeded[i]) m_Connections.RemoveElement(all[i]);
}

// Links are checked in two passes: first that each connection's target, opposite and next exist,
// then that each area's lists hold only its own connections. An empty `next` is fine, as it ends a
// list; a stale one isn't.
bool CNavEditMesh::IsValid() const {
    const auto isConnection = [&](NavEditConnectionHandle_t handle) { return m_Connections.IsValid(handle); };
    for (const Connection& connection : m_Connections.Records())
        if (!m_Areas.IsValid(connection.target) || !isConnection(connection.opposite) ||
            (connection.next && !isConnection(connection.next)))
            return false;
    for (const NavEditAreaHandle_t handle : GetAllAreaHandles()) {
        const Area& area = m_Areas[handle];
        if (area.tag && !m_Tags.IsValid(area.tag)) return false;
        if (!std::ranges::all_of(area.corners, &Vector::IsValid)) return false;
        for (int side = 0; side < SIDE_COUNT; ++side) {
            int length = 0; // more than all connections: the list goes round in a circle
            // The handle is tested before its record is read. Each connection must carry the side
            // whose list it is in, and its opposite must lead back to this area. With 3
            // connections in the mesh, a fourth step proves a circle.
            for (auto c = area.connections[side]; c; c = m_Connections[c].next)
                if (++length > m_Connections.Count() || !isConnection(c) || m_Connections[c].side != side ||
                    GetConnectionSourceArea(c) != handle)
                    return false;
        }
    }
    return true;
}

// The numbers written are positions in the tables, so they only fit if the records are pushed in
// that same order. Handles that name nothing become negative.
NavEditMeshArrays_t CNavEditMesh::CopyToArrays() const {
    NavEditMeshArrays_t arrays;
    for (const Connection& connection : m_Connections.Records()) {
        arrays.connectionsTargetArea.push_back(m_Areas.GetElementDataIndex(connection.target));
        arrays.connectionsOpposite.push_back(m_Connections.GetElementDataIndex(connection.opposite));
        arrays.connectionsNext.push_back(m_Connections.GetElementDataIndex(connection.next));
        arrays.connectionsSide.push_back(connection.side);
        arrays.connectionsTraversable.push_back(connection.isTraversable);
    }
    for (const Area& area : m_Areas.Records()) {
        // An id above 2147483647 is stored as a negative number, and the cast in
        // ConstructFromArrays restores it.
        arrays.areasUniqueId.push_back(int32_t(area.uniqueId));
        arrays.areasTag.push_back(m_Tags.GetElementDataIndex(area.tag));
        // Four entries for each area, sides without connections included, so that side s of area i
        // is found at 4 * i + s. Area 2 has entries 8 to 11.
        for (const auto connection : area.connections)
            arrays.areasConnections.push_back(m_Connections.GetElementDataIndex(connection));
        arrays.areasVertices.insert(arrays.areasVertices.end(), area.corners.begin(), area.corners.end());
    }
    for (const Tag& tag : m_Tags.Records()) {
        arrays.tagsPropertySet.push_back(tag.property);
        arrays.tagsNext.push_back(m_Tags.GetElementDataIndex(tag.next));
    }
    arrays.properties = m_Properties;
    return arrays;
}
