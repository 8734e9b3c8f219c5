/*
 * Tells whether boxes, triangles, spheres and points meet. Turned boxes are compared through
 * BoxPair, which looks for a direction along which their shadows do not overlap; finding none
 * means that they meet. IsOBBIntersectingOBB asks ComputeSeparatingPlane, which moves each origin
 * to its box's centre and passes on to ComputeSeparatingAxis, while OrientedBoxesIntersect fills a
 * BoxPair straight from quaternions. The sphere test relies on the closest point of the box
 * instead.
 */
#include "mathlib/boxes.h"

#include "mathlib/clamp.h"
#include "mathlib/quaternion_math.h"

namespace {

// |v·e| summed over the axes of a box: how far the box reaches along v.
float Reach(const Vector& v, const Vector& extents) {
    return std::abs(v.x) * extents.x + std::abs(v.y) * extents.y + std::abs(v.z) * extents.z;
}

// Two boxes, seen from the centre and along the axes of the first.
struct BoxPair {
    // Half sizes, measured from the centre of each box.
    Vector extents1, extents2;
    Vector center2;
    Vector axes2[3];

    bool IsSeparatedAlong(const Vector& direction, float tolerance) const {
        const Vector inBox2{
            DotProduct(direction, axes2[0]), DotProduct(direction, axes2[1]), DotProduct(direction, axes2[2])};
        // For half sizes of 1 and centres 2 apart along x, 2 > 2 fails, so touching boxes are not
        // apart; a tolerance of 0.1 makes them so. The direction need not have length 1, but the
        // tolerance does not shrink with it and weighs more for a short one.
        return std::abs(DotProduct(center2, direction)) + tolerance >
               Reach(direction, extents1) + Reach(inBox2, extents2);
    }

