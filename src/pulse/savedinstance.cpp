// Running graphs as documents: "m_hDef" names the graph, "instance" holds its variables, "cursors" those that wait.
//
// A cursor is saved by the editor's nodes where it and its callers stand, and its registers by the ports whose values
// they carry, so that it finds its place again in a graph that was changed and compiled anew.

#include "iface/globals.h"
#include "morv0/logging.h"
#include "pulse/cursor.h"
#include "pulse/graphdef.h"
#include "pulse/instance.h"
#include "pulse/pulselog.h"
#include "pulse/savedstate.h"

#include <algorithm>
#include <set>

static const KeyValues3 g_Missing;

static const KeyValues3& Member(const KeyValues3& table, const CKV3MemberName& name) {
    return *table.FindMember(name, nullptr, &g_Missing);
}

// --- Cursors --------------------------------------------------------------------------------------------

// Many ports have one name, such as "retval". Where several such values wait, the node that wrote one tells it apart.
static std::string NameWithNode(const CPulse_Chunk& chunk, const CPulse_RegisterInfo& info) {
    return info.m_OriginName.m_Text + "@" + std::to_string(chunk.GetEditorID(info.m_nWrittenByInstruction));
}

// The name of each of the registers in "registers".
static std::vector<std::string> NameRegisters(const CPulse_Chunk& chunk, const std::vector<int>& live) {
    std::map<uint32_t, int> ports, names;
    for (int i : live) ++ports[chunk.m_Registers[i].m_OriginName.m_nHash];
    std::vector<std::string> result;
    for (int i : live) {
        const CPulse_RegisterInfo& info = chunk.m_Registers[i];
        const bool isUnique = ports[info.m_OriginName.m_nHash] == 1;
        std::string name = isUnique ? std::string(info.m_OriginName.m_Text) : NameWithNode(chunk, info);
        // A node to which several wires lead may have written several.
        if (const int copy = ++names[MurmurHash2LowerCase(name)]; copy > 1) name += "@" + std::to_string(copy);
        result.push_back(name);
    }
    return result;
}

struct RestoredRegister {
    int number;
    const KeyValues3* value; // null when it wasn't saved
};

// What was saved of the registers that matter at a place. The graph may have changed, and with it who shares a name.
static std::vector<RestoredRegister> FindRegisters(const CPulse_Chunk& chunk, int instruction,
                                                   const KeyValues3& registers) {
    const std::vector<int> live = chunk.GetLiveRegisters(instruction);
    const std::vector<std::string> names = NameRegisters(chunk, live);
    std::vector<RestoredRegister> found;
    for (size_t i = 0; i < live.size(); ++i) {
        const CPulse_RegisterInfo& info = chunk.m_Registers[live[i]];
        const KeyValues3* value = registers.FindMember(names[i]);
        if (!value) value = registers.FindMember(NameWithNode(chunk, info));
        if (!value) value = registers.FindMember(info.m_OriginName);
        found.push_back({live[i], value});
    }
    return found;
}

// Of the places where cursors wait at a node, one that reads all that was saved. Where several do, the frame's number
// tells, and in old states which one reads nothing else. A node that was added since may read more.
static const PulseWaitingPlace_t& ChoosePlace(const CPulseGraphDef& definition,
                                              const std::vector<PulseWaitingPlace_t>& places,
                                              const KeyValues3& stored) {
    const KeyValues3& registers = Member(stored, "registers");
    const int number = stored.GetMemberInt("invocation", -1);
    return *std::ranges::min_element(places, {}, [&](const PulseWaitingPlace_t& place) {
        const CPulse_Chunk* chunk = definition.GetChunk(place.chunk);
        std::set<const KeyValues3*> used;
        int missing = 0;
        if (chunk)
            for (const RestoredRegister& found : FindRegisters(*chunk, place.instruction, registers)) {
                if (found.value) used.insert(found.value);
                // Old states lack the values that only a loop leads back to.
                if (!found.value && chunk->m_Registers[found.number].IsLiveAt(place.instruction)) ++missing;
            }
        const int unread = registers.GetMemberCount() - int(used.size());
        return std::tuple(unread, &place - places.data() != number, missing);
    });
}

