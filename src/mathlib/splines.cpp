/*
 * Evaluates cubic curves between two points and easing curves over time, each directly from its
 * arguments with nothing stored. The variants spaced along x first move the outer points and then
 * use the ordinary spline, while the cubic without outer points is a Hermite curve with empty
 * tangents. Gain is put together from two halves of Bias, and the deceleration curve is the end
 * minus the distance that remains.
 */
#include "mathlib/splines.h"

#include "mathlib/clamp.h"
#include "morv0/mathfn.h"

#include <limits>

// The smallest normal positive float: a lower limit that keeps divisors above 0 and 1 / bias
// finite.
static constexpr float kSmallest = std::numeric_limits<float>::min();

Vector CatmullRomSpline(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t) {
    // Nested powers of t. The slope at p2 is half of p3 - p1, and at p3 half of p4 - p2, so
    // neighbouring pieces join smoothly.
    return p2 + t * (0.5f * (p3 - p1) +
                     t * ((p1 - 2.5f * p2 + 2.0f * p3 - 0.5f * p4) + t * (1.5f * (p2 - p3) + 0.5f * (p4 - p1))));
}

void CatmullRomSplineTangent(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t,
                             Vector& out) {
    // The derivative of CatmullRomSpline by t, not brought to length 1.
    out = 1.5f * t * t * (3.0f * (p2 - p3) + p4 - p1) + t * (2.0f * p1 - 5.0f * p2 + 4.0f * p3 - p4) + 0.5f * (p3 - p1);
}

void CatmullRomSplineNormalize(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t,
                               Vector& out) {
    const float distance = (p3 - p2).Length();
    out = CatmullRomSpline(
        p2 + distance * VectorNormalized(p1 - p2), p2, p3, p3 + distance * VectorNormalized(p4 - p3), t);
}

namespace {

struct OuterPoints {
    Vector p1, p4;
};

OuterPoints SpacedAlongX(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4) {
    OuterPoints outer{p1, p4};
    const float dx = p3.x - p2.x;
    // A factor of 0 would pull both outer points onto p2 and p3.
    if (dx == 0) return outer;
    // Scaling the whole offset keeps its slope. With x at 0, 4 and 6 for p1 to p3 the factor is 2
    // / 4, which moves p1 to x = 2. Once both outer points are spaced like this, x grows evenly
    // with t.
    if (p1.x != p2.x) outer.p1 = p2 + (p1 - p2) * (dx / (p2.x - p1.x));
    if (p4.x != p3.x) outer.p4 = p3 + (p4 - p3) * (dx / (p4.x - p3.x));
    return outer;
}

} // namespace

void CatmullRomSplineNormalizeX(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t,
                                Vector& out) {
    const OuterPoints outer = SpacedAlongX(p1, p2, p3, p4);
    out = CatmullRomSpline(outer.p1, p2, p3, outer.p4, t);
}

void KochanekBartelsSpline(float tension, float bias, float continuity, const Vector& p1, const Vector& p2,
                           const Vector& p3, const Vector& p4, float t, Vector& out) {
    // a and b weigh p2 - p1 and p3 - p2 in the tangent at p2, c and d weigh p3 - p2 and p4 - p3 in
    // the one at p3. With all three settings 0 they are 1 and the curve is Catmull-Rom; a tension
    // of 1 makes both tangents 0.
    const float a = (1 - tension) * (1 + continuity) * (1 + bias);
    const float b = (1 - tension) * (1 - continuity) * (1 - bias);
    const float c = (1 - tension) * (1 - continuity) * (1 + bias);
    const float d = (1 - tension) * (1 + continuity) * (1 - bias);
    const Vector cubic = -a * p1 + (4 + a - b - c) * p2 + (-4 + b + c - d) * p3 + d * p4;
    const Vector square = 2 * a * p1 + (-6 - 2 * a + 2 * b + c) * p2 + (6 - 2 * b - c + d) * p3 - d * p4;
    const Vector linear = -a * p1 + (a - b) * p2 + b * p3;
    out = 0.5f * t * (t * (t * cubic + square) + linear) + p2;
}

void KochanekBartelsSplineNormalizeX(float tension, float bias, float continuity, const Vector& p1, const Vector& p2,
                                     const Vector& p3, const Vector& p4, float t, Vector& out) {
    const OuterPoints outer = SpacedAlongX(p1, p2, p3, p4);
    KochanekBartelsSpline(tension, bias, continuity, outer.p1, p2, p3, outer.p4, t, out);
}

void UniformBSpline(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t, Vector& out) {
    const float t2 = t * t, t3 = t2 * t;
    // The weights add up to 6. At t = 0 they are 1, 4, 1 and 0, so the curve starts near p2 but
    // not on it.
    out = ((1 - 3 * t + 3 * t2 - t3) * p1 + (4 - 6 * t2 + 3 * t3) * p2 + (1 + 3 * t + 3 * t2 - 3 * t3) * p3 + t3 * p4) /
          6.0f;
}

void HermiteSpline(const Vector& p1, const Vector& p2, const Vector& d1, const Vector& d2, float t, Vector& out) {
    const float t2 = t * t, t3 = t2 * t, start = 2 * t3 - 3 * t2 + 1;
    out = start * p1 + (1 - start) * p2 + (t3 - 2 * t2 + t) * d1 + (t3 - t2) * d2;
}

void CubicSpline(const Vector&, const Vector& p2, const Vector& p3, const Vector&, float t, Vector& out) {
    // With no tangents only the blend of the two points is left: t = 0.25 is about 0.16 of the
    // way, t = 0.5 is half.
    HermiteSpline(p2, p3, {}, {}, t, out);
}

void CubicSplineNormalizeX(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4, float t,
                           Vector& out) {
    CubicSpline(p1, p2, p3, p4, t, out);
}

float Bias(float x, float bias) {
    x = ClampFloat(x, 0, 1);
    // An x of 0.5 gives the bias itself: for 0.25, 0.5 / (0.5 · 2 + 1) = 0.25.
    return x / ((1 - x) * (1 / ClampFloat(bias, kSmallest, 1) - 2) + 1);
}

// The second half mirrors the first, and both meet at 0.5. A gain of 0.75 takes x = 0.25 to 0.125.
float Gain(float x, float gain) { return x < 0.5f ? Bias(2 * x, 1 - gain) / 2 : 1 - Bias(2 - 2 * x, 1 - gain) / 2; }

float CosineEase(float x) { return (1 - K_cosf(x * 3.14159274f)) * 0.5f; }

float DecelerationRemaining(float distance, float deceleration, float time) {
    // The rate takes the sign of the distance, so their quotient is not negative and movement
    // works both ways.
    const float rate = std::copysign(ClampFloat(deceleration, kSmallest, INFINITY), distance);
    const float duration = std::sqrt(distance / rate);
    // Never above 0, and 0 from the arrival on, so the curve does not turn back. Distance 100 and
    // deceleration 4 last 5; at time 2, left is -3 and 9 · 4 = 36 remain.
    const float left = std::min(time, duration) - duration;
    return left * left * rate;
}

float DecelerationCurve(float start, float end, float deceleration, float time) {
    return end - DecelerationRemaining(end - start, deceleration, time);
}
