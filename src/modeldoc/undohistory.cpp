/*
 * Collects the changes of a document in groups of records, and turns a group into its opposite.
 * Records enter through Add, which finds or starts the newest group, marks the object as captured
 * and takes references. The group's destructor gives those references back, so the two must agree
 * for each kind of record. While a record is being made m_nState isn't IDLE, which keeps the
 * object's callbacks from recording more.
 */
#include "modeldoc/undohistory.h"

#include "common/names.h"

#include <algorithm>
#include <ranges>

// --- Groups ---

CUndoGroup::CUndoGroup(TextView name) : m_Name(FirstBytes(name, 127)) {} // menus show it

bool CUndoGroup::MarkCaptured(const IUndoable& object, CUndoRecord::Kind kind) {
    // An id that isn't in the map yet starts at 0. A state sets bit 1 and a held object bit 2, so
    // an object recorded as both has 3, and a repeat of either gives false.
    uint8_t& kinds = m_Captured[object.GetUndoId()];
    const uint8_t bit = uint8_t(1 << kind);
    const bool isNew = !(kinds & bit);
    kinds |= bit;
    return isNew;
}

CUndoGroup::~CUndoGroup() {
    if (!m_bRelease) return;
    for (const CUndoRecord& record : m_Records) {
        if (record.m_bDone) continue;
        record.m_pObject->ReleaseUndoRef();
        if (record.m_nKind == CUndoRecord::HELD_OBJECT) record.m_pObject->DestroyUndoable(true);
        // Only states took a reference to their parent. A held object has m_pParent filled in too,
        // but releasing it here would be one release too many.
        if (record.m_nKind != CUndoRecord::STATE) continue;
        if (record.m_pState) {
            record.m_pState->ReleaseUndoRef();
            record.m_pState->DestroyUndoable(false);
        }
        if (record.m_pParent) record.m_pParent->ReleaseUndoRef();
    }
}

std::unique_ptr<CUndoGroup> CUndoGroup::TakeOpposite() {
    auto opposite = std::make_unique<CUndoGroup>(m_Name);
    // States are made from the objects as they are now, so this must run before the old ones are
    // restored. Going backwards, records A, B, C give the opposite C, B, A.
    for (CUndoRecord& record : std::views::reverse(m_Records)) {
        CUndoRecord& inverse = opposite->m_Records.emplace_back(CUndoRecord::STATE);
        inverse.m_pObject = record.m_pObject;
        inverse.m_pObject->AddUndoRef();
        if (record.m_nKind == CUndoRecord::STATE) {
            inverse.m_pState = record.m_pObject->CreateUndoState();
            inverse.m_pState->AddUndoRef();
        } else if (record.m_nKind == CUndoRecord::NEW_OBJECT) {
            // Taking back a creation leaves the object with the history, which must then own it.
            inverse.m_nKind = CUndoRecord::HELD_OBJECT;
        } else {
            inverse.m_nKind = CUndoRecord::NEW_OBJECT;
            // The destructor skips records that are done, so the reference is released here. The
            // opposite has taken its own above, so the object is never without one.
            record.m_bDone = true; // the document has it again, or the other group
            record.m_pObject->ReleaseUndoRef();
        }
    }
    return opposite;
}

// --- Histories ---

CUndoHistory::CUndoHistory(uint32_t state, int levelLimit)
    : m_nState(state), m_nLevelLimit(std::clamp(levelLimit, 1, 10000)) {}

void CUndoHistory::SetPartner(bool isUndoSide, CUndoHistory* partner) {
    m_bUndoSide = isUndoSide;
    m_pPartner = partner;
}

bool CUndoHistory::MarkUndoPosition(TextView name) {
    // A listener that marks a position while it is told of a new group gets false, instead of
    // starting groups without end.
    if (m_bOpeningGroup || m_nGroupSuspension != 0) return false;
    m_bOpeningGroup = true;
    BeginGroup(name);
    NotifyListeners(IUndoListener::GROUP_STARTED);
    m_bOpeningGroup = false;
    return true;
}

