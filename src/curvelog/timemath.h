#pragma once
// Adding, moving and scaling times. The results stay within the smallest and the largest time.

#include "common/dmetime.h"

#include <algorithm>

inline constexpr DmeTime_t kInvalidTime{-2147483647 - 1};
inline constexpr DmeTime_t kSmallestTime{-2147483647};
inline constexpr DmeTime_t kLargestTime{2147483647};

constexpr DmeTime_t TimeFromTicks(double ticks) { // towards 0
    return {int32_t(std::clamp(ticks, double(kSmallestTime.m_nTicks), double(kLargestTime.m_nTicks)))};
}
constexpr DmeTime_t AddTicks(DmeTime_t time, int64_t ticks) { return TimeFromTicks(double(time.m_nTicks + ticks)); }
constexpr DmeTime_t operator+(DmeTime_t a, DmeTime_t b) { return AddTicks(a, b.m_nTicks); }
constexpr DmeTime_t operator-(DmeTime_t a, DmeTime_t b) { return AddTicks(a, -int64_t(b.m_nTicks)); }

// To the nearest tick.
inline DmeTime_t operator*(DmeTime_t time, float scale) { return time *= scale; }
inline DmeTime_t operator/(DmeTime_t time, float divisor) { return time /= divisor; }
