#pragma once
// Objects with a reference count of their own, and the pointer that counts.
//
//   class CAnimTag : public CRefMT { … };
//   CSmartPtr<CAnimTag> tag(new CAnimTag);

#include <atomic>
#include <cstddef>
#include <functional>
#include <utility>

// A new object counts 0. It is deleted by the Release that takes the count back to 0, on whichever thread.
class CRefMT {
public:
    int AddRef() const { return m_nRefs.fetch_add(1, std::memory_order_relaxed) + 1; }
    int Release() const {
        int left = m_nRefs.fetch_sub(1, std::memory_order_acq_rel) - 1;
        if (left == 0) delete this;
        return left;
    }
    int GetRefCount() const { return m_nRefs.load(std::memory_order_relaxed); }

protected:
    CRefMT() = default;
    CRefMT(const CRefMT&) {} // a copy is an object of its own, which nobody holds yet
    CRefMT& operator=(const CRefMT&) { return *this; }
    virtual ~CRefMT() = default;

private:
    mutable std::atomic<int> m_nRefs{0};
};

// Works with every class that has AddRef and Release.
template <class T> class CSmartPtr {
public:
    CSmartPtr() = default;
    CSmartPtr(std::nullptr_t) {}
    CSmartPtr(T* object) : m_pObject(object) {
        if (m_pObject) m_pObject->AddRef();
    }
    CSmartPtr(const CSmartPtr& other) : CSmartPtr(other.m_pObject) {}
    CSmartPtr(CSmartPtr&& other) noexcept : m_pObject(std::exchange(other.m_pObject, nullptr)) {}
    template <class U>
    requires std::is_convertible_v<U*, T*> CSmartPtr(const CSmartPtr<U>& other) : CSmartPtr(other.Get()) {}
    ~CSmartPtr() {
        if (m_pObject) m_pObject->Release();
    }
    // The new object is held before the old one is let go, which may be what holds the new one.
    CSmartPtr& operator=(CSmartPtr other) noexcept { return std::swap(m_pObject, other.m_pObject), *this; }

    T* Get() const { return m_pObject; }
    T* operator->() const { return m_pObject; }
    T& operator*() const { return *m_pObject; }
    explicit operator bool() const { return m_pObject != nullptr; }
    friend bool operator==(const CSmartPtr& a, const CSmartPtr& b) { return a.m_pObject == b.m_pObject; }
    friend bool operator==(const CSmartPtr& a, const T* b) { return a.m_pObject == b; }
    friend bool operator==(const CSmartPtr& a, std::nullptr_t) { return !a.m_pObject; }

private:
    T* m_pObject = nullptr;
};

template <class T> struct std::hash<CSmartPtr<T>> {
    size_t operator()(const CSmartPtr<T>& pointer) const { return std::hash<T*>()(pointer.Get()); }
};
