/*
 * Holds cursors at a cell until something moves them on. Wait and Pause make the cursor yield at
 * the cell; a scheduled time, or another cursor that calls ImmediateWake, Resume or Abort, ends
 * the pause. The cell keeps no list of its own: the instance finds the cursors that wait at it.
 * For saved games, a wait stores its wake time and schedules it again when restored.
 */
#include "pulse/cells/waits.h"

#include "iface/globals.h"
#include "iface/pulsesystem.h"
#include "pulse/cursor.h"
#include "pulse/instance.h"
#include "pulse/savedstate.h"

static constexpr PulseBoundFunction_t kWaitMethods[] = {
    Bind<&CPulseCell_Inflow_Wait::Wait, "flDurationSec">("Wait", "Pause the cursor at this point.", {0, 0, 1, 1, 0}),
    Bind<&CPulseCell_Inflow_Wait::ImmediateWake>(
        "ImmediateWake", "Immediately reactivate any waiting cursors regardless of how long they have been waiting.",
        {0, 0, 0, 0, 1}),
    Bind<&CPulseCell_BaseYieldingInflow::Abort>("Abort", "Cancel any waiting cursors.", {0, 0, 0, 0, 1})};
static constexpr PulseBindingList_t kWait{"BaseDomain", kWaitMethods};

static constexpr PulseBoundFunction_t kYieldMethods[] = {Bind<&CPulseCell_Inflow_Yield::Pause>("Pause"),
                                                         Bind<&CPulseCell_Inflow_Yield::Resume>("Resume"),
                                                         Bind<&CPulseCell_BaseYieldingInflow::Abort>("Abort")};
static constexpr PulseBindingList_t kYield{"BaseDomain", kYieldMethods};

CLASS(CPulseCell_BaseYieldingInflow, CPulseCell_BaseFlow)
CLASS(CPulseCell_Inflow_Wait, CPulseCell_BaseYieldingInflow, .label = "Wait",
      .help = "Causes each execution cursor to pause at this node for a fixed period of time. Each cursor will wake up "
              "and resume execution when the time expires, unless aborted or early-woken.",
      .metadata = {PULSE_CELL(kWait), {"MPulseEditorHeaderIcon", "tools/images/pulse_editor/inflow_wait.png"}})
CLASS(CPulseCell_Inflow_Yield, CPulseCell_BaseYieldingInflow,
      .metadata = {PULSE_CELL(kYield), {"MPulseCellWithCustomDocNode"}})

// The cursor that ends or wakes others leaves its own method first.
void CPulseCell_BaseYieldingInflow::Abort(PulseCall_t& call) const {
    call.cursor.Return();
    call.instance.KillCursorsWaitingAt(*this);
}

// The destination goes along with the time, so the cursor continues at the cell's resume point.
static void ScheduleWake(CPulseExecCursor& cursor, const CPulse_ResumePoint& resume, PulseSymbol_t clock, double time) {
    g_pPulseSystem->ScheduleCursorWake(&cursor, clock, time, resume.m_nDestChunk, resume.m_nInstruction);
}

void CPulseCell_Inflow_Wait::Wait(PulseCall_t& call, float seconds) const {
    call.cursor.Yield(*this);
    PulseSymbol_t clock;
    // Gives both the time and the clock it belongs to. The wake is a point on that clock, not a
    // duration: 1.5 seconds from 12 is 13.5.
    const double now = call.instance.GetCurrentTime(&clock);
    ScheduleWake(call.cursor, m_WakeResume, clock, now + seconds);
}

void CPulseCell_Inflow_Wait::ImmediateWake(PulseCall_t& call) const {
    call.cursor.Return();
    // The same resume point as for a wake on time, so the graph goes on alike in both cases.
    call.instance.ResumeCursorsWaitingAt(*this, m_WakeResume.m_nDestChunk, m_WakeResume.m_nInstruction, true);
}

bool CPulseCell_Inflow_Wait::SaveCursorState(const CPulseExecCursor& cursor, CKV3TransferSaveContext& context) const {
    double time;
    // A cursor without a scheduled wake can't be saved as waiting; nothing is written then.
    if (!g_pPulseSystem->GetCursorWakeTime(&cursor, &time)) return false;
    // The service is optional. Without it, the time is stored as the clock gave it.
    if (auto* api = FindService<IPulseInstanceSaveAPI>(context)) time = api->ConvertTime(time);
    AddSavedMember(context, "time").SetDouble(time);
    return true;
}

bool CPulseCell_Inflow_Wait::RestoreCursorState(CPulseExecCursor& cursor, CKV3TransferLoadContext& context) const {
    constexpr double kLatest = -0.25; // a wake that is longer overdue belongs to another session
    // Stays 0 if the member is absent, which the check below refuses unless the clock, after any
    // conversion, is still near that time.
    double time = 0;
    if (const KeyValues3* stored = context.CurrentObject()->FindMember("time")) {
        context.PushMemberName("time");
        LoadValue(TypeOf<double>::type, &time, *stored, context);
        context.PopMemberPath();
    }
    if (auto* api = FindService<IPulseInstanceLoadAPI>(context)) time = api->ConvertTime(time);
    PulseSymbol_t clock;
    // At 10, a wake at 9.9 is 0.1 late and is still scheduled, while one at 9.5 is refused. The
    // comparison is negated so that a time that is NaN is refused as well. The call also sets the
    // clock for the next line.
    if (!(time - cursor.GetInstance().GetCurrentTime(&clock) >= kLatest)) return false;
    ScheduleWake(cursor, m_WakeResume, clock, time);
    return true;
}

// Schedules nothing, so time alone never wakes this cursor.
void CPulseCell_Inflow_Yield::Pause(PulseCall_t& call) const { call.cursor.Yield(*this); }

void CPulseCell_Inflow_Yield::Resume(PulseCall_t& call) const {
    call.cursor.Return();
    call.instance.ResumeCursorsWaitingAt(*this, m_UnyieldResume.m_nDestChunk, m_UnyieldResume.m_nInstruction, false);
}
