/*
 * Finds files that need a picture though only the host's asset system knows of the reference, and
 * reports the pictures that stay for them. FindReferrerKnownToHost takes the host's referrers,
 * drops those known from the assets cache or the handlers, and answers the first that would miss
 * the picture. ReportSparedPictures asks it about the children that a request leaves behind.
 */
#include "shiftwell/deletereplace/sparedpictures.h"

#include "common/html.h"
#include "copyrename/assetscache.h"
#include "copyrename/handlermap.h"
#include "copyrename/names.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/deletereplace/deletemarks.h"
#include "shiftwell/runs/namesakes.h"

#include <algorithm>
#include <map>

CUtlString FindReferrerKnownToHost(const CCopyRename_Base& file, FileOp operation) {
    if (!file.IsBitmap() && !HasExtension("ktex", GetFileExtension(file.m_sFileName))) return "";
    const IAsset* asset = g_pAssetSystem->FindAsset(file.m_sFileName.c_str());
    if (!asset) return "";
    CUtlVector<IAsset*> referrers;
    asset->GetReferencersA(&referrers);
    asset->GetReferencersB(&referrers);

    // The file itself is in the set from the start, so a reference to itself never keeps it. Names
    // are compared by their keys on both sides.
    std::unordered_set<std::string> followers{GetAssetNameKey(file.m_sFileName)};
    for (const CUtlString& name : GetAssetsCache().GetReferrers(file.m_sFileName))
        followers.insert(GetAssetNameKey(name));
    for (const CCopyRename_Base* parent : file.m_Parents) followers.insert(GetAssetNameKey(parent->m_sFileName));
    const auto misses = [&](const IAsset* referrer) {
        const CUtlString name = referrer->GetName();
        if (followers.contains(GetAssetNameKey(name))) return false;
        // A material that has moved without version control leaves its compiled file.
        if (!*referrer->GetFilePath(true)) return false;
        if (operation == FileOp::Delete) return KeepsFile(name, file.m_Handlers.FindHandler(name), file, operation);
        // Scenes also name pictures, by wherever these were when they were exported. A material that moves, too, goes
        // on naming the old place.
        return HasExtension("kmat kmat_prefab", GetFileExtension(name)) && KeepsFile(name, nullptr, file, operation);
    };
    const auto found = std::ranges::find_if(referrers, misses);
    return found == referrers.end() ? "" : (*found)->GetName();
}

void ReportSparedPictures(const CopyRenameRequest_t& request, FileOp operation, CBufferString& report) {
    // An empty referrer is stored, too, as a sign that the picture has been looked up: one shared
    // by ten materials is asked about once. The last loop passes over the empty ones.
    std::map<CUtlString, CUtlString> spared; // with one who needs it
    for (const CopyRenameFileEntry_t& entry : request.entries) {
        if (!entry.bMove || entry.bEditOnly) continue;
        for (const CCopyRename_Base* child : entry.handler->GetDirectChildren()) {
            // A child with the same operation goes along, and the others named here aren't
            // candidates for it, so none of them counts as spared.
            if (child->GetFileAction() == operation || child->IsContentFileMissing() || IsInCoreMod(*child) ||
                IsInReadOnlyMod(*child) || spared.contains(child->m_sFileName))
                continue;
            spared[child->m_sFileName] = FindReferrerKnownToHost(*child, operation);
        }
    }
    for (const auto& [picture, referrer] : spared)
        if (!referrer.empty())
            report.Append(FormatHtml("&nbsp;&nbsp;%s stays, since %s refers to it.<br>\n", picture, referrer));
}
