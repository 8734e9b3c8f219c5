/*
 * Keeps one list of loaded maps, s_Files, and shares one element tree among the references that
 * open the same path. Opening takes the reference out of its old file, makes the path a full one
 * and looks it up in the list; only a path that isn't there is loaded. Closing drops the reference
 * and unloads the file when no other is left. Saving finds the file through the reference, so the
 * reference must have opened one before.
 */
#include "mapdoc/mapfiles.h"

#include "common/contentpaths.h"
#include "datamodel/framework.h"
#include "formatupdaters/datamodeltier.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"

namespace {

struct MapFile {
    std::string path;
    DmFileId_t file;
    CMapRootElement* root;
    std::vector<IMapFileReference*> references;
    // Set while a close runs, so that a nested close of the same file leaves the unloading to the
    // outer one.
    bool isClosing = false;
};
std::vector<std::unique_ptr<MapFile>> s_Files;

std::string FullContentPath(const char* path) {
    CBufferString full;
    std::string text = path;
    // A relative "maps/room.kmap" becomes the full path of the file that is found. If none is
    // found, the first CONTENT folder is put before it. An absolute path that isn't found stays as
    // it is.
    if (g_pFullFileSystem->RelativePathToFullPath(path, "CONTENT", &full)) {
        text = full.Get();
    } else if (!K_IsAbsolutePath(path)) { // a new file belongs to the active mod
        const CUtlVector<CUtlString> folders = GetSearchPathList("CONTENT");
        if (!folders.empty()) text = ComposeFileName(folders[0], path);
    }
    FixupPathName(text, '/');
    return text;
}

MapFile* Find(const IMapFileReference& reference) {
    for (const auto& file : s_Files)
        if (std::ranges::count(file->references, &reference)) return file.get();
    return nullptr;
}

void AddReference(MapFile& file, IMapFileReference& reference) {
    file.references.push_back(&reference);
    // The name goes first, so that the reference knows its path when the root arrives.
    reference.SetFileName(file.path.c_str());
    reference.SetRootElement(file.root);
}

// Elements can only be made then.
void BeginEditing() {
    if (g_pDmElementFramework->GetPhase() != DmFrameworkPhase_t::Edit) g_pDmElementFramework->BeginEdit();
}

} // namespace

bool OpenMapFile(IMapFileReference& reference, const char* path) {
    InitDataModelTier();
    // This comes before anything that can fail: after false, the reference has no file, not even
    // its former one.
    CloseMapFile(reference);
    const std::string fullPath = FullContentPath(path);
    const auto open =
        std::ranges::find_if(s_Files, [&](const auto& file) { return !K_stricmp_fast(file->path, fullPath); });
    if (open != s_Files.end()) {
        const auto isEdited = [](const IMapFileReference* other) { return other->IsEditOpen(); };
        // Prefabs that only show the map may share it with one editing document; a second editing
        // one is refused.
        if (reference.IsEditOpen() && std::ranges::any_of((*open)->references, isEdited)) {
            Warning("%s is open in another document already.\n", path);
            return false;
        }
        return AddReference(**open, reference), true;
    }

    if (K_stricmp_fast(GetFileExtension(fullPath), "kmf") == 0) {
        Warning("Do not load kmf files in tolmer, import to a kmap first!\n");
        return false;
    }
    const CDisableUndo disableUndo;
    BeginEditing();
    CDmElement* element = nullptr;
    // A copy of a map has the same ids, and must not share elements with it.
    const DmFileId_t file = g_pDataModel->RestoreFromFile(fullPath, nullptr, "", &element, DmIdConflictPolicy_t::NewId);
    if (!file) return false; // the data model has said why
    auto* root = ElementCast<CMapRootElement>(element);
    // The cast gives null for a root of another class. The file is loaded by then, so it must be
    // removed again.
    if (!root || !root->m_World) {
        Warning("%s is no map: it has no world.\n", path);
        g_pDataModel->RemoveFileId(file);
        return false;
    }
    root->FinishLoad();
    s_Files.push_back(std::make_unique<MapFile>(MapFile{fullPath, file, root, {}, false}));
    AddReference(*s_Files.back(), reference);
    return true;
}

bool OpenNewMapFile(IMapFileReference& reference, const char* path) {
    InitDataModelTier();
    CloseMapFile(reference);
    const std::string fullPath = FullContentPath(path);
    // The data model is asked instead of s_Files, so a file that something else has loaded is
    // refused too.
    if (g_pDataModel->IsFileLoaded(g_pDataModel->FindFileId(fullPath))) {
        Warning("%s is open already.\n", path);
        return false;
    }
    const CDisableUndo disableUndo;
    BeginEditing();
    const DmFileId_t file = g_pDataModel->FindOrCreateFileId(fullPath);
    auto* root = g_pDataModel->CreateElement<CMapRootElement>("", file);
    if (!root) return false;
    g_pDataModel->SetFileFormat(file, "kmap");
    g_pDataModel->SetFileRoot(file, root->GetHandle());
    g_pDataModel->MarkFileLoaded(file);
    root->FinishLoad();
    s_Files.push_back(std::make_unique<MapFile>(MapFile{fullPath, file, root, {}, false}));
    AddReference(*s_Files.back(), reference);
    return true;
}

void CloseMapFile(IMapFileReference& reference) {
    MapFile* file = Find(reference);
    if (!file) return;
    const CDisableUndo disableUndo;
    std::erase(file->references, &reference);
    // This may close other files, of prefabs, and these may show this one.
    const bool isOuter = !std::exchange(file->isClosing, true);
    reference.SetRootElement(nullptr);
    // If a nested call went on from here, it would delete the file that the outer call still uses.
    if (!isOuter) return;
    file->isClosing = false;
    if (!file->references.empty()) { // the others go on showing it
        // The world may have left with the document of the closed reference. The first one that
        // remains then gets the root again and can show it.
        if (!file->root->m_World->GetMapDoc()) file->references.front()->SetRootElement(file->root);
        return;
    }
    file->root->m_World->ShowInDocument(nullptr);
    // The id is copied because the next line deletes the MapFile.
    const DmFileId_t id = file->file;
    std::erase_if(s_Files, [&](const auto& other) { return other.get() == file; });
    g_pDataModel->RemoveFileId(id);
}

bool SaveMapFile(IMapFileReference& reference, const char* path, MapEncoding encoding) {
    const MapFile* file = Find(reference);
    if (!file) {
        Warning("There is no open map to save.\n");
        return false;
    }
    // A save to another path doesn't change file->path: the next one without a path goes to the
    // old place.
    const std::string target = path ? FullContentPath(path) : file->path;
    if (g_pFullFileSystem->IsFileInReadOnlySearchPath(target.c_str())) {
        Warning("%s lies in a folder that the tools must not change.\n", target.c_str());
        return false;
    }
    const CDisableUndo disableUndo;
    reference.PreSave();
    const bool saved = g_pDataModel->SaveToFile(
        target, nullptr, encoding == MapEncoding::Text ? "keyvalues2" : "binary", "kmap", file->root);
    // Runs after a failed save as well, so each PreSave has its PostSave.
    reference.PostSave();
    return saved;
}
