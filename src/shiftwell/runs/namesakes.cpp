#include "shiftwell/runs/namesakes.h"

#include "common/contentpaths.h"
#include "copyrename/names.h"
#include "iface/filesystem.h"
#include "iface/globals.h"

bool IsFileThere(const std::string& path) { return g_pFullFileSystem->FileExists(path.c_str()); }

std::optional<Namesake_t> FindNamesake(TextView name, TextView path, const PathExistsFn& exists) {
    std::string first; // one that is found before the path
    bool isPathKnown = false;
    for (const CUtlString& folder : GetSearchPathList("CONTENT")) {
        std::string other = ComposeFileName(folder, name);
        FixSlashes(other);
        if (K_stricmp_fast(other, path) == 0) {
            if (!first.empty()) return Namesake_t{first, true};
            isPathKnown = true;
        } else if (first.empty() && exists(other)) {
            if (isPathKnown) return Namesake_t{other, false};
            first = other;
        }
    }
    return {}; // also for a path in a mod that isn't searched
}

std::optional<Namesake_t> FindNewNamesake(TextView oldName, TextView name, TextView path, const PathExistsFn& exists) {
    return IsSameAssetName(oldName, name) ? std::nullopt : FindNamesake(name, path, exists);
}
