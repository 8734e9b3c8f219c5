#pragma once
// How a curve runs from one key to the next.
//
// Each key has a curve type: how the curve arrives at the key in its second byte, how it leaves the key in its first.
// Type 0 stands for the log's default.

#include "mathlib/quaternion.h"
#include "mathlib/vector.h"
#include "morv0/strings.h"

// ROW(name, number, its name in texts, what users read)
#define CURVE_INTERPOLATIONS(ROW)                                                                                      \
    ROW(Default, 0, "default", "Default")                                                                              \
    ROW(CatmullRomNormalizeX, 1, "catmullrom_normalize_x", "Catmull-Rom (Norm X)")                                     \
    ROW(EaseIn, 2, "easein", "Ease In")                                                                                \
    ROW(EaseOut, 3, "easeout", "Ease Out")                                                                             \
    ROW(EaseInOut, 4, "easeinout", "Ease In/Out")                                                                      \
    ROW(BSpline, 5, "bspline", "B-Spline")                                                                             \
    ROW(Linear, 6, "linear_interp", "Linear Interp.")                                                                  \
    ROW(Kochanek, 7, "kochanek", "Kochanek-Bartels")                                                                   \
    ROW(KochanekEarly, 8, "kochanek_early", "Kochanek-Bartels Early")                                                  \
    ROW(KochanekLate, 9, "kochanek_late", "Kochanek-Bartels Late")                                                     \
    ROW(SimpleCubic, 10, "simple_cubic", "Simple Cubic")                                                               \
    ROW(CatmullRom, 11, "catmullrom", "Catmull-Rom")                                                                   \
    ROW(CatmullRomNormalize, 12, "catmullrom_normalize", "Catmull-Rom (Norm)")                                         \
    ROW(CatmullRomTangent, 13, "catmullrom_tangent", "Catmull-Rom (Tangent)")                                          \
    ROW(Decay, 14, "exponential_decay", "Exponential Decay")                                                           \
    ROW(Hold, 15, "hold", "Hold")                                                                                      \
    ROW(Bezier, 16, "bezier", "Bezier") /* has a name only: evaluated as Default, with a warning */

#define CURVE_INTERPOLATION(name, number, ...) name = number,
enum class CurveInterpolation_t : int { CURVE_INTERPOLATIONS(CURVE_INTERPOLATION) };
#undef CURVE_INTERPOLATION

constexpr CurveInterpolation_t GetArrivingInterpolation(int curveType) {
    return CurveInterpolation_t(curveType >> 8 & 0xff);
}
constexpr CurveInterpolation_t GetLeavingInterpolation(int curveType) { return CurveInterpolation_t(curveType & 0xff); }
constexpr int MakeCurveType(CurveInterpolation_t arriving, CurveInterpolation_t leaving) {
    return int(arriving) << 8 | int(leaving);
}
// "curve_easein_to_curve_hold", or "Ease In <-> Hold" for display.
CUtlString GetCurveTypeName(int curveType, bool forDisplay = false);

// The curve from the second point (t = 0) to the third (t = 1) of four. Unknown interpolations are reported and count
// as Default.
//
// Points of a value over time: x is the time in seconds, y the value.
Vector CurveInterpolate(CurveInterpolation_t interpolation, const Vector points[4], float t);
// Points whose three components are values.
Vector CurveInterpolateNoNormalize(CurveInterpolation_t interpolation, const Vector points[4], float t);
Quaternion CurveInterpolateQuaternion(CurveInterpolation_t interpolation, const Quaternion& start,
                                      const Quaternion& end, float t);

// What is left of 1 after `time`, when `decayTo` is left after `decayTime`.
float ExponentialDecay(float decayTo, float decayTime, float time);
