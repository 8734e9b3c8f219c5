#pragma once
// Where a file lies in the workspace.
//
// Sources lie below the content root and compiled files below the game root. Both hold a folder for each mod, and what
// follows it names the asset: "c:/content/village/maps/square.kmap" is "maps/square.kmap" of the mod "village". A
// folder of addons holds one more for each addon: "village_addons/harbour" is a mod of its own.

#include "morv0/text.h"
#include "morv0/vector.h"

// --- What a path is good for ---

enum AssetPathClass_t : int {
    ASSET_PATH_RELATIVE = 0,
    ASSET_PATH_GAME = 1,
    ASSET_PATH_CONTENT = 2,
    ASSET_PATH_EXTERNAL = 3, // absolute, and in neither tree
    // Errors
    ASSET_PATH_ILLEGAL_CHARACTERS = 4,
    ASSET_PATH_INVALID = 5,
    ASSET_PATH_TOO_LONG = 6,
};

AssetPathClass_t ClassifyAssetPath(TextView path);
// The same for a file that is still to be written. The folder of its mod is there already, whatever it is called.
AssetPathClass_t ClassifyNewAssetPath(TextView path);
constexpr bool IsAssetPathError(AssetPathClass_t pathClass) { return pathClass >= ASSET_PATH_ILLEGAL_CHARACTERS; }
const char* GetAssetPathClassDescription(AssetPathClass_t pathClass);

// Assets are named with lower-case letters, digits, '_', '-' and single dots.
bool AssetPathHasIllegalCharacters(TextView path);

// --- Taking a path apart ---

struct ModPath_t {
    std::string root; // the folder that holds the mod
    std::string mod;  // "village" or "village_addons/harbour"; empty for the root itself
    std::string rest; // below the mod, with '/'
};

// Nothing when the path doesn't lie below the root, or names a folder of addons but no addon.
std::optional<ModPath_t> SplitModPath(TextView fullPath, TextView root);
// The same with the first folder of a search path that holds the file.
std::optional<ModPath_t> FindSearchPathForFile(TextView fullPath, const char* pathID);
// The same below the innermost folder that is named "content" or "game", for files outside the workspace too.
std::optional<ModPath_t> SplitPathAtGameOrContentFolder(TextView path);

// The mod of an absolute path and the name below it, also for paths of other machines, as scenes name them.
std::optional<ModPath_t> FindMod(TextView path);
// The same for paths of this workspace only.
std::optional<ModPath_t> FindModInWorkspace(TextView path);

// An absolute path below a mod becomes the name there; everything else stays.
std::string ToModRelativeName(TextView path);

// A path as a scene of any machine has it: one that was saved on Linux is native.
std::string FromScenePath(TextView path);

// "village/maps/square.kmap", or nothing when the path lies in neither tree.
std::optional<std::string> SkipGameOrContentRoot(TextView path);
// "maps\square.kmap", likewise.
std::optional<std::string> GetModRelativePath(TextView path);

// Lower case, '/', without quotes and without a separator at the front. Every stored name is in this form.
std::string NormalizeFileName(TextView name);

// --- Search paths ---

CUtlVector<CUtlString> GetSearchPathList(const char* pathID, bool packages = false);

// An absolute path with '\' and without dots. What the search path doesn't hold yet has its place in the first folder
// there that may be changed; nothing when there is none. Without an id it counts from the base folder.
std::optional<std::string> MakeAbsoluteFilePath(TextView path, const char* pathID);
