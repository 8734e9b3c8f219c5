/*
 * Turns the ray crossings of three grids into a mesh of quads. The constructor reduces the rays to
 * sign changes, starts cells around those, then walks from cell to cell and adds a crossing
 * wherever the two ends of an edge differ in being inside. BuildMesh reads the finished points,
 * cells and crossings: the index of a crossing is also that of its quad, and the cells around the
 * edge fill in the vertices. Points, cells and crossings refer to each other by place or index,
 * since the vectors grow during the walk.
 */
#include "isosurface_lattice.h"

#include <algorithm>

// The corners of a cell are numbered with a bit for each axis. So are the cells around an edge: bit 0 is set for those
// before it along the first side axis, bit 1 along the second.

namespace {

using Place = std::array<int, 3>;

constexpr Place Step(Place place, int axis, int count = 1) {
    place[axis] += count;
    return place;
}

constexpr Place CornerOf(const Place& cell, int corner) {
    return {cell[0] + (corner & 1), cell[1] + (corner >> 1 & 1), cell[2] + (corner >> 2)};
}

// Where the edge begins in the cell that has the given number around it.
constexpr int EdgeStart(int axis, int cellAroundEdge) {
    // A cell before the edge along a side axis has the edge on its far side there, so the bit
    // moves to that axis. For axis 1 the side axes are 0 and 2, and cell 3 gives 1 | 4, corner 5.
    return (cellAroundEdge & 1) << kSideAxes[axis][0] | (cellAroundEdge >> 1) << kSideAxes[axis][1];
}

// Where the vertices of these cells come in the quad, so that it looks outside.
int CornerOfQuad(int axis, bool isExit, int cellAroundEdge) {
    // The first row runs through cells 3, 1, 0, 2, clockwise with the first side axis to the right
    // and the second up; the second row runs the other way. Axis 1 swaps them, because x cross z
    // points along -y, while the side axes of the other two give +x and +z.
    static constexpr int kCorners[2][4] = {{2, 1, 3, 0}, {2, 3, 1, 0}};
    return kCorners[isExit != (axis == 1)][cellAroundEdge];
}

} // namespace

CIsosurfaceLattice::CIsosurfaceLattice(std::span<const CIsosurfaceRayGrid> grids, int resolution, const Vector& mins,
                                       const Vector& cellSize)
    : m_nResolution(resolution), m_vMins(mins), m_vCellSize(cellSize) {
    // IsInside votes along three axes, so the rays of all grids must be ready before the first
    // point is made.
    for (const CIsosurfaceRayGrid& grid : grids) FindSignChanges(grid);
    for (const CIsosurfaceRayGrid& grid : grids) {
        int axis = grid.GetAxis();
        Place place{};
        int &u = place[kSideAxes[axis][0]], &v = place[kSideAxes[axis][1]];
        for (v = 0; v <= resolution; ++v)
            for (u = 0; u <= resolution; ++u)
                for (const SignChange& change : GetRay(place, axis))
                    AddCellsAroundEdge(Step(place, axis, change.cell), axis);
    }
    // Cells come to this list while it is walked, until the surface is closed.
    for (size_t i = 0; i < m_Cells.size(); ++i)
        for (int axis = 0; axis < 3; ++axis)
            for (int around = 0; around < 4; ++around) {
                // A copy, because AddCellsAroundEdge may append to m_Cells and move its contents.
                // Find throws for an unknown place, but AddCell made the corners before it listed
                // the cell.
                Place place = CornerOf(m_Cells[i], EdgeStart(axis, around));
                int point = Find(place);
                // Up to four cells share an edge; the first to reach it makes the crossing.
                if (m_Points[point].crossings[axis] >= 0) continue;
                if (m_Points[point].isInside == m_Points[Find(Step(place, axis))].isInside) continue;
                AddCrossing(point, axis);
                AddCellsAroundEdge(place, axis);
            }
}

