/*
 * Keeps a constant table of math functions for expressions, each row with a name, an argument
 * count, a flag and a function that reads its arguments from a float array. Two accessors hand out
 * the table and its size, which belong together since no row marks the end.
 */
#include "genericexpr/builtins.h"

#include <cmath>
#include <iterator>

namespace {

float Smoothstep(float from, float to, float value) {
    // When from equals to, this is 0 / 0 or an infinity, which the next line turns into 0 or 1.
    float t = (value - from) / (to - from);
    // The comparison is negated so that NaN gives 0, too; a plain t < 0 would let it through.
    t = !(t >= 0) ? 0 : t > 1 ? 1 : t;
    // Smoothstep(0, 10, 2.5) has t = 0.25 and gives 0.1875 - 0.03125 = 0.15625.
    return 3.0f * (t * t) - 2 * (t * t) * t;
}

// A row: the arguments are a0, a1 and a2.
#define ROW(name, count, result)                                                                                       \
    {                                                                                                                  \
        name, count, 1, [](CGenericExprEvalContext*, const float* a, int) -> float {                                   \
            const float a0 = a[0], a1 = count > 1 ? a[1] : 0, a2 = count > 2 ? a[2] : 0;                               \
            (void)a1, (void)a2;                                                                                        \
            return result;                                                                                             \
        }                                                                                                              \
    }

// Every row has flag 1, so none may use the context, which is null when the compiler folds a call.
// A row reads no more of the array than its argument count. Clamp tests the lower bound first:
// clamp(5, 10, 0) is 10, and NaN gives a1.
constexpr GenericExprBuiltin_t g_GenericExprBuiltins[] = {
    ROW("sin", 1, std::sin(a0)),
    ROW("cos", 1, std::cos(a0)),
    ROW("tan", 1, std::tan(a0)),
    ROW("asin", 1, std::asin(a0)),
    ROW("acos", 1, std::acos(a0)),
    ROW("atan", 1, std::atan(a0)),
    ROW("sinh", 1, std::sinh(a0)),
    ROW("cosh", 1, std::cosh(a0)),
    ROW("tanh", 1, std::tanh(a0)),
    ROW("frac", 1, a0 - std::floor(a0)),
    ROW("saturate", 1,
        !(a0 >= 0) ? 0.0f
        : a0 < 1   ? a0
                   : 1.0f),
    ROW("floor", 1, std::floor(a0)),
    ROW("ceil", 1, a0 == 0 ? a0 : std::ceil(a0) + 0.0f), // never -0 for -0.5
    ROW("round", 1, std::round(a0)),
    ROW("log", 1, std::log(a0)),
    ROW("log2", 1, std::log2(a0)),
    ROW("log10", 1, std::log10(a0)),
    ROW("exp", 1, std::exp(a0)),
    ROW("exp2", 1, std::exp2(a0)),
    ROW("sqrt", 1, std::sqrt(a0)),
    ROW("rsqrt", 1, 1 / std::sqrt(a0)),
    ROW("sign", 1,
        a0 > 0   ? 1.0f
        : a0 < 0 ? -1.0f
                 : 0.0f),
    ROW("abs", 1, std::fabs(a0)),
    ROW("pow", 2, std::pow(a0, a1)),
    ROW("min", 2, a1 < a0 ? a1 : a0),
    ROW("max", 2, a1 > a0 ? a1 : a0),
    ROW("clamp", 3,
        !(a0 >= a1) ? a1
        : a2 < a0   ? a2
                    : a0),
    ROW("lerp", 3, (1 - a2) * a0 + a2 * a1),
    ROW("smoothstep", 3, Smoothstep(a0, a1, a2)),
    ROW("sqr", 1, a0* a0),
    ROW("deg2rad", 1, a0 * 0.017453292f),
    ROW("rad2deg", 1, a0 * 57.295776f),
    ROW("length2d", 2, std::sqrt(a0* a0 + a1 * a1)),
    ROW("length3d", 3, std::sqrt((a0 * a0 + a1 * a1) + a2 * a2)),
};
#undef ROW

} // namespace

int GetGenericExprBuiltinCount() { return int(std::size(g_GenericExprBuiltins)); }
const GenericExprBuiltin_t* GetGenericExprBuiltins() { return g_GenericExprBuiltins; }
