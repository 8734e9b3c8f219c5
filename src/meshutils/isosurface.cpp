/*
 * Collects where rays along the three axes cross the added shapes, one grid of rays per axis, and
 * has a lattice built from those grids produce the mesh. A resolution out of range leaves m_Grids
 * empty, and BuildMesh and GetSolidSegments then return empty results. The lattice is kept after
 * BuildMesh because GetActiveCellBoxes and GetLatticePoints read it.
 */
#include "meshutils/isosurface.h"

#include "isosurface_lattice.h"
#include "morv0/logging.h"

CIsosurfaceBuilder::CIsosurfaceBuilder(int resolution, const Vector& mins, const Vector& maxs)
    : m_vMins(mins), m_vCellSize((maxs - mins) / float(resolution)), m_nResolution(resolution) {
    if (resolution < 1 || resolution > kMaxResolution) {
        Warning("Can't build an isosurface of %d cells along each axis; 1 to %d are possible.\n",
                resolution,
                kMaxResolution);
        return;
    }
    for (int axis = 0; axis < 3; ++axis) m_Grids.emplace_back(axis, resolution, m_vMins, m_vCellSize);
}

// Defined here, where the lattice and ray grid classes are complete, as destroying the members
// requires.
CIsosurfaceBuilder::~CIsosurfaceBuilder() = default;

void CIsosurfaceBuilder::AddShape(const RayTracingEnvironment& shape, bool subtract) {
    for (CIsosurfaceRayGrid& grid : m_Grids) grid.AddShape(shape, subtract);
}

IsosurfaceMesh CIsosurfaceBuilder::BuildMesh(bool blocky) {
    if (m_Grids.empty()) return {};
    m_pLattice = std::make_unique<CIsosurfaceLattice>(m_Grids, m_nResolution, m_vMins, m_vCellSize);
    return m_pLattice->BuildMesh(blocky);
}

CUtlVector<CIsosurfaceBuilder::Line> CIsosurfaceBuilder::GetSolidSegments(int axis) const {
    CUtlVector<Line> segments;
    if (!m_Grids.IsValidIndex(axis)) return segments;
    Vector along;
    along[axis] = m_vCellSize[axis] * float(m_nResolution);
    // n cells have n + 1 corners: resolution 64 gives 65 x 65 rays.
    for (int v = 0; v <= m_nResolution; ++v)
        for (int u = 0; u <= m_nResolution; ++u) {
            Vector start = m_Grids[axis].GetRayStart(u, v);
            std::span<const IsosurfaceCrossing_t> ray = m_Grids[axis].GetRay(u, v);
            // Only an entry followed directly by an exit bounds solid; an exit followed by an
            // entry is a gap. Writing i + 1 < size() also covers an empty ray, where size() - 1
            // would wrap around.
            for (size_t i = 0; i + 1 < ray.size(); ++i)
                if (!ray[i].IsExit(axis) && ray[i + 1].IsExit(axis))
                    segments.push_back({start + along * ray[i].t, start + along * ray[i + 1].t});
        }
    return segments;
}

CUtlVector<CIsosurfaceBuilder::Line> CIsosurfaceBuilder::GetActiveCellBoxes() const {
    return m_pLattice ? m_pLattice->GetCellBoxes() : CUtlVector<Line>();
}

void CIsosurfaceBuilder::GetLatticePoints(CUtlVector<Vector>& inside, CUtlVector<Vector>& outside) const {
    inside.clear();
    outside.clear();
    if (m_pLattice) m_pLattice->GetPoints(inside, outside);
}
