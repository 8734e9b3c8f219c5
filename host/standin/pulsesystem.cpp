#include "standin/pulsesystem.h"

#include "pulse/cursor.h"

#include <algorithm>
#include <vector>

void StandInPulseSystem::ScheduleCursorWake(CPulseExecCursor* cursor, CUtlSymbolLarge clock, double time, int chunk,
                                            int instruction) {
    m_Wakes[cursor] = {cursor, clock, time, chunk, instruction};
}

bool StandInPulseSystem::GetCursorWakeTime(const CPulseExecCursor* cursor, double* time) {
    const auto found = m_Wakes.find(cursor);
    if (found == m_Wakes.end()) return false;
    *time = found->second.time;
    return true;
}

// Not every program has the class of the cursors, which that check would need.
[[gnu::no_sanitize("vptr")]] void StandInPulseSystem::RunWakes(CUtlSymbolLarge clock, double now) {
    std::vector<Wake> due;
    for (const auto& [cursor, wake] : m_Wakes)
        if (wake.clock == clock && wake.time <= now) due.push_back(wake);
    std::ranges::stable_sort(due, {}, &Wake::time);
    for (const Wake& wake : due) {
        // One that was woken before may have ended this cursor, or made it wait anew.
        const auto found = m_Wakes.find(wake.cursor);
        if (found == m_Wakes.end() || found->second.time != wake.time) continue;
        const Wake current = found->second;
        m_Wakes.erase(found);
        current.cursor->Resume(current.chunk, current.instruction);
    }
}

std::shared_ptr<IPulseSystem> MakePulseSystem(StandInHost&) { return std::make_shared<StandInPulseSystem>(); }
