// Who has the newest tree of a map, and what may be saved over what.

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mapfile.h"
#include "mapdoc/maptrees.h"
#include "mapdoc/openmaps.h"
#include "mapdoc/usermessages.h"
#include "morv0/logging.h"

// Compares three counters, where a higher one is newer: what the holder's tree has, what the
// newest tree has, and what is on disk. With the file at 5 and 3 saved, an edited holder at 5 is
// Edited and one at 4 Included. If it is apart, it is Apart at 4 and Replaced at 3.
CMapFileManager::MapHolding CMapFileManager::GetHolding(const MapFile& file, const Holder& holder) {
    if (holder.isPrepared) return MapHolding::Prepared;
    const bool isNewest = holder.changes == file.changes, isOnDisk = holder.changes <= file.savedChanges;
    if (holder.editedIn && holder.isApart) return isOnDisk ? MapHolding::Replaced : MapHolding::Apart;
    // Edits that are on disk by now no longer count, though editedIn may still be set.
    if (holder.editedIn && !isOnDisk) return isNewest ? MapHolding::Edited : MapHolding::Included;
    return isNewest ? MapHolding::Newest : MapHolding::Behind;
}

// Equal counters aren't enough: a prepared tree isn't the newest even with the file's number, so
// others neither copy it nor have it saved for them.
bool CMapFileManager::IsNewest(const MapFile& file, const Holder& holder) {
    const MapHolding holding = GetHolding(file, holder);
    return holding == MapHolding::Newest || holding == MapHolding::Edited;
}

bool CMapFileManager::HasUnsavedEdits(const MapFile& file, const Holder& holder) {
    const MapHolding holding = GetHolding(file, holder);
    return holding != MapHolding::Newest && holding != MapHolding::Behind && holding != MapHolding::Prepared;
}

// An editor shows it at once, and somebody may look for it later.
static void TellUser(const std::string& text, uint32_t flags) {
    Warning("%s\n", text.c_str());
    ShowMapMessage(text.c_str(), flags);
}

// --- Other programs -------------------------------------------------------------------------------------

bool CMapFileManager::NoticeOtherPrograms(MapFile& file) {
    const int64_t time = g_pFullFileSystem->GetFileTime(file.path.c_str());
    // While edits are unsaved, the new time isn't recorded, so that MayReplaceFile still finds the
    // difference when somebody saves.
    if (!time || time == file.time || file.changes != file.savedChanges) return false;
    file.time = time;
    // Both counters go up together, say from 4 to 5: nothing is unsaved, but the trees at 4 are
    // behind. As nobody has the newest tree then, LoadOrCopy reads the disk.
    file.savedChanges = ++file.changes;
    return true;
}

// Asking may change the answer, since a newer file on disk is counted first. Apart and Replaced
// trees don't count as outdated: updating them would drop edits that the newest tree lacks.
bool CMapFileManager::IsOutdated(const IMapFileReference& reference) {
    const auto [file, holder] = Find(reference);
    if (!file) return false;
    NoticeOtherPrograms(*file);
    const MapHolding holding = GetHolding(*file, *holder);
    return holding == MapHolding::Behind || holding == MapHolding::Included;
}

// Whether some node of the map is there, too. Many files may have one time.
static bool SharesNodes(const std::string& path, const CMapRootElement& map) {
    const CDisableUndo disableUndo;
    BeginEditing();
    MapEncoding encoding;
    const CMapRootElement* other = ReadTree(path, encoding);
    if (!other) return false;
    // An ID of 0 is no match. One node found in both maps is enough.
    const bool shares = std::ranges::any_of(other->m_World->GetAllChildren(), [&map](const CMapNode* node) {
        return node->m_nReferenceID != 0 && map.m_World->FindNodeByReferenceID(node->m_nReferenceID);
    });
    g_pDataModel->RemoveFileId(other->GetFileId());
    return shares;
}

