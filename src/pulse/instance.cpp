/*
 * Binds an instance to a graph resource, gives it fresh state, and starts cursors in the graph's
 * cells when the host calls a method, a hook, an event or an entity output. A cursor that has to
 * wait is parked in the instance, which then owns it until it is unparked or the instance shuts
 * down; running cursors are merely listed. Graph code can shut down or restart the instance that
 * runs it, so whatever follows a run has to look up the definition and the cursors again. Starting
 * always goes through InitInstance_Internal, and Shutdown comes before a new graph is bound.
 */
#include "pulse/instance.h"

#include "iface/globals.h"
#include "iface/pulsesystem.h"
#include "morv0/logging.h"
#include "morv0/platform.h"
#include "pulse/cursor.h"
#include "pulse/domain.h"
#include "pulse/graphdef.h"
#include "pulse/observer.h"
#include "pulse/pulselog.h"

#include <algorithm>

const LoggingChannelID_t LOG_PULSE = LoggingSystem_RegisterLoggingChannel("Pulse");

static constexpr PulseDomainInfo_t kDomain{"BaseDomain", "Base Pulse Domain"};
CLASS(CBasePulseGraphInstance, void,
      .metadata = {{"MPulseInstanceDomainInfo", kDomain.name}, {"MPulseDomainHiddenInTool"}},
      .copy = &CopyPulseInstance<CBasePulseGraphInstance>)

// --- Life -----------------------------------------------------------------------------------------------

CBasePulseGraphInstance::CBasePulseGraphInstance() {
    LogPulse("CBasePulseGraphInstance::CBasePulseGraphInstance( %p )\n", static_cast<void*>(this));
}

// The private overload is called directly, so nothing is dispatched virtually here. It unregisters
// the instance and ends its cursors while the members are still alive.
CBasePulseGraphInstance::~CBasePulseGraphInstance() {
    LogPulse("CBasePulseGraphInstance::~CBasePulseGraphInstance( %p )\n", static_cast<void*>(this));
    Shutdown(false);
}

// The data is first taken as the interface and then cast down, because the two pointers need not
// be equal. The result is null while the handle yields no resource, so callers have to test it.
const CPulseGraphDef* CBasePulseGraphInstance::GetDefinition() const {
    const ResourceBinding_t* resource = m_hDefinition.Get();
    return resource ? static_cast<const CPulseGraphDef*>(static_cast<IPulseGraphDef*>(resource->data)) : nullptr;
}

bool CBasePulseGraphInstance::InitInstance(ResourceBinding_t* graph, const KeyValues3* state,
                                           IPulseInstanceLoadAPI* api, int instanceNumber) {
    static const KeyValues3 none;
    // The old run ends while its own graph is still bound; Shutdown still logs that graph's name.
    Shutdown(false);
    m_hDefinition = graph;
    m_nInstanceNumber = instanceNumber;
    return InitInstance_Internal(state ? *state : none, api, false);
}

// The variables travel through KeyValues3, saved from the other's state and loaded into a fresh
// one. Copying from an instance that isn't initialised, or whose graph isn't loaded, still takes
// over the handle and the number but leaves this one uninitialised.
void CBasePulseGraphInstance::CopyFrom(const CBasePulseGraphInstance& other) {
    // Shutdown would otherwise wipe the very state that is to be copied.
    if (this == &other) return;
    Shutdown(false);
    m_hDefinition = other.m_hDefinition;
    m_nInstanceNumber = other.m_nInstanceNumber;
    const CPulseGraphDef* definition = other.m_bInitialised ? other.GetDefinition() : nullptr;
    if (!definition) return;
    KeyValues3 state;
    definition->SaveInstanceStateToKV3(other.m_State, state, nullptr);
    InitInstance_Internal(state, nullptr, false);
}

// Cells and functions rely on the instance and the cursors of their own domain.
static CUtlString FindObstacle(const CBasePulseGraphInstance& instance, const CPulseGraphDef& graph) {
    // An empty string means no obstacle, here and in the result. A graph that failed to prepare is
    // turned down before its domains are looked at.
    if (*graph.GetPrepareError()) return graph.GetPrepareError();
    // The graph's own domain and those it uses must all be accepted; the first that isn't makes
    // the message.
    std::vector<const char*> domains{graph.GetDomainIdentifier().String()};
    domains.insert(domains.end(), graph.GetUsedDomains().begin(), graph.GetUsedDomains().end());
    for (const char* domain : domains)
        if (!instance.IsDomain(domain))
            return "it needs the domain '" + std::string(domain) + "', and runs in '" +
                   instance.GetDomainIdentifier().String() + "'";
    return "";
}

