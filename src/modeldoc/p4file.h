#pragma once
// One file in version control, for code that writes it. Without version control everything succeeds.

#include "morv0/strings.h"
#include "morv0/text.h"
#include "morv0/vector.h"

class CP4File {
public:
    // The arguments after the path are those of the host's interface, see iface/p4.h.
    explicit CP4File(TextView path, int depot = 0, int changelist = -1);

    const CUtlString& GetPath() const { return m_Path; } // as it is spelled on disk, when the file exists

    int GetStatus() const; // a P4FileStatus_t, or -1 without version control
    bool Edit() const;
    bool Add() const;
    bool FileAction() const; // what the status asks for
    bool IntegrateFrom(const char* source) const;
    bool IsKnown(int depot = 0, int changelist = -1) const;
    bool Query(int depot = 0, int changelist = -1) const;

    // Appends the names of the files that the depot knows in this folder and returns how many `out` then has; -1
    // without version control. What is named "script" is left out without `includeScript`.
    int ListFileNames(CUtlVector<CUtlString>* out, int maxRecords = -1, bool includeScript = false) const;

private:
    CUtlString m_Path;
    int m_nDepot;
    int m_nChangelist;
};