// Takes an open map over to another path, trees and edits included, if the old path is gone from
// disk and the new one exists and isn't open. The times must be equal, unless ByNodes is asked for
// while edits are unsaved. In both cases the maps must have a node in common.
bool CMapFileManager::MoveFile(MapFile& file, const std::string& fullPath, SameFile test) {
    const int64_t time = g_pFullFileSystem->GetFileTime(fullPath.c_str());
    if (!time || FindFile(fullPath) || g_pFullFileSystem->FileExists(file.path.c_str())) return false;
    const bool mayBeNewer = test == SameFile::ByNodes && file.changes != file.savedChanges; // else it is what counts
    if ((time != file.time && !mayBeNewer) || !SharesNodes(fullPath, *file.holders[0].root)) return false;
    // Listeners hear of the old name before the new one. The data model's file is looked up by the
    // old path, so that must come before the path is assigned.
    GetMapEvents().Fire(kMapFileClosed, file.path.c_str());
    g_pDataModel->SetFileName(g_pDataModel->FindFileId(file.path), fullPath);
    file.path = fullPath;
    GetMapEvents().Fire(kMapFileOpened, fullPath.c_str());
    for (const Holder& holder : file.holders) holder.reference->SetFileName(fullPath.c_str());
    return true;
}

bool CMapFileManager::FollowMovedFile(const IMapFileReference& reference, const char* path) {
    // True also if the map has that path already, whatever the case of its letters.
    MapFile* file = Find(reference).file;
    const std::string fullPath = FullContentPath(path);
    if (!file) return false;
    if (!K_stricmp_fast(file->path, fullPath) || MoveFile(*file, fullPath, SameFile::ByNodes)) return true;
    if (file->changes != file->savedChanges && !g_pFullFileSystem->FileExists(file->path.c_str()))
        TellUser(file->path + " isn't on disk, and has edits that aren't saved. Saving them writes it again.",
                 MAPMESSAGE_LOST);
    return false;
}

// --- Changes --------------------------------------------------------------------------------------------

void CMapFileManager::NotifyReferenceModified(IMapFileReference& reference) {
    const auto [file, holder] = Find(reference);
    if (!file || holder->isPrepared || !reference.IsEditOpen()) return;
    // Asked before BecomeNewest, which would make it true. Say A and B have 4, and an edit makes A
    // 5. An edit in B then marks A's edits as apart and gives B 6. The user hears of it once, as B
    // is the newest from then on.
    const bool wasNewest = IsNewest(*file, *holder);
    BecomeNewest(*file, *holder);
    holder->editedIn = holder->stepsIn = reference.GetHolderDocument();
    if (!wasNewest)
        TellUser(file->path + " was edited in another place, too. Saving it here replaces what was done there.",
                 MAPMESSAGE_LOST);
}

// Edits a map that no reference needs to show. The edited tree goes to a KeptTree and counts as
// unsaved edits of the document. Undo is off, and no steps lead to this tree.
void CMapFileManager::EditUnshownMap(CMapDoc& document, const std::string& fullPath,
                                     const std::function<void(CMapWorld&)>& edit) {
    const CDisableUndo disableUndo;
    const Tree tree = LoadOrCopy(FindOrAddFile(fullPath));
    if (!tree.root) return CloseWithoutHolders(fullPath);
    tree.root->FinishLoad();
    edit(*tree.root->m_World);
    // The new holder starts with the file's number, because its tree was made from the newest one.
    // With a lower number, BecomeNewest would mark edits as apart that this tree has.
    MapFile& file = *FindFile(fullPath);
    auto kept = std::make_unique<KeptTree>(document);
    // Taken before the pointer moves into the holder: the object itself stays where it is.
    IMapFileReference& reference = *kept;
    file.holders.push_back({.reference = &reference,
                            .node = {},
                            .root = tree.root,
                            .elements = tree.root->GetFileId(),
                            .changes = file.changes,
                            .fileTime = tree.fileTime,
                            .isActive = false,
                            .editedIn = &document,
                            .kept = std::move(kept)});
    BecomeNewest(file, file.holders.back());
    UpdateReferences(reference);
    document.OnMapModified();
}

