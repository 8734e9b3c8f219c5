#pragma once
// What asset operations do to files on disk, through version control or without it.
//
// Each function obeys the settings: a preview changes nothing, and reports what would be done. Each adds its lines to
// the report. One that answers false has failed, and an ERROR line says why.

#include "shiftwell/copyrename.h"

#include <span>

// Whether version control is there and works: what bUsePerforce of the settings may ask for.
bool IsPerforceAvailable();
bool IsFileInPerforce(const char* path);

// Copies or moves sourcePath to destinationPath. Where both are one file, it is opened for writing instead.
bool ExecuteFileCopyOrMove(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file,
                           CBufferString* report);
// Opens sourcePath for writing.
bool EditFileInPlace(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report);

// Removes the source file, and what was compiled from it. The changelist of the description takes both.
bool DeleteContentFile(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report,
                       const char* changelistDescription);
// Removes only what was compiled. Without a description the changelist stays as it is.
void DeleteGameFile(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report,
                    const char* changelistDescription);

// Whether an operation can be carried out, as far as the disk tells. Ask before the first change. Only the lines of one
// that can't are added to the report.
using FileOperation_t = bool (*)(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file,
                                 CBufferString* report);
bool CheckFileOperation(FileOperation_t operation, const CopyRenameSettings_t& settings,
                        const CopyRenameFileBase_t& file, CBufferString* report);

// The files, by their place in the list, that would destroy content of others: their destination is also that of an
// earlier file, or holds one that is still to be copied or moved. Ask before the first change.
CUtlVector<int> FindDestinationConflicts(std::span<const CopyRenameFileBase_t* const> files);
void ReportExistingDestination(const CopyRenameFileBase_t& file, CBufferString* report);
