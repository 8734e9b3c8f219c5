/*
 * Works out where the files of a copy or move go, what stands in the way, and what request carries
 * it out. The checker first gives lines their operations and destinations, those with an owner
 * after those without, and then holds them against the disk and against one another. What it finds
 * is written into the lines, whose isBlocked decides whether the operation may run. The request
 * takes over the destinations, so it has to be made from a list that has been checked. The check
 * itself makes one, too, when it must compare what two files will contain.
 */
#include "shiftwell/rename/renamecheck.h"

#include "common/contentpaths.h"
#include "copyrename/names.h"
#include "copyrename/visitor.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "shiftwell/runs/codereferences.h"
#include "shiftwell/runs/destination.h"
#include "shiftwell/runs/namesakes.h"

#include <algorithm>

namespace {

// Answers for thousands of paths with one look at each folder.
class FolderLooks {
public:
    bool IsReadOnly(const std::string& path) { return Look(path).isReadOnly; }
    // Both sides are in lower case, so a path that differs from an existing file just by its case
    // counts as there. The folder was listed when it was first asked about, and files that come
    // later aren't noticed by this checker.
    bool Exists(const std::string& path) { return Look(path).files.contains(LowerText(K_UnqualifiedFileName(path))); }

private:
    struct Folder {
        bool isReadOnly = false;
        std::unordered_set<std::string> files; // in lower case
    };

    Folder& Look(const std::string& path) {
        const std::string folder = GetFileFolder(path);
        // With the key in lower case, two spellings of a folder share one look. The reference that
        // is handed out stays good while more folders are added, since unordered_map doesn't move
        // its elements.
        auto [found, isNew] = m_Folders.try_emplace(LowerText(folder));
        if (isNew) {
            CUtlVector<CUtlString> names;
            g_pFullFileSystem->ListFolder(folder.c_str(), nullptr, &names);
            for (const CUtlString& name : names) found->second.files.insert(LowerText(name));
            found->second.isReadOnly = g_pFullFileSystem->IsFileInReadOnlySearchPath(folder.c_str());
        }
        return found->second;
    }

    std::unordered_map<std::string, Folder> m_Folders;
};

class ListChecker {
public:
    // Keeps references to the list and the rules, so it must not outlive the call that made it.
    // After a run the files at the destinations are the run's own, hence overwriting counts as
    // allowed then, whatever the rules say.
    ListChecker(RenameList& list, const RenameCheckOptions& options)
        : m_List(list), m_Rules(options.rules), m_bMayOverwrite(options.rules.bOverwrite || options.isAfterRun) {}

    // Those that take their names from others come after these.
    void Check() {
        std::vector<AssetFileToRename_t*> lines;
        // Two rounds over the list. A linked line derives its operation, name and path from its
        // owner's line, and these have to be settled by then even if the owner stands further
        // down.
        for (const bool hasOwner : {false, true})
            for (AssetFileToRename_t& line : m_List.lines)
                if ((line.ownerLine >= 0) == hasOwner && FindDestination(line)) lines.push_back(&line);
        // The new places and the moved files are gathered before the first line is judged, as
        // CheckDestination and NoteLoss also ask about lines that come later. In one loop, the
        // outcome would depend on the order of the list.
        for (const AssetFileToRename_t* line : lines) {
            m_NewPlaces.insert(LowerText(line->destinationPath));
            if (line->IsMoved()) m_Moved.insert(line->handler);
        }
        for (AssetFileToRename_t* line : lines) {
            CheckDestination(*line);
            NoteCodeReferences(*line);
            NoteCopy(*line);
            NoteLoss(*line);
            // It can't be rewritten, but the others can go on.
            if (line->handler->IsObsoleteFormat())
                Note(*line,
                     RenameProblem::Error,
                     "ERROR! File is obsolete \u201clegacy\u201d model - convert it to Modeldoc:\n",
                     line->handler->m_sFileName);
        }
    }

private:
    // False when the file goes nowhere.
    bool FindDestination(AssetFileToRename_t& line) {
        // The same list is checked again after a name or an option changes, so what the last check
        // found has to go first.
        line.problem = RenameProblem::None;
        line.isBlocked = line.isLeftover = false;
        line.message.clear();
        if (!line.Counts()) return false;

        CCopyRename_Base& file = *line.handler;
        const AssetFileToRename_t* owner = line.ownerLine < 0 ? nullptr : &m_List.lines[line.ownerLine];
        // Sets the action on the handler, and must do so before the operation is read below. An
        // owner that doesn't count or whose content is missing has no say, and the file keeps its
        // own action.
        if (owner && owner->Counts() && !owner->handler->IsContentFileMissing())
            file.m_nFileAction = GetLinkedOperation(line, *owner);
        const FileOp operation = line.GetOperation();
        // Such a file stays in its place, so its source is its destination too. An edit still
        // writes there, hence the look at the folder, while Keep and Untouched pass in a read-only
        // one as well. The false at the end keeps the line out of the later checks.
        if (operation != FileOp::Copy && operation != FileOp::Move) {
            line.destinationPath = line.sourcePath;
            if (operation != FileOp::Keep && operation != FileOp::Untouched && m_Folders.IsReadOnly(line.sourcePath))
                Block(line,
                      "ERROR! Destination File is in Read Only search path (Run with -noreadonlyassets to allow)\n",
                      line.destinationPath);
        } else if (file.IsContentFileMissing()) {
            Note(
                line, RenameProblem::Warning, "Warning! Asset content file does not exist. ", file.m_sFileName + "\n ");
            if (!line.isNameTyped) line.destinationName = "<MISSING>";
        } else {
            return ComposeDestination(line, owner);
        }
        return false;
    }

