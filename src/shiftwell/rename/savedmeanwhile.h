#pragma once
// Other programs save files while a move goes on, and these may name the old places again.

#include "copyrename/request.h"

#include <string>
#include <unordered_map>

class SavedMeanwhile {
public:
    explicit SavedMeanwhile(CopyRenameRequest_t& request);
    // The run itself has just written the file of this entry.
    void NoteOwn(const CopyRenameFileEntry_t& entry);
    // Who was saved since the move began, and names a file that has left its place. For the end of the move, and
    // once more after the compile. They belong to the request from then on.
    CUtlVector<CCopyRename_Base*> FindFollowers();

private:
    CopyRenameRequest_t& m_Request;
    std::unordered_map<std::string, const CCopyRename_Base*> m_Renamed; // by their old names
    std::unordered_map<std::string, int64_t> m_OwnTimes;                // by name
};
