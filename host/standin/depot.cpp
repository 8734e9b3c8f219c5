#include "standin/depot.h"

const char* DepotActionName(DepotAction action) {
    constexpr const char* kNames[] = {"add", "edit", "delete", "revert", "integrate", "branch"};
    return kNames[int(action)];
}

const DepotFile* DepotState::Find(std::string_view path) const {
    auto found = m_Files.find(path);
    return found == m_Files.end() ? nullptr : &found->second;
}

void DepotState::Enter(DepotAction action, const std::string& path, const std::string& changelist) {
    // The state after each action, of a file that the depot holds and of one that it doesn't. A new file that is no
    // longer added or branched is forgotten.
    constexpr struct {
        P4FileState_t ofDepotFile, ofNewFile;
    } kStates[] = {
        {P4_STATE_EDIT, P4_STATE_ADD},               // add
        {P4_STATE_EDIT, P4_STATE_BRANCH},            // edit
        {P4_STATE_DELETE, P4_STATE_NOT_IN_DEPOT},    // delete
        {P4_STATE_CLOSED, P4_STATE_NOT_IN_DEPOT},    // revert
        {P4_STATE_INTEGRATE, P4_STATE_NOT_IN_DEPOT}, // integrate
        {P4_STATE_INTEGRATE, P4_STATE_BRANCH},       // branch
    };
    DepotFile& file = m_Files[path];
    const bool wasOpened = file.state != P4_STATE_CLOSED;
    const P4FileState_t state = file.inDepot ? kStates[int(action)].ofDepotFile : kStates[int(action)].ofNewFile;
    if (state == P4_STATE_NOT_IN_DEPOT) {
        m_Files.erase(path);
        return;
    }
    if (!(action == DepotAction::Edit && wasOpened)) file.state = state; // it stays integrated, but may be written now
    if (state == P4_STATE_CLOSED)
        file.changelist.clear();
    else if (!wasOpened)
        file.changelist = changelist;
}
