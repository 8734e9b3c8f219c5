#pragma once
// The math functions of all code whose results are stored: one place that decides how they are computed.

#include <cmath>

inline float K_sinf(float x) { return std::sin(x); }
inline float K_cosf(float x) { return std::cos(x); }
inline float K_tanf(float x) { return std::tan(x); }
inline float K_asinf(float x) { return std::asin(x); }
inline float K_acosf(float x) { return std::acos(x); }
inline float K_atanf(float x) { return std::atan(x); }
inline float K_atan2f(float y, float x) { return std::atan2(y, x); }
inline float K_sinhf(float x) { return std::sinh(x); }
inline float K_coshf(float x) { return std::cosh(x); }
inline float K_tanhf(float x) { return std::tanh(x); }
inline float K_expf(float x) { return std::exp(x); }
inline float K_exp2f(float x) { return std::exp2(x); }
inline float K_logf(float x) { return std::log(x); }
inline float K_log2f(float x) { return std::log2(x); }
inline float K_log10f(float x) { return std::log10(x); }
inline float K_powf(float x, float y) { return std::pow(x, y); }
inline float K_fmodf(float x, float y) { return std::fmod(x, y); } // has the sign of x
inline float K_roundf(float x) { return std::round(x); }           // halves away from zero
inline float K_frexpf(float x, int* exponent) { return std::frexp(x, exponent); }
inline double K_acosd(double x) { return std::acos(x); }
inline double K_cosd(double x) { return std::cos(x); }

inline void K_sincosf(float x, float* sine, float* cosine) {
    *sine = K_sinf(x);
    *cosine = K_cosf(x);
}
