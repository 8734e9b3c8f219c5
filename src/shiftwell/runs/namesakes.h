#pragma once
// Files of several mods may have the same name. References lead to that of the mod which is searched first.

#include "morv0/text.h"

#include <functional>
#include <optional>
#include <string>

struct Namesake_t {
    std::string path;
    bool isFoundFirst; // the name leads there, else the file is hidden
};
// A file of another mod that is called like the one with this path, which need not be there yet. `exists` answers for
// full paths.
using PathExistsFn = std::function<bool(const std::string& path)>;
bool IsFileThere(const std::string& path);
std::optional<Namesake_t> FindNamesake(TextView name, TextView path, const PathExistsFn& exists = IsFileThere);

// The same for a file that is copied or moved there. Who keeps its name in another mod takes the other one's place on
// purpose.
std::optional<Namesake_t> FindNewNamesake(TextView oldName, TextView name, TextView path,
                                          const PathExistsFn& exists = IsFileThere);
