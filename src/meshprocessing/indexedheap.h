#pragma once
// A queue of numbered things whose first one is always known, and whose keys may change while they wait.

#include <algorithm>
#include <utility>
#include <vector>

// The smallest key comes first. The numbers should be dense.
template <class Key> class CIndexedHeap {
public:
    bool IsEmpty() const { return m_Entries.empty(); }
    int Top() const { return m_Entries[0].thing; }
    const Key& TopKey() const { return m_Entries[0].key; }
    bool Contains(int thing) const { return thing < int(m_Places.size()) && m_Places[thing] >= 0; }

    // The thing's place will be read soon.
    void PrefetchPlace(int thing) const { __builtin_prefetch(&m_Places[thing]); }
    // Some that may come next, and the first one for certain.
    template <class Visit> void VisitFirst(int count, Visit visit) const {
        for (int i = 0; i < std::min(count, int(m_Entries.size())); ++i) visit(m_Entries[i].thing);
    }

    // Puts the thing in, or where it belongs with its new key.
    void Update(int thing, const Key& key) {
        if (thing >= int(m_Places.size())) m_Places.resize(thing + 1, -1);
        if (m_Places[thing] < 0) {
            m_Places[thing] = int(m_Entries.size());
            m_Entries.emplace_back();
        } else if (m_Entries[m_Places[thing]].key == key) {
            return;
        }
        Sift(m_Places[thing], {key, thing});
    }
    void Remove(int thing) {
        if (!Contains(thing)) return;
        int place = std::exchange(m_Places[thing], -1);
        Entry last = m_Entries.back();
        m_Entries.pop_back();
        if (last.thing != thing) Sift(place, last);
    }

private:
    struct Entry {
        Key key;
        int thing;
    };
    void Put(int place, const Entry& entry) { m_Entries[place] = entry, m_Places[entry.thing] = place; }

    // Finds the entry's place, beginning at one that is free for it. With four children the tree is half as high, and
    // as many places far apart in memory have to be read.
    void Sift(int place, const Entry& entry) {
        int count = int(m_Entries.size());
        for (int parent; place > 0 && entry.key < m_Entries[parent = (place - 1) / 4].key; place = parent)
            Put(place, m_Entries[parent]);
        for (int child; (child = 4 * place + 1) < count; place = child) {
            for (int other = child + 1, end = std::min(child + 4, count); other < end; ++other)
                if (m_Entries[other].key < m_Entries[child].key) child = other;
            if (!(m_Entries[child].key < entry.key)) break;
            Put(place, m_Entries[child]);
        }
        Put(place, entry);
    }

    std::vector<Entry> m_Entries;
    std::vector<int> m_Places; // of each thing in m_Entries; -1 while it is not in there
};
