/*
 * Passes requests about one file to version control, under the spelling that the path has on disk.
 * The constructor settles the path once and the other methods use it as it is. When g_pP4 is null,
 * the yes-or-no requests report success and the others return -1.
 */
#include "modeldoc/p4file.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/p4.h"

// Folders are listed with a '/' behind their names.
static CUtlString SpellAsOnDisk(TextView path) {
    // Looks up each part in the folder spelled so far: "game/MODELS" becomes "game/models" if
    // "game/" lists "models/". The first part has no folder above it and keeps the caller's
    // spelling, as does a part that isn't listed.
    std::string spelled;
    for (const CUtlString& part : K_SplitString(path, "/\\")) {
        CUtlVector<CUtlString> names;
        if (!spelled.empty()) g_pFullFileSystem->ListFolder(spelled.c_str(), nullptr, &names);
        const std::string folder = part + '/';
        const auto isSpelling = [&](const CUtlString& name) {
            return !K_stricmp_fast(name, part) || !K_stricmp_fast(name, folder);
        };
        const auto found = std::ranges::find_if(names, isSpelling);
        // An exact match goes before one that differs in case, as a disk may hold both.
        const bool isExact = names.HasElement(part) || names.HasElement(folder);
        spelled += isExact || found == names.end() ? folder : *found;
        if (!spelled.ends_with('/')) spelled += '/';
    }
    // Each round leaves a '/' at the end, also behind a file name. The path needs at least one
    // part.
    spelled.pop_back();
    return spelled;
}

CP4File::CP4File(TextView path, int depot, int changelist) : m_Path(path), m_nDepot(depot), m_nChangelist(changelist) {
    if (g_pFullFileSystem && g_pFullFileSystem->FileExists(m_Path.c_str())) m_Path = SpellAsOnDisk(path);
}

int CP4File::GetStatus() const { return g_pP4 ? g_pP4->GetFileStatus(m_Path.Get(), m_nDepot, m_nChangelist) : -1; }

bool CP4File::Edit() const { return !g_pP4 || g_pP4->Edit(m_Path.Get(), m_nDepot, m_nChangelist); }
bool CP4File::Add() const { return !g_pP4 || g_pP4->Add(m_Path.Get(), m_nDepot, m_nChangelist); }
bool CP4File::FileAction() const { return !g_pP4 || g_pP4->FileAction(m_Path.Get(), 0, m_nDepot, m_nChangelist); }
bool CP4File::IntegrateFrom(const char* source) const { return !g_pP4 || g_pP4->Integrate(source, m_Path.Get()); }
// Depot and changelist come from the call here, not from the constructor.
bool CP4File::IsKnown(int depot, int changelist) const {
    return !g_pP4 || g_pP4->IsFileKnown(m_Path.Get(), depot, changelist);
}
bool CP4File::Query(int depot, int changelist) const {
    return !g_pP4 || g_pP4->QueryFile(m_Path.Get(), depot, changelist);
}

int CP4File::ListFileNames(CUtlVector<CUtlString>* out, int maxRecords, bool includeScript) const {
    if (!g_pP4) return -1;
    // The filter runs after the limit, so fewer than maxRecords names may be added.
    for (const P4FileRecord_t& record : g_pP4->GetFileRecords(m_Path.Get(), 0, maxRecords, true))
        if (includeScript || K_stricmp_fast(record.name, "script") != 0) out->AddToTail(record.name);
    return out->Count();
}
