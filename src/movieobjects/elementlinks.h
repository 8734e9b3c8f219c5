#pragma once
// What the element classes of this module share: finding who refers to an element, and getting out of circles.

#include "datamodel/element.h"

// An element class whose name in documents is that of the class without its C.
#define ELEMENT_CLASS(Class, Base) CLASS(Class, Base, .name = &#Class[1])

struct DmeReferrerFilter_t {
    const char* attribute = nullptr; // through an attribute of that name; null is any
    bool sameFileOnly = false;
};

// What refers to the element through the attribute, if it is of the class and passes the filter; else null.
template <class Class>
Class* GetReferrer(const CDmAttribute& attribute, const CDmElement& element, const DmeReferrerFilter_t& filter) {
    if (filter.attribute && std::string_view(attribute.GetName()) != filter.attribute) return nullptr;
    if (filter.sameFileOnly && attribute.GetOwner()->GetFileId() != element.GetFileId()) return nullptr;
    return ElementCast<Class>(attribute.GetOwner());
}

// The elements of a class that refer to an element, the newest reference first. One that refers to it several times
// comes several times.
template <class Class>
CUtlVector<Class*> FindReferrers(const CDmElement& element, const DmeReferrerFilter_t& filter = {}) {
    CUtlVector<Class*> referrers;
    for (const CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(element.GetHandle()))
        if (auto* referrer = GetReferrer<Class>(attribute, element, filter)) referrers.push_back(referrer);
    return referrers;
}
// The first of them, or null.
template <class Class> Class* FindReferrer(const CDmElement& element, const DmeReferrerFilter_t& filter = {}) {
    for (const CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(element.GetHandle()))
        if (auto* referrer = GetReferrer<Class>(attribute, element, filter)) return referrer;
    return nullptr;
}

// Documents may hold elements that are their own ancestors. A chain of calls that comes back to an object whose turn
// lasts ends there.
class CTurn {
public:
    explicit CTurn(bool& isTaken) : m_bIsTaken(isTaken), m_bBegan(!isTaken) { isTaken = true; }
    ~CTurn() {
        if (m_bBegan) m_bIsTaken = false;
    }
    CTurn(const CTurn&) = delete;
    explicit operator bool() const { return m_bBegan; } // false: it comes back

private:
    bool& m_bIsTaken;
    const bool m_bBegan;
};

// What a call has found out, for all the calls that it leads to: ways through a document may meet again at every
// element. Each use has a type of its own.
template <class Known> class CSharedInCall {
public:
    CSharedInCall() : m_bBegan(!s_pKnown) {
        if (m_bBegan) s_pKnown = &m_Known;
    }
    ~CSharedInCall() {
        if (m_bBegan) s_pKnown = nullptr;
    }
    CSharedInCall(const CSharedInCall&) = delete;
    static Known* Get() { return s_pKnown; } // null outside of such a call

private:
    static inline thread_local Known* s_pKnown = nullptr;
    Known m_Known;
    const bool m_bBegan;
};

// For OnDestruction. Elements of files go when nothing refers to them any more; others only when somebody destroys
// them, so an owner takes along what only it refers to.
void DestroyOwnedElements(std::initializer_list<const CDmAttribute*> attributes);
