#pragma once
// The steps that every change of a value takes.

#include "datamodel/element.h"

#include <memory>

// Whether a change would be accepted now: it isn't while the attribute is read-only, and in some phases of the
// framework.
bool CanChange(const CDmAttribute& attribute);

// From the question whether the value may change to the report that it did. Between these, the caller records the
// change if undo is on, and stores the new value:
//
//     DmChange change(attribute, DMNOTIFY_VALUE);
//     if (!change) return;
//     if (change.IsRecorded()) …
//     change.Replace(…);
class DmChange {
public:
    DmChange(CDmAttribute& attribute, DmNotifyFlags_t kind)
        : m_Attribute(attribute), m_Owner(*attribute.GetOwner()), m_nKind(kind),
          m_bAllowed(attribute.PrepareForChange()) {}
    DmChange(const DmChange&) = delete;
    ~DmChange() {
        if (m_bAllowed) Report(m_Attribute, m_nKind);
    }
    explicit operator bool() const { return m_bAllowed; }
    bool IsRecorded() const { return g_pDataModel->UndoEnabledForElement(&m_Owner); }

    // Tells the owner which values of an array go and come, and elements who refers to them. The array changes in
    // `store`. A count of -1 is for operations that by their nature remove or add nothing.
    template <class T, class Store>
    void Replace(const CUtlVector<T>& array, int first, int removed, int added, Store&& store) {
        if (removed >= 0) {
            if (IsOwnerNotified()) m_Owner.OnAttributeArrayElementRemoved(&m_Attribute, first, first + removed - 1);
            if constexpr (std::is_same_v<T, DmElementHandle_t>)
                for (int i = 0; i < removed; ++i) g_pDataModel->RemoveAttributeReference(array[first + i], m_Attribute);
        }
        store();
        if (added >= 0) {
            if (IsOwnerNotified()) m_Owner.OnAttributeArrayElementAdded(&m_Attribute, first, first + added - 1);
            if constexpr (std::is_same_v<T, DmElementHandle_t>)
                for (int i = 0; i < added; ++i) g_pDataModel->AddAttributeReference(array[first + i], m_Attribute);
        }
    }

    static void Report(CDmAttribute& attribute, DmNotifyFlags_t kind) {
        CDmElement& owner = *attribute.GetOwner();
        if (attribute.IsFlagSet(DMATTRIBUTE_NOTIFY) && owner.m_bCallbacks) owner.OnAttributeChanged(&attribute);
        const bool structure = kind == DMNOTIFY_STRUCTURE || RefersToElements(attribute.GetType());
        owner.NotifyValueChange(structure);
        g_pDataModel->AddNotifyFlags(structure ? DMNOTIFY_STRUCTURE : kind);
    }

private:
    bool IsOwnerNotified() const { return m_Attribute.IsFlagSet(DMATTRIBUTE_NOTIFY) && m_Owner.m_bCallbacks; }

    CDmAttribute& m_Attribute;
    CDmElement& m_Owner;
    const DmNotifyFlags_t m_nKind;
    const bool m_bAllowed;
};

// Elements are copied until the end of the scope. References take elements of every class meanwhile, and nobody answers
// to changes of copies by changing what these share with the originals.
class DmCopyScope {
public:
    DmCopyScope() { ++s_nScopes; }
    DmCopyScope(const DmCopyScope&) = delete;
    ~DmCopyScope() { --s_nScopes; }
    static bool IsOpen() { return s_nScopes > 0; }

private:
    static inline int s_nScopes = 0;
};

// Whether a reference that is for elements of some type takes this one. Only what the user does is checked: reading,
// undo and copies must not lose elements of classes that nobody knows.
inline bool AcceptsElement(CUtlSymbolLarge elementType, DmElementHandle_t handle) {
    if (!elementType.IsValid() || g_pDataModel->IsUnserializing() || g_pDataModel->IsUndoing()) return true;
    const CDmElement* element = DmCopyScope::IsOpen() ? nullptr : g_pDataModel->GetElement(handle);
    return !element || element->IsA(elementType);
}
