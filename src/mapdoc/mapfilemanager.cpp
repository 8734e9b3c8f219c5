#include "mapdoc/mapfilemanager.h"

#include "common/contentpaths.h"
#include "datamodel/framework.h"
#include "formatupdaters/datamodeltier.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/mapdoc.h"
#include "morv0/logging.h"

// Has a tree for the sake of its edits, which nobody shows any longer.
struct CMapFileManager::KeptTree final : IMapFileReference {
    explicit KeptTree(const CMapDoc& editor) : document(&editor) {}
    void SetRootElement(CMapRootElement*, MapDataReason) override {}
    CMapDoc* GetHolderDocument() const override { return nullptr; }

    const CMapDoc* const document; // it goes with this one
};

struct CMapFileManager::Holder {
    IMapFileReference* reference;
    DmElementHandle_t node; // that is the reference, or was it; none for documents and their like
    CMapRootElement* root;
    DmFileId_t elements;
    uint64_t changes;                  // of the file, as far as its tree has them
    bool isPrepared = false;           // for the map's build: its tree concerns nobody else
    bool isActive = true;              // else undo may show it again
    const CMapDoc* editedIn = nullptr; // where its tree got edits that aren't saved yet; null: it has none of its own
    bool hasLostEdits = false;         // which the newest tree doesn't have
    bool isReplaced = false;           // the same, but only since older edits were saved: these are still to be saved
    std::unique_ptr<KeptTree> kept{};  // the reference, once the node has let go
};

struct CMapFileManager::MapFile {
    std::string path;
    std::vector<Holder> holders;
    uint64_t changes = 0, savedChanges = 0;
    MapEncoding encoding = MapEncoding::Binary; // on disk
    int64_t time = 0;                           // of what was last read or written there
};

CMapFileManager::CMapFileManager() = default;
CMapFileManager::~CMapFileManager() = default;
CMapFileManager* const g_pMapFileManager = new CMapFileManager;

bool IMapFileReference::AcceptsReferenceUpdates() const {
    const CMapDoc* document = GetHolderDocument();
    return document && document->AcceptsReferenceUpdates();
}

// --- Finding --------------------------------------------------------------------------------------------

static std::string FullContentPath(const char* path) {
    CBufferString full;
    std::string text = path;
    if (g_pFullFileSystem->RelativePathToFullPath(path, "CONTENT", &full)) {
        text = full.Get();
    } else if (!K_IsAbsolutePath(path)) { // a new file belongs to the active mod
        const CUtlVector<CUtlString> folders = GetSearchPathList("CONTENT");
        if (!folders.empty()) text = ComposeFileName(folders[0], path);
    }
    FixupPathName(text, '/');
    return text;
}

CMapFileManager::MapFile* CMapFileManager::FindFile(const std::string& fullPath) const {
    const auto found =
        std::ranges::find_if(m_Files, [&](const auto& file) { return !K_stricmp_fast(file->path, fullPath); });
    return found == m_Files.end() ? nullptr : found->get();
}

CMapFileManager::MapFile& CMapFileManager::FindOrAddFile(const std::string& fullPath) {
    if (MapFile* file = FindFile(fullPath)) return *file;
    m_Files.push_back(std::make_unique<MapFile>(
        MapFile{.path = fullPath, .holders = {}, .time = g_pFullFileSystem->GetFileTime(fullPath.c_str())}));
    GetMapEvents().Fire(kMapFileOpened, fullPath.c_str());
    return *m_Files.back();
}

void CMapFileManager::CloseWithoutHolders(const std::string& fullPath) {
    const MapFile* file = FindFile(fullPath);
    if (!file || !file->holders.empty()) return;
    GetMapEvents().Fire(kMapFileClosed, fullPath.c_str());
    std::erase_if(m_Files, [&](const auto& other) { return other.get() == file; });
    const DmFileId_t own = g_pDataModel->FindFileId(fullPath);
    if (!g_pDataModel->GetFileRoot(own)) g_pDataModel->RemoveFileId(own);
}

