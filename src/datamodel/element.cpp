/*
 * Keeps an element's attributes in a linked list and spreads the news when they change. Adding and
 * removing single attributes, by a caller or by undo, goes through LinkAttribute and
 * UnlinkAttribute, so that reference counts, change marks and callbacks stay in step with the
 * list. News takes two routes. NotifyChange only collects kinds of change and queues the element
 * and its referrers with the framework, and ReportChanges later hands them to listeners.
 * ReportEvent and NotifyReferringElements call those concerned at once.
 */
#include "datamodel/element.h"

#include "datamodel/change.h"
#include "datamodel/framework.h"
#include "datamodel/undorecords.h"
#include "morv0/logging.h"
#include "morv0/parse.h"

#include <unordered_set>

CLASS(CDmElement, void, .name = "DmElement")

CDmElement::CDmElement() = default;
CDmElement::~CDmElement() = default;

// --- What it is -----------------------------------------------------------------------------------------

int CDmElement::GetInheritanceDepth(CUtlSymbolLarge type) const {
    // Counts the steps from the element's own class up to the wanted one: 0 is the class itself,
    // -1 means it isn't among the bases. An invalid symbol stands for CDmElement, so a class
    // derived directly from it gives 1.
    int depth = 0;
    for (const ClassInfo* info = &GetClassInfo(); info; info = info->base, ++depth)
        if (type.IsValid() ? std::string_view(type.String()) == info->Name() : info == &CDmElement::s_classInfo)
            return depth;
    return -1;
}

void CDmElement::SetType(TextView type) {
    if (g_pDataModel->IsDefaultFactoryForAllTypes())
        m_Type = g_pDataModel->GetSymbol(type);
    else
        Warning("Unable to set type unless you're creating untyped elements!\n");
}

// "shot12" gives the prefix "shot" and 12. When all characters are digits, npos + 1 wraps to 0 and
// the prefix is empty. The text must not be a view of *prefix, which is written before the digits
// are read.
int SplitTrailingNumber(TextView text, std::string* prefix) {
    const size_t digits = text.find_last_not_of("0123456789") + 1;
    *prefix = text.substr(0, digits);
    return K_atoi(text.substr(digits));
}

// --- Attributes -----------------------------------------------------------------------------------------

int CDmElement::AttributeCount() const {
    int count = 0;
    for (const CDmAttribute* attribute = m_pAttributes; attribute; attribute = attribute->m_pNext) ++count;
    return count;
}

CDmAttribute* CDmElement::GetAttribute(CUtlSymbolLarge name) const {
    CDmAttribute* attribute = m_pAttributes;
    while (attribute && attribute->m_Name != name) attribute = attribute->m_pNext;
    return attribute;
}

CDmAttribute* CDmElement::GetAttribute(TextView name) const {
    const CUtlSymbolLarge symbol = g_pDataModel->FindSymbol(name);
    // A name without a symbol can't belong to an attribute. The empty name is looked up even so,
    // since an attribute may have an invalid symbol for its name.
    return symbol.IsValid() || name.empty() ? GetAttribute(symbol) : nullptr;
}

bool CDmElement::HasAttribute(TextView name, DmAttributeType_t type) const {
    const CDmAttribute* attribute = GetAttribute(name);
    return attribute && (type == DmAttributeType_t::Unknown || attribute->GetType() == type);
}

// Puts the attribute at the head, before anybody is told, so that listeners find it in the list.
// It doesn't mark the element dirty: AddAttribute and SetAttributePresent do that first, whereas
// UnlinkAttribute does it itself.
void CDmElement::LinkAttribute(CDmAttribute* attribute) {
    attribute->m_pNext = m_pAttributes;
    m_pAttributes = attribute;
    g_pDataModel->CountAttributeReferences(*attribute, true);
    NotifyChange(DMCHANGE_STRUCTURE | DMCHANGE_VALUE);
    g_pDataModel->AddNotifyFlags(DMNOTIFY_STRUCTURE);
    ReportEvent(DMEVENT_ATTRIBUTE_ADDED,
                [&](IDmElementListener& listener) { listener.OnAttributeAdded(this, attribute); });
    // Until FinishUnserialization sets m_bCallbacks, an element that is being read doesn't hear of
    // its own attributes here.
    if (m_bCallbacks && !attribute->IsFlagSet(DMATTRIBUTE_EXTERNAL)) OnAttributeAdded(attribute);
}

