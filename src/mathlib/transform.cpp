/*
 * Composes, inverts, blends and compares transforms made of a position, one scale and a rotation.
 * The core math is written once over a component type, so the same formulas run on one transform
 * with float or on four at once with Float4. For arrays, ForEachPair loads elements into poses,
 * applies a function to each pair and stores the result; single transforms use the same templates
 * or the quaternion helpers directly.
 */
#include "mathlib/transform.h"

#include "mathlib/compare.h"
#include "mathlib/lanes.h"
#include "morv0/mathfn.h"

#include <limits>

namespace {

// Replaces a divisor of zero in InvertCTransform, so that the result is large but finite.
constexpr float kEpsilon = std::numeric_limits<float>::epsilon();

template <class T> struct Vector3 { T x, y, z; };

template <class T> struct Rotation { T x, y, z, w; };

// One transform, or one component of four transforms in each member.
template <class T> struct Pose {
    Vector3<T> position;
    T scale;
    Rotation<T> rotation;
};

Pose<float> Load1(const CTransform* t) {
    const Quaternion& q = t->orientation;
    return {{t->position.x, t->position.y, t->position.z}, t->scale, {q.x, q.y, q.z, q.w}};
}

void Store1(CTransform* t, const Pose<float>& p) {
    t->position = {p.position.x, p.position.y, p.position.z};
    t->scale = p.scale;
    t->orientation = {p.rotation.x, p.rotation.y, p.rotation.z, p.rotation.w};
}

// Reads t[0] to t[3]. A CTransform is two groups of four floats, position with scale and then
// orientation, and its 16-byte alignment is what _mm_load_ps requires.
[[gnu::always_inline]] inline Pose<Float4> Load4(const CTransform* t) {
    auto position = [t](int i) { return _mm_load_ps(&t[i].position.x); };
    auto rotation = [t](int i) { return _mm_load_ps(&t[i].orientation.x); };
    // Until the transposes, each member holds a row of one transform: pose.position.x has x, y, z
    // and scale of t[0]. Afterwards it has the x of all four.
    Pose<Float4> pose{
        {position(0), position(1), position(2)}, position(3), {rotation(0), rotation(1), rotation(2), rotation(3)}};
    Transpose(pose.position.x, pose.position.y, pose.position.z, pose.scale);
    Transpose(pose.rotation.x, pose.rotation.y, pose.rotation.z, pose.rotation.w);
    return pose;
}

// Takes the pose by value because it transposes it in place. Transposing twice restores the rows,
// so this undoes Load4.
[[gnu::always_inline]] inline void Store4(CTransform* t, Pose<Float4> pose) {
    Transpose(pose.position.x, pose.position.y, pose.position.z, pose.scale);
    Transpose(pose.rotation.x, pose.rotation.y, pose.rotation.z, pose.rotation.w);
    auto store = [t](int i, Float4 position, Float4 rotation) {
        _mm_store_ps(&t[i].position.x, position);
        _mm_store_ps(&t[i].orientation.x, rotation);
    };
    store(0, pose.position.x, pose.rotation.x);
    store(1, pose.position.y, pose.rotation.y);
    store(2, pose.position.z, pose.rotation.z);
    store(3, pose.scale, pose.rotation.w);
}

// out[i] = function(a[i], b[i]), four at a time and then the rest. Elements are read before they are written.
template <class Function>
void ForEachPair(CTransform* out, const CTransform* a, const CTransform* b, int64_t count, Function function) {
    // A count of 10 takes two rounds of four, then elements 8 and 9 singly. The 64-bit index keeps
    // i + 4 from wrapping for any 32-bit count.
    int64_t i = 0;
    // Both loads come before the store, so out may equal a or b. An out that starts a few elements
    // after an input would overwrite elements not yet read.
    for (; i + 4 <= count; i += 4) Store4(out + i, function(Load4(a + i), Load4(b + i)));
    for (; i < count; ++i) Store1(out + i, function(Load1(a + i), Load1(b + i)));
}

template <class T> T Dot(const Rotation<T>& p, const Rotation<T>& q) {
    return p.x * q.x + p.y * q.y + p.z * q.z + p.w * q.w;
}

// A rotation of length 0 becomes the identity (0, 0, 0, 1). With Float4 the choice is made lane by
// lane, and the infinity from 1 / 0 in such a lane is dropped.
template <class T> Rotation<T> Normalized(const Rotation<T>& q) {
    const T length = SquareRoot(Dot(q, q));
    const auto none = length == 0.0f;
    const T scale = none ? Splat<T>(0) : 1.0f / length;
    return {q.x * scale, q.y * scale, q.z * scale, none ? Splat<T>(1) : q.w * scale};
}

template <class T> Vector3<T> Cross(const Rotation<T>& q, const Vector3<T>& v) {
    return {q.y * v.z - q.z * v.y, q.z * v.x - q.x * v.z, q.x * v.y - q.y * v.x};
}

// Computes v + w·t + q × t with t = 2(q × v), which equals the full quaternion product only if q
// has length 1. For q = (0, 0, 0.7071, 0.7071) and v = (1, 0, 0), t is (0, 1.4142, 0) and the
// result (0, 1, 0).
template <class T> Vector3<T> Rotate(const Rotation<T>& q, const Vector3<T>& v) {
    const Vector3<T> u = Cross(q, v), t{u.x + u.x, u.y + u.y, u.z + u.z}, c = Cross(q, t);
    return {v.x + q.w * t.x + c.x, v.y + q.w * t.y + c.y, v.z + q.w * t.z + c.z};
}

// The position of b is turned and scaled by a before a's position is added. With a at (10, 0, 0),
// scale 2 and no turn, and b at (1, 0, 0), scale 3, the result is at (12, 0, 0) with scale 6.
template <class T> Pose<T> Concat(const Pose<T>& a, const Pose<T>& b) {
    const Vector3<T> moved = Rotate(a.rotation, b.position);
    const Rotation<T>&p = a.rotation, &q = b.rotation;
    // The nearer of q and -q; the product only changes its sign.
    const T sign = Dot(p, q) < 0.0f ? Splat<T>(-1) : Splat<T>(1);
    // The order of the factors matters: this product turns by q first and by p after it.
    const Rotation<T> product{p.w * q.x + p.x * q.w + p.y * q.z - p.z * q.y,
                              p.w * q.y - p.x * q.z + p.y * q.w + p.z * q.x,
                              p.w * q.z + p.x * q.y - p.y * q.x + p.z * q.w,
                              p.w * q.w - p.x * q.x - p.y * q.y - p.z * q.z};
    return {{a.position.x + a.scale * moved.x, a.position.y + a.scale * moved.y, a.position.z + a.scale * moved.z},
            a.scale * b.scale,
            Normalized<T>({sign * product.x, sign * product.y, sign * product.z, sign * product.w})};
}

// A linear blend of two rotations turns fastest in the middle. The weight is bent by polynomials in the cosine between
// them, fitted so that the turn becomes even.
struct EvenBlend {
    float t;

