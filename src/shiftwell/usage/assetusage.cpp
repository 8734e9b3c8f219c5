/*
 * Sorts the entries of the assets cache by who needs them: the given maps, the game itself, or
 * nobody. FindAssetUsage first marks each entry with flags from path patterns, then spreads
 * further flags from the maps and from what the game opens along the references between entries.
 * The lists of the result are drawn from flags and references, and a filtered copy of the cache
 * holds what is used. The flags stay in the shared cache, so GetOutsideReferrers depends on an
 * analysis having run, while FindPathFlags and IsExcludedPath judge a path by itself.
 */
#include "shiftwell/usage/assetusage.h"

#include "copyrename/names.h"
#include "copyrename/progress.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "morv0/profile.h"
#include "shiftwell/runs/codereferences.h"
#include "shiftwell/runs/destination.h"

#include <algorithm>

// These apply on top of the caller's included patterns. Each has a slash at both ends, so that a
// folder is matched by its full name: /materials/dev/ doesn't fit /materials/devices/.
static constexpr const char* kAssetFolderPatterns[] = {"/maps/ui/",
                                                       "/addon_template/maps/",
                                                       "/maps/cfg/",
                                                       "/maps/prefabs/misc/",
                                                       "/maps/editor/",
                                                       "/maps/templates/",
                                                       "/materials/particle/",
                                                       "/materials/default/",
                                                       "/materials/editor/",
                                                       "/materials/dev/",
                                                       "/materials/decals/",
                                                       "/materials/effects/",
                                                       "/materials/hud/",
                                                       "/materials/sprites/",
                                                       "/materials/kgui/",
                                                       "/materials/models/sprays/",
                                                       "/models/sprays/",
                                                       "/models/editor/",
                                                       "/models/inventory_items/",
                                                       "/models/props/crates/",
                                                       "/models/props/signage/materials/",
                                                       "/models/weapons/"};
static constexpr const char* kGameFolders[] = {"characters", "weapons", "gloves", "particles"};

std::span<const char* const> GetAssetFolderPatterns() { return kAssetFolderPatterns; }

GameSettings_t GetGameSettings() {
    GameSettings_t settings;
    GetContentModName(&settings.gameFolder);
    // The patterns name the game folder, where compiled files lie: with a mod called village the
    // first is /game/village/materials/.
    for (const char* folder : {"/materials/", "/models/"})
        settings.excludedPatterns.push_back("/game/" + settings.gameFolder + folder);
    settings.ignoredPatterns = {"/maps/personal/", "/maps/test/", "/maps/showcase/"};
    return settings;
}

// --- Patterns ---

uint32_t FindPathFlags(TextView path, const AssetPatterns_t& patterns) {
    std::string text(path);
    FixSlashes(text);
    const std::optional<ModPath_t> mod = FindMod(text);
    // The slash in front lets a pattern such as /village/ match the first folder below the mod.
    const std::string belowMod = mod ? '/' + mod->rest : text;
    const auto matches = [&](TextView pattern) {
        // A single folder is never that of the mod itself, which may be called like one of its maps.
        const bool isOneFolder = pattern.find('/', 1) == pattern.size() - 1;
        // In /village/ the next slash is at 8, the last character, so the pattern is one folder
        // and is held against the path below the mod. In /maps/test/ it is at 5 and the last
        // character at 10, so the whole path is searched.
        return K_stristr_fast(isOneFolder ? belowMod : text, pattern) != std::string::npos;
    };
    uint32_t flags = 0;
    if (std::ranges::any_of(patterns.excluded, matches)) flags |= ASSET_EXCLUDED;
    if (std::ranges::any_of(patterns.ignored, matches)) flags |= ASSET_IGNORED;
    if (std::ranges::any_of(patterns.included, matches) || std::ranges::any_of(kAssetFolderPatterns, matches))
        flags |= ASSET_IN_ASSET_FOLDER;
    return flags;
}

