/*
 * Opens, shares, hides and closes maps, so that several documents and prefabs can show one file,
 * each with a tree of its own. Opening turns the path into a full one, copies the newest tree in
 * memory or reads the disk, and enters the reference as a holder. Closing removes the tree, unless
 * it has unsaved edits of a document that is still open: then a KeptTree takes the reference's
 * place. The counters of file and holders decide which tree is the newest. Handing a root to a
 * reference can open or close further maps, so places are looked up again afterwards.
 */
#include "common/contentpaths.h"
#include "formatupdaters/datamodeltier.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mapfile.h"
#include "mapdoc/maptrees.h"
#include "morv0/logging.h"

// Both are defined here because m_Files owns its MapFile entries through unique_ptr, which needs
// the complete type from mapfile.h to delete them.
CMapFileManager::CMapFileManager() = default;
CMapFileManager::~CMapFileManager() = default;
CMapFileManager* const g_pMapFileManager = new CMapFileManager;

// Without a document the answer is no, so UpdateReferences passes over kept trees.
bool IMapFileReference::AcceptsReferenceUpdates() const {
    const CMapDoc* document = GetHolderDocument();
    return document && document->AcceptsReferenceUpdates();
}

// --- Finding --------------------------------------------------------------------------------------------

std::string FullContentPath(const char* path) {
    // A file that exists gets its full path, and an absolute path stays. A new "maps/a.kmap" goes
    // into the first CONTENT folder, or stays relative if there is none.
    CBufferString full;
    std::string text = path;
    if (g_pFullFileSystem->RelativePathToFullPath(path, "CONTENT", &full)) {
        text = full.Get();
    } else if (!K_IsAbsolutePath(path)) { // a new file belongs to the active mod
        const CUtlVector<CUtlString> folders = GetSearchPathList("CONTENT");
        if (!folders.empty()) text = ComposeFileName(folders[0], path);
    }
    // Paths are compared without regard to case, but a different slash would make them differ.
    FixupPathName(text, '/');
    return text;
}

// The pointer stays good while m_Files grows, since each entry has its own allocation. It ends
// when the file is closed.
CMapFileManager::MapFile* CMapFileManager::FindFile(const std::string& fullPath) const {
    const auto found =
        std::ranges::find_if(m_Files, [&](const auto& file) { return !K_stricmp_fast(file->path, fullPath); });
    return found == m_Files.end() ? nullptr : found->get();
}

// A new entry has no holder yet. Whoever adds it must give it one or call CloseWithoutHolders,
// else the file stays open with nobody in it.
CMapFileManager::MapFile& CMapFileManager::FindOrAddFile(const std::string& fullPath) {
    if (MapFile* file = FindFile(fullPath)) return *file;
    m_Files.push_back(std::make_unique<MapFile>(
        MapFile{.path = fullPath, .holders = {}, .time = g_pFullFileSystem->GetFileTime(fullPath.c_str())}));
    GetMapEvents().Fire(kMapFileOpened, fullPath.c_str());
    return *m_Files.back();
}

// Does nothing if the file is unknown or still has holders, so it can follow any removal or failed
// load.
void CMapFileManager::CloseWithoutHolders(const std::string& fullPath) {
    const MapFile* file = FindFile(fullPath);
    if (!file || !file->holders.empty()) return;
    GetMapEvents().Fire(kMapFileClosed, fullPath.c_str());
    std::erase_if(m_Files, [&](const auto& other) { return other.get() == file; });
    const DmFileId_t own = g_pDataModel->FindFileId(fullPath);
    if (!g_pDataModel->GetFileRoot(own)) g_pDataModel->RemoveFileId(own);
}

// Compares addresses. The holder pointer is good until the list of holders changes, which is why
// callers ask again after SetRootElement.
CMapFileManager::Place CMapFileManager::Find(const IMapFileReference& reference) const {
    for (const auto& file : m_Files)
        for (Holder& holder : file->holders)
            if (holder.reference == &reference) return {file.get(), &holder};
    return {};
}

// Replaced edits are left out: others were saved over them, so they must not become the newest map
// by themselves. Those that are Apart may.
template <class Test> CMapFileManager::Holder* CMapFileManager::FindNewestEdited(MapFile& file, const Test& test) {
    Holder* newest = nullptr;
    for (Holder& holder : file.holders)
        if (HasUnsavedEdits(file, holder) && GetHolding(file, holder) != MapHolding::Replaced && test(holder) &&
            (!newest || holder.changes > newest->changes))
            newest = &holder;
    return newest;
}

