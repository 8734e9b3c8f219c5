#pragma once
// Other programs save files while a move goes on, and these may name the old places again.

#include "copyrename/hostconnection.h"
#include "copyrename/request.h"

#include <functional>
#include <map>
#include <string>
#include <unordered_map>

class SavedMeanwhile : UsesHost {
public:
    explicit SavedMeanwhile(CopyRenameRequest_t& request);
    // The run itself has just written the file of this entry.
    void NoteOwn(const CopyRenameFileEntry_t& entry);
    // Hands over who was saved since the move began, and names a file that has left its place, until nobody saves any
    // more. Answers which files are still being saved after some seconds. For the end of the move, and once more after
    // the compile. The followers belong to the request from then on. There are none once the host is gone: the files of
    // another workspace are called alike, and nothing of theirs has moved.
    CUtlVector<CUtlString> ForEachFollower(const std::function<void(CCopyRename_Base*)>& follow);
    // Whether such a file was saved once more since it was handed over. Then it will come again.
    bool WasSavedAgain(const CopyRenameFileEntry_t& entry) const;

private:
    using SavedFiles = std::map<std::string, int64_t>; // their times, by name
    SavedFiles FindSavedFiles() const;
    SavedFiles WaitForWriters(SavedFiles saved, int& turns) const;
    CUtlVector<CCopyRename_Base*> FindFollowers(const SavedFiles& saved);

    CopyRenameRequest_t& m_Request;
    const std::vector<int64_t> m_TimesBefore;                           // of the dependency cache
    std::unordered_map<std::string, const CCopyRename_Base*> m_Renamed; // by their old names
    std::unordered_map<std::string, int64_t> m_KnownTimes; // by name: of what the run has written or looked at
};
