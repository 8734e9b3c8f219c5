/*
 * Sorts paths by where they lie, splits them into root, mod and the rest, and turns names into
 * full paths. Most of it rests on the search paths of the global file system, CONTENTROOT and
 * GAMEROOT above all, which must be set up before these functions are called. FindMod asks those
 * roots first and falls back to folder names, and the other lookups of mods build on SplitModPath.
 */
#include "common/contentpaths.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/files.h"

#include <algorithm>

static constexpr size_t kPathLimit = 260;

static CBufferString SearchPath(const char* pathID) {
    CBufferString folders;
    g_pFullFileSystem->GetSearchPath(pathID, false, &folders);
    return folders;
}

// --- What a path is good for ---

AssetPathClass_t ClassifyAssetPath(TextView path) {
    std::string fixed(path);
    FixSlashes(fixed, '\\');
    // The length matters only for a path that the file system has already refused; it then tells
    // the two reasons apart.
    if (g_pFullFileSystem->IsPathInvalid(fixed.c_str()))
        return fixed.size() >= kPathLimit ? ASSET_PATH_TOO_LONG : ASSET_PATH_INVALID;

    const auto legalOr = [](TextView name, AssetPathClass_t pathClass) {
        return AssetPathHasIllegalCharacters(name) ? ASSET_PATH_ILLEGAL_CHARACTERS : pathClass;
    };
    if (!K_IsAbsolutePath(fixed)) return legalOr(fixed, ASSET_PATH_RELATIVE);
    // Only names below the roots are ours to judge. One that begins with a dot may lead out again.
    for (auto [root, pathClass] : {std::pair{"CONTENTROOT", ASSET_PATH_CONTENT}, {"GAMEROOT", ASSET_PATH_GAME}})
        if (auto name = MakeRelativePath(fixed, SearchPath(root)); name && !name->starts_with('.'))
            return legalOr(*name, pathClass);
    return ASSET_PATH_EXTERNAL;
}

AssetPathClass_t ClassifyNewAssetPath(TextView path) {
    const AssetPathClass_t pathClass = ClassifyAssetPath(path);
    // A mod's own folder may have a name that is illegal for assets. With the root c:/content,
    // c:/content/MyMod/models/a.txt fails for its capitals, but a new file there is fine as long
    // as the folder MyMod exists and models/a.txt is legal.
    if (pathClass != ASSET_PATH_ILLEGAL_CHARACTERS) return pathClass;
    const std::optional<ModPath_t> mod = FindSearchPathForFile(path, "CONTENTROOT");
    const bool isLegal = mod && !AssetPathHasIllegalCharacters(mod->rest) &&
                         g_pFullFileSystem->IsDirectory(ComposeFileName(mod->root, mod->mod).c_str());
    return isLegal ? ASSET_PATH_CONTENT : pathClass;
}

const char* GetAssetPathClassDescription(AssetPathClass_t pathClass) {
    // Looked up by the number of the class, so the order has to follow AssetPathClass_t. The cast
    // turns a negative number into one beyond the end.
    static constexpr const char* kTexts[] = {
        "Valid Relative Path",
        "Valid Game Absolute Path",
        "Valid Content Absolute Path",
        "Valid External Path",
        "The filename may only contain lower case alphanumeric characters, dashes, and underscores.",
        "Invalid Path",
        "Path Overflow, must be less than 260 characters.",
    };
    return size_t(pathClass) < std::size(kTexts) ? kTexts[pathClass] : "Unknown Path Class";
}

bool AssetPathHasIllegalCharacters(TextView path) {
    const auto isLegal = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_' || c == '-' || c == '.' ||
               IsPathSeparator(c);
    };
    // Two dots are refused anywhere, even within a name like a..b. An empty path passes.
    return !std::ranges::all_of(path, isLegal) || path.find("..") != std::string_view::npos;
}

// --- Taking a path apart ---

static bool IsAddonsFolder(std::string_view name) { return EndsWithNoCase(name, "_addons"); }

// Cuts the first folder off, or all when there is none.
static std::string_view TakeFolder(std::string_view* path) {
    const std::string_view folder = path->substr(0, path->find_first_of("/\\"));
    // Without a separator the folder is the whole path, and the minimum keeps the cut from going
    // one past its end.
    path->remove_prefix(std::min(folder.size() + 1, path->size()));
    return folder;
}

std::optional<ModPath_t> SplitModPath(TextView fullPath, TextView root) {
    const std::optional<std::string> relative = MakeRelativePath(fullPath, root);
    if (!relative) return {};
    std::string_view rest = *relative;
    std::string mod(TakeFolder(&rest));
    if (IsAddonsFolder(mod)) {
        if (rest.empty()) return {};
        mod.append("/").append(TakeFolder(&rest));
    }
    ModPath_t result{std::string(root), std::move(mod), std::string(rest)};
    FixSlashes(result.root);
    FixSlashes(result.rest);
    return result;
}

std::optional<ModPath_t> FindSearchPathForFile(TextView fullPath, const char* pathID) {
    // The first root that holds the path wins, so the order of the search path decides when one
    // root lies within another.
    for (const CUtlString& root : GetSearchPathList(pathID))
        if (auto found = SplitModPath(fullPath, root)) return found;
    return {};
}

