#pragma once
// 4x4 matrices: projections, views and everything else that a 3x4 matrix cannot hold.
//
// Rows 0 to 2 mean what they mean in a matrix3x4_t; row 3 is (0, 0, 0, 1) unless the matrix projects.
// An output may be the same matrix or vector as an input everywhere.

#include "mathlib/matrix.h"
#include "mathlib/plane.h"
#include "mathlib/vector.h"

struct KMatrix {
    float m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    constexpr float* operator[](int row) { return m[row]; }
    constexpr const float* operator[](int row) const { return m[row]; }
    // Compares the bytes: 0 and -0 differ, equal NaNs do not.
    bool operator==(const KMatrix& other) const;

    void Identity();
    void BuildRotationZ(float angleDegrees);
    void BuildRotationAboutAxis(const Vector& axis, float angleDegrees); // the axis has length 1
    void BuildScale(const Vector& scale);
    void BuildScale(float x, float y, float z);
    void BuildTranslation(float x, float y, float z);

    KMatrix operator*(const KMatrix& b) const;
    KMatrix Transpose() const;
    static bool Invert(const KMatrix& in, KMatrix& out);
};

KMatrix KMatrixFrom3x4(const matrix3x4_t& matrix); // the same transform

void KMatrixMultiply(const KMatrix& a, const KMatrix& b, KMatrix& out);
void KMatrixTranspose(const KMatrix& in, KMatrix& out);
// False, with out untouched, when the matrix has no inverse.
bool KMatrixInvert(const KMatrix& in, KMatrix& out);
// What normals are transformed with. When it is false, out must not be used.
bool MatrixInverseTranspose(const matrix3x4_t& in, matrix3x4_t& out);

void KMatrixRotateVector(const KMatrix& matrix, const Vector& v, Vector& out);
// Divides by w; a w of 0 gives (0, 0, 0).
void KMatrixTransformPointProjective(const KMatrix& matrix, const Vector& v, Vector& out);
Vector KMatrixTransformPointProjective(const KMatrix& matrix, const Vector& v);
void KMatrixMultiplyVector4D(const KMatrix& matrix, const Vector4D& v, Vector4D& out);
void KMatrixTransformPointTo4D(const KMatrix& matrix, const Vector& v, Vector4D& out);

// The sides of what a view-projection matrix shows: right, left, top, bottom, near, far, with their fronts inside. The
// depth of the near plane is 0 or -1. An infinite far plane becomes a copy of the near one.
void ExtractClipPlanes(const KMatrix& viewProjection, Plane_t planes[6], bool zeroToOneDepth);