// Ignored paths are out whatever else holds. An excluded path is kept when it also lies in an
// asset folder: /game/village/materials/dev/grid.kmat_c fits the game's exclusion, but
// /materials/dev/ brings it back.
bool IsExcludedPath(TextView path, const AssetPatterns_t& patterns) {
    const uint32_t flags = FindPathFlags(path, patterns);
    return (flags & ASSET_IGNORED) || (flags & (ASSET_EXCLUDED | ASSET_IN_ASSET_FOLDER)) == ASSET_EXCLUDED;
}

CUtlString GetShippedPath(const IAsset& asset) {
    const AssetCompileInfo_t* info = asset.GetCompileInfo();
    return info ? info->compiledFile : asset.GetFilePath(true);
}

// --- The analysis ---

bool IsMap(const CacheFile_t& entry) { return K_stristr_fast(entry.name, ".kmap") != std::string::npos; }

static bool IsOutside(const CacheFile_t& entry) {
    return !(entry.flags & (ASSET_IGNORED | ASSET_USED_BY_MAP | ASSET_IN_ASSET_FOLDER));
}

CUtlVector<int> GetOutsideReferrers(int entry) {
    CAssetsCache& cache = GetAssetsCache();
    CUtlVector<int> referrers;
    for (int parent : cache.GetEntry(entry)->parents)
        if (IsOutside(*cache.GetEntry(parent))) referrers.push_back(parent);
    return referrers;
}

namespace {

using Links = CUtlVector<int> CacheFile_t::*;

// Its steps build on each other: FlagPatterns overwrites the flags, the maps and the game add
// theirs, and the lists and the copy read them. The patterns are held by reference and must
// outlive the object.
class Analysis {
public:
    explicit Analysis(const AssetPatterns_t& patterns) : m_Patterns(patterns) {}

    void FlagPatterns() {
        for (int i = 0; i < Count(); ++i) {
            const IAsset* asset = g_pAssetSystem->FindAsset(Entry(i).name.c_str());
            const bool isHidden = IsNameOfHiddenFile(Entry(i).name); // it needs others all the same
            const CUtlString path = asset ? GetShippedPath(*asset) : isHidden ? Entry(i).name : "";
            // Assigned, not added, which clears what an earlier analysis left in the shared cache.
            // Run after the other Flag methods, it would wipe their flags.
            Entry(i).flags = FindPathFlags(path, m_Patterns);
            if (i % 1000 == 0) m_Progress.SetCounts(i, Count());
        }
    }

    void FlagMaps(const CUtlVector<IAsset*>& maps) {
        for (const IAsset* map : maps) SetFlag(m_Cache.FindEntryOrNull(map->GetName()), ASSET_USED_BY_MAP);
    }

    void FlagGame(const CUtlVector<CUtlString>& openedAssets) {
        for (const ModuleManifest_t& manifest : GetModuleManifests().m_Manifests)
            for (const CUtlString& name : manifest.m_Resources)
                SetFlag(m_Cache.FindEntryOrNull(name), ASSET_NEEDED_BY_GAME);
        for (const CUtlString& name : openedAssets) FlagOpened(name);
        // Last, since it goes less deep: what has the flag is passed over above.
        for (int i = 0; i < Count(); ++i) {
            const auto isFolder = [&](const char* folder) { return Entry(i).name.starts_with(folder); };
            if (std::ranges::none_of(kGameFolders, isFolder)) continue;
            // Set on the entry and its direct children without SetFlag, so the walk doesn't go on
            // to what those children refer to.
            Entry(i).flags |= ASSET_NEEDED_BY_GAME;
            for (int child : Entry(i).children) Entry(child).flags |= ASSET_NEEDED_BY_GAME;
        }
    }

