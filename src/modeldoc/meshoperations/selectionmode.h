#pragma once
// How what an operation has found changes the selection.

#include "modeldoc/meshoperations/selecting.h"

#include <unordered_set>

// False when nothing was found, or the mode is none.
template <class Handle>
bool ChangeSelection(CUtlVector<Handle>& selected, const CUtlVector<Handle>& found,
                     ParametricMeshOpSelectionBehaviorMode_t mode) {
    using enum ParametricMeshOpSelectionBehaviorMode_t;
    if (found.empty() || (mode != selection_add && mode != selection_subtract && mode != selection_invert))
        return false;
    const std::unordered_set<Handle> before(selected.begin(), selected.end());
    if (mode != selection_add) {
        const std::unordered_set<Handle> removed(found.begin(), found.end());
        std::erase_if(selected, [&](Handle handle) { return removed.contains(handle); });
    }
    if (mode != selection_subtract)
        for (const Handle handle : found)
            if (!before.contains(handle)) selected.push_back(handle);
    return true;
}
