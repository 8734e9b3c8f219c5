#pragma once
// Console variables and commands: switches and tuning values that people change in the host's console.
//
// A library lists its variables once; the list makes their declarations, the objects and what the host is told:
//
//     // mapconvars.h: a row has a type, a name, a default, and then help and flags where there are any. Without a
//     // default it is a variable of the host.
//     #define MAP_CONVARS(ROW) ROW(bool, map_draw_bounds, false, "Draws bounds") ROW(int32_t, frame_limit)
//     CONVARS(MAP_CONVARS)
//
//     // mapconvars.cpp
//     CONVAR_TABLE(g_MapConVars, MAP_CONVARS)
//
//     // anywhere
//     if (map_draw_bounds.Get()) …
//
// The library names the tables for ConVar_Register. Until the host has registered a variable, it reads as 0, false or
// empty and not as its default.

#include "iface/cvar.h"

#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

struct Color;
struct QAngle;
struct Vector2D;
struct Vector4D;
struct Vector;

// The types of variables. Texts are const char* here; the host keeps them as CUtlString.
template <class T> inline constexpr EConVarType kConVarType = EConVarType_Invalid;
template <> inline constexpr EConVarType kConVarType<bool> = EConVarType_Bool;
template <> inline constexpr EConVarType kConVarType<int16_t> = EConVarType_Int16;
template <> inline constexpr EConVarType kConVarType<uint16_t> = EConVarType_UInt16;
template <> inline constexpr EConVarType kConVarType<int32_t> = EConVarType_Int32;
template <> inline constexpr EConVarType kConVarType<uint32_t> = EConVarType_UInt32;
template <> inline constexpr EConVarType kConVarType<int64_t> = EConVarType_Int64;
template <> inline constexpr EConVarType kConVarType<uint64_t> = EConVarType_UInt64;
template <> inline constexpr EConVarType kConVarType<float> = EConVarType_Float32;
template <> inline constexpr EConVarType kConVarType<double> = EConVarType_Float64;
template <> inline constexpr EConVarType kConVarType<const char*> = EConVarType_String;
template <> inline constexpr EConVarType kConVarType<Color> = EConVarType_Color;
template <> inline constexpr EConVarType kConVarType<Vector2D> = EConVarType_Vector2;
template <> inline constexpr EConVarType kConVarType<Vector> = EConVarType_Vector3;
template <> inline constexpr EConVarType kConVarType<Vector4D> = EConVarType_Vector4;
template <> inline constexpr EConVarType kConVarType<QAngle> = EConVarType_Qangle;

// What variables of each type read before the host has them.
extern ConVarData g_UnregisteredConVars[EConVarType_Count];

class CConVarRef {
public:
    constexpr explicit CConVarRef(EConVarType type) : m_pData(&g_UnregisteredConVars[type]) {}

    bool IsRegistered() const { return m_nHandle != INVALID_CONVAR_HANDLE; }
    // Where the value of a slot is; -1 is the first. Null when the variable has no such slot.
    const void* GetValuePointer(int slot = -1) const;

    uint32_t m_nHandle = INVALID_CONVAR_HANDLE;
    ConVarData* m_pData; // never null
};

template <class T> class ConVar : public CConVarRef {
public:
    constexpr ConVar() : CConVarRef(kConVarType<T>) {}
    constexpr explicit ConVar(T defaultValue) : ConVar() { m_Default = defaultValue; }

    T Get() const {
        T value;
        std::memcpy(&value, m_pData->values, sizeof value);
        return value;
    }
    T GetOrDefault() const { return IsRegistered() ? Get() : m_Default; }

    T m_Default{};
};
template <> const char* ConVar<const char*>::Get() const;

// What a library's tables tell the host.
struct ConVarRow {
    CConVarRef* variable;
    EConVarType type;
    const void* defaultValue; // null: the host or another module defines the variable
    const char* name;
    const char* help;
    uint64_t flags;
};
struct ConCommandRow {
    const char* name;
    const char* help;
    void (*function)(ConCommandArguments_t arguments);
    uint64_t flags = 0;
    uint64_t handle = INVALID_CONCOMMAND_HANDLE; // filled by the host
};

#define CONVARS(LIST) LIST(CONVAR_DECLARATION_)
#define CONVAR_DECLARATION_(Type, name, ...) extern ConVar<Type> name;

#define CONVAR_TABLE(table, LIST)                                                                                      \
    LIST(CONVAR_OBJECT_)                                                                                               \
    static constinit const ConVarRow rows_##table[] = {LIST(CONVAR_ROW_)};                                             \
    extern const std::span<const ConVarRow> table;                                                                     \
    constinit const std::span<const ConVarRow> table = rows_##table;
#define CONVAR_OBJECT_(Type, name, ...) constinit ConVar<Type> name{__VA_OPT__(CONVAR_FIRST_(__VA_ARGS__))};
#define CONVAR_FIRST_(first, ...) first
#define CONVAR_ROW_(Type, name, ...) MakeConVarRow(name, #name __VA_OPT__(, ) __VA_ARGS__),

template <class T> constexpr ConVarRow MakeConVarRow(ConVar<T>& variable, const char* name) {
    return {&variable, kConVarType<T>, nullptr, name, nullptr, 0};
}
template <class T>
constexpr ConVarRow MakeConVarRow(ConVar<T>& variable, const char* name, std::type_identity_t<T> /*default*/,
                                  const char* help = nullptr, uint64_t flags = 0) {
    return {&variable, kConVarType<T>, &variable.m_Default, name, help, flags};
}

// --- The types, for whoever shows or changes variables --------------------------------------------------

struct TypeInfo;
struct ConVarTypeInfo {
    const char* name;
    const TypeInfo* type;
    bool isNumber; // or a bool
    const char* defaultText;
};
const ConVarTypeInfo& GetConVarTypeInfo(EConVarType type);

std::string ConVarValueToText(EConVarType type, const void* value);
bool ConVarValueFromText(EConVarType type, void* value, std::string_view text);
// Texts are equal without regard to case.
bool ConVarValuesAreEqual(EConVarType type, const void* value, const void* other);
// Each component by itself; limits may be null. Bools and texts have none.
void ClampConVarValue(EConVarType type, void* value, const void* minimum, const void* maximum);

// --- Registration ---------------------------------------------------------------------------------------

// Hands the module's variables and commands to the host, if it has a console; not again before ConVar_Unregister,
// after which they read as they did before.
struct ConVarTable {
    std::span<const ConVarRow> variables;
    std::span<ConCommandRow> commands;
};
void ConVar_Register(int owner, std::span<const ConVarTable> tables);
void ConVar_Unregister();

// The same for single tables. A name that the host refuses ends the program.
void RegisterConVars(IEngineCVar& console, std::span<const ConVarRow> rows, int owner);
void UnregisterConVars(IEngineCVar* console, std::span<const ConVarRow> rows);
