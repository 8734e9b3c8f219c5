/*
 * Answers questions about points, lines, segments, boxes and triangles, and builds directions
 * perpendicular to a given one. The functions for lines and segments share templates that find a
 * parameter t, 0 at a and 1 at b, and limit it to that range for segments. Many of the direction
 * functions end in VectorNormalize, whose treatment of zero vectors therefore shapes their
 * results. Nothing is kept between calls; only RandomUnitVector changes something outside, the
 * caller's stream.
 */
#include "mathlib/geometry.h"

#include "mathlib/clamp.h"
#include "morv0/random.h"

#include <limits>

// Returns the length before scaling. Zero and NaN give a zero vector and 0, so a caller can tell
// that there is no direction.
float VectorNormalize(Vector& v) {
    const float length = v.Length();
    // Within these bounds the squares, up to about 1e34 and down to 1e-34, stay clear of the
    // limits of a float.
    if (length >= 1e-17f && length <= 1e17f) {
        v *= 1.0f / length;
        return length;
    }
    if (length == 0 || std::isnan(length)) {
        v = {};
        return 0;
    }
    // The squares of very small and very large components fit a double only.
    const double x = v.x, y = v.y, z = v.z;
    const double exact = std::sqrt(x * x + y * y + z * z);
    v = {float(x / exact), float(y / exact), float(z / exact)};
    // The length can exceed a float although each component fits: {3e38, 3e38, 0} is about 4.2e38
    // long.
    return float(std::min(exact, double(std::numeric_limits<float>::max())));
}

namespace {

template <class V> float LineParameter(const V& p, const V& a, const V& b) {
    const V d = b - a;
    const float lengthSqr = d.LengthSqr();
    // Projects p onto the line: from 0 to 10 on the x axis, x = 4 gives 40 / 100 = 0.4. Ends
    // closer than about 0.003 count as one point, and t is 0.
    return lengthSqr >= 1e-5f ? DotProduct(p - a, d) / lengthSqr : 0.0f;
}

template <class V> V PointOnLine(const V& a, const V& b, float t, float* used) {
    if (used) *used = t;
    return a + t * (b - a);
}

template <class V> V OnLine(const V& p, const V& a, const V& b, float* t) {
    return PointOnLine(a, b, LineParameter(p, a, b), t);
}

template <class V> V OnSegment(const V& p, const V& a, const V& b, float* t) {
    // A projection beyond an end is moved to that end, and the caller's t is the limited one.
    return PointOnLine(a, b, ClampFloat(LineParameter(p, a, b), 0, 1), t);
}

} // namespace

void ClosestPointOnLine(const Vector& p, const Vector& a, const Vector& b, Vector& closest, float* t) {
    closest = OnLine(p, a, b, t);
}

void ClosestPointOnSegment(const Vector& p, const Vector& a, const Vector& b, Vector& closest, float* t) {
    closest = OnSegment(p, a, b, t);
}

void ClosestPointOnSegment2D(const Vector2D& p, const Vector2D& a, const Vector2D& b, Vector2D& closest, float* t) {
    closest = OnSegment(p, a, b, t);
}

float DistanceSqrToLine(const Vector& p, const Vector& a, const Vector& b, float* t) {
    return (p - OnLine(p, a, b, t)).LengthSqr();
}

float DistanceToLine2D(const Vector2D& p, const Vector2D& a, const Vector2D& b, float* t) {
    return (p - OnLine(p, a, b, t)).Length();
}

float DistanceToSegment(const Vector& p, const Vector& a, const Vector& b, float* t) {
    return (p - OnSegment(p, a, b, t)).Length();
}

Vector NearestPointOnSegment(const Vector& a, const Vector& b, const Vector& p) {
    const Vector d = b - a;
    const float along = DotProduct(p - a, d), lengthSqr = d.LengthSqr();
    // Coincident ends give 0 and return here. Below, `along` is positive and no larger than
    // lengthSqr, so the divisor can't be 0.
    if (!(along > 0)) return a;
    return along > lengthSqr ? b : a + (along / lengthSqr) * d;
}

