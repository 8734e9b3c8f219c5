/*
 * Loads and copies compiled graphs, answers searches in them, and creates, saves and restores the
 * state of their instances. Loading fills the fields and then runs Prepare through OnLoaded, while
 * copying calls Prepare itself. Searches go through the lists from the front and step over empty
 * entries. An instance's state has no names of its own: its two lists run parallel to m_Vars and
 * m_StatefulCells, so it belongs to the graph that made it. Breakpoints are kept apart from the
 * fields, and changes to them are reported to the Pulse system under the graph's number.
 */
#include "pulse/graphdef.h"

#include "iface/globals.h"
#include "iface/pulsesystem.h"
#include "morv0/logging.h"
#include "pulse/savedstate.h"
#include "schemalib/classinfo.h"
#include "schemalib/serialize.h"

#include <algorithm>
#include <atomic>

ENUM_ROWS(PulseMethodCallMode_t, PULSE_CALL_MODES)
CLASS(CPulse_Variable, void)
CLASS(CPulse_PublicOutput, void)
CLASS(CPulse_OutputConnection, void)
CLASS(CPulse_InvokeBinding, void)
CLASS(CPulse_CallInfo, void)

static void* CopyGraph(const void* from, void* to) {
    // Without a target a new graph is allocated and returned as a bare pointer. Either way the
    // copy goes by the number that its own constructor gave it.
    auto* copy = to ? static_cast<CPulseGraphDef*>(to) : new CPulseGraphDef;
    CopyClass(copy, from, CPulseGraphDef::s_classInfo);
    // A new graph's m_PrepareError says that it was not prepared, so without this call the copy
    // would count as unable to run.
    copy->Prepare();
    return copy;
}
CLASS(CPulseGraphDef, void, .load = CALL(CPulseGraphDef::OnLoaded), .copy = &CopyGraph)

static std::atomic<uint64_t> s_nLastGraphID = 0;

// The first graph gets 1. The atomic increment gives different numbers to graphs that are made on
// several threads at once.
CPulseGraphDef::CPulseGraphDef() : m_nGraphID(++s_nLastGraphID) {}

bool CPulseGraphDef::Load(const KeyValues3& document, CUtlString* error) {
    CKV3TransferLoadContext context;
    // Has to precede LoadObject, which works with what this context offers.
    context.AddInterface(TransferInterfaceID("SYML"), g_pPulseSystem->GetSymbolTable());
    LoadObject(*this, document, context);
    // Copied on success as well, so an old message doesn't remain in the caller's text.
    if (error) *error = std::string_view(context.m_ErrorText);
    // Tells about the reading alone. OnLoaded ignores the context, so a graph that Prepare rejects
    // can still give true here; callers must ask GetPrepareError too.
    return context.m_bSuccess;
}

// --- Searches -------------------------------------------------------------------------------------------

template <class Cell> static const Cell* CellAs(const CPulseCell_Base* cell) {
    // Accepts null, so results of GetCell can be passed in unchecked. Cells of derived classes
    // count as well.
    return cell && cell->GetClassInfo().DerivesFrom(Cell::s_classInfo) ? static_cast<const Cell*>(cell) : nullptr;
}

const PGDInstruction_t* CPulseGraphDef::GetInstruction(int chunk, int instruction) const {
    const CPulse_Chunk* code = GetChunk(chunk);
    return code ? code->GetInstruction(instruction) : nullptr;
}

const CPulse_CallInfo* CPulseGraphDef::GetCallInfoForInstruction(int chunk, int instruction) const {
    const PGDInstruction_t* call = GetInstruction(chunk, instruction);
    // Other instructions give null, even if their call info index is filled in, because the cursor
    // doesn't wait at them.
    const bool waits = call && call->m_nCode == PulseInstructionCode_t::PULSE_CALL_SYNC;
    return waits ? GetCallInfo(call->m_nCallInfoIndex) : nullptr;
}

const CPulseCell_Base* CPulseGraphDef::FindCellByEditorNodeID(int editorNode) const {
    for (const auto& cell : m_Cells)
        if (cell && cell->m_nEditorNodeID == editorNode) return cell.get();
    return nullptr;
}

