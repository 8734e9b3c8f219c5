/*
 * Turns one line of the list into a RenameLook: texts, tips, colour, icons and which controls are
 * offered. GetRenameLook builds it from scratch on every call and changes nothing in the list. A
 * heading returns early with little more than a text; a duplicate points to its original and gets
 * no controls for a destination; other lines go through SetDestination. The helpers write into the
 * same look, so the later ones can replace the tips set before them.
 */
#include "shiftwell/rename/renamelook.h"

// Untouched and RemapReferences have no case here and also give "<UNSET>"; SetDestination has
// texts of its own for them.
const char* GetOperationName(FileOp operation) {
    switch (operation) {
    case FileOp::Copy: return "Copy";
    case FileOp::Move: return "Move";
    case FileOp::Keep: return "Keep";
    case FileOp::Edit: return "Edit";
    case FileOp::Delete: return "Delete";
    default: return "<UNSET>";
    }
}

namespace {

// The first match wins. A duplicate is tested before the group number because it carries one as
// well, and would otherwise get the colour of the original. Without colorizing, only the operation
// counts: kept files are dimmer than the rest.
uint32_t GetColor(const AssetFileToRename_t& line, bool colorizeDuplicates) {
    if (colorizeDuplicates) {
        if (!line.handler) return line.depth > 0 ? RenameLook::kDuplicate : RenameLook::kHeading;
        if (line.isDuplicate) return RenameLook::kDuplicate;
        if (line.duplicateGroup > 0) return RenameLook::kOriginal;
    }
    return line.GetOperation() == FileOp::Keep ? RenameLook::kStays : RenameLook::kPlain;
}

// The icon before the name tells whether there are files below, and takes the click that shows them.
void SetIcon(RenameLook& look, const AssetFileToRename_t& line) {
    // The handler must not be null. GetRenameLook returns for headings before it comes here.
    const CCopyRename_Base& file = *line.handler;
    const size_t children = file.GetDirectChildren().size() + file.GetDirectAdditionalFiles().size();
    const bool isOnlySaved = (line.isReference && line.Counts()) || file.IsAdditionalFile();
    // A linked file shows the lock even if it is also one that is only saved.
    look.icon = line.ownerLine >= 0 ? "lock_light_sm" : isOnlySaved ? "save_sm" : "document_sm";
    if (line.isBelowFilter && children > 0) {
        const FileOp operation = line.GetOperation();
        // There is no separate flag for open or closed: a file that is kept counts as closed, and
        // with any other operation it is open.
        const bool isClosed = operation == FileOp::Keep;
        if (operation == FileOp::RemapReferences) {
            look.iconTip = "Contains references to files that are renamed above.";
            return;
        }
        if (file.m_bHasLinkedFiles)
            look.iconTip = isClosed ? "This file is implicitly linked to a text file."
                                    : "This file is implicitly linked to the following file(s).";
        else
            look.iconTip = isClosed ? "Contains sub files.  Click > to expand this file and process subfiles."
                                    : "Contains sub files.  Click v to keep this file and ignore subfiles.";
        // These keep the icon chosen above and only get the tip. A file with linked files needs at
        // least two files below it for a switch: with one it stays a plain icon, with two it
        // becomes an arrow.
        if (line.isDuplicate || (file.m_bHasLinkedFiles && children < 2)) return;
        look.isSwitch = true;
        look.icon = isClosed ? "dropdown_menu_right" : "dropdown_menu";
    } else if (line.ownerLine >= 0) {
        look.iconTip = "This file is implicitly linked to the parent file.";
    } else {
        look.iconTip = file.IsContentFileMissing() ? "Asset has no content." : "Single file, no subfiles.";
    }
}

// Operations, lock and active arrow stay at their default, which is off, so a duplicate can't be
// edited on its own line.
void SetDuplicate(RenameLook& look, const RenameList& list, const AssetFileToRename_t& line) {
    // countingLine is an index from 0, while the user sees numbers from 1: index 4 is "#5", the
    // same number that GetRenameLook puts on the original's line.
    const CUtlString tag = CUtlString::CreateFormatted("#%d", line.countingLine + 1);
    const AssetFileToRename_t& original = list.lines[line.countingLine];
    if (line.isReference) {
        look.destination = CUtlString::CreateFormatted("[Moved file reference] %s is the original.", tag.c_str());
        look.sourceTip = CUtlString::CreateFormatted(
            "This is a reference to a moved file that is being fixed.  Original is green, %s with tag [D%d]",
            tag.c_str(),
            line.duplicateGroup);
    } else {
        // The name shown is the original's destination, but the operation is the duplicate's own.
        look.destination = CUtlString::CreateFormatted("[DUPLICATE] %s [%s] %s",
                                                       tag.c_str(),
                                                       GetOperationName(line.GetOperation()),
                                                       original.destinationName.c_str());
        look.sourceTip = CUtlString::CreateFormatted(
            "Yellow is a duplicate.  Original is green, %s with tag [D%d]", tag.c_str(), line.duplicateGroup);
    }
    look.destinationTip = look.sourceTip;
}

void SetDestination(RenameLook& look, const AssetFileToRename_t& line) {
    const FileOp operation = line.GetOperation();
    const bool isLinked = line.ownerLine >= 0;
    // Set before the switch, since a kept file returns from it early and must still offer its
    // buttons to be chosen again.
    look.hasOperations = !isLinked && operation != FileOp::RemapReferences;
    switch (operation) {
    // Nothing is written for a kept file, so its destination stays empty and a problem of the line
    // isn't shown either.
    case FileOp::Keep: return;
    case FileOp::RemapReferences: look.destination = "[REMAP REFERENCES TO MOVED FILE(S)]"; break;
    case FileOp::Untouched: look.destination = "[UNMODIFIED]"; break;
    case FileOp::Edit: look.destination = "[EDIT IN PLACE]"; break;
    // Copy and Move come here, as does any operation not named above. Only these have a real
    // destination name, and so a lock, unless the file is linked and follows its owner.
    default:
        look.destination = line.destinationName;
        look.isArrowActive = true;
        look.hasLock = !isLinked;
    }
    look.destinationTip = line.destinationPath;
    if (line.problem == RenameProblem::None) return;
    // The message takes the place of the path in the tip. The row also keeps it for the box that a
    // click on the problem icon opens.
    look.message = look.destinationTip = line.message;
    look.problemIcon = line.problem == RenameProblem::Error     ? "icon_error_stop_sm"
                       : line.problem == RenameProblem::Warning ? "icon_warning_sm"
                                                                : "icon_info_sm";
}

} // namespace

