/*
 * Finds a blend's cycle from the clock, using a zero time, a rate and a duration, so that no steps
 * have to be added up. Advance does add a step, and leaves the zero time alone until Resume
 * computes it anew from m_flCycle.
 */
#include "animgraph/blendcycle.h"

#include "animgraph/updatecontext.h"

CLASS(CBlendCycle, void)

float CBlendCycle::GetCycleAt(float time, bool looping) const {
    if (m_flPlaybackRate == 0) return m_flCycleZeroTime;
    return CalcCycleFromTimeUnwrapped(m_flCycleZeroTime, time, m_flPlaybackRate, m_flDuration, looping);
}

void CBlendCycle::Start(CAnimUpdateContext& context, float cycle) {
    m_flCycle = m_flPrevCycle = cycle;
    Resume(context);
}

void CBlendCycle::Play(CAnimUpdateContext& context, bool looping, bool wasSet) {
    const bool wasSkipped = m_nLastUpdateId + 1 != context.GetUpdateId();
    m_nLastUpdateId = context.GetUpdateId();
    // While it stands still, the cycle is read back from m_flCycleZeroTime, unless it was just
    // set.
    if (!wasSet && m_flPlaybackRate == 0) m_flCycle = m_flCycleZeroTime;
    m_flPrevCycle = m_flCycle;
    m_Step = {m_flCycle, m_flCycle};
    if (m_flPlaybackRate == 0) return;
    const float before = GetCycleAt(context.GetPreviousTime(), looping), now = GetCycleAt(context.GetTime(), looping);
    if (!wasSet && (wasSkipped || context.GetSettings().m_bAwaken)) m_flPrevCycle = WrapCycle(before);
    m_flCycle = WrapCycle(now);
    // Wrapped ends don't tell the distance: from 0.9 to 1.1 they are 0.9 and 0.1, while now -
    // before is 0.2.
    m_Step = looping ? MakeLoopingStep(m_flPrevCycle, m_flCycle, now - before) : CycleStep{m_flPrevCycle, m_flCycle};
}

void CBlendCycle::Advance(CAnimUpdateContext& context, bool looping) {
    m_flPrevCycle = m_flCycle;
    const float elapsed = std::max(context.GetTime() - context.GetPreviousTime(), 0.0f); // GetDeltaTime has a limit
    const AdvancedCycle advanced = AdvanceCycle(m_flCycle, elapsed, m_flPlaybackRate, m_flDuration, looping);
    m_flCycle = advanced.cycle;
    m_Step = {m_flPrevCycle, advanced.unwrapped};
}

void CBlendCycle::SetRate(CAnimUpdateContext& context, float rate, float duration) {
    rate = GetPlayableRate(rate);
    if (rate == m_flPlaybackRate && duration == m_flDuration) return;
    // Resume reads both, so they are stored first. At time 10, cycle 0.5 and rate 1, a duration
    // going from 2 to 4 moves the zero time from 9 to 8.
    context.Set(m_flPlaybackRate, rate);
    m_flDuration = duration;
    Resume(context);
}

void CBlendCycle::Resume(CAnimUpdateContext& context) {
    context.Set(m_flCycleZeroTime, CalcCycleZeroTime(context.GetTime(), m_flCycle, m_flPlaybackRate, m_flDuration));
}
