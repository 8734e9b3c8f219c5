#pragma once
// What the host does for running Pulse graphs: it owns their names, knows all instances and cursors, and wakes cursors
// that wait.

#include "morv0/symbols.h"

#include <cstdint>

class IPulseGraphInstance;
class CPulseExecCursor;

class IPulseSystem {
public:
    static constexpr const char* VERSION = "IPulseSystem_001";

    // Every name in graphs comes from this table, which ignores letter case.
    virtual CUtlSymbolTableLarge* GetSymbolTable() = 0;

    // Calls cursor->Resume(chunk, instruction) once the clock shows that time, in seconds. A cursor has one wake.
    virtual void ScheduleCursorWake(CPulseExecCursor* cursor, CUtlSymbolLarge clock, double time, int chunk,
                                    int instruction) = 0;
    virtual bool GetCursorWakeTime(const CPulseExecCursor* cursor, double* time) = 0; // false: it has no wake
    virtual void CancelCursorWake(const CPulseExecCursor* cursor) = 0;

    virtual void RegisterInstance(IPulseGraphInstance* instance) = 0;
    virtual void UnregisterInstance(IPulseGraphInstance* instance) = 0;
    virtual void RegisterCursor(CPulseExecCursor* cursor) = 0;
    virtual void UnregisterCursor(CPulseExecCursor* cursor) = 0; // its wake is forgotten too

    // `graph` is what IPulseGraphDef::GetGraphID gives.
    virtual void OnBreakpointsChanged(uint64_t graph) = 0;

protected:
    ~IPulseSystem() = default;
};
