#include "polygonmesh/triangulation.h"

#include "mathlib/geometry.h"
#include "mathlib/plane.h"
#include "polygonmesh/subdivision.h"

#include <bit>
#include <memory_resource>

namespace {

constexpr float kEpsilon = 1e-7f, kEpsilonSqr = 1e-14f;

// --- Quads: the better one of two diagonals -------------------------------------------------------------

struct QuadSplit {
    std::array<int, 6> corners;
    int diagonalStart, diagonalEnd;
};
constexpr QuadSplit kQuadSplits[] = {{{0, 1, 2, 0, 2, 3}, 0, 2}, {{0, 1, 3, 1, 2, 3}, 1, 3}};

struct SplitQuality {
    enum { Degenerate, Sound, FacesForward } kind = Degenerate;
    float diagonalSqr = 0;
};

SplitQuality EvaluateQuadSplit(std::span<const Vector> points, const QuadSplit& split, const Vector& normal) {
    auto Normal = [&](int first) {
        const Vector& a = points[split.corners[first]];
        return CrossProduct(points[split.corners[first + 1]] - a, points[split.corners[first + 2]] - a);
    };
    Vector first = Normal(0), second = Normal(3);
    float diagonalSqr = (points[split.diagonalStart] - points[split.diagonalEnd]).LengthSqr();
    if (first.LengthSqr() < kEpsilonSqr || second.LengthSqr() < kEpsilonSqr || diagonalSqr < kEpsilonSqr) return {};
    bool facesForward = DotProduct(first, normal) > 0 && DotProduct(second, normal) > 0;
    return {facesForward ? SplitQuality::FacesForward : SplitQuality::Sound, diagonalSqr};
}

bool HasCollapsedCorner(std::span<const Vector> quad) {
    for (int k = 0; k < 4; ++k) {
        const Vector &next = quad[(k + 1) % 4], &across = quad[(k + 2) % 4], &previous = quad[(k + 3) % 4];
        if (DistanceToSegment(quad[k], next, across) < kEpsilon) return true;
        if (DistanceToSegment(quad[k], across, previous) < kEpsilon) return true;
    }
    return false;
}

int TriangulateQuad(std::span<const Vector> points, const Vector& normal, std::span<int> corners) {
    if (corners.size() < 6) return 0;
    SplitQuality a = EvaluateQuadSplit(points, kQuadSplits[0], normal);
    SplitQuality b = EvaluateQuadSplit(points, kQuadSplits[1], normal);
    if (!a.kind && !b.kind) return 0;
    if ((!a.kind || !b.kind) && HasCollapsedCorner(points)) return 0;
    // The shorter diagonal wins, and a square is always split alike.
    bool takesFirst = a.kind != b.kind ? a.kind > b.kind : b.diagonalSqr * 1.01f >= a.diagonalSqr;
    std::ranges::copy(kQuadSplits[takesFirst ? 0 : 1].corners, corners.begin());
    return 6;
}

// --- Other polygons: the best ear first -----------------------------------------------------------------

// Cuts off one corner after the other.
class EarClipper {
public:
    EarClipper(std::span<const Vector> points, const Vector& normal)
        : m_Points(points), m_vNormal(normal), m_Order(points.size(), &m_Memory), m_Scores(points.size(), &m_Memory) {
        float farthest = 0;
        for (const Vector& point : points) farthest = std::max(farthest, point.Length());
        m_flRounding = farthest * 0x1p-22f;
        for (int i = 0; i < int(m_Order.size()); ++i) m_Order[i] = i;
        for (int i = 0; i < int(m_Order.size()); ++i) m_Scores[i] = ComputeEarScore(i);
    }

    int Triangulate(std::span<int> corners) {
        size_t written = 0;
        while (m_Order.size() > 2 && written + 3 <= corners.size()) {
            int best = int(std::ranges::max_element(m_Scores) - m_Scores.begin());
            if (!(m_Scores[best] > 0)) {
                // What is left may be a line: the last corners of an edge that has many. Else such corners, which
                // rounding has moved a little, hide all ears from each other.
                const bool isLine = IsLine();
                if (!isLine) best = FindFlattestCorner();
                if (isLine ? written == 0 : best < 0) return 0;
            }
            int count = int(m_Order.size());
            for (int k : {best + count - 1, best, best + 1}) corners[written++] = m_Order[k % count];

            m_Order.erase(m_Order.begin() + best);
            m_Scores.erase(m_Scores.begin() + best);
            for (int k : {(best + count - 2) % (count - 1), best % (count - 1)}) m_Scores[k] = ComputeEarScore(k);
        }
        return int(written);
    }

private:
    const Vector& At(int k) const { return m_Points[m_Order[(k + m_Order.size()) % m_Order.size()]]; }
    float Area(const Vector& a, const Vector& b, const Vector& c) const { // twice that of the triangle
        return DotProduct(m_vNormal, CrossProduct(b - a, c - a));
    }
    // An area that may come from rounding alone, for triangles on an edge. A corner on an ear's edge must be noticed in
    // spite of it.
    float GetTolerance(const Vector& a, const Vector& b) const {
        return std::max(kEpsilon, (b - a).Length() * m_flRounding);
    }
    bool IsLine() const {
        for (int i = 0; i < int(m_Order.size()); ++i)
            if (std::abs(Area(At(i - 1), At(i), At(i + 1))) >
                std::max(GetTolerance(At(i - 1), At(i)), GetTolerance(At(i), At(i + 1))))
                return false;
        return true;
    }