    // Boxes that are apart are apart along an axis of either, or along one perpendicular to an axis of each. Returns
    // 0 to 2 for box 1's axes, 3 to 5 for box 2's, 6 + 3i + j for axis i of box 1 with j of box 2, or -1. Pairs of axes
    // whose cosine reaches `parallel` have no perpendicular worth trying.
    int FindSeparatingAxis(float tolerance, float parallel) const {
        const Vector axes1[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        for (int i = 0; i < 3; ++i)
            if (IsSeparatedAlong(axes1[i], tolerance)) return i;
        for (int i = 0; i < 3; ++i)
            if (IsSeparatedAlong(axes2[i], tolerance)) return 3 + i;
        for (int i = 0; i < 9; ++i) {
            // Component i / 3 is the cosine between the two axes, as box 1's are the unit vectors.
            // The cross product of parallel axes is zero, and there any positive tolerance would
            // pass for a gap.
            if (std::abs(axes2[i % 3][i / 3]) >= parallel) continue;
            if (IsSeparatedAlong(CrossProduct(axes1[i / 3], axes2[i % 3]), tolerance)) return 6 + i;
        }
        return -1;
    }
};

} // namespace

bool IsBoxIntersectingBox(const Vector& mins1, const Vector& maxs1, const Vector& mins2, const Vector& maxs2) {
    // Touching counts here, unlike in AABB_t::IntersectsBox.
    for (int i = 0; i < 3; ++i)
        if (!(maxs2[i] >= mins1[i] && mins2[i] <= maxs1[i])) return false;
    return true;
}

void ScaleOrMirrorBox(AABB_t& box, const Vector& scales) {
    box.Scale(scales);
    // A negative factor turns the bounds around on its axis: 1 to 2 times -1 is -1 to -2, swapped
    // to -2 to -1. An empty box stays inside out this way instead of becoming a huge one.
    for (int axis = 0; axis < 3; ++axis)
        if (scales[axis] < 0) std::swap(box.m_vMinBounds[axis], box.m_vMaxBounds[axis]);
}

// Tries 13 directions: the box's axes, their cross products with the triangle's edges, and the
// triangle's normal. The first with a gap settles it. The tolerance enlarges the box, so it
// favours a hit, while in BoxPair it favours a gap.
bool TriangleIntersectsAABB(const Vector& boxCenter, const Vector& boxExtents, const Vector& a, const Vector& b,
                            const Vector& c, float tolerance) {
    const Vector corners[] = {a - boxCenter, b - boxCenter, c - boxCenter};
    auto separated = [&](const Vector& axis) {
        const float p[] = {DotProduct(corners[0], axis), DotProduct(corners[1], axis), DotProduct(corners[2], axis)};
        const float reach = Reach(axis, boxExtents) + tolerance;
        // All three corners lie beyond the same side of the box.
        return std::min({p[0], p[1], p[2]}) > reach || std::max({p[0], p[1], p[2]}) < -reach;
    };

    const Vector boxAxes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (const Vector& axis : boxAxes)
        if (separated(axis)) return false;

    Vector edges[] = {b - a, c - b, a - c};
    for (Vector& edge : edges) {
        VectorNormalize(edge);
        // An edge parallel to the axis gives a zero vector, which shows no gap unless the
        // tolerance is negative.
        for (const Vector& axis : boxAxes)
            if (separated(CrossProduct(edge, axis))) return false;
    }
    return !separated(VectorNormalized(CrossProduct(edges[0], edges[2])));
}

Vector OrientedBoxClosestPoint(const OrientedBox_t& box, const Vector& point) {
    const Vector axes[] = {
        QuaternionForward(box.orientation), QuaternionLeft(box.orientation), QuaternionUp(box.orientation)};
    const Vector d = point - box.center;
    Vector closest = box.center;
    // Each coordinate is limited on its own: with a half size of 2, a point 5 along an axis ends
    // at 2, and one at 1 keeps its 1.
    for (int i = 0; i < 3; ++i)
        closest += axes[i] * ClampFloat(DotProduct(d, axes[i]), -box.halfExtents[i], box.halfExtents[i]);
    return closest;
}

bool OrientedBoxIntersectsSphere(const OrientedBox_t& box, const Vector& center, float radius) {
    return (OrientedBoxClosestPoint(box, center) - center).LengthSqr() <= radius * radius;
}

bool OrientedBoxesIntersect(const OrientedBox_t& a, const OrientedBox_t& b) {
    // Box b takes the part of the first box, so a is brought into its space. The conjugate undoes
    // a rotation only for a quaternion of length 1.
    const Quaternion toB = Conjugate(b.orientation), rotation = QuaternionMultiply(toB, a.orientation);
    const BoxPair pair{b.halfExtents,
                       a.halfExtents,
                       QuaternionRotate(toB, a.center - b.center),
                       {QuaternionForward(rotation), QuaternionLeft(rotation), QuaternionUp(rotation)}};
    // With tolerance 0 a zero direction gives 0 > 0 and shows no gap, so no pair of axes is left
    // out.
    return pair.FindSeparatingAxis(0, INFINITY) < 0;
}

bool IsPointInBox(const Vector& point, const Vector& origin, const QAngle& angles, const Vector& mins,
                  const Vector& maxs) {
    matrix3x4_t boxToWorld;
    AngleMatrixWithPosition(angles, origin, boxToWorld);
    // In the box's own space the test is one of plain ranges, with the sides included.
    const Vector local = boxToWorld.InverseTransformVector(point);
    for (int i = 0; i < 3; ++i)
        if (!(mins[i] <= local[i] && local[i] <= maxs[i])) return false;
    return true;
}

// Both matrices must have their origin at the centre of the box and must not scale. The axis is in
// world space; it may point either way, and it stays unchanged when false is returned.
bool ComputeSeparatingAxis(const matrix3x4_t& worldToBox1, const matrix3x4_t& box2ToWorld, const Vector& halfExtents1,
                           const Vector& halfExtents2, float tolerance, Vector& axis) {
    matrix3x4_t box2ToBox1;
    ConcatTransforms(worldToBox1, box2ToWorld, box2ToBox1);
    const BoxPair pair{halfExtents1,
                       halfExtents2,
                       box2ToBox1.Position(),
                       {box2ToBox1.Column(0), box2ToBox1.Column(1), box2ToBox1.Column(2)}};
    const int found = pair.FindSeparatingAxis(tolerance, 0.999f);
    if (found < 0) return false;

    // The inverse of a rotation is its transpose, so the rows of worldToBox1 are box 1's axes in
    // the world.
    auto axis1 = [&](int i) { return Vector{worldToBox1[i][0], worldToBox1[i][1], worldToBox1[i][2]}; };
    // Undoes the numbering of FindSeparatingAxis: 10 is 6 + 4, so axis 1 of box 1 with axis 1 of
    // box 2. A cross product is left at its own length, below 1 unless the axes are perpendicular.
    if (found < 3)
        axis = axis1(found);
    else if (found < 6)
        axis = box2ToWorld.Column(found - 3);
    else
        axis = CrossProduct(axis1((found - 6) / 3), box2ToWorld.Column((found - 6) % 3));
    return true;
}

bool ComputeSeparatingPlane(const Vector& origin1, const QAngle& angles1, const Vector& mins1, const Vector& maxs1,
                            const Vector& origin2, const QAngle& angles2, const Vector& mins2, const Vector& maxs2,
                            float tolerance, Vector& axis) {
    auto centered = [](const Vector& origin, const QAngle& angles, const Vector& mins, const Vector& maxs) {
        matrix3x4_t matrix;
        AngleMatrixWithPosition(angles, origin, matrix);
        // BoxPair reaches equally far to both sides, so the origin has to sit in the middle: a box
        // from 0 to 4 becomes one around 2 with a half size of 2.
        matrix.SetColumn(3, matrix.TransformVector((mins + maxs) * 0.5f));
        return matrix;
    };
    matrix3x4_t worldToBox1;
    MatrixInvertRigid(centered(origin1, angles1, mins1, maxs1), worldToBox1);
    return ComputeSeparatingAxis(worldToBox1,
                                 centered(origin2, angles2, mins2, maxs2),
                                 (maxs1 - mins1) * 0.5f,
                                 (maxs2 - mins2) * 0.5f,
                                 tolerance,
                                 axis);
}

bool IsOBBIntersectingOBB(const Vector& origin1, const QAngle& angles1, const Vector& mins1, const Vector& maxs1,
                          const Vector& origin2, const QAngle& angles2, const Vector& mins2, const Vector& maxs2,
                          float tolerance) {
    Vector axis;
    // A positive tolerance lets boxes that touch or barely overlap pass as apart.
    return !ComputeSeparatingPlane(origin1, angles1, mins1, maxs1, origin2, angles2, mins2, maxs2, tolerance, axis);
}
