/*
 * Defines plain float structs of two, three and four components and the arithmetic on them as
 * small functions outside the structs. Compound assignments and products with the number in front
 * go through the basic operators, so each formula stands in one place. Indexes and divisors are
 * not checked. Layout matters as much as the math, since indexing and SIMD loads rely on the
 * components lying next to each other in order.
 */
#pragma once
// Points and directions: Vector in space, Vector2D in the plane, Vector4D for homogeneous points and planes.
//
// Space is right-handed with X forward, Y left and Z up. Components start at 0, are built as `Vector(1, 2, 3)` or
// `Vector{1, 2, 3}`, and are numbered x = 0, y = 1 and so on. Multiplying two vectors multiplies their components.

#include <algorithm>
#include <cmath>

// Three floats and nothing else, 12 bytes. A further member or a virtual function would break
// VectorAligned's size check and the layout of CTransform, where scale has to follow the position
// directly.
struct Vector {
    float x = 0, y = 0, z = 0;

    // Treats the struct as an array of floats, so i must be 0 to 2 and the members must stay in
    // this order. The cast rules out constexpr.
    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    const float& operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }
    // Compares exactly, without a tolerance: 0 equals -0, and a vector with a NaN does not equal
    // itself.
    constexpr bool operator==(const Vector&) const = default;

    // Saves the square root where lengths are only compared: (3, 4, 0) gives 25 for a length of 5.
    // Components beyond about 1.8e19 overflow to infinity when squared.
    constexpr float LengthSqr() const { return x * x + y * y + z * z; }
    float Length() const { return std::sqrt(LengthSqr()); }
    // No component is infinite or not a number.
    bool IsValid() const { return std::isfinite(x) && std::isfinite(y) && std::isfinite(z); }
};

