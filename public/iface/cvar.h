#pragma once
// Console variables and commands. A module hands over records; the host keeps the values and answers where they are.

#include <cstddef>
#include <cstdint>
#include <span>

enum EConVarType : int16_t {
    EConVarType_Invalid = -1,
    EConVarType_Bool,
    EConVarType_Int16,
    EConVarType_UInt16,
    EConVarType_Int32,
    EConVarType_UInt32,
    EConVarType_Int64,
    EConVarType_UInt64,
    EConVarType_Float32,
    EConVarType_Float64,
    EConVarType_String, // stored as a CUtlString, registered with a const char*
    EConVarType_Color,
    EConVarType_Vector2,
    EConVarType_Vector3,
    EConVarType_Vector4,
    EConVarType_Qangle,
    EConVarType_Count,
};

inline constexpr uint64_t CONVAR_PER_SLOT = 0x8000; // one value a slot
inline constexpr uint32_t INVALID_CONVAR_HANDLE = 0xffffffff;
inline constexpr uint16_t INVALID_CONCOMMAND_HANDLE = 0xffff;

// The host's record of a variable.
struct ConVarData {
    const char* name;
    const char* help;
    int16_t type;
    uint64_t flags;
    alignas(16) unsigned char values[128]; // one value, or one a slot, each directly after the other
};

struct alignas(8) ConVarValueDescription_t {
    uint32_t reserved0 = 0;
    bool hasDefault = false;
    unsigned char reserved1[2] = {};
    unsigned char defaultValue[16] = {}; // in the type's binary form, at any alignment
    unsigned char reserved2[41] = {};
    int16_t type = EConVarType_Invalid;
};
static_assert(sizeof(ConVarValueDescription_t) == 72 && offsetof(ConVarValueDescription_t, defaultValue) == 7 &&
              offsetof(ConVarValueDescription_t, type) == 64);

struct ConVarRegistration_t {
    const char* name;
    const char* help; // may be null
    uint64_t flags;
    ConVarValueDescription_t value;
    uint32_t* handle; // both are filled by the host
    ConVarData** data;
};
static_assert(sizeof(ConVarRegistration_t) == 112);

// The words that somebody typed. The first is the command's name.
using ConCommandArguments_t = std::span<const char* const>;

struct ConCommandCallback_t {
    void (*function)(ConCommandArguments_t arguments);
    uint64_t kind; // the low three bits are 0 for a plain function
};

struct ConCommandRegistration_t {
    const char* name;
    const char* help;
    uint64_t flags;
    ConCommandCallback_t callback;
    ConCommandCallback_t completion; // zero when there is none
    uint64_t* handle;
};
static_assert(sizeof(ConCommandRegistration_t) == 64);

class IEngineCVar {
public:
    static constexpr const char* VERSION = "KEngineCvar007";

    // How many values a variable with CONVAR_PER_SLOT has.
    virtual int GetSlotCount(int slot = 0) = 0;
    // A name that is taken gives INVALID_CONVAR_HANDLE.
    virtual void AddConVar(const ConVarRegistration_t& record, int owner, uint32_t* handle, ConVarData** data) = 0;
    virtual void RemoveConVar(uint32_t handle) = 0;
    // Null when there is no such variable, or it is of another type.
    virtual ConVarData* GetConVarData(uint32_t handle, int16_t type) = 0;
    // Writes the handle into `result` and answers it.
    virtual uint16_t* AddConCommand(uint16_t* result, const ConCommandRegistration_t& record, int owner) = 0;
    virtual void RemoveConCommand(uint16_t handle) = 0;

protected:
    ~IEngineCVar() = default;
};
