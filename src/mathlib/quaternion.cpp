/*
 * Converts rotations between quaternions, matrices, angles and axes, and blends, scales, averages
 * and measures them. Matrices are the hub for several conversions: axes become a matrix before
 * they become a quaternion, and angles are read from a matrix. Since q and -q are the same
 * rotation, blends and averages must settle the sign before they add components. Functions that
 * take a sine or cosine back to an angle limit it first, because rounding can carry it past 1.
 */
#include "mathlib/quaternion.h"

#include "mathlib/clamp.h"
#include "mathlib/quaternion_math.h"
#include "morv0/mathfn.h"

#include <limits>

Vector QuaternionForward(const Quaternion& q) { return QuaternionRotate(q, {1, 0, 0}); }
Vector QuaternionLeft(const Quaternion& q) { return QuaternionRotate(q, {0, 1, 0}); }
Vector QuaternionUp(const Quaternion& q) { return QuaternionRotate(q, {0, 0, 1}); }

// The product turns by q first and then by p, in the same order as matrices.
Quaternion QuaternionMultiply(const Quaternion& p, const Quaternion& q) {
    return {p.w * q.x + p.x * q.w + p.y * q.z - p.z * q.y,
            p.w * q.y - p.x * q.z + p.y * q.w + p.z * q.x,
            p.w * q.z + p.x * q.y - p.y * q.x + p.z * q.w,
            p.w * q.w - p.x * q.x - p.y * q.y - p.z * q.z};
}

float QuaternionNormalize(Quaternion& q) {
    const float lengthSqr = LengthSqr(q);
    // Negated so that NaN, too, ends as the identity. The returned 1 is then not a measured
    // length.
    if (!(lengthSqr > 0)) {
        q = g_SimdQuaternionIdentity;
        return 1;
    }
    const float length = std::sqrt(lengthSqr);
    q = q * (1.0f / length);
    return length;
}

Quaternion AngleQuaternion(const QAngle& angles) {
    float sp, cp, sy, cy, sr, cr;
    K_sincosf(angles.x * kDegreesToHalfRadians, &sp, &cp);
    K_sincosf(angles.y * kDegreesToHalfRadians, &sy, &cy);
    K_sincosf(angles.z * kDegreesToHalfRadians, &sr, &cr);
    return {sr * cp * cy - cr * sp * sy,
            cr * sp * cy + sr * cp * sy,
            cr * cp * sy - sr * sp * cy,
            cr * cp * cy + sr * sp * sy};
}

Quaternion MatrixQuaternion(const matrix3x4_t& m) {
    Quaternion q;
    // For a rotation the trace is 4w² - 1, so root is 2w and f is 1 / 4w. The identity has trace
    // 3, root 2 and w 1. The matrix must be free of scale.
    if (const float trace = m[0][0] + m[1][1] + m[2][2]; trace >= 0) {
        const float root = std::sqrt(trace + 1.0f), f = 0.5f / root;
        return {(m[2][1] - m[1][2]) * f, (m[0][2] - m[2][0]) * f, (m[1][0] - m[0][1]) * f, 0.5f * root};
    }
    // Starting with the largest component keeps the root away from 0.
    int i = m[1][1] > m[0][0] ? 1 : 0;
    if (m[2][2] > m[i][i]) i = 2;
    const int j = (i + 1) % 3, k = (i + 2) % 3;
    // The same idea for component i: half a turn about X has the diagonal 1, -1, -1, which gives
    // root 2 and x = 1.
    const float root = std::sqrt(m[i][i] - (m[j][j] + m[k][k]) + 1.0f), f = 0.5f / root;
    q[i] = 0.5f * root;
    q[j] = (m[j][i] + m[i][j]) * f;
    q[k] = (m[k][i] + m[i][k]) * f;
    q.w = (m[k][j] - m[j][k]) * f;
    return q;
}

void MatrixQuaternion(const matrix3x4_t& rotation, Quaternion& out) { out = MatrixQuaternion(rotation); }

Quaternion AxesToQuaternion(const Vector& xAxis, const Vector& yAxis, const Vector& zAxis) {
    matrix3x4_t matrix;
    MatrixInitialize(matrix, {}, xAxis, yAxis, zAxis);
    return MatrixQuaternion(matrix);
}

// The axis must have length 1 for the result to have it.
Quaternion AxisAngleQuaternion(float angleDegrees, const Vector& axis) {
    float sine, cosine;
    K_sincosf(WrapYaw(angleDegrees) * kDegreesToHalfRadians, &sine, &cosine);
    return {axis.x * sine, axis.y * sine, axis.z * sine, cosine};
}

Quaternion QuaternionFromForwardUp(const Vector& forward, const Vector& up) {
    const Vector x = VectorNormalized(forward);
    // Forward is kept exactly and up gives way, losing its part along forward. The two must not be
    // parallel, or nothing is left of up.
    const Vector z = VectorNormalized(up - x * DotProduct(x, up));
    return AxesToQuaternion(x, VectorNormalized(CrossProduct(z, x)), z);
}