    // What happens to a file that belongs to an image.
    FileOp GetLinkedOperation(const AssetFileToRename_t& line, const AssetFileToRename_t& owner) const {
        const FileOp operation = owner.GetOperation();
        // An owner that stays in its place, or whose destination was refused, hands its operation
        // on unchanged.
        if ((operation != FileOp::Copy && operation != FileOp::Move) || owner.destinationPath.empty()) return operation;
        const CUtlString destination = line.handler->GetLinkedFileName(owner.destinationPath);
        if (K_stricmp_fast(destination, line.sourcePath) == 0) return FileOp::Keep; // it may lie in another mod
        // Answers for an image by its name whether a line of this list moves it. An image that the
        // list doesn't hold counts as staying.
        const auto isMoved = [&](const std::string& name) {
            const CCopyRename_Base* image = line.handler->m_Handlers.FindHandler(name);
            return std::ranges::any_of(m_List.lines, [&](const AssetFileToRename_t& other) {
                return other.handler == image && other.IsMoved();
            });
        };
        const bool leaves = LeavesWithImage(line.handler->m_sFileName, owner.handler->m_sFileName, isMoved);
        // If the file can't leave with its image, a Move turns into a Copy, which NoteCopy
        // explains to the user. For an image that is copied, both branches give Copy.
        return leaves ? operation : FileOp::Copy;
    }

    static void Note(AssetFileToRename_t& line, RenameProblem problem, const std::string& text,
                     const std::string& detail) {
        // The level can rise but not fall, so a warning that comes after an error leaves the line
        // an error. This relies on the more serious problems having the greater values. The text
        // is that of the latest call.
        line.problem = std::max(line.problem, problem);
        line.message = text + detail;
    }
    static void Block(AssetFileToRename_t& line, const std::string& text, const std::string& detail) {
        Note(line, RenameProblem::Error, text, detail);
        line.isBlocked = true;
    }

    CUtlString GetWantedName(const AssetFileToRename_t& line) const {
        return line.isNameTyped ? line.destinationName
                                : MakeDestinationName(m_Rules, line.handler->m_sFileName, line.generatedNamePiece);
    }

