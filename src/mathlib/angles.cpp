/*
 * Converts between Euler angles, directions and matrices. AngleBasisVectors turns angles into
 * three axes, and the AngleMatrix functions put these into the columns of a matrix. The way back
 * goes through AnglesOfAxes, which both VectorAnglesWithUp and MatrixAngles feed with a forward
 * axis, a left axis and the height of the up axis. Angles are degrees outside, and radians just
 * around the trigonometric calls.
 */
#include "mathlib/angles.h"

#include "morv0/mathfn.h"

#include <limits>

namespace {

struct SinCos {
    float sine, cosine;
    explicit SinCos(float degrees) { K_sincosf(degrees * kDegreesToRadians, &sine, &cosine); }
};

// In place of 180 / pi, which rounds differently.
float AtanDegreesFrom0To360(float y, float x) {
    float degrees = K_atan2f(y, x) * 180.0f * 0.318309873f;
    return degrees < 0 ? degrees + 360.0f : degrees;
}

// Yaw comes from the left axis where forward is too steep to tell it.
QAngle AnglesOfAxes(const Vector& forward, const Vector& left, float upZ) {
    // The length of forward's level part, which is the cosine of the pitch for a forward of length
    // 1.
    float level = std::sqrt(forward.x * forward.x + forward.y * forward.y);
    float pitch = K_atan2f(-forward.z, level);
    // left.z is sin(roll) * cos(pitch) and upZ is cos(roll) * cos(pitch), so their ratio gives the
    // roll as long as cos(pitch) is not near 0.
    if (level > 0.001f) return QAngle{pitch, K_atan2f(forward.y, forward.x), K_atan2f(left.z, upZ)} * kRadiansToDegrees;
    // Yaw and roll turn about the same line here, so the roll is set to 0 and all of the turn goes
    // to the yaw. Without roll, left is (-sin(yaw), cos(yaw), 0).
    return QAngle{pitch, K_atan2f(-left.x, left.y), 0} * kRadiansToDegrees;
}

} // namespace

float AngleDiff(float destAngle, float srcAngle) {
    // The remainder has the sign of the difference: 350 from 10 leaves 340, which becomes -20, and
    // 10 from 350 leaves -340, which becomes 20. Exactly half a turn changes its sign: 180 from 0
    // gives -180, and 0 from 180 gives 180.
    float delta = K_fmodf(destAngle - srcAngle, 360.0f);
    if (destAngle > srcAngle) return delta >= 180.0f ? delta - 360.0f : delta;
    return delta <= -180.0f ? delta + 360.0f : delta;
}

float WrapYaw(float angle) {
    float wrapped = K_fmodf(angle, 360.0f);
    // 190 becomes -170 and -190 becomes 170. 180 stays, while -180 becomes 180, so each direction
    // has one number.
    if (wrapped > 180.0f) wrapped -= 360.0f;
    return wrapped <= -180.0f ? wrapped + 360.0f : wrapped;
}

// For 10 near 350 the difference of 340 wraps to -20, and the result is 370.
float YawNearReference(float angle, float reference) { return reference - WrapYaw(reference - angle); }

void AngleBasisVectors(const QAngle& angles, Vector* forward, Vector* left, Vector* up) {
    const SinCos p(angles.x), y(angles.y), r(angles.z);
    if (forward) *forward = {p.cosine * y.cosine, p.cosine * y.sine, -p.sine};
    if (left) {
        *left = {r.sine * p.sine * y.cosine - r.cosine * y.sine,
                 r.sine * p.sine * y.sine + r.cosine * y.cosine,
                 r.sine * p.cosine};
    }
    if (up) {
        *up = {r.cosine * p.sine * y.cosine + r.sine * y.sine,
               r.cosine * p.sine * y.sine - r.sine * y.cosine,
               r.cosine * p.cosine};
    }
}

Vector AngleVectors(const QAngle& angles) {
    const SinCos p(angles.x), y(angles.y);
    return {p.cosine * y.cosine, p.cosine * y.sine, -p.sine};
}

void AngleMatrixWithPosition(const QAngle& angles, const Vector& position, matrix3x4_t& out) {
    Vector forward, left, up;
    AngleBasisVectors(angles, &forward, &left, &up);
    MatrixInitialize(out, position, forward, left, up);
}

void AngleMatrix(const QAngle& angles, matrix3x4_t& out) { AngleMatrixWithPosition(angles, {}, out); }

