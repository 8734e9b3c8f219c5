// Who refers to whom, and what happens to elements that nobody refers to any more.

#include "datamodel/references.h"

#include "datamodel/datamodel.h"
#include "datamodel/filerecord.h"
#include "datamodel/graph.h"
#include "morv0/logging.h"

#include <algorithm>
#include <chrono>

// --- Records --------------------------------------------------------------------------------------------

void DmElementRefRecord_t::AddAttribute(DmAttributeHandle_t attribute) {
    if (m_hFirst) {
        if (!m_pFurther) m_pFurther = std::make_unique<FurtherAttributes>();
        m_pFurther->Add(m_hFirst);
    }
    m_hFirst = attribute;
}

void DmElementRefRecord_t::RemoveAttribute(DmAttributeHandle_t attribute) {
    if (m_hFirst == attribute) {
        m_hFirst = {};
        if (!m_pFurther) return;
        m_hFirst = m_pFurther->handles.back();
        m_pFurther->RemoveAt(int(m_pFurther->handles.size()) - 1);
    } else if (m_pFurther) {
        m_pFurther->Remove(attribute);
    }
    if (m_pFurther && m_pFurther->count == 0) m_pFurther.reset();
}

constexpr size_t kShortList = 32;

void DmElementRefRecord_t::FurtherAttributes::Add(DmAttributeHandle_t attribute) {
    handles.push_back(attribute);
    ++count;
    if (!places.empty())
        places.emplace(attribute, int(handles.size()) - 1);
    else if (handles.size() > kShortList)
        FindPlaces();
}

void DmElementRefRecord_t::FurtherAttributes::Remove(DmAttributeHandle_t attribute) {
    if (places.empty()) {
        const auto found = std::ranges::find(handles, attribute);
        if (found != handles.end()) RemoveAt(int(found - handles.begin()));
        return;
    }
    for (auto found = places.find(attribute); found != places.end(); found = places.find(attribute)) {
        const int place = found->second;
        places.erase(found);
        if (place < int(handles.size()) && handles[place] == attribute) return RemoveAt(place);
    }
}

void DmElementRefRecord_t::FurtherAttributes::RemoveAt(int place) {
    handles[place] = {};
    --count;
    while (!handles.empty() && !handles.back()) handles.pop_back();
    if (std::max(handles.size(), places.size()) <= 2 * size_t(count) + kShortList) return;
    std::erase(handles, DmAttributeHandle_t());
    FindPlaces();
}

void DmElementRefRecord_t::FurtherAttributes::FindPlaces() {
    places.clear();
    if (handles.size() <= kShortList) return;
    for (size_t i = 0; i < handles.size(); ++i) places.emplace(handles[i], int(i));
}

void DmReferrers::Iterator::Find() {
    m_pAttribute = nullptr;
    for (; m_pRecord && m_nIndex < m_pRecord->GetPlaceCount(); ++m_nIndex)
        if ((m_pAttribute = g_pDataModel->GetAttribute(m_pRecord->GetAttribute(m_nIndex)))) return;
}

template <DmHandleRefKind_t Kind> void CDmHandleRef<Kind>::Set(DmElementHandle_t handle) {
    if (handle == m_hElement) return;
    g_pDataModel->RemoveReference(m_hElement, Kind);
    g_pDataModel->AddReference(m_hElement = handle, Kind);
}
template class CDmHandleRef<DmHandleRefKind_t::Weak>;
template class CDmHandleRef<DmHandleRefKind_t::Strong>;
template class CDmHandleRef<DmHandleRefKind_t::Undo>;

// --- Counting -------------------------------------------------------------------------------------------

DmElementRefRecord_t* CDataModel::FindRecord(DmElementHandle_t handle) const {
    if (CDmElement* element = m_Elements.GetEvenIfInvalid(handle)) return &element->m_Record;
    const auto id = m_UnloadedIds.find(handle);
    if (id == m_UnloadedIds.end()) return nullptr;
    return const_cast<DmElementRefRecord_t*>(&m_Unloaded.find(id->second)->second);
}

// Elements in no file are never destroyed for want of references.
bool CDataModel::MayBeOrphaned(DmElementHandle_t handle) const {
    const CDmElement* element = GetElement(handle);
    if (!element) return true;
    const DmFileRecord_t* file = m_Files.Get(element->GetFileId());
    return file && file->orphanCheck;
}

void CDataModel::AddReference(DmElementHandle_t handle, DmHandleRefKind_t kind) {
    DmElementRefRecord_t* record = FindRecord(handle);
    if (!record) return;
    const bool mayReturn = kind == DmHandleRefKind_t::Undo
                               ? record->Count(kind) == 0
                               : record->m_bReferenced && !record->HasAttributes() && record->Count(kind) == 0;
    ++record->Count(kind);
    if (kind == DmHandleRefKind_t::Weak) return;
    record->m_bReferenced = true;
    if (mayReturn && MayBeOrphaned(handle)) RequestOrphanSearch();
}

