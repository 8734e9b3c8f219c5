#pragma once
// The containers whose behaviour others rely on: where a hash table keeps its entries, and what survives a removal.
//
// For everything else use std: std::map for sorted order, std::deque for elements that never move,
// std::unordered_map for look-ups whose order nobody sees.

#include "morv0/vector.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <functional>
#include <string_view>
#include <unordered_map>
#include <variant>

// The hashes of the tables that are walked or stored.
uint32_t HashInt(uint32_t value);
uint32_t HashString(std::string_view text);          // letter case counts
uint32_t HashIdPath(const uint32_t* ids, int count); // a path of ids, equal on every machine

// A hash table whose slot order depends only on the keys, their hashes and the order of the calls, so that
// whatever is written by walking it comes out the same every time. The caller hashes the key.
//
//   int slot = table.Find(name, HashString(name));
//   for (int slot = 0; slot < table.SlotCount(); ++slot)
//       if (table.IsOccupied(slot)) Use(table.Key(slot), table.Value(slot));
//
// A slot stays valid until the next insertion or removal.
template <class K, class V = std::monostate> class CUtlHashtable {
public:
    CUtlHashtable() = default;
    CUtlHashtable(const CUtlHashtable& other) { *this = other; }
    CUtlHashtable(CUtlHashtable&& other) noexcept { Swap(other); }
    CUtlHashtable& operator=(CUtlHashtable&& other) noexcept { return Swap(other), *this; }
    CUtlHashtable& operator=(const CUtlHashtable& other); // slots may differ from the source's

    int Count() const { return m_nCount; }
    bool IsEmpty() const { return m_nCount == 0; }

    int SlotCount() const { return int(m_Slots.size()); }
    bool IsOccupied(int slot) const { return m_Slots[slot].control != kFree; }
    const K& Key(int slot) const { return m_Slots[slot].key; }
    V& Value(int slot) { return m_Slots[slot].value; }
    const V& Value(int slot) const { return m_Slots[slot].value; }

    // The slot of the key, or -1. Any type that compares with K will do.
    template <class Q> int Find(const Q& key, uint32_t hash) const;

    // The slot of the key, which is added with a value-initialised V when it is new.
    template <class Q> int FindOrInsert(const Q& key, uint32_t hash, bool* isNew = nullptr);

    template <class Q> bool Remove(const Q& key, uint32_t hash);

    void RemoveAll(); // keeps the slots

    // Makes room for `buckets` slots: 4/3 of the entries to come, rounded down, is enough for them.
    void Rehash(int buckets);

private:
    static constexpr uint32_t kFree = 0x80000000, kLast = 0x40000000, kHash = 0x3fffffff;
    static constexpr int kMinSlots = 32;

    // The entries with one home slot are a chain. It begins in that slot and goes on in probe order; its last
    // entry carries kLast. Entries of other chains may lie in between, and after removals free slots too.
    struct Slot {
        uint32_t control = kFree;
        K key{};
        V value{};
    };

    uint32_t Mask() const { return uint32_t(m_Slots.size()) - 1; }
    bool IsInChain(uint32_t slot, uint32_t home) const {
        return m_Slots[slot].control != kFree && (m_Slots[slot].control & Mask()) == home;
    }
    void MoveAlongChain(uint32_t slot);
    uint32_t TakeHomeSlot(uint32_t hash);
    void Swap(CUtlHashtable& other) {
        m_Slots.swap(other.m_Slots);
        std::swap(m_nCount, other.m_nCount);
    }

    std::vector<Slot> m_Slots; // none, or a power of two
    int m_nCount = 0;
};

