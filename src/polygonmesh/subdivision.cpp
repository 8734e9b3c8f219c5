/*
 * Computes the points of subdivided face corners and writes edited points back as displacements.
 * Reading starts from the corner's flat patch, spreads a grid or a single line of points over it,
 * and adds the stored displacements turned by the patch's frame. Writing runs the other way: it
 * subtracts the flat point and turns the difference back into the frame. Both directions number
 * the points row by row, so displacement i belongs to grid point i. The level, the displacements
 * and the optional patch cache are all looked up by the corner's face-vertex data index.
 */
#include "polygonmesh/subdivision.h"

#include "displacement.h"
#include "polygonmesh/normals.h"

// --- Patches ---

std::optional<SubdivisionPatch_t> GetSubdivisionPatch(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                                      SubdivisionPatchCache* cache) {
    const int index = mesh.GetFaceVertexDataIndex(corner);
    // An index outside the cache counts as no cache: the patch is then computed and returned
    // without being stored.
    const bool isCached = cache && cache->IsValidIndex(index);
    if (isCached && (*cache)[index]) return (*cache)[index];

    const std::optional<MeshFaceFrame> frame = ComputeFaceFrame(mesh, mesh.GetHalfEdgeFace(corner));
    // A failure isn't stored, so a corner without a frame is tried again on each call.
    if (!frame) return {};
    const Vector vertex = mesh.GetPosition(mesh.GetHalfEdgeVertex(corner));
    const Vector next = mesh.GetPosition(mesh.GetHalfEdgeVertex(mesh.GetNextHalfEdge(corner)));
    // The corner's half-edge ends at its vertex, so its start is the previous vertex around the
    // face.
    const Vector previous = mesh.GetPosition(mesh.GetHalfEdgeStart(corner));
    const SubdivisionPatch_t patch{
        vertex, (vertex + next) * 0.5f, (vertex + previous) * 0.5f, frame->center, frame->axes};
    if (isCached) (*cache)[index] = patch;
    return patch;
}

// Leaves one empty entry for each face-vertex element. GetSubdivisionPatch never grows the cache,
// so this has to run before the first use as well as after changes.
void ResetSubdivisionPatchCache(SubdivisionPatchCache& cache, const CPolygonMesh& mesh) {
    cache.assign(size_t(mesh.m_FaceVertexData.GetElementCount()), {});
}

int GetSubdivisionLevel(const CPolygonMesh& mesh, HalfEdgeHandle_t corner) {
    return mesh.m_FaceVertexData.GetSubdivisionLevel(mesh.GetFaceVertexDataIndex(corner));
}

// --- Whole grids ---

SubdivisionGrid<Vector> GetSubdivisionPatchGrid(const SubdivisionPatch_t& patch, int level) {
    SubdivisionGrid<Vector> grid(SubdivisionPointCount(level));
    const int segments = SubdivisionSegments(level);
    int point = 0;
    // Without segments the loops would still run once and divide 0 by 0, so an empty grid skips
    // them.
    for (int i = 0; i <= segments && !grid.IsEmpty(); ++i)
        for (int j = 0; j <= segments; ++j)
            grid[point++] = GetPatchPoint(patch, float(i) / float(segments), float(j) / float(segments));
    return grid;
}

SubdivisionGrid<Vector> GetDisplacedPatchPositions(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                                   SubdivisionPatchCache* cache) {
    const int level = GetSubdivisionLevel(mesh, corner);
    if (level == 0) return {};
    const std::optional<SubdivisionPatch_t> patch = GetSubdivisionPatch(mesh, corner, cache);
    if (!patch) return {};
    SubdivisionGrid<Vector> grid = GetSubdivisionPatchGrid(*patch, level);
    int point = 0;
    // Without displacements the loop adds nothing and the flat grid is returned.
    for (const Vector& displacement : GetDisplacements(mesh, corner))
        grid[point++] += patch->frame.RotateVector(displacement);
    return grid;
}

CUtlVector<CUtlVector<Vector>> GetAllDisplacedPositions(const CPolygonMesh& mesh) {
    CUtlVector<CUtlVector<Vector>> all;
    all.resize(size_t(mesh.m_FaceVertexData.GetElementCount()));
    for (int i = 0; i < all.Count(); ++i) {
        const auto grid = GetDisplacedPatchPositions(mesh, mesh.m_FaceVertexData.GetOwner<HalfEdgeHandle_t>(i));
        // A SubdivisionGrid has room for the highest level whatever its count; the copy keeps just
        // the points in use.
        all[i].assign(grid.begin(), grid.end());
    }
    return all;
}

std::optional<Vector> GetDisplacedVertexPosition(const CPolygonMesh& mesh, VertexHandle_t vertex) {
    for (HalfEdgeHandle_t outgoing : mesh.Ring(vertex)) {
        // The ring's half-edges lead away from the vertex. Their opposites end at it, which makes
        // them its corners.
        const HalfEdgeHandle_t corner = mesh.GetOppositeHalfEdge(outgoing);
        const std::optional<SubdivisionPatch_t> patch = GetSubdivisionPatch(mesh, corner);
        if (!patch) continue;
        const std::span<const Vector> displacements = GetDisplacements(mesh, corner);
        // Displacement 0 belongs to grid point (0, 0), the vertex itself. The first corner with a
        // patch decides, and the rest aren't looked at.
        return displacements.empty() ? patch->vertex : patch->vertex + patch->frame.RotateVector(displacements[0]);
    }
    return {};
}

