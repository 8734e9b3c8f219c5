/*
 * Runs the tool tallowin that lies beside the executable, parses the KV3 text it prints, and
 * indexes the result so that an asset's key leads to the lines of code that name it. The
 * manifests, the index and the reason for a failure are static and belong together: a load sets
 * them, and forgetting clears them. Lookups and warnings don't start a load themselves, so
 * GetModuleManifests has to be called before them.
 */
#include "shiftwell/runs/codereferences.h"

#include "common/html.h"
#include "copyrename/names.h"
#include "iface/application.h"
#include "iface/globals.h"
#include "iface/processutils.h"
#include "morv0/files.h"
#include "morv0/logging.h"
#include "morv0/platform.h"
#include "schemalib/serialize.h"

#include <set>

CLASS(ModuleManifest_t, void)
CLASS(CModuleManifests, void)

static std::unique_ptr<CModuleManifests> s_Manifests;                           // null until they are asked for
static std::unordered_map<std::string, CUtlVector<CUtlString>> s_PlacesByAsset; // by GetAssetNameKey
static const char* s_pToolProblem = nullptr;                                    // why nobody knows them

// What the tool prints; nothing when it can't be run.
static std::optional<CUtlString> RunTallowin() {
    const std::string tool = ToNativePath(ComposeFileName(GetFileFolder(Plat_GetExecutablePathUTF8()), "tallowin"));
    const char* game = g_pApplication ? g_pApplication->GetGameName() : "";
    CUtlString output;
    if (!g_pProcessUtils) return std::nullopt; // see ReportMissingTools
    // Only -1 counts as not run. After another exit code the text goes back as it is, and
    // LoadModuleManifests judges it by whether it finds the KV3 header.
    if (g_pProcessUtils->Run({tool, "-game_res_kv3", game}, &output) != -1) return output;
    constexpr uint32_t kRed = 0xff0000ff;
    LoggingSystem_Log({.color = kRed},
                      "CQRenameDialog - error running tallowin! \n Command line:\"%s -game_res_kv3 %s\"!\n",
                      tool.c_str(),
                      game);
    return std::nullopt;
}

static void IndexPlaces() {
    s_PlacesByAsset.clear();
    for (const ModuleManifest_t& manifest : s_Manifests->m_Manifests) {
        const CUtlString place =
            CUtlString::CreateFormatted("%s:%d", manifest.m_SourceFile.c_str(), manifest.m_nSourceLine);
        for (const CUtlString& resource : manifest.m_Resources) {
            CUtlVector<CUtlString>& places = s_PlacesByAsset[GetAssetNameKey(resource)];
            // The places of one manifest come in a row, so a look at the last one is enough: a
            // manifest for a.cpp:12 that lists an asset twice adds "a.cpp:12" once.
            if (places.empty() || places.back() != place) places.push_back(place);
        }
    }
}

void LoadModuleManifests() {
    const std::optional<CUtlString> answer = RunTallowin();
    const CUtlString output = answer.value_or("");
    const size_t begin = output.find("<!-- kv3 encoding"); // other lines may come first
    // The missing answer has to be tested first: it was turned into an empty text, which has no
    // header either and would pass for a tool that has failed.
    s_pToolProblem = !answer                ? "The tool 'tallowin' can't be run"
                     : begin == output.npos ? "The tool 'tallowin' has failed"
                                            : nullptr;
    if (!s_pToolProblem) {
        s_Manifests = std::make_unique<CModuleManifests>();
        CUtlString error;
        if (!LoadObjectFromText(*s_Manifests, std::string_view(output).substr(begin), &error)) {
            Warning("What the game's code refers to can't be read: %s\n", error.c_str());
            s_Manifests.reset();
            s_pToolProblem = "What the tool 'tallowin' says can't be read";
        }
    }
    // After a load the pointer isn't null, even when the tool failed. GetModuleManifests relies on
    // that to dereference it, and so doesn't start a failing tool again at each call.
    if (!s_Manifests) s_Manifests = std::make_unique<CModuleManifests>();

    std::set<std::pair<std::string, int>> places;
    // Of several manifests for the same file and line one stays, with its resources alone. This
    // has to happen before the index is built from them.
    std::erase_if(s_Manifests->m_Manifests, [&](const ModuleManifest_t& manifest) {
        return !places.emplace(manifest.m_SourceFile, manifest.m_nSourceLine).second;
    });
    IndexPlaces();
}

const CModuleManifests& GetModuleManifests() {
    if (!s_Manifests) LoadModuleManifests();
    return *s_Manifests;
}

// Destroys the object that GetModuleManifests handed out by reference, so no caller may still hold
// it. The next call there runs the tool again.
void ForgetModuleManifests() {
    s_Manifests.reset();
    s_PlacesByAsset.clear();
    s_pToolProblem = nullptr;
}

CUtlVector<CUtlString> FindCodeReferences(TextView assetName) {
    auto found = s_PlacesByAsset.find(GetAssetNameKey(assetName));
    return found == s_PlacesByAsset.end() ? CUtlVector<CUtlString>() : found->second;
}

int ReportCodeReferences(CBufferString& report, const char* action, TextView assetName, const char* needsFix) {
    const CUtlVector<CUtlString> places = FindCodeReferences(assetName);
    if (places.empty()) return 0;
    report.Append(FormatHtml("<br><font color = yellow>WARNING: %s %s<br>\n", action, assetName));
    if (places.size() == 1)
        report.Append(
            FormatHtml("&nbsp;&nbsp;There is one code reference that %s need to be manually fixed:<br>\n", needsFix));
    else
        report.Append(FormatHtml("&nbsp;&nbsp;There are %d code references that %s need to be manually fixed:<br>\n",
                                 places.Count(),
                                 needsFix));
    for (const CUtlString& place : places) report.Append(FormatHtml("&nbsp;&nbsp;&nbsp;&nbsp;%s<br>\n", place));
    report.Append("<br></font>\n");
    return places.Count();
}

// Null means that no problem has been found, which is also the answer before the first load.
static const char* FindMissingTool() { return g_pProcessUtils ? s_pToolProblem : "This host starts no tools"; }

bool AreCodeReferencesKnown() { return !FindMissingTool(); }

bool ReportMissingTools(CBufferString& report) {
    const char* problem = FindMissingTool();
    if (problem)
        report.Append(
            FormatHtml("<br><font color = yellow>WARNING: %s, so it isn't known whether the game's code refers to the "
                       "files.<br></font>\n",
                       problem));
    return problem != nullptr;
}
