#pragma once
// How far an animation has played, in a form that all machines follow: when its cycle was 0, and how fast it runs.
//
//     struct PlayerInstanceData { … CNetworkedCycle m_cycle; … };                        // in a node's record,
//     CNetworkedCycle::AddNetVars(builder, PartOf(m_data, &PlayerInstanceData::m_cycle), m_name); // laid out,
//     data.m_cycle.Update(context, cyclesPerSecond, ShouldEvaluateLogic(context));       // and in each update

#include "animgraph/cycles.h"
#include "animgraph/savedgames/instancedata.h"

struct CNetworkedCycle {
    FIELDS(CNetworkedCycle)
    FIELD(float, m_flCycleUnclamped)             // goes on beyond 1 when looping
    FIELD(float, m_flPrevCycleUnclamped)         // of the update before
    FIELD(CAnimNetVar<float>, m_flCycleZeroTime) // while the rate is 0: the cycle itself
    FIELD(CAnimNetVar<float>, m_flCyclesPerSecond, 1.0f)
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    FIELD(CAnimNetVar<bool>, m_bLooping) // sent where the game may change it
    FIELD(uint32_t, m_nLastUpdateId, 0xffffffff)
    FIELD(bool, m_bResetArrived, false, .notStored = true) // from the server, since the last update
    END_FIELDS

    static void AddNetVars(CAnimInstanceDataBuilder& builder, CAnimInstanceRecord<CNetworkedCycle> record,
                           const CUtlString& prefix);

    float GetCycle() const; // these two from 0 to 1
    float GetPreviousCycle() const;
    CycleStep GetStep() const { return MakeStep(m_flPrevCycleUnclamped, m_flCycleUnclamped); } // of this update

    // Without logic, the cycle follows what was received, and the rate doesn't matter.
    void Update(CAnimUpdateContext& context, float cyclesPerSecond, bool evaluateLogic);
    void Reset(CAnimUpdateContext& context, float cycle, float previousCycle); // stands still until the next update
    void Resume(CAnimUpdateContext& context); // goes on from where it is, in a loaded game
    void SetCycles(float cycle, float previousCycle) {
        m_flCycleUnclamped = cycle;
        m_flPrevCycleUnclamped = previousCycle;
    }

private:
    float GetCycleAt(float time) const;
    void Reanchor(CAnimUpdateContext& context);
};
