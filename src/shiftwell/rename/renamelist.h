#pragma once
// The files of a copy or a move, as its window lists them: the chosen ones, below each what it refers to, and at the
// end the files outside the operation that refer to renamed ones.
//
// A file that several others refer to has a line below each of them. One of these lines counts: the least deep, and of
// several the first. The others are duplicates, which only show where else the file is needed.

#include "copyrename/loadcontext.h"
#include "shiftwell/widgets/namefilter.h"

#include <map>

enum class RenameProblem : uint8_t { None, Note, Warning, Error };

struct AssetFileToRename_t {
    CCopyRename_Base* handler = nullptr; // null on headings
    CUtlString heading;
    int depth = 0; // 0: a chosen file

    int countingLine = 0;   // of the same file; the line itself unless it is a duplicate
    int duplicateGroup = 0; // the same for all lines of a file that has several; 0 when it has one
    int ownerLine = -1;     // the line of the file that this one belongs to and takes its name from; -1: none
    bool isDuplicate = false;
    bool isReference = false;   // below the heading of the files outside the operation
    bool isBelowFilter = false; // the file, or one that it leads to, passes the filter

    CUtlString generatedNamePiece; // tells files of a kind apart when all get the same base name
    CUtlString sourcePath;
    CUtlString destinationName, destinationPath;
    // A move that was stopped has put the file there. The file of another line replaces it, and will say the same.
    bool isLeftover = false;
    bool isNameTyped = false; // the user typed the destination's name, and no rule changes it

    RenameProblem problem = RenameProblem::None;
    bool isBlocked = false; // nothing can begin before the user has mended this
    CUtlString message;     // on the problem

    // Whether the operation does something about the file here.
    bool Counts() const { return handler && !isDuplicate; }
    FileOp GetOperation() const { return handler ? handler->GetFileAction() : FileOp::Keep; }
    // Whether the file leaves its place.
    bool IsMoved() const;
    // Whether it also gets another name there, which those who refer to it must follow.
    bool IsRenamed() const;
};

struct RenameList {
    CUtlVector<AssetFileToRename_t> lines;
    CUtlString commonName; // what the names of the chosen files begin with
    // What was to happen to the files that the filter has changed. Every new filter begins with that again.
    std::unordered_map<CCopyRename_Base*, FileOp> unfiltered;
    std::unordered_map<const CCopyRename_Base*, CUtlString> typedNames; // also of files that the filter hides
    // Whether the first file becomes what the second one is already: files are only read once for that, until others
    // get new names.
    std::map<std::pair<const CCopyRename_Base*, const CCopyRename_Base*>, bool> becomesSame;
    CUtlVector<CUtlString> comparedNames;
    std::unique_ptr<CCopyRename_LoadContext> referringFiles; // holds the handlers below the heading
};

struct RenameListOptions {
    const NameFilter& filter;
    bool isFilterNew = false; // while it stands, files that pass take part, and those above them don't
    bool collapseDuplicates = false;
};

// Lists the files below the root of a load context. What the user has typed, and what the filter has changed, is taken
// over from the list before.
RenameList ListFilesToRename(CCopyRename_Base& root, const RenameListOptions& options, const RenameList& before);

// Adds the files outside the operation that refer to renamed ones, as far as they are loaded, and answers how many
// there are. The destinations must be known.
int AddReferringFiles(RenameList& list);

// All files that a file leads to, itself first, each once.
std::vector<CCopyRename_Base*> CollectFiles(CCopyRename_Base& root);
// Those of them that pass the filter or lead to one that does.
HandlerVisitSet FindFilesBelowFilter(CCopyRename_Base& root, const NameFilter& filter);

// "_color" for "textures/rock_color.tga"; "" without such an end.
std::string GetNameSuffix(TextView fileName);