// "node_id" and "port_name" tell where the frame stands, "cell_info" is the business of a cell that a cursor waits at.
// Where several wires lead to the node, "invocation" is the number of the one on which the frame came.
bool CPulseExecCursor::SaveFrame(const PulseCursorFrame_t& frame, KeyValues3& stored,
                                 CKV3TransferSaveContext& context) const {
    const CPulseGraphDef& definition = GetDefinition();
    const CPulseCell_BaseYieldingInflow* cell = nullptr;
    std::vector<PulseWaitingPlace_t> places;
    auto savePlace = [&](int node, PulseSymbol_t port) {
        stored.SetMemberInt("node_id", node);
        stored.SetMemberString("port_name", port.String());
        places = definition.FindWaitingPlaces(node, port);
    };
    if (auto* callInfo = definition.GetCallInfoForInstruction(frame.m_nChunk, frame.m_nInstruction)) {
        savePlace(callInfo->m_nEditorNodeID, callInfo->m_PortName);
    } else if (auto* invoke = definition.GetYieldingInvokeForInstruction(frame.m_nChunk, frame.m_nInstruction, &cell)) {
        savePlace(cell->m_nEditorNodeID, invoke->m_FuncName);
        context.PushObject(stored.FindOrCreateMember("cell_info"));
        const bool saved = cell->SaveCursorState(*this, context);
        context.PopObject();
        if (!saved) return false;
    } else {
        Warning("WARNING: Pulse failed to save yielded cursor - no yielding cell or landing pad (C%d:I%d)\n",
                frame.m_nChunk,
                frame.m_nInstruction);
        return false;
    }

    KeyValues3& registers = *stored.FindOrCreateMember("registers");
    const std::vector<int> live = frame.m_pChunk->GetLiveRegisters(frame.m_nInstruction);
    const std::vector<std::string> names = NameRegisters(*frame.m_pChunk, live);
    for (size_t i = 0; i < live.size(); ++i)
        frame.m_pChunk->m_Registers[live[i]].m_Type.SaveValueToKV3(frame.m_Registers[live[i]],
                                                                   *registers.FindOrCreateMember(names[i]),
                                                                   FindService<IPulseInstanceSaveAPI>(context));
    if (places.size() > 1) {
        const auto isHere = [&](const PulseWaitingPlace_t& place) {
            return place.chunk == frame.m_nChunk && place.instruction == frame.m_nInstruction;
        };
        stored.SetMemberInt("invocation", int(std::ranges::find_if(places, isHere) - places.begin()));
    }
    return true;
}

bool CPulseExecCursor::SaveYieldedCursor(CKV3TransferSaveContext& context) const {
    if (m_nState != PULSE_CURSOR_YIELDED) return false;
    if (!SaveFrame(m_Frame, AddSavedMember(context, "active_frame"), context)) return false;
    KeyValues3& callers = AddSavedMember(context, "stack");
    for (const PulseCursorFrame_t& caller : m_Callers)
        if (!SaveFrame(caller, *callers.ArrayAddToTail(), context)) return false;
    return true;
}