    // False when there is none.
    bool ComposeDestination(AssetFileToRename_t& line, const AssetFileToRename_t* owner) {
        const CUtlString& name = line.handler->m_sFileName;
        // The name has three sources. An image whose content is missing lends just the name it was
        // to get, and the path is then built by the rules. An owner with a destination gives both
        // name and path, and the checks below are skipped, as they were made for the owner's line.
        // Else the line has a name of its own, typed or generated.
        if (owner && owner->handler->IsContentFileMissing()) {
            // A run that was stopped has moved the image, which waits for the rest.
            line.destinationName = line.handler->GetLinkedFileName(GetWantedName(*owner));
        } else if (owner && owner->Counts() && !owner->destinationPath.empty()) {
            line.destinationName = line.handler->GetLinkedFileName(owner->destinationName.c_str());
            line.destinationPath = line.handler->GetLinkedFileName(owner->destinationPath.c_str());
            return true;
        } else {
            line.destinationName = GetWantedName(line);
        }
        if (line.isNameTyped && K_IsAbsolutePath(line.destinationName)) {
            // The path of an earlier check may still be in here. Linked lines go by whether it is
            // empty, and would follow the old one.
            line.destinationPath.clear();
            Block(line,
                  "ERROR! Cannot specify an absolute path:\n",
                  line.destinationName + "\n(Use content folder override, above, to switch to a different mod.)");
            return false;
        }
        line.destinationPath = MakeDestinationPath(m_Rules, line.destinationName, name, line.sourcePath);
        const AssetPathClass_t pathClass = ClassifyNewAssetPath(line.destinationPath);
        // The first branch that fits gives the message. An empty path has to be caught before the
        // others, since their messages print the path. A line that is blocked here isn't looked at
        // by CheckDestination.
        if (line.destinationPath.empty() && m_Rules.bOverrideContentFolder)
            Block(line,
                  "ERROR! The target content folder has to begin with c:/, the workspace:\n",
                  m_Rules.sContentFolder);
        else if (line.destinationPath.empty())
            Block(line, "ERROR! There is no content folder for this file:\n", name);
        else if (K_FileBase(line.destinationName).empty())
            Block(line, "ERROR! No file can have this name:\n", line.destinationPath);
        else if (!CanBeCalled(name, line.destinationName))
            Block(line, "ERROR! A file of this kind can't have this name:\n", line.destinationPath);
        else if (IsAssetPathError(pathClass))
            Block(line,
                  "ERROR! No file can have this name:\n",
                  line.destinationPath + "\n(" + GetAssetPathClassDescription(pathClass) + ')');
        return !line.isBlocked;
    }

    void CheckDestination(AssetFileToRename_t& line) {
        const CUtlString& path = line.destinationPath;
        const auto [first, isFirst] = m_Destinations.try_emplace(LowerText(path), &line);
        const bool isTaken = !isFirst && !ReplacesLeftover(line, first->second);
        if (line.isLeftover) return;
        const CopyRenameFileBase_t places{.sourceName = line.handler->m_sFileName,
                                          .destinationName = line.destinationName,
                                          .sourcePath = line.sourcePath,
                                          .destinationPath = path,
                                          .bMove = line.IsMoved()};
        // A file that this run is about to put somewhere counts as present, just like one on the
        // disk.
        const auto exists = [&](const std::string& other) {
            return m_Folders.Exists(other) || m_NewPlaces.contains(LowerText(other));
        };
        const NameProblem_t problem = CheckNewName(*line.handler, places, exists, m_Moved);
        // The errors stand before the warnings, because the first branch that fits ends the chain.
        // A free place and a name without problems leave the line without a note. Edited files
        // don't come here, as FindDestination answers false for them; the note about references is
        // for a line whose destination is its own source.
        if (line.IsMoved() && m_Folders.IsReadOnly(line.sourcePath))
            Block(line, "ERROR! It can only be copied, since it is in a Read Only search path:\n", line.sourcePath);
        else if (m_Folders.IsReadOnly(path))
            Block(line, "ERROR! File is in Read Only search path (Run with -noreadonlyassets to allow)\n", path);
        else if (isTaken || (!m_bMayOverwrite && m_Folders.Exists(path)))
            Block(line, "ERROR! Cannot overwrite existing file:\n", path);
        else if (problem.isError)
            Block(line, std::string("ERROR! ") + problem.text + ":\n", problem.path);
        else if (problem.text && !m_Folders.Exists(path))
            Note(line, RenameProblem::Warning, std::string("Warning! ") + problem.text + ":\n", problem.path);
        else if (!m_Folders.Exists(path))
            return;
        else if (path == line.sourcePath)
            Note(line, RenameProblem::Note, "NOTE: Will fixup references in existing file:\n", path);
        else
            Note(line, RenameProblem::Warning, "NOTE: Will overwrite existing file:\n", path);
    }

    // Once a move is stopped, old files may name new ones. Then these are listed, too, where others want to go. Nothing
    // is lost when both say the same.
    bool ReplacesLeftover(AssetFileToRename_t& line, AssetFileToRename_t*& first) {
        // Of the two lines, the one that isn't moved is the possible leftover. These references
        // are bound to the lines themselves, so they mean the same after `first` is pointed
        // elsewhere below.
        AssetFileToRename_t &left = line.IsMoved() ? *first : line, &moved = line.IsMoved() ? line : *first;
        const bool stays = K_stricmp_fast(left.sourcePath, left.destinationPath) == 0;
        // The cheap tests come first, since BecomesSame has to work out the new contents of both
        // files. If neither line is moved, the answer is false.
        if (!m_bMayOverwrite || !stays || !moved.IsMoved() || !BecomesSame(*moved.handler, *left.handler)) return false;
        // The place now belongs to the moved file, so a third line that wants it is compared with
        // that one.
        first = &moved;
        left.isLeftover = true;
        Note(left, RenameProblem::Note, "NOTE: Is there from a move that was stopped:\n", left.sourcePath);
        return true;
    }