// The index counts from 0 and must be within the list; the position in the text counts from 1, so
// index 0 of 12 lines reads "#1/12".
RenameLook GetRenameLook(const RenameList& list, int index, const NameFilter& filter, bool colorizeDuplicates) {
    const AssetFileToRename_t& line = list.lines[index];
    const CUtlString position = CUtlString::CreateFormatted("#%d/%d", index + 1, list.lines.Count());
    RenameLook look;
    look.color = GetColor(line, colorizeDuplicates);
    if (!line.handler) {
        look.source = line.heading + ' ' + position;
        look.hasArrow = false;
        return look;
    }

    const CCopyRename_Base& file = *line.handler;
    // An empty filter highlights nothing, rather than everything.
    const bool passesFilter = !filter.IsEmpty() && filter.Matches(file.m_sFileName);
    const CUtlString group =
        line.duplicateGroup ? CUtlString::CreateFormatted(" [D%d]", line.duplicateGroup) : CUtlString();
    look.source = file.m_sFileName + ' ' + position + group + " mod '" + file.m_sModName + '\'';
    // In a duplicate group the words are left out, but the highlight below is still set.
    if (passesFilter && !line.duplicateGroup) look.source += " [FILTER MATCH]";
    look.isHighlighted = passesFilter;
    SetIcon(look, line);
    // Only a beginning: duplicates and originals replace it with a tip that explains their colours
    // and tag.
    look.sourceTip = look.iconTip;
    if (line.isDuplicate) {
        SetDuplicate(look, list, line);
        return look;
    }
    if (line.duplicateGroup)
        look.sourceTip = CUtlString::CreateFormatted("Green is the original.  Duplicates are yellow, with tag [D%d]",
                                                     line.duplicateGroup);
    SetDestination(look, line);
    return look;
}
