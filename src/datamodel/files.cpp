// Files as the data model knows them: whose elements belong together.

#include "common/contentpaths.h"
#include "datamodel/filerecord.h"
#include "datamodel/graph.h"
#include "datamodel/leftelements.h"
#include "datamodel/savedids.h"

// One name for each file, however it was asked for, but for its letter case.
static std::string GetFullFileName(TextView name) {
    // A name that can't be made absolute is used as it was given.
    return MakeAbsoluteFilePath(name, "CONTENT").value_or(std::string(name));
}

template <class T, int INDEX_BITS> static int GetSlot(const DmHandleTable<T, INDEX_BITS>&, DmHandle<T> handle) {
    // The low INDEX_BITS bits are the slot: with 16 of them, 0x30005 lies in slot 5.
    return int(handle.value & ((1u << INDEX_BITS) - 1));
}

void CDataModel::RenameFile(DmFileId_t id, CUtlSymbolLarge name) {
    // The id must be that of an existing record. Several files may share a name, so the entry is
    // sought by id among those of the old name, before that name is overwritten. An invalid name
    // leaves the file out of the index, as RemoveFileRecord needs.
    DmFileRecord_t& file = *m_Files.Get(id);
    const auto [begin, end] = m_FilesByName.equal_range(file.name.String());
    const auto old = std::find_if(begin, end, [id](const auto& entry) { return entry.second == id; });
    if (old != end) m_FilesByName.erase(old);
    file.name = name;
    if (name.IsValid()) m_FilesByName.emplace(name.String(), id);
}

void CDataModel::RemoveFileRecord(DmFileId_t id) {
    const DmFileRecord_t* file = m_Files.Get(id);
    if (!file) return;
    // Takes the file out of m_FilesByName while the record with its name still exists.
    RenameFile(id, {});
    ForgetSavedIds(id);
    delete file;
    m_Files.Remove(id);
}

DmFileId_t CDataModel::FindFileId(TextView name) const {
    const std::string path = name.empty() ? "" : GetFullFileName(name);
    const auto [begin, end] = m_FilesByName.equal_range(path);
    // SetFileName doesn't look whether a name is in use. Of files with the same name the one in
    // the lowest slot is found, so slot 3 wins over slot 7.
    const auto first = std::min_element(begin, end, [this](const auto& a, const auto& b) {
        return GetSlot(m_Files, a.second) < GetSlot(m_Files, b.second);
    });
    return first == end ? DmFileId_t() : first->second;
}

DmFileId_t CDataModel::FindOrCreateFileId(TextView name) {
    if (name.empty()) return {};
    // A file that was unloaded keeps its record and name, so it is found here under its old id and
    // counts as loaded again.
    if (const DmFileId_t found = FindFileId(name)) return MarkFileLoaded(found), found;
    auto* record = new DmFileRecord_t;
    const DmFileId_t file = m_Files.Add(record);
    // No room for another file: the record is dropped and the null id returned.
    if (!file) return delete record, file;
    RenameFile(file, GetSymbol(GetFullFileName(name)));
    return file;
}

DmFileId_t CDataModel::GetFileId(int slot) const {
    return slot >= 0 && slot < m_Files.SlotCount() && m_Files.Get(m_Files.At(slot)) ? m_Files.At(slot) : DmFileId_t();
}

// --- What is known of a file ----------------------------------------------------------------------------

const char* CDataModel::GetFileName(DmFileId_t id) const {
    const DmFileRecord_t* file = m_Files.Get(id);
    return file ? file->name.String() : nullptr;
}
void CDataModel::SetFileName(DmFileId_t id, TextView name) {
    if (m_Files.Get(id)) RenameFile(id, GetSymbol(GetFullFileName(name)));
}

const char* CDataModel::GetFileFormat(DmFileId_t id) const {
    const DmFileRecord_t* file = m_Files.Get(id);
    return file ? file->format.String() : nullptr;
}
void CDataModel::SetFileFormat(DmFileId_t id, TextView format) {
    if (DmFileRecord_t* file = m_Files.Get(id)) file->format = GetSymbol(format);
}

DmElementHandle_t CDataModel::GetFileRoot(DmFileId_t id) const {
    const DmFileRecord_t* file = m_Files.Get(id);
    return file ? file->root.Get() : DmElementHandle_t();
}
void CDataModel::SetFileRoot(DmFileId_t id, DmElementHandle_t root) {
    if (DmFileRecord_t* file = m_Files.Get(id)) file->root = root;
}

int64_t CDataModel::GetFileTimeStamp(DmFileId_t id) const {
    const DmFileRecord_t* file = m_Files.Get(id);
    return file ? file->timeStamp : 0;
}
void CDataModel::SetFileTimeStamp(DmFileId_t id, int64_t time) {
    if (DmFileRecord_t* file = m_Files.Get(id)) file->timeStamp = time;
}

int CDataModel::GetFileElementCount(DmFileId_t id) const {
    const DmFileRecord_t* file = m_Files.Get(id);
    return file ? file->elementCount : 0;
}
void CDataModel::CountFileElement(DmFileId_t id, int change) {
    // FindFileElements stops searching once it has found this many, so whatever adds an element to
    // a file or takes one away must count it. Hidden elements remain counted.
    if (DmFileRecord_t* file = m_Files.Get(id)) file->elementCount += change;
}