// Takes the attribute out without destroying it; the caller has to destroy it or leave it to an
// undo record. False, with nothing changed, when it isn't in the list.
bool CDmElement::UnlinkAttribute(CDmAttribute* attribute) {
    CDmAttribute** link = &m_pAttributes;
    while (*link && *link != attribute) link = &(*link)->m_pNext;
    if (!*link) return false;
    g_pDataModel->CountAttributeReferences(*attribute, false);
    *link = attribute->m_pNext;
    MarkDirty();
    NotifyChange(DMCHANGE_STRUCTURE | DMCHANGE_VALUE);
    g_pDataModel->AddNotifyFlags(DMNOTIFY_STRUCTURE);
    if (m_bCallbacks) OnAttributeRemoved(attribute);
    return true;
}

CDmAttribute* CDmElement::AddAttribute(CUtlSymbolLarge name, DmAttributeType_t type, void* storage) {
    if (!IsValueType(type) && !IsArrayType(type)) return nullptr;
    MarkDirty();
    CDmAttribute* attribute = CDmAttribute::Create(*this, type, name, storage);
    // Recorded before LinkAttribute tells anybody, so that changes made in answer come later in
    // the undo list and are taken back first.
    if (g_pDataModel->UndoEnabledForElement(this))
        g_pDataModel->AddUndoElement(std::make_unique<CUndoAttributeAddRemove>(*attribute, false));
    LinkAttribute(attribute);
    return attribute;
}

CDmAttribute* CDmElement::CreateAttribute(TextView name, DmAttributeType_t type) {
    return AddAttribute(g_pDataModel->GetSymbol(name), type, nullptr);
}

// Null when the name is taken by an attribute of another type, which stays as it is.
CDmAttribute* CDmElement::GetOrCreateAttribute(TextView name, DmAttributeType_t type) {
    CDmAttribute* attribute = GetAttribute(name);
    if (!attribute) return CreateAttribute(name, type);
    return attribute->GetType() == type ? attribute : nullptr;
}

CDmAttribute* CDmElement::AddExternalAttribute(TextView name, DmAttributeType_t type, void* storage) {
    return GetAttribute(name) ? nullptr : AddAttribute(g_pDataModel->GetSymbol(name), type, storage);
}

void CDmElement::RemoveAttribute(TextView name) { RemoveAttributeByPtr(GetAttribute(name)); }

void CDmElement::RemoveAttributeByPtr(CDmAttribute* attribute) {
    if (!attribute || attribute->GetOwner() != this || attribute->IsFlagSet(DMATTRIBUTE_EXTERNAL)) return;
    // Listeners are told while the attribute is still in the list and has its value.
    ReportEvent(DMEVENT_ATTRIBUTE_REMOVED,
                [&](IDmElementListener& listener) { listener.OnAttributeRemoved(this, attribute); });
    attribute->ResetToDefault(); // so that undo keeps what it refers to
    if (g_pDataModel->UndoEnabledForElement(this)) {
        // Before anybody answers with other changes, which undo has to take back first.
        g_pDataModel->AddUndoElement(std::make_unique<CUndoAttributeAddRemove>(*attribute, true));
        // Not destroyed here: the undo record has it now, and its destructor destroys it if it
        // still holds it then.
        UnlinkAttribute(attribute);
    } else if (UnlinkAttribute(attribute)) {
        CDmAttribute::Destroy(attribute);
    }
}

// Neither undo nor listeners learn of this, and external attributes go too. The head moves on
// before each attribute is destroyed, so the list never leads to a dead one.
void CDmElement::RemoveAllAttributes() {
    while (CDmAttribute* attribute = m_pAttributes) {
        m_pAttributes = attribute->m_pNext;
        g_pDataModel->CountAttributeReferences(*attribute, false);
        CDmAttribute::Destroy(attribute);
    }
}

