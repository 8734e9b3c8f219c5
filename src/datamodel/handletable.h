#pragma once
// Objects by handle: an index into a table, and a serial number that tells the objects at one index apart.

#include "datamodel/handles.h"

#include <deque>
#include <vector>

// An index is given up after as many objects as there are serial numbers in a handle.
template <class T, int INDEX_BITS> class DmHandleTable {
public:
    // Invalid when the table is full.
    DmHandle<T> Add(T* object) {
        uint32_t index;
        if (!m_Free.empty()) {
            index = m_Free.front();
            m_Free.pop_front();
        } else if ((index = uint32_t(m_Entries.size())) <= INDEX_MASK) {
            m_Entries.emplace_back();
        } else {
            return {};
        }
        m_Entries[index].object = object;
        m_Entries[index].isValid = true;
        ++m_nCount;
        return At(index);
    }
    void Remove(DmHandle<T> handle) {
        Entry* entry = Find(handle);
        if (!entry) return;
        SetValid(handle, false);
        entry->object = nullptr;
        if (++entry->serial < MAX_SERIAL) m_Free.push_back(handle.value & INDEX_MASK);
    }

    // Null for invalid handles; null too where only the handle is reserved.
    T* Get(DmHandle<T> handle) const {
        const Entry* entry = Find(handle);
        return entry && entry->isValid ? entry->object : nullptr;
    }
    bool IsValid(DmHandle<T> handle) const {
        const Entry* entry = Find(handle);
        return entry && entry->isValid;
    }

    // An invalid handle keeps its object and its place, until it is made valid again or removed.
    void SetValid(DmHandle<T> handle, bool valid) {
        Entry* entry = Find(handle);
        if (!entry || entry->isValid == valid) return;
        entry->isValid = valid;
        m_nCount += valid ? 1 : -1;
    }
    T* GetEvenIfInvalid(DmHandle<T> handle) const {
        const Entry* entry = Find(handle);
        return entry ? entry->object : nullptr;
    }
    void SetObject(DmHandle<T> handle, T* object) {
        if (Entry* entry = Find(handle)) entry->object = object;
    }

    int Count() const { return m_nCount; } // of valid handles
    int SlotCount() const { return int(m_Entries.size()); }
    DmHandle<T> At(int slot) const { return {uint32_t(slot) | uint32_t(m_Entries[slot].serial) << INDEX_BITS}; }

private:
    static constexpr uint32_t INDEX_MASK = (1u << INDEX_BITS) - 1;
    // The highest number is never used, so that no handle is the invalid one.
    static constexpr uint32_t MAX_SERIAL = (1u << (32 - INDEX_BITS)) / 2 - 1;

    struct Entry {
        T* object = nullptr;
        uint32_t serial = 0;
        bool isValid = false;
    };
    const Entry* Find(DmHandle<T> handle) const {
        const uint32_t index = handle.value & INDEX_MASK;
        if (!handle || index >= m_Entries.size()) return nullptr;
        return m_Entries[index].serial == handle.value >> INDEX_BITS ? &m_Entries[index] : nullptr;
    }
    Entry* Find(DmHandle<T> handle) { return const_cast<Entry*>(std::as_const(*this).Find(handle)); }

    std::vector<Entry> m_Entries;
    std::deque<uint32_t> m_Free; // the index that has been free for longest is used first
    int m_nCount = 0;
};
