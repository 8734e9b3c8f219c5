/*
 * Keeps, file by file, two maps that mirror each other: from an element to the id it is saved
 * with, and from that id back to the element. Setting and forgetting change both, while the
 * lookups ask the data model whether an entry still holds, as an element may have left the file
 * since. Ids of unloaded elements lie in a map of their own, by handle alone.
 */
#include "datamodel/savedids.h"

#include "datamodel/element.h"

#include <unordered_map>

namespace {
struct FileIds {
    std::unordered_map<DmElementHandle_t, DmElementId_t> ids;
    std::unordered_map<DmElementId_t, DmElementHandle_t> elements;
};
} // namespace

static auto& s_Files = *new std::unordered_map<DmFileId_t, FileIds>; // as long as the data model
static auto& s_Unloaded = *new std::unordered_map<DmElementHandle_t, DmElementId_t>;

template <class Map, class Key> static auto* Find(Map& map, const Key& key) {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : &found->second;
}

static bool IsInFile(DmElementHandle_t handle, DmFileId_t file) {
    const CDmElement* element = g_pDataModel->GetElement(handle);
    return element && element->GetFileId() == file;
}

const DmElementId_t& GetSavedId(const CDmElement& element) {
    const FileIds* file = Find(s_Files, element.GetFileId());
    const DmElementId_t* id = file ? Find(file->ids, element.GetHandle()) : nullptr;
    return id && !IsInFile(g_pDataModel->FindElement(*id), element.GetFileId()) ? *id : element.GetId();
}

const DmElementId_t* GetSavedId(DmElementHandle_t handle) {
    if (const CDmElement* element = g_pDataModel->GetElement(handle)) return &GetSavedId(*element);
    const DmElementId_t* id = Find(s_Unloaded, handle);
    return id ? id : g_pDataModel->GetUnloadedElementId(handle);
}

void SetSavedId(const CDmElement& element, const DmElementId_t& id) {
    FileIds& file = s_Files[element.GetFileId()];
    const auto [place, isNew] = file.elements.try_emplace(id, element.GetHandle());
    // A present holder is left in place by try_emplace. If it is still in the file, the call does
    // nothing, also when it is the element itself.
    if (!isNew && IsInFile(place->second, element.GetFileId())) return;
    if (!isNew) file.ids.erase(place->second);
    place->second = element.GetHandle();
    const DmElementId_t former = std::exchange(file.ids[element.GetHandle()], id);
    // Going from id A to B must drop A, or a search for A would still find the element.
    if (former && former != id) file.elements.erase(former);
}

DmElementHandle_t FindElementBySavedId(const DmElementId_t& id) {
    for (const auto& [file, ids] : s_Files)
        if (const DmElementHandle_t* element = Find(ids.elements, id); element && IsInFile(*element, file))
            return *element;
    return {};
}

void ForgetSavedId(const CDmElement& element) {
    FileIds* file = Find(s_Files, element.GetFileId());
    // The default iterator only gives both branches one type; it is never compared, as the next
    // line tests the file first.
    const auto id = file ? file->ids.find(element.GetHandle()) : decltype(file->ids.end())();
    if (!file || id == file->ids.end()) return;
    // The reverse entry goes first, because its key is read through the iterator.
    file->elements.erase(id->second);
    file->ids.erase(id);
}

void ForgetSavedIds(DmFileId_t file) { s_Files.erase(file); }

void KeepSavedIdOfUnloaded(DmElementHandle_t element, const DmElementId_t& id) { s_Unloaded[element] = id; }
void ForgetSavedIdOfUnloaded(DmElementHandle_t element) { s_Unloaded.erase(element); }