// Minimises the distance over s on A and t on B. Segments without noticeable length are treated as
// points and keep the parameter 0.
SegmentClosestPoints_t ClosestPointsBetweenSegments(const Vector& a0, const Vector& a1, const Vector& b0,
                                                    const Vector& b1) {
    constexpr float tiny = 1.1754944e-35f;
    const Vector d1 = a1 - a0, d2 = b1 - b0, r = a0 - b0;
    const float a = d1.LengthSqr(), e = d2.LengthSqr(), f = DotProduct(d2, r), c = DotProduct(d1, r);
    float s = 0, t = 0;
    if (a < tiny) {
        if (e >= tiny) t = ClampFloat(f / e, 0, 1);
    } else if (e < tiny) {
        s = ClampFloat(-c / a, 0, 1);
    } else {
        const float b = DotProduct(d1, d2), denominator = a * e - b * b;
        // The denominator is the squared length of the cross product of d1 and d2, near 0 for
        // parallel segments. Those have no single answer, so s stays 0 and t is found from there.
        if (denominator * denominator >= tiny) s = ClampFloat((b * f - c * e) / denominator, 0, 1);
        // The point of B nearest to that of A; beyond an end, the end decides, and A follows.
        t = (b * s + f) / e;
        // Take A from 0 to 10 on x, and B from (12, 1, 0) to (12, 5, 0): s = 1.2 is cut to 1, t =
        // -0.25 becomes 0, and s, computed anew as 120 / 100, is cut to 1 again.
        if (!(t >= 0)) {
            t = 0;
            s = ClampFloat(-c / a, 0, 1);
        } else if (t > 1) {
            t = 1;
            s = ClampFloat((b - c) / a, 0, 1);
        }
    }
    return {a0 + s * d1, s, b0 + t * d2, t};
}

float DistanceSqrToAABB(const Vector& mins, const Vector& maxs, const Vector& p) {
    // On each axis at most one of the two differences is positive, and inside the box neither is.
    // With x from 0 to 10, a point at 13 contributes 9.
    return (VectorMax(mins - p, {}) + VectorMax(p - maxs, {})).LengthSqr();
}

void BoxCorners(const Vector& mins, const Vector& maxs, Vector corners[8]) {
    // Bit 2 of the index selects x, bit 1 y and bit 0 z, so corner 5 is {maxs.x, mins.y, maxs.z}.
    for (int i = 0; i < 8; ++i)
        corners[i] = {(i & 4 ? maxs : mins).x, (i & 2 ? maxs : mins).y, (i & 1 ? maxs : mins).z};
}

// Ericson, "Real-Time Collision Detection", 5.1.5: find the corner, edge or face whose region holds p.
Vector ClosestPointOnTriangle(const Vector& p, const Vector& a, const Vector& b, const Vector& c) {
    const Vector ab = b - a, ac = c - a;
    const float d1 = DotProduct(ab, p - a), d2 = DotProduct(ac, p - a);
    if (d1 <= 0 && d2 <= 0) return a;
    const float d3 = DotProduct(ab, p - b), d4 = DotProduct(ac, p - b);
    if (d3 >= 0 && d4 <= d3) return b;
    const float vc = d1 * d4 - d3 * d2;
    // d1 - d3 is the squared length of ab, so the last condition prevents 0 / 0 when a and b
    // coincide.
    if (vc <= 0 && d1 >= 0 && d3 <= 0 && d1 != d3) return a + (d1 / (d1 - d3)) * ab;
    const float d5 = DotProduct(ab, p - c), d6 = DotProduct(ac, p - c);
    if (d6 >= 0 && d5 <= d6) return c;
    const float vb = d5 * d2 - d1 * d6;
    if (vb <= 0 && d2 >= 0 && d6 <= 0) return a + (d2 / (d2 - d6)) * ac;
    const float va = d3 * d6 - d5 * d4;
    if (va <= 0 && d4 - d3 >= 0 && d5 - d6 >= 0) return b + ((d4 - d3) / ((d4 - d3) + (d5 - d6))) * (c - b);
    // No corner or edge was nearest, so p lies above the face. va, vb and vc are the weights of a,
    // b and c before they are scaled to add up to 1.
    const float scale = 1.0f / (va + vb + vc);
    return a + (vb * scale) * ab + (vc * scale) * ac;
}

float TriangleArea(const Vector& a, const Vector& b, const Vector& c) {
    return 0.5f * CrossProduct(b - a, c - a).Length();
}

bool BarycentricCoordinates(const Vector& a, const Vector& b, const Vector& c, const Vector& p, float& u, float& v,
                            float& w) {
    const float area = TriangleArea(a, b, c);
    // A triangle without area makes all weights 0, whose sum fails the test below.
    const float scale = area != 0 ? 1.0f / area : 0.0f;
    // Each weight belongs to the corner missing from its triangle: u to a, v to b, w to c. A point
    // off the plane fails as well, since its areas are too large.
    u = TriangleArea(p, b, c) * scale;
    v = TriangleArea(p, a, c) * scale;
    w = TriangleArea(p, a, b) * scale;
    // Outside the triangle the areas, which have no sign, add up to more than the whole.
    return std::abs(1.0f - (u + v + w)) < 0.001f;
}

