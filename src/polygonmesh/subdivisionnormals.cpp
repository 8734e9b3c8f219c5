/*
 * Computes normals and tangents for the grids of displaced patches. A patch first gets normals
 * from its own points; then its borders are averaged with the patches inside the same face, around
 * the vertex and across the two mesh edges it touches. What neighbours contribute is worked out
 * from their own points, not from their finished normals, so patches can be done in any order. The
 * mesh is only read. Tangents are blended from those at the corners of the face and then turned to
 * fit the finished normals.
 */
#include "polygonmesh/subdivisionnormals.h"

#include "displacement.h"
#include "polygonmesh/normals.h"

// --- One patch on its own ---

// pointAt(i, j) is a point of the grid. Only those beside (row, column) are asked for.
template <class PointAt> static Vector ComputeGridNormal(int segments, int row, int column, PointAt pointAt) {
    const Vector point = pointAt(row, column);
    auto towards = [&](int i, int j) { return pointAt(row + i, column + j) - point; };
    const bool isFirstRow = row == 0, isLastRow = row == segments;
    const bool isFirstColumn = column == 0, isLastColumn = column == segments;
    if ((isFirstRow || isLastRow) && (isFirstColumn || isLastColumn)) {
        // At the corners of the grid, one triangle decides: with the next point around the grid, and the diagonal one.
        const int i = isFirstRow ? 1 : -1, j = isFirstColumn ? 1 : -1;
        // The first side is chosen so that the normal faces the same way at all four corners. At
        // (0, 0) it is right x (right + down), at the end of the first row down x (down + left),
        // and both come to right x down.
        return VectorNormalized(CrossProduct(i == j ? towards(0, j) : towards(i, 0), towards(i, j)));
    }
    // Left and up also point towards higher columns and rows, so the two cross products below
    // agree in direction. At a border, the missing neighbour is replaced by the step on the
    // opposite side.
    const Vector right = isLastColumn ? -towards(0, -1) : towards(0, 1);
    const Vector left = isFirstColumn ? right : -towards(0, -1);
    const Vector down = isLastRow ? -towards(-1, 0) : towards(1, 0);
    const Vector up = isFirstRow ? down : -towards(-1, 0);
    // Each product is normalized before the sum, so that a larger triangle doesn't count for more.
    return VectorNormalized(VectorNormalized(CrossProduct(right, down)) + VectorNormalized(CrossProduct(left, up)));
}

SubdivisionGrid<Vector> ComputeSubdivisionGridNormals(const SubdivisionGrid<Vector>& points) {
    // Recovers the side of the grid from its number of points, which must be a square: 25 points
    // give 4 segments. With 0 or 1 points there are no segments, and no normal is computed.
    int segments = 0;
    while ((segments + 1) * (segments + 1) < points.Count()) ++segments;
    const int width = segments + 1;
    SubdivisionGrid<Vector> normals(points.Count());
    for (int i = 0; i < points.Count() && segments > 0; ++i)
        normals[i] = ComputeGridNormal(
            segments, i / width, i % width, [&](int row, int column) { return points[row * width + column]; });
    return normals;
}

namespace {

// The same normals for single points, without the whole grid. A flat face has its own normal everywhere.
class PatchNormals {
public:
    PatchNormals(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionPatchCache* cache)
        : m_Patch(GetSubdivisionPatch(mesh, corner, cache)), m_Offsets(GetDisplacements(mesh, corner)),
          m_nSegments(SubdivisionSegments(GetSubdivisionLevel(mesh, corner))) {}

