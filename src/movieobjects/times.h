#pragma once
// Moving and scaling times. The ends of time stay where they are.

#include "curvelog/timeselection.h"

#include <algorithm>

inline DmeTime_t ShiftTime(DmeTime_t time, DmeTime_t offset) {
    const int64_t ticks = int64_t(time.m_nTicks) + offset.m_nTicks;
    return {int32_t(std::clamp<int64_t>(ticks, kSmallestTime.m_nTicks, kLargestTime.m_nTicks))};
}
inline DmeTime_t NegateTime(DmeTime_t time) { return {-std::max(time, kSmallestTime).m_nTicks}; }
inline DmeTime_t ScaleTime(DmeTime_t time, float scale) { return time *= scale; }
inline DmeTime_t DivideTime(DmeTime_t time, float divisor) { return time /= divisor; }
