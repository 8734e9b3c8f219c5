// How elements come and go.

#include "datamodel/datamodel.h"
#include "datamodel/derivedids.h"
#include "datamodel/element.h"
#include "datamodel/framework.h"
#include "datamodel/leftelements.h"
#include "datamodel/listeners.h"
#include "datamodel/partowner.h"
#include "datamodel/savedids.h"
#include "schemalib/serialize.h"

#include <unordered_set>

// An element that was made or destroyed. While it is out of the document, only the record keeps it.
class CUndoElementPresence final : public IUndoElement {
public:
    CUndoElementPresence(const char* desc, DmElementHandle_t element, bool isHidden)
        : m_pDesc(desc), m_hElement(element), m_bHidden(isHidden) {}
    void Undo() override { Toggle(); }
    void Redo() override { Toggle(); }
    const char* GetDesc() const override { return m_pDesc; }

private:
    // m_bHidden tells where the element is now, so undo and redo are the same switch. The record
    // of a creation starts with false: Undo hides the element and sets true, Redo shows it and
    // sets false. That of a destruction starts with true, so its Undo shows the element first.
    void Toggle() {
        m_bHidden ? g_pDataModel->ShowElement(m_hElement) : g_pDataModel->HideElement(m_hElement);
        m_bHidden = !m_bHidden;
    }
    // Just the pointer is kept, so the text must outlive the record; CreateElement and
    // DestroyElement pass literals.
    const char* const m_pDesc;
    const CDmUndoRef m_hElement;
    bool m_bHidden;
};

// --- Creation -------------------------------------------------------------------------------------------

DmElementHandle_t CDataModel::CreateElement(TextView type, TextView name, DmFileId_t file, const DmElementId_t* id) {
    if (g_pDmElementFramework->GetPhase() != DmFrameworkPhase_t::Edit) return {};
    // An unregistered type is no error: it becomes a plain CDmElement that carries the type's
    // name. With m_bPlainElements every type is treated so.
    const auto found = m_bPlainElements ? m_Classes.end() : m_Classes.find(type);
    const bool isPlain = found == m_Classes.end();
    const ClassInfo& info = isPlain ? CDmElement::s_classInfo : *found->second.info;
    if (info.isAbstract) return {};

    const DmElementId_t wanted = id ? *id : CDmDerivedIds::Next();
    // An id passed in is used as it stands. A derived one that is null, taken or waiting in
    // m_Unloaded gives way to a unique id. If derived id D is taken, the element lives as U, and
    // SetSavedId below keeps D for it.
    const bool isNew = !id && (!wanted || IsElementIdTaken(wanted) || m_Unloaded.contains(wanted));
    const DmElementId_t elementId = isNew ? CreateUniqueId() : wanted;
    DmElementRefRecord_t record;
    if (const auto waiting = m_Unloaded.find(elementId); waiting != m_Unloaded.end()) {
        // Others may already hold a handle for this id, from FindOrCreateElementHandle or from an
        // element that was unloaded. Taking over its record gives the new element that same
        // handle, so their references reach it.
        record = std::move(waiting->second);
        m_UnloadedIds.erase(record.GetHandle());
        m_Unloaded.erase(waiting);
    } else {
        record = DmElementRefRecord_t(m_Elements.Add(nullptr));
        if (!record.GetHandle()) return {}; // there can't be more elements
    }
    const DmElementHandle_t handle = record.GetHandle();
    {
        const CDisableUndo disableUndo; // one record stands for all of this
        void* object = info.operate(ClassOperation::Construct, GetElementPool(info).Alloc());
        // The CDmElement part needn't lie at the start of the object, so both pointers are kept:
        // BindMembers needs the whole object, the rest the element.
        auto* element = static_cast<CDmElement*>(CastToBase(object, info, CDmElement::s_classInfo));
        element->m_Record = std::move(record);
        element->m_Id = elementId;
        element->m_FileId = file;
        element->m_Type = GetSymbol(isPlain                       ? type
                                    : found->second.keepsTypeName ? TextView(found->first)
                                                                  : TextView(info.Name()));
        m_Elements.SetObject(handle, element);
        m_Elements.SetValid(handle, true);
        if (element->m_Record.m_bReferenced) NoteForOrphanSearch(element->m_Record);
        AddToIdIndex(handle, elementId);
        CountFileElement(file, 1);
        if (isNew && wanted) SetSavedId(*element, wanted);
        ++m_nCreatedElements;
        m_nMaxElements = std::max(m_nMaxElements, GetElementCount());

        element->MarkDirty();
        // Must come before SetName and OnConstruction: until the members are bound, m_Name has no
        // attribute to put the flag on.
        element->BindMembers(object, info);
        element->SetName(name);
        element->m_Name.GetAttribute()->AddFlag(DMATTRIBUTE_STRUCTURE);
        element->OnConstruction();
        // Off since the constructor, so that name and construction pass unheard. Listeners then
        // get one notice of both kinds for the finished element.
        element->m_bCallbacks = true;
        element->NotifyChange(DMCHANGE_STRUCTURE | DMCHANGE_VALUE);
        AddNotifyFlags(DMNOTIFY_STRUCTURE);
        OnElementRead(handle);
        if (!isPlain)
            CallListeners(found->second.listeners,
                          [element](IDmElementFactoryListener& listener) { listener.OnElementCreated(element); });
    }
    // Outside the block above, where undo is off. The element is looked up again because
    // OnConstruction and listeners have run since; null gives no record, and neither does an
    // element without a file.
    if (UndoEnabledForElement(GetElement(handle)))
        AddUndoElement(std::make_unique<CUndoElementPresence>("CUndoCreateElement", handle, false));
    return handle;
}

