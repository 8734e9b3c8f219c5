/*
 * Decides which parameters count and which hulls a mesh is generated for. Both hull loaders read
 * their data files through LoadRecords into a CKDataFileManager and report by their result whether
 * the source was there. ResolveAgentHulls relies on that to go on to the next source.
 */
#include "navmesh/genparams.h"

#include "iface/globals.h"
#include "navmesh/kdatafilemanager.h"

CLASS(CNavGenHullParams, void, .name = "CNavHullKData")

struct CNavHullPresetKData {
    FIELDS(CNavHullPresetKData)
    FIELD(CUtlVector<CUtlString>, m_vecNavHulls)
    END_FIELDS
};
CLASS(CNavHullPresetKData, void)

const CNavGenParams g_DefaultNavGenParams;

const CNavGenParams& GetEffectiveGenParams(const CNavGenParams& params) {
    // A preset's name is enough to make the parameters themselves count, even while they ask for
    // the defaults.
    return params.m_bUseProjectDefaults && params.m_sAgentHullPreset.IsEmpty() ? g_DefaultNavGenParams : params;
}

template <class T> static bool LoadRecords(TextView path, CKDataFileManager<T>& records) {
    if (!g_pResourceSystem) return false;
    ResourceBinding_t* resource = g_pResourceSystem->FindOrLoadResource(std::string(path).c_str(), "NavMesh");
    if (resource) records.AddResource(resource);
    // Tells whether the file was there, not whether it holds any records.
    return !records.GetResources().empty();
}

bool LoadHullsFromPreset(CNavGenParams& params, TextView presetName) {
    CKDataFileManager<CNavGenHullParams> hulls;
    CKDataFileManager<CNavHullPresetKData> presets;
    if (!LoadRecords("scripts/nav_hulls.kdata", hulls) || !LoadRecords("scripts/nav_hulls_presets.kdata", presets))
        return false;
    const CNavHullPresetKData* preset = presets.Find(presetName);
    // Returns before the list is cleared, so a missing or empty preset leaves the hulls as they
    // were.
    if (!preset || preset->m_vecNavHulls.IsEmpty()) return false;
    params.m_vecHulls.clear();
    // Keeps the order of the preset; a name listed twice gives its hull twice.
    for (const CUtlString& name : preset->m_vecNavHulls)
        if (const CNavGenHullParams* hull = hulls.Find(name)) params.m_vecHulls.push_back(*hull);
    return true;
}

bool LoadHullsFromKDataFile(CNavGenParams& params, TextView path) {
    CKDataFileManager<CNavGenHullParams> hulls;
    const bool isLoaded = LoadRecords(path, hulls);
    // Assigned even when the file is missing, which leaves the parameters without hulls.
    params.m_vecHulls = hulls.GetRecords();
    return isLoaded;
}

void ResolveAgentHulls(CNavGenParams& params, TextView presetName, TextView overridePath,
                       const CUtlVector<CNavGenHullParams>& hulls) {
    const CUtlVector<CNavGenHullParams> given = hulls; // which may be those of the parameters
    params.m_sAgentHullPreset = presetName;
    params.m_sAgentHullsKDataOverride = overridePath;
    // When this fails it has already emptied the parameters' hulls. If the caller passed that very
    // list, only the copy above still holds it for the last step.
    if (!params.m_bUseProjectDefaults && !overridePath.empty() && LoadHullsFromKDataFile(params, overridePath)) return;
    if (!presetName.empty() && LoadHullsFromPreset(params, presetName)) return;
    params.m_vecHulls = params.m_bUseProjectDefaults ? g_DefaultNavGenParams.m_vecHulls : given;
}
