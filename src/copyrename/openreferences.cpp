/*
 * Tells whether editors stand in the way of changing a file, either because they have it open or
 * because an open document names it. For the latter, Update builds a table from asset names to
 * documents. Unsaved maps are asked for their resources directly, while other documents are
 * written to text and read through a temporary load context, as if they were files. The checks add
 * to the report only when they fail.
 */
#include "copyrename/openreferences.h"

#include "common/html.h"
#include "common/opendocuments.h"
#include "copyrename/assetscache.h"
#include "copyrename/elementdocument.h"
#include "copyrename/loadcontext.h"
#include "copyrename/names.h"
#include "mapdoc/mapfilemanager.h"
#include "mapdoc/openmaps.h"
#include "morv0/kv3text.h"

#include <algorithm>
#include <set>

bool IsOpenInEditor(TextView path) { return IsElementFileOpen(path) || IsDocumentOpen(path); }

bool CheckClosed(TextView path, CBufferString& report) {
    if (!IsOpenInEditor(path)) return true;
    report.Append(
        FormatHtml("<font color=red>&nbsp;&nbsp;ERROR: The file is open in an editor. Close it and try again.<br>"
                   "&nbsp;&nbsp;%s<br></font>\n",
                   path));
    return false;
}

bool CheckOpenReferrers(TextView name, CBufferString& report) {
    const CUtlVector<COpenReferences::Referrer_t>& referrers = GetAssetsCache().GetOpenReferrers(name);
    // Maps are passed over. Only the first other document is reported, so the user may meet the
    // next one after closing it.
    const auto open = std::ranges::find(referrers, false, &COpenReferences::Referrer_t::isMap);
    if (open == referrers.end()) return true;
    report.Append(
        FormatHtml("<font color=red>&nbsp;&nbsp;ERROR: A document that is open in an editor names this file. Close "
                   "it and try again.<br>&nbsp;&nbsp;%s<br></font>\n",
                   open->name));
    return false;
}

// Also those that the game may not load: the saved map will name them.
struct MapNames final : IMapResourceReplacementTable {
    // A resource that the map uses many times is kept once.
    std::set<std::string> names;
    bool ReplaceResource(MapResourceUse_t, CResourceName& name) override {
        names.insert(name.GetName());
        return false;
    }
};

void COpenReferences::Update() {
    m_Referrers.clear();
    AddUnsavedMaps();
    AddOtherDocuments();
}

void COpenReferences::Add(TextView name, const Referrer_t& referrer) {
    // A document that names itself would otherwise block its own move.
    if (name.empty() || IsSameAssetName(name, referrer.name)) return;
    CUtlVector<Referrer_t>& referrers = m_Referrers[GetAssetNameKey(ToModRelativeName(name))];
    // All names of one document are added in a row, so a repeated one can only meet its own entry
    // at the end of the list.
    if (referrers.empty() || referrers.back().name != referrer.name) referrers.push_back(referrer);
}

void COpenReferences::AddUnsavedMaps() {
    for (const auto& [path, map] : g_pMapFileManager->GetUnsavedMaps()) {
        MapNames used;
        ProcessMapResources(*map, used);
        for (const std::string& name : used.names) Add(name, {NormalizeFileName(ToModRelativeName(path)), true});
    }
}

// They are listed as their files would be: models take over the materials of their scenes.
void COpenReferences::AddOtherDocuments() {
    CCopyRename_LoadContext context("");
    std::vector<std::pair<std::string, CUtlString>> documents; // the file, and what it is called
    VisitOpenDocuments([&](const std::string& path, KeyValues3& content) {
        const bool isModel = content.FindMember("rootNode");
        std::string text;
        // A document that can't be written as text adds nothing to the table.
        if (!SaveKV3(
                g_KV3Encoding_Text, isModel ? g_KV3Format_ModelDoc : g_KV3Format_AnimGraph, content, nullptr, &text))
            return;
        std::string file = NormalizeFileName(ToModRelativeName(path));
        const CUtlString name = path.empty() ? "a new document" : file;
        if (path.empty() || context.GetHandlers().FindUnsavedContent(file)) // two editors may have the same one open
            file = "open_document_" + std::to_string(documents.size()) + (isModel ? ".kmdl" : ".kanmgrph");
        // Handlers are made only after this visit has ended, so all unsaved texts are in place by
        // then, whatever the order of the documents.
        context.GetHandlers().SetUnsavedContent(file, std::move(text));
        documents.emplace_back(file, name);
    });
    // Only the names in the documents count here, so the files behind them are not opened in turn.
    context.GetHandlers().SetOpenRule([](const std::string&) { return false; });
    size_t begun = 0;
    // Hands out one document at a time; null says that none are left.
    const auto next = [&]() -> CCopyRename_Base* {
        if (begun == documents.size()) return nullptr;
        return context.GetHandlers().GetOrCreateHandler(documents[begun++].first).handler;
    };
    if (!documents.empty()) context.LoadFiles(next, [] {});
    for (const auto& [file, name] : documents) {
        const CCopyRename_Base& document = *context.FindHandler(file);
        for (const CCopyRename_Base* child : document.GetDirectChildren()) Add(child->m_sFileName, {name, false});
        for (const CCopyRename_Base* child : document.GetDirectAdditionalFiles())
            Add(child->m_sFileName, {name, false});
    }
}

const CUtlVector<COpenReferences::Referrer_t>& COpenReferences::GetReferrers(TextView name) const {
    // The result is a reference, so an unknown name needs an empty list that outlives the call.
    // Entries are stored under names relative to the mod, and the name asked for has to be of that
    // form, too. A list from the table holds only until the next Update.
    static const CUtlVector<Referrer_t> none;
    const auto found = m_Referrers.find(GetAssetNameKey(name));
    return found == m_Referrers.end() ? none : found->second;
}