CUtlMemoryPoolBase& CDataModel::GetElementPool(const ClassInfo& info) {
    // One pool for each class, made on first use. An object must go back to the pool of the class
    // it was constructed as, which UnloadElement finds through GetClassInfo().
    auto& pool = m_ElementPools[&info];
    if (!pool) {
        const std::string name = std::string(info.cppName) + " CUtlMemoryPool";
        pool = std::make_unique<CUtlMemoryPoolBase>(info.size, 1024, std::max(info.alignment, 8u), name.c_str());
    }
    return *pool;
}

// --- Destruction ----------------------------------------------------------------------------------------

// Later on, elements stay: operators and listeners work with them.
static bool CanDestroyElements() { return g_pDmElementFramework->GetPhase() <= DmFrameworkPhase_t::OrphanSearch; }

void CDataModel::DestroyElement(DmElementHandle_t handle) {
    CDmElement* element = GetElement(handle);
    if (!element || !CanDestroyElements()) return;
    // Without undo, or without a file, the element goes for good, its parts first. Otherwise it is
    // merely hidden and stays in memory with its id and attributes, so that undo can show it
    // again.
    if (!UndoEnabledForElement(element)) {
        if (auto* owner = dynamic_cast<IDmPartOwner*>(element)) owner->DestroyParts();
        return UnloadElement(handle, DmUnloadMode_t::Destroy);
    }
    if (MayBeOrphaned(handle)) m_bOrphanSearchPending = true;
    // Made before hiding, so that its reference to the element is in place when the element leaves
    // the document.
    auto record = std::make_unique<CUndoElementPresence>("CUndoDestroyElement", handle, true);
    HideElement(handle);
    AddUndoElement(std::move(record));
}

