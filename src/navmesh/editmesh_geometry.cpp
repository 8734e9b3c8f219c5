/*
 * Derives sides, normals, bounds and ray-tracing triangles from the corners of the edited mesh's
 * areas, without changing the mesh. Everything is computed afresh from the stored corners on each
 * call, so results handed out earlier, the ray-tracing triangles included, don't follow later
 * edits.
 */
#include "navmesh/editmesh.h"
#include "raytrace/raytrace.h"

#include <algorithm>

CNavEditMesh::Edge CNavEditMesh::GetAreaSideEdge(NavEditAreaHandle_t area, int side) const {
    if (side < 0 || side >= SIDE_COUNT) return {};
    const Corners& corners = GetAreaCorners(area);
    // The modulo closes the ring: the last side ends at corner 0.
    return {corners[side], corners[(side + 1) % SIDE_COUNT]};
}

Vector CNavEditMesh::GetAreaNormal(NavEditAreaHandle_t area) const {
    const Corners& corners = GetAreaCorners(area);
    // Corner 2 has no say, so for an area that isn't flat this is the normal at corner 0. Corners
    // 0, 1 and 3 at (0,0,0), (1,0,0) and (0,1,0) give (0,0,1).
    return VectorNormalized(CrossProduct(corners[1] - corners[0], corners[3] - corners[0]));
}

CUtlVector<NavEditAreaHandle_t> CNavEditMesh::GetAreasInBox(const Vector& mins, const Vector& maxs) const {
    CUtlVector<NavEditAreaHandle_t> found;
    for (int i = 0; i < GetAreaCount(); ++i) {
        const Corners& corners = m_Areas.Records()[i].corners;
        Vector areaMins = corners[0], areaMaxs = corners[0];
        for (const Vector& corner : corners)
            areaMins = VectorMin(areaMins, corner), areaMaxs = VectorMax(areaMaxs, corner);
        // Compares bounding boxes, so an area lying diagonally can be found though its surface
        // misses the box. Touching counts, and height has a slack of 1: a box that starts at z
        // 10.5 still finds a flat area at z 10.
        if (mins.x <= areaMaxs.x && maxs.x >= areaMins.x && mins.y <= areaMaxs.y && maxs.y >= areaMins.y &&
            mins.z <= areaMaxs.z + 1 && maxs.z >= areaMins.z - 1)
            found.push_back(GetAreaHandle(i));
    }
    return found;
}

void CNavEditMesh::BuildRayTracingEnvironment(RayTracingEnvironment& environment) const {
    environment.ClearTriangles();
    environment.ReserveTriangleColors(2 * GetAreaCount());
    for (const NavEditAreaHandle_t area : GetAllAreaHandles()) {
        const Corners& corners = GetAreaCorners(area);
        // Both triangles, split along the diagonal from corner 0 to 2, carry the area's id, so
        // either one leads back to the area.
        environment.AddTriangle(int(area.id), corners[0], corners[1], corners[2], {});
        environment.AddTriangle(int(area.id), corners[0], corners[2], corners[3], {});
    }
    environment.SetupAccelerationStructure();
}

CNavEditMesh::Bounds CNavEditMesh::ComputeBounds(const matrix3x4_t& toWorld) const {
    if (GetAreaCount() == 0) return {};
    const Vector first = m_Areas.Records()[0].corners[0], firstInWorld = toWorld.TransformVector(first);
    // Begins at a real corner, as zeros would pull the origin into the bounds.
    Bounds bounds{first, first, firstInWorld, firstInWorld};
    for (const Area& area : m_Areas.Records()) {
        for (const Vector& corner : area.corners) {
            // Each corner is transformed by itself; transforming the finished local box would give
            // too large a box under a rotation.
            const Vector inWorld = toWorld.TransformVector(corner);
            bounds.mins = VectorMin(bounds.mins, corner);
            bounds.maxs = VectorMax(bounds.maxs, corner);
            bounds.worldMins = VectorMin(bounds.worldMins, inWorld);
            bounds.worldMaxs = VectorMax(bounds.worldMaxs, inWorld);
        }
    }
    return bounds;
}