const char* CMapFileManager::GetFilePath(const IMapFileReference& reference) const {
    const Place place = Find(reference);
    return place.file ? place.file->path.c_str() : nullptr;
}

// Goes outwards from the node, from each world to the prefab that shows it. If A shows B and the
// node is in B, the paths of both B and A give true. Showing either of them at this node would
// make a map contain itself.
bool CMapFileManager::IsShownIn(const char* path, const CMapNode& node) const {
    const std::string fullPath = FullContentPath(path);
    const CMapNode* level = &node;
    while (level) {
        const CMapWorld* world = level->GetOwningWorld();
        const IMapFileReference* holder = world ? world->GetHolder() : nullptr;
        const char* file = holder ? GetFilePath(*holder) : nullptr;
        if (file && !K_stricmp_fast(file, fullPath)) return true;
        level = holder ? holder->GetHolderNode() : nullptr; // null for documents, which nothing is around
    }
    return false;
}

// --- Trees ----------------------------------------------------------------------------------------------

CMapFileManager::Tree CMapFileManager::LoadOrCopy(MapFile& file, const CMapDoc* closing) {
    // Copies the newest tree, so that unsaved edits come along, or reads the disk if nobody has
    // it. If the newest edits are those of the closing document, they are about to be dropped:
    // then the newest edits of others are taken, or else the disk.
    const CDisableUndo disableUndo;
    BeginEditing();
    const auto find = [&](const auto& test) {
        const auto found = std::ranges::find_if(
            file.holders, [&](const Holder& holder) { return IsNewest(file, holder) && test(holder); });
        return found == file.holders.end() ? nullptr : &*found;
    };
    Holder* newest = find([](const Holder&) { return true; }); // also one that nobody sees now
    const bool isDiscarded = closing && find([&](const Holder& holder) { return holder.editedIn == closing; });
    if (isDiscarded) newest = FindNewestEdited(file, [&](const Holder& holder) { return holder.editedIn != closing; });
    if (newest) {
        // The copy inherits this time, so MayReplaceFile judges it like the tree it came from.
        const int64_t fileTime = newest->fileTime;
        return {CopyTree(*newest->reference, *newest->root, file.path), fileTime};
    }
    // Taken before reading: if another program writes in between, the time differs later and is
    // noticed.
    file.time = g_pFullFileSystem->GetFileTime(file.path.c_str());
    CMapRootElement* root = ReadTree(file.path, file.encoding);
    // Raising both counters puts the trees that are open already behind what was just read. A
    // failed read leaves them alone.
    if (root && !isDiscarded) file.savedChanges = ++file.changes; // else once the document has closed
    return {root, file.time};
}

// --- Holders --------------------------------------------------------------------------------------------

void CMapFileManager::AddHolder(IMapFileReference& reference, const Tree& tree, const std::string& fullPath,
                                bool keepsEdits) {
    const CDisableUndo disableUndo;
    CMapRootElement& root = *tree.root;
    root.FinishLoad();
    // The new tree was made before this, so a failed load leaves the reference with its old map.
    Release(reference, keepsEdits);
    const CMapDoc* document = reference.GetHolderDocument();
    const Holder* around = document && document != &reference ? Find(*document).holder : nullptr;
    const auto* node = reference.GetHolderNode();
    MapFile& file = FindOrAddFile(fullPath); // that may have closed it
    // The number is read after Release, which may have raised it. Say a document drops its prefab
    // edits at 6 to open that prefab's map: GoBackToWhatIsLeft makes it 7, and the new holder must
    // start with 7 to be the newest.
    file.holders.push_back({.reference = &reference,
                            .node = node ? node->GetHandle() : DmElementHandle_t(),
                            .root = &root,
                            .elements = root.GetFileId(),
                            .changes = file.changes,
                            .fileTime = tree.fileTime,
                            .isPrepared = around && around->isPrepared});
    reference.SetFileName(fullPath.c_str());
    g_pDataModel->SetFileListener(root.GetFileId(), &root);
    reference.SetRootElement(&root, MapDataReason::Opened);
}

// Gives a node the tree with edits that was kept when it let go, instead of a copy, if that is
// still the newest. The node is recognised by its handle.
bool CMapFileManager::TakeBack(IMapFileReference& reference, MapFile& file) {
    const auto* node = reference.GetHolderNode();
    const auto found = std::ranges::find_if(file.holders, [&](const Holder& holder) {
        return node && holder.kept && holder.node == node->GetHandle() && IsNewest(file, holder);
    });
    if (found == file.holders.end()) return false;
    // Keeps the KeptTree alive, since its address is what finds the holder again once the lists
    // have changed.
    const std::unique_ptr<KeptTree> kept = std::move(found->kept);
    RemoveReference(reference); // what it has shown meanwhile
    const Place place = Find(*kept);
    place.holder->reference = &reference;
    place.holder->isActive = true;
    reference.SetFileName(place.file->path.c_str());
    reference.SetRootElement(place.holder->root, MapDataReason::Opened);
    return true;
}

