#pragma once
// What an asset operation does with its files: the dialogs fill it in, the reference handlers read it.

#include "shiftwell/copyrename.h"

#include <memory>

class CCopyRename_Base;
class CCopyRename_LoadContext;
class RenameIndex;

enum class FileOp : int32_t {
    Copy,
    Move,
    Keep,            // the file stays, and so do the references to it
    Edit,            // the file stays, and its references are rewritten
    RemapReferences, // the same for a file outside the operation that refers to one of its files
    Untouched,
    Delete,
    Replace, // references to the file are led to another one
    Unset,   // nobody has decided yet
};

// Names are relative to the content folder, paths are absolute.
struct CopyRenameFileEntry_t : CopyRenameFileBase_t {
    bool bEditOnly = false;              // only its references are rewritten: destination and source are the same
    bool bProcessed = false;             // the run has come to it
    CCopyRename_Base* handler = nullptr; // belongs to its load context
};

struct CopyRenameRequest_t : CopyRenameSettings_t {
    CUtlVector<CopyRenameFileEntry_t> entries;
    CUtlVector<std::shared_ptr<CCopyRename_LoadContext>> lateFiles; // of the entries that a run adds by itself

    // Where the reference handlers keep what lets them find an entry by its name.
    mutable std::shared_ptr<const RenameIndex> renameIndex;
};
