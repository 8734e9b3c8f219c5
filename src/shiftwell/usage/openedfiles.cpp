/*
 * Turns the log of a game run into a list of asset names. Each line is split at its commas, its
 * paths are brought to the form of source names, and the asset system is asked for them. Lines
 * that lead to neither an asset nor an existing file are logged and dropped.
 */
#include "shiftwell/usage/openedfiles.h"

#include "copyrename/names.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/containers.h"
#include "morv0/files.h"
#include "morv0/logging.h"

static std::vector<std::string> SplitLine(std::string_view line) {
    std::vector<std::string> fields;
    // There is at least one field, even for an empty line, so fields[0] can be used unchecked.
    // "a,b," gives "a", "b" and an empty one.
    for (size_t comma = 0; comma != line.npos; line.remove_prefix(std::min(line.size(), comma + 1))) {
        comma = line.find(',');
        fields.emplace_back(line.substr(0, comma));
    }
    return fields;
}

// The name of the source, of which the game only knows what was compiled from it.
static std::string GetSourceName(std::string path) {
    if (path.starts_with('/')) path = FromNativePath(path);
    FixSlashes(path);
    path = ToModRelativeName(path);
    // "x/a.b_c" becomes "x/a.b"; a path that is just "_c" stays.
    if (path.size() > 2 && path.ends_with("_c")) path.resize(path.size() - 2);
    return path;
}

// A line is "name as opened,what came of it,full path". Older logs hold only the name.
static CUtlString FindOpenedAsset(std::string_view line) {
    const std::vector<std::string> fields = SplitLine(line);
    const std::string fullPath = fields.size() > 2 ? fields[2] : "";
    for (const std::string& path : {fields[0], fullPath})
        if (const IAsset* asset = path.empty() ? nullptr : g_pAssetSystem->FindAsset(GetSourceName(path).c_str()))
            return asset->GetName();
    // A file that the asset system doesn't know still counts as opened when it exists.
    const std::string name = GetSourceName(fullPath);
    if (!name.empty() && g_pFullFileSystem->FileExists(name.c_str())) return name;
    DevMsg("No asset was opened as %s\n", std::string(line).c_str());
    return {};
}

CUtlVector<CUtlString> ReadOpenedAssets(const char* logName) {
    CUtlOrderedSet<CUtlString> names;
    for (const CUtlString& line : K_SplitString(ReadWholeFile(FromNativePath(logName)).value_or(""), "\r\n"))
        if (const CUtlString name = FindOpenedAsset(line); !name.empty()) names.Add(name);
    return {names.begin(), names.end()};
}
