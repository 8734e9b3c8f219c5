/*
 * Answers what texture coordinate or attribute a face has at a point, from copies of its corner
 * data. Update derives bounds, normal, triangles and convexity from the positions, and has to run
 * again whenever these change. The queries look for the triangle at the point first, or for the
 * place in a convex quad, and have a rule of their own for points beside the face.
 */
#include "polygonmesh/facepolygon.h"

#include "mathlib/geometry.h"
#include "mathlib/plane.h"
#include "mathlib/quad.h"
#include "polygonmesh/texcoords.h"
#include "polygonmesh/textureframes.h"
#include "polygonmesh/triangulation.h"

#include <cfloat>

// The counts of the spans aren't compared here. The queries do that, and return their fallback
// when there are fewer values than corners.
CMeshFacePolygon::CMeshFacePolygon(std::span<const Vector> positions, std::span<const Vector2D> texCoords,
                                   std::span<const Vector4D> firstAttribute, std::span<const Vector4D> secondAttribute)
    : m_Positions(positions.begin(), positions.end()), m_TexCoords(texCoords.begin(), texCoords.end()),
      m_FirstAttribute(firstAttribute.begin(), firstAttribute.end()),
      m_SecondAttribute(secondAttribute.begin(), secondAttribute.end()) {
    Update();
}

void CMeshFacePolygon::Update() {
    int count = m_Positions.Count();
    // The bounds start inside out, so the first position sets both. Without positions they stay
    // that way.
    m_vMins = {FLT_MAX, FLT_MAX, FLT_MAX};
    m_vMaxs = -m_vMins;
    for (const Vector& position : m_Positions) {
        m_vMins = VectorMin(m_vMins, position);
        m_vMaxs = VectorMax(m_vMaxs, position);
    }
    m_vNormal = {};
    float d;
    if (count > 2) ComputePolygonPlane(m_Positions.data(), count, m_vNormal, d);
    // Makes room for the largest result, then cuts the list to what was written. The normal has to
    // be known by now.
    m_Triangles.resize(MaxTriangulationSize(count));
    m_Triangles.resize(TriangulatePolygon(m_Positions, m_vNormal, m_Triangles));

    m_bConvex = true;
    // Tests the turn at corner i + 1, with i = count - 1 for corner 0. A turn against the normal
    // makes the face concave; the small tolerance lets corners on a straight line pass despite
    // rounding.
    for (int i = 0; i < count; ++i) {
        Vector edge = m_Positions[(i + 1) % count] - m_Positions[i];
        Vector next = m_Positions[(i + 2) % count] - m_Positions[(i + 1) % count];
        if (DotProduct(m_vNormal, CrossProduct(edge, next)) < -1e-7f) m_bConvex = false;
    }
}

// Where triangles share an edge, the first in the list that accepts the point wins. The hit has
// the triangle's number, so its corners begin at three times that in m_Triangles.
std::optional<CMeshFacePolygon::TriangleHit_t> CMeshFacePolygon::FindTriangleAtPoint(const Vector& point) const {
    for (int i = 0; i < m_Triangles.Count(); i += 3) {
        TriangleHit_t hit{i / 3, {}};
        if (BarycentricCoordinates(m_Positions[m_Triangles[i]],
                                   m_Positions[m_Triangles[i + 1]],
                                   m_Positions[m_Triangles[i + 2]],
                                   point,
                                   hit.weights[0],
                                   hit.weights[1],
                                   hit.weights[2]))
            return hit;
    }
    return {};
}

// The mean of the triangle's values by their weights.
template <class T>
static T Interpolate(std::span<const T> values, const int* corners, const std::array<float, 3>& weights) {
    return values[corners[0]] * weights[0] + values[corners[1]] * weights[1] + values[corners[2]] * weights[2];
}

int FindBestTextureCorner(std::span<const Vector> positions) {
    int count = int(positions.size()), best = 0;
    float bestScore = -1;
    for (int i = 0; i < count; ++i) {
        Vector next = positions[(i + 1) % count] - positions[i];
        Vector previous = positions[(i + count - 1) % count] - positions[i];
        float parallel = std::abs(DotProduct(VectorNormalized(next), VectorNormalized(previous)));
        // Edges of length 2 and 3 score 1 * 4 * 9 = 36 at a right angle and half of that at 60
        // degrees. On a tie the earlier corner stays.
        float score = (1 - parallel) * next.LengthSqr() * previous.LengthSqr();
        if (score > bestScore) best = i, bestScore = score;
    }
    return best;
}

