#include "mapdoc/maptrees.h"

#include "datamodel/derivedids.h"
#include "datamodel/encodings.h"
#include "datamodel/framework.h"
#include "datamodel/savedids.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/mapdoc.h"
#include "morv0/hash.h"
#include "morv0/logging.h"

void BeginEditing() {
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

void KeepFileKnown(const std::string& path) { g_pDataModel->FindOrCreateFileId(path); }

void OwnFile(DmFileId_t file, CMapRootElement& root) {
    g_pDataModel->SetFileFormat(file, "kmap");
    g_pDataModel->SetFileRoot(file, root.GetHandle());
    g_pDataModel->MarkFileLoaded(file);
}

// The map is prepared for that, and gets back what it had. While a step of another map is undone, this would be an
// edit.
static bool WriteTree(IMapFileReference& reference, CMapRootElement& root, CUtlBuffer& buffer) {
    g_pDataModel->SetFileListener(root.GetFileId(), nullptr);
    reference.PreSave();
    root.PrepareForSave();
    const bool written = g_pDataModel->Serialize(buffer, "binary", "kmap", root.GetHandle());
    root.CleanUpAfterSave();
    reference.PostSave();
    g_pDataModel->SetFileListener(root.GetFileId(), &root);
    return written;
}

CMapRootElement* CopyTree(IMapFileReference& reference, CMapRootElement& root, const std::string& path) {
    CUtlBuffer buffer;
    const bool written = WriteTree(reference, root, buffer);
    DmElementHandle_t copy;
    if (!written || !g_pDataModel->Unserialize(
                        buffer, "binary", "kmap", MakeUniqueFileName(path), DmIdConflictPolicy_t::AllNewIds, &copy)) {
        Warning("%s can't be copied for another holder.\n", path.c_str());
        return nullptr;
    }
    auto* copiedRoot = g_pDataModel->GetElement<CMapRootElement>(copy);
    // Binary documents leave out its id, and texts have it.
    const CDmElement *prefix = GetPrefixElement(&root), *copiedPrefix = GetPrefixElement(copiedRoot);
    if (prefix && copiedPrefix) SetSavedId(*copiedPrefix, GetSavedId(*prefix));
    return copiedRoot;
}

static MapEncoding GetEncoding(const DmxHeader_t& header) {
    return header.encoding.starts_with("keyvalues2") ? MapEncoding::Text : MapEncoding::Binary;
}

std::optional<MapEncoding> FindEncoding(const std::string& path) {
    constexpr int kHeaderBytes = 168;
    CUtlBuffer buffer;
    DmxHeader_t header;
    const bool isRead = g_pFullFileSystem->ReadFile(path.c_str(), nullptr, buffer, kHeaderBytes) &&
                        CDmDocuments::ReadDmxHeader(buffer, &header);
    return isRead ? std::optional(GetEncoding(header)) : std::nullopt;
}

// Some texts leave out the ids of most elements. Two people who edit such a map must not give them different ones.
static DmElementId_t GetSourceOfIds(const std::string& path) {
    CBufferString name;
    const bool isOfMod = g_pFullFileSystem->FullPathToRelativePath(path.c_str(), nullptr, &name);
    std::string source = isOfMod ? name.Get() : path;
    FixupPathName(source, '/');
    return {MD5(LowerText(source))}; // however it was typed
}

CMapRootElement* ReadTree(const std::string& path, MapEncoding& encoding) {
    if (K_stricmp_fast(GetFileExtension(path), "kmf") == 0) {
        Warning("Do not load kmf files in tolmer, import to a kmap first!\n");
        return nullptr;
    }
    ReportMapLoadProgress(MAPLOAD_READ, 0);
    // Somebody may still hold an older tree that was read from there.
    const DmFileId_t older = g_pDataModel->FindFileId(path);
    const bool isHeld = bool(g_pDataModel->GetFileRoot(older));
    if (isHeld) g_pDataModel->SetFileName(older, MakeUniqueFileName(path));
    const auto fail = [&](DmFileId_t file) -> CMapRootElement* {
        g_pDataModel->RemoveFileId(file);
        if (isHeld) g_pDataModel->SetFileName(older, path);
        return nullptr;
    };
    CDmElement* element = nullptr;
    DmxHeader_t header;
    const CDmDerivedIds ids(GetSourceOfIds(path));
    // A copy of a map has the same ids, and must not share elements with it. It is saved with them again.
    const DmFileId_t file =
        g_pDataModel->RestoreFromFile(path, nullptr, "", &element, DmIdConflictPolicy_t::NewId, &header);
    if (!file) return fail(file); // the data model has said why
    auto* root = ElementCast<CMapRootElement>(element);
    if (!root || !root->m_World) {
        Warning("%s is no map: it has no world.\n", path.c_str());
        return fail(file);
    }
    if (K_stricmp_fast(header.format, "kmap") != 0)
        Warning("%s was upconverted from an unspecified format (\"%s\").\n", path.c_str(), header.format.c_str());
    encoding = GetEncoding(header);
    return root;
}