// Surplus positions are ignored, and points without a position keep their displacement. The result
// tells whether there are displacements, not whether all were set.
bool SetDisplacedPatchPositions(CPolygonMesh& mesh, HalfEdgeHandle_t corner, std::span<const Vector> positions) {
    const std::optional<SubdivisionPatch_t> patch = GetSubdivisionPatch(mesh, corner);
    SubdivisionStreamWriter writer(mesh, GetDisplacementStream(mesh));
    if (!patch || !writer.isOpen) return false;
    const auto displacements = writer.data.GetPatch<Vector>(writer.id, mesh.GetFaceVertexDataIndex(corner));
    const SubdivisionGrid<Vector> flat = GetSubdivisionPatchGrid(*patch, GetSubdivisionLevel(mesh, corner));
    for (size_t i = 0; i < std::min(displacements.size(), positions.size()); ++i)
        displacements[i] = patch->frame.InverseRotateVector(positions[i] - flat[int(i)]);
    return !displacements.empty();
}

// --- Lines ---

namespace {

// The grid points of a line, one after the other.
struct LineOfGrid {
    int count = 0; // 0 for a line outside the grid
    int first = 0, step = 1;
};

// Turns a row or column into a start and a step through the row-by-row grid. With 4 segments the
// width is 5: row 2 covers points 10 to 14, column 2 covers 2, 7, 12, 17 and 22. An index equal to
// the number of segments is still valid, being the last line.
LineOfGrid FindLine(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionLine line, int index) {
    const int segments = SubdivisionSegments(GetSubdivisionLevel(mesh, corner)), width = segments + 1;
    if (segments == 0 || index < 0 || index > segments) return {};
    return line == SubdivisionLine::Row ? LineOfGrid{width, index * width, 1} : LineOfGrid{width, index, width};
}

SubdivisionGrid<Vector> GetFlatLine(const SubdivisionPatch_t& patch, const LineOfGrid& line) {
    SubdivisionGrid<Vector> points(line.count);
    // A line outside the grid gives -1 here, but then the loop doesn't run. Any other line has at
    // least two points, so the divisor is never 0.
    const float segments = float(line.count - 1);
    for (int k = 0; k < line.count; ++k) {
        const int point = line.first + k * line.step;
        // A line is as long as the grid is wide, so its count splits a point into row and column:
        // with 5 points, point 14 is row 2, column 4, at 0.5 and 1.
        points[k] = GetPatchPoint(patch, float(point / line.count) / segments, float(point % line.count) / segments);
    }
    return points;
}

} // namespace

SubdivisionGrid<Vector> GetSubdivisionPatchLine(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionLine line,
                                                int index) {
    const std::optional<SubdivisionPatch_t> patch = GetSubdivisionPatch(mesh, corner);
    return patch ? GetFlatLine(*patch, FindLine(mesh, corner, line, index)) : SubdivisionGrid<Vector>();
}

SubdivisionGrid<Vector> GetDisplacedPatchLine(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionLine line,
                                              int index, SubdivisionPatchCache* cache) {
    const std::optional<SubdivisionPatch_t> patch = GetSubdivisionPatch(mesh, corner, cache);
    if (!patch) return {};
    const LineOfGrid onGrid = FindLine(mesh, corner, line, index);
    SubdivisionGrid<Vector> points = GetFlatLine(*patch, onGrid);
    const std::span<const Vector> displacements = GetDisplacements(mesh, corner);
    // Uses the same start and step as the flat points, so point k of the line gets its own
    // displacement.
    for (int k = 0; k < points.Count() && !displacements.empty(); ++k)
        points[k] += patch->frame.RotateVector(displacements[onGrid.first + k * onGrid.step]);
    return points;
}

float GetDisplacedPatchLineLength(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionLine line, int index,
                                  SubdivisionPatchCache* cache) {
    const SubdivisionGrid<Vector> points = GetDisplacedPatchLine(mesh, corner, line, index, cache);
    float length = 0;
    // Adds up the straight pieces between neighbouring points; a missing line has none and gives
    // 0.
    for (int k = 1; k < points.Count(); ++k) length += (points[k] - points[k - 1]).Length();
    return length;
}

bool SetDisplacedPatchLine(CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionLine line, int index,
                           std::span<const Vector> positions) {
    const std::optional<SubdivisionPatch_t> patch = GetSubdivisionPatch(mesh, corner);
    SubdivisionStreamWriter writer(mesh, GetDisplacementStream(mesh));
    if (!patch || !writer.isOpen) return false;
    const auto displacements = writer.data.GetPatch<Vector>(writer.id, mesh.GetFaceVertexDataIndex(corner));
    if (displacements.empty()) return false;
    const LineOfGrid onGrid = FindLine(mesh, corner, line, index);
    const SubdivisionGrid<Vector> flat = GetFlatLine(*patch, onGrid);
    for (int k = 0; k < std::min(flat.Count(), int(positions.size())); ++k)
        displacements[onGrid.first + k * onGrid.step] = patch->frame.InverseRotateVector(positions[k] - flat[k]);
    // False for a line outside the grid, where the loop wrote nothing.
    return flat.Count() > 0;
}