void CDmElement::RenameAttribute(TextView oldName, TextView newName) {
    if (CDmAttribute* attribute = GetAttribute(oldName)) attribute->SetName(newName);
}

void CDmElement::SetValueFromString(TextView name, TextView text) {
    if (CDmAttribute* attribute = GetAttribute(name)) attribute->SetValueFromString(text);
}

CUndoAttributeAddRemove::~CUndoAttributeAddRemove() {
    if (m_pAttribute) CDmAttribute::Destroy(m_pAttribute);
}

// The number of attributes in front of this one. In the list C, B, A, B has place 1.
int CUndoAttributeAddRemove::GetPlace(const CDmAttribute& attribute) {
    int place = 0;
    for (const CDmAttribute* a = attribute.GetOwner()->m_pAttributes; a && a != &attribute; a = a->m_pNext) ++place;
    return place;
}

// Expects the attribute at the head, where LinkAttribute puts it. If B had place 1 in C, B, A,
// relinking gives B, C, A; B is taken out, one step passes C, and B goes in before A. A list that
// has become shorter gets it at the end.
void CUndoAttributeAddRemove::MoveToPlace(CDmAttribute& newest, int place) {
    CDmAttribute** link = &newest.GetOwner()->m_pAttributes;
    if (*link != &newest) return; // somebody has added others by now
    *link = newest.m_pNext;
    for (; place > 0 && *link; --place) link = &(*link)->m_pNext;
    newest.m_pNext = std::exchange(*link, &newest);
}

// The element may have been read again since, and have another attribute of that name or none.
void CUndoAttributeAddRemove::SetAttributePresent(bool present) {
    CDmElement* owner = g_pDataModel->GetElementEvenIfHidden(m_hOwner);
    // The record holds the attribute just while the element lacks it, so a request for the state
    // it is already in ends here.
    if (!owner || present != bool(m_pAttribute)) return;
    CDmAttribute* attribute = owner->GetAttribute(m_Name);
    if (present && !attribute) {
        owner->MarkDirty();
        attribute = std::exchange(m_pAttribute, nullptr);
        // Set before LinkAttribute, whose listeners may ask the attribute for its owner.
        attribute->m_pOwner = owner;
        owner->LinkAttribute(attribute);
        MoveToPlace(*attribute, m_nPlace);
        // Only now, as LinkAttribute has counted the attribute's own references again. For the
        // same reason Keep runs before UnlinkAttribute below.
        m_KeptReferences.clear();
    } else if (!present && attribute && !attribute->IsFlagSet(DMATTRIBUTE_EXTERNAL)) {
        owner->ReportEvent(DMEVENT_ATTRIBUTE_REMOVED,
                           [&](IDmElementListener& listener) { listener.OnAttributeRemoved(owner, attribute); });
        Keep(*attribute);
        owner->UnlinkAttribute(attribute);
        attribute->ReleaseHandle();
    }
}

// --- Listeners ------------------------------------------------------------------------------------------

struct CDmElement::Listener {
    // Not owned. It has to be removed before it is destroyed, or the element would still call it.
    IDmElementListener* listener;
    uint32_t events;
    DmAttributeHandle_t attribute; // whose changes it hears of
    // Set by OnAttributeAboutToChange and used up by ReportChanges, so several changes in between
    // make one call.
    bool attributeChanged = false;
};

void CDmElement::AddListener(IDmElementListener* listener, uint32_t events, CDmAttribute* attribute) {
    if (!m_pListeners) m_pListeners = std::make_unique<std::vector<Listener>>();
    m_pListeners->push_back({listener, events, attribute ? attribute->GetHandle() : DmAttributeHandle_t()});
    if (attribute) attribute->AddFlag(DMATTRIBUTE_HAS_LISTENERS);
}

// Drops all entries of the listener, which may have one for each of several attributes.
void CDmElement::RemoveListener(IDmElementListener* listener) {
    if (m_pListeners) std::erase_if(*m_pListeners, [&](const Listener& entry) { return entry.listener == listener; });
}

