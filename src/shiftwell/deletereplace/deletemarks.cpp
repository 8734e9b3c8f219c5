/*
 * Works out which files go along with a deletion and which have to stay. GetReferrers gathers the
 * names of what uses a file, and Keeps judges each of them. MarkOrphans spreads the deletion from
 * the chosen files down to children that no referrer keeps, and Keep follows the same links to
 * take it back. KeepNeededOrphans repeats the judgement before a run. Cache and parent links must
 * be up to date by then, since a missed referrer could cost a file that is still needed.
 */
#include "shiftwell/deletereplace/deletemarks.h"

#include "copyrename/assetscache.h"
#include "copyrename/handlermap.h"
#include "copyrename/loadcontext.h"
#include "copyrename/names.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "shiftwell/deletereplace/sparedpictures.h"
#include "shiftwell/runs/namesakes.h"

#include <algorithm>
#include <deque>

bool AssetMarks_t::IsRemapTarget(const CCopyRename_Base& handler) const {
    // Compared by name, because a remap target is stored as a name and need not be among the
    // loaded files.
    return std::ranges::any_of(remapTargets,
                               [&](const auto& remap) { return IsSameAssetName(remap.second, handler.m_sFileName); });
}

bool AssetMarks_t::BreaksReferences(const CCopyRename_Base& deleted) const {
    return GetRemapTarget(deleted).empty() && !HasNamesake(deleted);
}

ReferenceEnd AssetMarks_t::FindReferenceEnd(CCopyRename_Base& referrer, const CCopyRename_Base& deleted) const {
    if (BreaksReferences(deleted)) return ReferenceEnd::Nowhere;
    // Here the deleted file has a remap target, a namesake or both. The target counts if this very
    // referrer is among the followers; otherwise the answer is Namesake.
    const bool isRemapped = !GetRemapTarget(deleted).empty() && !GetFollowers(deleted, {&referrer}).empty();
    return isRemapped ? ReferenceEnd::RemapTarget : ReferenceEnd::Namesake;
}

CUtlVector<CCopyRename_Base*> GetChosenHandlers(const CCopyRename_LoadContext& context) {
    CCopyRename_Base* root = context.GetRootHandler();
    if (!root) return {};
    // A single chosen file is the root itself, while several hang below a placeholder. Callers get
    // a plain list in both cases, and an empty one when there is no root.
    return root->IsPlaceholder() ? root->GetDirectChildren() : CUtlVector<CCopyRename_Base*>{root};
}

bool IsInReadOnlyMod(const CCopyRename_Base& handler) {
    return g_pFullFileSystem->IsFileInReadOnlySearchPath(handler.m_sContentPath.c_str());
}

bool IsInCoreMod(const CCopyRename_Base& handler) { return K_stricmp_fast(handler.m_sModName, "core") == 0; }

// --- Who refers to a file ---

// The cache knows the whole content. The loaded files may have more to say, where they were just changed.
static CUtlOrderedSet<CUtlString> GetReferrers(const CCopyRename_Base& handler) {
    // Names rather than handlers, because a referrer need not be loaded. The set also merges a
    // file that the cache, the parent links and an open editor all report.
    CUtlOrderedSet<CUtlString> names;
    for (const CUtlString& name : GetAssetsCache().GetReferrers(handler.m_sFileName)) names.Add(name);
    for (const CCopyRename_Base* parent : handler.m_Parents) names.Add(parent->m_sFileName);
    // Editors may use it already without having saved.
    for (const COpenReferences::Referrer_t& open : GetAssetsCache().GetOpenReferrers(handler.m_sFileName))
        names.Add(open.name);
    // A file that names itself would otherwise count as its own user and could never become an
    // orphan.
    names.Remove(handler.m_sFileName);
    return names;
}

CUtlVector<CUtlString> GetStayingReferrers(const CCopyRename_Base& handler) {
    CUtlVector<CUtlString> names;
    for (const CUtlString& name : GetReferrers(handler)) {
        const CCopyRename_Base* referrer = handler.m_Handlers.FindHandler(name);
        // A referrer that isn't loaded can't be marked for deletion, so it counts as staying.
        if (!referrer || referrer->GetFileAction() != FileOp::Delete) names.push_back(name);
    }
    return names;
}

CUtlVector<CUtlString> GetDanglingReferrers(const CCopyRename_Base& handler) {
    return HasNamesake(handler) ? CUtlVector<CUtlString>() : GetStayingReferrers(handler);
}

static bool Keeps(const CUtlString& referrer, const CCopyRename_Base& handler) {
    return KeepsFile(referrer, handler.m_Handlers.FindHandler(referrer), handler, FileOp::Delete);
}

