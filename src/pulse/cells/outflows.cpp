/*
 * Decides where a cursor goes next. Each Run picks one of the cell's connections and hands it to
 * TakeOutflow, except for the parallel cell, which spawns a cursor for each output and then
 * returns from its own call. Cells are shared and their Run is const, so the two cycles that
 * remember their position keep it in the object that GetCellInstanceState returns for the calling
 * instance.
 */
#include "pulse/cells/outflows.h"

#include "morv0/parse.h"
#include "morv0/random.h"
#include "pulse/cursor.h"
#include "pulse/instance.h"

#include <numeric>

// All of them have one method.
template <auto Run, PulseParameter... Names>
static constexpr PulseBoundFunction_t kRun[] = {Bind<Run, Names...>("Run")};
template <auto Run, PulseParameter... Names>
static constexpr PulseBindingList_t kMethods{"BaseDomain", kRun<Run, Names...>};

// The parentheses round kMethods<...> keep its commas from splitting the argument of PULSE_CELL.
// __VA_OPT__ adds a comma only for cells whose Run has named parameters.
#define OUTFLOW_CELL(Class, ...)                                                                                       \
    CLASS(                                                                                                             \
        Class,                                                                                                         \
        CPulseCell_BaseFlow,                                                                                           \
        .metadata = {PULSE_CELL((kMethods<&Class::Run __VA_OPT__(, ) __VA_ARGS__>)), {"MPulseCellWithCustomDocNode"}})
OUTFLOW_CELL(CPulseCell_Outflow_CycleOrdered)
OUTFLOW_CELL(CPulseCell_Outflow_CycleRandom)
OUTFLOW_CELL(CPulseCell_Outflow_CycleShuffled)
OUTFLOW_CELL(CPulseCell_Outflow_IntSwitch, "nSwitchValue")
OUTFLOW_CELL(CPulseCell_Outflow_StringSwitch, "pSwitchValue")
OUTFLOW_CELL(CPulseCell_Outflow_SimultaneousParallel)
CLASS(CPulseCell_Outflow_TestRandomYesNo, CPulseCell_BaseFlow, .label = "[Test] Random Yes/No Outflow",
      .help = "Test node that randomly picks between two outflows.",
      .metadata = {PULSE_CELL(kMethods<&CPulseCell_Outflow_TestRandomYesNo::Run>)})
CLASS(CPulseCell_Outflow_CycleOrdered_InstanceState_t, void, .name = "CPulseCell_Outflow_CycleOrdered::InstanceState_t")
CLASS(CPulseCell_Outflow_CycleShuffled_InstanceState_t, void,
      .name = "CPulseCell_Outflow_CycleShuffled::InstanceState_t")

void CPulseCell_Outflow_CycleOrdered::Run(PulseCall_t& call) const {
    // Must come before the remainder below, which would divide by zero.
    if (m_Outputs.empty()) return;
    int32_t& next = static_cast<InstanceState_t*>(call.instance.GetCellInstanceState(*this))->m_nNextIndex;
    // With 3 outputs, a stored 2 takes output 2 and stores 3; the next run takes 3 % 3 = 0. A
    // negative value starts again at 0.
    const int index = std::max(next, 0) % m_Outputs.Count(); // saved states can be edited
    next = index + 1;
    call.cursor.TakeOutflow(m_Outputs[index]);
}

void CPulseCell_Outflow_CycleRandom::Run(PulseCall_t& call) const {
    if (!m_Outputs.empty()) call.cursor.TakeOutflow(m_Outputs[RandomInt(0, m_Outputs.Count() - 1)]);
}

void CPulseCell_Outflow_CycleShuffled::Run(PulseCall_t& call) const {
    const int count = std::min(m_Outputs.Count(), 256); // the order is kept in bytes
    if (count == 0) return;
    // With a single output, the start of a new pass would ask for a random number from 0 to -1.
    if (count == 1) return call.cursor.TakeOutflow(m_Outputs[0]);

    auto& [order, next] = *static_cast<InstanceState_t*>(call.instance.GetCellInstanceState(*this));
    // Saved states can be edited.
    const bool isValid = order.Count() == count && std::ranges::all_of(order, [&](int i) { return i < count; });
    // Also true on a first run with an empty order, and when the number of outputs differs from
    // the saved one.
    if (!isValid) {
        order.SetCount(count);
        std::iota(order.begin(), order.end(), uint8_t(0));
    }
    // Entries before next have been taken in this pass. After a pass of 4, next is 4 and becomes
    // 0, and last drops to 2: order[3], the latest one taken, can't come first but stays in the
    // pass.
    int last = count - 1;
    if (next < 0 || next >= count) {
        next = 0;
        --last; // which was taken just before
    }
    // One step of a Fisher-Yates shuffle for each run, so the order is drawn as it is used.
    std::swap(order[next], order[RandomInt(next, last)]);
    call.cursor.TakeOutflow(m_Outputs[order[next++]]);
}

void CPulseCell_Outflow_IntSwitch::Run(PulseCall_t& call, int32_t value) const {
    for (const CPulse_OutflowConnection& outflow : m_CaseOutflows) {
        const char* name = outflow.m_SourceOutflowName.String();
        // Without the first check, a name that is no number could pass for 0. If two cases have
        // the same number, the first wins.
        if (K_AppearsToBeANumber(name) && K_atoi(name) == value) return call.cursor.TakeOutflow(outflow);
    }
    call.cursor.TakeOutflow(m_DefaultCaseOutflow);
}

void CPulseCell_Outflow_StringSwitch::Run(PulseCall_t& call, const char* value) const {
    // Case doesn't matter: "open" takes an outflow named "Open". The first match wins.
    for (const CPulse_OutflowConnection& outflow : m_CaseOutflows)
        if (K_stricmp_fast(outflow.m_SourceOutflowName.String(), value) == 0) return call.cursor.TakeOutflow(outflow);
    call.cursor.TakeOutflow(m_DefaultCaseOutflow);
}

CUtlString CPulseCell_Outflow_SimultaneousParallel::GetDescription() const {
    std::string text = "SimultaneousParallel (" + std::to_string(m_Outputs.Count()) + "): ";
    for (const CPulse_OutflowConnection& outflow : m_Outputs) text += DescribeResumeTarget(outflow) + ", ";
    return text;
}

void CPulseCell_Outflow_SimultaneousParallel::Run(PulseCall_t& call) const {
    const auto outputs = m_Outputs; // the others may end the graph, with this cell
    // The state is read again before each spawn, since an earlier one may have stopped this
    // cursor; the remaining outputs are then skipped.
    for (const CPulse_OutflowConnection& outflow : outputs)
        if (call.cursor.GetState() == PULSE_CURSOR_RUNNING) call.cursor.SpawnCursorAtOutflow(outflow);
    if (call.cursor.GetState() == PULSE_CURSOR_RUNNING) call.cursor.Return();
}

void CPulseCell_Outflow_TestRandomYesNo::Run(PulseCall_t& call) const {
    call.cursor.TakeOutflow(RandomInt(0, 1) ? m_Yes : m_No);
}
