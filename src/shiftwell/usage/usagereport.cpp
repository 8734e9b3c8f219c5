/*
 * Writes the result of an asset analysis as HTML, either as a report for people or as the text of
 * an exclude file list. WriteUsageReport goes through kSections, where each row names a list of
 * AssetUsage_t and the function that prints it. WriteExcludeFileList takes its files from the
 * flags in the cache `used` by way of FindShipped. The numbers in the lists are indexes into the
 * global dependency cache, which must not change between the analysis and the writing.
 */
#include "shiftwell/usage/usagereport.h"

#include "common/html.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"

#include <algorithm>
#include <map>
#include <set>

namespace {

// The index must be one of the global cache, not of AssetUsage_t::used; it isn't checked.
const CacheFile_t& Entry(int index) { return *GetAssetsCache().GetEntry(index); }

void AddLines(CBufferString& text, const char* before, const CUtlVector<CUtlString>& lines) {
    for (const CUtlString& line : lines) text.Append(FormatHtml("%s%s<br>", before, line));
}

void AddMapHeading(CBufferString& text, const CUtlVector<IAsset*>& maps) {
    text.Append(maps.size() == 1 ? "<h2>Map:</h2><h3><br>" : "<h2>Maps:</h2><h3><br>");
    for (const IAsset* map : maps) text.Append(FormatHtml("%s<br>", map->GetName()));
    text.Append("</h3>");
}

// --- The sections ---

// Up to five by name, else one of each folder with the number of the others.
void AddReferrers(CBufferString& text, const CUtlVector<int>& referrers) {
    static constexpr int kMaxLines = 5;
    text.Append("<br>Referenced by:<br>");
    std::vector<std::pair<int, int>> lines; // an entry, and how many more there are beside it
    std::map<std::string, int> lineOfFolder;
    for (int referrer : referrers) {
        if (referrers.Count() <= kMaxLines) {
            lines.emplace_back(referrer, 0);
            continue;
        }
        // Seven referrers, four in one folder and three in another, give two lines with "3
        // additional" and "2 additional". From the sixth folder on they are neither named nor
        // counted.
        auto [found, isNew] = lineOfFolder.try_emplace(GetFileFolder(Entry(referrer).name), int(lines.size()));
        // Starts at -1 because the next line counts the named referrer as well.
        if (isNew && found->second < kMaxLines) lines.emplace_back(referrer, -1);
        if (found->second < int(lines.size())) ++lines[found->second].second;
    }
    for (const auto& [referrer, more] : lines) {
        text.Append(FormatHtml("&nbsp;&nbsp;%s", Entry(referrer).name));
        if (more > 0) text.AppendFormat(" and %d additional refs in this directory", more);
        text.Append("<br>");
    }
}

void AddUsedOutside(CBufferString& text, const CUtlVector<int>& list, const AssetUsage_t&) {
    for (int i : list) {
        const CacheFile_t& entry = Entry(i);
        // Assets left out here are still part of the number in the heading.
        if (entry.flags & ASSET_IGNORED || IsMap(entry)) continue;
        if (!entry.isLinked) text.Append(FormatHtml("%s&nbsp;", entry.name));
        if (const CUtlVector<int> referrers = GetOutsideReferrers(i); !referrers.empty())
            AddReferrers(text, referrers);
        else
            text.Append("<br>");
        text.Append("<br>");
    }
}

// What others of the list refer to stands on their lines.
void AddOutsideUsedInMap(CBufferString& text, const CUtlVector<int>& list, const AssetUsage_t& usage) {
    // Works in two passes: the first hands each asset to the first other one of the list that
    // refers to it, the second prints. If a has no listed children and c, later in the list,
    // refers to a, then a has a line at first, c takes it, and the output is one line with c and
    // a.
    const std::set<int> listed(list.begin(), list.end());
    std::set<int> taken;
    std::vector<std::pair<int, std::vector<int>>> lines;
    for (int i : list) {
        if (taken.contains(i)) continue;
        // The reference holds until the next emplace_back, so it is used within this turn alone.
        std::vector<int>& children = lines.emplace_back(i, std::vector<int>()).second;
        for (int child : Entry(i).children)
            if (child != i && listed.contains(child) && taken.insert(child).second) children.push_back(child);
    }
    for (const auto& [i, children] : lines) {
        // An asset that was taken stands on the line of another, but keeps its own line when it
        // has children there, or these would be lost.
        if ((taken.contains(i) && children.empty()) || Entry(i).flags & ASSET_IGNORED || Entry(i).isLinked) continue;
        text.Append(FormatHtml("%s&nbsp;", Entry(i).name));
        for (int child : children) text.Append(FormatHtml("%s&nbsp;", K_UnqualifiedFileName(Entry(child).name)));
        const CUtlVector<int> referrers = GetOutsideReferrers(i);
        // Decides about the remark alone, apart from the direct referrers, so the remark can also
        // stand above a list of them.
        const bool canMove = !usage.isReachedFromOutside[i];
        if (referrers.empty()) {
            if (canMove) text.Append("<br>ONLY USED IN CURRENT MAP, CAN MOVE TO MAP ASSET FOLDER");
            text.Append("<br><br>");
        } else {
            if (canMove) text.Append("<br>&nbsp;[*CAN MOVE TO MAP ASSET FOLDER*]");
            AddReferrers(text, referrers);
            text.Append("<br>");
        }
    }
}

// A line for each one that no other of the list refers to, with all of the list that it leads to.
void AddTrees(CBufferString& text, const CUtlVector<int>& list, const AssetUsage_t&) {
    const std::set<int> listed(list.begin(), list.end());
    const auto isRoot = [&](int i) {
        return !IsMap(Entry(i)) && !(Entry(i).flags & ASSET_IGNORED) &&
               std::ranges::none_of(Entry(i).parents, [&](int parent) { return listed.contains(parent); });
    };
    for (int root : list) {
        if (!isRoot(root)) continue;
        // A stack instead of recursion, so deep references can't exhaust the call stack.
        std::vector<int> open{root};
        // Ends cycles and repeats within one line. It is new for each root, so an asset shared by
        // two roots stands on both lines.
        std::set<int> printed;
        while (!open.empty()) {
            const CacheFile_t& entry = Entry(open.back());
            const bool isNew = printed.insert(open.back()).second;
            open.pop_back();
            if (!isNew || entry.isLinked) continue;
            text.Append(FormatHtml("%s&nbsp;", entry.name));
            // Pushed in reverse, so that the first child is popped first: children x and y are
            // printed as x, what x leads to, then y.
            for (auto child = entry.children.rbegin(); child != entry.children.rend(); ++child)
                if (listed.contains(*child)) open.push_back(*child);
        }
        text.Append("<br>");
    }
}

// The sections in the order of the report. A heading must take exactly one %d, and its end has to
// close the tags that the heading leaves open.
constexpr struct {
    CUtlVector<int> AssetUsage_t::*list;
    const char* heading; // with the number of assets
    void (*add)(CBufferString&, const CUtlVector<int>&, const AssetUsage_t&);
    const char* end;
} kSections[] = {
    {&AssetUsage_t::usedOutside,
     "<font color = yellow><h2>WARNING: %d Assets in asset folders used OUTSIDE OF asset folders and kmap:</h2>\n",
     AddUsedOutside,
     "<br></font>"},
    {&AssetUsage_t::outside,
     "<font color = yellow><h2>WARNING: %d Assets OUTSIDE asset folders used IN kmap:</h2>\n",
     AddOutsideUsedInMap,
     "<br></font>"},
    {&AssetUsage_t::good, "<h2>%d Good Assets in asset folders:</h2>\n", AddTrees, "<br>"},
    {&AssetUsage_t::movable,
     "<font color = magenta><h2>Note: %d Assets that are ONLY used in the kmap and could be moved into asset "
     "folders:</h2>\n",
     AddTrees,
     "<br></font>"},
    {&AssetUsage_t::unused,
     "<font color = magenta><h2>Note: %d Unused Assets in asset folders:</h2>\n",
     AddTrees,
     "<br></font>"},
};

CUtlVector<CUtlString> GetFolderPatterns() {
    const auto patterns = GetAssetFolderPatterns();
    return {patterns.begin(), patterns.end()};
}

} // namespace