    // Compares what the files would hold after the run, not what they hold now, as the references
    // in them may change with it. The answers are kept in the list for each pair, so the next
    // check of the same list finds them. They are dropped when the destination names differ from
    // those they were found with.
    bool BecomesSame(CCopyRename_Base& moved, CCopyRename_Base& left) {
        // Made for the first comparison and used for the rest. By then FindDestination has been
        // through the whole list, and the request needs the destinations that it set.
        if (!m_Request) {
            FixRenameIndex(m_Request.emplace(MakeRenameRequest(m_List, {})));
            CUtlVector<CUtlString> names;
            for (const CopyRenameFileEntry_t& entry : m_Request->entries) names.push_back(entry.destinationName);
            if (names != m_List.comparedNames) m_List.becomesSame.clear();
            m_List.comparedNames = std::move(names);
        }
        // A new pair starts out as false. The early return below leaves it at that, and if the
        // files lead back to the same pair, the inner call finds this answer instead of going
        // round forever.
        const auto [known, isNew] = m_List.becomesSame.try_emplace({&moved, &left});
        if (!isNew) return known->second;
        const std::optional<std::string> content = moved.GetNewContent(*m_Request);
        if (!content || content != left.GetNewContent(*m_Request)) return false;
        // What belongs to an image is replaced with it, unless it has moved already.
        return known->second = std::ranges::all_of(left.GetDirectChildren(), [&](CCopyRename_Base* file) {
                   if (!file->BelongsTo(left)) return true;
                   CCopyRename_Base* other = moved.m_Handlers.FindHandler(file->GetLinkedFileName(moved.m_sFileName));
                   return !other || other->IsContentFileMissing() || BecomesSame(*other, *file);
               });
    }

    // The row has no buttons of its own, and the image above it moves.
    void NoteCopy(AssetFileToRename_t& line) const {
        // Silent when the line already has something to say, since Note would replace that text.
        if (line.ownerLine < 0 || line.problem != RenameProblem::None || line.GetOperation() != FileOp::Copy) return;
        if (m_List.lines[line.ownerLine].GetOperation() == FileOp::Move)
            Note(line, RenameProblem::Note, "NOTE: Is copied, since others need it where it is:\n", line.sourcePath);
    }

    // Images can't be rewritten, and find what belongs to them by their own names.
    void NoteLoss(AssetFileToRename_t& line) const {
        // Lines with an owner are left out, as their operation already follows an image. If
        // several images stay behind, the message names the last of them.
        if (!line.IsRenamed() || line.ownerLine >= 0) return;
        for (const CCopyRename_Base* image : line.handler->m_Parents)
            if (line.handler->BelongsTo(*image) && !m_Moved.contains(image))
                Note(line, RenameProblem::Warning, "Warning! It will be lost for this image:\n", image->m_sFileName);
    }

    static void NoteCodeReferences(AssetFileToRename_t& line) {
        // A copy leaves the old file where the code looks for it, so only a move is of interest.
        if (line.GetOperation() != FileOp::Move) return;
        const CUtlVector<CUtlString> places = FindCodeReferences(line.handler->m_sFileName);
        if (places.size() == 1)
            Note(line, RenameProblem::Warning, "Warning: Asset is referenced in a C++ file:\n", places[0]);
        else if (!places.empty())
            Note(line,
                 RenameProblem::Warning,
                 "Warning: Asset is referenced in ",
                 std::to_string(places.size()) + " C++ files - first reference:\n" + places[0]);
    }

    RenameList& m_List;
    const CopyRenameRules_t& m_Rules;
    const bool m_bMayOverwrite;
    FolderLooks m_Folders;
    // CheckDestination needs both sets of places: this one is complete before it starts and knows
    // where later lines go, the next one tells who came to a place first.
    std::unordered_set<std::string> m_NewPlaces;                          // of all lines, in lower case
    std::unordered_map<std::string, AssetFileToRename_t*> m_Destinations; // of the lines so far, likewise
    // Filled before the lines are judged. An image that isn't in here stays and goes on looking
    // for its files by name.
    HandlerVisitSet m_Moved;
    std::optional<CopyRenameRequest_t> m_Request; // once it is needed
};

} // namespace

