/*
 * Queues calls while an undo or redo runs and makes them when the data model reports that it has
 * ended. Elements wait as handles, so one that is gone by then is skipped.
 */
#include "mapdoc/afterundo.h"

#include <map>
#include <unordered_set>

bool CallAfterUndo(const CDmElement& element, void (*call)(CDmElement&), bool last) {
    if (!g_pDataModel->IsUndoing()) return false;
    struct Calls final : IDmUndoStateListener {
        Calls() { g_pDataModel->AddUndoStateListener(this); }
        void OnUndoStateChanged() override {
            if (g_pDataModel->IsUndoing()) return; // the step has only led to another map's
            const CDisableUndo disableUndo;        // what is derived belongs to no step
            std::map<void (*)(CDmElement&), std::unordered_set<DmElementHandle_t>> called;
            // Each list is emptied before its calls run, so a call that queues another does not
            // disturb the loop. The sets drop repeats for each function, across both lists.
            for (auto* list : {&waiting, &waitingLonger})
                for (const auto& [handle, callElement] : std::exchange(*list, {}))
                    if (CDmElement* changed = g_pDataModel->GetElement(handle);
                        changed && called[callElement].insert(handle).second)
                        callElement(*changed);
        }
        std::vector<std::pair<DmElementHandle_t, void (*)(CDmElement&)>> waiting, waitingLonger;
    };
    static auto& calls = *new Calls;
    auto& list = last ? calls.waitingLonger : calls.waiting;
    // Compares with the last entry only, a cheap check for runs of changes to one element; other
    // repeats are dropped when the calls are made.
    if (const std::pair next(element.GetHandle(), call); list.empty() || list.back() != next) list.push_back(next);
    return true;
}
