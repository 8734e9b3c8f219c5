/*
 * Plays an animation's cycle from an anchor, the time at which it was 0, and a rate, so that
 * another machine can work out the position from few values. With logic, Update moves the cycle on
 * and sets a new anchor when the rate changes; without it, the cycle is computed from the received
 * anchor. Callbacks of the network variables fit the local position to a new anchor before Update
 * runs.
 */
#include "animgraph/savedgames/networkedcycle.h"

#include "animgraph/updatecontext.h"

#include <cmath>

CLASS(CNetworkedCycle, void, .name = "NetworkedCycle")

void CNetworkedCycle::AddNetVars(CAnimInstanceDataBuilder& builder, CAnimInstanceRecord<CNetworkedCycle> record,
                                 const CUtlString& prefix) {
    const std::string start = std::string(prefix) + ":NetworkedCycle:";
    // The rate is registered first because variables are received in this order, and the callbacks
    // below call GetCycleAt, which needs the new rate.
    builder.AddNetVar(record, &CNetworkedCycle::m_flCyclesPerSecond, (start + "CyclesPerSecond").c_str());
    builder.AddNetVar(record,
                      &CNetworkedCycle::m_flCycleZeroTime,
                      (start + "CycleZeroTime").c_str(),
                      [record](CAnimUpdateContext& context, float time) {
                          CNetworkedCycle& cycle = context.Get(record);
                          context.Set(cycle.m_flCycleZeroTime, time);
                          if (!cycle.m_bLooping) return;
                          // The next step begins where the last one ended, but its loop counts anew.
                          float& last = cycle.m_flCycleUnclamped;
                          // Only whole loops are added or taken away. If last is 2.9 and
                          // GetCycleAt gives 0.95, round(-1.95) = -2 makes it 0.9.
                          last += std::round(cycle.GetCycleAt(context.GetPreviousTime()) - last);
                      });
    builder.AddNetVar(record,
                      &CNetworkedCycle::m_resetCount,
                      (start + "ResetCount").c_str(),
                      [record](CAnimUpdateContext& context, uint8_t count) {
                          CNetworkedCycle& cycle = context.Get(record);
                          context.Set(cycle.m_resetCount, count);
                          const float now = cycle.GetCycleAt(context.GetPreviousTime());
                          // Equal cycles make an empty step, so nothing between the old and the
                          // new position is played.
                          cycle.SetCycles(now, now);
                          cycle.m_bResetArrived = true;
                          // Counts as an update, so that Update doesn't take the cycle for a
                          // skipped one.
                          cycle.m_nLastUpdateId = context.GetUpdateId();
                      });
}

float CNetworkedCycle::GetCycle() const { return WrapCycle(m_flCycleUnclamped); }
float CNetworkedCycle::GetPreviousCycle() const { return WrapCycle(m_flPrevCycleUnclamped); }

float CNetworkedCycle::GetCycleAt(float time) const {
    return m_flCyclesPerSecond == 0
               ? m_flCycleZeroTime.Get()
               : CalcCycleFromTimeAndRate(m_flCycleZeroTime, time, m_flCyclesPerSecond, m_bLooping);
}

void CNetworkedCycle::Update(CAnimUpdateContext& context, float cyclesPerSecond, bool evaluateLogic) {
    // Last updated in 5, update 6 follows on, but 7 means a gap. The first test is needed because
    // 0xffffffff + 1 wraps to 0.
    const bool wasSkipped = m_nLastUpdateId == 0xffffffff || m_nLastUpdateId + 1 < context.GetUpdateId();
    if (evaluateLogic) {
        // After a gap the cycle goes on from where it stopped. Reset leaves the rate at 0, so a
        // rate other than 0 is set and anchored anew below.
        if (wasSkipped) Reset(context, GetCycle(), GetCycle());
        m_flPrevCycleUnclamped = m_flCycleUnclamped;
        // Time until now still passes at the old rate; the new one counts from here.
        if (m_flCyclesPerSecond != 0) m_flCycleUnclamped = GetCycleAt(context.GetTime());
        if (cyclesPerSecond != m_flCyclesPerSecond) {
            context.Set(m_flCyclesPerSecond, cyclesPerSecond);
            Reanchor(context);
        }
    } else {
        m_flPrevCycleUnclamped =
            wasSkipped || context.GetSettings().m_bAwaken ? GetCycleAt(context.GetPreviousTime()) : m_flCycleUnclamped;
        m_flCycleUnclamped = GetCycleAt(context.GetTime());
    }
    m_nLastUpdateId = context.GetUpdateId();
    m_bResetArrived = false;
}

void CNetworkedCycle::Reset(CAnimUpdateContext& context, float cycle, float previousCycle) {
    // The count wraps from 255 to 0, which still differs and so still tells the receiver.
    context.Set(m_resetCount, uint8_t(m_resetCount + 1));
    SetCycles(cycle, previousCycle);
    // Must come before Reanchor, which at rate 0 stores the cycle itself instead of a time.
    context.Set(m_flCyclesPerSecond, 0);
    Reanchor(context);
}

void CNetworkedCycle::Resume(CAnimUpdateContext& context) { Reanchor(context); }

// The cycle is now what it was, but counts from another time.
void CNetworkedCycle::Reanchor(CAnimUpdateContext& context) {
    const float previous = GetPreviousCycle();
    // Drops whole loops but keeps the step: 3.9 to 4.1 becomes 0.9 to 1.1.
    SetCycles(previous + (m_flCycleUnclamped - m_flPrevCycleUnclamped), previous);
    // With cycle 0.5 at time 11 and rate 2, the zero time is 11 - 0.5 / 2 = 10.75.
    context.Set(m_flCycleZeroTime,
                m_flCyclesPerSecond == 0 ? m_flCycleUnclamped
                                         : context.GetTime() - m_flCycleUnclamped / m_flCyclesPerSecond);
}