    template <class T> Pose<T> operator()(const Pose<T>& a, const Pose<T>& b) const {
        // `ends` is zero at t = 0, 0.5 and 1, so the correction vanishes there and the weight is
        // exactly t.
        const float middle = (t - 0.5f) * (t - 0.5f), ends = (t - 0.5f) * t * (t - 1.0f);
        const Rotation<T>&p = a.rotation, &q = b.rotation;
        const T dot = Dot(p, q);
        // When the dot product is not positive, b's weight is negated below, so that the blend
        // takes the shorter way round.
        const auto sameSide = dot > 0.0f;
        const T x = sameSide ? dot : -dot;
        const T k = ((3.55645f - 1.43519f * x) * x - 3.2452f) * x + 1.0904f;
        const T c = (0.215638f * x - 1.06021f) * x + 0.848013f;
        // At t = 0.25 a dot product of 0 gives a weight of about 0.293, which after normalizing
        // lies a quarter of the way along the turn. At a dot product of 1 the weight stays close
        // to 0.25.
        const T weight = t + ends * (k * middle + c);
        const T weightA = 1.0f - weight, weightB = sameSide ? weight : -weight;
        // Position and scale follow t itself; only the rotation uses the bent weight.
        auto lerp = [this](T from, T to) { return from + t * (to - from); };
        return {{lerp(a.position.x, b.position.x), lerp(a.position.y, b.position.y), lerp(a.position.z, b.position.z)},
                lerp(a.scale, b.scale),
                Normalized<T>({weightB * q.x + weightA * p.x,
                               weightB * q.y + weightA * p.y,
                               weightB * q.z + weightA * p.z,
                               weightB * q.w + weightA * p.w})};
    }
};

} // namespace

CTransform ConcatCTransforms(const CTransform& a, const CTransform& b) {
    CTransform out;
    Store1(&out, Concat(Load1(&a), Load1(&b)));
    return out;
}