CMapFileManager::Place CMapFileManager::Find(const IMapFileReference& reference) const {
    for (const auto& file : m_Files)
        for (Holder& holder : file->holders)
            if (holder.reference == &reference) return {file.get(), &holder};
    return {};
}

template <class Test> CMapFileManager::Holder* CMapFileManager::FindNewestEdited(MapFile& file, const Test& test) {
    Holder* newest = nullptr;
    for (Holder& holder : file.holders)
        if (holder.editedIn && holder.changes > file.savedChanges && test(holder) &&
            (!newest || holder.changes > newest->changes))
            newest = &holder;
    return newest;
}

const char* CMapFileManager::GetFilePath(const IMapFileReference& reference) const {
    const Place place = Find(reference);
    return place.file ? place.file->path.c_str() : nullptr;
}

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

// Elements can only be made then.
static void BeginEditing() {
    if (g_pDmElementFramework->GetPhase() != DmFrameworkPhase_t::Edit) g_pDmElementFramework->BeginEdit();
}

// Files of the data model hold one tree each.
static std::string MakeUniqueFileName(const std::string& path) {
    static int s_nNext = 0;
    std::string name;
    do name = path + std::to_string(s_nNext++);
    while (g_pDataModel->FindFileId(name));
    return name;
}

// Other tools leave a file alone that the data model has under its own name. Its trees may all be copies by now, with
// names of their own.
static void KeepFileKnown(const std::string& path) { g_pDataModel->FindOrCreateFileId(path); }

static void OwnFile(DmFileId_t file, CMapRootElement& root) {
    g_pDataModel->SetFileFormat(file, "kmap");
    g_pDataModel->SetFileRoot(file, root.GetHandle());
    g_pDataModel->MarkFileLoaded(file);
}

// Through memory, so that the copy is what one gets who loads the file.
static CMapRootElement* CopyTree(IMapFileReference& reference, CMapRootElement& root, const std::string& path) {
    CUtlBuffer buffer;
    reference.PreSave();
    root.PrepareForSave();
    const bool written = g_pDataModel->Serialize(buffer, "binary", "kmap", root.GetHandle());
    root.CleanUpAfterSave();
    reference.PostSave();
    DmElementHandle_t copy;
    if (!written || !g_pDataModel->Unserialize(
                        buffer, "binary", "kmap", MakeUniqueFileName(path), DmIdConflictPolicy_t::AllNewIds, &copy)) {
        Warning("%s can't be copied for another holder.\n", path.c_str());
        return nullptr;
    }
    return g_pDataModel->GetElement<CMapRootElement>(copy);
}

static CMapRootElement* ReadTree(const std::string& path, MapEncoding& encoding) {
    if (K_stricmp_fast(GetFileExtension(path), "kmf") == 0) {
        Warning("Do not load kmf files in tolmer, import to a kmap first!\n");
        return nullptr;
    }
    ReportMapLoadProgress(MAPLOAD_READ, 0);
    // Somebody may still hold an older tree that was read from there.
    const DmFileId_t taken = g_pDataModel->FindFileId(path);
    const DmElementHandle_t oldRoot = g_pDataModel->GetFileRoot(taken);
    CDmElement* element = nullptr;
    DmxHeader_t header;
    // A copy of a map has the same ids, and must not share elements with it.
    const DmFileId_t file =
        g_pDataModel->RestoreFromFile(path, nullptr, "", &element, DmIdConflictPolicy_t::NewId, &header);
    if (!file) return nullptr; // the data model has said why
    auto* root = ElementCast<CMapRootElement>(element);
    if (!root || !root->m_World) {
        Warning("%s is no map: it has no world.\n", path.c_str());
        if (!oldRoot)
            g_pDataModel->RemoveFileId(file);
        else if (element)
            DestroyElementRecursive(element);
        if (oldRoot) g_pDataModel->SetFileRoot(file, oldRoot);
        return nullptr;
    }
    if (K_stricmp_fast(header.format, "kmap") != 0)
        Warning("%s was upconverted from an unspecified format (\"%s\").\n", path.c_str(), header.format.c_str());
    encoding = header.encoding.starts_with("keyvalues2") ? MapEncoding::Text : MapEncoding::Binary;
    if (oldRoot) {
        const DmFileId_t own = g_pDataModel->FindOrCreateFileId(MakeUniqueFileName(path));
        root->SetFileId(own, DmTraversalDepth_t::All, true);
        OwnFile(own, *root);
        g_pDataModel->SetFileRoot(file, oldRoot);
    }
    return root;
}

