#pragma once
// What asset operations do to files on disk, through version control or without it.
//
// Each function obeys the settings: a preview changes nothing, and reports what would be done. Each adds its lines to
// the report. One that answers false has failed, and an ERROR line says why.

#include "shiftwell/copyrename.h"

#include <optional>
#include <span>
#include <string>

// Whether version control is there and answers.
bool IsPerforceAvailable();

// Copies sourcePath to destinationPath. Where both are one file, it is opened for writing instead.
bool CopyContentFile(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report);
// The same in a preview, where another file still holds a place that it will have left by then.
bool CopyToLeftPlace(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report);
// Opens sourcePath for writing.
bool EditFileInPlace(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report);

// What is known of a file before it is moved.
struct MovedFile_t {
    CUtlString gameFile;    // what was compiled from it; the asset system may answer with the new one afterwards
    int64_t sourceTime = 0; // when it was last changed
    std::optional<std::string> original; // what it said, when the run itself has changed it since
};
MovedFile_t ExamineMovedFile(const CopyRenameFileBase_t& file);
// Opens the source of a move for writing, and keeps what it says in `before`.
bool BeginChangingOriginal(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, MovedFile_t& before,
                           CBufferString* report);
// Ends a move: removes sourcePath, and with version control also what was compiled from it. A file that both paths lead
// to stays, and so does one that somebody else has saved since it was examined. The trash gets the original.
bool RemoveMovedFile(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, const MovedFile_t& before,
                     CBufferString* report);
// Removes the source file, and what was compiled from it. The changelist of the description takes both.
bool DeleteContentFile(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report,
                       const char* changelistDescription);

// Whether the user may write what the run writes, and whether a moved or deleted file can go to the trash, which it
// does unless version control has all of it. Ask before the first change.
bool CheckDisk(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file, CBufferString* report);
// Whether an operation can be carried out, as far as the disk tells. Ask before the first change. Only the lines of one
// that can't are added to the report.
using FileOperation_t = bool (*)(const CopyRenameSettings_t& settings, const CopyRenameFileBase_t& file,
                                 CBufferString* report);
bool CheckFileOperation(FileOperation_t operation, const CopyRenameSettings_t& settings,
                        const CopyRenameFileBase_t& file, CBufferString* report);

// Why a file of a run can't go to its destination.
enum class DestinationConflict : uint8_t {
    None,
    Taken,        // an earlier file goes there
    StillNeeded,  // it holds a file that is still to be copied or moved
    LeftAtTheEnd, // it holds an earlier file, which only leaves it when the run is over
};
const char* DescribeConflict(DestinationConflict conflict);
// One for each file. Ask before the first change.
std::vector<DestinationConflict> FindDestinationConflicts(std::span<const CopyRenameFileBase_t* const> files);