void ConcatCTransformArrays(CTransform* out, const CTransform* a, const CTransform* b, uint32_t count) {
    // The lambda is generic because ForEachPair calls it with both Pose<Float4> and Pose<float>.
    ForEachPair(out, a, b, count, [](const auto& x, const auto& y) { return Concat(x, y); });
}

// Undoes the position, then the turn and the scale. A transform at (4, 0, 0) with scale 2 and no
// turn gives (-2, 0, 0) with scale 0.5.
CTransform InvertCTransform(const CTransform& t) {
    // Negating x, y and z reverses a rotation of length 1; the division below allows for other
    // lengths.
    Quaternion inverse{-t.orientation.x, -t.orientation.y, -t.orientation.z, t.orientation.w};
    const float length = std::sqrt(inverse.XYZ().LengthSqr() + inverse.w * inverse.w);
    const float divisor = length == 0 ? kEpsilon : length;
    for (int i = 0; i < 4; ++i) inverse[i] /= divisor;
    const float scale = 1.0f / (t.scale == 0 ? kEpsilon : t.scale);
    return {-scale * QuaternionRotate(inverse, t.position), scale, inverse};
}

void CTransformFromAxes(CTransform& out, const Vector& xAxis, const Vector& yAxis, const Vector& zAxis,
                        const Vector& origin) {
    matrix3x4_t matrix;
    MatrixInitialize(matrix, origin, xAxis, yAxis, zAxis);
    Vector scale;
    MatrixDecomposeQuaternion(matrix, out.orientation, out.position, scale);
    out.scale = std::max({scale.x, scale.y, scale.z});
}

void CTransformFromAxisAngle(CTransform& out, const Vector& axis, float angleDegrees) {
    float sine, cosine;
    // A quaternion holds the sine and cosine of half the angle: 90 degrees about Z gives (0, 0,
    // 0.7071, 0.7071).
    K_sincosf(angleDegrees * kDegreesToHalfRadians, &sine, &cosine);
    out = {{}, 1, {axis.x * sine, axis.y * sine, axis.z * sine, cosine}};
}

void CTransformPlane(Vector4D& out, const CTransform& transform, const Vector4D& plane) {
    const Vector n = QuaternionRotate(transform.orientation, plane.XYZ());
    // For a normal of length 1, w grows by the movement along the turned normal. The plane (0, 0,
    // 1, 5) moved by (1, 2, 3) without a turn becomes (0, 0, 1, 8).
    out = {n.x, n.y, n.z, plane.w * n.LengthSqr() + DotProduct(n, transform.position)};
}

bool CTransformsAlmostEqual(const CTransform& a, const CTransform& b, float positionTolerance,
                            float rotationTolerance) {
    // Each axis is tested alone, and a difference of exactly the tolerance still passes.
    for (int i = 0; i < 3; ++i)
        if (std::abs(a.position[i] - b.position[i]) > positionTolerance) return false;
    if (std::abs(a.scale - b.scale) > positionTolerance) return false;

    auto equal = [&](const Quaternion& p, const Quaternion& q) {
        for (int i = 0; i < 4; ++i)
            if (!AlmostEqualRelative(p[i], q[i], rotationTolerance)) return false;
        return true;
    };
    // One sign has to fit all four components; mixed signs would be a different rotation.
    return equal(a.orientation, b.orientation) || equal(a.orientation, -b.orientation);
}

void CTransformNlerp(CTransform& out, const CTransform& a, const CTransform& b, float t) {
    // The whole value is built before it is assigned, so out may be a or b.
    out = {VectorLerp(a.position, b.position, t),
           a.scale + t * (b.scale - a.scale),
           QuaternionNlerp(a.orientation, b.orientation, t)};
}

void CTransformSlerpApprox(CTransform& out, const CTransform& a, const CTransform& b, float t) {
    // A count of 1 goes straight to the scalar loop of ForEachPair, with the same formulas as the
    // arrays.
    CTransformSlerpApproxArray(&out, &a, &b, 1, t);
}

void CTransformSlerpApproxArray(CTransform* out, const CTransform* a, const CTransform* b, int32_t count, float t) {
    ForEachPair(out, a, b, count, EvenBlend{t});
}

void CTransformSlerpApproxArrayInPlace(CTransform* a, const CTransform* b, int32_t count, float t) {
    ForEachPair(a, a, b, count, EvenBlend{t});
}
