#pragma once
// Values of a graph instance that follow the server's.
//
// A node or component keeps them in its record (instancedata.h) and registers them when records are laid out:
//
//     builder.AddNetVar(m_data, &SelectorInstanceData::m_resetCount, "Selector:m_resetCount");
//     context.Set(data.m_resetCount, count); // marks it for the next send when it changed
//
// The host hands each graph instance a store, which sends and receives them.

#include "mathlib/decl_types.h"
#include "morv0/refcount.h"
#include "schemalib/member_types.h"

#include <functional>
#include <span>
#include <unordered_map>
#include <vector>

class CAnimUpdateContext;
class CAnimUpdateInstanceData;

enum class AnimNetVarType : uint8_t { Bool, UInt8, UInt16, UInt32, UInt64, Int32, Float, Vector, Quaternion, Count };
inline constexpr int kAnimNetVarTypeCount = int(AnimNetVarType::Count);
inline constexpr uint8_t kAnimNetVarSizes[kAnimNetVarTypeCount] = {1, 1, 2, 4, 8, 4, 4, 12, 16};

template <class T> inline constexpr AnimNetVarType kAnimNetVarType = AnimNetVarType::Count;
template <> inline constexpr AnimNetVarType kAnimNetVarType<bool> = AnimNetVarType::Bool;
template <> inline constexpr AnimNetVarType kAnimNetVarType<uint8_t> = AnimNetVarType::UInt8;
template <> inline constexpr AnimNetVarType kAnimNetVarType<uint16_t> = AnimNetVarType::UInt16;
template <> inline constexpr AnimNetVarType kAnimNetVarType<uint32_t> = AnimNetVarType::UInt32;
template <> inline constexpr AnimNetVarType kAnimNetVarType<uint64_t> = AnimNetVarType::UInt64;
template <> inline constexpr AnimNetVarType kAnimNetVarType<int32_t> = AnimNetVarType::Int32;
template <> inline constexpr AnimNetVarType kAnimNetVarType<float> = AnimNetVarType::Float;
template <> inline constexpr AnimNetVarType kAnimNetVarType<Vector> = AnimNetVarType::Vector;
template <> inline constexpr AnimNetVarType kAnimNetVarType<Quaternion> = AnimNetVarType::Quaternion;

inline constexpr uint32_t kNoNetVar = 0xffffffff;

// Reads like the value. Only CAnimUpdateContext::Set changes it.
template <class T> class CAnimNetVar {
public:
    CAnimNetVar(const T& value = {}) : m_Value(value) {}
    operator const T&() const { return m_Value; }
    const T& Get() const { return m_Value; }

private:
    friend CAnimUpdateContext;
    T m_Value;
};
template <class T> struct TypeOf<CAnimNetVar<T>> : TypeOf<T> {};

// --- What a compiled graph has --------------------------------------------------------------------------

using AnimNetVarCallback = std::function<void(CAnimUpdateContext& context, const void* value)>;

// For the store. With either of the first two, the value is read in every update.
struct AnimNetVarOptions {
    bool readOption1 = false;
    bool readOption2 = false;
    uint8_t bank = 0; // or 1
};

struct AnimNetVarInfo {
    CUtlString m_name; // of the kind of node or component and the member: "Move:m_vMoveDir"
    AnimNetVarType m_nType;
    uint32_t m_nDataOffset;        // in an instance's data
    AnimNetVarCallback m_callback; // gets received values; without one they are just stored
    AnimNetVarOptions m_Options;
    uint16_t m_nIndex = 0; // among those of its type and bank
};

class CAnimNetVarRegistry {
public:
    static constexpr int kBankCount = 2;
    static constexpr int kMaxCount = 32767; // of a type and bank

    void Add(AnimNetVarInfo info); // does nothing when there are too many of its type