// Each value once, in the order in which they were added.
template <class T, class Hash = std::hash<T>> class CUtlOrderedSet {
public:
    int Count() const { return m_Values.Count(); }
    bool IsEmpty() const { return m_Values.empty(); }
    const T& operator[](int index) const { return m_Values[index]; }
    auto begin() const { return m_Values.begin(); }
    auto end() const { return m_Values.end(); }

    int Find(const T& value) const { // -1 when it is not in the set
        auto found = m_Index.find(value);
        return found == m_Index.end() ? -1 : found->second;
    }
    bool HasElement(const T& value) const { return m_Index.contains(value); }

    // False when it was there already.
    bool Add(const T& value) {
        bool isNew = m_Index.try_emplace(value, Count()).second;
        if (isNew) m_Values.push_back(value);
        return isNew;
    }

    // Removes all for which `isGone` answers true, in one pass, and keeps the order of the others.
    template <class Predicate> int RemoveIf(Predicate isGone) {
        int removed = int(std::erase_if(m_Values, isGone));
        if (removed == 0) return 0;
        m_Index.clear();
        for (int i = 0; i < Count(); ++i) m_Index.emplace(m_Values[i], i);
        return removed;
    }
    bool Remove(const T& value) {
        return HasElement(value) && RemoveIf([&](const T& other) { return other == value; }) > 0;
    }
    void RemoveAll() { m_Values.clear(), m_Index.clear(); }

private:
    CUtlVector<T> m_Values;
    std::unordered_map<T, int, Hash> m_Index;
};

// A list whose elements keep their index for life; the index of a removed one is given out again. Walked in the
// order of adding, oldest first: for (int i = list.Head(); i >= 0; i = list.Next(i))
template <class T> class CUtlLinkedList {
public:
    int Count() const { return m_nCount; }
    int Head() const { return m_nHead; }
    int Next(int index) const { return m_Nodes[index].next; }
    bool IsValidIndex(int index) const { return m_Nodes.IsValidIndex(index) && m_Nodes[index].used; }
    T& operator[](int index) { return m_Nodes[index].value; }
    const T& operator[](int index) const { return m_Nodes[index].value; }

    int AddToTail(T value) {
        int index = m_nFree;
        if (index >= 0)
            m_nFree = m_Nodes[index].next;
        else
            index = m_Nodes.AddToTail();
        m_Nodes[index] = {std::move(value), m_nTail, -1, true};
        (m_nTail >= 0 ? m_Nodes[m_nTail].next : m_nHead) = index;
        m_nTail = index;
        ++m_nCount;
        return index;
    }
    void Remove(int index) {
        auto [value, previous, next, used] = std::exchange(m_Nodes[index], {T{}, -1, m_nFree, false});
        (previous >= 0 ? m_Nodes[previous].next : m_nHead) = next;
        (next >= 0 ? m_Nodes[next].previous : m_nTail) = previous;
        m_nFree = index;
        --m_nCount;
    }

private:
    struct Node {
        T value{};
        int previous = -1, next = -1;
        bool used = false;
    };
    CUtlVector<Node> m_Nodes;
    int m_nHead = -1, m_nTail = -1, m_nFree = -1, m_nCount = 0;
};

// ---------------------------------------------------------------------------------------------------------------

template <class K, class V> template <class Q> int CUtlHashtable<K, V>::Find(const Q& key, uint32_t hash) const {
    if (m_Slots.empty()) return -1;
    uint32_t home = hash & Mask();
    if (!IsInChain(home, home)) return -1;
    for (uint32_t slot = home;; slot = (slot + 1) & Mask()) {
        if (!IsInChain(slot, home)) continue;
        const Slot& entry = m_Slots[slot];
        if ((entry.control & kHash) == (hash & kHash) && entry.key == key) return int(slot);
        if (entry.control & kLast) return -1;
    }
}

template <class K, class V>
template <class Q>
int CUtlHashtable<K, V>::FindOrInsert(const Q& key, uint32_t hash, bool* isNew) {
    int found = Find(key, hash);
    if (isNew) *isNew = found < 0;
    if (found >= 0) return found;
    int64_t wanted = 4 * int64_t(m_nCount) + 4;
    if (wanted > 3 * int64_t(SlotCount())) Rehash(int(wanted / 3));
    uint32_t slot = TakeHomeSlot(hash);
    m_Slots[slot].key = K(key);
    m_Slots[slot].value = V{};
    return int(slot);
}