// Finds the directions in which the first and second texture coordinates grow. For each axis,
// position and both coordinates span a plane, whose normal gives the two slopes.
void TriangleTangentSpace(const Vector& p0, const Vector& p1, const Vector& p2, const Vector2D& t0, const Vector2D& t1,
                          const Vector2D& t2, Vector& sDir, Vector& tDir) {
    Vector s, t;
    for (int i = 0; i < 3; ++i) {
        const Vector edge1{p1[i] - p0[i], t1.x - t0.x, t1.y - t0.y};
        const Vector edge2{p2[i] - p0[i], t2.x - t0.x, t2.y - t0.y};
        const Vector cross = CrossProduct(edge1, edge2);
        // cross.x depends on texture coordinates alone, so it is the same for all three axes: a
        // triangle without area in the texture skips all of them.
        if (!(std::abs(cross.x) > 1e-12f)) continue;
        s[i] = -cross.y / cross.x;
        t[i] = -cross.z / cross.x;
    }
    VectorNormalize(s);
    VectorNormalize(t);
    sDir = s;
    tDir = t;
}

void VectorPerpendicularBasis(Vector& forward, Vector& tangent, Vector& bitangent) {
    VectorNormalize(forward);
    // The helper axis must not be parallel to forward, or the cross product vanishes. A forward of
    // {0, 0, 1} gives the tangent {1, 0, 0} and the bitangent {0, 1, 0}.
    const Vector side = std::abs(forward.x) > 0.999f ? Vector{0, 1, 0} : Vector{1, 0, 0};
    bitangent = CrossProduct(forward, side);
    tangent = CrossProduct(bitangent, forward);
    VectorNormalize(tangent);
    VectorNormalize(bitangent);
}

// Duff et al., "Building an Orthonormal Basis, Revisited", 2017.
void BasisFromUnitNormal(const Vector& n, Vector& b1, Vector& b2) {
    // Taking the sign of n.z keeps sign + n.z at least 1 away from 0; with a fixed 1, n.z = -1
    // would divide by zero. n must have length 1.
    const float sign = n.z >= 0 ? 1.0f : -1.0f;
    const float a = -1.0f / (sign + n.z);
    const float b = n.x * n.y * a;
    // Held back until b2 is computed, so that b1 may be the same object as n.
    const Vector first{1.0f + sign * n.x * n.x * a, sign * b, -sign * n.x};
    b2 = {b, sign + n.y * n.y * a, -n.y};
    b1 = first;
}

void TangentFromNormal(const Vector& n, Vector& tangent) {
    // Without the term in n.y a normal along y would give a zero vector; with it, {0, 1, 0} gives
    // {1, 0, 0}. The term also tilts t out of the perpendicular plane, hence the subtraction
    // below.
    Vector t{n.z + (1.0f - n.z) * n.y * n.y, 0, -n.x};
    VectorNormalize(t);
    t -= n * DotProduct(t, n);
    VectorNormalize(t);
    tangent = t;
}

// An even height z and an even angle spread the points evenly over the sphere. The angle is drawn
// before the height; swapping the draws would give other vectors for the same stream.
Vector RandomUnitVector(CUniformRandomStreamImpl& stream) {
    const float turn = stream.RandomFloat(0, 1) * 6.28318548f * 0.318309873f; // in half turns, 0 to 2
    const float z = 2.0f * stream.RandomFloat(0, 1) - 1.0f;
    const float radius = std::sqrt(1.0f - z * z);

    // A parabola in place of the sine, as everywhere where directions are drawn by the million.
    const float r = turn - 2.0f * std::floor(turn * 0.5f);
    const float f = r >= 1.0f ? r - 1.0f : r;
    const float parabola = 4.0f * f * (1.0f - f);
    // Bends the parabola towards the sine: for 30 degrees f is 1/6, the parabola 0.556 and the arc
    // 0.5.
    const float arc = parabola + 0.225f * (parabola * parabola - parabola);
    const float sine = r >= 1.0f ? -arc : arc;
    // Derived from the approximate sine, so that the squares of both still add up to 1 and the
    // vector keeps its length. The root has no sign; between a quarter and three quarters of a
    // turn the cosine is negative.
    const float cosine = std::sqrt(1.0f - sine * sine);
    return {(r >= 0.5f && r <= 1.5f ? -cosine : cosine) * radius, sine * radius, z};
}