bool CDataModel::IsFileLoaded(DmFileId_t id) const {
    const DmFileRecord_t* file = m_Files.Get(id);
    return file && file->isLoaded;
}
void CDataModel::MarkFileLoaded(DmFileId_t id) {
    if (DmFileRecord_t* file = m_Files.Get(id)) file->isLoaded = true;
}
void CDataModel::SetFileOrphanCheck(DmFileId_t id, bool check) {
    DmFileRecord_t* file = m_Files.Get(id);
    if (!file) return;
    file->orphanCheck = check;
    // What counts as an orphan may now differ for all elements of the file, not just for those
    // noted one by one.
    m_bAllNoted = true;
}

void CDataModel::SetFileListener(DmFileId_t id, IDmFileListener* listener) {
    if (DmFileRecord_t* file = m_Files.Get(id)) file->listener = listener;
}
void CDataModel::NotifyFileEdited(DmFileId_t id) {
    // Changes made while undo is off, such as those of UnloadFileElements, are not reported as
    // edits; those made by undo itself are.
    const DmFileRecord_t* file = IsUndoEnabled() || IsUndoing() ? m_Files.Get(id) : nullptr;
    if (file && file->listener) file->listener->OnFileEdited();
}

// --- Closing --------------------------------------------------------------------------------------------

// By another file, or perhaps by what undo keeps of it.
static bool IsNeededElsewhere(const CDmElement& element) {
    if (g_LeftElements.contains(element.GetHandle())) return true;
    // References from within the file don't count as a need.
    for (const CDmAttribute& referrer : g_pDataModel->GetReferringAttributes(element.GetHandle()))
        if (referrer.GetOwner()->GetFileId() != element.GetFileId()) return true;
    return false;
}

// The elements of a file, also hidden ones, in the order of their handles. Most files were read in one go, so that all
// lie near the root; a map has hundreds of files and a million elements.
template <class Elements> static std::vector<DmElementHandle_t> FindFileElements(const Elements& all, DmFileId_t file) {
    std::vector<DmElementHandle_t> found;
    const int count = g_pDataModel->GetFileElementCount(file);
    // Without a root in the table the search starts at the end at the latest, and runs towards the
    // front.
    const int root = std::min(GetSlot(all, g_pDataModel->GetFileRoot(file)), all.SlotCount()); // in front of it
    const auto look = [&](int slot) {
        const CDmElement* element = all.GetEvenIfInvalid(all.At(slot));
        if (element && element->GetFileId() == file) found.push_back(all.At(slot));
    };
    // Searches outwards from the root: with the root in slot 10 it looks at 9 and 10, then 8 and
    // 11, and stops as soon as all counted elements are found. The break ends it when the table
    // has fewer than the count says.
    for (int before = root - 1, behind = root; int(found.size()) < count; --before, ++behind) {
        if (before < 0 && behind >= all.SlotCount()) break;
        if (before >= 0) look(before);
        if (behind < all.SlotCount()) look(behind);
    }
    // The search jumps from side to side, so the order of the slots is restored here.
    std::ranges::sort(found, {}, [&](DmElementHandle_t handle) { return GetSlot(all, handle); });
    return found;
}

void CDataModel::UnloadFileElements(DmFileId_t id, DmUnloadMode_t mode) {
    const CDisableUndo disableUndo;
    SetFileListener(id, nullptr); // which may be one of them
    // The handles are gathered beforehand, since unloading changes the table and may take further
    // elements with it.
    for (const DmElementHandle_t handle : FindFileElements(m_Elements, id)) {
        const CDmElement* element = m_Elements.GetEvenIfInvalid(handle);
        if (!element || element->GetFileId() != id) continue; // it has gone with another one
        // Other files keep their references. But what undo has hidden would come back without a file.
        const bool waits = !element->IsHidden() && IsNeededElsewhere(*element);
        // UnloadElement passes over invalid handles, so hidden elements are made reachable when
        // all must go. In the other modes they stay hidden, for undo.
        if (mode == DmUnloadMode_t::Destroy) ShowHandle(handle);
        UnloadElement(handle, waits ? DmUnloadMode_t::Reserve : mode);
    }
    // The record itself stays, so that name, format and id outlast the elements.
    if (DmFileRecord_t* file = m_Files.Get(id)) {
        file->isLoaded = false;
        file->root = {};
    }
}

// Handles that somebody still holds wait for the file to be read again; the others are given up.
void CDataModel::UnloadFile(DmFileId_t id) { UnloadFileElements(id, DmUnloadMode_t::ReserveIfReferred); }

void CDataModel::DestroyFileTree(DmFileId_t id) {
    CDmElement* root = GetElement(GetFileRoot(id));
    if (!root || root->GetFileId() != id) return;
    // Reaches what the root leads to within the file, and nothing else of it. Children come first
    // because an element loses its references when it is unloaded.
    DmWalk tree(root, {.sameFileOnly = true, .childrenFirst = true});
    while (const CDmElement* element = tree.Next())
        UnloadElement(element->GetHandle(),
                      IsNeededElsewhere(*element) ? DmUnloadMode_t::Reserve : DmUnloadMode_t::Destroy);
}

void CDataModel::RemoveFileId(DmFileId_t id) {
    // The record must still exist here: the search for the elements takes their count and the root
    // from it.
    if (IsFileLoaded(id)) UnloadFileElements(id, DmUnloadMode_t::Destroy);
    if (GetFileElementCount(id) > 0) m_bAllNoted = true; // those that are left are in no file from now on
    RemoveFileRecord(id);
}

void CDataModel::RemoveFileIdAndTree(DmFileId_t id) {
    // Unlike RemoveFileId, this leaves elements of the file that the root doesn't lead to.
    if (IsFileLoaded(id)) DestroyFileTree(id);
    m_bAllNoted = true; // the others are in no file from now on
    RemoveFileRecord(id);
}
