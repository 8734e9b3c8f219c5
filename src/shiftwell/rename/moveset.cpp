/*
 * Decides for each file whether it moves or stays, and records that in its m_nFileAction.
 * SetFileOpRecursive() gives all files below the filter one operation, except those that must be
 * left alone. SelectInitialMoveSet() starts from that with Move, and then takes files back one
 * after another until the rest can go. KeepMuchReferencedFiles() separately holds back files with
 * many referrers and returns a message about them.
 */
#include "shiftwell/rename/moveset.h"

#include "common/html.h"
#include "copyrename/assetscache.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "shiftwell/deletereplace/sparedpictures.h"
#include "shiftwell/rename/renamelist.h"
#include "shiftwell/runs/namesakes.h"

#include <algorithm>

static bool IsCoreFile(const CCopyRename_Base& file) { return K_stricmp_fast(file.m_sModName, "core") == 0; }

// Returns the names of files that passed the filter but were held back, each name once. If the
// root is itself a core file, core files are taken too and nothing is reported, though the default
// materials still stay.
CUtlVector<CUtlString> SetFileOpRecursive(CCopyRename_Base& root, FileOp operation, const NameFilter& filter) {
    CUtlVector<CUtlString> kept;
    const bool mayTakeCoreFiles = IsCoreFile(root);
    const HandlerVisitSet belowFilter = FindFilesBelowFilter(root, filter);
    for (CCopyRename_Base* file : CollectFiles(root)) {
        const bool isDefault = K_stristr_fast(file->m_sFileName, "materials/default/default") != std::string::npos;
        const bool stays = isDefault || (IsCoreFile(*file) && !mayTakeCoreFiles);
        // Files outside the filter are set to Keep rather than skipped, so nothing is left over
        // from an earlier call.
        file->m_nFileAction = stays || !belowFilter.contains(file) ? FileOp::Keep : operation;
        if (CUtlString name = K_UnqualifiedFileName(file->m_sFileName);
            stays && !mayTakeCoreFiles && belowFilter.contains(file) && !kept.HasElement(name))
            kept.push_back(std::move(name));
    }
    return kept;
}

// --- Moves ---

namespace {

// Finds out whether a file has to stay for the sake of others.
class Referrers {
public:
    // Turns the lists of children around, so that the referrers of a file can be looked up without
    // going through all files again.
    Referrers(const CCopyRename_LoadContext& context, const std::vector<CCopyRename_Base*>& files)
        : m_Context(context), m_Files(files.begin(), files.end()) {
        for (const CCopyRename_Base* file : files) {
            for (const CCopyRename_Base* child : file->GetDirectChildren()) m_Loaded[child].push_back(file);
            for (const CCopyRename_Base* child : file->GetDirectAdditionalFiles()) m_Loaded[child].push_back(file);
        }
    }

    // Asks the loaded files first and then the cache, which also knows referrers that aren't
    // loaded. For those only the name is passed on, with null in place of the handler.
    bool DoesAnyKeep(const CCopyRename_Base& file) const {
        const auto keeps = [&](const CCopyRename_Base* referrer) {
            return !referrer->IsPlaceholder() && KeepsFile(referrer->m_sFileName, referrer, file, FileOp::Move);
        };
        if (auto loaded = m_Loaded.find(&file); loaded != m_Loaded.end() && std::ranges::any_of(loaded->second, keeps))
            return true;
        return std::ranges::any_of(GetAssetsCache().GetReferrers(file.m_sFileName), [&](const CUtlString& name) {
            const CCopyRename_Base* referrer = m_Context.FindHandler(name);
            return KeepsFile(name, m_Files.contains(referrer) ? referrer : nullptr, file, FileOp::Move);
        });
    }

private:
    const CCopyRename_LoadContext& m_Context;
    const HandlerVisitSet m_Files;
    std::unordered_map<const CCopyRename_Base*, std::vector<const CCopyRename_Base*>> m_Loaded;
};

} // namespace

