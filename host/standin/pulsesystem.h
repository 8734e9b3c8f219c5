/*
 * Holds the pending wakes of cursors until RunWakes is called with a clock and its time. RunWakes
 * takes a due wake out of the map before it resumes the cursor, so the resumed cursor can schedule
 * its next wake at once. Instances and cursors are registered by pointer and aren't owned.
 */
#pragma once
// Wakes the cursors of running Pulse graphs, whenever it is told the time.

#include "iface/pulsesystem.h"

#include <map>
#include <memory>
#include <set>

class StandInHost;

class StandInPulseSystem final : public IPulseSystem {
public:
    // Resumes the cursors whose time has come on that clock, the earliest first.
    void RunWakes(CUtlSymbolLarge clock, double now);

    const std::set<IPulseGraphInstance*>& GetInstances() const { return m_Instances; }
    const std::set<const CPulseExecCursor*>& GetCursors() const { return m_Cursors; }

    CUtlSymbolTableLarge* GetSymbolTable() override { return &m_Symbols; }
    void ScheduleCursorWake(CPulseExecCursor* cursor, CUtlSymbolLarge clock, double time, int chunk,
                            int instruction) override;
    bool GetCursorWakeTime(const CPulseExecCursor* cursor, double* time) override;
    void CancelCursorWake(const CPulseExecCursor* cursor) override { m_Wakes.erase(cursor); }
    void RegisterInstance(IPulseGraphInstance* instance) override { m_Instances.insert(instance); }
    void UnregisterInstance(IPulseGraphInstance* instance) override { m_Instances.erase(instance); }
    void RegisterCursor(CPulseExecCursor* cursor) override { m_Cursors.insert(cursor); }
    // The wake has to go too, or RunWakes would resume a cursor that is gone.
    void UnregisterCursor(CPulseExecCursor* cursor) override { m_Cursors.erase(cursor), m_Wakes.erase(cursor); }
    void OnBreakpointsChanged(uint64_t) override {} // this host has no debugger

private:
    struct Wake {
        CPulseExecCursor* cursor;
        CUtlSymbolLarge clock;
        double time;
        int chunk, instruction;
    };
    CUtlSymbolTableLarge m_Symbols{TextCase::Ignored};
    // At most one wake per cursor: scheduling one for 5 and then one for 8 leaves just that for 8.
    std::map<const CPulseExecCursor*, Wake> m_Wakes;
    std::set<IPulseGraphInstance*> m_Instances;
    std::set<const CPulseExecCursor*> m_Cursors;
};

std::shared_ptr<IPulseSystem> MakePulseSystem(StandInHost& host);
