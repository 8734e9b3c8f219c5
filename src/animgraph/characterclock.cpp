/*
 * Sorts each step into going on, returning or breaking off, by the stretch already played.
 */
#include "animgraph/characterclock.h"

#include <algorithm>
#include <utility>

ClockStep CCharacterClock::TakeStep(float from, float to) {
    const bool isLong = to >= from + kPause;
    const bool isElsewhere = isLong || from >= m_flTime + kPause || from + kPause <= m_flFirstTime;
    // The exchange comes first so that the flag is used up even when the times alone decide.
    if (!std::exchange(m_bWasAway, false) && !isElsewhere) return ClockStep::Next;
    return isLong || from != m_flTime ? ClockStep::Break : ClockStep::Return;
}

void CCharacterClock::Seek(float time) {
    if (m_bWasAway) return; // its data stays where it is until the next update
    m_flTime = time;
    m_flFirstTime = std::min(m_flFirstTime, time);
}

void CCharacterClock::Load(float time) {
    m_flTime = time;
    m_bWasAway = true;
}