constexpr Vector operator-(const Vector& a) { return {-a.x, -a.y, -a.z}; }
constexpr Vector operator+(const Vector& a, const Vector& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr Vector operator-(const Vector& a, const Vector& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr Vector operator*(const Vector& a, const Vector& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
constexpr Vector operator*(const Vector& a, float s) { return {a.x * s, a.y * s, a.z * s}; }
constexpr Vector operator*(float s, const Vector& a) { return a * s; }
// With s = 0, nonzero components become infinite and zero ones NaN.
constexpr Vector operator/(const Vector& a, float s) { return {a.x / s, a.y / s, a.z / s}; }
// The right side is complete before the assignment, so a vector may be added to itself.
constexpr Vector& operator+=(Vector& a, const Vector& b) { return a = a + b; }
constexpr Vector& operator-=(Vector& a, const Vector& b) { return a = a - b; }
constexpr Vector& operator*=(Vector& a, const Vector& b) { return a = a * b; }
constexpr Vector& operator*=(Vector& a, float s) { return a = a * s; }
constexpr Vector& operator/=(Vector& a, float s) { return a = a / s; }

// Zero for perpendicular vectors, negative when they point more apart than together. (1, 2, 3) and
// (4, 5, 6) give 32.
constexpr float DotProduct(const Vector& a, const Vector& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
// Follows the right-hand rule: (1, 0, 0) and (0, 1, 0) give (0, 0, 1), and swapping the arguments
// flips the sign. Parallel vectors give zero.
constexpr Vector CrossProduct(const Vector& a, const Vector& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
// Works per component, so the result may be neither input: (1, 5, 0) and (2, 3, 4) give (1, 3, 0).
// Folding points with this and VectorMax yields the corners of their bounding box.
constexpr Vector VectorMin(const Vector& a, const Vector& b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)};
}
constexpr Vector VectorMax(const Vector& a, const Vector& b) {
    return {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)};
}
// Gives the vector length 1 and returns the length it had. A vector of length 0 stays as it is.
float VectorNormalize(Vector& v);
// Works on its own copy, so the caller's vector is unchanged. A zero vector comes back as zero, so
// the result does not always have length 1.
inline Vector VectorNormalized(Vector v) {
    VectorNormalize(v);
    return v;
}

// t is not clamped: from 0 to 10, t = 0.25 gives 2.5 and t = 1.5 gives 15. At t = 1 rounding may
// miss b slightly.
constexpr Vector VectorLerp(const Vector& a, const Vector& b, float t) { return a + (b - a) * t; }

// A Vector on a 16-byte boundary, so that it loads as one SIMD value. w carries nothing.
struct alignas(16) VectorAligned : Vector {
    // Fills the last four bytes that a SIMD load reads. The operators take the Vector base, so
    // arithmetic on this type returns a plain Vector without w.
    float w = 0;
};
static_assert(sizeof(VectorAligned) == 16);

struct Vector2D {
    float x = 0, y = 0;

    // i must be 0 or 1.
    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    const float& operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }
    constexpr bool operator==(const Vector2D&) const = default;

    constexpr float LengthSqr() const { return x * x + y * y; }
    float Length() const { return std::sqrt(LengthSqr()); }
};

constexpr Vector2D operator-(const Vector2D& a) { return {-a.x, -a.y}; }
constexpr Vector2D operator+(const Vector2D& a, const Vector2D& b) { return {a.x + b.x, a.y + b.y}; }
constexpr Vector2D operator-(const Vector2D& a, const Vector2D& b) { return {a.x - b.x, a.y - b.y}; }
constexpr Vector2D operator*(const Vector2D& a, const Vector2D& b) { return {a.x * b.x, a.y * b.y}; }
constexpr Vector2D operator*(const Vector2D& a, float s) { return {a.x * s, a.y * s}; }
constexpr Vector2D operator*(float s, const Vector2D& a) { return a * s; }
constexpr Vector2D operator/(const Vector2D& a, float s) { return {a.x / s, a.y / s}; }
constexpr Vector2D& operator+=(Vector2D& a, const Vector2D& b) { return a = a + b; }
constexpr Vector2D& operator-=(Vector2D& a, const Vector2D& b) { return a = a - b; }
constexpr Vector2D& operator*=(Vector2D& a, float s) { return a = a * s; }
constexpr Vector2D& operator/=(Vector2D& a, float s) { return a = a / s; }
constexpr float DotProduct(const Vector2D& a, const Vector2D& b) { return a.x * b.x + a.y * b.y; }

struct Vector4D {
    float x = 0, y = 0, z = 0, w = 0;

    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    const float& operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }
    constexpr bool operator==(const Vector4D&) const = default;

    // Drops w without dividing by it, which suits planes, whose normal is in x, y and z.
    constexpr Vector XYZ() const { return {x, y, z}; }
    // Includes w. For the length of a plane's normal, take XYZ() first.
    constexpr float LengthSqr() const { return x * x + y * y + z * z + w * w; }
    float Length() const { return std::sqrt(LengthSqr()); }
};

constexpr Vector4D operator-(const Vector4D& a) { return {-a.x, -a.y, -a.z, -a.w}; }
constexpr Vector4D operator+(const Vector4D& a, const Vector4D& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w};
}
constexpr Vector4D operator-(const Vector4D& a, const Vector4D& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w};
}
constexpr Vector4D operator*(const Vector4D& a, const Vector4D& b) {
    return {a.x * b.x, a.y * b.y, a.z * b.z, a.w * b.w};
}
// Scales w too, so a homogeneous point stays the same point for any s other than 0.
constexpr Vector4D operator*(const Vector4D& a, float s) { return {a.x * s, a.y * s, a.z * s, a.w * s}; }
constexpr Vector4D operator*(float s, const Vector4D& a) { return a * s; }
constexpr Vector4D operator/(const Vector4D& a, float s) { return {a.x / s, a.y / s, a.z / s, a.w / s}; }
constexpr Vector4D& operator+=(Vector4D& a, const Vector4D& b) { return a = a + b; }
constexpr Vector4D& operator-=(Vector4D& a, const Vector4D& b) { return a = a - b; }
constexpr Vector4D& operator*=(Vector4D& a, float s) { return a = a * s; }
constexpr Vector4D& operator/=(Vector4D& a, float s) { return a = a / s; }
// With a plane (n, w) for n·p = w and a point (p, -1), this gives n·p - w, which is zero on the
// plane.
constexpr float DotProduct(const Vector4D& a, const Vector4D& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}