CMapRootElement* CMapFileManager::LoadOrCopy(MapFile& file, const CMapDoc* closing) {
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
    if (newest) return CopyTree(*newest->reference, *newest->root, file.path);
    file.time = g_pFullFileSystem->GetFileTime(file.path.c_str());
    CMapRootElement* root = ReadTree(file.path, file.encoding);
    if (root && !isDiscarded) file.savedChanges = ++file.changes; // else once the document has closed
    return root;
}

bool CMapFileManager::IsNewest(const MapFile& file, const Holder& holder) {
    return holder.changes == file.changes && !holder.isPrepared;
}

bool CMapFileManager::NoticeOtherPrograms(MapFile& file) {
    const int64_t time = g_pFullFileSystem->GetFileTime(file.path.c_str());
    if (time <= file.time || file.changes != file.savedChanges) return false;
    file.time = time;
    file.savedChanges = ++file.changes;
    return true;
}

// --- Holders --------------------------------------------------------------------------------------------

void CMapFileManager::AddHolder(IMapFileReference& reference, CMapRootElement& root, const std::string& fullPath) {
    const CDisableUndo disableUndo;
    root.FinishLoad();
    RemoveReference(reference);
    const CMapDoc* document = reference.GetHolderDocument();
    const Holder* around = document && document != &reference ? Find(*document).holder : nullptr;
    const auto* node = reference.GetHolderNode();
    MapFile& file = FindOrAddFile(fullPath); // that may have closed it
    file.holders.push_back({.reference = &reference,
                            .node = node ? node->GetHandle() : DmElementHandle_t(),
                            .root = &root,
                            .elements = root.GetFileId(),
                            .changes = file.changes,
                            .isPrepared = around && around->isPrepared});
    reference.SetFileName(fullPath.c_str());
    g_pDataModel->SetFileListener(root.GetFileId(), &root);
    reference.SetRootElement(&root, MapDataReason::Opened);
}

bool CMapFileManager::TakeBack(IMapFileReference& reference, MapFile& file) {
    const auto* node = reference.GetHolderNode();
    const auto found = std::ranges::find_if(file.holders, [&](const Holder& holder) {
        return node && holder.kept && holder.node == node->GetHandle() && IsNewest(file, holder);
    });
    if (found == file.holders.end()) return false;
    const std::unique_ptr<KeptTree> kept = std::move(found->kept);
    RemoveReference(reference); // what it has shown meanwhile
    const Place place = Find(*kept);
    place.holder->reference = &reference;
    place.holder->isActive = true;
    reference.SetFileName(place.file->path.c_str());
    reference.SetRootElement(place.holder->root, MapDataReason::Opened);
    return true;
}

// Beside it, tools may read and write the map.
static bool IsEditorDocument(const IMapFileReference& reference) {
    const CMapDoc* document = reference.GetHolderDocument();
    return document && document == &reference && document->IsFullEditorDocument();
}

