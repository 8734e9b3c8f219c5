#pragma once
// How far something is that runs by itself: a blend, a turn, a foot on its way down.
//
// It counts seconds at normal speed. Slow motion makes them longer, but nothing jumps: neither when the speed changes,
// nor in a loaded game, whose clock is another one.
//
//     struct SelectorInstanceData { … FIELD(CAnimProgress, m_blend) … };              // in a node's record,
//     builder.AddNetVar(PartOf(m_data, &SelectorInstanceData::m_blend),
//                       &CAnimProgress::m_flZeroTime, "Selector:m_currentIndexStartTime"); // which clients follow,
//     data.m_blend.Start(context);                                                     // when something changes,
//     data.m_blend.Update(context, ShouldEvaluateLogic(context));                      // and in each update
//     … data.m_blend.GetShareOf(blendTime) …

#include "animgraph/savedgames/instancedata.h"

struct CAnimProgress {
    FIELDS(CAnimProgress)
    FIELD(float, m_flSeconds)
    FIELD(float, m_flPreviousSeconds) // when this update began
    FIELD(CAnimNetVar<float>, m_flSpeed, 1.0f)
    // When the seconds were 0; the seconds themselves while the speed is 0.
    FIELD(CAnimNetVar<float>, m_flZeroTime, 0.0f, .notStored = true)
    FIELD(AnimMoment_t, m_flUpdateTime) // that the seconds are of
    END_FIELDS

    void Start(CAnimUpdateContext& context, float seconds = 0);
    // At the speed of the current node's transitions. Without logic, it follows the zero time that was received.
    void Update(CAnimUpdateContext& context, bool evaluateLogic);
    // The same with a speed of its own.
    void Update(CAnimUpdateContext& context, bool evaluateLogic, float speed);
    // Goes on from these seconds now, after a pause in which it stood still.
    void Continue(CAnimUpdateContext& context);
    // Goes on in a loaded game as if that had never been left: the clock also counted while the node didn't play.
    void Resume(CAnimUpdateContext& context);

    float GetShareOf(float duration) const { return GetShare(m_flSeconds, duration); } // from 0 to 1
    float GetPreviousShareOf(float duration) const { return GetShare(m_flPreviousSeconds, duration); }
    bool HasJustStarted(const CAnimUpdateContext& context) const; // in this update

private:
    static float GetShare(float seconds, float duration); // of what takes no time, all
    float GetSecondsAt(float time) const;
};
