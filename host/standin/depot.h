#pragma once
// What a depot knows of each file, as a plain state machine without a disk: the service in p4.cpp asks it, changes the
// files, and enters what was done.

#include "iface/p4.h"
#include "morv0/text.h"

#include <map>
#include <string>
#include <string_view>

enum class DepotAction { Add, Edit, Delete, Revert, Integrate, Branch };

struct DepotFile {
    bool inDepot = false; // else it is new: added or branched
    P4FileState_t state = P4_STATE_CLOSED;
    std::string changelist;
};

class DepotState {
public:
    void AddKnownFile(std::string path) { m_Files[std::move(path)].inDepot = true; }
    // Null for a file that isn't known.
    const DepotFile* Find(std::string_view path) const;
    void Enter(DepotAction action, const std::string& path, const std::string& changelist);

    // By path below the workspace.
    using Files = std::map<std::string, DepotFile, NoCaseLess>;
    const Files& GetFiles() const { return m_Files; }

private:
    Files m_Files;
};

// "add", "edit", …
const char* DepotActionName(DepotAction action);