Vector2D CMeshFacePolygon::ComputeTexCoordAtPoint(const Vector& point) const {
    int count = m_Positions.Count();
    if (count < 3 || m_TexCoords.Count() < count) return {};
    // Two triangles would put a crease in the texture along the quad's diagonal, which bilinear
    // interpolation doesn't have. Any result but 1 goes on to the triangles.
    if (count == 4 && m_bConvex) {
        const CUtlVector<Vector>& p = m_Positions;
        Vector2D place, texCoord;
        if (InverseBilinear(p[0], p[1], p[2], p[3], point, place) == 1) {
            BilinearInterpolate2D(m_TexCoords[0], m_TexCoords[1], m_TexCoords[2], m_TexCoords[3], place, texCoord);
            return texCoord;
        }
    }
    if (std::optional<TriangleHit_t> hit = FindTriangleAtPoint(point))
        return Interpolate<Vector2D>(m_TexCoords, &m_Triangles[hit->triangle * 3], hit->weights);

    int corner = FindBestTextureCorner(m_Positions), previous = (corner + count - 1) % count,
        next = (corner + 1) % count;
    // Both arrays need the same order of corners, with the measured one first, as the offset below
    // starts from it.
    Vector positions[] = {m_Positions[corner], m_Positions[previous], m_Positions[next]};
    Vector2D texCoords[] = {m_TexCoords[corner], m_TexCoords[previous], m_TexCoords[next]};
    TextureGradients gradients = ComputeTriangleTextureGradients(positions, texCoords).value_or(TextureGradients{});
    Vector offset = point - positions[0];
    // The gradients tell how much u and v change per unit of length. With u = 0.5 at the corner
    // and a gradient of 0.25 along x, a point 8 units further along x gets 0.5 + 8 * 0.25 = 2.5.
    return texCoords[0] + Vector2D{DotProduct(offset, gradients.u), DotProduct(offset, gradients.v)};
}

Vector4D CMeshFacePolygon::InterpolateAttributeAtPoint(const Vector& point, std::span<const Vector4D> values,
                                                       const Vector4D& fallback) const {
    int count = m_Positions.Count();
    if (count < 3 || int(values.size()) < count) return fallback;
    if (std::optional<TriangleHit_t> hit = FindTriangleAtPoint(point))
        return Interpolate(values, &m_Triangles[hit->triangle * 3], hit->weights);

    Vector4D nearest = fallback;
    float nearestSqr = FLT_MAX;
    // Begins with the closing edge, from the last corner to corner 0. At t = 0.25 the value is
    // three quarters of the previous corner's and one quarter of this one's.
    for (int i = 0, previous = count - 1; i < count; previous = i++) {
        Vector closest;
        float t = 0;
        ClosestPointOnSegment(point, m_Positions[previous], m_Positions[i], closest, &t);
        float distanceSqr = (point - closest).LengthSqr();
        if (distanceSqr >= nearestSqr) continue;
        nearestSqr = distanceSqr;
        nearest = values[previous] * (1 - t) + values[i] * t;
    }
    return nearest;
}

void CMeshFacePolygon::RecenterTexCoords() {
    if (m_TexCoords.empty()) return;
    const auto [mins, maxs] = ComputeBounds2D(m_TexCoords);
    // One offset for all corners keeps the mapping's shape. For u from 3.2 to 4.2 the middle is
    // 3.7, cut to 3, which leaves 0.2 to 1.2. A middle between -1 and 1 moves nothing.
    Vector2D repeats{std::trunc((mins.x + maxs.x) * 0.5f), std::trunc((mins.y + maxs.y) * 0.5f)};
    for (Vector2D& uv : m_TexCoords) uv -= repeats;
}

void CMeshFacePolygon::SnapPositions(float grid) {
    // Written this way round, the test turns away NaN as well as 0 and negative grids.
    if (!(grid > 0)) return;
    // Halves go up, also below zero: on a grid of 8, 12 becomes 16 and -12 becomes -8.
    for (Vector& position : m_Positions)
        for (int axis = 0; axis < 3; ++axis) position[axis] = std::floor(position[axis] / grid + 0.5f) * grid;
    Update();
}
