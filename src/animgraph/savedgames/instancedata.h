#pragma once
// What a running graph remembers for one character: a block of records, one or more for each node and component.
//
// Compiled nodes are shared by all characters and never change. A node reserves its record once, and finds it through
// the context afterwards:
//
//     struct MoverInstanceData { // only plain values, all of them declared: records are copied byte by byte
//         FIELDS(MoverInstanceData)
//         FIELD(float, m_dampedValue)                               // in saved games
//         FIELD(CAnimNetVar<float>, m_rotation)                     // as well, and it follows the server
//         FIELD(float, m_flFacing, 0, .notStored = true)            // every update finds it anew
//         END_FIELDS
//     };
//     CAnimInstanceRecord<MoverInstanceData> m_data; // an ordinary member of the node
//
//     void CMoverUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
//         CUnaryUpdateNode::AllocateInstanceData(builder);
//         m_data = builder.Add<MoverInstanceData>();
//     }
//     MoverInstanceData& data = context.Get(m_data);
//
// Records may come back from outside: from a saved game, or from a replay of which a file has kept the bytes. Then
// numbers that are none, and values that an enumeration doesn't have, become the initial ones, and RestoreInstanceState
// of each node and component does the rest.

#include "animgraph/moment.h"
#include "animgraph/movement/rootmotion.h"
#include "animgraph/savedgames/netvars.h"
#include "animgraph/savedgames/savetable.h"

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
    FIELD(float, m_flTimeSincePose) // what the updates since the last pose that was shown covered
    FIELD(AnimMoment_t, m_flPrevAnimTime)
    FIELD(AnimMoment_t, m_flNextAnimTime)
    FIELD(bool, m_bAwaken)
    FIELD(bool, m_bTeleported)
    FIELD(bool, m_bIsClient)    // receives what the server decides
    FIELD(bool, m_bIsPredicted) // but decides by itself until then
    FIELD(uint32_t, m_nRandomSeed, 0, .notStored = true)
    FIELD(int32_t, m_nLOD, 0, .notStored = true)                  // -1: level of detail is off
    FIELD(float, m_flInstanceParam, 1.0f / 64, .notStored = true) // seconds between two updates of the game
    FIELD(bool, m_bLargeTimeStep, false, .notStored = true)       // the update began only shortly before its end
    FIELD(bool, m_bGraphNetworked, false, .notStored = true)
    FIELD(bool, m_bOverrideAuthority, false,
          .notStored = true) // components decide and parameters accept all writes, whatever the role
    FIELD(uint64_t, m_nLayout, 0, .notStored = true) // tells the blocks of different graphs apart
    END_FIELDS

    void SetTimes(float previousTime, float time);
    void SetInstanceParam(float seconds);        // ignores what is no time between two updates
    void KeepRole(const PerTickSettings_t& own); // when the others come from another character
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

    // A record is part of saved games, under the name of its class.
    template <class T> CAnimInstanceRecord<T> Add(const T& initial = T()) {
        const CAnimInstanceArray<T> record = AddArray<T>(1, initial);
        AddSaved({T::s_classInfo.Name(), record.m_nOffset, sizeof(T), -1, m_SaveTables.Get(T::s_classInfo)});
        return {record.m_nOffset};
    }
    // Arrays are saved when they have a name.
    template <class T> CAnimInstanceArray<T> AddArray(int count, const T& initial = T()) {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>, "records are copied byte by byte");
        return {Allocate(TypeOf<T>::type, count, &initial), uint32_t(count)};
    }
    // With an id for each element, they find their places again after the graph has changed.
    template <class T>
    CAnimInstanceArray<T> AddSavedArray(const char* name, int count, const T& initial = T(),
                                        std::vector<uint32_t> ids = {}) {
        const CAnimInstanceArray<T> array = AddArray(count, initial);
        AddSaved({name, array.m_nOffset, sizeof(T), count, m_SaveTables.GetForArray(TypeOf<T>::type), std::move(ids)});
        return array;
    }
    uint32_t AddValues(const TypeInfo& type, int count) { return Allocate(type, count, nullptr); } // 0, and not saved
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
        AddNetVarAt(&(Get(record).*variable), kAnimNetVarType<T>, name, std::move(received), options);
    }
    // For a value in the initial data that is no CAnimNetVar.
    void AddNetVarAt(const void* value, AnimNetVarType type, CUtlString name, AnimNetVarCallback callback = {},
                     AnimNetVarOptions options = {});

    struct SavedRecord {
        const char* name;
        uint32_t offset;
        uint32_t size; // of an element
        int count;     // of an array's elements; -1 for a record
        std::span<const SaveRestoreField_t> fields;
        std::vector<uint32_t> ids = {}; // of an array's elements; may be empty
    };
    // What is laid out from then on belongs to that node or component.
    void SetOwner(const void* owner) { m_pOwner = owner; }
    // Blocks of this graph can't be taken for those of one where this is another text or number.
    void Distinguish(std::string_view text, uint32_t number = 0);
    std::span<const SavedRecord> GetSavedRecords(const void* owner) const;
    void Finish(); // all is laid out
    std::span<const AnimInstanceBlock_t> GetInitialData() const { return m_Blocks; }
    uint32_t GetSize() const { return uint32_t(m_nSize); } // of what has been laid out so far

    // Whether the bytes were written by a graph with the same records.
    bool IsOfThisLayout(std::span<const std::byte> data) const;
    // Makes what came from outside sound, and moves all moments by that many seconds.
    void Repair(CAnimUpdateInstanceData& data, float clockShift) const;

    const CAnimUpdateSharedData& m_Graph; // loaded, but not laid out yet
    CAnimNetVarRegistry m_NetVars;

private:
    struct Values { // of one type, one after the other
        const TypeInfo* type;
        uint32_t offset, count;
    };
    uint32_t Allocate(const TypeInfo& type, int count, const void* initial); // null: all bytes are 0
    void Describe(const TypeInfo& type, uint32_t offset);
    void AddSaved(SavedRecord record) { m_Saved[m_pOwner].push_back(record); }
    std::byte* At(uint32_t offset) { return reinterpret_cast<std::byte*>(m_Blocks.data()) + offset; }

    std::vector<AnimInstanceBlock_t> m_Blocks;
    size_t m_nSize = 0;
    const void* m_pOwner = nullptr;
    std::unordered_map<const void*, std::vector<SavedRecord>> m_Saved;
    CSaveTables m_SaveTables;
    std::vector<Values> m_Values; // that could be unsound
    uint64_t m_nLayout = ~0ull;   // a checksum of all that was described
};
