/*
 * Builds the HTML notes on what a copy or move can't fix by itself or what the user should know
 * beforehand. Each function gathers its facts anew from the list, the assets or the cache and
 * returns a finished piece of text; they share no state. Names and paths from outside are escaped
 * before markup is added around them. Long results are cut after a fixed number of entries, with a
 * closing line for the rest.
 */
#include "shiftwell/rename/renamenotes.h"

#include "common/contentpaths.h"
#include "common/html.h"
#include "copyrename/assetscache.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "shiftwell/runs/codereferences.h"

#include <algorithm>

CUtlString DescribeBrokenReferences(CCopyRename_Base& root) {
    // The root and its children append to one string, so an empty string afterwards means that
    // none of them had anything to report.
    CUtlString problems;
    root.AppendBrokenReferences(problems);
    for (CCopyRename_Base* child : root.GetChildren()) child->AppendBrokenReferences(problems);
    if (problems.empty()) return "";
    const bool isMap = HasExtension("kmap", GetFileExtension(root.m_sFileName));
    // Escaping comes first. The other way round, the inserted line breaks would be escaped too and
    // show up as text.
    return std::string(isMap ? "<h4>NOTE: Compiled map can be out of date, in which case some of the warnings may be "
                               "invalid.</h4>"
                             : "") +
           "<h4>The following file(s) have issues with the fixup code:<br>" +
           ReplaceText(EscapeHtml(problems), "\n", "<br>");
}

CUtlString DescribeModMismatch(const CUtlVector<IAsset*>& assets) {
    constexpr int kNamed = 10;
    CUtlString text;
    int count = 0;
    for (const IAsset* asset : assets) {
        const std::string source = asset->GetFilePath(true), compiled = asset->GetFilePath(false);
        // Without both a source and a compiled file there are no two mods to compare.
        if (source.empty() || compiled.empty()) continue;
        // A source path that doesn't contain the asset's name is logged and left out, instead of
        // being reported as a mismatch.
        if (K_stristr_fast(source, asset->GetName()) == std::string::npos) {
            Msg("ZURE ERROR INFO bad path %s\n", source.c_str());
            continue;
        }
        const auto content = SplitPathAtGameOrContentFolder(source), game = SplitPathAtGameOrContentFolder(compiled);
        // The order of the tests matters: both paths must have been split before their mods are
        // read, and the count rises only for a real mismatch. It goes on rising past the limit, so
        // 13 mismatches give 10 named assets and "and 3 others".
        if (content && game && content->mod != game->mod && ++count <= kNamed)
            text += FormatHtml("<h3>%s in content %s and game %s<h3>", asset->GetName(), content->mod, game->mod);
    }
    if (count > kNamed) text += CUtlString::CreateFormatted("<h3>and %d others</h3>", count - kNamed);
    return text;
}

CUtlString DescribeMovedReferences(const RenameList& list, int referringFiles) {
    constexpr int kDescribed = 3;
    CUtlString details;
    int assets = 0;
    for (const AssetFileToRename_t& line : list.lines) {
        // Lines that don't count are skipped, and so are copies, since a copied file leaves the
        // original where the code expects it. A line that passes must have a handler, as it is
        // used below without a test.
        if (!line.Counts() || line.GetOperation() != FileOp::Move) continue;
        const CUtlVector<CUtlString> places = FindCodeReferences(line.handler->m_sFileName);
        if (places.empty()) continue;
        // The fourth asset with references only adds a closing line, and the search ends there, so
        // the remaining lines are not looked up.
        if (++assets > kDescribed) {
            details += "Additional assets have C++ references.  Run Preview for the list.";
            break;
        }
        details += "<h3><font color = yellow>Asset: " + EscapeHtml(line.handler->m_sFileName) + "<br></font>\n";
        details += places.size() == 1
                       ? "There is one code reference that will need to be manually fixed:\n"
                       : CUtlString::CreateFormatted(
                             "There are %d code references that will need to be manually fixed:\n", places.Count());
        details += "</h3><h4>";
        // The colons become blanks so that the parts of a place stand apart. This too must follow
        // the escaping, or the "&nbsp;" would be shown literally.
        for (const CUtlString& place : places)
            details +=
                "&nbsp;&nbsp;&nbsp;&nbsp;" + ReplaceText(EscapeHtml(place), ":", "&nbsp;") + "&nbsp;&nbsp;&nbsp;<br>\n";
        details += "</h4>\n";
    }

    CBufferString missing;
    // That there are no references is only claimed if ReportMissingTools has nothing to report;
    // otherwise its text stands here. Either text gives way to a count once an asset with
    // references was found.
    CUtlString text = ReportMissingTools(missing) ? CUtlString(missing) : "<h3>NO C++ manifest references found.</h3>";
    if (assets == 1) text = "<h3>1 asset has a C++ manifest reference:</h3>";
    if (assets > 1) text = CUtlString::CreateFormatted("<h3>%d assets have C++ manifest references:</h3>", assets);
    // The heading opened here is closed in the return statement, with the note on unknown files
    // inside it.
    text += details + "<h3>";
    if (referringFiles == 0)
        text += "NO additional asset references to moved assets were found.<br>";
    else if (referringFiles == 1)
        text += "1 additional asset reference to a moved asset was found:<br>"
                "It was added to the end of the Files list.<br>";
    else
        text += CUtlString::CreateFormatted("%d additional asset references to moved assets were found.<br>"
                                            "They were added to the end of the Files list.<br>",
                                            referringFiles);
    return text + DescribeUnknownFiles() + "<br>Run Preview for more details.</h3>";
}

CUtlString DescribeUnknownFiles() {
    constexpr int kNamed = 10;
    const CUtlVector<CUtlString> names = GetAssetsCache().GetUnknownFiles();
    if (names.empty()) return "";
    CUtlString text = "<font color = yellow>WARNING: Nobody knows what these files refer to, since they can't be "
                      "opened. Their references won't follow:<br>\n";
    // Stops at whichever is smaller: 4 names give 4 lines, while 12 names give 10 lines and "and 2
    // others" below.
    for (int i = 0; i < std::min(kNamed, names.Count()); ++i) text += "&nbsp;&nbsp;" + EscapeHtml(names[i]) + "<br>\n";
    if (names.Count() > kNamed)
        text += CUtlString::CreateFormatted("&nbsp;&nbsp;and %d others<br>\n", names.Count() - kNamed);
    return text + "</font>";
}

// Each mod is named once, in the order in which the list first gets to it.
CUtlString ListMods(const RenameList& list) {
    CUtlVector<int> mods;
    CUtlString names;
    for (const AssetFileToRename_t& line : list.lines) {
        const IAsset* asset = line.handler ? g_pAssetSystem->FindAsset(line.handler->m_sFileName.c_str()) : nullptr;
        int mod = -1;
        // GetModIndex fills `mod`, so it must run before the search for it. Headings, unknown
        // assets and assets without a mod are passed over.
        if (!asset || !asset->GetModIndex(&mod) || mods.HasElement(mod)) continue;
        mods.push_back(mod);
        names += (names.empty() ? "" : ", ") + std::string(g_pAssetSystem->GetModName(mod));
    }
    return names;
}