    std::span<const AnimNetVarInfo> GetVars() const { return m_Vars; } // by number, as they were registered
    int GetVarCount(int bank, AnimNetVarType type) const { return int(Numbers(bank, type).size()); }
    const AnimNetVarInfo* FindVar(int bank, AnimNetVarType type, int index) const; // null when there is none
    uint32_t FindNumber(int bank, AnimNetVarType type, int index) const;
    uint32_t FindNumberAt(uint32_t dataOffset) const; // kNoNetVar for a value that isn't sent
    std::span<const uint32_t> GetAlwaysRead(int bank) const { return m_AlwaysRead[bank == 1]; }

private:
    const std::vector<uint32_t>& Numbers(int bank, AnimNetVarType type) const {
        static const std::vector<uint32_t> none;
        return type < AnimNetVarType::Count ? m_Numbers[bank == 1][int(type)] : none;
    }
    std::vector<AnimNetVarInfo> m_Vars;
    std::vector<uint32_t> m_Numbers[kBankCount][kAnimNetVarTypeCount];
    std::vector<uint32_t> m_AlwaysRead[kBankCount];
    std::unordered_map<uint32_t, uint32_t> m_NumbersAt; // by offset
};

// Which variables of an instance have changed since the last exchange, each once and in the order of their changes.
class CAnimNetVarChanges {
public:
    void Mark(uint32_t number) {
        if (number == kNoNetVar) return;
        if (number >= m_IsChanged.size()) m_IsChanged.resize(number + 1);
        if (!m_IsChanged[number]) m_IsChanged[number] = true, m_Numbers.push_back(number);
    }
    void Clear() {
        for (uint32_t number : m_Numbers) m_IsChanged[number] = false;
        m_Numbers.clear();
        m_bAll = false;
    }
    std::span<const uint32_t> GetNumbers() const { return m_Numbers; }

    bool m_bAll = false; // the data came from elsewhere: the next exchange is of all variables, in either direction

private:
    std::vector<bool> m_IsChanged;
    std::vector<uint32_t> m_Numbers;
};

// --- The host's side ------------------------------------------------------------------------------------

struct AnimNetVarChange_t {
    AnimNetVarType m_nType;
    uint16_t m_nIndex;
};

// Values are passed by address; the type says what lies there.
class IAnimNetVarStore {
public:
    virtual void SetVarCount(int bank, AnimNetVarType type, int count) = 0;
    virtual int GetVarCount(int bank, AnimNetVarType type) = 0;
    virtual void SetVar(int bank, AnimNetVarType type, int index, const void* value) = 0;
    virtual void GetVar(int bank, AnimNetVarType type, int index, bool option1, bool option2, void* value) = 0;
    // What changed since `serial`, or true when everything may have. Returns the new serial in its place.
    virtual bool GetChanges(int bank, std::vector<AnimNetVarChange_t>& changes, uint32_t& serial) = 0;
    virtual const char* GetTypeName(int bank, AnimNetVarType type) = 0;

    virtual void FinishRegistration() = 0; // all counts are set, or the graph has no networking
    virtual void SetUpdateTimes(float previousTime, float time) = 0;

    virtual bool IsAwake() = 0;
    virtual void AcknowledgeAwake() = 0;
    virtual float GetTeleportTime() = 0; // when the character last jumped to another place

protected:
    ~IAnimNetVarStore() = default;
};

// Exchanges the variables of one graph instance with its store.
class CAnimNetVarBinding {
public:
    CAnimNetVarBinding(CAnimUpdateContext& context, IAnimNetVarStore& store);

    // Gives the store room for all variables, and the values of those that it didn't have.
    void RegisterWithStore();
    bool IsLayoutCompatible() const; // does the store have as many of each type?
    void ReceiveChanges(bool all);
    void SendChanges(bool all);
    // False when the store has no such type. The name is empty for an index that doesn't exist.
    bool GetVarNameByTypeName(const char* typeName, int index, CUtlString& name) const;

private:
    bool ReadVar(uint32_t number); // true when the value changed
    void SendVar(uint32_t number);
    bool DiffersFromStore(uint32_t number) const;
    void ReportUnsentValues() const;

    CAnimUpdateContext& m_Context;
    IAnimNetVarStore& m_Store;
    const CAnimNetVarRegistry& m_Registry;
    uint32_t m_nChangeSerial = 0xffffffff;
};
