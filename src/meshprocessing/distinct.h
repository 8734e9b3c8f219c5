#pragma once
// Values without repetitions, in the order of their first appearance.

#include "morv0/vector.h"

#include <unordered_map>

template <class T> class DistinctList {
public:
    // The place of the value, which is added when it is new.
    int Add(const T& value) {
        const auto [place, isNew] = m_Places.try_emplace(value, m_Values.Count());
        if (isNew) m_Values.push_back(value);
        return place->second;
    }
    bool Has(const T& value) const { return m_Places.contains(value); }
    const CUtlVector<T>& Values() const { return m_Values; }
    CUtlVector<T> Take() { return std::move(m_Values); }

private:
    CUtlVector<T> m_Values;
    std::unordered_map<T, int> m_Places;
};