void CDataModel::UnloadElement(DmElementHandle_t handle, DmUnloadMode_t mode) {
    if (!CanDestroyElements()) return;
    for (CDmAttribute& attribute : GetReferringAttributes(handle)) attribute.PrepareForChange();
    // Gives null for a hidden element, whose handle is invalid. Whoever wants to unload one has to
    // call ShowHandle first, as UnloadFileElements does.
    CDmElement* element = GetElement(handle);
    if (!element) return;

    // Listeners, referrers and OnDestruction are told while the element still has its attributes
    // and its handle still leads to it.
    element->NotifyDeleted();
    element->NotifyChange(DMCHANGE_STRUCTURE | DMCHANGE_VALUE);
    AddNotifyFlags(DMNOTIFY_STRUCTURE);
    RemoveFromIdIndex(handle, element->GetId());
    element->OnDestruction();
    element->RemoveAllAttributes();

    const bool isReserved = mode == DmUnloadMode_t::Reserve ||
                            (mode == DmUnloadMode_t::ReserveIfReferred && element->m_Record.HasHolders());
    // A reserved handle should wait under the id that the file will ask for. An element living as
    // U with saved id D waits as D if that is free; otherwise it waits as U, and
    // KeepSavedIdOfUnloaded notes D for the handle.
    const DmElementId_t saved = isReserved ? GetSavedId(*element) : DmElementId_t(); // its file has it
    const bool isSavedIdFree = isReserved && !IsElementIdTaken(saved) && !m_Unloaded.contains(saved);
    const DmElementId_t id = isSavedIdFree ? saved : element->GetId();
    ForgetSavedId(*element);
    // When the id already waits, try_emplace leaves m_Record unmoved and the handle is given up as
    // in a plain destruction. Once it has moved, the element's own record is no longer to be used,
    // hence `handle` below.
    if (isReserved && m_Unloaded.try_emplace(id, std::move(element->m_Record)).second) {
        m_UnloadedIds[handle] = id;
        if (id != saved) KeepSavedIdOfUnloaded(handle, saved);
        m_Elements.SetObject(handle, nullptr);
        m_Elements.SetValid(handle, false);
    } else {
        g_LeftElements.erase(handle);
        m_Elements.Remove(handle);
    }

    CountFileElement(element->GetFileId(), -1);
    // Class and start of the object are found through its virtual table, so both must be read
    // before the destructor runs.
    const ClassInfo& info = element->GetClassInfo();
    void* object = dynamic_cast<void*>(element);
    info.operate(ClassOperation::Destruct, object);
    GetElementPool(info).Free(object);
}

// --- In and out of the document -------------------------------------------------------------------------

// Elements that are out of the document refer to nothing, as far as others can see.
void CDataModel::SetElementPresent(CDmElement& element, bool present) {
    // Hiding or showing twice would count the references twice.
    if (element.IsHidden() == !present) return;
    const auto countReferences = [&] {
        for (CDmAttribute* attribute = element.FirstAttribute(); attribute; attribute = attribute->NextAttribute())
            CountAttributeReferences(*attribute, present);
    };
    // References are counted while the element isn't hidden, in both directions: taken off before
    // it hides, added after it is back.
    if (!present) countReferences();
    element.SetHidden(!present);
    if (present) countReferences();
    present ? element.OnRestoredFromUndo() : element.OnRemovedToUndo();
}

void CDataModel::HideElement(DmElementHandle_t handle) {
    // Has to precede SetValid, after which GetElement no longer finds the element. ShowElement
    // goes the other way round and makes the handle valid first.
    if (CDmElement* element = GetElement(handle)) SetElementPresent(*element, false);
    m_Elements.SetValid(handle, false);
    AddNotifyFlags(DMNOTIFY_STRUCTURE);
}

void CDataModel::ShowHandle(DmElementHandle_t handle) {
    if (!m_Elements.GetEvenIfInvalid(handle)) return; // it waits for its element
    m_Elements.SetValid(handle, true);
    AddNotifyFlags(DMNOTIFY_STRUCTURE);
}

void CDataModel::ShowElement(DmElementHandle_t handle) {
    ShowHandle(handle);
    CDmElement* element = GetElement(handle);
    if (!element) return;
    NoteForOrphanSearch(element->m_Record);
    SetElementPresent(*element, true);
}

// --- Ids ------------------------------------------------------------------------------------------------

