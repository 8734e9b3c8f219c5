// Who refers to whom.

#include "datamodel/references.h"

#include "datamodel/element.h"
#include "datamodel/leftelements.h"

#include <algorithm>

// --- Records --------------------------------------------------------------------------------------------

void DmElementRefRecord_t::AddAttribute(DmAttributeHandle_t attribute) {
    // The former first moves to the end of the further ones, so places count back from the newest:
    // after A, B and C, m_hFirst is C, handles is [A, B] and GetAttribute(1) gives B.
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
        // The newest of the others moves up. RemoveAt trims gaps from the end and m_pFurther goes
        // when its count is 0, so back() is there and isn't a gap.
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
    // While places is empty, Remove searches the list itself. Once filled, it must get an entry
    // for each new handle.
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
    // RemoveAttribute takes the last handle without touching places, so an entry may point past
    // the end or at another attribute. Those are dropped until one fits, and a single occurrence
    // is removed.
    for (auto found = places.find(attribute); found != places.end(); found = places.find(attribute)) {
        const int place = found->second;
        places.erase(found);
        if (place < int(handles.size()) && handles[place] == attribute) return RemoveAt(place);
    }
}

// Leaves a gap, so that the places noted for other handles stay right.
void DmElementRefRecord_t::FurtherAttributes::RemoveAt(int place) {
    handles[place] = {};
    --count;
    while (!handles.empty() && !handles.back()) handles.pop_back();
    // Closes the gaps only when they, or outdated places, outweigh what is left. With 100 handles
    // and the last one still there, that happens when 33 remain, as 2 * 33 + 32 is 98.
    if (std::max(handles.size(), places.size()) <= 2 * size_t(count) + kShortList) return;
    std::erase(handles, DmAttributeHandle_t());
    FindPlaces();
}

void DmElementRefRecord_t::FurtherAttributes::FindPlaces() {
    places.clear();
    if (handles.size() <= kShortList) return;
    for (size_t i = 0; i < handles.size(); ++i) places.emplace(handles[i], int(i));
}

// Stops at the first place from m_nIndex on whose attribute still exists, passing over gaps. The
// count is read anew each time because the list may change during a loop.
void DmReferrers::Iterator::Find() {
    m_pAttribute = nullptr;
    for (; m_pRecord && m_nIndex < m_pRecord->GetPlaceCount(); ++m_nIndex)
        if ((m_pAttribute = g_pDataModel->GetAttribute(m_pRecord->GetAttribute(m_nIndex)))) return;
}

template <DmHandleRefKind_t Kind> void CDmHandleRef<Kind>::Set(DmElementHandle_t handle) {
    if (handle == m_hElement) return;
    // Dropping the old reference first destroys nothing, as it at most makes a search for orphans
    // pending.
    g_pDataModel->RemoveReference(m_hElement, Kind);
    g_pDataModel->AddReference(m_hElement = handle, Kind);
}
template class CDmHandleRef<DmHandleRefKind_t::Weak>;
template class CDmHandleRef<DmHandleRefKind_t::Strong>;
template class CDmHandleRef<DmHandleRefKind_t::Undo>;

// --- Counting -------------------------------------------------------------------------------------------

DmElementRefRecord_t* CDataModel::FindRecord(DmElementHandle_t handle) const {
    // An invalid element still has its record, as undo may hold it. For unloaded ones, each id in
    // m_UnloadedIds must have its record in m_Unloaded.
    if (CDmElement* element = m_Elements.GetEvenIfInvalid(handle)) return &element->m_Record;
    const auto id = m_UnloadedIds.find(handle);
    if (id == m_UnloadedIds.end()) return nullptr;
    return const_cast<DmElementRefRecord_t*>(&m_Unloaded.find(id->second)->second);
}

void CDataModel::AddReference(DmElementHandle_t handle, DmHandleRefKind_t kind) {
    DmElementRefRecord_t* record = FindRecord(handle);
    if (!record) return;
    // Must be worked out before the count and m_bReferenced change. An element that nothing ever
    // referred to is a root already, so a first strong holder brings nothing back.
    const bool mayReturn = kind == DmHandleRefKind_t::Undo
                               ? record->Count(kind) == 0
                               : record->m_bReferenced && !record->HasAttributes() && record->Count(kind) == 0;
    ++record->Count(kind);
    if (kind == DmHandleRefKind_t::Weak) return;
    NoteForOrphanSearch(*record);
    record->m_bReferenced = true;
    if (mayReturn && MayBeOrphaned(handle)) m_bOrphanSearchPending = true;
}

void CDataModel::RemoveReference(DmElementHandle_t handle, DmHandleRefKind_t kind) {
    DmElementRefRecord_t* record = FindRecord(handle);
    // At zero, the unsigned count would wrap round.
    if (!record || record->Count(kind) == 0) return;
    --record->Count(kind);
    if (kind == DmHandleRefKind_t::Weak) return;
    NoteForOrphanSearch(*record);
    const bool mayGo = record->Count(kind) == 0 && (kind == DmHandleRefKind_t::Undo || !record->HasAttributes());
    if (mayGo && MayBeOrphaned(handle)) m_bOrphanSearchPending = true;
}

void CDataModel::AddAttributeReference(DmElementHandle_t handle, CDmAttribute& attribute) {
    DmElementRefRecord_t* record = FindRecord(handle);
    if (!record) return;
    NoteForOrphanSearch(*record);
    // Attributes of hidden elements aren't recorded as referrers. So an owner's references must be
    // removed before it is hidden, and added after it is shown, or the record keeps attributes
    // that it shouldn't.
    if (attribute.GetOwner()->IsHidden()) return;
    const bool mayReturn =
        record->m_bReferenced && !record->HasAttributes() && record->Count(DmHandleRefKind_t::Strong) == 0;
    record->m_bReferenced = true;
    record->AddAttribute(attribute.GetHandle());
    if (mayReturn && MayBeOrphaned(handle)) m_bOrphanSearchPending = true;
}

void CDataModel::RemoveAttributeReference(DmElementHandle_t handle, CDmAttribute& attribute) {
    DmElementRefRecord_t* record = FindRecord(handle);
    if (!record) return;
    NoteForOrphanSearch(*record);
    if (attribute.GetOwner()->IsHidden()) return;
    const CDmElement* element = m_Elements.GetEvenIfInvalid(handle); // null: its file isn't known
    if (!element || element->GetFileId() != attribute.GetOwner()->GetFileId()) g_LeftElements.insert(handle);
    record->RemoveAttribute(attribute.GetHandle());
    // Asked after the removal, unlike mayReturn: only the last attribute to go, with no strong
    // holder left, calls for a search.
    const bool mayGo = !record->HasAttributes() && record->Count(DmHandleRefKind_t::Strong) == 0;
    if (mayGo && MayBeOrphaned(handle)) m_bOrphanSearchPending = true;
}

// Goes by what the attribute refers to at the moment, so call it to remove before the value
// changes and to add afterwards.
void CDataModel::CountAttributeReferences(CDmAttribute& attribute, bool add) {
    for (const DmElementHandle_t handle : attribute.GetReferences())
        add ? AddAttributeReference(handle, attribute) : RemoveAttributeReference(handle, attribute);
}
