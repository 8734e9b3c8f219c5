#pragma once
// Sorts out repetitions without changing the order.

#include "morv0/vector.h"

#include <algorithm>
#include <unordered_set>

// Each value once, where it occurred first.
template <class T> CUtlVector<T> Distinct(const CUtlVector<T>& values) {
    CUtlVector<T> distinct;
    if (values.size() <= 32) { // as around almost every vertex: no set is as fast
        for (const T& value : values)
            if (!distinct.HasElement(value)) distinct.push_back(value);
    } else {
        std::unordered_set<T> seen;
        std::ranges::copy_if(values, std::back_inserter(distinct), [&](const T& v) { return seen.insert(v).second; });
    }
    return distinct;
}
