#include "copyrename/openreferences.h"

#include "common/opendocuments.h"
#include "copyrename/assetscache.h"
#include "copyrename/elementdocument.h"
#include "copyrename/kv3walk.h"
#include "copyrename/names.h"
#include "mapdoc/openmaps.h"

#include <algorithm>

bool IsOpenInEditor(TextView path) { return IsElementFileOpen(path) || IsDocumentOpen(path); }

bool CheckClosed(TextView path, CBufferString& report) {
    if (!IsOpenInEditor(path)) return true;
    report.AppendFormat("<font color=red>&nbsp;&nbsp;ERROR: The file is open in an editor. Close it and try again.<br>"
                        "&nbsp;&nbsp;%s<br></font>\n",
                        std::string(path).c_str());
    return false;
}

bool CheckOpenReferrers(TextView name, CBufferString& report) {
    const CUtlVector<COpenReferences::Referrer_t>& referrers = GetAssetsCache().GetOpenReferrers(name);
    const auto open = std::ranges::find(referrers, false, &COpenReferences::Referrer_t::isMap);
    if (open == referrers.end()) return true;
    report.AppendFormat(
        "<font color=red>&nbsp;&nbsp;ERROR: A document that is open in an editor names this file. Close "
        "it and try again.<br>&nbsp;&nbsp;%s<br></font>\n",
        open->name.c_str());
    return false;
}

void COpenReferences::Update() {
    m_Referrers.clear();
    const auto add = [&](TextView name, const Referrer_t& referrer) {
        if (IsSameAssetName(name, referrer.name)) return;
        CUtlVector<Referrer_t>& referrers = m_Referrers[GetAssetNameKey(ToModRelativeName(name))];
        if (referrers.empty() || referrers.back().name != referrer.name) referrers.push_back(referrer);
    };
    VisitUnsavedMaps([&](const char* path, CMapRootElement& map) {
        CMapResourceRegistrationTable table;
        ProcessMapResources(map, table);
        for (const auto& resource : table.GetResources())
            add(resource.name.GetName(), {NormalizeFileName(ToModRelativeName(path)), true});
    });
    VisitOpenDocuments([&](const std::string& path, KeyValues3& content) {
        const Referrer_t referrer{path.empty() ? "a new document" : NormalizeFileName(ToModRelativeName(path)), false};
        VisitKV3Strings(content, [&](KeyValues3& text, const char*) {
            if (const std::string name = text.GetString(); !GetFileExtension(name).empty()) add(name, referrer);
        });
    });
}

const CUtlVector<COpenReferences::Referrer_t>& COpenReferences::GetReferrers(TextView name) const {
    static const CUtlVector<Referrer_t> none;
    const auto found = m_Referrers.find(GetAssetNameKey(name));
    return found == m_Referrers.end() ? none : found->second;
}
