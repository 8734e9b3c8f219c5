#pragma once
// The base class of every element, and all that an element class needs.
//
//     class CDmeLamp : public CDmElement {
//         FIELDS(CDmeLamp)
//         FIELD(CDmMemberVar<float>, m_flRadius, 100, .key = "radius", .elementFlags = DMATTRIBUTE_NOTIFY)
//         FIELD(CDmMemberElement<CDmeTransform>, m_Transform, {}, .key = "transform", .flags = DMMEMBER_NEW_ELEMENT)
//         END_FIELDS
//         void OnAttributeChanged(CDmAttribute* attribute) override;
//     };
//     CLASS(CDmeLamp, CDmElement, .name = "DmeLamp") // in one source file
//
// README.md tells the rest.

#include "datamodel/datamodel.h"
#include "datamodel/members.h"

#include <memory>

// Bits of change: the document's structure at or below an element, or a value of the element itself.
enum DmChangeKind_t : uint32_t { DMCHANGE_STRUCTURE = 1, DMCHANGE_VALUE = 2 };

// Hears what happens to one element. Only the events asked for are reported.
class IDmElementListener {
public:
    virtual void OnElementChanged(CDmElement* /*element*/, uint32_t /*kinds*/) {}            // once for many changes
    virtual void OnAttributeChanged(CDmElement* /*element*/, CDmAttribute* /*attribute*/) {} // the same
    virtual void OnAttributeAdded(CDmElement* /*element*/, CDmAttribute* /*attribute*/) {}
    virtual void OnAttributeRemoved(CDmElement* /*element*/, CDmAttribute* /*attribute*/) {}
    virtual void OnElementDeleted(CDmElement* /*element*/) {}

protected:
    ~IDmElementListener() = default;
};
enum DmElementEvents_t : uint32_t {
    DMEVENT_STRUCTURE = DMCHANGE_STRUCTURE, // OnElementChanged, when all kinds asked for have happened
    DMEVENT_VALUE = DMCHANGE_VALUE,
    DMEVENT_ATTRIBUTE_CHANGED = 4, // of the attribute given
    DMEVENT_ATTRIBUTE_ADDED = 8,
    DMEVENT_ATTRIBUTE_REMOVED = 16,
    DMEVENT_DELETED = 32,
};

// One step from an element to one that refers to it.
struct DmReferencePathEntry_t {
    DmElementHandle_t referrer;
    DmAttributeHandle_t attribute;
    int index; // in an array, else -1
};

class CDmElement {
public:
    CDmElement();
    virtual ~CDmElement();
    CDmElement(const CDmElement&) = delete;

