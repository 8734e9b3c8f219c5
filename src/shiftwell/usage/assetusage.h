#pragma once
// Which assets of the content some maps need, and which could live in the maps' own folders or are of no use at all.
//
// The answer stands in the flags of the dependency cache's entries, and in lists of them.

#include "copyrename/assetscache.h"

#include <span>

class IAsset;

// What differs from game to game.
struct GameSettings_t {
    CUtlVector<CUtlString> maps; // looked at whatever the user chose
    CUtlVector<CUtlString> excludedPatterns, ignoredPatterns;
    CUtlString gameFolder; // of the mod, below "game"
    // Written by the game when it runs with -log_opened_files: a name, what came of it and a full path on each line.
    const char* openedFilesLog = "opened_files.txt";
};
GameSettings_t GetGameSettings();

// Each pattern is a part of a path below the workspace, such as "/maps/editor/", in any letter case.
struct AssetPatterns_t {
    CUtlVector<CUtlString> included; // with the fixed ones below these are the asset folders
    CUtlVector<CUtlString> excluded; // isn't shipped, unless it lies in an asset folder
    CUtlVector<CUtlString> ignored;
};
std::span<const char* const> GetAssetFolderPatterns();

enum EAssetUsageFlag : uint32_t {
    ASSET_IN_ASSET_FOLDER = 1,
    ASSET_EXCLUDED = 2,
    ASSET_USED_BY_MAP = 4,
    ASSET_NEEDED_BY_GAME = 8, // by its code, or it was opened, or it lies in a folder of characters or the like
    ASSET_IGNORED = 16,
};
uint32_t FindPathFlags(TextView path, const AssetPatterns_t& patterns); // the flags that patterns give
bool IsExcludedPath(TextView path, const AssetPatterns_t& patterns);

// The compiled file, or where it will be; the source when nothing is compiled from it.
CUtlString GetShippedPath(const IAsset& asset);

// Entries of the dependency cache, by their index.
struct AssetUsage_t {
    CUtlVector<int> good;        // in an asset folder, for the maps alone
    CUtlVector<int> unused;      // in an asset folder, for nobody
    CUtlVector<int> usedOutside; // in an asset folder, and needed elsewhere too
    CUtlVector<int> movable;     // elsewhere, but only for asset folders
    CUtlVector<int> outside;     // materials and models of the maps that lie elsewhere
    std::vector<bool>
        isReachedFromOutside;           // of each entry: by something that is neither in an asset folder nor in a map
    std::unique_ptr<CAssetsCache> used; // what maps or the game need, with the flags
};
// The cache must be up to date. `openedAssets` are the names of assets that the game has opened.
AssetUsage_t FindAssetUsage(const CUtlVector<IAsset*>& maps, const AssetPatterns_t& patterns,
                            const CUtlVector<CUtlString>& openedAssets);

// Those that refer to the entry and are neither ignored, nor in an asset folder, nor used by the maps.
CUtlVector<int> GetOutsideReferrers(int entry);
bool IsMap(const CacheFile_t& entry);
