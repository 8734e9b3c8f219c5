/*
 * Runs the cursors of Pulse graphs. Run places the frame and enters a loop that executes one
 * instruction after another until the state is no longer running; EndRun then parks a waiting
 * cursor with its instance or lets it be deleted. A method call pushes a copy of the frame onto
 * m_Callers, and Return takes it back and hands over the result. Instructions steer the loop
 * through the state, the frame and m_bAdvance. Limits kept per thread stop runaway graphs, and an
 * observer can stop, step or end a cursor before an instruction.
 */
#include "pulse/cursor.h"

#include "iface/globals.h"
#include "iface/pulsesystem.h"
#include "morv0/logging.h"
#include "pulse/graphdef.h"
#include "pulse/instructions.h"
#include "pulse/observer.h"

// --- Frames ---------------------------------------------------------------------------------------------

static void PlaceFrame(PulseCursorFrame_t& frame, int chunkIndex, const CPulse_Chunk* chunk, int instruction) {
    frame.m_ReturnValue.SetToNull();
    frame.m_nInstruction = instruction;
    if (frame.m_pChunk == chunk) return;
    frame.m_nChunk = chunkIndex;
    frame.m_pChunk = chunk;
    // Cleared before the null check, so that a frame without a chunk has no valid register
    // numbers.
    frame.m_Registers.clear();
    if (!chunk) return;
    frame.m_Registers.reserve(chunk->m_Registers.size());
    for (const CPulse_RegisterInfo& info : chunk->m_Registers) frame.m_Registers.push_back(info.m_Type.MakeValue());
}

void PulseCursorFrame_t::MoveTo(const CPulseGraphDef& definition, int chunk, int instruction) {
    PlaceFrame(*this, chunk, definition.GetChunk(chunk), instruction);
}
void PulseCursorFrame_t::CopyFrom(const PulseCursorFrame_t& other) {
    PlaceFrame(*this, other.m_nChunk, other.m_pChunk, other.m_nInstruction);
    m_Registers = other.m_Registers;
}

const CPulseValueFullType& PulseCursorFrame_t::GetRegisterType(int number) const {
    return m_pChunk->m_Registers[number].m_Type;
}
KeyValues3 PulseCursorFrame_t::GetRegister(int number) const {
    return IsRegister(number) ? m_Registers[number] : KeyValues3();
}
void PulseCursorFrame_t::SetRegister(int number, const KeyValues3& value) {
    if (IsRegister(number)) GetRegisterType(number).LoadValueFromKV3(m_Registers[number], value);
}

void PulseCursorFrame_t::GatherRegisters(const KeyValues3& map, KeyValues3& table) const {
    for (int i = 0; i < map.GetMemberCount(); ++i) {
        // The cast wraps large numbers: 65535 becomes -1, which IsRegister sees as a huge size_t
        // and rejects.
        const int number = int16_t(map.GetMember(i)->GetInt());
        if (IsRegister(number)) *table.FindOrCreateMember(map.GetMemberNameWithHash(i)) = m_Registers[number];
    }
}
void PulseCursorFrame_t::ScatterRegisters(const KeyValues3& map, const KeyValues3& table) {
    static const KeyValues3 missing;
    // A name that the table lacks still sets its register, from the null value.
    for (int i = 0; i < map.GetMemberCount(); ++i)
        SetRegister(int16_t(map.GetMember(i)->GetInt()),
                    *table.FindMember(map.GetMemberNameWithHash(i), nullptr, &missing));
}

// Its instance knows a cursor that runs, and ends it when the graph goes.
class CPulseExecCursor::RunningScope {
public:
    explicit RunningScope(CPulseExecCursor& cursor) : m_List(cursor.m_Instance.m_RunningCursors) {
        m_List.push_back(&cursor);
    }
    ~RunningScope() { m_List.pop_back(); } // cursors run within one another
    RunningScope(const RunningScope&) = delete;

private:
    std::vector<CPulseExecCursor*>& m_List;
};

