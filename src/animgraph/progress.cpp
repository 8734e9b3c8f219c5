/*
 * Derives seconds from a zero time and a speed, so that a client that receives the zero time can
 * work out the same progress by itself. Start, Resume and a change of speed set the seconds first
 * and then let Continue find the zero time that fits them.
 */
#include "animgraph/progress.h"

#include "animgraph/updatecontext.h"

#include <algorithm>
#include <cmath>

CLASS(CAnimProgress, void)

float CAnimProgress::GetShare(float seconds, float duration) {
    if (!(duration > 0)) return 1;
    return seconds > 0 ? std::min(seconds / duration, 1.0f) : 0;
}

// With zero time 10 and speed 0.5, time 14 gives 2 seconds.
float CAnimProgress::GetSecondsAt(float time) const {
    return m_flSpeed == 0 ? m_flZeroTime.Get() : (time - m_flZeroTime) * m_flSpeed;
}

void CAnimProgress::Continue(CAnimUpdateContext& context) {
    m_flUpdateTime = context.GetTime();
    context.Set(m_flZeroTime, m_flSpeed == 0 ? m_flSeconds : m_flUpdateTime - m_flSeconds / m_flSpeed);
}

void CAnimProgress::Start(CAnimUpdateContext& context, float seconds) {
    m_flSeconds = m_flPreviousSeconds = seconds;
    Continue(context);
}

void CAnimProgress::Resume(CAnimUpdateContext& context) {
    const float elapsed = context.GetTime() - m_flUpdateTime;
    if (elapsed > 0 && std::isfinite(elapsed)) m_flSeconds += elapsed * m_flSpeed;
    Continue(context);
}

void CAnimProgress::Update(CAnimUpdateContext& context, bool evaluateLogic) {
    Update(context, evaluateLogic, context.GetTransitionScale());
}

void CAnimProgress::Update(CAnimUpdateContext& context, bool evaluateLogic, float speed) {
    const float now = context.GetTime(), elapsed = now - m_flUpdateTime;
    if (!evaluateLogic || speed == m_flSpeed) {
        context.Set(m_flSpeed, speed);
        m_flSeconds = GetSecondsAt(now);
    } else {
        // The old zero time doesn't fit a new speed, so only the elapsed time is added; Continue
        // needs the new speed already set.
        m_flSeconds += elapsed * speed;
        context.Set(m_flSpeed, speed);
        Continue(context);
    }
    m_flUpdateTime = now;
    // Limited to the time since the last Start or Update, so the previous seconds don't reach back
    // before a start.
    const float step = std::clamp(now - context.GetPreviousTime(), 0.0f, std::max(elapsed, 0.0f));
    m_flPreviousSeconds = m_flSeconds - step * speed;
}

bool CAnimProgress::HasJustStarted(const CAnimUpdateContext& context) const {
    return m_flSpeed != 0 && context.GetPreviousTime() < m_flZeroTime && m_flZeroTime <= context.GetTime();
}