bool CMapFileManager::OpenMapFile(IMapFileReference& reference, const char* path) {
    InitDataModelTier();
    const std::string fullPath = FullContentPath(path);
    if (const MapFile* open = FindFile(fullPath)) {
        if (Find(reference).file == open) return false;
        const auto isEditor = [](const Holder& holder) { return IsEditorDocument(*holder.reference); };
        if (IsEditorDocument(reference) && std::ranges::any_of(open->holders, isEditor)) {
            Warning("%s is open in another document already.\n", path);
            return false;
        }
    }
    MapFile& file = FindOrAddFile(fullPath);
    const bool isNewer = NoticeOtherPrograms(file);
    if (TakeBack(reference, file)) return true;
    const CMapDoc* document = reference.GetHolderDocument();
    CMapRootElement* root = LoadOrCopy(file, document == &reference ? document : nullptr);
    if (!root) return CloseWithoutHolders(fullPath), false;
    AddHolder(reference, *root, fullPath);
    if (isNewer) UpdateReferences(reference);
    return true;
}

bool CMapFileManager::OpenNewMapFile(IMapFileReference& reference, const char* path) {
    InitDataModelTier();
    const std::string fullPath = FullContentPath(path);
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
    AddHolder(reference, *root, fullPath);
    return true;
}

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

const CMapFileManager::Holder* CMapFileManager::FindHolderOf(const CMapNode& node) const {
    for (const auto& file : m_Files)
        for (const Holder& holder : file->holders)
            if (holder.elements == node.GetFileId()) return &holder;
    return nullptr;
}

bool CMapFileManager::RemoveReference(IMapFileReference& reference) {
    if (!Find(reference).file) return false;
    const CDisableUndo disableUndo;
    const CMapDoc* document = reference.GetHolderDocument();
    if (document != &reference) document = nullptr;
    if (document)
        for (const auto& file : m_Files)
            for (Holder& holder : file->holders)
                if (holder.editedIn == document) holder.editedIn = nullptr;
    const Place place = Find(reference);
    if (const CMapDoc* editor = FindEditor(*place.holder)) {
        place.holder->kept = std::make_unique<KeptTree>(*editor);
        place.holder->reference = place.holder->kept.get();
        place.holder->isActive = false;
        reference.SetRootElement(nullptr, MapDataReason::Closed);
        return true;
    }
    const std::string path = place.file->path;
    const Holder gone = std::move(*place.holder);
    place.file->holders.erase(place.file->holders.begin() + (place.holder - place.file->holders.data()));
    reference.SetRootElement(nullptr, MapDataReason::Closed); // this may close other files, of prefabs
    g_pDataModel->RemoveFileId(gone.elements);
    KeepFileKnown(path);
    CloseWithoutHolders(path);
    if (document) ForgetEditsOf(*document);
    return true;
}

void CMapFileManager::ForgetEditsOf(const CMapDoc& closed) {
    std::vector<IMapFileReference*> kept;
    for (const auto& file : m_Files)
        for (const Holder& holder : file->holders)
            if (holder.kept && holder.kept->document == &closed) kept.push_back(holder.reference);
    for (IMapFileReference* tree : kept) RemoveReference(*tree);
    std::vector<std::string> changed;
    // Where nobody has the newest tree any longer, what others have edited before counts again, or what is on disk.
    for (const auto& file : m_Files) {
        const auto isThere = [&](const Holder& holder) { return IsNewest(*file, holder) && holder.editedIn; };
        if (file->changes == file->savedChanges || std::ranges::any_of(file->holders, isThere)) continue;
        ++file->changes;
        Holder* newest = FindNewestEdited(*file, [](const Holder&) { return true; });
        changed.push_back(file->path);
        if (!newest) {
            file->savedChanges = file->changes;
            continue;
        }
        newest->changes = file->changes;
        newest->hasLostEdits = false;
    }
    for (const std::string& path : changed)
        if (MapFile* file = FindFile(path); file && !file->holders.empty())
            UpdateReferences(*file->holders[0].reference);
}

void CMapFileManager::HideReference(IMapFileReference& reference) {
    const bool mayComeBack = g_pDataModel->IsUndoEnabled() || g_pDataModel->IsUndoing();
    if (!mayComeBack) return void(RemoveReference(reference));
    const Place place = Find(reference);
    if (!place.holder) return;
    place.holder->isActive = false;
    reference.SetRootElement(nullptr, MapDataReason::Closed);
}