DmElementHandle_t CDataModel::FindOrCreateElementHandle(const DmElementId_t& id) {
    if (const DmElementHandle_t element = FindElement(id)) return element;
    if (const DmElementHandle_t element = FindElementBySavedId(id)) return element;
    if (const auto found = m_Unloaded.find(id); found != m_Unloaded.end()) return found->second.GetHandle();
    // Nobody has the id yet, so a handle without an object is made to wait for it. A reference can
    // thus be read before its target; CreateElement with this id later fills the same handle.
    // m_Unloaded and m_UnloadedIds must stay in step.
    const DmElementHandle_t handle = m_Elements.Add(nullptr);
    if (!handle) return {};
    m_Elements.SetValid(handle, false);
    m_Unloaded.emplace(id, DmElementRefRecord_t(handle));
    m_UnloadedIds.emplace(handle, id);
    return handle;
}

const DmElementId_t* CDataModel::GetUnloadedElementId(DmElementHandle_t handle) const {
    const auto found = m_UnloadedIds.find(handle);
    return found == m_UnloadedIds.end() ? nullptr : &found->second;
}

void CDataModel::ForgetUnneededIds() {
    // The limit grows with what the last search had to keep: after 500 were left, the next search
    // comes at 2000 entries.
    if (m_Unloaded.size() < 2 * m_nNeededIds + 1000) return; // it takes a look at all elements
    // SetElementPresent has taken the references of hidden elements out of the count, so
    // HasHolders() doesn't show them and they are gathered here.
    std::unordered_set<DmElementHandle_t> needed;            // when undo brings back who refers to them
    for (int slot = 0; slot < m_Elements.SlotCount(); ++slot) {
        const CDmElement* element = m_Elements.GetEvenIfInvalid(m_Elements.At(slot));
        if (!element || !element->IsHidden()) continue;
        for (const CDmAttribute* attribute = element->FirstAttribute(); attribute;
             attribute = attribute->NextAttribute())
            for (const DmElementHandle_t handle : attribute->GetReferences()) needed.insert(handle);
    }
    std::erase_if(m_Unloaded, [&](const auto& entry) {
        const DmElementRefRecord_t& record = entry.second;
        const DmElementHandle_t handle = record.GetHandle();
        // A handle that was given out but not yet referred to stays as well, for its holder may be
        // about to store it.
        if (!record.m_bReferenced || record.HasHolders() || needed.contains(handle)) return false;
        g_LeftElements.erase(handle);
        ForgetSavedIdOfUnloaded(handle);
        m_UnloadedIds.erase(handle);
        m_Elements.Remove(handle);
        return true;
    });
    m_nNeededIds = m_Unloaded.size();
}

DmElementHandle_t CDataModel::ChangeElementId(DmElementHandle_t handle, const DmElementId_t& id) {
    CDmElement* element = GetElement(handle);
    // Null means that there is no such element or that another one has the id. Otherwise go on
    // with the handle returned, which may differ from the one passed in.
    if (!element || (FindElement(id) && FindElement(id) != handle)) return {};
    ForgetSavedId(*element);
    RemoveFromIdIndex(handle, element->GetId());
    element->m_Id = id;
    if (const auto waiting = m_Unloaded.find(id); waiting != m_Unloaded.end()) {
        // References already wait for the new id under a handle of their own. The element moves to
        // that handle and its old one is removed, so references by the old one no longer reach it.
        g_LeftElements.erase(handle);
        m_Elements.Remove(handle);
        element->m_Record = std::move(waiting->second);
        handle = element->GetHandle();
        m_UnloadedIds.erase(handle);
        m_Unloaded.erase(waiting);
        m_Elements.SetObject(handle, element);
        m_Elements.SetValid(handle, true);
        NoteForOrphanSearch(element->m_Record);
        // Lists that hold the old handle have lost the element.
        element->ClearChangeState();
        element->m_bDirty = false;
        element->MarkDirty();
        OnElementRead(handle);
    }
    // Entered last, when it is settled which handle the element has.
    AddToIdIndex(handle, id);
    return handle;
}