    void FillLists(AssetUsage_t& usage) {
        usage.isReachedFromOutside = FindReachedFromOutside();
        std::vector<int> folderAssets;
        for (int i = 0; i < Count(); ++i)
            if (Entry(i).flags & ASSET_IN_ASSET_FOLDER && !IsMap(Entry(i))) folderAssets.push_back(i);
        // Walks upwards, so it marks the folder assets and whatever leads to them through any
        // number of references.
        const std::vector<bool> needsFolderAsset = Reach(folderAssets, &CacheFile_t::parents);

        for (int i = 0; i < Count(); ++i) {
            const CacheFile_t& entry = Entry(i);
            if (entry.fileTime == 0 || IsNameOfHiddenFile(entry.name)) continue;
            const bool isUsedByMap = entry.flags & ASSET_USED_BY_MAP;
            if (entry.flags & ASSET_IN_ASSET_FOLDER) {
                if (!GetOutsideReferrers(i).empty()) {
                    // Folder assets other than maps were starts of the walk above and pass by
                    // themselves, so the test decides about maps: one is listed if it leads to
                    // such an asset.
                    if (needsFolderAsset[i]) usage.usedOutside.push_back(i);
                } else if (!IsMap(entry)) {
                    // An asset that has referrers, none of them outside, and that none of the
                    // given maps needs ends up in no list.
                    if (isUsedByMap)
                        usage.good.push_back(i);
                    else if (entry.parents.empty())
                        usage.unused.push_back(i);
                }
                continue;
            }
            const bool isForFolder = std::ranges::any_of(
                entry.parents, [&](int parent) { return Entry(parent).flags & ASSET_IN_ASSET_FOLDER; });
            // An entry is movable when something in an asset folder refers to it and no chain of
            // references from outside arrives at it. Its direct referrers alone wouldn't tell: one
            // of them may itself be used from outside.
            if (isForFolder && !usage.isReachedFromOutside[i]) usage.movable.push_back(i);
            const bool isMaterialOrModel =
                entry.name.find(".kmat") != entry.name.npos || entry.name.find(".kmdl") != entry.name.npos;
            if (isUsedByMap && isMaterialOrModel && !IsMap(entry)) usage.outside.push_back(i);
        }
    }

    // Resources without a source in the content, which the cache doesn't know, belong to what needs them.
    std::unique_ptr<CAssetsCache> CopyUsed() {
        constexpr uint32_t kUsed = ASSET_USED_BY_MAP | ASSET_NEEDED_BY_GAME;
        std::unique_ptr<CAssetsCache> used =
            m_Cache.CreateFilteredCopy([](const CacheFile_t& entry) { return (entry.flags & kUsed) != 0; });
        // One walk per flag, so that an added resource carries the flag of what led to it; one
        // needed by both gets both.
        for (uint32_t flag : {ASSET_USED_BY_MAP, ASSET_NEEDED_BY_GAME}) AddCompiledOnly(*used, flag);
        return used;
    }

private:
    void AddCompiledOnly(CAssetsCache& used, uint32_t flag) {
        std::unordered_set<const IAsset*> found;
        std::vector<const IAsset*> open;
        const auto add = [&](const IAsset* asset) {
            if (asset && found.insert(asset).second) open.push_back(asset);
        };
        for (const CacheFile_t& entry : used.GetEntries())
            if (entry.flags & flag) add(g_pAssetSystem->FindAsset(entry.name.c_str()));
        // The clearing stands in the loop header so that it also happens after a continue. Circles
        // end because an asset enters the stack once, when it is first found.
        for (CUtlVector<IAsset*> references; !open.empty(); references.clear()) {
            const IAsset* asset = open.back();
            open.pop_back();
            asset->GetReferences(&references);
            for (const IAsset* reference : references) add(reference);
            // An asset with a source is walked through but not added here: entries are made for
            // those with just a compiled file.
            if (*asset->GetFilePath(true) || !*asset->GetFilePath(false)) continue;
            const int index = used.FindOrAddEntry(asset->GetName());
            used.GetEntry(index)->flags |= flag | FindPathFlags(asset->GetFilePath(false), m_Patterns);
        }
    }

    int Count() const { return m_Cache.GetEntries().Count(); }
    CacheFile_t& Entry(int index) { return *m_Cache.GetEntry(index); }