// A prefab has a holder document too, but isn't that document itself.
const CMapDoc* AsDocument(const IMapFileReference& reference) {
    const CMapDoc* document = reference.GetHolderDocument();
    return document == &reference ? document : nullptr;
}

// Beside it, tools may read and write the map.
static bool IsEditorDocument(const IMapFileReference& reference) {
    const CMapDoc* document = AsDocument(reference);
    return document && document->IsFullEditorDocument();
}

bool CMapFileManager::OpenMapFile(IMapFileReference& reference, const char* path) {
    InitDataModelTier();
    const std::string fullPath = FullContentPath(path);
    for (const auto& file : m_Files) { // else its edits would be saved under the old name
        // Only files with unsaved edits are tried. The loop must end after a move, because
        // RemoveReference can change m_Files.
        if (file->changes == file->savedChanges || !MoveFile(*file, fullPath, SameFile::ByTime)) continue;
        if (Find(reference).file == file.get()) RemoveReference(reference); // it gives up its own ones, as for any map
        break;
    }
    if (const MapFile* open = FindFile(fullPath)) {
        if (Find(reference).file == open) return false;
        const auto isEditor = [](const Holder& holder) { return IsEditorDocument(*holder.reference); };
        // Two full editors can't have one map as their own, but prefabs and tool documents may
        // share it.
        if (IsEditorDocument(reference) && std::ranges::any_of(open->holders, isEditor)) {
            Warning("%s is open in another document already.\n", path);
            return false;
        }
    }
    MapFile& file = FindOrAddFile(fullPath);
    // Comes before TakeBack, so that a kept tree older than the disk isn't taken for the newest.
    const bool isNewer = NoticeOtherPrograms(file);
    if (TakeBack(reference, file)) return true;
    // Whoever opens what he has just saved under another name goes on with his edits.
    const Holder* before = Find(reference).holder;
    // Holds if nothing was edited since the copy was written. Then the edits in prefabs outlive
    // the change of map.
    const bool goesOn =
        before && before->copiedChanges == before->changes && !K_stricmp_fast(before->copyPath, fullPath);
    const Tree tree = LoadOrCopy(file, goesOn ? nullptr : AsDocument(reference));
    if (!tree.root) return CloseWithoutHolders(fullPath), false;
    AddHolder(reference, tree, fullPath, goesOn);
    // The others still show what was on disk before.
    if (isNewer) UpdateReferences(reference);
    return true;
}

bool CMapFileManager::OpenNewMapFile(IMapFileReference& reference, const char* path) {
    InitDataModelTier();
    const std::string fullPath = FullContentPath(path);
    // Just an open map stands in the way. One that is merely on disk isn't read, but its time is
    // noted for the later save.
    if (FindFile(fullPath)) {
        Warning("%s is open already.\n", path);
        return false;
    }
    const CDisableUndo disableUndo;
    BeginEditing();
    const DmFileId_t file = g_pDataModel->FindOrCreateFileId(fullPath);
    auto* root = g_pDataModel->CreateElement<CMapRootElement>("", file);
    if (!root) return false;
    OwnFile(file, *root);
    AddHolder(reference, {root, g_pFullFileSystem->GetFileTime(fullPath.c_str())}, fullPath);
    return true;
}

// Finds a document with edits in this tree or in a prefab anywhere inside it. If P shows Q and Q
// was edited in D, the way out from Q reaches P, and the answer for P is D. Release then keeps P's
// tree, as Q's node is in it.
const CMapDoc* CMapFileManager::FindEditor(const Holder& holder) const {
    for (const auto& file : m_Files)
        for (const Holder& edited : file->holders) {
            const Holder* level = edited.editedIn ? &edited : nullptr;
            while (level && level != &holder) { // out to the map in which it is a prefab
                const auto* node = g_pDataModel->GetElement<CMapNode>(level->node);
                level = node ? FindHolderOf(*node) : nullptr;
            }
            if (level) return edited.editedIn;
        }
    return nullptr;
}

// Each tree has its elements under a file ID of its own, which tells apart several trees of one
// map.
const CMapFileManager::Holder* CMapFileManager::FindHolderOf(const CMapNode& node) const {
    for (const auto& file : m_Files)
        for (const Holder& holder : file->holders)
            if (holder.elements == node.GetFileId()) return &holder;
    return nullptr;
}