    int Segments() const { return m_nSegments; }
    Vector At(int row, int column) const {
        // A zero vector adds nothing to the sums that callers make.
        if (!m_Patch) return {};
        if (m_Offsets.empty()) return m_Patch->frame.Column(2);
        return ComputeGridNormal(m_nSegments, row, column, [this](int i, int j) {
            const auto segments = float(m_nSegments);
            // Offsets are stored in the frame of the patch, row by row, and have to be rotated
            // before they are added to a point.
            return GetPatchPoint(*m_Patch, float(i) / segments, float(j) / segments) +
                   m_Patch->frame.RotateVector(m_Offsets[i * (m_nSegments + 1) + j]);
        });
    }
    // The grid starts at the corner's vertex. Columns lead along the next half-edge to its middle,
    // rows along the corner's own half-edge to its middle, and the last point of all is the center
    // of the face.
    Vector AtVertex() const { return At(0, 0); }
    Vector AtNextMiddle() const { return At(0, m_nSegments); }
    Vector AtOwnMiddle() const { return At(m_nSegments, 0); }
    Vector AtCenter() const { return At(m_nSegments, m_nSegments); }

private:
    std::optional<SubdivisionPatch_t> m_Patch;
    // A view of the mesh's data, so the object must not be kept across changes of the mesh.
    std::span<const Vector> m_Offsets;
    int m_nSegments;
};

// --- What counts as smooth ---

std::span<const uint32_t> GetEdgeFlags(const CPolygonMesh& mesh) {
    return mesh.m_EdgeData.GetValues<uint32_t>(MeshSemantic::Flags);
}

uint32_t GetEdgeFlags(const CPolygonMesh& mesh, HalfEdgeHandle_t edge) {
    const std::span<const uint32_t> flags = GetEdgeFlags(mesh);
    // A negative index turns into a huge one here and gets 0 as well, which means neither hard nor
    // soft.
    const auto index = size_t(mesh.GetSharedEdgeDataIndex(edge));
    return index < flags.size() ? flags[index] : 0;
}

// Expects unit vectors. Normals exactly at the smoothing angle are not alike: at 60 degrees the
// cosine is 0.5, and a product of 0.5 stays below the limit of 0.50001.
bool AreAlike(const CPolygonMesh& mesh, const Vector& a, const Vector& b) {
    return DotProduct(a, b) > mesh.GetSmoothingAngleCosine() + 1e-5f;
}

// From one corner at a vertex to the next.
bool IsSmoothSubdivisionEdge(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, HalfEdgeHandle_t next,
                             SubdivisionPatchCache* cache) {
    const float cosine = mesh.GetSmoothingAngleCosine();
    // An open border counts as hard. So does everything at a smoothing angle near 0, even edges
    // flagged as soft, because this comes before the flags.
    if (!mesh.GetHalfEdgeFace(corner) || !mesh.GetHalfEdgeFace(next) || cosine > 0.99999f) return false;
    const uint32_t flags = GetEdgeFlags(mesh, mesh.GetNextHalfEdge(corner));
    if (flags & MESH_EDGE_HARD) return false;
    // From 90 degrees up, edges are smooth without a look at the normals.
    if ((flags & MESH_EDGE_SOFT) || cosine < 1e-5f) return true;
    return AreAlike(mesh, PatchNormals(mesh, corner, cache).AtVertex(), PatchNormals(mesh, next, cache).AtVertex());
}

} // namespace

Vector ComputeSubdivisionVertexNormal(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionPatchCache* cache) {
    // The corners at the vertex, from this one on. Those between the first and the last hard edge are another surface.
    CUtlVector<HalfEdgeHandle_t> corners;
    int firstHard = -1, lastHard = -1; // hard edges lie behind these corners
    for (HalfEdgeHandle_t outgoing : mesh.Ring(mesh.GetNextHalfEdge(corner))) {
        corners.push_back(corners.IsEmpty() ? corner : mesh.GetNextHalfEdgeAroundVertex(corners.back()));
        if (IsSmoothSubdivisionEdge(mesh, corners.back(), mesh.GetOppositeHalfEdge(outgoing), cache)) continue;
        // With hard edges behind corners 1 and 4 of six, corners 2 to 4 are left out below, while
        // 5 still joins 0 from the other side. A single hard edge separates nothing, since the way
        // round the vertex stays open.
        lastHard = corners.Count() - 1;
        if (firstHard < 0) firstHard = lastHard;
    }
    Vector sum;
    for (int i = 0; i < corners.Count(); ++i) {
        if (firstHard >= 0 && i > firstHard && i <= lastHard) continue;
        const PatchNormals normals(mesh, corners[i], cache);
        // One flat face on this surface is enough to use the mesh's ordinary vertex normal, so
        // that both kinds of faces are lit alike there.
        if (normals.Segments() == 0) return ComputeVertexNormal(mesh, corner, GetEdgeFlags(mesh));
        sum += normals.AtVertex();
    }
    return VectorNormalized(sum);
}

// --- Across the sides of a patch ---