// Both failures return before the state, the flags or the registration are touched. A first start
// that fails therefore stays unregistered, while a failed reload keeps the registration that
// Shutdown(true) left in place.
bool CBasePulseGraphInstance::InitInstance_Internal(const KeyValues3& state, IPulseInstanceLoadAPI* api,
                                                    bool reloading) {
    LogPulse(
        "CBasePulseGraphInstance::InitInstance_Internal( %p ) %s\n", static_cast<void*>(this), GetDefinitionName());
    const CPulseGraphDef* definition = GetDefinition();
    if (!definition) return false;
    if (const CUtlString obstacle = FindObstacle(*this, *definition); !obstacle.empty()) {
        Warning("%s: this Pulse graph can't run: %s.\n", GetDefinitionName(), obstacle.c_str());
        return false;
    }
    // The state has to get its shape from the definition before the stored values can be loaded
    // into it.
    m_State = definition->MakeInstanceState();
    definition->LoadInstanceStateFromKV3(m_State, state, api);
    m_bInitialised = true;
    ++m_nStarts;
    // During a reload the flag is still set from the first start, so the Pulse system doesn't get
    // the same instance twice.
    if (!m_bRegistered) g_pPulseSystem->RegisterInstance(this);
    m_bRegistered = true;
    // Told last, so that the observer meets an instance that is fully initialised and registered.
    if (reloading) TellObserver([&](IPulseInstanceObserver& observer) { observer.OnInstanceReloaded(*this); });
    return true;
}

// Can be called repeatedly: the registration is dropped once, and everything after the check of
// m_bInitialised is skipped when there is nothing to end.
void CBasePulseGraphInstance::Shutdown(bool reloading) {
    // A graph that failed to reload is not initialised, but the host still knows it.
    if (!reloading && m_bRegistered) g_pPulseSystem->UnregisterInstance(this);
    // A reload leaves the flag as it is; any other shutdown clears it.
    m_bRegistered &= reloading;
    if (!m_bInitialised) return;
    LogPulse("CBasePulseGraphInstance::Shutdown( %s; %p ) %s\n",
             reloading ? "Reloading" : "NotReloading",
             static_cast<void*>(this),
             GetDefinitionName());
    // These belong to callers further up the stack, so they are told to end but not destroyed. The
    // waiting ones belong to the instance and go with m_YieldedCursors.
    for (CPulseExecCursor* cursor : m_RunningCursors) cursor->End();
    m_State = {};
    m_YieldedCursors.clear();
    m_bInitialised = false;
}

void CBasePulseGraphInstance::GetDebugName(CBufferString& name) const {
    name.Format("BaseInstance%d", m_nInstanceNumber);
}

// --- Running --------------------------------------------------------------------------------------------

void CBasePulseGraphInstance::RunEntryPoint(const CPulseCell_Inflow_BaseEntrypoint& cell, const KeyValues3* arguments,
                                            KeyValues3* result) {
    // -1 is the default of an index, so this entry point leads nowhere. InvokeMethod and the
    // others still report it as found.
    if (cell.m_EntryChunk == -1) return;
    std::unique_ptr<CPulseExecCursor> cursor = CreateCursor(nullptr);
    // The cell's outparams go along with the arguments, to tell which registers of the new cursor
    // receive them.
    cursor->Run(cell.m_EntryChunk, 0, {arguments, &cell.m_RegisterMap.m_Outparams, result});
    // EndRun takes ownership, so the cursor must not be used here afterwards.
    CPulseExecCursor::EndRun(std::move(cursor));
}

// The result tells whether the graph has such a method, not whether it ran to its end. Without
// initialisation it is false, even if a graph is bound.
bool CBasePulseGraphInstance::InvokeMethod(const char* name, const KeyValues3* arguments, KeyValues3* result) {
    const CPulseGraphDef* definition = m_bInitialised ? GetDefinition() : nullptr;
    const CPulseCell_Inflow_Method* method = definition ? definition->FindMethodCell(MakePulseSymbol(name)) : nullptr;
    if (method) RunEntryPoint(*method, arguments, result);
    return method;
}