// Listeners may come and go while they are called.
template <class Call> void CDmElement::CallListeners(const std::vector<Listener>& listeners, Call&& call) {
    // Callers pass a copy, because a listener that adds or removes others would move the real
    // list. The search before each call skips those removed meanwhile, and the null check covers
    // SetHidden, which drops the whole list.
    for (const Listener& entry : listeners)
        if (m_pListeners &&
            std::ranges::find(*m_pListeners, entry.listener, &Listener::listener) != m_pListeners->end())
            call(entry);
}

template <class Call> void CDmElement::ReportEvent(uint32_t event, Call&& call) {
    if (!m_pListeners || g_pDataModel->IsSuppressingNotify()) return;
    CallListeners(std::vector(*m_pListeners), [&](const Listener& entry) {
        if (entry.events & event) call(*entry.listener);
    });
}

void CDmElement::NotifyDeleted() {
    ReportEvent(DMEVENT_DELETED, [&](IDmElementListener& listener) { listener.OnElementDeleted(this); });
}

void CDmElement::OnAttributeAboutToChange(CDmAttribute* attribute) {
    if (!m_pListeners || g_pDataModel->IsSuppressingNotify()) return;
    for (Listener& entry : *m_pListeners) entry.attributeChanged |= entry.attribute == attribute->GetHandle();
}

void CDmElement::ReportChanges() {
    const uint32_t kinds = m_nChangeKinds;
    ClearChangeState(); // what listeners change is reported the next time
    if (!m_pListeners) return;
    // Copied before the marks are cleared: the copy says what to report now, while changes made by
    // listeners mark the real entries for the next time.
    const std::vector<Listener> listeners = *m_pListeners;
    for (Listener& entry : *m_pListeners) entry.attributeChanged = false;
    CallListeners(listeners, [&](const Listener& entry) {
        // A listener that asks for both structure and value is called only when both have changed,
        // not for either alone.
        const uint32_t wanted = entry.events & (DMCHANGE_STRUCTURE | DMCHANGE_VALUE);
        if (wanted && (kinds & wanted) == wanted) entry.listener->OnElementChanged(this, kinds);
    });
    CallListeners(listeners, [&](const Listener& entry) {
        if (!entry.attributeChanged || !(entry.events & DMEVENT_ATTRIBUTE_CHANGED)) return;
        // Looked up by handle, since a listener called earlier may have removed the attribute.
        if (CDmAttribute* attribute = g_pDataModel->GetAttribute(entry.attribute))
            entry.listener->OnAttributeChanged(this, attribute);
    });
}

// --- Changes --------------------------------------------------------------------------------------------

void CDmElement::MarkDirty() {
    // The flag keeps the element from being listed twice until ClearDirty.
    if (!m_bDirty) g_pDmElementFramework->AddToDirtyList(GetHandle());
    m_bDirty = m_bOperatorDirty = true;
}

void CDmElement::ClearDirty() {
    m_bDirty = false;
    for (CDmAttribute* attribute = m_pAttributes; attribute; attribute = attribute->m_pNext)
        attribute->RemoveFlag(DMATTRIBUTE_CHANGED);
}

// Referrers hear of changes of structure only, and each is in the framework's list once.
void CDmElement::NotifyChange(uint32_t kinds) {
    // Comes before the test, so the file counts as edited even while notifications are suppressed.
    g_pDataModel->NotifyFileEdited(m_FileId);
    if (g_pDataModel->IsSuppressingNotify()) return;
    static std::vector<std::pair<CDmElement*, uint32_t>> waiting; // kept for its memory; nobody else runs meanwhile
    waiting.push_back({this, kinds});
    while (!waiting.empty()) {
        const auto [element, news] = waiting.back();
        waiting.pop_back();
        const bool wasQueued = element->m_bChangeQueued;
        const uint32_t known = std::exchange(element->m_nChangeKinds, uint8_t(element->m_nChangeKinds | news));
        element->m_bChangeQueued = true;
        if (!wasQueued) g_pDmElementFramework->AddToChangedList(element->GetHandle());
        // A change of value alone still queues the referrers of an element that wasn't queued, but
        // with no kinds for them to report.
        const uint32_t forReferrers = news & ~DMCHANGE_VALUE;
        // Its referrers have been told all this already. This ends circles: if A and B refer to
        // each other, A comes up again with its structure bit known and goes no further. An
        // element queued for its value alone still passes on a later change of structure.
        if (wasQueued && (known & forReferrers) == forReferrers) continue;
        for (const CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(element->GetHandle()))
            if (!attribute.IsFlagSet(DMATTRIBUTE_NEVER_FOLLOW)) waiting.push_back({attribute.GetOwner(), forReferrers});
    }
}