void CDataModel::RemoveReference(DmElementHandle_t handle, DmHandleRefKind_t kind) {
    DmElementRefRecord_t* record = FindRecord(handle);
    if (!record || record->Count(kind) == 0) return;
    --record->Count(kind);
    const bool mayGo = record->Count(kind) == 0 && (kind == DmHandleRefKind_t::Undo || !record->HasAttributes());
    if (kind != DmHandleRefKind_t::Weak && mayGo && MayBeOrphaned(handle)) RequestOrphanSearch();
}

void CDataModel::AddAttributeReference(DmElementHandle_t handle, CDmAttribute& attribute) {
    DmElementRefRecord_t* record = attribute.GetOwner()->IsHidden() ? nullptr : FindRecord(handle);
    if (!record) return;
    const bool mayReturn =
        record->m_bReferenced && !record->HasAttributes() && record->Count(DmHandleRefKind_t::Strong) == 0;
    record->m_bReferenced = true;
    record->AddAttribute(attribute.GetHandle());
    if (mayReturn && MayBeOrphaned(handle)) RequestOrphanSearch();
}

void CDataModel::RemoveAttributeReference(DmElementHandle_t handle, CDmAttribute& attribute) {
    DmElementRefRecord_t* record = attribute.GetOwner()->IsHidden() ? nullptr : FindRecord(handle);
    if (!record) return;
    record->RemoveAttribute(attribute.GetHandle());
    const bool mayGo = !record->HasAttributes() && record->Count(DmHandleRefKind_t::Strong) == 0;
    if (mayGo && MayBeOrphaned(handle)) RequestOrphanSearch();
}

void CDataModel::CountAttributeReferences(CDmAttribute& attribute, bool add) {
    for (const DmElementHandle_t handle : attribute.GetReferences())
        add ? AddAttributeReference(handle, attribute) : RemoveAttributeReference(handle, attribute);
}

// --- Orphans --------------------------------------------------------------------------------------------

void CDataModel::RunPendingOrphanSearch() {
    if (!m_bOrphanSearchPending) return;
    const CDisableUndo disableUndo;
    m_bOrphanSearchPending = false;
    FindAndDeleteOrphanedElements();
    ForgetUnneededIds();
}

void CDataModel::FindAndDeleteOrphanedElements() {
    const auto start = std::chrono::steady_clock::now();
    // Documents consist of what their roots reach, what somebody holds, and what nothing ever referred to.
    DmWalk document;
    for (int slot = 0; slot < m_Files.SlotCount(); ++slot)
        if (const DmFileRecord_t* file = m_Files.Get(m_Files.At(slot)); file && file->orphanCheck)
            document.Add(GetElement(file->root));
    std::vector<CDmElement*> elements; // that the search concerns
    ForEachElement([&](CDmElement& element) {
        if (!MayBeOrphaned(element.GetHandle())) return;
        elements.push_back(&element);
        const DmElementRefRecord_t& record = element.m_Record;
        if (!record.m_bReferenced || record.Count(DmHandleRefKind_t::Strong) > 0) document.Add(&element);
    });
    while (document.Next()) {
    }

    // Undo needs what it holds, and all that this will refer to when it comes back. That includes hidden elements,
    // which only undo can hold.
    DmWalk undo;
    std::vector<DmElementHandle_t> orphans;
    for (int slot = 0; slot < m_Elements.SlotCount(); ++slot) {
        const DmElementHandle_t handle = m_Elements.At(slot);
        CDmElement* element = m_Elements.GetEvenIfInvalid(handle);
        if (!element) continue;
        if (element->m_Record.Count(DmHandleRefKind_t::Undo) > 0) {
            undo.Add(element);
            undo.AddReferences(*element);
        } else if (!m_Elements.IsValid(handle)) {
            orphans.push_back(handle);
        }
    }
    while (undo.Next()) {
    }
    for (const DmElementHandle_t hidden : orphans) ShowHandle(hidden); // so that it can be destroyed

    for (CDmElement* element : elements) {
        if (!m_Elements.IsValid(element->GetHandle())) continue; // its owner has just taken it along
        const bool isInDocument = document.HasVisited(*element);
        if (isInDocument || undo.HasVisited(*element))
            SetElementPresent(*element, isInDocument);
        else
            orphans.push_back(element->GetHandle());
    }
    for (const DmElementHandle_t orphan : orphans) DestroyElement(orphan);

    const auto time = std::chrono::steady_clock::now() - start;
    const long long milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(time).count();
    if (milliseconds > 20)
        LoggingSystem_Log(LOG_GENERAL,
                          LogSeverity::Message,
                          "CDataModel::FindAndDeleteOrphanedElements() took %lldms \n",
                          milliseconds);
}