void SelectInitialMoveSet(CCopyRename_LoadContext& context, const NameFilter& filter) {
    CCopyRename_Base& root = *context.GetRootHandler();
    const std::vector<CCopyRename_Base*> files = CollectFiles(root);
    SetFileOpRecursive(root, FileOp::Move, filter);

    // What the user picked: the root, or its direct children if it is only a placeholder.
    CUtlVector<CCopyRename_Base*> chosen;
    if (root.IsPlaceholder())
        chosen = root.GetDirectChildren();
    else
        chosen.push_back(&root);
    const HandlerVisitSet isChosen(chosen.begin(), chosen.end());
    for (CCopyRename_Base* file : chosen)
        if (HasExtension("kmap", GetFileExtension(file->m_sFileName)))
            for (CCopyRename_Base* child : file->GetDirectChildren()) child->m_nFileAction = FileOp::Keep;
    // After the loop above, as a chosen file may also be a child of a chosen map and must move all
    // the same. This also overrides the filter and the rule for core files.
    for (CCopyRename_Base* file : chosen) file->m_nFileAction = FileOp::Move;

    const Referrers referrers(context, files);
    // Each file is looked at once, and again whenever one that leads to it is held back. This
    // comes to an end because here a file only goes from Move to Keep, and only that step adds to
    // the list.
    std::vector<CCopyRename_Base*> open = files;
    while (!open.empty()) {
        CCopyRename_Base* file = open.back();
        open.pop_back();
        if (file->GetFileAction() != FileOp::Move || isChosen.contains(file) || file->IsPlaceholder()) continue;
        // A file goes on moving only if its content exists outside the read-only paths, and
        // neither a file that stays nor the host needs it where it is. The costlier searches for
        // referrers come last.
        if (!file->IsContentFileMissing() &&
            !g_pFullFileSystem->IsFileInReadOnlySearchPath(file->m_sContentPath.c_str()) &&
            !referrers.DoesAnyKeep(*file) && FindReferrerKnownToHost(*file, FileOp::Move).empty())
            continue;
        file->m_nFileAction = FileOp::Keep;
        // What was to move for its sake alone may have to stay as well.
        for (CCopyRename_Base* child : file->GetDirectChildren()) open.push_back(child);
        for (CCopyRename_Base* child : file->GetDirectAdditionalFiles()) open.push_back(child);
    }
}

// With 20 referrers a file still moves, with 21 it stays. Files that the asset system doesn't know
// are left as they are. The message is empty if nothing was held back.
CUtlString KeepMuchReferencedFiles(const CCopyRename_LoadContext& context) {
    constexpr int kMostReferences = 20, kNamed = 10;
    constexpr size_t kLongEnough = 2048;
    CUtlString message;
    int named = 0, unnamed = 0;
    for (CCopyRename_Base* file : context.GetAllHandlers()) {
        if (file->GetFileAction() != FileOp::Move) continue;
        const IAsset* asset = g_pAssetSystem->FindAsset(file->m_sFileName.c_str());
        if (!asset) continue;
        CUtlVector<IAsset*> referrers;
        asset->GetReferencersA(&referrers);
        asset->GetReferencersB(&referrers);
        if (referrers.Count() <= kMostReferences) continue;
        file->m_nFileAction = FileOp::Keep;
        // The message names ten files at most, and fewer once it has reached 2048 characters. The
        // others are held back just the same, but only counted: of 13 files with short names, ten
        // are named and the last line speaks of 3 more.
        if (named < kNamed && message.size() < kLongEnough) {
            ++named;
            message += FormatHtml("<h3>More than %d references exist for %s. Setting to Keep, not Move.</h3>",
                                  referrers.Count(),
                                  K_UnqualifiedFileName(file->m_sFileName));
        } else {
            ++unnamed;
        }
    }
    if (unnamed == 1) message += "<h3>One additional file set to Keep, not Move.</h3>";
    if (unnamed > 1)
        message += CUtlString::CreateFormatted("<h3>%d additional files set to Keep, not Move.</h3>", unnamed);
    return message;
}