void CDmElement::SetHidden(bool hidden) {
    if (hidden) NotifyDeleted();
    m_bHidden = hidden;
    m_bDirty = false; // a hidden element leaves the framework's list without being resolved
    MarkDirty();
    m_pListeners.reset();
    // Clears what was collected, so that the change below is passed on afresh to the referrers.
    ClearChangeState();
    NotifyChange(DMCHANGE_STRUCTURE | DMCHANGE_VALUE);
}

// Those who hear of a change may pass it on, in documents also in circles. So they only wait for their turn here. They
// may also answer by changing the attribute again: then all hear of it once more.
void NotifyReferringElements(DmElementHandle_t element, CDmAttribute* attribute) {
    struct Change {
        const CDmAttribute* const attribute;
        const DmElementHandle_t origin;
        Change* const outer;         // which this one is an answer to
        DmElementHandle_t told = {}; // who is hearing of it now
        bool isOver = false;         // the attribute has changed again
        std::vector<DmElementHandle_t> waiting = {};
        std::unordered_set<uint32_t> reached = {}; // all that ever waited
    };
    static Change* s_pCurrent = nullptr;
    // A nested call about an attribute that is already being reported only leaves a note for the
    // outer call and returns, which keeps circles from recursing. Say B refers to A and C to B:
    // A's change is told to B, B's call here makes it wait, and the outer loop then tells C.
    for (Change* change = s_pCurrent; change; change = change->outer)
        if (change->attribute == attribute) {
            // News from the origin while another element is being told means that one has changed
            // the attribute again. If the origin itself is being told, it is just passing on what
            // came round to it.
            if (element == change->origin)
                change->isOver |= change->told != element; // else it came back in a circle
            else if (change->reached.insert(element.value).second)
                change->waiting.push_back(element);
            return;
        }

    Change change{attribute, element, s_pCurrent};
    s_pCurrent = &change;
    const auto notify = [&change, attribute](DmElementHandle_t source) {
        for (const CDmAttribute& referrer : g_pDataModel->GetReferringAttributes(source)) {
            if (referrer.IsFlagSet(DMATTRIBUTE_NEVER_FOLLOW)) continue;
            change.told = referrer.GetOwner()->GetHandle();
            referrer.GetOwner()->OnAttributeChanged(attribute);
        }
    };
    constexpr int kMostRounds = 100; // some never agree
    // A round always runs to its end, even when the attribute changes during it. The next one
    // forgets who was reached, so that all hear of the new value. After 100 rounds it stops
    // without a warning.
    for (int round = 0; round == 0 || (change.isOver && round < kMostRounds); ++round) {
        change.isOver = false;
        change.waiting.clear();
        change.reached.clear();
        notify(element);
        // Goes by index because notify may append to the list while it runs.
        for (size_t i = 0; i < change.waiting.size(); ++i) notify(change.waiting[i]);
    }
    s_pCurrent = change.outer;
}

void CDmElement::FinishUnserialization() {
    m_bCallbacks = true;
    for (CDmAttribute* attribute = m_pAttributes; attribute; attribute = attribute->m_pNext)
        attribute->FinishUnserialize();
    // Attributes in other files may have referred to this element before it was read, so they are
    // finished again now that it is there.
    for (CDmAttribute& referrer : g_pDataModel->GetReferringAttributes(GetHandle()))
        if (referrer.GetOwner()->GetFileId() != m_FileId) referrer.FinishUnserialize();
    OnElementUnserialized();
    Resolve();
    // Comes after Resolve, so that what the hook and resolving have touched doesn't leave a
    // freshly read element dirty.
    ClearDirty();
    ClearOperatorDirty();
    NotifyChange(DMCHANGE_STRUCTURE | DMCHANGE_VALUE);
    g_pDataModel->AddNotifyFlags(DMNOTIFY_STRUCTURE);
}