Quaternion RotationBetweenVectors(const Vector& from, const Vector& to) {
    const Vector half = (from + to) * 0.5f;
    // For vectors of length 1, half lies midway, so cross and dot product hold the sine and cosine
    // of half the angle without any trigonometry. From X to Y they are 0.5 about Z and 0.5, a
    // quarter turn once normalized. Opposite vectors cancel out and leave no axis.
    if (half.LengthSqr() > std::numeric_limits<float>::epsilon()) {
        const Vector axis = CrossProduct(from, half);
        return Normalized({axis.x, axis.y, axis.z, DotProduct(from, half)});
    }
    // Half a turn about any axis that is perpendicular to both.
    return Normalized(std::abs(from.x) > 0.5f ? Quaternion{from.y, -from.x, 0, 0} : Quaternion{0, from.z, -from.y, 0});
}

void MatrixDecomposeQuaternion(const matrix3x4_t& matrix, Quaternion& rotation, Vector& position, Vector& scale) {
    matrix3x4_t unscaled;
    // The scale has to go first, since MatrixQuaternion reads its matrix as a pure rotation.
    scale = MatrixDecomposeScale(matrix, unscaled);
    rotation = MatrixQuaternion(unscaled);
    position = unscaled.Position();
}

QAngle QuaternionAngles(const Quaternion& q) { return MatrixAngles(QuaternionMatrix(q, {})); }

void QuaternionToRadianEuler(const Quaternion& q, RadianEulerAngles& out) {
    const QAngle angles = QuaternionAngles(q);
    out = {angles.z * kDegreesToRadians, angles.x * kDegreesToRadians, angles.y * kDegreesToRadians};
}

// Nothing is normalized here: a quaternion of length 2 scales the matrix by 4. Every term is a
// product of two components, so q and -q give the same matrix.
matrix3x4_t QuaternionMatrix(const Quaternion& q, const Vector& position) {
    const float x = q.x, y = q.y, z = q.z, w = q.w;
    return {{{w * w + x * x - y * y - z * z, 2 * (x * y - w * z), 2 * (x * z + w * y), position.x},
             {2 * (x * y + w * z), w * w - x * x + y * y - z * z, 2 * (y * z - w * x), position.y},
             {2 * (x * z - w * y), 2 * (y * z + w * x), w * w - x * x - y * y + z * z, position.z}}};
}

matrix3x4_t TransformMatrix(const Quaternion& q, const VectorAligned& position) {
    return QuaternionMatrix(q, position);
}

matrix3x4_t QuaternionMatrixScale(const Quaternion& q, const Vector& position, const Vector& scale) {
    matrix3x4_t matrix = QuaternionMatrix(q, position);
    MatrixScaleByVector(scale, matrix);
    return matrix;
}

matrix3x4_t QuaternionMatrixUniformScale(const Quaternion& q, const Vector& position, float scale) {
    return scale == 1 ? QuaternionMatrix(q, position) : QuaternionMatrixScale(q, position, {scale, scale, scale});
}

// Blends along the straight line and normalizes, so the angle does not grow quite evenly with t.
Quaternion QuaternionNlerp(const Quaternion& p, const Quaternion& q, float t) {
    return Normalized(Nearer(p, q) * t + p * (1.0f - t));
}

Quaternion QuaternionNlerpToIdentity(const Quaternion& p, float t) {
    // The identity takes the sign of p.w, so that the blend goes the short way round.
    return Normalized(p * (1.0f - t) + Quaternion{0, 0, 0, std::copysign(1.0f, p.w)} * t);
}

// Multiplies the angle by t and keeps the axis. A quarter turn with t = 0.5 has a half angle of 45
// degrees, which becomes 22.5, an eighth of a turn. The epsilon avoids 0 / 0 when there is no
// rotation. A negative w stays negative, so q and -q still scale to the same rotation.
Quaternion QuaternionScale(const Quaternion& q, float t) {
    const float sineOfHalf = std::min(q.XYZ().Length(), 1.0f);
    const float sine = K_sinf(K_asinf(sineOfHalf) * t);
    const Vector axis = q.XYZ() * (sine / (sineOfHalf + std::numeric_limits<float>::epsilon()));
    const float cosine = std::sqrt(std::max(0.0f, 1.0f - sine * sine));
    return {axis.x, axis.y, axis.z, q.w < 0 ? -cosine : cosine};
}

// Turns by the scaled v first and then by q; QuaternionMultiplyScaledLeft turns by the scaled v
// last.
Quaternion QuaternionMultiplyScaledRight(const Quaternion& q, float t, const Quaternion& v) {
    return Normalized(QuaternionMultiply(q, Nearer(q, QuaternionScale(v, t))));
}