// Frees the home slot of the hash for a new first entry of the chain. A new key never looks for a place: it is the
// occupant that moves.
template <class K, class V> uint32_t CUtlHashtable<K, V>::TakeHomeSlot(uint32_t hash) {
    uint32_t home = hash & Mask();
    bool isFirst = !IsInChain(home, home);
    if (m_Slots[home].control != kFree) MoveAlongChain(home);
    m_Slots[home].control = (hash & kHash) | (isFirst ? kLast : 0);
    ++m_nCount;
    return home;
}

// Moves the entry to the first free slot after its home.
template <class K, class V> void CUtlHashtable<K, V>::MoveAlongChain(uint32_t from) {
    uint32_t home = m_Slots[from].control & Mask();
    uint32_t to = home;
    while (m_Slots[to].control != kFree) to = (to + 1) & Mask();

    // The entry farthest from home is the last one, with the moved entry in its new place.
    uint32_t last = to;
    for (uint32_t slot = home;; slot = (slot + 1) & Mask()) {
        if (!IsInChain(slot, home)) continue;
        if (slot != from && ((slot - home) & Mask()) > ((last - home) & Mask())) last = slot;
        if (std::exchange(m_Slots[slot].control, m_Slots[slot].control & kHash) & kLast) break;
    }
    std::swap(m_Slots[from], m_Slots[to]);
    m_Slots[last].control |= kLast;
}

template <class K, class V> template <class Q> bool CUtlHashtable<K, V>::Remove(const Q& key, uint32_t hash) {
    int found = Find(key, hash);
    if (found < 0) return false;
    // The chain's last entry fills the gap, so that the chain still begins at its home.
    uint32_t home = hash & Mask(), last = home, beforeLast = home;
    for (uint32_t slot = home;; slot = (slot + 1) & Mask()) {
        if (!IsInChain(slot, home)) continue;
        beforeLast = std::exchange(last, slot);
        if (m_Slots[slot].control & kLast) break;
    }
    if (last != home) m_Slots[beforeLast].control |= kLast;
    if (int(last) != found) {
        uint32_t keepLast = m_Slots[found].control & kLast;
        m_Slots[found] = std::move(m_Slots[last]);
        m_Slots[found].control = (m_Slots[found].control & kHash) | keepLast;
    }
    m_Slots[last] = {};
    --m_nCount;
    return true;
}

template <class K, class V> void CUtlHashtable<K, V>::RemoveAll() {
    std::fill(m_Slots.begin(), m_Slots.end(), Slot{});
    m_nCount = 0;
}

template <class K, class V> void CUtlHashtable<K, V>::Rehash(int buckets) {
    buckets = std::max({buckets, kMinSlots, int(4 * int64_t(m_nCount) / 3)});
    std::vector<Slot> old(std::bit_ceil(uint32_t(buckets)));
    old.swap(m_Slots);
    m_nCount = 0;
    for (size_t i = old.size(); i-- > 0;) {
        if (old[i].control == kFree) continue;
        Slot& slot = m_Slots[TakeHomeSlot(old[i].control & kHash)];
        slot.key = std::move(old[i].key);
        slot.value = std::move(old[i].value);
    }
}

template <class K, class V> CUtlHashtable<K, V>& CUtlHashtable<K, V>::operator=(const CUtlHashtable& other) {
    if (this == &other) return *this;
    m_Slots.clear();
    m_nCount = 0;
    if (other.m_nCount > 0) Rehash(int(4 * int64_t(other.m_nCount) / 3));
    for (size_t i = other.m_Slots.size(); i-- > 0;) {
        const Slot& source = other.m_Slots[i];
        if (source.control == kFree) continue;
        Slot& slot = m_Slots[TakeHomeSlot(source.control & kHash)];
        slot.key = source.key;
        slot.value = source.value;
    }
    return *this;
}