std::optional<ModPath_t> SplitPathAtGameOrContentFolder(TextView path) {
    std::string_view folder = path;
    while (!folder.empty()) {
        while (!folder.empty() && IsPathSeparator(folder.back())) folder.remove_suffix(1);
        // Goes outward from the innermost folder. For c:/work/game/core/a.txt it looks at core,
        // then at game, and splits there into the mod core and the rest a.txt. The last name of
        // the path is never tried itself, and a folder where the split fails does not end the
        // search.
        folder = folder.substr(0, folder.find_last_of("/\\") + 1); // with its separator; empty when there was none
        const std::string name = K_UnqualifiedFileName(folder.substr(0, folder.size() - !folder.empty()));
        if (K_stricmp_fast(name, "content") == 0 || K_stricmp_fast(name, "game") == 0)
            if (auto found = SplitModPath(path, folder)) return found;
    }
    return {};
}

std::optional<ModPath_t> FindModInWorkspace(TextView path) {
    if (!K_IsAbsolutePath(path) || !g_pFullFileSystem) return {};
    const std::optional<ModPath_t> inContent = FindSearchPathForFile(path, "CONTENTROOT");
    return inContent ? inContent : FindSearchPathForFile(path, "GAMEROOT");
}

std::optional<ModPath_t> FindMod(TextView path) {
    // The workspace first: its mods may hold folders that are called "game" themselves.
    const std::optional<ModPath_t> inWorkspace = FindModInWorkspace(path);
    return inWorkspace || !K_IsAbsolutePath(path) ? inWorkspace : SplitPathAtGameOrContentFolder(path);
}

std::string ToModRelativeName(TextView path) {
    const std::optional<ModPath_t> mod = FindMod(path);
    // A path outside all mods comes back unchanged, so the caller cannot tell it from one that was
    // relative before.
    return mod ? mod->rest : std::string(path);
}

std::string FromScenePath(TextView path) { return path.starts_with('/') ? FromNativePath(path) : std::string(path); }

std::optional<std::string> SkipGameOrContentRoot(TextView path) {
    std::optional<std::string> rest = MakeRelativePath(path, SearchPath("GAMEROOT"));
    return rest ? rest : MakeRelativePath(path, SearchPath("CONTENTROOT"));
}

std::optional<std::string> GetModRelativePath(TextView path) {
    const std::optional<std::string> belowRoot = SkipGameOrContentRoot(path);
    if (!belowRoot) return {};
    std::string_view rest = *belowRoot;
    // Drops the mod as SplitModPath does, but an addons folder with nothing below it gives an
    // empty name here and not a missing one. The result has backslashes.
    if (IsAddonsFolder(TakeFolder(&rest))) TakeFolder(&rest);
    std::string result(rest);
    FixSlashes(result, '\\');
    return result;
}

// --- Names ---

std::string NormalizeFileName(TextView name) {
    std::string result;
    result.reserve(name.size());
    bool hasDots = false; // or separators that follow one another
    for (char c : name) {
        // Drops quotes everywhere and separators at the start, so the result never begins with a
        // slash.
        if (c == '"' || (result.empty() && IsPathSeparator(c))) continue;
        c = c == '\\' ? '/' : LowerChar(c);
        // Looks for a dot or a slash at the start of a name, so that the cleaning below runs only
        // for names that may need it: models/./a.txt is marked, models/a.txt is not.
        if (result.empty() || result.back() == '/') hasDots |= c == '.' || c == '/';
        result += c;
    }
    if (hasDots) K_RemoveDotSlashes(result);
    return result;
}

// --- Search paths ---

CUtlVector<CUtlString> GetSearchPathList(const char* pathID, bool packages) {
    CBufferString folders;
    g_pFullFileSystem->GetSearchPath(pathID, packages, &folders);
    CUtlVector<CUtlString> list;
    for (size_t begin = 0, end; begin < folders.size(); begin = end + 1) {
        // Without a further semicolon the folder reaches to the end of the text, and the next
        // `begin` lies behind it, which ends the loop.
        end = std::min(folders.find(';', begin), folders.size());
        const std::string folder = folders.substr(begin, end - begin);
        // One that is listed twice would seem to hide its own files.
        if (std::ranges::none_of(list, [&](const CUtlString& other) { return K_stricmp_fast(other, folder) == 0; }))
            list.AddToTail(folder);
    }
    return list;
}

// The folder for a new file, empty when there is none.
static std::string FindFolderToWrite(const char* pathID) {
    if (!pathID) {
        CBufferString base;
        return g_pFullFileSystem->GetBaseDirectory(&base) ? std::string(base) : "";
    }
    // Takes the first folder that is not read-only, in the order of the search path.
    for (const CUtlString& folder : GetSearchPathList(pathID))
        if (!g_pFullFileSystem->IsFileInReadOnlySearchPath(folder.c_str())) return folder;
    return "";
}

std::optional<std::string> MakeAbsoluteFilePath(TextView path, const char* pathID) {
    CBufferString full(path);
    const std::string name(path);
    // An absolute path is kept, and a file that is found keeps the place where it was found.
    // Otherwise the path is made for a new file.
    if (!K_IsAbsolutePath(path) && !g_pFullFileSystem->RelativePathToFullPath(name.c_str(), pathID, &full)) {
        const std::string folder = FindFolderToWrite(pathID);
        std::string clean(name);
        // The name is cleaned before it is joined to the folder. Afterwards a leading ../ would
        // merely cancel the folder's last part and go unnoticed.
        if (folder.empty() || !K_RemoveDotSlashes(clean)) return {}; // no path leaves its folder
        full.Set(ComposeFileName(folder, clean));
    }
    if (!K_RemoveDotSlashes(full, '\\')) return {};
    return full;
}
