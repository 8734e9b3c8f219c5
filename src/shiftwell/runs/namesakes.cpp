/*
 * Finds out which file an asset name leads to, by walking the CONTENT search paths in order, where
 * the first folder that has the file wins. FindNameTarget does the walk and asks a callback what
 * exists, so it serves both the disk as it is and the state after a run. The other functions build
 * on its answer to judge new names, to drop referrers that find another file, and to decide which
 * files stay behind.
 */
#include "shiftwell/runs/namesakes.h"

#include "copyrename/names.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"

#include <algorithm>

// Where a name leads when a file has this path.
struct NameTarget_t {
    enum { NewPlace, OtherFile, Nowhere } kind = Nowhere;
    std::string other; // the one that is found instead, or that is hidden; "" for none
};

// newPath counts as existing without a question to `exists`. With folders a, b, c and the new path
// b/x, an existing a/x gives OtherFile. Otherwise the result is NewPlace, and the walk goes on, so
// that an existing c/x is reported as hidden.
static NameTarget_t FindNameTarget(TextView name, TextView newPath, const PathExistsFn& exists) {
    std::string place(newPath), cleanName(name);
    // The paths are compared as text below, so both need the same form.
    for (std::string* text : {&place, &cleanName}) {
        FixSlashes(*text);
        K_RemoveDotSlashes(*text);
    }
    NameTarget_t target;
    for (const CUtlString& folder : GetSearchPathList("CONTENT")) {
        const std::string path = ComposeFileName(folder, cleanName);
        const bool isNewPlace = K_stricmp_fast(path, place) == 0;
        if (!isNewPlace && !exists(path)) continue;
        if (target.kind == NameTarget_t::NewPlace) return {target.kind, path};
        if (!isNewPlace) return {NameTarget_t::OtherFile, path};
        target.kind = NameTarget_t::NewPlace;
    }
    return target;
}

bool LeavesMods(const CopyRenameFileBase_t& places) {
    // Since nothing else exists here, Nowhere means that no search folder joined with the name
    // gives the new path.
    const auto exists = [](const std::string&) { return false; };
    return FindNameTarget(places.destinationName, places.destinationPath, exists).kind == NameTarget_t::Nowhere;
}

NameProblem_t CheckNewName(const CCopyRename_Base& file, const CopyRenameFileBase_t& places, const PathExistsFn& exists,
                           const HandlerVisitSet& gone) {
    const NameTarget_t target =
        FindNameTarget(places.destinationName, places.destinationPath, [&](const std::string& path) {
            // The source of a move will have left by then, so the name can't find it.
            return !(places.bMove && K_stricmp_fast(path, places.sourcePath) == 0) && exists(path);
        });
    // Who keeps its name in another mod takes the other one's place on purpose.
    const bool isRenamed = !IsSameAssetName(places.sourceName, places.destinationName);
    switch (target.kind) {
    case NameTarget_t::NewPlace:
        if (!isRenamed || target.other.empty()) return {};
        return {"Hides the file of this name in another mod", false, target.other};
    case NameTarget_t::OtherFile:
        // A copy that keeps its name passes, but a move is an error even then, because its
        // references would switch to the other file.
        if (!isRenamed && !places.bMove) return {};
        return {"References would lead to the file of this name in another mod", true, target.other};
    default: break;
    }
    // Only a move takes the file away from its referrers. When all of them are in `gone` or find a
    // namesake, a warning is enough.
    const bool isNeeded =
        places.bMove && std::ranges::any_of(GetFollowers(file),
                                            [&](const CCopyRename_Base* referrer) { return !gone.contains(referrer); });
    return {isNeeded ? "References would lead nowhere, since this folder is no mod of the game"
                     : "No name leads there, since this folder is no mod of the game",
            isNeeded,
            places.destinationPath};
}

bool HasNamesake(const CCopyRename_Base& file) {
    const auto exists = [](const std::string& path) { return g_pFullFileSystem->FileExists(path.c_str()); };
    // The file's own path is passed as the new place, so `other` is a file found before it or the
    // first one behind it.
    return !FindNameTarget(file.m_sFileName, file.m_sContentPath, exists).other.empty();
}

bool FindsNamesake(const CUtlString& referrerName, const CCopyRename_Base& file) {
    const std::optional<ModPath_t> hidden = FindModInWorkspace(referrerName);
    return hidden && K_stricmp_fast(hidden->mod, file.m_sModName) != 0 && HasNamesake(file);
}

CUtlVector<CCopyRename_Base*> GetFollowers(const CCopyRename_Base& file) {
    return GetFollowers(file, {file.m_Parents.begin(), file.m_Parents.end()});
}

CUtlVector<CCopyRename_Base*> GetFollowers(const CCopyRename_Base& file, CUtlVector<CCopyRename_Base*> referrers) {
    // Filled at the first read-only referrer and then reused, as the answer depends on the file
    // alone.
    std::optional<bool> hasNamesake; // asks the disk
    const auto findsNext = [&](const CCopyRename_Base* referrer) {
        if (IsNameOfHiddenFile(referrer->m_sFileName)) return FindsNamesake(referrer->m_sFileName, file);
        if (!g_pFullFileSystem->IsFileInReadOnlySearchPath(referrer->m_sContentPath.c_str())) return false;
        if (!hasNamesake) hasNamesake = HasNamesake(file);
        return *hasNamesake;
    };
    std::erase_if(referrers, findsNext);
    return referrers;
}

bool KeepsFile(const CUtlString& referrerName, const CCopyRename_Base* referrer, const CCopyRename_Base& file,
               FileOp operation) {
    // A referrer that goes with the same operation holds the file back only from another mod. One
    // that stays, isn't loaded or has another operation does so unless it finds a namesake.
    if (referrer && referrer->GetFileAction() == operation)
        return K_stricmp_fast(referrer->m_sModName, file.m_sModName) != 0;
    return !FindsNamesake(referrerName, file);
}

bool LeavesWithImage(TextView name, TextView imageName, const std::function<bool(const std::string& name)>& isMoved) {
    const auto getMod = [](TextView fileName) {
        // Two names without an asset both give -1 and so count as lying in one mod.
        int mod = -1;
        const IAsset* asset = g_pAssetSystem->FindAsset(std::string(fileName).c_str());
        return asset && asset->GetModIndex(&mod) ? mod : -1;
    };
    if (getMod(name) != getMod(imageName)) return false;
    const std::string stem = StripExtension(imageName);
    if (K_stricmp_fast(StripExtension(name), stem) != 0) return true; // its number and extension are the image's
    // A file with the image's own stem may serve several formats. For a.txt with a.tga, an a.mks
    // that has a path and isn't moved makes the answer false.
    return std::ranges::none_of(
        K_SplitString(std::string(g_BitmapExtensions).append(" mks"), " "), [&](auto& extension) {
            const std::string other = stem + '.' + extension;
            const IAsset* asset = g_pAssetSystem->FindAsset(other.c_str());
            return asset && *asset->GetFilePath(true) && !IsSameAssetName(other, imageName) && !isMoved(other);
        });
}
