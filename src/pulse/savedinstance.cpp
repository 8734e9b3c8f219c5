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

static const KeyValues3 g_Missing;

static const KeyValues3& Member(const KeyValues3& table, const CKV3MemberName& name) {
    return *table.FindMember(name, nullptr, &g_Missing);
}

// --- Cursors --------------------------------------------------------------------------------------------

// Many ports have one name, such as "retval". Where several such values wait, the node that wrote one tells it apart.
static std::string NameWithNode(const CPulse_Chunk& chunk, const CPulse_RegisterInfo& info) {
    return info.m_OriginName.m_Text + "@" + std::to_string(chunk.GetEditorID(info.m_nWrittenByInstruction));
}

static bool IsNameUnique(const PulseCursorFrame_t& frame, const CPulse_RegisterInfo& info) {
    return 1 == std::ranges::count_if(frame.m_pChunk->m_Registers, [&](const CPulse_RegisterInfo& other) {
               return other.IsLiveAt(frame.m_nInstruction) && other.m_OriginName == info.m_OriginName;
           });
}

// "node_id" and "port_name" tell where the frame stands, "cell_info" is the business of a cell that a cursor waits at.
bool CPulseExecCursor::SaveFrame(const PulseCursorFrame_t& frame, KeyValues3& stored,
                                 CKV3TransferSaveContext& context) const {
    const CPulseGraphDef& definition = GetDefinition();
    const CPulseCell_BaseYieldingInflow* cell = nullptr;
    auto savePlace = [&](int node, PulseSymbol_t port) {
        stored.SetMemberInt("node_id", node);
        stored.SetMemberString("port_name", port.String());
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
    for (size_t i = 0; i < frame.m_Registers.size(); ++i) {
        const CPulse_RegisterInfo& info = frame.m_pChunk->m_Registers[i];
        if (!info.IsLiveAt(frame.m_nInstruction)) continue;
        const std::string longName = NameWithNode(*frame.m_pChunk, info);
        const CKV3MemberName name = IsNameUnique(frame, info) ? CKV3MemberName(info.m_OriginName) : longName;
        info.m_Type.SaveValueToKV3(
            frame.m_Registers[i], *registers.FindOrCreateMember(name), FindService<IPulseInstanceSaveAPI>(context));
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
    if (auto* callInfo = definition.FindCallInfo(node, MakePulseSymbol(port))) {
        frame.MoveTo(definition, callInfo->m_nSrcChunk, callInfo->m_nSrcInstruction);
    } else {
        const CPulseCell_BaseYieldingInflow* cell = nullptr;
        const CPulse_InvokeBinding* invoke = definition.FindYieldingInvoke(node, MakePulseSymbol(port), &cell);
        if (!invoke) {
            Warning("WARNING: Pulse failed to restore yielded cursor - no yielding cell or landing pad (%d:%s)\n",
                    node,
                    port);
            return fail();
        }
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
        frame.MoveTo(definition, invoke->m_nSrcChunk, invoke->m_nSrcInstruction);
    }

    const KeyValues3& registers = Member(stored, "registers");
    for (size_t i = 0; i < frame.m_Registers.size(); ++i) {
        const CPulse_RegisterInfo& info = frame.m_pChunk->m_Registers[i];
        if (!info.IsLiveAt(frame.m_nInstruction)) continue;
        const KeyValues3* value = registers.FindMember(NameWithNode(*frame.m_pChunk, info));
        info.m_Type.LoadValueFromKV3(frame.m_Registers[i],
                                     value ? *value : Member(registers, info.m_OriginName),
                                     FindService<IPulseInstanceLoadAPI>(context));
    }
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
