/*
 * Builds paths from cubic segments, one between each node and the next, and finds places on them
 * by length. BuildFromPoints makes the tangents, UpdateLengths measures the segments, and Evaluate
 * searches the resulting distances for the segment to ask. Separate functions turn nodes into a
 * polyline, give a polyline directions and normals, and write nodes as text.
 */
#include "mathlib/bezierpath.h"

#include "mathlib/bezier.h"
#include "mathlib/clamp.h"
#include "mathlib/geometry.h"
#include "mathlib/quaternion.h"
#include "morv0/keyvalues3.h"
#include "morv0/kv3text.h"

#include <algorithm>
#include <array>
#include <limits>
#include <string>

// The segment that begins at a node.
static std::array<Vector, 4> ControlPoints(const BezierPathNode_t* node) {
    // Reads the node after this one too, so it must not be called for the last.
    return {node[0].position,
            node[0].position + node[0].outTangent,
            node[1].position + node[1].inTangent,
            node[1].position};
}

Vector ComputePathTangent(BezierTangent_t mode, const Vector& otherNeighbor, const Vector& node, const Vector& neighbor,
                          const Vector& given) {
    // With handles a third of the way along, a straight segment is passed at an even speed.
    const float length = (node - neighbor).Length() / 3;
    switch (mode) {
    case BezierTangent_t::Linear: return length * VectorNormalized(neighbor - node);
    // Called for both sides of a node, this gives opposite directions, so the curve passes through
    // without a kink.
    case BezierTangent_t::Spline: return length * VectorNormalized(neighbor - otherNeighbor);
    case BezierTangent_t::Unweighted: return length * VectorNormalized(given);
    case BezierTangent_t::Weighted: return given;
    }
    // Numbers outside the enumeration get no tangent.
    return {};
}

void CBezierPath::SetNodes(std::span<const BezierPathNode_t> nodes, const float* distances) {
    // This empties the path first, so the nodes must not be a view of its own.
    Clear();
    m_Nodes.assign(nodes.begin(), nodes.end());
    // Given distances need one number for each node, in rising order, because Evaluate searches
    // them by halves. Segment lengths and total length stay empty and 0 in this case.
    if (distances)
        m_Distances.assign(distances, distances + nodes.size());
    else
        UpdateLengths();
}

bool CBezierPath::BuildFromPoints(std::span<const Vector> points, BezierTangent_t mode) {
    Clear();
    if (points.size() < 2) return false;
    // The other modes need a given tangent, and bare points have none.
    if (mode != BezierTangent_t::Spline) mode = BezierTangent_t::Linear;
    for (size_t i = 0; i < points.size(); ++i) {
        // At either end the point stands in for its missing neighbour. The tangent on that side
        // gets length 0, and Spline aims the other one straight at the only neighbour.
        const Vector &before = points[i > 0 ? i - 1 : 0], &next = points[std::min(i + 1, points.size() - 1)];
        m_Nodes.push_back({points[i],
                           ComputePathTangent(mode, next, points[i], before, {}),
                           ComputePathTangent(mode, before, points[i], next, {})});
    }
    UpdateLengths();
    return true;
}

void CBezierPath::UpdateLengths() {
    m_Distances.assign(m_Nodes.size(), 0.0f);
    m_SegmentLengths.clear();
    m_flTotalLength = 0;
    for (size_t i = 1; i < m_Nodes.size(); ++i) {
        // Measured to about 1 percent.
        m_SegmentLengths.push_back(MeasureCubicBezierLength(ControlPoints(&m_Nodes[i - 1]).data(), 1));
        m_flTotalLength += m_SegmentLengths.back();
        m_Distances[i] = m_flTotalLength;
    }
    // Segments of length 1 and 3 give 0, 1 and 4, and then 0, 0.25 and 1. Where all nodes are in
    // one place the distances stay 0 instead of being divided by 0.
    if (m_flTotalLength > 0)
        for (float& distance : m_Distances) distance /= m_flTotalLength;
}

bool CBezierPath::Evaluate(float t, Vector* position, Vector* direction) const {
    if (m_Nodes.size() < 2) return false;
    // The first segment that ends at t or later.
    const auto end = std::ranges::lower_bound(m_Distances.begin() + 1, m_Distances.end(), t);
    // Also turns away a t that is not a number, for which the search stops at the first segment.
    if (end == m_Distances.end() || !(t >= m_Distances[0])) return false;
    const float start = end[-1], span = *end - start;
    // With distances 0, 0.25 and 1, a t of 0.4 falls in the second segment at u = 0.15 / 0.75 =
    // 0.2. The share of the length serves as the curve's parameter, so it is at the nodes that the
    // two surely agree. A segment without length is taken at its beginning.
    const float u = span > 0 ? ClampFloat((t - start) / span, 0, 1) : 0;
    const std::array<Vector, 4> control = ControlPoints(&m_Nodes[end - m_Distances.begin() - 1]);
    if (position) *position = BezierPoint(control.data(), u);
    if (direction) *direction = VectorNormalized(BezierDerivative(control.data(), u));
    return true;
}

