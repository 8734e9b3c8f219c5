#pragma once
// The table behind every element of every mesh: dense records that are reached through handles.
//
//   struct Corner {
//       using Handle = HalfEdgeHandle_t;
//       VertexHandle_t vertex;
//       Handle handle; // every record has its own; it belongs to the table
//   };
//   CMeshElementTable<Corner> corners;
//
// Adding, removing and finding take constant time. A removal moves the last record into the gap: record indices
// change, handles don't. A removed element's slot is used again as late as possible.

#include "morv0/vector.h"
#include "polygonmesh/handles.h"

#include <algorithm>
#include <span>

template <class Record> class CMeshElementTable {
public:
    using Handle = typename Record::Handle;
    static constexpr int kMaxCount = int(Handle::kIndexMask);

    // New elements begin as `empty`, which is also what handles without an element read as.
    explicit CMeshElementTable(const Record& empty = {}) : m_Empty(empty), m_Scratch(empty) {}

    int Count() const { return m_Records.Count(); }
    bool HasRoomFor(int64_t count) const { return Count() + count <= kMaxCount; }

    // The index of the element's record, -1 for invalid and stale handles.
    int GetElementDataIndex(Handle handle) const {
        const uint32_t index = handle.Index();
        // Walks along a mesh wait for memory. So they read the record alone, as long as it is known where it lies.
        if (m_bInOrder) return index < m_Records.size() && m_Records[index].handle == handle ? int(index) : -1;
        // A free slot's id never has the slot's own index, and the invalid index lies beyond all slots.
        return index < m_Slots.size() && m_Slots[index].id == handle.id ? m_Slots[index].record : -1;
    }
    bool IsValid(Handle handle) const { return GetElementDataIndex(handle) >= 0; }

    // The element's record. Without an element, a read finds an empty record and a write is forgotten.
    const Record& operator[](Handle handle) const {
        int index = GetElementDataIndex(handle);
        return index >= 0 ? m_Records[index] : m_Empty;
    }
    Record& operator[](Handle handle) {
        int index = GetElementDataIndex(handle);
        return index >= 0 ? m_Records[index] : m_Scratch = m_Empty;
    }

    std::span<const Record> Records() const { return m_Records; }
    // The invalid handle for an index without a record.
    Handle GetHandleByDataIndex(int index) const {
        return m_Records.IsValidIndex(index) ? m_Records[index].handle : Handle{};
    }
    CUtlVector<Handle> GetAllHandles() const; // in record order

    // Slots come and go with no order of their own, but a walk over them survives the removal of what it has passed.
    int SlotCount() const { return m_Slots.Count(); }
    Handle GetHandleBySlot(int slot) const { // invalid for a free one
        return m_Slots[slot].record >= 0 ? Handle{m_Slots[slot].id} : Handle{};
    }

    Handle AddElement(); // invalid when the table is full
    // The new elements' records lie one after the other at the end. False, and nothing is added, without room for all.
    bool AddElements(int count);
    bool RemoveElement(Handle handle);
    void Reserve(int count);
    void RemoveAll(); // keeps the memory; the next element gets the very first handle again

private:
    struct Slot {
        uint32_t id;    // while free: the next free slot, and the serial that the next element will have
        int32_t record; // -1 while free
    };

    CUtlVector<Record> m_Records;
    CUtlVector<Slot> m_Slots;
    bool m_bInOrder = true; // each record has the index of its slot
    uint32_t m_nFirstFree = Handle::kIndexMask, m_nLastFree = Handle::kIndexMask;
    Record m_Empty, m_Scratch;
};

// ---------------------------------------------------------------------------------------------------------------

template <class Record> CUtlVector<typename Record::Handle> CMeshElementTable<Record>::GetAllHandles() const {
    CUtlVector<Handle> handles;
    handles.reserve(m_Records.size());
    for (const Record& record : m_Records) handles.push_back(record.handle);
    return handles;
}

template <class Record> typename Record::Handle CMeshElementTable<Record>::AddElement() {
    if (!HasRoomFor(1)) return {};
    uint32_t index = m_nFirstFree;
    if (index != Handle::kIndexMask) {
        Slot& slot = m_Slots[index];
        m_nFirstFree = slot.id & Handle::kIndexMask;
        if (m_nFirstFree == Handle::kIndexMask) m_nLastFree = Handle::kIndexMask;
        slot = {(slot.id & ~Handle::kIndexMask) | index, Count()};
    } else {
        index = uint32_t(m_Slots.size());
        m_Slots.push_back({index, Count()});
    }
    m_bInOrder = m_bInOrder && int(index) == Count();
    m_Records.push_back(m_Empty);
    return m_Records.back().handle = {m_Slots[index].id};
}

template <class Record> bool CMeshElementTable<Record>::AddElements(int count) {
    if (!HasRoomFor(count)) return false;
    Reserve(Count() + count);
    for (int i = 0; i < count; ++i) AddElement();
    return true;
}

template <class Record> bool CMeshElementTable<Record>::RemoveElement(Handle handle) {
    int index = GetElementDataIndex(handle);
    if (index < 0) return false;
    m_Records.FastRemove(index);
    if (index < Count()) {
        m_Slots[m_Records[index].handle.Index()].record = index;
        m_bInOrder = false;
    }

    uint32_t freed = handle.Index();
    if (m_nLastFree == Handle::kIndexMask)
        m_nFirstFree = freed;
    else
        m_Slots[m_nLastFree].id = (m_Slots[m_nLastFree].id & ~Handle::kIndexMask) | freed;
    m_nLastFree = freed;
    m_Slots[freed] = {((handle.id | Handle::kIndexMask) + Handle::kSerialStep) | Handle::kIndexMask, -1};
    return true;
}

template <class Record> void CMeshElementTable<Record>::Reserve(int count) {
    // Many small batches in a row must not move all elements each time.
    if (size_t(count) > m_Records.capacity()) m_Records.reserve(std::max(size_t(count), m_Records.capacity() * 3 / 2));
    if (size_t(count) > m_Slots.capacity()) m_Slots.reserve(std::max(size_t(count), m_Slots.capacity() * 3 / 2));
}

template <class Record> void CMeshElementTable<Record>::RemoveAll() {
    m_Records.clear();
    m_Slots.clear();
    m_nFirstFree = m_nLastFree = Handle::kIndexMask;
    m_bInOrder = true;
}