bool CBasePulseGraphInstance::CallGraphHook(const char* name, const KeyValues3* arguments, KeyValues3* result) {
    const CPulseGraphDef* definition = m_bInitialised ? GetDefinition() : nullptr;
    const CPulseCell_Inflow_GraphHook* hook =
        definition ? definition->FindGraphHookCell(MakePulseSymbol(name)) : nullptr;
    if (hook) RunEntryPoint(*hook, arguments, result);
    return hook;
}

// Each of them may end the instance or put another graph in place of this one.
template <class Cell, class Fits>
bool CBasePulseGraphInstance::RunAllEntryPoints(const KeyValues3* arguments, Fits&& fits) {
    const CPulseGraphDef* definition = m_bInitialised ? GetDefinition() : nullptr;
    if (!definition) return false;
    // Remembered before anything runs, to notice later that a different graph has been put in
    // place.
    const uint64_t graph = definition->GetGraphID();
    bool found = false;
    for (int i = 0; i < definition->m_Cells.Count(); ++i) {
        const CPulseCell_Base* cell = definition->GetCell(i);
        // The class check is what makes the cast below valid; cells of classes derived from Cell
        // are accepted too.
        if (!cell || !cell->GetClassInfo().DerivesFrom(Cell::s_classInfo)) continue;
        auto& entry = static_cast<const Cell&>(*cell);
        if (!fits(entry)) continue;
        found = true;
        RunEntryPoint(entry, arguments, nullptr);
        // Fetched anew because the run may have invalidated the old pointer. If the handler at
        // cell 2 shuts the instance down, a matching one at cell 5 no longer runs, and the result
        // is still true. With another graph in place, index 3 would mean an unrelated cell.
        definition = m_bInitialised ? GetDefinition() : nullptr;
        if (!definition || definition->GetGraphID() != graph) break;
    }
    return found;
}

// The name becomes a symbol once, before the loop, and each handler cell is then compared with
// that. True means that at least one handler matched.
bool CBasePulseGraphInstance::FireEvent(const char* name, const KeyValues3* arguments) {
    return RunAllEntryPoints<CPulseCell_Inflow_EventHandler>(
        arguments, [event = MakePulseSymbol(name)](auto& cell) { return cell.m_EventName == event; });
}

bool CBasePulseGraphInstance::FireEntityOutput(const char* entity, const char* output, const KeyValues3* arguments) {
    return RunAllEntryPoints<CPulseCell_Inflow_EntOutputHandler>(
        arguments, [entity = MakePulseSymbol(entity), output = MakePulseSymbol(output)](auto& cell) {
            return cell.m_SourceEntity == entity && cell.m_SourceOutput == output;
        });
}

// The cause is null for entry points called by the host, and the calling cursor for asynchronous
// calls. This class has no use for it, but overriding ones may.
std::unique_ptr<CPulseExecCursor> CBasePulseGraphInstance::CreateCursor(const CPulseExecCursor*) {
    return std::make_unique<CPulseExecCursor>(*this);
}

void CBasePulseGraphInstance::Park(std::unique_ptr<CPulseExecCursor> cursor) {
    // A new number for each wait, starting at 1, tells a cursor's present wait from an earlier
    // one, which its address couldn't do.
    cursor->m_nWaitNumber = ++m_nWaits;
    m_YieldedCursors.push_back(std::move(cursor));
}

std::unique_ptr<CPulseExecCursor> CBasePulseGraphInstance::Unpark(const CPulseExecCursor& cursor) {
    const auto found = std::ranges::find(m_YieldedCursors, &cursor, &std::unique_ptr<CPulseExecCursor>::get);
    if (found == m_YieldedCursors.end()) return nullptr;
    // Ownership moves out before the slot is erased; otherwise erasing would destroy the cursor.
    std::unique_ptr<CPulseExecCursor> owner = std::move(*found);
    m_YieldedCursors.erase(found);
    return owner;
}

