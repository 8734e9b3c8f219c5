#pragma once
// The folder that the host opens, and the mods in it.
//
// content/<mod>/ holds a mod's sources and game/<mod>/ its compiled files. The file gameinfo.gi lists the mods in the
// order in which files are looked for; the first is the active one:
//
//     "GameInfo"
//     {
//         "game"  "Village"
//         "mods"
//         {
//             "village"  ""
//             "core"     "readonly"    // the tools must not change it
//         }
//     }
//
// Without the file every folder of content/ is a mod, `core` the last one and read-only. A folder whose name ends in
// "_addons" holds one mod in each of its folders.

#include "morv0/keyvalues.h"
#include "morv0/strings.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct WorkspaceMod {
    std::string name; // such as "village" or "my_addons/castle"; in lower case, as all names of new files
    bool readOnly = false;
};

struct Workspace {
    std::string folder; // as the machine names it, without a '/' at its end
    std::vector<WorkspaceMod> mods;
    std::unique_ptr<KeyValues> gameInfo; // the block "GameInfo"; null without the file
};

// Makes c:/ mean the folder. False with the reason when it can't be read or gameinfo.gi is wrong.
bool ReadWorkspace(const std::string& folder, Workspace* out, CUtlString* error);

// For those who work on assets: what to do about a folder without any mods; "" when all is well.
std::string DescribeMissingContent(const Workspace& workspace);

// Calls `found` with the path of every file below the folder, from there on, in the same order each time. Links to
// folders are followed once.
void ListFilesBelow(std::string_view folder, const std::function<void(std::string_view path)>& found);