static bool IsOrphan(const CCopyRename_Base& handler) {
    // Also true for a file without any referrers, as none_of holds for an empty set.
    return std::ranges::none_of(GetReferrers(handler), [&](const auto& name) { return Keeps(name, handler); });
}

// --- Marks ---

// Of a file that wasn't opened, nobody knows where it lies and what it needs.
static bool IsProtected(const CCopyRename_Base& handler, const AssetMarks_t& marks) {
    // A remap target has to survive because the references of a deleted file are led to it.
    return IsInCoreMod(handler) || IsInReadOnlyMod(handler) || handler.IsContentFileMissing() ||
           handler.m_nState == ECopyRenameState::Cached || marks.IsRemapTarget(handler);
}

void MarkOrphans(const CUtlVector<CCopyRename_Base*>& deletedHandlers, AssetMarks_t& marks) {
    // A file comes up again with each of its referrers. The search for one that stays goes on where it last ended.
    struct Search {
        // Whatever lies before next has been found not to keep the file. With referrers A, B and C
        // and A deleted, the search stops at B; once B is deleted too, it resumes there and goes
        // on to C. This works because the walk never takes a deletion back.
        CUtlOrderedSet<CUtlString> referrers;
        int next = 0;
    };
    std::unordered_map<CCopyRename_Base*, Search> searches;
    std::deque<CCopyRename_Base*> open(deletedHandlers.begin(), deletedHandlers.end());
    for (; !open.empty(); open.pop_front()) {
        for (CCopyRename_Base* child : open.front()->GetDirectChildren()) {
            // A child is queued just when it turns to Delete, and deleted ones are skipped here,
            // so files that refer to each other can't keep the walk going forever.
            if (child->GetFileAction() == FileOp::Delete || IsProtected(*child, marks)) continue;
            auto [found, isNew] = searches.try_emplace(child);
            auto& [referrers, next] = found->second;
            // Gathered on the first visit alone. The bindings are references into the map, so the
            // progress of next is kept for the following visit.
            if (isNew) referrers = GetReferrers(*child);
            while (next < referrers.Count() && !Keeps(referrers[next], *child)) ++next;
            if (next < referrers.Count() || !FindReferrerKnownToHost(*child, FileOp::Delete).empty()) continue;

            marks.autoMarked.insert(child);
            const bool isModel = GetFileExtension(child->m_sFileName) == "kmdl";
            // A model is entered in autoMarked but stays, and that combination tells that it was
            // spared. It isn't queued either, so the deletion doesn't spread through it to its
            // materials or other children.
            child->m_nFileAction = isModel ? FileOp::Keep : FileOp::Delete;
            if (!isModel) open.push_back(child);
        }
    }
}

static void Keep(CCopyRename_Base* handler, AssetMarks_t& marks, bool onlyAutoMarked) {
    std::deque<CCopyRename_Base*> open{handler};
    for (; !open.empty(); open.pop_front()) {
        CCopyRename_Base* kept = open.front();
        // A file that isn't marked for deletion ends its branch, which also ends cycles, as each
        // file passed has just lost its mark. With onlyAutoMarked, a file that the user marked
        // ends the branch as well.
        if (kept->GetFileAction() != FileOp::Delete || (onlyAutoMarked && !marks.autoMarked.contains(kept))) continue;
        kept->m_nFileAction = FileOp::Keep;
        marks.autoMarked.erase(kept);
        for (CCopyRename_Base* child : kept->GetDirectChildren()) open.push_back(child);
    }
}

void KeepWithChildren(CCopyRename_Base* handler, AssetMarks_t& marks) { Keep(handler, marks, false); }
void KeepOrphan(CCopyRename_Base* handler, AssetMarks_t& marks) { Keep(handler, marks, true); }

bool KeepNeededOrphans(const CCopyRename_LoadContext& context, AssetMarks_t& marks) {
    bool isAnyKept = false;
    for (CCopyRename_Base* handler : context.GetAllHandlers()) {
        if (!marks.autoMarked.contains(handler) || handler->GetFileAction() != FileOp::Delete) continue;
        // Repeats both questions of MarkOrphans, because files may have been saved or opened since
        // the marks were set.
        if (IsOrphan(*handler) && FindReferrerKnownToHost(*handler, FileOp::Delete).empty()) continue;
        // Its automatically marked children are kept with it. So the order of the handlers doesn't
        // matter: a child passed over earlier is still reached from here, and a later one is
        // skipped by the test above.
        Keep(handler, marks, true);
        isAnyKept = true;
    }
    return isAnyKept;
}