void CUndoHistory::BeginGroup(TextView name) {
    if (!IsRecording()) return;
    // Objects that are let go may call back: the groups have left their lists by then.
    std::vector<std::unique_ptr<CUndoGroup>> dropped;
    if (m_bUndoSide && m_pPartner) {
        dropped.swap(m_pPartner->m_Groups);
        // Even groups that were set to keep their objects must let go of them now.
        for (auto& group : dropped) group->m_bRelease = true;
        dropped.clear();
    }
    m_Groups.push_back(std::make_unique<CUndoGroup>(name));
    if (int(m_Groups.size()) <= m_nLevelLimit) return;
    // With a limit of 3 and 4 groups this points at the second; the first moves to `dropped` and
    // is destroyed on return.
    const auto kept = m_Groups.end() - m_nLevelLimit;
    dropped.assign(std::make_move_iterator(m_Groups.begin()), std::make_move_iterator(kept));
    m_Groups.erase(m_Groups.begin(), kept);
}

CUndoGroup* CUndoHistory::GetCurrentGroup() {
    if (!IsRecording()) return nullptr;
    if (m_Groups.empty()) MarkUndoPosition("");
    // Still empty when groups are suspended or one is just being opened.
    return m_Groups.empty() ? nullptr : m_Groups.back().get();
}

CUndoHistory::Result CUndoHistory::Add(CUndoRecord::Kind kind, IUndoable* object) {
    CUndoGroup* group = GetCurrentGroup();
    // The object is asked before it is marked, so one that refuses can still be recorded later in
    // the same group.
    if (!group || !object->ShouldRecordUndo(int(m_Groups.size()))) return NOT_RECORDED;
    // New objects are marked as well, but a repeat of them is recorded again.
    if (!group->MarkCaptured(*object, kind) && kind != CUndoRecord::NEW_OBJECT) return ALREADY_RECORDED;

    m_nState = ADDING; // what the object's answers do isn't recorded
    CUndoRecord record{.m_nKind = kind, .m_pObject = object};
    if (kind == CUndoRecord::STATE) {
        object->AddUndoRef();
        record.m_pState = object->CreateUndoState();
        if (record.m_pState) record.m_pState->AddUndoRef();
    }
    if (kind != CUndoRecord::NEW_OBJECT) {
        record.m_pParent = object->GetUndoParent();
        record.m_nIndex = object->GetIndexInUndoParent();
    }
    if (kind == CUndoRecord::STATE) {
        if (record.m_pParent) record.m_pParent->AddUndoRef();
        if (record.m_pState) record.m_pState->SetHeldByUndo(true);
    } else {
        object->AddUndoRef();
        if (kind == CUndoRecord::HELD_OBJECT) object->SetHeldByUndo(true);
    }
    // The record is a local here, so the object must not keep the pointer after the call.
    object->MarkModified(&record);
    group->m_Records.push_back(record);
    if (m_nState == ADDING) m_nState = IDLE; // unless the document has stopped recording meanwhile
    return RECORDED;
}

// --- Listeners ---

void CUndoHistory::RemoveListener(IUndoListener* listener) {
    const auto found = std::ranges::find(m_Listeners, listener);
    if (found != m_Listeners.end()) m_Listeners.erase(found);
}

void CUndoHistory::NotifyListeners(int event) {
    // A listener removed during the round is still called from this copy, so it must live until
    // the round ends.
    std::vector<IUndoListener*> listeners = m_Listeners; // who is told may add or remove some
    if (m_pPartner) listeners.insert(listeners.end(), m_pPartner->m_Listeners.begin(), m_pPartner->m_Listeners.end());
    for (IUndoListener* listener : listeners) listener->OnUndoHistoryChanged(event);
}