// Takes the name's member as a pointer, so methods and hooks share one search although their names
// are in different fields.
template <class Cell>
static const Cell* FindNamedCell(const CPulseGraphDef& graph, PulseSymbol_t Cell::*nameOf, PulseSymbol_t name) {
    for (const auto& cell : graph.m_Cells)
        if (auto* found = CellAs<Cell>(cell.get()); found && found->*nameOf == name) return found;
    return nullptr;
}
const CPulseCell_Inflow_Method* CPulseGraphDef::FindMethodCell(PulseSymbol_t name) const {
    return FindNamedCell(*this, &CPulseCell_Inflow_Method::m_MethodName, name);
}
const CPulseCell_Inflow_GraphHook* CPulseGraphDef::FindGraphHookCell(PulseSymbol_t name) const {
    return FindNamedCell(*this, &CPulseCell_Inflow_GraphHook::m_HookName, name);
}

const CPulseCell_Inflow_Method* CPulseGraphDef::FindCalledMethod(const CPulse_CallInfo& callInfo) const {
    // Null also when the node exists but its cell is not a method.
    return CellAs<CPulseCell_Inflow_Method>(FindCellByEditorNodeID(callInfo.m_CallMethodID));
}

const CPulse_InvokeBinding*
CPulseGraphDef::GetYieldingInvokeForInstruction(int chunk, int instruction,
                                                const CPulseCell_BaseYieldingInflow** cell) const {
    const PGDInstruction_t* invoke = GetInstruction(chunk, instruction);
    // Leaves here without touching *cell, so callers must look at the returned binding before they
    // use the cell.
    if (!invoke || invoke->m_nCode != PulseInstructionCode_t::CELL_INVOKE) return nullptr;
    const CPulse_InvokeBinding* binding = GetInvokeBinding(invoke->m_nInvokeBindingIndex);
    *cell = binding ? CellAs<CPulseCell_BaseYieldingInflow>(GetCell(binding->m_nCellIndex)) : nullptr;
    // Null for a library's function or a cell at which cursors can't wait; *cell is then null too.
    return *cell ? binding : nullptr;
}

std::vector<PulseWaitingPlace_t> CPulseGraphDef::FindWaitingPlaces(int editorNode, PulseSymbol_t port) const {
    std::vector<PulseWaitingPlace_t> places;
    // Callers go on behind their instruction, so it has to exist. Cells know themselves where to go on.
    for (const auto& call : m_CallInfos)
        if (call && call->m_nEditorNodeID == editorNode && call->m_PortName == port &&
            GetInstruction(call->m_nSrcChunk, call->m_nSrcInstruction))
            places.push_back({call->m_nSrcChunk, call->m_nSrcInstruction, nullptr});
    // Matching calls win: cells are searched only when there were none.
    if (!places.empty()) return places;
    for (const auto& binding : m_InvokeBindings) {
        if (!binding || binding->m_FuncName != port) continue;
        const auto* cell = CellAs<CPulseCell_BaseYieldingInflow>(GetCell(binding->m_nCellIndex));
        // Several bindings may lead to one cell, and each adds its own place: two wires into the
        // same wait give two places with equal cells but different instructions.
        if (cell && cell->m_nEditorNodeID == editorNode)
            places.push_back({binding->m_nSrcChunk, binding->m_nSrcInstruction, cell});
    }
    return places;
}

void CPulseGraphDef::FindCellsOfClass(const CSchemaClassInfo& cellClass,
                                      std::vector<const CPulseCell_Base*>& cells) const {
    // Appends to what the caller's list already has, and includes derived classes.
    for (const auto& cell : m_Cells)
        if (cell && cell->GetClassInfo().DerivesFrom(*cellClass.m_pDeclaration)) cells.push_back(cell.get());
}

// --- What the graph offers ------------------------------------------------------------------------------

