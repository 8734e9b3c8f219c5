/*
 * Folds the square along the diamond |x| + |y| = 1, so that the inside becomes the upper half and
 * the four outer triangles the lower.
 */
#include "meshprocessing/spheresampling.h"

#include "morv0/mathfn.h"

Vector SquareToSphereEqualArea(float u, float v) {
    const float x = 2 * u - 1, y = 2 * v - 1;
    const float d = 1 - (std::abs(x) + std::abs(y)); // above 0 on the upper half
    const float r = 1 - std::abs(d);
    // r is 0 at the middle and at the corners.
    const float eighthTurns = r != 0 ? (std::abs(y) - std::abs(x)) / r + 1 : 1;
    float sine, cosine;
    K_sincosf(eighthTurns * 0.785398163f, &sine, &cosine);
    const float radius = r * std::sqrt(2 - r * r);
    return {std::copysign(cosine * radius, x), std::copysign(sine * radius, y), d >= 0 ? 1 - r * r : r * r - 1};
}
