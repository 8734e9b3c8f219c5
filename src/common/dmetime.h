#pragma once
// Times of animations and films, in ticks of a ten-thousandth of a second.

#include <compare>
#include <cstdint>

// Frames for each tick, as a fraction: 24 frames a second are 24 / 10000. Neither number is 0.
struct DmeFramerate_t {
    uint16_t m_nNumerator = 24;
    uint16_t m_nDenominator = 10000;
};

struct DmeTime_t {
    static constexpr int TICKS_PER_SECOND = 10000;

    int32_t m_nTicks = 0;

    auto operator<=>(const DmeTime_t&) const = default;

    // To the nearest tick. A time that doesn't fit becomes -2147483648 ticks. The results of floats are computed as
    // floats, which stored animations depend on.
    static DmeTime_t FromSeconds(float seconds);
    static DmeTime_t FromSeconds(double seconds);
    double GetSeconds() const { return m_nTicks * 0.0001; }

    DmeTime_t operator*=(float scale);
    DmeTime_t operator/=(float divisor);

    // Where the time lies between two others: 0 at the start, 1 at the end, 0 also when they are equal. `clamp` keeps
    // it within them.
    float GetFractionBetween(DmeTime_t start, DmeTime_t end, bool clamp) const;
    // From the start up to, and without, the end.
    bool IsInRange(DmeTime_t start, DmeTime_t end) const { return start <= *this && *this < end; }

    // 0 rounds to the nearest frame. 1 counts the last tick before a frame as part of it, so that a frame's time, which
    // is rounded to ticks itself, leads back to the frame.
    int64_t CurrentFrame(DmeFramerate_t rate, int rounding) const;
    DmeTime_t NextFrameTime(DmeFramerate_t rate) const;
};
