/*
 * Gives the module's console variables their values and hands variables and commands to the host's
 * console. A variable starts out pointing at the placeholder of its type, so Get needs no check
 * before registration. RegisterConVars passes the console the addresses of each variable's handle
 * and data pointer, and UnregisterConVars points them back at the placeholders. ConVar_Register
 * and ConVar_Unregister do this for whole tables and remember them in s_Registered, so that a
 * repeated call of either does nothing.
 */
#include "morv0_perproject/convar.h"

#include "iface/globals.h"
#include "morv0/commandline.h"
#include "morv0/fatal.h"
#include "morv0/strings.h"
#include "schemalib/type.h"

// --- Reading --------------------------------------------------------------------------------------------

constinit ConVarData g_UnregisteredConVars[EConVarType_Count] = {
#define UNREGISTERED(type)                                                                                             \
    {                                                                                                                  \
        "<undefined>", "This convar is being accessed prior to ConVar_Register being called", type, 0x400, {}          \
    }
    UNREGISTERED(EConVarType_Bool),
    UNREGISTERED(EConVarType_Int16),
    UNREGISTERED(EConVarType_UInt16),
    UNREGISTERED(EConVarType_Int32),
    UNREGISTERED(EConVarType_UInt32),
    UNREGISTERED(EConVarType_Int64),
    UNREGISTERED(EConVarType_UInt64),
    UNREGISTERED(EConVarType_Float32),
    UNREGISTERED(EConVarType_Float64),
    UNREGISTERED(EConVarType_String),
    UNREGISTERED(EConVarType_Color),
    UNREGISTERED(EConVarType_Vector2),
    UNREGISTERED(EConVarType_Vector3),
    UNREGISTERED(EConVarType_Vector4),
    UNREGISTERED(EConVarType_Qangle),
#undef UNREGISTERED
};

// A variable that isn't per slot has one value, which -1 and 0 both reach; slot 1 gives null. For
// the others the console knows the number of slots, so without g_pCVar even slot 0 gives null.
const void* CConVarRef::GetValuePointer(int slot) const {
    if (!(m_pData->flags & CONVAR_PER_SLOT)) return slot <= 0 ? m_pData->values : nullptr;
    if (slot == -1) slot = 0;
    if (slot < 0 || !g_pCVar || slot >= g_pCVar->GetSlotCount()) return nullptr;
    // Values of the slots lie one after another, each as large as its type: slot 2 of an int32
    // starts 8 bytes in.
    return m_pData->values + slot * GetConVarTypeInfo(EConVarType(m_pData->type)).type->size;
}

// No text is constructed in the storage of an unregistered variable.
template <> const char* ConVar<const char*>::Get() const {
    return IsRegistered() ? reinterpret_cast<const CUtlString*>(m_pData->values)->c_str() : "";
}

// --- Registration ---------------------------------------------------------------------------------------

// Without -tools, whatever names no audience of its own is hidden from players.
static uint64_t FlagsForThisProcess(uint64_t flags) {
    // One shared bit with namesItsAudience is enough to keep the flags as they are: 0x2 stays 0x2,
    // while 0x400 shares none and becomes 0x100000402.
    constexpr uint64_t namesItsAudience = 0x13084282, hidden = 0x100000002;
    // Looked up at the first call and kept for the life of the process.
    static const bool tools = CommandLine().HasParm("-tools");
    return tools || flags & namesItsAudience ? flags : flags | hidden;
}

void RegisterConVars(IEngineCVar& console, std::span<const ConVarRow> rows, int owner) {
    constexpr uint64_t definedElsewhere = 0x400;
    for (const ConVarRow& row : rows) {
        ConVarRegistration_t record{.name = row.name,
                                    .help = row.help,
                                    .flags = FlagsForThisProcess(row.defaultValue ? row.flags : definedElsewhere),
                                    .value = {},
                                    .handle = &row.variable->m_nHandle,
                                    .data = &row.variable->m_pData};
        record.value.type = row.type;
        record.value.hasDefault = row.defaultValue;
        // The default of a text is a const char*, so just the pointer is copied. The size in the
        // type table is that of CUtlString, which isn't what defaultValue points to.
        if (row.defaultValue)
            std::memcpy(record.value.defaultValue,
                        row.defaultValue,
                        row.type == EConVarType_String ? sizeof(char*) : GetConVarTypeInfo(row.type).type->size);
        console.AddConVar(record, owner, record.handle, record.data);
        // The console reports failure through the handle alone: if it is still invalid here, the
        // variable wasn't taken.
        if (!row.variable->IsRegistered()) Plat_FatalErrorFunc("Unknown error registering convar \"%s\"!\n", row.name);
    }
}

void UnregisterConVars(IEngineCVar* console, std::span<const ConVarRow> rows) {
    for (const ConVarRow& row : rows) {
        // Removal needs the handle, so it comes before the reset. The reset happens without a
        // console too, so that no variable keeps pointing into the host's storage.
        if (console && row.variable->IsRegistered()) console->RemoveConVar(row.variable->m_nHandle);
        row.variable->m_nHandle = INVALID_CONVAR_HANDLE;
        row.variable->m_pData = &g_UnregisteredConVars[row.type];
    }
}

// Uses g_pCVar unchecked, so the caller has to test it first, as ConVar_Register does.
static void RegisterCommands(std::span<ConCommandRow> rows, int owner) {
    for (ConCommandRow& row : rows) {
        const ConCommandRegistration_t record{.name = row.name,
                                              .help = row.help,
                                              .flags = FlagsForThisProcess(row.flags),
                                              .callback = {row.function, 0},
                                              .completion = {},
                                              .handle = &row.handle};
        uint16_t handle = INVALID_CONCOMMAND_HANDLE;
        // The returned pointer is read at once, while the local handle still exists.
        // ConVar_Unregister later passes the low 16 bits of the row's handle back.
        row.handle = *g_pCVar->AddConCommand(&handle, record, owner);
        if (row.handle == INVALID_CONCOMMAND_HANDLE)
            Plat_FatalErrorFunc("Unknown error registering con command \"%s\"!\n", row.name);
    }
}

// A view of the caller's array, which therefore has to live until ConVar_Unregister. Empty means
// that nothing is registered.
static std::span<const ConVarTable> s_Registered;

void ConVar_Register(int owner, std::span<const ConVarTable> tables) {
    // Without a console nothing is remembered, so a later call can still register.
    if (!g_pCVar || !s_Registered.empty()) return;
    s_Registered = tables;
    for (const ConVarTable& table : tables) {
        RegisterCommands(table.commands, owner);
        RegisterConVars(*g_pCVar, table.variables, owner);
    }
}

void ConVar_Unregister() {
    // The exchange empties s_Registered before the loop starts, which lets ConVar_Register run
    // again afterwards.
    for (const ConVarTable& table : std::exchange(s_Registered, {})) {
        UnregisterConVars(g_pCVar, table.variables);
        for (ConCommandRow& row : table.commands) {
            if (g_pCVar) g_pCVar->RemoveConCommand(uint16_t(row.handle));
            row.handle = INVALID_CONCOMMAND_HANDLE;
        }
    }
}
