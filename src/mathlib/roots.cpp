/*
 * Solves quadratics by the usual formula and cubics by dividing out the leading factor and
 * shifting away the square term. A leading factor of 0 hands the equation down to the next lower
 * degree. Cubics are worked out in double and rounded to float at the end.
 */
#include "mathlib/roots.h"

#include "morv0/mathfn.h"

#include <algorithm>
#include <numbers>

// What is not a number counts as 0.
static bool IsZero(float x) { return !(x < 0 || x > 0); }

bool SolveQuadratic(float a, float b, float c, float& root1, float& root2) {
    if (!IsZero(a)) {
        const float discriminant = b * b - 4 * a * c;
        if (!(discriminant >= 0)) return false;
        const float root = std::sqrt(discriminant), scale = 0.5f / a;
        root1 = (root - b) * scale;
        root2 = (-b - root) * scale;
        return true;
    }
    // A constant other than 0 has no root; 0 = 0 holds everywhere and gives 0.
    if (IsZero(b) && !IsZero(c)) return false;
    root1 = root2 = IsZero(b) ? 0 : -c / b;
    return true;
}

int SolveCubic(float a, float b, float c, float d, float roots[3]) {
    if (!IsZero(a)) return SolveMonicCubic(b / a, c / a, d / a, roots);
    return SolveQuadratic(b, c, d, roots[0], roots[1]) ? 2 : 0;
}

int SolveMonicCubic(float b, float c, float d, float roots[3]) {
    // With x = t - b/3 the equation is t³ + p·t + q = 0.
    const double center = b / -3.0;
    const double p = c - double(b) * b / 3.0;
    const double q = 2.0 * b * b * b / 27.0 - double(b) * c / 3.0 + d;
    const double discriminant = q * q / 4.0 + p * p * p / 27.0;

    // One real root, or three that coincide. Otherwise p is negative, which the root of p / -3
    // below needs.
    if (discriminant > 0 || (p == 0 && q == 0)) {
        const double root = std::sqrt(discriminant);
        roots[0] = float(std::cbrt(-q / 2.0 + root) + std::cbrt(-q / 2.0 - root) + center);
        return 1;
    }
    // Three roots lie evenly around a circle, seen along one axis.
    const double radius = 2.0 * std::sqrt(p / -3.0);
    // Rounding can push this past 1, where the arc cosine has no value. x³ - 7x + 6 gives 2, -3, 1
    // in this order.
    const double cosine = std::clamp(-q / (radius * radius * radius / 4.0), -1.0, 1.0);
    const double angle = K_acosd(cosine) / 3.0;
    for (int i = 0; i < 3; ++i) roots[i] = float(radius * K_cosd(angle + i * (2.0 * std::numbers::pi / 3.0)) + center);
    return 3;
}
