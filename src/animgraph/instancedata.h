#pragma once
// What a running graph remembers for one character: a block of records, one or more for each node and component.
//
// Compiled nodes are shared by all characters and never change. A node reserves its record once, and finds it through
// the context afterwards:
//
//     struct MoverInstanceData { // only plain values: records are copied byte by byte
//         FIELDS(MoverInstanceData)
//         FIELD(float, m_dampedValue)      // in saved games
//         CAnimNetVar<float> m_rotation;   // not saved, but follows the server
//         END_FIELDS
//     };
//     CAnimInstanceRecord<MoverInstanceData> m_data; // an ordinary member of the node
//
//     void CMoverUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
//         CUnaryUpdateNode::AllocateInstanceData(builder);
//         m_data = builder.Add<MoverInstanceData>();
//     }
//     MoverInstanceData& data = context.Get(m_data);

#include "animgraph/netvars.h"
#include "animgraph/rootmotion.h"

#include <cstddef>
#include <unordered_map>

class CAnimSkeleton;
class CAnimUpdateSharedData;

template <class T> struct CAnimInstanceRecord { uint32_t m_nOffset = 0xffffffff; };
// The record that lies in another, for what is registered by a function of its own.
template <class T, class Part> CAnimInstanceRecord<Part> PartOf(CAnimInstanceRecord<T> record, Part T::*member) {
    alignas(T) static std::byte place[sizeof(T)];
    auto* part = reinterpret_cast<std::byte*>(&(reinterpret_cast<T*>(place)->*member));
    return {record.m_nOffset + uint32_t(part - place)};
}
template <class T> struct CAnimInstanceArray {
    uint32_t m_nOffset = 0;
    uint32_t m_nCount = 0;
};
template <class T> CAnimInstanceRecord<T> ElementOf(CAnimInstanceArray<T> array, int index) {
    return {array.m_nOffset + uint32_t(index * sizeof(T))};
}

// What the host says of an update. Every record block begins with it.
struct PerTickSettings_t {
    FIELDS(PerTickSettings_t)
    FIELD(CTransform, m_startingLocalToWorld) // of the character
    FIELD(CTransform, m_prevLocalToWorld)     // the same in the update before
    FIELD(CTransform, m_finalLocalToWorld)    // that the last pose was made for
    FIELD(CRootMotion, m_rootMotion)
    FIELD(uint32_t, m_updateID)
    FIELD(float, m_flLastTimeStep)
    FIELD(float, m_flPrevAnimTime)
    FIELD(float, m_flNextAnimTime)
    FIELD(bool, m_bAwaken)
    FIELD(bool, m_bTeleported)
    FIELD(bool, m_bIsClient)    // receives what the server decides
    FIELD(bool, m_bIsPredicted) // but decides by itself until then
    uint32_t m_nRandomSeed = 0;
    int32_t m_nLOD = 0; // -1: level of detail is off
    float m_flInstanceParam = 0;
    float m_flTickInterval = 1.0f / 64; // seconds between two updates of the game
    bool m_bKeepDemoFrames = false;     // recordings stay in memory, and can be played without loading them
    bool m_bLargeTimeStep = false;      // cycles start anew: the update began only shortly before its end
    bool m_bGraphNetworked = false;
    bool m_bOverrideAuthority = false; // components decide and parameters accept all writes, whatever the role
    END_FIELDS

    void SetTimes(float previousTime, float time);
    // Everything does, except what the server decides on a client that doesn't predict.
    bool EvaluatesLocally() const { return !m_bGraphNetworked || !m_bIsClient || m_bIsPredicted; }
};

struct alignas(128) AnimInstanceBlock_t {
    std::byte m_Bytes[128];
};

class CAnimUpdateInstanceData {
public:
    explicit CAnimUpdateInstanceData(std::span<const AnimInstanceBlock_t> initial)
        : m_Blocks(initial.begin(), initial.end()) {}

    template <class T> T& Get(CAnimInstanceRecord<T> record) { return *At<T>(record.m_nOffset); }
    template <class T> std::span<T> Get(CAnimInstanceArray<T> array) {
        return {At<T>(array.m_nOffset), array.m_nCount};
    }
    PerTickSettings_t& Settings() { return *At<PerTickSettings_t>(0); }
    std::span<std::byte> GetBytes() { return {At<std::byte>(0), m_Blocks.size() * sizeof(AnimInstanceBlock_t)}; }

