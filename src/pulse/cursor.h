#pragma once
// A cursor is one thread of control through a running Pulse graph.
//
// It executes instructions until it ends or waits at a cell. A waiting cursor belongs to its instance, until the cell
// or the host resumes it. A method that is called gets a frame of its own, with its own registers.
//
// A graph that goes on without ever waiting, or whose methods call each other without end, is stopped with a warning.

#include "morv0/keyvalues3.h"

#include <cstdint>
#include <memory>
#include <vector>

class CBasePulseGraphInstance;
class CKV3TransferLoadContext;
class CKV3TransferSaveContext;
class CPulseCell_BaseYieldingInflow;
class CPulseGraphDef;
class IPulseInstanceLoadAPI;
class IPulseInstanceSaveAPI;
struct CPulseValueFullType;
struct CPulse_Chunk;
struct CPulse_OutflowConnection;

// The place where a cursor stands in a method, and the registers of its chunk. There may be no chunk.
//
// Register numbers come from documents: one that the chunk doesn't have is read as null and never written. A register
// map is a table that gives the register for each name.
struct PulseCursorFrame_t {
    // In the same chunk, the registers keep their values. The return value is dropped.
    void MoveTo(const CPulseGraphDef& definition, int chunk, int instruction);
    // All but the return value.
    void CopyFrom(const PulseCursorFrame_t& other);

    bool IsRegister(int number) const { return size_t(number) < m_Registers.size(); }
    const CPulseValueFullType& GetRegisterType(int number) const; // of one that exists
    KeyValues3 GetRegister(int number) const;
    void SetRegister(int number, const KeyValues3& value);
    // Adds a member to the table for each name of the map, or sets the map's registers from such a table.
    void GatherRegisters(const KeyValues3& map, KeyValues3& table) const;
    void ScatterRegisters(const KeyValues3& map, const KeyValues3& table);

    int m_nChunk = -1;
    int m_nInstruction = 0;
    const CPulse_Chunk* m_pChunk = nullptr;
    std::vector<KeyValues3> m_Registers;
    KeyValues3 m_ReturnValue;
};

enum PulseCursorState_t : int { PULSE_CURSOR_RUNNING, PULSE_CURSOR_YIELDED, PULSE_CURSOR_FINISHED };

// What a method is started with. Everything may be left out.
struct PulseCallArgs_t {
    const KeyValues3* arguments = nullptr;   // a table
    const KeyValues3* registerMap = nullptr; // the registers that the arguments go to
    KeyValues3* returnValue = nullptr;
};

class CPulseExecCursor {
public:
    explicit CPulseExecCursor(CBasePulseGraphInstance& instance);
    virtual ~CPulseExecCursor();
    CPulseExecCursor(const CPulseExecCursor&) = delete;

    // Write a waiting cursor into the context's current table, and read it into a new one. False when the cursor can't
    // be kept. A graph that was changed in between is fine as long as it still has the node where the cursor waits.
    virtual bool SaveYieldedCursor(CKV3TransferSaveContext& context) const;
    virtual bool RestoreYieldedCursor(CKV3TransferLoadContext& context);

    // Lets a waiting cursor go on at that place, until it waits again or ends; then it is deleted. Chunk -1 ends it.
    // Virtual, since the host calls it.
    virtual void Resume(int chunk, int instruction);
    void Kill(); // ends a waiting cursor

    // Runs a new cursor until it waits or ends. Whoever called it then hands the cursor to EndRun, which gives a
    // waiting one to its instance and deletes all others. `start` are registers to begin with.
    void Run(int chunk, int instruction, const PulseCallArgs_t& args = {}, const PulseCursorFrame_t* start = nullptr);
    static void EndRun(std::unique_ptr<CPulseExecCursor> cursor);

    // --- What cells and instructions do with the cursor that runs them ----------------------------------

    void Yield(const CPulseCell_BaseYieldingInflow& cell); // waits there, after this instruction
    void Halt() { m_nState = PULSE_CURSOR_FINISHED; }
    // Leaves the method: the caller goes on, or the cursor ends when it has none.
    void Return();
    // Goes on at another place; chunk and instruction -1 return. With a call info, the place is a method that returns
    // behind this instruction.
    void JumpOrLeap(int chunk, int instruction, int callInfo = -1);
    void TakeOutflow(const CPulse_OutflowConnection& outflow);
    // Runs another cursor there, which begins with a copy of the registers. Does nothing for an outflow without a
    // place.
    void SpawnCursorAtOutflow(const CPulse_OutflowConnection& outflow);

    PulseCursorFrame_t& GetFrame() { return m_Frame; }
    const PulseCursorFrame_t& GetFrame() const { return m_Frame; }
    const std::vector<PulseCursorFrame_t>& GetCallers() const { return m_Callers; } // the outermost first
    CBasePulseGraphInstance& GetInstance() const { return m_Instance; }
    PulseCursorState_t GetState() const { return m_nState; }
    const CPulseCell_BaseYieldingInflow* GetYieldingCell() const { return m_pYieldingCell; }

private:
    friend CBasePulseGraphInstance;
    class RunningScope;

    const CPulseGraphDef& GetDefinition() const;
    void End(); // at once, wherever it runs
    void RunInstructions();
    void ExecuteInstruction();
    bool CheckBreakpoint();
    bool SaveFrame(const PulseCursorFrame_t& frame, KeyValues3& stored, CKV3TransferSaveContext& context) const;
    bool RestoreFrame(PulseCursorFrame_t& frame, const KeyValues3& stored, CKV3TransferLoadContext& context);

    CBasePulseGraphInstance& m_Instance;
    const CPulseCell_BaseYieldingInflow* m_pYieldingCell = nullptr;
    std::vector<PulseCursorFrame_t> m_Callers;
    PulseCursorFrame_t m_Frame;
    PulseCursorState_t m_nState = PULSE_CURSOR_RUNNING;
    bool m_bAdvance = true;     // to the next instruction after this one
    uint64_t m_nWaitNumber = 0; // from its instance, a new one for each time it waits

    // Where the debugger last stopped the cursor, and what it chose there.
    int m_nStopNode = -1, m_nStopDepth = -1, m_nStepMode = -1;
};
