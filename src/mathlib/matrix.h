#pragma once
// 3x4 matrices: where an object stands, how it is turned and scaled.
//
// Columns 0 to 2 are the images of the X, Y and Z axes, column 3 is the position. The product a·b applies b first.
// An output may be the same matrix as an input everywhere.

#include "mathlib/vector.h"

struct matrix3x4_t {
    float m[3][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}};

    constexpr float* operator[](int row) { return m[row]; }
    constexpr const float* operator[](int row) const { return m[row]; }
    constexpr bool operator==(const matrix3x4_t&) const = default;

    constexpr Vector Column(int i) const { return {m[0][i], m[1][i], m[2][i]}; }
    constexpr Vector Position() const { return Column(3); }
    constexpr void SetColumn(int i, const Vector& v) { m[0][i] = v.x, m[1][i] = v.y, m[2][i] = v.z; }

    // A direction ignores the position, a point does not.
    constexpr Vector RotateVector(const Vector& v) const { return {Dot(0, v), Dot(1, v), Dot(2, v)}; }
    constexpr Vector TransformVector(const Vector& p) const {
        return {Dot(0, p) + m[0][3], Dot(1, p) + m[1][3], Dot(2, p) + m[2][3]};
    }
    // The way back, for matrices without scale.
    constexpr Vector InverseRotateVector(const Vector& v) const {
        return {DotProduct(Column(0), v), DotProduct(Column(1), v), DotProduct(Column(2), v)};
    }
    constexpr Vector InverseTransformVector(const Vector& p) const { return InverseRotateVector(p - Position()); }

private:
    constexpr float Dot(int i, const Vector& v) const { return m[i][0] * v.x + m[i][1] * v.y + m[i][2] * v.z; }
};

// On a 16-byte boundary, so that each row loads as one SIMD value.
struct alignas(16) matrix3x4a_t : matrix3x4_t {};

inline constexpr matrix3x4_t g_MatrixIdentity;

void SetIdentityMatrix(matrix3x4_t& out);
void SetScaleMatrix(float x, float y, float z, matrix3x4_t& out);
void MatrixInitialize(matrix3x4_t& out, const Vector& origin, const Vector& xAxis, const Vector& yAxis,
                      const Vector& zAxis);
// Null outputs are skipped.
void MatrixGetColumns(const matrix3x4_t& matrix, Vector* x, Vector* y, Vector* z);
// Scales along the matrix's own axes.
void MatrixScaleByVector(const Vector& scale, matrix3x4_t& matrix);

void ConcatTransforms(const matrix3x4_t& a, const matrix3x4_t& b, matrix3x4_t& out);
void MatrixMultiply(const matrix3x4_t& a, const matrix3x4_t& b, matrix3x4_t& out);

void MatrixInvert(const matrix3x4_t& in, matrix3x4_t& out);      // rotation, one scale for all axes, position
void MatrixInvertRigid(const matrix3x4_t& in, matrix3x4_t& out); // rotation and position
// Any matrix; false and the identity when it has no inverse.
bool MatrixInverseGeneral(const matrix3x4_t& in, matrix3x4_t& out);

// The lengths of the axes, and the matrix without them. An axis of length 0 stays as it is.
Vector MatrixDecomposeScale(const matrix3x4_t& in, matrix3x4_t& unscaled);

Vector MatrixColumnLengths(const matrix3x4_t& matrix); // of the three axes
// The axes have length 1 and right angles, both within 0.01.
bool MatrixIsOrthonormal(const matrix3x4_t& matrix);

// The box around the transformed box.
void TransformAABB(const matrix3x4_t& matrix, const Vector& mins, const Vector& maxs, Vector& newMins, Vector& newMaxs);

// As RotateVector and TransformVector, on values that load and store in one go.
constexpr VectorAligned RotateVectorSimd(const VectorAligned& v, const matrix3x4a_t& rows) {
    return {rows.RotateVector(v)};
}
constexpr VectorAligned TransformPointSimd(const VectorAligned& p, const matrix3x4a_t& rows) {
    return {rows.TransformVector(p)};
}