// What counts is the state after the last crossing in a cell. A wall entered and left between two
// lattice points changes nothing, and neither does a gap as thin as that.
void CIsosurfaceLattice::FindSignChanges(const CIsosurfaceRayGrid& grid) {
    int axis = grid.GetAxis();
    auto& [changes, starts] = m_Rays[axis];
    for (int v = 0; v <= m_nResolution; ++v)
        for (int u = 0; u <= m_nResolution; ++u) {
            std::span<const IsosurfaceCrossing_t> ray = grid.GetRay(u, v);
            // With a resolution of 8, t = 0.3 lies at 2.4, so in cell 2 at 0.4. The minimum puts t
            // = 1 into the last cell instead of one past it.
            auto CellOf = [&](size_t i) { return std::min(int(ray[i].t * float(m_nResolution)), m_nResolution - 1); };
            bool isInside = false;
            for (size_t i = 0; i < ray.size();) {
                int cell = CellOf(i);
                const IsosurfaceCrossing_t *firstEntry = nullptr, *last = nullptr;
                for (; i < ray.size() && CellOf(i) == cell; ++i) {
                    last = &ray[i];
                    if (!firstEntry && !last->IsExit(axis)) firstEntry = last;
                }
                // Past this line an entry from outside is certain to have set firstEntry, so it
                // isn't null where it is read.
                if (last->IsExit(axis) != isInside) continue;
                const IsosurfaceCrossing_t& crossing = isInside ? *last : *firstEntry;
                changes.push_back({cell, crossing.t * float(m_nResolution) - float(cell), crossing.normal});
                isInside = !isInside;
            }
            // Empty rays get a start too, since GetRay finds ray r between starts[r] and starts[r
            // + 1].
            starts.push_back(changes.size());
        }
}

std::span<const CIsosurfaceLattice::SignChange> CIsosurfaceLattice::GetRay(const Place& place, int axis) const {
    const auto& [changes, starts] = m_Rays[axis];
    size_t ray = size_t(place[kSideAxes[axis][1]]) * (m_nResolution + 1) + place[kSideAxes[axis][0]];
    return std::span(changes).subspan(starts[ray], starts[ray + 1] - starts[ray]);
}

// Rays that graze a surface may be wrong, so the three through the point take a vote.
bool CIsosurfaceLattice::IsInside(const Place& place) const {
    // A change in cell k lies between points k and k + 1, and an odd number of them before the
    // point is a vote for inside. Changes in cells 2 and 5 put points 3, 4 and 5 inside.
    int votes = 0;
    for (int axis = 0; axis < 3; ++axis)
        votes += std::ranges::count_if(GetRay(place, axis),
                                       [&](const SignChange& change) { return change.cell < place[axis]; }) %
                 2;
    return votes >= 2;
}

uint32_t CIsosurfaceLattice::KeyOf(const Place& place) {
    // Keys are distinct for coordinates from 0 to kMaxResolution. AddCell turns away cells outside
    // the lattice before their corners are looked up.
    constexpr uint32_t kPointsPerAxis = CIsosurfaceBuilder::kMaxResolution + 1;
    return (place[2] * kPointsPerAxis + place[1]) * kPointsPerAxis + place[0];
}

Vector CIsosurfaceLattice::GetPosition(const Place& place) const {
    return m_vMins + Vector(float(place[0]), float(place[1]), float(place[2])) * m_vCellSize;
}

int CIsosurfaceLattice::FindOrAdd(const Place& place) {
    auto [found, isNew] = m_PointAtPlace.try_emplace(KeyOf(place), int(m_Points.size()));
    if (isNew) m_Points.push_back({place, IsInside(place)});
    return found->second;
}

void CIsosurfaceLattice::AddCell(const Place& place) {
    for (int axis = 0; axis < 3; ++axis)
        if (place[axis] < 0 || place[axis] >= m_nResolution) return;
    // A cell is marked at the point where it begins, which is also its corner 0. Without the mark
    // it would be listed again from each neighbour and the walk wouldn't end.
    if (std::exchange(m_Points[FindOrAdd(place)].hasCell, true)) return;
    for (int corner = 1; corner < 8; ++corner) FindOrAdd(CornerOf(place, corner));
    m_Cells.push_back(place);
}

// At the border of the lattice AddCell drops some of the four, so a quad there gets fewer than
// four vertices.
void CIsosurfaceLattice::AddCellsAroundEdge(const Place& place, int axis) {
    for (int around = 0; around < 4; ++around)
        AddCell(Step(Step(place, kSideAxes[axis][0], -(around & 1)), kSideAxes[axis][1], -(around >> 1)));
}

