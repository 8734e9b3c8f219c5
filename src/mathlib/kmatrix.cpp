/*
 * Builds, multiplies, inverts and applies 4x4 matrices, and reads the clip planes out of a
 * projection. Vectors are columns and the translation is column 3, so in a product the right-hand
 * matrix acts first. Products, inverses and transformed vectors are finished in a local or
 * temporary before the output is written, which lets an output be an input as well. The transforms
 * differ in whether they add the translation and whether they divide by w.
 */
#include "mathlib/kmatrix.h"

#include "mathlib/angles.h"
#include "morv0/mathfn.h"

#include <cstring>
#include <utility>

// The fourth component of p counts as 1, so the translation is added in full.
static float RowTimesPoint(const KMatrix& m, int row, const Vector& p) {
    return m[row][0] * p.x + m[row][1] * p.y + m[row][2] * p.z + m[row][3];
}

KMatrix KMatrixFrom3x4(const matrix3x4_t& matrix) {
    KMatrix result;
    // Fills rows 0 to 2, while row 3 keeps the (0, 0, 0, 1) of a new KMatrix. This relies on both
    // types storing rows of four floats.
    std::memcpy(result.m, matrix.m, sizeof(matrix.m));
    return result;
}

bool KMatrix::operator==(const KMatrix& other) const { return std::memcmp(m, other.m, sizeof(m)) == 0; }

void KMatrix::Identity() { *this = {}; }

// Turns x towards y: at 90 degrees (1, 0, 0) becomes (0, 1, 0).
void KMatrix::BuildRotationZ(float angleDegrees) {
    float sine, cosine;
    K_sincosf(angleDegrees * kDegreesToRadians, &sine, &cosine);
    *this = {{{cosine, -sine, 0, 0}, {sine, cosine, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
}

void KMatrix::BuildRotationAboutAxis(const Vector& axis, float angleDegrees) {
    matrix3x4_t rotation;
    MatrixBuildRotationAboutAxis(axis, angleDegrees, rotation);
    *this = KMatrixFrom3x4(rotation);
}

void KMatrix::BuildScale(const Vector& scale) { BuildScale(scale.x, scale.y, scale.z); }

void KMatrix::BuildScale(float x, float y, float z) {
    *this = {{{x, 0, 0, 0}, {0, y, 0, 0}, {0, 0, z, 0}, {0, 0, 0, 1}}};
}

void KMatrix::BuildTranslation(float x, float y, float z) {
    *this = {{{1, 0, 0, x}, {0, 1, 0, y}, {0, 0, 1, z}, {0, 0, 0, 1}}};
}

// A translation by 5 along x times a scale of 2 takes (1, 0, 0) to 2 + 5 = 7; the other order
// gives (1 + 5) * 2 = 12.
KMatrix KMatrix::operator*(const KMatrix& b) const {
    KMatrix product;
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j)
            product[i][j] = m[i][0] * b[0][j] + m[i][1] * b[1][j] + m[i][2] * b[2][j] + m[i][3] * b[3][j];
    return product;
}

KMatrix KMatrix::Transpose() const {
    KMatrix result;
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) result[i][j] = m[j][i];
    return result;
}

bool KMatrix::Invert(const KMatrix& in, KMatrix& out) { return KMatrixInvert(in, out); }

void KMatrixMultiply(const KMatrix& a, const KMatrix& b, KMatrix& out) { out = a * b; }

void KMatrixTranspose(const KMatrix& in, KMatrix& out) { out = in.Transpose(); }

// Gauss-Jordan elimination: what turns `left` into the identity turns `right` from the identity into the inverse.
bool KMatrixInvert(const KMatrix& in, KMatrix& out) {
    KMatrix left = in, right;
    for (int column = 0; column < 4; ++column) {
        int pivot = -1;
        // The largest element of the column becomes the pivot, which limits rounding errors. The
        // threshold is absolute, so a uniform scale of 1e-7 returns false, as does a column of
        // NaNs.
        float largest = 1e-6f;
        for (int row = column; row < 4; ++row) {
            if (!(std::abs(left[row][column]) > largest)) continue;
            largest = std::abs(left[row][column]);
            pivot = row;
        }
        if (pivot < 0) return false;
        std::swap(left.m[pivot], left.m[column]);
        std::swap(right.m[pivot], right.m[column]);

        // Read before the loop, which turns the pivot itself into 1.
        const float scale = 1.0f / left[column][column];
        for (int i = 0; i < 4; ++i) left[column][i] *= scale, right[column][i] *= scale;
        for (int row = 0; row < 4; ++row) {
            if (row == column) continue;
            // Saved first, because the loop clears left[row][column] while later elements and
            // right still need it.
            const float factor = left[row][column];
            for (int i = 0; i < 4; ++i) {
                left[row][i] -= factor * left[column][i];
                right[row][i] -= factor * right[column][i];
            }
        }
    }
    out = right;
    return true;
}

// Keeps normals perpendicular to their surface under uneven scale: a scale of (2, 1, 1) becomes
// (0.5, 1, 1). Column 3 comes from the inverse's last row, so the translation drops out. If the
// inversion fails, inverse is still the identity and that is written.
bool MatrixInverseTranspose(const matrix3x4_t& in, matrix3x4_t& out) {
    KMatrix inverse;
    const bool invertible = KMatrixInvert(KMatrixFrom3x4(in), inverse);
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 4; ++column) out[row][column] = inverse[column][row];
    return invertible;
}

