#pragma once
// Which files are deleted together: what only deleted files refer to goes along, and whatever anybody else in the
// content needs stays. The marks are the files' FileOp.

#include "copyrename/handler.h"

class CCopyRename_LoadContext;

// The assets that the user chose.
CUtlVector<CCopyRename_Base*> GetChosenHandlers(const CCopyRename_LoadContext& context);

// Neither files of a read-only mod nor those of the core mod should change.
bool IsInReadOnlyMod(const CCopyRename_Base& handler);
bool IsInCoreMod(const CCopyRename_Base& handler);

// The files that refer to this one and aren't deleted, of the whole content. The dependency cache must be up to date.
CUtlVector<CUtlString> GetStayingReferrers(const CCopyRename_Base& handler);

// Marks what is left without a referrer once these files are gone, and sets m_bAutoMarked. Protected files stay, and so
// do models: they are the user's to delete. Both flags tell a model that was spared.
void MarkOrphans(const CUtlVector<CCopyRename_Base*>& deletedHandlers);
inline bool IsSparedModel(const CCopyRename_Base& handler) {
    return handler.m_bAutoMarked && handler.GetFileAction() != FileOp::Delete;
}

// Undoes the deletion of a file, and of what it refers to.
void KeepWithChildren(CCopyRename_Base* handler);
// The same for what MarkOrphans has marked and somebody else refers to by now. Answers whether there is any.
bool KeepNeededOrphans(const CCopyRename_LoadContext& context);