// What others have done since its tree was up to date isn't in it.
void CMapFileManager::BecomeNewest(MapFile& file, Holder& holder) {
    // Must come before the holder's own number rises, else no other would be above it. For a
    // holder at 4, edits at 5 become apart, while those at 3 are in its tree already.
    for (Holder& other : file.holders) other.isApart |= other.editedIn && other.changes > holder.changes;
    holder.changes = ++file.changes;
    holder.isApart = false;
}

// Marks the document's own map and the prefabs it shows now. AddHolder passes the mark on to those
// opened later.
void CMapFileManager::SetPrepared(const CMapDoc& document) {
    for (const auto& file : m_Files)
        for (Holder& holder : file->holders) holder.isPrepared |= holder.reference->GetHolderDocument() == &document;
}

bool CMapFileManager::HasUnsavedChanges(const IMapFileReference& reference) const {
    const auto [file, holder] = Find(reference);
    if (!file) return false;
    // A document's own map is unsaved whoever has edited it.
    const bool showsUnsaved = AsDocument(reference) && IsNewest(*file, *holder) && file->changes > file->savedChanges;
    // A document whose map was edited as a prefab elsewhere, with the file at 5 and 4 saved, is
    // unsaved although it has no edits of its own. For a prefab, just its own edits count.
    return showsUnsaved || HasUnsavedEdits(*file, *holder);
}

// A path may come up several times, once for each holder with edits. The roots still belong to the
// holders.
std::vector<CMapFileManager::Unsaved_t> CMapFileManager::GetUnsavedMaps() const {
    std::vector<Unsaved_t> maps;
    for (const auto& file : m_Files)
        for (const Holder& holder : file->holders)
            if (HasUnsavedEdits(*file, holder)) maps.push_back({file->path, holder.root});
    return maps;
}

// False: this tree isn't the newest, so nothing was passed on. True doesn't mean that anybody
// needed it.
bool CMapFileManager::PushReferenceChanges(IMapFileReference& reference) {
    const auto [file, holder] = Find(reference);
    if (!file || !IsNewest(*file, *holder)) return false;
    UpdateReferences(reference);
    return true;
}

// Brings the holders that are behind or included up to the newest tree. The reference merely names
// the file and may itself be one of them.
void CMapFileManager::UpdateReferences(const IMapFileReference& reference) {
    MapFile* changed = Find(reference).file;
    if (!changed) return;
    NoticeOtherPrograms(*changed);
    // The path is copied, and references are collected instead of holders, since replacing a tree
    // can close prefabs, move holders in their list or remove the file's entry.
    const std::string path = changed->path;
    std::vector<IMapFileReference*> outdated;
    for (const Holder& holder : changed->holders) {
        const MapHolding holding = GetHolding(*changed, holder);
        // Kept trees drop out here too: they have no document, and AcceptsReferenceUpdates needs
        // one.
        if (holding == MapHolding::Prepared || IsNewest(*changed, holder) ||
            !holder.reference->AcceptsReferenceUpdates())
            continue;
        if (holding == MapHolding::Apart || holding == MapHolding::Replaced)
            Warning("%s was changed in two places. %s still shows what was edited there. Saving that replaces the "
                    "other changes.\n",
                    path.c_str(),
                    holder.reference->GetHolderDocument()->GetFileName());
        else
            outdated.push_back(holder.reference);
    }
    const CDisableUndo disableUndo;
    for (IMapFileReference* other : outdated) {
        // It may have gone with what another one had shown, and a holder of another map may be where it was.
        const auto findOutdated = [&] {
            const Place place = Find(*other);
            const bool isSame = place.file && place.file->path == path && place.holder->changes != place.file->changes;
            return isSame ? place : Place();
        };
        if (!findOutdated().holder) continue;
        const Tree tree = LoadOrCopy(*FindFile(path));
        CMapRootElement* const root = tree.root;
        // The others would need the same map, so they keep their older trees as well.
        if (!root) return;
        root->FinishLoad();
        // Loading may have raised the file's number, so the holder is looked up again. If it is
        // gone, nobody owns the new tree, and it is removed.
        const auto [file, holder] = findOutdated();
        if (!holder) {
            g_pDataModel->RemoveFileId(root->GetFileId());
            continue;
        }
        // The entry is complete before the reference hears of it, because SetRootElement may move
        // the list and leave this pointer invalid. The old elements go once the reference has let
        // go of them.
        const DmFileId_t oldElements = std::exchange(holder->elements, root->GetFileId());
        holder->root = root;
        holder->changes = file->changes;
        holder->fileTime = tree.fileTime;
        // The steps lead to nodes of the old tree, which is about to go.
        holder->stepsIn = nullptr;
        if (file->changes == file->savedChanges) holder->editedIn = nullptr; // else the newer tree has its edits
        other->SetRootElement(nullptr, MapDataReason::Closed);
        g_pDataModel->RemoveFileId(oldElements);
        KeepFileKnown(path);
        g_pDataModel->SetFileListener(root->GetFileId(), root);
        other->SetRootElement(root, MapDataReason::Updated);
    }
}