    CAnimNetVarChanges m_NetVarChanges;

private:
    template <class T> T* At(uint32_t offset) {
        return reinterpret_cast<T*>(reinterpret_cast<std::byte*>(m_Blocks.data()) + offset);
    }
    std::vector<AnimInstanceBlock_t> m_Blocks;
};

// Lays out the records of a compiled graph, with the values that each new graph instance starts with.
class CAnimInstanceDataBuilder {
public:
    explicit CAnimInstanceDataBuilder(const CAnimUpdateSharedData& graph);

    // A declared record is part of saved games, under the name of its class.
    template <class T> CAnimInstanceRecord<T> Add(const T& initial = {}) {
        static_assert(std::is_trivially_copyable_v<T>, "records are copied byte by byte");
        uint32_t offset = Allocate(&initial, sizeof(T), alignof(T), 1);
        if constexpr (requires { T::s_classInfo; }) AddSaved({T::s_classInfo.Name(), &TypeOf<T>::type, offset, 0});
        return {offset};
    }
    // Arrays are saved when they have a name.
    template <class T> CAnimInstanceArray<T> AddArray(int count, const T& initial = {}) {
        static_assert(std::is_trivially_copyable_v<T>, "records are copied byte by byte");
        return {Allocate(&initial, sizeof(T), alignof(T), uint32_t(count)), uint32_t(count)};
    }
    template <class T> CAnimInstanceArray<T> AddSavedArray(const char* name, int count, const T& initial = {}) {
        CAnimInstanceArray<T> array = AddArray(count, initial);
        AddSaved({name, &TypeOf<T>::type, array.m_nOffset, array.m_nCount});
        return array;
    }
    // The initial values, until the next Add.
    template <class T> T& Get(CAnimInstanceRecord<T> record) { return *reinterpret_cast<T*>(At(record.m_nOffset)); }
    template <class T> std::span<T> Get(CAnimInstanceArray<T> array) {
        return {reinterpret_cast<T*>(At(array.m_nOffset)), array.m_nCount};
    }

    // The callback gets received values and sets the variable itself.
    template <class Record, class T>
    void AddNetVar(CAnimInstanceRecord<Record> record, CAnimNetVar<T> Record::*variable, const char* name,
                   std::type_identity_t<std::function<void(CAnimUpdateContext& context, const T& value)>> callback = {},
                   AnimNetVarOptions options = {}) {
        AnimNetVarCallback received;
        if (callback)
            received = [callback = std::move(callback)](CAnimUpdateContext& context, const void* value) {
                callback(context, *static_cast<const T*>(value));
            };
        CAnimNetVar<T>& var = Get(record).*variable;
        var.m_nNumber = AddNetVarAt(&var.m_Value, kAnimNetVarType<T>, name, std::move(received), options);
    }
    // For a value in the initial data that is no CAnimNetVar; the caller marks its changes by the number.
    uint32_t AddNetVarAt(const void* value, AnimNetVarType type, CUtlString name, AnimNetVarCallback callback = {},
                         AnimNetVarOptions options = {});

    struct SavedRecord {
        const char* name;
        const TypeInfo* type;
        uint32_t offset;
        uint32_t count; // of an array's elements; 0 for a record
    };
    // What was laid out since then belongs to that node or component.
    void SetOwner(const void* owner) { m_pOwner = owner; }
    std::span<const SavedRecord> GetSavedRecords(const void* owner) const;
    std::span<const AnimInstanceBlock_t> GetInitialData() const { return m_Blocks; }
    uint32_t GetSize() const { return uint32_t(m_nSize); } // of what has been laid out so far

    const CAnimUpdateSharedData& m_Graph; // loaded, but not laid out yet
    CAnimNetVarRegistry m_NetVars;

private:
    uint32_t Allocate(const void* initial, size_t size, size_t alignment, uint32_t count);
    void AddSaved(SavedRecord record) { m_Saved[m_pOwner].push_back(record); }
    std::byte* At(uint32_t offset) { return reinterpret_cast<std::byte*>(m_Blocks.data()) + offset; }

    std::vector<AnimInstanceBlock_t> m_Blocks;
    size_t m_nSize = 0;
    const void* m_pOwner = nullptr;
    std::unordered_map<const void*, std::vector<SavedRecord>> m_Saved;
};