// What is done with one cursor may end others, and make them wait anew.
template <class Use> void CBasePulseGraphInstance::ForCursorsWaitingAt(const CPulseCell_Base& cell, Use&& use) {
    // Numbers are collected first and looked up again one by one, since the list can change in
    // between. Say waits 4, 5 and 6 are collected, and resuming 4 ends 5 and makes 6 wait again as
    // 7: neither 5 nor 6 is found, and 7 is left alone.
    std::vector<uint64_t> waits;
    for (const auto& cursor : m_YieldedCursors)
        if (cursor->GetYieldingCell() == &cell) waits.push_back(cursor->m_nWaitNumber);
    for (uint64_t wait : waits) {
        const auto found =
            std::ranges::find_if(m_YieldedCursors, [&](const auto& cursor) { return cursor->m_nWaitNumber == wait; });
        if (found != m_YieldedCursors.end()) use(**found);
    }
}

void CBasePulseGraphInstance::ResumeCursorsWaitingAt(const CPulseCell_Base& cell, int chunk, int instruction,
                                                     bool cancelWake) {
    ForCursorsWaitingAt(cell, [&](CPulseExecCursor& cursor) {
        // Has to come before Resume, after which the cursor may no longer exist.
        if (cancelWake) g_pPulseSystem->CancelCursorWake(&cursor);
        cursor.Resume(chunk, instruction);
    });
}

void CBasePulseGraphInstance::KillCursorsWaitingAt(const CPulseCell_Base& cell) {
    ForCursorsWaitingAt(cell, [](CPulseExecCursor& cursor) { cursor.Kill(); });
}

void CBasePulseGraphInstance::GetVariableValue(int index, KeyValues3& value) const {
    // A negative index becomes a huge size_t and fails the test, leaving the value untouched. The
    // list is empty while the instance isn't initialised, so the definition isn't dereferenced
    // then.
    if (size_t(index) < m_State.variables.size())
        GetDefinition()->GetVariableType(index).SaveValueToKV3(m_State.variables[index], value);
}
void CBasePulseGraphInstance::SetVariableValue(int index, const KeyValues3& value) {
    // The variable's declared type does the conversion, so callers can pass a value without
    // knowing that type. An index out of range is ignored.
    if (size_t(index) < m_State.variables.size())
        GetDefinition()->GetVariableType(index).LoadValueFromKV3(m_State.variables[index], value);
}

void* CBasePulseGraphInstance::GetCellInstanceState(const CPulseCell_Base& cell) {
    // A cell that keeps nothing has the default offset 65535, which lies beyond any shorter list
    // and so gives null. The state holds the object, so the pointer shouldn't be kept across a
    // Shutdown.
    const size_t index = cell.m_nInstanceStateOffset.m_Value;
    return index < m_State.cells.size() ? m_State.cells[index].get() : nullptr;
}

void CBasePulseGraphInstance::DebugLog(const char* text) {
    TellObserver([&](IPulseInstanceObserver& observer) { observer.OnDebugLog(*this, text); });
    Msg("PulseDebugLog: %s\n", text);
}

// --- The domain -----------------------------------------------------------------------------------------

bool CBasePulseGraphInstance::IsDomain(const char* domain) const {
    // Goes from the actual class up through its bases and ignores case, so an instance of a
    // derived class also accepts graphs made for BaseDomain.
    for (const ClassInfo* info = &GetClassInfo(); info; info = info->base)
        if (const PulseDomainInfo_t* record = FindPulseDomain(*info); record && !K_stricmp_fast(record->name, domain))
            return true;
    return false;
}

PulseSymbol_t CBasePulseGraphInstance::GetDomainIdentifier() const {
    // Finds the nearest class with a domain, starting at the actual one. The loop has no test for
    // the end of the chain and depends on the record of the base class.
    const ClassInfo* info = &GetClassInfo();
    while (!FindPulseDomain(*info)) info = info->base; // the base has one
    return MakePulseSymbol(FindPulseDomain(*info)->name);
}

// The clock's name is written unconditionally, so the pointer must not be null. Overriding classes
// can report a clock of their own along with its time.
double CBasePulseGraphInstance::GetCurrentTime(PulseSymbol_t* clock) const {
    *clock = MakePulseSymbol("DefaultTime");
    return Plat_FloatTime();
}
