#pragma once
// The cycle of a blend, whose duration changes with what is blended. Changes of rate and duration keep the cycle.
//
//     data.m_cycle.Play(context, m_bLoop, wasSet);                   // in each update,
//     if (decides) data.m_cycle.SetRate(context, rate, newDuration); // and from now on

#include "animgraph/cycles.h"
#include "animgraph/savedgames/instancedata.h"

struct CBlendCycle {
    FIELDS(CBlendCycle)
    FIELD(float, m_flCycle)
    FIELD(float, m_flPrevCycle)   // when this update began
    FIELD(float, m_flDuration, 1) // at the rate 1
    FIELD(CAnimNetVar<float>, m_flPlaybackRate, 1.0f)
    FIELD(CAnimNetVar<float>, m_flCycleZeroTime) // when the cycle was 0; the cycle itself while it stands still
    FIELD(CycleStep, m_Step)                     // of this update
    FIELD(uint32_t, m_nLastUpdateId, 0xffffffff) // in which it played
    END_FIELDS

    void Start(CAnimUpdateContext& context, float cycle);
    // To where the cycle is by the clock. After a pause the step begins there, too, unless the cycle was set meanwhile.
    void Play(CAnimUpdateContext& context, bool looping, bool wasSet);
    void Advance(CAnimUpdateContext& context, bool looping); // by this update's step, whatever the clock said before
    void SetRate(CAnimUpdateContext& context, float rate, float duration);
    // At which an animation plays that takes as long when it plays by itself.
    float GetSpeedOf(float duration) const { return CalcCycleRate(m_flPlaybackRate, m_flDuration) * duration; }
    void Resume(CAnimUpdateContext& context); // goes on from where it is, after a pause or in a loaded game

private:
    float GetCycleAt(float time, bool looping) const;
};