CBufferString WriteUsageReport(const CUtlVector<IAsset*>& maps, const AssetPatterns_t& patterns,
                               const AssetUsage_t& usage) {
    CBufferString text;
    AddMapHeading(text, maps);
    text.Append("<h2>Excluded Folders and Files:</h2><h3>");
    AddLines(text, "", patterns.excluded);
    text.Append("</h3><h2>Included Folders and Files:</h2><h3>");
    AddLines(text, "", patterns.included);
    AddLines(text, "", GetFolderPatterns());
    text.Append("</h3>");
    for (const auto& section : kSections) {
        // A copy, because it gets sorted by name while usage stays as it is.
        CUtlVector<int> list = usage.*section.list;
        if (list.empty()) continue;
        std::ranges::sort(list, {}, [](int i) { return std::string_view(Entry(i).name); });
        text.AppendFormat(section.heading, list.Count());
        section.add(text, list, usage);
        text.Append(section.end);
    }
    return text;
}

// --- The exclude file list ---

// Excluded files with these flags, and without those, that something is compiled from.
static CUtlVector<CUtlString> FindShipped(const CAssetsCache& used, uint32_t with, uint32_t without) {
    CUtlVector<CUtlString> names;
    // The mask holds all the flags that matter, and the others are ignored. With 8 and without 1
    // or 4, the mask is 15 and the result must be 10: flags 10 and 26 pass, 14 (also used by a
    // map) doesn't.
    for (const CacheFile_t& entry : used.GetEntries()) {
        const IAsset* asset = g_pAssetSystem->FindAsset(entry.name.c_str());
        // A compiled file is there already, or the asset has what is needed to compile one.
        if (asset && (*asset->GetFilePath(false) || asset->GetCompileInfo()) &&
            (entry.flags & (with | without | ASSET_EXCLUDED)) == (with | ASSET_EXCLUDED))
            names.push_back(entry.name);
    }
    std::ranges::sort(names);
    return names;
}