void RadianEulerMatrixWithPosition(const RadianEulerAngles& angles, const Vector& position, matrix3x4_t& out) {
    AngleMatrixWithPosition(angles.ToQAngle(), position, out);
}

void AngleMatrixInverseWithPosition(const QAngle& angles, const Vector& position, matrix3x4_t& out) {
    AngleMatrixWithPosition(angles, position, out);
    // Input and output are the same matrix, so MatrixInvertRigid has to cope with that.
    MatrixInvertRigid(out, out);
}

void AngleMatrixInverse(const QAngle& angles, matrix3x4_t& out) { AngleMatrixInverseWithPosition(angles, {}, out); }

QAngle VectorAngles(const Vector& forward) {
    // Straight up is 270, the same as -90 but within the range from 0. A zero vector counts as
    // straight down.
    if (forward.x == 0 && forward.y == 0) return {forward.z > 0 ? 270.0f : 90.0f, 0, 0};
    float level = std::sqrt(forward.x * forward.x + forward.y * forward.y);
    return {AtanDegreesFrom0To360(-forward.z, level), AtanDegreesFrom0To360(forward.y, forward.x), 0};
}

QAngle VectorAnglesWithUp(const Vector& forward, const Vector& pseudoUp) {
    Vector left = CrossProduct(pseudoUp, forward);
    // The epsilon keeps this from dividing by 0 where forward and pseudoUp are parallel; left is
    // then zero.
    left *= 1.0f / std::sqrt(left.LengthSqr() + std::numeric_limits<float>::epsilon());
    // The last argument is the z of forward x left, the up axis. It grows with forward while left
    // does not, so the roll needs a forward of length 1.
    return AnglesOfAxes(forward, left, left.y * forward.x - left.x * forward.y);
}

QAngle MatrixAngles(const matrix3x4_t& matrix) {
    return AnglesOfAxes(matrix.Column(0), matrix.Column(1), matrix[2][2]);
}

void MatrixAngles(const matrix3x4_t& matrix, QAngle& out) { out = MatrixAngles(matrix); }

void MatrixDecomposeAngles(const matrix3x4_t& matrix, QAngle& angles, Vector& position, Vector& scale) {
    matrix3x4_t unscaled;
    scale = MatrixDecomposeScale(matrix, unscaled);
    angles = MatrixAngles(matrix);
    position = matrix.Position();
}

void MatrixBuildRotationAboutAxis(const Vector& axis, float angleDegrees, matrix3x4_t& out) {
    const SinCos angle(angleDegrees);
    // The sine parts turn about the axis, and the (1 - cosine) parts keep what lies along it. For
    // the axis (0, 0, 1) and 90 degrees, x becomes (0, 1, 0) and y becomes (-1, 0, 0).
    const Vector turned = axis * angle.sine, bent = axis * (1.0f - angle.cosine);
    auto diagonal = [&](float a) { return a * a + (1.0f - a * a) * angle.cosine; };
    const Vector x{diagonal(axis.x), axis.y * bent.x + turned.z, axis.z * bent.x - turned.y};
    const Vector y{axis.x * bent.y - turned.z, diagonal(axis.y), axis.z * bent.y + turned.x};
    const Vector z{axis.x * bent.z + turned.y, axis.y * bent.z - turned.x, diagonal(axis.z)};
    MatrixInitialize(out, {}, x, y, z);
}

Vector VectorYawRotate(const Vector& v, float yawDegrees) {
    const SinCos yaw(yawDegrees);
    return {v.x * yaw.cosine - v.y * yaw.sine, v.y * yaw.cosine + v.x * yaw.sine, v.z};
}

void ForwardToLeftUp(const Vector& forward, Vector& left, Vector& up) {
    const float length = forward.Length();
    // A direction too short to divide by stays as it is and ends in the branch for steep ones.
    const Vector f = length > 1e-5f ? forward / length : forward;
    // Too steep to tell a left from, so +Y is taken. Straight up gives the up axis (-1, 0, 0),
    // which is still forward x left.
    if (std::abs(f.x) < 0.001f && std::abs(f.y) < 0.001f) {
        left = {0, 1, 0};
        up = {-f.z, 0, 0};
        return;
    }
    // The level part of forward, turned left by 90 degrees.
    left = VectorNormalized({-f.y, f.x, 0});
    up = VectorNormalized(CrossProduct(f, left));
}