void CPulseGraphDef::CollectInterfaceElements(std::vector<PulseInterfacePart_t>& parts) const {
    using Part = PulseInterfacePart_t;
    // The parts come in a fixed order: those of cells, then outputs, variables and connections.
    // Private variables are listed too, with isPublic false.
    for (const auto& cell : m_Cells)
        if (cell) cell->AddInterfaceElement(parts);
    for (const CPulse_PublicOutput& output : m_PublicOutputs)
        parts.push_back({.name = output.m_Name.String(),
                         .description = output.m_Description,
                         .kind = Part::OUTPUT,
                         .isPublic = true});
    for (const CPulse_Variable& variable : m_Vars)
        parts.push_back({.name = variable.m_Name.String(),
                         .description = variable.m_Description,
                         .kind = Part::VARIABLE,
                         .isPublic = variable.m_bIsPublic,
                         .valueType = variable.m_Type,
                         .defaultValue = variable.m_DefaultValue});
    // A connection has no name or description of its own, so its source output stands in for both.
    for (const auto& connection : m_OutputConnections)
        if (connection)
            parts.push_back({.name = connection->m_SourceOutput.String(),
                             .description = connection->m_SourceOutput.String(),
                             .kind = Part::OUTPUT_CONNECTION,
                             .isPublic = true,
                             .targetEntity = connection->m_TargetEntity.String(),
                             .targetInput = connection->m_TargetInput.String(),
                             .parameter = connection->m_Param.String()});
}

const char* CPulseGraphDef::GetPublicOutputName(int index) const {
    // A wrong number gives an empty text rather than null, so the result can be printed unchecked.
    return m_PublicOutputs.IsValidIndex(index) ? m_PublicOutputs[index].m_Name.String() : "";
}
const char* CPulseGraphDef::GetVariableName(int index) const {
    return m_Vars.IsValidIndex(index) ? m_Vars[index].m_Name.String() : "";
}
int CPulseGraphDef::FindVariableByName(const char* name) const {
    // The text is made into a symbol once, and symbols are then compared.
    const auto found = std::ranges::find(m_Vars, MakePulseSymbol(name), &CPulse_Variable::m_Name);
    return found == m_Vars.end() ? -1 : int(found - m_Vars.begin());
}
const CPulseValueFullType& CPulseGraphDef::GetVariableType(int index) const {
    // Static, because the function returns a reference, which must still be valid after the call.
    static const CPulseValueFullType invalid;
    return m_Vars.IsValidIndex(index) ? m_Vars[index].m_Type : invalid;
}

// --- What instances keep --------------------------------------------------------------------------------

PulseInstanceState_t CPulseGraphDef::MakeInstanceState() const {
    // Both lists are filled in the order of m_Vars and m_StatefulCells. Saving and loading rely on
    // equal positions and don't check the sizes. The variables get plain values of their types
    // here; m_DefaultValue comes in only with LoadInstanceStateFromKV3.
    PulseInstanceState_t state;
    for (const CPulse_Variable& variable : m_Vars) state.variables.push_back(variable.m_Type.MakeValue());
    for (const CPulseCell_Base* cell : m_StatefulCells) {
        const ClassInfo& info = *cell->GetInstanceStateBinding();
        // The state is held as a void pointer, so its class has to supply the deletion. The
        // deleter refers to the class info itself, not to the loop's variable, and that info must
        // outlive the state.
        state.cells.emplace_back(info.operate(ClassOperation::Allocate, nullptr),
                                 [&info](void* object) { info.operate(ClassOperation::Delete, object); });
    }
    return state;
}

void CPulseGraphDef::SaveInstanceStateToKV3(const PulseInstanceState_t& state, KeyValues3& stored,
                                            IPulseInstanceSaveAPI* api) const {
    for (size_t i = 0; i < m_Vars.size(); ++i)
        m_Vars[i].m_Type.SaveValueToKV3(state.variables[i], *stored.FindOrCreateMember(m_Vars[i].m_Name.String()), api);
    KeyValues3& cells = *stored.FindOrCreateMember("_cells");
    // An existing table is kept, so members that this graph doesn't write survive a second save
    // into the same place.
    if (!cells.IsTable()) cells.SetToEmptyTable();
    // Stored under the cell's state name, not its position, so saved data doesn't depend on the
    // order of the cells.
    for (size_t i = 0; i < m_StatefulCells.size(); ++i)
        SaveObject({state.cells[i].get(), *m_StatefulCells[i]->GetInstanceStateBinding()},
                   *cells.FindOrCreateMember(m_StatefulCells[i]->m_InstanceStateName));
}