namespace {

// The points of a patch along an edge of the mesh, from the vertex to the middle of the edge.
struct Side {
    // Writes through a side go straight into the patch's grid. The step is 1 along row 0 and the
    // width of the grid along column 0.
    SubdivisionGrid<Vector>& normals;
    int segments, step;
    Vector& operator[](int i) const { return normals[i * step]; }
};

// The neighbour's patch along the same half of the edge, and what it has at the same points.
struct NeighbourSide {
    HalfEdgeHandle_t atVertex, atFarEnd; // its corners at the ends of the edge
    bool isRow;                          // its row 0 runs along ours, otherwise its column 0
};

// Changes only our own side. The neighbour's patch does the same with the roles exchanged, so a
// change to the blending here must still give both the same result. Expects the vertex normal and
// the averages inside the face to be done.
void SmoothSide(const CPolygonMesh& mesh, const Side& own, HalfEdgeHandle_t edge, const NeighbourSide& neighbour,
                SubdivisionPatchCache* cache) {
    const uint32_t flags = GetEdgeFlags(mesh, edge);
    if (!mesh.GetHalfEdgeFace(neighbour.atVertex) || (flags & MESH_EDGE_HARD)) return;
    auto isJoined = [&](const Vector& a, const Vector& b) { return (flags & MESH_EDGE_SOFT) || AreAlike(mesh, a, b); };
    // Where the two are not joined, ours stays.
    auto join = [&](const Vector& a, const Vector& b) { return isJoined(a, b) ? VectorNormalized(a + b) : a; };

    const PatchNormals patch(mesh, neighbour.atVertex, cache);
    const int segments = patch.Segments();
    if (segments == 0) {
        // A flat face is lit by the normals at its corners.
        const Vector start = ComputeVertexNormal(mesh, neighbour.atVertex, GetEdgeFlags(mesh));
        const Vector end = ComputeVertexNormal(mesh, neighbour.atFarEnd, GetEdgeFlags(mesh));
        // Our side covers half of the edge, hence the 0.5: the last of 4 segments lies halfway
        // between start and end. The flat face won't adapt to us, so its normal is taken over
        // instead of averaged. Point 0 is the finished vertex normal.
        for (int i = 1; i <= own.segments; ++i) {
            const Vector normal = VectorNormalized(VectorLerp(start, end, float(i) * 0.5f / float(own.segments)));
            if (isJoined(normal, own[i])) own[i] = normal;
        }
        return;
    }

    SubdivisionGrid<Vector> other(segments + 1);
    for (int i = 0; i <= segments; ++i) other[i] = neighbour.isRow ? patch.At(0, i) : patch.At(i, 0);
    // The vertex normal already takes in the patches around the vertex, so the neighbour's own
    // value there is dropped.
    other[0] = own[0];
    // Two patches meet there on either side of the edge.
    const PatchNormals beyond(mesh, neighbour.atFarEnd, cache);
    // The far patch runs along the edge in its other direction: where the near one uses its row 0,
    // the far one uses its column 0. Our value at this point is an average of two patches as well,
    // so both sides weigh the same.
    const Vector middle =
        VectorNormalized(other[segments] + (neighbour.isRow ? beyond.AtOwnMiddle() : beyond.AtNextMiddle()));
    if (isJoined(own[own.segments], middle)) {
        own[own.segments] = VectorNormalized(own[own.segments] + middle);
        other[segments] = own[own.segments];
    }

    if (segments >= own.segments) {
        // The finer side must have a whole multiple of the other's segments. With 4 of ours
        // against 8, our point 1 meets the neighbour's point 2.
        const int ratio = segments / own.segments;
        for (int i = 1; i < own.segments; ++i) own[i] = join(own[i], other[i * ratio]);
        return;
    }
    // We are finer here, so normals are joined at the points both sides have and blended between
    // them, as the coarser side will show them. With 8 of ours against 4, our point 3 lies halfway
    // between points 2 and 4.
    const int ratio = own.segments / segments;
    for (int q = 0; q < segments; ++q) {
        // The end is read before it is overwritten; the inner loop stops just short of it, so the
        // next round still finds its old value.
        const Vector start = join(own[q * ratio], other[q]), end = join(own[(q + 1) * ratio], other[q + 1]);
        for (int i = 0; i < ratio; ++i)
            own[q * ratio + i] = VectorNormalized(VectorLerp(start, end, float(i) / float(ratio)));
    }
}

} // namespace

