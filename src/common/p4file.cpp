/*
 * Runs version control commands on one stored path through the global g_pP4. Where g_pP4 is null,
 * commands and yes-or-no questions answer true so that callers carry on, while status and listing
 * answer -1.
 */
#include "common/p4file.h"

#include "iface/globals.h"
#include "iface/p4.h"
#include "morv0/files.h"

CP4File::CP4File(TextView path, int depot, int changelist) : m_Path(path), m_nDepot(depot), m_nChangelist(changelist) {
    // The path of an existing file goes through its native form and back; other paths stay as
    // given.
    if (GetFileStatus(path).exists) m_Path = FromNativePath(ToNativePath(path));
}

int CP4File::GetStatus() const { return g_pP4 ? g_pP4->GetFileStatus(m_Path.Get(), m_nDepot, m_nChangelist) : -1; }

bool CP4File::Edit() const { return !g_pP4 || g_pP4->Edit(m_Path.Get(), m_nDepot, m_nChangelist); }
bool CP4File::Add() const { return !g_pP4 || g_pP4->Add(m_Path.Get(), m_nDepot, m_nChangelist); }
bool CP4File::FileAction() const { return !g_pP4 || g_pP4->FileAction(m_Path.Get(), 0, m_nDepot, m_nChangelist); }
bool CP4File::IntegrateFrom(const char* source) const { return !g_pP4 || g_pP4->Integrate(source, m_Path.Get()); }
// Asks with the caller's depot and changelist, not with the stored ones.
bool CP4File::IsKnown(int depot, int changelist) const {
    return !g_pP4 || g_pP4->IsFileKnown(m_Path.Get(), depot, changelist);
}
bool CP4File::Query(int depot, int changelist) const {
    return !g_pP4 || g_pP4->QueryFile(m_Path.Get(), depot, changelist);
}

// Appends, so the result also counts what the list held before. -1 leaves the list untouched.
int CP4File::ListFileNames(CUtlVector<CUtlString>* out, int maxRecords, bool includeScript) const {
    if (!g_pP4) return -1;
    for (const P4FileRecord_t& record : g_pP4->GetFileRecords(m_Path.Get(), 0, maxRecords, true))
        if (includeScript || K_stricmp_fast(record.name, "script") != 0) out->AddToTail(record.name);
    return out->Count();
}
