#include "mapdoc/transformoperation.h"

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
    matrix3x4_t axes = frame;
    axes.SetColumn(3, {});
    return TransformAboutPoint(TransformInFrame(matrix, axes), center);
}

matrix3x4_t ExactPoseMatrix(const QAngle& angles, const Vector& origin) {
    struct SinCos {
        float sine, cosine;
    };
    // Folds the angle to where the functions are exact at quarter turns.
    const auto sinCos = [](double degrees) -> SinCos {
        degrees = std::fmod(degrees, 360.0);
        if (degrees < 0) degrees += 360;
        const double toRadians = std::numbers::pi / 180;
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
    MatrixInvertRigid(ExactPoseMatrix(oldAngles, oldOrigin), inverse);
    return ExactPoseMatrix(newAngles, newOrigin) * inverse;
}

Vector ComputeScaleFactors(const Vector& oldExtent, const Vector& newExtent) {
    Vector factors{1, 1, 1};
    for (int i = 0; i < 3; ++i)
        if (std::abs(oldExtent[i]) > 0.001f) factors[i] = std::clamp(newExtent[i] / oldExtent[i], 0.001f, 10000.0f);
    return factors;
}
