#pragma once
// Until when a character has played, and how an update follows on that.
//
//     const ClockStep step = m_Clock.TakeStep(previousTime, time); // once for each update
//     if (step == ClockStep::Break) …                              // go on from where the character was
//     m_Clock.PlayUntil(time);
//
// The clock may go back to a time that the character has played, as in a preview that shows a piece over and over. What
// was before that is another clock's. One case can't be told apart: a clock that starts anew within the time that the
// character has already played looks like such a preview.

#include <cfloat>

enum class ClockStep {
    Next,   // it goes on, or back to what it has played
    Return, // it goes on at the same moment, but was elsewhere meanwhile: loaded, or in a recording
    Break,  // time has passed without the character, or the clock is another one
};

class CCharacterClock {
public:
    static constexpr float kPause = 1; // seconds that nobody plays in one step

    float GetTime() const { return m_flTime; } // that the character's data is of
    ClockStep TakeStep(float from, float to);
    void GoOnAt(float time) { m_flFirstTime = time; } // after a break
    void PlayUntil(float time) { m_flTime = time; }
    void Seek(float time); // without playing
    void Leave() { m_bWasAway = true; }
    void Load(float time);

private:
    float m_flTime = 0;
    float m_flFirstTime = FLT_MAX; // since when it has gone on without a break
    bool m_bWasAway = false;
};
