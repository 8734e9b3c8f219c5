/*
 * Holds positions and the polygons that refer to them by index, filled polygon by polygon, from
 * whole lists or from a file. Build and Load first store what they are given, then have
 * IsConsistent check it, and empty everything when it fails. GetCorners and ComputeVertexNormals
 * depend on this, as they look up positions without checking the indices.
 */
#include "navmesh/geometry.h"

#include "morv0/logging.h"
#include "navmesh/fileformat.h"

#include <algorithm>

int NavGeometryManager::AddPolygon(std::span<const Vector> corners) {
    // Refused before any vertex is added, so a failed call leaves nothing behind.
    if (corners.size() > NavCorners_t::MAX_COUNT) return -1;
    Polygon polygon{.count = int32_t(corners.size())};
    for (int i = 0; i < polygon.count; ++i) polygon.vertices[i] = m_Positions.AddToTail(corners[i]);
    return m_Polygons.AddToTail(polygon);
}

bool NavGeometryManager::IsConsistent() const {
    if (!m_Normals.IsEmpty() && m_Normals.size() != m_Positions.size()) return false;
    return std::ranges::all_of(m_Polygons, [&](const Polygon& polygon) {
        // The count has to be checked first, because it sets how far the search through the fixed
        // array goes.
        return polygon.count >= 0 && polygon.count <= NavCorners_t::MAX_COUNT &&
               std::all_of(polygon.vertices, polygon.vertices + polygon.count, [&](int32_t vertex) {
                   return m_Positions.IsValidIndex(vertex);
               });
    });
}

bool NavGeometryManager::Build(CUtlVector<Vector> positions, CUtlVector<Polygon> polygons, bool withNormals) {
    // The lists are passed by value, so even copies of this object's own survive the clearing.
    Clear();
    m_Positions = std::move(positions);
    m_Polygons = std::move(polygons);
    if (!IsConsistent()) return Clear(), false;
    Msg("NavGeometryManager -> Computing Vertex Attributes...\n");
    if (withNormals) ComputeVertexNormals();
    Msg("NavGeometryManager -> Computing Vertex Attributes - done\n");
    return true;
}

// Each corner adds a normal that is as long as its two edges and its angle make it.
void NavGeometryManager::ComputeVertexNormals() {
    Msg("NavGeometryManager -> ComputeVertexNormals\n");
    m_Normals.assign(m_Positions.size(), {});
    for (const Polygon& polygon : m_Polygons) {
        const int n = polygon.count;
        for (int i = 0; i < n; ++i) {
            const int vertex = polygon.vertices[i];
            const Vector& corner = m_Positions[vertex];
            // Adding n keeps the index from going negative: for corner 0 of 4 it is (0 + 4 - 1) %
            // 4 = 3.
            const Vector& before = m_Positions[polygon.vertices[(i + n - 1) % n]];
            const Vector& after = m_Positions[polygon.vertices[(i + 1) % n]];
            // At (2,0,0), between (0,0,0) and (2,2,0), this is (2,0,0) x (0,2,0) = (0,0,4), so
            // that corner weighs four times as much as one of a unit square. Counter-clockwise
            // corners make it point up.
            m_Normals[vertex] += CrossProduct(corner - before, after - corner);
        }
    }
    for (Vector& normal : m_Normals) VectorNormalize(normal);
}

NavCorners_t NavGeometryManager::GetCorners(int polygon) const {
    NavCorners_t corners;
    if (!HasPolygon(polygon)) return corners;
    corners.count = m_Polygons[polygon].count;
    for (int i = 0; i < corners.count; ++i) corners.points[i] = m_Positions[m_Polygons[polygon].vertices[i]];
    return corners;
}

void NavGeometryManager::Load(CUtlBuffer& buf, uint32_t fileVersion) {
    const auto readVectors = [&](CUtlVector<Vector>& vectors) {
        vectors.resize(ReadCount(buf, sizeof(Vector)));
        for (Vector& vector : vectors) vector = ReadVector(buf);
    };
    Clear();
    readVectors(m_Positions);
    // A polygon without corners takes a single byte, its count, so no larger record size can be
    // demanded.
    m_Polygons.resize(ReadCount(buf, 1));
    for (Polygon& polygon : m_Polygons) {
        // The byte is signed: 255 is -1 and gives a polygon without corners, while 5 is damage.
        const int count = std::max<int>(int8_t(buf.GetUnsignedChar()), 0);
        if (count > NavCorners_t::MAX_COUNT) SetDamaged(buf);
        // Tested for each polygon, so that reading stops at the first error instead of filling the
        // rest with zeros.
        if (!buf.IsValid()) return Clear();
        polygon.count = count;
        for (int i = 0; i < count; ++i) polygon.vertices[i] = buf.GetInt();
    }
    constexpr int HAS_NORMALS = 1;
    // From version 32 on the flags are read whether or not normals follow; older files have no
    // such number.
    if (fileVersion >= 32 && buf.GetInt() & HAS_NORMALS) readVectors(m_Normals);
    // Catches vertex indices out of range and a number of normals that doesn't match the
    // positions. Setting the error makes the whole file fail, not just this part.
    if (!IsConsistent()) SetDamaged(buf);
    if (!buf.IsValid()) Clear();
}