// --- Life -----------------------------------------------------------------------------------------------

CPulseExecCursor::CPulseExecCursor(CBasePulseGraphInstance& instance) : m_Instance(instance) {
    g_pPulseSystem->RegisterCursor(this);
}
CPulseExecCursor::~CPulseExecCursor() { g_pPulseSystem->UnregisterCursor(this); }

const CPulseGraphDef& CPulseExecCursor::GetDefinition() const { return *m_Instance.GetDefinition(); }

void CPulseExecCursor::Run(int chunk, int instruction, const PulseCallArgs_t& args, const PulseCursorFrame_t* start) {
    static const KeyValues3 none;
    if (chunk == -1 || m_nState != PULSE_CURSOR_RUNNING) return;
    if (start) m_Frame.CopyFrom(*start);
    // Registers copied from `start` survive this only when they belong to the same chunk. The
    // arguments follow, since the move may replace all registers.
    m_Frame.MoveTo(GetDefinition(), chunk, instruction);
    if (args.registerMap) m_Frame.ScatterRegisters(*args.registerMap, args.arguments ? *args.arguments : none);
    RunInstructions();
    // Halt leaves the frame in place, so the value of the last method is still there. End replaces
    // the frame and the value with it.
    if (args.returnValue) *args.returnValue = m_Frame.m_ReturnValue;
}

void CPulseExecCursor::EndRun(std::unique_ptr<CPulseExecCursor> cursor) {
    CBasePulseGraphInstance& instance = cursor->m_Instance;
    // Park takes the pointer away, so the observer is told through this reference. A cursor that
    // doesn't wait stays owned here and is deleted on leaving, after the observer has heard of it.
    CPulseExecCursor& same = *cursor;
    const bool waits = same.m_nState == PULSE_CURSOR_YIELDED;
    if (waits) instance.Park(std::move(cursor));
    instance.TellObserver([&](IPulseInstanceObserver& observer) {
        waits ? observer.OnCursorYielded(same) : observer.OnCursorFinished(same);
    });
}

void CPulseExecCursor::Resume(int chunk, int instruction) {
    std::unique_ptr<CPulseExecCursor> self = m_Instance.Unpark(*this);
    if (!self) return;
    {
        // The cursor is no longer parked and doesn't run yet. The scope keeps it known to its
        // instance, in case the observer makes the graph go away.
        const RunningScope running(*this);
        m_Instance.TellObserver([&](IPulseInstanceObserver& observer) { observer.OnCursorResumed(*this); });
    }
    // The observer may have ended the cursor, and then it has to stay finished. With chunk -1, Run
    // returns at once and EndRun deletes the cursor, because its state is no longer yielded.
    if (m_nState == PULSE_CURSOR_YIELDED) m_nState = PULSE_CURSOR_RUNNING;
    m_pYieldingCell = nullptr;
    Run(chunk, instruction);
    EndRun(std::move(self));
}

void CPulseExecCursor::Kill() {
    std::unique_ptr<CPulseExecCursor> self = m_Instance.Unpark(*this);
    if (!self) return;
    m_nState = PULSE_CURSOR_FINISHED;
    EndRun(std::move(self));
}

// --- Movement -------------------------------------------------------------------------------------------

static constexpr size_t kMaxCallers = 10000;

void CPulseExecCursor::Yield(const CPulseCell_BaseYieldingInflow& cell) {
    m_pYieldingCell = &cell;
    m_nState = PULSE_CURSOR_YIELDED;
}