bool CanBeCalled(TextView oldName, TextView newName) {
    // A bitmap must keep its extension, though its case may change. For other files the extension
    // may differ, as long as both kinds share the same `create`.
    const std::string extension = GetFileExtension(oldName);
    return IsBitmapExtension(extension) ? K_stricmp_fast(extension, GetFileExtension(newName)) == 0
                                        : FindFileKind(oldName)->create == FindFileKind(newName)->create;
}

void CheckRenameList(RenameList& list, const RenameCheckOptions& options) { ListChecker(list, options).Check(); }

// Notes and warnings don't stop anything, and an empty list can run.
bool CanRun(const RenameList& list) { return std::ranges::none_of(list.lines, &AssetFileToRename_t::isBlocked); }

// --- Request ---

// An edited file is left out when nothing that it refers to changes.
static bool HasChangingChild(const CCopyRename_Base& file) {
    // Looks just one level down. A child that is itself edited counts as changing, like one that
    // is copied or moved.
    const auto changes = [](const CCopyRename_Base* child) { return child->GetFileAction() != FileOp::Keep; };
    return std::ranges::any_of(file.GetDirectChildren(), changes) ||
           std::ranges::any_of(file.GetDirectAdditionalFiles(), changes);
}

// Two images may share a text file, which has one line, and go to different places.
static void AddSharedFiles(const RenameList& list, CopyRenameRequest_t& request) {
    // Starts with the places of the entries made so far, so these have to be complete before the
    // call.
    std::unordered_set<std::string> places; // in lower case
    for (const CopyRenameFileEntry_t& entry : request.entries) places.insert(LowerText(entry.destinationPath));
    HandlerVisitSet linked; // batches say themselves where each file goes
    for (const AssetFileToRename_t& line : list.lines)
        if (line.Counts() && line.ownerLine >= 0) linked.insert(line.handler);
    for (const AssetFileToRename_t& line : list.lines) {
        const FileOp operation = line.GetOperation();
        if (!line.Counts() || !line.handler->m_bHasLinkedFiles || line.handler->IsContentFileMissing() ||
            (operation != FileOp::Copy && operation != FileOp::Move))
            continue;
        // Say images A and B are copied and share text T, whose line stands under A. In A's round
        // the place for T is already in the set, from T's own entry. In B's round the path made
        // from B's destination is new, so T gets a second entry.
        for (CCopyRename_Base* file : line.handler->GetDirectChildren()) {
            if (!linked.contains(file) || !file->BelongsTo(*line.handler) || file->IsContentFileMissing()) continue;
            CopyRenameFileEntry_t entry;
            entry.handler = file;
            entry.sourceName = file->m_sFileName;
            entry.sourcePath = file->m_sContentPath;
            entry.destinationName = NormalizeFileName(file->GetLinkedFileName(line.destinationName));
            entry.destinationPath = file->GetLinkedFileName(line.destinationPath);
            // The insert has to come last, because it changes the set: a file that would land on
            // itself must not claim the place.
            if (K_stricmp_fast(entry.sourcePath, entry.destinationPath) != 0 &&
                places.insert(LowerText(entry.destinationPath)).second)
                request.entries.push_back(std::move(entry));
        }
    }
}

CopyRenameRequest_t MakeRenameRequest(const RenameList& list, const CopyRenameSettings_t& settings) {
    CopyRenameRequest_t request;
    // Assigns just the base part of the request, which holds the settings.
    static_cast<CopyRenameSettings_t&>(request) = settings;
    for (const AssetFileToRename_t& line : list.lines) {
        const FileOp operation = line.GetOperation();
        // A leftover is skipped because the moved file takes its place. An edited file needs a
        // child that changes, or there would be nothing to rewrite in it.
        if (!line.Counts() || line.isLeftover || operation == FileOp::Keep || operation == FileOp::Untouched ||
            (operation == FileOp::Edit && !HasChangingChild(*line.handler)) || line.handler->IsContentFileMissing())
            continue;
        CopyRenameFileEntry_t entry;
        entry.handler = line.handler;
        entry.sourceName = line.handler->m_sFileName;
        entry.sourcePath = line.sourcePath;
        entry.bMove = line.IsMoved();
        // What is neither copied nor moved is rewritten where it is, so the entry gets the source
        // as its destination, whatever name the line shows.
        entry.bEditOnly = operation != FileOp::Copy && !entry.bMove;
        // The user may have typed it, and references will hold it.
        entry.destinationName =
            entry.bEditOnly ? entry.sourceName : CUtlString(NormalizeFileName(line.destinationName));
        entry.destinationPath = entry.bEditOnly ? entry.sourcePath : line.destinationPath;
        request.entries.push_back(std::move(entry));
    }
    AddSharedFiles(list, request);
    return request;
}