SubdivisionGrid<Vector> ComputeDisplacedPatchNormals(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                                     SubdivisionPatchCache* cache) {
    SubdivisionGrid<Vector> normals = ComputeSubdivisionGridNormals(GetDisplacedPatchPositions(mesh, corner, cache));
    if (normals.IsEmpty()) return normals;
    const int segments = SubdivisionSegments(GetSubdivisionLevel(mesh, corner)), width = segments + 1;
    const HalfEdgeHandle_t next = mesh.GetNextHalfEdge(corner), previous = mesh.GetPrevHalfEdge(corner);

    // Inside the face: the last row is the last column of the patch before, and the other way round.
    const PatchNormals before(mesh, previous, cache), after(mesh, next, cache);
    for (int i = 0; i < segments; ++i) {
        // Our segment count also indexes the patches before and after, so all corners of a face
        // need the same level. The center is left to the sum below, as more than two patches can
        // meet there.
        Vector &inRow = normals[segments * width + i], &inColumn = normals[i * width + segments];
        inRow = VectorNormalized(inRow + before.At(i, segments));
        inColumn = VectorNormalized(inColumn + after.At(segments, i));
    }
    Vector center;
    for (HalfEdgeHandle_t h : mesh.Cycle(corner)) center += PatchNormals(mesh, h, cache).AtCenter();
    normals[segments * width + segments] = VectorNormalized(center);

    // Must come before the sides, which start from this value.
    normals[0] = ComputeSubdivisionVertexNormal(mesh, corner, cache);
    const HalfEdgeHandle_t acrossNext = mesh.GetOppositeHalfEdge(next), acrossOwn = mesh.GetOppositeHalfEdge(corner);
    // The next half-edge runs along our row 0 and our own half-edge along column 0. Across the
    // edge it is the other way round, as the last flag says.
    SmoothSide(mesh, {normals, segments, 1}, next, {acrossNext, mesh.GetPrevHalfEdge(acrossNext), false}, cache);
    SmoothSide(mesh, {normals, segments, width}, corner, {mesh.GetPrevHalfEdge(acrossOwn), acrossOwn, true}, cache);
    return normals;
}

// --- Tangents ---

SubdivisionGrid<Vector4D> ComputeSubdivisionGridTangents(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                                         const SubdivisionGrid<Vector>& normals) {
    const std::span<const Vector4D> tangents = mesh.m_FaceVertexData.GetValues<Vector4D>(MeshSemantic::Tangent);
    if (tangents.empty() || !mesh.GetHalfEdgeFace(corner)) return {};
    auto directionOf = [&](HalfEdgeHandle_t h) { return tangents[mesh.GetFaceVertexDataIndex(h)].XYZ(); };
    Vector sum;
    for (HalfEdgeHandle_t h : mesh.Cycle(corner)) sum += directionOf(h);
    const Vector own = directionOf(corner), center = VectorNormalized(sum);
    const Vector nextMiddle = VectorNormalized(own + directionOf(mesh.GetNextHalfEdge(corner)));
    const Vector ownMiddle = VectorNormalized(own + directionOf(mesh.GetPrevHalfEdge(corner)));

    const int segments = SubdivisionSegments(GetSubdivisionLevel(mesh, corner)), width = segments + 1;
    // Normals that don't fit the present level of the corner give an empty result.
    SubdivisionGrid<Vector4D> result(normals.Count() == width * width ? normals.Count() : 0);
    for (int point = 0; point < result.Count(); ++point) {
        const float i = float(point / width) / float(segments), j = float(point % width) / float(segments);
        // Near is the direction at column 0 and far the one at the last column, both at this row.
        // Blending them by column fills the patch between its four ends.
        const Vector near = VectorNormalized(VectorLerp(own, ownMiddle, i));
        const Vector far = VectorNormalized(VectorLerp(nextMiddle, center, i));
        const Vector &normal = normals[point], along = CrossProduct(normal, VectorLerp(near, far, j));
        // The two cross products remove the part along the normal. With normal (0, 0, 1), a
        // direction of (0.6, 0, 0.8) becomes (0.6, 0, 0) and then (1, 0, 0).
        const Vector tangent = VectorNormalized(CrossProduct(along, normal));
        // The mirroring is taken from the patch's own corner and not blended, as values in between
        // would have no meaning.
        result[point] = {tangent.x, tangent.y, tangent.z, tangents[mesh.GetFaceVertexDataIndex(corner)].w};
    }
    return result;
}