void CPulseExecCursor::JumpOrLeap(int chunk, int instruction, int callInfoIndex) {
    if (chunk == -1 && instruction == -1) return Return();
    const CPulseGraphDef& definition = GetDefinition();
    const CPulse_CallInfo* callInfo = definition.GetCallInfo(callInfoIndex);
    const CPulseCell_Inflow_Method* method = callInfo ? definition.FindCalledMethod(*callInfo) : nullptr;
    KeyValues3 arguments;
    if (callInfo) {
        if (m_Callers.size() == kMaxCallers) {
            Warning("%s: a method calls itself without end and was stopped.\n", m_Instance.GetDefinitionName());
            return Halt();
        }
        // Arguments are read from the caller's registers, which MoveTo may replace.
        m_Frame.GatherRegisters(callInfo->m_RegisterMap.m_Inparams, arguments);
        // The copy still stands on the call instruction. Return needs that place to find the call
        // info again.
        m_Callers.emplace_back().CopyFrom(m_Frame);
    }
    m_Frame.MoveTo(definition, chunk, instruction);
    if (method) m_Frame.ScatterRegisters(method->m_RegisterMap.m_Outparams, arguments);
    // Otherwise the loop would add one, and a jump to 12 would execute 13.
    m_bAdvance = false;
}

void CPulseExecCursor::Return() {
    if (m_Callers.empty()) return Halt();
    const CPulseGraphDef& definition = GetDefinition();
    // Moved out before the pop destroys it. The current frame has to stay until its return value
    // is taken.
    PulseCursorFrame_t caller = std::move(m_Callers.back());
    m_Callers.pop_back();
    KeyValues3 results;
    const CPulse_CallInfo* callInfo = definition.GetCallInfoForInstruction(caller.m_nChunk, caller.m_nInstruction);
    if (callInfo && definition.FindCalledMethod(*callInfo))
        *results.FindOrCreateMember("retval") = m_Frame.m_ReturnValue;
    m_Frame = std::move(caller);
    if (callInfo) m_Frame.ScatterRegisters(callInfo->m_RegisterMap.m_Outparams, results);
    // The caller stands on its call: when that was instruction 7, it goes on at 8.
    m_bAdvance = true; // behind the call
}

void CPulseExecCursor::TakeOutflow(const CPulse_OutflowConnection& outflow) {
    JumpOrLeap(outflow.m_nDestChunk, outflow.m_nInstruction);
}

void CPulseExecCursor::SpawnCursorAtOutflow(const CPulse_OutflowConnection& outflow) {
    if (outflow.m_nDestChunk == -1 || outflow.m_nInstruction == -1) return;
    std::unique_ptr<CPulseExecCursor> other = m_Instance.CreateCursor(this);
    // Runs at once and nested in this cursor's instruction, so this one goes on only when the
    // other waits or ends.
    other->Run(outflow.m_nDestChunk, outflow.m_nInstruction, {}, &m_Frame);
    EndRun(std::move(other));
}

// --- Instructions ---------------------------------------------------------------------------------------

// An instruction may run other cursors, also of other instances, and these again. All that happens within one call by
// the host shares these limits.
static constexpr int kMaxNestedRuns = 200, kMaxInstructions = 10'000'000;
struct RunLimits {
    int nestedRuns = 0;
    int instructionsLeft = 0;
};
static thread_local RunLimits t_Run;

// What the host does meanwhile begins anew.
void CBasePulseGraphInstance::TellObserver(const std::function<void(IPulseInstanceObserver&)>& tell) const {
    if (!m_pObserver) return;
    // With the limits zeroed, a cursor that the host starts from the callback gets a full budget.
    // The outer counts are put back afterwards.
    const RunLimits outer = std::exchange(t_Run, {});
    tell(*m_pObserver);
    t_Run = outer;
}

void CPulseExecCursor::End() {
    m_nState = PULSE_CURSOR_FINISHED;
    m_Callers.clear();
    m_Frame = PulseCursorFrame_t();
}

