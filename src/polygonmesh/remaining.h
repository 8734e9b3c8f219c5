#pragma once
// The elements that a search has yet to place, and the growth of connected pieces out of them.

#include "morv0/vector.h"

#include <span>
#include <unordered_map>

template <class Handle> class RemainingElements {
public:
    explicit RemainingElements(std::span<const Handle> elements) {
        for (Handle element : elements)
            if (m_Positions.try_emplace(element, m_Elements.Count()).second) m_Elements.push_back(element);
    }
    bool IsEmpty() const { return m_Elements.empty(); }
    bool HasElement(Handle element) const { return m_Positions.contains(element); }
    // The next one to begin with. After each removal the last element takes the free place, which decides the order
    // in which pieces are found.
    Handle First() const { return m_Elements[0]; }
    bool Take(Handle element) { // false when it isn't there
        auto found = m_Positions.find(element);
        if (found == m_Positions.end()) return false;
        const int position = found->second;
        m_Positions.erase(found);
        m_Elements.FastRemove(position);
        if (position < m_Elements.Count()) m_Positions[m_Elements[position]] = position;
        return true;
    }

private:
    CUtlVector<Handle> m_Elements;
    std::unordered_map<Handle, int> m_Positions;
};

// Takes what is connected with the seed, nearest first. forEachNeighbour(element, visit) lists what an element touches.
template <class Handle, class ForEachNeighbour>
CUtlVector<Handle> TakeIsland(RemainingElements<Handle>& remaining, Handle seed, ForEachNeighbour forEachNeighbour) {
    remaining.Take(seed);
    CUtlVector<Handle> island{{seed}};
    for (int i = 0; i < island.Count(); ++i)
        forEachNeighbour(Handle(island[i]), [&](Handle neighbour) {
            if (remaining.Take(neighbour)) island.push_back(neighbour);
        });
    return island;
}