// Keeps a document's steps of undo on one tree. If A and B show the same map and A's tree has the
// steps, an edit through B would start steps on other nodes. So they exchange trees first, and B
// goes on with A's nodes. Both must be the newest, so that neither shows anything different
// afterwards.
void CMapFileManager::UpdateBeforeEdit(IMapFileReference& reference) {
    UpdateReferences(reference);
    const CMapDoc* document = reference.GetHolderDocument();
    const auto [file, holder] = Find(reference);
    if (!g_pDataModel->IsUndoEnabled() || !document || !file) return;
    // Neither the document's own map nor a shown one that refuses updates is exchanged. A hidden
    // one may be.
    const auto isFree = [&](const Holder& other) {
        return other.stepsIn == document && IsNewest(*file, other) && other.reference != document && !other.kept &&
               !(other.isActive && !other.reference->AcceptsReferenceUpdates());
    };
    const auto found = std::ranges::find_if(file->holders, isFree);
    if (!IsNewest(*file, *holder) || holder->stepsIn == document || found == file->holders.end()) return;
    IMapFileReference& second = *found->reference;
    const bool isShown = found->isActive;
    if (isShown) second.SetRootElement(nullptr, MapDataReason::Closed);
    reference.SetRootElement(nullptr, MapDataReason::Closed);
    // Found again, since letting go of trees can close prefabs and move the lists. The counters
    // stay: both holders have the file's number.
    Holder &mine = *Find(reference).holder, &other = *Find(second).holder;
    std::swap(mine.root, other.root);
    std::swap(mine.elements, other.elements);
    std::swap(mine.editedIn, other.editedIn);
    std::swap(mine.stepsIn, other.stepsIn);
    std::swap(mine.fileTime, other.fileTime);
    CMapRootElement* const otherRoot = other.root;
    reference.SetRootElement(mine.root, MapDataReason::Updated);
    if (isShown) second.SetRootElement(otherRoot, MapDataReason::Updated);
}

// --- Saving ---------------------------------------------------------------------------------------------