Quaternion QuaternionMultiplyScaledLeft(float t, const Quaternion& v, const Quaternion& q) {
    const Quaternion scaled = QuaternionScale(v, t);
    return Normalized(QuaternionMultiply(scaled, Nearer(scaled, q)));
}

// Averages the logarithms, which are half the angle times the axis, and takes the exponential of
// the mean. Turns of 20 and 40 degrees about one axis have half angles of 10 and 20; their mean of
// 15 is a turn of 30 degrees. A single quaternion comes back as it is, whatever its weight.
Quaternion QuaternionLogAverage(std::span<const Quaternion> quaternions, const float* weights) {
    if (quaternions.empty()) return g_SimdQuaternionIdentity;
    if (quaternions.size() == 1) return quaternions[0];

    float total = weights ? 0.0f : float(quaternions.size());
    if (weights)
        for (size_t i = 0; i < quaternions.size(); ++i) total += weights[i];
    // Weights need not add up to 1. If their total is not positive they are used undivided, so
    // weights of 0 throughout give the identity.
    const float share = total > 0 ? 1.0f / total : 1.0f;

    // Near rotations have near logarithms only when they are written as turns of at most 180 degrees.
    const bool isNegative = quaternions[0].w < 0;
    const Quaternion first = isNegative ? -quaternions[0] : quaternions[0];
    Quaternion sum{0, 0, 0, 0}; // of the logarithms
    for (size_t i = 0; i < quaternions.size(); ++i) {
        const Quaternion q = Nearer(first, quaternions[i]);
        const float sine = q.XYZ().Length();
        // Below this sine the axis is too uncertain to divide by, and the logarithm counts as no
        // rotation.
        const float f = sine >= 1e-5f ? K_atan2f(sine, q.w) / sine : 0.0f;
        // The fourth part is the logarithm of the quaternion's length, so lengths are averaged as
        // well, geometrically.
        const Quaternion logarithm{f * q.x, f * q.y, f * q.z, 0.5f * K_logf(LengthSqr(q))};
        sum = sum + logarithm * (weights ? share * weights[i] : share);
    }
    const float angle = sum.XYZ().Length(), length = K_expf(sum.w);
    const float g = angle >= 1e-5f ? K_sinf(angle) * length / angle : 0.0f;
    const Quaternion mean{g * sum.x, g * sum.y, g * sum.z, K_cosf(angle) * length};
    // Gives back the sign taken from the first quaternion, so that the result lies on its side.
    return isNegative ? -mean : mean;
}

void QuaternionLogAverage(std::span<const Quaternion> quaternions, const float* weights, Quaternion& out) {
    out = QuaternionLogAverage(quaternions, weights);
}

float QuaternionAngleDiff(const Quaternion& p, const Quaternion& q) {
    // The vector part of the difference has the sine of half the angle as its length. Its sign
    // does not matter, and the result lies between 0 and 180 degrees.
    const Quaternion difference = QuaternionMultiply(p, Nearer(p, Conjugate(q)));
    return 2.0f * K_asinf(std::min(difference.XYZ().Length(), 1.0f)) * kRadiansToDegrees;
}

float QuaternionAngleAboutAxis(const Quaternion& q, const Vector& axis) {
    // The helper vector must not be parallel to the axis, or the cross product would vanish; Z
    // stands in when the axis is X.
    const bool alongX = std::abs(std::abs(axis.x) - 1.0f) <= 0.001f;
    const Vector before = VectorNormalized(CrossProduct(axis, alongX ? Vector{0, 0, 1} : Vector{1, 0, 0}));
    const Vector turned = QuaternionRotate(q, before);
    // Back into the plane perpendicular to the axis, so that a tilt does not count. This needs an
    // axis of length 1.
    const Vector after = VectorNormalized(turned - axis * DotProduct(axis, turned));
    const float angle = K_acosf(ClampFloat(DotProduct(after, before), -1, 1)) * kRadiansToDegrees;
    return DotProduct(axis, CrossProduct(before, after)) < 0 ? -angle : angle;
}

float SignedAngleAroundAxis(const Vector& u, const Vector& v, const Vector& axis) {
    // The cross product drops the part along the axis and turns the rest by a quarter. Both
    // vectors turn alike, so the angle between them stays. A vector along the axis becomes zero,
    // and the angle is then a quarter turn.
    auto perpendicular = [&](const Vector& direction) {
        const Vector cross = CrossProduct(direction, axis);
        const float length = cross.Length();
        return length > 0 ? cross / length : Vector{};
    };
    const Vector nu = perpendicular(u), nv = perpendicular(v);
    const float angle = K_acosf(ClampFloat(DotProduct(nu, nv), -1, 1));
    // The result is in radians, unlike that of QuaternionAngleAboutAxis, and positive when the
    // turn from u to v is counter-clockwise about the axis.
    return DotProduct(CrossProduct(nu, nv), axis) < 0 ? -angle : angle;
}