void CPulseExecCursor::RunInstructions() {
    // Only the outermost run refills the budget; nested ones use up what is left of it.
    if (t_Run.nestedRuns == 0) t_Run.instructionsLeft = kMaxInstructions;
    if (t_Run.nestedRuns == kMaxNestedRuns) {
        Warning("%s: cursors start each other without end and were stopped.\n", m_Instance.GetDefinitionName());
        // With nothing left, this cursor and those it is nested in halt on their next pass, so the
        // whole chain unwinds with one warning.
        t_Run.instructionsLeft = 0;
    }
    ++t_Run.nestedRuns;
    const RunningScope running(*this);
    m_bAdvance = true;
    while (m_nState == PULSE_CURSOR_RUNNING) {
        if (t_Run.instructionsLeft <= 0) {
            Halt();
        } else if (--t_Run.instructionsLeft == 0) {
            // The next pass halts the cursor. Of 10,000,000 passes, the last only warns, so
            // 9,999,999 instructions run.
            Warning("%s: a cursor never waits and was stopped.\n", m_Instance.GetDefinitionName());
        } else {
            ExecuteInstruction();
            // A cursor that yields isn't advanced and stays on the instruction where it waits.
            if (m_bAdvance && m_nState == PULSE_CURSOR_RUNNING) ++m_Frame.m_nInstruction;
            m_bAdvance = true;
        }
    }
    --t_Run.nestedRuns;
}

void CPulseExecCursor::ExecuteInstruction() {
    if (!CheckBreakpoint()) return;
    const PGDInstruction_t* instruction =
        m_Frame.m_pChunk ? m_Frame.m_pChunk->GetInstruction(m_Frame.m_nInstruction) : nullptr;
    // Running past the end of a chunk ends the cursor, even when it has callers.
    if (!instruction) return Halt();
    const PulseInstructionRow_t* row = FindInstructionRow(instruction->m_nCode);
    // A code without a row or a run function does nothing, and the loop steps over it.
    if (row && row->run) row->run(*this, *instruction);
}

// False when the debugger made the cursor leave its method, which was this step, or ended it.
bool CPulseExecCursor::CheckBreakpoint() {
    if (!m_Instance.GetObserver() || !m_Frame.m_pChunk) return true;
    if (!m_Frame.m_pChunk->m_InstructionEditorIDs.IsValidIndex(m_Frame.m_nInstruction)) return true;
    const int node = m_Frame.m_pChunk->GetEditorID(m_Frame.m_nInstruction), depth = int(m_Callers.size());
    m_Instance.TellObserver([&](IPulseInstanceObserver& told) { told.OnInstructionReached(m_Instance, node); });
    // End may have emptied the frame during the call, so the state is checked after each call to
    // the observer.
    if (m_nState != PULSE_CURSOR_RUNNING) return false;
    // Several instructions can share an editor node; after a stop, the others of that node don't
    // stop the cursor again.
    if (node == m_nStopNode || node == -1) return true;

    // After a stop at depth 2, stepping out stops at depth 1 or 0, and stepping into stops at any
    // depth.
    const bool steps = m_nStepMode == PULSE_STEP_INTO || (m_nStepMode == PULSE_STEP_OVER && depth == m_nStopDepth) ||
                       (m_nStepMode == PULSE_STEP_OUT && depth < m_nStopDepth);
    const IPulseBreakpointInstance* breakpoint = steps ? nullptr : GetDefinition().FindBreakpoint(uint32_t(node));
    if (!steps && !(breakpoint && breakpoint->IsEnabled())) return true;
    PulseStepMode_t mode = PULSE_RUN;
    m_Instance.TellObserver([&](IPulseInstanceObserver& told) { mode = told.OnCursorStopped(*this, node); });
    if (m_nState != PULSE_CURSOR_RUNNING) return false;
    if (mode == PULSE_RETURN) {
        Return();
        // The frame is now the caller's, so the instruction that was reached must not execute.
        return false;
    }
    m_nStepMode = mode;
    m_nStopNode = node;
    m_nStopDepth = depth;
    return true;
}