void CIsosurfaceLattice::AddCrossing(int point, int axis) {
    const Place& place = m_Points[point].place;
    // Halfway, where the ray along the edge was outvoted.
    float t = 0.5f;
    Vector normal;
    normal[axis] = m_Points[point].isInside ? 1 : -1;
    for (const SignChange& change : GetRay(place, axis)) {
        // A wall in a plane of the lattice may have been counted to the cell on its other side.
        constexpr float kTolerance = 0.001f;
        // For a point at 3 and a change in cell 2 at 0.9995, along is -0.0005 and becomes 0. The
        // normal has to agree with the votes, or the far side of a thin wall could be taken.
        const float along = float(change.cell - place[axis]) + change.t;
        if (along > -kTolerance && along < 1 + kTolerance && change.normal[axis] * normal[axis] > 0)
            t = std::clamp(along, 0.0f, 1.0f), normal = change.normal;
    }
    Vector position = GetPosition(place);
    position[axis] += t * m_vCellSize[axis];
    m_Points[point].crossings[axis] = int(m_Crossings.size());
    m_Crossings.push_back({position, normal});
}

IsosurfaceMesh CIsosurfaceLattice::BuildMesh(bool blocky) const {
    IsosurfaceMesh mesh;
    mesh.quads.resize(m_Crossings.size());
    for (const Place& cell : m_Cells) AddCellVertices(cell, blocky, mesh);
    return mesh;
}

// A vertex for each group of corners inside that hang together, so that surfaces that only touch stay apart.
void CIsosurfaceLattice::AddCellVertices(const Place& cell, bool blocky, IsosurfaceMesh& mesh) const {
    const Point* corners[8];
    int groups[8];
    for (int i = 0; i < 8; ++i) {
        corners[i] = &m_Points[Find(CornerOf(cell, i))];
        groups[i] = corners[i]->isInside ? i : -1;
    }
    for (int axis = 0; axis < 3; ++axis)
        for (int around = 0; around < 4; ++around) {
            // Relabelling the whole group makes one pass over the twelve edges enough. With
            // corners 0, 1 and 3 inside, edges 0-1 and 1-3 leave the single group 0; with just 0
            // and 3 inside, two groups remain and give two vertices.
            int a = groups[EdgeStart(axis, around)], b = groups[EdgeStart(axis, around) | 1 << axis];
            if (a >= 0 && b >= 0) std::ranges::replace(groups, std::max(a, b), std::min(a, b));
        }

    for (int group = 0; group < 8; ++group) {
        IsosurfaceVertex_t vertex;
        int count = 0;
        for (int axis = 0; axis < 3; ++axis)
            for (int around = 0; around < 4; ++around) {
                int start = EdgeStart(axis, around), crossing = corners[start]->crossings[axis];
                bool isExit = corners[start]->isInside;
                // A crossing belongs to the group of its inside end, so the quad gets one vertex
                // from this cell.
                if (crossing < 0 || groups[isExit ? start : start | 1 << axis] != group) continue;
                vertex.position += m_Crossings[crossing].position;
                vertex.normal += m_Crossings[crossing].normal;
                ++count;
                IsosurfaceQuad_t& quad = mesh.quads[crossing];
                quad.vertices[CornerOfQuad(axis, isExit, around)] = mesh.vertices.Count();
                ++quad.vertexCount;
            }
        // Labels without corners end here too, as do groups with no crossing, before the division
        // by count.
        if (count == 0) continue;
        // Blocky groups of one cell share its middle, but stay separate vertices with their own
        // normals.
        vertex.position = blocky ? GetPosition(cell) + m_vCellSize * 0.5f : vertex.position / float(count);
        VectorNormalize(vertex.normal);
        mesh.vertices.push_back(vertex);
    }
}

CUtlVector<CIsosurfaceBuilder::Line> CIsosurfaceLattice::GetCellBoxes() const {
    CUtlVector<CIsosurfaceBuilder::Line> boxes;
    for (const Place& cell : m_Cells) boxes.push_back({GetPosition(cell), GetPosition(cell) + m_vCellSize});
    return boxes;
}

void CIsosurfaceLattice::GetPoints(CUtlVector<Vector>& inside, CUtlVector<Vector>& outside) const {
    for (const Point& point : m_Points) (point.isInside ? inside : outside).push_back(GetPosition(point.place));
}
