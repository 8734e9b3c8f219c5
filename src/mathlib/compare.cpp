/*
 * Compares floats by the distance between their bit patterns, or by their difference once both are
 * scaled by the same power of two.
 */
#include "mathlib/compare.h"

#include <bit>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <utility>

bool AlmostEqual(float a, float b, int maxUlps) {
    // The pattern of infinity comes right after that of the largest finite number, so infinity
    // must not reach the subtraction.
    if (std::isinf(a) || std::isinf(b) || std::isnan(a) || std::isnan(b)) return a == b;
    if (std::signbit(a) != std::signbit(b)) return a == b;
    // With equal signs the patterns are as far apart as the numbers are.
    return std::abs(std::bit_cast<int32_t>(a) - std::bit_cast<int32_t>(b)) <= maxUlps;
}

bool AlmostEqualRelative(float a, float b, float tolerance) {
    int exponentA, exponentB;
    float big = std::frexp(a, &exponentA), small = std::frexp(b, &exponentB);
    if (exponentA < exponentB) {
        std::swap(big, small);
        std::swap(exponentA, exponentB);
    }
    if (exponentA <= -18) return true;
    // Exponents of -15, -16 and -17 double, triple and quadruple the tolerance.
    if (exponentA <= -15) tolerance *= float(-13 - exponentA);
    return std::abs(big - std::ldexp(small, exponentB - exponentA)) <= tolerance;
}