bool CPulseExecCursor::RestoreFrame(PulseCursorFrame_t& frame, const KeyValues3& stored,
                                    CKV3TransferLoadContext& context) {
    const CPulseGraphDef& definition = GetDefinition();
    const int node = stored.GetMemberInt("node_id", -1);
    const char* port = stored.GetMemberString("port_name");
    auto fail = [&] {
        if (auto* listener = FindService<IPulseReloadListener>(context))
            listener->OnCursorRestoreFailed(m_Instance, node);
        return false;
    };
    const std::vector<PulseWaitingPlace_t> places = definition.FindWaitingPlaces(node, MakePulseSymbol(port));
    if (places.empty()) {
        Warning(
            "WARNING: Pulse failed to restore yielded cursor - no yielding cell or landing pad (%d:%s)\n", node, port);
        return fail();
    }
    const auto [chunk, instruction, cell] = ChoosePlace(definition, places, stored);
    if (cell) {
        context.PushObject(&Member(stored, "cell_info"));
        const bool restored = cell->RestoreCursorState(*this, context);
        context.PopObject();
        if (!restored) {
            Warning("WARNING: Pulse failed to restore yielded cursor - error with cell state (%d:%s)\n",
                    int(cell->m_nEditorNodeID),
                    cell->GetClassInfo().Name());
            return fail();
        }
        m_pYieldingCell = cell;
    }
    frame.MoveTo(definition, chunk, instruction);
    if (!frame.m_pChunk) return true;
    for (const auto& [number, value] : FindRegisters(*frame.m_pChunk, instruction, Member(stored, "registers")))
        frame.m_pChunk->m_Registers[number].m_Type.LoadValueFromKV3(
            frame.m_Registers[number], value ? *value : g_Missing, FindService<IPulseInstanceLoadAPI>(context));
    return true;
}

bool CPulseExecCursor::RestoreYieldedCursor(CKV3TransferLoadContext& context) {
    if (m_nState != PULSE_CURSOR_RUNNING) return false;
    m_nState = PULSE_CURSOR_YIELDED;
    const KeyValues3& table = *context.CurrentObject();
    if (!RestoreFrame(m_Frame, Member(table, "active_frame"), context)) return false;
    const KeyValues3& callers = Member(table, "stack");
    for (int i = 0; i < callers.GetArrayElementCount(); ++i)
        if (!RestoreFrame(m_Callers.emplace_back(), *callers.GetArrayElement(i), context)) return false;
    return true;
}

// --- Instances ------------------------------------------------------------------------------------------

void CBasePulseGraphInstance::SaveInstance(CKV3TransferSaveContext& context) const {
    AddSavedMember(context, "m_hDef").SetString(GetDefinitionName(), KV3SpecificType::Resource);
    const CPulseGraphDef* definition = m_bInitialised ? GetDefinition() : nullptr;
    if (!definition) return;
    KeyValues3& table = *context.CurrentObject();
    definition->SaveInstanceStateToKV3(
        m_State, *table.FindOrCreateMember("instance"), FindService<IPulseInstanceSaveAPI>(context));
    KeyValues3& cursors = *table.FindOrCreateMember("cursors");
    cursors.SetToEmptyArray();
    for (const auto& cursor : m_YieldedCursors) {
        KeyValues3& stored = *cursors.ArrayAddToTail();
        context.PushObject(&stored);
        if (!cursor->SaveYieldedCursor(context)) stored.SetToNull();
        context.PopObject();
    }
}

void CBasePulseGraphInstance::LoadInstance(CKV3TransferLoadContext& context, bool reloading) {
    Shutdown(reloading);
    const KeyValues3& table = *context.CurrentObject();
    if (void* service = context.FindInterface(TransferInterfaceID("RESL"))) {
        context.PushMemberName("m_hDef");
        static_cast<IKV3TransferInterface_ResourceLoad*>(service)->LoadResource(
            context, &Member(table, "m_hDef"), ResourceTypeCode("kpulse"), &m_hDefinition);
        context.PopMemberPath();
    }
    const uint64_t start = m_nStarts + 1;
    const bool runs =
        InitInstance_Internal(Member(table, "instance"), FindService<IPulseInstanceLoadAPI>(context), reloading);
    // Whoever is told of the reload, or of a lost cursor, may have ended the graph or begun another one.
    const auto isCurrent = [&] { return m_bInitialised && m_nStarts == start; };

    const KeyValues3& cursors = Member(table, "cursors");
    const int count = cursors.GetArrayElementCount();
    if (!runs && count) Warning("%s: %d waiting cursors are lost with their graph.\n", GetDefinitionName(), count);
    for (int i = 0; i < count && isCurrent(); ++i) {
        if (cursors.GetArrayElement(i)->IsNull()) continue;
        std::unique_ptr<CPulseExecCursor> cursor = CreateCursor(nullptr);
        context.PushObject(cursors.GetArrayElement(i));
        if (cursor->RestoreYieldedCursor(context) && isCurrent()) Park(std::move(cursor));
        context.PopObject();
    }
}

