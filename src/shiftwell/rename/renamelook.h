#pragma once
// What a line of the file list says and shows.

#include "shiftwell/rename/renamelist.h"

struct RenameLook {
    static constexpr uint32_t kPlain = 0xdcdcdc, kStays = 0xa0a0a0, kDuplicate = 0xffff00, kOriginal = 0x00ff00,
                              kHeading = 0x00ffff;
    uint32_t color = kPlain;
    bool isHighlighted = false; // the filter matches

    // An empty field is not shown, nor is an icon without a name. Icons lie in tools/images/common.
    CUtlString source, sourceTip;
    CUtlString destination, destinationTip;
    const char* icon = nullptr; // before the source: its kind, or the switch for the files below it
    const char* problemIcon = nullptr;
    CUtlString iconTip, message;

    bool isSwitch = false;      // a click on the icon shows or hides the files below
    bool hasOperations = false; // the user can choose one
    bool hasLock = false;       // the user can type a name
    bool isArrowActive = false; // the file goes somewhere
    bool hasArrow = true;
};

RenameLook GetRenameLook(const RenameList& list, int line, const NameFilter& filter, bool colorizeDuplicates);

// "Copy", "Move", "Keep", "Edit", "Delete" or "<UNSET>".
const char* GetOperationName(FileOp operation);