bool CMapFileManager::RemoveReference(IMapFileReference& reference) { return Release(reference, false); }

bool CMapFileManager::Release(IMapFileReference& reference, bool keepsEdits) {
    if (!Find(reference).file) return false;
    const CDisableUndo disableUndo;
    const CMapDoc* document = AsDocument(reference);
    // Closing a document gives up its edits in every map. With keepsEdits, just those in its own
    // tree go, since they were saved as the copy that it opens next.
    if (document)
        for (const auto& file : m_Files)
            for (Holder& holder : file->holders)
                if (holder.editedIn == document && (!keepsEdits || holder.reference == document))
                    holder.editedIn = nullptr;
    const Place place = Find(reference);
    // A prefab that goes doesn't take unsaved edits along: its holder stays, hidden, with a
    // KeptTree as reference.
    if (const CMapDoc* editor = document ? nullptr : FindEditor(*place.holder)) {
        place.holder->kept = std::make_unique<KeptTree>(*editor);
        place.holder->reference = place.holder->kept.get();
        place.holder->isActive = false;
        reference.SetRootElement(nullptr, MapDataReason::Closed);
        return true;
    }
    const std::string path = place.file->path;
    // Moved out because the entry goes before the reference is told. It also owns the KeptTree, if
    // that is the reference, until the end of this method.
    const Holder gone = std::move(*place.holder);
    place.file->holders.erase(place.file->holders.begin() + (place.holder - place.file->holders.data()));
    reference.SetRootElement(nullptr, MapDataReason::Closed); // this may close other files, of prefabs
    // The elements must outlast the reference's use of them.
    g_pDataModel->RemoveFileId(gone.elements);
    KeepFileKnown(path);
    CloseWithoutHolders(path);
    if (document && !keepsEdits) ForgetTreesOf(*document);
    if (document) GoBackToWhatIsLeft();
    return true;
}

void CMapFileManager::ForgetTreesOf(const CMapDoc& closed) {
    // Collected first, as each removal changes the lists.
    std::vector<IMapFileReference*> kept;
    for (const auto& file : m_Files)
        for (const Holder& holder : file->holders)
            if (holder.kept && holder.kept->document == &closed) kept.push_back(holder.reference);
    for (IMapFileReference* tree : kept) RemoveReference(*tree);
}

// If the newest edits went with a closed document, the newest ones left take their place, or else
// the disk does. With the file at 6 and edits of another document at 5, that tree becomes 7. With
// none left, 7 counts as saved too.
void CMapFileManager::GoBackToWhatIsLeft() {
    std::vector<std::string> changed;
    for (const auto& file : m_Files) {
        const auto isThere = [&](const Holder& holder) { return IsNewest(*file, holder) && holder.editedIn; };
        if (file->changes == file->savedChanges || std::ranges::any_of(file->holders, isThere)) continue;
        // Others may still show the dropped edits at the old number. Raising it puts them behind,
        // so that they are updated.
        ++file->changes;
        Holder* newest = FindNewestEdited(*file, [](const Holder&) { return true; });
        changed.push_back(file->path);
        if (!newest) {
            file->savedChanges = file->changes;
            continue;
        }
        newest->changes = file->changes;
        newest->isApart = false;
    }
    // Waits until the loop over m_Files is done, since updates can close files.
    for (const std::string& path : changed)
        if (MapFile* file = FindFile(path); file && !file->holders.empty())
            UpdateReferences(*file->holders[0].reference);
}

void CMapFileManager::HideReference(IMapFileReference& reference) {
    // While undo may bring the node back, the holder stays with its tree, and others can still
    // copy from it. Otherwise the reference is removed.
    const bool mayComeBack = g_pDataModel->IsUndoEnabled() || g_pDataModel->IsUndoing();
    if (!mayComeBack) return void(RemoveReference(reference));
    const Place place = Find(reference);
    if (!place.holder) return;
    place.holder->isActive = false;
    reference.SetRootElement(nullptr, MapDataReason::Closed);
}

bool CMapFileManager::ShowReferenceAgain(IMapFileReference& reference) {
    const Place place = Find(reference);
    // False too if it is shown already, or has no holder left.
    if (!place.holder || place.holder->isActive) return false;
    const auto* node = reference.GetHolderNode();
    // Shown there, the map would contain itself.
    if (node && IsShownIn(place.file->path.c_str(), *node)) { // it was moved there
        RemoveReference(reference);
        return false;
    }
    place.holder->isActive = true;
    reference.SetRootElement(place.holder->root, MapDataReason::Opened);
    return true;
}