// --- Reloading, and saved games -------------------------------------------------------------------------

namespace {

// Within the same session, times and entities stay what they are.
struct SameSession final : IPulseInstanceSaveAPI, IPulseInstanceLoadAPI, IKV3TransferInterface_ResourceLoad {
    void TransferEntityHandle(KeyValues3& stored, const KeyValues3& handle) override { stored = handle; }
    void TransferEntityHandle(KeyValues3& handle, const KeyValues3& stored, const char*) override { handle = stored; }
    double ConvertTime(double time) override { return time; }
    bool LoadResource(CKV3TransferLoadContext&, const KeyValues3* value, uint64_t, void* handle) override {
        const char* name = value->GetString();
        ResourceBinding_t* resource = *name ? g_pResourceSystem->FindOrLoadResource(name, "Pulse") : nullptr;
        *static_cast<CResourceHandle*>(handle) = resource;
        return resource;
    }
};

} // namespace

static void Save(const CBasePulseGraphInstance& instance, KeyValues3& savedState, IPulseInstanceSaveAPI* api,
                 IPulseReloadListener* listener = nullptr) {
    SameSession services;
    CKV3TransferSaveContext context;
    if (listener) context.AddInterface(IPulseReloadListener::ID, listener);
    context.AddInterface(IPulseInstanceSaveAPI::ID, api ? api : &services);
    context.PushObject(&savedState);
    instance.SaveInstance(context);
    context.PopObject();
}

static void Load(CBasePulseGraphInstance& instance, const KeyValues3& savedState, IPulseInstanceLoadAPI* api,
                 bool reloading, IPulseReloadListener* listener = nullptr) {
    SameSession services;
    CKV3TransferLoadContext context;
    context.AddInterface(TransferInterfaceID("RESL"), static_cast<IKV3TransferInterface_ResourceLoad*>(&services));
    if (listener) context.AddInterface(IPulseReloadListener::ID, listener);
    context.AddInterface(IPulseInstanceLoadAPI::ID, api ? api : &services);
    context.PushObject(&savedState);
    instance.LoadInstance(context, reloading);
    context.PopObject();
}

void CBasePulseGraphInstance::SaveState(KeyValues3& savedState, IPulseInstanceSaveAPI* api) const {
    savedState.SetToEmptyTable(); // it may be the one of the last save
    Save(*this, savedState, api);
}

bool CBasePulseGraphInstance::LoadState(const KeyValues3& savedState, IPulseInstanceLoadAPI* api) {
    if (!savedState.FindMember("instance")) return Shutdown(), false; // it had ended
    Load(*this, savedState, api, false);
    return m_bInitialised;
}

void CBasePulseGraphInstance::StartGraphReload(KeyValues3& savedState, IPulseReloadListener* listener) {
    LogPulse("CBasePulseGraphInstance::StartGraphReload( %p ) %s\n", static_cast<void*>(this), GetDefinitionName());
    Save(*this, savedState, nullptr, listener);
    Shutdown(true);
}

void CBasePulseGraphInstance::EndGraphReload(const KeyValues3& savedState, IPulseReloadListener* listener) {
    LogPulse("CBasePulseGraphInstance::EndGraphReload( %p ) %s\n", static_cast<void*>(this), GetDefinitionName());
    Load(*this, savedState, nullptr, true, listener);
}
