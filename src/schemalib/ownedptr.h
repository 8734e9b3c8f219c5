#pragma once
// For declared members that own objects with a reference count: COwnedPtr instead of CSmartPtr.
//
//     FIELD(CUtlVector<COwnedPtr<CAction>>, m_actions)
//
// A copy of the pointer has an object of its own, so that a copy of a document has nothing in common with it. Others
// may hold the object by a CSmartPtr made of it, for as long as they like.

#include "morv0/refcount.h"
#include "schemalib/member_types.h"

void* CloneObject(const ClassInfo& declaredClass, const void* object); // schemalib/serialize.h

template <class T> class COwnedPtr : public CSmartPtr<T> {
public:
    COwnedPtr() = default;
    COwnedPtr(std::nullptr_t) {}
    COwnedPtr(T* object) : CSmartPtr<T>(object) {}
    template <class U>
    requires std::is_convertible_v<U*, T*> COwnedPtr(const CSmartPtr<U>& object) : CSmartPtr<T>(object) {}
    COwnedPtr(const COwnedPtr& other)
        : CSmartPtr<T>(other ? static_cast<T*>(CloneObject(T::s_classInfo, other.Get())) : nullptr) {}
    COwnedPtr(COwnedPtr&&) noexcept = default;
    COwnedPtr& operator=(COwnedPtr other) noexcept {
        CSmartPtr<T>::operator=(std::move(other));
        return *this;
    }
};

template <class T> struct TypeOf<COwnedPtr<T>> : PointerType<COwnedPtr<T>, T> {};