    // The corner that stands out least from the line between its neighbours; -1 when even that would be seen.
    int FindFlattestCorner() const {
        constexpr float kUnseen = 1e-3f; // of the line's length
        int flattest = -1;
        float least = kUnseen;
        for (int i = 0; i < int(m_Order.size()); ++i) {
            const Vector &previous = At(i - 1), &corner = At(i), &next = At(i + 1);
            const float lengthSqr = (next - previous).LengthSqr();
            if (DotProduct(previous - corner, next - corner) > 0) continue; // a spike, which isn't flat but sharp
            const float height = std::abs(Area(previous, corner, next)) / std::max(lengthSqr, kEpsilonSqr);
            if (height < least) least = height, flattest = i;
        }
        return flattest;
    }

    // How good it is to cut off the corner: above 0, or -1 when that can't be done. Large ears that leave large
    // neighbours are bad, and so are slivers.
    float ComputeEarScore(int i) const {
        int count = int(m_Order.size());
        const Vector &previous = At(i - 1), &corner = At(i), &next = At(i + 1);
        float area = Area(previous, corner, next);
        if (!(area >= kEpsilon)) return -1;

        const float tolerances[] = {
            GetTolerance(previous, corner), GetTolerance(corner, next), GetTolerance(next, previous)};
        for (int k = 2; k < count - 1; ++k) {
            const Vector& other = At(i + k);
            // Polygons may touch themselves at a corner.
            if (other == previous || other == corner || other == next) continue;
            if (Area(previous, corner, other) > -tolerances[0] && Area(corner, next, other) > -tolerances[1] &&
                Area(next, previous, other) > -tolerances[2])
                return -1;
        }
        if (count > 3) area = std::min(area, Area(At(i + 2), corner, next));
        if (count > 4) area = std::min(area, Area(At(i - 2), previous, corner));

        Vector d1 = VectorNormalized(next - corner), d2 = VectorNormalized(next - previous),
               d3 = VectorNormalized(corner - previous);
        float sharpest = std::max({DotProduct(d2, d3), DotProduct(d1, d3), DotProduct(d1, d2)});
        return 1 / std::max(area, 1.0f) + 2 * (1 - sharpest);
    }

    std::span<const Vector> m_Points;
    Vector m_vNormal;
    float m_flRounding;      // how far points may be from where they should lie
    std::byte m_Buffer[512]; // enough for 64 corners
    std::pmr::monotonic_buffer_resource m_Memory{m_Buffer, sizeof m_Buffer};
    std::pmr::vector<int> m_Order; // the corners that are left
    std::pmr::vector<float> m_Scores;
};

// Equal for equal positions, and for the same positions that are no numbers. Adding 0 makes -0 the same as 0.
std::array<uint32_t, 3> PositionKey(const Vector& p) {
    return {
        std::bit_cast<uint32_t>(p.x + 0.0f), std::bit_cast<uint32_t>(p.y + 0.0f), std::bit_cast<uint32_t>(p.z + 0.0f)};
}

uint32_t HashPositionKey(const std::array<uint32_t, 3>& key) {
    uint64_t hash = (key[0] * 0x9e3779b97f4a7c15 ^ key[1]) * 0xff51afd7ed558ccd ^ key[2];
    return uint32_t((hash ^ hash >> 32) * 0xc4ceb9fe1a85ec53 >> 32);
}

} // namespace

int TriangulatePolygon(std::span<const Vector> points, const Vector& normal, std::span<int> corners) {
    if (points.size() < 3) return 0;
    return points.size() == 4 ? TriangulateQuad(points, normal, corners)
                              : EarClipper(points, normal).Triangulate(corners);
}

int TriangulatePolygonWithOwnNormal(std::span<const Vector> points, std::span<int> corners) {
    if (points.size() < 3) return 0;
    Vector normal;
    float d;
    ComputePolygonPlane(points.data(), int(points.size()), normal, d);
    return TriangulatePolygon(points, normal, corners);
}

MeshTriangleCount CountTriangles(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                 bool ignoreSubdivision) {
    std::span<const uint8_t> levels;
    if (!ignoreSubdivision && mesh.HasSubdivisionLevels()) levels = mesh.m_FaceVertexData.GetSubdivisionLevels();
    MeshTriangleCount count;
    for (FaceHandle_t face : faces) {
        if (!levels.empty() && mesh.GetFaceSubdivisionLevel(face) > 0) {
            count.triangles += GetSubdivisionTriangleCount(mesh, face, levels);
            continue;
        }
        int points = 0;
        for (HalfEdgeHandle_t corner : mesh.Loop(face))
            points += 1 << GetOppositeSubdivisionLevel(mesh, mesh.GetNextHalfEdge(corner), levels);
        if (points < 3) continue;
        count.triangles += points - 2;
        count.largestPolygon = std::max(count.largestPolygon, points);
    }
    return count;
}

WeldedPositions WeldIdenticalPositions(std::span<const Vector> positions) {
    WeldedPositions welded;
    welded.indices.resize(positions.size());
    // Holds places in the list of distinct positions; a collision looks at the next entry.
    std::vector<int> table(std::bit_ceil(positions.size() + positions.size() / 4 + 1), -1);
    uint32_t mask = uint32_t(table.size()) - 1;
    for (size_t i = 0; i < positions.size(); ++i) {
        std::array<uint32_t, 3> key = PositionKey(positions[i]);
        uint32_t entry = HashPositionKey(key) & mask;
        while (table[entry] >= 0 && PositionKey(welded.positions[table[entry]]) != key) entry = (entry + 1) & mask;
        if (table[entry] < 0) {
            table[entry] = welded.positions.Count();
            welded.positions.push_back(positions[i]);
        }
        welded.indices[i] = table[entry];
    }
    return welded;
}
