/*
 * Builds 3x4 matrices for moves, turns, scales, poses and mirrors, and reads turns and stretches
 * back out of them. Products act from right to left: the rightmost matrix meets a point first. An
 * operation that isn't local is built in its own axes, carried into the world by TransformInFrame
 * and pinned to its center by TransformAboutPoint. Several functions rely on a new matrix being
 * the identity and change only the entries they need.
 */
#include "mapdoc/transformoperation.h"

#include "mapdoc/mapnode.h"
#include "mathlib/quaternion.h"

#include <numbers>

static matrix3x4_t Translation(const Vector& v) {
    matrix3x4_t matrix;
    matrix.SetColumn(3, v);
    return matrix;
}

static matrix3x4_t operator*(const matrix3x4_t& a, const matrix3x4_t& b) {
    matrix3x4_t product;
    ConcatTransforms(a, b, product);
    return product;
}

// The general inverse lets the frame be stretched or sheared, but a flattened frame has no
// inverse.
matrix3x4_t TransformInFrame(const matrix3x4_t& matrix, const matrix3x4_t& frame) {
    matrix3x4_t inverse;
    MatrixInverseGeneral(frame, inverse);
    return frame * matrix * inverse;
}

matrix3x4_t TransformAboutPoint(const matrix3x4_t& matrix, const Vector& point) {
    return Translation(point) * matrix * Translation(-point);
}

matrix3x4_t TransformOperation_t::GetMatrix() const {
    if (kind == Move) return Translation(isLocal ? move : frame.RotateVector(move));
    matrix3x4_t matrix;
    if (kind == Scale)
        SetScaleMatrix(scale.x, scale.y, scale.z, matrix);
    else
        MatrixBuildRotationAboutAxis(axis, degrees, matrix);
    if (isLocal) return matrix;
    // Only the frame's axes count, since center is the fixed point. With plain axes, center (10,
    // 0, 0) and a scale of 2 along x, 15 becomes 20 and 10 stays.
    matrix3x4_t axes = frame;
    axes.SetColumn(3, {});
    return TransformAboutPoint(TransformInFrame(matrix, axes), center);
}

int TransformOperation_t::GetRequiredCapabilities() const {
    if (kind == Move) return MAPTRANSFORM_MOVE;
    if (kind == Rotate) return MAPTRANSFORM_ROTATE;
    // The comparison is exact: (2, 2, 2) is a uniform scale, (2, 2, 1) is one by axis.
    return scale.x == scale.y && scale.x == scale.z ? MAPTRANSFORM_SCALE : MAPTRANSFORM_SCALE_BY_AXIS;
}

// --- What a matrix does ---------------------------------------------------------------------------------

// The nearest rotation, by Newton's method: each round takes the mean of the matrix and its inverse transpose.
matrix3x4_t ExtractRotation(const matrix3x4_t& matrix) {
    Vector axes[3]{matrix.Column(0), matrix.Column(1), matrix.Column(2)};
    const float size = std::sqrt(axes[0].LengthSqr() + axes[1].LengthSqr() + axes[2].LengthSqr());
    // Written so that NaN fails as well as zero; the answer is then the identity.
    if (!(size > 0) || !std::isfinite(size)) return {};
    // A mirroring matrix is negated as a whole, which makes its determinant positive, as the
    // rounds below need.
    const bool isMirrored = DotProduct(CrossProduct(axes[0], axes[1]), axes[2]) < 0;
    for (Vector& axis : axes) axis /= isMirrored ? -size : size;
    const auto blend = [&](float own, float others) { // with the cofactors
        const Vector x = CrossProduct(axes[1], axes[2]), y = CrossProduct(axes[2], axes[0]),
                     z = CrossProduct(axes[0], axes[1]);
        axes[0] = axes[0] * own + x * others;
        axes[1] = axes[1] * own + y * others;
        axes[2] = axes[2] * own + z * others;
    };
    blend(1, 1); // a flat matrix gets its missing axis; the rotation stays the same
    for (int round = 0; round < 40; ++round) {
        const float volume = DotProduct(CrossProduct(axes[0], axes[1]), axes[2]);
        if (!(volume > 1e-30f)) return {}; // flattened to a line, which has no direction around it
        // Volume 1 alone proves nothing: stretches of 2, 0.5 and 1 have it too. A round turns each
        // stretch s into (s + 1/s) / 2, which is at least 1, so from then on volume 1 means a
        // rotation.
        if (std::abs(volume - 1) < 1e-6f && round > 0) break;
        blend(0.5f, 0.5f / volume);
    }
    matrix3x4_t rotation;
    MatrixInitialize(rotation, {}, axes[0], axes[1], axes[2]);
    if (!isMirrored) return rotation;
    // Its negative is half a turn too far around the mirror's normal.
    const Quaternion q = MatrixQuaternion(rotation);
    const float length = q.XYZ().Length();
    // The matrix was a point reflection, which has no mirror normal to find.
    if (length < 1e-4f) return {};
    // This adds the half turn around q's own axis. A mirror along x gives q = (1, 0, 0, 0) and
    // ends as the identity: it turns nothing.
    const Vector axis = q.XYZ() * (-q.w / length);
    return QuaternionMatrix({axis.x, axis.y, axis.z, length}, {});
}

