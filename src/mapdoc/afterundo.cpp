#include "mapdoc/afterundo.h"

#include <map>
#include <unordered_set>

void CallAfterUndo(const CDmElement& element, void (*call)(CDmElement&)) {
    if (!g_pDataModel->IsUndoing()) return;
    struct Calls final : IDmUndoStateListener {
        Calls() { g_pDataModel->AddUndoStateListener(this); }
        void OnUndoStateChanged() override {
            if (g_pDataModel->IsUndoing()) return; // the step has only led to another map's
            const CDisableUndo disableUndo;        // what is derived belongs to no step
            std::map<void (*)(CDmElement&), std::unordered_set<DmElementHandle_t>> called;
            for (const auto& [handle, callElement] : std::exchange(waiting, {}))
                if (CDmElement* changed = g_pDataModel->GetElement(handle);
                    changed && called[callElement].insert(handle).second)
                    callElement(*changed);
        }
        std::vector<std::pair<DmElementHandle_t, void (*)(CDmElement&)>> waiting;
    };
    static auto& calls = *new Calls;
    if (const std::pair next(element.GetHandle(), call); calls.waiting.empty() || calls.waiting.back() != next)
        calls.waiting.push_back(next);
}
