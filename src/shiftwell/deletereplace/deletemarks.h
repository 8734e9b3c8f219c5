#pragma once
// Which files are deleted together: what only deleted files refer to goes along, and whatever anybody else in the
// content needs stays. The marks are the files' FileOp.

#include "copyrename/handler.h"

class CCopyRename_LoadContext;

// Where a reference leads once its file has been deleted. Some files find the next one of the name in another mod.
enum class ReferenceEnd { Nowhere, RemapTarget, Namesake };

// What a delete or replace window knows of its files beside what happens to them.
struct AssetMarks_t {
    // The asset that the references to a deleted or replaced file lead to, once the user has chosen one.
    std::unordered_map<const CCopyRename_Base*, CUtlString> remapTargets;
    HandlerVisitSet autoMarked; // by MarkOrphans, and not by the user

    CUtlString GetRemapTarget(const CCopyRename_Base& handler) const { // "" for none
        const auto found = remapTargets.find(&handler);
        return found == remapTargets.end() ? CUtlString() : found->second;
    }
    bool IsRemapTarget(const CCopyRename_Base& handler) const;
    // Whether references to a deleted file will lead nowhere.
    bool BreaksReferences(const CCopyRename_Base& deleted) const;
    ReferenceEnd FindReferenceEnd(CCopyRename_Base& referrer, const CCopyRename_Base& deleted) const;
    // A model that would be left without a referrer. It is the user's to delete.
    bool IsSparedModel(const CCopyRename_Base& handler) const {
        return autoMarked.contains(&handler) && handler.GetFileAction() != FileOp::Delete;
    }
};

// The assets that the user chose.
CUtlVector<CCopyRename_Base*> GetChosenHandlers(const CCopyRename_LoadContext& context);

// Neither files of a read-only mod nor those of the core mod should change.
bool IsInReadOnlyMod(const CCopyRename_Base& handler);
bool IsInCoreMod(const CCopyRename_Base& handler);

// The files that refer to this one and aren't deleted, of the whole content. The dependency cache must be up to date.
CUtlVector<CUtlString> GetStayingReferrers(const CCopyRename_Base& handler);
// Those of them whose references will lead nowhere. There are none when another mod has a file of the name.
CUtlVector<CUtlString> GetDanglingReferrers(const CCopyRename_Base& handler);

// Marks what is left without a referrer once these files are gone, in the mods of those that referred to it. Protected
// files stay, and so do models, and pictures that the host's asset system knows to be needed.
void MarkOrphans(const CUtlVector<CCopyRename_Base*>& deletedHandlers, AssetMarks_t& marks);

// Undoes the deletion of a file, and of what it refers to.
void KeepWithChildren(CCopyRename_Base* handler, AssetMarks_t& marks);
// The same for what MarkOrphans has marked alone. The user's own marks stay.
void KeepOrphan(CCopyRename_Base* handler, AssetMarks_t& marks);
// The same for what MarkOrphans has marked and somebody else refers to by now. Answers whether there is any.
bool KeepNeededOrphans(const CCopyRename_LoadContext& context, AssetMarks_t& marks);
