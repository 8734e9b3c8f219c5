#pragma once
// Who refers to an element.

#include "datamodel/attribute.h"

#include <memory>
#include <unordered_map>
#include <vector>

// Why somebody holds a handle.
enum class DmHandleRefKind_t : uint8_t {
    Weak,   // keeps nothing
    Strong, // keeps the element, and all that it refers to
    Undo,   // keeps it for undo: it exists, but outside the document
};

// What is known of a handle's holders, also while its element isn't loaded.
class DmElementRefRecord_t {
public:
    explicit DmElementRefRecord_t(DmElementHandle_t handle = {}) : m_hElement(handle) {}

    DmElementHandle_t GetHandle() const { return m_hElement; }
    uint32_t& Count(DmHandleRefKind_t kind) { return m_nCounts[int(kind)]; }
    uint32_t Count(DmHandleRefKind_t kind) const { return m_nCounts[int(kind)]; }
    bool HasHolders() const { return HasAttributes() || m_nCounts[0] || m_nCounts[1] || m_nCounts[2]; }

    // Whether anything but a weak holder ever referred to the element. Elements that nothing ever referred to are
    // documents of their own.
    bool m_bReferenced = false;
    // The next search for orphans looks at the element.
    bool m_bNoted = false;

    // --- Attributes that refer to the element, the newest reference first ---

    bool HasAttributes() const { return bool(m_hFirst); }
    int GetPlaceCount() const { return m_hFirst ? 1 + (m_pFurther ? int(m_pFurther->handles.size()) : 0) : 0; }
    DmAttributeHandle_t GetAttribute(int place) const { // invalid where one has gone
        return place == 0 ? m_hFirst : *(m_pFurther->handles.end() - place);
    }
    void AddAttribute(DmAttributeHandle_t attribute);
    void RemoveAttribute(DmAttributeHandle_t attribute);

private:
    friend class CDataModel;
    struct FurtherAttributes {
        std::vector<DmAttributeHandle_t> handles; // the newest at the end, where none has gone
        int count = 0;                            // of those that are there
        // Where they are in a long list. Some places may be out of date.
        std::unordered_multimap<DmAttributeHandle_t, int> places;

        void Add(DmAttributeHandle_t attribute);
        void Remove(DmAttributeHandle_t attribute);
        void RemoveAt(int place);
        void FindPlaces();
    };

    DmElementHandle_t m_hElement;
    uint32_t m_nCounts[3] = {};
    DmAttributeHandle_t m_hFirst; // most elements have just this one
    std::unique_ptr<FurtherAttributes> m_pFurther;
};

// The attributes that refer to an element, for a range-based for. References may come and go meanwhile.
class DmReferrers {
public:
    class Iterator {
    public:
        explicit Iterator(const DmElementRefRecord_t* record) : m_pRecord(record) { Find(); }
        CDmAttribute& operator*() const { return *m_pAttribute; }
        Iterator& operator++() { return ++m_nIndex, Find(), *this; }
        bool operator==(std::default_sentinel_t) const { return !m_pAttribute; }

    private:
        void Find();
        const DmElementRefRecord_t* m_pRecord;
        int m_nIndex = 0;
        CDmAttribute* m_pAttribute = nullptr;
    };

    explicit DmReferrers(const DmElementRefRecord_t* record) : m_pRecord(record) {}
    Iterator begin() const { return Iterator(m_pRecord); }
    std::default_sentinel_t end() const { return {}; }

private:
    const DmElementRefRecord_t* m_pRecord; // null: no attribute
};

// A handle whose holder counts.
template <DmHandleRefKind_t Kind> class CDmHandleRef {
public:
    CDmHandleRef() = default;
    CDmHandleRef(DmElementHandle_t handle) { Set(handle); }
    CDmHandleRef(const CDmHandleRef& other) { Set(other.m_hElement); }
    ~CDmHandleRef() { Set({}); }
    CDmHandleRef& operator=(const CDmHandleRef& other) { return Set(other.m_hElement), *this; }

    DmElementHandle_t Get() const { return m_hElement; }
    operator DmElementHandle_t() const { return m_hElement; }
    void Set(DmElementHandle_t handle);

private:
    DmElementHandle_t m_hElement;
};
using CDmStrongRef = CDmHandleRef<DmHandleRefKind_t::Strong>;
using CDmUndoRef = CDmHandleRef<DmHandleRefKind_t::Undo>;