bool CMapFileManager::SaveMapFile(IMapFileReference& reference, MapEncoding encoding, const char* path) {
    // Without a path, or with one that leads to the same file, the map is saved in place and its
    // edits count as saved. Another path gets a copy, and the map stays as unsaved as it was.
    Place place = Find(reference);
    if (!place.file) {
        Warning("There is no open map to save.\n");
        return false;
    }
    const std::string target = path ? FullContentPath(path) : place.file->path;
    if (g_pFullFileSystem->IsFileInReadOnlySearchPath(target.c_str())) {
        Warning("%s lies in a folder that the tools must not change.\n", target.c_str());
        return false;
    }
    const bool isOwn = !K_stricmp_fast(target, place.file->path);
    if (isOwn && place.holder->isPrepared) {
        Warning("%s was prepared for its build. That can't be saved in its place.\n", target.c_str());
        return false;
    }
    // Tools change their tree without steps of undo, and nobody counts that as edits.
    const CMapDoc* document = AsDocument(reference);
    const bool isTool = document && !document->IsFullEditorDocument();
    // A tree that is merely behind would put old content over newer, so the newest one is saved
    // instead. If nobody has that, this tree is saved after all. An Included tree has edits of its
    // own and goes on below.
    if (isOwn && !isTool && IsOutdated(reference) && GetHolding(*place.file, *place.holder) == MapHolding::Behind)
        if (const std::optional<bool> saved = SaveNewest(*place.file, encoding)) {
            UpdateReferences(reference);
            place = Find(reference);
            // What is on disk may be damaged: then this is the newest map that there is. Or another program has written
            // it in another way than the user wants.
            const bool isDone =
                IsOutdated(reference) ? !reference.AcceptsReferenceUpdates() : place.file->encoding == encoding;
            if (!*saved || isDone) return *saved;
        }
    if (isOwn && !MayReplaceFile(*place.file, *place.holder)) return false;
    CMapRootElement& root = *place.holder->root;
    {
        const CDisableUndo disableUndo;
        // What is prepared here is undone before the result is looked at, so a failed save is
        // cleaned up after as well.
        reference.PreSave();
        root.PrepareForSave();
        const bool saved = g_pDataModel->SaveToFile(
            target, nullptr, encoding == MapEncoding::Text ? "keyvalues2" : "binary", "kmap", &root);
        root.CleanUpAfterSave();
        reference.PostSave();
        if (!saved) return false;
    }
    const auto [file, holder] = Find(reference);
    if (!file || !isOwn) {
        if (file) {
            // OpenMapFile looks at these two: whoever opens the copy without having edited further
            // keeps his edits.
            holder->copyPath = target;
            holder->copiedChanges = holder->changes;
        }
        ReadAgain(target);
        return true;
    }
    // A tree that was apart becomes the newest map by being saved. An Included one keeps its
    // number: with 5 saved out of 6, the last edits are still unsaved.
    if (!IsNewest(*file, *holder) && GetHolding(*file, *holder) != MapHolding::Included) BecomeNewest(*file, *holder);
    file->savedChanges = holder->changes;
    file->encoding = encoding;
    file->time = g_pFullFileSystem->GetFileTime(target.c_str());
    // With 5 saved, a tree at 6 gets the new time, so that saving it isn't refused, and keeps its
    // edits. One at 4 loses its mark, since its edits are on disk, but keeps its old time, as it
    // lacks a part of the file.
    for (Holder& other : file->holders) {
        if (other.isApart) continue;
        if (other.changes >= holder->changes) other.fileTime = file->time; // it has what was saved
        if (other.changes <= holder->changes) other.editedIn = nullptr;
    }
    PushReferenceChanges(reference);
    return true;
}

// Another program may have moved maps and changed this one accordingly. "": all that it shows are on disk, or are saved
// together with it.
static std::string TellMissingMaps(CMapRootElement& root) {
    CMapResourceRegistrationTable table;
    ProcessMapResources(root, table);
    const std::vector<CMapFileManager::Unsaved_t> unsaved = g_pMapFileManager->GetUnsavedMaps();
    std::string names;
    for (const CMapResourceRegistrationTable::Resource& shown : table.GetResources()) {
        const char* name = shown.name.Get();
        if (!shown.name.HasResourceType(ResourceType("kmap")) || g_pFullFileSystem->FileExists(name, "CONTENT"))
            continue;
        const std::string path = FullContentPath(name);
        // A missing map with unsaved edits here isn't named.
        if (std::ranges::none_of(unsaved, [&](const auto& map) { return !K_stricmp_fast(map.path, path); }))
            names += (names.empty() ? "" : ", ") + std::string(name);
    }
    return names.empty() ? "" : " It would show " + names + " then, which isn't on disk any more.";
}

