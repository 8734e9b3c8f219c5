/*
 * Rounds seconds, scaled times and frame times to whole ticks through Nearest, where a half goes
 * up: 2.5 becomes 3 and -2.5 becomes -2.
 */
#include "common/dmetime.h"

#include "morv0/parse.h"

#include <algorithm>
#include <cmath>

template <class T> static DmeTime_t Nearest(T ticks) { return {TruncateTo<int32_t>(std::floor(ticks + T(0.5)))}; }

DmeTime_t DmeTime_t::FromSeconds(float seconds) { return Nearest(seconds * float(TICKS_PER_SECOND)); }
DmeTime_t DmeTime_t::FromSeconds(double seconds) { return Nearest(seconds * double(TICKS_PER_SECOND)); }

DmeTime_t DmeTime_t::operator*=(float scale) { return *this = Nearest(float(m_nTicks) * scale); }
DmeTime_t DmeTime_t::operator/=(float divisor) { return *this = Nearest(float(m_nTicks) / divisor); }

float DmeTime_t::GetFractionBetween(DmeTime_t start, DmeTime_t end, bool clamp) const {
    if (start == end) return 0;
    // 64 bits, since two 32-bit times can lie further apart than 32 bits hold.
    const int64_t length = int64_t(end.m_nTicks) - start.m_nTicks;
    int64_t passed = int64_t(m_nTicks) - start.m_nTicks;
    if (clamp) passed = std::min(std::max<int64_t>(passed, 0), length);
    return float(passed) / float(length);
}

int64_t DmeTime_t::CurrentFrame(DmeFramerate_t rate, int rounding) const {
    const int64_t n = rate.m_nNumerator, d = rate.m_nDenominator;
    const int64_t p = m_nTicks * n;
    if (m_nTicks >= 0) {
        // Adding n counts one tick more: at 24 / 10000 frame 2 starts at tick 833, whose 19992 /
        // 10000 would be frame 1, while 20016 gives 2.
        const int64_t offsets[] = {d / 2, n, d - n, n};
        return (p + (rounding >= 0 && rounding < 4 ? offsets[rounding] : 0)) / d;
    }
    // Division truncates towards zero, so these offsets pull the quotient down: with rounding 1,
    // tick -833 gives -29968 / 10000, frame -2.
    const int64_t offsets[] = {n - d / 2, n - d};
    return (p + (rounding >= 0 && rounding < 2 ? offsets[rounding] : 0)) / d;
}

DmeTime_t DmeTime_t::NextFrameTime(DmeFramerate_t rate) const {
    const double next = double(CurrentFrame(rate, 1) + 1);
    return Nearest(next * rate.m_nDenominator / rate.m_nNumerator);
}
