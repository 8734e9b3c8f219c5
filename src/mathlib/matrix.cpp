/*
 * Builds, combines, inverts and takes apart 3x4 matrices, working on their columns as axes and
 * position. The two faster inverses rest on the transpose, the general one on cross products of
 * the axes. Functions whose output may be their input either read what they need first or build
 * the result in a local.
 */
#include "mathlib/matrix.h"

#include <limits>

void SetIdentityMatrix(matrix3x4_t& out) { out = g_MatrixIdentity; }

void SetScaleMatrix(float x, float y, float z, matrix3x4_t& out) { out = {{{x, 0, 0, 0}, {0, y, 0, 0}, {0, 0, z, 0}}}; }

void MatrixInitialize(matrix3x4_t& out, const Vector& origin, const Vector& xAxis, const Vector& yAxis,
                      const Vector& zAxis) {
    out = {{{xAxis.x, yAxis.x, zAxis.x, origin.x},
            {xAxis.y, yAxis.y, zAxis.y, origin.y},
            {xAxis.z, yAxis.z, zAxis.z, origin.z}}};
}

void MatrixGetColumns(const matrix3x4_t& matrix, Vector* x, Vector* y, Vector* z) {
    if (x) *x = matrix.Column(0);
    if (y) *y = matrix.Column(1);
    if (z) *z = matrix.Column(2);
}

// Only the columns of the axes change, so the scale acts before the rotation and the position
// stays.
void MatrixScaleByVector(const Vector& scale, matrix3x4_t& matrix) {
    for (int i = 0; i < 3; ++i) matrix.SetColumn(i, matrix.Column(i) * scale[i]);
}

void ConcatTransforms(const matrix3x4_t& a, const matrix3x4_t& b, matrix3x4_t& out) {
    matrix3x4_t product;
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 4; ++j) product[i][j] = a[i][0] * b[0][j] + a[i][1] * b[1][j] + a[i][2] * b[2][j];
        // The fourth column of b is a point: a turns it like the others and then adds its own
        // position.
        product[i][3] += a[i][3];
    }
    out = product;
}

void MatrixMultiply(const matrix3x4_t& a, const matrix3x4_t& b, matrix3x4_t& out) { ConcatTransforms(a, b, out); }

void MatrixInvertRigid(const matrix3x4_t& in, matrix3x4_t& out) {
    // A copy, because writing the first row of out would spoil the columns still to be read when
    // both are the same matrix.
    const matrix3x4_t source = in;
    for (int i = 0; i < 3; ++i) {
        const Vector axis = source.Column(i);
        out[i][0] = axis.x, out[i][1] = axis.y, out[i][2] = axis.z;
        out[i][3] = 0.0f - DotProduct(axis, source.Position()); // 0, not -0, where there is no position
    }
}

void MatrixInvert(const matrix3x4_t& in, matrix3x4_t& out) {
    // Read before the call below, which may overwrite in. Column 0 speaks for all three axes. With
    // a scale of 2 this is 4: the transposed axes still carry 2, and 2 / 4 gives the 1/2 that the
    // inverse needs, for the position as well.
    const float scaleSqr = in.Column(0).LengthSqr();
    MatrixInvertRigid(in, out);
    // Transposed, the matrix still has its scale; the inverse has one over it.
    if (std::abs(scaleSqr - 1.0f) < 0.001f || scaleSqr == 0) return;
    for (auto& row : out.m)
        for (float& element : row) element *= 1.0f / scaleSqr;
}

bool MatrixInverseGeneral(const matrix3x4_t& in, matrix3x4_t& out) {
    const Vector x = in.Column(0), y = in.Column(1), z = in.Column(2), position = in.Position();
    // Each row is perpendicular to two of the axes; divided by the determinant, its product with
    // the third is 1.
    const Vector rows[] = {CrossProduct(y, z), CrossProduct(z, x), CrossProduct(x, y)};
    const float determinant = DotProduct(x, rows[0]);
    if (std::abs(determinant) < 1000 * std::numeric_limits<float>::min()) {
        out = g_MatrixIdentity;
        return false;
    }
    for (int i = 0; i < 3; ++i) {
        const Vector row = rows[i] / determinant;
        out[i][0] = row.x, out[i][1] = row.y, out[i][2] = row.z;
        out[i][3] = -DotProduct(row, position);
    }
    return true;
}

Vector MatrixDecomposeScale(const matrix3x4_t& in, matrix3x4_t& unscaled) {
    const Vector scale = MatrixColumnLengths(in);
    unscaled = in;
    // Lengths are never negative, so a mirrored matrix keeps its mirroring in unscaled.
    for (int i = 0; i < 3; ++i)
        if (scale[i] != 0) unscaled.SetColumn(i, in.Column(i) / scale[i]);
    return scale;
}

Vector MatrixColumnLengths(const matrix3x4_t& matrix) {
    return {matrix.Column(0).Length(), matrix.Column(1).Length(), matrix.Column(2).Length()};
}

// Tests the rows, which for a square matrix are orthonormal when the columns are. The negated
// comparisons also turn away NaN. Handedness is not tested, so a mirroring matrix passes.
bool MatrixIsOrthonormal(const matrix3x4_t& matrix) {
    auto row = [&](int i) { return Vector{matrix[i][0], matrix[i][1], matrix[i][2]}; };
    for (int i = 0; i < 3; ++i) {
        if (!(std::abs(1.0f - row(i).Length()) < 0.01f)) return false;
        if (!(std::abs(DotProduct(row(i), row((i + 1) % 3))) < 0.01f)) return false;
    }
    return true;
}

void TransformAABB(const matrix3x4_t& matrix, const Vector& mins, const Vector& maxs, Vector& newMins,
                   Vector& newMaxs) {
    // Absolute values add up the farthest reach of any corner without visiting all eight. A
    // quarter turn about Z makes half extents of 1, 2, 3 into 2, 1, 3.
    const Vector center = (mins + maxs) * 0.5f;
    const Vector extents = maxs - center;
    const Vector newCenter = matrix.TransformVector(center);
    Vector newExtents;
    for (int i = 0; i < 3; ++i) {
        newExtents[i] = std::abs(matrix[i][0] * extents.x) + std::abs(matrix[i][1] * extents.y) +
                        std::abs(matrix[i][2] * extents.z);
    }
    newMins = newCenter - newExtents;
    newMaxs = newCenter + newExtents;
}