Vector ComputeStretch(const matrix3x4_t& matrix, const matrix3x4_t& frame) {
    return MatrixColumnLengths(matrix * frame);
}

matrix3x4_t AffinePart(const KMatrix& matrix) {
    matrix3x4_t affine;
    for (int row = 0; row < 3; ++row) std::copy_n(matrix[row], 4, affine[row]);
    return affine;
}

// --- Poses ----------------------------------------------------------------------------------------------

matrix3x4_t ExactPoseMatrix(const QAngle& angles, const Vector& origin) {
    struct SinCos {
        float sine, cosine;
    };
    // Folds the angle to where the functions are exact at quarter turns.
    const auto sinCos = [](double degrees) -> SinCos {
        degrees = std::fmod(degrees, 360.0);
        if (degrees < 0) degrees += 360;
        const double toRadians = std::numbers::pi / 180;
        // The sine is taken between -90 and 90 degrees, the cosine between 0 and 180. So -90
        // becomes 270, with sine -1 and cosine 0; that zero is set by hand, as pi / 2 is rounded.
        const double forSine = degrees > 270 ? degrees - 360 : degrees > 90 ? 180 - degrees : degrees;
        const double forCosine = degrees > 180 ? 360 - degrees : degrees;
        return {float(std::sin(forSine * toRadians)), forCosine == 90 ? 0 : float(std::cos(forCosine * toRadians))};
    };
    const SinCos p = sinCos(angles.x), y = sinCos(angles.y), r = sinCos(angles.z);
    matrix3x4_t matrix;
    MatrixInitialize(matrix,
                     origin,
                     {p.cosine * y.cosine, p.cosine * y.sine, -p.sine},
                     {r.sine * p.sine * y.cosine - r.cosine * y.sine,
                      r.sine * p.sine * y.sine + r.cosine * y.cosine,
                      r.sine * p.cosine},
                     {r.cosine * p.sine * y.cosine + r.sine * y.sine,
                      r.cosine * p.sine * y.sine - r.sine * y.cosine,
                      r.cosine * p.cosine});
    return matrix;
}

matrix3x4_t ComputePoseDelta(const Vector& oldOrigin, const QAngle& oldAngles, const Vector& newOrigin,
                             const QAngle& newAngles) {
    matrix3x4_t inverse;
    // A pose has no stretch, so the cheaper rigid inverse is enough.
    MatrixInvertRigid(ExactPoseMatrix(oldAngles, oldOrigin), inverse);
    return ExactPoseMatrix(newAngles, newOrigin) * inverse;
}

// The normal must have length 1. With normal (1, 0, 0) and distance 10, x = 3 goes to -3 + 20 =
// 17.
matrix3x4_t GetMirrorMatrix(const Vector& normal, float distance) {
    matrix3x4_t matrix;
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) matrix[i][j] -= 2 * normal[i] * normal[j];
        matrix[i][3] = 2 * normal[i] * distance;
    }
    return matrix;
}

// A side dragged past its opposite gives a negative ratio, which is clamped to 0.001, so the box
// never flips.
Vector ComputeScaleFactors(const Vector& oldExtent, const Vector& newExtent) {
    Vector factors{1, 1, 1};
    for (int i = 0; i < 3; ++i)
        if (std::abs(oldExtent[i]) > 0.001f) factors[i] = std::clamp(newExtent[i] / oldExtent[i], 0.001f, 10000.0f);
    return factors;
}