// Ignores the translation, but any scale in the matrix still changes the length.
void KMatrixRotateVector(const KMatrix& matrix, const Vector& v, Vector& out) {
    Vector result;
    for (int i = 0; i < 3; ++i) result[i] = matrix[i][0] * v.x + matrix[i][1] * v.y + matrix[i][2] * v.z;
    out = result;
}

Vector KMatrixTransformPointProjective(const KMatrix& matrix, const Vector& v) {
    const float w = RowTimesPoint(matrix, 3, v);
    // Only a w of exactly 0 is caught. A negative one divides too: an x of 4 with w = -2 gives -2.
    const float scale = w != 0 ? 1.0f / w : 0.0f;
    return Vector{RowTimesPoint(matrix, 0, v), RowTimesPoint(matrix, 1, v), RowTimesPoint(matrix, 2, v)} * scale;
}

void KMatrixTransformPointProjective(const KMatrix& matrix, const Vector& v, Vector& out) {
    out = KMatrixTransformPointProjective(matrix, v);
}

// Doesn't divide, so the sign of w survives for the caller.
void KMatrixMultiplyVector4D(const KMatrix& matrix, const Vector4D& v, Vector4D& out) {
    Vector4D result;
    for (int i = 0; i < 4; ++i)
        result[i] = matrix[i][0] * v.x + matrix[i][1] * v.y + matrix[i][2] * v.z + matrix[i][3] * v.w;
    out = result;
}

void KMatrixTransformPointTo4D(const KMatrix& matrix, const Vector& v, Vector4D& out) {
    KMatrixMultiplyVector4D(matrix, {v.x, v.y, v.z, 1}, out);
}

void ExtractClipPlanes(const KMatrix& m, Plane_t planes[6], bool zeroToOneDepth) {
    // A point is inside when clip w plus or minus a clip coordinate is at least 0. That sum is
    // normal * p - distance, hence the negated last element. For the identity, plane 0 has the
    // normal (-1, 0, 0) and the distance -1, which is x <= 1.
    auto plane = [&m](float w, int row, float sign) {
        auto element = [&](int i) { return w * m[3][i] + sign * m[row][i]; };
        return Plane_t{{element(0), element(1), element(2)}, -element(3)};
    };
    planes[0] = plane(1, 0, -1);
    planes[1] = plane(1, 0, 1);
    planes[2] = plane(1, 1, -1);
    planes[3] = plane(1, 1, 1);
    // Inside means z >= 0 for depths from 0, and w + z >= 0 for depths from -1.
    planes[4] = plane(zeroToOneDepth ? 0 : 1, 2, 1);
    planes[5] = plane(1, 2, -1);
    // Copied before the loop below, so that the copy is normalised as well.
    if (!(planes[5].normal.LengthSqr() > 1e-20f)) planes[5] = planes[4];

    for (Plane_t* p = planes; p != planes + 6; ++p) {
        // Dividing the distance along with the normal keeps the plane in place. A normal of almost
        // 0 has no direction and stays as it is.
        if (!(p->normal.LengthSqr() >= 1e-20f)) continue;
        const float length = p->normal.Length();
        p->normal /= length;
        p->distance /= length;
    }
}