void TessellateBezierPath(std::span<const BezierPathNode_t> nodes, bool adaptive, float spacing,
                          CUtlVector<Vector>& points, CUtlVector<int>* nodeIndices) {
    constexpr float most = 1 << 20; // for a spacing that is tiny against the segment
    points.clear();
    if (nodeIndices) nodeIndices->clear();
    if (nodes.size() < 2) return;
    for (size_t i = 0; i + 1 < nodes.size(); ++i) {
        const std::array<Vector, 4> control = ControlPoints(&nodes[i]);
        int count;
        // When adaptive, the number of samples that the measuring took is the number of points.
        const float length = MeasureCubicBezierLength(control.data(), adaptive ? spacing : 1, &count);
        // Both ends count: length 100 at spacing 10 gives 10 points, and length 20 gives 2, raised
        // to 4.
        if (!adaptive) count = spacing > 0 ? int(ClampFloat(std::ceil(length / spacing), 4, most)) : 4;
        if (i > 0) points.pop_back(); // the segments share it
        // The index of the point just removed, which the new segment writes again as its first.
        // Two segments of 4 points give 7 in all, with the nodes at 0, 3 and 6.
        const int first = points.AddMultipleToTail(count);
        if (nodeIndices) nodeIndices->push_back(first);
        SampleCubicBezier(control.data(), &points[first], count);
    }
    if (nodeIndices) nodeIndices->push_back(points.Count() - 1);
}

// Carries one normal along the line, turning it at each bend by just the angle between the two
// directions. Both outputs need room for as many entries as there are points, and they stay
// untouched for fewer than 2.
void ComputePathFrames(const Vector& initialUp, std::span<const Vector> points, Vector* normals, Vector* tangents) {
    if (points.size() < 2) return;
    const size_t segments = points.size() - 1;
    for (size_t i = 0; i < segments; ++i) {
        // Where two points are in one place the direction stays; at the beginning it is the first that there is.
        size_t end = i + 1;
        while (i == 0 && end < segments && points[end] == points[0]) ++end;
        const Vector step = points[end] - points[i];
        const Vector tangent = tangents[i] = step == Vector() && i > 0 ? tangents[i - 1] : VectorNormalized(step);
        if (i == 0) {
            const Vector up = VectorNormalized(initialUp);
            normals[0] = up - tangent * DotProduct(up, tangent);
            // Nothing is left of an up direction that runs along the line, so another
            // perpendicular has to do.
            if (normals[0].Length() >= std::numeric_limits<float>::epsilon())
                VectorNormalize(normals[0]);
            else
                TangentFromNormal(tangent, normals[0]);
            continue;
        }
        const Vector& before = tangents[i - 1];
        // Rounding can push the cosine past 1, where acos has no answer.
        const float cosine = ClampFloat(DotProduct(before, tangent), -1, 1);
        Vector normal = normals[i - 1];
        // Below about 2.6 degrees, or close to a full reversal, the cross product is too short to
        // give a good axis; the normal is then only straightened below.
        if (std::abs(cosine) <= 0.999f) {
            const float angle = float(std::acos(double(cosine)) * 57.29577951308232);
            normal =
                QuaternionRotate(AxisAngleQuaternion(angle, VectorNormalized(CrossProduct(before, tangent))), normal);
        }
        // The two cross products take away the normal's part along the tangent and keep its side,
        // so errors do not add up along the line.
        const Vector side = VectorNormalized(CrossProduct(normal, tangent));
        normals[i] = VectorNormalized(CrossProduct(tangent, side));
    }
    // No segment begins at the last point, so it takes over the values of the one before.
    tangents[segments] = tangents[segments - 1];
    normals[segments] = normals[segments - 1];
}

CUtlString SaveBezierPathNodesText(std::span<const BezierPathNode_t> nodes) {
    KeyValues3 value;
    value.SetToEmptyArray();
    value.SetArrayElementCount(int(nodes.size()));
    for (size_t i = 0; i < nodes.size(); ++i) {
        // Bound by position, so the order of the members of BezierPathNode_t decides the order of
        // the numbers in the text.
        const auto& [p, in, out] = nodes[i];
        const float numbers[] = {p.x, p.y, p.z, in.x, in.y, in.z, out.x, out.y, out.z};
        value.GetArrayElement(int(i))->SetFloatArray(numbers);
    }
    std::string text;
    SaveKV3Text_NoHeader(value, nullptr, &text);
    return text;
}