CBufferString WriteExcludeFileList(const CUtlVector<IAsset*>& maps, const AssetPatterns_t& patterns,
                                   const AssetUsage_t& usage, const GameSettings_t& settings) {
    std::string mapNames;
    for (const IAsset* map : maps) mapNames += (mapNames.empty() ? "" : ", ") + K_UnqualifiedFileName(map->GetName());
    CBufferString text;
    // Entry names get their leading slash here, while patterns are written with a plus sign alone.
    const auto addFiles = [&](uint32_t with, uint32_t without) {
        const CUtlVector<CUtlString> names = FindShipped(*usage.used, with, without);
        text.AppendFormat(" %d files<br>", names.Count());
        AddLines(text, "+/", names);
    };

    AddMapHeading(text, maps);
    text.Append("// INITIAL EXCLUDES ///////////////////////////////////////////////////// ONCE AT BEGINNING<br>");
    text.Append(FormatHtml("/game/%s/maps/<br>", settings.gameFolder));
    AddLines(text, "", patterns.excluded);
    text.Append("<br>// INITIAL INCLUDES ///////////////////////////////////////////////////////////////<br>");
    // The asset folders come in as whole patterns, which is why both calls of addFiles leave out
    // files that lie in them.
    AddLines(text, "+", GetFolderPatterns());
    text.Append("<br>// INITIAL INCLUDES CHARACTERS AND WEAPONS ////////////////////////////////////////////");
    // Files that a map uses too are left to the part of the maps below, so none is listed twice:
    // flags 14 fail here and pass there.
    addFiles(ASSET_NEEDED_BY_GAME, ASSET_IN_ASSET_FOLDER | ASSET_USED_BY_MAP);

    text.Append(
        FormatHtml("<br>// BEGIN %s AutoGenerated data for exclude.filelist /////////////////////////////////////"
                   "<br>",
                   mapNames));
    text.Append("<br>// Bulk Includes ///////////////////////////////////////////////////////////////////////<br>");
    for (const IAsset* map : maps) {
        const std::string name = K_FileBase(map->GetName());
        // Written for each map without a look at whether these files exist.
        text.Append(FormatHtml("+/maps/%s.kpk<br>+/maps/%s.nav<br>+/maps/prefabs/%s_skybox.kpk<br>", name, name, name));
    }
    AddLines(text, "+", patterns.included);
    text.Append(FormatHtml("<br>// %s/////<br>// File Includes "
                           "///////////////////////////////////////////////////////////////////////",
                           mapNames));
    addFiles(ASSET_USED_BY_MAP, ASSET_IN_ASSET_FOLDER);
    text.Append(FormatHtml("<br>// END %s AutoGenerated data /////////////////////////////////////<br>", mapNames));
    return text;
}
