/*
 * Turns a curve type into its text and evaluates one stretch of a curve between two keys. The
 * three evaluators first pass the interpolation through one check, which reports unknown numbers,
 * and then pick a formula. Those for points take four of them, the outer two shaping the splines
 * between the inner ones, while the one for rotations knows only start and end. Ease and
 * ExponentialDecay serve both kinds.
 */
#include "curvelog/curvetypes.h"

#include "curvelog/rotations.h"
#include "mathlib/splines.h"
#include "morv0/logging.h"
#include "morv0/mathfn.h"

#include <iterator>
#include <utility>

CUtlString GetCurveTypeName(int curveType, bool forDisplay) {
    // Indexed by the interpolation's number and then by forDisplay, so the rows of
    // CURVE_INTERPOLATIONS must stay numbered from 0 in order and without gaps.
    static constexpr const char* names[][2] = {
#define CURVE_NAMES(name, number, text, display) {text, display},
        CURVE_INTERPOLATIONS(CURVE_NAMES)
#undef CURVE_NAMES
    };
    const auto nameOf = [&](CurveInterpolation_t interpolation) {
        return size_t(interpolation) < std::size(names) ? names[size_t(interpolation)][forDisplay] : "__UNKNOWN__";
    };
    return CUtlString::CreateFormatted(forDisplay ? "%s <-> %s" : "curve_%s_to_curve_%s",
                                       nameOf(GetArrivingInterpolation(curveType)),
                                       nameOf(GetLeavingInterpolation(curveType)));
}

// This is decayTo raised to time / decayTime: with 0.001 after 2 seconds, 0.032 is left after one.
// It takes a decayTo above 0 and a decayTime other than 0.
float ExponentialDecay(float decayTo, float decayTime, float time) {
    return K_expf(K_logf(decayTo) / decayTime * time);
}

// --- Evaluation -----------------------------------------------------------------------------------------

static constexpr float kQuarterTurn = 1.5707964f;

static CurveInterpolation_t CheckInterpolation(CurveInterpolation_t interpolation) {
    // The cast makes negative numbers huge, so one comparison turns away both these and everything
    // from Bezier on.
    if (uint32_t(interpolation) < uint32_t(CurveInterpolation_t::Bezier)) return interpolation;
    Warning("Unknown interpolation type %d\n", int(interpolation));
    return CurveInterpolation_t::Default;
}

// The types that only change the speed on a straight way.
static float Ease(CurveInterpolation_t interpolation, float t) {
    using enum CurveInterpolation_t;
    // All of these go from 0 to 1. At t = 0.5, EaseIn has covered 0.71 of the way, EaseOut 0.29
    // and EaseInOut half.
    switch (interpolation) {
    case EaseIn: return K_sinf(t * kQuarterTurn);
    case EaseOut: return 1 - K_sinf((t + 1) * kQuarterTurn);
    case EaseInOut: return t * t * (3 - 2 * t);
    default: return t;
    }
}

// Types that are the same whether or not x is a time.
static Vector InterpolatePoints(CurveInterpolation_t interpolation, const Vector p[4], float t) {
    using enum CurveInterpolation_t;
    Vector out;
    switch (interpolation) {
    case EaseIn:
    case EaseOut:
    case EaseInOut:
    case Linear: return VectorLerp(p[1], p[2], Ease(interpolation, t));
    case BSpline: return UniformBSpline(p[0], p[1], p[2], p[3], t, out), out;
    case SimpleCubic: return CubicSpline(p[0], p[1], p[2], p[3], t, out), out;
    case Hold: return {0, p[1].y, 0};
    case Decay: {
        const float duration = p[2].x - p[1].x;
        // Without a positive duration the start value stays. Otherwise a way from 0 to 100 stands
        // at 96.8 at t = 0.5 and at 99.9 at t = 1, so the end value is just missed.
        const float left = duration > 0 ? ExponentialDecay(0.001f, duration, t * duration) : 1;
        return {0, p[1].y + (p[2].y - p[1].y) * (1 - left), 0};
    }
    // CatmullRom comes here, and from CurveInterpolateNoNormalize also Default and the other
    // Catmull-Rom types, for which it has no case of its own.
    default: return CatmullRomSpline(p[0], p[1], p[2], p[3], t);
    }
}

using KochanekBartels = decltype(KochanekBartelsSpline);
static Vector InterpolateKochanekBartels(KochanekBartels& spline, CurveInterpolation_t type, const Vector p[4],
                                         float t) {
    using enum CurveInterpolation_t;
    const float bias = type == KochanekEarly ? -1 : type == KochanekLate ? 1 : 0;
    Vector out;
    spline(0.77f, bias, 0.77f, p[0], p[1], p[2], p[3], t, out);
    return out;
}

Vector CurveInterpolate(CurveInterpolation_t interpolation, const Vector p[4], float t) {
    using enum CurveInterpolation_t;
    Vector out;
    switch (const CurveInterpolation_t known = CheckInterpolation(interpolation)) {
    case Default:
    case CatmullRomNormalizeX: return CatmullRomSplineNormalizeX(p[0], p[1], p[2], p[3], t, out), out;
    case Kochanek:
    case KochanekEarly:
    case KochanekLate: return InterpolateKochanekBartels(KochanekBartelsSplineNormalizeX, known, p, t);
    case CatmullRomNormalize: return CatmullRomSplineNormalize(p[0], p[1], p[2], p[3], t, out), out;
    case CatmullRomTangent: return CatmullRomSplineTangent(p[0], p[1], p[2], p[3], t, out), out;
    default: return InterpolatePoints(known, p, t);
    }
}

Vector CurveInterpolateNoNormalize(CurveInterpolation_t interpolation, const Vector p[4], float t) {
    using enum CurveInterpolation_t;
    switch (const CurveInterpolation_t known = CheckInterpolation(interpolation)) {
    case Kochanek:
    case KochanekEarly:
    case KochanekLate: return InterpolateKochanekBartels(KochanekBartelsSpline, known, p, t);
    default: return InterpolatePoints(known, p, t);
    }
}

// Without neighbouring keys there is no spline: such types pass through Ease unchanged and turn
// evenly from start to end.
Quaternion CurveInterpolateQuaternion(CurveInterpolation_t interpolation, const Quaternion& start,
                                      const Quaternion& end, float t) {
    using enum CurveInterpolation_t;
    const CurveInterpolation_t known = CheckInterpolation(interpolation);
    if (known == Hold) return start;
    // The decay has the same course as that of numbers: a thousandth of the way is left at the end.
    const float way = known == Decay ? 1 - ExponentialDecay(0.001f, 1, t) : Ease(known, t);
    return QuaternionFastSlerp(start, end, way);
}
