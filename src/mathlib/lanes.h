#pragma once
// The same formula for one value and for four side by side.
//
// A function template over T runs with T = float and with T = Float4, whose lanes never meet, so that both give the
// same results. Comparing Float4s gives a mask that `?:` takes.

#include <cmath>
#include <immintrin.h>

using Float4 = float __attribute__((vector_size(16)));

inline float SquareRoot(float x) { return std::sqrt(x); }
inline Float4 SquareRoot(Float4 x) { return _mm_sqrt_ps(x); }

// A value for T, in every lane.
template <class T> T Splat(float x) { return T{} + x; }

// From four records of four floats to four lanes each, and back.
inline void Transpose(Float4& a, Float4& b, Float4& c, Float4& d) { _MM_TRANSPOSE4_PS(a, b, c, d); }