    // On the entry and all that it refers to.
    void SetFlag(CacheFile_t* entry, uint32_t flag) {
        std::vector<CacheFile_t*> open;
        if (entry) open.push_back(entry);
        while (!open.empty()) {
            CacheFile_t* next = open.back();
            open.pop_back();
            // An entry with the flag is taken to have been followed already. This ends circles and
            // saves repeated walks, but it holds only as long as the flag was set by this method;
            // one set directly would hide the entry's children.
            if (next->flags & flag) continue;
            next->flags |= flag;
            for (int child : next->children) open.push_back(&Entry(child));
        }
    }

    void FlagOpened(const CUtlString& name) {
        CacheFile_t* entry = m_Cache.FindEntryOrNull(name);
        if (!entry) {
            // What was compiled along with materials has no source of its own.
            const IAsset* asset = g_pAssetSystem->FindAsset(name.c_str());
            CUtlVector<IAsset*> referrers;
            if (asset) asset->GetReferencersA(&referrers, true);
            for (const IAsset* referrer : referrers)
                if (TextView(referrer->GetName()).find(".kmat") != TextView::npos)
                    SetFlag(m_Cache.FindEntryOrNull(referrer->GetName()), ASSET_NEEDED_BY_GAME);
            return;
        }
        // Goes on just for entries that are excluded and have none of the other three flags;
        // ASSET_IGNORED isn't asked about.
        constexpr uint32_t kKnown = ASSET_EXCLUDED | ASSET_IN_ASSET_FOLDER | ASSET_USED_BY_MAP | ASSET_NEEDED_BY_GAME;
        if ((entry->flags & kKnown) != ASSET_EXCLUDED) return;
        SetFlag(entry, ASSET_NEEDED_BY_GAME);
        // The materials that use the opened asset are marked too, and with them whatever else
        // those refer to.
        for (int parent : entry->parents)
            if (Entry(parent).name.find(".kmat") != std::string::npos) SetFlag(&Entry(parent), ASSET_NEEDED_BY_GAME);
    }

    // The starts count as reached themselves. An entry may be on the stack several times, since it
    // is checked when taken off. The links choose the direction, children or parents.
    std::vector<bool> Reach(std::vector<int> open, Links links) {
        std::vector<bool> reached(Count());
        while (!open.empty()) {
            const int entry = open.back();
            open.pop_back();
            if (reached[entry]) continue;
            reached[entry] = true;
            for (int next : Entry(entry).*links) open.push_back(next);
        }
        return reached;
    }

    // What nobody refers to is where use begins. Files that only refer to each other count as such a place too.
    std::vector<bool> FindReachedFromOutside() {
        std::vector<int> begins, outside;
        for (int i = 0; i < Count(); ++i)
            if (Entry(i).parents.empty()) begins.push_back(i);
        const std::vector<bool> hasBegin = Reach(begins, &CacheFile_t::children);
        // With two files that refer only to each other, neither is without a referrer and neither
        // is reached from a beginning, so both become starts if they are outside. Otherwise what
        // such a ring uses would look unreached, and FillLists could call it movable.
        for (int i = 0; i < Count(); ++i)
            if (IsOutside(Entry(i)) && (Entry(i).parents.empty() || !hasBegin[i])) outside.push_back(i);
        return Reach(outside, &CacheFile_t::children);
    }

    CAssetsCache& m_Cache = GetAssetsCache();
    const AssetPatterns_t& m_Patterns;
    CProgressThread m_Progress{"Identify Required Assets"};
};

} // namespace

AssetUsage_t FindAssetUsage(const CUtlVector<IAsset*>& maps, const AssetPatterns_t& patterns,
                            const CUtlVector<CUtlString>& openedAssets) {
    const ToolsStallMonitorScope stallMonitor("Identify Required Assets", std::chrono::milliseconds(5000));
    Analysis analysis(patterns);
    analysis.FlagPatterns();
    analysis.FlagMaps(maps);
    analysis.FlagGame(openedAssets);
    AssetUsage_t usage;
    analysis.FillLists(usage);
    usage.used = analysis.CopyUsed();
    return usage;
}
