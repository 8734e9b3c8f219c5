#pragma once
// Copying or moving assets, without a window: what to do, and what came of it.

#include "morv0/strings.h"
#include "morv0/vector.h"

#include <cstdint>

// How a new name is made from an old one. The parts apply in this order, each to the result of the one before.
struct CopyRenameRules_t {
    bool bReplace = false; // every sReplaceFrom becomes sReplaceTo, whatever its letter case
    CUtlString sReplaceFrom{};
    CUtlString sReplaceTo{};
    bool bDestinationFolder = false; // the file moves to this folder, without the folders it was in
    CUtlString sDestinationFolder{};
    bool bGenerateNames = false; // the file is called sBaseName, plus a suffix that tells several apart
    CUtlString sBaseName{};
    bool bOverrideContentFolder = false; // the copy lands below this folder instead of the source's own mod
    CUtlString sContentFolder{};
    bool bOverwrite = false;
};

// One file. Names are relative to the content folder, paths are absolute.
struct CopyRenameFileBase_t {
    int64_t nReserved = 0;
    CUtlString sourceName;
    CUtlString destinationName;
    CUtlString sourcePath;
    CUtlString destinationPath;
    bool bMove = false;
};

// What holds for all files of an operation.
struct CopyRenameSettings_t {
    bool bExecute = false;  // false: a preview, which reports and changes nothing
    bool bListOnly = false; // references are only listed. For the library's own requests; hosts leave it false
    bool bOverwrite = false;
    bool bUsePerforce = false;
    bool bCompile = false;
    bool bFixupOnly = false; // references follow what has moved already. Likewise, hosts leave it false
    CUtlString changelistDescription;
    CUtlString overrideContentFolder;
};

struct CopyRenameBatch_t : CopyRenameSettings_t {
    CUtlVector<CopyRenameFileBase_t> entries;
};

struct CopyRenameResult_t {
    bool bSuccess = false;
    int32_t nFixedUp = 0;            // files whose references were rewritten, or would be
    CBufferString* report = nullptr; // HTML lines are appended; the caller owns it. Null: nobody reads them
};