    FIELDS(CDmElement)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Name, {}, .key = "name")
    END_ROOT

    // --- For derived classes to override; these do nothing ---

    virtual void OnConstruction() {} // the declared members are attributes by now
    virtual void OnDestruction() {}
    // With DMATTRIBUTE_NOTIFY. Ranges include `last`, first - 1 if empty; only OnAttributeChanged may change the array.
    virtual void OnAttributeChanged(CDmAttribute* /*attribute*/) {}
    virtual void OnAttributeArrayElementAdded(CDmAttribute* /*attribute*/, int /*first*/, int /*last*/) {}
    virtual void OnAttributeArrayElementRemoved(CDmAttribute* /*attribute*/, int /*first*/, int /*last*/) {} // before
    // An attribute that no class declares has come or gone, by undo as well. It still has its value.
    virtual void OnAttributeAdded(CDmAttribute* /*attribute*/) {}
    virtual void OnAttributeRemoved(CDmAttribute* /*attribute*/) {}
    virtual void Resolve() {}               // after changes, once for many
    virtual void OnElementUnserialized() {} // all attributes have been read
    virtual void PreSerialize() {}          // about to be written; must not walk elements (graph.h)
    virtual void OnRemovedToUndo() {}       // no longer part of the document
    virtual void OnRestoredFromUndo() {}

    // --- What it is ---

    DmElementHandle_t GetHandle() const { return m_Record.GetHandle(); }
    const DmElementId_t& GetId() const { return m_Id; }
    DmFileId_t GetFileId() const { return m_FileId; }
    const char* GetName() const { return m_Name.Get().String(); }
    void SetName(TextView name) { m_Name.Set(g_pDataModel->GetSymbol(name)); }
    CUtlSymbolLarge GetType() const { return m_Type; } // as documents name it
    const char* GetTypeString() const { return m_Type.String(); }
    // Only plain elements can change their type; any other is refused with a warning.
    void SetType(TextView type);

    // Whether it is of the class, or of one derived from it. The null symbol is CDmElement.
    bool IsA(const ClassInfo& info) const { return GetClassInfo().DerivesFrom(info); }
    bool IsA(CUtlSymbolLarge type) const { return GetInheritanceDepth(type) >= 0; }
    int GetInheritanceDepth(CUtlSymbolLarge type) const; // 0 for its own class, 1 for the base; -1 for others
    int GetAllocatedSize() const { return int(GetClassInfo().size); }

    // --- Attributes ---

    CDmAttribute* FirstAttribute() const { return m_pAttributes; } // the newest; NextAttribute() leads on
    int AttributeCount() const;
    CDmAttribute* GetAttribute(TextView name) const; // null when there is none
    CDmAttribute* GetAttribute(CUtlSymbolLarge name) const;
    // Of that type; Unknown is any.
    bool HasAttribute(TextView name, DmAttributeType_t type = DmAttributeType_t::Unknown) const;
    bool IsNameAttribute(const CDmAttribute* attribute) const { return attribute == m_Name.GetAttribute(); }

    // Doesn't look whether there is one of that name; the newest is found.
    CDmAttribute* CreateAttribute(TextView name, DmAttributeType_t type);
    // The one of that name, made if need be; null when it has another type.
    CDmAttribute* GetOrCreateAttribute(TextView name, DmAttributeType_t type);
    // An attribute whose value is a member of the element: a DmStorage<T>. Null when the name is taken. Declared
    // members need no call.
    CDmAttribute* AddExternalAttribute(TextView name, DmAttributeType_t type, void* storage);
    void RemoveAttribute(TextView name); // members stay
    void RemoveAttributeByPtr(CDmAttribute* attribute);
    void RenameAttribute(TextView oldName, TextView newName);
    void SetValueFromString(TextView name, TextView text);

    // The attribute's value, as CDmAttribute::GetValue converts it, or the default when there is none of that name.
    template <class T> T GetValue(TextView name, const T& defaultValue = DmValueType<T>::Default()) const {
        const CDmAttribute* attribute = GetAttribute(name);
        return attribute ? T(attribute->GetValue<T>()) : defaultValue;
    }
    template <class T> const CUtlVector<T>& GetArray(TextView name) const {
        return CDmArrayRef<T>(GetAttribute(name)).Get(); // empty where there is no such array
    }
    template <class Class = CDmElement> Class* GetValueElement(TextView name) const {
        const CDmAttribute* attribute = GetAttribute(name);
        return attribute ? attribute->GetValueElement<Class>() : nullptr;
    }
    // Makes the attribute when there is none of that name.
    template <class T> void SetValue(TextView name, const T& value) {
        CDmAttribute* attribute = GetAttribute(name);
        if (!attribute) attribute = CreateAttribute(name, DmValueType<T>::type);
        attribute->SetValue(value);
    }
    void SetValue(TextView name, const char* text) { SetValue(name, g_pDataModel->GetSymbol(text)); }

    // --- With all that it refers to ---

    // A copy with new ids. References that aren't followed stay as they are, and so do those to elements that have a
    // true "shared". Null when it can't be made.
    CDmElement* Copy(DmTraversalDepth_t depth = DmTraversalDepth_t::All, bool externalOnly = false,
                     bool sameFileOnly = false) const;
    // externalOnly: members only; sameFileOnly: references to other files become null.
    void CopyAttributesTo(CDmElement* target, DmTraversalDepth_t depth = DmTraversalDepth_t::All,
                          bool externalOnly = false, bool sameFileOnly = false) const;
    // sameFileOnly: stops at elements of other files than its own.
    void SetFileId(DmFileId_t file, DmTraversalDepth_t depth = DmTraversalDepth_t::None, bool sameFileOnly = false);
    // The references that lead from the target down to this element, beginning here.
    bool FindReferencePath(DmElementHandle_t target, CUtlVector<DmReferencePathEntry_t>& path,
                           DmTraversalDepth_t depth = DmTraversalDepth_t::All) const;

    // --- Changes ---

    void MarkDirty(); // to be resolved
    bool IsDirty() const { return m_bDirty; }
    bool IsOperatorDirty() const { return m_bOperatorDirty; }
    void ClearOperatorDirty() { m_bOperatorDirty = false; }
    // Tells those that refer to the element, directly or not, of a change of structure.
    void NotifyChange(uint32_t kinds);
    void NotifyValueChange(bool isReference) {
        NotifyChange(isReference ? DMCHANGE_STRUCTURE | DMCHANGE_VALUE : DMCHANGE_VALUE);
    }
    void AddListener(IDmElementListener* listener, uint32_t events, CDmAttribute* attribute = nullptr);
    void RemoveListener(IDmElementListener* listener);

    // Sixteen marks for whoever works on elements.
    bool IsFlagSet(int bit) const { return m_nFlags >> bit & 1; }
    void SetFlag(bool on, int bit) { m_nFlags = uint16_t((m_nFlags & ~(1 << bit)) | on << bit); }

    // Out of the document, kept for undo.
    bool IsHidden() const { return m_bHidden; }

    // --- For readers of documents ---

    // Nobody hears of the element's changes until it has been read.
    void BeginUnserialization() { m_bCallbacks = false; }
    bool IsBeingRead() const { return !m_bCallbacks; }
    void FinishUnserialization();