// The file may have what the tree lacks: another program's version, or edits that others have saved.
bool CMapFileManager::MayReplaceFile(MapFile& file, Holder& holder) {
    const int64_t time = g_pFullFileSystem->GetFileTime(file.path.c_str());
    // The time is stored even when this refuses, which lets the second attempt through. Read at
    // 100 and found at 120, the map is refused once; then 120 meets 120. Another write at 130
    // would be refused again.
    if (!time || std::exchange(holder.fileTime, time) == time) return true;
    file.encoding = FindEncoding(file.path).value_or(file.encoding);
    TellUser(file.path +
                 " was changed elsewhere since it was read here, and isn't saved. Saving it once more replaces "
                 "those changes." +
                 TellMissingMaps(*holder.root),
             MAPMESSAGE_REFUSED);
    return false;
}

// True without writing: the disk has the newest map, and either the encoding fits or nobody has a
// tree to write anew. No value: the newest map is neither on disk nor held by anybody.
std::optional<bool> CMapFileManager::SaveNewest(MapFile& file, MapEncoding encoding) {
    const auto newest =
        std::ranges::find_if(file.holders, [&](const Holder& holder) { return IsNewest(file, holder); });
    const bool isOnDisk = file.changes == file.savedChanges && g_pFullFileSystem->FileExists(file.path.c_str());
    if (isOnDisk && (file.encoding == encoding || newest == file.holders.end())) return true;
    if (newest == file.holders.end()) return {};
    return SaveMapFile(*newest->reference, encoding);
}

void CMapFileManager::ReadAgain(const std::string& fullPath) {
    MapFile* file = FindFile(fullPath);
    if (!file || file->holders.empty()) return;
    // Must come before the update, which would otherwise replace trees with edits. These holders
    // become Replaced, and the others are behind and get what is on disk.
    for (Holder& holder : file->holders) holder.isApart |= holder.editedIn != nullptr;
    file->savedChanges = ++file->changes;
    file->time = g_pFullFileSystem->GetFileTime(fullPath.c_str());
    UpdateReferences(*file->holders[0].reference);
}

IMapFileReference* CMapFileManager::FindEdited(MapFile& file, const CMapDoc& document) {
    const auto isIt = [&](const Holder& holder) {
        return HasUnsavedEdits(file, holder) && holder.editedIn == &document && holder.reference != &document;
    };
    // Holders that don't fit count as 0, but max_element may still return one of them, hence the
    // second test.
    const auto newest = std::ranges::max_element(
        file.holders, {}, [&](const Holder& holder) { return isIt(holder) ? holder.changes : 0; });
    return newest != file.holders.end() && isIt(*newest) ? newest->reference : nullptr;
}

// Edits in the document's own map don't count here.
bool CMapFileManager::HasEditedMaps(const CMapDoc& document) const {
    return std::ranges::any_of(m_Files, [&](const auto& file) { return FindEdited(*file, document); });
}

bool CMapFileManager::SaveEditedMaps(const CMapDoc& document) {
    std::vector<std::string> paths; // what one shows may be replaced when another one is saved
    for (const auto& file : m_Files)
        if (FindEdited(*file, document)) paths.push_back(file->path);
    bool saved = true;
    for (const std::string& path : paths) {
        // Looked up anew for each path, since an earlier save may have replaced the tree or closed
        // the file.
        MapFile* file = FindFile(path);
        IMapFileReference* reference = file ? FindEdited(*file, document) : nullptr;
        // Each map keeps its encoding, and a failure doesn't stop the next one. If several trees
        // of a map have edits from this document, the newest of them is saved.
        if (reference) saved &= SaveMapFile(*reference, file->encoding);
    }
    return saved;
}