void CPulseGraphDef::LoadInstanceStateFromKV3(PulseInstanceState_t& state, const KeyValues3& stored,
                                              IPulseInstanceLoadAPI* api) const {
    // Stands in for members that aren't there, so that the lookups below always have something to
    // refer to.
    static const KeyValues3 missing;
    for (size_t i = 0; i < m_Vars.size(); ++i)
        m_Vars[i].m_Type.LoadValueFromKV3(
            state.variables[i], *stored.FindMember(m_Vars[i].m_Name.String(), nullptr, &m_Vars[i].m_DefaultValue), api);
    const KeyValues3& cells = *stored.FindMember("_cells", nullptr, &missing);
    for (size_t i = 0; i < m_StatefulCells.size(); ++i) {
        CUtlString error;
        const ObjectRef cellState{state.cells[i].get(), *m_StatefulCells[i]->GetInstanceStateBinding()};
        // A cell that can't be read costs a warning, and the loop goes on with the others.
        if (!LoadObject(
                cellState, *cells.FindMember(m_StatefulCells[i]->m_InstanceStateName, nullptr, &missing), &error))
            Warning("The state of a script can't be read: %s\n", error.c_str());
    }
}

// --- Breakpoints ----------------------------------------------------------------------------------------

struct CPulseGraphDef::Breakpoint final : IPulseBreakpointInstance {
    Breakpoint(uint64_t graph, uint32_t id) : m_nGraph(graph), m_nID(id) {}
    uint64_t GetOwnerID() const override { return m_nGraph; }
    uint32_t GetID() const override { return m_nID; }
    bool IsEnabled() const override { return m_bEnabled; }
    void SetEnabled(bool enabled) override {
        // Setting the same value again reports nothing.
        if (enabled == m_bEnabled) return;
        m_bEnabled = enabled;
        g_pPulseSystem->OnBreakpointsChanged(m_nGraph);
    }

    const uint64_t m_nGraph;
    const uint32_t m_nID;
    bool m_bEnabled = true;
};

IPulseBreakpointInstance* CPulseGraphDef::AddBreakpoint(uint32_t id, bool* created) {
    // The brackets add an empty pointer for an unknown id, which is how a new breakpoint is
    // recognized. Adding id 7 twice gives the same object, with created true and then false.
    std::shared_ptr<IPulseBreakpointInstance>& breakpoint = m_Breakpoints[id];
    const bool isNew = !breakpoint;
    if (created) *created = isNew;
    if (isNew) {
        breakpoint = std::make_shared<Breakpoint>(m_nGraphID, id);
        // Reported after the entry is filled, so whoever looks up the breakpoint in response finds
        // it.
        g_pPulseSystem->OnBreakpointsChanged(m_nGraphID);
    }
    // The map stays the owner; the pointer is good until RemoveBreakpoint or the end of the graph.
    return breakpoint.get();
}

void CPulseGraphDef::RemoveBreakpoint(IPulseBreakpointInstance* breakpoint) {
    // The comparison of pointers turns away a breakpoint of another graph that happens to have the
    // same id. The object is asked for its id, so it must still exist.
    if (!breakpoint || FindBreakpoint(breakpoint->GetID()) != breakpoint) return;
    // This destroys the breakpoint, so the report below uses the graph's own number.
    m_Breakpoints.erase(breakpoint->GetID());
    g_pPulseSystem->OnBreakpointsChanged(m_nGraphID);
}

IPulseBreakpointInstance* CPulseGraphDef::FindBreakpoint(uint32_t id) const {
    const auto found = m_Breakpoints.find(id);
    return found == m_Breakpoints.end() ? nullptr : found->second.get();
}

void CPulseGraphDef::GetAllBreakpoints(std::vector<IPulseBreakpointInstance*>& breakpoints) const {
    // Appended in ascending order of id, as the map sorts them.
    for (const auto& [id, breakpoint] : m_Breakpoints) breakpoints.push_back(breakpoint.get());
}