private:
    friend class CDataModel;
    friend class CDmAttribute;
    friend class CDmElementFramework;
    friend class CUndoAttributeAddRemove;
    friend class DmChange;
    friend CDmAttribute* AddMemberAttribute(CDmElement& owner, const char* name, DmAttributeType_t type, void* storage);
    struct Listener;

    CDmAttribute* AddAttribute(CUtlSymbolLarge name, DmAttributeType_t type, void* externalStorage);
    void LinkAttribute(CDmAttribute* attribute);
    bool UnlinkAttribute(CDmAttribute* attribute); // false when the element doesn't have it
    void RemoveAllAttributes();
    void BindMembers(void* part, const ClassInfo& info);
    void SetHidden(bool hidden);
    void ClearDirty();
    void ClearChangeState() { m_nChangeKinds = 0, m_bChangeQueued = false; }
    void OnAttributeAboutToChange(CDmAttribute* attribute);
    void ReportChanges();
    void NotifyDeleted();
    template <class Call> void CallListeners(const std::vector<Listener>& listeners, Call&& call);
    template <class Call> void ReportEvent(uint32_t event, Call&& call);

    DmElementId_t m_Id;
    DmElementRefRecord_t m_Record;
    CDmAttribute* m_pAttributes = nullptr;
    CUtlSymbolLarge m_Type;
    std::unique_ptr<std::vector<Listener>> m_pListeners; // null: none, as for nearly every element
    DmFileId_t m_FileId;
    uint16_t m_nFlags = 0;
    uint8_t m_nChangeKinds = 0; // since changes were last reported
    bool m_bDirty : 1 = false;
    bool m_bOperatorDirty : 1 = false;
    bool m_bCallbacks : 1 = false;
    bool m_bHidden : 1 = false;
    bool m_bChangeQueued : 1 = false;
};

// Destroys an element with all that it refers to, children first.
void DestroyElementRecursive(CDmElement* element, DmTraversalDepth_t depth = DmTraversalDepth_t::All);

// Calls OnAttributeChanged of all that refer to the element, for an attribute of the element itself.
void NotifyReferringElements(DmElementHandle_t element, CDmAttribute* attribute);

// "spot12" is 12 with the prefix "spot". Without digits at the end it is 0 and the whole text.
int SplitTrailingNumber(TextView text, std::string* prefix);

// --- Elements by their class ----------------------------------------------------------------------------

// Null when the element is null or of another class.
template <class Class> Class* ElementCast(CDmElement* element) {
    if constexpr (std::is_same_v<Class, CDmElement>)
        return element;
    else
        return element && element->IsA(Class::s_classInfo) ? static_cast<Class*>(element) : nullptr;
}
inline bool CDataModel::UndoEnabledForElement(const CDmElement* element) const {
    return IsUndoEnabled() && element && element->GetFileId();
}
template <class Class> Class* CDataModel::GetElement(DmElementHandle_t element) const {
    return ElementCast<Class>(GetElement(element));
}
template <class Class> Class* CDmAttribute::GetValueElement() const {
    return g_pDataModel->GetElement<Class>(GetValue<DmElementHandle_t>());
}
template <class Class> Class* CDmElementArrayRef<Class>::GetElement(int index) const {
    return index >= 0 && index < Count() ? g_pDataModel->GetElement<Class>((*this)[index]) : nullptr;
}
template <class Class> Class* CDmMemberElementArray<Class>::GetElement(int index) const {
    return CDmElementArrayRef<Class>(this->GetAttribute()).GetElement(index);
}
template <class Class> Class* CDmMemberElement<Class>::Get() const {
    return g_pDataModel->GetElement<Class>(GetHandle());
}
template <class Class> void CDmMemberElement<Class>::Set(const CDmElement* element) {
    Set(element ? element->GetHandle() : DmElementHandle_t());
}
