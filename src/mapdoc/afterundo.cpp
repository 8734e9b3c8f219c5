#include "mapdoc/afterundo.h"

#include <unordered_set>

void CallAfterUndo(const CDmElement& element, void (*call)(CDmElement&)) {
    if (!g_pDataModel->IsUndoing()) return;
    struct Calls final : IDmUndoStateListener {
        Calls() { g_pDataModel->AddUndoStateListener(this); }
        void OnUndoStateChanged() override {
            if (g_pDataModel->IsUndoing()) return; // the step has only led to another map's
            const CDisableUndo disableUndo;        // what is derived belongs to no step
            std::unordered_set<DmElementHandle_t> called;
            for (const auto& [handle, callElement] : std::exchange(waiting, {}))
                if (CDmElement* changed = g_pDataModel->GetElement(handle); changed && called.insert(handle).second)
                    callElement(*changed);
        }
        std::vector<std::pair<DmElementHandle_t, void (*)(CDmElement&)>> waiting;
    };
    static auto& calls = *new Calls;
    if (calls.waiting.empty() || calls.waiting.back().first != element.GetHandle())
        calls.waiting.emplace_back(element.GetHandle(), call);
}
