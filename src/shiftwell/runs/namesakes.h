#pragma once
// Files of several mods may have the same name. References lead to that of the mod which is searched first.

#include "copyrename/handler.h"

#include <functional>
#include <string>

// What is wrong with the new name of a file: once a run is over, the name has to lead to its new place.
struct NameProblem_t {
    const char* text = nullptr; // null when all is well
    bool isError = false;       // else it is a warning
    std::string path;           // what the text speaks of
};
// `exists` answers whether there is a file with this path then. `gone` are the files whose references don't count,
// since they leave the mods, too.
using PathExistsFn = std::function<bool(const std::string& path)>;
NameProblem_t CheckNewName(const CCopyRename_Base& file, const CopyRenameFileBase_t& places, const PathExistsFn& exists,
                           const HandlerVisitSet& gone);
// Whether no name leads to the new place of a file, since that is no folder of a mod.
bool LeavesMods(const CopyRenameFileBase_t& places);

// Whether another mod has a file of this name, which is found once this one has gone.
bool HasNamesake(const CCopyRename_Base& file);
// The same for a hidden file of another mod than this one's, which names it: it means that one as well.
bool FindsNamesake(const CUtlString& referrerName, const CCopyRename_Base& file);

// The files that refer to one that leaves its place, as far as they need it. Hidden ones, and those that can't be
// changed, find the next file of its name when there is one.
CUtlVector<CCopyRename_Base*> GetFollowers(const CCopyRename_Base& file);
CUtlVector<CCopyRename_Base*> GetFollowers(const CCopyRename_Base& file, CUtlVector<CCopyRename_Base*> referrers);

// Whether a file has to stay because this one refers to it. It only goes along when all who refer to it go, with this
// operation, and lie in its own mod. `referrer` is null when that isn't loaded.
bool KeepsFile(const CUtlString& referrerName, const CCopyRename_Base* referrer, const CCopyRename_Base& file,
               FileOp operation);

// Whether a mip image, a text file or the like leaves its place with the image that it belongs to. Otherwise it is
// copied to where the image goes: it lies in another mod, or an image of another format stays, which has it too.
bool LeavesWithImage(TextView name, TextView imageName, const std::function<bool(const std::string& name)>& isMoved);