bool CMapFileManager::ShowReferenceAgain(IMapFileReference& reference) {
    const Place place = Find(reference);
    if (!place.holder || place.holder->isActive) return false;
    const auto* node = reference.GetHolderNode();
    if (node && IsShownIn(place.file->path.c_str(), *node)) { // it was moved there
        RemoveReference(reference);
        return false;
    }
    place.holder->isActive = true;
    reference.SetRootElement(place.holder->root, MapDataReason::Opened);
    return true;
}

// --- Changes --------------------------------------------------------------------------------------------

void CMapFileManager::NotifyReferenceModified(IMapFileReference& reference) {
    const auto [file, holder] = Find(reference);
    if (!file || holder->isPrepared || !reference.IsEditOpen()) return;
    // Edits in two places don't come together. Those that this tree never got stay where they are.
    if (holder->changes != file->changes || std::ranges::any_of(file->holders, &Holder::isReplaced))
        Warning("%s was edited in another place, too. Saving it here replaces what was done there.\n",
                file->path.c_str());
    for (Holder& other : file->holders) other.isReplaced = false;
    BecomeNewest(*file, *holder);
    holder->editedIn = reference.GetHolderDocument();
}

void CMapFileManager::BecomeNewest(MapFile& file, Holder& holder) {
    for (Holder& other : file.holders)
        other.hasLostEdits |= holder.changes != file.changes && other.editedIn && other.changes == file.changes;
    holder.changes = ++file.changes;
    holder.hasLostEdits = holder.isReplaced = false;
}

void CMapFileManager::SetPrepared(const CMapDoc& document) {
    for (const auto& file : m_Files)
        for (Holder& holder : file->holders) holder.isPrepared |= holder.reference->GetHolderDocument() == &document;
}

bool CMapFileManager::HasUnsavedChanges(const IMapFileReference& reference) const {
    const auto [file, holder] = Find(reference);
    return file && (holder->hasLostEdits || holder->changes > file->savedChanges);
}

std::vector<CMapFileManager::Unsaved_t> CMapFileManager::GetUnsavedMaps() const {
    std::vector<Unsaved_t> maps;
    for (const auto& file : m_Files)
        for (const Holder& holder : file->holders)
            if (holder.editedIn && (holder.hasLostEdits || holder.changes > file->savedChanges))
                maps.push_back({file->path, holder.root});
    return maps;
}

bool CMapFileManager::PushReferenceChanges(IMapFileReference& reference) {
    const auto [file, holder] = Find(reference);
    if (!file || holder->changes != file->changes) return false;
    UpdateReferences(reference);
    return true;
}

