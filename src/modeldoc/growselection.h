#pragma once
// Grows a selection of mesh elements ring by ring. Each step looks only at what the one before has added.

#include "morv0/vector.h"

#include <span>
#include <unordered_set>

// `findNext` gives the elements next to those of a ring, and may repeat these. When there are no new ones,
// `findFurther` is asked about the whole selection. Returns when that has none either, or after so many rings.
template <class Handle, class FindNext, class FindFurther>
void GrowInRings(CUtlVector<Handle>& selected, int64_t ringCount, const FindNext& findNext,
                 const FindFurther& findFurther) {
    std::unordered_set<Handle> known(selected.begin(), selected.end());
    const auto add = [&](const CUtlVector<Handle>& found) {
        const size_t before = selected.size();
        for (const Handle handle : found)
            if (known.insert(handle).second) selected.push_back(handle);
        return selected.size() > before;
    };
    size_t ring = 0;
    for (int64_t i = 0; i < ringCount; ++i) {
        const size_t end = selected.size();
        if (!add(findNext(std::span<const Handle>(selected).subspan(ring))) && !add(findFurther(selected))) return;
        ring = end;
    }
}

template <class Handle, class FindNext>
void GrowInRings(CUtlVector<Handle>& selected, int64_t ringCount, const FindNext& findNext) {
    GrowInRings(selected, ringCount, findNext, [](const auto&) { return CUtlVector<Handle>(); });
}
