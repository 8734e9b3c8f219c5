#pragma once
// Version control.
//
// A file that the depot knows is read-only on disk until it is opened for edit. What is opened lands in the selected
// changelist; nothing is submitted from here. There may be no version control at all: test the global, then
// IsAvailable.
//
// `depot` 0 is the workspace's own depot. `changelist` -1 is the selected one; others go by their number.

#include "morv0/strings.h"
#include "morv0/vector.h"

// What the caller has to do before it writes a file.
enum P4FileStatus_t : int {
    P4_STATUS_UNKNOWN = 0, // write it, then add it
    P4_STATUS_OPENED = 1,  // nothing
    P4_STATUS_CLOSED = 2,  // open it for edit
};

enum P4FileState_t : int {
    P4_STATE_CLOSED = 0,
    P4_STATE_NOT_IN_DEPOT = 1,
    P4_STATE_EDIT = 2,
    P4_STATE_ADD = 3,
    P4_STATE_BRANCH = 4, // added as a copy of another file, with its history
    P4_STATE_INTEGRATE = 5,
    P4_STATE_DELETE = 6,
};

struct P4FileRecord_t {
    CUtlString name; // without folders
    P4FileState_t state;
};

class IP4 {
public:
    static constexpr const char* VERSION = "KP4003";

    virtual bool IsAvailable() = 0;
    // The files that the depot knows in a folder, and with `folders` its folders. Valid until the next call.
    virtual const CUtlVector<P4FileRecord_t>& GetFileRecords(const char* folder, int depot = 0, int maxRecords = -1,
                                                             bool folders = true) = 0;

    virtual bool Add(const char* path, int depot = 0, int changelist = -1) = 0;
    virtual bool Edit(const char* path, int depot = 0, int changelist = -1) = 0;
    virtual P4FileStatus_t GetFileStatus(const char* path, int depot = 0, int changelist = -1) = 0;
    // Opens the file for delete, or ends its add. It disappears from disk unless it holds work that only the disk has:
    // that is for the caller to recycle. True also when it is opened for delete already.
    virtual bool Delete(const char* path) = 0;
    // Undoes what the file is opened for and brings back the depot's own version. An added file stays on disk, a
    // branched one disappears.
    virtual bool Revert(const char* path) = 0;
    // The changelist of this description takes what follows; null or "" is the default one.
    virtual void SetChangelistDescription(const char* description) = 0;
    // Whether the file is opened for something.
    virtual bool QueryFile(const char* path, int depot = 0, int changelist = -1) = 0;
    // Whether the depot knows the file, be it only as opened for add.
    virtual bool IsFileKnown(const char* path, int depot = 0, int changelist = -1) = 0;
    virtual P4FileState_t GetFileState(const char* path) = 0;
    // Action 0 opens a file for what its status asks for: edit or add.
    virtual bool FileAction(const char* path, int action = 0, int depot = 0, int changelist = -1) = 0;
    // Takes the depot's version of `source` over `destination`, which the depot knows too.
    virtual bool Integrate(const char* source, const char* destination) = 0;
    // Makes `destination`, new to the depot, as a copy of the depot's version of `source`.
    virtual bool BranchCopy(const char* source, const char* destination) = 0;

protected:
    ~IP4() = default;
};