void CMapFileManager::UpdateReferences(const IMapFileReference& reference) {
    MapFile* changed = Find(reference).file;
    if (!changed) return;
    NoticeOtherPrograms(*changed);
    const std::string path = changed->path;
    std::vector<IMapFileReference*> outdated;
    for (const Holder& holder : changed->holders) {
        if (holder.changes == changed->changes || holder.isPrepared || !holder.reference->AcceptsReferenceUpdates())
            continue;
        if (holder.hasLostEdits)
            Warning(
                "%s was changed in two places. %s still shows what was edited there, but doesn't save it. To save it "
                "over the other changes, edit the map there once more.\n",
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
        CMapRootElement* root = LoadOrCopy(*FindFile(path));
        if (!root) return;
        root->FinishLoad();
        const auto [file, holder] = findOutdated();
        if (!holder) {
            g_pDataModel->RemoveFileId(root->GetFileId());
            continue;
        }
        const DmFileId_t oldElements = std::exchange(holder->elements, root->GetFileId());
        holder->root = root;
        holder->changes = file->changes;
        if (file->changes == file->savedChanges) holder->editedIn = nullptr; // else the newer tree has its edits
        other->SetRootElement(nullptr, MapDataReason::Closed);
        g_pDataModel->RemoveFileId(oldElements);
        KeepFileKnown(path);
        g_pDataModel->SetFileListener(root->GetFileId(), root);
        other->SetRootElement(root, MapDataReason::Updated);
    }
}

// --- Saving ---------------------------------------------------------------------------------------------

bool CMapFileManager::SaveMapFile(IMapFileReference& reference, MapEncoding encoding, const char* path) {
    const Place place = Find(reference);
    if (!place.file) {
        Warning("There is no open map to save.\n");
        return false;
    }
    const std::string target = path ? FullContentPath(path) : place.file->path;
    if (g_pFullFileSystem->IsFileInReadOnlySearchPath(target.c_str())) {
        Warning("%s lies in a folder that the tools must not change.\n", target.c_str());
        return false;
    }
    if (place.holder->isPrepared && !K_stricmp_fast(target, place.file->path)) {
        Warning("%s was prepared for its build. That can't be saved in its place.\n", target.c_str());
        return false;
    }
    CMapRootElement& root = *place.holder->root;
    {
        const CDisableUndo disableUndo;
        reference.PreSave();
        root.PrepareForSave();
        const bool saved = g_pDataModel->SaveToFile(
            target, nullptr, encoding == MapEncoding::Text ? "keyvalues2" : "binary", "kmap", &root);
        root.CleanUpAfterSave();
        reference.PostSave();
        if (!saved) return false;
    }
    const auto [file, holder] = Find(reference);
    if (!file || K_stricmp_fast(target, file->path) != 0) return ReadAgain(target), true;
    if (holder->hasLostEdits) {
        for (Holder& other : file->holders) other.isReplaced |= other.editedIn && IsNewest(*file, other);
        BecomeNewest(*file, *holder);
    }
    file->savedChanges = holder->changes;
    file->encoding = encoding;
    file->time = g_pFullFileSystem->GetFileTime(target.c_str());
    for (Holder& other : file->holders) {
        if (other.changes == holder->changes) other.hasLostEdits = false;
        if (other.changes <= holder->changes && !other.hasLostEdits) other.editedIn = nullptr;
    }
    PushReferenceChanges(reference);
    return true;
}

void CMapFileManager::ReadAgain(const std::string& fullPath) {
    MapFile* file = FindFile(fullPath);
    if (!file || file->holders.empty()) return;
    for (Holder& holder : file->holders) holder.hasLostEdits |= holder.editedIn && holder.changes == file->changes;
    file->savedChanges = ++file->changes;
    UpdateReferences(*file->holders[0].reference);
}

IMapFileReference* CMapFileManager::FindEdited(MapFile& file, const CMapDoc& document) {
    const auto isIt = [&](const Holder& holder) {
        const bool isUnsaved = holder.isReplaced || (!holder.hasLostEdits && holder.changes > file.savedChanges);
        return isUnsaved && holder.editedIn == &document && holder.reference != &document;
    };
    const auto newest = std::ranges::max_element(
        file.holders, {}, [&](const Holder& holder) { return isIt(holder) ? holder.changes : 0; });
    return newest != file.holders.end() && isIt(*newest) ? newest->reference : nullptr;
}

bool CMapFileManager::HasEditedMaps(const CMapDoc& document) const {
    return std::ranges::any_of(m_Files, [&](const auto& file) { return FindEdited(*file, document); });
}

bool CMapFileManager::SaveEditedMaps(const CMapDoc& document) {
    std::vector<std::string> paths; // what one shows may be replaced when another one is saved
    for (const auto& file : m_Files)
        if (FindEdited(*file, document)) paths.push_back(file->path);
    bool saved = true;
    for (const std::string& path : paths) {
        MapFile* file = FindFile(path);
        IMapFileReference* reference = file ? FindEdited(*file, document) : nullptr;
        if (reference) saved &= SaveMapFile(*reference, file->encoding);
    }
    return saved;
}
